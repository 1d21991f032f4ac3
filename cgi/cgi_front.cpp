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
        ssize_t n = cgi_channel_in_use->write(bytes + written, length - written);
        if (n <= 0) {
            kiv_handle_aborted_connection();
            break;
        }
        written += static_cast<size_t>(n);
    }
    return written;
}

void cgi_front_flush(void*) {
    if (!cgi_channel_in_use->flush()) kiv_handle_aborted_connection();
}

char* cgi_front_getenv(const char* name, size_t) {
    char* value = cgi_channel_in_use->find(name);
    return value ? value : std::getenv(name);
}

size_t cgi_front_read_body(char* buffer, size_t count) {
    int64_t left = zovu_globals.request_info.content_length - zovu_globals.read_post_bytes;
    count = std::min(count, static_cast<size_t>(std::max<int64_t>(left, 0)));
    size_t length = 0;
    while (length < count) {
        ssize_t n = cgi_channel_in_use->read_body(buffer + length, count - length);
        if (n <= 0) break;
        length += static_cast<size_t>(n);
    }
    return length;
}

char* cgi_front_read_cookies() { return cgi_channel_in_use->find("HTTP_COOKIE"); }

// The client has its answer: there is nothing left that its absence could stop.
int cgi_front_deactivate() {
    if (zovu_globals.zovu_started && !cgi_channel_in_use->finish())
        core_globals.connection_status = KIV_CONNECTION_ABORTED;
    return SUCCESS;
}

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

void cgi_front_log(const char* message, int) {
    if (!cgi_front_globals.fastcgi_logging || !cgi_channel_in_use->log(message)) std::fprintf(stderr, "%s\n", message);
}

// ---- a process for each request ----

template <class F> ssize_t uninterrupted(F call) {
    ssize_t n;
    do n = call();
    while (n < 0 && errno == EINTR);
    return n;
}

char* put_into_environment(std::string_view name, const char* value) {
    value ? setenv(name.data(), value, 1) : unsetenv(name.data());
    return std::getenv(name.data());
}

void each_of_environment(void (*visit)(std::string_view name, char* value, void* argument), void* argument) {
    for (char** entry = environ; *entry; ++entry)
        if (char* equals = std::strchr(*entry, '='))
            visit({*entry, static_cast<size_t>(equals - *entry)}, equals + 1, argument);
}

} // namespace

const cgi_channel cgi_process_channel = {
    .find = [](std::string_view name) { return std::getenv(name.data()); },
    .put = put_into_environment,
    .each = each_of_environment,
    .read_body = [](char* buffer, size_t n) { return uninterrupted([=] { return read(STDIN_FILENO, buffer, n); }); },
    .write = [](const char* bytes, size_t n) { return uninterrupted([=] { return write(STDOUT_FILENO, bytes, n); }); },
    .flush = [] { return std::fflush(stdout) == 0; },
    .log = [](const char*) { return false; },
    .finish = [] { return std::fflush(stdout) == 0; },
    .stop = [] {},
};
const cgi_channel* cgi_channel_in_use = &cgi_process_channel;

zovu_module cgi_front_module = {
    .name = "cgi-fcgi",
    .pretty_name = "CGI/FastCGI",
    .startup = cgi_front_startup,
    .shutdown = kiv_module_shutdown_wrapper,
    .deactivate = cgi_front_deactivate,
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
    auto find = cgi_channel_in_use->find;
    zovu_request_info& request = zovu_globals.request_info;
    const char* script = find("SCRIPT_FILENAME");
    request.path_translated = script ? _estrdup(script) : nullptr;
    request.request_method = script ? find("REQUEST_METHOD") : nullptr;
    request.query_string = script ? find("QUERY_STRING") : nullptr;
    request.request_uri = script ? find("SCRIPT_NAME") : nullptr;
    const char *type = script ? find("CONTENT_TYPE") : nullptr, *length = find("CONTENT_LENGTH");
    request.content_type = script && !type ? "" : type;
    request.content_length = script && length ? std::atoll(length) : 0;
    request.proto_num = 1000;
    zovu_globals.zovu_headers.http_response_code = 200;
}
