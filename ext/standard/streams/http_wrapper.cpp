// http:// and https://: one connection for each request, which becomes the stream once the head of the answer is read.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/vm/vorn_execute.h"
#include "ext/standard/basic_globals.h"
#include "http_request.h"
#include "main/kiv.h"
#include "main/kiv_network.h"
#include "main/streams/transports.h"
#include "network_wrappers.h"

using std::string_view;

namespace {

constexpr int64_t DEFAULT_MAX_REDIRECTS = 20;
constexpr size_t STATUS_LINE_SIZE = 128, HEADER_LINE_SIZE = 16 * 1024;
constexpr uint32_t LINE_END_FLAGS = STREAM_FLAG_DETECT_EOL | STREAM_FLAG_EOL_MAC;

// One open, with all the requests that redirections make of it.
struct http_open {
    kiv_stream_wrapper* wrapper;
    const char* mode;
    int options;
    kiv_stream_context* context;
    int64_t budget = DEFAULT_MAX_REDIRECTS; // how many requests may still be made
    size_t head_room = MAX_ANSWER_HEAD;     // for the heads of all answers together
    char* line;                             // room for a line of a head; too large for the stack of nested opens
    bool became_get = false;                // by a redirection, and so it stays
    kiv_url* origin;                        // the URL that the script named
    vval lines;                             // of all answers; undefined until a request has been sent

    kiv_context_options http_options() const { return {context, "http"}; }
    kiv_context_options connection_options() const { return {context, wrapper->wops->label}; }
    bool takes_any_answer() const { return options & STREAM_ONLY_GET_HEADERS || http_options().is_on("ignore_errors"); }

    template <class... Argument> std::nullptr_t fail(const char* format, Argument... arguments) const {
        kiv_stream_wrapper_log_error(wrapper, options, format, arguments...);
        return nullptr;
    }
    std::nullptr_t fail(const char* reason) const { return fail("%s", reason); }
};

// What the head of an answer has said.
struct http_answer {
    char status_line[STATUS_LINE_SIZE]; // with its line end
    int code;
    vorn_string* location; // null: none
    bool follows = true;
    bool is_chunked;
    bool has_transfer_encoding; // then the size says nothing about the body
    std::optional<size_t> size; // as far as it was announced
};

// Reads the lines of a head.
struct head_reader {
    kiv_stream* stream;
    size_t* room;
    char* buffer; // of HEADER_LINE_SIZE bytes
    bool failed;  // the head is endless, ends inside a line, or didn't come in time
    bool is_cut;  // the last line was longer than the buffer, and its rest has been dropped

    // The next line with its end, or nothing when there is none. A NUL follows it.
    string_view next() {
        const string_view line = piece(buffer, HEADER_LINE_SIZE);
        is_cut = false;
        char dropped[1024];
        for (string_view last = line; !last.empty() && !last.ends_with('\n');) {
            last = piece(dropped, sizeof dropped);
            is_cut = true;
            failed |= last.empty();
        }
        return line;
    }

    // The same, but the empty line that ends a head is nothing, too.
    string_view next_header() {
        const string_view line = failed ? "" : next();
        return failed || line.starts_with('\r') || line.starts_with('\n') ? "" : line;
    }

private:
    string_view piece(char* to, size_t size) {
        size_t length;
        if (*room && _kiv_stream_get_line(stream, to, size, &length)) {
            *room -= std::min(*room, length);
            return {to, length};
        }
        failed |= !*room || !stream->eof;
        return "";
    }
};

string_view without_trailing(string_view text, const char* bytes) {
    return text.substr(0, text.find_last_not_of(bytes) + 1);
}

void take_status_line(http_answer* answer, string_view line) {
    answer->status_line[line.copy(answer->status_line, STATUS_LINE_SIZE - 1)] = 0;
    answer->code = line.size() >= 10 ? static_cast<int>(std::strtol(answer->status_line + 9, nullptr, 10)) : 0;
}

bool is_success(int code) { return code >= 200 && code <= 399; }

bool read_status(http_open* open, head_reader* reader, http_answer* answer) {
    string_view line = reader->next();
    if (line.empty()) return false;
    take_status_line(answer, line);
    if (answer->code >= 100 && answer->code <= 199) {
        while (!(line = reader->next()).empty()) {
            take_status_line(answer, line);
            if (vorn_starts_with_ci(line, "http/1")) break;
        }
    }
    if (!is_success(answer->code))
        kiv_notify(open->context, answer->code == 403 ? STREAM_NOTIFY_AUTH_RESULT : STREAM_NOTIFY_FAILURE,
                   answer->status_line, answer->code, STREAM_NOTIFY_SEVERITY_ERR);
    line = without_trailing(answer->status_line, "\r\n");
    add_next_index_stringl(&open->lines, line.data(), line.size());
    return true;
}

// A NUL follows the line.
void take_header(http_open* open, string_view line, http_answer* answer) {
    const size_t colon = line.find(':');
    const size_t start = colon == line.npos ? colon : line.find_first_not_of(" \t", colon + 1);
    const string_view value = line.substr(std::min(start, line.size()));
    const kiv_context_options options = open->http_options();

    if (vorn_starts_with_ci(line, "location:")) {
        const int code = answer->code;
        answer->follows = options.is_on("follow_location", (code >= 300 && code <= 303) || code == 307 || code == 308);
        vorn_string_release_maybe(std::exchange(answer->location, value.empty() ? nullptr : vorn_string_init(value)));
    } else if (vorn_starts_with_ci(line, "content-type:")) {
        kiv_notify(open->context, STREAM_NOTIFY_MIME_TYPE_IS, value.data());
    } else if (vorn_starts_with_ci(line, "content-length:")) {
        const int64_t size = kiv_parse_size(value.data());
        answer->size.reset();
        if (size < 0) {
            kiv_warn("Invalid Content-Length in the HTTP response");
        } else {
            answer->size = static_cast<size_t>(size);
            kiv_stream_notification_notify(open->context, STREAM_NOTIFY_FILE_SIZE_IS, STREAM_NOTIFY_SEVERITY_INFO,
                                           line.data(), 0, 0, *answer->size, nullptr);
        }
    } else if (vorn_starts_with_ci(line, "transfer-encoding:")) {
        answer->has_transfer_encoding = true;
        if (vorn_starts_with_ci(value, "chunked") && !(open->options & STREAM_ONLY_GET_HEADERS) &&
            options.is_on("auto_decode", true)) {
            answer->is_chunked = true;
            return; // the script doesn't get the body in that form
        }
    }
    add_next_index_stringl(&open->lines, line.data(), line.size());
}

// The result is why it failed, or null.
const char* read_head(http_open* open, kiv_stream* stream, http_answer* answer) {
    if (open->lines.is_undef()) array_init(&open->lines);
    if (_kiv_stream_eof(stream)) return "HTTP request failed, unexpected end of socket!";
    head_reader reader{stream, &open->head_room, open->line};
    if (!read_status(open, &reader, answer)) return "HTTP request failed!";
    for (string_view line; !(line = reader.next_header()).empty();) {
        if (reader.is_cut) continue;
        line = without_trailing(without_trailing(line, "\r\n"), " \t");
        reader.buffer[line.size()] = 0;
        take_header(open, line, answer);
    }
    return reader.failed ? "Failed to read HTTP headers" : nullptr;
}

// Takes the text over. False when not all of it was written.
bool send_text(kiv_stream* stream, vorn_string* text) {
    const bool is_complete = _kiv_stream_write(stream, text->bytes, text->len) == text->len;
    vorn_string_release(text);
    return is_complete;
}

// Whatever the proxy answers, the handshake shows whether the tunnel leads to the host.
bool open_tunnel(http_open* open, const kiv_http_request& request, kiv_stream* stream) {
    if (!send_text(stream, kiv_http_tunnel_request_text(request))) return false;
    head_reader reader{stream, &open->head_room, open->line};
    while (*reader.next_header().data()) {
    }
    return !reader.failed && kiv_start_tls(stream, vorn_view(request.url->host));
}

// Connects to the proxy, which may be null, or else to the URL's host.
kiv_stream* connect(const http_open* open, const kiv_http_request& request, vorn_string* proxy) {
    vorn_string* address = proxy ? vorn_string_copy(proxy)
                                 : vorn_strpprintf(0, "%s://%s:%d", request.uses_tls ? "ssl" : "tcp",
                                                   request.url->host->bytes, request.url->port);
    const std::optional<double> seconds = open->connection_options().number("timeout");
    timeval timeout = seconds ? kiv_time_limit(*seconds) : timeval{file_globals.default_socket_timeout, 0};
    vorn_string* error = nullptr;
    kiv_stream* stream = _kiv_stream_xport_create(address->bytes, address->len, open->options, XPORT_FLAG_CONNECT,
                                                  nullptr, &timeout, open->context, &error, nullptr);
    vorn_string_release(address);
    if (error) open->fail(error->bytes);
    vorn_string_release_maybe(error);
    if (stream) _kiv_stream_set_option(stream, STREAM_OPTION_READ_TIMEOUT, 0, &timeout);
    return stream;
}

// Sends the request and reads the head of its answer. The result is why it failed, or null.
const char* converse(http_open* open, const kiv_http_request& request, kiv_stream* stream, http_answer* answer) {
    if (request.is_tunnelled && !open_tunnel(open, request, stream))
        return "Cannot connect to HTTPS server through proxy";
    kiv_notify(open->context, STREAM_NOTIFY_CONNECT);
    if (!request.is_redirected) open->budget = request.options.integer("max_redirects").value_or(open->budget);
    send_text(stream, kiv_http_request_text(request)); // a server may answer without reading all of it
    return read_head(open, stream, answer);
}

bool is_final(const http_open* open, const http_answer& answer) {
    const bool takes_any = open->takes_any_answer();
    return !answer.follows || (!answer.location && (takes_any || is_success(answer.code))) ||
           (takes_any && open->budget <= 1);
}

// Web applications answer a change by a 302 or 303 to the page that shows its result, and an interface may name what it
// has made in a 201. The other redirections repeat the request elsewhere, but a POST becomes a GET after a 301, too, as
// in browsers.
bool makes_get(const http_answer& answer, const kiv_http_request& request) {
    const int code = answer.code;
    if (code == 301) return request.has_method("POST");
    return code != 300 && code != 307 && code != 308 && !request.has_method("HEAD");
}

void hand_over(const http_open* open, const kiv_http_request& request, kiv_stream* stream, const http_answer& answer) {
    kiv_announce_transfer(open->context, answer.size.value_or(0));
    stream->position = 0;
    kiv_strlcpy(stream->mode, open->mode, sizeof stream->mode);
    if (answer.code == 204 || answer.code == 304 || request.has_method("HEAD")) kiv_expect_body(stream, 0);
    else if (answer.is_chunked) kiv_dechunk_answer(stream);
    else if (!answer.has_transfer_encoding) kiv_expect_body(stream, answer.size);
}

bool is_same_origin(const kiv_url* a, const kiv_url* b) {
    return vorn_string_equals_ci(a->scheme, b->scheme) && vorn_string_equals_ci(a->host, b->host) && a->port == b->port;
}

// Makes one request. The result is the stream at the start of the body. Without one, the answer has redirected to the
// new string in `next`, or the open has failed.
kiv_stream* kiv_http_open_request(http_open* open, const vorn_string* url_text, kiv_url* url, vorn_string** next) {
    auto has_scheme = [url](string_view name) {
        return url->scheme->len == name.size() && vorn_starts_with_ci(vorn_view(url->scheme), name);
    };
    kiv_http_request request{.url_text = url_text,
                             .url = url,
                             .options = open->http_options(),
                             .uses_tls = has_scheme("https"),
                             .is_redirected = url != open->origin,
                             .became_get = open->became_get};
    vorn_string* proxy = open->connection_options().text("proxy");
    if (request.uses_tls || has_scheme("http")) {
        if (std::strpbrk(open->mode, "awx+")) return open->fail("HTTP wrapper does not support writeable connections");
        if (!url->port) url->port = request.uses_tls ? 443 : 80;
    } else if (proxy || (proxy = kiv_context_options{open->context, "ftp"}.text("proxy"))) {
        // The wrapper of ftp:// would come back with a first request, and the script's credentials in it.
        request.needs_full_url = true;
    } else if (open->wrapper == &kiv_stream_http_wrapper && request.is_redirected) {
        return _kiv_stream_open_wrapper_ex(url_text->bytes, open->mode, STREAM_REPORT_ERRORS, nullptr, open->context);
    } else { // the wrapper of this scheme would only send it here again
        return open->fail("The proxy option must be a non-empty string");
    }
    request.is_tunnelled = proxy && request.uses_tls;
    request.left_origin = !is_same_origin(url, open->origin);

    kiv_stream* stream = connect(open, request, proxy);
    if (!stream) return nullptr;
    // Whoever takes the descriptor must find the whole body there, so nothing may be read ahead.
    const size_t chunk_size = stream->chunk_size;
    if (open->options & STREAM_WILL_CAST) stream->chunk_size = 1;
    const uint32_t line_end_flags = stream->flags & LINE_END_FLAGS;
    stream->flags &= ~LINE_END_FLAGS;

    http_answer answer{};
    const char* failure = converse(open, request, stream, &answer);
    if (!failure && is_final(open, answer)) {
        stream->chunk_size = chunk_size;
        stream->flags |= line_end_flags;
        hand_over(open, request, stream, answer);
    } else {
        if (failure) {
            open->fail(failure);
        } else if (!answer.location) {
            open->fail("HTTP request failed! %s", answer.status_line);
        } else {
            open->became_get |= makes_get(answer, request);
            kiv_notify(open->context, STREAM_NOTIFY_REDIRECTED, answer.location->bytes);
            if (!executor_globals.exception) { // a notifier can stop what it doesn't want to be sent there
                *next = kiv_http_redirection_target(request, vorn_view(answer.location));
                kiv_replace_controlchars_ex((*next)->bytes, (*next)->len);
            }
        }
        kiv_stream_close(std::exchange(stream, nullptr));
    }
    vorn_string_release_maybe(answer.location);
    return stream;
}

kiv_url* parse_with_host(const vorn_string* text) {
    kiv_url* url = kiv_url_parse_ex(text->bytes, text->len);
    if (url && !(url->scheme && url->host)) kiv_url_free(std::exchange(url, nullptr));
    return url;
}

bool hides_control_character(const vorn_string* part) {
    vorn_string* decoded = kiv_decoded_part(part, kiv_url_decode);
    const bool has_one = kiv_has_control_character(vorn_view(decoded));
    vorn_string_release(decoded);
    return has_one;
}

// Like kiv_http_open_request, for the URL that an answer has named.
kiv_stream* follow(http_open* open, vorn_string* target, vorn_string** next) {
    kiv_url* url = parse_with_host(target);
    kiv_stream* stream = nullptr;
    if (!url || std::ranges::any_of(std::array{url->user, url->pass, url->path}, hides_control_character))
        open->fail("Invalid redirect URL! %s", target->bytes);
    else if (open->budget <= 1) open->fail("Redirection limit reached, aborting");
    else {
        --open->budget;
        stream = kiv_http_open_request(open, target, url, next);
    }
    if (url) kiv_url_free(url);
    return stream;
}

int kiv_http_stream_stat(kiv_stream_wrapper*, kiv_stream*, kiv_stream_statbuf*) { return -1; }

constexpr kiv_stream_wrapper_ops http_wops = {
    .stream_opener = kiv_http_wrapper_open, .stream_stat = kiv_http_stream_stat, .label = "http"};

} // namespace

extern "C" {

kiv_stream_wrapper kiv_stream_http_wrapper = {&http_wops, nullptr, 1};

kiv_stream* kiv_http_wrapper_open(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                                  vorn_string**, kiv_stream_context* context) {
    vorn_string *url_text = vorn_string_init(string_view{path}), *next = nullptr;
    http_open open{.wrapper = wrapper,
                   .mode = mode,
                   .options = options,
                   .context = context,
                   .line = emalloc_array<char>(HEADER_LINE_SIZE),
                   .origin = parse_with_host(url_text)};
    kiv_stream* stream = open.origin ? kiv_http_open_request(&open, url_text, open.origin, &next) : nullptr;
    while (next) {
        vorn_string_release(std::exchange(url_text, std::exchange(next, nullptr)));
        stream = follow(&open, url_text, &next);
    }
    vorn_string_release(url_text);
    _efree(open.line);
    if (open.origin) kiv_url_free(open.origin);

    if (open.lines.is_undef()) return stream;
    if (stream && stream->wrapperdata.is_undef()) vval_copy(&stream->wrapperdata, &open.lines);
    constexpr string_view variable = "http_response_header";
    if (vorn_set_local_var_str(variable.data(), variable.size(), &open.lines, true) != SUCCESS)
        vval_release(&open.lines);
    return stream;
}
}
