// The host around the engine: its settings, its life, requests and scripts.
//
// The top of Vorn/base/vorn_types.h explains the words for ownership. A result of type int is SUCCESS or FAILURE unless
// a comment says otherwise.
#pragma once

#include <sys/types.h>

#include "Vorn/base/vorn_llist.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_ini.h"

[[gnu::visibility("hidden")]] inline constexpr const char KIV_VERSION[] = "7.3.27";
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

// A front end calls these to start and end the host, once for each process. The server interface's record is copied.
// After FAILURE no request can be served.
int kiv_module_startup(zovu_module* module, vorn_module_entry* additional_modules, uint32_t count);
void kiv_module_shutdown();
int kiv_module_shutdown_wrapper(zovu_module* module);
void kiv_module_shutdown_for_exec();

// Letters and their capitals are those of the environment's locale. Where I isn't the capital of i, as in Turkish,
// C.UTF-8 takes its place, so that strtolower('GIF') is "gif" on every machine.
void kiv_take_letters_from_environment();

// Registers the modules, skipping null entries. It fails after a warning at the first one that is refused.
int kiv_register_extensions(vorn_module_entry** modules, int count);

// Returns 1 once the host has started, else 0.
int kiv_get_module_initialized();
extern bool kiv_module_initialized;
extern bool kiv_during_module_startup, kiv_during_module_shutdown; // errors name them as their origin

// Writes to the script's output, as kiv_output_write does.
size_t kiv_write(const void* bytes, size_t length);

// A front end calls these around each request. Starting fails when a fatal error interrupts it. Ending frees all
// request memory.
int kiv_request_startup();
void kiv_request_shutdown(void* unused);
void kiv_request_shutdown_for_exec();

// A request belongs to the process that it came to. A child that a script forks calls this at once: it doesn't answer
// the client, leaves the session and the files to the parent, and ends with its script.
void kiv_leave_request();
extern bool kiv_has_request;       // false in such a child, and in its children
extern bool kiv_ends_with_request; // this process serves no other one afterwards

// Runs the script between the files to prepend and append, and catches fatal errors. It returns 1 when every file ran,
// else 0.
int kiv_execute_script(vorn_file_handle* primary);

// Runs the script alone and returns the exit status. The value that the script returns is the caller's; result may be
// null.
int kiv_execute_simple_script(vorn_file_handle* primary, vval* result);

// Compiles the file without running it, and closes it. It fails after reporting the error.
int kiv_lint_script(vorn_file_handle* file);

// Opens a script through the stream layer and fills the handle, which then owns the stream and borrows the name. It
// fails as _kiv_stream_open_wrapper_ex does.
int kiv_stream_open_for_vorn_ex(const char* filename, vorn_file_handle* handle, int options);

// Returns the name of the script's owner, borrowed until the request ends, or the empty text if it is unknown.
const char* kiv_get_current_user();

// Sends the response headers. It returns 1 when a body may follow, else 0.
int kiv_header();

// Notes that the client has gone and mutes the output. Unless ignore_user_abort is set, it ends the script by a long
// jump.
void kiv_handle_aborted_connection();

// Stores the credentials of an Authorization header (which may be null) in the request's record. It fails silently
// unless they are of the Basic or the Digest kind.
int kiv_handle_auth_data(const char* authorization);

// These register the host's directives, read a value of display_errors, and check a new value of open_basedir, which a
// script may only narrow.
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

// The engine's hook that shows and logs an error. For fatal levels it ends the request by a long jump.
void kiv_error_callback(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments);

// These report an error with the running function's name in front, and the params between its parentheses. The docref
// names a page of the manual; null means the function's own. The script's error handler may run, and throw. Built-in
// code uses kiv_warn for plain warnings.
void kiv_verror(const char* docref, const char* params, int level, const char* format, va_list arguments);
void kiv_error_docref0(const char* docref, int level, const char* format, ...) VORN_PRINTF(3, 4);
void kiv_error_docref1(const char* docref, const char* param1, int level, const char* format, ...) VORN_PRINTF(4, 5);
void kiv_error_docref2(const char* docref, const char* param1, const char* param2, int level, const char* format, ...)
    VORN_PRINTF(5, 6);
void kiv_warn(const char* format, ...) VORN_PRINTF(1, 2); // a warning about the running function

// The engine's hook for messages that the host words, such as that an include has failed.
void kiv_message_handler(int message, const void* data);

// These write to the configured error log and to the system log. They report no failure.
void kiv_log_err_with_severity(const char* message, int priority);
void kiv_openlog(const char* ident, int option, int facility); // ident must last while the log is open
void kiv_syslog(int priority, const char* format, ...) VORN_PRINTF(2, 3);

// Warns that a descriptor is too high for select.
void _kiv_emit_fd_setsize_warning(int max_fd);

// Returns the borrowed name of the character set in which error messages are escaped, or null.
const char* kiv_error_charset_hint();

// Finds and opens the request's script, and fills the handle, which the caller runs or destroys. It fails silently.
int kiv_fopen_primary_script(vorn_file_handle* file);

// Looks for the file along `path`, a list of folders like include_path. It returns the full name, which is the
// caller's, or null when there is no such file.
vorn_string* kiv_resolve_path(const char* filename, size_t length, const char* path);

// These make a path absolute, from the working directory or from relative_to. They write to `out`, which needs
// KIV_MAXPATHLEN bytes, and return it; without `out` they return request memory that is the caller's. They return null,
// without a report, for an empty path and one that is too long or cannot be resolved.
char* expand_filepath(const char* path, char* out);
char* expand_filepath_ex(const char* path, char* out, const char* relative_to, size_t relative_length);
char* expand_filepath_with_mode(const char* path, char* out, const char* relative_to, size_t relative_length, int mode);

// These change the working directory, and the root directory with it, and return 0 or -1 with errno. Whoever does so
// during a request does it here: at the end, the process goes back to its own folder, or stays in its new root.
int kiv_change_folder(const char* path);
int kiv_change_root(const char* path);

// These return SUCCESS if open_basedir allows the path. Otherwise they set errno and warn, the second only if asked to
// or when the path is too long.
int kiv_check_open_basedir(const char* path);
int kiv_check_open_basedir_ex(const char* path, int warn);

// Returns SUCCESS if the path lies within this one folder, else FAILURE without a report.
int kiv_check_specific_open_basedir(const char* basedir, const char* path);

// These open a plain file if open_basedir allows it; the first searches a list of folders. The caller closes the file
// and releases *opened_path, if it asked for that. They return null on failure.
FILE* kiv_fopen_with_path(const char* filename, const char* mode, const char* path, vorn_string** opened_path);
FILE* kiv_fopen_guarded(const char* path, const char* mode, vorn_string** opened_path);

// Replaces the user and password in the URL by dots, in place, and returns the URL; for null it returns the empty text.
char* kiv_strip_url_passwd(char* url);

// Whether open_basedir applies to the system's temporary folder, and whether falling back on it goes without a notice.
enum kiv_temporary_flag : uint32_t { KIV_TMP_FILE_OPEN_BASEDIR_CHECK = 1, KIV_TMP_FILE_SILENT = 2 };

// Returns the folder for temporary files, borrowed until the request ends. It is never null.
const char* kiv_get_temporary_directory();

// These create a file with a new name in `dir`, or failing that in the system's temporary folder. The caller closes and
// deletes it, and releases *opened_path, if it asked for that. They return -1 or null on failure.
int kiv_open_temporary_fd(const char* dir, const char* prefix, vorn_string** opened_path);
int kiv_open_temporary_fd_ex(const char* dir, const char* prefix, vorn_string** opened_path, uint32_t flags);
FILE* kiv_open_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path);

// The configuration file that was read, the folder that was scanned for more, and those found there. Each may be null.
extern char* kiv_ini_opened_path;
extern char* kiv_ini_scanned_path;
extern char* kiv_ini_scanned_files;
extern bool kiv_ini_is_cut_off; // a faulty line or a failing disk, which has been reported, has hidden settings

// The host calls these as it starts and ends, to read the configuration files and to load the extensions that they
// name.
int kiv_config_startup();
int kiv_config_shutdown();
void kiv_config_load_extensions();

// Returns the borrowed table of all that the configuration files have set.
vorn_array* kiv_ini_get_configuration_hash();

// The destructor for a table of settings.
void config_vval_dtor(vval* value);

// Adds the settings of a folder's own ini file to the table. It fails silently when there is no such regular file, and
// after a report when its syntax is wrong.
int kiv_parse_user_ini_file(const char* dirname, const char* filename, vorn_array* target);

// These apply settings for this request: those of a table, or of the [PATH=…] and [HOST=…] sections that match.
// Settings that are unknown or refused are skipped.
void kiv_ini_activate_config(vorn_array* settings, int modify_type, int stage);
bool kiv_ini_has_per_dir_config();
bool kiv_ini_has_per_host_config();
// Sections of folders whose names end before `start` are left out.
void kiv_ini_activate_per_dir_config(const char* path, size_t length, size_t start = 1);
void kiv_ini_activate_per_host_config(const char* host, size_t length); // in lower case

// Prints the table of a module's directives (null: of the host's) for the information page.
void display_ini_entries(vorn_module_entry* module);

// These return the borrowed value that the configuration files give a name, or null.
vval* cfg_get_entry(const char* name, size_t length);
vval* cfg_get_entry_ex(vorn_string* name);

// These convert such a value; the text is borrowed. They fail, and give 0 or null, when it is absent or no text.
int cfg_get_long(const char* name, int64_t* result);
int cfg_get_double(const char* name, double* result);
int cfg_get_string(const char* name, char** result);
}

// Cuts the first part off a list, as PATH is one. Behind the last part, `rest` has no data. A separator before
// `search_from` counts as text.
std::string_view kiv_next_part(std::string_view* rest, char separator, size_t search_from = 0);
