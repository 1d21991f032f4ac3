// AppendIterator: several iterators, one after the other.
#include <algorithm>

#include "dual_iterator.h"
#include "ext/skl/arrays/array_object.h"

namespace {

// The list of the appended iterators, or null after a complaint.
skl_array_record* list_of(skl_dual_iterator& self) {
    if (self.append_iterator) return skl_as_array_object(self.append_array_iterator.obj);
    skl_complain_unconstructed();
    return nullptr;
}

// Starts to walk the iterator on which the list stands. False at the end of the list and on an exception.
bool skl_append_next_iterator(skl_dual_iterator& self) {
    skl_dual_iterator_free_current(self);
    skl_dual_iterator_set_inner(self, nullptr);
    if (!skl_step_valid(self.append_iterator)) return false;
    vval next = skl_plain_value(skl_step_current(self.append_iterator));
    if (next.is_object() && next.obj->ce->get_iterator) { // scripts can put anything into the list
        skl_dual_iterator_set_inner(self, next.obj);
        skl_dual_iterator_rewind(self);
    } else {
        vorn_throw_exception(skl_ce_UnexpectedValueException, "Elements of an AppendIterator must be iterators", 0);
    }
    vval_release(&next);
    return !executor_globals.exception;
}

void skl_append_fetch(skl_dual_iterator& self) {
    while (!skl_dual_iterator_valid(self)) {
        if (executor_globals.exception) return;
        skl_step_forward(self.append_iterator);
        if (!skl_append_next_iterator(self)) return;
    }
    skl_dual_iterator_fetch(self, skl_valid_check::off);
}

void skl_append_next(skl_dual_iterator& self) {
    if (skl_dual_iterator_valid(self)) skl_dual_iterator_next(self);
    skl_append_fetch(self);
}

void fn_construct(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, kind_append);
    if (!self) return;
    vval* list = &self->append_array_iterator;
    vorn_with_warnings_thrown(skl_ce_InvalidArgumentException, [&] {
        // The class may be disabled.
        if (skl_new_with_arguments(list, skl_ce_ArrayIterator, {}) && skl_as_array_object(list->obj))
            self->append_iterator = skl_array_make_iterator(skl_ce_ArrayIterator, list, false);
    });
}

void fn_append(vorn_execute_data* frame, vval*) {
    auto* self = vorn_unchecked_this<skl_dual_iterator>(frame);
    skl_array_record* list = list_of(*self);
    vorn_object* iterator;
    if (!list || !read_args(frame, of_class(iterator, vorn_ce_iterator))) return;

    bool was_used_up = skl_step_valid(self->append_iterator) && !skl_dual_iterator_valid(*self);
    vval element = vorn_object_value(iterator);
    skl_array_append(*list, &element);
    if (executor_globals.exception) return;
    if (was_used_up) skl_step_forward(self->append_iterator);
    if (skl_dual_iterator_valid(*self) || executor_globals.exception) return;

    // The walk goes on with the first iterator that still has elements, which need not be the new one.
    if (!skl_step_valid(self->append_iterator)) skl_step_rewind(self->append_iterator);
    if (skl_append_next_iterator(*self)) skl_append_fetch(*self);
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self)) || !list_of(*self)) return;
    skl_step_rewind(self->append_iterator);
    if (skl_append_next_iterator(*self)) skl_append_fetch(*self);
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    // The element that the walk has fetched stays: an iterator that reads a file is at its end once it has the last
    // line.
    if (self->current_data.is_undef()) skl_dual_iterator_fetch(*self, skl_valid_check::on);
    *return_value = skl_copy_of(self->current_data);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) skl_append_next(*self);
}

void fn_get_iterator_index(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    if (skl_array_record* list = list_of(*self)) skl_array_current_key(*list, return_value);
}

void fn_get_array_iterator(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self)) && list_of(*self)) vval_copy(return_value, &self->append_array_iterator);
}

constexpr vorn_function_entry methods[] = {
    function<"__construct()">(fn_construct),
    function<"append($iterator)">(fn_append),
    function<"rewind()">(fn_rewind),
    function<"valid()">(fn_dual_valid),
    function<"key()">(fn_dual_key),
    function<"current()">(fn_current),
    function<"next()">(fn_next),
    function<"getInnerIterator()">(fn_dual_get_inner_iterator),
    function<"getIteratorIndex()">(fn_get_iterator_index),
    function<"getArrayIterator()">(fn_get_array_iterator),
    function_table_end,
};

// A wrong argument of append draws a warning. With the class in the method's row the engine would throw before the
// call, so it is entered afterwards, for reflection and for subclasses that repeat it.
void name_class_of_appended(vorn_function* append) {
    static vorn_arg_info info[2]; // of the result and the parameter
    std::copy_n(append->common.arg_info - 1, 2, info);
    info[1].type = vorn_type::of_class(vorn_ce_iterator->name, false);
    append->common.arg_info = &info[1];
}

} // namespace

void skl_declare_append_iterator() {
    skl_ce_AppendIterator =
        vorn_declare_class({.name = "AppendIterator", .methods = methods, .parent = skl_ce_IteratorIterator});
    name_class_of_appended(vorn_hash_str_find_ptr<vorn_function>(&skl_ce_AppendIterator->function_table, "append"));
}
