// FilterIterator, which passes the elements that accept() likes, and the filters that ask a callback or for children.
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/runtime/vorn_api.h"
#include "dual_iterator.h"

// Doubles as accept() of ParentIterator, which thereby passes just the elements that have
// children.
void fn_filter_has_children(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    *return_value = skl_call_method(self->inner, "haschildren");
    // An undefined result means that the call gave nothing, and counts as no children.
    if (return_value->is_undef()) return_value->set_false();
}

// The first argument is overwritten without a release, so the caller must leave it empty. The new
// object gets the class of this very object, which may be a subclass from a script, so that
// subclass's constructor must accept these arguments.
void skl_filter_children(skl_dual_iterator& self, std::span<vval> arguments, vval* return_value) {
    arguments[0] = skl_call_method(self.inner, "getchildren");
    if (arguments[0].is_undef()) return;
    skl_new_with_arguments(return_value, self.std.ce, arguments);
    vval_release(&arguments[0]);
}

namespace {

// Moves on to the next element that is accepted. Those that aren't don't count as positions.
void skl_filter_fetch(skl_dual_iterator& self) {
    // With the elements 1, 2, 3, 4 and an accept() that likes even ones, rewind() fetches 1, steps
    // on and keeps 2, still at position 0. The following next() makes the position 1, passes over
    // 3 and keeps 4.
    while (skl_dual_iterator_fetch(self, skl_valid_check::on)) {
        // Called by name on the object, so that an accept() written in a script subclass is found.
        if (skl_take_truth(skl_call_method(vorn_object_value(&self.std), "accept"))) return;
        if (executor_globals.exception) return;
        // Steps the inner iterator directly, because skl_dual_iterator_next would count the
        // refused element as a position. The fetch at the top of the loop drops that element.
        skl_step_forward(self.inner_iterator);
    }
    // Reached at the end and also when a fetch threw, in which case a value without its key may
    // have to go.
    skl_dual_iterator_free_current(self);
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    skl_dual_iterator_rewind(*self);
    skl_filter_fetch(*self);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    skl_dual_iterator_next(*self);
    skl_filter_fetch(*self);
}

// Hands over the children alone. A subclass whose constructor requires more arguments has to
// supply its own getChildren().
void fn_get_children(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    vval arguments[1];
    if (read_args(frame, this_record(self))) skl_filter_children(*self, arguments, return_value);
}

// Children are filtered on behalf of whoever walks the filter. So a method that the caller may call, but not everybody,
// or that it names by its own class, is kept as a closure.
bool depends_on_caller(const vorn_callable& callback) {
    const vorn_function* function = callback.cache.function_handler;
    const vval* callable = &callback.info.function_name;
    // A function outside any class, and a callable that is an object itself, mean the same to
    // every caller.
    if (!function->common.scope || callable->is_object()) return false;
    // A string that leads to a method names its class in text, which may be relative to the
    // caller.
    if (callable->is_string() || !function->has(VORN_FN_PUBLIC) || function->has(VORN_FN_TRAMPOLINE)) return true;
    // Only an array is left here. [$object, 'm'] with a public method can be kept as given, while
    // ['self', 'm'] needs the closure, since self means something only inside the calling class.
    return !vval_deref(vorn_hash_index_find(callable->arr, 0))->is_object();
}

template <skl_dual_kind Kind, vorn_class_entry*& Required>
void fn_construct_with_callback(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, Kind);
    vorn_object* inner;
    vorn_callable callback;
    if (!self || !read_args_or_throw(frame, of_class(inner, Required), callback)) return;
    // The copied callable only borrows its values at first. The lines below give each of them a
    // reference that release() can drop.
    auto* filter = new (emalloc<skl_callback_filter>()) skl_callback_filter{callback};
    vorn_hold_callable(&filter->given, &callback.info.function_name);
    vval* callable = &filter->info.function_name;
    if (depends_on_caller(callback)) {
        vorn_create_closure_from_callable(callable, &callback.cache);
        // Resolves the callable again, now for the closure, so that the cache agrees with the
        // value that is kept.
        vorn_is_callable_ex(callable, nullptr, 0, nullptr, &filter->cache, nullptr);
    } else {
        // Takes a second reference to the same value, as release() drops both this one and the one
        // in given.
        vval_copy(callable, &filter->given);
    }
    // Must follow the new resolution above, which may have put another object into the cache.
    if (filter->cache.object) ++filter->cache.object->gc.refcount;
    filter->info.no_separation = false;
    // Stored before the inner iterator is set, so the record owns the filter and frees it even if
    // that step throws.
    self->callback_filter = filter;
    skl_dual_iterator_set_inner(*self, inner);
}

// The result is false until the callback has answered, so having no element, or a callback that
// throws, counts as refusal.
void fn_accept_by_callback(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    auto* self = vorn_unchecked_this<skl_dual_iterator>(frame);
    return_value->set_false();
    if (self->current_data.is_undef() || self->current_key.is_undef()) return;
    if (!self->callback_filter) return skl_complain_unconstructed();

    uint64_t dropped_before = self->elements_dropped;
    vval arguments[] = {self->current_data, self->current_key, self->inner}, verdict;
    // The callback may move this iterator and so drop the element, or cause the inner object to be
    // replaced. These references keep the arguments alive until it returns.
    for (const vval& argument : arguments) vval_hold(&argument);
    vorn_callable callback = *self->callback_filter; // a call writes to it, and the callback may call this again
    if (callback.call(&verdict, std::span(arguments))) {
        *return_value = skl_plain_value(verdict);
        // What the callback took by reference changes the element, unless it has moved on to another.
        if (self->elements_dropped == dropped_before) {
            // If the callback takes its value by reference and turns 5 into 10, current() gives 10
            // afterwards. The swap leaves the former value in the arguments, where the loop below
            // releases it. Had the callback called next() on this filter, the count would differ
            // and the 10 would be discarded.
            std::swap(self->current_data, arguments[0]);
            std::swap(self->current_key, arguments[1]);
        }
    }
    for (vval& argument : arguments) vval_release(&argument);
}

// A constructor written in script may have declared that its callback is a string or an array.
bool declares_type_of(const vorn_function* constructor, const vval& callback) {
    if (!constructor->is_user_code() || constructor->common.arg_count < 2) return false;
    const vorn_type type = constructor->common.arg_info[1].type;
    return type.is_code() && type.code() == callback.tag;
}

void fn_get_children_with_callback(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    if (!self->callback_filter) return skl_complain_unconstructed();
    const skl_callback_filter& filter = *self->callback_filter;
    const bool as_given = declares_type_of(self->std.ce->constructor, filter.given);
    // The first cell stays empty for the children. The second only borrows the callable from the
    // filter, which is why skl_filter_children must not release it.
    vval arguments[] = {{}, as_given ? filter.given : filter.info.function_name};
    skl_filter_children(*self, arguments, return_value);
}

constexpr vorn_function_entry filter_methods[] = {
    function<"__construct(Iterator $iterator)">(fn_dual_construct<kind_default, vorn_ce_iterator>),
    function<"rewind()">(fn_rewind),
    function<"valid()">(fn_dual_valid),
    function<"key()">(fn_dual_key),
    function<"current()">(fn_dual_current),
    function<"next()">(fn_next),
    function<"getInnerIterator()">(fn_dual_get_inner_iterator),
    abstract_method<"accept()">(),
    function_table_end,
};

// Lists no accept(), so that method stays abstract and the class needs a subclass to supply it.
constexpr vorn_function_entry recursive_methods[] = {
    function<"__construct(RecursiveIterator $iterator)">(fn_dual_construct<kind_default, skl_ce_RecursiveIterator>),
    function<"hasChildren()">(fn_filter_has_children),
    function<"getChildren()">(fn_get_children),
    function_table_end,
};

constexpr vorn_function_entry callback_methods[] = {
    function<"__construct(Iterator $iterator, $callback)">(
        fn_construct_with_callback<kind_callback_filter, vorn_ce_iterator>),
    function<"accept()">(fn_accept_by_callback),
    function_table_end,
};

constexpr vorn_function_entry recursive_callback_methods[] = {
    function<"__construct(RecursiveIterator $iterator, $callback)">(
        fn_construct_with_callback<kind_recursive_callback_filter, skl_ce_RecursiveIterator>),
    function<"hasChildren()">(fn_filter_has_children),
    function<"getChildren()">(fn_get_children_with_callback),
    function_table_end,
};

// hasChildren() and getChildren() come from RecursiveFilterIterator. Since getChildren() creates
// the same class again, the children are filtered by the same rule at every depth.
constexpr vorn_function_entry parent_methods[] = {
    function<"__construct(RecursiveIterator $iterator)">(fn_dual_construct<kind_default, skl_ce_RecursiveIterator>),
    function<"accept()">(fn_filter_has_children),
    function_table_end,
};

} // namespace

// Parents come before their children, because each declaration reads the parent's class pointer at
// once. RecursiveIterator and IteratorIterator must therefore exist already.
void skl_declare_filter_iterators() {
    skl_ce_FilterIterator = vorn_declare_class({
        .name = "FilterIterator",
        .methods = filter_methods,
        .parent = skl_ce_IteratorIterator,
        .flags = VORN_CLASS_EXPLICIT_ABSTRACT,
    });
    skl_ce_RecursiveFilterIterator = vorn_declare_class({
        .name = "RecursiveFilterIterator",
        .methods = recursive_methods,
        .parent = skl_ce_FilterIterator,
        .interfaces = {skl_ce_RecursiveIterator},
    });
    skl_ce_CallbackFilterIterator = vorn_declare_class(
        {.name = "CallbackFilterIterator", .methods = callback_methods, .parent = skl_ce_FilterIterator});
    skl_ce_RecursiveCallbackFilterIterator = vorn_declare_class({
        .name = "RecursiveCallbackFilterIterator",
        .methods = recursive_callback_methods,
        .parent = skl_ce_CallbackFilterIterator,
        .interfaces = {skl_ce_RecursiveIterator},
    });
    skl_ce_ParentIterator = vorn_declare_class(
        {.name = "ParentIterator", .methods = parent_methods, .parent = skl_ce_RecursiveFilterIterator});
}
