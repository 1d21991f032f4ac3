// Transports make the streams of network endpoints. What is asked of such a stream travels to its kind as an option
// with one of the two records below.
#pragma once

#include <sys/socket.h>
#include <sys/time.h>

#include "kiv_streams.h"

// Makes a stream that is neither bound nor connected yet. The time limit is never null.
using kiv_stream_transport_factory = kiv_stream* (*)(const char* protocol, size_t protocol_length, const char* address,
                                                     size_t address_length, const char* persistent_id, int options,
                                                     int flags, timeval* timeout, kiv_stream_context* context);

enum kiv_stream_xport_flag : int {
    XPORT_FLAG_SERVER = 1, // without it the stream is a client
    XPORT_FLAG_CONNECT = 2,
    XPORT_FLAG_BIND = 4,
    XPORT_FLAG_LISTEN = 8,
    XPORT_FLAG_ASYNC = 16,
};

enum kiv_stream_xport_operation : int {
    XPORT_OP_BIND = 0,
    XPORT_OP_CONNECT = 1,
    XPORT_OP_LISTEN = 2,
    XPORT_OP_ACCEPT = 3,
    XPORT_OP_CONNECT_ASYNC = 4,
    XPORT_OP_GET_NAME = 5,
    XPORT_OP_GET_PEER_NAME = 6,
    XPORT_OP_RECV = 7,
    XPORT_OP_SEND = 8,
    XPORT_OP_SHUTDOWN = 9,
};

enum kiv_stream_shutdown : int { STREAM_SHUT_RD = 0, STREAM_SHUT_WR = 1, STREAM_SHUT_RDWR = 2 };
enum kiv_stream_message_flag : int { STREAM_OOB = 1, STREAM_PEEK = 2 };

// What goes with STREAM_OPTION_XPORT. The outputs lie in request memory and belong to whoever asked.
struct kiv_stream_xport_param {
    int operation;
    uint8_t want_address : 1;
    uint8_t want_text_address : 1;
    uint8_t want_error_text : 1;
    uint8_t how : 2; // kiv_stream_shutdown
    struct {
        const char* name; // "host:port", "[ipv6]:port" or a path; a NUL follows it
        size_t name_length;
        timeval* timeout;  // null: none
        sockaddr* address; // where a message is sent
        char* buffer;
        size_t buffer_length;
        socklen_t address_length;
        int backlog;
        int flags; // kiv_stream_message_flag
    } inputs;
    struct {
        kiv_stream* client;
        sockaddr* address;
        socklen_t address_length;
        vorn_string* text_address;
        vorn_string* error_text;
        int return_code; // bytes of a message; else 0 or -1, and 1 for a connection that is under way
        int error_code;  // the system's
    } outputs;
};

enum kiv_stream_crypto_operation : int { XPORT_CRYPTO_OP_SETUP = 0, XPORT_CRYPTO_OP_ENABLE = 1 };
inline constexpr int STREAM_CRYPTO_METHOD_TLS_CLIENT = 57;

// What goes with STREAM_OPTION_CRYPTO.
struct kiv_stream_xport_crypto_param {
    kiv_stream* session; // the stream whose TLS session is to be taken up, or null
    int activate;
    int method;
    int return_code; // the answer: below 0 for failure; enabling gives 1 when done and 0 when it is to be asked again
    int operation;
};

// Outputs that are null aren't wanted; the others belong to the caller. Unless a line says otherwise, the result is the
// record's return code, or STREAM_OPTION_NOT_IMPLEMENTED from a stream that no transport made.
extern "C" {

// These change the process's table of transports, which the last returns borrowed. Registering replaces a transport of
// the same name and always succeeds; removing an unknown one returns FAILURE.
int kiv_stream_xport_register(const char* protocol, kiv_stream_transport_factory factory);
int kiv_stream_xport_unregister(const char* protocol);
vorn_array* kiv_stream_xport_get_hash();

// Opens a stream to or at "protocol://rest", or a TCP address; the caller closes it. On failure it returns null, and
// puts the reason into the error text or, without one, into a warning.
kiv_stream* _kiv_stream_xport_create(const char* address, size_t length, int options, int flags,
                                     const char* persistent_id, timeval* timeout, kiv_stream_context* context,
                                     vorn_string** error_text, int* error_code);

// These do for a stream what the system's calls of the same names do for a socket. The caller closes an accepted
// client.
int kiv_stream_xport_bind(kiv_stream* stream, const char* name, size_t length, vorn_string** error_text);
int kiv_stream_xport_connect(kiv_stream* stream, const char* name, size_t length, int asynchronous, timeval* timeout,
                             vorn_string** error_text, int* error_code);
int kiv_stream_xport_listen(kiv_stream* stream, int backlog, vorn_string** error_text);
int kiv_stream_xport_accept(kiv_stream* stream, kiv_stream** client, vorn_string** text_address, sockaddr** address,
                            socklen_t* address_length, timeval* timeout, vorn_string** error_text);
int kiv_stream_xport_get_name(kiv_stream* stream, int of_peer, vorn_string** text_address, sockaddr** address,
                              socklen_t* address_length);

// These three give -1 for every failure. Messages pass by the stream's buffer and filters.
int kiv_stream_xport_recvfrom(kiv_stream* stream, char* buffer, size_t length, int flags, sockaddr** address,
                              socklen_t* address_length, vorn_string** text_address);
int kiv_stream_xport_sendto(kiv_stream* stream, const char* bytes, size_t length, int flags, sockaddr* address,
                            socklen_t address_length);
int kiv_stream_xport_shutdown(kiv_stream* stream, int how);

// A stream that can't do this gives a warning and a result below 0.
int kiv_stream_xport_crypto_setup(kiv_stream* stream, int method, kiv_stream* session);
int kiv_stream_xport_crypto_enable(kiv_stream* stream, int activate);
}

// The host calls these as the process starts and ends.
void kiv_stream_transports_startup();
void kiv_stream_transports_shutdown();
