// Properties: the object in an instruction's first operand ($this without one), the name in its second, and the words
// of the run-time cache that go with a literal name.
#pragma once

#include "class_cache.h"
#include "place.h"

// Fast paths: no call; null also for what only a slow part can tell.

template <Kind A> VORN_INLINE vorn_object* vm_object_to_read(Frame* f, Next op) {
    vval* operand = &f->This;
    if constexpr (A != Kind::None) operand = operand1<A>(f, op);
    if constexpr (A == Kind::Cv) operand = vval_deref(operand);
    return VORN_LIKELY(operand->is_object()) ? operand->obj : nullptr;
}
template <Kind A> VORN_INLINE vorn_object* vm_object_to_write(Frame* f, Next op) {
    if constexpr (!is_tmpvar(A)) return vm_object_to_read<A>(f, op);
    vval* operand = f->slot(op->op1);
    if (VORN_UNLIKELY(!operand->is_indirect())) return nullptr;
    operand = vval_deref(operand->indirect);
    return VORN_LIKELY(operand->is_object()) ? operand->obj : nullptr;
}

// Copies of an object share their table of dynamic properties: there is nothing in it for a write.
template <bool Write = false> VORN_INLINE vval* vm_peek_property(vorn_object* object, Next op, void** cache) {
    auto place = reinterpret_cast<intptr_t>(vm_finding_about(object->ce, cache));
    if (VORN_LIKELY(place > 0)) {
        auto* cell = reinterpret_cast<vval*>(reinterpret_cast<char*>(object) + place);
        return VORN_LIKELY(!cell->is_undef()) ? cell : nullptr;
    }
    const vorn_array* table = object->properties;
    if (place >= VORN_DYNAMIC_PROPERTY || !table || (Write && table->gc.refcount > 1)) return nullptr;
    size_t position = -2 - place;
    if (VORN_UNLIKELY(position >= table->used * sizeof(vorn_hash_bucket))) return nullptr;
    auto* bucket = reinterpret_cast<vorn_hash_bucket*>(reinterpret_cast<char*>(table->data) + position);
    const vorn_string* name = operand2<Kind::Const>(nullptr, op)->str;
    return VORN_LIKELY(bucket->key == name && !bucket->val.is_undef()) ? &bucket->val : nullptr;
}
VORN_INLINE vval* vm_peek_own_property(vorn_object* object, Next op, void** cache) {
    return vm_peek_property<true>(object, op, cache);
}

struct vm_member {
    vval object; // held, as is the name: handlers run script code
    vval name;
    void** cache; // of a literal name; else null

    const vorn_object_handlers* handlers() const { return object.obj->handlers; }
    void** own_cache() const { return cache && cache[0] == object.obj->ce ? cache : nullptr; }
    // For instructions that must ask a class's own handler every time: it could pass the cache on to a standard one,
    // and what that leaves there would stand in for it from then on.
    void cache_only_if(bool is_standard) {
        if (!is_standard) cache = nullptr;
    }
    void release_object(vval* result = nullptr) { vm_drop_owner(object.counted, result); }
    void release_name() { vval_release_nogc(&name); }
};

// The instruction needs an object in $this and there is none: throws, frees what the instruction owns, ends it.
VORN_COLD Next vorn_report_missing_this(Frame* f, Next op);
VORN_INLINE bool vm_lacks_this(Frame* f, Next op) {
    return op->op1_type == OPERAND_UNUSED && VORN_UNLIKELY(!f->This.is_object());
}

// The name that operand 2 gives, reported when undefined.
void vm_take_name(vm_place* place, vm_member* property, uint32_t cache_offset);
// The object in the place. False: there is none.
bool vm_take_object(vm_place* place, vm_member* property);
// The same for a property that is going to be assigned: an empty value becomes an object, with a warning; others only
// get one.
bool vorn_make_object_on_assign(vm_place* place, vm_member* property);

// An existing property's cell, by the cache alone, ready for a write. Null: the handlers know.
vval* vm_cached_cell(vm_member& property);
// A cell to change in place, as the cache or the object has it. Null: only reading and writing will do.
vval* vm_property_cell(vm_member& property, int mode);
// Stores a value, whose holder moves in, as `=` does.
void vm_store_property(vm_member& property, vval* value, vval* result);
// What such an object's property holds, for the caller to change and write back. False: an exception is pending.
bool vm_read_for_change(vm_member& property, vval* value);
// An object that stands for a value of its own gives way to it.
void vm_unwrap_value(vval* value);

// The instruction's fetch for a write, in mode FETCH_W, FETCH_RW or FETCH_UNSET.
Next vm_fetch_property_for_write(Frame* f, Next op, int mode);

// Reports something about a property: report(the name as text).
template <class Report> void vm_report_property(vval* name, Report report) {
    vorn_string* text = vval_get_string(name);
    report(text->bytes);
    vorn_string_release(text);
}
