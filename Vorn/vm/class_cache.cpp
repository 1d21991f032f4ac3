#include "class_cache.h"

vm_findings_table vm_findings;

extern "C" void vorn_forget_findings() {
    if (vm_findings.is_used) vm_findings = {};
}

extern "C" void vorn_free_run_time_cache(void** cache) {
    vorn_forget_findings(); // other code may get this memory
    _efree(cache);
}
