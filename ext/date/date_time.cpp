// DateTime and DateTimeImmutable, and the functions that are their methods.
#include <sys/time.h>

#include <charconv>

#include "Vorn/base/vorn_text_builder.h"
#include "date_objects.h"

// Implements the two date classes over one native record, together with the functions that double
// as their methods. A text is parsed, completed from the present moment and then put into an
// object. Methods that change a date first pick the object to work on, the receiver or a clone,
// then set fields and let the library find the new instant. Each parse replaces the messages in
// `date_globals`, which `getLastErrors` shows. Stored forms go through the same parser. The class
// pointers are set at registration, which must come before any other use.
vorn_class_entry *date_ce_interface, *date_ce_date, *date_ce_immutable;

namespace {

using date_class = vorn_native_class<date_object>;

// The two classes share their methods. A function stands for the method of DateTime.
vorn_class_entry* class_of_method(const vorn_execute_data* frame) {
    // The result is one of the two built-in classes even when the call comes through a subclass,
    // so factories that rely on it don't create objects of the subclass.
    return frame->func->common.scope == date_ce_immutable ? date_ce_immutable : date_ce_date;
}

// Reads a text, by a format if there is one, and keeps the messages for getLastErrors. Null when it is no date.
datelib_time* parse(std::string_view text, const char* format, bool report) {
    datelib_messages* messages;
    const datelib_zone_database* database = date_zone_database();
    datelib_time* time =
        format
            ? parse_by_default_format(format, text.data(), text.size(), &messages, database, date_zone_lookup_callback)
            : scan_date_string(text.data(), text.size(), &messages, database, date_zone_lookup_callback);
    // The messages are kept after a success too, as they may hold warnings. The new ones are in
    // place before the old are freed, so the global never points to freed memory.
    if (datelib_messages* old = std::exchange(date_globals.last_errors, messages)) datelib_messages_free(old);
    // Warnings alone don't make a text invalid; errors do. The parser gives a time even then, and
    // it has to be freed.
    if (!messages->error_count) return time;
    datelib_time_free(time);
    const datelib_message& first = messages->errors[0];
    // Only the first error is put in the warning. An error at the end of the text has a zero
    // character, which is printed as a space.
    if (report)
        kiv_warn("Failed to parse time string (%s) at position %d (%c): %s", text.data(), first.position,
                 first.character ? first.character : ' ', first.message);
    return nullptr;
}

// Takes what the text left open from the present moment in the zone, or without one in the text's or the default zone.
void complete(datelib_time* time, const timezone_object* zone) {
    datelib_time now{};
    if (zone) {
        date_set_zone(&now, zone);
    } else {
        now.zone_type = DATELIB_ZONE_ID;
        // The rules are borrowed from the text or from the default zone and aren't freed here.
        now.tz_info = time->tz_info ? time->tz_info : get_timezone_info();
    }
    if (time->zone_type == DATELIB_ZONE_ID && !time->tz_info) { // a format's "!" has taken the rules away
        time->zone_type = DATELIB_ZONE_NONE;
        time->utc_offset = time->is_dst = UNSET;
        _efree(std::exchange(time->tz_abbr, nullptr));
    }
    timeval clock;
    gettimeofday(&clock, nullptr);
    // The zone of `now` must be set before this call, because the local fields are worked out from
    // it.
    datelib_epoch_to_local(&now, clock.tv_sec);
    now.microsecond = clock.tv_usec;
    datelib_complete(time, &now);
    // `now` lives on the stack, and the abbreviation is the one part of it that is freed here.
    _efree(now.tz_abbr);
}

bool initialize(datelib_time** slot, std::string_view text, const char* format, const timezone_object* zone,
                bool report) {
    // An empty text means the present moment, but only without a format. With one, the empty text
    // goes to the format parser as it is.
    datelib_time* time = parse(text.empty() && !format ? "now" : text, format, report);
    if (time) complete(time, zone);
    // A failed text stores null, so an object that held a date before becomes unbuilt.
    date_replace_time(slot, time); // only now: a handler of warnings may have used the object meanwhile
    return time;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    std::string_view text;
    timezone_object* zone = nullptr;
    if (!read_args_or_throw(frame, OPTIONAL, text, or_null(of_class(zone, date_ce_timezone)))) return;
    // An object of a subclass may exist without its parent constructor having run, and such a zone
    // has no data to use.
    if (zone && !date_require_built(zone, "DateTimeZone")) return;
    date_object* self = vorn_unchecked_this<date_object>(frame);
    vorn_with_warnings_thrown(nullptr, [&] { initialize(&self->time, text, nullptr, zone, true); });
}

void create(vorn_execute_data* frame, vval* return_value, vorn_class_entry* ce, bool by_format) {
    std::string_view format, text;
    timezone_object* zone = nullptr;
    auto zone_parameter = or_null(of_class(zone, date_ce_timezone));
    // False is set in advance, so the early returns below need no result of their own.
    return_value->set_false();
    if (!(by_format ? read_args(frame, format, text, OPTIONAL, zone_parameter)
                    : read_args(frame, OPTIONAL, text, zone_parameter)))
        return;
    if (zone && !date_check_built(zone, "DateTimeZone")) return;
    datelib_time* time = nullptr;
    // Without a format parameter `format` is still a default view with a null pointer, which
    // `initialize` takes as no format. The object is made only once the text is accepted, and it
    // takes over the time. No warning is given for a bad text; the reasons are left for
    // `getLastErrors`.
    if (initialize(&time, text, format.data(), zone, false))
        vorn_new_native<date_object>(return_value, ce)->time = time;
}

void fn_create_from_other_class(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce = class_of_method(frame);
    // The source has to be of the opposite class, as each class converts only from the other one.
    vorn_class_entry* other = ce == date_ce_date ? date_ce_immutable : date_ce_date;
    date_object* source;
    if (!read_args(frame, of_class(source, other))) return;
    if (date_check_built(source, "DateTime")) date_new_date(return_value, ce, source->time);
    else return_value->set_false();
}

// Reads the arguments of a method that only looks at its date, and gives that. Null after a warning; the result is
// false.
template <class... To> const datelib_time* read_date(vorn_execute_data* frame, vval* return_value, To&&... to) {
    date_object* self;
    return_value->set_false();
    if (!read_method_args(frame, of_class(self, date_ce_interface), to...)) return nullptr;
    return date_check_built(self, "DateTime") ? self->time : nullptr;
}

// Reads the arguments of a method that changes its date, and gives the object to change: a clone for DateTimeImmutable.
// That object is the method's result too, even if it was never built. Null when there is nothing to change.
template <class... To> date_object* begin_change(vorn_execute_data* frame, vval* return_value, To&&... to) {
    vorn_class_entry* ce = class_of_method(frame);
    vorn_object* object;
    // The class asked for is that of the method, so a plain function, which stands for DateTime,
    // refuses a DateTimeImmutable.
    if (!read_method_args(frame, of_class(object, ce), to...)) {
        return_value->set_false();
        return nullptr;
    }
    vval receiver = vorn_object_value(object);
    // The clone keeps the receiver unchanged for DateTimeImmutable. For DateTime the result is the
    // receiver itself, which allows calls to be chained.
    if (ce == date_ce_immutable) return_value->set_object(object->handlers->clone_obj(&receiver));
    else vval_copy(return_value, &receiver);
    date_object* date = vorn_native<date_object>(return_value->obj);
    // Cloning may leave an exception pending, and the change must not go ahead then.
    return !executor_globals.exception && date_check_built(date, "DateTime") ? date : nullptr;
}

// Lets `change` set civil fields or a relative part, and finds the instant that they mean.
template <class Change> void change_fields(date_object* date, Change change) {
    const datelib_time before = *date->time;
    change(*date->time);
    datelib_settle(date->time, &before);
}

bool date_apply_modify(date_object* date, std::string_view text) {
    datelib_time* given = parse(text, nullptr, true);
    if (!given) return false;
    if (text.find('@') != text.npos) { // seconds since 1970 name one instant, whatever the date's zone
        // The instant is found first and then expressed in the date's own zone, which stays. For a
        // date at +02:00, "@86400" gives the hour 2 of the second day of 1970.
        complete(given, nullptr);
        datelib_epoch_to_local(date->time, given->epoch);
        date->time->microsecond = given->microsecond;
        datelib_time_free(given);
        return true;
    }
    // `given` isn't completed on this path, because the UNSET marks tell which fields the text
    // named. "+1 day" names none and only brings a relative part, so the date's own fields are the
    // starting point.
    change_fields(date, [given](datelib_time& time) {
        time.relative = given->relative;
        time.have_relative = given->have_relative;
        for (auto field : {&datelib_time::year, &datelib_time::month, &datelib_time::day, &datelib_time::microsecond})
            if (given->*field != UNSET) time.*field = given->*field;
        // Without an hour the whole time of day stays as it is.
        if (given->hour == UNSET) return;
        time.hour = given->hour;
        // A named hour resets the smaller units that weren't named: an hour of 10 alone turns
        // 14:25:36 into 10:00:00, and 10:30 turns it into 10:30:00.
        time.minute = given->minute == UNSET ? 0 : given->minute;
        time.second = given->minute == UNSET || given->second == UNSET ? 0 : given->second;
    });
    datelib_time_free(given);
    return true;
}

void move_by_interval(vorn_execute_data* frame, vval* return_value, bool back) {
    interval_object* interval;
    date_object* date = begin_change(frame, return_value, of_class(interval, date_ce_interval));
    // The result already holds the object here, so an unbuilt interval gives back an unchanged
    // date after the warning.
    if (!date || !date_check_built(interval, "DateInterval")) return;
    // Special relative parts are accepted for adding but not for subtracting. The date stays as it
    // was.
    if (back && interval->diff.have_special_relative)
        return kiv_warn("Only non-special relative time specifications are supported for subtraction");
    // The new time is computed from the old one before the old one is replaced.
    date_replace_time(&date->time, (back ? datelib_sub_interval : datelib_add_interval)(date->time, &interval->diff));
}

vorn_array* date_object_get_properties_date(vval* object) {
    date_object* self = vorn_native<date_object>(object->obj);
    date_property_view view{object->obj, self->displaced};
    if (const datelib_time* time = self->time) {
        // `parse_stored` reads this text back, so the two must agree on the format. The `u` keeps
        // the microseconds in the stored form.
        view.put("date", vorn_string_value(date_format_engine("Y-m-d H:i:s.u", time, time->is_localtime)));
        if (time->is_localtime) date_show_zone(view, time);
    }
    return view.table();
}

int date_object_compare_date(vval* a, vval* b) {
    // Objects that can't be compared give 1 in either order, so they are never equal. The same
    // holds for unbuilt dates below, after a warning.
    if (!date_class::owns(a->obj) || !date_class::owns(b->obj)) return 1;
    const datelib_time *first = vorn_native<date_object>(a->obj)->time,
                       *second = vorn_native<date_object>(b->obj)->time;
    if (first && second) return datelib_compare_times(first, second);
    kiv_warn("Trying to compare an incomplete DateTime or DateTimeImmutable object");
    return 1;
}

// Reads a stored date and what is to follow it. The reader of date texts knows years of four digits only, so it is
// given another year in place of a longer one.
datelib_time* parse_stored(std::string_view date, std::string_view zone) {
    int64_t year;
    auto [rest, error] = std::from_chars(date.begin(), date.end(), year);
    // The year must be followed by a dash to count as one. For "12345-06-07 08:09:10" it is 12345
    // and `rest` starts at "-06-07", so the parser gets "2000-06-07 08:09:10". The year 2000 is a
    // leap year, so a 29 February still passes.
    bool is_far = error == std::errc{} && (year > 9999 || year < -9999) && *rest == '-';
    if (is_far) date = {rest, date.end()};
    text_builder builder;
    if (is_far) builder.append("2000");
    // The present moment is used only when both parts are empty.
    builder.append(date.empty() && zone.empty() ? "now" : date);
    builder.append(' ');
    builder.append(zone);
    datelib_time* time = parse(builder.view(), nullptr, false);
    // The parser reads from the builder's memory, so this has to wait until it is done.
    builder.discard();
    // The real year goes in before the caller completes the time, so the instant is worked out
    // from it and not from 2000.
    if (time && is_far) time->year = year;
    return time;
}

// Null when the form is not that of a date.
datelib_time* date_restore(const vorn_array* stored) {
    const vval* date = date_stored_value(stored, "date", VVAL_STRING);
    const vval* type = date_stored_value(stored, "timezone_type", VVAL_LONG);
    const vval* name = date_stored_value(stored, "timezone", VVAL_STRING);
    // The three entries are required together, and the zone type must lie in the range from an
    // offset to an identifier.
    if (!date || !type || !name || type->num < DATELIB_ZONE_OFFSET || type->num > DATELIB_ZONE_ID) return nullptr;
    timezone_object zone{.type = DATELIB_ZONE_ID};
    if (type->num == DATELIB_ZONE_ID) {
        int error;
        // The lookup takes a C string and would see only the part before a zero byte, so a name
        // with one inside is refused.
        if (std::strlen(name->str->bytes) != name->str->len) return nullptr;
        zone.tz = date_zone_cache_get(name->str->bytes, date_zone_database(), &error);
        if (!zone.tz) return nullptr;
    }
    // An identifier is looked up and handed to `complete` as a zone object. The other two types,
    // such as the offset "+02:00", are appended to the text and read by the parser along with the
    // date.
    datelib_time* time = parse_stored(vorn_view(date->str), zone.tz ? "" : vorn_view(name->str));
    if (time) complete(time, zone.tz ? &zone : nullptr);
    return time;
}

void throw_invalid_form(const vorn_class_entry* ce) {
    vorn_throw_error(nullptr, "Invalid serialization data for %s object", ce->name->bytes);
}

void fn_set_state(vorn_execute_data* frame, vval* return_value) {
    vorn_array* stored;
    if (!read_args(frame, stored)) return return_value->set_false();
    vorn_class_entry* ce = class_of_method(frame);
    // The form is checked before an object exists, so a bad one creates nothing.
    if (datelib_time* time = date_restore(stored)) vorn_new_native<date_object>(return_value, ce)->time = time;
    else throw_invalid_form(ce);
}

void fn_wakeup(vorn_execute_data* frame, vval*) {
    datelib_time* time = date_restore(date_stored_form(frame));
    // The old time is replaced only when the stored form was good.
    if (time) date_replace_time(&vorn_unchecked_this<date_object>(frame)->time, time);
    else throw_invalid_form(date_ce_date);
}

int date_interface_gets_implemented(vorn_class_entry*, vorn_class_entry* ce) {
    // A user class gets through only by extending one of the two date classes. Built-in classes
    // aren't checked, which also lets DateTime and DateTimeImmutable themselves pass while they
    // are being declared.
    if (ce->type == VORN_USER_CLASS && !instanceof_function(ce, date_ce_date) &&
        !instanceof_function(ce, date_ce_immutable))
        vorn_error_noreturn(E_ERROR, "DateTimeInterface can't be implemented by user classes");
    return SUCCESS;
}

constexpr vorn_function_entry interface_methods[] = {
    abstract_method<"format($format)">(),
    abstract_method<"getTimezone()">(),
    abstract_method<"getOffset()">(),
    abstract_method<"getTimestamp()">(),
    abstract_method<"diff($object, $absolute=)">(),
    abstract_method<"__wakeup()">(),
    function_table_end,
};

// The two tables differ only in the signature of the conversion method. The functions behind them
// are shared and ask `class_of_method` where the class matters.
template <vorn_signature FromOtherClass>
constexpr vorn_function_entry methods[] = {
    function<"__construct($time=, $timezone=)">(fn_construct),
    function<"__wakeup()">(fn_wakeup),
    function<"__set_state(array $array)">(fn_set_state, VORN_FN_STATIC | VORN_FN_CHECKS_ARGUMENTS),
    function<FromOtherClass>(fn_create_from_other_class, VORN_FN_STATIC),
    function<"createFromFormat($format, $time, ?DateTimeZone $object=)">(fn_date_create_from_format, VORN_FN_STATIC),
    function<"getLastErrors()">(fn_date_get_last_errors, VORN_FN_STATIC),
    function<"format($format)">(fn_date_format),
    function<"modify($modify)">(fn_date_modify),
    function<"add($interval)">(fn_date_add),
    function<"sub($interval)">(fn_date_sub),
    function<"getTimezone()">(fn_date_timezone_get),
    function<"setTimezone($timezone)">(fn_date_timezone_set),
    function<"getOffset()">(fn_date_offset_get),
    function<"setTime($hour, $minute, $second=, $microseconds=)">(fn_date_time_set),
    function<"setDate($year, $month, $day)">(fn_date_date_set),
    function<"setISODate($year, $week, $day=)">(fn_date_isodate_set),
    function<"setTimestamp($unixtimestamp)">(fn_date_timestamp_set),
    function<"getTimestamp()">(fn_date_timestamp_get),
    function<"diff($object, $absolute=)">(fn_date_diff),
    function_table_end,
};

} // namespace

// The object has no date yet. `kiv_date_initialize` has to fill it before it can be used.
vval* kiv_date_instantiate(vorn_class_entry* ce, vval* cell) {
    object_init_ex(cell, ce);
    return cell;
}

int kiv_date_initialize(datelib_time** slot, const char* text, size_t length, const char* format, vval* zone_object,
                        int report) {
    // The cast isn't checked, so a caller must pass a DateTimeZone object or null.
    const timezone_object* zone = zone_object ? vorn_native<timezone_object>(zone_object->obj) : nullptr;
    if (zone && !date_check_built(zone, "DateTimeZone")) return 0;
    // With a length of 0 the text pointer isn't used and may be null. Without a format that means
    // the present moment.
    return initialize(slot, {length ? text : "", length}, format, zone, report);
}

// The time is copied and stays with the caller. It must not be null.
void date_new_date(vval* cell, vorn_class_entry* ce, const datelib_time* time) {
    if (date_object* date = vorn_new_native<date_object>(cell, ce)) date->time = datelib_time_copy(time);
}

void fn_date_create(vorn_execute_data* frame, vval* return_value) { create(frame, return_value, date_ce_date, false); }

void fn_date_create_immutable(vorn_execute_data* frame, vval* return_value) {
    create(frame, return_value, date_ce_immutable, false);
}

void fn_date_create_from_format(vorn_execute_data* frame, vval* return_value) {
    create(frame, return_value, class_of_method(frame), true);
}

void fn_date_create_immutable_from_format(vorn_execute_data* frame, vval* return_value) {
    create(frame, return_value, date_ce_immutable, true);
}

void fn_date_get_last_errors(vorn_execute_data*, vval* return_value) {
    // Nothing has been parsed yet. After any parse there are messages to show, even if it went
    // well.
    if (!date_globals.last_errors) return return_value->set_false();
    array_init(return_value);
    date_add_parse_errors(return_value, date_globals.last_errors);
}

void fn_date_format(vorn_execute_data* frame, vval* return_value) {
    std::string_view format;
    if (const datelib_time* time = read_date(frame, return_value, format))
        return_value->set_string(date_format_engine(format, time, time->is_localtime));
}

void fn_date_timestamp_get(vorn_execute_data* frame, vval* return_value) {
    // This gives whole seconds; the microseconds are left out.
    if (const datelib_time* time = read_date(frame, return_value)) return_value->set_long(time->epoch);
}

void fn_date_offset_get(vorn_execute_data* frame, vval* return_value) {
    if (const datelib_time* time = read_date(frame, return_value)) return_value->set_long(datelib_current_offset(time));
}

void fn_date_timezone_get(vorn_execute_data* frame, vval* return_value) {
    const datelib_time* time = read_date(frame, return_value);
    // A date without a local zone leaves the result at false, as `read_date` has set it.
    if (time && time->is_localtime)
        timezone_object_from_time(vorn_new_native<timezone_object>(return_value, date_ce_timezone), time);
}

void fn_date_diff(vorn_execute_data* frame, vval* return_value) {
    date_object *from, *to;
    bool absolute = false;
    return_value->set_false();
    if (!read_method_args(frame, of_class(from, date_ce_interface), of_class(to, date_ce_interface), OPTIONAL,
                          absolute))
        return;
    if (!date_check_built(from, "DateTimeInterface") || !date_check_built(to, "DateTimeInterface")) return;
    datelib_relative_time* difference = datelib_difference(from->time, to->time);
    // The sign is kept apart from the amounts, so clearing it is enough to make the difference
    // absolute.
    if (absolute) difference->invert = 0;
    date_new_interval(return_value, *difference);
    // The difference is owned here and is freed once the interval object has been made from it.
    datelib_relative_free(difference);
}

void fn_date_modify(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    date_object* date = begin_change(frame, return_value, text);
    // `begin_change` has already put the object in the result. On failure it is replaced by false,
    // and that also gives up the clone or the extra reference.
    if (date && date_apply_modify(date, text)) return;
    vval no = vorn_bool_value(false);
    vval_replace(return_value, &no);
}

void fn_date_add(vorn_execute_data* frame, vval* return_value) { move_by_interval(frame, return_value, false); }
void fn_date_sub(vorn_execute_data* frame, vval* return_value) { move_by_interval(frame, return_value, true); }

void fn_date_timezone_set(vorn_execute_data* frame, vval* return_value) {
    timezone_object* zone;
    date_object* date = begin_change(frame, return_value, of_class(zone, date_ce_timezone));
    if (!date) return;
    date_set_zone(date->time, zone);
    // The instant stays and the local fields are worked out again: 12:00 at +00:00 becomes 14:00
    // at +02:00. The new zone must be set before this.
    datelib_epoch_to_local(date->time, date->time->epoch);
}

void fn_date_time_set(vorn_execute_data* frame, vval* return_value) {
    int64_t hour, minute, second = 0, microsecond = 0;
    date_object* date = begin_change(frame, return_value, hour, minute, OPTIONAL, second, microsecond);
    if (!date) return;
    // The surplus is carried into the seconds: second 10 with 1500000 microseconds becomes 11 with
    // 500000, and -1 microsecond gives 9 with 999999.
    datelib_range_limit(0, 1000000, 1000000, &microsecond, &second); // or it might be taken for a field that is unset
    change_fields(date, [&](datelib_time& time) {
        time.hour = hour;
        time.minute = minute;
        time.second = second;
        time.microsecond = microsecond;
    });
}

void fn_date_date_set(vorn_execute_data* frame, vval* return_value) {
    int64_t year, month, day;
    date_object* date = begin_change(frame, return_value, year, month, day);
    if (!date) return;
    // Only the three date fields are set, so the time of day is carried over.
    change_fields(date, [&](datelib_time& time) {
        time.year = year;
        time.month = month;
        time.day = day;
    });
}

void fn_date_isodate_set(vorn_execute_data* frame, vval* return_value) {
    int64_t year, week, day = 1;
    date_object* date = begin_change(frame, return_value, year, week, OPTIONAL, day);
    if (!date) return;
    change_fields(date, [&](datelib_time& time) {
        // The resulting year can differ from the given one: day 5 of week 53 of 2020 falls in
        // 2021. The day counts from Monday as 1, which is also the default.
        datelib_date_from_iso_week(year, week, day, &time.year, &time.month, &time.day);
    });
}

void fn_date_timestamp_set(vorn_execute_data* frame, vval* return_value) {
    int64_t epoch;
    date_object* date = begin_change(frame, return_value, epoch);
    if (!date) return;
    // The timestamp is the instant already, so there are no fields to settle. The zone stays and
    // the local fields follow from it.
    datelib_epoch_to_local(date->time, epoch);
    // Otherwise the fraction of the former date would remain.
    date->time->microsecond = 0;
}

void date_register_date_classes(std::span<const vorn_constant_entry> formats) {
    // The interface comes first because both classes name it in their declarations. The format
    // constants are put on it, and the classes get them through it.
    date_ce_interface = vorn_declare_class({.name = "DateTimeInterface",
                                            .methods = interface_methods,
                                            .flags = VORN_CLASS_INTERFACE,
                                            .constants = formats});
    date_ce_interface->interface_gets_implemented = date_interface_gets_implemented;
    date_ce_date = date_class::declare({.name = "DateTime",
                                        .methods = methods<"createFromImmutable($DateTimeImmutable)">,
                                        .interfaces = {date_ce_interface}});
    date_ce_immutable = date_class::declare({.name = "DateTimeImmutable",
                                             .methods = methods<"createFromMutable($DateTime)">,
                                             .interfaces = {date_ce_interface}});
    // Both classes use the one handler table of `date_class`, so setting it once covers them.
    date_class::handlers.get_properties = date_object_get_properties_date;
    date_class::handlers.compare_objects = date_object_compare_date;
}
