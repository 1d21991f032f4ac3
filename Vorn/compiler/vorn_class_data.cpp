// Class records: their first contents, their end, and the keys of private and protected properties.
#include <cstdlib>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/objects/vorn_objects.h"
#include "vorn_compile.h"

namespace {

void free_property_info(vval* value) { // of a native class
    auto* info = static_cast<vorn_property_info*>(value->ptr);
    vorn_string_release(info->name);
    std::free(info);
}

void release_all(vval* values, int32_t count) {
    for (int32_t i = 0; i < count; ++i) vval_release(&values[i]);
    _efree(values);
}

void release_all_persistent(vval* values, int32_t count) {
    for (int32_t i = 0; i < count; ++i) vval_internal_ptr_dtor(&values[i]);
    std::free(values);
}

void release_reference(const vorn_trait_method_reference& reference) {
    vorn_string_release_maybe(reference.method_name);
    vorn_string_release_maybe(reference.class_name);
}

void free_trait_rules(vorn_class_entry* ce) {
    if (ce->num_traits) _efree(ce->traits);
    for (vorn_trait_alias** rule = ce->trait_aliases; rule && *rule; ++rule) {
        release_reference((*rule)->trait_method);
        vorn_string_release_maybe((*rule)->alias);
        _efree(*rule);
    }
    _efree(ce->trait_aliases);
    for (vorn_trait_precedence** rule = ce->trait_precedences; rule && *rule; ++rule) {
        release_reference((*rule)->trait_method);
        for (uint32_t i = 0; i < (*rule)->num_excludes; ++i) vorn_string_release((*rule)->exclude_class_names[i]);
        _efree(*rule);
    }
    _efree(ce->trait_precedences);
}

void free_user_class(vorn_class_entry* ce) { // the record itself lies in the compiler's arena
    release_all(ce->default_properties_table, ce->default_properties_count);
    release_all(ce->default_static_members_table, ce->default_static_members_count);
    for (vorn_hash_bucket& b : vorn_each(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(b.val.ptr);
        if (info->ce != ce && !(info->flags & VORN_FN_SHADOW && info->ce == ce->parent)) continue;
        vorn_string_release(info->name);
        vorn_string_release_maybe(info->doc_comment);
    }
    vorn_hash_destroy(&ce->properties_info);
    vorn_string_release(ce->name);
    vorn_hash_destroy(&ce->function_table);
    for (vorn_hash_bucket& b : vorn_each(&ce->constants_table)) {
        auto* constant = static_cast<vorn_class_constant*>(b.val.ptr);
        if (constant->ce != ce) continue;
        vval_release_nogc(&constant->value);
        vorn_string_release_maybe(constant->doc_comment);
    }
    vorn_hash_destroy(&ce->constants_table);
    if (ce->num_interfaces) _efree(ce->interfaces);
    vorn_string_release_maybe(ce->info.user.doc_comment);
    free_trait_rules(ce);
}

void free_internal_class(vorn_class_entry* ce) {
    release_all_persistent(ce->default_properties_table, ce->default_properties_count);
    release_all_persistent(ce->default_static_members_table, ce->default_static_members_count);
    vorn_hash_destroy(&ce->properties_info);
    vorn_string_release(ce->name);
    for (vorn_hash_bucket& b : vorn_each(&ce->function_table)) // without a scope its end frees the argument information
        if (b.val.func->has(VORN_FN_HAS_RETURN_TYPE | VORN_FN_HAS_TYPE_HINTS) && b.val.func->common.scope == ce)
            b.val.func->common.scope = nullptr;
    vorn_hash_destroy(&ce->function_table);
    for (vorn_hash_bucket& b : vorn_each(&ce->constants_table)) {
        auto* constant = static_cast<vorn_class_constant*>(b.val.ptr);
        if (constant->ce == ce) {
            vval_internal_ptr_dtor(&constant->value);
            vorn_string_release_maybe(constant->doc_comment);
        }
        std::free(constant);
    }
    vorn_hash_destroy(&ce->constants_table);
    std::free(ce->iterator_methods);
    if (ce->num_interfaces) std::free(ce->interfaces);
    std::free(ce);
}

} // namespace

extern "C" {

void vorn_clear_class_hooks(vorn_class_entry* ce) {
    ce->parent = nullptr;
    for (vorn_function** method :
         {&ce->constructor, &ce->destructor, &ce->clone, &ce->magic_get, &ce->magic_set, &ce->magic_unset,
          &ce->magic_isset, &ce->magic_call, &ce->magic_callstatic, &ce->magic_tostring, &ce->magic_debuginfo,
          &ce->serialize_method, &ce->unserialize_method})
        *method = nullptr;
    ce->iterator_methods = nullptr;
    ce->create_object = nullptr;
    ce->get_iterator = nullptr;
    ce->get_static_method = nullptr;
    ce->serialize = nullptr;
    ce->unserialize = nullptr;
    ce->num_interfaces = 0;
    ce->num_traits = 0;
    ce->interfaces = nullptr;
    ce->traits = nullptr;
    ce->trait_aliases = nullptr;
    ce->trait_precedences = nullptr;
}

void vorn_initialize_class_data(vorn_class_entry* ce, bool clear_hooks) {
    bool persistent = ce->type == VORN_INTERNAL_CLASS;
    ce->refcount = 1;
    ce->ce_flags = VORN_CLASS_CONSTANTS_UPDATED;
    if (compiler_globals.compiler_options & VORN_COMPILE_GUARDS) ce->ce_flags |= VORN_CLASS_USES_GUARDS;
    ce->default_properties_table = nullptr;
    ce->default_static_members_table = nullptr;
    ce->static_members_table = nullptr; // a script class has them where its defaults are
    ce->default_properties_count = 0;
    ce->default_static_members_count = 0;
    vorn_hash_init(&ce->properties_info, 8, persistent ? free_property_info : nullptr, persistent);
    vorn_hash_init(&ce->constants_table, 8, nullptr, persistent);
    vorn_hash_init(&ce->function_table, 8, vorn_function_dtor, persistent);
    if (!persistent) ce->info.user.doc_comment = nullptr;
    if (!clear_hooks) return;

    vorn_clear_class_hooks(ce);
    if (persistent) ce->info.internal = {};
}

void destroy_vorn_class(vval* value) {
    vorn_class_entry* ce = value->ce;
    if (--ce->refcount > 0) return;
    if (ce->type == VORN_USER_CLASS) free_user_class(ce);
    else free_internal_class(ce);
}

void vorn_cleanup_internal_class_data(vorn_class_entry* ce) {
    vval* members = ce->static_members_table;
    if (!members) return;
    ce->static_members_table = nullptr; // a destructor may ask for them again
    release_all(members, ce->default_static_members_count);
}

// Property keys: NUL, class name or "*", NUL, property name.

vorn_string* vorn_mangle_property_name(const char* class_part, size_t class_length, const char* name, size_t length,
                                       bool persistent) {
    vorn_string* key = vorn_string_alloc(class_length + length + 2, persistent);
    key->bytes[0] = 0;
    std::memcpy(key->bytes + 1, class_part, class_length);
    key->bytes[class_length + 1] = 0;
    std::memcpy(key->bytes + class_length + 2, name, length);
    return key;
}

int vorn_unmangle_property_name_ex(const vorn_string* key, const char** class_part, const char** name, size_t* length) {
    auto answer = [&](const char* found, int status) {
        *name = found;
        if (length) *length = key->bytes + key->len - found;
        return status;
    };
    *class_part = nullptr;
    if (!key->len || key->bytes[0]) return answer(key->bytes, SUCCESS);
    if (key->len < 3 || !key->bytes[1]) {
        vorn_error(E_NOTICE, "Illegal member variable name");
        return answer(key->bytes, FAILURE);
    }
    std::string_view rest = vorn_view(key).substr(1);
    size_t end = rest.find('\0');
    if (end == rest.npos || end + 1 == rest.size()) {
        vorn_error(E_NOTICE, "Corrupt member variable name");
        return answer(key->bytes, FAILURE);
    }
    // The name of an anonymous class has a NUL of its own, with the place of its declaration behind it.
    if (size_t inner = rest.find('\0', end + 1); inner != rest.npos) end = inner;
    *class_part = key->bytes + 1;
    return answer(key->bytes + 1 + end + 1, SUCCESS);
}
}
