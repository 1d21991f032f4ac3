/*
 * Checks which constant expressions are worked out before a script runs, which are left for run
 * time and which are refused. Each test passes a short source to with_expression, which parses it,
 * goes to the expression of the last statement and hands the address of its slot in the tree to a
 * callback. folded() lets the folder replace the node in that slot, while as_default() turns it
 * into a value that may still carry a tree. A fatal error becomes the returned string, so results
 * and refusals are compared alike. The tests share compiler_globals, so option bits set in one
 * must be cleared again.
 */
#include <gtest/gtest.h>

#include "Vorn/runtime/vorn_constants.h"
#include "code.h"
#include "source.h"

namespace {

// Runs the function on the expression of "return …;", the last statement of the source, as code of that op array.
template <class Use> std::string with_expression(std::string_view source, Use use) {
    code_under_test code;
    vorn_file_context file;
    // Entered before parsing and left after fatal_error has returned, which it does with a message
    // when compilation fails, so enter and leave stay paired on both ways.
    vorn_enter_file_context(&file);
    std::string result;
    auto body = [&](vorn_ast* tree) {
        vorn_ast_list* statements = vorn_ast_as_list(tree);
        // Each statement before the last goes to vorn_gen_use and so has to be a use declaration.
        // They come first because `use A\B\Foo;` must be known when Foo::BAR is resolved. The
        // source needs at least one statement.
        for (uint32_t i = 0; i + 1 < statements->children; ++i) vorn_gen_use(statements->child[i]);
        // The callback gets the address of the child pointer, so that folding can put another node
        // in its place and still be read through the same slot.
        result = use(&statements->child[statements->children - 1]->child[0]);
    };
    std::string error = fatal_error([&] {
        with_tree(
            source, VORN_SCAN_CODE, [](vorn_ast* tree, void* body_) { (*static_cast<decltype(body)*>(body_))(tree); },
            &body);
    });
    vorn_leave_file_context(&file);
    return error == "none" ? result : error;
}

std::string folded(std::string_view expression) {
    return with_expression("return " + std::string(expression) + ";", [](vorn_ast** slot) -> std::string {
        vorn_fold_constant_expression(slot);
        return (*slot)->kind == VORN_AST_VVAL ? show(vorn_ast_get_vval(*slot)) : "not folded";
    });
}

std::string as_default(std::string_view source) {
    return with_expression(source, [](vorn_ast** slot) {
        vval value{};
        vorn_constant_expression_to_value(&value, *slot);
        std::string text = show(&value);
        // A value that has to wait carries its tree, which is read back as source text: `1 +
        // LATER` comes out as written, while `1 + 2` is already 3 and goes through show(). The
        // export must come before value is released.
        if (value.tag == VVAL_CONSTANT_AST) {
            vorn_string* exported = vorn_ast_export("", value.ast->tree(), "");
            text = vorn_view(exported);
            vorn_string_release(exported);
        }
        vval_release(&value);
        return text;
    });
}

} // namespace

// Short-circuit operators fold even beside a call that would not run. In the long array, true and
// 1.9 both become key 1, so 3 replaces 2; '2' becomes integer 2, '02' stays a string, and the last
// element gets 3, one above the highest integer key.
TEST(Fold, ComputesWhatIsCertain) {
    struct {
        const char *expression, *value;
    } cases[] = {
        {"1 + 2 * 3", "7"},
        {"'a' . 1 . 'b'", "'a1b'"},
        {"-'5'", "-5"},
        {"+'1.5'", "1.5"},
        {"7 % 2 ** 2", "3"},
        {"'ab' | 'c'", "'cb'"},
        {"!0 && 'a' > 'b'", "false"},
        {"1 || f()", "true"},
        {"0 && f()", "false"},
        {"null ?? 2", "2"},
        {"3 ?? f()", "3"},
        {"1 ?: f()", "1"},
        {"0 ? f() : 4 - 1", "3"},
        {"[1, 2][1]", "2"},
        {"['a' => 1]['a']", "1"},
        {"'abc'[1]", "'b'"},
        {"'abc'['1x']", "'b'"},
        {"null['x']['y']", "null"},
        {"[null => 1, true => 2, 1.9 => 3, '2' => 4, '02' => 5, 6]", "[''=>1, 1=>3, 2=>4, '02'=>5, 3=>6]"},
        {"[] + [1]", "[0=>1]"},
        {"__LINE__", "1"},
        {"__FUNCTION__ . __CLASS__ . __NAMESPACE__", "''"},
        {"__FILE__", "'test'"},
        {"Foo::class", "'Foo'"},
        {"TRUE", "true"},
        {"E_ALL", "32767"},
    };
    for (auto& c : cases) EXPECT_EQ(folded(c.expression), c.value) << c.expression;
}

// Code that never runs reports nothing.
TEST(Fold, LeavesTheRestToRunTime) {
    // The divisor 0.5 becomes 0 as an integer, and after key 9223372036854775807 there is no next
    // key, so neither can be settled early.
    for (const char* expression : {"1 / 0",          "1 % 0.5",
                                   "1 << -1",        "1 >> -1",
                                   "'a' + 1",        "'5 apples' * 2",
                                   "-'x'",           "[] + 1",
                                   "1 - []",         "-[]",
                                   "~null",          "~[]",
                                   "[] . 'a'",       "'abc'[5]",
                                   "'abc'[-1]",      "[1][7]",
                                   "[1]['a']",       "[&$a]",
                                   "[1, $a]",        "$a",
                                   "UNKNOWN",        "self::class",
                                   "1 + $a",         "$a ?? 1",
                                   "[UNKNOWN => 1]", "[9223372036854775807 => 1, 2]"})
        EXPECT_EQ(folded(expression), "not folded") << expression;
}

TEST(Fold, ReportsWhatCanNeverWork) {
    struct {
        const char *expression, *message;
    } cases[] = {
        {"[1, , 2]", "Cannot use empty array elements in arrays"},
        {"[[] => 1]", "Illegal offset type"},
        {"[list($a)]", "Cannot use list() as standalone expression"},
        {"$x::class", "Dynamic class names are not allowed in compile-time ::class fetch"},
        {"1 + 'a'[]", "Cannot use [] for reading"},
        {"\\self::class", "'\\self' is an invalid class name"},
    };
    for (auto& c : cases) EXPECT_EQ(folded(c.expression), c.message) << c.expression;
}

// A chain of 100,000 links is a tree equally deep on its left side, which a plain recursive walk
// might not survive. The last case compares only the length of the exported text.
TEST(Fold, LongChainsStayOffTheStack) {
    std::string expression = "'a'", result = "'a";
    for (int i = 0; i < 100'000; ++i) expression += " . 'b'", result += "b";
    EXPECT_EQ(folded(expression), result + "'");
    EXPECT_EQ(folded("$x . " + expression), "not folded");
    std::string constants = "A";
    for (int i = 0; i < 100'000; ++i) constants += " + A";
    EXPECT_EQ(as_default("return " + constants + ";").size(), constants.size());
}

// Names are resolved before the tree is stored, so the use lines are not needed later: Foo::BAR is
// kept as A\B\Foo::BAR.
TEST(Fold, DefaultsThatWaitKeepWhatTheyNeed) {
    struct {
        const char *source, *value;
    } cases[] = {
        {"return 1 + 2;", "3"},
        {"return 1 + LATER;", "1 + LATER"},
        {"return Foo::BAR;", "Foo::BAR"},
        {"use A\\B\\Foo; return Foo::BAR;", "A\\B\\Foo::BAR"},
        {"use const A\\LATER; return [LATER];", "[A\\LATER]"},
        {"return self::X . 'a';", "self::X . 'a'"},
        {"return static::X;", "\"static::\" is not allowed in compile-time constants"},
        {"return static::class;", "static::class cannot be used for compile-time class name resolution"},
        {"return $x::Y;", "Dynamic class names are not allowed in compile-time class constant references"},
        {"return 1 + f();", "Constant expression contains invalid operations"},
        {"return [1, $x];", "Constant expression contains invalid operations"},
    };
    for (auto& c : cases) EXPECT_EQ(as_default(c.source), c.value) << c.source;
}

TEST(Fold, ConstantsOfTheScriptCount) {
    // 9 is the length of the name and 5 the value, hence 6 below. The case-sensitive flag is why
    // fold_test is not found.
    vorn_register_long_constant("FOLD_TEST", 9, 5, VORN_CONST_CASE_SENSITIVE, 0);
    EXPECT_EQ(folded("FOLD_TEST + 1"), "6");
    EXPECT_EQ(folded("fold_test"), "not folded");
    // The first bit holds back FOLD_TEST but not E_ALL; the second holds back E_ALL too, and true
    // still folds under both.
    compiler_globals.compiler_options |= VORN_COMPILE_NO_CONSTANT_SUBSTITUTION;
    EXPECT_EQ(folded("FOLD_TEST"), "not folded");
    EXPECT_EQ(folded("E_ALL"), "32767");
    compiler_globals.compiler_options |= VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION;
    EXPECT_EQ(folded("E_ALL"), "not folded");
    EXPECT_EQ(folded("true"), "true");
    compiler_globals.compiler_options &=
        ~(VORN_COMPILE_NO_CONSTANT_SUBSTITUTION | VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION);
}
