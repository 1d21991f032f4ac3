// Order of the ordered table: sorting, comparing, extremes; and which string keys are integers.
#include <utility>

#include "vorn_errors.h"
#include "vorn_hash.h"
#include "vorn_marks.h"
#include "vorn_operators.h"
#include "vorn_platform.h"
#include "vorn_sort.h"

static void swap_values(vorn_hash_bucket* a, vorn_hash_bucket* b) {
    vval value = a->val;
    vval_move(&a->val, &b->val);
    vval_move(&b->val, &value);
}

void vorn_hash_bucket_swap(void* a, void* b) {
    auto *p = static_cast<vorn_hash_bucket*>(a), *q = static_cast<vorn_hash_bucket*>(b);
    swap_values(p, q);
    std::swap(p->h, q->h);
    std::swap(p->key, q->key);
}

void vorn_hash_bucket_packed_swap(void* a, void* b) {
    auto *p = static_cast<vorn_hash_bucket*>(a), *q = static_cast<vorn_hash_bucket*>(b);
    swap_values(p, q);
    std::swap(p->h, q->h);
}

void vorn_hash_bucket_renum_swap(void* a, void* b) {
    swap_values(static_cast<vorn_hash_bucket*>(a), static_cast<vorn_hash_bucket*>(b));
}

int vorn_hash_sort_ex(vorn_array* table, vorn_sort_func sort, vorn_bucket_compare_func compare, bool renumber) {
    if (table->count == 0 || (table->count == 1 && !renumber)) return SUCCESS;

    if (renumber) vorn_hash_renumber(table);
    else vorn_hash_prepare_sort(table); // keys will no longer equal their places

    vorn_sort_swap_func swap = renumber ? vorn_hash_bucket_renum_swap : vorn_hash_bucket_swap;
    auto order = reinterpret_cast<vorn_sort_compare_func>(compare);
    if (sort == vorn_sort) vorn_sort_buckets(table->data, table->used, order, swap);
    else sort(table->data, table->used, sizeof(vorn_hash_bucket), order, swap);
    table->internal_pointer = 0;
    if (!renumber) vorn_hash_rehash(table);
    return SUCCESS;
}

static int compare_keys(const vorn_hash_bucket& a, const vorn_hash_bucket& b) {
    if (!a.key && !b.key) return a.h == b.h ? 0 : a.h > b.h ? 1 : -1;
    if (!a.key || !b.key) return a.key ? 1 : -1;
    if (a.key->len != b.key->len) return a.key->len > b.key->len ? 1 : -1;
    return a.key == b.key ? 0 : std::memcmp(a.key->bytes, b.key->bytes, a.key->len);
}

// The callback may run script code: no pointer into a table is used after it.
static int compare_elements(vorn_array* a, vorn_array* b, vorn_value_compare_func compare, bool ordered) {
    if (a->count != b->count) return a->count > b->count ? 1 : -1;
    uint32_t next = 0;
    for (const vorn_hash_bucket& bucket : vorn_each(a)) {
        vval* other;
        if (ordered) {
            while (next < b->used && b->data[next].val.is_undef()) ++next;
            if (next >= b->used) return 1;
            if (int result = compare_keys(bucket, b->data[next])) return result;
            other = &b->data[next++].val;
        } else {
            other = bucket.key ? vorn_hash_find(b, bucket.key) : vorn_hash_index_find(b, bucket.h);
            if (!other) return 1;
        }
        vval *first = vval_follow(const_cast<vval*>(&bucket.val)), *second = vval_follow(other);
        if (first->is_undef() || second->is_undef()) {
            if (first->is_undef() != second->is_undef()) return first->is_undef() ? -1 : 1;
        } else if (int result = compare(first, second)) {
            return result;
        }
    }
    return 0;
}

int vorn_hash_compare(vorn_array* a, vorn_array* b, vorn_value_compare_func compare, bool ordered) {
    if (a == b) return 0;
    if (vorn_is_marked(&a->gc) || vorn_stack_is_short())
        vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?");
    vorn_set_mark(&a->gc);
    int result = compare_elements(a, b, compare, ordered);
    vorn_remove_mark(&a->gc);
    return result;
}

vval* vorn_hash_minmax(const vorn_array* table, vorn_bucket_compare_func compare, bool maximum) {
    if (table->count == 0) return nullptr;
    uint32_t best = VORN_INVALID_INDEX;
    for (vorn_hash_bucket& bucket : vorn_each(table)) {
        auto index = static_cast<uint32_t>(&bucket - table->data); // the callback may move the table
        if (best != VORN_INVALID_INDEX) {
            int result = compare(table->data + best, &bucket);
            if (maximum ? result >= 0 : result <= 0) continue;
        }
        best = index;
    }
    return &table->data[best].val;
}

int _vorn_handle_numeric_str_ex(const char* key, size_t length, uint64_t* index) {
    bool negative = *key == '-';
    const char *digit = key + negative, *end = key + length;
    // One spelling for each number, or distinct keys would meet in one element.
    if (digit == end || end - digit > 19 || (*digit == '0' && length > 1)) return 0;
    uint64_t value = 0; // 19 digits fit
    for (; digit != end; ++digit) {
        unsigned d = static_cast<unsigned char>(*digit) - '0';
        if (d > 9) return 0;
        value = value * 10 + d;
    }
    if (value > uint64_t{INT64_MAX} + negative) return 0;
    *index = negative ? 0 - value : value;
    return 1;
}

static vorn_array* one_more_holder(vorn_array* table) {
    if (!table->is_immutable()) ++table->gc.refcount;
    return table;
}

template <class Store> static vorn_array* convert_keys(vorn_array* table, Store store) {
    vorn_array* converted = vorn_new_array(table->count);
    for (vorn_hash_bucket& bucket : vorn_each(table)) {
        const vval* from = vval_follow(&bucket.val);
        if (from->is_undef()) continue;
        vval value;
        vorn_hash_copy_element(&value, from, table);
        store(converted, bucket, &value);
    }
    return converted;
}

vorn_array* vorn_symtable_to_proptable(vorn_array* table) {
    bool has_integers = table->is_packed();
    for (vorn_hash_bucket& bucket : vorn_each(table)) {
        if (has_integers) break;
        has_integers = !bucket.key;
    }
    if (!has_integers) return one_more_holder(table);
    return convert_keys(table, [](vorn_array* converted, const vorn_hash_bucket& bucket, vval* value) {
        vorn_string* key = bucket.key ? vorn_string_copy(bucket.key) : vorn_long_to_str(static_cast<int64_t>(bucket.h));
        vorn_hash_update(converted, key, value);
        vorn_string_release(key);
    });
}

vorn_array* vorn_proptable_to_symtable(vorn_array* table, bool always_duplicate) {
    uint64_t index;
    for (vorn_hash_bucket& bucket : vorn_each(table)) {
        if (!bucket.key || !vorn_handle_numeric_str(bucket.key->bytes, bucket.key->len, &index)) continue;
        return convert_keys(table, [](vorn_array* converted, const vorn_hash_bucket& bucket, vval* value) {
            if (bucket.key) vorn_symtable_update(converted, bucket.key, value);
            else vorn_hash_index_update(converted, bucket.h, value);
        });
    }
    return always_duplicate ? vorn_array_dup(table) : one_more_holder(table);
}
