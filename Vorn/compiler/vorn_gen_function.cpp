// Functions, closures and methods: each becomes an op array of its own, compiled and finished while the code around it
// waits.
#include "Vorn/runtime/vorn_api.h"
#include "vorn_gen_tree.h"

namespace {

// Type names that reach the compiler as ordinary names. Others, such as array, come as
// VORN_AST_TYPE nodes with their code in attr and don't need this table. The names are compared
// without regard to case.
constexpr struct {
    std::string_view name;
    uint8_t code;
} builtin_types[] = {{"int", VVAL_LONG},  {"float", VVAL_DOUBLE},      {"string", VVAL_STRING}, {"bool", VVAL_BOOL},
                     {"void", VVAL_VOID}, {"iterable", VVAL_ITERABLE}, {"object", VVAL_OBJECT}};

// The bit shares attr with the type code or the kind of name, so it has to be removed before
// vorn_gen_type_name reads attr. Left in place, `?int` would no longer count as a plain name and
// would be refused. A second call on the same node returns false.
bool take_nullable(vorn_ast* type) {
    bool found = type->attr & AST_NULLABLE;
    type->attr &= ~AST_NULLABLE;
    return found;
}

// A class type has no code, so the kind of type is asked first.
bool has_code(const vorn_arg_info& info, uint8_t code) { return info.type.is_code() && info.type.code() == code; }

// A default value of a type that the parameter doesn't take.
void check_default_value(const vorn_arg_info& info, const vval& value) {
    // parameter_type has already let null defaults and unevaluated constant expressions pass, so
    // whatever arrives here for a class type is wrong.
    if (info.type.is_class()) vorn_compile_error("Default value for parameters with a class type can only be NULL");
    uint8_t code = info.type.code();
    switch (code) {
    case VVAL_ARRAY:
        if (!value.is_array())
            vorn_compile_error("Default value for parameters with array type can only be an array or NULL");
        return;
    case VVAL_CALLABLE: vorn_compile_error("Default value for parameters with callable type can only be NULL");
    case VVAL_DOUBLE:
        // An integer is accepted for a float parameter, as in `float $x = 1`, and isn't converted
        // here.
        if (!value.is_double() && !value.is_long())
            vorn_compile_error("Default value for parameters with a float type can only be float, integer, or NULL");
        return;
    case VVAL_ITERABLE:
        if (!value.is_array())
            vorn_compile_error("Default value for parameters with iterable type can only be an array or NULL");
        return;
    case VVAL_OBJECT: vorn_compile_error("Default value for parameters with an object type can only be NULL");
    default:
        // The tag of the value has to match the type exactly, so `int $x = "1"` is an error.
        // Booleans are asked separately, because a boolean value need not carry the tag VVAL_BOOL
        // that names the type.
        if (value.tag == code || (code == VVAL_BOOL && value.is_bool())) return;
        const char* name = vorn_get_type_by_const(code);
        vorn_error_noreturn(E_COMPILE_ERROR, "Default value for parameters with a %s type can only be %s or NULL", name,
                            name);
    }
}

bool is_null_default(const vval& value) {
    // default_of switches constant substitution off, so a default of NULL may arrive as a tree
    // that names the constant instead of as a null value. Both count. Another constant that turns
    // out to be null at run time isn't recognised.
    if (value.tag != VVAL_CONSTANT_AST) return value.is_null();
    vorn_ast* tree = value.ast->tree();
    return tree->kind == VORN_AST_RESOLVED_CONSTANT && vorn_string_equals_ci(vorn_ast_get_str(tree), "NULL");
}

void parameter_type(vorn_arg_info* info, vorn_ast* type, const vval* default_value) {
    bool null_default = default_value && is_null_default(*default_value);
    // `Foo $x = null` accepts null just as `?Foo $x` does. take_nullable has to stand on the left
    // of the or: after a true null_default it would be skipped and the bit would stay in attr.
    bool allow_null = take_nullable(type) || null_default;
    vorn_active_code()->fn_flags |= VORN_FN_HAS_TYPE_HINTS;
    vorn_gen_type_name(type, info, allow_null);
    if (has_code(*info, VVAL_VOID)) vorn_compile_error("void cannot be used as a parameter type");
    // A default that is still a tree has no value to compare yet, so it is left unchecked here.
    if (default_value && !null_default && default_value->tag != VVAL_CONSTANT_AST)
        check_default_value(*info, *default_value);
}

// Constants in it are looked up when the function is called.
vval default_of(vorn_ast* ast) {
    // The options apply to the whole compilation, so they are put back for the code that follows
    // the default value.
    uint32_t options = compiler_globals.compiler_options;
    compiler_globals.compiler_options |=
        VORN_COMPILE_NO_CONSTANT_SUBSTITUTION | VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION;
    vval value{};
    vorn_constant_expression_to_value(&value, ast);
    compiler_globals.compiler_options = options;
    return value;
}

// number counts from 1, as the receiving instruction expects, while the slots of compiled
// variables count from 0.
void parameter(vorn_arg_info* info, vorn_ast* ast, uint32_t number) {
    vorn_op_array* code = vorn_active_code();
    vorn_ast *type = ast->child[0], *default_ast = ast->child[2];
    vval* leaf = vorn_ast_get_vval(ast->child[1]);
    vorn_intern_leaf(leaf);
    vorn_string* name = leaf->str;
    if (vorn_is_auto_global(name))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot re-assign auto-global variable %s", name->bytes);
    vnode variable = vorn_no_operand();
    variable.op_type = OPERAND_CV;
    variable.num = vorn_lookup_compiled_variable(code, name);
    // Looking up a new name gives it the next free slot, so parameter n must get slot n - 1. In
    // `function f($a, $a)` the second lookup finds slot 0 where slot 1 is expected. This works
    // only while parameters are compiled before anything else that uses a variable.
    if (variable.num != vorn_cv_offset(number - 1))
        vorn_error_noreturn(E_COMPILE_ERROR, "Redefinition of parameter $%s", name->bytes);
    if (vorn_string_equals(name, "this")) vorn_compile_error("Cannot use $this as parameter");
    // The flag was set by an earlier parameter, so in `...$a, $b` the error comes at $b.
    if (code->fn_flags & VORN_FN_VARIADIC) vorn_compile_error("Only the last parameter can be variadic");

    uint8_t opcode = VORN_RECV;
    vnode default_value = vorn_no_operand();
    if (ast->attr & AST_VARIADIC) {
        opcode = VORN_RECV_VARIADIC;
        code->fn_flags |= VORN_FN_VARIADIC;
        if (default_ast) vorn_compile_error("Variadic parameter cannot have a default value");
    } else if (default_ast) {
        opcode = VORN_RECV_INIT;
        default_value = vorn_constant_operand(default_of(default_ast));
    } else {
        // This keeps the position of the last parameter without a default, not their count: for
        // `f($a = 1, $b)` it ends as 2, so both have to be passed. A variadic parameter doesn't
        // change it.
        code->required_arg_count = number;
    }

    *info = {{vorn_string_copy(name)}, {1}, (ast->attr & AST_BY_REFERENCE) != 0, (ast->attr & AST_VARIADIC) != 0};
    if (type) parameter_type(info, type, default_ast ? &default_value.constant : nullptr);
    vorn_op* op = vorn_emit_instruction(nullptr, opcode, nullptr, default_ast ? &default_value : nullptr);
    vorn_set_result(op, &variable);
    op->op1 = number;
    // A class type gets a slot in which the class can be remembered after its first lookup.
    // UINT32_MAX says that there is none.
    uint32_t cache_slot = info->type.is_class() ? vorn_new_cache_slot() : UINT32_MAX;
    // The slot normally goes into op2. With a default value op2 already refers to that literal, so
    // the slot moves to extended_value.
    if (!default_ast) op->op2 = cache_slot;
    else if (info->type.is_class()) op->extended_value = cache_slot;
}

void return_type(vorn_arg_info* info, vorn_ast* type) {
    vorn_op_array* code = vorn_active_code();
    *info = {{nullptr}, {0}, (code->fn_flags & VORN_FN_RETURN_REFERENCE) != 0, false};
    // The argument is evaluated before the call, so the nullable bit is gone from attr by the time
    // the type is read.
    vorn_gen_type_name(type, info, take_nullable(type));
    if (has_code(*info, VVAL_VOID) && info->type.allows_null()) vorn_compile_error("Void type cannot be nullable");
    code->fn_flags |= VORN_FN_HAS_RETURN_TYPE;
}

// The variables of the surroundings that the closure takes along, as they are when it is made.
void bind_uses(vnode* closure, vorn_op_array* code, vorn_ast* uses) {
    vorn_ast_list* list = vorn_ast_as_list(uses);
    // With an empty list the closure gets no table of static variables here.
    if (!list->children) return;
    // The table belongs to the closure, while the instructions below go to the surrounding code,
    // which is still the active one. For this reason the function must run before the closure's op
    // array is made active.
    code->static_variables = vorn_new_array(8);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* use = list->child[i];
        vval* leaf = vorn_ast_get_vval(use);
        vorn_intern_leaf(leaf);
        if (vorn_string_equals(leaf->str, "this")) vorn_compile_error("Cannot use $this as lexical variable");
        if (vorn_is_auto_global(leaf->str)) vorn_compile_error("Cannot use auto-global as lexical variable");
        vval null{};
        null.set_null();
        // Each name is entered with null; the value follows at run time through VORN_BIND_LEXICAL.
        // Adding fails for a name that is already there, which is how `use ($a, $a)` is found.
        vval* stored = vorn_hash_add(code->static_variables, leaf->str, &null);
        if (!stored) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use variable $%s twice", leaf->str->bytes);
        compiler_globals.vorn_lineno = vorn_ast_get_lineno(use);
        vnode variable = vorn_no_operand();
        variable.op_type = OPERAND_CV;
        variable.num = vorn_lookup_compiled_variable(vorn_active_code(), leaf->str);
        // The instruction keeps the distance in bytes from the start of the table's data, since a
        // pointer into the table would be lost if the table grew. The distance is a multiple of
        // the elements' alignment, which leaves the low bits free for use->attr.
        auto offset = reinterpret_cast<char*>(stored) - reinterpret_cast<char*>(code->static_variables->data);
        vorn_emit_instruction(nullptr, VORN_BIND_LEXICAL, closure, &variable)->extended_value =
            static_cast<uint32_t>(offset) | use->attr;
    }
}

// Inside, they are static variables.
void receive_uses(vorn_ast* uses) {
    vorn_ast_list* list = vorn_ast_as_list(uses);
    // Counted before the loop, because binding a static variable can add compiled variables of its
    // own. At this point the parameters have been compiled and the body has not, so the names up
    // to here are those of the parameters.
    int32_t parameters = vorn_active_code()->cv_count;
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_string* name = vorn_ast_get_str(list->child[i]);
        for (int32_t cv = 0; cv < parameters; ++cv)
            if (vorn_string_equals(vorn_active_code()->cv_names[cv], name))
                vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use lexical variable $%s as a parameter name",
                                    name->bytes);
        vval null{};
        null.set_null();
        // Null is enough, as the value is supplied where the closure is created. The attr is the
        // same that bind_uses passes on.
        vorn_bind_static_variable(name, &null, list->child[i]->attr);
    }
}

// Names the function, puts it where its declaration finds it and writes the declaration.
void declare_function(vnode* result, vorn_op_array* code, vorn_ast_decl* declaration) {
    vorn_string* name = declaration->name;
    code->name = vorn_prefix_with_namespace(name);
    vorn_string* lower_name = vorn_string_tolower(code->name);
    if (vorn_array* imports = compiler_globals.file_context.imports_function) {
        auto* import = static_cast<const vorn_string*>(vorn_hash_find_ptr_lowercase(imports, name->bytes, name->len));
        // After `use function A\f`, declaring f in another namespace would give the short name two
        // meanings. Declaring the very function that was imported is allowed.
        if (import && !vorn_string_equals_ci(lower_name, import))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare function %s because the name is already in use",
                                code->name->bytes);
    }
    if (vorn_string_equals(lower_name, "__autoload")) {
        if (vorn_ast_as_list(declaration->child[0])->children != 1)
            vorn_error_noreturn(E_COMPILE_ERROR, "%s() must take exactly 1 argument", "__autoload");
        vorn_error(E_DEPRECATED, "__autoload() is deprecated, use skl_autoload_register() instead");
    }
    if (vorn_string_equals_ci(name, "assert"))
        vorn_error(E_DEPRECATED,
                   "Defining a custom assert() function is deprecated, as the function has special semantics");

    // The position in the source is part of the key, so two declarations of one name, say in the
    // two branches of an `if`, can both be compiled. Which of them gets the name is decided when
    // its declaration runs.
    vorn_string* key = vorn_build_runtime_definition_key(lower_name, declaration->lex_pos);
    vorn_hash_update_ptr(compiler_globals.function_table, key, code);
    vorn_register_seen_symbol(lower_name, SYMBOL_FUNCTION);
    if (declaration->kind == VORN_AST_CLOSURE) {
        // A closure is found by its key alone, so the lower-case name has served its purpose once
        // it has been registered.
        vorn_string_release(lower_name);
        vnode operand = vorn_string_operand(key);
        vorn_op* op = vorn_emit_instruction_tmp(result, VORN_DECLARE_LAMBDA_FUNCTION, nullptr, nullptr);
        vorn_set_op1(op, &operand);
    } else {
        vnode operand = vorn_string_operand(lower_name);
        vorn_op* op = vorn_next_instruction(vorn_active_code());
        op->opcode = VORN_DECLARE_FUNCTION;
        vorn_set_op1(op, &operand);
        // The key is added straight after the name, so that the two literals lie side by side and
        // the one operand leads to both. Don't add another literal in between. result isn't
        // touched here, because a named declaration has no value.
        vorn_literal_add_string(vorn_active_code(), key);
    }
}

void function_body(vorn_ast_decl* declaration) {
    vorn_op_array* code = vorn_active_code();
    vorn_ast *uses = declaration->child[1], *body = declaration->child[2];
    if (vorn_wants_extended_info()) {
        vorn_op* op = vorn_next_instruction(code);
        op->opcode = VORN_EXT_NOP;
        // The line of the declaration is set by hand, since the current line of the compiler may
        // be a different one.
        op->lineno = declaration->start_lineno;
    }
    // Parameters come first, because each of them has to get the slot that matches its position.
    vorn_gen_params(declaration->child[0], declaration->child[3]);
    // Whether this is a generator is known from the declaration's flags before the body is
    // compiled. The generator is created after the parameters have been received, so arguments are
    // checked at the call and not when the first value is asked for.
    if (code->fn_flags & VORN_FN_GENERATOR) {
        vorn_mark_generator();
        vorn_emit_instruction(nullptr, VORN_GENERATOR_CREATE, nullptr, nullptr);
    }
    // This needs the parameters to be known, so that it can refuse a name used for both, and it
    // must precede the body that reads the variables.
    if (uses) receive_uses(uses);
    vorn_gen_statement(body);
    // Only now are the parameters and the return type known, which a check of the method's
    // signature depends on.
    if (declaration->kind == VORN_AST_METHOD_DECLARATION)
        vorn_check_magic_method_implementation(compiler_globals.active_class_entry,
                                               reinterpret_cast<vorn_function*>(code), E_COMPILE_ERROR);
    // The implicit return at the end belongs to the line of the closing brace, not to that of the
    // last statement.
    compiler_globals.vorn_lineno = declaration->end_lineno;
    vorn_emit_ext_statement_if_wanted();
    vorn_emit_final_return(false);
}

} // namespace

void vorn_gen_type_name(vorn_ast* ast, vorn_arg_info* info, bool allow_null) {
    if (ast->kind == VORN_AST_TYPE) {
        info->type = vorn_type::of(static_cast<uint8_t>(ast->attr), allow_null);
        return;
    }
    vorn_string* name = vorn_ast_get_str(ast);
    for (const auto& builtin : builtin_types) {
        if (!vorn_string_equals_ci(name, builtin.name)) continue;
        // Built-in types live in no namespace, so `\int` is an error and not another way to write
        // `int`.
        if (ast->attr != NAME_PLAIN)
            vorn_error_noreturn(E_COMPILE_ERROR, "Type declaration '%s' must be unqualified",
                                vorn_string_tolower(name)->bytes);
        info->type = vorn_type::of(builtin.code, allow_null);
        return;
    }
    // A nonzero kind means a name such as `self`, which is checked against the current scope and
    // kept as written. Other names are resolved first: inside namespace A, `Foo` becomes `A\Foo`.
    if (int kind = vorn_class_name_node_fetch_kind(ast)) {
        vorn_check_class_fetch_in_scope(kind);
        // The tree keeps its own string, so the type takes a copy.
        name = vorn_string_copy(name);
    } else {
        name = vorn_qualify_class_name_node(ast);
        vorn_check_reserved_class_name(name);
    }
    info->type = vorn_type::of_class(name, allow_null);
}

void vorn_gen_params(vorn_ast* params, vorn_ast* return_type_ast) {
    vorn_op_array* code = vorn_active_code();
    vorn_ast_list* list = vorn_ast_as_list(params);
    // With neither parameters nor a return type, arg_info and the counts stay as init_op_array
    // left them.
    if (!return_type_ast && !list->children) return;
    auto info = emalloc_array<vorn_arg_info>(size_t{list->children} + (return_type_ast ? 1 : 0));
    // The return type takes the element before the first parameter. For `f($a, $b): int` three
    // elements are allocated and arg_info points to the second, so $a is arg_info[0] and the
    // return type arg_info[-1]. Whoever frees the array has to step back by one when there is a
    // return type.
    if (return_type_ast) return_type(info++, return_type_ast);
    for (uint32_t i = 0; i < list->children; ++i) parameter(info + i, list->child[i], i + 1);
    // The variadic parameter isn't counted, though it has an element: `f($a, ...$rest)` has
    // arg_count 1, and arg_info[1] describes $rest.
    code->arg_count = list->children - (code->fn_flags & VORN_FN_VARIADIC ? 1 : 0);
    code->arg_info = info;
    // This comes last, as it works on the op array that now has its arg_count and arg_info.
    vorn_set_function_arg_flags(reinterpret_cast<vorn_function*>(code));
}

void vorn_gen_function_declaration(vnode* result, vorn_ast* ast) {
    vorn_ast_decl* declaration = vorn_ast_as_decl(ast);
    vorn_op_array* outer = vorn_active_code();
    auto* code = static_cast<vorn_op_array*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_op_array)));
    init_op_array(code, VORN_USER_FUNCTION, 64);
    // Strictness is inherited from the surrounding code. The declaration's own flags must be in
    // place before the body is compiled, because function_body, return_type and yield read the
    // generator and by-reference flags from the op array.
    code->fn_flags |= (outer->fn_flags & VORN_FN_STRICT_TYPES) | declaration->flags;
    code->line_start = declaration->start_lineno;
    code->line_end = declaration->end_lineno;
    if (declaration->doc_comment) code->doc_comment = vorn_string_copy(declaration->doc_comment);
    if (declaration->kind == VORN_AST_CLOSURE) code->fn_flags |= VORN_FN_CLOSURE;
    if (declaration->kind == VORN_AST_METHOD_DECLARATION) {
        vorn_begin_method_declaration(code, declaration->name, declaration->child[2] != nullptr);
    } else {
        // The declaration and the bindings of a closure are instructions of the surrounding code,
        // so both are written while that code is still active. bind_uses needs the operand that
        // declare_function has just put into result.
        declare_function(result, code, declaration);
        if (declaration->child[1]) bind_uses(result, code, declaration->child[1]);
    }

    vorn_op_array_context context;
    // From here on everything is emitted into the new function. outer stays in a local variable,
    // so functions declared inside functions unwind in the right order.
    compiler_globals.active_op_array = code;
    vorn_enter_op_array_context(&context);
    vorn_begin_code();
    function_body(declaration);
    // The op array is finished while its own context is still in force, before the state of the
    // surrounding code comes back.
    pass_two(code);
    vorn_leave_op_array_context(&context);
    vorn_end_code();
    // The active op array is switched back by hand, just as it was set; without this the rest of
    // the surrounding code would be appended to the finished function.
    compiler_globals.active_op_array = outer;
}
