// The host around the engine: its settings, its life, requests and scripts.
#pragma once

#include <sys/types.h>

#include "Vorn/base/vorn_llist.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_ini.h"

inline constexpr const char KIV_VERSION[] = "7.3.27";
inline constexpr int KIV_MAXPATHLEN = 4096;

// Where an installation has its files.
inline constexpr const char KIV_INCLUDE_PATH[] = ".:/usr/share/kiv";
inline constexpr const char KIV_EXTENSION_DIR[] = "/usr/lib/kiv/20180731";
inline constexpr const char KIV_CONFIG_FILE_PATH[] = "/etc/kiv/7.3/cgi";
inline constexpr const char KIV_CONFIG_FILE_SCAN_DIR[] = "/etc/kiv/7.3/cgi/conf.d";

inline constexpr const char KIV_STANDARD_INPUT[] = "Standard input code"; // the script's name when it comes from there

enum kiv_connection_status : uint16_t {
    KIV_CONNECTION_NORMAL = 0,
    KIV_CONNECTION_ABORTED = 1,
    KIV_CONNECTION_TIMEOUT = 2,
};
enum kiv_display_errors : uint8_t { KIV_DISPLAY_OFF = 0, KIV_DISPLAY_STDOUT = 1, KIV_DISPLAY_STDERR = 2 };

enum kiv_syslog_filter : int { // what reaches the system log as it is; the rest is written as \xNN
    KIV_SYSLOG_FILTER_ALL = 0,
    KIV_SYSLOG_FILTER_NO_CTRL = 1,
    KIV_SYSLOG_FILTER_ASCII = 2,
    KIV_SYSLOG_FILTER_RAW = 3, // and line breaks, too
};

// Indexes of core_globals.http_globals.
enum kiv_track_vars : int {
    TRACK_VARS_POST = 0,
    TRACK_VARS_GET = 1,
    TRACK_VARS_COOKIE = 2,
    TRACK_VARS_SERVER = 3,
    TRACK_VARS_ENV = 4,
    TRACK_VARS_FILES = 5,
    TRACK_VARS_COUNT = 6,
};

struct kiv_core_globals {
    bool implicit_flush;
    int64_t output_buffering;
    bool enable_dl;
    char* output_handler;
    char* unserialize_callback_func;
    int64_t serialize_precision;
    int64_t memory_limit;
    int64_t max_input_time;
    bool track_errors;
    uint8_t display_errors; // kiv_display_errors
    bool display_startup_errors;
    bool log_errors;
    int64_t log_errors_max_len;
    bool ignore_repeated_errors;
    bool ignore_repeated_source;
    bool report_memleaks;
    char* error_log;
    char* doc_root;
    char* user_dir;
    char* include_path;
    char* open_basedir;
    char* extension_dir;
    char* binary_path; // behind KIV_BINARY
    char* sys_temp_dir;
    char* upload_tmp_dir;
    int64_t upload_max_filesize;
    char* error_append_string;
    char* error_prepend_string;
    char* auto_prepend_file;
    char* auto_append_file;
    char* input_encoding;
    char* internal_encoding;
    char* output_encoding;
    char* arg_separator_output;
    char* arg_separator_input;
    char* variables_order;
    vorn_array rfc1867_protected_variables; // form variables that the upload parser may not replace
    uint16_t connection_status;
    bool ignore_user_abort;
    uint8_t header_is_being_sent;
    vorn_llist tick_functions;
    vval http_globals[TRACK_VARS_COUNT];
    bool expose_kiv;
    bool register_argc_argv;
    bool auto_globals_jit;
    char* docref_root;
    char* docref_ext;
    bool html_errors;
    bool xmlrpc_errors;
    int64_t xmlrpc_error_number;
    bool activated_auto_globals[8];
    bool modules_activated;
    bool file_uploads;
    bool during_request_startup;
    bool allow_url_fopen;
    bool enable_post_data_reading;
    bool report_vorn_debug;
    int32_t last_error_type;
    char* last_error_message; // persistent
    char* last_error_file;    // persistent
    int32_t last_error_lineno;
    char* kiv_sys_temp_dir; // cached for the request
    char* disable_functions;
    char* disable_classes;
    bool allow_url_include;
    int64_t max_input_nesting_level;
    int64_t max_input_vars;
    bool in_user_include;
    char* user_ini_filename;
    int64_t user_ini_cache_ttl;
    char* request_order;
    bool mail_x_header;
    char* mail_log;
    bool in_error_log;
    int64_t syslog_facility;
    char* syslog_ident;
    bool have_called_openlog;
    int64_t syslog_filter;
};

struct zovu_module;

extern "C" {

extern kiv_core_globals core_globals;
extern const char* const kiv_build_date;

// Process.
int kiv_module_startup(zovu_module* module, vorn_module_entry* additional_modules, uint32_t count);
void kiv_module_shutdown();
int kiv_module_shutdown_wrapper(zovu_module* module);
void kiv_module_shutdown_for_exec();
int kiv_register_extensions(vorn_module_entry** modules, int count);
int kiv_get_module_initialized();
extern bool kiv_module_initialized;
extern bool kiv_during_module_startup, kiv_during_module_shutdown; // errors name them as their origin
size_t kiv_write(const void* bytes, size_t length);

// Requests and scripts.
int kiv_request_startup();
void kiv_request_shutdown(void* unused);
void kiv_request_shutdown_for_exec();
int kiv_execute_script(vorn_file_handle* primary); // 1 when every file ran
int kiv_execute_simple_script(vorn_file_handle* primary, vval* result);
int kiv_lint_script(vorn_file_handle* file);
int kiv_stream_open_for_vorn_ex(const char* filename, vorn_file_handle* handle, int options);
const char* kiv_get_current_user();
int kiv_header(); // sends the headers; 1 when a body may follow
void kiv_handle_aborted_connection();
int kiv_handle_auth_data(const char* authorization);

// Directives.
void kiv_register_core_directives();
uint8_t kiv_display_errors_mode(const char* text, size_t length); // kiv_display_errors
VORN_INI_HANDLER(OnUpdateBaseDir);

// Functions that run with every tick, until the request ends.
using kiv_tick_function = void (*)(int count, void* argument);
void kiv_add_tick_function(kiv_tick_function function, void* argument);
void kiv_remove_tick_function(kiv_tick_function function, void* argument); // the first of this pair
void kiv_run_ticks(int count);
void kiv_startup_ticks();
void kiv_deactivate_ticks();
void kiv_shutdown_ticks();

// Errors.
void kiv_error_callback(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments);
void kiv_verror(const char* docref, const char* params, int level, const char* format, va_list arguments);
void kiv_error_docref0(const char* docref, int level, const char* format, ...) VORN_PRINTF(3, 4);
void kiv_error_docref1(const char* docref, const char* param1, int level, const char* format, ...) VORN_PRINTF(4, 5);
void kiv_error_docref2(const char* docref, const char* param1, const char* param2, int level, const char* format, ...)
    VORN_PRINTF(5, 6);
void kiv_warn(const char* format, ...) VORN_PRINTF(1, 2); // a warning about the running function
void kiv_message_handler(int message, const void* data);
void kiv_log_err_with_severity(const char* message, int priority);
void kiv_openlog(const char* ident, int option, int facility); // ident must last while the log is open
void kiv_syslog(int priority, const char* format, ...) VORN_PRINTF(2, 3);
void _kiv_emit_fd_setsize_warning(int max_fd);
const char* kiv_error_charset_hint(); // null: none

// Which files may be reached, and how names are resolved.
int kiv_fopen_primary_script(vorn_file_handle* file);
vorn_string* kiv_resolve_path(const char* filename, size_t length, const char* path);
char* expand_filepath(const char* path, char* out);
char* expand_filepath_ex(const char* path, char* out, const char* relative_to, size_t relative_length);
char* expand_filepath_with_mode(const char* path, char* out, const char* relative_to, size_t relative_length, int mode);
int kiv_check_open_basedir(const char* path); // −1: refused, with a warning
int kiv_check_open_basedir_ex(const char* path, int warn);
int kiv_check_specific_open_basedir(const char* basedir, const char* path);
FILE* kiv_fopen_with_path(const char* filename, const char* mode, const char* path, vorn_string** opened_path);
FILE* kiv_fopen_guarded(const char* path, const char* mode, vorn_string** opened_path);
char* kiv_strip_url_passwd(char* url);

// Temporary files.
enum kiv_temporary_flag : uint32_t { KIV_TMP_FILE_OPEN_BASEDIR_CHECK = 1, KIV_TMP_FILE_SILENT = 2 };
const char* kiv_get_temporary_directory();
int kiv_open_temporary_fd(const char* dir, const char* prefix, vorn_string** opened_path);
int kiv_open_temporary_fd_ex(const char* dir, const char* prefix, vorn_string** opened_path, uint32_t flags);
FILE* kiv_open_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path);

// Configuration files.
extern char* kiv_ini_opened_path;
extern char* kiv_ini_scanned_path;
extern char* kiv_ini_scanned_files;
int kiv_config_startup();
int kiv_config_shutdown();
void kiv_config_load_extensions();
vorn_array* kiv_ini_get_configuration_hash();
void config_vval_dtor(vval* value); // of a table of settings
int kiv_parse_user_ini_file(const char* dirname, const char* filename, vorn_array* target);
void kiv_ini_activate_config(vorn_array* settings, int modify_type, int stage);
bool kiv_ini_has_per_dir_config();
bool kiv_ini_has_per_host_config();
void kiv_ini_activate_per_dir_config(const char* path, size_t length);
void kiv_ini_activate_per_host_config(const char* host, size_t length); // in lower case
void display_ini_entries(vorn_module_entry* module);                    // null: the core directives
vval* cfg_get_entry(const char* name, size_t length);
vval* cfg_get_entry_ex(vorn_string* name);
int cfg_get_long(const char* name, int64_t* result);
int cfg_get_double(const char* name, double* result);
int cfg_get_string(const char* name, char** result);
}
