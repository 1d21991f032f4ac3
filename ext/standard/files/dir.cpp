// Folders: handles for reading them, lists of names, and the working directory.
#include <glob.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/objects/vorn_native_class.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "file.h"
#include "filestat.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/streams/confined_glob.h"
#include "main/streams/kiv_streams.h"

namespace {

// Opens, reads and closes folders for scripts, lists names by folder or pattern, and changes the
// working directory or root. An opened folder is a stream resource, and the one opened last is
// also kept in kiv_default_dir with a reference of its own. The reading functions serve as plain
// functions and as methods of Directory; find_directory works out which stream they mean and sets
// the result to false before they go on. glob and scandir need no handle and build whole arrays.
constexpr int64_t GLOB_AVAILABLE_FLAGS =
    GLOB_BRACE | GLOB_MARK | GLOB_NOSORT | GLOB_NOCHECK | GLOB_NOESCAPE | GLOB_ERR | GLOB_ONLYDIR;

enum scandir_sort : int64_t { SCANDIR_SORT_ASCENDING = 0, SCANDIR_SORT_DESCENDING = 1, SCANDIR_SORT_NONE = 2 };

vorn_class_entry* directory_class;
vorn_resource* kiv_default_dir; // opened last; what functions without an argument mean. Holds the resource.

void set_default_dir(vorn_resource* resource) {
    // The new reference is taken before the old one is dropped, so setting the same resource again
    // can't free it. The pointer is exchanged first, so it no longer names the old resource while
    // that is being deleted.
    if (resource) ++resource->gc.refcount;
    if (vorn_resource* old = std::exchange(kiv_default_dir, resource)) vorn_list_delete(old);
}

// This opens a folder for opendir(), and for dir(), which puts it into an object.
template <bool as_object> void kiv_do_opendir(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    vorn_resource* context = nullptr;
    if (!read_args(frame, as_path(path), OPTIONAL, context)) return;
    return_value->set_false();
    kiv_stream* stream = _kiv_stream_opendir(path->bytes, STREAM_REPORT_ERRORS, kiv_context_of(context));
    if (!stream) return;
    // Both opendir() and dir() change the default, so a later readdir() without an argument reads
    // this folder.
    set_default_dir(stream->res);
    kiv_stream_to_vval(stream, return_value);
    if (!as_object) return;
    // Has to be fetched now, since the next line overwrites the return value with the object.
    vorn_resource* handle = return_value->res;
    object_init_ex(return_value, directory_class);
    add_property_string(return_value, "path", vorn_view(path));
    add_property_resource(return_value, "handle", handle);
}

void refuse(const kiv_stream* stream) { kiv_warn("%d is not a valid Directory resource", stream->res->handle); }

// The directory that a function or method is about: its argument's, its object's, or the one opened last.
kiv_stream* find_directory(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* given = nullptr;
    if (!read_args(frame, OPTIONAL, given)) return nullptr;
    // Callers return at once on null and leave this false as the script's result.
    return_value->set_false();
    vval handle;
    if (given) {
        handle.set_resource(given);
    } else if (frame->func->common.scope && frame->this_object()) {
        // Scripts can get at the property, so what it holds goes through the same checks below as
        // an argument.
        vorn_array* properties = frame->this_object()->handlers->get_properties(&frame->This);
        vval* property = vorn_hash_str_find_ind(properties, "handle");
        if (!property) {
            kiv_warn("Unable to find my handle property");
            return nullptr;
        }
        handle = *vval_deref(property);
    } else if (kiv_default_dir) {
        handle.set_resource(kiv_default_dir);
    } else {
        // With nothing opened yet the result is false, without a warning.
        return nullptr;
    }
    if (!vorn_fetch_resource_ex(&handle, "Directory", kiv_file_le_stream())) return nullptr;
    kiv_stream* stream = kiv_given_stream(handle.res);
    // Open files are stream resources too, so the resource type alone doesn't tell a folder from a
    // file. The flag does.
    if (stream->flags & STREAM_FLAG_IS_DIR) return stream;
    refuse(stream);
    return nullptr;
}

void fn_closedir(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = find_directory(frame, return_value);
    if (!stream) return;
    if (!kiv_script_may_close(stream)) return refuse(stream);
    // Read before closing, because the stream can't be used afterwards. The default is compared by
    // this pointer, and its reference is given up so that later calls without an argument don't
    // find the closed folder.
    vorn_resource* resource = stream->res;
    vorn_list_close(resource);
    if (resource == kiv_default_dir) set_default_dir(nullptr);
    return_value->set_null();
}

void fn_rewinddir(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = find_directory(frame, return_value);
    if (!stream) return;
    _kiv_stream_seek(stream, 0, SEEK_SET);
    return_value->set_null();
}

void fn_readdir(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = find_directory(frame, return_value);
    if (!stream) return;
    kiv_stream_dirent entry;
    // At the end of the folder the false from find_directory stays as the result.
    if (_kiv_stream_readdir(stream, &entry))
        return_value->set_string(vorn_string_init_fast(std::string_view(entry.d_name)));
}

void warn_with_number() {
    // Copied first, since the calls that build the message may change errno.
    int error = errno;
    kiv_warn("%s (errno %d)", std::strerror(error), error);
}

// After a successful change, cached stat paths that don't start with "/" are dropped: "a.txt" now
// names another file, while "/srv/a.txt" still names the same one. A failed change leaves the
// cache alone.
void fn_chdir(vorn_execute_data* frame, vval* return_value) {
    vorn_string* directory;
    return_value->set_false();
    if (!read_args(frame, as_path(directory))) return;
    const char* path = directory->bytes;
    char room[KIV_MAXPATHLEN];
    // The path is passed by address with a buffer, so what is opened afterwards must be named by
    // path, not by the script's string.
    if (!kiv_confine(&path, room)) return;
    if (kiv_change_folder(path) != 0) return warn_with_number();
    // Relative paths lead elsewhere now.
    for (char** known : {&file_stat_cache.stat_path, &file_stat_cache.lstat_path})
        if (*known && **known != '/') _efree(std::exchange(*known, nullptr));
    return_value->set_true();
}

void fn_chroot(vorn_execute_data* frame, vval* return_value) {
    vorn_string* directory;
    return_value->set_false();
    if (!read_args(frame, as_path(directory))) return;
    // A new root changes the meaning of absolute paths as well, so the whole cache goes, not just
    // the relative paths as in chdir().
    kiv_clear_stat_cache(true, nullptr, 0);
    if (kiv_change_root(directory->bytes) != 0) return warn_with_number();
    return_value->set_true();
}

void fn_getcwd(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    char path[KIV_MAXPATHLEN];
    if (getcwd(path, sizeof path)) return_value->set_new_string(vorn_string_init(std::string_view(path)));
    else return_value->set_false();
}

bool is_directory(const char* path) {
    struct stat st;
    return stat(path, &st) == 0 && S_ISDIR(st.st_mode);
}

void fn_glob(vorn_execute_data* frame, vval* return_value) {
    static glob_t found; // the C library's memory: what a fatal error leaves goes with the next call
    vorn_string* pattern;
    int64_t flags = 0;
    if (!read_args(frame, as_path(pattern), OPTIONAL, flags)) return;
    return_value->set_false();
    if (pattern->len >= KIV_MAXPATHLEN)
        return kiv_warn("Pattern exceeds the maximum allowed length of %d characters", KIV_MAXPATHLEN);
    if (flags & ~GLOB_AVAILABLE_FLAGS)
        return kiv_warn("At least one of the passed flags is invalid or not supported on this platform");

    // Frees what a call that ended early left behind. The struct is zeroed after each globfree, so
    // freeing it again at the next call does no harm.
    globfree(&found);
    found = {};
    int result = kiv_glob(pattern->bytes, static_cast<int>(flags), &found);
    // No match isn't an error: it goes on to give an empty array. After other failures the result
    // stays false, and the next call frees what was found.
    if (result != 0 && result != GLOB_NOMATCH) return;
    // With no matches there are no paths to check one by one, so the pattern itself is checked, to
    // tell "nothing there" from "not allowed".
    bool refused = !found.gl_pathc && kiv_check_open_basedir_ex(pattern->bytes, 0) != 0;
    array_init(return_value);
    for (size_t i = 0; i < found.gl_pathc; ++i) {
        const char* path = found.gl_pathv[i];
        char room[KIV_MAXPATHLEN];
        // The C library takes GLOB_ONLYDIR only as a hint, hence the second look at each path. The
        // script gets the name as glob found it, even if path was changed for the checks.
        if (!kiv_confine(&path, room, false)) refused = true;
        else if (!(flags & GLOB_ONLYDIR) || is_directory(path)) add_next_index_string(return_value, found.gl_pathv[i]);
    }
    globfree(&found);
    found = {};
    // False only if nothing is left: with three matches and one refused the script gets two names,
    // with all three refused it gets false.
    if (refused && !return_value->arr->count) {
        vval_release(return_value);
        return_value->set_false();
    }
}

void fn_scandir(vorn_execute_data* frame, vval* return_value) {
    vorn_string* directory;
    int64_t order = SCANDIR_SORT_ASCENDING;
    vorn_resource* given = nullptr;
    if (!read_args(frame, as_path(directory), OPTIONAL, order, given)) return;
    return_value->set_false();
    kiv_stream_context* context = given ? kiv_given_context(given) : nullptr;
    if (!directory->len) return kiv_warn("Directory name cannot be empty");
    vorn_string** names;
    // Any order but 0 and 2 sorts descending, so 7 acts like 1. A null comparison leaves the names
    // unsorted.
    int count = _kiv_stream_scandir(directory->bytes, &names, context,
                                    order == SCANDIR_SORT_ASCENDING ? kiv_stream_dirent_alphasort
                                    : order == SCANDIR_SORT_NONE    ? nullptr
                                                                    : kiv_stream_dirent_alphasortr);
    if (count < 0) {
        int error = errno;
        return kiv_warn("(errno %d): %s", error, std::strerror(error));
    }
    array_init(return_value, static_cast<uint32_t>(count));
    for (int i = 0; i < count; ++i) add_next_index_str(return_value, names[i]);
    // Only the list of pointers is freed here; the strings went into the array.
    _efree(names);
}

// The same functions as in the table at the end. As methods they run with an object, which is how
// find_directory knows to look for its handle.
constexpr vorn_function_entry directory_methods[] = {
    function<"close($handle=)">(fn_closedir),
    function<"rewind($handle=)">(fn_rewinddir),
    function<"read($handle=)">(fn_readdir),
    function_table_end,
};

constexpr vorn_constant_entry constants[] = {
    {"SCANDIR_SORT_ASCENDING", SCANDIR_SORT_ASCENDING},
    {"SCANDIR_SORT_DESCENDING", SCANDIR_SORT_DESCENDING},
    {"SCANDIR_SORT_NONE", SCANDIR_SORT_NONE},
    {"GLOB_BRACE", GLOB_BRACE},
    {"GLOB_MARK", GLOB_MARK},
    {"GLOB_NOSORT", GLOB_NOSORT},
    {"GLOB_NOCHECK", GLOB_NOCHECK},
    {"GLOB_NOESCAPE", GLOB_NOESCAPE},
    {"GLOB_ERR", GLOB_ERR},
    {"GLOB_ONLYDIR", GLOB_ONLYDIR},
    {"GLOB_AVAILABLE_FLAGS", GLOB_AVAILABLE_FLAGS},
    {"DIRECTORY_SEPARATOR", "/"},
    {"PATH_SEPARATOR", ":"},
};

int kiv_dir_module_startup(int, int module_number) {
    directory_class = vorn_declare_class({.name = "Directory", .methods = directory_methods});
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

int kiv_dir_request_startup(int, int) {
    // Plain assignment, not set_default_dir: a pointer left from an earlier request is forgotten
    // without touching what it pointed to.
    kiv_default_dir = nullptr;
    return SUCCESS;
}

} // namespace

extern const kiv_submodule kiv_submodule_dir = {
    .name = "dir", .startup = kiv_dir_module_startup, .request_startup = kiv_dir_request_startup};

extern const vorn_function_entry kiv_functions_dir[] = {
    function<"opendir($path, $context=)">(kiv_do_opendir<false>),
    function<"dir($directory, $context=)">(kiv_do_opendir<true>),
    function<"closedir($handle=)">(fn_closedir),
    function<"rewinddir($handle=)">(fn_rewinddir),
    function<"readdir($handle=)">(fn_readdir),
    function<"chdir($directory)">(fn_chdir),
    function<"chroot($directory)">(fn_chroot),
    function<"getcwd()">(fn_getcwd),
    function<"glob($pattern, $flags=)">(fn_glob),
    function<"scandir($directory, $sorting_order=, $context=)">(fn_scandir),
    function_table_end,
};
