/*
 * Converts dates to day numbers counted from 1970-01-01 and back, and derives shifted dates,
 * weekdays and ISO weeks from that. The arithmetic works in cycles of 400 years, after which the
 * calendar repeats, so it needs no loops and can set whole cycles aside for distant years. The
 * rest serves the time structures: a copied time gets its own abbreviation but shares its rules,
 * names are compared without regard to case, and the dump functions print the fields as they
 * stand.
 */
#include "calendar.h"

#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

// 400 * 365 + 97 leap days. It is also 20871 whole weeks, so weekdays repeat with the cycle, which
// datelib_weekday uses.
constexpr int64_t cycle_days = 146097; // 400 years

// The first index is is_leap. Column 0 is filler that lets months count from 1. A month outside 1
// to 12 is not caught where the tables are read.
constexpr int8_t month_lengths[2][13] = {
    {0, 31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31},
    {0, 31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31},
};
constexpr int16_t days_before_month[2][13] = {
    {0, 0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334},
    {0, 0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335},
};

bool is_leap(int64_t year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c & ~0x20) : c; }

int32_t to_int32(double value) { return static_cast<int32_t>(datelib_to_int64(value)); }

} // namespace

datelib_time* datelib_time_new() { return ecalloc<datelib_time>(); }

void datelib_time_free(datelib_time* time) {
    _efree(time->tz_abbr);
    _efree(time);
}

datelib_time* datelib_time_copy(const datelib_time* time) {
    datelib_time* copy = emalloc<datelib_time>();
    *copy = *time;
    // The plain copy would leave two times freeing one abbreviation.
    if (time->tz_abbr) copy->tz_abbr = _estrdup(time->tz_abbr);
    return copy;
}

void datelib_replace_abbr(datelib_time* time, const char* abbr) {
    if (time->tz_abbr && strcmp(time->tz_abbr, abbr) == 0) return;
    // Copied before the old text is freed, because `abbr` may point into it.
    char* copy = _estrdup(abbr);
    _efree(time->tz_abbr);
    time->tz_abbr = copy;
}

void datelib_time_set_abbr(datelib_time* time, const char* abbr) {
    // Formatting many instants of one zone sets the same text again and again.
    if (const char* old = time->tz_abbr) {
        size_t i = 0;
        while (abbr[i] && old[i] == upper(abbr[i])) i++;
        // Both must have ended: "CES" against a stored "CEST" is no match, but "cest" is one.
        if (!abbr[i] && !old[i]) return;
    }
    char* copy = _estrdup(abbr);
    for (char* c = copy; *c; c++) *c = upper(*c);
    _efree(time->tz_abbr);
    time->tz_abbr = copy;
}

const char* datelib_time_abbr(datelib_time* time) {
    if (!time->epoch_uptodate) datelib_update_epoch(time, nullptr);
    return time->tz_abbr;
}

int64_t datelib_time_epoch(const datelib_time* time, int* error) {
    if (error) *error = 0;
    return time->epoch;
}

// Compares the stored instants, so a time whose fields have changed needs its epoch updated first.
// Zones play no part.
int datelib_compare_times(const datelib_time* first, const datelib_time* second) {
    if (first->epoch != second->epoch) return first->epoch < second->epoch ? -1 : 1;
    if (first->microsecond != second->microsecond) return first->microsecond < second->microsecond ? -1 : 1;
    return 0;
}

datelib_relative_time* datelib_relative_new() { return ecalloc<datelib_relative_time>(); }

void datelib_relative_free(datelib_relative_time* relative) { _efree(relative); }

datelib_relative_time* datelib_relative_copy(const datelib_relative_time* relative) {
    datelib_relative_time* copy = emalloc<datelib_relative_time>();
    *copy = *relative;
    return copy;
}

datelib_zone_offset* datelib_zone_offset_new() { return ecalloc<datelib_zone_offset>(); }

void datelib_zone_offset_free(datelib_zone_offset* offset) {
    _efree(offset->abbr);
    _efree(offset);
}

int64_t datelib_day_number(int64_t year, int64_t month, int64_t day) {
    // Years begin in March, so that the leap day is a year's last and months have a common formula.
    year -= month <= 2;
    int64_t cycle = floor_div(year, 400);
    int64_t year_of_cycle = year - cycle * 400;
    // From March on, five months have 153 days, and the division spreads them as 31, 30, 31, 30,
    // 31. April gives (153 * 1 + 2) / 5 = 31 days before it.
    int64_t day_of_year = (153 * (month > 2 ? month - 3 : month + 9) + 2) / 5 + day - 1;
    int64_t day_of_cycle = year_of_cycle * 365 + year_of_cycle / 4 - year_of_cycle / 100 + day_of_year;
    // 719468 is the number of days from 1 March of year 0 to 1970-01-01. That date becomes cycle
    // 4, year 369 and day 306, so 584388 + 135080 - 719468 = 0.
    return cycle * cycle_days + day_of_cycle - 719468;
}

void datelib_date_from_day_number(int64_t number, int64_t* year, int64_t* month, int64_t* day) {
    int64_t cycle = floor_div(number, cycle_days);
    // The shift is added to the remainder, not to `number`, where it could overflow near the top
    // of the range. The rest can then exceed a cycle, hence the carry below.
    int64_t rest = number - cycle * cycle_days + 719468;
    cycle += rest / cycle_days;
    uint32_t day_of_cycle = static_cast<uint32_t>(rest % cycle_days);
    // Takes the leap days out before dividing by 365. Day 1460 is the leap day that ends year 3:
    // 1460 / 365 would give 4, but (1460 - 1) / 365 gives 3.
    uint32_t year_of_cycle = (day_of_cycle - day_of_cycle / 1460 + day_of_cycle / 36524 - day_of_cycle / 146096) / 365;
    uint32_t day_of_year = day_of_cycle - (365 * year_of_cycle + year_of_cycle / 4 - year_of_cycle / 100);
    // Month 0 is March. Day 31 gives (155 + 2) / 153 = 1, April, and then day 31 - 31 + 1 = 1.
    uint32_t march_month = (5 * day_of_year + 2) / 153;
    *day = day_of_year - (153 * march_month + 2) / 5 + 1;
    *month = march_month < 10 ? march_month + 3 : march_month - 9;
    *year = cycle * 400 + year_of_cycle + (*month <= 2);
}

void datelib_shift_date(int64_t* year, int64_t* month, int64_t* day) {
    // Whole cycles stay aside, so that no year is too far away.
    int64_t year_of_cycle = *year % 400;
    // This is the day before the month's first, so days outside the month carry over when they are
    // added: 2024-03-00 becomes 2024-02-29.
    int64_t first = datelib_day_number(year_of_cycle, *month, 1) - 1;
    int64_t shifted;
    datelib_date_from_day_number(add_capped(*day, first), &shifted, month, day);
    *year = add_capped(*year - year_of_cycle, shifted);
}

int64_t datelib_weekday(int64_t year, int64_t month, int64_t day) {
    int64_t first = datelib_day_number(year % 400, month, 1);
    // Day number 0 has to give 4, with Sunday as 0, and `first` belongs to day 1, hence the 3.
    // Reducing the day beforehand keeps the sum from overflowing.
    return floor_mod(first + 3 + day % 7, 7); // 1970-01-01 was a Thursday
}

int64_t datelib_iso_weekday(int64_t year, int64_t month, int64_t day) {
    int64_t weekday = datelib_weekday(year, month, day);
    return weekday ? weekday : 7;
}

int64_t datelib_year_day(int64_t year, int64_t month, int64_t day) {
    return day + days_before_month[is_leap(year)][month] - 1;
}

int64_t datelib_month_days(int64_t year, int64_t month) { return month_lengths[is_leap(year)][month]; }

void datelib_iso_week(int64_t year, int64_t month, int64_t day, int64_t* week, int64_t* week_year) {
    datelib_iso_date(year, month, day, week_year, week, nullptr);
}

int64_t datelib_iso_date(int64_t year, int64_t month, int64_t day, int64_t* week_year, int64_t* week,
                         int64_t* weekday) {
    int64_t own_weekday = datelib_iso_weekday(year, month, day);
    // A week belongs to the year that has its Thursday.
    int64_t thursday = day + 4 - own_weekday;
    // 2021-01-01 is a Friday, weekday 5, so its Thursday is day 0, which shifts to 2020-12-31.
    // Year day 365 / 7 + 1 makes it week 53 of 2020.
    datelib_shift_date(&year, &month, &thursday);
    *week_year = year;
    *week = datelib_year_day(year, month, thursday) / 7 + 1;
    if (weekday) *weekday = own_weekday;
    return own_weekday;
}

int64_t datelib_iso_week_day_number(int64_t week_year, int64_t week, int64_t weekday) {
    int64_t first = datelib_weekday(week_year, 1, 1);
    int64_t days = mul_capped(add_capped(week, -1), 7);
    // The result counts from 1 January as 0. 2021 began on a Friday, 5, so its first week starts
    // after that day: week 1, weekday 1 gives 0 + 1 + (7 - 5) = 3, which is 4 January.
    return add_capped(add_capped(days, weekday), first <= 4 ? -first : 7 - first);
}

void datelib_date_from_iso_week(int64_t week_year, int64_t week, int64_t weekday, int64_t* year, int64_t* month,
                                int64_t* day) {
    int64_t number = datelib_iso_week_day_number(week_year, week, weekday);
    *year = week_year;
    *month = 1;
    *day = add_capped(number, 1);
    datelib_shift_date(year, month, day);
}

int datelib_time_is_valid(int64_t hour, int64_t minute, int64_t second) {
    return hour >= 0 && hour <= 23 && minute >= 0 && minute <= 59 && second >= 0 && second <= 59;
}

int datelib_date_is_valid(int64_t year, int64_t month, int64_t day) {
    // The month is tested first, because datelib_month_days indexes a table with it.
    return month >= 1 && month <= 12 && day >= 1 && day <= datelib_month_days(year, month);
}

int datelib_compare_nocase(const char* a, const char* b) {
    if (a == b) return 0;
    size_t i = 0;
    for (; a[i] && b[i]; i++) {
        if (int difference = datelib_lower(a[i]) - datelib_lower(b[i])) return difference;
    }
    // At least one text has ended. What is left of the longer one gives the result its sign, and
    // equal texts give 0.
    return a[i] ? static_cast<int>(strlen(a + i)) : -static_cast<int>(strlen(b + i));
}

int datelib_compare_nocase_n(const char* a, const char* b, size_t n) {
    if (a == b) return 0;
    size_t i = 0;
    for (; i < n && a[i] && b[i]; i++) {
        if (int difference = datelib_lower(a[i]) - datelib_lower(b[i])) return difference;
    }
    // Both rests are measured within n, so texts that agree in n characters are equal whatever
    // follows: "Asia/Tokyo" and "Asia/" with n 5 give 0.
    return static_cast<int>(strnlen(a + i, n - i)) - static_cast<int>(strnlen(b + i, n - i));
}

int64_t datelib_to_int64(double value) {
    if (value != value) return 0;
    // The bound is 2^63, as INT64_MAX has no exact double. Casting a value outside the range would
    // be undefined.
    if (value >= 9223372036854775808.0) return INT64_MAX;
    if (value <= -9223372036854775808.0) return INT64_MIN;
    return static_cast<int64_t>(value);
}

void datelib_hours_to_hms(double value, int32_t* hours, int32_t* minutes, int32_t* seconds) {
    // Rounding goes towards zero and only the hours carry the sign: -3.5 gives -3 hours, 30
    // minutes and 0 seconds.
    bool ahead = value > 0;
    *hours = to_int32(ahead ? floor(value) : ceil(value));
    double rest = value - *hours;
    *minutes = to_int32(ahead ? floor(rest * 60) : -ceil(rest * 60));
    double minute_part = static_cast<float>(*minutes) / 60.0f;
    *seconds = to_int32(ahead ? (rest - minute_part) * 3600 : -(rest + minute_part) * 3600);
}

void datelib_hms_to_hours(int32_t hours, int32_t minutes, int32_t seconds, double* value) {
    double rest = minutes / 60.0 + seconds / 3600.0;
    *value = hours > 0 ? hours + rest : hours - rest;
}

namespace {

// int64_t needn't be long long, which %lld expects.
typedef long long wide;

void dump_day_of(const datelib_relative_time* relative) {
    if (relative->first_last_day_of == DATELIB_FIRST_DAY_OF) printf(" / first day of");
    if (relative->first_last_day_of == DATELIB_LAST_DAY_OF) printf(" / last day of");
}

void dump_amounts(const datelib_relative_time* relative) {
    printf("%3lldY %3lldM %3lldD / %3lldH %3lldM %3lldS", wide(relative->y), wide(relative->m), wide(relative->d),
           wide(relative->h), wide(relative->i), wide(relative->s));
}

} // namespace

void datelib_dump_time(const datelib_time* time, int options) {
    if (options & DATELIB_DUMP_TYPE) printf("TYPE: %d ", static_cast<int>(time->zone_type));
    // The sign is printed apart, since %04lld would count it in the width: year -5 shows as -0005,
    // not -005.
    printf("TS: %lld | %s%04lld-%02lld-%02lld %02lld:%02lld:%02lld", wide(time->epoch), time->year < 0 ? "-" : "",
           time->year < 0 ? -wide(time->year) : wide(time->year), wide(time->month), wide(time->day), wide(time->hour),
           wide(time->minute), wide(time->second));
    if (time->microsecond > 0) printf(" 0.%06lld", wide(time->microsecond));
    if (time->is_localtime) {
        const char* daylight = time->is_dst == 1 ? " (DST)" : "";
        const char* abbr = time->tz_abbr ? time->tz_abbr : "";
        if (time->zone_type == DATELIB_ZONE_OFFSET) printf(" GMT %05d%s", time->utc_offset, daylight);
        if (time->zone_type == DATELIB_ZONE_ABBR) printf(" %s %05d%s", abbr, time->utc_offset, daylight);
        if (time->zone_type == DATELIB_ZONE_ID) {
            if (time->tz_abbr) printf(" %s", abbr);
            if (time->tz_info) printf(" %s", time->tz_info->name);
        }
    }
    const datelib_relative_time* relative = &time->relative;
    if ((options & DATELIB_DUMP_RELATIVE) && time->have_relative) {
        dump_amounts(relative);
        if (relative->us) printf(" 0.%06lld", wide(relative->us));
        dump_day_of(relative);
        if (relative->have_weekday_relative) printf(" / %d.%d", relative->weekday, relative->weekday_behavior);
        if (relative->have_special_relative) {
            if (relative->special_type == DATELIB_SPECIAL_WEEKDAYS) {
                printf(" / %lld weekday", wide(relative->special_amount));
            }
            if (relative->special_type == DATELIB_SPECIAL_WEEKDAY_OF_MONTH) printf(" / x y of z month");
            if (relative->special_type == DATELIB_SPECIAL_LAST_WEEKDAY) printf(" / last y of z month");
        }
    }
    putchar('\n');
}

void datelib_dump_relative(const datelib_relative_time* relative) {
    dump_amounts(relative);
    printf(" (days: %lld)%s", wide(relative->days), relative->invert ? " inverted" : "");
    dump_day_of(relative);
    putchar('\n');
}
