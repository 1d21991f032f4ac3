#include <gtest/gtest.h>

#include "code.h"

namespace {

void push_loop(uint8_t free_opcode, const vnode& variable, bool is_switch = false) {
    vorn_op_array_context& context = compiler_globals.context;
    int32_t parent = context.current_loop;
    context.current_loop = context.loop_count;
    bool has_variable = vorn_is_temporary(&variable);
    *vorn_next_loop_element() = {has_variable ? static_cast<int32_t>(vorn_next_number()) : -1, 0, 0, parent, is_switch};
    vorn_loop_var entry{has_variable ? free_opcode : uint8_t{VORN_NOP}, variable.op_type, variable.num, {0}};
    vorn_stack_push(&compiler_globals.loop_var_stack, &entry);
}

void pop_loop(uint32_t continue_target) {
    vorn_op_array_context& context = compiler_globals.context;
    vorn_loop_element& loop = context.loops[context.current_loop];
    loop.continue_target = continue_target;
    loop.break_target = vorn_next_number();
    context.current_loop = loop.parent;
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
}

vorn_ast* leaf(const test_value& value) {
    vval copy = value;
    return vorn_ast_create_vval(&copy);
}

void leave(uint16_t kind, int depth) { vorn_gen_break_continue(vorn_ast_create_1(kind, leaf(depth))); }

void label(const char* name) { vorn_gen_label(vorn_ast_create_1(VORN_AST_LABEL, leaf(name))); }

void jump_to_label(const char* name) {
    uint32_t before = vorn_next_number();
    vorn_exit_all_loops(nullptr);
    uint32_t emitted = vorn_next_number() - before;
    vnode target = code_under_test::constant(name);
    vorn_op* op = vorn_emit_instruction(nullptr, VORN_PSEUDO_GOTO, nullptr, &target);
    op->op1 = emitted;
    op->extended_value = static_cast<uint32_t>(compiler_globals.context.current_loop);
}

// Trees need an arena.
struct Finish : testing::Test {
    void SetUp() override { compiler_globals.ast_arena = vorn_arena_create(32768); }
    void TearDown() override {
        vorn_arena_destroy(compiler_globals.ast_arena);
        compiler_globals.loop_var_stack.top = 0;
    }
};

} // namespace

TEST_F(Finish, MeansTheSameAsBefore) {
    code_under_test t;
    vnode sum = t.tmp(VORN_ADD, t.variable("a"), code_under_test::constant(2));
    uint32_t jump = vorn_emit_conditional_jump(VORN_JMPZ, &sum, 0);
    vnode left = t.var(VORN_DO_UCALL), right = t.var(VORN_DO_UCALL);
    t.op(VORN_ECHO, t.tmp(VORN_CONCAT, left, right));
    vorn_emit_jump(0);
    vorn_update_jump_target_to_next(jump);
    vorn_emit_final_return(true);
    std::string before = t.text();
    EXPECT_EQ(before, "   0 T0 = ADD $a, 2\n"
                      "   1 JMPZ T0, ->7\n"
                      "   2 V1 = DO_UCALL\n"
                      "   3 V2 = DO_UCALL\n"
                      "   4 T3 = CONCAT V1, V2\n"
                      "   5 ECHO T3\n"
                      "   6 JMP ->0\n"
                      "   7 RETURN 1 : -1\n"
                      "live T1 3-4\n");
    pass_two(&t.code);
    EXPECT_EQ(t.text(), before);
    EXPECT_EQ(t.code.opcodes[0].result, 16u * (5 + 1)); // behind the head and one variable
    EXPECT_EQ(t.code.literals, reinterpret_cast<vval*>(t.code.opcodes + t.code.op_count));
}

TEST_F(Finish, BreaksLeaveAsManyLoops) {
    code_under_test t;
    push_loop(VORN_NOP, {});
    vnode iterator = t.var(VORN_FE_RESET_R, t.variable("a"));
    push_loop(VORN_FE_FREE, iterator);
    leave(VORN_AST_BREAK, 2);
    leave(VORN_AST_CONTINUE, 1);
    pop_loop(1);
    t.op(VORN_FE_FREE, iterator);
    pop_loop(0);
    vorn_emit_final_return(false);
    pass_two(&t.code);
    EXPECT_EQ(t.text(), "   0 V0 = FE_RESET_R $a, ->0\n"
                        "   1 FE_FREE V0 : 1\n"
                        "   2 JMP ->5\n"
                        "   3 JMP ->1\n"
                        "   4 FE_FREE V0\n"
                        "   5 RETURN null : -1\n");
}

TEST_F(Finish, BreaksAreChecked) {
    code_under_test t;
    EXPECT_EQ(fatal_error([] { leave(VORN_AST_BREAK, 1); }), "'break' not in the 'loop' or 'switch' context");
    push_loop(VORN_NOP, {});
    push_loop(VORN_NOP, {}, true);
    EXPECT_EQ(fatal_error([] { leave(VORN_AST_BREAK, 3); }), "Cannot 'break' 3 levels");
    EXPECT_EQ(fatal_error([] { leave(VORN_AST_CONTINUE, 0); }), "'continue' operator accepts only positive integers");
    EXPECT_EQ(fatal_error([] {
                  vorn_gen_break_continue(vorn_ast_create_1(VORN_AST_BREAK, vorn_ast_create_0(VORN_AST_MAGIC_CONST)));
              }),
              "'break' operator with non-integer operand is no longer supported");
    leave(VORN_AST_CONTINUE, 1);
    EXPECT_EQ(engine_last_error,
              "\"continue\" targeting switch is equivalent to \"break\". Did you mean to use \"continue 2\"?");
    engine_last_error.clear();
    leave(VORN_AST_CONTINUE, 2);
    EXPECT_EQ(engine_last_error, "");
}

TEST_F(Finish, GotoFreesWhatItLeaves) {
    code_under_test t;
    vnode outer = t.var(VORN_FE_RESET_R, t.variable("a"));
    push_loop(VORN_FE_FREE, outer);
    vnode inner = t.var(VORN_FE_RESET_R, t.variable("b"));
    push_loop(VORN_FE_FREE, inner);
    label("here");
    jump_to_label("here");  // frees nothing
    jump_to_label("outer"); // frees the inner iterator
    jump_to_label("end");   // frees both
    pop_loop(0);
    label("outer");
    pop_loop(0);
    label("end");
    vorn_emit_final_return(false);
    pass_two(&t.code);
    EXPECT_EQ(t.text(), "   0 V0 = FE_RESET_R $a, ->0\n"
                        "   1 V1 = FE_RESET_R $b, ->0\n"
                        "   2 NOP\n"
                        "   3 NOP\n"
                        "   4 JMP ->2\n"
                        "   5 FE_FREE V1 : 1\n"
                        "   6 NOP\n"
                        "   7 JMP ->11\n"
                        "   8 FE_FREE V1 : 1\n"
                        "   9 FE_FREE V0 : 1\n"
                        "  10 JMP ->11\n"
                        "  11 RETURN null : -1\n");
}

TEST_F(Finish, GotoIsChecked) {
    auto error = [](void (*emit)()) {
        code_under_test t;
        t.code.fn_flags = VORN_FN_HAS_FINALLY_BLOCK;
        t.code.try_catch = emalloc_array<vorn_try_catch_element>(1);
        t.code.try_catch[0] = {0, 0, 2, 4};
        t.code.try_catch_count = 1;
        emit();
        std::string message = fatal_error([&] { pass_two(&t.code); });
        compiler_globals.loop_var_stack.top = 0;
        return message;
    };
    EXPECT_EQ(error([] { // a try without a finally block does not end at the first instruction
                  compiler_globals.active_op_array->try_catch[0] = {0, 1, 0, 0};
                  label("start");
                  jump_to_label("start");
              }),
              "none");
    auto nops = [](int count) {
        while (count--) vorn_emit_instruction(nullptr, VORN_NOP, nullptr, nullptr);
    };
    static auto fill = nops;
    EXPECT_EQ(error([] { jump_to_label("nowhere"); }), "'goto' to undefined label 'nowhere'");
    EXPECT_EQ(error([] {
                  jump_to_label("inside");
                  push_loop(VORN_NOP, {});
                  label("inside");
                  pop_loop(0);
              }),
              "'goto' into loop or switch statement is disallowed");
    EXPECT_EQ(error([] {
                  jump_to_label("inside");
                  fill(2);
                  label("inside");
              }),
              "jump into a finally block is disallowed");
    EXPECT_EQ(error([] {
                  fill(2);
                  jump_to_label("outside");
                  fill(3);
                  label("outside");
              }),
              "jump out of a finally block is disallowed");
}

TEST_F(Finish, GotoRunsTheFinallyBlocksThatItLeaves) {
    code_under_test t;
    t.code.fn_flags = VORN_FN_HAS_FINALLY_BLOCK;
    t.code.try_catch = emalloc_array<vorn_try_catch_element>(1);
    t.code.try_catch_count = 1;
    t.code.temp_count = 1;
    vorn_loop_var pending{VORN_FAST_CALL, OPERAND_TMP, 0, {0}};
    vorn_stack_push(&compiler_globals.loop_var_stack, &pending);
    label("inside");
    jump_to_label("inside");
    jump_to_label("behind");
    vorn_emit_jump(0); // the normal way around the block
    t.code.try_catch[0] = {0, 0, vorn_next_number(), vorn_next_number()};
    t.op(VORN_FAST_RET, vnode{.op_type = OPERAND_TMP});
    label("behind");
    vorn_emit_final_return(false);
    pass_two(&t.code);
    EXPECT_EQ(t.text(), "   0 NOP\n"
                        "   1 JMP ->0\n"
                        "   2 T0 = FAST_CALL ->5\n"
                        "   3 JMP ->6\n"
                        "   4 JMP ->0\n"
                        "   5 FAST_RET T0, try 0\n"
                        "   6 RETURN null : -1\n"
                        "try 0: 0, finally 5-5\n");
}

TEST_F(Finish, ReturnsInGeneratorsEndThem) {
    code_under_test t;
    t.code.fn_flags = VORN_FN_GENERATOR;
    vorn_emit_final_return(false);
    pass_two(&t.code);
    EXPECT_EQ(t.text(), "   0 GENERATOR_RETURN null : -1\n");
}

TEST_F(Finish, StatementMarksTakeTheLineBehindThem) {
    compiler_globals.compiler_options |= VORN_COMPILE_EXTENDED_INFO;
    code_under_test t;
    vorn_emit_ext_statement();
    vorn_emit_ext_statement();
    compiler_globals.vorn_lineno = 7;
    vorn_emit_final_return(false);
    vorn_emit_ext_statement();
    pass_two(&t.code);
    compiler_globals.compiler_options &= ~VORN_COMPILE_EXTENDED_INFO;
    EXPECT_EQ(t.text(), "   0 NOP\n   1 EXT_STMT\n   2 RETURN null : -1\n   3 NOP\n");
    EXPECT_EQ(t.code.opcodes[1].lineno, 7u);
}
