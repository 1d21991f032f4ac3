// Ini text in its three modes, and where its errors are found.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_ini.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

using namespace std::string_literals;

namespace {

// "[section]", "key='value'", "key=null" in typed mode, "key" without a value, "key[offset]='value'"; errors follow.
void note(vval* first, vval* second, vval* third, int kind, void* argument) {
    std::string& result = *static_cast<std::string*>(argument);
    if (!result.empty()) result += " ";
    std::string name{vorn_view(first->str)};
    if (kind == VORN_INI_PARSER_SECTION) name = "[" + name + "]";
    if (third) name += "[" + std::string(vorn_view(third->str)) + "]";
    result += name + (second ? "=" + show(second) : "");
}

std::string parsed(const std::string& text, int mode = INI_SCANNER_NORMAL) {
    std::string result;
    engine_take_errors();
    int done = vorn_parse_ini_string(text.c_str(), false, mode, note, &result);
    std::string errors = engine_take_errors();
    EXPECT_EQ(done, errors.empty() ? SUCCESS : FAILURE);
    for (const char* part : {"syntax error, unexpected ", " in Unknown", "\n\n"})
        if (size_t at = errors.find(part); at != std::string::npos) errors.erase(at, std::strlen(part));
    return errors.empty() ? result : result + (result.empty() ? "" : " ") + "! " + errors;
}

struct ini_case {
    std::string text, result;
};

} // namespace

TEST(IniText, Values) {
    const ini_case cases[] = {
        {"k = v  \n", "k='v'"},
        {"k = v  ", "k='v  '"},
        {"  k = v\n\tx=y", "k='v' x='y'"},
        {"k = abc def\n", "k='abc def'"},
        {"k = \"a\" \"b\"\n", "k='ab'"},
        {"k = 'a' 'b'\n", "k='a b'"},
        {"k = x \"a\"\n", "k='xa'"},
        {"k\n", "k"},
        {"k", ""},
        {"k =\nx = ; c", "k='' x=''"},
        {"; c\n\n# c\r\nk = 1 ; c\rx=2", "# c k='1' x='2'"},
        {"a b.c-d = 1\n", "a b.c-d='1'"},
        {"k = on\nx = None\ny = nullx\nz = null\n", "k='1' x='' y='nullx' z=''"},
        {"k[] = 1\nk[x] = 2\nk[ a ] = 3\nk [\"a]\" 'b'] = 4\n", "k[]='1' k[x]='2' k[a ]='3' k[a]b]='4'"},
        {"[ a ]\n[a \"b\"]\n[]\n['a]']x=1\n[E_ALL]", "[ a ] [a b] [] [a]] x='1' [E_ALL]"},
        {"[a\\]b]\n[1.5]", "[a\\]b] [1.5]"},
        {"\xEF\xBB\xBFk = 1\n", "k='1'"},
    };
    for (auto& [text, result] : cases) EXPECT_EQ(parsed(text), result) << text;
}

TEST(IniText, QuotesAndDollars) {
    const ini_case cases[] = {
        {R"(k = "a\"b\\c\$d\te;=")", R"(k='a"b\c$d\te;=')"},
        {"k = \"C:\\dir\\\"\nx = 1", "k='C:\\dir\\' x='1'"},
        {"k = \"C:\\\\dir\\\\\" ; c\nx = 1", "k='C:\\dir\\' x='1'"},
        {"k = no$\nx = null$", "k='no$' x='null$'"},
        {"k = \"a\nb\"\nx = 'a\nb'", "k='a\nb' x='a\nb'"},
        {"k = \"\\${KIV_TEST}$5\"", "k='${KIV_TEST}$5'"},
        {"k = $\nx = a$\r\ny = E_ALL$\nz = $a$;b$", "k='$' x='a$' y='E_ALL$' z='$a$;b$'"},
        {"k = <${KIV_TEST}>\nx = \"a${ KIV_TEST }b\"\n[${KIV_TEST}]\ny[${KIV_TEST}]=${KIV_NO_TEST}",
         "k='<set>' x='asetb' [set] y[set]=''"},
    };
    setenv("KIV_TEST", "set", 1);
    for (auto& [text, result] : cases) EXPECT_EQ(parsed(text), result) << text;
    unsetenv("KIV_TEST");
}

TEST(IniText, ReferencesAskSettingsThenTheHost) {
    vorn_directive_lookup_hook = [](vorn_string* name) -> vval* {
        static test_value setting{"from settings"};
        return vorn_string_equals(name, "KIV_A") ? &setting : nullptr;
    };
    vorn_getenv = [](const char* name, size_t length) -> char* {
        return std::string_view(name, length).starts_with("KIV_") ? _estrdup("from the host") : nullptr;
    };
    setenv("KIV_B", "from the process", 1);
    setenv("LIV_C", "from the process", 1);
    EXPECT_EQ(parsed("k = ${KIV_A}, ${KIV_B}, ${LIV_C}\n"), "k='from settings, from the host, from the process'");
    vorn_directive_lookup_hook = nullptr;
    vorn_getenv = nullptr;
    unsetenv("KIV_B");
    unsetenv("LIV_C");
}

TEST(IniText, ConstantsAndExpressions) {
    const ini_case cases[] = {
        {"k = E_ALL & ~E_NOTICE\n", "k='32759'"},
        {"k = E_ALL\nx = \"E_ALL\"\ny = E_ALLX\n", "k='32767' x='E_ALL' y='E_ALLX'"},
        {"k = 1 | 2\nx = (abc)\ny = ~E_NOTICE\n", "k='3' x='abc' y='-9'"},
        {"k = 1|2&4\nx = ~1|2\ny = !0\nz = !(5 ^ 1)", "k='0' x='-2' y='1' z='0'"},
        {"k = 0x10 | 1\nx = 4294967297 | 2", "k='1' x='3'"},
    };
    for (auto& [text, result] : cases) EXPECT_EQ(parsed(text), result) << text;
}

TEST(IniText, RawMode) {
    const ini_case cases[] = {
        {"k = \"a;b\" ; c\n", "k='a;b'"},
        {"k = a;b\" ; c\n", "k='a'"},
        {"k = 'x'\nx = ${foo}\ny = on & \\\"(\nz = \"", "k=''x'' x='${foo}' y='on & \\\"(' z='\"'"},
        {"k =\nx = ; c\ny =", "k='' x='' y=''"},
        {"[ a'b ]\n[]\n k[ a ] = \"1\" \r\n", "[ a'b ] [] k[a ]='1'"},
    };
    for (auto& [text, result] : cases) EXPECT_EQ(parsed(text, INI_SCANNER_RAW), result) << text;
}

TEST(IniText, TypedMode) {
    const ini_case cases[] = {
        {"k = on\nx = no\ny = null\nz = \"on\"", "k=true x=false y=null z='on'"},
        {"k = 12\nx = 012\ny = -5\nz = (7)", "k=12 x=12 y=-5 z=7"},
        {"k = 1.5\nx = 1.\ny = .5\nz = 1e5", "k=1.5 x=1.0 y=0.5 z='1e5'"},
        {"k = 1 2\nx = 1.10 b\ny = \"12\"\nz = '12'", "k='1 2' x='1.10 b' y='12' z='12'"},
        {"k = 99999999999999999999\nx = 1|2", "k='99999999999999999999' x='3'"},
        {"[1]\nk[01] = 01", "[1] k[01]=1"},
    };
    for (auto& [text, result] : cases) EXPECT_EQ(parsed(text, INI_SCANNER_TYPED), result) << text;
}

TEST(IniText, ErrorsNameTheirLine) {
    const ini_case cases[] = {
        {"k[a][b] = 1", "! TC_SECTION, expecting '=' on line 1"},
        {"x=1\n\ntrue = x\ny=1", "x='1' ! BOOL_TRUE on line 3"},
        {"k = on x", "k='1' ! TC_CONSTANT on line 1"},
        {"k = a=b", "k='a' ! '=' on line 1"},
        {"\r\n\rk = 1)", "k='1' ! ')' on line 3"},
        {"k = (1\n", "! END_OF_LINE, expecting '^' or '|' or '&' or ')' on line 1"},
        {"k = \"abc", "! $end, expecting TC_DOLLAR_CURLY or TC_QUOTED_STRING or '\"' on line 1"},
        {"[a;b]", "! $end, expecting ']' on line 1"},
        {"[a]x=1\n$", "[a] x='1' ! '$' on line 2"},
        {"a='1\n2'\nb=\"3\n4\"\n[c\\\n]\n=", "a='1\n2' b='3\n4' [c\\\n] ! '=' on line 7"},
        {"k = 1\nx = it's\ny = 2", "k='1' x='it' ! $end on line 2"},
        {"k = ${a;b}", "! $end, expecting '}' on line 1"},
        {"k = " + std::string(20'000, '('), "! memory exhausted on line 1"},
    };
    for (auto& [text, result] : cases) EXPECT_EQ(parsed(text), result) << text.substr(0, 99);
    EXPECT_EQ(parsed("k = 1", 3), "! Invalid scanner mode\n");
}

TEST(IniText, Files) {
    std::string name = std::filesystem::temp_directory_path() / "kiv-XXXXXX", result;
    close(mkstemp(name.data()));
    std::ofstream(name) << "k = a\0b = 1\nx = \"a\0b\"\n)"s;
    auto file = [&] {
        vorn_file_handle handle{};
        handle.filename = name.c_str();
        return handle;
    };
    engine_take_errors();
    vorn_file_handle handle = file();
    EXPECT_EQ(vorn_parse_ini_file(&handle, false, INI_SCANNER_NORMAL, note, &result), FAILURE);
    EXPECT_EQ(result, "k='a' b='1' x='a\0b'"s);
    EXPECT_EQ(engine_take_errors(), "syntax error, unexpected ')' in " + name + " on line 3\n\n");
    handle = file();
    EXPECT_EQ(vorn_parse_ini_file(&handle, false, 5, note, &result), FAILURE);
    std::filesystem::remove(name);
    handle = file();
    EXPECT_EQ(vorn_parse_ini_file(&handle, false, INI_SCANNER_NORMAL, note, &result), FAILURE);
    vorn_file_handle_dtor(&handle);
}

// While the host reads its configuration, strings outlive the request and errors go to standard error.
TEST(IniText, AtStartUp) {
    auto callback = [](vval* key, vval* value, vval* offset, int, void* count) {
        for (vval* cell : {key, value, offset}) {
            EXPECT_TRUE(cell->str->is_persistent() && !cell->str->is_interned()) << vorn_view(cell->str);
            ++*static_cast<int*>(count);
        }
    };
    int strings = 0;
    const char* text =
        "k[] = \nk[a] = E_ALL\nk[\"\\\"\"] = on\nk[a'b'] = \"a\\$\" b\nk[1] = 1 | 2\nk[1]=${KIV_NO_TEST}\n)";
    testing::internal::CaptureStderr();
    EXPECT_EQ(vorn_parse_ini_string(text, true, INI_SCANNER_NORMAL, callback, &strings), FAILURE);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "KIV:  syntax error, unexpected ')' in Unknown on line 7\n");
    EXPECT_EQ(strings, 18);
    EXPECT_FALSE(compiler_globals.ini_startup_mode);
}

TEST(IniText, InsideACallback) {
    std::string result;
    auto callback = [](vval* key, vval* value, vval* offset, int kind, void* argument) {
        note(key, value, offset, kind, argument);
        vorn_parse_ini_string("in = \"1", false, INI_SCANNER_RAW, note, argument);
    };
    engine_take_errors();
    EXPECT_EQ(vorn_parse_ini_string("a = 1\nb = 'x'\n)", false, INI_SCANNER_NORMAL, callback, &result), FAILURE);
    EXPECT_EQ(result, "a='1' in='\"1' b='x' in='\"1'");
    EXPECT_EQ(engine_take_errors(), "syntax error, unexpected ')' in Unknown on line 3\n\n");
}
