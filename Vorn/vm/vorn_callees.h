// Finding a callee and checking its arguments as the machine does, for extensions that run calls themselves.
#pragma once

#include "Vorn/compiler/vorn_code.h"

extern "C" {

extern vorn_function vorn_pass_function; // native, does nothing

// These return the function of that name, which stays the table's, or null.
vorn_function* vorn_fetch_function(vorn_string* lower_name);
vorn_function* vorn_fetch_function_str(const char* lower_name, size_t length);

// These throw an Error. The last one only gives a deprecation where the method allows such a call.
void vorn_report_undefined_function(const vorn_string* name);
void vorn_report_undefined_method(const vorn_class_entry* ce, const vorn_string* method);
void vorn_report_static_call_of_instance_method(const vorn_function* function);

// These check argument n, counted from 1, against its declared type, and may convert it in place. They return 1 when
// it passes, and 0 after reporting the type error.
int vorn_check_internal_arg_type(vorn_function* function, uint32_t n, vval* arg);
int vorn_check_arg_type(vorn_function* function, uint32_t n, vval* arg, vval* default_value, void** cache_slot);

// Throws the ArgumentCountError for a call that has too few arguments.
void vorn_missing_arg_error(vorn_execute_data* frame);
}
