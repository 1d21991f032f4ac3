// The reader of free-form date texts: a longest-match scanner over the forms that people write. Each form has an action
// that reads the token's copy field by field. Of two forms that match the same text, the one listed first wins.

#include "datelib_read.h"

#include <initializer_list>

namespace {

constexpr datelib_report SECOND_TIME{515, "Double time specification"};
constexpr datelib_report SECOND_DATE{516, "Double date specification"};
constexpr datelib_report UNEXPECTED_CHARACTER{517, "Unexpected character"};
constexpr datelib_report EMPTY_STRING{518, "Empty string"};

struct date_scanner {
    const char* buffer; // the trimmed text and the zero bytes behind it
    const char* cursor;
    const char* token; // where the current token began
    datelib_messages* messages;
    datelib_time* time;
    const datelib_zone_database* database;
    datelib_zone_lookup lookup;
};

// No form reads further than this behind the end of the text.
constexpr size_t LOOKAHEAD = 33;

void scan_add_error(date_scanner* s, datelib_report report) {
    datelib_add_error(s->messages, report, size_t(s->token - s->buffer), *s->token);
}

void scan_add_warning(date_scanner* s, datelib_report report) {
    datelib_add_warning(s->messages, report, size_t(s->token - s->buffer), *s->token);
}

// Steps that forms share. One that returns false has reported why the form ends there.

bool claim_date(date_scanner* s) {
    if (s->time->have_date) {
        scan_add_error(s, SECOND_DATE);
        return false;
    }
    s->time->have_date = 1;
    return true;
}

bool claim_time(date_scanner* s) {
    if (s->time->have_time) {
        scan_add_error(s, SECOND_TIME);
        return false;
    }
    clear_time_of_day(s->time);
    s->time->have_time = 1;
    return true;
}

bool claim_zone(date_scanner* s) {
    const uint32_t before = s->time->have_zone++;
    if (before == 1) scan_add_warning(s, REPORT_SECOND_ZONE);
    if (before > 1) scan_add_error(s, REPORT_MORE_ZONES);
    return before == 0;
}

void read_zone(date_scanner* s, const char** text) {
    int not_found;
    s->time->utc_offset = int32_t(scan_zone(text, &s->time->is_dst, s->time, &not_found, s->database, s->lookup));
    if (not_found) scan_add_error(s, REPORT_UNKNOWN_ZONE);
}

void read_zone_tail(date_scanner* s, const char** text) {
    if (**text) read_zone(s, text);
}

void read_year(date_scanner* s, const char** text) {
    int digits;
    const int64_t year = scan_number(text, 4, &digits);
    s->time->year = two_digit_year(year, digits);
}

void read_month_day(date_scanner* s, const char** text) {
    s->time->month = scan_number(text, 2);
    s->time->day = scan_number(text, 2);
}

bool at_separator(const char* text) { return *text == ':' || *text == '.'; }

// Hour, minute and, when there is one, second.
void read_time_of_day(date_scanner* s, const char** text) {
    s->time->hour = scan_number(text, 2);
    if (at_separator(*text)) s->time->minute = scan_number(text, 2);
    if (at_separator(*text)) s->time->second = scan_number(text, 2);
}

void read_meridian(date_scanner* s, const char** text) { s->time->hour += scan_meridian(text, s->time->hour); }

void iso_date(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->year = scan_signed_number(&text, 4);
    read_month_day(s, &text);
}

void short_date(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_year(s, &text);
    read_month_day(s, &text);
}

void slash_date(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_month_day(s, &text);
    if (*text == '/') read_year(s, &text);
}

void dotted_date(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->day = scan_number(&text, 2);
    s->time->month = scan_number(&text, 2);
    read_year(s, &text);
}

void year_month(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_year(s, &text);
    s->time->month = scan_number(&text, 2);
    s->time->day = 1;
}

// The day stays a day of January, however large, until the epoch is computed.
void year_day_of_year(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_year(s, &text);
    s->time->month = 1;
    s->time->day = scan_number(&text, 3);
}

void week_number_date(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_year(s, &text);
    const int64_t week = scan_number(&text, 2);
    const int64_t weekday = scan_number(&text, 1);
    s->time->month = s->time->day = 1;
    s->time->have_relative = 1;
    s->time->relative.d = datelib_iso_week_day_number(s->time->year, week, weekday == UNSET ? 1 : weekday);
}

// "2008" is a time of day at first; after a time it is the year.
void four_digits(date_scanner* s, const char* text) {
    datelib_time* time = s->time;
    if (time->have_time > 1) {
        scan_add_error(s, SECOND_TIME);
    } else if (time->have_time) {
        time->year = scan_number(&text, 4);
        time->have_time = 2;
    } else {
        time->hour = scan_number(&text, 2);
        time->minute = scan_number(&text, 2);
        time->second = 0;
        time->have_time = 1;
    }
}

void year_only(date_scanner* s, const char* text) { s->time->year = scan_number(&text, 4); }

void time12(date_scanner* s, const char* text) {
    if (!claim_time(s)) return;
    read_time_of_day(s, &text);
    if (at_separator(text)) s->time->microsecond = scan_fraction(&text);
    read_meridian(s, &text);
}

void time24(date_scanner* s, const char* text) {
    if (!claim_time(s)) return;
    read_time_of_day(s, &text);
    if (*text == '.') s->time->microsecond = scan_fraction(&text);
}

void time24_compact(date_scanner* s, const char* text) {
    if (!claim_time(s)) return;
    s->time->hour = scan_number(&text, 2);
    s->time->minute = scan_number(&text, 2);
    s->time->second = scan_number(&text, 2);
}

// Seconds are a relative amount from 1970-01-01 00:00:00 UTC. A fraction always counts forward, as it does in the epoch
// and microsecond of a time before 1970.
void epoch_seconds(date_scanner* s, const char* text) {
    datelib_time* time = s->time;
    time->year = time->month = time->day = 0;
    time->have_date = 0;
    clear_time_of_day(time);
    time->have_relative = 1;
    if (!claim_zone(s)) return;
    time->year = 1970;
    time->month = time->day = 1;
    time->relative.s = add_capped(time->relative.s, scan_signed_number(&text, 24));
    if (*text == '.') time->relative.us = scan_number(&text, 6);
    time->utc_offset = time->is_dst = 0;
    time->is_localtime = 1;
    time->zone_type = DATELIB_ZONE_OFFSET;
}

void zone_text(date_scanner* s, const char* text) {
    if (claim_zone(s)) read_zone(s, &text);
}

void iso_datetime(date_scanner* s, const char* text) {
    if (!claim_time(s) || !claim_date(s)) return;
    read_year(s, &text);
    read_month_day(s, &text);
    s->time->hour = scan_number(&text, 2);
    s->time->minute = scan_number(&text, 2);
    s->time->second = scan_number(&text, 2);
    if (*text == '.') s->time->microsecond = scan_fraction(&text);
    read_zone_tail(s, &text);
}

// "20080807T93045": five digits that only make sense with an hour of one.
void iso_datetime_short_hour(date_scanner* s, const char* text) {
    if (!claim_time(s) || !claim_date(s)) return;
    read_year(s, &text);
    read_month_day(s, &text);
    s->time->hour = scan_number(&text, 1);
    s->time->minute = scan_number(&text, 2);
    s->time->second = scan_number(&text, 2);
}

void log_datetime(date_scanner* s, const char* text) {
    if (!claim_time(s) || !claim_date(s)) return;
    s->time->day = scan_number(&text, 2);
    s->time->month = scan_month(&text);
    read_year(s, &text);
    s->time->hour = scan_number(&text, 2);
    s->time->minute = scan_number(&text, 2);
    s->time->second = scan_number(&text, 2);
    read_zone_tail(s, &text);
}

void month_day_time(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->month = scan_month(&text);
    s->time->day = scan_number(&text, 2);
    if (!claim_time(s)) return;
    read_time_of_day(s, &text);
    read_zone_tail(s, &text);
}

void month_day_time12(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->month = scan_month(&text);
    s->time->day = scan_number(&text, 2);
    if (!claim_time(s)) return;
    read_time_of_day(s, &text);
    read_meridian(s, &text);
}

void month_only(date_scanner* s, const char* text) {
    if (claim_date(s)) s->time->month = scan_month_word(&text);
}

void month_year(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->month = scan_month(&text);
    read_year(s, &text);
    s->time->day = 1;
}

void year_month_word(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_year(s, &text);
    s->time->month = scan_month(&text);
    s->time->day = 1;
}

void day_month_year(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->day = scan_number(&text, 2);
    skip_day_suffix(&text);
    s->time->month = scan_month(&text);
    if (*text) read_year(s, &text);
}

void month_day_year(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    s->time->month = scan_month(&text);
    s->time->day = scan_number(&text, 2);
    read_year(s, &text);
}

void year_mon_day(date_scanner* s, const char* text) {
    if (!claim_date(s)) return;
    read_year(s, &text);
    s->time->month = scan_month(&text);
    s->time->day = scan_number(&text, 2);
}

void weekday_name(date_scanner* s, const char* text) {
    datelib_relative_time& relative = s->time->relative;
    clear_time_of_day(s->time);
    s->time->have_relative = relative.have_weekday_relative = 1;
    relative.weekday = scan_unit_word(&text)->multiplier;
    if (relative.weekday_behavior != DATELIB_WEEKDAY_OF_WEEK) relative.weekday_behavior = DATELIB_WEEKDAY_FROM_TODAY;
}

void signed_amount_unit(date_scanner* s, const char* text) {
    s->time->have_relative = 1;
    const int64_t amount = scan_signed_number(&text, 24);
    skip_blanks(&text);
    apply_relative_unit(&text, amount, DATELIB_WEEKDAY_FROM_TODAY, s->time);
}

void ordinal_unit(date_scanner* s, const char* text) {
    s->time->have_relative = 1;
    int32_t behavior = 0;
    const int64_t amount = scan_relative_text(&text, &behavior);
    skip_blanks(&text);
    apply_relative_unit(&text, amount, behavior, s->time);
}

// A weekday beside "next week" is meant as that day of that week.
void ordinal_week(date_scanner* s, const char* text) {
    ordinal_unit(s, text);
    datelib_relative_time& relative = s->time->relative;
    relative.weekday_behavior = DATELIB_WEEKDAY_OF_WEEK;
    if (!relative.have_weekday_relative) {
        relative.have_weekday_relative = 1;
        relative.weekday = 1;
    }
}

void ordinal_weekday_of_month(date_scanner* s, const char* text) {
    datelib_relative_time& relative = s->time->relative;
    s->time->have_relative = relative.have_special_relative = 1;
    int32_t behavior = 0;
    const int64_t amount = scan_relative_text(&text, &behavior);
    skip_blanks(&text);
    if (amount > 0) {
        relative.special_type = DATELIB_SPECIAL_WEEKDAY_OF_MONTH;
        behavior = DATELIB_WEEKDAY_FROM_TODAY;
    } else {
        relative.special_type = DATELIB_SPECIAL_LAST_WEEKDAY;
    }
    apply_relative_unit(&text, amount, behavior, s->time);
}

void month_edge_day(date_scanner* s, const char* text) {
    s->time->have_relative = 1;
    s->time->relative.first_last_day_of = *text == 'l' || *text == 'L' ? DATELIB_LAST_DAY_OF : DATELIB_FIRST_DAY_OF;
}

void ago(date_scanner* s, const char*) {
    datelib_relative_time& relative = s->time->relative;
    for (int64_t* amount :
         {&relative.y, &relative.m, &relative.d, &relative.h, &relative.i, &relative.s, &relative.us}) {
        *amount = multiply_capped(*amount, -1);
    }
    relative.weekday = relative.weekday ? -relative.weekday : -7;
    if (relative.have_special_relative && relative.special_type == DATELIB_SPECIAL_WEEKDAYS) {
        relative.special_amount = multiply_capped(relative.special_amount, -1);
    }
}

// "back of 7" is a quarter past the hour, "front of 7" a quarter to it.
void quarter_of_hour(date_scanner* s, const char* text) {
    const bool past = *text == 'b' || *text == 'B';
    clear_time_of_day(s->time);
    s->time->have_time = 1;
    s->time->hour = scan_number(&text, 2);
    if (*text) read_meridian(s, &text);
    s->time->minute = past ? 15 : 45;
    if (!past) --s->time->hour;
}

void now(date_scanner*, const char*) {}

void noon(date_scanner* s, const char*) {
    clear_time_of_day(s->time);
    s->time->have_time = 1;
    s->time->hour = 12;
}

void today(date_scanner* s, const char*) { clear_time_of_day(s->time); }

void tomorrow(date_scanner* s, const char*) {
    clear_time_of_day(s->time);
    s->time->have_relative = 1;
    s->time->relative.d = 1;
}

void yesterday(date_scanner* s, const char*) {
    clear_time_of_day(s->time);
    s->time->have_relative = 1;
    s->time->relative.d = -1;
}

typedef void (*date_form)(date_scanner* s, const char* text);

// Signs that lead to no number. The whole run is one token, since looking at it again from each sign would take
// quadratic time; only the last one may still begin an offset or a date.
date_form skip_signs(date_scanner* s) {
    const char* last = s->cursor - 1;
    if (s->token == last) {
        scan_add_error(s, UNEXPECTED_CHARACTER);
    } else {
        for (; s->token < last; ++s->token) scan_add_error(s, UNEXPECTED_CHARACTER);
        s->cursor = last;
    }
    return nullptr;
}

// Finds the longest token at the cursor and steps over it. The form is null for a byte that is to be skipped.
date_form next_token(date_scanner* s) {
    const char* marker;
    /*!re2c
    re2c:define:YYCTYPE = "unsigned char";
    re2c:define:YYCURSOR = s->cursor;
    re2c:define:YYMARKER = marker;
    re2c:yyfill:enable = 0;

    blank = [ \t];
    seps = [ \t.-]*;
    digit = [0-9];

    year4 = digit{4};
    year14 = digit{1,4};
    month2 = "0" digit | "1" [0-2];
    month = digit | month2;
    day2 = [0-2] digit | "3" [01];
    day = digit | day2;
    day_of_year = "00" [1-9] | "0" [1-9] digit | [12] digit digit | "3" [0-5] digit | "36" [0-6];
    week = "0" [1-9] | [1-4] digit | "5" [0-3];
    hour24_2 = [01] digit | "2" [0-4];
    hour24 = digit | hour24_2;
    hour12 = "0"? [1-9] | "1" [0-2];
    minute2 = [0-5] digit;
    minute = digit | minute2;
    second2 = minute2 | "60";
    second = digit | second2;
    fraction = "." digit+;
    meridian = [aApP] "."? [mM] "."? [\000 \t];

    day_suffix = "st" | "nd" | "rd" | "th";
    after_day = [ \t.,dhnrst]+;
    month_abbr = 'jan' | 'feb' | 'mar' | 'apr' | 'may' | 'jun' | 'jul' | 'aug' | 'sep' | 'sept' | 'oct' | 'nov' | 'dec';
    month_name = month_abbr | 'january' | 'february' | 'march' | 'april' | 'june' | 'july' | 'august' | 'september'
               | 'october' | 'november' | 'december';
    month_word = month_name | "I" | "II" | "III" | "IV" | "V" | "VI" | "VII" | "VIII" | "IX" | "X" | "XI" | "XII";

    zone_offset = "GMT"? [+-] hour24 ":"? minute?;
    zone = zone_offset | "("? [a-zA-Z]{1,6} ")"? | [A-Z] [a-z]+ ([_/-] [a-zA-Z]+)+ | "Etc/GMT" [+-] digit{1,2};

    weekday = 'mon' | 'monday' | 'tue' | 'tuesday' | 'wed' | 'wednesday' | 'thu' | 'thursday' | 'fri' | 'friday'
            | 'sat' | 'saturday' | 'sun' | 'sunday';
    micro = "\xC2\xB5" 's' | "\xC2\xB5" 'sec' 's'? | 'usec' 's'? | 'microsecond' 's'?;
    milli = 'ms' | 'msec' 's'? | 'millisecond' 's'?;
    unit_but_week = micro | milli | ('sec' | 'second' | 'min' | 'minute' | 'hour' | 'day' | 'fortnight' | 'forthnight'
                  | 'month' | 'year' | 'weekday') 's'? | 'weeks' | weekday;
    unit = unit_but_week | 'week';
    ordinal = 'first' | 'next' | 'second' | 'third' | 'fourth' | 'fifth' | 'sixth' | 'seventh' | 'eight' | 'eighth'
            | 'ninth' | 'tenth' | 'eleventh' | 'twelfth' | 'last' | 'previous' | 'this';

    'now'                                                   { return now; }
    'noon'                                                  { return noon; }
    'midnight' | 'today'                                    { return today; }
    'tomorrow'                                              { return tomorrow; }
    'yesterday'                                             { return yesterday; }
    'ago'                                                   { return ago; }

    "@" "-"? digit+ ("." digit{6})?                         { return epoch_seconds; }

    ('first' | 'last') blank 'day' blank 'of'               { return month_edge_day; }
    ('back' | 'front') blank 'of' blank hour24 (blank* meridian)? { return quarter_of_hour; }
    ordinal blank+ weekday blank+ 'of'                      { return ordinal_weekday_of_month; }
    ('next' | 'last' | 'previous' | 'this') blank+ 'week'   { return ordinal_week; }
    ordinal blank+ unit_but_week                            { return ordinal_unit; }
    ([+-]+ blank*)? digit{1,13} blank* unit                 { return signed_amount_unit; }
    weekday | 'weekday' 's'?                                { return weekday_name; }

    hour12 ([:.] minute2 ([:.] second2)?)? blank* meridian  { return time12; }
    hour12 ":" minute2 ":" second2 [:.] digit+ meridian     { return time12; }
    't'? hour24 [:.] minute ([:.] second fraction?)?        { return time24; }
    't'? hour24_2 minute2 second2                           { return time24_compact; }

    hour24_2 minute2                                        { return four_digits; }
    year4                                                   { return year_only; }
    [+-]? year4 "-" month2 "-" day2                         { return iso_date; }
    year4 "/" month "/" day                                 { return iso_date; }
    year14 "-" month "-" day                                { return short_date; }
    month "/" day ("/" year14)?                             { return slash_date; }
    day [.\t-] month [.-] year4                             { return dotted_date; }
    day "\t" month "." digit{2}                             { return dotted_date; }
    year4 month2 day2                                       { return iso_date; }
    year4 "-" month                                         { return year_month; }
    year4 "."? day_of_year                                  { return year_day_of_year; }
    year4 "-"? "W" week ("-"? [0-7])?                       { return week_number_date; }

    year4 "-" month "-" day "T" hour24 ":" minute ":" second { return iso_datetime; }
    year4 "-" month2 "-" day2 "T" hour24_2 ":" minute2 ":" second2 fraction zone_offset? { return iso_datetime; }
    year4 month2 day2 't' hour24_2 minute2 second           { return iso_datetime; }
    year4 month2 day2 't' digit minute2 second2             { return iso_datetime_short_hour; }
    day "/" month_abbr "/" year4 ":" hour24_2 ":" minute2 ":" second2 blank+ zone_offset { return log_datetime; }
    month_word seps day after_day hour24 [:.] minute ([:.] second (" "* zone)?)? { return month_day_time; }
    month_word seps day after_day hour12 [:.] minute2 ([:.] second2)? blank* meridian { return month_day_time12; }

    month_name                                              { return month_only; }
    month_word seps year4                                   { return month_year; }
    year4 seps month_word                                   { return year_month_word; }
    day day_suffix? seps month_word (seps year14)?          { return day_month_year; }
    month_word seps day ("\000" | after_day year14?)        { return month_day_year; }
    (digit{3,4} | "3" [2-9] | [4-9] digit) "-" month_abbr "-" day2 { return year_mon_day; }

    zone                                                    { return zone_text; }

    [+-]+                                                   { return skip_signs(s); }
    [ \t,.\n\000]                                           { return nullptr; }
    *                                                       { scan_add_error(s, UNEXPECTED_CHARACTER); return nullptr; }
    */
}

} // namespace

datelib_time* scan_date_string(const char* text, size_t length, datelib_messages** messages,
                               const datelib_zone_database* database, datelib_zone_lookup lookup) {
    date_scanner s{};
    s.messages = datelib_messages_new();
    s.time = datelib_time_new_unset();
    s.database = database;
    s.lookup = lookup;

    trim_text(&text, &length);
    if (!length) {
        datelib_add_error(s.messages, EMPTY_STRING, 0, 0);
        datelib_messages_hand_over(s.messages, messages);
        return s.time;
    }
    s.time->relative.days = UNSET;

    char* buffer = static_cast<char*>(_emalloc(length + LOOKAHEAD));
    memcpy(buffer, text, length);
    memset(buffer + length, 0, LOOKAHEAD);
    s.buffer = s.cursor = buffer;

    // The zero byte at the end of the text is read too: some forms end with it.
    while (s.token = s.cursor, s.cursor <= buffer + length) {
        const date_form form = next_token(&s);
        if (!form) continue;
        char* token = token_copy(s.token, s.cursor);
        form(&s, token);
        _efree(token);
    }

    const datelib_time& time = *s.time;
    if (time.have_time && !datelib_time_is_valid(time.hour, time.minute, time.second)) {
        scan_add_warning(&s, REPORT_INVALID_TIME);
    }
    if (time.have_date && !datelib_date_is_valid(time.year, time.month, time.day)) {
        scan_add_warning(&s, REPORT_INVALID_DATE);
    }
    _efree(buffer);
    datelib_messages_hand_over(s.messages, messages);
    return s.time;
}
