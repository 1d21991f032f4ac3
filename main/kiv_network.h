// Sockets and their addresses, for everything that connects or listens.
//
// Whatever a function here puts into an output that the caller has asked for (`error`, `text`, `copy`) is the caller's:
// strings are to be released, and copies of addresses freed with _efree. The caller closes the sockets that it gets.
#pragma once

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include "Vorn/base/vorn_types.h"
#include "Vorn/base/vorn_undo.h"

enum kiv_socket_option : int64_t {
    STREAM_SOCKOP_NONE = 1,
    STREAM_SOCKOP_SO_REUSEPORT = 2,
    STREAM_SOCKOP_SO_BROADCAST = 4,
    STREAM_SOCKOP_IPV6_V6ONLY = 8,
    STREAM_SOCKOP_IPV6_V6ONLY_ENABLED = 16,
    STREAM_SOCKOP_TCP_NODELAY = 32,
};

// The time limit that a script gives in seconds. A negative one is none.
timeval kiv_time_limit(double seconds);

// When a time limit that starts now will be over. One that is null or negative never is.
struct kiv_deadline {
    int64_t end;

    explicit kiv_deadline(const timeval* limit);
    bool exists() const { return end != INT64_MAX; }
    int64_t left() const; // microseconds
};

// Like poll for one descriptor, but a signal doesn't end the wait, unless the caller obeys those that the script
// handles. SIGCHLD isn't among them: servers go on when a child has ended. 0 when the time is over.
int kiv_network_wait(int socket, short events, const kiv_deadline& limit, bool obeys_signals = false);

// Runs what may end the request while no stream owns the socket yet, and closes the socket if it does.
template <class Body> void kiv_guard_socket(int socket, Body body) {
    vorn_undo_if_fatal(body, [=] {
        if (socket >= 0) close(socket);
    });
}

// Texts and addresses that these functions hand out lie in request memory. Where they may be null, nobody asks for
// them. An error text that is already there is released. A time limit of null is none.
extern "C" {

// Resolves the host and returns the number of its addresses, or 0 after a warning. The list ends with null, and the
// caller frees it with kiv_network_freeaddresses.
int kiv_network_getaddresses(const char* host, int socket_type, sockaddr*** addresses, vorn_string** error);
void kiv_network_freeaddresses(sockaddr** addresses);

// Reads "host:port" or "[ipv6]:port" into the caller's address. It returns 0, or -1 on failure.
int kiv_network_parse_network_address_with_port(const char* text, size_t length, sockaddr* address,
                                                socklen_t* address_length);

// These give an address as text and as a copy: the one passed, or that of either end of a socket. The latter return 0,
// or -1 on failure.
void kiv_network_populate_name_from_sockaddr(const sockaddr* address, socklen_t length, vorn_string** text,
                                             sockaddr** copy, socklen_t* copy_length);
int kiv_network_get_peer_name(int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length);
int kiv_network_get_sock_name(int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length);

// The first fills in the address that stands for all interfaces.
void kiv_any_addr(int family, sockaddr_storage* address, uint16_t port);
socklen_t kiv_sockaddr_size(const sockaddr_storage* address); // 0: an unknown family

// These return the system's text for an error: in the buffer, or else as request memory or a string that is the
// caller's.
char* kiv_socket_strerror(int code, char* buffer, size_t size);
vorn_string* kiv_socket_error_str(int code);

// Returns 0, or -1 on failure. An asynchronous call leaves the socket in the mode that doesn't block.
int kiv_network_connect_socket(int socket, const sockaddr* address, socklen_t length, int asynchronous,
                               const timeval* limit, vorn_string** error, int* error_code);

// These three return a socket, or -1 on failure.
int kiv_network_connect_socket_to_host(const char* host, uint16_t port, int socket_type, int asynchronous,
                                       const timeval* limit, vorn_string** error, int* error_code, const char* bind_to,
                                       uint16_t bind_port, int64_t options);
int kiv_network_bind_socket_to_local_addr(const char* host, uint16_t port, int socket_type, int64_t options,
                                          vorn_string** error, int* error_code);
int kiv_network_accept_incoming(int listener, vorn_string** text, sockaddr** copy, socklen_t* copy_length,
                                const timeval* limit, vorn_string** error, int* error_code, int no_delay);

// Switches the socket between waiting and not waiting. It returns 0, or -1 on failure.
int kiv_set_sock_blocking(int socket, int blocks);

// Resolves a name to IPv4 addresses. The record is borrowed until the next call; null means that there is none.
hostent* kiv_network_gethostbyname(const char* name);
}
