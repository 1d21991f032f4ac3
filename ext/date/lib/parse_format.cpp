// Reading a date text by an explicit format: format and text are walked side by side, one format character at a time.

#include "datelib_read.h"

namespace {

// Reported as a warning when the format holds a '+'. TRAILING_DATA has the same text but is an
// error.
constexpr datelib_report TRAILING_DATA_ALLOWED{282, "Trailing data"};
constexpr datelib_report UNEXPECTED_DATA{519, "Unexpected data found."};
constexpr datelib_report NO_TEXTUAL_DAY{520, "A textual day could not be found"};
constexpr datelib_report NO_DAY{521, "A two digit day could not be found"};
constexpr datelib_report NO_DAY_OF_YEAR{522, "A three digit day-of-year could not be found"};
constexpr datelib_report NO_MONTH{523, "A two digit month could not be found"};
constexpr datelib_report NO_TEXTUAL_MONTH{524, "A textual month could not be found"};
constexpr datelib_report NO_TWO_DIGIT_YEAR{525, "A two digit year could not be found"};
constexpr datelib_report NO_FOUR_DIGIT_YEAR{526, "A four digit year could not be found"};
constexpr datelib_report NO_HOUR{527, "A two digit hour could not be found"};
constexpr datelib_report HOUR_ABOVE_12{528, "Hour can not be higher than 12"};
constexpr datelib_report MERIDIAN_BEFORE_HOUR{529, "Meridian can only come after an hour has been found"};
constexpr datelib_report NO_MERIDIAN{530, "A meridian could not be found"};
constexpr datelib_report NO_MINUTE{531, "A two digit minute could not be found"};
constexpr datelib_report NO_SECOND{532, "A two digit second could not be found"};
constexpr datelib_report NO_MICROSECOND{533, "A six digit microsecond could not be found"};
constexpr datelib_report NO_ANY_SEPARATOR{534, "The separation symbol ([;:/.,-]) could not be found"};
// Shares its code with the report above. That one serves '#', which accepts any separator, and
// this one a separator written out in the format.
constexpr datelib_report NO_SEPARATOR{534, "The separation symbol could not be found"};
constexpr datelib_report NO_ESCAPED_IN_FORMAT{535, "Escaped character expected"};
constexpr datelib_report NO_ESCAPED_IN_TEXT{536, "The escaped character could not be found"};
constexpr datelib_report NO_LITERAL{537, "The format separator does not match"};
constexpr datelib_report TRAILING_DATA{538, "Trailing data"};
constexpr datelib_report DATA_MISSING{539, "Data missing"};
constexpr datelib_report NO_MILLISECOND{540, "A three digit millisecond could not be found"};

// A bytes list for is_one_of, which also makes it usable at the end of the text.
constexpr const char* DIGITS = "0123456789";
constexpr const char* SEPARATORS = ";:/.,-()";

// The state of one parsing run, passed to each reading function. The cursor moves forward through
// the copied text, while results and complaints gather in time and messages; a complaint does not
// stop the run by itself.
struct format_reader {
    const char* text; // with a NUL behind its end
    const char* end;
    const char* cursor;
    datelib_messages* messages;
    datelib_time* time;
    const datelib_zone_database* database;
    datelib_zone_lookup lookup;
    // Set by '+' in the format and looked at once the format is used up, when text is left over.
    bool extra_text_allowed;
};

// The position is counted from the start of the text. It is passed in separately because the
// cursor has often moved past the faulty spot by the time the error is known.
void format_add_error(format_reader* r, datelib_report report, const char* at) {
    datelib_add_error(r->messages, report, size_t(at - r->text), *at);
}

void format_add_warning(format_reader* r, datelib_report report) {
    datelib_add_warning(r->messages, report, size_t(r->cursor - r->text), *r->cursor);
}

// strchr also finds the closing NUL of the list, so without the first test the end of the text
// would count as a member.
bool is_one_of(char c, const char* bytes) { return c && strchr(bytes, c); }

// A number of up to `max_digits`. A byte in front of it that is no digit is an error, and skipped.
bool read_number(format_reader* r, int max_digits, datelib_report missing, int64_t* value, int* digits = nullptr) {
    const char* start = r->cursor;
    // Reading goes on after this error. For "x7" the x is reported, scan_number skips it, and 7 is
    // still stored.
    if (!is_one_of(*start, DIGITS)) format_add_error(r, UNEXPECTED_DATA, start);
    const int64_t number = scan_number(&r->cursor, max_digits, digits);
    // No digit was left in the text. The value is not written, so a field that was UNSET stays so,
    // and two errors may stand for the same place.
    if (number == UNSET) {
        format_add_error(r, missing, start);
        return false;
    }
    *value = number;
    return true;
}

// Stricter than read_number: a single digit is consumed but not stored. The "5" of "5:30" gives an
// error and leaves the field as it was.
void read_two_digits(format_reader* r, datelib_report missing, int64_t* value) {
    const char* start = r->cursor;
    if (!is_one_of(*start, DIGITS)) format_add_error(r, UNEXPECTED_DATA, start);
    int digits;
    const int64_t number = scan_number(&r->cursor, 2, &digits);
    if (digits == 2) {
        *value = number;
    } else {
        format_add_error(r, missing, start);
    }
}

void read_fraction(format_reader* r, int max_digits, datelib_report missing) {
    int digits;
    int64_t value;
    if (!read_number(r, max_digits, missing, &value, &digits)) return;
    // Pads to microseconds by the number of digits read, so leading zeros count: "25" becomes
    // 250000, and "007" becomes 7000.
    for (; digits < 6; ++digits) value *= 10;
    r->time->microsecond = value;
}

// Turns a day count starting at 0 into month and day. A year counts only if it has been read
// already; otherwise 1970 is used, which has no leap day. Count 59 is 1 March in 1970, but 29
// February with 2024 read before.
void read_day_of_year(format_reader* r) {
    int64_t days;
    if (!read_number(r, 3, NO_DAY_OF_YEAR, &days)) return;
    datelib_time date{}; // alone, since the text may leave other fields unset
    const bool year_known = r->time->year != UNSET;
    date.year = year_known ? r->time->year : 1970;
    date.month = 1;
    // Day 60 of January is allowed here, because normalizing carries it into the right month.
    date.day = days + 1;
    datelib_normalize(&date);
    // Count 365 in a year of 365 days runs into 1 January of the next, so the year is written
    // back. An unknown year stays UNSET, and 1970 does not leak into the result.
    if (year_known) r->time->year = date.year;
    r->time->month = date.month;
    r->time->day = date.day;
}

// Stores the timestamp as 1 January 1970, midnight, at offset 0, with the seconds as a relative
// amount to be applied later. The microsecond is left alone, so a fraction read earlier in the
// format is kept.
void read_timestamp(format_reader* r) {
    const char* start = r->cursor;
    if (*start != '-' && !is_one_of(*start, DIGITS)) format_add_error(r, UNEXPECTED_DATA, start);
    int digits;
    const int64_t seconds = scan_signed_number(&r->cursor, 24, &digits);
    // Without digits the scan returned UNSET, which must not be added to the relative seconds.
    if (!digits) {
        // A lone '-' passed the check at the top and is reported here; other bytes have been
        // reported there.
        if (*start == '-') format_add_error(r, UNEXPECTED_DATA, start);
        return;
    }
    datelib_time* time = r->time;
    time->year = 1970;
    time->month = time->day = 1;
    time->hour = time->minute = time->second = 0;
    time->have_relative = 1;
    // Added, not assigned, to what the relative part already holds, and capped, since up to 24
    // digits are accepted.
    time->relative.s = add_capped(time->relative.s, seconds);
    time->is_localtime = 1;
    time->zone_type = DATELIB_ZONE_OFFSET;
    time->utc_offset = time->is_dst = 0;
}

// "am" or "a.m."; the hour changes only when it is whole.
void read_meridian(format_reader* r) {
    const char* start = r->cursor;
    // The correction depends on the hour, so in a format 'a' or 'A' has to come after the hour.
    if (r->time->hour == UNSET) return format_add_error(r, MERIDIAN_BEFORE_HOUR, start);
    const char*& cursor = r->cursor;
    cursor += strcspn(cursor, "AaPp");
    if (!*cursor) return format_add_error(r, NO_MERIDIAN, start);
    // Kept so that scan_meridian can read the same letters again once their form has been checked.
    const char* letter = cursor++;
    const bool dotted = *cursor == '.';
    if (dotted) ++cursor;
    if (!is_one_of(*cursor, "Mm")) return format_add_error(r, NO_MERIDIAN, start);
    ++cursor;
    // A dot after the first letter demands one after the second: "a.m." is accepted and "a.m" is
    // not.
    if (dotted) {
        if (*cursor != '.') return format_add_error(r, NO_MERIDIAN, start);
        ++cursor;
    }
    // Adds -12, 0 or 12: hour 12 with "am" becomes 0, hour 5 with "pm" becomes 17. The scan moves
    // only the local pointer, as the reader's cursor is already behind the meridian.
    r->time->hour += scan_meridian(&letter, r->time->hour);
}

void read_weekday(format_reader* r) {
    const char* start = r->cursor;
    const datelib_unit* unit = scan_unit_word(&r->cursor);
    // The unit table also holds words such as "month", so finding the word is not enough; its kind
    // must be a weekday. The cursor is behind the word in either case.
    if (!unit || unit->kind != UNIT_WEEKDAY) return format_add_error(r, NO_TEXTUAL_DAY, start);
    datelib_relative_time& relative = r->time->relative;
    // Both flags are needed: one for the relative part as a whole and one for the weekday rule in
    // it.
    r->time->have_relative = relative.have_weekday_relative = 1;
    relative.weekday_behavior = DATELIB_WEEKDAY_FROM_TODAY;
    relative.weekday = unit->multiplier;
}

void read_month_word(format_reader* r) {
    const char* start = r->cursor;
    r->time->month = scan_month_word(&r->cursor);
    // An unknown word leaves 0 in the month. That is not UNSET, so '|' will not replace it.
    if (!r->time->month) format_add_error(r, NO_TEXTUAL_MONTH, start);
}

void read_zone(format_reader* r) {
    const char* start = r->cursor;
    datelib_time* time = r->time;
    int not_found;
    // scan_zone fills in the zone type, and the abbreviation or rules if there are any, and
    // returns only the offset in seconds.
    time->utc_offset = int32_t(scan_zone(&r->cursor, &time->is_dst, time, &not_found, r->database, r->lookup));
    if (not_found) format_add_error(r, REPORT_UNKNOWN_ZONE, start);
}

// On a mismatch the cursor stays put, so the next format character is tried on the same byte.
void read_byte(format_reader* r, char expected, datelib_report missing) {
    if (*r->cursor == expected) {
        ++r->cursor;
    } else {
        format_add_error(r, missing, r->cursor);
    }
}

// Reads what one format character stands for; an escape takes the next one along.
void read_field(format_reader* r, const char** format) {
    datelib_time* time = r->time;
    int digits;
    switch (**format) {
    case 'd':
    case 'j': read_number(r, 2, NO_DAY, &time->day); break;
    case 'z': read_day_of_year(r); break;
    case 'S': skip_day_suffix(&r->cursor); break;
    case 'D':
    case 'l': read_weekday(r); break;

    case 'm':
    case 'n': read_number(r, 2, NO_MONTH, &time->month); break;
    case 'M':
    case 'F': read_month_word(r); break;

    case 'y':
        // The digit count is passed on because it matters for the century: "05" becomes 2005.
        if (read_number(r, 2, NO_TWO_DIGIT_YEAR, &time->year, &digits)) {
            time->year = two_digit_year(time->year, digits);
        }
        break;
    // Up to four digits and no century added, so "99" is the year 99 here.
    case 'Y': read_number(r, 4, NO_FOUR_DIGIT_YEAR, &time->year); break;

    case 'g':
    case 'h': {
        // Remembered so that the error points at the hour and not behind it. The hour is stored
        // even if it is above 12.
        const char* start = r->cursor;
        if (read_number(r, 2, NO_HOUR, &time->hour) && time->hour > 12) format_add_error(r, HOUR_ABOVE_12, start);
        break;
    }
    case 'G':
    case 'H': read_number(r, 2, NO_HOUR, &time->hour); break;
    case 'a':
    case 'A': read_meridian(r); break;
    case 'i': read_two_digits(r, NO_MINUTE, &time->minute); break;
    case 's': read_two_digits(r, NO_SECOND, &time->second); break;
    case 'u': read_fraction(r, 6, NO_MICROSECOND); break;
    case 'v': read_fraction(r, 3, NO_MILLISECOND); break;

    case 'U': read_timestamp(r); break;
    case 'e':
    case 'O':
    case 'P':
    case 'T': read_zone(r); break;

    // Acts at its place in the format: '!' overwrites fields read before it too, while '|' fills
    // only those still UNSET.
    case '!': datelib_time_reset_fields(time); break;
    case '|': datelib_time_reset_unset_fields(time); break;
    case '+': r->extra_text_allowed = true; break;

    case ' ': skip_blanks(&r->cursor); break;
    case '?': ++r->cursor; break;
    // Takes at least one byte, whatever it is, then runs up to the next blank, separator or digit.
    case '*':
        ++r->cursor;
        r->cursor += strcspn(r->cursor, " \t.,:;/-0123456789");
        break;
    case '#':
        if (is_one_of(*r->cursor, SEPARATORS)) {
            ++r->cursor;
        } else {
            format_add_error(r, NO_ANY_SEPARATOR, r->cursor);
        }
        break;
    case '\\':
        if ((*format)[1]) {
            // Moves the caller's format pointer onto the escaped character, so the loop in
            // parse_by_default_format goes on behind it.
            read_byte(r, *++*format, NO_ESCAPED_IN_TEXT);
        } else {
            format_add_error(r, NO_ESCAPED_IN_FORMAT, r->cursor);
        }
        break;
    default:
        if (is_one_of(**format, SEPARATORS)) {
            read_byte(r, **format, NO_SEPARATOR);
        } else {
            // Unlike a separator, a wrong literal still uses up one byte, which keeps format and
            // text in step for the fields that follow.
            if (*r->cursor != **format) format_add_error(r, NO_LITERAL, r->cursor);
            ++r->cursor;
        }
    }
}

} // namespace

// Returns a time even when there are errors, so callers have to look at the messages. Fields the
// format did not mention stay UNSET, except for the time of day as handled below.
datelib_time* parse_by_default_format(const char* format, const char* text, size_t length, datelib_messages** messages,
                                      const datelib_zone_database* database, datelib_zone_lookup lookup) {
    // The scanning functions stop at a NUL and know no length, so they work on a copy that ends in
    // one.
    char* copy = _estrndup(text, length);
    datelib_time* time = datelib_time_new_unset();
    format_reader r{copy, copy + length, copy, datelib_messages_new(), time, database, lookup, false};

    for (; *format; ++format) {
        // These three use no text and may stand after its end. Any other format character there
        // means missing data, which is reported once and ends the walk.
        if (r.cursor == r.end && !is_one_of(*format, "!|+")) {
            format_add_error(&r, DATA_MISSING, r.cursor);
            break;
        }
        read_field(&r, &format);
    }
    // Cannot follow the missing data error, as that one arises only with the cursor at the end.
    if (r.cursor != r.end) {
        if (r.extra_text_allowed) {
            format_add_warning(&r, TRAILING_DATA_ALLOWED);
        } else {
            format_add_error(&r, TRAILING_DATA, r.cursor);
        }
    }

    // Any part of a time of day makes the rest of it zero.
    int64_t* const time_of_day[] = {&time->hour, &time->minute, &time->second, &time->microsecond};
    // A format with only 'H' on "15" gives 15:00:00.000000. If none of the four was read, they all
    // stay UNSET for the caller to fill in.
    bool any_given = false;
    for (const int64_t* field : time_of_day) any_given |= *field != UNSET;
    for (int64_t* field : time_of_day) {
        if (any_given && *field == UNSET) *field = 0;
    }

    // Checked after the zeros are in, so the test sees no UNSET. A bad time or date is only a
    // warning, and the fields keep their values.
    if (any_given && !datelib_time_is_valid(time->hour, time->minute, time->second)) {
        format_add_warning(&r, REPORT_INVALID_TIME);
    }
    // A date can be judged only with all three parts known, as the length of February depends on
    // the year.
    if (time->year != UNSET && time->month != UNSET && time->day != UNSET &&
        !datelib_date_is_valid(time->year, time->month, time->day)) {
        format_add_warning(&r, REPORT_INVALID_DATE);
    }
    // Messages hold offsets and their own texts, not pointers into this copy, so it can go before
    // they are handed over.
    _efree(copy);
    datelib_messages_hand_over(r.messages, messages);
    return time;
}
