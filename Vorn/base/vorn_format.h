// The engine's printf family. Beside C's conversions: %v like %s, %Z a vval, %H %k doubles with ".", %p pointers.
// A user's text is an argument of a format, never the format.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct smart_str;
struct smart_string;

extern "C" {
// Into a buffer of size bytes; the result is the length of the whole output.
int qz_kiv_snprintf(char* buffer, size_t size, const char* format, ...);
int qz_kiv_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
// The same, but the result is what was stored.
int qz_kiv_slprintf(char* buffer, size_t size, const char* format, ...);
int qz_kiv_vslprintf(char* buffer, size_t size, const char* format, va_list arguments);
// Into a block of the C library's.
int qz_kiv_vasprintf(char** out, const char* format, va_list arguments);
int qz_kiv_asprintf(char** out, const char* format, ...);
int kiv_sprintf(char* buffer, const char* format, ...);
void kiv_printf_to_smart_string(smart_string* builder, const char* format, va_list arguments);
void kiv_printf_to_smart_str(smart_str* builder, const char* format, va_list arguments);

char* qz_kiv_conv_10(int64_t number, bool is_unsigned, bool* is_negative, char* buffer_end, size_t* length);
char* qz_kiv_conv_p2(uint64_t number, int bits, char format, char* buffer_end, size_t* length);
char* kiv_conv_fp(char format, double number, bool* is_negative, int precision, char point, bool add_point,
                  size_t* length, char* buffer);
char* kiv_gcvt(double value, int precision, char point, char exponent, char* buffer);
}
