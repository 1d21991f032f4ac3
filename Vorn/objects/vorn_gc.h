// The cycle collector. Counts free nearly everything; this finds the cycles they leave.
#pragma once

#include "Vorn/base/vorn_types.h"

struct vorn_gc_status {
    uint32_t runs;
    uint32_t collected;
    uint32_t threshold;
    uint32_t roots;
};

extern "C" {
extern int (*gc_collect_cycles)(); // hook; vorn_gc_collect_cycles

// Frees the cycles that nothing else holds, which runs destructors, and returns the number of records freed. It returns
// 0 while a collection is running.
int vorn_gc_collect_cycles();

// Makes the collector forget a record that is about to be freed.
void gc_remove_from_buffer(vorn_refcounted* record);

// These set and read the collector's state. None of them fails.
bool gc_enable(bool on); // the previous setting
bool gc_enabled();
bool gc_protect(bool on); // no new roots are recorded
bool gc_protected();
void vorn_gc_get_status(vorn_gc_status* status);

// The engine and the host call these as the process and each request start and end.
void gc_globals_init();
void gc_request_reset();
void gc_root_buffer_free();
}

// Before a record that might be buffered is freed.
VORN_INLINE void gc_forget(vorn_refcounted* record) {
    if (VORN_UNLIKELY(record->type_word & GC_INFO_MASK)) gc_remove_from_buffer(record);
}
