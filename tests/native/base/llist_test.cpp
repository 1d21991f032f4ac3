// Linked list and stacks.
#include "Vorn/base/vorn_llist.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

std::vector<int> destroyed;
void note(void* data) { destroyed.push_back(*static_cast<int*>(data)); }

// Walks forwards with a position of its own and backwards with a null one, for which the list
// keeps the place itself. The two must agree, so a link broken in one direction shows.
std::vector<int> forwards(vorn_llist* list) {
    std::vector<int> values;
    vorn_llist_position at;
    for (void* d = vorn_llist_get_first_ex(list, &at); d; d = vorn_llist_get_next_ex(list, &at))
        values.push_back(*static_cast<int*>(d));
    EXPECT_EQ(vorn_llist_get_next_ex(list, &at), nullptr);
    std::vector<int> backwards;
    for (void* d = vorn_llist_get_last_ex(list, nullptr); d; d = vorn_llist_get_prev_ex(list, nullptr))
        backwards.insert(backwards.begin(), *static_cast<int*>(d));
    EXPECT_EQ(values, backwards);
    EXPECT_EQ(values.size(), vorn_llist_count(list));
    return values;
}

TEST(Lists, ElementsComeAndGo) {
    for (uint8_t persistent : {0, 1}) {
        vorn_llist list, copy;
        vorn_llist_init(&list, sizeof(int), note, persistent);
        for (int n : {3, 1, 4, 1, 5}) vorn_llist_add_element(&list, &n);
        int two = 2;
        vorn_llist_prepend_element(&list, &two);
        vorn_llist_copy(&copy, &list);

        // Drops what the previous pass logged when it destroyed its copy.
        destroyed.clear();
        int one = 1;
        // A nonzero result means a match here, unlike in the sort below. Only the first 1 goes.
        vorn_llist_del_element(&list, &one, [](void* a, void* b) { return int(*(int*)a == *(int*)b); });
        EXPECT_EQ(forwards(&list), (std::vector{2, 3, 4, 1, 5}));
        vorn_llist_remove_tail(&list);
        vorn_llist_apply_with_del(&list, [](void* data) { return *static_cast<int*>(data) % 2 == 0 ? 1 : 0; });
        EXPECT_EQ(forwards(&list), (std::vector{3, 1}));
        vorn_llist_clean(&list);
        // The log follows the calls: 1 by comparison, 5 from the tail, 2 and 4 as even numbers,
        // then 3 and 1 by the clean.
        EXPECT_EQ(destroyed, (std::vector{1, 5, 2, 4, 3, 1}));
        EXPECT_EQ(forwards(&list), std::vector<int>{});

        // The copy was made before the deletions, so it still has six elements.
        vorn_llist_sort(&copy, [](const vorn_llist_element** a, const vorn_llist_element** b) {
            return *reinterpret_cast<const int*>((*a)->data) - *reinterpret_cast<const int*>((*b)->data);
        });
        EXPECT_EQ(forwards(&copy), (std::vector{1, 1, 2, 3, 4, 5}));
        vorn_llist_destroy(&copy);
    }
}

TEST(Lists, EachCallbackReadsTheArgumentsFromTheirStart) {
    vorn_llist list;
    vorn_llist_init(&list, sizeof(int), nullptr, 0);
    for (int n : {1, 2, 3}) vorn_llist_add_element(&list, &n);
    static std::vector<int> seen;
    vorn_llist_apply_with_arguments(
        &list,
        [](void* data, int count, va_list arguments) {
            // Each element reads 10 and 100 again, so the first gives 1 + 10 + 100 = 111.
            int sum = *static_cast<int*>(data);
            while (count--) sum += va_arg(arguments, int);
            seen.push_back(sum);
        },
        2, 10, 100);
    EXPECT_EQ(seen, (std::vector{111, 112, 113}));
    vorn_llist_clean(&list);
}

TEST(Stacks, GrowByBlocks) {
    vorn_stack stack;
    vorn_stack_init(&stack, sizeof(int));
    EXPECT_EQ(vorn_stack_int_top(&stack), -1);
    for (int n = 0; n < 17; ++n) EXPECT_EQ(vorn_stack_push(&stack, &n), n);
    // Room comes in blocks of 16, so the seventeenth push raises it to 32.
    EXPECT_EQ(stack.max, 32);
    vorn_stack_del_top(&stack);
    EXPECT_EQ(vorn_stack_int_top(&stack), 15);
    static int calls;
    vorn_stack_apply(&stack, VORN_STACK_APPLY_TOPDOWN,
                     [](void* e) { return ++calls, int(*static_cast<int*>(e) == 13); });
    // From the top the callback sees 15, 14 and 13, and the nonzero result for 13 ends the walk.
    EXPECT_EQ(calls, 3);
    vorn_stack_clean(&stack, nullptr, true);
    EXPECT_TRUE(vorn_stack_is_empty(&stack) && !vorn_stack_base(&stack));

    vorn_ptr_stack pointers;
    vorn_ptr_stack_init(&pointers);
    char text[] = "abc";
    vorn_ptr_stack_n_push(&pointers, 3, text, text + 1, text + 2);
    EXPECT_EQ(pointers.max, 64);
    char *a, *b;
    // The last pushed comes out first, c then b, and one pointer remains. The 64 pushes below make
    // 65, one more than the room for 64, so it grows to 128.
    vorn_ptr_stack_n_pop(&pointers, 2, &a, &b);
    EXPECT_TRUE(*a == 'c' && *b == 'b' && vorn_ptr_stack_num_elements(&pointers) == 1);
    for (int n = 0; n < 64; ++n) vorn_ptr_stack_push(&pointers, text);
    EXPECT_EQ(pointers.max, 128);
    vorn_ptr_stack_destroy(&pointers);
}

} // namespace
