// The encodings in which request data and URLs reach the host: percent signs and base64.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {

// Both decode in place and return the new length, with a NUL behind it. "+" becomes a space, unless it is raw.
size_t kiv_url_decode(char* bytes, size_t length);
size_t kiv_raw_url_decode(char* bytes, size_t length);

// The caller releases the result. A strict decoder returns null for what isn't valid; a lenient one skips it.
vorn_string* kiv_base64_encode(const char* bytes, size_t length);
vorn_string* kiv_base64_decode_ex(const char* text, size_t length, bool strict);
}
