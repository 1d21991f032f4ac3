/*
 * Answers a script's questions about a generator that has not ended: the line and file where it
 * stands, its function and object, its trace, and the generator that runs on its behalf. The
 * constructor stores the generator as the held object of the reflection record, and the getters
 * fetch it from there. The generator may end between two calls, so they test its execute_data each
 * time before they read the frame. Taking a trace relinks frames for a moment and puts the links
 * back before it returns.
 */
#include "generators.h"

#include "Vorn/objects/vorn_generators.h"
#include "Vorn/runtime/vorn_builtin_functions.h"
#include "Vorn/vm/call.h"
#include "functions.h"

namespace {

bool check_unfinished(const vorn_generator* generator) {
    if (generator->execute_data) return true;
    throw_reflection("Cannot fetch information from a terminated Generator");
    return false;
}

// Null with an exception pending when there is no generator that could go on.
vorn_generator* this_generator(vorn_execute_data* frame) {
    reflection_record* self = this_reflection(frame);
    if (!self) return nullptr;
    // The cast relies on the object being the first member of vorn_generator, since held() gives
    // back the vorn_object pointer that the constructor stored.
    auto* generator = reinterpret_cast<vorn_generator*>(self->held());
    return check_unfinished(generator) ? generator : nullptr;
}

// The generator's frame, for the methods without parameters. Null after a report.
vorn_execute_data* suspended_frame(vorn_execute_data* frame) {
    vorn_generator* generator = read_args(frame) ? this_generator(frame) : nullptr;
    return generator ? generator->execute_data : nullptr;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    vorn_object* generator;
    if (!read_args_or_throw(frame, of_class(generator, vorn_ce_generator))) return;
    if (!reinterpret_cast<vorn_generator*>(generator)->execute_data)
        return throw_reflection("Cannot create ReflectionGenerator based on a terminated Generator");
    record_of(frame)->become({.scope = vorn_ce_generator, .target_kind = REFLECTED_GENERATOR}, generator);
}

void fn_get_executing_line(vorn_execute_data* frame, vval* return_value) {
    if (vorn_execute_data* suspended = suspended_frame(frame)) return_value->set_long(suspended->opline->lineno);
}

void fn_get_executing_file(vorn_execute_data* frame, vval* return_value) {
    if (vorn_execute_data* suspended = suspended_frame(frame))
        return_value->set_string(vorn_string_copy(suspended->func->op_array.filename));
}

void fn_get_trace(vorn_execute_data* frame, vval* return_value) {
    int64_t options = DEBUG_BACKTRACE_PROVIDE_OBJECT;
    if (!read_args(frame, OPTIONAL, options)) return;
    vorn_generator* generator = this_generator(frame);
    if (!generator) return;
    // Catching up with a delegate that has ended can run script code, and end this generator as well.
    vorn_generator* running = vorn_generator_current(generator);
    // A pending exception is looked for first, so that no second one is thrown on top of it. Both
    // generators are checked because the frames of both are dereferenced below.
    if (executor_globals.exception || !check_unfinished(generator) || !check_unfinished(running)) return;

    // The chain of frames is cut above the reflected generator while the trace is taken.
    vorn_execute_data *innermost = running->execute_data, *placeholder = &generator->execute_fake;
    // This is read before the exchange below: when running is the generator itself, innermost is
    // this same frame, and a later read would give null.
    vorn_execute_data* own_caller = generator->execute_data->prev_execute_data;
    vorn_execute_data* caller =
        std::exchange(innermost->prev_execute_data, running == generator ? nullptr : placeholder);
    vorn_execute_data* placeholder_caller = std::exchange(placeholder->prev_execute_data, nullptr);
    uint8_t flags = std::exchange(running->flags, running->flags | GEN_RUNNING); // the placeholder ends in front of it
    // The trace starts from the current frame, so the innermost generator frame stands in for this
    // method's own frame during the call.
    executor_globals.current_execute_data = innermost;
    vorn_fetch_debug_backtrace(return_value, 0, static_cast<int>(options), 0);
    executor_globals.current_execute_data = frame;
    running->flags = flags;
    placeholder->prev_execute_data = placeholder_caller;
    // Without a delegate, this line and the next write the same pointer to the same field. With
    // one, they restore two different frames.
    generator->execute_data->prev_execute_data = own_caller;
    innermost->prev_execute_data = caller;
}

void fn_get_function(vorn_execute_data* frame, vval* return_value) {
    vorn_execute_data* suspended = suspended_frame(frame);
    if (!suspended) return;
    vorn_function* function = suspended->func;
    // The closure flag is tested before the scope, because a closure that also has a scope would
    // otherwise be reflected as a method.
    if (function->has(VORN_FN_CLOSURE)) make_reflection_function(function, closure_of(function), return_value);
    else if (function->common.scope) make_reflection_method(function->common.scope, function, nullptr, return_value);
    else make_reflection_function(function, nullptr, return_value);
}

void fn_get_this(vorn_execute_data* frame, vval* return_value) {
    vorn_execute_data* suspended = suspended_frame(frame);
    if (!suspended || !suspended->this_object()) return;
    return_value->set_object(suspended->this_object()); // the frame's own cell has flags in its tag
    vval_hold(return_value);
}

void fn_get_executing_generator(vorn_execute_data* frame, vval* return_value) {
    vorn_generator* generator = read_args(frame) ? this_generator(frame) : nullptr;
    if (!generator) return;
    // Without a delegate this is the reflected generator itself. The result is another reference
    // to an existing object, so it is counted by vval_hold.
    return_value->set_object(&vorn_generator_current(generator)->std);
    vval_hold(return_value);
}

} // namespace

constexpr vorn_function_entry reflection_generator_methods[] = {
    function<"__construct($generator)">(fn_construct),
    function<"getExecutingLine()">(fn_get_executing_line),
    function<"getExecutingFile()">(fn_get_executing_file),
    function<"getTrace($options=)">(fn_get_trace),
    function<"getFunction()">(fn_get_function),
    function<"getThis()">(fn_get_this),
    function<"getExecutingGenerator()">(fn_get_executing_generator),
    function_table_end,
};
