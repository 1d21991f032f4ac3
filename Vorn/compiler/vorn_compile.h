// The compiler's state and its entry points. What code generation shares privately stands in vorn_gen.h.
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

vorn_op_array* compile_file(vorn_file_handle* file, int kind);
vorn_op_array* compile_string(vval* source, const char* description);
vorn_op_array* compile_filename(int kind, vval* filename);
void vorn_destroy_file_handle(vorn_file_handle* file);

void vorn_compiler_activate();   // request start
void vorn_compiler_deactivate(); // request end
void vorn_compiler_reset_stacks();

vorn_string* vorn_set_compiled_filename(vorn_string* name);
void vorn_restore_compiled_filename(vorn_string* name);
vorn_string* vorn_get_compiled_filename();
uint32_t vorn_get_compiled_lineno();
bool vorn_is_compiling();

// Superglobals.
int vorn_register_auto_global(vorn_string* name, bool jit, bool (*arm)(vorn_string* name));
void vorn_activate_auto_globals();
bool vorn_is_auto_global(vorn_string* name);
bool vorn_is_auto_global_str(const char* name, size_t length);
void vorn_auto_global_dtor(vval* value);

// Keys of private and protected properties.
vorn_string* vorn_mangle_property_name(const char* class_part, size_t class_length, const char* name, size_t length,
                                       bool persistent);
int vorn_unmangle_property_name_ex(const vorn_string* key, const char** class_part, const char** name, size_t* length);

void vorn_initialize_class_data(vorn_class_entry* ce, bool clear_hooks);
void vorn_clear_class_hooks(vorn_class_entry* ce);       // methods of its own, parent, interfaces, traits
int vorn_class_name_fetch_kind(const vorn_string* name); // 1 self, 2 parent, 3 static, else 0
bool vorn_class_name_is_reserved(const vorn_string* name);
void vorn_check_reserved_class_name(const vorn_string* name);
size_t vorn_dirname(char* path, size_t length);
vorn_string* vorn_string_concat3(const char* a, size_t a_length, const char* b, size_t b_length, const char* c,
                                 size_t c_length);
void* vorn_hash_find_ptr_lowercase(vorn_array* table, const char* name, size_t length);

// Binding declarations, at compile time or by their instructions.
int do_bind_function(const vorn_op_array* op_array, const vorn_op* opline, vorn_array* function_table,
                     bool compile_time);
vorn_class_entry* do_bind_class(const vorn_op_array* op_array, const vorn_op* opline, vorn_array* class_table,
                                bool compile_time);
vorn_class_entry* do_bind_inherited_class(const vorn_op_array* op_array, const vorn_op* opline, vorn_array* class_table,
                                          vorn_class_entry* parent, bool compile_time);
uint32_t vorn_build_delayed_early_binding_list(const vorn_op_array* op_array);
void vorn_do_delayed_early_binding(const vorn_op_array* op_array, uint32_t first);
void function_add_ref(vorn_function* function);

// Life of op arrays and classes.
void init_op_array(vorn_op_array* op_array, uint8_t type, uint32_t size);
int pass_two(vorn_op_array* op_array); // the finishing pass
void destroy_op_array(vorn_op_array* op_array);
void destroy_vorn_function(vorn_function* function);
void vorn_function_dtor(vval* value);
void destroy_vorn_class(vval* value);
void vorn_cleanup_internal_class_data(vorn_class_entry* ce);

uint8_t vorn_get_call_op(const vorn_op* init_op, vorn_function* function);

// For debugging: the op array as readable text on standard error.
void vorn_dump_op_array(const vorn_op_array* op_array);
}
