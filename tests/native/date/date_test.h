/*
 * Gives the library's records owning handles and offers short ways to build and print them. A zone
 * is read from the system database, civil fills a time from text, instant also settles its epoch,
 * and show prints the result for comparison. A time borrows the pointer to its zone rules, so the
 * zone's record has to outlive the times made with it.
 */
#pragma once

// What the tests of the date library share.

#include "ext/date/lib/datelib.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>

struct free_record {
    void operator()(datelib_time* time) const { datelib_time_free(time); }
    void operator()(datelib_relative_time* relative) const { datelib_relative_free(relative); }
    void operator()(datelib_zone_offset* offset) const { datelib_zone_offset_free(offset); }
    void operator()(datelib_timezone_info* info) const { datelib_timezone_info_free(info); }
};
template <typename T> using record = std::unique_ptr<T, free_record>;

inline record<datelib_timezone_info> zone(const char* identifier) {
    int error;
    record<datelib_timezone_info> info(datelib_timezone_info_read(identifier, datelib_system_database(), &error));
    // A failed lookup marks the test as failed but still returns an empty record.
    EXPECT_TRUE(info) << identifier << ": " << datelib_error_message(error);
    return info;
}

// "2020-03-29 02:30:00" in a zone, or in UTC without one; the epoch is left to compute.
inline record<datelib_time> civil(const char* text, datelib_timezone_info* info = nullptr) {
    record<datelib_time> time(datelib_time_new());
    long long year, month, day, hour = 0, minute = 0, second = 0;
    // Three fields are enough, the clock then staying at 00:00:00. Ranges go unchecked, so month
    // 13 or second -1 reaches the library as written.
    EXPECT_GE(sscanf(text, "%lld-%lld-%lld %lld:%lld:%lld", &year, &month, &day, &hour, &minute, &second), 3);
    time->year = year;
    time->month = month;
    time->day = day;
    time->hour = hour;
    time->minute = minute;
    time->second = second;
    if (info) {
        time->zone_type = DATELIB_ZONE_ID;
        time->tz_info = info;
    }
    return time;
}

inline record<datelib_time> instant(const char* text, datelib_timezone_info* info = nullptr) {
    record<datelib_time> time = civil(text, info);
    // The epoch has to come first, as the civil fields are then rewritten from it: 02:30 in Berlin
    // on 2020-03-29, an hour the clocks skip, becomes 03:30.
    datelib_update_epoch(time.get(), nullptr);
    datelib_update_civil(time.get());
    return time;
}

inline std::string show(const datelib_time* time) {
    char text[160];
    snprintf(text, sizeof text, "%04lld-%02lld-%02lld %02lld:%02lld:%02lld", static_cast<long long>(time->year),
             static_cast<long long>(time->month), static_cast<long long>(time->day), static_cast<long long>(time->hour),
             static_cast<long long>(time->minute), static_cast<long long>(time->second));
    return text;
}
