/*
 * Decodes compiled zone data into a datelib_timezone_info and tells which local type holds at an
 * epoch. parse steps over the 32-bit part, checks the 64-bit arrays in place, copies them and then
 * lets apply_rule read the footer, which may add local types and transitions up to 2037.
 * datelib_find_local_type searches the listed transitions and turns to the rule after the last
 * one; the functions for offsets and daylight time build on it. An info owns its arrays and
 * strings, and datelib_timezone_info_free releases them together.
 */
#include "zone_file.h"

#include "calendar.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace {

constexpr int64_t day_seconds = 86400;
// These days are also 20871 whole weeks, so weekdays repeat along with the dates.
constexpr int64_t cycle_seconds = 146097 * day_seconds; // 400 years: the rules repeat with them
constexpr int64_t last_listed_year = 2037;              // of the transitions that a rule adds to the list

// A change to local_types[type] at a moment in UTC; INT64_MIN stands for a start that isn't known.
struct rule_moment {
    int64_t time;
    int32_t type;
};

int64_t change_day(const datelib_rule_change& change, int64_t year) {
    // Counts from 0 and includes February 29, so day 59 is March 1 in a common year and February
    // 29 in a leap year.
    if (change.form == 'D') return datelib_day_number(year, 1, 1) + change.day;
    if (change.form == 'J') {
        // This form counts from 1 and passes over February 29: day 60 is March 1 in either kind of
        // year, so leap years need one more from there on.
        bool after_leap_day = change.day >= 60 && datelib_month_days(year, 2) == 29;
        return datelib_day_number(year, 1, 1) + change.day - 1 + after_leap_day;
    }
    // The first such weekday of the month. For the second Sunday of March 2024, which began on a
    // Friday, this is 0 - 5 modulo 7, plus 1: the 3rd, and a week later the 10th.
    int64_t first = floor_mod(change.day - datelib_weekday(year, change.month, 1), 7) + 1;
    int64_t day = first + 7 * (change.week - 1);
    // Week 5 means the last one. One step back is enough, since the largest day possible is 35 and
    // becomes 28, which exists in February too.
    if (day > datelib_month_days(year, change.month)) day -= 7;
    return datelib_day_number(year, change.month, day);
}

// Both changes of a year in order.
void changes_of_year(const datelib_timezone_info* info, int64_t year, rule_moment changes[2]) {
    // The rule must have a dst_type, as it is used as an index here. Daylight time starts by the
    // standard clock and ends by the daylight clock, so each moment takes off the offset in force
    // just before it.
    const datelib_zone_rule& rule = info->rule;
    int64_t start = change_day(rule.dst_start, year) * day_seconds + rule.dst_start.time -
                    info->local_types[rule.std_type].utc_offset;
    int64_t end =
        change_day(rule.dst_end, year) * day_seconds + rule.dst_end.time - info->local_types[rule.dst_type].utc_offset;
    // Where daylight time spans the new year, its end comes first in the year. The flag serves as
    // index, so the earlier change lands in changes[0].
    bool start_first = start < end;
    changes[!start_first] = {start, rule.dst_type};
    changes[start_first] = {end, rule.std_type};
}

rule_moment rule_at(const datelib_timezone_info* info, int64_t epoch) {
    // Moves the epoch into the years 1970 to 2369, where the calendar is the same; floor_mod keeps
    // the result from being negative for earlier epochs.
    int64_t in_cycle = floor_mod(epoch, cycle_seconds);
    int64_t year, month, day;
    datelib_date_from_day_number(in_cycle / day_seconds, &year, &month, &day);
    rule_moment found = {INT64_MIN, info->rule.std_type};
    // Early in January the latest change belongs to the year before, and offsets can move a change
    // across the new year, so the neighbours are looked at too.
    for (int64_t near = year - 1; near <= year + 1; near++) {
        rule_moment changes[2];
        changes_of_year(info, near, changes);
        for (const rule_moment& change : changes) {
            if (change.time <= in_cycle && change.time >= found.time) found = change;
        }
    }
    // Carries the moment back into the epoch's own cycle. Near the lowest epoch a plain sum could
    // overflow.
    found.time = add_capped(epoch, found.time - in_cycle);
    return found;
}

// A cursor over text that has no zero byte at its end: peek gives 0 there, so the readers need no
// bounds test of their own.
struct zone_text {
    const char* at;
    const char* end;

    char peek() const { return at < end ? *at : 0; }
    bool skip(char c) {
        if (peek() != c) return false;
        at++;
        return true;
    }
};

// The footer's rule before it is tied to local types. The abbreviations point into the file's data
// and aren't terminated; offsets are seconds east of UTC.
struct rule_text {
    const char* abbr[2]; // standard, daylight
    size_t abbr_length[2];
    int32_t utc_offset[2];
    bool has_dst;
    datelib_rule_change dst_start, dst_end;
};

bool read_number(zone_text& text, int32_t low, int32_t high, int32_t* value) {
    int32_t number = 0;
    int digits = 0;
    // Stopping after 4 digits keeps the number from overflowing; a fifth digit is left in the
    // text, where the next reader meets it.
    for (; text.peek() >= '0' && text.peek() <= '9' && digits < 4; digits++) number = number * 10 + (*text.at++ - '0');
    *value = number;
    return digits > 0 && number >= low && number <= high;
}

// Takes letters alone, as in "CET", or figures and signs too between angle brackets, as in
// "<+03>". The brackets aren't counted in the length, and fewer than 3 characters are refused.
bool read_abbr(zone_text& text, const char** abbr, size_t* length) {
    bool quoted = text.skip('<');
    const char* start = text.at;
    while (char c = text.peek()) {
        bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        bool figure = (c >= '0' && c <= '9') || c == '+' || c == '-';
        if (!letter && !(quoted && figure)) break;
        text.at++;
    }
    *abbr = start;
    *length = static_cast<size_t>(text.at - start);
    return *length >= 3 && (!quoted || text.skip('>'));
}

// Reads hours with optional minutes and seconds. The sign applies to the whole, so "-1:30" gives
// -5400.
bool read_time(zone_text& text, int32_t* seconds) {
    bool negative = text.skip('-');
    if (!negative) text.skip('+');
    int32_t hour, minute = 0, second = 0;
    if (!read_number(text, 0, 167, &hour)) return false;
    if (text.skip(':')) {
        if (!read_number(text, 0, 59, &minute)) return false;
        if (text.skip(':') && !read_number(text, 0, 59, &second)) return false;
    }
    *seconds = (hour * 60 + minute) * 60 + second;
    if (negative) *seconds = -*seconds;
    return true;
}

bool read_change(zone_text& text, datelib_rule_change* change) {
    *change = {};
    // The hour of a change that names none: 2:00 on the clock in force.
    change->time = 2 * 3600;
    if (!text.skip(',')) return false;
    if (text.skip('M')) {
        change->form = 'M';
        if (!read_number(text, 1, 12, &change->month) || !text.skip('.')) return false;
        if (!read_number(text, 1, 5, &change->week) || !text.skip('.')) return false;
        if (!read_number(text, 0, 6, &change->day)) return false;
    } else {
        bool without_leap_day = text.skip('J');
        change->form = without_leap_day ? 'J' : 'D';
        // The flag doubles as the lower bound: days start at 1 after a J and at 0 without it.
        if (!read_number(text, without_leap_day, 365, &change->day)) return false;
    }
    return !text.skip('/') || read_time(text, &change->time);
}

// Takes the text by value, so its caller's cursor doesn't move. An empty text fails at the
// abbreviation, which apply_rule treats as having no rule.
bool read_rule(zone_text text, rule_text* rule) {
    *rule = {};
    if (!read_abbr(text, &rule->abbr[0], &rule->abbr_length[0]) || !read_time(text, &rule->utc_offset[0])) return false;
    // The text counts hours west of Greenwich: "EST5" means -18000 seconds.
    rule->utc_offset[0] = -rule->utc_offset[0];
    if (text.at == text.end) return true;
    rule->has_dst = true;
    if (!read_abbr(text, &rule->abbr[1], &rule->abbr_length[1])) return false;
    // Without an offset of its own, daylight time is an hour ahead: "EST5EDT" gives -14400.
    rule->utc_offset[1] = rule->utc_offset[0] + 3600;
    if (text.peek() != ',') {
        if (!read_time(text, &rule->utc_offset[1])) return false;
        rule->utc_offset[1] = -rule->utc_offset[1];
    }
    // Both changes must be present and nothing may follow them, so daylight time without dates is
    // refused.
    return read_change(text, &rule->dst_start) && read_change(text, &rule->dst_end) && text.at == text.end;
}

// A cursor over the file's bytes. take checks the bound in one place and doesn't move when too
// little is left.
struct input {
    const unsigned char* at;
    size_t left;

    const unsigned char* take(uint64_t size) {
        // A size of 0 still returns the current position, which lets find_arrays tell an empty
        // array from one that is cut off.
        if (size > left) return nullptr;
        const unsigned char* taken = at;
        at += size;
        left -= size;
        return taken;
    }
};

// The numbers are stored with the highest byte first, on whatever machine they are read.
uint32_t read_u32(const unsigned char* at) {
    return uint32_t{at[0]} << 24 | uint32_t{at[1]} << 16 | uint32_t{at[2]} << 8 | at[3];
}
int32_t read_s32(const unsigned char* at) { return static_cast<int32_t>(read_u32(at)); }
int64_t read_s64(const unsigned char* at) {
    return static_cast<int64_t>(uint64_t{read_u32(at)} << 32 | read_u32(at + 4));
}

template <typename T> bool read_counts(input& in, datelib_zone_counts<T>* counts) {
    const unsigned char* at = in.take(24);
    if (!at) return false;
    *counts = {read_u32(at),      read_u32(at + 4),  read_u32(at + 8),
               read_u32(at + 12), read_u32(at + 16), read_u32(at + 20)};
    return true;
}

// Where the arrays of the 64-bit part lie in the data.
struct zone_arrays {
    const unsigned char *times, *time_types, *types, *abbr_text, *leaps, *std_indicators, *ut_indicators;
};

// The calls must keep the file's order, since each begins where the one before ended. The counts
// come from 32 bits, so the products can't overflow in 64; a failed take shows up as null in the
// final test.
bool find_arrays(input& in, const datelib_zone_counts<uint64_t>& counts, zone_arrays* arrays) {
    arrays->times = in.take(counts.transition_count * 8);
    arrays->time_types = in.take(counts.transition_count);
    arrays->types = in.take(counts.type_count * 6);
    arrays->abbr_text = in.take(counts.abbr_length);
    arrays->leaps = in.take(counts.leap_count * 12);
    arrays->std_indicators = in.take(counts.std_indicator_count);
    arrays->ut_indicators = in.take(counts.ut_indicator_count);
    return arrays->times && arrays->time_types && arrays->types && arrays->abbr_text && arrays->leaps &&
           arrays->std_indicators && arrays->ut_indicators;
}

int check_arrays(const datelib_zone_counts<uint64_t>& counts, const zone_arrays& arrays) {
    // A transition names its type with one byte, hence 256 at most; at least one type is needed
    // because type 0 holds before the first transition.
    if (!counts.type_count || counts.type_count > 256 || counts.std_indicator_count > counts.type_count ||
        counts.ut_indicator_count > counts.type_count) {
        return DATELIB_ZONE_BAD_COUNTS;
    }
    for (uint64_t i = 0; i < counts.transition_count; i++) {
        // datelib_find_local_type does a binary search, which needs strictly rising times.
        if (i && read_s64(arrays.times + i * 8) <= read_s64(arrays.times + (i - 1) * 8)) return DATELIB_ZONE_UNORDERED;
        if (arrays.time_types[i] >= counts.type_count) return DATELIB_ZONE_BAD_COUNTS;
    }
    for (uint64_t i = 0; i < counts.type_count; i++) {
        // With the start inside the text and the zero byte that copy_arrays adds, reading an
        // abbreviation ends within the block.
        if (arrays.types[i * 6 + 5] >= counts.abbr_length) return DATELIB_ZONE_NO_ABBR;
    }
    return DATELIB_ZONE_OK;
}

template <typename T> T* new_array(uint64_t count) { return static_cast<T*>(_ecalloc(count, sizeof(T))); }

void copy_arrays(datelib_timezone_info* info, const zone_arrays& arrays) {
    const auto& counts = info->counts64;
    // Arrays without elements stay null, as ecalloc left them; copy_array passes such nulls on.
    if (counts.transition_count) {
        info->transition_times = new_array<int64_t>(counts.transition_count);
        info->transition_types = new_array<uint8_t>(counts.transition_count);
        for (uint64_t i = 0; i < counts.transition_count; i++) {
            info->transition_times[i] = read_s64(arrays.times + i * 8);
        }
        memcpy(info->transition_types, arrays.time_types, counts.transition_count);
    }
    info->local_types = new_array<datelib_local_type>(counts.type_count);
    for (uint64_t i = 0; i < counts.type_count; i++) {
        const unsigned char* at = arrays.types + i * 6;
        // There may be fewer indicators than types; the remaining types get 0.
        info->local_types[i] = {read_s32(at), at[4] != 0, at[5],
                                i < counts.std_indicator_count ? arrays.std_indicators[i] : 0u,
                                i < counts.ut_indicator_count ? arrays.ut_indicators[i] : 0u};
    }
    // Keeps the zero bytes between the abbreviations and adds one at the end, as the file's last
    // one may lack it.
    info->abbr_text = _estrndup(reinterpret_cast<const char*>(arrays.abbr_text), counts.abbr_length);
    if (counts.leap_count) {
        info->leap_seconds = new_array<datelib_leap_second>(counts.leap_count);
        for (uint64_t i = 0; i < counts.leap_count; i++) {
            info->leap_seconds[i] = {read_s64(arrays.leaps + i * 12), read_s32(arrays.leaps + i * 12 + 8)};
        }
    }
}

// The local type of a rule's half: one that the file has, or a new one. -1: no room for more.
int32_t rule_type(datelib_timezone_info* info, const rule_text& text, bool dst) {
    // A reference, so the counts in info grow together with the arrays below.
    auto& counts = info->counts64;
    size_t length = text.abbr_length[dst];
    for (uint64_t i = 0; i < counts.type_count; i++) {
        const datelib_local_type& type = info->local_types[i];
        const char* abbr = info->abbr_text + type.abbr_index;
        if (type.utc_offset == text.utc_offset[dst] && type.is_dst == dst && strlen(abbr) == length &&
            memcmp(abbr, text.abbr[dst], length) == 0) {
            return static_cast<int32_t>(i);
        }
    }
    // One more type wouldn't fit the single byte of transition_types.
    if (counts.type_count == 256) return -1;
    // The text may lack its last zero byte: start after the one that _estrndup appended.
    uint64_t abbr_index = counts.abbr_length + 1;
    info->abbr_text = erealloc_array(info->abbr_text, abbr_index + length + 1);
    memcpy(info->abbr_text + abbr_index, text.abbr[dst], length);
    info->abbr_text[abbr_index + length] = 0;
    // The final zero byte isn't counted. With a length of 8, "EST" starts at 9, has its zero at
    // 12, and the length becomes 12.
    counts.abbr_length = abbr_index + length;
    info->local_types = erealloc_array(info->local_types, counts.type_count + 1);
    info->local_types[counts.type_count] = {text.utc_offset[dst], dst, static_cast<uint32_t>(abbr_index), 0, 0};
    return static_cast<int32_t>(counts.type_count++);
}

// Files may list transitions up to 2037 or leave all that follow the rule to it. Both give the same list here.
void list_rule_transitions(datelib_timezone_info* info) {
    auto& counts = info->counts64;
    // Needs at least one transition, which apply_rule checks before the call.
    int64_t last = info->transition_times[counts.transition_count - 1];
    int64_t year, month, day;
    datelib_date_from_day_number(floor_div(last, day_seconds), &year, &month, &day);
    // Outside 1800 to 2036 nothing is added, which bounds the room below to 476 more entries;
    // datelib_find_local_type then relies on the rule after the last transition.
    if (year >= last_listed_year || year < 1800) return;
    // Two changes a year, with the last transition's own year included: from 2007 on that is 62
    // entries.
    uint64_t room = counts.transition_count + 2 * static_cast<uint64_t>(last_listed_year - year + 1);
    info->transition_times = erealloc_array(info->transition_times, room);
    info->transition_types = erealloc_array(info->transition_types, room);
    for (; year <= last_listed_year; year++) {
        rule_moment changes[2];
        changes_of_year(info, year, changes);
        for (const rule_moment& change : changes) {
            // Passes over changes of the first year that the list already covers, and keeps the
            // times strictly rising.
            if (change.time <= info->transition_times[counts.transition_count - 1]) continue;
            info->transition_times[counts.transition_count] = change.time;
            info->transition_types[counts.transition_count++] = static_cast<uint8_t>(change.type);
        }
    }
}

void apply_rule(datelib_timezone_info* info, zone_text text) {
    // With both types at -1 there is no rule. A footer that can't be read ends up here too and
    // isn't an error.
    info->rule = {-1, -1, {}, {}};
    rule_text rule;
    if (!read_rule(text, &rule)) return;
    int32_t std_type = rule_type(info, rule, false);
    int32_t dst_type = rule.has_dst ? rule_type(info, rule, true) : -1;
    // When a type finds no room the rule is dropped as a whole, since half of it would give wrong
    // times.
    if (std_type < 0 || (rule.has_dst && dst_type < 0)) return;
    info->rule = {std_type, dst_type, rule.dst_start, rule.dst_end};
    if (!rule.has_dst) return;
    // Daylight time that ends as the next one begins never ends.
    rule_moment changes[2], next_changes[2];
    changes_of_year(info, 2001, changes);
    changes_of_year(info, 2002, next_changes);
    // "EST5EDT,0/0,J365/25" starts on January 1 at 5:00 UTC and ends at 5:00 UTC on the next
    // January 1. The daylight type then takes the place of the standard one and the rule has no
    // changes left.
    if (changes[1].type == std_type && changes[1].time == next_changes[0].time) {
        info->rule.std_type = dst_type;
        info->rule.dst_type = -1;
    } else if (info->counts64.transition_count) {
        // An empty list is left empty: the lookup then asks the rule for each epoch, before and
        // after 1970 alike.
        list_rule_transitions(info);
    }
}

// The coordinates stay 0 from ecalloc. The comment is allocated although it is constant, because
// it gets freed like a read one.
void set_no_location(datelib_timezone_info* info) {
    strcpy(info->location.country_code, "??");
    info->location.comments = _estrdup("?");
}

// Reads two coordinates and a length, then that many bytes of comment, which may be none.
int read_stored_location(input& in, datelib_timezone_info* info) {
    const unsigned char* at = in.take(12);
    const unsigned char* comments = at ? in.take(read_u32(at + 8)) : nullptr;
    if (!comments) return DATELIB_ZONE_BAD_COUNTS;
    // Stored as hundred-thousandths of a degree above the lowest value, to avoid a sign: 13886666
    // gives 48.86666.
    info->location.latitude = read_u32(at) / 100000.0 - 90;
    info->location.longitude = read_u32(at + 4) / 100000.0 - 180;
    info->location.comments = _estrndup(reinterpret_cast<const char*>(comments), read_u32(at + 8));
    return DATELIB_ZONE_OK;
}

bool is_version(unsigned char byte) { return byte == '2' || byte == '3'; }

// Whether a header starts with the mark and a version that can be read.
bool has_mark(const unsigned char* header, std::string_view mark) {
    // The version byte follows the mark, so it lies at 3 after "KIV" and at 4 after "TZif". A null
    // header, from data that is too short, has no mark.
    return header && memcmp(header, mark.data(), mark.size()) == 0 && is_version(header[mark.size()]);
}

int parse(datelib_timezone_info* info, input in) {
    const unsigned char* header = in.take(20);
    bool stored = has_mark(header, "KIV");
    if (!stored && !has_mark(header, "TZif")) return DATELIB_ZONE_BAD_VERSION;

    auto& old = info->counts32;
    if (!read_counts(in, &old)) return DATELIB_ZONE_BAD_COUNTS;
    // The 32-bit part is skipped by its size, with times of 4 bytes instead of 8. Adding up in 64
    // bits keeps large counts from wrapping round to a small size.
    uint64_t old_size = uint64_t{old.transition_count} * 5 + uint64_t{old.type_count} * 6 + old.abbr_length +
                        uint64_t{old.leap_count} * 8 + old.std_indicator_count + old.ut_indicator_count;
    if (!in.take(old_size)) return DATELIB_ZONE_BAD_COUNTS;
    if (!has_mark(in.take(20), "TZif")) return DATELIB_ZONE_NO_64BIT;

    zone_arrays arrays;
    if (!read_counts(in, &info->counts64) || !find_arrays(in, info->counts64, &arrays)) return DATELIB_ZONE_BAD_COUNTS;
    // Must come before the copying: what follows uses the type and abbreviation indexes without
    // testing them again.
    if (int error = check_arrays(info->counts64, arrays)) return error;

    const char* footer = reinterpret_cast<const char*>(in.at);
    // The footer is one line of text between two newlines; both are required even when the text is
    // empty.
    if (!in.left || *footer != '\n') return DATELIB_ZONE_BAD_COUNTS;
    const char* footer_end = static_cast<const char*>(memchr(footer + 1, '\n', in.left - 1));
    if (!footer_end) return DATELIB_ZONE_BAD_COUNTS;
    // Moves past the footer, because a stored location begins right after it.
    in.take(static_cast<uint64_t>(footer_end + 1 - footer));

    copy_arrays(info, arrays);
    // Needs the copies made just before, as rule_type searches the local types and enlarges them.
    apply_rule(info, {footer + 1, footer_end});
    if (!stored) {
        set_no_location(info);
        return DATELIB_ZONE_OK;
    }
    info->bc = header[4] == 1;
    // Two letters; the zero byte after them is there from ecalloc.
    memcpy(info->location.country_code, header + 5, 2);
    return read_stored_location(in, info);
}

template <typename T> T* copy_array(const T* array, uint64_t count) {
    if (!array) return nullptr;
    T* copy = emalloc_array<T>(count);
    memcpy(copy, array, count * sizeof(T));
    return copy;
}

} // namespace

// On success the caller owns the result and frees it with datelib_timezone_info_free. On failure
// the result is null and *error_code says why.
datelib_timezone_info* datelib_zone_parse(const char* name, const unsigned char* data, size_t size, int* error_code) {
    datelib_timezone_info* info = ecalloc<datelib_timezone_info>();
    info->name = _estrdup(name);
    *error_code = parse(info, {data, size});
    if (*error_code == DATELIB_ZONE_OK) return info;
    // parse may stop halfway and leaves the cleaning up to this call; fields it didn't reach are
    // still null.
    datelib_timezone_info_free(info);
    return nullptr;
}

void datelib_timezone_info_free(datelib_timezone_info* info) {
    // The pointers are gathered before anything is freed, so info itself can be in the list.
    void* owned[] = {info->name,      info->transition_times, info->transition_types,  info->local_types,
                     info->abbr_text, info->leap_seconds,     info->location.comments, info};
    for (void* block : owned) _efree(block);
}

datelib_timezone_info* datelib_timezone_info_copy(const datelib_timezone_info* info) {
    const auto& counts = info->counts64;
    datelib_timezone_info* copy = ecalloc<datelib_timezone_info>();
    copy->name = _estrdup(info->name);
    copy->counts32 = info->counts32;
    copy->counts64 = counts;
    copy->transition_times = copy_array(info->transition_times, counts.transition_count);
    copy->transition_types = copy_array(info->transition_types, counts.transition_count);
    copy->local_types = copy_array(info->local_types, counts.type_count);
    // One byte more than the length, for the zero that ends the last abbreviation.
    copy->abbr_text = copy_array(info->abbr_text, counts.abbr_length + 1);
    copy->leap_seconds = copy_array(info->leap_seconds, counts.leap_count);
    copy->rule = info->rule;
    return copy;
}

// The result points into info and lives no longer than it does. It is null when neither
// transitions nor a rule decide and there isn't exactly one type.
const datelib_local_type* datelib_find_local_type(const datelib_timezone_info* info, int64_t epoch,
                                                  int64_t* transition_start) {
    *transition_start = INT64_MIN;
    uint64_t count = info->counts64.transition_count;
    if (!count) {
        if (info->rule.dst_type >= 0) {
            rule_moment found = rule_at(info, epoch);
            *transition_start = found.time;
            return &info->local_types[found.type];
        }
        if (info->rule.std_type >= 0) return &info->local_types[info->rule.std_type];
        return info->counts64.type_count == 1 ? &info->local_types[0] : nullptr;
    }
    const int64_t* times = info->transition_times;
    // Before the first transition type 0 holds, with no known start.
    if (epoch < times[0]) return &info->local_types[0];
    // The last transition at or before the epoch: with times 100 and 200, epoch 199 gives index 0
    // and epoch 200 gives 1.
    uint64_t last = static_cast<uint64_t>(std::upper_bound(times, times + count, epoch) - times) - 1;
    *transition_start = times[last];
    int32_t type = info->transition_types[last];
    if (last == count - 1 && info->rule.dst_type >= 0) {
        rule_moment found = rule_at(info, epoch);
        // The rule counts once it has a change later than the last listed one; until then the
        // listed type stays in force.
        if (found.time > times[last]) {
            *transition_start = found.time;
            type = found.type;
        }
    }
    return &info->local_types[type];
}

// The abbreviation points into info and isn't a copy.
datelib_zone_moment datelib_zone_moment_at(const datelib_timezone_info* info, int64_t epoch) {
    int64_t start;
    if (const datelib_local_type* type = datelib_find_local_type(info, epoch, &start)) {
        return {type->utc_offset, type->is_dst, info->abbr_text + type->abbr_index, start};
    }
    // No type is known: offset 0, with the first abbreviation of the zone if it has a text.
    return {0, 0, info->abbr_text ? info->abbr_text : "GMT", 0};
}

datelib_zone_offset* datelib_zone_offset_at(int64_t epoch, const datelib_timezone_info* info) {
    datelib_zone_moment moment = datelib_zone_moment_at(info, epoch);
    datelib_zone_offset* offset = datelib_zone_offset_new();
    offset->utc_offset = moment.utc_offset;
    offset->is_dst = moment.is_dst;
    offset->transition_start = moment.transition_start;
    // Walks back from the newest leap second to the latest one before the epoch; one at the epoch
    // itself doesn't count yet. Testing i before lowering it ends the loop at 0 without wrapping.
    for (uint64_t i = info->counts64.leap_count; i-- > 0;) {
        if (info->leap_seconds[i].time >= epoch) continue;
        offset->leap_correction = -info->leap_seconds[i].correction;
        break;
    }
    // Copied, so the offset can outlive the zone.
    offset->abbr = _estrdup(moment.abbr);
    return offset;
}

int datelib_is_dst_at(int64_t epoch, const datelib_timezone_info* info) {
    int64_t start;
    const datelib_local_type* type = datelib_find_local_type(info, epoch, &start);
    // -1 tells an unknown type from standard time, which is 0.
    return type ? type->is_dst : -1;
}

const char* datelib_error_message(int code) {
    // Indexed by code, so the order must follow the numbers of the DATELIB_ZONE codes.
    static const char* const messages[] = {
        "No error",
        "Can not allocate buffer for parsing",
        "Corrupt tzfile: The transitions in the file don't always increase",
        "Corrupt tzfile: The expected 64-bit preamble is missing",
        "Corrupt tzfile: No abbreviation could be found for a transition",
        "The version used in this timezone identifier is unsupported",
        "No timezone with this name could be found",
        "Corrupt tzfile: A count or an index is out of bounds",
    };
    return code >= 0 && code < std::ssize(messages) ? messages[code] : "Unknown error code";
}

void datelib_dump_timezone_info(const datelib_timezone_info* info) {
    const auto& counts = info->counts64;
    printf("Country Code:      %s\n", info->location.country_code);
    printf("Geo Location:      %f,%f\n", info->location.latitude, info->location.longitude);
    printf("Comments:\n%s\n", info->location.comments ? info->location.comments : "");
    printf("BC:                %s\n", info->bc ? "" : "yes");
    printf("\n64-bit:\n");
    printf("UTC/Local count:   %lu\n", counts.ut_indicator_count);
    printf("Std/Wall count:    %lu\n", counts.std_indicator_count);
    printf("Leap.sec. count:   %lu\n", counts.leap_count);
    printf("Trans. count:      %lu\n", counts.transition_count);
    printf("Local types count: %lu\n", counts.type_count);
    printf("Zone Abbr. count:  %lu\n", counts.abbr_length);
    auto print_type = [info](int index) {
        const datelib_local_type& type = info->local_types[index];
        printf(" = %3d [%5ld %1d %3d '%s' (%d,%d)]\n", index, static_cast<long>(type.utc_offset), type.is_dst,
               static_cast<int>(type.abbr_index), info->abbr_text + type.abbr_index,
               static_cast<int>(type.std_indicator), static_cast<int>(type.ut_indicator));
    };
    // The first row has no time: it shows type 0, which holds before the first transition.
    // check_arrays has made sure that it exists.
    printf("%16s (%20s)", "", "");
    print_type(0);
    for (uint64_t i = 0; i < counts.transition_count; i++) {
        printf("%016lX (%20ld)", static_cast<unsigned long>(info->transition_times[i]), info->transition_times[i]);
        print_type(info->transition_types[i]);
    }
    for (uint64_t i = 0; i < counts.leap_count; i++) {
        const datelib_leap_second& leap = info->leap_seconds[i];
        printf("%016lX (%20ld) = %d\n", static_cast<unsigned long>(leap.time), leap.time, leap.correction);
    }
}
