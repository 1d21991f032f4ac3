// Clocks, and dates as HTTP has them.
#pragma once

#include <cstdint>

struct rusage;
struct vval;

// Adds the counters to a script's array, under the keys that getrusage() has.
void kiv_add_usage(vval* array, const rusage& usage);

extern "C" {

// Returns a date such as "Thu, 01 Jan 1970 00:00:00 GMT", in request memory that the caller frees.
char* kiv_std_date(int64_t epoch);

// Returns the nanoseconds of a clock that nobody can set, or 0 when there is none.
uint64_t kiv_hrtime_current();

// The standard module calls this as it starts.
int kiv_hrtime_module_startup(int type, int module_number);
}
