// Directives as scripts see them, ini syntax, and source shown or stripped.
#include "config.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/compiler/vorn_language_scanner.h"
#include "Vorn/runtime/vorn_highlight.h"
#include "Vorn/runtime/vorn_ini.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_holds.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_output.h"

namespace {

void set_string_or_null(vval* to, vorn_string* value) {
    if (value) to->set_string(vorn_string_init_fast(vorn_view(value))); // it may live longer than the request
    else to->set_null();
}

// A directive's value; false when there is no such directive.
vval value_of(vorn_string* name) {
    vval value;
    value.set_false();
    if (vorn_string* text = vorn_ini_get_value(name)) set_string_or_null(&value, text);
    return value;
}

void fn_ini_get(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (read_args(frame, name)) *return_value = value_of(name);
}

void fn_ini_get_all(vorn_execute_data* frame, vval* return_value) {
    vorn_string* extension = nullptr;
    bool details = true;
    if (!read_args(frame, OPTIONAL, or_null(extension), details)) return;
    const vorn_module_entry* module = nullptr;
    if (extension) {
        module = vorn_hash_find_ptr<vorn_module_entry>(&module_registry, extension);
        if (!module) {
            kiv_warn("Unable to find extension '%s'", extension->bytes);
            return return_value->set_false();
        }
    }
    vorn_ini_sort_entries();
    array_init(return_value);
    for (vorn_hash_bucket& bucket : vorn_each(executor_globals.ini_directives)) {
        auto* entry = static_cast<vorn_ini_entry*>(bucket.val.ptr);
        if ((module && entry->module_number != module->module_number) || !entry->name->bytes[0]) continue;
        vval value;
        set_string_or_null(&value, entry->value);
        if (details) {
            vval local = value, global;
            set_string_or_null(&global, entry->modified ? entry->orig_value : entry->value);
            array_init(&value);
            add_assoc_vval(&value, "global_value", &global);
            add_assoc_vval(&value, "local_value", &local);
            add_assoc_long(&value, "access", entry->modifiable);
        }
        vorn_symtable_str_update(return_value->arr, vorn_view(entry->name), &value);
    }
}

// Gives the old value, or false when the directive can't be changed.
void change(vorn_string* name, vorn_string* value, vval* return_value) {
    vval old = value_of(name);
    if (vorn_alter_ini_entry_ex(name, value, INI_USER, VORN_INI_STAGE_RUNTIME, false) == SUCCESS) {
        *return_value = old;
    } else {
        vval_release(&old);
        return_value->set_false();
    }
}

void fn_ini_set(vorn_execute_data* frame, vval* return_value) {
    vorn_string *name, *value;
    if (!read_args(frame, name, value)) return;
    bool names_file = vorn_string_equals(name, "error_log") || vorn_string_equals(name, "mail.log");
    const char* basedir = core_globals.open_basedir;
    if (names_file && basedir && *basedir && kiv_check_open_basedir(value->bytes) != 0)
        return return_value->set_false();
    change(name, value, return_value);
}

void fn_ini_restore(vorn_execute_data* frame, vval*) {
    vorn_string* name;
    if (read_args(frame, name)) vorn_restore_ini_entry(name, VORN_INI_STAGE_RUNTIME);
}

vorn_string* include_path() { return vorn_string_init("include_path", false); }

void fn_get_include_path(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vorn_string* name = include_path();
    *return_value = value_of(name);
    vorn_string_release(name);
}

void fn_set_include_path(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    if (!read_args(frame, as_path(path))) return;
    vorn_string* name = include_path();
    change(name, path, return_value);
    vorn_string_release(name);
}

void fn_restore_include_path(vorn_execute_data* frame, vval*) {
    if (!read_args(frame)) return;
    vorn_string* name = include_path();
    vorn_restore_ini_entry(name, VORN_INI_STAGE_RUNTIME);
    vorn_string_release(name);
}

// What the configuration files say lives longer than the request.
void copy_setting(vval* to, const vval* from) {
    if (!from->is_array()) return to->set_string(vorn_string_init_fast(std::string_view(from->str->bytes)));
    array_init(to);
    for (const vorn_hash_bucket& bucket : vorn_each(from->arr)) {
        if (!bucket.val.is_string() && !bucket.val.is_array()) continue;
        vval value;
        copy_setting(&value, &bucket.val);
        if (bucket.key) vorn_hash_str_update(to->arr, vorn_view(bucket.key), &value);
        else vorn_hash_index_update(to->arr, bucket.h, &value);
    }
}

void fn_get_cfg_var(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    const vval* setting = cfg_get_entry_ex(name);
    if (setting && (setting->is_string() || setting->is_array())) copy_setting(return_value, setting);
    else return_value->set_false();
}

// Where the entries go. Sections become arrays when they are wanted.
struct ini_target {
    vval* result;
    vval* section; // the section's cell, or null before the first, or when they aren't wanted
    bool with_sections;
};

void take_entry(vval* key, vval* value, vval* offset, int kind, void* argument) {
    auto* target = static_cast<ini_target*>(argument);
    if (kind == VORN_INI_PARSER_SECTION) {
        if (!target->with_sections) return;
        vval section;
        array_init(&section);
        target->section = vorn_symtable_update(target->result->arr, key->str, &section);
        return;
    }
    if (!value) return;
    vorn_array* table = (target->section ? target->section : target->result)->arr;
    vval held;
    vval_copy_to_request(&held, value);
    if (kind == VORN_INI_PARSER_ENTRY) {
        vorn_symtable_update(table, key->str, &held);
        return;
    }
    vval* list = vorn_symtable_find(table, key->str);
    if (!list || !list->is_array()) {
        vval empty;
        array_init(&empty);
        list = vorn_symtable_update(table, key->str, &empty);
    }
    vval_separate(list);
    if (offset && offset->is_string() && offset->str->len) vorn_symtable_update(list->arr, offset->str, &held);
    else vorn_hash_next_index_insert(list->arr, &held);
}

template <class Parse> void parse_ini(bool with_sections, int64_t mode, vval* return_value, Parse parse) {
    array_init(return_value);
    ini_target target{return_value, nullptr, with_sections};
    if (parse(static_cast<int>(mode), &target) == SUCCESS) return;
    vval_release(return_value);
    return_value->set_false();
}

void fn_parse_ini_file(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    bool with_sections = false;
    int64_t mode = INI_SCANNER_NORMAL;
    return_value->set_false();
    if (!read_args(frame, as_path(name), OPTIONAL, with_sections, mode)) return;
    if (!name->len) return kiv_warn("Filename cannot be empty!");
    parse_ini(with_sections, mode, return_value, [name](int scanner_mode, ini_target* target) {
        vorn_file_handle file{};
        file.type = VORN_HANDLE_FILENAME;
        file.filename = name->bytes;
        return vorn_parse_ini_file(&file, false, scanner_mode, take_entry, target);
    });
}

void fn_parse_ini_string(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    bool with_sections = false;
    int64_t mode = INI_SCANNER_NORMAL;
    return_value->set_false();
    if (!read_args(frame, text, OPTIONAL, with_sections, mode)) return;
    parse_ini(with_sections, mode, return_value, [text](int scanner_mode, ini_target* target) {
        constexpr size_t padding = 32; // the scanner looks ahead
        auto* copy = static_cast<char*>(_safe_emalloc(text.size(), 1, padding));
        std::memcpy(copy, text.data(), text.size());
        std::memset(copy + text.size(), 0, padding);
        int result = vorn_parse_ini_string(copy, false, scanner_mode, take_entry, target);
        _efree(copy);
        return result;
    });
}

// Prints, or takes what is printed as the result.
template <class Print> void print_or_return(bool wants_text, vval* return_value, Print print) {
    return_value->set_false();
    if (wants_text) kiv_output_start_default();
    vorn_highlight_colors colors;
    kiv_get_highlight_struct(&colors);
    if (print(&colors) != SUCCESS) {
        if (wants_text) kiv_output_end();
    } else if (wants_text) {
        kiv_output_get_contents(return_value);
        kiv_output_discard();
    } else {
        return_value->set_true();
    }
}

void fn_highlight_file(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    bool wants_text = false;
    return_value->set_false();
    if (!read_args(frame, as_path(name), OPTIONAL, wants_text) || kiv_check_open_basedir(name->bytes) != 0) return;
    print_or_return(wants_text, return_value,
                    [name](vorn_highlight_colors* colors) { return highlight_file(name->bytes, colors); });
}

void fn_highlight_string(vorn_execute_data* frame, vval* return_value) {
    vval* source;
    bool wants_text = false;
    return_value->set_false();
    if (!read_args(frame, source, OPTIONAL, wants_text)) return;
    convert_to_string(source);
    print_or_return(wants_text, return_value, [source](vorn_highlight_colors* colors) {
        int level = std::exchange(executor_globals.error_reporting, E_ERROR);
        char* description = vorn_make_compiled_string_description("highlighted code");
        int result = highlight_string(source, colors, description);
        _efree(description);
        executor_globals.error_reporting = level;
        return result;
    });
}

void fn_strip_whitespace(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, as_path(name))) return;
    kiv_output_start_default();
    vorn_lex_state state;
    vorn_save_lexical_state(&state);
    vorn_file_handle file{};
    file.type = VORN_HANDLE_FILENAME;
    file.filename = name->bytes;
    if (open_file_for_scanning(&file) == SUCCESS) {
        vorn_strip();
        vorn_destroy_file_handle(&file);
        vorn_restore_lexical_state(&state);
        kiv_output_get_contents(return_value);
        kiv_output_discard();
    } else {
        vorn_restore_lexical_state(&state);
        kiv_output_end();
        return_value->set_empty_string();
    }
}

} // namespace

void kiv_get_highlight_struct(vorn_highlight_colors* colors) {
    auto color = [](std::string_view directive) {
        vorn_string* value = vorn_hash_str_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, directive)->value;
        // An output handler may set the directive anew while the source is printed.
        if (value && !value->is_interned()) vorn_hold_for_call(&value->gc);
        return value ? value->bytes : nullptr;
    };
    *colors = {color("highlight.html"), color("highlight.comment"), color("highlight.default"),
               color("highlight.string"), color("highlight.keyword")};
}

extern const vorn_function_entry kiv_functions_config[] = {
    function<"ini_get($varname)">(fn_ini_get),
    function<"ini_get_all($extension=, $details=)">(fn_ini_get_all),
    function<"ini_set($varname, $newvalue)">(fn_ini_set),
    function<"ini_alter($varname, $newvalue)">(fn_ini_set),
    function<"ini_restore($varname)">(fn_ini_restore),
    function<"get_include_path()">(fn_get_include_path),
    function<"set_include_path($new_include_path)">(fn_set_include_path),
    function<"restore_include_path()">(fn_restore_include_path),
    function<"get_cfg_var($option_name)">(fn_get_cfg_var),
    function<"parse_ini_file($filename, $process_sections=, $scanner_mode=)">(fn_parse_ini_file),
    function<"parse_ini_string($ini_string, $process_sections=, $scanner_mode=)">(fn_parse_ini_string),
    function<"highlight_file($file_name, $return=)">(fn_highlight_file),
    function<"show_source($file_name, $return=)">(fn_highlight_file),
    function<"highlight_string($string, $return=)">(fn_highlight_string),
    function<"kiv_strip_whitespace($file_name)">(fn_strip_whitespace),
    function_table_end,
};
