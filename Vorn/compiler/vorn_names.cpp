// Names in scripts: namespaces, imports, self, parent and static.
#include "vorn_gen.h"

namespace {

vorn_file_context& file() { return compiler_globals.file_context; }

std::string_view last_part(const vorn_string* name) {
    std::string_view text = vorn_view(name);
    return text.substr(text.rfind('\\') + 1);
}

vorn_string* import_of(vorn_array* imports, std::string_view alias) {
    return static_cast<vorn_string*>(vorn_hash_find_ptr_lowercase(imports, alias.data(), alias.size()));
}

vorn_string* join(std::string_view a, std::string_view b) {
    return vorn_join_names(a.data(), a.size(), b.data(), b.size());
}

// "Alias\Rest" with the class import of the alias in its place, or null.
vorn_string* expand_first_part(vorn_string* name) {
    std::string_view text = vorn_view(name);
    size_t end = text.find('\\');
    if (!file().imports || end == text.npos) return nullptr;
    vorn_string* import = import_of(file().imports, text.substr(0, end));
    return import ? join(vorn_view(import), text.substr(end + 1)) : nullptr;
}

vorn_string* without_leading_backslash(vorn_string* name) {
    return name->bytes[0] == '\\' ? vorn_string_init(vorn_view(name).substr(1)) : vorn_string_copy(name);
}

} // namespace

extern "C" {

bool vorn_class_name_is_reserved(const vorn_string* name) {
    static constexpr std::string_view reserved[] = {"bool",   "false",  "float", "int",  "null",     "parent", "self",
                                                    "static", "string", "true",  "void", "iterable", "object"};
    std::string_view last = last_part(name);
    for (std::string_view word : reserved)
        if (vorn_equals_ci(last, word)) return true;
    return false;
}

void vorn_check_reserved_class_name(const vorn_string* name) {
    if (vorn_class_name_is_reserved(name))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as class name as it is reserved", name->bytes);
}

int vorn_class_name_fetch_kind(const vorn_string* name) {
    if (vorn_string_equals_ci(name, "self")) return CLASS_FETCH_SELF;
    if (vorn_string_equals_ci(name, "parent")) return CLASS_FETCH_PARENT;
    if (vorn_string_equals_ci(name, "static")) return CLASS_FETCH_STATIC;
    return CLASS_FETCH_BY_NAME;
}
}

int vorn_class_name_node_fetch_kind(vorn_ast* name) {
    return name->attr == NAME_FULLY_QUALIFIED ? int{CLASS_FETCH_BY_NAME}
                                              : vorn_class_name_fetch_kind(vorn_ast_get_str(name));
}

void vorn_check_class_fetch_in_scope(int fetch_kind) {
    const vorn_op_array* code = compiler_globals.active_op_array;
    if (fetch_kind == CLASS_FETCH_BY_NAME || compiler_globals.active_class_entry || !code->name ||
        code->fn_flags & VORN_FN_CLOSURE)
        return;
    static constexpr const char* words[] = {"", "self", "parent", "static"};
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"%s\" when no class scope is active", words[fetch_kind]);
}

vorn_string* vorn_qualify_class_name(vorn_string* name, uint16_t form) {
    if (form == NAME_RELATIVE) return vorn_prefix_with_namespace(name);
    if (form == NAME_FULLY_QUALIFIED || name->bytes[0] == '\\') {
        vorn_string* full = without_leading_backslash(name);
        if (vorn_class_name_fetch_kind(full))
            vorn_error_noreturn(E_COMPILE_ERROR, "'\\%s' is an invalid class name", full->bytes);
        return full;
    }
    if (vorn_string* full = expand_first_part(name)) return full;
    if (file().imports && vorn_view(name).find('\\') == std::string_view::npos)
        if (vorn_string* import = import_of(file().imports, vorn_view(name))) return vorn_string_copy(import);
    return vorn_prefix_with_namespace(name);
}

vorn_string* vorn_qualify_class_name_node(vorn_ast* name) {
    if (!vorn_ast_get_vval(name)->is_string()) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");
    return vorn_qualify_class_name(vorn_ast_get_str(name), name->attr);
}

static vorn_string* vorn_qualify_symbol_name(vorn_string* name, uint16_t form, bool* fully_qualified,
                                             bool case_sensitive, vorn_array* imports) {
    *fully_qualified = true;
    if (name->bytes[0] == '\\' || form == NAME_FULLY_QUALIFIED) return without_leading_backslash(name);
    if (form == NAME_RELATIVE) return vorn_prefix_with_namespace(name);
    if (imports) {
        auto* import =
            case_sensitive ? vorn_hash_find_ptr<vorn_string>(imports, name) : import_of(imports, vorn_view(name));
        if (import) return vorn_string_copy(import);
    }
    *fully_qualified = vorn_view(name).find('\\') != std::string_view::npos;
    if (vorn_string* full = expand_first_part(name)) return full;
    return vorn_prefix_with_namespace(name);
}

vorn_string* vorn_qualify_function_name(vorn_string* name, uint16_t form, bool* fully_qualified) {
    return vorn_qualify_symbol_name(name, form, fully_qualified, false, file().imports_function);
}

vorn_string* vorn_qualify_constant_name(vorn_string* name, uint16_t form, bool* fully_qualified) {
    return vorn_qualify_symbol_name(name, form, fully_qualified, true, file().imports_const);
}

bool vorn_gen_function_name_operand(vnode* result, vorn_ast* name) {
    bool fully_qualified;
    *result = vorn_string_operand(vorn_qualify_function_name(vorn_ast_get_str(name), name->attr, &fully_qualified));
    return !fully_qualified && file().current_namespace;
}

extern "C" {

vorn_string* vorn_string_concat3(const char* a, size_t a_length, const char* b, size_t b_length, const char* c,
                                 size_t c_length) {
    size_t length;
    if (__builtin_add_overflow(a_length, b_length, &length) || __builtin_add_overflow(length, c_length, &length))
        vorn_error_noreturn(E_ERROR, "String size overflow");
    vorn_string* joined = vorn_string_alloc(length);
    char* to = joined->bytes;
    for (std::string_view part : {std::string_view(a, a_length), {b, b_length}, {c, c_length}})
        if (part.size()) to = static_cast<char*>(mempcpy(to, part.data(), part.size()));
    return joined;
}

void* vorn_hash_find_ptr_lowercase(vorn_array* table, const char* name, size_t length) {
    char small[256];
    char* lower = length < sizeof small ? small : static_cast<char*>(_emalloc(length + 1)); // a NUL follows
    vorn_str_tolower_copy(lower, name, length);
    void* found = vorn_hash_str_find_ptr(table, {lower, length});
    if (lower != small) _efree(lower);
    return found;
}
}

vorn_string* vorn_join_names(const char* a, size_t a_length, const char* b, size_t b_length) {
    return vorn_string_concat({a, a_length}, "\\", {b, b_length});
}

vorn_string* vorn_prefix_with_namespace(vorn_string* name) {
    vorn_string* current = file().current_namespace;
    return current ? join(vorn_view(current), vorn_view(name)) : vorn_string_copy(name);
}

vorn_ast* vorn_append_name_segment(vorn_ast* left, vorn_ast* right) {
    vval* value = vorn_ast_get_vval(left);
    vorn_string *name = value->str, *segment = vorn_ast_get_str(right);
    size_t old = name->len;
    name = vorn_string_resize(name, old + 1 + segment->len);
    name->bytes[old] = '\\';
    std::memcpy(name->bytes + old + 1, segment->bytes, segment->len);
    value->set_new_string(name);
    vorn_string_release(segment);
    return left;
}

namespace {

void release_import(vval* value) { vorn_string_release(value->str); }

vorn_array*& imports_of(uint32_t kind) {
    return kind == SYMBOL_CLASS      ? file().imports
           : kind == SYMBOL_FUNCTION ? file().imports_function
                                     : file().imports_const;
}

[[noreturn]] void report_taken(uint32_t kind, const vorn_string* full_name, const vorn_string* alias) {
    const char* word = kind == SYMBOL_FUNCTION ? " function" : kind == SYMBOL_CONST ? " const" : "";
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use%s %s as %s because the name is already in use", word,
                        full_name->bytes, alias->bytes);
}

// The name under which the import is known. The string is the caller's.
vorn_string* alias_of(vorn_ast* declaration, uint32_t kind) {
    if (declaration->child[1]) return vorn_string_copy(vorn_ast_get_str(declaration->child[1]));
    vorn_string* full_name = vorn_ast_get_str(declaration->child[0]);
    std::string_view last = last_part(full_name);
    if (last.size() < full_name->len) return vorn_string_init(last);
    if (!file().current_namespace) {
        if (kind == SYMBOL_CLASS && last == "strict")
            vorn_error_noreturn(E_COMPILE_ERROR, "You seem to be trying to use a different language...");
        vorn_error(E_WARNING, "The use statement with non-compound name '%s' has no effect", full_name->bytes);
    }
    return vorn_string_copy(full_name);
}

// A symbol of this name is declared in the file: importing that very one does no harm.
void vorn_check_import_conflict(uint32_t kind, const vorn_string* full_name, const vorn_string* alias,
                                const vorn_string* declared) {
    if (!vorn_string_equals_ci(full_name, declared)) report_taken(kind, full_name, alias);
}

// The key under which the file's declarations of that name are remembered. The string is the caller's.
vorn_string* declaration_key(const vorn_string* lookup_name) {
    vorn_string* current = file().current_namespace;
    if (!current) return vorn_string_init(vorn_view(lookup_name));
    vorn_string* lower_namespace = vorn_string_tolower(current);
    vorn_string* key = join(vorn_view(lower_namespace), vorn_view(lookup_name));
    vorn_string_release(lower_namespace);
    return key;
}

} // namespace

void vorn_gen_use(vorn_ast* ast) {
    uint32_t kind = ast->attr;
    vorn_array*& imports = imports_of(kind);
    if (!imports) {
        imports = emalloc<vorn_array>();
        vorn_hash_init(imports, 8, release_import);
    }
    vorn_ast_list* list = vorn_ast_as_list(ast);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_string* full_name = vorn_ast_get_str(list->child[i]->child[0]);
        vorn_string* alias = alias_of(list->child[i], kind);
        vorn_string* lookup_name = kind == SYMBOL_CONST ? vorn_string_copy(alias) : vorn_string_tolower(alias);
        if (kind == SYMBOL_CLASS && vorn_class_name_is_reserved(alias))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use %s as %s because '%s' is a special class name",
                                full_name->bytes, alias->bytes, alias->bytes);
        vorn_string* key = declaration_key(lookup_name);
        vval* seen = vorn_hash_find(&file().seen_symbols, key);
        if (seen && seen->num & kind) vorn_check_import_conflict(kind, full_name, alias, key);
        vorn_string_release(key);
        if (!vorn_hash_add_ptr(imports, lookup_name, vorn_new_interned_string(vorn_string_copy(full_name))))
            report_taken(kind, full_name, alias);
        vorn_string_release(lookup_name);
        vorn_string_release(alias);
    }
}

void vorn_gen_group_use(vorn_ast* ast) {
    vorn_string* prefix = vorn_ast_get_str(ast->child[0]);
    vorn_ast_list* list = vorn_ast_as_list(ast->child[1]);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* declaration = list->child[i];
        vval* name = vorn_ast_get_vval(declaration->child[0]);
        vorn_string* full_name = join(vorn_view(prefix), vorn_view(name->str));
        vorn_string_release(name->str);
        name->set_new_string(full_name);
        vorn_ast* use = vorn_ast_create_list_1(VORN_AST_USE_LIST, declaration);
        use->attr = ast->attr ? ast->attr : declaration->attr;
        vorn_gen_use(use);
    }
}

void vorn_reset_import_tables() {
    for (uint32_t kind : {SYMBOL_CLASS, SYMBOL_FUNCTION, SYMBOL_CONST}) {
        vorn_array*& imports = imports_of(kind);
        if (!imports) continue;
        vorn_hash_destroy(imports);
        _efree(imports);
        imports = nullptr;
    }
}

void vorn_end_namespace() {
    file().in_namespace = false;
    vorn_reset_import_tables();
    vorn_string_release_maybe(file().current_namespace);
    file().current_namespace = nullptr;
}

void vorn_check_namespace_code() {
    if (file().has_bracketed_namespaces && !file().in_namespace)
        vorn_error_noreturn(E_COMPILE_ERROR, "No code may exist outside of namespace {}");
}

bool vorn_is_first_statement(vorn_ast* statement) {
    vorn_ast_list* file_statements = vorn_ast_as_list(compiler_globals.ast);
    for (uint32_t i = 0; i < file_statements->children; ++i) {
        if (file_statements->child[i] == statement) return true;
        if (!file_statements->child[i] || file_statements->child[i]->kind != VORN_AST_DECLARE) return false;
    }
    return false;
}
