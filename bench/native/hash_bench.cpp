// The hash algorithms over 100 MB; those that a library has too take turns with it in one process.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <openssl/evp.h>
#include <vector>
#include <zlib.h>

#include "ext/hash/kiv_hash.h"

namespace {

using Bytes = std::vector<unsigned char>;

// Built on the first call and shared by all algorithms, so each hashes the same bytes. hash
// fetches it before its loop, which keeps the making out of the times.
const Bytes& input() {
    static const Bytes bytes = [] {
        Bytes made(100'000'000);
        uint32_t x = 1;
        // The product wraps at 32 bits by design. The top byte is taken because the low bits of
        // such a generator repeat after short periods; the first x is 1015568748, which gives byte
        // 60.
        for (unsigned char& byte : made) byte = static_cast<unsigned char>((x = x * 1664525 + 1013904223) >> 24);
        return made;
    }();
    return bytes;
}

template <class Run> double seconds(Run run) {
    auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Each iteration runs our code and then, if there is one, the library's, so a change in the
// machine's load tends to hit both.
void hash(benchmark::State& state, const kiv_hash_ops* ops, void (*library)(const Bytes&)) {
    const Bytes& bytes = input();
    // Words of 8 bytes give the context its alignment, and the extra one covers the rounding: 100
    // bytes need 13 words, while 100 / 8 is 12.
    std::vector<uint64_t> context(ops->context_size / 8 + 1);
    unsigned char digest[64];
    double ours = 1e9, theirs = 1e9; // the best of all turns: others may be at work on this machine
    for (auto _ : state) {
        double time = seconds([&] {
            ops->init(context.data());
            kiv_hash_feed(ops, context.data(), bytes.data(), bytes.size());
            ops->final(digest, context.data());
            benchmark::DoNotOptimize(digest);
        });
        // Only our run is reported as the iteration's time; the library's run after it shows up in
        // the counter alone.
        state.SetIterationTime(time);
        ours = std::min(ours, time);
        if (library) theirs = std::min(theirs, seconds([&] { library(bytes); }));
    }
    state.counters["MB/s"] = bytes.size() / 1e6 / ours;
    // With 0.2 seconds for ours and 0.1 for the library this is 50; above 100 ours is faster.
    if (library) state.counters["% of library"] = 100 * theirs / ours;
}

// The algorithm is a template argument, so every instance is a plain function that fits the table
// below.
template <const EVP_MD* (*Algorithm)()> void libcrypto(const Bytes& bytes) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, Algorithm(), nullptr);
    benchmark::DoNotOptimize(digest);
}

void zlib_crc32(const Bytes& bytes) { benchmark::DoNotOptimize(crc32_z(0, bytes.data(), bytes.size())); }

// The names are matched by content with those in kiv_hash_algorithms; an algorithm without an
// entry is measured alone.
const struct {
    std::string_view name;
    void (*run)(const Bytes&);
} libraries[] = {
    {"md5", libcrypto<EVP_md5>},       {"sha1", libcrypto<EVP_sha1>},         {"sha256", libcrypto<EVP_sha256>},
    {"sha512", libcrypto<EVP_sha512>}, {"sha3-256", libcrypto<EVP_sha3_256>}, {"crc32b", zlib_crc32},
};

// Registers one benchmark per algorithm during static initialisation, since their number is known
// only from the table.
const bool registered = [] {
    for (size_t i = 0; i < kiv_hash_algorithm_count; i++) {
        const char* name = kiv_hash_algorithms[i].name;
        auto library =
            std::find_if(std::begin(libraries), std::end(libraries), [&](auto& l) { return l.name == name; });
        // UseManualTime below is needed for the time that hash sets itself.
        benchmark::RegisterBenchmark((std::string("hash/") + name).c_str(), hash, kiv_hash_algorithms[i].ops,
                                     library == std::end(libraries) ? nullptr : library->run)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

} // namespace
