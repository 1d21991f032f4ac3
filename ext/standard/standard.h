// How the standard module is put together.
//
// A file of functions defines `extern const vorn_function_entry kiv_functions_NAME[]`, ended by function_table_end,
// and, if it has work at start or end, `extern const kiv_submodule kiv_submodule_NAME`. Each gets a line in
// contents.inc.
#pragma once

#include "Vorn/runtime/vorn_modules.h"

using kiv_module_hook = int (*)(int type, int module_number);

struct kiv_submodule {
    const char* name;
    kiv_module_hook startup; // any may be null
    kiv_module_hook shutdown;
    kiv_module_hook request_startup;
    kiv_module_hook request_shutdown;
    void (*info)(vorn_module_entry* module);
    void (*after_request)(); // runs when no script code can follow, also after a request that failed to start
};

// Sets the cell to a copy of the text, or to false if there is none.
inline void set_text_or_false(vval* to, const char* text) {
    if (text) to->set_string(vorn_string_init_fast(std::string_view(text)));
    else to->set_false();
}

extern "C" {
extern vorn_module_entry standard_module;
extern vorn_array kiv_standard_submodules; // names of those that started
}
