// Whole streams: to the page, into memory, to another stream. Always by reading: a mapped file may shrink meanwhile.
#include <utility>

#include "main/kiv_output.h"
#include "stream_calls.h"

bool kiv_stream_has_stalled(const kiv_stream* stream) {
    const bool has_stalled = stream->flags & STREAM_FLAG_STALLED;
    if (has_stalled) kiv_warn("The server fell silent before all of the data had come");
    return has_stalled;
}

extern "C" {

size_t _kiv_stream_passthru(kiv_stream* stream) {
    auto* piece = static_cast<char*>(_emalloc(STREAM_COPY_PIECE));
    size_t total = 0;
    while (size_t got = _kiv_stream_read(stream, piece, STREAM_COPY_PIECE)) {
        kiv_output_write(piece, got);
        total += got;
    }
    _efree(piece);
    return total;
}

vorn_string* _kiv_stream_copy_to_mem(kiv_stream* stream, size_t max_length, bool persistent) {
    if (!max_length) return vorn_empty_string;
    // What a file has left, and a chunk more: so the read that finds the end needs neither more room nor a buffer.
    size_t room = stream->chunk_size;
    kiv_stream_statbuf ssb;
    int64_t at = std::max<int64_t>(stream->position, 0);
    bool asks_size = max_length == STREAM_COPY_ALL || kiv_stream_is_local(stream);
    if (asks_size && _kiv_stream_stat(stream, &ssb) == 0 && ssb.st_size > at)
        room += static_cast<size_t>(ssb.st_size - at);
    room = std::min(room, max_length);

    vorn_string* text = vorn_string_alloc(room, persistent);
    size_t length = 0;
    while (size_t got = _kiv_stream_read(stream, text->bytes + length, room - length)) {
        length += got;
        if (length == max_length || (stream->eof && !kiv_stream_buffered(stream))) break;
        if (length < room) continue;
        room = std::min(room + std::max(room / 2, stream->chunk_size), max_length);
        text = vorn_string_resize(text, room, persistent);
    }
    if (!length) {
        vorn_string_free(text);
        return nullptr;
    }
    if (length < text->len) text = vorn_string_resize(text, length, persistent);
    text->bytes[length] = 0;
    return text;
}

int _kiv_stream_copy_to_stream_ex(kiv_stream* from, kiv_stream* to, size_t max_length, size_t* copied) {
    size_t total = 0;
    bool written = true;
    auto* piece = static_cast<char*>(_emalloc(std::min(max_length, STREAM_COPY_PIECE)));
    while (written && total < max_length) {
        size_t got = _kiv_stream_read(from, piece, std::min(max_length - total, STREAM_COPY_PIECE));
        if (!got) break;
        size_t done = 0;
        do {
            size_t n = _kiv_stream_write(to, piece + done, got - done);
            written = n;
            done += n;
        } while (written && done < got);
        total += done;
    }
    _efree(piece);
    if (copied) *copied = total;
    if (total < max_length && from->flags & STREAM_FLAG_READ_FAILED) return FAILURE;
    return written && (total || !max_length || from->eof) ? SUCCESS : FAILURE;
}

size_t _kiv_stream_copy_to_stream(kiv_stream* from, kiv_stream* to, size_t max_length) {
    size_t copied;
    int result = _kiv_stream_copy_to_stream_ex(from, to, max_length, &copied);
    return result == SUCCESS && !copied && max_length ? 1 : copied;
}
}
