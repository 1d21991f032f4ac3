// Trimming, case and other work on a whole string. Bytes count, not characters; case follows the process's locale.
#pragma once

#include "Vorn/base/vorn_string.h"
#include "main/kiv_encodings.h"

extern "C" {

enum kiv_trim_mode : int { KIV_TRIM_LEFT = 1, KIV_TRIM_RIGHT = 2, KIV_TRIM_BOTH = 3 };

// Removes the bytes of the list from the ends; without a list (null), space, tab, line feed, carriage return, vertical
// tab and NUL. The string is the caller's, and is the argument with its count raised when nothing goes.
vorn_string* kiv_trim(vorn_string* text, const char* list, size_t list_length, int mode);

// In place; they give the buffer back.
char* kiv_strtoupper(char* bytes, size_t length);
char* kiv_strtolower(char* bytes, size_t length);

// These return a string that is the caller's. It is the argument with its count raised when nothing changes.
vorn_string* kiv_string_toupper(vorn_string* text);
vorn_string* kiv_string_tolower(vorn_string* text);
}

char* kiv_copy_lower(char* to, std::string_view text); // returns the end of the copy

// Set of bytes.
struct kiv_byte_set {
    bool member[256]{};

    constexpr kiv_byte_set() = default;
    constexpr explicit kiv_byte_set(std::string_view bytes) { add(bytes); }

    constexpr kiv_byte_set& add(std::string_view bytes) {
        for (char c : bytes) member[static_cast<unsigned char>(c)] = true;
        return *this;
    }
    constexpr kiv_byte_set& add(int first, int last) {
        for (int byte = first; byte <= last; ++byte) member[byte] = true;
        return *this;
    }
    constexpr bool has_all(std::string_view text) const {
        for (char c : text)
            if (!has(c)) return false;
        return true;
    }
    constexpr bool has(char c) const { return member[static_cast<unsigned char>(c)]; }
};

// Reads a list of bytes with ranges, "a..z0..9_", as scripts write them. Ranges that make no sense are warned about.
kiv_byte_set kiv_parse_char_list(std::string_view list);
