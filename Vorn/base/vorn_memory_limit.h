// For work that must not be broken off half done, and needs little memory beyond what the request has already.
#pragma once

#include <cstdint>

#include "vorn_alloc.h"

// Returns the limit of the current heap in bytes, or SIZE_MAX when there is none.
extern "C" size_t vorn_memory_limit();

// The body runs no script code. If a fatal error leaves it all the same, the host sets the limit anew.
template <class Body> inline void vorn_without_memory_limit(Body body) {
    const size_t limit = vorn_memory_limit();
    vorn_set_memory_limit(SIZE_MAX);
    body();
    vorn_set_memory_limit(limit);
}
