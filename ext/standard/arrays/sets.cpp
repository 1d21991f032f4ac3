// Intersections and differences: which elements of the first array the others have, all of them or none.
#include <algorithm>

#include "Vorn/base/vorn_sort.h"
#include "Vorn/runtime/vorn_api.h"
#include "elements.h"
#include "ext/standard/standard.h"
#include "sort.h"

namespace {

// How keys take part: not at all, found through the hash table, or judged by a callback. A
// callback may call different keys equal, which no lookup could find, so those functions walk over
// sorted copies instead.
enum class keys { ignored, looked_up, by_callback };
enum class values { ignored, as_text, by_callback };

// Returns 0 when the values have the same text.
int compare_texts(vval* a, vval* b) {
    // Two integers have the same text only if they are equal, so no text is made for them. The
    // answer for them is 0 or 1 and not an order: this must not be used for sorting.
    return a->is_long() && b->is_long() ? a->num != b->num : string_compare_function(a, b);
}

// The running function's arrays and what their values are compared by; null: not at all.
vorn_array* look_up(std::span<vval> lists, vorn_value_compare_func compare, bool want_difference) {
    vorn_array *first = lists[0].arr, *result = vorn_new_array();
    auto is_in = [=](const vorn_array* list, const vorn_hash_bucket& element) {
        vval* found = kiv_find_same_key(list, element);
        // Without a comparison, the key alone decides.
        return found && (!compare || compare(const_cast<vval*>(&element.val), found) == 0);
    };
    for (const vorn_hash_bucket& element : vorn_each(first)) {
        // One condition serves both: a difference drops an element that is in any other list, an
        // intersection one that is missing from any. From {a: 1, b: 2} and {a: 1, b: 3}, compared
        // by text, the difference keeps b and the intersection a.
        bool fails = std::ranges::any_of(lists.subspan(1),
                                         [&](const vval& list) { return is_in(list.arr, element) == want_difference; });
        if (!fails) kiv_add_same_key(result, element, kiv_shared_value(element, first));
    }
    return result;
}

// A comparison and the callback that it asks, if any.
struct comparator {
    vorn_bucket_compare_func compare = nullptr;
    vorn_callable* callback = nullptr;

    int operator()(const vorn_hash_bucket* a, const vorn_hash_bucket* b) const {
        if (!callback) return compare(a, b);
        // The comparison has no parameter for the callback, so it is swapped in for this one call
        // and out again. A walk may use one callback for keys and another for values, in turns.
        kiv_swap_comparator(callback);
        int order = compare(a, b);
        kiv_swap_comparator(callback);
        return order;
    }
};

// Copies of a list's elements in order, and how far the walk has come.
struct sorted_list {
    // `begin` stays at the start of the block, to free it by and for `has_key`; only `at` moves.
    vorn_hash_bucket *begin, *at, *end;

    bool is_over() const { return at == end; }
};

sorted_list sort_list(const vorn_array* list, const comparator& order) {
    auto* elements = emalloc_array<vorn_hash_bucket>(list->count);
    vorn_hash_bucket* end = elements;
    // The elements are copied as they are, with no count raised: they are on loan from the list,
    // and only the block is freed later.
    for (const vorn_hash_bucket& element : vorn_each(list)) *end++ = element;
    // One swap covers the whole sort, which calls the bare comparison and not the comparator's
    // operator.
    if (order.callback) kiv_swap_comparator(order.callback);
    vorn_sort(elements, list->count, sizeof *elements, reinterpret_cast<vorn_sort_compare_func>(order.compare),
              vorn_hash_bucket_swap);
    if (order.callback) kiv_swap_comparator(order.callback);
    return {elements, elements, end};
}

// By values only, by keys only, or by both: then `order` is that of the keys and `also` compares values.
struct sorted_walk {
    vorn_array* result;
    sorted_list first;
    std::span<sorted_list> others;
    comparator order;
    comparator also;
    bool by_value;

    // Ends the treatment of the current element. Others with the same value go the same way.
    void finish(bool is_kept) {
        // With 1, 1, 2 sorted by value, what was found for the first 1 holds for the second. By
        // keys, each element is judged by itself, as its value may differ. At least one step is
        // taken, so `first.at - 1` exists.
        do {
            if (!is_kept) kiv_delete_same_key(result, *first.at);
            ++first.at;
        } while (by_value && !first.is_over() && order(first.at - 1, first.at) == 0);
    }

    // Moves the other list on to where the current element would be. 0: it is there.
    int advance(sorted_list& other) {
        // Starts as "not there", for a list that is over already. After the loop, 0 is a match,
        // less than 0 means that the other list has gone past the place, and more than 0 that it
        // has ended.
        int c = 1;
        while (!other.is_over() && (c = order(first.at, other.at)) > 0) ++other.at;
        // The keys are equal but the values are not, which counts as not there.
        if (c == 0 && also.compare && also(first.at, other.at) != 0) c = 1;
        return c;
    }

    void intersect() {
        // Sorted by value, 1, 3, 3, 7 against 3, 5: 1 is deleted as it comes before 3, both 3s
        // stay, and 7 is deleted as the other list ends.
        while (!first.is_over()) {
            int c = 0;
            for (sorted_list& other : others) {
                c = advance(other);
                // The current element is greater than all that this list had left, and so are
                // those after it: none of them can be in all lists.
                if (other.is_over()) {
                    while (!first.is_over()) kiv_delete_same_key(result, *first.at++);
                    return;
                }
                if (c == 0) {
                    // The match can be left behind, even if a later list lacks the value: equal
                    // elements of the first list are then deleted together in the loop below.
                    ++other.at;
                    continue;
                }
                // By value, whatever comes before the other list's current element is missing
                // there, too, and goes without asking the other lists.
                do kiv_delete_same_key(result, *first.at++);
                while (by_value && !first.is_over() && order(first.at, other.at) < 0);
                break;
            }
            if (c == 0) finish(true);
        }
    }

    // Keys are looked for from the start each time: their callback may tell only whether two are equal.
    bool has_key(const sorted_list& other) {
        // The first equal key settles it: if its value differs, no further element is tried.
        for (const vorn_hash_bucket* element = other.begin; element != other.end; ++element)
            if (order(first.at, element) == 0) return !also.compare || also(first.at, element) == 0;
        return false;
    }

    bool has_value(sorted_list& other) {
        if (advance(other) != 0) return false;
        ++other.at;
        return true;
    }

    void subtract() {
        // The search stops at the first list that has the element. Lists that were not asked lag
        // behind, and `advance` brings them up when they are next needed.
        while (!first.is_over())
            finish(std::ranges::none_of(
                others, [this](sorted_list& other) { return by_value ? has_value(other) : has_key(other); }));
    }
};

vorn_array* walk_sorted(std::span<vval> lists, const comparator& by_key, const comparator& by_value,
                        bool want_difference) {
    // Keys lead if they are compared; values are then checked only where keys are equal. All lists
    // must be sorted by this same order.
    const comparator& order = by_key.compare ? by_key : by_value;
    auto* sorted = emalloc_array<sorted_list>(lists.size());
    for (size_t i = 0; i < lists.size(); i++) sorted[i] = sort_list(lists[i].arr, order);
    // Elements are deleted from a duplicate of the first array, so the result keeps that array's
    // order and keys, not the sorted order.
    sorted_walk walk{vorn_array_dup(lists[0].arr),
                     sorted[0],
                     {sorted + 1, lists.size() - 1},
                     order,
                     by_key.compare ? by_value : comparator{},
                     !by_key.compare};
    want_difference ? walk.subtract() : walk.intersect();
    for (size_t i = 0; i < lists.size(); i++) _efree(sorted[i].begin);
    _efree(sorted);
    return walk.result;
}

// A single value is compared with the others one by one.
vorn_array* subtract_from_one(vorn_array* single, std::span<vval> others) {
    kiv_text_key wanted(*vorn_each(single).begin());
    // Stops at the first equal text, so the elements after it are not converted.
    bool is_found = std::ranges::any_of(others, [=](const vval& list) {
        for (const vorn_hash_bucket& element : vorn_each(list.arr)) {
            kiv_text_key key(element);
            bool is_same = key == wanted;
            key.release();
            if (is_same) return true;
        }
        return false;
    });
    wanted.release();
    // Nothing is built: the answer is the shared empty array or the given one, held once more.
    return is_found ? const_cast<vorn_array*>(&vorn_empty_array) : kiv_one_more_holder(single);
}

vorn_array* subtract_texts(std::span<vval> lists) {
    vorn_array* first = lists[0].arr;
    auto others = lists.subspan(1);
    if (first->count == 0) return const_cast<vorn_array*>(&vorn_empty_array);
    if (first->count == 1) return subtract_from_one(first, others);
    uint64_t excluded_count = 0;
    for (const vval& other : others) excluded_count += other.arr->count;
    // The other arrays are all empty, so the first one is the answer, without converting any of
    // its values.
    if (excluded_count == 0) return kiv_one_more_holder(first);

    vorn_array excluded;
    kiv_init_text_set(&excluded, excluded_count);
    // All other arrays go into one set, so each element of the first is looked up just once: [a,
    // b, c] without [b] and [c, d] is tested against {b, c, d} and leaves {0: a}.
    for (const vval& other : others)
        for (const vorn_hash_bucket& element : vorn_each(other.arr)) kiv_add_text(&excluded, element);
    vorn_array* result = vorn_new_array(first->count);
    for (const vorn_hash_bucket& element : vorn_each(first)) {
        kiv_text_key key(element);
        if (!key.is_in(&excluded)) kiv_add_same_key(result, element, kiv_shared_value(element, first));
        key.release();
    }
    vorn_hash_destroy(&excluded);
    return result;
}

// Whether the values become texts without a notice or a method call, so that nobody can tell how often that is done.
bool converts_quietly(const vval& list) {
    for (const vorn_hash_bucket& element : vorn_each(list.arr))
        if (vval_deref(&element.val)->tag > VVAL_STRING) return false;
    return true;
}

vorn_array* intersect_texts(std::span<vval> lists) {
    vorn_array* result = vorn_array_dup(lists[0].arr);
    // Each array thins out what the ones before it left: [a, b, c] with [b, c] and then [c]
    // becomes {1: b, 2: c} and then {2: c}. A value that stays is converted again for each array,
    // hence the test with `converts_quietly`.
    for (const vval& other : lists.subspan(1)) {
        vorn_array texts;
        kiv_init_text_set(&texts, other.arr->count);
        for (const vorn_hash_bucket& element : vorn_each(other.arr)) kiv_add_text(&texts, element);
        for (vorn_hash_bucket& element : vorn_each(result)) {
            kiv_text_key key(element);
            if (!key.is_in(&texts)) vorn_hash_del_bucket(result, &element);
            key.release();
        }
        vorn_hash_destroy(&texts);
    }
    return result;
}

enum result_kind { INTERSECT, DIFFERENCE };

template <result_kind Kind, keys Keys, values Values> void set_function(vorn_execute_data* frame, vval* return_value) {
    constexpr bool asks_for_keys = Keys == keys::by_callback, asks_for_values = Values == values::by_callback;
    // Two arrays and the callbacks: with one for keys and one for values, 4 arguments are needed.
    constexpr int required = 2 + asks_for_keys + asks_for_values;
    const int given = static_cast<int>(frame->num_args());
    if (given < required) return kiv_warn("at least %d parameters are required, %d given", required, given);
    std::span<vval> lists;
    vorn_callable key_callback, value_callback;
    bool is_read;
    // With two callbacks, the one for values comes first.
    if constexpr (asks_for_keys && asks_for_values) is_read = read_args(frame, lists, value_callback, key_callback);
    else if constexpr (asks_for_keys) is_read = read_args(frame, lists, key_callback);
    else if constexpr (asks_for_values) is_read = read_args(frame, lists, value_callback);
    else is_read = read_args(frame, lists);
    if (!is_read || !kiv_require_arrays(lists)) return;

    if constexpr (Keys == keys::looked_up && asks_for_values) {
        // Swapped in once for the whole lookup, as only this callback is asked: keys are found by
        // hash. The second swap must follow on the way out.
        kiv_swap_comparator(&value_callback);
        return_value->set_array(look_up(lists, kiv_compare_cells_by_callback, Kind == DIFFERENCE));
        kiv_swap_comparator(&value_callback);
    } else if constexpr (Keys == keys::looked_up) {
        auto compare = Values == values::as_text ? compare_texts : nullptr;
        return_value->set_array(look_up(lists, compare, Kind == DIFFERENCE));
    } else if constexpr (Kind == DIFFERENCE && Keys == keys::ignored && Values == values::as_text) {
        return_value->set_array(subtract_texts(lists));
    } else if (Keys == keys::ignored && Values == values::as_text && std::ranges::all_of(lists, converts_quietly)) {
        return_value->set_array(intersect_texts(lists));
    } else {
        // What is left is walked in sorted order: functions with a key callback, those with a
        // value callback that ignore keys, and text intersections whose values do not convert
        // quietly. An empty comparator means that this side does not count.
        comparator by_key, by_value;
        if (asks_for_keys) by_key = {kiv_compare_keys_by_callback, &key_callback};
        if (asks_for_values) by_value = {kiv_compare_values_by_callback, &value_callback};
        else if (Values == values::as_text) by_value = {kiv_sort_value_comparator(SORT_STRING, false), nullptr};
        return_value->set_array(walk_sorted(lists, by_key, by_value, Kind == DIFFERENCE));
    }
}

} // namespace

extern const vorn_function_entry kiv_functions_array_sets[] = {
    function<"array_intersect($arr1, ...$arrays+)">(set_function<INTERSECT, keys::ignored, values::as_text>),
    function<"array_intersect_key($arr1, ...$arrays+)">(set_function<INTERSECT, keys::looked_up, values::ignored>),
    function<"array_intersect_ukey($arr1, $arr2, $key_callback)">(
        set_function<INTERSECT, keys::by_callback, values::ignored>),
    function<"array_uintersect($arr1, $arr2, $value_callback)">(
        set_function<INTERSECT, keys::ignored, values::by_callback>),
    function<"array_intersect_assoc($arr1, ...$arrays+)">(set_function<INTERSECT, keys::looked_up, values::as_text>),
    function<"array_intersect_uassoc($arr1, $arr2, $key_callback)">(
        set_function<INTERSECT, keys::by_callback, values::as_text>),
    function<"array_uintersect_assoc($arr1, $arr2, $value_callback)">(
        set_function<INTERSECT, keys::looked_up, values::by_callback>),
    function<"array_uintersect_uassoc($arr1, $arr2, $value_callback, $key_callback)">(
        set_function<INTERSECT, keys::by_callback, values::by_callback>),
    function<"array_diff($arr1, ...$arrays+)">(set_function<DIFFERENCE, keys::ignored, values::as_text>),
    function<"array_diff_key($arr1, ...$arrays+)">(set_function<DIFFERENCE, keys::looked_up, values::ignored>),
    function<"array_diff_ukey($arr1, $arr2, $key_callback)">(
        set_function<DIFFERENCE, keys::by_callback, values::ignored>),
    function<"array_udiff($arr1, $arr2, $value_callback)">(
        set_function<DIFFERENCE, keys::ignored, values::by_callback>),
    function<"array_diff_assoc($arr1, ...$arrays+)">(set_function<DIFFERENCE, keys::looked_up, values::as_text>),
    function<"array_diff_uassoc($arr1, $arr2, $key_callback)">(
        set_function<DIFFERENCE, keys::by_callback, values::as_text>),
    function<"array_udiff_assoc($arr1, $arr2, $value_callback)">(
        set_function<DIFFERENCE, keys::looked_up, values::by_callback>),
    function<"array_udiff_uassoc($arr1, $arr2, $value_callback, $key_callback)">(
        set_function<DIFFERENCE, keys::by_callback, values::by_callback>),
    function_table_end,
};
