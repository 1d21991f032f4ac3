// Arrays derived from the keys or values of one array.
#pragma once

#include "Vorn/base/vorn_types.h"

extern "C" {
// These return an array that is the caller's: a new one, or the given one with its count raised if that is the answer
// already.
vorn_array* kiv_array_keys(vorn_array* list);
vorn_array* kiv_array_values(vorn_array* list);
vorn_array* kiv_array_reverse(vorn_array* list, bool preserve_keys);
vorn_array* kiv_array_unique(vorn_array* list, int64_t sort_flags); // the first of each value stays, with its key
}
