// The Core module: functions about functions, classes, errors and the engine itself; backtraces.
#pragma once

#include "vorn_modules.h"

enum vorn_backtrace_option : int { DEBUG_BACKTRACE_PROVIDE_OBJECT = 1, DEBUG_BACKTRACE_IGNORE_ARGS = 2 };

extern "C" {
extern vorn_module_entry vorn_builtin_module;

int vorn_startup_builtin_functions();

// These put an array into the result, which is the caller's: the calls that are running, or copies of a frame's
// arguments.
void vorn_fetch_debug_backtrace(vval* result, int skip_last, int options, int limit); // limit 0: none
void vorn_collect_call_args(vorn_execute_data* frame, vval* result);

// Prints arguments as debug_print_backtrace shows them.
void vorn_print_backtrace_args(vorn_array* arguments);
}

// Argument n, counted from 0, that a function was called with. Null or undefined when it has been unset since.
vval* vorn_passed_argument(vorn_execute_data* frame, uint32_t n);
