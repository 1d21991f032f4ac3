// Arrays made of a few values, arrays as stacks and queues, and pieces of arrays.
#pragma once

#include "Vorn/runtime/vorn_api.h"

// A section of a list of so many elements. Negative offsets count from its end, a negative length leaves so many
// elements behind the section.
struct kiv_section {
    uint32_t offset;
    uint32_t length;
};

// Returns the part of that section which lies within a list of `count` elements; it may be empty.
kiv_section kiv_clamp_section(int64_t offset, int64_t length, uint32_t count);

// Makes the cell a list of so many elements, each written by write(cell, index) and never read before.
template <class Write> inline void kiv_make_list(vval* cell, uint32_t count, Write write) {
    if (!count) return cell->set_empty_array();
    array_init(cell, count);
    vorn_array* list = cell->arr;
    vorn_hash_real_init_packed(list);
    vorn_hash_bucket* to = list->data;
    for (uint32_t i = 0; i < count; ++i, ++to) {
        write(&to->val, i);
        to->h = i;
        to->key = nullptr;
    }
    list->used = list->count = count;
    list->next_free = count;
}

// Takes over the value and stores it under its string key, which must be new, or appends it if the key is null.
inline void kiv_append_element(vorn_array* to, vorn_string* key, vval* value) {
    if (key) vorn_hash_add_new(to, key, value);
    else vorn_hash_next_index_insert_new(to, value);
}
