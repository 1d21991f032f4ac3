/*
 * Renders functions, classes, modules and their parts as readable text. The public functions at
 * the end hand a lambda to text_of, which holds the buffer and passes in a printer, a small value
 * made of a pointer to the text and an indent. From there the print functions call one another
 * from the outside in: a module prints its classes, a class its methods, a method its parameters.
 * Where nested lines move to the right, they get a copy of the printer with a larger indent.
 * Blocks whose count is known only after filtering are first written to a buffer of their own by
 * print_section. When a constant or default can't be evaluated, printing of that part stops and
 * the text so far is still returned.
 */
#include "string_forms.h"

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "modules.h"
#include "parameters.h"
#include "properties.h"

namespace {

// A text that is being written, with the indent of the thing that is described.
struct printer {
    // Not owned. Copies of a printer write to the same text, so they can be passed by value and
    // captured freely.
    smart_str* text;
    size_t indent;

    // Same text, larger indent. The printer it is called on stays as it is, so the closing brace
    // can still be written at the outer level.
    printer deeper(size_t blanks) const { return {text, indent + blanks}; }

    // Writes at the current place without any indent. Only line() adds blanks, so the pieces of
    // one line can be put together by several calls.
    void put(std::string_view words) const { smart_str_append(text, words); }
    void put_if(bool condition, std::string_view words) const {
        if (condition) put(words);
    }
    // The positions are 2 and 3 because the implicit this counts as the first argument.
    void format(const char* pattern, ...) const VORN_PRINTF(2, 3) {
        va_list arguments;
        va_start(arguments, pattern);
        kiv_printf_to_smart_str(text, pattern, arguments);
        va_end(arguments);
    }
    // Begins a line: line().format(…).
    const printer& line() const {
        // The text grows by the indent, and the blanks are written straight into the new room.
        if (indent) std::memset(smart_str_extend(text, indent), ' ', indent);
        return *this;
    }
};

// The buffer lives here for the whole run of the callback, and its string then goes to the caller.
// A callback that stops early still yields what it has written so far.
template <class Print> vorn_string* text_of(Print print) {
    smart_str text{};
    print(printer{&text, 0});
    return smart_str_extract(&text);
}

// A titled block with the number of its entries. The body prints them and answers how many there were.
template <class Body> void print_section(printer out, const char* title, bool also_empty, Body body) {
    // The title carries the count and comes before the entries, but the count is known only after
    // they have been filtered and printed. So they go to a buffer of their own first, already
    // indented by four more blanks than the title's printer.
    smart_str entries{};
    uint32_t count = body(printer{&entries, out.indent + 4});
    // With also_empty a block without entries is still shown, as "[0]". Otherwise nothing is
    // written, not even the blank line before it.
    if (count || also_empty) {
        out.put("\n");
        out.line().format("  - %s [%u] {\n", title, count);
        // The buffer has no string as long as nothing was appended, which is the case for an empty
        // block.
        if (entries.s) smart_str_append(out.text, entries.s);
        out.line().put("  }\n");
    }
    smart_str_free(&entries);
}

// With a blank behind it. Empty when the flags have none or several.
std::string_view visibility_word(uint32_t flags) {
    // The mask leaves only the visibility bits. Two of them together match no case and end in the
    // default, which print_function turns into a visible error mark.
    switch (flags & VORN_FN_VISIBILITY) {
    case VORN_FN_PUBLIC: return "public ";
    case VORN_FN_PROTECTED: return "protected ";
    case VORN_FN_PRIVATE: return "private ";
    default: return "";
    }
}

// An array is only named, not converted. Anything else is converted to a string, which belongs to
// this function and has to be released after it is written.
void print_value(printer out, vval* value) {
    if (value->is_array()) return out.put("Array");
    vorn_string* text = vval_get_string(value);
    out.put(text->bytes);
    vorn_string_release(text);
}

// Ends with a blank in both cases, so that the next word can follow directly: a type named int
// gives "int " or "int or NULL ". Without a type nothing is written.
void print_type(printer out, vorn_type type) {
    if (type.is_set()) out.format("%s %s", type_name(type), type.allows_null() ? "or NULL " : "");
}

void print_default(printer out, vval* value) {
    // Longer strings are cut after this many bytes: one of 20 bytes shows its first 15 and then
    // "...'", while one of exactly 15 is shown whole.
    constexpr size_t shown = 15;
    if (value->is_null()) return out.put("NULL");
    if (value->is_bool()) return out.put(value->is_true() ? "true" : "false");
    // Numbers, arrays and the rest need no quotes. From here on the value is a string.
    if (!value->is_string()) return print_value(out, value);
    out.put("'");
    out.put(vorn_view(value->str).substr(0, shown));
    out.put(value->str->len > shown ? "...'" : "'");
}

// Writes no line break and no indent, since the text is used both alone and within the lines of
// print_parameters.
void print_parameter(printer out, const vorn_function* function, uint32_t position) {
    const vorn_arg_info& info = function->common.arg_info[position];
    // Positions start at 0. With one required argument out of three, #0 is required, and #1 and #2
    // are optional.
    bool required = position < function->common.required_arg_count;
    out.format("Parameter #%u [ %s ", position, required ? "<required>" : "<optional>");
    print_type(out, info.type);
    out.put_if(info.by_reference, "&");
    out.put_if(info.variadic, "...");
    // A parameter without a name is shown by its position, as "$param1" for the second one.
    if (const char* name = parameter_name(function, position)) out.format("$%s", name);
    else out.format("$param%u", position);
    // A required parameter is never asked for its default. An optional one may have none to show,
    // and then the equals sign is left out, too.
    if (const vval* literal = required ? nullptr : parameter_default(function, position)) {
        out.put(" = ");
        // The default is evaluated into a copy, in the scope of the function, and the literal
        // stays unchanged. The copy must be released after printing.
        vval value;
        // On failure this parameter's text ends behind " = ", without the closing bracket.
        if (!copy_evaluated(&value, literal, function->common.scope)) return;
        print_default(out, &value);
        vval_release(&value);
    }
    out.put(" ]");
}

// Where a function comes from: "<user, overwrites Base, prototype Shape> ".
void print_origin(printer out, const vorn_function* function, const vorn_class_entry* context) {
    out.put(function->is_user_code() ? "<user" : "<internal");
    out.put_if(function->has(VORN_FN_DEPRECATED), ", deprecated");
    if (module_of(function)) out.format(":%s", module_of(function)->name);
    const vorn_class_entry* scope = function->common.scope;
    // With B extending A and both declaring f, the method reached through B gives "overwrites A".
    // Reached through a class C that extends B without declaring f, it gives "inherits B". Without
    // a context, as for the functions of a module, neither is written.
    if (context && scope && scope != context) {
        out.format(", inherits %s", scope->name->bytes);
    } else if (context && scope && scope->parent) {
        // The lookup starts at the parent, so it also finds a method that the parent has itself
        // inherited. The class named is therefore the one that declares it, which need not be the
        // direct parent.
        const vorn_function* replaced = find_method(scope->parent, nullptr, vorn_view(function->common.name)).function;
        if (replaced && replaced->common.scope != scope)
            out.format(", overwrites %s", replaced->common.scope->name->bytes);
    }
    const vorn_function* prototype = function->common.prototype;
    if (prototype && prototype->common.scope) out.format(", prototype %s", prototype->common.scope->name->bytes);
    out.put_if(function->has(VORN_FN_CONSTRUCTOR), ", ctor");
    out.put_if(function->has(VORN_FN_DESTRUCTOR), ", dtor");
    out.put("> ");
}

void print_bound_variables(printer out, const vorn_array* variables) {
    // Unlike the parameters, an empty list leaves no block behind.
    if (!variables || !variables->count) return;
    out.put("\n");
    out.line().format("- Bound Variables [%u] {\n", variables->count);
    uint32_t number = 0;
    for (vorn_hash_bucket& variable : vorn_each(variables))
        out.line().format("    Variable #%u [ $%s ]\n", number++, variable.key->bytes);
    out.line().put("}\n");
}

// A function with zero parameters still gets the block, as "- Parameters [0] {". The indent is
// written here because print_parameter writes none.
void print_parameters(printer out, const vorn_function* function) {
    uint32_t count = parameter_count(function);
    out.put("\n");
    out.line().format("- Parameters [%u] {\n", count);
    for (uint32_t position = 0; position < count; ++position) {
        out.line().put("  ");
        print_parameter(out, function, position);
        out.put("\n");
    }
    out.line().put("}\n");
}

void print_function(printer out, const vorn_function* function, const vorn_class_entry* context) {
    // Null for internal functions. The doc comment, file, lines and bound variables are read
    // through this pointer, so they are shown for user code only.
    const vorn_op_array* code = function->is_user_code() ? &function->op_array : nullptr;
    bool is_closure = function->has(VORN_FN_CLOSURE), is_method = function->common.scope;
    if (code && code->doc_comment) out.line().format("%s\n", code->doc_comment->bytes);
    // The closure is tested first because one that was made inside a class has a scope as well. It
    // is then titled "Closure" but still gets a visibility and the word "method" below.
    out.line().put(is_closure ? "Closure [ " : is_method ? "Method [ " : "Function [ ");
    print_origin(out, function, context);
    out.put_if(function->has(VORN_FN_ABSTRACT), "abstract ");
    out.put_if(function->has(VORN_FN_FINAL), "final ");
    out.put_if(function->has(VORN_FN_STATIC), "static ");
    std::string_view visibility = visibility_word(function->common.fn_flags);
    out.put_if(is_method, visibility.empty() ? "<visibility error> " : visibility);
    out.put(is_method ? "method " : "function ");
    out.put_if(function->has(VORN_FN_RETURN_REFERENCE), "&");
    out.format("%s ] {\n", function->common.name->bytes);
    // The line numbers have blanks around the dash here, "3 - 7", while print_class_head writes
    // "3-7". Whoever parses these texts depends on such details.
    if (code) out.line().format("  @@ %s %u - %u\n", code->filename->bytes, code->line_start, code->line_end);
    if (code && is_closure) print_bound_variables(out.deeper(2), code->static_variables);
    // Without argument information the whole block is left out, which differs from a block with
    // zero entries.
    if (function->common.arg_info) print_parameters(out.deeper(2), function);
    // The return type is stored in the element before the first argument, hence the index -1. That
    // element may be read only when this flag is set.
    if (function->has(VORN_FN_HAS_RETURN_TYPE)) {
        out.line().put("  - Return [ ");
        print_type(out, function->common.arg_info[-1].type);
        out.put("]\n");
    }
    out.line().put("}\n");
}

void print_property(printer out, const vorn_property_info& info, const vorn_string* name) {
    bool is_static = info.flags & VORN_FN_STATIC;
    out.line().put("Property [ ");
    // For instance properties, the mark tells those that are public only by implication from the
    // others. Static ones get neither mark.
    out.put_if(!is_static, info.flags & VORN_FN_IMPLICIT_PUBLIC ? "<implicit> " : "<default> ");
    out.put(visibility_word(info.flags));
    out.put_if(is_static, "static ");
    out.format("$%s ]\n", name->bytes);
}

// False when the constant has no value, as an exception is pending.
bool print_class_constant(printer out, vorn_class_constant* constant, const vorn_string* name) {
    // The value is evaluated before the line begins, so a failure leaves no half-written line, and
    // the type name printed below is that of the result.
    if (vval_update_constant_ex(&constant->value, constant->ce) != SUCCESS) return false;
    out.line().format("Constant [ %s %s %s ] { ", vorn_visibility_name(constant->flags()),
                      vorn_vval_type_name(&constant->value), name->bytes);
    print_value(out, &constant->value);
    out.put(" }\n");
    // Converting the value to a string may also raise an exception. The line is complete then, but
    // the caller has to stop.
    return !executor_globals.exception;
}

void print_class_head(printer out, const vorn_class_entry* ce, bool of_object) {
    bool is_user = ce->type == VORN_USER_CLASS;
    bool is_interface = ce->has(VORN_CLASS_INTERFACE), is_trait = ce->has(VORN_CLASS_TRAIT);
    // The user part of the class information is read only for classes that come from script code,
    // here and for the file and lines at the end.
    if (is_user && ce->info.user.doc_comment) out.line().format("%s\n", ce->info.user.doc_comment->bytes);
    out.line().put(of_object ? "Object of class" : is_interface ? "Interface" : is_trait ? "Trait" : "Class");
    out.put(is_user ? " [ <user" : " [ <internal");
    if (module_of(ce)) out.format(":%s", module_of(ce)->name);
    out.put("> ");
    out.put_if(ce->get_iterator, "<iterateable> ");
    // Interfaces and traits get only their own keyword. The abstract and final marks are for
    // classes.
    if (is_interface || is_trait) {
        out.put(is_interface ? "interface " : "trait ");
    } else {
        out.put_if(ce->has(ABSTRACT_CLASS_FLAGS), "abstract ");
        out.put_if(ce->has(VORN_CLASS_FINAL), "final ");
        out.put("class ");
    }
    out.put(ce->name->bytes);
    if (ce->parent) out.format(" extends %s", ce->parent->name->bytes);
    // The first name follows the keyword and the others a comma: "class X implements A, B". An
    // interface extends its parents instead: "interface X extends A, B".
    for (uint32_t i = 0; i < ce->num_interfaces; ++i)
        out.format("%s %s", i ? "," : is_interface ? " extends" : " implements", ce->interfaces[i]->name->bytes);
    out.put(" ] {\n");
    if (is_user)
        out.line().format("  @@ %s %u-%u\n", ce->info.user.filename->bytes, ce->info.user.line_start,
                          ce->info.user.line_end);
}

void print_properties(printer out, const vorn_class_entry* ce, bool statics) {
    print_section(out, statics ? "Static properties" : "Properties", true, [&](printer entries) {
        uint32_t count = 0;
        for (vorn_hash_bucket& entry : vorn_each(&ce->properties_info)) {
            auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
            // The masked flag is a bit, not necessarily 1, so it is turned into a bool before it
            // is compared with statics. Shadow entries are left out of both lists.
            if (info->flags & VORN_FN_SHADOW || bool(info->flags & VORN_FN_STATIC) != statics) continue;
            print_property(entries, *info, entry.key);
            ++count;
        }
        return count;
    });
}

void print_dynamic_properties(printer out, vorn_object* object) {
    print_section(out, "Dynamic properties", true, [&](printer entries) {
        uint32_t count = 0;
        // The array of names belongs to this function, which releases it after the loop.
        vorn_array* names = public_property_names(object);
        for (vorn_hash_bucket& name : vorn_each(names)) {
            // A name that the class declares was already handled by print_properties. Only those
            // that were added to this object remain.
            if (vorn_hash_exists(&object->ce->properties_info, name.val.str)) continue;
            entries.line().format("Property [ <dynamic> public $%s ]\n", name.val.str->bytes);
            ++count;
        }
        vorn_release(&names->gc);
        return count;
    });
}

void print_methods(printer out, const vorn_class_entry* ce, bool statics) {
    print_section(out, statics ? "Static methods" : "Methods", true, [&](printer entries) {
        uint32_t count = 0;
        for (vorn_hash_bucket& entry : vorn_each(&ce->function_table)) {
            const vorn_function* method = entry.val.func;
            // The function table also holds the methods taken over from parents. Their scope is
            // still the class that declares them.
            bool inherited = method->common.scope != ce;
            if (method->has(VORN_FN_STATIC) != statics || (inherited && method->has(VORN_FN_PRIVATE))) continue;
            // An inherited constructor of the old style stands in the table under two names.
            if (inherited && method->has(VORN_FN_CONSTRUCTOR) &&
                !vorn_string_equals_ci(entry.key, vorn_view(method->common.name)))
                continue;
            // Puts a blank line between methods but not before the first. The counter is an
            // argument, so it goes up whether or not the line break is written.
            entries.put_if(count++, "\n");
            print_function(entries, method, ce);
        }
        return count;
    });
}

// Static members come before those of instances, and properties before methods. The sections put
// their own blank line first, so only the constants need one here.
void print_class(printer out, vorn_class_entry* ce, vorn_object* object) {
    print_class_head(out, ce, object);
    out.put("\n");
    out.line().format("  - Constants [%u] {\n", ce->constants_table.count);
    // The first constant that fails ends the whole description: the other sections and the closing
    // braces are left out, and the exception stays pending for the caller.
    for (vorn_hash_bucket& entry : vorn_each(&ce->constants_table))
        if (!print_class_constant(out.deeper(4), static_cast<vorn_class_constant*>(entry.val.ptr), entry.key)) return;
    out.line().put("  }\n");
    print_properties(out, ce, true);
    print_methods(out, ce, true);
    print_properties(out, ce, false);
    // Needs an object, and one whose handlers can list its properties. A class described without
    // an object never has this section.
    if (object && object->handlers->get_properties) print_dynamic_properties(out, object);
    print_methods(out, ce, false);
    out.line().put("}\n");
}

// The list ends with an entry whose name is null. The blanks are part of the patterns, so this
// fits only the outermost level, where print_module is called.
void print_dependencies(printer out, const vorn_module_dep* dependency) {
    out.put("\n  - Dependencies {\n");
    for (; dependency->name; ++dependency) {
        vorn_string* text = dependency_text(*dependency);
        out.format("    Dependency [ %s (%s) ]\n", dependency->name, text->bytes);
        vorn_string_release(text);
    }
    out.put("  }\n");
}

void print_directive(printer out, const vorn_ini_entry* directive) {
    // Indexed by the permission bits: 1 is USER, 2 is PERDIR and 4 is SYSTEM, so 5 gives
    // "USER,SYSTEM". The order must follow the values of the INI constants.
    static constexpr const char* permissions[] = {
        "", "USER", "PERDIR", "USER,PERDIR", "SYSTEM", "USER,SYSTEM", "PERDIR,SYSTEM", "ALL",
    };
    // A directive may have no value at all, which is shown as ''.
    auto or_empty = [](const vorn_string* value) { return value ? value->bytes : ""; };
    out.format("    Entry [ %s <%s> ]\n", directive->name->bytes, permissions[directive->modifiable & INI_ALL]);
    out.format("      Current = '%s'\n", or_empty(directive->value));
    // The original value is shown only after a change; until then the current one is the default.
    if (directive->modified) out.format("      Default = '%s'\n", or_empty(directive->orig_value));
    out.put("    }\n");
}

void print_module(printer out, const vorn_module_entry* module) {
    out.put("Extension [ ");
    out.put_if(module->type == MODULE_PERSISTENT, "<persistent>");
    out.put_if(module->type == MODULE_TEMPORARY, "<temporary>");
    out.format(" extension #%d %s version %s ] {\n", module->module_number, module->name,
               module->version ? module->version : "<no_version>");
    if (module->dependencies) print_dependencies(out, module->dependencies);

    // The titles of this block and of the functions have no number, so they can be written when
    // the first entry comes. No separate buffer is needed, and without entries there is no block.
    uint32_t directives = 0;
    for_each_directive(module, [&](const vorn_ini_entry* directive) {
        out.put_if(!directives++, "\n  - INI {\n");
        print_directive(out, directive);
    });
    out.put_if(directives, "  }\n");

    // Empty blocks are left out for modules, whereas a class shows its sections with a zero.
    print_section(out, "Constants", false, [&](printer entries) {
        uint32_t count = 0;
        for_each_constant(module, [&](vorn_constant* constant) {
            entries.line().format("Constant [ %s %s ] { ", vorn_vval_type_name(&constant->value),
                                  constant->name->bytes);
            print_value(entries, &constant->value);
            entries.put(" }\n");
            ++count;
        });
        return count;
    });

    uint32_t functions = 0;
    for_each_function(module, [&](const vorn_function* function) {
        out.put_if(!functions++, "\n  - Functions {\n");
        // There is no class through which these functions were reached, so print_origin writes
        // nothing about inheritance.
        print_function(out.deeper(4), function, nullptr);
    });
    out.put_if(functions, "  }\n");

    print_section(out, "Classes", false, [&](printer entries) {
        uint32_t count = 0;
        for_each_class(module, [&](vorn_class_entry* ce, const vorn_string* alias) {
            // A class that is registered under a second name is printed and counted once, under
            // its own.
            if (alias) return;
            entries.put_if(count++, "\n");
            print_class(entries, ce, nullptr);
        });
        return count;
    });
    out.put("}\n");
}

} // namespace

vorn_string* describe_function(const vorn_function* function, const vorn_class_entry* context) {
    return text_of([&](printer out) { print_function(out, function, context); });
}

vorn_string* describe_parameter(const vorn_function* function, uint32_t position) {
    return text_of([&](printer out) { print_parameter(out, function, position); });
}

vorn_string* describe_property(const vorn_property_info& info, const vorn_string* name) {
    return text_of([&](printer out) { print_property(out, info, name); });
}

vorn_string* describe_class_constant(vorn_class_constant* constant, const vorn_string* name) {
    // The result is not needed here: when evaluation fails, the pending exception tells the
    // caller.
    return text_of([&](printer out) { print_class_constant(out, constant, name); });
}

vorn_string* describe_class(vorn_class_entry* ce, vorn_object* object) {
    return text_of([&](printer out) { print_class(out, ce, object); });
}

vorn_string* describe_module(const vorn_module_entry* module) {
    return text_of([&](printer out) { print_module(out, module); });
}

vorn_string* describe_extension(const vorn_extension* extension) {
    // Each optional part brings its own trailing blank, so a missing one leaves no gap: with a
    // name X and a version 1 alone the text is "Vorn Extension [ X 1 ]".
    return text_of([&](printer out) {
        out.format("Vorn Extension [ %s ", extension->name);
        if (extension->version) out.format("%s ", extension->version);
        if (extension->notice) out.format("%s ", extension->notice);
        if (extension->author) out.format("by %s ", extension->author);
        if (extension->url) out.format("<%s> ", extension->url);
        out.put("]\n");
    });
}
