// What an object of an unknown class becomes when it is unserialized: it keeps its properties and the class's name, or
// the text that the class made by itself.
#pragma once

#include "Vorn/objects/vorn_objects.h"

inline constexpr const char KIV_CLASS_NAME_PROPERTY[] = "__KIV_Incomplete_Class_Name";

struct kiv_incomplete_object {
    vorn_string* text;    // null for one with properties
    uint32_t value_count; // in the text

    void release() { vorn_string_release_maybe(text); }
    void copy_from(const kiv_incomplete_object& other) {
        if (other.text) text = vorn_string_copy(other.text);
        value_count = other.value_count;
    }
    vorn_object std;
};

extern "C" {
// Registers the class as the standard module starts, and returns it. The class table owns it.
vorn_class_entry* kiv_create_incomplete_class();

// Returns the name of the unknown class, which is the caller's, or null when the object does not know it.
vorn_string* kiv_lookup_class_name(vval* object);

// Stores a copy of that name in the object.
void kiv_store_class_name(vval* object, const char* name, size_t length);
}
