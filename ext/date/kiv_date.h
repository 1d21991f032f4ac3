// The date module as the rest of the program sees it: the clock, instants as text and back, and the zone of a request.
#pragma once

#include "Vorn/runtime/vorn_api.h"
#include "ext/date/lib/datelib.h"
#include "main/kiv_from_above.h"

struct kiv_date_globals {
    char* directive_zone; // date.timezone; null before the directives stand
    char* request_zone;   // what the script has set, or null
    vorn_array* zone_cache;
    datelib_messages* last_errors; // of the last date text that became an object, or null
    int directive_zone_valid;
};

extern "C" {

extern kiv_date_globals date_globals;

// Returns the number that idate() gives for this format character, in the default zone or in UTC; -1 for an unknown
// character.
int32_t kiv_idate(char character, int64_t epoch, int gmt);

// Returns the seconds since 1970 that a date text stands for, or -1, without a report, when it is no date.
int64_t kiv_parse_date(const char* text);

// The rules of the default zone, which belong to the module and last as long as the request. Ends the request when they
// can't be read.
datelib_timezone_info* get_timezone_info();

// Replaces the machine's zones by a newer database, which stays the caller's and must last.
void kiv_date_set_tzdb(const datelib_zone_database* database);

// These return the module's classes, which the class table owns.
vorn_class_entry* kiv_date_get_date_ce();
vorn_class_entry* kiv_date_get_immutable_ce();
vorn_class_entry* kiv_date_get_interface_ce();
vorn_class_entry* kiv_date_get_timezone_ce();
vorn_class_entry* kiv_date_get_interval_ce();
vorn_class_entry* kiv_date_get_period_ce();

// Makes an object of the class in the cell, without calling a constructor, and gives the cell back.
vval* kiv_date_instantiate(vorn_class_entry* ce, vval* cell);

// Replaces the time in a date's slot by what a NUL-terminated text says, read by the format if there is one. What the
// text leaves open comes from the present in the DateTimeZone, or without one in the default zone. 0 when the text is
// no date: the slot is null then, and a warning has said why if `report` is set.
int kiv_date_initialize(datelib_time** slot, const char* text, size_t length, const char* format, vval* zone_object,
                        int report);

// The bodies of mktime and strftime, and of their variants for UTC.
void kiv_mktime(vorn_execute_data* frame, vval* return_value, int gmt);
void kiv_strftime(vorn_execute_data* frame, vval* return_value, int gmt);
}
