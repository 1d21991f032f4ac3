// What an instruction found out about a class stands in its two words of the run-time cache: the class and the finding.
// Where objects of several classes take turns, the findings about the others are kept here.
#pragma once

#include "dispatch.h"

struct vm_finding {
    void** cache; // the words it came from
    const void* ce;
    void* found;
};
struct vm_findings_table {
    vm_finding findings[256];
    bool is_used;

    VORN_INLINE vm_finding& place_of(void** cache, const void* ce) {
        auto both = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(cache) + reinterpret_cast<uintptr_t>(ce));
        return findings[both * 0x9E3779B1 >> 24];
    }
};
extern vm_findings_table vm_findings;

// The finding about this class; null when there is none. A slow part is going to write over the words then, so what
// they say is kept.
VORN_INLINE void* vm_finding_about(const vorn_class_entry* ce, void** cache) {
    if (VORN_LIKELY(cache[0] == ce)) return cache[1];
    const vm_finding& kept = vm_findings.place_of(cache, ce);
    if (VORN_LIKELY(kept.cache == cache && kept.ce == ce)) return kept.found;
    if (cache[0]) {
        vm_findings.place_of(cache, cache[0]) = {cache, cache[0], cache[1]};
        vm_findings.is_used = true;
    }
    return nullptr;
}
