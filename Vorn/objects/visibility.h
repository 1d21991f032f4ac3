// Who may see what: shared by the handlers of properties and methods.
#pragma once

#include "vorn_objects.h"

inline bool is_proper_ancestor(const vorn_class_entry* ancestor, const vorn_class_entry* ce) {
    while ((ce = ce->parent))
        if (ce == ancestor) return true;
    return false;
}

// The property that the class has under a name, as seen by the calling code. An ancestor's private one is nobody's
// here.
inline bool is_accessible(const vorn_property_info* info, const vorn_class_entry* ce) {
    if (info->flags & VORN_FN_PUBLIC) return true;
    vorn_class_entry* scope = vorn_calling_scope();
    if (info->flags & VORN_FN_PRIVATE) return scope && (scope == ce || scope == info->ce);
    return info->flags & VORN_FN_PROTECTED && vorn_check_protected(info->ce, scope);
}
