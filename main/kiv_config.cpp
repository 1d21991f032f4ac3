// The configuration files: where they are found, and the settings they hold for the whole process, for folders and for
// hosts.
#include <dirent.h>
#include <dlfcn.h>
#include <strings.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <set>
#include <string>
#include <vector>

#include "Vorn/runtime/vorn_extensions.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "Vorn/vm/vorn_globals.h"
#include "kiv_from_above.h"
#include "kiv_info.h"
#include "kiv_lifecycle.h"
#include "kiv_loader.h"
#include "kiv_output.h"
#include "zovu.h"

using std::string_view;

extern "C" {
// Persistent copies that kiv_config_shutdown frees. Each stays null when there is nothing to tell:
// no main file was opened, no folder was scanned, or no scanned file was read to its end.
char* kiv_ini_opened_path;
char* kiv_ini_scanned_path;
char* kiv_ini_scanned_files;
// Set when the parser fails on a setting source of the whole process. A folder's own file never
// sets it.
bool kiv_ini_is_cut_off;
}

bool kiv_reports_closed_configuration;

namespace {

// Holds strings under the names of settings, arrays for lists such as "name[]", and an array for
// each folder or host, under a key such as "/var/www". Plain settings and sections share this one
// table.
vorn_array configuration;
std::vector<std::string> extensions, engine_extensions; // to load once the built-in modules are registered

vorn_array* current_section; // of a folder or a host; null: the settings for all
bool in_special_section;
bool has_per_dir_config, has_per_host_config;

char* keep(string_view text) { return pestrndup(text.data(), text.size(), true); }

// The copy is persistent and belongs to the table that it is put into; config_vval_dtor releases
// it there.
vval kept_string(const vval* value) { return vorn_string_value(vorn_string_init(vorn_view(value->str), true)); }

// The persistent array of this name, which replaces anything else.
vorn_array* array_entry(vorn_array* table, string_view name) {
    // An array that is already there is used again, so two "[PATH=/srv]" sections add up, even
    // from different files.
    vval* found = vorn_hash_str_find(table, name);
    if (!found || !found->is_array()) {
        // config_vval_dtor gives this block to std::free, so it can't come from a request's
        // memory.
        auto* array = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
        vorn_hash_init(array, 8, config_vval_dtor, true);
        vval value;
        value.set_array(array);
        found = vorn_hash_str_update(table, name, &value);
    }
    // The array has a block of its own, so current_section stays valid even if the table around it
    // grows and moves its entries.
    return found->arr;
}

// "PATH=/var/www/" → "/var/www"
string_view special_section_key(string_view name) {
    name.remove_prefix(4);
    // Both positions are found before the end is cut off. For "=/var/www/" they are 8 and 1, which
    // leaves "=/var/www" and then "/var/www". With nothing but slashes, `end` is npos, `end + 1`
    // wraps to 0 and the key is empty.
    size_t end = name.find_last_not_of("/\\"), start = name.find_first_not_of("= \t");
    name = name.substr(0, end + 1);
    return start < name.size() ? name.substr(start) : string_view{};
}

// Whether a heading that begins with "PATH" or "HOST" names one folder or host, as "[PATH /srv]" and "[HOST intranet]"
// do, unlike "[Path Settings]", "[Paths / URLs]" and "[Hosting]". "[PATH=srv]" and "[PATH: /srv]" are misspelt and
// count for no page, but what stands below them was never meant for all.
bool names_folder_or_host(string_view heading, bool is_host) {
    if (heading.find('=') != heading.npos) return true;
    heading.remove_prefix(4);
    const size_t start = heading.find_first_not_of(": \t");
    // The bare heading "[PATH]" has nothing left here and counts as an ordinary one; with a blank
    // or a colon behind the word it is a folder's.
    if (start == heading.npos) return !heading.empty(); // "[PATH ${SITE}]" where that variable isn't set
    const string_view name = heading.substr(start, heading.find_last_not_of(" \t") + 1 - start);
    // "[PATH / URLs]" has a slash at the right place, but the blank behind it shows that it is a
    // title.
    if (!is_host) return name.starts_with('/') && !name.starts_with("/ ");
    // A dot is enough for a host. Without one there must be a gap behind "HOST" and a single word
    // after it: "[HOST intranet]" passes, "[Hosting]" has no gap and "[Host names here]" has too
    // many words.
    return name.find('.') != name.npos || (start > 0 && name.find(' ') == name.npos);
}

// Needed before each source is parsed. If the last one ended below "[PATH=/srv]", the next one's
// first settings would go to that folder, or into a target that may be gone by then.
void start_at_top() {
    current_section = nullptr;
    in_special_section = false;
}

void begin_section(const vval* name, vorn_array* target) {
    string_view text = vorn_view(name->str);
    bool is_host = vorn_starts_with_ci(text, "HOST");
    in_special_section = is_host || vorn_starts_with_ci(text, "PATH");
    if (!in_special_section) return;
    if (!names_folder_or_host(text, is_host)) return start_at_top(); // it has always ended the section above
    (is_host ? has_per_host_config : has_per_dir_config) = true;
    std::string key{special_section_key(text)};
    // Host names don't depend on case, but the lookup in the table does.
    if (is_host) vorn_str_tolower(key.data(), key.size());
    current_section = array_entry(target, key);
}

// The parser calls this for each heading and entry. `argument` is the table to fill: the process's
// configuration, or the one that kiv_parse_user_ini_file was given.
void kiv_config_parser_cb(vval* name, vval* value, vval* offset, int kind, void* argument) {
    auto* target = static_cast<vorn_array*>(argument);
    if (kind == VORN_INI_PARSER_SECTION) return begin_section(name, target);
    if (!value) return;
    string_view key = vorn_view(name->str);
    vorn_array* settings = current_section ? current_section : target;
    vval kept;
    // "name[x] = 1" is stored under x and "name[] = 1" at the next free index. If no index is
    // free, the table hasn't taken the value, so it must be released here.
    if (kind == VORN_INI_PARSER_POP_ENTRY) {
        vorn_array* list = array_entry(settings, key);
        kept = kept_string(value);
        if (offset && offset->str->len) vorn_symtable_str_update(list, vorn_view(offset->str), &kept);
        else if (!vorn_hash_next_index_insert(list, &kept)) vval_release(&kept);
        return;
    }
    // An extension's name goes to its list alone and not into the table, and may come up many
    // times. In a folder's or host's section, or in a folder's own file, the same line is stored
    // like any other setting and loads nothing.
    if (target == &configuration && !in_special_section) // not from a folder's own file: modules are for everyone
        for (bool is_engine_extension : {false, true})
            if (vorn_equals_ci(key, is_engine_extension ? "vorn_extension" : "extension")) {
                (is_engine_extension ? engine_extensions : extensions).emplace_back(vorn_view(value->str));
                return;
            }
    kept = kept_string(value);
    // The last value wins, so the order in which the sources are read decides which one counts.
    vorn_hash_str_update(settings, key, &kept);
}

// Closes the file.
int read_settings(FILE* file, const char* path, vorn_array* target) {
    start_at_top();
    vorn_file_handle handle{};
    handle.type = VORN_HANDLE_FP;
    handle.handle.fp = file;
    handle.filename = path;
    const int result = vorn_parse_ini_file(&handle, true, INI_SCANNER_NORMAL, kiv_config_parser_cb, target);
    // Nothing is taken back after a failure: what the callback has stored by then stays in the
    // table.
    if (result != SUCCESS && target == &configuration) kiv_ini_is_cut_off = true;
    return result;
}

// Tells a server's log of a file or folder that is there but couldn't be opened, for the reason in errno. Nobody sees
// what lies in a closed folder, so that is named in place of all that was looked for there. A relative path stays one
// if the working folder has been removed: nothing is there.
void report_closed(const std::string& path) {
    static std::set<std::string> reported;
    // Must come first, since the calls below may change errno.
    const int reason = errno;
    char name[KIV_MAXPATHLEN];
    // A reason of 0 means that no call failed, as when a folder was found in place of a file.
    // ENOTDIR also comes up when a file's path is tried as a folder to search.
    if (!kiv_reports_closed_configuration || !reason || reason == ENOENT || reason == ENOTDIR ||
        !expand_filepath_with_mode(path.c_str(), name, nullptr, 0, VCWD_EXPAND) || *name != '/')
        return;
    // Cuts names off the end until lstat can see what is left. If /etc/kiv is closed,
    // "/etc/kiv/kiv.ini" gives EACCES and "/etc/kiv" is found, so the folder is reported. The loop
    // ends at the latest with an empty name, which gives ENOENT.
    for (struct stat st; lstat(name, &st) != 0; *std::strrchr(name, '/') = 0)
        if (errno != EACCES) return;
    // Several candidates may lie in one closed folder, which is then named only once.
    if (reported.insert(name).second)
        std::fprintf(stderr, "Kiv runs without the settings in %s, which it can't open: %s\n", name,
                     std::strerror(reason));
}

// Without the check, fopen would also open a folder, and would wait at a named pipe until somebody
// writes to it. Null with errno untouched means that something else than a file is there.
FILE* open_regular_file(const char* path) {
    struct stat st;
    return stat(path, &st) == 0 && S_ISREG(st.st_mode) ? std::fopen(path, "r") : nullptr;
}

// The folder of a program directly below the root is its whole path.
string_view program_folder() {
    string_view program = core_globals.binary_path ? core_globals.binary_path : "";
    size_t slash = program.rfind('/');
    // "/usr/bin/kiv" gives "/usr/bin". A name without a slash gives nothing, and the caller then
    // leaves this folder out.
    return slash == program.npos ? string_view{} : slash ? program.substr(0, slash) : program;
}

void read_main_file() {
    // A path given here is the only place to look, and it counts even if kiv_ini_ignore is set.
    // Otherwise the order is KIVRC, the working folder, the program's folder and the built-in
    // path.
    const char* first = zovu_module_record.kiv_ini_path_override;
    std::string search_path = first ? first : "";
    if (!first) {
        if (zovu_module_record.kiv_ini_ignore) return;
        auto add = [&search_path](string_view folder) {
            if (!search_path.empty()) search_path += ':';
            search_path += folder;
        };
        // Stays in `first`, because it may name the file itself and not a folder. That is tried
        // before the search.
        first = std::getenv("KIVRC");
        if (first && *first) add(first);
        if (!zovu_module_record.kiv_ini_ignore_cwd) add(".");
        if (string_view folder = program_folder(); !folder.empty()) add(folder);
        add(KIV_CONFIG_FILE_PATH);
    }
    if (search_path.empty()) search_path = '.'; // as with -c ""

    vorn_string* path = nullptr;
    FILE* file = nullptr;
    struct stat st;
    // If `first` is a folder, stat succeeds and errno must still be 0 below, or report_closed
    // would report an old error.
    errno = 0;
    // Anything but a folder will do, so a pipe or a device can be given by name, unlike in a
    // scanned folder.
    if (first && *first && stat(first, &st) == 0 && !S_ISDIR(st.st_mode) && (file = std::fopen(first, "r"))) {
        char* absolute = expand_filepath(first, nullptr);
        path = vorn_string_init(string_view{absolute ? absolute : first});
        _efree(absolute);
    } else if (first && *first) {
        report_closed(first);
    }
    std::string own_name = std::string("kiv-") + zovu_module_record.name + ".ini";
    // The names are the outer loop: with a module called "cli", kiv-cli.ini in the last folder
    // wins over kiv.ini in the first. Nothing is searched if `first` has been opened.
    for (const char* name : {own_name.c_str(), "kiv.ini"})
        for (string_view rest = search_path; !file && rest.data();) {
            const string_view folder = kiv_next_part(&rest, ':');
            const std::string candidate = std::string{folder} + '/' + name;
            file = kiv_fopen_guarded(candidate.c_str(), "r", &path);
            // A server may well be started from a folder that is closed to it and holds no configuration.
            if (!file && (folder != "." || lstat(candidate.c_str(), &st) == 0)) report_closed(candidate);
        }
    if (!file) return;

    kiv_ini_opened_path = keep(path ? vorn_view(path) : string_view{"kiv.ini"});
    vorn_string_release_maybe(path);
    read_settings(file, kiv_ini_opened_path, &configuration);
    // Stored after the file has been read, so that a line of the same name in it doesn't hide the
    // real path.
    vval entry = vorn_string_value(vorn_string_init(string_view{kiv_ini_opened_path}, true));
    vorn_hash_str_update(&configuration, "cfg_file_path", &entry);
}

void read_folder(const std::string& folder, std::string* list) {
    dirent** entries;
    // alphasort fixes the order, and later files override earlier ones: "20-local.ini" wins over
    // "10-base.ini". When scandir fails, `entries` is never set, so it may be freed only if the
    // count isn't negative.
    int count = scandir(folder.c_str(), &entries, nullptr, alphasort);
    if (count < 0) report_closed(folder);
    for (int i = 0; i < count; ++i) {
        std::string path = folder + (folder.ends_with('/') ? "" : "/") + entries[i]->d_name;
        std::free(entries[i]);
        if (!path.ends_with(".ini") || path.size() >= KIV_MAXPATHLEN) continue;
        // A folder called "old.ini" makes open_regular_file return null without an error; a
        // leftover errno would have it reported as closed.
        errno = 0;
        FILE* file = open_regular_file(path.c_str());
        if (!file) report_closed(path);
        // A file with a syntax error is left out of the list, though its settings up to there may
        // be in force.
        if (!file || read_settings(file, path.c_str(), &configuration) != SUCCESS) continue;
        *list += (list->empty() ? "" : ",\n") + path;
    }
    if (count >= 0) std::free(entries);
}

void scan_folders() {
    // When the variable isn't set, the built-in folder is scanned; when it is set but empty, none
    // is.
    const char* given = std::getenv("KIV_INI_SCAN_DIR");
    const char* path = given ? given : KIV_CONFIG_FILE_SCAN_DIR;
    if (zovu_module_record.kiv_ini_ignore || !*path) return;
    kiv_ini_scanned_path = keep(path);
    std::string list;
    for (string_view rest = path; rest.data();) {
        const string_view folder = kiv_next_part(&rest, ':');
        // An empty part stands for the built-in folder, so "/srv/ini:" reads /srv/ini first and
        // then the built-in one, whose settings win.
        read_folder(std::string{folder.empty() ? KIV_CONFIG_FILE_SCAN_DIR : folder}, &list);
    }
    if (!list.empty()) kiv_ini_scanned_files = keep(list + "\n");
}

void load_engine_extension(const std::string& name) {
    if (name.starts_with('/')) {
        vorn_load_extension(name.c_str());
        return;
    }
    // With the folder "/usr/lib/kiv", the name "foo" is tried as "/usr/lib/kiv/foo" and then as
    // "/usr/lib/kiv/foo.so".
    std::string path = core_globals.extension_dir ? core_globals.extension_dir : "";
    if (!path.ends_with('/')) path += '/';
    path += name;
    std::string paths[] = {path, path + ".so"};
    char* errors[2];
    for (int i : {0, 1})
        if (void* library = kiv_load_shlib(paths[i].c_str(), &errors[i])) {
            // The second try has worked, so only the first one has left a message to free.
            if (i) _efree(errors[0]);
            vorn_load_extension_handle(library, paths[i].c_str());
            return;
        }
    vorn_error(E_CORE_WARNING, "Failed loading Vorn extension '%s' (tried: %s (%s), %s (%s))", name.c_str(),
               paths[0].c_str(), errors[0], paths[1].c_str(), errors[1]);
    for (char* error : errors) _efree(error);
}

void print_value(vorn_ini_entry* entry, int type) {
    if (entry->displayer) return entry->displayer(entry, type);
    const bool as_text = zovu_module_record.info_as_text;
    // Only a modified entry has an original value of its own; for the others the current value is
    // the master value, too.
    const vorn_string* value = type == VORN_INI_DISPLAY_ORIG && entry->modified ? entry->orig_value : entry->value;
    auto print = [](string_view text) { kiv_output_write(text.data(), text.size()); };
    if (!value || !value->len) return print(as_text ? "no value" : "<i>no value</i>");
    if (as_text) return print(vorn_view(value));
    // Values are escaped for HTML only. The markup of "no value" above must not pass through here.
    vorn_string* escaped = kiv_escape_html_entities(value->bytes, value->len, 0, ENT_QUOTES, nullptr);
    print(vorn_view(escaped));
    vorn_string_release(escaped);
}

} // namespace

extern "C" {

// The arrays inside were set up with this same destructor, so destroying one releases whatever is
// nested in it; its own block is freed after that. Other types own nothing.
void config_vval_dtor(vval* value) {
    if (value->is_array()) {
        vorn_hash_destroy(value->arr);
        std::free(value->arr);
    } else if (value->is_string()) {
        vorn_string_release(value->str);
    }
}

// Goes from the weakest source to the strongest: the module's defaults, the main file, the scanned
// folders and last the module's own entries, each replacing equal names from before.
int kiv_config_startup() {
    vorn_hash_init(&configuration, 8, config_vval_dtor, true);
    if (zovu_module_record.ini_defaults) zovu_module_record.ini_defaults(&configuration);
    read_main_file();
    scan_folders();
    if (zovu_module_record.ini_entries) {
        start_at_top();
        if (vorn_parse_ini_string(zovu_module_record.ini_entries, true, INI_SCANNER_NORMAL, kiv_config_parser_cb,
                                  &configuration) != SUCCESS)
            kiv_ini_is_cut_off = true;
    }
    return SUCCESS;
}

int kiv_config_shutdown() {
    vorn_hash_destroy(&configuration);
    for (char** text : {&kiv_ini_opened_path, &kiv_ini_scanned_path, &kiv_ini_scanned_files})
        std::free(std::exchange(*text, nullptr));
    // The table is gone now, and these flags are what keeps the two activating functions below
    // from searching it.
    has_per_dir_config = has_per_host_config = false;
    return SUCCESS;
}

// Engine extensions are loaded before the others, wherever the files name them. The lists are
// emptied so that another call doesn't load them twice.
void kiv_config_load_extensions() {
    for (const std::string& name : engine_extensions) load_engine_extension(name);
    for (const std::string& name : extensions) kiv_load_extension(name.c_str(), MODULE_PERSISTENT, 0);
    engine_extensions = {};
    extensions = {};
}

vorn_array* kiv_ini_get_configuration_hash() { return &configuration; }

// Fills the table with persistent strings and arrays, so its destructor must release them as
// config_vval_dtor does.
int kiv_parse_user_ini_file(const char* dirname, const char* filename, vorn_array* target) {
    char path[KIV_MAXPATHLEN];
    int length = std::snprintf(path, sizeof path, "%s/%s", dirname, filename);
    // A path that was cut short could name another file, so it is refused.
    if (length < 0 || length >= KIV_MAXPATHLEN) return FAILURE;
    FILE* file = open_regular_file(path);
    return file ? read_settings(file, path, target) : FAILURE;
}

// Lists and the sections of folders and hosts are arrays and are passed over. A setting that is
// refused doesn't stop those after it.
void kiv_ini_activate_config(vorn_array* settings, int modify_type, int stage) {
    for (vorn_hash_bucket& setting : vorn_each(settings))
        if (setting.key && setting.val.is_string())
            vorn_alter_ini_entry_ex(setting.key, setting.val.str, modify_type, stage, false);
}

bool kiv_ini_has_per_dir_config() { return has_per_dir_config; }
bool kiv_ini_has_per_host_config() { return has_per_host_config; }

// The key may also be the name of a plain setting, since both are in one table; only an array is a
// section.
static void activate_section(string_view key) {
    vval* section = vorn_hash_str_find(&configuration, key);
    if (section && section->is_array()) kiv_ini_activate_config(section->arr, INI_SYSTEM, VORN_INI_STAGE_ACTIVATE);
}

// Applies the outer folders first, so that inner ones override them: "/var/www/site/" gives
// "/var", "/var/www" and "/var/www/site". The last folder needs its slash at the end to be found.
// A `start` of 5 would skip "/var". The search begins at 1 at least, since the leading slash would
// give an empty key.
void kiv_ini_activate_per_dir_config(const char* path, size_t length, size_t start) {
    if (!has_per_dir_config || !path || !length || length > KIV_MAXPATHLEN) return;
    string_view text{path, length};
    for (size_t slash = text.find('/', std::max<size_t>(start, 1)); slash != text.npos;
         slash = text.find('/', slash + 1))
        activate_section(text.substr(0, slash));
}

// The name is looked up as it is, so the caller must pass it in lower case, as the keys are.
void kiv_ini_activate_per_host_config(const char* host, size_t length) {
    if (has_per_host_config && host && length) activate_section({host, length});
}

// The entry still belongs to the configuration and is null if there is none; a list comes as an
// array.
vval* cfg_get_entry(const char* name, size_t length) { return vorn_hash_str_find(&configuration, name, length); }
vval* cfg_get_entry_ex(vorn_string* name) { return vorn_hash_find(&configuration, name); }

int cfg_get_long(const char* name, int64_t* result) {
    vval* entry = cfg_get_entry(name, std::strlen(name));
    *result = entry ? vval_get_long(entry) : 0;
    return entry ? SUCCESS : FAILURE;
}

int cfg_get_double(const char* name, double* result) {
    vval* entry = cfg_get_entry(name, std::strlen(name));
    *result = entry ? vval_get_double(entry) : 0;
    return entry ? SUCCESS : FAILURE;
}

// The text isn't copied: it must not be freed and is gone after kiv_config_shutdown. Numbers
// aren't converted, and a list counts as a failure.
int cfg_get_string(const char* name, char** result) {
    vval* entry = cfg_get_entry(name, std::strlen(name));
    *result = entry && entry->is_string() ? entry->str->bytes : nullptr;
    return *result ? SUCCESS : FAILURE;
}

void display_ini_entries(vorn_module_entry* module) {
    // Without a module, the entries numbered 0 are shown.
    const int module_number = module ? module->module_number : 0;
    const bool as_text = zovu_module_record.info_as_text;
    bool is_first = true;
    for (vorn_hash_bucket& b : vorn_each(executor_globals.ini_directives)) {
        auto* entry = static_cast<vorn_ini_entry*>(b.val.ptr);
        if (entry->module_number != module_number) continue;
        // The table is opened at the first match, so a module without directives prints nothing,
        // not even a heading.
        if (std::exchange(is_first, false)) {
            kiv_info_print_table_start();
            kiv_info_print_table_header(3, "Directive", "Local Value", "Master Value");
        }
        kiv_printf("%s%s%s", as_text ? "" : "<tr><td class=\"e\">", entry->name->bytes,
                   as_text ? " => " : "</td><td class=\"v\">");
        print_value(entry, VORN_INI_DISPLAY_ACTIVE);
        kiv_printf("%s", as_text ? " => " : "</td><td class=\"v\">");
        print_value(entry, VORN_INI_DISPLAY_ORIG);
        kiv_printf("%s", as_text ? "\n" : "</td></tr>\n");
    }
    if (!is_first) kiv_info_print_table_end();
}
}
