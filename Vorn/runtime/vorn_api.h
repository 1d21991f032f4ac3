// What native functions call: registration, parameters, callables, arrays, objects and properties.
//
// The top of vorn_types.h explains the words for ownership. A result of type int is SUCCESS or FAILURE.
#pragma once

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_operators.h"
#include "Vorn/base/vorn_values.h"
#include "Vorn/objects/vorn_objects.h"
#include "Vorn/vm/vorn_execute.h"
#include "vorn_modules.h"
#include "vorn_parameters.h"

enum vorn_callable_check : uint32_t {
    IS_CALLABLE_CHECK_SYNTAX_ONLY = 1,
    IS_CALLABLE_CHECK_NO_ACCESS = 2,
    IS_CALLABLE_CHECK_IS_STATIC = 4,
    IS_CALLABLE_CHECK_SILENT = 8,
};

extern "C" {

// Adds the rows to the table (null: the global functions), as methods if there is a scope; type is a vorn_module_type.
// The rows must outlive the functions. It fails with a warning when a name is taken or a row is malformed.
int vorn_register_functions(vorn_class_entry* scope, const vorn_function_entry* functions, vorn_array* table, int type);

// Removes the functions of the first count rows (-1: of all) from the table (null: the global functions).
void vorn_unregister_functions(const vorn_function_entry* functions, int count, vorn_array* table);

// Reports an error of the given level if the function has the name of a magic method but not its parameters.
void vorn_check_magic_method_implementation(const vorn_class_entry* ce, const vorn_function* function, int error_level);

// These copy a template (see vorn_class_template) into a new class or interface and return it. The class table owns it.
// They never return null: malformed methods give warnings, and a conflict with the parent is a fatal error.
vorn_class_entry* vorn_register_internal_class(vorn_class_entry* template_ce);
vorn_class_entry* vorn_register_internal_class_ex(vorn_class_entry* template_ce, vorn_class_entry* parent);
vorn_class_entry* vorn_register_internal_interface(vorn_class_entry* template_ce);

// Adds count interfaces, given as vorn_class_entry*. One that the class cannot implement is a fatal error.
void vorn_class_implements(vorn_class_entry* ce, int count, ...);

// Enters the class under a further name, which is copied. It fails silently when the name is taken; a reserved name is
// a fatal error.
int vorn_register_class_alias_ex(const char* name, size_t length, vorn_class_entry* ce, bool persistent);

// Stores a copy of the value under the name in each of the tables (vorn_array*) that follow. With by_reference the
// symbol is made a reference first. It fails only when there is no table.
int vorn_set_hash_symbol(vval* symbol, const char* name, size_t length, bool by_reference, int table_count, ...);

// These make a native function or class give a warning instead of doing its work. The function's name must be in lower
// case. They fail silently for an unknown name.
int vorn_disable_function(const char* name, size_t length);
int vorn_disable_class(const char* name, size_t length);

// The handler that disabled functions get: it warns and leaves the result alone.
void vif_display_disabled_function(vorn_execute_data* frame, vval* return_value);

// Returns the static text "class", "interface" or "trait".
const char* vorn_get_object_type(const vorn_class_entry* ce);

// These return the spelling that a method has in a class which took it from a trait under an alias, else the name as it
// is. The string is borrowed.
vorn_string* vorn_find_alias_name(vorn_class_entry* ce, vorn_string* name);
vorn_string* vorn_resolve_method_name(vorn_class_entry* ce, vorn_function* function);

// These are true when the value names something that the running code may call; an autoloader may run. Flags are
// vorn_callable_check, and every output may be null. The name is set in either case and is the caller's. So is the
// error, a text in request memory or null; it can be set on success, too, when the call would be deprecated. What the
// cache points to is borrowed, except a stand-in for __call (VORN_FN_TRAMPOLINE), which the one call frees.
bool vorn_is_callable_ex(vval* callable, vorn_object* object, uint32_t flags, vorn_string** name,
                         vorn_fcall_info_cache* cache, char** error);
bool vorn_is_callable(vval* callable, uint32_t flags, vorn_string** name);

// Makes a copy for the caller that contains no references, so that it goes on naming the same function whatever script
// code does to the original.
void vorn_hold_callable(vval* to, const vval* callable);

// Like vorn_is_callable, and replaces a string "Class::method" by the array of these two names.
bool vorn_make_callable(vval* callable, vorn_string** name);

// Resolves the callable like vorn_is_callable_ex and prepares a call without arguments. The call record only borrows
// the callable, which must outlive it. On FAILURE the record is unchanged.
int vorn_fcall_info_init(vval* callable, uint32_t flags, vorn_fcall_info* call, vorn_fcall_info_cache* cache,
                         vorn_string** name, char** error);

// These return the name for messages, such as "Class::method", also of what cannot be called. It is the caller's.
vorn_string* vorn_get_callable_name(vval* callable);
vorn_string* vorn_get_callable_name_ex(vval* callable, vorn_object* object);

// Releases the arguments that the functions below have set, and with free_memory their list as well.
void vorn_fcall_info_args_clear(vorn_fcall_info* call, bool free_memory);

// The first moves the arguments out of the call record to the caller. The second releases those that the record has by
// then, and moves the saved ones back.
void vorn_fcall_info_args_save(vorn_fcall_info* call, uint32_t* count, vval** params);
void vorn_fcall_info_args_restore(vorn_fcall_info* call, uint32_t count, vval* params);

// These replace the call's arguments by copies of an array's elements (null: by none), or of cells given in a row or as
// vval*. The call record owns the copies until vorn_fcall_info_args_clear. Given the function, those that it takes by
// reference become references. The only failure is an `array` that is not an array.
int vorn_fcall_info_args(vorn_fcall_info* call, vval* array);
int vorn_fcall_info_args_ex(vorn_fcall_info* call, vorn_function* function, vval* array);
int vorn_fcall_info_argp(vorn_fcall_info* call, uint32_t count, vval* cells);
int vorn_fcall_info_argv(vorn_fcall_info* call, uint32_t count, va_list* cells);
int vorn_fcall_info_argn(vorn_fcall_info* call, uint32_t count, ...);

// Calls as vorn_call_function does, with the array's elements as the arguments if there is one. The result in retval is
// the caller's; without retval it is released.
int vorn_fcall_info_call(vorn_fcall_info* call, vorn_fcall_info_cache* cache, vval* retval, vval* array);

// For each of these kinds there are add_assoc_KIND_ex, add_index_KIND, add_next_index_KIND and add_property_KIND_ex.
// The array must not be shared, and a key such as "12" becomes an integer. An element that was there is released. Keys
// and plain texts (string, stringl) are copied. The kinds str, resource and vval are taken over, except by
// add_property_vval_ex, which leaves the value the caller's. Only add_next_index_KIND can fail, when the highest
// integer key is in use; what it would have taken over is then not released. Properties are written as by an
// assignment, so that script code may run and throw.
#define VORN_VALUE_KINDS(X)                                                                                            \
    X(long, int64_t number)                                                                                            \
    X(null)                                                                                                            \
    X(bool, int flag)                                                                                                  \
    X(resource, vorn_resource* resource)                                                                               \
    X(double, double number)                                                                                           \
    X(str, vorn_string* text)                                                                                          \
    X(string, const char* text)                                                                                        \
    X(stringl, const char* bytes, size_t length)                                                                       \
    X(vval, vval* value)
#define VORN_DECLARE_ADDERS(kind, ...)                                                                                 \
    int add_assoc_##kind##_ex(vval* array, const char* key, size_t key_length __VA_OPT__(, ) __VA_ARGS__);             \
    int add_index_##kind(vval* array, uint64_t index __VA_OPT__(, ) __VA_ARGS__);                                      \
    int add_next_index_##kind(vval* array __VA_OPT__(, ) __VA_ARGS__);                                                 \
    int add_property_##kind##_ex(vval* object, const char* key, size_t key_length __VA_OPT__(, ) __VA_ARGS__);
VORN_VALUE_KINDS(VORN_DECLARE_ADDERS)
#undef VORN_DECLARE_ADDERS

// These store like the adders above and return the stored cell, which is borrowed. It is null only when the destructor
// of a replaced value has removed the element again.
vval* add_get_assoc_string_ex(vval* array, const char* key, uint32_t key_length, const char* text);
vval* add_get_assoc_stringl_ex(vval* array, const char* key, uint32_t key_length, const char* bytes, size_t length);
vval* add_get_index_long(vval* array, uint64_t index, int64_t number);
vval* add_get_index_double(vval* array, uint64_t index, double number);
vval* add_get_index_str(vval* array, uint64_t index, vorn_string* text);
vval* add_get_index_string(vval* array, uint64_t index, const char* text);
vval* add_get_index_stringl(vval* array, uint64_t index, const char* bytes, size_t length);

// Stores a copy of the value under a key that is converted as in a script. It fails with the warning "Illegal offset
// type" for a key that is an array or an object.
int array_set_vval_key(vorn_array* table, vval* key, vval* value);

// The class stdClass.
extern vorn_class_entry* vorn_standard_class_def;

// These put a new object into the cell, which owns it; the old value is not released and no constructor runs. The first
// makes a stdClass and cannot fail. The others fail with an exception pending and null in the cell, when the class
// cannot have objects or its constant expressions throw. A table of properties is taken over on success, unless the
// class has a create_object hook: then it is ignored and stays the caller's.
int object_init(vval* cell);
int object_init_ex(vval* cell, vorn_class_entry* ce);
int object_and_properties_init(vval* cell, vorn_class_entry* ce, vorn_array* properties);

// These fill the property slots of an object that was just allocated: with the class's defaults, or from a table, which
// the object takes over.
void object_properties_init(vorn_object* object, vorn_class_entry* ce);
void object_properties_init_ex(vorn_object* object, vorn_array* properties);

// These copy a table's elements into an existing object; the table stays the caller's. The first writes directly and
// understands mangled names. The second assigns as the object's class would, so that __set may run.
void object_properties_load(vorn_object* object, vorn_array* properties);
void vorn_merge_properties(vval* object, vorn_array* properties);

// Evaluates the constant expressions in the constants and defaults of the class, once. An autoloader may run. On
// FAILURE an exception is pending.
int vorn_update_class_constants(vorn_class_entry* ce);

// These declare a property while its class is being built; flags are vorn_fn_flag, and public without a visibility. The
// class takes over the value and the doc comment, and copies names and texts. They always return SUCCESS: an array,
// object or resource as the default in a native class is a fatal error.
int vorn_declare_property_ex(vorn_class_entry* ce, vorn_string* name, vval* value, uint32_t flags,
                             vorn_string* doc_comment);
int vorn_declare_property(vorn_class_entry* ce, const char* name, size_t length, vval* value, uint32_t flags);
int vorn_declare_property_null(vorn_class_entry* ce, const char* name, size_t length, uint32_t flags);
int vorn_declare_property_bool(vorn_class_entry* ce, const char* name, size_t length, int64_t value, uint32_t flags);
int vorn_declare_property_long(vorn_class_entry* ce, const char* name, size_t length, int64_t value, uint32_t flags);
int vorn_declare_property_double(vorn_class_entry* ce, const char* name, size_t length, double value, uint32_t flags);
int vorn_declare_property_string(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                 uint32_t flags);
int vorn_declare_property_stringl(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                  size_t value_length, uint32_t flags);

// These declare a class constant, which is public unless flags say otherwise. The class takes over the value and the
// doc comment, and copies names and texts. They always return SUCCESS: a name that is taken is a fatal error.
int vorn_declare_class_constant_ex(vorn_class_entry* ce, vorn_string* name, vval* value, uint32_t flags,
                                   vorn_string* doc_comment);
int vorn_declare_class_constant(vorn_class_entry* ce, const char* name, size_t length, vval* value);
int vorn_declare_class_constant_null(vorn_class_entry* ce, const char* name, size_t length);
int vorn_declare_class_constant_long(vorn_class_entry* ce, const char* name, size_t length, int64_t value);
int vorn_declare_class_constant_bool(vorn_class_entry* ce, const char* name, size_t length, bool value);
int vorn_declare_class_constant_double(vorn_class_entry* ce, const char* name, size_t length, double value);
int vorn_declare_class_constant_string(vorn_class_entry* ce, const char* name, size_t length, const char* value);
int vorn_declare_class_constant_stringl(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                        size_t value_length);

// These assign to or unset a property with the access rights of the class `scope`. The value is copied and stays the
// caller's. Magic methods and destructors may run; a failure shows only as a pending exception.
void vorn_update_property_ex(vorn_class_entry* scope, vval* object, vorn_string* name, vval* value);
void vorn_update_property(vorn_class_entry* scope, vval* object, const char* name, size_t length, vval* value);
void vorn_update_property_null(vorn_class_entry* scope, vval* object, const char* name, size_t length);
void vorn_update_property_bool(vorn_class_entry* scope, vval* object, const char* name, size_t length, int64_t value);
void vorn_update_property_long(vorn_class_entry* scope, vval* object, const char* name, size_t length, int64_t value);
void vorn_update_property_double(vorn_class_entry* scope, vval* object, const char* name, size_t length, double value);
void vorn_update_property_str(vorn_class_entry* scope, vval* object, const char* name, size_t length,
                              vorn_string* value);
void vorn_update_property_string(vorn_class_entry* scope, vval* object, const char* name, size_t length,
                                 const char* value);
void vorn_update_property_stringl(vorn_class_entry* scope, vval* object, const char* name, size_t length,
                                  const char* value, size_t value_length);
void vorn_unset_property(vorn_class_entry* scope, vval* object, const char* name, size_t length);

// These assign a copy of the value to a static property of the class `scope`. On FAILURE an exception is pending, for
// example because there is no such property.
int vorn_update_static_property_ex(vorn_class_entry* scope, vorn_string* name, vval* value);
int vorn_update_static_property(vorn_class_entry* scope, const char* name, size_t length, vval* value);
int vorn_update_static_property_null(vorn_class_entry* scope, const char* name, size_t length);
int vorn_update_static_property_bool(vorn_class_entry* scope, const char* name, size_t length, int64_t value);
int vorn_update_static_property_long(vorn_class_entry* scope, const char* name, size_t length, int64_t value);
int vorn_update_static_property_double(vorn_class_entry* scope, const char* name, size_t length, double value);
int vorn_update_static_property_string(vorn_class_entry* scope, const char* name, size_t length, const char* value);
int vorn_update_static_property_stringl(vorn_class_entry* scope, const char* name, size_t length, const char* value,
                                        size_t value_length);

// These read a property with the access rights of `scope`. They return either a borrowed cell, or `result` filled with
// a value that is the caller's (after __get, for example): release it only if the pointer equals `result`. What is
// missing reads as null, with a notice unless silent. The cell may hold a reference.
vval* vorn_read_property_ex(vorn_class_entry* scope, vval* object, vorn_string* name, bool silent, vval* result);
vval* vorn_read_property(vorn_class_entry* scope, vval* object, const char* name, size_t length, bool silent,
                         vval* result);

// These return the borrowed cell of a static property, or null if it is missing or not accessible, which throws an
// Error unless silent.
vval* vorn_read_static_property_ex(vorn_class_entry* scope, vorn_string* name, bool silent);
vval* vorn_read_static_property(vorn_class_entry* scope, const char* name, size_t length, bool silent);

// These are true for arrays, and for objects that foreach can walk by an iterator or that count() can ask.
bool vorn_is_iterable(vval* value);
bool vorn_is_countable(vval* value);
}

// These register a native class or interface in one line. Hooks are set on the record that comes back, which the class
// table owns.
inline vorn_class_entry vorn_class_template(std::string_view name, const vorn_function_entry* methods) {
    vorn_class_entry ce{};
    ce.name = vorn_intern(name, true);
    ce.info.internal.builtin_functions = methods;
    return ce;
}
inline vorn_class_entry* vorn_register_class(std::string_view name, const vorn_function_entry* methods,
                                             vorn_class_entry* parent = nullptr) {
    vorn_class_entry ce = vorn_class_template(name, methods);
    return vorn_register_internal_class_ex(&ce, parent);
}
inline vorn_class_entry* vorn_register_interface(std::string_view name, const vorn_function_entry* methods) {
    vorn_class_entry ce = vorn_class_template(name, methods);
    return vorn_register_internal_interface(&ce);
}

// Puts a new empty array into the cell, which owns it. The old value is not released.
inline void array_init(vval* cell, uint32_t size = 0) { cell->set_new_array(vorn_new_array(size)); }

// These are the adders above with keys as views, as in add_assoc_long(cell, "line", 12).
inline int add_assoc_long(vval* a, std::string_view key, int64_t n) {
    return add_assoc_long_ex(a, key.data(), key.size(), n);
}
inline int add_assoc_null(vval* a, std::string_view key) { return add_assoc_null_ex(a, key.data(), key.size()); }
inline int add_assoc_bool(vval* a, std::string_view key, bool b) {
    return add_assoc_bool_ex(a, key.data(), key.size(), b);
}
inline int add_assoc_double(vval* a, std::string_view key, double d) {
    return add_assoc_double_ex(a, key.data(), key.size(), d);
}
inline int add_assoc_str(vval* a, std::string_view key, vorn_string* s) {
    return add_assoc_str_ex(a, key.data(), key.size(), s);
}
inline int add_assoc_string(vval* a, std::string_view key, std::string_view text) {
    return add_assoc_stringl_ex(a, key.data(), key.size(), text.data(), text.size());
}
inline int add_assoc_vval(vval* a, std::string_view key, vval* v) {
    return add_assoc_vval_ex(a, key.data(), key.size(), v);
}

// The functions on properties that built-in code needs, with names as views. Each behaves like the one above.
inline int add_property_string(vval* object, std::string_view name, std::string_view text) {
    return add_property_stringl_ex(object, name.data(), name.size(), text.data(), text.size());
}
inline int add_property_resource(vval* object, std::string_view name, vorn_resource* resource) {
    return add_property_resource_ex(object, name.data(), name.size(), resource);
}
inline int add_property_vval(vval* object, std::string_view name, vval* value) {
    return add_property_vval_ex(object, name.data(), name.size(), value);
}
inline void vorn_unset_property(vorn_class_entry* scope, vval* object, std::string_view name) {
    vorn_unset_property(scope, object, name.data(), name.size());
}
inline int vorn_declare_property(vorn_class_entry* ce, std::string_view name, vval value, uint32_t flags) {
    return vorn_declare_property(ce, name.data(), name.size(), &value, flags);
}
inline void vorn_update_property_long(vorn_class_entry* scope, vval* object, std::string_view name, int64_t value) {
    vorn_update_property_long(scope, object, name.data(), name.size(), value);
}
inline vval* vorn_read_property(vorn_class_entry* scope, vval* object, std::string_view name, bool silent,
                                vval* result) {
    return vorn_read_property(scope, object, name.data(), name.size(), silent, result);
}
