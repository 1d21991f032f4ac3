// kiv-cgi: serves the requests of a web server, one as a CGI program or many as a FastCGI server, or runs a script from
// the command line.
#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/compiler/vorn_language_scanner.h"
#include "Vorn/runtime/vorn_highlight.h"
#include "Vorn/runtime/vorn_signal.h"
#include "Vorn/vm/vorn_globals.h"
#include "cgi_front.h"
#include "command_line.h"
#include "ext/standard/script/config.h"
#include "ext/standard/script/dl.h"
#include "fastcgi.h"
#include "fastcgi_listener.h"
#include "fastcgi_server.h"
#include "main/kiv_lifecycle.h"
#include "main/kiv_output.h"
#include "main/streams/kiv_streams.h"

namespace {

constexpr int failure_status = -1; // 255 to the outside

bool is_started_by_server() {
    for (const char* name : {"SERVER_SOFTWARE", "SERVER_NAME", "GATEWAY_INTERFACE", "REQUEST_METHOD"})
        if (std::getenv(name)) return true;
    return false;
}

// Without the server's redirect anybody could name any file. Names with "HTTP_" prove nothing: they are the client's.
bool may_serve_directly() {
    if (!cgi_front_globals.force_redirect) return true;
    const char* own = cgi_front_globals.redirect_status_env;
    return std::getenv("REDIRECT_STATUS") || (own && std::getenv(own));
}

void print_security_alert() {
    kiv_printf("%s", "<b>Security Alert!</b> The KIV CGI cannot be accessed directly.\n\n"
                     "<p>Pages are served only when the web server says that it redirected the request here: it sets\n"
                     "the variable REDIRECT_STATUS, as a Tollan Action directive makes it do.</p>\n"
                     "<p>\"Plain CGI\" in docs/running.md tells why, and how to set the server up. The directive\n"
                     "cgi.force_redirect switches this check off.</p>\n");
}

void answer(int code, const char* text) {
    vorn_guard([=] {
        zovu_header_op(HEADER_OP_SET_STATUS, reinterpret_cast<void*>(static_cast<intptr_t>(code)));
        kiv_printf("%s", text);
    });
}

// Answers a CGI request without running its script.
void refuse_request(void (*print_reason)()) {
    if (kiv_request_startup() == SUCCESS) answer(400, "");
    vorn_guard(print_reason);
    kiv_request_shutdown(nullptr);
}

// Among the settings behind the faulty line may be those that keep sites apart. So no request is started: the other
// settings and a site's .user.ini would take effect in it, down to an output handler that runs commands.
void answer_without_configuration() {
    constexpr std::string_view text = "Status: 500 Internal Server Error\r\nContent-type: text/plain\r\n\r\n"
                                      "Kiv's configuration has a faulty line.\n";
    cgi_channel_in_use->write(text.data(), text.size());
    cgi_channel_in_use->finish();
}

bool open_script(vorn_file_handle* script) {
    errno = 0;
    if (kiv_fopen_primary_script(script) == SUCCESS) {
        if (cgi_confirm_settings(script->opened_path)) return true;
        vorn_file_handle_dtor(script);
    }
    if (errno == EACCES) answer(403, "Access denied.\n");
    else answer(404, "No input file specified.\n");
    return false;
}

// What is read for the look stays in the stream's buffer. A share that hesitates is asked a second time.
bool next_byte_is(kiv_stream* stream, char byte) {
    _kiv_stream_fill_read_buffer(stream, 1);
    if (stream->flags & STREAM_FLAG_READ_FAILED) _kiv_stream_fill_read_buffer(stream, 1);
    return kiv_stream_buffered(stream) && stream->readbuf[stream->readpos] == byte;
}

// Passes over a first line such as "#!/usr/bin/kiv-cgi".
void skip_shebang_line(const vorn_file_handle* script) {
    if (script->type != VORN_HANDLE_STREAM) return; // standard input is read as it is
    auto* stream = static_cast<kiv_stream*>(script->handle.stream.stream_handle);
    if (!next_byte_is(stream, '#')) return;
    int c;
    do c = _kiv_stream_getc(stream);
    while (c != '\n' && c != '\r' && c != EOF);
    if (c == '\r' && next_byte_is(stream, '\n')) _kiv_stream_getc(stream);
    compiler_globals.start_lineno = 2;
}

// Highlighted, or without what only people read.
bool print_source(vorn_file_handle* script, int behaviour) {
    if (open_file_for_scanning(script) != SUCCESS) return false;
    if (behaviour == CGI_STRIP) {
        vorn_strip();
    } else {
        vorn_highlight_colors colors;
        kiv_get_highlight_struct(&colors);
        vorn_highlight(&colors);
    }
    vorn_destroy_file_handle(script);
    return true;
}

// The exit status, as far as it isn't the script's.
int treat_script(vorn_file_handle* script, int behaviour) {
    switch (behaviour) {
    case CGI_HIGHLIGHT:
    case CGI_STRIP: {
        bool printed = false;
        vorn_guard([&] { printed = print_source(script, behaviour); });
        return printed ? 0 : failure_status;
    }
    case CGI_LINT: {
        core_globals.during_request_startup = false;
        const char* name = script->filename;
        bool is_valid = kiv_lint_script(script) == SUCCESS;
        vorn_guard([=] {
            if (is_valid) vorn_printf("No syntax errors detected in %s\n", name);
            else vorn_printf("Errors parsing %s\n", name);
        });
        return is_valid ? 0 : failure_status;
    }
    default: kiv_execute_script(script); return 0;
    }
}

// One request from its start to its end. False: the interpreter can't serve any.
bool serve(const cgi_command_line& line, bool is_server, int* status) {
    zovu_request_info& request = zovu_globals.request_info;
    vorn_file_handle script{};
    script.type = request.path_translated ? VORN_HANDLE_FILENAME : VORN_HANDLE_FP;
    script.filename = request.path_translated;
    if (!request.path_translated) {
        script.handle.fp = stdin;
        script.filename = KIV_STANDARD_INPUT;
    }
    *status = failure_status;
    if (kiv_request_startup() != SUCCESS) {
        if (!executor_globals.active) return false; // not even the engine came up
        kiv_request_shutdown(nullptr);
        return true;
    }
    if (line.no_headers) zovu_globals.headers_sent = request.no_headers = true;

    vorn_guard([&] { // a large form may have left no memory for opening the script
        // The page would take half a form for the whole one.
        if (request.post_entry && zovu_globals.post_cut_off) return answer(400, "The form was cut off.\n");
        if ((is_server || request.path_translated) && !open_script(&script)) return;
        if (cgi_front_globals.check_shebang_line) skip_shebang_line(&script);
        *status = treat_script(&script, line.behaviour);
    });
    kiv_request_shutdown(nullptr);
    if (!*status) *status = executor_globals.exit_status;
    return true;
}

// Programs that scripts start would inherit an ignored signal, but not a handler.
void survive_broken_pipes() {
    struct sigaction action {};
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(SIGPIPE, &action, nullptr);
}

// A file that a script opens must not become its standard output. What takes the place of a closed stream can't be
// used, either, so that it still shows that output is lost.
void fill_closed_streams() {
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", stream == STDIN_FILENO ? O_WRONLY : O_RDONLY);
}

void print_elapsed(const timespec& start) {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    int64_t microseconds = (now.tv_sec - start.tv_sec) * 1000000 + (now.tv_nsec - start.tv_nsec) / 1000;
    std::fprintf(stderr, "\nElapsed time: %ld.%06ld sec\n", microseconds / 1000000, microseconds % 1000000);
}

// What a server asks for, one request after the other.
int serve_connections(const cgi_command_line& line, const fcgi_server& server) {
    int status = 0;
    for (int64_t left = server.max_requests; fcgi_wait_request(server.request) >= 0;) {
        if (left == 1) fcgi_set_keep(server.request, false);
        zovu_globals.server_context = server.request;
        if (kiv_ini_is_cut_off) {
            answer_without_configuration();
        } else {
            cgi_set_up_request();
            if (!serve(line, true, &status)) {
                fcgi_complete_request(server.request);
                return status;
            }
        }
        if (left && --left == 0) break;
    }
    return server.max_requests == 1 || !kiv_has_request ? status : 0;
}

int serve_process(cgi_command_line& line) {
    const bool is_cgi = cgi_was_started_by_server;
    int status = 0;
    timespec start;
    clock_gettime(CLOCK_MONOTONIC, &start);
    for (int64_t run = 1; !kiv_ends_with_request; ++run) {
        zovu_globals.server_context = &zovu_globals; // a request is being served
        cgi_set_up_request();
        if (!is_cgi && !line.read_run_options(&status)) break;
        kiv_ends_with_request = run >= line.warm_up_runs + line.runs;
        if (!serve(line, is_cgi, &status)) break;
        if (run == line.warm_up_runs) clock_gettime(CLOCK_MONOTONIC, &start);
    }
    if (line.is_measured && kiv_has_request) print_elapsed(start);
    return status;
}

int serve_all(cgi_command_line& line, fcgi_server& server) {
    int status = 0;
    if (!line.read_process_options(&status)) return status;
    if (server.listener < 0 && !line.bind_path) return serve_process(line);
    return server.start(line.bind_path, &status) ? serve_connections(line, server) : status;
}

} // namespace

int main(int argc, char** argv) {
    fill_closed_streams();
    survive_broken_pipes();
    vorn_signal_startup();
    zovu_module* front = &cgi_front_module;
    zovu_startup(front);

    fcgi_server server{.listener = fcgi_take_listener()};
    const bool is_cgi = server.listener < 0 && is_started_by_server();
    cgi_was_started_by_server = is_cgi;
    cgi_command_line line{argc, argv};
    line.read_startup_options(front);
    front->executable_location = argv[0];
    const bool is_server = server.listener >= 0 || line.bind_path;
    kiv_reports_closed_configuration = is_server;
    if (!is_server && !is_cgi) front->additional_functions = kiv_dl_functions; // on the command line only
    if (front->startup(front) != SUCCESS) return failure_status;

    int status = failure_status;
    if (is_cgi && kiv_ini_is_cut_off) {
        answer_without_configuration();
    } else if (is_cgi && !may_serve_directly()) {
        refuse_request(print_security_alert);
    } else if (is_cgi && line.is_query && line.has_options()) {
        // The arguments may be the visitor's, and must not count, or the administrator's, and must.
        refuse_request([] { kiv_printf("%s", "The query looks like a command-line option.\n"); });
    } else if (!vorn_guard([&] { status = serve_all(line, server); })) {
        status = 255;
    }
    if (cgi_output_error) {
        std::fprintf(stderr, "The output could not be written: %s\n", std::strerror(cgi_output_error));
        if (!status) status = failure_status;
    }
    zovu_globals.server_context = nullptr;
    kiv_module_shutdown_for_exit();
    zovu_shutdown();
    return status;
}
