// kiv://: the interpreter's own channels as streams, and other streams seen through filters.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/formats/url.h"
#include "main/kiv_output.h"
#include "main/streams/nested_urls.h"
#include "main/streams/socket_stream.h"
#include "main/streams/stream_calls.h"
#include "main/zovu.h"

namespace {

constexpr size_t TEMP_MAX_MEMORY = 2 * 1024 * 1024;
constexpr size_t BODY_MAX_MEMORY = 16 * 1024;

size_t output_write(kiv_stream*, const char* bytes, size_t count) {
    kiv_output_write(bytes, count);
    return count;
}
size_t output_read(kiv_stream* stream, char*, size_t) {
    stream->eof = 1;
    return 0;
}
int output_close(kiv_stream*, int) { return 0; }

constexpr kiv_stream_ops output_ops = {
    .write = output_write, .read = output_read, .close = output_close, .label = "Output"};

// Each reader of kiv://input sees the whole body, which is fetched as far as somebody reads.

struct kiv_input_stream_state {
    kiv_stream* body;
    size_t position;
};

size_t input_write(kiv_stream*, const char*, size_t) { return SIZE_MAX; }

size_t input_read(kiv_stream* stream, char* buffer, size_t count) {
    auto* input = static_cast<kiv_input_stream_state*>(stream->abstract);
    if (!zovu_globals.post_read && zovu_globals.read_post_bytes < static_cast<int64_t>(input->position + count)) {
        if (size_t got = zovu_read_post_block(buffer, count)) {
            _kiv_stream_seek(input->body, 0, SEEK_END);
            _kiv_stream_write(input->body, buffer, got);
        }
    }
    if (!input->body->readfilters.head) _kiv_stream_seek(input->body, static_cast<int64_t>(input->position), SEEK_SET);
    size_t got = _kiv_stream_read(input->body, buffer, count);
    if (got) input->position += got;
    else stream->eof = 1;
    return got;
}

int input_close(kiv_stream* stream, int) {
    _efree(stream->abstract);
    return 0;
}
int input_flush(kiv_stream*) { return -1; }

int input_seek(kiv_stream* stream, int64_t offset, int whence, int64_t* position) {
    auto* input = static_cast<kiv_input_stream_state*>(stream->abstract);
    if (!input->body) return -1;
    int result = _kiv_stream_seek(input->body, offset, whence);
    *position = _kiv_stream_tell(input->body);
    input->position = static_cast<size_t>(*position);
    return result;
}

constexpr kiv_stream_ops input_ops = {.write = input_write,
                                      .read = input_read,
                                      .close = input_close,
                                      .flush = input_flush,
                                      .label = "Input",
                                      .seek = input_seek};

kiv_stream* open_input() {
    kiv_stream*& body = zovu_globals.request_info.request_body;
    if (body) _kiv_stream_seek(body, 0, SEEK_SET);
    else body = _kiv_stream_temp_create_ex(MEMORY_MODE_DEFAULT, BODY_MAX_MEMORY, core_globals.upload_tmp_dir);
    auto* input = ecalloc<kiv_input_stream_state>();
    input->body = body;
    return _kiv_stream_alloc(&input_ops, input, nullptr, "rb");
}

kiv_stream* stream_of_descriptor(int fd, FILE* file, const char* mode) {
    struct stat st;
    if (fstat(fd, &st) == 0 && S_ISSOCK(st.st_mode)) {
        kiv_stream* stream = _kiv_stream_sock_open_from_socket(fd, nullptr);
        stream->ops = &kiv_stream_socket_ops;
        kiv_netstream_of(stream)->timeout = {-1, 0}; // a script waits for its input as long as it takes
        return stream;
    }
    return file ? _kiv_stream_fopen_from_file(file, mode) : _kiv_stream_fopen_from_fd(fd, mode, nullptr);
}

bool is_command_line() { return std::strcmp(zovu_module_record.name, "cli") == 0; }

kiv_stream* open_standard(int fd, const char* mode) {
    static bool taken[3];
    FILE* const files[] = {stdin, stdout, stderr};
    if (is_command_line() && !std::exchange(taken[fd], true)) return stream_of_descriptor(fd, files[fd], mode);
    int copy = fcntl(fd, F_DUPFD_CLOEXEC, 0);
    if (copy < 0) return nullptr;
    // The other two may be the server's log. It could be shut down for all if it were a socket stream.
    return fd == STDIN_FILENO ? stream_of_descriptor(copy, nullptr, mode)
                              : _kiv_stream_fopen_from_fd(copy, mode, nullptr);
}

kiv_stream* open_descriptor(kiv_stream_wrapper* wrapper, const char* number, const char* mode, int options) {
    char* end;
    long fd = std::strtol(number, &end, 10);
    if (end == number || *end) {
        kiv_stream_wrapper_log_error(wrapper, options,
                                     "kiv://fd/ stream must be specified in the form kiv://fd/<orig fd>");
        return nullptr;
    }
    int size = getdtablesize();
    if (fd < 0 || fd >= size) {
        kiv_stream_wrapper_log_error(wrapper, options,
                                     "The file descriptors must be non-negative numbers smaller than %d", size);
        return nullptr;
    }
    int copy = dup(static_cast<int>(fd));
    if (copy >= 0) return stream_of_descriptor(copy, nullptr, mode);
    kiv_stream_wrapper_log_error(wrapper, options,
                                 "Error duping file descriptor %ld; possibly it doesn't exist: [%d]: %s", fd, errno,
                                 std::strerror(errno));
    return nullptr;
}

template <class Take> void split(std::string_view text, char separator, Take take) {
    while (!text.empty()) {
        size_t end = std::min(text.find(separator), text.size());
        if (end) take(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

void add_filters(kiv_stream* stream, std::string_view names, bool for_reading, bool for_writing) {
    split(names, '|', [=](std::string_view encoded) {
        char* name = _estrndup(encoded.data(), encoded.size());
        kiv_url_decode(name, encoded.size());
        auto add = [=](kiv_stream_filter_chain* chain) {
            kiv_stream_filter* filter = kiv_stream_filter_create(name, nullptr, stream->is_persistent);
            if (!filter) kiv_warn("Unable to create filter (%s)", name);
            else if (kiv_stream_filter_append_ex(chain, filter) != SUCCESS) kiv_stream_filter_remove(filter, 1);
        };
        if (for_reading) add(&stream->readfilters);
        if (for_writing) add(&stream->writefilters);
        _efree(name);
    });
}

kiv_stream* open_filtered(const char* path, const char* mode, int options, vorn_string** opened_path) {
    if (kiv_url_is_nested_too_deeply(path, "/resource=")) {
        kiv_stream_wrapper_log_error(&kiv_stream_kiv_wrapper, options, "URLs are nested too deeply");
        return nullptr;
    }
    constexpr std::string_view mark = "/resource=";
    const char* target = std::strstr(path, mark.data());
    if (!target) {
        vorn_throw_error(nullptr, "No URL resource specified");
        return nullptr;
    }
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(target + mark.size(), mode, options, opened_path, nullptr);
    if (!stream) return nullptr;
    bool for_reading = std::strpbrk(mode, "r+"), for_writing = std::strpbrk(mode, "w+a");
    split({path, static_cast<size_t>(target - path)}, '/', [=](std::string_view part) {
        if (vorn_take_prefix(part, "read=")) add_filters(stream, part, true, false);
        else if (vorn_take_prefix(part, "write=")) add_filters(stream, part, false, true);
        else add_filters(stream, part, for_reading, for_writing);
    });
    if (!executor_globals.exception) return stream;
    kiv_stream_close(stream);
    return nullptr;
}

bool may_include(int options) {
    if (!(options & STREAM_FOR_INCLUDE) || core_globals.allow_url_include) return true;
    if (options & STREAM_REPORT_ERRORS) kiv_warn("URL file-access is disabled in the server configuration");
    return false;
}

kiv_stream* kiv_self_wrapper_open(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                                  vorn_string** opened_path, kiv_stream_context*) {
    auto take = [&](std::string_view word) {
        if (!vorn_starts_with_ci(path, word)) return false;
        path += word.size();
        return true;
    };
    auto equals = [&](const char* word) { return vorn_equals_ci(path, word); };
    take("kiv://");

    if (take("temp")) {
        int64_t max_memory = take("/maxmemory:") ? std::strtol(path, nullptr, 10) : int64_t{TEMP_MAX_MEMORY};
        if (max_memory >= 0)
            return _kiv_stream_temp_create(kiv_stream_mode_from_str(mode), static_cast<size_t>(max_memory));
        vorn_throw_error(nullptr, "Max memory must be >= 0");
        return nullptr;
    }
    if (equals("memory")) return _kiv_stream_memory_create(kiv_stream_mode_from_str(mode));
    if (equals("output")) return _kiv_stream_alloc(&output_ops, nullptr, nullptr, "wb");
    if (equals("input")) return may_include(options) ? open_input() : nullptr;
    if (equals("stdin")) return may_include(options) ? open_standard(STDIN_FILENO, mode) : nullptr;
    if (equals("stdout")) return open_standard(STDOUT_FILENO, mode);
    if (equals("stderr")) return open_standard(STDERR_FILENO, mode);
    if (take("fd/")) {
        if (is_command_line()) return may_include(options) ? open_descriptor(wrapper, path, mode, options) : nullptr;
        if (options & STREAM_REPORT_ERRORS)
            kiv_warn("Direct access to file descriptors is only available from command-line KIV");
        return nullptr;
    }
    if (take("filter") && *path == '/') return open_filtered(path, mode, options, opened_path);
    kiv_warn("Invalid kiv:// URL specified");
    return nullptr;
}

constexpr kiv_stream_wrapper_ops wops = {.stream_opener = kiv_self_wrapper_open, .label = "KIV"};

} // namespace

kiv_stream_wrapper kiv_stream_kiv_wrapper = {&wops, nullptr, 0};
