// The wrappers of http:// and ftp://. A module that brings TLS registers them as https:// and ftps:// as well.
#pragma once

#include <optional>

#include "ext/standard/formats/url.h"
#include "main/streams/kiv_streams.h"

extern "C" {

extern kiv_stream_wrapper kiv_stream_http_wrapper;
extern kiv_stream_wrapper kiv_stream_ftp_wrapper;

// Sends the request, follows redirections and leaves the lines of all answers in the script's $http_response_header.
// The options "proxy" and "timeout" are those under the wrapper's label, so another wrapper can go through a proxy.
// The caller closes the stream. Null means failure, whose reason is logged for the wrapper.
kiv_stream* kiv_http_wrapper_open(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                                  vorn_string** opened_path, kiv_stream_context* context);
}

// A server that sends more than this as the head of its answer is taken to go on for ever.
inline constexpr size_t MAX_ANSWER_HEAD = 1024 * 1024;

// Makes the handshake of a TLS client on a connection whose own address need not name the host. The peer has to be that
// host, unless the context's option "peer_name" names another. The session is a stream to resume, or null.
bool kiv_start_tls(kiv_stream* stream, std::string_view host, kiv_stream* session = nullptr);

// Tells the context's notifier, if there is one, that a transfer of this size begins and its progress will follow.
void kiv_announce_transfer(kiv_stream_context* context, size_t size);

// Tells the context's notifier, if there is one, of an event. The notifier may be script code.
inline void kiv_notify(kiv_stream_context* context, int code, const char* message = nullptr, int message_code = 0,
                       int severity = STREAM_NOTIFY_SEVERITY_INFO) {
    kiv_stream_notification_notify(context, code, severity, message, message_code, 0, 0, nullptr);
}

// Decodes a part of a URL, which may be null, with kiv_url_decode or kiv_raw_url_decode. The string is new and the
// caller's.
vorn_string* kiv_decoded_part(const vorn_string* part, size_t (*decode)(char* bytes, size_t length));

// True when the text has a byte that could end or disturb a line of a protocol.
bool kiv_has_control_character(std::string_view text);

// From now on the stream is a download of so many bytes, the buffered ones included, or of all up to its end. If it
// ends earlier, it warns and a copy from it fails; functions that want all of it refuse what a stall has cut.
void kiv_expect_body(kiv_stream* stream, std::optional<size_t> size);

// The number at the start of the text; -1 when it is negative or too large.
int64_t kiv_parse_size(const char* text);

// Decodes a chunked body from here on, and warns if it is broken or cut. It lies with the standard filters.
void kiv_dechunk_answer(kiv_stream* stream);
