// Growable builders: smart_str makes a vorn_string, smart_string a plain NUL-terminated buffer.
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
void smart_str_erealloc(smart_str* builder, size_t length); // room for a content of length bytes
void smart_str_realloc(smart_str* builder, size_t length);  // the same in persistent memory
void smart_str_append_escaped(smart_str* builder, const char* bytes, size_t length);
void smart_str_append_printf(smart_str* builder, const char* format, ...) VORN_PRINTF(2, 3); // vorn_format.h
void _smart_string_alloc(smart_string* builder, size_t more);
void _smart_string_alloc_persistent(smart_string* builder, size_t more);
}

// Room for more bytes behind the content, whose length grows by them; gives the place to write to.
inline char* smart_str_extend(smart_str* b, size_t more, bool persistent = false) {
    size_t old = b->s ? b->s->len : 0, length = old + more;
    if (!b->s || length >= b->a) persistent ? smart_str_realloc(b, length) : smart_str_erealloc(b, length);
    b->s->len = length;
    return b->s->bytes + old;
}

inline void smart_str_append(smart_str* b, std::string_view text) {
    if (text.size()) std::memcpy(smart_str_extend(b, text.size()), text.data(), text.size());
}
inline void smart_str_append(smart_str* b, const vorn_string* s) { smart_str_append(b, vorn_view(s)); }
inline void smart_str_append(smart_str* b, char c) { *smart_str_extend(b, 1) = c; }
void smart_str_append_long(smart_str* b, int64_t number);
void smart_str_append_unsigned(smart_str* b, uint64_t number);

inline size_t smart_str_length(const smart_str* b) { return b->s ? b->s->len : 0; }

inline void smart_str_0(smart_str* b) {
    if (b->s) b->s->bytes[b->s->len] = 0;
}

// The finished string, whose holder goes to the caller; the builder is empty again. An empty content gives the shared
// empty string.
inline vorn_string* smart_str_extract(smart_str* b) {
    vorn_string* s = b->s;
    if (!s) return vorn_empty_string;
    s->bytes[s->len] = 0;
    *b = {};
    return s;
}

inline void smart_str_free(smart_str* b) {
    if (b->s) vorn_string_release(b->s);
    *b = {};
}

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
