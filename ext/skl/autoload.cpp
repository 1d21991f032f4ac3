#include "autoload.h"

#include <algorithm>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/call.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"
#include "skl_module.h"

namespace {

constexpr std::string_view default_extensions = ".inc,.kiv";

vorn_function* skl_default_autoloader;
vorn_function* skl_autoload_call_function;

struct skl_autoload_entry {
    vorn_function* function; // a trampoline is the entry's own copy
    vval bound_object;       // undefined for functions and static methods
    vval closure;            // the callable itself, where that was an object
    vorn_class_entry* ce;
    int64_t rank; // rises along the table: a walk finds its place by it, whatever the loaders do to the table
};

skl_autoload_entry& entry_of(const vorn_hash_bucket& bucket) {
    return *static_cast<skl_autoload_entry*>(bucket.val.ptr);
}

// A trampoline is freed by the call that it serves, so whoever keeps or calls one needs a copy.
vorn_function* own_function(vorn_function* function) {
    if (!function->has(VORN_FN_TRAMPOLINE)) return function;
    auto* copy = emalloc<vorn_function>();
    *copy = *function;
    vorn_string_copy(copy->common.name);
    return copy;
}

void release_function(vorn_function* function) {
    if (function && function->has(VORN_FN_TRAMPOLINE)) free_trampoline(function);
}

void skl_autoload_entry_free(vval* cell) {
    auto* entry = static_cast<skl_autoload_entry*>(cell->ptr);
    release_function(entry->function);
    vval_release(&entry->bound_object);
    vval_release(&entry->closure);
    _efree(entry);
}

vorn_array* new_table() {
    auto* table = emalloc<vorn_array>();
    vorn_hash_init(table, 1, skl_autoload_entry_free);
    return table;
}

// The old table is out of reach before the destructors of its loaders run.
void replace_table(vorn_array* table) {
    vorn_array* old = std::exchange(skl_globals.autoload_table, table);
    vorn_hash_destroy(old);
    _efree(old);
}

void append_handle(smart_str* key, const vorn_object* object) {
    smart_str_append(key, std::string_view(reinterpret_cast<const char*>(&object->handle), sizeof object->handle));
}

// The key of a callable, but for the handle of the object that it is bound to. The caller frees the builder.
smart_str start_key(vval* callable) {
    vorn_string* name = vorn_get_callable_name(callable);
    std::string_view text = vorn_view(name);
    if (!callable->is_object() && text.starts_with('\\')) text.remove_prefix(1);
    smart_str key{};
    vorn_str_tolower_copy(smart_str_extend(&key, text.size()), text.data(), text.size());
    vorn_string_release(name);
    if (callable->is_object()) append_handle(&key, callable->obj);
    return key;
}

void add_entry(std::string_view key, const vorn_fcall_info_cache& loader, const vval* callable, bool prepend) {
    vorn_array* table = skl_globals.autoload_table;
    if (vorn_hash_str_find(table, key)) return;
    static int64_t entries_made;
    auto* entry = ecalloc<skl_autoload_entry>();
    entry->function = own_function(loader.function_handler);
    entry->ce = loader.calling_scope;
    entry->rank = ++entries_made * (prepend ? -1 : 1);
    if (loader.object) entry->bound_object.set_object(loader.object);
    vval_hold(&entry->bound_object);
    if (callable && callable->is_object()) vval_copy(&entry->closure, callable);
    vval cell = vorn_ptr_value(entry);
    vorn_hash_str_add_new(table, key.data(), key.size(), &cell);
    if (prepend) {
        std::rotate(table->data, table->data + table->used - 1, table->data + table->used);
        vorn_hash_rehash(table);
    }
}

void add_loader(vval* callable, vorn_fcall_info_cache loader, bool prepend) {
    if (!skl_globals.autoload_table) skl_globals.autoload_table = new_table();
    smart_str key = start_key(callable);
    if (!vorn_hash_str_find(skl_globals.autoload_table, vorn_view(key.s))) {
        if (loader.function_handler->has(VORN_FN_STATIC)) loader.object = nullptr;
        if (loader.object) append_handle(&key, loader.object);
        if (executor_globals.autoload_function == skl_default_autoloader)
            add_entry(vorn_view(skl_default_autoloader->common.name), {skl_default_autoloader}, nullptr, prepend);
        add_entry(vorn_view(key.s), loader, callable, prepend);
    }
    smart_str_free(&key);
    executor_globals.autoload_function = skl_autoload_call_function;
}

void throw_not_callable(vval* callable, const vorn_fcall_info_cache& found, const char* error) {
    const vorn_function* function = found.function_handler;
    if (callable->is_string()) {
        vorn_throw_exception_ex(skl_ce_LogicException, 0, "Function '%s' not %s (%s)", callable->str->bytes,
                                function ? "callable" : "found", error);
    } else if (!callable->is_array()) {
        vorn_throw_exception_ex(skl_ce_LogicException, 0, "Illegal value passed (%s)", error);
    } else if (!found.object && function && !function->has(VORN_FN_STATIC)) {
        vorn_throw_exception_ex(skl_ce_LogicException, 0,
                                "Passed array specifies a non static method but no object (%s)", error);
    } else {
        vorn_throw_exception_ex(skl_ce_LogicException, 0, "Passed array does not specify %s %smethod (%s)",
                                function ? "a callable" : "an existing", found.object ? "" : "static ", error);
    }
}

bool remove_loader(smart_str* key, const vorn_object* bound_object) {
    vorn_array* table = skl_globals.autoload_table;
    vorn_function*& installed = executor_globals.autoload_function;
    if (!table) {
        if (installed != skl_default_autoloader || !vorn_string_equals(key->s, installed->common.name)) return false;
        installed = nullptr;
        return true;
    }
    if (vorn_string_equals(key->s, skl_autoload_call_function->common.name)) {
        if (!skl_globals.autoload_in_progress) installed = nullptr;
        replace_table(skl_globals.autoload_in_progress ? new_table() : nullptr);
        return true;
    }
    if (bound_object && !vorn_hash_str_find(table, vorn_view(key->s))) append_handle(key, bound_object);
    vval* cell = vorn_hash_str_find(table, vorn_view(key->s));
    if (!cell) return false;
    // The entry leaves the table before its objects go, since a destructor may remove the table.
    vval removed = *cell;
    table->dtor = nullptr;
    vorn_hash_str_del(table, key->s->bytes, key->s->len);
    table->dtor = skl_autoload_entry_free;
    skl_autoload_entry_free(&removed);
    return true;
}

vval describe_loader(const vorn_hash_bucket& bucket) {
    const skl_autoload_entry& entry = entry_of(bucket);
    vorn_string* name = entry.function->common.name;
    vval result;
    if (!entry.closure.is_undef()) {
        vval_copy(&result, &entry.closure);
    } else if (entry.function->common.scope) {
        vval owner = entry.bound_object.is_undef() ? vorn_string_value(entry.ce->name) : entry.bound_object;
        array_init(&result);
        vval_hold(&owner);
        vorn_hash_append(result.arr, owner);
        add_next_index_str(&result, vorn_string_copy(name));
    } else {
        result.set_string(vorn_string_copy(vorn_view(name).starts_with("__lambda_func") ? bucket.key : name));
    }
    return result;
}

const skl_autoload_entry* entry_after(int64_t rank) {
    for (const vorn_hash_bucket& bucket : vorn_each(skl_globals.autoload_table))
        if (entry_of(bucket).rank > rank) return &entry_of(bucket);
    return nullptr;
}

void call_loader(const skl_autoload_entry& entry, vorn_class_entry* called_scope, const vval& class_name) {
    if (executor_globals.exception) return;
    vorn_callable loader;
    loader.info.size = sizeof loader.info;
    loader.info.no_separation = true;
    loader.cache.function_handler = own_function(entry.function);
    if (entry.bound_object.is_object()) {
        loader.cache.object = entry.bound_object.obj;
        called_scope = entry.bound_object.obj->ce;
    } else if (entry.ce && !(called_scope && instanceof_function(called_scope, entry.ce))) {
        called_scope = entry.ce;
    }
    loader.cache.called_scope = called_scope;
    // A loader that unregisters itself lives until it returns.
    vval held[] = {entry.bound_object, entry.closure}, result;
    for (vval& value : held) vval_hold(&value);
    if (loader.call(&result, class_name)) vval_release(&result);
    for (vval& value : held) vval_release(&value);
}

bool is_loaded(vorn_string* lower_name) { return vorn_hash_exists(executor_globals.class_table, lower_name); }

// Runs the file as require_once would, but says nothing when there is none. False when nothing ran.
bool include_class_file(vorn_string* name) {
    vorn_file_handle file{};
    if (kiv_stream_open_for_vorn_ex(name->bytes, &file, STREAM_USE_PATH | STREAM_FOR_INCLUDE) != SUCCESS) return false;
    if (!file.opened_path) file.opened_path = vorn_string_copy(name);
    if (!vorn_hash_add_empty_element(&executor_globals.included_files, file.opened_path)) {
        vorn_file_handle_dtor(&file);
        return false;
    }
    vorn_op_array* code = vorn_compile_file(&file, INCLUDE_REQUIRE);
    vorn_destroy_file_handle(&file);
    if (!code) return false;
    vval result{};
    vorn_execute(code, &result);
    destroy_op_array(code);
    _efree(code);
    if (!executor_globals.exception) vval_release(&result);
    return true;
}

} // namespace

void fn_skl_autoload(vorn_execute_data* frame, vval* return_value) {
    vorn_string *class_name, *list = nullptr;
    if (!read_args(frame, class_name, OPTIONAL, list)) return return_value->set_false();
    if (!list) list = skl_globals.autoload_extension_list;
    if (list) vorn_string_copy(list); // an included file may set another
    vorn_string* lower_name = vorn_string_tolower(class_name);
    std::string_view rest = list ? list->bytes : default_extensions;
    for (bool found = false; !found && !rest.empty() && !executor_globals.exception;) {
        std::string_view extension = rest.substr(0, rest.find(','));
        rest.remove_prefix(std::min(extension.size() + 1, rest.size()));
        vorn_string* name = vorn_string_concat(lower_name->bytes, extension);
        std::replace(name->bytes, name->bytes + name->len, '\\', '/');
        found = include_class_file(name) && is_loaded(lower_name);
        vorn_string_release(name);
    }
    vorn_string_release(lower_name);
    vorn_string_release_maybe(list);
}

void fn_skl_autoload_extensions(vorn_execute_data* frame, vval* return_value) {
    vorn_string* given = nullptr;
    if (!read_args(frame, OPTIONAL, given)) return;
    vorn_string*& list = skl_globals.autoload_extension_list;
    if (given) vorn_string_release_maybe(std::exchange(list, vorn_string_copy(given)));
    return_value->set_string(list ? vorn_string_copy(list) : vorn_string_init(default_extensions));
}

void fn_skl_autoload_register(vorn_execute_data* frame, vval* return_value) {
    vval* callable = nullptr;
    bool throws = true, prepend = false;
    if (!read_args_quietly(frame, OPTIONAL, callable, throws, prepend)) return;
    if (!callable) {
        executor_globals.autoload_function =
            skl_globals.autoload_table ? skl_autoload_call_function : skl_default_autoloader;
        return return_value->set_true();
    }
    vorn_fcall_info_cache found;
    char* error;
    return_value->set_false();
    if (!vorn_is_callable_ex(callable, nullptr, IS_CALLABLE_CHECK_IS_STATIC, nullptr, &found, &error)) {
        if (throws) throw_not_callable(callable, found, error);
    } else if (found.function_handler->type == VORN_INTERNAL_FUNCTION &&
               found.function_handler->internal.handler == fn_skl_autoload_call) {
        if (throws) vorn_throw_exception(skl_ce_LogicException, "Function skl_autoload_call() cannot be registered", 0);
    } else {
        add_loader(callable, found, prepend);
        return_value->set_true();
    }
    release_function(found.function_handler);
    if (error) _efree(error);
}

void fn_skl_autoload_unregister(vorn_execute_data* frame, vval* return_value) {
    vval* callable;
    if (!read_args(frame, callable)) return;
    vorn_fcall_info_cache found;
    char* error;
    if (vorn_is_callable_ex(callable, nullptr, IS_CALLABLE_CHECK_SYNTAX_ONLY, nullptr, &found, &error)) {
        smart_str key = start_key(callable);
        return_value->set_bool(remove_loader(&key, found.object));
        smart_str_free(&key);
    } else {
        vorn_throw_exception_ex(skl_ce_LogicException, 0, "Unable to unregister invalid function (%s)", error);
        return_value->set_false();
    }
    if (error) _efree(error);
}

void fn_skl_autoload_functions(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    const vorn_function* installed = executor_globals.autoload_function;
    vorn_string* name = installed ? installed->common.name : vorn_known(VORN_STR_AUTOLOAD);
    if (!installed && !vorn_hash_exists(executor_globals.function_table, name)) return return_value->set_false();
    array_init(return_value);
    if (installed != skl_autoload_call_function) {
        add_next_index_str(return_value, vorn_string_copy(name));
    } else if (skl_globals.autoload_table) {
        for (const vorn_hash_bucket& bucket : vorn_each(skl_globals.autoload_table))
            vorn_hash_append(return_value->arr, describe_loader(bucket));
    }
}

void fn_skl_autoload_call(vorn_execute_data* frame, vval* return_value) {
    vval* class_name;
    if (!read_args(frame, class_name) || !class_name->is_string()) return;
    if (!skl_globals.autoload_table) return call_loader({.function = skl_default_autoloader}, nullptr, *class_name);

    vorn_class_entry* called_scope = vorn_get_called_scope(frame);
    vorn_string* lower_name = vorn_string_tolower(class_name->str);
    int32_t was_in_progress = std::exchange(skl_globals.autoload_in_progress, 1);
    auto call_loaders = [=] {
        int64_t rank = INT64_MIN;
        while (const skl_autoload_entry* entry = entry_after(rank)) {
            rank = entry->rank;
            call_loader(*entry, called_scope, *class_name);
            if (executor_globals.exception || is_loaded(lower_name)) break;
        }
    };
    vorn_undo_if_fatal(call_loaders, [] { skl_globals.autoload_in_progress = 0; });
    skl_globals.autoload_in_progress = was_in_progress;
    vorn_string_release(lower_name);
}

void skl_autoload_module_startup() {
    const vorn_array* functions = compiler_globals.function_table;
    skl_default_autoloader = vorn_hash_str_find_ptr<vorn_function>(functions, "skl_autoload");
    skl_autoload_call_function = vorn_hash_str_find_ptr<vorn_function>(functions, "skl_autoload_call");
}

void skl_autoload_request_shutdown() {
    if (skl_globals.autoload_table) replace_table(nullptr);
    vorn_string_release_maybe(std::exchange(skl_globals.autoload_extension_list, nullptr));
}
