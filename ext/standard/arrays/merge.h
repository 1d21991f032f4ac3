// Combining arrays. The destination changes in place: nobody else may hold it.
#pragma once

#include "Vorn/base/vorn_types.h"

extern "C" {

// Elements with integer keys are appended, string keys replace. Gives 1.
int kiv_array_merge(vorn_array* destination, vorn_array* source);

// The same, but values of equal string keys are joined in an array, arrays element by element. 0, after a warning, when
// the destination leads back into itself; what was merged by then stays.
int kiv_array_merge_recursive(vorn_array* destination, vorn_array* source);

// Every key replaces, and arrays are replaced element by element. 0, after a warning, when one leads back into itself.
int kiv_array_replace_recursive(vorn_array* destination, vorn_array* source);
}
