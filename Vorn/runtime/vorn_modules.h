// What a module is: one record with its names, functions and hooks. How the registry starts and ends them.
#pragma once

#include "Vorn/compiler/vorn_code.h"

struct vorn_ini_entry_def;

struct vorn_function_entry {
    const char* name; // null ends a table
    vorn_native_handler handler;
    const vorn_arg_info* arg_info; // entry 0 describes the return value
    uint32_t arg_count;
    uint32_t flags; // 0: public
};

enum vorn_dep_kind : uint8_t { MODULE_DEP_REQUIRED = 1, MODULE_DEP_CONFLICTS = 2, MODULE_DEP_OPTIONAL = 3 };

struct vorn_module_dep {
    const char* name; // null ends the list
    const char* relation;
    const char* version;
    uint8_t kind;
};

enum vorn_module_type : uint8_t { MODULE_PERSISTENT = 1, MODULE_TEMPORARY = 2 };

struct vorn_module_entry {
    uint16_t size;
    uint32_t api_number;
    uint8_t debug_build;
    uint8_t thread_safe;
    const vorn_ini_entry_def* ini_entries;
    const vorn_module_dep* dependencies;
    const char* name;
    const vorn_function_entry* functions;
    int (*module_startup)(int type, int module_number);
    int (*module_shutdown)(int type, int module_number);
    int (*request_startup)(int type, int module_number);
    int (*request_shutdown)(int type, int module_number);
    void (*info)(vorn_module_entry* module);
    const char* version;
    size_t globals_size;
    void* globals;
    void (*globals_constructor)(void* globals);
    void (*globals_destructor)(void* globals);
    int (*post_deactivate)();
    int started;
    uint8_t type;
    void* handle;
    int module_number;
    const char* build_id;
};

extern "C" {

extern vorn_array module_registry;

vorn_module_entry* vorn_register_module_ex(vorn_module_entry* module);
int vorn_next_free_module();
vorn_module_entry* vorn_register_internal_module(vorn_module_entry* module);
int vorn_startup_module_ex(vorn_module_entry* module);
int vorn_startup_module(vorn_module_entry* module);
int vorn_startup_modules();
void vorn_collect_module_handlers();
void vorn_activate_modules();
void vorn_deactivate_modules();
void vorn_cleanup_internal_classes();
void vorn_post_deactivate_modules();
void vorn_destroy_modules();
void vorn_module_entry_dtor(vval* value);
int vorn_get_module_started(const char* name);
const char* vorn_get_module_version(const char* name);
}

// ---- tables of functions, readable in one line each ----

// A parameter: arg("name"), arg("name").typed(VVAL_ARRAY), arg("name").typed("?Iterator"), arg("name").ref(),
// arg("name").rest().
struct vorn_arg : vorn_arg_info {
    constexpr vorn_arg typed(uint8_t code, bool allow_null = false) const {
        vorn_arg a = *this;
        a.type = vorn_type::of(code, allow_null);
        return a;
    }
    constexpr vorn_arg typed(const char* class_name) const { // "?" in front: null is allowed
        vorn_arg a = *this;
        a.type = {.native_class = class_name};
        return a;
    }
    constexpr vorn_arg ref() const {
        vorn_arg a = *this;
        a.by_reference = SEND_BY_REFERENCE;
        return a;
    }
    constexpr vorn_arg prefer_ref() const {
        vorn_arg a = *this;
        a.by_reference = SEND_PREFER_REFERENCE;
        return a;
    }
    constexpr vorn_arg rest() const {
        vorn_arg a = *this;
        a.variadic = 1;
        return a;
    }
};
constexpr vorn_arg arg(const char* name) { return vorn_arg{{{.native_name = name}, {0}, 0, 0}}; }

// Argument information of one function: the number of required parameters, then the parameters.
//   constexpr auto args_substr = args(2, arg("string"), arg("start"), arg("length"));
template <size_t N> struct vorn_args { vorn_arg_info info[N + 1]; };
template <class... Arg> constexpr vorn_args<sizeof...(Arg)> args(uint32_t required, Arg... parameters) {
    return {{vorn_arg_info{{.required_count = required}, {0}, 0, 0}, static_cast<vorn_arg_info>(parameters)...}};
}
// The same for a function that declares its return type.
template <class... Arg>
constexpr vorn_args<sizeof...(Arg)> args_returning(uint8_t code, bool allow_null, uint32_t required,
                                                   Arg... parameters) {
    return {{vorn_arg_info{{.required_count = required}, vorn_type::of(code, allow_null), 0, 0},
             static_cast<vorn_arg_info>(parameters)...}};
}

// A row of a function table: function("substr", fn_substr, args_substr).
template <size_t N>
constexpr vorn_function_entry function(const char* name, vorn_native_handler handler, const vorn_args<N>& args,
                                       uint32_t flags = 0) {
    return {name, handler, args.info, N, flags};
}
template <size_t N> constexpr vorn_function_entry abstract_method(const char* name, const vorn_args<N>& args) {
    return {name, nullptr, args.info, N, VORN_FN_PUBLIC | VORN_FN_ABSTRACT};
}
inline constexpr vorn_function_entry function_table_end{};
