// What the object library offers to its own families of classes and to other modules: its classes, and a few
// helpers.
#pragma once

#include "Vorn/runtime/vorn_api.h"

extern "C" {

// Each class has its entry in a variable such as skl_ce_RuntimeException, from the module's start-up on.
#define SKL_CLASS(name) extern vorn_class_entry* skl_ce_##name;
#include "classes.inc"
#undef SKL_CLASS

extern vorn_object_handlers skl_handler_SklObjectStorage;

// Register a class while a module starts, and store its entry. Without a hook for creating objects, a subclass has its
// parent's. Classes with a record of their own are simpler to declare through vorn_native_class.
using skl_create_object_func = vorn_object* (*)(vorn_class_entry* ce);
void skl_register_std_class(vorn_class_entry** ce, const char* name, skl_create_object_func create,
                            const vorn_function_entry* methods);
void skl_register_sub_class(vorn_class_entry** ce, vorn_class_entry* parent, const char* name,
                            skl_create_object_func create, const vorn_function_entry* methods);

// Makes an object without calling its constructor; the cell owns it. FAILURE leaves an exception pending.
int skl_instantiate(vorn_class_entry* ce, vval* object);

// The index that a value stands for in a list or a fixed array, or -1. Nothing is reported.
int64_t skl_offset_convert_to_long(vval* offset);

// 32 hexadecimal digits that no other living object of this request has. The caller owns the string.
vorn_string* kiv_skl_object_hash(vval* object);

// Walks a Traversable and calls the function at each element, until it answers VORN_HASH_APPLY_STOP. FAILURE when an
// exception is pending.
using skl_iterator_apply_func = int (*)(vorn_iterator* iterator, void* user);
int skl_iterator_apply(vval* object, skl_iterator_apply_func apply, void* user);
}

// A float as an index: the fraction is dropped, and what is no integer then gives the lowest one.
inline int64_t skl_index_of_double(double number) {
    return number >= -0x1p63 && number < 0x1p63 ? static_cast<int64_t>(number) : INT64_MIN;
}

// The library's hooks for foreach call this when they cannot hand out references. It throws, and gives null.
vorn_iterator* skl_refuse_foreach_by_reference();

// Makes an object and calls its constructor; the arguments stay the caller's. False with an exception pending, and then
// the cell is null.
bool skl_new_with_arguments(vval* object, vorn_class_entry* ce, std::span<vval> arguments);
