#include "vorn_platform.h"

#include <cpuid.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "Vorn/vm/vorn_globals.h" // its record keeps the control word

static void set_double_precision(uint16_t control) {
    control = static_cast<uint16_t>((control & ~0x300) | 0x200);
    asm volatile("fldcw %0" : : "m"(control));
}

static uint16_t fpu_control() {
    uint16_t control;
    asm volatile("fnstcw %0" : "=m"(control));
    return control;
}

void vorn_init_fpu() {
    uint16_t*& saved = executor_globals.saved_fpu_control_pointer;
    if (!saved) saved = &executor_globals.saved_fpu_control;
    *saved = fpu_control();
    set_double_precision(*saved);
}

void vorn_shutdown_fpu() {
    uint16_t*& saved = executor_globals.saved_fpu_control_pointer;
    if (saved) asm volatile("fldcw %0" : : "m"(*saved));
    saved = nullptr;
}

void vorn_ensure_fpu_mode() { set_double_precision(fpu_control()); }

static struct {
    uint32_t leaf7_ebx, leaf1_ecx, leaf1_edx;
    bool known;
} features;

void vorn_cpu_startup() {
    if (features.known) return;
    features.known = true;
    uint32_t eax, ebx, ecx, edx;
    if (__get_cpuid(1, &eax, &ebx, &ecx, &edx)) features.leaf1_ecx = ecx, features.leaf1_edx = edx;
    if (__get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx)) features.leaf7_ebx = ebx;
}

int vorn_cpu_supports(uint32_t feature) {
    if (feature & VORN_CPU_LEAF1_EDX) return static_cast<int>(features.leaf1_edx & feature & ~VORN_CPU_LEAF1_EDX);
    if (feature & VORN_CPU_LEAF7_EBX) return static_cast<int>(features.leaf7_ebx & feature & ~VORN_CPU_LEAF7_EBX);
    return static_cast<int>(features.leaf1_ecx & feature);
}

size_t kiv_strlcpy(char* to, const char* from, size_t size) {
    size_t length = std::strlen(from);
    if (size) {
        size_t copied = std::min(length, size - 1);
        std::memcpy(to, from, copied);
        to[copied] = 0;
    }
    return length;
}

size_t kiv_strlcat(char* to, const char* from, size_t size) {
    size_t length = strnlen(to, size); // the whole buffer when there is no NUL: then nothing is written
    return length + kiv_strlcpy(to + length, from, size - length);
}

char* vare_strtok_r(char* text, const char* delimiters, char** position) {
    if (!text) text = *position;
    text += std::strspn(text, delimiters);
    if (!*text) return nullptr;
    char* end = text + std::strcspn(text, delimiters);
    *position = end;
    if (*end) {
        *end = 0;
        ++*position;
    }
    return text;
}

using compare_func = int (*)(const void* a, const void* b);

static void kiv_mergesort_insertion(char* base, size_t count, size_t size, compare_func compare) {
    for (char* next = base + size; next < base + count * size; next += size)
        for (char* p = next; p > base && compare(p - size, p) > 0; p -= size) std::swap_ranges(p - size, p, p);
}

// Merges the sorted runs first … middle and middle … last; of equal elements the first run's come first.
static void merge(const char* first, const char* middle, const char* last, char* to, size_t size,
                  compare_func compare) {
    const char *a = first, *b = middle;
    if (middle < last && compare(middle - size, middle) > 0) {
        while (a < middle && b < last) {
            const char*& next = compare(a, b) > 0 ? b : a;
            std::memcpy(to, next, size);
            next += size;
            to += size;
        }
    }
    to = std::copy(a, middle, to);
    std::copy(b, last, to);
}

int kiv_mergesort(void* base, size_t count, size_t size, compare_func compare) {
    constexpr size_t shortest_run = 5;
    if (size < 4) {
        errno = EINVAL;
        return -1;
    }
    char *from = static_cast<char*>(base), *last = from + count * size;
    for (char* run = from; run < last; run += shortest_run * size)
        kiv_mergesort_insertion(run, std::min<size_t>(shortest_run, (last - run) / size), size, compare);
    if (count <= shortest_run) return 0;

    auto* scratch = static_cast<char*>(std::malloc(count * size));
    if (!scratch) return -1;
    char* to = scratch;
    for (size_t length = shortest_run; length < count; length *= 2) {
        for (size_t start = 0; start < count; start += 2 * length) {
            size_t middle = std::min(start + length, count), end = std::min(middle + length, count);
            merge(from + start * size, from + middle * size, from + end * size, to + start * size, size, compare);
        }
        std::swap(from, to);
    }
    if (from == scratch) std::memcpy(base, scratch, count * size);
    std::free(scratch);
    return 0;
}
