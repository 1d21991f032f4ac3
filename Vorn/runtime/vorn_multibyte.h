// Encodings of script text. A provider, usually a module, brings them; without one the engine knows none.
#pragma once

#include <cstddef>

using vorn_encoding = void; // only the provider knows what it is

struct vorn_multibyte_provider {
    const char* name; // null: no provider
    const vorn_encoding* (*fetch_encoding)(const char* name);
    const char* (*encoding_name)(const vorn_encoding* encoding);
    int (*check_lexer_compatibility)(const vorn_encoding* encoding); // can the scanner read it directly?
    const vorn_encoding* (*detect)(const unsigned char* bytes, size_t length, const vorn_encoding** list, size_t size);
    size_t (*convert)(unsigned char** out, size_t* out_length, const unsigned char* bytes, size_t length,
                      const vorn_encoding* to, const vorn_encoding* from); // SIZE_MAX: failure
    int (*parse_list)(const char* text, size_t length, const vorn_encoding*** list, size_t* size, bool persistent);
    const vorn_encoding* (*get_internal)();
    int (*set_internal)(const vorn_encoding* encoding);
};

extern "C" {
extern const vorn_encoding* vorn_multibyte_encoding_utf32be;
extern const vorn_encoding* vorn_multibyte_encoding_utf32le;
extern const vorn_encoding* vorn_multibyte_encoding_utf16be;
extern const vorn_encoding* vorn_multibyte_encoding_utf16le;
extern const vorn_encoding* vorn_multibyte_encoding_utf8;

int vorn_multibyte_set_functions(const vorn_multibyte_provider* provider); // FAILURE: it lacks a UTF encoding
void vorn_multibyte_restore_functions();                                   // back to the provider before
const vorn_multibyte_provider* vorn_multibyte_get_functions();             // null: none installed

// The provider's functions.
const vorn_encoding* vorn_multibyte_fetch_encoding(const char* name);
const char* vorn_multibyte_get_encoding_name(const vorn_encoding* encoding);
int vorn_multibyte_check_lexer_compatibility(const vorn_encoding* encoding);
const vorn_encoding* vorn_multibyte_encoding_detector(const unsigned char* bytes, size_t length,
                                                      const vorn_encoding** list, size_t size);
size_t vorn_multibyte_encoding_converter(unsigned char** out, size_t* out_length, const unsigned char* bytes,
                                         size_t length, const vorn_encoding* to, const vorn_encoding* from);
int vorn_multibyte_parse_encoding_list(const char* text, size_t length, const vorn_encoding*** list, size_t* size,
                                       bool persistent);
const vorn_encoding* vorn_multibyte_get_internal_encoding();
int vorn_multibyte_set_internal_encoding(const vorn_encoding* encoding);

// The encoding that is being read, and the list that scripts are tried in.
const vorn_encoding* vorn_multibyte_get_script_encoding();
int vorn_multibyte_set_script_encoding(const vorn_encoding** list,
                                       size_t size); // takes over a block of the C library's
int vorn_multibyte_set_script_encoding_by_string(const char* text, size_t length); // null clears the list
}
