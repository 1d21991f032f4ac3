// DatePeriod: dates that follow each other at an interval.
#include <algorithm>

#include "date_objects.h"
#include "ext/date/lib/calendar.h"

// Yields the dates that follow a start at a fixed step, up to an end or for a count, and shows the
// same data through getters and read-only properties. The constructor, `__set_state` and
// `__wakeup` gather a state with borrowed times, and one setter copies it into the object. A loop
// moves a time of its own, but each step also writes the object's current date, which loops over
// the same object share. Property handlers build their values from the state on demand.
// Registration has to come first, as it sets the class pointer and the handlers.
vorn_class_entry* date_ce_period;

namespace {

// This is a bit in the options: 1 and 3 leave the start out, 0 and 2 keep it.
constexpr int64_t EXCLUDE_START_DATE = 1;

// All that a period is. It is gathered with borrowed times, and an object takes it over whole or not at all.
struct period_state {
    datelib_time *start, *end;  // either may be null, the start only in a stored form
    datelib_time* current;      // where the last step of any loop has led, to be shown; null before the first
    vorn_class_entry* start_ce; // of all dates that are handed out
    datelib_relative_time interval;
    // An included start is counted here too, so a constructor count of 4 is held as 5.
    int64_t recurrences; // how many dates there are when there is no end
    bool include_start_date;
};

// The times in `state` belong to this object once `set` has run. `initialized` alone doesn't
// promise a start, because a stored form may hold null there.
struct period_object {
    period_state state;
    bool initialized;
    date_displaced_values displaced;

    void free_times() {
        for (datelib_time** time : {&state.start, &state.end, &state.current}) date_replace_time(time, nullptr);
    }
    // The copies are made before the old times are freed, since the given ones may be borrowed
    // from this very object. `given` is passed by value, so putting the copies into it leaves the
    // caller's pointers alone, and the caller still owns its times.
    void set(period_state given) {
        for (datelib_time** time : {&given.start, &given.end, &given.current}) *time = date_copy_time(*time);
        free_times();
        state = given;
        initialized = true;
    }
    void release() {
        free_times();
        displaced.release();
    }
    // An unbuilt source leaves the copy unbuilt. Displaced values stay with the object they came
    // from.
    void copy_from(const period_object& other) {
        if (other.initialized) set(other.state);
    }
    void list_cells(vorn_cell_list& cells) { cells.add(displaced.values); }
    bool is_built() const { return initialized; }
    void complain_unbuilt() { vorn_throw_error(nullptr, "DatePeriod has not been initialized correctly"); }

    vorn_object std;
};

using period_class = vorn_native_class<period_object>;

period_object* record_of(vval* object) { return vorn_native<period_object>(object->obj); }

// The class is that of the start, whatever the time is. A period from a DateTimeImmutable to a
// DateTime therefore gives its end as a DateTimeImmutable.
void new_date_or_null(vval* cell, const period_state& period, const datelib_time* time) {
    if (time) date_new_date(cell, period.start_ce, time);
    else cell->set_null();
}

// Each loop has a cursor of its own.
struct date_period_iterator : vorn_native_cursor<period_object> {
    datelib_time* time; // null before the first rewind
    // This counts positions and not intervals: it starts at 0 even when the start date is skipped.
    int64_t current_index;

    void release() { date_replace_time(&time, nullptr); }
    void key(vval* key) { key->set_long(current_index); }

    bool valid() {
        const period_state& period = record().state;
        // An end is exclusive and takes precedence over the count. Only whole seconds are
        // compared: a date in the same second as the end is already outside. Without an end, 5
        // recurrences allow the indexes 0 to 4.
        return time && (period.end ? time->epoch < period.end->epoch : current_index < period.recurrences);
    }
    vval* current() {
        // The object is made at the first request for a position and kept until `arrive`
        // invalidates it, so repeated calls give the same one.
        if (value.is_undef()) new_date_or_null(&value, record().state, time);
        return &value;
    }
    void rewind() {
        const period_state& period = record().state;
        current_index = 0;
        date_replace_time(&time, date_copy_time(period.start));
        // The start is null in an unbuilt period and in one restored with a null start. `time` is
        // then null as well, which makes `valid` false and `next` do nothing.
        if (!time) return record().complain_unbuilt();
        // Skipping the start moves the time but not the index. With a count of 4 the loop then
        // gives start + 1 to start + 4 steps at the indexes 0 to 3; with the start included it
        // gives start + 0 to start + 4 at 0 to 4.
        if (!period.include_start_date) advance();
        arrive();
    }
    void next() {
        if (!time) return;
        ++current_index;
        advance();
        arrive();
    }

    // The interval's `invert` doesn't count: a period that stepped backwards would never reach its end date.
    void advance() {
        // This is a plain copy of the fields for `datelib_settle` to work from. Its pointers are
        // shared with `time`, so nothing in it may be freed here.
        const datelib_time before = *time;
        time->relative = record().state.interval;
        time->have_relative = 1;
        datelib_settle(time, &before);
    }
    void arrive() {
        // The object gets a copy, because the loop goes on changing its own time. With nested
        // loops over one period, the `current` property shows whichever loop stepped last.
        date_replace_time(&record().state.current, datelib_time_copy(time));
        record().displaced.release();
        vorn_user_it_invalidate_current(&it);
    }
};

// These names are reserved. A name added here also needs a branch in `make_property` and
// `is_up_to_date`, or it will be treated as the end date.
constexpr std::string_view property_names[] = {"start",    "current",     "end",
                                               "interval", "recurrences", "include_start_date"};

// The match is exact, including case. `name` must already hold a string, which the callers see to
// by converting it first.
bool date_period_is_magic_property(const vval* name) {
    return std::ranges::find(property_names, vorn_view(name->str)) != std::end(property_names);
}

// Any name other than `start` and `current` gives the end, so callers must sort out the three
// names that aren't times beforehand.
const datelib_time* time_named(const period_state& period, std::string_view name) {
    return name == "start" ? period.start : name == "current" ? period.current : period.end;
}

// The value of one of the period's own properties. Objects are new.
vval make_property(const period_state& period, std::string_view name) {
    vval value;
    // This is the held number, start included: a period made with a count of 4 shows 5 here, while
    // `getRecurrences` gives 4.
    if (name == "recurrences") value.set_long(period.recurrences);
    else if (name == "include_start_date") value.set_bool(period.include_start_date);
    else if (name == "interval") date_new_interval(&value, period.interval);
    else new_date_or_null(&value, period, time_named(period, name));
    return value;
}

// Whether an object that was made for a property still says what the period does.
bool is_up_to_date(vorn_object* shown, const period_state& period, std::string_view name) {
    // These two are plain values, so an object found in their place is stale.
    if (name == "recurrences" || name == "include_start_date") return false;
    if (name == "interval")
        return shown->ce == date_ce_interval && vorn_native<interval_object>(shown)->initialized &&
               vorn_native<interval_object>(shown)->diff == period.interval;
    if (shown->ce != period.start_ce) return false;
    const datelib_time *a = vorn_native<date_object>(shown)->time, *b = time_named(period, name);
    // Equal instants aren't enough: 12:00 at +00:00 and 13:00 at +01:00 compare as 0 but read
    // differently, so the zone has to match too. A null on either side counts as stale, since a
    // property without a time must be shown as null.
    return a && b && datelib_compare_times(a, b) == 0 && a->zone_type == b->zone_type && a->tz_info == b->tz_info &&
           a->utc_offset == b->utc_offset && a->is_dst == b->is_dst &&
           (a->zone_type != DATELIB_ZONE_ABBR || std::strcmp(a->tz_abbr, b->tz_abbr) == 0);
}

vorn_array* date_object_get_properties_period(vval* object) {
    period_object* self = record_of(object);
    date_property_view view{object->obj, self->displaced};
    // Without a start there is nothing to show, and the table is given without the reserved names
    // being filled in.
    if (!self->state.start) return view.table();
    for (std::string_view name : property_names) {
        const vval* shown = view.find(name);
        // An object that still matches is left in place, so looking twice gives the same one. One
        // that a script has changed, or that a loop step has outdated, is replaced.
        if (!shown || !shown->is_object() || !is_up_to_date(shown->obj, self->state, name))
            view.put(name, make_property(self->state, name));
    }
    return view.table();
}

// This returns normally with the error pending, so callers still have to give back a value.
void refuse_modification(const vval* name) {
    vorn_throw_error(nullptr, "Retrieval of DatePeriod->%s for modification is unsupported", name->str->bytes);
}

vval* date_period_read_property(vval* object, vval* member, int mode, void**, vval* result) {
    return date_with_property_name(member, [=](vval* name) {
        const bool is_magic = date_period_is_magic_property(name);
        // Modes other than these two could hand out the value for writing, which would bypass the
        // write handler.
        if (is_magic && mode != FETCH_R && mode != FETCH_IS) {
            refuse_modification(name);
            return &executor_globals.null_value;
        }
        const period_state& period = record_of(object)->state;
        // Other names, and reserved names on a period without a start, take the standard path.
        if (!is_magic || !period.start) return vorn_std_read_property(object, name, mode, nullptr, result);
        // The value is built anew for each read, so changing a date obtained this way leaves the
        // period as it was.
        vval value = make_property(period, vorn_view(name->str));
        vval_move(result, &value);
        return result;
    });
}

vval* date_period_get_property_ptr_ptr(vval* object, vval* member, int mode, void**) {
    return date_with_property_name(member, [=](vval* name) {
        // A direct pointer would allow writes that `date_period_write_property` never sees, so
        // reserved names get none.
        if (!date_period_is_magic_property(name)) return vorn_std_get_property_ptr_ptr(object, name, mode, nullptr);
        refuse_modification(name);
        return &executor_globals.error_value;
    });
}

int date_period_has_property(vval* object, vval* member, int check, void**) {
    return date_with_property_name(member, [=](vval* name) {
        // The reserved values live in the state, and the standard check looks in the property
        // table. The table has to be filled first, or the check would miss them.
        if (date_period_is_magic_property(name)) date_object_get_properties_period(object);
        return vorn_std_has_property(object, name, check, nullptr);
    });
}

void date_period_write_property(vval* object, vval* member, vval* value, void**) {
    // The converted name is owned here and released at the end on both paths, refused or not.
    vval name = vorn_string_value(vval_get_string(member));
    if (date_period_is_magic_property(&name))
        vorn_throw_error(nullptr, "Writing to DatePeriod->%s is unsupported", name.str->bytes);
    else vorn_std_write_property(object, &name, value, nullptr);
    vval_release(&name);
}

// Adds the count and the options to what the constructor has gathered.
void finish_construction(period_object* self, period_state period, int64_t count, int64_t options) {
    // The count matters only without an end. The constructor form with an end date leaves it at 0,
    // which is accepted here. On a warning the object keeps its former state.
    if (!period.end && count < 1) return kiv_warn("The recurrence count '%ld' is invalid. Needs to be > 0", count);
    period.include_start_date = !(options & EXCLUDE_START_DATE);
    period.recurrences = add_capped(count, period.include_start_date);
    self->set(period);
}

void construct_from_text(period_object* self, std::string_view text, int64_t options) {
    date_iso_interval given{};
    if (!given.read(text)) return;
    // Only the first gap is reported, in the order start, interval, limit. When there is none,
    // `given.period` is known to be set and may be dereferenced below.
    const char* missing = !given.start                       ? "a start date"
                          : !given.period                    ? "an interval"
                          : !given.end && !given.recurrences ? "an end date or a recurrence count"
                                                             : nullptr;
    if (missing) kiv_warn("The ISO interval '%s' did not contain %s.", text.data(), missing);
    else
        finish_construction(self, {given.start, given.end, nullptr, date_ce_date, *given.period}, given.recurrences,
                            options);
    // The period has its own copies by now, so the times that were read are freed whether or not
    // it was built.
    given.release();
}

void construct(vorn_execute_data* frame) {
    period_object* self = vorn_unchecked_this<period_object>(frame);
    date_object *start, *end = nullptr;
    interval_object* interval;
    int64_t count = 0, options = 0;
    std::string_view text;
    auto read_with = [&](auto&& limit) {
        return read_args_quietly(frame, of_class(start, date_ce_interface), of_class(interval, date_ce_interval), limit,
                                 OPTIONAL, options);
    };
    // The forms are tried in turn: a count, an end date, then a single text. The reads are quiet
    // because a mismatch in one form is no error while another may still fit.
    if (read_with(count) || read_with(of_class(end, date_ce_interface))) {
        // The times and the interval are read only after these checks, since an object whose
        // constructor was never completed may lack them.
        if (date_require_built(start, "DateTimeInterface") && date_require_built(interval, "DateInterval") &&
            (!end || date_require_built(end, "DateTimeInterface")))
            finish_construction(self, {start->time, end ? end->time : nullptr, nullptr, start->std.ce, interval->diff},
                                count, options);
    } else if (read_args_quietly(frame, text, OPTIONAL, options)) {
        construct_from_text(self, text, options);
    } else {
        kiv_warn("This constructor accepts either (DateTimeInterface, DateInterval, int) OR (DateTimeInterface, "
                 "DateInterval, DateTime) OR (string) as arguments.");
    }
}

void fn_construct(vorn_execute_data* frame, vval*) {
    vorn_with_warnings_thrown(nullptr, [=] { construct(frame); });
}

// The times are borrowed from the stored form's dates.
bool date_period_restore(period_state* period, const vorn_array* stored) {
    // `period` must come in zeroed: a stored null leaves its pointer untouched. This class stays
    // in place when the stored start is null.
    period->start_ce = date_ce_date;
    auto read_time = [=](std::string_view name, datelib_time** time) {
        const vval* value = date_stored_value(stored, name);
        // A stored null is accepted, but a missing entry or another plain value makes the form
        // invalid.
        if (!value || !value->is_object()) return value && value->is_null();
        if (!vorn_native_class<date_object>::owns(value->obj)) return false;
        if (time == &period->start) period->start_ce = value->obj->ce;
        *time = vorn_native<date_object>(value->obj)->time;
        return *time != nullptr;
    };
    if (!read_time("start", &period->start) || !read_time("end", &period->end) ||
        !read_time("current", &period->current))
        return false;

    const vval* step = date_stored_value(stored, "interval", VVAL_OBJECT);
    const vval* count = date_stored_value(stored, "recurrences", VVAL_LONG);
    const vval* include_start = date_stored_value(stored, "include_start_date");
    // The interval must be of exactly this class, not a subclass. The count is taken over as
    // stored, with the start already in it, so nothing is added as in `finish_construction`.
    if (!step || step->obj->ce != date_ce_interval || !count || count->num < 0 || !include_start ||
        !include_start->is_bool())
        return false;
    const interval_object* interval = vorn_native<interval_object>(step->obj);
    period->interval = interval->diff;
    period->recurrences = count->num;
    period->include_start_date = include_start->is_true();
    // An unbuilt interval is found only after its fields were copied. That does no harm, because
    // the caller drops the whole state on false.
    return interval->initialized;
}

// The new state is checked in full before `set`, so a bad form leaves the object as it was.
void restore_or_throw(period_object* self, const vorn_array* stored) {
    period_state period{};
    if (date_period_restore(&period, stored)) self->set(period);
    else vorn_throw_error(nullptr, "Invalid serialization data for DatePeriod object");
}

void fn_set_state(vorn_execute_data* frame, vval* return_value) {
    vorn_array* stored;
    if (!read_args(frame, stored)) return return_value->set_false();
    restore_or_throw(vorn_new_native<period_object>(return_value, date_ce_period), stored);
}

void fn_wakeup(vorn_execute_data* frame, vval*) {
    restore_or_throw(vorn_unchecked_this<period_object>(frame), date_stored_form(frame));
}

void fn_get_start_date(vorn_execute_data* frame, vval* return_value) {
    period_object* self;
    if (!read_args(frame, this_record(self))) return;
    // The start itself is tested because a restored period can be initialized and still have none.
    if (self->state.start) date_new_date(return_value, self->state.start_ce, self->state.start);
    else self->complain_unbuilt();
}

void fn_get_end_date(vorn_execute_data* frame, vval* return_value) {
    const period_state& period = vorn_unchecked_this<period_object>(frame)->state;
    // A period limited by a count gives null, and so does an unbuilt one, without an error.
    if (read_args(frame)) new_date_or_null(return_value, period, period.end);
}

void fn_get_date_interval(vorn_execute_data* frame, vval* return_value) {
    period_object* self;
    if (read_args(frame, this_record(self))) date_new_interval(return_value, self->state.interval);
}

void fn_get_recurrences(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    const period_state& period = vorn_unchecked_this<period_object>(frame)->state;
    // The start is taken off again: 5 - 1 gives 4. With an end date and no count it is 1 - 1 = 0,
    // and the result is then left unset.
    if (int64_t count = period.recurrences - period.include_start_date) return_value->set_long(count);
}

constexpr vorn_function_entry methods[] = {
    function<"__construct($start, $interval=, $end=, $options=)">(fn_construct),
    function<"__wakeup()">(fn_wakeup),
    function<"__set_state(array $array)">(fn_set_state, VORN_FN_STATIC | VORN_FN_CHECKS_ARGUMENTS),
    function<"getStartDate()">(fn_get_start_date),
    function<"getEndDate()">(fn_get_end_date),
    function<"getDateInterval()">(fn_get_date_interval),
    function<"getRecurrences()">(fn_get_recurrences),
    function_table_end,
};

constexpr vorn_constant_entry constants[] = {{"EXCLUDE_START_DATE", EXCLUDE_START_DATE}};

} // namespace

void date_register_period_class() {
    date_ce_period = period_class::declare({.name = "DatePeriod",
                                            .methods = methods,
                                            .interfaces = {vorn_ce_traversable},
                                            .constants = constants,
                                            .get_iterator = vorn_iterate_with<date_period_iterator>});
    // The handlers belong together: reading, writing, pointers and existence checks have to treat
    // the same names as reserved.
    vorn_object_handlers& handlers = period_class::handlers;
    handlers.read_property = date_period_read_property;
    handlers.write_property = date_period_write_property;
    handlers.get_property_ptr_ptr = date_period_get_property_ptr_ptr;
    handlers.has_property = date_period_has_property;
    handlers.get_properties = date_object_get_properties_period;
    handlers.compare_objects = date_compare_by_properties;
}
