/*
 * Sets up the throwable classes, and moves exceptions through two slots of the executor state: the
 * pending one and one put aside. Creating an object records file, line and trace; throwing links
 * an older pending exception behind the new one, fills the slot and turns the running frame
 * towards its handler. Each slot owns one reference, and functions that take over an exception
 * either store that reference or release it. Uncaught exceptions leave the slot first and are then
 * turned into an error message, which may run script code. The classes have to be registered
 * before anything is thrown.
 */
#include "vorn_exceptions.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_builtin_functions.h"
#include "Vorn/runtime/vorn_probes.h"
#include "Vorn/vm/dispatch.h"
#include "throwable.h"
#include "vorn_interfaces.h"

extern "C" {
// These are null until vorn_register_throwables fills them, parents before their children.
vorn_class_entry* vorn_ce_throwable;
vorn_class_entry* vorn_ce_exception;
vorn_class_entry* vorn_ce_error_exception;
vorn_class_entry* vorn_ce_error;
vorn_class_entry* vorn_ce_compile_error;
vorn_class_entry* vorn_ce_parse_error;
vorn_class_entry* vorn_ce_type_error;
vorn_class_entry* vorn_ce_argument_count_error;
vorn_class_entry* vorn_ce_arithmetic_error;
vorn_class_entry* vorn_ce_division_by_zero_error;

void (*vorn_throw_exception_hook)(vval* exception);
}

namespace {

// Shared by all throwables: the standard handlers, but without clone_obj.
vorn_object_handlers throwable_object_handlers;

bool is_throwable(const vorn_class_entry* ce) { return instanceof_function(ce, vorn_ce_throwable); }
// Compares exactly, so a script's subclass of ParseError is located and reported like an ordinary
// exception.
bool is_syntax_error(const vorn_class_entry* ce) { return ce == vorn_ce_parse_error || ce == vorn_ce_compile_error; }

// Runs when the object is made, before any constructor. File, line and trace therefore tell where
// the exception was created, not where it is thrown later.
vorn_object* throwable_create(vorn_class_entry* ce, int skip_last) {
    vorn_object* object = vorn_objects_new(ce);
    object->handlers = &throwable_object_handlers;
    object_properties_init(object, ce);

    vval trace;
    // Without running code there is nothing to trace, but the property still has to be an array,
    // or the trace's text could not be made.
    if (executor_globals.current_execute_data) vorn_fetch_debug_backtrace(&trace, skip_last, 0, 0);
    else trace.set_empty_array();
    vorn_string* file = is_syntax_error(ce) ? vorn_get_compiled_filename() : nullptr;
    uint32_t line = file ? vorn_get_compiled_lineno() : vorn_get_executed_lineno();
    if (!file) file = vorn_get_executed_filename_ex();
    throwable_set_string(object, THROWABLE_FILE,
                         file ? vorn_string_copy(file) : vorn_string_init(vorn_get_executed_filename()));
    throwable_set_long(object, THROWABLE_LINE, line);
    throwable_set(object, THROWABLE_TRACE, &trace);
    return object;
}
vorn_object* throwable_create_object(vorn_class_entry* ce) { return throwable_create(ce, 0); }
vorn_object* error_exception_create_object(vorn_class_entry* ce) { return throwable_create(ce, 2); }

// Lets only descendants of Exception and Error have the interface, so that every throwable object
// has the properties which the code here reads. For any other class the error ends the request.
int throwable_interface_hook(vorn_class_entry* interface, vorn_class_entry* ce) {
    if (instanceof_function(ce, vorn_ce_exception) || instanceof_function(ce, vorn_ce_error)) return SUCCESS;
    vorn_error_noreturn(E_ERROR, "Class %s cannot implement interface %s, extend %s or %s instead", ce->name->bytes,
                        interface->name->bytes, vorn_ce_exception->name->bytes, vorn_ce_error->name->bytes);
}

// The exception that was there first, at the end of the "previous" links; null when they lead round in a ring, which
// scripts can tie.
vorn_object* first_of_chain(vorn_object* exception) {
    // Walks with a single mark that stays put while the links of one lap are followed. In a ring
    // A, B, C the third link comes back to the mark at A, and the result is null.
    const vorn_object* mark = exception;
    for (uint32_t steps = 0, lap = 8;; ++steps) {
        vorn_object* previous = throwable_previous(exception);
        if (!previous) return exception;
        exception = previous;
        if (exception == mark) return nullptr;
        // A ring may start further down the chain, where the first mark never comes up again. The
        // mark therefore moves after 9 links, then after 16 more, then 32 more, until it lies
        // inside the ring and the lap is long enough to go round it.
        if (steps == lap) {
            mark = exception;
            steps = 0;
            lap *= 2;
        }
    }
}

// Hands the callback a chosen file and line in place of the position that is running, which has
// nothing to do with where the exception arose.
void report_to_error_callback(int level, const vorn_string* file, int64_t line, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vorn_error_cb(level, file ? file->bytes : nullptr, static_cast<uint32_t>(line), format, arguments);
    va_end(arguments);
}

const vorn_string* unless_empty(const vorn_string* file) { return file->len ? file : nullptr; }
int64_t line_of(vorn_object* exception) { return vval_get_long(throwable_value(exception, THROWABLE_LINE)); }

void report_syntax_error(vorn_object* exception) {
    vorn_string* message = throwable_string(exception, THROWABLE_MESSAGE);
    vorn_string* file = throwable_string(exception, THROWABLE_FILE);
    int level = exception->ce == vorn_ce_parse_error ? E_PARSE : E_COMPILE_ERROR;
    // The message goes through "%s", because it may quote source text with percent signs in it. No
    // __toString is called for syntax errors, and no trace is shown.
    report_to_error_callback(level, file, line_of(exception), "%s", message->bytes);
    vorn_string_release(file);
    vorn_string_release(message);
}

// Has the exception's __toString write the text that will be shown.
void make_text(vorn_object* exception) {
    vorn_class_entry* ce = exception->ce;
    vval object, text;
    object.set_object(exception);
    vorn_call_method(&object, ce, &ce->magic_tostring, "__tostring", &text);
    // vorn_exception_error has emptied the slot, so whatever is in it now was thrown by
    // __toString. The text is then not stored, and the property keeps what it had.
    if (vorn_object* thrown = executor_globals.exception) {
        vorn_string* file = throwable_string(thrown, THROWABLE_FILE);
        report_to_error_callback(E_WARNING, unless_empty(file), line_of(thrown),
                                 "Uncaught %s in exception handling during call to %s::__tostring()",
                                 thrown->ce->name->bytes, ce->name->bytes);
        vorn_string_release(file);
    } else if (text.is_string()) {
        // The property takes over the text here; the branch below has to release it instead.
        throwable_set(exception, THROWABLE_STRING, &text);
    } else {
        vorn_error(E_WARNING, "%s::__toString() must return a string", ce->name->bytes);
        vval_release(&text);
    }
}

void report_uncaught(vorn_object* exception, int severity) {
    // This has to come before the property is read. An ordinary result is "Uncaught Exception:
    // boom in /a.php:3", the stack trace, and "thrown" on a line of its own. If no text could be
    // made, the older content is shown, which is empty by default.
    make_text(exception);
    vorn_string* text = throwable_string(exception, THROWABLE_STRING);
    vorn_string* file = throwable_string(exception, THROWABLE_FILE);
    report_to_error_callback(severity, unless_empty(file), line_of(exception), "Uncaught %s\n  thrown", text->bytes);
    vorn_string_release(file);
    vorn_string_release(text);
}

void register_root(vorn_class_entry** ce, const char* name) {
    *ce = vorn_register_class(name, vorn_throwable_methods);
    (*ce)->create_object = throwable_create_object;
    // The class pointer has to be stored before this, since throwable_interface_hook compares the
    // class with vorn_ce_exception and vorn_ce_error. Without it, the root classes themselves
    // would be refused.
    vorn_class_implements(*ce, 1, vorn_ce_throwable);
    vorn_declare_property(*ce, "message", vorn_empty_string_value(), VORN_FN_PROTECTED);
    vorn_declare_property(*ce, "string", vorn_empty_string_value(), VORN_FN_PRIVATE);
    vorn_declare_property(*ce, "code", vorn_long_value(0), VORN_FN_PROTECTED);
    // File, line and trace start as null, and throwable_create fills them for each object.
    vorn_declare_property(*ce, "file", vorn_null_value(), VORN_FN_PROTECTED);
    vorn_declare_property(*ce, "line", vorn_null_value(), VORN_FN_PROTECTED);
    vorn_declare_property(*ce, "trace", vorn_null_value(), VORN_FN_PRIVATE);
    vorn_declare_property(*ce, "previous", vorn_null_value(), VORN_FN_PRIVATE);
}

} // namespace

extern "C" {

void vorn_register_throwables() {
    throwable_object_handlers = std_object_handlers;
    throwable_object_handlers.clone_obj = nullptr;

    vorn_ce_throwable = vorn_register_interface("Throwable", nullptr);
    // Set before the root classes are registered, so that the rule holds for every class that
    // takes the interface.
    vorn_ce_throwable->interface_gets_implemented = throwable_interface_hook;

    register_root(&vorn_ce_exception, "Exception");
    vorn_ce_error_exception = vorn_register_class("ErrorException", vorn_error_exception_methods, vorn_ce_exception);
    // Replaces the creation function of Exception, so that its backtrace is fetched with a skip of
    // 2 in place of 0.
    vorn_ce_error_exception->create_object = error_exception_create_object;
    vorn_declare_property(vorn_ce_error_exception, "severity", vorn_long_value(E_ERROR), VORN_FN_PROTECTED);

    register_root(&vorn_ce_error, "Error");
    vorn_ce_compile_error = vorn_register_class("CompileError", nullptr, vorn_ce_error);
    vorn_ce_parse_error = vorn_register_class("ParseError", nullptr, vorn_ce_compile_error);
    vorn_ce_type_error = vorn_register_class("TypeError", nullptr, vorn_ce_error);
    vorn_ce_argument_count_error = vorn_register_class("ArgumentCountError", nullptr, vorn_ce_type_error);
    vorn_ce_arithmetic_error = vorn_register_class("ArithmeticError", nullptr, vorn_ce_error);
    vorn_ce_division_by_zero_error = vorn_register_class("DivisionByZeroError", nullptr, vorn_ce_arithmetic_error);
}

// Whatever doesn't descend from Exception is taken for an Error, without a check, so the object
// has to be a throwable.
vorn_class_entry* vorn_get_exception_base(vval* object) {
    return instanceof_function(object->obj->ce, vorn_ce_exception) ? vorn_ce_exception : vorn_ce_error;
}
vorn_class_entry* vorn_exception_get_default() { return vorn_ce_exception; }
vorn_class_entry* vorn_get_error_exception() { return vorn_ce_error_exception; }

vorn_object* vorn_throw_exception(vorn_class_entry* ce, const char* message, int64_t code) {
    if (!ce) {
        ce = vorn_ce_exception;
    } else if (!is_throwable(ce)) {
        // A wrong class gives a notice, and the message is still thrown, as an Exception.
        vorn_error(E_NOTICE, "Exceptions must implement Throwable");
        ce = vorn_ce_exception;
    }
    vval exception;
    if (object_init_ex(&exception, ce) != SUCCESS) return executor_globals.exception; // the reason is thrown instead
    // A null message or a code of 0 leaves the defaults that the class declares.
    if (message) throwable_set_string(exception.obj, THROWABLE_MESSAGE, vorn_string_init(std::string_view(message)));
    if (code) throwable_set_long(exception.obj, THROWABLE_CODE, code);
    vorn_throw_exception_internal(&exception);
    return exception.obj;
}

vorn_object* vorn_throw_exception_ex(vorn_class_entry* ce, int64_t code, const char* format, ...) {
    char* message;
    va_list arguments;
    va_start(arguments, format);
    vorn_vspprintf(&message, 0, format, arguments);
    va_end(arguments);
    vorn_object* exception = vorn_throw_exception(ce, message, code);
    _efree(message);
    return exception;
}

vorn_object* vorn_throw_error_exception(vorn_class_entry* ce, const char* message, int64_t code, int severity) {
    vorn_object* exception = vorn_throw_exception(ce, message, code);
    vval object;
    object.set_object(exception);
    // Written after the throw, so the hook runs before the severity is in place.
    vorn_update_property_long(vorn_ce_error_exception, &object, "severity", severity);
    return exception;
}

void vorn_throw_exception_object(vval* exception) {
    if (!exception || !exception->is_object())
        vorn_error_noreturn(E_CORE_ERROR, "Need to supply an object when throwing an exception");
    if (!is_throwable(exception->obj->ce)) {
        // The Error becomes pending first; then the reference that was taken over is given up.
        vorn_throw_error(nullptr, "Cannot throw objects that do not implement Throwable");
        vval_release(exception);
        return;
    }
    vorn_throw_exception_internal(exception);
}

void vorn_throw_exception_internal(vval* exception) {
    if (kiv_exception__thrown_semaphore)
        vorn_probe_exception_thrown(exception ? exception->obj->ce->name->bytes : nullptr);
    if (exception) {
        vorn_object* pending = executor_globals.exception;
        // If A is pending and B is thrown, A goes to the end of B's chain and B takes the slot.
        // A's reference moves from the slot into the chain, so no count changes.
        vorn_exception_set_previous(exception->obj, pending);
        executor_globals.exception = exception->obj;
        if (pending) return; // the frames unwind already
    }
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (!frame) {
        // The exception stays in the slot for the caller to find. Any other one can have no
        // handler without a frame, so it is reported at once as a fatal error.
        if (exception && is_syntax_error(exception->obj->ce)) return; // the compiler's caller reports it
        if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR);
        vorn_error_noreturn(E_CORE_ERROR, "Exception thrown without a stack frame");
    }
    // Reached only when no exception was pending before, or when one is raised again with null; an
    // exception thrown during unwinding doesn't call the hook.
    if (vorn_throw_exception_hook) vorn_throw_exception_hook(exception);
    // Only a frame of user code has instructions to redirect. A native function simply returns,
    // and the exception is dealt with in its caller.
    if (frame->func && frame->func->is_user_code()) vm_rethrow(frame);
}

void vorn_exception_set_previous(vorn_object* exception, vorn_object* previous) {
    if (!exception || !previous) return;
    if (exception != previous) {
        if (!is_throwable(previous->ce))
            vorn_error_noreturn(E_CORE_ERROR, "Previous exception must implement Throwable");
        // Chains that have one exception in common have the same end.
        vorn_object* first = first_of_chain(exception);
        // If B leads to A, and C, which also leads to A, is to be added, both chains end at A, and
        // linking A to C would tie a ring. A null end means that the exception's own chain is a
        // ring with no place to add anything. In both cases the reference is released below.
        if (first && first != first_of_chain(previous)) {
            vval link;
            link.set_object(previous);
            return throwable_set(first, THROWABLE_PREVIOUS, &link);
        }
    }
    vorn_release(&previous->gc);
}

void vorn_exception_save() {
    vorn_executor_globals& eg = executor_globals;
    if (!eg.exception) return;
    // An exception put aside earlier goes behind this one, so saving twice loses nothing and one
    // slot is enough.
    vorn_exception_set_previous(eg.exception, eg.previous_exception);
    eg.previous_exception = eg.exception;
    eg.exception = nullptr;
}

void vorn_exception_resume(vorn_object* pending) {
    if (!pending) return;
    if (executor_globals.exception) vorn_exception_set_previous(executor_globals.exception, pending);
    else executor_globals.exception = pending;
}

void vorn_exception_restore() {
    vorn_executor_globals& eg = executor_globals;
    vorn_object* saved = eg.previous_exception;
    if (!saved) return;
    // The reference moves on to the chain or to the pending slot, so this slot must not keep it.
    eg.previous_exception = nullptr;
    if (eg.exception) vorn_exception_set_previous(eg.exception, saved);
    else eg.exception = saved;
}

void vorn_clear_exception() {
    // Both slots are emptied before anything is released, so that destructors run without a
    // pending exception and one they throw is not overwritten.
    vorn_object* saved = std::exchange(executor_globals.previous_exception, nullptr);
    vorn_object* pending = std::exchange(executor_globals.exception, nullptr);
    vorn_execute_data* frame = executor_globals.current_execute_data;
    // Puts the frame back to the instruction that was interrupted, but only if it still stands at
    // the handler instruction; otherwise its position is its own and stays.
    if (pending && frame && frame->func && frame->func->is_user_code() &&
        frame->opline->opcode == VORN_HANDLE_EXCEPTION)
        frame->opline = executor_globals.instruction_before_exception;
    // Destructors may throw again: that must find the frame as it was.
    if (saved) vorn_release(&saved->gc);
    if (pending) vorn_release(&pending->gc);
}

void vorn_exception_error(vorn_object* exception, int severity) {
    // Emptied first, because __toString may run script code, and make_text takes whatever is in
    // the slot afterwards as newly thrown. The caller's reference keeps the object alive until the
    // end.
    executor_globals.exception = nullptr;
    const vorn_class_entry* ce = exception->ce;
    if (is_syntax_error(ce)) report_syntax_error(exception);
    else if (is_throwable(ce)) report_uncaught(exception, severity);
    else vorn_error(severity, "Uncaught exception '%s'", ce->name->bytes);
    vorn_release(&exception->gc);
}
}
