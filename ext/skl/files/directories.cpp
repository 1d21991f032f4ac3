// The classes that walk a directory: DirectoryIterator, FilesystemIterator, RecursiveDirectoryIterator, GlobIterator.
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/skl/container.h"
#include "ext/standard/files/filestat.h"
#include "fs_object.h"
#include "main/kiv.h"
#include "main/streams/glob_stream.h"

namespace {

enum directory_flag : int64_t {
    CURRENT_MODE_MASK = 0xF0,
    CURRENT_AS_FILEINFO = 0,
    CURRENT_AS_SELF = 0x10,
    CURRENT_AS_PATHNAME = 0x20,
    KEY_MODE_MASK = 0xF00,
    KEY_AS_PATHNAME = 0,
    KEY_AS_FILENAME = 0x100,
    FOLLOW_SYMLINKS = 0x200,
    OTHER_MODE_MASK = 0x3000,
    SKIP_DOTS = 0x1000,
    UNIX_PATHS = 0x2000,
    ALL_MODES = CURRENT_MODE_MASK | KEY_MODE_MASK | OTHER_MODE_MASK,
};

// Whether reading passes over "." and "..".
enum class dots { shown, skipped, by_flag };

std::string_view entry_name(skl_fs_object& self) { return skl_fs_view(self.entry); }
bool skl_fs_is_dot(skl_fs_object& self) { return entry_name(self) == "." || entry_name(self) == ".."; }

void skl_fs_dir_read(skl_fs_object& self, dots rule) {
    bool skips = rule == dots::skipped || (rule == dots::by_flag && self.flags & SKIP_DOTS);
    kiv_stream* stream = self.stream();
    do {
        kiv_stream_dirent read;
        bool has_name = stream && _kiv_stream_readdir(stream, &read) && read.d_name[0];
        skl_fs_store(self.entry, has_name ? vorn_string_init_fast(std::string_view(read.d_name)) : nullptr);
    } while (skips && skl_fs_is_dot(self));
    if (self.kind == SKL_FS_DIR) skl_fs_store(self.file_name, nullptr);
}

void advance(skl_fs_object& self, dots rule) {
    ++self.index;
    skl_fs_dir_read(self, rule);
}

void start_over(skl_fs_object& self, dots rule) {
    self.index = 0;
    if (kiv_stream* stream = self.stream()) _kiv_stream_seek(stream, 0, SEEK_SET);
    skl_fs_dir_read(self, rule);
}

void key_by_mode(skl_fs_object& self, vval* key) {
    bool is_name = (self.flags & KEY_MODE_MASK) == KEY_AS_FILENAME;
    vval text = skl_fs_text(is_name ? self.entry : skl_fs_refresh_file_name(self));
    vval_move(key, &text);
}

void give_object(skl_fs_object& self, vval* value) {
    value->set_object(&self.std);
    vval_hold(value);
}

void current_by_mode(skl_fs_object& self, vval* value) {
    switch (self.flags & CURRENT_MODE_MASK) {
    case CURRENT_AS_PATHNAME: return value->set_string(vorn_string_copy(skl_fs_refresh_file_name(self)));
    case CURRENT_AS_FILEINFO: return skl_fs_create_info(self, nullptr, value);
    default: return give_object(self, value);
    }
}

// These serve foreach over DirectoryIterator and FilesystemIterator themselves. Subclasses are walked by their methods.
struct directory_cursor : vorn_native_cursor<skl_fs_object> {
    bool valid() { return record().entry; }
    vval* current() { return &it.data; }
    void key(vval* key) { key->set_long(record().index); }
    void next() { advance(record(), dots::shown); }
    void rewind() { start_over(record(), dots::shown); }
};

struct tree_cursor : vorn_native_cursor<skl_fs_object> {
    bool valid() { return record().entry; }
    vval* current() {
        if (value.is_undef()) {
            vval made_now; // a constructor that runs meanwhile may use this cursor
            current_by_mode(record(), &made_now);
            vval_replace(&value, &made_now);
        }
        return executor_globals.exception ? nullptr : &value;
    }
    void key(vval* key) { key_by_mode(record(), key); }
    void next() {
        advance(record(), dots::skipped);
        vorn_user_it_invalidate_current(&it);
    }
    void rewind() {
        start_over(record(), dots::skipped);
        vorn_user_it_invalidate_current(&it);
    }
};

enum constructor_flag : int64_t { TAKES_FLAGS = 1, OPENS_GLOB = 2 }; // beside the directory flags that it forces

void skl_fs_dir_construct(vorn_execute_data* frame, int64_t how) {
    skl_fs_object& self = *vorn_unchecked_this<skl_fs_object>(frame);
    vorn_string* path;
    int64_t flags = how & TAKES_FLAGS ? CURRENT_AS_FILEINFO : CURRENT_AS_SELF;
    bool has_path = vorn_with_warnings_thrown(skl_ce_UnexpectedValueException, [&] {
        return how & TAKES_FLAGS ? read_args(frame, as_path(path), OPTIONAL, flags) : read_args(frame, as_path(path));
    });
    if (!has_path) return;
    if (!path->len) {
        vorn_throw_exception(skl_ce_RuntimeException, "Directory name must not be empty.", 0);
        return;
    }
    if (self.path) return kiv_warn("Directory object is already initialized");

    self.flags = flags | (how & OTHER_MODE_MASK);
    std::string_view prefix = how & OPENS_GLOB && !vorn_view(path).starts_with("glob://") ? "glob://" : "";
    vorn_string* location = vorn_string_concat(prefix, vorn_view(path));
    vorn_with_warnings_thrown(skl_ce_UnexpectedValueException, [&] { skl_fs_dir_open(self, location); });
    vorn_string_release(location);
}
template <int64_t How> void fn_construct(vorn_execute_data* frame, vval*) { skl_fs_dir_construct(frame, How); }

void fn_get_filename(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_string(skl_fs_text(self->entry).str);
}

void fn_get_extension(vorn_execute_data* frame, vval* return_value) {
    skl_fs_get_extension(frame, return_value, entry_name);
}

void fn_get_basename(vorn_execute_data* frame, vval* return_value) {
    skl_fs_get_basename(frame, return_value, entry_name);
}

void fn_is_dot(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(skl_fs_is_dot(*self));
}

template <dots Rule> void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) start_over(*self, Rule);
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(self->entry);
}

void fn_index(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (self->stream()) return_value->set_long(self->index);
    else return_value->set_false();
}

template <void (*Give)(skl_fs_object&, vval*)> void fn_give(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) Give(*self, return_value);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) skl_fs_dir_advance(*self);
}

// Moves by the object's methods, so that a subclass's own take part.
void fn_seek(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    int64_t position;
    if (!read_args(frame, this_record(self), position)) return;
    auto call = [self](std::string_view name) {
        return skl_take_truth(skl_call_method(vorn_object_value(&self->std), name));
    };
    if (self->index > position) call("rewind");
    while (self->index < position && !executor_globals.exception) {
        if (call("valid")) call("next");
        else if (!executor_globals.exception)
            vorn_throw_exception_ex(skl_ce_OutOfBoundsException, 0, "Seek position %ld is out of range", position);
    }
}

void fn_get_flags(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->flags & ALL_MODES);
}

void fn_set_flags(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    int64_t flags;
    if (read_args(frame, this_record(self), flags)) self->flags = (self->flags & ~ALL_MODES) | (flags & ALL_MODES);
}

void fn_has_children(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    bool allow_links = false;
    if (!read_args(frame, this_record(self), OPTIONAL, allow_links)) return;
    if (!self->entry || skl_fs_is_dot(*self)) return return_value->set_false();
    if (!allow_links && !(self->flags & FOLLOW_SYMLINKS)) {
        skl_fs_stat(*self, KIV_STAT_IS_LINK, return_value);
        if (return_value->is_true()) return return_value->set_false();
    }
    skl_fs_stat(*self, KIV_STAT_IS_DIR, return_value);
}

vorn_string* sub_pathname(skl_fs_object& self) { return skl_fs_join(skl_fs_view(self.sub_path), entry_name(self)); }

void fn_get_children(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    vval arguments[] = {skl_fs_text(skl_fs_refresh_file_name(*self)), vorn_long_value(self->flags)};
    if (skl_new_with_arguments(return_value, self->std.ce, arguments)) {
        skl_fs_object& child = *vorn_native<skl_fs_object>(return_value->obj);
        skl_fs_store(child.sub_path, sub_pathname(*self));
        child.info_class = self->info_class;
        child.file_class = self->file_class;
        child.ext_data = self->ext_data;
    }
    vval_release(&arguments[0]);
}

void fn_get_sub_path(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_string(skl_fs_text(self->sub_path).str);
}

void fn_get_sub_pathname(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_string(sub_pathname(*self));
}

void fn_count(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    kiv_stream* stream = self->stream();
    if (stream && stream->ops == &kiv_glob_stream_ops)
        return_value->set_long(_kiv_glob_stream_get_count(stream, nullptr));
    else kiv_error_docref0(nullptr, E_ERROR, "GlobIterator lost glob state");
}

constexpr vorn_function_entry directory_methods[] = {
    function<"__construct($path)">(fn_construct<0>),
    function<"getFilename()">(fn_get_filename),
    function<"getExtension()">(fn_get_extension),
    function<"getBasename($suffix=)">(fn_get_basename),
    function<"isDot()">(fn_is_dot),
    function<"rewind()">(fn_rewind<dots::shown>),
    function<"valid()">(fn_valid),
    function<"key()">(fn_index),
    function<"current()">(fn_give<give_object>),
    function<"next()">(fn_next),
    function<"seek($position)">(fn_seek),
    function<"__toString()">(fn_get_filename),
    function_table_end,
};

constexpr vorn_function_entry filesystem_methods[] = {
    function<"__construct($path, $flags=)">(fn_construct<TAKES_FLAGS | int64_t{SKIP_DOTS}>),
    function<"rewind()">(fn_rewind<dots::by_flag>),
    function<"next()">(fn_next),
    function<"key()">(fn_give<key_by_mode>),
    function<"current()">(fn_give<current_by_mode>),
    function<"getFlags()">(fn_get_flags),
    function<"setFlags($flags)">(fn_set_flags),
    function_table_end,
};

constexpr vorn_function_entry recursive_methods[] = {
    function<"__construct($path, $flags=)">(fn_construct<TAKES_FLAGS>),
    function<"hasChildren($allow_links=)">(fn_has_children),
    function<"getChildren()">(fn_get_children),
    function<"getSubPath()">(fn_get_sub_path),
    function<"getSubPathname()">(fn_get_sub_pathname),
    function_table_end,
};

constexpr vorn_function_entry glob_methods[] = {
    function<"__construct($path, $flags=)">(fn_construct<TAKES_FLAGS | OPENS_GLOB>),
    function<"count()">(fn_count),
    function_table_end,
};

constexpr vorn_constant_entry filesystem_constants[] = {
    {"CURRENT_MODE_MASK", CURRENT_MODE_MASK},
    {"CURRENT_AS_PATHNAME", CURRENT_AS_PATHNAME},
    {"CURRENT_AS_FILEINFO", CURRENT_AS_FILEINFO},
    {"CURRENT_AS_SELF", CURRENT_AS_SELF},
    {"KEY_MODE_MASK", KEY_MODE_MASK},
    {"KEY_AS_PATHNAME", KEY_AS_PATHNAME},
    {"FOLLOW_SYMLINKS", FOLLOW_SYMLINKS},
    {"KEY_AS_FILENAME", KEY_AS_FILENAME},
    {"NEW_CURRENT_AND_KEY", KEY_AS_FILENAME | CURRENT_AS_FILEINFO},
    {"OTHER_MODE_MASK", OTHER_MODE_MASK},
    {"SKIP_DOTS", SKIP_DOTS},
    {"UNIX_PATHS", UNIX_PATHS},
};

} // namespace

void skl_fs_dir_open(skl_fs_object& self, vorn_string* path) {
    self.kind = SKL_FS_DIR;
    skl_fs_store(self.path, vorn_string_init_fast(skl_fs_without_end_slash(vorn_view(path))));
    self.take_stream(_kiv_stream_opendir(path->bytes, STREAM_REPORT_ERRORS, file_globals.default_context));
    self.index = 0;
    if (executor_globals.exception) return;
    if (self.resource) skl_fs_dir_read(self, dots::by_flag);
    else vorn_throw_exception_ex(skl_ce_UnexpectedValueException, 0, "Failed to open directory \"%s\"", path->bytes);
}

void skl_fs_dir_advance(skl_fs_object& self) { advance(self, dots::by_flag); }

void skl_fs_declare_directories() {
    skl_ce_DirectoryIterator = vorn_declare_class({
        .name = "DirectoryIterator",
        .methods = directory_methods,
        .parent = skl_ce_SklFileInfo,
        .interfaces = {vorn_ce_iterator, skl_ce_SeekableIterator},
        .get_iterator = skl_iterate_with<directory_cursor>,
    });
    skl_ce_FilesystemIterator = vorn_declare_class({
        .name = "FilesystemIterator",
        .methods = filesystem_methods,
        .parent = skl_ce_DirectoryIterator,
        .constants = filesystem_constants,
        .get_iterator = skl_iterate_with<tree_cursor>,
    });
    skl_ce_RecursiveDirectoryIterator = vorn_declare_class({
        .name = "RecursiveDirectoryIterator",
        .methods = recursive_methods,
        .parent = skl_ce_FilesystemIterator,
        .interfaces = {skl_ce_RecursiveIterator},
    });
    skl_ce_GlobIterator = skl_fs_declare_guarded_class({
        .name = "GlobIterator",
        .methods = glob_methods,
        .parent = skl_ce_FilesystemIterator,
        .interfaces = {vorn_ce_countable},
    });
}
