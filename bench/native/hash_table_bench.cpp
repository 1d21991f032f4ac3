// The ordered table against the standard containers. Memory is taken and given back inside the measurement on both
// sides.
#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "Vorn/base/vorn_hash.h"

namespace {

constexpr int million = 1'000'000;

struct record { // as large as a bucket
    int64_t value, more[3];
};

vval number(int64_t n) {
    vval value{};
    value.set_long(n);
    return value;
}

// Made once and kept, so the table and the map benchmarks work with the same keys in the same
// order.
const std::vector<std::string>& keys() {
    static const std::vector<std::string> made = [] {
        std::vector<std::string> list;
        // All keys differ, because 1000003 is prime and larger than any i, but their numbers jump:
        // 0, 7919, 15838, and at i = 127 back to 5710. The ll is needed, as the product reaches
        // about 7.9 billion.
        for (int i = 0; i < million; ++i) list.push_back("key_" + std::to_string(i * 7919ll % 1000003));
        return list;
    }();
    return made;
}

// New strings without a hash, as they come from a script that has just built them.
std::vector<vorn_string*> fresh_keys() {
    std::vector<vorn_string*> list;
    for (const std::string& key : keys()) list.push_back(vorn_string_init(key));
    return list;
}

// Gives back the list's own references; every list from fresh_keys has to end here.
void release(const std::vector<vorn_string*>& list) {
    for (vorn_string* key : list) vorn_string_release(key);
}

void string_insert_table(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // New strings for each round, made with the clock stopped: after an insert the old ones
        // would carry their hash, and the next round would skip computing it.
        auto list = fresh_keys();
        state.ResumeTiming();
        vorn_array* table = vorn_new_array();
        for (int i = 0; i < million; ++i) {
            vval value = number(i);
            vorn_hash_update(table, list[i], &value);
        }
        // Destroying the table is timed, as the map's destructor is in string_insert_map. The
        // strings outlive it through the list's references and are released with the clock
        // stopped.
        vorn_array_destroy(table);
        state.PauseTiming();
        release(list);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * million);
}

void string_insert_map(benchmark::State& state) {
    for (auto _ : state) {
        std::unordered_map<std::string, int64_t> map;
        // The map copies each key into its node, while the table is handed a string that exists
        // already.
        for (int i = 0; i < million; ++i) map[keys()[i]] = i;
        benchmark::DoNotOptimize(map);
    }
    state.SetItemsProcessed(state.iterations() * million);
}

void string_find_table(benchmark::State& state) {
    // Two separate sets of strings with equal contents, so a lookup can't succeed by comparing
    // pointers and has to compare the characters.
    auto list = fresh_keys(), asked = fresh_keys();
    vorn_array* table = vorn_new_array();
    for (int i = 0; i < million; ++i) {
        vval value = number(i);
        vorn_hash_update(table, list[i], &value);
    }
    for (auto _ : state) {
        int64_t sum = 0;
        for (vorn_string* key : asked) {
            // Drops the hash remembered from the round before, so that every lookup computes it,
            // as the map does for its std::string keys.
            key->h = 0;
            // The result is used without a check, because every key asked for was inserted above.
            sum += vorn_hash_find(table, key)->num;
        }
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * million);
    vorn_array_destroy(table);
    release(list);
    release(asked);
}

void string_find_map(benchmark::State& state) {
    std::unordered_map<std::string, int64_t> map;
    for (int i = 0; i < million; ++i) map[keys()[i]] = i;
    // A copy, so that here too the characters asked for lie elsewhere than those of the map's
    // keys.
    auto asked = keys();
    for (auto _ : state) {
        int64_t sum = 0;
        for (const std::string& key : asked) sum += map.find(key)->second;
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * million);
}

// Covers the whole life of a list: growing from empty, one walk and the destruction. The sum keeps
// the walk from being optimised away.
void append_table(benchmark::State& state) {
    for (auto _ : state) {
        vorn_array* table = vorn_new_array();
        for (int i = 0; i < million; ++i) {
            vval value = number(i);
            vorn_hash_next_index_insert(table, &value);
        }
        int64_t sum = 0;
        for (const vorn_hash_bucket& bucket : vorn_each(table)) sum += bucket.val.num;
        benchmark::DoNotOptimize(sum);
        vorn_array_destroy(table);
    }
    state.SetItemsProcessed(state.iterations() * million);
}

void append_vector(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<record> list;
        // Nothing is reserved, so the vector pays for its growth as the table does. A record has
        // 32 bytes, which makes both sides move similar amounts of memory.
        for (int i = 0; i < million; ++i) list.push_back({i, {}});
        int64_t sum = 0;
        for (const record& r : list) sum += r.value;
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * million);
}

void index_find_table(benchmark::State& state) {
    vorn_array* table = vorn_new_array();
    for (int i = 0; i < million; ++i) {
        vval value = number(i);
        vorn_hash_index_update(table, i * 16ll, &value); // too far apart for the packed form
    }
    for (auto _ : state) {
        int64_t sum = 0;
        // Asks in the order of insertion, and every key is present, so only successful lookups are
        // measured.
        for (int i = 0; i < million; ++i) sum += vorn_hash_index_find(table, i * 16ll)->num;
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * million);
    vorn_array_destroy(table);
}

// Tables of everyday size: made, filled, read and destroyed.
void small_table(benchmark::State& state) {
    // The engine's known strings are borrowed: they are neither made nor released here, which
    // leaves the table's own cost.
    vorn_string* names[] = {vorn_known(VORN_STR_NAME), vorn_known(VORN_STR_TYPE), vorn_known(VORN_STR_FILE),
                            vorn_known(VORN_STR_LINE), vorn_known(VORN_STR_CODE)};
    for (auto _ : state) {
        vorn_array* table = vorn_new_array();
        for (vorn_string* name : names) {
            vval value = number(1);
            vorn_hash_update(table, name, &value);
        }
        int64_t sum = 0;
        for (vorn_string* name : names) sum += vorn_hash_find(table, name)->num;
        benchmark::DoNotOptimize(sum);
        vorn_array_destroy(table);
    }
}

void duplicate_table(benchmark::State& state) {
    // Only the first 1,000 keys go into the table, but the list holds a million and is released as
    // a whole at the end.
    vorn_array* table = vorn_new_array();
    auto list = fresh_keys();
    for (int i = 0; i < 1000; ++i) {
        vval value = number(i);
        vorn_hash_update(table, list[i], &value);
    }
    // The copy is destroyed at once, so the time covers both the duplication and the clean-up of a
    // thousand entries.
    for (auto _ : state) vorn_array_destroy(vorn_array_dup(table));
    vorn_array_destroy(table);
    release(list);
}

// The part after the slash names the container, so results with the same beginning belong
// together. The last three have no counterpart among the standard containers.
BENCHMARK(string_insert_table)->Name("a million string keys, inserted/table")->Unit(benchmark::kMillisecond);
BENCHMARK(string_insert_map)->Name("a million string keys, inserted/unordered_map")->Unit(benchmark::kMillisecond);
BENCHMARK(string_find_table)->Name("a million string keys, found/table")->Unit(benchmark::kMillisecond);
BENCHMARK(string_find_map)->Name("a million string keys, found/unordered_map")->Unit(benchmark::kMillisecond);
BENCHMARK(append_table)->Name("a million integers, appended and walked/table")->Unit(benchmark::kMillisecond);
BENCHMARK(append_vector)->Name("a million integers, appended and walked/vector")->Unit(benchmark::kMillisecond);
BENCHMARK(index_find_table)->Name("a million integer keys, found/table")->Unit(benchmark::kMillisecond);
BENCHMARK(small_table)->Name("table of five names");
BENCHMARK(duplicate_table)->Name("table of a thousand names, duplicated");

} // namespace
