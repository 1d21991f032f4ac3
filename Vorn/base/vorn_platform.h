// Processor features, floating-point mode and small helpers for C strings and arrays.
#pragma once

#include <sys/types.h>

#include <cerrno>
#include <cstddef>
#include <cstdint>

extern "C" {
// During a request the x87 unit computes in double precision, so long double has a double's 53 bits.
void vorn_init_fpu();     // request start
void vorn_shutdown_fpu(); // request end: as it was
void vorn_ensure_fpu_mode();

// A feature is the bit of a register of CPUID: leaf 1 ECX, or with a mark leaf 7 EBX or leaf 1 EDX.
inline constexpr uint32_t VORN_CPU_LEAF7_EBX = 1u << 30, VORN_CPU_LEAF1_EDX = 1u << 31;
void vorn_cpu_startup();

// Returns a number other than 0 if the processor has the feature. vorn_cpu_startup must have run.
int vorn_cpu_supports(uint32_t feature);

// Addresses on the machine's stack, which grows down.
struct vorn_stack_marks {
    uintptr_t half;
    uintptr_t reserve; // what lies below is for native functions and the reporting of errors
    uintptr_t last;    // half of that is left
};
extern const vorn_stack_marks vorn_machine_stack;

// Returns how far the machine's stack has grown, to be compared with the marks above.
inline uintptr_t vorn_stack_pointer() {
    uintptr_t here;
    asm volatile("mov %%rsp, %0" : "=r"(here));
    return here;
}
// The stack is nearly used up: whoever recurses along data asks this and stops with an error.
inline bool vorn_stack_is_short() { return vorn_stack_pointer() < vorn_machine_stack.reserve; }

// These copy or append as much as fits into `size` bytes with a NUL. They return the length that the whole text has, so
// a result of `size` or more means that it was cut.
size_t kiv_strlcpy(char* to, const char* from, size_t size);
size_t kiv_strlcat(char* to, const char* from, size_t size);

// Works like the C library's strtok_r: the token lies in the text, and null means that none is left.
char* vare_strtok_r(char* text, const char* delimiters, char** position);

// Sorts in place and keeps equal elements in their order. It returns 0, or -1 when the elements have fewer than 4 bytes
// or the C library has no memory.
int kiv_mergesort(void* base, size_t count, size_t size, int (*compare)(const void* a, const void* b));
}

// Repeats a system call for as long as signals interrupt it.
template <class Call> ssize_t vorn_uninterrupted(Call call) {
    ssize_t result;
    do result = call();
    while (result < 0 && errno == EINTR);
    return result;
}
