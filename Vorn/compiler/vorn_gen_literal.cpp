// Array literals and strings with variables in them.
#include "vorn_gen_tree.h"

bool vorn_make_integer_key(vval* key) {
    uint64_t index;
    if (!key->is_string() || !vorn_handle_numeric_str(key->str->bytes, key->str->len, &index)) return false;
    vorn_string_release(key->str);
    key->set_long(static_cast<int64_t>(index));
    return true;
}

// An array that is surely not constant.
static void gen_elements(vnode* result, vorn_ast* ast) {
    enum : uint32_t { by_reference = 1, not_packed = 2, size_shift = 2 };
    vorn_check_nesting();
    vorn_ast_list* list = vorn_ast_as_list(ast);
    uint32_t init = 0;
    bool has_string_key = false;
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast *pair = list->child[i], *value = pair->child[0];
        vnode element, key = vorn_no_operand();
        if (pair->child[1]) {
            vorn_gen_expr(&key, pair->child[1]);
            if (vorn_is_constant(key) && !vorn_make_integer_key(&key.constant))
                has_string_key |= key.constant.is_string();
        }
        if (pair->attr) {
            vorn_check_writable(value);
            vorn_gen_var(&element, value, FETCH_W);
        } else if (value->kind == VORN_AST_ARRAY) { // or it would have been folded along with the outer one
            compiler_globals.vorn_lineno = value->lineno;
            gen_elements(&element, value);
        } else {
            vorn_gen_expr(&element, value);
        }
        vorn_op* op;
        if (i == 0) {
            init = vorn_next_number();
            op = vorn_emit_instruction_tmp(result, VORN_INIT_ARRAY, &element, &key);
            op->extended_value = list->children << size_shift;
        } else {
            op = vorn_emit_instruction(nullptr, VORN_ADD_ARRAY_ELEMENT, &element, &key);
            vorn_set_result(op, result);
        }
        if (pair->attr) op->extended_value |= by_reference;
    }
    if (has_string_key) vorn_active_code()->opcodes[init].extended_value |= not_packed;
}

void vorn_gen_array(vnode* result, vorn_ast* ast) {
    vval value{};
    if (vorn_try_eval_array(&value, ast)) *result = vorn_constant_operand(value);
    else gen_elements(result, ast);
}

namespace {

// A string of three parts or more is put together in a rope: an array of string pointers in consecutive temporaries.
struct rope {
    vnode variable = vorn_no_operand(); // a placeholder until finish() knows how many temporaries there are
    uint32_t start = 0;                 // number of the first instruction
    uint32_t parts = 0;

    void add(vnode* part) {
        if (parts == 0) start = vorn_next_number();
        vorn_emit_rope_part(&variable, parts++, part);
    }

    void finish(vnode* result) {
        vorn_op* first = vorn_active_code()->opcodes + start;
        vorn_op* last = vorn_active_code()->opcodes + vorn_next_number() - 1;
        if (parts == 1) {
            last->opcode = VORN_CAST;
            last->extended_value = VVAL_STRING;
            last->op1_type = last->op2_type;
            last->op1 = last->op2;
            last->op2_type = OPERAND_UNUSED;
            last->op2 = 0;
        } else if (parts == 2) {
            last->opcode = VORN_FAST_CONCAT;
            last->extended_value = 0;
            last->op1_type = first->op2_type;
            last->op1 = first->op2;
            uint32_t line = first->lineno;
            *first = {};
            first->lineno = line;
            vorn_live_range_check(last); // the first part waits while the second is computed
        } else {
            last->opcode = VORN_ROPE_END;
            vorn_make_result(last, result, OPERAND_TMP);
            place(first, last);
            return;
        }
        vorn_make_result(last, result, OPERAND_TMP);
    }

private:
    void place(vorn_op* first, vorn_op* last) {
        constexpr uint32_t parts_in_temporary = sizeof(vval) / sizeof(vorn_string*);
        uint32_t number = vorn_new_temporary();
        for (uint32_t room = parts_in_temporary; room < parts; room += parts_in_temporary) vorn_new_temporary();
        uint32_t range = vorn_live_range_open(vorn_active_code(), start);
        vorn_live_range_close(vorn_active_code(), range, vorn_next_number() - 1, LIVE_ROPE, number);
        first->extended_value = parts;
        last->op1 = number;
        for (vorn_op* op = first; op < last; ++op) { // strings inside the parts have their places by now
            if ((op->opcode != VORN_ROPE_INIT && op->opcode != VORN_ROPE_ADD) || op->result != variable.num) continue;
            op->result = number;
            if (op->opcode == VORN_ROPE_ADD) op->op1 = number;
        }
    }
};

} // namespace

void vorn_gen_interpolated_string(vnode* result, vorn_ast* ast) {
    vorn_ast_list* list = vorn_ast_as_list(ast);
    rope text;
    vnode constant = vorn_no_operand(); // text that waits for more of its kind
    auto add_constant = [&] {
        if (vorn_is_constant(constant)) text.add(&constant);
        constant = vorn_no_operand();
    };
    for (uint32_t i = 0; i < list->children; ++i) {
        vnode part;
        vorn_gen_expr(&part, list->child[i]);
        if (!vorn_is_constant(part)) {
            add_constant();
            text.add(&part);
            continue;
        }
        convert_to_string(&part.constant);
        if (!vorn_is_constant(constant) && part.constant.str->len) {
            constant = part;
            continue;
        }
        if (vorn_is_constant(constant)) concat_function(&constant.constant, &constant.constant, &part.constant);
        vorn_string_release(part.constant.str);
    }
    if (text.parts == 0) {
        *result = vorn_is_constant(constant) ? constant : vorn_string_operand(vorn_empty_string);
        return;
    }
    add_constant();
    text.finish(result);
}
