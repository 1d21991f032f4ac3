// Questions that assignments and variables ask about syntax trees: what can be written, by reference, to itself.
#include "vorn_gen.h"

// False for a null name and for a name that is computed at run time, as in $$x, because the text
// is known here just for literals.
bool vorn_is_this_name(const vorn_ast* name) {
    const vval* value = name && name->kind == VORN_AST_VVAL ? vorn_ast_get_vval(const_cast<vorn_ast*>(name)) : nullptr;
    return value && value->is_string() && vorn_string_equals(value->str, "this");
}

// Goes by the outermost node, so f() = 1 is refused while f()->x = 1 passes: its outer node is a
// property, not a call.
void vorn_check_writable(const vorn_ast* ast) {
    if (ast->kind == VORN_AST_CALL)
        vorn_error_noreturn(E_COMPILE_ERROR, "Can't use function return value in write context");
    if (ast->kind == VORN_AST_METHOD_CALL || ast->kind == VORN_AST_STATIC_CALL)
        vorn_error_noreturn(E_COMPILE_ERROR, "Can't use method return value in write context");
}

// Calls that are read, and operands that come from no call, stay as they are. For a write, the
// separated value goes back into the same operand, so the caller continues with it unchanged.
void vorn_separate_call_for_write(vnode* operand, const vorn_ast* ast, int mode) {
    if (mode == FETCH_R || mode == FETCH_IS || !vorn_is_call(ast)) return;
    if (operand->op_type != OPERAND_VAR)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use result of built-in function in write context");
    vorn_op* op = vorn_emit_instruction(nullptr, VORN_SEPARATE, operand, nullptr);
    vorn_set_result(op, operand);
}

// False leaves the result untouched: the name is computed or an auto-global, and the caller has to
// fetch it in another way.
bool vorn_try_compile_compiled_variable(vnode* result, vorn_ast* name) {
    if (name->kind != VORN_AST_VVAL) return false;
    vval* value = vorn_ast_get_vval(name);
    vorn_string* text;
    if (value->is_string()) {
        vorn_intern_leaf(value);
        text = vorn_string_copy(value->str);
    } else {
        // A literal name needn't be a string: ${1} is looked up as "1". Both branches leave one
        // count of the text, which is released below.
        text = vorn_new_interned_string(vval_get_string_func(value));
    }
    bool is_local = !vorn_is_auto_global(text);
    if (is_local) {
        result->op_type = OPERAND_CV;
        result->num = vorn_lookup_compiled_variable(compiler_globals.active_op_array, text);
    }
    vorn_string_release(text);
    return is_local;
}

// Also changes the tree: an element that holds a nested pattern gets that pattern's answer as its
// attr. For [[&$a], [$b]] the two attrs become 1 and 0, and the result is true.
bool vorn_list_has_by_reference_element(vorn_ast* pattern) {
    vorn_ast_list* list = vorn_ast_as_list(pattern);
    bool found = false;
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* element = list->child[i];
        // A skipped position, as in [, $a], is a null child.
        if (!element) continue;
        if (element->child[0]->kind == VORN_AST_ARRAY)
            element->attr = vorn_list_has_by_reference_element(element->child[0]);
        // No early exit at the first hit, or later nested patterns would keep an unset attr.
        found |= element->attr != 0;
    }
    return found;
}

// The name of a plain variable, which is the caller's, or null.
static vorn_string* variable_name(const vorn_ast* ast) {
    if (ast->kind != VORN_AST_VARIABLE || ast->child[0]->kind != VORN_AST_VVAL) return nullptr;
    return vval_get_string(vorn_ast_get_vval(ast->child[0]));
}

// Is the target this variable, or something inside it?
static bool is_based_on(const vorn_ast* target, const vorn_string* name) {
    while (vorn_is_variable(target) && target->kind != VORN_AST_VARIABLE) target = target->child[0];
    // For $a->b[0] the walk above has stopped at $a. A root without a literal name gives false.
    vorn_string* other = variable_name(target);
    if (!other) return false;
    bool same = vorn_string_equals(other, name);
    vorn_string_release(other);
    return same;
}

// $a[0] = $a is true, but $a = $a[0] is false, since the value has to be the plain variable
// itself.
bool vorn_is_assign_to_self(vorn_ast* target, vorn_ast* value) {
    vorn_string* name = variable_name(value);
    if (!name) return false;
    bool same = is_based_on(target, name);
    vorn_string_release(name);
    return same;
}

static bool pattern_names(vorn_ast* pattern, const vorn_string* name) {
    vorn_ast_list* list = vorn_ast_as_list(pattern);
    for (uint32_t i = 0; i < list->children; ++i) {
        if (!list->child[i]) continue;
        vorn_ast* target = list->child[i]->child[0];
        // In [$a, [$b[1]]] = $b the second target is a pattern, so the search descends and finds
        // $b under $b[1]. Keys of elements aren't examined.
        if (target->kind == VORN_AST_ARRAY ? pattern_names(target, name) : is_based_on(target, name)) return true;
    }
    return false;
}

bool vorn_list_assigns_to(vorn_ast* pattern, vorn_ast* value) {
    vorn_string* name = variable_name(value);
    if (!name) return false;
    bool found = pattern_names(pattern, name);
    vorn_string_release(name);
    return found;
}
