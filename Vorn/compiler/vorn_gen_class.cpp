// Classes, interfaces and traits: the record, what its body declares, and the instructions that bind it.
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_inheritance.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/runtime/vorn_api.h"
#include "vorn_gen_tree.h"
#include "vorn_language_scanner.h"

namespace {

vorn_class_entry* active_class() { return compiler_globals.active_class_entry; }

vorn_string* doc_comment_of(vorn_ast* leaf) { return leaf ? vorn_string_copy(vorn_ast_get_str(leaf)) : nullptr; }

vorn_string* interned_name(vorn_ast* leaf) {
    vorn_intern_leaf(vorn_ast_get_vval(leaf));
    return vorn_ast_get_str(leaf);
}

void refuse_modifier(bool found, const char* word, const char* what) {
    if (found) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as %s modifier", word, what);
}

} // namespace

void vorn_gen_property_declarations(vorn_ast* ast) {
    vorn_class_entry* ce = active_class();
    uint32_t modifiers = ast->attr;
    if (ce->has(VORN_CLASS_INTERFACE)) vorn_compile_error("Interfaces may not include member variables");
    if (modifiers & VORN_FN_ABSTRACT) vorn_compile_error("Properties cannot be declared abstract");
    vorn_ast_list* list = vorn_ast_as_list(ast);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* property = list->child[i];
        vorn_string* name = interned_name(property->child[0]);
        if (modifiers & VORN_FN_FINAL)
            vorn_error_noreturn(E_COMPILE_ERROR,
                                "Cannot declare property %s::$%s final, the final modifier is allowed only for methods "
                                "and classes",
                                ce->name->bytes, name->bytes);
        if (vorn_hash_exists(&ce->properties_info, name))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot redeclare %s::$%s", ce->name->bytes, name->bytes);
        vval value{};
        if (property->child[1]) vorn_constant_expression_to_value(&value, property->child[1]);
        else value.set_null();
        vorn_declare_property_ex(ce, name, &value, modifiers, doc_comment_of(property->child[2]));
    }
}

void vorn_gen_class_constant_declarations(vorn_ast* ast) {
    vorn_class_entry* ce = active_class();
    if (ce->has(VORN_CLASS_TRAIT)) vorn_compile_error("Traits cannot have constants");
    vorn_ast_list* list = vorn_ast_as_list(ast);
    refuse_modifier(ast->attr & VORN_FN_STATIC, "static", "constant");
    refuse_modifier(ast->attr & VORN_FN_ABSTRACT, "abstract", "constant");
    refuse_modifier(ast->attr & VORN_FN_FINAL, "final", "constant");
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* constant = list->child[i];
        vorn_string* name = interned_name(constant->child[0]);
        vval value{};
        vorn_constant_expression_to_value(&value, constant->child[1]);
        vorn_declare_class_constant_ex(ce, name, &value, ast->attr, doc_comment_of(constant->child[2]));
    }
}

static uint32_t refuse(const char* message) {
    vorn_throw_exception(vorn_ce_compile_error, message, 0);
    return 0;
}

uint32_t vorn_add_class_modifier(uint32_t flags, uint32_t added) {
    uint32_t both = flags | added;
    if (flags & added & VORN_CLASS_EXPLICIT_ABSTRACT) return refuse("Multiple abstract modifiers are not allowed");
    if (flags & added & VORN_CLASS_FINAL) return refuse("Multiple final modifiers are not allowed");
    if (both & VORN_CLASS_EXPLICIT_ABSTRACT && both & VORN_CLASS_FINAL)
        return refuse("Cannot use the final modifier on an abstract class");
    return both;
}

uint32_t vorn_add_member_modifier(uint32_t flags, uint32_t added) {
    uint32_t both = flags | added;
    if (flags & VORN_FN_VISIBILITY && added & VORN_FN_VISIBILITY)
        return refuse("Multiple access type modifiers are not allowed");
    if (flags & added & VORN_FN_ABSTRACT) return refuse("Multiple abstract modifiers are not allowed");
    if (flags & added & VORN_FN_STATIC) return refuse("Multiple static modifiers are not allowed");
    if (flags & added & VORN_FN_FINAL) return refuse("Multiple final modifiers are not allowed");
    if (both & VORN_FN_ABSTRACT && both & VORN_FN_FINAL)
        return refuse("Cannot use the final modifier on an abstract class member");
    return both;
}

namespace {

using method_slot = vorn_function* vorn_class_entry::*;

// Methods that the engine calls itself.
struct magic_method {
    std::string_view lower_name;
    method_slot slot;    // null: found by name
    const char* written; // in the warning; null: visibility is free
    uint32_t class_flags;
};
constexpr magic_method magic_methods[] = {
    {"__construct", &vorn_class_entry::constructor, nullptr, 0},
    {"__destruct", &vorn_class_entry::destructor, nullptr, 0},
    {"__clone", &vorn_class_entry::clone, nullptr, 0},
    {"__call", &vorn_class_entry::magic_call, "__call", 0},
    {"__callstatic", &vorn_class_entry::magic_callstatic, "__callStatic", 0},
    {"__get", &vorn_class_entry::magic_get, "__get", VORN_CLASS_USES_GUARDS},
    {"__set", &vorn_class_entry::magic_set, "__set", VORN_CLASS_USES_GUARDS},
    {"__unset", &vorn_class_entry::magic_unset, "__unset", VORN_CLASS_USES_GUARDS},
    {"__isset", &vorn_class_entry::magic_isset, "__isset", VORN_CLASS_USES_GUARDS},
    {"__tostring", &vorn_class_entry::magic_tostring, "__toString", 0},
    {"__invoke", nullptr, "__invoke", 0},
    {"__debuginfo", &vorn_class_entry::magic_debuginfo, "__debugInfo", 0},
};

void warn_about_visibility(const magic_method& magic, uint32_t flags) {
    if (!magic.written) return;
    bool wants_static = magic.slot == &vorn_class_entry::magic_callstatic;
    if (flags & VORN_FN_PUBLIC && wants_static == !!(flags & VORN_FN_STATIC)) return;
    vorn_error(E_WARNING, "The magic method %s() must have public visibility and %s static", magic.written,
               wants_static ? "be" : "cannot be");
}

void recognise_method(vorn_class_entry* ce, vorn_function* method, vorn_string* lower_name) {
    uint32_t& flags = method->common.fn_flags;
    bool is_interface = ce->has(VORN_CLASS_INTERFACE);
    for (const magic_method& magic : magic_methods) {
        if (vorn_view(lower_name) != magic.lower_name) continue;
        if (!is_interface) {
            if (magic.slot) ce->*magic.slot = method;
            ce->ce_flags |= magic.class_flags;
        }
        return warn_about_visibility(magic, flags);
    }
    if (is_interface) return;
    if (!ce->has(VORN_CLASS_TRAIT) && vorn_string_equals_ci(ce->name, lower_name)) {
        if (!ce->constructor) ce->constructor = method; // in the old style, until __construct comes
    } else if (!(flags & VORN_FN_STATIC)) {
        flags |= VORN_FN_ALLOW_STATIC;
    }
}

} // namespace

void vorn_begin_method_declaration(vorn_op_array* op_array, vorn_string* name, bool has_body) {
    vorn_class_entry* ce = active_class();
    const char *class_name = ce->name->bytes, *method_name = name->bytes;
    uint32_t& flags = op_array->fn_flags;
    bool is_interface = ce->has(VORN_CLASS_INTERFACE);
    if (is_interface) {
        if (!(flags & VORN_FN_PUBLIC) || flags & (VORN_FN_FINAL | VORN_FN_ABSTRACT))
            vorn_error_noreturn(E_COMPILE_ERROR, "Access type for interface method %s::%s() must be omitted",
                                class_name, method_name);
        flags |= VORN_FN_ABSTRACT;
    }
    if (flags & VORN_FN_ABSTRACT) {
        const char* kind = is_interface ? "Interface" : "Abstract";
        if (flags & VORN_FN_PRIVATE)
            vorn_error_noreturn(E_COMPILE_ERROR, "%s function %s::%s() cannot be declared private", kind, class_name,
                                method_name);
        if (has_body)
            vorn_error_noreturn(E_COMPILE_ERROR, "%s function %s::%s() cannot contain body", kind, class_name,
                                method_name);
        ce->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT;
    } else if (!has_body) {
        vorn_error_noreturn(E_COMPILE_ERROR, "Non-abstract method %s::%s() must contain body", class_name, method_name);
    }

    op_array->scope = ce;
    op_array->name = vorn_string_copy(name);
    vorn_string* lower_name = vorn_new_interned_string(vorn_string_tolower(name));
    if (!vorn_hash_add_ptr(&ce->function_table, lower_name, op_array))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot redeclare %s::%s()", class_name, method_name);
    recognise_method(ce, reinterpret_cast<vorn_function*>(op_array), lower_name);
}

// An instruction that binds a class to the one that is being declared; nothing waits for it.
static void bind_class(uint8_t opcode, const vnode* class_operand, vorn_ast* name_ast) {
    vorn_op* op = vorn_next_instruction(vorn_active_code());
    op->opcode = opcode;
    vorn_set_op1(op, class_operand);
    vnode name = vorn_string_operand(vorn_qualify_class_name_node(name_ast));
    vorn_set_name_operand(&op->op2, &op->op2_type, &name);
}

void vorn_gen_implements(vnode* class_operand, vorn_ast* names) {
    vorn_ast_list* list = vorn_ast_as_list(names);
    for (uint32_t i = 0; i < list->children; ++i) {
        if (vorn_class_name_node_fetch_kind(list->child[i]))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as interface name as it is reserved",
                                vorn_ast_get_str(list->child[i])->bytes);
        bind_class(VORN_ADD_INTERFACE, class_operand, list->child[i]);
        ++active_class()->num_interfaces;
    }
}

namespace {

// Appends to a null-terminated list of pointers.
template <class T> void vorn_list_append(T**& list, T* item) {
    size_t length = 0;
    if (list)
        while (list[length]) ++length;
    list = erealloc_array(list, length + 2);
    list[length] = item;
    list[length + 1] = nullptr;
}

vorn_trait_method_reference method_reference(vorn_ast* ast) {
    vorn_ast *class_ast = ast->child[0], *method_ast = ast->child[1];
    return {vorn_string_copy(vorn_ast_get_str(method_ast)),
            class_ast ? vorn_qualify_class_name_node(class_ast) : nullptr};
}

void trait_precedence(vorn_ast* ast) {
    vorn_ast_list* names = vorn_ast_as_list(ast->child[1]);
    auto* rule = static_cast<vorn_trait_precedence*>(
        _safe_emalloc(names->children, sizeof(vorn_string*), sizeof(vorn_trait_precedence)));
    rule->trait_method = method_reference(ast->child[0]);
    rule->num_excludes = names->children;
    for (uint32_t i = 0; i < names->children; ++i)
        rule->exclude_class_names[i] = vorn_qualify_class_name_node(names->child[i]);
    vorn_list_append(active_class()->trait_precedences, rule);
}

void trait_alias(vorn_ast* ast) {
    refuse_modifier(ast->attr == VORN_FN_STATIC, "static", "method");
    refuse_modifier(ast->attr == VORN_FN_ABSTRACT, "abstract", "method");
    refuse_modifier(ast->attr == VORN_FN_FINAL, "final", "method");
    auto* rule = emalloc<vorn_trait_alias>();
    rule->trait_method = method_reference(ast->child[0]);
    rule->modifiers = ast->attr;
    rule->alias = ast->child[1] ? vorn_string_copy(vorn_ast_get_str(ast->child[1])) : nullptr;
    vorn_list_append(active_class()->trait_aliases, rule);
}

} // namespace

void vorn_gen_trait_use(vorn_ast* ast) {
    vorn_class_entry* ce = active_class();
    vorn_ast_list* traits = vorn_ast_as_list(ast->child[0]);
    for (uint32_t i = 0; i < traits->children; ++i) {
        const char* name = vorn_ast_get_str(traits->child[i])->bytes;
        if (ce->has(VORN_CLASS_INTERFACE))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use traits inside of interfaces. %s is used in %s", name,
                                ce->name->bytes);
        if (vorn_class_name_node_fetch_kind(traits->child[i]))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as trait name as it is reserved", name);
        bind_class(VORN_ADD_TRAIT, &compiler_globals.file_context.implementing_class, traits->child[i]);
        ++ce->num_traits;
    }
    if (!ast->child[1]) return;
    vorn_ast_list* rules = vorn_ast_as_list(ast->child[1]);
    for (uint32_t i = 0; i < rules->children; ++i)
        (rules->child[i]->kind == VORN_AST_TRAIT_PRECEDENCE ? trait_precedence : trait_alias)(rules->child[i]);
}

namespace {

// Tells where the class is declared, and in which text: a file that is included again finds its class, while other code
// that happens to be evaluated at the same place gets its own. All of the text counts, for its namespaces, imports and
// directives.
vorn_string* anonymous_name(const vorn_ast_decl* declaration) {
    size_t& text = compiler_globals.file_context.source_hash;
    if (!text)
        text = std::hash<std::string_view>{}({reinterpret_cast<const char*>(language_scanner_globals.script_org),
                                              language_scanner_globals.script_org_size});
    auto place = static_cast<size_t>(declaration->lex_pos - language_scanner_globals.yy_start);
    smart_str name{};
    smart_str_append(&name, "class@anonymous");
    smart_str_append(&name, '\0');
    smart_str_append(&name, vorn_active_code()->filename);
    smart_str_append_printf(&name, "0x%zx-%zx", place, text);
    return vorn_new_interned_string(smart_str_extract(&name));
}

vorn_string* class_name(const vorn_ast_decl* declaration) {
    if (active_class()) vorn_compile_error("Class declarations may not be nested");
    vorn_string* written = declaration->name;
    vorn_check_reserved_class_name(written);
    vorn_string* name = vorn_new_interned_string(vorn_prefix_with_namespace(written));
    if (vorn_array* imports = compiler_globals.file_context.imports) {
        auto* import =
            static_cast<const vorn_string*>(vorn_hash_find_ptr_lowercase(imports, written->bytes, written->len));
        if (import && !vorn_string_equals_ci(name, import))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare class %s because the name is already in use",
                                name->bytes);
    }
    return name;
}

// The qualified name of the class that is extended.
vorn_string* parent_name(vorn_ast* ast) {
    if (ast->kind == VORN_AST_VVAL && vorn_ast_get_vval(ast)->is_string() && vorn_class_name_node_fetch_kind(ast))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as class name as it is reserved",
                            vorn_ast_get_str(ast)->bytes);
    vnode name;
    vorn_gen_expr(&name, ast);
    if (!vorn_is_constant(name) || !name.constant.is_string()) vorn_compile_error("Illegal class name");
    vorn_string* qualified = vorn_qualify_class_name(
        name.constant.str, ast->kind == VORN_AST_VVAL ? ast->attr : uint16_t{NAME_FULLY_QUALIFIED});
    vval_release_nogc(&name.constant);
    return qualified;
}

void on_class(uint8_t opcode, const vnode* class_operand) {
    vorn_emit_instruction(nullptr, opcode, class_operand, nullptr);
}

// The class is there already, since its file was included before: what the body would have bound is bound again.
void bind_again(const vorn_class_entry* ce, const vnode* class_operand, vorn_ast* interfaces, vorn_ast* body) {
    vorn_ast_list* members = vorn_ast_as_list(body);
    for (uint32_t i = 0; i < members->children; ++i) {
        if (!members->child[i] || members->child[i]->kind != VORN_AST_TRAIT_USE) continue;
        vorn_ast_list* traits = vorn_ast_as_list(members->child[i]->child[0]);
        for (uint32_t k = 0; k < traits->children; ++k) bind_class(VORN_ADD_TRAIT, class_operand, traits->child[k]);
    }
    if (ce->has(VORN_CLASS_USES_TRAITS)) on_class(VORN_BIND_TRAITS, class_operand);
    if (!interfaces) return;
    vorn_ast_list* list = vorn_ast_as_list(interfaces);
    for (uint32_t i = 0; i < list->children; ++i) bind_class(VORN_ADD_INTERFACE, class_operand, list->child[i]);
    on_class(VORN_VERIFY_ABSTRACT_CLASS, class_operand);
}

void discard_class(vorn_class_entry* ce) {
    vval unneeded;
    unneeded.set_ptr(ce);
    destroy_vorn_class(&unneeded);
}

void check_special_method(const vorn_class_entry* ce, vorn_function* method, const char* kind) {
    if (!method) return;
    const char *class_name = ce->name->bytes, *name = method->common.name->bytes;
    if (method->has(VORN_FN_STATIC))
        vorn_error_noreturn(E_COMPILE_ERROR, "%s %s::%s() cannot be static", kind, class_name, name);
    if (!method->has(VORN_FN_HAS_RETURN_TYPE)) return;
    if (method == ce->clone)
        vorn_error_noreturn(E_COMPILE_ERROR, "%s::%s() cannot declare a return type", class_name, name);
    vorn_error_noreturn(E_COMPILE_ERROR, "%s %s::%s() cannot declare a return type", kind, class_name, name);
}

void check_special_methods(vorn_class_entry* ce) {
    if (ce->constructor) ce->constructor->common.fn_flags |= VORN_FN_CONSTRUCTOR;
    check_special_method(ce, ce->constructor, "Constructor");
    if (ce->destructor) ce->destructor->common.fn_flags |= VORN_FN_DESTRUCTOR;
    check_special_method(ce, ce->destructor, "Destructor");
    check_special_method(ce, ce->clone, "Clone method");
}

// Traits and interfaces are found when the declaration runs.
void bind_traits_and_interfaces(vorn_class_entry* ce, vnode* class_operand, vorn_ast* interfaces, bool has_parent) {
    if (ce->num_traits) {
        ce->num_traits = 0;
        ce->traits = nullptr;
        ce->ce_flags |= VORN_CLASS_USES_TRAITS | VORN_CLASS_LACKS_TRAITS;
        on_class(VORN_BIND_TRAITS, class_operand);
    }
    bool must_be_whole = !ce->has(VORN_CLASS_INTERFACE | VORN_CLASS_EXPLICIT_ABSTRACT);
    if (interfaces) vorn_gen_implements(class_operand, interfaces);
    if (must_be_whole && (interfaces || has_parent)) vorn_check_abstract_methods(ce);
    if (must_be_whole && interfaces) on_class(VORN_VERIFY_ABSTRACT_CLASS, class_operand);
    if (ce->num_interfaces) {
        ce->num_interfaces = 0;
        ce->interfaces = nullptr;
        ce->ce_flags |= VORN_CLASS_IMPLEMENTS_INTERFACES;
    }
}

} // namespace

void vorn_gen_class_declaration(vorn_ast* ast) {
    vorn_ast_decl* declaration = vorn_ast_as_decl(ast);
    vorn_ast *parent_ast = declaration->child[0], *interfaces = declaration->child[1];
    bool is_anonymous = declaration->flags & VORN_CLASS_ANONYMOUS;
    vorn_string* name = is_anonymous ? anonymous_name(declaration) : class_name(declaration);
    vorn_string* lower_name = vorn_new_interned_string(vorn_string_tolower(name));
    if (!is_anonymous) vorn_register_seen_symbol(lower_name, SYMBOL_CLASS);

    auto* ce = static_cast<vorn_class_entry*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_class_entry)));
    ce->type = VORN_USER_CLASS;
    ce->name = name;
    vorn_initialize_class_data(ce, true);
    ce->ce_flags |= declaration->flags;
    ce->info.user.filename = compiler_globals.compiled_filename;
    ce->info.user.line_start = declaration->start_lineno;
    ce->info.user.line_end = declaration->end_lineno;
    if (declaration->doc_comment) ce->info.user.doc_comment = vorn_string_copy(declaration->doc_comment);
    if (is_anonymous) {
        ce->serialize = vorn_class_serialize_deny;
        ce->unserialize = vorn_class_unserialize_deny;
    }

    vnode parent = vorn_no_operand(), class_operand, key = vorn_string_operand(lower_name);
    if (parent_ast) parent = vorn_string_operand(parent_name(parent_ast));
    vorn_op* op = vorn_next_instruction(vorn_active_code());
    vorn_make_result(op, &class_operand, OPERAND_VAR);
    vorn_set_op1(op, &key);
    if (is_anonymous) {
        op->opcode = parent_ast ? VORN_DECLARE_ANON_INHERITED_CLASS : VORN_DECLARE_ANON_CLASS;
    } else {
        op->opcode = parent_ast ? VORN_DECLARE_INHERITED_CLASS : VORN_DECLARE_CLASS;
        vorn_string* definition = vorn_build_runtime_definition_key(lower_name, declaration->lex_pos);
        vorn_literal_add_string(vorn_active_code(), definition);
        vorn_hash_update_ptr(compiler_globals.class_table, definition, ce);
    }
    if (parent_ast) vorn_set_name_operand(&op->op2, &op->op2_type, &parent);
    if (is_anonymous) {
        if (auto* known = vorn_hash_find_ptr<vorn_class_entry>(compiler_globals.class_table, lower_name)) {
            discard_class(ce);
            return bind_again(known, &class_operand, interfaces, declaration->child[2]);
        }
    }

    vorn_class_entry* outer_class = active_class();
    vnode outer_operand = compiler_globals.file_context.implementing_class;
    compiler_globals.active_class_entry = ce;
    compiler_globals.file_context.implementing_class = class_operand;
    vorn_gen_statement(declaration->child[2]);
    compiler_globals.vorn_lineno = declaration->start_lineno;
    if (!ce->num_traits) vorn_warn_old_style_constructor(ce);
    check_special_methods(ce);
    bind_traits_and_interfaces(ce, &class_operand, interfaces, parent_ast != nullptr);
    compiler_globals.file_context.implementing_class = outer_operand;
    compiler_globals.active_class_entry = outer_class;
    // Scripts can find it from now on, when it is whole. An error handler may have compiled the same text meanwhile.
    if (is_anonymous && !vorn_hash_add_ptr(compiler_globals.class_table, lower_name, ce)) discard_class(ce);
}
