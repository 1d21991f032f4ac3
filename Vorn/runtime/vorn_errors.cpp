/*
 * Takes errors to whoever should hear of them and unwinds the engine after fatal ones. vorn_error
 * and vorn_error_noreturn go through report, which finds the location, informs the probe and then
 * picks the script's handler or the host's vorn_error_cb. The throwing functions format a message
 * and raise an exception, or fall back to vorn_error where an exception isn't wanted or possible.
 * _vorn_bailout resets the executor and compiler state and jumps to the innermost
 * vorn_run_guarded, found through executor_globals.bailout.
 */
#include "Vorn/base/vorn_errors.h"

#include <cstdlib>

#include "Vorn/base/vorn_alloc.h"
#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_operators.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_gc.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_holds.h"
#include "vorn.h"
#include "vorn_probes.h"
#include "vorn_signal.h"

namespace {

// Levels that report keeps from the script's handler even if its mask includes them.
constexpr int host_only_levels = E_ERROR | E_PARSE | E_CORE | E_COMPILE_ERROR | E_COMPILE_WARNING;

// Reports what is pending before a fatal error ends the request, as nobody would hear of it otherwise.
void flush_exception() {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && (!frame->func || !frame->func->is_user_code())) frame = frame->prev_execute_data;
    // While an exception is pending, the frame may point at the handling instruction instead of
    // the one that was interrupted. The real one is noted here and put back at the end, so that
    // the fatal error, located afterwards, refers to it.
    const vorn_op* interrupted = frame && frame->opline->opcode == VORN_HANDLE_EXCEPTION
                                     ? executor_globals.instruction_before_exception
                                     : nullptr;
    vorn_exception_error(executor_globals.exception, E_WARNING);
    executor_globals.exception = nullptr;
    if (interrupted) frame->opline = interrupted;
}

vorn_location locate(int level) {
    constexpr vorn_location unknown{"Unknown", 0};
    if (!(level & E_ALL & ~E_CORE)) return unknown;
    vorn_location here = vorn_current_location();
    return *here.file == '[' ? unknown : here; // a placeholder such as "[no active file]"
}

// What the compiler must not show to script code that runs in the middle of a compile.
struct compile_pause {
    // If false, begin() saved nothing: the other fields are unset and end() must not use them.
    bool compiling;
    vorn_class_entry* active_class;
    vorn_stack loops;
    vorn_stack delayed;

    static void put_aside(vorn_stack* stack, vorn_stack* saved) {
        *saved = *stack;
        // Only a stack with entries is replaced by a new one. An empty one has nothing to hide and
        // stays in use.
        if (!vorn_stack_is_empty(saved)) vorn_stack_init(stack, saved->size);
    }
    static void put_back(vorn_stack* stack, const vorn_stack* saved) {
        // Has to be the same test as in put_aside: just the stacks replaced there have a temporary
        // successor to destroy before the saved one returns.
        if (vorn_stack_is_empty(saved)) return;
        vorn_stack_destroy(stack);
        *stack = *saved;
    }

    void begin() {
        compiling = vorn_is_compiling();
        if (!compiling) return;
        active_class = std::exchange(compiler_globals.active_class_entry, nullptr);
        put_aside(&compiler_globals.loop_var_stack, &loops);
        put_aside(&compiler_globals.delayed_oplines_stack, &delayed);
        // With this off, vorn_throw_error can throw inside the handler instead of raising E_ERROR.
        compiler_globals.in_compilation = false;
    }
    void end() {
        if (!compiling) return;
        compiler_globals.active_class_entry = active_class;
        put_back(&compiler_globals.loop_var_stack, &loops);
        put_back(&compiler_globals.delayed_oplines_stack, &delayed);
        compiler_globals.in_compilation = true;
    }
};

void call_host(int level, vorn_location where, const char* format, va_list arguments) {
    va_list copy;
    // Formatting uses up a va_list, and call_script_handler may already have formatted the same
    // arguments or need them again, so each use works on its own copy.
    va_copy(copy, arguments);
    vorn_error_cb(level, where.file, where.line, format, copy);
    va_end(copy);
}

// Calls the handler with level, message, file, line and the variables of the running code. State
// that belongs to the interrupted work is set aside first and restored in reverse order
// afterwards.
void call_script_handler(int level, vorn_location where, const char* format, va_list arguments) {
    vval params[5];
    va_list copy;
    va_copy(copy, arguments);
    params[0].set_long(level);
    params[1].set_string(vorn_vstrpprintf(0, format, copy));
    va_end(copy);
    params[2].set_new_string(vorn_string_init(std::string_view(where.file)));
    params[3].set_long(where.line);
    vorn_array* variables = vorn_rebuild_symbol_table();
    // The handler gets a copy of the array, so adding or removing entries doesn't change the table
    // of the interrupted code.
    if (variables) params[4].set_new_array(vorn_array_dup(variables));
    else params[4].set_null();

    // Errors inside the handler go to the host.
    vval handler = executor_globals.user_error_handler;
    // An undefined slot is what makes report choose the host. `handler` holds the reference in the
    // meantime.
    executor_globals.user_error_handler.set_undef();
    compile_pause pause;
    pause.begin();
    vorn_class_entry* scope = std::exchange(executor_globals.forced_scope, nullptr);

    vval answer;
    answer.set_undef();
    ++vorn_interruptions;
    int called = _call_user_function_ex(nullptr, &handler, &answer, 5, params, true);
    --vorn_interruptions;
    if (called == SUCCESS) {
        // Only a result of exactly false asks for the host's report as well; null or no return
        // value counts as handled.
        if (answer.is_false()) call_host(level, where, format, arguments);
        vval_release(&answer);
    } else if (!executor_globals.exception) {
        call_host(level, where, format, arguments);
    }

    executor_globals.forced_scope = scope;
    pause.end();
    for (vval& param : params) vval_release(&param);
    // A slot that is still undefined gets its old handler back. If the handler installed a new
    // one, that one stays and the reference to the old one is given up.
    if (executor_globals.user_error_handler.is_undef()) executor_globals.user_error_handler = handler;
    else vval_release(&handler); // it installed another one
}

void report(int level, const char* format, va_list arguments) {
    // Has to come before locate, as it may move the frame back to the interrupted instruction.
    if (executor_globals.exception && (level & E_FATAL_ERRORS)) flush_exception();

    vorn_location where = locate(level);
    if (kiv_error_semaphore) {
        va_list copy;
        va_copy(copy, arguments);
        char* message;
        vorn_vspprintf(&message, 0, format, copy);
        va_end(copy);
        vorn_probe_error(message, where.file, where.line);
        _efree(message);
    }

    // The script's handler is used only if one is set, its mask covers the level, errors aren't
    // currently turned into exceptions, and the level isn't reserved for the host.
    bool for_script = !executor_globals.user_error_handler.is_undef() &&
                      (executor_globals.user_error_handler_mask & level) &&
                      executor_globals.error_handling == EH_NORMAL && !(level & host_only_levels);
    (for_script ? call_script_handler : call_host)(level, where, format, arguments);

    if (level == E_PARSE) {
        const vorn_execute_data* frame = executor_globals.current_execute_data;
        // A parse error in eval'd code leaves the exit status alone; in any other source it makes
        // the status 255. An eval shows as a user frame stopped at the include instruction with
        // INCLUDE_EVAL.
        bool in_eval = frame && frame->func && frame->func->is_user_code() &&
                       frame->opline->opcode == VORN_INCLUDE_OR_EVAL && frame->opline->extended_value == INCLUDE_EVAL;
        if (!in_eval) executor_globals.exit_status = 255;
    }
}

// Throws the message, or raises it as a warning.
void throw_or_warn(bool throw_exception, vorn_class_entry* exception_class, const char* format, va_list arguments) {
    char* message;
    vorn_vspprintf(&message, 0, format, arguments);
    if (throw_exception) vorn_throw_exception(exception_class, message, 0);
    else vorn_error(E_WARNING, "%s", message);
    _efree(message);
}

} // namespace

vorn_location vorn_current_location() {
    // The compiler's position comes first, because compiling can happen in the middle of
    // execution: an error in an included file belongs to that file, not to the line with the
    // include.
    if (vorn_is_compiling() && vorn_get_compiled_filename())
        return {vorn_get_compiled_filename()->bytes, vorn_get_compiled_lineno()};
    if (vorn_is_executing()) return {vorn_get_executed_filename(), vorn_get_executed_lineno()};
    return {"Unknown", 0};
}

void vorn_error(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    report(level, format, arguments);
    va_end(arguments);
}

void vorn_error_noreturn(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    report(level, format, arguments);
    va_end(arguments);
    vorn_bailout(); // the host went on, as it does before the modules have started
}

// Runs body and returns true if it finished, false if a bailout cut it short. Calls can be nested:
// each puts its own jump buffer in place and restores the outer one on both paths, because `here`
// dies with this frame.
bool vorn_run_guarded(void (*body)(void* data), void* data) {
    jmp_buf here;
    jmp_buf* const outer = executor_globals.bailout;
    executor_globals.bailout = &here;
    // setjmp gives 0 on the direct call and -1 when _vorn_bailout jumps back, which leads past
    // this block.
    if (setjmp(here) == 0) {
        body(data);
        executor_globals.bailout = outer;
        return true;
    }
    executor_globals.bailout = outer;
    return false;
}

void _vorn_bailout(const char* file, uint32_t line) {
    // With no guard there is nowhere to jump, so the process ends.
    if (!executor_globals.bailout) {
        vorn_output_debug_string(true, "%s(%u) : Bailed out without a bailout address!", file, line);
        std::exit(-1);
    }
    // The jump skips the rest of every call in between, including code that would have restored
    // global state. That state is therefore reset here, before the jump; the frames are abandoned,
    // so there is no current one either.
    vorn_signal_handler_left();
    vorn_destruction_reset();
    vorn_forget_holds();
    vorn_clear_marks();
    vorn_clear_property_guards();
    vorn_reset_error_reporting();
    gc_protect(true);
    executor_globals.current_execute_data = nullptr;
    executor_globals.error_handling = EH_NORMAL; // the call that wanted exceptions is over
    executor_globals.forced_scope = nullptr;     // and so is the property access
    compiler_globals.unclean_shutdown = true;
    compiler_globals.active_class_entry = nullptr;
    compiler_globals.in_compilation = false;
    longjmp(*executor_globals.bailout, -1);
}

void vorn_output_debug_string(bool, const char*, ...) {} // there is no debugger's console here

void vorn_throw_error(vorn_class_entry* exception_class, const char* format, ...) {
    // A null class means Error. A class outside the Error hierarchy gives a notice and is replaced
    // by Error too.
    if (exception_class && !instanceof_function(exception_class, vorn_ce_error)) {
        vorn_error(E_NOTICE, "Error exceptions must be derived from Error");
        exception_class = nullptr;
    }
    char* message;
    va_list arguments;
    va_start(arguments, format);
    vorn_vspprintf(&message, 0, format, arguments);
    va_end(arguments);
    // An exception needs a running frame to receive it. With none, or during a compile, the
    // message becomes an E_ERROR.
    if (executor_globals.current_execute_data && !compiler_globals.in_compilation)
        vorn_throw_exception(exception_class ? exception_class : vorn_ce_error, message, 0);
    else vorn_error(E_ERROR, "%s", message);
    _efree(message);
}

void vorn_type_error(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    throw_or_warn(true, vorn_ce_type_error, format, arguments);
    va_end(arguments);
}

// With throw_exception false the caller gets an E_WARNING and execution goes on.
void vorn_internal_type_error(bool throw_exception, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    throw_or_warn(throw_exception, vorn_ce_type_error, format, arguments);
    va_end(arguments);
}

void vorn_internal_argument_count_error(bool throw_exception, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    throw_or_warn(throw_exception, vorn_ce_argument_count_error, format, arguments);
    va_end(arguments);
}

void vorn_save_error_handling(vorn_error_handling* current) {
    current->mode = static_cast<int>(executor_globals.error_handling);
    current->exception_class = executor_globals.error_exception_class;
    current->handler.set_undef();
}

// Switches the mode for a stretch of code, and report bypasses the script's handler unless the
// mode is EH_NORMAL. Pass `current` to keep the old settings for vorn_restore_error_handling; with
// null they are overwritten unsaved. They are saved before the change, or the new ones would be
// stored. If a bailout skips the restore, _vorn_bailout returns the mode to EH_NORMAL.
void vorn_replace_error_handling(int mode, vorn_class_entry* exception_class, vorn_error_handling* current) {
    if (current) vorn_save_error_handling(current);
    executor_globals.error_handling = static_cast<uint32_t>(mode);
    executor_globals.error_exception_class = exception_class;
}

void vorn_restore_error_handling(const vorn_error_handling* saved) {
    executor_globals.error_handling = static_cast<uint32_t>(saved->mode);
    executor_globals.error_exception_class = saved->exception_class;
}
