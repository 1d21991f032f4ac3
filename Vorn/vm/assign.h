// Storing a value as `=` does. Everything that writes variables, elements or properties stands on this.
#pragma once

#include "dispatch.h"

// The value in its place: with a holder more for constants and compiled variables, taken over from temporaries. A
// variable's reference is unwrapped.
template <Kind K> VM_INLINE void vm_take(vval* target, vval* value) {
    if constexpr (K == Kind::Const || K == Kind::Cv) {
        vval_copy(target, value);
    } else if constexpr (K == Kind::Tmp) {
        vval_move(target, value);
    } else if (VORN_LIKELY(!value->is_reference())) {
        vval_move(target, value);
    } else {
        vorn_reference* ref = value->ref;
        vval_move(target, &ref->val);
        if (--ref->gc.refcount == 0) _efree_24(ref);
        else vval_hold(target);
    }
}

// Objects that take values themselves, references, counted old values. The new value is in its place before the old one
// is destroyed.
vval* vm_store_counted(vval* target, vval* fresh); // fresh: plain, its holder moves in

// Assigns to the variable and gives the cell that holds the value. A compiled variable's value comes dereferenced and
// defined; temporaries and variables are consumed.
template <Kind K> VM_INLINE vval* vm_store_value(vval* target, vval* value) {
    if (VORN_LIKELY(!target->is_counted())) {
        vm_take<K>(target, value);
        return target;
    }
    vval fresh;
    vm_take<K>(&fresh, value);
    return vm_store_counted(target, &fresh);
}

// Binds the target to the value's variable; both hold one reference then.
void vm_bind_reference(vval* target, vval* value);
