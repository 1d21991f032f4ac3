// What the sodium functions share: reading arguments, refusing them, and strings that the library fills.
#pragma once

#include <sodium.h>

#include "Vorn/runtime/vorn_api.h"

extern "C" vorn_class_entry* sodium_exception_ce;

// The module's tables of functions, one for each file.
extern const vorn_function_entry kiv_sodium_utilities[], kiv_sodium_keys[], kiv_sodium_ciphers[], kiv_sodium_hashes[];

void kiv_sodium_start_library();                     // does nothing after the first call
void kiv_sodium_scrub_trace(vorn_object* exception); // empties the lists of arguments, which hold keys and passwords
void kiv_sodium_scrub_pending_trace();

// Every function begins with this. An argument that doesn't fit is an exception, and its trace shows no secrets.
template <class... To> VORN_INLINE bool sodium_args(vorn_execute_data* frame, To&&... to) {
    kiv_sodium_start_library();
    if constexpr (sizeof...(To) == 0) return read_args(frame);
    if (read_args_or_throw(frame, to...)) return true;
    kiv_sodium_scrub_pending_trace();
    return false;
}

// Gives the condition back, after throwing a SodiumException with the message if it is false.
bool sodium_require(bool condition, const char* message);
inline bool sodium_succeeded(int result) { return sodium_require(result == 0, "internal error"); }

// The length that a key, a nonce or a tag must have, and what is said when it hasn't.
struct sodium_size {
    size_t bytes;
    const char* message;

    bool fits(const vorn_string* text) const { return sodium_require(text->len == bytes, message); }
};

inline unsigned char* bytes_of(vorn_string* text) { return reinterpret_cast<unsigned char*>(text->bytes); }

// Puts a new string of this length into the cell, which owns it, and returns its bytes to be filled.
unsigned char* sodium_new_bytes(vval* cell, size_t length);

// The result is a string of this length that fill(bytes) writes. If that returns other than 0, sodium_return throws and
// sodium_return_verified gives false.
template <class Fill> bool sodium_return_verified(vval* return_value, size_t length, Fill fill) {
    unsigned char* bytes = sodium_new_bytes(return_value, length);
    if (fill(bytes) == 0) return true;
    sodium_memzero(bytes, length);
    vval_release(return_value);
    return_value->set_false();
    return false;
}
template <class Fill>
void sodium_return(vval* return_value, size_t length, Fill fill, const char* failure = "internal error") {
    sodium_require(sodium_return_verified(return_value, length, fill), failure);
}

// Cuts the string that sodium_new_bytes made to a shorter length.
void sodium_cut(vval* cell, size_t length);

// The result is a list of the two, whose holders move into it.
void sodium_return_pair(vval* return_value, vval first, vval second);

// The string in a script's variable, made the variable's own so that it can be changed in place. Null after an
// exception with the message when the variable holds no string.
vorn_string* kiv_sodium_separate_string(vval* variable, const char* message);

// The same for the state of a hash or a stream, which has this length.
unsigned char* sodium_state_in(vval* variable, size_t length);
