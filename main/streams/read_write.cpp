// Reading through the buffer, by size, line and delimiter; writing; positions and options.
#include <cstring>
#include <utility>

#include "Vorn/runtime/vorn.h"
#include "stream_calls.h"

namespace {

const char* unread(const kiv_stream* stream) { return reinterpret_cast<char*>(stream->readbuf + stream->readpos); }

void take(kiv_stream* stream, size_t count) {
    stream->readpos += static_cast<int64_t>(count);
    stream->position += static_cast<int64_t>(count);
}

// One read, of the chunk size at least.
void fill_unfiltered(kiv_stream* stream) {
    if (!kiv_stream_buffered(stream)) kiv_stream_drop_buffer(stream);
    kiv_stream_buffer_room(stream, stream->chunk_size, stream->chunk_size);

    // The read may run script code that uses this very stream. The buffer is out of its reach meanwhile.
    unsigned char* buffer = std::exchange(stream->readbuf, nullptr);
    size_t length = std::exchange(stream->readbuflen, 0);
    int64_t from = stream->readpos, to = stream->writepos;
    kiv_stream_drop_buffer(stream);
    size_t got = kiv_stream_call_read(stream, reinterpret_cast<char*>(buffer + to), length - static_cast<size_t>(to));

    unsigned char* other = std::exchange(stream->readbuf, buffer);
    size_t other_from = static_cast<size_t>(stream->readpos), other_count = kiv_stream_buffered(stream);
    stream->readbuflen = length;
    stream->readpos = from;
    stream->writepos = to + static_cast<int64_t>(got);
    if (!other) return;
    kiv_stream_buffer_append(stream, reinterpret_cast<char*>(other + other_from), other_count);
    pefree(other, stream->is_persistent);
}

// Sends the data through the read filters into the buffer. False when one of them has failed.
bool filter_into_buffer(kiv_stream* stream, kiv_stream_bucket_brigade* data, int flags) {
    // A filter may have taken itself out meanwhile.
    int status = stream->readfilters.head
                     ? kiv_stream_run_filters(stream->readfilters.head, data, nullptr, flags, flags)
                     : int{PSFS_PASS_ON};
    for (kiv_stream_bucket* bucket = data->head; bucket; bucket = bucket->next)
        kiv_stream_buffer_append(stream, bucket->buf, bucket->buflen);
    kiv_stream_brigade_clear(data);
    return status != PSFS_ERR_FATAL;
}

void fill_filtered(kiv_stream* stream, size_t size) {
    // What may have to wait for more hands on what it has.
    const bool is_greedy = kiv_stream_is_local(stream) && kiv_stream_can_seek(stream);
    size_t chunk_size = stream->chunk_size;
    auto* chunk = static_cast<char*>(_emalloc(chunk_size));
    while (!stream->eof && kiv_stream_buffered(stream) < size) {
        kiv_stream_bucket_brigade data{};
        const size_t before = kiv_stream_buffered(stream);
        size_t got = kiv_stream_call_read(stream, chunk, chunk_size);
        if (got) kiv_stream_bucket_append(&data, kiv_stream_bucket_new(stream, chunk, got, 0, 0));
        int flags = stream->eof ? PSFS_FLAG_FLUSH_CLOSE : got ? PSFS_FLAG_NORMAL : PSFS_FLAG_FLUSH_INC;
        const bool is_sound = filter_into_buffer(stream, &data, flags);
        if (got && !is_sound) stream->flags |= STREAM_FLAG_READ_FAILED;
        if (!got || !is_sound || (!is_greedy && kiv_stream_buffered(stream) > before)) break;
    }
    _efree(chunk);
}

// How many of the bytes the first write filter took. 0 when a filter failed, or what came out could not be written.
size_t write_filtered(kiv_stream* stream, const char* bytes, size_t count) {
    kiv_stream_bucket_brigade data{};
    size_t consumed = 0;
    kiv_stream_bucket_append(&data, kiv_stream_bucket_new(stream, const_cast<char*>(bytes), count, 0, 0));
    int status =
        kiv_stream_run_filters(stream->writefilters.head, &data, &consumed, PSFS_FLAG_NORMAL, PSFS_FLAG_NORMAL);
    return kiv_stream_write_brigade(stream, &data) && status != PSFS_ERR_FATAL ? std::min(consumed, count) : 0;
}

// False when what the write filters held back could not be written.
bool flush_filters(kiv_stream* stream, int flags) {
    kiv_stream_bucket_brigade data{};
    if (stream->writefilters.head) kiv_stream_run_filters(stream->writefilters.head, &data, nullptr, flags, flags);
    return kiv_stream_write_brigade(stream, &data);
}

int flush_kind(kiv_stream* stream) {
    stream->flags &= ~uint32_t{STREAM_FLAG_WAS_WRITTEN};
    return stream->ops->flush ? stream->ops->flush(stream) : 0;
}

// Appended data goes behind what is there, whoever wrote it, so only the system knows where the file stands then. When
// it is never read, the system is asked only for those who want to know: logs don't pay for it. After reading ahead,
// the system stands elsewhere than the script.
void locate_appended(kiv_stream* stream, bool is_read) {
    if (stream->ops != &kiv_stream_stdio_ops || *stream->mode != 'a') return;
    const bool can_read = std::strchr(stream->mode, '+');
    if (can_read != is_read || kiv_stream_buffered(stream) || !kiv_stream_can_seek(stream)) return;
    const bool is_file = S_ISREG(static_cast<kiv_stdio_stream_data*>(stream->abstract)->sb.st_mode);
    if (is_file) stream->ops->seek(stream, 0, SEEK_CUR, &stream->position);
}

// Reads without filters go straight into the caller's memory then, however much is asked for.
bool is_unbuffered(const kiv_stream* stream) {
    return stream->flags & STREAM_FLAG_NO_BUFFER || stream->chunk_size == 1;
}

// The end of the line within the bytes, whose kind of end is known or found out now; null: not there.
const char* find_eol(kiv_stream* stream, const char* bytes, size_t length) {
    auto find = [=](char c) { return length ? static_cast<const char*>(std::memchr(bytes, c, length)) : nullptr; };
    if (!(stream->flags & STREAM_FLAG_DETECT_EOL)) return find(stream->flags & STREAM_FLAG_EOL_MAC ? '\r' : '\n');
    const char *cr = find('\r'), *lf = find('\n');
    if (!cr && !lf) return nullptr;
    stream->flags &= ~uint32_t{STREAM_FLAG_DETECT_EOL};
    if (!cr || (lf && lf <= cr + 1)) return lf;
    stream->flags |= STREAM_FLAG_EOL_MAC;
    return cr;
}

// The next piece of the current line in the buffer, which is filled when empty.
struct line_piece {
    const char* bytes;
    size_t length; // 0: nothing came
    bool complete; // the line ends here
};

line_piece next_line_piece(kiv_stream* stream, size_t room) {
    size_t buffered = kiv_stream_buffered(stream);
    if (!buffered) {
        if (stream->eof) return {};
        _kiv_stream_fill_read_buffer(stream, std::min(room, stream->chunk_size));
        buffered = kiv_stream_buffered(stream);
        if (!buffered) return {};
    }
    // A CR at the end of the buffer doesn't tell yet what kind of line end it is.
    if (stream->flags & STREAM_FLAG_DETECT_EOL && unread(stream)[buffered - 1] == '\r' && !stream->eof &&
        kiv_stream_is_local(stream)) {
        _kiv_stream_fill_read_buffer(stream, buffered + 1);
        buffered = kiv_stream_buffered(stream);
    }
    const char* bytes = unread(stream);
    const char* eol = find_eol(stream, bytes, buffered);
    size_t length = eol ? static_cast<size_t>(eol - bytes) + 1 : buffered;
    return length > room ? line_piece{bytes, room, true} : line_piece{bytes, length, eol || length == room};
}

} // namespace

void kiv_stream_buffer_room(kiv_stream* stream, size_t size, size_t growth) {
    auto room = [=] { return stream->readbuflen - static_cast<size_t>(stream->writepos); };
    if (room() >= size) return;
    if (stream->readpos) {
        size_t buffered = kiv_stream_buffered(stream);
        if (buffered) std::memmove(stream->readbuf, stream->readbuf + stream->readpos, buffered);
        stream->readpos = 0;
        stream->writepos = static_cast<int64_t>(buffered);
        if (room() >= size) return;
    }
    size_t length = stream->readbuflen + growth;
    stream->readbuf = static_cast<unsigned char*>(perealloc(stream->readbuf, length, stream->is_persistent));
    stream->readbuflen = length;
}

void kiv_stream_buffer_append(kiv_stream* stream, const char* bytes, size_t count) {
    if (!count) return;
    kiv_stream_buffer_room(stream, count, std::max(count, stream->readbuflen));
    std::memcpy(stream->readbuf + stream->writepos, bytes, count);
    stream->writepos += static_cast<int64_t>(count);
}

size_t kiv_stream_write_unfiltered(kiv_stream* stream, const char* bytes, size_t count) {
    if (!stream->ops->write) return 0;
    // The write lands where the caller believes to be. Streams whose seek turns out to be none read and write apart.
    bool can_seek = kiv_stream_can_seek(stream);
    if (can_seek && kiv_stream_buffered(stream)) {
        int64_t position;
        if (stream->ops->seek(stream, stream->position, SEEK_SET, &position) == 0) {
            stream->position = position;
            stream->eof = 0;
            kiv_stream_drop_buffer(stream);
        }
    }
    size_t piece = kiv_stream_is_local(stream) || stream->ops == &kiv_stream_stdio_ops ? count : stream->chunk_size;
    size_t done = 0;
    while (done < count) {
        size_t asked = std::min(piece, count - done);
        size_t written = stream->ops->write(stream, bytes + done, asked);
        if (static_cast<int64_t>(written) <= 0) break;
        written = std::min(written, asked);
        done += written;
        if (can_seek) stream->position += static_cast<int64_t>(written);
    }
    locate_appended(stream, true);
    return done;
}

bool kiv_stream_write_brigade(kiv_stream* stream, kiv_stream_bucket_brigade* brigade) {
    bool complete = true;
    for (kiv_stream_bucket* bucket = brigade->head; bucket && complete; bucket = bucket->next)
        complete = kiv_stream_write_unfiltered(stream, bucket->buf, bucket->buflen) == bucket->buflen;
    kiv_stream_brigade_clear(brigade);
    return complete;
}

bool kiv_stream_flush_last(kiv_stream* stream) {
    if (stream->flags & STREAM_FLAG_INHERITED) return true;
    const bool written = flush_filters(stream, PSFS_FLAG_FLUSH_CLOSE);
    flush_kind(stream); // many wrappers written in script have none that works, and write when they are closed
    if (!written)
        kiv_warn("The last of the filtered data could not be written when the stream was closed, possibly out of free "
                 "disk space");
    return written;
}

extern "C" {

int _kiv_stream_fill_read_buffer(kiv_stream* stream, size_t size) {
    if (stream->readfilters.head) fill_filtered(stream, size);
    else if (kiv_stream_buffered(stream) < size) fill_unfiltered(stream);
    return SUCCESS;
}

size_t _kiv_stream_read(kiv_stream* stream, char* buffer, size_t count) {
    if (!count) return 0;
    bool local = kiv_stream_is_local(stream);
    size_t done = 0;
    auto take_buffered = [&] {
        size_t n = std::min(count - done, kiv_stream_buffered(stream));
        if (n) std::memcpy(buffer + done, unread(stream), n);
        stream->readpos += static_cast<int64_t>(n);
        done += n;
        return n;
    };
    take_buffered();
    stream->flags &= ~uint32_t{STREAM_FLAG_DONT_WAIT};
    if (done && !local) stream->flags |= STREAM_FLAG_DONT_WAIT;
    while (done < count) {
        bool direct =
            !stream->readfilters.head && (is_unbuffered(stream) || (local && count - done >= stream->chunk_size));
        size_t n;
        if (direct) {
            n = kiv_stream_call_read(stream, buffer + done, count - done);
            done += n;
        } else {
            _kiv_stream_fill_read_buffer(stream, count - done);
            n = take_buffered();
        }
        if (!n || !local) break;
    }
    stream->flags &= ~uint32_t{STREAM_FLAG_DONT_WAIT};
    stream->position += static_cast<int64_t>(done);
    return done;
}

size_t kiv_stream_most_per_read(const kiv_stream* stream) {
    if (stream->readfilters.head || is_unbuffered(stream) || kiv_stream_is_local(stream)) return SIZE_MAX;
    const size_t room = stream->readbuflen, growth = room < stream->chunk_size ? stream->chunk_size : 0;
    return kiv_stream_buffered(stream) + room + growth;
}

int _kiv_stream_getc(kiv_stream* stream) {
    unsigned char c;
    return _kiv_stream_read(stream, reinterpret_cast<char*>(&c), 1) ? c : -1;
}

const char* kiv_stream_locate_eol(kiv_stream* stream, vorn_string* text) {
    return text ? find_eol(stream, text->bytes, text->len)
                : find_eol(stream, unread(stream), kiv_stream_buffered(stream));
}

vorn_string* kiv_stream_read_line(kiv_stream* stream, size_t max_length) {
    if (!max_length) return nullptr;
    line_piece piece = next_line_piece(stream, max_length);
    if (!piece.length) return nullptr;
    if (piece.complete) { // most lines lie in the buffer as a whole
        vorn_string* line = vorn_string_init_fast(piece.bytes, piece.length);
        take(stream, piece.length);
        return line;
    }
    smart_str line{};
    while (piece.length) {
        smart_str_append(&line, {piece.bytes, piece.length});
        take(stream, piece.length);
        if (piece.complete) break;
        piece = next_line_piece(stream, max_length - smart_str_length(&line));
    }
    return smart_str_extract(&line);
}

char* _kiv_stream_get_line(kiv_stream* stream, char* buffer, size_t max_length, size_t* length) {
    size_t done = 0;
    smart_string grown{};
    if (buffer && !max_length) return nullptr;
    for (size_t room = buffer ? max_length - 1 : SIZE_MAX; done < room;) {
        line_piece piece = next_line_piece(stream, room - done);
        if (!piece.length) break;
        std::memcpy(buffer ? buffer + done : smart_string_extend(&grown, piece.length), piece.bytes, piece.length);
        take(stream, piece.length);
        done += piece.length;
        if (piece.complete) break;
    }
    if (!done) return nullptr;
    if (length) *length = done;
    if (buffer) buffer[done] = 0;
    else smart_string_0(&grown);
    return buffer ? buffer : grown.c;
}

vorn_string* kiv_stream_get_record(kiv_stream* stream, size_t max_length, const char* delimiter,
                                   size_t delimiter_length) {
    const char* found = nullptr;
    size_t searched = 0; // where no delimiter starts
    for (;;) {
        size_t buffered = std::min(kiv_stream_buffered(stream), max_length);
        if (delimiter_length && buffered > searched) {
            const char* bytes = unread(stream);
            found =
                static_cast<const char*>(memmem(bytes + searched, buffered - searched, delimiter, delimiter_length));
            if (buffered >= delimiter_length) searched = buffered - delimiter_length + 1;
        }
        if (found || buffered == max_length) break;
        _kiv_stream_fill_read_buffer(stream, buffered + std::min(max_length - buffered, stream->chunk_size));
        if (std::min(kiv_stream_buffered(stream), max_length) == buffered) break;
    }

    size_t length =
        found ? static_cast<size_t>(found - unread(stream)) : std::min(kiv_stream_buffered(stream), max_length);
    // Without an end, a record is complete at its maximum or at the end of the stream.
    if (!found && (!length || (length < max_length && !stream->eof))) return nullptr;
    vorn_string* record = vorn_string_init_fast(unread(stream), length);
    take(stream, length + (found ? delimiter_length : 0));
    return record;
}

size_t _kiv_stream_write(kiv_stream* stream, const char* bytes, size_t count) {
    if (!bytes || !count || !stream->ops->write) return 0;
    stream->flags &= ~uint32_t{STREAM_FLAG_INHERITED};
    size_t done = stream->writefilters.head ? write_filtered(stream, bytes, count)
                                            : kiv_stream_write_unfiltered(stream, bytes, count);
    if (done) stream->flags |= STREAM_FLAG_WAS_WRITTEN;
    return done;
}

int _kiv_stream_putc(kiv_stream* stream, int c) {
    char byte = static_cast<char>(c);
    return _kiv_stream_write(stream, &byte, 1) ? 1 : -1;
}

int _kiv_stream_puts(kiv_stream* stream, const char* text) {
    size_t length = std::strlen(text);
    return length && _kiv_stream_write(stream, text, length) == length && _kiv_stream_write(stream, "\n", 1);
}

size_t _kiv_stream_printf(kiv_stream* stream, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text;
    size_t length = vorn_vspprintf(&text, 0, format, arguments);
    va_end(arguments);
    size_t written = _kiv_stream_write(stream, text, length);
    _efree(text);
    return written;
}

int _kiv_stream_flush(kiv_stream* stream, int closing) {
    if (stream->flags & STREAM_FLAG_INHERITED) return 0;
    const bool written = flush_filters(stream, closing ? PSFS_FLAG_FLUSH_CLOSE : PSFS_FLAG_FLUSH_INC);
    const int result = flush_kind(stream);
    return written ? result : -1;
}

int _kiv_stream_seek(kiv_stream* stream, int64_t offset, int whence) {
    if (stream->fclose_stdiocast == 2) std::fflush(stream->stdiocast); // what was written through it comes first

    if (!(stream->flags & STREAM_FLAG_NO_BUFFER)) {
        auto buffered = static_cast<int64_t>(kiv_stream_buffered(stream));
        int64_t ahead = whence == SEEK_CUR ? offset : whence == SEEK_SET ? offset - stream->position : 0;
        if (ahead > 0 && ahead <= buffered) {
            take(stream, static_cast<size_t>(ahead));
            stream->eof = 0;
            return 0;
        }
    }

    if (kiv_stream_can_seek(stream)) {
        if (stream->writefilters.head) _kiv_stream_flush(stream, 0);
        // A kind that lost its position still knows where it stands.
        if (whence == SEEK_CUR && _kiv_stream_tell(stream) >= 0) {
            whence = SEEK_SET;
            if (__builtin_add_overflow(stream->position, offset, &offset)) return -1;
        }
        int64_t before = stream->position;
        int result = stream->ops->seek(stream, offset, whence, &stream->position);
        if (kiv_stream_can_seek(stream) || result == 0) {
            if (result == 0) stream->eof = 0;
            // After a refusal that moved nothing, what was read ahead still comes next.
            if (result == 0 || stream->position != before) kiv_stream_drop_buffer(stream);
            return result;
        }
    } else if (whence == SEEK_CUR && offset >= 0) {
        char skipped[1024];
        while (offset > 0) {
            size_t got =
                _kiv_stream_read(stream, skipped, std::min<size_t>(sizeof skipped, static_cast<size_t>(offset)));
            if (!got) return -1;
            offset -= static_cast<int64_t>(got);
        }
        stream->eof = 0;
        return 0;
    }
    if (whence == SEEK_SET && offset == stream->position) { // no move
        stream->eof = 0;
        return 0;
    }
    kiv_warn("stream does not support seeking");
    return -1;
}

int64_t _kiv_stream_tell(kiv_stream* stream) {
    locate_appended(stream, false);
    return stream->position;
}

int _kiv_stream_eof(kiv_stream* stream) {
    if (kiv_stream_buffered(stream)) return 0;
    if (!stream->eof && _kiv_stream_set_option(stream, STREAM_OPTION_LIVENESS, 0, nullptr) == STREAM_OPTION_ERR) {
        stream->eof = 1;
        // No read will find the end now, and the filters still have to give what they hold back.
        kiv_stream_bucket_brigade nothing{};
        filter_into_buffer(stream, &nothing, PSFS_FLAG_FLUSH_CLOSE);
    }
    return stream->eof && !kiv_stream_buffered(stream);
}

int _kiv_stream_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    if (stream->ops->set_option) {
        int result = stream->ops->set_option(stream, option, value, pointer);
        if (result != STREAM_OPTION_NOT_IMPLEMENTED) return result;
    }
    switch (option) {
    case STREAM_OPTION_READ_BUFFER:
        if (value == STREAM_BUFFER_NONE) stream->flags |= STREAM_FLAG_NO_BUFFER;
        else stream->flags &= ~uint32_t{STREAM_FLAG_NO_BUFFER};
        return STREAM_OPTION_OK;
    case STREAM_OPTION_CHUNK_SIZE:
        if (value <= 0) return STREAM_OPTION_ERR; // nothing could be read any more
        return static_cast<int>(std::min<size_t>(std::exchange(stream->chunk_size, value), INT32_MAX));
    default: return STREAM_OPTION_NOT_IMPLEMENTED;
    }
}

int _kiv_stream_truncate_set_size(kiv_stream* stream, size_t size) {
    return _kiv_stream_set_option(stream, STREAM_OPTION_TRUNCATE, 1, &size);
}

int _kiv_stream_stat(kiv_stream* stream, kiv_stream_statbuf* ssb) {
    *ssb = {};
    kiv_stream_wrapper* wrapper = stream->wrapper;
    if (wrapper && wrapper->wops->stream_stat) return wrapper->wops->stream_stat(wrapper, stream, ssb);
    if (!stream->ops->stat) return -1;
    return stream->ops->stat(stream, ssb);
}
}
