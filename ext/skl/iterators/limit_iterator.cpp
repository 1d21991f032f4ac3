// LimitIterator: a window of positions of another iterator.
#include "dual_iterator.h"

namespace {

// Offset and count are never added: their sum may lie beyond the integers.
bool is_before_end(const skl_dual_iterator& self, int64_t position) {
    // With offset 2 and count 3, positions 2, 3 and 4 pass, and 5 fails because 5 - 2 isn't below
    // 3.
    return self.limit_count == -1 || position - self.limit_offset < self.limit_count;
}

void skl_limit_seek(skl_dual_iterator& self, int64_t position) {
    // Done before the range checks, so a refused seek leaves no element, though the position stays
    // as it was.
    skl_dual_iterator_free_current(self);
    if (position < self.limit_offset) {
        vorn_throw_exception_ex(skl_ce_OutOfBoundsException, 0, "Cannot seek to %ld which is below the offset %ld",
                                position, self.limit_offset);
        return;
    }
    if (!is_before_end(self, position)) {
        vorn_throw_exception_ex(skl_ce_OutOfBoundsException, 0,
                                "Cannot seek to %ld which is behind offset %ld plus count %ld", position,
                                self.limit_offset, self.limit_count);
        return;
    }
    // A seekable inner iterator can jump there directly. If it is at the position already, the
    // code below just fetches the element again.
    if (position != self.position && self.inner.is_object() &&
        instanceof_function(self.inner.obj->ce, skl_ce_SeekableIterator)) {
        vval target = vorn_long_value(position);
        vorn_call_method(&self.inner, self.inner.obj->ce, nullptr, "seek", nullptr, &target);
        if (executor_globals.exception) return;
        // Set only after seek() has succeeded, so that a failed jump doesn't change the position.
        self.position = position;
        // Validity has just been asked, so the fetch needn't ask again.
        if (skl_dual_iterator_valid(self)) skl_dual_iterator_fetch(self, skl_valid_check::off);
        return;
    }
    // Other iterators only go forwards. To get from position 5 to 2 the inner one is rewound to 0
    // and stepped twice. If it ends on the way, the position stays where it stopped and nothing is
    // fetched.
    if (position < self.position) skl_dual_iterator_rewind(self);
    while (position > self.position && !executor_globals.exception && skl_dual_iterator_valid(self))
        skl_dual_iterator_next(self);
    if (skl_dual_iterator_valid(self)) skl_dual_iterator_fetch(self, skl_valid_check::on);
}

void fn_construct(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, kind_limit);
    vorn_object* inner;
    int64_t offset = 0, count = -1;
    if (!self || !read_args_or_throw(frame, of_class(inner, vorn_ce_iterator), OPTIONAL, offset, count)) return;
    // A refused argument leaves the object without an inner iterator, yet its constructor counts
    // as run.
    if (offset < 0) {
        vorn_throw_exception(skl_ce_OutOfRangeException, "Parameter offset must be >= 0", 0);
    } else if (count < -1) {
        vorn_throw_exception(skl_ce_OutOfRangeException,
                             "Parameter count must either be -1 or a value greater than or equal 0", 0);
    } else {
        self->limit_offset = offset;
        self->limit_count = count;
        skl_dual_iterator_set_inner(*self, inner);
    }
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    auto* self = vorn_this<skl_dual_iterator>(frame);
    if (!self) return;
    skl_dual_iterator_rewind(*self);
    // The rewind leaves position 0. With offset 0 the seek merely fetches the first element;
    // otherwise it jumps or steps to the start of the window.
    if (!executor_globals.exception) skl_limit_seek(*self, self->limit_offset);
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    if (auto* self = vorn_this<skl_dual_iterator>(frame))
        return_value->set_bool(is_before_end(*self, self->position) && !self->current_data.is_undef());
}

void fn_next(vorn_execute_data* frame, vval*) {
    auto* self = vorn_this<skl_dual_iterator>(frame);
    if (!self) return;
    skl_dual_iterator_next(*self);
    // Past the window the inner iterator has been stepped but isn't read. With offset 2 and count
    // 3, the step from 4 to 5 fetches nothing, and valid() turns false.
    if (is_before_end(*self, self->position)) skl_dual_iterator_fetch(*self, skl_valid_check::on);
}

void fn_seek(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    int64_t position;
    if (!read_args(frame, this_record(self), position)) return;
    skl_limit_seek(*self, position);
    // Gives the position actually reached, which is lower than the one asked for when the inner
    // iterator ended early.
    return_value->set_long(self->position);
}

void fn_get_position(vorn_execute_data* frame, vval* return_value) {
    if (auto* self = vorn_this<skl_dual_iterator>(frame)) return_value->set_long(self->position);
}

constexpr vorn_function_entry methods[] = {
    function<"__construct(Iterator $iterator, $offset=, $count=)">(fn_construct),
    function<"rewind()">(fn_rewind),
    function<"valid()">(fn_valid),
    function<"key()">(fn_dual_key),
    function<"current()">(fn_dual_current),
    function<"next()">(fn_next),
    function<"seek($position)">(fn_seek),
    function<"getPosition()">(fn_get_position),
    function<"getInnerIterator()">(fn_dual_get_inner_iterator),
    function_table_end,
};

} // namespace

// Needs IteratorIterator declared first, as its class pointer is read here for the parent.
void skl_declare_limit_iterator() {
    skl_ce_LimitIterator =
        vorn_declare_class({.name = "LimitIterator", .methods = methods, .parent = skl_ce_IteratorIterator});
}
