// Throwables: their classes, throwing from native code, what happens to uncaught ones.
//
// Every throwing function returns with the exception pending in the executor state; its caller returns to its own
// caller, and the virtual machine unwinds.
#pragma once

#include "vorn_objects.h"

extern "C" {

extern vorn_class_entry* vorn_ce_throwable;
extern vorn_class_entry* vorn_ce_exception;
extern vorn_class_entry* vorn_ce_error_exception;
extern vorn_class_entry* vorn_ce_error;
extern vorn_class_entry* vorn_ce_compile_error;
extern vorn_class_entry* vorn_ce_parse_error;
extern vorn_class_entry* vorn_ce_type_error;
extern vorn_class_entry* vorn_ce_argument_count_error;
extern vorn_class_entry* vorn_ce_arithmetic_error;
extern vorn_class_entry* vorn_ce_division_by_zero_error;

extern void (*vorn_throw_exception_hook)(vval* exception);

void vorn_register_throwables();

vorn_object* vorn_throw_exception(vorn_class_entry* ce, const char* message, int64_t code); // null class: Exception
vorn_object* vorn_throw_exception_ex(vorn_class_entry* ce, int64_t code, const char* format, ...) VORN_PRINTF(3, 4);
vorn_object* vorn_throw_error_exception(vorn_class_entry* ce, const char* message, int64_t code, int severity);
void vorn_throw_exception_object(vval* exception);   // takes over the holder
void vorn_throw_exception_internal(vval* exception); // null: raises again what is pending
void vorn_exception_set_previous(vorn_object* exception, vorn_object* previous);
void vorn_exception_save();
void vorn_exception_restore();
// For clean-up code that ran with the pending exception taken away: throws it again, or puts it behind a newer one.
void vorn_exception_resume(vorn_object* pending);
void vorn_clear_exception();
void vorn_exception_error(vorn_object* exception, int severity); // reports an uncaught one and releases it
vorn_class_entry* vorn_get_exception_base(vval* object);
vorn_class_entry* vorn_exception_get_default();
vorn_class_entry* vorn_get_error_exception();
}
