// Positions, registered iterators, walks and copies of the ordered table.
#include <algorithm>

#include "Vorn/vm/vorn_globals.h"
#include "vorn_hash.h"

// The first bucket from here on that holds a value, or the end.
static vorn_hash_position valid_position(const vorn_array* table, vorn_hash_position pos) {
    while (pos < table->used && table->data[pos].val.is_undef()) ++pos;
    return std::min(pos, table->used);
}

static vorn_hash_bucket* bucket_at(const vorn_array* table, const vorn_hash_position* pos) {
    vorn_hash_position valid = valid_position(table, *pos);
    return valid < table->used ? table->data + valid : nullptr;
}

vorn_hash_position vorn_hash_get_current_pos(const vorn_array* table) {
    return valid_position(table, table->internal_pointer);
}

void vorn_hash_internal_pointer_reset_ex(const vorn_array* table, vorn_hash_position* pos) {
    *pos = valid_position(table, 0);
}

// The last bucket before this one that holds a value, or the end.
static vorn_hash_position previous_position(const vorn_array* table, vorn_hash_position pos) {
    while (pos-- > 0)
        if (!table->data[pos].val.is_undef()) return pos;
    return table->used;
}

void vorn_hash_internal_pointer_end_ex(const vorn_array* table, vorn_hash_position* pos) {
    *pos = previous_position(table, table->used);
}

int vorn_hash_move_forward_ex(const vorn_array* table, vorn_hash_position* pos) {
    vorn_hash_position valid = valid_position(table, *pos);
    if (valid >= table->used) return FAILURE;
    *pos = valid_position(table, valid + 1);
    return SUCCESS;
}

int vorn_hash_move_backwards_ex(const vorn_array* table, vorn_hash_position* pos) {
    if (*pos >= table->used) return FAILURE;
    *pos = previous_position(table, *pos);
    return SUCCESS;
}

int vorn_hash_get_current_key_ex(const vorn_array* table, vorn_string** key, uint64_t* index,
                                 const vorn_hash_position* pos) {
    const vorn_hash_bucket* bucket = bucket_at(table, pos);
    if (!bucket) return HASH_KEY_NON_EXISTENT;
    if (bucket->key) {
        *key = bucket->key;
        return HASH_KEY_IS_STRING;
    }
    *index = bucket->h;
    return HASH_KEY_IS_LONG;
}

void vorn_hash_get_current_key_vval_ex(const vorn_array* table, vval* key, const vorn_hash_position* pos) {
    const vorn_hash_bucket* bucket = bucket_at(table, pos);
    if (!bucket) key->set_null();
    else if (bucket->key) key->set_string(vorn_string_copy(bucket->key));
    else key->set_long(static_cast<int64_t>(bucket->h));
}

int vorn_hash_get_current_key_type_ex(const vorn_array* table, const vorn_hash_position* pos) {
    const vorn_hash_bucket* bucket = bucket_at(table, pos);
    return !bucket ? HASH_KEY_NON_EXISTENT : bucket->key ? HASH_KEY_IS_STRING : HASH_KEY_IS_LONG;
}

vval* vorn_hash_get_current_data_ex(const vorn_array* table, const vorn_hash_position* pos) {
    vorn_hash_bucket* bucket = bucket_at(table, pos);
    return bucket ? &bucket->val : nullptr;
}

static vorn_array* const DETACHED = reinterpret_cast<vorn_array*>(~uintptr_t{0}); // its table was destroyed

// A count that reached 255 is not exact any more and stays.
static void count_iterator(vorn_array* table) {
    if (table->iterator_count != 255) ++table->iterator_count;
}
static void uncount_iterator(vorn_array* table) {
    if (table && table != DETACHED && table->iterator_count != 255) --table->iterator_count;
}

template <class Action> VORN_INLINE static void for_iterators_of(const vorn_array* table, Action action) {
    vorn_hash_iterator* end = executor_globals.iterators + executor_globals.iterators_used;
    for (vorn_hash_iterator* iterator = executor_globals.iterators; iterator != end; ++iterator)
        if (iterator->table == table) action(iterator);
}

static void grow_iterators() {
    auto& g = executor_globals;
    uint32_t more = g.iterator_capacity / 2, capacity = g.iterator_capacity + more;
    if (g.iterators == g.iterator_slots) {
        auto* slots = emalloc_array<vorn_hash_iterator>(capacity);
        std::memcpy(slots, g.iterator_slots, sizeof g.iterator_slots);
        g.iterators = slots;
    } else {
        g.iterators = erealloc_array(g.iterators, capacity);
    }
    std::memset(g.iterators + g.iterator_capacity, 0, more * sizeof(vorn_hash_iterator));
    g.iterator_capacity = capacity;
}

// No slot before this one is free. Each array iterator of a script has a slot, so there may be very many.
static uint32_t first_free_slot;

uint32_t vorn_hash_iterator_add(vorn_array* table, vorn_hash_position pos) {
    auto& g = executor_globals;
    uint32_t slot = std::min(first_free_slot, g.iterators_used);
    while (slot < g.iterator_capacity && g.iterators[slot].table) ++slot;
    if (slot == g.iterator_capacity) grow_iterators();
    count_iterator(table);
    g.iterators[slot] = {table, pos, slot};
    g.iterators_used = std::max(g.iterators_used, slot + 1);
    first_free_slot = slot + 1;
    return slot;
}

static void free_slot(uint32_t slot) {
    auto& g = executor_globals;
    uncount_iterator(g.iterators[slot].table);
    g.iterators[slot].table = nullptr;
    first_free_slot = std::min(first_free_slot, slot);
    while (g.iterators_used > 0 && !g.iterators[g.iterators_used - 1].table) --g.iterators_used;
}

static void forget_copies(uint32_t slot) {
    vorn_hash_iterator* slots = executor_globals.iterators;
    for (uint32_t copy = slots[slot].next_copy; copy != slot;) {
        uint32_t next = slots[copy].next_copy;
        free_slot(copy);
        copy = next;
    }
    slots[slot].next_copy = slot;
}

// Where a position of the table lies in its copy, which has no holes unless it is packed.
static vorn_hash_position position_in_copy(const vorn_array* table, const vorn_array* copy, vorn_hash_position pos) {
    if (copy->used == table->used) return pos;
    vorn_hash_position before = 0;
    for (const vorn_hash_bucket& bucket : vorn_each(table)) {
        if (&bucket >= table->data + pos) break;
        before += !vval_follow(const_cast<vval*>(&bucket.val))->is_undef();
    }
    return before;
}

void vorn_hash_iterators_follow(vorn_array* source, vorn_array* copy) {
    for (uint32_t slot = 0, end = executor_globals.iterators_used; slot < end; ++slot) {
        if (executor_globals.iterators[slot].table != source) continue;
        vorn_hash_position place = position_in_copy(source, copy, executor_globals.iterators[slot].position);
        uint32_t added = vorn_hash_iterator_add(copy, place);
        vorn_hash_iterator* slots = executor_globals.iterators;
        slots[added].next_copy = slots[slot].next_copy;
        slots[slot].next_copy = added;
    }
}

vorn_hash_position vorn_hash_iterator_pos(uint32_t slot, vorn_array* table) {
    vorn_hash_iterator* iterator = executor_globals.iterators + slot;
    if (VORN_LIKELY(iterator->table == table && iterator->next_copy == slot)) return iterator->position;
    if (iterator->table != table) {
        vorn_hash_position place = vorn_hash_get_current_pos(table); // another array altogether
        for (uint32_t copy = iterator->next_copy; copy != slot; copy = executor_globals.iterators[copy].next_copy)
            if (executor_globals.iterators[copy].table == table) place = executor_globals.iterators[copy].position;
        uncount_iterator(iterator->table);
        count_iterator(table);
        iterator->table = table;
        iterator->position = place;
    }
    forget_copies(slot);
    return iterator->position;
}

vorn_hash_position vorn_hash_iterator_pos_ex(uint32_t slot, vval* array) {
    if (array->arr->gc.refcount > 1) vval_separate(array); // the table of global variables is uncounted and stays
    return vorn_hash_iterator_pos(slot, array->arr);
}

void vorn_hash_iterator_del(uint32_t slot) {
    forget_copies(slot);
    free_slot(slot);
}

vorn_hash_position vorn_hash_iterators_lower_pos(vorn_array* table, vorn_hash_position start) {
    vorn_hash_position lowest = table->used;
    for_iterators_of(table, [&](vorn_hash_iterator* iterator) {
        if (iterator->position >= start) lowest = std::min(lowest, iterator->position);
    });
    return lowest;
}

void _vorn_hash_iterators_update(vorn_array* table, vorn_hash_position from, vorn_hash_position to) {
    for_iterators_of(table, [=](vorn_hash_iterator* iterator) {
        if (iterator->position == from) iterator->position = to;
    });
}

void vorn_hash_iterators_advance(vorn_array* table, vorn_hash_position step) {
    for_iterators_of(table, [=](vorn_hash_iterator* iterator) { iterator->position += step; });
}

void vorn_hash_iterators_clamp(vorn_array* table) {
    for_iterators_of(
        table, [=](vorn_hash_iterator* iterator) { iterator->position = std::min(iterator->position, table->used); });
}

void vorn_hash_iterators_remove(vorn_array* table) {
    for_iterators_of(table, [](vorn_hash_iterator* iterator) { iterator->table = DETACHED; });
}

// What the callback's answer asks for. The callback may have changed the table. False: the walk ends.
static bool answer(vorn_array* table, uint32_t index, int result) {
    if (result & VORN_HASH_APPLY_REMOVE && index < table->used && !table->data[index].val.is_undef())
        vorn_hash_del_bucket(table, table->data + index);
    return !(result & VORN_HASH_APPLY_STOP);
}

template <class Call> VORN_INLINE static void apply(vorn_array* table, Call call) {
    for (uint32_t i = 0; i < table->used; ++i)
        if (!table->data[i].val.is_undef() && !answer(table, i, call(table->data + i))) return;
}

void vorn_hash_apply(vorn_array* table, vorn_apply_func callback) {
    apply(table, [=](vorn_hash_bucket* bucket) { return callback(&bucket->val); });
}

void vorn_hash_apply_with_argument(vorn_array* table, vorn_apply_arg_func callback, void* argument) {
    apply(table, [=](vorn_hash_bucket* bucket) { return callback(&bucket->val, argument); });
}

void vorn_hash_vapply_with_arguments(vorn_array* table, vorn_apply_args_func callback, int count, va_list arguments) {
    apply(table, [&](vorn_hash_bucket* bucket) {
        va_list own;
        va_copy(own, arguments);
        vorn_hash_key key = {bucket->h, bucket->key};
        int result = callback(&bucket->val, count, own, &key);
        va_end(own);
        return result;
    });
}

void vorn_hash_apply_with_arguments(vorn_array* table, vorn_apply_args_func callback, int count, ...) {
    va_list arguments;
    va_start(arguments, count);
    vorn_hash_vapply_with_arguments(table, callback, count, arguments);
    va_end(arguments);
}

void vorn_hash_reverse_apply(vorn_array* table, vorn_apply_func callback) {
    for (uint32_t i = table->used; i-- > 0;) {
        if (i >= table->used || table->data[i].val.is_undef()) continue;
        if (!answer(table, i, callback(&table->data[i].val))) return;
    }
}

// What an element of a table with indirect values holds; null: nothing.
static const vval* held(const vorn_hash_bucket& bucket) {
    const vval* value = bucket.val.is_indirect() ? bucket.val.indirect : &bucket.val;
    return value->is_undef() ? nullptr : value;
}

// The copy is made before it is stored: storing may run the destructor of an old value, after which no cell is certain.
static void store_copy(vorn_array* target, const vorn_hash_bucket& from, const vval* value, vorn_copy_ctor_func copy,
                       bool through_indirect) {
    uint64_t index = from.h;
    vorn_string* key = from.key;
    vval copied = *value;
    if (copy) copy(&copied);
    if (!key) vorn_hash_index_update(target, index, &copied);
    else if (through_indirect) vorn_hash_update_ind(target, key, &copied);
    else vorn_hash_update(target, key, &copied);
}

void vorn_hash_copy(vorn_array* target, vorn_array* source, vorn_copy_ctor_func copy) {
    for (vorn_hash_bucket& bucket : vorn_each(source))
        if (const vval* value = held(bucket)) store_copy(target, bucket, value, copy, false);
}

// Only an indirect element whose target is undefined counts as absent.
static vval* add_if_absent(vorn_array* target, const vorn_hash_bucket& from, vval value) {
    if (!from.key) return vorn_hash_index_add(target, from.h, &value);
    if (vval* added = vorn_hash_add(target, from.key, &value)) return added;
    vval* present = vorn_hash_find(target, from.key);
    if (!present->is_indirect() || !present->indirect->is_undef()) return nullptr;
    vval_move(present->indirect, &value);
    return present->indirect;
}

void vorn_hash_merge(vorn_array* target, vorn_array* source, vorn_copy_ctor_func copy, bool overwrite) {
    for (vorn_hash_bucket& bucket : vorn_each(source)) {
        const vval* value = held(bucket);
        if (!value) continue;
        if (overwrite) {
            store_copy(target, bucket, value, copy, true);
        } else if (vval* added = add_if_absent(target, bucket, *value); added && copy) {
            copy(added);
        }
    }
}

void vorn_hash_merge_ex(vorn_array* target, vorn_array* source, vorn_copy_ctor_func copy,
                        vorn_merge_checker_func checker, void* argument) {
    for (vorn_hash_bucket& bucket : vorn_each(source)) {
        vorn_hash_key key = {bucket.h, bucket.key};
        if (checker(target, &bucket.val, &key, argument)) store_copy(target, bucket, &bucket.val, copy, false);
    }
}

static void copy_packed(vorn_array* copy, const vorn_array* source) {
    vorn_hash_new_storage(copy, true);
    const vorn_hash_bucket* from = source->data;
    for (vorn_hash_bucket *to = copy->data, *end = to + source->used; to != end; ++to, ++from) {
        if (from->val.is_undef()) to->val.set_undef();
        else vorn_hash_copy_element(&to->val, &from->val, source);
        to->h = from->h;
        to->key = nullptr;
    }
    copy->used = source->used;
    copy->count = source->count;
}

static void copy_hashed(vorn_array* copy, const vorn_array* source) {
    vorn_hash_new_storage(copy, false);
    bool static_keys = source->flags & HASH_FLAG_STATIC_KEYS;
    vorn_hash_bucket* to = copy->data;
    for (uint32_t i = 0; i < source->used; ++i) {
        const vorn_hash_bucket& from = source->data[i];
        if (i == source->internal_pointer) copy->internal_pointer = static_cast<uint32_t>(to - copy->data);
        const vval* value = held(from);
        if (!value) continue;
        vorn_hash_copy_element(&to->val, value, source);
        to->val.next = from.val.next;
        to->h = from.h;
        to->key = from.key;
        if (!static_keys && to->key) vorn_string_copy(to->key);
        ++to;
    }
    copy->used = copy->count = static_cast<uint32_t>(to - copy->data);
    // Where every bucket has kept its place, the chains hold as they are.
    if (copy->used == source->used)
        std::memcpy(vorn_hash_block(copy), vorn_hash_block(source), vorn_hash_slot_bytes(source->mask));
    else
        for (uint32_t i = 0; i < copy->used; ++i) vorn_hash_link(copy, i);
}

vorn_array* vorn_array_dup(vorn_array* source) {
    auto* copy = emalloc<vorn_array>();
    *copy = *source;
    copy->gc = {1, VVAL_ARRAY | uint32_t{GC_FLAG_COLLECTABLE}};
    copy->flags_word = source->flags;
    copy->dtor = vval_ptr_dtor;
    if (copy->internal_pointer >= source->used) copy->internal_pointer = 0;

    if (source->count == 0) {
        copy->flags = (source->flags & ~(HASH_FLAG_PACKED | HASH_FLAG_INITIALIZED)) | HASH_FLAG_STATIC_KEYS;
        copy->mask = VORN_HASH_MIN_MASK;
        copy->data = vorn_empty_array.data;
        copy->used = 0;
        copy->internal_pointer = 0;
    } else if (source->is_immutable()) { // holds nothing that is counted
        vorn_hash_new_storage(copy, source->is_packed());
        size_t slots = vorn_hash_slot_bytes(source->mask);
        std::memcpy(vorn_hash_block(copy), vorn_hash_block(source), slots + source->used * sizeof(vorn_hash_bucket));
    } else {
        source->is_packed() ? copy_packed(copy, source) : copy_hashed(copy, source);
    }
    if (VORN_UNLIKELY(source->iterator_count)) vorn_hash_iterators_follow(source, copy);
    return copy;
}

vorn_array* vorn_array_dup_indirect(vorn_array* source) {
    if (source->is_packed() || source->count == 0) return vorn_array_dup(source);
    auto* copy = emalloc<vorn_array>();
    *copy = *source;
    copy->gc = {1, VVAL_ARRAY | uint32_t{GC_FLAG_COLLECTABLE}};
    copy->flags_word = source->flags;
    vorn_hash_new_storage(copy, false);
    size_t slots = vorn_hash_slot_bytes(source->mask);
    std::memcpy(vorn_hash_block(copy), vorn_hash_block(source), slots + source->used * sizeof(vorn_hash_bucket));
    for (vorn_hash_bucket& bucket : vorn_each(copy)) {
        vorn_hash_copy_element(&bucket.val, &bucket.val, source);
        if (bucket.key) vorn_string_copy(bucket.key);
    }
    if (source->iterator_count) vorn_hash_iterators_follow(source, copy);
    return copy;
}

uint32_t vorn_array_count(vorn_array* table) {
    if (!(table->flags & HASH_FLAG_HAS_EMPTY_IND) && table != &executor_globals.symbol_table) return table->count;
    uint32_t count = table->count;
    for (const vorn_hash_bucket& bucket : vorn_each(table)) count -= !held(bucket);
    if (count == table->count) table->flags &= ~HASH_FLAG_HAS_EMPTY_IND;
    return count;
}
