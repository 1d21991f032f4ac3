// DateInterval: its properties are the fields of its record.
#include <cmath>
#include <cstdlib>

#include "date_objects.h"

// Presents a DateInterval's record to scripts as properties. The constructor, __wakeup,
// __set_state and createFromDateString fill an interval_object through set(). From then on, reads
// and tests of the amounts, f, days and invert go to that record, while the day rules and the
// special fields are served from the ordinary property table, which is filled from the record on
// demand. Writes to the amounts, f and invert change the record. Other names fall through to the
// standard handlers, as reads and writes of any name do until set() has run.
vorn_class_entry* date_ce_interval;

namespace {

using interval_class = vorn_native_class<interval_object>;
using relative = datelib_relative_time;

// One list serves reading, writing, restoring and filling the property table, so an amount added
// here reaches all four. The member pointers must share one field type, which is why the 32-bit
// day rules have a list of their own.
constexpr std::pair<std::string_view, int64_t relative::*> amounts[] = {
    {"y", &relative::y}, {"m", &relative::m}, {"d", &relative::d},
    {"h", &relative::h}, {"i", &relative::i}, {"s", &relative::s},
};
// Neither read_field nor write_field consults this list: a script's read or write of these names
// lands in the ordinary property table.
constexpr std::pair<std::string_view, int32_t relative::*> day_rules[] = {
    {"weekday", &relative::weekday},
    {"weekday_behavior", &relative::weekday_behavior},
    {"first_last_day_of", &relative::first_last_day_of},
};

interval_object* record_of(vval* object) { return vorn_native<interval_object>(object->obj); }

// UNSET marks an amount that isn't known, and a script sees it as false rather than as a number.
vval known_or_false(int64_t amount) { return amount == UNSET ? vorn_bool_value(false) : vorn_long_value(amount); }

double fraction_of(const relative& interval) { return static_cast<double>(interval.us) / 1e6; }
// Rounds before converting, so a product that falls just short of a whole number isn't cut to the
// one below. 0.5 gives 500000, and -1 gives -1000000, the mark that read_field looks for.
int64_t to_microseconds(double fraction) { return vorn_dval_to_lval_cap(std::round(fraction * 1e6)); }

// Each call puts the record's present values into the table again, because a write to an amount, f
// or invert changes the record and not the table.
vorn_array* date_object_get_properties_interval(vval* object) {
    interval_object* self = record_of(object);
    date_property_view view{object->obj, self->displaced};
    if (!self->initialized) return view.table();
    const relative& interval = self->diff;
    for (auto [name, field] : amounts) view.put_long(name, interval.*field);
    view.put("f", vorn_double_value(fraction_of(interval)));
    for (auto [name, field] : day_rules) view.put_long(name, interval.*field);
    view.put_long("invert", interval.invert);
    view.put("days", known_or_false(interval.days));
    view.put_long("special_type", interval.special_type);
    view.put_long("special_amount", interval.special_amount);
    view.put_long("have_weekday_relative", interval.have_weekday_relative);
    view.put_long("have_special_relative", interval.have_special_relative);
    return view.table();
}

// The pointer leads into the record passed in, so write_field can store through it. Null means
// that the name isn't one of the six amounts.
int64_t* find_amount(relative& interval, std::string_view wanted) {
    for (auto [name, field] : amounts)
        if (name == wanted) return &(interval.*field);
    return nullptr;
}

// The value of a property that is read from the record; undefined for all others.
vval read_field(interval_object* self, std::string_view name) {
    relative& interval = self->diff;
    if (!self->initialized) return {};
    if (const int64_t* amount = find_amount(interval, name)) return known_or_false(*amount);
    if (name == "days") return known_or_false(interval.days);
    if (name == "invert") return vorn_long_value(interval.invert);
    if (name != "f") return {};
    // A missing fraction is restored as -1000000 microseconds and reads as the integer -1. Other
    // values come out as a float: 250000 gives 0.25.
    return interval.us == -1000000 ? vorn_long_value(-1) : vorn_double_value(fraction_of(interval));
}

// The rules for weekdays and the like are ordinary properties, which enter the table when the first is asked for.
void prepare_ordinary_read(vval* object, std::string_view name) {
    static constexpr std::string_view names[] = {
        "weekday",        "weekday_behavior",      "first_last_day_of",    "special_type",
        "special_amount", "have_weekday_relative", "have_special_relative"};
    // Looks at the table as it stands and fills it only when the name is absent, so a value that a
    // script wrote to such a property isn't replaced by the record's on the next read.
    for (std::string_view known : names)
        if (name == known && !vorn_hash_str_find(vorn_std_get_properties(object), name))
            date_object_get_properties_interval(object);
}

vval* date_interval_read_property(vval* object, vval* member, int mode, void**, vval* result) {
    return date_with_property_name(member, [=](vval* name) {
        if (vval field = read_field(record_of(object), vorn_view(name->str)); !field.is_undef()) {
            vval_move(result, &field);
            return result;
        }
        // The table must hold the name before the standard handler looks for it, or the first read
        // of weekday would find nothing.
        prepare_ordinary_read(object, vorn_view(name->str));
        return vorn_std_read_property(object, name, mode, nullptr, result);
    });
}

int date_interval_has_property(vval* object, vval* member, int check, void**) {
    // A record field is never null, so it counts as present in the other modes, and only this one
    // looks at its value: with y at 0 the property is set, yet empty.
    constexpr int not_empty = 1;
    return date_with_property_name(member, [=](vval* name) -> int {
        if (vval field = read_field(record_of(object), vorn_view(name->str)); !field.is_undef())
            return check != not_empty || vval_is_true(&field);
        prepare_ordinary_read(object, vorn_view(name->str));
        return vorn_std_has_property(object, name, check, nullptr);
    });
}

vval* date_interval_get_property_ptr_ptr(vval* object, vval* member, int mode, void**) {
    return date_with_property_name(member, [=](vval* name) -> vval* {
        // Null offers no cell for a record field, since a change made through a table cell would
        // leave the record as it was.
        if (!read_field(record_of(object), vorn_view(name->str)).is_undef()) return nullptr;
        return vorn_std_get_property_ptr_ptr(object, name, mode, nullptr);
    });
}

// False tells the caller to store the value as an ordinary property. That includes days, which
// read_field goes on taking from the record.
bool write_field(relative& interval, std::string_view name, vval* value) {
    if (int64_t* amount = find_amount(interval, name)) *amount = vval_get_long(value);
    else if (name == "f") interval.us = to_microseconds(vval_get_double(value));
    else if (name == "invert") interval.invert = static_cast<int32_t>(vval_get_long(value));
    else return false;
    return true;
}

void date_interval_write_property(vval* object, vval* member, vval* value, void**) {
    vval held; // a conversion may run script code
    // The extra reference keeps the record in place while the member name and, in write_field, the
    // value are converted. It is given up after the last use of self.
    vval_copy(&held, object);
    vval name = vorn_string_value(vval_get_string(member));
    interval_object* self = record_of(&held);
    if (!self->initialized || !write_field(self->diff, vorn_view(name.str), value))
        vorn_std_write_property(&held, &name, value, nullptr);
    vval_release(&name);
    vval_release(&held);
}

// Never fails: what is missing gets a mark, mostly -1.
relative date_interval_restore(const vorn_array* stored) {
    // A tag above VVAL_STRING counts as missing, so the conversions below meet simple values only.
    auto simple = [=](std::string_view name) {
        vval* value = date_stored_value(stored, name);
        return value && value->tag <= VVAL_STRING ? value : nullptr;
    };
    auto integer = [=](std::string_view name, int64_t missing) {
        vval* value = simple(name);
        return value ? vval_get_long(value) : missing;
    };
    // Goes by way of text and stops at the first character that doesn't belong to the number:
    // "12abc" gives 12 and "abc" gives 0.
    auto digits = [=](std::string_view name) -> int64_t {
        vval* value = simple(name);
        if (!value) return -1;
        vorn_string* text = vval_get_string(value);
        int64_t number = std::strtoll(text->bytes, nullptr, 10);
        vorn_string_release(text);
        return number;
    };

    relative interval{};
    for (auto [name, field] : amounts) interval.*field = integer(name, -1);
    vval* stored_fraction = simple("f");
    double fraction = stored_fraction ? vval_get_double(stored_fraction) : -1;
    // An infinite or NaN fraction is treated like a missing one and becomes -1000000.
    interval.us = to_microseconds(std::isfinite(fraction) ? fraction : -1);
    for (auto [name, field] : day_rules) interval.*field = static_cast<int32_t>(integer(name, -1));
    interval.invert = static_cast<int32_t>(integer("invert", 0));
    // A stored false is how known_or_false shows UNSET, so it turns back into UNSET, while a
    // missing days becomes -1.
    interval.days = date_stored_value(stored, "days", VVAL_FALSE) ? UNSET : digits("days");
    interval.special_type = static_cast<uint32_t>(integer("special_type", 0));
    interval.special_amount = digits("special_amount");
    interval.have_weekday_relative = static_cast<uint32_t>(integer("have_weekday_relative", 0));
    interval.have_special_relative = static_cast<uint32_t>(integer("have_special_relative", 0));
    return interval;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    std::string_view text;
    if (!read_args_or_throw(frame, text)) return;
    // Warnings raised in here, by read() or below, are thrown as exceptions, and the object then
    // stays uninitialized.
    vorn_with_warnings_thrown(nullptr, [&] {
        date_iso_interval given{};
        if (!given.read(text)) return;
        // Two instants without a period still give a length, their difference. It goes into the
        // same field, so release() frees it too.
        if (!given.period && given.start && given.end) given.period = datelib_difference(given.start, given.end);
        if (given.period) vorn_unchecked_this<interval_object>(frame)->set(*given.period);
        else kiv_warn("Failed to parse interval (%s)", text.data());
        given.release();
    });
}

void fn_set_state(vorn_execute_data* frame, vval* return_value) {
    vorn_array* stored;
    if (read_args(frame, stored)) date_new_interval(return_value, date_interval_restore(stored));
    else return_value->set_false();
}

void fn_wakeup(vorn_execute_data* frame, vval*) {
    vorn_unchecked_this<interval_object>(frame)->set(date_interval_restore(date_stored_form(frame)));
}

constexpr vorn_function_entry methods[] = {
    function<"__construct($interval_spec)">(fn_construct),
    function<"__wakeup()">(fn_wakeup),
    function<"__set_state(array $array)">(fn_set_state, VORN_FN_STATIC | VORN_FN_CHECKS_ARGUMENTS),
    function<"format($format)">(fn_date_interval_format),
    function<"createFromDateString($time)">(fn_date_interval_create_from_date_string, VORN_FN_STATIC),
    function_table_end,
};

} // namespace

bool date_iso_interval::read(std::string_view text) {
    datelib_messages* messages;
    scan_iso_interval(text.data(), text.size(), &start, &end, &period, &recurrences, &messages);
    // The outcome is copied out before the messages that hold the count are freed.
    const bool failed = messages->error_count;
    datelib_messages_free(messages);
    if (failed) {
        release();
        kiv_warn("Unknown or bad format (%s)", text.data());
    }
    // After a failure release() has left both null, and the loop does nothing. Otherwise the
    // instants are settled here, before fn_construct may take their difference.
    for (datelib_time* time : {start, end})
        if (time) datelib_update_epoch(time, nullptr);
    return !failed;
}

void date_iso_interval::release() {
    date_replace_time(&start, nullptr);
    date_replace_time(&end, nullptr);
    datelib_relative_free(std::exchange(period, nullptr));
}

void date_new_interval(vval* cell, const datelib_relative_time& interval) {
    vorn_new_native<interval_object>(cell, date_ce_interval)->set(interval);
}

// Scans the text as a date and keeps only the relative part, so "3 days" gives a d of 3.
void fn_date_interval_create_from_date_string(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    return_value->set_false();
    if (!read_args(frame, text)) return;
    datelib_messages* messages;
    datelib_time* time =
        scan_date_string(text.data(), text.size(), &messages, date_zone_database(), date_zone_lookup_callback);
    // Only the first error is reported. It points into the messages, which are therefore freed at
    // the end, and a null character is shown as a space.
    if (const datelib_message* first = messages->errors)
        kiv_warn("Unknown or bad format (%s) at position %d (%c): %s", text.data(), first->position,
                 first->character ? first->character : ' ', first->message);
    else date_new_interval(return_value, time->relative);
    datelib_time_free(time);
    datelib_messages_free(messages);
}

void fn_date_interval_format(vorn_execute_data* frame, vval* return_value) {
    interval_object* self;
    std::string_view format;
    // The order of the tests matters: self is set only once the arguments have been read.
    if (read_method_args(frame, of_class(self, date_ce_interval), format) && date_check_built(self, "DateInterval"))
        return_value->set_string(date_interval_format(format, self->diff));
    else return_value->set_false();
}

void date_register_interval_class() {
    date_ce_interval = interval_class::declare({.name = "DateInterval", .methods = methods});
    vorn_object_handlers& handlers = interval_class::handlers;
    // The property handlers split the names between record and table in the same way, so a field
    // that moves from one side to the other needs them changed together.
    handlers.read_property = date_interval_read_property;
    handlers.write_property = date_interval_write_property;
    handlers.get_property_ptr_ptr = date_interval_get_property_ptr_ptr;
    handlers.has_property = date_interval_has_property;
    handlers.get_properties = date_object_get_properties_interval;
    handlers.compare_objects = date_compare_by_properties;
}
