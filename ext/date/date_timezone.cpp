// DateTimeZone, and the functions that answer questions about zones.
#include <algorithm>

#include "date_objects.h"

// Turns zone text into a zone object, and answers questions about it by lending its fields to a
// datelib_time that the library can read. The constructor, timezone_open and the restoring of
// stored properties meet in timezone_initialize, which ends in timezone_object_from_time; that
// keeps just the fields that the zone's kind uses. Bodies that need a zone get it from read_zone,
// which has already made the result false when it gives null. date_register_timezone_class has to
// run first, because reading and making zones both use the class entry.
vorn_class_entry* date_ce_timezone;

namespace {

using timezone_class = vorn_native_class<timezone_object>;

// The groups of identifiers, in the order of their bits.
constexpr std::string_view group_prefixes[] = {"Africa/", "America/",  "Antarctica/", "Arctic/",
                                               "Asia/",   "Atlantic/", "Australia/",  "Europe/",
                                               "Indian/", "Pacific/",  "UTC"};
// ALL is the sum of the eleven group bits, 1 to 1024. ALL_WITH_BC and PER_COUNTRY are compared as
// whole values, so neither can be combined with a group by adding bits.
enum : int64_t { ALL = 2047, ALL_WITH_BC = 4095, PER_COUNTRY = 4096 };

// A group's value is 1 shifted by its place in group_prefixes: ASIA is 16, bit 4, and "Asia/" is
// at index 4. is_in_groups depends on this, so both tables must change together.
constexpr vorn_constant_entry constants[] = {
    {"AFRICA", 1},
    {"AMERICA", 2},
    {"ANTARCTICA", 4},
    {"ARCTIC", 8},
    {"ASIA", 16},
    {"ATLANTIC", 32},
    {"AUSTRALIA", 64},
    {"EUROPE", 128},
    {"INDIAN", 256},
    {"PACIFIC", 512},
    {"UTC", 1024},
    {"ALL", ALL},
    {"ALL_WITH_BC", ALL_WITH_BC},
    {"PER_COUNTRY", PER_COUNTRY},
};

// A time that has only the zone's fields. It owns nothing.
datelib_time as_time(const timezone_object* zone) {
    // The abbreviation and the rules are still the zone's, so the result must not outlive the zone
    // nor go to datelib_time_free. Fields not named here are zero, the epoch among them.
    return {.utc_offset = zone->utc_offset,
            .tz_abbr = zone->abbr,
            .tz_info = zone->tz,
            .is_dst = zone->dst,
            .zone_type = zone->type};
}

vval zone_name(const datelib_time& time) { return vorn_string_value(date_format_engine("e", &time, true)); }

// False after a warning; the zone is as it was then.
bool timezone_initialize(timezone_object* zone, std::string_view text) {
    const char* cursor = text.data();
    // The scanner gets a bare pointer and no length, so it can't see text behind an inner NUL.
    // "UTC\0x" has size 5 but strlen 3 and is refused here. The view has to be NUL-terminated.
    if (std::strlen(cursor) != text.size()) {
        kiv_warn("Timezone must not contain null bytes");
        return false;
    }
    datelib_time found{};
    int not_found;
    found.utc_offset = static_cast<int32_t>(
        scan_zone(&cursor, &found.is_dst, &found, &not_found, date_zone_database(), date_zone_lookup_callback));
    // The zone is written after a successful scan and not before, which is how a failed call
    // leaves it unchanged. The abbreviation is duplicated in there, so the scanned one is freed
    // below in both cases.
    if (!not_found) timezone_object_from_time(zone, &found);
    _efree(found.tz_abbr);
    if (not_found) kiv_warn("Unknown or bad timezone (%s)", text.data());
    return !not_found;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    std::string_view text;
    if (!read_args_or_throw(frame, text)) return;
    // The false result can be dropped, since the warning that goes with it is thrown as an
    // exception in here.
    vorn_with_warnings_thrown(nullptr, [&] { timezone_initialize(vorn_unchecked_this<timezone_object>(frame), text); });
}

// Reads the arguments of a method and gives its zone. Null after a warning; the result is false.
template <class... To> const timezone_object* read_zone(vorn_execute_data* frame, vval* return_value, To&&... to) {
    timezone_object* self;
    return_value->set_false();
    if (!read_method_args(frame, of_class(self, date_ce_timezone), to...)) return nullptr;
    // An object can be of the right class and still have no zone, when a subclass's constructor
    // doesn't call this one.
    return date_check_built(self, "DateTimeZone") ? self : nullptr;
}

void add_transition(vval* list, const datelib_timezone_info* rules, const datelib_local_type& type, int64_t epoch) {
    vval element;
    array_init(&element);
    add_assoc_long(&element, "ts", epoch);
    add_assoc_str(&element, "time", kiv_format_date("Y-m-d\\TH:i:sO", epoch, false));
    add_assoc_long(&element, "offset", type.utc_offset);
    add_assoc_bool(&element, "isdst", type.is_dst);
    // abbr_text holds the abbreviations one after another, each ended by a NUL, and abbr_index is
    // where one begins. In "LMT\0CET\0", index 4 gives CET.
    add_assoc_string(&element, "abbr", rules->abbr_text + type.abbr_index);
    vorn_hash_next_index_insert_new(list->arr, &element);
}

bool is_in_groups(const char* identifier, int64_t groups) {
    // The lowest bit belongs to the first prefix, and the shift in each round keeps bit and prefix
    // in step. With groups 130, which is 2 + 128, only "America/" and "Europe/" are compared. Bits
    // above 1024 are not looked at.
    for (std::string_view prefix : group_prefixes) {
        if (groups & 1 && datelib_compare_nocase_n(identifier, prefix.data(), prefix.size()) == 0) return true;
        groups >>= 1;
    }
    return false;
}

vorn_array* date_object_get_properties_timezone(vval* object) {
    timezone_object* self = vorn_native<timezone_object>(object->obj);
    date_property_view view{object->obj, self->displaced};
    const datelib_time time = as_time(self);
    if (self->is_built()) date_show_zone(view, &time);
    return view.table();
}

// False with an Error pending.
bool timezone_restore(timezone_object* zone, const vorn_array* stored) {
    const vval* name = date_stored_value(stored, "timezone", VVAL_STRING);
    // The stored type must be there and be an integer, but its value isn't used: the kind follows
    // from the name again. A stored type of 1 beside "Europe/Paris" still gives a zone with rules.
    if (name && date_stored_value(stored, "timezone_type", VVAL_LONG) &&
        timezone_initialize(zone, vorn_view(name->str)))
        return true;
    vorn_throw_error(nullptr, "Timezone initialization failed");
    return false;
}

// Gives a new zone as the result if `build` succeeds with it.
template <class Build> void return_new_zone(vval* return_value, Build build) {
    // The object is made in a cell of its own, so a failure leaves the result as the caller set it
    // and releases the unfinished object.
    vval object;
    if (build(vorn_new_native<timezone_object>(&object, date_ce_timezone))) vval_move(return_value, &object);
    else vval_release(&object);
}

void fn_set_state(vorn_execute_data* frame, vval* return_value) {
    vorn_array* stored;
    if (!read_args(frame, stored)) return;
    return_new_zone(return_value, [=](timezone_object* zone) { return timezone_restore(zone, stored); });
}

void fn_wakeup(vorn_execute_data* frame, vval*) {
    timezone_restore(vorn_unchecked_this<timezone_object>(frame), date_stored_form(frame));
}

constexpr vorn_function_entry methods[] = {
    function<"__construct($timezone)">(fn_construct),
    function<"__wakeup()">(fn_wakeup),
    function<"__set_state(array $array)">(fn_set_state, VORN_FN_STATIC | VORN_FN_CHECKS_ARGUMENTS),
    function<"getName()">(fn_timezone_name_get),
    function<"getOffset($object)">(fn_timezone_offset_get),
    function<"getTransitions($timestamp_begin=, $timestamp_end=)">(fn_timezone_transitions_get),
    function<"getLocation()">(fn_timezone_location_get),
    function<"listAbbreviations()">(fn_timezone_abbreviations_list, VORN_FN_STATIC),
    function<"listIdentifiers($what=, $country=)">(fn_timezone_identifiers_list, VORN_FN_STATIC),
    function_table_end,
};

} // namespace

void timezone_object::copy_from(const timezone_object& other) {
    // Copying the members as they are would make two zones own one abbreviation. This way the copy
    // gets its own text, while the rules stay shared.
    const datelib_time time = as_time(&other);
    timezone_object_from_time(this, &time);
}

void timezone_object::debug_info(vorn_debug_view& view) {
    view.add("timezone_type", vorn_long_value(type));
    view.add("timezone", is_built() ? zone_name(as_time(this)) : vorn_long_value(0));
}

void timezone_object_from_time(timezone_object* zone, const datelib_time* time) {
    const bool is_abbr = time->zone_type == DATELIB_ZONE_ABBR;
    // The duplicate is made before the old text is freed, so `time` may be a view of this same
    // zone. With the abbreviation kind, tz_abbr must not be null.
    char* abbr = is_abbr ? _estrdup(time->tz_abbr) : nullptr;
    _efree(std::exchange(zone->abbr, abbr));
    zone->type = time->zone_type;
    zone->utc_offset = time->utc_offset;
    // With rules, daylight saving depends on the instant, so a flag from one moment must not stay
    // in the zone.
    zone->dst = is_abbr ? time->is_dst : 0;
    zone->tz = time->zone_type == DATELIB_ZONE_ID ? time->tz_info : nullptr;
}

void date_set_zone(datelib_time* time, const timezone_object* zone) {
    switch (zone->type) {
    case DATELIB_ZONE_OFFSET: return datelib_set_offset_zone(time, zone->utc_offset);
    case DATELIB_ZONE_ABBR: return datelib_set_abbr_zone(time, zone->utc_offset, zone->abbr, zone->dst);
    case DATELIB_ZONE_ID: return datelib_set_rules_zone(time, zone->tz);
    }
}

void date_show_zone(date_property_view& view, const datelib_time* time) {
    // These are the two names that timezone_restore looks for, so what is shown here can be read
    // back.
    view.put_long("timezone_type", time->zone_type);
    view.put("timezone", zone_name(*time));
}

void fn_timezone_open(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    return_value->set_false();
    if (!read_args(frame, text)) return;
    return_new_zone(return_value, [=](timezone_object* zone) { return timezone_initialize(zone, text); });
}

void fn_timezone_name_get(vorn_execute_data* frame, vval* return_value) {
    const timezone_object* zone = read_zone(frame, return_value);
    if (!zone) return;
    vval name = zone_name(as_time(zone));
    vval_move(return_value, &name);
}

void fn_timezone_offset_get(vorn_execute_data* frame, vval* return_value) {
    date_object* date;
    const timezone_object* zone = read_zone(frame, return_value, of_class(date, date_ce_interface));
    if (!zone || !date_check_built(date, "DateTimeInterface")) return;
    datelib_time time = as_time(zone);
    // The date gives just its instant; its own zone plays no part. Noon UTC on 1 July 2024 asked
    // of Europe/Paris gives 7200, whatever zone the date is shown in.
    time.epoch = date->time->epoch;
    return_value->set_long(datelib_current_offset(&time));
}

void fn_timezone_transitions_get(vorn_execute_data* frame, vval* return_value) {
    int64_t begin = INT64_MIN, end = INT64_MAX;
    const timezone_object* zone = read_zone(frame, return_value, OPTIONAL, begin, end);
    if (!zone || !zone->tz) return;
    const datelib_timezone_info* rules = zone->tz;
    const std::span times(rules->transition_times, rules->counts64.transition_count);
    // Index of the first transition later than `begin`. With transitions at 100, 200 and 300, a
    // begin of 200 gives index 2: the change at 200 is told by the opening row and isn't listed
    // twice.
    size_t next = begin == INT64_MIN ? 0 : std::upper_bound(times.begin(), times.end(), begin) - times.begin();

    // The clocks go on changing by the zone's yearly rule when the list has ended.
    int64_t since;
    // The opening row says what holds at `begin` and carries that time, not the time of the change
    // that led to it. Before the first transition, that is the first local type.
    const datelib_local_type* first = next ? datelib_find_local_type(rules, begin, &since) : rules->local_types;
    array_init(return_value);
    if (first) add_transition(return_value, rules, *first, begin);
    for (; next < times.size() && times[next] < end; ++next)
        add_transition(return_value, rules, rules->local_types[rules->transition_types[next]], times[next]);
}

void fn_timezone_location_get(vorn_execute_data* frame, vval* return_value) {
    const timezone_object* zone = read_zone(frame, return_value);
    if (!zone || !zone->tz) return;
    const auto& location = zone->tz->location;
    array_init(return_value);
    add_assoc_string(return_value, "country_code", location.country_code);
    add_assoc_double(return_value, "latitude", location.latitude);
    add_assoc_double(return_value, "longitude", location.longitude);
    add_assoc_string(return_value, "comments", location.comments ? location.comments : "");
}

void fn_timezone_identifiers_list(vorn_execute_data* frame, vval* return_value) {
    int64_t what = ALL;
    std::string_view country;
    return_value->set_false();
    if (!read_args(frame, OPTIONAL, what, or_null(country))) return;
    // A null country has size 0 and ends here too. The comparison below reads two bytes of the
    // text, so it relies on this check.
    if (what == PER_COUNTRY && country.size() != 2)
        return kiv_error_docref0(nullptr, E_NOTICE, "A two-letter ISO 3166-1 compatible country code is expected");

    const datelib_zone_database* database = date_zone_database();
    int count;
    const datelib_zone_index_entry* index = datelib_identifier_list(database, &count);
    array_init(return_value);
    for (const datelib_zone_index_entry& entry : std::span(index, static_cast<size_t>(count))) {
        const unsigned char* marks = database->data + entry.position + 4;
        // ALL_WITH_BC passes over both the mark and the groups, so names outside the eleven
        // prefixes come too. The country is compared byte for byte, so case matters.
        bool wanted = what == PER_COUNTRY ? std::memcmp(marks + 1, country.data(), 2) == 0
                                          : what == ALL_WITH_BC || (marks[0] == 1 && is_in_groups(entry.id, what));
        if (wanted) add_next_index_string(return_value, entry.id);
    }
}

void fn_timezone_abbreviations_list(vorn_execute_data*, vval* return_value) {
    array_init(return_value);
    for (const datelib_zone_abbr* row = abbreviation_table(); row->abbr; ++row) {
        // Rows of one abbreviation needn't be neighbours in the table: each looks up its list by
        // name and starts one if there is none yet.
        vval* rows = vorn_hash_str_find(return_value->arr, row->abbr);
        if (!rows) {
            vval list;
            array_init(&list);
            rows = vorn_hash_str_update(return_value->arr, row->abbr, &list);
        }
        vval element;
        array_init(&element);
        add_assoc_bool(&element, "dst", row->is_dst);
        add_assoc_long(&element, "offset", vorn_dval_to_lval(row->utc_offset));
        if (row->id) add_assoc_string(&element, "timezone_id", row->id);
        else add_assoc_null(&element, "timezone_id");
        vorn_hash_next_index_insert_new(rows->arr, &element);
    }
}

void fn_timezone_name_from_abbr(vorn_execute_data* frame, vval* return_value) {
    std::string_view abbr;
    int64_t utc_offset = -1, is_dst = -1;
    return_value->set_false();
    if (!read_args(frame, abbr, OPTIONAL, utc_offset, is_dst)) return;
    // An is_dst other than 0 or 1, such as 5, counts as not known, like the default -1.
    if (const char* id = zone_id_from_abbreviation(abbr.data(), utc_offset, is_dst == 0 ? 0 : is_dst == 1 ? 1 : -1))
        return_value->set_new_string(vorn_string_init(std::string_view(id)));
}

void fn_timezone_version_get(vorn_execute_data*, vval* return_value) {
    return_value->set_new_string(vorn_string_init(std::string_view(date_zone_database()->version)));
}

void date_register_timezone_class() {
    date_ce_timezone = timezone_class::declare({.name = "DateTimeZone", .methods = methods, .constants = constants});
    timezone_class::handlers.get_properties = date_object_get_properties_timezone;
    timezone_class::handlers.compare_objects = date_compare_by_properties;
}
