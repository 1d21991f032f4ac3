/*
 * Forwards each operation on a vorn_ts_hash_table to the plain hash function, passing the address
 * of the vorn_array embedded in it. No lock is taken, so a callback that calls back into the same
 * table does not wait for itself. Keys, values and callbacks go through untouched and results come
 * back unchanged, so ownership and failure are settled by the function called. A table has to be
 * initialized before the other calls and destroyed after them. Two functions do more than forward:
 * cleaning also resets reader, and the variadic apply packs its arguments into a va_list.
 */
#include "vorn_ts_hash.h"

// Nothing is allocated for the outer struct: the caller provides it, and only the table inside is
// set up.
void _vorn_ts_hash_init(vorn_ts_hash_table* table, uint32_t size, vorn_dtor_func dtor, bool persistent) {
    _vorn_hash_init(&table->hash, size, dtor, persistent);
}
void vorn_ts_hash_destroy(vorn_ts_hash_table* table) { vorn_hash_destroy(&table->hash); }
// reader is zeroed before the elements go, so code that runs while they are removed already finds
// 0 there.
void vorn_ts_hash_clean(vorn_ts_hash_table* table) {
    table->reader = 0;
    vorn_hash_clean(&table->hash);
}
void vorn_ts_hash_graceful_destroy(vorn_ts_hash_table* table) { vorn_hash_graceful_destroy(&table->hash); }

// No reference count is raised or lowered on the way, so the caller keeps the same account of key
// and value as for a direct vorn_hash_add.
vval* vorn_ts_hash_add(vorn_ts_hash_table* table, vorn_string* key, vval* value) {
    return vorn_hash_add(&table->hash, key, value);
}
vval* vorn_ts_hash_update(vorn_ts_hash_table* table, vorn_string* key, vval* value) {
    return vorn_hash_update(&table->hash, key, value);
}
vval* vorn_ts_hash_add_empty_element(vorn_ts_hash_table* table, vorn_string* key) {
    return vorn_hash_add_empty_element(&table->hash, key);
}
vval* vorn_ts_hash_str_add(vorn_ts_hash_table* table, const char* key, size_t length, vval* value) {
    return vorn_hash_str_add(&table->hash, key, length, value);
}
vval* vorn_ts_hash_str_update(vorn_ts_hash_table* table, const char* key, size_t length, vval* value) {
    return vorn_hash_str_update(&table->hash, key, length, value);
}
vval* vorn_ts_hash_index_update(vorn_ts_hash_table* table, uint64_t key, vval* value) {
    return vorn_hash_index_update(&table->hash, key, value);
}
vval* vorn_ts_hash_next_index_insert(vorn_ts_hash_table* table, vval* value) {
    return vorn_hash_next_index_insert(&table->hash, value);
}

// The pointer is handed on as it comes, null included, and no count is raised for the caller.
vval* vorn_ts_hash_find(vorn_ts_hash_table* table, vorn_string* key) { return vorn_hash_find(&table->hash, key); }
vval* vorn_ts_hash_str_find(vorn_ts_hash_table* table, const char* key, size_t length) {
    return vorn_hash_str_find(&table->hash, key, length);
}
vval* vorn_ts_hash_index_find(vorn_ts_hash_table* table, uint64_t key) {
    return vorn_hash_index_find(&table->hash, key);
}
bool vorn_ts_hash_exists(vorn_ts_hash_table* table, vorn_string* key) { return vorn_hash_exists(&table->hash, key); }
bool vorn_ts_hash_index_exists(vorn_ts_hash_table* table, uint64_t key) {
    return vorn_hash_index_exists(&table->hash, key);
}
int vorn_ts_hash_del(vorn_ts_hash_table* table, vorn_string* key) { return vorn_hash_del(&table->hash, key); }
int vorn_ts_hash_index_del(vorn_ts_hash_table* table, uint64_t key) { return vorn_hash_index_del(&table->hash, key); }

void vorn_ts_hash_apply(vorn_ts_hash_table* table, vorn_apply_func callback) {
    vorn_hash_apply(&table->hash, callback);
}
void vorn_ts_hash_apply_with_argument(vorn_ts_hash_table* table, vorn_apply_arg_func callback, void* argument) {
    vorn_hash_apply_with_argument(&table->hash, callback, argument);
}
// The arguments behind count cannot be forwarded as they stand, so they travel as a va_list to the
// variant that accepts one. Once that call has read from the list, its state is indeterminate:
// only va_end may follow, and it must be in this same function.
void vorn_ts_hash_apply_with_arguments(vorn_ts_hash_table* table, vorn_apply_args_func callback, int count, ...) {
    va_list arguments;
    va_start(arguments, count);
    vorn_hash_vapply_with_arguments(&table->hash, callback, count, arguments);
    va_end(arguments);
}
void vorn_ts_hash_reverse_apply(vorn_ts_hash_table* table, vorn_apply_func callback) {
    vorn_hash_reverse_apply(&table->hash, callback);
}

void vorn_ts_hash_copy(vorn_ts_hash_table* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy) {
    vorn_hash_copy(&target->hash, &source->hash, copy);
}
// The target is a bare vorn_array, so only the source is unwrapped.
void vorn_ts_hash_copy_to_hash(vorn_array* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy) {
    vorn_hash_copy(target, &source->hash, copy);
}
void vorn_ts_hash_merge(vorn_ts_hash_table* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy,
                        bool overwrite) {
    vorn_hash_merge(&target->hash, &source->hash, copy, overwrite);
}
void vorn_ts_hash_merge_ex(vorn_ts_hash_table* target, vorn_ts_hash_table* source, vorn_copy_ctor_func copy,
                           vorn_merge_checker_func checker, void* argument) {
    vorn_hash_merge_ex(&target->hash, &source->hash, copy, checker, argument);
}
// This goes to vorn_hash_sort_ex, since the caller chooses the sorting routine as well as the
// comparison.
int vorn_ts_hash_sort(vorn_ts_hash_table* table, vorn_sort_func sort, vorn_bucket_compare_func compare, bool renumber) {
    return vorn_hash_sort_ex(&table->hash, sort, compare, renumber);
}
int vorn_ts_hash_compare(vorn_ts_hash_table* a, vorn_ts_hash_table* b, vorn_value_compare_func compare, bool ordered) {
    return vorn_hash_compare(&a->hash, &b->hash, compare, ordered);
}
vval* vorn_ts_hash_minmax(vorn_ts_hash_table* table, vorn_bucket_compare_func compare, bool maximum) {
    return vorn_hash_minmax(&table->hash, compare, maximum);
}
int vorn_ts_hash_num_elements(vorn_ts_hash_table* table) { return vorn_hash_num_elements(&table->hash); }
int vorn_ts_hash_rehash(vorn_ts_hash_table* table) { return vorn_hash_rehash(&table->hash); }
