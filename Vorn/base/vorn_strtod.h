// Text to double and back, exactly. No locale: the decimal point is always ".".
#pragma once

extern "C" {
double vorn_strtod(const char* text, const char** end);
char* vorn_dtoa(double value, int mode, int ndigits, int* decpt, bool* sign, char** end);
void vorn_freedtoa(char* digits);
double vorn_hex_strtod(const char* text, const char** end);
double vorn_oct_strtod(const char* text, const char** end);
double vorn_bin_strtod(const char* text, const char** end);
int vorn_startup_strtod();
int vorn_shutdown_strtod();
}
