// What the functions over arrays have in common: taking lists, and sharing their keys and values with results.
#pragma once

#include <algorithm>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/runtime/vorn_parameters.h"
#include "Vorn/vm/vorn_globals.h"
#include "main/kiv.h"

// Call this before recursing into an array: it ends the request when the machine's stack is nearly used up.
inline void kiv_check_nesting() {
    if (vorn_stack_is_short()) vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?");
}

// Wraps writable() where the function copes with indirect elements. The table of global variables is then changed
// itself: with a copy in its place, $GLOBALS would stand for the variables no longer.
template <class Writable> struct kiv_or_globals : Writable {
    explicit kiv_or_globals(Writable parameter) : Writable(parameter) {}
    VORN_INLINE bool take(vval* arg) const {
        vval* list = vval_deref(arg);
        if (VORN_LIKELY(list->tag_word != VVAL_ARRAY || list->arr != &executor_globals.symbol_table))
            return Writable::take(arg);
        if constexpr (std::same_as<decltype(Writable::to), vval*&>) this->to = list;
        else this->to = list->arr;
        return true;
    }
};

// For any number of lists, the first being argument number `from`. False, after a warning, when one isn't an array.
inline bool kiv_require_arrays(std::span<vval> arguments, int from = 1) {
    for (vval& argument : arguments) {
        if (argument.is_array()) continue;
        kiv_warn("Expected parameter %d to be an array, %s given",
                 static_cast<int>(&argument - arguments.data()) + from, vorn_vval_type_name(&argument));
        return false;
    }
    return true;
}

// Raises the array's reference count, unless it is immutable, and returns the same array.
inline vorn_array* kiv_one_more_holder(vorn_array* list) {
    if (!list->is_immutable()) ++list->gc.refcount;
    return list;
}

// For a new table that takes what several have. More than any can hold is refused when the table is made.
inline uint32_t kiv_table_size(uint64_t count) { return static_cast<uint32_t>(std::min<uint64_t>(count, UINT32_MAX)); }

// Returns the element's key as a value that is the caller's.
inline vval kiv_key_value(const vorn_hash_bucket& element) {
    vval key;
    if (element.key) key.set_string(vorn_string_copy(element.key));
    else key.set_long(static_cast<int64_t>(element.h));
    return key;
}

// Returns a copy of the element's value, which is the caller's. A reference stays one only if others share it, too.
VORN_INLINE vval kiv_shared_value(const vorn_hash_bucket& element, const vorn_array* list) {
    vval value;
    vorn_hash_copy_element(&value, &element.val, list);
    return value;
}

// Returns the borrowed cell that the list has under the element's key, or null.
inline vval* kiv_find_same_key(const vorn_array* list, const vorn_hash_bucket& element) {
    return element.key ? vorn_hash_find(list, element.key) : vorn_hash_index_find(list, element.h);
}

// Returns the element's value as a string that is the caller's. Converting it may run script code.
inline vorn_string* kiv_text_of(const vorn_hash_bucket& element) {
    return vval_get_string(const_cast<vval*>(vval_deref(&element.val)));
}

// How sets of texts know an element's value. A whole number and its text are both known by the number, so that no text
// has to be made.
//
// A set is a table that holds these values under numbers: a whole number lies under itself, a text under its hash.
struct kiv_text_key {
    vorn_string* text = nullptr; // null: the value is known by the number; release() ends it
    uint64_t number;

    // Converting the value may run script code.
    explicit kiv_text_key(const vorn_hash_bucket& element) {
        const vval* value = vval_deref(&element.val);
        if (value->is_long()) {
            number = value->num;
        } else {
            text = kiv_text_of(element);
            if (!vorn_handle_numeric_str(text->bytes, text->len, &number)) return;
            release();
            text = nullptr;
        }
    }
    void release() {
        if (text) vorn_string_release(text);
    }

    bool operator==(const kiv_text_key& other) const {
        return text && other.text ? vorn_string_equals(text, other.text) : text == other.text && number == other.number;
    }
    bool is_same(const vval* value) const {
        return text ? value->is_string() && vorn_string_equals(text, value->str)
                    : value->is_long() && static_cast<uint64_t>(value->num) == number;
    }

    // Where another value lies already: a visitor can choose many texts with one hash, but not what the secret factor
    // makes of their bytes.
    VORN_NOINLINE bool look_further(const vorn_array* set, uint64_t* place) const {
        auto bytes = text ? vorn_view(text) : std::string_view(reinterpret_cast<const char*>(&number), sizeof number);
        uint64_t at = kiv_secret_factor;
        for (char byte : bytes) {
            at = (at ^ static_cast<uint8_t>(byte)) * kiv_secret_factor;
            at ^= at >> 32;
        }
        const vval* found;
        while ((found = _vorn_hash_index_find(set, at)) && !is_same(found)) ++at;
        *place = at;
        return found;
    }
    // False: the value isn't there, and its place is free.
    VORN_INLINE bool is_in(const vorn_array* set, uint64_t* place) const {
        *place = text ? vorn_string_hash(text) : number;
        const vval* found = _vorn_hash_index_find(set, *place);
        return found && (is_same(found) || look_further(set, place));
    }
    bool is_in(const vorn_array* set) const {
        uint64_t place;
        return is_in(set, &place);
    }
};

// Prepares an empty set in the caller's memory, to be ended with vorn_hash_destroy.
inline void kiv_init_text_set(vorn_array* set, uint64_t size) {
    vorn_hash_init(set, kiv_table_size(size), vval_ptr_dtor);
    vorn_hash_real_init_mixed(set);
}
// Enters the element's value in the set; false when it is there already.
inline bool kiv_add_text(vorn_array* set, const vorn_hash_bucket& element) {
    kiv_text_key key(element);
    uint64_t place;
    if (key.is_in(set, &place)) {
        key.release();
        return false;
    }
    vval value; // the set takes over the text
    if (key.text) value.set_string(key.text);
    else value.set_long(static_cast<int64_t>(key.number));
    vorn_hash_index_add_new(set, place, &value);
    return true;
}

// Takes over the value and stores it under the element's key.
inline void kiv_update_same_key(vorn_array* to, const vorn_hash_bucket& element, vval value) {
    if (element.key) vorn_hash_update(to, element.key, &value);
    else vorn_hash_index_update(to, element.h, &value);
}
// The same where the key is surely new.
inline void kiv_add_same_key(vorn_array* to, const vorn_hash_bucket& element, vval value) {
    if (element.key) vorn_hash_add_new(to, element.key, &value);
    else vorn_hash_index_add_new(to, element.h, &value);
}

// Deletes what the array has under the element's key, if anything. A destructor may run.
inline void kiv_delete_same_key(vorn_array* from, const vorn_hash_bucket& element) {
    if (element.key) vorn_hash_del(from, element.key);
    else vorn_hash_index_del(from, element.h);
}

// Takes over the value and stores it under the next free key. If there is none, it releases the value and warns.
inline void kiv_append(vorn_array* to, vval value) {
    if (vorn_hash_next_index_insert(to, &value)) return;
    vval_release(&value);
    vorn_error(E_WARNING, "Cannot add element to the array as the next element is already occupied");
}

// Writes a new list from keys 0 on, without a look at its state for each value. Its size must be enough.
struct kiv_list_writer {
    vorn_array* list;
    uint32_t at;

    explicit kiv_list_writer(uint32_t size) : list(vorn_new_array(size)), at(0) { vorn_hash_real_init_packed(list); }
    VORN_INLINE void add(vval value) {
        vorn_hash_bucket* bucket = list->data + at;
        bucket->h = at++;
        bucket->key = nullptr;
        vval_move(&bucket->val, &value);
    }
    vorn_array* end() {
        list->used = list->count = at;
        list->next_free = at;
        return list;
    }
};
