// Answers for native code about what runs right now: its file and line, its function, class and object.
#include "vorn_globals.h"

#include "Vorn/base/vorn_errors.h"

namespace {

vorn_execute_data* user_frame() {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !(frame->func && frame->func->is_user_code())) frame = frame->prev_execute_data;
    return frame;
}

// Native functions outside classes, and frames without a function, borrow from their caller.
bool borrows(const vorn_execute_data* frame) {
    return !frame->func || (!frame->func->is_user_code() && !frame->func->common.scope);
}

} // namespace

extern "C" {

bool vorn_is_executing() { return executor_globals.current_execute_data; }

vorn_string* vorn_get_executed_filename_ex() {
    vorn_execute_data* frame = user_frame();
    return frame ? frame->func->op_array.filename : nullptr;
}

const char* vorn_get_executed_filename() {
    vorn_string* name = vorn_get_executed_filename_ex();
    return name ? name->bytes : "[no active file]";
}

uint32_t vorn_get_executed_lineno() {
    vorn_execute_data* frame = user_frame();
    if (!frame) return 0;
    const vorn_op *op = frame->opline, *before = executor_globals.instruction_before_exception;
    if (executor_globals.exception && op->opcode == VORN_HANDLE_EXCEPTION && op->lineno == 0 && before)
        return before->lineno;
    return op->lineno;
}

vorn_class_entry* vorn_get_executed_scope() {
    for (vorn_execute_data* frame = executor_globals.current_execute_data; frame; frame = frame->prev_execute_data)
        if (!borrows(frame)) return frame->func->common.scope;
    return nullptr;
}

vorn_class_entry* vorn_get_called_scope(vorn_execute_data* frame) {
    for (; frame; frame = frame->prev_execute_data) {
        if (frame->This.is_object()) return frame->This.obj->ce;
        if (frame->This.ce) return frame->This.ce;
        if (!borrows(frame)) return nullptr;
    }
    return nullptr;
}

vorn_object* vorn_get_this_object(vorn_execute_data* frame) {
    for (; frame; frame = frame->prev_execute_data) {
        if (frame->This.is_object()) return frame->This.obj;
        if (!borrows(frame)) return nullptr;
    }
    return nullptr;
}

const char* get_active_function_name() {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (!frame || !frame->func) return nullptr;
    vorn_string* name = frame->func->common.name;
    switch (frame->func->type) {
    case VORN_USER_FUNCTION: return name ? name->bytes : "main";
    case VORN_INTERNAL_FUNCTION: return name->bytes;
    default: return nullptr;
    }
}

const char* get_active_class_name(const char** separator) {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    vorn_function* function = frame ? frame->func : nullptr;
    bool in_class = function && (function->type == VORN_USER_FUNCTION || function->type == VORN_INTERNAL_FUNCTION) &&
                    function->common.scope;
    if (separator) *separator = in_class ? "::" : "";
    return in_class ? function->common.scope->name->bytes : "";
}

int vorn_forbid_dynamic_call(const char* function_name) {
    if (!executor_globals.current_execute_data->has(FRAME_DYNAMIC)) return SUCCESS;
    vorn_error(E_WARNING, "Cannot call %s dynamically", function_name);
    return FAILURE;
}
}
