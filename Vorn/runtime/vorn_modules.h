// What a module is: one record with its names, functions and hooks. How the registry starts and ends them.
#pragma once

#include <string_view>
#include <utility>

#include "Vorn/compiler/vorn_code.h"

struct vorn_ini_entry_def;

struct vorn_function_entry {
    const char* name; // null ends a table
    vorn_native_handler handler;
    const vorn_arg_info* arg_info; // entry 0 describes the return value
    uint32_t arg_count;
    uint32_t flags; // 0: public
};

enum vorn_dep_kind : uint8_t { MODULE_DEP_REQUIRED = 1, MODULE_DEP_CONFLICTS = 2, MODULE_DEP_OPTIONAL = 3 };

struct vorn_module_dep {
    const char* name; // null ends the list
    const char* relation;
    const char* version;
    uint8_t kind;
};

enum vorn_module_type : uint8_t { MODULE_PERSISTENT = 1, MODULE_TEMPORARY = 2 };

struct vorn_module_entry {
    uint16_t size;
    uint32_t api_number;
    uint8_t debug_build;
    uint8_t thread_safe;
    const vorn_ini_entry_def* ini_entries;
    const vorn_module_dep* dependencies;
    const char* name;
    const vorn_function_entry* functions;
    int (*module_startup)(int type, int module_number);
    int (*module_shutdown)(int type, int module_number);
    int (*request_startup)(int type, int module_number);
    int (*request_shutdown)(int type, int module_number);
    void (*info)(vorn_module_entry* module);
    const char* version;
    size_t globals_size;
    void* globals;
    void (*globals_constructor)(void* globals);
    void (*globals_destructor)(void* globals);
    int (*post_deactivate)();
    int started;
    uint8_t type;
    void* handle;
    int module_number;
    const char* build_id;
};

extern "C" {

extern vorn_array module_registry;

// Enters a copy of the record in the registry, which owns it, registers its functions and returns the copy. It returns
// null after a warning when the name is taken, a conflicting module is loaded or the functions are refused.
vorn_module_entry* vorn_register_module_ex(vorn_module_entry* module);

// Returns the number that the next module gets.
int vorn_next_free_module();

// Gives the module its number, marks it as persistent, and goes on as vorn_register_module_ex.
vorn_module_entry* vorn_register_internal_module(vorn_module_entry* module);

// These run a module's start-up hook, once; the second registers the module first. They return FAILURE after a warning
// when it cannot be registered or a required module has not started. A hook that fails is a fatal error.
int vorn_startup_module_ex(vorn_module_entry* module);
int vorn_startup_module(vorn_module_entry* module);

// Starts all modules in the order of their dependencies and drops those that cannot start. It always returns SUCCESS.
int vorn_startup_modules();

// The engine and the host call these as the process and each request start and end, to run the hooks of all modules.
// The last is the destructor of the registry's elements.
void vorn_collect_module_handlers();
void vorn_activate_modules();
void vorn_deactivate_modules();
void vorn_cleanup_internal_classes();
void vorn_post_deactivate_modules();
void vorn_destroy_modules();
void vorn_module_entry_dtor(vval* value);

// Returns SUCCESS if the module, named in lower case, has started, else FAILURE.
int vorn_get_module_started(const char* name);

// Returns the module's own text, or null if the module is unknown or has no version.
const char* vorn_get_module_version(const char* name);
}

// A row of a function table has the signature as a script would write it, which is read at compile time:
//
//     function<"scandir($directory, $sorting_order=, $context=)">(fn_scandir),
//     function<"fromArray(array $data, $save_indexes=)">(fn_from_array, VORN_FN_STATIC),
//     abstract_method<"getChildren()">(),
//
//   $name=            is optional; its default is the function's own business
//   &$name            is passed by reference; &?$name by reference when the caller has a variable
//   ...$name          takes all further arguments; ...$name+ needs at least one
//   array $name       has a declared type, as has `?Iterator $name`; "count(): int" declares that of the result
//   "compare"         without parentheses there is no information, so a subclass may declare what it likes
//
// Reflection, inheritance and the passing of references go by the signature. What is accepted is up to read_args.
template <size_t Size> struct vorn_signature {
    char text[Size];

    consteval vorn_signature(const char (&written)[Size]) {
        for (size_t i = 0; i < Size; ++i) text[i] = written[i];
    }
    constexpr bool has_parentheses() const {
        for (char c : text)
            if (c == '(') return true;
        return false;
    }
    constexpr uint32_t parameter_count() const {
        uint32_t count = 0;
        for (char c : text) count += c == '$';
        return count;
    }
    // The same text with a NUL behind each name, for the tables to point into.
    constexpr vorn_signature words() const {
        vorn_signature cut = *this;
        for (char& c : cut.text)
            if (c == ' ' || c == '(' || c == ')' || c == ',' || c == '=' || c == '+') c = 0;
        return cut;
    }
};

void vorn_signature_is_malformed(); // is never defined: calling it stops the compiler

struct vorn_signature_reader {
    const char* text;
    const char* words;
    size_t at;

    constexpr bool take(std::string_view mark) {
        for (size_t i = 0; i < mark.size(); ++i)
            if (text[at + i] != mark[i]) return false;
        at += mark.size();
        return true;
    }
    constexpr void expect(std::string_view mark) {
        if (!take(mark)) vorn_signature_is_malformed();
    }
    constexpr const char* word() {
        const char* start = words + at;
        while (words[at]) ++at;
        return start;
    }
    constexpr vorn_type type() {
        constexpr std::pair<std::string_view, vorn_tag> codes[] = {
            {"array", VVAL_ARRAY},   {"bool", VVAL_BOOL},     {"callable", VVAL_CALLABLE},
            {"float", VVAL_DOUBLE},  {"int", VVAL_LONG},      {"iterable", VVAL_ITERABLE},
            {"object", VVAL_OBJECT}, {"string", VVAL_STRING}, {"void", VVAL_VOID},
        };
        const char* name = word();
        bool allows_null = *name == '?';
        for (auto [known, code] : codes)
            if (known == name + allows_null) return vorn_type::of(code, allows_null);
        return {.native_class = name};
    }

    // Fills entry 0, which describes the result, and one for each parameter.
    constexpr void read(vorn_arg_info* info, uint32_t count) {
        uintptr_t required = 0;
        word();
        expect("(");
        for (uint32_t n = 1; n <= count; ++n) {
            if (n > 1) expect(", ");
            vorn_type declared = vorn_type::none();
            if (text[at] != '$' && text[at] != '&' && text[at] != '.') {
                declared = type();
                expect(" ");
            }
            uint8_t mode = take("&?") ? SEND_PREFER_REFERENCE : take("&") ? SEND_BY_REFERENCE : SEND_BY_VALUE;
            bool variadic = take("...");
            expect("$");
            info[n] = {{.native_name = word()}, declared, mode, variadic};
            required += variadic ? take("+") : !take("=");
        }
        expect(")");
        info[0] = {{.required_count = required}, take(": ") ? type() : vorn_type::none(), 0, 0};
        if (text[at]) vorn_signature_is_malformed();
    }
};

// These are static so that no signature becomes a name in the program's table of symbols.
template <vorn_signature Signature> static constexpr auto vorn_signature_words = Signature.words();
template <vorn_signature Signature>
static constexpr auto vorn_signature_table = [] {
    struct {
        vorn_arg_info info[Signature.parameter_count() + 1];
    } table{};
    vorn_signature_reader{Signature.text, vorn_signature_words<Signature>.text, 0}.read(table.info,
                                                                                        Signature.parameter_count());
    return table;
}();

// The flags are vorn_fn_flag; without a visibility among them it is public.
template <vorn_signature Signature>
static constexpr vorn_function_entry function(vorn_native_handler handler, uint32_t flags = 0) {
    vorn_function_entry row{vorn_signature_words<Signature>.text, handler, nullptr, 0, flags};
    if (!(flags & VORN_FN_VISIBILITY)) row.flags |= VORN_FN_PUBLIC;
    if constexpr (Signature.has_parentheses()) {
        row.arg_info = vorn_signature_table<Signature>.info;
        row.arg_count = Signature.parameter_count();
    }
    return row;
}
template <vorn_signature Signature> static constexpr vorn_function_entry abstract_method(uint32_t flags = 0) {
    return function<Signature>(nullptr, flags | VORN_FN_ABSTRACT);
}

inline constexpr vorn_function_entry function_table_end{};
