// The engine's interfaces, the iterators that foreach drives, and calls of methods from native code.
//
// The top of vorn_types.h explains the words for ownership.
#pragma once

#include "vorn_objects.h"

struct vorn_iterator_funcs {
    void (*dtor)(vorn_iterator* iter); // releases what it holds, not the record
    int (*valid)(vorn_iterator* iter); // SUCCESS on an element, FAILURE at the end
    vval* (*get_current_data)(vorn_iterator* iter);
    void (*get_current_key)(vorn_iterator* iter, vval* key); // null: the caller counts
    void (*move_forward)(vorn_iterator* iter);
    void (*rewind)(vorn_iterator* iter);             // may be null
    void (*invalidate_current)(vorn_iterator* iter); // may be null
};

struct vorn_iterator {
    vorn_object std;
    vval unused_slot;
    vval data; // what is iterated
    const vorn_iterator_funcs* funcs;
    uint64_t index; // kept by the caller
};

// Drives a script's Iterator.
struct vorn_user_iterator {
    vorn_iterator it;
    vorn_class_entry* ce;
    vval value; // cached; undefined when not fetched at this position
};

extern "C" {

extern vorn_class_entry* vorn_ce_traversable;
extern vorn_class_entry* vorn_ce_aggregate;
extern vorn_class_entry* vorn_ce_iterator;
extern vorn_class_entry* vorn_ce_arrayaccess;
extern vorn_class_entry* vorn_ce_serializable;
extern vorn_class_entry* vorn_ce_countable;

// The engine calls these once as it starts.
void vorn_register_interfaces();
void vorn_register_default_classes();
void vorn_register_iterator_wrapper();

// Makes a record in request memory an object whose one count is the caller's, who then sets `data` and `funcs`.
void vorn_iterator_init(vorn_iterator* iter);

// Releases the iterator. With the last count its dtor function runs and the record is freed.
void vorn_iterator_dtor(vorn_iterator* iter);

// Returns the borrowed iterator if the value is one, else null.
vorn_iterator* vorn_iterator_unwrap(vval* value);

// These are the get_iterator hooks of script classes that implement IteratorAggregate and Iterator. The iterator is the
// caller's; null comes with an exception pending.
vorn_iterator* vorn_user_it_get_new_iterator(vorn_class_entry* ce, vval* object, int by_reference);
vorn_iterator* vorn_user_it_create(vorn_class_entry* ce, vval* object, int by_reference);

// Calls getIterator(). The result is the caller's, and undefined after an exception.
void vorn_user_it_new_iterator(vorn_class_entry* ce, vval* object, vval* result);

// These call the methods of a script's Iterator, so look for a pending exception after each. The current value is
// borrowed from the iterator until it moves, and undefined after an exception; the key is the caller's.
int vorn_user_it_valid(vorn_iterator* iter);
vval* vorn_user_it_get_current_data(vorn_iterator* iter);
void vorn_user_it_get_current_key(vorn_iterator* iter, vval* key);
void vorn_user_it_move_forward(vorn_iterator* iter);
void vorn_user_it_rewind(vorn_iterator* iter);
void vorn_user_it_invalidate_current(vorn_iterator* iter);

// These are the hooks of classes that implement Serializable. The buffer that the first makes is request memory and the
// caller's; FAILURE without an exception means that the method returned null. The second puts a new object into the
// cell, which the caller releases in either case; its FAILURE comes with an exception.
int vorn_user_serialize(vval* object, unsigned char** buffer, size_t* length, vorn_serialize_data* data);
int vorn_user_unserialize(vval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length,
                          vorn_unserialize_data* data);

// The hooks of classes that cannot be serialized: they throw an exception and return FAILURE.
int vorn_class_serialize_deny(vval* object, unsigned char** buffer, size_t* length, vorn_serialize_data* data);
int vorn_class_unserialize_deny(vval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length,
                                vorn_unserialize_data* data);

// Calls a method, named in lower case, with up to two arguments, which stay the caller's. A cache, if given, keeps the
// function between calls. It returns `result`, whose value is the caller's and undefined after an exception; if that is
// null, the value is released. A method that does not exist is a fatal error.
vval* vorn_call_method(vval* object, vorn_class_entry* ce, vorn_function** cache, const char* name, size_t length,
                       vval* result, int argument_count, vval* arg1, vval* arg2);
}

// What count() and its instruction give: the number of elements, or what an object says of itself. Other values count
// as one, and null as none, after a warning from the named function. The caller holds the value, since script code can
// run.
int64_t vorn_count_value(vval* value, const char* function);

// The same with the name as a view, and as many arguments as are given.
inline vval* vorn_call_method(vval* object, vorn_class_entry* ce, vorn_function** cache, std::string_view name,
                              vval* result, vval* arg1 = nullptr, vval* arg2 = nullptr) {
    return vorn_call_method(object, ce, cache, name.data(), name.size(), result, !!arg1 + !!arg2, arg1, arg2);
}
