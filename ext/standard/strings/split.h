// Texts to lists and back.
#pragma once

#include "Vorn/base/vorn_types.h"

extern "C" {

// These append the pieces to the array; the delimiter isn't empty. At most limit pieces (above 1), the last with all
// the rest; or, for a limit below 0, all but that many at the end.
void kiv_explode(const vorn_string* delimiter, vorn_string* text, vval* array, int64_t limit);
void kiv_explode_negative_limit(const vorn_string* delimiter, vorn_string* text, vval* array, int64_t limit);

// Joins the elements of the array into a string in the result, which is the caller's. Converting them may run script
// code.
void kiv_implode(const vorn_string* glue, vval* pieces, vval* result);
}
