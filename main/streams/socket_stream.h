// Streams over sockets. A kind that adds to them, such as TLS, has a record that begins with kiv_netstream_data and
// passes on to these operations what it doesn't do itself.
#pragma once

#include "context_options.h"
#include "transports.h"

// What is known of a download. Other connections may fall silent and go on later.
enum kiv_body_state : char {
    BODY_NONE,
    BODY_COMING,   // a silence beyond the time limit breaks it off
    BODY_COMPLETE, // all that was announced has come, whatever becomes of the connection
};

struct kiv_netstream_data { // in process memory when the stream is persistent
    int socket;             // -1 until the stream is bound or connected
    char is_blocked;
    timeval timeout; // of each read and write; seconds below 0: none
    char timed_out;  // the last wait ran out
    kiv_body_state body;
    size_t own_size;
    size_t owed; // bytes that the peer has announced and not sent yet
};

// Options that only sockets know, beside those of kiv_stream_option.
enum kiv_socket_stream_option : int {
    STREAM_OPTION_OWED_BYTES = 100,    // size_t*: what a download still has to bring; null: all up to the end
    STREAM_OPTION_PEER_HOST = 101,     // string_view*: whom TLS is to expect, in place of the host of the address
    STREAM_OPTION_SUITS_CONTEXT = 102, // kiv_stream_context*: an error if it asks for another TLS connection than this
};

// Tells a socket stream that it is a download, of which so many more bytes are to come: an end or a stall before that
// is a failure. Without a number the download is complete when the connection ends. Other streams ignore it.
inline void kiv_stream_expect_bytes(kiv_stream* stream, std::optional<size_t> count) {
    _kiv_stream_set_option(stream, STREAM_OPTION_OWED_BYTES, 0, count ? &*count : nullptr);
}

// What a read slot returns after it has got so many bytes: they are counted, and the notifier hears of them.
size_t kiv_socket_stream_got(kiv_stream* stream, size_t count);
// What it returns at the end of the connection, after an error and when its time is over, all of which it has noted.
size_t kiv_socket_stream_got_nothing(kiv_stream* stream, bool failed);

extern "C" {

extern const kiv_stream_ops kiv_stream_socket_ops; // TCP
extern const kiv_stream_ops kiv_stream_udp_socket_ops;
extern const kiv_stream_ops kiv_stream_unix_socket_ops;
extern const kiv_stream_ops kiv_stream_udg_socket_ops;
extern const kiv_stream_ops kiv_stream_generic_socket_ops; // over a socket that was connected elsewhere

// The factory of "tcp", "udp", "unix" and "udg".
kiv_stream* kiv_stream_generic_socket_factory(const char* protocol, size_t protocol_length, const char* address,
                                              size_t address_length, const char* persistent_id, int options, int flags,
                                              timeval* timeout, kiv_stream_context* context);

// These are the operations of a socket stream, and answer as kiv_stream_ops demands. A write that fails gives 0 after a
// notice. The socket stays the stream's when it is cast.
size_t kiv_socket_stream_write(kiv_stream* stream, const char* bytes, size_t count);
size_t kiv_socket_stream_read(kiv_stream* stream, char* buffer, size_t count);
int kiv_socket_stream_close(kiv_stream* stream, int close_handle); // frees the whole record
int kiv_socket_stream_flush(kiv_stream* stream);
int kiv_socket_stream_cast(kiv_stream* stream, int cast_as, void** result);
int kiv_socket_stream_stat(kiv_stream* stream, kiv_stream_statbuf* ssb);
int kiv_socket_stream_set_option(kiv_stream* stream, int option, int value, void* pointer);
// The same, and it connects, binds and accepts. Operations other than the four above stand for TCP.
int kiv_socket_stream_xport_set_option(kiv_stream* stream, int option, int value, void* pointer);

// The stream owns the socket, which is closed even when a fatal error keeps the stream from being made.
kiv_stream* _kiv_stream_sock_open_from_socket(int socket, const char* persistent_id);
// A TCP connection; null after a warning.
kiv_stream* _kiv_stream_sock_open_host(const char* host, uint16_t port, int socket_type, timeval* timeout,
                                       const char* persistent_id);
}

// These return the stream's own record, and a view of the options that its context has under "socket".
inline kiv_netstream_data* kiv_netstream_of(const kiv_stream* stream) {
    return static_cast<kiv_netstream_data*>(stream->abstract);
}
inline kiv_context_options kiv_socket_options_of(kiv_stream* stream) {
    return {kiv_stream_get_context(stream), "socket"};
}

// Returns a stream without a socket yet, which the caller closes. Its record has the given size, and what lies behind
// kiv_netstream_data is zero.
kiv_stream* kiv_socket_stream_create(const kiv_stream_ops* ops, size_t record_size, const char* persistent_id);

// Carries out XPORT_OP_ACCEPT and fills in all outputs. The client has the listener's operations, context and settings,
// in a record as kiv_socket_stream_create makes it.
void kiv_socket_stream_accept(kiv_stream* listener, kiv_stream_xport_param* param, size_t record_size);
