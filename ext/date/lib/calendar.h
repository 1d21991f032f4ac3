#pragma once

// Arithmetic that the sources of the date library share.

#include "datelib.h"

constexpr int64_t floor_div(int64_t a, int64_t b) { return a / b - (a % b < 0); }
constexpr int64_t floor_mod(int64_t a, int64_t b) { return a % b + (a % b < 0 ? b : 0); }

// Amounts come from users: what leaves the 64-bit range stays at its end.
constexpr int64_t add_capped(int64_t a, int64_t b) {
    int64_t sum = 0;
    if (__builtin_add_overflow(a, b, &sum)) return b < 0 ? INT64_MIN : INT64_MAX;
    return sum;
}
constexpr int64_t mul_capped(int64_t a, int64_t b) {
    int64_t product = 0;
    if (__builtin_mul_overflow(a, b, &product)) return (a < 0) == (b < 0) ? INT64_MAX : INT64_MIN;
    return product;
}

// ASCII only: zone names and date words don't change with the locale.
constexpr unsigned char datelib_lower(char c) {
    unsigned char byte = static_cast<unsigned char>(c);
    return byte >= 'A' && byte <= 'Z' ? byte | 0x20 : byte;
}

// Cut towards zero, capped; 0 for what is no number.
int64_t datelib_to_int64(double value);

// Turns `day` days counted from the first of a month into a date.
void datelib_shift_date(int64_t* year, int64_t* month, int64_t* day);

// Like datelib_time_set_abbr, with the text as it is.
void datelib_replace_abbr(datelib_time* time, const char* abbr);
