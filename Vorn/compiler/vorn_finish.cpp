// The finishing pass: code as the compiler writes it becomes code as the virtual machine runs it. Numbers of
// instructions, literals and temporaries turn into byte offsets, literals move behind the instructions, and every
// instruction gets its handler.
#include "Vorn/base/vorn_sort.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "vorn_gen.h"

namespace {

// Nobody jumps into a finally block or out of it.
void check_finally(vorn_op_array* code, const vorn_op* op, uint32_t target) {
    // The target has to be an instruction number, so callers run this check before jump()
    // overwrites the operand with a byte distance.
    if (!(code->fn_flags & VORN_FN_HAS_FINALLY_BLOCK)) return;
    uint32_t from = static_cast<uint32_t>(op - code->opcodes);
    for (int32_t i = 0; i < code->try_catch_count; ++i) {
        uint32_t first = code->try_catch[i].finally_op, last = code->try_catch[i].finally_end;
        if (!first) continue; // there is none
        // With a block from 10 to 14, a jump from 5 to 12 goes in, one from 11 to 20 goes out, and
        // one from 11 to 13 passes. The end counts as inside for a target, so 5 to 14 is refused
        // too.
        bool is_into = (from < first || from >= last) && target >= first && target <= last;
        bool is_out = from >= first && from <= last && (target < first || target > last);
        if (!is_into && !is_out) continue;
        vorn_report_at(code, op);
        vorn_error_noreturn(E_COMPILE_ERROR, "jump %s a finally block is disallowed", is_into ? "into" : "out of");
    }
}

// A mark takes the line of the instruction behind it. In a run of marks the last one does so and
// the others become NOP, as does a mark at the very end. Nothing is removed, so the instruction
// numbers that jumps hold stay right.
void finish_statement_marks(vorn_op_array* code) {
    vorn_op* const end = code->opcodes + code->op_count;
    for (vorn_op* op = code->opcodes; op < end; ++op) {
        if (op->opcode != VORN_EXT_STMT) continue;
        if (op + 1 < end && op[1].opcode != VORN_EXT_STMT) op->lineno = op[1].lineno;
        else op->opcode = VORN_NOP;
    }
}

// One block for instructions and literals: a constant operand is then reached from its instruction alone.
void join_literals(vorn_op_array* code) {
    size_t instructions = sizeof(vorn_op) * code->op_count, literals = sizeof(vval) * code->literal_count;
    // Operands and jumps become 32-bit byte distances that may point backwards, so the whole block
    // has to fit into the signed range.
    if (instructions + literals > INT32_MAX) vorn_error_noreturn(E_COMPILE_ERROR, "The compiled code is too large");
    // Reallocation may move the instructions, so pointers into the old array are dead from here on
    // and distances can be measured only afterwards.
    code->opcodes = static_cast<vorn_op*>(_erealloc(code->opcodes, instructions + literals));
    if (code->literals) {
        auto* joined = reinterpret_cast<vval*>(code->opcodes + code->op_count);
        std::memcpy(joined, code->literals, literals);
        _efree(code->literals);
        code->literals = joined;
    }
    compiler_globals.context.opcodes_size = code->op_count;
    compiler_globals.context.literals_size = code->literal_count;
}

struct finisher {
    vorn_op_array* code;

    // For a target before the instruction the difference is negative and wraps modulo 2^32; read
    // as a signed 32-bit number it is the backward distance again.
    uint32_t distance(const vorn_op* from, uint32_t to) const {
        return static_cast<uint32_t>(reinterpret_cast<const char*>(code->opcodes + to) -
                                     reinterpret_cast<const char*>(from));
    }
    void jump(const vorn_op* op, uint32_t& field) const { field = distance(op, field); }

    // The table's values are distances from the switch instruction, not from the table. This needs
    // op2 as the number of a literal, so it has to come before operand() rewrites it.
    void jump_table(vorn_op* op) const {
        for (vorn_hash_bucket& b : vorn_each(code->literals[op->op2].arr))
            b.val.num = static_cast<int32_t>(distance(op, static_cast<uint32_t>(b.val.num)));
    }

    // Nobody asks for the result of the call that the check may skip.
    void assert_check(vorn_op* op) const {
        // Here op2 is still the number of the instruction to go on with, so the one before it ends
        // the skipped call. That is why jump() follows and does not precede this.
        const vorn_op* last = code->opcodes + op->op2 - 1;
        if (last->opcode == VORN_EXT_FCALL_END) --last;
        if (last->result_type == OPERAND_UNUSED) op->result_type = OPERAND_UNUSED;
    }

    // May run just once per instruction: a second run would take the distances for instruction
    // numbers.
    void targets(vorn_op* op) const {
        switch (op->opcode) {
        case VORN_PSEUDO_GOTO:
            vorn_resolve_goto(code, op);
            check_finally(code, op, op->op1);
            return jump(op, op->op1);
        case VORN_PSEUDO_BREAK:
        case VORN_PSEUDO_CONTINUE:
            op->op1 = vorn_loop_target(op);
            op->op2 = 0;
            op->opcode = VORN_JMP;
            check_finally(code, op, op->op1);
            return jump(op, op->op1);
        // The operand changes its meaning twice: from an index into try_catch to the number of the
        // block's first instruction, then to a distance.
        case VORN_FAST_CALL: op->op1 = code->try_catch[op->op1].finally_op; return jump(op, op->op1);
        case VORN_JMP: return jump(op, op->op1);
        case VORN_ASSERT_CHECK: assert_check(op); return jump(op, op->op2);
        case VORN_CATCH:
            if (!(op->extended_value & 1)) jump(op, op->op2);
            return;
        case VORN_JMPZNZ: jump(op, op->extended_value); [[fallthrough]];
        case VORN_JMPZ:
        case VORN_JMPNZ:
        case VORN_JMPZ_EX:
        case VORN_JMPNZ_EX:
        case VORN_JMP_SET:
        case VORN_COALESCE:
        case VORN_FE_RESET_R:
        case VORN_FE_RESET_RW: return jump(op, op->op2);
        case VORN_SWITCH_LONG:
        case VORN_SWITCH_STRING: jump_table(op); [[fallthrough]];
        case VORN_FE_FETCH_R:
        case VORN_FE_FETCH_RW:
        case VORN_DECLARE_ANON_CLASS:
        case VORN_DECLARE_ANON_INHERITED_CLASS: return jump(op, op->extended_value);
        }
    }

    void others(vorn_op* op) const {
        if (code->fn_flags & VORN_FN_GENERATOR && (op->opcode == VORN_RETURN || op->opcode == VORN_RETURN_BY_REF))
            op->opcode = VORN_GENERATOR_RETURN;
        if (op->opcode == VORN_RECV_INIT && code->literals[op->op2].tag == VVAL_CONSTANT_AST) {
            // The evaluated default is kept in the run-time cache.
            code->cache_size = (code->cache_size + 7) & ~7;
            // A cache size of 20 is first rounded to (20 + 7) & ~7 = 24; the literal then
            // remembers 24, and the size grows by one value beyond that.
            code->literals[op->op2].aux = code->cache_size;
            code->cache_size += sizeof(vval);
        }
    }

    // Temporaries lie behind the named variables: with 3 variables, temporary 2 gets the offset of
    // slot 5. Fields of other types stay as they are, which keeps a distance from targets()
    // intact.
    void operand(const vorn_op* op, uint8_t type, uint32_t& field) const {
        if (type == OPERAND_CONST)
            field = static_cast<uint32_t>(reinterpret_cast<const char*>(code->literals + field) -
                                          reinterpret_cast<const char*>(op));
        else if (type & OPERAND_TMPVAR) field = vorn_cv_offset(code->cv_count + field);
    }

    void live_ranges() const {
        if (!code->live_ranges) return;
        // The ranges are ordered by their start, which stays an instruction number; only the
        // variable is converted below.
        vorn_sort(
            code->live_ranges, code->live_range_count, sizeof(vorn_live_range),
            [](const void* a, const void* b) {
                uint32_t first = static_cast<const vorn_live_range*>(a)->start;
                uint32_t second = static_cast<const vorn_live_range*>(b)->start;
                return static_cast<int>(first - second);
            },
            [](void* a, void* b) { std::swap(*static_cast<vorn_live_range*>(a), *static_cast<vorn_live_range*>(b)); });
        for (int32_t i = 0; i < code->live_range_count; ++i) {
            uint32_t& var = code->live_ranges[i].var;
            // The field holds a temporary's number times sizeof(vval), with flags in the low bits.
            // The division drops the flags, and the mask puts them back onto the new offset.
            var = vorn_cv_offset(code->cv_count + var / sizeof(vval)) | (var & LIVE_MASK);
        }
    }
};

} // namespace

int pass_two(vorn_op_array* op_array) {
    if (!vorn_is_user_code(op_array->type)) return SUCCESS;
    if (vorn_wants_extended_info()) finish_statement_marks(op_array);
    // Extensions get the code here, while operands are still numbers and the literals are still a
    // separate array.
    if (compiler_globals.compiler_options & VORN_COMPILE_HANDLE_OP_ARRAY)
        vorn_tell_extensions(VORN_EXTENSIONS_HAVE_OP_ARRAY_HANDLER, &vorn_extension::op_array_handler, op_array);
    if (compiler_globals.context.cv_size != op_array->cv_count) {
        op_array->cv_names = erealloc_array(op_array->cv_names, op_array->cv_count);
        compiler_globals.context.cv_size = op_array->cv_count;
    }
    join_literals(op_array);
    op_array->fn_flags |= VORN_FN_DONE_PASS_TWO;

    finisher finish{op_array};
    for (vorn_op* op = op_array->opcodes; op < op_array->opcodes + op_array->op_count; ++op) {
        // targets() and others() read op2 as a literal's number, so both have to precede
        // operand(), which turns it into a byte distance.
        finish.targets(op);
        finish.others(op);
        finish.operand(op, op->op1_type, op->op1);
        finish.operand(op, op->op2_type, op->op2);
        if (op->result_type & OPERAND_TMPVAR) finish.operand(op, op->result_type, op->result);
    }
    // Handlers wait until the loop is over, because it still changes opcodes and result types.
    vorn_vm_set_handlers(op_array);
    finish.live_ranges();
    return SUCCESS;
}
