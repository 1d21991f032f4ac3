/*
 * Looks up and lists the methods, properties, constants and static values of a reflected class by
 * reading the tables in its vorn_class_entry. The functions get that entry through this_target or
 * fetch_target, search or walk one table, and wrap what they find with the make_reflection_
 * functions or copy its value out. The object held by the record, if there is one, adds what the
 * class alone cannot show: dynamic properties and the __invoke of a particular closure. Values may
 * still be unevaluated expressions, so constants are evaluated before any value is returned. A
 * failed evaluation ends the call with its exception pending.
 */
#include "class_members.h"

#include "Vorn/objects/vorn_closures.h"
#include "Vorn/vm/call.h"
#include "functions.h"
#include "properties.h"

namespace {

// The __invoke of a closure is made for the object and is not found in the class's function table,
// so lookups by name need this extra test. Case does not matter: "__INVOKE" matches too.
bool is_invoke_of_closure(const vorn_class_entry* ce, std::string_view name) {
    return ce == vorn_ce_closure && vorn_string_equals_ci(vorn_known(VORN_STR_INVOKE), name);
}

// Reflects __invoke of the closure or, where there is none, that of an empty one, which has no parameters to borrow.
void reflect_invoke(vorn_object* closure, vval* result) {
    vval empty = vorn_null_value();
    // The empty closure is created only when none was given. Otherwise empty stays null and
    // releasing it at the end does nothing.
    if (!closure && object_init_ex(&empty, vorn_ce_closure) != SUCCESS) return result->set_null();
    vorn_function* invoke = vorn_get_closure_invoke_method(closure ? closure : empty.obj);
    make_reflection_method(vorn_ce_closure, invoke, closure, result);
    free_trampoline(invoke);
    // Released last, because invoke was obtained from this object and is in use until here.
    vval_release(&empty);
}

// Finds "Base::name" for getProperty.
void get_qualified_property(vorn_class_entry* ce, std::string_view class_name, std::string_view name, vval* result) {
    // class_name is a view into the script's own string, so a copy is lowercased in place of the
    // original.
    vorn_string* lower_name = vorn_string_init(class_name);
    vorn_str_tolower(lower_name->bytes, lower_name->len);
    vorn_class_entry* base = require_class(lower_name, -1);
    vorn_string_release(lower_name);
    if (!base) return;
    // The class itself passes this test as well, so "Foo::bar" is accepted when Foo is the
    // reflected class.
    if (!instanceof_function(ce, base)) {
        // name can go to %s because it is the tail of a terminated string. class_name ends at the
        // colons without a terminator, which is why the message takes the name from base.
        vorn_throw_exception_ex(reflection_exception_ptr, -1,
                                "Fully qualified property name %s::%s does not specify a base class of %s",
                                base->name->bytes, name.data(), ce->name->bytes);
        return;
    }
    vorn_string* key = vorn_string_init(name);
    // The search is made in base and not in ce, so it finds the declaration as base sees it, even
    // where ce declares a property of the same name.
    if (const vorn_property_info* info = declared_property(base, key))
        make_reflection_property(base, key, *info, result);
    else throw_reflection("Property %s does not exist", key->bytes);
    vorn_string_release(key);
}

// An inherited constant is the parent's own record, so it is evaluated where it was declared.
bool evaluate_constants(vorn_class_entry* ce) {
    for (vorn_hash_bucket& entry : vorn_each(&ce->constants_table)) {
        auto* constant = static_cast<vorn_class_constant*>(entry.val.ptr);
        // The first failure ends the walk and leaves later constants unevaluated. Callers then
        // return without setting a result.
        if (vval_update_constant_ex(&constant->value, constant->ce) != SUCCESS) return false;
    }
    return true;
}

// Private and shadow entries count only for the class that declared them: a private $x of P sits
// in the table of its child C with info->ce equal to P, so C does not show it. Protected ones need
// a related class, and public ones always pass.
bool is_seen_from(const vorn_property_info* info, const vorn_class_entry* ce) {
    if (info->flags & (VORN_FN_SHADOW | VORN_FN_PRIVATE)) return info->ce == ce;
    return !(info->flags & VORN_FN_PROTECTED) || vorn_check_protected(info->ce, ce);
}

// Adds the values of the static properties, or the defaults of the others. False with an exception pending.
bool add_property_values(vorn_array* values, vorn_class_entry* ce, bool statics) {
    // The table of static values may not exist yet, and the loop below would then index a null
    // pointer.
    if (statics && ce->default_static_members_count && !ce->static_members_table) vorn_class_init_statics(ce);
    for (vorn_hash_bucket& entry : vorn_each(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        if (bool(info->flags & VORN_FN_STATIC) != statics || !is_seen_from(info, ce)) continue;
        // offset has two meanings. For a static property it is an index into the table. For the
        // others it is a byte position within the object, so the header is subtracted and the rest
        // divided by the slot size: with a 40-byte header and 16-byte slots, offset 72 gives slot
        // 2.
        vval* stored = statics ? vval_follow(&ce->static_members_table[info->offset])
                               : &ce->default_properties_table[(info->offset - sizeof(vorn_object)) / sizeof(vval)];
        // An undefined slot has no value to show, so its property is left out and not listed as
        // null.
        if (stored->is_undef()) continue;
        vorn_string* name = entry.key;
        vval value;
        if (!copy_evaluated(&value, stored, nullptr)) return false;
        vorn_hash_update(values, name, &value);
    }
    return true;
}

void throw_no_static_property(const vorn_class_entry* ce, const vorn_string* name) {
    throw_reflection("Class %s does not have a property named %s", ce->name->bytes, name->bytes);
}

} // namespace

void fn_get_constructor(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (read_args(frame, this_target(ce)) && ce->constructor)
        make_reflection_method(ce, ce->constructor, nullptr, return_value);
}

void fn_has_method(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    vorn_class_entry* ce;
    if (read_args(frame, name, this_target(ce)))
        return_value->set_bool(find_method(ce, nullptr, name).function || is_invoke_of_closure(ce, name));
}

void fn_get_method(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    vorn_class_entry* ce;
    if (!read_args(frame, name, this_target(ce))) return;
    // This comes before the normal lookup because the method has to be made from the held closure.
    // held() is null when the reflection was built from the class name, and reflect_invoke then
    // uses an empty closure.
    if (is_invoke_of_closure(ce, name)) return reflect_invoke(record_of(frame)->held(), return_value);
    vorn_function* method = find_method(ce, nullptr, name).function;
    if (method) make_reflection_method(ce, method, nullptr, return_value);
    else throw_reflection("Method %s does not exist", name.data());
}

void fn_get_methods(vorn_execute_data* frame, vval* return_value) {
    std::optional<int64_t> given;
    vorn_class_entry* ce;
    if (!read_args(frame, OPTIONAL, given, this_target(ce))) return;
    int64_t filter = given.value_or(VORN_FN_VISIBILITY | VORN_FN_ABSTRACT | VORN_FN_FINAL | VORN_FN_STATIC);
    vorn_object* object = record_of(frame)->held();
    array_init(return_value);
    vval method;
    for (vorn_hash_bucket& entry : vorn_each(&ce->function_table)) {
        // One matching bit is enough, so filter bits widen the list: public and static together
        // give the public methods plus the static private ones.
        if (!(entry.val.func->common.fn_flags & filter)) continue;
        make_reflection_method(ce, entry.val.func, nullptr, &method);
        vorn_hash_append(return_value->arr, method);
    }
    // The walk above does not meet this method, so it is appended here, under the same filter rule
    // as a public one.
    if (ce == vorn_ce_closure && filter & VORN_FN_PUBLIC) {
        reflect_invoke(object, &method);
        vorn_hash_append(return_value->arr, method);
    }
}

void fn_has_property(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    vorn_class_entry* ce;
    if (!read_args(frame, name, this_target(ce))) return;
    // A name in the table is settled here, even when declared_property finds nothing visible, and
    // the object is not asked. Being in the table is not enough, since it also holds a parent's
    // private properties.
    if (vorn_hash_exists(&ce->properties_info, name)) return return_value->set_bool(declared_property(ce, name));
    vorn_object* held = record_of(frame)->held();
    // Dynamic properties exist only on an object, so without one the answer is final.
    if (!held || !held->handlers->has_property) return return_value->set_false();
    constexpr int exists = 2;
    vval object = vorn_object_value(held), member = vorn_string_value(name);
    return_value->set_bool(held->handlers->has_property(&object, &member, exists, nullptr));
}

void fn_get_property(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    vorn_class_entry* ce;
    if (!read_args(frame, name, this_target(ce))) return;
    // The order decides between readings of a name: a declared property wins, then a dynamic one
    // on the held object, and only then is the text split. A dynamic property with "::" in its
    // name is therefore still found.
    if (const vorn_property_info* info = declared_property(ce, name))
        return make_reflection_property(ce, name, *info, return_value);
    if (has_in_property_table(record_of(frame)->held(), name))
        return make_reflection_property(ce, name, dynamic_property(ce, name), return_value);
    std::string_view text = vorn_view(name);
    size_t colons = text.find("::");
    if (colons == std::string_view::npos) return throw_reflection("Property %s does not exist", name->bytes);
    // For "P::x" colons is 1, so the class is "P" and the name starts at index 3. Only the first
    // "::" splits.
    get_qualified_property(ce, text.substr(0, colons), text.substr(colons + 2), return_value);
}

void fn_get_properties(vorn_execute_data* frame, vval* return_value) {
    std::optional<int64_t> given;
    vorn_class_entry* ce;
    if (!read_args(frame, OPTIONAL, given, this_target(ce))) return;
    int64_t filter = given.value_or(VORN_FN_VISIBILITY | VORN_FN_STATIC);
    vorn_object* object = record_of(frame)->held();
    array_init(return_value);
    auto add = [&](vorn_string* name, const vorn_property_info& info) {
        vval property;
        make_reflection_property(ce, name, info, &property);
        vorn_hash_append(return_value->arr, property);
    };
    for (vorn_hash_bucket& entry : vorn_each(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        // Shadow entries stand for private properties of a parent, which the reflected class does
        // not have as its own.
        if (!(info->flags & VORN_FN_SHADOW) && info->flags & filter) add(entry.key, *info);
    }
    // Dynamic properties are public, so a filter without that bit excludes them all.
    if (!object || !(filter & VORN_FN_PUBLIC)) return;
    vorn_array* names = public_property_names(object);
    // A name known to the class was dealt with in the loop above, and adding it here would list it
    // twice.
    for (vorn_hash_bucket& name : vorn_each(names))
        if (!vorn_get_property_info(ce, name.val.str, true)) add(name.val.str, dynamic_property(ce, name.val.str));
    vorn_release(&names->gc);
}

void fn_has_constant(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    vorn_class_entry* ce;
    // Existence is tested without evaluating anything, so a constant whose expression would fail
    // still gives true.
    if (read_args(frame, name, this_target(ce))) return_value->set_bool(vorn_hash_exists(&ce->constants_table, name));
}

void fn_get_constant(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    vorn_class_entry* ce;
    // All constants are evaluated even though one is wanted, so a failing expression in another
    // constant also ends this call.
    if (!read_args(frame, name, this_target(ce)) || !evaluate_constants(ce)) return;
    auto* constant = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
    if (constant) vval_copy_to_request(return_value, &constant->value);
    else return_value->set_false();
}

void fn_get_constants(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce)) || !evaluate_constants(ce)) return;
    array_init(return_value, ce->constants_table.count);
    for (vorn_hash_bucket& entry : vorn_each(&ce->constants_table)) {
        vval value;
        vval_copy_to_request(&value, &static_cast<vorn_class_constant*>(entry.val.ptr)->value);
        // The keys come from a table in which they are unique, so no check for duplicates is
        // needed.
        vorn_hash_add_new(return_value->arr, entry.key, &value);
    }
}

void fn_get_reflection_constant(vorn_execute_data* frame, vval* return_value) {
    auto* ce = fetch_target<vorn_class_entry>(frame);
    vorn_string* name;
    if (!ce || !read_args(frame, name)) return;
    auto* constant = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
    if (constant) make_reflection_class_constant(ce, name, constant, return_value);
    else return_value->set_false();
}

void fn_get_reflection_constants(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    array_init(return_value, ce->constants_table.count);
    for (vorn_hash_bucket& entry : vorn_each(&ce->constants_table)) {
        vval constant;
        make_reflection_class_constant(ce, entry.key, static_cast<vorn_class_constant*>(entry.val.ptr), &constant);
        vorn_hash_append(return_value->arr, constant);
    }
}

void fn_get_static_properties(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    // Initial values of static properties may refer to constants, so those are resolved before the
    // values are read.
    if (!read_args(frame, this_target(ce)) || vorn_update_class_constants(ce) != SUCCESS) return;
    array_init(return_value);
    add_property_values(return_value->arr, ce, true);
}

void fn_get_default_properties(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    array_init(return_value);
    // The second pass runs only if the first left no exception pending.
    if (vorn_update_class_constants(ce) == SUCCESS && add_property_values(return_value->arr, ce, true))
        add_property_values(return_value->arr, ce, false);
}

void fn_get_static_property_value(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    vval* fallback = nullptr;
    vorn_class_entry* ce;
    if (!read_args(frame, name, OPTIONAL, fallback, this_target(ce)) || vorn_update_class_constants(ce) != SUCCESS)
        return;
    vval* property = vorn_std_get_static_property(ce, name, true);
    // The test is on the pointer and not on the value: a property that exists and holds null is
    // returned as null, and the fallback is not used.
    if (property || fallback) vval_copy_deref(return_value, property ? property : fallback);
    else throw_no_static_property(ce, name);
}

void fn_set_static_property_value(vorn_execute_data* frame, vval*) {
    vorn_string* name;
    vval* value;
    vorn_class_entry* ce;
    if (!read_args(frame, name, value, this_target(ce)) || vorn_update_class_constants(ce) != SUCCESS) return;
    vval* property = vorn_std_get_static_property(ce, name, true);
    if (!property) return throw_no_static_property(ce, name);
    // The new reference is taken before the old value goes, so storing the value that the property
    // already holds cannot free it.
    vval_hold(value);
    // If the property is a reference, the write goes through it, and other variables bound to it
    // see the new value.
    vval_replace(vval_deref(property), value);
}
