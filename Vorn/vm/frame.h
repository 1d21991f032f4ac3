// Pushing and popping frames, inline for everyone who starts or ends a call.
#pragma once

#include "vorn_globals.h"

// Slots of a frame for num_args arguments: the head, the arguments, and what user code needs beyond them.
VORN_INLINE uint32_t vm_frame_size(uint32_t num_args, const vorn_function* function) {
    uint32_t used = VORN_FRAME_HEAD_SLOTS + num_args;
    if (VORN_LIKELY(function->is_user_code())) {
        const vorn_op_array& code = function->op_array;
        used += code.cv_count + code.temp_count - (code.arg_count < num_args ? code.arg_count : num_args);
    }
    return used * sizeof(vval);
}

VORN_INLINE bool vm_has_room(uint32_t size) {
    return size <= static_cast<size_t>(reinterpret_cast<char*>(executor_globals.vm_stack_end) -
                                       reinterpret_cast<char*>(executor_globals.vm_stack_top));
}

VORN_INLINE vorn_execute_data* vm_fill_frame(void* memory, uint32_t info, vorn_function* function, uint32_t num_args,
                                             void* self) {
    auto* frame = static_cast<vorn_execute_data*>(memory);
    frame->func = function;
    frame->This.ptr = self;
    frame->This.tag_word = info;
    frame->This.num_args = num_args;
    return frame;
}

// A frame of so many bytes with its head filled in. `self` is the called class or null, or an object when info has
// FRAME_WITH_OBJECT. The first form is for those who know that there is room.
VORN_INLINE vorn_execute_data* vm_push_frame_here(uint32_t size, uint32_t info, vorn_function* function,
                                                  uint32_t num_args, void* self) {
    vval* top = executor_globals.vm_stack_top;
    executor_globals.vm_stack_top = reinterpret_cast<vval*>(reinterpret_cast<char*>(top) + size);
    return vm_fill_frame(top, info, function, num_args, self);
}
VORN_INLINE vorn_execute_data* vm_push_frame(uint32_t info, vorn_function* function, uint32_t num_args, void* self) {
    uint32_t size = vm_frame_size(num_args, function);
    if (VORN_LIKELY(vm_has_room(size))) return vm_push_frame_here(size, info, function, num_args, self);
    return vm_fill_frame(vorn_vm_stack_extend(size), info | FRAME_OWN_PAGE, function, num_args, self);
}

// Gives a frame's memory back; the page that it opened goes with it.
VORN_INLINE void vm_pop_frame(vorn_execute_data* frame) {
    if (VORN_UNLIKELY(frame->has(FRAME_OWN_PAGE))) {
        vorn_vm_stack page = executor_globals.vm_stack, before = page->prev;
        executor_globals.vm_stack_top = before->top;
        executor_globals.vm_stack_end = before->end;
        executor_globals.vm_stack = before;
        _efree(page);
    } else {
        executor_globals.vm_stack_top = reinterpret_cast<vval*>(frame);
    }
}

// The op array's zeroed run-time cache, made on first use.
void vm_alloc_run_time_cache(vorn_op_array* op_array);
VORN_INLINE void vm_ensure_run_time_cache(vorn_function* function) {
    if (VORN_UNLIKELY(function->is_user_code() && !function->op_array.run_time_cache))
        vm_alloc_run_time_cache(&function->op_array);
}

// Arguments beyond the declared ones go behind the frame's temporaries, since VORN_RECV and friends expect their own
// slots to be free.
void vm_enter_with_extra_args(vorn_execute_data* frame, const vorn_op_array* code, vval* return_value);
// Argument k beyond the declared ones, counted from 0, once it has been moved.
VORN_INLINE vval* vm_extra_arg(vorn_execute_data* frame, uint32_t k) {
    return frame->cv(frame->func->op_array.cv_count + frame->func->op_array.temp_count + k);
}

// A pushed frame of a user function becomes the one that runs: missing variables undefined, arguments that need no
// checks skipped. The caller has set prev_execute_data. The first form is for no more than the declared arguments, and
// gives the first instruction.
VORN_INLINE const vorn_op* vm_enter_with(uint32_t passed, vorn_execute_data* frame, const vorn_op_array* code,
                                         vval* return_value) {
    const vorn_op* first = code->opcodes;
    if (VORN_LIKELY(!(code->fn_flags & VORN_FN_HAS_TYPE_HINTS))) first += passed;
    frame->run_time_cache = code->run_time_cache;
    for (uint32_t i = code->cv_count; i > passed; --i) frame->arg(i)->set_undef();
    frame->opline = first;
    frame->call = nullptr;
    frame->return_value = return_value;
    executor_globals.current_execute_data = frame;
    return first;
}
VORN_INLINE void vm_enter_function(vorn_execute_data* frame, const vorn_op_array* code, vval* return_value) {
    uint32_t passed = frame->num_args();
    if (VORN_UNLIKELY(passed > code->arg_count)) return vm_enter_with_extra_args(frame, code, return_value);
    vm_enter_with(passed, frame, code, return_value);
}

// Drops what a variable holds; the slot is null while a destructor runs.
VORN_INLINE void vm_release_variable(vval* variable) {
    if (!variable->is_counted()) return;
    vorn_refcounted* record = variable->counted;
    if (--record->refcount == 0) {
        variable->set_null();
        rc_dtor_func(record);
    } else {
        gc_check_possible_root(record);
    }
}
VORN_INLINE void vm_release_variables(vorn_execute_data* frame) {
    vval* variable = frame->cv(0);
    for (vval* end = variable + frame->func->op_array.cv_count; variable != end; ++variable)
        vm_release_variable(variable);
}
