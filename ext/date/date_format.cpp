// Instants as text and as single numbers.
#include "date_module.h"

#include <cstdlib>
#include <ctime>
#include <optional>

#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/runtime/vorn_parameters.h"
#include "ext/date/lib/calendar.h"
#include "main/kiv.h"

const char* const date_day_names[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
const char* const date_month_names[] = {"",     "January", "February",  "March",   "April",    "May",     "June",
                                        "July", "August",  "September", "October", "November", "December"};

namespace {

int64_t weekday(const datelib_time* t) { return datelib_weekday(t->year, t->month, t->day); }
int64_t twelve_hour(const datelib_time* t) { return t->hour % 12 ? t->hour % 12 : 12; }
bool is_leap_year(const datelib_time* t) { return datelib_month_days(t->year, 2) == 29; }

// A thousandth of the day in a zone one hour east of UTC.
int64_t swatch_beat(const datelib_time* t) {
    int64_t beat = (t->epoch % 86400 + 3600) * 10;
    if (beat < 0) beat += 864000;
    return beat / 864 % 1000;
}

std::string_view ordinal_suffix(int64_t day) {
    if (day >= 10 && day <= 19) return "th";
    switch (day % 10) {
    case 1: return "st";
    case 2: return "nd";
    case 3: return "rd";
    default: return "th";
    }
}

// What a time's zone says about it.
datelib_zone_moment zone_moment(const datelib_time* t) {
    if (t->zone_type == DATELIB_ZONE_ID) return datelib_zone_moment_at(t->tz_info, t->epoch);
    if (t->zone_type == DATELIB_ZONE_ABBR) return {t->utc_offset + 3600 * t->is_dst, t->is_dst, t->tz_abbr, 0};
    return {t->utc_offset, 0, nullptr, 0};
}

// As "%0*ld" prints it: a minus sign counts to the width.
void append_number(text_builder& to, int64_t number, size_t width = 1) {
    char digits[24], *const end = digits + sizeof digits, *at = end;
    uint64_t rest = number < 0 ? 0 - static_cast<uint64_t>(number) : static_cast<uint64_t>(number);
    do *--at = static_cast<char>('0' + rest % 10);
    while (rest /= 10);
    const size_t sign = number < 0;
    while (static_cast<size_t>(end - at) + sign < width) *--at = '0';
    if (sign) *--at = '-';
    to.append({at, end});
}

struct date_formatter {
    text_builder& out;
    const datelib_time* t;
    bool local;
    const datelib_zone_moment* zone = nullptr; // null: not known yet
    datelib_zone_moment found_zone{0, 0, "GMT", 0};
    int64_t week_year = 0, week = 0; // 0: not known yet

    void text(std::string_view s) { out.append(s); }
    void short_name(const char* name) { out.append({name, 3}); }

    void two_digits(int64_t n) {
        if (VORN_UNLIKELY(n < 0 || n > 99)) return number(n, 2);
        char* at = out.room(2);
        at[0] = static_cast<char>('0' + n / 10);
        at[1] = static_cast<char>('0' + n % 10);
        out.wrote(2);
    }
    VORN_NOINLINE void number(int64_t n, size_t width = 1) { append_number(out, n, width); }
    void four_digits(int64_t n) {
        if (VORN_UNLIKELY(n < 0 || n > 9999)) return number(n, 4);
        two_digits(n / 100);
        two_digits(n % 100);
    }

    const datelib_zone_moment& moment() {
        if (zone) return *zone;
        if (local) found_zone = zone_moment(t);
        return *(zone = &found_zone);
    }
    void find_week() {
        if (!week) datelib_iso_week(t->year, t->month, t->day, &week, &week_year);
    }

    void offset(int32_t seconds, std::string_view separator) {
        out.append(seconds < 0 ? '-' : '+');
        two_digits(std::abs(seconds / 3600));
        text(separator);
        two_digits(std::abs(seconds % 3600 / 60));
    }
    void zone_identifier() {
        if (!local) text("UTC");
        else if (t->zone_type == DATELIB_ZONE_ID) text(t->tz_info->name);
        else if (t->zone_type == DATELIB_ZONE_ABBR) text(t->tz_abbr);
        else offset(t->utc_offset, ":");
    }
    void zone_abbreviation() {
        if (moment().abbr) return text(moment().abbr);
        text("GMT");
        offset(moment().utc_offset, "");
    }
    void clock() {
        two_digits(t->hour);
        out.append(':');
        two_digits(t->minute);
        out.append(':');
        two_digits(t->second);
    }
    void iso_8601() {
        four_digits(t->year);
        out.append('-');
        two_digits(t->month);
        out.append('-');
        two_digits(t->day);
        out.append('T');
        clock();
        offset(moment().utc_offset, ":");
    }
    void mail_date() {
        short_name(date_day_names[weekday(t)]);
        text(", ");
        two_digits(t->day);
        out.append(' ');
        short_name(date_month_names[t->month]);
        out.append(' ');
        four_digits(t->year);
        out.append(' ');
        clock();
        out.append(' ');
        offset(moment().utc_offset, "");
    }

    void item(char c) {
        switch (c) {
        case 'd': return two_digits(t->day);
        case 'D': return short_name(date_day_names[weekday(t)]);
        case 'j': return number(t->day);
        case 'l': return text(date_day_names[weekday(t)]);
        case 'N': return number(datelib_iso_weekday(t->year, t->month, t->day));
        case 'S': return text(ordinal_suffix(t->day));
        case 'w': return number(weekday(t));
        case 'z': return number(datelib_year_day(t->year, t->month, t->day));
        case 'W': find_week(); return two_digits(week);
        case 'o': find_week(); return number(week_year);
        case 'F': return text(date_month_names[t->month]);
        case 'm': return two_digits(t->month);
        case 'M': return short_name(date_month_names[t->month]);
        case 'n': return number(t->month);
        case 't': return number(datelib_month_days(t->year, t->month));
        case 'L': return number(is_leap_year(t));
        case 'Y': return t->year < 0 ? number(t->year, 5) : four_digits(t->year);
        case 'y': return two_digits(t->year % 100);
        case 'a': return text(t->hour < 12 ? "am" : "pm");
        case 'A': return text(t->hour < 12 ? "AM" : "PM");
        case 'B': return number(swatch_beat(t), 3);
        case 'g': return number(twelve_hour(t));
        case 'G': return number(t->hour);
        case 'h': return two_digits(twelve_hour(t));
        case 'H': return two_digits(t->hour);
        case 'i': return two_digits(t->minute);
        case 's': return two_digits(t->second);
        case 'u': return number(t->microsecond, 6);
        case 'v': return number(t->microsecond / 1000, 3);
        case 'e': return zone_identifier();
        case 'I': return number(moment().is_dst);
        case 'O': return offset(moment().utc_offset, "");
        case 'P': return offset(moment().utc_offset, ":");
        case 'T': return zone_abbreviation();
        case 'Z': return number(moment().utc_offset);
        case 'c': return iso_8601();
        case 'r': return mail_date();
        case 'U': return number(t->epoch);
        default: return out.append(c);
        }
    }

    vorn_string* run(std::string_view format) {
        for (size_t i = 0; i < format.size(); ++i) {
            if (format[i] != '\\') item(format[i]);
            else out.append(++i < format.size() ? format[i] : '\0');
        }
        return out.finish();
    }
};

void format_function(vorn_execute_data* frame, vval* return_value, bool local) {
    std::string_view format;
    int64_t epoch = frame->num_args() > 1 ? 0 : kiv_time();
    if (!read_args(frame, format, OPTIONAL, epoch)) return return_value->set_false();
    return_value->set_string(kiv_format_date(format, epoch, local));
}

} // namespace

date_instant::date_instant(int64_t epoch, bool local) {
    if (local) {
        time.tz_info = get_timezone_info();
        time.zone_type = DATELIB_ZONE_ID;
        zone = datelib_zone_moment_at(time.tz_info, epoch);
    }
    datelib_epoch_to_utc(&time, add_capped(epoch, zone.utc_offset));
    time.epoch = epoch;
    time.utc_offset = zone.utc_offset;
    time.is_dst = zone.is_dst;
    time.is_localtime = time.have_zone = local;
}

vorn_string* date_format_engine(std::string_view format, const datelib_time* time, bool local) {
    text_builder out;
    return date_formatter{out, time, local}.run(format);
}

vorn_string* date_interval_format(std::string_view format, const datelib_relative_time& interval) {
    text_builder out;
    for (size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%') {
            out.append(format[i]);
            continue;
        }
        if (++i == format.size()) break;
        const char letter = format[i];
        const size_t width = letter >= 'a' ? 1 : letter == 'F' ? 6 : 2; // capitals are filled with zeros
        switch (letter) {
        case 'Y':
        case 'y': append_number(out, interval.y, width); break;
        case 'M':
        case 'm': append_number(out, interval.m, width); break;
        case 'D':
        case 'd': append_number(out, interval.d, width); break;
        case 'H':
        case 'h': append_number(out, interval.h, width); break;
        case 'I':
        case 'i': append_number(out, interval.i, width); break;
        case 'S':
        case 's': append_number(out, interval.s, width); break;
        case 'F':
        case 'f': append_number(out, interval.us, width); break;
        case 'a':
            if (interval.days == UNSET) out.append("(unknown)");
            else append_number(out, static_cast<int32_t>(interval.days));
            break;
        case 'R': out.append(interval.invert ? '-' : '+'); break;
        case 'r': out.append(interval.invert ? "-" : ""); break;
        case '%': out.append('%'); break;
        default: out.append(format.substr(i - 1, 2));
        }
    }
    return out.finish();
}

vorn_string* kiv_format_date(const char* format, size_t length, int64_t epoch, int local) {
    date_instant instant(epoch, local);
    text_builder out;
    return date_formatter{out, &instant.time, local != 0, &instant.zone}.run({format, length});
}

// One part of the date as a number, or nothing for a letter that has none.
static std::optional<int64_t> number_for(char letter, int64_t epoch, bool local) {
    const date_instant instant(epoch, local);
    const datelib_time* t = &instant.time;
    switch (letter) {
    case 'B': return swatch_beat(t);
    case 'd':
    case 'j': return t->day;
    case 'h':
    case 'g': return twelve_hour(t);
    case 'H':
    case 'G': return t->hour;
    case 'i': return t->minute;
    case 'I': return t->is_dst;
    case 'L': return is_leap_year(t);
    case 'm':
    case 'n': return t->month;
    case 's': return t->second;
    case 't': return datelib_month_days(t->year, t->month);
    case 'U': return epoch;
    case 'w': return weekday(t);
    case 'W': {
        int64_t week, week_year;
        datelib_iso_week(t->year, t->month, t->day, &week, &week_year);
        return week;
    }
    case 'y': return t->year % 100;
    case 'Y': return t->year;
    case 'z': return datelib_year_day(t->year, t->month, t->day);
    case 'Z': return t->utc_offset;
    default: return std::nullopt;
    }
}

int32_t kiv_idate(char character, int64_t epoch, int gmt) {
    return static_cast<int32_t>(number_for(character, epoch, !gmt).value_or(-1));
}

void fn_date(vorn_execute_data* frame, vval* return_value) { format_function(frame, return_value, true); }
void fn_gmdate(vorn_execute_data* frame, vval* return_value) { format_function(frame, return_value, false); }

void fn_idate(vorn_execute_data* frame, vval* return_value) {
    std::string_view format;
    int64_t epoch = frame->num_args() > 1 ? 0 : kiv_time();
    return_value->set_false();
    if (!read_args(frame, format, OPTIONAL, epoch)) return;
    if (format.size() != 1) return kiv_warn("idate format is one char");
    const auto value = number_for(format[0], epoch, true);
    if (!value) return kiv_warn("Unrecognized date format token.");
    return_value->set_long(*value);
}

// %s is written out here: the C library would work it out in the process's own zone.
static vorn_string* with_epoch(std::string_view format, int64_t epoch) {
    text_builder text;
    for (size_t i = 0; i < format.size(); i += 2) {
        size_t percent = std::min(format.find('%', i), format.size());
        text.append(format.substr(i, percent - i));
        i = percent;
        if (format.substr(i, 2) == "%s") append_number(text, epoch);
        else text.append(format.substr(i, 2));
    }
    return text.finish();
}

void kiv_strftime(vorn_execute_data* frame, vval* return_value, int gmt) {
    std::string_view given;
    int64_t epoch = frame->num_args() > 1 ? 0 : kiv_time();
    return_value->set_false();
    if (!read_args(frame, given, OPTIONAL, epoch) || given.empty()) return;

    const date_instant instant(epoch, !gmt);
    const datelib_time& t = instant.time;
    tm parts{};
    if (__builtin_sub_overflow(t.year, 1900, &parts.tm_year)) return;
    parts.tm_sec = static_cast<int>(t.second);
    parts.tm_min = static_cast<int>(t.minute);
    parts.tm_hour = static_cast<int>(t.hour);
    parts.tm_mday = static_cast<int>(t.day);
    parts.tm_mon = static_cast<int>(t.month - 1);
    parts.tm_wday = static_cast<int>(weekday(&t));
    parts.tm_yday = static_cast<int>(datelib_year_day(t.year, t.month, t.day));
    parts.tm_isdst = t.is_dst;
    parts.tm_gmtoff = t.utc_offset;
    parts.tm_zone = instant.zone.abbr;

    constexpr size_t first_size = 256, last_size = 4096;
    vorn_string* format = with_epoch(given, epoch);
    for (size_t size = first_size; size <= last_size; size *= 2) {
        vorn_string* text = vorn_string_alloc(size);
        if (size_t length = std::strftime(text->bytes, size, format->bytes, &parts)) {
            return_value->set_new_string(vorn_string_resize(text, length));
            break;
        }
        vorn_string_release(text);
    }
    vorn_string_release(format);
}

void fn_strftime(vorn_execute_data* frame, vval* return_value) { kiv_strftime(frame, return_value, 0); }
void fn_gmstrftime(vorn_execute_data* frame, vval* return_value) { kiv_strftime(frame, return_value, 1); }
