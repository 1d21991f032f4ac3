// Which zone a request is in, and the rules of the zones that it uses.
#include <ctime>
#include <utility>

#include "Vorn/runtime/vorn_parameters.h"
#include "date_module.h"
#include "main/kiv.h"

// Finds the name of the zone that a request is in, reads its rules and keeps them in a cache while
// the request lasts. get_timezone_info is the path through it: date_default_zone_name takes the
// script's choice before the directive and the directive before the machine's clock, and
// date_zone_cache_get turns the name into rules. date_open_zone_cache and date_close_zone_cache
// must enclose a request, since the latter frees the cached rules.
extern "C" int kiv_version_compare(const char* a, const char* b);

namespace {

const datelib_zone_database* zone_database; // null: the machine's own
bool zone_database_external;
bool in_request;                  // what is kept outside of a request would dangle in the next
datelib_timezone_info* last_used; // in the cache, or null

void date_zone_cache_entry_dtor(vval* value) {
    datelib_timezone_info_free(static_cast<datelib_timezone_info*>(value->ptr));
}

// The machine says only what its clock is called at present. That changes twice a year, and the search is long.
const char* machine_zone() {
    // What was found last is kept across calls. The search runs again when the offset, the
    // daylight flag or the abbreviation differs.
    static struct {
        char abbr[16];
        long utc_offset;
        int is_dst;
        const char* id;
    } found = {"", 0, 0, "UTC"};
    time_t now = std::time(nullptr);
    tm local;
    if (!localtime_r(&now, &local)) return "UTC";
    if (local.tm_gmtoff != found.utc_offset || local.tm_isdst != found.is_dst ||
        std::strcmp(local.tm_zone, found.abbr) != 0) {
        const char* id = zone_id_from_abbreviation(local.tm_zone, local.tm_gmtoff, local.tm_isdst);
        found = {"", local.tm_gmtoff, local.tm_isdst, id ? id : "UTC"};
        // The assignment above has zeroed the buffer, so the copy stays terminated. An
        // abbreviation longer than 15 characters is cut, doesn't match the next time and costs a
        // search at each call.
        std::strncpy(found.abbr, local.tm_zone, sizeof found.abbr - 1);
    }
    return found.id;
}

} // namespace

const datelib_zone_database* date_zone_database() { return zone_database ? zone_database : datelib_system_database(); }
bool date_zone_database_is_external() { return zone_database_external; }

void kiv_date_set_tzdb(const datelib_zone_database* database) {
    // The comparison is with the machine's own database, even when another has been set before.
    // One of equal version is ignored.
    if (kiv_version_compare(database->version, datelib_system_database()->version) <= 0) return;
    zone_database = database;
    zone_database_external = true;
}

void date_warn_of_directive_zone(const char* value) {
    kiv_warn("Invalid date.timezone value '%s', we selected the timezone 'UTC' for now.", value);
}

const char* date_default_zone_name(const datelib_zone_database* database) {
    kiv_date_globals& g = date_globals;
    if (g.request_zone && *g.request_zone) return g.request_zone;
    // Before the directives stand, the configuration entry is asked directly. A bad name there
    // falls back to the machine's zone without a warning.
    if (!g.directive_zone) {
        constexpr std::string_view name = "date.timezone";
        const vval* setting = cfg_get_entry(name.data(), name.size());
        bool is_set = setting && setting->is_string() && setting->str->len;
        return is_set && datelib_identifier_is_valid(setting->str->bytes, database) ? setting->str->bytes
                                                                                    : machine_zone();
    }
    if (!*g.directive_zone) return machine_zone();
    // The flag saves the search once a name has passed. It stays 0 for a bad name, so the warning
    // comes again with the next call that gets here.
    if (!g.directive_zone_valid && !datelib_identifier_is_valid(g.directive_zone, database)) {
        date_warn_of_directive_zone(g.directive_zone);
        return "UTC";
    }
    g.directive_zone_valid = 1;
    return g.directive_zone;
}

void date_open_zone_cache() {
    date_globals.zone_cache = nullptr;
    last_used = nullptr;
    in_request = true;
}

void date_close_zone_cache() {
    in_request = false;
    // This points into the cache, so it must not outlast the entries that are freed below.
    last_used = nullptr;
    if (vorn_array* cache = std::exchange(date_globals.zone_cache, nullptr)) {
        vorn_hash_destroy(cache);
        _efree(cache);
    }
}

datelib_timezone_info* date_zone_cache_get(const char* identifier, const datelib_zone_database* database,
                                           int* error_code) {
    // The name alone is the key; the database and error_code matter only on a miss.
    if (last_used && std::strcmp(last_used->name, identifier) == 0) return last_used;
    vorn_array*& cache = date_globals.zone_cache;
    std::string_view key = identifier;
    if (cache)
        if (auto* found = vorn_hash_str_find_ptr<datelib_timezone_info>(cache, key)) return last_used = found;
    datelib_timezone_info* info = datelib_timezone_info_read(identifier, database, error_code);
    // Outside of a request nothing is kept, so no cache frees this result and a second call reads
    // the rules anew.
    if (!info || !in_request) return info;
    if (!cache) {
        cache = emalloc<vorn_array>();
        vorn_hash_init(cache, 4, date_zone_cache_entry_dtor);
    }
    vval entry;
    entry.set_ptr(info);
    vorn_hash_str_update(cache, key, &entry);
    return last_used = info;
}

datelib_timezone_info* get_timezone_info() {
    const datelib_zone_database* database = date_zone_database();
    int error;
    datelib_timezone_info* info = date_zone_cache_get(date_default_zone_name(database), database, &error);
    if (!info) {
        kiv_error_docref0(nullptr, E_ERROR, "Timezone database is corrupt - this should *never* happen!");
        vorn_bailout(); // before the modules have started, the report comes back
    }
    return info;
}

void fn_date_default_timezone_set(vorn_execute_data* frame, vval* return_value) {
    std::string_view identifier;
    return_value->set_false();
    if (!read_args(frame, identifier)) return;
    // Checked before it is stored, so date_default_zone_name can return it without another check.
    if (!datelib_identifier_is_valid(identifier.data(), date_zone_database()))
        return kiv_error_docref0(nullptr, E_NOTICE, "Timezone ID '%s' is invalid", identifier.data());
    _efree(std::exchange(date_globals.request_zone, _estrndup(identifier.data(), identifier.size())));
    return_value->set_true();
}

void fn_date_default_timezone_get(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_new_string(vorn_string_init(std::string_view(get_timezone_info()->name)));
}
