// Calls from native code.
#include "call.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"
#include "vorn_holds.h"

namespace {

// Stands in for the caller when the call doesn't come from a call instruction, so that the callee sees a caller in a
// defined state.
struct substitute_frame {
    Frame frame;
    Frame* replaced;
    bool installed;
};

void install(substitute_frame* s) {
    Frame* current = s->replaced = executor_globals.current_execute_data;
    s->installed = !current;
    if (!current) {
        s->frame = {};
    } else if (current->func && current->func->is_user_code()) {
        uint8_t opcode = current->opline->opcode;
        s->installed = opcode != VORN_DO_FCALL && opcode != VORN_DO_ICALL && opcode != VORN_DO_UCALL &&
                       opcode != VORN_DO_FCALL_BY_NAME;
        if (s->installed) {
            s->frame = *current;
            s->frame.opline = nullptr;
            s->frame.call = nullptr;
            s->frame.func = nullptr;
            s->frame.prev_execute_data = current;
        }
    }
    if (s->installed) executor_globals.current_execute_data = &s->frame;
}

// The callable of a record, or false after what there was to report.
bool resolve(vorn_fcall_info* call, vorn_fcall_info_cache* cache) {
    char* error = nullptr;
    if (!vorn_is_callable_ex(&call->function_name, call->object, IS_CALLABLE_CHECK_SILENT, nullptr, cache, &error)) {
        if (error) {
            vorn_string* name = vorn_get_callable_name_ex(&call->function_name, call->object);
            vorn_error(E_WARNING, "Invalid callback %s, %s", name->bytes, error);
            vorn_string_release(name);
            _efree(error);
        }
        return false;
    }
    if (error) { // an instance method called statically
        if (*error >= 'a' && *error <= 'z') *error -= 'a' - 'A';
        vorn_error(E_DEPRECATED, "%s", error);
        _efree(error);
    }
    return !executor_globals.exception;
}

// Copies the arguments into the frame; false when a warning threw.
bool pass_arguments(Frame* frame, vorn_fcall_info* call) {
    vorn_function* function = frame->func;
    for (uint32_t i = 0; i < call->param_count; ++i) {
        vval *arg = &call->params[i], *param = frame->arg(i + 1);
        uint32_t mode = vorn_arg_mode(function, i + 1);
        if (VORN_UNLIKELY(arg->is_indirect())) { // vorn_moved_argument
            arg = arg->indirect;
            if (!mode && !arg->is_reference()) {
                vval_move(param, arg);
                arg->set_null();
                continue;
            }
        }
        if (mode && !arg->is_reference()) {
            if (!call->no_separation) {
                vval_make_reference(arg);
            } else if (mode == SEND_BY_REFERENCE) {
                auto [class_name, separator] = prefix_of(function);
                frame->This.num_args = i;
                vorn_error(E_WARNING, "Parameter %d to %s%s%s() expected to be a reference, value given",
                           static_cast<int>(i + 1), class_name, separator, name_of(function));
                if (executor_globals.exception) return false;
            }
        }
        if (mode || function->has(VORN_FN_TRAMPOLINE)) vval_copy(param, arg);
        else vval_copy_deref(param, arg);
    }
    frame->This.num_args = call->param_count;
    return true;
}

void run_native(Frame* frame, vval* retval) {
    if (VORN_UNLIKELY(vorn_stack_is_short())) vm_nested_too_deep();
    Frame* caller = executor_globals.current_execute_data;
    retval->set_null();
    frame->return_value = nullptr;
    frame->call = nullptr;
    frame->prev_execute_data = caller;
    executor_globals.current_execute_data = frame;
    vorn_function* function = frame->func;
    size_t interrupted = vorn_interrupt_walk();
    bool is_native = function->type == VORN_INTERNAL_FUNCTION; // closures and trampolines end with their call
    if (is_native) {
        if (vorn_execute_internal) vorn_execute_internal(frame, retval);
        else function->internal.handler(frame, retval);
    } else if (vorn_object* object = frame->this_object()) {
        object->handlers->call_overloaded(function->common.name, object, frame, retval);
    } else {
        vorn_throw_error(nullptr, "Cannot call overloaded function for non-object");
    }
    vorn_continue_walk(interrupted);
    executor_globals.current_execute_data = caller;
    release_args(frame);
    if (frame->has(FRAME_HOLDS)) vorn_release_holds(frame);
    if (!is_native) {
        if (function->type == VORN_OVERLOADED_FUNCTION_TEMPORARY) vorn_string_release(function->common.name);
        _efree(function);
    }
    if (executor_globals.exception) {
        vval_release(retval);
        retval->set_undef();
    }
}

bool is_unwinding(const Frame* f) {
    return f->func && f->func->is_user_code() && f->opline->opcode == VORN_HANDLE_EXCEPTION;
}

int call_resolved(vorn_fcall_info* call, vorn_fcall_info_cache* cache) {
    vorn_function* function = cache->function_handler;
    vorn_object* object = call->object = function->has(VORN_FN_STATIC) ? nullptr : cache->object;
    uint32_t info = FRAME_TOP | FRAME_DYNAMIC | (object ? uint32_t{FRAME_WITH_OBJECT} : 0);
    void* self = object ? static_cast<void*>(object) : cache->called_scope;
    Frame* frame = vm_push_frame(info, function, call->param_count, self);
    frame->This.num_args = 0;
    // The function may empty the variable that has its closure or object, and so may a warning before it.
    if (function->has(VORN_FN_CLOSURE)) {
        ++closure_of(function)->gc.refcount;
        frame->add(FRAME_CLOSURE | (function->has(VORN_FN_FAKE_CLOSURE) ? uint32_t{FRAME_FAKE_CLOSURE} : 0));
    }
    if (object) ++object->gc.refcount;

    if (VORN_UNLIKELY(function->has(VORN_FN_ABSTRACT | VORN_FN_DEPRECATED))) {
        auto [class_name, separator] = prefix_of(function);
        if (function->has(VORN_FN_ABSTRACT)) // reflection makes closures of such methods, too
            vorn_throw_error(nullptr, "Cannot call abstract method %s::%s()", class_name, name_of(function));
        else vorn_error(E_DEPRECATED, "Function %s%s%s() is deprecated", class_name, separator, name_of(function));
    }
    if (executor_globals.exception || !pass_arguments(frame, call)) {
        release_args(frame);
        release_callee(frame);
        vm_pop_frame(frame);
        if (object) vorn_release(&object->gc);
        return FAILURE;
    }
    bool trampoline = function->has(VORN_FN_TRAMPOLINE);
    if (function->type == VORN_USER_FUNCTION) {
        const vorn_op* before = executor_globals.instruction_before_exception;
        vorn_init_func_execute_data(frame, &function->op_array, call->retval);
        vorn_execute_ex(frame);
        // A destructor may have thrown when the frame was left already: then it's the caller that unwinds now.
        if (!is_unwinding(executor_globals.current_execute_data))
            executor_globals.instruction_before_exception = before;
    } else {
        run_native(frame, call->retval);
    }
    if (trampoline) cache->function_handler = nullptr; // the call freed it
    vm_pop_frame(frame);
    if (object) vorn_release(&object->gc);
    return SUCCESS;
}

} // namespace

extern "C" {

int vorn_call_function(vorn_fcall_info* call, vorn_fcall_info_cache* cache) {
    call->retval->set_undef();
    if (!executor_globals.active || executor_globals.exception) return FAILURE;

    substitute_frame substitute;
    install(&substitute);
    vorn_fcall_info_cache own{};
    if (!cache) cache = &own;
    int done = cache->function_handler || resolve(call, cache) ? call_resolved(call, cache) : FAILURE;
    if (substitute.installed) executor_globals.current_execute_data = substitute.replaced;

    if (done == SUCCESS && VORN_UNLIKELY(executor_globals.exception)) {
        Frame* current = executor_globals.current_execute_data;
        if (!current) vorn_throw_exception_internal(nullptr);
        else if (current->func && current->func->is_user_code()) vm_rethrow(current);
    }
    return done;
}

int _call_user_function_ex(vval* object, vval* function_name, vval* retval, uint32_t param_count, vval* params,
                           bool no_separation) {
    vorn_fcall_info call{};
    call.size = sizeof call;
    vval_move(&call.function_name, function_name);
    call.retval = retval;
    call.params = params;
    call.param_count = param_count;
    call.object = object ? object->obj : nullptr;
    call.no_separation = no_separation;
    return vorn_call_function(&call, nullptr);
}
}
