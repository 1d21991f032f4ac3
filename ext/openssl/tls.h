// Sockets that can speak TLS. Every TCP stream is one, and calls nothing of the library until TLS is set up on it.
//
// No script code runs inside the library, since a fatal error must not leave through it: the callbacks go by what was
// read from the context beforehand, and note what there is to report afterwards.
#pragma once

#include <openssl/ssl.h>

#include <optional>
#include <string>
#include <vector>

#include "main/streams/socket_stream.h"
#include "openssl_module.h"

// What a crypto method is made of. The bits of SSL 2 and 3 have no effect.
enum kiv_tls_method_bit : int { TLS_METHOD_CLIENT = 1, TLS_METHOD_1_0 = 8, TLS_METHOD_1_1 = 16, TLS_METHOD_1_2 = 32 };

// How often a server lets its client repeat the handshake.
struct kiv_tls_reneg_bucket {
    int64_t limit;
    int64_t window;                 // seconds
    int64_t previous_handshake = 0; // 0: there was none
    double tokens = 0;              // one for each handshake; `limit` of them drain away in a window
    bool should_close = false;
    bool is_unreported = false; // the script has yet to hear that the limit was exceeded
};

struct kiv_tls_sni_entry {
    std::string pattern;
    SSL_CTX* context; // holds the certificate, its chain and its key
};

// A record of which the socket took only a part. The script was told that its bytes were not written.
struct kiv_tls_begun_record {
    std::string bytes; // which the script has yet to write again; empty: there is none
    bool is_sent;      // the record has gone out meanwhile

    bool is_under_way() const { return !bytes.empty() && !is_sent; }
};

// What the set-up makes. It lies in process memory, and the stream gets it only when it is complete.
struct kiv_tls_state {
    SSL_CTX* context = nullptr;
    SSL* handle = nullptr;
    bool is_client = false;
    bool allows_self_signed = false;
    uint64_t verify_depth = 0;
    std::string alpn_list; // a server's, as it is sent
    std::vector<kiv_tls_sni_entry> sni_entries;
    std::optional<kiv_tls_reneg_bucket> reneg;
    kiv_tls_begun_record begun{};
    size_t room = 0;                  // what the socket's buffer still takes for sure
    bool was_refused = false;         // the last write, or a part of it
    bool has_written = false;         // anything that a goodbye would confirm
    std::optional<std::string> terms; // of a persistent stream: kiv_tls_terms() as they were at the set-up

    kiv_tls_state() = default;
    kiv_tls_state(const kiv_tls_state&) = delete;
    ~kiv_tls_state();
};

struct kiv_tls_socket_data {
    kiv_netstream_data plain;
    kiv_tls_state* tls; // null until the set-up; then it stays until the stream is closed
    timeval connect_timeout;
    int method; // with which TLS is switched on as soon as there is a connection
    bool enable_on_connect;
    bool owes_handshake; // that hasn't succeeded yet, and no byte may pass in the clear
    bool is_active;
    bool awaits_goodbye; // TLS was switched off, and the peer may still send some last records
    bool is_for_tls;     // the script has asked for TLS by itself, whether it got it or not
    char* url_name;      // the host that the stream leads to, or null; allocated like the record
};

extern const kiv_stream_ops kiv_tls_socket_ops;

inline kiv_tls_socket_data* kiv_tls_data_of(const kiv_stream* stream) {
    return static_cast<kiv_tls_socket_data*>(stream->abstract);
}

// The options are looked up anew each time, since script code may have given the stream a context meanwhile.
inline kiv_context_options kiv_tls_options_of(kiv_stream* stream) { return {kiv_stream_get_context(stream), "ssl"}; }

// An option as a string, which lasts as long as the scope (ownership.h) and has a NUL behind it.
inline std::optional<std::string_view> kiv_tls_text_option(kiv_stream* stream, const char* name) {
    const vval* option = kiv_tls_options_of(stream).find(name);
    if (!option) return std::nullopt;
    return vorn_view(kiv_openssl::hold_string(option));
}

// tls_socket.cpp

// The transports and the wrappers "https" and "ftps".
void kiv_tls_register();
void kiv_tls_unregister();

// tls_setup.cpp; in a scope

// Builds the state from the method and the stream's options. 0, or -1, mostly after a warning.
int kiv_tls_setup(kiv_stream* stream, int method, kiv_stream* session);

// What the context asks of a client's connection and its peer, as a text to compare. Nothing when an option is an
// object, which may say something else each time. It needs no scope, and never reports.
std::optional<std::string> kiv_tls_terms(kiv_stream_context* context);

// tls_peer.cpp; in a scope

// The name that a client asks for and expects.
std::optional<std::string_view> kiv_tls_peer_name(kiv_stream* stream);

// The library's callback for each certificate of the peer's chain, and what takes its settings from the options.
int kiv_tls_chain_check(int is_verified, X509_STORE_CTX* store);
void kiv_tls_read_chain_options(kiv_stream* stream);

// Whether the peer of a finished handshake is the one that the options ask for. The certificate may be null.
bool kiv_tls_check_peer(kiv_stream* stream, X509* cert);

// Puts the peer's certificate and chain into the stream's context, if that asks for them.
void kiv_tls_capture_peer(kiv_stream* stream, X509* cert);

// The pattern may have one "*" in its first label, which stands for any text without a dot.
bool kiv_tls_host_match(std::string_view name, std::string_view pattern);

// Stores an option for the script to find, and releases the value.
void kiv_tls_store_option(kiv_stream* stream, const char* name, vval* value);

// Explains a refusal that comes from the library's security level.
void kiv_tls_warn_of_weak_certificate(const char* whose);
