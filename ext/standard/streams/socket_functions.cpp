// Script functions that open sockets and work on them.
#include <cerrno>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/escape.h"
#include "main/kiv_network.h"
#include "main/streams/socket_stream.h"

using std::string_view;

namespace {

double default_timeout() { return static_cast<double>(file_globals.default_socket_timeout); }

const char* text_or_unknown(const vorn_string* error) { return error ? error->bytes : "Unknown error"; }

// These set a parameter by reference if it was given. The text, which may be null, is taken over.
void store_long(vval* variable, int64_t number) {
    if (variable) vorn_store(variable, vorn_long_value(number));
}
void store_text(vval* variable, vorn_string* text) {
    if (variable && text) vorn_store(variable, vorn_string_value(text));
    else vorn_string_release_maybe(text);
}

// What the functions that open a socket have in common.
struct opening {
    string_view address;
    int flags;
    vorn_string* persistent_id; // taken over; may be null
    timeval* timeout;
    kiv_stream_context* context;
    vval* error_code; // the script's variables, or null
    vval* error_text;

    // After a failure `on_failure` is called with its reason.
    template <class OnFailure> void run(vval* return_value, OnFailure on_failure) const {
        store_long(error_code, 0);
        store_text(error_text, vorn_empty_string);
        vorn_string* reason = nullptr;
        int code = 0;
        kiv_stream* stream =
            _kiv_stream_xport_create(address.data(), address.size(), STREAM_REPORT_ERRORS, flags,
                                     persistent_id ? persistent_id->bytes : nullptr, timeout, context, &reason, &code);
        vorn_string_release_maybe(persistent_id);
        if (stream) return kiv_stream_to_vval(stream, return_value);
        return_value->set_false();
        on_failure(text_or_unknown(reason));
        store_long(error_code, code);
        store_text(error_text, reason);
    }
};

kiv_stream_context* context_for(vorn_resource* given, int64_t flags) {
    return !given && flags & FILE_NO_DEFAULT_CONTEXT ? nullptr : kiv_context_of(given);
}

// An id ends at a NUL, with which abstract names of Unix sockets begin: without escapes they would all be one.
vorn_string* persistent_id_for(const char* function, vorn_string* address, const char* suffix = "") {
    vorn_string* escaped = kiv_addslashes(address);
    vorn_string* id = vorn_strpprintf(0, "%s__%s%s", function, escaped->bytes, suffix);
    vorn_string_release(escaped);
    return id;
}

void fn_socket_client(vorn_execute_data* frame, vval* return_value) {
    vorn_string* address;
    vval *error_code = nullptr, *error_text = nullptr;
    double seconds = default_timeout();
    int64_t flags = STREAM_CLIENT_CONNECT;
    vorn_resource* context = nullptr;
    if (!read_args(frame, address, OPTIONAL, by_ref(error_code), by_ref(error_text), seconds, flags, context)) return;
    timeval timeout = kiv_time_limit(seconds);
    opening{.address = vorn_view(address),
            .flags = (flags & STREAM_CLIENT_CONNECT ? XPORT_FLAG_CONNECT : 0) |
                     (flags & STREAM_CLIENT_ASYNC_CONNECT ? XPORT_FLAG_ASYNC : 0),
            .persistent_id =
                flags & STREAM_CLIENT_PERSISTENT ? persistent_id_for("stream_socket_client", address) : nullptr,
            .timeout = &timeout,
            .context = context_for(context, flags),
            .error_code = error_code,
            .error_text = error_text}
        .run(return_value, [=](const char* reason) {
            vorn_string* shown = kiv_addslashes(address);
            kiv_warn("unable to connect to %s (%s)", shown->bytes, reason);
            vorn_string_release(shown);
        });
}

void fn_socket_server(vorn_execute_data* frame, vval* return_value) {
    string_view address;
    vval *error_code = nullptr, *error_text = nullptr;
    int64_t flags = XPORT_FLAG_BIND | XPORT_FLAG_LISTEN; // scripts have the same numbers for these
    vorn_resource* context = nullptr;
    if (!read_args(frame, address, OPTIONAL, by_ref(error_code), by_ref(error_text), flags, context)) return;
    opening{.address = address,
            .flags = static_cast<int>(flags) | XPORT_FLAG_SERVER,
            .context = context_for(context, flags),
            .error_code = error_code,
            .error_text = error_text}
        .run(return_value,
             [=](const char* reason) { kiv_warn("unable to connect to %s (%s)", address.data(), reason); });
}

template <bool is_persistent> void kiv_fsockopen_common(vorn_execute_data* frame, vval* return_value) {
    vorn_string* host;
    int64_t port = -1;
    vval *error_code = nullptr, *error_text = nullptr;
    double seconds = default_timeout();
    if (!read_args(frame, host, OPTIONAL, port, by_ref(error_code), by_ref(error_text), seconds))
        return return_value->set_false();
    char port_text[24];
    std::snprintf(port_text, sizeof port_text, ":%ld", port);
    smart_str address{};
    smart_str_append(&address, host);
    if (port > 0) smart_str_append(&address, port_text);
    vorn_string* whole = smart_str_extract(&address);
    timeval timeout = kiv_time_limit(seconds);
    opening{.address = vorn_view(whole),
            .flags = XPORT_FLAG_CONNECT,
            .persistent_id = is_persistent ? persistent_id_for("pfsockopen", host, port_text) : nullptr,
            .timeout = &timeout,
            .error_code = error_code,
            .error_text = error_text}
        .run(return_value,
             [=](const char* reason) { kiv_warn("unable to connect to %s:%ld (%s)", host->bytes, port, reason); });
    vorn_string_release(whole);
}

void fn_socket_accept(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    double seconds = default_timeout();
    vval* peer_variable = nullptr;
    if (!read_args(frame, handle, OPTIONAL, seconds, by_ref(peer_variable))) return;
    return_value->set_false();
    if (peer_variable) vorn_store(peer_variable, vorn_null_value());
    kiv_stream* server = kiv_given_stream(handle);
    if (!server) return;
    timeval timeout = kiv_time_limit(seconds);
    kiv_stream* client;
    vorn_string *peer = nullptr, *error = nullptr;
    if (kiv_stream_xport_accept(server, &client, peer_variable ? &peer : nullptr, nullptr, nullptr, &timeout, &error) ==
            0 &&
        client) {
        kiv_stream_to_vval(client, return_value);
        store_text(peer_variable, peer);
    } else {
        vorn_string_release_maybe(peer);
        kiv_warn("accept failed: %s", text_or_unknown(error));
    }
    vorn_string_release_maybe(error);
}

void fn_socket_get_name(vorn_execute_data* frame, vval* return_value) {
    bool of_peer;
    kiv_stream* stream = read_stream_args(frame, return_value, of_peer);
    vorn_string* name = nullptr;
    if (stream && kiv_stream_xport_get_name(stream, of_peer, &name, nullptr, nullptr) == 0 && name && name->bytes[0])
        return_value->set_string(name);
    else vorn_string_release_maybe(name);
}

void fn_socket_sendto(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    string_view data, target;
    int64_t flags = 0;
    if (!read_args(frame, handle, data, OPTIONAL, flags, target)) return;
    return_value->set_false();
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    sockaddr_storage storage;
    auto* address = target.empty() ? nullptr : reinterpret_cast<sockaddr*>(&storage);
    socklen_t length = 0;
    if (address && kiv_network_parse_network_address_with_port(target.data(), target.size(), address, &length) != 0)
        return kiv_warn("Failed to parse `%s' into a valid network address", target.data());
    return_value->set_long(
        kiv_stream_xport_sendto(stream, data.data(), data.size(), static_cast<int>(flags), address, length));
}

void fn_socket_recvfrom(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    int64_t amount, flags = 0;
    vval* sender_variable = nullptr;
    if (!read_args(frame, handle, amount, OPTIONAL, flags, by_ref(sender_variable))) return;
    return_value->set_false();
    if (sender_variable) vorn_store(sender_variable, vorn_null_value());
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    if (amount < 1) return kiv_warn("Length parameter must be greater than 0");
    vorn_string *message = vorn_string_alloc(static_cast<size_t>(amount)), *sender = nullptr;
    const int got = kiv_stream_xport_recvfrom(stream, message->bytes, message->len, static_cast<int>(flags), nullptr,
                                              nullptr, sender_variable ? &sender : nullptr);
    if (got < 0) return vorn_string_free(message);
    message = vorn_string_resize(message, static_cast<size_t>(got), false);
    message->bytes[got] = 0;
    return_value->set_string(message);
    store_text(sender_variable, sender);
}

void fn_socket_pair(vorn_execute_data* frame, vval* return_value) {
    int64_t domain, type, protocol;
    if (!read_args(frame, domain, type, protocol)) return;
    int sockets[2];
    if (socketpair(static_cast<int>(domain), static_cast<int>(type) | SOCK_CLOEXEC, static_cast<int>(protocol),
                   sockets) != 0) {
        return_value->set_false();
        return kiv_warn("failed to create sockets: [%d]: %s", errno, std::strerror(errno));
    }
    vval ends[2];
    auto open_end = [&](int n) {
        kiv_stream_to_vval(_kiv_stream_sock_open_from_socket(sockets[n], nullptr), ends + n);
    };
    kiv_guard_socket(sockets[1], [&] { open_end(0); });
    open_end(1);
    array_init(return_value);
    for (vval& end : ends) vorn_hash_next_index_insert(return_value->arr, &end);
}

void fn_socket_shutdown(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    int64_t how;
    if (!read_args(frame, handle, how)) return;
    return_value->set_false();
    if (how < STREAM_SHUT_RD || how > STREAM_SHUT_RDWR)
        return kiv_warn("Second parameter $how needs to be one of STREAM_SHUT_RD, STREAM_SHUT_WR or STREAM_SHUT_RDWR");
    if (kiv_stream* stream = kiv_given_stream(handle))
        return_value->set_bool(kiv_stream_xport_shutdown(stream, static_cast<int>(how)) == 0);
}

void fn_socket_enable_crypto(vorn_execute_data* frame, vval* return_value) {
    bool enable;
    std::optional<int64_t> method;
    vorn_resource* session_handle = nullptr;
    kiv_stream* stream = read_stream_args(frame, return_value, enable, OPTIONAL, method, session_handle);
    if (!stream) return;
    if (enable) {
        if (!method) method = kiv_context_options{kiv_stream_get_context(stream), "ssl"}.integer("crypto_method");
        if (!method) return kiv_warn("When enabling encryption you must specify the crypto type");
        kiv_stream* session = session_handle ? kiv_given_stream(session_handle) : nullptr;
        if (session_handle && !session) return;
        if (kiv_stream_xport_crypto_setup(stream, static_cast<int>(*method), session) < 0) return;
    }
    const int result = kiv_stream_xport_crypto_enable(stream, enable);
    if (result == 0) return_value->set_long(0);
    else return_value->set_bool(result > 0);
}

} // namespace

// clang-format off
extern const vorn_function_entry kiv_functions_sockets[] = {
    function<"stream_socket_client($remoteaddress, &$errcode=, &$errstring=, $timeout=, $flags=, $context=)">(fn_socket_client),
    function<"stream_socket_server($localaddress, &$errcode=, &$errstring=, $flags=, $context=)">(fn_socket_server),
    function<"stream_socket_accept($serverstream, $timeout=, &$peername=)">(fn_socket_accept),
    function<"stream_socket_get_name($stream, $want_peer)">(fn_socket_get_name),
    function<"stream_socket_recvfrom($stream, $amount, $flags=, &$remote_addr=)">(fn_socket_recvfrom),
    function<"stream_socket_sendto($stream, $data, $flags=, $target_addr=)">(fn_socket_sendto),
    function<"stream_socket_enable_crypto($stream, $enable, $cryptokind=, $sessionstream=)">(fn_socket_enable_crypto),
    function<"stream_socket_shutdown($stream, $how)">(fn_socket_shutdown),
    function<"stream_socket_pair($domain, $type, $protocol)">(fn_socket_pair),
    function<"fsockopen($hostname, $port=, &$errno=, &$errstr=, $timeout=)">(kiv_fsockopen_common<false>),
    function<"pfsockopen($hostname, $port=, &$errno=, &$errstr=, $timeout=)">(kiv_fsockopen_common<true>),
    function_table_end,
};
// clang-format on
