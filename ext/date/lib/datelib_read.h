#pragma once

// Readers of one field of a date text, shared by the parsers in scan.re, parse_format.cpp and parse_iso.re. Each
// advances the cursor over what it read and stops at the NUL that ends the text.

#include "datelib.h"

struct datelib_report {
    int32_t code; // below 512: warning; 0: error without a code
    const char* text;
};

inline constexpr datelib_report REPORT_SECOND_ZONE{257, "Double timezone specification"};
inline constexpr datelib_report REPORT_INVALID_TIME{258, "The parsed time was invalid"};
inline constexpr datelib_report REPORT_INVALID_DATE{259, "The parsed date was invalid"};
inline constexpr datelib_report REPORT_MORE_ZONES{513, "Double timezone specification"};
inline constexpr datelib_report REPORT_UNKNOWN_ZONE{514, "The timezone could not be found in the database"};

datelib_messages* datelib_messages_new();
void datelib_add_error(datelib_messages* messages, datelib_report report, size_t position, char character);
void datelib_add_warning(datelib_messages* messages, datelib_report report, size_t position, char character);
// Gives the container to whoever asked for it, or frees it.
void datelib_messages_hand_over(datelib_messages* messages, datelib_messages** slot);

// A time of which no field is known yet.
datelib_time* datelib_time_new_unset();

// White space at both ends is no part of a text.
void trim_text(const char** text, size_t* length);
// The text from start up to end, in request memory.
char* token_copy(const char* start, const char* end);

// Skips to the next digit and reads up to `max_digits`; UNSET when there is none. Capped at the 64-bit limits.
int64_t scan_number(const char** cursor, int max_digits, int* digits = nullptr);
// The same after any run of signs, each '-' of which turns the sign.
int64_t scan_signed_number(const char** cursor, int max_digits, int* digits = nullptr);
// Microseconds of a fraction whose point, or colon, is the next one in the text. Further digits are cut off.
int64_t scan_fraction(const char** cursor);
void skip_blanks(const char** cursor);
void skip_day_suffix(const char** cursor);
int64_t scan_month_word(const char** cursor); // 0: no month
int64_t scan_month(const char** cursor);      // the same after blanks, '-', '.' and '/'
int64_t scan_relative_text(const char** cursor, int32_t* behavior);
int64_t scan_meridian(const char** cursor, int64_t hour); // what to add to the hour
int64_t scan_offset_digits(const char** cursor);          // seconds
int64_t two_digit_year(int64_t year, int digits);         // 70 … 99 are in the 20th century, 0 … 69 in the 21st

enum datelib_unit_kind : uint8_t {
    UNIT_SECOND,
    UNIT_MINUTE,
    UNIT_HOUR,
    UNIT_DAY,
    UNIT_MONTH,
    UNIT_YEAR,
    UNIT_MICROSECOND,
    UNIT_WEEKDAY,       // the multiplier is the day, 0 Sunday
    UNIT_WEEKDAY_COUNT, // days from Monday to Friday
};

struct datelib_unit {
    const char* word;
    datelib_unit_kind kind;
    int32_t multiplier;
};

const datelib_unit* scan_unit_word(const char** cursor); // null: no unit
void apply_relative_unit(const char** cursor, int64_t amount, int32_t behavior, datelib_time* time);
void clear_time_of_day(datelib_time* time);

// Sums and products of amounts from a text stay at the 64-bit limits instead of wrapping round.
int64_t add_capped(int64_t a, int64_t b);
int64_t multiply_capped(int64_t a, int64_t b);
