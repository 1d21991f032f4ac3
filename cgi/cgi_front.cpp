#include "cgi_front.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "kiv_output.h"

cgi_front_state cgi_front_globals;

namespace {

// ---- the module ----

int start_module(int, int module_number) {
    using state = cgi_front_state;
    state* s = &cgi_front_globals;
    const vorn_ini_entry_def entries[] = {
        ini_field("cgi.redirect_status_env", nullptr, INI_SYSTEM, OnUpdateString, s, &state::redirect_status_env),
        ini_field("cgi.rfc2616_headers", "0", INI_ALL, OnUpdateBool, s, &state::rfc2616_headers),
        ini_field("cgi.nph", "0", INI_ALL, OnUpdateBool, s, &state::nph),
        ini_field("cgi.check_shebang_line", "1", INI_SYSTEM, OnUpdateBool, s, &state::check_shebang_line),
        ini_field("cgi.fix_pathinfo", "1", INI_SYSTEM, OnUpdateBool, s, &state::fix_pathinfo),
        ini_field("cgi.force_redirect", "1", INI_SYSTEM, OnUpdateBool, s, &state::force_redirect),
        ini_field("cgi.discard_path", "0", INI_SYSTEM, OnUpdateBool, s, &state::discard_path),
        ini_field("fastcgi.logging", "1", INI_SYSTEM, OnUpdateBool, s, &state::fastcgi_logging),
        ini_table_end,
    };
    return vorn_register_ini_entries(entries, module_number);
}

int stop_module(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

vorn_module_entry cgi_front_module_entry = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "cgi-fcgi",
    .module_startup = start_module,
    .module_shutdown = stop_module,
    .info = display_ini_entries,
    .build_id = VORN_BUILD_ID,
};

// ---- the server's operations ----

int cgi_front_startup(zovu_module* module) { return kiv_module_startup(module, &cgi_front_module_entry, 1); }

size_t cgi_front_write(const char* bytes, size_t length) {
    size_t written = 0;
    while (written < length) {
        ssize_t n = write(STDOUT_FILENO, bytes + written, length - written);
        if (n < 0 && errno == EINTR) continue;
        if (n <= 0) {
            kiv_handle_aborted_connection();
            break;
        }
        written += static_cast<size_t>(n);
    }
    return written;
}

void cgi_front_flush(void*) {
    if (std::fflush(stdout) != 0) kiv_handle_aborted_connection();
}

char* cgi_front_getenv(const char* name, size_t) { return std::getenv(name); }

size_t cgi_front_read_body(char* buffer, size_t count) {
    int64_t left = zovu_globals.request_info.content_length - zovu_globals.read_post_bytes;
    count = std::min(count, static_cast<size_t>(std::max<int64_t>(left, 0)));
    size_t length = 0;
    while (length < count) {
        ssize_t n = read(STDIN_FILENO, buffer + length, count - length);
        if (n < 0 && errno == EINTR) continue;
        if (n <= 0) break;
        length += static_cast<size_t>(n);
    }
    return length;
}

char* cgi_front_read_cookies() { return std::getenv("HTTP_COOKIE"); }

int cgi_front_send_headers(zovu_response_headers* headers) {
    auto send = [](std::string_view text) { kiv_output_write_unbuffered(text.data(), text.size()); };
    if (headers->http_response_code != 200) {
        char line[32];
        std::snprintf(line, sizeof line, "Status: %d\r\n", headers->http_response_code);
        send(line);
    }
    vorn_llist_position at;
    for (void* h = vorn_llist_get_first_ex(&headers->headers, &at); h;
         h = vorn_llist_get_next_ex(&headers->headers, &at)) {
        auto* header = static_cast<zovu_header*>(h);
        send({header->header, header->header_len});
        send("\r\n");
    }
    send("\r\n");
    return HEADERS_SENT_OK;
}

void cgi_front_log(const char* message, int) { std::fprintf(stderr, "%s\n", message); }

} // namespace

zovu_module cgi_front_module = {
    .name = "cgi-fcgi",
    .pretty_name = "CGI/FastCGI",
    .startup = cgi_front_startup,
    .shutdown = kiv_module_shutdown_wrapper,
    .ub_write = cgi_front_write,
    .flush = cgi_front_flush,
    .getenv = cgi_front_getenv,
    .zovu_error = vorn_error,
    .send_headers = cgi_front_send_headers,
    .read_post = cgi_front_read_body,
    .read_cookies = cgi_front_read_cookies,
    .log_message = cgi_front_log,
};

void cgi_set_up_request() {
    zovu_request_info& request = zovu_globals.request_info;
    const char* script = std::getenv("SCRIPT_FILENAME");
    request.path_translated = script ? _estrdup(script) : nullptr;
    request.request_method = script ? std::getenv("REQUEST_METHOD") : nullptr;
    request.query_string = script ? std::getenv("QUERY_STRING") : nullptr;
    request.request_uri = script ? std::getenv("SCRIPT_NAME") : nullptr;
    const char *type = script ? std::getenv("CONTENT_TYPE") : nullptr, *length = std::getenv("CONTENT_LENGTH");
    request.content_type = script && !type ? "" : type;
    request.content_length = script && length ? std::atoll(length) : 0;
    request.proto_num = 1000;
    zovu_globals.zovu_headers.http_response_code = 200;
}
