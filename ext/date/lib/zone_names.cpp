#include "zone_names.h"

#include "calendar.h"

#include <array>

namespace {

constexpr datelib_zone_abbr utc_row = {"utc", 0, 0, "UTC"};

// For an unknown abbreviation: a zone by offset and daylight flag.
constexpr datelib_zone_abbr fallback_rows[] = {
    {"sst", 0, -39600, "Pacific/Apia"},        {"hst", 0, -36000, "Pacific/Honolulu"},
    {"akst", 0, -32400, "America/Anchorage"},  {"akdt", 1, -28800, "America/Anchorage"},
    {"pst", 0, -28800, "America/Los_Angeles"}, {"pdt", 1, -25200, "America/Los_Angeles"},
    {"mst", 0, -25200, "America/Denver"},      {"mdt", 1, -21600, "America/Denver"},
    {"cst", 0, -21600, "America/Chicago"},     {"cdt", 1, -18000, "America/Chicago"},
    {"est", 0, -18000, "America/New_York"},    {"vet", 0, -16200, "America/Caracas"},
    {"edt", 1, -14400, "America/New_York"},    {"ast", 0, -14400, "America/Halifax"},
    {"adt", 1, -10800, "America/Halifax"},     {"brt", 0, -10800, "America/Sao_Paulo"},
    {"brst", 1, -7200, "America/Sao_Paulo"},   {"azost", 0, -3600, "Atlantic/Azores"},
    {"azodt", 1, 0, "Atlantic/Azores"},        {"gmt", 0, 0, "Europe/London"},
    {"bst", 1, 3600, "Europe/London"},         {"cet", 0, 3600, "Europe/Paris"},
    {"cest", 1, 7200, "Europe/Paris"},         {"eet", 0, 7200, "Europe/Helsinki"},
    {"eest", 1, 10800, "Europe/Helsinki"},     {"msk", 0, 10800, "Europe/Moscow"},
    {"msd", 1, 14400, "Europe/Moscow"},        {"gst", 0, 14400, "Asia/Dubai"},
    {"pkt", 0, 18000, "Asia/Karachi"},         {"ist", 0, 19800, "Asia/Kolkata"},
    {"npt", 0, 20700, "Asia/Katmandu"},        {"yekt", 1, 21600, "Asia/Yekaterinburg"},
    {"novst", 1, 25200, "Asia/Novosibirsk"},   {"krat", 0, 25200, "Asia/Krasnoyarsk"},
    {"cst", 0, 28800, "Asia/Shanghai"},        {"krast", 1, 28800, "Asia/Krasnoyarsk"},
    {"jst", 0, 32400, "Asia/Tokyo"},           {"est", 0, 36000, "Australia/Melbourne"},
    {"cst", 1, 37800, "Australia/Adelaide"},   {"est", 1, 39600, "Australia/Melbourne"},
    {"nzst", 0, 43200, "Pacific/Auckland"},    {"nzdt", 1, 46800, "Pacific/Auckland"},
};

bool is_military(const char* abbr) { return abbr[0] && !abbr[1]; }

// The first row of the abbreviations that begin with each letter, military letters apart.
const datelib_zone_abbr* rows_from(const char* word) {
    static const auto starts = [] {
        std::array<const datelib_zone_abbr*, 27> found = {};
        for (const datelib_zone_abbr* row = zone_abbr_rows; row->abbr; row++) {
            auto& start = found[is_military(row->abbr) ? 26 : row->abbr[0] - 'a'];
            if (!start) start = row;
        }
        return found;
    }();
    unsigned char letter = datelib_lower(*word);
    if (is_military(word)) return starts[26];
    return letter >= 'a' && letter <= 'z' ? starts[letter - 'a'] : nullptr;
}

} // namespace

const datelib_zone_abbr* abbreviation_search(const char* word, int64_t utc_offset, int is_dst) {
    if (datelib_compare_nocase(word, "utc") == 0 || datelib_compare_nocase(word, "gmt") == 0) return &utc_row;

    float offset = static_cast<float>(utc_offset);
    const datelib_zone_abbr* first = nullptr;
    for (const datelib_zone_abbr* row = rows_from(word); row && row->abbr; row++) {
        if (datelib_compare_nocase(word, row->abbr) != 0) {
            if (first) break;
            continue;
        }
        if (utc_offset == -1 || row->utc_offset == offset) return row;
        if (!first) first = row;
    }
    if (first) return first;

    for (const datelib_zone_abbr& row : fallback_rows) {
        if (row.utc_offset == offset && row.is_dst == is_dst) return &row;
    }
    return nullptr;
}

const char* zone_id_from_abbreviation(const char* abbr, int64_t utc_offset, int is_dst) {
    const datelib_zone_abbr* row = abbreviation_search(abbr, utc_offset, is_dst);
    return row ? row->id : nullptr;
}

const datelib_zone_abbr* abbreviation_table() { return zone_abbr_rows; }
