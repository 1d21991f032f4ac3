/*
 * Measures conversions between epochs and civil time in datelib and, for the same zone, in the C
 * library, plus the loading of a zone. The conversion benchmarks begin at the same instant and
 * move on by the same step, so their times can be compared pair by pair. The datelib side carries
 * its zone in the time object, while the C side takes it from the process environment, which has
 * to be set before the loop.
 */
#include "ext/date/lib/datelib.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <ctime>

namespace {

constexpr int64_t some_epoch = 1'500'000'000;
// This is 2 hours, 9 minutes and 37 seconds. An offset reaches the span after 64,293 steps and
// goes on from 6,661, so the next round meets other instants.
constexpr int64_t step = 7'777; // through all times of day and both halves of the year
constexpr int64_t span = 500'000'000;

void use_c_zone() {
    setenv("TZ", "Europe/Berlin", 1);
    // localtime_r need not read TZ itself, so the change is made known here.
    tzset();
}

// Sets only the epoch and the zone; a caller that works from the civil fields has to fill them
// first, as date_update_epoch does.
datelib_time* berlin_time() {
    int error;
    datelib_time* time = datelib_time_new();
    time->epoch = some_epoch;
    datelib_set_rules_zone(time, datelib_timezone_info_read("Europe/Berlin", datelib_system_database(), &error));
    return time;
}

void date_epoch_to_local(benchmark::State& state) {
    datelib_time* time = berlin_time();
    int64_t offset = 0;
    for (auto _ : state) {
        datelib_epoch_to_local(time, some_epoch + offset);
        benchmark::DoNotOptimize(time->hour);
        offset = (offset + step) % span;
    }
}
BENCHMARK(date_epoch_to_local);

void date_localtime_r(benchmark::State& state) {
    use_c_zone();
    int64_t offset = 0;
    for (auto _ : state) {
        time_t epoch = some_epoch + offset;
        struct tm civil;
        benchmark::DoNotOptimize(localtime_r(&epoch, &civil));
        offset = (offset + step) % span;
    }
}
BENCHMARK(date_localtime_r);

void date_update_epoch(benchmark::State& state) {
    datelib_time* time = berlin_time();
    // The loop starts from the civil fields, so they are derived from the epoch once beforehand.
    datelib_update_civil(time);
    for (auto _ : state) {
        time->second += step;
        if (time->year > 2030) time->year = 2017;
        datelib_update_epoch(time, nullptr);
        benchmark::DoNotOptimize(time->epoch);
    }
}
BENCHMARK(date_update_epoch);

void date_mktime(benchmark::State& state) {
    use_c_zone();
    time_t epoch = some_epoch;
    struct tm civil;
    localtime_r(&epoch, &civil);
    for (auto _ : state) {
        civil.tm_sec += step;
        // tm_year counts from 1900, so these are 2030 and 2017, the same bounds as in
        // date_update_epoch. mktime carries the surplus seconds into the larger fields, which is
        // how the year advances.
        if (civil.tm_year > 130) civil.tm_year = 117;
        benchmark::DoNotOptimize(mktime(&civil));
    }
}
BENCHMARK(date_mktime);

void date_read_zone(benchmark::State& state) {
    for (auto _ : state) {
        int error;
        // Reading and freeing are both inside the measurement.
        datelib_timezone_info_free(datelib_timezone_info_read("America/New_York", datelib_system_database(), &error));
    }
}
BENCHMARK(date_read_zone);

} // namespace
