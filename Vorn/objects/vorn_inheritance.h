// Linking classes: parents, interfaces, traits and the checks of their signatures.
#pragma once

#include "vorn_objects.h"

struct smart_str;

extern "C" {
void vorn_do_inheritance(vorn_class_entry* ce, vorn_class_entry* parent);
void vorn_do_inherit_interfaces(vorn_class_entry* ce, const vorn_class_entry* other);
void vorn_do_implement_interface(vorn_class_entry* ce, vorn_class_entry* interface);
void vorn_check_method_override(vorn_function* child, vorn_function* parent);
vorn_function* vorn_inherit_one_method(vorn_string* key, vorn_function* parent, vorn_class_entry* ce);
bool vorn_signature_compatible(const vorn_function* child, const vorn_function* prototype);
bool vorn_class_type_compatible(const vorn_function* child, vorn_type child_type, const vorn_function* prototype,
                                vorn_type prototype_type);
vorn_string* vorn_describe_function(const vorn_function* function);
void vorn_describe_type(smart_str* out, const vorn_function* scope, vorn_type type, bool is_return);
vorn_property_info* vorn_copy_property_info_persistent(const vorn_property_info* info);
void vorn_check_abstract_methods(vorn_class_entry* ce); // a class that isn't abstract has none left

void vorn_do_implement_trait(vorn_class_entry* ce, vorn_class_entry* trait);
void vorn_do_bind_traits(vorn_class_entry* ce);
void vorn_warn_old_style_constructor(vorn_class_entry* ce);
}
