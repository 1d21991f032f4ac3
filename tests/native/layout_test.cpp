// Sizes and offsets that loaded extensions count on.
#include <gtest/gtest.h>

#include "vorn_hash.h"
#include "vorn_llist.h"

static_assert(sizeof(vval) == 16 && offsetof(vval, tag_word) == 8 && offsetof(vval, extra) == 10 &&
              offsetof(vval, aux) == 12);
static_assert(sizeof(vorn_refcounted) == 8);
static_assert(sizeof(vorn_string) == 24 && offsetof(vorn_string, len) == 16 && offsetof(vorn_string, bytes) == 24);
static_assert(sizeof(vorn_reference) == 24);
static_assert(sizeof(vorn_hash_bucket) == 32);
static_assert(sizeof(vorn_array) == 56 && offsetof(vorn_array, mask) == 12 && offsetof(vorn_array, data) == 16 &&
              offsetof(vorn_array, used) == 24 && offsetof(vorn_array, next_free) == 40);
static_assert(sizeof(vorn_llist) == 56 && offsetof(vorn_llist_element, data) == 16);
static_assert(sizeof(vorn_stack) == 24 && sizeof(vorn_ptr_stack) == 32);

// How a bucket's value reads through the packed flag bytes and the whole flags word.
TEST(Layout, FlagsWordHoldsTheIteratorCountInItsThirdByte) {
    vorn_array table{};
    table.flags = HASH_FLAG_PACKED;
    table.iterator_count = 3;
    EXPECT_EQ(table.flags_word, 0x30004u);
}
