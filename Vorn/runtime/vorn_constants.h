// Global constants: registering them and looking them up.
#pragma once

#include <span>
#include <type_traits>

#include "Vorn/objects/vorn_objects.h"

enum vorn_constant_flag : uint32_t {
    VORN_CONST_CASE_SENSITIVE = 1,
    VORN_CONST_PERSISTENT = 2,
    VORN_CONST_COMPILE_TIME = 4, // the compiler may put the value in its place
    VORN_CONST_NO_FILE_CACHE = 8,
};

inline constexpr uint32_t VORN_GET_CONSTANT_UNQUALIFIED = 0x10;
inline constexpr uint32_t VORN_GET_CONSTANT_NO_DEPRECATION_CHECK = 0x1000;

struct vorn_constant {
    vval value; // auxiliary word: flags in the low 8 bits, module number above them
    vorn_string* name;

    uint32_t flags() const { return value.aux & 0xFF; }
    int module_number() const { return static_cast<int>(value.aux >> 8); }
    void set_flags(uint32_t flags, int module_number) { value.aux = flags | static_cast<uint32_t>(module_number) << 8; }
};

extern "C" {
// The engine calls these as it starts and ends; vorn_free_constant is the destructor of the table of constants.
int vorn_startup_constants();
int vorn_shutdown_constants();
void vorn_register_standard_constants();
void vorn_free_constant(vval* value);

// Copies the record and takes over its name and value, in either case. It returns FAILURE after the notice "Constant …
// already defined".
int vorn_register_constant(vorn_constant* constant);

// These copy the name and the text; flags are vorn_constant_flag. A name that is taken gives the same notice.
void vorn_register_null_constant(const char* name, size_t length, uint32_t flags, int module_number);
void vorn_register_bool_constant(const char* name, size_t length, int value, uint32_t flags, int module_number);
void vorn_register_long_constant(const char* name, size_t length, int64_t value, uint32_t flags, int module_number);
void vorn_register_double_constant(const char* name, size_t length, double value, uint32_t flags, int module_number);
void vorn_register_string_constant(const char* name, size_t length, const char* value, uint32_t flags,
                                   int module_number);
void vorn_register_stringl_constant(const char* name, size_t length, const char* value, size_t value_length,
                                    uint32_t flags, int module_number);

// Removes the constants of a module that is being unloaded.
void vorn_clean_module_constants(int module_number);

// These return the borrowed value of a global constant, or null without a report.
vval* vorn_get_constant(vorn_string* name);
vval* vorn_get_constant_str(const char* name, size_t length);

// The same for names with a namespace or a class, which is seen from `scope`. For a class constant an autoloader may
// run, and null comes with an exception unless flags has CLASS_FETCH_SILENT.
vval* vorn_get_constant_ex(vorn_string* name, vorn_class_entry* scope, uint32_t flags);

// Returns 1 if code of the class `scope` (null: of none) may read the constant, else 0.
int vorn_verify_const_access(const vorn_class_constant* constant, vorn_class_entry* scope);
}

// A value in a module's tables: an integer, a float, a bool, a text, or nullptr for null.
struct vorn_literal {
    vorn_tag tag;
    union {
        int64_t integer = 0;
        double number;
        const char* text;
    };

    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T>
    constexpr vorn_literal(T value) : tag(VVAL_LONG), integer(static_cast<int64_t>(value)) {}
    constexpr vorn_literal(bool value) : tag(value ? VVAL_TRUE : VVAL_FALSE) {}
    constexpr vorn_literal(double value) : tag(VVAL_DOUBLE), number(value) {}
    constexpr vorn_literal(const char* value) : tag(VVAL_STRING), text(value) {}
    constexpr vorn_literal(std::nullptr_t) : tag(VVAL_NULL) {}

    vval cell() const; // a text is interned, so the cell holds nothing
};

// A row in a table of a module's or a class's constants: {"M_PI", 3.14…}.
struct vorn_constant_entry {
    const char* name;
    vorn_literal value;
};

// Registers them as case-sensitive and persistent. Names and texts are copied.
void vorn_register_constants(std::span<const vorn_constant_entry> table, int module_number);

// Registers one persistent constant, with further vorn_constant_flag of the caller's choice.
void vorn_register_persistent_constant(std::string_view name, vorn_literal value, uint32_t flags, int module_number);
