// ReflectionParameter, ReflectionType and ReflectionNamedType.
#pragma once

#include "reflection_record.h"

extern const vorn_function_entry reflection_parameter_methods[];
extern const vorn_function_entry reflection_type_methods[];
extern const vorn_function_entry reflection_named_type_methods[];

// These make objects as make_reflection_function does.
void make_reflection_parameter(vorn_function* function, vorn_object* closure, uint32_t position, vval* result);
void make_reflection_type(vorn_function* function, vorn_object* closure, const vorn_arg_info* info, vval* result);

// Null when the parameter has no name.
const char* parameter_name(const vorn_function* function, uint32_t position);

// The literal that is the parameter's default, which may be a constant expression. Null when there is none.
const vval* parameter_default(const vorn_function* function, uint32_t position);

// The name of a type that is set, without "?".
const char* type_name(vorn_type type);
