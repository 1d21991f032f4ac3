// Encodings of script text. A provider, usually a module, brings them; without one the engine knows none.
//
// Encodings and their names belong to the provider, and nobody else frees them.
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

// Installs a copy of the provider's record. It returns FAILURE, and changes nothing, if the provider lacks one of the
// five encodings above.
int vorn_multibyte_set_functions(const vorn_multibyte_provider* provider);

// Goes back to the provider that was installed before the last one.
void vorn_multibyte_restore_functions();

// Returns the engine's record of the provider, or null when none is installed.
const vorn_multibyte_provider* vorn_multibyte_get_functions();

// These ask the provider. Without one no encoding is found or detected (null), and none can be scanned directly (0).
const vorn_encoding* vorn_multibyte_fetch_encoding(const char* name);
const char* vorn_multibyte_get_encoding_name(const vorn_encoding* encoding);
int vorn_multibyte_check_lexer_compatibility(const vorn_encoding* encoding);
const vorn_encoding* vorn_multibyte_encoding_detector(const unsigned char* bytes, size_t length,
                                                      const vorn_encoding** list, size_t size);

// Converts the bytes into request memory that is the caller's. It returns SIZE_MAX on failure, as it always does
// without a provider.
size_t vorn_multibyte_encoding_converter(unsigned char** out, size_t* out_length, const unsigned char* bytes,
                                         size_t length, const vorn_encoding* to, const vorn_encoding* from);

// Reads a list of names into an array that the caller frees with pefree. It returns SUCCESS or FAILURE; without a
// provider the list is empty.
int vorn_multibyte_parse_encoding_list(const char* text, size_t length, const vorn_encoding*** list, size_t* size,
                                       bool persistent);

// The internal encoding is the one in which scripts see their strings. Without a provider it is null, and setting it
// returns FAILURE.
const vorn_encoding* vorn_multibyte_get_internal_encoding();
int vorn_multibyte_set_internal_encoding(const vorn_encoding* encoding);

// Returns the encoding of the script that is being scanned, or null.
const vorn_encoding* vorn_multibyte_get_script_encoding();

// Replaces the list of encodings that scripts are tried in, and takes over the new one, a block of the C library's. It
// always returns SUCCESS.
int vorn_multibyte_set_script_encoding(const vorn_encoding** list, size_t size);

// The same from a list of names; null clears the list. It fails, and keeps the old list, when the text names no
// encoding.
int vorn_multibyte_set_script_encoding_by_string(const char* text, size_t length);
}
