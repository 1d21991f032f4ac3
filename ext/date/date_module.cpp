// The module's record: directives, classes, constants, functions, and what a request starts and ends with.
#include "date_module.h"
#include "Vorn/runtime/vorn_constants.h"
#include "date_objects.h"
#include "ext/standard/script/info.h"
#include "main/kiv.h"

// Ties the date functions and classes to the engine through one module record, whose hooks the
// engine calls. Module startup registers the directives, then the classes, then the constants.
// Each request begins with no zone or errors of its own and an open zone cache, and what it
// gathered is freed after it has ended. The state in between sits in date_globals: the directive's
// zone lasts across requests, while request_zone and last_errors belong to a single one.
kiv_date_globals date_globals;

namespace {

// A zone that isn't valid is kept: every use of it warns.
VORN_INI_HANDLER(OnUpdateDateTimezone) {
    // Stores the new text in date_globals.directive_zone first, as the check below reads it from
    // there.
    if (OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage) != SUCCESS) return FAILURE;
    // Cleared on every change, so that the result for an earlier zone doesn't carry over to the
    // new one. 0 therefore means "not checked" as well as "not valid".
    date_globals.directive_zone_valid = 0;
    const char* zone = date_globals.directive_zone;
    // Only a change made while a script runs is checked here. At the other stages, and for an
    // empty value, the flag stays 0 and no warning is given.
    if (stage != VORN_INI_STAGE_RUNTIME || !zone || !*zone) return SUCCESS;
    date_globals.directive_zone_valid = datelib_identifier_is_valid(zone, date_zone_database());
    if (!date_globals.directive_zone_valid) date_warn_of_directive_zone(zone);
    return SUCCESS;
}

// Only date.timezone is bound to a field of date_globals and has a handler of this module. The
// other four are plain entries with a default in text form.
void register_directives(int module_number) {
    static const vorn_ini_entry_def directives[] = {
        ini_field("date.timezone", "", INI_ALL, OnUpdateDateTimezone, &date_globals, &kiv_date_globals::directive_zone),
        ini_entry("date.default_latitude", "31.7667", INI_ALL),
        ini_entry("date.default_longitude", "35.2333", INI_ALL),
        ini_entry("date.sunset_zenith", "90.583333", INI_ALL),
        ini_entry("date.sunrise_zenith", "90.583333", INI_ALL),
        ini_table_end,
    };
    vorn_register_ini_entries(directives, module_number);
}

// The constants of DateTimeInterface. With "DATE_" in front they are global ones too.
constexpr vorn_constant_entry formats[] = {
    {"ATOM", "Y-m-d\\TH:i:sP"},      {"COOKIE", "l, d-M-Y H:i:s T"},           {"ISO8601", "Y-m-d\\TH:i:sO"},
    {"RFC822", "D, d M y H:i:s O"},  {"RFC850", "l, d-M-y H:i:s T"},           {"RFC1036", "D, d M y H:i:s O"},
    {"RFC1123", "D, d M Y H:i:s O"}, {"RFC7231", "D, d M Y H:i:s \\G\\M\\T"},  {"RFC2822", "D, d M Y H:i:s O"},
    {"RFC3339", "Y-m-d\\TH:i:sP"},   {"RFC3339_EXTENDED", "Y-m-d\\TH:i:s.vP"}, {"RSS", "D, d M Y H:i:s O"},
    {"W3C", "Y-m-d\\TH:i:sP"},
};

void register_constants(int module_number) {
    static constexpr vorn_constant_entry sun_results[] = {
        {"SUNFUNCS_RET_TIMESTAMP", SUNFUNCS_RET_TIMESTAMP},
        {"SUNFUNCS_RET_STRING", SUNFUNCS_RET_STRING},
        {"SUNFUNCS_RET_DOUBLE", SUNFUNCS_RET_DOUBLE},
    };
    // Each format becomes a global constant, such as ATOM as DATE_ATOM. The classes get the same
    // list without the prefix, so an entry added to it appears in both places.
    for (auto [suffix, format] : formats) {
        // Starts afresh on each turn, since strcat appends to what is there. The longest name,
        // DATE_RFC3339_EXTENDED, takes 21 characters and the closing null, so 22 of the 32 bytes;
        // a longer suffix must still fit.
        char name[32] = "DATE_";
        const vorn_constant_entry global[] = {{std::strcat(name, suffix), format}};
        vorn_register_constants(global, module_number);
    }
    vorn_register_constants(sun_results, module_number);
}

// Sets the class entries that the kiv_date_get_ functions below hand out, so those are of use only
// after this has run.
void date_register_classes() {
    date_register_date_classes(formats);
    date_register_timezone_class();
    date_register_interval_class();
    date_register_period_class();
}

// Wipes the whole struct, the directive's zone included, so it has to run before
// register_directives stores anything there.
void date_globals_ctor(void* globals) { *static_cast<kiv_date_globals*>(globals) = {}; }

int date_module_startup(int, int module_number) {
    register_directives(module_number);
    date_register_classes();
    register_constants(module_number);
    return SUCCESS;
}

int date_module_shutdown(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    // The text belonged to the directive's entry, which is gone by now, so the pointer mustn't
    // outlive it.
    date_globals.directive_zone = nullptr;
    return SUCCESS;
}

// Nothing is freed here: date_after_request has already done that for the request before, and
// these assignments only set the starting state.
int date_request_startup(int, int) {
    date_globals.request_zone = nullptr;
    date_globals.last_errors = nullptr;
    date_open_zone_cache();
    return SUCCESS;
}

// The script's zone holds for the last script code, too.
int date_after_request() {
    // The exchange empties the field before the old text is freed, so date_globals never holds a
    // pointer to freed memory.
    _efree(std::exchange(date_globals.request_zone, nullptr));
    // Timezone objects point to rules that this cache owns, so it may close only when no script
    // object can use them any more.
    date_close_zone_cache();
    if (datelib_messages* errors = std::exchange(date_globals.last_errors, nullptr)) datelib_messages_free(errors);
    return SUCCESS;
}

void date_module_info(vorn_module_entry* module) {
    // Fetched once, so that the version shown and the default zone come from the same database.
    const datelib_zone_database* database = date_zone_database();
    // Fixes the column count at 2, which the name and the value after it must match.
    auto row = [](const char* name, const char* value) { kiv_info_print_table_row(2, name, value); };
    kiv_info_print_table_start();
    row("date/time support", "enabled");
    row("datelib version", DATELIB_VERSION);
    row("Timezone Database Version", database->version);
    row("Timezone Database", date_zone_database_is_external() ? "external" : "internal");
    row("Default timezone", date_default_zone_name(database));
    kiv_info_print_table_end();
    display_ini_entries(module);
}

// Each entry pairs a script signature with its handler, and an "=" after a parameter marks it as
// optional. The two date_interval_ handlers also serve as methods of DateInterval. The end marker
// must stay last, as the table carries no length.
constexpr vorn_function_entry functions[] = {
    function<"strtotime($time, $now=)">(fn_strtotime),
    function<"date($format, $timestamp=)">(fn_date),
    function<"idate($format, $timestamp=)">(fn_idate),
    function<"gmdate($format, $timestamp=)">(fn_gmdate),
    function<"mktime($hour=, $min=, $sec=, $mon=, $day=, $year=)">(fn_mktime),
    function<"gmmktime($hour=, $min=, $sec=, $mon=, $day=, $year=)">(fn_gmmktime),
    function<"checkdate($month, $day, $year)">(fn_checkdate),
    function<"strftime($format, $timestamp=)">(fn_strftime),
    function<"gmstrftime($format, $timestamp=)">(fn_gmstrftime),
    function<"time()">(fn_time),
    function<"localtime($timestamp=, $associative_array=)">(fn_localtime),
    function<"getdate($timestamp=)">(fn_getdate),
    function<"date_create($time=, $timezone=)">(fn_date_create),
    function<"date_create_immutable($time=, $timezone=)">(fn_date_create_immutable),
    function<"date_create_from_format($format, $time, ?DateTimeZone $object=)">(fn_date_create_from_format),
    function<"date_create_immutable_from_format($format, $time, ?DateTimeZone $object=)">(
        fn_date_create_immutable_from_format),
    function<"date_parse($date)">(fn_date_parse),
    function<"date_parse_from_format($format, $date)">(fn_date_parse_from_format),
    function<"date_get_last_errors()">(fn_date_get_last_errors),
    function<"date_format($object, $format)">(fn_date_format),
    function<"date_modify($object, $modify)">(fn_date_modify),
    function<"date_add($object, $interval)">(fn_date_add),
    function<"date_sub($object, $interval)">(fn_date_sub),
    function<"date_timezone_get($object)">(fn_date_timezone_get),
    function<"date_timezone_set($object, $timezone)">(fn_date_timezone_set),
    function<"date_offset_get($object)">(fn_date_offset_get),
    function<"date_diff($object, $object2, $absolute=)">(fn_date_diff),
    function<"date_time_set($object, $hour, $minute, $second=, $microseconds=)">(fn_date_time_set),
    function<"date_date_set($object, $year, $month, $day)">(fn_date_date_set),
    function<"date_isodate_set($object, $year, $week, $day=)">(fn_date_isodate_set),
    function<"date_timestamp_set($object, $unixtimestamp)">(fn_date_timestamp_set),
    function<"date_timestamp_get($object)">(fn_date_timestamp_get),
    function<"timezone_open($timezone)">(fn_timezone_open),
    function<"timezone_name_get($object)">(fn_timezone_name_get),
    function<"timezone_name_from_abbr($abbr, $gmtoffset=, $isdst=)">(fn_timezone_name_from_abbr),
    function<"timezone_offset_get(DateTimeZone $object, DateTimeInterface $datetime)">(fn_timezone_offset_get),
    function<"timezone_transitions_get($object, $timestamp_begin=, $timestamp_end=)">(fn_timezone_transitions_get),
    function<"timezone_location_get($object)">(fn_timezone_location_get),
    function<"timezone_identifiers_list($what=, $country=)">(fn_timezone_identifiers_list),
    function<"timezone_abbreviations_list()">(fn_timezone_abbreviations_list),
    function<"timezone_version_get()">(fn_timezone_version_get),
    function<"date_interval_create_from_date_string($time)">(fn_date_interval_create_from_date_string),
    function<"date_interval_format($object, $format)">(fn_date_interval_format),
    function<"date_default_timezone_set($timezone_identifier)">(fn_date_default_timezone_set),
    function<"date_default_timezone_get()">(fn_date_default_timezone_get),
    function<"date_sunrise($time, $format=, $latitude=, $longitude=, $zenith=, $gmt_offset=)">(fn_date_sunrise),
    function<"date_sunset($time, $format=, $latitude=, $longitude=, $zenith=, $gmt_offset=)">(fn_date_sunset),
    function<"date_sun_info($time, $latitude, $longitude)">(fn_date_sun_info),
    function_table_end,
};

} // namespace

// These give other modules the class entries without access to the module's own variables.
vorn_class_entry* kiv_date_get_date_ce() { return date_ce_date; }
vorn_class_entry* kiv_date_get_immutable_ce() { return date_ce_immutable; }
vorn_class_entry* kiv_date_get_interface_ce() { return date_ce_interface; }
vorn_class_entry* kiv_date_get_timezone_ce() { return date_ce_timezone; }
vorn_class_entry* kiv_date_get_interval_ce() { return date_ce_interval; }
vorn_class_entry* kiv_date_get_period_ce() { return date_ce_period; }

// Designated initializers must follow the order in which the members are declared, and members
// left out are zero or take their defaults. The cleanup of a request hangs on post_deactivate,
// which comes later than an ordinary request shutdown hook would.
vorn_module_entry date_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "date",
    .functions = functions,
    .module_startup = date_module_startup,
    .module_shutdown = date_module_shutdown,
    .request_startup = date_request_startup,
    .info = date_module_info,
    .version = KIV_VERSION,
    .globals_size = sizeof date_globals,
    .globals = &date_globals,
    .globals_constructor = date_globals_ctor,
    .post_deactivate = date_after_request,
    .build_id = VORN_BUILD_ID,
};
