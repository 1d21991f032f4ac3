/*
 * Reads arbitrary bytes as a DNS message: once the questions are skipped, it collects the records
 * of the answer, authority and additional sections in both forms, then the exchanges, all in one
 * list.
 */
#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/system/dns_message.h"
#include "tests/native/engine_start.cpp"

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_start();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    kiv_dns_message start({data, size});
    if (!start.skip_questions()) return 0;
    vval list;
    array_init(&list);
    for (bool raw : {false, true}) {
        // A copy, so that the raw pass begins behind the questions again.
        kiv_dns_message message = start;
        for (ns_sect section : {ns_s_an, ns_s_ns, ns_s_ar}) message.read_records(section, ns_t_any, raw, &list);
    }
    start.read_exchanges(&list, &list);
    vval_release(&list);
    return 0;
}
