#include "transports.h"

#include <climits>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "socket_stream.h"
#include "stream_calls.h"

using std::string_view;

namespace {

constexpr int DEFAULT_BACKLOG = 32;

vorn_array transports;

// Where the caller of an operation wants its outputs.
struct wanted_outputs {
    vorn_string** text_address;
    sockaddr** address;
    socklen_t* address_length;
    vorn_string** error_text;
};

int ask(kiv_stream* stream, kiv_stream_xport_param* param, wanted_outputs wanted = {}) {
    param->want_address |= wanted.address != nullptr;
    param->want_text_address = wanted.text_address != nullptr;
    param->want_error_text = wanted.error_text != nullptr;
    const int result = _kiv_stream_set_option(stream, STREAM_OPTION_XPORT, 0, param);
    if (result != STREAM_OPTION_OK) return result;
    if (wanted.text_address) *wanted.text_address = param->outputs.text_address;
    if (wanted.error_text) *wanted.error_text = param->outputs.error_text;
    if (wanted.address) {
        *wanted.address = param->outputs.address;
        *wanted.address_length = param->outputs.address_length;
    }
    return param->outputs.return_code;
}

int ask_crypto(kiv_stream* stream, kiv_stream_xport_crypto_param param) {
    const int result = _kiv_stream_set_option(stream, STREAM_OPTION_CRYPTO, 0, &param);
    if (result == STREAM_OPTION_OK) return param.return_code;
    kiv_error_docref0("streams.crypto", E_WARNING, "this stream does not support SSL/crypto");
    return result;
}

// Takes "protocol://" off the address.
string_view take_protocol(string_view* address) {
    const size_t length = kiv_stream_scheme_length(address->data());
    if (length < 2 || length > address->size()) return "tcp";
    string_view protocol = address->substr(0, length), rest = address->substr(length);
    if (!vorn_take_prefix(rest, "://")) return "tcp";
    *address = rest;
    return protocol;
}

int backlog_of(kiv_stream* stream) {
    const int64_t backlog = kiv_socket_options_of(stream).integer("backlog").value_or(DEFAULT_BACKLOG);
    return static_cast<int>(std::clamp<int64_t>(backlog, INT_MIN, INT_MAX));
}

// Binds, listens or connects as the flags say. The result is the name of the step that failed, or null.
const char* establish(kiv_stream* stream, string_view address, int flags, timeval* timeout, vorn_string** error_text,
                      int* error_code) {
    if (flags & XPORT_FLAG_SERVER) {
        if (!(flags & XPORT_FLAG_BIND)) return nullptr;
        if (kiv_stream_xport_bind(stream, address.data(), address.size(), error_text) != 0) return "bind";
        if (flags & XPORT_FLAG_LISTEN && kiv_stream_xport_listen(stream, backlog_of(stream), error_text) != 0)
            return "listen";
    } else if (flags & (XPORT_FLAG_CONNECT | XPORT_FLAG_ASYNC) &&
               kiv_stream_xport_connect(stream, address.data(), address.size(), flags & XPORT_FLAG_ASYNC, timeout,
                                        error_text, error_code) == -1) {
        return "connect";
    }
    return nullptr;
}

} // namespace

void kiv_stream_transports_startup() {
    vorn_hash_init(&transports, 16, nullptr, true);
    for (const char* protocol : {"tcp", "udp", "unix", "udg"})
        kiv_stream_xport_register(protocol, kiv_stream_generic_socket_factory);
}

void kiv_stream_transports_shutdown() { vorn_hash_destroy(&transports); }

extern "C" {

int kiv_stream_xport_register(const char* protocol, kiv_stream_transport_factory factory) {
    vval entry;
    entry.set_ptr(reinterpret_cast<void*>(factory));
    vorn_hash_update(&transports, vorn_intern(protocol, true), &entry);
    return SUCCESS;
}

int kiv_stream_xport_unregister(const char* protocol) {
    return vorn_hash_str_del(&transports, protocol, std::strlen(protocol));
}

vorn_array* kiv_stream_xport_get_hash() { return &transports; }

kiv_stream* _kiv_stream_xport_create(const char* text, size_t length, int options, int flags, const char* persistent_id,
                                     timeval* timeout, kiv_stream_context* context, vorn_string** error_text,
                                     int* error_code) {
    kiv_stream* stream;
    if (persistent_id && kiv_stream_from_persistent_id(persistent_id, &stream) == 0) {
        // Script code that runs in the middle of the stream's opening, its closing or an operation may ask for it.
        const bool is_held = stream->res->gc.refcount > 1;
        const bool is_unfit = stream->in_free || (stream->flags & STREAM_FLAG_NO_FCLOSE && is_held);
        const bool is_alive =
            !is_unfit && _kiv_stream_set_option(stream, STREAM_OPTION_LIVENESS, 0, nullptr) == STREAM_OPTION_OK;
        if (is_alive && _kiv_stream_set_option(stream, STREAM_OPTION_SUITS_CONTEXT, 0, context) != STREAM_OPTION_ERR)
            return stream;
        if (is_unfit || (is_alive && is_held) || kiv_stream_is_in_use(stream)) vorn_list_delete(stream->res);
        else _kiv_stream_free(stream, STREAM_FREE_CLOSE_PERSISTENT);
        // The id is taken if the stream can't be replaced now, or if code that its close ran has replaced it.
        if (kiv_stream_from_persistent_id(persistent_id, nullptr) == 0) persistent_id = nullptr;
    }

    string_view address{text, length};
    const string_view protocol = take_protocol(&address);
    const vval* entry = vorn_hash_str_find(&transports, protocol);
    if (!entry) {
        vorn_string* message = vorn_strpprintf(
            0, "Unable to find the socket transport \"%.*s\" - did you forget to enable it when you configured KIV?",
            static_cast<int>(std::min<size_t>(protocol.size(), 31)), protocol.data());
        if (error_text) *error_text = vorn_string_copy(message);
        else kiv_warn("%s", message->bytes);
        vorn_string_release(message);
        return nullptr;
    }

    timeval default_timeout{file_globals.default_socket_timeout, 0};
    if (!timeout) timeout = &default_timeout;
    stream = reinterpret_cast<kiv_stream_transport_factory>(entry->ptr)(protocol.data(), protocol.size(),
                                                                        address.data(), address.size(), persistent_id,
                                                                        options, flags, timeout, context);
    if (!stream) return nullptr;
    kiv_stream_context_set(stream, context);

    vorn_string* reason = nullptr;
    if (const char* failed_step = establish(stream, address, flags, timeout, &reason, error_code)) {
        _kiv_stream_free(std::exchange(stream, nullptr),
                         persistent_id ? STREAM_FREE_CLOSE_PERSISTENT : STREAM_FREE_CLOSE);
        if (error_text) *error_text = std::exchange(reason, nullptr);
        else kiv_warn("%s() failed: %s", failed_step, reason ? reason->bytes : "Unspecified error");
    }
    vorn_string_release_maybe(reason);
    return stream;
}

int kiv_stream_xport_bind(kiv_stream* stream, const char* name, size_t length, vorn_string** error_text) {
    kiv_stream_xport_param param{.operation = XPORT_OP_BIND, .inputs = {.name = name, .name_length = length}};
    return ask(stream, &param, {.error_text = error_text});
}

int kiv_stream_xport_connect(kiv_stream* stream, const char* name, size_t length, int asynchronous, timeval* timeout,
                             vorn_string** error_text, int* error_code) {
    kiv_stream_xport_param param{.operation = asynchronous ? XPORT_OP_CONNECT_ASYNC : XPORT_OP_CONNECT,
                                 .inputs = {.name = name, .name_length = length, .timeout = timeout}};
    const int result = ask(stream, &param, {.error_text = error_text});
    if (error_code) *error_code = param.outputs.error_code;
    return result;
}

int kiv_stream_xport_listen(kiv_stream* stream, int backlog, vorn_string** error_text) {
    kiv_stream_xport_param param{.operation = XPORT_OP_LISTEN, .inputs = {.backlog = backlog}};
    return ask(stream, &param, {.error_text = error_text});
}

int kiv_stream_xport_accept(kiv_stream* stream, kiv_stream** client, vorn_string** text_address, sockaddr** address,
                            socklen_t* address_length, timeval* timeout, vorn_string** error_text) {
    kiv_stream_xport_param param{.operation = XPORT_OP_ACCEPT, .inputs = {.timeout = timeout}};
    const int result = ask(stream, &param, {text_address, address, address_length, error_text});
    *client = param.outputs.client;
    return result;
}

int kiv_stream_xport_get_name(kiv_stream* stream, int of_peer, vorn_string** text_address, sockaddr** address,
                              socklen_t* address_length) {
    kiv_stream_xport_param param{.operation = of_peer ? XPORT_OP_GET_PEER_NAME : XPORT_OP_GET_NAME};
    return ask(stream, &param, {text_address, address, address_length});
}

int kiv_stream_xport_recvfrom(kiv_stream* stream, char* buffer, size_t length, int flags, sockaddr** address,
                              socklen_t* address_length, vorn_string** text_address) {
    kiv_stream_xport_param param{.operation = XPORT_OP_RECV,
                                 .inputs = {.buffer = buffer, .buffer_length = length, .flags = flags}};
    return std::max(ask(stream, &param, {text_address, address, address_length}), -1);
}

int kiv_stream_xport_sendto(kiv_stream* stream, const char* bytes, size_t length, int flags, sockaddr* address,
                            socklen_t address_length) {
    if ((flags & STREAM_OOB || address) && stream->writefilters.head) {
        kiv_warn("cannot write OOB data, or data to a targeted address on a filtered stream");
        return -1;
    }
    kiv_stream_xport_param param{.operation = XPORT_OP_SEND,
                                 .want_address = address != nullptr,
                                 .inputs = {.address = address,
                                            .buffer = const_cast<char*>(bytes),
                                            .buffer_length = length,
                                            .address_length = address_length,
                                            .flags = flags}};
    return std::max(ask(stream, &param), -1);
}

int kiv_stream_xport_shutdown(kiv_stream* stream, int how) {
    kiv_stream_xport_param param{.operation = XPORT_OP_SHUTDOWN};
    param.how = static_cast<uint8_t>(how) & 3;
    return std::max(ask(stream, &param), -1);
}

int kiv_stream_xport_crypto_setup(kiv_stream* stream, int method, kiv_stream* session) {
    return ask_crypto(stream, {.session = session, .method = method, .operation = XPORT_CRYPTO_OP_SETUP});
}

int kiv_stream_xport_crypto_enable(kiv_stream* stream, int activate) {
    return ask_crypto(stream, {.activate = activate, .operation = XPORT_CRYPTO_OP_ENABLE});
}
}
