// Clocks, and dates as HTTP has them.
#pragma once

#include <cstdint>

struct rusage;
struct vval;

// Adds the counters to a script's array, under the keys that getrusage() has.
void kiv_add_usage(vval* array, const rusage& usage);

extern "C" {

char* kiv_std_date(int64_t epoch); // "Thu, 01 Jan 1970 00:00:00 GMT", in request memory; the caller frees it
uint64_t kiv_hrtime_current();     // nanoseconds of a clock that nobody sets; 0: there is none
int kiv_hrtime_module_startup(int type, int module_number);
}
