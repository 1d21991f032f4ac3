// Looking at arrays without changing what they hold: counting, the internal pointer, extremes, walks and searches.
#pragma once

#include "Vorn/base/vorn_types.h"

// The first element from this slot on whose value equals, null if there is none. The list is held by whoever asks.
const vorn_hash_bucket* kiv_find_value(const vorn_array* list, vval* wanted, bool strict, uint32_t from = 0);

extern "C" {
int64_t kiv_count_recursive(vorn_array* array); // elements, and those of the arrays among them
}
