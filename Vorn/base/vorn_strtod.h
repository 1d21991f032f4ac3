// Text to double and back, exactly. No locale: the decimal point is always ".".
#pragma once

extern "C" {
// Reads the number at the start of the text, and sets *end, if given, behind it. Without one it returns 0.
double vorn_strtod(const char* text, const char** end);

// Returns the digits in a buffer that the next call overwrites. Callers pass them to vorn_freedtoa when they are done.
char* vorn_dtoa(double value, int mode, int ndigits, int* decpt, bool* sign, char** end);
void vorn_freedtoa(char* digits);

// These read digits of base 16, 8 and 2 in the same way.
double vorn_hex_strtod(const char* text, const char** end);
double vorn_oct_strtod(const char* text, const char** end);
double vorn_bin_strtod(const char* text, const char** end);

// The engine calls these as it starts and ends.
int vorn_startup_strtod();
int vorn_shutdown_strtod();
}
