#include "place.h"

vorn_array* vm_separate(vval* array) {
    vorn_array* shared = array->arr;
    vorn_array* own = vorn_array_dup(shared);
    if (array->is_counted()) --shared->gc.refcount;
    array->set_new_array(own);
    return own;
}

VORN_NOINLINE Next vm_replace_by_data(Frame* f, Next op, vval* cell) {
    vval old = *cell;
    vm_take_at(cell, op[1].op1_type, vm_data(f, op));
    if (result_used(op)) vval_copy(result(f, op), cell);
    free_operand_at(f, op->op2_type, op->op2);
    vval_release(&old);
    return f->opline + 2;
}

void vm_read_back(vval* result, const vval* cell) {
    if (!cell) return;
    cell = vval_deref(cell);
    if (cell->is_undef() || cell->is_error()) return;
    vval stored = *result;
    vval_copy(result, cell);
    vval_release(&stored);
}

void vm_drop_owner(vorn_refcounted* owner, vval* result) {
    if (owner->refcount == 1 && result && result->is_indirect()) vval_copy(result, result->indirect);
    if (--owner->refcount == 0) rc_dtor_func(owner);
}

namespace {

vorn_array* global_variables = &executor_globals.symbol_table;

bool lies_in(const vorn_array* array, const vval* cell) {
    auto* bucket = reinterpret_cast<const vorn_hash_bucket*>(cell);
    return array && bucket >= array->data && bucket < array->data + array->used;
}

bool lies_in(vorn_object* object, const vval* cell) {
    const vval* slots = object->slots();
    return cell >= slots && cell < slots + object->ce->default_properties_count;
}

// Every result has a slot of its own, and the fetches of a chain stand together.
Next maker_of(Frame* f, Next reader, uint32_t offset) {
    for (Next op = reader - 1; op >= f->func->op_array.opcodes; --op)
        if (op->result == offset && op->result_type == OPERAND_VAR) return op;
    return nullptr;
}

} // namespace

void vm_place::add_step(vval* fetched) {
    auto* bucket = reinterpret_cast<const vorn_hash_bucket*>(root);
    auto* step = emalloc<vm_step>();
    *step = {steps, fetched, {bucket->key, static_cast<int64_t>(bucket->h)}};
    if (bucket->key) vorn_string_copy(bucket->key);
    steps = step;
}

// Goes back by one container, through the instruction that fetched the root from it. False: the way begins here.
bool vm_place::trace_back(Next maker, vval* fetched) {
    switch (maker->opcode) {
    case VORN_FETCH_W:
    case VORN_FETCH_RW:
    case VORN_FETCH_UNSET:
    case VORN_FETCH_FUNC_ARG:
        if (lies_in(global_variables, root)) table = &global_variables;
        else if (f->has(FRAME_HAS_SYMBOL_TABLE) && lies_in(f->symbol_table, root)) table = &f->symbol_table;
        if (table) add_step(fetched);
        return false;
    case VORN_FETCH_STATIC_PROP_W:
    case VORN_FETCH_STATIC_PROP_RW:
    case VORN_FETCH_STATIC_PROP_UNSET:
    case VORN_FETCH_STATIC_PROP_FUNC_ARG: return false;
    }
    vval* container = maker->op1_type == OPERAND_UNUSED ? &f->This : vval_follow(f->slot(maker->op1));
    vval* value = vval_deref(container);
    if (value->is_array() && lies_in(value->arr, root)) {
        add_step(fetched);
        root = container;
        return true;
    }
    if (value->is_object()) {
        record = &value->obj->gc;
        if (maker->op1_type == OPERAND_VAR) vm_point_to(f->slot(maker->op1), record, VVAL_OBJECT);
        if (lies_in(value->obj, root)) return false;
        if (lies_in(value->obj->properties, root)) {
            table = &value->obj->properties;
            add_step(fetched);
            return false;
        }
    }
    // A native class keeps its elements where only it finds them, and a variable may have something else by now. A
    // reference goes wherever the element goes.
    vval_make_reference(root);
    return false;
}

void vm_place::hold() {
    if (held) return;
    held = true;
    record = nullptr;
    table = nullptr;
    steps = nullptr;
    root = vval_follow(operand);
    had_array = vval_deref(root)->is_array();

    Next reader = op;
    vval* fetched = operand;
    while (fetched->is_indirect() && !root->is_reference()) {
        reader = maker_of(f, reader, reader->op1);
        if (!reader) vval_make_reference(root);
        else if (trace_back(reader, fetched)) fetched = f->slot(reader->op1);
        else break;
    }
    if (root->is_reference()) {
        record = &root->ref->gc;
        vm_point_to(fetched, record, VVAL_REFERENCE);
        root = &root->ref->val;
    }
    if (record) ++record->refcount;
}

vval* vm_place::find() {
    if (record && record->refcount == 1) return nullptr; // nobody else has it any more
    vval* cell = root;
    for (vm_step* step = steps; step; step = step->next) {
        vval in;
        if (step == steps && table) {
            if (!*table) return nullptr;
            in.arr = record ? vorn_own_properties(reinterpret_cast<vorn_object*>(record)) : *table;
        } else {
            vval* value = vval_deref(cell);
            if (!value->is_array()) return nullptr;
            in.arr = vm_own_array(value);
        }
        cell = vm_find_key(in.arr, step->key);
        if (!cell) return nullptr;
        cell = vval_follow(cell);
        step->fetched->set_indirect(cell);
    }
    return cell;
}

vorn_array* vm_place::array() {
    vval* value = cell();
    if (!value) return nullptr;
    if (value->is_reference()) {
        // An array may contain itself, and what is added to it moves this very cell. Whoever comes here again finds the
        // reference in the slot instead, which nobody releases.
        vm_point_to(operand, &value->ref->gc, VVAL_REFERENCE);
        value = &value->ref->val;
    }
    if (VORN_LIKELY(value->is_array())) return vm_own_array(value);
    if (value->tag > VVAL_FALSE || (held && had_array)) return nullptr;
    value->set_new_array(vorn_new_array());
    had_array = true;
    return value->arr;
}

void vm_place::store(vval* target, vval* value, vval* result, const vm_key* key) {
    bool may_change = result && vm_may_destroy(target);
    if (may_change) hold();
    vm_store(target, value, result);
    if (!may_change) return;
    if (!key) return vm_read_back(result, cell());
    if (vorn_array* in = array()) vm_read_back(result, vorn_hash_through_indirect(vm_find_key(in, *key)));
}

void vm_place::take_data(vval* value) {
    Next data = op + 1;
    vval* source = operand_at(f, data, data->op1_type, data->op1);
    if (VORN_UNLIKELY(source->is_undef())) {
        hold();
        source = defined_at(f, data->op1_type, source, data->op1);
    }
    vm_take_at(value, data->op1_type, source);
}

// Script code is about to run, and the result may point into what it moves or frees: it gets the element as a
// reference.
static void pin(vval* result) {
    vval* cell = result->indirect;
    vval_make_reference(cell);
    vval_copy(result, cell);
}

void vm_place::finish(vval* result) {
    bool has_key = op->op2_type & OPERAND_TMPVAR;
    if (result && result->is_indirect() && has_key && VORN_UNLIKELY(f->slot(op->op2)->tag >= VVAL_ARRAY)) pin(result);
    free_operand_at(f, op->op2_type, op->op2);
    bool owned = op->op1_type & OPERAND_TMPVAR && op->opcode != VORN_FETCH_LIST_W; // destructuring isn't over yet
    if (owned && operand->is_counted()) vm_drop_owner(operand->counted, result);
    if (VORN_UNLIKELY(held)) let_go(result);
}

void vm_place::let_go(vval* result) {
    while (vm_step* step = steps) {
        steps = step->next;
        step->key.release();
        _efree(step);
    }
    if (record) vm_drop_owner(record, result);
}
