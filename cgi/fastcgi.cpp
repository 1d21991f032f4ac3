#include "fastcgi.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_string.h"
#include "fastcgi_listener.h"

using std::string_view;

namespace {

constexpr size_t output_capacity = 8192; // what comes behind is for the end of the request
constexpr size_t longest_record = 0xffff, longest_unpadded_record = 0xfff8;
constexpr int patience = 5000; // milliseconds for a peer that does nothing
// An unread body is worth reading for the connection's next request, up to here.
constexpr int64_t most_to_pass_over = 1 << 20;

std::vector<std::pair<std::string, std::string>> fcgi_mgmt_values = {{"FCGI_MPXS_CONNS", "0"}};

uint32_t content_length(const FCGI_Header& header) { return header.content_length[0] << 8 | header.content_length[1]; }

FCGI_Header make_header(const fcgi_request* request, fcgi_record_type type, size_t length) {
    return {.version = 1,
            .type = type,
            .request_id = {static_cast<uint8_t>(request->id >> 8), static_cast<uint8_t>(request->id)},
            .content_length = {static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)},
            .padding_length = static_cast<uint8_t>(-length % 8)};
}

bool has_input_within(int connection, int milliseconds) {
    pollfd input{connection, POLLIN, 0};
    return vorn_uninterrupted([&] { return poll(&input, 1, milliseconds); }) > 0 && (input.revents & POLLIN);
}

// A body may take its time. But who connects and doesn't say what he wants must not keep others out.
ssize_t receive(const fcgi_request* request, char* to, size_t length) {
    auto receive = [=](int flags) {
        return vorn_uninterrupted([=] { return recv(request->connection, to, length, flags); });
    };
    if (request->has_begun) return receive(request->is_impatient ? MSG_DONTWAIT : 0);
    const ssize_t n = receive(MSG_DONTWAIT);
    return n < 0 && errno == EAGAIN && has_input_within(request->connection, patience) ? receive(0) : n;
}

ssize_t read_some(fcgi_request* request, char* to, size_t length) {
    if (request->input_start == request->input_end) {
        if (length >= sizeof request->input) return receive(request, to, length);
        const ssize_t n = receive(request, request->input, sizeof request->input);
        if (n <= 0) return n;
        request->input_start = request->input;
        request->input_end = request->input + n;
    }
    length = std::min(length, static_cast<size_t>(request->input_end - request->input_start));
    std::memcpy(to, request->input_start, length);
    request->input_start += length;
    return static_cast<ssize_t>(length);
}

bool read_whole(fcgi_request* request, void* to, size_t length) {
    for (size_t done = 0; done < length;) {
        const ssize_t n = read_some(request, static_cast<char*>(to) + done, length - done);
        if (n <= 0) return false;
        done += static_cast<size_t>(n);
    }
    return true;
}

bool send_whole(fcgi_request* request, string_view first, string_view second = {}) {
    while (!first.empty() || !second.empty()) {
        iovec parts[] = {{const_cast<char*>(first.data()), first.size()},
                         {const_cast<char*>(second.data()), second.size()}};
        msghdr message{.msg_iov = parts, .msg_iovlen = std::size(parts)};
        const ssize_t n = vorn_uninterrupted([&] { return sendmsg(request->connection, &message, MSG_NOSIGNAL); });
        if (n <= 0) return request->keep = false;
        const size_t of_first = std::min(first.size(), static_cast<size_t>(n));
        first.remove_prefix(of_first);
        second.remove_prefix(static_cast<size_t>(n) - of_first);
    }
    return true;
}

bool read_header(fcgi_request* request, FCGI_Header* header) {
    return read_whole(request, header, sizeof *header) && header->version != 0;
}

// Content and padding. The length is that of the content, -1 for a record that's too long or cut off.
int read_content(fcgi_request* request, const FCGI_Header& header, uint8_t (&content)[longest_record]) {
    const uint32_t length = content_length(header), whole = length + header.padding_length;
    return whole <= longest_record && read_whole(request, content, whole) ? static_cast<int>(length) : -1;
}

bool set_role(fcgi_request* request, int role) {
    static constexpr string_view names[] = {"RESPONDER", "AUTHORIZER", "FILTER"};
    if (role < FCGI_RESPONDER || role > FCGI_FILTER) return false;
    fcgi_param_store(&request->params, "FCGI_ROLE", names[role - 1]);
    return true;
}

void begin_stdin_record(fcgi_request* request, const FCGI_Header& header) {
    request->content_left = content_length(header);
    request->padding_left = header.padding_length;
    request->body_ended = request->content_left == 0;
}

bool read_params(fcgi_request* request, uint8_t (&content)[longest_record]) {
    FCGI_Header header;
    while (read_header(request, &header)) {
        if (header.type == FCGI_STDIN) { // without the empty record that should stand between
            begin_stdin_record(request, header);
            return true;
        }
        const int length = header.type == FCGI_PARAMS ? read_content(request, header, content) : -1;
        if (length <= 0) return length == 0;
        if (!fcgi_parse_params(&request->params, content, content + length)) break;
    }
    return false;
}

void answer_get_values(fcgi_request* request) {
    struct record {
        uint8_t bytes[sizeof(FCGI_Header) + longest_record] = {};
        uint8_t* end = bytes + sizeof(FCGI_Header);
    } answer;
    fcgi_param_each(
        &request->params,
        [](string_view asked, char*, void* argument) {
            uint8_t*& end = static_cast<record*>(argument)->end;
            const auto room = static_cast<size_t>(std::end(static_cast<record*>(argument)->bytes) - end);
            for (const auto& [name, value] : fcgi_mgmt_values) {
                constexpr size_t lengths_and_padding = 16;
                if (name != asked || name.size() + value.size() + lengths_and_padding > room) continue;
                end = fcgi_write_length(end, static_cast<uint32_t>(name.size()));
                end = fcgi_write_length(end, static_cast<uint32_t>(value.size()));
                end = std::copy(name.begin(), name.end(), end);
                end = std::copy(value.begin(), value.end(), end);
            }
        },
        &answer);
    request->id = 0;
    const auto length = static_cast<size_t>(answer.end - answer.bytes) - sizeof(FCGI_Header);
    const FCGI_Header header = make_header(request, FCGI_GET_VALUES_RESULT, length);
    std::memcpy(answer.bytes, &header, sizeof header);
    send_whole(request, {reinterpret_cast<char*>(answer.bytes), sizeof header + length + header.padding_length});
}

// True: there is a request to serve. Otherwise the connection is of no more use.
bool fcgi_read_begin(fcgi_request* request, bool is_kept) {
    request->keep = request->has_begun = request->ended = request->body_ended = request->body_cut_off = false;
    request->content_left = request->padding_left = 0;
    request->body_read = 0;
    request->open_record = nullptr;
    request->output_end = request->output;
    fcgi_param_reset(&request->params);

    uint8_t content[longest_record];
    FCGI_Header header;
    int length;
    do { // the end of the last request's body may still be there
        if (is_kept && request->input_start == request->input_end && !fcgi_wait_for_input(request->connection))
            return false;
        if (!read_header(request, &header)) return false;
        if (header.type != FCGI_BEGIN_REQUEST && header.type != FCGI_STDIN && header.type != FCGI_GET_VALUES)
            return false;
        length = read_content(request, header, content);
    } while (header.type == FCGI_STDIN && length == 0);
    request->id = header.request_id[0] << 8 | header.request_id[1];

    if (header.type == FCGI_BEGIN_REQUEST && length == 8) {
        const bool keep = content[2] & FCGI_KEEP_CONN;
        if (!set_role(request, content[0] << 8 | content[1]) || !read_params(request, content)) return false;
        request->keep = keep;
        return request->has_begun = true;
    }
    if (header.type == FCGI_GET_VALUES && length >= 0 && fcgi_parse_params(&request->params, content, content + length))
        answer_get_values(request);
    return false;
}

// So that the next request is what follows on the connection. False: too much is left, or it isn't all at hand. It is
// not waited for, since a server may send no more of a body once the answer has begun.
bool pass_over_body(fcgi_request* request) {
    const char* length = fcgi_param_find(&request->params, "CONTENT_LENGTH");
    int64_t left = (length ? std::strtoll(length, nullptr, 10) : 0) - request->body_read;
    if (left > most_to_pass_over) return false;
    request->is_impatient = true;
    errno = 0;
    for (char block[8192]; left > 0 && !request->body_ended;)
        left -= std::max(fcgi_read_input(request, block, static_cast<int>(std::min<int64_t>(left, sizeof block))), 0);
    request->is_impatient = false;
    if (errno == EAGAIN) return request->body_ended = false;
    return request->content_left == 0;
}

// Whether everything that the peer sent has been read, as far as that's known without waiting.
bool is_input_at_end(fcgi_request* request) {
    if (request->content_left == 0 && !request->body_ended &&
        request->input_end - request->input_start == sizeof(FCGI_Header)) {
        FCGI_Header header;
        read_header(request, &header);
        request->body_ended = header.type == FCGI_STDIN && content_length(header) + header.padding_length == 0;
    }
    return request->body_ended && request->input_start == request->input_end;
}

// To close a socket with unread input resets the connection, and the peer may lose the answer. So it closes first.
void wait_until_closed(fcgi_request* request) {
    using clock = std::chrono::steady_clock;
    shutdown(request->connection, SHUT_WR);
    const auto end = clock::now() + std::chrono::milliseconds{patience};
    char block[8192];
    while (clock::now() < end && has_input_within(request->connection, patience) &&
           receive(request, block, sizeof block) > 0) {
    }
}

void close_record(fcgi_request* request) {
    FCGI_Header* record = request->open_record;
    if (!record) return;
    // nginx answers 502 if its buffer for headers ends with the padding of a message. So the line gets spaces instead.
    if (record->type == FCGI_STDERR && request->output_end[-1] == '\n') {
        for (--request->output_end; (request->output_end + 1 - request->output) % 8;) *request->output_end++ = ' ';
        *request->output_end++ = '\n';
    }
    const auto length = static_cast<size_t>(request->output_end - reinterpret_cast<char*>(record + 1));
    *record = make_header(request, static_cast<fcgi_record_type>(record->type), length);
    std::memset(request->output_end, 0, record->padding_length);
    request->output_end += record->padding_length;
    request->open_record = nullptr;
}

void add_header(fcgi_request* request, fcgi_record_type type, size_t length) {
    const FCGI_Header header = make_header(request, type, length);
    std::memcpy(request->output_end, &header, sizeof header);
    request->output_end += sizeof header;
}

void add_content(fcgi_request* request, fcgi_record_type type, string_view bytes) {
    if (bytes.empty()) return;
    if (!request->open_record) {
        request->open_record = reinterpret_cast<FCGI_Header*>(request->output_end);
        add_header(request, type, 0);
    }
    request->output_end = std::copy(bytes.begin(), bytes.end(), request->output_end);
}

size_t room_for_content(const fcgi_request* request) {
    const auto used = static_cast<size_t>(request->output_end - request->output);
    const size_t needed = used + (request->open_record ? 0 : sizeof(FCGI_Header));
    return needed < output_capacity ? output_capacity - needed : 0;
}

bool send_output(fcgi_request* request, string_view behind = {}) {
    const string_view waiting{request->output, static_cast<size_t>(request->output_end - request->output)};
    request->output_end = request->output;
    return send_whole(request, waiting, behind);
}

VORN_NOINLINE int put_in_records(fcgi_request* request, fcgi_record_type type, const char* bytes, int length) {
    if (request->open_record && request->open_record->type != type) close_record(request);
    string_view left{bytes, static_cast<size_t>(length)};
    const size_t room = room_for_content(request);
    if (left.size() >= room + output_capacity - sizeof(FCGI_Header)) { // not worth a copy
        close_record(request);
        while (left.size() >= 8) {
            const size_t part = std::min(left.size(), longest_unpadded_record) & ~size_t{7};
            add_header(request, type, part);
            if (!send_output(request, left.substr(0, part))) return -1;
            left.remove_prefix(part);
        }
    } else if (left.size() >= room) {
        add_content(request, type, left.substr(0, room));
        if (!fcgi_send_buffer(request)) return -1;
        left.remove_prefix(room);
    }
    add_content(request, type, left);
    return length;
}

} // namespace

fcgi_request* fcgi_request_new(int listener, const fcgi_hooks& hooks) {
    auto* request = static_cast<fcgi_request*>(__vorn_calloc(1, sizeof(fcgi_request)));
    request->listener = listener;
    request->connection = request->id = -1;
    request->hooks = hooks;
    request->output_end = request->output;
    request->input_start = request->input_end = request->input;
    fcgi_param_init(&request->params);
    return request;
}

void fcgi_request_free(fcgi_request* request) {
    fcgi_param_free(&request->params);
    std::free(request);
}

int fcgi_wait_request(fcgi_request* request) {
    for (;;) {
        if (fcgi_stop_requested()) return -1;
        const bool is_kept = request->connection >= 0;
        if (!is_kept) {
            if (request->hooks.on_accept) request->hooks.on_accept();
            request->connection = fcgi_accept(request->listener);
            if (request->connection < 0) return -1;
            request->input_start = request->input_end = request->input;
        }
        if (request->hooks.on_read) request->hooks.on_read();
        if (fcgi_read_begin(request, is_kept)) return request->connection;
        fcgi_drop_connection(request, true);
    }
}

int fcgi_read_input(fcgi_request* request, char* buffer, int length) {
    int done = 0;
    while (done < length && !request->body_ended) {
        if (request->content_left == 0) {
            FCGI_Header header;
            if (!read_header(request, &header) || header.type != FCGI_STDIN) {
                request->keep = false;
                request->body_ended = request->body_cut_off = true;
                break;
            }
            begin_stdin_record(request, header);
        }
        if (request->content_left) {
            const size_t wanted = std::min<size_t>(static_cast<size_t>(length - done), request->content_left);
            const ssize_t n = read_some(request, buffer + done, wanted);
            if (n <= 0) {
                request->keep = false;
                request->body_ended = request->body_cut_off = true;
                return done || n == 0 ? done : -1;
            }
            done += static_cast<int>(n);
            request->content_left -= static_cast<uint32_t>(n);
            request->body_read += n;
        }
        if (request->content_left == 0) {
            char padding[256];
            if (!read_whole(request, padding, std::exchange(request->padding_left, 0))) request->keep = false;
        }
    }
    return done;
}

int fcgi_put_output(fcgi_request* request, fcgi_record_type type, const char* bytes, int length) {
    if (length <= 0) return 0;
    if (request->connection < 0 || request->ended) return -1;
    // Most writes are short, and go on with the record of the one before.
    const bool goes_on = request->open_record && request->open_record->type == type;
    if (!goes_on || static_cast<size_t>(length) >= room_for_content(request))
        return put_in_records(request, type, bytes, length);
    char* to = std::exchange(request->output_end, request->output_end + length);
    vorn_copy_bytes(to, bytes, static_cast<size_t>(length));
    return length;
}

void fcgi_limit_record(fcgi_request* request, size_t length, size_t most) {
    const auto* record = reinterpret_cast<const char*>(request->open_record);
    if (record && static_cast<size_t>(request->output_end - record) + length > most) close_record(request);
}

bool fcgi_send_buffer(fcgi_request* request, bool is_end) {
    close_record(request);
    if (is_end) {
        constexpr size_t body = 8; // no status to tell: all zero
        add_header(request, FCGI_END_REQUEST, body);
        std::memset(request->output_end, 0, body);
        request->output_end += body;
    }
    return send_output(request);
}

bool fcgi_send_end(fcgi_request* request) {
    return request->ended || (request->ended = true, fcgi_send_buffer(request, true));
}

bool fcgi_complete_request(fcgi_request* request, bool close_always) {
    if (request->connection < 0) return true;
    if (!pass_over_body(request) || close_always || fcgi_stop_requested()) request->keep = false;
    const bool is_sent = fcgi_send_end(request);
    fcgi_drop_connection(request, !is_sent);
    return is_sent;
}

void fcgi_drop_connection(fcgi_request* request, bool close_at_once) {
    if (request->connection < 0 || (request->keep && !close_at_once)) return;
    if (!close_at_once && !is_input_at_end(request)) wait_until_closed(request);
    close(std::exchange(request->connection, -1));
    if (request->hooks.on_close) request->hooks.on_close();
}

void fcgi_set_mgmt_value(string_view name, string_view value) {
    for (const auto& known : fcgi_mgmt_values)
        if (known.first == name) return;
    fcgi_mgmt_values.emplace_back(name, value);
}
