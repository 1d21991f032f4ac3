/*
 * Checks which line a syntax tree node takes, how child lists grow, and who holds the strings in a
 * tree and its copy. The fixture gives each test its own arena through compiler_globals, and all
 * nodes go when it is destroyed. Strings are counted separately, so a test that puts them into a
 * tree must also destroy the tree.
 */
#include <gtest/gtest.h>

#include "Vorn/compiler/vorn_compile.h"

namespace {

struct Ast : testing::Test {
    void SetUp() override { compiler_globals.ast_arena = vorn_arena_create(256); }
    void TearDown() override { vorn_arena_destroy(compiler_globals.ast_arena); }

    vorn_ast* leaf(uint32_t line) {
        vval value;
        // The line doubles as the value, so a leaf can be recognised by its line alone.
        value.set_long(line);
        return vorn_ast_create_vval_with_lineno(&value, line);
    }
};

} // namespace

TEST_F(Ast, NodesTakeTheLineOfTheirFirstChild) {
    compiler_globals.vorn_lineno = 9;
    EXPECT_EQ(vorn_ast_create_2(VORN_AST_BINARY_OP, leaf(7), leaf(8))->lineno, 7u);
    // A missing first child is passed over, and the next one gives the line.
    EXPECT_EQ(vorn_ast_create_2(VORN_AST_YIELD, nullptr, leaf(8))->lineno, 8u);
    EXPECT_EQ(vorn_ast_create_1(VORN_AST_RETURN, nullptr)->lineno, 9u);
    // The current line is 9, and a list takes the lower of that and its child's: 12 gives 9, while
    // 3 below gives 3.
    EXPECT_EQ(vorn_ast_create_list_1(VORN_AST_ARRAY, leaf(12))->lineno, 9u);
    EXPECT_EQ(vorn_ast_create_list_2(VORN_AST_ARRAY, nullptr, leaf(3))->lineno, 3u);
    EXPECT_EQ(vorn_ast_create_list_0(VORN_AST_ARRAY)->lineno, 9u);
}

TEST_F(Ast, ListsGrow) {
    vorn_ast* list = vorn_ast_create_list_0(VORN_AST_ARRAY);
    list->attr = 3;
    for (uint32_t i = 0; i < 1000; ++i) {
        vorn_ast* before = list;
        list = vorn_ast_list_add(list, leaf(i));
        // The list moves when it is full, at 4, 8, 16 and so on children, so only the returned
        // pointer may be used afterwards. Attributes and children must come along.
        EXPECT_EQ(list != before, i >= 4 && (i & (i - 1)) == 0) << i;
    }
    ASSERT_EQ(vorn_ast_as_list(list)->children, 1000u);
    EXPECT_EQ(list->attr, 3);
    for (uint32_t i = 0; i < 1000; ++i) EXPECT_EQ(vorn_ast_get_lineno(vorn_ast_as_list(list)->child[i]), i);
}

TEST_F(Ast, CopiesHoldTheirValues) {
    vorn_string *text = vorn_string_init("text"), *name = vorn_string_init("name");
    vorn_ast* list = vorn_ast_create_list_2(VORN_AST_ARRAY, vorn_ast_create_vval_from_str(text), nullptr);
    vorn_ast* empty = vorn_ast_create_list_0(VORN_AST_ARRAY);
    vorn_ast* tree = vorn_ast_create_3(VORN_AST_CONDITIONAL, list, vorn_ast_create_constant(name, 0x10), empty);

    vorn_ast_ref* copy = vorn_ast_copy(tree);
    // The copy has nodes of its own but shares the strings, adding one holder to each.
    EXPECT_EQ(text->gc.refcount, 2u);
    EXPECT_EQ(name->gc.refcount, 2u);
    vorn_ast** children = copy->tree()->child;
    EXPECT_EQ(vorn_ast_get_str(vorn_ast_as_list(children[0])->child[0]), text);
    EXPECT_EQ(vorn_ast_as_list(children[0])->child[1], nullptr);
    EXPECT_EQ(children[1]->kind, VORN_AST_RESOLVED_CONSTANT);
    EXPECT_EQ(children[1]->attr, 0x10);
    EXPECT_EQ(vorn_ast_as_list(children[2])->children, 0u);

    vval value;
    value.set_ast(copy);
    vval_release(&value);
    EXPECT_EQ(text->gc.refcount, 1u);
    EXPECT_EQ(name->gc.refcount, 1u);
    // An extra hold keeps the text readable after the tree has dropped its own, taking the count
    // from 1 to 2 and back.
    vorn_string_copy(text);
    vorn_ast_destroy(tree);
    EXPECT_EQ(text->gc.refcount, 1u);
    vorn_string_release(text);
}
