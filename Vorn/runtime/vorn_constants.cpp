/*
 * Keeps the global constants in one hash table, executor_globals.constant_table, and reads class
 * constants from the table of their class. The registering functions build a vorn_constant on the
 * stack and hand it to vorn_register_constant, which stores a heap copy under the key that
 * constant_key derives. Lookups have to mirror that key: they try the spelling as written, then
 * lower case, and accept a lower-case hit only if the constant isn't case-sensitive. Flags and
 * module number travel in the auxiliary word of the value itself. vorn_startup_constants has to
 * run before the first registration, and vorn_shutdown_constants ends all lookups.
 */
#include "vorn_constants.h"

#include <cstdlib>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_operators.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_builtin_functions.h"

namespace {

constexpr std::string_view halt_offset = "__COMPILER_HALT_OFFSET__"; // each file has its own, under a mangled key
constexpr uint32_t being_evaluated = 0x80;                           // in the flags of a class constant

bool case_sensitive(const vorn_constant* constant) { return constant->flags() & VORN_CONST_CASE_SENSITIVE; }

// TRUE, FALSE and NULL mean the same in every spelling: no constant can take their place.
bool is_language_literal(const vorn_string* name) {
    // "false" is the longest of the three with 5 bytes, so a longer name needs no comparison.
    if (name->len > 5) return false;
    return vorn_string_equals_ci(name, "true") || vorn_string_equals_ci(name, "false") ||
           vorn_string_equals_ci(name, "null");
}

// Looks for the name with its first `lower` bytes in lower case.
vorn_constant* find(std::string_view name, size_t lower) {
    // With `lower` at 0 the name is already the key, and no copy is made.
    if (!lower) return vorn_hash_str_find_ptr<vorn_constant>(executor_globals.constant_table, name);
    char small[256];
    // A name of up to 255 bytes fits the stack buffer; from 256 bytes on the key comes from the
    // heap and has to be freed after the lookup.
    char* key = name.size() < sizeof small ? small : static_cast<char*>(_emalloc(name.size() + 1));
    vorn_str_tolower_copy(key, name.data(), lower);
    // The rest keeps its case: `Foo\BAR` with `lower` at 3 becomes `foo\BAR`, the key constant_key
    // makes for a case-sensitive constant in a namespace.
    std::memcpy(key + lower, name.data() + lower, name.size() - lower);
    auto* found = vorn_hash_str_find_ptr<vorn_constant>(executor_globals.constant_table, {key, name.size()});
    if (key != small) _efree(key);
    return found;
}

vorn_constant* find_any_case(std::string_view name) {
    vorn_constant* found = find(name, name.size());
    // A case-sensitive constant named `foo` also sits under an all-lower-case key, so a search for
    // `FOO` hits it and has to be refused here.
    return found && !case_sensitive(found) ? found : nullptr;
}

vorn_constant* find_halt_offset() {
    const char* file = vorn_get_executed_filename();
    // The key joins the constant's name with the name of the running file, so each file finds its
    // own offset. It serves this one lookup and is released right after.
    vorn_string* key =
        vorn_mangle_property_name(halt_offset.data(), halt_offset.size(), file, std::strlen(file), false);
    auto* found = vorn_hash_find_ptr<vorn_constant>(executor_globals.constant_table, key);
    vorn_string_release(key);
    return found;
}

// Tries the cheap exact match first, which also finds every case-sensitive constant without a
// namespace. Only then is the name put in lower case: `True` misses as written and is found as
// `true`.
vorn_constant* vorn_find_constant(std::string_view name) {
    if (vorn_constant* found = find(name, 0)) return found;
    if (vorn_constant* found = find(name, name.size())) return case_sensitive(found) ? nullptr : found;
    // The offset depends on the file being run, so it's looked up only during execution, and only
    // for the exact spelling.
    return name == halt_offset && vorn_is_executing() ? find_halt_offset() : nullptr;
}

// A name with a namespace, whose case never matters.
vorn_constant* find_qualified(std::string_view name, size_t prefix, uint32_t flags) {
    // `prefix` is the position of the last backslash, so just the namespace is put in lower case.
    // This finds case-sensitive constants; the next step finds the others.
    if (vorn_constant* found = find(name, prefix)) return found;
    if (vorn_constant* found = find_any_case(name)) return found;
    // Falls back to the global constant: `Foo\BAR` with `prefix` 3 is searched again as `BAR`.
    // Without the flag the qualified name has to exist itself.
    return flags & VORN_GET_CONSTANT_UNQUALIFIED ? vorn_find_constant(name.substr(prefix + 1)) : nullptr;
}

void check_spelling(const vorn_constant* constant, std::string_view written) {
    std::string_view name = vorn_view(constant->name);
    // Only the part after the last backslash counts. For a constant `Foo\Bar`, `foo\Bar` passes
    // and `Foo\BAR` gets the notice. Without a backslash rfind gives npos, and npos + 1 wraps to
    // 0, so the whole name is compared.
    if (!written.ends_with(name.substr(name.rfind('\\') + 1)))
        vorn_error(E_DEPRECATED,
                   "Case-insensitive constants are deprecated. The correct casing for this constant is \"%s\"",
                   constant->name->bytes);
}

// Resolves the three relative names itself, in any case, as they depend on the calling code and
// not on a class table. `self` and `parent` follow `scope`, while `static` follows the called
// class of the current frame. A null result for one of them leaves an exception behind.
vorn_class_entry* fetch_class(vorn_string* name, vorn_class_entry* scope, uint32_t flags) {
    if (vorn_string_equals_ci(name, "self")) {
        if (!scope) vorn_throw_error(nullptr, "Cannot access self:: when no class scope is active");
        return scope;
    }
    if (vorn_string_equals_ci(name, "parent")) {
        if (!scope) vorn_throw_error(nullptr, "Cannot access parent:: when no class scope is active");
        else if (!scope->parent)
            vorn_throw_error(nullptr, "Cannot access parent:: when current class scope has no parent");
        return scope ? scope->parent : nullptr;
    }
    if (vorn_string_equals_ci(name, "static")) {
        vorn_class_entry* called = vorn_get_called_scope(executor_globals.current_execute_data);
        if (!called) vorn_throw_error(nullptr, "Cannot access static:: when no class scope is active");
        return called;
    }
    return vorn_fetch_class(name, flags);
}

// Finds the constant, checks access and then evaluates its expression if that hasn't happened yet.
// The result is the cell in the class's own table, so the caller must not release it.
vval* read_class_constant(vorn_string* class_name, vorn_string* name, vorn_class_entry* scope, uint32_t flags) {
    vorn_class_entry* ce = fetch_class(class_name, scope, flags);
    if (!ce) return nullptr;
    auto* constant = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
    bool silent = flags & CLASS_FETCH_SILENT;
    if (!constant) {
        if (!silent) vorn_throw_error(nullptr, "Undefined class constant '%s::%s'", class_name->bytes, name->bytes);
        return nullptr;
    }
    // Access is checked before evaluation, so the expression of a constant that `scope` may not
    // read isn't run on its behalf.
    if (!vorn_verify_const_access(constant, scope)) {
        if (!silent)
            vorn_throw_error(nullptr, "Cannot access %s const %s::%s", vorn_visibility_name(constant->flags()),
                             class_name->bytes, name->bytes);
        return nullptr;
    }
    vval* value = &constant->value;
    if (value->tag == VVAL_CONSTANT_AST) {
        // Arriving here with the mark set means that the evaluation below is still under way and
        // has come back to its own constant, as with A = self::B and B = self::A.
        if (value->aux & being_evaluated) {
            vorn_throw_error(nullptr, "Cannot declare self-referencing constant '%s::%s'", class_name->bytes,
                             name->bytes);
            return nullptr;
        }
        value->aux |= being_evaluated;
        int result = FAILURE;
        // The mark must not outlive the evaluation, or the next read would be reported as a
        // self-reference. The second function clears it if a fatal error jumps out, the statement
        // after the call clears it on a normal return. Evaluation uses constant->ce, the class
        // that declares the constant, which can be a parent of the class named in the code.
        vorn_undo_if_fatal([&] { result = vval_update_constant_ex(value, constant->ce); },
                           [=] { value->aux &= ~being_evaluated; });
        value->aux &= ~being_evaluated;
        if (result != SUCCESS) return nullptr;
    }
    return value;
}

} // namespace

int vorn_startup_constants() {
    executor_globals.constant_table = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    vorn_hash_init(executor_globals.constant_table, 2048, vorn_free_constant, true);
    return SUCCESS;
}

int vorn_shutdown_constants() {
    // The table is destroyed while the pointer is still set, since this runs vorn_free_constant on
    // the entries. After that the pointer becomes null and the table's own memory goes back to the
    // C heap.
    vorn_hash_destroy(executor_globals.constant_table);
    std::free(std::exchange(executor_globals.constant_table, nullptr));
    return SUCCESS;
}

void vorn_free_constant(vval* value) {
    auto* constant = static_cast<vorn_constant*>(value->ptr);
    // Read before the value is released, because the flags live in the value's auxiliary word. The
    // same flag chose the allocator in vorn_register_constant, so it also has to choose how value
    // and record are freed.
    bool persistent = constant->flags() & VORN_CONST_PERSISTENT;
    persistent ? vval_internal_ptr_dtor(&constant->value) : vval_release_nogc(&constant->value);
    vorn_string_release(constant->name);
    pefree(constant, persistent);
}

// Walks the whole table, as there is no index by module. Deleting a bucket runs the table's
// destructor, which frees the record too.
void vorn_clean_module_constants(int module_number) {
    vorn_array* table = executor_globals.constant_table;
    for (vorn_hash_bucket& bucket : vorn_each(table))
        if (static_cast<vorn_constant*>(bucket.val.ptr)->module_number() == module_number)
            vorn_hash_del_bucket(table, &bucket);
}

// The name as the table's key, which is the caller's: in lower case as far as its case doesn't matter.
static vorn_string* constant_key(const vorn_constant* constant) {
    vorn_string* name = constant->name;
    bool persistent = constant->flags() & VORN_CONST_PERSISTENT;
    // A case-insensitive `Foo\Bar` is stored as `foo\bar`, a case-sensitive one as `foo\Bar`.
    if (!case_sensitive(constant)) return vorn_new_interned_string(vorn_string_tolower_ex(name, persistent));
    auto* separator = static_cast<const char*>(memrchr(name->bytes, '\\', name->len));
    // Without a namespace the name itself is the key. The extra reference lets the caller release
    // the key in the same way on every path.
    if (!separator) return vorn_string_copy(name);
    vorn_string* key = vorn_string_init(vorn_view(name), persistent);
    vorn_str_tolower(key->bytes, separator - name->bytes);
    return vorn_new_interned_string(key);
}

int vorn_register_constant(vorn_constant* constant) {
    bool persistent = constant->flags() & VORN_CONST_PERSISTENT;
    vorn_string* key = constant_key(constant);
    // The plain halt-offset name is reserved; the entries for single files have mangled keys and
    // pass. The literals are refused only to case-sensitive constants, since the engine registers
    // its own TRUE, FALSE and NULL through here without that flag. A later case-insensitive `True`
    // fails at the insertion instead, as its key `true` exists.
    bool taken = vorn_string_equals(key, halt_offset) || (case_sensitive(constant) && is_language_literal(key));
    if (!taken) {
        auto* record = static_cast<vorn_constant*>(pemalloc(sizeof(vorn_constant), persistent));
        *record = *constant;
        // Adding doesn't overwrite, so the first registration of a key wins and the new record is
        // dropped.
        taken = !vorn_hash_add_ptr(executor_globals.constant_table, key, record);
        if (taken) pefree(record, persistent);
    }
    if (taken) {
        vorn_error(E_NOTICE, "Constant %s already defined", key->bytes);
        vorn_string_release(constant->name);
        if (!persistent) vval_release_nogc(&constant->value);
    }
    vorn_string_release(key);
    return taken ? FAILURE : SUCCESS;
}

// Shared body of the typed functions below. `set` fills in the value, then flags and module number
// go into the auxiliary word of that same cell. The local record may go out of scope, as
// vorn_register_constant copies it.
template <class Set>
static void register_value(const char* name, size_t length, uint32_t flags, int module_number, Set set) {
    vorn_constant constant;
    set(&constant.value);
    constant.set_flags(flags, module_number);
    constant.name = vorn_string_init_interned(name, length, flags & VORN_CONST_PERSISTENT);
    vorn_register_constant(&constant);
}

void vorn_register_null_constant(const char* name, size_t length, uint32_t flags, int module_number) {
    register_value(name, length, flags, module_number, [](vval* v) { v->set_null(); });
}
void vorn_register_bool_constant(const char* name, size_t length, int value, uint32_t flags, int module_number) {
    register_value(name, length, flags, module_number, [=](vval* v) { v->set_bool(value != 0); });
}
void vorn_register_long_constant(const char* name, size_t length, int64_t value, uint32_t flags, int module_number) {
    register_value(name, length, flags, module_number, [=](vval* v) { v->set_long(value); });
}
void vorn_register_double_constant(const char* name, size_t length, double value, uint32_t flags, int module_number) {
    register_value(name, length, flags, module_number, [=](vval* v) { v->set_double(value); });
}
void vorn_register_stringl_constant(const char* name, size_t length, const char* value, size_t value_length,
                                    uint32_t flags, int module_number) {
    register_value(name, length, flags, module_number, [=](vval* v) {
        // The text follows the persistence of the record, because vorn_free_constant releases both
        // according to the one flag. With its length given, the text may contain zero bytes.
        v->set_string(vorn_string_init_interned(value, value_length, flags & VORN_CONST_PERSISTENT));
    });
}
void vorn_register_string_constant(const char* name, size_t length, const char* value, uint32_t flags,
                                   int module_number) {
    // strlen ends the text at its first zero byte; text with zero bytes inside needs the variant
    // with a length.
    vorn_register_stringl_constant(name, length, value, std::strlen(value), flags, module_number);
}

void vorn_register_standard_constants() {
    constexpr vorn_constant_entry numbers[] = {
        {"E_ERROR", E_ERROR},
        {"E_RECOVERABLE_ERROR", E_RECOVERABLE_ERROR},
        {"E_WARNING", E_WARNING},
        {"E_PARSE", E_PARSE},
        {"E_NOTICE", E_NOTICE},
        {"E_STRICT", E_STRICT},
        {"E_DEPRECATED", E_DEPRECATED},
        {"E_CORE_ERROR", E_CORE_ERROR},
        {"E_CORE_WARNING", E_CORE_WARNING},
        {"E_COMPILE_ERROR", E_COMPILE_ERROR},
        {"E_COMPILE_WARNING", E_COMPILE_WARNING},
        {"E_USER_ERROR", E_USER_ERROR},
        {"E_USER_WARNING", E_USER_WARNING},
        {"E_USER_NOTICE", E_USER_NOTICE},
        {"E_USER_DEPRECATED", E_USER_DEPRECATED},
        {"E_ALL", E_ALL},
        {"DEBUG_BACKTRACE_PROVIDE_OBJECT", DEBUG_BACKTRACE_PROVIDE_OBJECT},
        {"DEBUG_BACKTRACE_IGNORE_ARGS", DEBUG_BACKTRACE_IGNORE_ARGS},
    };
    vorn_register_constants(numbers, 0);
    // Without VORN_CONST_CASE_SENSITIVE the key is `true`, which every spelling reaches.
    // VORN_CONST_COMPILE_TIME also keeps vorn_get_constant_ex from complaining about the spelling.
    vorn_register_persistent_constant("TRUE", true, VORN_CONST_COMPILE_TIME, 0);
    vorn_register_persistent_constant("FALSE", false, VORN_CONST_COMPILE_TIME, 0);
    vorn_register_persistent_constant("VORN_THREAD_SAFE", false, VORN_CONST_CASE_SENSITIVE, 0);
    vorn_register_persistent_constant("VORN_DEBUG_BUILD", false, VORN_CONST_CASE_SENSITIVE, 0);
    vorn_register_persistent_constant("NULL", nullptr, VORN_CONST_COMPILE_TIME, 0);
}

// Searches the name as one piece. A leading backslash, a namespace or a class is taken apart only
// in vorn_get_constant_ex.
vval* vorn_get_constant_str(const char* name, size_t length) {
    vorn_constant* found = vorn_find_constant({name, length});
    return found ? &found->value : nullptr;
}

vval* vorn_get_constant(vorn_string* name) { return vorn_get_constant_str(name->bytes, name->len); }

vval* vorn_get_constant_ex(vorn_string* full_name, vorn_class_entry* scope, uint32_t flags) {
    std::string_view name = vorn_view(full_name);
    if (name.starts_with('\\')) name.remove_prefix(1);

    // A class is looked for before a namespace, since backslashes ahead of the colons belong to
    // the class: `Foo\A::B` gives class `Foo\A` and constant `B`. A name that begins with its only
    // `::` has no class and is treated as a global one.
    size_t colons = name.rfind("::");
    if (colons != name.npos && colons > 0) {
        vorn_string* class_name = vorn_string_init(name.substr(0, colons));
        vorn_string* constant_name = vorn_string_init(name.substr(colons + 2));
        vval* value = read_class_constant(class_name, constant_name, scope, flags);
        // The two strings are temporary. The value belongs to the class and stays valid without
        // them.
        vorn_string_release(class_name);
        vorn_string_release(constant_name);
        return value;
    }

    size_t prefix = name.rfind('\\');
    vorn_constant* found = prefix == name.npos ? vorn_find_constant(name) : find_qualified(name, prefix, flags);
    if (!found) return nullptr;
    // Case-sensitive constants can't be found under a wrong spelling of their last part, and
    // compile-time ones are welcome in any, so neither is checked.
    if (!(flags & VORN_GET_CONSTANT_NO_DEPRECATION_CHECK) &&
        !(found->flags() & (VORN_CONST_CASE_SENSITIVE | VORN_CONST_COMPILE_TIME)))
        check_spelling(found, name);
    return &found->value;
}

int vorn_verify_const_access(const vorn_class_constant* constant, vorn_class_entry* scope) {
    if (constant->flags() & VORN_FN_PUBLIC) return 1;
    // Private means the declaring class alone, so neither a subclass nor code outside classes
    // (null) passes. Whatever is neither public nor private is treated as protected.
    if (constant->flags() & VORN_FN_PRIVATE) return constant->ce == scope;
    return vorn_check_protected(constant->ce, scope);
}

vval vorn_literal::cell() const {
    vval value{};
    if (tag == VVAL_STRING) value.set_string(vorn_intern(text, true));
    else if (tag == VVAL_DOUBLE) value.set_double(number);
    else if (tag == VVAL_LONG) value.set_long(integer);
    else value.tag = tag;
    return value;
}

void vorn_register_persistent_constant(std::string_view name, vorn_literal value, uint32_t flags, int module_number) {
    // The cell is made first, then the flags are written into it. Persistence is added whatever
    // the caller passes, to match the strings interned here.
    vorn_constant constant{value.cell(), vorn_intern(name, true)};
    constant.set_flags(flags | VORN_CONST_PERSISTENT, module_number);
    vorn_register_constant(&constant);
}

void vorn_register_constants(std::span<const vorn_constant_entry> table, int module_number) {
    // Results are ignored: a name that is taken gives its notice, and the remaining rows are still
    // registered.
    for (const auto& [name, value] : table)
        vorn_register_persistent_constant(name, value, VORN_CONST_CASE_SENSITIVE, module_number);
}
