#pragma once

// Request memory of the date library. Stands in for the engine's request heap until that is there.

#include <cstdlib>
#include <cstring>

inline void* _emalloc(size_t size) {
    void* block = malloc(size ? size : 1);
    if (!block) abort();
    return block;
}
inline void* _ecalloc(size_t count, size_t size) {
    void* block = calloc(count ? count : 1, size ? size : 1);
    if (!block) abort();
    return block;
}
inline void* _erealloc(void* old, size_t size) {
    void* block = realloc(old, size ? size : 1);
    if (!block) abort();
    return block;
}
inline void _efree(void* block) { free(block); }
inline char* _estrndup(const char* text, size_t length) {
    char* copy = static_cast<char*>(_emalloc(length + 1));
    memcpy(copy, text, length);
    copy[length] = 0;
    return copy;
}
inline char* _estrdup(const char* text) { return _estrndup(text, strlen(text)); }
