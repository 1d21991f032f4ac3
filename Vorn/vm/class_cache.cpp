#include "class_cache.h"

namespace {

struct finding {
    void** cache; // the words it came from
    void* ce;
    void* found;
};
finding findings[256];
bool is_empty = true;

finding& place_of(void** cache, const void* ce) {
    uintptr_t both = reinterpret_cast<uintptr_t>(cache) + reinterpret_cast<uintptr_t>(ce);
    return findings[both / 16 % std::size(findings)];
}

} // namespace

VORN_HOT VORN_NOINLINE bool vm_recall_class(void** cache, vorn_class_entry* ce) {
    if (!cache[0]) return false;
    place_of(cache, cache[0]) = {cache, cache[0], cache[1]};
    is_empty = false;
    const finding& kept = place_of(cache, ce);
    if (kept.cache != cache || kept.ce != ce) return false;
    cache[0] = kept.ce;
    cache[1] = kept.found;
    return true;
}

extern "C" void vorn_forget_findings() {
    if (is_empty) return;
    std::memset(findings, 0, sizeof findings);
    is_empty = true;
}

extern "C" void vorn_free_run_time_cache(void** cache) {
    vorn_forget_findings(); // other code may get this memory
    _efree(cache);
}
