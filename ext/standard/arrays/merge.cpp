/*
 * Merges and replaces arrays, for scripts and for C callers. `combine` builds a result of its own
 * from the first array, renumbered by `start_merged` or duplicated by `start_replaced`, and gives
 * each further array to an adder that changes the result in place. The recursive adders go down
 * into nested arrays and first make the destination's nested value its own, so that arrays shared
 * with others are not written to. Arrays on the way down stay marked until the way back: meeting a
 * marked one means a cycle, which `answer` turns into a warning and 0.
 */
#include "merge.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/runtime/vorn_api.h"
#include "elements.h"
#include "ext/standard/standard.h"

namespace {

// Makes the element's value its own: what it shares with others stays as it is.
void make_own(vval* cell) {
    if (cell->is_reference()) {
        vval inner;
        vval_copy_deref(&inner, cell);
        vval_replace(cell, &inner);
    }
    if (cell->is_array()) vval_separate(cell);
}

// An array that is descended into is marked and held. Immutable ones are not: they hold no cycles.
void start_walk(vorn_array* array) {
    if (array->is_immutable()) return;
    ++array->gc.refcount;
    vorn_set_mark(&array->gc);
}
void end_walk(vorn_array* array) {
    if (array->is_immutable()) return;
    // The mark goes first, while the array is still held: the release may free it.
    vorn_remove_mark(&array->gc);
    vorn_release(&array->gc);
}
bool is_walked(const vorn_array* array) { return vorn_is_marked(&array->gc); }

int answer(bool is_sound) {
    if (!is_sound) kiv_warn("recursion detected");
    return is_sound;
}

// These answer false when they were led back into an array that they are in.
bool merge_recursively(vorn_array* destination, vorn_array* source);

void make_array(vval* cell) {
    bool was_null = cell->is_null();
    convert_to_array(cell);
    vval_separate(cell); // an object's properties are still the object's
    // Null has become an empty array by now, so it is put back as an element: null joined with 5
    // gives [null, 5].
    if (was_null) kiv_append(cell->arr, vorn_null_value());
}

bool join(vval* cell, const vval* value) {
    vval* present = vval_deref(cell);
    vorn_array* walked = present->is_array() ? present->arr : nullptr;
    if (walked && is_walked(walked)) return false;
    // The array is marked and held only after this. A count raised earlier would make an array
    // that only the element holds look shared, and it would be copied for nothing.
    make_own(cell);
    if (walked) start_walk(walked); // others hold it still, or it is the element's own
    else make_array(cell);

    vval added;
    vval_copy_deref(&added, value);
    vorn_snapshot_globals(&added);
    bool is_sound = true;
    if (added.is_object()) convert_to_array(&added);
    if (added.is_array()) {
        is_sound = merge_recursively(cell->arr, added.arr);
        vval_release(&added);
    } else {
        kiv_append(cell->arr, added);
    }
    if (walked) end_walk(walked);
    return is_sound;
}

bool merge_recursively(vorn_array* destination, vorn_array* source) {
    kiv_check_nesting();
    // Only string keys can meet: {a: 1, 0: x} merged with {a: 2, 0: y} gives {a: [1, 2], 0: x, 1:
    // y}.
    for (const vorn_hash_bucket& element : vorn_each(source)) {
        vval* present = element.key ? vorn_hash_find(destination, element.key) : nullptr;
        if (present) {
            if (!join(present, &element.val)) return false;
        } else if (element.key) {
            kiv_add_same_key(destination, element, kiv_shared_value(element, source));
        } else {
            kiv_append(destination, kiv_shared_value(element, source));
        }
    }
    return true;
}

bool replace_recursively(vorn_array* destination, vorn_array* source) {
    kiv_check_nesting();
    for (vorn_hash_bucket& element : vorn_each(source)) {
        vval* value = vval_deref(&element.val);
        vval* present = value->is_array() ? kiv_find_same_key(destination, element) : nullptr;
        // Unless both sides are arrays, the source's value takes the place of the old one. {a: {x:
        // 1, y: 2}} with {a: {y: 3}} gives {a: {x: 1, y: 3}}.
        if (!present || !vval_deref(present)->is_array()) {
            kiv_update_same_key(destination, element, kiv_shared_value(element, source));
            continue;
        }
        if (is_walked(value->arr) || is_walked(vval_deref(present)->arr)) return false;
        // If both sides share one array, this gives the destination its own copy, so the walk does
        // not write to what it reads.
        make_own(present);
        vorn_array *inner = present->arr, *inner_source = value->arr;
        start_walk(inner);
        start_walk(inner_source);
        vval elements;
        vval_copy(&elements, value);
        vorn_snapshot_globals(&elements);
        bool is_sound = replace_recursively(inner, elements.arr);
        vval_release(&elements);
        // Both marks come off before a failure is passed on, so that none stays behind.
        end_walk(inner_source);
        end_walk(inner);
        if (!is_sound) return false;
    }
    return true;
}

int replace(vorn_array* destination, vorn_array* source) {
    vorn_hash_merge(destination, source, vval_add_ref, true);
    return 1;
}

vorn_array* start_merged(vorn_array* first, std::span<vval> all) {
    uint64_t count = 0;
    for (const vval& list : all) count += list.arr->count;
    vorn_array* result = vorn_new_array(kiv_table_size(count));
    // Merging into an empty array renumbers the first one, too: {5: a} becomes {0: a}.
    kiv_array_merge(result, first);
    return result;
}
vorn_array* start_replaced(vorn_array* first, std::span<vval>) { return vorn_array_dup(first); }

template <auto start, int (*add)(vorn_array* destination, vorn_array* source)>
void combine(vorn_execute_data* frame, vval* return_value) {
    std::span<vval> lists;
    if (!read_args(frame, at_least_one(lists)) || !kiv_require_arrays(lists)) return;
    vorn_array* result = start(lists[0].arr, lists);
    // The adder's answer is not used: after a recursion warning the remaining arrays are still
    // added.
    for (const vval& list : lists.subspan(1)) add(result, list.arr);
    return_value->set_new_array(result);
}

} // namespace

extern "C" {

int kiv_array_merge(vorn_array* destination, vorn_array* source) {
    // Keys within one array are distinct, so what goes into an empty destination needs no search
    // for an earlier element.
    const bool was_empty = destination->used == 0;
    if (source->is_packed() && (destination->is_packed() || !destination->is_initialized())) {
        vorn_hash_extend(destination, kiv_table_size(uint64_t{destination->used} + source->count), true);
        // Holes in the source are closed, those in the destination stay. With 3 slots used, a
        // source of a, hole, b fills slots 3 and 4, and `used` and `next_free` become 5.
        uint32_t at = destination->used;
        for (const vorn_hash_bucket& element : vorn_each(source)) {
            vorn_hash_bucket* to = destination->data + at;
            vorn_hash_copy_element(&to->val, &element.val, source);
            to->h = at++;
            to->key = nullptr;
        }
        destination->used = at;
        destination->count += source->count;
        destination->next_free = at;
        destination->internal_pointer = 0;
        return 1;
    }
    for (const vorn_hash_bucket& element : vorn_each(source)) {
        vval value = kiv_shared_value(element, source);
        if (!element.key) kiv_append(destination, value);
        else if (was_empty) vorn_hash_add_new(destination, element.key, &value);
        else vorn_hash_update(destination, element.key, &value);
    }
    return 1;
}

int kiv_array_merge_recursive(vorn_array* destination, vorn_array* source) {
    return answer(merge_recursively(destination, source));
}

int kiv_array_replace_recursive(vorn_array* destination, vorn_array* source) {
    return answer(replace_recursively(destination, source));
}
}

extern const vorn_function_entry kiv_functions_array_merge[] = {
    function<"array_merge($arr1, ...$arrays)">(combine<start_merged, kiv_array_merge>),
    function<"array_merge_recursive($arr1, ...$arrays)">(combine<start_merged, kiv_array_merge_recursive>),
    function<"array_replace($arr1, ...$arrays)">(combine<start_replaced, replace>),
    function<"array_replace_recursive($arr1, ...$arrays)">(combine<start_replaced, kiv_array_replace_recursive>),
    function_table_end,
};
