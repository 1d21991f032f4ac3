// The arguments or the environment of a program, in the form that execve takes.
#pragma once

#include "Vorn/base/vorn_string.h"

// All of it is request memory, which goes with release() or with the request.
class kiv_text_vector {
public:
    explicit kiv_text_vector(size_t most) : texts(static_cast<char**>(_ecalloc(most + 1, sizeof(char*)))) {}

    void add(std::string_view text) { texts[count++] = _estrndup(text.data(), text.size()); }
    void add_variable(std::string_view name, std::string_view value) {
        char* at = texts[count++] = emalloc_array<char>(name.size() + value.size() + 2);
        at += name.copy(at, name.size());
        *at++ = '=';
        at[value.copy(at, value.size())] = 0;
    }

    char* const* data() const { return texts; } // a null pointer ends it

    void release() {
        while (count) _efree(texts[--count]);
        _efree(texts);
    }

private:
    char** texts;
    size_t count = 0;
};
