/*
 * Implements script functions that look at an array's keys and values, reorder them, or build a
 * new array from them. Each wrapper reads its arguments from the frame and returns at once if that
 * fails. It then does the work itself or passes it to the helpers and the extern "C" functions
 * below. Those functions may return the given array with one more holder or the shared empty
 * array, so wrappers hand such results over with set_array and keep set_new_array for tables just
 * made. The table at the end ties script signatures to the wrappers.
 */
#include "keys.h"

#include "Vorn/base/vorn_sort.h"
#include "Vorn/runtime/vorn_api.h"
#include "elements.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/transform.h"
#include "merge.h"
#include "sort.h"
#include "walk.h"

namespace {

// Limits the elements added by one call, not the size of the result: a list of two million can
// still grow by this many.
constexpr uint64_t max_padding = 1048576;

// A removed element can leave an undefined slot that `used` still counts and `count` doesn't. With
// the middle one of three gone, used is 3 and count is 2.
bool has_holes(const vorn_array* list) { return list->used != list->count; }

void fn_array_keys(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    vval* wanted = nullptr;
    bool strict = false;
    if (!read_args(frame, list, OPTIONAL, wanted, strict)) return;
    // An empty list can hold no match, so it takes the short way even when a value is searched
    // for.
    if (!wanted || !list->count) return return_value->set_array(kiv_array_keys(list));
    wanted = vval_deref(wanted);
    vorn_array* keys = vorn_new_array();
    kiv_find_value(list, wanted, strict, keys);
    return_value->set_new_array(keys);
}

// `go` sets the position to one end of the list. The position is a local variable, so the array's
// own internal pointer stays where it is.
template <void (*go)(const vorn_array*, vorn_hash_position*)>
void fn_end_key(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, list)) return;
    vorn_hash_position at;
    go(list, &at);
    vorn_hash_get_current_key_vval_ex(list, return_value, &at);
}

// Keys that become equal collapse, and the later value wins: in lower case, ["A" => 1, "a" => 2]
// gives ["a" => 2]. That is why elements are stored with update and not as surely new.
void fn_array_change_key_case(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t wanted = CASE_LOWER;
    if (!read_args(frame, list, OPTIONAL, wanted)) return;
    vorn_array* changed = vorn_new_array(list->count);
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        vval value = kiv_shared_value(element, list);
        if (!element.key) {
            vorn_hash_index_update(changed, element.h, &value);
            continue;
        }
        // Any number other than CASE_LOWER means upper case. The key returned is held here and has
        // to be released once the table has stored it.
        vorn_string* key = wanted == CASE_LOWER ? kiv_string_tolower(element.key) : kiv_string_toupper(element.key);
        vorn_hash_update(changed, key, &value);
        vorn_string_release(key);
    }
    return_value->set_new_array(changed);
}

void fn_array_values(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (read_args(frame, list)) return_value->set_array(kiv_array_values(list));
}

void fn_array_count_values(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, list)) return;
    vorn_array* counts = vorn_new_array();
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        const vval* value = vval_deref(&element.val);
        if (!value->is_long() && !value->is_string()) {
            kiv_warn("Can only count STRING and INTEGER values!");
            continue;
        }
        vval one = vorn_long_value(1);
        // The symtable calls treat the text of a whole number as that number, so [5, "5", "a"]
        // gives [5 => 2, "a" => 1]. The cell found lies in the table itself and is counted up in
        // place.
        vval* count =
            value->is_long() ? vorn_hash_index_find(counts, value->num) : vorn_symtable_find(counts, value->str);
        if (count) ++count->num;
        else if (value->is_long()) vorn_hash_index_add_new(counts, value->num, &one);
        else vorn_symtable_update(counts, value->str, &one);
    }
    return_value->set_new_array(counts);
}

// When a value occurs twice, its last key remains: ["a" => 1, "b" => 1] becomes [1 => "b"].
void fn_array_flip(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, list)) return;
    vorn_array* flipped = vorn_new_array(list->count);
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        const vval* value = vval_deref(&element.val);
        vval key = kiv_key_value(element);
        if (value->is_long()) {
            vorn_hash_index_update(flipped, value->num, &key);
        } else if (value->is_string()) {
            vorn_symtable_update(flipped, value->str, &key);
        } else {
            // The key was made before the value's type was known. The other branches hand it to
            // the table; here nobody takes it.
            vval_release(&key);
            kiv_warn("Can only flip STRING and INTEGER values!");
        }
    }
    return_value->set_new_array(flipped);
}

void fn_array_reverse(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    bool preserve_keys = false;
    if (read_args(frame, list, OPTIONAL, preserve_keys))
        return_value->set_array(kiv_array_reverse(list, preserve_keys));
}

void fn_array_unique(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t flags = SORT_STRING;
    if (read_args(frame, list, OPTIONAL, flags)) return_value->set_array(kiv_array_unique(list, flags));
}

void fn_array_pad(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t size;
    vval* padding;
    if (!read_args(frame, list, size, padding)) return;
    // Negating after the cast keeps the smallest 64-bit integer defined: its magnitude, 2^63, fits
    // the unsigned type but not the signed one.
    const uint64_t wanted = size < 0 ? -static_cast<uint64_t>(size) : static_cast<uint64_t>(size);
    // A size of 0 always ends here, so below this point the size is either positive or negative.
    if (wanted <= list->count) return return_value->set_array(kiv_one_more_holder(list));
    const uint64_t missing = wanted - list->count;
    if (missing > max_padding) {
        kiv_warn("You may only pad up to %d elements at a time", static_cast<int>(max_padding));
        return return_value->set_false();
    }

    vorn_array* padded = vorn_new_array(static_cast<uint32_t>(wanted));
    auto pad = [&] {
        for (uint64_t i = 0; i < missing; i++) {
            vval value;
            vval_copy_deref(&value, padding);
            vorn_hash_next_index_insert_new(padded, &value);
        }
    };
    // The sign chooses the side. For three elements and a size of -5, two padding values go in
    // before the list is merged; for 5, they follow it. The new elements take the next free index,
    // so this order decides their keys.
    if (size < 0) pad();
    kiv_array_merge(padded, list);
    if (size > 0) pad();
    return_value->set_new_array(padded);
}

// A column's name, made an integer or a string. False when it can't be one.
bool take_column_name(vval*& name, const char* which) {
    // Null is a valid choice: without a column name the whole row is taken, without an index name
    // the values are appended.
    if (!name) return true;
    name = vval_deref(name);
    switch (name->tag) {
    case VVAL_LONG:
    case VVAL_STRING: return true;
    case VVAL_DOUBLE: convert_to_long(name); return true;
    // The conversion can run script code that throws. The caller then gets false with the
    // exception still pending, and no warning is added.
    case VVAL_OBJECT: convert_to_string(name); return !executor_globals.exception;
    default: kiv_warn("The %s key should be either a string or an integer", which); return false;
    }
}

// What the row holds under this name, as a value that is the caller's; undefined when it has nothing there.
vval column_of(vval* row, vval* name) {
    vval value;
    value.set_undef();
    if (row->is_array()) {
        const vval* found =
            name->is_string() ? vorn_symtable_find(row->arr, name->str) : vorn_hash_index_find(row->arr, name->num);
        found = vorn_hash_through_indirect(const_cast<vval*>(found));
        if (found) vval_copy_deref(&value, found);
    } else if (row->is_object()) {
        const vorn_object_handlers* handlers = row->obj->handlers;
        if (!handlers->has_property || !handlers->read_property) return value;
        // Both checks must fail before the property counts as absent; the value then stays
        // undefined and the caller drops the row or appends its value.
        if (!handlers->has_property(row, name, 2, nullptr) && !handlers->has_property(row, name, 0, nullptr))
            return value;
        vval made_now;
        made_now.set_undef();
        vval* read = handlers->read_property(row, name, FETCH_R, nullptr, &made_now);
        if (read) vval_copy_deref(&value, read);
        // The handler may answer with a cell of its own or with made_now. Only in the second case
        // is there a temporary to release, and only after its value has been copied.
        if (read == &made_now) vval_release(&made_now);
    }
    return value;
}

// Stores under the key that the value stands for; what stands for none is appended.
void store_by_value(vorn_array* to, vval* key, vval value) {
    switch (key->tag) {
    case VVAL_STRING: vorn_symtable_update(to, key->str, &value); break;
    case VVAL_NULL: vorn_hash_update(to, vorn_empty_string, &value); break;
    case VVAL_LONG:
    case VVAL_DOUBLE:
    case VVAL_FALSE:
    case VVAL_TRUE:
    case VVAL_RESOURCE: vorn_hash_index_update(to, vval_get_long(key), &value); break;
    case VVAL_OBJECT: {
        vorn_string* text = vval_get_string(key);
        vorn_symtable_update(to, text, &value);
        vorn_string_release(text);
        break;
    }
    // Undefined and array values arrive here, so a row that lacks the index still keeps its place
    // in the result.
    default: kiv_append(to, value);
    }
}

// Later rows overwrite earlier ones with the same index. Taking "n" by "id" from [["id" => 3, "n"
// => "x"], ["id" => 3, "n" => "y"], ["n" => "z"]] stores "x" under 3, replaces it with "y", then
// appends "z" under 4.
void fn_array_column(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    vval *column_key, *index_key = nullptr;
    if (!read_args(frame, list, or_null(column_key), OPTIONAL, or_null(index_key))) return;
    if (!take_column_name(column_key, "column") || !take_column_name(index_key, "index"))
        return return_value->set_false();

    vorn_array* result = vorn_new_array(list->count);
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        // Property handlers and conversions can throw. The loop then stops, and what was gathered
        // so far is still handed over, so that the table has an owner.
        if (executor_globals.exception) break;
        vval row, value;
        // The row gets a holder of its own, which keeps it alive while its handlers run script
        // code; it is released at the end of the round.
        vval_copy_deref(&row, &element.val);
        if (column_key) value = column_of(&row, column_key);
        else vval_copy(&value, &row);
        if (!value.is_undef()) {
            vval index = index_key ? column_of(&row, index_key) : vval{};
            store_by_value(result, &index, value);
            vval_release(&index);
        }
        vval_release(&row);
    }
    return_value->set_new_array(result);
}

// By their text, in one pass.
vorn_array* unique_texts(vorn_array* list) {
    vorn_array seen;
    kiv_init_text_set(&seen, list->count);
    vorn_array* result = vorn_new_array();
    // The first element with a given text is kept under its own key: [1, "1", "a"] gives [0 => 1,
    // 2 => "a"]. Keys are unique within the list, so they are surely new in the result.
    for (const vorn_hash_bucket& element : vorn_each(list))
        if (kiv_add_text(&seen, element)) kiv_add_same_key(result, element, kiv_shared_value(element, list));
    vorn_hash_destroy(&seen);
    return result;
}

// The bucket must stay the first member: the sort passes pointers to whole records to a comparator
// that expects buckets. The position records the original order, which sorting loses.
struct numbered_element {
    vorn_hash_bucket element;
    uint64_t position;
};

// Sorting brings equal values together, and all but the earliest of each group are deleted from a
// copy of the list. The records are plain copies of buckets that own nothing; the untouched list
// keeps their values alive, so freeing the block is enough.
vorn_array* unique_by_order(vorn_array* list, vorn_bucket_compare_func compare) {
    vorn_array* result = vorn_array_dup(list);
    auto* sorted = emalloc_array<numbered_element>(list->count);
    uint32_t count = 0;
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        sorted[count] = {element, count};
        ++count;
    }
    vorn_sort(sorted, count, sizeof *sorted, reinterpret_cast<vorn_sort_compare_func>(compare),
              kiv_swap_records<numbered_element>);
    const numbered_element* first = sorted;
    for (const numbered_element* next = sorted + 1; next < sorted + count; ++next) {
        if (compare(&first->element, &next->element) != 0) {
            first = next;
            continue;
        }
        const numbered_element* later = next;
        // `first` must remain the earliest of its group. If [2, 1, 2.0] is sorted numerically to
        // 1, 2.0, 2, the last step finds position 2 before position 0: 2 becomes `first`, and key
        // 2 of 2.0 is deleted, leaving [0 => 2, 1 => 1].
        if (first->position > next->position) later = std::exchange(first, next);
        kiv_delete_same_key(result, later->element);
    }
    _efree(sorted);
    return result;
}

} // namespace

extern "C" {

vorn_array* kiv_array_keys(vorn_array* list) {
    if (!list->count) return kiv_one_more_holder(list);
    kiv_list_writer keys{list->count};
    for (const vorn_hash_bucket& element : vorn_each(list)) keys.add(kiv_key_value(element));
    return keys.end();
}

vorn_array* kiv_array_values(vorn_array* list) {
    if (!list->count) return const_cast<vorn_array*>(&vorn_empty_array);
    // Such an array already has the keys 0 to count - 1 in order and can be shared. next_free
    // matters as well: if it were 3 with two elements, a value appended to the result would land
    // under 3 instead of 2.
    if (list->is_packed() && !has_holes(list) && list->next_free == list->count) return kiv_one_more_holder(list);
    kiv_list_writer values{list->count};
    for (const vorn_hash_bucket& element : vorn_each(list)) values.add(kiv_shared_value(element, list));
    return values.end();
}

vorn_array* kiv_array_reverse(vorn_array* list, bool preserve_keys) {
    if (!list->count) return const_cast<vorn_array*>(&vorn_empty_array);
    if (list->is_packed() && !preserve_keys) {
        kiv_list_writer reversed{list->count};
        // Counts down from `used`, not `count`, because holes take up slots too. They are skipped,
        // since the writer numbers whatever it is given.
        for (uint32_t i = list->used; i-- > 0;)
            if (!list->data[i].val.is_undef()) reversed.add(kiv_shared_value(list->data[i], list));
        return reversed.end();
    }
    vorn_array* reversed = vorn_new_array(list->count);
    for (uint32_t i = list->used; i-- > 0;) {
        const vorn_hash_bucket& element = list->data[i];
        if (element.val.is_undef()) continue;
        vval value = kiv_shared_value(element, list);
        // String keys always survive, while integer keys are renumbered unless they are to be
        // preserved: ["a" => 1, 5 => 2, 6 => 3] becomes [0 => 3, 1 => 2, "a" => 1].
        if (element.key || preserve_keys) kiv_add_same_key(reversed, element, value);
        else vorn_hash_next_index_insert_new(reversed, &value);
    }
    return reversed;
}

// The result is the caller's to release, whether it is the same array or a new one. Comparison as
// strings needs no sorting; other flags take the comparator's idea of equality.
vorn_array* kiv_array_unique(vorn_array* list, int64_t sort_flags) {
    if (list->count <= 1) return kiv_one_more_holder(list);
    if (sort_flags == SORT_STRING) return unique_texts(list);
    return unique_by_order(list, kiv_sort_value_comparator(sort_flags, false));
}
}

// The parameters in each signature stand in the order in which the wrapper reads them, and those
// marked with = are the ones it reads after OPTIONAL. Change both together.
extern const vorn_function_entry kiv_functions_array_keys[] = {
    function<"array_keys($arg, $search_value=, $strict=)">(fn_array_keys),
    function<"array_key_first($arg)">(fn_end_key<vorn_hash_internal_pointer_reset_ex>),
    function<"array_key_last($arg)">(fn_end_key<vorn_hash_internal_pointer_end_ex>),
    function<"array_values($arg)">(fn_array_values),
    function<"array_count_values($arg)">(fn_array_count_values),
    function<"array_column($arg, $column_key, $index_key=)">(fn_array_column),
    function<"array_reverse($input, $preserve_keys=)">(fn_array_reverse),
    function<"array_pad($arg, $pad_size, $pad_value)">(fn_array_pad),
    function<"array_flip($arg)">(fn_array_flip),
    function<"array_change_key_case($input, $case=)">(fn_array_change_key_case),
    function<"array_unique($arg, $flags=)">(fn_array_unique),
    function_table_end,
};
