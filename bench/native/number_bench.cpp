// Text from doubles and back, beside the C++ library's own.
#include <benchmark/benchmark.h>

#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <random>

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_strtod.h"

namespace {

constexpr size_t count = 4096;

// Prices and measurements, or any 17 digits.
struct samples {
    // Both arrays share their index: texts[i] is the shortest text that reads back as numbers[i].
    std::array<double, count> numbers;
    // Zeroed on purpose: to_chars writes no terminator, and the limit of 31 below leaves at least
    // one zero at the end, so each text is a C string.
    std::array<char[32], count> texts{};

    explicit samples(bool full_precision) {
        // The fixed seed gives every benchmark the same samples.
        std::mt19937_64 random(1);
        for (size_t i = 0; i < count; ++i) {
            uint64_t bits = random();
            // The full form scales 64 random bits by a power of two from -200 to 99, which gives
            // very small and very large numbers. The short form has at most two decimals, from 0
            // to 99999.99: a remainder of 1234567 becomes 12345.67.
            numbers[i] = full_precision ? std::ldexp(static_cast<double>(bits), static_cast<int>(bits % 300) - 200)
                                        : static_cast<double>(bits % 10'000'000) / 100;
            std::to_chars(texts[i], texts[i] + 31, numbers[i]);
        }
    }
};

// Calls the function for each sample, so one iteration is 4,096 conversions and the rate counts
// single ones. The benchmark's argument picks the set, 0 for short numbers and 1 for full
// precision.
template <class Function> void over_samples(benchmark::State& state, Function function) {
    // Every function type gets its own instance and so its own samples, equal because of the seed
    // and built before the loop starts.
    static const samples all[] = {samples(false), samples(true)};
    const samples& these = all[state.range(0)];
    for (auto _ : state)
        for (size_t i = 0; i < count; ++i) function(these.numbers[i], these.texts[i]);
    state.SetItemsProcessed(state.iterations() * count);
}

void parse_library(benchmark::State& state) {
    over_samples(state, [](double, const char* text) {
        double value = 0;
        // from_chars wants the end of the text, so the strlen is part of its cost; vorn_strtod
        // gets only the start.
        std::from_chars(text, text + std::strlen(text), value);
        benchmark::DoNotOptimize(value);
    });
}

void parse_kiv(benchmark::State& state) {
    over_samples(state, [](double, const char* text) { benchmark::DoNotOptimize(vorn_strtod(text, nullptr)); });
}

void print_shortest_library(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        char text[64];
        // to_chars returns the end of what it wrote. The buffer is passed on as well, so the
        // compiler can't drop the writing of the digits.
        benchmark::DoNotOptimize(std::to_chars(text, std::end(text), number).ptr);
        benchmark::DoNotOptimize(text);
    });
}

void print_shortest_kiv(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        char text[64];
        // The precision of -1 stands where the 14-digit benchmark passes 14; the to_chars call it
        // is compared with has no precision at all.
        benchmark::DoNotOptimize(kiv_gcvt(number, -1, '.', 'E', text));
        benchmark::DoNotOptimize(text);
    });
}

void print_14_digits_library(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        char text[64];
        // The general form with 14 digits chooses between plain and exponent notation as %.14g
        // does.
        benchmark::DoNotOptimize(std::to_chars(text, std::end(text), number, std::chars_format::general, 14).ptr);
        benchmark::DoNotOptimize(text);
    });
}

void print_14_digits_kiv(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        char text[64];
        benchmark::DoNotOptimize(kiv_gcvt(number, 14, '.', 'E', text));
        benchmark::DoNotOptimize(text);
    });
}

void print_2_places_library(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        // The fixed form writes out all digits before the point, up to 309 for the largest double,
        // so 64 characters would not do for every number.
        char text[400];
        benchmark::DoNotOptimize(std::to_chars(text, std::end(text), number, std::chars_format::fixed, 2).ptr);
        benchmark::DoNotOptimize(text);
    });
}

void print_2_places_kiv(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        char text[400];
        bool is_negative;
        size_t length;
        // Sign and length come back through the pointers, next to the text.
        benchmark::DoNotOptimize(kiv_conv_fp('F', number, &is_negative, 2, '.', false, &length, text));
        benchmark::DoNotOptimize(text);
    });
}

// The function is a template argument, so both printers run through the same body with the same
// format of a string, an integer and a double.
template <int (*Print)(char*, size_t, const char*, ...)> void format(benchmark::State& state) {
    over_samples(state, [](double number, const char*) {
        char text[400];
        benchmark::DoNotOptimize(Print(text, sizeof text, "%s: %d, %.14G", "value", 17, number));
        benchmark::DoNotOptimize(text);
    });
}

// /0: short numbers, /1: 17 digits.
BENCHMARK(parse_library)->Name("number text/parse: from_chars")->DenseRange(0, 1);
BENCHMARK(parse_kiv)->Name("number text/parse: kiv")->DenseRange(0, 1);
BENCHMARK(print_shortest_library)->Name("number text/shortest: to_chars")->DenseRange(0, 1);
BENCHMARK(print_shortest_kiv)->Name("number text/shortest: kiv")->DenseRange(0, 1);
BENCHMARK(print_14_digits_library)->Name("number text/14 digits: to_chars")->DenseRange(0, 1);
BENCHMARK(print_14_digits_kiv)->Name("number text/14 digits: kiv")->DenseRange(0, 1);
BENCHMARK(print_2_places_library)->Name("number text/2 places: to_chars")->DenseRange(0, 1);
BENCHMARK(print_2_places_kiv)->Name("number text/2 places: kiv")->DenseRange(0, 1);
BENCHMARK(format<std::snprintf>)->Name("number text/format: snprintf")->DenseRange(0, 1);
BENCHMARK(format<qz_kiv_snprintf>)->Name("number text/format: kiv")->DenseRange(0, 1);

} // namespace
