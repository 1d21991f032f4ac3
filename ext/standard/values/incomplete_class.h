// What an object of an unknown class becomes when it is unserialized: it keeps its properties and the class's name.
#pragma once

#include "Vorn/objects/vorn_objects.h"

inline constexpr const char KIV_CLASS_NAME_PROPERTY[] = "__KIV_Incomplete_Class_Name";

extern "C" {
vorn_class_entry* kiv_create_incomplete_class();
vorn_string* kiv_lookup_class_name(vval* object); // with a holder; null when the object doesn't know it
void kiv_store_class_name(vval* object, const char* name, size_t length);
}
