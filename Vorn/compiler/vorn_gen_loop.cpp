// Loops.
#include "vorn_gen_tree.h"

void vorn_begin_code() {
    vorn_loop_var separator{};
    separator.opcode = VORN_RETURN;
    vorn_stack_push(&compiler_globals.loop_var_stack, &separator);
}

void vorn_end_code() { vorn_stack_del_top(&compiler_globals.loop_var_stack); }

void vorn_begin_loop(uint8_t free_opcode, const vnode* variable, bool is_switch) {
    vorn_op_array_context& context = compiler_globals.context;
    int32_t parent = context.current_loop;
    context.current_loop = context.loop_count;
    vorn_loop_element* element = vorn_next_loop_element();
    element->parent = parent;
    element->is_switch = is_switch;
    element->start = -1;
    vorn_loop_var entry{};
    entry.opcode = VORN_NOP;
    if (variable && vorn_is_temporary(variable)) {
        uint32_t start = vorn_next_number();
        element->start = static_cast<int32_t>(start);
        entry.opcode = free_opcode;
        entry.var_type = variable->op_type;
        entry.var_num = variable->num;
        entry.live_range = vorn_live_range_open(vorn_active_code(), start);
    }
    vorn_stack_push(&compiler_globals.loop_var_stack, &entry);
}

void vorn_end_loop(uint32_t continue_target, const vnode* variable) {
    vorn_op_array_context& context = compiler_globals.context;
    vorn_loop_element& element = context.loops[context.current_loop];
    uint32_t end = vorn_next_number();
    element.continue_target = continue_target;
    element.break_target = end;
    context.current_loop = element.parent;
    if (element.start >= 0) {
        auto* entry = static_cast<const vorn_loop_var*>(vorn_stack_top(&compiler_globals.loop_var_stack));
        vorn_live_kind kind = entry->opcode == VORN_FE_FREE ? LIVE_LOOP : LIVE_TMPVAR;
        vorn_live_range_close(vorn_active_code(), entry->live_range, end, kind, variable->num);
    }
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
}

void vorn_gen_while(vorn_ast* ast) {
    uint32_t to_condition = vorn_emit_jump(0);
    vorn_begin_loop(VORN_NOP, nullptr, false);
    uint32_t body = vorn_next_number();
    vorn_gen_statement(ast->child[1]);
    uint32_t condition = vorn_next_number();
    vorn_update_jump_target(to_condition, condition);
    vnode truth;
    vorn_gen_expr(&truth, ast->child[0]);
    vorn_emit_conditional_jump(VORN_JMPNZ, &truth, body);
    vorn_end_loop(condition, nullptr);
}

void vorn_gen_do_while(vorn_ast* ast) {
    vorn_begin_loop(VORN_NOP, nullptr, false);
    uint32_t body = vorn_next_number();
    vorn_gen_statement(ast->child[0]);
    uint32_t condition = vorn_next_number();
    vnode truth;
    vorn_gen_expr(&truth, ast->child[1]);
    vorn_emit_conditional_jump(VORN_JMPNZ, &truth, body);
    vorn_end_loop(condition, nullptr);
}

// Of the comma-separated expressions in a for statement's header the last one counts; none are true.
static void gen_header(vnode* result, vorn_ast* expressions) {
    vval value{};
    value.set_true();
    *result = vorn_constant_operand(value);
    if (!expressions) return;
    vorn_ast_list* list = vorn_ast_as_list(expressions);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_free_unused_result(result);
        vorn_gen_expr(result, list->child[i]);
    }
}

void vorn_gen_for(vorn_ast* ast) {
    vnode value;
    gen_header(&value, ast->child[0]);
    vorn_free_unused_result(&value);
    uint32_t to_condition = vorn_emit_jump(0);
    vorn_begin_loop(VORN_NOP, nullptr, false);
    uint32_t body = vorn_next_number();
    vorn_gen_statement(ast->child[3]);
    uint32_t step = vorn_next_number();
    gen_header(&value, ast->child[2]);
    vorn_free_unused_result(&value);
    vorn_update_jump_target_to_next(to_condition);
    gen_header(&value, ast->child[1]);
    vorn_emit_ext_statement_if_wanted();
    vorn_emit_conditional_jump(VORN_JMPNZ, &value, body);
    vorn_end_loop(step, nullptr);
}

static bool can_be_written(vorn_ast* ast) {
    if (!vorn_is_variable(ast) || vorn_is_call(ast)) return false;
    while (ast->kind == VORN_AST_DIM || ast->kind == VORN_AST_OBJ_PROP) ast = ast->child[0];
    return vorn_is_variable(ast);
}

// Where the fetch puts the value: straight into a compiled variable, or into a temporary that is assigned from.
static void gen_value_target(uint32_t fetch, vorn_ast* target, bool by_reference) {
    if (vorn_is_this(target)) vorn_compile_error("Cannot re-assign $this");
    vnode value;
    bool is_cv = target->kind == VORN_AST_VARIABLE && vorn_try_compile_compiled_variable(&value, target->child[0]);
    if (!is_cv) {
        value = vorn_no_operand();
        value.op_type = OPERAND_VAR;
        value.num = vorn_new_temporary();
    }
    vorn_set_op2(vorn_active_code()->opcodes + fetch, &value);
    if (is_cv) return;
    if (target->kind == VORN_AST_ARRAY) vorn_gen_list_assign(nullptr, target, &value, target->attr);
    else if (by_reference) vorn_assign_ref_operand(target, &value);
    else vorn_assign_operand(target, &value);
}

void vorn_gen_foreach(vorn_ast* ast) {
    vorn_ast *subject_ast = ast->child[0], *target = ast->child[1], *key_target = ast->child[2];
    if (key_target && key_target->kind == VORN_AST_REFERENCE) vorn_compile_error("Key element cannot be a reference");
    if (key_target && key_target->kind == VORN_AST_ARRAY) vorn_compile_error("Cannot use list as key element");
    bool by_reference = target->kind == VORN_AST_REFERENCE;
    if (by_reference) target = target->child[0];
    if (target->kind == VORN_AST_ARRAY && vorn_list_has_by_reference_element(target)) by_reference = true;

    vnode subject, iterator;
    if (by_reference && can_be_written(subject_ast)) vorn_gen_var(&subject, subject_ast, FETCH_W);
    else vorn_gen_expr(&subject, subject_ast);
    if (by_reference) vorn_separate_call_for_write(&subject, subject_ast, FETCH_W);

    uint32_t reset = vorn_next_number();
    vorn_emit_instruction(&iterator, by_reference ? VORN_FE_RESET_RW : VORN_FE_RESET_R, &subject, nullptr);
    vorn_begin_loop(VORN_FE_FREE, &iterator, false);
    uint32_t fetch = vorn_next_number();
    vorn_emit_instruction(nullptr, by_reference ? VORN_FE_FETCH_RW : VORN_FE_FETCH_R, &iterator, nullptr);
    gen_value_target(fetch, target, by_reference);
    if (key_target) {
        vnode key;
        vorn_make_result(vorn_active_code()->opcodes + fetch, &key, OPERAND_TMP);
        vorn_assign_operand(key_target, &key);
    }
    vorn_gen_statement(ast->child[3]);

    compiler_globals.vorn_lineno = ast->lineno; // the next round begins there
    vorn_emit_jump(fetch);
    vorn_op* opcodes = vorn_active_code()->opcodes;
    opcodes[reset].op2 = opcodes[fetch].extended_value = vorn_next_number();
    vorn_end_loop(fetch, &iterator);
    vorn_emit_instruction(nullptr, VORN_FE_FREE, &iterator, nullptr);
}
