// Call frames, the stack they lie on, and running code from outside the virtual machine.
//
// The top of vorn_types.h explains the words for ownership.
#pragma once

#include "Vorn/compiler/vorn_code.h"

enum vorn_frame_flag : uint32_t { // in the type word of the frame's This
    FRAME_CODE = 1u << 16,        // code of a file or eval, not a function
    FRAME_TOP = 1u << 17,         // leaving it ends this run of the executor
    FRAME_EXTRA_ARGS = 1u << 18,  // extra arguments behind the temporaries must be released
    FRAME_CONSTRUCTOR = 1u << 19, // called by `new`
    FRAME_HAS_SYMBOL_TABLE = 1u << 20,
    FRAME_CLOSURE = 1u << 21,      // leaving releases the closure that holds func
    FRAME_RELEASE_THIS = 1u << 22, // leaving releases the bound object
    FRAME_OWN_PAGE = 1u << 23,     // memory of its own: a page that it opened, or a generator's copy
    FRAME_GENERATOR = 1u << 24,
    FRAME_DYNAMIC = 1u << 25, // called by a name or value, or from native code
    FRAME_FAKE_CLOSURE = 1u << 26,
    FRAME_SEND_BY_REF = 1u << 27, // the argument being prepared goes by reference
    FRAME_HOLDS = 1u << 28,       // a native function that holds records until it returns (vorn_holds.h)

    FRAME_WITH_OBJECT = VVAL_OBJECT | VVAL_COUNTED, // This holds an object, not a class
};

struct vorn_execute_data {
    const vorn_op* opline;
    vorn_execute_data* call; // innermost call being prepared
    vval* return_value;      // null: nobody wants it
    vorn_function* func;
    vval This; // bound object, or called class, or null; frame flags in its type word, argument count behind it
    vorn_execute_data* prev_execute_data;
    vorn_array* symbol_table;
    union {
        struct {
            void** run_time_cache; // user code
            void* unused;
        };
        vval native_result; // native functions: where the result goes that nobody wants
    };

    uint32_t call_info() const { return This.tag_word; }
    bool has(uint32_t flag) const { return This.tag_word & flag; }
    void add(uint32_t flag) { This.tag_word |= flag; }
    void drop(uint32_t flag) { This.tag_word &= ~flag; }
    uint32_t num_args() const { return This.num_args; }
    vval* slot(uint32_t offset) { return reinterpret_cast<vval*>(reinterpret_cast<char*>(this) + offset); }
    vval* cv(uint32_t index) { return reinterpret_cast<vval*>(this) + VORN_FRAME_HEAD_SLOTS + index; }
    vval* arg(uint32_t n) { return cv(n - 1); } // counted from 1
    vorn_object* this_object() const { return This.is_object() ? This.obj : nullptr; }
};

struct vorn_vm_stack_page {
    vval* top; // first free cell, while the page is not the current one
    vval* end;
    vorn_vm_stack_page* prev;
    void* unused;
};
using vorn_vm_stack = vorn_vm_stack_page*;

// A call from native code, and what its callable resolved to.
struct vorn_fcall_info {
    size_t size; // 0: unset
    vval function_name;
    vval* retval;
    vval* params;
    vorn_object* object;
    bool no_separation;
    uint32_t param_count;
};
struct vorn_fcall_info_cache {
    vorn_function* function_handler; // null: not resolved yet
    vorn_class_entry* calling_scope;
    vorn_class_entry* called_scope;
    vorn_object* object;
};
inline constexpr vorn_fcall_info empty_fcall_info{};
inline constexpr vorn_fcall_info_cache empty_fcall_info_cache{};

enum vorn_class_fetch : uint32_t {
    CLASS_FETCH_BY_NAME = 0,
    CLASS_FETCH_SELF = 1,
    CLASS_FETCH_PARENT = 2,
    CLASS_FETCH_STATIC = 3,
    CLASS_FETCH_AUTO = 4,
    CLASS_FETCH_INTERFACE = 5,
    CLASS_FETCH_TRAIT = 6,
    CLASS_FETCH_MASK = 0xF,
    CLASS_FETCH_NO_AUTOLOAD = 0x80,
    CLASS_FETCH_SILENT = 0x100,
    CLASS_FETCH_EXCEPTION = 0x200,
};
enum vorn_constant_lookup : uint32_t { CONSTANT_UNQUALIFIED = 0x10, CONSTANT_IN_NAMESPACE = 0x100 };

using vorn_user_opcode_handler = int (*)(vorn_execute_data* frame);
enum vorn_user_opcode_action : int {
    VORN_USER_OPCODE_CONTINUE = 0,
    VORN_USER_OPCODE_RETURN = 1,
    VORN_USER_OPCODE_DISPATCH = 2,
    VORN_USER_OPCODE_ENTER = 3,
    VORN_USER_OPCODE_LEAVE = 4,
    VORN_USER_OPCODE_DISPATCH_TO = 0x100, // plus an opcode
};

extern "C" {

// Extensions may set these hooks, to run frames of script code or of native functions, and to hear of interrupts.
extern void (*vorn_execute_ex)(vorn_execute_data* frame);
extern void (*vorn_execute_internal)(vorn_execute_data* frame, vval* return_value); // null: the handler is called
extern void (*vorn_interrupt_function)(vorn_execute_data* frame);

// These are what the first two hooks do by default: they run a frame that the caller has prepared.
void execute_ex(vorn_execute_data* frame);
void execute_internal(vorn_execute_data* frame, vval* return_value);

// Runs the compiled code of a file or an eval, which stays the caller's, as does the value that it returns;
// return_value may be null. Nothing is run while an exception is pending, and one may be pending afterwards.
void vorn_execute(vorn_op_array* op_array, vval* return_value);

// These start and end the machine, tell its kind, and choose the handlers of instructions. They cannot fail.
void vorn_vm_setup();
void vorn_vm_teardown();
int vorn_vm_kind();
void vorn_vm_set_opcode_handler(vorn_op* op);
void vorn_vm_set_opcode_handler_ex(vorn_op* op, uint32_t op1_info, uint32_t op2_info, uint32_t res_info);
void vorn_vm_set_handlers(vorn_op_array* code); // of finished code, where one handler may serve several instructions

// Runs the frame's current instruction. It returns 0 when the same frame goes on, 1 when a call was entered, 2 when the
// frame was left, and -1 when this run of the executor has ended.
int vorn_vm_call_opcode_handler(vorn_execute_data* frame);

// These set and get an extension's handler for an opcode (null: none), which returns a vorn_user_opcode_action. Setting
// fails only for VORN_USER_OPCODE itself.
int vorn_set_user_opcode_handler(uint8_t opcode, vorn_user_opcode_handler handler);
vorn_user_opcode_handler vorn_get_user_opcode_handler(uint8_t opcode);

// For code caches and debuggers: these turn an instruction's handler into a number that other processes understand and
// back, and return the machine's own handler and its halting instruction.
void vorn_serialize_opcode_handler(vorn_op* op);
void vorn_deserialize_opcode_handler(vorn_op* op);
const void* vorn_get_opcode_handler_func(const vorn_op* op);
const vorn_op* vorn_get_halt_op();

// These return the borrowed cell of an operand (null if it is unused) or of a variable. For a temporary, *release is
// set to the cell, and whoever consumes the operand releases it; otherwise it is null.
vval* vorn_get_vval_ptr(const vorn_op* op, int kind, uint32_t operand, vorn_execute_data* frame, vval** release);
vval* vorn_get_compiled_variable_value(vorn_execute_data* frame, uint32_t offset);

// These start and end the stack of frames. Extending it opens a page and returns size bytes of it, for a frame.
void vorn_vm_stack_init();
void vorn_vm_stack_init_ex(size_t page_size);
void vorn_vm_stack_destroy();
void* vorn_vm_stack_extend(size_t size);

// These prepare a pushed frame to run a function, the code of a file, or whichever of the two it has. The frame borrows
// the code and the result cell, which may be null.
void vorn_init_func_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, vval* return_value);
void vorn_init_code_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, vval* return_value);
void vorn_init_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, vval* return_value);

// These release what a frame or a function leaves behind. The last takes over the table, and keeps it for reuse.
void vorn_free_compiled_variables(vorn_execute_data* frame);
void vorn_free_run_time_cache(void** cache);
void vorn_forget_findings(); // those about classes, kept beside the run-time caches
void vorn_clean_and_cache_symbol_table(vorn_array* table);
// Releases what is in hand at an instruction of a frame that won't go on there; catch_op_num 0: all of it.
void vorn_cleanup_unfinished_execution(vorn_execute_data* frame, uint32_t op_num, uint32_t catch_op_num);

// Returns the borrowed table of the variables of the innermost script code, which is built if necessary, or null when
// none runs.
vorn_array* vorn_rebuild_symbol_table();

// These move the variables from the frame's symbol table into its slots, and back.
void vorn_attach_symbol_table(vorn_execute_data* frame);
void vorn_detach_symbol_table(vorn_execute_data* frame);

// These set a variable of the innermost script code and take over the value. They return FAILURE, and the value stays
// the caller's, when none runs, or when a function has neither that variable nor a symbol table and force is 0.
int vorn_set_local_var(vorn_string* name, vval* value, int force);
int vorn_set_local_var_str(const char* name, size_t length, vval* value, int force);

// Unsets a global variable. It returns FAILURE when there is none of that name.
int vorn_delete_global_variable(vorn_string* name);

// These call a function; the arguments stay the caller's. SUCCESS means that it was entered, so look for a pending
// exception afterwards. They return FAILURE when it cannot be called or an exception is pending already. The result is
// the caller's, and undefined after a failure or an exception. The cache may be null.
int vorn_call_function(vorn_fcall_info* call, vorn_fcall_info_cache* cache);
int _call_user_function_ex(vval* object, vval* function_name, vval* retval, uint32_t param_count, vval* params,
                           bool no_separation);

// These return a class, which the class table owns, or null without a report. The key is the name in lower case, or
// null. An autoloader may run and throw.
vorn_class_entry* vorn_lookup_class(vorn_string* name);
vorn_class_entry* vorn_lookup_class_ex(vorn_string* name, const vval* key, int use_autoload);

// The same with vorn_class_fetch flags; the first understands self, parent and static. A missing class is a fatal
// error, or null with an Error under CLASS_FETCH_EXCEPTION, or only null under CLASS_FETCH_SILENT and
// CLASS_FETCH_NO_AUTOLOAD.
vorn_class_entry* vorn_fetch_class(vorn_string* name, uint32_t flags);
vorn_class_entry* vorn_fetch_class_by_name(vorn_string* name, const vval* key, uint32_t flags);

// These replace a constant expression in the cell by its value, and leave other values alone. On FAILURE an exception
// is pending and the expression stays.
int vval_update_constant(vval* value);
int vval_update_constant_ex(vval* value, vorn_class_entry* scope);

// Deals with a constant that does not exist. An unqualified name gives a warning and replaces the value in `result` as
// a string. For other names, or when the error handler throws, it returns FAILURE with an exception pending.
int vorn_use_undefined_constant(vorn_string* name, uint32_t flags, vval* result);

// Reads container[index] into the result, which is the caller's. What is missing is reported as in a script.
void vorn_fetch_dimension_const(vval* result, vval* container, vval* index, int mode); // FETCH_R or FETCH_IS

// These compile and run code; the description serves as its file name. With a result cell the code is an expression,
// whose value is the caller's. They return FAILURE, and leave the cell alone, when it does not compile. An exception
// stays pending, unless handle_exceptions has it reported as uncaught, which is a FAILURE as well.
int vorn_eval_string(const char* code, vval* result, const char* description);
int vorn_eval_stringl(const char* code, size_t length, vval* result, const char* description);
int vorn_eval_string_ex(const char* code, vval* result, const char* description, int handle_exceptions);
int vorn_eval_stringl_ex(const char* code, size_t length, vval* result, const char* description, int handle_exceptions);

// These start the time limit (0 seconds: none), stop it, and end the request with the fatal error that it is exceeded.
void vorn_set_timeout(int64_t seconds, int install);
void vorn_unset_timeout();
[[noreturn]] void vorn_timeout(int unused);

// Calls a body again, which then goes on with the next of its items, for as long as a fatal error leaves it. Once the
// time limit is exceeded there, the other items get no script code called, or each could take that long. Returns
// whether there was no such error.
bool vorn_run_to_end(void (*body)());

// These tell what is running. Names, classes and objects are borrowed, and null when there is none; the line is then 0,
// and get_active_class_name gives the empty text.
bool vorn_is_executing();
const char* vorn_get_executed_filename(); // "[no active file]" without one
vorn_string* vorn_get_executed_filename_ex();
uint32_t vorn_get_executed_lineno();
vorn_class_entry* vorn_get_executed_scope();
vorn_class_entry* vorn_get_called_scope(vorn_execute_data* frame);
vorn_object* vorn_get_this_object(vorn_execute_data* frame);
const char* get_active_function_name();
const char* get_active_class_name(const char** separator);

// Returns FAILURE after a warning if the running native function was called through a variable or as a callback.
int vorn_forbid_dynamic_call(const char* function_name);

// The engine calls these as each request starts and ends.
void vorn_executor_activate();
void vorn_call_shutdown_destructors();
void vorn_executor_deactivate();
}
