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

// If it is set, it is called with the borrowed exception as one is thrown, or with null as one is raised again.
extern void (*vorn_throw_exception_hook)(vval* exception);

// The engine calls this once as it starts.
void vorn_register_throwables();

// These make an object of the class (null: Exception) without running its constructor, and throw it. The message is
// copied and may be null. They return the pending exception, which is borrowed; if the class cannot have objects, that
// is the Error which says so. One that was pending before becomes its previous one. When no code is running, throwing
// is a fatal error.
vorn_object* vorn_throw_exception(vorn_class_entry* ce, const char* message, int64_t code);
vorn_object* vorn_throw_exception_ex(vorn_class_entry* ce, int64_t code, const char* format, ...) VORN_PRINTF(3, 4);
vorn_object* vorn_throw_error_exception(vorn_class_entry* ce, const char* message, int64_t code, int severity);

// Takes over the object and throws it; if it is not a Throwable, it is released and an Error is thrown instead.
void vorn_throw_exception_object(vval* exception);

// The same without the check. With null it raises the pending exception again in the current frame.
void vorn_throw_exception_internal(vval* exception);

// Takes over `previous` and puts it at the end of the exception's chain, or releases it if that would make a cycle.
// Nothing happens when either is null.
void vorn_exception_set_previous(vorn_object* exception, vorn_object* previous);

// The first puts the pending exception aside, so that script code can run. The second makes it pending again, or the
// previous one of a newer exception.
void vorn_exception_save();
void vorn_exception_restore();

// For clean-up code that has taken the pending exception out of the executor's state: takes it over and throws it
// again, or puts it behind a newer one. It may be null.
void vorn_exception_resume(vorn_object* pending);

// Releases the pending exception and one that was put aside, as if they had been caught.
void vorn_clear_exception();

// Takes over the exception and reports it as uncaught, with the given error level.
void vorn_exception_error(vorn_object* exception, int severity);

// These return classes of the engine: Exception or Error, whichever the object descends from; Exception;
// ErrorException.
vorn_class_entry* vorn_get_exception_base(vval* object);
vorn_class_entry* vorn_exception_get_default();
vorn_class_entry* vorn_get_error_exception();
}
