// Backslashes before special bytes, and away again.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {

// Puts a backslash before quotes, backslashes and NUL. The string is the caller's, and is the argument with its count
// raised when there are none. Null gives the empty string.
vorn_string* kiv_addslashes(vorn_string* text);

// These escape every byte of the list, which may have ranges, as C does. The string is new and the caller's.
vorn_string* kiv_addcslashes_str(const char* bytes, size_t length, const char* list, size_t list_length);
vorn_string* kiv_addcslashes(vorn_string* text, const char* list, size_t list_length);

// In place, in a string that only the caller holds.
void kiv_stripslashes(vorn_string* text);
void kiv_stripcslashes(vorn_string* text);
}
