// The machine's load.
#include <cstdlib>

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"

namespace {

void fn_sys_getloadavg(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    double averages[3];
    if (getloadavg(averages, 3) != 3) return return_value->set_false();
    array_init(return_value);
    for (double average : averages) add_next_index_double(return_value, average);
}

} // namespace

extern const vorn_function_entry kiv_functions_load[] = {
    function<"sys_getloadavg()">(fn_sys_getloadavg),
    function_table_end,
};
