// Elements of arrays and bytes of strings: how an index becomes a key or an offset, and what is reported on the way.
#pragma once

#include "place.h"

// Lookups on fast paths: no call; null also for what only a slow part can tell.

VORN_INLINE vval* vm_peek_index(const vorn_array* array, int64_t index) {
    auto key = static_cast<uint64_t>(index);
    if (VORN_LIKELY(array->is_packed())) {
        if (VORN_UNLIKELY(key >= array->used)) return nullptr;
        vval* value = &array->data[key].val;
        return VORN_LIKELY(!value->is_undef()) ? value : nullptr;
    }
    for (uint32_t i = vorn_hash_slot(array, key); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = array->data + i;
        if (VORN_LIKELY(bucket->h == key && !bucket->key)) return &bucket->val;
        i = bucket->val.next;
    }
    return nullptr;
}

// By address: the same interned string was used to store the element. Keys never stand for integers, so the name isn't
// tested for that. `unsure`: another string with this hash is there.
VORN_INLINE vval* vm_peek_name(const vorn_array* array, const vorn_string* name, bool* unsure) {
    for (uint32_t i = vorn_hash_slot(array, name->h); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = array->data + i;
        if (VORN_LIKELY(bucket->key == name)) return &bucket->val;
        if (bucket->h == name->h) *unsure = true;
        i = bucket->val.next;
    }
    return nullptr;
}

// The first `length` bytes, 1 to 8 of them. A string's block goes on to the next multiple of 8, so whole words can be
// read.
VORN_INLINE bool vm_same_word(const char* a, const char* b, size_t length) {
    uint64_t v, w;
    std::memcpy(&v, a, 8);
    std::memcpy(&w, b, 8);
    return (v ^ w) << (64 - 8 * length) == 0;
}

// For a string that isn't interned and has its hash from an earlier use: by its address, or by its text if that is
// short.
VORN_INLINE vval* vm_peek_text(const vorn_array* array, const vorn_string* name) {
    if (!name->h) return nullptr;
    for (uint32_t i = vorn_hash_slot(array, name->h); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = array->data + i;
        if (VORN_LIKELY(bucket->h == name->h)) {
            const vorn_string* key = bucket->key;
            bool same = key == name || (key && key->len == name->len && key->len - 1 < 8 &&
                                        vm_same_word(key->bytes, name->bytes, key->len));
            return same ? &bucket->val : nullptr;
        }
        i = bucket->val.next;
    }
    return nullptr;
}

// Finds nothing for an index that would have to be released. Without an element, `unsure` says whether there may be one
// all the same.
template <Kind K> VORN_INLINE vval* vm_peek(const vorn_array* array, const vval* index, bool* unsure) {
    *unsure = false;
    if (K == Kind::Const ? index->is_long() : VORN_LIKELY(index->is_long())) return vm_peek_index(array, index->num);
    bool interned = index->tag_word == VVAL_STRING;
    *unsure = !interned || K != Kind::Const; // literals that stand for integers have become one
    if (VORN_LIKELY(interned)) return vm_peek_name(array, index->str, unsure);
    return K == Kind::Cv && index->is_string() ? vm_peek_text(array, index->str) : nullptr;
}
template <Kind K> VORN_INLINE vval* vm_peek(const vorn_array* array, const vval* index) {
    bool unsure;
    return vm_peek<K>(array, index, &unsure);
}

// The cell of a new element under a literal name, already counted in: the caller fills it at once. Null: there is no
// room, or perhaps such an element.
VORN_INLINE vval* vm_next_by_name(vorn_array* array, vorn_string* name) {
    uint32_t at = array->used;
    constexpr uint8_t form = HASH_FLAG_PACKED | HASH_FLAG_INITIALIZED;
    if (VORN_UNLIKELY((array->flags & form) != HASH_FLAG_INITIALIZED || at >= array->size)) return nullptr;
    if (VORN_UNLIKELY(!name->is_interned())) return nullptr; // its holder would have to be counted
    uint32_t* slot = &vorn_hash_slot(array, name->h);
    for (uint32_t i = *slot; i != VORN_INVALID_INDEX; i = array->data[i].val.next)
        if (array->data[i].h == name->h) return nullptr;
    vorn_hash_bucket* bucket = array->data + at;
    bucket->h = name->h;
    bucket->key = name;
    bucket->val.next = *slot;
    *slot = at;
    array->used = at + 1;
    ++array->count;
    return &bucket->val;
}

// By text, for slow parts.
VORN_INLINE bool vm_same_text(const vorn_string* a, const vorn_string* b) {
    if (a->len != b->len) return false;
    const char *x = a->bytes, *y = b->bytes;
    size_t left = a->len;
    for (; VORN_UNLIKELY(left > 8); left -= 8, x += 8, y += 8)
        if (!vm_same_word(x, y, 8)) return false;
    return !left || vm_same_word(x, y, left);
}
// For any string; null: there is no such element. Those that may stand for an integer are left to a function of their
// own, since the place for that integer would cost each caller a guard on its stack.
vval* vm_find_by_digits(const vorn_array* array, vorn_string* name);
VORN_INLINE vval* vm_find_by_text(const vorn_array* array, vorn_string* name) {
    if (VORN_UNLIKELY(static_cast<signed char>(name->bytes[0]) <= '9')) return vm_find_by_digits(array, name);
    uint64_t h = vorn_string_hash(name);
    for (uint32_t i = vorn_hash_slot(array, h); i != VORN_INVALID_INDEX;) {
        vorn_hash_bucket* bucket = array->data + i;
        if (VORN_LIKELY(bucket->h == h && bucket->key && vm_same_text(bucket->key, name))) return &bucket->val;
        i = bucket->val.next;
    }
    return nullptr;
}
// An index that is a string has been used.
template <Kind K> VORN_INLINE void vm_free_text(vval* index) {
    if constexpr (is_tmpvar(K)) vorn_string_release(index->str);
}

// The container's array, when it can be written to as it is. Null: a case for the slow part.
template <Kind A> VORN_INLINE vorn_array* vm_array_to_write(Frame* f, Next op) {
    vval* container = f->slot(op->op1);
    if constexpr (A != Kind::Cv) {
        if (VORN_UNLIKELY(!container->is_indirect())) return nullptr;
        container = container->indirect;
    }
    container = vval_deref(container);
    return VORN_LIKELY(container->is_array() && container->arr->gc.refcount == 1) ? container->arr : nullptr;
}

inline vorn_array* vm_array_to_write(Frame* f, Next op) {
    return op->op1_type == OPERAND_CV ? vm_array_to_write<Kind::Cv>(f, op) : vm_array_to_write<Kind::Var>(f, op);
}

enum class vm_key_use { Fetch, Unset, Isset, Literal };

// Null to string: makes a key without a report, that is, without running script code.
VORN_INLINE bool vm_index_is_quiet(const vval* index) {
    return static_cast<uint8_t>(vval_deref(index)->tag - VVAL_NULL) <= VVAL_STRING - VVAL_NULL;
}
// False: values of this type are no keys, which has been reported. Strings among the literals never stand for integers.
bool vm_make_key(vm_key* key, const vval* index, bool literal, vm_key_use use);
// The key that operand 2 gives. The place, if any, is held when there is something to report.
bool vm_operand_key(Frame* f, Next op, vm_key* key, vm_key_use use, vm_place* place = nullptr);

// A literal "12" is kept as the integer, and behind it as it was written, for containers other than arrays.
VORN_INLINE vval* vm_as_written(vval* index, bool literal) { return literal && index->aux == 1 ? index + 1 : index; }

// The index for the handlers of an object, which run script code: in `held`, which the caller releases. Null: none.
inline vval* vm_hold_offset(vm_place& place, vval* held) {
    held->set_undef();
    if (place.op->op2_type == OPERAND_UNUSED) return nullptr;
    vval_copy_deref(held, vm_as_written(place.second(), place.op->op2_type == OPERAND_CONST));
    return held;
}

// An emptied variable behind an element of the table of globals counts as absent.
inline vval* vm_find_element(const vorn_array* array, const vm_key& key) {
    return vorn_hash_through_indirect(vm_find_key(array, key));
}
vval* vm_add_element(vorn_array* array, const vm_key& key); // an absent one, as null
// The cell for a write, in mode FETCH_W, FETCH_RW or FETCH_UNSET; or the one behind the last. Null: there is none.
vval* vm_keyed_cell(vm_place* place, const vm_key& key, int mode);
vval* vm_next_cell(vm_place* place);

// The element's value, which is the caller's, or null. The container lies where script code can't move it.
void vm_read_element(vval* to, vval* container, vval* index, bool literal, int mode); // FETCH_R or FETCH_IS
Next vm_read_list_element(Frame* f, Next op);                                         // a fetch of destructuring, whole
// The instruction's fetch for a write, in mode FETCH_W, FETCH_RW or FETCH_UNSET.
Next vm_fetch_element_for_write(Frame* f, Next op, int mode);

int64_t vorn_string_offset_for_write(vval* index, int mode);
void vorn_report_string_offset_write(); // throws what the instruction that wants to write deserves

VORN_COLD void vorn_report_missing_offset(int64_t index);
VORN_COLD void vorn_report_missing_key(const vorn_string* name);
VORN_COLD void vorn_report_bad_offset_type();
VORN_COLD void vorn_report_resource_offset(const vorn_resource* resource);
VORN_COLD void vorn_report_append_occupied();
VORN_COLD void vorn_report_scalar_as_array();
VORN_COLD void vorn_report_object_not_array();
VORN_COLD void vorn_report_string_append();
// A by-reference argument from a temporary: throws, ends the instruction.
VORN_COLD Next vorn_report_temporary_write(Frame* f, Next op);

inline void vm_report_missing(const vm_key& key) {
    if (key.name) vorn_report_missing_key(key.name);
    else vorn_report_missing_offset(key.index);
}
