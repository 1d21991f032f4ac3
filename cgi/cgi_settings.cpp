// Settings that depend on the request: those of its host, of its folder, and of the files that users put there.
#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "Vorn/base/vorn_hash.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "cgi_front.h"
#include "main/kiv_basedir.h"

using std::string_view;

namespace {

struct user_ini_cache_entry {
    int64_t expires; // when the files are read again
    vorn_array settings;
};

vorn_array user_ini_cache; // folder with a slash behind it → entry

void free_entry(vval* value) {
    auto* entry = static_cast<user_ini_cache_entry*>(value->ptr);
    vorn_hash_destroy(&entry->settings);
    std::free(entry);
}

user_ini_cache_entry* find_entry(string_view folder) {
    if (auto* entry = vorn_hash_str_find_ptr<user_ini_cache_entry>(&user_ini_cache, folder)) return entry;
    auto* entry = static_cast<user_ini_cache_entry*>(__vorn_malloc(sizeof(user_ini_cache_entry)));
    entry->expires = 0;
    vorn_hash_init(&entry->settings, 8, config_vval_dtor, true);
    vval value;
    value.set_ptr(entry);
    vorn_hash_str_update(&user_ini_cache, folder, &value);
    return entry;
}

// From the document root down to the folder; what lies elsewhere has only its own file. False: one couldn't be opened
// for want of a descriptor.
bool read_user_ini_files(char* folder, string_view document_root, vorn_array* settings) {
    string_view path = folder;
    const bool is_inside = path.size() > document_root.size() && path.starts_with(document_root);
    size_t slash = is_inside ? path.find('/', document_root.size()) : path.size() - 1;
    bool is_complete = true;
    for (; slash != path.npos; slash = path.find('/', slash + 1)) {
        folder[slash] = 0;
        errno = 0;
        if (kiv_parse_user_ini_file(folder, core_globals.user_ini_filename, settings) != SUCCESS &&
            (errno == EMFILE || errno == ENFILE))
            is_complete = false;
        folder[slash] = '/';
    }
    return is_complete;
}

void activate_user_ini(char* folder, string_view document_root) {
    if (document_root.ends_with('/')) document_root.remove_suffix(1);
    const auto now = static_cast<int64_t>(zovu_get_request_time());
    user_ini_cache_entry* entry = find_entry(folder);
    const int64_t left = entry->expires - now;
    if (left < 0 || left > core_globals.user_ini_cache_ttl) { // more is left when the clock was set back
        vorn_hash_clean(&entry->settings);
        char resolved[KIV_MAXPATHLEN + 1];
        if (*folder != '/') {
            if (!vare_realpath(folder, resolved)) return;
            std::strcat(resolved, "/");
            folder = resolved;
        }
        if (read_user_ini_files(folder, document_root, &entry->settings))
            entry->expires = now + core_globals.user_ini_cache_ttl;
    }
    kiv_ini_activate_config(&entry->settings, INI_PERDIR, VORN_INI_STAGE_PERDIR_FILE);
}

// The folder in its one spelling, with a slash at the end: "/a//./b" is "/a/b/", and "" is "./". Request memory.
char* plain_folder(string_view path) {
    char *folder = static_cast<char*>(_emalloc(path.size() + 3)), *end = folder;
    if (path.starts_with('/')) *end++ = '/';
    while (!path.empty()) {
        const string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(std::min(name.size() + 1, path.size()));
        if (name.empty() || name == ".") continue;
        end += name.copy(end, name.size());
        *end++ = '/';
    }
    std::strcpy(end, end == folder ? "./" : "");
    return folder;
}

// The script's path without links, which must not be a way around the sections of where it lies. The cache of resolved
// paths is of no use here, since a name such as /proc/PID/fd/3 soon stands for another file.
char real_script[PATH_MAX];
const char* first_path; // the script's path as the server gave it; doc_root and user_dir choose another one

// Activates the sections of the folders that lead to `path` but not to `first`. Those that lead to both are in effect
// already, and would now replace what deeper ones have set.
void activate_remaining_sections(string_view first, string_view path) {
    const auto end = std::ranges::mismatch(first, path).in2;
    kiv_ini_activate_per_dir_config(path.data(), path.size(), static_cast<size_t>(end - path.begin()));
}

// Activates the sections for the name by which a file is found, and then those for where it really lies. A link that a
// site's owner has laid must not get the sections of the site that it leads to, and with them the right to read there.
// So those for its name have to allow it. False: they don't.
bool activate_sections(const char* name, const char* file) {
    kiv_ini_activate_per_dir_config(name, std::strlen(name));
    const bool is_allowed = realpath(file, real_script) && (std::strcmp(name, real_script) == 0 ||
                                                            kiv_check_open_basedir_ex(real_script, false) == SUCCESS);
    if (is_allowed) activate_remaining_sections(name, real_script);
    else *real_script = 0;
    return is_allowed;
}

void activate_host_settings() {
    const char* name = cgi_channel_in_use->find("SERVER_NAME");
    if (!name) return;
    char* host = _estrdup(name);
    size_t length = std::strlen(host);
    vorn_str_tolower(host, length);
    kiv_ini_activate_per_host_config(host, length);
    _efree(host);
}

} // namespace

void cgi_start_user_ini_cache() { vorn_hash_init(&user_ini_cache, 8, free_entry, true); }
void cgi_stop_user_ini_cache() { vorn_hash_destroy(&user_ini_cache); }

bool cgi_confirm_settings(const vorn_string* opened_path) {
    if (!kiv_ini_has_per_dir_config() || !opened_path || vorn_view(opened_path) == real_script) return true;
    const char* path = zovu_globals.request_info.path_translated;
    if (path == first_path) {
        activate_remaining_sections(real_script, vorn_view(opened_path));
        return true;
    }
    char name[KIV_MAXPATHLEN];
    if (!expand_filepath_with_mode(path, name, nullptr, 0, VCWD_EXPAND)) return false;
    // A relative open_basedir means the folder in which the page is about to run.
    if (!(zovu_globals.options & ZOVU_OPTION_NO_CHDIR)) virtual_chdir_file(name, kiv_change_folder);
    const bool is_allowed = activate_sections(name, opened_path->bytes);
    if (kiv_has_open_basedir()) cwd_globals.cache_size_limit = 0; // what it remembers may be a link by now
    return is_allowed;
}

void cgi_activate_settings(const char* script) {
    *real_script = 0;
    first_path = script;
    if (kiv_ini_has_per_host_config()) activate_host_settings();
    if (!script) return;
    const bool has_user_ini = core_globals.user_ini_filename && *core_globals.user_ini_filename;
    if (!has_user_ini && !kiv_ini_has_per_dir_config()) return;
    const string_view path = script;
    char* folder = plain_folder(path.substr(0, path.rfind('/') + 1)); // empty without a slash
    if (kiv_ini_has_per_dir_config()) activate_sections(folder, script);
    if (const char* document_root = has_user_ini ? cgi_channel_in_use->find("DOCUMENT_ROOT") : nullptr) {
        char* root = plain_folder(*document_root ? document_root : "/");
        activate_user_ini(folder, root);
        _efree(root);
    }
    _efree(folder);
}
