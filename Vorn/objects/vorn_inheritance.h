// Linking classes: parents, interfaces, traits and the checks of their signatures.
//
// What the language forbids is a fatal error here, so a function that returns has succeeded. Arguments stay the
// caller's. Comparing class types may run an autoloader.
#pragma once

#include "vorn_objects.h"

struct smart_str;

extern "C" {
// Makes `parent` the parent of the class, which gets its interfaces, properties, constants, methods and hooks.
void vorn_do_inheritance(vorn_class_entry* ce, vorn_class_entry* parent);

// Adds the interfaces of `other` that the class lacks to its list and runs their hooks. No members are copied.
void vorn_do_inherit_interfaces(vorn_class_entry* ce, const vorn_class_entry* other);

// Adds the interface to the class, with its constants, its methods and the interfaces that it extends.
void vorn_do_implement_interface(vorn_class_entry* ce, vorn_class_entry* interface);

// Checks that `child` may override `parent`, and sets its prototype. A signature that differs is fatal where an
// abstract method or a return type demands it, and otherwise a warning.
void vorn_check_method_override(vorn_function* child, vorn_function* parent);

// Returns the function that the caller must enter in the method table of `ce` under the key, which then owns it. If the
// class has such a method already, that is checked as an override and the result is null.
vorn_function* vorn_inherit_one_method(vorn_string* key, vorn_function* parent, vorn_class_entry* ce);

// True when `child` accepts every call that the prototype accepts and returns what that promises. Nothing is reported.
bool vorn_signature_compatible(const vorn_function* child, const vorn_function* prototype);

// True when the two types, each as its own function sees it, are the same. Whether they allow null is not compared.
bool vorn_class_type_compatible(const vorn_function* child, vorn_type child_type, const vorn_function* prototype,
                                vorn_type prototype_type);

// Returns the signature as messages show it, such as "A::f(int $x = 1): bool". The string is the caller's.
vorn_string* vorn_describe_function(const vorn_function* function);

// Appends the type, if there is one, with "self" and "parent" resolved. A parameter's type is followed by a space.
void vorn_describe_type(smart_str* out, const vorn_function* scope, vorn_type type, bool is_return);

// Returns a copy in the C library's memory, for the property table of a native class, which frees it.
vorn_property_info* vorn_copy_property_info_persistent(const vorn_property_info* info);

// Ends the request if a class that is not declared abstract has abstract methods left.
void vorn_check_abstract_methods(vorn_class_entry* ce);

// The first notes that the class uses the trait. When all are noted, the second copies their methods and properties
// into the class, as its rules for aliases and precedence say.
void vorn_do_implement_trait(vorn_class_entry* ce, vorn_class_entry* trait);
void vorn_do_bind_traits(vorn_class_entry* ce);

// Reports a deprecation if the constructor is a method with the name of its class.
void vorn_warn_old_style_constructor(vorn_class_entry* ce);
}
