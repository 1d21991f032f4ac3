// What every kind of expression, statement and declaration compiles to, and what is refused with which message.
#include <gtest/gtest.h>

#include <regex>
#include <vector>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_modules.h"
#include "Vorn/vm/vorn_globals.h"
#include "code.h"

namespace {

// Instructions, live ranges and regions, without the headline and the implicit return at the end.
std::string lines_of(const vorn_op_array* code) {
    // The description is owned here. It is copied into text and released at once, so the rest of
    // the function works on its own string.
    vorn_string* described = vorn_describe_op_array(code, false);
    std::string text(vorn_view(described)), lines;
    vorn_string_release(described);
    // The pattern wants \x00 directly behind the opening quote. Names of anonymous classes have it
    // further inside, so they are not replaced and show up in full in the expected rows.
    text = std::regex_replace(text, std::regex("\"\\\\x00[^\"]*\""), "KEY"); // where a declaration is found
    // Starting behind the first newline skips the headline. The step to end + 1 relies on each
    // line, the last included, ending in a newline.
    for (size_t at = text.find('\n') + 1, end; at < text.size(); at = end + 1) {
        end = text.find('\n', at);
        std::string line = text.substr(at, end - at);
        line.erase(0, line.find_first_not_of(' '));
        // The mark ": -1" tells the implicit return from a written `return;`, which is kept. Since
        // the test looks at the end of the line, GENERATOR_RETURN null : -1 is dropped as well,
        // but RETURN_BY_REF null : -1 is not and appears in the rows for functions that return by
        // reference. A type check in front of the implicit return also stays visible.
        if (!line.ends_with("RETURN null : -1")) lines += (lines.empty() ? "" : "; ") + line;
    }
    return lines;
}

// Removes the entries added since `known` was read from table->used. Both are slot positions and
// not counts of live entries, so holes are included and have to be passed over. The loop compares
// before it decrements: with known 5 and used 8 it visits 7, 6 and 5, newest first.
void forget(vorn_array* table, uint32_t known) {
    for (uint32_t i = table->used; i-- > known;)
        if (!table->data[i].val.is_undef()) vorn_hash_del_bucket(table, table->data + i);
}

// The caller owns the returned op array and gives it to destroy(). The name "test" is the script's
// file name and turns up in the names of anonymous classes below.
vorn_op_array* compile(std::string_view source) {
    vval text;
    text.set_new_string(vorn_string_init(source));
    vorn_op_array* code = vorn_compile_string(&text, "test");
    vorn_string_release(text.str);
    return code;
}

void destroy(vorn_op_array* code) {
    // The contents go first, since they are reached through the block that _efree then gives back.
    destroy_op_array(code);
    _efree(code);
}

// The code of a source, and behind it that of the functions and methods it declares; or what it is refused for, and in
// which line. Nothing stays declared.
std::string code_of(std::string_view source) {
    // The sizes are taken before compiling, so that whatever the source declares lies at these
    // positions or behind them. The same two numbers later select what to print and what to
    // remove.
    vorn_array *functions = compiler_globals.function_table, *classes = compiler_globals.class_table;
    uint32_t known_functions = functions->used, known_classes = classes->used;
    std::string all;
    std::string error = fatal_error([&] {
        vorn_op_array* code = compile(source);
        // The text has to be built before the op array is destroyed. Functions and classes are
        // read from their tables further down and do not need this op array any more.
        all = lines_of(code);
        destroy(code);
    });
    if (error != "none") {
        // The line is the one the compiler stood at when it gave up, so it is read before the
        // state is reset. It is often the first line of the enclosing statement or declaration and
        // not the line of the offending part.
        error += " in line " + std::to_string(compiler_globals.vorn_lineno);
        // A refused source stops the compiler halfway. Its stacks are reset and half-finished
        // declarations removed, so that the next row starts as if this one had not been compiled.
        vorn_compiler_reset_stacks();
        forget(functions, known_functions);
        forget(classes, known_classes);
        return error;
    }
    // Puts " | A::f: " before the code of a method and " | f: " before that of a function, which
    // has no scope. A closure written inside a method is still without a scope here and prints as
    // {closure} alone. A body with nothing but the implicit return leaves the part behind the
    // colon empty.
    auto add = [&](const vorn_function* function) {
        const vorn_class_entry* ce = function->common.scope;
        all += " | " + (ce ? std::string(ce->name->bytes) + "::" : "") + function->common.name->bytes + ": " +
               lines_of(&function->op_array);
    };
    // Functions, closures among them, come before all methods, each table in the order of its
    // slots. That is why a closure made in B::g is listed ahead of B::f.
    for (uint32_t i = known_functions; i < functions->used; ++i)
        if (!functions->data[i].val.is_undef()) add(functions->data[i].val.func);
    for (uint32_t i = known_classes; i < classes->used; ++i)
        if (!classes->data[i].val.is_undef())
            for (vorn_hash_bucket& method : vorn_each(&classes->data[i].val.ce->function_table)) add(method.val.func);
    forget(functions, known_functions);
    forget(classes, known_classes);
    return all;
}

// Native functions as modules would bring them.
struct Generation : testing::Test {
    // Read while the fixture is constructed, which is before SetUp runs, so TearDown removes just
    // what SetUp has registered and leaves functions that were there before.
    uint32_t known = compiler_globals.function_table->used;

    void SetUp() override {
        // The handler does nothing, because these tests compile calls and do not run them. What
        // matters is the name and the signature, which decide how arguments are sent.
        auto handler = [](vorn_execute_data*, vval*) {};
        std::vector<vorn_function_entry> table;
        for (const char* name : {"strlen", "is_null", "is_bool", "boolval", "intval", "count", "gettype", "chr", "ord",
                                 "in_array", "call_user_func", "call_user_func_array", "array_slice", "get_class",
                                 "get_called_class", "func_num_args", "func_get_args", "defined", "assert"})
            if (!vorn_hash_str_exists(compiler_globals.function_table, name, std::strlen(name)))
                table.emplace_back(function<"any($value=)">(handler)).name = name;
        // The reference parameter is what lets the compiler refuse `sort(1)` in a later test.
        table.push_back(function<"sort(&$value)">(handler));
        // The table is passed on as a bare pointer without a length, so the end mark has to be its
        // last entry. The pointer is taken after the last push_back, since the vector may move its
        // contents when it grows.
        table.push_back(function_table_end);
        vorn_register_functions(nullptr, table.data(), compiler_globals.function_table, MODULE_TEMPORARY);
    }
    void TearDown() override { forget(compiler_globals.function_table, known); }
};

// In `code`, instructions are joined by "; " and numbered from 0 in each function, and "->4" names
// the instruction jumped to. One instruction more or less therefore shifts all later numbers and
// targets. Live ranges and try regions follow the instructions. A range calls temporary 0 T0 even
// where an instruction prints V0. A refused source gives the message and " in line N" instead.
struct row {
    const char *source, *code;
};
// Uses EXPECT, so a failing row does not hide those behind it, and prints the source to tell which
// row it was.
void check(std::initializer_list<row> rows) {
    for (const row& r : rows) EXPECT_EQ(code_of(r.source), r.code) << r.source;
}

} // namespace

// Constants fold only where they meet in the tree. `$a . 1.5 . 'b' . 2` groups from the left, so
// each step has a variable side and three CONCATs remain, with the numbers already written as
// strings. `'a' . 'b' . 2 . $a` begins with constants and shrinks to one CONCAT with "ab2".
// Operations that would complain, such as 1 / 0, keep their instruction, so that the complaint
// comes only if the line runs.
TEST_F(Generation, Operators) {
    // Some operators use the instruction of another: `$a > $b` is IS_SMALLER with swapped
    // operands, `-$a` is a multiplication by -1, and `== false` is BOOL_NOT. `=== true` stays a
    // comparison because it also looks at the type. In `$a && f()`, JMPZ_EX stores the boolean of
    // $a in T0 and, if it is false, jumps to 4, past the call and the BOOL that would write T0
    // again. Silence ranges run from BEGIN_SILENCE to END_SILENCE, here 0-2 and 4-8.
    check({
        {"$a + $b;", "0 T0 = ADD $a, $b; 1 FREE T0"},
        {"$x = $a . 1.5 . 'b' . 2; $x = 'a' . 'b' . 2 . $a;",
         R"(0 T0 = CONCAT $a, "1.5"; 1 T1 = CONCAT T0, "b"; 2 T2 = CONCAT T1, "2"; 3 ASSIGN $x, T2; )"
         R"(4 T4 = CONCAT "ab2", $a; 5 ASSIGN $x, T4)"},
        {"$x = 1 / 0; $x = 7 % 0.5; $x = 1 << -1; $x = 'a' * 1; $x = [] + 1; $x = ~null;",
         "0 T0 = DIV 1, 0; 1 ASSIGN $x, T0; 2 T2 = MOD 7, 0.5; 3 ASSIGN $x, T2; 4 T4 = SL 1, -1; "
         R"(5 ASSIGN $x, T4; 6 T6 = MUL "a", 1; 7 ASSIGN $x, T6; 8 T8 = ADD [], 1; 9 ASSIGN $x, T8; )"
         "10 T10 = BW_NOT null; 11 ASSIGN $x, T10"},
        {"$x = [] . 'a';", R"(0 T0 = QM_ASSIGN []; 1 T1 = CONCAT T0, "a"; 2 ASSIGN $x, T1)"},
        {"$x = $a > $b; $x = $a >= 1; $x = 2 > 1;",
         "0 T0 = IS_SMALLER $b, $a; 1 ASSIGN $x, T0; 2 T2 = IS_SMALLER_OR_EQUAL 1, $a; 3 ASSIGN $x, T2; "
         "4 ASSIGN $x, true"},
        {"$x = $a == false; $x = $a != false; $x = true == $a; $x = 5 == $a; $x = $a === true;",
         "0 T0 = BOOL_NOT $a; 1 ASSIGN $x, T0; 2 T2 = BOOL $a; 3 ASSIGN $x, T2; 4 T4 = BOOL $a; "
         "5 ASSIGN $x, T4; 6 T6 = IS_EQUAL $a, 5; 7 ASSIGN $x, T6; 8 T8 = IS_IDENTICAL $a, true; "
         "9 ASSIGN $x, T8"},
        {"$x = -$a; $x = -'5'; $x = !$a; $x = ~$a; $x = !1;",
         "0 T0 = MUL $a, -1; 1 ASSIGN $x, T0; 2 ASSIGN $x, -5; 3 T3 = BOOL_NOT $a; 4 ASSIGN $x, T3; "
         "5 T5 = BW_NOT $a; 6 ASSIGN $x, T5; 7 ASSIGN $x, false"},
        {"$x = $a && f(); $x = 1 && $a; $x = 0 && f(); $x = $a || $b || $c;",
         R"(0 T0 = JMPZ_EX $a, ->4; 1 INIT_FCALL_BY_NAME _, "f" @0; 2 V1 = DO_FCALL_BY_NAME; 3 T0 = BOOL V1; )"
         "4 ASSIGN $x, T0; 5 T3 = BOOL $a; 6 ASSIGN $x, T3; 7 ASSIGN $x, false; 8 T6 = JMPNZ_EX $a, ->10; "
         "9 T6 = BOOL $b; 10 T6 = JMPNZ_EX T6, ->12; 11 T6 = BOOL $c; 12 ASSIGN $x, T6"},
        {"$x = (int)$a; $x = clone $a; $x = print $a; exit; $x = exit($a);",
         "0 T0 = CAST $a : 4; 1 ASSIGN $x, T0; 2 T2 = CLONE $a; 3 ASSIGN $x, T2; 4 ECHO $a : 1; "
         "5 ASSIGN $x, 1; 6 EXIT; 7 EXIT $a; 8 ASSIGN $x, true"},
        {"$x = $a instanceof A; $x = $a instanceof $b; $x = f() instanceof static; $x = 1 instanceof A;",
         R"(0 T0 = INSTANCEOF $a, "A" @0; 1 ASSIGN $x, T0; 2 V2 = FETCH_CLASS class|0x280, $b @0; )"
         R"(3 T3 = INSTANCEOF $a, V2 @0; 4 ASSIGN $x, T3; 5 INIT_FCALL_BY_NAME _, "f" @8; )"
         "6 V5 = DO_FCALL_BY_NAME; 7 T6 = INSTANCEOF V5, static|0x280 @0; 8 ASSIGN $x, T6; 9 ASSIGN $x, false"},
        {"include 'a'; $x = eval($a);", R"(0 INCLUDE_OR_EVAL "a" : 2; 1 V1 = INCLUDE_OR_EVAL $a : 1; 2 ASSIGN $x, V1)"},
        {"$x = @$a; $x = @f(1);",
         R"(0 T0 = BEGIN_SILENCE; 1 T1 = FETCH_R "a" local; 2 END_SILENCE T0; 3 ASSIGN $x, T1; )"
         R"(4 T3 = BEGIN_SILENCE; 5 INIT_FCALL_BY_NAME _, "f" @0 : 1; 6 SEND_VAL_EX 1, 1; )"
         "7 V4 = DO_FCALL_BY_NAME; 8 END_SILENCE T3; 9 ASSIGN $x, V4; live T0 0-2 silence; live T3 4-8 silence"},
        {"$x = `ls $a`;", R"(0 INIT_FCALL_BY_NAME _, "shell_exec" @0 : 1; 1 NOP; 2 T0 = FAST_CONCAT "ls ", $a; )"
                          "3 SEND_VAL_EX T0, 1; 4 V1 = DO_FCALL_BY_NAME; 5 ASSIGN $x, V1"},
    });
}

// Both branches of a conditional have to write the same temporary, since the code behind them
// reads only one. In `$a ? 1 : $b` the first branch sets T0 and jumps to 4, over the second, which
// sets T0 as well. JMP_SET and COALESCE store the left value themselves and jump, so only the
// right side needs a QM_ASSIGN into that temporary.
TEST_F(Generation, Conditions) {
    check({
        {"$x = $a ? 1 : $b; $x = $a ?: f();",
         "0 JMPZ $a, ->3; 1 T0 = QM_ASSIGN 1; 2 JMP ->4; 3 T0 = QM_ASSIGN $b; 4 ASSIGN $x, T0; "
         R"(5 T2 = JMP_SET $a, ->9; 6 INIT_FCALL_BY_NAME _, "f" @0; 7 V3 = DO_FCALL_BY_NAME; )"
         "8 T2 = QM_ASSIGN V3; 9 ASSIGN $x, T2"},
        {"$x = $a ?? $b['c'] ?? 1;",
         R"(0 T0 = COALESCE $a, ->5; 1 T1 = FETCH_DIM_IS $b, "c"; 2 T2 = COALESCE T1, ->4; 3 T2 = QM_ASSIGN 1; )"
         "4 T0 = QM_ASSIGN T2; 5 ASSIGN $x, T0"},
        {"$x = isset($a); $x = isset($$a); $x = isset($a['b'][1]); $x = isset($a->b, A::$b); $x = isset($this);",
         "0 T0 = ISSET_ISEMPTY_CV $a; 1 ASSIGN $x, T0; 2 T2 = ISSET_ISEMPTY_VAR $a local; 3 ASSIGN $x, T2; "
         R"(4 T4 = FETCH_DIM_IS $a, "b"; 5 T5 = ISSET_ISEMPTY_DIM_OBJ T4, 1; 6 ASSIGN $x, T5; )"
         R"(7 T7 = ISSET_ISEMPTY_PROP_OBJ $a, "b" @0; 8 T7 = JMPZ_EX T7, ->11; )"
         R"(9 T8 = ISSET_ISEMPTY_STATIC_PROP "b", "A" @16; 10 T7 = BOOL T8; 11 ASSIGN $x, T7; )"
         "12 T10 = ISSET_ISEMPTY_THIS; 13 ASSIGN $x, T10"},
        {"$x = empty($a); $x = empty($a['b']); $x = empty(f());",
         R"(0 T0 = ISSET_ISEMPTY_CV $a empty; 1 ASSIGN $x, T0; 2 T2 = ISSET_ISEMPTY_DIM_OBJ $a, "b" empty; )"
         R"(3 ASSIGN $x, T2; 4 INIT_FCALL_BY_NAME _, "f" @0; 5 V4 = DO_FCALL_BY_NAME; 6 T5 = BOOL_NOT V4; )"
         "7 ASSIGN $x, T5"},
    });
}

// The number of parts in a string decides its code. One part is a CAST, two are a FAST_CONCAT, and
// from three on a rope is built. ROPE_INIT carries the number of parts, 3 for `{$a}b{$c->d}`, and
// the later rope instructions the position of theirs, 1 and 2. With two parts a NOP stands where a
// longer string has its ROPE_INIT, which is why instruction numbers skip one there.
TEST_F(Generation, StringsAndArrays) {
    // A string nested in an index is finished before the outer rope begins: T1 lives over 0-3 and
    // T5 over 5-7, so the two do not overlap. An array of constants becomes one literal, with '5'
    // turned into the integer key 5. As soon as one element is variable, all are added one by one,
    // "[]" standing for the next free key, and the array is live from the instruction behind
    // INIT_ARRAY until its use, here 1-7.
    check({
        {R"($x = "$a"; $x = "a$b"; $x = "";)",
         R"(0 T0 = CAST $a : 6; 1 ASSIGN $x, T0; 2 NOP; 3 T2 = FAST_CONCAT "a", $b; 4 ASSIGN $x, T2; )"
         R"(5 ASSIGN $x, "")"},
        {R"($x = "{$a}b{$c->d}";)",
         R"(0 T2 = ROPE_INIT _, $a : 3; 1 T0 = FETCH_OBJ_R $c, "d" @0; 2 T2 = ROPE_ADD T2, "b" : 1; )"
         "3 T1 = ROPE_END T2, T0 : 2; 4 ASSIGN $x, T1; live T2 0-3 rope"},
        {R"($x = "a{$b["c$d-$e"]}f";)",
         R"(0 T1 = ROPE_INIT _, "c" : 4; 1 T1 = ROPE_ADD T1, $d : 1; 2 T1 = ROPE_ADD T1, "-" : 2; )"
         R"(3 T0 = ROPE_END T1, $e : 3; 4 T3 = FETCH_DIM_R $b, T0; 5 T5 = ROPE_INIT _, "a" : 3; )"
         R"(6 T5 = ROPE_ADD T5, T3 : 1; 7 T4 = ROPE_END T5, "f" : 2; 8 ASSIGN $x, T4; live T1 0-3 rope; )"
         "live T5 5-7 rope"},
        {R"($x = "{$a->b()}{$c->d()}";)",
         R"(0 INIT_METHOD_CALL $a, "b" @0; 1 V0 = DO_FCALL; 2 NOP; 3 INIT_METHOD_CALL $c, "d" @16; )"
         "4 V1 = DO_FCALL; 5 T2 = FAST_CONCAT V0, V1; 6 ASSIGN $x, T2; live T0 2-5"},
        {"$x = [1, 'a' => 2, '5' => [3]];", R"(0 ASSIGN $x, [0 => 1, "a" => 2, 5 => [3]])"},
        {"$x = [1, $a, 'b' => $c, '7' => $d, $e => [$f], &$g];",
         "0 T0 = INIT_ARRAY 1, [] size 6 keyed; 1 T0 = ADD_ARRAY_ELEMENT $a, []; "
         R"(2 T0 = ADD_ARRAY_ELEMENT $c, "b"; 3 T0 = ADD_ARRAY_ELEMENT $d, 7; 4 T1 = INIT_ARRAY $f, [] size 1; )"
         "5 T0 = ADD_ARRAY_ELEMENT T1, $e; 6 T0 = ADD_ARRAY_ELEMENT $g, [] by reference; 7 ASSIGN $x, T0; "
         "live T0 1-7"},
    });
}

// Reads of a nested element are held back until its indexes have been worked out. In
// `$a['b'][f()]` the call takes 6 and 7 and only then is $a read at 8 and 9, so the reads see what
// f() did to $a. The result of the call has to survive one instruction in between, hence the range
// 8-9 for temporary 7. A value used by the very next instruction gets no range.
TEST_F(Generation, Variables) {
    // A class written by name is an operand of the fetch itself, and so is static, while `$a::$b`
    // first needs FETCH_CLASS to turn the value into a class. `\A\B::class` is only a string and
    // touches no class. $this can be the direct operand of a property fetch but needs FETCH_THIS
    // when its value is wanted. The index '12' becomes the integer 12, as it does in array
    // literals.
    check({
        {"$x = $$a; $x = $this; $x = $this->a; $x = $a['b'][f()]; $x = $a['12'];",
         "0 T0 = FETCH_R $a local; 1 ASSIGN $x, T0; 2 T2 = FETCH_THIS; 3 ASSIGN $x, T2; "
         R"(4 T4 = FETCH_OBJ_R $this, "a" @0; 5 ASSIGN $x, T4; 6 INIT_FCALL_BY_NAME _, "f" @16; )"
         R"(7 V7 = DO_FCALL_BY_NAME; 8 T6 = FETCH_DIM_R $a, "b"; 9 T8 = FETCH_DIM_R T6, V7; 10 ASSIGN $x, T8; )"
         "11 T10 = FETCH_DIM_R $a, 12; 12 ASSIGN $x, T10; live T7 8-9"},
        {"$x = A::$b; $x = A::$$b; $x = $a::$b['c']; $x = static::$b;",
         R"(0 T0 = FETCH_STATIC_PROP_R "b", "A" @0; 1 ASSIGN $x, T0; 2 T2 = FETCH_STATIC_PROP_R $b, "A" @16; )"
         R"(3 ASSIGN $x, T2; 4 V4 = FETCH_CLASS class|0x200, $a @0; 5 T5 = FETCH_STATIC_PROP_R "b", V4 @24; )"
         R"(6 T6 = FETCH_DIM_R T5, "c"; 7 ASSIGN $x, T6; 8 T8 = FETCH_STATIC_PROP_R "b", static|0x200 @40; )"
         "9 ASSIGN $x, T8"},
        {"$x = f()->a[1]->g()->h;",
         R"(0 INIT_FCALL_BY_NAME _, "f" @0; 1 V0 = DO_FCALL_BY_NAME; 2 T1 = FETCH_OBJ_R V0, "a" @8; )"
         R"(3 T2 = FETCH_DIM_R T1, 1; 4 INIT_METHOD_CALL T2, "g" @24; 5 V3 = DO_FCALL; )"
         R"(6 T4 = FETCH_OBJ_R V3, "h" @40; 7 ASSIGN $x, T4)"},
        {R"($x = A::B; $x = $a::B; $x = \A\B::class; $x = X; $x = null;)",
         R"(0 T0 = FETCH_CLASS_CONSTANT "A", "B" @0; 1 ASSIGN $x, T0; 2 V2 = FETCH_CLASS class|0x200, $a @0; )"
         R"(3 T3 = FETCH_CLASS_CONSTANT V2, "B" @16; 4 ASSIGN $x, T3; 5 ASSIGN $x, "A\\B"; )"
         R"(6 T6 = FETCH_CONSTANT 0x10, "X" @32; 7 ASSIGN $x, T6; 8 ASSIGN $x, null)"},
    });
}

// Whether an argument is passed by reference depends on the function called. For an unknown f the
// choice is left to run time: the sends have the _EX forms, and `$a['b']` is fetched behind
// CHECK_FUNC_ARG with a form that can go either way. For k(&$a, $b), declared in the same source,
// it is settled here: the first argument is fetched for writing and sent with SEND_REF, the second
// is only read. A call result cannot be fetched for writing and has a send of its own,
// SEND_VAR_NO_REF.
TEST_F(Generation, Calls) {
    // The number behind INIT counts the plain arguments and leaves out unpacked ones, so `f($a,
    // ...$b, ...$c)` shows 1. The string 'A::b' is split here and becomes a static method call.
    // `new A` is NEW followed by a DO_FCALL for the constructor, even without arguments; the
    // arguments stand between the two. The object is the result of NEW and not of the call, so an
    // unused one is freed only after the constructor is done. A nested call sits inside the
    // argument list of the outer one, between its INIT and its DO.
    check({
        {"f(1, $a, $a + 1, $a['b'], $a->b, g(), $b = 1, $$c, $this);",
         R"(0 INIT_FCALL_BY_NAME _, "f" @0 : 9; 1 SEND_VAL_EX 1, 1; 2 SEND_VAR_EX $a, 2; 3 T0 = ADD $a, 1; )"
         R"(4 SEND_VAL_EX T0, 3; 5 CHECK_FUNC_ARG _, 4; 6 V1 = FETCH_DIM_FUNC_ARG $a, "b"; )"
         R"(7 SEND_FUNC_ARG V1, 4; 8 CHECK_FUNC_ARG _, 5; 9 V2 = FETCH_OBJ_FUNC_ARG $a, "b" @8; )"
         R"(10 SEND_FUNC_ARG V2, 5; 11 INIT_FCALL_BY_NAME _, "g" @24; 12 V3 = DO_FCALL_BY_NAME; )"
         "13 SEND_VAR_NO_REF_EX V3, 6; 14 V4 = ASSIGN $b, 1; 15 SEND_VAR_NO_REF_EX V4, 7; "
         "16 CHECK_FUNC_ARG _, 8; 17 V5 = FETCH_FUNC_ARG $c local; 18 SEND_FUNC_ARG V5, 8; "
         "19 V6 = FETCH_THIS; 20 SEND_VAR_EX V6, 9; 21 DO_FCALL_BY_NAME"},
        {"f($a, ...$b, ...$c);",
         R"(0 INIT_FCALL_BY_NAME _, "f" @0 : 1; 1 SEND_VAR_EX $a, 1; 2 SEND_UNPACK $b, 1; 3 SEND_UNPACK $c, 1; )"
         "4 DO_FCALL_BY_NAME"},
        {"function k(&$a, $b) {} k($a, $b); k($a['b'][], $b['c']); k(g(), g()); k($a = 1, $this);",
         R"(0 NOP; 1 INIT_FCALL 112, "k" @0 : 2; 2 SEND_REF $a, 1; 3 SEND_VAR $b, 2; 4 DO_UCALL; )"
         R"(5 INIT_FCALL 112, "k" @8 : 2; 6 V1 = FETCH_DIM_W $a, "b"; 7 V2 = FETCH_DIM_W V1, []; )"
         R"(8 SEND_REF V2, 1; 9 T3 = FETCH_DIM_R $b, "c"; 10 SEND_VAL T3, 2; 11 DO_UCALL; )"
         R"(12 INIT_FCALL 112, "k" @16 : 2; 13 INIT_FCALL_BY_NAME _, "g" @24; 14 V5 = DO_FCALL_BY_NAME; )"
         R"(15 SEND_VAR_NO_REF V5, 1; 16 INIT_FCALL_BY_NAME _, "g" @32; 17 V6 = DO_FCALL_BY_NAME; )"
         R"(18 SEND_VAR V6, 2; 19 DO_UCALL; 20 INIT_FCALL 112, "k" @40 : 2; 21 V8 = ASSIGN $a, 1; )"
         "22 SEND_VAR_NO_REF V8, 1; 23 T9 = FETCH_THIS; 24 SEND_VAL T9, 2; 25 DO_UCALL | "
         "k: 0 RECV 1, _ -> $a; 1 RECV 2, _ -> $b"},
        {"$f($a); 'f'($a); 'A::b'(1); f()(1)(2); (function () {})();",
         R"(0 INIT_DYNAMIC_CALL _, $f : 1; 1 SEND_VAR_EX $a, 1; 2 DO_FCALL; 3 INIT_FCALL_BY_NAME _, "f" @0 : 1; )"
         R"(4 SEND_VAR_EX $a, 1; 5 DO_FCALL_BY_NAME; 6 INIT_STATIC_METHOD_CALL "A", "b" @8 : 1; )"
         R"(7 SEND_VAL_EX 1, 1; 8 DO_FCALL; 9 INIT_FCALL_BY_NAME _, "f" @24; 10 V3 = DO_FCALL_BY_NAME; )"
         "11 INIT_DYNAMIC_CALL _, V3 : 1; 12 SEND_VAL_EX 1, 1; 13 V4 = DO_FCALL; "
         "14 INIT_DYNAMIC_CALL _, V4 : 1; 15 SEND_VAL_EX 2, 1; 16 DO_FCALL; "
         "17 T6 = DECLARE_LAMBDA_FUNCTION KEY; 18 INIT_DYNAMIC_CALL _, T6; 19 DO_FCALL | {closure}: "},
        {"$a->b($c); $a->$b(); $this->b(1); (new A)->b()->c($d);",
         R"(0 INIT_METHOD_CALL $a, "b" @0 : 1; 1 SEND_VAR_EX $c, 1; 2 DO_FCALL; 3 INIT_METHOD_CALL $a, $b @0; )"
         R"(4 DO_FCALL; 5 INIT_METHOD_CALL $this, "b" @16 : 1; 6 SEND_VAL_EX 1, 1; 7 DO_FCALL; )"
         R"(8 V3 = NEW "A", @32; 9 DO_FCALL 8; 10 INIT_METHOD_CALL V3, "b" @40; 11 V5 = DO_FCALL; )"
         R"(12 INIT_METHOD_CALL V5, "c" @56 : 1; 13 SEND_VAR_EX $d, 1; 14 DO_FCALL)"},
        {"A::b($c); A::$b(); $a::b(); parent::b(); A::__construct(1);",
         R"(0 INIT_STATIC_METHOD_CALL "A", "b" @0 : 1; 1 SEND_VAR_EX $c, 1; 2 DO_FCALL; )"
         R"(3 INIT_STATIC_METHOD_CALL "A", $b @16; 4 DO_FCALL; 5 V2 = FETCH_CLASS class|0x200, $a @0; )"
         R"(6 INIT_STATIC_METHOD_CALL V2, "b" @24; 7 DO_FCALL; 8 INIT_STATIC_METHOD_CALL parent|0x200, "b" @40; )"
         R"(9 DO_FCALL; 10 INIT_STATIC_METHOD_CALL "A", __construct @56 : 1; 11 SEND_VAL_EX 1, 1; 12 DO_FCALL)"},
        {"new A; $x = new A($b, f()); $x = new $a(1); $x = new static;",
         R"(0 V0 = NEW "A", @0; 1 DO_FCALL 8; 2 FREE V0; 3 V2 = NEW "A", @8 : 2; 4 SEND_VAR_EX $b, 1; )"
         R"(5 INIT_FCALL_BY_NAME _, "f" @16; 6 V3 = DO_FCALL_BY_NAME; 7 SEND_VAR_NO_REF_EX V3, 2; 8 DO_FCALL 8; )"
         "9 ASSIGN $x, V2; 10 V6 = FETCH_CLASS class|0x200, $a @0; 11 V7 = NEW V6, @0 : 1; "
         "12 SEND_VAL_EX 1, 1; 13 DO_FCALL 8; 14 ASSIGN $x, V7; 15 V10 = NEW static|0x200, @0; 16 DO_FCALL 8; "
         "17 ASSIGN $x, V10"},
    });
}

// An unqualified f inside namespace N gets INIT_NS_FCALL_BY_NAME, while `\f`, `namespace\f` and
// `M\f` each name one function and use the plain form. Constants differ in the same way through
// the flags of FETCH_CONSTANT. Class names have no such split: `new A` is simply N\A. assert keeps
// its special treatment in a namespace: ASSERT_CHECK can jump to 16, over the whole call.
TEST_F(Generation, Namespaces) {
    // A use line settles an unqualified name, so g() turns into F\g and takes the plain form
    // although the code is in N. For a qualified name only the first part is replaced, and by the
    // class imports even when a constant is meant: `B\Y` becomes A\B\Y and `E\X` becomes C\D\X.
    check({
        {R"(namespace N; f(1); \f(1); namespace\f(1); M\f(); assert($a); $x = X; $x = \X; $x = new A; $x = new \A;)",
         R"(0 INIT_NS_FCALL_BY_NAME _, "N\\f" @0 : 1; 1 SEND_VAL_EX 1, 1; 2 DO_FCALL_BY_NAME; )"
         R"(3 INIT_FCALL_BY_NAME _, "f" @8 : 1; 4 SEND_VAL_EX 1, 1; 5 DO_FCALL_BY_NAME; )"
         R"(6 INIT_FCALL_BY_NAME _, "N\\f" @16 : 1; 7 SEND_VAL_EX 1, 1; 8 DO_FCALL_BY_NAME; )"
         R"(9 INIT_FCALL_BY_NAME _, "N\\M\\f" @24; 10 DO_FCALL_BY_NAME; 11 ASSERT_CHECK _, ->16; )"
         R"(12 INIT_NS_FCALL_BY_NAME _, "N\\assert" @32 : 2; 13 SEND_VAR_EX $a, 1; )"
         R"~(14 SEND_VAL_EX "assert($a)", 2; 15 DO_FCALL_BY_NAME; 16 T5 = FETCH_CONSTANT 0x110, "N\\X" @40; )~"
         R"(17 ASSIGN $x, T5; 18 T7 = FETCH_CONSTANT 0x0, "X" @48; 19 ASSIGN $x, T7; 20 V9 = NEW "N\\A", @56; )"
         R"(21 DO_FCALL 8; 22 ASSIGN $x, V9; 23 V12 = NEW "A", @64; 24 DO_FCALL 8; 25 ASSIGN $x, V12)"},
        {R"(namespace N; use A\B, C\D as E; use function F\g; use const F\H; new B; new E\X; g(); $x = H; $x = B\Y;)",
         R"(0 V0 = NEW "A\\B", @0; 1 DO_FCALL 8; 2 FREE V0; 3 V2 = NEW "C\\D\\X", @8; 4 DO_FCALL 8; 5 FREE V2; )"
         R"(6 INIT_FCALL_BY_NAME _, "F\\g" @16; 7 DO_FCALL_BY_NAME; 8 T5 = FETCH_CONSTANT 0x0, "F\\H" @24; )"
         R"(9 ASSIGN $x, T5; 10 T7 = FETCH_CONSTANT 0x0, "A\\B\\Y" @32; 11 ASSIGN $x, T7)"},
    });
}

// Calls of certain known functions turn into single instructions or constants, provided the number
// and kind of arguments allow it. strlen('abc') is the string "3" in the concatenation and
// strlen($a) is STRLEN, but a second argument or an unpacked one brings back the ordinary call.
// The results are joined with dots so that each is used; a trailing FREE drops the final string.
TEST_F(Generation, NativeFunctionsAsInstructions) {
    // chr(321) wraps at 256 and gives character 65, "A". in_array turns its list into keys for a
    // lookup, which works for ['x', 'y'] but not for ['1'], whose key would become an integer, nor
    // for 1.5, which cannot be a key. ASSERT_CHECK comes before the arguments, so `$a > 1` is not
    // computed when the jump is taken. The text of the expression is added as a message only if
    // there is exactly one plain argument.
    check({
        {"strlen('abc') . strlen($a) . strlen($a, 1) . strlen(...$a);",
         R"(0 T0 = STRLEN $a; 1 T1 = CONCAT "3", T0; 2 INIT_FCALL 112, "strlen" @0 : 2; 3 SEND_VAR $a, 1; )"
         R"(4 SEND_VAL 1, 2; 5 V2 = DO_ICALL; 6 T3 = CONCAT T1, V2; 7 INIT_FCALL 80, "strlen" @8; )"
         "8 SEND_UNPACK $a; 9 V4 = DO_ICALL; 10 T5 = CONCAT T3, V4; 11 FREE T5; live T1 2-6; live T3 7-10"},
        {"is_null($a) . is_bool($a) . intval($a) . count($a) . gettype($a) . intval($a, 8);",
         "0 T0 = TYPE_CHECK $a 0x2; 1 T1 = TYPE_CHECK $a 0xc; 2 T2 = CONCAT T0, T1; 3 T3 = CAST $a : 4; "
         "4 T4 = CONCAT T2, T3; 5 T5 = COUNT $a; 6 T6 = CONCAT T4, T5; 7 T7 = GET_TYPE $a; "
         R"(8 T8 = CONCAT T6, T7; 9 INIT_FCALL 112, "intval" @0 : 2; 10 SEND_VAR $a, 1; 11 SEND_VAL 8, 2; )"
         "12 V9 = DO_ICALL; 13 T10 = CONCAT T8, V9; 14 FREE T10; live T0 1-2; live T2 3-4; live T4 5-6; "
         "live T6 7-8; live T8 9-13"},
        {"chr(321) . chr($a) . ord('') . ord('ab');",
         R"(0 INIT_FCALL 96, "chr" @0 : 1; 1 SEND_VAR $a, 1; 2 V0 = DO_ICALL; 3 T1 = CONCAT "A", V0; )"
         R"(4 T2 = CONCAT T1, "0"; 5 T3 = CONCAT T2, "97"; 6 FREE T3)"},
        {"in_array($a, ['x', 'y']) . in_array($a, ['1']) . in_array($a, [1, 'x'], true) . in_array($a, [1.5], true);",
         R"(0 T0 = IN_ARRAY $a, ["x" => true, "y" => true]; 1 INIT_FCALL 112, "in_array" @0 : 2; )"
         R"(2 SEND_VAR $a, 1; 3 SEND_VAL ["1"], 2; 4 V1 = DO_ICALL; 5 T2 = CONCAT T0, V1; )"
         R"(6 T3 = IN_ARRAY $a, [1 => true, "x" => true] : 1; 7 T4 = CONCAT T2, T3; )"
         R"(8 INIT_FCALL 128, "in_array" @8 : 3; 9 SEND_VAR $a, 1; 10 SEND_VAL [1.5], 2; 11 SEND_VAL true, 3; )"
         "12 V5 = DO_ICALL; 13 T6 = CONCAT T4, V5; 14 FREE T6; live T0 1-5; live T2 6-7; live T4 8-13"},
        {"call_user_func('strlen', $a); call_user_func($f, $a, 2);",
         R"(0 INIT_FCALL 96, "strlen" @0 : 1; 1 SEND_USER $a, 1; 2 DO_FCALL; )"
         R"(3 INIT_USER_CALL "call_user_func", $f : 2; 4 SEND_USER $a, 1; 5 SEND_USER 2, 2; 6 DO_FCALL)"},
        {"call_user_func_array('strlen', $a); call_user_func_array($f, array_slice($a, 1, $b));",
         R"(0 INIT_FCALL 80, "strlen" @0; 1 SEND_ARRAY $a; 2 DO_FCALL; )"
         R"(3 INIT_USER_CALL "call_user_func_array", $f; 4 SEND_ARRAY $a, $b : 1; 5 DO_FCALL)"},
        {"get_class() . get_class($a) . get_called_class();",
         "0 T0 = GET_CLASS; 1 T1 = GET_CLASS $a; 2 T2 = CONCAT T0, T1; 3 T3 = GET_CALLED_CLASS; "
         "4 T4 = CONCAT T2, T3; 5 FREE T4; live T0 1-2; live T2 3-4"},
        {"function f() { return func_num_args() . func_get_args() . array_slice(func_get_args(), 1); }",
         "0 NOP | f: 0 T0 = FUNC_NUM_ARGS; 1 T1 = FUNC_GET_ARGS; 2 T2 = CONCAT T0, T1; "
         "3 T3 = FUNC_GET_ARGS 1; 4 T4 = CONCAT T2, T3; 5 RETURN T4; live T0 1-2; live T2 3-4"},
        {R"(defined('true') . defined('X') . defined('A\B');)",
         R"(0 T0 = DEFINED "X" @0; 1 T1 = CONCAT "1", T0; 2 INIT_FCALL 96, "defined" @8 : 1; )"
         R"(3 SEND_VAL "A\\B", 1; 4 V2 = DO_ICALL; 5 T3 = CONCAT T1, V2; 6 FREE T3; live T1 2-5)"},
        {"assert($a > 1); assert($a, 'why'); assert(...$a); $x = assert($a);",
         R"(0 ASSERT_CHECK _, ->6; 1 INIT_FCALL 112, "assert" @0 : 2; 2 T0 = IS_SMALLER 1, $a; )"
         R"~(3 SEND_VAL T0, 1; 4 SEND_VAL "assert($a > 1)", 2; 5 DO_ICALL; 6 ASSERT_CHECK _, ->11; )~"
         R"(7 INIT_FCALL 112, "assert" @8 : 2; 8 SEND_VAR $a, 1; 9 SEND_VAL "why", 2; 10 DO_ICALL; )"
         R"(11 ASSERT_CHECK _, ->15; 12 INIT_FCALL 80, "assert" @16; 13 SEND_UNPACK $a; 14 DO_ICALL; )"
         R"(15 V4 = ASSERT_CHECK _, ->20; 16 INIT_FCALL 112, "assert" @24 : 2; 17 SEND_VAR $a, 1; )"
         R"~(18 SEND_VAL "assert($a)", 2; 19 V4 = DO_ICALL; 20 ASSIGN $x, V4)~"},
    });
}

// The right side runs before the target is fetched for writing. In `$a['b']['c'] = f()` the call
// comes first and FETCH_DIM_W directly before the assignment, so f() cannot change $a between the
// two. The value has to wait and is live over 6-7. An element or property assignment already uses
// both operands for the container and the key, so the value travels in an OP_DATA, which must
// follow immediately.
TEST_F(Generation, Assignments) {
    // `$a[0] = $a` first copies $a into T3, so that the value stored is the array as it was before
    // the write. For `$a->b = &$c->d` the source is fetched first and held by MAKE_REF while the
    // target is fetched; a plain variable on one side makes that unnecessary. `$a++` leaves the
    // old value behind, which needs a FREE when unused, while an unused `++$a` simply has no
    // result. A compound assignment to a nested target fetches its container with the RW form.
    check({
        {"$a = $b = 1; $a[] = $b; $a['b']['c'] = f(); $a->b->c = $d; $a[$b]->c[] = 1; A::$b = 1; $$a = 1;",
         "0 V0 = ASSIGN $b, 1; 1 ASSIGN $a, V0; 2 ASSIGN_DIM $a, []; 3 OP_DATA $b; "
         R"(4 INIT_FCALL_BY_NAME _, "f" @0; 5 V5 = DO_FCALL_BY_NAME; 6 V3 = FETCH_DIM_W $a, "b"; )"
         R"(7 ASSIGN_DIM V3, "c"; 8 OP_DATA V5; 9 V6 = FETCH_OBJ_W $a, "b" @8; 10 ASSIGN_OBJ V6, "c" @24; )"
         R"(11 OP_DATA $d; 12 V8 = FETCH_DIM_W $a, $b; 13 V9 = FETCH_OBJ_W V8, "c" @40; 14 ASSIGN_DIM V9, []; )"
         R"(15 OP_DATA 1; 16 V11 = FETCH_STATIC_PROP_W "b", "A" @56; 17 ASSIGN V11, 1; )"
         "18 V13 = FETCH_W $a local; 19 ASSIGN V13, 1; live T5 6-7"},
        {"$x = $a->b = 1; $a[0] = $a; $a[0] = $$a; f()->a = 1;",
         R"(0 V0 = ASSIGN_OBJ $a, "b" @0; 1 OP_DATA 1; 2 ASSIGN $x, V0; 3 T3 = QM_ASSIGN $a; )"
         "4 ASSIGN_DIM $a, 0; 5 OP_DATA T3; 6 T5 = FETCH_R $a local; 7 ASSIGN_DIM $a, 0; 8 OP_DATA T5; "
         R"(9 INIT_FCALL_BY_NAME _, "f" @16; 10 V6 = DO_FCALL_BY_NAME; 11 V6 = SEPARATE V6; )"
         R"(12 ASSIGN_OBJ V6, "a" @24; 13 OP_DATA 1)"},
        {"$a = &$b; $a = &$b['c']; $a->b = &$c->d; $a[0] = &f(); $x = $$a = &$b;",
         R"(0 ASSIGN_REF $a, $b; 1 V1 = FETCH_DIM_W $b, "c"; 2 ASSIGN_REF $a, V1; )"
         R"(3 V4 = FETCH_OBJ_W $c, "d" @16; 4 V5 = MAKE_REF V4; 5 V3 = FETCH_OBJ_W $a, "b" @0; )"
         R"(6 ASSIGN_REF V3, V5; 7 INIT_FCALL_BY_NAME _, "f" @32; 8 V8 = DO_FCALL_BY_NAME; 9 V9 = MAKE_REF V8; )"
         "10 V7 = FETCH_DIM_W $a, 0; 11 ASSIGN_REF V7, V9 : 1; 12 V11 = FETCH_W $a local; "
         "13 V12 = ASSIGN_REF V11, $b; 14 ASSIGN $x, V12; live T5 5-6; live T9 10-11"},
        {"$a += 1; $a['b'] .= $c; $x = $a->b->c /= 2; A::$b *= 2;",
         R"(0 ASSIGN_ADD $a, 1; 1 ASSIGN_CONCAT $a, "b" element; 2 OP_DATA $c; 3 V2 = FETCH_OBJ_RW $a, "b" @0; )"
         R"(4 V3 = ASSIGN_DIV V2, "c" property; 5 OP_DATA 2 : 16; 6 ASSIGN $x, V3; )"
         R"(7 V5 = FETCH_STATIC_PROP_RW "b", "A" @32; 8 ASSIGN_MUL V5, 2)"},
        {"$a++; ++$a; $a['b']--; $a->b++; $x = ++$a->b; $x = A::$b++;",
         R"(0 T0 = POST_INC $a; 1 FREE T0; 2 PRE_INC $a; 3 V2 = FETCH_DIM_RW $a, "b"; 4 T3 = POST_DEC V2; )"
         R"(5 FREE T3; 6 T4 = POST_INC_OBJ $a, "b" @0; 7 FREE T4; 8 V5 = PRE_INC_OBJ $a, "b" @16; )"
         R"(9 ASSIGN $x, V5; 10 V7 = FETCH_STATIC_PROP_RW "b", "A" @32; 11 T8 = POST_INC V7; 12 ASSIGN $x, T8)"},
    });
}

// The source of a list must stay unchanged while its elements are handed out. `[$a, $b] = [$b,
// $a]` swaps because the array T0 is complete before the first assignment. `[$a, $b] = $a` copies
// $a first, since assigning element 0 would overwrite it. `= $c` reads $c directly, with no copy
// and no FREE. An omitted entry still counts: `[$a, , $b]` reads elements 0 and 2.
TEST_F(Generation, Destructuring) {
    // When the list is itself a value, as in `$x = [$a] = f()`, the source goes on to $x and is
    // not freed. A nested list is fetched into a temporary of its own, which is freed after its
    // last element: V10 is live over 12-14. One & anywhere in a nested list is enough for its
    // container to be fetched for writing and held with MAKE_REF, even if the & stands on the
    // second entry, while an entry without & in it is still only read.
    check({
        {"[$a, , $b] = $c; $x = [$a] = f(); list($a, list(, $b)) = $c; ['a' => $a, '5' => $b['c'], $d => $e->f] = $g;",
         "0 V0 = FETCH_LIST_R $c, 0; 1 ASSIGN $a, V0; 2 V2 = FETCH_LIST_R $c, 2; 3 ASSIGN $b, V2; "
         R"(4 INIT_FCALL_BY_NAME _, "f" @0; 5 V4 = DO_FCALL_BY_NAME; 6 V5 = FETCH_LIST_R V4, 0; )"
         "7 ASSIGN $a, V5; 8 ASSIGN $x, V4; 9 V8 = FETCH_LIST_R $c, 0; 10 ASSIGN $a, V8; "
         "11 V10 = FETCH_LIST_R $c, 1; 12 V11 = FETCH_LIST_R V10, 1; 13 ASSIGN $b, V11; 14 FREE V10; "
         R"(15 V13 = FETCH_LIST_R $g, "a"; 16 ASSIGN $a, V13; 17 V15 = FETCH_LIST_R $g, 5; )"
         R"(18 ASSIGN_DIM $b, "c"; 19 OP_DATA V15; 20 V17 = FETCH_LIST_R $g, $d; 21 ASSIGN_OBJ $e, "f" @8; )"
         "22 OP_DATA V17; live T4 6-8; live T10 12-14"},
        {"[$a, $b] = [$b, $a]; [$a, $b] = $a; [$a, [$b]] = [1, [2]];",
         "0 T0 = INIT_ARRAY $b, [] size 2; 1 T0 = ADD_ARRAY_ELEMENT $a, []; 2 V1 = FETCH_LIST_R T0, 0; "
         "3 ASSIGN $a, V1; 4 V3 = FETCH_LIST_R T0, 1; 5 ASSIGN $b, V3; 6 FREE T0; 7 T5 = QM_ASSIGN $a; "
         "8 V6 = FETCH_LIST_R T5, 0; 9 ASSIGN $a, V6; 10 V8 = FETCH_LIST_R T5, 1; 11 ASSIGN $b, V8; "
         "12 FREE T5; 13 V10 = FETCH_LIST_R [1, [2]], 0; 14 ASSIGN $a, V10; "
         "15 V12 = FETCH_LIST_R [1, [2]], 1; 16 V13 = FETCH_LIST_R V12, 0; 17 ASSIGN $b, V13; 18 FREE V12; "
         "live T0 1-6; live T5 8-12; live T12 16-18"},
        {"[&$a, [$b, &$c]] = $d; [&$a] = $a; [&$a] = $b['c'];",
         "0 V0 = FETCH_DIM_W $d, 0; 1 ASSIGN_REF $a, V0; 2 V1 = FETCH_DIM_W $d, 1; 3 V2 = MAKE_REF V1; "
         "4 V3 = FETCH_LIST_R V2, 0; 5 ASSIGN $b, V3; 6 V5 = FETCH_LIST_W V2, 1; 7 ASSIGN_REF $c, V5; "
         "8 FREE V2; 9 V6 = MAKE_REF $a; 10 V7 = FETCH_LIST_W V6, 0; 11 ASSIGN_REF $a, V7; 12 FREE V6; "
         R"(13 V8 = FETCH_DIM_W $b, "c"; 14 V9 = MAKE_REF V8; 15 V10 = FETCH_LIST_W V9, 0; )"
         "16 ASSIGN_REF $a, V10; 17 FREE V9; live T2 4-8; live T6 10-12; live T9 15-17"},
    });
}

// Statements without effect, such as `1;` and `$a;`, leave no instruction. The unused result of a
// call is not even produced, and the boolean of `!$a` needs no FREE, unlike the string of `$a .
// $b`. Each static variable is bound by its position, 32 further than the one before: 0, +32, +64.
// Its initial value takes no instruction, not even when it depends on the unknown constant X.
TEST_F(Generation, Statements) {
    // All taken branches of an if chain jump to the same end, and the last one needs no jump. A
    // goto that leaves a foreach first frees the loop variable with FE_FREE, then jumps to the
    // label. With declare(ticks=2); a TICKS follows each simple statement, those inside branches
    // included, but neither the if as a whole nor an empty block. The block form of declare ends
    // at its brace, so `$b = 1` has none.
    check({
        {"echo $a, 'b'; ?>text<?kiv throw $a;", R"(0 ECHO $a; 1 ECHO "b"; 2 ECHO "text"; 3 THROW $a)"},
        {"1; $a; f(); !$a; new A; $a . $b;",
         R"(0 INIT_FCALL_BY_NAME _, "f" @0; 1 DO_FCALL_BY_NAME; 2 T1 = BOOL_NOT $a; 3 V2 = NEW "A", @8; )"
         "4 DO_FCALL 8; 5 FREE V2; 6 T4 = CONCAT $a, $b; 7 FREE T4"},
        {"global $a, $$b; static $c, $d = 1 + 2, $e = X; unset($a, $$b, $a['b'], $a->b, A::$b);",
         R"(0 BIND_GLOBAL $a, "a" @0; 1 V0 = FETCH_W $b global, keeps name; 2 V1 = MAKE_REF V0; )"
         "3 V2 = FETCH_W $b local; 4 ASSIGN_REF V2, V1; 5 BIND_STATIC $c by reference; "
         "6 BIND_STATIC $d +32 by reference; 7 BIND_STATIC $e +64 by reference; 8 UNSET_CV $a; "
         R"(9 UNSET_VAR $b local; 10 UNSET_DIM $a, "b"; 11 UNSET_OBJ $a, "b" @8; )"
         R"(12 UNSET_STATIC_PROP "b", "A" @24; live T1 3-4)"},
        {"if ($a) echo 1; elseif ($b) echo 2; else echo 3;",
         "0 JMPZ $a, ->3; 1 ECHO 1; 2 JMP ->7; 3 JMPZ $b, ->6; 4 ECHO 2; 5 JMP ->7; 6 ECHO 3"},
        {"if ($a == 1) echo 1; else if ($b) echo 2; else if ($c) echo 3;",
         "0 T0 = IS_EQUAL $a, 1; 1 JMPZ T0, ->4; 2 ECHO 1; 3 JMP ->9; 4 JMPZ $b, ->7; 5 ECHO 2; 6 JMP ->9; "
         "7 JMPZ $c, ->9; 8 ECHO 3"},
        {"goto a; foreach ($a as $b) { goto a; } a: $a = 1; goto a;",
         "0 JMP ->7; 1 V0 = FE_RESET_R $a, ->6; 2 FE_FETCH_R V0, $b ->6; 3 FE_FREE V0 : 1; 4 JMP ->7; "
         "5 JMP ->2; 6 FE_FREE V0; 7 ASSIGN $a, 1; 8 JMP ->7; live T0 2-6 loop"},
        {"declare(ticks=2); $a = 1; if ($a) f(); else if ($b) f(); else g(); { }",
         R"(0 TICKS : 2; 1 ASSIGN $a, 1; 2 TICKS : 2; 3 JMPZ $a, ->8; 4 INIT_FCALL_BY_NAME _, "f" @0; )"
         R"(5 DO_FCALL_BY_NAME; 6 TICKS : 2; 7 JMP ->16; 8 JMPZ $b, ->13; 9 INIT_FCALL_BY_NAME _, "f" @8; )"
         R"(10 DO_FCALL_BY_NAME; 11 TICKS : 2; 12 JMP ->16; 13 INIT_FCALL_BY_NAME _, "g" @16; )"
         "14 DO_FCALL_BY_NAME; 15 TICKS : 2"},
        {"declare(ticks=2) { $a = 1; } $b = 1; const A = 1, B = A . 'x'; return 5;",
         R"(0 ASSIGN $a, 1; 1 TICKS : 2; 2 ASSIGN $b, 1; 3 DECLARE_CONST "A", 1; )"
         R"(4 DECLARE_CONST "B", {A . 'x'}; 5 RETURN 5)"},
    });
}

// The condition stands at the bottom, so a pass costs one conditional jump; while and for enter
// with a jump down to it. A do loop has no such jump, and its continue goes to the condition at 8
// and not back to the start. In `$i < 5, $j` only the last expression decides, so the result of
// the first is freed. A break is a jump to the first instruction behind the loop.
TEST_F(Generation, Loops) {
    // FE_RESET and FE_FETCH both leave to the FE_FREE, so an empty array and a finished loop clean
    // up in the same place, and break goes there too. The value is stored before the key. A & on
    // the value, or anywhere in a list used as the value, switches the whole loop to the RW forms.
    // `break 2` out of a while inside a foreach jumps straight to the FE_FREE at 7, because the
    // while holds nothing that needs freeing.
    check({
        {"while ($a) $a--; do { if ($a) continue; f(); } while ($a < 5);",
         "0 JMP ->3; 1 T0 = POST_DEC $a; 2 FREE T0; 3 JMPNZ $a, ->1; 4 JMPZ $a, ->6; 5 JMP ->8; "
         R"(6 INIT_FCALL_BY_NAME _, "f" @0; 7 DO_FCALL_BY_NAME; 8 T2 = IS_SMALLER $a, 5; 9 JMPNZ T2, ->4)"},
        {"for ($i = 0, $j = 1; $i < 5, $j; $i++, f()) echo $i; for (;;) break;",
         "0 ASSIGN $i, 0; 1 ASSIGN $j, 1; 2 JMP ->8; 3 ECHO $i; 4 T2 = POST_INC $i; 5 FREE T2; "
         R"(6 INIT_FCALL_BY_NAME _, "f" @0; 7 DO_FCALL_BY_NAME; 8 T4 = IS_SMALLER $i, 5; 9 FREE T4; )"
         "10 JMPNZ $j, ->3; 11 JMP ->13; 12 JMP ->14; 13 JMPNZ true, ->12"},
        {"foreach ($a as $b) echo $b; foreach (f() as $k => $v) { continue; break; }",
         "0 V0 = FE_RESET_R $a, ->4; 1 FE_FETCH_R V0, $b ->4; 2 ECHO $b; 3 JMP ->1; 4 FE_FREE V0; "
         R"(5 INIT_FCALL_BY_NAME _, "f" @0; 6 V1 = DO_FCALL_BY_NAME; 7 V2 = FE_RESET_R V1, ->13; )"
         "8 T3 = FE_FETCH_R V2, $v ->13; 9 ASSIGN $k, T3; 10 JMP ->8; 11 JMP ->13; 12 JMP ->8; 13 FE_FREE V2; "
         "live T0 1-4 loop; live T2 8-13 loop"},
        {"foreach ($a['b'] as $k => &$b); foreach (f() as &$b); foreach ([1] as &$b);",
         R"(0 V0 = FETCH_DIM_W $a, "b"; 1 V1 = FE_RESET_RW V0, ->5; 2 T2 = FE_FETCH_RW V1, $b ->5; )"
         R"(3 ASSIGN $k, T2; 4 JMP ->2; 5 FE_FREE V1; 6 INIT_FCALL_BY_NAME _, "f" @0; 7 V4 = DO_FCALL_BY_NAME; )"
         "8 V4 = SEPARATE V4; 9 V5 = FE_RESET_RW V4, ->12; 10 FE_FETCH_RW V5, $b ->12; 11 JMP ->10; "
         "12 FE_FREE V5; 13 V6 = FE_RESET_RW [1], ->16; 14 FE_FETCH_RW V6, $b ->16; 15 JMP ->14; "
         "16 FE_FREE V6; live T1 2-5 loop; live T5 10-12 loop; live T6 14-16 loop"},
        {"foreach ($a as $b->c => $d['e']); foreach ($a as $k => [$b, $c]); foreach ($a as [$b, &$c]);",
         R"(0 V0 = FE_RESET_R $a, ->7; 1 T3 = FE_FETCH_R V0, V1 ->7; 2 ASSIGN_DIM $d, "e"; 3 OP_DATA V1; )"
         R"(4 ASSIGN_OBJ $b, "c" @0; 5 OP_DATA T3; 6 JMP ->1; 7 FE_FREE V0; 8 V5 = FE_RESET_R $a, ->17; )"
         "9 T11 = FE_FETCH_R V5, V6 ->17; 10 V7 = FETCH_LIST_R V6, 0; 11 ASSIGN $b, V7; "
         "12 V9 = FETCH_LIST_R V6, 1; 13 ASSIGN $c, V9; 14 FREE V6; 15 ASSIGN $k, T11; 16 JMP ->9; "
         "17 FE_FREE V5; 18 V13 = FE_RESET_RW $a, ->26; 19 FE_FETCH_RW V13, V14 ->26; "
         "20 V15 = FETCH_LIST_R V14, 0; 21 ASSIGN $b, V15; 22 V17 = FETCH_LIST_W V14, 1; "
         "23 ASSIGN_REF $c, V17; 24 FREE V14; 25 JMP ->19; 26 FE_FREE V13; live T0 1-7 loop; live T3 2-4; "
         "live T5 9-17 loop; live T6 10-14; live T11 10-15; live T13 19-26 loop; live T14 20-24"},
        {"foreach ($a as $b) while ($c) { break 2; continue 2; }",
         "0 V0 = FE_RESET_R $a, ->7; 1 FE_FETCH_R V0, $b ->7; 2 JMP ->5; 3 JMP ->7; 4 JMP ->1; "
         "5 JMPNZ $c, ->3; 6 JMP ->1; 7 FE_FREE V0; live T0 1-7 loop"},
    });
}

// All comparisons come first and the bodies follow in source order, so falling through is simply
// running on. If nothing matches, a jump leads to the default or to the end. A variable is
// compared with IS_EQUAL. A temporary such as the result of f() needs CASE, which leaves it in
// place for the next comparison, and one FREE at the very end; its range 2-14 covers the bodies as
// well.
TEST_F(Generation, Switch) {
    // Four integer cases or three string cases get a jump table, two integers do not. The
    // comparisons stay behind the table for values of other types. If a string occurs twice the
    // first wins, so "a" leads to 8 and not 11. A numeric string such as '1' also equals '01',
    // which a lookup by exact text would miss. `switch (true)` tests each case directly as a
    // condition. Leaving through `continue 2` or return frees the switched value first, and for
    // return also the loop variable.
    check({
        {"switch ($a) { case 1: f(); case $b: break; default: g(); }",
         "0 T0 = IS_EQUAL $a, 1; 1 JMPNZ T0, ->5; 2 T0 = IS_EQUAL $a, $b; 3 JMPNZ T0, ->7; 4 JMP ->8; "
         R"(5 INIT_FCALL_BY_NAME _, "f" @0; 6 DO_FCALL_BY_NAME; 7 JMP ->10; 8 INIT_FCALL_BY_NAME _, "g" @8; )"
         "9 DO_FCALL_BY_NAME"},
        {"switch (f()) { case 1: case 2: case 3: case 4: echo 1; default: echo 2; }",
         R"(0 INIT_FCALL_BY_NAME _, "f" @0; 1 V0 = DO_FCALL_BY_NAME; )"
         "2 SWITCH_LONG V0, [1->12, 2->12, 3->12, 4->12] ->13; 3 T1 = CASE V0, 1; 4 JMPNZ T1, ->12; "
         "5 T1 = CASE V0, 2; 6 JMPNZ T1, ->12; 7 T1 = CASE V0, 3; 8 JMPNZ T1, ->12; 9 T1 = CASE V0, 4; "
         "10 JMPNZ T1, ->12; 11 JMP ->13; 12 ECHO 1; 13 ECHO 2; 14 FREE V0; live T0 2-14"},
        {"switch ($a) { case 'a': echo 1; break; case 'b' . 'c': echo 2; case 'a': echo 3; }",
         R"(0 SWITCH_STRING $a, ["a"->8, "bc"->10] ->12; 1 T0 = IS_EQUAL $a, "a"; 2 JMPNZ T0, ->8; )"
         R"(3 T0 = IS_EQUAL $a, "bc"; 4 JMPNZ T0, ->10; 5 T0 = IS_EQUAL $a, "a"; 6 JMPNZ T0, ->11; 7 JMP ->12; )"
         "8 ECHO 1; 9 JMP ->12; 10 ECHO 2; 11 ECHO 3"},
        {"switch ($a) { case 'a': case '1': } switch ($a) { case 1: case 2: }",
         R"(0 T0 = IS_EQUAL $a, "a"; 1 JMPNZ T0, ->5; 2 T0 = IS_EQUAL $a, "1"; 3 JMPNZ T0, ->5; 4 JMP ->5; )"
         "5 T1 = IS_EQUAL $a, 1; 6 JMPNZ T1, ->10; 7 T1 = IS_EQUAL $a, 2; 8 JMPNZ T1, ->10; 9 JMP ->10"},
        {"switch (true) { case $a > 1: f(); case $b: g(); } switch (false) { case $a: f(); }",
         "0 T1 = IS_SMALLER 1, $a; 1 JMPNZ T1, ->4; 2 JMPNZ $b, ->6; 3 JMP ->8; "
         R"(4 INIT_FCALL_BY_NAME _, "f" @0; 5 DO_FCALL_BY_NAME; 6 INIT_FCALL_BY_NAME _, "g" @8; )"
         R"(7 DO_FCALL_BY_NAME; 8 JMPZ $a, ->10; 9 JMP ->12; 10 INIT_FCALL_BY_NAME _, "f" @16; )"
         "11 DO_FCALL_BY_NAME"},
        {"foreach ($a as $b) switch (f()) { case 1: continue 2; case 2: return; }",
         R"(0 V0 = FE_RESET_R $a, ->16; 1 FE_FETCH_R V0, $b ->16; 2 INIT_FCALL_BY_NAME _, "f" @0; )"
         "3 V1 = DO_FCALL_BY_NAME; 4 T2 = CASE V1, 1; 5 JMPNZ T2, ->9; 6 T2 = CASE V1, 2; 7 JMPNZ T2, ->11; "
         "8 JMP ->14; 9 FREE V1 : 1; 10 JMP ->1; 11 FREE V1 : 1; 12 FE_FREE V0 : 1; 13 RETURN null; "
         "14 FREE V1; 15 JMP ->1; 16 FE_FREE V0; live T0 1-16 loop; live T1 4-14"},
    });
}

// Each CATCH names the next one as the place to go if its class does not match, and the last is
// marked so. `A | N\B` makes two of them with one body: a match on A jumps to 6, over the second.
// The finally block is entered by FAST_CALL and left by FAST_RET, which comes back to the
// instruction behind the call, so one copy of the block serves the normal way and a return alike.
TEST_F(Generation, Try) {
    // `return $a` first copies the value into T1, so changes to $a in the finally block no longer
    // matter, and hands T1 to FAST_CALL. A return inside nested finally blocks gives up whatever
    // led into them: DISCARD_EXCEPTION for T3, then for T1, inner before outer, and then the loop
    // variable is freed. The NOP in the last row keeps the label outside the try region: the goto
    // lands on 0, and the region starts at 1.
    check({
        {R"(try { f(); } catch (A | N\B $e) { g(); } catch (C $e) { h(); } finally { i(); })",
         R"(0 INIT_FCALL_BY_NAME _, "f" @0; 1 DO_FCALL_BY_NAME; 2 JMP ->12; 3 $e = CATCH "A", ->5 @8; )"
         R"(4 JMP ->6; 5 $e = CATCH "N\\B", ->9 @16; 6 INIT_FCALL_BY_NAME _, "g" @24; 7 DO_FCALL_BY_NAME; )"
         R"(8 JMP ->12; 9 $e = CATCH "C", _ @32 last; 10 INIT_FCALL_BY_NAME _, "h" @40; 11 DO_FCALL_BY_NAME; )"
         R"(12 T0 = FAST_CALL ->14; 13 JMP ->17; 14 INIT_FCALL_BY_NAME _, "i" @48; 15 DO_FCALL_BY_NAME; )"
         "16 FAST_RET T0, try -1; try 0: 0, catch 3, finally 14-16"},
        {"function t($a) { try { return $a; } finally { f(); } }",
         "0 NOP | t: 0 RECV 1, _ -> $a; 1 T1 = QM_ASSIGN $a; 2 T0 = FAST_CALL ->6, T1; 3 RETURN T1; "
         R"(4 T0 = FAST_CALL ->6; 5 JMP ->9; 6 INIT_FCALL_BY_NAME _, "f" @0; 7 DO_FCALL_BY_NAME; )"
         "8 FAST_RET T0, try -1; live T1 2-3; try 0: 1, finally 6-8"},
        {"function t($a) { foreach ($a as $b) { try { return f(); } finally { try { g(); } finally { return 2; } } } }",
         "0 NOP | t: 0 RECV 1, _ -> $a; 1 V0 = FE_RESET_R $a, ->21; 2 FE_FETCH_R V0, $b ->21; "
         R"(3 INIT_FCALL_BY_NAME _, "f" @0; 4 V2 = DO_FCALL_BY_NAME; 5 T1 = FAST_CALL ->10, V2; )"
         R"(6 FE_FREE V0 : 1; 7 RETURN V2; 8 T1 = FAST_CALL ->10; 9 JMP ->20; 10 INIT_FCALL_BY_NAME _, "g" @8; )"
         "11 DO_FCALL_BY_NAME; 12 T3 = FAST_CALL ->14; 13 JMP ->19; 14 DISCARD_EXCEPTION T3; "
         "15 DISCARD_EXCEPTION T1; 16 FE_FREE V0 : 1; 17 RETURN 2; 18 FAST_RET T3, try 0; "
         "19 FAST_RET T1, try -1; 20 JMP ->2; 21 FE_FREE V0; live T0 2-21 loop; live T2 5-7; "
         "try 0: 3, finally 10-19; try 1: 10, finally 14-18"},
        {"a: try { break_; } catch (A $e) { goto a; }",
         R"(0 NOP; 1 T0 = FETCH_CONSTANT 0x10, "break_" @0; 2 FREE T0; 3 JMP ->6; 4 $e = CATCH "A", _ @8 last; )"
         "5 JMP ->0; try 0: 1, catch 4"},
    });
}

// Each parameter has one instruction, numbered from 1 and in order, ahead of the body. A default
// that depends on the unknown constant X is stored as an expression. A declared return type is
// checked before the written return and once more at 8 before the implicit one, which itself is
// left out by lines_of. A function that returns by reference fetches `$a->b` for writing, and a
// returned call or constant carries a mark.
TEST_F(Generation, Functions) {
    // A generator begins with GENERATOR_CREATE. Inside f the call of f goes by name, while g,
    // which comes after it, uses INIT_FCALL. Captured variables are handed over by position:
    // BIND_LEXICAL at +32 outside matches BIND_STATIC at +32 inside, and both must agree on the
    // reference. The closure is live while its variables are bound. A function at the top level is
    // declared while compiling and leaves a NOP; inside an if it needs DECLARE_FUNCTION, which
    // runs only when reached.
    check({
        {"function f(int $a, A $b, ?array $c = null, $d = X . 'y', float $e = 1, &...$rest): ?A { return $a; }",
         "0 NOP | f: 0 RECV 1, _ -> $a; 1 RECV 2, @0 -> $b; 2 RECV_INIT 3, null -> $c @0; "
         "3 RECV_INIT 4, {X . 'y'} -> $d @0; 4 RECV_INIT 5, 1 -> $e @0; 5 RECV_VARIADIC 6, _ -> $rest; "
         "6 VERIFY_RETURN_TYPE $a, @8; 7 RETURN $a; 8 VERIFY_RETURN_TYPE _, @16"},
        {"function &f() { return $a; return f(); return 1; return $a->b; return; }",
         R"(0 NOP | f: 0 RETURN_BY_REF $a; 1 INIT_FCALL_BY_NAME _, "f" @0; 2 V0 = DO_FCALL_BY_NAME; )"
         R"(3 RETURN_BY_REF V0 : 1; 4 RETURN_BY_REF 1 : 2; 5 V1 = FETCH_OBJ_W $a, "b" @8; 6 RETURN_BY_REF V1; )"
         "7 RETURN_BY_REF null; 8 RETURN_BY_REF null : -1"},
        {"function f() { $x = yield; yield $a => $b; yield from f(); return 1; } function &g() { yield $a['b']; yield "
         "f(); }",
         "0 NOP; 1 NOP | f: 0 GENERATOR_CREATE; 1 V0 = YIELD; 2 ASSIGN $x, V0; 3 YIELD $b, $a; "
         R"(4 INIT_FCALL_BY_NAME _, "f" @0; 5 V3 = DO_FCALL_BY_NAME; 6 T4 = YIELD_FROM V3; 7 FREE T4; )"
         R"(8 GENERATOR_RETURN 1 | g: 0 GENERATOR_CREATE; 1 V0 = FETCH_DIM_W $a, "b"; 2 YIELD V0; )"
         R"(3 INIT_FCALL 208, "f" @0; 4 V2 = DO_UCALL; 5 YIELD V2 : 1)"},
        {"$f = function ($a) use ($b, &$c) { return $b; }; $g = static function () { return function () {}; };",
         "0 T0 = DECLARE_LAMBDA_FUNCTION KEY; 1 BIND_LEXICAL T0, $b; 2 BIND_LEXICAL T0, $c +32 by reference; "
         "3 ASSIGN $f, T0; 4 T2 = DECLARE_LAMBDA_FUNCTION KEY; 5 ASSIGN $g, T2; live T0 1-3 | "
         "{closure}: 0 RECV 1, _ -> $a; 1 BIND_STATIC $b; 2 BIND_STATIC $c +32 by reference; 3 RETURN $b | "
         "{closure}: 0 T0 = DECLARE_LAMBDA_FUNCTION KEY; 1 RETURN T0 | {closure}: "},
        {"if ($a) { function g() {} class A {} class B extends C {} }",
         R"(0 JMPZ $a, ->4; 1 DECLARE_FUNCTION "g"; 2 V0 = DECLARE_CLASS "a"; )"
         R"(3 V1 = DECLARE_INHERITED_CLASS "b", "C" | g: )"},
    });
}

// In a class `self::class` and __METHOD__ are constants, while `static::class` has to be asked for
// at run time. A trait does not know the class it will be used in, so there self::class and
// __CLASS__ are fetched too and only __TRAIT__ is fixed. A class without parents is declared while
// compiling and leaves a NOP; one that extends an unknown class, implements an interface or uses
// traits gets its instructions in place.
TEST_F(Generation, Classes) {
    // A private method called through $this, or any method called through the name of the class
    // itself, is known here, so p receives its argument by SEND_REF and runs with DO_UCALL.
    // `$this->f()` stays open, since a child class may replace f, and in a closure even a private
    // method is left open. Traits are bound before interfaces are added, and the check for
    // abstract methods comes last. The jump in the anonymous class leads past these steps, to 5,
    // where the object is made.
    check({
        {"class A { public $a = 1, $b; static $c = [X]; function f() { return self::class . static::class . "
         "__METHOD__; } }",
         R"(0 NOP | A::f: 0 T0 = FETCH_CLASS_NAME static; 1 T1 = CONCAT "A", T0; 2 T2 = CONCAT T1, "A::f"; )"
         "3 RETURN T2"},
        {"class A extends B { private function p(&$a) {} function f() { $this->p($a); $this->f(); self::p($a); "
         "parent::f(); A::f(); } }",
         R"(0 V0 = DECLARE_INHERITED_CLASS "a", "B" | A::p: 0 RECV 1, _ -> $a | )"
         R"(A::f: 0 INIT_METHOD_CALL $this, "p" @0 : 1; 1 SEND_REF $a, 1; 2 DO_UCALL; )"
         R"(3 INIT_METHOD_CALL $this, "f" @16; 4 DO_FCALL; 5 INIT_STATIC_METHOD_CALL self|0x200, "p" @32 : 1; )"
         R"(6 SEND_REF $a, 1; 7 DO_UCALL; 8 INIT_STATIC_METHOD_CALL parent|0x200, "f" @48; 9 DO_FCALL; )"
         R"(10 INIT_STATIC_METHOD_CALL "A", "f" @64; 11 DO_UCALL)"},
        {"interface I extends J { const A = 1; function f(); } class A implements I { function f() {} }",
         R"(0 V0 = DECLARE_CLASS "i"; 1 ADD_INTERFACE V0, "J" @0; 2 V1 = DECLARE_CLASS "a"; )"
         R"(3 ADD_INTERFACE V1, "I" @0; 4 VERIFY_ABSTRACT_CLASS V1 | I::f:  | A::f: )"},
        {"trait T { static function f() { return self::class . __CLASS__ . __TRAIT__; } } class A { use T, U { T::f "
         "insteadof U; f as protected g; } }",
         R"(0 NOP; 1 V1 = DECLARE_CLASS "a"; 2 ADD_TRAIT V1, "T" @0; 3 ADD_TRAIT V1, "U" @0; 4 BIND_TRAITS V1 | )"
         "T::f: 0 T0 = FETCH_CLASS_NAME self; 1 T1 = FETCH_CLASS_NAME self; 2 T2 = CONCAT T0, T1; "
         R"(3 T3 = CONCAT T2, "T"; 4 RETURN T3; live T0 1-2)"},
        {"class B { private function f(&$a) {} function g() { return function () { $this->f($a); }; } }",
         R"(0 NOP | {closure}: 0 INIT_METHOD_CALL $this, "f" @0 : 1; 1 SEND_VAR_EX $a, 1; 2 DO_FCALL | )"
         "B::f: 0 RECV 1, _ -> $a | B::g: 0 T0 = DECLARE_LAMBDA_FUNCTION KEY; 1 RETURN T0"},
        {"$a = new class (1) extends A implements I { use T; }; $a = new class {};",
         R"(0 V0 = DECLARE_ANON_INHERITED_CLASS "class@anonymous\x00test0x33-813531014c010c8c", "A" ->5; )"
         R"(1 ADD_TRAIT V0, "T" @0; 2 BIND_TRAITS V0; 3 ADD_INTERFACE V0, "I" @0; 4 VERIFY_ABSTRACT_CLASS V0; )"
         "5 V1 = NEW V0, @0 : 1; 6 SEND_VAL_EX 1, 1; 7 DO_FCALL 8; 8 ASSIGN $a, V1; "
         R"(9 V4 = DECLARE_ANON_CLASS "class@anonymous\x00test0x46-813531014c010c8c" ->10; 10 V5 = NEW V4, @0; )"
         "11 DO_FCALL 8; 12 ASSIGN $a, V5"},
    });
}

TEST_F(Generation, RefusedInExpressions) {
    check({
        {"\n$a = [$b, , 2];", "Cannot use empty array elements in arrays in line 2"},
        {"isset(f());",
         R"(Cannot use isset() on the result of an expression (you can use "null !== expression" instead) in line 1)"},
        {"isset($a + 1);",
         R"(Cannot use isset() on the result of an expression (you can use "null !== expression" instead) in line 1)"},
        {"function &g1() { yield from $a; }", R"(Cannot use "yield from" inside a by-reference generator in line 1)"},
        {"yield 1;", R"(The "yield" expression can only be used inside a function in line 1)"},
        {"function g2(): int { yield 1; }", "Generators may only declare a return type of Generator, Iterator, "
                                            "Traversable, or iterable, int is not permitted in line 1"},
        {"\n\n$a = $b[];", "Cannot use [] for reading in line 3"},
        {"unset($a[]);", "Cannot use [] for unsetting in line 1"},
        {"f(...$a,\n$b);", "Cannot use positional argument after argument unpacking in line 1"},
        {"sort(1);", "Only variables can be passed by reference in line 1"},
        {"$a->{1}();", "Method name must be a string in line 1"},
        {"(5)::f();", "Illegal class name in line 1"},
    });
}

// $this is refused in each place that would write, bind or unset it. A call of an unknown function
// may be the source of a reference, as in `$a[0] = &f()`, but strlen($b) may not, since it becomes
// an instruction whose result is a plain value. Empty entries are fine in a list without keys and
// refused beside keys.
TEST_F(Generation, RefusedInAssignments) {
    check({
        {"$this = 1;", "Cannot re-assign $this in line 1"},
        {"$this =& $a;", "Cannot re-assign $this in line 1"},
        {"f() = 1;", "Can't use function return value in write context in line 1"},
        {"$a->f() = 1;", "Can't use method return value in write context in line 1"},
        {"unset($this);", "Cannot unset $this in line 1"},
        {"global $this;", "Cannot use $this as global variable in line 1"},
        {"static $this;", "Cannot use $this as static variable in line 1"},
        {"[] = $a;", "Cannot use empty list in line 1"},
        {"['a' => $x, , 'b' => $y] = $a;", "Cannot use empty array entries in keyed array assignment in line 1"},
        {"[$a, 'b' => $b] = $a;", "Cannot mix keyed and unkeyed array entries in assignments in line 1"},
        {"[array($x)] = $a;", "Cannot assign to array(), use [] instead in line 1"},
        {"[list($x)] = $a;", "Cannot mix [] and list() in line 1"},
        {"[1] = $a;", "Assignments can only happen to writable values in line 1"},
        {"[&$a] = 5;", "Cannot assign reference to non referencable value in line 1"},
        {"[&$a] = strlen($b);", "Cannot use result of built-in function in write context in line 1"},
        {"$a[0] = &strlen($b);", "Cannot use result of built-in function in write context in line 1"},
    });
}

// The statement `$a;` leaves no instruction, yet it still counts as something in front of
// strict_types. A name is not a literal, so `ticks=X` is refused whatever X may be. The second
// default is reported in its own line, 3.
TEST_F(Generation, RefusedInStatements) {
    check({
        {"foreach ($a as &$b => $c);", "Key element cannot be a reference in line 1"},
        {"foreach ($a as [$b] => $c);", "Cannot use list as key element in line 1"},
        {"foreach ($a as $this);", "Cannot re-assign $this in line 1"},
        {"try {}", "Cannot use try without catch or finally in line 1"},
        {"try {} catch (self $e) {}", "Bad class name in the catch statement in line 1"},
        {"switch ($a) { default: 1;\n\ndefault: 2; }",
         "Switch statements may only contain one default clause in line 3"},
        {"declare(ticks=X);", "declare(ticks) value must be a literal in line 1"},
        {"$a; declare(strict_types=1);",
         "strict_types declaration must be the very first statement in the script in line 1"},
        {"declare(strict_types=1) {}", "strict_types declaration must not use block mode in line 1"},
        {"declare(strict_types=2);", "strict_types declaration must have 0 or 1 as its value in line 1"},
        {"const TRUE = 1;", "Cannot redeclare constant 'TRUE' in line 1"},
    });
}

TEST_F(Generation, RefusedInFunctions) {
    check({
        {"function f($a,\n$a) {}", "Redefinition of parameter $a in line 1"},
        {"function f($this) {}", "Cannot use $this as parameter in line 1"},
        {"function f(...$a, $b) {}", "Only the last parameter can be variadic in line 1"},
        {"function f(...$a = 1) {}", "Variadic parameter cannot have a default value in line 1"},
        {"function f(int $a = 1.5) {}",
         "Default value for parameters with a int type can only be int or NULL in line 1"},
        {"function f(float $a = 'a') {}",
         "Default value for parameters with a float type can only be float, integer, or NULL in line 1"},
        {"function f(array $a = 1) {}",
         "Default value for parameters with array type can only be an array or NULL in line 1"},
        {"function f(callable $a = 'a') {}",
         "Default value for parameters with callable type can only be NULL in line 1"},
        {"function f(A $a = 1) {}", "Default value for parameters with a class type can only be NULL in line 1"},
        {"function f(iterable $a = 1) {}",
         "Default value for parameters with iterable type can only be an array or NULL in line 1"},
        {"function f(object $a = 1) {}", "Default value for parameters with an object type can only be NULL in line 1"},
        {R"(function f(\int $a) {})", "Type declaration 'int' must be unqualified in line 1"},
        {"function f(void $a) {}", "void cannot be used as a parameter type in line 1"},
        {"function f(): ?void {}", "Void type cannot be nullable in line 1"},
        {"function() use ($this) {};", "Cannot use $this as lexical variable in line 1"},
        {"function() use ($a, $a) {};", "Cannot use variable $a twice in line 1"},
        {"function($a) use ($a) {};", "Cannot use lexical variable $a as a parameter name in line 1"},
        {"function __autoload() {}", "__autoload() must take exactly 1 argument in line 1"},
        {R"(use function A\f; function f() {})",
         "Cannot declare function f because the name is already in use in line 1"},
    });
}

// The two styles of namespace are tried in both orders, because whichever comes first fixes the
// style for the rest of the script. With braces, even a single echo behind the block is refused.
TEST_F(Generation, RefusedInNamespaces) {
    check({
        {"namespace A { } namespace B;",
         "Cannot mix bracketed namespace declarations with unbracketed namespace declarations in line 1"},
        {"namespace A; namespace B {}",
         "Cannot mix bracketed namespace declarations with unbracketed namespace declarations in line 1"},
        {"namespace A { } echo 1;", "No code may exist outside of namespace {} in line 1"},
        {"echo 1; namespace A;", "Namespace declaration statement has to be the very first statement or after any "
                                 "declare call in the script in line 1"},
        {"namespace self;", "Cannot use 'self' as namespace name in line 1"},
    });
}

TEST_F(Generation, RefusedInClasses) {
    check({
        {"class A { function f() { class B {} } }", "Class declarations may not be nested in line 1"},
        {"class A extends self {}", "Cannot use 'self' as class name as it is reserved in line 1"},
        {"class A implements self {}", "Cannot use 'self' as interface name as it is reserved in line 1"},
        {"class A { use self; }", "Cannot use 'self' as trait name as it is reserved in line 1"},
        {R"(use A\B; class B {})", "Cannot declare class B because the name is already in use in line 1"},
        {"interface I { use T; }", "Cannot use traits inside of interfaces. T is used in I in line 1"},
        {"interface I { public $a; }", "Interfaces may not include member variables in line 1"},
        {"interface I { protected function f(); }",
         "Access type for interface method I::f() must be omitted in line 1"},
        {"interface I { function f() {} }", "Interface function I::f() cannot contain body in line 1"},
        {"class A { abstract $a; }", "Properties cannot be declared abstract in line 1"},
        {"class A { final $a; }",
         "Cannot declare property A::$a final, the final modifier is allowed only for methods and classes in line 1"},
        {"class A { public $a;\npublic $a; }", "Cannot redeclare A::$a in line 2"},
        {"class A { static const A = 1; }", "Cannot use 'static' as constant modifier in line 1"},
        {"trait T { const A = 1; }", "Traits cannot have constants in line 1"},
        {"class A { abstract private function f(); }", "Abstract function A::f() cannot be declared private in line 1"},
        {"class A { function f(); }", "Non-abstract method A::f() must contain body in line 1"},
        {"class A { function f() {}\nfunction F() {} }", "Cannot redeclare A::F() in line 2"},
        {"class A {\nstatic function __construct() {} }", "Constructor A::__construct() cannot be static in line 1"},
        {"class A { function __construct(): int {} }",
         "Constructor A::__construct() cannot declare a return type in line 1"},
        {"class A { static function __destruct() {} }", "Destructor A::__destruct() cannot be static in line 1"},
        {"class A { function __clone(): int {} }", "A::__clone() cannot declare a return type in line 1"},
        {"class A { use T { a as final; } }", "Cannot use 'final' as method modifier in line 1"},
    });
}

TEST_F(Generation, Warnings) {
    // Here `code` holds the message alone, without a line, since it is compared with the last one
    // the engine reported.
    constexpr row rows[] = {
        {"$a = (unset)$b;", "The (unset) cast is deprecated"},
        {"declare(foo=1);", "Unsupported declare 'foo'"},
        {"function assert() {}", "Cannot redeclare assert()"},
        {"class A { private function __get($a) {} }",
         "The magic method __get() must have public visibility and cannot be static"},
        {"class A { function __callStatic($a, $b) {} }",
         "The magic method __callStatic() must have public visibility and be static"},
    };
    for (const row& r : rows) {
        // The returned text is ignored; compiling is done for its side effect on
        // engine_last_error. Each row expects a different message, so one left over from the row
        // before cannot pass.
        code_of(r.source);
        EXPECT_EQ(engine_last_error, r.code) << r.source;
    }
}

// Chains nest as deep as they are long, so a compiler that called itself once per link could run
// out of stack. The rows cover operators on the left side, method calls, plain calls, element
// writes, array elements and elseif branches. The array row is broad instead of deep, and the
// elseif row nests on the right.
TEST_F(Generation, LongChainsCompile) {
    constexpr int links = 100'000;
    struct {
        const char *begin, *link, *end;
        uint32_t instructions; // of a link
    } chains[] = {
        {"$x = 'a'", " . 'b'", ";", 0}, {"$x = $a", " + $b", ";", 1},
        {"$x = $a", " && $b", ";", 2},  {"$x = $a", "->f()", ";", 2},
        {"$a", "['b']", " = 1;", 1},    {"$x = $a", "()", ";", 2},
        {"$x = [", "$a, ", "];", 1},    {"if ($a);", " elseif ($b) $c = 1;", "", 3},
    };
    for (auto& chain : chains) {
        std::string source = chain.begin;
        for (int i = 0; i < links; ++i) source += chain.link;
        // Declared outside the guarded block, so the number is still there after the op array has
        // been destroyed. It stays 0 if compilation fails.
        uint32_t count = 0;
        EXPECT_EQ(fatal_error([&] {
                      vorn_op_array* code = compile(source + chain.end);
                      count = code->op_count;
                      destroy(code);
                  }),
                  "none");
        // Integer division removes the few instructions that do not belong to a link. For `+ $b`
        // there are 100,000 ADDs, one ASSIGN and the implicit return, and 100,002 / 100,000 is 1.
        // The constant strings fold into one, which leaves 0. An elseif costs 3: its JMPZ, the
        // assignment and the jump to the end.
        EXPECT_EQ(count / links, chain.instructions) << chain.link;
    }
}

// Nested assignments are not flattened like the chains above, so a limit has to stop them with a
// message before the stack runs out.
TEST_F(Generation, DeepTreesAreRefused) {
    code_under_test t;
    std::string error = fatal_error([&] {
        // The tree is made by hand and not by the parser, so the arena has to be in place before
        // the first node is created.
        compiler_globals.ast_arena = vorn_arena_create(1 << 20);
        vorn_ast* tree = vorn_ast_create_vval_from_long(1);
        for (int i = 0; i < 1'000'000; ++i) {
            vorn_ast* name = vorn_ast_create_vval_from_str(vorn_known(VORN_STR_NAME));
            // Each round puts the tree so far on the right of one more assignment to the same
            // variable, with the constant 1 at the very bottom. After the loop the tree is a
            // million assignments deep.
            tree = vorn_ast_create_2(VORN_AST_ASSIGN, vorn_ast_create_1(VORN_AST_VARIABLE, name), tree);
        }
        vnode result;
        vorn_gen_expr(&result, tree);
    });
    EXPECT_EQ(error, "Code is nested too deeply");
    // Reached after the error too, since fatal_error returns its message. No node may be used from
    // here on, and the global pointer is cleared so that it does not lead to freed memory.
    vorn_arena_destroy(compiler_globals.ast_arena);
    compiler_globals.ast_arena = nullptr;
}

TEST_F(Generation, MarksForDebuggers) {
    uint32_t options = compiler_globals.compiler_options;
    // Set for the whole compiler and not for one call, so the old options are kept and put back at
    // the end; otherwise the rows of later tests would gain extra instructions.
    compiler_globals.compiler_options |= VORN_COMPILE_EXTENDED_INFO;
    // EXT_STMT stands before a statement and is also where jumps to it land: JMPZ at 7 goes to 14,
    // the mark of the else-if, and not to its test at 15. The call marks enclose the arguments and
    // the call, but come after the INIT. An include has no INIT, so the mark stands directly
    // before it. In a function an EXT_NOP precedes even the parameters, and a last EXT_STMT
    // belongs to the implicit return.
    check({
        {"f($a); if ($a) { g(); } else if ($b) $c = 1;",
         R"(0 EXT_STMT; 1 INIT_FCALL_BY_NAME _, "f" @0 : 1; 2 EXT_FCALL_BEGIN; 3 SEND_VAR_EX $a, 1; )"
         "4 DO_FCALL_BY_NAME; 5 EXT_FCALL_END; 6 EXT_STMT; 7 JMPZ $a, ->14; 8 EXT_STMT; "
         R"(9 INIT_FCALL_BY_NAME _, "g" @8; 10 EXT_FCALL_BEGIN; 11 DO_FCALL_BY_NAME; 12 EXT_FCALL_END; )"
         "13 JMP ->18; 14 EXT_STMT; 15 JMPZ $b, ->18; 16 EXT_STMT; 17 ASSIGN $c, 1"},
        {"function f($a) { for (;;) include 'a'; }",
         "0 EXT_STMT; 1 NOP | f: 0 EXT_NOP; 1 RECV 1, _ -> $a; 2 EXT_STMT; 3 JMP ->8; 4 EXT_STMT; "
         R"(5 EXT_FCALL_BEGIN; 6 INCLUDE_OR_EVAL "a" : 2; 7 EXT_FCALL_END; 8 EXT_STMT; 9 JMPNZ true, ->4; )"
         "10 EXT_STMT"},
    });
    compiler_globals.compiler_options = options;
}
