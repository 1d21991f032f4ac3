// Quicksort that hands short ranges to an insertion sort. Which elements are compared, in which order and with which
// swaps, is visible to scripts: through callbacks that count or print, and through the order of equal elements.
#include "vorn_sort.h"

#include <algorithm>
#include <bit>

namespace {

// A range with its callbacks.
struct sorter {
    size_t size;
    vorn_sort_compare_func compare;
    vorn_sort_swap_func swap;
    bool of_values = false;   // each element begins with a value cell
    size_t work_left = 0;     // how many elements the splits may still look at
    bool has_patience = true; // that number may still be raised, once

    bool above(const char* a, const char* b) const { return compare(a, b) > 0; }

    // What values point to lies anywhere in memory: it is fetched while those before them are compared, first the
    // record, then the beginning of an array's contents. `next` steps through the elements that are left.
    VORN_INLINE void expect(const char* element, ptrdiff_t next, ptrdiff_t bytes_left) const {
        if (!of_values || bytes_left <= 4 * static_cast<ptrdiff_t>(size)) return;
        __builtin_prefetch(reinterpret_cast<const vval*>(element + 4 * next)->ptr);
        const auto* soon = reinterpret_cast<const vval*>(element + 2 * next);
        if (!soon->is_array()) return;
        for (int i = -2; i <= 2; i += 2) __builtin_prefetch(soon->arr->data + i);
    }

    bool order(char* a, char* b) const { // true when it had to swap
        if (!above(a, b)) return false;
        swap(a, b);
        return true;
    }

    void vorn_sort_3(char* a, char* b, char* c) const {
        if (!above(a, b)) {
            if (order(b, c)) order(a, b);
        } else if (!above(c, b)) {
            swap(a, c);
        } else {
            swap(a, b);
            order(b, c);
        }
    }

    void vorn_sort_4(char* a, char* b, char* c, char* d) const {
        vorn_sort_3(a, b, c);
        if (order(c, d) && order(b, c)) order(a, b);
    }

    void vorn_sort_5(char* a, char* b, char* c, char* d, char* e) const {
        vorn_sort_4(a, b, c, d);
        if (order(d, e) && order(c, d) && order(b, c)) order(a, b);
    }

    // Down to its place, neighbour by neighbour.
    void sink(char* from, char* to) const {
        for (; from > to; from -= size) swap(from, from - size);
    }

    // Where an element belongs that is below its left neighbour; two steps at a time.
    char* insertion_point(char* base, char* element) const {
        char* at = element - size;
        for (;;) {
            char* left = at - 2 * size;
            if (!above(left, element)) return above(left + size, element) ? left + size : at;
            if (left == base) return base;
            at = left;
            if (at == base + size) return above(element, base) ? at : base;
        }
    }

    void insert_sort(char* base, size_t count) const {
        auto at = [&](size_t index) { return base + index * size; };
        switch (count) {
        case 0:
        case 1: return;
        case 2: order(at(0), at(1)); return;
        case 3: vorn_sort_3(at(0), at(1), at(2)); return;
        case 4: vorn_sort_4(at(0), at(1), at(2), at(3)); return;
        case 5: vorn_sort_5(at(0), at(1), at(2), at(3), at(4)); return;
        }
        for (size_t i = 1; i < count; ++i) {
            char *element = at(i), *place = element - size;
            if (!above(place, element)) continue;
            if (i >= 6) place = insertion_point(base, element);
            else
                while (place > base && above(place - size, element)) place -= size;
            sink(element, place);
        }
    }

    // Splits [begin, end) around the pivot in its second element, whose place then lies before the result. The first
    // element is not above the pivot and the last one not below.
    char* partition(char* begin, char* end) const {
        char *pivot = begin + size, *i = pivot + size, *j = end - size;
        for (;;) {
            for (; expect(i, size, j - i), above(pivot, i);)
                if ((i += size) == j) return i;
            if ((j -= size) == i) return i;
            for (; expect(j, -size, j - i), above(j, pivot);)
                if ((j -= size) == i) return i;
            swap(i, j);
            if ((i += size) == j) return i;
        }
    }

    // The same for vorn_qsort, whose pivot is the middle element and goes first.
    char* split(char* begin, char* last) const {
        swap(begin, begin + (last - begin) / size / 2 * size);
        char *i = begin + size, *j = last;
        for (;;) {
            while (i < j && above(begin, i)) i += size;
            if (i > j) return j + size;
            for (; above(j, begin); j -= size)
                if (i >= j) return j;
            if (i >= j) return j + size;
            swap(i, j);
            j -= size;
            i += size;
        }
    }

    // Moves an element down among those at 2i + 1 and 2i + 2 until none of them comes behind it.
    void sift(char* base, size_t index, size_t count) const {
        for (size_t child; (child = 2 * index + 1) < count; index = child) {
            if (child + 1 < count && above(base + (child + 1) * size, base + child * size)) ++child;
            if (!order(base + child * size, base + index * size)) return;
        }
    }

    void heap_sort(char* base, size_t count) const {
        for (size_t i = count / 2; i-- > 0;) sift(base, i, count);
        while (--count > 0) {
            swap(base, base + count * size);
            sift(base, 0, count);
        }
    }

    // Some callbacks put an element behind itself, and arrays with different keys each come behind the other. Many such
    // pairs make unequal splits, too, but nobody has made such lists for it: they get more work, since a heap sort
    // would change their order. Only with many thousands of elements, which would take minutes, they are heap sorted in
    // the end.
    bool has_contradiction(char* base, size_t count) const {
        if (above(base, base)) return true;
        for (char *left = base, *end = base + (count - 1) * size; left < end; left += size)
            if (above(left, left + size) && above(left + size, left)) return true;
        return false;
    }

    void sort(char* base, size_t count) {
        while (count > 16) {
            if (count > work_left) {
                if (!has_patience || !has_contradiction(base, count)) return heap_sort(base, count);
                has_patience = false;
                work_left = std::max(count, size_t{1} << 25);
            }
            work_left -= count;
            size_t half = count / 2, quarter = count / 4;
            char *end = base + count * size, *middle = base + half * size;
            if (count >= 1024) vorn_sort_5(base, base + quarter * size, middle, middle + quarter * size, end - size);
            else vorn_sort_3(base, middle, end - size);
            swap(base + size, middle);
            char *right = partition(base, end), *place = right - size;
            swap(base + size, place);

            size_t left_count = (place - base) / size, right_count = (end - right) / size;
            if (left_count < right_count) {
                sort(base, left_count);
                base = right;
                count = right_count;
            } else {
                sort(right, right_count);
                count = left_count;
            }
        }
        insert_sort(base, count);
    }
};

} // namespace

// Only lists made for it have splits so unequal that this runs out. Two sorted lists end to end, and others that people
// have, need up to a quarter of it, and some of them have far more splits within each other than random lists.
static size_t most_work(size_t count) { return 8 * count * std::bit_width(count); }

void vorn_sort(void* base, size_t count, size_t size, vorn_sort_compare_func compare, vorn_sort_swap_func swap) {
    sorter{size, compare, swap, false, most_work(count)}.sort(static_cast<char*>(base), count);
}

void vorn_sort_buckets(vorn_hash_bucket* base, size_t count, vorn_sort_compare_func compare, vorn_sort_swap_func swap) {
    sorter{sizeof *base, compare, swap, true, most_work(count)}.sort(reinterpret_cast<char*>(base), count);
}

void vorn_insert_sort(void* base, size_t count, size_t size, vorn_sort_compare_func compare, vorn_sort_swap_func swap) {
    sorter{size, compare, swap}.insert_sort(static_cast<char*>(base), count);
}

void vorn_qsort(void* base, size_t count, size_t size, vorn_sort_compare_func compare, vorn_sort_swap_func swap) {
    if (count < 2) return;
    sorter s{size, compare, swap};
    struct range {
        char *begin, *last;
    };
    range waiting[64]; // the larger part waits, so there is at most one for each bit of the count
    int depth = 0;
    range now = {static_cast<char*>(base), static_cast<char*>(base) + (count - 1) * size};
    for (;;) {
        while (now.begin < now.last) {
            char* right = s.split(now.begin, now.last);
            char* place = right - size;
            swap(now.begin, place);
            range left_part = {now.begin, place - size}, right_part = {right, now.last};
            bool left_waits = left_part.last - left_part.begin > right_part.last - right_part.begin;
            const range& larger = left_waits ? left_part : right_part;
            if (larger.begin < larger.last) waiting[depth++] = larger;
            now = left_waits ? right_part : left_part;
        }
        if (!depth) return;
        now = waiting[--depth];
    }
}
