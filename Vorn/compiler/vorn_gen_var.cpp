// Variables, elements and properties in every fetch mode, and references to classes.
//
// In `$a[f()] = g()` the fetches of the target must run after g(), right before the store. So a target's fetches are
// delayed: they wait on a stack until whoever assigns flushes them.
#include "vorn_gen_tree.h"

namespace {

using make_instruction = vorn_op* (*)(vnode*, uint8_t, const vnode*, const vnode*);
make_instruction maker(bool delayed) { return delayed ? vorn_delay_instruction : vorn_emit_instruction; }

vorn_op* fetch_by_name(vnode* result, vorn_ast* ast, int mode, bool delayed) {
    constexpr uint32_t in_globals = 2, in_locals = 4;
    vnode name;
    vorn_gen_expr(&name, ast->child[0]);
    uint32_t table = in_locals;
    if (vorn_is_constant(name)) {
        convert_to_string(&name.constant);
        if (vorn_is_auto_global(name.constant.str)) table = in_globals;
    }
    vorn_op* op = maker(delayed)(result, VORN_FETCH_R, &name, nullptr);
    op->extended_value = table;
    vorn_adjust_fetch_opcode(op, result, mode);
    return op;
}

vorn_op* simple_variable(vnode* result, vorn_ast* ast, int mode, bool delayed) {
    if (vorn_is_this(ast)) {
        // VORN_FETCH_THIS goes into the code at once, even for a delayed target. The null tells
        // the caller that there is no fetch left to change.
        bool reads = mode == FETCH_R || mode == FETCH_IS;
        (reads ? vorn_emit_instruction_tmp : vorn_emit_instruction)(result, VORN_FETCH_THIS, nullptr, nullptr);
        return nullptr;
    }
    // A compiled variable needs no fetch: the result names the variable directly. What cannot be
    // one, such as `$$a`, is fetched by its name.
    if (vorn_try_compile_compiled_variable(result, ast->child[0])) return nullptr;
    return fetch_by_name(result, ast, mode, delayed);
}

// An index "12" is the integer 12; objects that act as arrays get the string as it was written, which follows it.
void keep_integer_index(vorn_op* op) {
    vval* literal = vorn_active_code()->literals + op->op2;
    uint64_t index;
    if (!literal->is_string() || !vorn_handle_numeric_str(literal->str->bytes, literal->str->len, &index)) return;
    // The string must be picked up before set_long overwrites the value, and it goes on to the
    // next literal instead of being released. Adding a literal may move the array, so that comes
    // last. If "12" is literal 5, then 5 becomes the integer and 6 the string.
    vorn_string* written = literal->str;
    literal->set_long(static_cast<int64_t>(index));
    literal->aux = 1;
    vorn_literal_add_string(vorn_active_code(), written);
}

vorn_op* element(vnode* result, vorn_ast* ast, int mode) {
    vnode container, index = vorn_no_operand();
    // The container's fetches only queue up, while the code for the index goes out now. In
    // `$a[f()][g()]` f() runs first, then g(), and both element fetches come after them.
    vorn_gen_var_delayed(&container, ast->child[0], mode);
    vorn_separate_call_for_write(&container, ast->child[0], mode);
    // A missing index means appending, which makes no sense for reading or unsetting.
    if (ast->child[1]) vorn_gen_expr(&index, ast->child[1]);
    else if (mode == FETCH_R || mode == FETCH_IS) vorn_compile_error("Cannot use [] for reading");
    else if (mode == FETCH_UNSET) vorn_compile_error("Cannot use [] for unsetting");
    vorn_op* op = vorn_delay_instruction(result, VORN_FETCH_DIM_R, &container, &index);
    vorn_adjust_fetch_opcode(op, result, mode);
    // Has to come right after the instruction that added the literal, since the string must become
    // its neighbour.
    if (vorn_is_constant(index)) keep_integer_index(op);
    return op;
}

vorn_op* property(vnode* result, vorn_ast* ast, int mode) {
    vnode object = vorn_no_operand(), name; // none: $this
    if (!vorn_is_this(ast->child[0])) {
        vorn_gen_var_delayed(&object, ast->child[0], mode);
        vorn_separate_call_for_write(&object, ast->child[0], mode);
    }
    vorn_gen_expr(&name, ast->child[1]);
    if (vorn_is_constant(name)) convert_to_string(&name.constant);
    vorn_op* op = vorn_delay_instruction(result, VORN_FETCH_OBJ_R, &object, &name);
    // Only a constant name gets a cache slot: a computed one may differ each time.
    if (vorn_is_constant(name)) op->extended_value = vorn_new_cache_slot(16);
    vorn_adjust_fetch_opcode(op, result, mode);
    return op;
}

vorn_op* static_property(vnode* result, vorn_ast* ast, int mode, bool delayed) {
    vnode class_operand, name;
    // Only the property fetch itself can be delayed. Instructions that work out the class and the
    // name go out now, the class first.
    vorn_gen_class_ref(&class_operand, ast->child[0], CLASS_FETCH_EXCEPTION);
    vorn_gen_expr(&name, ast->child[1]);
    if (vorn_is_constant(name)) convert_to_string(&name.constant);
    vorn_op* op = maker(delayed)(result, VORN_FETCH_STATIC_PROP_R, &name, nullptr);
    if (vorn_is_constant(name)) op->extended_value = vorn_new_cache_slot(16);
    else if (vorn_is_constant(class_operand)) op->extended_value = vorn_new_cache_slot();
    vorn_set_name_operand(&op->op2, &op->op2_type, &class_operand);
    vorn_adjust_fetch_opcode(op, result, mode);
    return op;
}

bool has_container(const vorn_ast* ast) { return ast->kind == VORN_AST_DIM || ast->kind == VORN_AST_OBJ_PROP; }

vorn_op* element_or_property(vnode* result, vorn_ast* ast, int mode) {
    vorn_op* op = nullptr;
    // A short chain recurses through vorn_gen_var_delayed, a long one is linked from the inside
    // outwards. Either way the outermost tree is finished last, and op is its instruction.
    vorn_gen_chain(
        result, ast, [](vorn_ast* tree) { return has_container(tree) ? &tree->child[0] : nullptr; },
        [&](vnode* link_result, vorn_ast* tree) {
            op = (tree->kind == VORN_AST_DIM ? element : property)(link_result, tree, mode);
        });
    return op;
}

} // namespace

vorn_op* vorn_gen_var_delayed(vnode* result, vorn_ast* ast, int mode) {
    if (has_container(ast)) return element_or_property(result, ast, mode);
    if (ast->kind == VORN_AST_VARIABLE) return simple_variable(result, ast, mode, true);
    if (ast->kind == VORN_AST_STATIC_PROP) return static_property(result, ast, mode, true);
    // Calls and other expressions do not wait. They are compiled now, and null says that no
    // instruction was delayed here.
    vorn_gen_var(result, ast, mode);
    return nullptr;
}

vorn_op* vorn_gen_fetch(vnode* result, vorn_ast* ast, int mode) {
    if (ast->kind == VORN_AST_VARIABLE) return fetch_by_name(result, ast, mode, false);
    if (ast->kind == VORN_AST_STATIC_PROP) return static_property(result, ast, mode, false);
    // The mark limits the flush to what this fetch queues. If the fetch is part of an index in
    // some outer target, that target's own instructions may still be waiting below the mark.
    uint32_t mark = vorn_delayed_mark();
    element_or_property(result, ast, mode);
    return vorn_flush_delayed_instructions(mark);
}

void vorn_gen_var(vnode* result, vorn_ast* ast, int mode) {
    compiler_globals.vorn_lineno = vorn_ast_get_lineno(ast);
    switch (ast->kind) {
    case VORN_AST_VARIABLE: simple_variable(result, ast, mode, false); return;
    case VORN_AST_DIM:
    case VORN_AST_OBJ_PROP:
    case VORN_AST_STATIC_PROP: vorn_gen_fetch(result, ast, mode); return;
    case VORN_AST_CALL: return vorn_gen_call(result, ast, mode);
    case VORN_AST_METHOD_CALL: return vorn_gen_method_call(result, ast);
    case VORN_AST_STATIC_CALL: return vorn_gen_static_call(result, ast);
    // A finished operand, which vorn_gen_chain puts in place of the part it has already compiled.
    case VORN_AST_VNODE: *result = reinterpret_cast<vorn_ast_vnode*>(ast)->node; return;
    default:
        // The value of something like `$a + 1` has no place to write to, so it can only be read.
        if (mode == FETCH_W || mode == FETCH_RW || mode == FETCH_UNSET)
            vorn_compile_error("Cannot use temporary expression in write context");
        return vorn_gen_expr(result, ast);
    }
}

static void class_by_kind(vnode* result, int kind, uint32_t flags) {
    vorn_check_class_fetch_in_scope(kind);
    *result = vorn_no_operand();
    // The operand type stays empty and num carries the kind with its flags. That is how a user of
    // the result tells it from a class name, which is a constant.
    result->num = kind | flags;
}

static void class_by_value(vnode* result, vorn_ast* ast, uint32_t flags) {
    vnode name;
    vorn_gen_expr(&name, ast);
    if (!vorn_is_constant(name)) {
        vorn_emit_instruction(result, VORN_FETCH_CLASS, nullptr, &name)->op1 = CLASS_FETCH_BY_NAME | flags;
        return;
    }
    if (!name.constant.is_string()) vorn_compile_error("Illegal class name");
    // Zero means an ordinary name. A string value does not depend on the namespace or the imports
    // around it, hence NAME_FULLY_QUALIFIED.
    if (int kind = vorn_class_name_fetch_kind(name.constant.str)) class_by_kind(result, kind, flags);
    else *result = vorn_string_operand(vorn_qualify_class_name(name.constant.str, NAME_FULLY_QUALIFIED));
    vval_release_nogc(&name.constant);
}

void vorn_gen_class_ref(vnode* result, vorn_ast* ast, uint32_t flags) {
    if (ast->kind != VORN_AST_VVAL) return class_by_value(result, ast, flags);
    if (int kind = vorn_class_name_node_fetch_kind(ast)) return class_by_kind(result, kind, flags);
    *result = vorn_string_operand(vorn_qualify_class_name_node(ast));
}
