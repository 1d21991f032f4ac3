// IteratorIterator and the classes derived from it: each walks one other iterator and keeps its current element.
#pragma once

#include "steps.h"

struct pcre_cache_entry;

// Which constructor has run.
enum skl_dual_kind : int32_t {
    kind_unset = -1,
    kind_default,
    kind_limit,
    kind_caching,
    kind_recursive_caching,
    kind_iterator_iterator,
    kind_no_rewind,
    kind_infinite,
    kind_append,
    kind_regex,
    kind_recursive_regex,
    kind_callback_filter,
    kind_recursive_callback_filter,
};

// A filter by callback holds the callable's value and the object that it is bound to.
struct skl_callback_filter : vorn_callable {
    vval given; // the callable as it came; the value may be a closure made of it
};

// A constructor may have failed half-way, and a subclass may have called that of a more distant ancestor. So the
// methods don't go by the kind: they cope with the first value of every field.
struct skl_dual_iterator {
    vval inner;
    vorn_iterator* inner_iterator;
    vval current_data; // undefined: there is no element
    vval current_key;
    uint64_t elements_dropped; // tells whether the element is still the same after script code has run
    int64_t position;          // advances since the last rewind
    skl_dual_kind kind = kind_unset;

    int64_t limit_offset;
    int64_t limit_count = -1; // -1: no end

    int64_t caching_flags;
    vval caching_string; // this and the children belong to the current element
    vval caching_children;
    vval caching_cache; // an array, which scripts may share

    vval append_array_iterator;     // the ArrayIterator that has the appended iterators
    vorn_iterator* append_iterator; // over it; stands on the one that is being walked

    int64_t regex_flags;
    int64_t regex_preg_flags;
    pcre_cache_entry* regex_entry;
    vorn_string* regex_pattern;
    int32_t regex_mode;
    bool regex_use_preg_flags;

    skl_callback_filter* callback_filter;

    void init() { caching_cache.set_empty_array(); }
    void release();
    void list_cells(vorn_cell_list& cells);
    bool is_built() const { return kind != kind_unset; }
    void complain_unbuilt() { skl_complain_unconstructed(); }

    vorn_object std;
};

// The start of every constructor: the record with its kind set, or null with an exception when one has run before.
skl_dual_iterator* skl_dual_iterator_construct(vorn_execute_data* frame, skl_dual_kind kind);

// Makes a Traversable the inner iterator, or with null leaves none. The class, by default the object's, has the hook
// that walks it. An exception is pending when that refuses.
void skl_dual_iterator_set_inner(skl_dual_iterator& self, vorn_object* inner, vorn_class_entry* ce = nullptr);

// The constructor of the classes that take nothing but an iterator.
template <skl_dual_kind Kind, vorn_class_entry*& Required> void fn_dual_construct(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, Kind);
    vorn_object* inner;
    if (self && read_args_or_throw(frame, of_class(inner, Required))) skl_dual_iterator_set_inner(*self, inner);
}

enum class skl_valid_check : bool { off, on };

void skl_dual_iterator_free_current(skl_dual_iterator& self);
inline bool skl_dual_iterator_valid(skl_dual_iterator& self) { return skl_step_valid(self.inner_iterator); }
bool skl_dual_iterator_fetch(skl_dual_iterator& self, skl_valid_check check); // false at the end and on an exception
void skl_dual_iterator_rewind(skl_dual_iterator& self);
void skl_dual_iterator_next(skl_dual_iterator& self); // drops the element and fetches none

// Methods that several classes list as their own.
void fn_dual_valid(vorn_execute_data* frame, vval* return_value);
void fn_dual_key(vorn_execute_data* frame, vval* return_value);
void fn_dual_current(vorn_execute_data* frame, vval* return_value);
void fn_dual_get_inner_iterator(vorn_execute_data* frame, vval* return_value);
void fn_filter_has_children(vorn_execute_data* frame, vval* return_value);

// Makes a filter of the same class around the inner iterator's children. They go into the first of the arguments for
// its constructor; the others stay the caller's.
void skl_filter_children(skl_dual_iterator& self, std::span<vval> arguments, vval* return_value);

void skl_declare_iterator_iterator();
void skl_declare_filter_iterators();
void skl_declare_limit_iterator();
void skl_declare_caching_iterators();
void skl_declare_no_rewind_iterator();
void skl_declare_append_iterator();
void skl_declare_infinite_iterator();
void skl_declare_regex_iterators();
void skl_declare_empty_iterator();
