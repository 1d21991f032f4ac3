// The server interface: one record by which a front end connects the host with its web server.
//
// The top of Vorn/base/vorn_types.h explains the words for ownership. A result of type int is SUCCESS or FAILURE.
#pragma once

#include <sys/stat.h>

#include "kiv.h"

struct kiv_stream;

enum zovu_header_operation : int {
    HEADER_OP_REPLACE = 0,
    HEADER_OP_ADD = 1,
    HEADER_OP_DELETE = 2,
    HEADER_OP_DELETE_ALL = 3,
    HEADER_OP_SET_STATUS = 4,
};
enum zovu_send_result : int { HEADERS_SENT_OK = 1, HEADERS_DO_SEND = 2, HEADERS_SEND_FAILED = 3 };

// Where a variable comes from, for treat data and the input filter.
enum zovu_source : int {
    PARSE_POST = 0,
    PARSE_GET = 1,
    PARSE_COOKIE = 2,
    PARSE_STRING = 3,
    PARSE_ENV = 4,
    PARSE_SERVER = 5,
    PARSE_SESSION = 6,
};

struct zovu_header {
    char* header; // request memory
    size_t header_len;
};

struct zovu_header_line {
    const char* line;
    size_t line_len;
    int64_t response_code; // 0: none
};

struct zovu_response_headers {
    vorn_llist headers; // zovu_header, in the order of insertion
    int http_response_code;
    uint8_t send_default_content_type;
    char* mimetype;
    char* http_status_line;
};

struct zovu_post_entry {
    const char* content_type;
    uint32_t content_type_len;
    void (*post_reader)();
    void (*post_handler)(char* content_type, void* target);
};

struct zovu_request_info {
    const char* request_method;
    char* query_string;
    char* cookie_data;
    int64_t content_length;
    char* path_translated; // the primary script
    char* request_uri;
    kiv_stream* request_body;
    const char* content_type;
    bool headers_only; // HEAD
    bool no_headers;
    bool headers_read;
    zovu_post_entry* post_entry;
    char* content_type_dup; // lower case
    char* auth_user;
    char* auth_password;
    char* auth_digest;
    char* argv0;
    char* current_user;
    int current_user_length;
    int argc;
    char** argv;
    int proto_num; // 1000, 1001
};

struct zovu_module_globals {
    void* server_context; // not null while a real request is served
    zovu_request_info request_info;
    zovu_response_headers zovu_headers;
    int64_t read_post_bytes;
    bool post_read; // the body is read to its end
    bool headers_sent;
    bool post_cut_off; // the client went before the body's end, and no file's error tells of it
    struct stat global_stat;
    char* default_mimetype;
    char* default_charset;
    vorn_array* rfc1867_uploaded_files;
    int64_t post_max_size; // 0 or less: no limit
    int options;
    bool zovu_started;
    double global_request_time;
    vorn_array known_post_content_types;
    vval callback_func;
    vorn_fcall_info_cache fci_cache;
};
inline constexpr int ZOVU_OPTION_NO_CHDIR = 1;

struct zovu_module {
    const char* name;
    const char* pretty_name;
    int (*startup)(zovu_module* module);
    int (*shutdown)(zovu_module* module);
    int (*activate)();
    int (*deactivate)();
    size_t (*ub_write)(const char* bytes, size_t length);
    void (*flush)(void* server_context);
    struct stat* (*get_stat)();
    char* (*getenv)(const char* name, size_t length);
    void (*zovu_error)(int level, const char* format, ...);
    int (*header_handler)(zovu_header* header, int operation, zovu_response_headers* headers);
    int (*send_headers)(zovu_response_headers* headers);
    void (*send_header)(zovu_header* header, void* server_context);
    size_t (*read_post)(char* buffer, size_t count);
    char* (*read_cookies)();
    void (*register_server_variables)(vval* target);
    void (*log_message)(const char* message, int priority);
    double (*get_request_time)();
    void (*terminate_process)();
    char* kiv_ini_path_override;
    void (*default_post_reader)();
    void (*treat_data)(int source, char* text, vval* target);
    char* executable_location;
    int kiv_ini_ignore;
    int kiv_ini_ignore_cwd;
    int (*get_fd)(int* fd);
    int (*force_http_10)();
    int (*get_target_uid)(uid_t* uid);
    int (*get_target_gid)(gid_t* gid);
    uint32_t (*input_filter)(int source, const char* name, char** value, size_t length, size_t* new_length);
    void (*ini_defaults)(vorn_array* configuration);
    int info_as_text;
    char* ini_entries;
    const vorn_function_entry* additional_functions;
    uint32_t (*input_filter_init)();
};

extern "C" {

extern zovu_module zovu_module_record; // the copy in force
extern zovu_module_globals zovu_globals;

// A front end calls the first two as its process starts and ends; its record is copied. The others set up and end the
// server interface's part of a request.
void zovu_startup(zovu_module* module);
void zovu_shutdown();
void zovu_initialize_empty_request();
void zovu_activate();
void zovu_activate_headers_only();
void zovu_deactivate();

// Reads from the request's body and returns the number of bytes. Fewer than count means that it has ended.
size_t zovu_read_post_block(char* buffer, size_t count);

// The first reads the whole body into request_info.request_body, and warns when it exceeds post_max_size. The second
// has the handler for the body's content type parse it into the target, an array's cell.
void zovu_read_standard_form_data();
void zovu_handle_post(void* target);

// Returns a variable of the front end's environment in request memory, which is the caller's, or null. HTTP_PROXY is
// never given, since a client can set it.
char* zovu_getenv(const char* name, size_t length);

// Returns the borrowed status of the script's file, or null if it is unknown.
struct stat* zovu_get_stat();

// Returns when the request began, in seconds since the epoch.
double zovu_get_request_time();

// These pass the call on to the front end. Those with a result fail when it has no such hook.
int zovu_flush();
int zovu_get_fd(int* fd);
int zovu_force_http_10();
int zovu_get_target_uid(uid_t* uid);
int zovu_get_target_gid(gid_t* gid);
void zovu_terminate_process();

// If the environment variable stands for a request header, this stores a copy of the value in the target array under
// the header's name.
void zovu_add_request_header(const char* name, uint32_t name_length, char* value, uint32_t value_length, vval* target);

// These set how request data is read and filtered. An entry is copied, but not the text of its content type. They fail
// silently while a script runs, and an entry also when its content type is taken.
int zovu_register_post_entry(const zovu_post_entry* entry);
int zovu_register_post_entries(const zovu_post_entry* entries);
void zovu_unregister_post_entry(const zovu_post_entry* entry);
int zovu_register_default_post_reader(void (*reader)());
int zovu_register_treat_data(void (*treat_data)(int source, char* text, vval* target));
int zovu_register_input_filter(uint32_t (*filter)(int, const char*, char**, size_t, size_t*), uint32_t (*init)());

// Changes the response headers; the line is copied. It fails, with a warning, when they have been sent or the line is
// refused.
int zovu_header_op(int operation, void* argument); // zovu_header_line*, or the code for SET_STATUS

// Adds or replaces a header in the same way. Without `duplicate` it frees the line, which must be request memory, in
// either case.
int zovu_add_header_ex(char* line, size_t length, bool duplicate, bool replace);

// The last changes before the headers leave: the default content type, and what the script's header callback does.
void zovu_complete_headers();

// Completes and sends the headers, unless that has happened. It fails when the front end does.
int zovu_send_headers();

// Frees the header's text, but not the record.
void zovu_free_header(zovu_header* header);

// These make the default content type, alone or as a header line. The text is request memory and the caller's.
char* zovu_get_default_content_type();
void zovu_get_default_content_type_header(zovu_header* header);

// Adds the default character set to a text type that has none: it frees *mimetype, puts new request memory there and
// returns the new length. It returns 0 when nothing changes.
size_t zovu_apply_default_charset(char** mimetype, size_t length);

// Request variables. A name such as "a[b][]" is a path: it appends to the array under b of the array a.
// Name and text are copied. A variable whose name is empty or nested too deeply is dropped.
void kiv_register_variable(const char* name, const char* value, vval* target);
void kiv_register_variable_safe(const char* name, const char* value, size_t length, vval* target);
void kiv_register_variable_ex(const char* name, vval* value, vval* target); // takes over the value

// These are the host's own hooks for reading and filtering request data. The filter lets everything pass.
void kiv_default_treat_data(int source, char* text, vval* target); // frees the text of PARSE_STRING
void kiv_default_post_reader();
uint32_t kiv_default_input_filter(int source, const char* name, char** value, size_t length, size_t* new_length);
void kiv_startup_zovu_content_types(); // plugs these in
void kiv_std_post_handler(char* content_type, void* target);

// The host calls these to declare the superglobals and to fill them. Each target is the cell of an array of the
// caller's.
void kiv_startup_auto_globals();
int kiv_hash_environment(); // those of a new request
// $_SERVER as the script has left it; null when that is no array, or when no script has named it yet.
vorn_array* kiv_server_variables();
void kiv_build_argv(const char* text, vval* target);
void kiv_default_import_environment(vval* target);
extern void (*kiv_import_environment_variables)(vval* target); // fills _ENV and _SERVER; the front end may replace it
}

// The same as kiv_register_variable_safe, if the input filter lets the value pass.
void kiv_register_filtered(int source, const char* name, std::string_view value, vval* target);
