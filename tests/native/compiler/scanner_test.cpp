#include <gtest/gtest.h>

#include "source.h"
#include "tests/native/engine.h"

using namespace std::string_literals;

namespace {

struct scan {
    std::string source, tokens;
};

void check(std::initializer_list<scan> table, int state, bool grammar) {
    for (const scan& row : table) EXPECT_EQ(tokens_of(row.source, state, grammar), row.tokens) << row.source;
}
void in_code(std::initializer_list<scan> table) { check(table, VORN_SCAN_CODE, true); }
void in_file(std::initializer_list<scan> table) { check(table, VORN_SCAN_INITIAL, false); }

} // namespace

TEST(Scanner, Tags) {
    compiler_globals.short_tags = false;
    in_file({
        {"a<?kiv\r\n1", "T_INLINE_HTML:'a' T_OPEN_TAG 2| T_LNUMBER:1"},
        {"<?KIV 1?>\r\nb", "T_OPEN_TAG T_LNUMBER:1 T_CLOSE_TAG 2| T_INLINE_HTML:'b'"},
        {"<?kiv", "T_INLINE_HTML:'<?kiv'"},
        {"<?kivx <?=1", "T_INLINE_HTML:'<?kivx ' T_OPEN_TAG_WITH_ECHO T_LNUMBER:1"},
        {"<?xml a?>", "T_INLINE_HTML:'<?xml a?>'"},
        {"<", "T_INLINE_HTML:'<'"},
        {"", ""},
        {"a\nb\r\nc\rd<?=1", "T_INLINE_HTML:'a\nb\r\nc\rd' 4| T_OPEN_TAG_WITH_ECHO T_LNUMBER:1"},
    });
    compiler_globals.short_tags = true;
    in_file({
        {"a<?xml", "T_INLINE_HTML:'a' T_OPEN_TAG T_STRING:'xml'"},
        {"<?kiv", "T_INLINE_HTML:'<?kiv'"},
    });
    EXPECT_EQ(tokens_of("<?= 1 ?>a<?kiv ;", VORN_SCAN_INITIAL, true), "T_ECHO T_LNUMBER:1 ; T_INLINE_HTML:'a' ;");
}

TEST(Scanner, WordsAndOperators) {
    in_code({
        {"If iffy TRUE \xC3\xA9t\xC3\xA9", "T_IF T_STRING:'iffy' T_STRING:'TRUE' T_STRING:'\xC3\xA9t\xC3\xA9'"},
        {"yield\n\tfrom yield from_x yield /**/ from",
         "T_YIELD_FROM 2| T_YIELD T_STRING:'from_x' T_YIELD T_STRING:'from'"},
        {"( int )(\tBOOLEAN\t)(binary)(\nint)", "T_INT_CAST T_BOOL_CAST T_STRING_CAST ( 2| T_STRING:'int' )"},
        {"$a->class->b::class$$c", "T_VARIABLE:'a' T_OBJECT_OPERATOR T_STRING:'class' T_OBJECT_OPERATOR T_STRING:'b' "
                                   "T_DOUBLE_COLON T_CLASS $ T_VARIABLE:'c'"},
        {"a?\?=b <=> c<>d<<=e ** f**=...",
         "T_STRING:'a' T_COALESCE = T_STRING:'b' T_SPACESHIP T_STRING:'c' T_IS_NOT_EQUAL "
         "T_STRING:'d' T_SL_EQUAL T_STRING:'e' T_POW T_STRING:'f' T_POW_EQUAL T_ELLIPSIS"},
        {"A\\b namespace\\c", "T_STRING:'A' T_NS_SEPARATOR T_STRING:'b' T_NAMESPACE T_NS_SEPARATOR T_STRING:'c'"},
        {"}}{", "} } {"},
    });
}

TEST(Scanner, Numbers) {
    in_code({
        {"9223372036854775807 9223372036854775808", "T_LNUMBER:9223372036854775807 T_DNUMBER:9223372036854775808.0"},
        {"0x7FFFFFFFFFFFFFFF 0x8000000000000000 0x000000000000000000001",
         "T_LNUMBER:9223372036854775807 "
         "T_DNUMBER:9223372036854775808.0 T_LNUMBER:1"},
        {"0b" + std::string(63, '1') + " 0b" + std::string(64, '1'),
         "T_LNUMBER:9223372036854775807 T_DNUMBER:18446744073709551616.0"},
        {"0777777777777777777777 01000000000000000000000 010 0",
         "T_LNUMBER:9223372036854775807 T_DNUMBER:9223372036854775808.0 T_LNUMBER:8 T_LNUMBER:0"},
        {"1..2 1.e3 .5 1e3 1e 0x 0b2 1_0",
         "T_DNUMBER:1.0 T_DNUMBER:0.2 T_DNUMBER:1000.0 T_DNUMBER:0.5 T_DNUMBER:1000.0 "
         "T_LNUMBER:1 T_STRING:'e' T_LNUMBER:0 T_STRING:'x' T_LNUMBER:0 T_STRING:'b2' "
         "T_LNUMBER:1 T_STRING:'_0'"},
        {"08", "T_ERROR Invalid numeric literal in line 1"},
        {"\n0777777777777777777778", "T_ERROR Invalid numeric literal in line 2"},
    });
    EXPECT_EQ(tokens_of("08"), "T_LNUMBER Invalid numeric literal in line 1");
}

TEST(Scanner, Comments) {
    check(
        {
            {"#a\r\n//b?>\n", "T_COMMENT 2| T_COMMENT T_CLOSE_TAG"},
            {"/**/ /***/ /* a\n */ /** b\n */1", "T_COMMENT T_WHITESPACE T_COMMENT T_WHITESPACE T_COMMENT 2| "
                                                 "T_WHITESPACE T_DOC_COMMENT 3| T_LNUMBER:1"},
        },
        VORN_SCAN_CODE, false);
    EXPECT_EQ(tokens_of("\n/* a"), "T_WHITESPACE 2| T_COMMENT");
    EXPECT_EQ(engine_last_error, "Unterminated comment starting line 2");
}

TEST(Scanner, UnexpectedCharactersAreSkipped) {
    EXPECT_EQ(tokens_of("1\f+\x7f"s + '\0' + "2"), "T_LNUMBER:1 + T_LNUMBER:2");
    EXPECT_EQ(tokens_of("\f"), "");
    EXPECT_EQ(engine_last_error, "Unexpected character in input:  '\f' (ASCII=12) state=0");
}

TEST(Scanner, Strings) {
    in_code({
        {R"('a\'b\\c\n' '' b'x')", R"(T_CONSTANT_ENCAPSED_STRING:'a'b\c\n' T_CONSTANT_ENCAPSED_STRING:'' )"
                                   "T_CONSTANT_ENCAPSED_STRING:'x'"},
        {"'a\n' 1", "T_CONSTANT_ENCAPSED_STRING:'a\n' 2| T_LNUMBER:1"},
        {R"("a\n\t\\\$\"\`\x41\x4g\101\08\u{1F600}\u41\q\")",
         "\" T_ENCAPSED_AND_WHITESPACE:'a\n\t\\$\"\\`A\4g"s + "A" + '\0' + "8\xF0\x9F\x98\x80\\u41\\q\"'"},
        {R"("\u{7FF}\u{FFFF}\u{41}\e\v\f")", "T_CONSTANT_ENCAPSED_STRING:'\xDF\xBF\xEF\xBF\xBF"s + "A\033\v\f'"},
        {"\"\n\\u{}\"", "T_ERROR Invalid UTF-8 codepoint escape sequence in line 2"},
        {R"("\u{110000}")", "T_ERROR Invalid UTF-8 codepoint escape sequence: Codepoint too large in line 1"},
        {R"("\u{1000000000}")", "T_ERROR Invalid UTF-8 codepoint escape sequence: Codepoint too large in line 1"},
        {R"("a{$b}")", "\" T_ENCAPSED_AND_WHITESPACE:'a' T_CURLY_OPEN T_VARIABLE:'b' } \""},
        {R"("$a[0]$a[-1]$a[0x1]$a[9223372036854775808]$a[b]$a->b->c$a-> $")",
         "\" T_VARIABLE:'a' [ T_NUM_STRING:0 ] T_VARIABLE:'a' [ - T_NUM_STRING:1 ] T_VARIABLE:'a' [ T_NUM_STRING:'0x1' "
         "] "
         "T_VARIABLE:'a' [ T_NUM_STRING:'9223372036854775808' ] T_VARIABLE:'a' [ T_STRING:'b' ] T_VARIABLE:'a' "
         "T_OBJECT_OPERATOR T_STRING:'b' T_ENCAPSED_AND_WHITESPACE:'->c' T_VARIABLE:'a' "
         "T_ENCAPSED_AND_WHITESPACE:'-> $' \""},
        {R"("${a}${a[1]}${a . b}")",
         "\" T_DOLLAR_OPEN_CURLY_BRACES T_STRING_VARNAME:'a' } T_DOLLAR_OPEN_CURLY_BRACES T_STRING_VARNAME:'a' [ "
         "T_LNUMBER:1 ] } T_DOLLAR_OPEN_CURLY_BRACES T_STRING:'a' . T_STRING:'b' } \""},
        {"`a\\`\\\" $b`", "` T_ENCAPSED_AND_WHITESPACE:'a`\\\" ' T_VARIABLE:'b' `"},
        {"'a", "T_ENCAPSED_AND_WHITESPACE:null"},
        {"\"a $b", "\" T_ENCAPSED_AND_WHITESPACE:'a ' T_VARIABLE:'b'"},
        {"\"\\", "\" T_ENCAPSED_AND_WHITESPACE:'\\'"},
    });
    EXPECT_EQ(tokens_of(R"("\777")"), "T_CONSTANT_ENCAPSED_STRING:'\xFF'");
    EXPECT_EQ(engine_last_error, "Octal escape sequence overflow \\777 is greater than \\377");
}

TEST(Scanner, Heredocs) {
    const std::string missing =
        "Invalid body indentation level (expecting an indentation level of at least 2) in line ";
    const std::string mixed = "Invalid indentation - tabs and spaces cannot be mixed in line ";
    in_code({
        {"<<<A\nA;1", "T_START_HEREDOC 2| T_END_HEREDOC ; T_LNUMBER:1"},
        {"<<<A\na\\x41\"\\\"\nA;\n1", "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'aA\"\\\"' 3| T_END_HEREDOC ; 4| "
                                      "T_LNUMBER:1"},
        {"b<<<\t\"A\"\r\n  a\r\n\r\n   b\r\n  A.", "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'a\r\n\r\n b' 5| "
                                                   "T_END_HEREDOC ."},
        {"<<<'A'\n  $a\\n\n  A;", "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'$a\\n' 3| T_END_HEREDOC ;"},
        {"<<<A\n  a $b\n  c\n \n  A;",
         "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'a ' T_VARIABLE:'b' T_ENCAPSED_AND_WHITESPACE:'\nc\n' 5| "
         "T_END_HEREDOC ;"},
        {"<<<A\n  {$a[<<<B\n x\n B]}\n  A;",
         "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'' T_CURLY_OPEN T_VARIABLE:'a' [ T_START_HEREDOC 3| "
         "T_ENCAPSED_AND_WHITESPACE:'x' 4| T_END_HEREDOC ] } T_ENCAPSED_AND_WHITESPACE:'' 5| T_END_HEREDOC ;"},
        {"<<<A\nAB\nA1\n A_\nA;", "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'AB\nA1\n A_' 5| T_END_HEREDOC ;"},
        {"<<<A\na\nA", "T_START_HEREDOC 2| T_ENCAPSED_AND_WHITESPACE:'a\nA'"}, // nothing behind the label
        {"<<<A\n a\n  A;", "T_START_HEREDOC 2| T_ERROR " + missing + "2"},
        {"<<<A\n  a\n b\n  A;", "T_START_HEREDOC 2| T_ERROR " + missing + "3"},
        {"<<<A\n  a\n $b\n  A;", "T_START_HEREDOC 2| T_ERROR " + missing + "3"},
        {"<<<A\n$b\n  A;", "T_ERROR " + missing + "2"},
        {"<<<'A'\n  a\n\tb\n  A;", "T_START_HEREDOC 2| T_ERROR " + mixed + "3"},
        {"<<<A\na\n \tA;", "T_START_HEREDOC 2| T_ERROR " + mixed + "3"},
        {"<<<A\n \tA;", "T_ERROR " + mixed + "2"},
    });
}

TEST(Scanner, ReportsEveryTokenToItsHook) {
    static std::string seen;
    seen.clear();
    language_scanner_globals.on_event = [](int event, int token, int line, void*) {
        seen += std::to_string(event) + ":" + std::to_string(token) + ":" + std::to_string(line) + " ";
    };
    tree_of("class A {\nconst IF = 1; }");
    language_scanner_globals.on_event = nullptr;
    EXPECT_EQ(seen, "0:361:1 0:382:1 0:319:1 0:382:1 0:123:1 0:382:1 0:347:2 0:382:2 0:327:2 1:319:0 0:382:2 0:61:2 "
                    "0:382:2 0:317:2 0:59:2 0:382:2 0:125:2 0:0:2 ");
}

// Long texts are looked through by blocks: what ends them, or a line, counts at every place of a block.
TEST(Scanner, EndsAtEveryPlaceOfABlock) {
    for (size_t length = 0; length < 40; ++length) {
        const std::string x(length, 'x'), text = "T_CONSTANT_ENCAPSED_STRING:'" + x;
        in_code({
            {"'" + x + "\\\\" + x + "'1", text + "\\" + x + "' T_LNUMBER:1"},
            {"\"" + x + "\\\"$ {`" + x + "\"1", text + "\"$ {`" + x + "' T_LNUMBER:1"},
            {"/*/" + x + "\r\n/\r " + x + "\n*/ \r\n\r\t1", "6| T_LNUMBER:1"},
            {"//" + x + "?" + x + "\r1#" + x + "?>", "2| T_LNUMBER:1 ;"},
        });
    }
}
