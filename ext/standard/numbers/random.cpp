#include "random.h"

#include <cerrno>
#include <ctime>

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// A number from 0 to max, from as many words as it takes: those above the last full run of max + 1 would favour the
// small ones.
template <class Word, class Draw> Word pick_up_to(Word max, Draw draw) {
    Word word = draw(), span = max + 1;
    if ((max & span) == 0) return word & max;
    constexpr Word top = ~Word{0};
    const Word last = top - top % span - 1;
    while (word > last) word = draw();
    return word % span;
}

int64_t add_wrapping(int64_t min, uint64_t offset) { return static_cast<int64_t>(static_cast<uint64_t>(min) + offset); }
uint64_t distance(int64_t min, int64_t max) { return static_cast<uint64_t>(max) - static_cast<uint64_t>(min); }

constexpr int word_count = 624;
constexpr int partner_distance = 397;

void reload() {
    kiv_basic_globals& g = basic_globals;
    uint32_t* s = g.mt_state;
    const bool is_old = g.mt_mode == MT_RAND_KIV;
    auto twist = [is_old](uint32_t u, uint32_t v) {
        uint32_t low_bit = (is_old ? u : v) & 1;
        return ((u & 0x80000000) | (v & 0x7FFFFFFF)) >> 1 ^ (-low_bit & 0x9908B0DF);
    };
    int i = 0;
    for (; i < word_count - partner_distance; i++) s[i] = s[i + partner_distance] ^ twist(s[i], s[i + 1]);
    for (; i < word_count - 1; i++) s[i] = s[i + partner_distance - word_count] ^ twist(s[i], s[i + 1]);
    s[i] = s[i + partner_distance - word_count] ^ twist(s[i], s[0]);
    g.mt_left = word_count;
    g.mt_next = s;
}

uint32_t automatic_seed() {
    return static_cast<uint32_t>(static_cast<uint64_t>(time(nullptr)) * static_cast<uint64_t>(getpid())) ^
           static_cast<uint32_t>(kiv_combined_lcg() * 1000000.0);
}

struct {
    int32_t s1, s2;
    bool is_seeded;
} lcg;

void seed_lcg() {
    timeval now;
    auto scattered = [&now] { return static_cast<int32_t>(static_cast<uint32_t>(now.tv_usec) << 11); };
    lcg.s1 = gettimeofday(&now, nullptr) == 0 ? static_cast<int32_t>(now.tv_sec) ^ scattered() : 1;
    lcg.s2 = getpid();
    if (gettimeofday(&now, nullptr) == 0) lcg.s2 ^= scattered();
    lcg.is_seeded = true;
}

// seed × factor modulo `modulus`, without a product above 31 bits; quotient and rest are those of modulus / factor.
int32_t next_lcg(int32_t seed, int32_t factor, int32_t quotient, int32_t rest, int32_t modulus) {
    seed = factor * (seed % quotient) - rest * (seed / quotient);
    return seed < 0 ? seed + modulus : seed;
}

int random_device = -1;

// Null, or what went wrong.
const char* read_random_device(char* buffer, size_t length) {
    if (random_device < 0) {
        int device = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
        if (device < 0) return "Cannot open source device";
        struct stat status;
        if (fstat(device, &status) != 0 || !S_ISCHR(status.st_mode)) {
            close(device);
            return "Error reading from source device";
        }
        random_device = device;
    }
    for (size_t have = 0; have < length;) {
        ssize_t n = read(random_device, buffer + have, length - have);
        if (n <= 0) return "Could not gather sufficient random data";
        have += static_cast<size_t>(n);
    }
    return nullptr;
}

bool ask_kernel(char* buffer, size_t length) {
    for (size_t have = 0; have < length;) {
        ssize_t n = getrandom(buffer + have, length - have, 0);
        if (n >= 0) have += static_cast<size_t>(n);
        else if (errno != EINTR && errno != EAGAIN) return false;
    }
    return true;
}

void fn_rand(vorn_execute_data* frame, vval* return_value) {
    if (frame->num_args() == 0) return return_value->set_long(kiv_mt_rand() >> 1);
    int64_t min, max;
    if (!read_args(frame, min, max)) return;
    return_value->set_long(min > max ? kiv_mt_rand_common(max, min) : kiv_mt_rand_common(min, max));
}

void fn_mt_rand(vorn_execute_data* frame, vval* return_value) {
    if (frame->num_args() == 0) return return_value->set_long(kiv_mt_rand() >> 1);
    int64_t min, max;
    if (!read_args(frame, min, max)) return;
    if (max >= min) return return_value->set_long(kiv_mt_rand_common(min, max));
    kiv_warn("max(%ld) is smaller than min(%ld)", max, min);
    return_value->set_false();
}

void fn_srand(vorn_execute_data* frame, vval*) {
    int64_t seed, mode = MT_RAND_MT19937;
    if (!read_args(frame, OPTIONAL, seed, mode)) return;
    basic_globals.mt_mode = mode == MT_RAND_KIV ? MT_RAND_KIV : MT_RAND_MT19937;
    kiv_mt_srand(frame->num_args() ? static_cast<uint32_t>(seed) : automatic_seed());
}

void fn_getrandmax(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(KIV_MT_RAND_MAX);
}

void fn_lcg_value(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_double(kiv_combined_lcg());
}

// These two throw in every mode, so that nobody goes on without randomness.
void fn_random_bytes(vorn_execute_data* frame, vval* return_value) {
    int64_t length;
    if (!read_args_or_throw(frame, length)) return;
    if (length < 1) {
        vorn_throw_exception(vorn_ce_error, "Length must be greater than 0", 0);
        return;
    }
    vorn_string* bytes = vorn_string_alloc(static_cast<size_t>(length));
    if (kiv_random_bytes(bytes->bytes, bytes->len, true) != SUCCESS) return vorn_string_release(bytes);
    return_value->set_new_string(bytes);
}

void fn_random_int(vorn_execute_data* frame, vval* return_value) {
    int64_t min, max, result;
    if (!read_args_or_throw(frame, min, max)) return;
    if (min > max)
        vorn_throw_exception(vorn_ce_error, "Minimum value must be less than or equal to the maximum value", 0);
    else if (kiv_random_int(min, max, &result, true) == SUCCESS) return_value->set_long(result);
}

int start(int type, int module_number) {
    kiv_mt_rand_module_startup(type, module_number);
    kiv_lcg_module_startup(type, module_number);
    return kiv_random_module_startup(type, module_number);
}

} // namespace

extern "C" {

void kiv_mt_srand(uint32_t seed) {
    uint32_t* s = basic_globals.mt_state;
    s[0] = seed;
    for (uint32_t i = 1; i < word_count; i++) s[i] = 1812433253 * (s[i - 1] ^ s[i - 1] >> 30) + i;
    reload();
    basic_globals.mt_seeded = true;
}

uint32_t kiv_mt_rand() {
    kiv_basic_globals& g = basic_globals;
    if (VORN_UNLIKELY(!g.mt_seeded)) kiv_mt_srand(automatic_seed());
    if (VORN_UNLIKELY(g.mt_left == 0)) reload();
    --g.mt_left;
    uint32_t y = *g.mt_next++;
    y ^= y >> 11;
    y ^= y << 7 & 0x9D2C5680;
    y ^= y << 15 & 0xEFC60000;
    return y ^ y >> 18;
}

int64_t kiv_mt_rand_range(int64_t min, int64_t max) {
    uint64_t span = distance(min, max);
    if (span <= UINT32_MAX) return add_wrapping(min, pick_up_to(static_cast<uint32_t>(span), kiv_mt_rand));
    return add_wrapping(min, pick_up_to(span, [] {
                            uint64_t high = kiv_mt_rand();
                            return high << 32 | kiv_mt_rand();
                        }));
}

int64_t kiv_mt_rand_common(int64_t min, int64_t max) {
    if (basic_globals.mt_mode == MT_RAND_MT19937) return kiv_mt_rand_range(min, max);
    double span = static_cast<double>(max) - static_cast<double>(min) + 1.0;
    double offset = span * ((kiv_mt_rand() >> 1) * (1.0 / 2147483648.0));
    return add_wrapping(min, static_cast<uint64_t>(vorn_dval_to_lval(offset)));
}

void kiv_srand(uint32_t seed) { kiv_mt_srand(seed); }
uint32_t kiv_rand() { return kiv_mt_rand(); }

double kiv_combined_lcg() {
    if (!lcg.is_seeded) seed_lcg();
    lcg.s1 = next_lcg(lcg.s1, 40014, 53668, 12211, 2147483563);
    lcg.s2 = next_lcg(lcg.s2, 40692, 52774, 3791, 2147483399);
    int32_t z = lcg.s1 - lcg.s2;
    if (z < 1) z += 2147483562;
    return z * 4.656613e-10;
}

int kiv_random_bytes(void* buffer, size_t length, bool throw_exception) {
    auto* bytes = static_cast<char*>(buffer);
    if (ask_kernel(bytes, length)) return SUCCESS;
    const char* failure = read_random_device(bytes, length);
    if (failure && throw_exception) vorn_throw_exception(vorn_ce_exception, failure, 0);
    return failure ? FAILURE : SUCCESS;
}

int kiv_random_int(int64_t min, int64_t max, int64_t* result, bool throw_exception) {
    int outcome = SUCCESS;
    uint64_t offset = min == max ? 0 : pick_up_to(distance(min, max), [&] {
        uint64_t word = 0;
        if (kiv_random_bytes(&word, sizeof word, throw_exception) == SUCCESS) return word;
        outcome = FAILURE;
        return uint64_t{0}; // is taken by every range, so nothing more is drawn
    });
    if (outcome == SUCCESS) *result = add_wrapping(min, offset);
    return outcome;
}

int kiv_mt_rand_module_startup(int, int module_number) {
    static constexpr vorn_constant_entry modes[] = {{"MT_RAND_MT19937", MT_RAND_MT19937}, {"MT_RAND_KIV", MT_RAND_KIV}};
    vorn_register_constants(modes, module_number);
    return SUCCESS;
}

int kiv_lcg_module_startup(int, int) {
    lcg.is_seeded = false;
    return SUCCESS;
}

int kiv_random_module_startup(int, int) {
    random_device = -1;
    return SUCCESS;
}

int kiv_random_module_shutdown(int, int) {
    if (random_device >= 0) close(random_device);
    random_device = -1;
    return SUCCESS;
}
}

extern const vorn_function_entry kiv_functions_random[] = {
    function<"rand($min=, $max=)">(fn_rand),
    function<"srand($seed=, $mode=)">(fn_srand),
    function<"getrandmax()">(fn_getrandmax),
    function<"mt_rand($min=, $max=)">(fn_mt_rand),
    function<"mt_srand($seed=, $mode=)">(fn_srand),
    function<"mt_getrandmax()">(fn_getrandmax),
    function<"random_bytes($length)">(fn_random_bytes),
    function<"random_int($min, $max)">(fn_random_int),
    function<"lcg_value()">(fn_lcg_value),
    function_table_end,
};
extern const kiv_submodule kiv_submodule_random = {"random", start,   kiv_random_module_shutdown,
                                                   nullptr,  nullptr, nullptr};
