// SklFileInfo: a path, its parts and its status.
#include <unistd.h>

#include <cerrno>

#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "ext/standard/files/filestat.h"
#include "ext/standard/strings/path.h"
#include "fs_object.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"

namespace {

// Stores the name only once the arguments have been read, so a call that throws leaves the record
// without a new name.
void fn_construct(vorn_execute_data* frame, vval*) {
    std::string_view name;
    if (read_args_or_throw(frame, as_path(name)))
        skl_fs_set_file_name(*vorn_unchecked_this<skl_fs_object>(frame), name);
}

// Part is a template argument, so getPath and getFilename each get a function of the plain
// signature that the method table needs, with one body between them.
template <std::string_view (*Part)(skl_fs_object&)> void fn_get_part(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_string(vorn_string_init_fast(Part(*self)));
}

// Hands over the function that finds the name, so the shared code below needn't know which kind of
// record it works on.
void fn_get_extension(vorn_execute_data* frame, vval* return_value) {
    skl_fs_get_extension(frame, return_value, skl_fs_name_part);
}

void fn_get_basename(vorn_execute_data* frame, vval* return_value) {
    skl_fs_get_basename(frame, return_value, skl_fs_name_part);
}

// Gives false when the record has no pathname. The table also uses it for __toString, so a change
// here alters string conversion too.
void fn_get_pathname(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (vorn_string* name = skl_fs_pathname(*self)) return_value->set_string(vorn_string_copy(name));
    else return_value->set_false();
}

// Arguments are read before the scope that turns warnings into RuntimeException, so that only what
// skl_fs_stat reports is converted.
void get_status(vorn_execute_data* frame, vval* return_value, kiv_stat_query query) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self)))
        vorn_with_warnings_thrown(skl_ce_RuntimeException, [&] { skl_fs_stat(*self, query, return_value); });
}
// Binds one query at compile time, as a table entry has no place for an extra argument; the work
// stays in get_status.
template <kiv_stat_query Query> void fn_status(vorn_execute_data* frame, vval* return_value) {
    get_status(frame, return_value, Query);
}

void fn_get_link_target(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    // Set first, so the paths below that throw, or that kiv_confine_link turns down, end with
    // false without saying so again.
    return_value->set_false();
    // Held until the release at the end of the function, so an early return added in between would
    // leak it.
    vorn_string* name = vorn_string_copy(skl_fs_refresh_file_name(*self));
    char expanded[VCWD_PATH_MAX], target[VCWD_PATH_MAX], room[KIV_MAXPATHLEN];
    // A name that starts with a slash is used as it is. Any other is expanded into the local
    // buffer, and a null result means that this failed.
    const char* link =
        name->bytes[0] == '/' ? name->bytes : expand_filepath_with_mode(name->bytes, expanded, nullptr, 0, VCWD_EXPAND);
    if (!link) {
        vorn_with_warnings_thrown(skl_ce_RuntimeException, [] { kiv_warn("No such file or directory"); });
    } else if (kiv_confine_link(&link, room)) {
        // readlink writes no terminating zero and gives the number of bytes instead, so the string
        // is built from that length: a link to data.txt gives 8. It must read `link`, not the
        // name, because kiv_confine_link was given the address of `link` and may have changed it.
        if (ssize_t length = readlink(link, target, sizeof target - 1); length >= 0)
            return_value->set_string(vorn_string_init_fast(target, static_cast<size_t>(length)));
        else
            vorn_throw_exception_ex(skl_ce_RuntimeException, 0, "Unable to read link %s, error: %s", name->bytes,
                                    std::strerror(errno));
    }
    vorn_string_release(name);
}

void fn_get_real_path(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    // The path recorded when the file was opened goes before the name that the object was given.
    const vorn_string* name = self->opened_path ? self->opened_path : skl_fs_pathname(*self);
    char resolved[VCWD_PATH_MAX];
    // The order matters: a missing name never reaches vare_realpath, and open_basedir is checked
    // against the resolved path, so a link is judged by where it leads and not by where it lies.
    if (name && vare_realpath(name->bytes, resolved) && kiv_check_open_basedir(resolved) == 0)
        return_value->set_new_string(vorn_string_init(std::string_view(resolved)));
    else return_value->set_false();
}

// The optional argument, which names a class derived from the base; the base without it. Null after an exception.
vorn_class_entry* read_class(vorn_execute_data* frame, vorn_class_entry* base) {
    // `ce` starts as the base, which therefore stands when the argument is left out. A warning
    // raised while reading it becomes an UnexpectedValueException.
    return vorn_with_warnings_thrown(skl_ce_UnexpectedValueException, [&] {
        vorn_class_entry* ce = base;
        return read_args(frame, OPTIONAL, subclass_of(ce, base)) ? ce : nullptr;
    });
}

// The class set by setInfoClass is both the default and the bound: a class named in the call must
// derive from it, not merely from SklFileInfo.
void fn_get_file_info(vorn_execute_data* frame, vval* return_value) {
    auto* self = vorn_this<skl_fs_object>(frame);
    if (vorn_class_entry* ce = self ? read_class(frame, self->info_class) : nullptr)
        skl_fs_create_info(*self, ce, return_value);
}

void fn_get_path_info(vorn_execute_data* frame, vval* return_value) {
    auto* self = vorn_this<skl_fs_object>(frame);
    vorn_class_entry* ce = self ? read_class(frame, self->info_class) : nullptr;
    const vorn_string* name = ce ? skl_fs_pathname(*self) : nullptr;
    // An empty name has no parent directory, so the method returns without setting a result, as it
    // does after an exception.
    if (!name || !name->len) return;
    // Makes a string of its own, because the next line shortens it in place and the record's
    // pathname must keep its length. For /var/log/app.txt the length goes from 16 to 8, which
    // leaves /var/log.
    vorn_string* directory = vorn_string_init(vorn_view(name));
    directory->len = kiv_dirname(directory->bytes, directory->len);
    vorn_with_warnings_thrown(skl_ce_RuntimeException, [&] { skl_fs_create_info_for(directory, ce, return_value); });
    vorn_string_release(directory);
}

// Reads no arguments itself; the frame is passed on so that skl_fs_create_file can take them from
// it.
void fn_open_file(vorn_execute_data* frame, vval* return_value) {
    if (auto* self = vorn_this<skl_fs_object>(frame)) skl_fs_create_file(*self, frame, return_value);
}

// The base is SklFileObject and not the class now set, so a call without an argument goes back to
// the default. If reading fails, the old class stays.
void fn_set_file_class(vorn_execute_data* frame, vval*) {
    auto* self = vorn_this<skl_fs_object>(frame);
    if (vorn_class_entry* ce = self ? read_class(frame, skl_ce_SklFileObject) : nullptr) self->file_class = ce;
}

// Works like fn_set_file_class with SklFileInfo as the base. What it stores then limits the
// classes that getFileInfo and getPathInfo accept.
void fn_set_info_class(vorn_execute_data* frame, vval*) {
    auto* self = vorn_this<skl_fs_object>(frame);
    if (vorn_class_entry* ce = self ? read_class(frame, skl_ce_SklFileInfo) : nullptr) self->info_class = ce;
}

// Marked final in the table, so that a script's subclass can't replace it.
void fn_bad_state(vorn_execute_data*, vval*) { skl_fs_object::complain_unbuilt(); }

// The text of each entry lists the parameters, with = after an optional one, and has to agree with
// what the function reads. SklFileObject has this class as its parent and so inherits the entries
// that it doesn't declare again.
constexpr vorn_function_entry methods[] = {
    function<"__construct($file_name)">(fn_construct),
    function<"getPath()">(fn_get_part<skl_fs_path>),
    function<"getFilename()">(fn_get_part<skl_fs_name_part>),
    function<"getExtension()">(fn_get_extension),
    function<"getBasename($suffix=)">(fn_get_basename),
    function<"getPathname()">(fn_get_pathname),
    function<"getPerms()">(fn_status<KIV_STAT_PERMS>),
    function<"getInode()">(fn_status<KIV_STAT_INODE>),
    function<"getSize()">(fn_status<KIV_STAT_SIZE>),
    function<"getOwner()">(fn_status<KIV_STAT_OWNER>),
    function<"getGroup()">(fn_status<KIV_STAT_GROUP>),
    function<"getATime()">(fn_status<KIV_STAT_ATIME>),
    function<"getMTime()">(fn_status<KIV_STAT_MTIME>),
    function<"getCTime()">(fn_status<KIV_STAT_CTIME>),
    function<"getType()">(fn_status<KIV_STAT_TYPE>),
    function<"isWritable()">(fn_status<KIV_STAT_IS_WRITABLE>),
    function<"isReadable()">(fn_status<KIV_STAT_IS_READABLE>),
    function<"isExecutable()">(fn_status<KIV_STAT_IS_EXECUTABLE>),
    function<"isFile()">(fn_status<KIV_STAT_IS_FILE>),
    function<"isDir()">(fn_status<KIV_STAT_IS_DIR>),
    function<"isLink()">(fn_status<KIV_STAT_IS_LINK>),
    function<"getLinkTarget()">(fn_get_link_target),
    function<"getRealPath()">(fn_get_real_path),
    function<"getFileInfo($class_name=)">(fn_get_file_info),
    function<"getPathInfo($class_name=)">(fn_get_path_info),
    function<"openFile($open_mode=, $use_include_path=, $context=)">(fn_open_file),
    function<"setFileClass($class_name=)">(fn_set_file_class),
    function<"setInfoClass($class_name=)">(fn_set_info_class),
    function<"_bad_state_ex">(fn_bad_state, VORN_FN_FINAL),
    function<"__toString()">(fn_get_pathname),
    function_table_end,
};

} // namespace

void skl_fs_get_extension(vorn_execute_data* frame, vval* result, std::string_view (*name_of)(skl_fs_object&)) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    std::string_view name = name_of(*self);
    // Cuts the directories off first, so that a dot in one of them isn't taken for the start of an
    // extension: conf.d/hosts has none.
    vorn_string* base = kiv_basename(name.data(), name.size(), nullptr, 0);
    // The last dot counts, so archive.tar.gz gives gz. A name that ends with a dot gives an empty
    // extension, as does one without a dot.
    size_t dot = vorn_view(base).rfind('.');
    result->set_string(vorn_string_init_fast(dot == name.npos ? "" : vorn_view(base).substr(dot + 1)));
    // Released only now, as the view passed to the result's string points into it.
    vorn_string_release(base);
}

// A suffix that wasn't given stays an empty view, so nothing is cut from the end of the name.
void skl_fs_get_basename(vorn_execute_data* frame, vval* result, std::string_view (*name_of)(skl_fs_object&)) {
    skl_fs_object* self;
    std::string_view suffix;
    if (!read_args(frame, this_record(self), OPTIONAL, suffix)) return;
    std::string_view name = name_of(*self);
    result->set_string(kiv_basename(name.data(), name.size(), suffix.data(), suffix.size()));
}

// Has to run before skl_fs_declare_files, which takes the class pointer set here as the parent of
// SklFileObject.
void skl_fs_declare_file_info() {
    skl_ce_SklFileInfo = skl_fs_declare_class({.name = "SklFileInfo", .methods = methods, .serializable = false});
}
