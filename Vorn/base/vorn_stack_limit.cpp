#include <pthread.h>

#include <algorithm>

#include "vorn_platform.h"

// Where the reserve begins that error handling and the callbacks above it may still use.
static uintptr_t find_limit() {
    pthread_attr_t attributes;
    void* lowest = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<uintptr_t>(lowest) + std::min(size / 4, size_t{512 * 1024});
}

bool vorn_stack_is_short() {
    static const uintptr_t limit = find_limit();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < limit;
}
