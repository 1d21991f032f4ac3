// The compiler's state and its entry points. What code generation shares privately stands in vorn_gen.h.
//
// The top of vorn_types.h explains the words for ownership. A compile error is fatal and does not return.
#pragma once

#include "Vorn/base/vorn_llist.h"
#include "Vorn/runtime/vorn_multibyte.h"
#include "Vorn/runtime/vorn_stream.h"
#include "vorn_ast.h"
#include "vorn_code.h"

enum vorn_compiler_option : uint32_t {
    VORN_COMPILE_EXTENDED_INFO = 0x1, // statement and call instructions for debuggers
    VORN_COMPILE_HANDLE_OP_ARRAY = 0x2,
    VORN_COMPILE_IGNORE_INTERNAL_FUNCTIONS = 0x4,
    VORN_COMPILE_IGNORE_INTERNAL_CLASSES = 0x8,
    VORN_COMPILE_DELAYED_BINDING = 0x10,
    VORN_COMPILE_NO_CONSTANT_SUBSTITUTION = 0x20,
    VORN_COMPILE_NO_INLINE_STRLEN = 0x40,
    VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION = 0x80,
    VORN_COMPILE_IGNORE_USER_FUNCTIONS = 0x100,
    VORN_COMPILE_GUARDS = 0x200,
    VORN_COMPILE_NO_INLINE_BUILTINS = 0x400,
    VORN_COMPILE_WITH_FILE_CACHE = 0x800,
    VORN_COMPILE_NO_JUMP_TABLES = 0x1000,
};

struct vorn_loop_element; // loops and switches; private to the compiler

// Saved and replaced around every op array.
struct vorn_op_array_context {
    uint32_t opcodes_size;
    int32_t cv_size;
    int32_t literals_size;
    int32_t backpatch_count;
    uint32_t fast_call_var; // −1: none
    uint32_t try_catch_offset;
    int32_t current_loop; // −1: none
    int32_t loop_count;
    vorn_loop_element* loops;
    vorn_array* labels;
    vorn_array* cv_index; // number of a compiled variable by name, once there are many
};

// Saved and replaced around every source file.
struct vorn_file_context {
    int64_t declared_ticks;
    vnode implementing_class;
    vorn_string* current_namespace;
    bool in_namespace;
    bool has_bracketed_namespaces;
    vorn_array* imports;
    vorn_array* imports_function;
    vorn_array* imports_const;
    vorn_array seen_symbols;
    size_t source_hash; // of the whole text, once an anonymous class has asked for it
};
enum vorn_symbol_kind : uint32_t { SYMBOL_CLASS = 1, SYMBOL_FUNCTION = 2, SYMBOL_CONST = 4 };

struct vorn_ini_parser_param;

struct vorn_compiler_globals {
    vorn_stack loop_var_stack;
    vorn_class_entry* active_class_entry;
    vorn_string* compiled_filename;
    uint32_t vorn_lineno;
    vorn_op_array* active_op_array;
    vorn_array* function_table;
    vorn_array* class_table;
    vorn_array filenames_table;
    vorn_array* auto_globals;
    bool in_compilation;
    bool short_tags;
    bool unclean_shutdown;
    bool ini_startup_mode;
    vorn_llist open_files;
    vorn_ini_parser_param* ini_parser_callback;
    uint32_t start_lineno;
    vorn_string* doc_comment;
    uint32_t extra_fn_flags; // collected by the parser for the function that is being read
    uint32_t compiler_options;
    vorn_op_array_context context;
    vorn_file_context file_context;
    vorn_arena* arena;
    vorn_array interned_strings;
    const vorn_encoding** script_encoding_list;
    size_t script_encoding_list_size;
    bool multibyte;
    bool detect_unicode;
    bool encoding_declared;
    vorn_ast* ast;
    vorn_arena* ast_arena;
    vorn_stack delayed_oplines_stack;
};

struct vorn_auto_global {
    vorn_string* name;
    bool (*arm)(vorn_string* name); // fills the variable; answers whether it has to run again before the next use
    bool jit;
    bool armed;
};

extern "C" {

extern vorn_compiler_globals compiler_globals;

// Hooks that engine extensions may replace.
extern vorn_op_array* (*vorn_compile_file)(vorn_file_handle* file, int kind);
extern vorn_op_array* (*vorn_compile_string)(vval* source, const char* description);

// These compile a script; kind is one of the INCLUDE_… numbers. The op array is the caller's, who ends it with
// destroy_op_array and _efree. They return null with a ParseError pending, after a warning when the file cannot be
// opened (a fatal error for INCLUDE_REQUIRE), and silently for an empty string. The first two are the defaults of the
// hooks above. The last goes through the hook, notes the file as included and closes it.
vorn_op_array* compile_file(vorn_file_handle* file, int kind);
vorn_op_array* compile_string(vval* source, const char* description);
vorn_op_array* compile_filename(int kind, vval* filename);

// Closes a file that was opened for compiling, and frees the names that the handle owns.
void vorn_destroy_file_handle(vorn_file_handle* file);

// The engine calls the first two as each request starts and ends. The third starts the compiler's stacks afresh,
// without freeing the old ones.
void vorn_compiler_activate();
void vorn_compiler_deactivate();
void vorn_compiler_reset_stacks();

// Makes the name that of the file being compiled, and returns a borrowed equal string that lasts until the request
// ends. Only such a string, or null, may be restored.
vorn_string* vorn_set_compiled_filename(vorn_string* name);
void vorn_restore_compiled_filename(vorn_string* name);

// These tell where the compiler is. The name is borrowed, and null when no file is being compiled.
vorn_string* vorn_get_compiled_filename();
uint32_t vorn_get_compiled_lineno();
bool vorn_is_compiling();

// Registers a superglobal under an interned name. `arm`, which may be null, fills the variable at the start of each
// request, or with `jit` when it is first asked for. It fails silently when the name is taken.
int vorn_register_auto_global(vorn_string* name, bool jit, bool (*arm)(vorn_string* name));

// Fills the superglobals for a new request, except those that wait to be asked for.
void vorn_activate_auto_globals();

// These are true for the name of a superglobal, and fill the variable if it has been waiting for that.
bool vorn_is_auto_global(vorn_string* name);
bool vorn_is_auto_global_str(const char* name, size_t length);

// The destructor of the table of superglobals.
void vorn_auto_global_dtor(vval* value);

// Returns the key of a private or protected property, "\0Class\0name" or "\0*\0name". The string is the caller's.
vorn_string* vorn_mangle_property_name(const char* class_part, size_t class_length, const char* name, size_t length,
                                       bool persistent);

// Splits such a key into parts that point into it; the class part of a public name is null, and `length` may be null. A
// malformed key fails after a notice, with the whole key as the name.
int vorn_unmangle_property_name_ex(const vorn_string* key, const char** class_part, const char** name, size_t* length);

// Prepares the empty tables of a class record whose type is set, and gives it a reference count of 1. With clear_hooks
// it also does what the second does: forget the parent, interfaces, traits, magic methods and hooks, without freeing
// any.
void vorn_initialize_class_data(vorn_class_entry* ce, bool clear_hooks);
void vorn_clear_class_hooks(vorn_class_entry* ce);

// Returns CLASS_FETCH_SELF, …_PARENT or …_STATIC for these three words in any case, else CLASS_FETCH_BY_NAME.
int vorn_class_name_fetch_kind(const vorn_string* name);

// The first is true when the last part of the name is a word such as "int" or "self". The second makes that a compile
// error.
bool vorn_class_name_is_reserved(const vorn_string* name);
void vorn_check_reserved_class_name(const vorn_string* name);

// Cuts the path in place to its folder, "." if it has none, and returns the new length. An empty path stays empty.
size_t vorn_dirname(char* path, size_t length);

// Returns a new string of the three parts, which is the caller's.
vorn_string* vorn_string_concat3(const char* a, size_t a_length, const char* b, size_t b_length, const char* c,
                                 size_t c_length);

// Looks the name up in lower case in a table of pointers. It returns the borrowed pointer, or null.
void* vorn_hash_find_ptr_lowercase(vorn_array* table, const char* name, size_t length);

// Enters the function that the instruction declares under its name. A name that is taken is a fatal error.
int do_bind_function(const vorn_op_array* op_array, const vorn_op* opline, vorn_array* function_table,
                     bool compile_time);

// These enter the class that the instruction declares under its name, and return it; the class table owns it. A name
// that is taken is a fatal error, but at compile time they may return null instead and leave the declaration to its
// instruction.
vorn_class_entry* do_bind_class(const vorn_op_array* op_array, const vorn_op* opline, vorn_array* class_table,
                                bool compile_time);
vorn_class_entry* do_bind_inherited_class(const vorn_op_array* op_array, const vorn_op* opline, vorn_array* class_table,
                                          vorn_class_entry* parent, bool compile_time);

// For a code cache: the first chains the declarations that wait for their parents, and returns the number of the first
// instruction, or UINT32_MAX for none. The second binds those whose parents exist by now, without autoloading.
uint32_t vorn_build_delayed_early_binding_list(const vorn_op_array* op_array);
void vorn_do_delayed_early_binding(const vorn_op_array* op_array, uint32_t first);

// Call this on a bytewise copy of a function: it raises the counts of what the two share, so that each can be
// destroyed.
void function_add_ref(vorn_function* function);

// Prepares the caller's record as an empty op array with room for `size` instructions.
void init_op_array(vorn_op_array* op_array, uint8_t type, uint32_t size);

// Finishes compiled code so that it can run: jumps, operands and handlers get their final form. It always returns
// SUCCESS; a jump that is not allowed is a compile error.
int pass_two(vorn_op_array* op_array);

// Releases what the op array owns, but not the record itself. Code that copies share goes with the last of them.
void destroy_op_array(vorn_op_array* op_array);

// These release a function, the second as the destructor of function tables. The record of a native function is freed
// too, unless it lies in the arena.
void destroy_vorn_function(vorn_function* function);
void vorn_function_dtor(vval* value);

// The destructor of class tables: it lowers the reference count of the class and frees it at zero.
void destroy_vorn_class(vval* value);

// Releases the values that the request has given the static properties of a native class. Destructors may run.
void vorn_cleanup_internal_class_data(vorn_class_entry* ce);

// Returns the fastest opcode that can make the call which init_op prepares. The function is null when it is not known
// yet.
uint8_t vorn_get_call_op(const vorn_op* init_op, vorn_function* function);

// For debugging: the op array as readable text on standard error.
void vorn_dump_op_array(const vorn_op_array* op_array);
}

// These are vorn_is_auto_global_str and vorn_string_concat3 for views.
inline bool vorn_is_auto_global(std::string_view name) { return vorn_is_auto_global_str(name.data(), name.size()); }
inline vorn_string* vorn_string_concat(std::string_view a, std::string_view b, std::string_view c = {}) {
    return vorn_string_concat3(a.data(), a.size(), b.data(), b.size(), c.data(), c.size());
}
