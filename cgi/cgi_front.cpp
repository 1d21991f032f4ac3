#include "cgi_front.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "main/kiv_from_above.h"

using std::string_view;

cgi_front_state cgi_front_globals;
int cgi_output_error;

namespace {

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
    cgi_start_user_ini_cache();
    return vorn_register_ini_entries(entries, module_number);
}

int stop_module(int, int module_number) {
    cgi_stop_user_ini_cache();
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

vorn_module_entry cgi_front_module_entry = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "cgi-fcgi",
    .functions = cgi_functions,
    .module_startup = start_module,
    .module_shutdown = stop_module,
    .info = display_ini_entries,
    .build_id = VORN_BUILD_ID,
};

void (*import_process_environment)(vval* target);

// _SERVER begins with what _ENV holds, where that is wanted. Others get the environment as it is now.
void cgi_front_import_environment(vval* target) {
    const char* order = core_globals.variables_order;
    if (target == &core_globals.http_globals[TRACK_VARS_SERVER] && order && std::strpbrk(order, "eE")) {
        const vval& env = core_globals.http_globals[TRACK_VARS_ENV];
        if (!env.is_array()) vorn_is_auto_global("_ENV");
        if (env.is_array()) {
            vval copy = vorn_array_value(vorn_array_dup(env.arr));
            return vval_replace(target, &copy);
        }
    }
    import_process_environment(target);
    if (!cgi_serves_many_requests()) return;
    cgi_channel_in_use->each(
        [](string_view name, char* value, void* target) {
            if (name == "HTTP_PROXY") return; // a client's header "Proxy" must not pass for the setting
            auto* array = static_cast<vval*>(target);
            // The input filter stores variables of the first two sources in the host's arrays by itself.
            int source = array == &core_globals.http_globals[TRACK_VARS_ENV]      ? PARSE_ENV
                         : array == &core_globals.http_globals[TRACK_VARS_SERVER] ? PARSE_SERVER
                                                                                  : PARSE_STRING;
            kiv_register_filtered(source, name.data(), value, array);
        },
        target);
}

void cgi_front_server_variables(vval* target) {
    kiv_import_environment_variables(target);
    const char* script = zovu_globals.request_info.request_uri;
    const char* path_info = cgi_front_globals.fix_pathinfo ? cgi_channel_in_use->find("PATH_INFO") : nullptr;
    smart_string self{};
    for (const char* part : {script, path_info}) smart_string_append(&self, part ? part : "");
    kiv_register_filtered(PARSE_SERVER, "KIV_SELF", {self.c, self.len}, target);
    smart_string_free(&self);
}

int cgi_front_startup(zovu_module* module) {
    // A client's header "Proxy" must not become the setting that programs and libraries go by.
    if (std::getenv("REQUEST_METHOD")) unsetenv("HTTP_PROXY");
    if (kiv_import_environment_variables != cgi_front_import_environment)
        import_process_environment = std::exchange(kiv_import_environment_variables, cgi_front_import_environment);
    return kiv_module_startup(module, &cgi_front_module_entry, 1);
}

int cgi_front_activate() {
    const char* script = zovu_globals.request_info.path_translated;
    cgi_activate_settings(script);
    return script ? SUCCESS : FAILURE;
}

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

void cgi_front_log(const char* message, int) {
    if (!cgi_front_globals.fastcgi_logging || !cgi_channel_in_use->log(message)) std::fprintf(stderr, "%s\n", message);
}

// Keeps the first error of standard output. That its reader has gone away is none.
template <class Result> Result noting_failure(Result result) {
    if (result < 0 && errno != EPIPE && errno != ECONNRESET && !cgi_output_error) cgi_output_error = errno;
    return result;
}

ssize_t write_output(const char* bytes, size_t n) {
    for (;;) {
        const ssize_t written = vorn_uninterrupted([=] { return write(STDOUT_FILENO, bytes, n); });
        if (written >= 0 || errno != EAGAIN) return noting_failure(written);
        // Another program has the same terminal or pipe, and has set it to refuse what it has no room for.
        pollfd output{STDOUT_FILENO, POLLOUT, 0};
        poll(&output, 1, -1);
    }
}

bool flush_output() { return noting_failure(std::fflush(stdout)) == 0; }

// A server likes its body to be taken, but may send no more of it once the answer has begun: nothing is waited for.
bool finish_process_request() {
    const bool is_sent = flush_output();
    constexpr int64_t most = 1 << 20;
    // The request may have been answered without being set up.
    const char* text = cgi_was_started_by_server ? std::getenv("CONTENT_LENGTH") : nullptr;
    const int64_t length = text ? std::strtoll(text, nullptr, 10) : 0;
    int64_t left = std::min(length - zovu_globals.read_post_bytes, most);
    char block[16384];
    for (pollfd input{STDIN_FILENO, POLLIN, 0}; left > 0 && poll(&input, 1, 0) > 0;) {
        const ssize_t n = read(STDIN_FILENO, block, std::min(sizeof block, static_cast<size_t>(left)));
        left = n > 0 ? left - n : 0;
    }
    return is_sent;
}

// The server waits until nobody can write to the answer any more.
void leave_standard_streams() {
    if (!cgi_was_started_by_server) return;
    const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
    if (nothing < 0) return;
    for (int descriptor : {STDIN_FILENO, STDOUT_FILENO}) dup2(nothing, descriptor);
    close(nothing);
}

char* put_into_environment(string_view name, const char* value) {
    value ? setenv(name.data(), value, 1) : unsetenv(name.data());
    return std::getenv(name.data());
}

void each_of_environment(void (*visit)(string_view name, char* value, void* argument), void* argument) {
    for (char** entry = environ; *entry; ++entry)
        if (char* equals = std::strchr(*entry, '='))
            visit({*entry, static_cast<size_t>(equals - *entry)}, equals + 1, argument);
}

} // namespace

const cgi_channel cgi_process_channel = {
    .find = [](string_view name) { return std::getenv(name.data()); },
    .put = put_into_environment,
    .each = each_of_environment,
    .read_body = [](char* buffer,
                    size_t n) { return vorn_uninterrupted([=] { return read(STDIN_FILENO, buffer, n); }); },
    .write = write_output,
    .flush = flush_output,
    .log = [](const char*) { return false; },
    .finish = finish_process_request,
    .stop = [] {},
    .leave = leave_standard_streams,
};
const cgi_channel* cgi_channel_in_use = &cgi_process_channel;
bool cgi_was_started_by_server;

void kiv_leave_client() { cgi_channel_in_use->leave(); }

zovu_module cgi_front_module = {
    .name = "cgi-fcgi",
    .pretty_name = "CGI/FastCGI",
    .startup = cgi_front_startup,
    .shutdown = kiv_module_shutdown_wrapper,
    .activate = cgi_front_activate,
    .deactivate = cgi_front_deactivate,
    .ub_write = cgi_front_write,
    .flush = cgi_front_flush,
    .getenv = cgi_front_getenv,
    .zovu_error = vorn_error,
    .send_headers = cgi_front_send_headers,
    .read_post = cgi_front_read_body,
    .read_cookies = cgi_front_read_cookies,
    .register_server_variables = cgi_front_server_variables,
    .log_message = cgi_front_log,
    .terminate_process = [] { cgi_channel_in_use->stop(); },
};
