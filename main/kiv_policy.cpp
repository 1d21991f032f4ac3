// Where names lead: the primary script, the include path, absolute paths.
#include <pwd.h>
#include <unistd.h>

#include <cctype>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "Vorn/vm/vorn_globals.h"
#include "main/streams/kiv_streams.h"
#include "zovu.h"

namespace {

using std::string_view;

// "file" of "file:///x"; one letter is none.
string_view scheme_of(string_view text) {
    size_t length = 0;
    while (length < text.size() && (std::isalnum(static_cast<unsigned char>(text[length])) || text[length] == '+' ||
                                    text[length] == '-' || text[length] == '.'))
        ++length;
    return length > 1 && text.substr(length).starts_with("://") ? text.substr(0, length) : string_view{};
}

// The next folder of an include path, which may hold URLs: "/a:http://b/c:."
string_view next_folder(string_view* path) {
    string_view scheme = scheme_of(*path);
    return kiv_next_part(path, ':', scheme.empty() || scheme == ".." ? 0 : scheme.size() + 1);
}

// The folder of the running script; empty without one.
string_view running_folder() {
    if (!vorn_is_executing()) return {};
    string_view file = vorn_get_executed_filename();
    size_t slash = file.rfind('/');
    return file.starts_with('[') || slash == file.npos ? string_view{} : file.substr(0, slash);
}

bool join(char (&path)[KIV_MAXPATHLEN], string_view folder, string_view name) {
    if (folder.size() + 1 + name.size() >= sizeof path) return false;
    size_t length = folder.copy(path, folder.size());
    path[length++] = '/';
    length += name.copy(path + length, name.size());
    path[length] = 0;
    return true;
}

vorn_string* canonical(const char* path) {
    char real[KIV_MAXPATHLEN];
    return vare_realpath(path, real) ? vorn_string_init(string_view{real}) : nullptr;
}

// The file of this name in the folder, which may be a URL; null when there is none.
vorn_string* find_in(string_view folder, string_view name) {
    char path[KIV_MAXPATHLEN];
    if (!join(path, folder, name)) return nullptr;
    string_view scheme = scheme_of(folder);
    if (scheme.empty() || scheme == "..") return canonical(path);

    const char* local = path;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, &local, STREAM_FOR_INCLUDE);
    if (!wrapper) return nullptr;
    if (wrapper == &kiv_plain_files_wrapper) return canonical(local);
    kiv_stream_statbuf unused;
    bool exists = wrapper->wops->url_stat && wrapper->wops->url_stat(wrapper, path, 0, &unused, nullptr) == 0;
    return exists ? vorn_string_init(string_view{path}) : nullptr;
}

// Does the path lead out of the folder that it is appended to?
bool leads_out(string_view path) {
    for (int depth = 0; path.data();) {
        string_view part = kiv_next_part(&path, '/');
        if (part == "..") --depth;
        else if (!part.empty() && part != ".") ++depth;
        if (depth < 0) return true;
    }
    return false;
}

// Chosen by the request's URI: null, the translated path itself, or a new path.
char* choose_primary_script() {
    char* translated = zovu_globals.request_info.path_translated;
    const char* uri = zovu_globals.request_info.request_uri;
    if (!uri) return translated;
    char* path;
    if (core_globals.user_dir && *core_globals.user_dir && uri[0] == '/' && uri[1] == '~') {
        const char* slash = std::strchr(uri + 2, '/');
        if (!slash || leads_out(slash)) return nullptr;
        char name[32];
        kiv_strlcpy(name, uri + 2, std::min(sizeof name, static_cast<size_t>(slash - uri - 2) + 1));
        const passwd* entry = getpwnam(name);
        if (!entry || !entry->pw_dir) return translated;
        vorn_spprintf(&path, 0, "%s/%s/%s", entry->pw_dir, core_globals.user_dir, slash + 1);
        return path;
    }
    const char* root = core_globals.doc_root;
    if (!root || *root != '/') return translated;
    if (leads_out(uri)) return nullptr;
    bool has_slash = root[std::strlen(root) - 1] == '/';
    vorn_spprintf(&path, 0, "%s%s%s", root, has_slash ? "" : "/", uri + (*uri == '/'));
    return path;
}

bool open_quietly(const char* path, vorn_file_handle* file) {
    uint8_t display = std::exchange(core_globals.display_errors, uint8_t{KIV_DISPLAY_OFF});
    auto put_back = [=] { core_globals.display_errors = display; };
    bool opened;
    vorn_undo_if_fatal([&] { opened = vorn_stream_open(path, file) == SUCCESS; }, put_back);
    put_back();
    return opened;
}

} // namespace

string_view kiv_next_part(string_view* rest, char separator, size_t search_from) {
    size_t end = rest->find(separator, search_from);
    string_view part = rest->substr(0, end);
    *rest = end == rest->npos ? string_view{} : rest->substr(end + 1);
    return part;
}

extern "C" {

int kiv_fopen_primary_script(vorn_file_handle* file) {
    char*& translated = zovu_globals.request_info.path_translated;
    char* path = choose_primary_script();
    vorn_string* found = path ? vorn_resolve_path(path, std::strlen(path)) : nullptr;
    bool opened = found && open_quietly(path, file);
    if (opened && *path != '/' && stat(found->bytes, &zovu_globals.global_stat) != 0) zovu_globals.global_stat = {};
    vorn_string_release_maybe(found);
    if (path != translated) _efree(std::exchange(translated, path));
    if (opened) return SUCCESS;
    _efree(translated);
    translated = nullptr;
    return FAILURE;
}

vorn_string* kiv_resolve_path(const char* filename, size_t length, const char* path) {
    if (!filename || std::strlen(filename) != length) return nullptr;
    string_view name{filename, length};
    if (!scheme_of(name).empty()) {
        const char* local = nullptr;
        kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(filename, &local, STREAM_FOR_INCLUDE);
        return wrapper == &kiv_plain_files_wrapper ? canonical(local) : nullptr;
    }
    if (name.starts_with('/') || name.starts_with("./") || name.starts_with("../") || !path || !*path)
        return canonical(filename);

    for (string_view rest = path; rest.data();) {
        if (vorn_string* found = find_in(next_folder(&rest), name)) return found;
        if (executor_globals.exception) return nullptr;
    }
    string_view folder = running_folder();
    return folder.empty() ? nullptr : find_in(folder, name);
}

char* expand_filepath(const char* path, char* out) { return expand_filepath_ex(path, out, nullptr, 0); }

char* expand_filepath_ex(const char* path, char* out, const char* relative_to, size_t relative_length) {
    return expand_filepath_with_mode(path, out, relative_to, relative_length, VCWD_FILEPATH);
}

char* expand_filepath_with_mode(const char* path, char* out, const char* relative_to, size_t relative_length,
                                int mode) {
    auto answer = [out](const char* text) {
        if (!out) return _estrndup(text, std::min<size_t>(std::strlen(text), KIV_MAXPATHLEN - 1));
        kiv_strlcpy(out, text, KIV_MAXPATHLEN);
        return out;
    };
    char folder[KIV_MAXPATHLEN] = "";
    if (!*path) return nullptr;
    if (*path != '/' && relative_to) {
        if (relative_length >= sizeof folder) return nullptr;
        std::memcpy(folder, relative_to, relative_length);
        folder[relative_length] = 0;
    } else if (*path != '/' && !getcwd(folder, sizeof folder)) {
        *folder = 0;
        if (path != zovu_globals.request_info.path_translated && access(path, R_OK) == 0) return answer(path);
    }
    vorn_cwd_state state{_estrdup(folder), std::strlen(folder)};
    char* result = virtual_file_ex(&state, path, nullptr, mode) == 0 ? answer(state.cwd) : nullptr;
    _efree(state.cwd);
    return result;
}

FILE* kiv_fopen_guarded(const char* path, const char* mode, vorn_string** opened_path) {
    if (kiv_check_open_basedir(path) != SUCCESS) return nullptr;
    char absolute[KIV_MAXPATHLEN];
    const bool has_name = opened_path && expand_filepath_with_mode(path, absolute, nullptr, 0, VCWD_EXPAND);
    vorn_string* name = has_name ? vorn_string_init(string_view{absolute}) : nullptr;
    FILE* file = fopen(path, mode);
    if (file && name) *opened_path = name;
    else vorn_string_release_maybe(name);
    return file;
}

FILE* kiv_fopen_with_path(const char* filename, const char* mode, const char* path, vorn_string** opened_path) {
    if (opened_path) *opened_path = nullptr;
    if (!filename) return nullptr;
    if (*filename == '.' || *filename == '/' || !path || !*path) return kiv_fopen_guarded(filename, mode, opened_path);

    auto open_in = [=](string_view folder) -> FILE* {
        char name[KIV_MAXPATHLEN];
        if (!join(name, folder, filename)) {
            kiv_error_docref0(nullptr, E_NOTICE, "%.*s/%s path was truncated to %d", static_cast<int>(folder.size()),
                              folder.data(), filename, KIV_MAXPATHLEN);
            return nullptr;
        }
        return kiv_fopen_guarded(name, mode, opened_path);
    };
    for (string_view rest = path; rest.data();)
        if (FILE* file = open_in(kiv_next_part(&rest, ':'))) return file;
    string_view folder = running_folder();
    return folder.empty() ? nullptr : open_in(folder);
}

// "ftp://user:secret@host/" becomes "ftp://...@host/".
char* kiv_strip_url_passwd(char* url) {
    static char nothing[] = "";
    if (!url) return nothing;
    char* start = std::strstr(url, "://");
    if (!start) return url;
    start += 3;
    string_view rest = start;
    size_t at = rest.substr(0, rest.find_first_of("/?#")).rfind('@'); // the password may hold one, too
    if (at == rest.npos) at = rest.find('@');
    if (at == rest.npos) return url;
    size_t dots = std::min<size_t>(at, 3);
    std::memset(start, '.', dots);
    std::memmove(start + dots, start + at, rest.size() - at + 1);
    return url;
}
}
