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

int32_t kiv_idate(char character, int64_t epoch, int gmt); // -1: no such character
int64_t kiv_parse_date(const char* text);                  // -1: it isn't a date

// The rules of the default zone, which belong to the module and last as long as the request. Ends the request when they
// can't be read.
datelib_timezone_info* get_timezone_info();

// Replaces the machine's zones by a newer database, which stays the caller's and must last.
void kiv_date_set_tzdb(const datelib_zone_database* database);

// The bodies of mktime and strftime, and of their variants for UTC.
void kiv_mktime(vorn_execute_data* frame, vval* return_value, int gmt);
void kiv_strftime(vorn_execute_data* frame, vval* return_value, int gmt);
}
