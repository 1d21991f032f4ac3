// Plain files: streams over a descriptor or a FILE*.
#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/vorn_globals.h"
#include "main/kiv_basedir.h"
#include "stream_calls.h"

namespace {

// Reads, writes, seeks, locks and maps files through a descriptor or a FILE*, and opens them by
// path, search path, descriptor, FILE* or process pipe. Reads and writes use fd as long as it
// isn't negative; once stdio_cast has handed out a FILE* it sets fd to -1, and they go through
// that FILE*. A search runs from _kiv_stream_fopen_with_path to _kiv_stream_fopen, and the opening
// functions end in new_stdio_stream, which takes over the handle. The result of the last fstat is
// kept in sb, valid only while cached_fstat is set.
constexpr size_t MAX_MAPPED_FILE = 4 * 1024 * 1024;

kiv_stdio_stream_data* data_of(kiv_stream* stream) { return static_cast<kiv_stdio_stream_data*>(stream->abstract); }

// The FILE* is asked first because fd is -1 after a cast, though the descriptor is still open
// beneath it. The result can be negative, so callers that need a descriptor check it.
int fd_of(const kiv_stdio_stream_data* data) { return data->file ? fileno(data->file) : data->fd; }

bool refresh_stat(kiv_stdio_stream_data* data) {
    // A failed fstat clears the mark, so that report_failed_read doesn't judge by an old sb.
    data->cached_fstat = fstat(fd_of(data), &data->sb) == 0;
    return data->cached_fstat;
}

size_t stdio_write(kiv_stream* stream, const char* bytes, size_t count) {
    kiv_stdio_stream_data* data = data_of(stream);
    if (data->fd < 0) return data->file ? fwrite(bytes, 1, count, data->file) : 0;
    ssize_t written = vorn_uninterrupted([=] { return write(data->fd, bytes, count); });
    // A short write returns its real count, and a failed one returns 0 with the reason left in
    // errno.
    return written < 0 ? 0 : static_cast<size_t>(written);
}

// A disk or a share has failed in the middle of a file, whose part must not pass for all of it. Other errors only mean
// the end, such as that of a terminal whose other side is closed, or of a file in /proc with nothing to tell.
void report_failed_read(kiv_stream* stream) {
    // Taken first, since the calls below may change errno.
    const int error = errno;
    constexpr int failures[] = {EIO, ESTALE, ETIMEDOUT, ENOTCONN, ECONNABORTED, EHOSTDOWN};
    if (std::find(std::begin(failures), std::end(failures), error) == std::end(failures)) return;
    const kiv_stdio_stream_data* data = data_of(stream);
    // Only a file known not to be regular is let off here; without a valid sb the failure is still
    // reported.
    if (data->cached_fstat && !S_ISREG(data->sb.st_mode)) return;
    // Settings of the kernel and of devices that aren't set or don't apply give EIO, too.
    if (kiv_is_open_below("/sys/", data->fd) || kiv_is_open_below("/proc/sys/", data->fd)) return;
    stream->flags |= STREAM_FLAG_CORRUPT;
    kiv_warn("read failed: %s (%d)", std::strerror(error), error);
}

size_t stdio_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_stdio_stream_data* data = data_of(stream);
    if (data->fd < 0) {
        if (!data->file) return 0;
        size_t got = fread(buffer, 1, count, data->file);
        stream->eof = feof(data->file) != 0;
        return got;
    }
    if (stream->flags & STREAM_FLAG_DONT_WAIT) {
        // A poll without waiting returns 0 if nothing has arrived, and the read then gives 0 bytes
        // with eof unchanged. A hang-up or an error makes poll return more than 0, so the read
        // below finds out about it.
        pollfd waiting{data->fd, POLLIN, 0};
        if (poll(&waiting, 1, 0) == 0) return 0;
    }
    ssize_t got = vorn_uninterrupted([=] { return read(data->fd, buffer, count); });
    // The old eof must be saved before the next statement replaces it. A first EIO sets eof and
    // warns; a second finds eof set and stays quiet.
    const bool is_reported = stream->eof;
    // Zero bytes mean the end. EAGAIN only says that a descriptor that doesn't block has nothing
    // yet, so reading may go on later.
    stream->eof = got == 0 || (got < 0 && errno != EAGAIN && errno != EBADF);
    if (got < 0 && !is_reported) report_failed_read(stream);
    // A failure of -1 becomes SIZE_MAX, which the caller must tell from a count.
    return static_cast<size_t>(got);
}

// Closes by the outermost owner: pclose for a process, fclose for another FILE*, close for a bare
// descriptor. Both FILE* calls close the descriptor as well, so closing fd afterwards would hit a
// number that may already be in use again.
int close_handle(kiv_stdio_stream_data* data) {
    if (data->file && data->is_process_pipe) {
        errno = 0;
        int status = pclose(data->file);
        // A process that ends with exit(3) gives 3. One ended by a signal gives the raw status,
        // and so does a failed pclose, with -1.
        return WIFEXITED(status) ? WEXITSTATUS(status) : status;
    }
    if (data->file) return fclose(data->file);
    return data->fd >= 0 ? close(data->fd) : 0;
}

int stdio_close(kiv_stream* stream, int with_handle) {
    kiv_stdio_stream_data* data = data_of(stream);
    int result = 0;
    if (data->last_mapped_addr) munmap(data->last_mapped_addr, data->last_mapped_len);
    // Without with_handle the descriptor or FILE* lives on with someone else, so the temporary
    // file must stay too. The mapping and the stream's own data go in either case.
    if (with_handle) {
        result = close_handle(data);
        if (data->temp_name) unlink(data->temp_name->bytes);
    }
    vorn_string_release_maybe(data->temp_name);
    // Must match the pemalloc in new_stdio_stream, which chose persistent memory by whether there
    // was an id.
    pefree(data, stream->is_persistent);
    return result;
}

int stdio_flush(kiv_stream* stream) {
    FILE* file = data_of(stream)->file;
    // Only a FILE* holds bytes back in the process; writes to a descriptor have already reached
    // the kernel.
    return file ? std::fflush(file) : 0;
}

int stdio_seek(kiv_stream* stream, int64_t offset, int whence, int64_t* position) {
    kiv_stdio_stream_data* data = data_of(stream);
    // Set by mark_pipe for process pipes, FIFOs and handles that answered ESPIPE.
    if (data->is_pipe) {
        kiv_warn("cannot seek on a pipe");
        return -1;
    }
    if (data->fd < 0) {
        int result = fseeko(data->file, offset, whence);
        *position = ftello(data->file);
        return result;
    }
    off_t at = lseek(data->fd, offset, whence);
    if (at < 0) return -1;
    *position = at;
    return 0;
}

int stdio_cast(kiv_stream* stream, int cast_as, void** result) {
    kiv_stdio_stream_data* data = data_of(stream);
    if (cast_as == CAST_AS_STDIO) {
        // A null result asks whether a FILE* can be had, and must not create one.
        if (!result) return 0;
        if (!data->file) {
            char mode[5];
            // fdopen only knows modes that begin with r, w or a, while streams may also be opened
            // with x or c.
            kiv_stream_mode_sanitize(stream, mode);
            data->file = fdopen(data->fd, mode);
            if (!data->file) return -1;
        }
        *result = data->file;
        data->fd = -1; // from now on everything goes through the FILE*
        return 0;
    }
    if (cast_as != CAST_AS_FD && cast_as != CAST_AS_SELECT_FD) return -1;
    int fd = fd_of(data);
    if (fd < 0) return -1;
    // Bytes still in the FILE* must go out before the caller writes to the descriptor itself, or
    // they would land out of order. CAST_AS_SELECT_FD skips this.
    if (cast_as == CAST_AS_FD && data->file) std::fflush(data->file);
    // For descriptors the result must really point to an int, despite its type.
    if (result) *reinterpret_cast<int*>(result) = fd;
    return 0;
}

int stdio_stat(kiv_stream* stream, kiv_stream_statbuf* ssb) {
    kiv_stdio_stream_data* data = data_of(stream);
    // Asks the system each time, as the file may have changed since the last call; this also
    // renews sb for the other functions.
    if (!refresh_stat(data)) return -1;
    *ssb = data->sb;
    return 0;
}

int set_blocking(int fd, bool blocking) {
    int flags = fcntl(fd, F_GETFL);
    if (flags < 0) return STREAM_OPTION_ERR;
    int wanted = blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK;
    if (wanted != flags && fcntl(fd, F_SETFL, wanted) < 0) return STREAM_OPTION_ERR;
    // Tells the state before the call: 1 if the descriptor was blocking, 0 if not. The flag
    // belongs to the open file, so duplicates of the descriptor are changed with it.
    return !(flags & O_NONBLOCK);
}

int set_write_buffer(FILE* file, int mode, const size_t* size) {
    // Only a FILE* has a write buffer to set; a stream on a bare descriptor gives an error.
    if (!file) return STREAM_OPTION_ERR;
    switch (mode) {
    case STREAM_BUFFER_NONE: return setvbuf(file, nullptr, _IONBF, 0);
    case STREAM_BUFFER_LINE: return setvbuf(file, nullptr, _IOLBF, size ? *size : BUFSIZ);
    case STREAM_BUFFER_FULL: return setvbuf(file, nullptr, _IOFBF, size ? *size : BUFSIZ);
    default: return STREAM_OPTION_ERR;
    }
}

int map_range(kiv_stdio_stream_data* data, kiv_stream_mmap_range* range) {
    // Indexed by range->mode: 0 and 1 are private, 2 and 3 shared, and the odd ones can be
    // written. The order of the rows is therefore part of the interface.
    static constexpr struct {
        int protection, flags;
    } modes[] = {{PROT_READ, MAP_PRIVATE},
                 {PROT_READ | PROT_WRITE, MAP_PRIVATE},
                 {PROT_READ, MAP_SHARED},
                 {PROT_READ | PROT_WRITE, MAP_SHARED}};
    range->mapped = nullptr;
    if (!refresh_stat(data) || range->mode < 0 || range->mode >= static_cast<int>(std::size(modes)))
        return STREAM_OPTION_ERR;
    auto size = static_cast<size_t>(data->sb.st_size);
    range->offset = std::min(range->offset, size);
    // A length of 0 means up to the end, and one that is too long is cut. For 10000 bytes and
    // offset 5000, both 0 and 9000 become 5000. The offset was limited first, so the subtraction
    // can't wrap.
    if (!range->length || range->length > size - range->offset) range->length = size - range->offset;

    // Mappings start at a page.
    size_t before = range->offset % static_cast<size_t>(getpagesize()), length = before + range->length;
    void* mapped = mmap(nullptr, length, modes[range->mode].protection, modes[range->mode].flags, fd_of(data),
                        static_cast<off_t>(range->offset - before));
    if (mapped == MAP_FAILED) return STREAM_OPTION_ERR;
    // munmap needs the start of the page and the full length, not the pointer that the caller
    // gets.
    data->last_mapped_addr = static_cast<char*>(mapped);
    data->last_mapped_len = length;
    range->mapped = data->last_mapped_addr + before;
    return STREAM_OPTION_OK;
}

int handle_mapping(kiv_stdio_stream_data* data, int request, void* range) {
    switch (request) {
    case 0: // possible at all?
        // A file of exactly 4 MiB still passes. map_range doesn't check this limit, so callers
        // must ask first.
        return fd_of(data) >= 0 && refresh_stat(data) && static_cast<size_t>(data->sb.st_size) <= MAX_MAPPED_FILE
                   ? STREAM_OPTION_OK
                   : STREAM_OPTION_ERR;
    case 1: return map_range(data, static_cast<kiv_stream_mmap_range*>(range));
    case 2:
        if (!data->last_mapped_addr) return STREAM_OPTION_ERR;
        // The address is cleared so that neither a second request nor stdio_close unmaps it again.
        munmap(std::exchange(data->last_mapped_addr, nullptr), data->last_mapped_len);
        return STREAM_OPTION_OK;
    default: return STREAM_OPTION_NOT_IMPLEMENTED;
    }
}

int stdio_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    kiv_stdio_stream_data* data = data_of(stream);
    int fd = fd_of(data);
    switch (option) {
    case STREAM_OPTION_WRITE_BUFFER: return set_write_buffer(data->file, value, static_cast<size_t*>(pointer));
    case STREAM_OPTION_MMAP: return handle_mapping(data, value, pointer);
    case STREAM_OPTION_BLOCKING:
    case STREAM_OPTION_LOCKING:
    case STREAM_OPTION_TRUNCATE:
    case STREAM_OPTION_META_DATA:
        // These four act on the descriptor, so they fail here together without one. The two
        // options above check for themselves what they need.
        if (fd < 0) return STREAM_OPTION_ERR;
        break;
    default: return STREAM_OPTION_NOT_IMPLEMENTED;
    }

    if (option == STREAM_OPTION_BLOCKING) return set_blocking(fd, value);
    if (option == STREAM_OPTION_LOCKING) {
        if (reinterpret_cast<intptr_t>(pointer) == 1) return STREAM_OPTION_OK; // only a question
        if (flock(fd, value) != 0) return STREAM_OPTION_ERR;
        data->lock_flag = value;
        return STREAM_OPTION_OK;
    }
    if (option == STREAM_OPTION_TRUNCATE) {
        if (value == 0) return STREAM_OPTION_OK;
        if (value != 1) return STREAM_OPTION_NOT_IMPLEMENTED;
        // A size too large for off_t turns negative here, such as SIZE_MAX into -1, and is refused
        // before ftruncate.
        auto size = static_cast<off_t>(*static_cast<size_t*>(pointer));
        return size >= 0 && ftruncate(fd, size) == 0 ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
    }
    auto* array = static_cast<vval*>(pointer);
    add_assoc_bool(array, "timed_out", false);
    add_assoc_bool(array, "blocked", !(fcntl(fd, F_GETFL) & O_NONBLOCK));
    add_assoc_bool(array, "eof", stream->eof);
    return STREAM_OPTION_OK;
}

// Takes over the handle, and the temporary file if it has one: they go even if there is no memory for the stream.
kiv_stream* new_stdio_stream(kiv_stdio_stream_data handle, const char* mode, const char* persistent_id = nullptr) {
    handle.lock_flag = LOCK_UN;
    kiv_stream* stream;
    // A fatal error in either allocation doesn't come back to the caller, who could then not close
    // the handle. The second function does it instead, working on the local copy, since data may
    // not exist yet.
    vorn_undo_if_fatal(
        [&] {
            auto* data = static_cast<kiv_stdio_stream_data*>(pemalloc(sizeof handle, persistent_id != nullptr));
            *data = handle;
            stream = _kiv_stream_alloc(&kiv_stream_stdio_ops, data, persistent_id, mode);
        },
        [&] {
            if (persistent_id) return; // the list of persistent streams has it already
            close_handle(&handle);
            if (handle.temp_name) unlink(handle.temp_name->bytes);
        });
    return stream;
}

// Both marks belong together: is_pipe makes stdio_seek refuse, and the flag tells the code that
// only sees the stream.
void mark_pipe(kiv_stream* stream) {
    data_of(stream)->is_pipe = 1;
    stream->flags |= STREAM_FLAG_NO_SEEK;
}

// Where the handle stands; some can't tell, and can't be sought.
void find_position(kiv_stream* stream) {
    kiv_stdio_stream_data* data = data_of(stream);
    // The fstat comes first for a second reason: it fills sb, by which report_failed_read later
    // knows a regular file.
    if (refresh_stat(data) && S_ISFIFO(data->sb.st_mode)) return mark_pipe(stream);
    // What is only appended to stands at its end from the start.
    bool at_end = *stream->mode == 'a' && !std::strchr(stream->mode, '+');
    // For a file of 100 bytes just opened, "a" gives position 100 but "a+" gives 0, since reading
    // starts at the front.
    stream->position = data->file ? ftello(data->file) : lseek(data->fd, 0, at_end ? SEEK_END : SEEK_CUR);
    if (stream->position < 0 && errno == ESPIPE) {
        // The failed call left -1, which is no position; counting starts at 0 for sockets and the
        // like.
        stream->position = 0;
        mark_pipe(stream);
    }
}

// "./x" and "../x" mean the working directory, whatever the search path.
bool is_relative(const char* name) {
    // "./x" has one dot and "../x" two, each followed by a slash. ".hidden" has a dot but no slash
    // after it, so it is searched for like "x".
    size_t dots = std::strspn(name, ".");
    return dots && name[dots] == '/';
}

kiv_stream* open_guarded(const char* path, const char* mode, vorn_string** opened_path, int options) {
    char room[KIV_MAXPATHLEN];
    // The path is passed by address, so what is opened is the path as kiv_confine leaves it; room
    // must last until then.
    if (!(options & STREAM_SKIP_OPEN_BASEDIR) && !kiv_confine(&path, room)) return nullptr;
    return _kiv_stream_fopen(path, mode, opened_path, options);
}

} // namespace

bool kiv_is_open_below(std::string_view folder, int fd) {
    char link[32], path[16]; // more than its beginning isn't needed
    qz_kiv_snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    const ssize_t length = readlink(link, path, sizeof path);
    // readlink adds no zero byte, so the length bounds the text. The folder should end in a slash,
    // or "/sys" would match "/system" too, and must fit into 16 bytes. If the link can't be read,
    // the answer is false.
    return length > 0 && std::string_view{path, static_cast<size_t>(length)}.starts_with(folder);
}

extern "C" {

const kiv_stream_ops kiv_stream_stdio_ops = {stdio_write, stdio_read, stdio_close, stdio_flush,     "STDIO",
                                             stdio_seek,  stdio_cast, stdio_stat,  stdio_set_option};

// The first letter decides on creating and emptying, the rest may stand in any order. "w+" gives
// O_CREAT, O_TRUNC and O_RDWR; "x" fails if the file exists; "c" creates it but keeps its content.
// For an unknown letter open_flags stays untouched.
int kiv_stream_parse_fopen_modes(const char* mode, int* open_flags) {
    int flags;
    switch (*mode) {
    case 'r': flags = 0; break;
    case 'w': flags = O_CREAT | O_TRUNC; break;
    case 'a': flags = O_CREAT | O_APPEND; break;
    case 'x': flags = O_CREAT | O_EXCL; break;
    case 'c': flags = O_CREAT; break;
    default: return FAILURE;
    }
    flags |= std::strchr(mode, '+') ? O_RDWR : *mode == 'r' ? O_RDONLY : O_WRONLY;
    if (std::strchr(mode, 'e')) flags |= O_CLOEXEC;
    if (std::strchr(mode, 'n')) flags |= O_NONBLOCK;
    *open_flags = flags;
    return SUCCESS;
}

kiv_stream* _kiv_stream_fopen(const char* path, const char* mode, vorn_string** opened_path, int options) {
    int open_flags;
    if (kiv_stream_parse_fopen_modes(mode, &open_flags) != SUCCESS) {
        kiv_stream_wrapper_log_error(&kiv_plain_files_wrapper, options, "`%s' is not a valid mode for fopen", mode);
        return nullptr;
    }
    char real_path[KIV_MAXPATHLEN];
    if (options & STREAM_PATH_IS_REAL) {
        // kiv_strlcpy returns the full length of the source, so a result of at least the room
        // means that the path was cut and would name another file.
        if (kiv_strlcpy(real_path, path, sizeof real_path) >= sizeof real_path) {
            errno = ENAMETOOLONG;
            return nullptr;
        }
    } else if (!expand_filepath(path, real_path)) {
        return nullptr;
    }

    char* persistent_id = nullptr;
    if (options & STREAM_FOR_PERSISTENT) {
        // The open flags are part of the id, so the same path opened for reading and for writing
        // doesn't share one stream.
        vorn_spprintf(&persistent_id, 0, "streams_stdio_%d_%s", open_flags, real_path);
        kiv_stream* known = nullptr;
        int found = kiv_stream_from_persistent_id(persistent_id, &known);
        if (found < 2) {
            if (known && opened_path) *opened_path = vorn_string_init(real_path, false);
            _efree(persistent_id);
            return known;
        }
    }

    // What is open elsewhere and has no name is no script: the settings of its folder could not be found.
    if (options & STREAM_FOR_INCLUDE && std::string_view{real_path}.starts_with("/proc/")) open_flags |= O_NOFOLLOW;
    // O_CLOEXEC is added even without an 'e' in the mode, so programs started later don't inherit
    // the descriptor. The umask narrows 0666 for new files.
    int fd = open(real_path, open_flags | O_CLOEXEC, 0666);
    kiv_stream* stream = nullptr;
    if (fd >= 0) {
        // An include is examined before any stream exists, because opening a folder for reading
        // succeeds. If fstat fails, the file is let through.
        kiv_stdio_stream_data file{.fd = fd};
        if (!(options & STREAM_FOR_INCLUDE)) stream = _kiv_stream_fopen_from_fd(fd, mode, persistent_id);
        else if (!refresh_stat(&file) || S_ISREG(file.sb.st_mode)) stream = new_stdio_stream(file, mode, persistent_id);
        else { // scripts are regular files
            close(fd);
            // Set after close, which could change errno itself.
            errno = S_ISDIR(file.sb.st_mode) ? EISDIR : EINVAL;
        }
    }
    _efree(persistent_id);
    if (stream && opened_path) *opened_path = vorn_string_init(real_path, false);
    return stream;
}

kiv_stream* _kiv_stream_fopen_with_path(const char* name, const char* mode, const char* search_path,
                                        vorn_string** opened_path, int options) {
    if (opened_path) *opened_path = nullptr;
    if (!name) return nullptr;
    // Absolute names, those starting with dots and a slash, and calls without a search path go
    // straight to one file; the script's folder isn't tried for them.
    if (*name == '/' || is_relative(name) || !search_path || !*search_path)
        return open_guarded(name, mode, opened_path, options);

    auto try_folder = [=](std::string_view folder) -> kiv_stream* {
        char candidate[KIV_MAXPATHLEN];
        if (folder.empty()) return nullptr;
        int length = qz_kiv_snprintf(candidate, sizeof candidate, "%.*s/%s", static_cast<int>(folder.size()),
                                     folder.data(), name);
        if (length >= KIV_MAXPATHLEN) { // what is left would name another file
            kiv_error_docref0(nullptr, E_NOTICE, "%.*s/%s path was truncated to %d", static_cast<int>(folder.size()),
                              folder.data(), name, KIV_MAXPATHLEN);
            return nullptr;
        }
        const char* path = candidate;
        char room[KIV_MAXPATHLEN];
        // A folder that is refused only ends this attempt, and the search goes on with the next
        // one.
        if (!(options & STREAM_SKIP_OPEN_BASEDIR) && !kiv_confine(&path, room, false)) return nullptr;
        return _kiv_stream_fopen(path, mode, opened_path, options);
    };
    for (const char* folder = search_path; *folder;) {
        size_t length = std::strcspn(folder, ":");
        if (kiv_stream* stream = try_folder({folder, length})) return stream;
        // Steps over the colon only if there is one. In "/a:/b" the first step is 2 + 1 and
        // reaches "/b"; the second is 2 + 0 and reaches the end. Empty entries, as in "/a::/b",
        // are passed over by try_folder.
        folder += length + (folder[length] == ':');
    }
    if (!vorn_is_executing()) return nullptr;
    std::string_view script = vorn_get_executed_filename();
    size_t slash = script.rfind('/');
    // The last resort is the folder of the running script. A script name without a slash, or with
    // its only one at the front, gives none.
    return slash != script.npos && slash ? try_folder(script.substr(0, slash)) : nullptr;
}

kiv_stream* _kiv_stream_fopen_from_fd(int fd, const char* mode, const char* persistent_id) {
    kiv_stream* stream = new_stdio_stream({.fd = fd}, mode, persistent_id);
    find_position(stream);
    return stream;
}

kiv_stream* _kiv_stream_fopen_from_file(FILE* file, const char* mode) {
    // Both handles are filled in, so reads and writes use the descriptor, while closing goes
    // through fclose.
    kiv_stream* stream = new_stdio_stream({.file = file, .fd = fileno(file)}, mode);
    find_position(stream);
    return stream;
}

kiv_stream* _kiv_stream_fopen_from_pipe(FILE* file, const char* mode) {
    // The mark makes close_handle call pclose, so the FILE* must come from popen. A pipe has no
    // position, so find_position isn't needed.
    kiv_stream* stream = new_stdio_stream({.file = file, .fd = fileno(file), .is_process_pipe = 1}, mode);
    mark_pipe(stream);
    return stream;
}

kiv_stream* _kiv_stream_fopen_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path) {
    vorn_string* path = nullptr;
    int fd = kiv_open_temporary_fd(dir, prefix, &path);
    if (fd < 0) return nullptr;
    // The stream takes over path as temp_name, and stdio_close uses it to delete the file. The
    // file is new, so its position needs no look-up.
    kiv_stream* stream = new_stdio_stream({.fd = fd, .temp_name = path}, "r+b");
    stream->wrapper = &kiv_plain_files_wrapper;
    stream->orig_path = _estrndup(path->bytes, path->len);
    // The caller gets a reference of its own, as the stream releases its one on closing.
    if (opened_path) *opened_path = vorn_string_copy(path);
    return stream;
}

kiv_stream* _kiv_stream_fopen_tmpfile() { return _kiv_stream_fopen_temporary_file(nullptr, "kiv", nullptr); }
}
