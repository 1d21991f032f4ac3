#pragma once

#include "vorn_objects.h"

struct vorn_closure {
    vorn_object std;
    vorn_function func; // a copy of the whole record
    vval this_ptr;      // the bound object or undefined
    vorn_class_entry* called_scope;
    vorn_native_handler orig_internal_handler;
};

extern "C" {
extern vorn_class_entry* vorn_ce_closure;

void vorn_register_closure_ce();
void vorn_create_closure(vval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope,
                         vval* this_ptr);
void vorn_create_fake_closure(vval* result, vorn_function* function, vorn_class_entry* scope,
                              vorn_class_entry* called_scope, vval* this_ptr);
vorn_function* vorn_get_closure_invoke_method(vorn_object* object);
const vorn_function* vorn_get_closure_method_def(vval* closure);
vval* vorn_get_closure_this_ptr(vval* closure);
void vorn_closure_bind_static_slot(vval* closure, uint32_t offset, vval* value);
void vorn_closure_bind_static_by_name(vval* closure, vorn_string* name, vval* value);
}
