// Random numbers: a Mersenne Twister that scripts can seed, a combined generator for seeds and names, and the kernel's
// secure bytes.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int64_t KIV_MT_RAND_MAX = 0x7FFFFFFF; // of rand() and mt_rand() without bounds

enum kiv_mt_mode : int64_t {
    MT_RAND_MT19937 = 0,
    MT_RAND_KIV = 1, // an old fault in reload and scaling, for scripts that rely on its sequences
};

extern "C" {

// The twister. One seed and one mode give one sequence, on every machine and in every version. It seeds itself when
// nobody did in this request.
void kiv_mt_srand(uint32_t seed);
uint32_t kiv_mt_rand();
int64_t kiv_mt_rand_range(int64_t min, int64_t max);  // both included, all equally likely
int64_t kiv_mt_rand_common(int64_t min, int64_t max); // the same, in the old mode as that scaled
void kiv_srand(uint32_t seed);
uint32_t kiv_rand();

// Returns a number between 0 and 1 from a generator that seeds itself. It is not fit for secrets.
double kiv_combined_lcg();

// For keys, salts and tokens. 0, or -1 when there was no random source: then an exception is pending if asked for.
int kiv_random_bytes(void* buffer, size_t length, bool throw_exception);
int kiv_random_int(int64_t min, int64_t max, int64_t* result, bool throw_exception);

// The standard module calls these as the process starts and ends.
int kiv_mt_rand_module_startup(int type, int module_number);
int kiv_lcg_module_startup(int type, int module_number);
int kiv_random_module_startup(int type, int module_number);
int kiv_random_module_shutdown(int type, int module_number);
}
