// The script functions that open, read, write, position, lock and close streams, and those on whole files.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/path.h"
#include "ext/standard/strings/scanf.h"
#include "ext/standard/strings/strip_tags.h"
#include "file.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/streams/kiv_streams.h"

namespace {

// Reads the arguments, of which the first is a stream. Null after a report. The result is false until the function
// knows better.
template <class... To> kiv_stream* read_handle(vorn_execute_data* frame, vval* return_value, To&&... more) {
    return_value->set_false();
    vorn_resource* handle;
    return read_args(frame, handle, more...) ? kiv_given_stream(handle) : nullptr;
}

kiv_stream* open_path(const vorn_string* path, const char* mode, bool use_include_path, kiv_stream_context* context) {
    int options = STREAM_REPORT_ERRORS | (use_include_path ? STREAM_USE_PATH : 0);
    return _kiv_stream_open_wrapper_ex(path->bytes, mode, options, nullptr, context);
}

vorn_string* read_rest(kiv_stream* stream, size_t max_length = STREAM_COPY_ALL) { // never null
    vorn_string* text = _kiv_stream_copy_to_mem(stream, max_length, false);
    return text ? text : vorn_empty_string;
}

// Ends the reading of a whole file. A part must not pass for all of it, so the result becomes false when the file is
// damaged or a download has stalled.
void close_whole_file(kiv_stream* stream, vval* result) {
    const vval failure = vorn_bool_value(false);
    if (stream->flags & STREAM_FLAG_CORRUPT || kiv_stream_has_stalled(stream)) vval_replace(result, &failure);
    kiv_stream_close(stream);
}

void fn_fopen(vorn_execute_data* frame, vval* return_value) {
    vorn_string *filename, *mode;
    bool use_include_path = false;
    vorn_resource* context = nullptr;
    return_value->set_false();
    if (!read_args(frame, as_path(filename), mode, OPTIONAL, use_include_path, or_null(context))) return;
    if (kiv_stream* stream = open_path(filename, mode->bytes, use_include_path, kiv_context_of(context)))
        kiv_stream_to_vval(stream, return_value);
}

void fn_tmpfile(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (kiv_stream* stream = _kiv_stream_fopen_tmpfile()) kiv_stream_to_vval(stream, return_value);
    else return_value->set_false();
}

void fn_popen(vorn_execute_data* frame, vval* return_value) {
    vorn_string *command, *mode;
    if (!read_args(frame, as_path(command), mode)) return;
    return_value->set_false();
    char* system_mode = _estrndup(mode->bytes, mode->len); // which knows no "b"
    if (char* b = std::strchr(system_mode, 'b')) std::memmove(b, b + 1, std::strlen(b));
    if (FILE* file = popen(command->bytes, system_mode)) {
        fcntl(fileno(file), F_SETFD, FD_CLOEXEC); // or the command would wait for other programs that have its pipe
        kiv_stream_to_vval(_kiv_stream_fopen_from_pipe(file, mode->bytes), return_value);
    } else kiv_error_docref2(nullptr, command->bytes, system_mode, E_WARNING, "%s", std::strerror(errno));
    _efree(system_mode);
}

// Directories are for closedir to close.
bool may_close(const kiv_stream* stream) {
    if (kiv_script_may_close(stream) && !(stream->flags & STREAM_FLAG_IS_DIR)) return true;
    kiv_warn("%d is not a valid stream resource", stream->res->handle);
    return false;
}

// What the close of a pipe to a program returns is no verdict on the data: it is the exit status, and −1 when the
// script ignores SIGCHLD or has waited for the program itself. Only filters have anything left to write then.
bool close_may_lose_data(const kiv_stream* stream) {
    const bool is_to_program =
        stream->ops == &kiv_stream_stdio_ops && static_cast<kiv_stdio_stream_data*>(stream->abstract)->is_process_pipe;
    return (!is_to_program || stream->writefilters.head) && std::strpbrk(stream->mode, "waxc+");
}

void fn_fclose(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_handle(frame, return_value);
    if (!stream || !may_close(stream)) return;
    const bool may_lose_data = close_may_lose_data(stream);
    const int how = stream->is_persistent ? STREAM_FREE_CLOSE_PERSISTENT : STREAM_FREE_CLOSE;
    return_value->set_bool(_kiv_stream_free(stream, STREAM_FREE_KEEP_RESOURCE | how) >= 0 || !may_lose_data);
}

// The result is the program's exit status.
void fn_pclose(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_handle(frame, return_value);
    if (!stream || !may_close(stream)) return;
    file_globals.pclose_wait = 1;
    vorn_list_close(stream->res);
    file_globals.pclose_wait = 0;
    return_value->set_long(file_globals.pclose_ret);
}

bool is_length(int64_t length) {
    if (length > 0) return true;
    kiv_warn("Length parameter must be greater than 0");
    return false;
}

// A line for fgets and fgetss, whose length counts a NUL; null: none, or after a warning.
vorn_string* read_line(kiv_stream* stream, bool has_length, int64_t length) {
    if (!has_length) return kiv_stream_read_line(stream, SIZE_MAX);
    return is_length(length) ? kiv_stream_read_line(stream, static_cast<size_t>(length) - 1) : nullptr;
}

void fn_fgets(vorn_execute_data* frame, vval* return_value) {
    int64_t length = 0;
    kiv_stream* stream = read_handle(frame, return_value, OPTIONAL, length);
    if (!stream) return;
    if (vorn_string* line = read_line(stream, frame->num_args() > 1, length)) return_value->set_string(line);
}

void fn_fgetss(vorn_execute_data* frame, vval* return_value) {
    int64_t length = 0;
    std::string_view allowed;
    kiv_stream* stream = read_handle(frame, return_value, OPTIONAL, length, allowed);
    if (!stream) return;
    vorn_string* line = read_line(stream, frame->num_args() > 1, length);
    if (!line) return;
    line = vorn_string_separate(line);
    size_t left = kiv_strip_tags(line->bytes, line->len, &stream->fgetss_state, allowed.data(), allowed.size());
    return_value->set_string(vorn_string_resize(line, left));
}

void fn_fgetc(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_handle(frame, return_value);
    if (!stream) return;
    if (int c = _kiv_stream_getc(stream); c >= 0) return_value->set_interned(vorn_one_char_string[c]);
}

void fn_fscanf(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    vorn_string* format;
    std::span<vval> variables;
    if (!read_args(frame, handle, format, variables)) return;
    return_value->set_false();
    kiv_stream* stream = kiv_given_stream(handle, "File-Handle");
    vorn_string* line = stream ? kiv_stream_read_line(stream, SIZE_MAX) : nullptr;
    if (!line) return;
    kiv_sscanf_internal(line->bytes, format->bytes, static_cast<int>(variables.size()), variables.data(), 0,
                        return_value);
    vorn_string_release(line);
}

void fn_fread(vorn_execute_data* frame, vval* return_value) {
    int64_t length;
    if (kiv_stream* stream = read_handle(frame, return_value, length)) kiv_fread(stream, length, return_value);
}

void fn_feof(vorn_execute_data* frame, vval* return_value) {
    if (kiv_stream* stream = read_handle(frame, return_value)) return_value->set_bool(_kiv_stream_eof(stream));
}

void fn_fpassthru(vorn_execute_data* frame, vval* return_value) {
    if (kiv_stream* stream = read_handle(frame, return_value))
        return_value->set_long(static_cast<int64_t>(_kiv_stream_passthru(stream)));
}

void fn_fwrite(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    std::string_view text;
    int64_t length = INT64_MAX;
    return_value->set_false();
    if (!read_args(frame, handle, text, OPTIONAL, length)) return;
    size_t count = length > 0 ? std::min(static_cast<size_t>(length), text.size()) : 0;
    if (!count) return return_value->set_long(0); // whatever the handle is
    if (kiv_stream* stream = kiv_given_stream(handle))
        return_value->set_long(static_cast<int64_t>(_kiv_stream_write(stream, text.data(), count)));
}

void fn_fflush(vorn_execute_data* frame, vval* return_value) {
    if (kiv_stream* stream = read_handle(frame, return_value)) return_value->set_bool(!_kiv_stream_flush(stream, 0));
}

void fn_ftruncate(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    int64_t size;
    return_value->set_false();
    if (!read_args(frame, handle, size)) return;
    if (size < 0) return kiv_warn("Negative size is not supported");
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    if (_kiv_stream_set_option(stream, STREAM_OPTION_TRUNCATE, 0, nullptr) != STREAM_OPTION_OK)
        return kiv_warn("Can't truncate this stream!");
    return_value->set_bool(_kiv_stream_truncate_set_size(stream, static_cast<size_t>(size)) == STREAM_OPTION_OK);
}

void fn_rewind(vorn_execute_data* frame, vval* return_value) {
    if (kiv_stream* stream = read_handle(frame, return_value))
        return_value->set_bool(_kiv_stream_seek(stream, 0, SEEK_SET) != -1);
}

void fn_ftell(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_handle(frame, return_value);
    if (!stream) return;
    if (int64_t position = _kiv_stream_tell(stream); position != -1) return_value->set_long(position);
}

void fn_fseek(vorn_execute_data* frame, vval* return_value) {
    int64_t offset, whence = SEEK_SET;
    if (kiv_stream* stream = read_handle(frame, return_value, offset, OPTIONAL, whence))
        return_value->set_long(_kiv_stream_seek(stream, offset, static_cast<int>(whence)));
}

void fn_fstat(vorn_execute_data* frame, vval* return_value) {
    kiv_stream_statbuf ssb;
    kiv_stream* stream = read_handle(frame, return_value);
    if (stream && _kiv_stream_stat(stream, &ssb) == 0) kiv_stat_to_array(&ssb, return_value);
}

void fn_flock(vorn_execute_data* frame, vval* return_value) {
    static constexpr int system_locks[] = {0, LOCK_SH, LOCK_EX, LOCK_UN};
    vorn_resource* handle;
    int64_t operation;
    vval* would_block = nullptr;
    if (!read_args(frame, handle, operation, OPTIONAL, by_ref(would_block))) return;
    return_value->set_false();
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    int lock = system_locks[operation & 3];
    if (!lock) return kiv_warn("Illegal operation argument");
    auto report = [=](int64_t blocked) {
        if (!would_block) return;
        vval answer = vorn_long_value(blocked);
        vval_replace(would_block, &answer);
    };
    report(0);
    if (operation & FILE_LOCK_NB) lock |= LOCK_NB;
    if (_kiv_stream_set_option(stream, STREAM_OPTION_LOCKING, lock, nullptr) == STREAM_OPTION_OK)
        return return_value->set_true();
    if (errno == EWOULDBLOCK) report(1);
}

void fn_readfile(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    bool use_include_path = false;
    vorn_resource* context = nullptr;
    return_value->set_false();
    if (!read_args(frame, as_path(filename), OPTIONAL, use_include_path, or_null(context))) return;
    kiv_stream* stream = open_path(filename, "rb", use_include_path, kiv_context_of(context));
    if (!stream) return;
    return_value->set_long(static_cast<int64_t>(_kiv_stream_passthru(stream)));
    close_whole_file(stream, return_value);
}

void fn_file_get_contents(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    bool use_include_path = false;
    vorn_resource* context = nullptr;
    int64_t offset = 0, max_length = 0;
    if (!read_args(frame, as_path(filename), OPTIONAL, use_include_path, or_null(context), offset, max_length)) return;
    return_value->set_false();
    if (max_length < 0) return kiv_warn("length must be greater than or equal to zero");
    kiv_stream* stream = open_path(filename, "rb", use_include_path, kiv_context_of(context));
    if (!stream) return;
    if (offset && _kiv_stream_seek(stream, offset, offset > 0 ? SEEK_SET : SEEK_END) < 0) {
        kiv_warn("Failed to seek to position %ld in the stream", offset);
        kiv_stream_close(stream);
        return;
    }
    if (max_length > INT32_MAX) {
        kiv_warn("maxlen truncated from %ld to %d bytes", max_length, INT32_MAX);
        max_length = INT32_MAX;
    }
    bool limited = frame->num_args() > 4;
    return_value->set_string(read_rest(stream, limited ? static_cast<size_t>(max_length) : STREAM_COPY_ALL));
    close_whole_file(stream, return_value);
}

// Writes a value's text; −1 after a warning.
int64_t put_text(kiv_stream* stream, std::string_view text) {
    size_t written = text.empty() ? 0 : _kiv_stream_write(stream, text.data(), text.size());
    if (written == text.size()) return static_cast<int64_t>(written);
    kiv_warn("Only %zu of %zu bytes written, possibly out of free disk space", written, text.size());
    return -1;
}

int64_t put_array(kiv_stream* stream, const vorn_array* array, const char* filename) {
    int64_t total = 0;
    for (vorn_hash_bucket& bucket : vorn_each(array)) {
        vorn_string* text = vval_get_string(&bucket.val);
        size_t length = text->len;
        bool complete = !length || _kiv_stream_write(stream, text->bytes, length) == length;
        vorn_string_release(text);
        if (executor_globals.exception) return -1;
        if (!complete) {
            kiv_warn("Failed to write %zu bytes to %s", length, filename);
            return -1;
        }
        total += static_cast<int64_t>(length);
    }
    return total;
}

int64_t put_stream(kiv_stream* stream, kiv_stream* source) {
    size_t copied;
    if (_kiv_stream_copy_to_stream_ex(source, stream, STREAM_COPY_ALL, &copied) != SUCCESS) {
        kiv_stream_has_stalled(source);
        return -1;
    }
    if (copied <= INT64_MAX) return static_cast<int64_t>(copied);
    kiv_warn("content truncated from %zu to %ld bytes", copied, INT64_MAX);
    return INT64_MAX;
}

int64_t put_value(kiv_stream* stream, vval* data, const char* filename) {
    if (data->is_array()) return put_array(stream, data->arr, filename);
    vval text;
    if (!data->is_object()) vval_copy(&text, data);
    else if (!data->obj->handlers->cast_object || data->obj->handlers->cast_object(data, &text, VVAL_STRING) != SUCCESS)
        return -1;
    convert_to_string(&text);
    int64_t written = put_text(stream, vorn_view(text.str));
    vval_release(&text);
    return written;
}

// Exclusively, and emptied only then.
bool lock_and_truncate(kiv_stream* stream, bool truncate) {
    void* question = reinterpret_cast<void*>(1);
    if (_kiv_stream_set_option(stream, STREAM_OPTION_LOCKING, 0, question) != STREAM_OPTION_OK ||
        _kiv_stream_set_option(stream, STREAM_OPTION_LOCKING, LOCK_EX, nullptr) != STREAM_OPTION_OK) {
        kiv_warn("Exclusive locks are not supported for this stream");
        return false;
    }
    if (truncate) _kiv_stream_truncate_set_size(stream, 0);
    return true;
}

void fn_file_put_contents(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    vval* data;
    int64_t flags = 0;
    vorn_resource* context_resource = nullptr;
    if (!read_args(frame, as_path(filename), data, OPTIONAL, flags, or_null(context_resource))) return;
    return_value->set_false();
    data = vval_deref(data);
    kiv_stream* source = data->is_resource() ? kiv_given_stream(data->res) : nullptr;
    if (data->is_resource() && !source) return;

    kiv_stream_context* context =
        context_resource || !(flags & FILE_NO_DEFAULT_CONTEXT) ? kiv_context_of(context_resource) : nullptr;
    bool append = flags & FILE_APPEND, lock = flags & LOCK_EX;
    if (lock && !append && std::strstr(filename->bytes, "://") && !vorn_starts_with_ci(filename->bytes, "file://"))
        return kiv_warn("Exclusive locks may only be set for regular files");
    kiv_stream* stream = open_path(filename,
                                   append ? "ab"
                                   : lock ? "cb"
                                          : "wb",
                                   flags & FILE_USE_INCLUDE_PATH, context);
    if (!stream) return;
    if (!lock || lock_and_truncate(stream, !append)) {
        int64_t written = source ? put_stream(stream, source) : put_value(stream, data, filename->bytes);
        if (written >= 0) return_value->set_long(written);
    }
    if (kiv_stream_close(stream) < 0) return_value->set_false();
}

void fn_file(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    int64_t flags = 0;
    vorn_resource* context_resource = nullptr;
    if (!read_args(frame, as_path(filename), OPTIONAL, flags, or_null(context_resource))) return;
    return_value->set_false();
    constexpr int known_flags =
        FILE_USE_INCLUDE_PATH | FILE_IGNORE_NEW_LINES | FILE_SKIP_EMPTY_LINES | FILE_NO_DEFAULT_CONTEXT;
    if (flags < 0 || flags > known_flags) return kiv_warn("'%ld' flag is not supported", flags);

    kiv_stream_context* context =
        context_resource || !(flags & FILE_NO_DEFAULT_CONTEXT) ? kiv_context_of(context_resource) : nullptr;
    kiv_stream* stream = open_path(filename, "rb", flags & FILE_USE_INCLUDE_PATH, context);
    if (!stream) return;
    array_init(return_value);
    vorn_string* text = read_rest(stream);
    auto add = [=](const char* from, const char* to) {
        vval line;
        line.set_string(vorn_string_init_fast(from, static_cast<size_t>(to - from)));
        vorn_hash_next_index_insert_new(return_value->arr, &line);
    };
    const char *from = text->bytes, *end = from + text->len;
    const char* eol = kiv_stream_locate_eol(stream, text);
    char marker = eol ? *eol : '\n';
    bool keep_marker = !(flags & FILE_IGNORE_NEW_LINES);
    for (; eol; eol = static_cast<const char*>(std::memchr(from, marker, static_cast<size_t>(end - from)))) {
        const char* to = eol + keep_marker;
        if (!keep_marker && marker == '\n' && to > from && to[-1] == '\r') --to;
        if (to > from || !(flags & FILE_SKIP_EMPTY_LINES)) add(from, to);
        from = eol + 1;
    }
    if (from < end) add(from, end);
    vorn_string_release(text);
    close_whole_file(stream, return_value);
}

void fn_tempnam(vorn_execute_data* frame, vval* return_value) {
    vorn_string *dir, *prefix;
    if (!read_args(frame, as_path(dir), as_path(prefix))) return;
    return_value->set_false();
    const char* folder = dir->bytes;
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&folder, room)) return;
    vorn_string* name = kiv_basename(prefix->bytes, prefix->len, nullptr, 0);
    if (name->len > 64) name = vorn_string_resize(name, 63);
    vorn_string* path;
    int fd = kiv_open_temporary_fd_ex(folder, name->bytes, &path, KIV_TMP_FILE_OPEN_BASEDIR_CHECK);
    vorn_string_release(name);
    if (fd < 0) return;
    close(fd);
    return_value->set_string(path);
}

} // namespace

void kiv_fread(kiv_stream* stream, int64_t length, vval* result) {
    if (!is_length(length)) return result->set_false();
    // Scripts ask a socket for the long rest of a message again and again, and get a piece at a time.
    const size_t size = std::min(static_cast<size_t>(length), kiv_stream_most_per_read(stream));
    vorn_string* text = vorn_string_alloc(size);
    size_t got = _kiv_stream_read(stream, text->bytes, size);
    if (got < size / 2) text = vorn_string_resize(text, got);
    text->len = got;
    text->bytes[got] = 0;
    result->set_new_string(text);
}

void kiv_stat_to_array(const struct stat* ssb, vval* array) {
    static constexpr const char* names[] = {"dev",  "ino",   "mode",  "nlink", "uid",     "gid",   "rdev",
                                            "size", "atime", "mtime", "ctime", "blksize", "blocks"};
    const int64_t values[] = {static_cast<int64_t>(ssb->st_dev),
                              static_cast<int64_t>(ssb->st_ino),
                              ssb->st_mode,
                              static_cast<int64_t>(ssb->st_nlink),
                              ssb->st_uid,
                              ssb->st_gid,
                              static_cast<int64_t>(ssb->st_rdev),
                              ssb->st_size,
                              ssb->st_atime,
                              ssb->st_mtime,
                              ssb->st_ctime,
                              ssb->st_blksize,
                              ssb->st_blocks};
    array_init(array, 2 * std::size(names));
    for (int64_t value : values) add_next_index_long(array, value);
    for (size_t i = 0; i < std::size(names); ++i) add_assoc_long(array, names[i], values[i]);
}

extern const vorn_function_entry kiv_functions_file_stream[] = {
    function<"fopen($filename, $mode, $use_include_path=, $context=)">(fn_fopen),
    function<"fclose($handle)">(fn_fclose),
    function<"popen($command, $mode)">(fn_popen),
    function<"pclose($handle)">(fn_pclose),
    function<"tmpfile()">(fn_tmpfile),
    function<"tempnam($dir, $prefix)">(fn_tempnam),
    function<"feof($handle)">(fn_feof),
    function<"fgetc($handle)">(fn_fgetc),
    function<"fgets($handle, $length=)">(fn_fgets),
    function<"fgetss($handle, $length=, $allowable_tags=)">(fn_fgetss, VORN_FN_DEPRECATED),
    function<"fscanf($handle, $format, &...$vars)">(fn_fscanf),
    function<"fread($handle, $length)">(fn_fread),
    function<"fwrite($handle, $string, $length=)">(fn_fwrite),
    function<"fputs($handle, $string, $length=)">(fn_fwrite),
    function<"fflush($handle)">(fn_fflush),
    function<"ftruncate($handle, $size)">(fn_ftruncate),
    function<"rewind($handle)">(fn_rewind),
    function<"ftell($handle)">(fn_ftell),
    function<"fseek($handle, $offset, $whence=)">(fn_fseek),
    function<"fstat($handle)">(fn_fstat),
    function<"flock($handle, $operation, &$wouldblock=)">(fn_flock),
    function<"fpassthru($handle)">(fn_fpassthru),
    function<"readfile($filename, $use_include_path=, $context=)">(fn_readfile),
    function<"file_get_contents($filename, $use_include_path=, $context=, $offset=, $maxlen=)">(fn_file_get_contents),
    function<"file_put_contents($filename, $data, $flags=, $context=)">(fn_file_put_contents),
    function<"file($filename, $flags=, $context=)">(fn_file),
    function_table_end,
};
