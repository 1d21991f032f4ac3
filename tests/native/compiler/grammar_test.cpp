/*
 * Checks a PHP grammar by feeding it small sources and comparing what comes back as text. Most
 * tests are tables of source and expected result, run through tree_of, which yields either a dump
 * of the syntax tree or, for a source that fails to parse, the error message with its line. In the
 * dumps a dash marks an empty child, and a number after a colon is the node's attribute. The last
 * test instead walks a tree in memory through with_tree, because it is about depth rather than
 * shape.
 */
#include <gtest/gtest.h>

#include "source.h"
#include "tests/native/engine.h"

namespace {

// What result holds depends on the table: a dump or full message in check, a message without its
// common prefix in SyntaxErrors, and equivalent PHP source in Precedence.
struct parse {
    std::string source, result;
};

// EXPECT_EQ does not stop the test, so a failing row still lets the later ones run; the streamed
// source tells which row it was.
void check(std::initializer_list<parse> table) {
    for (const parse& row : table) EXPECT_EQ(tree_of(row.source), row.result) << row.source;
}

// count must not be negative, since the loop ends only when it reaches zero; zero gives an empty
// string.
std::string repeat(std::string_view text, int count) {
    std::string result;
    while (count--) result += text;
    return result;
}

} // namespace

TEST(Grammar, SyntaxErrors) {
    const parse table[] = {
        {"if ($a): $x; else if ($b): $y; endif;", "unexpected 'if' (T_IF), expecting ':' in line 1"},
        {"class A { $x;", "unexpected '$x' (T_VARIABLE), expecting function (T_FUNCTION) or const (T_CONST) in line 1"},
        {"\necho 1", "unexpected end of file, expecting ',' or ';' in line 2"},
        {"$x = 1 +;", "unexpected ';' in line 1"},
        {"{", "unexpected end of file in line 1"},
        {"$x->;", "unexpected ';', expecting identifier (T_STRING) or variable (T_VARIABLE) or '{' or '$' in line 1"},
        {"\"$x[ 1]\";", "unexpected '' (T_ENCAPSED_AND_WHITESPACE), expecting '-' or identifier (T_STRING) or variable "
                        "(T_VARIABLE) or number (T_NUM_STRING) in line 1"},
        {"\"x", "unexpected end of file, expecting variable (T_VARIABLE) or ${ (T_DOLLAR_OPEN_CURLY_BRACES) or {$ "
                "(T_CURLY_OPEN) in line 1"},
        {"namespace A B;", "unexpected 'B' (T_STRING), expecting '{' in line 1"},
        {"use A\\;", "unexpected ';', expecting identifier (T_STRING) or '{' in line 1"},
        {"new class { use A { b insteadof c; } };",
         "unexpected 'insteadof' (T_INSTEADOF), expecting :: (T_DOUBLE_COLON) "
         "in line 1"},
        {"use \\A as 1;", "unexpected '1' (T_LNUMBER), expecting identifier (T_STRING) in line 1"},
        {"$a == $b == $c;", "unexpected '==' (T_IS_EQUAL) in line 1"},
        {"$a < $b > $c;", "unexpected '>' in line 1"},
        {"f() = 'a\nb';\n1 'a\nb';", "unexpected ''a' (T_CONSTANT_ENCAPSED_STRING) in line 4"},
        {"1 'abcdefghijklmnopqrstuvwxyz0123456789';", "unexpected ''abcdefghijklmnopqrstuvwxyz012' "
                                                      "(T_CONSTANT_ENCAPSED_STRING) in line 1"},
        {"goto \\;", "unexpected '\\' (T_NS_SEPARATOR), expecting identifier (T_STRING) in line 1"},
    };
    for (const parse& row : table) EXPECT_EQ(tree_of(row.source), "syntax error, " + row.result) << row.source;
    // These messages lack the "syntax error, " prefix, so they are compared whole.
    check({
        {"echo 08 +;", "Invalid numeric literal in line 1"}, // the first error stays the reported one
        {"function f() {\n__halt_compiler(); }",
         "__HALT_COMPILER() can only be used from the outermost scope in line 2"},
    });
}

// Neighbouring rows fix relative levels. Minus binds looser than ** but tighter than instanceof,
// while ! is looser than instanceof. An assignment after an operator still takes the variable next
// to it, as in `!$a = $b`.
TEST(Grammar, Precedence) {
    // Each in the form that shows how it was understood.
    const parse table[] = {
        {"$a + $b = $c", "$a + ($b = $c)"},
        {"!$a = $b", "!($a = $b)"},
        {"$a ? $b : $c ? $d : $e", "($a ? $b : $c) ? $d : $e"},
        {"$a ?? $b ?? $c", "$a ?? ($b ?? $c)"},
        {"-$a ** $b", "-($a ** $b)"},
        {"$a ** $b ** $c", "$a ** ($b ** $c)"},
        {"!$a instanceof B", "!($a instanceof B)"},
        {"$a * $b instanceof B", "$a * ($b instanceof B)"},
        {"-$a instanceof B", "(-$a) instanceof B"},
        {"clone $a ** $b", "(clone $a) ** $b"},
        {"print $a and $b", "(print $a) and $b"},
        {"print $a && $b", "print ($a && $b)"},
        {"$a or $b xor $c and $d", "$a or ($b xor ($c and $d))"},
        {"$a || $b && $c | $d ^ $e & $f", "$a || ($b && ($c | ($d ^ ($e & $f))))"},
        {"$a & $b == $c < $d << $e + $f * $g", "$a & ($b == ($c < ($d << ($e + ($f * $g)))))"},
        {"$a . $b + $c - $d", "(($a . $b) + $c) - $d"},
        {"include $a . $b && $c", "include (($a . $b) && $c)"},
        {"(int)$a + @$b", "((int)$a) + (@$b)"},
        {"$a = $b += $c", "$a = ($b += $c)"},
    };
    // Both spellings are parsed and their dumps compared, which works because parentheses leave no
    // node in the tree. The semicolon turns each expression into a complete statement.
    for (const parse& row : table) EXPECT_EQ(tree_of(row.source + ";"), tree_of(row.result + ";")) << row.source;
    // Parentheses cannot show how statements group, so the dangling else needs a dump: the branch
    // with the empty condition sits in the inner IF_STMT.
    check({{"if (1) if (2) 3; else 4;", "(IF_STMT (IF_BRANCH 1 (IF_STMT (IF_BRANCH 2 3) (IF_BRANCH - 4))))"}});
}

// Dumped children do not follow source order everywhere: FOREACH has the value before the key. A
// lone semicolon becomes an empty child, whereas an empty block or `while (1): endwhile;` gives an
// empty STATEMENT_LIST. HALT_COMPILER holds the offset just past its semicolon, 15 characters of
// name plus 3 for `();`, and the `$$$` after it is never parsed.
TEST(Grammar, Statements) {
    check({
        {"", ""},
        {"a: ; goto a;", "(LABEL 'a') - (GOTO 'a')"},
        {"foreach ($a as $k => [$b]) ; foreach ($a as &$b): endforeach;",
         "(FOREACH (VARIABLE 'a') (ARRAY:3 (ARRAY_PAIR (VARIABLE 'b') -)) (VARIABLE 'k') -) "
         "(FOREACH (VARIABLE 'a') (REFERENCE (VARIABLE 'b')) - (STATEMENT_LIST))"},
        {"for (;;$a, $b) while (1): endwhile;",
         "(FOR - - (EXPR_LIST (VARIABLE 'a') (VARIABLE 'b')) (WHILE 1 (STATEMENT_LIST)))"},
        {"switch (1): ; case 2: 3; default; endswitch;",
         "(SWITCH 1 (CASE_LIST (CASE 2 (STATEMENT_LIST 3)) (CASE - (STATEMENT_LIST))))"},
        {"if (1): 2; elseif (3): else: endif;", "(IF_STMT (IF_BRANCH 1 (STATEMENT_LIST 2)) (IF_BRANCH 3 "
                                                "(STATEMENT_LIST)) (IF_BRANCH - (STATEMENT_LIST)))"},
        {"try { } catch (A | \\B $e) { } finally { }",
         "(TRY (STATEMENT_LIST) (CATCH_LIST (CATCH (NAME_LIST 'A':1 'B') 'e' (STATEMENT_LIST))) (STATEMENT_LIST))"},
        {"unset($a, $b[],);", "(STATEMENT_LIST (UNSET (VARIABLE 'a')) (UNSET (DIM (VARIABLE 'b') -)))"},
        {"static $a, $b = 1; global $$a;", "(STATEMENT_LIST (STATIC_VAR 'a' -) (STATIC_VAR 'b' 1)) "
                                           "(STATEMENT_LIST (GLOBAL (VARIABLE (VARIABLE 'a'))))"},
        {"1 ?>a", "1 (ECHO 'a')"},
        {"__halt_compiler();\n$$$", "(HALT_COMPILER 18)"},
    });
}

// A leading backslash is dropped from the text, and the attribute keeps the difference: 'A':1 is
// unqualified, 'e':2 is relative to the namespace, and a fully qualified name has no number. In a
// group use the kind sits on the group when it is declared for all, as with function, and on each
// element when kinds are mixed. After `::` reserved words such as list and IF are plain names.
TEST(Grammar, Names) {
    check({
        {"namespace A\\B; \\C\\d(namespace\\e);",
         "(NAMESPACE 'A\\B' -) (CALL 'C\\d' (ARGUMENT_LIST (CONSTANT 'e':2)))"},
        {"use A, \\B\\C as D; use function f\\{g, h as i}; use \\a\\{function b, const C, D,};",
         "(USE_LIST:1 (USE_DECLARATION 'A' -) (USE_DECLARATION 'B\\C' 'D')) "
         "(GROUP_USE:2 'f' (USE_LIST (USE_DECLARATION 'g' -) (USE_DECLARATION 'h' 'i'))) "
         "(GROUP_USE 'a' (USE_LIST (USE_DECLARATION:2 'b' -) (USE_DECLARATION:4 'C' -) (USE_DECLARATION:1 'D' -)))"},
        {"A::list(); A::IF; static::class;",
         "(STATIC_CALL 'A':1 'list' (ARGUMENT_LIST)) (CLASS_CONST 'A':1 'IF') (CLASS_CONST 'static':1 'class')"},
    });
}

// Flags are sums: `private abstract` is 1024 + 2 = 1026. A method without a visibility gets 256
// added, so `static function` is 257, but `static $c` stays at 1. A yield marks only the innermost
// function: the closure carries 8388608 while the enclosing g has no flags. The line range starts
// at the function keyword, even when the name is on the next line.
TEST(Grammar, Declarations) {
    check({
        {"/** 1 */ function\n&f(?array $a, A &...$b): int {\nyield; }\nfunction g() { function() { yield; }; }",
         "(FUNCTION_DECLARATION 1-3 flags:75497472 f /** 1 */ (PARAMETER_LIST (PARAMETER (TYPE:263) 'a' -) "
         "(PARAMETER:3 'A':1 'b' -)) - (STATEMENT_LIST (YIELD - -)) 'int':1) "
         "(FUNCTION_DECLARATION 4-4 g (PARAMETER_LIST) - (STATEMENT_LIST (CLOSURE 4-4 flags:8388608 {closure} "
         "(PARAMETER_LIST) - (STATEMENT_LIST (YIELD - -)) -)) -)"},
        {"static function() use ($a, &$b) {};",
         "(CLOSURE 1-1 flags:1 {closure} (PARAMETER_LIST) (LEXICAL_VAR_LIST 'a' 'b':1) (STATEMENT_LIST) -)"},
        {"abstract class A extends B implements C, D { /** x */ var $a = 1, $b; static $c; const IF = 1; "
         "static function list() {} private abstract function f(); }",
         "(CLASS_DECLARATION 1-1 flags:32 A 'B':1 (NAME_LIST 'C':1 'D':1) (STATEMENT_LIST "
         "(PROPERTY_LIST:256 (PROPERTY_ELEMENT 'a' 1 '/** x */') (PROPERTY_ELEMENT 'b' - -)) "
         "(PROPERTY_LIST:1 (PROPERTY_ELEMENT 'c' - -)) (CLASS_CONST_LIST:256 (CONST_ELEMENT 'IF' 1 -)) "
         "(METHOD_DECLARATION 1-1 flags:257 list (PARAMETER_LIST) - (STATEMENT_LIST) -) "
         "(METHOD_DECLARATION 1-1 flags:1026 f (PARAMETER_LIST) - - -)) -)"},
        {"interface I extends J {}\ntrait T { use U; use V { V::a as protected; b as private list; c as if; V::d "
         "insteadof W; } }",
         "(CLASS_DECLARATION 1-1 flags:64 I - (NAME_LIST 'J':1) (STATEMENT_LIST) -) "
         "(CLASS_DECLARATION 2-2 flags:128 T - - (STATEMENT_LIST (TRAIT_USE (NAME_LIST 'U':1) -) "
         "(TRAIT_USE (NAME_LIST 'V':1) (TRAIT_ADAPTATION_LIST "
         "(TRAIT_ALIAS:512 (TRAIT_METHOD_REFERENCE 'V':1 'a') -) "
         "(TRAIT_ALIAS:1024 (TRAIT_METHOD_REFERENCE - 'b') 'list') (TRAIT_ALIAS (TRAIT_METHOD_REFERENCE - 'c') 'if') "
         "(TRAIT_PRECEDENCE (TRAIT_METHOD_REFERENCE 'V':1 'd') (NAME_LIST 'W':1))))) -)"},
        {"new class(1) {};", "(NEW (CLASS_DECLARATION 1-1 flags:256 - - (STATEMENT_LIST) -) (ARGUMENT_LIST 1))"},
    });
}

// The ARRAY attribute keeps the spelling: 1 for list(), 2 for array(), 3 for brackets. Skipped
// elements stay as dashes so positions are preserved, and each pair has its value before its key.
// isset with several arguments becomes a BOOLEAN_AND of single ones. Inside a string, `$d[-0]` has
// the string key '-0', not the integer 0.
TEST(Grammar, Expressions) {
    check({
        {"$a ?: 1;", "(CONDITIONAL (VARIABLE 'a') - 1)"},
        {"[$a, , $b] = [1, 'x' => &$c, ];",
         "(ASSIGN (ARRAY:3 (ARRAY_PAIR (VARIABLE 'a') -) - (ARRAY_PAIR (VARIABLE 'b') "
         "-)) (ARRAY:3 (ARRAY_PAIR 1 -) (ARRAY_PAIR:1 (VARIABLE 'c') 'x')))"},
        {"list(, list($a)) = array();", "(ASSIGN (ARRAY:1 - (ARRAY_PAIR (ARRAY:1 (ARRAY_PAIR (VARIABLE 'a') -)) -)) "
                                        "(ARRAY:2))"},
        {"isset($a, $b); $a{1}; new $a->b['c'](2); new static;",
         "(BOOLEAN_AND (ISSET (VARIABLE 'a')) (ISSET (VARIABLE 'b'))) (DIM (VARIABLE 'a') 1) "
         "(NEW (DIM (OBJ_PROP (VARIABLE 'a') 'b') 'c') (ARGUMENT_LIST 2)) (NEW 'static':1 (ARGUMENT_LIST))"},
        {"\"${a}${$b}${c[1]}$d[-0]$d[x]$d[$e]\";",
         "(ENCAPS_LIST (VARIABLE 'a') (VARIABLE (VARIABLE 'b')) (DIM (VARIABLE 'c') 1) (DIM (VARIABLE 'd') '-0') "
         "(DIM (VARIABLE 'd') 'x') (DIM (VARIABLE 'd') (VARIABLE 'e')))"},
        {"``; <<<A\nA;\n__LINE__; A::$b::{'c'}();",
         "(BACKTICKS '') '' (MAGIC_CONST:370) (STATIC_CALL (STATIC_PROP 'A':1 'b') 'c' (ARGUMENT_LIST))"},
    });
}

TEST(Grammar, NestingIsLimitedAndLengthIsNot) {
    // No parenthesis is ever closed, so the parser must keep all 20000 pending and runs into its
    // depth limit.
    EXPECT_EQ(tree_of(repeat("(", 20000)), "memory exhausted in line 1");
    // The lambda captures nothing and gets its counter through the void pointer, which must
    // therefore point to an int.
    auto count = [](vorn_ast* tree, void* length) {
        // Concatenation is left-associative, so each first child is the shorter chain: `$a . $a .
        // $a` takes two steps to reach the leftmost variable. Looping instead of recursing keeps
        // this walk from using stack for each level.
        for (vorn_ast* ast = vorn_ast_as_list(tree)->child[0]; ast->kind != VORN_AST_VARIABLE; ast = ast->child[0])
            ++*static_cast<int*>(length);
    };
    int length = 0;
    // Each ` . $a` can be reduced as soon as it is read, so the pending input stays small however
    // long the chain gets.
    EXPECT_TRUE(with_tree("$a" + repeat(" . $a", 100000) + ";", VORN_SCAN_CODE, count, &length));
    // One step per operator; a smaller number would mean the chain was grouped differently.
    EXPECT_EQ(length, 100000);
}
