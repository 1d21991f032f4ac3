// What a script can ask about its constants, its values and its owner.

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// The name is resolved in the scope of the running code, with a silent class fetch, so that the
// warning below is the function's own.
void fn_constant(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    vorn_class_entry* scope = vorn_get_executed_scope();
    if (const vval* constant = vorn_get_constant_ex(name, scope, CLASS_FETCH_SILENT)) {
        vval_copy_to_request(return_value, constant);
        // A constant may still be an unevaluated expression. Only the copy in return_value is
        // evaluated, in the scope used for the lookup.
        if (return_value->tag == VVAL_CONSTANT_AST) vval_update_constant_ex(return_value, scope);
    } else if (!executor_globals.exception) {
        // Skipped when the lookup has already thrown, so that one failure isn't reported twice.
        kiv_warn("Couldn't find constant %s", name->bytes);
    }
}

// With wants_text the printed form becomes the result and nothing is output. Otherwise it is
// printed and the result is true.
void fn_print_r(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    bool wants_text = false;
    if (!read_args(frame, as_passed(value), OPTIONAL, wants_text)) return return_value->set_false();
    if (wants_text) return return_value->set_string(vorn_print_vval_r_to_str(value, 0));
    vorn_print_vval_r(value, 0);
    return_value->set_true();
}

void fn_get_current_user(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) set_text_or_false(return_value, kiv_get_current_user());
}

// Shared by both get_magic_quotes entries in the table below.
void fn_false(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_false();
}

} // namespace

extern const vorn_function_entry kiv_functions_inspection[] = {
    function<"constant($const_name)">(fn_constant),      function<"print_r($var, $return=)">(fn_print_r),
    function<"get_current_user()">(fn_get_current_user), function<"get_magic_quotes_gpc()">(fn_false),
    function<"get_magic_quotes_runtime()">(fn_false),    function_table_end,
};
