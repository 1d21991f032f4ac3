// switch: a comparison and a jump for every case, and a table of jumps in front where the values allow it.
#include "vorn_gen_tree.h"

namespace {

// The type that all case values share when they can be looked up: integers, or strings that no number equals.
vorn_tag jump_table_type(vorn_ast_list* cases) {
    vorn_tag common = VVAL_UNDEF;
    for (uint32_t i = 0; i < cases->children; ++i) {
        vorn_ast** slot = &cases->child[i]->child[0];
        if (!*slot) continue;
        // Folding puts the constant back into the tree, where gen_case and add_to_table find it
        // later.
        vorn_fold_constant_expression(slot);
        if ((*slot)->kind != VORN_AST_VVAL) return VVAL_UNDEF;
        const vval* value = vorn_ast_get_vval(*slot);
        if (common == VVAL_UNDEF) common = value->tag;
        if (value->tag != common || (common != VVAL_LONG && common != VVAL_STRING)) return VVAL_UNDEF;
        int64_t integer;
        double number;
        // The table finds equal bytes only, while a comparison also takes "1" and "1.0" for equal.
        // Such strings have to go through the comparisons.
        if (common == VVAL_STRING && is_numeric_string(value->str->bytes, value->str->len, &integer, &number))
            return VVAL_UNDEF;
    }
    return common;
}

bool pays_off(vorn_tag type, uint32_t cases) {
    if (compiler_globals.compiler_options & VORN_COMPILE_NO_JUMP_TABLES) return false;
    // The count includes a default: four integers and a default make 5 and get a table.
    // VVAL_UNDEF, which also stands for a switch without any case value, never does.
    return (type == VVAL_LONG && cases >= 5) || (type == VVAL_STRING && cases >= 2);
}

// The same value twice: the first case counts.
void add_to_table(vorn_array* table, vorn_ast* value_ast, uint32_t target) {
    const vval* value = vorn_ast_get_vval(value_ast);
    vval number;
    number.set_long(target);
    if (value->is_long()) vorn_hash_index_add(table, value->num, &number);
    else vorn_hash_add(table, value->str, &number);
}

// Instructions take the subject again and again; a constant one needs a holder for each.
const vnode* once_more(vnode* subject) {
    if (vorn_is_constant(*subject)) vval_hold(&subject->constant);
    return subject;
}

// Compares the subject with a case's value; gives the number of the jump to the case.
uint32_t gen_case(vnode* subject, vorn_ast* value_ast, const vnode* matches) {
    vnode value;
    vorn_gen_expr(&value, value_ast);
    // For `switch (true)` the case's value is itself the condition, so a single jump does without
    // the comparison. With false the jump is taken when the value is not true.
    if (vorn_is_constant(*subject) && subject->constant.is_bool())
        return vorn_emit_conditional_jump(subject->constant.is_true() ? VORN_JMPNZ : VORN_JMPZ, &value, 0);
    // A temporary subject must outlive the comparison, since the next case reads it again. It is
    // freed once, behind the switch.
    uint8_t opcode = vorn_is_temporary(subject) ? VORN_CASE : VORN_IS_EQUAL;
    vorn_set_result(vorn_emit_instruction(nullptr, opcode, once_more(subject), &value), matches);
    return vorn_emit_conditional_jump(VORN_JMPNZ, matches, 0);
}

} // namespace

// Lays out all the tests first, then the jump for no match, then the bodies in source order, so
// that a body without a break runs on into the next. Jump targets start as 0 and are filled in
// when the bodies are placed.
void vorn_gen_switch(vorn_ast* ast) {
    vorn_ast_list* cases = vorn_ast_as_list(ast->child[1]);
    vnode subject, matches = vorn_no_operand();
    vorn_gen_expr(&subject, ast->child[0]);
    if (vorn_is_constant(subject) && subject.constant.is_string()) vorn_intern_leaf(&subject.constant);
    vorn_live_range_until_here(&subject);
    // From here on a jump that leaves more than this switch, such as `break 2`, frees a temporary
    // subject on its way out.
    vorn_begin_loop(VORN_FREE, &subject, true);
    matches.op_type = OPERAND_TMP;
    matches.num = vorn_new_temporary();

    vorn_array* table = nullptr;
    uint32_t table_jump = 0;
    if (vorn_tag type = jump_table_type(cases); pays_off(type, cases->children)) {
        // The instruction gets the table while it is still empty. The pointer stays in use: a case
        // adds its entry when its body is placed.
        table = vorn_new_array(cases->children);
        vval value{};
        value.set_new_array(table);
        vnode operand = vorn_constant_operand(value);
        table_jump = vorn_next_number();
        vorn_emit_instruction(nullptr, type == VVAL_LONG ? VORN_SWITCH_LONG : VORN_SWITCH_STRING, once_more(&subject),
                              &operand);
    }

    auto jumps = emalloc_array<uint32_t>(cases->children);
    bool has_default = false;
    for (uint32_t i = 0; i < cases->children; ++i) {
        vorn_ast* one = cases->child[i];
        if (one->child[0]) {
            jumps[i] = gen_case(&subject, one->child[0], &matches);
            continue;
        }
        if (has_default) {
            compiler_globals.vorn_lineno = one->lineno;
            vorn_compile_error("Switch statements may only contain one default clause");
        }
        has_default = true;
    }
    uint32_t default_jump = vorn_emit_jump(0);
    auto default_is_here = [&] {
        vorn_update_jump_target_to_next(default_jump);
        // A lookup that finds nothing goes to the same place as the jump behind the comparisons.
        if (table) vorn_active_code()->opcodes[table_jump].extended_value = vorn_next_number();
    };
    for (uint32_t i = 0; i < cases->children; ++i) {
        vorn_ast* one = cases->child[i];
        if (one->child[0]) {
            vorn_update_jump_target_to_next(jumps[i]);
            if (table) add_to_table(table, one->child[0], vorn_next_number());
        } else {
            default_is_here();
        }
        vorn_gen_statement(one->child[1]);
    }
    if (!has_default) default_is_here();
    _efree(jumps);

    // A continue lands on the instruction that comes next, so a temporary subject is freed on that
    // way as well.
    vorn_end_loop(vorn_next_number(), &subject);
    if (vorn_is_temporary(&subject)) {
        vorn_op* op = vorn_next_instruction(vorn_active_code()); // its range is the loop's
        op->opcode = VORN_FREE;
        vorn_set_op1(op, &subject);
    } else if (vorn_is_constant(subject)) {
        // The instructions took their own holds in once_more. This gives back the one from
        // compiling the subject.
        vval_release_nogc(&subject.constant);
    }
}
