#pragma once

#include "Vorn/vm/vorn_execute.h"

// Formats what a call was given: the text at that argument (counted from 0), then the values, or one array of them.
// The string is the caller's. It is null after a warning, or when making a text of a value threw.
extern "C" vorn_string* kiv_printf_format(vorn_execute_data* frame, bool values_in_array, uint32_t format_index);
