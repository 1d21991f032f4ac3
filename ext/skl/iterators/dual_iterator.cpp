// The steps that the family shares, and IteratorIterator itself.
#include "dual_iterator.h"

#include "ext/pcre/kiv_pcre.h"

// A constructor may have failed half-way or never run, so the plain pointers can still be null and
// are tested before use.
void skl_dual_iterator::release() {
    for (vval* cell : {&current_data, &current_key, &caching_string, &caching_children}) vval_release(cell);
    if (inner_iterator) vorn_iterator_dtor(inner_iterator);
    vval_release(&inner);
    vval_release(&caching_cache);
    if (append_iterator) vorn_iterator_dtor(append_iterator);
    vval_release(&append_array_iterator);
    if (regex_entry) kiv_pcre_pce_decref(regex_entry);
    vorn_string_release_maybe(regex_pattern);
    // The filter was built by placement new in emalloc memory, so no destructor runs: its three
    // references are dropped by hand, then the block goes back through _efree. The reference to
    // the bound object is the one that fn_construct_with_callback added.
    if (callback_filter) {
        vval_release(&callback_filter->info.function_name);
        vval_release(&callback_filter->given);
        if (vorn_object* bound = callback_filter->cache.object) vorn_release(&bound->gc);
        _efree(callback_filter);
    }
}

// Names the owned values that can lead to other objects. The caching string and the two regex
// pointers are owned as well, but only release() deals with them.
void skl_dual_iterator::list_cells(vorn_cell_list& cells) {
    for (vval* cell : {&inner, &current_data, &current_key, &caching_children, &caching_cache, &append_array_iterator})
        cells.add(*cell);
    cells.add(inner_iterator);
    cells.add(append_iterator);
    if (callback_filter) {
        cells.add(callback_filter->info.function_name);
        cells.add(callback_filter->given);
        cells.add(callback_filter->cache.object);
    }
}

skl_dual_iterator* skl_dual_iterator_construct(vorn_execute_data* frame, skl_dual_kind kind) {
    // The unchecked form is needed because the record isn't built yet at this point.
    auto* self = vorn_unchecked_this<skl_dual_iterator>(frame);
    if (self->is_built()) {
        vorn_throw_exception_ex(skl_ce_BadMethodCallException, 0,
                                "%s::getIterator() must be called exactly once per instance",
                                frame->func->common.scope->name->bytes);
        return nullptr;
    }
    // Set before the caller reads its arguments, so a constructor that then refuses them still
    // counts as run, and a second call throws.
    self->kind = kind;
    return self;
}

void skl_dual_iterator_set_inner(skl_dual_iterator& self, vorn_object* inner, vorn_class_entry* ce) {
    vval object{};
    vorn_iterator* iterator = nullptr;
    if (inner) {
        if (!ce) ce = inner->ce;
        object.set_object(inner);
        // The record takes a reference of its own. The caller keeps its own and must still release
        // it if it owns one, as fn_construct does with the result of getIterator().
        vval_hold(&object);
        iterator = ce->get_iterator(ce, &object, false);
    }
    // The new pair is in place before the old one is released. Releasing may run a destructor
    // written in script, which then finds the record whole instead of pointing at something half
    // destroyed.
    std::swap(self.inner, object);
    std::swap(self.inner_iterator, iterator);
    vval_release(&object);
    if (iterator) vorn_iterator_dtor(iterator);
}

// Leaves current_data undefined, which is how the family says that there is no element. The count
// rises even if there was none, so an unchanged count proves that nobody has dropped or fetched in
// between.
void skl_dual_iterator_free_current(skl_dual_iterator& self) {
    ++self.elements_dropped;
    vorn_iterator* iterator = self.inner_iterator;
    skl_holding(iterator, [&](auto& funcs) {
        if (funcs.invalidate_current) funcs.invalidate_current(iterator);
    });
    vval none{};
    vval_replace(&self.current_data, &none);
    vval_replace(&self.current_key, &none);
    vval_replace(&self.caching_string, &none);
    vval_replace(&self.caching_children, &none);
}

// Any earlier element is gone whatever the outcome. With the check off, the caller must have asked
// already whether the inner iterator is valid.
bool skl_dual_iterator_fetch(skl_dual_iterator& self, skl_valid_check check) {
    skl_dual_iterator_free_current(self);
    if (check == skl_valid_check::on && !skl_dual_iterator_valid(self)) return false;
    vval value = skl_step_current(self.inner_iterator);
    vval_replace(&self.current_data, &value);
    vval key = skl_step_key(self.inner_iterator, vorn_long_value(self.position));
    // The value is stored by now. When reading the key throws, the record is left with a value but
    // no key, which is why fn_accept_by_callback tests both and skl_filter_fetch drops the element
    // after a failed fetch.
    if (executor_globals.exception) vval_release(&key);
    else vval_replace(&self.current_key, &key);
    return !executor_globals.exception;
}

// Fetches nothing: the caller decides how. IteratorIterator takes the first element, a filter
// looks for the first accepted one, and LimitIterator seeks to its offset.
void skl_dual_iterator_rewind(skl_dual_iterator& self) {
    skl_dual_iterator_free_current(self);
    self.position = 0;
    skl_step_rewind(self.inner_iterator);
}

void skl_dual_iterator_next(skl_dual_iterator& self) {
    skl_dual_iterator_free_current(self);
    skl_step_forward(self.inner_iterator);
    if (self.position < INT64_MAX) ++self.position; // a window can be told to seek that far
}

// Answers from the kept element and doesn't ask the inner iterator. So the answer changes only
// when an element is fetched or dropped, even if script code moves the inner iterator directly.
void fn_dual_valid(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(!self->current_data.is_undef());
}

void fn_dual_key(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_copy_of(self->current_key);
}

void fn_dual_current(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_copy_of(self->current_data);
}

void fn_dual_get_inner_iterator(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_copy_of(self->inner);
}

namespace {

// The ancestor of this name by which the object can be walked. Null with an exception pending when it has none.
vorn_class_entry* class_to_walk_by(const vorn_object* object, vorn_string* name) {
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (ce && instanceof_function(object->ce, ce) && ce->get_iterator) {
        // Function tables are keyed by lower-case names. A class that has no such method passes;
        // one where it is abstract doesn't, as there would be no body to call.
        auto* method = vorn_hash_str_find_ptr<vorn_function>(&ce->function_table, "getiterator");
        if (!method || !method->has(VORN_FN_ABSTRACT)) return ce;
    }
    vorn_throw_exception(skl_ce_LogicException,
                         "Class to downcast to not found or not base class or does not implement Traversable", 0);
    return nullptr;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, kind_iterator_iterator);
    vorn_object* object;
    vorn_string* class_name = nullptr;
    if (!self || !read_args_or_throw(frame, of_class(object, vorn_ce_traversable), OPTIONAL, class_name)) return;
    vorn_class_entry* ce = object->ce;
    // The class name matters only for an object that is no Iterator. For an Iterator it is
    // ignored, without even a lookup.
    if (class_name && !instanceof_function(ce, vorn_ce_iterator)) ce = class_to_walk_by(object, class_name);
    if (!ce) return;
    // An aggregate can't be stepped itself, so it goes on below, where its getIterator() supplies
    // the inner iterator. Anything else is walked by the hook of the chosen class.
    if (!instanceof_function(ce, vorn_ce_aggregate)) return skl_dual_iterator_set_inner(*self, object, ce);

    vval inner = skl_call_method(vorn_object_value(object), "getiterator", ce);
    if (inner.is_object() && instanceof_function(inner.obj->ce, vorn_ce_traversable))
        skl_dual_iterator_set_inner(*self, inner.obj);
    else if (!executor_globals.exception)
        vorn_throw_exception_ex(skl_ce_LogicException, 0,
                                "%s::getIterator() must return an object that implements Traversable", ce->name->bytes);
    vval_release(&inner);
}

// The first element is fetched at once, since valid(), key() and current() look only at what the
// record holds.
void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    skl_dual_iterator_rewind(*self);
    skl_dual_iterator_fetch(*self, skl_valid_check::on);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    skl_dual_iterator_next(*self);
    skl_dual_iterator_fetch(*self, skl_valid_check::on);
}

constexpr vorn_function_entry methods[] = {
    function<"__construct(Traversable $iterator)">(fn_construct),
    function<"rewind()">(fn_rewind),
    function<"valid()">(fn_dual_valid),
    function<"key()">(fn_dual_key),
    function<"current()">(fn_dual_current),
    function<"next()">(fn_next),
    function<"getInnerIterator()">(fn_dual_get_inner_iterator),
    function_table_end,
};

} // namespace

// FilterIterator and LimitIterator name this class as their parent and bring no record type of
// their own, so their methods work on the record that is set up here.
void skl_declare_iterator_iterator() {
    using native = vorn_native_class<skl_dual_iterator>;
    skl_ce_IteratorIterator = native::declare(
        {.name = "IteratorIterator", .methods = methods, .interfaces = {vorn_ce_iterator, skl_ce_OuterIterator}});
    native::handlers.get_method = skl_outer_iterator_get_method;
}
