// The stream operations of sockets that can speak TLS: the handshake, reading and writing, connecting and accepting.
#include <poll.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_smart_str.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/streams/network_wrappers.h"
#include "main/kiv_network.h"
#include "main/streams/kiv_files.h"
#include "tls.h"

using namespace kiv_openssl;
using std::string_view;

namespace {

// The transports that switch TLS on by themselves. Those without a method take it from the context.
constexpr std::pair<const char*, int> TLS_TRANSPORTS[] = {
    {"ssl", 0},
    {"tls", 0},
    {"tlsv1.0", TLS_METHOD_CLIENT | TLS_METHOD_1_0},
    {"tlsv1.1", TLS_METHOD_CLIENT | TLS_METHOD_1_1},
    {"tlsv1.2", TLS_METHOD_CLIENT | TLS_METHOD_1_2},
};

// How a call of the library has ended. It is taken down at once, before script code can disturb it.
struct tls_outcome {
    int result;
    int error; // one of SSL_ERROR_…
    int system_error;

    bool would_block() const { return error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE; }
};

template <class Call> tls_outcome attempt(SSL* handle, Call call) {
    ERR_clear_error();
    errno = 0;
    const int result = call(handle);
    const int system_error = errno;
    return {result, SSL_get_error(handle, result), system_error};
}

// Here a time limit of 0 is none.
kiv_deadline deadline_of(const timeval& limit) {
    return kiv_deadline{limit.tv_sec || limit.tv_usec ? &limit : nullptr};
}
kiv_deadline at_once() {
    constexpr timeval none{};
    return kiv_deadline{&none};
}

bool is_over(const kiv_deadline& deadline) { return deadline.exists() && !deadline.left(); }

// Whether the socket takes data, or does before the time is over.
bool has_room(const kiv_tls_socket_data* data, const kiv_deadline& deadline) {
    return kiv_network_wait(data->plain.socket, POLLOUT, deadline) > 0;
}

// Waits for what the call has lacked. False when the time is over.
bool wait_to_repeat(const kiv_tls_socket_data* data, const tls_outcome& outcome, const kiv_deadline& deadline) {
    const short events = outcome.error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT;
    return !is_over(deadline) && kiv_network_wait(data->plain.socket, events, deadline) > 0;
}

// Warns about a call that has failed for good, unless the peer has merely hung up.
void kiv_tls_report_error(const tls_outcome& outcome) {
    if (outcome.error == SSL_ERROR_ZERO_RETURN) return;
    const unsigned long first = ERR_peek_error();
    if (outcome.error == SSL_ERROR_SYSCALL && !first) {
        if (outcome.system_error) kiv_warn("SSL: %s", std::strerror(outcome.system_error));
        return;
    }
    if (ERR_GET_LIB(first) == ERR_LIB_SSL && ERR_GET_REASON(first) == SSL_R_NO_SHARED_CIPHER) {
        ERR_clear_error();
        return kiv_warn("SSL_R_NO_SHARED_CIPHER: no suitable shared cipher could be used.  This could be because the "
                        "server is missing an SSL certificate (local_cert context option)");
    }
    smart_str messages{};
    if (first) smart_str_append(&messages, "OpenSSL Error messages:");
    while (const unsigned long code = ERR_get_error()) {
        char text[512];
        ERR_error_string_n(code, text, sizeof text);
        smart_str_append_printf(&messages, "\n%s", text);
    }
    vorn_string* text = smart_str_extract(&messages);
    kiv_warn("SSL operation failed with code %d. %s", outcome.error, text->bytes);
    vorn_string_release(text);
}

// Tells the peer that nothing more will come under TLS, without waiting for its answer.
void say_goodbye(kiv_tls_socket_data* data) {
    data->is_active = false;
    SSL_shutdown(data->tls->handle);
    ERR_clear_error();
}

void describe_session(vval* description, const SSL* handle, bool with_alpn) {
    const int version = SSL_version(handle);
    const SSL_CIPHER* cipher = SSL_get_current_cipher(handle);
    array_init(description);
    add_assoc_string(description, "protocol",
                     version >= TLS1_VERSION && version <= TLS1_2_VERSION ? SSL_get_version(handle) : "UNKNOWN");
    add_assoc_string(description, "cipher_name", SSL_CIPHER_get_name(cipher));
    add_assoc_long(description, "cipher_bits", SSL_CIPHER_get_bits(cipher, nullptr));
    add_assoc_string(description, "cipher_version", SSL_CIPHER_get_version(cipher));
    const unsigned char* protocol;
    unsigned length;
    SSL_get0_alpn_selected(handle, &protocol, &length);
    if (with_alpn && protocol) add_assoc_string(description, "alpn_protocol", text_of(protocol, length));
}

void capture_session(kiv_stream* stream) {
    if (!kiv_tls_options_of(stream).find("capture_session_meta")) return;
    vorn_error(E_DEPRECATED,
               "capture_session_meta is deprecated; its information is now available via stream_get_meta_data()");
    if (!kiv_tls_options_of(stream).is_on("capture_session_meta")) return;
    vval description;
    describe_session(&description, kiv_tls_data_of(stream)->tls->handle, false);
    kiv_tls_store_option(stream, "session_meta", &description);
}

void report_failed_handshake(const SSL* handle, const tls_outcome& outcome) {
    const long error = SSL_get_verify_result(handle);
    const bool is_weak = SSL_get_verify_mode(handle) != SSL_VERIFY_NONE &&
                         (error == X509_V_ERR_EE_KEY_TOO_SMALL || error == X509_V_ERR_CA_KEY_TOO_SMALL ||
                          error == X509_V_ERR_CA_MD_TOO_WEAK);
    kiv_tls_report_error(outcome);
    if (is_weak) kiv_tls_warn_of_weak_certificate("peer's");
}

// 1 when TLS is on, 0 when a stream that doesn't block is to ask again, -1 for failure. It runs in a scope.
int kiv_tls_handshake(kiv_stream* stream) {
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    // The library's handle can't begin again once TLS was switched off.
    if (!data->tls || data->is_active || SSL_get_shutdown(data->tls->handle) & SSL_SENT_SHUTDOWN) return -1;
    // Anyone on the way could have sent those bytes, and they would be read as if they had come under protection.
    if (kiv_stream_buffered(stream)) {
        kiv_warn("SSL: Unread data from before the handshake");
        return -1;
    }
    stream->flags &= ~uint32_t{STREAM_FLAG_INHERITED | STREAM_FLAG_SHARED}; // the others don't know the keys
    SSL* handle = data->tls->handle;
    if (data->tls->is_client && kiv_tls_options_of(stream).is_on("SNI_enabled", true))
        if (const auto name = kiv_tls_peer_name(stream)) SSL_set_tlsext_host_name(handle, name->data());
    kiv_tls_read_chain_options(stream);

    const kiv_deadline deadline = deadline_of(data->tls->is_client ? data->connect_timeout : data->plain.timeout);
    tls_outcome outcome;
    do outcome = attempt(handle, SSL_do_handshake);
    while (outcome.would_block() && data->plain.is_blocked && wait_to_repeat(data, outcome, deadline));
    if (is_over(deadline) || (outcome.would_block() && data->plain.is_blocked)) {
        kiv_warn("SSL: Handshake timed out");
        return -1;
    }
    if (outcome.would_block()) {
        data->owes_handshake = true;
        return 0;
    }

    if (outcome.result != 1) report_failed_handshake(handle, outcome);
    X509* cert = own<X509_free>(SSL_get1_peer_certificate(handle));
    if (cert) kiv_tls_capture_peer(stream, cert);
    if (outcome.result != 1) return -1;
    if (!kiv_tls_check_peer(stream, cert)) {
        say_goodbye(data);
        return -1;
    }
    data->is_active = true;
    data->owes_handshake = false;
    capture_session(stream);
    return 1;
}

// The peer is to hear the whole goodbye before anything in the clear. It gives the same as kiv_tls_handshake.
int switch_off(kiv_stream* stream) {
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (!data->is_active || data->tls->begun.is_under_way()) return -1;
    const bool waits = data->plain.is_blocked;
    if (!has_room(data, waits ? deadline_of(data->plain.timeout) : at_once())) return waits ? -1 : 0;
    say_goodbye(data);
    data->awaits_goodbye = !(SSL_get_shutdown(data->tls->handle) & SSL_RECEIVED_SHUTDOWN);
    stream->eof = false; // the peer may have ended TLS only, too
    return 1;
}

int operate_crypto(kiv_stream* stream, const kiv_stream_xport_crypto_param* param) {
    if (param->operation == XPORT_CRYPTO_OP_SETUP) {
        kiv_tls_data_of(stream)->is_for_tls = true;
        return kiv_tls_setup(stream, param->method, param->session);
    }
    return param->activate ? kiv_tls_handshake(stream) : switch_off(stream);
}

// Switches TLS on for a new connection of one of the TLS transports. False after a warning.
bool secure(kiv_stream* stream, int method) {
    kiv_tls_data_of(stream)->owes_handshake = true;
    if (in_scope([=] { return kiv_tls_setup(stream, method, nullptr) == 0 && kiv_tls_handshake(stream) >= 0; }))
        return true;
    kiv_warn("Failed to enable crypto");
    return false;
}

// A client that was accepted without blocking may be in the middle of its handshake, which then goes on here.
bool has_shaken_hands(kiv_stream* stream) {
    if (!kiv_tls_data_of(stream)->owes_handshake) return true;
    const int result = stream->eof ? -1 : in_scope([=] { return kiv_tls_handshake(stream); });
    stream->eof = result < 0;
    return result > 0;
}

// Lets the script know that the client has renegotiated too often. Its callback may decide to put up with that.
void report_renegotiation(kiv_stream* stream, kiv_tls_reneg_bucket* bucket) {
    const vval* option = kiv_tls_options_of(stream).find("reneg_limit_callback");
    if (!option) return kiv_warn("SSL: client-initiated handshake rate limit exceeded by peer");
    vval callback = hold(option), argument = vorn_resource_value(stream->res), answer{};
    const uint32_t was_guarded = stream->flags & STREAM_FLAG_NO_FCLOSE;
    stream->flags |= STREAM_FLAG_NO_FCLOSE;
    if (_call_user_function_ex(nullptr, &callback, &answer, 1, &argument, false) != SUCCESS)
        vorn_error(E_WARNING, "SSL: failed invoking reneg limit notification callback");
    if (answer.is_true()) bucket->should_close = false;
    vval_release(&answer);
    stream->flags = (stream->flags & ~uint32_t{STREAM_FLAG_NO_FCLOSE}) | was_guarded;
}

// Ends the connection, and gives true, if the client has renegotiated too often.
bool drops_client(kiv_stream* stream) {
    auto& bucket = kiv_tls_data_of(stream)->tls->reneg;
    if (!bucket) return false;
    if (std::exchange(bucket->is_unreported, false)) in_scope([&] { report_renegotiation(stream, &*bucket); });
    if (!bucket->should_close) return false;
    kiv_stream_xport_shutdown(stream, STREAM_SHUT_RDWR);
    stream->eof = true;
    return true;
}

// Repeats the call, which reads or writes, until it is done or has failed, or the stream's time is over. A client that
// was dropped counts as one that has hung up.
template <class Call> tls_outcome kiv_tls_socket_io(kiv_stream* stream, bool waits, Call call) {
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    const kiv_deadline deadline = deadline_of(data->plain.timeout);
    if (waits) data->plain.timed_out = false;
    for (;;) {
        const tls_outcome outcome = call();
        if (outcome.result > 0) stream->flags &= ~uint32_t{STREAM_FLAG_INHERITED}; // no other process can go on here
        if (drops_client(stream)) return {0, SSL_ERROR_ZERO_RETURN, 0};
        if (!outcome.would_block() || !waits) return outcome;
        if (wait_to_repeat(data, outcome, deadline)) continue;
        data->plain.timed_out = true;
        return outcome;
    }
}

// Whether the library has something of a record already. If not, it would take whatever comes next for one.
bool is_within_record(const SSL* handle) {
    return SSL_has_pending(handle) || string_view{SSL_rstate_string(handle)} == "RB";
}

// Once TLS is off here, the peer may still send records, of which its goodbye is the last. It may also leave that out:
// what comes in the clear counts as the end of them, too.
tls_outcome read_record(const kiv_tls_socket_data* data, char* buffer, size_t count) {
    SSL* handle = data->tls->handle;
    if (!data->is_active && !is_within_record(handle)) {
        unsigned char head[3];
        const ssize_t got = recv(data->plain.socket, head, sizeof head, MSG_PEEK | MSG_DONTWAIT);
        if (got < 0 && (errno == EAGAIN || errno == EINTR)) return {-1, SSL_ERROR_WANT_READ, 0};
        if (got < 3 || head[0] < SSL3_RT_CHANGE_CIPHER_SPEC || head[0] > SSL3_RT_APPLICATION_DATA ||
            (head[1] << 8 | head[2]) != SSL_version(handle))
            return {0, SSL_ERROR_ZERO_RETURN, 0};
    }
    const int size = static_cast<int>(std::min<size_t>(count, INT_MAX));
    return attempt(handle, [=](SSL* from) { return SSL_read(from, buffer, size); });
}

size_t kiv_tls_socket_read(kiv_stream* stream, char* buffer, size_t count) {
    if (!has_shaken_hands(stream)) return 0;
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (!data->is_active && !data->awaits_goodbye) return kiv_socket_stream_read(stream, buffer, count);
    const bool waits = data->plain.is_blocked && !(stream->flags & STREAM_FLAG_DONT_WAIT);
    const tls_outcome outcome = kiv_tls_socket_io(stream, waits, [=] { return read_record(data, buffer, count); });
    if (!data->is_active && outcome.error == SSL_ERROR_ZERO_RETURN) {
        data->awaits_goodbye = false;
        return kiv_socket_stream_read(stream, buffer, count);
    }
    if (outcome.result > 0) return kiv_socket_stream_got(stream, outcome.result);
    stream->eof = !outcome.would_block();
    if (stream->eof) kiv_tls_report_error(outcome);
    else if (!waits) return 0;
    return kiv_socket_stream_got_nothing(stream, outcome.error != SSL_ERROR_ZERO_RETURN);
}

// Whether the socket takes a record as a whole. When poll says that there is room, a third of the system's buffer is
// free at least, so it needn't be asked again for each record.
bool has_room_for(const kiv_tls_socket_data* data, size_t count) {
    const size_t needed = 2 * count + 4096; // the system's own records need room, too
    size_t& room = data->tls->room;
    if (room < needed) {
        if (!has_room(data, at_once())) return false;
        int size = 0;
        socklen_t length = sizeof size;
        getsockopt(data->plain.socket, SOL_SOCKET, SO_SNDBUF, &size, &length);
        room = std::max<size_t>(size / 4, needed);
    }
    room -= needed;
    return true;
}

// The library makes a record of the bytes before it asks to be called again, and the record can't be taken back. So
// none is begun before the socket has room, which is nearly always enough for the whole. If it isn't, the script hears
// that its bytes were not written, and has to come with the same ones again, if perhaps in other pieces.
tls_outcome write_record(const kiv_tls_socket_data* data, const char* bytes, size_t count) {
    SSL* handle = data->tls->handle;
    auto write = [=](string_view text) {
        return attempt(handle, [=](SSL* to) { return SSL_write(to, text.data(), static_cast<int>(text.size())); });
    };
    auto& [begun, is_sent] = data->tls->begun;
    if (begun.empty()) {
        const string_view text{bytes, std::min<size_t>(count, SSL3_RT_MAX_PLAIN_LENGTH)};
        if (!has_room_for(data, text.size())) return {-1, SSL_ERROR_WANT_WRITE, 0};
        const tls_outcome outcome = write(text);
        if (outcome.error == SSL_ERROR_WANT_WRITE && !SSL_in_init(handle)) begun = text;
        return outcome;
    }
    count = std::min(count, begun.size());
    if (std::memcmp(bytes, begun.data(), count) != 0) {
        ERR_clear_error();
        ERR_raise(ERR_LIB_SSL, SSL_R_BAD_WRITE_RETRY);
        return {-1, SSL_ERROR_SSL, 0};
    }
    if (!is_sent) {
        const tls_outcome outcome = write(begun);
        if (outcome.result <= 0) return outcome;
        begun.resize(outcome.result);
        count = std::min(count, begun.size());
    }
    begun.erase(0, count);
    is_sent = !begun.empty();
    return {static_cast<int>(count), SSL_ERROR_NONE, 0};
}

size_t kiv_tls_socket_write(kiv_stream* stream, const char* bytes, size_t count) {
    if (!has_shaken_hands(stream)) return 0;
    const kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (!data->is_active) return kiv_socket_stream_write(stream, bytes, count);
    const tls_outcome outcome =
        kiv_tls_socket_io(stream, data->plain.is_blocked, [=] { return write_record(data, bytes, count); });
    data->tls->was_refused = outcome.result <= 0 || !data->tls->begun.bytes.empty();
    if (outcome.result > 0) {
        data->tls->has_written = true;
        kiv_stream_notify_progress(stream, outcome.result);
        return outcome.result;
    }
    if (!outcome.would_block()) kiv_tls_report_error(outcome);
    return 0;
}

// A goodbye would end the connection for the parent of this process, or for the child that serves a client whom the
// parent has only accepted.
bool is_left_to_another(const kiv_stream* stream) {
    return stream->flags & STREAM_FLAG_INHERITED ||
           (stream->flags & STREAM_FLAG_SHARED && !kiv_tls_data_of(stream)->tls->has_written);
}

int kiv_tls_socket_close(kiv_stream* stream, int close_handle) {
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    // Without the goodbye the peer knows that it got only a part of what the script meant to send.
    if (close_handle && data->is_active && !data->tls->was_refused && !is_left_to_another(stream)) say_goodbye(data);
    delete data->tls;
    if (data->url_name) pefree(data->url_name, stream->is_persistent);
    return kiv_socket_stream_close(stream, close_handle);
}

// How many bytes the library has ready to be read.
size_t decrypted(const kiv_tls_socket_data* data) { return data->tls ? SSL_pending(data->tls->handle) : 0; }

int kiv_tls_socket_cast(kiv_stream* stream, int cast_as, void** result) {
    const kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (cast_as != CAST_AS_SELECT_FD && (data->is_active || data->owes_handshake)) return FAILURE;
    // The socket doesn't show what the library has decrypted already, but those who wait look into the read buffer.
    if (result && !kiv_stream_buffered(stream))
        if (const size_t pending = decrypted(data)) {
            stream->flags |= STREAM_FLAG_DONT_WAIT; // a filter may want more than there is
            _kiv_stream_fill_read_buffer(stream, std::min(pending, stream->chunk_size));
            stream->flags &= ~uint32_t{STREAM_FLAG_DONT_WAIT};
        }
    return kiv_socket_stream_cast(stream, cast_as, result);
}

bool is_alive(kiv_stream* stream, int seconds) {
    const kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (data->plain.socket < 0) return false;
    if (data->plain.owed) return true; // as without TLS
    if (decrypted(data)) return true;
    if (data->is_active && stream->eof) return false; // the peer has said goodbye, and may leave the socket open
    timeval wait{seconds, 0};
    if (seconds == -1)
        wait =
            data->plain.timeout.tv_sec == -1 ? timeval{file_globals.default_socket_timeout, 0} : data->connect_timeout;
    if (kiv_network_wait(data->plain.socket, POLLIN | POLLPRI, kiv_deadline{&wait}) <= 0) return true;
    if (!data->is_active)
        return kiv_socket_stream_set_option(stream, STREAM_OPTION_LIVENESS, 0, nullptr) == STREAM_OPTION_OK;
    char byte;
    const tls_outcome outcome = attempt(data->tls->handle, [&](SSL* handle) { return SSL_peek(handle, &byte, 1); });
    ERR_clear_error();
    return outcome.result > 0 || outcome.would_block();
}

// A connection that was kept must not stand in for one with other checks of its peer, or for another client. Where the
// script switches TLS on by itself, it learns that this was done before; but it doesn't learn that this has failed, and
// would go on in the clear. And only who has begun a record or a handshake can end it.
bool suits(const kiv_tls_socket_data* data, kiv_stream_context* context) {
    if (data->owes_handshake || (data->tls && !data->tls->begun.bytes.empty())) return false;
    if (data->is_for_tls && !data->is_active) return false;
    return !data->enable_on_connect ||
           (data->is_active && data->tls->terms && data->tls->terms == kiv_tls_terms(context));
}

void kiv_tls_accept_client(kiv_stream* listener, kiv_stream_xport_param* param) {
    kiv_socket_stream_accept(listener, param, sizeof(kiv_tls_socket_data));
    auto& outputs = param->outputs;
    const kiv_tls_socket_data* data = kiv_tls_data_of(listener);
    if (!outputs.client || !data->enable_on_connect || secure(outputs.client, data->method & ~TLS_METHOD_CLIENT))
        return;
    kiv_stream_close(std::exchange(outputs.client, nullptr));
    outputs.return_code = -1;
}

int operate_transport(kiv_stream* stream, kiv_stream_xport_param* param) {
    if (param->operation == XPORT_OP_ACCEPT) {
        kiv_tls_accept_client(stream, param);
        return STREAM_OPTION_OK;
    }
    const kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (param->operation == XPORT_OP_SEND && (data->is_active || data->owes_handshake)) {
        kiv_warn("cannot send past TLS");
        param->outputs.return_code = -1;
        return STREAM_OPTION_OK;
    }
    const int result = kiv_socket_stream_xport_set_option(stream, STREAM_OPTION_XPORT, 0, param);
    const bool connects = param->operation == XPORT_OP_CONNECT || param->operation == XPORT_OP_CONNECT_ASYNC;
    if (connects && data->enable_on_connect && param->outputs.return_code >= 0 && !secure(stream, data->method))
        param->outputs.return_code = -1;
    return result;
}

// The name is kept without the dots at its end.
void set_url_name(kiv_stream* stream, string_view host) {
    while (host.ends_with('.')) host.remove_suffix(1);
    char* name = host.empty() ? nullptr : pestrndup(host.data(), host.size(), stream->is_persistent);
    if (char* old = std::exchange(kiv_tls_data_of(stream)->url_name, name)) pefree(old, stream->is_persistent);
}

int kiv_tls_socket_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    const kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (!data) return STREAM_OPTION_NOT_IMPLEMENTED;
    switch (option) {
    case STREAM_OPTION_XPORT: return operate_transport(stream, static_cast<kiv_stream_xport_param*>(pointer));
    case STREAM_OPTION_LIVENESS: return is_alive(stream, value) ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
    case STREAM_OPTION_SUITS_CONTEXT:
        return suits(data, static_cast<kiv_stream_context*>(pointer)) ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
    case STREAM_OPTION_PEER_HOST: set_url_name(stream, *static_cast<string_view*>(pointer)); return STREAM_OPTION_OK;
    case STREAM_OPTION_CRYPTO: {
        auto* param = static_cast<kiv_stream_xport_crypto_param*>(pointer);
        param->return_code = in_scope([=] { return operate_crypto(stream, param); });
        return STREAM_OPTION_OK;
    }
    case STREAM_OPTION_META_DATA:
        if (data->is_active) {
            vval description;
            describe_session(&description, data->tls->handle, true);
            vorn_hash_str_update(static_cast<vval*>(pointer)->arr, "crypto", &description);
        }
        break;
    }
    return kiv_socket_stream_set_option(stream, option, value, pointer);
}

int kiv_tls_crypto_method(kiv_stream_context* context) {
    const auto method = kiv_context_options{context, "ssl"}.integer("crypto_method");
    return static_cast<int>(method.value_or(STREAM_CRYPTO_METHOD_TLS_CLIENT)) | TLS_METHOD_CLIENT;
}

kiv_stream* kiv_tls_socket_factory(const char* protocol, size_t protocol_length, const char* address,
                                   size_t address_length, const char* persistent_id, int, int, timeval* timeout,
                                   kiv_stream_context* context) {
    // The stream takes its persistent id before an option's notice can run script code that asks for the same.
    kiv_stream* stream = kiv_socket_stream_create(&kiv_tls_socket_ops, sizeof(kiv_tls_socket_data), persistent_id);
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    data->connect_timeout = *timeout;
    for (auto [name, own_method] : TLS_TRANSPORTS)
        if (name == string_view{protocol, protocol_length})
            data->method = own_method ? own_method : kiv_tls_crypto_method(context);
    data->enable_on_connect = data->method != 0;
    if (kiv_url* url = kiv_url_parse_ex(address, address_length)) {
        if (url->host) set_url_name(stream, vorn_view(url->host));
        kiv_url_free(url);
    }
    return stream;
}

} // namespace

const kiv_stream_ops kiv_tls_socket_ops = {
    .write = kiv_tls_socket_write,
    .read = kiv_tls_socket_read,
    .close = kiv_tls_socket_close,
    .flush = kiv_socket_stream_flush,
    .label = "tcp_socket/ssl",
    .cast = kiv_tls_socket_cast,
    .stat = kiv_socket_stream_stat,
    .set_option = kiv_tls_socket_set_option,
};

void kiv_tls_register() {
    for (auto [name, method] : TLS_TRANSPORTS) kiv_stream_xport_register(name, kiv_tls_socket_factory);
    kiv_stream_xport_register("tcp", kiv_tls_socket_factory);
    kiv_register_url_stream_wrapper("https", &kiv_stream_http_wrapper);
    kiv_register_url_stream_wrapper("ftps", &kiv_stream_ftp_wrapper);
}

void kiv_tls_unregister() {
    kiv_unregister_url_stream_wrapper("https");
    kiv_unregister_url_stream_wrapper("ftps");
    for (auto [name, method] : TLS_TRANSPORTS) kiv_stream_xport_unregister(name);
    kiv_stream_xport_register("tcp", kiv_stream_generic_socket_factory);
}
