// Exceptions: where they go on in a frame, what is released on the way, and the finally blocks in between.
#include "call.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_generators.h"
#include "Vorn/runtime/vorn_probes.h"

namespace {

bool starts_call(uint8_t opcode) {
    switch (opcode) {
    case VORN_INIT_FCALL:
    case VORN_INIT_FCALL_BY_NAME:
    case VORN_INIT_NS_FCALL_BY_NAME:
    case VORN_INIT_METHOD_CALL:
    case VORN_INIT_STATIC_METHOD_CALL:
    case VORN_INIT_USER_CALL:
    case VORN_INIT_DYNAMIC_CALL:
    case VORN_NEW: return true;
    default: return false;
    }
}
bool runs_call(uint8_t opcode) {
    return opcode == VORN_DO_FCALL || opcode == VORN_DO_ICALL || opcode == VORN_DO_UCALL ||
           opcode == VORN_DO_FCALL_BY_NAME;
}
bool sends_argument(uint8_t opcode) {
    switch (opcode) {
    case VORN_SEND_VAL:
    case VORN_SEND_VAL_EX:
    case VORN_SEND_VAR:
    case VORN_SEND_VAR_EX:
    case VORN_SEND_REF:
    case VORN_SEND_VAR_NO_REF:
    case VORN_SEND_VAR_NO_REF_EX:
    case VORN_SEND_FUNC_ARG:
    case VORN_SEND_USER: return true;
    default: return false;
    }
}

// Returns how many arguments the innermost pending call has got. For that it walks back from `op`, which it leaves in
// front of the call's first instruction.
uint32_t count_sent(const Frame* call, const vorn_op*& op) {
    uint32_t sent = 0;
    bool known = false;
    for (int level = 0;;) {
        const vorn_op& at = *op--;
        if (runs_call(at.opcode)) ++level;
        else if (starts_call(at.opcode)) {
            if (level-- == 0) return sent;
        } else if (level == 0 && !known) {
            bool by_itself = at.opcode == VORN_SEND_ARRAY || at.opcode == VORN_SEND_UNPACK; // the frame knows
            known = by_itself || sends_argument(at.opcode);
            if (known) sent = by_itself ? call->num_args() : at.op2;
        }
    }
}

// The instruction is the last that has done its part of a call.
void release_calls_up_to(Frame* f, const vorn_op* op) {
    while (Frame* call = f->call) {
        call->This.num_args = count_sent(call, op);
        release_args(call);
        if (call->has(FRAME_RELEASE_THIS)) {
            vorn_object* object = call->This.obj;
            if (call->has(FRAME_CONSTRUCTOR)) { // nobody will ever see the object
                if (--object->gc.refcount == 1) object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
            }
            vorn_release(&object->gc);
        }
        vorn_function* function = call->func;
        if (function->has(VORN_FN_CLOSURE)) vorn_release(&closure_of(function)->gc);
        else if (function->has(VORN_FN_TRAMPOLINE)) free_trampoline(function);
        f->call = call->prev_execute_data;
        vm_pop_frame(call);
    }
}

void release_pending_calls(Frame* f, uint32_t op_num) {
    if (!f->call) return;
    const vorn_op* op = f->func->op_array.opcodes + op_num;
    release_calls_up_to(f, starts_call(op->opcode) ? op - 1 : op); // one that failed never linked its call
}

// The parts of a string that was being put together; the last instruction that added one says how many.
void release_rope(const vorn_op* op, const vorn_op* first, uint32_t offset, vval* slot) {
    auto parts = reinterpret_cast<vorn_string**>(slot);
    for (; op >= first; --op) {
        if (op->result != offset || !(op->result_type & OPERAND_TMPVAR)) continue;
        if (op->opcode == VORN_ROPE_INIT) return vorn_string_release(parts[0]);
        if (op->opcode != VORN_ROPE_ADD) continue;
        for (uint32_t i = op->extended_value + 1; i-- > 0;) vorn_string_release(parts[i]);
        return;
    }
}

void release_range(Frame* f, const vorn_live_range& range, uint32_t op_num) {
    const vorn_op_array& code = f->func->op_array;
    uint32_t offset = range.var & ~uint32_t{LIVE_MASK};
    vval* slot = f->slot(offset);
    switch (range.var & LIVE_MASK) {
    case LIVE_TMPVAR: vval_release_nogc(slot); break;
    case LIVE_LOOP:
        if (!slot->is_array() && slot->aux != VORN_INVALID_INDEX) vorn_hash_iterator_del(slot->aux);
        vval_release_nogc(slot);
        break;
    case LIVE_SILENCE:
        if (!executor_globals.error_reporting && slot->num)
            executor_globals.error_reporting = static_cast<int>(slot->num);
        break;
    case LIVE_ROPE: release_rope(code.opcodes + op_num, code.opcodes, offset, slot); break;
    }
}

// Releases the temporaries that are alive at an instruction; with a place to go on, only those that end before it.
void release_live_ranges(Frame* f, uint32_t op_num, uint32_t goes_on) {
    const vorn_op_array& code = f->func->op_array;
    for (int i = 0; i < code.live_range_count; ++i) {
        const vorn_live_range& range = code.live_ranges[i];
        if (range.start > op_num) break;
        if (op_num >= range.end || (goes_on && range.end > goes_on)) continue;
        release_range(f, range, op_num);
    }
}

// A finally block's memory: the exception that waits for its end, and the instruction that called it (−1: none).
vval* fast_call_variable(Frame* f, const vorn_try_catch_element& region) {
    return f->slot(f->func->op_array.opcodes[region.finally_end].op1);
}

void release_return_value(Frame* f, vval* fast_call) {
    if (fast_call->aux == VORN_INVALID_INDEX) return;
    uint32_t from = std::exchange(fast_call->aux, VORN_INVALID_INDEX); // first: a destructor may throw
    const vorn_op& caller = f->func->op_array.opcodes[from];
    if (caller.op2_type & OPERAND_TMPVAR) vval_release_nogc(f->slot(caller.op2));
}

// A finally block has thrown. The exception that waited for its end comes behind the new one.
void break_off_finally(Frame* f, vval* fast_call) {
    release_return_value(f, fast_call);
    vorn_object* waiting = std::exchange(fast_call->obj, nullptr);
    if (!waiting) return;
    if (executor_globals.exception) vorn_exception_set_previous(executor_globals.exception, waiting);
    else executor_globals.exception = waiting;
}

Next continue_at(Frame* f, uint32_t op_num) {
    f->opline = f->func->op_array.opcodes + op_num;
    return poll(f, f->opline);
}

// Offers the pending exception to the regions from this one outwards; none left: leaves the frame.
Next dispatch_exception(Frame* f, uint32_t op_num, int region_index) {
    const vorn_op_array& code = f->func->op_array;
    for (; region_index >= 0; --region_index) {
        const vorn_try_catch_element& region = code.try_catch[region_index];
        if (op_num < region.catch_op && executor_globals.exception) {
            release_live_ranges(f, op_num, region.catch_op);
            return continue_at(f, region.catch_op);
        }
        if (op_num < region.finally_op) {
            release_live_ranges(f, op_num, region.finally_op);
            vval* fast_call = fast_call_variable(f, region);
            fast_call->obj = executor_globals.exception;
            executor_globals.exception = nullptr;
            fast_call->aux = VORN_INVALID_INDEX;
            return continue_at(f, region.finally_op);
        }
        if (op_num < region.finally_end) break_off_finally(f, fast_call_variable(f, region));
    }
    release_live_ranges(f, op_num, 0);
    if (f->has(FRAME_GENERATOR)) {
        vorn_generator_close(reinterpret_cast<vorn_generator*>(f->return_value), true);
        return &vm_halt_op;
    }
    return vm_leave(f);
}

// Instructions whose result isn't made by them alone, or holds nothing to release.
bool owns_result(const vorn_op* op) {
    switch (op->opcode) {
    case VORN_FETCH_CLASS:
    case VORN_ROPE_INIT:
    case VORN_ROPE_ADD:
    case VORN_ADD_ARRAY_ELEMENT:
    case VORN_DECLARE_CLASS:
    case VORN_DECLARE_INHERITED_CLASS:
    case VORN_DECLARE_ANON_CLASS:
    case VORN_DECLARE_ANON_INHERITED_CLASS: return false;
    default: return op->result_type & OPERAND_TMPVAR;
    }
}

// −1: none.
int innermost_region(const vorn_op_array& code, uint32_t op_num) {
    int region = -1;
    for (int i = 0; i < code.try_catch_count && code.try_catch[i].try_op <= op_num; ++i)
        if (op_num < code.try_catch[i].catch_op || op_num < code.try_catch[i].finally_end) region = i;
    return region;
}

// Releases what the instruction would have used up. A value that was made right before it has no live range.
void release_operands_of_unstarted(Frame* f, uint32_t op_num) {
    const vorn_op_array& code = f->func->op_array;
    const vorn_op* maker = op_num ? code.opcodes + op_num - 1 : nullptr;
    bool has_fresh_value = maker && maker->result_type & OPERAND_TMPVAR &&
                           (runs_call(maker->opcode) || maker->opcode == VORN_QM_ASSIGN ||
                            maker->opcode == VORN_YIELD || maker->opcode == VORN_YIELD_FROM);
    for (const vorn_live_range& range : std::span(code.live_ranges, code.live_range_count)) {
        if (has_fresh_value && range.start == op_num && range.var == (maker->result | LIVE_TMPVAR))
            has_fresh_value = false;
        if (range.end == op_num) release_range(f, range, op_num);
    }
    if (has_fresh_value) vval_release_nogc(f->slot(maker->result));
}

// A return or a jump leaves loops and finally blocks one after another, each with such an instruction.
bool cleans_up_for_exit(const vorn_op* op) {
    return op->opcode == VORN_DISCARD_EXCEPTION ||
           ((op->opcode == VORN_FREE || op->opcode == VORN_FE_FREE) && op->extended_value & 1);
}

// The loop or finally block is over, with all inside it, so an exception counts as thrown at its end.
uint32_t end_of_what_is_left(Frame* f, uint32_t op_num) {
    const vorn_op_array& code = f->func->op_array;
    uint32_t variable = code.opcodes[op_num].op1;
    for (const vorn_live_range& range : std::span(code.live_ranges, code.live_range_count))
        if ((range.var & ~uint32_t{LIVE_MASK}) == variable && range.start <= op_num && op_num < range.end)
            return range.end;
    for (const vorn_try_catch_element& region : std::span(code.try_catch, code.try_catch_count))
        if (region.finally_op && fast_call_variable(f, region) == f->slot(variable)) return region.finally_end;
    return op_num;
}

// Releases the value that was to be returned. Its live range doesn't reach the end of what is left.
void abandon_exit(Frame* f, const vorn_op* op) {
    while (cleans_up_for_exit(op) || op->opcode == VORN_FAST_CALL) ++op;
    bool returns = op->opcode == VORN_RETURN || op->opcode == VORN_RETURN_BY_REF || op->opcode == VORN_GENERATOR_RETURN;
    if (returns && op->op1_type & OPERAND_TMPVAR) vval_release_nogc(f->slot(op->op1));
}

struct HandleException {
    static constexpr bool switches_frame = true;
    static Next run(Frame* f, Next) {
        const vorn_op_array& code = f->func->op_array;
        const vorn_op* thrower = executor_globals.instruction_before_exception;
        auto op_num = static_cast<uint32_t>(thrower - code.opcodes);
        if (cleans_up_for_exit(thrower)) {
            op_num = end_of_what_is_left(f, op_num);
            abandon_exit(f, thrower);
        }
        release_pending_calls(f, op_num);
        if (owns_result(thrower)) vval_release_nogc(f->slot(thrower->result));
        return dispatch_exception(f, op_num, innermost_region(code, op_num));
    }
};

struct Catch {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_exception_restore();
        vorn_object* exception = executor_globals.exception;
        if (!exception) return jump(f, op, op->op2);

        constexpr uint32_t last_catch = 1;
        void** cache = cache_at(f, op->extended_value & ~last_catch);
        auto* ce = static_cast<vorn_class_entry*>(*cache);
        if (!ce) {
            vval* name = operand1<Kind::Const>(f, op);
            ce = vorn_fetch_class_by_name(name->str, name + 1, CLASS_FETCH_NO_AUTOLOAD);
            *cache = ce;
        }
        if (kiv_exception__caught_semaphore) vorn_probe_exception_caught(exception->ce->name->bytes);
        if (!ce || (exception->ce != ce && !instanceof_function(exception->ce, ce))) {
            if (op->extended_value & last_catch) return vm_rethrow(f);
            return jump(f, op, op->op2);
        }
        vval caught;
        caught.set_object(exception);
        executor_globals.exception = nullptr; // before a destructor runs and throws another
        vval_replace(vval_deref(result(f, op)), &caught);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
};

struct Throw {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *operand = operand1<A>(f, op), *value = vval_deref(defined<A>(f, operand, op->op1));
        if (A == Kind::Const || !value->is_object()) {
            if (!executor_globals.exception) vorn_throw_error(nullptr, "Can only throw objects");
        } else {
            vorn_exception_save();
            vval thrown;
            vval_copy(&thrown, value);
            vorn_throw_exception_object(&thrown);
            vorn_exception_restore();
        }
        free_operand<A>(operand);
        return vm_rethrow(f);
    }
};

struct FastCall {
    static VORN_INLINE Next run(Frame* f, Next op) {
        vval* fast_call = result(f, op);
        fast_call->obj = nullptr;
        fast_call->aux = static_cast<uint32_t>(op - f->func->op_array.opcodes);
        return jump(f, op, op->op1);
    }
};

struct FastRet {
    static constexpr bool switches_frame = true;
    static Next run(Frame* f, Next op) {
        vval* fast_call = f->slot(op->op1);
        const vorn_op* opcodes = f->func->op_array.opcodes;
        // No interrupt here: its exception would find the finally block still to be run, and loops still to be freed.
        if (fast_call->aux != VORN_INVALID_INDEX) return opcodes + fast_call->aux + 1;
        f->opline = op;
        executor_globals.exception = fast_call->obj;
        fast_call->obj = nullptr;
        return dispatch_exception(f, static_cast<uint32_t>(op - opcodes), static_cast<int>(op->op2));
    }
};

// The finally block is left for good: what waited for its end is dropped.
void discard_waiting(Frame* f, vval* fast_call) {
    release_return_value(f, fast_call);
    if (vorn_object* waiting = std::exchange(fast_call->obj, nullptr)) vorn_release(&waiting->gc);
}

struct DiscardException {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        discard_waiting(f, f->slot(op->op1));
        return resume_after(f);
    }
};

// The finally blocks around an instruction that are not around the place to go on.
void abandon_finally_blocks(Frame* f, uint32_t op_num, uint32_t goes_on) {
    const vorn_op_array& code = f->func->op_array;
    for (int i = code.try_catch_count; i-- > 0;) {
        const vorn_try_catch_element& region = code.try_catch[i];
        auto inside = [&](uint32_t at) { return region.finally_op <= at && at < region.finally_end; };
        if (inside(op_num) && !inside(goes_on)) discard_waiting(f, fast_call_variable(f, region));
    }
}

} // namespace

Next vm_throw_before(Frame* f, Next op) {
    const vorn_op_array& code = f->func->op_array;
    auto op_num = static_cast<uint32_t>(op - code.opcodes);
    vm_rethrow(f);
    if (f->call) release_calls_up_to(f, op - 1);
    release_operands_of_unstarted(f, op_num);
    if (op->opcode == VORN_FAST_RET) break_off_finally(f, f->slot(op->op1)); // it stands just behind its block
    // The live ranges of these count on what the instruction stores before it can fail.
    if (op->opcode == VORN_BEGIN_SILENCE) result(f, op)->set_long(0);
    if (op->opcode == VORN_ROPE_INIT || op->opcode == VORN_ROPE_ADD) {
        auto parts = reinterpret_cast<vorn_string**>(result(f, op));
        parts[op->opcode == VORN_ROPE_ADD ? op->extended_value : 0] = vorn_empty_string;
    }
    return dispatch_exception(f, op_num, innermost_region(code, op_num));
}

extern "C" void vorn_cleanup_unfinished_execution(vorn_execute_data* frame, uint32_t op_num, uint32_t catch_op_num) {
    release_pending_calls(frame, op_num);
    release_live_ranges(frame, op_num, catch_op_num);
    abandon_finally_blocks(frame, op_num, catch_op_num);
}

void vm_list_waiting(Frame* f, Frame* call, uint32_t op_num, void (*add)(void*, const vval*), void* to) {
    const vorn_op_array& code = f->func->op_array;
    auto add_object = [=](vorn_object* object) {
        vval cell;
        cell.set_object(object);
        add(to, &cell);
    };
    for (const vorn_op* op = code.opcodes + op_num; call; call = call->call) {
        uint32_t sent = count_sent(call, op);
        for (uint32_t i = 1; i <= sent; ++i) add(to, call->arg(i));
        if (call->has(FRAME_RELEASE_THIS)) add_object(call->This.obj);
        // The result of `new` holds the object, too. With a destructor it must not count as garbage, as that would run.
        if (call->has(FRAME_CONSTRUCTOR) && !call->This.obj->ce->destructor) add_object(call->This.obj);
        if (call->func->has(VORN_FN_CLOSURE)) add_object(closure_of(call->func));
    }
    for (const vorn_try_catch_element& region : std::span(code.try_catch, code.try_catch_count)) {
        if (op_num < region.finally_op || op_num >= region.finally_end) continue;
        const vval* fast_call = fast_call_variable(f, region);
        if (fast_call->obj) add_object(fast_call->obj);
        if (fast_call->aux == VORN_INVALID_INDEX) continue;
        const vorn_op& caller = code.opcodes[fast_call->aux];
        if (caller.op2_type & OPERAND_TMPVAR) add(to, f->slot(caller.op2));
    }
}

const vm_entry vm_unwind[] = {
    instruction<VORN_HANDLE_EXCEPTION, HandleException>(),
    instruction<VORN_CATCH, Catch>(),
    instruction<VORN_THROW, Throw>(),
    instruction<VORN_FAST_CALL, FastCall>(),
    instruction<VORN_FAST_RET, FastRet>(),
    instruction<VORN_DISCARD_EXCEPTION, DiscardException>(),
    {},
};
