#include "ext/date/lib/zone_file.h"

#include <cstdlib>
#include <cstring>
#include <initializer_list>

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    start_memory_manager();
    return 0;
}

// Whatever a zone file holds, it is refused or gives rules that can be asked about any instant.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    // The two headers are the same in every file: leave the counts and what they count to the fuzzer.
    unsigned char file[4096] = "TZif2";
    constexpr size_t second_header = 44, counts = second_header + 20;
    if (size > sizeof file - counts) return 0;
    memcpy(file + second_header, "TZif2", 5);
    memcpy(file + counts, data, size);

    int error;
    for (bool whole : {false, true}) {
        datelib_timezone_info* info = whole ? datelib_zone_parse("Fuzz", data, size, &error)
                                            : datelib_zone_parse("Fuzz", file, counts + size, &error);
        if (!info) continue;
        datelib_timezone_info* copy = datelib_timezone_info_copy(info);
        const auto& listed = info->counts64;
        int64_t last = listed.transition_count ? info->transition_times[listed.transition_count - 1] : 0;
        for (int64_t epoch : {INT64_MIN, int64_t{-1}, last, int64_t{5'000'000'000}, INT64_MAX}) {
            datelib_zone_offset* offset = datelib_zone_offset_at(epoch, copy);
            if (datelib_is_dst_at(epoch, info) >= 0 && offset->transition_start > epoch) abort();
            datelib_zone_offset_free(offset);

            datelib_time time = {};
            time.epoch = epoch;
            datelib_set_rules_zone(&time, info);
            datelib_update_civil(&time);
            datelib_update_epoch(&time, nullptr);
            _efree(time.tz_abbr);
        }
        datelib_timezone_info_free(copy);
        datelib_timezone_info_free(info);
    }
    return 0;
}
