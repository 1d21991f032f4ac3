#include "fastcgi_server.h"

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Vorn/runtime/vorn_signal.h"
#include "cgi_front.h"
#include "fastcgi.h"
#include "fastcgi_listener.h"

using std::string_view;

namespace {

fcgi_request* current;

int at_most_int(size_t n) { return static_cast<int>(std::min<size_t>(n, INT_MAX)); }

bool log_to_server(const char* message) {
    if (fcgi_connection_closed(current) || current->ended) return false;
    smart_str line{};
    smart_str_append(&line, message);
    smart_str_append(&line, '\n');
    vorn_string* text = smart_str_extract(&line);
    fcgi_limit_record(current, text->len, 1500); // nginx logs the first 2 KB, and the last message is what counts
    const bool is_sent = fcgi_put_output(current, FCGI_STDERR, text->bytes, at_most_int(text->len)) >= 0;
    vorn_string_release(text);
    return is_sent;
}

constexpr cgi_channel fastcgi_channel = {
    .find = [](string_view name) { return fcgi_param_find(&current->params, name); },
    .put = [](string_view name, const char* value) -> char* {
        if (value) return fcgi_param_store(&current->params, name, value);
        fcgi_param_remove(&current->params, name);
        return nullptr;
    },
    .each = [](auto visit, void* argument) { fcgi_param_each(&current->params, visit, argument); },
    .read_body = [](char* to, size_t n) -> ssize_t {
        const int length = fcgi_read_input(current, to, at_most_int(n));
        zovu_globals.post_cut_off = current->body_cut_off;
        return length;
    },
    .write = [](const char* bytes, size_t n) -> ssize_t {
        if (!kiv_has_request) return static_cast<ssize_t>(n); // nobody listens, but nobody has hung up either
        return fcgi_put_output(current, FCGI_STDOUT, bytes, at_most_int(n));
    },
    .flush = [] { return fcgi_connection_closed(current) || current->ended || fcgi_send_buffer(current); },
    .log = log_to_server,
    .finish = [] { return fcgi_complete_request(current); },
    .stop = fcgi_request_stop,
    .leave =
        [] {
            fcgi_drop_connection(current, true);
            fcgi_leave_listener();
        },
};

// A number from the environment. False: it makes no sense.
bool read_setting(const char* name, int64_t* value) {
    if (const char* text = std::getenv(name)) *value = std::atoll(text);
    if (*value >= 0) return true;
    std::fprintf(stderr, "%s is not valid\n", name);
    return false;
}

// Keeps so many children at work until a signal ends them all. True: this is one of them.
bool supervise(size_t count, int* status) {
    setsid();
    std::signal(SIGCHLD, SIG_DFL);
    sigset_t awaited, before;
    sigemptyset(&awaited);
    for (int signo : {SIGTERM, SIGINT, SIGQUIT, SIGCHLD}) sigaddset(&awaited, signo);
    sigprocmask(SIG_BLOCK, &awaited, &before);
    std::fflush(nullptr); // or each child would do it

    std::vector<pid_t> children;
    bool has_begun = false, lacks_room = false; // for another process in the system
    while (!fcgi_stop_requested()) {
        if (children.size() < count) {
            const pid_t supervisor = getpid(), child = fork();
            if (child == 0) {
                // Without a supervisor nobody would end this process, and it would keep the port.
                prctl(PR_SET_PDEATHSIG, SIGTERM);
                if (getppid() != supervisor) _exit(0);
                sigprocmask(SIG_SETMASK, &before, nullptr);
                return true;
            }
            if (child > 0) {
                children.push_back(child);
                has_begun = true;
                continue;
            }
            if (!std::exchange(lacks_room, true)) std::perror("kiv (pre-forking)");
            if (!has_begun) {
                *status = 1;
                break;
            }
        } else {
            lacks_room = false;
        }
        // While there is no room, the site goes on with the children that are left, and each second another is tried.
        constexpr timespec a_second{1, 0};
        const int signo = sigtimedwait(&awaited, nullptr, lacks_room ? &a_second : nullptr);
        if (signo > 0 && signo != SIGCHLD) break;
        for (pid_t ended; (ended = waitpid(-1, nullptr, WNOHANG)) > 0;) std::erase(children, ended);
    }
    // The children finish what they have in hand, and the programs that scripts run for it go on until then. What pages
    // have left running isn't waited for: in a container it belongs to this process, since that is the first one there.
    for (pid_t child : children) kill(child, SIGTERM);
    while (!children.empty()) {
        const pid_t ended = wait(nullptr); // of any, since a page may be waiting until such a program is gone
        if (ended < 0 && errno != EINTR) break;
        std::erase(children, ended);
    }
    return false;
}

} // namespace

bool fcgi_server::start(const char* bind_path, int* status) {
    *status = -1;
    int64_t backlog = 128, children = 0;
    const char* count = std::getenv("KIV_FCGI_CHILDREN");
    if (!read_setting("KIV_FCGI_MAX_REQUESTS", &max_requests) || !read_setting("KIV_FCGI_CHILDREN", &children) ||
        !read_setting("KIV_FCGI_BACKLOG", &backlog))
        return false;
    for (const char* name : {"FCGI_MAX_CONNS", "FCGI_MAX_REQS"}) fcgi_set_mgmt_value(name, count ? count : "1");

    fcgi_install_signals();
    if (listener < 0) listener = fcgi_open_listener(bind_path, static_cast<int>(backlog));
    if (listener < 0) {
        std::fprintf(stderr, "Couldn't create FastCGI listen socket on port %s\n", bind_path);
        return false;
    }
    *status = 0;
    if (children && !supervise(static_cast<size_t>(children), status)) return false;
    // The C library keeps free memory up to twice the largest block that it got back, so from now on 4 MB. Else each
    // page that is compressed would get its memory from the system, which takes longer than the page itself. mallopt
    // would fix the amount, and slow down pages that need larger blocks, such as those that hash a password.
    void* volatile block = std::malloc(2 << 20);
    std::free(block);
    vorn_signal_init(); // requests begin with the signals as they are now
    request = current = fcgi_request_new(listener);
    cgi_channel_in_use = &fastcgi_channel;
    return true;
}
