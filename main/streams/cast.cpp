// What the system knows streams as: FILE*, descriptors, mapped memory. And streams made seekable by a copy.
#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "Vorn/vm/vorn_globals.h"
#include "socket_stream.h"
#include "stream_calls.h"

namespace {

constexpr size_t MAX_MAPPED = 4 * 1024 * 1024;
constexpr size_t SEEKABLE_MAX_MEMORY = 2 * 1024 * 1024;

// A FILE* that calls back into the stream.
ssize_t cookie_read(void* stream, char* buffer, size_t count) {
    return static_cast<ssize_t>(_kiv_stream_read(static_cast<kiv_stream*>(stream), buffer, count));
}
ssize_t cookie_write(void* stream, const char* bytes, size_t count) {
    return static_cast<ssize_t>(_kiv_stream_write(static_cast<kiv_stream*>(stream), bytes, count));
}
int cookie_seek(void* cookie, off64_t* position, int whence) {
    auto* stream = static_cast<kiv_stream*>(cookie);
    uint8_t kind = stream->fclose_stdiocast;
    stream->fclose_stdiocast = 0; // the stream's seek would flush the FILE*, which is why we are here
    int result = _kiv_stream_seek(stream, *position, whence);
    stream->fclose_stdiocast = kind & 3;
    *position = result == 0 ? _kiv_stream_tell(stream) : -1;
    return result;
}
int cookie_close(void* cookie) {
    auto* stream = static_cast<kiv_stream*>(cookie);
    stream->fclose_stdiocast = 0; // the FILE* is being closed already
    return _kiv_stream_free(stream, STREAM_FREE_CLOSE | STREAM_FREE_KEEP_RESOURCE);
}

// What is buffered goes back to where it came from, or on to where it should be.
void synchronize(kiv_stream* stream) {
    _kiv_stream_flush(stream, 0);
    int64_t position;
    if (kiv_stream_can_seek(stream) && stream->ops->seek(stream, stream->position, SEEK_SET, &position) == 0)
        kiv_stream_drop_buffer(stream);
}

bool ask_kind(kiv_stream* stream, int kind, void** result) {
    return stream->ops->cast && stream->ops->cast(stream, kind, result) == 0;
}

FILE* bridge(kiv_stream* stream) {
    char mode[5];
    kiv_stream_mode_sanitize(stream, mode);
    FILE* file = fopencookie(stream, mode, {cookie_read, cookie_write, cookie_seek, cookie_close});
    if (!file) vorn_error_noreturn(E_ERROR, "fopencookie failed");
    stream->fclose_stdiocast = 2;
    if (stream->position > 0) fseeko(file, stream->position, SEEK_SET);
    return file;
}

bool cast_to_file(kiv_stream* stream, void** result) {
    if (stream->stdiocast) {
        if (result) *result = stream->stdiocast;
    } else if (stream->ops == &kiv_stream_stdio_ops && !kiv_stream_is_filtered(stream) &&
               ask_kind(stream, CAST_AS_STDIO, result)) {
        // the file's own
    } else if (result) {
        *result = bridge(stream);
    }
    if (result) stream->stdiocast = static_cast<FILE*>(*result);
    return true;
}

// The stream's descriptor, or −1 where it doesn't go to the program that takes the script's place. This is no cast,
// which may warn and read, and so run script code.
int descriptor_to_pass_on(const kiv_stream* stream) {
    if (stream->ops->stat == kiv_socket_stream_stat) return kiv_netstream_of(stream)->socket;
    if (stream->ops != &kiv_stream_stdio_ops || std::strchr(stream->mode, 'e')) return -1;
    const auto* data = static_cast<kiv_stdio_stream_data*>(stream->abstract);
    // The pipes of proc_open have no wrapper.
    const bool is_private = data->temp_name || (!stream->wrapper && !data->is_process_pipe);
    return is_private ? -1 : data->file ? fileno(data->file) : data->fd;
}

bool cast_to_descriptor(kiv_stream* stream, int kind, void** result, bool show_errors) {
    static constexpr const char* names[] = {"STDIO FILE*", "File Descriptor", "Socket Descriptor",
                                            "select()able descriptor"};
    if (kiv_stream_is_filtered(stream)) {
        kiv_warn("cannot cast a filtered stream on this system");
        return false;
    }
    if (ask_kind(stream, kind, result)) return true;
    if (show_errors) kiv_warn("cannot represent a stream of type %s as a %s", stream->ops->label, names[kind & 3]);
    return false;
}

} // namespace

extern "C" {

int _kiv_stream_cast(kiv_stream* stream, uint32_t cast_as, void** result, int show_errors) {
    int kind = static_cast<int>(cast_as & CAST_KIND_MASK);
    if (result && kind != CAST_AS_SELECT_FD) synchronize(stream);
    if (!(kind == CAST_AS_STDIO ? cast_to_file(stream, result) : cast_to_descriptor(stream, kind, result, show_errors)))
        return FAILURE;

    size_t lost = kiv_stream_buffered(stream);
    if (lost && stream->fclose_stdiocast != 2 && !(cast_as & CAST_INTERNAL))
        kiv_warn("%ld bytes of buffered data lost during stream conversion!", static_cast<long>(lost));
    if (cast_as & CAST_RELEASE) _kiv_stream_free(stream, STREAM_FREE_CLOSE_CASTED);
    return SUCCESS;
}

FILE* _kiv_stream_open_wrapper_as_file(const char* path, const char* mode, int options, vorn_string** opened_path) {
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(path, mode, options | STREAM_WILL_CAST, opened_path, nullptr);
    if (!stream) return nullptr;
    void* file;
    if (_kiv_stream_cast(stream, CAST_AS_STDIO | CAST_TRY_HARD | CAST_RELEASE, &file, options & STREAM_REPORT_ERRORS) ==
        SUCCESS)
        return static_cast<FILE*>(file);
    kiv_stream_close(stream);
    if (opened_path) vorn_string_release_maybe(std::exchange(*opened_path, nullptr));
    return nullptr;
}

void kiv_stream_mode_sanitize(kiv_stream* stream, char* mode) {
    const char* from = stream->mode;
    *mode++ = *from && std::strchr("rwa", *from) ? *from : 'w';
    for (int i = 1; i < 4 && from[i - 1] && from[i]; ++i)
        if (from[i] == 'b' || from[i] == '+') *mode++ = from[i];
    *mode = 0;
}

int _kiv_stream_make_seekable(kiv_stream* stream, kiv_stream** new_stream, int flags) {
    if (!new_stream) return SEEKABLE_FAILED;
    *new_stream = nullptr;
    if (stream->ops->seek && !(flags & SEEKABLE_FORCE)) {
        *new_stream = stream;
        return SEEKABLE_UNCHANGED;
    }
    kiv_stream* copy = flags & SEEKABLE_PREFER_STDIO
                           ? _kiv_stream_fopen_tmpfile()
                           : _kiv_stream_temp_create(MEMORY_MODE_DEFAULT, SEEKABLE_MAX_MEMORY);
    if (!copy) return SEEKABLE_FAILED;
    if (_kiv_stream_copy_to_stream_ex(stream, copy, STREAM_COPY_ALL, nullptr) != SUCCESS) {
        kiv_stream_close(copy);
        return SEEKABLE_CRITICAL;
    }
    kiv_stream_close(stream);
    _kiv_stream_seek(copy, 0, SEEK_SET);
    *new_stream = copy;
    return SEEKABLE_RELEASED;
}

char* _kiv_stream_mmap_range(kiv_stream* stream, size_t offset, size_t length, int mode, size_t* mapped_length) {
    kiv_stream_mmap_range range{offset, length, mode, nullptr};
    if (length > MAX_MAPPED || _kiv_stream_set_option(stream, STREAM_OPTION_MMAP, 1, &range) != STREAM_OPTION_OK)
        return nullptr;
    if (mapped_length) *mapped_length = range.length;
    return range.mapped;
}

int _kiv_stream_mmap_unmap(kiv_stream* stream) {
    return _kiv_stream_set_option(stream, STREAM_OPTION_MMAP, 2, nullptr) == STREAM_OPTION_OK;
}

int _kiv_stream_mmap_unmap_ex(kiv_stream* stream, int64_t consumed) {
    bool moved = _kiv_stream_seek(stream, consumed, SEEK_CUR) == 0;
    return _kiv_stream_mmap_unmap(stream) && moved;
}
}

void kiv_pass_on_open_streams(bool passes) {
    kiv_each_stream(&executor_globals.resource_list, [=](const kiv_stream* stream) {
        const int descriptor = descriptor_to_pass_on(stream);
        if (descriptor > STDERR_FILENO) fcntl(descriptor, F_SETFD, passes ? 0 : FD_CLOEXEC);
    });
}
