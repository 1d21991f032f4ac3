/*
 * Keeps ordered tables that map strings and integers to values. A table's block starts with index
 * slots, and the buckets follow in insertion order; a slot names the newest bucket of its chain,
 * and val.next leads to older ones. A packed table has no chains: the key is the bucket's place.
 * Insertions go through put or put_index, which bring the table into the form the key needs, look
 * for the key and otherwise append. Deletions leave undefined holes, which a rehash closes.
 * Replacing, deleting and cleaning put the table in order before a destructor runs, since that may
 * come back to it.
 */
#include "vorn_hash.h"

#include <sys/auxv.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "Vorn/objects/vorn_gc.h"
#include "vorn_errors.h"

// Both slots are read through a data pointer just behind them.
alignas(8) const uint32_t vorn_hash_uninitialized_bucket[2] = {VORN_INVALID_INDEX, VORN_INVALID_INDEX};

// The kernel puts random bytes at AT_RANDOM for each program start. The lowest bit is set to make
// the factor odd: multiplying by it modulo 2^64 then maps no two numbers to one.
const uint64_t kiv_secret_factor = [] {
    uint64_t number;
    std::memcpy(&number, reinterpret_cast<const void*>(getauxval(AT_RANDOM)), sizeof number); // it lies anywhere
    return number | 1;
}();

// Stands in for a block while a table has none: both slots say that a chain is empty, so the
// finders need no test for it. The array is constant and shared, so it mustn't be written or
// freed.
static vorn_hash_bucket* no_storage() {
    return reinterpret_cast<vorn_hash_bucket*>(const_cast<uint32_t*>(vorn_hash_uninitialized_bucket + 2));
}

const vorn_array vorn_empty_array = {
    .gc = {2, VVAL_ARRAY | uint32_t{GC_FLAG_IMMUTABLE}},
    .flags_word = HASH_FLAG_STATIC_KEYS,
    .mask = VORN_HASH_MIN_MASK,
    .data = reinterpret_cast<vorn_hash_bucket*>(const_cast<uint32_t*>(vorn_hash_uninitialized_bucket + 2)),
    .used = 0,
    .count = 0,
    .size = VORN_HASH_MIN_SIZE,
    .internal_pointer = 0,
    .next_free = 0,
    .dtor = vval_ptr_dtor,
};

[[noreturn]] VORN_COLD static void size_overflow(uint32_t count, size_t size, size_t offset) {
    vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (%u * %zu + %zu)", count, size,
                        offset);
}

// Sizes are powers of two: 1000 becomes 1024. Above 0x80000000 no power of two fits 32 bits.
static uint32_t size_for(uint32_t wanted) {
    if (wanted <= VORN_HASH_MIN_SIZE) return VORN_HASH_MIN_SIZE;
    if (wanted >= 0x80000000) size_overflow(wanted, sizeof(vorn_hash_bucket), sizeof(vorn_hash_bucket));
    return std::bit_ceil(wanted);
}

// The hash form has two slots for each bucket, and the mask is their number negated: a size of 8
// gives 0xFFFFFFF0, or -16. A packed table has the least mask whatever its size, as its slots stay
// empty.
static uint32_t mask_for(uint32_t size, bool packed) {
    if (packed) return VORN_HASH_MIN_MASK;
    if (size >= 0x80000000) size_overflow(size, 36, sizeof(vorn_hash_bucket)); // twice as many slots have no mask
    return 0u - 2 * size;
}

static bool is_persistent(const vorn_array* table) { return table->gc.has(GC_FLAG_PERSISTENT); }
static void free_block(vorn_array* table) { pefree(vorn_hash_block(table), is_persistent(table)); }

static void clear_slots(vorn_array* table) {
    std::memset(vorn_hash_block(table), 0xFF, vorn_hash_slot_bytes(table->mask));
}

// Growing changes the record only once it has the memory: when there is none the request ends, but script code may
// still meet the table on the way out.
static vorn_hash_bucket* new_storage(const vorn_array* table, uint32_t size, uint32_t mask) {
    size_t slots = vorn_hash_slot_bytes(mask);
    void* block = pemalloc(slots + size * sizeof(vorn_hash_bucket), is_persistent(table));
    // Only the slots get values; a bucket stays unwritten until it comes to lie below used.
    std::memset(block, 0xFF, slots);
    return reinterpret_cast<vorn_hash_bucket*>(static_cast<char*>(block) + slots);
}

void vorn_hash_new_storage(vorn_array* table, bool packed) {
    uint32_t mask = mask_for(table->size, packed);
    table->data = new_storage(table, table->size, mask);
    table->mask = mask;
}

// The used buckets in a new block of the given size and form.
static void move_storage(vorn_array* table, uint32_t size, bool packed) {
    uint32_t mask = mask_for(size, packed);
    vorn_hash_bucket* data = new_storage(table, size, mask);
    std::memcpy(static_cast<void*>(data), table->data, table->used * sizeof(vorn_hash_bucket));
    free_block(table);
    table->data = data;
    table->mask = mask;
    table->size = size;
}

// Slots and buckets keep their places in the block, so nothing has to be linked again. The last
// argument of _erealloc2 covers only the bytes up to the last used bucket.
static void resize_packed(vorn_array* table, uint32_t size) {
    size_t slots = vorn_hash_slot_bytes(VORN_HASH_MIN_MASK), bytes = slots + size * sizeof(vorn_hash_bucket);
    void* block = vorn_hash_block(table);
    block = is_persistent(table) ? __vorn_realloc(block, bytes)
                                 : _erealloc2(block, bytes, slots + table->used * sizeof(vorn_hash_bucket));
    table->data = reinterpret_cast<vorn_hash_bucket*>(static_cast<char*>(block) + slots);
    table->size = size;
}

static uint32_t doubled(const vorn_array* table, size_t per_bucket) {
    if (table->size >= 0x80000000) size_overflow(table->size * 2, per_bucket, sizeof(vorn_hash_bucket));
    return table->size * 2;
}

VORN_NOINLINE static void vorn_hash_packed_grow(vorn_array* table) {
    resize_packed(table, doubled(table, sizeof(vorn_hash_bucket)));
}

// Called when the buckets of a hash are used up. With 64 used, 63 elements give a limit of 64, so
// the size doubles; 62 give 63, and closing the two holes is enough. Without doubling there is at
// least one hole, so another element fits either way.
VORN_NOINLINE static void vorn_hash_do_resize(vorn_array* table) {
    // Enough holes make room by themselves.
    if (table->used <= table->count + table->count / 32) move_storage(table, doubled(table, 36), false);
    vorn_hash_rehash(table);
}

// Takes no memory for buckets; the first insertion does. Keys count as static until one is stored
// that has to be released.
void _vorn_hash_init(vorn_array* table, uint32_t size, vorn_dtor_func dtor, bool persistent) {
    table->gc = {1, VVAL_ARRAY | (persistent ? uint32_t{GC_FLAG_PERSISTENT} : uint32_t{GC_FLAG_COLLECTABLE})};
    table->flags_word = HASH_FLAG_STATIC_KEYS;
    table->mask = VORN_HASH_MIN_MASK;
    table->data = no_storage();
    table->used = table->count = 0;
    table->internal_pointer = 0;
    table->next_free = 0;
    table->dtor = dtor;
    table->size = size_for(size);
}

vorn_array* _vorn_new_array(uint32_t size) {
    vorn_array* table = emalloc<vorn_array>();
    _vorn_hash_init(table, size, vval_ptr_dtor, false);
    return table;
}

vorn_array* _vorn_new_array_0() { return _vorn_new_array(VORN_HASH_MIN_SIZE); }

// The flags follow the allocation: if that ends the request, the table still counts as one without
// a block.
void vorn_hash_real_init_packed(vorn_array* table) {
    vorn_hash_new_storage(table, true);
    table->flags |= HASH_FLAG_PACKED | HASH_FLAG_INITIALIZED;
}

void vorn_hash_real_init_mixed(vorn_array* table) {
    vorn_hash_new_storage(table, false);
    table->flags |= HASH_FLAG_INITIALIZED;
}

void vorn_hash_real_init(vorn_array* table, bool packed) {
    packed ? vorn_hash_real_init_packed(table) : vorn_hash_real_init_mixed(table);
}

// Never shrinks. A packed table that shouldn't stay packed is converted even when its size
// suffices, while a hash stays a hash though packed is asked for.
void vorn_hash_extend(vorn_array* table, uint32_t size, bool packed) {
    if (size == 0) return;
    if (!table->is_initialized()) {
        if (size > table->size) table->size = size_for(size);
        vorn_hash_real_init(table, packed);
        return;
    }
    if (table->is_packed() && !packed) vorn_hash_packed_to_hash(table);
    if (size <= table->size) return;
    if (table->is_packed()) {
        resize_packed(table, size_for(size));
    } else {
        move_storage(table, size_for(size), false);
        vorn_hash_rehash(table);
    }
}

// rehash links the elements through the new slots and closes the holes, so a bucket's place no
// longer tells its key.
static void packed_to_hash(vorn_array* table, uint32_t size) {
    move_storage(table, size, false);
    table->flags &= ~HASH_FLAG_PACKED;
    vorn_hash_rehash(table);
}

void vorn_hash_packed_to_hash(vorn_array* table) { packed_to_hash(table, table->size); }

// Neither closes holes nor looks at keys: each bucket must already lie at the place its integer
// key names, or be given a matching key afterwards, as vorn_hash_renumber does. String keys aren't
// released here although the static flag is set.
void vorn_hash_to_packed(vorn_array* table) {
    move_storage(table, table->size, true);
    table->flags |= HASH_FLAG_PACKED | HASH_FLAG_STATIC_KEYS;
}

// Closes the holes and calls keep(index) for each element at its place. Positions follow their elements; one on a hole
// goes to the next element.
template <class Keep> VORN_INLINE static void close_holes(vorn_array* table, Keep keep) {
    vorn_hash_bucket* data = table->data;
    uint32_t to = 0; // also the number of elements kept so far
    // The run before the first hole stays in place, but keep is called for it as well, since a
    // rehash has to link it again.
    for (; to < table->used && !data[to].val.is_undef(); ++to) keep(to);
    if (to == table->used) return;

    uint32_t pointer = table->internal_pointer;
    // A position behind the first hole starts at to and moves on with each element that lay before
    // it. With A, hole, B, C and the position on C, it goes from 1 to 2 when B moves, which is
    // where C lands.
    table->internal_pointer = std::min(pointer, to);
    uint32_t iterator = table->iterator_count ? vorn_hash_iterators_lower_pos(table, to) : table->used;
    for (uint32_t from = to + 1; from < table->used; ++from) {
        if (data[from].val.is_undef()) continue;
        data[to] = data[from];
        keep(to);
        // Takes along iterators on this element and on the holes before it. Without iterators the
        // variable began as used, which from never reaches.
        while (iterator <= from) {
            _vorn_hash_iterators_update(table, iterator, to);
            iterator = vorn_hash_iterators_lower_pos(table, iterator + 1);
        }
        ++to;
        if (from < pointer) table->internal_pointer = to;
    }
    table->used = to;
    if (table->iterator_count) vorn_hash_iterators_clamp(table);
}

// The chains run through the buckets' own val.next, and moved buckets have new indexes, so the
// chains are built anew. A table without a block leaves the shared constant slots untouched.
int vorn_hash_rehash(vorn_array* table) {
    if (table->is_initialized()) clear_slots(table);
    close_holes(table, [table](uint32_t index) { vorn_hash_link(table, index); });
    return SUCCESS;
}

// Afterwards there are no holes, but a table that was packed now has the hash form with empty
// slots: nothing can be found by key until the caller links the buckets or makes the table packed
// again.
void vorn_hash_prepare_sort(vorn_array* table) {
    if (table->is_packed()) {
        move_storage(table, table->size, false);
        table->flags &= ~HASH_FLAG_PACKED;
        close_holes(table, [](uint32_t) {});
    } else if (table->used != table->count) {
        vorn_hash_rehash(table);
    }
}

// Keys become 0, 1, 2 and so on in the present order. A hash is made packed while it still has its
// old keys, and the loop then makes them match their places. The table needs a block of its own.
void vorn_hash_renumber(vorn_array* table) {
    if (!table->is_packed()) vorn_hash_to_packed(table);
    close_holes(table, [table](uint32_t index) {
        vorn_hash_bucket& bucket = table->data[index];
        vorn_string_release_maybe(bucket.key);
        bucket.h = index;
        bucket.key = nullptr;
    });
    table->next_free = table->used;
}

// For the hash form. Going from the end makes each bucket the head of its chain, so writing one
// slot unlinks it. Values and keys aren't released here.
void vorn_hash_discard(vorn_array* table, uint32_t used) {
    for (uint32_t i = table->used; i-- > used;) {
        vorn_hash_bucket* bucket = table->data + i;
        if (bucket->val.is_undef()) continue;
        --table->count;
        vorn_hash_slot(table, bucket->h) = bucket->val.next; // the newest is the head of its chain
    }
    table->used = std::min(table->used, used);
}

// The key's hash must have been computed already. The same pointer settles the match; otherwise
// the hash is compared before the content. In a packed table the slots are empty, so no string is
// found and the form needs no test.
VORN_INLINE static vorn_hash_bucket* find_string(const vorn_array* table, const vorn_string* key) {
    uint64_t h = key->h;
    for (uint32_t i = vorn_hash_slot(table, h); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = table->data + i;
        if (bucket->key == key || (bucket->h == h && bucket->key && vorn_string_equal_content(bucket->key, key)))
            return bucket;
        i = bucket->val.next;
    }
    return nullptr;
}

VORN_INLINE static vorn_hash_bucket* find_bytes(const vorn_array* table, std::string_view key, uint64_t h) {
    for (uint32_t i = vorn_hash_slot(table, h); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = table->data + i;
        if (bucket->h == h && bucket->key && vorn_view(bucket->key) == key) return bucket;
        i = bucket->val.next;
    }
    return nullptr;
}

VORN_INLINE static vorn_hash_bucket* find_index(const vorn_array* table, uint64_t key) {
    for (uint32_t i = vorn_hash_slot(table, key); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = table->data + i;
        // A string's hash may equal the number sought, so only a bucket without a key pointer
        // counts.
        if (bucket->h == key && !bucket->key) return bucket;
        i = bucket->val.next;
    }
    return nullptr;
}

VORN_INLINE static vval* value_of(vorn_hash_bucket* bucket) { return bucket ? &bucket->val : nullptr; }

vval* vorn_hash_find(const vorn_array* table, vorn_string* key) {
    vorn_string_hash(key);
    return value_of(find_string(table, key));
}

vval* _vorn_hash_find_known_hash(const vorn_array* table, const vorn_string* key) {
    return value_of(find_string(table, key));
}

vval* vorn_hash_str_find(const vorn_array* table, const char* key, size_t length) {
    return value_of(find_bytes(table, {key, length}, vorn_hash_func(key, length)));
}

// Goes by the chains only, so in a packed table it finds nothing; there the element has to be read
// at its place, as index_key::find does.
vval* _vorn_hash_index_find(const vorn_array* table, uint64_t key) { return value_of(find_index(table, key)); }

bool vorn_hash_exists(const vorn_array* table, vorn_string* key) { return vorn_hash_find(table, key); }

bool vorn_hash_str_exists(const vorn_array* table, const char* key, size_t length) {
    return vorn_hash_str_find(table, key, length);
}

bool vorn_hash_index_exists(const vorn_array* table, uint64_t key) { return vorn_hash_index_find(table, key); }

namespace {

// With impossible the caller vouches that the key is new, since a hash then generally appends
// without looking, and a second bucket for the key would arise. keep leaves the old element and
// answers null. replace_target writes through an indirect value to where it points.
enum class present { impossible, keep, replace, replace_target };

// A key as the insertions see it: how to find it and how to write it into a fresh bucket.
struct string_key {
    vorn_string* key;

    explicit string_key(vorn_string* k) : key(k) { vorn_string_hash(k); }
    vorn_hash_bucket* find(const vorn_array* table) const { return find_string(table, key); }
    // One counted key is enough to clear the static flag, and release_all then visits the keys.
    // Interned strings aren't counted and leave the flag alone.
    void store(vorn_array* table, vorn_hash_bucket* bucket) const {
        if (!key->is_interned()) {
            ++key->gc.refcount;
            table->flags &= ~HASH_FLAG_STATIC_KEYS;
        }
        bucket->h = key->h;
        bucket->key = key;
    }
};

// The string is made only in store, so finding, deleting or replacing an existing element
// allocates no key.
struct bytes_key {
    std::string_view key;
    uint64_t h;

    bytes_key(const char* bytes, size_t length) : key(bytes, length), h(vorn_hash_func(bytes, length)) {}
    vorn_hash_bucket* find(const vorn_array* table) const { return find_bytes(table, key, h); }
    void store(vorn_array* table, vorn_hash_bucket* bucket) const {
        vorn_string* s = vorn_string_init(key, is_persistent(table));
        s->h = h;
        table->flags &= ~HASH_FLAG_STATIC_KEYS;
        bucket->h = h;
        bucket->key = s;
    }
};

struct index_key {
    uint64_t key;

    vorn_hash_bucket* find(const vorn_array* table) const {
        if (!table->is_packed()) return find_index(table, key);
        return key < table->used && !table->data[key].val.is_undef() ? table->data + key : nullptr;
    }
    void store(vorn_array* table, vorn_hash_bucket* bucket) const {
        bucket->h = key;
        bucket->key = nullptr;
        // Key 7 raises next_free to at least 8. A key of -3, which arrives as a huge unsigned
        // number, leaves it, and it stops at INT64_MAX instead of overflowing.
        if (static_cast<int64_t>(key) >= table->next_free)
            table->next_free = key == INT64_MAX ? INT64_MAX : static_cast<int64_t>(key) + 1;
    }
};

// The table holds the new value before the old one goes: its destructor may run script code, which may look at the
// table, and change it, too.
template <class Key> VORN_INLINE vval* replace(vorn_array* table, vval* cell, vval value, const Key& key) {
    vval old = *cell;
    vval_move(cell, &value);
    if (!table->dtor) return cell;
    // Giving up the last reference to something counted, other than a string, may run code. cell
    // may then point into a block that is gone, so the key is looked up again, with null as the
    // result if it has vanished.
    bool may_run_code = old.is_counted() && !old.is_string() && old.counted->refcount == 1;
    table->dtor(&old);
    return VORN_UNLIKELY(may_run_code) ? value_of(key.find(table)) : cell;
}

// What to do with an element that the key has already. False: there is none.
template <present Present, class Key>
VORN_INLINE bool meet(vorn_array* table, vorn_hash_bucket* bucket, const vval& value, const Key& key, vval** result) {
    if (!bucket) return false;
    if constexpr (Present == present::keep) {
        *result = nullptr;
    } else if (Present == present::replace_target && bucket->val.is_indirect()) {
        vval* target = bucket->val.indirect;
        // The result of replace is left aside: a lookup by key would give the bucket's own value,
        // not the target.
        replace(table, target, value, key);
        *result = target;
    } else {
        *result = replace(table, &bucket->val, value, key);
    }
    return true;
}

// Doesn't look for the key. Room is made before the bucket's address is taken, as that may move
// the block, and store comes before the link, which needs the hash.
template <class Key> VORN_INLINE vval* append(vorn_array* table, const Key& key, vval value) {
    if (VORN_UNLIKELY(table->used >= table->size)) vorn_hash_do_resize(table);
    vorn_hash_bucket* bucket = table->data + table->used;
    key.store(table, bucket);
    vval_move(&bucket->val, &value);
    vorn_hash_link(table, table->used);
    ++table->used;
    ++table->count;
    return &bucket->val;
}

VORN_NOINLINE void prepare_for_strings(vorn_array* table) {
    if (table->is_initialized()) vorn_hash_packed_to_hash(table);
    else vorn_hash_real_init_mixed(table);
}

// The value comes as a copy: it may lie in the very block that growing replaces.
template <present Present, class Key> VORN_INLINE vval* put(vorn_array* table, const Key& key, vval value) {
    // Without the hash form there can't be a string key in the table yet, so after the conversion
    // the element is appended without a search.
    if (VORN_UNLIKELY((table->flags & (HASH_FLAG_PACKED | HASH_FLAG_INITIALIZED)) != HASH_FLAG_INITIALIZED)) {
        prepare_for_strings(table);
    } else if constexpr (Present != present::impossible) {
        vval* result;
        if (meet<Present>(table, key.find(table), value, key, &result)) return result;
    }
    return append(table, key, value);
}

// Wants a packed table with a block and a key from used up to size - 1. Skipped places become
// holes: with 2 used, key 5 marks 2, 3 and 4 and makes used 6.
VORN_INLINE vval* append_packed(vorn_array* table, uint64_t key, vval value) {
    for (uint32_t i = table->used; i < key; ++i) table->data[i].val.set_undef();
    vorn_hash_bucket* bucket = table->data + key;
    bucket->h = key;
    bucket->key = nullptr;
    vval_move(&bucket->val, &value);
    table->used = static_cast<uint32_t>(key) + 1;
    table->next_free = static_cast<int64_t>(key) + 1;
    ++table->count;
    return &bucket->val;
}

template <present Present> VORN_INLINE vval* put_index(vorn_array* table, uint64_t k, vval value) {
    constexpr present known = Present == present::impossible ? present::keep : Present; // where a look costs nothing
    index_key key{k};
    if (VORN_LIKELY(table->is_packed())) {
        if (k < table->used) {
            vval* result;
            if (meet<known>(table, key.find(table), value, key, &result)) return result;
            vorn_hash_packed_to_hash(table); // filling the hole would break the order
            return append(table, key, value);
        }
        if (VORN_LIKELY(k < table->size)) return append_packed(table, k, value);
        // One doubling must be enough for the key, and the table more than half full. With a size
        // of 8 and 5 elements key 12 grows it to 16; with 4 elements, or for key 16, it becomes a
        // hash.
        if (k / 2 < table->size && table->size / 2 < table->count) {
            vorn_hash_packed_grow(table);
            return append_packed(table, k, value);
        }
        // A full table is doubled in the same move, which spares append another one.
        packed_to_hash(table, table->used >= table->size ? doubled(table, 36) : table->size);
        return append(table, key, value);
    }
    if (!table->is_initialized()) {
        if (k < table->size) {
            vorn_hash_real_init_packed(table);
            return append_packed(table, k, value);
        }
        vorn_hash_real_init_mixed(table);
    } else if (Present != present::impossible || VORN_UNLIKELY(k == INT64_MAX)) {
        // The highest key is the next free one forever, also once it is taken.
        vval* result;
        if (meet<known>(table, key.find(table), value, key, &result)) return result;
    }
    return append(table, key, value);
}

VORN_INLINE vval null_value() {
    vval v{};
    v.set_null();
    return v;
}

} // namespace

// Null tells that the key exists already; the value then isn't taken and stays with the caller.
vval* vorn_hash_add(vorn_array* table, vorn_string* key, vval* value) {
    return put<present::keep>(table, string_key(key), *value);
}
vval* vorn_hash_add_new(vorn_array* table, vorn_string* key, vval* value) {
    return put<present::impossible>(table, string_key(key), *value);
}
vval* vorn_hash_update(vorn_array* table, vorn_string* key, vval* value) {
    return put<present::replace>(table, string_key(key), *value);
}
vval* vorn_hash_update_ind(vorn_array* table, vorn_string* key, vval* value) {
    return put<present::replace_target>(table, string_key(key), *value);
}
vval* vorn_hash_add_empty_element(vorn_array* table, vorn_string* key) {
    return put<present::keep>(table, string_key(key), null_value());
}
// Modes are compared as a whole, and any but the three named go to vorn_hash_update_ind.
vval* vorn_hash_add_or_update(vorn_array* table, vorn_string* key, vval* value, uint32_t mode) {
    switch (mode) {
    case HASH_ADD: return vorn_hash_add(table, key, value);
    case HASH_ADD_NEW: return vorn_hash_add_new(table, key, value);
    case HASH_UPDATE: return vorn_hash_update(table, key, value);
    default: return vorn_hash_update_ind(table, key, value);
    }
}

vval* vorn_hash_str_add(vorn_array* table, const char* key, size_t length, vval* value) {
    return put<present::keep>(table, bytes_key(key, length), *value);
}
vval* vorn_hash_str_add_new(vorn_array* table, const char* key, size_t length, vval* value) {
    return put<present::impossible>(table, bytes_key(key, length), *value);
}
vval* vorn_hash_str_update(vorn_array* table, const char* key, size_t length, vval* value) {
    return put<present::replace>(table, bytes_key(key, length), *value);
}
vval* vorn_hash_str_update_ind(vorn_array* table, const char* key, size_t length, vval* value) {
    return put<present::replace_target>(table, bytes_key(key, length), *value);
}
vval* vorn_hash_str_add_empty_element(vorn_array* table, const char* key, size_t length) {
    return put<present::keep>(table, bytes_key(key, length), null_value());
}
vval* vorn_hash_str_add_or_update(vorn_array* table, const char* key, size_t length, vval* value, uint32_t mode) {
    switch (mode) {
    case HASH_ADD: return vorn_hash_str_add(table, key, length, value);
    case HASH_ADD_NEW: return vorn_hash_str_add_new(table, key, length, value);
    case HASH_UPDATE: return vorn_hash_str_update(table, key, length, value);
    default: return vorn_hash_str_update_ind(table, key, length, value);
    }
}

vval* vorn_hash_index_add(vorn_array* table, uint64_t key, vval* value) {
    return put_index<present::keep>(table, key, *value);
}
vval* vorn_hash_index_add_new(vorn_array* table, uint64_t key, vval* value) {
    return put_index<present::impossible>(table, key, *value);
}
vval* vorn_hash_index_update(vorn_array* table, uint64_t key, vval* value) {
    return put_index<present::replace>(table, key, *value);
}
vval* vorn_hash_index_add_empty_element(vorn_array* table, uint64_t key) {
    return put_index<present::keep>(table, key, null_value());
}
// Once INT64_MAX is taken there is no next key, and the result is null.
vval* vorn_hash_next_index_insert(vorn_array* table, vval* value) {
    return put_index<present::keep>(table, table->next_free, *value);
}
vval* vorn_hash_next_index_insert_new(vorn_array* table, vval* value) {
    return put_index<present::impossible>(table, table->next_free, *value);
}
void vorn_hash_append_slow(vorn_array* table, vval value) { vorn_hash_next_index_insert_new(table, &value); }
// Add-new has to come together with HASH_ADD here, unlike in the string versions. The modes with
// HASH_ADD_NEXT ignore key.
vval* vorn_hash_index_add_or_update(vorn_array* table, uint64_t key, vval* value, uint32_t mode) {
    switch (mode) {
    case HASH_ADD: return vorn_hash_index_add(table, key, value);
    case HASH_ADD | HASH_ADD_NEW: return vorn_hash_index_add_new(table, key, value);
    case HASH_ADD | HASH_ADD_NEXT: return vorn_hash_next_index_insert(table, value);
    case HASH_ADD | HASH_ADD_NEW | HASH_ADD_NEXT: return vorn_hash_next_index_insert_new(table, value);
    default: return vorn_hash_index_update(table, key, value);
    }
}

// link points at whatever names the bucket, the slot or a newer bucket's val.next, so the head of
// a chain needs no case of its own. The bucket must be in its chain, as the walk has no other end.
static void unlink_bucket(vorn_array* table, uint32_t index) {
    uint32_t* link = &vorn_hash_slot(table, table->data[index].h);
    while (*link != index) link = &table->data[*link].val.next;
    *link = table->data[index].val.next;
}

static void delete_at(vorn_array* table, uint32_t index) {
    vorn_hash_bucket* data = table->data;
    vorn_hash_bucket* bucket = data + index;
    if (!table->is_packed()) unlink_bucket(table, index);
    --table->count;
    // Positions on this element go to the next one, or to used if there is none. The walk over
    // holes is left out when no position needs it.
    if (table->internal_pointer == index || table->iterator_count) {
        uint32_t next = index + 1;
        while (next < table->used && data[next].val.is_undef()) ++next;
        if (table->internal_pointer == index) table->internal_pointer = next;
        if (table->iterator_count) _vorn_hash_iterators_update(table, index, next);
    }
    // Holes before the last element are given up along with it: in A, hole, C, deleting C leaves
    // used at 1.
    if (index == table->used - 1) {
        uint32_t used = index;
        while (used > 0 && data[used - 1].val.is_undef()) --used;
        table->used = used;
        table->internal_pointer = std::min(table->internal_pointer, used);
        if (table->iterator_count) vorn_hash_iterators_clamp(table);
    }

    // Copies are taken because a destructor may cause the bucket to be overwritten or its block to
    // be freed; the table isn't touched here once the destructor has started.
    vorn_string* key = bucket->key;
    vval old = bucket->val;
    bucket->val.set_undef(); // gone before its destructor looks for it
    vorn_string_release_maybe(key);
    if (table->dtor) table->dtor(&old);
}

static int delete_found(vorn_array* table, vorn_hash_bucket* bucket) {
    if (!bucket) return FAILURE;
    delete_at(table, bucket - table->data);
    return SUCCESS;
}

// An indirect element has its value elsewhere. Deletion undefines it there and keeps the bucket,
// its key and the count, and the flag records that. A target already undefined counts as missing.
static int delete_found_ind(vorn_array* table, vorn_hash_bucket* bucket) {
    if (!bucket || !bucket->val.is_indirect()) return delete_found(table, bucket);
    vval* target = bucket->val.indirect;
    if (target->is_undef()) return FAILURE;
    vval old = *target;
    target->set_undef();
    table->flags |= HASH_FLAG_HAS_EMPTY_IND;
    if (table->dtor) table->dtor(&old);
    return SUCCESS;
}

// The bucket must lie in the table's present block, as its index comes from the distance.
void vorn_hash_del_bucket(vorn_array* table, vorn_hash_bucket* bucket) { delete_at(table, bucket - table->data); }

int vorn_hash_del(vorn_array* table, vorn_string* key) { return delete_found(table, string_key(key).find(table)); }
int vorn_hash_str_del(vorn_array* table, const char* key, size_t length) {
    return delete_found(table, bytes_key(key, length).find(table));
}
int vorn_hash_index_del(vorn_array* table, uint64_t key) { return delete_found(table, index_key{key}.find(table)); }
int vorn_hash_del_ind(vorn_array* table, vorn_string* key) {
    return delete_found_ind(table, string_key(key).find(table));
}
int vorn_hash_str_del_ind(vorn_array* table, const char* key, size_t length) {
    return delete_found_ind(table, bytes_key(key, length).find(table));
}

static bool has_dynamic_keys(const vorn_array* table) {
    return !(table->flags & (HASH_FLAG_PACKED | HASH_FLAG_STATIC_KEYS));
}

// Releases values by the given function (null: not at all) and the keys that need it.
template <class Release>
VORN_INLINE static void release_buckets(vorn_hash_bucket* bucket, uint32_t used, bool keys, Release release) {
    // Works from the pointer and number it was given and reads the key after the value's release,
    // so the block has to outlive the loop.
    for (vorn_hash_bucket* end = bucket + used; bucket != end; ++bucket) {
        if (bucket->val.is_undef()) continue;
        release(&bucket->val);
        if (keys) vorn_string_release_maybe(bucket->key);
    }
}

static void release_all(vorn_array* table, vorn_hash_bucket* data, uint32_t used) {
    bool keys = has_dynamic_keys(table);
    if (table->dtor == vval_ptr_dtor) release_buckets(data, used, keys, [](vval* value) { vval_release(value); });
    else if (vorn_dtor_func dtor = table->dtor) release_buckets(data, used, keys, dtor);
    else if (keys) release_buckets(data, used, true, [](vval*) {});
}

static void end_storage(vorn_array* table) {
    if (table->iterator_count) vorn_hash_iterators_remove(table);
    // Without a block of its own the table's data points at the shared constant slots, which
    // mustn't be freed.
    if (table->is_initialized()) free_block(table);
}

// The record stays the caller's and isn't reset, so it needs _vorn_hash_init before further use.
void vorn_hash_destroy(vorn_array* table) {
    release_all(table, table->data, table->used);
    end_storage(table);
}

// Frees the record too, so this is for tables that came from emalloc, such as those of
// _vorn_new_array.
void vorn_array_destroy(vorn_array* table) {
    gc_forget(&table->gc);
    table->gc.type_word = VVAL_NULL; // a cycle may lead here again: nothing happens then
    release_all(table, table->data, table->used);
    end_storage(table);
    efree_sized<sizeof(vorn_array)>(table);
}

// Empties the table first and keeps its block aside meanwhile: a destructor may look at the table or fill it anew.
template <class Release> static void clean(vorn_array* table, Release release) {
    uint32_t used = table->used;
    table->used = table->count = 0;
    table->next_free = 0;
    table->internal_pointer = 0;
    if (used == 0) return;

    vorn_array old = *table;
    table->flags &= ~(HASH_FLAG_PACKED | HASH_FLAG_INITIALIZED | HASH_FLAG_HAS_EMPTY_IND);
    table->mask = VORN_HASH_MIN_MASK;
    table->data = no_storage();
    // The copy was made after used became 0, so the old number goes along as an argument.
    release(&old, used);

    // If a destructor has filled the table anew, it keeps its new block and the old one goes.
    // Otherwise the old block comes back for reuse, with its slots emptied if it has chains.
    if (table->is_initialized()) {
        free_block(&old);
    } else {
        table->flags = old.flags;
        table->mask = old.mask;
        table->data = old.data;
        table->size = old.size;
        if (!old.is_packed()) clear_slots(table);
    }
}

void vorn_hash_clean(vorn_array* table) {
    clean(table, [](vorn_array* old, uint32_t used) { release_all(old, old->data, used); });
}

// Releases values with vval_release whatever dtor the table names.
void vorn_symtable_clean(vorn_array* table) {
    clean(table, [](vorn_array* old, uint32_t used) {
        release_buckets(old->data, used, has_dynamic_keys(old), [](vval* value) { vval_release(value); });
    });
}

// Deletes one by one, so each destructor finds a working table without the elements already gone.
// used and data are read anew in each round, since deleting may change them.
void vorn_hash_graceful_destroy(vorn_array* table) {
    for (uint32_t i = 0; i < table->used; ++i)
        if (!table->data[i].val.is_undef()) delete_at(table, i);
    end_storage(table);
}

// Goes from last to first. The test against used is needed because one deletion may cut off
// several places, holes before the last element included.
void vorn_hash_graceful_reverse_destroy(vorn_array* table) {
    for (uint32_t i = table->used; i-- > 0;)
        if (i < table->used && !table->data[i].val.is_undef()) delete_at(table, i);
    end_storage(table);
}
