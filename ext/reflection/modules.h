// ReflectionExtension and ReflectionVornExtension, and what belongs to a module.
#pragma once

#include "Vorn/runtime/vorn_ini.h"
#include "Vorn/vm/vorn_globals.h"
#include "classes.h"
#include "functions.h"

extern const vorn_function_entry reflection_extension_methods[];
extern const vorn_function_entry reflection_vorn_extension_methods[];

// Puts a new object into the cell, which owns it. Without a module of that name the cell stays as it is.
void make_reflection_extension(vval* result, std::string_view name);

// The module's name, or false for none.
void set_module_name(vval* cell, const vorn_module_entry* module);

// "Required >= 1.2", which the caller owns.
vorn_string* dependency_text(const vorn_module_dep& dependency);

// Each of these calls visit for what the module has registered, in the order of the engine's table.

template <class Visit> void for_each_function(const vorn_module_entry* module, Visit visit) {
    for (vorn_hash_bucket& entry : vorn_each(executor_globals.function_table))
        if (module_of(entry.val.func) == module) visit(entry.val.func);
}

template <class Visit> void for_each_constant(const vorn_module_entry* module, Visit visit) {
    for (vorn_hash_bucket& entry : vorn_each(executor_globals.constant_table)) {
        auto* constant = static_cast<vorn_constant*>(entry.val.ptr);
        if (constant->module_number() == module->module_number) visit(constant);
    }
}

template <class Visit> void for_each_directive(const vorn_module_entry* module, Visit visit) {
    for (vorn_hash_bucket& entry : vorn_each(executor_globals.ini_directives)) {
        auto* directive = static_cast<vorn_ini_entry*>(entry.val.ptr);
        if (directive->module_number == module->module_number) visit(directive);
    }
}

// The visitor gets the class, and the other name that it is registered under here, or null.
template <class Visit> void for_each_class(const vorn_module_entry* module, Visit visit) {
    for (vorn_hash_bucket& entry : vorn_each(executor_globals.class_table)) {
        vorn_class_entry* ce = entry.val.ce;
        if (module_of(ce) && vorn_equals_ci(module_of(ce)->name, module->name))
            visit(ce, vorn_string_equals_ci(ce->name, vorn_view(entry.key)) ? nullptr : entry.key);
    }
}
