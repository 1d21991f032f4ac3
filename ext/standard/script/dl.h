// The script function dl().
#pragma once

#include "Vorn/runtime/vorn_modules.h"

extern "C" {

// Loads the module as kiv_load_extension does, and sets the return value to whether that worked.
void kiv_dl(const char* filename, int type, vval* return_value, int start_now);

// Prints the row of the information page that says whether modules can be loaded.
void kiv_dl_module_info();

extern const vorn_function_entry kiv_dl_functions[]; // dl() itself: for the command line only
}
