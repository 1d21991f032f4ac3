// Looking at arrays without changing what they hold: counting, the internal pointer, extremes, walks and searches.
#pragma once

#include "vorn_types.h"

extern "C" {
int64_t kiv_count_recursive(vorn_array* array); // elements, and those of the arrays among them
}
