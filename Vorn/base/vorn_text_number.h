// The number that a text may be, for comparing it. Who compares a text with many others reads it once.
#pragma once

#include "vorn_operators.h"

struct vorn_text_number {
    union {
        int64_t integer;
        double number;
    };
    int overflow;
    uint8_t type; // VVAL_LONG, VVAL_DOUBLE, or 0 for text that is no number

    vorn_text_number() = default;
    explicit vorn_text_number(const vorn_string* text)
        : type(static_cast<signed char>(*text->bytes) > '9'
                   ? 0
                   : _is_numeric_string_ex(text->bytes, text->len, &integer, &number, 0, &overflow)) {}
    double as_double() const { return type == VVAL_DOUBLE ? number : static_cast<double>(integer); }
};

// Answers like vorni_smart_strcmp, given the numbers of both texts.
int vorn_compare_texts(const vorn_text_number& a, const vorn_string* s1, const vorn_text_number& b,
                       const vorn_string* s2);

// Answers like vorni_smart_streq, given the number of the first text.
bool vorn_equals_text(const vorn_text_number& a, const vorn_string* text, const vorn_string* other);
