// Jumps, and what leaving loops, switches and try blocks early has to clean up.
#include "vorn_gen.h"

namespace {

vorn_op_array* active() { return compiler_globals.active_op_array; }
vorn_op_array_context& context() { return compiler_globals.context; }

// From the inside outwards: the loop or switch that `break depth` leaves.
const vorn_loop_element& enclosing(int64_t loop, int64_t depth) {
    while (--depth > 0) loop = context().loops[loop].parent;
    // Depth 1 is the loop itself, 2 its parent. The depth must not exceed the loops there are; for
    // break and continue vorn_exit_loops has checked that before.
    return context().loops[loop];
}

} // namespace

uint32_t vorn_emit_jump(uint32_t target) {
    uint32_t number = vorn_next_number();
    vorn_emit_instruction(nullptr, VORN_JMP, nullptr, nullptr)->op1 = target;
    return number;
}

uint32_t vorn_emit_conditional_jump(uint8_t opcode, const vnode* condition, uint32_t target) {
    // A comparison takes the jump behind it along: it must be the one that decides.
    bool decided_elsewhere = condition->op_type == OPERAND_CONST || condition->op_type == OPERAND_CV;
    // A constant or a compiled variable does not come from the instruction before. If that is a
    // comparison and the jump tests `$x`, the VORN_NOP keeps the comparison from deciding the
    // jump.
    if (decided_elsewhere && vorn_next_number() > 0 && vorn_is_smart_branch(active()->opcodes + vorn_next_number() - 1))
        vorn_emit_instruction(nullptr, VORN_NOP, nullptr, nullptr);
    uint32_t number = vorn_next_number();
    vorn_emit_instruction(nullptr, opcode, condition, nullptr)->op2 = target;
    return number;
}

void vorn_update_jump_target(uint32_t jump, uint32_t target) {
    // VORN_JMP has its target in op1. Conditional jumps keep their condition there and the target
    // in op2.
    vorn_op* op = active()->opcodes + jump;
    (op->opcode == VORN_JMP ? op->op1 : op->op2) = target;
}

vorn_loop_element* vorn_next_loop_element() {
    int32_t count = context().loop_count++;
    if (!(count & (count - 1))) // full: it holds a power of two
        context().loops = erealloc_array(context().loops, count ? size_t{2} * count : 1);
    return context().loops + count;
}

bool vorn_exit_loops(int64_t depth, const vnode* return_value) {
    const vorn_stack& stack = compiler_globals.loop_var_stack;
    int count = vorn_stack_count(&stack);
    if (count == 0) return true;
    auto* vars = static_cast<const vorn_loop_var*>(vorn_stack_base(&stack));
    // Goes from the innermost entry outwards. For `break 2` in a switch inside a loop, the
    // switch's entry emits its VORN_FREE and lowers the depth to 1, then the loop's entry ends the
    // walk.
    while (count > 0) {
        const vorn_loop_var& var = vars[--count];
        // The entries below this one do not belong to the function being compiled.
        if (var.opcode == VORN_RETURN) break;
        if (var.opcode == VORN_FAST_CALL) {
            vorn_op* op = vorn_next_instruction(active());
            op->opcode = VORN_FAST_CALL;
            op->result_type = OPERAND_TMP;
            op->result = var.var_num;
            op->op1 = var.try_catch_offset;
            if (return_value) vorn_set_op2(op, return_value);
        } else if (var.opcode == VORN_DISCARD_EXCEPTION) {
            vorn_op* op = vorn_next_instruction(active());
            op->opcode = VORN_DISCARD_EXCEPTION;
            op->op1_type = OPERAND_TMP;
            op->op1 = var.var_num;
        } else {
            // The construct aimed at gets no cleanup here: after a continue its variable is still
            // needed, and a break lands where it is freed.
            if (depth <= 1) return true;
            --depth;
            if (var.opcode == VORN_NOP) continue;
            vorn_op* op = vorn_next_instruction(active());
            op->opcode = var.opcode;
            op->op1_type = var.var_type;
            op->op1 = var.var_num;
            op->extended_value = 1; // on the way out
        }
    }
    // The entries ran out. `break 3` inside two loops leaves the depth at 1, and the caller
    // reports the error.
    return depth == 0;
}

bool vorn_exit_all_loops(const vnode* return_value) {
    // One more than there are entries, so none of them counts as the target and stops the walk:
    // with two loops the depth goes from 3 to 2 to 1. The result is therefore false unless the
    // stack is empty.
    return vorn_exit_loops(int64_t{vorn_stack_count(&compiler_globals.loop_var_stack)} + 1, return_value);
}

void vorn_gen_break_continue(vorn_ast* ast) {
    bool is_break = ast->kind == VORN_AST_BREAK;
    const char* word = is_break ? "break" : "continue";
    int64_t depth = 1;
    if (vorn_ast* given = ast->child[0]) {
        if (given->kind != VORN_AST_VVAL)
            vorn_error_noreturn(E_COMPILE_ERROR, "'%s' operator with non-integer operand is no longer supported", word);
        const vval* value = vorn_ast_get_vval(given);
        if (!value->is_long() || value->num < 1)
            vorn_error_noreturn(E_COMPILE_ERROR, "'%s' operator accepts only positive integers", word);
        depth = value->num;
    }
    int32_t loop = context().current_loop;
    if (loop == -1) vorn_error_noreturn(E_COMPILE_ERROR, "'%s' not in the 'loop' or 'switch' context", word);
    if (!vorn_exit_loops(depth, nullptr))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot '%s' %ld level%s", word, static_cast<long>(depth),
                            depth == 1 ? "" : "s");
    if (!is_break && enclosing(loop, depth).is_switch) {
        long levels = static_cast<long>(depth);
        if (depth == 1)
            vorn_error(E_WARNING, "\"continue\" targeting switch is equivalent to \"break\". "
                                  "Did you mean to use \"continue 2\"?");
        else
            vorn_error(E_WARNING,
                       "\"continue %ld\" targeting switch is equivalent to \"break %ld\". "
                       "Did you mean to use \"continue %ld\"?",
                       levels, levels, levels + 1);
    }
    // Where the loop ends is not known yet. The placeholder carries loop and depth until
    // vorn_loop_target can read the finished targets.
    uint8_t opcode = is_break ? VORN_PSEUDO_BREAK : VORN_PSEUDO_CONTINUE;
    vorn_op* op = vorn_emit_instruction(nullptr, opcode, nullptr, nullptr);
    op->op1 = loop;
    op->op2 = static_cast<uint32_t>(depth);
}

uint32_t vorn_loop_target(const vorn_op* op) {
    const vorn_loop_element& loop = enclosing(static_cast<int32_t>(op->op1), op->op2);
    return op->opcode == VORN_PSEUDO_BREAK ? loop.break_target : loop.continue_target;
}

void vorn_gen_label(vorn_ast* ast) {
    vorn_array*& labels = context().labels;
    if (!labels) {
        labels = emalloc<vorn_array>();
        vorn_hash_init(labels, 8, [](vval* value) { _efree(value->ptr); });
    }
    vorn_string* name = vorn_ast_get_str(ast->child[0]);
    // The loop is stored with the position so that vorn_resolve_goto can tell whether a goto would
    // jump into it.
    auto* label = emalloc<vorn_label>();
    *label = {context().current_loop, vorn_next_number()};
    if (!vorn_hash_add_ptr(labels, name, label))
        vorn_error_noreturn(E_COMPILE_ERROR, "Label '%s' already defined", name->bytes);
}

void vorn_report_at(vorn_op_array* op_array, const vorn_op* op) {
    compiler_globals.in_compilation = true;
    compiler_globals.active_op_array = op_array;
    compiler_globals.vorn_lineno = op->lineno;
}

void vorn_resolve_goto(vorn_op_array* op_array, vorn_op* op) {
    vval* name = op_array->literals + op->op2;
    auto* label = context().labels ? vorn_hash_find_ptr<vorn_label>(context().labels, name->str) : nullptr;
    if (!label) {
        vorn_report_at(op_array, op);
        vorn_error_noreturn(E_COMPILE_ERROR, "'goto' to undefined label '%s'", name->str->bytes);
    }
    vval_release_nogc(name);
    // The literal stays as an empty slot, so the numbers of those behind it do not shift.
    name->set_null();

    // The instructions before the goto leave everything around it. Those for what stays around it go again: they are
    // the outer ones, which come last.
    uint32_t unneeded = op->op1;
    // Climbs from the goto's loop to the label's. Reaching -1 before that means that the label's
    // loop does not surround the goto.
    for (int32_t loop = static_cast<int32_t>(op->extended_value); loop != label->loop;
         loop = context().loops[loop].parent) {
        if (loop == -1) {
            vorn_report_at(op_array, op);
            vorn_error_noreturn(E_COMPILE_ERROR, "'goto' into loop or switch statement is disallowed");
        }
        // Only a loop that keeps a variable has a cleanup instruction to preserve.
        if (context().loops[loop].start >= 0) --unneeded;
    }
    uint32_t number = static_cast<uint32_t>(op - op_array->opcodes);
    for (int32_t i = 0; i < op_array->try_catch_count; ++i) {
        const vorn_try_catch_element& region = op_array->try_catch[i];
        // Regions are ordered by try_op, so none of the rest can contain the goto.
        if (region.try_op > number) break;
        bool leaves = label->target > region.finally_end || label->target < region.try_op;
        // The finally call stays if the goto is in the try or a catch and the label is outside.
        // With try_op 10, finally_op 20 and finally_end 25, a goto at 12 keeps the call for a
        // label at 30, but not for one at 15.
        if (region.finally_op && number < region.finally_op - 1 && leaves) --unneeded;
    }

    *op = {.op1 = label->target, .lineno = op->lineno, .opcode = VORN_JMP};
    // With three cleanup instructions of which one is needed, the two nearest to the jump become
    // VORN_NOP. Nothing is taken out, so every instruction keeps its number and other jumps stay
    // right.
    while (unneeded--) {
        --op;
        *op = {.lineno = op->lineno, .opcode = VORN_NOP};
        vorn_vm_set_opcode_handler(op); // the finishing pass has been there
    }
}
