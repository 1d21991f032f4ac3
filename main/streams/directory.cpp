// Directories as streams: one entry a read.
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "Vorn/vm/vorn_globals.h"
#include "stream_calls.h"

extern "C" {

kiv_stream* _kiv_stream_opendir(const char* path, int options, kiv_stream_context* context) {
    if (!path || !*path) return nullptr;
    const char* path_to_open;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, &path_to_open, options);
    kiv_stream* stream = nullptr;
    if (wrapper) {
        int inner = options ^ STREAM_REPORT_ERRORS; // as in _kiv_stream_open_wrapper_ex
        if (wrapper->wops->dir_opener)
            stream = wrapper->wops->dir_opener(wrapper, path_to_open, "r", inner, nullptr, context);
        else kiv_stream_wrapper_log_error(wrapper, inner, "not implemented");
    }
    if (stream) {
        stream->wrapper = wrapper;
        stream->flags |= STREAM_FLAG_NO_BUFFER | STREAM_FLAG_IS_DIR;
    } else if (options & STREAM_REPORT_ERRORS) {
        int error = errno; // callers report it, too
        kiv_stream_report_wrapper_errors(wrapper, path, "failed to open dir");
        errno = error;
    }
    kiv_stream_forget_wrapper_errors(wrapper);
    return stream;
}

kiv_stream_dirent* _kiv_stream_readdir(kiv_stream* stream, kiv_stream_dirent* entry) {
    return _kiv_stream_read(stream, entry->d_name, sizeof *entry) == sizeof *entry ? entry : nullptr;
}

int _kiv_stream_scandir(const char* path, vorn_string*** names, kiv_stream_context* context,
                        int (*compare)(const vorn_string** a, const vorn_string** b)) {
    kiv_stream* stream = _kiv_stream_opendir(path, STREAM_REPORT_ERRORS, context);
    if (!stream) return -1;
    vorn_string** list = nullptr;
    size_t count = 0, room = 0;
    for (kiv_stream_dirent entry; _kiv_stream_readdir(stream, &entry); ++count) {
        if (count == room) list = erealloc_array(list, room = room ? 2 * room : 10);
        list[count] = vorn_string_init(entry.d_name, false);
    }
    int error = 0;
    if (stream->flags & STREAM_FLAG_CORRUPT) error = errno;
    else if (kiv_stream_has_stalled(stream)) error = ETIMEDOUT;
    kiv_stream_close(stream);
    if (error) {
        while (count) vorn_string_release(list[--count]);
        _efree(list);
        errno = error;
        return -1;
    }
    if (compare && count)
        std::qsort(list, count, sizeof *list, reinterpret_cast<int (*)(const void*, const void*)>(compare));
    *names = list;
    return static_cast<int>(count);
}

int kiv_stream_dirent_alphasort(const vorn_string** a, const vorn_string** b) {
    return std::strcoll((*a)->bytes, (*b)->bytes);
}
int kiv_stream_dirent_alphasortr(const vorn_string** a, const vorn_string** b) {
    return kiv_stream_dirent_alphasort(b, a);
}
}
