// Compressed files: the wrapper compress.zlib://, and the functions that open files through it.
#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "main/kiv.h"
#include "main/streams/nested_urls.h"
#include "zlib_module.h"

namespace {

// zlib reads and writes a descriptor of its own, which is a copy of the inner stream's.
struct kiv_gz_stream_data {
    gzFile file;
    int descriptor;
    kiv_stream* inner;
};

gzFile file_of(kiv_stream* stream) { return static_cast<kiv_gz_stream_data*>(stream->abstract)->file; }
// gzread and gzwrite return an int, so a larger count is cut to 2147483647 and the caller gets a
// short result.
unsigned piece_of(size_t count) { return static_cast<unsigned>(std::min<size_t>(count, INT_MAX)); }

size_t gz_write(kiv_stream* stream, const char* bytes, size_t count) {
    return static_cast<size_t>(std::max(gzwrite(file_of(stream), bytes, piece_of(count)), 0));
}

// What was read before a fault is handed out, and the read after that reports it.
size_t gz_read(kiv_stream* stream, char* buffer, size_t count) {
    int got = gzread(file_of(stream), buffer, piece_of(count)), status;
    gzerror(file_of(stream), &status);
    // After a fault behind good bytes eof stays unset, so that the caller comes back and gets the
    // error below.
    if (got > 0 || status == Z_OK) {
        if (got < 0 || (status == Z_OK && gzeof(file_of(stream)))) stream->eof = 1;
        return static_cast<size_t>(std::max(got, 0));
    }
    // The first report sets eof, so later reads of a damaged file fail without a second warning.
    bool is_reported = stream->eof;
    stream->eof = 1;
    stream->flags |= STREAM_FLAG_CORRUPT;
    // A file cut short gives Z_BUF_ERROR, whose text would speak of a buffer, so it is shown as a
    // data error.
    if (!is_reported) kiv_warn("%s", zError(status == Z_BUF_ERROR ? Z_DATA_ERROR : status));
    return SIZE_MAX;
}

int gz_close(kiv_stream* stream, int close_handle) {
    // Copied, because the block is freed before its members are used.
    auto data = *static_cast<kiv_gz_stream_data*>(stream->abstract);
    _efree(stream->abstract);
    // In a forked child the file's end is the parent's to write, but zlib writes it always: so that has to fail.
    const bool is_abandoned = data.file && stream->flags & STREAM_FLAG_INHERITED && *stream->mode != 'r';
    // gzclose then finds its descriptor closed and can't write the rest, but still frees its
    // memory. That failure is wanted, so the result becomes 0 below and no warning appears.
    if (is_abandoned) close(data.descriptor);
    int result = data.file ? gzclose(data.file) : -1;
    if (is_abandoned) result = 0;
    int inner_result =
        _kiv_stream_free_enclosed(data.inner, close_handle ? STREAM_FREE_CLOSE : STREAM_FREE_CLOSE_CASTED);
    // zlib holds bytes back until now, and few look at the result of closing a stream.
    if (data.file && result == Z_ERRNO && *stream->mode != 'r')
        kiv_warn("The compressed data could not be written, possibly out of free disk space");
    // An error from either side wins over success: 0 and -1 give -1.
    return std::min(result, inner_result);
}

int gz_flush(kiv_stream* stream) { return gzflush(file_of(stream), Z_SYNC_FLUSH); }

// Offsets count uncompressed bytes. Their total isn't known before everything is unpacked, so
// there is no end to seek from. On failure new_offset is left alone.
int gz_seek(kiv_stream* stream, int64_t offset, int whence, int64_t* new_offset) {
    if (whence == SEEK_END) {
        kiv_warn("SEEK_END is not supported");
        return -1;
    }
    int64_t reached = gzseek(file_of(stream), offset, whence);
    if (reached < 0) return -1;
    *new_offset = reached;
    return 0;
}

constexpr kiv_stream_ops kiv_stream_gzio_ops = {
    .write = gz_write, .read = gz_read, .close = gz_close, .flush = gz_flush, .label = "ZLIB", .seek = gz_seek};

// Takes off one scheme at most, in any letter case: "ZLIB:a.gz" and "a.gz" both give "a.gz". The
// result points into the path. A second scheme stays in place, which is how openings can nest.
const char* without_scheme(const char* path) {
    for (std::string_view scheme : {"compress.zlib://", "zlib:"})
        if (vorn_starts_with_ci(path, scheme)) return path + scheme.size();
    return path;
}

// zlib gets a copy because gzclose closes what it was given, while the inner stream closes its own
// descriptor. On failure the file stays null, and no copy is left open.
void open_copy(kiv_gz_stream_data* data, int descriptor, const char* mode) {
    data->descriptor = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    if (data->descriptor < 0) return;
    data->file = gzdopen(data->descriptor, mode);
    if (!data->file) close(data->descriptor);
}

// Opens the inner stream, takes its descriptor and puts a gz stream on top. A failure before the
// outer stream exists closes the inner one directly.
kiv_stream* kiv_stream_gzopen(kiv_stream_wrapper*, const char* path, const char* mode, int options,
                              vorn_string** opened_path, kiv_stream_context* context) {
    auto refuse = [=](const char* message) -> kiv_stream* {
        if (options & STREAM_REPORT_ERRORS) kiv_warn("%s", message);
        return nullptr;
    };
    if (std::strchr(mode, '+')) return refuse("cannot open a zlib stream for reading and writing at the same time!");
    if (kiv_url_is_nested_too_deeply(path, "compress.zlib://")) return refuse("URLs are nested too deeply");
    // What can't seek is read from a temporary copy. Bytes written to such a copy would go nowhere.
    int needs = *mode == 'r' ? STREAM_MUST_SEEK | STREAM_WILL_CAST : STREAM_WILL_CAST;
    kiv_stream* inner = _kiv_stream_open_wrapper_ex(without_scheme(path), mode, options | needs, opened_path, context);
    if (!inner) return nullptr;
    int descriptor;
    if (_kiv_stream_cast(inner, CAST_AS_FD, reinterpret_cast<void**>(&descriptor), true) != SUCCESS) {
        kiv_stream_close(inner);
        return nullptr;
    }

    // The stream comes first, so that a fatal error finds an owner for zlib's file.
    auto* data = emalloc<kiv_gz_stream_data>();
    *data = {nullptr, -1, inner};
    kiv_stream* stream = _kiv_stream_alloc(&kiv_stream_gzio_ops, data, nullptr, mode);
    stream->flags |= STREAM_FLAG_NO_BUFFER;
    kiv_stream_encloses(stream, inner);
    open_copy(data, descriptor, mode);
    if (!data->file) {
        // This runs gz_close, which frees data and the inner stream, so neither may be touched
        // afterwards.
        kiv_stream_close(stream);
        return refuse("gzopen failed");
    }
    vval* given = context ? kiv_stream_context_get_option(context, "zlib", "level") : nullptr;
    if (given && *mode != 'r') {
        int64_t level = vval_get_long(given);
        // The range is checked before the cast, as 4294967305 would pass for 9. A level set here
        // replaces a digit in the mode: "wb9" with level 1 compresses at 1. If it is out of range,
        // the stream goes on as it was opened.
        if (level < -1 || level > 9 || gzsetparams(data->file, static_cast<int>(level), Z_DEFAULT_STRATEGY) != Z_OK)
            vorn_error(E_WARNING, "failed setting compression level");
    }
    return stream;
}

constexpr kiv_stream_wrapper_ops wrapper_ops = {.stream_opener = kiv_stream_gzopen, .label = "ZLIB"};

// Null after a warning, and then the result is false.
kiv_stream* open_file(const vorn_string* path, const char* mode, int64_t use_include_path, vval* return_value) {
    // False stands from the start, so callers can just return when they get null.
    return_value->set_false();
    int options = STREAM_REPORT_ERRORS | (use_include_path ? STREAM_USE_PATH : 0);
    // Without a context no level option is looked up, and only the mode can set one.
    return kiv_stream_gzopen(nullptr, path->bytes, mode, options, nullptr, nullptr);
}

void fn_gzopen(vorn_execute_data* frame, vval* return_value) {
    vorn_string *path, *mode;
    int64_t use_include_path = 0;
    if (!read_args(frame, as_path(path), mode, OPTIONAL, use_include_path)) return;
    if (kiv_stream* stream = open_file(path, mode->bytes, use_include_path, return_value))
        kiv_stream_to_vval(stream, return_value);
}

void pass_through(kiv_stream* stream, vval* return_value) {
    return_value->set_long(static_cast<int64_t>(_kiv_stream_passthru(stream)));
}

void return_lines(kiv_stream* stream, vval* return_value) {
    // A file without lines gives an empty array, which sets it apart from the false of a failed
    // opening.
    array_init(return_value);
    while (vorn_string* line = kiv_stream_read_line(stream, SIZE_MAX)) add_next_index_str(return_value, line);
}

template <auto read> void fn_read_file(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    int64_t use_include_path = 0;
    if (!read_args(frame, as_path(path), OPTIONAL, use_include_path)) return;
    kiv_stream* stream = open_file(path, "rb", use_include_path, return_value);
    if (!stream) return;
    read(stream, return_value);
    const vval failure = vorn_bool_value(false);
    // What was read so far gives way to false, though bytes already passed through stay printed.
    // The flags must be looked at before the stream is closed.
    if (stream->flags & STREAM_FLAG_READ_FAILED) vval_replace(return_value, &failure);
    kiv_stream_close(stream);
}

} // namespace

kiv_stream_wrapper kiv_stream_gzip_wrapper = {&wrapper_ops};

const vorn_function_entry kiv_zlib_file_functions[] = {
    function<"gzopen($filename, $mode, $use_include_path=)">(fn_gzopen),
    function<"readgzfile($filename, $use_include_path=)">(fn_read_file<pass_through>),
    function<"gzfile($filename, $use_include_path=)">(fn_read_file<return_lines>),
    function_table_end,
};
