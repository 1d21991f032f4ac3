#include "fs_object.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/skl/skl_module.h"
#include "ext/standard/files/filestat.h"
#include "main/kiv.h"
#include "main/streams/glob_stream.h"

vorn_object_handlers skl_fs_object_handlers;
vorn_object_handlers skl_fs_object_guard_handlers;

namespace {

kiv_stream* glob_stream_of(const skl_fs_object& self) {
    kiv_stream* stream = self.stream();
    return stream && stream->ops == &kiv_glob_stream_ops ? stream : nullptr;
}

void skl_fs_object_destroy(vorn_object* object) {
    vorn_objects_destroy_object(object);
    vorn_native<skl_fs_object>(object)->take_stream(nullptr);
}

int skl_fs_object_cast(vval* object, vval* result, int type) {
    if (type == VVAL_STRING || type == VVAL_BOOL) return vorn_std_cast_object_tostring(object, result, type);
    result->set_null();
    return FAILURE;
}

// An instruction that has found a method once doesn't ask again, so the native methods check for themselves as well.
vorn_function* skl_fs_object_get_method_guarded(vorn_object** object, vorn_string* name, const vval* key) {
    return vorn_built<skl_fs_object>(*object) ? vorn_std_get_method(object, name, key) : nullptr;
}

template <vorn_object_handlers& Handlers> vorn_class_entry* declare_with(const vorn_class_description& description) {
    vorn_class_entry* ce = vorn_native_class<skl_fs_object, Handlers>::declare(description);
    Handlers.destroy_object = skl_fs_object_destroy;
    Handlers.cast_object = skl_fs_object_cast;
    return ce;
}

bool has_constructor_of(const vorn_class_entry* ce, const vorn_class_entry* native) {
    return ce->constructor && ce->constructor->common.scope == native;
}

// An object whose record the caller fills; null when there can be none, or the class has been disabled.
skl_fs_object* new_object(vorn_class_entry* ce, vval* result) {
    result->set_null();
    if (skl_instantiate(ce, result) != SUCCESS) return nullptr;
    const vorn_object_handlers* handlers = result->obj->handlers;
    bool has_record = handlers == &skl_fs_object_handlers || handlers == &skl_fs_object_guard_handlers;
    return has_record ? vorn_native<skl_fs_object>(result->obj) : nullptr;
}

// Runs the body with the source's file name and path, under the error mode of typed creation.
template <class Body> void with_names_of(skl_fs_object& source, vval* result, Body body) {
    result->set_null();
    if (source.kind == SKL_FS_DIR && !source.entry) {
        vorn_throw_exception(skl_ce_RuntimeException, "Could not open file", 0);
        return;
    }
    vorn_string* name = vorn_string_copy(skl_fs_refresh_file_name(source));
    vorn_string* path = glob_stream_of(source) ? vorn_string_init(skl_fs_path(source)) : skl_fs_copy(source.path);
    vorn_with_warnings_thrown(skl_ce_RuntimeException, [&] { body(name, path); });
    vorn_string_release(name);
    vorn_string_release_maybe(path);
}

} // namespace

void skl_fs_object::release() {
    if (ext_handlers && ext_handlers->release) ext_handlers->release(this);
    take_stream(nullptr); // the destructor has not run if the constructor threw
    for (vorn_string** text : {&path, &opened_path, &file_name, &entry, &sub_path, &open_mode})
        skl_fs_store(*text, nullptr);
    skl_fs_file_free_line(*this);
}

// The clone of a directory opens it again and reads on to the same place.
void skl_fs_object::copy_from(const skl_fs_object& source) {
    flags = source.flags;
    file_class = source.file_class;
    info_class = source.info_class;
    ext_data = source.ext_data;
    ext_handlers = source.ext_handlers;
    if (source.kind == SKL_FS_DIR) {
        int64_t place = source.index;
        sub_path = skl_fs_copy(source.sub_path);
        vorn_string* directory = vorn_string_copy(source.path);
        skl_fs_dir_open(*this, directory);
        vorn_string_release(directory);
        while (index < place && entry) skl_fs_dir_advance(*this);
        index = place;
    } else {
        path = skl_fs_copy(source.path);
        file_name = skl_fs_copy(source.file_name);
    }
    if (ext_handlers && ext_handlers->clone) ext_handlers->clone(&source, this);
}

void skl_fs_object::debug_info(vorn_debug_view& view) {
    view.add_private(skl_ce_SklFileInfo, "pathName", skl_fs_text(skl_fs_pathname(*this)));
    if (file_name) view.add_private(skl_ce_SklFileInfo, "fileName", vorn_text_value(skl_fs_name_part(*this)));
    if (kind == SKL_FS_DIR) {
        view.add_private(skl_ce_DirectoryIterator, "glob",
                         glob_stream_of(*this) ? skl_fs_text(path) : vorn_bool_value(false));
        view.add_private(skl_ce_RecursiveDirectoryIterator, "subPathName", skl_fs_text(sub_path));
    } else if (kind == SKL_FS_FILE) {
        view.add_private(skl_ce_SklFileObject, "openMode", skl_fs_text(open_mode));
        view.add_private(skl_ce_SklFileObject, "delimiter", vorn_text_value({&csv.delimiter, 1}));
        view.add_private(skl_ce_SklFileObject, "enclosure", vorn_text_value({&csv.enclosure, 1}));
    }
}

void skl_fs_object::complain_unbuilt() {
    vorn_throw_exception(skl_ce_LogicException,
                         "The parent constructor was not called: the object is in an invalid state ", 0);
}

kiv_stream* skl_fs_object::stream() const { return kiv_given_stream(resource, nullptr); }

// The record has a count of the resource beside the opener's, which closing gives up.
void skl_fs_object::take_stream(kiv_stream* stream) {
    if (stream) ++stream->res->gc.refcount;
    vorn_resource* old = std::exchange(resource, stream ? stream->res : nullptr);
    if (kiv_stream* open = kiv_given_stream(old, nullptr))
        _kiv_stream_free(open, open->is_persistent ? STREAM_FREE_CLOSE_PERSISTENT : STREAM_FREE_CLOSE);
    if (old) vorn_list_delete(old);
}

std::string_view skl_fs_without_end_slash(std::string_view path) {
    return path.substr(0, path.size() - (path.size() > 1 && path.ends_with('/')));
}

std::string_view skl_fs_directory_part(std::string_view path) {
    size_t slash = path.rfind('/');
    return path.substr(0, slash == path.npos ? 0 : slash);
}

vorn_string* skl_fs_join(std::string_view path, std::string_view name) {
    return vorn_string_concat(path, path.empty() ? "" : "/", name);
}

const char* skl_filesystem_object_get_path(skl_fs_object* object, size_t* length) {
    if (kiv_stream* stream = glob_stream_of(*object)) return _kiv_glob_stream_get_path(stream, false, length);
    if (length) *length = object->path ? object->path->len : 0;
    return object->path ? object->path->bytes : nullptr;
}

std::string_view skl_fs_path(skl_fs_object& self) {
    size_t length;
    const char* path = skl_filesystem_object_get_path(&self, &length);
    return {path ? path : "", length};
}

vorn_string* skl_fs_refresh_file_name(skl_fs_object& self) {
    if (self.file_name) return self.file_name;
    if (self.kind != SKL_FS_DIR) {
        kiv_error_docref0(nullptr, E_ERROR, "Object not initialized");
        vorn_bailout();
    }
    return self.file_name = skl_fs_join(skl_fs_path(self), skl_fs_view(self.entry));
}

vorn_string* skl_fs_pathname(skl_fs_object& self) {
    if (self.kind != SKL_FS_DIR) return self.file_name;
    return self.entry ? skl_fs_refresh_file_name(self) : nullptr;
}

std::string_view skl_fs_name_part(skl_fs_object& self) {
    std::string_view name = skl_fs_view(self.file_name);
    size_t length = skl_fs_path(self).size();
    return length && length < name.size() ? name.substr(length + 1) : name;
}

void skl_fs_set_file_name(skl_fs_object& self, std::string_view name) {
    while (name.size() > 1 && name.ends_with('/')) name.remove_suffix(1);
    skl_fs_store(self.file_name, vorn_string_init_fast(name));
    skl_fs_store(self.path, vorn_string_init_fast(skl_fs_directory_part(name)));
}

void skl_fs_stat(skl_fs_object& self, int query, vval* result) {
    vorn_string* name = vorn_string_copy(skl_fs_refresh_file_name(self));
    kiv_stat(name->bytes, name->len, query, result);
    vorn_string_release(name);
}

void skl_fs_create_info(skl_fs_object& source, vorn_class_entry* ce, vval* result) {
    if (!ce) ce = source.info_class;
    with_names_of(source, result, [&](vorn_string* name, vorn_string* path) {
        if (!has_constructor_of(ce, skl_ce_SklFileInfo)) {
            skl_fs_create_info_for(name, ce, result);
        } else if (skl_fs_object* info = new_object(ce, result)) {
            info->file_name = vorn_string_copy(name);
            info->path = skl_fs_copy(path);
        }
    });
}

void skl_fs_create_info_for(vorn_string* name, vorn_class_entry* ce, vval* result) {
    vval argument = vorn_string_value(name);
    if (!has_constructor_of(ce, skl_ce_SklFileInfo)) skl_new_with_arguments(result, ce, {&argument, 1});
    else if (skl_fs_object* info = new_object(ce, result)) skl_fs_set_file_name(*info, vorn_view(name));
}

void skl_fs_create_file(skl_fs_object& source, vorn_execute_data* frame, vval* result) {
    vorn_class_entry* ce = source.file_class;
    with_names_of(source, result, [&](vorn_string* name, vorn_string* path) {
        vorn_string* mode = vorn_one_char_string[uint8_t{'r'}];
        bool use_include_path = false;
        vorn_resource* context = nullptr;
        if (!read_args(frame, OPTIONAL, mode, use_include_path, or_null(context))) return;
        if (!has_constructor_of(ce, skl_ce_SklFileObject)) {
            vval arguments[] = {vorn_string_value(name), vorn_string_value(mode), vorn_bool_value(use_include_path),
                                context ? vorn_resource_value(context) : vorn_null_value()};
            skl_new_with_arguments(result, ce, {arguments, 1 + std::max(frame->num_args(), 1u)});
        } else if (skl_fs_object* file = new_object(ce, result)) {
            file->path = skl_fs_copy(path);
            if (skl_fs_file_open(*file, name, vorn_view(mode), use_include_path, context)) return;
            file->std.gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
            vval_release(result);
            result->set_null();
        }
    });
}

vorn_class_entry* skl_fs_declare_class(const vorn_class_description& description) {
    return declare_with<skl_fs_object_handlers>(description);
}

vorn_class_entry* skl_fs_declare_guarded_class(const vorn_class_description& description) {
    vorn_class_entry* ce = declare_with<skl_fs_object_guard_handlers>(description);
    skl_fs_object_guard_handlers.clone_obj = nullptr;
    skl_fs_object_guard_handlers.get_method = skl_fs_object_get_method_guarded;
    return ce;
}

void skl_directory_module_startup() {
    skl_fs_declare_file_info();
    skl_fs_declare_directories();
    skl_fs_declare_files();
}
