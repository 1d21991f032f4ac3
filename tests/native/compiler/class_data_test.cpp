/*
 * Checks three separate helpers: taking mangled property names apart, running the callbacks of
 * auto globals on lookup, and cutting paths down to their directory. The first and last go through
 * tables of inputs and expected results. The auto globals stay registered after their test, so
 * their names must not be used elsewhere.
 */
#include <gtest/gtest.h>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/compiler/vorn_gen.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

using namespace std::string_view_literals;

TEST(PropertyKeys, AreTakenApartAgain) {
    struct {
        std::string_view key, class_part, name;
        const char* notice;
    } cases[] = {
        {"plain", "", "plain", nullptr},
        {"", "", "", nullptr},
        {"\0A\0x"sv, "A", "x", nullptr},
        {"\0*\0prop"sv, "*", "prop", nullptr},
        {"\0class@anonymous\0/x.kiv0x7f\0p"sv, "class@anonymous\0/x.kiv0x7f"sv, "p", nullptr},
        {"\0\0x"sv, "", "\0\0x"sv, "Illegal member variable name"},
        {"\0"sv, "", "\0"sv, "Illegal member variable name"},
        {"\0ABC"sv, "", "\0ABC"sv, "Corrupt member variable name"},
        {"\0AB\0"sv, "", "\0AB\0"sv, "Corrupt member variable name"},
    };
    for (auto& c : cases) {
        vorn_string* key = vorn_string_init(c.key);
        const char *class_part, *name;
        size_t length;
        // The last message stays until it is replaced, so one from an earlier case would be taken
        // for this one's.
        engine_last_error.clear();
        EXPECT_EQ(vorn_unmangle_property_name_ex(key, &class_part, &name, &length), c.notice ? FAILURE : SUCCESS);
        EXPECT_EQ(engine_last_error, c.notice ? c.notice : "");
        EXPECT_EQ(std::string_view(name, length), c.name);
        // The name starts right behind the zero byte that ends the class part. For "\0A\0x" the
        // parts start at 1 and 3, so the class part is 3 - 1 - 1 = 1 byte long.
        EXPECT_EQ(class_part ? std::string_view(class_part, name - 1 - class_part) : "", c.class_part);
        vorn_string_release(key);
    }
    vorn_string* key = vorn_mangle_property_name("*", 1, "p", 1, false);
    EXPECT_EQ(vorn_view(key), "\0*\0p"sv);
    vorn_string_release(key);
}

TEST(AutoGlobals, AreFilledOnFirstMention) {
    static int fills, visits;
    auto add = [](const char* name, bool jit, bool (*arm)(vorn_string*)) {
        return vorn_register_auto_global(vorn_string_init_interned(name, std::strlen(name), true), jit, arm);
    };
    // The callback's result says whether it is to be called again: false means that it is done,
    // true that it runs on the next lookup as well.
    EXPECT_EQ(add("_ONCE", true, [](vorn_string*) { return ++fills, false; }), SUCCESS);
    EXPECT_EQ(add("_EACH", true, [](vorn_string*) { return ++visits, true; }), SUCCESS);
    EXPECT_EQ(add("_PLAIN", false, nullptr), SUCCESS);
    EXPECT_EQ(add("_ONCE", false, nullptr), FAILURE);
    vorn_activate_auto_globals();
    // These two ask to be filled late, so activation must not run their callbacks.
    EXPECT_EQ(fills + visits, 0);
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(vorn_is_auto_global_str("_ONCE", 5));
        EXPECT_TRUE(vorn_is_auto_global_str("_EACH", 5));
        EXPECT_TRUE(vorn_is_auto_global_str("_PLAIN", 6));
    }
    EXPECT_EQ(fills, 1);
    EXPECT_EQ(visits, 3);
    EXPECT_FALSE(vorn_is_auto_global_str("_once", 5));
}

TEST(Directories, AreCutOffTheirPaths) {
    struct {
        const char *path, *directory;
    } cases[] = {{"", ""},         {"/", "/"},
                 {"///", "/"},     {"a", "."},
                 {"a/", "."},      {"/a", "/"},
                 {"/a/b", "/a"},   {"/a/b//", "/a"},
                 {"/a//b", "/a"},  {"a/b", "a"},
                 {"//a", "/"},     {"./x", "."},
                 {"a/b/c", "a/b"}, {"/a/b/c.kiv", "/a/b"}};
    for (auto& c : cases) {
        std::string path = c.path;
        // The directory is written into the same buffer and its length returned, so each case
        // works on a copy. For "a" the one byte is overwritten with a dot.
        path.resize(vorn_dirname(path.data(), path.size()));
        EXPECT_EQ(path, c.directory) << c.path;
    }
}
