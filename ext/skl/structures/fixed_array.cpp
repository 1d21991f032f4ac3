// SklFixedArray: a row of cells with the indexes 0 to size − 1.
#include <algorithm>

#include "Vorn/vm/vorn_globals.h"
#include "ext/skl/container.h"
#include "ext/skl/skl_module.h"

namespace {

// The native record of one array. The dimension handlers, the script methods and the foreach
// cursor all work on these cells, and find() is the range check that they share. The size always
// matches the number of cells in the block, except for moments inside grow and shrink.
struct skl_fixedarray_object {
    int64_t size;
    vval* elements;  // a cell that was never written, or was unset, is undefined
    int64_t current; // shared by the Iterator methods and every foreach
    // Dumps and serialize read the cells as properties with integer keys. These copies become null before a cell
    // changes, so they keep no value alive. The keys stay, since array_walk or next() may be on its way through them.
    bool has_view;
    bool is_view_walked; // by array_walk, which may write to it
    // These are set when a subclass overrides the method in question. The handlers call a set one
    // and otherwise work on the cells directly.
    vorn_override offset_get_method, offset_set_method, offset_exists_method, offset_unset_method, count_method;

    std::span<vval> cells() const { return {elements, static_cast<size_t>(size)}; }
    // Callers may pass any number, such as the −1 of an unusable offset or a position that has run
    // past the end.
    vval* find(int64_t index) const { return index >= 0 && index < size ? elements + index : nullptr; }

    void init();
    void release() {
        for (vval& cell : cells()) vval_release(&cell);
        _efree(elements);
    }
    // The target must be a fresh record without cells. Then grow makes all its cells undefined,
    // and copying over them loses no value.
    void copy_from(const skl_fixedarray_object& other) {
        grow(other.size);
        for (int64_t i = 0; i < size; ++i) vval_copy(elements + i, other.elements + i);
        has_view = other.has_view;
    }
    void list_cells(vorn_cell_list& list) { list.add(cells()); }

    // Takes a size that is not below the present one; smaller sizes are for shrink. From 3 to 5,
    // the block is enlarged and cells 3 and 4 start out undefined.
    void grow(int64_t new_size) {
        if (new_size == size) return;
        elements = erealloc_array(elements, static_cast<size_t>(new_size));
        std::fill(elements + size, elements + new_size, vval{});
        size = new_size;
    }

    // The cells that go are released when the array has its new size, since their destructors may use it. Whichever
    // are fewer, those or the ones that stay, move to a new block.
    void shrink(int64_t new_size) {
        auto kept = static_cast<size_t>(new_size);
        std::span<vval> dropped = cells().subspan(kept);
        vval* block = emalloc_array<vval>(std::min(kept, dropped.size()));
        // Cells move between the blocks as they are, without counting references. From 10 to 3,
        // the 3 that stay are copied out and the blocks swapped, so the 7 dropped ones lie in the
        // old block. From 10 to 8, the 2 dropped ones are copied out and the array's own block is
        // cut.
        if (kept <= dropped.size()) {
            std::copy_n(elements, kept, block);
            std::swap(elements, block);
        } else {
            dropped = {block, std::copy(dropped.begin(), dropped.end(), block)};
            elements = erealloc_array(elements, kept);
        }
        size = new_size;
        // Both the dropped cells and their block belong to this call alone, so a destructor may
        // even resize the array again.
        for (vval& cell : dropped) vval_release(&cell);
        _efree(block);
    }

    // Also removes the keys of all but the first `kept` cells. A destructor may run in here and make the view anew.
    VORN_COLD void drop_view(int64_t kept = INT64_MAX) {
        do {
            // With a view, all keys are visited. With 5 cells and 3 kept, the keys 4 and 3 are
            // deleted and 2, 1 and 0 become null. Without one, the lower keys are null already and
            // just those from `kept` on need deleting. The mark is cleared before any value goes,
            // so a view that a destructor makes sets it again and causes another round.
            int64_t first = std::exchange(has_view, false) ? 0 : kept;
            for (int64_t i = size; i-- > first;) {
                // Fetched anew for each key, because the release before may have run a destructor
                // that changed the object's properties.
                vorn_array* properties = vorn_own_properties(&std);
                vval* shown = vorn_hash_index_find(properties, i);
                if (shown && i < kept) vval_replace(shown, &executor_globals.null_value);
                else if (shown) vorn_hash_index_del(properties, i);
            }
        } while (has_view);
    }

    vorn_object std;
};

skl_fixedarray_object& record_of(vval* object) { return *vorn_native<skl_fixedarray_object>(object->obj); }

// A missing offset, as in an append with empty brackets, comes as a null pointer. It becomes −1,
// which no cell has, so appending ends in the exception for a bad index.
VORN_INLINE int64_t index_of(vval* offset) {
    return !offset ? -1 : offset->is_long() ? offset->num : skl_offset_convert_to_long(offset);
}

// Null after an exception.
VORN_INLINE vval* require_cell(const skl_fixedarray_object& self, int64_t index) {
    vval* cell = self.find(index);
    if (!cell) vorn_throw_exception(skl_ce_RuntimeException, "Index invalid or out of range", 0);
    return cell;
}

// An undefined value unsets the cell.
VORN_INLINE void store(skl_fixedarray_object& self, vval* offset, const vval& value) {
    // The index and the copy are taken first, since dropping the view can run destructors that
    // free the offset or the value. The cell is looked up last, because they can resize the array
    // too.
    int64_t index = index_of(offset);
    vval copy;
    vval_copy_deref(&copy, &value);
    if (VORN_UNLIKELY(self.has_view)) self.drop_view();
    if (vval* cell = require_cell(self, index)) vval_replace(cell, &copy);
    else vval_release(&copy);
}

// A cell that holds null does exist; one that was never written or was unset does not.
bool has_cell(const skl_fixedarray_object& self, vval* offset, bool check_empty) {
    vval* cell = self.find(index_of(offset));
    return cell && !cell->is_undef() && (!check_empty || vval_is_true(cell));
}

// An overriding offsetExists decides alone, and a call that fails counts as no.
int skl_fixedarray_has_dimension(vval* object, vval* offset, int check_empty) {
    skl_fixedarray_object& self = record_of(object);
    if (!self.offset_exists_method) return has_cell(self, offset, check_empty);
    vval answer;
    return self.offset_exists_method.call(&self.std, &answer, skl_offset_argument(offset)) && skl_take_truth(answer);
}

VORN_NOINLINE vval* read_by_script(skl_fixedarray_object& self, vval* offset, int mode, vval* result) {
    // Script code may drop the last other reference to the array or the offset, so both are held
    // until the end.
    vval held[] = {skl_copy_of(vorn_object_value(&self.std)), skl_copy_of(skl_offset_argument(offset))};
    result->set_undef();
    // A quiet read first asks whether the cell exists. A bad index then gives null, where
    // require_cell would throw.
    if (mode != FETCH_IS || skl_fixedarray_has_dimension(&held[0], &held[1], false)) {
        if (self.offset_get_method) self.offset_get_method.call(&self.std, result, held[1]);
        else if (vval* cell = require_cell(self, index_of(&held[1]))) vval_copy(result, cell);
    }
    for (vval& value : held) vval_release(&value);
    return result->is_undef() ? &executor_globals.null_value : result;
}

vval* skl_fixedarray_read_dimension(vval* object, vval* offset, int mode, vval* result) {
    skl_fixedarray_object& self = record_of(object);
    // The direct path below returns the cell itself without a copy. Quiet reads leave it even
    // without an override, as it throws for a bad index.
    if (VORN_UNLIKELY(self.offset_get_method || mode == FETCH_IS)) return read_by_script(self, offset, mode, result);
    vval* cell = require_cell(self, index_of(offset));
    // A null pointer here means that an exception is pending, whereas an undefined cell reads as
    // null.
    return cell && cell->is_undef() ? &executor_globals.null_value : cell;
}

void skl_fixedarray_write_dimension(vval* object, vval* offset, vval* value) {
    skl_fixedarray_object& self = record_of(object);
    if (VORN_LIKELY(!self.offset_set_method)) return store(self, offset, *value);
    self.offset_set_method.call(&self.std, nullptr, skl_offset_argument(offset), *vval_deref(value));
}

// Unsetting doesn't change the size. Without an override, the cell just becomes undefined, and a
// bad index throws as it does for writing.
void skl_fixedarray_unset_dimension(vval* object, vval* offset) {
    skl_fixedarray_object& self = record_of(object);
    if (self.offset_unset_method) self.offset_unset_method.call(&self.std, nullptr, skl_offset_argument(offset));
    else store(self, offset, {});
}

int skl_fixedarray_count_elements(vval* object, int64_t* count) {
    skl_fixedarray_object& self = record_of(object);
    if (self.count_method) return skl_count_by_override(self.count_method, &self.std, count);
    *count = self.size;
    return SUCCESS;
}

vorn_array* skl_fixedarray_get_properties(vval* object) {
    skl_fixedarray_object& self = record_of(object);
    vorn_array* properties = vorn_std_get_properties(object);
    // True on the first call after a walk has ended. The walk may have written to the view, so it
    // is dropped and built again from the cells.
    if (std::exchange(self.is_view_walked, properties->iterator_count > 0) && !self.is_view_walked) self.drop_view();
    // Since store drops the view before it changes a cell, repeated dumps can use the one that is
    // there.
    if (self.has_view || !self.size) return properties;
    properties = vorn_own_properties(&self.std);
    self.has_view = true;
    for (int64_t i = 0; i < self.size; ++i) {
        // No value may be released here. One that is left is about to be dropped by an outer call.
        if (vval* shown = vorn_hash_index_find(properties, i); shown && shown->is_counted()) continue;
        vval copy = skl_copy_of(self.elements[i]);
        vorn_hash_index_update(properties, i, &copy);
    }
    return properties;
}

// Both views are built first, so that the general comparison finds the cells among the properties.
int skl_fixedarray_compare(vval* a, vval* b) {
    for (vval* object : {a, b}) skl_fixedarray_get_properties(object);
    return vorn_std_compare_objects(a, b);
}

struct fixedarray_cursor : vorn_native_cursor<skl_fixedarray_object> {
    bool valid() { return record().find(record().current); }
    // Past the end this throws, unlike valid(), but it still returns a pointer to a null value and
    // not a null pointer.
    vval* current() {
        vval* cell = require_cell(record(), record().current);
        return cell && !cell->is_undef() ? cell : &executor_globals.null_value;
    }
    void key(vval* key) { key->set_long(record().current); }
    void next() { ++record().current; }
    void rewind() { record().current = 0; }
};

// A subclass is walked through its methods, unless it leaves all five of them alone.
void skl_fixedarray_object::init() {
    // For the class itself the overrides stay empty, so its handlers take the direct paths.
    if (std.ce == skl_ce_SklFixedArray) return;
    offset_get_method.find(std.ce, "offsetget");
    offset_set_method.find(std.ce, "offsetset");
    offset_exists_method.find(std.ce, "offsetexists");
    offset_unset_method.find(std.ce, "offsetunset");
    count_method.find(std.ce, "count");
    vorn_override own{};
    // One overridden method is enough to end the search. Otherwise foreach gets the direct cursor,
    // which is stored in the class entry and so serves all objects of that subclass.
    for (std::string_view name : {"rewind", "valid", "key", "current", "next"})
        if (!own) own.find(std.ce, name);
    if (!own) std.ce->get_iterator = skl_iterate_with<fixedarray_cursor>;
}

bool is_size(int64_t size) {
    if (size < 0) vorn_throw_exception(skl_ce_InvalidArgumentException, "array size cannot be less than zero", 0);
    return size >= 0;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    skl_fixedarray_object* self;
    int64_t size = 0;
    // A second call on an array that has cells already changes nothing.
    if (read_args_or_throw(frame, this_record(self), OPTIONAL, size) && is_size(size) && !self->size) self->grow(size);
}

// unserialize has made properties of the cells, whose names are numbers.
void fn_wakeup(vorn_execute_data* frame, vval*) {
    skl_fixedarray_object* self;
    // An array that has cells is left alone, so calling this by hand can't overwrite them.
    if (!read_args(frame, this_record(self)) || self->size || !self->std.properties) return;
    // Integer keys and numeric strings name cells. Declared properties, which are held indirectly,
    // and other names stay properties.
    auto is_cell = [](const vorn_hash_bucket& property) {
        uint64_t index;
        return !property.val.is_indirect() &&
               (!property.key || vorn_handle_numeric_str(property.key->bytes, property.key->len, &index));
    };
    vorn_array* properties = vorn_own_properties(&self->std);
    int64_t count = 0;
    for (vorn_hash_bucket& property : vorn_each(properties)) count += is_cell(property);
    self->grow(count);
    // The values are released last: that can start a collection, whose destructors may change the array.
    vorn_array* taken = vorn_new_array();
    // Cells are filled in the order of the properties and not by their numbers: the keys 5 and 9
    // become cells 0 and 1. Both passes must use the same test, or the cells counted above would
    // not fit.
    for (vval* cell = self->elements; vorn_hash_bucket & property : vorn_each(properties)) {
        if (!is_cell(property)) continue;
        vval_copy_deref(cell++, &property.val);
        // The reference moves into `taken` and the property becomes null, so deleting it releases
        // nothing while the loop runs.
        if (property.val.is_counted()) vorn_hash_append(taken, property.val);
        property.val.set_null();
        if (property.key) vorn_hash_del(properties, property.key);
        else vorn_hash_index_del(properties, property.h);
    }
    vorn_release(&taken->gc);
}

void fn_count(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->size);
}

void fn_to_array(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (!self->size) return return_value->set_empty_array();
    array_init(return_value, static_cast<uint32_t>(self->size));
    // Each cell is appended in turn, so the keys of the result equal the indexes.
    for (const vval& cell : self->cells()) vorn_hash_append(return_value->arr, skl_copy_of(cell));
}

// Returns one more than the largest key, or −1 after an exception.
int64_t size_for_keys(const vorn_array* data) {
    // Starts at −1 so that an empty array gives size 0. The keys 0 and 4 give 5.
    int64_t largest = -1;
    const char* fault = nullptr;
    for (const vorn_hash_bucket& element : vorn_each(data)) {
        auto index = static_cast<int64_t>(element.h);
        if (element.key || index < 0) fault = "array must contain only positive integer keys";
        largest = std::max(largest, index);
    }
    // One more than this key would not fit into the size.
    if (!fault && largest == INT64_MAX) fault = "integer overflow detected";
    if (fault) vorn_throw_exception(skl_ce_InvalidArgumentException, fault, 0);
    return fault ? -1 : largest + 1;
}

void fn_from_array(vorn_execute_data* frame, vval* return_value) {
    vorn_array* data;
    bool save_indexes = true;
    if (!read_args(frame, data, OPTIONAL, save_indexes)) return;
    // With the keys 2 and 5, saving them gives 6 cells, of which four stay undefined. Without, the
    // two values go to cells 0 and 1.
    int64_t size = save_indexes ? size_for_keys(data) : data->count;
    auto* result = size < 0 ? nullptr : vorn_new_native<skl_fixedarray_object>(return_value, skl_ce_SklFixedArray);
    if (!result) return;
    result->grow(size);
    for (uint64_t next = 0; vorn_hash_bucket & element : vorn_each(data))
        vval_copy_deref(result->elements + (save_indexes ? element.h : next++), vval_follow(&element.val));
}

void fn_set_size(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    int64_t size;
    if (!read_args(frame, this_record(self), size) || !is_size(size)) return;
    // Must come before the resize, as it counts down from the old size to find the keys to remove.
    // The test is for properties and not for a view, because null keys outlast a dropped view. Its
    // destructors may resize the array, so the size is compared afterwards.
    if (self->std.properties) self->drop_view(size);
    if (size < self->size) self->shrink(size);
    else self->grow(size);
    return_value->set_true();
}

void fn_offset_exists(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    vval* offset;
    if (read_args(frame, this_record(self), offset)) return_value->set_bool(has_cell(*self, offset, false));
}

// An undefined cell leaves the return value as it was, without an exception.
void return_cell(const skl_fixedarray_object& self, int64_t index, vval* return_value) {
    vval* cell = require_cell(self, index);
    if (cell && !cell->is_undef()) vval_copy(return_value, cell);
}

// The offset methods work on the cells and don't go through the dimension handlers. An override
// can thus call its parent's method without being called again itself.
void fn_offset_get(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    vval* offset;
    if (read_args(frame, this_record(self), offset)) return_cell(*self, index_of(offset), return_value);
}

void fn_offset_set(vorn_execute_data* frame, vval*) {
    skl_fixedarray_object* self;
    vval *offset, *value;
    if (read_args(frame, this_record(self), offset, value)) store(*self, offset, *value);
}

void fn_offset_unset(vorn_execute_data* frame, vval*) {
    skl_fixedarray_object* self;
    vval* offset;
    if (read_args(frame, this_record(self), offset)) store(*self, offset, {});
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_fixedarray_object* self;
    if (read_args(frame, this_record(self))) self->current = 0;
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    if (read_args(frame, this_record(self))) return_cell(*self, self->current, return_value);
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->current);
}

// The position isn't checked here. It may pass the end, where valid() turns false and current()
// throws.
void fn_next(vorn_execute_data* frame, vval*) {
    skl_fixedarray_object* self;
    if (read_args(frame, this_record(self))) ++self->current;
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_fixedarray_object* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(self->find(self->current));
}

// count() and getSize() share a function that reads the size directly; an overriding count() is
// consulted by the get_count handler instead.
constexpr vorn_function_entry methods[] = {
    function<"__construct($size=)">(fn_construct),
    function<"__wakeup()">(fn_wakeup),
    function<"count()">(fn_count),
    function<"getSize()">(fn_count),
    function<"toArray()">(fn_to_array),
    function<"fromArray($data, $save_indexes=)">(fn_from_array, VORN_FN_STATIC),
    function<"setSize($value)">(fn_set_size),
    function<"offsetExists($index)">(fn_offset_exists),
    function<"offsetGet($index)">(fn_offset_get),
    function<"offsetSet($index, $newval)">(fn_offset_set),
    function<"offsetUnset($index)">(fn_offset_unset),
    function<"rewind()">(fn_rewind),
    function<"current()">(fn_current),
    function<"key()">(fn_key),
    function<"next()">(fn_next),
    function<"valid()">(fn_valid),
    function_table_end,
};

} // namespace

void skl_fixedarray_module_startup() {
    using fixed_array = vorn_native_class<skl_fixedarray_object>;
    skl_ce_SklFixedArray = fixed_array::declare({
        .name = "SklFixedArray",
        .methods = methods,
        .interfaces = {vorn_ce_iterator, vorn_ce_arrayaccess, vorn_ce_countable},
        .get_iterator = skl_iterate_with<fixedarray_cursor>,
    });
    // This one table serves subclasses as well, which is why the handlers look for overrides in
    // each object's record.
    vorn_object_handlers& handlers = fixed_array::handlers;
    handlers.read_dimension = skl_fixedarray_read_dimension;
    handlers.write_dimension = skl_fixedarray_write_dimension;
    handlers.has_dimension = skl_fixedarray_has_dimension;
    handlers.unset_dimension = skl_fixedarray_unset_dimension;
    handlers.get_properties = skl_fixedarray_get_properties;
    handlers.get_count = skl_fixedarray_count_elements;
    handlers.compare_objects = skl_fixedarray_compare;
}
