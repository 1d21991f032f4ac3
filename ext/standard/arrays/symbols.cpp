#include "symbols.h"

#include <algorithm>

#include "Vorn/base/vorn_marks.h"
#include "Vorn/compiler/vorn_scan_strings.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "elements.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "sort.h"

namespace {

bool is_valid_name(const vorn_string* name) {
    std::string_view text = vorn_view(name);
    return !text.empty() && vorn_is_label_start(text[0]) &&
           std::all_of(text.begin(), text.end(), [](unsigned char c) { return vorn_is_label_char(c); });
}

bool is_this(const vorn_string* name) { return vorn_string_equals(name, "this"); }

struct extraction {
    int64_t type;
    bool by_reference;
    vval prefix; // undefined: none
    vorn_array* symbols;
};

// An element becomes the variable with its key as name, or with the prefix before it, or none.
enum class target { NONE, KEY, PREFIXED };

target choose_target(const extraction& e, vorn_string* key) {
    if (!key) return e.type == EXTR_PREFIX_ALL || e.type == EXTR_PREFIX_INVALID ? target::PREFIXED : target::NONE;
    vval* variable = vorn_hash_find(e.symbols, key);
    bool is_set = variable && !vval_follow(variable)->is_undef();
    switch (e.type) {
    case EXTR_OVERWRITE: return target::KEY;
    case EXTR_SKIP: return is_set || is_this(key) ? target::NONE : target::KEY;
    case EXTR_PREFIX_SAME:
        if (!key->len) return target::NONE;
        return is_set || (!variable && is_this(key)) ? target::PREFIXED : target::KEY;
    case EXTR_PREFIX_ALL: return key->len ? target::PREFIXED : target::NONE;
    case EXTR_PREFIX_INVALID: return is_valid_name(key) && !is_this(key) ? target::KEY : target::PREFIXED;
    case EXTR_PREFIX_IF_EXISTS:
        if (!variable) return target::NONE;
        return is_set ? target::PREFIXED : target::KEY;
    default: return is_set ? target::KEY : target::NONE; // EXTR_IF_EXISTS
    }
}

void set_variable(const extraction& e, vorn_string* name, vval* element) {
    vval value;
    if (e.by_reference) vval_make_reference(element);
    if (e.by_reference) vval_copy(&value, element);
    else vval_copy_deref(&value, element);
    vval* variable = vorn_hash_find(e.symbols, name);
    if (!variable) {
        vorn_hash_add_new(e.symbols, name, &value);
        return;
    }
    variable = vval_follow(variable);
    vval_replace(e.by_reference ? variable : vval_deref(variable), &value);
}

// 1 when the element became a variable, 0 when it was skipped, −1 after an exception.
int extract_element(const extraction& e, const vorn_hash_bucket& bucket) {
    vval* element = vval_follow(const_cast<vval*>(&bucket.val));
    target t = element->is_undef() ? target::NONE : choose_target(e, bucket.key);
    if (t == target::NONE) return 0;

    vval name;
    if (t == target::KEY) {
        name.set_string(vorn_string_copy(bucket.key));
    } else {
        vorn_string* key = bucket.key ? vorn_string_copy(bucket.key) : vorn_long_to_str(static_cast<int64_t>(bucket.h));
        kiv_prefix_varname(&name, const_cast<vval*>(&e.prefix), key->bytes, key->len, true);
        vorn_string_release(key);
    }
    int done = 0;
    if (is_this(name.str)) {
        vorn_throw_error(nullptr, "Cannot re-assign $this");
        done = -1;
    } else if (is_valid_name(name.str) && !(t == target::KEY && vorn_string_equals(name.str, "GLOBALS") &&
                                            vorn_hash_exists(e.symbols, name.str))) {
        set_variable(e, name.str, element);
        done = 1;
    }
    vval_release(&name);
    return done;
}

int64_t extract_all(const extraction& e, vorn_array* array) {
    int64_t count = 0;
    for (const vorn_hash_bucket& bucket : vorn_each(array)) {
        int done = extract_element(e, bucket);
        if (done < 0) return -1;
        count += done;
    }
    return count;
}

// A table of its own whose elements are the global variables, not copies of them.
vval references_to_globals() {
    vval references;
    array_init(&references, executor_globals.symbol_table.count);
    for (vorn_hash_bucket& bucket : vorn_each(&executor_globals.symbol_table)) {
        vval* variable = vorn_hash_through_indirect(&bucket.val);
        if (!variable) continue;
        vval_make_reference(variable);
        vval_hold(variable);
        kiv_add_same_key(references.arr, bucket, *variable);
    }
    return references;
}

void fn_extract(vorn_execute_data* frame, vval* return_value) {
    vorn_array* array;
    int64_t type = EXTR_OVERWRITE;
    vval* prefix = nullptr;
    if (!read_args(frame, array, OPTIONAL, type, prefix)) return;
    extraction e{type & 0xFF, (type & EXTR_REFS) != 0, {}, nullptr};
    if (e.type > EXTR_IF_EXISTS) return kiv_warn("Invalid extract type");
    if (e.type >= EXTR_PREFIX_SAME && e.type <= EXTR_PREFIX_IF_EXISTS && !prefix)
        return kiv_warn("specified extract type requires the prefix parameter");
    if (prefix) {
        convert_to_string(prefix);
        if (executor_globals.exception) return;
        if (prefix->str->len && !is_valid_name(prefix->str)) return kiv_warn("prefix is not a valid identifier");
        vval_move(&e.prefix, prefix);
    }
    if (vorn_forbid_dynamic_call("extract()") != SUCCESS) return;
    e.symbols = vorn_rebuild_symbol_table();
    if (!e.symbols) return;

    // The variable that holds the array may be among those that are overwritten.
    vval* variable = vval_deref(frame->arg(1));
    if (!variable->is_array()) return return_value->set_long(0); // the prefix's conversion took it away
    vval held;
    if (e.by_reference && variable->arr == &executor_globals.symbol_table) {
        held = references_to_globals();
    } else {
        if (e.by_reference) vval_separate(variable);
        vval_copy(&held, variable);
        vorn_snapshot_globals(&held);
    }
    return_value->set_long(extract_all(e, held.arr));
    vval_release(&held);
}

void add_variable(vorn_array* symbols, vorn_array* result, vorn_string* name) {
    vval value;
    if (vval* variable = vorn_hash_find_ind(symbols, name)) {
        vval_copy_deref(&value, variable);
    } else if (!is_this(name)) {
        return kiv_error_docref0(nullptr, E_NOTICE, "Undefined variable: %s", name->bytes);
    } else if (vorn_object* object = vorn_get_this_object(executor_globals.current_execute_data)) {
        value.set_object(object);
        vval_hold(&value);
    } else {
        return;
    }
    vorn_hash_update(result, name, &value);
}

void add_variables(vorn_array* symbols, vorn_array* result, vval* names) {
    names = vval_deref(names);
    if (names->is_string()) return add_variable(symbols, result, names->str);
    if (!names->is_array()) return;
    vorn_array* list = names->arr;
    if (vorn_is_marked(&list->gc)) return kiv_warn("recursion detected");
    kiv_check_nesting();
    vval held; // an error handler may drop it
    vval_copy(&held, names);
    vorn_snapshot_globals(&held);
    vorn_set_mark(&list->gc);
    for (vorn_hash_bucket& name : vorn_each(held.arr)) add_variables(symbols, result, &name.val);
    vorn_remove_mark(&list->gc);
    vval_release(&held);
}

void fn_compact(vorn_execute_data* frame, vval* return_value) {
    std::span<vval> names;
    if (!read_args(frame, at_least_one(names)) || vorn_forbid_dynamic_call("compact()") != SUCCESS) return;
    vorn_array* symbols = vorn_rebuild_symbol_table();
    if (!symbols) return;
    const vval* first = vval_deref(&names[0]);
    array_init(return_value, first->is_array() ? first->arr->count : static_cast<uint32_t>(names.size()));
    for (vval& name : names) add_variables(symbols, return_value->arr, &name);
}

} // namespace

int kiv_prefix_varname(vval* result, vval* prefix, const char* name, size_t length, bool add_underscore) {
    size_t before = prefix->str->len;
    vorn_string* text = vorn_string_alloc(before + add_underscore + length);
    std::memcpy(text->bytes, prefix->str->bytes, before);
    if (add_underscore) text->bytes[before] = '_';
    std::memcpy(text->bytes + before + add_underscore, name, length);
    result->set_new_string(text);
    return SUCCESS;
}

extern const vorn_function_entry kiv_functions_array_symbols[] = {
    function<"extract(&?$arg, $extract_type=, $prefix=)">(fn_extract),
    function<"compact(...$var_names+)">(fn_compact),
    function_table_end,
};
