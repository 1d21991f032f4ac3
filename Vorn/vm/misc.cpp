// Types, casts, copies of objects, the silence operator, assertions.
#include "follow.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_ini.h"
#include "Vorn/runtime/vorn_list.h"

namespace {

struct TypeCheck {
    template <Kind A, class Then = Alone>
    requires(A != Kind::None) static VM_INLINE Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        if (VORN_UNLIKELY(value->is_undef() || value->is_resource() || (is_tmpvar(A) && operand->is_counted())))
            return detour<general<A>>(f, op);
        return Then::take(f, op, static_cast<bool>(op->extended_value >> value->tag & 1));
    }
    template <Kind A> static VM_SLOW Next general(Frame* f, Next op) {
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

// ---- casts ----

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

struct Clone {
    template <Kind A> static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = &f->This;
        if constexpr (A != Kind::None) operand = operand1<A>(f, op);
        vval* value = vval_deref(operand);
        result(f, op)->set_undef();
        if (!value->is_object()) {
            if constexpr (A != Kind::None) defined<A>(f, value, op->op1);
            if (!executor_globals.exception)
                vorn_throw_error(nullptr, A == Kind::None ? "Using $this when not in object context"
                                                          : "__clone method called on non-object");
        } else if (may_clone(f, value->obj)) {
            vval self; // This carries the frame's flags
            self.set_object(value->obj);
            vval_hold(&self);
            result(f, op)->set_object(self.obj->handlers->clone_obj(&self));
            vval_release_nogc(&self);
        }
        if constexpr (A != Kind::None) free_operand<A>(operand);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
    static bool may_clone(Frame* f, vorn_object* object) {
        vorn_class_entry *ce = object->ce, *scope = f->func->common.scope;
        if (!object->handlers->clone_obj) {
            vorn_throw_error(nullptr, "Trying to clone an uncloneable object of class %s", ce->name->bytes);
            return false;
        }
        const vorn_function* clone = ce->clone;
        if (!clone || !clone->has(VORN_FN_PRIVATE | VORN_FN_PROTECTED)) return true;
        const vorn_function* origin = clone->common.prototype ? clone->common.prototype : clone;
        bool is_private = clone->has(VORN_FN_PRIVATE);
        if (is_private ? clone->common.scope == scope : vorn_check_protected(origin->common.scope, scope)) return true;
        vorn_throw_error(nullptr, "Call to %s %s::__clone() from context '%s'", is_private ? "private" : "protected",
                         clone->common.scope->name->bytes, scope ? scope->name->bytes : "");
        return false;
    }
};

// ---- the silence operator ----

// The level comes back at the request's end at the latest, as after ini_set.
void remember_error_reporting() {
    vorn_executor_globals& eg = executor_globals;
    vorn_string* name = vorn_known(VORN_STR_ERROR_REPORTING);
    if (!eg.error_reporting_ini_entry) {
        eg.error_reporting_ini_entry = vorn_hash_find_ptr<vorn_ini_entry>(eg.ini_directives, name);
        if (!eg.error_reporting_ini_entry) return;
    }
    vorn_ini_entry* entry = eg.error_reporting_ini_entry;
    if (entry->modified) return;
    if (!eg.modified_ini_directives) eg.modified_ini_directives = vorn_new_array();
    if (!vorn_hash_add_ptr(eg.modified_ini_directives, name, entry)) return;
    entry->orig_value = entry->value;
    entry->orig_modifiable = entry->modifiable;
    entry->modified = 1;
}

struct BeginSilence {
    static Next run(Frame* f, Next op) {
        result(f, op)->set_long(executor_globals.error_reporting);
        if (executor_globals.error_reporting) {
            f->opline = op;
            remember_error_reporting();
            executor_globals.error_reporting = 0;
        }
        return op + 1;
    }
};
struct EndSilence {
    static Next run(Frame* f, Next op) {
        int64_t saved = f->slot(op->op1)->num;
        if (!executor_globals.error_reporting && saved) executor_globals.error_reporting = static_cast<int32_t>(saved);
        return op + 1;
    }
};

struct AssertCheck {
    static Next run(Frame* f, Next op) {
        if (executor_globals.assertions > 0) return op + 1;
        if (result_used(op)) result(f, op)->set_true();
        return jump(f, op, op->op2);
    }
};

} // namespace

const vm_entry vm_misc[] = {
    instruction<VORN_TYPE_CHECK, TypeCheck, ThenGoOn, ThenDecide>(),
    instruction<VORN_GET_TYPE, GetType>(),
    instruction<VORN_CAST, Cast>(),
    instruction<VORN_CLONE, Clone>(),
    instruction<VORN_BEGIN_SILENCE, BeginSilence>(),
    instruction<VORN_END_SILENCE, EndSilence>(),
    instruction<VORN_ASSERT_CHECK, AssertCheck>(),
    {},
};
