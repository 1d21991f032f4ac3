// Classes, objects, the object store and the table of operations that every object carries.
//
// The top of vorn_types.h explains the words for ownership.
#pragma once

#include "Vorn/compiler/vorn_code.h"

enum vorn_class_type : uint8_t { VORN_INTERNAL_CLASS = 1, VORN_USER_CLASS = 2 };

enum vorn_class_flag : uint32_t {
    VORN_CLASS_FINAL = 0x4,
    VORN_CLASS_IMPLICIT_ABSTRACT = 0x10, // has abstract methods
    VORN_CLASS_EXPLICIT_ABSTRACT = 0x20,
    VORN_CLASS_INTERFACE = 0x40,
    VORN_CLASS_TRAIT = 0x80,
    VORN_CLASS_ANONYMOUS = 0x100,
    VORN_CLASS_ANON_BOUND = 0x200,              // an anonymous class whose declaration has run
    VORN_CLASS_LACKS_TRAITS = 0x400,            // traits are still to be bound: neither objects nor children yet
    VORN_CLASS_IMPLEMENTS_INTERFACES = 0x80000, // interfaces are bound after the declaration
    VORN_CLASS_CONSTANTS_UPDATED = 0x100000,    // constant expressions of constants and defaults are evaluated
    VORN_CLASS_USES_TRAITS = 0x400000,          // traits are bound after the declaration
    VORN_CLASS_STATIC_IN_METHODS = 0x800000,    // a method has static variables
    VORN_CLASS_USES_GUARDS = 0x1000000,         // objects carry a hidden guard slot
};

struct vorn_iterator;
struct vorn_object_handlers;
struct vorn_serialize_data;
struct vorn_unserialize_data;
struct vorn_fcall_info;

struct vorn_object {
    vorn_refcounted gc;
    uint32_t handle; // index in the store
    vorn_class_entry* ce;
    const vorn_object_handlers* handlers;
    vorn_array* properties; // dynamic ones, or all of them once somebody asked; null until then

    // Declared properties lie behind the header, then the guard slot if the class has it.
    vval* slots() { return reinterpret_cast<vval*>(this + 1); }
    const vval* slots() const { return reinterpret_cast<const vval*>(this + 1); }
    vval* slot(uint32_t offset) { return reinterpret_cast<vval*>(reinterpret_cast<char*>(this) + offset); }
};

enum : uint32_t { OBJECT_DESTRUCTOR_CALLED = 0x100, OBJECT_FREE_CALLED = 0x200 }; // in the type word

struct vorn_objects_store {
    vorn_object** object_buckets; // bit 0 set: a dead entry
    uint32_t top;
    uint32_t size;
    int32_t free_list_head; // −1: empty
};

struct vorn_property_info {
    uint32_t offset;   // bytes from the object header, or index of the static slot
    uint32_t flags;    // vorn_fn_flag
    vorn_string* name; // key in the property table, mangled unless public
    vorn_string* doc_comment;
    vorn_class_entry* ce;
};

struct vorn_class_constant {
    vval value; // access flags in the auxiliary word
    vorn_string* doc_comment;
    vorn_class_entry* ce;

    uint32_t flags() const { return value.aux; }
};

struct vorn_trait_method_reference {
    vorn_string* method_name;
    vorn_string* class_name; // null where the clause names only the method
};
struct vorn_trait_alias {
    vorn_trait_method_reference trait_method;
    vorn_string* alias; // null when only the visibility changes
    uint32_t modifiers;
};
struct vorn_trait_precedence {
    vorn_trait_method_reference trait_method;
    uint32_t num_excludes;
    vorn_string* exclude_class_names[];
};

// Methods of iterators and aggregates, filled on first use.
struct vorn_class_iterator_methods {
    vorn_function* get_iterator;
    vorn_function* valid;
    vorn_function* current;
    vorn_function* key;
    vorn_function* next;
    vorn_function* rewind;
};

struct vorn_function_entry;

struct vorn_class_entry {
    uint8_t type;
    vorn_string* name;
    vorn_class_entry* parent;
    int32_t refcount;
    uint32_t ce_flags;
    int32_t default_properties_count; // inherited ones included, as below
    int32_t default_static_members_count;
    vval* default_properties_table;
    vval* default_static_members_table; // an inherited one is indirect: the parent's slot
    vval* static_members_table;         // native classes: null until first used in a request
    vorn_array function_table;
    vorn_array properties_info;
    vorn_array constants_table;
    vorn_function* constructor;
    vorn_function* destructor;
    vorn_function* clone;
    vorn_function* magic_get;
    vorn_function* magic_set;
    vorn_function* magic_unset;
    vorn_function* magic_isset;
    vorn_function* magic_call;
    vorn_function* magic_callstatic;
    vorn_function* magic_tostring;
    vorn_function* magic_debuginfo;
    vorn_function* serialize_method;
    vorn_function* unserialize_method;
    vorn_class_iterator_methods* iterator_methods;
    union {
        vorn_object* (*create_object)(vorn_class_entry* ce);                                  // null: vorn_objects_new
        int (*interface_gets_implemented)(vorn_class_entry* interface, vorn_class_entry* ce); // interfaces
    };
    vorn_iterator* (*get_iterator)(vorn_class_entry* ce, vval* object, int by_reference);
    vorn_function* (*get_static_method)(vorn_class_entry* ce, vorn_string* name);
    int (*serialize)(vval* object, unsigned char** buffer, size_t* length, vorn_serialize_data* data);
    int (*unserialize)(vval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length,
                       vorn_unserialize_data* data);
    uint32_t num_interfaces;
    uint32_t num_traits;
    vorn_class_entry** interfaces; // inherited ones first
    vorn_class_entry** traits;
    vorn_trait_alias** trait_aliases;          // null-terminated
    vorn_trait_precedence** trait_precedences; // null-terminated
    union {
        struct {
            vorn_string* filename;
            uint32_t line_start;
            uint32_t line_end;
            vorn_string* doc_comment;
        } user;
        struct {
            const vorn_function_entry* builtin_functions;
            vorn_module_entry* module;
        } internal;
    } info;

    bool has(uint32_t flag) const { return ce_flags & flag; }
};

// How a property is read: vorn_fetch_mode. Cache slots are two words of the calling instruction's, or null.
struct vorn_object_handlers {
    int32_t offset;                              // the header's place in the allocation
    void (*free_object)(vorn_object* object);    // contents, not memory
    void (*destroy_object)(vorn_object* object); // the destructor; may leave the object alive
    vorn_object* (*clone_obj)(vval* object);     // null: can't be cloned
    vval* (*read_property)(vval* object, vval* name, int mode, void** cache_slot, vval* result);
    void (*write_property)(vval* object, vval* name, vval* value, void** cache_slot);
    vval* (*read_dimension)(vval* object, vval* offset, int mode, vval* result);
    void (*write_dimension)(vval* object, vval* offset, vval* value);                     // no offset: append
    vval* (*get_property_ptr_ptr)(vval* object, vval* name, int mode, void** cache_slot); // null: read, then write
    vval* (*get_value)(vval* object, vval* result);
    void (*set_value)(vval* object, vval* value);
    int (*has_property)(vval* object, vval* name, int check, void** cache_slot); // 0 isset, 1 not empty, 2 exists
    void (*unset_property)(vval* object, vval* name, void** cache_slot);
    int (*has_dimension)(vval* object, vval* offset, int check_empty);
    void (*unset_dimension)(vval* object, vval* offset);
    vorn_array* (*get_properties)(vval* object);
    vorn_function* (*get_method)(vorn_object** object, vorn_string* name, const vval* key);
    int (*call_overloaded)(vorn_string* method, vorn_object* object, vorn_execute_data* frame, vval* return_value);
    vorn_function* (*get_constructor)(vorn_object* object);
    vorn_string* (*get_class_name)(const vorn_object* object); // the string is the caller's
    int (*compare_objects)(vval* object1, vval* object2);
    int (*cast_object)(vval* object, vval* result, int type);
    int (*get_count)(vval* object, int64_t* count);
    vorn_array* (*get_debug_info)(vval* object, int* is_temporary);
    int (*get_closure)(vval* object, vorn_class_entry** ce, vorn_function** function, vorn_object** bound);
    vorn_array* (*get_gc)(vval* object, vval** table, int* count);
    int (*apply_operator)(uint8_t opcode, vval* result, vval* op1, vval* op2);
    int (*compare_values)(vval* result, vval* op1, vval* op2);
};

// The class that decides who may call a protected method: where it was declared first.
inline vorn_class_entry* vorn_function_root_class(const vorn_function* function) {
    return function->common.prototype ? function->common.prototype->common.scope : function->common.scope;
}

inline vorn_property_info* const VORN_PROPERTY_WRONG = reinterpret_cast<vorn_property_info*>(~uintptr_t{0});

extern "C" {

extern const vorn_object_handlers std_object_handlers;

// Returns the static text "public", "protected" or "private".
const char* vorn_visibility_name(uint32_t flags);

// Returns the class whose members are accessible now, or null: the one that native code has imposed, else that of the
// running code.
vorn_class_entry* vorn_calling_scope();

// Calls a method that the object's class is known to have. The arguments stay the caller's. The result is the caller's,
// and undefined after an exception.
void vorn_call_known_method(vorn_function* method, vorn_object* object, vval* result, uint32_t arg_count = 0,
                            vval* args = nullptr);

// Sets up the header of a newly allocated object and enters it in the store. Its one count is the caller's, who still
// has to set the handlers and fill the property slots.
void vorn_object_std_init(vorn_object* object, vorn_class_entry* ce);

// These return a new plain object, which is the caller's. They neither check the class nor run a constructor.
vorn_object* vorn_objects_new(vorn_class_entry* ce);  // property slots are left unfilled
vorn_object* vorn_objects_make(vorn_class_entry* ce); // with their defaults, which must have been evaluated

// The standard free_object handler: it releases the properties, but does not free the object's memory.
void vorn_object_std_dtor(vorn_object* object);

// The standard destroy_object handler: it runs the destructor, which may leave an exception pending. The caller must
// hold the object meanwhile.
void vorn_objects_destroy_object(vorn_object* object);

// The standard clone_obj handler. The copy is the caller's, even when __clone has thrown.
vorn_object* vorn_objects_clone_obj(vval* object);

// Copies the properties into a new object whose slots are initialised, and then calls its __clone, which may throw.
void vorn_objects_clone_members(vorn_object* to, vorn_object* from);

// The store knows every object of the request by its handle, without holding it. These are the engine's: they start and
// end the store, enter and remove an object, and end the objects that are left when the request ends.
void vorn_objects_store_init(vorn_objects_store* store, uint32_t size);
void vorn_objects_store_destroy(vorn_objects_store* store);
void vorn_objects_store_put(vorn_object* object);
void vorn_objects_store_del(vorn_object* object); // its count reached zero
void vorn_objects_store_call_destructors(vorn_objects_store* store);
void vorn_objects_store_mark_destructed(vorn_objects_store* store);
void vorn_objects_store_drop_destructors(vorn_objects_store* store); // generators still reach their finally blocks
void vorn_objects_store_free_object_storage(vorn_objects_store* store, bool fast_shutdown);

// The magic methods that are running for a property.
enum vorn_property_guard : uint32_t { IN_GET = 1, IN_SET = 2, IN_UNSET = 4, IN_ISSET = 8 };

// Returns the class's record of a declared property, or null for a dynamic one. It returns VORN_PROPERTY_WRONG when the
// name is illegal or not accessible now, and throws an Error then unless silent.
vorn_property_info* vorn_get_property_info(const vorn_class_entry* ce, vorn_string* name, bool silent);

// Returns SUCCESS if the running code may see the property under this key of the property table, else FAILURE without a
// report.
int vorn_check_property_access(const vorn_object* object, vorn_string* key);

// Returns whether the running code sees this element of the property table when it lists the object's properties.
bool vorn_lists_property(const vorn_object* object, const vorn_hash_bucket* element);

// Returns the object's word of vorn_property_guard bits for the name. The class must have VORN_CLASS_USES_GUARDS.
uint32_t* vorn_get_property_guard(vorn_object* object, vorn_string* name);
void vorn_clear_property_guards(); // a fatal error has ended all magic methods

// The first builds object->properties if there is none. The object owns the table.
void rebuild_object_properties(vorn_object* object);
void vorn_separate_properties(vorn_object* object); // a table of its own, see vorn_own_properties

// Returns the borrowed table of all properties, in which the declared ones are indirect values.
vorn_array* vorn_std_get_properties(vval* object);

// These are the standard handlers for properties. Magic methods may run, and a failure is a notice or a pending
// exception. Reading returns either a borrowed cell, or `result` filled with a value that is the caller's. Writing
// copies the value. The cell for a change in place is borrowed; null means that the caller has to read and then write.
vval* vorn_std_read_property(vval* object, vval* name, int mode, void** cache_slot, vval* result);
void vorn_std_write_property(vval* object, vval* name, vval* value, void** cache_slot);
vval* vorn_std_get_property_ptr_ptr(vval* object, vval* name, int mode, void** cache_slot);
int vorn_std_has_property(vval* object, vval* name, int check, void** cache_slot);
void vorn_std_unset_property(vval* object, vval* name, void** cache_slot);

// These return 1 if a protected member of the class may be used from `scope`, or the private method by the running
// code, else 0.
int vorn_check_protected(const vorn_class_entry* ce, const vorn_class_entry* scope);
int vorn_check_private(const vorn_function* function, const vorn_class_entry* ce, vorn_string* lower_name);

// Returns a stand-in function that passes a call of the method on to __call or __callStatic, which the class must have.
// It serves one call, which frees it; whoever does not call it has to free it.
vorn_function* vorn_get_call_trampoline_func(vorn_class_entry* ce, vorn_string* method, bool is_static);

// These return the class's own function, or a stand-in as above. The key is the name in lower case, or null. They
// return null when there is no such function, and also, with an Error thrown, when the running code may not call it.
vorn_function* vorn_std_get_method(vorn_object** object, vorn_string* name, const vval* key);
vorn_function* vorn_std_get_static_method(vorn_class_entry* ce, vorn_string* name, const vval* key);
vorn_function* vorn_std_get_constructor(vorn_object* object);

// Makes this request's static properties of a native class, if they are not there yet.
void vorn_class_init_statics(vorn_class_entry* ce);

// Returns the borrowed cell, or null if the property is missing or not accessible, which throws an Error unless silent.
vval* vorn_std_get_static_property(vorn_class_entry* ce, vorn_string* name, bool silent);

// Always throws an Error and returns false.
bool vorn_std_unset_static_property(vorn_class_entry* ce, vorn_string* name);

// The name is the caller's.
vorn_string* vorn_std_get_class_name(const vorn_object* object);

// Returns 0 for equal objects, else their order; objects of different classes give 1. A cycle is a fatal error.
int vorn_std_compare_objects(vval* o1, vval* o2);

// Converts the object to the type; the result is the caller's. It returns FAILURE for a string when there is no
// __toString, and for types other than strings, truth values and numbers.
int vorn_std_cast_object_tostring(vval* object, vval* result, int type);

// Returns the table that dumps show, or null. It is the caller's if *is_temporary is set, else borrowed.
vorn_array* vorn_std_get_debug_info(vval* object, int* is_temporary);

// These call the methods of ArrayAccess, and throw an Error if the object has none. Offset and value stay the caller's.
// Reading returns `result` with a value that is the caller's, a borrowed null, or a null pointer after an exception.
vval* vorn_std_read_dimension(vval* object, vval* offset, int mode, vval* result);
void vorn_std_write_dimension(vval* object, vval* offset, vval* value);
int vorn_std_has_dimension(vval* object, vval* offset, int check_empty);
void vorn_std_unset_dimension(vval* object, vval* offset);

// Finds __invoke, or returns FAILURE without a report. All that it sets is borrowed.
int vorn_std_get_closure(vval* object, vorn_class_entry** ce, vorn_function** function, vorn_object** bound);

// The standard get_gc handler. It returns a borrowed table, or sets a borrowed row of cells, for the collector to
// follow.
vorn_array* vorn_std_get_gc(vval* object, vval** table, int* count);
// The properties as the cycle collector sees them: their table if there is one, else the declared slots.
vorn_array* vorn_property_cells(vorn_object* object, vval** table, int* count);
}

// A default value for a cell of this request: what lies in persistent memory is duplicated.
inline void vval_copy_to_request(vval* to, const vval* from) {
    vval_move(to, from);
    if (to->is_counted() && to->counted->has(GC_FLAG_PERSISTENT)) vval_copy_ctor_func(to);
    else vval_hold(to);
}

// Fills the slots of a new object with copies of the class's defaults. What was in the slots is not released.
inline void vorn_copy_default_properties(vorn_object* object, const vorn_class_entry* ce) {
    const vval* value = ce->default_properties_table;
    for (vval *slot = object->slots(), *end = slot + ce->default_properties_count; slot != end; ++slot)
        vval_copy_to_request(slot, value++);
}

// No object can be made of a class with one of these flags.
inline constexpr uint32_t VORN_CLASS_NO_OBJECTS = VORN_CLASS_INTERFACE | VORN_CLASS_TRAIT | VORN_CLASS_LACKS_TRAITS |
                                                  VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_EXPLICIT_ABSTRACT;

// An instruction with a literal name owns two words: the class that it met last, and where objects of that class have
// the property. Above 0 that is the offset of a declared one's cell. Else the property is dynamic: −1, or −2 − the byte
// position of the bucket where the name was found last, which may lie elsewhere in the next object's table.

inline constexpr intptr_t VORN_DYNAMIC_PROPERTY = -1;

// Returns the borrowed cell of a dynamic property, or null. It tries the cached place first, and updates the cache.
VORN_INLINE vval* vorn_find_dynamic_property(const vorn_array* table, vorn_string* name, void** cache_slot) {
    auto place = reinterpret_cast<intptr_t>(cache_slot[1]);
    if (place != VORN_DYNAMIC_PROPERTY) {
        size_t position = -2 - place;
        if (position < table->used * sizeof(vorn_hash_bucket)) {
            auto* bucket = reinterpret_cast<vorn_hash_bucket*>(reinterpret_cast<char*>(table->data) + position);
            bool same = bucket->key == name ||
                        (bucket->key && bucket->h == name->h && vorn_string_equal_content(bucket->key, name));
            if (same && !bucket->val.is_undef()) return &bucket->val;
        }
        cache_slot[1] = reinterpret_cast<void*>(VORN_DYNAMIC_PROPERTY);
    }
    vval* found = vorn_hash_find(table, name);
    if (found)
        cache_slot[1] =
            reinterpret_cast<void*>(-2 - (reinterpret_cast<char*>(found) - reinterpret_cast<char*>(table->data)));
    return found;
}

// Returns the borrowed cell of the property if the cache leads to it. Null means that the object's handler has to look.
VORN_INLINE vval* vorn_cached_property(vorn_object* object, vorn_string* name, void** cache_slot) {
    if (VORN_UNLIKELY(cache_slot[0] != object->ce)) return nullptr;
    auto place = reinterpret_cast<intptr_t>(cache_slot[1]);
    if (VORN_LIKELY(place > 0)) {
        vval* cell = object->slot(static_cast<uint32_t>(place));
        return VORN_LIKELY(!cell->is_undef()) ? cell : nullptr;
    }
    return object->properties ? vorn_find_dynamic_property(object->properties, name, cache_slot) : nullptr;
}

// Returns the object's own table of properties, to be written to. Copies of an object share theirs until one of them
// calls this.
VORN_INLINE vorn_array* vorn_own_properties(vorn_object* object) {
    if (VORN_UNLIKELY(object->properties->gc.refcount > 1)) vorn_separate_properties(object);
    return object->properties;
}

// Allocation of a native class's own record, whose vorn_object comes last: size of the record plus the declared slots.
inline size_t vorn_object_slots_size(const vorn_class_entry* ce) {
    return sizeof(vval) * (ce->default_properties_count + (ce->has(VORN_CLASS_USES_GUARDS) ? 1 : 0));
}
// The native record around an object header: vorn_native<my_record>(object), with `vorn_object std` as its last field.
template <class T> inline T* vorn_native(vorn_object* object) {
    return reinterpret_cast<T*>(reinterpret_cast<char*>(object) - offsetof(T, std));
}
