// Closures: functions as objects.
#pragma once

#include "vorn_objects.h"

struct vorn_fcall_info_cache;

struct vorn_closure {
    vorn_object std;
    vorn_function func; // a copy of the whole record
    vval this_ptr;      // the bound object or undefined
    vorn_class_entry* called_scope;
    vorn_native_handler orig_internal_handler;
};

extern "C" {
extern vorn_class_entry* vorn_ce_closure;

// The engine calls this once as it starts.
void vorn_register_closure_ce();

// These put a new closure into the result, which is the caller's. It has its own copy of the function and its own count
// of the object in this_ptr, which may be null. A fake closure stands for a function or method that has a name. They
// cannot fail.
void vorn_create_closure(vval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope,
                         vval* this_ptr);
void vorn_create_fake_closure(vval* result, vorn_function* function, vorn_class_entry* scope,
                              vorn_class_entry* called_scope, vval* this_ptr);
// The same for what a callable was resolved to. A function that was made for that one call is freed.
void vorn_create_closure_from_callable(vval* result, const vorn_fcall_info_cache* callable);

// Returns a stand-in for the closure's __invoke in request memory. It serves one call, which frees it; whoever does not
// call it has to free it.
vorn_function* vorn_get_closure_invoke_method(vorn_object* object);

// These return the closure's function and its bound object, which is undefined if there is none. Both are borrowed.
const vorn_function* vorn_get_closure_method_def(vval* closure);
vval* vorn_get_closure_this_ptr(vval* closure);

// These set a variable that the closure has captured, and take over the value.
void vorn_closure_bind_static_slot(vval* closure, uint32_t offset, vval* value);
void vorn_closure_bind_static_by_name(vval* closure, vorn_string* name, vval* value);
}
