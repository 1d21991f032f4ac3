// Storing a value as `=` does. Everything that writes variables, elements or properties stands on this.
#pragma once

#include "dispatch.h"

// The value in its place: that of a constant or a compiled variable is copied, and that of a temporary is moved. A
// variable's reference is unwrapped.
template <Kind K> VORN_INLINE void vm_take(vval* target, vval* value) {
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

// An object that takes values itself when its variable is assigned to.
VORN_INLINE bool vm_takes_values(const vval* cell) {
    return cell->is_object() && VORN_UNLIKELY(cell->obj->handlers->set_value != nullptr);
}

// Lets go of the cell's value, to be overwritten at once. False, with nothing done, where that takes a call.
VORN_INLINE bool vm_make_way(vval* cell) {
    if (VORN_LIKELY(!cell->is_counted())) return true;
    return !cell->is_reference() && !vm_takes_values(cell) && vm_drop_quietly(cell->counted);
}

VORN_COLD void vm_store_in_object(vval* cell, vval* value, vval* result);

// May a destructor run when the cell's value is overwritten?
VORN_INLINE bool vm_may_destroy(const vval* cell) {
    const vval* value = vval_deref(cell);
    return value->is_counted() && !value->is_string() && value->counted->refcount == 1;
}

// Stores a value, whose holder moves in, as `=` does: through references, by way of objects that take values
// themselves. The new value and the result, if any, are there before the old one goes: its destructor may take the cell
// along. A result has to show what the destructor made of the cell; for that there is vm_place::store.
inline void vm_store(vval* cell, vval* value, vval* result) {
    cell = vval_deref(cell);
    if (vm_takes_values(cell) && !(value->is_object() && value->obj == cell->obj))
        return vm_store_in_object(cell, value, result);
    vval old;
    vval_move(&old, cell);
    vval_move(cell, value);
    if (result) vval_copy(result, cell);
    vval_release(&old);
}
