// What objects do by default when they are compared, converted, dumped, used as arrays, called or walked by the cycle
// collector; and the table of all default handlers.
#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "visibility.h"
#include "vorn_exceptions.h"
#include "vorn_interfaces.h"

namespace {

// Methods by value, although they may return references.
void call_for_value(vorn_function* method, vorn_object* object, vval* result, uint32_t arg_count = 0,
                    vval* args = nullptr) {
    vorn_call_known_method(method, object, result, arg_count, args);
    if (!result->is_reference()) return;
    vval reference = *result;
    vval_copy(result, &reference.ref->val);
    vval_release(&reference);
}

int compare_slots(vorn_object* a, vorn_object* b) {
    return each_property(a->ce, [=](const vorn_property_info* info) {
        vval *left = a->slot(info->offset), *right = b->slot(info->offset), order;
        if (left->is_undef() && right->is_undef()) return 0;
        if (left->is_undef() || right->is_undef() || compare_function(&order, left, right) != SUCCESS) return 1;
        return static_cast<int>(order.num);
    });
}

// An exception can't leave a conversion to string.
[[noreturn]] VORN_COLD void refuse_exception(const vorn_class_entry* ce) {
    vval thrown, scratch;
    thrown.set_object(executor_globals.exception);
    vval_hold(&thrown);
    vorn_clear_exception(); // the report names the line again
    vval* message = vorn_read_property(thrown.obj->ce, &thrown, "message", true, &scratch);
    vorn_error_noreturn(E_ERROR, "Method %s::__toString() must not throw an exception, caught %s: %s", ce->name->bytes,
                        thrown.obj->ce->name->bytes, message->is_string() ? message->str->bytes : "");
}

int to_string(vorn_object* object, vval* result) {
    vorn_class_entry* ce = object->ce;
    if (!ce->magic_tostring) return FAILURE;
    if (executor_globals.exception) { // one that was under way before: the result doesn't matter any more
        result->set_empty_string();
        return SUCCESS;
    }
    vval text;
    call_for_value(ce->magic_tostring, object, &text);
    if (VORN_UNLIKELY(executor_globals.exception)) refuse_exception(ce);
    if (VORN_LIKELY(text.is_string())) {
        vval_move(result, &text);
        return SUCCESS;
    }
    vval_release(&text);
    result->set_empty_string();
    vorn_error(E_RECOVERABLE_ERROR, "Method %s::__toString() must return a string value", ce->name->bytes);
    return SUCCESS;
}

VORN_COLD void report_conversion(const vorn_object* object, const char* type) {
    vorn_error(E_NOTICE, "Object of class %s could not be converted to %s", object->ce->name->bytes, type);
}

// An access to an element. Object and offset are held until it ends, whatever the methods do.
struct element_access {
    vorn_object* object;
    vval args[2]; // offset, new value
};

bool begin_access(element_access* access, vval* object, vval* offset) {
    access->object = object->obj;
    if (!instanceof_function_ex(object->obj->ce, vorn_ce_arrayaccess, true)) {
        vorn_throw_error(nullptr, "Cannot use object of type %s as array", object->obj->ce->name->bytes);
        return false;
    }
    if (offset) vval_copy_deref(&access->args[0], offset);
    else access->args[0].set_null();
    ++object->obj->gc.refcount;
    return true;
}

void end_access(element_access* access) {
    vval_release(&access->args[0]);
    vorn_release(&access->object->gc);
}

void call(element_access* access, std::string_view method, vval* result, uint32_t arg_count = 1) {
    vorn_object* object = access->object;
    auto* function = vorn_hash_str_find_ptr<vorn_function>(&object->ce->function_table, method);
    vorn_call_known_method(function, object, result, arg_count, access->args);
}

bool exists(element_access* access) {
    vval answer;
    call(access, "offsetexists", &answer);
    bool yes = vval_is_true(&answer);
    vval_release(&answer);
    return yes;
}

} // namespace

extern "C" {

int vorn_std_compare_objects(vval* o1, vval* o2) {
    vorn_object *a = o1->obj, *b = o2->obj;
    if (a == b) return 0;
    if (a->ce != b->ce) return 1;
    int order;
    ++a->gc.refcount; // a value's own comparison may run a script
    ++b->gc.refcount;
    if (a->properties || b->properties) {
        rebuild_object_properties(a);
        rebuild_object_properties(b);
        order = vorn_compare_symbol_tables(a->properties, b->properties);
    } else if (!a->ce->default_properties_count) {
        order = 0;
    } else {
        if (vorn_is_marked(&a->gc) || vorn_stack_is_short())
            vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?");
        vorn_set_mark(&a->gc);
        order = compare_slots(a, b);
        vorn_remove_mark(&a->gc);
    }
    vorn_release(&a->gc);
    vorn_release(&b->gc);
    return order;
}

int vorn_std_cast_object_tostring(vval* object, vval* result, int type) {
    switch (type) {
    case VVAL_STRING: return to_string(object->obj, result);
    case VVAL_BOOL: result->set_true(); return SUCCESS;
    case VVAL_LONG:
        report_conversion(object->obj, "int");
        result->set_long(1);
        return SUCCESS;
    case VVAL_DOUBLE:
        report_conversion(object->obj, "float");
        result->set_double(1);
        return SUCCESS;
    case VVAL_NUMBER:
        report_conversion(object->obj, "number");
        result->set_long(1);
        return SUCCESS;
    default: result->set_null(); return FAILURE;
    }
}

vorn_string* vorn_std_get_class_name(const vorn_object* object) { return vorn_string_copy(object->ce->name); }

vorn_array* vorn_std_get_debug_info(vval* object, int* is_temporary) {
    vorn_function* method = object->obj->ce->magic_debuginfo;
    if (!method) {
        *is_temporary = 0;
        auto get_properties = object->obj->handlers->get_properties;
        return get_properties ? get_properties(object) : nullptr;
    }
    vval info;
    call_for_value(method, object->obj, &info);
    *is_temporary = 1;
    if (info.is_array()) {
        if (!info.is_counted()) return vorn_array_dup(info.arr);
        if (info.arr->gc.refcount == 1) return info.arr;
        *is_temporary = 0;
        --info.arr->gc.refcount;
        return info.arr;
    }
    if (!info.is_null() && !executor_globals.exception)
        vorn_error_noreturn(E_ERROR, "__debuginfo() must return an array");
    return vorn_new_array();
}

vval* vorn_std_read_dimension(vval* object, vval* offset, int mode, vval* result) {
    element_access access;
    if (!begin_access(&access, object, offset)) return nullptr;
    vval* found = result;
    if (mode == FETCH_IS && !exists(&access)) {
        found = executor_globals.exception ? nullptr : &executor_globals.null_value;
    } else {
        call(&access, "offsetget", result);
        if (result->is_undef()) {
            found = nullptr;
            if (!executor_globals.exception)
                vorn_throw_error(nullptr, "Undefined offset for object of type %s used as array",
                                 access.object->ce->name->bytes);
        }
    }
    end_access(&access);
    return found;
}

void vorn_std_write_dimension(vval* object, vval* offset, vval* value) {
    element_access access;
    if (!begin_access(&access, object, offset)) return;
    vval_move(&access.args[1], value);
    vval ignored;
    call(&access, "offsetset", &ignored, 2);
    vval_release(&ignored);
    end_access(&access);
}

int vorn_std_has_dimension(vval* object, vval* offset, int check_empty) {
    element_access access;
    if (!begin_access(&access, object, offset)) return 0;
    bool yes = exists(&access);
    if (yes && check_empty && !executor_globals.exception) {
        vval value;
        call(&access, "offsetget", &value);
        yes = vval_is_true(&value);
        vval_release(&value);
    }
    end_access(&access);
    return yes;
}

void vorn_std_unset_dimension(vval* object, vval* offset) {
    element_access access;
    if (!begin_access(&access, object, offset)) return;
    vval ignored;
    call(&access, "offsetunset", &ignored);
    vval_release(&ignored);
    end_access(&access);
}

int vorn_std_get_closure(vval* object, vorn_class_entry** ce, vorn_function** function, vorn_object** bound) {
    vorn_class_entry* owner = object->obj->ce;
    auto* invoke = vorn_hash_find_ptr<vorn_function>(&owner->function_table, vorn_known(VORN_STR_INVOKE));
    if (!invoke) return FAILURE;
    *ce = owner;
    *function = invoke;
    if (bound) *bound = invoke->has(VORN_FN_STATIC) ? nullptr : object->obj;
    return SUCCESS;
}

vorn_array* vorn_std_get_gc(vval* object, vval** table, int* count) {
    auto get_properties = object->obj->handlers->get_properties;
    if (get_properties == vorn_std_get_properties) return vorn_property_cells(object->obj, table, count);
    *table = nullptr;
    *count = 0;
    return get_properties(object);
}

vorn_array* vorn_property_cells(vorn_object* self, vval** table, int* count) {
    *table = nullptr;
    *count = 0;
    if (self->properties) return self->properties;
    *table = self->slots();
    *count = self->ce->default_properties_count;
    return nullptr;
}

const vorn_object_handlers std_object_handlers = {
    .offset = 0,
    .free_object = vorn_object_std_dtor,
    .destroy_object = vorn_objects_destroy_object,
    .clone_obj = vorn_objects_clone_obj,
    .read_property = vorn_std_read_property,
    .write_property = vorn_std_write_property,
    .read_dimension = vorn_std_read_dimension,
    .write_dimension = vorn_std_write_dimension,
    .get_property_ptr_ptr = vorn_std_get_property_ptr_ptr,
    .get_value = nullptr,
    .set_value = nullptr,
    .has_property = vorn_std_has_property,
    .unset_property = vorn_std_unset_property,
    .has_dimension = vorn_std_has_dimension,
    .unset_dimension = vorn_std_unset_dimension,
    .get_properties = vorn_std_get_properties,
    .get_method = vorn_std_get_method,
    .call_overloaded = nullptr,
    .get_constructor = vorn_std_get_constructor,
    .get_class_name = vorn_std_get_class_name,
    .compare_objects = vorn_std_compare_objects,
    .cast_object = vorn_std_cast_object_tostring,
    .get_count = nullptr,
    .get_debug_info = vorn_std_get_debug_info,
    .get_closure = vorn_std_get_closure,
    .get_gc = vorn_std_get_gc,
    .apply_operator = nullptr,
    .compare_values = nullptr,
};
}
