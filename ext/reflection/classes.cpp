/*
 * Creates ReflectionClass and ReflectionObject instances and answers questions about a class as a
 * whole: its kind, flags, source position, relatives, and whether and how objects of it can be
 * made. The script constructors store the class entry, and for ReflectionObject also the object,
 * in the reflection_record behind the script's object. Later calls fetch the entry from that
 * record and give up when it cannot be had. The method tables at the end connect the names that
 * scripts use with these functions and with those of class_members.h.
 */
#include "classes.h"

#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/vorn_globals.h"
#include "class_members.h"
#include "functions.h"
#include "main/kiv.h"
#include "modules.h"
#include "string_forms.h"

namespace {

using class_list = std::span<vorn_class_entry*>;
using class_source = decltype(vorn_class_entry::info.user);

void reflect_class(reflection_record* self, vorn_class_entry* ce, vorn_object* object) {
    self->write_name(ce->name);
    self->become({.target = ce}, object);
}

void fn_construct_class(vorn_execute_data* frame, vval*) {
    vval* argument;
    if (!read_args(frame, argument)) return;
    // Only the class of the object is kept. The null leaves the record without an object, so
    // dynamic properties show up through ReflectionObject but not here.
    if (argument->is_object()) return reflect_class(record_of(frame), argument->obj->ce, nullptr);
    // An argument that is not an object is converted to a string first. That string belongs to
    // this function and is released right after the lookup.
    vorn_string* name = vval_get_string(argument);
    vorn_class_entry* ce = require_class(name, -1);
    vorn_string_release(name);
    if (ce) reflect_class(record_of(frame), ce, nullptr);
}

void fn_construct_object(vorn_execute_data* frame, vval*) {
    vorn_object* object;
    if (read_args(frame, object)) reflect_class(record_of(frame), object->ce, object);
}

void fn_to_string(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (read_args(frame, this_target(ce))) return_value->set_string(describe_class(ce, record_of(frame)->held()));
}

// The flag is a template argument, so each use in the method table is a handler of the ordinary
// signature, and one body serves several yes-or-no methods.
template <uint32_t Flag> void fn_has_flag(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (read_args(frame, this_target(ce))) return_value->set_bool(ce->has(Flag));
}

template <vorn_class_type Type> void fn_has_type(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (read_args(frame, this_target(ce))) return_value->set_bool(ce->type == Type);
}

// The field is chosen at compile time by a member pointer. Only a user class has info.user, so the
// type is tested before the member is read, and an internal class passes null on and gets false.
template <vorn_string* class_source::*Field> void fn_get_source_text(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (read_args(frame, this_target(ce)))
        set_text_or_false(return_value, ce->type == VORN_USER_CLASS ? ce->info.user.*Field : nullptr);
}

template <uint32_t class_source::*Field> void fn_get_line(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    // An internal class has no source lines and gets false, which a script can tell from a line
    // number.
    if (ce->type == VORN_USER_CLASS) return_value->set_long(ce->info.user.*Field);
    else return_value->set_false();
}

void fn_get_modifiers(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    // The mask keeps the engine's other class flags from reaching the script.
    if (read_args(frame, this_target(ce)))
        return_value->set_long(ce->ce_flags & (ABSTRACT_CLASS_FLAGS | VORN_CLASS_FINAL));
}

void fn_is_instantiable(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    // A class without a constructor can be instantiated. With one, it must be public, so a class
    // with a private constructor gives false even though its own methods can create objects.
    return_value->set_bool(!ce->has(VORN_CLASS_NO_OBJECTS) &&
                           (!ce->constructor || ce->constructor->has(VORN_FN_PUBLIC)));
}

void fn_is_cloneable(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    // This test comes first because the code below may create an object, which such a class does
    // not allow.
    if (ce->has(VORN_CLASS_NO_OBJECTS)) return return_value->set_false();
    // A __clone method decides by its visibility alone, and the handlers are not consulted.
    if (ce->clone) return return_value->set_bool(ce->clone->has(VORN_FN_PUBLIC));
    if (vorn_object* object = record_of(frame)->held()) return return_value->set_bool(object->handlers->clone_obj);
    // Only an object knows its handlers.
    vval sample;
    // If no sample can be made, the result is left unset and whatever object_init_ex reported
    // stands.
    if (object_init_ex(&sample, ce) != SUCCESS) return;
    // The sample's constructor never ran, so its destructor must not run either. Without this
    // mark, releasing the sample could start the class's __destruct in the script.
    sample.obj->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
    return_value->set_bool(sample.obj->handlers->clone_obj);
    vval_release(&sample);
}

void fn_is_iterable(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    // Being Traversable is not enough: a class that can have no objects has nothing to iterate
    // over.
    return_value->set_bool(!ce->has(VORN_CLASS_NO_OBJECTS) &&
                           (ce->get_iterator || instanceof_function(ce, vorn_ce_traversable)));
}

void fn_get_parent_class(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    if (ce->parent) vorn_reflection_class_factory(ce->parent, return_value);
    else return_value->set_false();
}

// Both functions return views of the entry's own arrays. Nothing is copied, so a view is usable
// only as long as the entry and its arrays are.
class_list interfaces_of(const vorn_class_entry* ce) { return {ce->interfaces, ce->num_interfaces}; }
class_list traits_of(const vorn_class_entry* ce) { return {ce->traits, ce->num_traits}; }

// Interfaces or traits, as objects by name or as a list of names.
template <class_list (*List)(const vorn_class_entry*), bool AsObjects>
void fn_list_classes(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    if (List(ce).empty()) return return_value->set_empty_array();
    array_init(return_value);
    for (vorn_class_entry* listed : List(ce)) add_class(return_value, listed->name, listed, AsObjects);
}

// A rule may name only the method: the trait is then the first that has it.
const vorn_string* trait_name_in(const vorn_trait_method_reference& reference, const vorn_class_entry* ce) {
    if (reference.class_name) return reference.class_name;
    // The traits are searched in the order in which the class lists them, and method names match
    // in any case.
    for (vorn_class_entry* trait : traits_of(ce))
        if (find_in_any_case<vorn_function>(&trait->function_table, vorn_view(reference.method_name)))
            return trait->name;
    // The result is never null, because fn_get_trait_aliases reads its bytes without a test.
    return vorn_empty_string;
}

void fn_get_trait_aliases(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (!read_args(frame, this_target(ce))) return;
    if (!ce->trait_aliases) return return_value->set_empty_array();
    array_init(return_value);
    // The array carries no count; a null pointer ends it.
    for (vorn_trait_alias** rule = ce->trait_aliases; *rule; ++rule) {
        // A rule that only changes a method's visibility has no alias, and so no key to be stored
        // under.
        if (!(*rule)->alias) continue;
        const vorn_trait_method_reference& method = (*rule)->trait_method;
        // The alias is the key and the original method the value: a rule that takes hello from T
        // as hi gives "hi" => "T::hello".
        add_assoc_str(return_value, vorn_view((*rule)->alias),
                      vorn_strpprintf(0, "%s::%s", trait_name_in(method, ce)->bytes, method.method_name->bytes));
    }
}

void fn_get_extension(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    // A class that belongs to no module leaves the result unset.
    if (read_args(frame, this_target(ce)) && module_of(ce))
        make_reflection_extension(return_value, module_of(ce)->name);
}

void fn_get_extension_name(vorn_execute_data* frame, vval* return_value) {
    vorn_class_entry* ce;
    if (read_args(frame, this_target(ce))) set_module_name(return_value, module_of(ce));
}

void fn_is_instance(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    vorn_class_entry* ce;
    if (read_args(frame, object, this_target(ce))) return_value->set_bool(instanceof_function(object->ce, ce));
}

// The class that the only argument names or reflects, or null after a report. The noun is for the message.
vorn_class_entry* other_class(vorn_execute_data* frame, const char* noun) {
    vval* argument;
    if (!read_args(frame, argument)) return nullptr;
    vorn_class_entry* ce = nullptr;
    if (argument->is_string()) {
        ce = vorn_lookup_class(argument->str);
        // The lookup can run an autoloader that throws. That exception is then kept and not
        // covered by a second one about a missing class.
        if (!ce && !executor_globals.exception) throw_reflection("%s %s does not exist", noun, argument->str->bytes);
    } else if (argument->is_object() && instanceof_function(argument->obj->ce, reflection_class_ptr)) {
        // The target is null when the other reflection object was never set up, for example by a
        // subclass that does not call the parent constructor.
        ce = vorn_native<reflection_record>(argument->obj)->target<vorn_class_entry>();
        if (!ce) vorn_throw_error(nullptr, "Internal error: Failed to retrieve the argument's reflection object");
    } else {
        throw_reflection("Parameter one must either be a string or a ReflectionClass object");
    }
    return ce;
}

void fn_is_subclass_of(vorn_execute_data* frame, vval* return_value) {
    auto* ce = fetch_target<vorn_class_entry>(frame);
    if (!ce) return;
    // instanceof_function also holds for a class and itself, so equality is excluded: a class is
    // not its own subclass.
    if (vorn_class_entry* other = other_class(frame, "Class"))
        return_value->set_bool(ce != other && instanceof_function(ce, other));
}

void fn_implements_interface(vorn_execute_data* frame, vval* return_value) {
    auto* ce = fetch_target<vorn_class_entry>(frame);
    // The argument is read only if the reflected class was found, so a failure there is not
    // followed by a second report.
    vorn_class_entry* interface = ce ? other_class(frame, "Interface") : nullptr;
    if (!interface) return;
    if (!interface->has(VORN_CLASS_INTERFACE))
        return throw_reflection("%s is not an interface", interface->name->bytes);
    // Unlike fn_is_subclass_of, this does not exclude equality, so an interface counts as
    // implementing itself.
    return_value->set_bool(instanceof_function(ce, interface));
}

// Arguments is std::span<vval> or vorn_array*.
template <class Arguments> void instantiate(vorn_class_entry* ce, Arguments arguments, size_t count, vval* result) {
    if (object_init_ex(result, ce) != SUCCESS) return;
    vorn_object* object = result->obj;
    // The constructor lookup checks access from the current scope. Acting as the class itself lets
    // it return a private constructor too, which is then refused below with this function's own
    // message. The old scope is put back before any constructor runs.
    vorn_class_entry* scope = std::exchange(executor_globals.forced_scope, ce);
    vorn_function* constructor = object->handlers->get_constructor(object);
    executor_globals.forced_scope = scope;
    // Without a constructor the new object is already complete and stays in result. Arguments are
    // an error only here, since nothing would receive them.
    if (!constructor) {
        if (executor_globals.exception) object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED; // the class may not call it
        else if (count)
            throw_reflection("Class %s does not have a constructor, so you cannot pass any constructor arguments",
                             ce->name->bytes);
        return;
    }
    if (constructor->has(VORN_FN_PUBLIC)) {
        vval ignored = vorn_null_value();
        // The constructor's own return value is of no use, but it has to be caught somewhere and
        // released.
        bool entered = call_reflected({constructor, nullptr, object->ce, object}, arguments, &ignored);
        vval_release(&ignored);
        // A constructor that threw may have left the object half built, so its destructor is kept
        // from running on it.
        if (executor_globals.exception) object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
        // entered only tells that the call took place. After an exception inside the constructor
        // the object still stays in result.
        if (entered) return;
        kiv_warn("Invocation of %s's constructor failed", ce->name->bytes);
    } else {
        throw_reflection("Access to non-public constructor of class %s", ce->name->bytes);
        // The constructor never ran, and the release below would otherwise call the destructor.
        object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
    }
    // The result is cleared before the last reference goes, so it never points to a freed object.
    // Both ways of failing end here: a call that could not start and a constructor that is not
    // public.
    result->set_null();
    vorn_release(&object->gc);
}

void fn_new_instance(vorn_execute_data* frame, vval* return_value) {
    auto* ce = fetch_target<vorn_class_entry>(frame);
    std::span<vval> arguments;
    if (ce && read_args(frame, arguments)) instantiate(ce, arguments, arguments.size(), return_value);
}

void fn_new_instance_args(vorn_execute_data* frame, vval* return_value) {
    auto* ce = fetch_target<vorn_class_entry>(frame);
    // Starting from the shared empty array lets a call without the argument pass a count of 0 with
    // no null test.
    vorn_array* arguments = vorn_empty_array_value().arr;
    if (ce && read_args(frame, OPTIONAL, arguments)) instantiate(ce, arguments, arguments->count, return_value);
}

void fn_new_instance_without_constructor(vorn_execute_data* frame, vval* return_value) {
    auto* ce = fetch_target<vorn_class_entry>(frame);
    if (!ce) return;
    // Both conditions are needed: a final class without a create_object hook, or a class with the
    // hook that is not final, is still created without its constructor.
    if (ce->has(VORN_CLASS_FINAL) && ce->create_object)
        return throw_reflection("Class %s is an internal class marked as final that cannot be instantiated without "
                                "invoking its constructor",
                                ce->name->bytes);
    object_init_ex(return_value, ce);
}

} // namespace

// Works from a class entry that is already known, so no name is looked up and the script's
// constructor does not run.
extern "C" void vorn_reflection_class_factory(vorn_class_entry* ce, vval* result) {
    reflection_record* self = new_reflection(result, reflection_class_ptr);
    self->become({.target = ce, .scope = ce});
    self->write_name(ce->name);
}

void add_class(vval* array, vorn_string* name, vorn_class_entry* ce, bool as_object) {
    // Names are appended under running numbers, while objects are stored under the class name. A
    // name added twice thus appears twice in a list of names but once among objects.
    if (!as_object) return vorn_hash_append(array->arr, vorn_string_value(vorn_string_copy(name)));
    vval reflection;
    vorn_reflection_class_factory(ce, &reflection);
    vorn_hash_update(array->arr, name, &reflection);
}

// The quoted text declares what the script sees: "=" marks a parameter as optional and "..." takes
// any number of arguments. It has to agree with what the handler reads, as with $filter and the
// OPTIONAL in fn_get_methods. function_table_end must stay last, because it marks where the table
// stops.
constexpr vorn_function_entry reflection_class_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"export($argument, $return=)">(fn_export<reflection_class_ptr, 1>, VORN_FN_STATIC),
    function<"__construct($argument)">(fn_construct_class),
    function<"__toString()">(fn_to_string),
    function<"getName()">(fn_get_name),
    function<"isInternal()">(fn_has_type<VORN_INTERNAL_CLASS>),
    function<"isUserDefined()">(fn_has_type<VORN_USER_CLASS>),
    function<"isAnonymous()">(fn_has_flag<VORN_CLASS_ANONYMOUS>),
    function<"isInstantiable()">(fn_is_instantiable),
    function<"isCloneable()">(fn_is_cloneable),
    function<"getFileName()">(fn_get_source_text<&class_source::filename>),
    function<"getStartLine()">(fn_get_line<&class_source::line_start>),
    function<"getEndLine()">(fn_get_line<&class_source::line_end>),
    function<"getDocComment()">(fn_get_source_text<&class_source::doc_comment>),
    function<"getConstructor()">(fn_get_constructor),
    function<"hasMethod($name)">(fn_has_method),
    function<"getMethod($name)">(fn_get_method),
    function<"getMethods($filter=)">(fn_get_methods),
    function<"hasProperty($name)">(fn_has_property),
    function<"getProperty($name)">(fn_get_property),
    function<"getProperties($filter=)">(fn_get_properties),
    function<"hasConstant($name)">(fn_has_constant),
    function<"getConstants()">(fn_get_constants),
    function<"getReflectionConstants()">(fn_get_reflection_constants),
    function<"getConstant($name)">(fn_get_constant),
    function<"getReflectionConstant($name)">(fn_get_reflection_constant),
    function<"getInterfaces()">(fn_list_classes<interfaces_of, true>),
    function<"getInterfaceNames()">(fn_list_classes<interfaces_of, false>),
    function<"isInterface()">(fn_has_flag<VORN_CLASS_INTERFACE>),
    function<"getTraits()">(fn_list_classes<traits_of, true>),
    function<"getTraitNames()">(fn_list_classes<traits_of, false>),
    function<"getTraitAliases()">(fn_get_trait_aliases),
    function<"isTrait()">(fn_has_flag<VORN_CLASS_TRAIT>),
    function<"isAbstract()">(fn_has_flag<ABSTRACT_CLASS_FLAGS>),
    function<"isFinal()">(fn_has_flag<VORN_CLASS_FINAL>),
    function<"getModifiers()">(fn_get_modifiers),
    function<"isInstance($object)">(fn_is_instance),
    function<"newInstance(...$args)">(fn_new_instance),
    function<"newInstanceWithoutConstructor()">(fn_new_instance_without_constructor),
    function<"newInstanceArgs(array $args=)">(fn_new_instance_args),
    function<"getParentClass()">(fn_get_parent_class),
    function<"isSubclassOf($class)">(fn_is_subclass_of),
    function<"getStaticProperties()">(fn_get_static_properties),
    function<"getStaticPropertyValue($name, $default=)">(fn_get_static_property_value),
    function<"setStaticPropertyValue($name, $value)">(fn_set_static_property_value),
    function<"getDefaultProperties()">(fn_get_default_properties),
    function<"isIterable()">(fn_is_iterable),
    function<"isIterateable()">(fn_is_iterable),
    function<"implementsInterface($interface)">(fn_implements_interface),
    function<"getExtension()">(fn_get_extension),
    function<"getExtensionName()">(fn_get_extension_name),
    function<"inNamespace()">(fn_in_namespace),
    function<"getNamespaceName()">(fn_get_namespace_name),
    function<"getShortName()">(fn_get_short_name),
    function_table_end,
};

// Holds only the entries that differ from the table above: this constructor takes nothing but an
// object and keeps it in the record, and export is bound to reflection_object_ptr.
constexpr vorn_function_entry reflection_object_methods[] = {
    function<"export($argument, $return=)">(fn_export<reflection_object_ptr, 1>, VORN_FN_STATIC),
    function<"__construct($argument)">(fn_construct_object),
    function_table_end,
};
