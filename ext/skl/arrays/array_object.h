// ArrayObject, ArrayIterator and RecursiveArrayIterator: objects that behave as arrays. They share one record.
#pragma once

#include "Vorn/objects/vorn_native_class.h"
#include "ext/skl/kiv_skl.h"

enum skl_array_flag : uint32_t {
    STD_PROP_LIST = 1,     // listings show the object's own properties, not the elements
    ARRAY_AS_PROPS = 2,    // names that are no properties reach the elements
    CHILD_ARRAYS_ONLY = 4, // objects have no children
    ARRAY_PUBLIC_FLAGS = 0xFFFF,

    // A subclass has put its own method in the place of this one.
    ARRAY_USER_REWIND = 0x10000,
    ARRAY_USER_VALID = 0x20000,
    ARRAY_USER_KEY = 0x40000,
    ARRAY_USER_CURRENT = 0x80000,
    ARRAY_USER_NEXT = 0x100000,

    ARRAY_STORAGE_SELF = 0x1000000,  // the elements are the object's own properties, and `storage` is undefined
    ARRAY_STORAGE_OTHER = 0x2000000, // `storage` is another array object; such links never form a ring
    ARRAY_CLONE_MASK = ARRAY_PUBLIC_FLAGS | ARRAY_STORAGE_SELF,
};

// Script code may replace the table of the elements at any time: no pointer to it or into it outlives a call out.
struct skl_array_record {
    vval storage;                                    // an array that is not immutable, or an object
    uint32_t iterator_position = VORN_INVALID_INDEX; // the slot of a registered iterator, once one was needed
    uint32_t flags;
    uint32_t sort_depth; // counted in the owner of the table
    bool was_linked_to;  // another array object has had this one as its storage
    vorn_override offset_get_override;
    vorn_override offset_set_override;
    vorn_override offset_exists_override;
    vorn_override offset_unset_override;
    vorn_override count_override;
    vorn_class_entry* iterator_class;

    void init();
    void release();
    void copy_from(const skl_array_record& other);
    void list_cells(vorn_cell_list& cells) { cells.add(storage); }
    void debug_info(vorn_debug_view& view);

    // The record at the end of the links, which has the array or the object whose properties are the elements.
    skl_array_record& owner() {
        skl_array_record* record = this;
        while (record->flags & ARRAY_STORAGE_OTHER) record = vorn_native<skl_array_record>(record->storage.obj);
        return *record;
    }
    bool has_object_storage() { return !owner().storage.is_array(); }

    vorn_object std;
};

extern vorn_object_handlers skl_array_object_handlers;
extern vorn_object_handlers skl_array_iterator_handlers;

// The record of an object of the three classes; null for other objects.
inline skl_array_record* skl_as_array_object(vorn_object* object) {
    bool is_one = object->handlers == &skl_array_object_handlers || object->handlers == &skl_array_iterator_handlers;
    return is_one ? vorn_native<skl_array_record>(object) : nullptr;
}

// The table of the elements: as it is, for reading, or after it was made the owner's alone.
vorn_array* skl_array_storage_table(skl_array_record& self);
vorn_array* skl_array_writable_table(skl_array_record& self);
vorn_array* skl_array_copy_elements(skl_array_record& self); // the caller owns the result

// Puts the object over a copy of an array, or over an object, and adds the flags; with take_flags those of an array
// object instead. False with an exception pending when the value cannot serve.
bool skl_array_set_storage(skl_array_record& self, const vval* value, uint32_t flags, bool take_flags);
// The same for a storage that is known to be sound, whose holder moves in: an array, an object that is no array object,
// or an undefined value for the object's own properties.
void skl_array_replace_storage(skl_array_record& self, vval storage);

bool skl_array_refuses_change(skl_array_record& self); // true after a warning, while the elements are being sorted

// The position is the object's own: its methods and foreach move the same one.
vorn_hash_bucket* skl_array_current(skl_array_record& self); // null at the end
void skl_array_current_key(skl_array_record& self, vval* key);
void skl_array_advance(skl_array_record& self);
void skl_array_reset_position(skl_array_record& self);
bool skl_array_seek(skl_array_record& self, int64_t place); // counted from 0; false, at the end, when there is no such
void skl_array_forget_position(skl_array_record& self);
int64_t skl_array_count_elements(skl_array_record& self);
vorn_iterator* skl_array_make_iterator(vorn_class_entry* ce, vval* object, int by_reference);

// Elements. The handlers respect a subclass's offset methods; the native methods, which those may call, do not.
enum class skl_overrides : bool { off, on };
enum skl_element_check : int { ELEMENT_IS_SET = 0, ELEMENT_IS_NOT_EMPTY = 1, ELEMENT_EXISTS = 2 };

// Gives the element's cell, one of the executor's shared cells, or `result`, which the caller then owns.
vval* skl_array_read_element(skl_array_record& self, vval* offset, int mode, vval* result, skl_overrides overrides);
bool skl_array_has_element(skl_array_record& self, vval* offset, int check, skl_overrides overrides);
void skl_array_write_element(skl_array_record& self, vval* offset, vval* value, skl_overrides overrides);
void skl_array_unset_element(skl_array_record& self, vval* offset, skl_overrides overrides);
void skl_array_append(skl_array_record& self, vval* value); // the value stays the caller's

void skl_array_fill_handlers(vorn_object_handlers& handlers);
