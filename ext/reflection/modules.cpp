/*
 * Describes modules and engine extensions to scripts, and offers the module helpers that other
 * reflection code shares. A constructor looks up its target by name and stores the bare pointer in
 * the reflection record, from which the methods read it back through this_target. What a module
 * has registered is not kept in a list of its own: the for_each templates filter the engine's
 * global tables by module, and the getters collect the matches into an array keyed by name. A
 * missing name ends in an exception in the constructors, but is silently ignored by
 * make_reflection_extension.
 */
#include "modules.h"

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "ext/standard/script/info.h"
#include "string_forms.h"

namespace {

// Gives null when no module has the name, which both callers use as their test for existence.
vorn_module_entry* find_module(std::string_view name) {
    return find_in_any_case<vorn_module_entry>(&module_registry, name);
}

// Target is a module or an engine extension.
template <class Target> void reflect_by_name(reflection_record* self, Target* target) {
    // The name comes from the target and not from the argument, so the object shows the registered
    // spelling: asking for "JSON" when the module is registered as "json" stores "json".
    self->write_name(target->name);
    // Only the pointer is stored, with no copy and no held object, so the target has to outlive
    // the reflection object.
    self->become({.target = target});
}

void fn_construct_module(vorn_execute_data* frame, vval*) {
    std::string_view name;
    if (!read_args_or_throw(frame, name)) return;
    if (vorn_module_entry* module = find_module(name)) reflect_by_name(record_of(frame), module);
    else throw_reflection("Extension %s does not exist", name.data());
}

void fn_module_to_string(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (read_args(frame, this_target(module))) return_value->set_string(describe_module(module));
}

void fn_get_module_version(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    // A module without a version leaves the return value as it was.
    if (read_args(frame, this_target(module)) && module->version)
        return_value->set_string(vorn_string_init(std::string_view(module->version)));
}

void fn_get_module_functions(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (!read_args(frame, this_target(module))) return;
    array_init(return_value);
    for_each_function(module, [&](vorn_function* function) {
        vval reflection;
        // The closure argument is null because the function comes from the global function table
        // and not from a closure object.
        make_reflection_function(function, nullptr, &reflection);
        vorn_hash_update(return_value->arr, function->common.name, &reflection);
    });
}

void fn_get_module_constants(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (!read_args(frame, this_target(module))) return;
    array_init(return_value);
    for_each_constant(module, [&](vorn_constant* constant) {
        vval value;
        // A plain assignment of the cell would put the constant's own string or array into the
        // result without counting it, so the value goes through vval_copy_to_request.
        vval_copy_to_request(&value, &constant->value);
        vorn_hash_update(return_value->arr, constant->name, &value);
    });
}

void fn_get_ini_entries(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (!read_args(frame, this_target(module))) return;
    array_init(return_value);
    for_each_directive(module, [&](vorn_ini_entry* directive) {
        // A directive without a value still gets its key, with null, so that a script can tell it
        // from one set to an empty string.
        if (directive->value) add_assoc_string(return_value, vorn_view(directive->name), vorn_view(directive->value));
        else add_assoc_null(return_value, vorn_view(directive->name));
    });
}

// One walk serves both getClasses and getClassNames; AsObjects only tells add_class which form to
// add.
template <bool AsObjects> void fn_get_module_classes(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (!read_args(frame, this_target(module))) return;
    array_init(return_value);
    for_each_class(module, [&](vorn_class_entry* ce, vorn_string* alias) {
        // A class that is registered under a second name is visited once for each name. The alias
        // becomes the key of its own entry, so the two do not collide.
        add_class(return_value, alias ? alias : ce->name, ce, AsObjects);
    });
}

void fn_get_dependencies(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (!read_args(frame, this_target(module))) return;
    // A null list means no dependencies. It has to be caught here, as the loop below reads the
    // first entry at once.
    if (!module->dependencies) return return_value->set_empty_array();
    array_init(return_value);
    // The list carries no count and ends at the entry whose name is null.
    for (const vorn_module_dep* dependency = module->dependencies; dependency->name; ++dependency)
        add_assoc_str(return_value, dependency->name, dependency_text(*dependency));
}

// The information is printed rather than returned, which is why the return value has no name here.
void fn_info(vorn_execute_data* frame, vval*) {
    vorn_module_entry* module;
    if (read_args(frame, this_target(module))) kiv_info_print_module(module);
}

template <vorn_module_type Type> void fn_module_has_type(vorn_execute_data* frame, vval* return_value) {
    vorn_module_entry* module;
    if (read_args(frame, this_target(module))) return_value->set_bool(module->type == Type);
}

void fn_construct_extension(vorn_execute_data* frame, vval*) {
    vorn_string* name;
    if (!read_args_or_throw(frame, name)) return;
    // Engine extensions are looked up through vorn_get_extension and not in module_registry, so a
    // module's name is not found here by way of the registry.
    if (vorn_extension* extension = vorn_get_extension(name->bytes)) reflect_by_name(record_of(frame), extension);
    else throw_reflection("Vorn Extension %s does not exist", name->bytes);
}

void fn_extension_to_string(vorn_execute_data* frame, vval* return_value) {
    vorn_extension* extension;
    if (read_args(frame, this_target(extension))) return_value->set_string(describe_extension(extension));
}

// The field is a template argument, so one body serves the five text getters. A null field gives
// an empty string, unlike getVersion of a module, which then sets nothing.
template <const char* vorn_extension::*Field> void fn_get_extension_text(vorn_execute_data* frame, vval* return_value) {
    vorn_extension* extension;
    if (read_args(frame, this_target(extension)))
        return_value->set_string(vorn_string_init_fast(extension->*Field ? extension->*Field : ""));
}

} // namespace

void make_reflection_extension(vval* result, std::string_view name) {
    // The object is created only after the lookup has succeeded, and this is what leaves the cell
    // untouched for an unknown name.
    if (vorn_module_entry* module = find_module(name))
        reflect_by_name(new_reflection(result, reflection_extension_ptr), module);
}

void set_module_name(vval* cell, const vorn_module_entry* module) {
    if (module) cell->set_string(vorn_string_init(std::string_view(module->name)));
    else cell->set_false();
}

vorn_string* dependency_text(const vorn_module_dep& dependency) {
    // The binding goes by the order in which vorn_module_dep declares its members, so reordering
    // them would swap the texts. The name is not part of the result; getDependencies uses it as
    // the key.
    auto [name, relation, version, kind] = dependency;
    // A kind outside the three known ones is written as "Error" instead of being rejected.
    const char* word = kind == MODULE_DEP_REQUIRED    ? "Required"
                       : kind == MODULE_DEP_CONFLICTS ? "Conflicts"
                       : kind == MODULE_DEP_OPTIONAL  ? "Optional"
                                                      : "Error";
    // Each space depends on the part after it, so an absent part leaves no gap: an optional
    // dependency with neither relation nor version gives "Optional", and a conflict with only the
    // version "2.0" gives "Conflicts 2.0".
    return vorn_strpprintf(0, "%s%s%s%s%s", word, relation ? " " : "", relation ? relation : "", version ? " " : "",
                           version ? version : "");
}

// The number given to fn_export is the count of arguments that come before $return, here 1 for
// $name.
constexpr vorn_function_entry reflection_extension_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"export($name, $return=)">(fn_export<reflection_extension_ptr, 1>, VORN_FN_STATIC),
    function<"__construct($name)">(fn_construct_module),
    function<"__toString()">(fn_module_to_string),
    function<"getName()">(fn_get_name),
    function<"getVersion()">(fn_get_module_version),
    function<"getFunctions()">(fn_get_module_functions),
    function<"getConstants()">(fn_get_module_constants),
    function<"getINIEntries()">(fn_get_ini_entries),
    function<"getClasses()">(fn_get_module_classes<true>),
    function<"getClassNames()">(fn_get_module_classes<false>),
    function<"getDependencies()">(fn_get_dependencies),
    function<"info()">(fn_info),
    function<"isPersistent()">(fn_module_has_type<MODULE_PERSISTENT>),
    function<"isTemporary()">(fn_module_has_type<MODULE_TEMPORARY>),
    function_table_end,
};

// The text getters differ only in the member pointer, so a further text field needs just another
// entry with its own pointer.
constexpr vorn_function_entry reflection_vorn_extension_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"export($name, $return=)">(fn_export<reflection_vorn_extension_ptr, 1>, VORN_FN_STATIC),
    function<"__construct($name)">(fn_construct_extension),
    function<"__toString()">(fn_extension_to_string),
    function<"getName()">(fn_get_extension_text<&vorn_extension::name>),
    function<"getVersion()">(fn_get_extension_text<&vorn_extension::version>),
    function<"getAuthor()">(fn_get_extension_text<&vorn_extension::author>),
    function<"getURL()">(fn_get_extension_text<&vorn_extension::url>),
    function<"getCopyright()">(fn_get_extension_text<&vorn_extension::notice>),
    function_table_end,
};
