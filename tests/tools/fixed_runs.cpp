// Linked into each fuzzer, which makes its inputs of the numbers that the code compares. So a fixed run tries the same
// inputs each time only if these numbers don't come from chance, from a clock or from whoever starts it.
#include <sys/auxv.h>
#include <unistd.h>

#include <chrono>
#include <cstring>

// Runs before the engine reads these bytes, by which it scatters the keys of its tables.
[[gnu::constructor(101)]] static void start_alike() {
    std::memset(reinterpret_cast<void*>(getauxval(AT_RANDOM)), 0, 16);
    close_range(3, ~0u, 0); // inherited descriptors, which would shift the numbers of later ones
}

// The FastCGI server's clock stands still. The fuzzer itself has another.
std::chrono::steady_clock::time_point std::chrono::steady_clock::now() noexcept { return {}; }
