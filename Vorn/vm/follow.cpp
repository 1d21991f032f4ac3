#include "follow.h"

#include <bit>

namespace {

// Jumps to jumps are short chains, or endless loops.
Next past_jumps(Next op) {
    for (int i = 0; i < 4 && op->opcode == VORN_JMP; ++i) op = jump_target(op, op->op1);
    return op;
}

// Where the truth value that `maker` passes on to `taker` leads; null when it is needed as a value.
Next decided(Next maker, Next taker, bool truth) {
    if (taker <= maker || !vm_has_decision(taker) || !vm_takes_result(taker, maker)) return nullptr;
    return vm_end_of_decision(taker, truth);
}

Next end_of_chain(Next op, bool truth) {
    if (op->opcode == VORN_BOOL || op->opcode == VORN_BOOL_NOT)
        return decided(op, op + 1, truth == (op->opcode == VORN_BOOL));
    bool jumps = truth == (op->opcode == VORN_JMPNZ || op->opcode == VORN_JMPNZ_EX);
    if (!jumps) return past_jumps(op + 1); // the right side of `&&` or `||` makes the result anew
    Next target = jump_target(op, op->op2);
    return result_used(op) ? decided(op, target, truth) : past_jumps(target);
}

// False: there is no such end, or it is too far away.
bool find_distance(Next op, bool truth, int16_t* distance) {
    Next end = end_of_chain(op, truth);
    return end && !__builtin_mul_overflow(end - op, sizeof(vorn_op) / vm_decision::unit, distance);
}

} // namespace

void vm_note_decision(vorn_op* op) {
    if (!vorn_tests_truth(op->opcode)) return;
    vm_decision decision;
    bool found = find_distance(op, false, &decision.on_false) && find_distance(op, true, &decision.on_true);
    op->extended_value = found ? std::bit_cast<uint32_t>(decision) : 0;
}

bool ThenAssign::fits(Next op) {
    Next next = op + 1;
    return next->opcode == VORN_ASSIGN && next->op1_type == OPERAND_CV && !result_used(next) &&
           op->result_type & OPERAND_TMPVAR && next->op2_type == op->result_type && next->op2 == op->result;
}

bool ThenSend::fits(Next op) {
    switch (op[1].opcode) {
    case VORN_SEND_VAL:
    case VORN_SEND_VAL_EX:
    case VORN_SEND_VAR:
    case VORN_SEND_VAR_NO_REF_EX:
    case VORN_SEND_FUNC_ARG: return op[1].op2 <= VORN_QUICK_ARGS && vm_takes_result(op + 1, op);
    default: return false;
    }
}

bool ThenReturn::fits(Next op) {
    for (int depth = 0; depth < 4; ++depth) {
        Next taker = past_jumps(op + 1);
        if (!vm_takes_result(taker, op)) return false;
        if (taker->opcode != VORN_QM_ASSIGN) return taker->opcode == VORN_RETURN;
        op = taker;
    }
    return false;
}
