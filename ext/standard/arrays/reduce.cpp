// Picking from arrays, reducing them to one value, asking callbacks about their elements, cutting and pairing them.
#include "Vorn/runtime/vorn_api.h"
#include "elements.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/standard.h"
#include "sort.h"

namespace {

// Tries slots while at least half of them hold elements; else counts the elements up to one of them.
const vorn_hash_bucket& pick_one(const vorn_array* list) {
    // `used - used / 2` is half the slots, rounded up: of 5 slots, 2 filled ones are counted
    // through, while with 3 filled ones slots are drawn. The list must not be empty;
    // `fn_array_rand` sees to that.
    if (list->count < list->used - list->used / 2) {
        int64_t wanted = kiv_mt_rand_range(0, int64_t{list->count} - 1);
        auto element = vorn_each(list).begin();
        while (wanted-- > 0) ++element;
        return *element;
    }
    for (;;) {
        const vorn_hash_bucket& element = list->data[kiv_mt_rand_range(0, int64_t{list->used} - 1)];
        // A hole is drawn again, not moved on from: the element after a hole would otherwise come
        // up more often than others.
        if (!element.val.is_undef()) return element;
    }
}

vorn_array* pick_several(const vorn_array* list, uint32_t wanted) {
    // When more than half are wanted, those left out are drawn.
    const bool inverted = wanted > list->count / 2;
    // At most half of the elements are drawn, so a draw hits a new one at least every second time
    // on average. For 8 of 10, the 2 to leave out are drawn; for 10 of 10, nothing is drawn and
    // all keys are given.
    const uint32_t to_draw = inverted ? list->count - wanted : wanted;
    constexpr size_t word_bits = 64, stack_words = 32768 / sizeof(uint64_t);
    // One bit for each element, rounded up to whole words: 100 elements take 2. The stack has room
    // for 4096 words, or 262144 elements; longer lists use the heap.
    const size_t words = (size_t{list->count} + word_bits - 1) / word_bits;
    uint64_t on_stack[stack_words];
    uint64_t* drawn = words > stack_words ? emalloc_array<uint64_t>(words) : on_stack;
    std::fill_n(drawn, words, 0);
    for (uint32_t i = 0; i < to_draw;) {
        auto position = static_cast<uint64_t>(kiv_mt_rand_range(0, int64_t{list->count} - 1));
        uint64_t &word = drawn[position / word_bits], bit = uint64_t{1} << position % word_bits;
        // Drawn before: `i` stays, so the loop ends only when `to_draw` different positions are
        // marked.
        if (word & bit) continue;
        word |= bit;
        ++i;
    }

    kiv_list_writer keys{wanted};
    size_t position = 0;
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        // Bits stand for the elements' positions without holes, counted as in the draw. The keys
        // therefore come out in the list's order, not in the order drawn.
        bool is_drawn = drawn[position / word_bits] >> position % word_bits & 1;
        if (is_drawn != inverted) keys.add(kiv_key_value(element));
        ++position;
    }
    if (drawn != on_stack) _efree(drawn);
    return keys.end();
}

void fn_array_rand(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t wanted = 1;
    if (!read_args(frame, list, OPTIONAL, wanted)) return;
    if (!list->count) return kiv_warn("Array is empty");
    if (wanted == 1) {
        *return_value = kiv_key_value(pick_one(list));
    } else if (wanted < 1 || wanted > list->count) {
        kiv_warn("Second argument has to be between 1 and the number of elements in the array");
    } else {
        // `wanted` lies between 2 and the count here, so the cast loses nothing.
        return_value->set_new_array(pick_several(list, static_cast<uint32_t>(wanted)));
    }
}

// These builtins write the wrapped result even when they answer true, so `fn_total` has them write
// to a variable of its own and takes it over only on false.
bool add_overflows(int64_t a, int64_t b, int64_t* sum) { return __builtin_add_overflow(a, b, sum); }
bool multiply_overflows(int64_t a, int64_t b, int64_t* product) { return __builtin_mul_overflow(a, b, product); }

// Whole numbers are combined directly, as long as the total is one, too.
template <int64_t neutral, bool (*overflows)(int64_t a, int64_t b, int64_t* result),
          int (*combine)(vval* result, vval* a, vval* b)>
void fn_total(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    if (!read_args(frame, list)) return;
    // An empty list gives this neutral value: 0 for a sum, 1 for a product.
    vval total = vorn_long_value(neutral);
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        const vval* value = vval_deref(&element.val);
        int64_t result;
        // When the result does not fit, `total` is still unchanged and the same element goes on to
        // `combine`, which can make the total a float. From then on `total.is_long()` is false,
        // and the remaining elements take the slower way, too.
        if (value->is_long() && total.is_long() && !overflows(total.num, value->num, &result)) {
            total.num = result;
            continue;
        }
        if (value->is_array() || value->is_object()) continue;
        vval number;
        // A copy is converted, so that a text such as "3" stays a text in the caller's array.
        vval_copy(&number, value);
        convert_scalar_to_number(&number);
        combine(&total, &total, &number);
    }
    vval_move(return_value, &total);
}

// Calls with values that are given away. Where the callback takes a reference, it gets one to the value; of one that it
// returns, the value counts.
bool ask(vorn_callable* callback, vval* result, std::span<vval> values) {
    callback->info.no_separation = false;
    bool has_result = callback->call(result, values);
    // The values are released whether or not the call succeeded, so callers of `ask` must not
    // release them again.
    for (vval& value : values) vval_release(&value);
    if (has_result && result->is_reference()) {
        vval value;
        vval_copy_deref(&value, result);
        vval_replace(result, &value);
    }
    return has_result;
}

vval held(const vorn_hash_bucket& element) {
    vval value;
    vval_copy_deref(&value, &element.val);
    return value;
}

void fn_array_reduce(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    vorn_callable callback;
    vval* initial = nullptr;
    if (!read_args(frame, list, callback, OPTIONAL, initial)) return;
    vval result;
    // This is the answer for an empty list. With 10 as the start and a callback that adds, [1, 2,
    // 3] goes through 11 and 13 to 16.
    if (initial) vval_copy_deref(&result, initial);
    else result.set_null();
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        // The callback becomes the only holder of what has been gathered, and so changes it without a copy.
        vval gathered = result, values[] = {vorn_moved_argument(&gathered), held(element)};
        // `gathered` took over what `result` held without raising a count, so `ask` may write the
        // next value over it.
        bool has_result = ask(&callback, &result, values);
        vval_release(&gathered);
        if (!has_result) return;
    }
    vval_move(return_value, &result);
}

void fn_array_filter(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    vorn_callable callback;
    int64_t mode = 0;
    if (!read_args(frame, list, OPTIONAL, callback, mode)) return;
    vorn_array* kept = vorn_new_array();
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        bool is_kept;
        if (callback.is_set()) {
            vval values[2], result;
            size_t count = 0;
            // The callback gets the value by default, the key alone with ARRAY_FILTER_USE_KEY, and
            // the value before the key with ARRAY_FILTER_USE_BOTH.
            if (mode != ARRAY_FILTER_USE_KEY) values[count++] = held(element);
            if (mode == ARRAY_FILTER_USE_KEY || mode == ARRAY_FILTER_USE_BOTH) values[count++] = kiv_key_value(element);
            // A failed call ends the filtering; the elements kept so far are still returned.
            if (!ask(&callback, &result, {values, count})) break;
            is_kept = vval_is_true(&result);
            vval_release(&result);
        } else {
            is_kept = vval_is_true(const_cast<vval*>(vval_deref(&element.val)));
        }
        // The list's own element is kept, not the copy that the callback saw. Keys stay as well:
        // without a callback, [1, 0, 2] gives {0: 1, 2: 2}.
        if (is_kept) kiv_add_same_key(kept, element, kiv_shared_value(element, list));
    }
    return_value->set_new_array(kept);
}

// Values of one array, under its keys. Null: a call failed.
vorn_array* map_one(vorn_callable* callback, vorn_array* list) {
    vorn_array* mapped = vorn_new_array(list->count);
    vorn_hash_real_init(mapped, list->is_packed());
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        vval value = held(element), result;
        if (!ask(callback, &result, {&value, 1})) {
            vorn_array_destroy(mapped);
            return nullptr;
        }
        // `mapped` takes over the result, which is therefore not released here.
        kiv_add_same_key(mapped, element, result);
    }
    return mapped;
}

// The first elements of all, then the second ones; null stands for those that a shorter array lacks.
vorn_array* map_several(vorn_callable* callback, std::span<vval> lists) {
    uint32_t length = 0;
    // The longest array sets the number of calls: [1, 2, 3] and [a] lead to (1, a), (2, null) and
    // (3, null).
    for (const vval& list : lists) length = std::max(length, list.arr->count);
    kiv_list_writer mapped{length};
    auto* positions = emalloc_array<vorn_hash_position>(lists.size());
    auto* values = emalloc_array<vval>(lists.size());
    std::fill_n(positions, lists.size(), 0);
    bool is_sound = true;
    for (uint32_t k = 0; k < length && is_sound; k++) {
        for (size_t i = 0; i < lists.size(); i++) {
            const vorn_array* list = lists[i].arr;
            // Each array has its own slot position, as holes may lie in different places; `k`
            // counts elements, not slots.
            vorn_hash_position& at = positions[i];
            while (at < list->used && list->data[at].val.is_undef()) ++at;
            if (at < list->used) values[i] = held(list->data[at++]);
            else values[i].set_null();
        }
        vval result;
        if (callback->is_set()) {
            is_sound = ask(callback, &result, {values, lists.size()});
        } else {
            kiv_list_writer tuple{static_cast<uint32_t>(lists.size())};
            // The tuple takes over the values, just as `ask` releases them in the other branch.
            // Either way only the block itself is left to free below.
            for (size_t i = 0; i < lists.size(); i++) tuple.add(values[i]);
            result.set_new_array(tuple.end());
        }
        if (is_sound) mapped.add(result);
    }
    _efree(values);
    _efree(positions);
    // The writer is finished in either case, so that after a failure there is a whole array to
    // destroy.
    vorn_array* result = mapped.end();
    if (is_sound) return result;
    vorn_array_destroy(result);
    return nullptr;
}

void fn_array_map(vorn_execute_data* frame, vval* return_value) {
    vorn_callable callback;
    std::span<vval> lists;
    if (!read_args(frame, or_null(callback), at_least_one(lists)) || !kiv_require_arrays(lists, 2)) return;
    vorn_array* only = lists.size() == 1 ? lists[0].arr : nullptr;
    // With one array and no callback, or with nothing to call it for, the answer is the given
    // array itself, held once more.
    if (only && (!callback.is_set() || !only->count)) return return_value->set_array(kiv_one_more_holder(only));
    vorn_array* mapped = only ? map_one(&callback, only) : map_several(&callback, lists);
    if (mapped) return_value->set_new_array(mapped);
}

void fn_array_key_exists(vorn_execute_data* frame, vval* return_value) {
    vval* key;
    vorn_array* elements;
    if (!read_args(frame, key, as_passed(array_or_object(elements)))) return;
    key = vval_deref(key);
    const vval* found = nullptr;
    // A text that is written like a whole number finds the integer key: "5" finds 5. Null stands
    // for the empty key.
    if (key->is_string()) found = vorn_symtable_find(elements, key->str);
    else if (key->is_long()) found = vorn_hash_index_find(elements, key->num);
    else if (key->is_null()) found = vorn_hash_find(elements, vorn_empty_string);
    else kiv_warn("The first argument should be either a string or an integer");
    // Whether there is an element counts, not its value: a key whose value is null exists.
    return_value->set_bool(vorn_hash_through_indirect(const_cast<vval*>(found)));
}

void fn_array_chunk(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t wanted;
    bool preserve_keys = false;
    if (!read_args(frame, list, wanted, OPTIONAL, preserve_keys)) return;
    if (wanted < 1) return kiv_warn("Size parameter expected to be greater than 0");
    if (!list->count) return return_value->set_empty_array();
    // A huge size is cut to the count, so that it fits 32 bits and no chunk is made larger than
    // needed. Empty lists had to leave before this: a size of 0 would be divided by below.
    const auto size = static_cast<uint32_t>(std::min<int64_t>(wanted, list->count));

    // Rounded up: 5 elements in chunks of 2 make 4 / 2 + 1 = 3 chunks.
    kiv_list_writer chunks{(list->count - 1) / size + 1};
    vorn_array* chunk = nullptr;
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        // A chunk is opened only when an element needs it, so 4 elements in chunks of 2 leave no
        // empty third one. `chunks` owns it from the start; `chunk` only points to it while it is
        // filled.
        if (!chunk) chunks.add(vorn_array_value(chunk = vorn_new_array(size)));
        vval value = kiv_shared_value(element, list);
        if (preserve_keys) kiv_add_same_key(chunk, element, value);
        else vorn_hash_next_index_insert_new(chunk, &value);
        if (chunk->count == size) chunk = nullptr;
    }
    return_value->set_new_array(chunks.end());
}

void fn_array_combine(vorn_execute_data* frame, vval* return_value) {
    vorn_array *keys, *values;
    if (!read_args(frame, keys, values)) return;
    if (keys->count != values->count) {
        kiv_warn("Both parameters should have an equal number of elements");
        return return_value->set_false();
    }
    if (!keys->count) return return_value->set_empty_array();
    vorn_array* combined = vorn_new_array(keys->count);
    // Both arrays are walked in step. The counts were found equal, so this iterator has an element
    // for each key.
    auto value_element = vorn_each(values).begin();
    for (const vorn_hash_bucket& element : vorn_each(keys)) {
        const vval* key = vval_deref(&element.val);
        vval value = kiv_shared_value(*value_element, values);
        ++value_element;
        if (key->is_long()) {
            vorn_hash_index_update(combined, key->num, &value);
            continue;
        }
        vorn_string* text = kiv_text_of(element);
        // A later key replaces an equal earlier one: keys [a, a] with values [1, 2] give {a: 2}.
        // Number-like texts become integer keys, so "5" and 5 are the same key here.
        vorn_symtable_update(combined, text, &value);
        vorn_string_release(text);
    }
    return_value->set_new_array(combined);
}

} // namespace

extern const vorn_function_entry kiv_functions_array_reduce[] = {
    function<"array_rand($arg, $num_req=)">(fn_array_rand),
    function<"array_sum($arg)">(fn_total<0, add_overflows, add_function>),
    function<"array_product($arg)">(fn_total<1, multiply_overflows, mul_function>),
    function<"array_reduce($arg, $callback, $initial=)">(fn_array_reduce),
    function<"array_filter($arg, $callback=, $use_keys=)">(fn_array_filter),
    function<"array_map($callback, ...$arrays+)">(fn_array_map),
    function<"array_key_exists($key, $search)">(fn_array_key_exists),
    function<"key_exists($key, $search)">(fn_array_key_exists),
    function<"array_chunk($arg, $size, $preserve_keys=)">(fn_array_chunk),
    function<"array_combine($keys, $values)">(fn_array_combine),
    function_table_end,
};
