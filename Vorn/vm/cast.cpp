// Asking for the type of a value, and casts.
#include "follow.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_list.h"

namespace {

struct TypeCheck {
    template <Kind A, class Then = Alone>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        if (VORN_UNLIKELY(value->is_undef() || value->is_resource() || (is_tmpvar(A) && operand->is_counted())))
            return detour<general<A>>(f, op);
        return Then::take(f, op, static_cast<bool>(op->extended_value >> value->tag & 1));
    }
    template <Kind A> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(defined<A>(f, operand, op->op1));
        bool truth = op->extended_value >> value->tag & 1;
        if (truth && value->is_resource()) truth = vorn_rsrc_list_get_rsrc_type(value->res);
        free_operand<A>(operand);
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        return branch_on(f, op, truth);
    }
};

struct GetType {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        vorn_string* name = vorn_vval_get_type(vval_deref(defined<A>(f, operand, op->op1)));
        if (name) result(f, op)->set_interned(name);
        else result(f, op)->set_new_string(vorn_string_init("unknown type"));
        free_operand<A>(operand);
        return resume_after(f);
    }
};

vorn_array* array_of(vval* value) { // a new array with just this in it
    vorn_array* array = vorn_new_array();
    vval copy;
    vval_copy(&copy, value);
    vorn_hash_next_index_insert_new(array, &copy);
    return array;
}

void cast_to_array(vval* to, vval* value) {
    if (value->is_null()) return to->set_empty_array();
    if (!value->is_object() || value->obj->ce == vorn_ce_closure) return to->set_new_array(array_of(value));
    const vorn_object_handlers* handlers = value->obj->handlers;
    if (!handlers->get_properties) {
        vval_copy(to, value);
        return convert_to_array(to);
    }
    vorn_array* properties = handlers->get_properties(value);
    if (!properties) return to->set_empty_array();
    bool own = value->obj->ce->default_properties_count || handlers != &std_object_handlers ||
               properties->gc.has(GC_FLAG_PROTECTED);
    to->set_array(vorn_proptable_to_symtable(properties, own));
}

void cast_to_object(vval* to, vval* value) {
    to->set_object(vorn_objects_new(vorn_standard_class_def));
    if (value->is_array()) {
        vorn_array* properties = vorn_symtable_to_proptable(value->arr);
        to->obj->properties = properties->is_immutable() ? vorn_array_dup(properties) : properties;
    } else if (!value->is_null()) {
        vval copy;
        vval_copy(&copy, value);
        to->obj->properties = vorn_new_array();
        vorn_hash_add_new(to->obj->properties, vorn_known(VORN_STR_SCALAR), &copy);
    }
}

struct Cast {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *operand = operand1<A>(f, op), *value = vval_deref(defined<A>(f, operand, op->op1)), *to = result(f, op);
        uint32_t target = op->extended_value;
        if (value->tag == target) { // what it is already
            vval_copy(to, value);
            free_operand<A>(operand);
            return resume_after(f);
        }
        vval made;
        switch (target) {
        case VVAL_NULL: made.set_null(); break;
        case VVAL_BOOL: made.set_bool(vorn_is_true(value)); break;
        case VVAL_LONG: made.set_long(vval_get_long_func(value)); break;
        case VVAL_DOUBLE: made.set_double(vval_get_double_func(value)); break;
        case VVAL_STRING: made.set_string(vval_get_string_func(value)); break;
        case VVAL_ARRAY: cast_to_array(&made, value); break;
        default: cast_to_object(&made, value);
        }
        free_operand<A>(operand);
        vval_move(to, &made);
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_cast[] = {
    instruction<VORN_TYPE_CHECK, TypeCheck, ThenGoOn, ThenDecide>(),
    instruction<VORN_GET_TYPE, GetType>(),
    instruction<VORN_CAST, Cast>(),
    {},
};
