// Instants of a zone as text, beside the C library's localtime_r with strftime.

#include "ext/date/kiv_date.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <ctime>

#include "tests/native/engine.h"

extern "C" vorn_module_entry date_module;

namespace {

constexpr int64_t some_epoch = 1'500'000'000;
constexpr int64_t step = 7'777; // through all times of day and both halves of the year
constexpr int64_t span = 500'000'000;

// The initialiser runs before main, which is what gets the module's registration in ahead of the
// benchmarks.
const bool started = engine_at_startup([] { vorn_register_internal_module(&date_module); });

// No script request is running, so the module's request startup and its clean-up are called by
// hand around the loop.
void date_format(benchmark::State& state, std::string_view format) {
    char zone[] = "Europe/Berlin";
    date_module.request_startup(MODULE_PERSISTENT, 0);
    // The directive points into a local array, so it has to be reset before the function returns,
    // or it would dangle.
    date_globals.directive_zone = zone;
    int64_t offset = 0;
    for (auto _ : state) {
        vorn_string* text = kiv_format_date(format, some_epoch + offset, 1);
        benchmark::DoNotOptimize(text);
        // Every call yields a string that the caller must release, so its allocation is part of
        // the measured time.
        vorn_string_release(text);
        offset = (offset + step) % span;
    }
    date_module.post_deactivate();
    date_globals.directive_zone = nullptr;
}
// The two captures have the same names and the same layouts as those of date_strftime, which makes
// the results pairs.
BENCHMARK_CAPTURE(date_format, sortable, "Y-m-d H:i:s");
BENCHMARK_CAPTURE(date_format, mail, "D, d M Y H:i:s O");

void date_strftime(benchmark::State& state, const char* format) {
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    int64_t offset = 0;
    for (auto _ : state) {
        time_t epoch = some_epoch + offset;
        tm civil;
        char text[64];
        // strftime takes only broken-down time, so this conversion belongs to the measurement, as
        // kiv_format_date starts from the epoch as well.
        localtime_r(&epoch, &civil);
        strftime(text, sizeof text, format, &civil);
        benchmark::DoNotOptimize(text);
        offset = (offset + step) % span;
    }
}
BENCHMARK_CAPTURE(date_strftime, sortable, "%Y-%m-%d %H:%M:%S");
BENCHMARK_CAPTURE(date_strftime, mail, "%a, %d %b %Y %H:%M:%S %z");

} // namespace
