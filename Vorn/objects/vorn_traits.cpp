// Traits: a class that uses them gets copies of their methods, as far as its rules let them in, and their properties.
#include "Vorn/runtime/vorn_api.h"
#include "linking.h"
#include "vorn_inheritance.h"

namespace {

// What binding needs to know from one trait to the next.
struct binding {
    vorn_class_entry* ce;
    vorn_array** exclusions;     // by trait: lower-case names of methods that aren't copied; null without any
    vorn_class_entry** resolved; // by alias rule: the trait that supplied the method
    vorn_array* overridden;      // methods that lost against the class's own, by lower-case name
};

vorn_array* new_table(vorn_dtor_func dtor) {
    auto* table = emalloc<vorn_array>();
    vorn_hash_init(table, 8, dtor);
    return table;
}

void free_table(vorn_array* table) {
    if (!table) return;
    vorn_hash_destroy(table);
    _efree(table);
}

uint32_t vorn_trait_rule_index(vorn_class_entry* ce, const vorn_class_entry* trait) {
    if (!trait->has(VORN_CLASS_TRAIT))
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Class %s is not a trait, Only traits may be used in 'as' and 'insteadof' statements",
                            trait->name->bytes);
    uint32_t index = traits_of(ce).find(trait);
    if (index == ce->num_traits)
        vorn_error_noreturn(E_COMPILE_ERROR, "Required Trait %s wasn't added to %s", trait->name->bytes,
                            ce->name->bytes);
    return index;
}

vorn_class_entry* find_trait(vorn_string* name) {
    vorn_class_entry* trait = vorn_lookup_class_ex(name, nullptr, 0);
    if (!trait) vorn_error_noreturn(E_COMPILE_ERROR, "Could not find trait %s", name->bytes);
    return trait;
}

bool has_method(const vorn_class_entry* ce, vorn_string* name) {
    vorn_string* lower_name = vorn_string_tolower(name);
    bool found = vorn_hash_exists(&ce->function_table, lower_name);
    vorn_string_release(lower_name);
    return found;
}

void exclude(binding* b, const vorn_trait_precedence* rule, const vorn_class_entry* chosen, vorn_string* excluded) {
    vorn_class_entry* trait = find_trait(excluded);
    uint32_t index = vorn_trait_rule_index(b->ce, trait);
    if (!b->exclusions[index]) b->exclusions[index] = new_table(nullptr);
    vorn_string *method = rule->trait_method.method_name, *lower_name = vorn_string_tolower(method);
    if (!vorn_hash_add_empty_element(b->exclusions[index], lower_name))
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Failed to evaluate a trait precedence (%s). Method of trait %s was defined to be excluded "
                            "multiple times",
                            method->bytes, trait->name->bytes);
    vorn_string_release(lower_name);
    if (trait == chosen)
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Inconsistent insteadof definition. The method %s is to be used from %s, but %s is also on "
                            "the exclude list",
                            method->bytes, trait->name->bytes, trait->name->bytes);
}

void read_precedences(binding* b) {
    vorn_trait_precedence** rules = b->ce->trait_precedences;
    if (!rules) return;
    b->ce->trait_precedences = nullptr; // looking up a trait's method must not meet half-done rules
    for (vorn_trait_precedence** rule = rules; *rule; ++rule) {
        const vorn_trait_method_reference& method = (*rule)->trait_method;
        vorn_class_entry* trait = find_trait(method.class_name);
        vorn_trait_rule_index(b->ce, trait);
        if (!has_method(trait, method.method_name))
            vorn_error_noreturn(E_COMPILE_ERROR,
                                "A precedence rule was defined for %s::%s but this method does not exist",
                                trait->name->bytes, method.method_name->bytes);
        for (uint32_t i = 0; i < (*rule)->num_excludes; ++i) exclude(b, *rule, trait, (*rule)->exclude_class_names[i]);
    }
    b->ce->trait_precedences = rules;
}

void read_aliases(binding* b) {
    vorn_trait_alias** rules = b->ce->trait_aliases;
    if (!rules) return;
    uint32_t count = 0;
    while (rules[count]) ++count;
    b->resolved = static_cast<vorn_class_entry**>(_ecalloc(count, sizeof(vorn_class_entry*)));
    for (uint32_t i = 0; i < count; ++i) {
        const vorn_trait_method_reference& method = rules[i]->trait_method;
        if (!method.class_name) continue;
        vorn_class_entry* trait = b->resolved[i] = find_trait(method.class_name);
        vorn_trait_rule_index(b->ce, trait);
        if (!has_method(trait, method.method_name))
            vorn_error_noreturn(E_COMPILE_ERROR, "An alias was defined for %s::%s but this method does not exist",
                                trait->name->bytes, method.method_name->bytes);
    }
}

void check_aliases(const binding* b) {
    vorn_trait_alias** rules = b->ce->trait_aliases;
    for (uint32_t i = 0; rules && rules[i]; ++i) {
        if (b->resolved[i]) continue;
        vorn_string* method = rules[i]->trait_method.method_name;
        if (rules[i]->alias)
            vorn_error_noreturn(E_COMPILE_ERROR,
                                "An alias (%s) was defined for method %s(), but this method does not exist",
                                rules[i]->alias->bytes, method->bytes);
        if (has_method(b->ce, method))
            vorn_error_noreturn(E_COMPILE_ERROR,
                                "The modifiers for the trait alias %s() need to be changed in the same statement in "
                                "which the alias is defined. Error",
                                method->bytes);
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "The modifiers of the trait method %s() are changed, but this method does not exist. Error",
                            method->bytes);
    }
}

bool vorn_trait_methods_compatible(const vorn_function* first, const vorn_function* second) {
    bool untold = !second->is_user_code() && !second->common.arg_info;
    return (untold || vorn_signature_compatible(first, second)) &&
           !((first->common.scope->ce_flags ^ second->common.scope->ce_flags) & VORN_CLASS_FINAL);
}

void expect_compatible(const vorn_function* first, const vorn_function* second) {
    if (vorn_trait_methods_compatible(first, second)) return;
    vorn_error_noreturn(E_COMPILE_ERROR, "Declaration of %s must be compatible with %s",
                        vorn_describe_function(first)->bytes, vorn_describe_function(second)->bytes);
}

bool is_same_code(const vorn_function* a, const vorn_function* b) {
    if (a->type != b->type) return false;
    return a->is_user_code() ? a->op_array.opcodes == b->op_array.opcodes : a->internal.handler == b->internal.handler;
}

void set_constructor(vorn_class_entry* ce, vorn_function* method) {
    if (ce->constructor && (!ce->parent || ce->constructor != ce->parent->constructor))
        vorn_error_noreturn(E_COMPILE_ERROR, "%s has colliding constructor definitions coming from traits",
                            ce->name->bytes);
    ce->constructor = method;
    method->common.fn_flags |= VORN_FN_CONSTRUCTOR;
}

struct magic_method {
    std::string_view name;
    vorn_function* vorn_class_entry::*slot;
    bool guarded;
};
constexpr magic_method magic_methods[] = {
    {"__clone", &vorn_class_entry::clone, false},
    {"__get", &vorn_class_entry::magic_get, true},
    {"__set", &vorn_class_entry::magic_set, true},
    {"__unset", &vorn_class_entry::magic_unset, true},
    {"__isset", &vorn_class_entry::magic_isset, true},
    {"__call", &vorn_class_entry::magic_call, false},
    {"__callstatic", &vorn_class_entry::magic_callstatic, false},
    {"__tostring", &vorn_class_entry::magic_tostring, false},
    {"__debuginfo", &vorn_class_entry::magic_debuginfo, false},
    {"__destruct", &vorn_class_entry::destructor, false},
};

void bind_magic_method(vorn_class_entry* ce, const vorn_string* lower_name, vorn_function* method) {
    std::string_view name = vorn_view(lower_name);
    if (name == "__construct" || vorn_string_equals_ci(ce->name, name)) return set_constructor(ce, method);
    if (name == "__destruct") method->common.fn_flags |= VORN_FN_DESTRUCTOR;
    for (const magic_method& magic : magic_methods) {
        if (magic.name != name) continue;
        ce->*magic.slot = method;
        if (magic.guarded) ce->ce_flags |= VORN_CLASS_USES_GUARDS;
    }
}

// A class's own method stays. What traits bring under its name must still fit together.
void keep_own_method(binding* b, vorn_string* lower_name, const vorn_function* method) {
    if (!b->overridden) b->overridden = new_table([](vval* entry) { _efree(entry->ptr); });
    else if (auto* earlier = vorn_hash_find_ptr<vorn_function>(b->overridden, lower_name)) {
        if (earlier->has(VORN_FN_ABSTRACT)) expect_compatible(method, earlier);
        if (method->has(VORN_FN_ABSTRACT)) return expect_compatible(earlier, method);
    }
    auto* copy = emalloc<vorn_function>();
    std::memcpy(copy, method, function_size(method));
    vorn_hash_update_ptr(b->overridden, lower_name, copy);
}

// May the method take the place of the one that the class has? Reports what must not be.
bool displaces(const vorn_class_entry* ce, const vorn_string* name, vorn_function* method, vorn_function* present) {
    const vorn_class_entry* owner = present->common.scope;
    if (present->has(VORN_FN_ABSTRACT) && !owner->has(VORN_CLASS_INTERFACE)) {
        expect_compatible(method, present);
        return true;
    }
    if (method->has(VORN_FN_ABSTRACT)) {
        expect_compatible(present, method);
        return false;
    }
    if (owner->has(VORN_CLASS_TRAIT))
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Trait method %s has not been applied, because there are collisions with other trait "
                            "methods on %s",
                            name->bytes, ce->name->bytes);
    vorn_check_method_override(method, present);
    method->common.prototype = nullptr;
    return true;
}

// The method is the caller's copy. Its own name stays; `name` is the one that it gets here.
void vorn_trait_add_method(binding* b, const vorn_string* name, vorn_string* lower_name, vorn_function* method) {
    vorn_class_entry* ce = b->ce;
    if (auto* present = vorn_hash_find_ptr<vorn_function>(&ce->function_table, lower_name)) {
        bool same_visibility = !((present->common.fn_flags ^ method->common.fn_flags) & VORN_FN_VISIBILITY);
        if (same_visibility && present->common.scope->has(VORN_CLASS_TRAIT) && is_same_code(present, method)) return;
        if (present->common.scope == ce) return keep_own_method(b, lower_name, method);
        if (!displaces(ce, name, method, present)) return;
    }
    function_add_ref(method);
    auto* added = static_cast<vorn_function*>(vorn_arena_alloc(&compiler_globals.arena, function_size(method)));
    std::memcpy(added, method, function_size(method));
    if (!added->is_user_code()) added->common.fn_flags |= VORN_FN_ARENA_ALLOCATED;
    vorn_hash_update_ptr(&ce->function_table, lower_name, added);
    bind_magic_method(ce, lower_name, added);
}

void change_visibility(vorn_function* method, uint32_t modifiers) {
    if (modifiers) method->common.fn_flags = (method->common.fn_flags & ~VORN_FN_VISIBILITY) | modifiers;
}

void vorn_trait_copy_method(binding* b, vorn_string* lower_name, const vorn_function* method,
                            const vorn_array* exclusions) {
    vorn_class_entry* trait = method->common.scope;
    vorn_trait_alias** rules = b->ce->trait_aliases;
    vorn_function copy;

    // Calls apply(rule) for the rules about this method that give it another name, or for those that don't.
    auto for_rules = [&](bool renaming, auto apply) {
        for (uint32_t i = 0; rules && rules[i]; ++i) {
            vorn_trait_alias* rule = rules[i];
            if (renaming != (rule->alias != nullptr) || (b->resolved[i] && b->resolved[i] != trait) ||
                !vorn_string_equals_ci(rule->trait_method.method_name, vorn_view(lower_name)))
                continue;
            apply(rule);
            b->resolved[i] = trait;
            if (!rule->trait_method.class_name) rule->trait_method.class_name = vorn_string_copy(trait->name);
        }
    };

    for_rules(true, [&](const vorn_trait_alias* rule) {
        std::memcpy(&copy, method, function_size(method));
        change_visibility(&copy, rule->modifiers);
        vorn_string* lower_alias = vorn_string_tolower(rule->alias);
        vorn_trait_add_method(b, rule->alias, lower_alias, &copy);
        vorn_string_release(lower_alias);
    });
    if (exclusions && vorn_hash_exists(exclusions, lower_name)) return;
    std::memcpy(&copy, method, function_size(method));
    for_rules(false, [&](const vorn_trait_alias* rule) { change_visibility(&copy, rule->modifiers); });
    vorn_trait_add_method(b, method->common.name, lower_name, &copy);
}

void bind_methods(binding* b) {
    vorn_class_entry* ce = b->ce;
    for (uint32_t i = 0; i < ce->num_traits; ++i) {
        for (const vorn_hash_bucket& bucket : vorn_each(&ce->traits[i]->function_table))
            vorn_trait_copy_method(b, bucket.key, bucket.val.func, b->exclusions[i]);
        free_table(b->exclusions[i]);
    }
    free_table(b->overridden);
    for (const vorn_hash_bucket& bucket : vorn_each(&ce->function_table)) {
        vorn_function* method = bucket.val.func;
        if (!method->common.scope->has(VORN_CLASS_TRAIT)) continue;
        method->common.scope = ce;
        if (method->has(VORN_FN_ABSTRACT)) ce->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT;
        if (method->is_user_code() && method->op_array.static_variables) ce->ce_flags |= VORN_CLASS_STATIC_IN_METHODS;
    }
}

vval* initial_value(const vorn_class_entry* ce, const vorn_property_info* info) {
    if (!(info->flags & VORN_FN_STATIC)) return default_of(ce, info);
    return vval_follow(&ce->default_static_members_table[info->offset]);
}

// The value is the caller's; constant expressions are evaluated for the class.
void evaluate(vval* to, const vval* value, vorn_class_entry* ce) {
    vval_copy(to, value);
    if (to->tag == VVAL_CONSTANT_AST) vval_update_constant_ex(to, ce);
}

bool is_same_declaration(vorn_class_entry* ce, const vorn_property_info* own, const vorn_class_entry* trait,
                         const vorn_property_info* info) {
    if ((own->flags ^ info->flags) & (VORN_FN_VISIBILITY | VORN_FN_STATIC)) return false;
    vval first, second;
    evaluate(&first, initial_value(ce, own), ce);
    evaluate(&second, initial_value(trait, info), ce);
    bool same = vorn_is_identical(&first, &second);
    vval_release(&first);
    vval_release(&second);
    return same;
}

// Where the class has the property from, for the message.
const vorn_class_entry* origin_of(const vorn_class_entry* ce, const vorn_property_info* own, uint32_t before,
                                  vorn_string* name) {
    if (own->ce == ce)
        for (uint32_t i = 0; i < before; ++i)
            if (vorn_hash_exists(&ce->traits[i]->properties_info, name)) return ce->traits[i];
    return own->ce;
}

void bind_property(vorn_class_entry* ce, uint32_t index, vorn_string* name, const vorn_property_info* info) {
    const vorn_class_entry* trait = ce->traits[index];
    uint32_t flags = info->flags;
    if (auto* own = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name)) {
        if (!(own->flags & VORN_FN_SHADOW)) {
            if (is_same_declaration(ce, own, trait, info)) return;
            vorn_error_noreturn(E_COMPILE_ERROR,
                                "%s and %s define the same property ($%s) in the composition of %s. However, the "
                                "definition differs and is considered incompatible. Class was composed",
                                origin_of(ce, own, index, name)->name->bytes, trait->name->bytes, name->bytes,
                                ce->name->bytes);
        }
        vorn_hash_del(&ce->properties_info, name);
        flags |= VORN_FN_SHADOWS_PRIVATE;
    }
    vval value;
    vval_copy(&value, initial_value(trait, info));
    if (info->doc_comment) vorn_string_copy(info->doc_comment);
    vorn_declare_property_ex(ce, name, &value, flags, info->doc_comment);
}

void bind_properties(vorn_class_entry* ce) {
    for (uint32_t i = 0; i < ce->num_traits; ++i)
        for (const vorn_hash_bucket& bucket : vorn_each(&ce->traits[i]->properties_info))
            bind_property(ce, i, bucket.key, static_cast<vorn_property_info*>(bucket.val.ptr));
}

} // namespace

extern "C" {

void vorn_do_implement_trait(vorn_class_entry* ce, vorn_class_entry* trait) {
    class_list traits = traits_of(ce);
    if (uint32_t at = traits.find(trait); at < ce->num_traits && ce->parent && at < ce->parent->num_traits) return;
    traits.append(trait);
}

void vorn_do_bind_traits(vorn_class_entry* ce) {
    if (!ce->num_traits) {
        ce->ce_flags &= ~VORN_CLASS_LACKS_TRAITS;
        return;
    }
    binding b{ce, static_cast<vorn_array**>(_ecalloc(ce->num_traits, sizeof(vorn_array*))), nullptr, nullptr};
    read_precedences(&b);
    read_aliases(&b);
    bind_methods(&b);
    check_aliases(&b);
    _efree(b.exclusions);
    _efree(b.resolved);
    bind_properties(ce);
    ce->ce_flags &= ~VORN_CLASS_LACKS_TRAITS;
    vorn_check_abstract_methods(ce);
    vorn_warn_old_style_constructor(ce);
    ce->ce_flags &= ~VORN_CLASS_IMPLICIT_ABSTRACT;
}

void vorn_warn_old_style_constructor(vorn_class_entry* ce) {
    if (!ce->constructor || !vorn_string_equals_ci(ce->constructor->common.name, vorn_view(ce->name))) return;
    vorn_error(
        E_DEPRECATED,
        "Methods with the same name as their class will not be constructors in a future version of KIV; %s has a "
        "deprecated constructor",
        ce->name->bytes);
}
}
