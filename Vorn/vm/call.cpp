// Starting calls and leaving frames.
#include "call.h"
#include "place.h"
#include "vorn_holds.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_generators.h"

// Starts the calls that were prepared and takes their frames down again. The call instructions
// unlink the innermost prepared frame, then run a native handler on the spot or go on in the user
// function's code. Return and ReturnByRef write to the slot that the caller gave and leave by
// vm_end_call or vm_leave. finish_native and leave_function make the caller current before they
// release arguments or variables, so destructors run under the caller. A frame with FRAME_TOP ends
// in vm_halt_op instead of the caller's next instruction.
VORN_COLD Next vm_rethrow(Frame* f) {
    // An opline already at VORN_HANDLE_EXCEPTION stays: a second pass would record the handler
    // itself as the instruction that failed.
    if (f->opline->opcode != VORN_HANDLE_EXCEPTION) {
        executor_globals.instruction_before_exception = f->opline;
        f->opline = executor_globals.exception_instructions;
    }
    return f->opline;
}

namespace {

// The caller's opline still stands at the instruction that started the call, so the next one lies
// directly behind it.
VORN_INLINE Next after_call(Frame* caller) { return has_exception() ? vm_rethrow(caller) : caller->opline + 1; }

void release_extra_args(Frame* f) {
    if (!f->has(FRAME_EXTRA_ARGS)) return;
    // Five arguments for two parameters leave 3, numbered from 0. The flag has to be tested first:
    // with fewer arguments than parameters the unsigned difference would wrap.
    uint32_t count = f->num_args() - f->func->op_array.arg_count;
    for (uint32_t k = 0; k < count; ++k) vm_release_variable(vm_extra_arg(f, k));
}

void release_this(Frame* f) {
    if (f->has(FRAME_RELEASE_THIS)) {
        vorn_object* object = f->This.obj;
        // New counts the object twice, for its result and for this frame. From 2 the count goes to
        // 1 here and to 0 in vorn_release.
        if (has_exception() && f->has(FRAME_CONSTRUCTOR)) {
            // The constructor failed: nobody gets the object, and its destructor must not see it half made.
            if (object->gc.refcount > 1) --object->gc.refcount;
            object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
        }
        vorn_release(&object->gc);
    } else if (f->has(FRAME_CLOSURE)) {
        vorn_release(&closure_of(f->func)->gc);
    }
}

Next leave_function(Frame* f) {
    Frame* caller = f->prev_execute_data;
    executor_globals.current_execute_data = caller;
    vm_release_variables(f);
    if (f->has(FRAME_HAS_SYMBOL_TABLE)) vorn_clean_and_cache_symbol_table(f->symbol_table);
    release_extra_args(f);
    if (f->has(FRAME_TOP)) { // the native starter pops the frame and releases the object
        if (f->has(FRAME_CLOSURE)) vorn_release(&closure_of(f->func)->gc);
        return &vm_halt_op;
    }
    // This may free the closure that f->func lies in, so what reads the function, such as
    // arg_count in release_extra_args, comes before it.
    release_this(f);
    vm_pop_frame(f);
    return after_call(caller);
}

// An include or eval: variables go back to their table, and the code ends with its frame.
Next leave_include(Frame* f) {
    // Has to come first, as the code that the frame runs is destroyed and freed next.
    vorn_detach_symbol_table(f);
    destroy_op_array(&f->func->op_array);
    _efree(f->func);
    Frame* caller = f->prev_execute_data;
    executor_globals.current_execute_data = caller;
    vm_pop_frame(f);
    vorn_attach_symbol_table(caller);
    return after_call(caller);
}

Next leave_script(Frame* f) {
    vorn_detach_symbol_table(f);
    vorn_array* table = f->symbol_table;
    // The search ends at the nearest outer frame with a symbol table. That frame takes its
    // variables back only if it shares this table.
    for (Frame* outer = f->prev_execute_data; outer; outer = outer->prev_execute_data)
        if (outer->func && outer->has(FRAME_HAS_SYMBOL_TABLE)) {
            if (outer->symbol_table == table) vorn_attach_symbol_table(outer);
            break;
        }
    executor_globals.current_execute_data = f->prev_execute_data;
    return &vm_halt_op;
}

} // namespace

// release_args goes by num_args, so whoever gives up a call before sending anything sets that to 0
// first.
void vm_discard_call(Frame* call) {
    release_args(call);
    vorn_function* function = call->func;
    if (function->has(VORN_FN_TRAMPOLINE)) free_trampoline(function);
    release_this(call); // the function may lie in the closure that goes
    vm_pop_frame(call);
}

Next vm_leave(Frame* f) {
    if (!f->has(FRAME_CODE)) return leave_function(f);
    return f->has(FRAME_TOP) ? leave_script(f) : leave_include(f);
}

Next vm_end_any_call(Frame* f, Next) { return vm_leave(f); }

namespace {

VORN_NOINLINE bool check_native_args(Frame* call) {
    for (uint32_t n = 1; n <= call->num_args(); ++n)
        if (!vorn_check_internal_arg_type(call->func, n, call->arg(n))) return false;
    return true;
}

// Everything between an unlinked call of a native function and the next instruction.
template <bool Used> VORN_INLINE vval* native_result(Frame* f, Next op, Frame* call) {
    // An unwanted result goes into the call's own frame, so finish_native has to release it before
    // it pops that frame. It starts as null, which is what a handler that writes nothing returns.
    vval* ret = Used ? result(f, op) : &call->native_result;
    ret->set_null();
    return ret;
}
template <bool Used> VORN_INLINE Next finish_native(Frame* f, Next op, Frame* call) {
    executor_globals.current_execute_data = f;
    release_args(call);
    if constexpr (!Used) vval_release(&call->native_result);
    if (VORN_UNLIKELY(call->has(FRAME_RELEASE_THIS | FRAME_HOLDS))) {
        if (call->has(FRAME_HOLDS)) vorn_release_holds(call);
        release_this(call);
    }
    vm_pop_frame(call);
    return has_exception() ? vm_rethrow(f) : poll(f, op + 1);
}

// The call is refused, an exception is pending: nothing of it stays.
template <bool Used> VORN_COLD Next refuse(Frame* f, Next op, Frame* call) {
    executor_globals.current_execute_data = f;
    vm_discard_call(call);
    // On this way native_result never prepared the slot, so it is marked as holding nothing.
    if constexpr (Used) result(f, op)->set_undef();
    return vm_rethrow(f);
}

// A null pointer tells the callee's return instruction that nobody wants the value. A wanted slot
// holds null while the function runs.
template <bool Used> VORN_INLINE vval* user_result(Frame* f, Next op) {
    if constexpr (!Used) return nullptr;
    vval* ret = result(f, op);
    ret->set_null();
    return ret;
}
// Starts no new run of the executor: the callee's first instruction simply becomes the next one.
template <bool Used> Next enter_user(Frame* f, Next op, Frame* call) {
    vm_enter_function(call, &call->func->op_array, user_result<Used>(f, op));
    return poll(call, call->opline);
}

// Checks neither argument types nor abstract and deprecated functions and passes by
// vorn_execute_internal, so only callees for which none of this matters may get this opcode.
struct DoIcall {
    template <int Used> static VORN_INLINE Next run(Frame* f, Next op) {
        Frame* call = unlink_call(f, op);
        executor_globals.current_execute_data = call;
        call->func->internal.handler(call, native_result<Used>(f, op, call));
        return finish_native<Used>(f, op, call);
    }
};

// True when the function may be called now; the deprecation's notice may throw.
VORN_COLD bool admit(vorn_function* function) {
    auto [class_name, separator] = prefix_of(function);
    if (function->has(VORN_FN_ABSTRACT)) {
        vorn_throw_error(nullptr, "Cannot call abstract method %s::%s()", class_name, name_of(function));
        return false;
    }
    vorn_error(E_DEPRECATED, "Function %s%s%s() is deprecated", class_name, separator, name_of(function));
    return !executor_globals.exception;
}

template <bool Used> VORN_INLINE Next call_native(Frame* f, Next op, Frame* call) {
    executor_globals.current_execute_data = call;
    // The call is current by now, so a type error is raised in the callee's frame. The result slot
    // is still untouched; refuse relies on that.
    if (call->func->has(VORN_FN_HAS_TYPE_HINTS) && !check_native_args(call)) return refuse<Used>(f, op, call);
    vval* ret = native_result<Used>(f, op, call);
    if (vorn_execute_internal) vorn_execute_internal(call, ret);
    else call->func->internal.handler(call, ret);
    return finish_native<Used>(f, op, call);
}

// A call that an object performs itself.
template <bool Used> VORN_COLD Next call_overloaded(Frame* f, Next op, Frame* call) {
    vorn_function* function = call->func;
    vorn_object* object = call->this_object();
    vval* ret = native_result<Used>(f, op, call);
    executor_globals.current_execute_data = call;
    if (object) object->handlers->call_overloaded(function->common.name, object, call, ret);
    executor_globals.current_execute_data = f;
    if (!object) {
        vorn_throw_error(nullptr, "Cannot call overloaded function for non-object");
        if constexpr (Used) ret->set_undef();
    }
    // The function record is freed with the call, but its name only where the type says that it is
    // temporary.
    if (function->type == VORN_OVERLOADED_FUNCTION_TEMPORARY) vorn_string_release(function->common.name);
    _efree(function);
    return finish_native<Used>(f, op, call);
}

// Any call at all.
template <bool Used> VORN_NOINLINE Next call_any(Frame* f, Next op) {
    Frame* call = unlink_call(f, op);
    vorn_function* function = call->func;
    if (VORN_UNLIKELY(function->has(VORN_FN_ABSTRACT | VORN_FN_DEPRECATED)) && !admit(function))
        return refuse<Used>(f, op, call);
    if (VORN_LIKELY(function->type == VORN_INTERNAL_FUNCTION)) return call_native<Used>(f, op, call);
    if (!function->is_user_code() || function->type > VORN_EVAL_CODE) return call_overloaded<Used>(f, op, call);
    // Only VORN_DO_FCALL heeds a replaced vorn_execute_ex; the other opcodes enter the function
    // directly.
    if (op->opcode != VORN_DO_FCALL || vorn_execute_ex == execute_ex) return enter_user<Used>(f, op, call);

    // Somebody watches how functions run: each gets a run of the executor.
    vm_enter_function(call, &function->op_array, user_result<Used>(f, op));
    // Makes the function end in vm_halt_op, so that control comes back here. Popping the frame and
    // releasing the object are then left to the lines below, while leaving the function has
    // already released a closure.
    call->add(FRAME_TOP);
    vorn_execute_ex(call);
    executor_globals.current_execute_data = f;
    if (call->has(FRAME_RELEASE_THIS)) release_this(call);
    vm_pop_frame(call);
    return has_exception() ? vm_rethrow(f) : poll(f, op + 1);
}

// The opcodes differ in what the compiler knew of the callee.
template <vorn_opcode Opcode> struct DoCall {
    static constexpr bool switches_frame = true;
    template <int Used> static VORN_INLINE Next run(Frame* f, Next op) {
        // Only looks at the call without unlinking it, because call_any unlinks it itself.
        const vorn_function* function = f->call->func;
        uint32_t passed = f->call->num_args();
        // Three arguments for two parameters take the detour: the surplus one needs handling that
        // vm_enter_with isn't asked for.
        if (VORN_UNLIKELY(!is_plain_user_code(function) || passed > function->common.arg_count))
            return detour<call_any<Used>>(f, op);
        Frame* call = unlink_call(f, op);
        return poll(call, vm_enter_with(passed, call, &function->op_array, user_result<Used>(f, op)));
    }
    // VORN_DO_UCALL relies on the compiler to have seen a user function. The by-name form tests
    // only the kind of function, and VORN_DO_FCALL also tests for a replaced executor and for
    // abstract or deprecated functions.
    static VORN_INLINE bool is_plain_user_code(const vorn_function* function) {
        if constexpr (Opcode == VORN_DO_UCALL) return true;
        if constexpr (Opcode == VORN_DO_FCALL_BY_NAME) return function->is_user_code();
        return function->type == VORN_USER_FUNCTION && vorn_execute_ex == execute_ex &&
               !function->has(VORN_FN_ABSTRACT | VORN_FN_DEPRECATED);
    }
};

struct Return {
    static constexpr bool switches_frame = true;
    static constexpr bool distinct = true;
    template <Kind A>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *value = operand1<A>(f, op), *ret = f->return_value;
        if (VORN_UNLIKELY(!is_plain<A>(value))) return detour<general>(f, op);
        if (!ret) {
            // With no slot to fill, a constant needs nothing and a variable goes with its frame,
            // but a counted temporary has to be freed.
            if (is_tmpvar(A) && VORN_UNLIKELY(value->is_counted())) return detour<general>(f, op);
        } else if (A == Kind::Const || (A == Kind::Cv && VORN_UNLIKELY(f->has(FRAME_CODE)))) {
            // A constant is used again by later runs, and a variable of a script or include lives
            // on in its symbol table, so both keep their value.
            vval_copy(ret, value);
        } else {
            vval_move(ret, value);
            // Without the null, the slot and the variable would share a single count, and leaving
            // the frame would drop it under the caller.
            if (A == Kind::Cv && value->is_counted()) value->set_null(); // it ends with the frame: its value moves
        }
        return vm_end_call(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* value = defined_at(f, op->op1_type, f->slot(op->op1), op->op1);
        if (f->return_value) vm_take_at(f->return_value, op->op1_type, value);
        else free_operand_at(f, op->op1_type, op->op1);
        return vm_leave(f);
    }
};

struct ReturnByRef {
    static constexpr bool switches_frame = true;
    static constexpr bool distinct = true;
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *value = operand1<A>(f, op), *ret = f->return_value;
        if constexpr (A == Kind::Const || A == Kind::Tmp) return by_value<A>(f, value);
        if constexpr (A == Kind::Var) {
            enum : uint32_t { from_call = 1, plain_value = 2 };
            // Nothing here can be shared with the caller: the common null, a plain expression, or
            // a call's result that is no reference.
            if (value == &executor_globals.null_value || op->extended_value == plain_value ||
                (op->extended_value == from_call && !value->is_reference()))
                return by_value<A>(f, value);
        }
        vval* cell = vval_follow(value);
        if (cell == &executor_globals.null_value) return by_value<A>(f, cell);
        // Returning an undefined variable by reference brings it into being as null.
        if (cell->is_undef()) cell->set_null();
        // Turns the variable itself into a reference and counts the slot as a further holder, so a
        // write through the result reaches the variable.
        if (ret) vval_copy(ret, vm_as_reference(cell));
        // An indirect operand only points at the variable and owns nothing; otherwise the slot has
        // a count of its own to give back.
        if constexpr (A == Kind::Var)
            if (!value->is_indirect()) vval_release_nogc(value);
        return vm_leave(f);
    }
    template <Kind A> static Next by_value(Frame* f, vval* value) {
        vorn_error(E_NOTICE, "Only variable references should be returned by reference");
        if (vval* ret = f->return_value) {
            // The caller still gets a reference, but a fresh one with a count of 1 that no
            // variable shares.
            auto* ref = emalloc<vorn_reference>();
            ref->gc = {1, VVAL_REFERENCE};
            vval_copy(&ref->val, vval_deref(value));
            ret->set_reference(ref);
        }
        free_operand<A>(value);
        return vm_leave(f);
    }
};

// Rewrites the frame in place into a call of the class's magic method. A call of foo with three
// arguments becomes one with two: the string "foo" and an array of the three.
struct CallTrampoline {
    static constexpr bool switches_frame = true;
    static Next run(Frame* f, Next) {
        vorn_function* trampoline = f->func;
        uint32_t count = f->num_args();
        vval args;
        if (count) {
            vorn_array* array = vorn_new_array(count);
            vorn_hash_real_init_packed(array);
            // The arguments' holders move into the array, so the old slots are overwritten below
            // without a release.
            for (uint32_t n = 1; n <= count; ++n) vorn_hash_next_index_insert_new(array, f->arg(n));
            args.set_new_array(array);
        } else {
            args.set_empty_array();
        }
        Frame* caller = f->prev_execute_data;
        executor_globals.current_execute_data = caller;

        vorn_class_entry* scope = trampoline->common.scope;
        f->func = trampoline->has(VORN_FN_STATIC) ? scope->magic_callstatic : scope->magic_call;
        f->This.num_args = 2;
        f->arg(1)->set_string(trampoline->common.name); // its holder moves along
        vval_move(f->arg(2), &args);
        // Only now may the record go: its scope, flags and name have been read, and f->func
        // already points at the magic method.
        if (trampoline == &executor_globals.trampoline) trampoline->common.name = nullptr;
        else _efree(trampoline);

        if (f->func->is_user_code()) return enter(f);
        return native(f, caller);
    }
    static Next enter(Frame* f) {
        vm_ensure_run_time_cache(f->func);
        vm_enter_function(f, &f->func->op_array, f->return_value);
        if (vorn_execute_ex == execute_ex) return poll(f, f->opline);
        Frame* caller = f->prev_execute_data;
        // Remembered before the flag is added for the nested run, because finish has to know
        // whether the frame was a top frame from the start.
        bool top = f->has(FRAME_TOP);
        f->add(FRAME_TOP);
        vorn_execute_ex(f);
        return finish(f, caller, top);
    }
    static Next native(Frame* f, Frame* caller) {
        vval* ret = f->return_value ? f->return_value : &f->native_result;
        bool wanted = f->return_value;
        ret->set_null();
        executor_globals.current_execute_data = f;
        // After a refused argument the handler is skipped and the result stays null; the cleanup
        // below runs all the same.
        if (!f->func->has(VORN_FN_HAS_TYPE_HINTS) || check_native_args(f)) {
            if (vorn_execute_internal) vorn_execute_internal(f, ret);
            else f->func->internal.handler(f, ret);
        }
        executor_globals.current_execute_data = caller;
        release_args(f);
        if (f->has(FRAME_HOLDS)) vorn_release_holds(f);
        if (!wanted) vval_release(ret);
        return finish(f, caller, f->has(FRAME_TOP));
    }
    static Next finish(Frame* f, Frame* caller, bool top) {
        // Without user code underneath there is no next instruction to go on with, so the run
        // halts and the frame is left unpopped.
        if (top || !caller || !caller->func || !caller->func->is_user_code()) return &vm_halt_op;
        if (f->has(FRAME_RELEASE_THIS)) vorn_release(&f->This.obj->gc);
        vm_pop_frame(f);
        return after_call(caller);
    }
};

} // namespace

const vm_entry vm_call[] = {
    instruction<VORN_DO_ICALL, DoIcall>(),
    instruction<VORN_DO_UCALL, DoCall<VORN_DO_UCALL>>(),
    instruction<VORN_DO_FCALL_BY_NAME, DoCall<VORN_DO_FCALL_BY_NAME>>(),
    instruction<VORN_DO_FCALL, DoCall<VORN_DO_FCALL>>(),
    instruction<VORN_CALL_TRAMPOLINE, CallTrampoline>(),
    instruction<VORN_RETURN, Return>(),
    instruction<VORN_RETURN_BY_REF, ReturnByRef>(),
    {},
};
