// The module Reflection: its classes, and the static class Reflection itself.
#include "Vorn/runtime/vorn.h"
#include "classes.h"
#include "functions.h"
#include "generators.h"
#include "main/kiv.h"
#include "main/kiv_info.h"
#include "modules.h"
#include "parameters.h"
#include "properties.h"

extern "C" {
// These stay null until reflection_startup fills them in, so code that creates one of these
// objects, checks against one of these classes or throws through reflection_exception_ptr can only
// run after it.
vorn_class_entry* reflection_exception_ptr;
vorn_class_entry* reflection_ptr;
vorn_class_entry* reflector_ptr;
vorn_class_entry* reflection_function_abstract_ptr;
vorn_class_entry* reflection_function_ptr;
vorn_class_entry* reflection_generator_ptr;
vorn_class_entry* reflection_parameter_ptr;
vorn_class_entry* reflection_type_ptr;
vorn_class_entry* reflection_named_type_ptr;
vorn_class_entry* reflection_method_ptr;
vorn_class_entry* reflection_class_ptr;
vorn_class_entry* reflection_object_ptr;
vorn_class_entry* reflection_property_ptr;
vorn_class_entry* reflection_class_constant_ptr;
vorn_class_entry* reflection_extension_ptr;
vorn_class_entry* reflection_vorn_extension_ptr;
}

namespace {

// The words come out in a fixed order, whatever the bits: abstract, final, visibility, static.
// When no test matches, the script gets an empty list.
void fn_get_modifier_names(vorn_execute_data* frame, vval* return_value) {
    int64_t modifiers;
    if (!read_args(frame, modifiers)) return;
    array_init(return_value);
    auto add_if = [&](bool present, const char* word) {
        if (present) add_next_index_string(return_value, word);
    };
    // Abstract methods and classes declared abstract carry different flags, and either one yields
    // the same single word. The mask is unsigned, so widening it to 64 bits adds no sign bits.
    add_if(modifiers & (uint32_t{VORN_FN_ABSTRACT} | VORN_CLASS_EXPLICIT_ABSTRACT), "abstract");
    add_if(modifiers & VORN_FN_FINAL, "final");
    add_if(modifiers & VORN_FN_IMPLICIT_PUBLIC, "public");
    // The visibility bits are cut out and compared as one value, not tested one by one, so at most
    // one of the next three words is added. The implicit flag above has a test of its own.
    int64_t visibility = modifiers & VORN_FN_VISIBILITY;
    add_if(visibility == VORN_FN_PUBLIC, "public");
    add_if(visibility == VORN_FN_PROTECTED, "protected");
    add_if(visibility == VORN_FN_PRIVATE, "private");
    add_if(modifiers & VORN_FN_STATIC, "static");
}

// Gets the text by calling the object's own __toString, so a script's override is respected. With
// `$return` left out, `returns` stays false, the text is printed and the return value isn't
// touched.
void fn_export_reflector(vorn_execute_data* frame, vval* return_value) {
    vorn_object* reflector;
    bool returns = false;
    if (!read_args(frame, of_class(reflector, reflector_ptr), OPTIONAL, returns)) return;
    vval object = vorn_object_value(reflector), text;
    vval method = vorn_text_value(std::string_view("__toString"));
    int called = _call_user_function_ex(&object, &method, &text, 0, nullptr, true);
    vval_release(&method);
    if (called != SUCCESS) return throw_reflection("Invocation of method __toString() failed");
    // Neither an undefined nor a null result holds anything to release, so this path can leave
    // early, with a warning and false.
    if (text.is_undef() || text.is_null()) {
        kiv_warn("%s::__toString() did not return anything", reflector->ce->name->bytes);
        return return_value->set_false();
    }
    if (returns) {
        // The result gets a holder of its own and loses any reference wrapper. That is why the
        // local text is released below on this path as well as after printing.
        vval_copy_deref(return_value, &text);
    } else {
        vorn_print_vval(&text, 0);
        vorn_printf("\n");
    }
    vval_release(&text);
}

constexpr vorn_function_entry reflection_methods[] = {
    function<"getModifierNames($modifiers)">(fn_get_modifier_names, VORN_FN_STATIC),
    function<"export($reflector, $return=)">(fn_export_reflector, VORN_FN_STATIC),
    function_table_end,
};

// A class that can be instantiated has to supply both of these once it lists the interface.
constexpr vorn_function_entry reflector_methods[] = {
    abstract_method<"export">(VORN_FN_STATIC),
    abstract_method<"__toString()">(),
    function_table_end,
};

// name_property looks up `name` in the class's property table and uses the entry unchecked, so a
// class whose methods call it must declare or inherit one of these. The declaration is also what
// makes reflection_write_property refuse a script's write.
constexpr vorn_property_entry abstract_name[] = {{"name", "", VORN_FN_ABSTRACT}};
constexpr vorn_property_entry name_only[] = {{"name", ""}};
constexpr vorn_property_entry name_and_class[] = {{"name", ""}, {"class", ""}};

// Scripts see the engine's own flag bits as the values, so they can test a modifiers number
// against these constants or pass them to getModifierNames.
constexpr vorn_constant_entry function_constants[] = {{"IS_DEPRECATED", VORN_FN_DEPRECATED}};
constexpr vorn_constant_entry method_constants[] = {
    {"IS_STATIC", VORN_FN_STATIC},   {"IS_PUBLIC", VORN_FN_PUBLIC},     {"IS_PROTECTED", VORN_FN_PROTECTED},
    {"IS_PRIVATE", VORN_FN_PRIVATE}, {"IS_ABSTRACT", VORN_FN_ABSTRACT}, {"IS_FINAL", VORN_FN_FINAL},
};
// Takes the first four entries by position: static, public, protected and private. Abstract and
// final must stay behind them in the table, or ReflectionProperty would gain constants that aren't
// meant for properties.
constexpr auto property_constants = std::span(method_constants).first(4);
constexpr vorn_constant_entry class_constants[] = {
    {"IS_IMPLICIT_ABSTRACT", VORN_CLASS_IMPLICIT_ABSTRACT},
    {"IS_EXPLICIT_ABSTRACT", VORN_CLASS_EXPLICIT_ABSTRACT},
    {"IS_FINAL", VORN_CLASS_FINAL},
};

// The order matters: each declaration reads the parent and interface pointers at the moment it
// runs, so a class has to come after those it builds on. Moved above its parent, a child would be
// declared with a null one.
int reflection_startup(int, int) {
    reflection_exception_ptr = vorn_declare_class({.name = "ReflectionException", .parent = vorn_ce_exception});
    reflection_ptr = vorn_declare_class({.name = "Reflection", .methods = reflection_methods});
    reflector_ptr =
        vorn_declare_class({.name = "Reflector", .methods = reflector_methods, .flags = VORN_CLASS_INTERFACE});

    // The classes above hold no record. Those below go through reflection_class, which ties them
    // to reflection_record and the handlers they share.
    constexpr auto declare = reflection_class::declare;
    reflection_function_abstract_ptr = declare({
        .name = "ReflectionFunctionAbstract",
        .methods = reflection_function_abstract_methods,
        .interfaces = {reflector_ptr},
        .properties = abstract_name,
    });
    // Declares a plain `name` where the abstract parent has only an abstract one. The interface
    // comes from that parent and isn't listed again.
    reflection_function_ptr = declare({
        .name = "ReflectionFunction",
        .methods = reflection_function_methods,
        .parent = reflection_function_abstract_ptr,
        .constants = function_constants,
        .properties = name_only,
    });
    reflection_generator_ptr = declare({.name = "ReflectionGenerator", .methods = reflection_generator_methods});
    reflection_parameter_ptr = declare({
        .name = "ReflectionParameter",
        .methods = reflection_parameter_methods,
        .interfaces = {reflector_ptr},
        .properties = name_only,
    });
    // Has neither the interface nor a `name`, like ReflectionGenerator, so the shared methods that
    // call name_property can't be put in its table as it stands.
    reflection_type_ptr = declare({.name = "ReflectionType", .methods = reflection_type_methods});
    reflection_named_type_ptr = declare({
        .name = "ReflectionNamedType",
        .methods = reflection_named_type_methods,
        .parent = reflection_type_ptr,
    });
    reflection_method_ptr = declare({
        .name = "ReflectionMethod",
        .methods = reflection_method_methods,
        .parent = reflection_function_abstract_ptr,
        .constants = method_constants,
        .properties = name_and_class,
    });
    reflection_class_ptr = declare({
        .name = "ReflectionClass",
        .methods = reflection_class_methods,
        .interfaces = {reflector_ptr},
        .constants = class_constants,
        .properties = name_only,
    });
    // The interface, the constants and the property `name` all come from ReflectionClass, so only
    // the methods are given.
    reflection_object_ptr = declare({
        .name = "ReflectionObject",
        .methods = reflection_object_methods,
        .parent = reflection_class_ptr,
    });
    reflection_property_ptr = declare({
        .name = "ReflectionProperty",
        .methods = reflection_property_methods,
        .interfaces = {reflector_ptr},
        .constants = property_constants,
        .properties = name_and_class,
    });
    reflection_class_constant_ptr = declare({
        .name = "ReflectionClassConstant",
        .methods = reflection_class_constant_methods,
        .interfaces = {reflector_ptr},
        .properties = name_and_class,
    });
    reflection_extension_ptr = declare({
        .name = "ReflectionExtension",
        .methods = reflection_extension_methods,
        .interfaces = {reflector_ptr},
        .properties = name_only,
    });
    reflection_vorn_extension_ptr = declare({
        .name = "ReflectionVornExtension",
        .methods = reflection_vorn_extension_methods,
        .interfaces = {reflector_ptr},
        .properties = name_only,
    });
    // One assignment guards `name` and `class` in every class declared through reflection_class,
    // since they share this table. The record's own writes call the standard handler directly and
    // so aren't refused.
    reflection_handlers.write_property = reflection_write_property;
    return SUCCESS;
}

void reflection_info(vorn_module_entry*) {
    kiv_info_print_table_start();
    // The first argument is the number of cells that follow it.
    kiv_info_print_table_row(2, "Reflection", "enabled");
    kiv_info_print_table_end();
}

} // namespace

extern "C" {
// Only startup and the info page have hooks here. Fields that aren't named keep their defaults,
// and those that are must follow the order of the struct's declaration.
vorn_module_entry reflection_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "Reflection",
    .module_startup = reflection_startup,
    .info = reflection_info,
    .version = KIV_VERSION,
    .build_id = VORN_BUILD_ID,
};
}
