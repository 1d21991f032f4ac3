#pragma once

// The reader of zone files and the search for what is in force.

#include "datelib.h"

// Reads the rules from `size` bytes of a zone file or of a database's stored data. Null with an error code when the
// data is no zone or is damaged. The location is that of the data itself, "??" for a zone file.
datelib_timezone_info* datelib_zone_parse(const char* name, const unsigned char* data, size_t size, int* error_code);

struct datelib_zone_moment {
    int32_t utc_offset;
    int32_t is_dst;
    const char* abbr; // belongs to the rules
    int64_t transition_start;
};

// What datelib_zone_offset_at tells, without the leap seconds and without allocating.
datelib_zone_moment datelib_zone_moment_at(const datelib_timezone_info* info, int64_t epoch);
