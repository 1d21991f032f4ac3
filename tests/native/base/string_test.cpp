// Counted strings, interning, builders.
#include "Vorn/base/vorn_string.h"

#include <gtest/gtest.h>

#include "Vorn/base/vorn_hash.h"
#include "Vorn/base/vorn_smart_str.h"

namespace {

// The slow reference for the real hash. The top bit is set so that no hash is 0, the value a
// string carries while it has none.
uint64_t plain_hash(std::string_view text) {
    uint64_t h = 5381;
    for (signed char c : text) h = h * 33 + c;
    return h | 1ull << 63;
}

TEST(Strings, HashTakesBytesAsSigned) {
    EXPECT_EQ(vorn_hash_func("", 0), 0x8000000000001505u);
    // The byte 0xff counts as -1, not 255, on every platform.
    EXPECT_EQ(vorn_hash_func("\xff", 1), (5381 * 33 - 1) | 1ull << 63);
    std::string text;
    for (int n = 0; n < 100; ++n) {
        EXPECT_EQ(vorn_hash_func(text.data(), text.size()), plain_hash(text)) << n;
        vorn_string* string = vorn_string_init(text + "what lies behind the end doesn't count");
        // Shortened by hand, with no NUL at the new end, so the hash has to go by len alone.
        string->len = text.size();
        EXPECT_EQ(vorn_string_hash(string), plain_hash(text)) << n;
        vorn_string_release(string);
        // Steps through byte values on both sides of 127, so negative ones occur at many
        // positions.
        text.push_back(static_cast<char>(n * 37 + 101));
    }
}

TEST(Strings, InterningDuringARequest) {
    vorn_string* first = vorn_string_init("request text");
    EXPECT_EQ(vorn_new_interned_string(first), first); // nobody else holds it: it moves in
    EXPECT_EQ(first->gc.type_word, 0x46u);
    EXPECT_EQ(vorn_string_init_interned("request text", 12, false), first);

    vorn_string* shared = vorn_string_init("shared text");
    // Stands for a second holder. The string can't move into the table then, so a copy does, and
    // the caller's reference is given up: 2 becomes 1.
    shared->gc.refcount = 2;
    vorn_string* interned = vorn_new_interned_string(shared);
    EXPECT_NE(interned, shared);
    EXPECT_EQ(shared->gc.refcount, 1u);
    // The text is in the table already, so the last reference is dropped and the caller gets the
    // interned string.
    EXPECT_EQ(vorn_new_interned_string(shared), interned); // frees it

    uint32_t known = vorn_known(VORN_STR_RESOURCE_CLOSED)->gc.type_word;
    EXPECT_EQ(known, 0x1C6u);
    EXPECT_EQ(vorn_new_interned_string(vorn_string_init("resource (closed)")), vorn_known(VORN_STR_RESOURCE_CLOSED));
    EXPECT_EQ(vorn_string_init_interned("", 0, false), vorn_empty_string);
    // The length decides, not the NUL: this is a string of one byte, and those have fixed strings
    // of their own.
    EXPECT_EQ(vorn_string_init_interned("\0", 1, false), vorn_one_char_string[0]);
    EXPECT_EQ(vorn_string_init_interned("kept in system memory", 21, true)->gc.type_word, 0xC6u);
    EXPECT_EQ(vorn_view(vorn_known(VORN_STR_ARGC)), "argc");
}

TEST(Strings, InterningAtStartUpLeavesNothingInRequestMemory) {
    // From here until the switch back, interned strings go to the storage that outlives requests.
    // Leaving it switched would affect the tests that follow.
    vorn_interned_strings_switch_storage(false);
    vorn_string* persistent = vorn_string_init("start-up text", true);
    EXPECT_EQ(vorn_new_interned_string(persistent), persistent);
    EXPECT_EQ(persistent->gc.type_word, 0x1C6u);
    // A string in request memory can't stay in that storage, so what comes back is a copy.
    vorn_string* copy = vorn_new_interned_string(vorn_string_init("text from request memory"));
    EXPECT_EQ(copy->gc.type_word, 0x1C6u);
    vorn_interned_strings_switch_storage(true);
    vorn_string* same = vorn_string_init("start-up text");
    // Found by content, from another block. The search takes no reference, so same is still ours
    // to release.
    EXPECT_EQ(vorn_interned_string_find_permanent(same), persistent);
    vorn_string_release(same);
}

TEST(Strings, ResizingAndSeparatingTakeOverTheHolder) {
    vorn_string* s = vorn_string_init("abcdef");
    // Fills in the hash, so that the resize has something to forget; a kept hash would belong to
    // the old text.
    vorn_string_hash(s);
    s = vorn_string_resize(s, 3);
    EXPECT_EQ(vorn_view(s), "abc");
    EXPECT_EQ(s->h, 0u);
    EXPECT_EQ(s->bytes[3], 0);
    vorn_string* other = vorn_string_copy(s);
    // Gives up s's share of the block and returns one of its own, so the write below doesn't reach
    // other.
    s = vorn_string_separate(s);
    s->bytes[0] = 'x';
    EXPECT_EQ(vorn_view(other), "abc");
    vorn_string_release(other);
    s = vorn_string_resize(s, 100000);
    // Only the old bytes are defined after growing.
    EXPECT_EQ(std::string_view(s->bytes, 3), "xbc");
    vorn_string_release(s);
    // Interned strings must not be written to, so separating one yields an ordinary copy.
    s = vorn_string_separate(vorn_known(VORN_STR_FILE));
    EXPECT_FALSE(s->is_interned());
    EXPECT_TRUE(vorn_string_equals_ci(s, "FILE") && !vorn_string_equals_ci(s, "FILES"));
    vorn_string_release(s);
}

TEST(Builders, GrowBy256BytesThenByPages) {
    // Each capacity is 25 bytes short of a round block: 231 of 256, 4071 of 4096, 8167 of 8192.
    // One byte more than fits moves to the next size.
    const size_t cases[][2] = {{1, 231}, {231, 231}, {232, 4071}, {4071, 4071}, {4072, 8167}};
    for (bool persistent : {false, true})
        for (auto& [length, capacity] : cases) {
            smart_str b{};
            smart_str_extend(&b, length, persistent);
            EXPECT_EQ(b.a, capacity) << length;
            EXPECT_EQ(b.s->gc.type_word, persistent ? 0x86u : 0x06u);
            smart_str_free(&b);
        }
    smart_str b{};
    for (int n = 0; n < 231; ++n) smart_str_append(&b, 'x');
    EXPECT_EQ(b.a, 4071u); // a full block grows one byte early
    // Hands the string over, ended with a NUL, so the caller releases it and not the builder.
    vorn_string* s = smart_str_extract(&b);
    EXPECT_EQ(vorn_view(s), std::string(231, 'x'));
    EXPECT_EQ(std::strlen(s->bytes), 231u);
    vorn_string_release(s);

    smart_string text{};
    // This builder loses only the NUL's byte: 255 of 256, then 4095 of 4096.
    smart_string_extend(&text, 255);
    EXPECT_EQ(text.a, 255u);
    smart_string_extend(&text, 1);
    EXPECT_EQ(text.a, 4095u);
    smart_string_free(&text);
    smart_string_extend(&text, 256);
    EXPECT_EQ(text.a, 4095u);
    smart_string_free(&text);
}

TEST(Builders, AppendTextNumbersAndEscapes) {
    smart_str b{};
    smart_str_append(&b, "n=");
    smart_str_append_long(&b, INT64_MIN);
    smart_str_append(&b, ' ');
    smart_str_append_unsigned(&b, UINT64_MAX);
    smart_str_append(&b, ' ');
    // The length is given because the text contains a NUL, which must come out as \x00.
    smart_str_append_escaped(&b, "\tA\\\x7f\0\x1b", 6);
    smart_str_append_printf(&b, " %s=%d", "x", 5);
    smart_str_0(&b);
    EXPECT_STREQ(b.s->bytes, "n=-9223372036854775808 18446744073709551615 \\tA\\\\\\x7F\\x00\\e x=5");
    smart_str_free(&b);
    // Freeing resets the builder, and extracting from an empty one gives the shared empty string.
    EXPECT_EQ(smart_str_extract(&b), vorn_empty_string);
}

} // namespace
