#include "dl.h"

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_info.h"
#include "main/kiv_loader.h"

namespace {

void fn_dl(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    if (!read_args(frame, as_path(filename))) return;
    return_value->set_false();
    if (!core_globals.enable_dl) return kiv_warn("Dynamically loaded extensions aren't enabled");
    if (filename->len >= KIV_MAXPATHLEN)
        return kiv_warn("File name exceeds the maximum allowed length of %d characters", KIV_MAXPATHLEN);
    kiv_dl(filename->bytes, MODULE_TEMPORARY, return_value, 0);
}

} // namespace

extern "C" {

void kiv_dl(const char* filename, int type, vval* return_value, int start_now) {
    return_value->set_bool(kiv_load_extension(filename, type, start_now) == SUCCESS);
}

void kiv_dl_module_info() { kiv_info_print_table_row(2, "Dynamic Library Support", "enabled"); }

const vorn_function_entry kiv_dl_functions[] = {function<"dl($extension_filename)">(fn_dl), function_table_end};
}

extern const kiv_submodule kiv_submodule_dl = {.name = "dl", .info = [](vorn_module_entry*) { kiv_dl_module_info(); }};
