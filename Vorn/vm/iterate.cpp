// foreach. The loop variable's auxiliary word is the position: in the array itself for loops by value, else the number
// of an iterator that is registered with the table.
#include "call.h"
#include "place.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_interfaces.h"

vorn_iterator* vm_get_iterator(const vval* object, bool by_reference) {
    vval held;
    vval_copy(&held, object);
    vorn_iterator* iter = held.obj->ce->get_iterator(held.obj->ce, &held, by_reference);
    vval_release(&held);
    return iter;
}

namespace {

constexpr uint32_t no_iterator = VORN_INVALID_INDEX;

VORN_INLINE Next leave_loop(Frame* f, Next op) { return jump(f, op, op->op2); }          // from a reset
VORN_INLINE Next end_loop(Frame* f, Next op) { return jump(f, op, op->extended_value); } // from a fetch

// Starts an object's own iterator; true when there is something to visit.
bool start_iterator(vval* loop, vval* object, bool by_reference) {
    vorn_class_entry* ce = object->obj->ce;
    vorn_iterator* iter = vm_get_iterator(object, by_reference);
    loop->set_undef();
    loop->aux = no_iterator;
    if (!iter || has_exception()) {
        if (iter) vorn_iterator_dtor(iter);
        if (!has_exception())
            vorn_throw_exception_ex(nullptr, 0, "Object of type %s did not create an Iterator", ce->name->bytes);
        return false;
    }
    iter->index = 0;
    if (iter->funcs->rewind) iter->funcs->rewind(iter);
    bool filled = !has_exception() && iter->funcs->valid(iter) == SUCCESS;
    if (has_exception()) {
        vorn_iterator_dtor(iter);
        return false;
    }
    iter->index = ~uint64_t{0}; // before the first element
    loop->set_object(&iter->std);
    return filled;
}

// The object's property table of its own, with an iterator at its beginning.
uint32_t watch_properties(vval* object) {
    vorn_object* obj = object->obj;
    if (obj->properties) vorn_own_properties(obj);
    return vorn_hash_iterator_add(obj->handlers->get_properties(object), 0);
}

template <Kind A> Next invalid_argument(Frame* f, Next op, vval* operand) {
    vorn_error(E_WARNING, "Invalid argument supplied for foreach()");
    result(f, op)->set_undef();
    result(f, op)->aux = no_iterator;
    free_operand<A>(operand);
    return has_exception() ? vm_rethrow(f) : leave_loop(f, op);
}

struct Reset {
    static constexpr bool distinct = true;
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand), *loop = result(f, op);
        f->opline = op;
        if (VORN_LIKELY(value->is_array())) {
            vval_copy(loop, value);
            loop->aux = 0;
            free_operand<A>(operand);
            return op + 1;
        }
        if (A == Kind::Const || !value->is_object()) {
            defined<A>(f, value, op->op1);
            return invalid_argument<A>(f, op, operand);
        }
        if (value->obj->ce->get_iterator) {
            bool filled = start_iterator(loop, value, false);
            free_operand<A>(operand);
            if (has_exception()) return vm_rethrow(f);
            return filled ? op + 1 : leave_loop(f, op);
        }
        vval_copy(loop, value);
        loop->aux = watch_properties(loop);
        free_operand<A>(operand);
        return resume_after(f);
    }
};

struct ResetRw {
    static constexpr bool distinct = true;
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *operand = operand1<A>(f, op), *loop = result(f, op);
        vval* variable = A == Kind::Var ? vval_follow(operand) : operand;
        bool owned = is_tmpvar(A) && variable == operand;
        vval* value = vval_deref(variable);
        if (value->is_object() && value->obj->ce->get_iterator && A != Kind::Const) {
            bool filled = start_iterator(loop, value, true);
            if (owned) vval_release_nogc(operand);
            if (has_exception()) return vm_rethrow(f);
            return filled ? op + 1 : leave_loop(f, op);
        }
        if (!value->is_array() && (A == Kind::Const || !value->is_object())) {
            if (A == Kind::Cv) defined<Kind::Cv>(f, value, op->op1);
            Next next = invalid_argument<Kind::Const>(f, op, operand);
            if (owned) vval_release_nogc(operand);
            return has_exception() ? vm_rethrow(f) : next;
        }
        if constexpr (A == Kind::Cv || A == Kind::Var) {
            vval_make_reference(variable);
            vval_copy(loop, variable);
        } else {
            vval_copy(loop, variable);
            vval_make_reference(loop);
        }
        value = &loop->ref->val;
        if (value->is_array()) {
            loop->aux = vorn_hash_iterator_add(vm_own_array(value), 0);
        } else {
            loop->aux = watch_properties(value);
        }
        if (owned) vval_release_nogc(operand);
        return resume_after(f);
    }
};

VORN_INLINE bool wants_key(Next op) { return op->result_type != OPERAND_UNUSED; }

// The next bucket from a position on that holds a value; indirect ones stand for their targets.
VORN_INLINE vval* next_element(vorn_array* table, uint32_t* position, vorn_hash_bucket** bucket) {
    for (uint32_t at = *position; at < table->used; ++at) {
        vval* value = vval_follow(&table->data[at].val);
        if (value->is_undef()) continue;
        *position = at + 1;
        *bucket = &table->data[at];
        return value;
    }
    return nullptr;
}

VORN_INLINE void set_key(vval* key, const vorn_hash_bucket* bucket) {
    if (bucket->key) key->set_string(vorn_string_copy(bucket->key));
    else key->set_long(static_cast<int64_t>(bucket->h));
}

// Properties that the running code may see; their keys without the class part.
vval* next_property(vval* object, uint32_t slot, vval* key) {
    vorn_array* table = object->obj->handlers->get_properties(object);
    uint32_t position = vorn_hash_iterator_pos(slot, table);
    vorn_hash_bucket* bucket;
    while (vval* value = next_element(table, &position, &bucket)) {
        if (!vorn_lists_property(object->obj, bucket)) continue;
        if (key) {
            if (bucket->key && bucket->key->len && !*bucket->key->bytes) {
                const char *class_part, *name;
                size_t length;
                vorn_unmangle_property_name_ex(bucket->key, &class_part, &name, &length);
                key->set_string(vorn_string_init_fast(name, length));
            } else {
                set_key(key, bucket);
            }
        }
        executor_globals.iterators[slot].position = position;
        return value;
    }
    return nullptr;
}

VORN_COLD Next fetch_ended(Frame* f, Next op) {
    if (!has_exception()) return end_loop(f, op);
    if (op->result_type & OPERAND_TMPVAR) result(f, op)->set_undef();
    return vm_rethrow(f);
}

// The value, whose holder moves along, goes into the loop's variable as by an assignment, or is handed to a
// destructuring as it is.
template <bool ByReference> VORN_INLINE Next deliver(Frame* f, Next op, vval* value) {
    vval* variable = f->slot(op->op2);
    if (VORN_UNLIKELY(op->op2_type != OPERAND_CV)) {
        vval_move(variable, value);
        return op + 1;
    }
    if constexpr (ByReference) {
        vval_replace(variable, value);
    } else {
        vm_take<Kind::Var>(value, value);
        vm_store(variable, value, nullptr);
    }
    return has_exception() ? vm_rethrow(f) : op + 1;
}

template <bool ByReference> VORN_INLINE Next fetch_from_iterator(Frame* f, Next op, vorn_iterator* iter) {
    if (++iter->index > 0) { // the first one stands there since the start
        iter->funcs->move_forward(iter);
        if (has_exception() || iter->funcs->valid(iter) != SUCCESS || has_exception()) return fetch_ended(f, op);
    }
    vval *current = iter->funcs->get_current_data(iter), value;
    if (has_exception() || !current) return fetch_ended(f, op);
    // The value is taken first: the method that gives the key may move it.
    if (VORN_UNLIKELY(current->is_undef() || (ByReference && current == &executor_globals.null_value))) {
        value.set_null();
        if (ByReference) vval_make_reference(&value);
    } else {
        vval_copy(&value, ByReference ? vm_as_reference(current) : current);
    }
    if (wants_key(op)) {
        if (iter->funcs->get_current_key) iter->funcs->get_current_key(iter, result(f, op));
        else result(f, op)->set_long(static_cast<int64_t>(iter->index));
        if (has_exception()) {
            vval_release(&value);
            return fetch_ended(f, op);
        }
    }
    return deliver<ByReference>(f, op, &value);
}

struct Fetch {
    static VORN_INLINE Next run(Frame* f, Next op) {
        vval* loop = f->slot(op->op1);
        if (VORN_UNLIKELY(!loop->is_array() || op->op2_type != OPERAND_CV)) return detour<general>(f, op);
        if (VORN_UNLIKELY(loop->aux >= loop->arr->used)) return end_loop(f, op);
        const vorn_hash_bucket* bucket = loop->arr->data + loop->aux;
        vval* variable = f->slot(op->op2);
        if (VORN_UNLIKELY(!is_plain<Kind::Cv>(&bucket->val) || !vm_make_way(variable))) return detour<general>(f, op);
        ++loop->aux;
        vval_copy(variable, &bucket->val);
        if (wants_key(op)) set_key(result(f, op), bucket);
        return op + 1;
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *loop = f->slot(op->op1), *key = wants_key(op) ? result(f, op) : nullptr, *value;
        if (loop->is_array()) {
            vorn_hash_bucket* bucket;
            value = next_element(loop->arr, &loop->aux, &bucket);
            if (!value) return end_loop(f, op);
            if (key) set_key(key, bucket);
        } else {
            if (vorn_iterator* iter = vorn_iterator_unwrap(loop)) return fetch_from_iterator<false>(f, op, iter);
            value = next_property(loop, loop->aux, key);
            if (!value) return fetch_ended(f, op);
        }
        vval held;
        vval_copy(&held, value);
        return deliver<false>(f, op, &held);
    }
};

struct FetchSimple { // surely an array, the value into a variable
    template <int Used> static VORN_INLINE Next run(Frame* f, Next op) { return Fetch::run(f, op); }
};

struct FetchRw {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *loop = f->slot(op->op1), *iterated = vval_deref(loop), *key = wants_key(op) ? result(f, op) : nullptr;
        vval* value;
        if (VORN_LIKELY(iterated->is_array())) {
            uint32_t position = vorn_hash_iterator_pos_ex(loop->aux, iterated);
            vorn_hash_bucket* bucket;
            value = next_element(iterated->arr, &position, &bucket);
            if (value) {
                if (key) set_key(key, bucket);
                executor_globals.iterators[loop->aux].position = position;
            }
        } else if (iterated->is_object()) {
            if (vorn_iterator* iter = vorn_iterator_unwrap(iterated)) return fetch_from_iterator<true>(f, op, iter);
            if (iterated->obj->properties) vorn_own_properties(iterated->obj); // a copy may have been made meanwhile
            value = next_property(iterated, loop->aux, key);
        } else {
            vorn_error(E_WARNING, "Invalid argument supplied for foreach()");
            value = nullptr;
        }
        if (!value) return fetch_ended(f, op);
        vval bound;
        vval_copy(&bound, vm_as_reference(value));
        return deliver<true>(f, op, &bound);
    }
};

struct LoopFree {
    static Next run(Frame* f, Next op) {
        vval* loop = f->slot(op->op1);
        f->opline = op;
        if (!loop->is_array() && loop->aux != no_iterator) vorn_hash_iterator_del(loop->aux);
        vval_release_nogc(loop);
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_iterate[] = {
    instruction<VORN_FE_RESET_R, Reset>(),
    instruction<VORN_FE_RESET_RW, ResetRw>(),
    instruction<VORN_FE_FETCH_R, Fetch>(),
    instruction<VORN_FE_FETCH_RW, FetchRw>(),
    instruction<VORN_FE_FREE, LoopFree>(),
    variant<FE_FETCH_R_SIMPLE, FetchSimple>(),
    {},
};
