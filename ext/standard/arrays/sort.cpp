/*
 * Sorts script arrays by value, by key, by a script's callback, or several side by side, and hands
 * comparators to other sorting code. The sort functions first offer the list to the
 * comparison-free or text-only sorts of sort_plain.h; if those decline, a comparator is chosen
 * from the flags and the engine's vorn_sort does the work. Value sorts run in place only when no
 * comparison can run script code or need memory, otherwise on a copy that then replaces the
 * variable's array. Two pieces of state outlive a single comparison: the last long texts read,
 * which choosing a comparator clears, and the callback in basic_globals, which must be swapped in
 * before a callback comparator runs.
 */
#include "sort.h"

#include <charconv>

#include "Vorn/base/vorn_sort.h"
#include "Vorn/base/vorn_strtod.h"
#include "Vorn/base/vorn_text_number.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "elements.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/phonetic.h"
#include "main/kiv.h"
#include "sort_plain.h"

namespace {

using Element = vorn_hash_bucket;

int sign(int64_t n) { return (n > 0) - (n < 0); }
// No subtraction, which could overflow: INT64_MIN against 1 gives 0 - 1 = -1 here.
int compare_longs(int64_t a, int64_t b) { return (a > b) - (a < b); }
// A NaN is neither above nor below anything, so it gives 0 against every number.
int compare_doubles(double a, double b) { return (a > b) - (a < b); }

// A long text and what it is as a number, and with what follows the number ignored.
struct read_text {
    // Null when the entry is forgotten, so that no text matches it.
    const vorn_string* text;
    vorn_text_number number;
    // For "12abc" this is 12, and 0 where no number begins the text.
    double leading;
};

// The two long texts that were compared last. Sorts compare one text with many others; reading a long one each time
// would take them from milliseconds to minutes. The pointers only tell texts apart: nobody follows them.
read_text last_read[2];

// Once script code may have run, another text can lie in the same place.
void forget_texts() { last_read[0].text = last_read[1].text = nullptr; }

// An object or array may run script code when it is compared, which may replace what a reference in the list holds.
template <int (*Compare)(vval*, vval*)> VORN_NOINLINE int compare_held(vval* a, vval* b) {
    vval first, second;
    vval_copy_deref(&first, a);
    vval_copy_deref(&second, b);
    int order = Compare(&first, &second);
    vval_release(&first);
    vval_release(&second);
    // Comes after the releases, since these too may free a text whose address is still remembered.
    forget_texts();
    return order;
}

// Compare takes values up to the tag `highest` as they are: it runs no script code for them, or holds what it reads
// afterwards. Others are held for it.
template <int (*Compare)(vval*, vval*), vorn_tag highest = VVAL_STRING>
int by_value(const Element* a, const Element* b) {
    vval *first = vval_follow(const_cast<vval*>(&a->val)), *second = vval_follow(const_cast<vval*>(&b->val));
    bool plain = first->tag <= highest && second->tag <= highest;
    return sign(VORN_LIKELY(plain) ? Compare(first, second) : compare_held<Compare>(first, second));
}

// Reads the text, unless it was among the last. What is known of the other one stays.
const read_text& read_once(const vorn_string* text, const vorn_string* other) {
    for (const read_text& known : last_read)
        if (known.text == text) return known;
    // The index is 1 if the first place has the other text, else 0. Comparing A with B from empty
    // puts A in place 0 and B in place 1; A with C then keeps A and overwrites B. Because the
    // other text's place is spared, a caller can keep references to both results.
    read_text& place = last_read[last_read[0].text == other];
    return place = {text, vorn_text_number(text), vorn_strtod(text->bytes, nullptr)};
}

// One text of 64 bytes or more is enough to send the pair through last_read.
bool are_short(const vorn_string* a, const vorn_string* b) { return a->len < 64 && b->len < 64; }

int compare_texts(vorn_string* a, vorn_string* b) {
    // The same string needs no reading, however long it is.
    if (a == b) return 0;
    if (VORN_LIKELY(are_short(a, b))) return vorni_smart_strcmp(a, b);
    const read_text &first = read_once(a, b), &second = read_once(b, a);
    return vorn_compare_texts(first.number, a, second.number, b);
}

int compare_numeric(vval* a, vval* b) {
    // Only the leading numbers count here, so "12abc" and "12xyz" are equal. Pairs with a value
    // that is no text, or with two short texts, take the engine's way below.
    if (a->is_string() && b->is_string() && !are_short(a->str, b->str))
        return compare_doubles(read_once(a->str, b->str).leading, read_once(b->str, a->str).leading);
    return numeric_compare_function(a, b);
}

// Integers and texts are settled without the engine's general comparison. If that comparison
// fails, the two count as equal.
int compare_regular(vval* a, vval* b) {
    if (a->is_long() && b->is_long()) return compare_longs(a->num, b->num);
    if (a->is_string() && b->is_string()) return compare_texts(a->str, b->str);
    vval order;
    int result = compare_function(&order, a, b) == SUCCESS ? static_cast<int>(order.num) : 0;
    // The general comparison may have run script code, and arrays get here without compare_held,
    // which would otherwise do this.
    forget_texts();
    return result;
}
// Not the two swapped: where there is no order, the answer must be the opposite of the ascending one, too.
int compare_regular_descending(vval* a, vval* b) { return -compare_regular(a, b); }

// The strings got here are released here, so a value that had to be converted doesn't leak.
// Natural order reads runs of digits as numbers: "img2" comes before "img12".
template <bool fold_case> int compare_natural(vval* a, vval* b) {
    vorn_string *first = vval_get_string(a), *second = vval_get_string(b);
    int order = strnatcmp_ex(first->bytes, first->len, second->bytes, second->len, fold_case);
    vorn_string_release(first);
    vorn_string_release(second);
    return order;
}

// A key as text; integers in decimal.
struct key_text {
    // The longest, -9223372036854775808, takes 20 characters, and the closing zero one more.
    char digits[24];
    // Points into the element's key or into `digits`, so it is good only while both the element
    // and this object stay where they are.
    const char* bytes;
    size_t length;

    explicit key_text(const Element* element) {
        if (element->key) {
            bytes = element->key->bytes;
            length = element->key->len;
        } else {
            // to_chars writes no closing zero, but strcoll, which takes no length, needs one.
            char* end = std::to_chars(digits, digits + sizeof digits, static_cast<int64_t>(element->h)).ptr;
            *end = 0;
            bytes = digits;
            length = end - digits;
        }
    }
    // A copy's `bytes` would still point to the digits of the object it was copied from.
    key_text(const key_text&) = delete;
};

template <int (*Compare)(const key_text&, const key_text&)> int by_key_text(const Element* a, const Element* b) {
    // Both temporaries live until the full expression ends, and so through the whole comparison.
    return Compare(key_text{a}, key_text{b});
}
int compare_bytes(const key_text& a, const key_text& b) {
    return vorn_binary_strcmp(a.bytes, a.length, b.bytes, b.length);
}
int compare_folded(const key_text& a, const key_text& b) {
    return vorn_binary_strcasecmp_l(a.bytes, a.length, b.bytes, b.length);
}
// Having no lengths, strcoll stops at the first zero byte; the other key comparators take the
// length along.
int compare_in_locale(const key_text& a, const key_text& b) { return std::strcoll(a.bytes, b.bytes); }
template <bool fold_case> int compare_naturally(const key_text& a, const key_text& b) {
    return strnatcmp_ex(a.bytes, a.length, b.bytes, b.length, fold_case);
}

// Two integer keys are compared as integers, since as doubles 9007199254740992 and
// 9007199254740993 would be equal. With a text key on either side both become doubles, and a text
// that starts with no number counts as 0.
int by_numeric_key(const Element* a, const Element* b) {
    if (!a->key && !b->key) return compare_longs(static_cast<int64_t>(a->h), static_cast<int64_t>(b->h));
    auto number = [](const Element* e) {
        return e->key ? vorn_strtod(e->key->bytes, nullptr) : static_cast<double>(static_cast<int64_t>(e->h));
    };
    return compare_doubles(number(a), number(b));
}

// A key that is no number counts as 0: "abc" against 5 compares 0 with 5 and gives -1. A fraction
// is compared as a double, so "1.5" against 1 gives 1.
int compare_key_with_long(const vorn_string* key, int64_t other) {
    int64_t integer;
    double number;
    switch (is_numeric_string(key->bytes, key->len, &integer, &number, 1)) {
    case VVAL_LONG: return compare_longs(integer, other);
    case VVAL_DOUBLE: return compare_doubles(number, static_cast<double>(other));
    default: return compare_longs(0, other);
    }
}
int by_regular_key(const Element* a, const Element* b) {
    if (a->key && b->key) return compare_texts(a->key, b->key);
    if (a->key) return compare_key_with_long(a->key, static_cast<int64_t>(b->h));
    // The helper wants the text first, so the sides are exchanged and the answer turned round:
    // integer key 5 against "abc" gives 1. Negating is harmless, as the helper gives only -1, 0 or
    // 1.
    if (b->key) return -compare_key_with_long(b->key, static_cast<int64_t>(a->h));
    return compare_longs(static_cast<int64_t>(a->h), static_cast<int64_t>(b->h));
}

// Descending by exchanging the sides; equal elements stay equal, so they are not reversed by it.
template <vorn_bucket_compare_func Compare> int swapped(const Element* a, const Element* b) { return Compare(b, a); }
template <vorn_bucket_compare_func Compare> vorn_bucket_compare_func in_order(bool descending) {
    return descending ? swapped<Compare> : Compare;
}

// Takes over both arguments, so that a callback can have references to them, but never to the list's elements.
int ask_callback(vval a, vval b) {
    vval args[] = {a, b}, answer;
    vorn_fcall_info& call = basic_globals.user_compare_fci;
    call.params = args;
    call.param_count = 2;
    call.retval = &answer;
    call.no_separation = false;
    // Stays 0, meaning equal, if the call fails or gives no answer.
    int order = 0;
    if (vorn_call_function(&call, &basic_globals.user_compare_fci_cache) == SUCCESS && !answer.is_undef()) {
        // The sign is taken from all 64 bits: an answer of 4294967296 cut down to an int would be
        // 0 and make the two equal.
        order = sign(vval_get_long(&answer));
        vval_release(&answer);
    }
    vval_release(&args[0]);
    vval_release(&args[1]);
    return order;
}

// The caller owns the copy; ask_callback takes it over and releases it.
vval held(const vval* value) {
    vval copy;
    vval_copy_deref(&copy, vval_follow(const_cast<vval*>(value)));
    return copy;
}

// Sorts a copy and then gives it to the variable: script code that runs meanwhile finds the list as it was, and what it
// stores there is lost.
void sort_copy(vval* variable, vorn_bucket_compare_func compare, bool renumber) {
    vval sorted = vorn_array_value(vorn_array_dup(variable->arr));
    vorn_hash_sort_ex(sorted.arr, vorn_sort, compare, renumber);
    vval_replace(variable, &sorted);
}

bool is_textual(int64_t flags) {
    // The case bit must go first: SORT_STRING with SORT_FLAG_CASE is 2 + 8 = 10, and only without
    // the 8 does it match.
    int64_t type = flags & ~SORT_FLAG_CASE;
    return type == SORT_STRING || type == SORT_LOCALE_STRING || type == SORT_NATURAL;
}

// Nothing can run or end the request while such values are compared: no script code, no need of memory.
bool compares_quietly(const vorn_array* list, int64_t flags) {
    // Textual orders would have to make a string of anything else, which needs memory, so they
    // demand strings throughout. A list of 1 and "a" is sorted in place by SORT_REGULAR, but on a
    // copy by SORT_STRING.
    vorn_tag lowest = is_textual(flags) ? VVAL_STRING : VVAL_NULL;
    for (const Element& element : vorn_each(list))
        if (element.val.tag > VVAL_STRING || element.val.tag < lowest) return false;
    return true;
}

void sort_values(vval* variable, int64_t flags, bool descending, bool renumber) {
    // kiv_sort_plain gives new keys from 0 and so serves only renumbering sorts; the other keeps
    // each key with its value. Either leaves the list as it was when it returns false.
    if ((renumber ? kiv_sort_plain : kiv_sort_by_text_value)(variable->arr, flags, descending)) return;
    // Asked for right before the sort, because this also forgets the long texts of the sort
    // before.
    vorn_bucket_compare_func compare = kiv_sort_value_comparator(flags, descending);
    if (compares_quietly(variable->arr, flags)) vorn_hash_sort_ex(variable->arr, vorn_sort, compare, renumber);
    else sort_copy(variable, compare, renumber);
}

template <bool descending, bool renumber> void fn_sort(vorn_execute_data* frame, vval* return_value) {
    vval* list;
    int64_t flags = SORT_REGULAR;
    if (!read_args(frame, writable(list), OPTIONAL, flags)) return return_value->set_false();
    sort_values(list, flags, descending, renumber);
    return_value->set_true();
}

template <bool descending> void fn_ksort(vorn_execute_data* frame, vval* return_value) {
    vorn_array* list;
    int64_t flags = SORT_REGULAR;
    if (!read_args(frame, kiv_or_globals(writable(list)), OPTIONAL, flags)) return return_value->set_false();
    // No copy is needed as for values: keys are integers or strings, and none of the key
    // comparators runs script code.
    if (!kiv_sort_by_text_key(list, flags, descending))
        vorn_hash_sort_ex(list, vorn_sort, kiv_sort_key_comparator(flags, descending), false);
    return_value->set_true();
}

template <int64_t flags> void fn_natsort(vorn_execute_data* frame, vval* return_value) {
    vval* list;
    if (!read_args(frame, writable(list))) return;
    // Keeps the keys: neither descending nor renumbered.
    sort_values(list, flags, false, false);
    return_value->set_true();
}

template <vorn_bucket_compare_func Compare, bool renumber> void fn_usort(vorn_execute_data* frame, vval* return_value) {
    vval* list;
    vorn_callable callback;
    if (!read_args(frame, writable(list), callback)) return;
    // An empty list has nothing to ask the callback, but still counts as success.
    if (list->arr->count) {
        kiv_swap_comparator(&callback);
        // On a copy whatever the values are, since the callback is script code and may change the
        // variable while the sort runs.
        sort_copy(list, Compare, renumber);
        kiv_swap_comparator(&callback);
    }
    return_value->set_true();
}

// One list of array_multisort. read_columns fills in the variable, the list and the comparator;
// sort_columns adds the elements and the result.
struct column {
    vval* variable;
    vval list; // held: nobody changes it meanwhile
    // The list's elements in their old order without gaps, so that a row number serves as an
    // index. They point into `list` and are good only while it is held.
    Element** elements;
    // Null until the next list, or the end of the arguments, shows that no more flags follow.
    vorn_bucket_compare_func compare;
    vval sorted;
};

struct table {
    column* columns;
    uint32_t column_count;
};

// What is actually sorted. The sort passes a comparator nothing but two records, so each row
// carries the way to its table.
struct row {
    const table* from;
    uint32_t number;
};

// Later columns decide only between rows that are equal so far. With 3, 1, 3 and "b", "c", "a",
// rows 0 and 2 tie on 3 and "a" puts row 2 first, so the order is 1, 2, 0.
int compare_rows(const void* a, const void* b) {
    auto *first = static_cast<const row*>(a), *second = static_cast<const row*>(b);
    for (uint32_t i = 0; i < first->from->column_count; ++i) {
        const column& c = first->from->columns[i];
        if (int order = c.compare(c.elements[first->number], c.elements[second->number])) return order;
    }
    return 0;
}

// Lists, each followed by how it is sorted. False after a warning.
bool read_columns(std::span<vval> args, table* t) {
    // Both start false, so a flag before the first list is refused.
    bool type_allowed = false, order_allowed = false;
    int64_t type = SORT_REGULAR, order = SORT_ASC;
    // Gives the flags gathered so far to the last list and goes back to the defaults. For a,
    // SORT_DESC, SORT_STRING, b, the arrival of b makes a descending by text, while b starts as
    // regular and ascending.
    auto end_column = [&] {
        if (t->column_count)
            t->columns[t->column_count - 1].compare = kiv_sort_value_comparator(type, order != SORT_ASC);
        type = SORT_REGULAR;
        order = SORT_ASC;
    };
    for (size_t i = 0; i < args.size(); ++i) {
        vval* value = vval_deref(&args[i]);
        const char* problem = nullptr;
        if (value->is_array()) {
            end_column();
            // Only noted, not yet held: sort_columns takes the hold, so a return after a warning
            // has nothing to release.
            t->columns[t->column_count++] = {value, *value, nullptr, nullptr, {}};
            type_allowed = order_allowed = true;
        } else if (value->is_long()) {
            int64_t flag = value->num & ~SORT_FLAG_CASE;
            bool is_order = flag == SORT_ASC || flag == SORT_DESC;
            if (flag < 0 || flag > SORT_NATURAL) {
                problem = "Argument #%d is an unknown sort flag";
            } else if (!(is_order ? order_allowed : type_allowed)) {
                // After a list one order and one type may follow, in either sequence; a second of
                // the same sort is refused.
                problem = "Argument #%d is expected to be an array or sorting flag that has not already been specified";
            } else if (is_order) {
                order = value->num == SORT_DESC ? SORT_DESC : SORT_ASC;
                order_allowed = false;
            } else {
                // Keeps the case bit, which the comparator's choice needs.
                type = value->num;
                type_allowed = false;
            }
        } else {
            problem = "Argument #%d is expected to be an array or a sort flag";
        }
        if (problem) {
            // Scripts count arguments from 1.
            kiv_warn(problem, static_cast<int>(i + 1));
            return false;
        }
    }
    // No further list comes to end the last one.
    end_column();
    for (uint32_t i = 1; i < t->column_count; ++i) {
        if (vorn_array_count(t->columns[i].list.arr) == vorn_array_count(t->columns[0].list.arr)) continue;
        kiv_warn("Array sizes are inconsistent");
        return false;
    }
    return true;
}

// The column's list in the order of the rows. String keys stay with their values.
vval reordered(const column& c, const row* rows, uint32_t count) {
    vval result;
    array_init(&result, count);
    for (uint32_t i = 0; i < count; ++i) {
        const Element* element = c.elements[rows[i].number];
        vval value;
        vorn_hash_copy_element(&value, vval_follow(const_cast<vval*>(&element->val)), c.list.arr);
        // String keys were distinct in the old list, so each is new to this one.
        if (element->key) vorn_hash_add_new(result.arr, element->key, &value);
        else vorn_hash_next_index_insert_new(result.arr, &value);
    }
    // Counts the string keys as well: in the example above it is 2, although the highest integer
    // key is 0.
    result.arr->next_free = count;
    // Iterators on the old list move to the new one, which takes its place in the variable.
    if (c.list.arr->iterator_count) vorn_hash_iterators_follow(c.list.arr, result.arr);
    return result;
}

// Needs `count` to be the number of elements in every list, which read_columns has checked, since
// each column's room and every row number rest on it.
void sort_columns(const table* t, uint32_t count) {
    row* rows = emalloc_array<row>(count);
    for (uint32_t i = 0; i < count; ++i) rows[i] = {t, i};
    std::span columns(t->columns, t->column_count);
    for (column& c : columns) {
        vval_hold(&c.list);
        vorn_snapshot_globals(&c.list);
        Element** to = c.elements = emalloc_array<Element*>(count);
        // Undefined entries are passed over, including those reached through vval_follow.
        for (Element& element : vorn_each(c.list.arr))
            if (!vval_follow(&element.val)->is_undef()) *to++ = &element;
    }
    // Only the rows move; the lists and the element pointers stay in place, so all columns can be
    // read by the same row numbers.
    vorn_sort(rows, count, sizeof(row), compare_rows, kiv_swap_records<row>);
    for (column& c : columns) { // all before the first variable changes: memory may run out
        c.sorted = reordered(c, rows, count);
        _efree(c.elements);
    }
    for (column& c : columns) vval_replace(c.variable, &c.sorted);
    // The old lists are let go only after every variable has its new one.
    for (column& c : columns) vval_release(&c.list);
    _efree(rows);
}

void fn_array_multisort(vorn_execute_data* frame, vval* return_value) {
    std::span<vval> args;
    if (!read_args(frame, at_least_one(args))) return return_value->set_false();
    // Room for the most there can be, a list in every argument.
    table t{emalloc_array<column>(args.size()), 0};
    bool ok = read_columns(args, &t);
    if (ok)
        if (uint32_t count = vorn_array_count(t.columns[0].list.arr)) sort_columns(&t, count);
    _efree(t.columns);
    return_value->set_bool(ok);
}

// The values come from the enums in the header, so scripts pass the same numbers that the switches
// below test.
constexpr vorn_constant_entry constants[] = {
    {"EXTR_OVERWRITE", EXTR_OVERWRITE},
    {"EXTR_SKIP", EXTR_SKIP},
    {"EXTR_PREFIX_SAME", EXTR_PREFIX_SAME},
    {"EXTR_PREFIX_ALL", EXTR_PREFIX_ALL},
    {"EXTR_PREFIX_INVALID", EXTR_PREFIX_INVALID},
    {"EXTR_PREFIX_IF_EXISTS", EXTR_PREFIX_IF_EXISTS},
    {"EXTR_IF_EXISTS", EXTR_IF_EXISTS},
    {"EXTR_REFS", EXTR_REFS},
    {"SORT_ASC", SORT_ASC},
    {"SORT_DESC", SORT_DESC},
    {"SORT_REGULAR", SORT_REGULAR},
    {"SORT_NUMERIC", SORT_NUMERIC},
    {"SORT_STRING", SORT_STRING},
    {"SORT_LOCALE_STRING", SORT_LOCALE_STRING},
    {"SORT_NATURAL", SORT_NATURAL},
    {"SORT_FLAG_CASE", SORT_FLAG_CASE},
    {"CASE_LOWER", CASE_LOWER},
    {"CASE_UPPER", CASE_UPPER},
    {"COUNT_NORMAL", COUNT_NORMAL},
    {"COUNT_RECURSIVE", COUNT_RECURSIVE},
    {"ARRAY_FILTER_USE_BOTH", ARRAY_FILTER_USE_BOTH},
    {"ARRAY_FILTER_USE_KEY", ARRAY_FILTER_USE_KEY},
};

} // namespace

extern "C" {

// The case bit matters only to SORT_STRING and SORT_NATURAL; numeric and locale orders ignore it.
// An unknown type, such as 7, falls to the regular order.
vorn_bucket_compare_func kiv_sort_value_comparator(int64_t flags, bool descending) {
    forget_texts();
    bool fold_case = flags & SORT_FLAG_CASE;
    switch (flags & ~SORT_FLAG_CASE) {
    case SORT_NUMERIC: return in_order<by_value<compare_numeric>>(descending);
    case SORT_STRING:
        return fold_case ? in_order<by_value<string_case_compare_function>>(descending)
                         : in_order<by_value<string_compare_function>>(descending);
    case SORT_LOCALE_STRING: return in_order<by_value<string_locale_compare_function>>(descending);
    case SORT_NATURAL:
        return fold_case ? in_order<by_value<compare_natural<true>>>(descending)
                         : in_order<by_value<compare_natural<false>>>(descending);
    default:
        // Not through in_order, which would exchange the sides: here the descending answer has to
        // be the negated ascending one.
        return descending ? by_value<compare_regular_descending, VVAL_ARRAY> : by_value<compare_regular, VVAL_ARRAY>;
    }
}

vorn_bucket_compare_func kiv_sort_key_comparator(int64_t flags, bool descending) {
    forget_texts();
    bool fold_case = flags & SORT_FLAG_CASE;
    switch (flags & ~SORT_FLAG_CASE) {
    case SORT_NUMERIC: return in_order<by_numeric_key>(descending);
    case SORT_STRING:
        return fold_case ? in_order<by_key_text<compare_folded>>(descending)
                         : in_order<by_key_text<compare_bytes>>(descending);
    case SORT_LOCALE_STRING: return in_order<by_key_text<compare_in_locale>>(descending);
    case SORT_NATURAL:
        return fold_case ? in_order<by_key_text<compare_naturally<true>>>(descending)
                         : in_order<by_key_text<compare_naturally<false>>>(descending);
    // Exchanging the sides will do for keys, as integers and strings are all there is to compare.
    default: return in_order<by_regular_key>(descending);
    }
}

int kiv_compare_cells_by_callback(vval* a, vval* b) { return ask_callback(held(a), held(b)); }
int kiv_compare_values_by_callback(const vorn_hash_bucket* a, const vorn_hash_bucket* b) {
    return ask_callback(held(&a->val), held(&b->val));
}
int kiv_compare_keys_by_callback(const vorn_hash_bucket* a, const vorn_hash_bucket* b) {
    // The keys are made into values for the callback, and ask_callback releases them.
    return ask_callback(kiv_key_value(*a), kiv_key_value(*b));
}

int kiv_array_module_startup(int, int module_number) {
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}
}

// The flags of fn_sort are descending, then renumber: sort and rsort give new keys, asort and
// arsort keep them. A const at namespace scope is private to its source file unless declared
// extern, as here.
extern const vorn_function_entry kiv_functions_array_sort[] = {
    function<"ksort(&$arg, $sort_flags=)">(fn_ksort<false>),
    function<"krsort(&$arg, $sort_flags=)">(fn_ksort<true>),
    function<"natsort(&$arg)">(fn_natsort<SORT_NATURAL>),
    function<"natcasesort(&$arg)">(fn_natsort<SORT_NATURAL | SORT_FLAG_CASE>),
    function<"asort(&$arg, $sort_flags=)">(fn_sort<false, false>),
    function<"arsort(&$arg, $sort_flags=)">(fn_sort<true, false>),
    function<"sort(&$arg, $sort_flags=)">(fn_sort<false, true>),
    function<"rsort(&$arg, $sort_flags=)">(fn_sort<true, true>),
    function<"usort(&$arg, $cmp_function)">(fn_usort<kiv_compare_values_by_callback, true>),
    function<"uasort(&$arg, $cmp_function)">(fn_usort<kiv_compare_values_by_callback, false>),
    function<"uksort(&$arg, $cmp_function)">(fn_usort<kiv_compare_keys_by_callback, false>),
    function<"array_multisort(&?$arr1, &?$sort_order=, &?$sort_flags=, &?...$arr2)">(fn_array_multisort),
    function_table_end,
};

extern const kiv_submodule kiv_submodule_array_sort = {
    .name = "array",
    .startup = kiv_array_module_startup,
};
