// The script functions of the Core module that stand in other files than its table.
#pragma once

#include "Vorn/compiler/vorn_code.h"

using native_function = void(vorn_execute_data* frame, vval* return_value);

// vorn_backtrace.cpp
native_function fn_debug_backtrace, fn_debug_print_backtrace;

// vorn_builtin_classes.cpp
native_function fn_get_class, fn_get_called_class, fn_get_parent_class, fn_method_exists, fn_property_exists,
    fn_class_exists, fn_interface_exists, fn_trait_exists, fn_class_alias, fn_is_a, fn_is_subclass_of,
    fn_get_class_vars, fn_get_object_vars, fn_get_class_methods, fn_get_declared_classes, fn_get_declared_traits,
    fn_get_declared_interfaces;

// vorn_builtin_errors.cpp
native_function fn_error_reporting, fn_trigger_error, fn_set_error_handler, fn_restore_error_handler,
    fn_set_exception_handler, fn_restore_exception_handler;
