// The methods of ArrayObject, ArrayIterator and RecursiveArrayIterator.
#include "Vorn/base/vorn_sort.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/vm/vorn_globals.h"
#include "array_object.h"
#include "ext/skl/skl_module.h"
#include "ext/skl/stored_form.h"
#include "main/kiv.h"

vorn_object_handlers skl_array_object_handlers;
vorn_object_handlers skl_array_iterator_handlers;

namespace {

void construct(vorn_execute_data* frame, skl_array_record& self, const vval* input, int64_t flags) {
    if (input && !skl_array_refuses_change(self))
        skl_array_set_storage(self, input, static_cast<uint32_t>(flags), frame->num_args() == 1);
}

void fn_construct_object(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    vval* input = nullptr;
    int64_t flags = 0;
    vorn_class_entry* iterator_class = nullptr;
    if (!read_args_or_throw(frame, this_record(self), OPTIONAL, as_passed(input), flags,
                            subclass_of(iterator_class, vorn_ce_iterator)))
        return;
    if (iterator_class) self->iterator_class = iterator_class;
    construct(frame, *self, input, flags);
}

void fn_construct_iterator(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    vval* input = nullptr;
    int64_t flags = 0;
    if (read_args_or_throw(frame, this_record(self), OPTIONAL, as_passed(input), flags))
        construct(frame, *self, input, flags);
}

void fn_offset_exists(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    vval* offset;
    if (!read_args(frame, this_record(self), offset)) return;
    return_value->set_bool(skl_array_has_element(*self, offset, ELEMENT_EXISTS, skl_overrides::off));
}

void fn_offset_get(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    vval* offset;
    if (!read_args(frame, this_record(self), offset)) return;
    vval_copy_deref(return_value, skl_array_read_element(*self, offset, FETCH_R, nullptr, skl_overrides::off));
}

void fn_offset_set(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    vval *offset, *value;
    if (read_args(frame, this_record(self), offset, value))
        skl_array_write_element(*self, offset, value, skl_overrides::off);
}

void fn_offset_unset(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    vval* offset;
    if (read_args(frame, this_record(self), offset)) skl_array_unset_element(*self, offset, skl_overrides::off);
}

void fn_append(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    vval* value;
    if (read_args(frame, this_record(self), value)) skl_array_append(*self, value);
}

void fn_get_array_copy(vorn_execute_data* frame, vval* return_value) {
    return_value->set_new_array(skl_array_copy_elements(*vorn_this<skl_array_record>(frame)));
}

void fn_count(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) return_value->set_long(skl_array_count_elements(*self));
}

void fn_get_flags(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->flags & ARRAY_PUBLIC_FLAGS);
}

void set_public_flags(skl_array_record& self, int64_t flags) {
    self.flags = (self.flags & ~ARRAY_PUBLIC_FLAGS) | static_cast<uint32_t>(flags & ARRAY_PUBLIC_FLAGS);
}

void fn_set_flags(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    int64_t flags;
    if (read_args(frame, this_record(self), flags)) set_public_flags(*self, flags);
}

// Gives a table the order of another; keys that the other lacks come last.
void arrange_like(vorn_array* table, const vorn_array* model) {
    static const vorn_array* order;
    order = model;
    static constexpr auto rank = [](const vorn_hash_bucket* bucket) {
        vval* found = bucket->key ? vorn_hash_find(order, bucket->key) : vorn_hash_index_find(order, bucket->h);
        return found ? reinterpret_cast<vorn_hash_bucket*>(found) - order->data : order->used;
    };
    auto compare = [](const vorn_hash_bucket* a, const vorn_hash_bucket* b) { return int(rank(a) - rank(b)); };
    vorn_hash_sort_ex(table, vorn_sort, compare, false);
}

// Has the script function of the method's name sort the elements. A table of properties or variables stays in its place
// and only takes over the order, since its entries stand for cells elsewhere.
void skl_array_call_sort(vorn_execute_data* frame, vval* return_value, const vval* argument) {
    skl_array_record& owner = vorn_this<skl_array_record>(frame)->owner();
    bool is_replaced = owner.storage.is_array() && owner.storage.arr != &executor_globals.symbol_table;
    vval name = vorn_string_value(frame->func->common.name), arguments[2];
    if (is_replaced) vval_copy(&arguments[0], &owner.storage);
    else arguments[0].set_new_array(skl_array_copy_elements(owner));
    vval* sorted = &vval_make_reference(&arguments[0])->val;
    if (argument) arguments[1] = *argument;

    ++owner.std.gc.refcount;
    ++owner.sort_depth;
    vorn_undo_if_fatal([&] { _call_user_function_ex(nullptr, &name, return_value, argument ? 2 : 1, arguments, true); },
                       [&] { --owner.sort_depth; }); // after an exit, shutdown functions may use the object
    --owner.sort_depth;
    if (return_value->is_undef()) return_value->set_null();
    if (sorted->is_array() && !sorted->arr->is_immutable()) {
        if (is_replaced) {
            vval_hold(sorted);
            vval_replace(&owner.storage, sorted);
        } else {
            arrange_like(skl_array_writable_table(owner), sorted->arr);
        }
    }
    vval_release(&arguments[0]);
    vorn_release(&owner.std.gc);
}

void fn_sort_naturally(vorn_execute_data* frame, vval* return_value) {
    skl_array_call_sort(frame, return_value, nullptr);
}

void fn_sort_with_flags(vorn_execute_data* frame, vval* return_value) {
    vval* flags = nullptr;
    if (read_args_quietly(frame, OPTIONAL, flags)) skl_array_call_sort(frame, return_value, flags);
    else vorn_throw_exception(skl_ce_BadMethodCallException, "Function expects one argument at most", 0);
}

void fn_sort_with_callback(vorn_execute_data* frame, vval* return_value) {
    vval* callback;
    if (read_args_quietly(frame, callback)) skl_array_call_sort(frame, return_value, callback);
    else vorn_throw_exception(skl_ce_BadMethodCallException, "Function expects exactly one argument", 0);
}

void fn_serialize(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (!read_args(frame, this_record(self))) return;
    skl_form_writer form;
    form.mark("x:");
    form.integer(self->flags & ARRAY_CLONE_MASK);
    if (!(self->flags & ARRAY_STORAGE_SELF)) {
        form.value(self->storage);
        form.mark(";");
    }
    form.members(&self->std);
    form.finish(return_value);
}

// False for a fault in the text. An object that cannot serve as storage has its own exception.
bool read_form(skl_form_reader& form, skl_array_record& self) {
    int64_t flags;
    if (!form.mark("x:") || !form.integer(&flags)) return false;
    if (flags & ARRAY_STORAGE_SELF) {
        set_public_flags(self, flags);
        skl_array_replace_storage(self, vval{});
        return form.members(&self.std);
    }
    if (std::string_view("aOCr").find(form.peek()) == std::string_view::npos) return false;
    const vval* storage = form.value();
    if (!storage || !(storage->is_array() || storage->is_object())) return false;
    set_public_flags(self, flags);
    if (storage->is_array() && storage->is_counted()) {
        vval_hold(storage); // not a copy: back-references further on must find these very elements
        skl_array_replace_storage(self, *storage);
    } else if (!skl_array_set_storage(self, storage, 0, true)) {
        return true;
    }
    return form.mark(";") && form.members(&self.std);
}

void fn_unserialize(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    std::string_view text;
    if (!read_args(frame, this_record(self), text) || text.empty() || skl_array_refuses_change(*self)) return;
    skl_form_reader form{text};
    form.finish(read_form(form, *self));
}

void fn_get_iterator(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (!read_args(frame, this_record(self))) return;
    if (!instanceof_function(self->iterator_class, skl_ce_ArrayIterator))
        return kiv_error_docref0(nullptr, E_COMPILE_ERROR,
                                 "Internal compiler error, Class is not child of ArrayObject or ArrayIterator");
    if (skl_instantiate(self->iterator_class, return_value) != SUCCESS) return;
    vval storage = vorn_object_value(&self->std);
    if (skl_array_record* iterator = skl_as_array_object(return_value->obj)) // not so where the class is disabled
        skl_array_set_storage(*iterator, &storage, 0, true);
}

void fn_exchange_array(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    vval* input;
    if (!read_args(frame, this_record(self), as_passed(input)) || skl_array_refuses_change(*self)) return;
    return_value->set_new_array(skl_array_copy_elements(*self));
    skl_array_set_storage(*self, input, 0, true);
}

void fn_set_iterator_class(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    vorn_class_entry* ce;
    if (read_args(frame, this_record(self), subclass_of(ce, vorn_ce_iterator))) self->iterator_class = ce;
}

void fn_get_iterator_class(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) return_value->set_string(vorn_string_copy(self->iterator_class->name));
}

// The value at the position, or null.
vval* current_value(skl_array_record& self) {
    vorn_hash_bucket* bucket = skl_array_current(self);
    vval* element = bucket ? vorn_hash_through_indirect(&bucket->val) : nullptr;
    return element ? vval_deref(element) : nullptr;
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) skl_array_reset_position(*self);
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(skl_array_current(*self));
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (!read_args(frame, this_record(self))) return;
    if (const vval* value = current_value(*self)) vval_copy(return_value, value);
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) skl_array_current_key(*self, return_value);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    if (read_args(frame, this_record(self))) skl_array_advance(*self);
}

void fn_seek(vorn_execute_data* frame, vval*) {
    skl_array_record* self;
    int64_t position;
    if (!read_args(frame, this_record(self), position)) return;
    if (position >= 0 && skl_array_seek(*self, position)) return;
    vorn_throw_exception_ex(skl_ce_OutOfBoundsException, 0, "Seek position %ld is out of range", position);
}

void fn_has_children(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (!read_args(frame, this_record(self))) return;
    const vval* value = current_value(*self);
    return_value->set_bool(value && (value->is_array() || (value->is_object() && !(self->flags & CHILD_ARRAYS_ONLY))));
}

void fn_get_children(vorn_execute_data* frame, vval* return_value) {
    skl_array_record* self;
    if (!read_args(frame, this_record(self))) return;
    const vval* value = current_value(*self);
    if (!value || (value->is_object() && self->flags & CHILD_ARRAYS_ONLY)) return;
    if (value->is_object() && instanceof_function(value->obj->ce, self->std.ce)) return vval_copy(return_value, value);
    vval arguments[] = {*value, vorn_long_value(self->flags)};
    vval_hold(value);
    skl_new_with_arguments(return_value, self->std.ce, arguments);
    vval_release(&arguments[0]);
}

// clang-format off
constexpr vorn_function_entry object_methods[] = {
    function<"__construct($input=, $flags=, $iterator_class=)">(fn_construct_object),
    function<"offsetExists($index)">(fn_offset_exists),
    function<"offsetGet($index)">(fn_offset_get),
    function<"offsetSet($index, $newval)">(fn_offset_set),
    function<"offsetUnset($index)">(fn_offset_unset),
    function<"append($value)">(fn_append),
    function<"getArrayCopy()">(fn_get_array_copy),
    function<"count()">(fn_count),
    function<"getFlags()">(fn_get_flags),
    function<"setFlags($flags)">(fn_set_flags),
    function<"asort()">(fn_sort_with_flags),
    function<"ksort()">(fn_sort_with_flags),
    function<"uasort($cmp_function)">(fn_sort_with_callback),
    function<"uksort($cmp_function)">(fn_sort_with_callback),
    function<"natsort()">(fn_sort_naturally),
    function<"natcasesort()">(fn_sort_naturally),
    function<"unserialize($serialized)">(fn_unserialize),
    function<"serialize()">(fn_serialize),
    function<"getIterator()">(fn_get_iterator),
    function<"exchangeArray($input)">(fn_exchange_array),
    function<"setIteratorClass($iteratorClass)">(fn_set_iterator_class),
    function<"getIteratorClass()">(fn_get_iterator_class),
    function_table_end,
};

constexpr vorn_function_entry iterator_methods[] = {
    function<"__construct($input=, $flags=)">(fn_construct_iterator),
    function<"offsetExists($index)">(fn_offset_exists),
    function<"offsetGet($index)">(fn_offset_get),
    function<"offsetSet($index, $newval)">(fn_offset_set),
    function<"offsetUnset($index)">(fn_offset_unset),
    function<"append($value)">(fn_append),
    function<"getArrayCopy()">(fn_get_array_copy),
    function<"count()">(fn_count),
    function<"getFlags()">(fn_get_flags),
    function<"setFlags($flags)">(fn_set_flags),
    function<"asort()">(fn_sort_with_flags),
    function<"ksort()">(fn_sort_with_flags),
    function<"uasort($cmp_function)">(fn_sort_with_callback),
    function<"uksort($cmp_function)">(fn_sort_with_callback),
    function<"natsort()">(fn_sort_naturally),
    function<"natcasesort()">(fn_sort_naturally),
    function<"unserialize($serialized)">(fn_unserialize),
    function<"serialize()">(fn_serialize),
    function<"rewind()">(fn_rewind),
    function<"current()">(fn_current),
    function<"key()">(fn_key),
    function<"next()">(fn_next),
    function<"valid()">(fn_valid),
    function<"seek($position)">(fn_seek),
    function_table_end,
};

constexpr vorn_function_entry recursive_methods[] = {
    function<"hasChildren()">(fn_has_children),
    function<"getChildren()">(fn_get_children),
    function_table_end,
};
// clang-format on

constexpr vorn_constant_entry constants[] = {{"STD_PROP_LIST", STD_PROP_LIST}, {"ARRAY_AS_PROPS", ARRAY_AS_PROPS}};
constexpr vorn_constant_entry recursive_constants[] = {{"CHILD_ARRAYS_ONLY", CHILD_ARRAYS_ONLY}};

} // namespace

void skl_array_module_startup() {
    skl_ce_ArrayObject = vorn_native_class<skl_array_record, skl_array_object_handlers>::declare({
        .name = "ArrayObject",
        .methods = object_methods,
        .interfaces = {vorn_ce_aggregate, vorn_ce_arrayaccess, vorn_ce_serializable, vorn_ce_countable},
        .constants = constants,
    });
    skl_ce_ArrayIterator = vorn_native_class<skl_array_record, skl_array_iterator_handlers>::declare({
        .name = "ArrayIterator",
        .methods = iterator_methods,
        .interfaces = {vorn_ce_iterator, vorn_ce_arrayaccess, skl_ce_SeekableIterator, vorn_ce_serializable,
                       vorn_ce_countable},
        .constants = constants,
        .get_iterator = skl_array_make_iterator,
    });
    skl_ce_RecursiveArrayIterator = vorn_declare_class({
        .name = "RecursiveArrayIterator",
        .methods = recursive_methods,
        .parent = skl_ce_ArrayIterator,
        .interfaces = {skl_ce_RecursiveIterator},
        .constants = recursive_constants,
        .get_iterator = skl_array_make_iterator,
    });
    skl_array_fill_handlers(skl_array_object_handlers);
    skl_array_fill_handlers(skl_array_iterator_handlers);
}
