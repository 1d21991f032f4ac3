// Bytes written as text and back: base64, quoted-printable, uuencode.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {

// The decoders give null for what isn't valid; base64 only if it is to be strict.
vorn_string* kiv_base64_encode(const char* bytes, size_t length);
vorn_string* kiv_base64_decode_ex(const char* text, size_t length, bool strict);

vorn_string* kiv_quot_print_encode(const char* bytes, size_t length);
vorn_string* kiv_quot_print_decode(const char* text, size_t length, bool underscore_is_space);

vorn_string* kiv_uuencode(const char* bytes, size_t length);
vorn_string* kiv_uudecode(const char* text, size_t length);
}
