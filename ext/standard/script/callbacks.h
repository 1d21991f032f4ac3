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
// These let a module add a shutdown function, under a name or without one, and remove a named one. The table copies the
// entry and takes over its arguments. They return false when nothing was added or removed.
bool register_user_shutdown_function(const char* name, size_t length, const kiv_shutdown_function_entry* entry);
bool remove_user_shutdown_function(const char* name, size_t length);
bool append_user_shutdown_function(const kiv_shutdown_function_entry* entry);
}
