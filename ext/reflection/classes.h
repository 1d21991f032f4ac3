// ReflectionClass and ReflectionObject. The methods about members are in class_members.h.
#pragma once

#include "reflection_record.h"

extern const vorn_function_entry reflection_class_methods[];
extern const vorn_function_entry reflection_object_methods[];

// Null for a script's class, and for a native one that belongs to no module.
inline vorn_module_entry* module_of(const vorn_class_entry* ce) {
    return ce->type == VORN_INTERNAL_CLASS ? ce->info.internal.module : nullptr;
}

inline constexpr uint32_t ABSTRACT_CLASS_FLAGS = VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_EXPLICIT_ABSTRACT;

// Adds a ReflectionClass to the array under this name, or appends the name alone.
void add_class(vval* array, vorn_string* name, vorn_class_entry* ce, bool as_object);
