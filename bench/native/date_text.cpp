// Reading date texts into instants, beside the C library's strptime with mktime.

#include "ext/date/lib/datelib.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

// Makes 1,000 texts, each 14 days, 6 hours, 56 minutes and 7 seconds after the one before:
// 1970-01-01 00:00:00, then 1970-01-15 06:56:07, up to January 2009. They name no zone, and both
// benchmarks read them as Berlin time.
static std::vector<std::string> date_texts() {
    std::vector<std::string> texts;
    for (time_t epoch = 0; texts.size() < 1000; epoch += 1234567) {
        tm parts;
        char text[32];
        gmtime_r(&epoch, &parts);
        strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts);
        texts.push_back(text);
    }
    return texts;
}

static void date_read_texts(benchmark::State& state) {
    const std::vector<std::string> texts = date_texts();
    int error;
    datelib_timezone_info* zone = datelib_timezone_info_read("Europe/Berlin", datelib_system_database(), &error);
    // Only the zone is set; it serves as the source for what a text leaves open.
    datelib_time now{};
    now.tz_info = zone;
    now.zone_type = DATELIB_ZONE_ID;
    for (auto _ : state) {
        for (const std::string& text : texts) {
            datelib_time* time = scan_date_string(text.data(), text.size(), nullptr, nullptr, nullptr);
            // The zone has to be filled in before the epoch is computed, since the text has none.
            // All times use the one zone read above, which is freed only after the loop.
            fill_unset_fields(time, &now, DATELIB_SHARE_RULES);
            datelib_update_epoch(time, zone);
            benchmark::DoNotOptimize(datelib_time_epoch(time, nullptr));
            datelib_time_free(time);
        }
    }
    datelib_timezone_info_free(zone);
    state.SetItemsProcessed(state.iterations() * int64_t(texts.size()));
}
BENCHMARK(date_read_texts);

static void date_strptime_mktime(benchmark::State& state) {
    const std::vector<std::string> texts = date_texts();
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    for (auto _ : state) {
        for (const std::string& text : texts) {
            // Zeroed, because strptime writes only the fields its format names.
            tm parts{};
            strptime(text.c_str(), "%Y-%m-%d %H:%M:%S", &parts);
            // Lets mktime find out from the zone whether summer time applies. The 0 from the
            // initialisation would claim standard time and move summer texts by an hour.
            parts.tm_isdst = -1;
            benchmark::DoNotOptimize(mktime(&parts));
        }
    }
    state.SetItemsProcessed(state.iterations() * int64_t(texts.size()));
}
BENCHMARK(date_strptime_mktime);
