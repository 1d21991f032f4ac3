// Constants, class constants and magic constants: their values when the compiler knows them, else the instructions that
// find them.
#include <unistd.h>

#include "Vorn/runtime/vorn_constants.h"
#include "vorn_gen.h"
#include "vorn_language_scanner.h"

namespace {

vorn_op_array* active() { return compiler_globals.active_op_array; }

bool has_option(uint32_t option) { return compiler_globals.compiler_options & option; }

// What outlives the request is copied, and the rest has its reference count raised.
void copy_known(vval* to, const vval* from) {
    vval_move(to, from);
    if (!from->is_counted()) return;
    if (from->counted->has(GC_FLAG_PERSISTENT)) vval_copy_ctor_func(to);
    else vval_hold(to);
}

bool is_class_keyword(vorn_ast* name) {
    return name->kind == VORN_AST_VVAL && vorn_ast_get_vval(name)->is_string() &&
           vorn_string_equals_ci(vorn_ast_get_str(name), "class");
}

[[noreturn]] void report_dynamic_class_name() {
    vorn_error_noreturn(E_COMPILE_ERROR, "Dynamic class names are not allowed in compile-time ::class fetch");
}

// Closures can be bound to another class, and a trait's code runs in the classes that use it.
bool is_scope_known() {
    if (active()->fn_flags & VORN_FN_CLOSURE) return false;
    if (vorn_class_entry* ce = compiler_globals.active_class_entry) return !ce->has(VORN_CLASS_TRAIT);
    return active()->name;
}

void set_name(vval* value, vorn_string* name) { value->set_string(name ? vorn_string_copy(name) : vorn_empty_string); }

} // namespace

vorn_constant* vorn_lookup_reserved_constant(const char* name, size_t length) {
    auto* constant =
        static_cast<vorn_constant*>(vorn_hash_find_ptr_lowercase(executor_globals.constant_table, name, length));
    if (!constant || constant->flags() & VORN_CONST_CASE_SENSITIVE || !(constant->flags() & VORN_CONST_COMPILE_TIME))
        return nullptr;
    return constant;
}

static bool may_substitute(const vorn_constant* constant) {
    bool persistent = constant->flags() & VORN_CONST_PERSISTENT;
    bool cacheable = !(constant->flags() & VORN_CONST_NO_FILE_CACHE) || !has_option(VORN_COMPILE_WITH_FILE_CACHE);
    if (persistent && cacheable && !has_option(VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION)) return true;
    return constant->value.tag < VVAL_OBJECT && !has_option(VORN_COMPILE_NO_CONSTANT_SUBSTITUTION);
}

bool vorn_try_eval_constant(vval* value, vorn_string* name, bool fully_qualified) {
    auto* constant = vorn_hash_find_ptr<vorn_constant>(executor_globals.constant_table, name);
    if (!constant || !may_substitute(constant)) {
        std::string_view wanted = vorn_view(name);
        if (!fully_qualified) wanted.remove_prefix(wanted.rfind('\\') + 1);
        constant = vorn_lookup_reserved_constant(wanted.data(), wanted.size());
        if (!constant) return false;
    }
    copy_known(value, &constant->value);
    return true;
}

bool vorn_try_eval_class_constant(vval* value, vorn_string* class_name, vorn_string* name) {
    vorn_class_entry *active_class = compiler_globals.active_class_entry, *ce = nullptr;
    int kind = vorn_class_name_fetch_kind(class_name);
    if (kind == CLASS_FETCH_SELF) {
        if (is_scope_known()) ce = active_class;
    } else if (kind == CLASS_FETCH_BY_NAME) {
        if (active_class && vorn_string_equals_ci(class_name, active_class->name)) ce = active_class;
        else if (!has_option(VORN_COMPILE_NO_CONSTANT_SUBSTITUTION))
            ce = static_cast<vorn_class_entry*>(
                vorn_hash_find_ptr_lowercase(compiler_globals.class_table, class_name->bytes, class_name->len));
    }
    if (!ce || has_option(VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION)) return false;
    auto* constant = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
    if (!constant || !vorn_verify_const_access(constant, active_class) || constant->value.tag >= VVAL_OBJECT)
        return false;
    copy_known(value, &constant->value);
    return true;
}

bool vorn_try_resolve_class_name_constant(vval* value, vorn_ast* class_name, vorn_ast* name, bool constant_context) {
    if (!is_class_keyword(name)) return false;
    if (class_name->kind != VORN_AST_VVAL) report_dynamic_class_name();
    if (!vorn_ast_get_vval(class_name)->is_string()) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");
    int kind = vorn_class_name_node_fetch_kind(class_name);
    vorn_check_class_fetch_in_scope(kind);
    value->set_null(); // found at run time
    switch (kind) {
    case CLASS_FETCH_BY_NAME: value->set_string(vorn_qualify_class_name_node(class_name)); break;
    case CLASS_FETCH_SELF:
        if (compiler_globals.active_class_entry && is_scope_known())
            value->set_string(vorn_string_copy(compiler_globals.active_class_entry->name));
        break;
    default:
        if (constant_context)
            vorn_error_noreturn(E_COMPILE_ERROR, "%s::class cannot be used for compile-time class name resolution",
                                kind == CLASS_FETCH_STATIC ? "static" : "parent");
    }
    return true;
}

size_t vorn_dirname(char* path, size_t length) {
    if (length == 0) return 0;
    std::string_view text(path, length);
    auto cut = [&](size_t last) { // behind this character
        path[last + 1] = 0;
        return last + 1;
    };
    size_t last = text.find_last_not_of('/');
    if (last == text.npos) return cut(0);
    size_t slash = text.rfind('/', last);
    if (slash == text.npos) {
        path[0] = '.';
        return cut(0);
    }
    last = text.find_last_not_of('/', slash);
    return cut(last == text.npos ? 0 : last);
}

static vorn_string* compiled_directory() {
    vorn_string* directory = vorn_string_init(vorn_view(compiler_globals.compiled_filename));
    directory->len = vorn_dirname(directory->bytes, directory->len);
    char current[4096];
    if (vorn_string_equals(directory, ".") && getcwd(current, sizeof current)) {
        vorn_string_release(directory);
        return vorn_string_init(current);
    }
    return directory;
}

bool vorn_try_eval_magic_constant(vval* value, vorn_ast* ast) {
    vorn_string* function = active()->name;
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    switch (ast->attr) {
    case T_LINE: value->set_long(ast->lineno); break;
    case T_FILE: set_name(value, compiler_globals.compiled_filename); break;
    case T_DIR: value->set_string(compiled_directory()); break;
    case T_CLASS_C:
        if (ce && ce->has(VORN_CLASS_TRAIT)) return false; // the class that uses it
        set_name(value, ce ? ce->name : nullptr);
        break;
    case T_TRAIT_C: set_name(value, ce && ce->has(VORN_CLASS_TRAIT) ? ce->name : nullptr); break;
    case T_METHOD_C:
        if ((function && !active()->scope) || active()->fn_flags & VORN_FN_CLOSURE || !ce) set_name(value, function);
        else if (function) value->set_string(vorn_string_concat(vorn_view(ce->name), "::", vorn_view(function)));
        else set_name(value, ce->name);
        break;
    case T_FUNC_C: set_name(value, function); break;
    default: set_name(value, compiler_globals.file_context.current_namespace);
    }
    return true;
}

static vorn_op* emit_fetch(vnode* result, uint8_t opcode) {
    return vorn_emit_instruction_tmp(result, opcode, nullptr, nullptr);
}

// The statement that ends the file's code, or null.
static vorn_ast* halt_statement() {
    vorn_ast* last = compiler_globals.ast;
    while (last && last->kind == VORN_AST_STATEMENT_LIST) {
        vorn_ast_list* list = vorn_ast_as_list(last);
        last = list->children ? list->child[list->children - 1] : nullptr;
    }
    return last && last->kind == VORN_AST_HALT_COMPILER ? last : nullptr;
}

void vorn_gen_constant(vnode* result, vorn_ast* ast) {
    vorn_ast* name_leaf = ast->child[0];
    bool fully_qualified;
    vorn_string* name = vorn_qualify_constant_name(vorn_ast_get_str(name_leaf), name_leaf->attr, &fully_qualified);
    constexpr std::string_view halt_offset = "__COMPILER_HALT_OFFSET__";
    if (vorn_string_equals(name, halt_offset) ||
        (name_leaf->attr != NAME_RELATIVE && vorn_string_equals(vorn_ast_get_str(name_leaf), halt_offset))) {
        if (vorn_ast* halt = halt_statement()) {
            vorn_string_release(name);
            *result = vorn_long_operand(vorn_ast_get_vval(halt->child[0])->num);
            return;
        }
    }
    vval value{};
    if (vorn_try_eval_constant(&value, name, fully_qualified)) {
        *result = vorn_constant_operand(value);
    } else {
        bool falls_back = !fully_qualified && compiler_globals.file_context.current_namespace;
        vorn_op* op = emit_fetch(result, VORN_FETCH_CONSTANT);
        op->op1 =
            (fully_qualified ? 0 : uint32_t{CONSTANT_UNQUALIFIED}) | (falls_back ? uint32_t{CONSTANT_IN_NAMESPACE} : 0);
        op->op2_type = OPERAND_CONST;
        op->op2 = vorn_literal_add_constant_name(active(), name, falls_back);
        op->extended_value = vorn_new_cache_slot();
    }
    vorn_string_release(name);
}

// As written for self, parent and static, else the full name. The string is the caller's.
static vorn_string* class_name_of(vorn_ast* leaf) {
    if (vorn_ast_get_vval(leaf)->is_string() && vorn_class_name_node_fetch_kind(leaf))
        return vorn_string_copy(vorn_ast_get_str(leaf));
    return vorn_qualify_class_name_node(leaf);
}

bool vorn_try_fold_class_constant(vval* value, vorn_ast* ast) {
    vorn_ast *class_leaf = ast->child[0], *name = ast->child[1];
    if (is_class_keyword(name)) report_dynamic_class_name();
    if (class_leaf->kind != VORN_AST_VVAL || name->kind != VORN_AST_VVAL || !vorn_ast_get_vval(name)->is_string())
        return false;
    vorn_string* class_name = class_name_of(class_leaf);
    bool known = vorn_try_eval_class_constant(value, class_name, vorn_ast_get_str(name));
    vorn_string_release(class_name);
    return known;
}

void vorn_gen_class_constant(vnode* result, vorn_ast* ast) {
    vval value{};
    if (vorn_try_resolve_class_name_constant(&value, ast->child[0], ast->child[1], false)) {
        if (value.is_null())
            emit_fetch(result, VORN_FETCH_CLASS_NAME)->op1 =
                vorn_class_name_fetch_kind(vorn_ast_get_str(ast->child[0]));
        else *result = vorn_constant_operand(value);
        return;
    }
    vorn_fold_constant_expression(&ast->child[0]);
    vorn_fold_constant_expression(&ast->child[1]);
    if (vorn_try_fold_class_constant(&value, ast)) {
        *result = vorn_constant_operand(value);
        return;
    }
    vnode class_operand, name;
    vorn_gen_class_ref(&class_operand, ast->child[0], CLASS_FETCH_EXCEPTION);
    vorn_gen_expr(&name, ast->child[1]);
    vorn_op* op = vorn_emit_instruction_tmp(result, VORN_FETCH_CLASS_CONSTANT, nullptr, &name);
    if (class_operand.op_type == OPERAND_CONST) {
        op->op1_type = OPERAND_CONST;
        op->op1 = vorn_literal_add_name_pair(active(), class_operand.constant.str);
        vorn_string_release(class_operand.constant.str);
    } else {
        vorn_set_op1(op, &class_operand);
    }
    op->extended_value = vorn_new_cache_slot(16);
}

void vorn_gen_magic_constant(vnode* result, vorn_ast* ast) {
    vval value{};
    if (vorn_try_eval_magic_constant(&value, ast)) *result = vorn_constant_operand(value);
    else emit_fetch(result, VORN_FETCH_CLASS_NAME)->op1 = CLASS_FETCH_SELF;
}

void vorn_gen_halt_compiler(vorn_ast* ast) {
    const vorn_file_context& file = compiler_globals.file_context;
    if (file.has_bracketed_namespaces && file.in_namespace)
        vorn_error_noreturn(E_COMPILE_ERROR, "__HALT_COMPILER() can only be used from the outermost scope");
    constexpr std::string_view halt_offset = "__COMPILER_HALT_OFFSET__";
    vorn_string* filename = compiler_globals.compiled_filename;
    vorn_string* name =
        vorn_mangle_property_name(halt_offset.data(), halt_offset.size(), filename->bytes, filename->len, false);
    vorn_register_long_constant(name->bytes, name->len, vorn_ast_get_vval(ast->child[0])->num,
                                VORN_CONST_CASE_SENSITIVE, 0);
    vorn_string_release(name);
}
