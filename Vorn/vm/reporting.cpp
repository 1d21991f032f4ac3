// What a script reports: the silence operator, and the switch that skips assertions.
#include "dispatch.h"

#include "Vorn/runtime/vorn_ini.h"

namespace {

// The level comes back at the request's end at the latest, as after ini_set.
void remember_error_reporting() {
    vorn_executor_globals& eg = executor_globals;
    vorn_string* name = vorn_known(VORN_STR_ERROR_REPORTING);
    if (!eg.error_reporting_ini_entry) {
        eg.error_reporting_ini_entry = vorn_hash_find_ptr<vorn_ini_entry>(eg.ini_directives, name);
        if (!eg.error_reporting_ini_entry) return;
    }
    vorn_ini_entry* entry = eg.error_reporting_ini_entry;
    if (entry->modified) return;
    if (!eg.modified_ini_directives) eg.modified_ini_directives = vorn_new_array();
    if (!vorn_hash_add_ptr(eg.modified_ini_directives, name, entry)) return;
    entry->orig_value = entry->value;
    entry->orig_modifiable = entry->modifiable;
    entry->modified = 1;
}

struct BeginSilence {
    static Next run(Frame* f, Next op) {
        result(f, op)->set_long(executor_globals.error_reporting);
        if (executor_globals.error_reporting) {
            f->opline = op;
            remember_error_reporting();
            executor_globals.error_reporting = 0;
        }
        return op + 1;
    }
};
struct EndSilence {
    static Next run(Frame* f, Next op) {
        int64_t saved = f->slot(op->op1)->num;
        if (!executor_globals.error_reporting && saved) executor_globals.error_reporting = static_cast<int32_t>(saved);
        return op + 1;
    }
};

struct AssertCheck {
    static Next run(Frame* f, Next op) {
        if (executor_globals.assertions > 0) return op + 1;
        if (result_used(op)) result(f, op)->set_true();
        return jump(f, op, op->op2);
    }
};

} // namespace

const vm_entry vm_reporting[] = {
    instruction<VORN_BEGIN_SILENCE, BeginSilence>(),
    instruction<VORN_END_SILENCE, EndSilence>(),
    instruction<VORN_ASSERT_CHECK, AssertCheck>(),
    {},
};
