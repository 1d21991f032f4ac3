// Script files: whatever they come from, their whole contents end in memory with zero bytes behind them. They are never
// mapped, so a file that is cut short meanwhile harms nobody.
#include "vorn_stream.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_alloc.h"
#include "Vorn/base/vorn_string.h"
#include "vorn.h"

namespace {

// A failing disk must not pass for the end of a file. With a terminal or a folder, an error means no more than the end.
size_t stdio_reader(void* handle, char* buffer, size_t length) {
    auto* file = static_cast<FILE*>(handle);
    const size_t got = fread(buffer, 1, length, file);
    struct stat st;
    // SIZE_MAX is the error value that vorn_stream_fixup looks for. It also gives up the bytes
    // that came before the error.
    return ferror(file) && fstat(fileno(file), &st) == 0 && S_ISREG(st.st_mode) ? SIZE_MAX : got;
}
void stdio_closer(void* handle) {
    // Standard input belongs to the whole process and stays open.
    if (handle && handle != stdin) fclose(static_cast<FILE*>(handle));
}
size_t stdio_fsizer(void* handle) {
    struct stat st;
    if (fstat(fileno(static_cast<FILE*>(handle)), &st) != 0) return SIZE_MAX;
    // 0 stands for an unknown size, as with a pipe, and makes the loader begin with 4096 bytes.
    return S_ISREG(st.st_mode) ? static_cast<size_t>(st.st_size) : 0;
}

// The closer of every loaded handle.
void loaded_closer(void* handle) {
    auto* stream = static_cast<vorn_stream*>(handle);
    if (stream->mapping.map_buf) _efree(stream->mapping.map_buf);
    // The handle is the stream itself here. The source and its closer are taken out before the
    // mapping is cleared, and a second call then finds nothing to free or close.
    void* old_handle = stream->mapping.old_handle;
    auto old_closer = stream->mapping.old_closer;
    stream->mapping = {};
    stream->stream_handle = old_handle;
    if (old_closer && old_handle) old_closer(old_handle);
}

// A terminal gives a line at a time.
size_t read_some(vorn_stream* stream, char* buffer, size_t length) {
    if (!stream->is_tty) return stream->reader(stream->stream_handle, buffer, length);
    // One byte per call, because a read of the full length could wait for many lines. "ab\n"
    // returns 3, and an error ends the line like the end of input.
    size_t n = 0;
    while (n < length && stream->reader(stream->stream_handle, buffer + n, 1) == 1)
        if (buffer[n++] == '\n') break;
    return n;
}

int close_unread(vorn_file_handle* handle) {
    vorn_stream* stream = &handle->handle.stream;
    stream->closer(std::exchange(stream->stream_handle, nullptr));
    vorn_string_release_maybe(std::exchange(handle->opened_path, nullptr));
    return FAILURE;
}

bool is_own_stream(const vorn_file_handle* file) { return file->handle.stream.stream_handle == &file->handle.stream; }

} // namespace

extern "C" {

int vorn_stream_open(const char* filename, vorn_file_handle* handle) {
    if (vorn_stream_open_function) return vorn_stream_open_function(filename, handle);
    *handle = {};
    // Set even if opening fails: vorn_file_handle_dtor accepts a null file of this type.
    handle->type = VORN_HANDLE_FP;
    handle->filename = filename;
    FILE* file = vorn_fopen(filename, &handle->opened_path);
    handle->handle.fp = file;
    return file ? SUCCESS : FAILURE;
}

// Takes a handle step by step from a name or descriptor to a FILE, a stream and at last memory.
// The type is tested anew at each step, since vorn_stream_open_function may have chosen another
// one. On success the buffer belongs to the handle.
int vorn_stream_fixup(vorn_file_handle* handle, char** buffer, size_t* length) {
    vorn_stream* stream = &handle->handle.stream;
    if (handle->type == VORN_HANDLE_MAPPED) {
        stream->mapping.map_pos = 0;
        *buffer = stream->mapping.map_buf;
        *length = stream->mapping.map_len;
        return SUCCESS;
    }
    if (handle->type == VORN_HANDLE_FILENAME && vorn_stream_open(handle->filename, handle) != SUCCESS) return FAILURE;
    if (handle->type == VORN_HANDLE_FD) {
        handle->handle.fp = fdopen(handle->handle.fd, "rb");
        handle->type = VORN_HANDLE_FP;
    }
    if (handle->type == VORN_HANDLE_FP) {
        FILE* file = handle->handle.fp;
        if (!file) return FAILURE;
        *stream = {};
        stream->stream_handle = file;
        stream->is_tty = isatty(fileno(file));
        stream->reader = stdio_reader;
        stream->fsizer = stdio_fsizer;
        stream->closer = stdio_closer;
    } else if (handle->type != VORN_HANDLE_STREAM) {
        return FAILURE;
    }

    size_t expected = stream->fsizer ? stream->fsizer(stream->stream_handle) : 0;
    if (expected == SIZE_MAX) return close_unread(handle);
    // One byte more than the size shows the end without growing.
    size_t room = expected ? expected + 1 : 4096, used = 0;
    // `room` leaves out the zero bytes, which are added to each allocation. A regular file of 100
    // bytes gets a room of 101: the first read brings 100, the second 0, and nothing grows.
    char* text = static_cast<char*>(_safe_emalloc(room, 1, VORN_MMAP_AHEAD));
    while (size_t n = read_some(stream, text + used, room - used)) {
        if (n == SIZE_MAX) {
            if (handle->type == VORN_HANDLE_FP) // streams have said why
                std::fprintf(stderr, "KIV:  %s can't be read: %s\n", handle->filename, std::strerror(errno));
            _efree(text);
            return close_unread(handle);
        }
        used += n;
        // A full buffer has to grow before the next read, since a length of 0 would read nothing
        // and look like the end. 4096 becomes 8192.
        if (used < room) continue;
        text = static_cast<char*>(_safe_erealloc(text, room, 2, VORN_MMAP_AHEAD));
        room *= 2;
    }
    std::memset(text + used, 0, VORN_MMAP_AHEAD);

    stream->mapping = {};
    stream->mapping.map_buf = text;
    stream->mapping.map_len = used;
    // Saved before both fields are overwritten, as the source stays open until loaded_closer runs.
    // The stream becomes its own handle because a closer gets nothing else and needs to find the
    // buffer too.
    stream->mapping.old_handle = stream->stream_handle;
    stream->mapping.old_closer = stream->closer;
    stream->stream_handle = stream;
    stream->closer = loaded_closer;
    handle->type = VORN_HANDLE_MAPPED;
    *buffer = text;
    *length = used;
    return SUCCESS;
}

// Copies of a loaded handle share one buffer and one source, so only one of them may be destroyed.
void vorn_file_handle_dtor(vorn_file_handle* handle) {
    switch (handle->type) {
    case VORN_HANDLE_FP: stdio_closer(handle->handle.fp); break; // null: it couldn't be opened
    case VORN_HANDLE_MAPPED:
        // Handles are copied about: the loaded one points at its own stream part again.
        if (handle->handle.stream.closer == loaded_closer) handle->handle.stream.stream_handle = &handle->handle.stream;
        [[fallthrough]];
    case VORN_HANDLE_STREAM: {
        vorn_stream* stream = &handle->handle.stream;
        if (stream->closer && stream->stream_handle) stream->closer(stream->stream_handle);
        stream->stream_handle = nullptr;
        break;
    }
    }
    vorn_string_release_maybe(handle->opened_path);
    handle->opened_path = nullptr;
    if (handle->free_filename) _efree(const_cast<char*>(handle->filename));
    if (handle->free_filename) handle->filename = nullptr;
}

int vorn_compare_file_handles(const vorn_file_handle* a, const vorn_file_handle* b) {
    if (a->type != b->type) return 0;
    switch (a->type) {
    case VORN_HANDLE_FD: return a->handle.fd == b->handle.fd;
    case VORN_HANDLE_FP: return a->handle.fp == b->handle.fp;
    case VORN_HANDLE_STREAM: return a->handle.stream.stream_handle == b->handle.stream.stream_handle;
    case VORN_HANDLE_MAPPED:
        // Two handles that each point at themselves can only match by the source they were loaded
        // from.
        if (is_own_stream(a) && is_own_stream(b))
            return a->handle.stream.mapping.old_handle == b->handle.stream.mapping.old_handle;
        // A copy still points at the stream of the handle it was made from, so the two match here.
        return a->handle.stream.stream_handle == b->handle.stream.stream_handle;
    // Handles that are known only by name count as different, even with the same name.
    default: return 0;
    }
}
}
