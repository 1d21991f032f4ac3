#include "Vorn/runtime/vorn_multibyte.h"

#include <gtest/gtest.h>

#include <cstring>

#include "Vorn/compiler/vorn_compile.h"

namespace {

const char* const names[] = {"UTF-32BE", "UTF-32LE", "UTF-16BE", "UTF-16LE", "UTF-8"};

const vorn_encoding* fetch(const char* name) {
    for (const char* known : names)
        if (std::strcmp(name, known) == 0) return known;
    return nullptr;
}

// One name.
int parse_list(const char* text, size_t length, const vorn_encoding*** list, size_t* size, bool) {
    if (!length) return FAILURE;
    *list = static_cast<const vorn_encoding**>(std::malloc(sizeof(void*)));
    **list = fetch(std::string(text, length).c_str());
    *size = **list != nullptr;
    return SUCCESS;
}

} // namespace

TEST(Multibyte, KnowsNoEncodingByItself) {
    EXPECT_EQ(vorn_multibyte_get_functions(), nullptr);
    EXPECT_EQ(vorn_multibyte_fetch_encoding("UTF-8"), nullptr);
    EXPECT_EQ(vorn_multibyte_set_script_encoding_by_string("UTF-8", 5), FAILURE);
    EXPECT_EQ(vorn_multibyte_set_internal_encoding("x"), FAILURE);
    EXPECT_EQ(vorn_multibyte_encoding_converter(nullptr, nullptr, nullptr, 0, nullptr, nullptr), SIZE_MAX);
    EXPECT_STREQ(vorn_multibyte_get_encoding_name("name"), "name");
    for (bool persistent : {false, true}) {
        const vorn_encoding** list;
        size_t size = 1;
        EXPECT_EQ(vorn_multibyte_parse_encoding_list("a,b", 3, &list, &size, persistent), SUCCESS);
        EXPECT_EQ(size, 0u);
        pefree(list, persistent);
    }
}

TEST(Multibyte, ProvidersComeAndGo) {
    vorn_multibyte_provider provider = {
        .name = "test",
        .fetch_encoding = [](const char* name) { return std::strcmp(name, "UTF-8") ? fetch(name) : nullptr; },
        .parse_list = parse_list,
    };
    EXPECT_EQ(vorn_multibyte_set_functions(&provider), FAILURE); // one is missing
    EXPECT_EQ(vorn_multibyte_get_functions(), nullptr);

    provider.fetch_encoding = fetch;
    EXPECT_EQ(vorn_multibyte_set_functions(&provider), SUCCESS);
    EXPECT_STREQ(vorn_multibyte_get_functions()->name, "test");
    EXPECT_EQ(vorn_multibyte_encoding_utf16le, names[3]);

    EXPECT_EQ(vorn_multibyte_set_script_encoding_by_string("UTF-8", 5), SUCCESS);
    EXPECT_EQ(vorn_multibyte_set_script_encoding_by_string("", 0), FAILURE);
    EXPECT_EQ(vorn_multibyte_set_script_encoding_by_string("klingon", 7), FAILURE);
    ASSERT_EQ(compiler_globals.script_encoding_list_size, 1u);
    EXPECT_EQ(compiler_globals.script_encoding_list[0], names[4]);
    EXPECT_EQ(vorn_multibyte_set_script_encoding_by_string(nullptr, 0), SUCCESS);
    EXPECT_EQ(compiler_globals.script_encoding_list, nullptr);

    vorn_multibyte_restore_functions();
    EXPECT_EQ(vorn_multibyte_get_functions(), nullptr);
}
