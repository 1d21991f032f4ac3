// What the files that turn the syntax tree into instructions (vorn_gen_*.cpp) share among themselves.
#pragma once

#include "vorn_gen.h"

inline vorn_op_array* vorn_active_code() { return compiler_globals.active_op_array; }

[[noreturn]] inline void vorn_compile_error(const char* message) {
    vorn_error_noreturn(E_COMPILE_ERROR, "%s", message);
}

inline bool vorn_is_constant(const vnode& node) { return node.op_type == OPERAND_CONST; }

// A finished operand where a tree is expected. It lies in the caller's frame, as long as the tree is compiled.
class vorn_operand_leaf {
    vorn_ast_vnode leaf;

public:
    explicit vorn_operand_leaf(const vnode* operand)
        : leaf{VORN_AST_VNODE, 0, compiler_globals.vorn_lineno, *operand} {}
    operator vorn_ast*() { return reinterpret_cast<vorn_ast*>(&leaf); }
};

// Class, function and method names become two literals, the second in lower case. Any other operand stays what it is.
inline void vorn_set_name_operand(uint32_t* field, uint8_t* type, vnode* name) {
    if (!vorn_is_constant(*name)) return vorn_set_operand(field, type, name);
    *type = OPERAND_CONST;
    *field = vorn_literal_add_name_pair(vorn_active_code(), name->constant.str);
    vval_release_nogc(&name->constant);
}

// `$a . $b . …` or `$a['b']['c']…` lean to the left, and a generated file may make them as long as it likes. Recursion
// follows them only so far: a longer chain is compiled from the inside, and every link finds the one before it as a
// finished operand.
//
// inner(tree): the slot of the operand that is compiled before anything else, or null where the chain ends.
// link(result, tree): compiles one tree, and with it what is inside.
template <class Inner, class Link> void vorn_gen_chain(vnode* result, vorn_ast* ast, Inner inner, Link link) {
    constexpr uint32_t short_enough = 32;
    uint32_t length = 0;
    for (vorn_ast** slot = inner(ast); slot; slot = inner(*slot)) ++length;
    if (VORN_LIKELY(length <= short_enough)) return link(result, ast);

    auto slots = emalloc_array<vorn_ast**>(length);
    slots[0] = inner(ast);
    for (uint32_t i = 1; i < length; ++i) slots[i] = inner(*slots[i - 1]);
    vorn_ast* compiled = *slots[length - 1];
    vnode operand = vorn_no_operand();
    vorn_operand_leaf leaf(&operand);
    for (uint32_t i = length - 1; i > 0; --i) {
        vorn_ast* tree = *slots[i - 1];
        link(&operand, tree);
        *slots[i] = compiled; // the tree is whole again: who releases it finds everything
        compiled = tree;
        leaf = vorn_operand_leaf(&operand);
        *slots[i - 1] = leaf;
    }
    link(result, ast);
    *slots[0] = compiled;
    _efree(slots);
}

inline bool vorn_is_this(const vorn_ast* ast) {
    return ast->kind == VORN_AST_VARIABLE && vorn_is_this_name(ast->child[0]);
}
// Fetches a variable by its name, an element or a property at once, also where a compiled variable would do. Gives the
// fetching instruction; the result may be null.
vorn_op* vorn_gen_fetch(vnode* result, vorn_ast* ast, int mode);

void vorn_gen_call(vnode* result, vorn_ast* ast, int mode);
void vorn_gen_method_call(vnode* result, vorn_ast* ast);
void vorn_gen_static_call(vnode* result, vorn_ast* ast);
void vorn_gen_new(vnode* result, vorn_ast* ast);
uint32_t vorn_argument_offset(uint32_t n); // of the n-th argument in the callee's frame

void vorn_gen_array(vnode* result, vorn_ast* ast);
void vorn_gen_interpolated_string(vnode* result, vorn_ast* ast);
bool vorn_make_integer_key(vval* key); // "12" becomes 12

void vorn_assign_operand(vorn_ast* target, const vnode* value); // nobody wants the result
void vorn_assign_ref_operand(vorn_ast* target, const vnode* value);

void vorn_gen_while(vorn_ast* ast);
void vorn_gen_do_while(vorn_ast* ast);
void vorn_gen_for(vorn_ast* ast);
// Between them break and continue know the construct. A temporary that it keeps is freed by the opcode when control
// leaves early.
void vorn_begin_loop(uint8_t free_opcode, const vnode* variable, bool is_switch);
void vorn_end_loop(uint32_t continue_target, const vnode* variable);
void vorn_bind_static_variable(vorn_string* name, vval* value, uint32_t by_reference); // the value moves in
