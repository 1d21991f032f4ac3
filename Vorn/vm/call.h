// Calls being prepared: what the instructions that find a callee, send arguments and start a call share.
#pragma once

#include "dispatch.h"
#include "frame.h"
#include "vorn_callees.h"

// A pushed frame becomes the innermost call being prepared.
VORN_INLINE void link_call(Frame* f, Frame* call) {
    call->prev_execute_data = f->call;
    f->call = call;
}

// Takes the innermost prepared call to start it.
VORN_INLINE Frame* unlink_call(Frame* f, Next op) {
    Frame* call = f->call;
    f->opline = op;
    f->call = call->prev_execute_data;
    call->prev_execute_data = f;
    return call;
}

inline void release_args(Frame* call) {
    vval* arg = call->arg(1);
    for (vval* end = arg + call->num_args(); arg != end; ++arg) vm_release_variable(arg);
}

// The closure that a function lies in, directly behind the object's header.
inline vorn_object* closure_of(const vorn_function* function) {
    return reinterpret_cast<vorn_object*>(
        const_cast<char*>(reinterpret_cast<const char*>(function) - sizeof(vorn_object)));
}

// The return value is there: leaves the frame, without a call where none of what it holds needs one.
VORN_NOINLINE Next vm_end_any_call(Frame* f, Next op);
VORN_INLINE Next vm_end_call(Frame* f, Next op) {
    constexpr uint32_t special = FRAME_CODE | FRAME_EXTRA_ARGS | FRAME_HAS_SYMBOL_TABLE | FRAME_OWN_PAGE;
    if (VORN_UNLIKELY(f->has(special) || has_exception())) return detour<vm_end_any_call>(f, op);
    vval* variable = f->cv(0);
    for (int32_t left = f->func->op_array.cv_count; left; --left, ++variable) {
        if (VORN_LIKELY(!variable->is_counted())) continue;
        if (!vm_drop_quietly(variable->counted)) return detour<vm_end_any_call>(f, op);
        variable->set_null();
    }
    Frame* caller = f->prev_execute_data;
    if (f->has(FRAME_TOP | FRAME_RELEASE_THIS | FRAME_CLOSURE)) {
        bool top = f->has(FRAME_TOP); // the native starter pops the frame and releases the object
        vorn_object* held = !top && f->has(FRAME_RELEASE_THIS) ? f->This.obj
                            : f->has(FRAME_CLOSURE)            ? closure_of(f->func)
                                                               : nullptr;
        if (held && !vm_drop_quietly(&held->gc)) return detour<vm_end_any_call>(f, op);
        if (top) {
            executor_globals.current_execute_data = caller;
            return &vm_halt_op;
        }
    }
    Next next = caller->opline + 1;
    executor_globals.vm_stack_top = reinterpret_cast<vval*>(f);
    executor_globals.current_execute_data = caller;
    return next;
}

// The references that a frame owns: the closure of its function, the bound object.
inline void release_callee(Frame* call) {
    if (call->has(FRAME_RELEASE_THIS)) vorn_release(&call->This.obj->gc);
    else if (call->has(FRAME_CLOSURE)) vorn_release(&closure_of(call->func)->gc);
}

// A trampoline's record ends with its call; the executor's own is only marked free.
inline void free_trampoline(vorn_function* function) {
    vorn_string_release_maybe(function->common.name);
    if (function == &executor_globals.trampoline) function->common.name = nullptr;
    else _efree(function);
}

// Gives up a call that never ran: its arguments, what it holds, its memory. It is linked nowhere any more.
void vm_discard_call(Frame* call);

// For the cycle collector: gives `add` what a suspended generator's frame holds beside its variables and live ranges,
// that is the arguments and callees of its frozen calls, of which `call` is the innermost, and what waits for the end
// of finally blocks. `op_num` is the instruction that ran last.
void vm_list_waiting(Frame* f, Frame* call, uint32_t op_num, void (*add)(void* to, const vval* cell), void* to);

// The callable in a value, as a frame that is pushed and not linked; null when an exception is pending.
Frame* vm_prepare_string_call(vorn_string* callable, uint32_t num_args);
Frame* vm_prepare_array_call(vorn_array* callable, uint32_t num_args);
Frame* vm_prepare_object_call(vval* callable, uint32_t num_args);

// Reports that calls nest too deeply on the machine's stack, which ends the script.
VORN_COLD void vm_nested_too_deep();

// The iterator of an object whose class has the hook, or null. The hook may empty the variable that has the object.
vorn_iterator* vm_get_iterator(const vval* object, bool by_reference);

// "Class::", or nothing, for messages.
struct function_prefix {
    const char* class_name;
    const char* separator;
};
inline function_prefix prefix_of(const vorn_function* function) {
    if (vorn_class_entry* scope = function->common.scope) return {scope->name->bytes, "::"};
    return {"", ""};
}
inline const char* name_of(const vorn_function* function) {
    return function->common.name ? function->common.name->bytes : "main";
}
