// A module and an engine extension that leave out what they may: versions, texts, a directive's value, a parameter's
// name.
#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "Vorn/runtime/vorn_ini.h"

namespace {

// Builds one library that is both a module, through get_module, and an engine extension, through
// its two exported records. At startup it registers directives, constants and a class with an
// alias, and at shutdown it takes the directives back by the same module number. Its tables leave
// several members null or empty on purpose.
constexpr vorn_module_dep dependencies[] = {
    {"standard", ">=", "7.0", MODULE_DEP_REQUIRED},
    {"rival", nullptr, nullptr, MODULE_DEP_CONFLICTS},
    {"friend", nullptr, "2", MODULE_DEP_OPTIONAL},
    {},
};

// Value-initialized, so neither record carries a name.
constexpr vorn_arg_info nameless[2] = {};
constexpr vorn_function_entry functions[] = {
    {"Sparse_call", [](vorn_execute_data*, vval*) {}, nameless, 1, 0},
    function_table_end,
};

constexpr vorn_ini_entry_def directives[] = {
    ini_entry("sparse.unset", nullptr, INI_PERDIR | INI_SYSTEM),
    ini_entry("sparse.set", "before", INI_ALL),
    ini_table_end,
};

constexpr vorn_constant_entry constants[] = {{"SPARSE_ON", true}, {"SPARSE_TEXT", "text"}};

int start(int, int module_number) {
    vorn_register_ini_entries(directives, module_number);
    vorn_register_constants(constants, module_number);
    // The 4 is the length of "Thin", passed apart from the text, so it must change together with
    // the alias.
    vorn_register_class_alias_ex("Thin", 4, vorn_declare_class({.name = "Sparse"}), true);
    return SUCCESS;
}

int stop(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

vorn_module_entry sparse_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .dependencies = dependencies,
    .name = "Sparse",
    .functions = functions,
    .module_startup = start,
    .module_shutdown = stop,
    .build_id = VORN_BUILD_ID,
};

} // namespace

extern "C" {
vorn_module_entry* get_module() { return &sparse_module; }
vorn_extension_version_info extension_version_info = {VORN_EXTENSION_API_NO, VORN_EXTENSION_BUILD_ID};
vorn_extension vorn_extension_entry = {.name = "Bare"};
}
