// Parts of a path, by its text alone.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {
// The last component, without the suffix if it ends in it (null: none). Always a new string.
vorn_string* kiv_basename(const char* path, size_t length, const char* suffix, size_t suffix_length);
size_t kiv_dirname(char* path, size_t length); // cuts the buffer to the directory's part; gives the new length
}
