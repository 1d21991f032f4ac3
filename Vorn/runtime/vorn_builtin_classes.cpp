// Script functions about classes and objects.
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/vm/vorn_globals.h"
#include "core.h"
#include "vorn_api.h"

namespace {

constexpr uint32_t NOT_A_CLASS = VORN_CLASS_INTERFACE | VORN_CLASS_TRAIT;

void set_name(vval* result, vorn_string* name) { result->set_string(vorn_string_copy(name)); }

// The class of an object, or the one that a string names; null for anything else.
vorn_class_entry* class_of(vval* value) {
    if (value->is_object()) return value->obj->ce;
    return value->is_string() ? vorn_lookup_class(value->str) : nullptr;
}

vorn_class_entry* find_class(vorn_string* name, bool autoload) { return vorn_lookup_class_ex(name, nullptr, autoload); }

template <class Record> Record* find_lowercase(const vorn_array* table, vorn_string* name) {
    vorn_string* lower_name = vorn_string_tolower(name);
    auto* found = vorn_hash_find_ptr<Record>(table, lower_name);
    vorn_string_release(lower_name);
    return found;
}

} // namespace

// Without an argument, get_class names the class whose code runs.
void fn_get_class(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object = nullptr;
    return_value->set_false();
    if (!read_args(frame, OPTIONAL, object)) return;
    if (object) return set_name(return_value, object->ce->name);
    if (vorn_class_entry* scope = vorn_get_executed_scope()) return set_name(return_value, scope->name);
    vorn_error(E_WARNING, "get_class() called without object from outside a class");
}

void fn_get_called_class(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (vorn_class_entry* called = vorn_get_called_scope(frame)) return set_name(return_value, called->name);
    return_value->set_false();
    if (!vorn_get_executed_scope()) vorn_error(E_WARNING, "get_called_class() called from outside a class");
}

void fn_get_parent_class(vorn_execute_data* frame, vval* return_value) {
    vval* value = nullptr;
    if (!read_args(frame, OPTIONAL, value)) return;
    vorn_class_entry* ce = value ? class_of(value) : vorn_get_executed_scope();
    if (ce && ce->parent) set_name(return_value, ce->parent->name);
    else return_value->set_false();
}

// Does the object answer to a method that its class doesn't declare?
static bool answers_to(vval* value, vorn_string* method) {
    vorn_object* object = value->obj;
    if (!object->handlers->get_method) return false;
    vorn_function* function = object->handlers->get_method(&object, method, nullptr);
    if (!function) return false;
    if (!function->has(VORN_FN_TRAMPOLINE)) return true;
    bool invokes = value->obj->ce == vorn_ce_closure && vorn_string_equals(method, "__invoke");
    vorn_string_release_maybe(function->common.name);
    if (function == &executor_globals.trampoline) function->common.name = nullptr;
    else _efree(function);
    return invokes;
}

void fn_method_exists(vorn_execute_data* frame, vval* return_value) {
    vval* owner;
    vorn_string* method;
    if (!read_args(frame, owner, method)) return;
    vorn_class_entry* ce = class_of(owner);
    return_value->set_bool(ce && (find_lowercase<vorn_function>(&ce->function_table, method) ||
                                  (owner->is_object() && answers_to(owner, method))));
}

void fn_property_exists(vorn_execute_data* frame, vval* return_value) {
    vval* owner;
    vorn_string* name;
    if (!read_args(frame, owner, name)) return;
    if (!owner->is_object() && !owner->is_string())
        return vorn_error(E_WARNING, "First parameter must either be an object or the name of an existing class");
    vorn_class_entry* ce = class_of(owner);
    auto* info = ce ? vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name) : nullptr;
    bool exists = info && !(info->flags & VORN_FN_SHADOW);
    if (!exists && owner->is_object()) {
        vval property = vorn_string_value(name);
        exists = owner->obj->handlers->has_property(owner, &property, 2, nullptr);
    }
    return_value->set_bool(exists);
}

// Does the class exist, with one of the flags that are wanted, or with none that is refused?
static void class_exists(vorn_execute_data* frame, vval* return_value, uint32_t wanted, uint32_t refused) {
    vorn_string* name;
    bool autoload = true;
    if (!read_args(frame, name, OPTIONAL, autoload)) return;
    const vorn_class_entry* ce = find_class(name, autoload);
    return_value->set_bool(ce && (!wanted || ce->has(wanted)) && !ce->has(refused));
}
void fn_class_exists(vorn_execute_data* frame, vval* result) { class_exists(frame, result, 0, NOT_A_CLASS); }
void fn_interface_exists(vorn_execute_data* frame, vval* result) {
    class_exists(frame, result, VORN_CLASS_INTERFACE, 0);
}
void fn_trait_exists(vorn_execute_data* frame, vval* result) { class_exists(frame, result, VORN_CLASS_TRAIT, 0); }

// The declared classes with one of these flags, or with none of them.
static void declared_classes(vorn_execute_data* frame, vval* return_value, uint32_t mask, bool having) {
    if (!read_args(frame)) return;
    array_init(return_value);
    for (vorn_hash_bucket& element : vorn_each(executor_globals.class_table)) {
        const vorn_class_entry* ce = element.val.ce;
        if (!element.key || !element.key->bytes[0] || ce->has(mask) != having) continue;
        if (ce->has(VORN_CLASS_ANONYMOUS) && !ce->has(VORN_CLASS_ANON_BOUND)) continue;
        bool is_alias = ce->refcount > 1 && !vorn_string_equals_ci(element.key, ce->name);
        add_next_index_str(return_value, vorn_string_copy(is_alias ? element.key : ce->name));
    }
}
void fn_get_declared_classes(vorn_execute_data* frame, vval* result) {
    declared_classes(frame, result, NOT_A_CLASS, false);
}
void fn_get_declared_traits(vorn_execute_data* frame, vval* result) {
    declared_classes(frame, result, VORN_CLASS_TRAIT, true);
}
void fn_get_declared_interfaces(vorn_execute_data* frame, vval* result) {
    declared_classes(frame, result, VORN_CLASS_INTERFACE, true);
}

void fn_class_alias(vorn_execute_data* frame, vval* return_value) {
    vorn_string *name, *alias;
    bool autoload = true;
    if (!read_args(frame, name, alias, OPTIONAL, autoload)) return;
    return_value->set_false();
    vorn_class_entry* ce = find_class(name, autoload);
    if (!ce) return vorn_error(E_WARNING, "Class '%s' not found", name->bytes);
    if (ce->type != VORN_USER_CLASS)
        return vorn_error(E_WARNING, "First argument of class_alias() must be a name of user defined class");
    if (vorn_register_class_alias_ex(alias->bytes, alias->len, ce, false) == SUCCESS) return return_value->set_true();
    vorn_error(E_WARNING, "Cannot declare %s %s, because the name is already in use", vorn_get_object_type(ce),
               alias->bytes);
}

// Both is_a and is_subclass_of are answered here.
static void is_related(vorn_execute_data* frame, vval* return_value, bool only_subclasses) {
    vval* value;
    vorn_string* name;
    bool allow_string = only_subclasses;
    if (!read_args(frame, value, name, OPTIONAL, allow_string)) return;
    vorn_class_entry* ce = value->is_object() || allow_string ? class_of(value) : nullptr;
    if (!ce) return return_value->set_false();
    if (!only_subclasses && vorn_string_equals(ce->name, name)) return return_value->set_true();
    vorn_class_entry* ancestor = find_class(name, false);
    return_value->set_bool(ancestor && !(only_subclasses && ancestor == ce) && instanceof_function(ce, ancestor));
}
void fn_is_a(vorn_execute_data* frame, vval* return_value) { is_related(frame, return_value, false); }
void fn_is_subclass_of(vorn_execute_data* frame, vval* return_value) { is_related(frame, return_value, true); }

// Adds the defaults of the static properties or of the others; false when one can't be evaluated.
static bool add_defaults(vorn_array* result, vorn_class_entry* ce, const vorn_class_entry* scope, bool of_statics) {
    for (vorn_hash_bucket& element : vorn_each(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(element.val.ptr);
        bool is_static = info->flags & VORN_FN_STATIC;
        if (is_static != of_statics || (info->flags & VORN_FN_SHADOW && info->ce != scope) ||
            (info->flags & VORN_FN_PROTECTED && !vorn_check_protected(info->ce, scope)) ||
            (info->flags & VORN_FN_PRIVATE && ce != scope && info->ce != scope))
            continue;
        vval* value = is_static ? vval_follow(&ce->default_static_members_table[info->offset])
                                : &ce->default_properties_table[(info->offset - sizeof(vorn_object)) / sizeof(vval)];
        value = vval_deref(value);
        if (value->is_undef()) continue;
        vval copy;
        vval_copy_to_request(&copy, value);
        if (copy.tag == VVAL_CONSTANT_AST && vval_update_constant_ex(&copy, ce) != SUCCESS) return false;
        vorn_hash_add_new(result, element.key, &copy);
    }
    return true;
}

void fn_get_class_vars(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (!ce) return return_value->set_false();
    array_init(return_value);
    if (vorn_update_class_constants(ce) != SUCCESS) return;
    const vorn_class_entry* scope = vorn_get_executed_scope();
    if (add_defaults(return_value->arr, ce, scope, false)) add_defaults(return_value->arr, ce, scope, true);
}

void fn_get_object_vars(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    if (!read_args(frame, object)) return;
    vval value = vorn_object_value(object);
    auto get_properties = object->handlers->get_properties;
    vorn_array* properties = get_properties ? get_properties(&value) : nullptr;
    if (!properties) return return_value->set_false();
    if (!object->ce->default_properties_count && properties == object->properties &&
        !properties->gc.has(GC_FLAG_PROTECTED)) {
        bool always_copy = object->handlers != &std_object_handlers;
        return return_value->set_array(vorn_proptable_to_symtable(properties, always_copy));
    }
    array_init(return_value, vorn_hash_num_elements(properties));
    for (vorn_hash_bucket& element : vorn_each(properties)) {
        vval* property = vval_follow(&element.val);
        bool declared = element.val.is_indirect();
        if (property->is_undef() || !vorn_lists_property(object, &element)) continue;
        if (property->is_reference() && property->ref->gc.refcount == 1) property = &property->ref->val;
        vval copy;
        vval_copy(&copy, property);
        if (!element.key) {
            vorn_hash_index_add_new(return_value->arr, element.h, &copy);
        } else if (declared && !element.key->bytes[0]) {
            const char *class_part, *name;
            size_t length;
            vorn_unmangle_property_name_ex(element.key, &class_part, &name, &length);
            // What the object computes under the same name may be there already.
            if (!vorn_hash_str_add(return_value->arr, name, length, &copy)) vval_release(&copy);
        } else {
            vorn_symtable_update(return_value->arr, element.key, &copy);
        }
    }
}

void fn_get_class_methods(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, value)) return;
    vorn_class_entry *ce = class_of(value), *scope = vorn_get_executed_scope();
    if (!ce) return;
    array_init(return_value);
    for (vorn_hash_bucket& element : vorn_each(&ce->function_table)) {
        vorn_function* method = element.val.func;
        vorn_class_entry* owner = method->common.scope;
        vorn_string *key = element.key, *name = method->common.name;
        bool visible =
            method->has(VORN_FN_PUBLIC) ||
            (scope && (method->has(VORN_FN_PROTECTED) ? vorn_check_protected(owner, scope) : scope == owner));
        bool same_name = !key || vorn_string_equals_ci(key, name);
        // An inherited constructor of the old style bears its class's name, not this one's.
        if (!visible || (method->has(VORN_FN_CONSTRUCTOR) && owner != ce && !same_name)) continue;
        bool shared =
            method->type == VORN_USER_FUNCTION && (!method->op_array.refcount || *method->op_array.refcount > 1);
        add_next_index_str(return_value,
                           vorn_string_copy(shared && !same_name ? vorn_find_alias_name(owner, key) : name));
    }
}
