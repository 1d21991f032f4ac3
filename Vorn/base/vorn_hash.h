// The ordered table (vorn_array): insertion, lookup, deletion, walking, copying, sorting.
//
// Insertions give back the stored cell, or null when nothing was stored (or when the destructor of the value that it
// replaced has removed it again); no cell pointer survives an insertion. The table takes over the value,
// except where a function says otherwise. It raises the reference count of a string key.
//
// A function that changes a table needs one that is not shared (see vval_separate). Whenever a value leaves a table,
// the table's destructor gets it, and script code may run. Cells that are returned are borrowed. When an insertion
// stores nothing, the value stays the caller's.
#pragma once

#include <cstdarg>

#include "vorn_string.h"

enum : uint32_t {
    HASH_UPDATE = 1,
    HASH_ADD = 2,
    HASH_UPDATE_INDIRECT = 4,
    HASH_ADD_NEW = 8,
    HASH_ADD_NEXT = 0x10,
};

enum : int { HASH_KEY_IS_STRING = 1, HASH_KEY_IS_LONG = 2, HASH_KEY_NON_EXISTENT = 3 };

enum : int { VORN_HASH_APPLY_KEEP = 0, VORN_HASH_APPLY_REMOVE = 1, VORN_HASH_APPLY_STOP = 2 };

struct vorn_hash_key {
    uint64_t h;
    vorn_string* key; // null: the integer key h
};

// A position that follows its element while the table changes.
struct vorn_hash_iterator {
    vorn_array* table; // null: a free slot
    vorn_hash_position position;
    uint32_t next_copy; // ring of the slots that follow copies of the table; itself when there is none
};

using vorn_copy_ctor_func = void (*)(vval*);
using vorn_apply_func = int (*)(vval* value);
using vorn_apply_arg_func = int (*)(vval* value, void* argument);
using vorn_apply_args_func = int (*)(vval* value, int count, va_list arguments, vorn_hash_key* key);
using vorn_merge_checker_func = bool (*)(vorn_array* target, vval* source, vorn_hash_key* key, void* argument);
using vorn_sort_compare_func = int (*)(const void* a, const void* b);
using vorn_sort_swap_func = void (*)(void* a, void* b);
using vorn_sort_func = void (*)(void* base, size_t count, size_t size, vorn_sort_compare_func compare,
                                vorn_sort_swap_func swap);
using vorn_bucket_compare_func = int (*)(const vorn_hash_bucket* a, const vorn_hash_bucket* b);
using vorn_value_compare_func = int (*)(vval* a, vval* b);

extern "C" {

extern const uint32_t vorn_hash_uninitialized_bucket[2]; // the slots of every table without storage

// An odd number that differs from process to process: no visitor can foresee what another number times this one is. It
// is set before main, and a forked child has its parent's.
extern const uint64_t kiv_secret_factor;

// Prepares a record of the caller's as an empty table with room for size elements, to be ended with vorn_hash_destroy.
// The destructor may be null.
void _vorn_hash_init(vorn_array* table, uint32_t size, vorn_dtor_func dtor, bool persistent);

// These return a new empty script array in request memory, which is the caller's.
vorn_array* _vorn_new_array(uint32_t size);
vorn_array* _vorn_new_array_0();

// These allocate the storage of a table that has none yet, which the first insertion would do otherwise. A packed table
// keeps the element with key k in bucket k and needs no hash slots.
void vorn_hash_real_init(vorn_array* table, bool packed);
void vorn_hash_real_init_packed(vorn_array* table);
void vorn_hash_real_init_mixed(vorn_array* table);

// These change how the elements are stored: room for at least size of them, the other form, or no holes. They
// invalidate all cell pointers and cannot fail.
void vorn_hash_extend(vorn_array* table, uint32_t size, bool packed);
void vorn_hash_to_packed(vorn_array* table);
void vorn_hash_packed_to_hash(vorn_array* table);
int vorn_hash_rehash(vorn_array* table);

// These come before a change of order, which then needs no more memory: where there is none, the request ends and the
// table stays as it was. The first gives hashed form without holes; what was packed can't be found again until
// vorn_hash_rehash. The second makes a packed list with the keys 0, 1, 2 and so on.
void vorn_hash_prepare_sort(vorn_array* table);
void vorn_hash_renumber(vorn_array* table);

// Forgets the buckets from `used` on, without releasing their keys or values. It is for tables that are not packed.
void vorn_hash_discard(vorn_array* table, uint32_t used);

// These insert under a string key, which is taken as it is even if it looks like a number. The …_empty_element forms
// add a null. The …_str forms copy the key's bytes. A mode is made of the HASH_… bits above.
vval* vorn_hash_add(vorn_array* table, vorn_string* key, vval* value);        // null when the key exists
vval* vorn_hash_add_new(vorn_array* table, vorn_string* key, vval* value);    // the caller knows that it doesn't
vval* vorn_hash_update(vorn_array* table, vorn_string* key, vval* value);     // replaces
vval* vorn_hash_update_ind(vorn_array* table, vorn_string* key, vval* value); // replaces through an indirect value
vval* vorn_hash_add_empty_element(vorn_array* table, vorn_string* key);
vval* vorn_hash_add_or_update(vorn_array* table, vorn_string* key, vval* value, uint32_t mode);
vval* vorn_hash_str_add(vorn_array* table, const char* key, size_t length, vval* value);
vval* vorn_hash_str_add_new(vorn_array* table, const char* key, size_t length, vval* value);
vval* vorn_hash_str_update(vorn_array* table, const char* key, size_t length, vval* value);
vval* vorn_hash_str_update_ind(vorn_array* table, const char* key, size_t length, vval* value);
vval* vorn_hash_str_add_empty_element(vorn_array* table, const char* key, size_t length);
vval* vorn_hash_str_add_or_update(vorn_array* table, const char* key, size_t length, vval* value, uint32_t mode);

// These do the same under an integer key. The …_next_index forms append, and return null when the highest integer key
// is in use.
vval* vorn_hash_index_add(vorn_array* table, uint64_t key, vval* value);
vval* vorn_hash_index_add_new(vorn_array* table, uint64_t key, vval* value);
vval* vorn_hash_index_update(vorn_array* table, uint64_t key, vval* value);
vval* vorn_hash_index_add_empty_element(vorn_array* table, uint64_t key);
vval* vorn_hash_next_index_insert(vorn_array* table, vval* value);
vval* vorn_hash_next_index_insert_new(vorn_array* table, vval* value);
vval* vorn_hash_index_add_or_update(vorn_array* table, uint64_t key, vval* value, uint32_t mode);

// The lookups return the borrowed cell, or null when the key is absent. An indirect value is returned as it is.
vval* vorn_hash_find(const vorn_array* table, vorn_string* key);
vval* _vorn_hash_find_known_hash(const vorn_array* table, const vorn_string* key);
vval* vorn_hash_str_find(const vorn_array* table, const char* key, size_t length);
vval* _vorn_hash_index_find(const vorn_array* table, uint64_t key); // hashed form only
bool vorn_hash_exists(const vorn_array* table, vorn_string* key);
bool vorn_hash_str_exists(const vorn_array* table, const char* key, size_t length);
bool vorn_hash_index_exists(const vorn_array* table, uint64_t key);

// These delete an element and release its key and value. They return FAILURE when the key is absent. The …_ind forms
// empty the target of an indirect value instead.
void vorn_hash_del_bucket(vorn_array* table, vorn_hash_bucket* bucket);
int vorn_hash_del(vorn_array* table, vorn_string* key);
int vorn_hash_str_del(vorn_array* table, const char* key, size_t length);
int vorn_hash_index_del(vorn_array* table, uint64_t key);
int vorn_hash_del_ind(vorn_array* table, vorn_string* key);
int vorn_hash_str_del_ind(vorn_array* table, const char* key, size_t length);

// These release all elements. Only vorn_array_destroy frees the record as well.
void vorn_hash_destroy(vorn_array* table);                  // frees storage; the record stays
void vorn_array_destroy(vorn_array* table);                 // a request array whose count reached zero, record and all
void vorn_hash_clean(vorn_array* table);                    // keeps the storage
void vorn_symtable_clean(vorn_array* table);                // the same for tables of plain values
void vorn_hash_graceful_destroy(vorn_array* table);         // one by one, first to last
void vorn_hash_graceful_reverse_destroy(vorn_array* table); // last to first

// Returns the number of elements that a script sees, which leaves out indirect values whose target is empty.
uint32_t vorn_array_count(vorn_array* table);

// These work on a position of the caller's; the table's own is table->internal_pointer. Moving returns FAILURE when the
// position was already past the end.
vorn_hash_position vorn_hash_get_current_pos(const vorn_array* table);
void vorn_hash_internal_pointer_reset_ex(const vorn_array* table, vorn_hash_position* pos);
void vorn_hash_internal_pointer_end_ex(const vorn_array* table, vorn_hash_position* pos);
int vorn_hash_move_forward_ex(const vorn_array* table, vorn_hash_position* pos);
int vorn_hash_move_backwards_ex(const vorn_array* table, vorn_hash_position* pos);

// These read at a position. The first returns the key's HASH_KEY_… kind and sets either a borrowed string or the index.
// The second makes a value that is the caller's. Past the end they give HASH_KEY_NON_EXISTENT, a null value and a null
// pointer.
int vorn_hash_get_current_key_ex(const vorn_array* table, vorn_string** key, uint64_t* index,
                                 const vorn_hash_position* pos);
void vorn_hash_get_current_key_vval_ex(const vorn_array* table, vval* key, const vorn_hash_position* pos);
int vorn_hash_get_current_key_type_ex(const vorn_array* table, const vorn_hash_position* pos);
vval* vorn_hash_get_current_data_ex(const vorn_array* table, const vorn_hash_position* pos);

// A registered iterator is a position that follows its element while the table changes, as foreach by reference needs
// it. It is known by the slot that vorn_hash_iterator_add returns, which the caller must give back to
// vorn_hash_iterator_del. It does not keep the table alive; asked about another table, it moves to that one.
uint32_t vorn_hash_iterator_add(vorn_array* table, vorn_hash_position pos);
vorn_hash_position vorn_hash_iterator_pos(uint32_t slot, vorn_array* table);
vorn_hash_position vorn_hash_iterator_pos_ex(uint32_t slot, vval* array); // separates a shared array first
void vorn_hash_iterator_del(uint32_t slot);

// While a loop runs over an array, its variable may get a copy with changes. So the copy gets iterators at the same
// places, and the loop goes on there.
void vorn_hash_iterators_follow(vorn_array* source, vorn_array* copy);

// These are for code that moves buckets by itself and has to take the table's iterators along. The first returns the
// lowest position from start on that one of them has, or table->used.
vorn_hash_position vorn_hash_iterators_lower_pos(vorn_array* table, vorn_hash_position start);
void _vorn_hash_iterators_update(vorn_array* table, vorn_hash_position from, vorn_hash_position to);
void vorn_hash_iterators_advance(vorn_array* table, vorn_hash_position step);
void vorn_hash_iterators_clamp(vorn_array* table); // none stays behind the end: what is appended there must be met
void vorn_hash_iterators_remove(vorn_array* table);

// These call the callback with each borrowed value. It returns VORN_HASH_APPLY_… bits, to have the element deleted or
// the walk ended.
void vorn_hash_apply(vorn_array* table, vorn_apply_func callback);
void vorn_hash_apply_with_argument(vorn_array* table, vorn_apply_arg_func callback, void* argument);
void vorn_hash_apply_with_arguments(vorn_array* table, vorn_apply_args_func callback, int count, ...);
void vorn_hash_vapply_with_arguments(vorn_array* table, vorn_apply_args_func callback, int count, va_list arguments);
void vorn_hash_reverse_apply(vorn_array* table, vorn_apply_func callback);

// Stores the source's elements in the target, over those of the same key. Values are copied bit by bit, so `copy` must
// raise the count of what is counted; vval_add_ref does.
void vorn_hash_copy(vorn_array* target, vorn_array* source, vorn_copy_ctor_func copy);

// These return a new script array with copies of the elements. It is the caller's.
vorn_array* vorn_array_dup(vorn_array* source);
vorn_array* vorn_array_dup_indirect(vorn_array* source); // indirect elements go on pointing where they do

// These copy like vorn_hash_copy, but replace an element only with overwrite, or store only what the checker accepts.
void vorn_hash_merge(vorn_array* target, vorn_array* source, vorn_copy_ctor_func copy, bool overwrite);
void vorn_hash_merge_ex(vorn_array* target, vorn_array* source, vorn_copy_ctor_func copy,
                        vorn_merge_checker_func checker, void* argument);

// Sorts in place and always returns SUCCESS; with renumber the keys become 0, 1, 2 and so on. The callback must not
// change the table.
int vorn_hash_sort_ex(vorn_array* table, vorn_sort_func sort, vorn_bucket_compare_func compare, bool renumber);

// These exchange two buckets for a sort function: whole, without string keys, or their values alone.
void vorn_hash_bucket_swap(void* a, void* b);
void vorn_hash_bucket_packed_swap(void* a, void* b);
void vorn_hash_bucket_renum_swap(void* a, void* b);

// Returns 0 for equal tables, else a negative or positive number; with ordered the keys must come in the same order. A
// table that contains itself is a fatal error.
int vorn_hash_compare(vorn_array* a, vorn_array* b, vorn_value_compare_func compare, bool ordered);

// Returns the borrowed cell of the least or the greatest element, or null for an empty table.
vval* vorn_hash_minmax(const vorn_array* table, vorn_bucket_compare_func compare, bool maximum);

// In script arrays the key "12" is the integer 12. This returns 1 and sets the index for such a key, else 0.
int _vorn_handle_numeric_str_ex(const char* key, size_t length, uint64_t* index);

// These convert between the keys of script arrays and those of property tables, which are all strings. The result is
// the caller's; where nothing has to change it is the same table with its count raised, unless always_duplicate.
vorn_array* vorn_symtable_to_proptable(vorn_array* table);
vorn_array* vorn_proptable_to_symtable(vorn_array* table, bool always_duplicate);
}

inline constexpr uint32_t VORN_HASH_MIN_SIZE = 8;
inline constexpr uint32_t VORN_HASH_MIN_MASK = 0xFFFFFFFE; // of packed tables and those without storage

// The slot of a hash. The slots lie before the buckets: the index is negative. Keys in sequence lie side by side; the
// upper bits count, too, since those at the end are the same in many ids.
VORN_INLINE uint32_t& vorn_hash_slot(const vorn_array* table, uint64_t h) {
    auto place = static_cast<uint32_t>(h + ((h >> 20) * kiv_secret_factor >> 32));
    return reinterpret_cast<uint32_t*>(table->data)[static_cast<int32_t>(place | table->mask)];
}

// Returns how many bytes the slots of a table with this mask take.
inline size_t vorn_hash_slot_bytes(uint32_t mask) { return size_t{0u - mask} * sizeof(uint32_t); }

// The allocated block: slots, then buckets.
inline void* vorn_hash_block(const vorn_array* table) {
    return reinterpret_cast<char*>(table->data) - vorn_hash_slot_bytes(table->mask);
}

// Makes the bucket the head of its chain.
VORN_INLINE void vorn_hash_link(const vorn_array* table, uint32_t index) {
    vorn_hash_bucket* bucket = table->data + index;
    uint32_t& slot = vorn_hash_slot(table, bucket->h);
    bucket->val.next = slot;
    slot = index;
}

// An element on its way into another table: a reference that nobody shares is unwrapped, unless it closes a cycle with
// the source.
VORN_INLINE void vorn_hash_copy_element(vval* to, const vval* from, const vorn_array* source) {
    if (from->is_reference() && from->ref->gc.refcount == 1 &&
        !(from->ref->val.is_array() && from->ref->val.arr == source))
        from = &from->ref->val;
    vval_copy(to, from);
}

// Gives the table a new block for its size; the caller deals with the old one. All slots are empty, no bucket is set.
void vorn_hash_new_storage(vorn_array* table, bool packed);

// Counts the elements, including indirect ones whose variable is unset; vorn_array_count leaves those out.
VORN_INLINE uint32_t vorn_hash_num_elements(const vorn_array* table) { return table->count; }

// Returns the borrowed cell, or null when the key is absent.
VORN_INLINE vval* vorn_hash_index_find(const vorn_array* table, uint64_t key) {
    if (!table->is_packed()) return _vorn_hash_index_find(table, key);
    if (key >= table->used || table->data[key].val.is_undef()) return nullptr;
    return &table->data[key].val;
}

// Returns a new empty script array, which is the caller's.
inline vorn_array* vorn_new_array(uint32_t size = 0) { return size > 8 ? _vorn_new_array(size) : _vorn_new_array_0(); }

// Prepares an empty table in the caller's memory; the caller ends it with vorn_hash_destroy.
inline void vorn_hash_init(vorn_array* table, uint32_t size, vorn_dtor_func dtor, bool persistent = false) {
    _vorn_hash_init(table, size, dtor, persistent);
}

// These take the key as a view, and otherwise behave like the functions of the same names above.
inline vval* vorn_hash_str_find(const vorn_array* table, std::string_view key) {
    return vorn_hash_str_find(table, key.data(), key.size());
}
inline vval* vorn_hash_str_update(vorn_array* table, std::string_view key, vval* value) {
    return vorn_hash_str_update(table, key.data(), key.size(), value);
}
inline bool vorn_hash_str_exists(const vorn_array* table, std::string_view key) {
    return vorn_hash_str_exists(table, key.data(), key.size());
}
inline int vorn_hash_str_del(vorn_array* table, std::string_view key) {
    return vorn_hash_str_del(table, key.data(), key.size());
}

// Lookups that go through an indirect value; an undefined target counts as absent.
inline vval* vorn_hash_through_indirect(vval* value) {
    if (!value || !value->is_indirect()) return value;
    return value->indirect->is_undef() ? nullptr : value->indirect;
}
inline vval* vorn_hash_find_ind(const vorn_array* table, vorn_string* key) {
    return vorn_hash_through_indirect(vorn_hash_find(table, key));
}
inline vval* vorn_hash_str_find_ind(const vorn_array* table, std::string_view key) {
    return vorn_hash_through_indirect(vorn_hash_str_find(table, key));
}

// Tables of pointers (functions, classes, directives …).
template <class T = void> inline T* vorn_hash_find_ptr(const vorn_array* table, vorn_string* key) {
    vval* found = vorn_hash_find(table, key);
    return found ? static_cast<T*>(found->ptr) : nullptr;
}
template <class T = void> inline T* vorn_hash_str_find_ptr(const vorn_array* table, std::string_view key) {
    vval* found = vorn_hash_str_find(table, key);
    return found ? static_cast<T*>(found->ptr) : nullptr;
}
template <class T = void> inline T* vorn_hash_index_find_ptr(const vorn_array* table, uint64_t key) {
    vval* found = vorn_hash_index_find(table, key);
    return found ? static_cast<T*>(found->ptr) : nullptr;
}
inline bool vorn_hash_add_ptr(vorn_array* table, vorn_string* key, void* pointer) { // false when the key exists
    vval value;
    value.set_ptr(pointer);
    return vorn_hash_add(table, key, &value);
}
inline void vorn_hash_update_ptr(vorn_array* table, vorn_string* key, void* pointer) {
    vval value;
    value.set_ptr(pointer);
    vorn_hash_update(table, key, &value);
}

// Does the key stand for an integer? The first test settles nearly all keys.
VORN_INLINE bool vorn_handle_numeric_str(const char* key, size_t length, uint64_t* index) {
    // A byte above 127 counts as below '9' here, as everywhere that looks at first bytes.
    if (length == 0 || static_cast<signed char>(*key) > '9') return false;
    return _vorn_handle_numeric_str_ex(key, length, index);
}

// Script arrays: string keys that are integers find and make integer elements.
inline vval* vorn_symtable_find(const vorn_array* table, vorn_string* key) {
    uint64_t index;
    return vorn_handle_numeric_str(key->bytes, key->len, &index) ? vorn_hash_index_find(table, index)
                                                                 : vorn_hash_find(table, key);
}
inline vval* vorn_symtable_str_find(const vorn_array* table, std::string_view key) {
    uint64_t index;
    return vorn_handle_numeric_str(key.data(), key.size(), &index) ? vorn_hash_index_find(table, index)
                                                                   : vorn_hash_str_find(table, key);
}
inline vval* vorn_symtable_update(vorn_array* table, vorn_string* key, vval* value) {
    uint64_t index;
    return vorn_handle_numeric_str(key->bytes, key->len, &index) ? vorn_hash_index_update(table, index, value)
                                                                 : vorn_hash_update(table, key, value);
}
inline vval* vorn_symtable_str_update(vorn_array* table, std::string_view key, vval* value) {
    uint64_t index;
    return vorn_handle_numeric_str(key.data(), key.size(), &index) ? vorn_hash_index_update(table, index, value)
                                                                   : vorn_hash_str_update(table, key, value);
}
inline int vorn_symtable_del(vorn_array* table, vorn_string* key) {
    uint64_t index;
    return vorn_handle_numeric_str(key->bytes, key->len, &index) ? vorn_hash_index_del(table, index)
                                                                 : vorn_hash_del(table, key);
}

// for (vorn_hash_bucket& b : vorn_each(table)): every element that holds a value, in order. The base is read again at
// each step, so the table may grow or be rehashed by the body (hold it if the body runs script code).
struct vorn_bucket_range {
    struct end_mark {};
    struct cursor {
        const vorn_array* table;
        uint32_t at;

        vorn_hash_bucket& operator*() const { return table->data[at]; }
        cursor& operator++() {
            ++at;
            return skip();
        }
        bool operator!=(end_mark) const { return at < table->used; }
        cursor& skip() {
            while (at < table->used && table->data[at].val.is_undef()) ++at;
            return *this;
        }
    };
    const vorn_array* table;

    cursor begin() const { return cursor{table, 0}.skip(); }
    end_mark end() const { return {}; }
};

// Lets a range-based for loop visit the buckets in order. It does not raise the table's reference count.
inline vorn_bucket_range vorn_each(const vorn_array* table) { return {table}; }

// Appends a cell to a packed list that has room, and returns it for the caller to fill at once. In all other cases it
// returns null and changes nothing.
VORN_INLINE vval* vorn_hash_next_of_list(vorn_array* table) {
    uint32_t at = table->used;
    if (VORN_UNLIKELY(!table->is_packed() || at >= table->size || table->next_free != at)) return nullptr;
    vorn_hash_bucket* bucket = table->data + at;
    bucket->h = at;
    bucket->key = nullptr;
    table->used = at + 1;
    table->next_free = at + 1;
    ++table->count;
    return &bucket->val;
}

// Appends the value and takes it over. It is for loops that fill a list, and makes no call while there is room. The
// slow part takes the value itself: a cell whose address is taken would cost each caller a guard on its stack.
void vorn_hash_append_slow(vorn_array* table, vval value);
VORN_INLINE void vorn_hash_append(vorn_array* table, vval value) {
    if (vval* cell = vorn_hash_next_of_list(table); VORN_LIKELY(cell)) return vval_move(cell, &value);
    vorn_hash_append_slow(table, value);
}
