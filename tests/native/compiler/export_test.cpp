#include <gtest/gtest.h>

#include "Vorn/base/vorn_errors.h"
#include "source.h"
#include "tests/native/engine.h"

namespace {

struct export_case {
    std::string source, text;
};

std::string repeat(std::string_view text, int count) {
    std::string result;
    while (count--) result += text;
    return result;
}

} // namespace

TEST(Export, Expressions) {
    const export_case table[] = {
        {"($a + $b) * $c", "($a + $b) * $c"},
        {"$a + ($b * $c)", "$a + $b * $c"},
        {"$a - ($b - $c)", "$a - ($b - $c)"},
        {"($a - $b) - $c", "$a - $b - $c"},
        {"2 ** (3 ** 4)", "2 ** 3 ** 4"},
        {"(2 ** 3) ** 4", "(2 ** 3) ** 4"},
        {"$a = ($b = 1) + 2", "$a = ($b = 1) + 2"},
        {"$a or $b && !$c", "$a || $b && !$c"},
        {"!!$a", "!(!$a)"},
        {"- -$a", "-(-$a)"},
        {"!$a instanceof B", "!$a instanceof B"},
        {"($a ?: $b) ? $c : $d", "$a ?: $b ? $c : $d"},
        {"$a ? $b : ($c ? $d : $e)", "$a ? $b : ($c ? $d : $e)"},
        {"array(1, 'a' => 2, &$b)", "[1, 'a' => 2, &$b]"},
        {"list(, $a) = $b", "[, $a] = $b"},
        {"0.1 + 1e100", "0.1 + 1.0E+100"},
        {"$a{0}", "$a[0]"},
        {"'\\'\\\\' . \"\\n\"", "'\\'\\\\' . '\n'"},
        {"$a->b->{$c . 'd'}->$e", "$a->b->{$c . 'd'}->$e"},
        {"$$a . ${'b c'} . A::$b . A::$$c . \\A::D", "$$a . ${b c} . A::$b . A::$$c . \\A::D"},
        {"f(...$a) + \\f() + namespace\\f() + $f()", "f(...$a) + \\f() + namespace\\f() + $f()"},
        {"isset($a, $b) && empty($c)", "isset($a) && isset($b) && empty($c)"},
        {"new A + new B(1)", "new A() + new B(1)"},
        {"(int)$a . (bool)$b . (unset)$c", "(int)$a . (bool)$b . (unset)$c"},
        {"exit or die(1)", "exit || exit(1)"},
        {"__line__ . __CLASS__", "__LINE__ . __CLASS__"},
        {"\"a\\n\\\"\\x01$a[b]{$b}c $d\"", "\"a\\n\\\"\\001{$a['b']}{$b}c $d\""},
        {"\"{$a}->b{$a}->1{$a}[\"", "\"{$a}->b$a->1{$a}[\""},
        {"\"\\x7b$a\"", "\"{{$a}\""},
        {"`ls \\` $a`", "`ls \\` $a`"},
        {"<<<A\na\n$b\nA\n", "\"a\\n$b\""},
        {"function &(?array $a, A &...$b) use (&$c, $d): ?\\E { yield; }",
         "function &(?array $a, A &...$b) use(&$c, $d): ?\\E {\n    yield ;\n}"},
        {"(function() { })()", "(function () {\n})()"},
        {"new class(1) extends A implements \\B { use T; }", "new class(1) extends A implements B {\n    use T;\n}"},
    };
    for (const export_case& row : table) EXPECT_EQ(exported(row.source + ";"), row.text) << row.source;
}

// What needs parentheses only because of what stands around it.
TEST(Export, ExpressionsReadBackAsTheyWere) {
    const std::string table[] = {"(new A)->b",
                                 "(new A)->b()",
                                 "(clone $a)->b",
                                 "(clone $a)[0]",
                                 "($a ?? $b)->c()",
                                 "($a->b)()",
                                 "(A::$b)()",
                                 "$a->b()()",
                                 "(A::B)->c",
                                 "A::B[0]",
                                 "(FOO)->x",
                                 "'A::b'()",
                                 "'a b'::c()",
                                 "'a'->b",
                                 "[1][0]",
                                 "($a . 'b')::c()",
                                 "$a::b()",
                                 "($a + $b) instanceof C",
                                 "(!$a) instanceof B",
                                 "-($a instanceof B)",
                                 "!$a instanceof B",
                                 "(-$a) instanceof B",
                                 "(include 'a') . 'b'",
                                 "'a' . include 'b'",
                                 "('a' . include 'b') . 'c'",
                                 "$a = include 'a'",
                                 "(yield) + 1",
                                 "yield (yield 1) => 2",
                                 "yield $a => yield 2",
                                 "[(yield 1) => 2]",
                                 "(print 1) + 2",
                                 "print 1 + 2",
                                 "$a = yield from $b",
                                 "($a <=> $b) == 1",
                                 "1 == ($a <=> $b)",
                                 "-$a ** 2",
                                 "(-$a) ** 2"};
    for (const std::string& source : table) {
        std::string text = exported(source + ";");
        EXPECT_EQ(tree_of(text + ";"), tree_of(source + ";")) << source << " became " << text;
    }
}

TEST(Export, Statements) {
    const export_case table[] = {
        {"if (1) echo 2, 3; elseif (4) { } else if (5) ; else { if (6) ; } 7;",
         "if (1) {\n    echo 2;\n    echo 3;\n} elseif (4) {\n} else if (5) {\n} else {\n    if (6) {\n    }\n}\n7;\n"},
        {"while (1) { { break; } continue 2; } do ; while (3);",
         "while (1) {\n    break;\n    continue 2;\n}\ndo {\n} while (3);\n"},
        {"for (;;) ; for ($a = 1, $b; $a; ++$a) ;", "for (;;) {\n}\nfor ($a = 1, $b; $a; ++$a) {\n}\n"},
        {"foreach ($a as $b => list($c)) ; foreach ($a as &$b) ;",
         "foreach ($a as $b => [$c]) {\n}\nforeach ($a as &$b) {\n}\n"},
        {"switch ($a) { case 1: default: return; } a: goto a;",
         "switch ($a) {\n    case 1:\n    default:\n        return;\n}\na:\ngoto a;\n"},
        {"try { throw $a; } catch (A | B $e) { } finally { }; 1;",
         "try {\n    throw $a;\n} catch (A | B $e) {\n} finally {\n}\n1;\n"},
        {"declare(ticks=1); declare(ticks=2) { } use function a, b as c;",
         "declare(ticks = 1);\ndeclare(ticks = 2) {\n}\nuse function a, b as c;\n"},
        {"global $a; static $b = 1; unset($c); __halt_compiler();",
         "global $a;\nstatic $b = 1;\nunset($c);\n__HALT_COMPILER();\n"},
        {"abstract class A extends \\B { var $a = 1, $b; static private $c; protected const D = 1; use T { a as "
         "protected b; T::c insteadof U; } final static function f(self $a = null) { } abstract function g(); } 1;",
         "abstract class A extends \\B {\n    public $a = 1, $b;\n    private static $c;\n    const D = 1;\n"
         "    use T {\n        a as protected b;\n        T::c insteadof U;\n    }\n"
         "    public static final function f(self $a = null) {\n    }\n\n    public abstract function "
         "g();\n\n}\n\n1;\n"},
        {"interface A extends B, C { } trait T { }", "interface A extends B, C {\n}\n\ntrait T {\n}\n\n"},
    };
    for (const export_case& row : table) {
        EXPECT_EQ(exported(row.source), row.text) << row.source;
        EXPECT_EQ(exported(row.text), row.text);
    }
}

TEST(Export, Values) {
    vval array;
    array.set_new_array(vorn_new_array(0));
    vval value;
    for (int64_t i : {1, -2}) {
        value.set_long(i);
        vorn_hash_next_index_insert(array.arr, &value);
    }
    value.set_null();
    vorn_hash_str_update(array.arr, "a'", 2, &value);
    compiler_globals.ast_arena = vorn_arena_create(1000);
    vorn_string* text = vorn_ast_export("assert(", vorn_ast_create_vval(&array), ")");
    EXPECT_EQ(vorn_view(text), "assert([0 => 1, 1 => -2, 'a\\'' => null])");
    vorn_string_release(text);
    vval_release(&array);
    vorn_arena_destroy(compiler_globals.ast_arena);
}

TEST(Export, LongAndDeepTrees) {
    for (std::string link : {" . $a", " + $a", "->a", "[1]", "->a()", " ?: $a", " && $a"})
        EXPECT_EQ(exported("$a" + repeat(link, 100000) + ";").size(), 2 + 100000 * link.size()) << link;
    std::string deep = repeat("[", 300) + "1" + repeat("]", 300);
    EXPECT_EQ(exported(deep + ";"), deep);
}
