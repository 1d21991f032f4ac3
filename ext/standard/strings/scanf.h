// Reading values out of a text by a format: the engine of sscanf and fscanf.
#pragma once

#include "Vorn/base/vorn_types.h"

enum kiv_scan_result : int {
    SCAN_DONE = 0,
    SCAN_NO_INPUT = -1, // the text ended before the first value
    SCAN_BAD_FORMAT = -2,
    SCAN_NO_REFERENCE = -3,
};

extern "C" {

// The values go to the variables, by-reference cells from args[first] on, and their number is the result; without
// variables, the result is an array of them.
int kiv_sscanf_internal(const char* input, const char* format, int arg_count, vval* args, int first,
                        vval* return_value);

// How many values the format gives; SCAN_BAD_FORMAT after a warning.
int ValidateFormat(const char* format, int variable_count, int* total);
}
