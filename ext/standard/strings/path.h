// Parts of a path, by its text alone.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {
// Returns the last component, without the suffix (null: none) if it ends in that. The string is new and the caller's.
vorn_string* kiv_basename(const char* path, size_t length, const char* suffix, size_t suffix_length);

// Cuts the path in place to its folder, and returns the new length.
size_t kiv_dirname(char* path, size_t length);
}
