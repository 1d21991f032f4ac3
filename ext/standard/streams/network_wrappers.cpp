// What the wrappers of HTTP and FTP have in common.
#include "network_wrappers.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "main/streams/transports.h"

using std::string_view;

namespace {

void remove_tls_option(kiv_stream_context* context, string_view name) {
    vval_separate(&context->options);
    vval* group = vorn_hash_str_find(context->options.arr, "ssl");
    if (!group || !group->is_array()) return;
    vval_separate(group);
    vorn_hash_str_del(group->arr, name.data(), name.size());
    if (!vorn_hash_num_elements(group->arr)) vorn_hash_str_del(context->options.arr, "ssl", 3);
}

} // namespace

bool kiv_start_tls(kiv_stream* stream, string_view host, kiv_stream* session) {
    // What came before the handshake would later be read as if the peer had sent it under protection.
    if (kiv_stream_buffered(stream)) return false;

    if (!stream->ctx) stream->ctx = kiv_stream_context_alloc()->res;
    kiv_stream_context* context = kiv_stream_get_context(stream);
    const bool names_peer = !kiv_stream_context_get_option(context, "ssl", "peer_name");
    if (names_peer) {
        while (host.ends_with('.')) host.remove_suffix(1);
        vval name;
        name.set_string(vorn_string_init(host));
        kiv_stream_context_set_option(context, "ssl", "peer_name", &name);
        vval_release(&name);
    }
    const bool succeeded = kiv_stream_xport_crypto_setup(stream, STREAM_CRYPTO_METHOD_TLS_CLIENT, session) >= 0 &&
                           kiv_stream_xport_crypto_enable(stream, true) > 0;
    // The context's next connection may go to another host.
    if (names_peer) remove_tls_option(context, "peer_name");
    return succeeded;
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

int64_t kiv_parse_size(const char* text) {
    errno = 0;
    const int64_t size = std::strtoll(text, nullptr, 10);
    return errno == ERANGE || size < 0 ? -1 : size;
}
