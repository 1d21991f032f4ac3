#include "vorn.h"

#include <cstdlib>
#include <string>

#include "Vorn/base/vorn_operators.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_strtod.h"
#include "Vorn/compiler/vorn_language_scanner.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_gc.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_builtin_functions.h"
#include "vorn_constants.h"
#include "vorn_extensions.h"
#include "vorn_ini.h"
#include "vorn_list.h"
#include "vorn_modules.h"
#include "vorn_probes.h"
#include "vorn_signal.h"
#include "vorn_virtual_cwd.h"

extern "C" {
vorn_utility_values vorn_uv;

void (*vorn_error_cb)(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments);
size_t (*vorn_printf)(const char* format, ...);
size_t (*vorn_write)(const char* bytes, size_t length);
FILE* (*vorn_fopen)(const char* filename, vorn_string** opened_path);
void (*vorn_message_handler_hook)(int message, const void* data);
vval* (*vorn_directive_lookup_hook)(vorn_string* name);
void (*vorn_ticks_function)(int count);
void (*vorn_on_timeout)(int seconds);
int (*vorn_stream_open_function)(const char* filename, vorn_file_handle* handle);
void (*vorn_format_to_smart_string_hook)(smart_string* builder, const char* format, va_list arguments);
void (*vorn_format_to_smart_str_hook)(smart_str* builder, const char* format, va_list arguments);
char* (*vorn_getenv)(const char* name, size_t length);
vorn_string* (*vorn_resolve_path)(const char* filename, size_t length);
int (*vorn_post_startup_cb)();
}

static std::string version_text;

namespace {

void set_error_reporting(const vorn_string* level) {
    executor_globals.error_reporting = level ? std::atoi(level->bytes) : E_ALL & ~(E_NOTICE | E_STRICT | E_DEPRECATED);
}

VORN_INI_HANDLER(OnUpdateErrorReportingLevel) {
    set_error_reporting(value);
    return SUCCESS;
}

// Code compiled without assertions cannot switch them on again, nor the other way round.
VORN_INI_HANDLER(OnUpdateAssertionMode) {
    int64_t mode = value ? vorn_atol(value->bytes, value->len) : 0;
    if (!(stage & (VORN_INI_STAGE_STARTUP | VORN_INI_STAGE_SHUTDOWN)) && mode != executor_globals.assertions &&
        (mode < 0 || executor_globals.assertions < 0)) {
        vorn_error(E_WARNING, "vorn.assertions may be completely enabled or disabled only in kiv.ini");
        return FAILURE;
    }
    executor_globals.assertions = mode;
    return SUCCESS;
}

VORN_INI_HANDLER(OnUpdateCycleCollector) {
    gc_enable(value && vorn_ini_parse_bool(value));
    return SUCCESS;
}

void vorn_cycle_collector_displayer_cb(vorn_ini_entry*, int) { vorn_printf("%s", gc_enabled() ? "On" : "Off"); }

VORN_INI_HANDLER(OnUpdateScriptEncodingList) {
    if (!compiler_globals.multibyte) return FAILURE;
    if (!vorn_multibyte_get_functions()) return SUCCESS;
    return vorn_multibyte_set_script_encoding_by_string(value ? value->bytes : nullptr, value ? value->len : 0);
}

} // namespace

void vorn_register_standard_ini_entries() {
    vorn_compiler_globals* compiler = &compiler_globals;
    const vorn_ini_entry_def entries[] = {
        ini_entry("error_reporting", nullptr, INI_ALL, OnUpdateErrorReportingLevel),
        ini_entry("vorn.assertions", "1", INI_ALL, OnUpdateAssertionMode),
        ini_entry("vorn.enable_gc", "1", INI_ALL, OnUpdateCycleCollector, nullptr, nullptr, nullptr,
                  vorn_cycle_collector_displayer_cb),
        ini_bool("vorn.multibyte", "0", INI_PERDIR, compiler, &vorn_compiler_globals::multibyte),
        ini_entry("vorn.script_encoding", nullptr, INI_ALL, OnUpdateScriptEncodingList),
        ini_bool("vorn.detect_unicode", "1", INI_ALL, compiler, &vorn_compiler_globals::detect_unicode),
        ini_entry("vorn.signal_check", "0", INI_SYSTEM, OnUpdateBool, nullptr, &signal_globals.check, nullptr,
                  vorn_ini_boolean_displayer_cb),
        ini_table_end,
    };
    vorn_register_ini_entries(entries, 0);
}

FILE* vorn_fopen_rb(const char* filename, vorn_string** opened_path) {
    if (opened_path) *opened_path = vorn_string_init(std::string_view(filename));
    return std::fopen(filename, "rb");
}

static void install_hooks(const vorn_host_hooks* hooks) {
    vorn_error_cb = hooks->report_error;
    vorn_printf = hooks->print_formatted;
    vorn_write = hooks->write_output;
    vorn_fopen = hooks->open_file ? hooks->open_file : vorn_fopen_rb;
    vorn_message_handler_hook = hooks->handle_message;
    vorn_directive_lookup_hook = hooks->lookup_directive;
    vorn_ticks_function = hooks->run_ticks;
    vorn_on_timeout = hooks->handle_timeout;
    vorn_stream_open_function = hooks->open_script_stream;
    vorn_format_to_smart_string_hook = hooks->format_to_smart_string;
    vorn_format_to_smart_str_hook = hooks->format_to_smart_str;
    vorn_getenv = hooks->read_environment;
    vorn_resolve_path = hooks->resolve_include_path;
    vorn_interrupt_function = nullptr;

    const char* tracing = std::getenv("USE_VORN_DTRACE");
    vorn_dtrace_enabled = tracing && vorn_atoi(tracing, 0);
    vorn_compile_file = vorn_dtrace_enabled ? dtrace_compile_file : compile_file;
    vorn_execute_ex = vorn_dtrace_enabled ? dtrace_execute_ex : execute_ex;
    vorn_execute_internal = vorn_dtrace_enabled ? dtrace_execute_internal : nullptr;
    vorn_compile_string = compile_string;
    vorn_throw_exception_hook = nullptr;
    gc_collect_cycles = vorn_gc_collect_cycles;
}

static vorn_array* new_engine_table(uint32_t size, vorn_dtor_func dtor) {
    auto* table = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    vorn_hash_init(table, size, dtor, true);
    return table;
}

static void free_engine_table(vorn_array*& table) { std::free(std::exchange(table, nullptr)); }

static void make_pseudo_instruction(vorn_op* op, uint8_t opcode) {
    *op = {};
    op->opcode = opcode;
    vorn_vm_set_opcode_handler(op);
}

// $GLOBALS: a reference to the table of global variables itself, which nobody counts.
static bool vorn_arm_globals_auto_global(vorn_string* name) {
    auto* globals = emalloc<vorn_reference>();
    globals->gc = {1, VVAL_REFERENCE};
    globals->val.arr = &executor_globals.symbol_table;
    globals->val.tag_word = VVAL_ARRAY;
    vval value;
    value.set_reference(globals);
    vorn_hash_update(&executor_globals.symbol_table, name, &value);
    return false;
}

int vorn_startup(const vorn_host_hooks* hooks) {
    vorn_cpu_startup();
    install_hooks(hooks);
    start_memory_manager();
    virtual_cwd_startup();
    vorn_startup_strtod();
    vorn_startup_extensions_mechanism();
    vorn_vm_setup();
    version_text = std::string("Vorn Engine v") + VORN_VERSION + "\n";

    compiler_globals.function_table = new_engine_table(2048, vorn_function_dtor);
    compiler_globals.class_table = new_engine_table(256, destroy_vorn_class);
    compiler_globals.auto_globals = new_engine_table(8, vorn_auto_global_dtor);
    executor_globals.function_table = compiler_globals.function_table;
    executor_globals.class_table = compiler_globals.class_table;
    vorn_startup_constants();
    vorn_hash_init(&module_registry, 32, vorn_module_entry_dtor, true);
    vorn_init_rsrc_list_dtors();

    language_scanner_globals = {};
    compiler_globals.short_tags = true;
    compiler_globals.compiler_options = VORN_COMPILE_HANDLE_OP_ARRAY;
    executor_globals.error_reporting = E_ALL & ~E_NOTICE;

    vorn_interned_strings_init();
    vorn_startup_builtin_functions();
    vorn_register_standard_constants();
    vorn_register_auto_global(vorn_intern("GLOBALS", true), true, vorn_arm_globals_auto_global);
    vorn_init_rsrc_plist();

    for (vorn_op& op : executor_globals.exception_instructions) make_pseudo_instruction(&op, VORN_HANDLE_EXCEPTION);
    make_pseudo_instruction(&executor_globals.trampoline_instruction, VORN_CALL_TRAMPOLINE);
    vorn_ini_startup();
    return SUCCESS;
}

int vorn_post_startup() {
    auto callback = std::exchange(vorn_post_startup_cb, nullptr);
    return callback && callback() != SUCCESS ? FAILURE : SUCCESS;
}

void vorn_shutdown() {
    vorn_vm_teardown();
    vorn_destroy_rsrc_list(&executor_globals.persistent_resource_list);
    vorn_destroy_modules();
    virtual_cwd_deactivate();
    virtual_cwd_shutdown();
    vorn_hash_destroy(compiler_globals.function_table);
    vorn_hash_destroy(compiler_globals.class_table);
    vorn_hash_destroy(compiler_globals.auto_globals);
    free_engine_table(compiler_globals.auto_globals);
    vorn_shutdown_extensions();
    version_text = {};
    free_engine_table(compiler_globals.function_table);
    free_engine_table(compiler_globals.class_table);
    vorn_shutdown_constants();
    vorn_shutdown_strtod();
    vorn_destroy_rsrc_list_dtors();
}

void vorn_set_uv(const vorn_utility_values* values) {
    vorn_uv = *values;
    vorn_uv.import_use_extension_length = static_cast<uint32_t>(std::strlen(vorn_uv.import_use_extension));
}

const char* get_vorn_version() { return version_text.c_str(); }

void vorn_append_version_info(const vorn_extension* extension) {
    vorn_string* line = vorn_strpprintf(0, "    with %s v%s, %s, by %s\n", extension->name, extension->version,
                                        extension->notice, extension->author);
    version_text += vorn_view(line);
    vorn_string_release(line);
}

// Native code lowers the level for the length of a call, too, and a fatal error may end the request there.
static int32_t error_level_between_requests;

void vorn_activate() {
    error_level_between_requests = executor_globals.error_reporting;
    gc_request_reset();
    vorn_compiler_activate();
    vorn_executor_activate();
    vorn_scanner_activate();
}

void vorn_reset_error_reporting() {
    const vorn_array* directives = executor_globals.ini_directives;
    if (!directives) return;
    if (auto* entry = vorn_hash_find_ptr<vorn_ini_entry>(directives, vorn_known(VORN_STR_ERROR_REPORTING)))
        set_error_reporting(entry->value);
}

void vorn_call_destructors() { vorn_guard(vorn_call_shutdown_destructors); }

void vorn_deactivate() {
    executor_globals.current_execute_data = nullptr;
    vorn_guard(vorn_scanner_deactivate);
    vorn_executor_deactivate(); // guards its own steps
    vorn_guard(vorn_ini_deactivate);
    executor_globals.error_reporting = error_level_between_requests;
    vorn_guard(vorn_compiler_deactivate);
    vorn_destroy_rsrc_list(&executor_globals.resource_list);
}

void vorn_message_dispatcher(int message, const void* data) {
    if (vorn_message_handler_hook) vorn_message_handler_hook(message, data);
}

vval* vorn_get_configuration_directive(vorn_string* name) {
    return vorn_directive_lookup_hook ? vorn_directive_lookup_hook(name) : nullptr;
}

void vorn_try_exception_handler() {
    vorn_object* exception = executor_globals.exception;
    if (!exception || executor_globals.user_exception_handler.is_undef()) return;

    vval handler, argument, answer;
    vval_copy(&handler, &executor_globals.user_exception_handler); // it may install another one
    argument.set_object(exception);
    answer.set_undef();
    executor_globals.exception = nullptr;
    if (_call_user_function_ex(nullptr, &handler, &answer, 1, &argument, true) == SUCCESS) {
        vval_release(&answer);
        if (vorn_object* thrown = std::exchange(executor_globals.exception, nullptr)) vorn_release(&thrown->gc);
        vorn_release(&exception->gc);
    } else {
        executor_globals.exception = exception;
    }
    vval_release(&handler);
}

static void run_op_array(vorn_op_array* op_array, vval* retval) {
    vorn_execute(op_array, retval);
    vorn_exception_restore();
    vorn_try_exception_handler();
    if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR);
    destroy_op_array(op_array);
    _efree(op_array);
}

int vorn_execute_scripts(int kind, vval* retval, int count, ...) {
    int result = SUCCESS;
    va_list files;
    va_start(files, count);
    while (result == SUCCESS && count-- > 0) {
        auto* file = va_arg(files, vorn_file_handle*);
        if (!file) continue;
        vorn_op_array* op_array = vorn_compile_file(file, kind);
        if (file->opened_path) vorn_hash_add_empty_element(&executor_globals.included_files, file->opened_path);
        vorn_destroy_file_handle(file);
        if (op_array) run_op_array(op_array, retval);
        else if (kind == INCLUDE_REQUIRE) result = FAILURE;
    }
    va_end(files);
    return result;
}

char* vorn_make_compiled_string_description(const char* name) {
    vorn_location here = vorn_current_location();
    char* description;
    vorn_spprintf(&description, 0, "%s(%u) : %s", here.file, here.line, name);
    return description;
}

size_t vorn_vspprintf(char** out, size_t max_length, const char* format, va_list arguments) {
    if (!out) return 0;
    smart_string text{};
    vorn_format_to_smart_string_hook(&text, format, arguments);
    if (!text.c) {
        *out = _estrdup("");
        return 0;
    }
    if (max_length && text.len > max_length) text.len = max_length;
    smart_string_0(&text);
    *out = text.c;
    return text.len;
}

size_t vorn_spprintf(char** out, size_t max_length, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    size_t length = vorn_vspprintf(out, max_length, format, arguments);
    va_end(arguments);
    return length;
}

size_t vorn_spprintf_unchecked(char** out, size_t max_length, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    size_t length = vorn_vspprintf(out, max_length, format, arguments);
    va_end(arguments);
    return length;
}

vorn_string* vorn_vstrpprintf(size_t max_length, const char* format, va_list arguments) {
    smart_str text{};
    vorn_format_to_smart_str_hook(&text, format, arguments);
    if (text.s && max_length && text.s->len > max_length) text.s->len = max_length;
    return smart_str_extract(&text);
}

vorn_string* vorn_strpprintf(size_t max_length, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vorn_string* text = vorn_vstrpprintf(max_length, format, arguments);
    va_end(arguments);
    return text;
}

vorn_string* vorn_strpprintf_unchecked(size_t max_length, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vorn_string* text = vorn_vstrpprintf(max_length, format, arguments);
    va_end(arguments);
    return text;
}

void free_estring(char** text) { _efree(*text); }
