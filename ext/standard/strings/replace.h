// Other bytes in the place of some.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {

// In place: each byte of "from" becomes the one at the same place of "to", count of them; the last pair for a byte
// holds.
char* kiv_strtr(char* bytes, size_t length, const char* from, const char* to, size_t count);

// Returns the text with every occurrence of the needle, which must not be empty, replaced. The string is new and the
// caller's.
vorn_string* kiv_str_to_str(const char* haystack, size_t length, const char* needle, size_t needle_length,
                            const char* replacement, size_t replacement_length);
}
