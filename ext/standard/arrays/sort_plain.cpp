#include "sort_plain.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <endian.h>
#include <span>
#include <utility>

#include "Vorn/base/vorn_sort.h"
#include "Vorn/base/vorn_text_number.h"
#include "sort.h"

namespace {

constexpr size_t least_by_bytes = 64; // shorter lists are sorted faster by comparing
constexpr uint64_t sign_bit = uint64_t{1} << 63;
constexpr int64_t most_exact = int64_t{1} << 53; // beyond it, several integers are the same fraction

enum class kind {
    other,
    integers,
    fractions,
    numbers, // integers, and fractions that aren't whole
    texts,
};

bool is_whole(double number) { return static_cast<double>(vorn_dval_to_lval_cap(number)) == number; }

// Numbers that are equal in the order of these flags but not the same, such as 1 and 1.0, are `other`: only the
// engine's sort knows how they end up.
kind kind_of(const vorn_array* list, int64_t flags) {
    bool integers = false, inexact = false, fractions = false, whole = false, texts = false;
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        const vval& value = element.val;
        if (value.is_long()) {
            integers = true;
            inexact |= value.num > most_exact || value.num < -most_exact;
        } else if (value.is_double()) {
            if (std::isnan(value.dbl) || value.bits == sign_bit) return kind::other; // −0 equals 0
            fractions = true;
            whole |= is_whole(value.dbl);
        } else if (value.is_string()) {
            texts = true;
        } else {
            return kind::other;
        }
    }
    if (texts) return integers || fractions || flags == SORT_NUMERIC ? kind::other : kind::texts;
    if (flags == SORT_STRING) return kind::other;
    if (!fractions) return inexact && flags == SORT_NUMERIC ? kind::other : kind::integers;
    if (!integers) return kind::fractions;
    return inexact || whole ? kind::other : kind::numbers;
}

// Ranks are unsigned numbers in the order of the values.
template <kind k> uint64_t rank_of(const vval& value) {
    if (k == kind::integers) return value.bits ^ sign_bit;
    auto bits = std::bit_cast<uint64_t>(value.is_long() ? static_cast<double>(value.num) : value.dbl);
    return bits & sign_bit ? ~bits : bits ^ sign_bit;
}

template <kind k> vval value_of(uint64_t rank) {
    vval value;
    auto number = std::bit_cast<double>(rank & sign_bit ? rank ^ sign_bit : ~rank);
    if (k == kind::integers) value.set_long(static_cast<int64_t>(rank ^ sign_bit));
    else if (k == kind::numbers && is_whole(number)) value.set_long(vorn_dval_to_lval(number));
    else value.set_double(number);
    return value;
}

// A pass for each byte in which the numbers differ, the lowest first. Gives the one of the two rooms that has the
// result.
uint64_t* sort_by_bytes(uint64_t* numbers, uint64_t* spare, size_t count) {
    if (count < least_by_bytes) {
        std::sort(numbers, numbers + count);
        return numbers;
    }
    uint64_t differing = 0;
    for (uint64_t number : std::span{numbers, count}) differing |= number ^ numbers[0];
    for (int shift = 0; shift < 64; shift += 8) {
        auto byte_of = [shift](uint64_t number) { return static_cast<uint8_t>(number >> shift); };
        if (!byte_of(differing)) continue;
        uint32_t places[256] = {}, next = 0;
        for (uint64_t number : std::span{numbers, count}) ++places[byte_of(number)];
        for (uint32_t& place : places) next += std::exchange(place, next);
        for (uint64_t number : std::span{numbers, count}) spare[places[byte_of(number)]++] = number;
        std::swap(numbers, spare);
    }
    return numbers;
}

// An element has room for four numbers. The distances of their ranks from the least gather in the list's first quarter,
// and spread from there again; in these directions none is overwritten before it is read.
template <kind k> void sort_numbers(std::span<vorn_hash_bucket> elements, bool descending) {
    const size_t count = elements.size();
    uint64_t least = UINT64_MAX;
    for (const vorn_hash_bucket& element : elements) least = std::min(least, rank_of<k>(element.val));
    auto* numbers = reinterpret_cast<uint64_t*>(elements.data());
    for (size_t i = 0; i < count; ++i) numbers[i] = rank_of<k>(elements[i].val) - least;
    if (uint64_t* sorted = sort_by_bytes(numbers, numbers + count, count); sorted != numbers)
        std::copy_n(sorted, count, numbers);
    if (descending) std::reverse(numbers, numbers + count);
    for (size_t i = count; i-- > 0;) elements[i] = {value_of<k>(numbers[i] + least), i, nullptr};
}

// The texts that a list is sorted by: its keys or its values.
template <bool keys> vorn_string* text_of(const vorn_hash_bucket& element) {
    return keys ? element.key : element.val.is_string() ? element.val.str : nullptr;
}

// Whether the list is sorted by texts alone, and these compare by their bytes. One of them may be a number, since only
// two numbers compare as such.
template <bool keys> bool compare_by_bytes(const vorn_array* list, int64_t flags) {
    if (flags != SORT_REGULAR && flags != SORT_STRING) return false;
    int numbers = 0;
    for (const vorn_hash_bucket& element : vorn_each(list)) {
        const vorn_string* text = text_of<keys>(element);
        if (!text || (flags == SORT_REGULAR && vorn_text_number(text).type && ++numbers > 1)) return false;
    }
    return true;
}

// How many bytes all the texts begin with, as far as it is worth a look.
template <bool keys> size_t common_start(std::span<const vorn_hash_bucket> elements) {
    std::string_view start = vorn_view(text_of<keys>(elements[0])).substr(0, 256);
    for (const vorn_hash_bucket& element : elements) {
        std::string_view text = vorn_view(text_of<keys>(element));
        if (text.starts_with(start)) continue;
        start = {start.begin(), std::mismatch(start.begin(), start.end(), text.begin(), text.end()).first};
    }
    return start.size();
}

// The bytes behind the common start, as far as they fit, the first one highest.
uint64_t rank_of(const vorn_string* string, size_t start) {
    std::string_view text = vorn_view(string).substr(start);
    uint64_t bytes = 0;
    if (text.size() >= sizeof bytes) std::memcpy(&bytes, text.data(), sizeof bytes);
    else std::memcpy(&bytes, text.data(), text.size());
    return be64toh(bytes);
}

// A text with what it is compared by, in the place of the list's element.
struct read_text {
    vorn_string* text;
    uint64_t rank;
    vorn_text_number number;
};
static_assert(sizeof(read_text) == sizeof(vorn_hash_bucket));

int compare_bytes(uint64_t rank1, const vorn_string* s1, uint64_t rank2, const vorn_string* s2) {
    if (rank1 != rank2) return rank1 > rank2 ? 1 : -1;
    return vorn_binary_strcmp(s1->bytes, s1->len, s2->bytes, s2->len);
}

template <bool descending> int compare_texts(const void* first, const void* second) {
    auto &a = *static_cast<const read_text*>(first), &b = *static_cast<const read_text*>(second);
    bool are_numbers = a.number.type && b.number.type;
    int order = are_numbers ? vorn_compare_texts(a.number, a.text, b.number, b.text)
                            : compare_bytes(a.rank, a.text, b.rank, b.text);
    return descending ? order < 0 : order > 0; // nothing else is asked for
}

// Texts that are numbers may be equal and yet differ. The engine's sort decides about their order.
void sort_texts(std::span<vorn_hash_bucket> elements, bool as_numbers, bool descending) {
    const size_t count = elements.size(), start = common_start<false>(elements);
    auto* texts = reinterpret_cast<read_text*>(elements.data());
    for (size_t i = 0; i < count; ++i) {
        vorn_string* text = elements[i].val.str;
        texts[i] = {text, rank_of(text, start), {}};
        if (as_numbers) texts[i].number = vorn_text_number(text);
    }
    if (as_numbers) {
        vorn_sort(texts, count, sizeof *texts, descending ? compare_texts<true> : compare_texts<false>,
                  kiv_swap_records<read_text>);
    } else {
        std::sort(texts, texts + count,
                  [](auto& a, auto& b) { return compare_bytes(a.rank, a.text, b.rank, b.text) < 0; });
        if (descending) std::reverse(texts, texts + count);
    }
    for (size_t i = 0; i < count; ++i) {
        vval value;
        value.set_string(texts[i].text);
        elements[i] = {value, i, nullptr};
    }
}

template <bool keys, bool descending> int compare_elements(const void* first, const void* second) {
    auto &a = *static_cast<const vorn_hash_bucket*>(first), &b = *static_cast<const vorn_hash_bucket*>(second);
    int order = compare_bytes(a.val.next, text_of<keys>(a), b.val.next, text_of<keys>(b));
    return descending ? order < 0 : order > 0;
}

// The engine's sort, with half of each rank in the field `next`, which is set anew afterwards.
template <bool keys, bool descending>
void sort_elements(void* base, size_t count, size_t, vorn_sort_compare_func, vorn_sort_swap_func) {
    std::span elements(static_cast<vorn_hash_bucket*>(base), count);
    const size_t start = common_start<keys>(elements);
    for (vorn_hash_bucket& element : elements) element.val.next = rank_of(text_of<keys>(element), start) >> 32;
    vorn_sort_buckets(elements.data(), count, compare_elements<keys, descending>, kiv_swap_records<vorn_hash_bucket>);
}

template <bool keys> bool sort_by_text(vorn_array* list, int64_t flags, bool descending) {
    if (!compare_by_bytes<keys>(list, flags)) return false;
    vorn_hash_sort_ex(list, descending ? sort_elements<keys, true> : sort_elements<keys, false>, nullptr, false);
    return true;
}

} // namespace

bool kiv_sort_by_text_value(vorn_array* list, int64_t flags, bool descending) {
    return sort_by_text<false>(list, flags, descending);
}
bool kiv_sort_by_text_key(vorn_array* list, int64_t flags, bool descending) {
    return sort_by_text<true>(list, flags, descending);
}

bool kiv_sort_plain(vorn_array* list, int64_t flags, bool descending) {
    if (!list->count || (flags != SORT_REGULAR && flags != SORT_NUMERIC && flags != SORT_STRING)) return false;
    kind k = kind_of(list, flags);
    if (k == kind::other) return false;
    bool as_numbers = k == kind::texts && !compare_by_bytes<false>(list, flags);
    if (!list->is_packed() || list->used != list->count) vorn_hash_renumber(list);
    std::span elements(list->data, list->count);
    if (k == kind::texts) sort_texts(elements, as_numbers, descending);
    else if (k == kind::integers) sort_numbers<kind::integers>(elements, descending);
    else if (k == kind::fractions) sort_numbers<kind::fractions>(elements, descending);
    else sort_numbers<kind::numbers>(elements, descending);
    list->internal_pointer = 0;
    list->next_free = list->count;
    return true;
}
