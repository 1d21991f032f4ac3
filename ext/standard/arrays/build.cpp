/*
 * Builds arrays and changes them in place: filling, ranges, shuffling, pushing and popping at
 * either end, splicing and slicing. Functions that remove single elements first move the value
 * out, then bring the array in order, and release a reference last, because a release may run
 * script code. Unshift and splice share one routine, which shifts values within a plain list or
 * else builds a new table and swaps its storage in. Splice and slice get their bounds from
 * kiv_clamp_section. Arrays can have holes and elements that stand for unset variables, so an
 * array's count, its used cells and its real elements are kept apart throughout.
 */
#include "build.h"

#include <algorithm>
#include <cmath>

#include "Vorn/vm/vorn_globals.h"
#include "elements.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// Keeps element counts within uint32_t. Even start + count in fn_array_fill, where start is less
// than count, stays below 2^32.
constexpr int64_t MAX_ELEMENTS = INT32_MAX;
constexpr const char* NEXT_IS_OCCUPIED = "Cannot add element to the array as the next element is already occupied";
constexpr const char* STEP_EXCEEDS_RANGE = "step exceeds the specified range";

void fn_array_fill(vorn_execute_data* frame, vval* return_value) {
    int64_t start, count;
    vval* value;
    if (!read_args(frame, start, count, value)) return;
    if (count == 0) return return_value->set_empty_array();
    // Set before the checks so that each warning below leaves false as the result.
    return_value->set_false();
    if (count < 0) return kiv_warn("Number of elements can't be negative");
    if (count > MAX_ELEMENTS) return kiv_warn("Too many elements");
    // The last key is start + count - 1 and must not pass INT64_MAX. The sum itself could
    // overflow, so the test is turned round: with start at INT64_MAX a count of 1 is accepted and
    // 2 is refused.
    if (start > INT64_MAX - count + 1) return kiv_warn(NEXT_IS_OCCUPIED);

    value = vval_deref(value);
    // A list with holes in front is worth it only while the holes are fewer than the elements. For
    // start 2 and count 3 it has 5 cells, of which 0 and 1 are holes.
    if (start >= 0 && start < count) {
        kiv_make_list(return_value, static_cast<uint32_t>(start + count), [=](vval* cell, uint32_t i) {
            if (i < start) cell->set_undef();
            else vval_move(cell, value);
        });
        // The holes don't count: 3 in that example, although 5 cells are used.
        return_value->arr->count = static_cast<uint32_t>(count);
    } else {
        array_init(return_value, static_cast<uint32_t>(count));
        vorn_hash_real_init_mixed(return_value->arr);
        // Negative and far-off starts come here. The first key is given, and the others follow
        // from the table's own next free key.
        vorn_hash_index_add_new(return_value->arr, start, value);
        for (int64_t i = 1; i < count; ++i) vorn_hash_next_index_insert_new(return_value->arr, value);
    }
    // Both branches stored the value without taking a hold, so all the holds are added here at
    // once.
    if (value->is_counted()) value->counted->refcount += static_cast<uint32_t>(count);
}

void fn_array_fill_keys(vorn_execute_data* frame, vval* return_value) {
    vorn_array* keys;
    vval* value;
    if (!read_args(frame, keys, value)) return;
    value = vval_deref(value);
    array_init(return_value, keys->count);
    for (vorn_hash_bucket& element : vorn_each(keys)) {
        vval* key = vval_deref(vval_follow(&element.val));
        if (key->is_long()) {
            vval_hold(value);
            // An update, not an add, because the keys may repeat; the later one then replaces the
            // earlier, and each insertion brings a hold of its own.
            vorn_hash_index_update(return_value->arr, key->num, value);
        } else {
            vorn_string* text = vval_get_string(key);
            vval_hold(value);
            vorn_symtable_update(return_value->arr, text, value);
            // The text was made or held for this round only, so it is let go once the table has
            // it.
            vorn_string_release(text);
        }
    }
}

// Warnings return with the false that fn_range has set. From 10 to 1 by 3 the span is 9 and the
// count 9 / 3 + 1 = 4, which gives 10, 7, 4, 1.
void integer_range(vval* return_value, int64_t low, int64_t high, double step) {
    auto by = static_cast<uint64_t>(step);
    // Subtracting as unsigned numbers is exact even from INT64_MIN to INT64_MAX, where a signed
    // difference would overflow.
    uint64_t span = low > high ? static_cast<uint64_t>(low) - high : static_cast<uint64_t>(high) - low;
    if (!by || (span && span < by)) return kiv_warn(STEP_EXCEEDS_RANGE);
    // The quotient is compared before 1 is added, since for the widest span and a step of 1 the
    // sum would wrap to 0.
    if (span / by >= MAX_ELEMENTS)
        return kiv_warn("The supplied range exceeds the maximum array size: start=%ld end=%ld", std::min(low, high),
                        std::max(low, high));
    uint64_t count = span / by + 1;
    // The negative step in unsigned arithmetic. low + i * by wraps as needed, and the cast back
    // gives the right signed value.
    if (low > high) by = 0 - by;
    kiv_make_list(return_value, static_cast<uint32_t>(count),
                  [=](vval* cell, uint32_t i) { cell->set_long(static_cast<int64_t>(low + i * by)); });
}

void float_range(vval* return_value, double low, double high, double step) {
    if (std::isinf(low) || std::isinf(high))
        return kiv_warn("Invalid range supplied: start=%0.0f end=%0.0f", low, high);
    // Equal ends give one element, whatever the step is.
    uint32_t count = 1;
    if (low != high) {
        double span = std::fabs(high - low);
        // Written as a negation so that a NaN in the step or the span, for which every comparison
        // is false, is refused too.
        if (!(step > 0 && step <= span)) return kiv_warn(STEP_EXCEEDS_RANGE);
        if (span / step + 1 >= MAX_ELEMENTS + 1.0)
            return kiv_warn("The supplied range exceeds the maximum array size: start=%0.0f end=%0.0f",
                            std::min(low, high), std::max(low, high));
        // Rounding can count one element too many, which the loop below takes back. From 0 to 1 by
        // 0.4, 2.5 + 1 rounds to 4, but 3 * 0.4 lies beyond 1, so 3 remain: 0, 0.4 and 0.8.
        count = static_cast<uint32_t>(std::round(span / step + 1));
        if (low > high) step = -step;
        auto is_beyond = [=](double value) { return step > 0 ? value > high : value < high; };
        while (is_beyond(low + (count - 1) * step)) --count;
    }
    // Each value is computed from low, not from its neighbour, so that rounding errors don't add
    // up along the list.
    kiv_make_list(return_value, count, [=](vval* cell, uint32_t i) { cell->set_double(low + i * step); });
}

void character_range(vval* return_value, unsigned char low, unsigned char high, double step) {
    int64_t by = vorn_dval_to_lval_cap(step), span = std::abs(high - low);
    if (span && by <= 0) return kiv_warn(STEP_EXCEEDS_RANGE);
    // Equal characters give one element and skip the division, for which the step may be 0 here.
    // From 'a' to 'e' by 2 the count is 4 / 2 + 1 = 3: a, c, e.
    int64_t count = span ? span / by + 1 : 1;
    if (low > high) by = -by;
    kiv_make_list(return_value, static_cast<uint32_t>(count),
                  [=](vval* cell, uint32_t i) { cell->set_interned(vorn_one_char_string[low + i * by]); });
}

// VVAL_LONG, VVAL_DOUBLE, or 0 for text that is no number.
uint8_t numeric_kind(const vval* value) {
    int64_t integer;
    double number;
    return is_numeric_string(value->str->bytes, value->str->len, &integer, &number);
}

// Picks one of three kinds of range: characters, floats or integers. One float among the ends or
// the step, even as text, makes the whole range float.
void fn_range(vorn_execute_data* frame, vval* return_value) {
    vval *low, *high, *step_value = nullptr;
    return_value->set_false();
    if (!read_args(frame, low, high, OPTIONAL, step_value)) return;
    low = vval_deref(low);
    high = vval_deref(high);
    double step = 1;
    bool is_float = false;
    if (step_value) {
        step_value = vval_deref(step_value);
        uint8_t kind = step_value->is_string() ? numeric_kind(step_value) : static_cast<uint8_t>(step_value->tag);
        if (!kind) return kiv_warn("Invalid range string - must be numeric");
        is_float = kind == VVAL_DOUBLE;
        // The sign of the step is dropped, because the order of the two ends decides the
        // direction.
        step = std::fabs(vval_get_double(step_value));
    }
    // An empty string has no first byte to use as a character, so it goes on to be converted to a
    // number.
    if (low->is_string() && high->is_string() && low->str->len && high->str->len) {
        uint8_t low_kind = numeric_kind(low), high_kind = numeric_kind(high);
        is_float = is_float || low_kind == VVAL_DOUBLE || high_kind == VVAL_DOUBLE;
        // Both ends must be text that is no number. With "a" and "5" the range is one of numbers.
        if (!is_float && !low_kind && !high_kind)
            return character_range(return_value, *low->str->bytes, *high->str->bytes, step);
    }
    if (is_float || low->is_double() || high->is_double()) {
        double from = vval_get_double(low), to = vval_get_double(high);
        float_range(return_value, from, to, step);
    } else {
        int64_t from = vval_get_long(low), to = vval_get_long(high);
        integer_range(return_value, from, to, step);
    }
}

void shuffle(vorn_array* list) {
    // For an empty list, used - 1 below could wrap round to a huge index.
    if (!list->count) return;
    // Closes the holes first, so that each place up to used - 1 holds an element that can be
    // swapped.
    vorn_hash_renumber(list);
    // Goes from the end and swaps each place with a random one from 0 up to and including itself.
    // Leaving out j == i would make some orders impossible.
    for (uint32_t i = list->used - 1; i > 0; --i) {
        auto j = static_cast<uint32_t>(kiv_mt_rand_range(0, i));
        if (j == i) continue;
        vorn_hash_bucket_renum_swap(&list->data[i], &list->data[j]);
        if (list->iterator_count) _vorn_hash_iterators_update(list, j, i);
    }
    list->internal_pointer = 0;
}

void fn_shuffle(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, writable(list))) return return_value->set_false();
    shuffle(list);
    return_value->set_true();
}

void fn_array_push(vorn_execute_data* frame, vval* return_value) {
    vorn_array* stack;
    std::span<vval> values;
    if (!read_args(frame, kiv_or_globals(writable(stack)), values)) return;
    for (const vval& value : values) {
        vval copy;
        vval_copy_deref(&copy, &value);
        if (vorn_hash_next_index_insert(stack, &copy)) continue;
        // The refused copy has a hold that no array took over. Values pushed before it stay in the
        // array, although the result is false.
        vval_release(&copy);
        return_value->set_false();
        return kiv_warn(NEXT_IS_OCCUPIED);
    }
    return_value->set_long(vorn_array_count(stack));
}

// Moves what an element holds out of its array. Nothing is released by that, so no script code runs. Where the element
// stands for a variable, that stays there, unset.
void take_element(vorn_array* list, vorn_hash_bucket* element, vval* value) {
    vval* cell = vval_follow(&element->val);
    vval_move(value, cell);
    if (cell != &element->val) {
        cell->set_undef();
        // The element remains in the table without a value, and the flag records that the array
        // now has such elements.
        list->flags |= HASH_FLAG_HAS_EMPTY_IND;
    } else {
        // The value has moved out, so the cell is made null before the element is deleted;
        // otherwise the deletion would release what the caller now holds.
        cell->set_null();
        vorn_hash_del_bucket(list, element);
    }
}

// Replaces a reference that was taken by its value. Call this last: releasing the reference may run script code, which
// may take the array away.
void drop_reference(vval* taken) {
    if (!taken->is_reference()) return;
    vval reference = *taken;
    // The inner value gets its own hold before the reference goes, since the reference may have
    // been its last holder. The result is complete by the time script code could run.
    vval_copy(taken, &reference.ref->val);
    vval_release(&reference);
}

// Whether the elements can change places by their values alone: there is no hole, and no loop follows an element.
bool is_plain_list(const vorn_array* list) {
    return list->is_packed() && list->count == list->used && !list->iterator_count;
}

// In a plain list, moves the values from one place on to another. The list must have room for them.
void move_values(vorn_array* list, uint32_t from, uint32_t to) {
    vorn_hash_bucket *source = list->data + from, *target = list->data + to;
    uint32_t moved = list->used - from, used = to + moved;
    // The two stretches may overlap, so values that move down are copied from the front and those
    // that move up from the back. Otherwise some would be overwritten before they were read.
    if (to < from)
        for (uint32_t i = 0; i < moved; ++i) target[i].val = source[i].val;
    else if (to > from)
        for (uint32_t i = moved; i-- > 0;) target[i].val = source[i].val;
    // Cells that weren't in use yet need their index as key. Those below already have it, as only
    // the values move.
    for (uint32_t i = list->used; i < used; ++i) {
        list->data[i].h = i;
        list->data[i].key = nullptr;
    }
    // Values that move up leave a gap whose old contents are still there; the caller has to fill
    // it at once, as splice does.
    list->used = list->count = used;
    list->next_free = used;
    list->internal_pointer = 0;
}

bool is_empty(const vorn_hash_bucket& element) {
    const vval& value = element.val;
    return value.is_undef() || (value.is_indirect() && value.indirect->is_undef());
}

void fn_array_pop(vorn_execute_data* frame, vval* return_value) {
    vorn_array* stack;
    if (!read_args(frame, kiv_or_globals(writable(stack)))) return;
    uint32_t at = stack->used;
    while (at > 0 && is_empty(stack->data[at - 1])) --at;
    if (!at) return;
    vorn_hash_bucket* last = stack->data + at - 1;
    // Taking away the highest integer key frees it for the next push: after popping key 2 from 0,
    // 1, 2, next_free falls from 3 to 2. This must come before take_element, which may delete the
    // element whose key is read here.
    if (!last->key && stack->next_free > 0 && static_cast<int64_t>(last->h) >= stack->next_free - 1) --stack->next_free;
    take_element(stack, last, return_value);
    vorn_hash_internal_pointer_reset_ex(stack, &stack->internal_pointer);
    drop_reference(return_value);
}

// Counts the integer keys anew, from 0.
void renumber(vorn_array* list) {
    // Text keys stay as they are: 5, "a", 9 becomes 0, "a", 1, and the next free key is 2.
    if (list->is_packed()) return vorn_hash_renumber(list);
    int64_t next = 0;
    bool changed = false;
    for (vorn_hash_bucket& element : vorn_each(list)) {
        if (element.key) continue;
        changed = changed || static_cast<int64_t>(element.h) != next;
        element.h = next++;
    }
    list->next_free = next;
    // The table finds an element by its h, so after a change its chains must be built anew.
    if (changed) vorn_hash_rehash(list);
}

void fn_array_shift(vorn_execute_data* frame, vval* return_value) {
    vorn_array* queue;
    if (!read_args(frame, kiv_or_globals(writable(queue)))) return;
    uint32_t at = 0;
    while (at < queue->used && is_empty(queue->data[at])) ++at;
    if (at == queue->used) return;
    // A plain list has no holes, so the first element is at 0. The value moves out without a new
    // hold, and its cell is then overwritten or falls out of use.
    if (is_plain_list(queue)) {
        vval_move(return_value, &queue->data->val);
        move_values(queue, 1, 0);
    } else {
        take_element(queue, queue->data + at, return_value);
        renumber(queue);
        vorn_hash_internal_pointer_reset_ex(queue, &queue->internal_pointer);
    }
    drop_reference(return_value);
}

// Iterators follow their elements into a table without holes; new_place says where the n-th element goes.
template <class NewPlace> void move_iterators(const vorn_array* list, NewPlace new_place) {
    if (!list->iterator_count) return;
    for (vorn_hash_iterator& iterator : std::span(executor_globals.iterators, executor_globals.iterators_used)) {
        if (iterator.table != list) continue;
        // Counts the elements in front of the iterator's position. This needs the list's old
        // storage, so it must run before take_over.
        uint32_t before = 0;
        for (const vorn_hash_bucket& element : vorn_each(list)) {
            if (&element >= list->data + iterator.position) break;
            ++before;
        }
        iterator.position = new_place(before);
    }
}

// The list gets the storage of another table, whose values came from it or are new; what was removed is held elsewhere.
void take_over(vorn_array* list, const vorn_array* fresh) {
    vorn_array old = *list;
    list->flags = fresh->flags;
    list->mask = fresh->mask;
    list->data = fresh->data;
    list->used = fresh->used;
    list->count = fresh->count;
    list->size = fresh->size;
    list->next_free = fresh->next_free;
    vorn_hash_internal_pointer_reset_ex(list, &list->internal_pointer);
    // The values now belong to the new table or to whoever took them. Destroying the old storage
    // must free only the table and not release them.
    old.dtor = nullptr;
    // The iterators still belong to the list and have their new positions, so the old copy must
    // not claim them.
    old.iterator_count = 0;
    vorn_hash_destroy(&old);
}

// Replaces a section of the list by new values: add(put) calls put(value) with one after the other. The section's old
// elements move to `removed`. Integer keys are counted anew. Until there is memory for all, the list stays as it was.
template <class Add>
void splice(vorn_array* list, kiv_section section, uint32_t new_count, vorn_array* removed, Add add) {
    uint32_t count = list->count - section.length + new_count;
    if (is_plain_list(list) && count >= list->size / 4) { // a list that shrinks by more gets a smaller table
        uint32_t end = section.offset + section.length;
        // Comes first because it can fail for lack of memory. It may also move the storage, so
        // pointers into data are taken only afterwards.
        vorn_hash_extend(list, count, true);
        for (uint32_t i = section.offset; i < end; ++i) kiv_append_element(removed, nullptr, &list->data[i].val);
        // With 5 elements, offset 1, length 2 and one new value, the rest moves from 3 to 2 and
        // the list ends with 4. The call to add must then put exactly new_count values, or the gap
        // keeps stale ones.
        move_values(list, end, section.offset + new_count);
        vorn_hash_bucket* to = list->data + section.offset;
        return add([&](vval value) { vval_move(&to++->val, &value); });
    }

    vorn_array fresh;
    vorn_hash_init(&fresh, count, list->dtor);
    uint32_t place = 0;
    // Carries at over from one call to the next: the first copies what is in front of the section,
    // the second goes on through the section to the end. place counts only real elements, so that
    // the section's bounds match what scripts count.
    auto copy_until = [&, at = 0u](uint32_t end) mutable {
        for (; at < list->used && (place < end || is_empty(list->data[at])); ++at) {
            vorn_hash_bucket& element = list->data[at];
            if (element.val.is_undef()) continue;
            bool is_removed = place >= section.offset && place - section.offset < section.length && !is_empty(element);
            place += !is_empty(element);
            vval value = element.val;
            if (is_removed && value.is_indirect()) { // the variable stays, unset
                vval held = *value.indirect;
                kiv_append_element(removed, element.key, &held);
                value.indirect->set_undef();
                fresh.flags |= HASH_FLAG_HAS_EMPTY_IND;
                is_removed = false;
            }
            kiv_append_element(is_removed ? removed : &fresh, element.key, &value);
        }
    };
    copy_until(section.offset);
    add([&](vval value) { vorn_hash_next_index_insert_new(&fresh, &value); });
    copy_until(UINT32_MAX);
    move_iterators(list, [=](uint32_t n) {
        if (n < section.offset) return n;
        // With offset 1, length 2 and one new value, an iterator at 2, inside the section, goes to
        // 3 - 2 + 1 = 2, the first element behind it. One at 4 goes to 3.
        return std::max(n, section.offset + section.length) - section.length + new_count;
    });
    take_over(list, &fresh);
}

void fn_array_unshift(vorn_execute_data* frame, vval* return_value) {
    vorn_array* queue;
    std::span<vval> values;
    if (!read_args(frame, kiv_or_globals(writable(queue)), values)) return;
    // An empty section at the front removes nothing, which is why there may be no array for
    // removed elements.
    splice(queue, {0, 0}, static_cast<uint32_t>(values.size()), nullptr, [=](auto put) {
        for (const vval& value : values) {
            vval copy;
            vval_copy_deref(&copy, &value);
            put(copy);
        }
    });
    return_value->set_long(vorn_array_count(queue));
}

void fn_array_splice(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t offset, length = INT64_MAX;
    vval* replacement = nullptr;
    if (!read_args(frame, kiv_or_globals(writable(list)), offset, OPTIONAL, length, replacement)) return;
    vorn_array* values = nullptr;
    vval original; // released last: a destructor may take the list away
    original.set_undef();
    if (replacement) {
        replacement = vval_deref(replacement);
        if (!replacement->is_array()) {
            // Keeps a hold on the value, so that the conversion below can't release its last one
            // before the splice is done.
            vval_copy(&original, replacement);
            convert_to_array(replacement);
        }
        values = replacement->arr;
    }
    kiv_section section = kiv_clamp_section(offset, length, vorn_array_count(list));
    array_init(return_value, section.length);
    splice(list, section, values ? vorn_array_count(values) : 0, return_value->arr, [=](auto put) {
        if (!values) return;
        for (const vorn_hash_bucket& element : vorn_each(values)) {
            // Skipped so that the number of values put equals vorn_array_count(values), the count
            // that splice was given.
            if (is_empty(element)) continue;
            vval value;
            vorn_hash_copy_element(&value, vval_follow(const_cast<vval*>(&element.val)), values);
            put(value);
        }
    });
    vval_release(&original);
}

void fn_array_slice(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t offset;
    vval* length = nullptr;
    bool preserve_keys = false;
    if (!read_args(frame, list, offset, OPTIONAL, or_null(length), preserve_keys)) return;
    uint32_t count = vorn_array_count(list);
    auto [start, left] = kiv_clamp_section(offset, length ? vval_get_long(vval_deref(length)) : INT64_MAX, count);
    if (!left) return return_value->set_empty_array();

    bool has_holes = count != list->used;
    // A new list numbers its elements from 0, so kept keys allow this short way only when the
    // slice starts at 0.
    if (list->is_packed() && !has_holes && (!preserve_keys || !start)) {
        const vorn_hash_bucket* from = list->data + start;
        return kiv_make_list(return_value, left,
                             [=](vval* cell, uint32_t i) { vorn_hash_copy_element(cell, &from[i].val, list); });
    }
    array_init(return_value, left);
    // Without holes, the loop can start right at the place. With them, elements must be counted
    // off from the front. It needs no check against used, because the clamped length never asks
    // for more elements than there are.
    for (uint32_t at = has_holes ? 0 : start, skip = has_holes ? start : 0; left; ++at) {
        vorn_hash_bucket& element = list->data[at];
        // The order matters: an empty cell is passed over before skip is touched, so only real
        // elements are counted off.
        if (is_empty(element) || (skip && skip--)) continue;
        vval value;
        vorn_hash_copy_element(&value, vval_follow(&element.val), list);
        if (preserve_keys && !element.key) vorn_hash_index_add_new(return_value->arr, element.h, &value);
        else kiv_append_element(return_value->arr, element.key, &value);
        --left;
    }
}

} // namespace

// Turns any offset and length into a section within the array. A negative offset counts from the
// end, and a negative length stops that far before it: for 5 elements, -2 and -1 give offset 3 and
// length 1. Offsets of -9 and 9 become 0 and 5, the latter with length 0.
kiv_section kiv_clamp_section(int64_t offset, int64_t length, uint32_t count) {
    int64_t total = count;
    offset = offset < 0 ? std::max<int64_t>(total + offset, 0) : std::min(offset, total);
    int64_t behind = total - offset;
    length = length < 0 ? std::max<int64_t>(behind + length, 0) : std::min(length, behind);
    return {static_cast<uint32_t>(offset), static_cast<uint32_t>(length)};
}

// A const at namespace scope is local to its file in C++ by default; extern makes the table
// visible to others.
extern const vorn_function_entry kiv_functions_array_build[] = {
    function<"array_fill($start_key, $num, $val)">(fn_array_fill),
    function<"array_fill_keys($keys, $val)">(fn_array_fill_keys),
    function<"range($low, $high, $step=)">(fn_range),
    function<"shuffle(&$arg)">(fn_shuffle),
    function<"array_push(&$stack, ...$vars)">(fn_array_push),
    function<"array_pop(&$stack)">(fn_array_pop),
    function<"array_shift(&$stack)">(fn_array_shift),
    function<"array_unshift(&$stack, ...$vars)">(fn_array_unshift),
    function<"array_splice(&$arg, $offset, $length=, $replacement=)">(fn_array_splice),
    // This is also compiled in place: vorn_gen_builtin.cpp.
    function<"array_slice($arg, $offset, $length=, $preserve_keys=)">(fn_array_slice),
    function_table_end,
};
