// Single steps of an engine iterator, for the classes that walk other iterators.
//
// Each may run script code, which may move the outer iterator and make it let go of this one. So the iterator is held
// for the step and results are copies. A null iterator has no elements.
#pragma once

#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/skl/container.h"

template <class Step> VORN_INLINE void skl_holding(vorn_iterator* iterator, Step step) {
    if (!iterator) return;
    ++iterator->std.gc.refcount;
    step(*iterator->funcs);
    vorn_iterator_dtor(iterator);
}

inline bool skl_step_valid(vorn_iterator* iterator) {
    bool valid = false;
    skl_holding(iterator, [&](auto& funcs) { valid = funcs.valid(iterator) == SUCCESS; });
    return valid;
}

// The caller owns the element, which may be a reference. It is undefined when there is none.
inline vval skl_step_current(vorn_iterator* iterator) {
    vval value{};
    skl_holding(iterator, [&](auto& funcs) {
        const vval* element = funcs.get_current_data(iterator);
        if (!element) return;
        vval_move(&value, element);
        vval_add_ref(&value);
    });
    return value;
}

// The caller owns the key. An iterator that has no keys gives the substitute, which must not be counted.
inline vval skl_step_key(vorn_iterator* iterator, vval substitute = vorn_null_value()) {
    skl_holding(iterator, [&](auto& funcs) {
        if (funcs.get_current_key) funcs.get_current_key(iterator, &substitute);
    });
    return substitute;
}

// An endless walk may run no script code at all, so the time limit is noticed here.
inline void skl_step_forward(vorn_iterator* iterator) {
    if (VORN_UNLIKELY(executor_globals.timed_out)) vorn_timeout(0);
    skl_holding(iterator, [&](auto& funcs) { funcs.move_forward(iterator); });
}

inline void skl_step_rewind(vorn_iterator* iterator) {
    skl_holding(iterator, [&](auto& funcs) {
        if (funcs.rewind) funcs.rewind(iterator);
    });
}

// The text of a cell that the conversion may change. It is empty for an undefined one; the caller owns it.
vorn_string* skl_text_of(const vval& cell);

// Whether the walk may go on: no exception is pending, or it is dropped here because the flags have CATCH_GET_CHILD.
inline constexpr int CATCH_GET_CHILD = 16;
inline bool skl_survives_exception(int64_t flags) {
    if (VORN_UNLIKELY(executor_globals.exception) && flags & CATCH_GET_CHILD) vorn_clear_exception();
    return !executor_globals.exception;
}

void skl_complain_unconstructed();

inline void fn_do_nothing(vorn_execute_data* frame, vval*) { read_args(frame); }

// The get_method handler of the outer iterators: a method that one lacks is called on the iterator that it walks.
vorn_function* skl_outer_iterator_get_method(vorn_object** object, vorn_string* name, const vval* key);
