#include <gtest/gtest.h>

// Overflow wraps everywhere: the language's arithmetic counts on it.
TEST(Build, SignedOverflowWraps) {
    volatile int top = 0x7fffffff;
    EXPECT_EQ(top + 1, -0x7fffffff - 1);
}
