// How operands become numbers and strings: shared by conversion, comparison and the operators.
#pragma once

#include "vorn_operators.h"
#include "vorn_values.h"

extern "C" {

// To integer or double, in place; arrays and undefined values stay. With check_exception, an object stays when asking
// it for its number threw.
void convert_to_number_ex(vval* value, bool silent, bool check_exception);

// These return the value itself if it is a number or an array. Otherwise they put its number into `holder` and return
// that. The noisy form reports strings that are not numbers.
vval* vorn_get_number_noisy(vval* value, vval* holder);
vval* vorn_get_number_silent(vval* value, vval* holder);

// Converts like vval_get_long, but reports strings that are not numbers.
int64_t vval_get_long_noisy(vval* value);
}

// Object handlers are asked for these beside the plain tags: VVAL_BOOL, VVAL_NUMBER.
using vorn_convert_func = void (*)(vval*);

// What an object answers when asked for a value of another type, undefined when it refuses (which is reported). The
// caller owns it and tests its type.
vval vorn_ask_object(vval* object, vorn_tag type, vorn_convert_func convert);

// Eight bytes at once: 'A' to 'Z' gain bit 5, all others stay.
VORN_INLINE uint64_t vorn_lower8(uint64_t bytes) {
    constexpr uint64_t ones = 0x0101010101010101;
    uint64_t low = bytes & 0x7F * ones;
    uint64_t from_a = low + (0x80 - 'A') * ones, above_z = low + (0x7F - 'Z') * ones; // answers in bit 7
    return bytes | ((from_a & ~above_z & ~bytes & 0x80 * ones) >> 2);
}

// Gives body(op1, op2) copies of the operands, which outlast the script code that a notice or a conversion runs. An
// operand that is the result cell is the caller's own, and stays. References give way to their values.
template <class Body> VORN_INLINE auto vorn_holding(const vval* result, vval* op1, vval* op2, Body body) {
    vval first, second;
    bool same = vval_deref(op1) == vval_deref(op2);
    first.set_undef();
    second.set_undef();
    if (op1 != result) {
        vval_copy_deref(&first, op1);
        op1 = &first;
    }
    if (!same) vval_copy_deref(&second, op2);
    auto answer = body(op1, same ? op1 : &second);
    vval_release_nogc(&first);
    vval_release_nogc(&second);
    return answer;
}
