// What becomes of the blocks that are left when a request ends.
#pragma once

#include "vorn_alloc.h"

extern "C" {
// Whether the heap's reset takes them all, so that nobody needs to free them one by one.
bool vorn_mm_reset_frees_all();
// Custom handlers keep their blocks at a reset, unless they bring a function that frees them all. It is forgotten when
// other handlers are set.
void vorn_mm_set_custom_reset(vorn_mm_heap* heap, void (*reset_func)());
}
