/*
 * Runs a wildcard search when the stream is opened, then hands out one match per read, like the
 * entries of a directory. Opening moves the matches that open_basedir allows to the front of the
 * list and counts them, and reading stops at that count, so the others stay hidden. The operations
 * and the functions at the end share one record, held in the stream's abstract pointer and freed
 * by closing.
 */
#include "glob_stream.h"

#include <glob.h>

#include <utility>

#include "Vorn/base/vorn_platform.h"
#include "confined_glob.h"
#include "stream_calls.h"

using std::string_view;

namespace {

struct kiv_glob_stream_data {
    glob_t found;
    size_t index; // of the next entry
    int flags;
    char* path;
    size_t path_length;
    char* pattern;
    size_t pattern_length;
    size_t count; // of the matches that the script may see, which come first
};

kiv_glob_stream_data* data_of(kiv_stream* stream) { return static_cast<kiv_glob_stream_data*>(stream->abstract); }

// Without a slash the whole path is returned, because npos + 1 wraps to 0. The result reaches the
// end of the path, so glob_read can use its data() as a NUL-terminated string.
string_view last_component(string_view path) { return path.substr(path.rfind('/') + 1); }

void forget_path(kiv_glob_stream_data* data) {
    if (data->path) _efree(std::exchange(data->path, nullptr));
    data->path_length = 0;
}

// Keeps what precedes the last slash: "a/b" gives "a", "/b" gives "/" rather than nothing, and "b"
// gives length 0.
void take_path_from(kiv_glob_stream_data* data, string_view match) {
    const size_t slash = match.rfind('/');
    const size_t length = slash == match.npos ? 0 : std::max<size_t>(slash, 1);
    forget_path(data);
    data->path = _estrndup(match.data(), length);
    data->path_length = length;
}

char* hand_out(char* text, size_t text_length, bool copy, size_t* length) {
    if (length) *length = text_length;
    return text && copy ? _estrndup(text, text_length) : text;
}

size_t glob_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_glob_stream_data* data = data_of(stream);
    // Entries are read whole: any other size gives 0 and leaves the index where it is.
    if (count != sizeof(kiv_stream_dirent)) return 0;
    if (data->index == data->count) {
        forget_path(data);
        return 0;
    }
    const char* match = data->found.gl_pathv[data->index++];
    take_path_from(data, match);
    kiv_strlcpy(buffer, last_component(match).data(), count);
    return count;
}

int glob_rewind(kiv_stream* stream, int64_t, int, int64_t*) {
    data_of(stream)->index = 0;
    forget_path(data_of(stream));
    return 0;
}

int glob_close(kiv_stream* stream, int) {
    kiv_glob_stream_data* data = data_of(stream);
    globfree(&data->found);
    forget_path(data);
    _efree(data->pattern);
    _efree(data);
    return 0;
}

kiv_stream* glob_open(kiv_stream_wrapper*, const char* path, const char* mode, int options, vorn_string** opened_path,
                      kiv_stream_context*) {
    constexpr string_view prefix = "glob://";
    if (string_view{path}.starts_with(prefix)) {
        path += prefix.size();
        if (opened_path) *opened_path = vorn_string_init(string_view{path});
    }
    const bool is_confined = !(options & STREAM_SKIP_OPEN_BASEDIR);
    if (is_confined && kiv_check_open_basedir(path) != 0) return nullptr;

    // The stream is made first, to own what the C library allocates.
    auto* data = ecalloc<kiv_glob_stream_data>();
    const string_view pattern = last_component(path);
    data->pattern = _estrndup(pattern.data(), pattern.size());
    data->pattern_length = pattern.size();
    data->flags = GLOB_APPEND;
    kiv_stream* stream = _kiv_stream_alloc(&kiv_glob_stream_ops, data, nullptr, mode);
    const int result = is_confined ? kiv_glob(path, 0, &data->found) : glob(path, 0, nullptr, &data->found);
    // Finding no match isn't a failure, but gives a stream without entries. After a real error,
    // closing the stream also frees what the search had gathered.
    if (result != 0 && result != GLOB_NOMATCH) {
        kiv_stream_close(stream);
        return nullptr;
    }
    // A wildcard may stand for ".." or for a link, so a pattern inside open_basedir can have matches outside.
    char** matches = data->found.gl_pathv;
    // Allowed matches keep their order: if only b of a, b, c is refused, the list becomes a, c, b
    // and the count 2. Swapping, unlike overwriting, keeps every pointer in the list for globfree.
    for (size_t i = 0; i < data->found.gl_pathc; ++i)
        if (!is_confined || kiv_check_open_basedir_ex(matches[i], false) == 0)
            std::swap(matches[data->count++], matches[i]);
    take_path_from(data, data->count ? matches[0] : path);
    return stream;
}

constexpr kiv_stream_wrapper_ops glob_wops = {.dir_opener = glob_open, .label = "glob"};

} // namespace

extern "C" {

kiv_stream_wrapper kiv_glob_stream_wrapper = {&glob_wops, nullptr, 0};
const kiv_stream_ops kiv_glob_stream_ops = {
    .read = glob_read, .close = glob_close, .label = "glob", .seek = glob_rewind};

char* _kiv_glob_stream_get_path(kiv_stream* stream, int copy, size_t* length) {
    kiv_glob_stream_data* data = data_of(stream);
    return data ? hand_out(data->path, data->path_length, copy, length) : hand_out(nullptr, 0, false, length);
}

char* _kiv_glob_stream_get_pattern(kiv_stream* stream, int copy, size_t* length) {
    kiv_glob_stream_data* data = data_of(stream);
    return data ? hand_out(data->pattern, data->pattern_length, copy, length) : hand_out(nullptr, 0, false, length);
}

int _kiv_glob_stream_get_count(kiv_stream* stream, int* flags) {
    const kiv_glob_stream_data* data = data_of(stream);
    if (flags) *flags = data ? data->flags : 0;
    return data ? static_cast<int>(data->count) : 0;
}
}
