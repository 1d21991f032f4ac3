// What the wrappers of HTTP and FTP have in common.
#include "network_wrappers.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "main/streams/socket_stream.h"

using std::string_view;

bool kiv_start_tls(kiv_stream* stream, string_view host, kiv_stream* session) {
    // What came before the handshake would later be read as if the peer had sent it under protection.
    if (kiv_stream_buffered(stream)) return false;

    // The name stays out of the context, which other connections use meanwhile.
    _kiv_stream_set_option(stream, STREAM_OPTION_PEER_HOST, 0, &host);
    return kiv_stream_xport_crypto_setup(stream, STREAM_CRYPTO_METHOD_TLS_CLIENT, session) >= 0 &&
           kiv_stream_xport_crypto_enable(stream, true) > 0;
}

void kiv_announce_transfer(kiv_stream_context* context, size_t size) {
    if (!context || !context->notifier) return;
    context->notifier->progress = 0;
    context->notifier->progress_max = size;
    context->notifier->mask |= 1;
    kiv_stream_notification_notify(context, STREAM_NOTIFY_PROGRESS, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0, 0, size,
                                   nullptr);
}

vorn_string* kiv_decoded_part(const vorn_string* part, size_t (*decode)(char* bytes, size_t length)) {
    vorn_string* decoded = vorn_string_init(part ? vorn_view(part) : "");
    decoded->len = decode(decoded->bytes, decoded->len);
    return decoded;
}

bool kiv_has_control_character(string_view text) {
    return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

void kiv_expect_body(kiv_stream* stream, std::optional<size_t> size) {
    if (size) *size -= std::min(*size, kiv_stream_buffered(stream));
    kiv_stream_expect_bytes(stream, size);
}

int64_t kiv_parse_size(const char* text) {
    errno = 0;
    const int64_t size = std::strtoll(text, nullptr, 10);
    return errno == ERANGE || size < 0 ? -1 : size;
}
