// The engine's sort. Not stable: the order that equal elements end in is visible to scripts and never changes.
#pragma once

#include "vorn_hash.h" // callback types

extern "C" {
// These sort the caller's elements in place, through the two callbacks. They cannot fail.
void vorn_sort(void* base, size_t count, size_t size, vorn_sort_compare_func compare, vorn_sort_swap_func swap);
void vorn_insert_sort(void* base, size_t count, size_t size, vorn_sort_compare_func compare, vorn_sort_swap_func swap);
void vorn_qsort(void* base, size_t count, size_t size, vorn_sort_compare_func compare, vorn_sort_swap_func swap);
}

// vorn_sort where it may look ahead at the values.
void vorn_sort_buckets(vorn_hash_bucket* base, size_t count, vorn_sort_compare_func compare, vorn_sort_swap_func swap);
