// Everything that stores: assignment by value and by reference, compound assignment, increments, destructuring.
#include "vorn_gen_tree.h"

namespace {

void check_target(const vorn_ast* target) {
    if (vorn_is_this(target)) vorn_compile_error("Cannot re-assign $this");
    vorn_check_writable(target);
}

// Elements and properties are stored by an instruction that has no field left for the value: it follows as data.
vorn_op* emit_data(const vnode* value) { return vorn_emit_instruction(nullptr, VORN_OP_DATA, value, nullptr); }

// The value of a variable as it is now, before the target's fetches change it.
void copy_variable(vnode* value, vorn_ast* ast) {
    vnode cv;
    if (vorn_try_compile_compiled_variable(&cv, ast->child[0]))
        vorn_emit_instruction_tmp(value, VORN_QM_ASSIGN, &cv, nullptr);
    else vorn_gen_fetch(value, ast, FETCH_R);
}

void make_reference(vnode* operand) {
    vnode variable = *operand;
    vorn_emit_instruction(operand, VORN_MAKE_REF, &variable, nullptr);
}

void check_call_result(const vnode* operand, const vorn_ast* ast) {
    if (operand->op_type != OPERAND_VAR && vorn_is_call(ast))
        vorn_compile_error("Cannot use result of built-in function in write context");
}

// `[$a, &$b] = $array` and the like.
void assign_pattern(vnode* result, vorn_ast* pattern, vorn_ast* value_ast) {
    vnode value;
    bool is_plain = value_ast->kind == VORN_AST_VARIABLE && !vorn_is_this(value_ast);
    if (vorn_list_has_by_reference_element(pattern)) {
        if (!vorn_is_variable(value_ast)) vorn_compile_error("Cannot assign reference to non referencable value");
        vorn_gen_var(&value, value_ast, FETCH_W);
        check_call_result(&value, value_ast);
        if (value.op_type != OPERAND_CV || (is_plain && vorn_list_assigns_to(pattern, value_ast)))
            make_reference(&value);
    } else if (is_plain && vorn_list_assigns_to(pattern, value_ast)) {
        copy_variable(&value, value_ast);
    } else {
        vorn_gen_expr(&value, value_ast);
    }
    vorn_gen_list_assign(result, pattern, &value, pattern->attr);
}

void assign(vnode* result, vorn_ast* target, vorn_ast* value_ast) {
    check_target(target);
    if (target->kind == VORN_AST_ARRAY) return assign_pattern(result, target, value_ast);

    bool is_element = target->kind == VORN_AST_DIM;
    uint32_t mark = vorn_delayed_mark();
    vnode value, variable;
    if (!is_element && target->kind != VORN_AST_OBJ_PROP) {
        vorn_gen_var_delayed(&variable, target, FETCH_W);
        vorn_gen_expr(&value, value_ast);
        vorn_flush_delayed_instructions(mark);
        vorn_emit_instruction(result, VORN_ASSIGN, &variable, &value);
        return;
    }
    vorn_gen_var_delayed(result, target, FETCH_W);
    if (is_element && vorn_is_assign_to_self(target, value_ast) && !vorn_is_this(value_ast))
        copy_variable(&value, value_ast);
    else vorn_gen_expr(&value, value_ast);
    vorn_flush_delayed_instructions(mark)->opcode = is_element ? VORN_ASSIGN_DIM : VORN_ASSIGN_OBJ;
    emit_data(&value);
}

// The target's fetches may move what the source of a reference points to.
void protect_source(vnode* source, const vorn_ast* target) {
    bool is_named = target->kind == VORN_AST_VARIABLE && target->child[0]->kind == VORN_AST_VVAL;
    if (!is_named && source->op_type != OPERAND_CV) make_reference(source);
}

void assign_ref(vnode* result, vorn_ast* target, vorn_ast* source_ast) {
    check_target(target);
    uint32_t mark = vorn_delayed_mark();
    vnode variable, source;
    vorn_gen_var_delayed(&variable, target, FETCH_W);
    vorn_gen_var(&source, source_ast, FETCH_W);
    check_call_result(&source, source_ast);
    if (source_ast->kind != VORN_AST_VNODE) protect_source(&source, target);
    vorn_flush_delayed_instructions(mark);
    vorn_op* op = vorn_emit_instruction(result, VORN_ASSIGN_REF, &variable, &source);
    if (vorn_is_call(source_ast)) op->extended_value = 1;
}

} // namespace

void vorn_gen_assign(vnode* result, vorn_ast* ast) { assign(result, ast->child[0], ast->child[1]); }
void vorn_gen_assign_ref(vnode* result, vorn_ast* ast) { assign_ref(result, ast->child[0], ast->child[1]); }

void vorn_assign_operand(vorn_ast* target, const vnode* value) {
    vorn_operand_leaf source(value);
    vnode result;
    assign(&result, target, source);
    vorn_free_unused_result(&result);
}

void vorn_assign_ref_operand(vorn_ast* target, const vnode* value) {
    vnode held = *value; // before the target's keys are evaluated
    protect_source(&held, target);
    vorn_operand_leaf source(&held);
    assign_ref(nullptr, target, source);
}

void vorn_gen_compound_assign(vnode* result, vorn_ast* ast) {
    vorn_ast* target = ast->child[0];
    auto opcode = static_cast<uint8_t>(ast->attr);
    vorn_check_writable(target);
    uint32_t mark = vorn_delayed_mark();
    vnode variable, value;
    bool is_element = target->kind == VORN_AST_DIM;
    if (!is_element && target->kind != VORN_AST_OBJ_PROP) {
        vorn_gen_var_delayed(&variable, target, FETCH_RW);
        vorn_gen_expr(&value, ast->child[1]);
        vorn_flush_delayed_instructions(mark);
        vorn_emit_instruction(result, opcode, &variable, &value);
        return;
    }
    vorn_gen_var_delayed(result, target, FETCH_RW);
    vorn_gen_expr(&value, ast->child[1]);
    vorn_op* op = vorn_flush_delayed_instructions(mark);
    uint32_t cache_slot = op->extended_value; // a property's goes along with the value
    op->opcode = opcode;
    op->extended_value = is_element ? VORN_ASSIGN_DIM : VORN_ASSIGN_OBJ;
    vorn_op* data = emit_data(&value);
    if (!is_element) data->extended_value = cache_slot;
}

void vorn_gen_incdec(vnode* result, vorn_ast* ast) {
    vorn_ast* target = ast->child[0];
    vorn_check_writable(target);
    bool is_pre = ast->kind == VORN_AST_PRE_INC || ast->kind == VORN_AST_PRE_DEC;
    bool increments = ast->kind == VORN_AST_PRE_INC || ast->kind == VORN_AST_POST_INC;
    if (target->kind == VORN_AST_OBJ_PROP) {
        vorn_op* op = vorn_gen_fetch(is_pre ? result : nullptr, target, FETCH_RW);
        if (is_pre) {
            op->opcode = increments ? VORN_PRE_INC_OBJ : VORN_PRE_DEC_OBJ;
        } else {
            op->opcode = increments ? VORN_POST_INC_OBJ : VORN_POST_DEC_OBJ;
            vorn_make_result(op, result, OPERAND_TMP);
        }
        return;
    }
    vnode variable;
    vorn_gen_var(&variable, target, FETCH_RW);
    if (is_pre) vorn_emit_instruction(result, increments ? VORN_PRE_INC : VORN_PRE_DEC, &variable, nullptr);
    else vorn_emit_instruction_tmp(result, increments ? VORN_POST_INC : VORN_POST_DEC, &variable, nullptr);
}

static void check_element_target(vorn_ast* target, uint16_t style) {
    if (target->kind == VORN_AST_ARRAY) {
        if (target->attr == AST_ARRAY_LONG) vorn_compile_error("Cannot assign to array(), use [] instead");
        if (target->attr != style) vorn_compile_error("Cannot mix [] and list()");
        return;
    }
    while (target->kind == VORN_AST_DIM || target->kind == VORN_AST_OBJ_PROP) target = target->child[0];
    if (!vorn_is_variable(target)) vorn_compile_error("Assignments can only happen to writable values");
}

static void element_key(vnode* key, vorn_ast* key_ast, uint32_t position, bool is_keyed) {
    if (is_keyed != (key_ast != nullptr))
        vorn_compile_error("Cannot mix keyed and unkeyed array entries in assignments");
    if (!is_keyed) {
        *key = vorn_long_operand(position);
        return;
    }
    vorn_gen_expr(key, key_ast);
    if (vorn_is_constant(*key)) vorn_make_integer_key(&key->constant);
}

void vorn_gen_list_assign(vnode* result, vorn_ast* pattern, vnode* value, uint16_t style) {
    vorn_check_nesting();
    vorn_ast_list* list = vorn_ast_as_list(pattern);
    bool is_empty = true, is_keyed = list->children && list->child[0] && list->child[0]->child[1];
    // Every element takes the constant once more.
    if (list->children && vorn_is_constant(*value) && value->constant.is_string()) vorn_intern_leaf(&value->constant);

    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* element = list->child[i];
        if (!element) {
            if (is_keyed) vorn_compile_error("Cannot use empty array entries in keyed array assignment");
            continue;
        }
        is_empty = false;
        vorn_ast* target = element->child[0];
        bool by_reference = element->attr;
        vnode key, fetched;
        element_key(&key, element->child[1], i, is_keyed);
        if (vorn_is_constant(*value)) vval_hold(&value->constant);
        check_element_target(target, style);
        uint8_t opcode = !by_reference                  ? VORN_FETCH_LIST_R
                         : value->op_type == OPERAND_CV ? VORN_FETCH_DIM_W
                                                        : VORN_FETCH_LIST_W;
        vorn_emit_instruction(&fetched, opcode, value, &key);
        if (target->kind == VORN_AST_ARRAY) {
            if (by_reference) make_reference(&fetched);
            vorn_gen_list_assign(nullptr, target, &fetched, target->attr);
        } else if (by_reference) {
            vorn_assign_ref_operand(target, &fetched);
        } else {
            vorn_assign_operand(target, &fetched);
        }
    }
    if (is_empty) vorn_compile_error("Cannot use empty list");
    if (result) *result = *value;
    else vorn_free_unused_result(value);
}
