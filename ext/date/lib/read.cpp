/*
 * Supplies the building blocks for reading date texts: number, word and zone scanners, message
 * lists, and helpers that set up and complete a time. The scanners share one convention: they take
 * a pointer to the caller's cursor in a NUL-terminated text, move it past what they read and
 * return the value, with UNSET, 0 or null when nothing fits. Fields start out as UNSET, are
 * written as the text is read, and fill_unset_fields finally takes the remaining ones from a
 * reference time. Messages are collected in growing lists that own their texts until they are
 * handed over or freed.
 */
#include "datelib_read.h"

#include <algorithm>
#include <string_view>

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
// The range from tab to carriage return also covers line feed, vertical tab and form feed.
bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
// Changes ASCII letters only and does not depend on the locale, so the bytes of "µ" in the unit
// table pass through unchanged.
char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

// `known` is in lower case.
bool same_word(std::string_view word, std::string_view known) {
    // Both ends are passed, so words of different length never match: "mon" is not taken for
    // "month".
    return std::equal(word.begin(), word.end(), known.begin(), known.end(),
                      [](char a, char b) { return lower(a) == b; });
}

void skip_any(const char** cursor, const char* bytes) { *cursor += strspn(*cursor, bytes); }

// The returned view points into the caller's text and is valid only as long as that is.
std::string_view take_letters(const char** cursor) {
    const char* start = *cursor;
    while (is_letter(**cursor)) ++*cursor;
    return {start, size_t(*cursor - start)};
}

struct month_word {
    std::string_view word;
    int month;
};
// Short names, Roman numerals and full names in one table. Rows are compared with whole words, so
// "i" does not catch "ii" and the order does not matter.
constexpr month_word month_words[] = {
    {"jan", 1},  {"feb", 2},     {"mar", 3},       {"apr", 4},      {"may", 5},       {"jun", 6},
    {"jul", 7},  {"aug", 8},     {"sep", 9},       {"sept", 9},     {"oct", 10},      {"nov", 11},
    {"dec", 12}, {"i", 1},       {"ii", 2},        {"iii", 3},      {"iv", 4},        {"v", 5},
    {"vi", 6},   {"vii", 7},     {"viii", 8},      {"ix", 9},       {"x", 10},        {"xi", 11},
    {"xii", 12}, {"january", 1}, {"february", 2},  {"march", 3},    {"april", 4},     {"june", 6},
    {"july", 7}, {"august", 8},  {"september", 9}, {"october", 10}, {"november", 11}, {"december", 12},
};

struct relative_word {
    std::string_view word;
    int amount;
};
// "second" is also a unit of time; which one is meant depends on whether scan_relative_text or
// scan_unit_word reads it.
constexpr relative_word relative_words[] = {
    {"first", 1},     {"next", 1},     {"second", 2}, {"third", 3},     {"fourth", 4}, {"fifth", 5},
    {"sixth", 6},     {"seventh", 7},  {"eight", 8},  {"eighth", 8},    {"ninth", 9},  {"tenth", 10},
    {"eleventh", 11}, {"twelfth", 12}, {"last", -1},  {"previous", -1}, {"this", 0},
};

// The multiplier turns an amount into the base unit of its kind, as in 7 days for a week or 1000
// microseconds for "ms". For weekdays it is no factor but the number of the day, with Sunday as 0.
constexpr datelib_unit units[] = {
    {"ms", UNIT_MICROSECOND, 1000},
    {"msec", UNIT_MICROSECOND, 1000},
    {"msecs", UNIT_MICROSECOND, 1000},
    {"millisecond", UNIT_MICROSECOND, 1000},
    {"milliseconds", UNIT_MICROSECOND, 1000},
    {"µs", UNIT_MICROSECOND, 1},
    {"usec", UNIT_MICROSECOND, 1},
    {"usecs", UNIT_MICROSECOND, 1},
    {"µsec", UNIT_MICROSECOND, 1},
    {"µsecs", UNIT_MICROSECOND, 1},
    {"microsecond", UNIT_MICROSECOND, 1},
    {"microseconds", UNIT_MICROSECOND, 1},
    {"sec", UNIT_SECOND, 1},
    {"secs", UNIT_SECOND, 1},
    {"second", UNIT_SECOND, 1},
    {"seconds", UNIT_SECOND, 1},
    {"min", UNIT_MINUTE, 1},
    {"mins", UNIT_MINUTE, 1},
    {"minute", UNIT_MINUTE, 1},
    {"minutes", UNIT_MINUTE, 1},
    {"hour", UNIT_HOUR, 1},
    {"hours", UNIT_HOUR, 1},
    {"day", UNIT_DAY, 1},
    {"days", UNIT_DAY, 1},
    {"week", UNIT_DAY, 7},
    {"weeks", UNIT_DAY, 7},
    {"fortnight", UNIT_DAY, 14},
    {"fortnights", UNIT_DAY, 14},
    {"forthnight", UNIT_DAY, 14},
    {"forthnights", UNIT_DAY, 14},
    {"month", UNIT_MONTH, 1},
    {"months", UNIT_MONTH, 1},
    {"year", UNIT_YEAR, 1},
    {"years", UNIT_YEAR, 1},
    {"monday", UNIT_WEEKDAY, 1},
    {"mon", UNIT_WEEKDAY, 1},
    {"tuesday", UNIT_WEEKDAY, 2},
    {"tue", UNIT_WEEKDAY, 2},
    {"wednesday", UNIT_WEEKDAY, 3},
    {"wed", UNIT_WEEKDAY, 3},
    {"thursday", UNIT_WEEKDAY, 4},
    {"thu", UNIT_WEEKDAY, 4},
    {"friday", UNIT_WEEKDAY, 5},
    {"fri", UNIT_WEEKDAY, 5},
    {"saturday", UNIT_WEEKDAY, 6},
    {"sat", UNIT_WEEKDAY, 6},
    {"sunday", UNIT_WEEKDAY, 0},
    {"sun", UNIT_WEEKDAY, 0},
    {"weekday", UNIT_WEEKDAY_COUNT, 1},
    {"weekdays", UNIT_WEEKDAY_COUNT, 1},
};

// A list doubles whenever its count reaches a power of two, so that a long faulty text costs linear time.
void add_message(datelib_message** list, int32_t* count, datelib_report report, size_t position, char character) {
    const size_t used = size_t(*count);
    // True for 0, 1, 2, 4, 8 and so on. The first message makes room for 1, the second for 2, the
    // third for 4, and the fourth fits without a new allocation. The count alone determines the
    // capacity, so entries must not be removed singly.
    if ((used & (used - 1)) == 0) {
        *list = static_cast<datelib_message*>(_erealloc(*list, std::max<size_t>(1, used * 2) * sizeof **list));
    }
    // Each entry owns a copy of its text, which datelib_messages_free releases one by one.
    char* text = _estrdup(report.text);
    (*list)[used] = {report.code, int32_t(std::min<size_t>(position, INT32_MAX)), character, text};
    ++*count;
}

} // namespace

// Zeroed memory is required: add_message relies on counts of 0 and null lists for its first
// allocation.
datelib_messages* datelib_messages_new() {
    return static_cast<datelib_messages*>(_ecalloc(1, sizeof(datelib_messages)));
}

void datelib_add_error(datelib_messages* messages, datelib_report report, size_t position, char character) {
    add_message(&messages->errors, &messages->error_count, report, position, character);
}

void datelib_add_warning(datelib_messages* messages, datelib_report report, size_t position, char character) {
    add_message(&messages->warnings, &messages->warning_count, report, position, character);
}

// The texts are reached through the lists, so they have to be freed before the lists themselves.
void datelib_messages_free(datelib_messages* messages) {
    for (int32_t i = 0; i < messages->warning_count; ++i) _efree(messages->warnings[i].message);
    for (int32_t i = 0; i < messages->error_count; ++i) _efree(messages->errors[i].message);
    _efree(messages->warnings);
    _efree(messages->errors);
    _efree(messages);
}

// Ownership passes to the slot if there is one. Otherwise the messages are freed here, so the
// caller must not use them afterwards in that case.
void datelib_messages_hand_over(datelib_messages* messages, datelib_messages** slot) {
    if (slot) {
        *slot = messages;
    } else {
        datelib_messages_free(messages);
    }
}

// A sum can overflow only if both numbers have the same sign, so the sign of the first tells which
// limit was passed.
int64_t add_capped(int64_t a, int64_t b) {
    int64_t sum;
    if (!__builtin_add_overflow(a, b, &sum)) return sum;
    return a < 0 ? INT64_MIN : INT64_MAX;
}

int64_t multiply_capped(int64_t a, int64_t b) {
    int64_t product;
    if (!__builtin_mul_overflow(a, b, &product)) return product;
    // A product with 0 cannot overflow, so comparing the two signs is enough to choose the limit.
    return (a < 0) != (b < 0) ? INT64_MIN : INT64_MAX;
}

static int64_t scan_digits(const char** cursor, int max_digits, int sign, int* digits) {
    while (**cursor && !is_digit(**cursor)) ++*cursor;
    // Anything that is not a digit has been skipped by now; a caller that minds such bytes has to
    // check before calling.
    int64_t value = 0;
    int count = 0;
    for (; count < max_digits && is_digit(**cursor); ++count, ++*cursor) {
        // The sign goes into each digit, not onto the finished value, so negative numbers can go
        // right down to INT64_MIN.
        const int digit = sign * (**cursor - '0');
        // Eighteen digits fit into 64 bits without a check. From the nineteenth on, the arithmetic
        // stops at the limit while the digits are still consumed.
        value = count < 18 ? value * 10 + digit : add_capped(multiply_capped(value, 10), digit);
    }
    if (digits) *digits = count;
    // The count separates "0", which is a value, from no digits at all.
    return count ? value : UNSET;
}

int64_t scan_number(const char** cursor, int max_digits, int* digits) {
    return scan_digits(cursor, max_digits, 1, digits);
}

// Signs may be repeated, and each minus flips the result: "--5" is 5 and "+-5" is -5.
int64_t scan_signed_number(const char** cursor, int max_digits, int* digits) {
    while (**cursor && !is_digit(**cursor) && **cursor != '+' && **cursor != '-') ++*cursor;
    int sign = 1;
    for (; **cursor == '+' || **cursor == '-'; ++*cursor) {
        if (**cursor == '-') sign = -sign;
    }
    return scan_digits(cursor, max_digits, sign, digits);
}

int64_t scan_fraction(const char** cursor) {
    while (**cursor && **cursor != '.' && **cursor != ':') ++*cursor;
    // No '.' or ':' before the end means no fraction. A mark without digits behind it gives 0
    // instead.
    if (!**cursor) return UNSET;
    int64_t microseconds = 0;
    // The weight of the first digit in microseconds. ".25" adds 200000 and 50000. After six digits
    // the weight is 0, so further ones are consumed without effect.
    int64_t unit = 100000;
    for (++*cursor; is_digit(**cursor); ++*cursor, unit /= 10) microseconds += (**cursor - '0') * unit;
    return microseconds;
}

// Years 0 to 69 go to 2000 and 70 to 99 to 1900, so 69 is 2069 and 70 is 1970. Four digits are
// taken literally: "0005" stays the year 5.
int64_t two_digit_year(int64_t year, int digits) {
    if (year == UNSET || digits >= 4 || year >= 100) return year;
    return year + (year < 70 ? 2000 : 1900);
}

// Moves the start and shortens the length without touching the text. For nothing but blanks the
// first loop brings the length to 0, and the second then does not run.
void trim_text(const char** text, size_t* length) {
    while (*length && is_space((*text)[*length - 1])) --*length;
    while (*length && is_space(**text)) ++*text, --*length;
}

char* token_copy(const char* start, const char* end) { return _estrndup(start, size_t(end - start)); }

void skip_blanks(const char** cursor) { skip_any(cursor, " \t"); }

void skip_day_suffix(const char** cursor) {
    for (std::string_view suffix : {"nd", "rd", "st", "th"}) {
        // The second byte is read only if the first one matched, so the check never goes past the
        // closing NUL.
        if (lower((*cursor)[0]) == suffix[0] && lower((*cursor)[1]) == suffix[1]) {
            *cursor += 2;
            return;
        }
    }
}

// Returns 1 to 12, or 0 for an unknown or empty word. The letters are consumed in both cases.
int64_t scan_month_word(const char** cursor) {
    const std::string_view word = take_letters(cursor);
    for (const month_word& row : month_words) {
        if (same_word(word, row.word)) return row.month;
    }
    return 0;
}

int64_t scan_month(const char** cursor) {
    skip_any(cursor, " \t-./");
    return scan_month_word(cursor);
}

// A result of 0 may mean "this" or an unknown word. Only a known word writes the behavior, so the
// caller's earlier value survives an unknown one.
int64_t scan_relative_text(const char** cursor, int32_t* behavior) {
    skip_any(cursor, " \t-/");
    const std::string_view word = take_letters(cursor);
    for (const relative_word& row : relative_words) {
        if (!same_word(word, row.word)) continue;
        *behavior = row.amount ? DATELIB_WEEKDAY_AFTER_TODAY : DATELIB_WEEKDAY_FROM_TODAY;
        return row.amount;
    }
    return 0;
}

const datelib_unit* scan_unit_word(const char** cursor) {
    // The word ends at a blank or one of these marks, not at a digit, and may hold bytes outside
    // ASCII, which "µs" needs. That is why take_letters is not used.
    const std::string_view word(*cursor, strcspn(*cursor, "\t (),-./:;"));
    *cursor += word.size();
    for (const datelib_unit& unit : units) {
        if (same_word(word, unit.word)) return &unit;
    }
    return nullptr;
}

// Also clears have_time, so the zeros do not pass for a time given in the text.
void clear_time_of_day(datelib_time* time) {
    time->have_time = 0;
    time->hour = time->minute = time->second = time->microsecond = 0;
}

// Reads a unit word and adds the amount to the matching relative field, so several units in one
// text add up. An unknown word changes nothing except the cursor.
void apply_relative_unit(const char** cursor, int64_t amount, int32_t behavior, datelib_time* time) {
    const datelib_unit* unit = scan_unit_word(cursor);
    if (!unit) return;
    datelib_relative_time& relative = time->relative;
    // "2 weeks" adds 2 * 7 = 14 to the days, and "3 msec" adds 3000 to the microseconds.
    auto add = [&](int64_t& field) { field = add_capped(field, multiply_capped(amount, unit->multiplier)); };
    switch (unit->kind) {
    case UNIT_MICROSECOND: add(relative.us); break;
    case UNIT_SECOND: add(relative.s); break;
    case UNIT_MINUTE: add(relative.i); break;
    case UNIT_HOUR: add(relative.h); break;
    case UNIT_DAY: add(relative.d); break;
    case UNIT_MONTH: add(relative.m); break;
    case UNIT_YEAR: add(relative.y); break;
    case UNIT_WEEKDAY:
        time->have_relative = relative.have_weekday_relative = 1;
        clear_time_of_day(time);
        // The weekday rule itself reaches the first of them.
        relative.d = add_capped(relative.d, multiply_capped(amount > 0 ? amount - 1 : amount, 7));
        relative.weekday = unit->multiplier;
        relative.weekday_behavior = behavior;
        break;
    case UNIT_WEEKDAY_COUNT:
        time->have_relative = relative.have_special_relative = 1;
        clear_time_of_day(time);
        relative.special_type = DATELIB_SPECIAL_WEEKDAYS;
        // Assigned, unlike the sums above, so a later count of weekdays replaces an earlier one.
        relative.special_amount = amount;
        break;
    }
}

// Returns the hours to add to the given hour and does not change it itself. The dots and the "m"
// are optional here; read_meridian checks the form before it calls this.
int64_t scan_meridian(const char** cursor, int64_t hour) {
    *cursor += strcspn(*cursor, "AaPp");
    if (!**cursor) return 0;
    const bool morning = lower(**cursor) == 'a';
    ++*cursor;
    if (**cursor == '.') ++*cursor;
    if (lower(**cursor) == 'm') ++*cursor;
    if (**cursor == '.') ++*cursor;
    // Twelve is the exception: 12 am is hour 0, hence -12, and 12 pm stays 12.
    if (hour == 12) return morning ? -12 : 0;
    return morning ? 0 : 12;
}

int64_t scan_offset_digits(const char** cursor) {
    const char* text = *cursor;
    // Measured once, so that the length can tell the notations apart. The characters are consumed
    // even if the length fits none of them.
    const size_t length = strspn(text, "0123456789:");
    *cursor += length;
    auto number = [&](size_t from) {
        int64_t value = 0;
        for (; from < length && text[from] != ':'; ++from) value = value * 10 + (text[from] - '0');
        return value;
    };
    // "5:30", "530", "0530" and "05:30" all give 5 * 3600 + 30 * 60 = 19800 seconds. One or two
    // digits are whole hours. The sign is up to the caller.
    switch (length) {
    case 1:
    case 2: return number(0) * 3600;
    case 3:
    case 4:
        if (text[1] == ':') return number(0) * 3600 + number(2) * 60;
        if (text[2] == ':') return number(0) * 3600 + number(3) * 60;
        return number(0) / 100 * 3600 + number(0) % 100 * 60;
    case 5: return number(0) * 3600 + number(3) * 60;
    default: return 0;
    }
}

// Accepts a signed offset, an abbreviation or a zone name, in this order. The returned offset
// leaves out summer time, which is reported through the flag.
int64_t scan_zone(const char** cursor, int32_t* is_dst, datelib_time* time, int* not_found,
                  const datelib_zone_database* database, datelib_zone_lookup lookup) {
    *not_found = 0;
    skip_any(cursor, " \t(");
    // Drops the three letters, so "GMT+2" goes on as "+2" and gives 7200 seconds.
    if (std::string_view rest = *cursor; rest.starts_with("GMT+") || rest.starts_with("GMT-"))
        *cursor += rest.find_first_of("+-");

    int64_t offset = 0;
    time->is_localtime = 1;
    if (**cursor == '+' || **cursor == '-') {
        const int sign = *(*cursor)++ == '-' ? -1 : 1;
        time->zone_type = DATELIB_ZONE_OFFSET;
        time->is_dst = 0;
        offset = sign * scan_offset_digits(cursor);
    } else {
        const char* start = *cursor;
        *cursor += strcspn(start, " )");
        char* word = token_copy(start, *cursor);
        const datelib_zone_abbr* row = abbreviation_search(word, -1, 0);
        if (row) {
            // The row's offset includes the summer hour, which is taken out because the flag
            // stands for it. A row with -14400 and the flag set returns -18000.
            offset = int64_t(row->utc_offset) - row->is_dst * 3600;
            *is_dst = row->is_dst;
            time->zone_type = DATELIB_ZONE_ABBR;
            datelib_time_set_abbr(time, word);
        }
        // "UTC" is a zone of the database as well, and as such when it is there.
        if (!row || !strcmp(word, "UTC")) {
            int error = 0;
            // A null lookup is allowed and counts as nothing found, so only offsets and
            // abbreviations are known then.
            datelib_timezone_info* info = lookup ? lookup(word, database, &error) : nullptr;
            if (info) {
                time->tz_info = info;
                time->zone_type = DATELIB_ZONE_ID;
            }
            *not_found = !row && !info;
        }
        // The word is a temporary copy made for the searches, which need a terminated string.
        _efree(word);
    }
    while (**cursor == ')') ++*cursor;
    return offset;
}

// Starts from a new time and marks date, time of day, offset and summer time as UNSET, so that
// later steps can tell a field that was read from one that holds 0.
datelib_time* datelib_time_new_unset() {
    datelib_time* time = datelib_time_new();
    time->year = time->month = time->day = UNSET;
    time->hour = time->minute = time->second = time->microsecond = UNSET;
    time->utc_offset = time->is_dst = UNSET;
    return time;
}

// Overwrites without asking, and drops the zone rules as well.
void datelib_time_reset_fields(datelib_time* time) {
    time->year = 1970;
    time->month = time->day = 1;
    time->hour = time->minute = time->second = time->microsecond = 0;
    time->tz_info = nullptr;
}

// Fills only the gaps in date and time of day, and leaves the zone alone, unlike
// datelib_time_reset_fields.
void datelib_time_reset_unset_fields(datelib_time* time) {
    auto reset = [](int64_t& field, int64_t value) {
        if (field == UNSET) field = value;
    };
    reset(time->year, 1970);
    reset(time->month, 1);
    reset(time->day, 1);
    reset(time->hour, 0);
    reset(time->minute, 0);
    reset(time->second, 0);
    reset(time->microsecond, 0);
}

// Completes a parsed time from a reference time. Values that were read are kept, apart from the
// time of day beside a lone date, which becomes midnight unless DATELIB_KEEP_TIME is set.
void fill_unset_fields(datelib_time* parsed, const datelib_time* now, int options) {
    // A date alone means its midnight.
    if (!(options & DATELIB_KEEP_TIME) && parsed->have_date && !parsed->have_time) {
        parsed->hour = parsed->minute = parsed->second = parsed->microsecond = 0;
    }
    auto fill = [](auto& field, auto current) {
        // The reference may have gaps of its own; those become 0, so no UNSET is left in the
        // fields filled here.
        if (field == UNSET) field = current == UNSET ? 0 : current;
    };
    // Has to be worked out before the filling, which would make each field look given.
    // Microseconds and zone do not count here.
    const bool any_given = parsed->year != UNSET || parsed->month != UNSET || parsed->day != UNSET ||
                           parsed->hour != UNSET || parsed->minute != UNSET || parsed->second != UNSET;
    // The current fraction is taken only when the text gave no date or time at all. For "12:30:05"
    // it is 0 instead of whatever fraction the moment has.
    fill(parsed->microsecond, any_given ? 0 : now->microsecond);
    fill(parsed->year, now->year);
    fill(parsed->month, now->month);
    fill(parsed->day, now->day);
    fill(parsed->hour, now->hour);
    fill(parsed->minute, now->minute);
    fill(parsed->second, now->second);
    fill(parsed->utc_offset, now->utc_offset);
    fill(parsed->is_dst, now->is_dst);

    // Copied, so that each time has its own string.
    if (!parsed->tz_abbr && now->tz_abbr) parsed->tz_abbr = _estrdup(now->tz_abbr);
    if (!parsed->tz_info && now->tz_info) {
        // With DATELIB_SHARE_RULES both times point to the same rules, which then have to outlive
        // the parsed time. Without it the parsed time gets its own copy.
        parsed->tz_info = options & DATELIB_SHARE_RULES ? now->tz_info : datelib_timezone_info_copy(now->tz_info);
    }
    // The type is taken over only if the text named no zone, so a zone that was read keeps its
    // type.
    if (!parsed->zone_type && now->zone_type) {
        parsed->zone_type = now->zone_type;
        parsed->is_localtime = 1;
    }
}
