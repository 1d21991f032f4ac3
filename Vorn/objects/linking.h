// What linking a class to its parent, its interfaces and its traits has in common. Native classes last as long as the
// process: what they are given is persistent. Records of script classes lie in the compiler's arena.
#pragma once

#include <algorithm>

#include "Vorn/compiler/vorn_compile.h"
#include "vorn_objects.h"

inline bool is_native(const vorn_class_entry* ce) { return ce->type == VORN_INTERNAL_CLASS; }

template <class T> T* copy_record(const vorn_class_entry* owner, const T* record, size_t size = sizeof(T)) {
    void* memory = is_native(owner) ? __vorn_malloc(size) : vorn_arena_alloc(&compiler_globals.arena, size);
    return static_cast<T*>(std::memcpy(memory, record, size));
}

inline size_t function_size(const vorn_function* function) {
    return function->is_user_code() ? sizeof(vorn_op_array) : sizeof(vorn_internal_function);
}

// A class's list of interfaces or traits.
struct class_list {
    vorn_class_entry**& entries;
    uint32_t& count;
    bool persistent;

    // The position, or the count. Places that were reserved and never filled go.
    uint32_t find(const vorn_class_entry* ce) {
        count = static_cast<uint32_t>(std::remove(entries, entries + count, nullptr) - entries);
        return static_cast<uint32_t>(std::find(entries, entries + count, ce) - entries);
    }
    void reserve(uint32_t more) {
        void* block = perealloc(entries, (size_t{count} + more) * sizeof *entries, persistent);
        entries = static_cast<vorn_class_entry**>(block);
    }
    void append(vorn_class_entry* ce) {
        reserve(1);
        entries[count++] = ce;
    }
};
inline class_list interfaces_of(vorn_class_entry* ce) { return {ce->interfaces, ce->num_interfaces, is_native(ce)}; }
inline class_list traits_of(vorn_class_entry* ce) { return {ce->traits, ce->num_traits, is_native(ce)}; }

// Where an instance property's default lies.
inline vval* default_of(const vorn_class_entry* ce, const vorn_property_info* info) {
    return &ce->default_properties_table[(info->offset - sizeof(vorn_object)) / sizeof(vval)];
}
