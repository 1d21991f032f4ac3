// Date texts and formats of every kind, and the instants that they give.

#include "ext/date/lib/datelib.h"

#include <cstdlib>
#include <cstring>

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    start_memory_manager();
    return 0;
}

// Knows a single zone, read at the first call and kept for the whole process. The comparison
// ignores case and gives nonzero for a different name, so any other name returns null and the
// parser has to cope with an unknown zone.
static datelib_timezone_info* find_zone(const char* identifier, const datelib_zone_database*, int*) {
    int error;
    static datelib_timezone_info* const amsterdam =
        datelib_timezone_info_read("Europe/Amsterdam", datelib_system_database(), &error);
    return datelib_compare_nocase(identifier, "Europe/Amsterdam") ? nullptr : amsterdam;
}

// Takes over the time and frees it. Fields that the text left open come from 1 January 2020 and
// not from the clock, so the same input gives the same instant in each run. The instant is then
// computed from the civil fields and these are computed back from it.
static void finish(datelib_time* time) {
    datelib_time now{};
    now.year = 2020, now.month = now.day = 1;
    fill_unset_fields(time, &now, DATELIB_SHARE_RULES);
    datelib_update_epoch(time, nullptr);
    datelib_update_civil(time);
    datelib_time_free(time);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const char* text = reinterpret_cast<const char*>(data);
    datelib_messages* messages;
    finish(scan_date_string(text, size, &messages, nullptr, find_zone));
    datelib_messages_free(messages);

    datelib_time *start = nullptr, *end = nullptr;
    datelib_relative_time* period = nullptr;
    int32_t recurrences;
    scan_iso_interval(text, size, &start, &end, &period, &recurrences, nullptr);
    // Each part of an interval may be absent, and finish needs a time to work on.
    if (start) finish(start);
    if (end) finish(end);
    datelib_relative_free(period);

    // A format, a zero byte and the text for it.
    if (const void* zero = memchr(data, 0, size)) {
        // The format is text itself, which ends at the zero byte. If the input is Y, a zero byte
        // and 2020, the size is 6, rest starts at offset 2 and its length is 6 - 2 = 4.
        const char* rest = static_cast<const char*>(zero) + 1;
        finish(parse_by_default_format(text, rest, size_t(text + size - rest), nullptr, nullptr, find_zone));
    }
    return 0;
}
