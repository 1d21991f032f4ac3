// ReflectionProperty and ReflectionClassConstant.
#pragma once

#include "reflection_record.h"

extern const vorn_function_entry reflection_property_methods[];
extern const vorn_function_entry reflection_class_constant_methods[];

// Each puts a new object into the cell, which owns it. The name, which is not mangled, stays the caller's.
void make_reflection_property(vorn_class_entry* ce, vorn_string* name, const vorn_property_info& info, vval* result);
void make_reflection_class_constant(vorn_class_entry* ce, vorn_string* name, vorn_class_constant* constant,
                                    vval* result);

// The class's property of this name, or null. An ancestor's private one doesn't count.
const vorn_property_info* declared_property(const vorn_class_entry* ce, vorn_string* name);

// What stands for the declaration of a property that has none.
inline vorn_property_info dynamic_property(vorn_class_entry* ce, vorn_string* name) {
    return {.offset = 0, .flags = VORN_FN_IMPLICIT_PUBLIC, .name = name, .doc_comment = nullptr, .ce = ce};
}

// False for a null object, too.
bool has_in_property_table(vorn_object* object, vorn_string* name);

// A list of the keys of the object's properties that are text, not empty and not mangled. The caller owns it.
vorn_array* public_property_names(vorn_object* object);
