// Calls of well-known native functions, compiled into instructions of their own or into their result.
//
// Each function here exists twice, since a script can also call it by a name in a variable, or pass it on. Whoever
// changes one changes the other, too; tests/compiler/inlined_functions.kiv calls both with the same values.
#include "Vorn/runtime/vorn_api.h"
#include "vorn_gen_tree.h"

namespace {

constexpr uint32_t bit(uint8_t tag) { return 1u << tag; }

// One argument, one instruction.
struct simple_builtin {
    std::string_view name;
    uint8_t opcode;
    uint32_t extended_value;
};
constexpr simple_builtin simple_builtins[] = {
    {"is_null", VORN_TYPE_CHECK, bit(VVAL_NULL)},
    {"is_bool", VORN_TYPE_CHECK, bit(VVAL_FALSE) | bit(VVAL_TRUE)},
    {"is_long", VORN_TYPE_CHECK, bit(VVAL_LONG)},
    {"is_int", VORN_TYPE_CHECK, bit(VVAL_LONG)},
    {"is_integer", VORN_TYPE_CHECK, bit(VVAL_LONG)},
    {"is_float", VORN_TYPE_CHECK, bit(VVAL_DOUBLE)},
    {"is_double", VORN_TYPE_CHECK, bit(VVAL_DOUBLE)},
    {"is_real", VORN_TYPE_CHECK, bit(VVAL_DOUBLE)},
    {"is_string", VORN_TYPE_CHECK, bit(VVAL_STRING)},
    {"is_array", VORN_TYPE_CHECK, bit(VVAL_ARRAY)},
    {"is_object", VORN_TYPE_CHECK, bit(VVAL_OBJECT)},
    {"is_resource", VORN_TYPE_CHECK, bit(VVAL_RESOURCE)},
    {"boolval", VORN_CAST, VVAL_BOOL},
    {"intval", VORN_CAST, VVAL_LONG},
    {"floatval", VORN_CAST, VVAL_DOUBLE},
    {"doubleval", VORN_CAST, VVAL_DOUBLE},
    {"strval", VORN_CAST, VVAL_STRING},
    {"count", VORN_COUNT, 0},
    {"gettype", VORN_GET_TYPE, 0},
};

bool has_unpack(const vorn_ast_list* arguments) {
    for (uint32_t i = 0; i < arguments->children; ++i)
        if (arguments->child[i]->kind == VORN_AST_UNPACK) return true;
    return false;
}

// A literal of the type, or null.
vval* literal(vorn_ast* ast, vorn_tag tag) {
    vval* value = ast->kind == VORN_AST_VVAL ? vorn_ast_get_vval(ast) : nullptr;
    return value && value->tag == tag ? value : nullptr;
}

void gen_strlen(vnode* result, vorn_ast* argument) {
    vnode text;
    vorn_gen_expr(&text, argument);
    if (vorn_is_constant(text) && text.constant.is_string()) {
        *result = vorn_long_operand(static_cast<int64_t>(text.constant.str->len));
        vorn_string_release(text.constant.str);
    } else {
        vorn_emit_instruction_tmp(result, VORN_STRLEN, &text, nullptr);
    }
}

bool gen_chr(vnode* result, vorn_ast* argument) {
    const vval* code = literal(argument, VVAL_LONG);
    if (code) *result = vorn_string_operand(vorn_one_char_string[code->num & 0xFF]);
    return code;
}

bool gen_ord(vnode* result, vorn_ast* argument) {
    const vval* text = literal(argument, VVAL_STRING);
    if (text) *result = vorn_long_operand(static_cast<unsigned char>(text->str->bytes[0]));
    return text;
}

void init_user_call(vorn_ast* callable, uint32_t arg_count, vorn_string* caller) {
    if (vorn_bind_call_at_compile_time(callable, arg_count)) return;
    vnode name = vorn_string_operand(vorn_string_copy(caller)), callee; // the name is for its messages
    vorn_gen_expr(&callee, callable);
    vorn_emit_instruction(nullptr, VORN_INIT_USER_CALL, &name, &callee)->extended_value = arg_count;
}

void gen_call_user_func(vnode* result, vorn_string* name, vorn_ast_list* arguments) {
    init_user_call(arguments->child[0], arguments->children - 1, name);
    for (uint32_t i = 1; i < arguments->children; ++i) {
        vnode argument;
        vorn_gen_expr(&argument, arguments->child[i]);
        vorn_op* op = vorn_emit_instruction(nullptr, VORN_SEND_USER, &argument, nullptr);
        op->op2 = i;
        op->result = vorn_argument_offset(i);
    }
    vorn_emit_instruction(result, VORN_DO_FCALL, nullptr, nullptr);
}

// The arguments of array_slice($array, 1, $length), whose part is sent without being made; else null.
vorn_ast_list* slice_arguments(vorn_ast* ast) {
    if (ast->kind != VORN_AST_CALL || !literal(ast->child[0], VVAL_STRING)) return nullptr;
    vorn_ast_list* arguments = vorn_ast_as_list(ast->child[1]);
    if (arguments->children != 3 || has_unpack(arguments)) return nullptr;
    const vval* offset = literal(arguments->child[1], VVAL_LONG);
    if (!offset || offset->num < 0 || offset->num > INT32_MAX) return nullptr;
    bool fully_qualified;
    vorn_string* name =
        vorn_qualify_function_name(vorn_ast_get_str(ast->child[0]), ast->child[0]->attr, &fully_qualified);
    bool is_slice = vorn_string_equals_ci(name, "array_slice");
    vorn_string_release(name);
    return is_slice ? arguments : nullptr;
}

void gen_call_user_func_array(vnode* result, vorn_string* name, vorn_ast_list* arguments) {
    init_user_call(arguments->child[0], 0, name);
    vnode array, length = vorn_no_operand();
    uint32_t offset = 0;
    if (vorn_ast_list* slice = slice_arguments(arguments->child[1])) {
        vorn_gen_expr(&array, slice->child[0]);
        vorn_gen_expr(&length, slice->child[2]);
        offset = static_cast<uint32_t>(vorn_ast_get_vval(slice->child[1])->num);
    } else {
        vorn_gen_expr(&array, arguments->child[1]);
    }
    vorn_emit_instruction(nullptr, VORN_SEND_ARRAY, &array, &length)->extended_value = offset;
    vorn_emit_instruction(result, VORN_DO_FCALL, nullptr, nullptr);
}

// The third argument: a literal, or a constant whose value is known.
bool read_strictness(vorn_ast* ast, bool* strict) {
    if (ast->kind == VORN_AST_VVAL) {
        *strict = vval_is_true(vorn_ast_get_vval(ast));
        return true;
    }
    if (ast->kind != VORN_AST_CONSTANT) return false;
    bool fully_qualified;
    vorn_string* name =
        vorn_qualify_constant_name(vorn_ast_get_str(ast->child[0]), ast->child[0]->attr, &fully_qualified);
    vval value;
    bool known = vorn_try_eval_constant(&value, name, fully_qualified);
    vorn_string_release(name);
    if (!known) return false;
    *strict = vval_is_true(&value);
    vval_release_nogc(&value);
    return true;
}

// The haystack's values as the keys of a table; null where looking up a key would not compare as in_array does.
vorn_array* lookup_table(const vorn_array* haystack, bool strict) {
    vorn_array* table = vorn_new_array(haystack->count);
    vval found;
    found.set_true();
    for (vorn_hash_bucket& b : vorn_each(haystack)) {
        int64_t integer;
        double number;
        bool is_text =
            b.val.is_string() && (strict || !is_numeric_string(b.val.str->bytes, b.val.str->len, &integer, &number));
        if (is_text) {
            vorn_hash_add(table, b.val.str, &found);
        } else if (strict && b.val.is_long()) {
            vorn_hash_index_add(table, b.val.num, &found);
        } else {
            vorn_array_destroy(table);
            return nullptr;
        }
    }
    return table;
}

bool gen_in_array(vnode* result, vorn_ast_list* arguments) {
    bool strict = false;
    if (arguments->children != 2 && arguments->children != 3) return false;
    if (has_unpack(arguments) || arguments->child[1]->kind != VORN_AST_ARRAY) return false;
    if (arguments->children == 3 && !read_strictness(arguments->child[2], &strict)) return false;
    vnode haystack = vorn_no_operand(), needle;
    vval array{};
    if (!vorn_try_eval_array(&array, arguments->child[1])) return false;
    if (array.arr->count) {
        vorn_array* table = lookup_table(array.arr, strict);
        vval_release_nogc(&array);
        if (!table) return false;
        array.set_new_array(table);
    }
    haystack = vorn_constant_operand(array);
    vorn_gen_expr(&needle, arguments->child[0]);
    vorn_emit_instruction_tmp(result, VORN_IN_ARRAY, &needle, &haystack)->extended_value = strict;
    return true;
}

} // namespace

bool vorn_gen_inline_builtin(vnode* result, vorn_string* lower_name, vorn_ast_list* arguments, vorn_function* function,
                             int mode) {
    if (function->type != VORN_INTERNAL_FUNCTION || function->internal.handler == vif_display_disabled_function ||
        compiler_globals.compiler_options & VORN_COMPILE_NO_INLINE_BUILTINS)
        return false;

    std::string_view name = vorn_view(lower_name);
    uint32_t count = arguments->children;
    bool unpacks = has_unpack(arguments);
    if (count == 1 && !unpacks) {
        vorn_ast* argument = arguments->child[0];
        for (const simple_builtin& builtin : simple_builtins) {
            if (name != builtin.name) continue;
            vnode value;
            vorn_gen_expr(&value, argument);
            vorn_emit_instruction_tmp(result, builtin.opcode, &value, nullptr)->extended_value = builtin.extended_value;
            return true;
        }
        if (name == "strlen" && !(compiler_globals.compiler_options & VORN_COMPILE_NO_INLINE_STRLEN)) {
            gen_strlen(result, argument);
            return true;
        }
        if (name == "chr") return mode == FETCH_R && gen_chr(result, argument);
        if (name == "ord") return mode == FETCH_R && gen_ord(result, argument);
    }
    if (name == "defined") return vorn_gen_inline_defined(result, arguments);
    if (name == "in_array") return gen_in_array(result, arguments);
    if (name == "func_num_args") return vorn_gen_inline_func_num_args(result, arguments);
    if (name == "func_get_args") return vorn_gen_inline_func_get_args(result, arguments);
    if (name == "array_slice") return vorn_gen_inline_array_slice(result, arguments);
    if (unpacks) return false;
    if (name == "call_user_func" && count >= 1) {
        gen_call_user_func(result, lower_name, arguments);
        return true;
    }
    if (name == "call_user_func_array" && count == 2) {
        gen_call_user_func_array(result, lower_name, arguments);
        return true;
    }
    if (name == "get_class" && count <= 1) {
        vnode object = vorn_no_operand();
        if (count) vorn_gen_expr(&object, arguments->child[0]);
        vorn_emit_instruction_tmp(result, VORN_GET_CLASS, &object, nullptr);
        return true;
    }
    if (name == "get_called_class" && count == 0) {
        vorn_emit_instruction_tmp(result, VORN_GET_CALLED_CLASS, nullptr, nullptr);
        return true;
    }
    return false;
}
