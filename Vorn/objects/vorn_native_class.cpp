#include "vorn_native_class.h"

#include <cstdlib>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"

vorn_class_entry* vorn_declare_class(const vorn_class_description& description) {
    vorn_class_entry* ce = description.flags & VORN_CLASS_INTERFACE
                               ? vorn_register_interface(description.name, description.methods)
                               : vorn_register_class(description.name, description.methods, description.parent);
    ce->ce_flags |= description.flags;
    for (vorn_class_entry* interface : description.interfaces) {
        // Traversable wants to see a hook. The other interfaces prepare the calls of their methods only without one.
        if (interface == vorn_ce_traversable && description.get_iterator) ce->get_iterator = description.get_iterator;
        vorn_class_implements(ce, 1, interface);
    }
    if (description.get_iterator) ce->get_iterator = description.get_iterator;
    if (!description.serializable) {
        ce->serialize = vorn_class_serialize_deny;
        ce->unserialize = vorn_class_unserialize_deny;
    }
    for (const auto& [name, literal] : description.constants) {
        vval value = literal.cell();
        vorn_declare_class_constant(ce, name, std::strlen(name), &value);
    }
    for (const auto& [name, literal, flags] : description.properties) {
        vval value = literal.cell();
        vorn_declare_property(ce, name, std::strlen(name), &value, flags);
    }
    return ce;
}

namespace {

// The collector reads one object's cells before it asks the next, so one list serves all. It lies outside the request
// heap, since the memory limit must not strike while counts are taken out.
struct {
    vval* cells;
    size_t count;
    size_t room;
} listed;

constexpr size_t usual_room = 4096;

void make_room(size_t room) {
    listed.cells = static_cast<vval*>(_safe_realloc(listed.cells, room, sizeof(vval), 0));
    listed.room = room;
}

} // namespace

void vorn_cell_list::add(const vval& cell) {
    if (!cell.is_counted()) return;
    if (listed.count == listed.room) make_room(listed.room * 2);
    listed.cells[listed.count++] = cell;
}

void vorn_cell_list::add(std::span<const vval> cells) {
    for (const vval& cell : cells) add(cell);
}

void vorn_cell_list::add(vorn_object* object) {
    if (object) add(vorn_object_value(object));
}

void vorn_cell_list::add(vorn_array* array) {
    if (array) add(vorn_array_value(array));
}

// The collector doesn't look into iterators. What one holds counts as its owner's, as long as there is only one.
void vorn_cell_list::add(vorn_iterator* iterator) {
    if (!iterator || iterator->std.gc.refcount != 1 || iterator->std.gc.has(OBJECT_FREE_CALLED)) return;
    add(iterator->data);
    if (iterator->funcs->invalidate_current == vorn_user_it_invalidate_current)
        add(reinterpret_cast<vorn_user_iterator*>(iterator)->value);
}

vorn_array* vorn_native_cells(vorn_object* object, void (*list)(vorn_object*, vorn_cell_list&), vval** cells,
                              int* count) {
    if (listed.room != usual_room) make_room(usual_room);
    listed.count = 0;
    vorn_cell_list all;
    vorn_array* properties = vorn_property_cells(object, cells, count);
    all.add({*cells, static_cast<size_t>(*count)});
    list(object, all);
    *cells = listed.cells;
    *count = static_cast<int>(listed.count);
    return properties;
}

vorn_debug_view vorn_debug_view_of(vorn_object* object) {
    rebuild_object_properties(object);
    return {vorn_array_value(vorn_array_dup(object->properties))};
}

void vorn_debug_view::add(std::string_view name, vval value) { vorn_hash_str_update(table.arr, name, &value); }

void vorn_debug_view::add_private(const vorn_class_entry* owner, std::string_view name, vval value) {
    vorn_string* key = vorn_mangle_property_name(owner->name->bytes, owner->name->len, name.data(), name.size(), false);
    vorn_hash_update(table.arr, key, &value);
    vorn_string_release(key);
}

void vorn_complain_unbuilt(const vorn_object* object) {
    vorn_throw_error(nullptr, "The %s object has not been correctly initialized by its constructor",
                     object->ce->name->bytes);
}

void vorn_override::look_up(const vorn_class_entry* ce, std::string_view name) {
    auto* found = vorn_hash_str_find_ptr<vorn_function>(&ce->function_table, name);
    method = found && found->is_user_code() ? found : nullptr;
}

bool vorn_override::call(vorn_object* object, vval* result, std::span<vval> arguments) const {
    vval given;
    given.set_undef();
    vorn_call_known_method(method, object, &given, static_cast<uint32_t>(arguments.size()), arguments.data());
    bool returned = !given.is_undef();
    if (result) vval_copy_deref(result, &given);
    vval_release(&given);
    return returned;
}
