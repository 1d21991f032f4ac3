// The connection to the visitor.

#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/zovu.h"

namespace {

void fn_flush(vorn_execute_data* frame, vval*) {
    if (read_args(frame)) zovu_flush();
}

// The result is the masked bit itself, so a script gets 0 or the value of the flag, not a bool.
void fn_connection_aborted(vorn_execute_data*, vval* return_value) {
    return_value->set_long(core_globals.connection_status & KIV_CONNECTION_ABORTED);
}

void fn_connection_status(vorn_execute_data*, vval* return_value) {
    return_value->set_long(core_globals.connection_status);
}

void fn_ignore_user_abort(vorn_execute_data* frame, vval* return_value) {
    bool ignores;
    if (!read_args(frame, OPTIONAL, ignores)) return;
    // The old setting is stored as the result before the change below, so the caller can restore
    // it later.
    return_value->set_long(core_globals.ignore_user_abort);
    // Without an argument the call only asks, and "ignores" was never given a value to use.
    if (!frame->num_args()) return;
    vorn_ini_set("ignore_user_abort", ignores ? "1" : "0");
}

} // namespace

extern const vorn_function_entry kiv_functions_connection[] = {
    function<"flush()">(fn_flush),
    function<"connection_aborted()">(fn_connection_aborted),
    function<"connection_status()">(fn_connection_status),
    function<"ignore_user_abort($value=)">(fn_ignore_user_abort),
    function_table_end,
};
