// The engine's life: process start and end, requests, and what the host hands it.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_smart_str.h"
#include "vorn_stream.h"

struct vorn_extension;

// Hidden, as is every text that says what a module was built for: the process has only one copy of a visible one.
[[gnu::visibility("hidden")]] inline constexpr const char VORN_VERSION[] = "3.3.27";
[[gnu::visibility("hidden")]] inline constexpr const char VORN_BUILD_ID[] = "API20180731,NTS";
inline constexpr uint32_t VORN_MODULE_API_NO = 20180731;

struct vorn_host_hooks {
    void (*report_error)(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments);
    size_t (*print_formatted)(const char* format, ...) VORN_PRINTF(1, 2);
    size_t (*write_output)(const char* bytes, size_t length);
    FILE* (*open_file)(const char* filename, vorn_string** opened_path); // null: the engine's own
    void (*handle_message)(int message, const void* data);
    vval* (*lookup_directive)(vorn_string* name);
    void (*run_ticks)(int count);
    void (*handle_timeout)(int seconds);
    int (*open_script_stream)(const char* filename, vorn_file_handle* handle);
    void (*format_to_smart_string)(smart_string* builder, const char* format, va_list arguments);
    void (*format_to_smart_str)(smart_str* builder, const char* format, va_list arguments);
    char* (*read_environment)(const char* name, size_t length);
    vorn_string* (*resolve_include_path)(const char* filename, size_t length);
};

enum vorn_message : int {
    VORN_MESSAGE_INCLUDE_FAILED = 1,
    VORN_MESSAGE_REQUIRE_FAILED = 2,
    VORN_MESSAGE_HIGHLIGHT_FAILED = 3,
    VORN_MESSAGE_LOG_SCRIPT_NAME = 6,
};

struct vorn_utility_values {
    const char* import_use_extension; // ".kiv"
    uint32_t import_use_extension_length;
    bool html_errors;
};

extern "C" {

extern vorn_utility_values vorn_uv;

// The host's hooks, installed by vorn_startup.
extern void (*vorn_error_cb)(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments);
extern size_t (*vorn_printf)(const char* format, ...) VORN_PRINTF(1, 2);
extern size_t (*vorn_write)(const char* bytes, size_t length);
extern FILE* (*vorn_fopen)(const char* filename, vorn_string** opened_path);
extern void (*vorn_message_handler_hook)(int message, const void* data);
extern vval* (*vorn_directive_lookup_hook)(vorn_string* name);
extern void (*vorn_ticks_function)(int count);
extern void (*vorn_on_timeout)(int seconds);
extern int (*vorn_stream_open_function)(const char* filename, vorn_file_handle* handle);
extern void (*vorn_format_to_smart_string_hook)(smart_string* builder, const char* format, va_list arguments);
extern void (*vorn_format_to_smart_str_hook)(smart_str* builder, const char* format, va_list arguments);
extern char* (*vorn_getenv)(const char* name, size_t length);
extern vorn_string* (*vorn_resolve_path)(const char* filename, size_t length);
extern int (*vorn_post_startup_cb)();

// The host calls these to start and end the engine, once for each process. vorn_post_startup returns FAILURE when the
// callback of that name does.
int vorn_startup(const vorn_host_hooks* hooks);
int vorn_post_startup();
void vorn_shutdown();
void vorn_register_standard_ini_entries();
void vorn_set_uv(const vorn_utility_values* values);

// The first returns the borrowed text that names the engine and its extensions; the second adds an extension to it.
const char* get_vorn_version();
void vorn_append_version_info(const vorn_extension* extension);

// Opens a file for the caller to read and close, or returns null. *opened_path, if asked for, is set in either case and
// is the caller's.
FILE* vorn_fopen_rb(const char* filename, vorn_string** opened_path);

// The host calls these around each request.
void vorn_activate();         // request start
void vorn_call_destructors(); // request end, script code still runs
void vorn_deactivate();       // request end

// Reports what the directive "error_reporting" says again, whatever silence operators and native code have left.
void vorn_reset_error_reporting();

// These call the host's hooks, if it has them. The configured value is borrowed, or null.
void vorn_message_dispatcher(int message, const void* data);
vval* vorn_get_configuration_directive(vorn_string* name);

// Gives a pending exception to the script's exception handler, if there is one.
void vorn_try_exception_handler();

// Compiles, runs and closes count files, given as vorn_file_handle* (null ones are skipped). What a file returns is the
// caller's, if retval is given. It stops with FAILURE when one does not compile and kind is INCLUDE_REQUIRE.
int vorn_execute_scripts(int kind, vval* retval, int count, ...);

// Returns "file(line) : name" for the current place, in request memory that is the caller's.
char* vorn_make_compiled_string_description(const char* name);

// Formatted text in request memory; conversions as in vorn_format.h. A maximum length of 0 is no limit.
// The text or string is the caller's. Those that set *out return the length.
size_t vorn_vspprintf(char** out, size_t max_length, const char* format, va_list arguments);
size_t vorn_spprintf(char** out, size_t max_length, const char* format, ...) VORN_PRINTF(3, 4);
size_t vorn_spprintf_unchecked(char** out, size_t max_length, const char* format, ...);
vorn_string* vorn_vstrpprintf(size_t max_length, const char* format, va_list arguments);
vorn_string* vorn_strpprintf(size_t max_length, const char* format, ...) VORN_PRINTF(2, 3);
vorn_string* vorn_strpprintf_unchecked(size_t max_length, const char* format, ...);

// Puts the value as a string into `copy`, which is the caller's. It returns false, and does nothing, for a string.
bool vorn_make_printable_vval(vval* value, vval* copy);

// These print a value as echo or print_r does, or on one line. The …_to_str form returns a string that is the caller's.
size_t vorn_print_vval(vval* value, int indent);
vorn_string* vorn_print_vval_r_to_str(vval* value, int indent);
void vorn_print_vval_r(vval* value, int indent);
void vorn_print_flat_vval_r(vval* value);

// Frees request memory; it is the destructor for lists of texts.
void free_estring(char** text);
}

// Writes to the script's output, as vorn_write does.
inline void vorn_write_text(std::string_view text) { vorn_write(text.data(), text.size()); }
