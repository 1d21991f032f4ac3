#pragma once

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
int vorn_startup_constants();
int vorn_shutdown_constants();
void vorn_register_standard_constants();
void vorn_free_constant(vval* value);
int vorn_register_constant(vorn_constant* constant);
void vorn_register_null_constant(const char* name, size_t length, uint32_t flags, int module_number);
void vorn_register_bool_constant(const char* name, size_t length, int value, uint32_t flags, int module_number);
void vorn_register_long_constant(const char* name, size_t length, int64_t value, uint32_t flags, int module_number);
void vorn_register_double_constant(const char* name, size_t length, double value, uint32_t flags, int module_number);
void vorn_register_string_constant(const char* name, size_t length, const char* value, uint32_t flags,
                                   int module_number);
void vorn_register_stringl_constant(const char* name, size_t length, const char* value, size_t value_length,
                                    uint32_t flags, int module_number);
void vorn_clean_module_constants(int module_number);
vval* vorn_get_constant(vorn_string* name);
vval* vorn_get_constant_str(const char* name, size_t length);
vval* vorn_get_constant_ex(vorn_string* name, vorn_class_entry* scope, uint32_t flags);
int vorn_verify_const_access(const vorn_class_constant* constant, vorn_class_entry* scope);
}

// Tables of a module's constants: {"M_PI", 3.14…}, registered as case-sensitive and persistent.
struct vorn_long_constant {
    const char* name;
    int64_t value;
};
template <size_t N> inline void vorn_register_long_constants(const vorn_long_constant (&table)[N], int module_number) {
    for (const vorn_long_constant& c : table)
        vorn_register_long_constant(c.name, std::strlen(c.name), c.value,
                                    VORN_CONST_CASE_SENSITIVE | VORN_CONST_PERSISTENT, module_number);
}
