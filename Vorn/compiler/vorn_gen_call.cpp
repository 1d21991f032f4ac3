// Calls of functions, methods and constructors, their arguments, and assert().
//
// A call begins with an instruction that finds the callee and prepares its frame, goes on with one for each argument
// and ends with the one that enters it. Where the callee is known already, arguments are sent the way it takes them.
#include "Vorn/vm/vorn_globals.h"
#include "vorn_gen_tree.h"

uint32_t vorn_argument_offset(uint32_t n) { return (VORN_FRAME_HEAD_SLOTS + n - 1) * sizeof(vval); }

namespace {

bool is_string_leaf(vorn_ast* ast) { return ast->kind == VORN_AST_VVAL && vorn_ast_get_vval(ast)->is_string(); }

vorn_op* bare_instruction(uint8_t opcode) {
    vorn_op* op = vorn_next_instruction(vorn_active_code());
    op->opcode = opcode;
    return op;
}

// How a value that isn't a variable is sent: what a call or an assignment gives.
uint8_t send_value_opcode(const vnode& argument, bool from_call, const vorn_function* function, uint32_t mode) {
    switch (argument.op_type) {
    case OPERAND_CV:
        if (!function) return VORN_SEND_VAR_EX;
        return mode ? VORN_SEND_REF : VORN_SEND_VAR;
    case OPERAND_VAR:
        if (!function) return VORN_SEND_VAR_NO_REF_EX;
        if (mode & SEND_BY_REFERENCE) return VORN_SEND_VAR_NO_REF;
        return mode & SEND_PREFER_REFERENCE ? VORN_SEND_VAL : VORN_SEND_VAR;
    default:
        if (from_call) return VORN_SEND_VAL;
        if (!function) return VORN_SEND_VAL_EX;
        if (mode & SEND_BY_REFERENCE) vorn_compile_error("Only variables can be passed by reference");
        return VORN_SEND_VAL;
    }
}

// A variable, element or property for a function that is known only when it is called.
uint8_t gen_variable_argument(vnode* argument, vorn_ast* ast, uint32_t n, uint32_t line) {
    if (ast->kind == VORN_AST_VARIABLE) {
        compiler_globals.vorn_lineno = line;
        if (vorn_is_this(ast)) {
            vorn_emit_instruction(argument, VORN_FETCH_THIS, nullptr, nullptr);
            return VORN_SEND_VAR_EX;
        }
        if (vorn_try_compile_compiled_variable(argument, ast->child[0])) return VORN_SEND_VAR_EX;
    }
    vorn_emit_instruction(nullptr, VORN_CHECK_FUNC_ARG, nullptr, nullptr)->op2 = n;
    vorn_gen_var(argument, ast, FETCH_FUNC_ARG);
    return VORN_SEND_FUNC_ARG;
}

uint8_t gen_argument(vnode* argument, vorn_ast* ast, const vorn_function* function, uint32_t n, uint32_t line) {
    uint32_t mode = function ? vorn_arg_mode(function, n) : uint32_t{SEND_BY_VALUE};
    if (!vorn_is_variable(ast) || vorn_is_call(ast)) {
        vorn_gen_expr(argument, ast);
        return send_value_opcode(*argument, vorn_is_call(ast), function, mode);
    }
    if (!function) return gen_variable_argument(argument, ast, n, line);
    vorn_gen_var(argument, ast, mode ? FETCH_W : FETCH_R);
    if (mode) return VORN_SEND_REF;
    return argument->op_type == OPERAND_TMP ? VORN_SEND_VAL : VORN_SEND_VAR;
}

void send(uint8_t opcode, const vnode* argument, uint32_t n, uint32_t slot) {
    vorn_op* op = vorn_emit_instruction(nullptr, opcode, argument, nullptr);
    op->op2 = n;
    op->result = vorn_argument_offset(slot);
}

// The last instruction prepared the callee's frame.
void complete_call(vnode* result, vorn_ast* arguments, vorn_function* function) {
    constexpr uint32_t constructor_call = 8;
    uint32_t init = vorn_next_number() - 1;
    vorn_emit_ext_call_begin_if_wanted();
    uint32_t count = vorn_gen_call_args(arguments, function);
    vorn_op* init_op = vorn_active_code()->opcodes + init;
    init_op->extended_value = count;
    if (init_op->opcode == VORN_INIT_FCALL) init_op->op1 = vm_frame_size(count, function);
    uint32_t flags = init_op->opcode == VORN_NEW ? constructor_call : 0;
    vorn_emit_instruction(result, vorn_get_call_op(init_op, function), nullptr, nullptr)->op1 = flags;
    vorn_emit_ext_call_end_if_wanted();
}

void init_known_function(vorn_string* lower_name) { // takes over the holder
    vnode name = vorn_string_operand(lower_name);
    vorn_emit_instruction(nullptr, VORN_INIT_FCALL, nullptr, &name)->result = vorn_new_cache_slot();
}

// Looks in the namespace first and then among the global functions, when it runs.
void init_namespaced_function(vorn_string* name) {
    vorn_op* op = bare_instruction(VORN_INIT_NS_FCALL_BY_NAME);
    op->op2_type = OPERAND_CONST;
    op->op2 = vorn_literal_add_ns_function_name(vorn_active_code(), name);
    op->result = vorn_new_cache_slot();
}

void init_by_name(vorn_string* name) {
    std::string_view text = vorn_view(name);
    size_t colon = text.rfind(':');
    bool names_method = colon != text.npos && colon > 0 && text[colon - 1] == ':';
    vorn_op* op = bare_instruction(names_method ? VORN_INIT_STATIC_METHOD_CALL : VORN_INIT_FCALL_BY_NAME);
    vnode operand = vorn_string_operand(vorn_string_init(names_method ? text.substr(colon + 1) : text));
    if (names_method) {
        vnode class_name = vorn_string_operand(vorn_string_init(text.substr(0, colon - 1)));
        vorn_set_name_operand(&op->op1, &op->op1_type, &class_name);
    }
    vorn_set_name_operand(&op->op2, &op->op2_type, &operand);
    op->result = vorn_new_cache_slot(names_method ? 16 : 8);
}

void dynamic_call(vnode* result, vnode* callee, vorn_ast* arguments) {
    if (vorn_is_constant(*callee) && callee->constant.is_string()) {
        init_by_name(callee->constant.str);
        vval_release_nogc(&callee->constant);
    } else {
        vorn_emit_instruction(nullptr, VORN_INIT_DYNAMIC_CALL, nullptr, callee);
    }
    complete_call(result, arguments, nullptr);
}

// The functions that calls are bound to while compiling.
bool may_bind(const vorn_function* function) {
    uint32_t refused =
        function->is_user_code() ? VORN_COMPILE_IGNORE_USER_FUNCTIONS : VORN_COMPILE_IGNORE_INTERNAL_FUNCTIONS;
    return !(compiler_globals.compiler_options & refused);
}

// The condition's text becomes the description, unless there is one.
void describe_assertion(vorn_ast* arguments) {
    vorn_ast_list* list = vorn_ast_as_list(arguments);
    if (list->children != 1 || is_string_leaf(list->child[0]) || list->child[0]->kind == VORN_AST_UNPACK) return;
    vorn_string* text = vorn_ast_export("assert(", list->child[0], ")");
    vorn_ast_list_add(arguments, vorn_ast_create_vval_from_str(text)); // there is room for it: the list stays in place
}

// Skipped at run time, argument and all, while assertions are off; where they can't be on, there is no code at all.
void gen_assert(vnode* result, vorn_ast* arguments, vorn_string* name, vorn_function* function) {
    if (executor_globals.assertions < 0) {
        vval value{};
        value.set_true();
        *result = vorn_constant_operand(value);
        return;
    }
    uint32_t check = vorn_next_number();
    vorn_emit_instruction(nullptr, VORN_ASSERT_CHECK, nullptr, nullptr);
    if (function) init_known_function(vorn_string_copy(name));
    else init_namespaced_function(name);
    describe_assertion(arguments);
    complete_call(result, arguments, function);
    vorn_op* op = vorn_active_code()->opcodes + check;
    op->op2 = vorn_next_number();
    vorn_set_result(op, result);
}

// In a closure or trait the class is another one each time.
vorn_class_entry* known_scope() {
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    bool known = ce && !(vorn_active_code()->fn_flags & VORN_FN_CLOSURE) && !ce->has(VORN_CLASS_TRAIT);
    return known ? ce : nullptr;
}

vorn_function* find_method(vorn_class_entry* ce, const vorn_op* init) {
    vorn_string* lower_name = vorn_active_code()->literals[init->op2 + 1].str;
    return vorn_hash_find_ptr<vorn_function>(&ce->function_table, lower_name);
}

// `$this->f()`: a subclass may have another one, unless it is private or final.
vorn_function* known_own_method(const vorn_op* init) {
    vorn_class_entry* ce = known_scope();
    if (!ce || init->op1_type != OPERAND_UNUSED || init->op2_type != OPERAND_CONST) return nullptr;
    vorn_function* method = find_method(ce, init);
    return method && method->has(VORN_FN_PRIVATE | VORN_FN_FINAL) ? method : nullptr;
}

vorn_class_entry* known_class(const vorn_op* init) {
    vorn_class_entry* active = compiler_globals.active_class_entry;
    if (init->op1_type == OPERAND_CONST) {
        vorn_string* lower_name = vorn_active_code()->literals[init->op1 + 1].str;
        auto* ce = vorn_hash_find_ptr<vorn_class_entry>(compiler_globals.class_table, lower_name);
        return ce || !active || !vorn_string_equals_ci(active->name, lower_name) ? ce : active;
    }
    bool is_self = init->op1_type == OPERAND_UNUSED && (init->op1 & CLASS_FETCH_MASK) == CLASS_FETCH_SELF;
    return is_self ? known_scope() : nullptr;
}

vorn_function* known_static_method(const vorn_op* init) {
    vorn_class_entry* ce = init->op2_type == OPERAND_CONST ? known_class(init) : nullptr;
    vorn_function* method = ce ? find_method(ce, init) : nullptr;
    vorn_class_entry* active = compiler_globals.active_class_entry;
    if (!method || method->has(VORN_FN_PUBLIC) || ce == active) return method;
    const vorn_function* root = method->common.prototype ? method->common.prototype : method;
    bool accessible = active && !method->has(VORN_FN_PRIVATE) && vorn_check_protected(root->common.scope, active);
    return accessible ? method : nullptr;
}

void method_name(vnode* name, vorn_ast* ast) {
    vorn_gen_expr(name, ast);
    if (vorn_is_constant(*name) && !name->constant.is_string()) vorn_compile_error("Method name must be a string");
}

} // namespace

uint32_t vorn_gen_call_args(vorn_ast* arguments, vorn_function* function) {
    vorn_ast_list* list = vorn_ast_as_list(arguments);
    uint32_t positional = 0;
    bool unpacked = false;
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* ast = list->child[i];
        vnode argument;
        if (ast->kind == VORN_AST_UNPACK) {
            unpacked = true;
            function = nullptr; // nobody knows any more which parameter comes next
            vorn_gen_expr(&argument, ast->child[0]);
            send(VORN_SEND_UNPACK, &argument, positional, positional);
            continue;
        }
        if (unpacked) vorn_compile_error("Cannot use positional argument after argument unpacking");
        ++positional;
        uint8_t opcode = gen_argument(&argument, ast, function, positional, list->lineno);
        send(opcode, &argument, positional, positional);
    }
    return positional;
}

void vorn_gen_call(vnode* result, vorn_ast* ast, int mode) {
    vorn_ast *name_ast = ast->child[0], *arguments = ast->child[1];
    vnode callee;
    if (!is_string_leaf(name_ast)) {
        vorn_gen_expr(&callee, name_ast);
        return dynamic_call(result, &callee, arguments);
    }
    bool found_at_run_time = vorn_gen_function_name_operand(&callee, name_ast);
    vorn_string* name = callee.constant.str;
    if (found_at_run_time) {
        if (vorn_string_equals_ci(vorn_ast_get_str(name_ast), "assert")) {
            gen_assert(result, arguments, name, nullptr);
        } else {
            init_namespaced_function(name);
            complete_call(result, arguments, nullptr);
        }
        vorn_string_release(name);
        return;
    }
    vorn_string* lower_name = vorn_string_tolower(name);
    auto* function = vorn_hash_find_ptr<vorn_function>(compiler_globals.function_table, lower_name);
    if (function && vorn_string_equals(lower_name, "assert")) {
        gen_assert(result, arguments, lower_name, function);
    } else if (!function || !may_bind(function)) {
        vorn_string_release(lower_name);
        return dynamic_call(result, &callee, arguments);
    } else if (!vorn_gen_inline_builtin(result, lower_name, vorn_ast_as_list(arguments), function, mode)) {
        init_known_function(vorn_string_copy(lower_name));
        complete_call(result, arguments, function);
    }
    vorn_string_release(lower_name);
    vorn_string_release(name);
}

void vorn_gen_method_call(vnode* result, vorn_ast* ast) {
    vnode object = vorn_no_operand(), name; // none: $this
    if (!vorn_is_this(ast->child[0])) vorn_gen_expr(&object, ast->child[0]);
    method_name(&name, ast->child[1]);
    vorn_op* op = vorn_emit_instruction(nullptr, VORN_INIT_METHOD_CALL, &object, nullptr);
    if (vorn_is_constant(name)) op->result = vorn_new_cache_slot(16);
    vorn_set_name_operand(&op->op2, &op->op2_type, &name);
    complete_call(result, ast->child[2], known_own_method(op));
}

void vorn_gen_static_call(vnode* result, vorn_ast* ast) {
    vnode class_operand, name;
    vorn_gen_class_ref(&class_operand, ast->child[0], CLASS_FETCH_EXCEPTION);
    method_name(&name, ast->child[1]);
    if (vorn_is_constant(name) && vorn_string_equals_ci(name.constant.str, "__construct")) {
        vval_release_nogc(&name.constant);
        name = vorn_no_operand();
    }
    vorn_op* op = bare_instruction(VORN_INIT_STATIC_METHOD_CALL);
    if (vorn_is_constant(name)) op->result = vorn_new_cache_slot(16);
    else if (vorn_is_constant(class_operand)) op->result = vorn_new_cache_slot();
    vorn_set_name_operand(&op->op1, &op->op1_type, &class_operand);
    vorn_set_name_operand(&op->op2, &op->op2_type, &name);
    vorn_live_range_check(op);
    complete_call(result, ast->child[2], known_static_method(op));
}

void vorn_gen_new(vnode* result, vorn_ast* ast) {
    vorn_ast* class_ast = ast->child[0];
    vnode class_operand;
    if (class_ast->kind == VORN_AST_CLASS_DECLARATION) {
        uint32_t declaration = vorn_next_number();
        vorn_gen_class_declaration(class_ast);
        vorn_op* op = vorn_active_code()->opcodes + declaration;
        class_operand = vorn_no_operand();
        class_operand.op_type = op->result_type;
        class_operand.num = op->result;
        op->extended_value = vorn_next_number(); // where a class goes on that is declared already
    } else {
        vorn_gen_class_ref(&class_operand, class_ast, CLASS_FETCH_EXCEPTION);
    }
    vorn_op* op = vorn_emit_instruction(result, VORN_NEW, nullptr, nullptr);
    if (vorn_is_constant(class_operand)) op->op2 = vorn_new_cache_slot();
    vorn_set_name_operand(&op->op1, &op->op1_type, &class_operand);
    vnode constructor_result;
    complete_call(&constructor_result, ast->child[1], nullptr);
    vorn_free_unused_result(&constructor_result);
}
