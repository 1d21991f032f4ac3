/*
 * Keeps the date and time at which this source was compiled.
 */
#include "kiv.h"

const char* const kiv_build_date = __DATE__ " " __TIME__;
