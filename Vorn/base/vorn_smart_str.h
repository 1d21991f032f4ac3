// Growable builders: smart_str makes a vorn_string, smart_string a plain NUL-terminated buffer.
//
// A builder starts zeroed and owns its text, in request memory unless a function says otherwise. Appending copies its
// argument and cannot fail. Whoever made the builder ends it with …_extract or …_free.
#pragma once

#include <string_view>

#include "vorn_string.h"

struct smart_str {
    vorn_string* s; // null until the first growth; its len is the content's
    size_t a;       // content bytes that the block can hold
};

struct smart_string {
    char* c;
    size_t len;
    size_t a; // the buffer holds a + 1 bytes
};

extern "C" {
// These make room for a content of `length` bytes, the second in persistent memory. The text may move.
void smart_str_erealloc(smart_str* builder, size_t length);
void smart_str_realloc(smart_str* builder, size_t length);

// Appends the bytes, with backslashes and all that is not printable ASCII written as escapes such as \n or \xFF.
void smart_str_append_escaped(smart_str* builder, const char* bytes, size_t length);

// Appends formatted text; vorn_format.h lists the conversions.
void smart_str_append_printf(smart_str* builder, const char* format, ...) VORN_PRINTF(2, 3);

// These make room for `more` bytes behind the content. The text may move.
void _smart_string_alloc(smart_string* builder, size_t more);
void _smart_string_alloc_persistent(smart_string* builder, size_t more);
}

// Lengthens the content by `more` bytes and returns where the caller must write them, before the builder grows again.
inline char* smart_str_extend(smart_str* b, size_t more, bool persistent = false) {
    size_t old = b->s ? b->s->len : 0, length = old + more;
    if (!b->s || length >= b->a) persistent ? smart_str_realloc(b, length) : smart_str_erealloc(b, length);
    b->s->len = length;
    return b->s->bytes + old;
}

// These append text, or a number in decimal digits.
inline void smart_str_append(smart_str* b, std::string_view text) {
    if (text.size()) std::memcpy(smart_str_extend(b, text.size()), text.data(), text.size());
}
inline void smart_str_append(smart_str* b, const vorn_string* s) { smart_str_append(b, vorn_view(s)); }
inline void smart_str_append(smart_str* b, char c) { *smart_str_extend(b, 1) = c; }
void smart_str_append_long(smart_str* b, int64_t number);
void smart_str_append_unsigned(smart_str* b, uint64_t number);

// Returns the length of the content; it is safe on a builder that has no string yet.
inline size_t smart_str_length(const smart_str* b) { return b->s ? b->s->len : 0; }

// Writes a NUL behind the content, which appending does not do.
inline void smart_str_0(smart_str* b) {
    if (b->s) b->s->bytes[b->s->len] = 0;
}

// Returns the finished string, which is the caller's, and leaves the builder empty. A builder that never grew gives the
// shared empty string.
inline vorn_string* smart_str_extract(smart_str* b) {
    vorn_string* s = b->s;
    if (!s) return vorn_empty_string;
    s->bytes[s->len] = 0;
    *b = {};
    return s;
}

// Releases the text and leaves the builder empty.
inline void smart_str_free(smart_str* b) {
    if (b->s) vorn_string_release(b->s);
    *b = {};
}

// These do for a smart_string what their namesakes above do for a smart_str.
inline char* smart_string_extend(smart_string* b, size_t more, bool persistent = false) {
    if (!b->c || more >= b->a - b->len)
        persistent ? _smart_string_alloc_persistent(b, more) : _smart_string_alloc(b, more);
    b->len += more;
    return b->c + b->len - more;
}
inline void smart_string_append(smart_string* b, std::string_view text) {
    if (text.size()) std::memcpy(smart_string_extend(b, text.size()), text.data(), text.size());
}
inline void smart_string_append(smart_string* b, char c) { *smart_string_extend(b, 1) = c; }
inline void smart_string_0(smart_string* b) {
    if (b->c) b->c[b->len] = 0;
}
inline void smart_string_free(smart_string* b) {
    if (b->c) _efree(b->c);
    *b = {};
}
