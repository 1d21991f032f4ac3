// The seam between the interpreter and whatever carries the request.
#include "zovu.h"

#include <strings.h>
#include <sys/time.h>

#include <cstdlib>
#include <ctime>

#include "Vorn/vm/vorn_globals.h"
#include "kiv_upload.h"
#include "main/streams/kiv_streams.h"

using std::string_view;

extern "C" {
zovu_module zovu_module_record;
zovu_module_globals zovu_globals;
}

namespace {

constexpr size_t post_block_size = 16384;

constexpr std::string_view form_type = "application/x-www-form-urlencoded", multipart_type = "multipart/form-data";
constexpr zovu_post_entry built_in_entries[] = {
    {form_type.data(), form_type.size(), zovu_read_standard_form_data, kiv_std_post_handler},
    {multipart_type.data(), multipart_type.size(), nullptr, rfc1867_post_handler},
    {},
};

template <class T> void drop(T*& text) { _efree(const_cast<std::remove_const_t<T>*>(std::exchange(text, nullptr))); }

bool has_method(string_view method) {
    return zovu_globals.request_info.request_method && zovu_globals.request_info.request_method == method;
}

// What the front end and modules plug in may not change under a running script.
bool is_locked() { return zovu_globals.zovu_started && vorn_is_executing(); }

void reset_response() {
    zovu_response_headers& response = zovu_globals.zovu_headers;
    vorn_llist_init(&response.headers, sizeof(zovu_header), reinterpret_cast<vorn_llist_dtor_func>(zovu_free_header),
                    false);
    response.send_default_content_type = true;
    response.http_status_line = nullptr;
    response.mimetype = nullptr;
    zovu_globals.read_post_bytes = 0;
    zovu_globals.global_request_time = 0;

    zovu_request_info& request = zovu_globals.request_info;
    request.request_body = nullptr;
    request.current_user = nullptr;
    request.current_user_length = 0;
    request.no_headers = false;
    request.post_entry = nullptr;
    request.headers_only = has_method("HEAD");
}

void read_cookies() {
    zovu_globals.request_info.cookie_data =
        zovu_module_record.read_cookies ? zovu_module_record.read_cookies() : nullptr;
}

void run_activation_hooks() {
    if (zovu_module_record.activate) zovu_module_record.activate();
    if (zovu_module_record.input_filter_init) zovu_module_record.input_filter_init();
}

// Finds who reads a body of this type. The type's name is kept in lower case, its parameters as they came.
void dispatch_body() {
    zovu_request_info& request = zovu_globals.request_info;
    char* type = _estrdup(request.content_type);
    size_t length = std::strcspn(type, ";, ");
    vorn_str_tolower(type, length);
    request.post_entry =
        vorn_hash_str_find_ptr<zovu_post_entry>(&zovu_globals.known_post_content_types, {type, length});
    if (!request.post_entry && !zovu_module_record.default_post_reader) {
        type[length] = 0;
        zovu_module_record.zovu_error(E_WARNING, "Unsupported content type:  '%s'", type);
        return _efree(type);
    }
    request.content_type_dup = type;
    if (request.post_entry && request.post_entry->post_reader) request.post_entry->post_reader();
    if (zovu_module_record.default_post_reader) zovu_module_record.default_post_reader();
}

} // namespace

extern "C" {

void zovu_startup(zovu_module* module) {
    module->ini_entries = nullptr;
    zovu_module_record = *module;
    zovu_globals = {};
    vorn_hash_init(
        &zovu_globals.known_post_content_types, 8, [](vval* entry) { std::free(entry->ptr); }, true);
    zovu_register_post_entries(built_in_entries);
}

void zovu_shutdown() { vorn_hash_destroy(&zovu_globals.known_post_content_types); }

void zovu_initialize_empty_request() {
    zovu_globals.server_context = nullptr;
    zovu_request_info& request = zovu_globals.request_info;
    request.request_method = nullptr;
    request.content_type_dup = request.auth_user = request.auth_password = request.auth_digest = nullptr;
}

void zovu_activate() {
    reset_response();
    zovu_globals.headers_sent = false;
    zovu_globals.post_read = zovu_globals.post_cut_off = false;
    zovu_globals.callback_func.set_undef();
    zovu_globals.rfc1867_uploaded_files = nullptr;
    zovu_request_info& request = zovu_globals.request_info;
    request.proto_num = 1000;
    if (zovu_globals.server_context) {
        request.content_type_dup = nullptr;
        if (core_globals.enable_post_data_reading && request.content_type && has_method("POST")) dispatch_body();
        read_cookies();
    }
    run_activation_hooks();
}

void zovu_activate_headers_only() {
    if (zovu_globals.request_info.headers_read) return;
    zovu_globals.request_info.headers_read = true;
    reset_response();
    if (!zovu_globals.server_context) return run_activation_hooks();
    read_cookies();
    run_activation_hooks();
}

void zovu_deactivate() {
    vorn_llist_destroy(&zovu_globals.zovu_headers.headers);
    zovu_request_info& request = zovu_globals.request_info;
    request.request_body = nullptr; // its resource closes it
    for (char** text : {&request.auth_user, &request.auth_password, &request.auth_digest, &request.content_type_dup,
                        &request.current_user})
        drop(*text);
    destroy_uploaded_files_hash(); // before the client has its whole answer
    if (zovu_module_record.deactivate) zovu_module_record.deactivate();
    drop(zovu_globals.zovu_headers.mimetype);
    drop(zovu_globals.zovu_headers.http_status_line);
    zovu_globals.zovu_started = zovu_globals.headers_sent = request.headers_read = false;
    zovu_globals.global_request_time = 0;
}

size_t zovu_read_post_block(char* buffer, size_t count) {
    size_t length = zovu_module_record.read_post ? zovu_module_record.read_post(buffer, count) : 0;
    zovu_globals.read_post_bytes += static_cast<int64_t>(length);
    if (length < count) zovu_globals.post_read = true;
    return length;
}

void zovu_read_standard_form_data() {
    zovu_request_info& request = zovu_globals.request_info;
    const int64_t limit = zovu_globals.post_max_size;
    if (limit > 0 && request.content_length > limit)
        return kiv_warn("POST Content-Length of %ld bytes exceeds the limit of %ld bytes", request.content_length,
                        limit);

    kiv_stream* body = _kiv_stream_temp_create_ex(MEMORY_MODE_DEFAULT, post_block_size, core_globals.upload_tmp_dir);
    request.request_body = body;
    if (!zovu_module_record.read_post) return;
    char block[post_block_size];
    size_t length;
    do {
        length = zovu_read_post_block(block, sizeof block);
        if (length && _kiv_stream_write(body, block, length) != length) {
            _kiv_stream_truncate_set_size(body, 0);
            kiv_warn("POST data can't be buffered; all data discarded");
            break;
        }
        if (limit > 0 && zovu_globals.read_post_bytes > limit) {
            kiv_warn("Actual POST length does not match Content-Length, and exceeds %ld bytes", limit);
            break;
        }
    } while (length == sizeof block);
    _kiv_stream_seek(body, 0, SEEK_SET);
}

void zovu_handle_post(void* target) {
    zovu_request_info& request = zovu_globals.request_info;
    if (!request.post_entry || !request.content_type_dup) return;
    request.post_entry->post_handler(request.content_type_dup, target);
    drop(request.content_type_dup);
}

char* zovu_getenv(const char* name, size_t length) {
    // A request's header "Proxy" must not pass for the setting. The name may be cut short.
    if (vorn_starts_with_ci("HTTP_PROXY", {name, length})) return nullptr;
    const char* found = zovu_module_record.getenv ? zovu_module_record.getenv(name, length) : nullptr;
    if (!found) return nullptr;
    char* value = _estrdup(found);
    size_t unused;
    if (zovu_module_record.input_filter)
        zovu_module_record.input_filter(PARSE_STRING, name, &value, std::strlen(value), &unused);
    return value;
}

struct stat* zovu_get_stat() {
    if (zovu_module_record.get_stat) return zovu_module_record.get_stat();
    const char* script = zovu_globals.request_info.path_translated;
    struct stat* st = &zovu_globals.global_stat;
    // A relative name leads elsewhere by now: its status was read when the script was opened.
    bool is_known = script && (*script == '/' ? stat(script, st) == 0 : st->st_ino != 0);
    return is_known ? st : nullptr;
}

double zovu_get_request_time() {
    double& time = zovu_globals.global_request_time;
    if (time) return time;
    if (zovu_module_record.get_request_time && zovu_globals.server_context)
        return time = zovu_module_record.get_request_time();
    timeval now;
    gettimeofday(&now, nullptr);
    return time = static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_usec) / 1e6;
}

int zovu_flush() {
    if (!zovu_module_record.flush) return FAILURE;
    zovu_module_record.flush(zovu_globals.server_context);
    return SUCCESS;
}

int zovu_get_fd(int* fd) { return zovu_module_record.get_fd ? zovu_module_record.get_fd(fd) : FAILURE; }
int zovu_force_http_10() { return zovu_module_record.force_http_10 ? zovu_module_record.force_http_10() : FAILURE; }
int zovu_get_target_uid(uid_t* uid) {
    return zovu_module_record.get_target_uid ? zovu_module_record.get_target_uid(uid) : FAILURE;
}
int zovu_get_target_gid(gid_t* gid) {
    return zovu_module_record.get_target_gid ? zovu_module_record.get_target_gid(gid) : FAILURE;
}
void zovu_terminate_process() {
    if (zovu_module_record.terminate_process) zovu_module_record.terminate_process();
}

void zovu_add_request_header(const char* name, uint32_t name_length, char* value, uint32_t value_length, vval* target) {
    string_view given{name, name_length};
    if (given == "CONTENT_TYPE") add_assoc_string(target, "Content-Type", {value, value_length});
    else if (given == "CONTENT_LENGTH") add_assoc_string(target, "Content-Length", {value, value_length});
    if (!vorn_take_prefix(given, "HTTP_") || given.empty()) return;

    vorn_string* key = vorn_string_init(given); // "USER_AGENT" → "User-Agent"
    bool starts_word = true;
    for (char& c : std::span(key->bytes, key->len)) {
        if (std::exchange(starts_word, false)) continue;
        if (c == '_') starts_word = true, c = '-';
        else if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    }
    add_assoc_stringl_ex(target, key->bytes, key->len, value, value_length);
    vorn_string_release(key);
}

int zovu_register_post_entry(const zovu_post_entry* entry) {
    if (is_locked()) return FAILURE;
    auto* copy = static_cast<zovu_post_entry*>(__vorn_malloc(sizeof *entry));
    *copy = *entry;
    vval value;
    value.set_ptr(copy);
    if (vorn_hash_str_add(&zovu_globals.known_post_content_types, entry->content_type, entry->content_type_len, &value))
        return SUCCESS;
    std::free(copy);
    return FAILURE;
}

int zovu_register_post_entries(const zovu_post_entry* entries) {
    for (; entries->content_type; ++entries)
        if (zovu_register_post_entry(entries) != SUCCESS) return FAILURE;
    return SUCCESS;
}

void zovu_unregister_post_entry(const zovu_post_entry* entry) {
    if (is_locked()) return;
    vorn_hash_str_del(&zovu_globals.known_post_content_types, entry->content_type, entry->content_type_len);
}

int zovu_register_default_post_reader(void (*reader)()) {
    if (is_locked()) return FAILURE;
    zovu_module_record.default_post_reader = reader;
    return SUCCESS;
}

int zovu_register_treat_data(void (*treat_data)(int source, char* text, vval* target)) {
    if (is_locked()) return FAILURE;
    zovu_module_record.treat_data = treat_data;
    return SUCCESS;
}

int zovu_register_input_filter(uint32_t (*filter)(int, const char*, char**, size_t, size_t*), uint32_t (*init)()) {
    if (is_locked()) return FAILURE;
    zovu_module_record.input_filter = filter;
    zovu_module_record.input_filter_init = init;
    return SUCCESS;
}
}
