// The engine's printf family. A user's text is an argument of a format, never the format.
//
// Conversions are C's, but for these: floating-point exponents have no leading zeros ("1.0e+25"), "%g" writes "1.0e+25"
// for "1e+25", and a precision above 500 counts as 500, also for "%.*s". There are more of them, which the compiler's
// check refuses: %H and %k (like %G and %g, always with "."), %Z (a vval*), %v (like %s). Where a double is to be
// written that way, call kiv_gcvt; for the rest, the functions named ..._unchecked.
#pragma once

#include <cstdarg>

#include "vorn_types.h"

struct smart_str;
struct smart_string;

inline constexpr size_t KIV_GCVT_SIZE = 775;    // holds kiv_gcvt's text whatever the precision; 26 do up to 17 digits
inline constexpr size_t KIV_CONV_FP_SIZE = 630; // the same for kiv_conv_fp

extern "C" {
// Into a buffer of size bytes; the result is the length of the whole output.
int qz_kiv_snprintf(char* buffer, size_t size, const char* format, ...) VORN_PRINTF(3, 4);
int qz_kiv_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
// The same, but the result is what was stored.
int qz_kiv_slprintf(char* buffer, size_t size, const char* format, ...) VORN_PRINTF(3, 4);
int qz_kiv_vslprintf(char* buffer, size_t size, const char* format, va_list arguments);
// Into a block of the C library's; -1 and null when there is no memory.
int qz_kiv_vasprintf(char** out, const char* format, va_list arguments);
// These two are the C library's own formatting.
int qz_kiv_asprintf(char** out, const char* format, ...) VORN_PRINTF(2, 3);
int kiv_sprintf(char* buffer, const char* format, ...) VORN_PRINTF(2, 3);
// Appended to a builder.
void kiv_printf_to_smart_string(smart_string* builder, const char* format, va_list arguments);
void kiv_printf_to_smart_str(smart_str* builder, const char* format, va_list arguments);

// These write digits backwards from buffer_end, in the caller's buffer, and return where the first one is. `bits` is 3
// for octal or 4 for hexadecimal, and the format 'X' asks for upper case.
char* qz_kiv_conv_10(int64_t number, bool is_unsigned, bool* is_negative, char* buffer_end, size_t* length);
char* qz_kiv_conv_p2(uint64_t number, int bits, char format, char* buffer_end, size_t* length);

// Writes the number into the buffer and returns that: in fixed notation for the format 'F', else with the format as the
// exponent's letter. Neither a sign nor a NUL is written.
char* kiv_conv_fp(char format, double number, bool* is_negative, int precision, char point, bool add_point,
                  size_t* length, char* buffer);

// Writes the number into the buffer as "%g" does, with its sign and a NUL, and returns the buffer. A negative precision
// asks for the shortest text that reads back as the same value.
char* kiv_gcvt(double value, int precision, char point, char exponent, char* buffer);
}
