// The record that the file-system classes share: a path, and perhaps an open directory or file.
#pragma once

#include "Vorn/objects/vorn_native_class.h"
#include "ext/skl/kiv_skl.h"
#include "main/streams/kiv_streams.h"

extern vorn_object_handlers skl_fs_object_handlers;
extern vorn_object_handlers skl_fs_object_guard_handlers; // no clones, and no method runs before a stream was opened

enum skl_fs_kind : int32_t { SKL_FS_INFO = 0, SKL_FS_DIR = 1, SKL_FS_FILE = 2 };

struct skl_fs_object;

// What a module that extends the record wants done with its own data. Either may be null.
struct skl_fs_ext_handlers {
    void (*release)(skl_fs_object* object);
    void (*clone)(const skl_fs_object* source, skl_fs_object* clone);
};

struct skl_csv_control {
    char delimiter = ',';
    char enclosure = '"';
    char escape = '\\';
};

// Every string may be null. Each operation on a stream or a path may run a script's wrapper, which can construct the
// object anew: whoever uses one of the strings across such a call holds it.
struct skl_fs_object {
    void* ext_data;
    const skl_fs_ext_handlers* ext_handlers;
    vorn_string* path;        // the directory's part
    vorn_string* opened_path; // of a file, as found along the include path
    vorn_string* file_name;   // the whole path; of a directory's entry it is made when needed
    skl_fs_kind kind;
    int64_t flags;
    vorn_class_entry* file_class = skl_ce_SklFileObject;
    vorn_class_entry* info_class = skl_ce_SklFileInfo;
    vorn_resource* resource; // the stream's; the request's end may close it before the object goes

    // Of a directory.
    vorn_string* entry;    // null at the end
    vorn_string* sub_path; // from the top of a recursive walk
    int64_t index;         // advances since the last rewind

    // Of a file. The current record is a line, a value, or both when the line was read as CSV.
    vorn_string* open_mode;
    vorn_string* current_line;
    vval current_value;
    size_t max_line_len; // 0: no limit
    int64_t current_line_num;
    vorn_override get_current_line;
    skl_csv_control csv;
    bool is_unread;     // seek has read the current record, and nobody has taken it or read on
    bool is_promised;   // valid said yes only because of that record, so reading on gives an empty line before it fails
    bool is_behind_end; // seek went there; the current record is the last one, if any

    void release();
    void copy_from(const skl_fs_object& source);
    void list_cells(vorn_cell_list& cells) { cells.add(current_value); }
    void debug_info(vorn_debug_view& view);
    bool is_built() const { return std.handlers != &skl_fs_object_guard_handlers || resource || opened_path; }
    static void complain_unbuilt();

    // Null unless it is open. It stays open until the running method returns, even if a script's wrapper constructs
    // the object anew.
    kiv_stream* stream() const;
    void take_stream(kiv_stream* stream); // closes the one before; null: none follows

    vorn_object std;
};

// Stores a string, whose holder moves in, and releases the one before.
inline void skl_fs_store(vorn_string*& field, vorn_string* text) {
    vorn_string_release_maybe(std::exchange(field, text));
}
inline vorn_string* skl_fs_copy(vorn_string* text) { return text ? vorn_string_copy(text) : nullptr; }
inline std::string_view skl_fs_view(const vorn_string* text) { return text ? vorn_view(text) : ""; }
inline vval skl_fs_text(vorn_string* text) { return vorn_string_value(text ? skl_fs_copy(text) : vorn_empty_string); }

// These return a part of the path: all but one slash at its end, unless that is all there is; and what stands before
// the last slash, which is nothing if there is none.
std::string_view skl_fs_without_end_slash(std::string_view path);
std::string_view skl_fs_directory_part(std::string_view path);

// Returns "path/name", or the name alone if the path is empty. The string is the caller's.
vorn_string* skl_fs_join(std::string_view path, std::string_view name);

// The results of these stay the record's.
extern "C" const char* skl_filesystem_object_get_path(skl_fs_object* object, size_t* length);
std::string_view skl_fs_path(skl_fs_object& self);
vorn_string* skl_fs_refresh_file_name(skl_fs_object& self); // a fatal error when the object has no name
vorn_string* skl_fs_pathname(skl_fs_object& self);          // null without a name, and at a directory's end
std::string_view skl_fs_name_part(skl_fs_object& self);

// Stores a copy of the name, without slashes at its end, and its folder as the object's path.
void skl_fs_set_file_name(skl_fs_object& self, std::string_view name);

// Answers a kiv_stat_query about the object's file as kiv_stat does. An object without a name is a fatal error.
void skl_fs_stat(skl_fs_object& self, int query, vval* result);

// Makes an object for the source's path: of its info class or the given one, or of its file class, opened with the
// arguments of the running method. After a failure the result is null.
void skl_fs_create_info(skl_fs_object& source, vorn_class_entry* ce, vval* result);
void skl_fs_create_file(skl_fs_object& source, vorn_execute_data* frame, vval* result);
// The same for another path, with the constructor's rules for dividing it.
void skl_fs_create_info_for(vorn_string* name, vorn_class_entry* ce, vval* result);

// These fail with an exception pending.
void skl_fs_dir_open(skl_fs_object& self, vorn_string* path);
bool skl_fs_file_open(skl_fs_object& self, vorn_string* name, std::string_view mode, bool use_include_path,
                      vorn_resource* context);

// Moves a directory object to its next entry, past "." and ".." if its flags say so.
void skl_fs_dir_advance(skl_fs_object& self);

// Releases the line and the value that a file object has read last.
void skl_fs_file_free_line(skl_fs_object& self);

// Whether a walk over the object comes to an end only if `current` is called for each element.
bool skl_fs_file_needs_reader(vorn_object* object);

// Methods that work on the name part of a path or on a directory's entry.
void skl_fs_get_extension(vorn_execute_data* frame, vval* result, std::string_view (*name_of)(skl_fs_object&));
void skl_fs_get_basename(vorn_execute_data* frame, vval* result, std::string_view (*name_of)(skl_fs_object&));

// These register a class whose objects have this record, and return it; the class table owns it. Objects of a guarded
// class cannot be cloned, and are checked before each call of a method.
vorn_class_entry* skl_fs_declare_class(const vorn_class_description& description);
vorn_class_entry* skl_fs_declare_guarded_class(const vorn_class_description& description);

// The module calls these as it starts, one for each family of classes.
void skl_fs_declare_file_info();
void skl_fs_declare_directories();
void skl_fs_declare_files();
