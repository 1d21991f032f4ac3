#include "property_view.h"

vorn_array* date_property_view::table() {
    rebuild_object_properties(object);
    return object->properties;
}

vval* date_property_view::find(std::string_view name) {
    vval* cell = vorn_hash_str_find(table(), name);
    return cell ? vval_deref(cell) : nullptr;
}

void date_property_view::put(std::string_view name, vval value) {
    if (vval* shown = find(name); shown && !shown->is_indirect() && vorn_is_identical(shown, &value))
        return vval_release(&value);
    vorn_array* properties = vorn_own_properties(object);
    vval* cell = vorn_hash_str_find(properties, name);
    if (!cell) {
        vorn_hash_str_update(properties, name, &value);
        return;
    }
    // A subclass's declared property of this name only leaves the table: its slot keeps the value.
    vval old = *cell;
    vval_move(cell, &value);
    if (!old.is_counted() || old.is_string()) return vval_release(&old);
    if (!displaced.values) displaced.values = vorn_new_array();
    vorn_hash_next_index_insert_new(displaced.values, &old);
}

int date_compare_by_properties(vval* a, vval* b) {
    if (a->obj->ce != b->obj->ce) return 1;
    for (vval* object : {a, b}) object->obj->handlers->get_properties(object);
    return vorn_std_compare_objects(a, b);
}

vval* date_stored_value(const vorn_array* stored, std::string_view name) {
    vval* value = vorn_hash_str_find_ind(stored, name);
    return value ? vval_deref(value) : nullptr;
}

vval* date_stored_value(const vorn_array* stored, std::string_view name, vorn_tag tag) {
    vval* value = date_stored_value(stored, name);
    return value && value->tag == tag ? value : nullptr;
}
