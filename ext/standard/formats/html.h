// Text to HTML and back.
#pragma once

#include "Vorn/base/vorn_string.h"
#include "main/kiv_from_above.h"

extern "C" {

// With all, every character that has a name is written by it, else only & < > and the quotes that the flags ask for.
// Charset null: UTF-8; "": found out from the settings. Without double_encode, references in the text stay.
// The string is the caller's. It is empty when the text is not valid in the charset and no flag allows for that.
vorn_string* kiv_escape_html_entities_ex(const char* text, size_t length, int all, int flags, const char* charset,
                                         bool double_encode);

// Turns references back into characters. The string is the caller's, and may be the argument with its count raised.
vorn_string* kiv_unescape_html_entities(vorn_string* text, int all, int flags, const char* charset);

// The UTF-8 character at the cursor, which moves behind it; 0 and status −1 for what isn't one.
uint32_t kiv_next_utf8_char(const unsigned char* bytes, size_t length, size_t* cursor, int* status);
}
