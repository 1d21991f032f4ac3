// The order in which equal elements end is part of the language; so are the comparisons on the way there.
#include "Vorn/base/vorn_sort.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

struct item {
    int64_t value;
    int64_t number; // position before the sort
};

int comparisons;

int compare(const void* a, const void* b) {
    ++comparisons;
    int64_t x = static_cast<const item*>(a)->value, y = static_cast<const item*>(b)->value;
    return x > y ? 1 : x < y ? -1 : 0;
}

void swap(void* a, void* b) { std::swap(*static_cast<item*>(a), *static_cast<item*>(b)); }

TEST(Sort, EqualElementsEndInAFixedOrder) {
    std::vector<item> items;
    for (int k = 0; k < 24; ++k) items.push_back({k * 7 % 3, k});
    vorn_sort(items.data(), items.size(), sizeof(item), compare, swap);
    std::vector<int64_t> order;
    for (const item& i : items) order.push_back(i.number);
    EXPECT_EQ(order, (std::vector<int64_t>{0, 9,  21, 18, 15, 12, 6,  3, 7,  22, 19, 16,
                                           4, 13, 1,  10, 14, 11, 17, 5, 20, 2,  8,  23}));

    item three[] = {{2, 0}, {1, 1}, {1, 2}};
    vorn_sort(three, 3, sizeof(item), compare, swap);
    EXPECT_TRUE(three[0].number == 2 && three[1].number == 1 && three[2].number == 0);
}

// Five values among many elements, so that nearly all are equal to others. Each row comes from carrying the steps out
// on a list of numbers, apart from this code.
TEST(Sort, ComparisonsAndOrderOfManyEqualElements) {
    struct {
        decltype(&vorn_sort) sort;
        size_t count;
        int comparisons;
        uint64_t order;
    } rows[] = {
        {vorn_sort, 16, 53, 439166427687},           {vorn_sort, 17, 53, 314080968158},
        {vorn_sort, 1023, 7808, 773844987768},       {vorn_sort, 5000, 49329, 293171443674},
        {vorn_insert_sort, 100, 1224, 421732053644}, {vorn_qsort, 17, 47, 73329701357},
        {vorn_qsort, 1000, 8713, 76798779472},
    };
    for (const auto& row : rows) {
        uint64_t state = 12345, order = 0;
        std::vector<item> items;
        for (size_t k = 0; k < row.count; ++k) {
            state = state * 6364136223846793005 + 1442695040888963407;
            items.push_back({static_cast<int64_t>((state >> 33) % 5), static_cast<int64_t>(k)});
        }
        comparisons = 0;
        row.sort(items.data(), items.size(), sizeof(item), compare, swap);
        for (const item& i : items) order = (order * 1000003 + i.number) % ((1ull << 40) - 87);
        EXPECT_EQ(comparisons, row.comparisons) << row.count;
        EXPECT_EQ(order, row.order) << row.count;
        EXPECT_TRUE(std::is_sorted(items.begin(), items.end(), [](auto& a, auto& b) { return a.value < b.value; }));
    }
}

// A callback that never calls two elements equal makes the most unequal splits there are.
TEST(Sort, ManyEqualElementsThatEachComeBehindTheOtherEndInTime) {
    std::vector<item> items(40000);
    for (size_t k = 0; k < items.size(); ++k) items[k].value = k % 2;
    comparisons = 0;
    auto compare_unequal = [](const void* a, const void* b) { return compare(a, b) < 0 ? -1 : 1; };
    vorn_sort(items.data(), items.size(), sizeof(item), compare_unequal, swap);
    EXPECT_LT(comparisons, 50'000'000); // without a limit: eight times as many
    EXPECT_TRUE(std::is_sorted(items.begin(), items.end(), [](auto& a, auto& b) { return a.value < b.value; }));
}

// A callback without any order must not lead outside the range.
TEST(Sort, NonsenseCallbacksStayInsideTheRange) {
    for (auto sort : {vorn_sort, vorn_insert_sort, vorn_qsort})
        for (size_t count : {0, 1, 2, 6, 17, 2000})
            for (int answer : {1, -1, 0}) {
                static int always;
                always = answer;
                std::vector<item> items(count);
                for (size_t k = 0; k < count; ++k) items[k].number = k;
                sort(
                    items.data(), count, sizeof(item), [](const void*, const void*) { return always; }, swap);
                int64_t sum = 0;
                for (const item& i : items) sum += i.number;
                EXPECT_EQ(sum, static_cast<int64_t>(count * (count - 1) / 2));
            }
}

} // namespace
