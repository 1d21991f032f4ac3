// Statements: what each kind is compiled by, and the plain ones. Loops, switch, try and declarations have their own
// files.
#include "Vorn/objects/vorn_objects.h"
#include "vorn_gen_tree.h"

namespace {

// Does such an instruction run before the function is left?
bool exit_takes(uint8_t opcode) {
    const vorn_stack& stack = compiler_globals.loop_var_stack;
    auto* entries = static_cast<const vorn_loop_var*>(vorn_stack_base(&stack));
    for (int i = vorn_stack_count(&stack); i-- > 0;) {
        if (entries[i].opcode == opcode) return true;
        if (entries[i].opcode == VORN_RETURN) return false;
    }
    return false;
}

// A finally block must not change what is returned, and a destructor must not free the cell that is.
void keep_return_value(vnode* value, bool by_reference) {
    bool is_cell = by_reference && value->op_type == OPERAND_VAR;
    if (value->op_type != OPERAND_CV && !is_cell) return;
    bool destroys =
        is_cell && (exit_takes(VORN_FE_FREE) || exit_takes(VORN_FREE) || exit_takes(VORN_DISCARD_EXCEPTION));
    if (!destroys && !exit_takes(VORN_FAST_CALL)) return;
    vnode variable = *value;
    if (by_reference) vorn_emit_instruction(value, VORN_MAKE_REF, &variable, nullptr);
    else vorn_emit_instruction_tmp(value, VORN_QM_ASSIGN, &variable, nullptr);
}

void gen_global(vorn_ast* ast) {
    vorn_ast* variable = ast->child[0];
    vnode name, cv;
    vorn_gen_expr(&name, variable->child[0]);
    if (vorn_is_constant(name)) convert_to_string(&name.constant);
    if (vorn_is_this(variable)) vorn_compile_error("Cannot use $this as global variable");
    if (vorn_try_compile_compiled_variable(&cv, variable->child[0])) {
        vorn_emit_instruction(nullptr, VORN_BIND_GLOBAL, &cv, &name)->extended_value = vorn_new_cache_slot();
        return;
    }
    constexpr uint32_t global_keeps_name = 8; // the assignment that follows needs the name again
    vnode global;
    if (vorn_is_constant(name)) {
        vorn_intern_leaf(&name.constant);
        vval_hold(&name.constant);
    }
    vorn_op* fetch = vorn_emit_instruction(&global, VORN_FETCH_W, nullptr, nullptr);
    vorn_set_op1(fetch, &name); // by hand, as the name's live range is the assignment's business
    fetch->extended_value = global_keeps_name;
    vorn_operand_leaf name_leaf(&name);
    vorn_assign_ref_operand(vorn_ast_create_1(VORN_AST_VARIABLE, name_leaf), &global);
}

void gen_static(vorn_ast* ast) {
    vval value{};
    if (ast->child[1]) vorn_constant_expression_to_value(&value, ast->child[1]);
    else value.set_null();
    vval* name = vorn_ast_get_vval(ast->child[0]);
    vorn_intern_leaf(name);
    vorn_bind_static_variable(name->str, &value, true);
}

void gen_unset(vorn_ast* ast) {
    vorn_ast* variable = ast->child[0];
    vorn_check_writable(variable);
    vnode cv;
    uint8_t opcode;
    switch (variable->kind) {
    case VORN_AST_VARIABLE:
        if (vorn_is_this(variable)) vorn_compile_error("Cannot unset $this");
        if (vorn_try_compile_compiled_variable(&cv, variable->child[0])) {
            vorn_emit_instruction(nullptr, VORN_UNSET_CV, &cv, nullptr);
            return;
        }
        opcode = VORN_UNSET_VAR;
        break;
    case VORN_AST_DIM: opcode = VORN_UNSET_DIM; break;
    case VORN_AST_OBJ_PROP: opcode = VORN_UNSET_OBJ; break;
    default: opcode = VORN_UNSET_STATIC_PROP; break;
    }
    vorn_gen_fetch(nullptr, variable, FETCH_UNSET)->opcode = opcode;
}

void gen_expression_statement(vorn_ast* ast) {
    vnode result;
    vorn_gen_expr(&result, ast);
    vorn_free_unused_result(&result);
}

void gen_with_operand(uint8_t opcode, vorn_ast* ast) {
    vnode operand;
    vorn_gen_expr(&operand, ast->child[0]);
    vorn_emit_instruction(nullptr, opcode, &operand, nullptr);
}

// Where the label is, and what is left on the way there, shows when all is compiled.
void gen_goto(vorn_ast* ast) {
    vnode label;
    vorn_gen_expr(&label, ast->child[0]);
    uint32_t start = vorn_next_number();
    vorn_exit_all_loops(nullptr);
    uint32_t exits = vorn_next_number() - start;
    vorn_op* op = vorn_emit_instruction(nullptr, VORN_PSEUDO_GOTO, nullptr, &label);
    op->op1 = exits;
    op->extended_value = compiler_globals.context.current_loop;
}

bool is_ticked(const vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_STATEMENT_LIST:
    case VORN_AST_LABEL:
    case VORN_AST_PROPERTY_LIST:
    case VORN_AST_CLASS_CONST_LIST:
    case VORN_AST_TRAIT_USE:
    case VORN_AST_METHOD_DECLARATION: return false;
    default: return true;
    }
}

void emit_tick() {
    int64_t ticks = compiler_globals.file_context.declared_ticks;
    const vorn_op_array* code = vorn_active_code();
    if (!ticks || (code->op_count && code->opcodes[code->op_count - 1].opcode == VORN_TICKS)) return;
    vorn_emit_instruction(nullptr, VORN_TICKS, nullptr, nullptr)->extended_value = static_cast<uint32_t>(ticks);
}

// `else if` nests, and may go on for as long as a generated file likes: the walk goes along it.
void gen_if(vorn_ast* ast) {
    uint32_t capacity = 0, count = 0, *to_end = nullptr;
    uint32_t outer_jumps = 0; // those of the ifs around the innermost one
    for (bool goes_on = true; goes_on;) {
        goes_on = false;
        vorn_ast_list* branches = vorn_ast_as_list(ast);
        for (uint32_t i = 0; i < branches->children; ++i) {
            vorn_ast *condition = branches->child[i]->child[0], *body = branches->child[i]->child[1];
            if (!condition && body && body->kind == VORN_AST_IF_STMT) {
                compiler_globals.vorn_lineno = body->lineno;
                vorn_emit_ext_statement_if_wanted();
                ast = body;
                outer_jumps = count;
                goes_on = true;
                break;
            }
            uint32_t to_next = 0;
            if (condition) {
                vnode truth;
                vorn_gen_expr(&truth, condition);
                to_next = vorn_emit_conditional_jump(VORN_JMPZ, &truth, 0);
            }
            vorn_gen_statement(body);
            if (i + 1 != branches->children) {
                if (count == capacity) to_end = erealloc_array(to_end, capacity = capacity ? 2 * capacity : 8);
                to_end[count++] = vorn_emit_jump(0);
            }
            if (condition) vorn_update_jump_target_to_next(to_next);
        }
    }
    for (uint32_t i = outer_jumps; i < count; ++i) vorn_update_jump_target_to_next(to_end[i]);
    if (outer_jumps) emit_tick(); // the inner if is a statement of its own
    for (uint32_t i = 0; i < outer_jumps; ++i) vorn_update_jump_target_to_next(to_end[i]);
    _efree(to_end);
}

} // namespace

void vorn_bind_static_variable(vorn_string* name, vval* value, uint32_t by_reference) {
    vorn_op_array* code = vorn_active_code();
    if (!code->static_variables) {
        if (code->scope) code->scope->ce_flags |= VORN_CLASS_STATIC_IN_METHODS;
        code->static_variables = vorn_new_array(8);
    } else if (vorn_array* shared = code->static_variables; shared->gc.refcount > 1) {
        code->static_variables = vorn_array_dup(shared);
        if (!shared->is_immutable()) --shared->gc.refcount;
    }
    if (vorn_string_equals(name, "this")) vorn_compile_error("Cannot use $this as static variable");
    vval* stored = vorn_hash_update(code->static_variables, name, value);
    auto offset = reinterpret_cast<char*>(stored) - reinterpret_cast<char*>(code->static_variables->data);
    vnode variable = vorn_no_operand();
    variable.op_type = OPERAND_CV;
    variable.num = vorn_lookup_compiled_variable(code, name);
    vorn_emit_instruction(nullptr, VORN_BIND_STATIC, &variable, nullptr)->extended_value =
        static_cast<uint32_t>(offset) | by_reference;
}

void vorn_gen_return(vorn_ast* ast) {
    vorn_op_array* code = vorn_active_code();
    vorn_ast* value_ast = ast->child[0];
    bool is_generator = code->fn_flags & VORN_FN_GENERATOR;
    bool by_reference = code->fn_flags & VORN_FN_RETURN_REFERENCE && !is_generator; // a generator's is for yield
    bool is_call = value_ast && vorn_is_call(value_ast);
    bool is_place = value_ast && vorn_is_variable(value_ast) && !is_call;
    vnode value;
    if (!value_ast) {
        vval null{};
        null.set_null();
        value = vorn_constant_operand(null);
    } else if (by_reference && is_place) {
        vorn_gen_var(&value, value_ast, FETCH_W);
    } else {
        vorn_gen_expr(&value, value_ast);
    }
    keep_return_value(&value, by_reference);
    if (!is_generator && code->fn_flags & VORN_FN_HAS_RETURN_TYPE)
        vorn_emit_return_type_check(value_ast ? &value : nullptr, code->arg_info - 1, false);
    vorn_exit_all_loops(vorn_is_temporary(&value) ? &value : nullptr);
    vorn_op* op = vorn_emit_instruction(nullptr, by_reference ? VORN_RETURN_BY_REF : VORN_RETURN, &value, nullptr);
    if (by_reference && value_ast && !is_place) op->extended_value = is_call ? 1 : 2;
}

static void declare_strict_types(vorn_ast* ast, vorn_ast* value_ast) {
    if (!vorn_is_first_statement(ast))
        vorn_compile_error("strict_types declaration must be the very first statement in the script");
    if (ast->child[1]) vorn_compile_error("strict_types declaration must not use block mode");
    vval value{};
    vorn_constant_expression_to_value(&value, value_ast);
    if (!value.is_long() || (value.num != 0 && value.num != 1))
        vorn_compile_error("strict_types declaration must have 0 or 1 as its value");
    if (value.num) vorn_active_code()->fn_flags |= VORN_FN_STRICT_TYPES;
}

void vorn_gen_declare(vorn_ast* ast) {
    int64_t& ticks = compiler_globals.file_context.declared_ticks;
    int64_t outer_ticks = ticks;
    vorn_ast_list* directives = vorn_ast_as_list(ast->child[0]);
    for (uint32_t i = 0; i < directives->children; ++i) {
        vorn_string* name = vorn_ast_get_str(directives->child[i]->child[0]);
        vorn_ast* value_ast = directives->child[i]->child[1];
        if (value_ast->kind != VORN_AST_VVAL)
            vorn_error_noreturn(E_COMPILE_ERROR, "declare(%s) value must be a literal", name->bytes);
        if (vorn_string_equals_ci(name, "ticks")) {
            vval value{};
            vorn_constant_expression_to_value(&value, value_ast);
            ticks = vval_get_long(&value);
            vval_release_nogc(&value);
        } else if (vorn_string_equals_ci(name, "encoding")) { // the parser has dealt with it
            if (!vorn_is_first_statement(ast))
                vorn_compile_error("Encoding declaration pragma must be the very first statement in the script");
        } else if (vorn_string_equals_ci(name, "strict_types")) {
            declare_strict_types(ast, value_ast);
        } else {
            vorn_error(E_COMPILE_WARNING, "Unsupported declare '%s'", name->bytes);
        }
    }
    if (!ast->child[1]) return; // for the rest of the file
    vorn_gen_statement(ast->child[1]);
    ticks = outer_ticks;
}

static void gen_statement(vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_STATEMENT_LIST: {
        vorn_ast_list* list = vorn_ast_as_list(ast);
        for (uint32_t i = 0; i < list->children; ++i) vorn_gen_statement(list->child[i]);
        return;
    }
    case VORN_AST_GLOBAL: return gen_global(ast);
    case VORN_AST_STATIC_VAR: return gen_static(ast);
    case VORN_AST_UNSET: return gen_unset(ast);
    case VORN_AST_RETURN: return vorn_gen_return(ast);
    case VORN_AST_ECHO: return gen_with_operand(VORN_ECHO, ast);
    case VORN_AST_THROW: return gen_with_operand(VORN_THROW, ast);
    case VORN_AST_BREAK:
    case VORN_AST_CONTINUE: return vorn_gen_break_continue(ast);
    case VORN_AST_LABEL: return vorn_gen_label(ast);
    case VORN_AST_GOTO: return gen_goto(ast);
    case VORN_AST_IF_STMT: return gen_if(ast);
    case VORN_AST_WHILE: return vorn_gen_while(ast);
    case VORN_AST_DO_WHILE: return vorn_gen_do_while(ast);
    case VORN_AST_FOR: return vorn_gen_for(ast);
    case VORN_AST_FOREACH: return vorn_gen_foreach(ast);
    case VORN_AST_SWITCH: return vorn_gen_switch(ast);
    case VORN_AST_TRY: return vorn_gen_try(ast);
    case VORN_AST_DECLARE: return vorn_gen_declare(ast);
    case VORN_AST_FUNCTION_DECLARATION:
    case VORN_AST_METHOD_DECLARATION: return vorn_gen_function_declaration(nullptr, ast);
    case VORN_AST_CLASS_DECLARATION: return vorn_gen_class_declaration(ast);
    case VORN_AST_PROPERTY_LIST: return vorn_gen_property_declarations(ast);
    case VORN_AST_CLASS_CONST_LIST: return vorn_gen_class_constant_declarations(ast);
    case VORN_AST_CONST_LIST: return vorn_gen_const_declarations(ast);
    case VORN_AST_TRAIT_USE: return vorn_gen_trait_use(ast);
    case VORN_AST_NAMESPACE: return vorn_gen_namespace(ast);
    case VORN_AST_USE_LIST: return vorn_gen_use(ast);
    case VORN_AST_GROUP_USE: return vorn_gen_group_use(ast);
    case VORN_AST_HALT_COMPILER: return vorn_gen_halt_compiler(ast);
    default: return gen_expression_statement(ast);
    }
}

void vorn_gen_statement(vorn_ast* ast) {
    if (!ast) return;
    vorn_check_nesting();
    compiler_globals.vorn_lineno = vorn_ast_get_lineno(ast);
    bool ticked = is_ticked(ast);
    if (ticked) vorn_emit_ext_statement_if_wanted();
    gen_statement(ast);
    if (ticked) emit_tick();
}
