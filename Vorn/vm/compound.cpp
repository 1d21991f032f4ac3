// Compound assignment: an operator changes a variable, an element or a property.
//
// Operators that run no script code on the values at hand work in the cell itself. Else the new value is made aside,
// and stored once the cell has been found again.
#include "element.h"
#include "property.h"
#include "text.h"

#include "Vorn/base/vorn_errors.h"

namespace {

template <vorn_opcode O> VORN_INLINE bool change_long(int64_t a, int64_t b, int64_t* n) {
    switch (O) {
    case VORN_ASSIGN_ADD: return !__builtin_add_overflow(a, b, n);
    case VORN_ASSIGN_SUB: return !__builtin_sub_overflow(a, b, n);
    case VORN_ASSIGN_MUL: return !__builtin_mul_overflow(a, b, n);
    case VORN_ASSIGN_BW_OR: *n = a | b; return true;
    case VORN_ASSIGN_BW_AND: *n = a & b; return true;
    case VORN_ASSIGN_BW_XOR: *n = a ^ b; return true;
    case VORN_ASSIGN_SL: *n = static_cast<int64_t>(static_cast<uint64_t>(a) << (b & 63)); return (b & 63) == b;
    case VORN_ASSIGN_SR: *n = a >> (b & 63); return (b & 63) == b;
    default: return false;
    }
}
template <vorn_opcode O> VORN_INLINE bool change_double(double* a, double b) {
    switch (O) {
    case VORN_ASSIGN_ADD: *a += b; return true;
    case VORN_ASSIGN_SUB: *a -= b; return true;
    case VORN_ASSIGN_MUL: *a *= b; return true;
    default: return false;
    }
}
template <vorn_opcode O> VORN_INLINE bool change_number(vval* cell, const vval* value) {
    if (VORN_LIKELY(cell->tag_word == VVAL_LONG && value->tag_word == VVAL_LONG)) {
        int64_t n;
        if (VORN_UNLIKELY(!change_long<O>(cell->num, value->num, &n))) return false;
        cell->num = n;
        return true;
    }
    if (cell->tag_word != VVAL_DOUBLE) return false;
    if (value->tag_word == VVAL_DOUBLE) return change_double<O>(&cell->dbl, value->dbl);
    return value->tag_word == VVAL_LONG && change_double<O>(&cell->dbl, static_cast<double>(value->num));
}

VORN_INLINE bool is_appendable(const vval* cell, const vval* value) {
    return cell->is_string() && vm_text::can_be(value);
}

// Appending calls out, so its instructions gain nothing by a detour.
VORN_INLINE Next append_to_variable(Frame* f, Next op, vval* cell, vval* value) {
    f->opline = op;
    vm_append(cell, value);
    if (VORN_UNLIKELY(result_used(op))) vval_copy(result(f, op), cell);
    free_operand_at(f, op->op2_type, op->op2);
    return resume_after(f);
}

// The value follows as data; the key or name needs no freeing.
VORN_NOINLINE Next append_to_member(Frame* f, Next op, vval* cell) {
    f->opline = op;
    vm_append(cell, vm_data(f, op));
    if (result_used(op)) vval_copy(result(f, op), cell);
    vm_drop_data(f, op);
    return f->opline + 2;
}

bool is_number(const vval* value) { return value->is_long() || value->is_double(); }

// Does the operator surely run no script code: no notice, no conversion of an object?
bool is_quiet(uint8_t opcode, const vval* a, const vval* b) {
    if (opcode == VORN_ASSIGN_CONCAT) return a->tag <= VVAL_STRING && b->tag <= VVAL_STRING;
    if (opcode == VORN_ASSIGN_ADD && a->is_array() && b->is_array()) return true;
    bool divides = opcode == VORN_ASSIGN_DIV || opcode == VORN_ASSIGN_POW; // by zero, perhaps
    return is_number(a) && is_number(b) && !divides;
}

bool change_in_place(Next op, vval* cell, vval* value, vval* to) {
    cell = vval_deref(cell);
    value = vval_deref(value);
    if (!is_quiet(op->opcode, cell, value)) return false;
    get_binary_op(op->opcode)(cell, cell, value);
    if (to) vval_copy(to, cell);
    return true;
}

// The new value is the caller's. False: the operator failed.
bool compute(Next op, vval* cell, vval* value, vval* changed) {
    vval operand; // script code may change the variable that it comes from
    vval_copy_deref(&operand, value);
    vval_copy_deref(changed, cell);
    bool done = get_binary_op(op->opcode)(changed, changed, &operand) == SUCCESS;
    vval_release(&operand);
    if (!done) vval_release(changed);
    return done;
}

// Where the cell is gone, the write goes to nothing.
void store(vm_place& place, vval* cell, vval* changed, vval* to, const vm_key* key = nullptr) {
    if (cell) return place.store(cell, changed, to, key);
    if (to) to->set_null();
    vval_release(changed);
}

void nothing(vval* to) {
    if (to) to->set_null();
}

VORN_NOINLINE Next change_variable(Frame* f, Next op) {
    vm_place place(f, op);
    vval *to = vm_wanted_result(f, op), *value = place.second();
    if (place.operand->is_undef() && op->op1_type == OPERAND_CV) {
        place.report_undefined();
        if (place.operand->is_undef()) place.operand->set_null();
    }
    vval *cell = place.cell(), changed;
    if (!cell || cell->is_error()) {
        nothing(to);
    } else if (!change_in_place(op, cell, value, to)) {
        place.hold();
        if (compute(op, cell, value, &changed)) store(place, place.cell(), &changed, to);
        else nothing(to);
    }
    place.finish();
    return resume_after(f);
}

vval* defined_data(vm_place& place) {
    vval* value = vm_data(place.f, place.op);
    if (VORN_LIKELY(!value->is_undef())) return value;
    place.hold();
    return defined_at(place.f, place.op[1].op1_type, value, place.op[1].op1);
}

void change_in_array(vm_place& place, vval* to) {
    Next op = place.op;
    vm_key key{};
    vval* cell = nullptr;
    place.report_undefined();
    if (op->op2_type == OPERAND_UNUSED) {
        cell = vm_next_cell(&place);
        if (cell) key.index = static_cast<int64_t>(reinterpret_cast<vorn_hash_bucket*>(cell)->h);
    } else if (vm_operand_key(place.f, op, &key, vm_key_use::Fetch, &place)) {
        cell = vm_keyed_cell(&place, key, FETCH_RW);
    }
    bool reports = vm_data(place.f, op)->is_undef();
    vval *value = defined_data(place), changed;
    if (cell && reports) cell = vm_keyed_cell(&place, key, FETCH_W);
    if (!cell) {
        nothing(to);
    } else if (!change_in_place(op, cell, value, to)) {
        place.hold();
        if (compute(op, cell, value, &changed)) store(place, vm_keyed_cell(&place, key, FETCH_W), &changed, to, &key);
        else nothing(to);
    }
    key.release();
}

void change_in_object(vm_place& place, vval* to) {
    vval self, index, own, changed;
    vval_copy_deref(&self, place.cell());
    vval* offset = vm_hold_offset(place, &index);
    vval* value = defined_data(place);
    auto* read_dimension = self.obj->handlers->read_dimension;
    own.set_undef();
    vval* found = read_dimension ? read_dimension(&self, offset, FETCH_R, &own) : nullptr;
    nothing(to);
    if (!found) {
        if (!has_exception()) vorn_report_object_not_array();
    } else {
        vval before;
        vval_copy_deref(&before, found);
        vm_unwrap_value(&before);
        if (!has_exception() && compute(place.op, &before, value, &changed)) {
            self.obj->handlers->write_dimension(&self, offset, &changed);
            if (to) vval_copy(to, &changed);
            vval_release(&changed);
        }
        vval_release(&before);
        if (found == &own) vval_release(&own);
    }
    vval_release_nogc(&index);
    vval_release(&self);
}

void refuse_string(vm_place& place, vval* to) {
    if (place.op->op2_type == OPERAND_UNUSED) {
        vorn_report_string_append();
    } else {
        vorn_string_offset_for_write(vm_as_written(place.second(), place.op->op2_type == OPERAND_CONST), FETCH_RW);
        vorn_report_string_offset_write();
    }
    if (to) to->set_undef();
}

// Most elements that the fast path misses have a key that is another string than the one they were stored with.
bool change_by_text(Frame* f, Next op) {
    vorn_array* array = vm_array_to_write(f, op);
    if (!array || op->op2_type == OPERAND_UNUSED) return false;
    vval *index = operand_at(f, op, op->op2_type, op->op2), *value = vm_data(f, op);
    vval* cell = index->is_string() ? vm_find_by_text(array, index->str) : nullptr;
    if (!cell || cell->tag > VVAL_STRING || value->is_undef()) return false;
    if (!change_in_place(op, cell, value, vm_wanted_result(f, op))) return false;
    free_operand_at(f, op->op2_type, op->op2);
    vm_drop_data(f, op);
    return true;
}

VORN_NOINLINE Next change_element(Frame* f, Next op) {
    if (change_by_text(f, op)) return f->opline + 2;
    vm_place place(f, op);
    vval *to = vm_wanted_result(f, op), *container = vval_deref(place.cell());
    if (container->is_array() || container->tag <= VVAL_FALSE) {
        change_in_array(place, to);
    } else if (container->is_object()) {
        change_in_object(place, to);
    } else {
        place.hold(); // later, the way back would be traced from a cell that a warning has taken away
        if (container->is_string()) {
            refuse_string(place, to);
        } else {
            bool failed = container->is_error(); // and has been reported
            if (op->op2_type != OPERAND_UNUSED) place.second();
            if (!failed) vorn_report_scalar_as_array();
            nothing(to);
        }
        defined_data(place);
    }
    free_operand_at(f, op->op2_type, op->op2); // the key goes before the value
    if (op->op2_type & OPERAND_TMPVAR) f->slot(op->op2)->set_undef();
    vm_drop_data(f, op);
    place.finish();
    return f->opline + 2;
}

// For properties it is the same, and the name's words of the cache go with the data.

void change_by_handlers(vm_place& place, vm_member& property, vval* value, vval* to) {
    vval before, changed;
    nothing(to);
    if (!property.handlers()->read_property) {
        vorn_error(E_WARNING, "Attempt to assign property of non-object");
    } else if (vm_read_for_change(property, &before)) {
        if (compute(place.op, &before, value, &changed)) {
            property.handlers()->write_property(&property.object, &property.name, &changed, property.cache);
            if (to) vval_copy(to, &changed);
            vval_release(&changed);
        }
        vval_release(&before);
    }
}

VORN_NOINLINE Next change_property(Frame* f, Next op) {
    if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
    vm_place place(f, op);
    vm_member property;
    vval* to = vm_wanted_result(f, op);
    place.report_undefined();
    vm_take_name(&place, &property, op[1].extended_value);
    vval* value = defined_data(place);
    if (vm_take_object(&place, &property) || vorn_make_object_on_assign(&place, &property)) {
        vval *cell = vm_property_cell(property, FETCH_RW), changed;
        if (!cell) change_by_handlers(place, property, value, to);
        else if (cell->is_error()) nothing(to);
        else if (!change_in_place(op, cell, value, to)) {
            if (compute(op, cell, value, &changed)) vm_store_property(property, &changed, to);
            else nothing(to);
        }
        property.release_object();
    } else {
        nothing(to);
    }
    property.release_name();
    vm_drop_data(f, op);
    place.finish();
    return f->opline + 2;
}

constexpr bool writable(Kind k) { return k == Kind::Cv || is_tmpvar(k); }

template <vorn_opcode O> struct Assign {
    enum Form { Variable, Element, Property };

    template <Kind A, Kind B, int F>
    requires(F == Variable  ? writable(A) && B != Kind::None
             : F == Element ? writable(A)
                            : A != Kind::Const && B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* cell = nullptr;
        if constexpr (F == Variable) {
            cell = f->slot(op->op1);
            if constexpr (A != Kind::Cv) cell = vval_follow(cell);
            cell = vval_deref(cell);
            if (O == VORN_ASSIGN_CONCAT && is_appendable(cell, operand2<B>(f, op)))
                return append_to_variable(f, op, cell, operand2<B>(f, op));
            if (VORN_UNLIKELY(!change_number<O>(cell, operand2<B>(f, op)))) return detour<change_variable>(f, op);
            if (VORN_UNLIKELY(result_used(op))) vval_move(result(f, op), cell);
            return op + 1;
        } else {
            if constexpr (F == Element && B != Kind::None) {
                vorn_array* array = vm_array_to_write<A>(f, op);
                if (VORN_LIKELY(array)) cell = vm_peek<B>(array, operand2<B>(f, op));
            } else if constexpr (F == Property && B == Kind::Const) {
                vorn_object* object = vm_object_to_write<A>(f, op);
                void** cache = cache_at(f, op[1].extended_value);
                if (VORN_LIKELY(object)) cell = vm_peek_own_property(object, op, cache);
            }
            if (O == VORN_ASSIGN_CONCAT && cell && is_appendable(cell, vm_data(f, op)))
                return append_to_member(f, op, cell);
            constexpr auto general = F == Element ? change_element : change_property;
            if (VORN_UNLIKELY(!cell || !change_number<O>(cell, vm_data(f, op)))) return detour<general>(f, op);
            if (VORN_UNLIKELY(result_used(op))) vval_move(result(f, op), cell);
            return op + 2;
        }
    }
};

} // namespace

const vm_entry vm_compound[] = {
    instruction<VORN_ASSIGN_ADD, Assign<VORN_ASSIGN_ADD>>(),
    instruction<VORN_ASSIGN_SUB, Assign<VORN_ASSIGN_SUB>>(),
    instruction<VORN_ASSIGN_MUL, Assign<VORN_ASSIGN_MUL>>(),
    instruction<VORN_ASSIGN_DIV, Assign<VORN_ASSIGN_DIV>>(),
    instruction<VORN_ASSIGN_MOD, Assign<VORN_ASSIGN_MOD>>(),
    instruction<VORN_ASSIGN_SL, Assign<VORN_ASSIGN_SL>>(),
    instruction<VORN_ASSIGN_SR, Assign<VORN_ASSIGN_SR>>(),
    instruction<VORN_ASSIGN_CONCAT, Assign<VORN_ASSIGN_CONCAT>>(),
    instruction<VORN_ASSIGN_BW_OR, Assign<VORN_ASSIGN_BW_OR>>(),
    instruction<VORN_ASSIGN_BW_AND, Assign<VORN_ASSIGN_BW_AND>>(),
    instruction<VORN_ASSIGN_BW_XOR, Assign<VORN_ASSIGN_BW_XOR>>(),
    instruction<VORN_ASSIGN_POW, Assign<VORN_ASSIGN_POW>>(),
    {},
};
