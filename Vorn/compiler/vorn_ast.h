// The syntax tree: what the grammar builds and the compiler reads.
//
// Nodes lie in the arena of the running compile and die with it; only the values in them are counted. A constant
// expression that outlives its compile is copied into one block (vorn_ast_ref).
#pragma once

#include "Vorn/base/vorn_string.h"

// 0-63 no children, 64-70 records of their own, 128-255 lists, from 256 on: number of children << 8.
enum vorn_ast_kind : uint16_t {
    VORN_AST_MAGIC_CONST = 0,      // magic constant; attribute = the keyword's token number (370-376, 389)
    VORN_AST_TYPE = 1,             // type keyword; attribute 7 array, 17 callable, plus 0x100 when nullable
    VORN_AST_SCOPE_CLASS_NAME = 2, // the scope's class name, for __CLASS__ in a constant expression
    VORN_AST_VVAL = 64, // value leaf (vorn_ast_vval): number, string, name or identifier; on names the attribute is 0
                        // fully qualified, 1 unqualified or qualified, 2 namespace-relative
    VORN_AST_RESOLVED_CONSTANT = 65,    // constant leaf (vorn_ast_vval): name string; attribute = lookup flags
    VORN_AST_VNODE = 66,                // compiled-operand leaf (vorn_ast_vnode)
    VORN_AST_FUNCTION_DECLARATION = 67, // function declaration (vorn_ast_decl): parameters, none, body, return type
    VORN_AST_CLOSURE = 68,            // closure (vorn_ast_decl, named "{closure}"): parameters, uses, body, return type
    VORN_AST_METHOD_DECLARATION = 69, // method declaration (vorn_ast_decl): parameters, none, body or none, return type
    VORN_AST_CLASS_DECLARATION =
        70, // class, interface, trait or anonymous class (vorn_ast_decl): parent, interfaces, members, none
    VORN_AST_ARGUMENT_LIST = 128, // call arguments
    VORN_AST_ARRAY = 129, // array literal or destructuring pattern of ARRAY_PAIR elements or none; attribute 1 list(),
                          // 2 array(), 3 []
    VORN_AST_ENCAPS_LIST = 130,           // parts of an interpolated string
    VORN_AST_EXPR_LIST = 131,             // comma-separated expressions of a for header
    VORN_AST_STATEMENT_LIST = 132,        // statements; also the elements of global, static, unset and echo statements
    VORN_AST_IF_STMT = 133,               // if statement: IF_BRANCH elements
    VORN_AST_CASE_LIST = 134,             // switch body: CASE elements
    VORN_AST_CATCH_LIST = 135,            // CATCH elements
    VORN_AST_PARAMETER_LIST = 136,        // PARAMETER elements
    VORN_AST_LEXICAL_VAR_LIST = 137,      // closure use list: name leaves, attribute 1 on a leaf = by reference
    VORN_AST_PROPERTY_LIST = 138,         // property group: PROPERTY_ELEMENT elements; attribute = member modifiers
    VORN_AST_CONST_LIST = 139,            // const statement or declare directives: CONST_ELEMENT elements
    VORN_AST_CLASS_CONST_LIST = 140,      // class constant group: CONST_ELEMENT elements; attribute = member modifiers
    VORN_AST_NAME_LIST = 141,             // class names
    VORN_AST_TRAIT_ADAPTATION_LIST = 142, // TRAIT_PRECEDENCE and TRAIT_ALIAS elements
    VORN_AST_USE_LIST = 143,              // USE_DECLARATION elements; attribute = use type
    VORN_AST_VARIABLE = 256,              // name or expression
    VORN_AST_CONSTANT = 257,              // name
    VORN_AST_UNPACK = 258,                // expression
    VORN_AST_UNARY_PLUS = 259,            // expression
    VORN_AST_UNARY_MINUS = 260,           // expression
    VORN_AST_CAST =
        261, // expression; attribute = target type (1 null, 4 int, 5 double, 6 string, 7 array, 8 object, 16 bool)
    VORN_AST_EMPTY = 262,     // expression
    VORN_AST_ISSET = 263,     // variable
    VORN_AST_SILENCE = 264,   // expression
    VORN_AST_BACKTICKS = 265, // string leaf or ENCAPS_LIST
    VORN_AST_CLONE = 266,     // expression
    VORN_AST_EXIT = 267,      // expression or none
    VORN_AST_PRINT = 268,     // expression
    VORN_AST_INCLUDE_OR_EVAL =
        269,                      // expression; attribute 1 eval, 2 include, 4 include_once, 8 require, 16 require_once
    VORN_AST_UNARY_OP = 270,      // expression; attribute = opcode 13 (not) or 12 (bitwise not)
    VORN_AST_PRE_INC = 271,       // variable
    VORN_AST_PRE_DEC = 272,       // variable
    VORN_AST_POST_INC = 273,      // variable
    VORN_AST_POST_DEC = 274,      // variable
    VORN_AST_YIELD_FROM = 275,    // expression
    VORN_AST_GLOBAL = 276,        // VARIABLE
    VORN_AST_UNSET = 277,         // variable
    VORN_AST_RETURN = 278,        // expression or none
    VORN_AST_LABEL = 279,         // label name
    VORN_AST_REFERENCE = 280,     // variable
    VORN_AST_HALT_COMPILER = 281, // leaf holding the byte offset after the statement
    VORN_AST_ECHO = 282,          // expression or inline-text leaf
    VORN_AST_THROW = 283,         // expression
    VORN_AST_GOTO = 284,          // label name
    VORN_AST_BREAK = 285,         // depth expression or none
    VORN_AST_CONTINUE = 286,      // depth expression or none
    VORN_AST_DIM = 512,           // container, index or none
    VORN_AST_OBJ_PROP = 513,      // object, property name
    VORN_AST_STATIC_PROP = 514,   // class, property name
    VORN_AST_CALL = 515,          // name or callable expression, ARGUMENT_LIST
    VORN_AST_CLASS_CONST = 516,   // class, constant name
    VORN_AST_ASSIGN = 517,        // target, value
    VORN_AST_ASSIGN_REF = 518,    // target, source
    VORN_AST_COMPOUND_ASSIGN = 519,        // target, value; attribute = opcode (23-33, 167)
    VORN_AST_BINARY_OP = 520,              // left, right; attribute = opcode (1-11, 14-20, 166, 170)
    VORN_AST_GREATER = 521,                // left, right
    VORN_AST_GREATER_EQUAL = 522,          // left, right
    VORN_AST_BOOLEAN_AND = 523,            // left, right
    VORN_AST_BOOLEAN_OR = 524,             // left, right
    VORN_AST_ARRAY_PAIR = 525,             // value, key or none; attribute 1 = by reference
    VORN_AST_NEW = 526,                    // class (name, expression or CLASS_DECLARATION), ARGUMENT_LIST
    VORN_AST_INSTANCEOF = 527,             // expression, class
    VORN_AST_YIELD = 528,                  // value or none, key or none
    VORN_AST_COALESCE = 529,               // left, right
    VORN_AST_STATIC_VAR = 530,             // name, default or none
    VORN_AST_WHILE = 531,                  // condition, body
    VORN_AST_DO_WHILE = 532,               // body, condition
    VORN_AST_IF_BRANCH = 533,              // condition or none (else), statement
    VORN_AST_SWITCH = 534,                 // subject, CASE_LIST
    VORN_AST_CASE = 535,                   // value or none (default), statements
    VORN_AST_DECLARE = 536,                // CONST_LIST, statement or none
    VORN_AST_TRAIT_USE = 537,              // NAME_LIST, TRAIT_ADAPTATION_LIST or none
    VORN_AST_TRAIT_PRECEDENCE = 538,       // method reference, NAME_LIST
    VORN_AST_TRAIT_METHOD_REFERENCE = 539, // class name or none, method name
    VORN_AST_NAMESPACE = 540,              // name or none, statements or none
    VORN_AST_USE_DECLARATION = 541,        // name, alias or none; attribute = use type in mixed groups
    VORN_AST_TRAIT_ALIAS = 542,            // method reference, alias or none; attribute = member modifiers
    VORN_AST_GROUP_USE = 543,              // prefix, USE_LIST; attribute = use type
    VORN_AST_METHOD_CALL = 768,            // object, method name, ARGUMENT_LIST
    VORN_AST_STATIC_CALL = 769,            // class, method name, ARGUMENT_LIST
    VORN_AST_CONDITIONAL = 770,            // condition, true value or none, false value
    VORN_AST_TRY = 771,                    // statements, CATCH_LIST, finally statements or none
    VORN_AST_CATCH = 772,                  // NAME_LIST, variable name, statements
    VORN_AST_PARAMETER = 773,              // type or none, name, default or none; attribute 1 by reference, 2 variadic
    VORN_AST_PROPERTY_ELEMENT = 774,       // name, default or none, doc-comment leaf or none
    VORN_AST_CONST_ELEMENT = 775,          // name, value, doc-comment leaf or none
    VORN_AST_FOR = 1024,                   // init, condition, step (EXPR_LIST or none each), body
    VORN_AST_FOREACH = 1025,               // subject, value target, key target or none, body
};

// Attributes that have no other name.
enum vorn_ast_attr : uint16_t {
    AST_BY_REFERENCE = 1, // parameter, array element, closure variable
    AST_VARIADIC = 2,     // parameter
    AST_ARRAY_LIST = 1,   // list(…)
    AST_ARRAY_LONG = 2,   // array(…)
    AST_ARRAY_SHORT = 3,  // […]
    AST_NULLABLE = 0x100, // type
    AST_DIM_IS = 1,       // element left of "??" in a constant expression: may be missing
};

struct vorn_ast {
    uint16_t kind;
    uint16_t attr;
    uint32_t lineno;
    vorn_ast* child[]; // any may be null
};

struct vorn_ast_list {
    uint16_t kind;
    uint16_t attr;
    uint32_t lineno;
    uint32_t children;
    vorn_ast* child[];
};

struct vorn_ast_vval { // the line lies in the value's auxiliary word
    uint16_t kind;
    uint16_t attr;
    vval val;
};

// An operand while compiling: a number, or a constant that becomes a literal when an instruction takes it.
struct vnode {
    uint8_t op_type; // operand_kind
    uint8_t flag;
    union {
        uint32_t num;
        vval constant;
    };
};

struct vorn_ast_vnode {
    uint16_t kind;
    uint16_t attr;
    uint32_t lineno;
    vnode node;
};

struct vorn_ast_decl {
    uint16_t kind;
    uint16_t attr;
    uint32_t start_lineno;
    uint32_t end_lineno;
    uint32_t flags;
    const unsigned char* lex_pos; // the scanner's place when the node was made
    vorn_string* doc_comment;
    vorn_string* name;
    vorn_ast* child[4];
};

struct vorn_ast_ref { // the copied tree follows
    vorn_refcounted gc;

    vorn_ast* tree() { return reinterpret_cast<vorn_ast*>(this + 1); }
};

// Pages in request memory, freed all together.
struct vorn_arena {
    char* ptr; // next free byte
    char* end;
    vorn_arena* prev;
};

// These tell the form of a node from its kind. Only plain nodes, which are neither special nor lists, have a child
// count.
inline bool vorn_ast_is_special(const vorn_ast* ast) { return ast->kind >= VORN_AST_VVAL && ast->kind < 128; }
inline bool vorn_ast_is_list(const vorn_ast* ast) { return ast->kind & 0x80; }
inline uint32_t vorn_ast_child_count(const vorn_ast* ast) { return ast->kind >> 8; }

// These view a node as the record that its kind has, which they do not check. Values and strings are borrowed.
inline vorn_ast_list* vorn_ast_as_list(vorn_ast* ast) { return reinterpret_cast<vorn_ast_list*>(ast); }
inline vorn_ast_decl* vorn_ast_as_decl(vorn_ast* ast) { return reinterpret_cast<vorn_ast_decl*>(ast); }
inline vval* vorn_ast_get_vval(vorn_ast* ast) { return &reinterpret_cast<vorn_ast_vval*>(ast)->val; }
inline vorn_string* vorn_ast_get_str(vorn_ast* ast) { return vorn_ast_get_vval(ast)->str; }
inline uint32_t vorn_ast_get_lineno(vorn_ast* ast) {
    return ast->kind == VORN_AST_VVAL || ast->kind == VORN_AST_RESOLVED_CONSTANT ? vorn_ast_get_vval(ast)->aux
                                                                                 : ast->lineno;
}

extern "C" {

extern void (*vorn_ast_process)(vorn_ast* root); // null: not called

// The first returns an arena whose first page has `size` bytes. The caller frees it with the second, and with it all
// that was allocated there.
vorn_arena* vorn_arena_create(size_t size);
void vorn_arena_destroy(vorn_arena* arena);

// Returns memory that the arena owns, aligned to 8 bytes and not cleared. It updates *arena when it adds a page.
void* vorn_arena_alloc(vorn_arena** arena, size_t size);

// These make a node or a list in the arena of the running compile. The children, which may be null, become part of it.
vorn_ast* vorn_ast_create_0(uint16_t kind);
vorn_ast* vorn_ast_create_1(uint16_t kind, vorn_ast* child);
vorn_ast* vorn_ast_create_2(uint16_t kind, vorn_ast* child1, vorn_ast* child2);
vorn_ast* vorn_ast_create_3(uint16_t kind, vorn_ast* child1, vorn_ast* child2, vorn_ast* child3);
vorn_ast* vorn_ast_create_4(uint16_t kind, vorn_ast* child1, vorn_ast* child2, vorn_ast* child3, vorn_ast* child4);
vorn_ast* vorn_ast_create_list_0(uint16_t kind);
vorn_ast* vorn_ast_create_list_1(uint16_t kind, vorn_ast* child);
vorn_ast* vorn_ast_create_list_2(uint16_t kind, vorn_ast* child1, vorn_ast* child2);

// Appends the child and returns the list, which may have moved: use only the result from then on.
vorn_ast* vorn_ast_list_add(vorn_ast* list, vorn_ast* child);

// These make a leaf, which takes over the value or the string.
vorn_ast* vorn_ast_create_vval(vval* value);
vorn_ast* vorn_ast_create_vval_ex(vval* value, uint16_t attr);
vorn_ast* vorn_ast_create_vval_with_lineno(vval* value, uint32_t lineno);
vorn_ast* vorn_ast_create_vval_from_str(vorn_string* text);
vorn_ast* vorn_ast_create_vval_from_long(int64_t number);
vorn_ast* vorn_ast_create_constant(vorn_string* name, uint16_t flags);

// Makes a leaf with a copy of an operand that has been compiled already.
vorn_ast* vorn_ast_create_vnode(vnode* node);

// Makes the node of a function or a class, which ends on the current line. It takes over the doc comment and the name.
vorn_ast* vorn_ast_create_decl(uint16_t kind, uint32_t flags, uint32_t start_lineno, vorn_string* doc_comment,
                               vorn_string* name, vorn_ast* child0, vorn_ast* child1, vorn_ast* child2,
                               vorn_ast* child3);

// Copies a constant expression out of the arena into one counted block, which is the caller's.
vorn_ast_ref* vorn_ast_copy(vorn_ast* tree);

// The first releases the values in a tree, whose nodes stay in the arena. The second frees a copy whose count has
// reached zero.
void vorn_ast_destroy(vorn_ast* tree);
void vorn_ast_ref_destroy(vorn_ast_ref* ref);

// Calls the function with the place of each direct child, which may hold null. Leaves and declarations are skipped.
void vorn_ast_apply(vorn_ast* ast, void (*function)(vorn_ast** child));

// Computes a constant expression as seen from the class `scope`; an autoloader may run. The result is the caller's. On
// FAILURE an exception is pending.
int vorn_ast_evaluate(vval* result, vorn_ast* tree, vorn_class_entry* scope);

// Returns the tree as source text between the prefix and the suffix. The string is the caller's.
vorn_string* vorn_ast_export(const char* prefix, vorn_ast* tree, const char* suffix);
}
