// Calls whose target the compiler knows, or whose work an instruction does.
#include "vorn_gen.h"

namespace {

vorn_op_array* active() { return compiler_globals.active_op_array; }

} // namespace

uint8_t vorn_get_call_op(const vorn_op* init_op, vorn_function* function) {
    bool own_executor = vorn_execute_ex == execute_ex;
    if (!function) {
        bool by_name = init_op->opcode == VORN_INIT_FCALL_BY_NAME || init_op->opcode == VORN_INIT_NS_FCALL_BY_NAME;
        return own_executor && !vorn_execute_internal && by_name ? VORN_DO_FCALL_BY_NAME : VORN_DO_FCALL;
    }
    if (function->is_user_code())
        return own_executor && !function->has(VORN_FN_ABSTRACT) ? VORN_DO_UCALL : VORN_DO_FCALL;
    if (init_op->opcode != VORN_INIT_FCALL || vorn_execute_internal) return VORN_DO_FCALL;
    bool plain =
        !function->has(VORN_FN_ABSTRACT | VORN_FN_DEPRECATED | VORN_FN_HAS_TYPE_HINTS | VORN_FN_RETURN_REFERENCE);
    return plain ? VORN_DO_ICALL : VORN_DO_FCALL_BY_NAME;
}

bool vorn_bind_call_at_compile_time(vorn_ast* name, uint32_t arg_count) {
    if (name->kind != VORN_AST_VVAL || !vorn_ast_get_vval(name)->is_string()) return false;
    vorn_string* lower_name = vorn_string_tolower(vorn_ast_get_str(name));
    auto* function = vorn_hash_find_ptr<vorn_function>(compiler_globals.function_table, lower_name);
    uint32_t refused = 0;
    if (function && function->type == VORN_INTERNAL_FUNCTION) refused = VORN_COMPILE_IGNORE_INTERNAL_FUNCTIONS;
    if (function && function->type == VORN_USER_FUNCTION) refused = VORN_COMPILE_IGNORE_USER_FUNCTIONS;
    if (!function || compiler_globals.compiler_options & refused) {
        vorn_string_release(lower_name);
        return false;
    }
    vnode callee = vorn_string_operand(lower_name);
    vorn_op* op = vorn_emit_instruction(nullptr, VORN_INIT_FCALL, nullptr, &callee);
    op->extended_value = arg_count;
    op->op1 = vm_frame_size(arg_count, function);
    op->result = vorn_new_cache_slot();
    return true;
}

bool vorn_gen_inline_defined(vnode* result, vorn_ast_list* arguments) {
    if (arguments->children != 1 || arguments->child[0]->kind != VORN_AST_VVAL) return false;
    vorn_string* name = vval_get_string(vorn_ast_get_vval(arguments->child[0]));
    if (vorn_view(name).find_first_of("\\:") != std::string_view::npos) {
        vorn_string_release(name);
        return false;
    }
    vval value;
    if (vorn_try_eval_constant(&value, name, false)) {
        vorn_string_release(name);
        vval_release_nogc(&value);
        value.set_true();
        *result = vorn_constant_operand(value);
        return true;
    }
    vorn_string* lower_name = vorn_string_tolower(name);
    vnode operand = vorn_string_operand(name);
    vorn_emit_instruction_tmp(result, VORN_DEFINED, &operand, nullptr)->extended_value = vorn_new_cache_slot();
    vorn_literal_add_string(active(), lower_name);
    return true;
}

bool vorn_gen_inline_func_num_args(vnode* result, vorn_ast_list* arguments) {
    if (!active()->name || arguments->children) return false;
    vorn_emit_instruction_tmp(result, VORN_FUNC_NUM_ARGS, nullptr, nullptr);
    return true;
}

bool vorn_gen_inline_func_get_args(vnode* result, vorn_ast_list* arguments) {
    if (!active()->name || arguments->children) return false;
    vorn_emit_instruction_tmp(result, VORN_FUNC_GET_ARGS, nullptr, nullptr);
    return true;
}

// array_slice(func_get_args(), 2)
bool vorn_gen_inline_array_slice(vnode* result, vorn_ast_list* arguments) {
    if (!active()->name || arguments->children != 2) return false;
    vorn_ast *call = arguments->child[0], *offset = arguments->child[1];
    if (call->kind != VORN_AST_CALL || call->child[0]->kind != VORN_AST_VVAL ||
        !vorn_ast_get_vval(call->child[0])->is_string() || vorn_ast_as_list(call->child[1])->children ||
        offset->kind != VORN_AST_VVAL || !vorn_ast_get_vval(offset)->is_long() || vorn_ast_get_vval(offset)->num < 0)
        return false;
    bool fully_qualified;
    vorn_string* name =
        vorn_qualify_function_name(vorn_ast_get_str(call->child[0]), call->child[0]->attr, &fully_qualified);
    bool takes_all = vorn_string_equals_ci(name, "func_get_args");
    vorn_string_release(name);
    if (!takes_all) return false;
    vnode first = vorn_long_operand(vorn_ast_get_vval(offset)->num);
    vorn_emit_instruction_tmp(result, VORN_FUNC_GET_ARGS, &first, nullptr);
    return true;
}
