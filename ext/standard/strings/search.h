// Finding bytes in texts, and comparing texts.
#pragma once

#include "Vorn/base/vorn_operators.h"

extern "C" {

// Turns both buffers into lower case, and returns the first match in the haystack, or null.
char* kiv_stristr(char* haystack, char* needle, size_t haystack_length, size_t needle_length);

// How many bytes at the start of the text are among those of the list, or are not.
size_t kiv_strspn(const char* text, const char* text_end, const char* list, const char* list_end);
size_t kiv_strcspn(const char* text, const char* text_end, const char* list, const char* list_end);

// Values as text in natural order (phonetic.h): the result is −1, 0 or 1.
int string_natural_compare_function(vval* result, vval* op1, vval* op2);
int string_natural_case_compare_function(vval* result, vval* op1, vval* op2);
}

// The first occurrence of a needle that isn't empty, or null.
const char* kiv_find_long(const char* from, const char* end, std::string_view needle);
inline const char* kiv_find(const char* from, const char* end, std::string_view needle) {
    if (needle.size() == 1) return static_cast<const char*>(std::memchr(from, needle[0], end - from));
    return kiv_find_long(from, end, needle);
}

// Counts the occurrences, without overlaps, of a needle that is not empty.
int64_t kiv_count_occurrences(std::string_view text, std::string_view needle);
