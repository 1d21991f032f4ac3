// The statements of a file, namespaces and constants.
#include "vorn_gen_tree.h"

namespace {

vorn_file_context& file() { return compiler_globals.file_context; }

void check_nesting_of_namespaces(bool is_bracketed) {
    if (file().has_bracketed_namespaces ? !is_bracketed : is_bracketed && file().current_namespace)
        vorn_compile_error("Cannot mix bracketed namespace declarations with unbracketed namespace declarations");
    if (file().has_bracketed_namespaces && (file().current_namespace || file().in_namespace))
        vorn_compile_error("Namespace declarations cannot be nested");
}

bool has_code() {
    const vorn_op_array* code = vorn_active_code();
    for (uint32_t i = 0; i < code->op_count; ++i)
        if (code->opcodes[i].opcode != VORN_EXT_STMT && code->opcodes[i].opcode != VORN_TICKS) return true;
    return false;
}

} // namespace

void vorn_gen_namespace(vorn_ast* ast) {
    vorn_ast *name_ast = ast->child[0], *statements = ast->child[1];
    check_nesting_of_namespaces(statements != nullptr);
    bool is_first = !file().has_bracketed_namespaces && !file().current_namespace;
    if (is_first && has_code())
        vorn_compile_error("Namespace declaration statement has to be the very first statement or after any declare "
                           "call in the script");

    vorn_string_release_maybe(file().current_namespace);
    file().current_namespace = nullptr;
    if (name_ast) {
        vorn_string* name = vorn_ast_get_str(name_ast);
        if (vorn_class_name_fetch_kind(name))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as namespace name", name->bytes);
        file().current_namespace = vorn_string_copy(name);
    }
    vorn_reset_import_tables();
    file().in_namespace = true;
    if (!statements) return;
    file().has_bracketed_namespaces = true;
    vorn_gen_top_statement(statements);
    vorn_end_namespace();
}

void vorn_gen_const_declarations(vorn_ast* ast) {
    vorn_ast_list* list = vorn_ast_as_list(ast);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_string* written = vorn_ast_get_str(list->child[i]->child[0]);
        vval value{};
        vorn_constant_expression_to_value(&value, list->child[i]->child[1]);
        if (vorn_lookup_reserved_constant(written->bytes, written->len))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot redeclare constant '%s'", written->bytes);
        vorn_string* name = vorn_new_interned_string(vorn_prefix_with_namespace(written));
        if (file().imports_const) {
            auto* import = vorn_hash_find_ptr<vorn_string>(file().imports_const, written);
            if (import && !vorn_string_equals(import, name))
                vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare const %s because the name is already in use",
                                    name->bytes);
        }
        vnode name_operand = vorn_string_operand(name), value_operand = vorn_constant_operand(value);
        vorn_emit_instruction(nullptr, VORN_DECLARE_CONST, &name_operand, &value_operand);
        vorn_register_seen_symbol(name, SYMBOL_CONST);
    }
}

void vorn_gen_top_statement(vorn_ast* ast) {
    if (!ast) return;
    vorn_check_nesting();
    if (ast->kind == VORN_AST_STATEMENT_LIST) {
        vorn_ast_list* list = vorn_ast_as_list(ast);
        for (uint32_t i = 0; i < list->children; ++i) vorn_gen_top_statement(list->child[i]);
        return;
    }
    vorn_gen_statement(ast);
    if (ast->kind != VORN_AST_NAMESPACE && ast->kind != VORN_AST_HALT_COMPILER) vorn_check_namespace_code();
    if (ast->kind == VORN_AST_FUNCTION_DECLARATION || ast->kind == VORN_AST_CLASS_DECLARATION) {
        compiler_globals.vorn_lineno = vorn_ast_as_decl(ast)->end_lineno;
        vorn_do_early_binding();
    }
}
