// Response headers: collected, edited and sent once.
#include <strings.h>

#include <charconv>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "kiv_output.h"
#include "zovu.h"

namespace {

constexpr std::string_view white_space = " \t\n\v\f\r";

std::string_view name_of(const zovu_header& header) {
    std::string_view line{header.header, header.header_len};
    size_t colon = line.find(':');
    return colon == line.npos ? std::string_view{} : line.substr(0, colon);
}

void remove_headers(std::string_view name) {
    vorn_llist* headers = &zovu_globals.zovu_headers.headers;
    auto is_named = [](void* header, void* name) -> int {
        std::string_view found = name_of(*static_cast<zovu_header*>(header));
        return found.data() && vorn_equals_ci(found, *static_cast<std::string_view*>(name));
    };
    size_t before;
    do {
        before = headers->count;
        vorn_llist_del_element(headers, &name, is_named);
    } while (headers->count != before);
}

void drop_status_line() {
    _efree(zovu_globals.zovu_headers.http_status_line);
    zovu_globals.zovu_headers.http_status_line = nullptr;
}

void set_response_code(int code) {
    if (zovu_globals.zovu_headers.http_response_code == code) return;
    drop_status_line();
    zovu_globals.zovu_headers.http_response_code = code;
}

// "HTTP/1.1 404 Not Found" → 404.
int code_of(std::string_view status_line) {
    size_t blank = status_line.find(' ');
    size_t start = blank == status_line.npos ? blank : status_line.find_first_not_of(' ', blank);
    if (start == status_line.npos) return 200;
    uint16_t code = 0;
    std::from_chars(status_line.data() + start, status_line.data() + status_line.size(), code);
    return code;
}

void disable_output_compression() { // what is sent is compressed, or its length known
    vorn_ini_set("zlib.output_compression", "0");
}

std::string_view charset() { return zovu_globals.default_charset ? zovu_globals.default_charset : "UTF-8"; }

void set_content_type(zovu_header* header, size_t value_start) {
    zovu_response_headers& response = zovu_globals.zovu_headers;
    while (value_start < header->header_len && header->header[value_start] == ' ') ++value_start;
    const char* value = header->header + value_start;
    size_t length = header->header_len - value_start;
    if (std::string_view{value, length}.starts_with("image/")) disable_output_compression();

    char* type = _estrndup(value, length);
    size_t extended = zovu_apply_default_charset(&type, length);
    if (!response.mimetype) response.mimetype = _estrdup(type);
    if (extended) {
        _efree(header->header);
        header->header_len = vorn_spprintf(&header->header, 0, "Content-type: %s", type);
    }
    _efree(type);
    response.send_default_content_type = false;
}

void redirect(int64_t wanted_code) {
    int code = zovu_globals.zovu_headers.http_response_code;
    if ((code >= 300 && code <= 399) || code == 201) return;
    const char* method = zovu_globals.request_info.request_method;
    bool was_posted = zovu_globals.request_info.proto_num > 1000 && method && std::strcmp(method, "HEAD") != 0 &&
                      std::strcmp(method, "GET") != 0;
    set_response_code(wanted_code ? static_cast<int>(wanted_code) : was_posted ? 303 : 302);
}

// Takes over the header.
void store(zovu_header header, int operation) {
    zovu_response_headers& response = zovu_globals.zovu_headers;
    if (zovu_module_record.header_handler && !(zovu_module_record.header_handler(&header, operation, &response) & 1))
        return zovu_free_header(&header);
    if (operation == HEADER_OP_REPLACE)
        if (std::string_view name = name_of(header); name.data()) remove_headers(name);
    vorn_llist_add_element(&response.headers, &header);
}

int refuse(char* line, const char* why) {
    zovu_module_record.zovu_error(E_WARNING, "%s", why);
    _efree(line);
    return FAILURE;
}

int edit(int operation, const zovu_header_line& wanted) {
    if (!wanted.line || !wanted.line_len) return FAILURE;
    std::string_view given{wanted.line, wanted.line_len};
    given = given.substr(0, given.find_last_not_of(white_space) + 1);
    zovu_header header{_estrndup(given.data(), given.size()), given.size()};
    std::string_view line{header.header, header.header_len};

    if (operation == HEADER_OP_DELETE) {
        if (line.find(':') != line.npos) return refuse(header.header, "Header to delete may not contain colon.");
        if (zovu_module_record.header_handler)
            zovu_module_record.header_handler(&header, operation, &zovu_globals.zovu_headers);
        remove_headers(line);
        _efree(header.header);
        return SUCCESS;
    }

    using namespace std::string_view_literals;
    size_t bad = line.find_first_of("\r\n\0"sv);
    if (bad != line.npos)
        return refuse(header.header, line[bad] ? "Header may not contain more than a single header, new line detected"
                                               : "Header may not contain NUL bytes");

    if (vorn_starts_with_ci(line, "HTTP/")) {
        set_response_code(code_of(line));
        drop_status_line();
        zovu_globals.zovu_headers.http_status_line = header.header;
        return SUCCESS;
    }
    std::string_view name = name_of(header);
    if (vorn_equals_ci(name, "Content-Type")) set_content_type(&header, name.size() + 1);
    else if (vorn_equals_ci(name, "Content-Length")) disable_output_compression();
    else if (vorn_equals_ci(name, "Location")) redirect(wanted.response_code);
    else if (vorn_equals_ci(name, "WWW-Authenticate")) set_response_code(401);
    if (wanted.response_code) set_response_code(static_cast<int>(wanted.response_code));
    store(header, operation);
    return SUCCESS;
}

void run_callback() {
    vval callback = std::exchange(zovu_globals.callback_func, vval{});
    if (callback.is_undef()) return;
    vorn_fcall_info call;
    vval result;
    char* error = nullptr;
    bool called = vorn_fcall_info_init(&callback, 0, &call, &zovu_globals.fci_cache, nullptr, &error) == SUCCESS;
    if (called) {
        call.retval = &result;
        // The time limit may have ended the script code of output buffers, but not that of the headers.
        const bool was_active = std::exchange(executor_globals.active, true);
        called = vorn_call_function(&call, &zovu_globals.fci_cache) == SUCCESS;
        executor_globals.active = was_active;
        if (called) vval_release(&result);
    }
    if (!called) kiv_warn("Could not call the zovu_header_callback");
    _efree(error);
    vval_release(&callback);
    vval late = std::exchange(zovu_globals.callback_func, vval{}); // registered by the callback itself
    vval_release(&late);
}

void send_one_by_one() {
    zovu_response_headers& response = zovu_globals.zovu_headers;
    void* context = zovu_globals.server_context;
    auto send = [context](zovu_header header) { zovu_module_record.send_header(&header, context); };
    if (response.http_status_line) {
        send({response.http_status_line, std::strlen(response.http_status_line)});
    } else {
        char line[255];
        int length = qz_kiv_slprintf(line, sizeof line, "HTTP/1.0 %d X", response.http_response_code);
        send({line, static_cast<size_t>(length)});
    }
    vorn_llist_position at;
    for (void* h = vorn_llist_get_first_ex(&response.headers, &at); h;
         h = vorn_llist_get_next_ex(&response.headers, &at))
        send(*static_cast<zovu_header*>(h));
    if (response.send_default_content_type) {
        zovu_header type;
        zovu_get_default_content_type_header(&type);
        send(type);
        zovu_free_header(&type);
    }
    zovu_module_record.send_header(nullptr, context);
}

} // namespace

extern "C" {

int zovu_header_op(int operation, void* argument) {
    if (zovu_globals.headers_sent && !zovu_globals.request_info.no_headers) {
        if (const char* file = kiv_output_get_start_filename())
            zovu_module_record.zovu_error(
                E_WARNING, "Cannot modify header information - headers already sent by (output started at %s:%d)", file,
                kiv_output_get_start_lineno());
        else zovu_module_record.zovu_error(E_WARNING, "Cannot modify header information - headers already sent");
        return FAILURE;
    }
    zovu_response_headers& response = zovu_globals.zovu_headers;
    switch (operation) {
    case HEADER_OP_REPLACE:
    case HEADER_OP_ADD:
    case HEADER_OP_DELETE: return edit(operation, *static_cast<zovu_header_line*>(argument));
    case HEADER_OP_DELETE_ALL:
        if (zovu_module_record.header_handler) zovu_module_record.header_handler(nullptr, operation, &response);
        vorn_llist_clean(&response.headers);
        return SUCCESS;
    case HEADER_OP_SET_STATUS:
        set_response_code(static_cast<int>(reinterpret_cast<intptr_t>(argument)));
        return SUCCESS;
    default: return FAILURE;
    }
}

int zovu_add_header_ex(char* line, size_t length, bool duplicate, bool replace) {
    zovu_header_line header{line, length, 0};
    int result = zovu_header_op(replace ? HEADER_OP_REPLACE : HEADER_OP_ADD, &header);
    if (!duplicate) _efree(line);
    return result;
}

void zovu_complete_headers() {
    if (zovu_globals.headers_sent || zovu_globals.request_info.no_headers) return;
    zovu_response_headers& response = zovu_globals.zovu_headers;
    if (response.send_default_content_type && zovu_module_record.send_headers) {
        zovu_header type;
        zovu_get_default_content_type_header(&type);
        constexpr size_t name_length = std::string_view{"Content-type: "}.size();
        if (type.header_len > name_length) {
            _efree(std::exchange(response.mimetype, _estrdup(type.header + name_length)));
            store(type, HEADER_OP_ADD);
        } else {
            zovu_free_header(&type);
        }
        response.send_default_content_type = false;
    }
    run_callback();
}

int zovu_send_headers() {
    zovu_complete_headers();
    // What the callback printed may have sent them.
    if (zovu_globals.headers_sent || zovu_globals.request_info.no_headers) return SUCCESS;

    zovu_response_headers& response = zovu_globals.zovu_headers;
    zovu_globals.headers_sent = true;
    int sent = zovu_module_record.send_headers ? zovu_module_record.send_headers(&response) : HEADERS_DO_SEND;
    if (sent == HEADERS_DO_SEND) send_one_by_one();
    if (sent == HEADERS_SEND_FAILED) zovu_globals.headers_sent = false;
    drop_status_line();
    return sent == HEADERS_SENT_OK || sent == HEADERS_DO_SEND ? SUCCESS : FAILURE;
}

void zovu_free_header(zovu_header* header) { _efree(header->header); }

char* zovu_get_default_content_type() {
    std::string_view type = zovu_globals.default_mimetype ? zovu_globals.default_mimetype : "text/html";
    std::string_view set = vorn_starts_with_ci(type, "text/") ? charset() : std::string_view{};
    char* text;
    vorn_spprintf(&text, 0, "%s%s%s", type.data(), set.empty() ? "" : "; charset=", set.empty() ? "" : set.data());
    return text;
}

void zovu_get_default_content_type_header(zovu_header* header) {
    char* type = zovu_get_default_content_type();
    header->header_len = vorn_spprintf(&header->header, 0, "Content-type: %s", type);
    _efree(type);
}

size_t zovu_apply_default_charset(char** mimetype, size_t length) {
    std::string_view set = charset();
    if (!*mimetype || set.empty()) return 0;
    std::string_view type{*mimetype, length};
    if (!type.starts_with("text/") || type.find("charset=") != type.npos) return 0;
    smart_string extended{};
    for (std::string_view part : {type, std::string_view{";charset="}, set}) smart_string_append(&extended, part);
    smart_string_0(&extended);
    _efree(*mimetype);
    *mimetype = extended.c;
    return extended.len;
}
}

int kiv_header() { return zovu_send_headers() == SUCCESS && !zovu_globals.request_info.headers_only; }
