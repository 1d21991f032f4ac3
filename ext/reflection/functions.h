// ReflectionFunctionAbstract, ReflectionFunction and ReflectionMethod.
#pragma once

#include "reflection_record.h"

extern const vorn_function_entry reflection_function_abstract_methods[];
extern const vorn_function_entry reflection_function_methods[];
extern const vorn_function_entry reflection_method_methods[];

// Each puts a new object into the cell, which owns it. The closure, which may be null, is kept alive for the function's
// sake. A trampoline is copied, so it stays the caller's.
void make_reflection_function(vorn_function* function, vorn_object* closure, vval* result);
void make_reflection_method(vorn_class_entry* ce, vorn_function* method, vorn_object* closure, vval* result);

// The function itself, or a copy of a trampoline that the caller ends with free_trampoline.
vorn_function* copy_function_record(vorn_function* function);

// A method as it was found by name. The __invoke of a closure is made for the occasion: call release() after use.
struct found_method {
    vorn_function* function; // null: there is none
    vorn_object* closure;    // whose __invoke it is, or null; not held

    void release();
};

// The object may be null: there is no __invoke of a closure then.
found_method find_method(vorn_class_entry* ce, vorn_object* object, std::string_view name);

// Calls a function with values that stay the caller's, and gives its result, never a reference, to the cell. A
// trampoline stays the caller's, too. False when the function wasn't entered.
bool call_reflected(vorn_fcall_info_cache callee, std::span<vval> arguments, vval* result);
bool call_reflected(vorn_fcall_info_cache callee, vorn_array* arguments, vval* result);

inline uint32_t parameter_count(const vorn_function* function) {
    return function->common.arg_count + function->has(VORN_FN_VARIADIC);
}

// Null for a script's function, and for a native one that belongs to no module.
inline vorn_module_entry* module_of(const vorn_function* function) {
    return function->type == VORN_INTERNAL_FUNCTION ? function->internal.module : nullptr;
}
