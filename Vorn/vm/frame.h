// Pushing and popping frames, inline for everyone who starts or ends a call.
#pragma once

#include "vorn_globals.h"

// Slots of a frame for num_args arguments: the head, the arguments, and what user code needs beyond them.
VORN_INLINE uint32_t vm_frame_size(uint32_t num_args, const vorn_function* function) {
    uint32_t used = VORN_FRAME_HEAD_SLOTS + num_args;
    if (function->is_user_code()) {
        const vorn_op_array& code = function->op_array;
        used += code.cv_count + code.temp_count - (code.arg_count < num_args ? code.arg_count : num_args);
    }
    return used * sizeof(vval);
}

// A frame of so many bytes with its head filled in; `self` is the bound object or the called class (tag word 0).
VORN_INLINE vorn_execute_data* vm_push_frame_sized(uint32_t size, uint32_t info, vorn_function* function,
                                                   uint32_t num_args, const vval* self) {
    vval* top = executor_globals.vm_stack_top;
    vorn_execute_data* frame;
    if (VORN_LIKELY(size <= static_cast<size_t>(reinterpret_cast<char*>(executor_globals.vm_stack_end) -
                                                reinterpret_cast<char*>(top)))) {
        executor_globals.vm_stack_top = reinterpret_cast<vval*>(reinterpret_cast<char*>(top) + size);
        frame = reinterpret_cast<vorn_execute_data*>(top);
    } else {
        frame = static_cast<vorn_execute_data*>(vorn_vm_stack_extend(size));
        info |= FRAME_OWN_PAGE;
    }
    frame->func = function;
    frame->This.bits = self->bits;
    frame->This.tag_word = self->tag_word | info;
    frame->This.num_args = num_args;
    return frame;
}
VORN_INLINE vorn_execute_data* vm_push_frame(uint32_t info, vorn_function* function, uint32_t num_args,
                                             const vval* self) {
    return vm_push_frame_sized(vm_frame_size(num_args, function), info, function, num_args, self);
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
