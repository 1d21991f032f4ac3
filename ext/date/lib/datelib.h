#pragma once

// The date library: proleptic Gregorian calendar, time zones, instants, intervals and the reading of date texts.
// Records are request memory and nothing here raises an engine error of its own; what can fail says so by its result.

#include "Vorn/base/vorn_alloc.h"

#define DATELIB_VERSION "2018.04"

// A civil field that a text did not give; in `datelib_relative_time::days`: no total was computed.
inline constexpr int64_t UNSET = -99999;

struct datelib_timezone_info;

// How a weekday named in a date text is reached.
enum datelib_weekday_behavior : int32_t {
    DATELIB_WEEKDAY_AFTER_TODAY = 0, // the current day does not count
    DATELIB_WEEKDAY_FROM_TODAY = 1,  // the current day counts
    DATELIB_WEEKDAY_OF_WEEK = 2,     // that day of the current Monday-to-Sunday week
};

enum datelib_first_last : int32_t {
    DATELIB_NO_DAY_OF = 0,
    DATELIB_FIRST_DAY_OF = 1,
    DATELIB_LAST_DAY_OF = 2,
};

enum datelib_special_type : uint32_t {
    DATELIB_NO_SPECIAL = 0,
    DATELIB_SPECIAL_WEEKDAYS = 1,         // a count of days from Monday to Friday
    DATELIB_SPECIAL_WEEKDAY_OF_MONTH = 2, // the n-th given weekday of a month
    DATELIB_SPECIAL_LAST_WEEKDAY = 3,     // the last given weekday of a month
};

enum datelib_zone_type : uint32_t {
    DATELIB_ZONE_NONE = 0,
    DATELIB_ZONE_OFFSET = 1, // fixed UTC offset
    DATELIB_ZONE_ABBR = 2,   // abbreviation: an offset and a daylight flag that adds an hour to it
    DATELIB_ZONE_ID = 3,     // identifier with rules
};

// An interval, or the relative part of a date text.
struct datelib_relative_time {
    int64_t y, m, d; // years, months, days; any of these amounts may be negative
    int64_t h, i, s; // hours, minutes, seconds
    int64_t us;      // microseconds

    int32_t weekday;           // target day, 0 Sunday to 6 Saturday
    int32_t weekday_behavior;  // datelib_weekday_behavior
    int32_t first_last_day_of; // datelib_first_last
    int32_t invert;            // 1: the interval runs backwards
    int64_t days;              // whole days of a difference, UNSET when no total was computed

    uint32_t special_type; // datelib_special_type
    int64_t special_amount;

    uint32_t have_weekday_relative; // the weekday rule is still to be applied
    uint32_t have_special_relative; // the special part is still to be applied

    bool operator==(const datelib_relative_time&) const = default;
};

// A civil date and time and the instant it stands for; either may be out of date, see the flags.
struct datelib_time {
    int64_t year; // astronomical: year 0 exists
    int64_t month, day;
    int64_t hour, minute, second;
    int64_t microsecond;

    int32_t utc_offset;             // seconds east; without the daylight hour for zone types 1 and 2
    char* tz_abbr;                  // owned, may be null
    datelib_timezone_info* tz_info; // rules of zone type 3, shared, belongs to whoever loaded it
    int32_t is_dst;                 // with zone type 2: 3600 seconds more than utc_offset

    datelib_relative_time relative; // still to be applied when have_relative is set
    int64_t epoch;                  // seconds since 1970-01-01 00:00:00 UTC

    uint32_t have_time, have_date, have_zone, have_relative; // what a text gave
    uint32_t epoch_uptodate;                                 // epoch matches the civil fields
    uint32_t civil_uptodate;                                 // the civil fields match epoch
    uint32_t is_localtime;                                   // expressed in a zone, not in bare UTC
    uint32_t zone_type;                                      // datelib_zone_type
};

// What a zone says about one instant.
struct datelib_zone_offset {
    int32_t utc_offset;      // seconds east
    int32_t leap_correction; // minus the leap seconds in force
    int32_t is_dst;
    char* abbr;               // owned
    int64_t transition_start; // since when; INT64_MIN: from before the first transition
};

struct datelib_zone_index_entry {
    const char* id;
    uint32_t position; // byte offset into the database's data
};

// The bytes of `data` at position + 4 are, for every entry: 1 for a current zone, then its two country letters.
struct datelib_zone_database {
    const char* version;
    int32_t index_size;
    const datelib_zone_index_entry* index; // sorted by id without regard to case
    const unsigned char* data;
};

// One line of zone.tab.
struct datelib_zone_tab_entry {
    char country_code[3];
    double latitude, longitude; // degrees
    char id[65];
    char* comments;
    datelib_zone_tab_entry* next; // in the same bucket
};
inline constexpr size_t DATELIB_ZONE_TAB_BUCKETS = 1021;

template <typename T> struct datelib_zone_counts {
    T ut_indicator_count;
    T std_indicator_count;
    T leap_count;
    T transition_count;
    T type_count;
    T abbr_length;
};

struct datelib_local_type {
    int32_t utc_offset; // seconds east
    int32_t is_dst;
    uint32_t abbr_index; // into abbr_text
    uint32_t std_indicator;
    uint32_t ut_indicator;
};

struct datelib_leap_second {
    int64_t time;
    int32_t correction; // all leap seconds after that time
};

// A yearly change of the clocks, in the forms of a POSIX TZ text.
struct datelib_rule_change {
    char form;                // 'M': weekday of a month, 'J': day 1 to 365 without 29 February, 'D': day 0 to 365
    int32_t month, week, day; // day: weekday, or the day's number in the year
    int32_t time;             // seconds of wall-clock time, may lie outside the day
};

// What holds after the last transition of a zone; indexes of local types.
struct datelib_zone_rule {
    int32_t std_type; // -1: no rule, the last transition's type goes on
    int32_t dst_type; // -1: no daylight time
    datelib_rule_change dst_start, dst_end;
};

// The rules of one zone. Every transition type is below type_count and every abbr_index inside abbr_text.
struct datelib_timezone_info {
    char* name; // as asked for, not as the index spells it
    datelib_zone_counts<uint32_t> counts32;
    datelib_zone_counts<uint64_t> counts64; // sizes of the arrays below
    int64_t* transition_times;              // strictly increasing
    uint8_t* transition_types;
    datelib_local_type* local_types;
    char* abbr_text;
    datelib_leap_second* leap_seconds;
    uint8_t bc; // 1: a current zone, 0: an alias kept for old callers
    struct {
        char country_code[3];
        double latitude, longitude;
        char* comments;
    } location;
    datelib_zone_rule rule;
};

enum datelib_zone_error : int {
    DATELIB_ZONE_OK = 0,
    DATELIB_ZONE_NO_BUFFER = 1,
    DATELIB_ZONE_UNORDERED = 2,
    DATELIB_ZONE_NO_64BIT = 3,
    DATELIB_ZONE_NO_ABBR = 4,
    DATELIB_ZONE_BAD_VERSION = 5,
    DATELIB_ZONE_NOT_FOUND = 6,
    DATELIB_ZONE_BAD_COUNTS = 7,
};

struct datelib_message {
    int32_t code;     // below 512: warning
    int32_t position; // byte offset in the text
    char character;   // the byte there, 0 when there is none
    char* message;
};

struct datelib_messages {
    datelib_message* errors;
    datelib_message* warnings;
    int32_t error_count;
    int32_t warning_count;
};

// Resolves a zone identifier; null with an error code when there is no such zone. The caller never frees the result.
typedef datelib_timezone_info* (*datelib_zone_lookup)(const char* identifier, const datelib_zone_database* database,
                                                      int* error_code);

struct datelib_zone_abbr {
    const char* abbr; // lower case; null ends a table
    int32_t is_dst;
    float utc_offset; // seconds east, the daylight hour included
    const char* id;   // a zone that used it, may be null
};

extern "C" {

// Every …_new returns a zeroed record and every …_copy an independent one. The caller frees both with the matching
// …_free, which must not be given null unless it says so. Times share their zone's rules and never free them.
datelib_time* datelib_time_new();
void datelib_time_free(datelib_time* time);
datelib_time* datelib_time_copy(const datelib_time* time);

// Replaces the time's abbreviation by a copy of this one in upper case.
void datelib_time_set_abbr(datelib_time* time, const char* abbr);

// Returns the time's own abbreviation, which may be null. An outdated epoch is computed first.
const char* datelib_time_abbr(datelib_time* time);

// Returns the stored epoch. It cannot fail: *error, if it is asked for, is always 0.
int64_t datelib_time_epoch(const datelib_time* time, int* error);

// Returns -1, 0 or 1 by the stored epochs, and then by the microseconds.
int datelib_compare_times(const datelib_time* first, const datelib_time* second);

// These make and free intervals and offsets by the same rules.
datelib_relative_time* datelib_relative_new();
void datelib_relative_free(datelib_relative_time* relative); // null is ignored
datelib_relative_time* datelib_relative_copy(const datelib_relative_time* relative);
datelib_zone_offset* datelib_zone_offset_new();
void datelib_zone_offset_free(datelib_zone_offset* offset);

// These compute with the calendar and cannot fail. Months must be 1 to 12, except in the test of validity.
int64_t datelib_weekday(int64_t year, int64_t month, int64_t day);     // 0 Sunday to 6 Saturday
int64_t datelib_iso_weekday(int64_t year, int64_t month, int64_t day); // 1 Monday to 7 Sunday
int64_t datelib_year_day(int64_t year, int64_t month, int64_t day);    // 0 is 1 January
int64_t datelib_month_days(int64_t year, int64_t month);

// These find the ISO 8601 week of a date and the year that it is counted in. The second also returns the weekday, whose
// output may be null.
void datelib_iso_week(int64_t year, int64_t month, int64_t day, int64_t* week, int64_t* week_year);
int64_t datelib_iso_date(int64_t year, int64_t month, int64_t day, int64_t* week_year, int64_t* week, int64_t* weekday);
// Days from 1 January of the week-numbering year; may be negative.
int64_t datelib_iso_week_day_number(int64_t week_year, int64_t week, int64_t weekday);
void datelib_date_from_iso_week(int64_t week_year, int64_t week, int64_t weekday, int64_t* year, int64_t* month,
                                int64_t* day);

// These return 1 when a clock can show the time, or the calendar has the date; else 0.
int datelib_time_is_valid(int64_t hour, int64_t minute, int64_t second);
int datelib_date_is_valid(int64_t year, int64_t month, int64_t day);

// Days since 1970-01-01 of a date and back. The year must stay within 2^55 of zero.
int64_t datelib_day_number(int64_t year, int64_t month, int64_t day);
void datelib_date_from_day_number(int64_t number, int64_t* year, int64_t* month, int64_t* day);

// These compare like strcasecmp and strncasecmp, but fold only ASCII letters, in every locale.
int datelib_compare_nocase(const char* a, const char* b);
int datelib_compare_nocase_n(const char* a, const char* b, size_t n);

// These convert between hours with a fraction and hours, minutes and seconds. Only the hours carry the sign.
void datelib_hours_to_hms(double value, int32_t* hours, int32_t* minutes, int32_t* seconds);
void datelib_hms_to_hours(int32_t hours, int32_t minutes, int32_t seconds, double* value);

enum { DATELIB_DUMP_RELATIVE = 1, DATELIB_DUMP_TYPE = 2 };

// For debugging: these print the record on the C library's standard output.
void datelib_dump_time(const datelib_time* time, int options);
void datelib_dump_relative(const datelib_relative_time* relative);

// The machine's own zone files. Its index and data take a walk over them: they stand from the first successful call of
// datelib_identifier_list on, for the life of the process.
const datelib_zone_database* datelib_system_database();
const datelib_zone_index_entry* datelib_identifier_list(const datelib_zone_database* database, int* count);

// Returns 1 when the database has a zone of this name, else 0.
int datelib_identifier_is_valid(const char* identifier, const datelib_zone_database* database);

// Returns the name as the machine's index spells it, a text that lasts as long as the process. An unknown name is
// returned as it is.
const char* datelib_canonical_identifier(const char* identifier);

// Points *data at the zone's bytes in the database and returns 1, or returns 0 for an unknown name.
int datelib_database_seek(const unsigned char** data, const char* identifier, const datelib_zone_database* database);

// Reads the rules of a zone, which the caller frees when no time uses them any more. It returns null with a
// datelib_zone_error when the zone is unknown or its file is damaged.
datelib_timezone_info* datelib_timezone_info_read(const char* identifier, const datelib_zone_database* database,
                                                  int* error_code);
void datelib_timezone_info_free(datelib_timezone_info* info);

// Returns a copy that is the caller's, without `bc` and the location.
datelib_timezone_info* datelib_timezone_info_copy(const datelib_timezone_info* info);

// For debugging: prints the rules on the C library's standard output.
void datelib_dump_timezone_info(const datelib_timezone_info* info);

// Returns a static text for a datelib_zone_error, or for any other number.
const char* datelib_error_message(int code);

// The local type in force; null when the zone has none for that instant. Allocates nothing.
const datelib_local_type* datelib_find_local_type(const datelib_timezone_info* info, int64_t epoch,
                                                  int64_t* transition_start);

// Returns what the zone says about the instant, in a new record that the caller frees.
datelib_zone_offset* datelib_zone_offset_at(int64_t epoch, const datelib_timezone_info* info);

// Returns 1 in daylight time, 0 outside it, and -1 when the zone does not tell.
int datelib_is_dst_at(int64_t epoch, const datelib_timezone_info* info);

// Reads the machine's zone.tab into a hash table that is never freed, so call it once. It returns null when the file
// cannot be opened.
datelib_zone_tab_entry** datelib_read_zone_tab();

// The first returns the table's own entry, or null when it has none or is null. The second gives the bucket of a name.
// Case does not matter to either.
const datelib_zone_tab_entry* datelib_zone_tab_lookup(datelib_zone_tab_entry* const* table, const char* identifier);
uint32_t datelib_zone_tab_hash(const char* identifier);

// Reads a coordinate such as "+5230" and returns the place behind it, or null when there is none.
const char* datelib_parse_coordinate(const char* text, double* degrees);

// These find an abbreviation, preferably with this offset (-1 stands for any); an unknown word is looked for by offset
// and daylight flag alone. They return a static row or its zone, or null when nothing fits.
const datelib_zone_abbr* abbreviation_search(const char* word, int64_t utc_offset, int is_dst);
const char* zone_id_from_abbreviation(const char* abbr, int64_t utc_offset, int is_dst);

// Returns the static table of all abbreviations, which ends with a row whose `abbr` is null.
const datelib_zone_abbr* abbreviation_table();

// Brings the civil fields into range, applies the relative part and computes the epoch. The rules serve a value
// without a zone, which then has that zone.
void datelib_update_epoch(datelib_time* time, datelib_timezone_info* info);
// Finds the instant after the fields or the relative part of a time were changed, and makes the fields agree with it.
// In the hour that comes twice, the fields can't tell which instant is meant. So where the clock shows the same as
// after the hours, minutes, seconds and microseconds of the relative part have passed since `before` (null: nothing is
// known), that is it.
void datelib_settle(datelib_time* time, const datelib_time* before);

// Brings the civil fields into range by carrying over, so that 32 January becomes 1 February.
void datelib_normalize(datelib_time* time);
// Brings `value` into start … end - 1 by steps and adds the steps taken to `carry`.
void datelib_range_limit(int64_t start, int64_t end, int64_t step, int64_t* value, int64_t* carry);

// These set the epoch and compute the civil fields from it: in UTC, or in the time's own zone. Without a zone the
// second computes nothing.
void datelib_epoch_to_utc(datelib_time* time, int64_t epoch);
void datelib_epoch_to_local(datelib_time* time, int64_t epoch);

// Computes the civil fields from the stored epoch, in the time's zone.
void datelib_update_civil(datelib_time* time);

// Expresses the time by its zone's rules, or in UTC. It returns 0, or -1 when local time is wanted and there are no
// rules.
int datelib_apply_local(datelib_time* time, int local);

// These give the time a zone and leave its civil fields alone. The abbreviation is copied; the rules are only borrowed.
void datelib_set_offset_zone(datelib_time* time, int32_t utc_offset);
void datelib_set_abbr_zone(datelib_time* time, int32_t utc_offset, const char* abbr, int is_dst);
void datelib_set_rules_zone(datelib_time* time, datelib_timezone_info* info);

// Returns the seconds east of UTC at the stored epoch, with the daylight hour; 0 without a zone.
int32_t datelib_current_offset(const datelib_time* time);

// These return a new record that the caller frees, and leave their arguments alone. The epochs must be up to date.
datelib_relative_time* datelib_difference(const datelib_time* first, const datelib_time* second);
datelib_time* datelib_add_interval(const datelib_time* time, const datelib_relative_time* interval);
datelib_time* datelib_sub_interval(const datelib_time* time, const datelib_relative_time* interval);

// Brings the amounts of the interval into range. Negative days borrow from the months around `base`.
void datelib_relative_normalize(const datelib_time* base, datelib_relative_time* interval);

// When the sun crosses an altitude on the date of `time`: 0 it does, 1 it stays above, -1 below. Hours are of UTC and
// written for 0 only. Leaves `time` at noon with its old epoch.
int datelib_sun_rise_set(datelib_time* time, double longitude, double latitude, double altitude, int upper_limb,
                         double* rise_hours, double* set_hours, int64_t* rise, int64_t* set, int64_t* transit);

// These return the instant as a Julian day, and as days since noon of 1 January 2000.
double datelib_julian_day(int64_t epoch);
double datelib_j2000_day(int64_t epoch);

// These read a date text, which needs no NUL, freely or by a format. They always return a new time that the caller
// frees, with UNSET in the fields that the text did not give. Failure shows only in the messages, which the caller gets
// if it passes a place for them, and frees with datelib_messages_free.
datelib_time* scan_date_string(const char* text, size_t length, datelib_messages** messages,
                               const datelib_zone_database* database, datelib_zone_lookup lookup);
datelib_time* parse_by_default_format(const char* format, const char* text, size_t length, datelib_messages** messages,
                                      const datelib_zone_database* database, datelib_zone_lookup lookup);

// Reads an ISO 8601 interval, and writes only the outputs whose part the text gave. The records and the messages are
// the caller's.
void scan_iso_interval(const char* text, size_t length, datelib_time** start, datelib_time** end,
                       datelib_relative_time** period, int32_t* recurrences, datelib_messages** messages);

enum { DATELIB_KEEP_TIME = 1, DATELIB_SHARE_RULES = 2 };
// Completes a parsed time from the current one.
void fill_unset_fields(datelib_time* parsed, const datelib_time* now, int options);
// The same with shared rules, followed by datelib_settle.
void datelib_complete(datelib_time* parsed, const datelib_time* now);

// These set the civil fields to 1970-01-01 00:00:00: the first all of them, and it forgets the zone's rules; the second
// only those that are UNSET.
void datelib_time_reset_fields(datelib_time* time);
void datelib_time_reset_unset_fields(datelib_time* time);

// Frees the container with its texts. It must not be null.
void datelib_messages_free(datelib_messages* messages);

// Reads a zone at the cursor into the time, moves the cursor behind it, and returns its UTC offset without the daylight
// hour. An unknown name sets *not_found.
int64_t scan_zone(const char** cursor, int32_t* is_dst, datelib_time* time, int* not_found,
                  const datelib_zone_database* database, datelib_zone_lookup lookup);
}
