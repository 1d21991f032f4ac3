/*
 * Compares the request heap with malloc under a steady exchange of small blocks. The slots and
 * sizes are drawn before the loop from a fixed seed, so both allocators get the same sequence and
 * the generator isn't timed.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "Vorn/base/vorn_alloc.h"

namespace {

// 4,096 blocks of mixed sizes are alive; each step replaces one.
template <void* (*Allocate)(size_t), void (*Free)(void*)> void small_blocks(benchmark::State& state) {
    constexpr size_t alive = 4096, steps = 1 << 16;
    std::mt19937 random(1);
    std::vector<void*> blocks(alive);
    std::vector<std::pair<uint16_t, uint16_t>> plan(steps); // which block, its new size
    // Sizes run from 8 to 512 bytes, as the remainder is at most 504.
    for (auto& [slot, size] : plan) slot = random() % alive, size = 8 + random() % 505;
    for (void*& block : blocks) block = Allocate(8 + random() % 505);
    size_t step = 0;
    for (auto _ : state) {
        // The plan starts over after 65,536 steps.
        auto [slot, size] = plan[step++ % steps];
        Free(blocks[slot]);
        blocks[slot] = Allocate(size);
        benchmark::DoNotOptimize(blocks[slot]);
    }
    for (void* block : blocks) Free(block);
}
BENCHMARK(small_blocks<_emalloc, _efree>)->Name("small blocks/request heap");
BENCHMARK(small_blocks<std::malloc, std::free>)->Name("small blocks/malloc");

} // namespace
