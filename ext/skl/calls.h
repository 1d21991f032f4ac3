// Calling the methods of objects, and the values that go to script code and come back from it.
#pragma once

#include "kiv_skl.h"

// A copy that holds the value, or what a reference has; null for an undefined cell.
inline vval skl_copy_of(const vval& cell) {
    vval copy{};
    if (cell.is_undef()) copy.set_null();
    else vval_copy_deref(&copy, &cell);
    return copy;
}

// What a script gets for a value whose holder moves in: no reference, and null for an undefined one.
inline vval skl_plain_value(vval owned) {
    if (!owned.is_reference() && !owned.is_undef()) return owned;
    vval plain = skl_copy_of(owned);
    vval_release(&owned);
    return plain;
}

// The truth of a value whose holder moves in.
inline bool skl_take_truth(vval owned) {
    bool truth = vval_is_true(&owned);
    vval_release(&owned);
    return truth;
}

// The offset of an element as an argument of a subclass's method; it stays the caller's. Null stands for none.
inline vval skl_offset_argument(const vval* offset) {
    return offset && !offset->is_undef() ? *vval_deref(offset) : vorn_null_value();
}

// Calls a method as the class has it, by default the object's own. The caller owns the result, which is no reference.
// It is undefined after an exception, and when the cell has no object.
vval skl_call_method(vval object, std::string_view lower_case_name, vorn_class_entry* ce = nullptr);
