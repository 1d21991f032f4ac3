// Linking a class to its parent and its interfaces.
#include "vorn_inheritance.h"

#include "Vorn/runtime/vorn_api.h"
#include "linking.h"

namespace {

template <class T, class Visit> void for_each_entry(const vorn_array* table, Visit visit) {
    for (const vorn_hash_bucket& bucket : vorn_each(table)) visit(bucket.key, static_cast<T*>(bucket.val.ptr));
}

void reserve(vorn_array* table, const vorn_array* more) {
    if (more->count) vorn_hash_extend(table, table->used + more->count, false);
}

void expect_evaluation(vorn_class_entry* ce, const vval* value) {
    if (value->tag == VVAL_CONSTANT_AST) ce->ce_flags &= ~VORN_CLASS_CONSTANTS_UPDATED;
}

// Visibility may widen on the way down, never narrow. The member's name comes in two parts around it.
void check_visibility(uint32_t own, uint32_t inherited, const vorn_class_entry* ce, const char* before,
                      const vorn_string* name, const char* after, const vorn_class_entry* parent) {
    if ((own & VORN_FN_VISIBILITY) <= (inherited & VORN_FN_VISIBILITY)) return;
    vorn_error_noreturn(E_COMPILE_ERROR, "Access level to %s::%s%s%s must be %s (as in class %s)%s", ce->name->bytes,
                        before, name->bytes, after, vorn_visibility_name(inherited), parent->name->bytes,
                        inherited & VORN_FN_PUBLIC ? "" : " or weaker");
}

vval* prepend(vval* table, int32_t own, int32_t inherited, bool persistent) {
    table = static_cast<vval*>(perealloc(table, sizeof(vval) * (size_t(own) + inherited), persistent));
    std::memmove(table + inherited, table, sizeof(vval) * own);
    return table;
}

void inherit_defaults(vorn_class_entry* ce, const vorn_class_entry* parent) {
    int32_t inherited = parent->default_properties_count;
    if (!inherited) return;
    vval* table = prepend(ce->default_properties_table, ce->default_properties_count, inherited, is_native(ce));
    for (int32_t i = 0; i < inherited; ++i) {
        const vval* from = &parent->default_properties_table[i];
        if (ce->type != parent->type) vval_copy_to_request(&table[i], from);
        else vval_copy(&table[i], from);
        expect_evaluation(ce, from);
    }
    ce->default_properties_table = table;
    ce->default_properties_count += inherited;
}

// Parent and child share the static members that the child doesn't declare anew.
void inherit_statics(vorn_class_entry* ce, vorn_class_entry* parent) {
    int32_t inherited = parent->default_static_members_count;
    if (!inherited) return;
    vval* source = parent->default_static_members_table;
    if (ce->type != parent->type) { // a script's class: the native one has its values by request
        vorn_class_init_statics(parent);
        vorn_update_class_constants(parent);
        source = parent->static_members_table;
    }
    vval* table = prepend(ce->default_static_members_table, ce->default_static_members_count, inherited, is_native(ce));
    for (int32_t i = 0; i < inherited; ++i) {
        table[i].set_indirect(vval_follow(&source[i]));
        expect_evaluation(ce, table[i].indirect);
    }
    ce->default_static_members_table = table;
    ce->default_static_members_count += inherited;
    if (!is_native(ce)) ce->static_members_table = table;
}

vorn_property_info* copy_property_info(const vorn_class_entry* owner, const vorn_property_info* info) {
    if (is_native(owner)) return vorn_copy_property_info_persistent(info);
    vorn_property_info* copy = copy_record(owner, info);
    vorn_string_copy(copy->name);
    if (copy->doc_comment) vorn_string_copy(copy->doc_comment);
    return copy;
}

void inherit_property(vorn_class_entry* ce, const vorn_class_entry* parent, vorn_string* name,
                      vorn_property_info* inherited) {
    bool is_private = inherited->flags & VORN_FN_PRIVATE;
    auto* own = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name);
    if (!own) {
        vorn_property_info* entry = is_private || is_native(ce) ? copy_property_info(ce, inherited) : inherited;
        if (is_private) entry->flags ^= VORN_FN_PRIVATE | VORN_FN_SHADOW;
        vorn_hash_add_ptr(&ce->properties_info, name, entry);
        return;
    }
    if (inherited->flags & (VORN_FN_PRIVATE | VORN_FN_SHADOW)) {
        own->flags |= VORN_FN_SHADOWS_PRIVATE;
        return;
    }
    if ((inherited->flags ^ own->flags) & VORN_FN_STATIC) {
        auto word = [](const vorn_property_info* info) {
            return info->flags & VORN_FN_STATIC ? "static " : "non static ";
        };
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot redeclare %s%s::$%s as %s%s::$%s", word(inherited),
                            parent->name->bytes, name->bytes, word(own), ce->name->bytes, name->bytes);
    }
    own->flags |= inherited->flags & VORN_FN_SHADOWS_PRIVATE;
    check_visibility(own->flags, inherited->flags, ce, "$", name, "", parent);
    if (own->flags & VORN_FN_STATIC) return;

    vval *slot = default_of(ce, inherited), *given_up = default_of(ce, own);
    vval_release_nogc(slot);
    vval_move(slot, given_up);
    given_up->set_undef();
    own->offset = inherited->offset;
}

void inherit_properties(vorn_class_entry* ce, vorn_class_entry* parent) {
    uint32_t moved = sizeof(vval) * parent->default_properties_count;
    inherit_defaults(ce, parent);
    inherit_statics(ce, parent);
    for_each_entry<vorn_property_info>(&ce->properties_info, [=](vorn_string*, vorn_property_info* own) {
        own->offset += own->flags & VORN_FN_STATIC ? parent->default_static_members_count : moved;
    });
    reserve(&ce->properties_info, &parent->properties_info);
    for_each_entry<vorn_property_info>(&parent->properties_info, [=](vorn_string* name, vorn_property_info* inherited) {
        inherit_property(ce, parent, name, inherited);
    });
}

void add_constant(vorn_class_entry* ce, vorn_string* name, vorn_class_constant* constant) {
    expect_evaluation(ce, &constant->value);
    vorn_hash_add_ptr(&ce->constants_table, name, is_native(ce) ? copy_record(ce, constant) : constant);
}

void inherit_constants(vorn_class_entry* ce, const vorn_class_entry* parent) {
    reserve(&ce->constants_table, &parent->constants_table);
    for_each_entry<vorn_class_constant>(
        &parent->constants_table, [=](vorn_string* name, vorn_class_constant* inherited) {
            if (auto* own = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name))
                check_visibility(own->flags(), inherited->flags(), ce, "", name, "", parent);
            else if (!(inherited->flags() & VORN_FN_PRIVATE)) add_constant(ce, name, inherited);
        });
}

// A class has each constant from one place only. False: it has this one already.
bool check_interface_constant(const vorn_class_entry* ce, vorn_string* name, const vorn_class_constant* constant,
                              const vorn_class_entry* interface) {
    auto* own = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
    if (own && own->ce != constant->ce)
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Cannot inherit previously-inherited or override constant %s from interface %s",
                            name->bytes, interface->name->bytes);
    return !own;
}

void inherit_methods(vorn_class_entry* ce, const vorn_class_entry* from) {
    reserve(&ce->function_table, &from->function_table);
    for_each_entry<vorn_function>(&from->function_table, [=](vorn_string* key, vorn_function* method) {
        if (vorn_function* added = vorn_inherit_one_method(key, method, ce))
            vorn_hash_add_ptr(&ce->function_table, key, added);
    });
}

// The method that a child's signature must fit, once its prototype is set.
const vorn_function* set_prototype(vorn_function* child, vorn_function* parent) {
    if (parent->has(VORN_FN_PRIVATE)) {
        child->common.prototype = nullptr;
    } else if (parent->has(VORN_FN_ABSTRACT)) {
        child->common.fn_flags |= VORN_FN_IMPLEMENTED_ABSTRACT;
        child->common.prototype = parent;
    } else if (!parent->has(VORN_FN_CONSTRUCTOR)) {
        child->common.prototype = parent->common.prototype ? parent->common.prototype : parent;
    } else if (vorn_function* prototype = parent->common.prototype;
               prototype && prototype->common.scope->has(VORN_CLASS_INTERFACE)) {
        return child->common.prototype = prototype; // constructors have one only from an interface
    }
    return parent;
}

void check_signature(const vorn_function* child, const vorn_function* expected) {
    if ((!expected->common.arg_info && !expected->is_user_code()) || vorn_signature_compatible(child, expected)) return;
    auto breaks_return_type = [=] {
        if (!expected->has(VORN_FN_HAS_RETURN_TYPE)) return false;
        if (!child->has(VORN_FN_HAS_RETURN_TYPE)) return true;
        vorn_type own = child->common.arg_info[-1].type, type = expected->common.arg_info[-1].type;
        return !vorn_class_type_compatible(child, own, expected, type) || (own.allows_null() && !type.allows_null());
    };
    const vorn_function* prototype = child->common.prototype;
    bool must = (prototype && prototype->has(VORN_FN_ABSTRACT)) || breaks_return_type();
    vorn_string *own = vorn_describe_function(child), *wanted = vorn_describe_function(expected);
    vorn_error(must ? E_COMPILE_ERROR : E_WARNING, "Declaration of %s %s be compatible with %s", own->bytes,
               must ? "must" : "should", wanted->bytes);
    vorn_string_release(own);
    vorn_string_release(wanted);
}

constexpr vorn_function* vorn_class_entry::*inherited_hooks[] = {
    &vorn_class_entry::clone,           &vorn_class_entry::destructor,       &vorn_class_entry::magic_get,
    &vorn_class_entry::magic_set,       &vorn_class_entry::magic_unset,      &vorn_class_entry::magic_isset,
    &vorn_class_entry::magic_call,      &vorn_class_entry::magic_callstatic, &vorn_class_entry::magic_tostring,
    &vorn_class_entry::magic_debuginfo,
};

vorn_class_iterator_methods* inherit_iterator_methods(const vorn_class_entry* ce,
                                                      const vorn_class_iterator_methods* parents) {
    constexpr vorn_class_iterator_methods none{};
    vorn_class_iterator_methods* methods = copy_record(ce, &none);
    if (!is_native(ce)) return methods; // filled on first use
    auto find = [ce](std::string_view name) {
        return vorn_hash_str_find_ptr<vorn_function>(&ce->function_table, name);
    };
    if (parents->get_iterator) methods->get_iterator = find("getiterator");
    if (parents->current) {
        methods->rewind = find("rewind");
        methods->valid = find("valid");
        methods->key = find("key");
        methods->current = find("current");
        methods->next = find("next");
    }
    return methods;
}

void inherit_hooks(vorn_class_entry* ce, const vorn_class_entry* parent) {
    ce->create_object = parent->create_object;
    if (!ce->get_iterator) ce->get_iterator = parent->get_iterator;
    if (!ce->iterator_methods && parent->iterator_methods)
        ce->iterator_methods = inherit_iterator_methods(ce, parent->iterator_methods);
    if (!ce->serialize) ce->serialize = parent->serialize;
    if (!ce->unserialize) ce->unserialize = parent->unserialize;
    for (auto hook : inherited_hooks)
        if (!(ce->*hook)) ce->*hook = parent->*hook;

    if (!ce->constructor) ce->constructor = parent->constructor;
    else if (parent->constructor && parent->constructor->has(VORN_FN_FINAL))
        vorn_error_noreturn(E_ERROR, "Cannot override final %s::%s() with %s::%s()", parent->name->bytes,
                            parent->constructor->common.name->bytes, ce->name->bytes,
                            ce->constructor->common.name->bytes);
}

void check_parent(const vorn_class_entry* ce, const vorn_class_entry* parent) {
    const char *name = ce->name->bytes, *parent_name = parent->name->bytes;
    if (ce->parent) { // an error handler has run the declaration again
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare class %s, because the name is already in use", name);
    } else if (ce->has(VORN_CLASS_INTERFACE)) {
        if (!parent->has(VORN_CLASS_INTERFACE))
            vorn_error_noreturn(E_COMPILE_ERROR, "Interface %s may not inherit from class (%s)", name, parent_name);
    } else if (parent->has(VORN_CLASS_INTERFACE)) {
        vorn_error_noreturn(E_COMPILE_ERROR, "Class %s cannot extend from interface %s", name, parent_name);
    } else if (parent->has(VORN_CLASS_TRAIT)) {
        vorn_error_noreturn(E_COMPILE_ERROR, "Class %s cannot extend from trait %s", name, parent_name);
    } else if (parent->has(VORN_CLASS_FINAL)) {
        vorn_error_noreturn(E_COMPILE_ERROR, "Class %s may not inherit from final class (%s)", name, parent_name);
    } else if (parent->has(VORN_CLASS_LACKS_TRAITS)) {
        vorn_error_noreturn(E_COMPILE_ERROR, "Class %s cannot extend class %s before its traits are loaded", name,
                            parent_name);
    }
}

void notify_interface(vorn_class_entry* ce, vorn_class_entry* interface) {
    if (!ce->has(VORN_CLASS_INTERFACE) && interface->interface_gets_implemented &&
        interface->interface_gets_implemented(interface, ce) != SUCCESS)
        vorn_error_noreturn(E_CORE_ERROR, "Class %s could not implement interface %s", ce->name->bytes,
                            interface->name->bytes);
    if (ce == interface) vorn_error_noreturn(E_ERROR, "Interface %s cannot implement itself", ce->name->bytes);
}

} // namespace

extern "C" {

vorn_property_info* vorn_copy_property_info_persistent(const vorn_property_info* info) {
    auto* copy = static_cast<vorn_property_info*>(__vorn_malloc(sizeof *info));
    *copy = *info;
    vorn_string_copy(copy->name);
    return copy;
}

void vorn_do_inheritance(vorn_class_entry* ce, vorn_class_entry* parent) {
    check_parent(ce, parent);
    ce->parent = parent;
    vorn_do_inherit_interfaces(ce, parent);
    inherit_properties(ce, parent);
    inherit_constants(ce, parent);
    inherit_methods(ce, parent);
    inherit_hooks(ce, parent);
    if (is_native(ce) && ce->has(VORN_CLASS_IMPLICIT_ABSTRACT)) ce->ce_flags |= VORN_CLASS_EXPLICIT_ABSTRACT;
    else if (!ce->has(VORN_CLASS_IMPLEMENTS_INTERFACES | VORN_CLASS_USES_TRAITS)) vorn_check_abstract_methods(ce);
    ce->ce_flags |= parent->ce_flags & (VORN_CLASS_STATIC_IN_METHODS | VORN_CLASS_USES_GUARDS);
}

vorn_function* vorn_inherit_one_method(vorn_string* key, vorn_function* parent, vorn_class_entry* ce) {
    if (vval* entry = vorn_hash_find(&ce->function_table, key)) {
        vorn_function *own = entry->func, *prototype = own->common.prototype;
        vorn_check_method_override(own, parent);
        // Inherited itself, it is shared with classes where the prototype is another.
        if (own->common.prototype != prototype && own->type == VORN_USER_FUNCTION && own->common.scope != ce &&
            !own->op_array.static_variables) {
            entry->func = copy_record(ce, own, sizeof(vorn_op_array));
            own->common.prototype = prototype;
        }
        return nullptr;
    }

    if (parent->has(VORN_FN_ABSTRACT)) ce->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT;
    if (!parent->is_user_code()) {
        vorn_function* copy = copy_record(ce, parent, sizeof(vorn_internal_function));
        if (!is_native(ce)) copy->common.fn_flags |= VORN_FN_ARENA_ALLOCATED;
        vorn_string_copy(copy->common.name);
        return copy;
    }
    if (parent->op_array.refcount) ++*parent->op_array.refcount;
    vorn_array* statics = parent->op_array.static_variables;
    if (!statics) return parent;
    if (!statics->is_immutable()) ++statics->gc.refcount; // each class gets its own on the first write
    return copy_record(ce, parent, sizeof(vorn_op_array));
}

void vorn_check_method_override(vorn_function* child, vorn_function* parent) {
    const char* name = child->common.name->bytes;
    const char *parent_class = parent->common.scope->name->bytes, *child_class = child->common.scope->name->bytes;
    if (parent->has(VORN_FN_FINAL))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot override final method %s::%s()", parent_class, name);
    if (child->has(VORN_FN_STATIC) && !parent->has(VORN_FN_STATIC))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot make non static method %s::%s() static in class %s", parent_class,
                            name, child_class);
    if (!child->has(VORN_FN_STATIC) && parent->has(VORN_FN_STATIC))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot make static method %s::%s() non static in class %s", parent_class,
                            name, child_class);
    if (child->has(VORN_FN_ABSTRACT) && !parent->has(VORN_FN_ABSTRACT))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot make non abstract method %s::%s() abstract in class %s",
                            parent_class, name, child_class);

    uint32_t inherited = parent->common.fn_flags;
    if (!child->has(VORN_FN_CONSTRUCTOR) || inherited & (VORN_FN_ABSTRACT | VORN_FN_IMPLEMENTED_ABSTRACT))
        check_visibility(child->common.fn_flags, inherited, child->common.scope, "", child->common.name, "()",
                         parent->common.scope);
    if ((child->common.fn_flags & VORN_FN_PRIVATE) < (inherited & (VORN_FN_PRIVATE | VORN_FN_SHADOWS_PRIVATE)))
        child->common.fn_flags |= VORN_FN_SHADOWS_PRIVATE;

    const vorn_function* expected = set_prototype(child, parent);
    check_signature(child, expected);
}

void vorn_do_inherit_interfaces(vorn_class_entry* ce, const vorn_class_entry* other) {
    if (!other->num_interfaces) return;
    class_list interfaces = interfaces_of(ce);
    uint32_t before = ce->num_interfaces;
    interfaces.reserve(other->num_interfaces);
    for (uint32_t i = other->num_interfaces; i-- > 0;) {
        vorn_class_entry **end = ce->interfaces + before, *interface = other->interfaces[i];
        if (std::find(ce->interfaces, end, interface) == end) ce->interfaces[ce->num_interfaces++] = interface;
    }
    for (uint32_t i = before; i < ce->num_interfaces; ++i) notify_interface(ce, ce->interfaces[i]);
}

void vorn_do_implement_interface(vorn_class_entry* ce, vorn_class_entry* interface) {
    class_list interfaces = interfaces_of(ce);
    uint32_t at = interfaces.find(interface);
    bool repeated = at < ce->num_interfaces;
    if (repeated && at >= (ce->parent ? ce->parent->num_interfaces : 0))
        vorn_error_noreturn(E_COMPILE_ERROR, "Class %s cannot implement previously implemented interface %s",
                            ce->name->bytes, interface->name->bytes);
    if (!repeated) interfaces.append(interface);
    for_each_entry<vorn_class_constant>(&interface->constants_table, [=](vorn_string* name, vorn_class_constant* c) {
        if (check_interface_constant(ce, name, c, interface) && !repeated) add_constant(ce, name, c);
    });
    if (repeated) return;
    inherit_methods(ce, interface);
    notify_interface(ce, interface);
    vorn_do_inherit_interfaces(ce, interface);
}
}
