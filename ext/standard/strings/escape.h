// Backslashes before special bytes, and away again.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {

// Before quotes, backslashes and NUL. The string itself, with a holder more, when it has none; null gives "".
vorn_string* kiv_addslashes(vorn_string* text);

// As C writes them, before every byte of the list (which may have ranges); always a new string.
vorn_string* kiv_addcslashes_str(const char* bytes, size_t length, const char* list, size_t list_length);
vorn_string* kiv_addcslashes(vorn_string* text, const char* list, size_t list_length);

// In place, in a string that only the caller holds.
void kiv_stripslashes(vorn_string* text);
void kiv_stripcslashes(vorn_string* text);
}
