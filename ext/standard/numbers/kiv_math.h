// Rounding, number bases and grouped numbers, for other modules too.
#pragma once

#include "Vorn/base/vorn_types.h"

enum kiv_round_mode : int {
    KIV_ROUND_HALF_UP = 1, // away from zero; also what any other number means
    KIV_ROUND_HALF_DOWN = 2,
    KIV_ROUND_HALF_EVEN = 3,
    KIV_ROUND_HALF_ODD = 4,
};

extern "C" {

// These return the floats that scripts know as NAN and INF.
double kiv_get_nan();
double kiv_get_inf();

// Rounds as round() does, with a kiv_round_mode; places may be negative. What cannot be rounded comes back unchanged.
double _kiv_math_round(double value, int places, int mode);

// Digits that the base doesn't have are skipped. These two take a string value, else they give 0 and −1.
int64_t _kiv_math_basetolong(vval* value, int base);
int _kiv_math_basetovval(vval* value, int base, vval* result); // a float once the integers don't suffice

// These write an integer, the second also a float, in a base from 2 to 36. The string is the caller's. It is empty for
// any other value or base, and after a warning for an infinite float.
vorn_string* _kiv_math_longtobase(vval* value, int base);
vorn_string* _kiv_math_vvaltobase(vval* value, int base);

// These return the text of number_format(), which is the caller's. A point or separator that is null is left out.
vorn_string* _kiv_math_number_format_ex(double value, int decimals, const char* point, size_t point_length,
                                        const char* separator, size_t separator_length);
vorn_string* _kiv_math_number_format(double value, int decimals, char point, char separator);
}
