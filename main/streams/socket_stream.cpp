#include "socket_stream.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <optional>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "main/kiv_basedir.h"
#include "main/kiv_network.h"
#include "stream_calls.h"

using std::string_view;

namespace {

// The outputs that were asked for, as the network functions take them.
vorn_string** text_address_of(kiv_stream_xport_param* param) {
    return param->want_text_address ? &param->outputs.text_address : nullptr;
}
sockaddr** address_of(kiv_stream_xport_param* param) { return param->want_address ? &param->outputs.address : nullptr; }
vorn_string** error_text_of(kiv_stream_xport_param* param) {
    return param->want_error_text ? &param->outputs.error_text : nullptr;
}

VORN_PRINTF(2, 3) int fail(kiv_stream_xport_param* param, const char* format, ...) {
    if (!param->want_error_text) return -1;
    va_list arguments;
    va_start(arguments, format);
    param->outputs.error_text = vorn_vstrpprintf(0, format, arguments);
    va_end(arguments);
    return -1;
}

// Makes a call that never blocks until it has a result. A stream that waits does so in between, up to its time limit.
// -1 with EAGAIN: there was none in time.
template <class Call> ssize_t transfer(kiv_netstream_data* data, bool waits, short events, Call call) {
    std::optional<kiv_deadline> limit;
    if (waits) data->timed_out = false;
    for (;;) {
        const ssize_t result = call();
        if (result >= 0) return result;
        if (errno == EINTR) continue;
        if (errno != EAGAIN || !waits) return -1;
        if (!limit) limit.emplace(&data->timeout);
        const int ready = kiv_network_wait(data->socket, events, *limit);
        if (ready > 0) continue;
        data->timed_out = ready == 0;
        if (ready == 0) errno = EAGAIN;
        return -1;
    }
}

// After a read that gave no bytes: an empty message is no end, and others may follow it.
bool is_at_end(int socket) {
    pollfd ended{socket, POLLRDHUP, 0};
    int left = 0;
    return poll(&ended, 1, 0) != 0 && (ioctl(socket, FIONREAD, &left) != 0 || !left);
}

bool is_alive(const kiv_netstream_data* data, int seconds) {
    if (data->socket < 0) return false;
    if (data->owed) return true; // it is for a read to find an early end, and to report it
    timeval wait{seconds, 0};
    if (seconds == -1)
        wait = data->timeout.tv_sec < 0 ? timeval{file_globals.default_socket_timeout, 0} : data->timeout;
    if (kiv_network_wait(data->socket, POLLIN | POLLPRI, kiv_deadline{&wait}) <= 0) return true;
    char byte;
    const ssize_t peeked = recv(data->socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT);
    return peeked < 0 ? errno == EAGAIN || errno == EMSGSIZE || errno == EINTR : peeked || !is_at_end(data->socket);
}

size_t message_length(const kiv_stream_xport_param* param) {
    return std::min<size_t>(param->inputs.buffer_length, INT_MAX);
}

int receive_message(int socket, kiv_stream_xport_param* param) {
    const int flags =
        (param->inputs.flags & STREAM_OOB ? MSG_OOB : 0) | (param->inputs.flags & STREAM_PEEK ? MSG_PEEK : 0);
    sockaddr_storage storage;
    auto* sender = reinterpret_cast<sockaddr*>(&storage);
    socklen_t length = sizeof storage;
    const ssize_t got = recvfrom(socket, param->inputs.buffer, message_length(param), flags, sender, &length);
    if (got < 0) return -1;
    if (length)
        kiv_network_populate_name_from_sockaddr(sender, length, text_address_of(param), address_of(param),
                                                &param->outputs.address_length);
    else if (param->want_text_address) param->outputs.text_address = vorn_empty_string;
    return static_cast<int>(got);
}

int send_message(int socket, const kiv_stream_xport_param* param) {
    const auto& inputs = param->inputs;
    const ssize_t sent =
        sendto(socket, inputs.buffer, message_length(param), MSG_NOSIGNAL | (inputs.flags & STREAM_OOB ? MSG_OOB : 0),
               inputs.address, inputs.address ? inputs.address_length : 0);
    if (sent < 0) kiv_warn("%s\n", std::strerror(errno));
    return static_cast<int>(sent);
}

// The operations that every socket has, wherever it came from.
int operate(int socket, kiv_stream_xport_param* param) {
    static_assert(int{STREAM_SHUT_RD} == SHUT_RD && int{STREAM_SHUT_WR} == SHUT_WR &&
                  int{STREAM_SHUT_RDWR} == SHUT_RDWR);
    int& result = param->outputs.return_code;
    switch (param->operation) {
    case XPORT_OP_LISTEN: result = listen(socket, param->inputs.backlog); break;
    case XPORT_OP_GET_NAME:
    case XPORT_OP_GET_PEER_NAME:
        result = (param->operation == XPORT_OP_GET_NAME ? kiv_network_get_sock_name : kiv_network_get_peer_name)(
            socket, text_address_of(param), address_of(param), &param->outputs.address_length);
        break;
    case XPORT_OP_RECV: result = receive_message(socket, param); break;
    case XPORT_OP_SEND: result = send_message(socket, param); break;
    case XPORT_OP_SHUTDOWN: result = shutdown(socket, param->how); break;
    default: return STREAM_OPTION_NOT_IMPLEMENTED;
    }
    return STREAM_OPTION_OK;
}

bool is_unix(const kiv_stream* stream) {
    return stream->ops == &kiv_stream_unix_socket_ops || stream->ops == &kiv_stream_udg_socket_ops;
}

int socket_type_of(const kiv_stream* stream) {
    const bool has_datagrams = stream->ops == &kiv_stream_udp_socket_ops || stream->ops == &kiv_stream_udg_socket_ops;
    return has_datagrams ? SOCK_DGRAM : SOCK_STREAM;
}

// How much one datagram holds: over UDP by its format, between processes by the system's usual buffer. A stream that
// reads and writes in pieces of this size keeps each one whole, and none is too long to be sent.
size_t largest_datagram(bool is_unix) { return is_unix ? 212960 : 65507; }

struct unix_address {
    sockaddr_un path{.sun_family = AF_UNIX};
    socklen_t length;

    explicit unix_address(const kiv_stream_xport_param* param) {
        const string_view name{param->inputs.name, param->inputs.name_length};
        const size_t kept = name.copy(path.sun_path, sizeof path.sun_path - 1);
        length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + kept);
        if (kept < name.size())
            kiv_error_docref0(nullptr, E_NOTICE,
                              "socket path exceeded the maximum allowed length of %lu bytes and was truncated",
                              sizeof path.sun_path);
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&path); }

    // A socket is a file, unless its name begins with a NUL byte.
    bool confine() {
        const char* checked = path.sun_path;
        char room[KIV_MAXPATHLEN];
        if (!*checked) return true;
        if (!kiv_confine(&checked, room)) return false;
        if (checked != room) return true;
        const string_view whole = room;
        errno = ENAMETOOLONG;
        if (whole.size() >= sizeof path.sun_path) return false;
        path.sun_path[whole.copy(path.sun_path, whole.size())] = 0;
        length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + whole.size());
        return true;
    }
};

struct endpoint {
    char* host; // in request memory; null when the text was no address
    uint16_t port;
};

// Reads "host:port" or "[ipv6]:port", behind which a NUL stands.
endpoint parse_endpoint(string_view text, kiv_stream_xport_param* param) {
    const bool has_brackets = text.starts_with('[');
    const size_t end = text.find(has_brackets ? ']' : ':');
    // A NUL in the host would make the resolver see another name than the script has checked.
    if (end == text.npos || (has_brackets && text.data()[end + 1] != ':') || text.find('\0') < end) {
        fail(param, "Failed to parse %saddress \"%s\"", has_brackets ? "IPv6 " : "", text.data());
        return {};
    }
    return {_estrndup(text.data() + has_brackets, end - has_brackets),
            static_cast<uint16_t>(std::strtol(text.data() + end + 1 + has_brackets, nullptr, 10))};
}

int connect_unix(kiv_stream* stream, kiv_stream_xport_param* param) {
    const int socket = kiv_netstream_of(stream)->socket = ::socket(AF_UNIX, socket_type_of(stream) | SOCK_CLOEXEC, 0);
    if (socket < 0) return fail(param, "Failed to create unix socket");
    const unix_address address{param};
    return kiv_network_connect_socket(socket, address.get(), address.length, param->operation == XPORT_OP_CONNECT_ASYNC,
                                      param->inputs.timeout, error_text_of(param), &param->outputs.error_code);
}

int connect_from(kiv_stream* stream, kiv_stream_xport_param* param, endpoint peer) {
    const kiv_context_options given = kiv_socket_options_of(stream);
    endpoint local{};
    if (const vval* bind_to = given.find("bindto")) {
        if (!bind_to->is_string()) return fail(param, "local_addr context option is not a string.");
        local = parse_endpoint(vorn_view(bind_to->str), param);
        if (!local.host) return -1;
    }
    const int type = socket_type_of(stream);
    int64_t options = STREAM_SOCKOP_NONE;
    if (type == SOCK_DGRAM && given.is_on("so_broadcast")) options |= STREAM_SOCKOP_SO_BROADCAST;
    if (type == SOCK_STREAM && given.is_on("tcp_nodelay")) options |= STREAM_SOCKOP_TCP_NODELAY;
    const int socket = kiv_netstream_of(stream)->socket = kiv_network_connect_socket_to_host(
        peer.host, peer.port, type, param->operation == XPORT_OP_CONNECT_ASYNC, param->inputs.timeout,
        error_text_of(param), &param->outputs.error_code, local.host, local.port, options);
    if (local.host) _efree(local.host);
    return socket < 0 ? -1 : 0;
}

int bind_unix(kiv_stream* stream, kiv_stream_xport_param* param) {
    const int type = socket_type_of(stream);
    const int socket = kiv_netstream_of(stream)->socket = ::socket(AF_UNIX, type | SOCK_CLOEXEC, 0);
    if (socket < 0)
        return fail(param, "Failed to create unix%s socket %s", type == SOCK_DGRAM ? "datagram" : "",
                    std::strerror(errno));
    unix_address address{param};
    if (!address.confine()) return fail(param, "%s", std::strerror(errno));
    return bind(socket, address.get(), address.length);
}

int bind_to(kiv_stream* stream, kiv_stream_xport_param* param, endpoint local) {
    const kiv_context_options given = kiv_socket_options_of(stream);
    const int type = socket_type_of(stream);
    int64_t options = STREAM_SOCKOP_NONE;
    if (vval* only = given.find("ipv6_v6only"); only && !only->is_null())
        options |= STREAM_SOCKOP_IPV6_V6ONLY | (vval_is_true(only) ? int64_t{STREAM_SOCKOP_IPV6_V6ONLY_ENABLED} : 0);
    if (given.is_on("so_reuseport")) options |= STREAM_SOCKOP_SO_REUSEPORT;
    if (type == SOCK_DGRAM && given.is_on("so_broadcast")) options |= STREAM_SOCKOP_SO_BROADCAST;
    const int socket = kiv_netstream_of(stream)->socket = kiv_network_bind_socket_to_local_addr(
        local.host, local.port, type, options, error_text_of(param), &param->outputs.error_code);
    return socket < 0 ? -1 : 0;
}

// Runs connect_from or bind_to with the address that the operation names.
int with_endpoint(int (*step)(kiv_stream*, kiv_stream_xport_param*, endpoint), kiv_stream* stream,
                  kiv_stream_xport_param* param) {
    const endpoint named = parse_endpoint({param->inputs.name, param->inputs.name_length}, param);
    if (!named.host) return -1;
    const int result = step(stream, param, named);
    _efree(named.host);
    return result;
}

kiv_stream* stream_over(int socket, const kiv_stream_ops* ops, size_t record_size, const char* persistent_id) {
    kiv_stream* stream;
    kiv_guard_socket(socket, [&] { stream = kiv_socket_stream_create(ops, record_size, persistent_id); });
    kiv_netstream_of(stream)->socket = socket;
    return stream;
}

constexpr kiv_stream_ops socket_ops(const char* label, decltype(kiv_stream_ops::set_option) set_option) {
    return {.write = kiv_socket_stream_write,
            .read = kiv_socket_stream_read,
            .close = kiv_socket_stream_close,
            .flush = kiv_socket_stream_flush,
            .label = label,
            .cast = kiv_socket_stream_cast,
            .stat = kiv_socket_stream_stat,
            .set_option = set_option};
}

} // namespace

kiv_stream* kiv_socket_stream_create(const kiv_stream_ops* ops, size_t record_size, const char* persistent_id) {
    auto* data = static_cast<kiv_netstream_data*>(pecalloc(1, record_size, persistent_id != nullptr));
    *data = {.socket = -1, .is_blocked = true, .timeout = {file_globals.default_socket_timeout, 0}};
    return _kiv_stream_alloc(ops, data, persistent_id, "r+");
}

size_t kiv_socket_stream_got(kiv_stream* stream, size_t count) {
    kiv_netstream_data* data = kiv_netstream_of(stream);
    if (data->owed && !(data->owed -= std::min(data->owed, count))) data->body = BODY_COMPLETE;
    kiv_stream_notify_progress(stream, count);
    return count;
}

// A copy from a connection that was reset, or whose peer has left out what it announced, is no success.
size_t kiv_socket_stream_got_nothing(kiv_stream* stream, bool failed) {
    kiv_netstream_data* data = kiv_netstream_of(stream);
    if (data->body == BODY_COMPLETE) {
        stream->eof = true;
        return 0;
    }
    if (stream->eof && std::exchange(data->owed, 0)) {
        kiv_warn("The connection ended before all of the announced data had come");
        return SIZE_MAX;
    }
    if (!stream->eof && data->body) stream->flags |= STREAM_FLAG_READ_FAILED | STREAM_FLAG_STALLED;
    return failed ? SIZE_MAX : 0;
}

void kiv_socket_stream_accept(kiv_stream* listener, kiv_stream_xport_param* param, size_t record_size) {
    auto& outputs = param->outputs;
    const int socket =
        kiv_network_accept_incoming(kiv_netstream_of(listener)->socket, text_address_of(param), address_of(param),
                                    &outputs.address_length, param->inputs.timeout, error_text_of(param),
                                    &outputs.error_code, kiv_socket_options_of(listener).is_on("tcp_nodelay"));
    outputs.return_code = socket < 0 ? -1 : 0;
    if (socket < 0) return;
    outputs.client = stream_over(socket, listener->ops, record_size, nullptr);
    kiv_netstream_data* data = kiv_netstream_of(outputs.client);
    *data = *kiv_netstream_of(listener);
    data->socket = socket;
    if (!data->is_blocked) kiv_set_sock_blocking(socket, false); // the system doesn't hand the mode down
    kiv_stream_context_set(outputs.client, kiv_stream_get_context(listener));
}

extern "C" {

const kiv_stream_ops kiv_stream_socket_ops = socket_ops("tcp_socket", kiv_socket_stream_xport_set_option);
const kiv_stream_ops kiv_stream_udp_socket_ops = socket_ops("udp_socket", kiv_socket_stream_xport_set_option);
const kiv_stream_ops kiv_stream_unix_socket_ops = socket_ops("unix_socket", kiv_socket_stream_xport_set_option);
const kiv_stream_ops kiv_stream_udg_socket_ops = socket_ops("udg_socket", kiv_socket_stream_xport_set_option);
const kiv_stream_ops kiv_stream_generic_socket_ops = socket_ops("generic_socket", kiv_socket_stream_set_option);

kiv_stream* kiv_stream_generic_socket_factory(const char* protocol, size_t protocol_length, const char*, size_t,
                                              const char* persistent_id, int, int, timeval*, kiv_stream_context*) {
    static constexpr std::pair<string_view, const kiv_stream_ops*> kinds[] = {{"tcp", &kiv_stream_socket_ops},
                                                                              {"udp", &kiv_stream_udp_socket_ops},
                                                                              {"unix", &kiv_stream_unix_socket_ops},
                                                                              {"udg", &kiv_stream_udg_socket_ops}};
    for (auto [name, ops] : kinds)
        if (name == string_view{protocol, protocol_length}) {
            kiv_stream* stream = kiv_socket_stream_create(ops, sizeof(kiv_netstream_data), persistent_id);
            if (socket_type_of(stream) == SOCK_DGRAM) stream->chunk_size = largest_datagram(is_unix(stream));
            return stream;
        }
    return nullptr;
}

size_t kiv_socket_stream_write(kiv_stream* stream, const char* bytes, size_t count) {
    kiv_netstream_data* data = kiv_netstream_of(stream);
    if (!data || data->socket < 0) return 0;
    const ssize_t sent = transfer(data, data->is_blocked, POLLOUT,
                                  [=] { return send(data->socket, bytes, count, MSG_DONTWAIT | MSG_NOSIGNAL); });
    if (sent < 0) {
        kiv_error_docref0(nullptr, E_NOTICE, "send of %ld bytes failed with errno=%d %s", static_cast<long>(count),
                          errno, std::strerror(errno));
        return 0;
    }
    kiv_stream_notify_progress(stream, static_cast<size_t>(sent));
    return static_cast<size_t>(sent);
}

size_t kiv_socket_stream_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_netstream_data* data = kiv_netstream_of(stream);
    if (!data || data->socket < 0) return 0;
    const bool waits = data->is_blocked && !(stream->flags & STREAM_FLAG_DONT_WAIT);
    const ssize_t got = transfer(data, waits, POLLIN, [=] { return recv(data->socket, buffer, count, MSG_DONTWAIT); });
    if (waits && data->timed_out) return kiv_socket_stream_got_nothing(stream, false);
    stream->eof = got < 0 ? errno != EAGAIN : !got && is_at_end(data->socket);
    if (got > 0) return kiv_socket_stream_got(stream, static_cast<size_t>(got));
    return stream->eof ? kiv_socket_stream_got_nothing(stream, got < 0) : 0;
}

int kiv_socket_stream_close(kiv_stream* stream, int close_handle) {
    kiv_netstream_data* data = kiv_netstream_of(stream);
    if (!data) return 0;
    if (close_handle && data->socket >= 0) close(data->socket);
    pefree(data, stream->is_persistent);
    return 0;
}

int kiv_socket_stream_flush(kiv_stream*) { return 0; }

int kiv_socket_stream_cast(kiv_stream* stream, int cast_as, void** result) {
    const kiv_netstream_data* data = kiv_netstream_of(stream);
    if (!data) return FAILURE;
    switch (cast_as) {
    case CAST_AS_STDIO:
        if (result) *result = fdopen(data->socket, stream->mode);
        return !result || *result ? SUCCESS : FAILURE;
    case CAST_AS_FD:
    case CAST_AS_SOCKET:
    case CAST_AS_SELECT_FD:
        if (result) *reinterpret_cast<int*>(result) = data->socket;
        return SUCCESS;
    default: return FAILURE;
    }
}

int kiv_socket_stream_stat(kiv_stream* stream, kiv_stream_statbuf* ssb) {
    return fstat(kiv_netstream_of(stream)->socket, ssb);
}

int kiv_socket_stream_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    kiv_netstream_data* data = kiv_netstream_of(stream);
    if (!data) return STREAM_OPTION_NOT_IMPLEMENTED;
    switch (option) {
    case STREAM_OPTION_BLOCKING:
        if (kiv_set_sock_blocking(data->socket, value) != 0) return STREAM_OPTION_ERR;
        return std::exchange(data->is_blocked, value != 0);
    case STREAM_OPTION_READ_TIMEOUT:
        data->timeout = *static_cast<timeval*>(pointer);
        data->timed_out = false;
        return STREAM_OPTION_OK;
    case STREAM_OPTION_META_DATA:
        add_assoc_bool(static_cast<vval*>(pointer), "timed_out", data->timed_out);
        add_assoc_bool(static_cast<vval*>(pointer), "blocked", data->is_blocked);
        add_assoc_bool(static_cast<vval*>(pointer), "eof", stream->eof);
        return STREAM_OPTION_OK;
    case STREAM_OPTION_OWED_BYTES:
        data->owed = pointer ? *static_cast<size_t*>(pointer) : 0;
        data->body = pointer && !data->owed ? BODY_COMPLETE : BODY_COMING;
        return STREAM_OPTION_OK;
    case STREAM_OPTION_LIVENESS: return is_alive(data, value) ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
    case STREAM_OPTION_XPORT: return operate(data->socket, static_cast<kiv_stream_xport_param*>(pointer));
    default: return STREAM_OPTION_NOT_IMPLEMENTED;
    }
}

int kiv_socket_stream_xport_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    if (option != STREAM_OPTION_XPORT) return kiv_socket_stream_set_option(stream, option, value, pointer);
    auto* param = static_cast<kiv_stream_xport_param*>(pointer);
    int& result = param->outputs.return_code;
    switch (param->operation) {
    case XPORT_OP_CONNECT:
    case XPORT_OP_CONNECT_ASYNC:
        result = is_unix(stream) ? connect_unix(stream, param) : with_endpoint(connect_from, stream, param);
        if (result == 0 && param->outputs.error_code == EINPROGRESS) result = 1;
        return STREAM_OPTION_OK;
    case XPORT_OP_BIND:
        result = is_unix(stream) ? bind_unix(stream, param) : with_endpoint(bind_to, stream, param);
        return STREAM_OPTION_OK;
    case XPORT_OP_ACCEPT: kiv_socket_stream_accept(stream, param, sizeof(kiv_netstream_data)); return STREAM_OPTION_OK;
    default: return kiv_socket_stream_set_option(stream, option, value, pointer);
    }
}

kiv_stream* _kiv_stream_sock_open_from_socket(int socket, const char* persistent_id) {
    kiv_stream* stream = stream_over(socket, &kiv_stream_generic_socket_ops, sizeof(kiv_netstream_data), persistent_id);
    stream->flags |= STREAM_FLAG_AVOID_BLOCKING;
    int type = SOCK_STREAM, domain = AF_UNIX;
    socklen_t length = sizeof type;
    getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &length);
    getsockopt(socket, SOL_SOCKET, SO_DOMAIN, &domain, &length);
    if (type != SOCK_STREAM) stream->chunk_size = largest_datagram(domain == AF_UNIX);
    return stream;
}

kiv_stream* _kiv_stream_sock_open_host(const char* host, uint16_t port, int, timeval* timeout,
                                       const char* persistent_id) {
    vorn_string* address = vorn_strpprintf(0, "tcp://%s:%d", host, port);
    kiv_stream* stream =
        _kiv_stream_xport_create(address->bytes, address->len, STREAM_REPORT_ERRORS, XPORT_FLAG_CONNECT, persistent_id,
                                 timeout, nullptr, nullptr, nullptr);
    vorn_string_release(address);
    return stream;
}
}
