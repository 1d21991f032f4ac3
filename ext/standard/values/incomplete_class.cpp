#include "incomplete_class.h"

#include "Vorn/vm/vorn_globals.h"
#include "main/kiv.h"

namespace {

void report_use(vval* object, int level) {
    vorn_string* name = kiv_lookup_class_name(object);
    kiv_error_docref0(nullptr, level,
                      "The script tried to execute a method or access a property of an incomplete object. Please "
                      "ensure that the class definition \"%s\" of the object you are trying to operate on was loaded "
                      "_before_ unserialize() gets called or provide an autoloader to load the class definition",
                      name ? name->bytes : "unknown");
    vorn_string_release_maybe(name);
}

vval* read_property(vval* object, vval*, int mode, void**, vval* result) {
    report_use(object, E_NOTICE);
    if (mode != FETCH_W && mode != FETCH_RW) return &executor_globals.null_value;
    result->set_error();
    return result;
}
void write_property(vval* object, vval*, vval*, void**) { report_use(object, E_NOTICE); }
vval* get_property_ptr_ptr(vval* object, vval*, int, void**) {
    report_use(object, E_NOTICE);
    return &executor_globals.error_value;
}
int has_property(vval* object, vval*, int, void**) {
    report_use(object, E_NOTICE);
    return 0;
}
void unset_property(vval* object, vval*, void**) { report_use(object, E_NOTICE); }
vorn_function* get_method(vorn_object** object, vorn_string*, const vval*) {
    vval value;
    value.set_object(*object);
    report_use(&value, E_ERROR);
    return nullptr;
}

} // namespace

vorn_class_entry* kiv_create_incomplete_class() {
    using incomplete_class = vorn_native_class<kiv_incomplete_object>;
    vorn_class_entry* ce = incomplete_class::declare({.name = "__KIV_Incomplete_Class"});
    vorn_object_handlers& handlers = incomplete_class::handlers;
    handlers.read_property = read_property;
    handlers.write_property = write_property;
    handlers.get_property_ptr_ptr = get_property_ptr_ptr;
    handlers.has_property = has_property;
    handlers.unset_property = unset_property;
    handlers.get_method = get_method;
    return ce;
}

vorn_string* kiv_lookup_class_name(vval* object) {
    vorn_array* properties = object->obj->handlers->get_properties(object);
    vval* name = vorn_hash_str_find(properties, KIV_CLASS_NAME_PROPERTY);
    return name && name->is_string() ? vorn_string_copy(name->str) : nullptr;
}

void kiv_store_class_name(vval* object, const char* name, size_t length) {
    object->obj->handlers->get_properties(object);
    vval value;
    value.set_new_string(vorn_string_init(name, length));
    vorn_hash_str_update(vorn_own_properties(object->obj), KIV_CLASS_NAME_PROPERTY, &value);
}
