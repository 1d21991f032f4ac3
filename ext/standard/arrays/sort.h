// Sorting, the comparators that other array functions sort by, and the constants of all array functions.
#pragma once

#include <utility>

#include "Vorn/runtime/vorn_parameters.h"
#include "ext/standard/basic_globals.h"

// A sort type, and the bit that makes the textual ones ignore case. The two orders are for array_multisort.
enum kiv_sort_flag : int64_t {
    SORT_REGULAR = 0,
    SORT_NUMERIC = 1,
    SORT_STRING = 2,
    SORT_DESC = 3,
    SORT_ASC = 4,
    SORT_LOCALE_STRING = 5,
    SORT_NATURAL = 6,
    SORT_FLAG_CASE = 8,
};
enum kiv_extract_type : int64_t {
    EXTR_OVERWRITE,
    EXTR_SKIP,
    EXTR_PREFIX_SAME,
    EXTR_PREFIX_ALL,
    EXTR_PREFIX_INVALID,
    EXTR_PREFIX_IF_EXISTS,
    EXTR_IF_EXISTS,
    EXTR_REFS = 256, // with any of the others
};
enum kiv_key_case : int64_t { CASE_LOWER, CASE_UPPER };
enum kiv_count_mode : int64_t { COUNT_NORMAL, COUNT_RECURSIVE };
enum kiv_filter_mode : int64_t { ARRAY_FILTER_USE_BOTH = 1, ARRAY_FILTER_USE_KEY = 2 };

extern "C" {

// How the elements of a list compare by their values, or by their keys, for these sort flags. A comparator is good for
// one sort: it knows long texts by their addresses, which may be others' by the next. Asking anew makes it forget them.
vorn_bucket_compare_func kiv_sort_value_comparator(int64_t flags, bool descending);
vorn_bucket_compare_func kiv_sort_key_comparator(int64_t flags, bool descending);

// Comparators that ask the script's callback, which kiv_swap_comparator has put in its place. The values or keys are
// held while it runs. A call that fails, or gives nothing, makes the two equal.
int kiv_compare_values_by_callback(const vorn_hash_bucket* a, const vorn_hash_bucket* b);
int kiv_compare_keys_by_callback(const vorn_hash_bucket* a, const vorn_hash_bucket* b);
int kiv_compare_cells_by_callback(vval* a, vval* b);

// The standard module calls this as it starts, to register the constants above.
int kiv_array_module_startup(int type, int module_number);
}

// Puts a callback in its place, and a second time the one that was there before: what sorts inside a callback leaves
// the outer sort its own. The callable is the caller's again then.
inline void kiv_swap_comparator(vorn_callable* callback) {
    std::swap(basic_globals.user_compare_fci, callback->info);
    std::swap(basic_globals.user_compare_fci_cache, callback->cache);
}

// For vorn_sort: exchanges two records.
template <class Record> void kiv_swap_records(void* a, void* b) {
    std::swap(*static_cast<Record*>(a), *static_cast<Record*>(b));
}
