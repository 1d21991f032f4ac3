// The methods of ReflectionClass that look up and list methods, properties, constants and static members.
#pragma once

#include "reflection_record.h"

// These functions are entries of reflection_class_methods in classes.cpp, so their shared
// signature must stay the one that table accepts.
void fn_get_constructor(vorn_execute_data* frame, vval* return_value);
void fn_has_method(vorn_execute_data* frame, vval* return_value);
void fn_get_method(vorn_execute_data* frame, vval* return_value);
void fn_get_methods(vorn_execute_data* frame, vval* return_value);
void fn_has_property(vorn_execute_data* frame, vval* return_value);
void fn_get_property(vorn_execute_data* frame, vval* return_value);
void fn_get_properties(vorn_execute_data* frame, vval* return_value);
void fn_has_constant(vorn_execute_data* frame, vval* return_value);
// Evaluates the class's constants before it answers, so it can end with an exception where
// fn_has_constant would not.
void fn_get_constant(vorn_execute_data* frame, vval* return_value);
void fn_get_constants(vorn_execute_data* frame, vval* return_value);
// Wraps the constant's record without evaluating it.
void fn_get_reflection_constant(vorn_execute_data* frame, vval* return_value);
void fn_get_reflection_constants(vorn_execute_data* frame, vval* return_value);
void fn_get_static_properties(vorn_execute_data* frame, vval* return_value);
void fn_get_default_properties(vorn_execute_data* frame, vval* return_value);
void fn_get_static_property_value(vorn_execute_data* frame, vval* return_value);
// The result parameter is there only for the shared signature; the definition ignores it.
void fn_set_static_property_value(vorn_execute_data* frame, vval* return_value);
