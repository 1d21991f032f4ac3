// Bytes written as text and back: quoted-printable and uuencode.
#pragma once

#include "Vorn/base/vorn_string.h"
#include "main/kiv_encodings.h"

extern "C" {

// All of these return a new string that is the caller's. The decoders return null, without a report, for what is not
// valid.
vorn_string* kiv_quot_print_encode(const char* bytes, size_t length);
vorn_string* kiv_quot_print_decode(const char* text, size_t length, bool underscore_is_space);
vorn_string* kiv_uuencode(const char* bytes, size_t length);
vorn_string* kiv_uudecode(const char* text, size_t length);
}
