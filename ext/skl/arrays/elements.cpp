// Reading and writing the elements of an array object, and the handlers through which the language's operators do it.
#include <optional>

#include "Vorn/base/vorn_marks.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/vm/vorn_globals.h"
#include "array_object.h"
#include "ext/skl/container.h"

namespace {

// The key that an offset names; its text stays the offset's. Empty after a warning.
std::optional<vorn_hash_key> key_of(vval* offset) {
    uint64_t index;
    switch (offset->tag) {
    case VVAL_LONG: return vorn_hash_key{static_cast<uint64_t>(offset->num)};
    case VVAL_STRING:
        if (vorn_handle_numeric_str(offset->str->bytes, offset->str->len, &index)) return vorn_hash_key{index};
        return vorn_hash_key{0, offset->str};
    case VVAL_FALSE:
    case VVAL_TRUE:
    case VVAL_DOUBLE:
    case VVAL_RESOURCE: return vorn_hash_key{static_cast<uint64_t>(skl_offset_convert_to_long(offset))};
    default: vorn_error(E_WARNING, "Illegal offset type"); return {};
    }
}

// The table's own cell, which may be indirect.
vval* find_entry(const vorn_array* table, vorn_hash_key key) {
    return key.key ? vorn_hash_find(table, key.key) : vorn_hash_index_find(table, key.h);
}

vval* find_element(const vorn_array* table, vorn_hash_key key) {
    return vorn_hash_through_indirect(find_entry(table, key));
}

vval* find_or_add_element(skl_array_record& self, vorn_hash_key key) {
    vorn_array* table = skl_array_writable_table(self);
    vval *cell = find_entry(table, key), null = vorn_null_value();
    if (!cell) return key.key ? vorn_hash_add_new(table, key.key, &null) : vorn_hash_index_add_new(table, key.h, &null);
    cell = vval_follow(cell);
    if (cell->is_undef()) cell->set_null();
    return cell;
}

void report_missing(vorn_hash_key key) {
    if (key.key) vorn_error(E_NOTICE, "Undefined index: %s", key.key->bytes);
    else vorn_error(E_NOTICE, "Undefined offset: %ld", static_cast<int64_t>(key.h));
}

vval* slot_of_key(skl_array_record& self, vorn_hash_key key, int mode) {
    if (mode != FETCH_W) {
        vorn_array* table =
            mode == FETCH_RW || mode == FETCH_UNSET ? skl_array_writable_table(self) : skl_array_storage_table(self);
        if (vval* element = find_element(table, key)) return element;
        if (mode == FETCH_R || mode == FETCH_RW) report_missing(key);
        if (mode != FETCH_RW) return &executor_globals.null_value;
    }
    return find_or_add_element(self, key);
}

vval* skl_array_element_slot(skl_array_record& self, vval* offset, int mode) {
    if (!offset || offset->is_undef()) return &executor_globals.null_value;
    bool writes = mode == FETCH_W || mode == FETCH_RW;
    if (writes && skl_array_refuses_change(self)) return &executor_globals.error_value;
    offset = vval_deref(offset);
    std::optional<vorn_hash_key> key = offset->is_null() ? vorn_hash_key{0, vorn_empty_string} : key_of(offset);
    if (!key) return writes ? &executor_globals.error_value : &executor_globals.null_value;
    if (offset->is_resource())
        vorn_error(E_NOTICE, "Resource ID#%d used as offset, casting to integer (%d)", offset->res->handle,
                   offset->res->handle);
    if (key->key) vorn_string_copy(key->key); // an error handler may change the variable that has it
    vval* slot = slot_of_key(self, *key, mode);
    vorn_string_release_maybe(key->key);
    return slot;
}

bool answers_true(const vorn_override& method, skl_array_record& self, const vval* offset) {
    vval answer;
    return method.call(&self.std, &answer, skl_offset_argument(offset)) && skl_take_truth(answer);
}

skl_array_record& record_of(const vval* object) { return *vorn_native<skl_array_record>(object->obj); }

vval* read_dimension(vval* object, vval* offset, int mode, vval* result) {
    return skl_array_read_element(record_of(object), offset, mode, result, skl_overrides::on);
}

void write_dimension(vval* object, vval* offset, vval* value) {
    skl_array_write_element(record_of(object), offset, value, skl_overrides::on);
}

int has_dimension(vval* object, vval* offset, int check) {
    return skl_array_has_element(record_of(object), offset, check, skl_overrides::on);
}

void unset_dimension(vval* object, vval* offset) {
    skl_array_unset_element(record_of(object), offset, skl_overrides::on);
}

// Runs a property operation on the element of that name if ARRAY_AS_PROPS asks for it, else on the property.
template <class OnElement, class OnProperty>
void on_element_or_property(vval* object, vval* name, void** cache_slot, OnElement on_element, OnProperty on_property) {
    if (!(record_of(object).flags & ARRAY_AS_PROPS) || vorn_std_has_property(object, name, ELEMENT_EXISTS, nullptr)) {
        on_property();
        // An instruction that knows a property as dynamic would add it to the next object without asking the handler.
        if (cache_slot && reinterpret_cast<intptr_t>(cache_slot[1]) <= 0) cache_slot[0] = nullptr;
        return;
    }
    vval offset = vorn_string_value(vval_get_string(name));
    on_element(&offset);
    vval_release(&offset);
}

vval* read_property(vval* object, vval* name, int mode, void** cache_slot, vval* result) {
    vval* found;
    on_element_or_property(
        object, name, cache_slot, [&](vval* offset) { found = read_dimension(object, offset, mode, result); },
        [&] { found = vorn_std_read_property(object, name, mode, cache_slot, result); });
    return found;
}

void write_property(vval* object, vval* name, vval* value, void** cache_slot) {
    on_element_or_property(
        object, name, cache_slot, [&](vval* offset) { write_dimension(object, offset, value); },
        [&] { vorn_std_write_property(object, name, value, cache_slot); });
}

vval* get_property_ptr_ptr(vval* object, vval* name, int mode, void** cache_slot) {
    vval* found = nullptr;
    auto find_slot = [&](vval* offset) {
        skl_array_record& self = record_of(object);
        if (!self.offset_get_override) found = skl_array_element_slot(self, offset, mode);
    };
    on_element_or_property(object, name, cache_slot, find_slot,
                           [&] { found = vorn_std_get_property_ptr_ptr(object, name, mode, cache_slot); });
    return found == &executor_globals.null_value ? nullptr : found; // that one must never be written
}

int has_property(vval* object, vval* name, int check, void** cache_slot) {
    int has;
    on_element_or_property(
        object, name, cache_slot, [&](vval* offset) { has = has_dimension(object, offset, check); },
        [&] { has = vorn_std_has_property(object, name, check, cache_slot); });
    return has;
}

void unset_property(vval* object, vval* name, void** cache_slot) {
    on_element_or_property(
        object, name, cache_slot, [&](vval* offset) { unset_dimension(object, offset); },
        [&] { vorn_std_unset_property(object, name, cache_slot); });
}

// Callers may write into the table, so it has to be the object's own. But one that a walk such as var_dump is inside of
// isn't copied, or the walk would not know it when it meets it again.
vorn_array* get_properties(vval* object) {
    skl_array_record& self = record_of(object);
    if (self.flags & STD_PROP_LIST) return vorn_std_get_properties(object);
    vorn_array* table = skl_array_storage_table(self);
    return vorn_is_marked(&table->gc) ? table : skl_array_writable_table(self);
}

int get_count(vval* object, int64_t* count) {
    skl_array_record& self = record_of(object);
    if (self.count_override) return skl_count_by_override(self.count_override, &self.std, count);
    *count = skl_array_count_elements(self);
    return SUCCESS;
}

int compare_objects(vval* a, vval* b) {
    if (!skl_as_array_object(a->obj) || !skl_as_array_object(b->obj)) return 1;
    vorn_array *first = skl_array_storage_table(record_of(a)), *second = skl_array_storage_table(record_of(b));
    bool are_properties = first == a->obj->properties && second == b->obj->properties;
    ++first->gc.refcount; // comparing may run script code
    ++second->gc.refcount;
    int order = vorn_compare_symbol_tables(first, second);
    vorn_release(&first->gc);
    vorn_release(&second->gc);
    return order || are_properties ? order : vorn_std_compare_objects(a, b);
}

} // namespace

vval* skl_array_read_element(skl_array_record& self, vval* offset, int mode, vval* result, skl_overrides overrides) {
    if (overrides == skl_overrides::on && (self.offset_get_override || self.offset_exists_override)) {
        vval null = vorn_null_value();
        if (mode == FETCH_IS && !skl_array_has_element(self, offset ? offset : &null, ELEMENT_IS_SET, overrides))
            return &executor_globals.null_value;
        if (self.offset_get_override) {
            // The method is called as the engine would call it, so that one which returns a reference can.
            vval argument = skl_offset_argument(offset);
            vorn_call_known_method(self.offset_get_override.method, &self.std, result, 1, &argument);
            return result->is_undef() ? &executor_globals.null_value : result;
        }
    }
    vval* slot = skl_array_element_slot(self, offset, mode);
    bool is_shared = slot == &executor_globals.null_value || slot == &executor_globals.error_value;
    // The engine writes through what a handler gives only if it is a reference.
    if (!is_shared && (mode == FETCH_W || mode == FETCH_RW || mode == FETCH_UNSET)) vval_make_reference(slot);
    return slot;
}

bool skl_array_has_element(skl_array_record& self, vval* offset, int check, skl_overrides overrides) {
    bool asks_for_value = overrides == skl_overrides::on && self.offset_get_override && check == ELEMENT_IS_NOT_EMPTY;
    if (overrides == skl_overrides::on && self.offset_exists_override) {
        if (!answers_true(self.offset_exists_override, self, offset)) return false;
        if (check == ELEMENT_IS_SET) return true;
        if (asks_for_value) return answers_true(self.offset_get_override, self, offset);
    }
    std::optional<vorn_hash_key> key = key_of(vval_deref(offset));
    vval* element = key ? find_element(skl_array_storage_table(self), *key) : nullptr;
    if (!element || check == ELEMENT_EXISTS) return element;
    if (asks_for_value) return answers_true(self.offset_get_override, self, offset);
    element = vval_deref(element);
    return check == ELEMENT_IS_SET ? !element->is_null() : vval_is_true(element);
}

void skl_array_write_element(skl_array_record& self, vval* offset, vval* value, skl_overrides overrides) {
    vval index = skl_offset_argument(offset), copy;
    if (overrides == skl_overrides::on && self.offset_set_override) {
        self.offset_set_override.call(&self.std, nullptr, index, *value);
        return;
    }
    if (skl_array_refuses_change(self)) return;
    if (index.is_null()) {
        vval_copy_deref(&copy, value);
        if (!vorn_hash_next_index_insert(skl_array_writable_table(self), &copy)) vval_release(&copy);
    } else if (std::optional<vorn_hash_key> key = key_of(&index)) {
        vval_copy_deref(&copy, value);
        vval_replace(find_or_add_element(self, *key), &copy);
    }
}

void skl_array_unset_element(skl_array_record& self, vval* offset, skl_overrides overrides) {
    vval index = skl_offset_argument(offset), removed;
    if (overrides == skl_overrides::on && self.offset_unset_override) {
        self.offset_unset_override.call(&self.std, nullptr, index);
        return;
    }
    if (skl_array_refuses_change(self)) return;
    std::optional<vorn_hash_key> key = key_of(&index);
    if (!key) return;
    vorn_array* table = skl_array_writable_table(self);
    vval* entry = find_entry(table, *key);
    if (!vorn_hash_through_indirect(entry)) return report_missing(*key);

    // A declared property keeps its bucket, so the table doesn't move the position off it.
    if (entry->is_indirect() && skl_array_current(self) == reinterpret_cast<vorn_hash_bucket*>(entry))
        skl_array_advance(self);
    vval_copy(&removed, vval_follow(entry)); // its destructor runs when the table is whole again
    if (key->key) vorn_hash_del_ind(table, key->key);
    else vorn_hash_index_del(table, key->h);
    vval_release(&removed);
}

void skl_array_append(skl_array_record& self, vval* value) {
    if (!self.has_object_storage()) return skl_array_write_element(self, nullptr, value, skl_overrides::on);
    vorn_throw_error(nullptr, "Cannot append properties to objects, use %s::offsetSet() instead",
                     self.std.ce->name->bytes);
}

void skl_array_fill_handlers(vorn_object_handlers& handlers) {
    handlers.read_dimension = read_dimension;
    handlers.write_dimension = write_dimension;
    handlers.has_dimension = has_dimension;
    handlers.unset_dimension = unset_dimension;
    handlers.read_property = read_property;
    handlers.write_property = write_property;
    handlers.get_property_ptr_ptr = get_property_ptr_ptr;
    handlers.has_property = has_property;
    handlers.unset_property = unset_property;
    handlers.get_properties = get_properties;
    handlers.get_count = get_count;
    handlers.compare_objects = compare_objects;
}
