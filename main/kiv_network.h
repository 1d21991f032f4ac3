// Sockets and their addresses, for everything that connects or listens.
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

// Like poll for one descriptor, but a signal doesn't end the wait. 0 when the time is over.
int kiv_network_wait(int socket, short events, const kiv_deadline& limit);

// Runs what may end the request while no stream owns the socket yet, and closes the socket if it does.
template <class Body> void kiv_guard_socket(int socket, Body body) {
    vorn_undo_if_fatal(body, [=] {
        if (socket >= 0) close(socket);
    });
}

// Texts and addresses that these functions hand out lie in request memory. Where they may be null, nobody asks for
// them. An error text that is already there is released. A time limit of null is none.
extern "C" {

// How many there are; a list of them that ends with null. 0 after a warning.
int kiv_network_getaddresses(const char* host, int socket_type, sockaddr*** addresses, vorn_string** error);
void kiv_network_freeaddresses(sockaddr** addresses);

// "host:port", "[ipv6]:port" → 0, or -1
int kiv_network_parse_network_address_with_port(const char* text, size_t length, sockaddr* address,
                                                socklen_t* address_length);
void kiv_network_populate_name_from_sockaddr(const sockaddr* address, socklen_t length, vorn_string** text,
                                             sockaddr** copy, socklen_t* copy_length);
int kiv_network_get_peer_name(int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length);
int kiv_network_get_sock_name(int socket, vorn_string** text, sockaddr** copy, socklen_t* copy_length);
void kiv_any_addr(int family, sockaddr_storage* address, uint16_t port);
socklen_t kiv_sockaddr_size(const sockaddr_storage* address); // 0: an unknown family

char* kiv_socket_strerror(int code, char* buffer, size_t size); // without a buffer: a copy
vorn_string* kiv_socket_error_str(int code);

// 0, or -1. One that doesn't wait leaves the socket in the mode that doesn't block.
int kiv_network_connect_socket(int socket, const sockaddr* address, socklen_t length, int asynchronous,
                               const timeval* limit, vorn_string** error, int* error_code);
// These three give a socket, or -1.
int kiv_network_connect_socket_to_host(const char* host, uint16_t port, int socket_type, int asynchronous,
                                       const timeval* limit, vorn_string** error, int* error_code, const char* bind_to,
                                       uint16_t bind_port, int64_t options);
int kiv_network_bind_socket_to_local_addr(const char* host, uint16_t port, int socket_type, int64_t options,
                                          vorn_string** error, int* error_code);
int kiv_network_accept_incoming(int listener, vorn_string** text, sockaddr** copy, socklen_t* copy_length,
                                const timeval* limit, vorn_string** error, int* error_code, int no_delay);

int kiv_set_sock_blocking(int socket, int blocks); // 0, or -1

hostent* kiv_network_gethostbyname(const char* name); // valid until the next call
}
