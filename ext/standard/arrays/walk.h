// Looking at arrays without changing what they hold: counting, the internal pointer, extremes, walks and searches.
#pragma once

#include "Vorn/base/vorn_types.h"

// Returns the list's first element whose value equals the wanted one, or null. Where a list for them is given, it gets
// the keys of all such elements instead. Comparing may run script code, so the caller must hold the list.
const vorn_hash_bucket* kiv_find_value(const vorn_array* list, vval* wanted, bool strict, vorn_array* keys = nullptr);

extern "C" {
// Counts the elements, and those of the arrays among them. An array that is met inside itself gives a warning and adds
// nothing.
int64_t kiv_count_recursive(vorn_array* array);
}
