/*
 * Checks the helpers that stand in for C library and processor services: bounded copies, a
 * tokenizer, a stable merge sort, processor feature queries and the x87 precision switch. Each
 * test stands alone, but the last changes the floating-point mode of the running thread and has to
 * leave it as requests expect it. Feature queries come after the startup call that precedes them.
 */
#include "Vorn/base/vorn_platform.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cfenv>
#include <cstring>
#include <random>
#include <string>
#include <tuple>
#include <vector>

TEST(Platform, BoundedCopies) {
    char text[8];
    // The filling makes a stray write visible: with size 0 not even the NUL may be stored.
    std::memset(text, '.', sizeof text);
    EXPECT_EQ(kiv_strlcpy(text, "hello", 0), 5u);
    EXPECT_EQ(text[0], '.');
    EXPECT_EQ(kiv_strlcpy(text, "hello", 3), 5u);
    EXPECT_STREQ(text, "he");
    kiv_strlcpy(text, "abc", 8);
    // The return value is the length the full text would have, 3 + 3, so a caller sees the cut
    // when it isn't below the size.
    EXPECT_EQ(kiv_strlcat(text, "def", 5), 6u);
    EXPECT_STREQ(text, "abcd");
    EXPECT_EQ(kiv_strlcat(text, "efg", 8), 7u);
    EXPECT_STREQ(text, "abcdefg");
    EXPECT_EQ(kiv_strlcat(text, "xyz", 4), 7u); // no NUL in the first 4 bytes
    EXPECT_STREQ(text, "abcdefg");
}

TEST(Platform, Tokens) {
    char text[] = ",,a,,b", empty[] = "";
    char* position;
    EXPECT_STREQ(vare_strtok_r(text, ",", &position), "a");
    EXPECT_STREQ(vare_strtok_r(nullptr, ",", &position), "b");
    EXPECT_EQ(vare_strtok_r(nullptr, ",", &position), nullptr);
    EXPECT_EQ(vare_strtok_r(nullptr, ",", &position), nullptr);
    EXPECT_EQ(vare_strtok_r(empty, ",", &position), nullptr);
}

TEST(Platform, MergeSortIsStable) {
    struct record {
        int key, place;
        char more[5]; // no multiple of four
    };
    auto by_key = [](const void* a, const void* b) {
        return static_cast<const record*>(a)->key - static_cast<const record*>(b)->key;
    };
    std::mt19937 random(1);
    for (int count : {0, 1, 3, 5, 6, 11, 100, 1000})
        for (int keys : {1, 7, 100000}) {
            std::vector<record> records(count);
            for (int i = 0; i < count; ++i) records[i] = {static_cast<int>(random() % keys), i, {}};
            for (int again = 0; again < 2; ++again) { // then sorted already
                EXPECT_EQ(kiv_mergesort(records.data(), count, sizeof(record), by_key), 0);
                // Places must rise among equal keys, so this one strict comparison proves both
                // order and stability.
                for (int i = 1; i < count; ++i)
                    EXPECT_LT(std::tie(records[i - 1].key, records[i - 1].place),
                              std::tie(records[i].key, records[i].place));
            }
        }
    char pairs[] = "badc";
    errno = 0;
    // Elements of two bytes are refused, and the reason goes to errno.
    EXPECT_EQ(kiv_mergesort(pairs, 2, 2, by_key), -1);
    EXPECT_EQ(errno, EINVAL);
}

TEST(Platform, ProcessorFeatures) {
    vorn_cpu_startup();
    EXPECT_EQ(vorn_cpu_supports(VORN_CPU_LEAF1_EDX | 1 << 26), 1 << 26); // SSE2: every x86-64 has it
    EXPECT_EQ(vorn_cpu_supports(1 << 20) != 0, __builtin_cpu_supports("sse4.2") != 0);
    EXPECT_EQ(vorn_cpu_supports(VORN_CPU_LEAF7_EBX | 1 << 5) != 0, __builtin_cpu_supports("avx2") != 0);
}

TEST(Platform, RequestsComputeInDoublePrecision) {
    // 1 + 2^-60 needs 61 bits of mantissa: extended precision has 64, double 53. volatile keeps
    // the compiler from computing the sum itself.
    volatile long double one = 1, tiny = 0x1p-60L;
    auto is_extended = [&] { return one + tiny != one; };
    vorn_shutdown_fpu();
    ASSERT_TRUE(is_extended());
    vorn_init_fpu();
    EXPECT_FALSE(is_extended());
    vorn_shutdown_fpu();
    EXPECT_TRUE(is_extended());

    // vorn_ensure_fpu_mode saves no earlier mode, so the test keeps its own copy to return to.
    fenv_t extended;
    fegetenv(&extended);
    vorn_ensure_fpu_mode();
    EXPECT_FALSE(is_extended());
    vorn_shutdown_fpu(); // nothing was saved
    EXPECT_FALSE(is_extended());
    fesetenv(&extended);
    vorn_init_fpu(); // the request goes on
}
