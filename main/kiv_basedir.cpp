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

// A folder holds itself, too. Only in a working directory that has been removed does a path stay relative, and then it
// may lead anywhere.
bool holds(string_view folder, string_view file) {
    if (folder.ends_with('/')) folder.remove_suffix(1);
    return file.starts_with('/') && file.starts_with(folder) &&
           (file.size() == folder.size() || file[folder.size()] == '/');
}

// What isn't there yet is judged by the nearest folder that is, so an allowed folder must be there.
bool holds_as_it_is(string_view folder, string_view file) {
    struct stat st;
    return holds(folder, file) && stat(folder.data(), &st) == 0;
}

// The path must be absolute and without links.
bool is_allowed(string_view file, string_view start = {}) {
    return any_allowed_folder(start, [=](string_view folder) { return holds_as_it_is(folder, file); });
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

// Where the last ".." of the path ends; 0: there is none.
size_t end_of_last_turn(string_view path) {
    size_t end = 0;
    for (size_t start = 0, slash; start < path.size(); start = slash + 1) {
        slash = std::min(path.find('/', start), path.size());
        if (path.substr(start, slash - start) == "..") end = slash;
    }
    return end;
}

// Makes the path absolute, and resolves it as far as `end`. False if that can't be done, or if it is too long.
bool resolve_start(string_view path, size_t end, path_buffer& full) {
    path_buffer start;
    if (path.empty() || path.size() >= sizeof start) return false;
    const string_view folder = end ? path.substr(0, end) : path[0] == '/' ? "/" : ".";
    start[folder.copy(start, folder.size())] = 0;
    if (!expand_filepath(start, full)) return false;
    if (end == path.size()) return true;
    size_t length = std::strlen(full);
    if (full[length - 1] != '/') full[length++] = '/';
    const string_view rest = path.substr(end + (path[end] == '/'));
    if (length + rest.size() >= sizeof full) return false;
    full[length + rest.copy(full + length, rest.size())] = 0;
    return true;
}

// Makes the path absolute and free of links. Its last name may stay as it is.
bool resolve(string_view path, bool keeps_name, path_buffer& full) {
    const size_t slash = path.rfind('/'), folder = slash == path.npos ? 0 : slash;
    return resolve_start(path, keeps_name ? std::max(folder, end_of_last_turn(path)) : path.size(), full);
}

enum path_use { TO_FILE, TO_NAME, TO_LINK }; // the calls of kiv_confine, kiv_confine_name and kiv_confine_link

// The path to use in place of the given one, or null if that isn't allowed. It is another one where the given one may
// mean another place by the time that it is used: then it is what was checked.
const char* settle(const char* path, path_buffer& room, path_use use) {
    if (size_t end = end_of_last_turn(path)) {
        if (!resolve_start(path, end, room)) return nullptr;
        path = room;
    }
    path_buffer full;
    cwd_globals.met_process_link = false;
    if (!resolve(path, use == TO_NAME, full)) return nullptr;
    const bool may_change = cwd_globals.met_process_link; // read before the allowed folders are resolved, too
    if (!is_allowed(full)) return nullptr;
    if (!may_change) return path;
    path_buffer link;
    const bool is_named = use == TO_LINK && resolve(path, true, link) && is_allowed(link);
    return std::strcpy(room, is_named ? link : full);
}

bool confine(const char** path, path_buffer& room, bool warn, path_use use) {
    if (!kiv_has_open_basedir()) return true;
    const char* settled = settle(*path, room, use);
    if (settled) *path = settled;
    else refuse(*path, warn);
    return settled;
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

bool kiv_leads_to_open_basedir(const char* path, char (&full)[KIV_MAXPATHLEN], bool keeps_name) {
    if (!resolve(path, keeps_name, full)) return false;
    return !kiv_has_open_basedir() ||
           any_allowed_folder({}, [&](string_view folder) { return holds(folder, full) || holds(full, folder); });
}

bool kiv_confine(const char** path, char (&room)[KIV_MAXPATHLEN], bool warn) {
    return confine(path, room, warn, TO_FILE);
}
bool kiv_confine_name(const char** path, char (&room)[KIV_MAXPATHLEN]) { return confine(path, room, true, TO_NAME); }
bool kiv_confine_link(const char** path, char (&room)[KIV_MAXPATHLEN], bool warn) {
    return confine(path, room, warn, TO_LINK);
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
    path_buffer full;
    if (!kiv_has_open_basedir() || (expand_filepath(path, full) && is_allowed(full))) return SUCCESS;
    refuse(path, warn);
    return FAILURE;
}

int kiv_check_specific_open_basedir(const char* basedir, const char* path) {
    path_buffer folder, full;
    return expand_filepath(path, full) && resolve_entry(basedir, {}, folder) && holds_as_it_is(folder, full) ? SUCCESS
                                                                                                             : FAILURE;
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
