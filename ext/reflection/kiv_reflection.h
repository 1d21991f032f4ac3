// What other modules may use of reflection: its classes, and a ReflectionClass for a class.
#pragma once

#include "Vorn/base/vorn_types.h"

extern "C" {

extern vorn_class_entry* reflection_exception_ptr;
extern vorn_class_entry* reflection_ptr;
extern vorn_class_entry* reflector_ptr;
extern vorn_class_entry* reflection_function_abstract_ptr;
extern vorn_class_entry* reflection_function_ptr;
extern vorn_class_entry* reflection_generator_ptr;
extern vorn_class_entry* reflection_parameter_ptr;
extern vorn_class_entry* reflection_type_ptr;
extern vorn_class_entry* reflection_named_type_ptr;
extern vorn_class_entry* reflection_method_ptr;
extern vorn_class_entry* reflection_class_ptr;
extern vorn_class_entry* reflection_object_ptr;
extern vorn_class_entry* reflection_property_ptr;
extern vorn_class_entry* reflection_class_constant_ptr;
extern vorn_class_entry* reflection_extension_ptr;
extern vorn_class_entry* reflection_vorn_extension_ptr;

// Puts a new ReflectionClass into the cell, which owns it.
void vorn_reflection_class_factory(vorn_class_entry* ce, vval* result);
}
