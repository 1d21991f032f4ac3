// The texts that __toString and export give. The caller owns each.
//
// Defaults and constants are evaluated on the way, which may run script code. Where that fails, the text lacks a part
// and the exception is pending.
#pragma once

#include "Vorn/objects/vorn_objects.h"

struct vorn_extension;

// The context is the class through which a method was reached, or null.
vorn_string* describe_function(const vorn_function* function, const vorn_class_entry* context);
vorn_string* describe_parameter(const vorn_function* function, uint32_t position);
vorn_string* describe_property(const vorn_property_info& info, const vorn_string* name);
vorn_string* describe_class_constant(vorn_class_constant* constant, const vorn_string* name);
vorn_string* describe_class(vorn_class_entry* ce, vorn_object* object); // the object may be null
vorn_string* describe_module(const vorn_module_entry* module);
vorn_string* describe_extension(const vorn_extension* extension);
