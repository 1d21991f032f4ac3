// The executor's state: one record, read and written by loaded extensions, so the order of its fields is fixed.
#pragma once

#include <csetjmp>

#include "Vorn/base/vorn_llist.h"
#include "Vorn/objects/vorn_objects.h"
#include "vorn_execute.h"

struct vorn_ini_entry;

inline constexpr int VORN_SYMTABLE_CACHE_SIZE = 32;

enum vorn_executor_flag : uint8_t { EXECUTOR_IN_SHUTDOWN = 1, EXECUTOR_OBJECT_STORE_NO_REUSE = 2 };

struct vorn_executor_globals {
    vval null_value;  // handed out by reads without a variable; never written
    vval error_value; // result of a failed fetch for writing
    vorn_array* symbol_table_cache[VORN_SYMTABLE_CACHE_SIZE];
    vorn_array** symbol_table_cache_limit;
    vorn_array** symbol_table_cache_top; // last filled slot
    vorn_array symbol_table;             // the global variables
    vorn_array included_files;
    jmp_buf* bailout; // innermost guard
    int32_t error_reporting;
    int32_t exit_status;
    vorn_array* function_table;
    vorn_array* class_table;
    vorn_array* constant_table;
    vval* vm_stack_top;
    vval* vm_stack_end;
    vorn_vm_stack vm_stack;
    size_t vm_stack_page_size;
    vorn_execute_data* current_execute_data;
    vorn_class_entry* forced_scope; // imposed by native code around a property access
    int64_t precision;
    int32_t tick_count;
    uint32_t startup_constant_count;
    uint32_t startup_function_count;
    uint32_t startup_class_count;
    vorn_array* autoload_in_progress;
    vorn_function* autoload_function;
    bool full_table_cleanup;
    bool no_extensions;
    volatile bool vm_interrupt; // polled at calls and backward jumps
    volatile bool timed_out;
    int64_t hard_timeout;
    vorn_array resource_list;
    vorn_array persistent_resource_list;
    int32_t user_error_handler_mask;
    vval user_error_handler;
    vval user_exception_handler;
    vorn_stack saved_error_handler_masks;
    vorn_stack saved_error_handlers;
    vorn_stack saved_exception_handlers;
    uint32_t error_handling; // vorn_error_mode
    vorn_class_entry* error_exception_class;
    int64_t timeout_seconds;
    int32_t lambda_count;
    vorn_array* ini_directives;
    vorn_array* modified_ini_directives;
    vorn_ini_entry* error_reporting_ini_entry;
    vorn_objects_store objects_store;
    vorn_object* exception;
    vorn_object* previous_exception;
    const vorn_op* instruction_before_exception;
    vorn_op exception_instructions[3];
    vorn_module_entry* current_module;
    bool active;
    uint8_t flags; // vorn_executor_flag
    int64_t assertions;
    uint32_t iterator_capacity;
    uint32_t iterators_used;
    vorn_hash_iterator* iterators;
    vorn_hash_iterator iterator_slots[16];
    uint16_t* saved_fpu_control_pointer;
    uint16_t saved_fpu_control;
    vorn_function trampoline; // free while its name is null
    vorn_op trampoline_instruction;
    bool each_deprecation_shown;
};

extern "C" vorn_executor_globals executor_globals;

// Whether an exception is pending, which is asked after everything that can run script code.
VORN_INLINE bool has_exception() { return VORN_UNLIKELY(executor_globals.exception != nullptr); }
