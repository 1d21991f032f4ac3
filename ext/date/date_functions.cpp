// The clock, and instants from and into their parts.
#include <sys/time.h>

#include <ctime>

#include "Vorn/runtime/vorn_parameters.h"
#include "date_module.h"
#include "main/kiv.h"

namespace {

datelib_time* scan(std::string_view text, datelib_messages** messages) {
    return scan_date_string(text.data(), text.size(), messages, date_zone_database(), date_zone_lookup_callback);
}

// Null when the text isn't a date.
datelib_time* parse(std::string_view text) {
    datelib_messages* messages;
    datelib_time* time = scan(text, &messages);
    if (messages->error_count) {
        datelib_time_free(time);
        time = nullptr;
    }
    datelib_messages_free(messages);
    return time;
}

} // namespace

int64_t kiv_time() {
    timeval now;
    return gettimeofday(&now, nullptr) == 0 ? now.tv_sec : std::time(nullptr);
}

int64_t kiv_parse_date(const char* text) {
    datelib_time* time = parse(text);
    if (!time) return -1;
    datelib_time_reset_unset_fields(time);
    datelib_update_epoch(time, nullptr);
    int64_t epoch = time->epoch;
    datelib_time_free(time);
    return epoch;
}

void fn_time(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(kiv_time());
    else return_value->set_false();
}

void kiv_mktime(vorn_execute_data* frame, vval* return_value, int gmt) {
    int64_t given[6] = {};
    auto& [hour, minute, second, month, day, year] = given;
    if (!read_args(frame, OPTIONAL, hour, minute, second, month, day, year)) return return_value->set_false();
    if (year >= 0 && year < 70) year += 2000;
    else if (year >= 70 && year <= 100) year += 1900;
    uint32_t count = frame->num_args();
    if (!count) {
        kiv_error_docref0(nullptr, E_DEPRECATED, "You should be using the time() function instead");
        return return_value->set_long(kiv_time());
    }

    datelib_time time = date_instant(kiv_time(), !gmt).time;
    int64_t* const fields[] = {&time.hour, &time.minute, &time.second, &time.month, &time.day, &time.year};
    for (uint32_t i = 0; i < count; ++i) *fields[i] = given[i];
    datelib_update_epoch(&time, nullptr);
    return_value->set_long(time.epoch);
    _efree(time.tz_abbr);
}

void fn_mktime(vorn_execute_data* frame, vval* return_value) { kiv_mktime(frame, return_value, 0); }
void fn_gmmktime(vorn_execute_data* frame, vval* return_value) { kiv_mktime(frame, return_value, 1); }

void fn_checkdate(vorn_execute_data* frame, vval* return_value) {
    int64_t month, day, year;
    return_value->set_bool(read_args(frame, month, day, year) && year >= 1 && year <= 32767 &&
                           datelib_date_is_valid(year, month, day));
}

void fn_strtotime(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    int64_t epoch = frame->num_args() > 1 ? 0 : kiv_time();
    return_value->set_false();
    if (!read_args(frame, text, OPTIONAL, epoch)) return;
    const datelib_time now = date_instant(epoch).time;
    datelib_time* time = parse(text);
    if (!time) return;
    datelib_complete(time, &now);
    return_value->set_long(time->epoch);
    datelib_time_free(time);
}

void fn_localtime(vorn_execute_data* frame, vval* return_value) {
    int64_t epoch = frame->num_args() ? 0 : kiv_time();
    bool associative = false;
    if (!read_args(frame, OPTIONAL, epoch, associative)) return return_value->set_false();
    const datelib_time t = date_instant(epoch).time;
    const std::pair<std::string_view, int64_t> parts[] = {
        {"tm_sec", t.second},
        {"tm_min", t.minute},
        {"tm_hour", t.hour},
        {"tm_mday", t.day},
        {"tm_mon", t.month - 1},
        {"tm_year", t.year - 1900},
        {"tm_wday", datelib_weekday(t.year, t.month, t.day)},
        {"tm_yday", datelib_year_day(t.year, t.month, t.day)},
        {"tm_isdst", t.is_dst},
    };
    array_init(return_value);
    for (auto [name, value] : parts)
        if (associative) add_assoc_long(return_value, name, value);
        else add_next_index_long(return_value, value);
}

void fn_getdate(vorn_execute_data* frame, vval* return_value) {
    int64_t epoch = frame->num_args() ? 0 : kiv_time();
    if (!read_args(frame, OPTIONAL, epoch)) return return_value->set_false();
    const datelib_time t = date_instant(epoch).time;
    int64_t weekday = datelib_weekday(t.year, t.month, t.day);
    array_init(return_value);
    add_assoc_long(return_value, "seconds", t.second);
    add_assoc_long(return_value, "minutes", t.minute);
    add_assoc_long(return_value, "hours", t.hour);
    add_assoc_long(return_value, "mday", t.day);
    add_assoc_long(return_value, "wday", weekday);
    add_assoc_long(return_value, "mon", t.month);
    add_assoc_long(return_value, "year", t.year);
    add_assoc_long(return_value, "yday", datelib_year_day(t.year, t.month, t.day));
    add_assoc_string(return_value, "weekday", date_day_names[weekday]);
    add_assoc_string(return_value, "month", date_month_names[t.month]);
    add_index_long(return_value, 0, epoch);
}

namespace {

void add_field(vval* to, std::string_view name, int64_t value) {
    if (value == UNSET) add_assoc_bool(to, name, false);
    else add_assoc_long(to, name, value);
}

void add_messages(vval* to, std::string_view count_name, std::string_view name, const datelib_message* messages,
                  int32_t count) {
    vval list;
    array_init(&list);
    for (const datelib_message& m : std::span(messages, static_cast<size_t>(count)))
        add_index_string(&list, static_cast<uint64_t>(m.position), m.message);
    add_assoc_long(to, count_name, count);
    add_assoc_vval(to, name, &list);
}

void add_zone(vval* to, const datelib_time* t) {
    add_field(to, "zone_type", t->zone_type);
    if (t->zone_type == DATELIB_ZONE_ID) {
        if (t->tz_abbr) add_assoc_string(to, "tz_abbr", t->tz_abbr);
        if (t->tz_info) add_assoc_string(to, "tz_id", t->tz_info->name);
    } else if (t->zone_type != DATELIB_ZONE_NONE) {
        add_field(to, "zone", t->utc_offset);
        add_assoc_bool(to, "is_dst", t->is_dst);
        if (t->zone_type == DATELIB_ZONE_ABBR) add_assoc_string(to, "tz_abbr", t->tz_abbr);
    }
}

void add_relative(vval* to, const datelib_relative_time& r) {
    vval part;
    array_init(&part);
    add_assoc_long(&part, "year", r.y);
    add_assoc_long(&part, "month", r.m);
    add_assoc_long(&part, "day", r.d);
    add_assoc_long(&part, "hour", r.h);
    add_assoc_long(&part, "minute", r.i);
    add_assoc_long(&part, "second", r.s);
    if (r.have_weekday_relative) add_assoc_long(&part, "weekday", r.weekday);
    if (r.have_special_relative && r.special_type == DATELIB_SPECIAL_WEEKDAYS)
        add_assoc_long(&part, "weekdays", r.special_amount);
    if (r.first_last_day_of)
        add_assoc_bool(&part, r.first_last_day_of == DATELIB_FIRST_DAY_OF ? "first_day_of_month" : "last_day_of_month",
                       true);
    add_assoc_vval(to, "relative", &part);
}

// Frees both.
void date_parse_result(vval* result, datelib_time* t, datelib_messages* messages) {
    array_init(result);
    add_field(result, "year", t->year);
    add_field(result, "month", t->month);
    add_field(result, "day", t->day);
    add_field(result, "hour", t->hour);
    add_field(result, "minute", t->minute);
    add_field(result, "second", t->second);
    if (t->microsecond == UNSET) add_assoc_bool(result, "fraction", false);
    else add_assoc_double(result, "fraction", static_cast<double>(t->microsecond) / 1000000);
    date_add_parse_errors(result, messages);
    add_assoc_bool(result, "is_localtime", t->is_localtime);
    if (t->is_localtime) add_zone(result, t);
    if (t->have_relative) add_relative(result, t->relative);
    datelib_time_free(t);
    datelib_messages_free(messages);
}

} // namespace

void date_add_parse_errors(vval* to, const datelib_messages* messages) {
    add_messages(to, "warning_count", "warnings", messages->warnings, messages->warning_count);
    add_messages(to, "error_count", "errors", messages->errors, messages->error_count);
}

void fn_date_parse(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (!read_args(frame, text)) return return_value->set_false();
    datelib_messages* messages;
    datelib_time* time = scan(text, &messages);
    date_parse_result(return_value, time, messages);
}

void fn_date_parse_from_format(vorn_execute_data* frame, vval* return_value) {
    std::string_view format, text;
    if (!read_args(frame, format, text)) return return_value->set_false();
    datelib_messages* messages;
    datelib_time* time = parse_by_default_format(format.data(), text.data(), text.size(), &messages,
                                                 date_zone_database(), date_zone_lookup_callback);
    date_parse_result(return_value, time, messages);
}
