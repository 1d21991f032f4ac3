/*
 * Checks that functions declared at the top level are bound during compilation, and that classes
 * whose binding is postponed are linked into a chain. The helper compiles an empty function,
 * stores it in the global function table under a temporary key and emits its declaring instruction
 * into the active op array, where vorn_do_early_binding finds it. The table outlives the test,
 * which therefore removes its entry at the end.
 */
#include <gtest/gtest.h>

#include "code.h"

// A function as its declaration leaves it: stored under a key of its own, with the declaring instruction last.
static void declare(code_under_test& file, const char* name, const unsigned char* place) {
    vorn_string* text = vorn_string_init(name, false);
    auto* function = static_cast<vorn_op_array*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_op_array)));
    vorn_op_array_context outer;
    // The function has its own compile context. It must be left again, and the file's op array
    // made active, before the declaring instruction is emitted.
    vorn_enter_op_array_context(&outer);
    init_op_array(function, VORN_USER_FUNCTION, 64);
    function->name = vorn_string_copy(text);
    compiler_globals.active_op_array = function;
    vorn_emit_final_return(false);
    pass_two(function);
    compiler_globals.active_op_array = &file.code;
    vorn_leave_op_array_context(&outer);

    vorn_string* key = vorn_build_runtime_definition_key(text, place);
    vorn_hash_update_ptr(compiler_globals.function_table, key, function);
    vnode lower_name = vorn_string_operand(text);
    file.op(VORN_DECLARE_FUNCTION, lower_name);
    // The temporary key goes in right behind the name's literal, and binding uses it to find the
    // stored function.
    vorn_literal_add_string(&file.code, key);
}

TEST(Bind, FunctionsOfTheTopLevelAtOnce) {
    static const unsigned char source[2] = {};
    uint32_t known = compiler_globals.function_table->count;
    code_under_test t;
    declare(t, "bind_test", source);
    // A ticks instruction may follow the declaration, and binding has to look past it.
    vorn_emit_instruction(nullptr, VORN_TICKS, nullptr, nullptr);
    vorn_do_early_binding();
    EXPECT_EQ(t.text(), "   0 NOP\n   1 TICKS\n");
    EXPECT_EQ(t.code.literal_count, 0);
    // The function moved from its temporary key to its plain name, so the table grew by one entry
    // and not two.
    EXPECT_EQ(compiler_globals.function_table->count, known + 1);
    auto* bound = vorn_hash_str_find_ptr<vorn_function>(compiler_globals.function_table, "bind_test");
    ASSERT_TRUE(bound);
    EXPECT_EQ(*bound->op_array.refcount, 1u);

    compiler_globals.vorn_lineno = 9;
    declare(t, "bind_test", source + 1);
    EXPECT_EQ(fatal_error([] { vorn_do_early_binding(); }),
              "Cannot redeclare bind_test() (previously declared in test.kiv:1)");
    vorn_hash_str_del(compiler_globals.function_table, "bind_test", 9);
}

TEST(Bind, PostponedClassesFormAChain) {
    code_under_test t;
    EXPECT_EQ(vorn_build_delayed_early_binding_list(&t.code), UINT32_MAX);
    t.code.fn_flags = VORN_FN_EARLY_BINDING;
    EXPECT_EQ(vorn_build_delayed_early_binding_list(&t.code), UINT32_MAX);
    for (uint8_t opcode :
         {VORN_NOP, VORN_DECLARE_INHERITED_CLASS_DELAYED, VORN_NOP, VORN_DECLARE_INHERITED_CLASS_DELAYED})
        t.op(opcode);
    // The chain starts at instruction 1, whose result field holds 3, the next one. UINT32_MAX ends
    // it, and also stands for an empty chain.
    EXPECT_EQ(vorn_build_delayed_early_binding_list(&t.code), 1u);
    EXPECT_EQ(t.code.opcodes[1].result, 3u);
    EXPECT_EQ(t.code.opcodes[3].result, UINT32_MAX);
}
