// What native functions call: registration, parameters, callables, arrays, objects and properties.
#pragma once

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_operators.h"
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

// ---- functions and classes ----

int vorn_register_functions(vorn_class_entry* scope, const vorn_function_entry* functions, vorn_array* table, int type);
void vorn_unregister_functions(const vorn_function_entry* functions, int count, vorn_array* table);
void vorn_check_magic_method_implementation(const vorn_class_entry* ce, const vorn_function* function, int error_level);
vorn_class_entry* vorn_register_internal_class(vorn_class_entry* template_ce);
vorn_class_entry* vorn_register_internal_class_ex(vorn_class_entry* template_ce, vorn_class_entry* parent);
vorn_class_entry* vorn_register_internal_interface(vorn_class_entry* template_ce);
void vorn_class_implements(vorn_class_entry* ce, int count, ...);
int vorn_register_class_alias_ex(const char* name, size_t length, vorn_class_entry* ce, bool persistent);
int vorn_set_hash_symbol(vval* symbol, const char* name, size_t length, bool by_reference, int table_count, ...);
int vorn_disable_function(const char* name, size_t length);
int vorn_disable_class(const char* name, size_t length);
void vif_display_disabled_function(vorn_execute_data* frame, vval* return_value);
const char* vorn_get_object_type(const vorn_class_entry* ce);
vorn_string* vorn_find_alias_name(vorn_class_entry* ce, vorn_string* name);
vorn_string* vorn_resolve_method_name(vorn_class_entry* ce, vorn_function* function);

// ---- callables ----

bool vorn_is_callable_ex(vval* callable, vorn_object* object, uint32_t flags, vorn_string** name,
                         vorn_fcall_info_cache* cache, char** error);
bool vorn_is_callable(vval* callable, uint32_t flags, vorn_string** name);
// A copy with a holder, in which no reference is left: whatever script code does, it goes on naming the same.
void vorn_hold_callable(vval* to, const vval* callable);
bool vorn_make_callable(vval* callable, vorn_string** name);
int vorn_fcall_info_init(vval* callable, uint32_t flags, vorn_fcall_info* call, vorn_fcall_info_cache* cache,
                         vorn_string** name, char** error);
vorn_string* vorn_get_callable_name(vval* callable);
vorn_string* vorn_get_callable_name_ex(vval* callable, vorn_object* object);
void vorn_fcall_info_args_clear(vorn_fcall_info* call, bool free_memory);
void vorn_fcall_info_args_save(vorn_fcall_info* call, uint32_t* count, vval** params);
void vorn_fcall_info_args_restore(vorn_fcall_info* call, uint32_t count, vval* params);
int vorn_fcall_info_args(vorn_fcall_info* call, vval* array);
int vorn_fcall_info_args_ex(vorn_fcall_info* call, vorn_function* function, vval* array);
int vorn_fcall_info_argp(vorn_fcall_info* call, uint32_t count, vval* cells);
int vorn_fcall_info_argv(vorn_fcall_info* call, uint32_t count, va_list* cells);
int vorn_fcall_info_argn(vorn_fcall_info* call, uint32_t count, ...);
int vorn_fcall_info_call(vorn_fcall_info* call, vorn_fcall_info_cache* cache, vval* retval, vval* array);

// ---- arrays and objects ----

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
vval* add_get_assoc_string_ex(vval* array, const char* key, uint32_t key_length, const char* text);
vval* add_get_assoc_stringl_ex(vval* array, const char* key, uint32_t key_length, const char* bytes, size_t length);
vval* add_get_index_long(vval* array, uint64_t index, int64_t number);
vval* add_get_index_double(vval* array, uint64_t index, double number);
vval* add_get_index_str(vval* array, uint64_t index, vorn_string* text);
vval* add_get_index_string(vval* array, uint64_t index, const char* text);
vval* add_get_index_stringl(vval* array, uint64_t index, const char* bytes, size_t length);
int array_set_vval_key(vorn_array* table, vval* key, vval* value);

extern vorn_class_entry* vorn_standard_class_def;
int object_init(vval* cell);
int object_init_ex(vval* cell, vorn_class_entry* ce);
int object_and_properties_init(vval* cell, vorn_class_entry* ce, vorn_array* properties);
void object_properties_init(vorn_object* object, vorn_class_entry* ce);
void object_properties_init_ex(vorn_object* object, vorn_array* properties);
void object_properties_load(vorn_object* object, vorn_array* properties);
void vorn_merge_properties(vval* object, vorn_array* properties);
int vorn_update_class_constants(vorn_class_entry* ce);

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
int vorn_update_static_property_ex(vorn_class_entry* scope, vorn_string* name, vval* value);
int vorn_update_static_property(vorn_class_entry* scope, const char* name, size_t length, vval* value);
int vorn_update_static_property_null(vorn_class_entry* scope, const char* name, size_t length);
int vorn_update_static_property_bool(vorn_class_entry* scope, const char* name, size_t length, int64_t value);
int vorn_update_static_property_long(vorn_class_entry* scope, const char* name, size_t length, int64_t value);
int vorn_update_static_property_double(vorn_class_entry* scope, const char* name, size_t length, double value);
int vorn_update_static_property_string(vorn_class_entry* scope, const char* name, size_t length, const char* value);
int vorn_update_static_property_stringl(vorn_class_entry* scope, const char* name, size_t length, const char* value,
                                        size_t value_length);
vval* vorn_read_property_ex(vorn_class_entry* scope, vval* object, vorn_string* name, bool silent, vval* result);
vval* vorn_read_property(vorn_class_entry* scope, vval* object, const char* name, size_t length, bool silent,
                         vval* result);
vval* vorn_read_static_property_ex(vorn_class_entry* scope, vorn_string* name, bool silent);
vval* vorn_read_static_property(vorn_class_entry* scope, const char* name, size_t length, bool silent);

bool vorn_is_iterable(vval* value);
bool vorn_is_countable(vval* value);
}

// A native class or interface in one line; hooks are set on the record that comes back.
inline vorn_class_entry vorn_class_template(std::string_view name, const vorn_function_entry* methods) {
    vorn_class_entry ce{};
    ce.name = vorn_string_init_interned(name.data(), name.size(), true);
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

// A cell made by one of its setters: made(&vval::set_long, 5).
template <class... T> inline vval made(void (vval::*set)(T...), std::type_identity_t<T>... argument) {
    vval value{};
    (value.*set)(argument...);
    return value;
}

// A new empty array in the cell.
inline void array_init(vval* cell, uint32_t size = 0) { cell->set_new_array(vorn_new_array(size)); }

// Keys written as text: add_assoc_long(cell, "line", 12).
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
