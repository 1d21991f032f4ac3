// What an object of an unknown class becomes when it is unserialized: it keeps its properties and the class's name.
#pragma once

#include "Vorn/objects/vorn_objects.h"

inline constexpr const char KIV_CLASS_NAME_PROPERTY[] = "__KIV_Incomplete_Class_Name";

extern "C" {
// Registers the class as the standard module starts, and returns it. The class table owns it.
vorn_class_entry* kiv_create_incomplete_class();

// Returns the name of the unknown class, which is the caller's, or null when the object does not know it.
vorn_string* kiv_lookup_class_name(vval* object);

// Stores a copy of that name in the object.
void kiv_store_class_name(vval* object, const char* name, size_t length);
}
