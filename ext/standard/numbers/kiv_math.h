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

double kiv_get_nan();
double kiv_get_inf();

double _kiv_math_round(double value, int places, int mode);

// Digits that the base doesn't have are skipped. These two take a string value, else they give 0 and −1.
int64_t _kiv_math_basetolong(vval* value, int base);
int _kiv_math_basetovval(vval* value, int base, vval* result); // a float once the integers don't suffice
vorn_string* _kiv_math_longtobase(vval* value, int base);
vorn_string* _kiv_math_vvaltobase(vval* value, int base);

// Null separators are left out.
vorn_string* _kiv_math_number_format_ex(double value, int decimals, const char* point, size_t point_length,
                                        const char* separator, size_t separator_length);
vorn_string* _kiv_math_number_format(double value, int decimals, char point, char separator);
}
