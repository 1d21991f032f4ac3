// For extensions written against a thread-safe table: the process has one thread, so these are the plain operations.
//
// Each owns, returns and fails as the function of vorn_hash.h with the same name does.
#pragma once

#include "vorn_hash.h"

// The table is embedded by value and comes first, so the struct and its hash share one address.
// With 8-byte pointers vorn_array takes 56 bytes, which puts reader at offset 56 and makes the
// struct 64 bytes with padding; extensions compiled against this layout depend on it.
struct vorn_ts_hash_table {
    vorn_array hash;
    uint32_t reader;
};

extern "C" {
// C linkage leaves the parameter types out of the symbol name: an extension built against an older
// signature would still link, and then pass the wrong arguments.
void _vorn_ts_hash_init(vorn_ts_hash_table* table, uint32_t size, vorn_dtor_func dtor, bool persistent);
void vorn_ts_hash_destroy(vorn_ts_hash_table* table);
void vorn_ts_hash_clean(vorn_ts_hash_table* table);
void vorn_ts_hash_graceful_destroy(vorn_ts_hash_table* table);

vval* vorn_ts_hash_add(vorn_ts_hash_table* table, vorn_string* key, vval* value);
vval* vorn_ts_hash_update(vorn_ts_hash_table* table, vorn_string* key, vval* value);
vval* vorn_ts_hash_add_empty_element(vorn_ts_hash_table* table, vorn_string* key);
vval* vorn_ts_hash_str_add(vorn_ts_hash_table* table, const char* key, size_t length, vval* value);
vval* vorn_ts_hash_str_update(vorn_ts_hash_table* table, const char* key, size_t length, vval* value);
// Integer keys are unsigned here. A signed -1 converts to 18446744073709551615, and finds the same
// element again when it is converted the same way.
vval* vorn_ts_hash_index_update(vorn_ts_hash_table* table, uint64_t key, vval* value);
vval* vorn_ts_hash_next_index_insert(vorn_ts_hash_table* table, vval* value);

// Use the cell before the table is changed again; to keep the value longer, copy it with
// vval_copy, which raises its count.
vval* vorn_ts_hash_find(vorn_ts_hash_table* table, vorn_string* key);
vval* vorn_ts_hash_str_find(vorn_ts_hash_table* table, const char* key, size_t length);
vval* vorn_ts_hash_index_find(vorn_ts_hash_table* table, uint64_t key);
bool vorn_ts_hash_exists(vorn_ts_hash_table* table, vorn_string* key);
bool vorn_ts_hash_index_exists(vorn_ts_hash_table* table, uint64_t key);
int vorn_ts_hash_del(vorn_ts_hash_table* table, vorn_string* key);
int vorn_ts_hash_index_del(vorn_ts_hash_table* table, uint64_t key);

void vorn_ts_hash_apply(vorn_ts_hash_table* table, vorn_apply_func callback);
void vorn_ts_hash_apply_with_argument(vorn_ts_hash_table* table, vorn_apply_arg_func callback, void* argument);
// count must equal the number of arguments that follow it, as the compiler checks neither their
// number nor their types. A float arrives as a double, and a short as an int.
void vorn_ts_hash_apply_with_arguments(vorn_ts_hash_table* table, vorn_apply_args_func callback, int count, ...);
void vorn_ts_hash_reverse_apply(vorn_ts_hash_table* table, vorn_apply_func callback);

void vorn_ts_hash_copy(vorn_ts_hash_table* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy);
// Use this one when the result is to be handled by the plain vorn_hash functions.
void vorn_ts_hash_copy_to_hash(vorn_array* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy);
void vorn_ts_hash_merge(vorn_ts_hash_table* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy,
                        bool overwrite);
void vorn_ts_hash_merge_ex(vorn_ts_hash_table* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy,
                           vorn_merge_checker_func checker, void* argument);
int vorn_ts_hash_sort(vorn_ts_hash_table* table, vorn_sort_func sort, vorn_bucket_compare_func compare, bool renumber);
int vorn_ts_hash_compare(vorn_ts_hash_table* a, vorn_ts_hash_table* b, vorn_value_compare_func compare, bool ordered);
vval* vorn_ts_hash_minmax(vorn_ts_hash_table* table, vorn_bucket_compare_func compare, bool maximum);
int vorn_ts_hash_num_elements(vorn_ts_hash_table* table);
int vorn_ts_hash_rehash(vorn_ts_hash_table* table);
}
