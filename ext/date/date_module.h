// What the files of the date module share.
#pragma once

#include "ext/date/lib/zone_file.h"
#include "kiv_date.h"

// Declares what the date sources use from one another: the zone database and its per-request
// cache, the formatters, the instant type and the handlers of the script functions. Zone rules are
// looked up by identifier through the cache, which is open only between date_open_zone_cache and
// date_close_zone_cache. The handlers are bound to script names by the table in date_module.cpp,
// and some of them by a class's method table too.
const datelib_zone_database* date_zone_database();
// Takes the database from the caller, so a caller that has already fetched it works with the same
// one throughout.
const char* date_default_zone_name(const datelib_zone_database* database);
bool date_zone_database_is_external();

// The rules of a zone, read once in a request; null when there is no such zone.
datelib_timezone_info* date_zone_cache_get(const char* identifier, const datelib_zone_database* database,
                                           int* error_code);
// The cache lookup in the form that the date scanner takes as an argument. A zone named in a
// scanned text is thus found through the request's cache, which must be open by then.
inline constexpr datelib_zone_lookup date_zone_lookup_callback = date_zone_cache_get;

void date_open_zone_cache(); // for the request that starts
void date_close_zone_cache();

// Called when a script sets date.timezone to a zone that the database doesn't know; the value is
// kept all the same.
void date_warn_of_directive_zone(const char* value);

extern const char* const date_day_names[7];    // from Sunday
// Has 13 entries so that a month's number is its index: 1 is January, and index 0 stands for no
// month.
extern const char* const date_month_names[13]; // from 1

// The civil fields of the time must be up to date.
vorn_string* date_format_engine(std::string_view format, const datelib_time* time, bool local);
// The record is only read. An unbuilt object has to be turned away before the call, as
// fn_date_interval_format does with date_check_built.
vorn_string* date_interval_format(std::string_view format, const datelib_relative_time& interval);

// An instant in the default zone, or in UTC. It owns nothing; what changes `time` may give it an abbreviation to free.
struct date_instant {
    datelib_time time{};
    // The abbreviation is a literal, so there is nothing to free here.
    datelib_zone_moment zone{0, 0, "GMT", 0};

    // With the epoch alone the default zone applies, and false as second argument selects UTC.
    // Being explicit, it keeps a bare integer from turning into an instant unnoticed.
    explicit date_instant(int64_t epoch, bool local = true);
};

// Appends the counts and texts of a reader's messages to an array.
void date_add_parse_errors(vval* to, const datelib_messages* messages);

// Scripts see these numbers as the SUNFUNCS_RET_ constants, so changing one changes what existing
// scripts ask for. The enum is unscoped, which lets its values convert to integers when they are
// registered.
enum date_sun_result : int64_t { SUNFUNCS_RET_TIMESTAMP = 0, SUNFUNCS_RET_STRING = 1, SUNFUNCS_RET_DOUBLE = 2 };

// The handlers share one signature, which the function tables rely on: arguments are read from the
// frame and the result goes into return_value. A new one needs its declaration here and an entry
// in a table.
void fn_strtotime(vorn_execute_data* frame, vval* return_value);
void fn_date(vorn_execute_data* frame, vval* return_value);
void fn_idate(vorn_execute_data* frame, vval* return_value);
void fn_gmdate(vorn_execute_data* frame, vval* return_value);
void fn_mktime(vorn_execute_data* frame, vval* return_value);
void fn_gmmktime(vorn_execute_data* frame, vval* return_value);
void fn_checkdate(vorn_execute_data* frame, vval* return_value);
void fn_strftime(vorn_execute_data* frame, vval* return_value);
void fn_gmstrftime(vorn_execute_data* frame, vval* return_value);
void fn_time(vorn_execute_data* frame, vval* return_value);
void fn_localtime(vorn_execute_data* frame, vval* return_value);
void fn_getdate(vorn_execute_data* frame, vval* return_value);
void fn_date_create(vorn_execute_data* frame, vval* return_value);
void fn_date_create_immutable(vorn_execute_data* frame, vval* return_value);
void fn_date_create_from_format(vorn_execute_data* frame, vval* return_value);
void fn_date_create_immutable_from_format(vorn_execute_data* frame, vval* return_value);
void fn_date_parse(vorn_execute_data* frame, vval* return_value);
void fn_date_parse_from_format(vorn_execute_data* frame, vval* return_value);
void fn_date_get_last_errors(vorn_execute_data* frame, vval* return_value);
void fn_date_format(vorn_execute_data* frame, vval* return_value);
void fn_date_modify(vorn_execute_data* frame, vval* return_value);
void fn_date_add(vorn_execute_data* frame, vval* return_value);
void fn_date_sub(vorn_execute_data* frame, vval* return_value);
void fn_date_timezone_get(vorn_execute_data* frame, vval* return_value);
void fn_date_timezone_set(vorn_execute_data* frame, vval* return_value);
void fn_date_offset_get(vorn_execute_data* frame, vval* return_value);
void fn_date_diff(vorn_execute_data* frame, vval* return_value);
void fn_date_time_set(vorn_execute_data* frame, vval* return_value);
void fn_date_date_set(vorn_execute_data* frame, vval* return_value);
void fn_date_isodate_set(vorn_execute_data* frame, vval* return_value);
void fn_date_timestamp_set(vorn_execute_data* frame, vval* return_value);
void fn_date_timestamp_get(vorn_execute_data* frame, vval* return_value);
void fn_timezone_open(vorn_execute_data* frame, vval* return_value);
void fn_timezone_name_get(vorn_execute_data* frame, vval* return_value);
void fn_timezone_name_from_abbr(vorn_execute_data* frame, vval* return_value);
void fn_timezone_offset_get(vorn_execute_data* frame, vval* return_value);
void fn_timezone_transitions_get(vorn_execute_data* frame, vval* return_value);
void fn_timezone_location_get(vorn_execute_data* frame, vval* return_value);
void fn_timezone_identifiers_list(vorn_execute_data* frame, vval* return_value);
void fn_timezone_abbreviations_list(vorn_execute_data* frame, vval* return_value);
void fn_timezone_version_get(vorn_execute_data* frame, vval* return_value);
void fn_date_interval_create_from_date_string(vorn_execute_data* frame, vval* return_value);
// Works for a call with the object as first argument and for a method call, where the object comes
// from the frame.
void fn_date_interval_format(vorn_execute_data* frame, vval* return_value);
void fn_date_default_timezone_set(vorn_execute_data* frame, vval* return_value);
void fn_date_default_timezone_get(vorn_execute_data* frame, vval* return_value);
void fn_date_sunrise(vorn_execute_data* frame, vval* return_value);
void fn_date_sunset(vorn_execute_data* frame, vval* return_value);
void fn_date_sun_info(vorn_execute_data* frame, vval* return_value);
