// The process: what module start-up brings up, in its order, and how it ends.
#include "kiv_lifecycle.h"

#include <unistd.h>

#include <cctype>
#include <cfloat>
#include <clocale>
#include <cstdlib>
#include <ctime>

#include "Vorn/base/vorn_format.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_gc.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "Vorn/vm/vorn_globals.h"
#include "kiv_from_above.h"
#include "kiv_info.h"
#include "kiv_output.h"
#include "kiv_upload.h"
#include "main/streams/kiv_streams.h"
#include "zovu.h"

using std::string_view;

extern "C" {
kiv_core_globals core_globals;
bool kiv_module_initialized;
int (*kiv_register_internal_extensions_func)() = kiv_register_internal_extensions;
}

namespace {

vorn_string* kiv_host_resolve_path(const char* filename, size_t length) {
    return kiv_resolve_path(filename, length, core_globals.include_path);
}

constexpr int script_open_options = STREAM_USE_PATH | STREAM_REPORT_ERRORS | STREAM_FOR_INCLUDE;

FILE* kiv_host_fopen(const char* filename, vorn_string** opened_path) {
    return _kiv_stream_open_wrapper_as_file(filename, "rb", script_open_options, opened_path);
}

int kiv_host_stream_open(const char* filename, vorn_file_handle* handle) {
    return kiv_stream_open_for_vorn_ex(filename, handle, script_open_options);
}

void kiv_on_timeout(int) { core_globals.connection_status |= KIV_CONNECTION_TIMEOUT; }

// A directive has one value; a list in the configuration is only for those who ask for it.
vval* kiv_host_config_lookup(vorn_string* name) {
    vval* value = cfg_get_entry_ex(name);
    return value && value->is_string() ? value : nullptr;
}

constexpr vorn_host_hooks host_hooks = {
    .report_error = kiv_error_callback,
    .print_formatted = kiv_printf,
    .write_output = kiv_output_write,
    .open_file = kiv_host_fopen,
    .handle_message = kiv_message_handler,
    .lookup_directive = kiv_host_config_lookup,
    .run_ticks = kiv_run_ticks,
    .handle_timeout = kiv_on_timeout,
    .open_script_stream = kiv_host_stream_open,
    .format_to_smart_string = kiv_printf_to_smart_string,
    .format_to_smart_str = kiv_printf_to_smart_str,
    .read_environment = zovu_getenv,
    .resolve_include_path = kiv_host_resolve_path,
};

void register_constants() {
    static constexpr vorn_constant_entry constants[] = {
        {"KIV_MAJOR_VERSION", 7},
        {"KIV_MINOR_VERSION", 3},
        {"KIV_RELEASE_VERSION", 27},
        {"KIV_VERSION_ID", 70327},
        {"KIV_VTS", 0},
        {"KIV_DEBUG", 0},
        {"KIV_MAXPATHLEN", KIV_MAXPATHLEN},
        {"KIV_INT_MAX", INT64_MAX},
        {"KIV_INT_MIN", INT64_MIN},
        {"KIV_INT_SIZE", sizeof(int64_t)},
        {"KIV_FD_SETSIZE", FD_SETSIZE},
        {"KIV_FLOAT_DIG", DBL_DIG},
        {"KIV_VERSION", KIV_VERSION},
        {"KIV_EXTRA_VERSION", ""},
        {"KIV_OS", "Linux"},
        {"KIV_OS_FAMILY", "Linux"},
        {"DEFAULT_INCLUDE_PATH", KIV_INCLUDE_PATH},
        {"TRUV_INSTALL_DIR", "/usr/share/kiv"},
        {"TRUV_EXTENSION_DIR", KIV_EXTENSION_DIR},
        {"KIV_EXTENSION_DIR", KIV_EXTENSION_DIR},
        {"KIV_PREFIX", "/usr"},
        {"KIV_BINDIR", "/usr/bin"},
        {"KIV_MANDIR", "/usr/share/man"},
        {"KIV_LIBDIR", "/usr/lib/kiv"},
        {"KIV_DATADIR", "/usr/share/kiv/7.3"},
        {"KIV_SYSCONFDIR", "/etc"},
        {"KIV_LOCALSTATEDIR", "/var"},
        {"KIV_CONFIG_FILE_PATH", KIV_CONFIG_FILE_PATH},
        {"KIV_CONFIG_FILE_SCAN_DIR", KIV_CONFIG_FILE_SCAN_DIR},
        {"KIV_SHLIB_SUFFIX", "so"},
        {"KIV_EOL", "\n"},
        {"KIV_FLOAT_EPSILON", DBL_EPSILON},
        {"KIV_FLOAT_MAX", DBL_MAX},
        {"KIV_FLOAT_MIN", DBL_MIN},
    };
    vorn_register_constants(constants, 0);
    constexpr uint32_t flags = VORN_CONST_CASE_SENSITIVE | VORN_CONST_NO_FILE_CACHE;
    vorn_register_persistent_constant("KIV_ZOVU", zovu_module_record.name, flags, 0);
    vorn_register_persistent_constant("KIV_BINARY", core_globals.binary_path ? core_globals.binary_path : "", flags, 0);
}

// The absolute path of the running program, or null; the C library's memory.
char* find_program() {
    const char* location = zovu_module_record.executable_location;
    if (!location) return nullptr;
    char path[KIV_MAXPATHLEN], real[KIV_MAXPATHLEN];
    auto is_program = [&real](const char* path) {
        struct stat st;
        return vare_realpath(path, real) && access(real, X_OK) == 0 && stat(real, &st) == 0 && S_ISREG(st.st_mode);
    };
    if (std::strchr(location, '/')) return is_program(location) ? strdup(real) : nullptr;
    const char* folders = std::getenv("PATH");
    for (string_view rest = folders ? folders : ""; !rest.empty();) {
        string_view folder = kiv_next_part(&rest, ':');
        if (folder.empty() || folder.size() + std::strlen(location) + 2 > sizeof path) continue;
        qz_kiv_snprintf(path, sizeof path, "%.*s/%s", static_cast<int>(folder.size()), folder.data(), location);
        if (is_program(path)) return strdup(real);
    }
    return nullptr;
}

int fail(const char* message) {
    kiv_printf("%s", message);
    return FAILURE;
}

int register_modules(vorn_module_entry* additional, uint32_t count) {
    if (kiv_register_internal_extensions_func() != SUCCESS) return fail("Unable to start builtin modules\n");
    for (uint32_t i = 0; i < count && vorn_register_internal_module(additional + i); ++i) {
    }
    kiv_config_load_extensions();
    vorn_startup_modules();
    vorn_startup_extensions();
    vorn_collect_module_handlers();
    return SUCCESS;
}

// The front end's functions belong to the standard module.
void register_additional_functions() {
    if (!zovu_module_record.additional_functions) return;
    vorn_module_entry* before = executor_globals.current_module;
    executor_globals.current_module = vorn_hash_str_find_ptr<vorn_module_entry>(&module_registry, "standard");
    vorn_register_functions(nullptr, zovu_module_record.additional_functions, nullptr, MODULE_PERSISTENT);
    executor_globals.current_module = before;
}

// Disables each name of a list like "exec, system".
void disable(string_view directive, int (*disable_name)(const char* name, size_t length), char** copy) {
    const char* list = vorn_ini_string(directive);
    if (!list || !*list) return;
    *copy = strdup(list);
    for (char* at = *copy; at += std::strspn(at, " ,"), *at;) {
        size_t length = std::strcspn(at, " ,");
        disable_name(at, length);
        at += length;
    }
}

void kiv_core_module_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "KIV Version", KIV_VERSION);
    kiv_info_print_table_end();
    display_ini_entries(module);
}

void complete_core_module() {
    auto* core = vorn_hash_str_find_ptr<vorn_module_entry>(&module_registry, "core");
    if (!core) return;
    core->version = KIV_VERSION;
    core->info = kiv_core_module_info;
}

// A fatal error for what is no longer there: the result of the guard.
bool check_outdated_directives() {
    static constexpr const char* deprecated[] = {"track_errors"};
    static constexpr const char* removed[] = {"allow_call_time_pass_reference",
                                              "asp_tags",
                                              "define_syslog_variables",
                                              "highlight.bg",
                                              "magic_quotes_gpc",
                                              "magic_quotes_runtime",
                                              "magic_quotes_sybase",
                                              "register_globals",
                                              "register_long_arrays",
                                              "safe_mode",
                                              "safe_mode_gid",
                                              "safe_mode_include_dir",
                                              "safe_mode_exec_dir",
                                              "safe_mode_allowed_env_vars",
                                              "safe_mode_protected_env_vars",
                                              "vorn.ve1_compatibility_mode"};
    return vorn_guard([] {
        int64_t value;
        for (const char* name : deprecated)
            if (cfg_get_long(name, &value) == SUCCESS && value)
                vorn_error(E_DEPRECATED, "Directive '%s' is deprecated", name);
        for (const char* name : removed)
            if (cfg_get_long(name, &value) == SUCCESS && value)
                vorn_error(E_CORE_ERROR, "Directive '%s' is no longer available in KIV", name);
    });
}

// Start-up ran like a request, with memory of its own.
void end_startup_request() {
    virtual_cwd_deactivate();
    zovu_deactivate();
    kiv_during_module_startup = false;
    shutdown_memory_manager(true, false);
    virtual_cwd_activate();
    vorn_interned_strings_switch_storage(true);
}

// False: nothing was started.
bool begin_shutdown() {
    kiv_during_module_shutdown = true;
    if (!kiv_module_initialized) return false;
    vorn_interned_strings_switch_storage(false);
    zovu_flush();
    return true;
}

} // namespace

extern "C" {

void kiv_take_letters_from_environment() {
    std::setlocale(LC_CTYPE, "");
    if (std::tolower('I') != 'i') std::setlocale(LC_CTYPE, "C.UTF-8");
}

int kiv_module_startup(zovu_module* module, vorn_module_entry* additional_modules, uint32_t count) {
    kiv_during_module_shutdown = false;
    kiv_during_module_startup = true;
    zovu_initialize_empty_request();
    zovu_activate();
    if (kiv_module_initialized) return SUCCESS;

    zovu_module_record = *module;
    kiv_output_startup();
    core_globals = {};
    kiv_startup_ticks();
    gc_globals_init();
    vorn_startup(&host_hooks);
    kiv_take_letters_from_environment();
    tzset();
    vorn_register_list_destructors_ex(nullptr, nullptr, "index pointer", 0);
    core_globals.binary_path = find_program();
    register_constants();
    kiv_output_register_constants();
    kiv_register_upload_constants();

    if (kiv_config_startup() != SUCCESS) return FAILURE;
    kiv_register_core_directives();
    vorn_register_standard_ini_entries();
    if (core_globals.open_basedir && *core_globals.open_basedir) cwd_globals.cache_size_limit = 0;
    if (kiv_stream_layer_startup(0) != SUCCESS) return fail("KIV:  Unable to initialize stream url wrappers.\n");
    kiv_startup_auto_globals();
    constexpr string_view extension = ".kiv";
    constexpr vorn_utility_values utility_values{extension.data(), extension.size(), true};
    vorn_set_uv(&utility_values);
    kiv_startup_zovu_content_types();

    if (register_modules(additional_modules, count) != SUCCESS) return FAILURE;
    register_additional_functions();
    disable("disable_functions", vorn_disable_function, &core_globals.disable_functions);
    disable("disable_classes", vorn_disable_class, &core_globals.disable_classes);
    complete_core_module();
    if (vorn_post_startup() != SUCCESS) return FAILURE;
    kiv_module_initialized = true;
    int result = check_outdated_directives() ? SUCCESS : FAILURE;
    end_startup_request();
    return result;
}

void kiv_module_shutdown() {
    if (!begin_shutdown()) return;
    vorn_shutdown();
    kiv_stream_layer_shutdown();
    vorn_unregister_ini_entries(0);
    kiv_config_shutdown();
    vorn_ini_shutdown();
    shutdown_memory_manager(compiler_globals.unclean_shutdown, true);
    kiv_output_shutdown();
    vorn_interned_strings_dtor();
    kiv_module_initialized = false;
    for (char** text : {&core_globals.last_error_message, &core_globals.last_error_file,
                        &core_globals.disable_functions, &core_globals.disable_classes, &core_globals.binary_path})
        std::free(std::exchange(*text, nullptr));
    kiv_shutdown_ticks();
    gc_root_buffer_free();
}

int kiv_module_shutdown_wrapper(zovu_module*) {
    kiv_module_shutdown();
    return SUCCESS;
}

void kiv_module_shutdown_for_exec() {}

int kiv_register_extensions(vorn_module_entry** modules, int count) {
    for (int i = 0; i < count; ++i)
        if (modules[i] && !vorn_register_internal_module(modules[i])) return FAILURE;
    return SUCCESS;
}

int kiv_get_module_initialized() { return kiv_module_initialized; }

void kiv_com_initialize() {}

size_t kiv_write(const void* bytes, size_t length) { return kiv_output_write(static_cast<const char*>(bytes), length); }
}

void kiv_module_shutdown_for_exit() {
#ifdef VORN_DEBUG
    kiv_module_shutdown(); // the checking builds take the long way, so that it stays sound
#else
    if (!begin_shutdown()) return;
    vorn_destroy_rsrc_list(&executor_globals.persistent_resource_list);
    vorn_destroy_modules();
    vorn_shutdown_extensions();
#endif
}
