// An array object's position among its elements, and foreach, which moves it.
#include <algorithm>

#include "Vorn/vm/vorn_globals.h"
#include "array_object.h"

namespace {

// Walks pass over holes and unset properties, and over the protected and private properties of an object.
bool is_hidden(vorn_hash_bucket& bucket, bool of_object) {
    return vval_follow(&bucket.val)->is_undef() ||
           (of_object && bucket.key && bucket.key->len && !bucket.key->bytes[0]);
}

vorn_hash_position skl_array_skip_hidden(skl_array_record& self, vorn_array* table, vorn_hash_position at) {
    bool of_object = self.has_object_storage();
    while (at < table->used && is_hidden(table->data[at], of_object)) ++at;
    return at;
}

// The registered iterator, on the table that has the elements now. It is valid until another is registered.
vorn_hash_iterator& position_of(skl_array_record& self) {
    vorn_array* table = skl_array_storage_table(self);
    bool is_new = self.iterator_position == VORN_INVALID_INDEX;
    if (is_new) self.iterator_position = vorn_hash_iterator_add(table, 0);
    vorn_hash_iterator& iterator = executor_globals.iterators[self.iterator_position];
    if (VORN_UNLIKELY(is_new || iterator.table != table || iterator.next_copy != self.iterator_position))
        iterator.position = skl_array_skip_hidden(self, table, vorn_hash_iterator_pos(self.iterator_position, table));
    while (iterator.position < table->used && table->data[iterator.position].val.is_undef()) ++iterator.position;
    return iterator;
}

struct array_cursor : vorn_native_cursor<skl_array_record> {
    bool by_reference;

    bool overrides(skl_array_flag step) { return record().flags & step; }

    bool valid() {
        if (overrides(ARRAY_USER_VALID)) return vorn_user_it_valid(&it) == SUCCESS;
        return skl_array_current(record());
    }

    vval* current() {
        if (overrides(ARRAY_USER_CURRENT)) return vorn_user_it_get_current_data(&it);
        if (overrides(ARRAY_USER_KEY)) vorn_user_it_invalidate_current(&it);
        if (by_reference) skl_array_writable_table(record());
        vorn_hash_bucket* bucket = skl_array_current(record());
        vval* element = bucket ? vorn_hash_through_indirect(&bucket->val) : nullptr;
        if (!element || !overrides(ARRAY_USER_KEY)) return element;
        // The script's key() runs before the element is used, and may change the table.
        if (by_reference) vval_make_reference(element);
        vval_copy(&value, element);
        return &value;
    }

    void key(vval* key) {
        if (overrides(ARRAY_USER_KEY)) vorn_user_it_get_current_key(&it, key);
        else skl_array_current_key(record(), key);
    }

    void next() {
        if (overrides(ARRAY_USER_NEXT)) return vorn_user_it_move_forward(&it);
        if (!value.is_undef()) vorn_user_it_invalidate_current(&it);
        skl_array_advance(record());
    }

    void rewind() {
        if (overrides(ARRAY_USER_REWIND)) return vorn_user_it_rewind(&it);
        vorn_user_it_invalidate_current(&it);
        skl_array_reset_position(record());
    }
};

} // namespace

vorn_hash_bucket* skl_array_current(skl_array_record& self) {
    const vorn_hash_iterator& iterator = position_of(self);
    return iterator.position < iterator.table->used ? iterator.table->data + iterator.position : nullptr;
}

void skl_array_current_key(skl_array_record& self, vval* key) {
    const vorn_hash_iterator& iterator = position_of(self);
    vorn_hash_get_current_key_vval_ex(iterator.table, key, &iterator.position);
}

void skl_array_advance(skl_array_record& self) {
    vorn_hash_iterator& iterator = position_of(self);
    iterator.position =
        skl_array_skip_hidden(self, iterator.table, std::min(iterator.position + 1, iterator.table->used));
}

void skl_array_reset_position(skl_array_record& self) {
    vorn_hash_iterator& iterator = position_of(self);
    iterator.position = skl_array_skip_hidden(self, iterator.table, 0);
}

bool skl_array_seek(skl_array_record& self, int64_t place) {
    skl_array_reset_position(self);
    vorn_hash_iterator& iterator = position_of(self);
    if (!self.has_object_storage() && vorn_array_count(iterator.table) == iterator.table->used) // nothing to pass over
        iterator.position = std::min<int64_t>(place, iterator.table->used);
    else
        for (int64_t step = 0; step < place && skl_array_current(self); ++step) skl_array_advance(self);
    return skl_array_current(self);
}

void skl_array_forget_position(skl_array_record& self) {
    if (self.iterator_position != VORN_INVALID_INDEX)
        vorn_hash_iterator_del(std::exchange(self.iterator_position, VORN_INVALID_INDEX));
}

int64_t skl_array_count_elements(skl_array_record& self) {
    vorn_array* table = skl_array_storage_table(self);
    if (!self.has_object_storage()) return vorn_array_count(table);
    int64_t count = 0;
    for (vorn_hash_bucket& bucket : vorn_each(table)) count += !is_hidden(bucket, true);
    return count;
}

vorn_iterator* skl_array_make_iterator(vorn_class_entry*, vval* object, int by_reference) {
    if (by_reference && vorn_native<skl_array_record>(object->obj)->flags & ARRAY_USER_CURRENT)
        return skl_refuse_foreach_by_reference();
    vorn_iterator* iterator = vorn_new_cursor<array_cursor>(object);
    reinterpret_cast<array_cursor*>(iterator)->by_reference = by_reference;
    return iterator;
}
