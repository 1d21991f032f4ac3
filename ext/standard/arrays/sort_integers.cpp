#include "sort_integers.h"

#include <algorithm>
#include <span>
#include <utility>

namespace {

constexpr uint32_t shortest_list = 64;

// A pass for each byte in which the numbers differ, the lowest first. Gives the one of the two rooms that has the
// result.
uint64_t* sort_by_bytes(uint64_t* numbers, uint64_t* spare, size_t count) {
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

} // namespace

bool kiv_sort_integers(vorn_array* list, bool descending) {
    const size_t count = list->count;
    if (count < shortest_list || !list->is_packed() || list->used != count) return false;
    vorn_hash_bucket* elements = list->data;
    int64_t least = INT64_MAX;
    for (const vorn_hash_bucket& element : std::span{elements, count}) {
        if (!element.val.is_long()) return false;
        least = std::min(least, element.val.num);
    }

    // An element has room for four numbers. Their distances from the least gather in the list's first quarter, and
    // spread from there again; in these directions none is overwritten before it is read.
    auto* numbers = reinterpret_cast<uint64_t*>(elements);
    const auto base = static_cast<uint64_t>(least);
    for (size_t i = 0; i < count; ++i) numbers[i] = static_cast<uint64_t>(elements[i].val.num) - base;
    if (uint64_t* sorted = sort_by_bytes(numbers, numbers + count, count); sorted != numbers)
        std::copy_n(sorted, count, numbers);
    if (descending) std::reverse(numbers, numbers + count);
    for (size_t i = count; i-- > 0;) {
        elements[i].val.set_long(static_cast<int64_t>(numbers[i] + base));
        elements[i].h = i;
        elements[i].key = nullptr;
    }
    list->internal_pointer = 0;
    list->next_free = static_cast<int64_t>(count);
    return true;
}
