// Wrappers: which one opens a path, what they log about failures, and opening through them.
#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/vorn_globals.h"
#include "stream_calls.h"

namespace {

vorn_array url_wrappers;

vorn_array* own_wrappers() {
    if (!file_globals.stream_wrappers) {
        auto* copy = emalloc<vorn_array>();
        vorn_hash_init(copy, url_wrappers.count, nullptr);
        vorn_hash_copy(copy, &url_wrappers, nullptr);
        file_globals.stream_wrappers = copy;
    }
    return file_globals.stream_wrappers;
}

kiv_stream_wrapper* find_wrapper(const char* scheme, size_t length) {
    vorn_array* table = _kiv_stream_get_url_stream_wrappers_hash();
    auto* wrapper = vorn_hash_str_find_ptr<kiv_stream_wrapper>(table, {scheme, length});
    if (!wrapper) {
        char* lower = vorn_str_tolower_dup(scheme, length);
        wrapper = vorn_hash_str_find_ptr<kiv_stream_wrapper>(table, {lower, length});
        _efree(lower);
    }
    if (!wrapper)
        kiv_warn("Unable to find the wrapper \"%.*s\" - did you forget to enable it when you configured KIV?",
                 static_cast<int>(std::min<size_t>(length, 31)), scheme);
    return wrapper;
}

// May a script reach other hosts, or include what they send?
bool url_is_allowed(const char* scheme, size_t length, int options) {
    const char* refused_by = nullptr;
    if (!core_globals.allow_url_fopen) refused_by = "allow_url_fopen";
    else if ((options & STREAM_FOR_INCLUDE || core_globals.in_user_include) && !core_globals.allow_url_include)
        refused_by = "allow_url_include";
    if (refused_by && options & STREAM_REPORT_ERRORS)
        kiv_warn("%.*s:// wrapper is disabled in the server configuration by %s=0", static_cast<int>(length), scheme,
                 refused_by);
    return !refused_by;
}

std::string_view wrapper_key(kiv_stream_wrapper* const& wrapper) {
    return {reinterpret_cast<const char*>(&wrapper), sizeof wrapper};
}

vorn_string* join_logged(kiv_stream_wrapper* wrapper) {
    vval* logged =
        file_globals.wrapper_errors ? vorn_hash_str_find(file_globals.wrapper_errors, wrapper_key(wrapper)) : nullptr;
    if (!logged) return nullptr;
    smart_str text{};
    for (vorn_hash_bucket& bucket : vorn_each(logged->arr)) {
        if (text.s) smart_str_append(&text, "\n");
        smart_str_append(&text, bucket.val.str);
    }
    return smart_str_extract(&text);
}

// The path in a warning, without its password.
void warn_about_path(const char* path, const char* format, const char* text) {
    char* shown = _estrdup(path);
    kiv_strip_url_passwd(shown);
    kiv_error_docref1(nullptr, shown, E_WARNING, format, text ? text : shown);
    _efree(shown);
}

void set_orig_path(kiv_stream* stream, const char* path) {
    pefree(std::exchange(stream->orig_path, pestrdup(path, stream->is_persistent)), stream->is_persistent);
}

kiv_stream* open_by(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                    vorn_string** opened_path, kiv_stream_context* context) {
    // Callers that want a report get what the wrapper has to say once, at the end; for the others it speaks itself.
    options ^= STREAM_REPORT_ERRORS;
    if (!wrapper->wops->stream_opener) {
        kiv_stream_wrapper_log_error(wrapper, options, "wrapper does not support stream open");
        return nullptr;
    }
    kiv_stream* stream = wrapper->wops->stream_opener(wrapper, path, mode, options, opened_path, context);
    if (stream && options & STREAM_FOR_PERSISTENT && !stream->is_persistent) {
        kiv_stream_wrapper_log_error(wrapper, options, "wrapper does not support persistent streams");
        kiv_stream_close(stream);
        return nullptr;
    }
    // A stream that comes from another wrapper stays with that one if it has work to do at the close.
    if (stream && !(stream->wrapper && stream->wrapper->wops->stream_closer)) stream->wrapper = wrapper;
    return stream;
}

} // namespace

size_t kiv_stream_scheme_length(const char* path) {
    size_t n = 0;
    for (unsigned char c; (c = static_cast<unsigned char>(path[n])); ++n)
        if (!((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || std::strchr("+-.", c)))
            break;
    return n;
}

void kiv_stream_wrappers_startup() { vorn_hash_init(&url_wrappers, 8, nullptr, true); }
void kiv_stream_wrappers_shutdown() { vorn_hash_destroy(&url_wrappers); }

extern "C" {

int kiv_register_url_stream_wrapper(const char* protocol, kiv_stream_wrapper* wrapper) {
    size_t length = std::strlen(protocol);
    if (kiv_stream_scheme_length(protocol) != length) return FAILURE;
    vorn_string* key = vorn_string_init_interned(protocol, length, true);
    return vorn_hash_add_ptr(&url_wrappers, key, wrapper) ? SUCCESS : FAILURE;
}

int kiv_unregister_url_stream_wrapper(const char* protocol) {
    return vorn_hash_str_del(&url_wrappers, protocol, std::strlen(protocol));
}

int kiv_register_url_stream_wrapper_volatile(vorn_string* protocol, kiv_stream_wrapper* wrapper) {
    if (kiv_stream_scheme_length(protocol->bytes) != protocol->len) return FAILURE;
    return vorn_hash_add_ptr(own_wrappers(), protocol, wrapper) ? SUCCESS : FAILURE;
}

int kiv_unregister_url_stream_wrapper_volatile(vorn_string* protocol) {
    return vorn_hash_del(own_wrappers(), protocol);
}

vorn_array* _kiv_stream_get_url_stream_wrappers_hash() {
    return file_globals.stream_wrappers ? file_globals.stream_wrappers : &url_wrappers;
}
vorn_array* kiv_stream_get_url_stream_wrappers_hash_global() { return &url_wrappers; }

kiv_stream_wrapper* kiv_stream_locate_url_wrapper(const char* path, const char** path_for_open, int options) {
    if (path_for_open) *path_for_open = path;
    if (options & STREAM_IGNORE_URL) return options & STREAM_LOCATE_ONLY ? nullptr : &kiv_plain_files_wrapper;

    size_t length = kiv_stream_scheme_length(path);
    const std::string_view url = path;
    bool has_scheme = (length >= 2 && url.substr(length).starts_with("://")) || url.starts_with("data:");
    kiv_stream_wrapper* wrapper = has_scheme ? find_wrapper(path, length) : nullptr;

    if (wrapper && !vorn_starts_with_ci(url, "file://")) {
        if (!wrapper->is_url || options & STREAM_SKIP_URL_PROTECTION || url_is_allowed(path, length, options))
            return wrapper;
        return nullptr;
    }

    if (wrapper) { // file:///path and file://localhost/path
        size_t host_end = kiv_file_url_head(url).size();
        if (path[host_end] && path[host_end] != '/') {
            if (options & STREAM_REPORT_ERRORS) kiv_warn("remote host file access not supported, %s", path);
            return nullptr;
        }
        if (path[host_end - 1] == '/') host_end = url.find('/'); // no host; with nothing behind it, the root folder
        while (path[host_end + 1] == '/') ++host_end;
        if (path_for_open) *path_for_open = path + host_end;
    }
    if (options & STREAM_LOCATE_ONLY) return nullptr;
    if (!file_globals.stream_wrappers) return &kiv_plain_files_wrapper;

    // The script may have put its own wrapper in the place of plain files.
    if (!wrapper) wrapper = vorn_hash_str_find_ptr<kiv_stream_wrapper>(file_globals.stream_wrappers, "file");
    if (!wrapper && options & STREAM_REPORT_ERRORS) kiv_warn("file:// wrapper is disabled in the server configuration");
    return wrapper;
}

void kiv_stream_wrapper_log_error(kiv_stream_wrapper* wrapper, int options, const char* format, ...) {
    int error = errno;
    va_list arguments;
    va_start(arguments, format);
    vorn_string* text = vorn_vstrpprintf(0, format, arguments);
    va_end(arguments);
    if (options & STREAM_REPORT_ERRORS || !wrapper) {
        kiv_warn("%s", text->bytes);
        vorn_string_release(text);
    } else {
        vorn_array*& table = file_globals.wrapper_errors;
        if (!table) table = vorn_new_array();
        vval* list = vorn_hash_str_find(table, wrapper_key(wrapper));
        if (!list) {
            vval empty;
            array_init(&empty);
            list = vorn_hash_str_update(table, wrapper_key(wrapper), &empty);
        }
        vval entry;
        entry.set_string(text);
        vorn_hash_next_index_insert(list->arr, &entry);
    }
    errno = error;
}

void kiv_stream_report_wrapper_errors(kiv_stream_wrapper* wrapper, const char* path, const char* caption) {
    int error = errno;
    if (executor_globals.exception) return;
    vorn_string* logged = wrapper ? join_logged(wrapper) : nullptr;
    const char* reason = !wrapper                              ? "no suitable wrapper could be found"
                         : logged                              ? logged->bytes
                         : wrapper == &kiv_plain_files_wrapper ? std::strerror(error)
                                                               : "operation failed";
    vorn_string* text = vorn_strpprintf(0, "%s: %s", caption, reason);
    warn_about_path(path, "%s", text->bytes);
    vorn_string_release(text);
    vorn_string_release_maybe(logged);
}

void kiv_stream_forget_wrapper_errors(kiv_stream_wrapper* wrapper) {
    if (wrapper && file_globals.wrapper_errors) {
        std::string_view key = wrapper_key(wrapper);
        vorn_hash_str_del(file_globals.wrapper_errors, key.data(), key.size());
    }
}

kiv_stream* _kiv_stream_open_wrapper_ex(const char* path, const char* mode, int options, vorn_string** opened_path,
                                        kiv_stream_context* context) {
    if (opened_path) *opened_path = nullptr;
    if (!path || !*path) {
        kiv_warn("Filename cannot be empty");
        return nullptr;
    }
    if (vorn_stack_pointer() < vorn_machine_stack.last) { // wrappers open what their URLs hold
        kiv_warn("URLs are nested too deeply");
        return nullptr;
    }
    vorn_string* resolved = nullptr;
    if (options & STREAM_USE_PATH && vorn_resolve_path) {
        resolved = vorn_resolve_path(path, std::strlen(path));
        if (resolved) {
            path = resolved->bytes;
            options = (options & ~STREAM_USE_PATH) | STREAM_PATH_IS_REAL;
        }
    }

    const char* path_to_open;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, &path_to_open, options);
    if (options & STREAM_URLS_ONLY && (!wrapper || !wrapper->is_url)) {
        kiv_warn("This function may only be used against URLs");
        vorn_string_release_maybe(resolved);
        return nullptr;
    }

    kiv_stream* stream = wrapper ? open_by(wrapper, path_to_open, mode, options, opened_path, context) : nullptr;
    int error = errno; // the reason, for plain files

    if (stream) {
        if (opened_path && !*opened_path && resolved) *opened_path = vorn_string_copy(resolved);
        set_orig_path(stream, path);
    }
    if (stream && options & STREAM_MUST_SEEK) {
        kiv_stream* seekable;
        switch (_kiv_stream_make_seekable(stream, &seekable, options & STREAM_WILL_CAST ? SEEKABLE_PREFER_STDIO : 0)) {
        case SEEKABLE_UNCHANGED: break;
        case SEEKABLE_RELEASED:
            stream = seekable;
            set_orig_path(stream, path);
            break;
        default:
            kiv_stream_close(std::exchange(stream, nullptr));
            if (options & STREAM_REPORT_ERRORS) {
                warn_about_path(path, "could not make seekable - %s", nullptr);
                options &= ~STREAM_REPORT_ERRORS;
            }
        }
    } else if (stream && kiv_stream_can_seek(stream) && std::strchr(mode, 'a') && !stream->position) {
        int64_t position = 0;
        if (stream->ops->seek(stream, 0, SEEK_CUR, &position) == 0) stream->position = position;
    }

    if (!stream) {
        errno = error;
        if (options & STREAM_REPORT_ERRORS) kiv_stream_report_wrapper_errors(wrapper, path, "failed to open stream");
        if (opened_path) vorn_string_release_maybe(std::exchange(*opened_path, nullptr));
    }
    kiv_stream_forget_wrapper_errors(wrapper);
    vorn_string_release_maybe(resolved);
    return stream;
}

int _kiv_stream_stat_path(const char* path, int flags, kiv_stream_statbuf* ssb, kiv_stream_context* context) {
    *ssb = {};
    bool link = flags & STREAM_URL_STAT_LINK, cached = !(flags & STREAM_URL_STAT_NO_CACHE);
    char*& known_path = link ? file_stat_cache.lstat_path : file_stat_cache.stat_path;
    kiv_stream_statbuf& known = link ? file_stat_cache.lstat_buffer : file_stat_cache.stat_buffer;
    if (cached && known_path && std::strcmp(path, known_path) == 0) {
        *ssb = known;
        return 0;
    }
    const char* path_to_open;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, &path_to_open, 0);
    if (!wrapper || !wrapper->wops->url_stat) return -1;
    int result = wrapper->wops->url_stat(wrapper, path_to_open, flags, ssb, context);
    if (result == 0 && cached) {
        _efree(std::exchange(known_path, _estrdup(path)));
        known = *ssb;
    }
    return result;
}

int _kiv_stream_mkdir(const char* path, int mode, int options, kiv_stream_context* context) {
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, nullptr, 0);
    return wrapper && wrapper->wops->mkdir ? wrapper->wops->mkdir(wrapper, path, mode, options, context) : 0;
}

int _kiv_stream_rmdir(const char* path, int options, kiv_stream_context* context) {
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, nullptr, 0);
    return wrapper && wrapper->wops->rmdir ? wrapper->wops->rmdir(wrapper, path, options, context) : 0;
}
}
