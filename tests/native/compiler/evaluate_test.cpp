#include <gtest/gtest.h>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/runtime/vorn_constants.h"
#include "source.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

namespace {

// As the compiler leaves constants whose values it doesn't know.
void resolve_constants(vorn_ast** place) {
    for (; *place; place = &(*place)->child[0]) {
        vorn_ast* ast = *place;
        if (ast->kind == VORN_AST_CONSTANT) *place = vorn_ast_create_constant(vorn_ast_get_str(ast->child[0]), 0);
        if (ast->kind != VORN_AST_BINARY_OP) return vorn_ast_apply(*place, resolve_constants);
        resolve_constants(&ast->child[1]);
    }
}

// Of a copy, which outlives the tree.
std::string evaluated(const std::string& source) {
    std::string result;
    auto use = [](vorn_ast* tree, void* data) {
        resolve_constants(&tree);
        vorn_ast_ref* ref = vorn_ast_copy(vorn_ast_as_list(tree)->child[0]);
        vval value;
        engine_last_error.clear();
        int status = vorn_ast_evaluate(&value, ref->tree(), nullptr);
        *static_cast<std::string*>(data) = status == SUCCESS ? show(&value) : "failed";
        if (status == SUCCESS) vval_release(&value);
        vorn_ast_ref_destroy(ref);
    };
    EXPECT_TRUE(with_tree(source + ";", VORN_SCAN_CODE, use, &result)) << take_exception();
    return result;
}

struct Evaluate : testing::Test {
    static void SetUpTestSuite() {
        vorn_register_long_constant("FIVE", 4, 5, VORN_CONST_CASE_SENSITIVE, 0);
        vorn_register_string_constant("TEXT", 4, "text", VORN_CONST_CASE_SENSITIVE, 0);
        vorn_register_null_constant("NOTHING", 7, VORN_CONST_CASE_SENSITIVE, 0);
    }
};

} // namespace

TEST_F(Evaluate, Operators) {
    const std::pair<const char*, const char*> table[] = {
        {"FIVE + 2 * 3", "11"},
        {"TEXT . '-' . FIVE . TEXT", "'text-5text'"},
        {"-FIVE . +'3' . ~FIVE", "'-53-6'"},
        {"!FIVE", "false"},
        {"FIVE > 4", "true"},
        {"4 >= FIVE", "false"},
        {"FIVE <=> 5", "0"},
        {"0 && UNDEFINED", "false"},
        {"FIVE || UNDEFINED", "true"},
        {"FIVE && TEXT", "true"},
        {"NOTHING ?? TEXT ?? UNDEFINED", "'text'"},
        {"FIVE ?: UNDEFINED", "5"},
        {"NOTHING ? UNDEFINED : (FIVE ? 1 : UNDEFINED)", "1"},
    };
    for (auto [source, value] : table) EXPECT_EQ(evaluated(source), value) << source;
}

TEST_F(Evaluate, Arrays) {
    const std::pair<const char*, const char*> table[] = {
        {"[]", "[]"},
        {"[1, 2, 'a' => 3, 3 => 4, FIVE]", "[0=>1, 1=>2, 'a'=>3, 3=>4, 4=>5]"},
        {"['1' => TEXT, '01' => 2]", "[1=>'text', '01'=>2]"},
        {"[true => 1, NOTHING => 2, 1.9 => 3, 1e100 => 4]", "[1=>3, ''=>2, 0=>4]"},
        {"[TEXT => [TEXT]]", "['text'=>[0=>'text']]"},
    };
    for (auto [source, value] : table) EXPECT_EQ(evaluated(source), value) << source;
    EXPECT_EQ(evaluated("[9223372036854775807 => 1, 2]"), "[9223372036854775807=>1]");
    EXPECT_EQ(engine_last_error, "Cannot add element to the array as the next element is already occupied");
}

TEST_F(Evaluate, LongChainsTakeTimeInProportion) {
    std::string source = "TEXT";
    for (int i = 0; i < 100000; ++i) source += " . 'x'";
    EXPECT_EQ(evaluated(source).size(), 2u + 4 + 100000);
}
