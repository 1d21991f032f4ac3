// Running frames: the executor's entry, interrupts, and the instructions that serve debuggers and ticks.
#include "call.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_extensions.h"

namespace {

#if VM_TAIL_CALLS
void halt(Frame*, Next) {}
#else
Next halt(Frame*, Next) { return nullptr; }
#endif

} // namespace

vorn_op vm_halt_op;

// What native code calls is nested on the machine's stack. Returns only to the script code that the report
// itself calls, an output handler for one, while there is room for that.
VORN_COLD void vm_nested_too_deep() {
    static bool reporting;
    if (reporting && vorn_stack_pointer() >= vorn_machine_stack.last) return;
    if (!reporting) {
        reporting = true;
        vorn_guard([] { vorn_error(E_ERROR, "Maximum nesting of calls through native functions reached"); });
        reporting = false;
    }
    vorn_bailout();
}

VORN_COLD Next vm_interrupt(Frame* f, Next op) {
    // No script code can be called while an exception looks for its catch block: the next poll will do.
    if (executor_globals.exception && !executor_globals.timed_out) return op;
    int rounds = 10; // what comes meanwhile has its turn at once, but a flood of signals leaves the script some time
    do {
        executor_globals.vm_interrupt = false;
        if (executor_globals.timed_out) vorn_timeout(0);
        if (!vorn_interrupt_function) break;
        vorn_interrupt_function(executor_globals.current_execute_data);
        if (executor_globals.exception) return vm_throw_before(f, op);
    } while (executor_globals.vm_interrupt && --rounds);
    return executor_globals.current_execute_data->opline;
}

VORN_COLD vval* report_undefined_variable(Frame* f, uint32_t offset) {
    if (!executor_globals.exception)
        vorn_error(E_NOTICE, "Undefined variable: %s", f->func->op_array.cv_names[vorn_cv_index(offset)]->bytes);
    return &executor_globals.null_value;
}

// What native code has set for its own work doesn't concern script code that runs in the middle of it: exceptions in
// the place of warnings, and the scope of a property access.
static VORN_NOINLINE void execute_within_native_work(Frame* frame) {
    vorn_error_handling before;
    vorn_replace_error_handling(EH_NORMAL, nullptr, &before);
    vorn_class_entry* scope = std::exchange(executor_globals.forced_scope, nullptr);
    execute_ex(frame);
    executor_globals.forced_scope = scope;
    vorn_restore_error_handling(&before);
}

// Script code that runs in the middle of a walk may begin another one over the same values.
static VORN_NOINLINE void execute_within_walk(Frame* frame) {
    size_t interrupted = vorn_interrupt_walk();
    execute_ex(frame);
    vorn_continue_walk(interrupted);
}

extern "C" {

void (*vorn_execute_ex)(vorn_execute_data* frame) = execute_ex;
void (*vorn_execute_internal)(vorn_execute_data* frame, vval* return_value);
void (*vorn_interrupt_function)(vorn_execute_data* frame);

void execute_ex(vorn_execute_data* frame) {
    if (!frame) { // engine start
        vm_halt_op = {};
        vm_halt_op.handler = reinterpret_cast<const void*>(halt);
        return;
    }
    if (VORN_UNLIKELY(vorn_stack_is_short())) vm_nested_too_deep();
    if (VORN_UNLIKELY(executor_globals.error_handling != EH_NORMAL || executor_globals.forced_scope))
        return execute_within_native_work(frame);
    if (VORN_UNLIKELY(vorn_marks.count != vorn_marks.interrupted)) return execute_within_walk(frame);
    Next op = poll(frame, frame->opline);
#if VM_TAIL_CALLS
    Handler(op->handler)(frame, op);
#else
    while ((op = Handler(op->handler)(frame, op))) frame = executor_globals.current_execute_data;
#endif
}

void execute_internal(vorn_execute_data* frame, vval* return_value) {
    frame->func->internal.handler(frame, return_value);
}

void vorn_execute(vorn_op_array* op_array, vval* return_value) {
    if (executor_globals.exception) return;
    Frame* current = executor_globals.current_execute_data;
    uint32_t info = FRAME_CODE | FRAME_TOP | FRAME_HAS_SYMBOL_TABLE;
    void* self = vorn_get_this_object(current);
    if (self) info |= FRAME_WITH_OBJECT;
    else self = vorn_get_called_scope(current);
    Frame* frame = vm_push_frame(info, reinterpret_cast<vorn_function*>(op_array), 0, self);
    vorn_array* variables = vorn_rebuild_symbol_table(); // null if only native functions run, as at shutdown
    frame->symbol_table = variables ? variables : &executor_globals.symbol_table;
    frame->prev_execute_data = current;
    vorn_init_code_execute_data(frame, op_array, return_value);
    vorn_execute_ex(frame);
    vm_pop_frame(frame);
}
}

struct Nop {
    static VORN_INLINE Next run(Frame*, Next op) { return op + 1; }
};

struct Ticks {
    static VORN_INLINE Next run(Frame* f, Next op) {
        if (static_cast<uint32_t>(++executor_globals.tick_count) < op->extended_value) return op + 1;
        return due(f, op);
    }
    static VORN_NOINLINE Next due(Frame* f, Next op) {
        executor_globals.tick_count = 0;
        f->opline = op;
        if (vorn_ticks_function) vorn_ticks_function(static_cast<int>(op->extended_value));
        return resume_after(f);
    }
};

// Tells every loaded extension that has the hook.
template <void (*vorn_extension::*Hook)(vorn_execute_data*)> struct ExtensionHook {
    static VORN_INLINE Next run(Frame* f, Next op) { return executor_globals.no_extensions ? op + 1 : call(f, op); }
    static VORN_NOINLINE Next call(Frame* f, Next op) {
        f->opline = op;
        vorn_llist_apply_with_argument(
            &vorn_extensions,
            [](void* extension, void* frame) {
                if (auto hook = static_cast<vorn_extension*>(extension)->*Hook) hook(static_cast<Frame*>(frame));
            },
            f);
        return resume_after(f);
    }
};

const vm_entry vm_extension[] = {
    instruction<VORN_NOP, Nop>(),
    instruction<VORN_EXT_NOP, Nop>(),
    instruction<VORN_OP_DATA, Nop>(),
    instruction<VORN_TICKS, Ticks>(),
    instruction<VORN_EXT_STMT, ExtensionHook<&vorn_extension::statement_handler>>(),
    instruction<VORN_EXT_FCALL_BEGIN, ExtensionHook<&vorn_extension::fcall_begin_handler>>(),
    instruction<VORN_EXT_FCALL_END, ExtensionHook<&vorn_extension::fcall_end_handler>>(),
    {},
};
