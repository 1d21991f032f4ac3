// Text without its tags.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {

// Takes tags, comments and instructions out of the text, in place; the result is its new length. Text that comes in
// pieces needs a state, 0 at first, which goes from one call to the next. Allowed tags ("<b><i>", or null) stay. With
// allow_tag_spaces, "< b>" is a tag as well.
size_t kiv_strip_tags_ex(char* text, size_t length, uint8_t* state, const char* allowed, size_t allowed_length,
                         bool allow_tag_spaces);
size_t kiv_strip_tags(char* text, size_t length, uint8_t* state, const char* allowed, size_t allowed_length);
bool kiv_tag_allowed(const char* tag, size_t length, const char* allowed); // a list in lower case
}
