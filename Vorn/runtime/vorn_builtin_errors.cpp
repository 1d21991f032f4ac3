// Script functions about errors and what handles them.
#include <cstdlib>

#include "Vorn/vm/vorn_globals.h"
#include "core.h"
#include "vorn_api.h"
#include "vorn_ini.h"

// The result is the level until now.
void fn_error_reporting(vorn_execute_data* frame, vval* return_value) {
    vval* level = nullptr;
    if (!read_args(frame, OPTIONAL, level)) return;
    return_value->set_long(executor_globals.error_reporting);
    if (!level) return;
    vorn_string* text = vval_get_string(level);
    if (vorn_alter_ini_entry_ex(vorn_known(VORN_STR_ERROR_REPORTING), text, INI_USER, VORN_INI_STAGE_RUNTIME, true) ==
        SUCCESS)
        executor_globals.error_reporting =
            static_cast<int32_t>(level->is_long() ? level->num : std::strtol(text->bytes, nullptr, 10));
    vorn_string_release(text);
}

void fn_trigger_error(vorn_execute_data* frame, vval* return_value) {
    vorn_string* message;
    int64_t type = E_USER_NOTICE;
    if (!read_args(frame, message, OPTIONAL, type)) return;
    switch (type) {
    case E_USER_ERROR:
    case E_USER_WARNING:
    case E_USER_NOTICE:
    case E_USER_DEPRECATED: vorn_error(static_cast<int>(type), "%s", message->bytes); return return_value->set_true();
    default: vorn_error(E_WARNING, "Invalid error type specified"); return return_value->set_false();
    }
}

// Handlers: the current one, and those that it replaced.

namespace {

// The handler in the argument may take the place; null stands for none.
bool is_handler(vval* callable) {
    vorn_string* name = nullptr;
    bool fits = callable->is_null() || vorn_is_callable(callable, 0, &name);
    if (!fits)
        vorn_error(E_WARNING, "%s() expects the argument (%s) to be a valid callback", get_active_function_name(),
                   name ? name->bytes : "unknown");
    vorn_string_release_maybe(name);
    return fits && !executor_globals.exception;
}

void install(vval* current, vorn_stack* saved, vval* handler, vval* previous) {
    if (!current->is_undef()) vval_copy(previous, current);
    vorn_stack_push(saved, current);
    if (handler->is_null()) current->set_undef();
    else vval_copy(current, handler);
}

void restore(vval* current, vorn_stack* saved) {
    vval old = *current;
    current->set_undef();
    if (!vorn_stack_is_empty(saved)) {
        vval_move(current, static_cast<vval*>(vorn_stack_top(saved)));
        vorn_stack_del_top(saved);
    }
    vval_release(&old);
}

} // namespace

void fn_set_error_handler(vorn_execute_data* frame, vval* return_value) {
    vorn_executor_globals& eg = executor_globals;
    vval* handler;
    int64_t types = E_ALL;
    if (!read_args(frame, handler, OPTIONAL, types) || !is_handler(handler)) return;
    vorn_stack_push(&eg.saved_error_handler_masks, &eg.user_error_handler_mask);
    install(&eg.user_error_handler, &eg.saved_error_handlers, handler, return_value);
    if (!handler->is_null()) eg.user_error_handler_mask = static_cast<int32_t>(types);
}

void fn_restore_error_handler(vorn_execute_data* frame, vval* return_value) {
    vorn_executor_globals& eg = executor_globals;
    if (!read_args(frame)) return;
    if (!vorn_stack_is_empty(&eg.saved_error_handler_masks)) {
        eg.user_error_handler_mask = vorn_stack_int_top(&eg.saved_error_handler_masks);
        vorn_stack_del_top(&eg.saved_error_handler_masks);
    }
    restore(&eg.user_error_handler, &eg.saved_error_handlers);
    return_value->set_true();
}

void fn_set_exception_handler(vorn_execute_data* frame, vval* return_value) {
    vval* handler;
    if (!read_args(frame, handler) || !is_handler(handler)) return;
    install(&executor_globals.user_exception_handler, &executor_globals.saved_exception_handlers, handler,
            return_value);
}

void fn_restore_exception_handler(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    restore(&executor_globals.user_exception_handler, &executor_globals.saved_exception_handlers);
    return_value->set_true();
}
