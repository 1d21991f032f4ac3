// Calls a native handler as a script would: with a frame of its own below the caller's.
#pragma once

#include <initializer_list>

#include "Vorn/objects/throwable.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/frame.h"
#include "Vorn/vm/vorn_holds.h"
#include "tests/native/engine.h"

// Runs a native handler beneath a made-up user function, so that the handler finds a function
// name, a file, a line and the strictness of its caller. The constructor fills both functions and
// the caller's frame. Each call then pushes a frame, puts the arguments in it, runs the handler
// and unwinds everything again. What came of it is read from the returned value, from thrown and
// from engine_last_error.
struct native_call {
    vorn_function function{};
    vorn_function caller{};
    vorn_op call_instruction{};
    vorn_execute_data caller_frame{};
    vval result;
    std::string thrown; // class of the exception that the last call ended with; its message is engine_last_error

    explicit native_call(vorn_native_handler handler, bool strict = false, vorn_class_entry* scope = nullptr) {
        function.internal.type = VORN_INTERNAL_FUNCTION;
        function.internal.name = vorn_string_init_interned("foo", 3, false);
        function.internal.scope = scope;
        function.internal.handler = handler;
        caller.op_array.type = VORN_USER_FUNCTION;
        if (strict) caller.op_array.fn_flags = VORN_FN_STRICT_TYPES;
        caller.op_array.filename = vorn_string_init_interned("test.kiv", 8, false);
        call_instruction.opcode = VORN_DO_ICALL;
        call_instruction.lineno = 7;
        // Both pointers lead to members of this same object, so a copied native_call would still
        // refer to the first one.
        caller_frame.func = &caller;
        caller_frame.opline = &call_instruction;
        result.set_null();
    }

    // The arguments' holders move into the call.
    vval* operator()(std::initializer_list<vval> arguments, vorn_object* self = nullptr) {
        engine_last_error.clear();
        vorn_execute_data* outer = executor_globals.current_execute_data;
        executor_globals.current_execute_data = &caller_frame;
        auto count = static_cast<uint32_t>(arguments.size());
        vorn_execute_data* frame = vm_push_frame(self ? uint32_t{FRAME_WITH_OBJECT} : 0u, &function, count, self);
        for (uint32_t n = 0; const vval& argument : arguments) *frame->arg(++n) = argument;
        frame->prev_execute_data = &caller_frame;
        executor_globals.current_execute_data = frame;
        // Each call returns a pointer to this one member, so a value lasts only until the next
        // call.
        vval_release(&result);
        result.set_null();
        function.internal.handler(frame, &result);
        executor_globals.current_execute_data = &caller_frame;
        for (uint32_t n = 1; n <= count; ++n) vval_release(frame->arg(n));
        vorn_release_holds(frame);
        vm_pop_frame(frame);
        take_exception();
        executor_globals.current_execute_data = outer;
        return &result;
    }

private:
    // Without an exception, engine_last_error keeps what the handler reported; with one, the
    // exception's message replaces it. Name and message are copied out before the exception is
    // cleared, as clearing may free the object they belong to.
    void take_exception() {
        thrown.clear();
        vorn_object* exception = executor_globals.exception;
        if (!exception) return;
        thrown = vorn_view(exception->ce->name);
        vorn_string* message = throwable_string(exception, THROWABLE_MESSAGE);
        engine_last_error = vorn_view(message);
        vorn_string_release(message);
        vorn_clear_exception();
    }
};
