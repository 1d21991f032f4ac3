// What runs when a request ends, and with its ticks.
#pragma once

#include "Vorn/base/vorn_types.h"
#include "main/kiv_from_above.h"

// A callable and its arguments; the cells are request memory.
struct kiv_shutdown_function_entry {
    vval* arguments; // the first is the callable
    int32_t count;
};

extern "C" {
// Modules' own. The table takes the arguments over.
bool register_user_shutdown_function(const char* name, size_t length, const kiv_shutdown_function_entry* entry);
bool remove_user_shutdown_function(const char* name, size_t length);
bool append_user_shutdown_function(const kiv_shutdown_function_entry* entry);
}
