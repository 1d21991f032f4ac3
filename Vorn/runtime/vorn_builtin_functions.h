// The Core module: functions about functions, classes, errors and the engine itself; backtraces.
#pragma once

#include "vorn_modules.h"

enum vorn_backtrace_option : int { DEBUG_BACKTRACE_PROVIDE_OBJECT = 1, DEBUG_BACKTRACE_IGNORE_ARGS = 2 };

extern "C" {
extern vorn_module_entry vorn_builtin_module;

// The engine calls this once as it starts, to register the module. It returns SUCCESS or FAILURE.
int vorn_startup_builtin_functions();

// These put an array into the result, which is the caller's: the calls that are running, or copies of a frame's
// arguments.
void vorn_fetch_debug_backtrace(vval* result, int skip_last, int options, int limit); // limit 0: none
void vorn_collect_call_args(vorn_execute_data* frame, vval* result);

// Prints arguments as debug_print_backtrace shows them.
void vorn_print_backtrace_args(vorn_array* arguments);
}

// Returns the borrowed cell of argument n, counted from 0, of a call. It is null or undefined when the variable has
// been unset since.
vval* vorn_passed_argument(vorn_execute_data* frame, uint32_t n);
