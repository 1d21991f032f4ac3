#include "fastcgi_listener.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "Vorn/runtime/vorn_signal.h"
#include "main/kiv_network.h"

using std::string_view;

namespace {

union socket_address {
    sockaddr_un local; // the largest comes first, since {} clears only that for some compilers
    sockaddr_in6 ipv6;
    sockaddr_in ipv4;
    sockaddr any;
};

volatile sig_atomic_t stop_requested;

using ip_address = std::string; // its bytes, 4 or 16

bool has_allow_list;
std::vector<ip_address> allow_list;

template <class T> ip_address bytes_of(const T& address) {
    return {reinterpret_cast<const char*>(&address), sizeof address};
}

// What comes over IPv6 from an IPv4 address counts as that.
ip_address address_of(const socket_address& peer) {
    if (peer.any.sa_family == AF_INET) return bytes_of(peer.ipv4.sin_addr);
    ip_address address = bytes_of(peer.ipv6.sin6_addr);
    return IN6_IS_ADDR_V4MAPPED(&peer.ipv6.sin6_addr) ? address.substr(12) : address;
}

bool is_allowed(const socket_address& peer) {
    const bool has_ip_address = peer.any.sa_family == AF_INET || peer.any.sa_family == AF_INET6;
    return !has_allow_list || !has_ip_address ||
           std::find(allow_list.begin(), allow_list.end(), address_of(peer)) != allow_list.end();
}

void report_disallowed(const socket_address& peer) {
    char text[INET6_ADDRSTRLEN];
    const void* bytes = peer.any.sa_family == AF_INET ? static_cast<const void*>(&peer.ipv4.sin_addr)
                                                      : static_cast<const void*>(&peer.ipv6.sin6_addr);
    std::fprintf(stderr, "Connection disallowed: IP address '%s' has been dropped.",
                 inet_ntop(peer.any.sa_family, bytes, text, sizeof text));
}

bool resolve(const std::string& host, in_addr* address) {
    if (host.empty() || host[0] == '*') {
        address->s_addr = htonl(INADDR_ANY);
        return true;
    }
    if (inet_pton(AF_INET, host.c_str(), address) == 1) return true;
    const hostent* found = host.size() > 255 ? nullptr : kiv_network_gethostbyname(host.c_str());
    if (!found || found->h_addrtype != AF_INET || !found->h_addr_list[0]) {
        std::fprintf(stderr, "Cannot resolve host name '%s'!\n", host.c_str());
        return false;
    }
    if (found->h_addr_list[1]) {
        std::fprintf(stderr, "Host '%s' has multiple addresses. You must choose one explicitly!\n", host.c_str());
        return false;
    }
    std::memcpy(address, found->h_addr_list[0], sizeof *address);
    return true;
}

// Returns the address's length, or 0 after a message.
socklen_t read_address(string_view text, socket_address* address) {
    const size_t colon = text.find(':');
    const bool is_number = text.find_first_not_of("0123456789") == text.npos;
    const auto port =
        colon != text.npos || is_number ? static_cast<uint16_t>(std::atoi(text.data() + colon + 1)) : uint16_t{0};
    if (port) {
        address->ipv4.sin_family = AF_INET;
        address->ipv4.sin_port = htons(port);
        std::string host{colon == text.npos ? string_view{} : text.substr(0, colon)};
        return resolve(host, &address->ipv4.sin_addr) ? sizeof address->ipv4 : 0;
    }
    if (text.size() >= sizeof address->local.sun_path) {
        std::fprintf(stderr, "Listening socket's path name is too long.\n");
        return 0;
    }
    address->local.sun_family = AF_UNIX;
    text.copy(address->local.sun_path, text.size());
    return static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + text.size() + 1);
}

// Removes a socket that an earlier process left. Another kind of file isn't ours to remove.
void remove_old_socket(const char* path) {
    struct stat st;
    if (lstat(path, &st) == 0 && S_ISSOCK(st.st_mode)) unlink(path);
}

// A signal may come between the last look at the flag and the call that waits. So the handler puts something in the
// listener's place that nobody can wait for.
int awaited_listener = -1, nothing_to_accept = -1;

void fcgi_stop_signal(int) {
    const int before = errno;
    stop_requested = 1;
    if (awaited_listener >= 0) dup3(nothing_to_accept, awaited_listener, O_CLOEXEC);
    errno = before;
}

} // namespace

int fcgi_take_listener() {
    sockaddr_storage peer;
    socklen_t length = sizeof peer;
    if (getpeername(STDIN_FILENO, reinterpret_cast<sockaddr*>(&peer), &length) == 0 || errno != ENOTCONN) return -1;
    const int listener = fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
    if (listener < 0 || nothing < 0) return STDIN_FILENO;
    dup2(nothing, STDIN_FILENO);
    close(nothing);
    return listener;
}

int fcgi_open_listener(const char* text, int backlog) {
    socket_address address{};
    const socklen_t length = read_address(text, &address);
    if (!length) return -1;
    const bool is_local = address.any.sa_family == AF_UNIX;
    if (is_local) remove_old_socket(text);
    const int listener = socket(address.any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    if (listener < 0 || setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
        bind(listener, &address.any, length) != 0 || listen(listener, backlog) != 0) {
        std::fprintf(stderr, "Cannot bind/listen socket - [%d] %s.\n", errno, std::strerror(errno));
        if (listener >= 0) close(listener);
        return -1;
    }
    if (is_local) chmod(text, 0777); // the web server runs as another user
    else if (const char* allowed = std::getenv("FCGI_WEB_SERVER_ADDRS")) fcgi_allow_from_text(allowed);
    return listener;
}

void fcgi_install_signals() {
    nothing_to_accept = open("/dev/null", O_RDONLY | O_CLOEXEC);
    struct sigaction action {};
    action.sa_handler = fcgi_stop_signal;
    action.sa_flags = SA_RESTART; // a page that waits for a lock goes on waiting
    for (int signo : {SIGUSR1, SIGTERM}) sigaction(signo, &action, nullptr);
}

bool fcgi_stop_requested() { return stop_requested; }
void fcgi_request_stop() { stop_requested = 1; }

void fcgi_leave_listener() {
    fcgi_stop_signal(0);
    for (vorn_signal_entry& entry : signal_globals.handlers)
        if (entry.handler == reinterpret_cast<void*>(fcgi_stop_signal))
            entry.handler = reinterpret_cast<void*>(SIG_DFL);
}

void fcgi_allow_from_text(const char* addresses) {
    has_allow_list = true;
    allow_list.clear();
    for (string_view rest = addresses; !rest.empty();) {
        const size_t comma = std::min(rest.find(','), rest.size());
        const std::string item{rest.substr(0, comma)};
        rest.remove_prefix(std::min(comma + 1, rest.size()));
        socket_address address{};
        if (inet_pton(AF_INET, item.c_str(), &address.ipv4.sin_addr) == 1) address.any.sa_family = AF_INET;
        else if (inet_pton(AF_INET6, item.c_str(), &address.ipv6.sin6_addr) == 1) address.any.sa_family = AF_INET6;
        if (address.any.sa_family) allow_list.push_back(address_of(address));
        else std::fprintf(stderr, "Wrong IP address '%s' in listen.allowed_clients", item.c_str());
    }
    if (allow_list.empty()) std::fprintf(stderr, "There are no allowed addresses");
}

int fcgi_accept(int listener) {
    awaited_listener = listener;
    while (!stop_requested) {
        socket_address peer{};
        socklen_t length = sizeof peer;
        const int connection = accept4(listener, &peer.any, &length, SOCK_CLOEXEC);
        if (connection >= 0) {
            if (is_allowed(peer)) return connection;
            report_disallowed(peer);
            close(connection);
        } else if (errno != EINTR && errno != ECONNABORTED) {
            break;
        }
    }
    return -1;
}

bool fcgi_wait_for_input(int connection) {
    sigset_t stopping, before;
    sigemptyset(&stopping);
    for (int signo : {SIGUSR1, SIGTERM}) sigaddset(&stopping, signo);
    sigprocmask(SIG_BLOCK, &stopping, &before); // between the look at the flag and the wait
    pollfd input{connection, POLLIN, 0};
    bool has_input = false;
    while (!stop_requested && !has_input) has_input = ppoll(&input, 1, nullptr, &before) > 0;
    sigprocmask(SIG_SETMASK, &before, nullptr);
    return has_input;
}
