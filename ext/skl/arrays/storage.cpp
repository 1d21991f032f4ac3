// Where an array object's elements lie, and its life from creation to release.
#include "Vorn/vm/vorn_globals.h"
#include "array_object.h"

namespace {

// The object whose properties are the elements, with their table built.
vorn_object* property_holder(skl_array_record& owner) {
    vorn_object* object = owner.storage.is_object() ? owner.storage.obj : &owner.std;
    if (!object->properties) rebuild_object_properties(object);
    return object;
}

bool leads_to(skl_array_record* from, const skl_array_record& target) {
    if (!target.was_linked_to) return false;
    while (from != &target && from->flags & ARRAY_STORAGE_OTHER)
        from = vorn_native<skl_array_record>(from->storage.obj);
    return from == &target;
}

// The old storage goes last, since destructors may look at the object.
void store(skl_array_record& self, vval storage, uint32_t kind) {
    skl_array_forget_position(self);
    self.flags = (self.flags & ~(ARRAY_STORAGE_SELF | ARRAY_STORAGE_OTHER)) | kind;
    vval_replace(&self.storage, &storage);
}

void link(skl_array_record& self, skl_array_record& other) {
    other.was_linked_to = true;
    ++other.std.gc.refcount;
    store(self, vorn_object_value(&other.std), ARRAY_STORAGE_OTHER);
}

} // namespace

void skl_array_record::init() {
    iterator_class = skl_ce_ArrayIterator;
    array_init(&storage);
    vorn_class_entry* ce = std.ce;
    if (ce->type != VORN_USER_CLASS) return;
    offset_get_override.find(ce, "offsetget");
    offset_set_override.find(ce, "offsetset");
    offset_exists_override.find(ce, "offsetexists");
    offset_unset_override.find(ce, "offsetunset");
    count_override.find(ce, "count");
    if (std.handlers != &skl_array_iterator_handlers) return;

    ce->get_iterator = skl_array_make_iterator;
    static constexpr std::pair<std::string_view, skl_array_flag> steps[] = {
        {"rewind", ARRAY_USER_REWIND},   {"valid", ARRAY_USER_VALID}, {"key", ARRAY_USER_KEY},
        {"current", ARRAY_USER_CURRENT}, {"next", ARRAY_USER_NEXT},
    };
    for (auto [name, flag] : steps) {
        vorn_override step{};
        step.find(ce, name);
        if (step) flags |= flag;
    }
}

void skl_array_record::release() { skl_array_replace_storage(*this, vval{}); }

// The clone of an iterator walks the same elements; that of an ArrayObject has its own.
void skl_array_record::copy_from(const skl_array_record& other) {
    auto& original = const_cast<skl_array_record&>(other); // its table of properties may have to be built
    flags |= original.flags & ARRAY_PUBLIC_FLAGS;
    iterator_class = original.iterator_class;
    if (original.flags & ARRAY_STORAGE_SELF) skl_array_replace_storage(*this, vval{});
    else if (std.handlers == &skl_array_iterator_handlers) link(*this, original);
    else skl_array_replace_storage(*this, vorn_array_value(skl_array_copy_elements(original)));
}

void skl_array_record::debug_info(vorn_debug_view& view) {
    if (flags & ARRAY_STORAGE_SELF) return;
    vval_hold(&storage);
    bool is_iterator = std.handlers == &skl_array_iterator_handlers;
    view.add_private(is_iterator ? skl_ce_ArrayIterator : skl_ce_ArrayObject, "storage", storage);
}

vorn_array* skl_array_storage_table(skl_array_record& self) {
    skl_array_record& owner = self.owner();
    if (VORN_LIKELY(owner.storage.is_array())) return owner.storage.arr;
    vorn_object* object = property_holder(owner);
    return object->properties->is_immutable() ? vorn_own_properties(object) : object->properties;
}

vorn_array* skl_array_writable_table(skl_array_record& self) {
    skl_array_record& owner = self.owner();
    if (!owner.storage.is_array()) return vorn_own_properties(property_holder(owner));
    if (owner.storage.arr != &executor_globals.symbol_table) vval_separate(&owner.storage);
    return owner.storage.arr;
}

vorn_array* skl_array_copy_elements(skl_array_record& self) {
    // Registered iterators follow each copy of their table, in case it takes its place. This one never does.
    vorn_array* table = skl_array_storage_table(self);
    uint8_t iterator_count = std::exchange(table->iterator_count, 0);
    vorn_array* copy = nullptr;
    bool copied = vorn_guard([&] { copy = vorn_array_dup(table); });
    table->iterator_count = iterator_count;
    if (!copied) vorn_bailout();
    return copy;
}

void skl_array_replace_storage(skl_array_record& self, vval storage) {
    store(self, storage, storage.is_undef() ? uint32_t{ARRAY_STORAGE_SELF} : 0);
}

bool skl_array_set_storage(skl_array_record& self, const vval* value, uint32_t flags, bool take_flags) {
    if (!value->is_array() && !value->is_object()) {
        vorn_throw_exception(skl_ce_InvalidArgumentException, "Passed variable is not an array or object", 0);
        return false;
    }
    skl_array_record* other = value->is_object() ? skl_as_array_object(value->obj) : nullptr;
    if (other && other != &self && leads_to(other, self)) {
        vorn_throw_exception_ex(skl_ce_InvalidArgumentException, 0, "Passed %s uses this %s as its storage",
                                other->std.ce->name->bytes, self.std.ce->name->bytes);
        return false;
    }
    if (!other && value->is_object() && value->obj->handlers->get_properties != vorn_std_get_properties) {
        vorn_throw_exception_ex(skl_ce_InvalidArgumentException, 0,
                                "Overloaded object of type %s is not compatible with %s", value->obj->ce->name->bytes,
                                self.std.ce->name->bytes);
        return false;
    }
    self.flags |= (other && take_flags ? other->flags : flags) & ARRAY_PUBLIC_FLAGS;
    if (other == &self) {
        skl_array_replace_storage(self, vval{});
    } else if (other) {
        link(self, *other);
    } else if (value->is_array() && (value->arr->gc.refcount > 1 || value->arr->is_immutable())) {
        skl_array_replace_storage(self, vorn_array_value(vorn_array_dup(value->arr)));
    } else {
        vval_hold(value);
        skl_array_replace_storage(self, *value);
    }
    return true;
}

bool skl_array_refuses_change(skl_array_record& self) {
    if (VORN_LIKELY(!self.owner().sort_depth)) return false;
    vorn_error(E_WARNING, "Modification of ArrayObject during sorting is prohibited");
    return true;
}
