// Objects made by native code, and their properties as native code reads and writes them.
#include "Vorn/objects/linking.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_api.h"

namespace {

// Property access as the class sees it, for as long as this is in force. Put back by hand: fatal errors skip
// destructors.
struct assumed_scope {
    // The scope that was forced earlier, possibly null. Keeping it lets these scopes nest, as long
    // as they end in the reverse order.
    vorn_class_entry* before;

    // The exchange installs the new scope and hands back the old one in a single step.
    explicit assumed_scope(vorn_class_entry* scope) : before(std::exchange(executor_globals.forced_scope, scope)) {}
    // Has to be called on every path that leaves normally; a forgotten call would leave later
    // property accesses running with the wrong class's rights.
    void end() { executor_globals.forced_scope = before; }
};

// Only for properties that aren't static: their offset counts bytes from the start of the object,
// while a static one is an index into another table.
vval* slot_of(vorn_object* object, const vorn_property_info* info) { return object->slot(info->offset); }

// The declared, non-static property of this name; null when there is none that the scope may see.
vorn_property_info* find_declared(const vorn_object* object, vorn_string* name) {
    vorn_property_info* info = vorn_get_property_info(object->ce, name, true);
    // VORN_PROPERTY_WRONG is a marker and not a record, so it is ruled out before the flags are
    // read.
    return info && info != VORN_PROPERTY_WRONG && !(info->flags & VORN_FN_STATIC) ? info : nullptr;
}

// The same for a key as property tables have it: mangled keys name their class, or "*" when it is protected.
vorn_property_info* find_by_key(const vorn_object* object, vorn_string* key) {
    // Mangled keys start with a zero byte. The length is tested first because an empty key has no
    // first character to judge by.
    if (key->len == 0 || key->bytes[0]) return find_declared(object, key);
    const char *class_part, *plain;
    size_t length;
    if (vorn_unmangle_property_name_ex(key, &class_part, &plain, &length) != SUCCESS) return nullptr;
    // The object's own class is enough to see protected properties. A private one of a parent is
    // visible only to the class named in the key, so the scope is changed again below.
    assumed_scope scope(object->ce);
    if (class_part && *class_part != '*') {
        vorn_string* class_name = vorn_string_init(std::string_view(class_part));
        // Overwrites the forced scope without a second assumed_scope: end() puts back what was
        // there before either change.
        executor_globals.forced_scope = vorn_lookup_class(class_name);
        vorn_string_release(class_name);
    }
    vorn_string* name = vorn_string_init(plain, length);
    // The lookup has to happen while the scope is in force, and by the plain name, as the class
    // part has done its work.
    vorn_property_info* info = find_declared(object, name);
    vorn_string_release(name);
    scope.end();
    return info;
}

// Replaces an expression by its value, in place, with names resolved as the given class sees them.
// A value that is no expression succeeds at once, so calling this twice does no harm.
bool evaluate(vval* value, vorn_class_entry* scope) {
    value = vval_deref(value);
    return value->tag != VVAL_CONSTANT_AST || vval_update_constant_ex(value, scope) == SUCCESS;
}

} // namespace

extern "C" {

int object_init(vval* cell) {
    cell->set_object(vorn_objects_new(vorn_standard_class_def));
    return SUCCESS;
}

int object_init_ex(vval* cell, vorn_class_entry* ce) { return object_and_properties_init(cell, ce, nullptr); }

// Makes an object in the cell, with its properties taken from the table if one is given. The cell
// is null first, so it holds a defined value when the function fails. The table becomes the
// object's own: no holder is added for it.
int object_and_properties_init(vval* cell, vorn_class_entry* ce, vorn_array* properties) {
    cell->set_null();
    constexpr uint32_t abstract = VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_EXPLICIT_ABSTRACT;
    if (VORN_UNLIKELY(ce->has(VORN_CLASS_NO_OBJECTS))) {
        // The order matters for the message, as a class may carry several of these flags. What is
        // left over at the end is a class whose traits aren't in place yet.
        const char* kind = ce->has(VORN_CLASS_INTERFACE) ? "interface"
                           : ce->has(VORN_CLASS_TRAIT)   ? "trait"
                           : ce->has(abstract)           ? "abstract class"
                                                         : "class before its traits are loaded:";
        vorn_throw_error(nullptr, "Cannot instantiate %s %s", kind, ce->name->bytes);
        return FAILURE;
    }
    // Defaults may still be expressions, and they have to be values before an object gets them.
    if (VORN_UNLIKELY(!ce->has(VORN_CLASS_CONSTANTS_UPDATED)) && vorn_update_class_constants(ce) != SUCCESS)
        return FAILURE;
    // A class with its own way to make objects does the whole job, and the table of properties
    // isn't consulted.
    if (ce->create_object) {
        cell->set_object(ce->create_object(ce));
        return SUCCESS;
    }
    // With a table, object_properties_init_ex fills the slots, so the object is made by
    // vorn_objects_new, and the defaults of the class aren't applied to it here.
    cell->set_object(properties ? vorn_objects_new(ce) : vorn_objects_make(ce));
    if (properties) object_properties_init_ex(cell->obj, properties);
    return SUCCESS;
}

void object_properties_init(vorn_object* object, vorn_class_entry* ce) {
    // No table yet: the declared properties live in the slots, and rebuild_object_properties makes
    // a table when one is needed.
    object->properties = nullptr;
    vorn_copy_default_properties(object, ce);
}

void object_properties_init_ex(vorn_object* object, vorn_array* properties) {
    // The object keeps this very table, so the changes made to its elements below are seen by
    // whoever else holds it.
    object->properties = properties;
    if (!object->ce->default_properties_count) return;
    vval* slot = object->slots();
    // Properties that the table doesn't mention stay undefined instead of holding whatever the
    // memory contained.
    for (int32_t i = 0; i < object->ce->default_properties_count; ++i) slot[i].set_undef();
    for (vorn_hash_bucket& element : vorn_each(properties)) {
        // Elements with a number for a key can't name a declared property, and indirect ones
        // already point to a value elsewhere.
        if (!element.key || element.val.is_indirect()) continue;
        vorn_property_info* info = find_declared(object, element.key);
        // What isn't declared, or isn't visible from the current scope, stays in the table as an
        // ordinary element.
        if (!info) continue;
        // The value moves to the slot and the element becomes a link to it. There is still one
        // holder, and slot and table can't disagree: after "x" => 5 the slot holds 5 and the
        // element points there.
        vval_move(slot_of(object, info), &element.val);
        element.val.set_indirect(slot_of(object, info));
    }
}

// Adds to an object that already has its slots. The keys may be mangled, which is why find_by_key
// is used here and not find_declared. The given table stays as it is.
void object_properties_load(vorn_object* object, vorn_array* properties) {
    for (vorn_hash_bucket& element : vorn_each(properties)) {
        // The element may be a link to a slot of another object, so the value behind it is taken.
        // An undefined one is a property that was unset.
        vval value = *vval_follow(&element.val);
        if (value.is_undef()) continue;
        vorn_string* key = element.key;
        uint64_t index = element.h;
        vorn_property_info* info = key ? find_by_key(object, key) : nullptr;
        // The source keeps its own holder, so the object needs another, whichever branch stores
        // the value.
        vval_hold(&value);
        if (info) {
            vval* slot = slot_of(object, info);
            // A table that exists must lead to the slot, or the two would show different values.
            // When there is none, nothing has to be linked.
            if (object->properties) {
                vval link;
                link.set_indirect(slot);
                vorn_hash_update(object->properties, key, &link);
            }
            // Replacing lets go of the default or earlier value in the slot.
            vval_replace(slot, &value);
            continue;
        }
        // Undeclared properties can live only in the table. It is built from the slots first, so
        // that it lists the declared ones too.
        if (!object->properties) rebuild_object_properties(object);
        if (key) vorn_hash_update(object->properties, key, &value);
        else vorn_hash_index_update(object->properties, index, &value);
    }
}

// Goes through the write handler, unlike object_properties_load, so whatever the class does on
// writing happens here too. The scope is the object's own class, and elements with a number for a
// key are left out.
void vorn_merge_properties(vval* object, vorn_array* properties) {
    assumed_scope scope(object->obj->ce);
    for (vorn_hash_bucket& element : vorn_each(properties)) {
        if (!element.key) continue;
        // Borrows the key of the table, so it isn't released.
        vval name = vorn_string_value(element.key);
        object->obj->handlers->write_property(object, &name, &element.val, nullptr);
    }
    scope.end();
}

// Turns the expressions left in constants, static members and property defaults into values. The
// order is parent, constants, static members and defaults, as the later ones may refer to the
// earlier.
int vorn_update_class_constants(vorn_class_entry* ce) {
    if (ce->has(VORN_CLASS_CONSTANTS_UPDATED)) return SUCCESS;
    if (ce->parent && vorn_update_class_constants(ce->parent) != SUCCESS) return FAILURE;
    for (vorn_hash_bucket& element : vorn_each(&ce->constants_table)) {
        // An inherited constant is evaluated in the scope of the class that declared it, not of
        // the class at hand.
        auto* constant = static_cast<vorn_class_constant*>(element.val.ptr);
        if (!evaluate(&constant->value, constant->ce)) return FAILURE;
    }
    // The loop below reads static_members_table, so it must exist by then. Script classes got
    // theirs while they were declared.
    if (ce->default_static_members_count && !ce->static_members_table) vorn_class_init_statics(ce);
    // Private properties of a parent have places in this class's table too, so the whole chain is
    // walked. If B extends A and A declares x, x is evaluated in B's table during A's turn, with A
    // as the scope.
    for (vorn_class_entry* declaring = ce; declaring; declaring = declaring->parent) {
        for (vorn_hash_bucket& element : vorn_each(&declaring->properties_info)) {
            auto* info = static_cast<vorn_property_info*>(element.val.ptr);
            // Inherited records are left to the turn of the class that declared them.
            if (info->ce != declaring) continue;
            // A static member may be a link to the parent's value, which has to be evaluated and
            // not the link. The table is that of ce, whichever class declares the property.
            vval* value = info->flags & VORN_FN_STATIC ? vval_follow(&ce->static_members_table[info->offset])
                                                       : default_of(ce, info);
            if (!evaluate(value, declaring)) return FAILURE;
        }
    }
    // Set last: after a failure the flag stays clear, and the next call tries again, passing
    // quickly over what already has a value.
    ce->ce_flags |= VORN_CLASS_CONSTANTS_UPDATED;
    return SUCCESS;
}

// Writes a property with the rights of the given class, which may differ from the object's. The
// value must really be given an object, as its pointer is used unchecked. The caller keeps its
// holder of the value.
void vorn_update_property_ex(vorn_class_entry* scope, vval* object, vorn_string* name, vval* value) {
    vorn_object* target = object->obj;
    // Tested before the scope is changed, since a fatal error would leave without putting it back.
    if (!target->handlers->write_property)
        vorn_error_noreturn(E_CORE_ERROR, "Property %s of class %s cannot be updated", name->bytes,
                            target->ce->name->bytes);
    assumed_scope assumed(scope);
    vval property = vorn_string_value(name);
    target->handlers->write_property(object, &property, value, nullptr);
    assumed.end();
}

void vorn_update_property(vorn_class_entry* scope, vval* object, const char* name, size_t length, vval* value) {
    vorn_string* text = vorn_string_init(name, length);
    vorn_update_property_ex(scope, object, text, value);
    vorn_string_release(text);
}
}

namespace {

// With a value that was made for it.
void update(vorn_class_entry* scope, vval* object, const char* name, size_t length, vval value) {
    vorn_update_property(scope, object, name, length, &value);
    // The object took a holder of its own while it was written, so the temporary's is given back.
    vval_release(&value);
}
int update_static(vorn_class_entry* ce, const char* name, size_t length, vval value) {
    int result = vorn_update_static_property(ce, name, length, &value);
    // Released whether the update succeeded or not; on success the static member has its own copy.
    vval_release(&value);
    return result;
}

} // namespace

extern "C" {

void vorn_update_property_null(vorn_class_entry* scope, vval* object, const char* name, size_t length) {
    update(scope, object, name, length, vorn_null_value());
}
void vorn_update_property_bool(vorn_class_entry* scope, vval* object, const char* name, size_t length, int64_t value) {
    update(scope, object, name, length, vorn_bool_value(value != 0));
}
void vorn_update_property_long(vorn_class_entry* scope, vval* object, const char* name, size_t length, int64_t value) {
    update(scope, object, name, length, vorn_long_value(value));
}
void vorn_update_property_double(vorn_class_entry* scope, vval* object, const char* name, size_t length, double value) {
    update(scope, object, name, length, vorn_double_value(value));
}
void vorn_update_property_str(vorn_class_entry* scope, vval* object, const char* name, size_t length,
                              vorn_string* value) {
    // The extra holder is the one that update releases, so the caller's string is left as it was.
    update(scope, object, name, length, vorn_string_value(vorn_string_copy(value)));
}
void vorn_update_property_string(vorn_class_entry* scope, vval* object, const char* name, size_t length,
                                 const char* value) {
    update(scope, object, name, length, vorn_text_value(value));
}
void vorn_update_property_stringl(vorn_class_entry* scope, vval* object, const char* name, size_t length,
                                  const char* value, size_t value_length) {
    update(scope, object, name, length, vorn_text_value({value, value_length}));
}

// The name is made inside the assumed scope and released before it ends; the object's handler
// decides what unsetting means.
void vorn_unset_property(vorn_class_entry* scope, vval* object, const char* name, size_t length) {
    vorn_object* target = object->obj;
    if (!target->handlers->unset_property)
        vorn_error_noreturn(E_CORE_ERROR, "Property %s of class %s cannot be unset", name, target->ce->name->bytes);
    assumed_scope assumed(scope);
    vval property = vorn_text_value({name, length});
    target->handlers->unset_property(object, &property, nullptr);
    vval_release(&property);
    assumed.end();
}

vval* vorn_read_property_ex(vorn_class_entry* scope, vval* object, vorn_string* name, bool silent, vval* result) {
    vorn_object* target = object->obj;
    if (!target->handlers->read_property)
        vorn_error_noreturn(E_CORE_ERROR, "Property %s of class %s cannot be read", name->bytes,
                            target->ce->name->bytes);
    assumed_scope assumed(scope);
    vval property = vorn_string_value(name);
    // The handler may put a computed value into result or point to a stored one, so callers must
    // use the pointer that is returned and not result.
    vval* value = target->handlers->read_property(object, &property, silent ? FETCH_IS : FETCH_R, nullptr, result);
    assumed.end();
    return value;
}
vval* vorn_read_property(vorn_class_entry* scope, vval* object, const char* name, size_t length, bool silent,
                         vval* result) {
    vorn_string* text = vorn_string_init(name, length);
    vval* value = vorn_read_property_ex(scope, object, text, silent, result);
    // The name was needed only for the lookup; the value that was found doesn't depend on it.
    vorn_string_release(text);
    return value;
}

vval* vorn_read_static_property_ex(vorn_class_entry* ce, vorn_string* name, bool silent) {
    assumed_scope assumed(ce);
    vval* value = vorn_std_get_static_property(ce, name, silent);
    assumed.end();
    return value;
}
vval* vorn_read_static_property(vorn_class_entry* ce, const char* name, size_t length, bool silent) {
    vorn_string* text = vorn_string_init(name, length);
    vval* value = vorn_read_static_property_ex(ce, text, silent);
    vorn_string_release(text);
    return value;
}

// Stores a copy of the value in the static member of ce, with the rights of ce. The caller keeps
// its own holder.
int vorn_update_static_property_ex(vorn_class_entry* ce, vorn_string* name, vval* value) {
    // Makes sure that the table of static members exists and holds no expressions before a place
    // in it is looked up.
    if (vorn_update_class_constants(ce) != SUCCESS) return FAILURE;
    vval* property = vorn_read_static_property_ex(ce, name, false);
    if (!property) return FAILURE;
    // Writing a cell onto itself changes nothing.
    if (property == value) return SUCCESS;
    vval copy;
    // The copy comes before the old value is let go, because the new value may live inside the old
    // one. Copying behind a reference keeps the member from being tied to the caller's variable.
    vval_copy_deref(&copy, value);
    // If the member itself is a reference, the value behind it is replaced, so everything bound to
    // it sees the change.
    vval_replace(vval_deref(property), &copy);
    return SUCCESS;
}
int vorn_update_static_property(vorn_class_entry* ce, const char* name, size_t length, vval* value) {
    vorn_string* text = vorn_string_init(name, length);
    int result = vorn_update_static_property_ex(ce, text, value);
    vorn_string_release(text);
    return result;
}
int vorn_update_static_property_null(vorn_class_entry* ce, const char* name, size_t length) {
    return update_static(ce, name, length, vorn_null_value());
}
int vorn_update_static_property_bool(vorn_class_entry* ce, const char* name, size_t length, int64_t value) {
    return update_static(ce, name, length, vorn_bool_value(value != 0));
}
int vorn_update_static_property_long(vorn_class_entry* ce, const char* name, size_t length, int64_t value) {
    return update_static(ce, name, length, vorn_long_value(value));
}
int vorn_update_static_property_double(vorn_class_entry* ce, const char* name, size_t length, double value) {
    return update_static(ce, name, length, vorn_double_value(value));
}
int vorn_update_static_property_string(vorn_class_entry* ce, const char* name, size_t length, const char* value) {
    return update_static(ce, name, length, vorn_text_value(value));
}
int vorn_update_static_property_stringl(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                        size_t value_length) {
    return update_static(ce, name, length, vorn_text_value({value, value_length}));
}

// Arrays and objects whose class is traversable. The tag is tested first because only objects have
// a class to ask.
bool vorn_is_iterable(vval* value) {
    return value->is_array() || (value->is_object() && instanceof_function(value->obj->ce, vorn_ce_traversable));
}

// A counting handler is enough, so native objects count without implementing the interface. It is
// only asked whether the handler is there; it isn't called.
bool vorn_is_countable(vval* value) {
    return value->is_array() || (value->is_object() && (value->obj->handlers->get_count ||
                                                        instanceof_function(value->obj->ce, vorn_ce_countable)));
}
}
