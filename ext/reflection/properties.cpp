/*
 * Lets scripts inspect properties and class constants, and read or write property values. A
 * property is reflected through an allocated property_target with its own copy of the property
 * info, which also makes room for dynamic properties that no class declares. A constant is
 * reflected through a direct pointer to the class's own entry. Access to a property's value first
 * passes a visibility check, which also secures the target against script code run during the
 * access, and only then reads the remaining arguments.
 */
#include "properties.h"

#include "Vorn/vm/vorn_holds.h"
#include "string_forms.h"

namespace {

// Either of the two bits makes a member public, so a test for VORN_FN_PUBLIC alone would miss
// those that are public only implicitly.
constexpr uint32_t ANY_PUBLIC = VORN_FN_PUBLIC | VORN_FN_IMPLICIT_PUBLIC;

vorn_array* property_table(vorn_object* object) {
    // Null stands for both no object and an object without a property table. Both callers accept
    // it and treat it as an empty table.
    if (!object || !object->handlers->get_properties) return nullptr;
    vval cell = vorn_object_value(object);
    return object->handlers->get_properties(&cell);
}

void reflect_property(reflection_record* self, vorn_class_entry* ce, vorn_string* name,
                      const vorn_property_info& info) {
    // The object shows the declaring class, while the target keeps the class that was asked for.
    // If B extends A and A declares the property, a reflection made through B shows A but stores
    // B.
    self->write_class(info.ce);
    self->write_name(name);
    // The info is stored by value, so the caller may pass a temporary, as the constructor does for
    // a dynamic property.
    auto* target = emalloc<property_target>();
    *target = {ce, info, vorn_string_copy(name)};
    self->become({.target = target, .scope = ce, .target_kind = REFLECTED_PROPERTY});
}

void fn_construct_property(vorn_execute_data* frame, vval*) {
    vval* owner;
    vorn_string* name;
    if (!read_args_or_throw(frame, owner, name)) return;
    vorn_class_entry* ce = class_of_argument(owner);
    if (!ce) return;
    if (const vorn_property_info* info = declared_property(ce, name))
        return reflect_property(record_of(frame), ce, name, *info);
    // A dynamic property can only be found on an actual object, not through a class name. The
    // extra look into properties_info matters because declared_property also gives null for a
    // shadow entry, and such a name must not pass for a dynamic property.
    if (owner->is_object() && !vorn_hash_exists(&ce->properties_info, name) && has_in_property_table(owner->obj, name))
        return reflect_property(record_of(frame), ce, name, dynamic_property(ce, name));
    throw_reflection("Property %s::$%s does not exist", ce->name->bytes, name->bytes);
}

void fn_property_to_string(vorn_execute_data* frame, vval* return_value) {
    property_target* property;
    if (read_args(frame, this_target(property)))
        return_value->set_string(describe_property(property->info, property->name));
}

// A copy of the target that is good until the method returns. Empty with an exception pending when there is none, or
// when its value is not to be touched.
std::optional<property_target> accessible_property(vorn_execute_data* frame) {
    auto* property = fetch_target<property_target>(frame);
    if (!property) return {};
    // Public members pass at once. Others need ignore_visibility to be set in this object's own
    // record, so access granted on one reflection object does not extend to another.
    if (!(property->info.flags & ANY_PUBLIC) && !record_of(frame)->subject.ignore_visibility) {
        throw_reflection("Cannot access non-public member %s::$%s", property->ce->name->bytes, property->name->bytes);
        return {};
    }
    // The copied target still points to the shared name, so the name is held for the rest of the
    // call. Interned strings are not counted and are left out.
    if (!property->name->is_interned()) vorn_hold_for_call(&property->name->gc);
    return *property;
}

void fn_get_property_value(vorn_execute_data* frame, vval* return_value) {
    auto property = accessible_property(frame);
    if (!property) return;
    if (property->info.flags & VORN_FN_STATIC) {
        // No object is read from the arguments for a static property. A null result leaves the
        // return value unset.
        if (vval* value = vorn_read_static_property_ex(property->ce, property->name, false))
            vval_copy_deref(return_value, value);
        return;
    }
    vorn_object* owner;
    if (!read_args(frame, owner)) return;
    // The test uses the declaring class, not the class the reflection was made through. If A
    // declares the property and B extends A, a plain A is accepted even for a reflection made
    // through B.
    if (!instanceof_function(owner->ce, property->info.ce))
        return throw_reflection("Given object is not an instance of the class this property was declared in");
    vval object = vorn_object_value(owner), computed = vval{};
    // The read either points to a stored value or fills computed and points to that, for a value
    // produced on the fly.
    vval* value = vorn_read_property_ex(property->ce, &object, property->name, false, &computed);
    if (!value->is_undef()) vval_copy_deref(return_value, value);
    // Only a value made for this read is ours to release, and only after it has been copied to the
    // result. A stored value still belongs to the object.
    if (value == &computed) vval_release(&computed);
}

void fn_set_property_value(vorn_execute_data* frame, vval*) {
    auto property = accessible_property(frame);
    if (!property) return;
    vval* value;
    if (property->info.flags & VORN_FN_STATIC) {
        vval* ignored;
        // A static property takes either setValue($value) or setValue($ignored, $value). The form
        // with one argument is tried without a report, so a wrong call is reported once, by the
        // second attempt.
        if (read_args_quietly(frame, value) || read_args(frame, ignored, value))
            vorn_update_static_property_ex(property->ce, property->name, value);
        return;
    }
    vorn_object* owner;
    if (!read_args(frame, owner, value)) return;
    vval object = vorn_object_value(owner);
    vorn_update_property_ex(property->ce, &object, property->name, value);
}

// One matching bit is enough. For isDefault the mask is everything except VORN_FN_IMPLICIT_PUBLIC,
// so a property with only that flag answers no, and one with any further flag answers yes.
template <uint32_t Flags> void fn_property_has(vorn_execute_data* frame, vval* return_value) {
    property_target* property;
    if (read_args(frame, this_target(property))) return_value->set_bool(property->info.flags & Flags);
}

void fn_get_property_modifiers(vorn_execute_data* frame, vval* return_value) {
    property_target* property;
    // The mask keeps the engine's other flags out of the number that the script sees.
    if (read_args(frame, this_target(property)))
        return_value->set_long(property->info.flags & (VORN_FN_VISIBILITY | VORN_FN_IMPLICIT_PUBLIC | VORN_FN_STATIC));
}

void fn_get_property_class(vorn_execute_data* frame, vval* return_value) {
    property_target* property;
    if (!read_args(frame, this_target(property))) return;
    vorn_class_entry* declaring = property->ce;
    // The walk goes up until an entry names its own class as the declaring one. If C extends B
    // extends A and only A declares the property, it passes C and B and ends at A; if B declares
    // it again, it ends at B.
    for (vorn_class_entry* ce = property->ce; ce; ce = ce->parent) {
        const vorn_property_info* info = declared_property(ce, property->name);
        // A private or absent entry ends the walk with the last class accepted. For a dynamic
        // property or a private one this happens in the first round, so the answer is the class
        // that was asked for.
        if (!info || info->flags & VORN_FN_PRIVATE) break;
        declaring = ce;
        if (info->ce == ce) break;
    }
    vorn_reflection_class_factory(declaring, return_value);
}

void fn_get_property_doc_comment(vorn_execute_data* frame, vval* return_value) {
    property_target* property;
    if (read_args(frame, this_target(property))) set_text_or_false(return_value, property->info.doc_comment);
}

void reflect_constant(reflection_record* self, vorn_class_entry* ce, vorn_string* name, vorn_class_constant* constant) {
    // The target is the class's own entry and not a copy, so it has to outlive the object. The
    // scope is the declaring class, while the class written below is the one the constant was
    // looked up in.
    self->become({.target = constant, .scope = constant->ce, .target_kind = REFLECTED_CLASS_CONSTANT});
    self->write_name(name);
    self->write_class(ce);
}

void fn_construct_constant(vorn_execute_data* frame, vval*) {
    vval* owner;
    vorn_string* name;
    if (!read_args_or_throw(frame, owner, name)) return;
    vorn_class_entry* ce = class_of_argument(owner);
    if (!ce) return;
    auto* constant = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
    if (constant) reflect_constant(record_of(frame), ce, name, constant);
    else throw_reflection("Class Constant %s::%s does not exist", ce->name->bytes, name->bytes);
}

void fn_constant_to_string(vorn_execute_data* frame, vval* return_value) {
    vorn_class_constant* constant;
    if (!read_args(frame, this_target(constant))) return;
    // The name is taken from the reflection object's own property. If that is absent or no longer
    // a string, the description is made with an empty name.
    vval* property = name_property(frame->This.obj);
    vorn_string* name = property && property->is_string() ? vorn_string_copy(property->str) : vorn_empty_string;
    return_value->set_string(describe_class_constant(constant, name));
    vorn_string_release(name);
}

void fn_get_constant_value(vorn_execute_data* frame, vval* return_value) {
    vorn_class_constant* constant;
    // The value is evaluated in the declaring class, so self in an inherited constant's expression
    // means that class and not the one it was looked up in.
    if (read_args(frame, this_target(constant))) copy_evaluated(return_value, &constant->value, constant->ce);
}

template <uint32_t Flags> void fn_constant_has(vorn_execute_data* frame, vval* return_value) {
    vorn_class_constant* constant;
    if (read_args(frame, this_target(constant))) return_value->set_bool(constant->flags() & Flags);
}

void fn_get_constant_modifiers(vorn_execute_data* frame, vval* return_value) {
    vorn_class_constant* constant;
    // Unlike getModifiers of a property, this returns the flags without a mask.
    if (read_args(frame, this_target(constant))) return_value->set_long(constant->flags());
}

void fn_get_constant_class(vorn_execute_data* frame, vval* return_value) {
    vorn_class_constant* constant;
    if (read_args(frame, this_target(constant))) vorn_reflection_class_factory(constant->ce, return_value);
}

void fn_get_constant_doc_comment(vorn_execute_data* frame, vval* return_value) {
    vorn_class_constant* constant;
    if (read_args(frame, this_target(constant))) set_text_or_false(return_value, constant->doc_comment);
}

} // namespace

const vorn_property_info* declared_property(const vorn_class_entry* ce, vorn_string* name) {
    auto* info = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name);
    // A shadow entry counts as not declared. Callers that must tell it from a missing one have to
    // look into properties_info themselves.
    return info && !(info->flags & VORN_FN_SHADOW) ? info : nullptr;
}

bool has_in_property_table(vorn_object* object, vorn_string* name) {
    vorn_array* table = property_table(object);
    return table && vorn_hash_exists(table, name);
}

vorn_array* public_property_names(vorn_object* object) {
    vorn_array *names = vorn_new_array(), *table = property_table(object);
    if (!table) return names;
    // Entries with an integer key have no string and are left out. So are keys that start with a
    // zero byte, the form of a mangled non-public name, and with them the empty name.
    for (vorn_hash_bucket& entry : vorn_each(table))
        if (entry.key && entry.key->bytes[0]) vorn_hash_append(names, vorn_string_value(vorn_string_copy(entry.key)));
    return names;
}

void make_reflection_property(vorn_class_entry* ce, vorn_string* name, const vorn_property_info& info, vval* result) {
    // The info is copied, so the caller's may go away after this call.
    reflect_property(new_reflection(result, reflection_property_ptr), ce, name, info);
}

void make_reflection_class_constant(vorn_class_entry* ce, vorn_string* name, vorn_class_constant* constant,
                                    vval* result) {
    // The constant is not copied, so a temporary must not be passed here.
    reflect_constant(new_reflection(result, reflection_class_constant_ptr), ce, name, constant);
}

// The flag tests are one template with different masks, so another yes-or-no method on flags needs
// only a new entry.
constexpr vorn_function_entry reflection_property_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"export($class, $name, $return=)">(fn_export<reflection_property_ptr, 2>, VORN_FN_STATIC),
    function<"__construct($class, $name)">(fn_construct_property),
    function<"__toString()">(fn_property_to_string),
    function<"getName()">(fn_get_name),
    function<"getValue($object=)">(fn_get_property_value),
    function<"setValue($object, $value=)">(fn_set_property_value),
    function<"isPublic()">(fn_property_has<ANY_PUBLIC>),
    function<"isPrivate()">(fn_property_has<VORN_FN_PRIVATE>),
    function<"isProtected()">(fn_property_has<VORN_FN_PROTECTED>),
    function<"isStatic()">(fn_property_has<VORN_FN_STATIC>),
    function<"isDefault()">(fn_property_has<~uint32_t{VORN_FN_IMPLICIT_PUBLIC}>),
    function<"getModifiers()">(fn_get_property_modifiers),
    function<"getDeclaringClass()">(fn_get_property_class),
    function<"getDocComment()">(fn_get_property_doc_comment),
    function<"setAccessible($visible)">(fn_set_accessible),
    function_table_end,
};

// The 2 given to fn_export counts $class and $name, the arguments in front of $return.
constexpr vorn_function_entry reflection_class_constant_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"export($class, $name, $return=)">(fn_export<reflection_class_constant_ptr, 2>, VORN_FN_STATIC),
    function<"__construct($class, $name)">(fn_construct_constant),
    function<"__toString()">(fn_constant_to_string),
    function<"getName()">(fn_get_name),
    function<"getValue()">(fn_get_constant_value),
    function<"isPublic()">(fn_constant_has<ANY_PUBLIC>),
    function<"isPrivate()">(fn_constant_has<VORN_FN_PRIVATE>),
    function<"isProtected()">(fn_constant_has<VORN_FN_PROTECTED>),
    function<"getModifiers()">(fn_get_constant_modifiers),
    function<"getDeclaringClass()">(fn_get_constant_class),
    function<"getDocComment()">(fn_get_constant_doc_comment),
    function_table_end,
};
