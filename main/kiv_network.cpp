#include "kiv_network.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <ctime>

#include "Vorn/base/vorn_operators.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/runtime/vorn_signal.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"
#include "zovu.h"

using std::string_view;

namespace {

void set_error(vorn_string** error, vorn_string* text) {
    if (!error) return vorn_string_release_maybe(text);
    vorn_string_release_maybe(std::exchange(*error, text));
}

int64_t now() { // microseconds
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return time.tv_sec * int64_t{1000000} + time.tv_nsec / 1000;
}

bool set_port(sockaddr* address, uint16_t port) {
    if (address->sa_family == AF_INET) reinterpret_cast<sockaddr_in*>(address)->sin_port = htons(port);
    else if (address->sa_family == AF_INET6) reinterpret_cast<sockaddr_in6*>(address)->sin6_port = htons(port);
    else return false;
    return true;
}

bool has_ipv6() {
    static const bool works = [] {
        int socket = ::socket(AF_INET6, SOCK_DGRAM, 0);
        if (socket >= 0) close(socket);
        return socket >= 0 || errno == EMFILE || errno == ENFILE; // a lack of descriptors doesn't speak against it
    }();
    return works;
}

socklen_t size_of(const sockaddr* address) {
    return kiv_sockaddr_size(reinterpret_cast<const sockaddr_storage*>(address));
}

void report_failed_lookup(const char* reason, int code, vorn_string** error) {
    smart_str text{};
    smart_str_append_printf(&text, "kiv_network_getaddresses: getaddrinfo failed%s%s", reason ? ": " : "",
                            reason ? reason : " (null result pointer)");
    if (!reason && error) smart_str_append_printf(&text, " errno=%d", code);
    vorn_string* message = smart_str_extract(&text);
    set_error(error, vorn_string_copy(message));
    kiv_warn("%s", message->bytes);
    vorn_string_release(message);
}

using name_call = int (*)(int socket, sockaddr* address, socklen_t* length);

int name_of(name_call call, int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length) {
    sockaddr_storage address;
    socklen_t length = sizeof address;
    if (call(socket, reinterpret_cast<sockaddr*>(&address), &length) != 0) return -1;
    kiv_network_populate_name_from_sockaddr(reinterpret_cast<sockaddr*>(&address), length, text, copy, copy_length);
    return 0;
}

void turn_on(int socket, int level, int option) {
    const int on = 1;
    setsockopt(socket, level, option, &on, sizeof on);
}

// Sets the options that sockets have whether they connect or listen.
void set_options(int socket, int64_t options) {
    if (options & STREAM_SOCKOP_SO_BROADCAST) turn_on(socket, SOL_SOCKET, SO_BROADCAST);
    if (options & STREAM_SOCKOP_TCP_NODELAY) turn_on(socket, IPPROTO_TCP, TCP_NODELAY);
}

// Where a connection is to come from. What can't be had is reported, and the connection tried all the same.
void bind_locally(int socket, int family, const char* text, uint16_t port) {
    sockaddr_storage local{};
    auto* address = reinterpret_cast<sockaddr*>(&local);
    void* bytes = family == AF_INET ? static_cast<void*>(&reinterpret_cast<sockaddr_in*>(address)->sin_addr)
                                    : static_cast<void*>(&reinterpret_cast<sockaddr_in6*>(address)->sin6_addr);
    local.ss_family = static_cast<sa_family_t>(family);
    set_port(address, port);
    const bool is_any = string_view{text} == "0"; // as in "0:7000", which chooses only the port
    if (!is_any && inet_pton(family, text, bytes) != 1) kiv_warn("Invalid IP Address: %s", text);
    else if (bind(socket, address, size_of(address)) != 0)
        kiv_warn("failed to bind to '%s:%d', system said: %s", text, port, std::strerror(errno));
}

} // namespace

timeval kiv_time_limit(double seconds) {
    if (seconds < 0) return {-1, 0};
    const int64_t microseconds = seconds < 9e12 ? vorn_dval_to_lval(seconds * 1e6) : INT64_MAX;
    return {microseconds / 1000000, microseconds % 1000000};
}

kiv_deadline::kiv_deadline(const timeval* limit) {
    int64_t length;
    if (!limit || __builtin_mul_overflow(limit->tv_sec, int64_t{1000000}, &length) ||
        __builtin_add_overflow(length, limit->tv_usec, &length) || length < 0 ||
        __builtin_add_overflow(length, now(), &end))
        end = INT64_MAX;
}

int64_t kiv_deadline::left() const { return std::max<int64_t>(end - now(), 0); }

int kiv_network_wait(int socket, short events, const kiv_deadline& limit, bool obeys_signals) {
    pollfd awaited{socket, events, 0};
    const uint32_t orders_before = vorn_script_orders;
    for (;;) {
        const int64_t milliseconds = limit.exists() ? std::min<int64_t>((limit.left() + 999) / 1000, INT_MAX) : -1;
        const int ready = poll(&awaited, 1, static_cast<int>(milliseconds));
        if (ready >= 0 || errno != EINTR || (obeys_signals && vorn_script_orders != orders_before)) return ready;
    }
}

extern "C" {

int kiv_network_getaddresses(const char* host, int socket_type, sockaddr*** addresses, vorn_string** error) {
    if (!host) return 0;
    addrinfo hints{}, *found = nullptr;
    hints.ai_family = has_ipv6() ? AF_UNSPEC : AF_INET;
    hints.ai_socktype = socket_type;
    if (int code = getaddrinfo(host, nullptr, &hints, &found)) {
        report_failed_lookup(gai_strerror(code), 0, error);
        return 0;
    }
    if (!found) {
        report_failed_lookup(nullptr, errno, error);
        return 0;
    }
    int count = 0;
    for (const addrinfo* each = found; each; each = each->ai_next) ++count;
    auto copy_addresses = [=] {
        sockaddr** to = *addresses = emalloc_array<sockaddr*>(static_cast<size_t>(count) + 1);
        for (const addrinfo* each = found; each; each = each->ai_next)
            *to++ = reinterpret_cast<sockaddr*>(
                _estrndup(reinterpret_cast<const char*>(each->ai_addr), static_cast<size_t>(each->ai_addrlen)));
        *to = nullptr;
    };
    vorn_undo_if_fatal(copy_addresses, [=] { freeaddrinfo(found); });
    freeaddrinfo(found);
    return count;
}

void kiv_network_freeaddresses(sockaddr** addresses) {
    if (!addresses) return;
    for (sockaddr** each = addresses; *each; ++each) _efree(*each);
    _efree(addresses);
}

int kiv_network_parse_network_address_with_port(const char* text, size_t length, sockaddr* address,
                                                socklen_t* address_length) {
    std::memset(address, 0, sizeof(sockaddr_in6));
    string_view given{text, length};
    const bool has_brackets = given.starts_with('[');
    const size_t end = has_brackets ? given.find("]:") : given.find(':');
    if (end == given.npos) return -1;
    char* host = _estrndup(text + has_brackets, end - has_brackets);
    const auto port = static_cast<uint16_t>(std::atoi(text + end + 1 + has_brackets));

    auto* ipv4 = reinterpret_cast<sockaddr_in*>(address);
    auto* ipv6 = reinterpret_cast<sockaddr_in6*>(address);
    if (inet_pton(AF_INET6, host, &ipv6->sin6_addr) == 1) {
        address->sa_family = AF_INET6;
    } else if (inet_aton(host, &ipv4->sin_addr)) {
        address->sa_family = AF_INET;
    } else {
        sockaddr** addresses;
        vorn_string* error = nullptr;
        if (kiv_network_getaddresses(host, SOCK_DGRAM, &addresses, &error) == 0) {
            if (error) {
                kiv_warn("Failed to resolve `%s': %s", host, error->bytes);
                vorn_string_release(error);
            }
        } else {
            const int family = addresses[0]->sa_family;
            if (family == AF_INET || family == AF_INET6) std::memcpy(address, addresses[0], size_of(addresses[0]));
            kiv_network_freeaddresses(addresses);
        }
    }
    _efree(host);
    *address_length = size_of(address);
    return set_port(address, port) ? 0 : -1;
}

void kiv_network_populate_name_from_sockaddr(const sockaddr* address, socklen_t length, vorn_string** text,
                                             sockaddr** copy, socklen_t* copy_length) {
    if (copy) {
        *copy = reinterpret_cast<sockaddr*>(_estrndup(reinterpret_cast<const char*>(address), length));
        *copy_length = length;
    }
    if (!text) return;
    char name[INET6_ADDRSTRLEN + 8], ip[INET6_ADDRSTRLEN];
    if (address->sa_family == AF_INET) {
        const auto* ipv4 = reinterpret_cast<const sockaddr_in*>(address);
        inet_ntop(AF_INET, &ipv4->sin_addr, ip, sizeof ip);
        std::snprintf(name, sizeof name, "%s:%d", ip, ntohs(ipv4->sin_port));
        *text = vorn_string_init(string_view{name});
    } else if (address->sa_family == AF_INET6) {
        const auto* ipv6 = reinterpret_cast<const sockaddr_in6*>(address);
        inet_ntop(AF_INET6, &ipv6->sin6_addr, ip, sizeof ip);
        std::snprintf(name, sizeof name, "[%s]:%d", ip, ntohs(ipv6->sin6_port));
        *text = vorn_string_init(string_view{name});
    } else if (address->sa_family == AF_UNIX) {
        // A name that begins with NUL isn't in the file system, and all of its bytes count.
        const auto* local = reinterpret_cast<const sockaddr_un*>(address);
        const size_t room = length - std::min<size_t>(length, offsetof(sockaddr_un, sun_path));
        const bool is_path = room && local->sun_path[0];
        *text = vorn_string_init(local->sun_path, is_path ? strnlen(local->sun_path, room) : room);
    }
}

int kiv_network_get_peer_name(int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length) {
    return name_of(getpeername, socket, text, copy, copy_length);
}
int kiv_network_get_sock_name(int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length) {
    return name_of(getsockname, socket, text, copy, copy_length);
}

void kiv_any_addr(int family, sockaddr_storage* address, uint16_t port) {
    *address = {};
    address->ss_family = static_cast<sa_family_t>(family); // the wildcards are zero
    if (!set_port(reinterpret_cast<sockaddr*>(address), port)) address->ss_family = 0;
}

socklen_t kiv_sockaddr_size(const sockaddr_storage* address) {
    switch (address->ss_family) {
    case AF_INET: return sizeof(sockaddr_in);
    case AF_INET6: return sizeof(sockaddr_in6);
    case AF_UNIX: return sizeof(sockaddr_un);
    default: return 0;
    }
}

char* kiv_socket_strerror(int code, char* buffer, size_t size) {
    const char* text = std::strerror(code);
    if (!buffer) return _estrdup(text);
    if (size) buffer[string_view{text}.copy(buffer, size - 1)] = 0;
    return buffer;
}

vorn_string* kiv_socket_error_str(int code) { return vorn_string_init(string_view{std::strerror(code)}); }

int kiv_network_connect_socket(int socket, const sockaddr* address, socklen_t length, int asynchronous,
                               const timeval* limit, vorn_string** error, int* error_code) {
    const kiv_deadline until{limit};
    const int flags = fcntl(socket, F_GETFL);
    fcntl(socket, F_SETFL, flags | O_NONBLOCK);
    int code = connect(socket, address, length) == 0 ? 0 : errno;
    if (code == EINPROGRESS) {
        if (asynchronous) {
            if (error_code) *error_code = code;
            return 0;
        }
        const int ready = kiv_network_wait(socket, POLLIN | POLLOUT, until);
        socklen_t size = sizeof code;
        if (ready == 0) code = ETIMEDOUT;
        else if (ready < 0 || getsockopt(socket, SOL_SOCKET, SO_ERROR, &code, &size) != 0) code = errno;
    }
    if (!asynchronous) fcntl(socket, F_SETFL, flags);
    if (error_code) *error_code = code;
    if (code == 0) return 0;
    if (error) set_error(error, kiv_socket_error_str(code));
    return -1;
}

int kiv_network_connect_socket_to_host(const char* host, uint16_t port, int socket_type, int asynchronous,
                                       const timeval* limit, vorn_string** error, int* error_code, const char* bind_to,
                                       uint16_t bind_port, int64_t options) {
    sockaddr** addresses;
    if (kiv_network_getaddresses(host, socket_type, &addresses, error) == 0) return -1;
    const kiv_deadline until{limit};
    const bool binds_ipv6 = bind_to && std::strchr(bind_to, ':');
    int connected = -1;
    for (sockaddr** each = addresses; *each && connected < 0; ++each) {
        const int family = (*each)->sa_family;
        if (!set_port(*each, port) || (family == AF_INET6 && bind_to && !binds_ipv6)) continue;
        const int socket = ::socket(family, socket_type | SOCK_CLOEXEC, 0);
        if (socket < 0) continue;
        if (bind_to && binds_ipv6 == (family == AF_INET6))
            kiv_guard_socket(socket, [=] { bind_locally(socket, family, bind_to, bind_port); });
        set_error(error, nullptr);
        set_options(socket, options);
        const int64_t left = until.left();
        const timeval rest{left / 1000000, left % 1000000};
        int code = 0;
        const int result = kiv_network_connect_socket(socket, *each, size_of(*each), asynchronous,
                                                      until.exists() ? &rest : nullptr, nullptr, &code);
        if (error_code) *error_code = code;
        if (result == 0) {
            connected = socket;
        } else {
            close(socket);
            if (error) set_error(error, kiv_socket_error_str(code));
            if (until.exists() && until.left() == 0) break;
        }
    }
    kiv_network_freeaddresses(addresses);
    return connected;
}

int kiv_network_bind_socket_to_local_addr(const char* host, uint16_t port, int socket_type, int64_t options,
                                          vorn_string** error, int* error_code) {
    sockaddr** addresses;
    if (kiv_network_getaddresses(host, socket_type, &addresses, error) == 0) return -1;
    int bound = -1, code = 0;
    for (sockaddr** each = addresses; *each && bound < 0; ++each) {
        if (!set_port(*each, port)) continue;
        const int socket = ::socket((*each)->sa_family, socket_type | SOCK_CLOEXEC, 0);
        if (socket < 0) continue;
        turn_on(socket, SOL_SOCKET, SO_REUSEADDR);
        if (options & STREAM_SOCKOP_IPV6_V6ONLY) {
            const int only = (options & STREAM_SOCKOP_IPV6_V6ONLY_ENABLED) != 0;
            setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &only, sizeof only);
        }
        if (options & STREAM_SOCKOP_SO_REUSEPORT) turn_on(socket, SOL_SOCKET, SO_REUSEPORT);
        set_options(socket, options);
        if (bind(socket, *each, size_of(*each)) == 0) {
            bound = socket;
        } else {
            code = errno;
            close(socket);
        }
    }
    kiv_network_freeaddresses(addresses);
    if (bound >= 0) return bound;
    if (error_code) *error_code = code;
    if (error) set_error(error, kiv_socket_error_str(code));
    return -1;
}

int kiv_network_accept_incoming(int listener, vorn_string** text, sockaddr** copy, socklen_t* copy_length,
                                const timeval* limit, vorn_string** error, int* error_code, int no_delay) {
    int client = -1, code = 0;
    const int ready = kiv_network_wait(listener, POLLIN, kiv_deadline{limit}, true);
    sockaddr_storage peer;
    auto* address = reinterpret_cast<sockaddr*>(&peer);
    socklen_t length = sizeof peer;
    if (ready == 0) code = ETIMEDOUT;
    else if (ready < 0 || (client = accept4(listener, address, &length, SOCK_CLOEXEC)) < 0) code = errno;
    if (client >= 0 && no_delay) turn_on(client, IPPROTO_TCP, TCP_NODELAY);
    if (error_code) *error_code = code;
    kiv_guard_socket(client, [=] {
        if (client >= 0) kiv_network_populate_name_from_sockaddr(address, length, text, copy, copy_length);
        if (error) set_error(error, kiv_socket_error_str(code));
    });
    return client;
}

int kiv_set_sock_blocking(int socket, int blocks) {
    const int flags = fcntl(socket, F_GETFL);
    if (flags < 0) return -1;
    return fcntl(socket, F_SETFL, blocks ? flags & ~O_NONBLOCK : flags | O_NONBLOCK) < 0 ? -1 : 0;
}

hostent* kiv_network_gethostbyname(const char* name) {
    kiv_file_globals& globals = file_globals;
    std::free(globals.tmp_host_buf);
    hostent* found = nullptr;
    int code, error;
    globals.tmp_host_buf_len = 512;
    globals.tmp_host_buf = nullptr;
    do {
        globals.tmp_host_buf_len *= 2;
        globals.tmp_host_buf = static_cast<char*>(__vorn_realloc(globals.tmp_host_buf, globals.tmp_host_buf_len));
        code = gethostbyname_r(name, &globals.tmp_host_info, globals.tmp_host_buf, globals.tmp_host_buf_len, &found,
                               &error);
    } while (code == ERANGE);
    return code == 0 ? found : nullptr;
}
}
