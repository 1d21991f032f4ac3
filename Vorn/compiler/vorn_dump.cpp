// Op arrays as readable text, one instruction a line:
//
//     sum: 2 variables, 1 temporary
//        0 RECV 1 -> $a
//        1 T0 = ADD $a, 2
//        2 RETURN T0
//
// The dump reads code that is being written as well as finished code. "@8" is a place in the run-time cache, "->7" a
// jump, "_" an operand that is not there. What an opcode's fields mean comes from its descriptor (vorn_opcodes.h).
#include <cstdio>

#include "Vorn/base/vorn_smart_str.h"
#include "vorn_gen.h"

namespace {

// Counts bytes and applies to string values; array keys are written in full.
constexpr size_t longest_text = 60;
// The outermost array has depth 0, so three levels are written out and a fourth shows as […].
constexpr int deepest_array = 3;

// The flag finished decides how the number fields of an instruction are decoded: mostly as indexes
// while the code is being written, mostly as byte offsets afterwards. A wrong flag makes literal()
// and jump() compute addresses and targets from the wrong kind of number.
struct writer {
    smart_str* out;
    const vorn_op_array* code;
    bool finished;

    void text(std::string_view s) { smart_str_append(out, s); }
    void number(int64_t n) { smart_str_append_long(out, n); }
    void number(const char* before, int64_t n) { text(before), number(n); }
    void hex(uint32_t n) { smart_str_append_printf(out, "0x%x", n); }

    uint32_t index(const vorn_op* op) const { return static_cast<uint32_t>(op - code->opcodes); }

    void value(const vval* v, int depth = 0) {
        switch (v->tag) {
        case VVAL_UNDEF: return text("undefined");
        case VVAL_NULL: return text("null");
        case VVAL_FALSE: return text("false");
        case VVAL_TRUE: return text("true");
        case VVAL_LONG: return number(v->num);
        // Seventeen significant digits are enough to tell any two doubles apart, so 0.1 shows as
        // 0.10000000000000001.
        case VVAL_DOUBLE: return smart_str_append_printf(out, "%.17g", v->dbl);
        case VVAL_STRING:
            text("\"");
            smart_str_append_escaped(out, v->str->bytes, std::min(v->str->len, longest_text));
            return text(v->str->len > longest_text ? "…\"" : "\"");
        case VVAL_ARRAY: {
            if (depth == deepest_array) return text("[…]");
            // The opening bracket serves as the first separator. An empty array skips the loop, so
            // the closing text then brings both brackets.
            const char* before = "[";
            for (vorn_hash_bucket& b : vorn_each(v->arr)) {
                text(before);
                before = ", ";
                // Packed arrays show values without their integer keys. Elsewhere the key is read
                // as signed, so -1 does not turn into a huge number.
                if (b.key) text("\""), smart_str_append_escaped(out, b.key->bytes, b.key->len), text("\" => ");
                else if (!v->arr->is_packed()) number(static_cast<int64_t>(b.h)), text(" => ");
                value(&b.val, depth + 1);
            }
            return text(v->arr->count ? "]" : "[]");
        }
        case VVAL_CONSTANT_AST: {
            vorn_string* source = vorn_ast_export("{", v->ast->tree(), "}");
            smart_str_append(out, source);
            return vorn_string_release(source);
        }
        default: return number("type ", v->tag);
        }
    }

    // The field is an index into the literal table before the code is finished, then a signed byte
    // distance from the instruction itself. For that reason op must be the instruction in its
    // place, not a copy.
    const vval* literal(const vorn_op* op, uint32_t field) const {
        if (!finished) return code->literals + field;
        return reinterpret_cast<const vval*>(reinterpret_cast<const char*>(op) + static_cast<int32_t>(field));
    }

    void jump(const vorn_op* op, uint32_t field) {
        int64_t distance = static_cast<int32_t>(field);
        // A finished jump from instruction 5 to 7 holds 2 * sizeof(vorn_op), and 5 + 2 is printed.
        // The size is cast to a signed type because an unsigned division would turn a backward
        // jump into a huge number.
        number("->", finished ? index(op) + distance / static_cast<int64_t>(sizeof(vorn_op)) : field);
    }

    void temporary(char kind, uint32_t field) {
        smart_str_append(out, kind);
        // Finished fields number the frame's slots with the variables first: with 2 variables,
        // slot 2 is T0. The signed cast in the other case shows a number not yet known,
        // UINT32_MAX, as -1.
        number(finished ? static_cast<int64_t>(vorn_cv_index(field)) - code->cv_count : static_cast<int32_t>(field));
    }

    // Variables are stored as offsets from the start, as vorn_lookup_compiled_variable returns
    // them, so finished makes no difference here.
    void variable(uint32_t offset) { text("$"), text(vorn_view(code->cv_names[vorn_cv_index(offset)])); }

    void class_fetch(uint32_t n) {
        static constexpr const char* kinds[] = {"class", "self", "parent", "static"};
        if ((n & CLASS_FETCH_MASK) < std::size(kinds)) text(kinds[n & CLASS_FETCH_MASK]);
        else number("class ", n & CLASS_FETCH_MASK);
        if (n & ~CLASS_FETCH_MASK) text("|"), hex(n & ~CLASS_FETCH_MASK);
    }

    // role: the high half of the descriptor's byte for this operand.
    void operand(const vorn_op* op, uint8_t type, uint32_t field, uint32_t role) {
        // What gets past this switch is a bare number, and the role says how to read it.
        switch (type) {
        case OPERAND_CONST: return value(literal(op, field));
        case OPERAND_TMP: return temporary('T', field);
        case OPERAND_VAR: return temporary('V', field);
        case OPERAND_CV: return variable(field);
        }
        switch (role) {
        case 0x20:
            // Until the code is finished this field holds the number of a try element, so reading
            // it as a jump would name a wrong instruction.
            if (op->opcode == VORN_FAST_CALL && !finished) return number("try ", field);
            if (op->opcode == VORN_CATCH && op->extended_value & 1) return text("_");
            return jump(op, field);
        case 0x30: return number("try ", static_cast<int32_t>(field));
        case 0x50: return text("$this");
        case 0x60: return text("[]");
        case 0x70: return class_fetch(field);
        case 0x80: return text("__construct");
        case 0x90: return hex(field);
        case 0xa0: return field == UINT32_MAX ? text("_") : number("@", field);
        // A zero without a role counts as absent. A nonzero number is printed even without a role,
        // so that unexpected content stays visible.
        default: return role || field ? number(static_cast<int32_t>(field)) : text("_");
        }
    }

    void jump_table(const vorn_op* op) {
        const char* before = "[";
        // The targets in the table are encoded like other jumps, relative to op once finished,
        // hence jump() gets the switch instruction along with the entry's value.
        for (vorn_hash_bucket& b : vorn_each(literal(op, op->op2)->arr)) {
            text(before);
            before = ", ";
            if (b.key) text("\""), smart_str_append_escaped(out, b.key->bytes, b.key->len), text("\"");
            else number(static_cast<int64_t>(b.h));
            jump(op, static_cast<uint32_t>(b.val.num));
        }
        text("]");
    }

    void extended(const vorn_op* op, uint32_t descriptor) {
        uint32_t n = op->extended_value, what = descriptor >> 16 & 0xFF;
        switch (descriptor >> 24 & 0xF) {
        case 1: return n ? number(" : ", static_cast<int32_t>(n)) : void();
        // The lowest bit is a flag beside the cache offset: 17 prints as @16 last.
        case 2: number(" @", n & ~1u); return text(n & 1 ? " last" : "");
        case 3: text(" "); return jump(op, n);
        case 4:
            if (n) text(n == VORN_ASSIGN_DIM ? " element" : n == VORN_ASSIGN_OBJ ? " property" : " ?");
            return;
        case 9: text(" "); return hex(n);
        }
        if (what & 1) return text(n & 2 ? " global" : n & 4 ? " local" : n & 8 ? " global, keeps name" : " ?");
        if (what & 8) {
            // The count sits above two flag bits: 14 is 3 << 2 | 2 and prints as size 3 keyed.
            number(" size ", n >> 2);
            if (n & 2) text(" keyed");
            return text(n & 1 ? " by reference" : "");
        }
        if (what & 0x10) {
            if (n & ~1u) number(" +", n & ~1u);
            return text(n & 1 ? " by reference" : "");
        }
        if (what & 4) {
            // With both bits set, the flag shares the number with the cache offset and is cleared
            // first: 9 prints as empty @8. This must precede the test for bit 2 alone, or the
            // offset would be lost.
            if (what & 2 && n & 1) text(" empty"), n &= ~1u;
            return number(" @", n);
        }
        if (what & 2) return text(n & 1 ? " empty" : "");
        if (n && !vorn_tests_truth(op->opcode)) number(" : ", static_cast<int32_t>(n));
    }

    static bool keeps_cache_slot_in_result(uint8_t opcode) {
        switch (opcode) {
        case VORN_INIT_FCALL:
        case VORN_INIT_FCALL_BY_NAME:
        case VORN_INIT_NS_FCALL_BY_NAME:
        case VORN_INIT_METHOD_CALL:
        case VORN_INIT_STATIC_METHOD_CALL: return true;
        default: return false;
        }
    }

    static std::string_view name(uint8_t opcode) {
        switch (opcode) {
        case VORN_PSEUDO_GOTO: return "GOTO";
        case VORN_PSEUDO_BREAK: return "BREAK";
        case VORN_PSEUDO_CONTINUE: return "CONTINUE";
        }
        const char* name = vorn_get_opcode_name(opcode);
        // Drops the five characters of the VORN_ prefix; a shorter name would make substr throw.
        return name ? std::string_view(name).substr(5) : "?";
    }

    void instruction(const vorn_op* op) {
        bool receives = op->opcode == VORN_RECV || op->opcode == VORN_RECV_INIT || op->opcode == VORN_RECV_VARIADIC;
        if (op->result_type && !receives) operand(op, op->result_type, op->result, 0), text(" = ");
        text(name(op->opcode));
        uint32_t descriptor = vorn_get_opcode_flags(op->opcode), role1 = descriptor & 0xF0,
                 role2 = descriptor >> 8 & 0xF0;
        // Forces a nonzero role so that operand 1 is printed even when it is 0.
        if (op->opcode == VORN_INIT_FCALL) role1 = 0x10;
        // A second operand alone still prints the first as "_", which keeps the positions clear.
        bool has1 = op->op1_type || op->op1 || role1, has2 = op->op2_type || op->op2 || role2;
        if (has1 || has2) text(" "), operand(op, op->op1_type, op->op1, role1);
        if (op->opcode == VORN_SWITCH_LONG || op->opcode == VORN_SWITCH_STRING) text(", "), jump_table(op);
        else if (has2) text(", "), operand(op, op->op2_type, op->op2, role2);
        if (receives) text(" -> "), operand(op, op->result_type, op->result, 0);
        else if (keeps_cache_slot_in_result(op->opcode)) number(" @", op->result);
        else if (op->opcode == VORN_DECLARE_INHERITED_CLASS_DELAYED) number(" next ", static_cast<int32_t>(op->result));
        extended(op, descriptor);
    }

    void counted(int64_t count, const char* one, const char* many) {
        number(", ", count), text(count == 1 ? one : many);
    }

    void everything(bool lines) {
        if (code->scope) text(vorn_view(code->scope->name)), text("::");
        text(code->name ? vorn_view(code->name) : code->type == VORN_EVAL_CODE ? "{eval}" : "{file}");
        text(":"), number(" ", code->cv_count), text(code->cv_count == 1 ? " variable" : " variables");
        counted(code->temp_count, " temporary", " temporaries");
        if (code->cache_size) counted(code->cache_size, "", " bytes of cache");
        text("\n");
        uint32_t line = 0;
        for (uint32_t i = 0; i < code->op_count; ++i) {
            const vorn_op* op = code->opcodes + i;
            if (lines && line != op->lineno) smart_str_append_printf(out, "line %u\n", line = op->lineno);
            smart_str_append_printf(out, "%4u ", i);
            instruction(op);
            text("\n");
        }
        for (int32_t i = 0; i < code->live_range_count; ++i) {
            static constexpr const char* kinds[] = {"", " loop", " silence", " rope"};
            const vorn_live_range& r = code->live_ranges[i];
            // An unfinished range holds temporary * sizeof(vval) | kind, as vorn_live_range_close
            // packs it. Division drops the kind along with the scaling: 3 * sizeof(vval) + 1 gives
            // T3, and the masked 1 selects loop.
            text("live "), temporary('T', finished ? r.var & ~LIVE_MASK : r.var / sizeof(vval));
            smart_str_append_printf(out, " %u-%u%s\n", r.start, r.end, kinds[r.var & LIVE_MASK]);
        }
        for (int32_t i = 0; i < code->try_catch_count; ++i) {
            const vorn_try_catch_element& t = code->try_catch[i];
            smart_str_append_printf(out, "try %d: %u", i, t.try_op);
            // Zero means there is no such block.
            if (t.catch_op) number(", catch ", t.catch_op);
            if (t.finally_op) number(", finally ", t.finally_op), number("-", t.finally_end);
            text("\n");
        }
    }
};

} // namespace

// The caller owns the returned string and has to release it, as vorn_dump_op_array does.
vorn_string* vorn_describe_op_array(const vorn_op_array* op_array, bool lines) {
    smart_str text{};
    writer{&text, op_array, (op_array->fn_flags & VORN_FN_DONE_PASS_TWO) != 0}.everything(lines);
    return smart_str_extract(&text);
}

void vorn_dump_op_array(const vorn_op_array* op_array) {
    vorn_string* text = vorn_describe_op_array(op_array, true);
    std::fwrite(text->bytes, 1, text->len, stderr);
    vorn_string_release(text);
}
