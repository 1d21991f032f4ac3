#pragma once

#include <clocale>

extern "C" lconv* localeconv_r(lconv* to); // a copy of the current conventions; gives the record back
