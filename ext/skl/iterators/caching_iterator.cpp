// CachingIterator and RecursiveCachingIterator. The inner iterator stands one element ahead of the one that they show.
#include <bit>

#include "dual_iterator.h"

namespace {

enum : int64_t {
    CALL_TOSTRING = 1, // the element is made a string when it is fetched
    TOSTRING_USE_KEY = 2,
    TOSTRING_USE_CURRENT = 4,
    TOSTRING_USE_INNER = 8, // the inner iterator is made a string when an element is fetched
    STRING_FLAGS = 15,
    FULL_CACHE = 256,
    PUBLIC_FLAGS = 0xFFFF,
    HAS_ELEMENT = 0x10000,
};

// False with an exception pending.
bool skl_caching_check_flags(int64_t flags) {
    if (std::popcount(static_cast<uint64_t>(flags & STRING_FLAGS)) <= 1) return true;
    vorn_throw_exception(
        skl_ce_InvalidArgumentException,
        "Flags must contain only one of CALL_TOSTRING, TOSTRING_USE_KEY, TOSTRING_USE_CURRENT, TOSTRING_USE_INNER", 0);
    return false;
}

// The table is held for the change, since a notice or the destructor of an old value may empty the cache.
template <class Change> void change_cache(skl_dual_iterator& self, Change change) {
    vval_separate(&self.caching_cache);
    vval cache = skl_copy_of(self.caching_cache);
    change(cache.arr);
    vval_release(&cache);
}

void empty_cache(skl_dual_iterator& self) {
    vval empty = vorn_empty_array_value();
    vval_replace(&self.caching_cache, &empty);
}

void remember_element(skl_dual_iterator& self) {
    vval key = skl_copy_of(self.current_key), value = skl_copy_of(self.current_data);
    change_cache(self, [&](vorn_array* cache) { array_set_vval_key(cache, &key, &value); });
    vval_release(&key);
    vval_release(&value);
}

// The children must be asked for now: once the script wants them, the inner iterator has moved on.
void fetch_children(skl_dual_iterator& self) {
    if (!skl_take_truth(skl_call_method(self.inner, "haschildren"))) return;
    vval arguments[] = {skl_call_method(self.inner, "getchildren"), vorn_long_value(self.caching_flags & PUBLIC_FLAGS)};
    vval children;
    if (!arguments[0].is_undef() && skl_new_with_arguments(&children, skl_ce_RecursiveCachingIterator, arguments))
        vval_replace(&self.caching_children, &children);
    vval_release(&arguments[0]);
}

void skl_caching_next(skl_dual_iterator& self) {
    if (!skl_dual_iterator_fetch(self, skl_valid_check::on)) {
        self.caching_flags &= ~HAS_ELEMENT;
        return;
    }
    self.caching_flags |= HAS_ELEMENT;
    if (self.caching_flags & FULL_CACHE) remember_element(self);
    if (self.kind == kind_recursive_caching) {
        fetch_children(self);
        if (!skl_survives_exception(self.caching_flags)) return;
    }
    if (self.caching_flags & (TOSTRING_USE_INNER | CALL_TOSTRING)) {
        const vval& source = self.caching_flags & TOSTRING_USE_INNER ? self.inner : self.current_data;
        vval text = vorn_string_value(skl_text_of(source));
        vval_replace(&self.caching_string, &text);
    }
    skl_step_forward(self.inner_iterator);
    ++self.position;
}

template <skl_dual_kind Kind, vorn_class_entry*& Required> void fn_construct(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, Kind);
    vorn_object* inner;
    int64_t flags = CALL_TOSTRING;
    if (!self || !read_args_or_throw(frame, of_class(inner, Required), OPTIONAL, flags)) return;
    if (!skl_caching_check_flags(flags)) return;
    self->caching_flags = flags & PUBLIC_FLAGS;
    skl_dual_iterator_set_inner(*self, inner);
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    skl_dual_iterator_rewind(*self);
    empty_cache(*self);
    skl_caching_next(*self);
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(self->caching_flags & HAS_ELEMENT);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) skl_caching_next(*self);
}

void fn_has_next(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(skl_dual_iterator_valid(*self));
}

void fn_to_string(vorn_execute_data* frame, vval* return_value) {
    auto* self = vorn_this<skl_dual_iterator>(frame);
    if (!self) return;
    if (self->caching_flags & TOSTRING_USE_KEY) return_value->set_string(skl_text_of(self->current_key));
    else if (self->caching_flags & TOSTRING_USE_CURRENT) return_value->set_string(skl_text_of(self->current_data));
    else if (self->caching_flags & STRING_FLAGS) return_value->set_string(skl_text_of(self->caching_string));
    else
        vorn_throw_exception_ex(skl_ce_BadMethodCallException, 0,
                                "%s does not fetch string value (see CachingIterator::__construct)",
                                self->std.ce->name->bytes);
}

void fn_get_flags(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->caching_flags);
}

void fn_set_flags(vorn_execute_data* frame, vval*) {
    auto* self = vorn_this<skl_dual_iterator>(frame);
    int64_t flags;
    if (!self || !read_args(frame, flags) || !skl_caching_check_flags(flags)) return;
    int64_t before = self->caching_flags;
    if (before & ~flags & CALL_TOSTRING) {
        vorn_throw_exception(skl_ce_InvalidArgumentException, "Unsetting flag CALL_TO_STRING is not possible", 0);
    } else if (before & ~flags & TOSTRING_USE_INNER) {
        vorn_throw_exception(skl_ce_InvalidArgumentException, "Unsetting flag TOSTRING_USE_INNER is not possible", 0);
    } else {
        self->caching_flags = (before & ~PUBLIC_FLAGS) | (flags & PUBLIC_FLAGS);
        if (flags & ~before & FULL_CACHE) empty_cache(*self);
    }
}

// The record of the method's object, or null after a complaint when it keeps no elements.
skl_dual_iterator* this_with_cache(vorn_execute_data* frame) {
    auto* self = vorn_this<skl_dual_iterator>(frame);
    if (!self || self->caching_flags & FULL_CACHE) return self;
    vorn_throw_exception_ex(skl_ce_BadMethodCallException, 0,
                            "%s does not use a full cache (see CachingIterator::__construct)",
                            self->std.ce->name->bytes);
    return nullptr;
}

void fn_offset_get(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self = this_with_cache(frame);
    vorn_string* index;
    if (!self || !read_args(frame, index)) return;
    if (const vval* value = vorn_symtable_find(self->caching_cache.arr, index)) vval_copy_deref(return_value, value);
    else vorn_error(E_NOTICE, "Undefined index: %s", index->bytes);
}

void fn_offset_set(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = this_with_cache(frame);
    vorn_string* index;
    vval* given;
    if (!self || !read_args(frame, index, given)) return;
    vval value = skl_copy_of(*given);
    change_cache(*self, [&](vorn_array* cache) { vorn_symtable_update(cache, index, &value); });
}

void fn_offset_unset(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = this_with_cache(frame);
    vorn_string* index;
    if (self && read_args(frame, index))
        change_cache(*self, [&](vorn_array* cache) { vorn_symtable_del(cache, index); });
}

void fn_offset_exists(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self = this_with_cache(frame);
    vorn_string* index;
    if (self && read_args(frame, index)) return_value->set_bool(vorn_symtable_find(self->caching_cache.arr, index));
}

void fn_get_cache(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (skl_dual_iterator* self = this_with_cache(frame)) vval_copy(return_value, &self->caching_cache);
}

void fn_count(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (skl_dual_iterator* self = this_with_cache(frame)) return_value->set_long(self->caching_cache.arr->count);
}

void fn_has_children(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(!self->caching_children.is_undef());
}

void fn_get_children(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_copy_of(self->caching_children);
}

// clang-format off
constexpr vorn_function_entry methods[] = {
    function<"__construct(Iterator $iterator, $flags=)">(fn_construct<kind_caching, vorn_ce_iterator>),
    function<"rewind()">(fn_rewind),
    function<"valid()">(fn_valid),
    function<"key()">(fn_dual_key),
    function<"current()">(fn_dual_current),
    function<"next()">(fn_next),
    function<"hasNext()">(fn_has_next),
    function<"__toString()">(fn_to_string),
    function<"getInnerIterator()">(fn_dual_get_inner_iterator),
    function<"getFlags()">(fn_get_flags),
    function<"setFlags($flags)">(fn_set_flags),
    function<"offsetGet($index)">(fn_offset_get),
    function<"offsetSet($index, $newval)">(fn_offset_set),
    function<"offsetUnset($index)">(fn_offset_unset),
    function<"offsetExists($index)">(fn_offset_exists),
    function<"getCache()">(fn_get_cache),
    function<"count()">(fn_count),
    function_table_end,
};

constexpr vorn_function_entry recursive_methods[] = {
    function<"__construct(Iterator $iterator, $flags=)">(fn_construct<kind_recursive_caching, skl_ce_RecursiveIterator>),
    function<"hasChildren()">(fn_has_children),
    function<"getChildren()">(fn_get_children),
    function_table_end,
};

constexpr vorn_constant_entry constants[] = {
    {"CALL_TOSTRING", CALL_TOSTRING},
    {"CATCH_GET_CHILD", CATCH_GET_CHILD},
    {"TOSTRING_USE_KEY", TOSTRING_USE_KEY},
    {"TOSTRING_USE_CURRENT", TOSTRING_USE_CURRENT},
    {"TOSTRING_USE_INNER", TOSTRING_USE_INNER},
    {"FULL_CACHE", FULL_CACHE},
};
// clang-format on

} // namespace

void skl_declare_caching_iterators() {
    skl_ce_CachingIterator = vorn_declare_class({
        .name = "CachingIterator",
        .methods = methods,
        .parent = skl_ce_IteratorIterator,
        .interfaces = {vorn_ce_arrayaccess, vorn_ce_countable},
        .constants = constants,
    });
    skl_ce_RecursiveCachingIterator = vorn_declare_class({
        .name = "RecursiveCachingIterator",
        .methods = recursive_methods,
        .parent = skl_ce_CachingIterator,
        .interfaces = {skl_ce_RecursiveIterator},
    });
}
