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

// Stores a value, whose holder moves in, as `=` does: through references, by way of objects that take values
// themselves. The new value and the result, if any, are there before the old one goes: its destructor may take the cell
// along.
void vm_store(vval* cell, vval* value, vval* result);
