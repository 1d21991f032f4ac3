#pragma once

#include <clocale>

// Copies the current locale's conventions into the record and returns it. Its texts stay the C library's, and are valid
// until the locale changes.
extern "C" lconv* localeconv_r(lconv* to);
