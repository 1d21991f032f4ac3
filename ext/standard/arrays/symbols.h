// Variables from array elements, and arrays from variables.
#pragma once

#include "Vorn/base/vorn_types.h"

extern "C" {
// Puts a new string into the result, which is the caller's: the prefix, "_" if asked for, and the name. It always
// returns SUCCESS.
int kiv_prefix_varname(vval* result, vval* prefix, const char* name, size_t length, bool add_underscore);
}
