// Functions and classes that native code brings.
#include <cstdlib>
#include <utility>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_inheritance.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_opcodes.h"
#include "vorn_api.h"

namespace {

// One row for each magic method. Binding, clearing and checking go through the same rows by way of
// the member pointer, so a new method needs a slot in the class and a row here.
struct magic_method {
    std::string_view name;
    vorn_function* vorn_class_entry::*slot;
    int arguments;         // −1: any
    const char* is_static; // said when it is static; null: it must be
    bool guarded;          // objects must notice when it calls itself

    // The format takes the class and the method. Rows with −1 do not get here, as
    // vorn_check_magic_method_implementation returns for them first; the default stands for 2.
    const char* wrong_count() const {
        switch (arguments) {
        case 0:
            return slot == &vorn_class_entry::destructor ? "Destructor %s::%s() cannot take arguments"
                   : slot == &vorn_class_entry::clone    ? "Method %s::%s() cannot accept any arguments"
                                                         : "Method %s::%s() cannot take arguments";
        case 1: return "Method %s::%s() must take exactly 1 argument";
        default: return "Method %s::%s() must take exactly 2 arguments";
        }
    }
};

// In the order in which a class's slots are checked.
constexpr const char not_static[] = "Method %s::%s() cannot be static";
// Names are in lower case and compared without regard to case. They also appear in messages,
// except __callStatic, which is spelled out where it is reported.
constexpr magic_method magic_methods[] = {
    {"__construct", &vorn_class_entry::constructor, -1, "Constructor %s::%s() cannot be static", false},
    {"__destruct", &vorn_class_entry::destructor, 0, "Destructor %s::%s() cannot be static", false},
    {"__clone", &vorn_class_entry::clone, 0, "%s::%s() cannot be static", false},
    {"__call", &vorn_class_entry::magic_call, 2, not_static, false},
    {"__callstatic", &vorn_class_entry::magic_callstatic, 2, nullptr, false},
    {"__tostring", &vorn_class_entry::magic_tostring, 0, not_static, false},
    {"__get", &vorn_class_entry::magic_get, 1, not_static, true},
    {"__set", &vorn_class_entry::magic_set, 2, not_static, true},
    {"__unset", &vorn_class_entry::magic_unset, 1, not_static, true},
    {"__isset", &vorn_class_entry::magic_isset, 1, not_static, true},
    {"__debuginfo", &vorn_class_entry::magic_debuginfo, 0, not_static, false},
};

const magic_method* find_magic_method(const vorn_string* name) {
    // The length comes first, so that both bytes exist when they are read. An ordinary name is
    // turned away here without a search of the table.
    if (name->len < 2 || name->bytes[0] != '_' || name->bytes[1] != '_') return nullptr;
    for (const magic_method& magic : magic_methods)
        if (vorn_string_equals_ci(name, magic.name)) return &magic;
    return nullptr;
}

// Splits a native type text: "?Foo" gives "Foo" and allows_null true, "Foo" gives itself and
// false. The bool serves as the number of characters to drop, 1 or 0.
std::string_view class_name_of(vorn_type type, bool* allows_null) {
    std::string_view name = type.native_class;
    *allows_null = name.starts_with('?');
    return name.substr(*allows_null);
}

bool names_a_scope(vorn_type type) {
    bool allows_null;
    std::string_view name = class_name_of(type, &allows_null);
    return vorn_equals_ci(name, "self") || vorn_equals_ci(name, "parent");
}

// Functions with declared types get a table of their own, in which classes are interned names.
void intern_types(vorn_internal_function* function) {
    // The return value's entry, the counted parameters and a variadic one, which describe has
    // taken off arg_count. For two parameters of which the last is variadic, arg_count is 1 and 1
    // + 2 = 3 entries are copied.
    uint32_t count = function->arg_count + (function->fn_flags & VORN_FN_VARIADIC ? 2 : 1);
    auto* own = static_cast<vorn_arg_info*>(__vorn_malloc(count * sizeof(vorn_arg_info)));
    // arg_info points to the first parameter, so the return value's entry lies just before it. The
    // copy leaves the native code's own table as it was.
    std::memcpy(own, function->arg_info - 1, count * sizeof(vorn_arg_info));
    for (uint32_t n = 0; n < count; ++n) {
        vorn_type& type = own[n].type;
        if (!type.is_class()) continue;
        bool allows_null;
        std::string_view name = class_name_of(type, &allows_null);
        type = vorn_type::of_class(vorn_intern(name, true), allows_null);
    }
    // Past the return value again. Whoever frees this table must step back by one, as
    // vorn_disable_function does.
    function->arg_info = own + 1;
}

// Either flag means that arg_info is a table from intern_types, which belongs to the function.
// Without them it still points into the native code's table and must not be freed.
constexpr uint32_t has_types = VORN_FN_HAS_RETURN_TYPE | VORN_FN_HAS_TYPE_HINTS;

vorn_string* lower_case(std::string_view name, bool persistent = true) { // the string is the caller's
    vorn_string* text = vorn_string_init(name, persistent);
    vorn_str_tolower(text->bytes, text->len);
    return text;
}

// The name in lower case, interned; the caller releases it. Hardly any name needs memory on the way.
vorn_string* table_key(vorn_string* name, bool persistent) {
    // Names of up to 63 bytes are lowered on the stack. Longer ones, and those not interned yet,
    // take the way over the heap.
    char lower[64];
    if (name->len >= sizeof lower || !name->is_interned())
        return vorn_new_interned_string(lower_case(vorn_view(name), persistent));
    vorn_str_tolower_copy(lower, name->bytes, name->len);
    // A name in lower case already is its own key. No count is added for the caller's release,
    // which relies on interned strings not being counted.
    if (vorn_view(name) == std::string_view{lower, name->len}) return name;
    return vorn_string_init_interned(lower, name->len, persistent);
}

// What stays the same during one pass over a table of entries. run drives it: describe builds a
// record, add stores it, bind fills the class's slot, and check_magic_methods looks at the slots
// at the end.
struct registration {
    vorn_class_entry* scope; // null: functions
    vorn_array* table;
    bool persistent;
    int level; // at which mistakes in the table are reported

    void complain(const char* format, const vorn_function_entry& entry) const { // class, separator, function
        vorn_error(level, format, scope ? scope->name->bytes : "", scope ? "::" : "", entry.name);
    }

    // Builds the record by value and touches no table, so run can still refuse the entry without
    // having to take anything back.
    vorn_internal_function describe(const vorn_function_entry& entry) const {
        vorn_internal_function function{};
        function.type = VORN_INTERNAL_FUNCTION;
        function.name = vorn_intern(entry.name, true);
        function.scope = scope;
        function.handler = entry.handler;
        function.module = executor_globals.current_module;

        uint32_t& flags = function.fn_flags;
        // No flags at all means public. Flags without a visibility are completed to public as
        // well, but for a method this is reported, unless VORN_FN_DEPRECATED is the one flag
        // given.
        flags = entry.flags ? entry.flags : VORN_FN_PUBLIC;
        if (!(flags & VORN_FN_VISIBILITY)) {
            if (scope && flags != VORN_FN_DEPRECATED)
                complain(
                    "Invalid access level for %s%s%s() - access must be exactly one of public, protected or private",
                    entry);
            flags |= VORN_FN_PUBLIC;
        }

        const vorn_arg_info* info = entry.arg_info; // entry 0 is the return value's
        if (!info) return function;
        function.arg_info = const_cast<vorn_arg_info*>(info) + 1;
        function.arg_count = entry.arg_count;
        // The largest value stands for "not stated", and then the full count of parameters is
        // required, a variadic one included.
        function.required_arg_count =
            info->required_count == UINTPTR_MAX ? entry.arg_count : static_cast<uint32_t>(info->required_count);
        if (info->by_reference) flags |= VORN_FN_RETURN_REFERENCE;
        // A handler marked VORN_FN_CHECKS_ARGUMENTS looks at its arguments itself, so their types
        // do not set the flag.
        for (uint32_t n = 1; n <= entry.arg_count; ++n)
            if (info[n].type.is_set() && !(flags & VORN_FN_CHECKS_ARGUMENTS)) flags |= VORN_FN_HAS_TYPE_HINTS;
        // The variadic parameter keeps its entry but is not counted: with (a, ...b) the count goes
        // from 2 to 1, and the flag tells that one more entry follows.
        if (entry.arg_count && info[entry.arg_count].variadic) {
            flags |= VORN_FN_VARIADIC;
            --function.arg_count;
        }
        if (info->type.is_set()) {
            // "self" and "parent" mean something only inside a class. A function with such a
            // return type stops the start of the engine, as the error does not return.
            if (!scope && info->type.is_class() && names_a_scope(info->type))
                vorn_error_noreturn(E_CORE_ERROR, "Cannot declare a return type of %s outside of a class scope",
                                    info->type.native_class);
            flags |= VORN_FN_HAS_RETURN_TYPE;
        }
        return function;
    }

    // The function as the table holds it; null when the name is taken.
    vorn_function* add(const vorn_internal_function& function) const {
        vorn_string* key = table_key(function.name, persistent);
        vorn_function* stored = nullptr;
        // Looked up before anything is allocated, so a name that is taken leaves nothing to free.
        // It also allows vorn_hash_add_new below, which expects a new key.
        if (!vorn_hash_exists(table, key)) {
            // Only as large as the internal record, so nothing may reach into the parts that
            // belong to user functions.
            stored = static_cast<vorn_function*>(__vorn_malloc(sizeof function));
            std::memcpy(static_cast<void*>(stored), &function, sizeof function);
            // Done on the stored record, for intern_types puts the table that it allocates into
            // the record it is given.
            if (function.fn_flags & has_types) intern_types(&stored->internal);
            // Needs the final arg_info and flags. Code that changes them later has to call it
            // again, as vorn_disable_function does.
            vorn_set_function_arg_flags(stored);
            vval slot;
            slot.set_ptr(stored);
            vorn_hash_add_new(table, key, &slot);
        }
        vorn_string_release(key);
        return stored;
    }

    // Goes on from the entry that failed to the end, so one start shows the remaining clashes
    // together. It must run before give_up, while the entries added so far are still in the table:
    // a name listed twice is found through its first entry.
    void report_duplicates(const vorn_function_entry* entry) const {
        for (; entry->name; ++entry) {
            vorn_string* key = lower_case(entry->name);
            if (vorn_hash_exists(table, key))
                complain("Function registration failed - duplicate name - %s%s%s", *entry);
            vorn_string_release(key);
        }
    }

    // Keeps a magic method in its slot of the class. One named like the class is the constructor if there is no other.
    void bind(vorn_function* method, std::string_view class_name) const {
        const vorn_string* name = method->common.name;
        if (vorn_string_equals_ci(name, class_name)) {
            // __construct wins in either order: if it came first the slot is filled, and if it
            // comes later the assignment below overwrites this one.
            if (!scope->constructor) scope->constructor = method;
            return;
        }
        const magic_method* magic = find_magic_method(name);
        if (!magic) return;
        scope->*magic->slot = method;
        // A class with one of the guarded methods is marked as a whole.
        if (magic->guarded) scope->ce_flags |= VORN_CLASS_USES_GUARDS;
        if (magic->slot == &vorn_class_entry::destructor && method->common.arg_count)
            vorn_error(level, "Destructor %s::%s() cannot take arguments", scope->name->bytes, name->bytes);
        vorn_check_magic_method_implementation(scope, method, level);
    }

    // Runs once the entries are through, as until then __construct may still replace a constructor
    // named like the class.
    void check_magic_methods() const {
        for (const magic_method& magic : magic_methods) {
            vorn_function* method = scope->*magic.slot;
            if (!method) continue;
            uint32_t& flags = method->common.fn_flags;
            const char* name = method->common.name->bytes;
            // The text doubles as the rule: with one, the method must not be static; without one,
            // it must be. A mistake is reported, and a magic method that had to be static is made
            // so.
            if (magic.is_static) {
                if (flags & VORN_FN_STATIC) vorn_error(level, magic.is_static, scope->name->bytes, name);
                flags &= ~VORN_FN_ALLOW_STATIC;
            } else if (!(flags & VORN_FN_STATIC)) {
                vorn_error(level, "Method %s::%s() must be static", scope->name->bytes, name);
                flags |= VORN_FN_STATIC;
            }
        }
        // Set here rather than in bind, so that a method named like the class that lost the slot
        // to __construct is not flagged as a constructor.
        if (scope->constructor) scope->constructor->common.fn_flags |= VORN_FN_CONSTRUCTOR;
        if (scope->destructor) scope->destructor->common.fn_flags |= VORN_FN_DESTRUCTOR;

        // A null method passes, as a class need not have these three. A declared return type is
        // fatal, unlike the other mistakes, which are reported at the level of the registration.
        auto refuse_return_type = [this](const vorn_function* method, const char* kind) {
            if (method && method->has(VORN_FN_HAS_RETURN_TYPE))
                vorn_error_noreturn(E_CORE_ERROR, "%s%s::%s() cannot declare a return type", kind, scope->name->bytes,
                                    method->common.name->bytes);
        };
        refuse_return_type(scope->constructor, "Constructor ");
        refuse_return_type(scope->destructor, "Destructor ");
        refuse_return_type(scope->clone, "");
    }

    // Does nothing for plain functions, where scope is null and there are no slots.
    void clear_magic_slots() const {
        if (scope)
            for (const magic_method& magic : magic_methods) scope->*magic.slot = nullptr;
    }

    // Takes back the entries before the failed one. If entries[2] fails, the difference is 2 and
    // entries 0 and 1 go; the failed name is left alone, since in the table it may belong to
    // somebody else. The slots are emptied first, so that none points to a function that is
    // removed.
    int give_up(const vorn_function_entry* entries, const vorn_function_entry* failed) const {
        clear_magic_slots();
        vorn_unregister_functions(entries, static_cast<int>(failed - entries), table);
        return FAILURE;
    }

    // Stops at the entry without a name. The slots start out empty, so what they hold at the end
    // comes from this table.
    int run(const vorn_function_entry* entries) const {
        std::string_view class_name = scope ? vorn_view(scope->name) : "";
        // The class name without its namespace, to find a constructor named like the class: "A\B"
        // gives "B". Without a backslash rfind returns npos, which plus 1 wraps to 0 and keeps the
        // whole name.
        class_name = class_name.substr(class_name.rfind('\\') + 1);
        clear_magic_slots();
        for (const vorn_function_entry* entry = entries; entry->name; ++entry) {
            vorn_internal_function function = describe(*entry);
            // Comes before the test for a handler, as an abstract method needs none. In a class
            // that is no interface it also makes the class explicitly abstract.
            if (entry->flags & VORN_FN_ABSTRACT) {
                if (scope) {
                    scope->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT;
                    if (!scope->has(VORN_CLASS_INTERFACE)) {
                        scope->ce_flags |= VORN_CLASS_EXPLICIT_ABSTRACT;
                        if (entry->flags & VORN_FN_STATIC)
                            complain("Static function %s%s%s() cannot be abstract", *entry);
                    }
                }
            } else if (scope && scope->has(VORN_CLASS_INTERFACE)) {
                vorn_error(level, "Interface %s cannot contain non abstract method %s()", scope->name->bytes,
                           entry->name);
                clear_magic_slots();
                return FAILURE; // what came before it stays
            } else if (!entry->handler) {
                complain("Method %s%s%s() cannot be a NULL function", *entry);
                return give_up(entries, entry);
            }
            vorn_function* stored = add(function);
            // Null means that the name is taken. The clashes are reported first and the entries
            // taken back after that.
            if (!stored) {
                report_duplicates(entry);
                return give_up(entries, entry);
            }
            if (scope) bind(stored, class_name);
        }
        if (scope) check_magic_methods();
        return SUCCESS;
    }
};

// Without a current module the engine itself is registering, and that lasts.
bool module_is_persistent() {
    return !executor_globals.current_module || executor_globals.current_module->type == MODULE_PERSISTENT;
}

} // namespace

int vorn_register_functions(vorn_class_entry* scope, const vorn_function_entry* functions, vorn_array* table,
                            int type) {
    // Mistakes of a persistent module are reported as core warnings, those of a temporary one as
    // ordinary warnings.
    bool persistent = type == MODULE_PERSISTENT;
    return registration{scope, table ? table : compiler_globals.function_table, persistent,
                        persistent ? E_CORE_WARNING : E_WARNING}
        .run(functions);
}

void vorn_unregister_functions(const vorn_function_entry* functions, int count, vorn_array* table) {
    if (!table) table = compiler_globals.function_table;
    // A negative count does not reach 0 on its way down, so −1 removes the entries up to the end
    // of the list. A count of 0 removes nothing, which is what give_up passes when the first entry
    // fails.
    for (; functions->name && count != 0; ++functions, --count) {
        vorn_string* key = lower_case(functions->name);
        vorn_hash_del(table, key);
        vorn_string_release(key);
    }
}

// Checks the number of arguments and that none is by reference. Names that are not magic pass, and
// so does the constructor, which may take what it likes.
void vorn_check_magic_method_implementation(const vorn_class_entry* ce, const vorn_function* function,
                                            int error_level) {
    const magic_method* magic = find_magic_method(function->common.name);
    if (!magic || magic->arguments < 0) return;
    const char* class_name = ce->name->bytes;
    const char* name = magic->slot == &vorn_class_entry::magic_callstatic ? "__callStatic" : magic->name.data();
    if (function->common.arg_count != static_cast<uint32_t>(magic->arguments)) {
        vorn_error(error_level, magic->wrong_count(), class_name, name);
        return;
    }
    for (uint32_t n = 1; n <= function->common.arg_count; ++n)
        if (function->common.arg_info[n - 1].by_reference) {
            vorn_error(error_level, "Method %s::%s() cannot take arguments by reference", class_name, name);
            return;
        }
}

static vorn_class_entry* register_class(const vorn_class_entry* template_ce, uint32_t flags) {
    // The class lives in this copy, and its address is what callers must use from here on. The
    // template is not referred to again.
    auto* ce = static_cast<vorn_class_entry*>(__vorn_malloc(sizeof(vorn_class_entry)));
    *ce = *template_ce;
    ce->type = VORN_INTERNAL_CLASS;
    vorn_initialize_class_data(ce, false);
    // Before the methods are registered: that step tests VORN_CLASS_INTERFACE and adds flags such
    // as the abstract ones, which an assignment afterwards would wipe out.
    ce->ce_flags = flags | VORN_CLASS_CONSTANTS_UPDATED;
    ce->info.internal.module = executor_globals.current_module;
    bool persistent = module_is_persistent();
    if (ce->info.internal.builtin_functions)
        vorn_register_functions(ce, ce->info.internal.builtin_functions, &ce->function_table,
                                persistent ? MODULE_PERSISTENT : MODULE_TEMPORARY);
    vorn_string* key = table_key(ce->name, persistent);
    // Replaces an entry of the same name, whereas vorn_register_class_alias_ex refuses one.
    vorn_hash_update_ptr(compiler_globals.class_table, key, ce);
    vorn_string_release(key);
    return ce;
}

vorn_class_entry* vorn_register_internal_class(vorn_class_entry* template_ce) { return register_class(template_ce, 0); }

vorn_class_entry* vorn_register_internal_interface(vorn_class_entry* template_ce) {
    return register_class(template_ce, VORN_CLASS_INTERFACE);
}

vorn_class_entry* vorn_register_internal_class_ex(vorn_class_entry* template_ce, vorn_class_entry* parent) {
    // The class has its own methods before it inherits, so vorn_do_inheritance sees which of the
    // parent's it redefines. A null parent gives a class without one.
    vorn_class_entry* ce = vorn_register_internal_class(template_ce);
    if (parent) vorn_do_inheritance(ce, parent);
    return ce;
}

// count must match the class entries that follow, as va_arg cannot tell where they end. With 0
// nothing happens.
void vorn_class_implements(vorn_class_entry* ce, int count, ...) {
    va_list interfaces;
    va_start(interfaces, count);
    while (count-- > 0) vorn_do_implement_interface(ce, va_arg(interfaces, vorn_class_entry*));
    va_end(interfaces);
}

int vorn_register_class_alias_ex(const char* name, size_t length, vorn_class_entry* ce, bool persistent) {
    std::string_view alias(name, length);
    // A leading backslash is dropped: "\Foo" and "Foo" both end up as "foo".
    if (alias.starts_with('\\')) alias.remove_prefix(1);
    // The key lasts only if both the caller and the current module are persistent.
    vorn_string* key = lower_case(alias, persistent && module_is_persistent());
    vorn_check_reserved_class_name(key);
    key = vorn_new_interned_string(key);
    bool added = vorn_hash_add_ptr(compiler_globals.class_table, key, ce);
    // The alias shares the class's record, so it is one more holder. If the name is taken no count
    // is added, and the class stays as it was.
    if (added) ++ce->refcount;
    vorn_string_release(key);
    return added ? SUCCESS : FAILURE;
}

const char* vorn_get_object_type(const vorn_class_entry* ce) {
    // The trait flag is looked at first, then the interface flag; what has neither is a class.
    return ce->has(VORN_CLASS_TRAIT) ? "trait" : ce->has(VORN_CLASS_INTERFACE) ? "interface" : "class";
}

// Gives the alias in the spelling of its declaration, for a name that may be in lower case. The
// list ends with a null and may be missing altogether. The string is not counted for the caller.
vorn_string* vorn_find_alias_name(vorn_class_entry* ce, vorn_string* name) {
    for (vorn_trait_alias** alias = ce->trait_aliases; alias && *alias; ++alias)
        if ((*alias)->alias && vorn_string_equals_ci((*alias)->alias, name)) return (*alias)->alias;
    return name;
}

// Methods that came from a trait may go by another name than the one they were written with.
vorn_string* vorn_resolve_method_name(vorn_class_entry* ce, vorn_function* function) {
    vorn_string* name = function->common.name;
    // A method taken from a trait shares its code with the original, so a count of 1 rules that
    // out and spares the search. A null count says nothing about sharing and is treated as shared.
    bool shared =
        function->type == VORN_USER_FUNCTION && (!function->op_array.refcount || *function->op_array.refcount > 1);
    if (!shared || !function->common.scope || !function->common.scope->trait_aliases) return name;
    // Found by the record's address, as the name is what is in doubt. If hello of a trait is used
    // as sayHi, the key is "sayhi"; it differs from "hello", and vorn_find_alias_name turns it
    // into "sayHi".
    for (const vorn_hash_bucket& bucket : vorn_each(&ce->function_table))
        if (bucket.val.func == function)
            return !bucket.key || vorn_string_equals_ci(bucket.key, name)
                       ? name
                       : vorn_find_alias_name(function->common.scope, bucket.key);
    return name;
}

int vorn_set_hash_symbol(vval* symbol, const char* name, size_t length, bool by_reference, int table_count, ...) {
    if (table_count < 1) return FAILURE;
    // Made a reference before it is stored, so that the tables share one value and a change
    // through one shows in the others.
    if (by_reference) vval_make_reference(symbol);
    va_list tables;
    va_start(tables, table_count);
    while (table_count-- > 0) {
        // One count for each table that takes the symbol. The caller keeps its own.
        vval_hold(symbol);
        vorn_hash_str_update(va_arg(tables, vorn_array*), name, length, symbol);
    }
    va_end(tables);
    return SUCCESS;
}

void vif_display_disabled_function(vorn_execute_data*, vval*) {
    vorn_error(E_WARNING, "%s() has been disabled for security reasons", get_active_function_name());
}

int vorn_disable_function(const char* name, size_t length) {
    // Looked up as given, while registration stores its keys in lower case.
    auto* function = vorn_hash_str_find_ptr<vorn_function>(compiler_globals.function_table, {name, length});
    if (!function) return FAILURE;
    // Must come before the flags are cleared, for they alone tell whether the table is the
    // function's own. The step back reaches the return value's entry, where the allocation starts.
    if (function->has(has_types)) std::free(function->common.arg_info - 1);
    function->common.fn_flags &= ~(VORN_FN_VARIADIC | has_types);
    function->common.arg_count = 0;
    function->common.required_arg_count = 0;
    function->common.arg_info = nullptr;
    vorn_set_function_arg_flags(function);
    // The record stays in the function table, so the name remains taken and a call ends in the
    // warning.
    function->internal.handler = vif_display_disabled_function;
    return SUCCESS;
}

// A disabled class loses all that scripts could use, but nothing that native code relies on. Its objects keep their
// record and handlers, and are like any whose constructor never ran; the records of its methods stay for the native
// subclasses that point to them.
namespace {

// Kept when a class is disabled: the creation hook, which still has to run for its objects, and
// the table of its methods, whose records subclasses may point to.
struct disabled_class {
    disabled_class* next;
    const vorn_class_entry *ce, *parent;
    vorn_object* (*create_object)(vorn_class_entry* ce);
    vorn_array methods;
};
disabled_class* disabled_classes;

// What was kept of this class, or of the disabled one that it descends from.
const disabled_class* find_disabled(const vorn_class_entry* ce) {
    // Starts with the class itself and goes up, so the nearest disabled one is found. A null class
    // gives null, which ends the search above a class without a parent.
    for (; ce; ce = ce->parent)
        for (const disabled_class* kept = disabled_classes; kept; kept = kept->next)
            if (kept->ce == ce) return kept;
    return nullptr;
}

// The script's error handler hears of `new` only: native code that makes an object expects no script code to run.
void report_disabled(const vorn_class_entry* ce) {
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    // The running frame must be user code that stands at a VORN_NEW. A native function called by a
    // script has a frame of its own, so it does not count as `new`.
    bool by_script = frame && frame->func && frame->func->is_user_code() && frame->opline->opcode == VORN_NEW;
    vval handler = executor_globals.user_error_handler;
    // The handler is moved out without a change of counts and put back after the warning. If
    // another one has taken its place by then, the one moved out is released instead.
    if (!by_script) executor_globals.user_error_handler.set_undef();
    vorn_error(E_WARNING, "%s() has been disabled for security reasons", ce->name->bytes);
    if (by_script) return;
    if (executor_globals.user_error_handler.is_undef()) executor_globals.user_error_handler = handler;
    else vval_release(&handler); // an output handler installed another one
}

// The hook that is making an object now. It may call that of its parent, which may be disabled as well.
struct {
    const vorn_class_entry* ce;
    const disabled_class* by;
} making;

// Runs the creation hook that the class had before it was disabled. Without one the object is a
// plain one.
vorn_object* make_with_kept_hook(vorn_class_entry* ce, const disabled_class* kept) {
    if (!kept || !kept->create_object) return vorn_objects_make(ce);
    // A hook may make objects of other classes on the way, so the outer entry is saved and
    // restored rather than cleared.
    auto outer = std::exchange(making, {ce, kept});
    vorn_object* object = nullptr;
    // A bailout would jump past the restore and leave `making` pointing to a hook that has ended.
    // It is caught here and raised again once the outer entry is back.
    bool finished = vorn_guard([&] { object = kept->create_object(ce); });
    making = outer;
    if (!finished) vorn_bailout();
    return object;
}

vorn_object* vorn_disabled_class_create(vorn_class_entry* ce) {
    // A hook called its parent's for the same class. If B extends A and both are disabled, `new B`
    // warns once and runs B's kept hook; when that calls A's, the search goes on above B and finds
    // what was kept of A.
    if (making.ce == ce) return make_with_kept_hook(ce, find_disabled(making.by->parent));
    report_disabled(ce);
    // ce may be a subclass that came by this hook through inheritance, so the search goes up from
    // it.
    vorn_object* object = make_with_kept_hook(ce, find_disabled(ce));
    vval none;
    none.set_undef();
    // The default values are released and the slots left undefined, as the constructor that would
    // fill them does not run.
    for (int32_t n = 0; n < ce->default_properties_count; ++n) vval_replace(&object->slots()[n], &none);
    // A properties table that exists already points to these slots, so it has to know that some
    // are empty.
    if (object->properties) object->properties->flags |= HASH_FLAG_HAS_EMPTY_IND;
    return object;
}

} // namespace

int vorn_disable_class(const char* name, size_t length) {
    // Static, because the class keeps a pointer to it after this function has returned.
    static const vorn_function_entry no_methods[] = {function_table_end};
    vorn_string* key = lower_case({name, length});
    auto* ce = vorn_hash_find_ptr<vorn_class_entry>(compiler_globals.class_table, key);
    vorn_string_release(key);
    if (!ce) return FAILURE;
    // An interface has no objects, and native code counts on the methods that it demands.
    if (ce->has(VORN_CLASS_INTERFACE) || ce->create_object == vorn_disabled_class_create) return SUCCESS;

    // The struct copy moves the method table: its buckets belong to `methods` from now on, and the
    // class gets a fresh, empty one below. The entry also takes the old hook before it is
    // replaced.
    auto* kept = static_cast<disabled_class*>(__vorn_malloc(sizeof(disabled_class)));
    *kept = {disabled_classes, ce, ce->parent, ce->create_object, ce->function_table};
    disabled_classes = kept;
    vorn_hash_init(&ce->function_table, 8, vorn_function_dtor, true);

    // Read before vorn_clear_class_hooks, after which the answer would be lost.
    bool refuses_storage = ce->unserialize == vorn_class_unserialize_deny;
    if (ce->num_interfaces) std::free(ce->interfaces);
    std::free(ce->iterator_methods);
    vorn_clear_class_hooks(ce);
    ce->info.internal.module = nullptr;
    ce->info.internal.builtin_functions = no_methods;
    // Set after the hooks are cleared, or it would be cleared with them. It also marks the class
    // as disabled: a second call sees it above and changes nothing.
    ce->create_object = vorn_disabled_class_create;
    if (refuses_storage) { // or stored data could make an object that only the engine may make
        ce->serialize = vorn_class_serialize_deny;
        ce->unserialize = vorn_class_unserialize_deny;
    }
    return SUCCESS;
}
