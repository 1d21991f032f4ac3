#include "walk.h"

#include "Vorn/base/vorn_convert.h"
#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_text_number.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "elements.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "sort.h"

namespace {

void fn_count(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    int64_t mode = COUNT_NORMAL;
    if (!read_args(frame, as_passed(value), OPTIONAL, mode)) return;
    value = vval_deref(value);
    return_value->set_long(value->is_array() && mode == COUNT_RECURSIVE
                               ? kiv_count_recursive(value->arr)
                               : vorn_count_value(value, get_active_function_name()));
}

using Move = int (*)(const vorn_array* list, vorn_hash_position* at);

int to_first(const vorn_array* list, vorn_hash_position* at) {
    vorn_hash_internal_pointer_reset_ex(list, at);
    return SUCCESS;
}
int to_last(const vorn_array* list, vorn_hash_position* at) {
    vorn_hash_internal_pointer_end_ex(list, at);
    return SUCCESS;
}

// The value here; declared properties that were unset are passed over. Null behind the end.
template <Move further> vval* value_from(const vorn_array* list, vorn_hash_position* at) {
    for (;;) {
        vval* value = vorn_hash_get_current_data_ex(list, at);
        if (!value) return nullptr;
        value = vval_follow(value);
        if (!value->is_undef()) return value;
        further(list, at);
    }
}

void return_value_or_false(vval* return_value, const vval* value) {
    if (value) vval_copy_deref(return_value, value);
    else return_value->set_false();
}

template <Move move, Move further> void move_pointer(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, kiv_or_globals(writable(array_or_object(list))))) return;
    move(list, &list->internal_pointer);
    return_value_or_false(return_value, value_from<further>(list, &list->internal_pointer));
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, as_passed(array_or_object(list)))) return;
    vorn_hash_position at = list->internal_pointer;
    return_value_or_false(return_value, value_from<vorn_hash_move_forward_ex>(list, &at));
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, as_passed(array_or_object(list)))) return;
    vorn_hash_position at = list->internal_pointer;
    value_from<vorn_hash_move_forward_ex>(list, &at);
    vorn_hash_get_current_key_vval_ex(list, return_value, &at);
}

// Does the value take the place of the best one so far? What is equal doesn't.
template <bool maximum> bool is_better(vval* value, vval* best) {
    vval answer;
    if (maximum) return is_smaller_or_equal_function(&answer, value, best) == SUCCESS && answer.is_false();
    return is_smaller_function(&answer, value, best) == SUCCESS && answer.is_true();
}

template <bool maximum> vval* best_of(std::span<vval> values) {
    vval* best = values.data();
    vorn_text_number number, best_number; // of texts: a long one is read only once
    if (best->is_string()) best_number = vorn_text_number(best->str);
    for (vval& value : values.subspan(1)) {
        if (value.is_string()) number = vorn_text_number(value.str);
        if (value.is_string() && best->is_string()) {
            int order = vorn_compare_texts(number, value.str, best_number, best->str);
            if (maximum ? order <= 0 : order >= 0) continue;
        } else if (!is_better<maximum>(&value, best)) {
            continue;
        }
        best = &value;
        best_number = number;
    }
    return best;
}

template <bool maximum> void fn_extreme(vorn_execute_data* frame, vval* return_value) {
    std::span<vval> args;
    if (!read_args(frame, at_least_one(args))) return;
    if (args.size() > 1) return vval_copy_deref(return_value, best_of<maximum>(args));
    vval* list = vval_deref(&args[0]);
    if (!list->is_array()) return kiv_warn("When only one parameter is given, it must be an array");
    vval* best = vorn_hash_minmax(list->arr, kiv_sort_value_comparator(SORT_REGULAR, false), maximum);
    if (best) return vval_copy_deref(return_value, vval_follow(best));
    kiv_warn("Array must contain at least one element");
    return_value->set_false();
}

// An array being walked, with the one that it was met in.
struct level {
    const vorn_reference* array; // null: the outermost
    const level* outer;

    bool holds(const vorn_reference* other) const {
        for (const level* l = this; l; l = l->outer)
            if (l->array == other) return true;
        return false;
    }
};

vorn_array* properties_of(vval* object) {
    auto* get_properties = object->obj->handlers->get_properties;
    return get_properties ? get_properties(object) : nullptr;
}

// The array or the properties, where nobody else has them, and the place that the iterator keeps in them. Null when the
// variable holds something else now.
vorn_array* elements_at(vval* value, uint32_t iterator, vorn_hash_position* at) {
    if (value->is_array()) {
        *at = vorn_hash_iterator_pos_ex(iterator, value);
        return value->arr;
    }
    if (!value->is_object()) return nullptr;
    if (value->obj->properties) vorn_own_properties(value->obj);
    vorn_array* properties = properties_of(value);
    if (properties) *at = vorn_hash_iterator_pos(iterator, properties);
    return properties;
}

// May the callback change its first argument?
bool takes_reference() {
    const vorn_function* callback = basic_globals.array_walk_fci_cache.function_handler;
    return !callback || callback->has(VORN_FN_TRAMPOLINE) || vorn_arg_mode(callback, 1);
}

bool walk_array(vval* value, vval* userdata, bool recursive, const level& here);

bool walk_nested(vorn_reference* element, vval* userdata, const level& outer) {
    if (outer.holds(element)) {
        kiv_warn("recursion detected");
        return false;
    }
    kiv_check_nesting();
    if (element->val.arr != &executor_globals.symbol_table) vval_separate(&element->val);
    ++element->gc.refcount;
    bool ok = walk_array(&element->val, userdata, true, {element, &outer});
    vorn_release(&element->gc);
    return ok;
}

void call_walker(vval* args, uint32_t count) {
    vval ignored;
    vorn_fcall_info& call = basic_globals.array_walk_fci;
    call.retval = &ignored;
    call.params = args;
    call.param_count = count;
    call.no_separation = false;
    if (vorn_call_function(&call, &basic_globals.array_walk_fci_cache) == SUCCESS) vval_release(&ignored);
}

// The callback may change the array, or put something else in the variable: the iterator keeps the place.
bool walk_array(vval* value, vval* userdata, bool recursive, const level& here) {
    vorn_array* list = value->is_array() ? value->arr : properties_of(value);
    if (!list) return false;
    vorn_hash_position at;
    vorn_hash_internal_pointer_reset_ex(list, &at);
    uint32_t iterator = vorn_hash_iterator_add(list, at);
    vval args[3];
    args[2].set_undef();
    if (userdata) vval_copy_deref(&args[2], userdata);
    bool ok = true;
    while (ok && !executor_globals.exception) {
        list = elements_at(value, iterator, &at);
        if (!list) {
            kiv_warn("Iterated value is no longer an array or object");
            ok = false;
            break;
        }
        vval* element = value_from<vorn_hash_move_forward_ex>(list, &at);
        if (!element) break;
        vorn_hash_get_current_key_vval_ex(list, &args[1], &at);
        vorn_hash_move_forward_ex(list, &at);
        executor_globals.iterators[iterator].position = at;

        if (recursive && vval_deref(element)->is_array()) {
            ok = walk_nested(vval_make_reference(element), userdata, here);
        } else {
            if (takes_reference()) vval_make_reference(element);
            vval_copy(&args[0], element);
            call_walker(args, userdata ? 3 : 2);
            vval_release(&args[0]);
        }
        vval_release(&args[1]);
    }
    vval_release(&args[2]);
    vorn_hash_iterator_del(iterator);
    if (value->is_object()) properties_of(value); // an object that only shows its content this way shows it anew
    return ok;
}

void swap_walker(vorn_callable* callback) {
    std::swap(basic_globals.array_walk_fci, callback->info);
    std::swap(basic_globals.array_walk_fci_cache, callback->cache);
}

template <bool recursive> void fn_array_walk(vorn_execute_data* frame, vval* return_value) {
    vval *value, *userdata = nullptr;
    vorn_callable callback;
    if (!read_args(frame, kiv_or_globals(writable(array_or_object(value))), callback, OPTIONAL, userdata)) return;
    swap_walker(&callback);
    walk_array(value, userdata, recursive, {nullptr, nullptr});
    swap_walker(&callback);
    return_value->set_true();
}

// Comparing may run script code, which may replace what a reference in the list holds.
VORN_NOINLINE bool equals(vval* wanted, vval* value) {
    vval held, order;
    vval_copy(&held, value);
    bool equal = compare_function(&order, wanted, &held) == SUCCESS && order.num == 0;
    vval_release(&held);
    return equal;
}

// The numbers of a text that is looked for. However long it is, it is read once for the one that it is as a whole, and
// once for the one that it begins with, which counts beside a value that is no text.
struct wanted_numbers {
    vval* text;
    vval beginning;
    vorn_text_number whole;
    bool has_whole = false;

    explicit wanted_numbers(vval* value) : text(value) { beginning.set_undef(); }
    bool equals_text(const vorn_string* other) {
        if (!has_whole) whole = vorn_text_number(text->str);
        has_whole = true;
        return vorn_equals_text(whole, text->str, other);
    }
    bool equals_other(vval* value) {
        if (value->tag <= VVAL_TRUE || value->is_object()) return equals(text, value);
        if (beginning.is_undef()) vorn_get_number_silent(text, &beginning);
        return equals(&beginning, value);
    }
};

bool may_be_number(const vorn_string* text) { return static_cast<signed char>(*text->bytes) <= '9'; }

// The first element whose value matches, or all their keys; the tests are made for the type of what is looked for.
template <class Matches>
const vorn_hash_bucket* find_element(const vorn_array* list, vorn_array* keys, Matches matches) {
    for (uint32_t at = 0; at < list->used; ++at) {
        vval* value = vval_deref(vval_follow(&list->data[at].val));
        if (value->is_undef() || !matches(value)) continue;
        if (!keys) return &list->data[at];
        vval key = kiv_key_value(list->data[at]);
        vorn_hash_next_index_insert_new(keys, &key);
    }
    return nullptr;
}

} // namespace

const vorn_hash_bucket* kiv_find_value(const vorn_array* list, vval* wanted, bool strict, vorn_array* keys) {
    switch (wanted->tag) {
    case VVAL_LONG: {
        int64_t number = wanted->num;
        return find_element(list, keys, [=](vval* value) {
            if (VORN_LIKELY(value->is_long())) return value->num == number;
            return !strict && equals(wanted, value);
        });
    }
    case VVAL_STRING: {
        vorn_string* text = wanted->str;
        if (strict)
            return find_element(list, keys,
                                [=](vval* v) { return v->is_string() && vorn_string_equals(v->str, text); });
        wanted_numbers numbers(wanted);
        return find_element(list, keys, [=, &numbers, plain = !may_be_number(text)](vval* value) {
            if (VORN_UNLIKELY(!value->is_string())) return numbers.equals_other(value);
            if (value->str == text) return true;
            if (plain || !may_be_number(value->str)) return vorn_string_equal_content(text, value->str);
            return numbers.equals_text(value->str);
        });
    }
    case VVAL_DOUBLE: {
        double number = wanted->dbl;
        return find_element(list, keys, [=](vval* value) {
            if (value->is_double()) return value->dbl == number;
            if (strict) return false;
            return value->is_long() ? static_cast<double>(value->num) == number : equals(wanted, value);
        });
    }
    default:
        if (strict) return find_element(list, keys, [=](vval* value) { return vorn_is_identical(wanted, value) != 0; });
        return find_element(list, keys, [=](vval* value) { return equals(wanted, value); });
    }
}

namespace {

template <bool want_key> void search(vorn_execute_data* frame, vval* return_value) {
    vval* wanted;
    vorn_array* list;
    bool strict = false;
    if (!read_args(frame, wanted, list, OPTIONAL, strict)) return;
    const vorn_hash_bucket* found = kiv_find_value(list, vval_deref(wanted), strict);
    if (!want_key || !found) return_value->set_bool(found);
    else *return_value = kiv_key_value(*found);
}

} // namespace

int64_t kiv_count_recursive(vorn_array* array) {
    if (vorn_is_marked(&array->gc)) {
        kiv_warn("recursion detected");
        return 0;
    }
    kiv_check_nesting();
    vval held = vorn_array_value(array); // an error handler may drop it
    vval_hold(&held);
    vorn_set_mark(&array->gc);
    int64_t count = vorn_array_count(array);
    for (vorn_hash_bucket& element : vorn_each(array)) {
        const vval* value = vval_deref(&element.val);
        if (value->is_array()) count += kiv_count_recursive(value->arr);
    }
    vorn_remove_mark(&array->gc);
    vval_release(&held);
    return count;
}

extern const vorn_function_entry kiv_functions_array_walk[] = {
    function<"end(&$arg)">(move_pointer<to_last, vorn_hash_move_backwards_ex>),
    function<"prev(&$arg)">(move_pointer<vorn_hash_move_backwards_ex, vorn_hash_move_backwards_ex>),
    function<"next(&$arg)">(move_pointer<vorn_hash_move_forward_ex, vorn_hash_move_forward_ex>),
    function<"reset(&$arg)">(move_pointer<to_first, vorn_hash_move_forward_ex>),
    function<"current($arg)">(fn_current),
    function<"pos($arg)">(fn_current),
    function<"key($arg)">(fn_key),
    function<"min(...$args+)">(fn_extreme<false>),
    function<"max(...$args+)">(fn_extreme<true>),
    function<"array_walk(&$input, $funcname, $userdata=)">(fn_array_walk<false>),
    function<"array_walk_recursive(&$input, $funcname, $userdata=)">(fn_array_walk<true>),
    function<"in_array($needle, $haystack, $strict=)">(search<false>), // also compiled in place: vorn_gen_builtin.cpp
    function<"array_search($needle, $haystack, $strict=)">(search<true>),
    function<"count($var, $mode=)">(fn_count), // also compiled in place: vorn_gen_builtin.cpp
    function<"sizeof($var, $mode=)">(fn_count),
    function_table_end,
};
