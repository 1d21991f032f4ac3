// Strings and integers as pieces of a longer text: nothing is allocated for them, and no script code runs.
#pragma once

#include <charconv>

#include "dispatch.h"

struct vm_text {
    const char* bytes;
    size_t size;
    char digits[24];

    static bool can_be(const vval* value) { return value->is_string() || value->is_long(); }

    VORN_INLINE explicit vm_text(const vval* value) {
        if (VORN_LIKELY(value->is_string())) {
            bytes = value->str->bytes;
            size = value->str->len;
        } else {
            bytes = digits;
            size = std::to_chars(digits, std::end(digits), value->num).ptr - digits;
        }
    }
    vm_text(const vm_text&) = delete;
};

// Puts a string or an integer behind the cell's string, which grows in place if nobody else has it.
void vm_append(vval* cell, vval* value);
