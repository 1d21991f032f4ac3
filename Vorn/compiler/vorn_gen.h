// What the files of the compiler share: the op array that is being written, its instructions, literals and variables,
// names, values known while compiling, jumps, and the entry points of code generation.
//
// Whatever is wrong with a script is an E_COMPILE_ERROR, which leaves the compile by a long jump, unless a function
// says otherwise. Instructions are written into compiler_globals.active_op_array. Operands: vnode (vorn_ast.h).
#pragma once

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_operators.h"
#include "Vorn/vm/frame.h" // vm_frame_size: what a call needs
#include "vorn_compile.h"

inline vnode vorn_no_operand() { return {}; }
inline vnode vorn_constant_operand(const vval& value) { // takes over the value's holder
    vnode node;
    node.op_type = OPERAND_CONST;
    node.flag = 0;
    node.constant = value;
    return node;
}
inline vnode vorn_string_operand(vorn_string* text) { // the same
    vval value{};
    value.set_string(text);
    return vorn_constant_operand(value);
}
inline vnode vorn_long_operand(int64_t number) {
    vval value{};
    value.set_long(number);
    return vorn_constant_operand(value);
}
inline bool vorn_is_temporary(const vnode* node) { return node->op_type & OPERAND_TMPVAR; }

// The operand in a field of an instruction; a constant becomes a literal, which takes over its holder.
void vorn_set_operand(uint32_t* field, uint8_t* type, const vnode* node);
inline void vorn_set_op1(vorn_op* op, const vnode* node) { vorn_set_operand(&op->op1, &op->op1_type, node); }
inline void vorn_set_op2(vorn_op* op, const vnode* node) { vorn_set_operand(&op->op2, &op->op2_type, node); }
inline void vorn_set_result(vorn_op* op, const vnode* node) { vorn_set_operand(&op->result, &op->result_type, node); }

void vorn_enter_op_array_context(vorn_op_array_context* saved);
void vorn_leave_op_array_context(const vorn_op_array_context* saved);
void vorn_enter_file_context(vorn_file_context* saved);
void vorn_leave_file_context(const vorn_file_context* saved);
void vorn_register_seen_symbol(vorn_string* name, uint32_t kind); // vorn_symbol_kind

// What the grammar's actions call.
void vorn_stop_lexing();
bool vorn_handle_encoding_declaration(vorn_ast* directives); // false: an exception is pending
void vorn_negate_numeric_index(vval* index);
vorn_ast* vorn_append_name_segment(vorn_ast* left, vorn_ast* right); // the left leaf, now "left\right"
uint32_t vorn_add_class_modifier(uint32_t flags, uint32_t added);    // 0: an exception is pending
uint32_t vorn_add_member_modifier(uint32_t flags, uint32_t added);   // the same

uint32_t vorn_lookup_compiled_variable(vorn_op_array* op_array, vorn_string* name); // frame offset; added when new
inline uint32_t vorn_new_temporary() { return compiler_globals.active_op_array->temp_count++; }
inline uint32_t vorn_new_cache_slot(uint32_t size = 8) { // 16: class and member
    uint32_t offset = compiler_globals.active_op_array->cache_size;
    compiler_globals.active_op_array->cache_size += size;
    return offset;
}

// Each gives the index of the (first) literal. Values move in; names are copied: the caller keeps its holder.
uint32_t vorn_literal_add(vorn_op_array* op_array, vval* value);
uint32_t vorn_literal_add_string(vorn_op_array* op_array, vorn_string* text); // text moves in
void vorn_literal_delete(vorn_op_array* op_array, uint32_t index);
uint32_t vorn_literal_add_name_pair(vorn_op_array* op_array, vorn_string* name); // name, lower case
uint32_t vorn_literal_add_ns_function_name(vorn_op_array* op_array,
                                           vorn_string* name); // and the last part's lower case
uint32_t vorn_literal_add_constant_name(vorn_op_array* op_array, vorn_string* name, bool unqualified);

inline uint32_t vorn_next_number() { return compiler_globals.active_op_array->op_count; } // of the next instruction

// An empty instruction to fill in by hand. Instruction pointers last until the next instruction is taken.
vorn_op* vorn_next_instruction(vorn_op_array* op_array);
// Complete ones. A result node, if given, becomes a new VAR (or TMP) that the instruction writes.
vorn_op* vorn_emit_instruction(vnode* result, uint8_t opcode, const vnode* op1, const vnode* op2);
vorn_op* vorn_emit_instruction_tmp(vnode* result, uint8_t opcode, const vnode* op1, const vnode* op2);
void vorn_make_result(vorn_op* op, vnode* result, uint8_t kind); // a new VAR or TMP for both

// Complete instructions with a VAR result that wait on the delayed-instruction stack until they are flushed.
inline uint32_t vorn_delayed_mark() { return vorn_stack_count(&compiler_globals.delayed_oplines_stack); }
vorn_op* vorn_delay_instruction(vnode* result, uint8_t opcode, const vnode* op1, const vnode* op2);
vorn_op* vorn_flush_delayed_instructions(uint32_t mark); // the last one appended, or null

void vorn_free_unused_result(vnode* operand); // an expression statement's value

// For debuggers; the …_if_wanted forms only under VORN_COMPILE_EXTENDED_INFO.
void vorn_emit_ext_statement();
void vorn_emit_ext_call_begin();
void vorn_emit_ext_call_end();
inline bool vorn_wants_extended_info() { return compiler_globals.compiler_options & VORN_COMPILE_EXTENDED_INFO; }
inline void vorn_emit_ext_statement_if_wanted() {
    if (vorn_wants_extended_info()) vorn_emit_ext_statement();
}
inline void vorn_emit_ext_call_begin_if_wanted() {
    if (vorn_wants_extended_info()) vorn_emit_ext_call_begin();
}
inline void vorn_emit_ext_call_end_if_wanted() {
    if (vorn_wants_extended_info()) vorn_emit_ext_call_end();
}

// Live ranges: where a temporary holds a value that must be freed if control leaves early.
uint32_t vorn_live_range_open(vorn_op_array* op_array, uint32_t start); // its index
void vorn_live_range_close(vorn_op_array* op_array, uint32_t index, uint32_t end, vorn_live_kind kind,
                           uint32_t temporary);
void vorn_live_range_check(vorn_op* op); // for instructions filled in by hand that consume a temporary; the last one
void vorn_live_range_until_here(const vnode* value); // for one that gets a range of its own from the next instruction

bool vorn_is_smart_branch(const vorn_op* op); // can its handler take the following JMPZ or JMPNZ along?
void vorn_adjust_fetch_opcode(vorn_op* op, vnode* result, int mode); // a read fetch into the form of vorn_fetch_mode
void vorn_emit_rope_part(vnode* result, uint32_t number, vnode* part);
void vorn_emit_return_type_check(vnode* value, vorn_arg_info* return_info, bool implicit); // value null: none
void vorn_emit_final_return(bool return_one);
void vorn_mark_generator();

bool vorn_is_this_name(const vorn_ast* name);       // the leaf "this"
inline bool vorn_is_variable(const vorn_ast* ast) { // names a place: variable, element, property, or a call
    switch (ast->kind) {
    case VORN_AST_VARIABLE:
    case VORN_AST_DIM:
    case VORN_AST_OBJ_PROP:
    case VORN_AST_STATIC_PROP:
    case VORN_AST_CALL:
    case VORN_AST_METHOD_CALL:
    case VORN_AST_STATIC_CALL: return true;
    default: return false;
    }
}
inline bool vorn_is_call(const vorn_ast* ast) {
    return ast->kind == VORN_AST_CALL || ast->kind == VORN_AST_METHOD_CALL || ast->kind == VORN_AST_STATIC_CALL;
}
void vorn_check_writable(const vorn_ast* ast);
void vorn_separate_call_for_write(vnode* operand, const vorn_ast* ast, int mode);
bool vorn_try_compile_compiled_variable(vnode* result, vorn_ast* name); // name: the child of a VORN_AST_VARIABLE
bool vorn_list_has_by_reference_element(vorn_ast* pattern);
bool vorn_is_assign_to_self(vorn_ast* target, vorn_ast* value);
bool vorn_list_assigns_to(vorn_ast* pattern, vorn_ast* value);

// Calls whose target is known (vorn_known_calls.cpp; vorn_get_call_op as well).

bool vorn_bind_call_at_compile_time(vorn_ast* name, uint32_t arg_count); // writes VORN_INIT_FCALL if it answers true
// Calls of these functions as instructions; false: compile an ordinary call.
bool vorn_gen_inline_defined(vnode* result, vorn_ast_list* arguments);
bool vorn_gen_inline_func_num_args(vnode* result, vorn_ast_list* arguments);
bool vorn_gen_inline_func_get_args(vnode* result, vorn_ast_list* arguments);
bool vorn_gen_inline_array_slice(vnode* result, vorn_ast_list* arguments);

// Names (vorn_names.cpp); the strings that these return are the caller's.

enum vorn_name_form : uint16_t {
    NAME_FULLY_QUALIFIED = 0,
    NAME_PLAIN = 1,
    NAME_RELATIVE = 2
}; // attribute of name leaves

int vorn_class_name_node_fetch_kind(vorn_ast* name); // 0 by name, 1 self, 2 parent, 3 static
void vorn_check_class_fetch_in_scope(int fetch_kind);
vorn_string* vorn_qualify_class_name(vorn_string* name, uint16_t form);
vorn_string* vorn_qualify_class_name_node(vorn_ast* name);
vorn_string* vorn_qualify_function_name(vorn_string* name, uint16_t form, bool* fully_qualified);
vorn_string* vorn_qualify_constant_name(vorn_string* name, uint16_t form, bool* fully_qualified);
bool vorn_gen_function_name_operand(vnode* result, vorn_ast* name); // true: falls back to the global one at run time
vorn_string* vorn_join_names(const char* a, size_t a_length, const char* b, size_t b_length);
vorn_string* vorn_prefix_with_namespace(vorn_string* name);
void vorn_intern_leaf(vval* value); // a string in a tree, in its place

void vorn_gen_use(vorn_ast* ast);
void vorn_gen_group_use(vorn_ast* ast);
void vorn_reset_import_tables();
void vorn_end_namespace();
void vorn_check_namespace_code();
bool vorn_is_first_statement(vorn_ast* statement); // of the file, declare statements aside

vorn_string* vorn_build_runtime_definition_key(vorn_string* lower_name, const unsigned char* lex_pos);
void vorn_do_early_binding(); // of the declaration that was written last

struct vorn_constant;

vorn_constant* vorn_lookup_reserved_constant(const char* name, size_t length); // true, false, null
bool vorn_try_eval_constant(vval* value, vorn_string* name, bool fully_qualified);
bool vorn_try_eval_class_constant(vval* value, vorn_string* class_name, vorn_string* name);
bool vorn_try_resolve_class_name_constant(vval* value, vorn_ast* class_name, vorn_ast* name, bool constant_context);
bool vorn_try_fold_class_constant(vval* value, vorn_ast* ast); // both children are folded
bool vorn_try_eval_magic_constant(vval* value, vorn_ast* ast);

void vorn_gen_constant(vnode* result, vorn_ast* ast);
void vorn_gen_class_constant(vnode* result, vorn_ast* ast);
void vorn_gen_magic_constant(vnode* result, vorn_ast* ast);
void vorn_gen_halt_compiler(vorn_ast* ast);

// False: left to run time, because it would report or throw. The operands stay the caller's. The result may be op1 when
// two strings are joined, which then grows in its place.
bool vorn_try_fold_binary(vval* result, uint8_t opcode, vval* op1, vval* op2);
bool vorn_try_fold_unary(vval* result, uint8_t opcode, vval* op1);
bool vorn_try_fold_sign(vval* result, uint16_t ast_kind, vval* op1);           // VORN_AST_UNARY_PLUS, …_MINUS
void vorn_fold_greater(vval* result, uint16_t ast_kind, vval* op1, vval* op2); // VORN_AST_GREATER, …_EQUAL
bool vorn_binary_op_produces_numeric_string_error(uint8_t opcode, vval* op1, vval* op2);

bool vorn_try_eval_array(vval* value, vorn_ast* ast);
void vorn_fold_constant_expression(vorn_ast** ast);
void vorn_gen_constant_expression(vorn_ast** ast);
void vorn_constant_expression_to_value(vval* value, vorn_ast* ast); // the node is spent afterwards

// Whoever recurses along a tree asks on the way: an error ends the compile before the machine's stack does.
void vorn_check_nesting();

// Targets are instruction numbers, 0 while unknown. Each gives the jump's own number.
uint32_t vorn_emit_jump(uint32_t target);
uint32_t vorn_emit_conditional_jump(uint8_t opcode, const vnode* condition, uint32_t target); // JMPZ, JMPNZ
void vorn_update_jump_target(uint32_t jump, uint32_t target);
inline void vorn_update_jump_target_to_next(uint32_t jump) { vorn_update_jump_target(jump, vorn_next_number()); }

// Entry of compiler_globals.loop_var_stack: what leaving a construct early has to do.
struct vorn_loop_var {
    uint8_t opcode; // FE_FREE or FREE: frees the variable. NOP: nothing to free. FAST_CALL: a finally block is pending.
                    // DISCARD_EXCEPTION: inside a finally block. RETURN: the function's body begins here.
    uint8_t var_type;
    uint32_t var_num; // temporary
    union {
        uint32_t try_catch_offset; // FAST_CALL
        uint32_t live_range;       // loops
    };
};
// Loop or switch, kept until the finishing pass. Indexes last, pointers only until the next one is made.
struct vorn_loop_element {
    int32_t start; // where its variable starts to live; −1: it has none
    uint32_t continue_target;
    uint32_t break_target;
    int32_t parent; // −1: none
    bool is_switch;
};
struct vorn_label {
    int32_t loop;
    uint32_t target;
};

// Around the code of a file or function: what leaves it leaves no loop outside it.
void vorn_begin_code();
void vorn_end_code();
vorn_loop_element* vorn_next_loop_element();
bool vorn_exit_loops(int64_t depth, const vnode* return_value); // null: none; false: there are fewer loops
bool vorn_exit_all_loops(const vnode* return_value);
void vorn_gen_break_continue(vorn_ast* ast);
void vorn_gen_label(vorn_ast* ast);
// In the finishing pass.
void vorn_resolve_goto(vorn_op_array* op_array, vorn_op* op);
uint32_t vorn_loop_target(const vorn_op* op);                    // of a VORN_PSEUDO_BREAK or …_CONTINUE
void vorn_report_at(vorn_op_array* op_array, const vorn_op* op); // the next error names this place

void vorn_gen_expr(vnode* result, vorn_ast* ast);
void vorn_gen_var(vnode* result, vorn_ast* ast, int mode);                 // vorn_fetch_mode
vorn_op* vorn_gen_var_delayed(vnode* result, vorn_ast* ast, int mode);     // null: nothing was delayed
void vorn_gen_class_ref(vnode* result, vorn_ast* ast, uint32_t flags);     // vorn_class_fetch
uint32_t vorn_gen_call_args(vorn_ast* arguments, vorn_function* function); // number of positional ones
bool vorn_gen_inline_builtin(vnode* result, vorn_string* lower_name, vorn_ast_list* arguments, vorn_function* function,
                             int mode); // false: compile an ordinary call
void vorn_gen_assign(vnode* result, vorn_ast* ast);
void vorn_gen_assign_ref(vnode* result, vorn_ast* ast);
void vorn_gen_compound_assign(vnode* result, vorn_ast* ast);
void vorn_gen_incdec(vnode* result, vorn_ast* ast);
void vorn_gen_list_assign(vnode* result, vorn_ast* pattern, vnode* value, uint16_t style);

void vorn_gen_statement(vorn_ast* ast);
void vorn_gen_top_statement(vorn_ast* ast);
void vorn_gen_return(vorn_ast* ast);
void vorn_gen_declare(vorn_ast* ast);
void vorn_gen_switch(vorn_ast* ast);
void vorn_gen_foreach(vorn_ast* ast);
void vorn_gen_try(vorn_ast* ast);

void vorn_gen_function_declaration(vnode* result, vorn_ast* ast);
void vorn_gen_class_declaration(vorn_ast* ast);
void vorn_gen_namespace(vorn_ast* ast);
void vorn_gen_type_name(vorn_ast* ast, vorn_arg_info* info, bool allow_null);
void vorn_gen_params(vorn_ast* params, vorn_ast* return_type);
void vorn_gen_property_declarations(vorn_ast* ast);
void vorn_gen_class_constant_declarations(vorn_ast* ast);
void vorn_gen_const_declarations(vorn_ast* ast);
void vorn_begin_method_declaration(vorn_op_array* op_array, vorn_string* name, bool has_body);
void vorn_gen_implements(vnode* class_operand, vorn_ast* names);
void vorn_gen_trait_use(vorn_ast* ast);

// Calls a hook of every engine extension that has it; flag: vorn_extension_flag.
struct vorn_extension;
void vorn_tell_extensions(uint32_t flag, void (*vorn_extension::*hook)(vorn_op_array*), vorn_op_array* op_array);

vorn_string* vorn_describe_op_array(const vorn_op_array* op_array, bool lines); // what vorn_dump_op_array writes
