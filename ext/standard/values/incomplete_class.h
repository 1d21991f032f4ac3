// What an object of an unknown class becomes when it is unserialized: it keeps its properties and the class's name, or
// the text that the class made by itself.
#pragma once

#include "Vorn/objects/vorn_native_class.h"

inline constexpr const char KIV_CLASS_NAME_PROPERTY[] = "__KIV_Incomplete_Class_Name";

// References in that text call other values by their numbers, which change with what lies before it. So it is kept in
// pieces: a text, how many values this has, a value, and so on in turns, with a text and its number at the end.
struct kiv_incomplete_object {
    vval pieces;         // an array; undefined for an object with properties
    vval called;         // a table of objects that the texts call by number, under it; null is the object itself
    size_t length;       // of the whole text when it was read
    size_t packed_count; // how many values its strings seem to hold, which may have numbers as well
    size_t deeper_count; // how many of these lie in strings within those

    void release() {
        vval_release(&pieces);
        vval_release(&called);
    }
    void copy_from(const kiv_incomplete_object& other) {
        vval_copy(&pieces, &other.pieces);
        vval_copy(&called, &other.called);
        length = other.length;
        packed_count = other.packed_count;
        deeper_count = other.deeper_count;
    }
    void list_cells(vorn_cell_list& cells) {
        cells.add(pieces);
        cells.add(called);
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
