// The records behind the date classes, and what the files of those classes share.
#pragma once

#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/runtime/vorn_parameters.h"
#include "date_module.h"
#include "main/kiv.h"
#include "property_view.h"

extern vorn_class_entry *date_ce_interface, *date_ce_date, *date_ce_immutable, *date_ce_timezone, *date_ce_interval,
    *date_ce_period;

// Frees the time in the slot, if there is one, and puts another or null there.
inline void date_replace_time(datelib_time** slot, datelib_time* time) {
    if (datelib_time* old = std::exchange(*slot, time)) datelib_time_free(old);
}
inline datelib_time* date_copy_time(const datelib_time* time) { return time ? datelib_time_copy(time) : nullptr; }

// DateTime and DateTimeImmutable. The instant and the civil fields of a built one always agree.
struct date_object {
    datelib_time* time;
    date_displaced_values displaced;

    void release() {
        date_replace_time(&time, nullptr);
        displaced.release();
    }
    void copy_from(const date_object& other) { time = date_copy_time(other.time); }
    void list_cells(vorn_cell_list& cells) { cells.add(displaced.values); }
    bool is_built() const { return time; }

    vorn_object std;
};

struct timezone_object {
    uint32_t type;             // datelib_zone_type; none until it is built
    int32_t utc_offset;        // of an offset, or of an abbreviation without its daylight hour
    int32_t dst;               // of an abbreviation
    char* abbr;                // of an abbreviation, owned
    datelib_timezone_info* tz; // of an identifier; belongs to the request's zone cache
    date_displaced_values displaced;

    void release() {
        _efree(std::exchange(abbr, nullptr));
        type = DATELIB_ZONE_NONE;
        displaced.release();
    }
    void copy_from(const timezone_object& other);
    void list_cells(vorn_cell_list& cells) { cells.add(displaced.values); }
    void debug_info(vorn_debug_view& view);
    bool is_built() const { return type != DATELIB_ZONE_NONE; }

    vorn_object std;
};

struct interval_object {
    datelib_relative_time diff;
    bool initialized;
    date_displaced_values displaced;

    void set(const datelib_relative_time& interval) {
        diff = interval;
        initialized = true;
    }
    void release() { displaced.release(); }
    void copy_from(const interval_object& other) {
        if (other.initialized) set(other.diff);
    }
    void list_cells(vorn_cell_list& cells) { cells.add(displaced.values); }
    bool is_built() const { return initialized; }

    vorn_object std;
};

inline constexpr char date_unbuilt_message[] = "The %s object has not been correctly initialized by its constructor";

// Whether the constructor of the record's object has run. Warns if it hasn't.
template <class Record> bool date_check_built(const Record* record, const char* class_name) {
    if (VORN_LIKELY(record->is_built())) return true;
    kiv_warn(date_unbuilt_message, class_name);
    return false;
}

// The same for what a constructor is given: it throws an Error.
template <class Record> bool date_require_built(const Record* record, const char* class_name) {
    if (!record->is_built()) vorn_throw_error(nullptr, date_unbuilt_message, class_name);
    return record->is_built();
}

// These make an object that the cell owns. The time and the interval are copied.
void date_new_date(vval* cell, vorn_class_entry* ce, const datelib_time* time);
void date_new_interval(vval* cell, const datelib_relative_time& interval);

void timezone_object_from_time(timezone_object* zone, const datelib_time* time);
void date_set_zone(datelib_time* time, const timezone_object* zone); // the civil fields are left as they were

// Adds "timezone_type" and "timezone" for the zone of a time.
void date_show_zone(date_property_view& view, const datelib_time* time);

// What an ISO 8601 text gave. The parts that it didn't give are null, and so are all after an error.
struct date_iso_interval {
    datelib_time *start, *end; // with their instants
    datelib_relative_time* period;
    int32_t recurrences;

    bool read(std::string_view text); // false after a warning
    void release();
};

void date_register_date_classes(std::span<const vorn_constant_entry> formats);
void date_register_timezone_class();
void date_register_interval_class();
void date_register_period_class();
