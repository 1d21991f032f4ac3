// The iterators without data of their own: one that is never rewound, one that never ends, and one without elements.
#include "dual_iterator.h"

namespace {

void fn_inner_valid(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(skl_dual_iterator_valid(*self));
}

// Asks the inner iterator at each call instead of using a stored key. Moves that a script makes
// directly on the inner iterator therefore show here at once.
void fn_inner_key(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_plain_value(skl_step_key(self->inner_iterator));
}

void fn_inner_current(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_plain_value(skl_step_current(self->inner_iterator));
}

// Fetches nothing after the step, because the key and current methods above read the inner
// iterator afresh.
void fn_inner_next(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) skl_step_forward(self->inner_iterator);
}

// Moves on and starts again from the front when that runs off the end. Over the elements 1 and 2,
// the step after 2 finds nothing valid, rewinds, and fetches 1.
void fn_next_or_first(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    skl_dual_iterator_next(*self);
    if (!skl_dual_iterator_valid(*self)) {
        // An exception during the step can also end up here. It must reach the caller before a
        // rewind runs more code.
        if (executor_globals.exception) return;
        skl_dual_iterator_rewind(*self);
        // Nothing valid even after a rewind means there is nothing to repeat. Giving up after one
        // try keeps an empty inner iterator from holding next() in a loop.
        if (!skl_dual_iterator_valid(*self)) return;
    }
    // Both ways to this line have just found a valid element, so the fetch need not ask again.
    skl_dual_iterator_fetch(*self, skl_valid_check::off);
}

void fn_empty_valid(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_false();
}

// There is no key to give, so this throws. A loop that asks valid() first does not come here.
void fn_empty_key(vorn_execute_data* frame, vval*) {
    if (read_args(frame))
        vorn_throw_exception(skl_ce_BadMethodCallException, "Accessing the key of an EmptyIterator", 0);
}

void fn_empty_current(vorn_execute_data* frame, vval*) {
    if (read_args(frame))
        vorn_throw_exception(skl_ce_BadMethodCallException, "Accessing the value of an EmptyIterator", 0);
}

// clang-format off
constexpr vorn_function_entry no_rewind_methods[] = {
    function<"__construct(Iterator $iterator)">(fn_dual_construct<kind_no_rewind, vorn_ce_iterator>),
    function<"rewind()">(fn_do_nothing),
    function<"valid()">(fn_inner_valid),
    function<"key()">(fn_inner_key),
    function<"current()">(fn_inner_current),
    function<"next()">(fn_inner_next),
    function<"getInnerIterator()">(fn_dual_get_inner_iterator),
    function_table_end,
};

// Only the step forward differs from the parent class, so a loop over an empty inner iterator
// still ends at its first valid().
constexpr vorn_function_entry infinite_methods[] = {
    function<"__construct(Iterator $iterator)">(fn_dual_construct<kind_infinite, vorn_ce_iterator>),
    function<"next()">(fn_next_or_first),
    function_table_end,
};

constexpr vorn_function_entry empty_methods[] = {
    function<"rewind()">(fn_do_nothing),
    function<"valid()">(fn_empty_valid),
    function<"key()">(fn_empty_key),
    function<"current()">(fn_empty_current),
    function<"next()">(fn_do_nothing),
    function_table_end,
};
// clang-format on

} // namespace

// The parent is read when this runs, so IteratorIterator must have been declared before.
void skl_declare_no_rewind_iterator() {
    skl_ce_NoRewindIterator = vorn_declare_class(
        {.name = "NoRewindIterator", .methods = no_rewind_methods, .parent = skl_ce_IteratorIterator});
}

void skl_declare_infinite_iterator() {
    skl_ce_InfiniteIterator = vorn_declare_class(
        {.name = "InfiniteIterator", .methods = infinite_methods, .parent = skl_ce_IteratorIterator});
}

void skl_declare_empty_iterator() {
    skl_ce_EmptyIterator =
        vorn_declare_class({.name = "EmptyIterator", .methods = empty_methods, .interfaces = {vorn_ce_iterator}});
}
