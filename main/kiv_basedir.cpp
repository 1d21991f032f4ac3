// Which files a request may reach.
#include "kiv_basedir.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "zovu.h"

using std::string_view;

namespace {

using path_buffer = char[KIV_MAXPATHLEN];

// The entries that a script or a user's ini file has set, as they were resolved then, each with a NUL behind it. If
// they were resolved at each check, the script could put a link in the place of one.
struct {
    const char* directive; // the text that they were made of
    smart_str folders;
} fixed;

const char* users_logs[KIV_LOG_COUNT];

bool is_fixed() { return fixed.directive == core_globals.open_basedir; }
bool is_users_stage(int stage) { return stage == VORN_INI_STAGE_RUNTIME || stage == VORN_INI_STAGE_PERDIR_FILE; }

template <class Test> bool any_part(string_view list, char separator, Test test) {
    for (size_t end; (end = list.find(separator)) != list.npos; list.remove_prefix(end + 1))
        if (test(list.substr(0, end))) return true;
    return test(list);
}

// A relative entry starts at `start`, or at the working directory if that is empty.
bool resolve_entry(string_view entry, string_view start, path_buffer& folder) {
    path_buffer text;
    if (entry.size() >= sizeof text) return false;
    text[entry.copy(text, entry.size())] = 0;
    return expand_filepath_ex(text, folder, start.empty() ? nullptr : start.data(), start.size());
}

// Whether the test holds for one of the allowed folders, which it gets as absolute paths without links.
template <class Test> bool any_allowed_folder(string_view start, Test test) {
    if (is_fixed())
        return fixed.folders.s && any_part(vorn_view(fixed.folders.s), '\0',
                                           [&](string_view folder) { return !folder.empty() && test(folder); });
    return any_part(core_globals.open_basedir, ':', [&](string_view entry) {
        path_buffer folder;
        return resolve_entry(entry, start, folder) && test(folder);
    });
}

// What isn't there yet is judged by the nearest folder that is. Links are resolved already, also those to nowhere.
bool resolve_file(const char* path, path_buffer& real) {
    path_buffer expanded;
    if (std::strlen(path) >= KIV_MAXPATHLEN || !expand_filepath(path, expanded)) return false;
    while (!vare_realpath(expanded, real)) {
        char* slash = std::strrchr(expanded, '/');
        if (!slash || (slash == expanded && !slash[1])) return false;
        slash[slash == expanded] = 0;
    }
    return true;
}

// A folder holds itself, too.
bool holds(string_view folder, string_view file) {
    if (folder.ends_with('/')) folder.remove_suffix(1);
    return file.starts_with(folder) && (file.size() == folder.size() || file[folder.size()] == '/');
}

bool is_allowed(const char* path, string_view start = {}) {
    path_buffer real;
    return resolve_file(path, real) &&
           any_allowed_folder(start, [&](string_view folder) { return holds(folder, real); });
}

void refuse(const char* path, bool warn) {
    if (std::strlen(path) >= KIV_MAXPATHLEN) {
        kiv_warn("File name is longer than the maximum allowed path length on this platform (%d): %s", KIV_MAXPATHLEN,
                 path);
        errno = EINVAL;
        return;
    }
    if (warn)
        kiv_warn("open_basedir restriction in effect. File(%s) is not within the allowed path(s): (%s)", path,
                 core_globals.open_basedir);
    errno = EPERM;
}

// Resolves the path as far as `end`, and makes it absolute. False if it is too long.
bool resolve_start(const char** path, size_t end, path_buffer& room) {
    path_buffer text;
    if (std::strlen(*path) >= sizeof text) return false;
    std::strcpy(text, *path);
    const char behind = std::exchange(text[end], 0);
    if (!expand_filepath(text, room)) return false;
    text[end] = behind;
    size_t length = std::strlen(room);
    if (behind && length == 1) length = 0; // the root has its slash already
    if (length + std::strlen(text + end) >= sizeof room) return false;
    std::strcpy(room + length, text + end);
    *path = room;
    return true;
}

// Where the last ".." of the path ends; 0: there is none.
size_t end_of_last_turn(string_view path) {
    size_t end = 0;
    for (size_t start = 0, slash; start < path.size(); start = slash + 1) {
        slash = std::min(path.find('/', start), path.size());
        if (path.substr(start, slash - start) == "..") end = slash;
    }
    return end;
}

// Whether the path leads through what a process has open, such as /proc/PID/cwd or /dev/fd/3. That may be something
// else as soon as the process goes on.
bool is_of_process(string_view path) {
    if (!path.starts_with('/')) return false;
    path.remove_prefix(std::min(path.find_first_not_of("/."), path.size()));
    return path.starts_with("proc/") || path.starts_with("dev/fd/") || path.starts_with("dev/std");
}

// Resolves the parts of the path that may mean another place by the time that it is used. A path without any stays as
// it is. False: it is too long, or still leads through what a process has open, which isn't allowed.
bool settle(const char** path, path_buffer& room, bool keeps_name) {
    if (size_t end = end_of_last_turn(*path); end && !resolve_start(path, end, room)) return false;
    if (!is_of_process(*path)) return true;
    const string_view text = *path;
    if (!resolve_start(path, keeps_name ? text.rfind('/') : text.size(), room)) return false;
    return !is_of_process(*path) || kiv_is_within_open_basedir(*path);
}

template <class Test> bool confine(const char** path, path_buffer& room, bool warn, bool keeps_name, Test test) {
    if (!kiv_has_open_basedir()) return true;
    const char* given = *path;
    if (settle(path, room, keeps_name) && test(*path)) return true;
    refuse(given, warn);
    return false;
}

// Users' ini files are read before the process has entered the script's folder, but are meant for there.
string_view start_of_entries(int stage) {
    const char* script = zovu_globals.request_info.path_translated;
    if (stage != VORN_INI_STAGE_PERDIR_FILE || !script || *script != '/') return {};
    return {script, string_view{script}.rfind('/') + 1};
}

// Adds the entry's folder to the list. False: it would allow more than is allowed now.
bool add_narrower_entry(string_view entry, string_view start, smart_str* folders) {
    path_buffer folder;
    const bool is_resolved = resolve_entry(entry, start, folder);
    if (kiv_has_open_basedir()) {
        const bool goes_up = !entry.starts_with('/') && any_part(entry, '/', [](auto name) { return name == ".."; });
        if (goes_up || !is_resolved || !is_allowed(folder, start)) return false;
    }
    if (is_resolved) smart_str_append(folders, string_view{folder, std::strlen(folder) + 1});
    return true;
}

} // namespace

bool kiv_has_open_basedir() { return core_globals.open_basedir && *core_globals.open_basedir; }

bool kiv_open_basedir_is_relative() {
    return kiv_has_open_basedir() && !is_fixed() && any_part(core_globals.open_basedir, ':', [](string_view entry) {
               return !entry.empty() && entry[0] != '/';
           });
}

bool kiv_is_within_open_basedir(const char* path) {
    if (!kiv_has_open_basedir()) return true;
    if (any_part(path, '/', [](string_view name) { return name == ".."; })) return false;
    return any_allowed_folder({}, [=](string_view folder) { return holds(folder, path); });
}

bool kiv_leads_to_open_basedir(const char* path, char (&full)[KIV_MAXPATHLEN]) {
    if (std::strlen(path) >= KIV_MAXPATHLEN || !expand_filepath(path, full)) return false;
    return !kiv_has_open_basedir() ||
           any_allowed_folder({}, [&](string_view folder) { return holds(folder, full) || holds(full, folder); });
}

bool kiv_confine(const char** path, char (&room)[KIV_MAXPATHLEN], bool warn) {
    return confine(path, room, warn, false, [](const char* settled) { return is_allowed(settled); });
}

bool kiv_confine_name(const char** path, char (&room)[KIV_MAXPATHLEN]) {
    return confine(path, room, true, true, [](const char* settled) {
        struct stat st;
        if (lstat(settled, &st) != 0 || !S_ISLNK(st.st_mode)) return is_allowed(settled);
        path_buffer folder; // the system has taken the path, so it fits
        vorn_dirname(std::strcpy(folder, settled), std::strlen(settled));
        return is_allowed(folder);
    });
}

bool kiv_name_log(kiv_log log, const char* path, int stage) {
    if (!is_users_stage(stage)) path = nullptr;
    if (path && kiv_check_open_basedir(path) != SUCCESS) return false;
    users_logs[log] = path;
    return true;
}

bool kiv_may_open_log(const char** path, char (&room)[KIV_MAXPATHLEN]) {
    if (!kiv_has_open_basedir() || std::ranges::count(users_logs, *path) == 0) return true;
    return !std::strstr(*path, "://") && kiv_confine(path, room, false); // a URL would be judged as a relative path
}

extern "C" {

int kiv_check_open_basedir(const char* path) { return kiv_check_open_basedir_ex(path, 1); }

int kiv_check_open_basedir_ex(const char* path, int warn) {
    if (!kiv_has_open_basedir() || is_allowed(path)) return SUCCESS;
    refuse(path, warn);
    return FAILURE;
}

int kiv_check_specific_open_basedir(const char* basedir, const char* path) {
    path_buffer folder, real;
    return resolve_file(path, real) && resolve_entry(basedir, {}, folder) && holds(folder, real) ? SUCCESS : FAILURE;
}

// In a request the restriction can only become tighter.
VORN_INI_HANDLER(OnUpdateBaseDir) {
    smart_str folders{};
    if (is_users_stage(stage)) {
        const string_view start = start_of_entries(stage);
        auto is_wider = [&](string_view entry) { return !add_narrower_entry(entry, start, &folders); };
        if (any_part(value ? value->bytes : "", ':', is_wider)) {
            smart_str_free(&folders);
            return FAILURE;
        }
    }
    smart_str_free(&fixed.folders);
    fixed = {value && is_users_stage(stage) ? value->bytes : nullptr, folders};
    return OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage);
}
}
