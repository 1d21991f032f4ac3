// Who may see what: shared by the handlers of properties and methods.
#pragma once

#include "vorn_objects.h"

inline bool is_proper_ancestor(const vorn_class_entry* ancestor, const vorn_class_entry* ce) {
    while ((ce = ce->parent))
        if (ce == ancestor) return true;
    return false;
}

// Calls `visit` with each property of the class's objects, until it returns something other than 0, which is the
// result. First come those that the class has under their names, then the private ones of its ancestors that these
// hide.
template <class Visit> int each_property(const vorn_class_entry* ce, Visit visit) {
    for (const vorn_hash_bucket& bucket : vorn_each(&ce->properties_info)) {
        auto* info = static_cast<const vorn_property_info*>(bucket.val.ptr);
        if (info->flags & VORN_FN_STATIC) continue;
        if (int result = visit(info)) return result;
    }
    for (const vorn_class_entry* above = ce->parent; above && above->default_properties_count; above = above->parent)
        for (const vorn_hash_bucket& bucket : vorn_each(&above->properties_info)) {
            auto* info = static_cast<const vorn_property_info*>(bucket.val.ptr);
            if (info->ce != above || (info->flags & (VORN_FN_STATIC | VORN_FN_PRIVATE)) != VORN_FN_PRIVATE) continue;
            auto* heir = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, bucket.key);
            if (heir && !(heir->flags & VORN_FN_STATIC) && heir->offset == info->offset) continue;
            if (int result = visit(info)) return result;
        }
    return 0;
}

// The property that the class has under a name, as seen by the calling code. An ancestor's private one is nobody's
// here.
inline bool is_accessible(const vorn_property_info* info, const vorn_class_entry* ce) {
    if (info->flags & VORN_FN_PUBLIC) return true;
    vorn_class_entry* scope = vorn_calling_scope();
    if (info->flags & VORN_FN_PRIVATE) return scope && (scope == ce || scope == info->ce);
    return info->flags & VORN_FN_PROTECTED && vorn_check_protected(info->ce, scope);
}
