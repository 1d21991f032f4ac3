// try, catch and finally.
//
// A finally block is called: by falling out of the try or a catch, by whatever jumps out of them, and by an exception.
// Its variable remembers who called, or the exception that waits.
#include "vorn_gen_tree.h"

namespace {

constexpr uint32_t last_catch = 1; // in the extended value of VORN_CATCH

// Looks the region up anew on each call: a nested try may move the array, so no reference may be
// kept across one.
vorn_try_catch_element& region(uint32_t number) { return vorn_active_code()->try_catch[number]; }

uint32_t new_region(uint32_t start) {
    vorn_op_array* code = vorn_active_code();
    uint32_t number = code->try_catch_count++;
    // The array grows when number is 0, 1, 2, 4, 8 and so on: number 4 makes room for 8 entries,
    // and 5 to 7 then fit.
    if (!(number & (number - 1))) // full: it holds a power of two
        code->try_catch = erealloc_array(code->try_catch, number ? size_t{2} * number : 1);
    // A finally_op of 0 means that there is no finally block; vorn_resolve_goto relies on it.
    code->try_catch[number] = {start, 0, 0, 0};
    return number;
}

// A goto to a label in front of the try must not land inside it.
void step_over_label() {
    const vorn_array* labels = compiler_globals.context.labels;
    if (!labels || !labels->used) return;
    // Labels are added as the code grows, so only the last one can stand right here. A label at 7
    // gets the VORN_NOP at 7, and the try starts at 8.
    auto* label = static_cast<const vorn_label*>(labels->data[labels->used - 1].val.ptr);
    if (label->target == vorn_next_number()) vorn_emit_instruction(nullptr, VORN_NOP, nullptr, nullptr);
}

void push_exit(uint8_t opcode, uint32_t number) {
    vorn_loop_var entry{};
    entry.opcode = opcode;
    entry.var_type = OPERAND_TMP;
    entry.var_num = compiler_globals.context.fast_call_var;
    entry.try_catch_offset = number;
    vorn_stack_push(&compiler_globals.loop_var_stack, &entry);
}

// One class of a catch clause; gives the instruction's number.
uint32_t gen_catch_class(vorn_ast* class_ast, vorn_ast* variable_ast) {
    if (class_ast->kind != VORN_AST_VVAL || vorn_class_name_node_fetch_kind(class_ast))
        vorn_compile_error("Bad class name in the catch statement");
    uint32_t number = vorn_next_number();
    vorn_op* op = vorn_next_instruction(vorn_active_code());
    op->opcode = VORN_CATCH;
    vnode name = vorn_string_operand(vorn_qualify_class_name_node(class_ast));
    vorn_set_name_operand(&op->op1, &op->op1_type, &name);
    op->extended_value = vorn_new_cache_slot();
    if (vorn_is_this_name(variable_ast)) vorn_compile_error("Cannot re-assign $this");
    op->result_type = OPERAND_CV;
    op->result = vorn_lookup_compiled_variable(vorn_active_code(), vorn_ast_get_str(variable_ast));
    return number;
}

void gen_catches(vorn_ast_list* catches, uint32_t region_number) {
    // One jump out of the try body and one out of each clause but the last make exactly as many as
    // there are clauses. An empty list must not come here.
    auto to_end = emalloc_array<uint32_t>(catches->children);
    to_end[0] = vorn_emit_jump(0); // nothing was thrown
    for (uint32_t i = 0; i < catches->children; ++i) {
        vorn_ast *clause = catches->child[i], *variable = clause->child[1];
        vorn_ast_list* classes = vorn_ast_as_list(clause->child[0]);
        bool is_last = i + 1 == catches->children;
        vorn_intern_leaf(vorn_ast_get_vval(variable));
        compiler_globals.vorn_lineno = clause->lineno;
        if (i == 0) region(region_number).catch_op = vorn_next_number();

        auto to_body = emalloc_array<uint32_t>(classes->children);
        uint32_t tests = 0; // the clause's last VORN_CATCH
        // A match runs on to the next instruction, a miss goes to op2. For `A | B` starting at 10:
        // the test for A at 10 with op2 set to 12, a jump to the body at 11, the test for B at 12,
        // the body at 13.
        for (uint32_t j = 0; j < classes->children; ++j) {
            tests = gen_catch_class(classes->child[j], variable);
            if (j + 1 == classes->children) break;
            to_body[j] = vorn_emit_jump(0);
            vorn_active_code()->opcodes[tests].op2 = vorn_next_number();
        }
        for (uint32_t j = 0; j + 1 < classes->children; ++j) vorn_update_jump_target_to_next(to_body[j]);
        _efree(to_body);
        // Or-ed in, since the extended value already holds the cache slot.
        if (is_last) vorn_active_code()->opcodes[tests].extended_value |= last_catch;
        vorn_gen_statement(clause->child[2]);
        if (is_last) break;
        to_end[i + 1] = vorn_emit_jump(0);
        // The clause's last test failed, so the next clause has its turn.
        vorn_active_code()->opcodes[tests].op2 = vorn_next_number();
    }
    for (uint32_t i = 0; i < catches->children; ++i) vorn_update_jump_target_to_next(to_end[i]);
    _efree(to_end);
}

void gen_finally(vorn_ast* ast, uint32_t region_number, uint32_t outer_region) {
    vnode variable = vorn_no_operand();
    variable.op_type = OPERAND_TMP;
    variable.num = compiler_globals.context.fast_call_var;
    // This has to wait until the catches are compiled: up to here a jump out of the try or a catch
    // must call the finally block. A jump out of the block itself discards the waiting exception
    // instead.
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
    push_exit(VORN_DISCARD_EXCEPTION, region_number);
    compiler_globals.vorn_lineno = ast->lineno;

    vorn_op* call = vorn_emit_instruction(nullptr, VORN_FAST_CALL, nullptr, nullptr);
    // The region's number stands for the block, whose first instruction is not known yet.
    call->op1 = region_number;
    vorn_set_result(call, &variable);
    // The call comes back to this jump. Without it the block would run a second time.
    uint32_t to_end = vorn_emit_jump(0);
    region(region_number).finally_op = vorn_next_number();
    vorn_gen_statement(ast);
    region(region_number).finally_end = vorn_next_number();
    vorn_emit_instruction(nullptr, VORN_FAST_RET, &variable, nullptr)->op2 = outer_region;
    vorn_update_jump_target_to_next(to_end);
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
}

} // namespace

void vorn_gen_try(vorn_ast* ast) {
    vorn_ast *body = ast->child[0], *finally_ast = ast->child[2];
    vorn_ast_list* catches = vorn_ast_as_list(ast->child[1]);
    if (!catches->children && !finally_ast) vorn_compile_error("Cannot use try without catch or finally");

    vorn_op_array_context& context = compiler_globals.context;
    // Both belong to the innermost try. They are put back at the end, so that code behind a nested
    // try counts as part of the outer one again.
    uint32_t outer_variable = context.fast_call_var, outer_region = context.try_catch_offset;
    step_over_label();
    // The region is taken before the body is compiled, so a nested try gets a higher number and
    // the array stays ordered by try_op. vorn_resolve_goto ends its search by that order.
    uint32_t number = new_region(vorn_next_number());
    if (finally_ast) {
        vorn_active_code()->fn_flags |= VORN_FN_HAS_FINALLY_BLOCK;
        // push_exit copies this number into its entry, so the variable must exist before the push.
        context.fast_call_var = vorn_new_temporary();
        push_exit(VORN_FAST_CALL, number);
    }
    context.try_catch_offset = number;
    vorn_gen_statement(body);
    if (catches->children) gen_catches(catches, number);
    if (finally_ast) gen_finally(finally_ast, number, outer_region);
    context.fast_call_var = outer_variable;
    context.try_catch_offset = outer_region;
}
