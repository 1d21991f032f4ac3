// Compiled code: instructions, op arrays and function records, as the compiler writes and the virtual machine runs
// them.
#pragma once

#include "Vorn/base/vorn_hash.h"
#include "Vorn/vm/vorn_opcodes.h"

struct vorn_module_entry;

enum operand_kind : uint8_t {
    OPERAND_UNUSED = 0, // nothing, or a plain number
    OPERAND_CONST = 1,  // literal: its index while compiling, its byte offset from the instruction when finished
    OPERAND_TMP = 2,    // temporary: its number while compiling, its byte offset in the frame when finished
    OPERAND_VAR = 4,    // the same; may hold an indirect pointer, a reference or the error cell
    OPERAND_CV = 8,     // compiled variable: byte offset in the frame from the beginning
};
inline constexpr uint8_t OPERAND_TMPVAR = OPERAND_TMP | OPERAND_VAR; // hold a value that must be freed

struct vorn_op {
    const void* handler; // opaque: the virtual machine's
    uint32_t op1;
    uint32_t op2;
    uint32_t result;
    uint32_t extended_value;
    uint32_t lineno;
    uint8_t opcode;
    uint8_t op1_type;
    uint8_t op2_type;
    uint8_t result_type;
};

// Cells at the beginning of every frame; compiled variable 0 lies behind them.
inline constexpr uint32_t VORN_FRAME_HEAD_SLOTS = 5;
inline constexpr uint32_t vorn_cv_offset(uint32_t index) { return (index + VORN_FRAME_HEAD_SLOTS) * sizeof(vval); }
inline constexpr uint32_t vorn_cv_index(uint32_t offset) { return offset / sizeof(vval) - VORN_FRAME_HEAD_SLOTS; }

enum vorn_function_type : uint8_t {
    VORN_INTERNAL_FUNCTION = 1,
    VORN_USER_FUNCTION = 2,
    VORN_OVERLOADED_FUNCTION = 3,
    VORN_EVAL_CODE = 4,
    VORN_OVERLOADED_FUNCTION_TEMPORARY = 5,
};
// User code has bit 0 clear.
inline constexpr bool vorn_is_user_code(uint8_t type) { return !(type & 1); }

// Flags of functions, methods, properties and class constants.
enum vorn_fn_flag : uint32_t {
    VORN_FN_STATIC = 0x1,
    VORN_FN_ABSTRACT = 0x2,
    VORN_FN_FINAL = 0x4,
    VORN_FN_IMPLEMENTED_ABSTRACT = 0x8, // implements an inherited abstract method
    // A native method that checks its arguments by itself. The types that it declares, none of them a class, bind those
    // who override it, but a call that passes something else reaches it.
    VORN_FN_CHECKS_ARGUMENTS = 0x10,
    VORN_FN_FAKE_CLOSURE = 0x40,  // closure made from an existing callable
    VORN_FN_USER_ARG_INFO = 0x80, // native record with argument information in the form of user functions
    VORN_FN_PUBLIC = 0x100,
    VORN_FN_PROTECTED = 0x200,
    VORN_FN_PRIVATE = 0x400,
    VORN_FN_SHADOWS_PRIVATE = 0x800, // redeclared wider: checks also look for the calling scope's private member
    VORN_FN_IMPLICIT_PUBLIC = 0x1000,
    VORN_FN_CONSTRUCTOR = 0x2000,
    VORN_FN_DESTRUCTOR = 0x4000,
    VORN_FN_EARLY_BINDING = 0x8000, // declares inherited classes whose binding was put off
    VORN_FN_ALLOW_STATIC = 0x10000, // non-static method that may be called statically, with a deprecation
    VORN_FN_SHADOW = 0x20000,       // property: stands for an ancestor's private one
    VORN_FN_DEPRECATED = 0x40000,
    VORN_FN_OWN_CACHE = 0x80000, // run-time cache of its own
    VORN_FN_CLOSURE = 0x100000,
    VORN_FN_TRAMPOLINE = 0x200000, // temporary record that forwards to __call or __callStatic
    VORN_FN_NO_CALL_CACHE = 0x400000,
    VORN_FN_GENERATOR = 0x800000,
    VORN_FN_VARIADIC = 0x1000000,
    VORN_FN_IMMUTABLE = 0x2000000, // shared read-only
    VORN_FN_RETURN_REFERENCE = 0x4000000,
    VORN_FN_DONE_PASS_TWO = 0x8000000,
    VORN_FN_HAS_TYPE_HINTS = 0x10000000,
    VORN_FN_HAS_FINALLY_BLOCK = 0x20000000, // user code
    VORN_FN_ARENA_ALLOCATED = 0x20000000,   // native function: the record lies in an arena
    VORN_FN_HAS_RETURN_TYPE = 0x40000000,
    VORN_FN_STRICT_TYPES = 0x80000000,

    VORN_FN_VISIBILITY = VORN_FN_PUBLIC | VORN_FN_PROTECTED | VORN_FN_PRIVATE,
};

enum vorn_send_mode : uint8_t { SEND_BY_VALUE = 0, SEND_BY_REFERENCE = 1, SEND_PREFER_REFERENCE = 2 };

// A declared type: 0 and 1 none, below 512 a type code shifted left by one, else a class name; bit 0: null is allowed.
struct vorn_type {
    union {
        uintptr_t word;
        const char* native_class; // in a module's tables: a class, with "?" in front when null is allowed
    };

    bool is_set() const { return word > 1; }
    bool is_class() const { return word > 0x1ff; }
    bool is_code() const { return is_set() && !is_class(); }
    bool allows_null() const { return word & 1; }
    uint8_t code() const { return static_cast<uint8_t>(word >> 1); }
    vorn_string* class_name() const { return reinterpret_cast<vorn_string*>(word & ~uintptr_t{3}); }

    static constexpr vorn_type none() { return {0}; }
    static constexpr vorn_type of(uint8_t code, bool allow_null = false) {
        return {(static_cast<uintptr_t>(code) << 1) | allow_null};
    }
    static vorn_type of_class(vorn_string* name, bool allow_null) {
        return {reinterpret_cast<uintptr_t>(name) | allow_null};
    }
};

// Entry −1 of a function's array describes the return value.
struct vorn_arg_info {
    union {
        vorn_string* name;        // user functions
        const char* native_name;  // native functions
        uintptr_t required_count; // static tables, entry 0: all bits set means every parameter
    };
    vorn_type type;
    uint8_t by_reference; // vorn_send_mode
    uint8_t variadic;
};

// A script function's native counterpart: reads its arguments from the frame, writes its result.
using vorn_native_handler = void (*)(vorn_execute_data* frame, vval* return_value);

struct vorn_live_range {
    uint32_t var;   // frame offset of the temporary, its kind in the low two bits
    uint32_t start; // first instruction behind the definition
    uint32_t end;   // the instruction that consumes the value
};
enum vorn_live_kind : uint32_t { LIVE_TMPVAR = 0, LIVE_LOOP = 1, LIVE_SILENCE = 2, LIVE_ROPE = 3, LIVE_MASK = 3 };

struct vorn_try_catch_element { // instruction numbers; 0 where there is no such part
    uint32_t try_op;
    uint32_t catch_op;
    uint32_t finally_op;
    uint32_t finally_end;
};

inline constexpr int VORN_MAX_RESERVED_RESOURCES = 6; // slots for engine extensions

// The head that all function records share.
#define VORN_FUNCTION_HEAD                                                                                             \
    uint8_t type;                                                                                                      \
    uint8_t arg_flags[3]; /* by-reference modes of the first 12 arguments, see vorn_arg_mode */                        \
    uint32_t fn_flags;                                                                                                 \
    vorn_string* name;                                                                                                 \
    vorn_class_entry* scope;                                                                                           \
    vorn_function* prototype;                                                                                          \
    uint32_t arg_count; /* without a variadic parameter */                                                             \
    uint32_t required_arg_count;                                                                                       \
    vorn_arg_info* arg_info;

struct vorn_function_head {
    VORN_FUNCTION_HEAD
};

struct vorn_internal_function {
    VORN_FUNCTION_HEAD
    vorn_native_handler handler;
    vorn_module_entry* module;
    void* reserved[VORN_MAX_RESERVED_RESOURCES];
};

struct vorn_op_array {
    VORN_FUNCTION_HEAD
    int32_t cache_size; // bytes of run-time cache that the code needs
    int32_t cv_count;
    uint32_t temp_count;
    uint32_t op_count;
    vorn_op* opcodes;
    void** run_time_cache; // null until the first call
    vorn_array* static_variables;
    vorn_string** cv_names;
    uint32_t* refcount; // shared by all copies of the record; the body dies with it
    int32_t live_range_count;
    int32_t try_catch_count;
    vorn_live_range* live_ranges;
    vorn_try_catch_element* try_catch;
    vorn_string* filename;
    uint32_t line_start;
    uint32_t line_end;
    vorn_string* doc_comment;
    int32_t literal_count;
    vval* literals;
    void* reserved[VORN_MAX_RESERVED_RESOURCES];
};
#undef VORN_FUNCTION_HEAD

union vorn_function {
    vorn_op_array op_array; // the largest comes first, since {} clears only that for some compilers
    vorn_internal_function internal;
    vorn_function_head common;
    uint8_t type;

    bool is_user_code() const { return vorn_is_user_code(type); }
    bool has(uint32_t flag) const { return common.fn_flags & flag; }
};

extern "C" {
// Fills in arg_flags from the argument information. Call it whenever that has changed.
void vorn_set_function_arg_flags(vorn_function* function);

// Returns the borrowed name of the variable that an operand with this frame offset stands for.
vorn_string* vorn_get_compiled_variable_name(const vorn_op_array* op_array, uint32_t offset);
}

// By-reference modes of the first arguments lie in the first word of the record, two bits each behind its type.
inline constexpr uint32_t VORN_QUICK_ARGS = 12;
inline uint32_t vorn_quick_arg_modes(const vorn_function* function) {
    uint32_t word;
    std::memcpy(&word, function, sizeof word);
    return word;
}
inline bool vorn_has_quick_reference_arg(const vorn_function* function) {
    return vorn_quick_arg_modes(function) > 0xFF;
}
inline uint32_t vorn_quick_arg_mode(const vorn_function* function, uint32_t n) {
    return (vorn_quick_arg_modes(function) >> ((n + 3) * 2)) & 3;
}
// By-reference mode of argument n, counted from 1.
inline uint32_t vorn_arg_mode(const vorn_function* function, uint32_t n) {
    if (n <= VORN_QUICK_ARGS) return vorn_quick_arg_mode(function, n);
    if (n > function->common.arg_count) {
        if (!function->has(VORN_FN_VARIADIC)) return SEND_BY_VALUE;
        n = function->common.arg_count + 1;
    }
    return function->common.arg_info[n - 1].by_reference;
}
