// The session module: its registries, its start and end, and its section of the information page.
#include <strings.h>

#include <algorithm>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_constants.h"
#include "main/kiv_info.h"
#include "session.h"

extern "C" {
kiv_session_globals ks_globals;
}

namespace {

constexpr size_t registry_size = 32;

// Both are filled from the front, and an empty place follows the last entry.
const ks_module* handlers[registry_size + 1];
ks_serializer serializers[registry_size + 1];

void keep_built_in_entries() {
    std::ranges::fill(handlers, nullptr);
    handlers[0] = &ks_files_module;
    handlers[1] = &ks_user_module;
    std::ranges::fill(serializers, ks_serializer{});
    std::ranges::copy(ks_built_in_serializers, serializers);
}

void construct_globals(void*) {
    ks_globals = {.status = KIV_SESSION_NONE};
    keep_built_in_entries();
}

int start_module(int type, int module_number) {
    static constexpr vorn_constant_entry constants[] = {
        {"KIV_SESSION_DISABLED", KIV_SESSION_DISABLED},
        {"KIV_SESSION_NONE", KIV_SESSION_NONE},
        {"KIV_SESSION_ACTIVE", KIV_SESSION_ACTIVE},
    };
    vorn_register_auto_global(vorn_intern("_SESSION", true), false, nullptr);
    ks_globals.module_number = module_number;
    for (const vorn_function_entry* functions : {ks_directive_functions, ks_id_functions, ks_serializer_functions,
                                                 ks_cookie_functions, ks_user_handler_functions})
        vorn_register_functions(nullptr, functions, nullptr, type);
    ks_register_directives(module_number);
    ks_install_upload_hook();
    ks_declare_classes();
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

int end_module(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    ks_remove_upload_hook();
    keep_built_in_entries();
    return SUCCESS;
}

int start_request(int, int) {
    ks_request_begin(ks_globals.auto_start);
    return SUCCESS;
}

int end_request(int, int) {
    ks_request_end();
    return SUCCESS;
}

int after_request() {
    ks_forget_request();
    return SUCCESS;
}

// The names are asked for by their number, up to the first that is null.
void print_names(const char* title, const char* (*name_at)(size_t)) {
    smart_str names{};
    for (size_t i = 0; const char* name = name_at(i); ++i) smart_str_append_printf(&names, "%s ", name);
    smart_str_0(&names);
    kiv_info_print_table_row(2, title, names.s ? names.s->bytes : "none");
    smart_str_free(&names);
}

void print_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "Session Support", "enabled");
    print_names("Registered save handlers", [](size_t i) { return handlers[i] ? handlers[i]->name : nullptr; });
    print_names("Registered serializer handlers", [](size_t i) { return serializers[i].name; });
    kiv_info_print_table_end();
    display_ini_entries(module);
}

constexpr vorn_module_dep dependencies[] = {
    {"hash", nullptr, nullptr, MODULE_DEP_OPTIONAL},
    {"skl", nullptr, nullptr, MODULE_DEP_REQUIRED},
    {},
};

} // namespace

int kiv_session_register_module(const ks_module* module) {
    const ks_module** place = std::ranges::find(handlers, nullptr);
    if (place == handlers + registry_size) return FAILURE;
    *place = module;
    return SUCCESS;
}

int kiv_session_register_serializer(const char* name, vorn_string* (*encode)(), int (*decode)(const char*, size_t)) {
    ks_serializer* place = std::ranges::find(serializers, nullptr, &ks_serializer::name);
    if (place == serializers + registry_size) return FAILURE;
    *place = {name, encode, decode};
    return SUCCESS;
}

const ks_module* _kiv_find_ks_module(const char* name) {
    for (const ks_module** handler = handlers; *handler; ++handler)
        if (vorn_equals_ci((*handler)->name, name)) return *handler;
    return nullptr;
}

const ks_serializer* _kiv_find_ks_serializer(const char* name) {
    for (const ks_serializer* serializer = serializers; serializer->name; ++serializer)
        if (vorn_equals_ci(serializer->name, name)) return serializer;
    return nullptr;
}

extern "C" {
vorn_module_entry session_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .dependencies = dependencies,
    .name = "session",
    .functions = ks_life_cycle_functions,
    .module_startup = start_module,
    .module_shutdown = end_module,
    .request_startup = start_request,
    .request_shutdown = end_request,
    .info = print_info,
    .version = KIV_VERSION,
    .globals_size = sizeof ks_globals,
    .globals = &ks_globals,
    .globals_constructor = construct_globals,
    .post_deactivate = after_request,
    .build_id = VORN_BUILD_ID,
};
}
