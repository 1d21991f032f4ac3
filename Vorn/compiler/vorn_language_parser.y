// The grammar of the script language. Its actions build the syntax tree (vorn_ast.h) in the arena of the compile.
//
// The order of tokens and rules decides which tokens a syntax error lists as expected.
%define api.prefix {vorn}
%define api.pure full
%define api.token.prefix {VORN_}
%define parse.error custom
%initial-action { (void)yynerrs; } // newer compilers warn of a variable that is only counted up
%expect 0

%code top {
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_gen.h"
#include "vorn_language_scanner.h"

// Fatal errors jump out of the parser: its stack must end with the request.
#define YYMALLOC _emalloc
#define YYFREE _efree
}

%union {
    vorn_ast* ast;
    vorn_string* str;
    uint32_t num; // flags, or a line
}
%destructor { vorn_ast_destroy($$); } <ast>
%destructor { vorn_string_release_maybe($$); } <str>

%code {
static int vornlex(VORNSTYPE* value) { return vorn_lex_next_token(&value->ast); }
static void vornerror(const char* message);

template <class... Child> static vorn_ast* node(vorn_ast_kind kind, Child... child) {
    if constexpr (sizeof...(Child) == 0) return vorn_ast_create_0(kind);
    else if constexpr (sizeof...(Child) == 1) return vorn_ast_create_1(kind, child...);
    else if constexpr (sizeof...(Child) == 2) return vorn_ast_create_2(kind, child...);
    else if constexpr (sizeof...(Child) == 3) return vorn_ast_create_3(kind, child...);
    else return vorn_ast_create_4(kind, child...);
}
static vorn_ast* list(vorn_ast_kind kind) { return vorn_ast_create_list_0(kind); }
static vorn_ast* list(vorn_ast_kind kind, vorn_ast* child) { return vorn_ast_create_list_1(kind, child); }
static vorn_ast* add(vorn_ast* list, vorn_ast* child) { return vorn_ast_list_add(list, child); }
static vorn_ast* marked(vorn_ast* ast, uint32_t attr) {
    ast->attr = attr;
    return ast;
}
static vorn_ast* binary(uint8_t opcode, vorn_ast* left, vorn_ast* right) {
    return marked(node(VORN_AST_BINARY_OP, left, right), opcode);
}
static vorn_ast* compound(uint8_t opcode, vorn_ast* target, vorn_ast* value) {
    return marked(node(VORN_AST_COMPOUND_ASSIGN, target, value), opcode);
}
static vorn_ast* cast(uint8_t type, vorn_ast* value) { return marked(node(VORN_AST_CAST, value), type); }
static vorn_ast* include(int kind, vorn_ast* name) { return marked(node(VORN_AST_INCLUDE_OR_EVAL, name), kind); }
static vorn_ast* magic(int token) { return marked(node(VORN_AST_MAGIC_CONST), token); }

static vorn_ast* empty_string() {
    vval value;
    value.set_empty_string();
    return vorn_ast_create_vval(&value);
}
static vorn_ast* reserved_word() { // that was just scanned, as a name
    vval word;
    vorn_lex_tstring(&word);
    return vorn_ast_create_vval(&word);
}
// The one reserved word that the parser has to look past, since among the rules for traits it may begin a class name.
static vorn_ast* namespace_word() { return vorn_ast_create_vval_from_str(vorn_string_init("namespace")); }
static vorn_ast* comment_leaf(vorn_string* comment) {
    return comment ? vorn_ast_create_vval_from_str(comment) : nullptr;
}
static vorn_ast* without_trailing_comma(vorn_ast* elements) {
    vorn_ast_list* list = vorn_ast_as_list(elements);
    if (!list->child[list->children - 1]) --list->children;
    return elements;
}
static vorn_ast* generator(vorn_ast* yield) {
    compiler_globals.extra_fn_flags |= VORN_FN_GENERATOR;
    return yield;
}

// A function whose flags were collected while its body was read; those of the function around it come back.
static vorn_ast* function(vorn_ast_kind kind, uint32_t flags, uint32_t line, vorn_string* comment, vorn_string* name,
                          vorn_ast* parameters, vorn_ast* uses, vorn_ast* body, vorn_ast* type, uint32_t outer_flags) {
    compiler_globals.extra_fn_flags = outer_flags;
    return vorn_ast_create_decl(kind, flags, line, comment, name, parameters, uses, body, type);
}
static vorn_ast* closure(uint32_t flags, uint32_t line, vorn_string* comment, vorn_ast* parameters, vorn_ast* uses,
                         vorn_ast* body, vorn_ast* type, uint32_t outer_flags) {
    vorn_string* name = vorn_string_init("{closure}");
    return function(VORN_AST_CLOSURE, flags, line, comment, name, parameters, uses, body, type, outer_flags);
}
static vorn_ast* class_like(uint32_t flags, uint32_t line, vorn_string* comment, vorn_ast* name, vorn_ast* parent,
                            vorn_ast* interfaces, vorn_ast* members) {
    vorn_string* text = name ? vorn_ast_get_str(name) : nullptr;
    return vorn_ast_create_decl(VORN_AST_CLASS_DECLARATION, flags, line, comment, text, parent, interfaces, members,
                                nullptr);
}
static void release_doc_comment() {
    vorn_string_release_maybe(std::exchange(compiler_globals.doc_comment, nullptr));
}
}

%token END 0 "end of file"
// From loosest to tightest.
%left T_INCLUDE T_INCLUDE_ONCE T_EVAL T_REQUIRE T_REQUIRE_ONCE
%left ','
%left T_LOGICAL_OR
%left T_LOGICAL_XOR
%left T_LOGICAL_AND
%right T_PRINT
%right T_YIELD
%right T_DOUBLE_ARROW
%right T_YIELD_FROM
%right '=' T_PLUS_EQUAL T_MINUS_EQUAL T_MUL_EQUAL T_DIV_EQUAL T_CONCAT_EQUAL T_MOD_EQUAL T_AND_EQUAL T_OR_EQUAL
       T_XOR_EQUAL T_SL_EQUAL T_SR_EQUAL T_POW_EQUAL
%left '?' ':'
%right T_COALESCE
%left T_BOOLEAN_OR
%left T_BOOLEAN_AND
%left '|'
%left '^'
%left '&'
%nonassoc T_IS_EQUAL T_IS_NOT_EQUAL T_IS_IDENTICAL T_IS_NOT_IDENTICAL T_SPACESHIP
%nonassoc '<' T_IS_SMALLER_OR_EQUAL '>' T_IS_GREATER_OR_EQUAL
%left T_SL T_SR
%left '+' '-' '.'
%left '*' '/' '%'
%right '!'
%nonassoc T_INSTANCEOF
%right '~' T_INC T_DEC T_INT_CAST T_DOUBLE_CAST T_STRING_CAST T_ARRAY_CAST T_OBJECT_CAST T_BOOL_CAST T_UNSET_CAST '@'
%right T_POW
%right '['
%nonassoc T_NEW T_CLONE
%nonassoc T_NOELSE
%nonassoc T_ELSEIF
%nonassoc T_ELSE
%nonassoc T_ENDIF
%left T_STATIC T_ABSTRACT T_FINAL T_PRIVATE T_PROTECTED T_PUBLIC

%token <ast> T_LNUMBER T_DNUMBER T_STRING T_VARIABLE T_INLINE_HTML T_ENCAPSED_AND_WHITESPACE
             T_CONSTANT_ENCAPSED_STRING T_STRING_VARNAME T_NUM_STRING
%token T_EXIT T_IF T_ECHO T_DO T_WHILE T_ENDWHILE T_FOR T_ENDFOR T_FOREACH T_ENDFOREACH T_DECLARE T_ENDDECLARE T_AS
       T_SWITCH T_ENDSWITCH T_CASE T_DEFAULT T_BREAK T_CONTINUE T_GOTO T_FUNCTION T_CONST T_RETURN T_TRY T_CATCH
       T_FINALLY T_THROW T_USE T_INSTEADOF T_GLOBAL T_VAR T_UNSET T_ISSET T_EMPTY T_HALT_COMPILER T_CLASS T_TRAIT
       T_INTERFACE T_EXTENDS T_IMPLEMENTS T_OBJECT_OPERATOR T_LIST T_ARRAY T_CALLABLE T_LINE T_FILE T_DIR T_CLASS_C
       T_TRAIT_C T_METHOD_C T_FUNC_C T_COMMENT T_DOC_COMMENT T_OPEN_TAG T_OPEN_TAG_WITH_ECHO T_CLOSE_TAG T_WHITESPACE
       T_START_HEREDOC T_END_HEREDOC T_DOLLAR_OPEN_CURLY_BRACES T_CURLY_OPEN T_DOUBLE_COLON T_NAMESPACE T_NS_C
       T_NS_SEPARATOR T_ELLIPSIS T_ERROR

%type <ast> top_statement_list identifier namespace_name name top_statement group_use_declaration
%type <ast> mixed_group_use_declaration inline_use_declarations unprefixed_use_declarations use_declarations
%type <ast> inline_use_declaration unprefixed_use_declaration use_declaration const_list inner_statement_list
%type <ast> inner_statement statement catch_list catch_name_list finally_statement unset_variables unset_variable
%type <ast> function_declaration_statement class_declaration_statement trait_declaration_statement
%type <ast> interface_declaration_statement extends_from interface_extends_list implements_list foreach_variable
%type <ast> for_statement foreach_statement declare_statement while_statement switch_case_list case_list
%type <ast> if_stmt_without_else if_stmt alt_if_stmt_without_else alt_if_stmt parameter_list non_empty_parameter_list
%type <ast> parameter optional_type type_expr type return_type argument_list non_empty_argument_list argument
%type <ast> global_var_list global_var static_var_list static_var class_statement_list class_statement name_list
%type <ast> trait_adaptations trait_adaptation_list trait_adaptation trait_precedence trait_alias
%type <ast> trait_method_reference absolute_trait_method_reference method_body property_list property class_const_list
%type <ast> class_const_decl const_decl echo_expr_list echo_expr for_exprs non_empty_for_exprs anonymous_class new_expr
%type <ast> expr lexical_vars lexical_var_list lexical_var function_call class_name class_name_reference exit_expr
%type <ast> backticks_expr ctor_arguments dereferencable_scalar scalar constant optional_expr variable_class_name
%type <ast> dereferencable callable_expr callable_variable variable simple_variable static_member new_variable
%type <ast> member_name property_name array_pair_list possible_array_pair non_empty_array_pair_list array_pair
%type <ast> encaps_list encaps_var encaps_var_offset internal_functions_in_yacc isset_variables isset_variable
%type <num> use_type returns_ref function is_reference is_variadic class_modifiers class_modifier variable_modifiers
%type <num> method_modifiers non_empty_member_modifiers member_modifier backup_fn_flags
%type <str> backup_doc_comment

%%

start: top_statement_list { compiler_globals.ast = $1; };

top_statement_list:
    top_statement_list top_statement { $$ = add($1, $2); }
  | %empty { $$ = list(VORN_AST_STATEMENT_LIST); }
  ;

reserved_non_modifiers:
    T_INCLUDE | T_INCLUDE_ONCE | T_EVAL | T_REQUIRE | T_REQUIRE_ONCE | T_LOGICAL_OR | T_LOGICAL_XOR | T_LOGICAL_AND
  | T_INSTANCEOF | T_NEW | T_CLONE | T_EXIT | T_IF | T_ELSEIF | T_ELSE | T_ENDIF | T_ECHO | T_DO | T_WHILE | T_ENDWHILE
  | T_FOR | T_ENDFOR | T_FOREACH | T_ENDFOREACH | T_DECLARE | T_ENDDECLARE | T_AS | T_TRY | T_CATCH | T_FINALLY
  | T_THROW | T_USE | T_INSTEADOF | T_GLOBAL | T_VAR | T_UNSET | T_ISSET | T_EMPTY | T_CONTINUE | T_GOTO | T_FUNCTION
  | T_CONST | T_RETURN | T_PRINT | T_YIELD | T_LIST | T_SWITCH | T_ENDSWITCH | T_CASE | T_DEFAULT | T_BREAK | T_ARRAY
  | T_CALLABLE | T_EXTENDS | T_IMPLEMENTS | T_NAMESPACE | T_TRAIT | T_INTERFACE | T_CLASS | T_CLASS_C | T_TRAIT_C
  | T_FUNC_C | T_METHOD_C | T_LINE | T_FILE | T_DIR | T_NS_C
  ;

semi_reserved:
    reserved_non_modifiers | T_STATIC | T_ABSTRACT | T_FINAL | T_PRIVATE | T_PROTECTED | T_PUBLIC
  ;

identifier:
    T_STRING
  | semi_reserved { $$ = yychar == VORN_VORNEMPTY ? reserved_word() : namespace_word(); }
  ;

namespace_name:
    T_STRING
  | namespace_name T_NS_SEPARATOR T_STRING { $$ = vorn_append_name_segment($1, $3); }
  ;

name:
    namespace_name { $$ = marked($1, NAME_PLAIN); }
  | T_NAMESPACE T_NS_SEPARATOR namespace_name { $$ = marked($3, NAME_RELATIVE); }
  | T_NS_SEPARATOR namespace_name { $$ = marked($2, NAME_FULLY_QUALIFIED); }
  ;

top_statement:
    statement
  | function_declaration_statement
  | class_declaration_statement
  | trait_declaration_statement
  | interface_declaration_statement
  | T_HALT_COMPILER '(' ')' ';' {
        $$ = node(VORN_AST_HALT_COMPILER, vorn_ast_create_vval_from_long(vorn_get_scanned_file_offset()));
        vorn_stop_lexing();
    }
  | T_NAMESPACE namespace_name ';' {
        $$ = node(VORN_AST_NAMESPACE, $2, nullptr);
        release_doc_comment();
    }
  | T_NAMESPACE namespace_name { release_doc_comment(); } '{' top_statement_list '}' {
        $$ = node(VORN_AST_NAMESPACE, $2, $5);
    }
  | T_NAMESPACE { release_doc_comment(); } '{' top_statement_list '}' {
        $$ = node(VORN_AST_NAMESPACE, nullptr, $4);
    }
  | T_USE mixed_group_use_declaration ';' { $$ = $2; }
  | T_USE use_type group_use_declaration ';' { $$ = marked($3, $2); }
  | T_USE use_declarations ';' { $$ = marked($2, SYMBOL_CLASS); }
  | T_USE use_type use_declarations ';' { $$ = marked($3, $2); }
  | T_CONST const_list ';' { $$ = $2; }
  ;

use_type:
    T_FUNCTION { $$ = SYMBOL_FUNCTION; }
  | T_CONST { $$ = SYMBOL_CONST; }
  ;

group_use_declaration:
    namespace_name T_NS_SEPARATOR '{' unprefixed_use_declarations possible_comma '}' {
        $$ = node(VORN_AST_GROUP_USE, $1, $4);
    }
  | T_NS_SEPARATOR namespace_name T_NS_SEPARATOR '{' unprefixed_use_declarations possible_comma '}' {
        $$ = node(VORN_AST_GROUP_USE, $2, $5);
    }
  ;

mixed_group_use_declaration:
    namespace_name T_NS_SEPARATOR '{' inline_use_declarations possible_comma '}' {
        $$ = node(VORN_AST_GROUP_USE, $1, $4);
    }
  | T_NS_SEPARATOR namespace_name T_NS_SEPARATOR '{' inline_use_declarations possible_comma '}' {
        $$ = node(VORN_AST_GROUP_USE, $2, $5);
    }
  ;

possible_comma: %empty | ',';

inline_use_declarations:
    inline_use_declarations ',' inline_use_declaration { $$ = add($1, $3); }
  | inline_use_declaration { $$ = list(VORN_AST_USE_LIST, $1); }
  ;

unprefixed_use_declarations:
    unprefixed_use_declarations ',' unprefixed_use_declaration { $$ = add($1, $3); }
  | unprefixed_use_declaration { $$ = list(VORN_AST_USE_LIST, $1); }
  ;

use_declarations:
    use_declarations ',' use_declaration { $$ = add($1, $3); }
  | use_declaration { $$ = list(VORN_AST_USE_LIST, $1); }
  ;

inline_use_declaration:
    unprefixed_use_declaration { $$ = marked($1, SYMBOL_CLASS); }
  | use_type unprefixed_use_declaration { $$ = marked($2, $1); }
  ;

unprefixed_use_declaration:
    namespace_name { $$ = node(VORN_AST_USE_DECLARATION, $1, nullptr); }
  | namespace_name T_AS T_STRING { $$ = node(VORN_AST_USE_DECLARATION, $1, $3); }
  ;

use_declaration:
    unprefixed_use_declaration
  | T_NS_SEPARATOR unprefixed_use_declaration { $$ = $2; }
  ;

const_list:
    const_list ',' const_decl { $$ = add($1, $3); }
  | const_decl { $$ = list(VORN_AST_CONST_LIST, $1); }
  ;

inner_statement_list:
    inner_statement_list inner_statement { $$ = add($1, $2); }
  | %empty { $$ = list(VORN_AST_STATEMENT_LIST); }
  ;

inner_statement:
    statement
  | function_declaration_statement
  | class_declaration_statement
  | trait_declaration_statement
  | interface_declaration_statement
  | T_HALT_COMPILER '(' ')' ';' {
        $$ = nullptr;
        vorn_throw_exception(vorn_ce_compile_error, "__HALT_COMPILER() can only be used from the outermost scope", 0);
        YYABORT;
    }
  ;

statement:
    '{' inner_statement_list '}' { $$ = $2; }
  | if_stmt
  | alt_if_stmt
  | T_WHILE '(' expr ')' while_statement { $$ = node(VORN_AST_WHILE, $3, $5); }
  | T_DO statement T_WHILE '(' expr ')' ';' { $$ = node(VORN_AST_DO_WHILE, $2, $5); }
  | T_FOR '(' for_exprs ';' for_exprs ';' for_exprs ')' for_statement { $$ = node(VORN_AST_FOR, $3, $5, $7, $9); }
  | T_SWITCH '(' expr ')' switch_case_list { $$ = node(VORN_AST_SWITCH, $3, $5); }
  | T_BREAK optional_expr ';' { $$ = node(VORN_AST_BREAK, $2); }
  | T_CONTINUE optional_expr ';' { $$ = node(VORN_AST_CONTINUE, $2); }
  | T_RETURN optional_expr ';' { $$ = node(VORN_AST_RETURN, $2); }
  | T_GLOBAL global_var_list ';' { $$ = $2; }
  | T_STATIC static_var_list ';' { $$ = $2; }
  | T_ECHO echo_expr_list ';' { $$ = $2; }
  | T_INLINE_HTML { $$ = node(VORN_AST_ECHO, $1); }
  | expr ';' { $$ = $1; }
  | T_UNSET '(' unset_variables possible_comma ')' ';' { $$ = $3; }
  | T_FOREACH '(' expr T_AS foreach_variable ')' foreach_statement {
        $$ = node(VORN_AST_FOREACH, $3, $5, nullptr, $7);
    }
  | T_FOREACH '(' expr T_AS foreach_variable T_DOUBLE_ARROW foreach_variable ')' foreach_statement {
        $$ = node(VORN_AST_FOREACH, $3, $7, $5, $9);
    }
  | T_DECLARE '(' const_list ')' {
        if (!vorn_handle_encoding_declaration($3)) YYABORT;
    } declare_statement { $$ = node(VORN_AST_DECLARE, $3, $6); }
  | ';' { $$ = nullptr; }
  | T_TRY '{' inner_statement_list '}' catch_list finally_statement { $$ = node(VORN_AST_TRY, $3, $5, $6); }
  | T_THROW expr ';' { $$ = node(VORN_AST_THROW, $2); }
  | T_GOTO T_STRING ';' { $$ = node(VORN_AST_GOTO, $2); }
  | T_STRING ':' { $$ = node(VORN_AST_LABEL, $1); }
  ;

catch_list:
    %empty { $$ = list(VORN_AST_CATCH_LIST); }
  | catch_list T_CATCH '(' catch_name_list T_VARIABLE ')' '{' inner_statement_list '}' {
        $$ = add($1, node(VORN_AST_CATCH, $4, $5, $8));
    }
  ;

catch_name_list:
    name { $$ = list(VORN_AST_NAME_LIST, $1); }
  | catch_name_list '|' name { $$ = add($1, $3); }
  ;

finally_statement:
    %empty { $$ = nullptr; }
  | T_FINALLY '{' inner_statement_list '}' { $$ = $3; }
  ;

unset_variables:
    unset_variable { $$ = list(VORN_AST_STATEMENT_LIST, $1); }
  | unset_variables ',' unset_variable { $$ = add($1, $3); }
  ;

unset_variable: variable { $$ = node(VORN_AST_UNSET, $1); };

function: T_FUNCTION { $$ = compiler_globals.vorn_lineno; };

function_declaration_statement:
    function returns_ref T_STRING backup_doc_comment '(' parameter_list ')' return_type
    backup_fn_flags '{' inner_statement_list '}' backup_fn_flags {
        $$ = function(VORN_AST_FUNCTION_DECLARATION, $2 | $13, $1, $4, vorn_ast_get_str($3), $6, nullptr, $11, $8, $9);
    }
  ;

is_reference:
    %empty { $$ = 0; }
  | '&' { $$ = AST_BY_REFERENCE; }
  ;

is_variadic:
    %empty { $$ = 0; }
  | T_ELLIPSIS { $$ = AST_VARIADIC; }
  ;

class_declaration_statement:
    class_modifiers T_CLASS <num>{ $$ = compiler_globals.vorn_lineno; }
    T_STRING extends_from implements_list backup_doc_comment '{' class_statement_list '}' {
        $$ = class_like($1, $3, $7, $4, $5, $6, $9);
    }
  | T_CLASS <num>{ $$ = compiler_globals.vorn_lineno; }
    T_STRING extends_from implements_list backup_doc_comment '{' class_statement_list '}' {
        $$ = class_like(0, $2, $6, $3, $4, $5, $8);
    }
  ;

class_modifiers:
    class_modifier
  | class_modifiers class_modifier {
        $$ = vorn_add_class_modifier($1, $2);
        if (!$$) YYABORT;
    }
  ;

class_modifier:
    T_ABSTRACT { $$ = VORN_CLASS_EXPLICIT_ABSTRACT; }
  | T_FINAL { $$ = VORN_CLASS_FINAL; }
  ;

trait_declaration_statement:
    T_TRAIT <num>{ $$ = compiler_globals.vorn_lineno; }
    T_STRING backup_doc_comment '{' class_statement_list '}' {
        $$ = class_like(VORN_CLASS_TRAIT, $2, $4, $3, nullptr, nullptr, $6);
    }
  ;

interface_declaration_statement:
    T_INTERFACE <num>{ $$ = compiler_globals.vorn_lineno; }
    T_STRING interface_extends_list backup_doc_comment '{' class_statement_list '}' {
        $$ = class_like(VORN_CLASS_INTERFACE, $2, $5, $3, nullptr, $4, $7);
    }
  ;

extends_from:
    %empty { $$ = nullptr; }
  | T_EXTENDS name { $$ = $2; }
  ;

interface_extends_list:
    %empty { $$ = nullptr; }
  | T_EXTENDS name_list { $$ = $2; }
  ;

implements_list:
    %empty { $$ = nullptr; }
  | T_IMPLEMENTS name_list { $$ = $2; }
  ;

foreach_variable:
    variable
  | '&' variable { $$ = node(VORN_AST_REFERENCE, $2); }
  | T_LIST '(' array_pair_list ')' { $$ = marked($3, AST_ARRAY_LIST); }
  | '[' array_pair_list ']' { $$ = marked($2, AST_ARRAY_SHORT); }
  ;

for_statement:
    statement
  | ':' inner_statement_list T_ENDFOR ';' { $$ = $2; }
  ;

foreach_statement:
    statement
  | ':' inner_statement_list T_ENDFOREACH ';' { $$ = $2; }
  ;

declare_statement:
    statement
  | ':' inner_statement_list T_ENDDECLARE ';' { $$ = $2; }
  ;

switch_case_list:
    '{' case_list '}' { $$ = $2; }
  | '{' ';' case_list '}' { $$ = $3; }
  | ':' case_list T_ENDSWITCH ';' { $$ = $2; }
  | ':' ';' case_list T_ENDSWITCH ';' { $$ = $3; }
  ;

case_list:
    %empty { $$ = list(VORN_AST_CASE_LIST); }
  | case_list T_CASE expr case_separator inner_statement_list { $$ = add($1, node(VORN_AST_CASE, $3, $5)); }
  | case_list T_DEFAULT case_separator inner_statement_list { $$ = add($1, node(VORN_AST_CASE, nullptr, $4)); }
  ;

case_separator: ':' | ';';

while_statement:
    statement
  | ':' inner_statement_list T_ENDWHILE ';' { $$ = $2; }
  ;

if_stmt_without_else:
    T_IF '(' expr ')' statement { $$ = list(VORN_AST_IF_STMT, node(VORN_AST_IF_BRANCH, $3, $5)); }
  | if_stmt_without_else T_ELSEIF '(' expr ')' statement { $$ = add($1, node(VORN_AST_IF_BRANCH, $4, $6)); }
  ;

if_stmt:
    if_stmt_without_else %prec T_NOELSE
  | if_stmt_without_else T_ELSE statement { $$ = add($1, node(VORN_AST_IF_BRANCH, nullptr, $3)); }
  ;

alt_if_stmt_without_else:
    T_IF '(' expr ')' ':' inner_statement_list { $$ = list(VORN_AST_IF_STMT, node(VORN_AST_IF_BRANCH, $3, $6)); }
  | alt_if_stmt_without_else T_ELSEIF '(' expr ')' ':' inner_statement_list {
        $$ = add($1, node(VORN_AST_IF_BRANCH, $4, $7));
    }
  ;

alt_if_stmt:
    alt_if_stmt_without_else T_ENDIF ';' { $$ = $1; }
  | alt_if_stmt_without_else T_ELSE ':' inner_statement_list T_ENDIF ';' {
        $$ = add($1, node(VORN_AST_IF_BRANCH, nullptr, $4));
    }
  ;

parameter_list:
    non_empty_parameter_list
  | %empty { $$ = list(VORN_AST_PARAMETER_LIST); }
  ;

non_empty_parameter_list:
    parameter { $$ = list(VORN_AST_PARAMETER_LIST, $1); }
  | non_empty_parameter_list ',' parameter { $$ = add($1, $3); }
  ;

parameter:
    optional_type is_reference is_variadic T_VARIABLE {
        $$ = marked(node(VORN_AST_PARAMETER, $1, $4, nullptr), $2 | $3);
    }
  | optional_type is_reference is_variadic T_VARIABLE '=' expr {
        $$ = marked(node(VORN_AST_PARAMETER, $1, $4, $6), $2 | $3);
    }
  ;

optional_type:
    %empty { $$ = nullptr; }
  | type_expr
  ;

type_expr:
    type
  | '?' type { $$ = marked($2, $2->attr | AST_NULLABLE); }
  ;

type:
    T_ARRAY { $$ = marked(node(VORN_AST_TYPE), VVAL_ARRAY); }
  | T_CALLABLE { $$ = marked(node(VORN_AST_TYPE), VVAL_CALLABLE); }
  | name
  ;

return_type:
    %empty { $$ = nullptr; }
  | ':' type_expr { $$ = $2; }
  ;

argument_list:
    '(' ')' { $$ = list(VORN_AST_ARGUMENT_LIST); }
  | '(' non_empty_argument_list possible_comma ')' { $$ = $2; }
  ;

non_empty_argument_list:
    argument { $$ = list(VORN_AST_ARGUMENT_LIST, $1); }
  | non_empty_argument_list ',' argument { $$ = add($1, $3); }
  ;

argument:
    expr
  | T_ELLIPSIS expr { $$ = node(VORN_AST_UNPACK, $2); }
  ;

global_var_list:
    global_var_list ',' global_var { $$ = add($1, $3); }
  | global_var { $$ = list(VORN_AST_STATEMENT_LIST, $1); }
  ;

global_var: simple_variable { $$ = node(VORN_AST_GLOBAL, node(VORN_AST_VARIABLE, $1)); };

static_var_list:
    static_var_list ',' static_var { $$ = add($1, $3); }
  | static_var { $$ = list(VORN_AST_STATEMENT_LIST, $1); }
  ;

static_var:
    T_VARIABLE { $$ = node(VORN_AST_STATIC_VAR, $1, nullptr); }
  | T_VARIABLE '=' expr { $$ = node(VORN_AST_STATIC_VAR, $1, $3); }
  ;

class_statement_list:
    class_statement_list class_statement { $$ = add($1, $2); }
  | %empty { $$ = list(VORN_AST_STATEMENT_LIST); }
  ;

class_statement:
    variable_modifiers property_list ';' { $$ = marked($2, $1); }
  | method_modifiers T_CONST class_const_list ';' { $$ = marked($3, $1); }
  | T_USE name_list trait_adaptations { $$ = node(VORN_AST_TRAIT_USE, $2, $3); }
  | method_modifiers function returns_ref identifier backup_doc_comment '(' parameter_list ')' return_type
    backup_fn_flags method_body backup_fn_flags {
        $$ = function(VORN_AST_METHOD_DECLARATION, $1 | $3 | $12, $2, $5, vorn_ast_get_str($4), $7, nullptr, $11, $9,
                      $10);
    }
  ;

name_list:
    name { $$ = list(VORN_AST_NAME_LIST, $1); }
  | name_list ',' name { $$ = add($1, $3); }
  ;

trait_adaptations:
    ';' { $$ = nullptr; }
  | '{' '}' { $$ = nullptr; }
  | '{' trait_adaptation_list '}' { $$ = $2; }
  ;

trait_adaptation_list:
    trait_adaptation { $$ = list(VORN_AST_TRAIT_ADAPTATION_LIST, $1); }
  | trait_adaptation_list trait_adaptation { $$ = add($1, $2); }
  ;

trait_adaptation:
    trait_precedence ';' { $$ = $1; }
  | trait_alias ';' { $$ = $1; }
  ;

trait_precedence:
    absolute_trait_method_reference T_INSTEADOF name_list { $$ = node(VORN_AST_TRAIT_PRECEDENCE, $1, $3); }
  ;

trait_alias:
    trait_method_reference T_AS T_STRING { $$ = node(VORN_AST_TRAIT_ALIAS, $1, $3); }
  | trait_method_reference T_AS reserved_non_modifiers { $$ = node(VORN_AST_TRAIT_ALIAS, $1, reserved_word()); }
  | trait_method_reference T_AS member_modifier identifier {
        $$ = marked(node(VORN_AST_TRAIT_ALIAS, $1, $4), $3);
    }
  | trait_method_reference T_AS member_modifier { $$ = marked(node(VORN_AST_TRAIT_ALIAS, $1, nullptr), $3); }
  ;

trait_method_reference:
    identifier { $$ = node(VORN_AST_TRAIT_METHOD_REFERENCE, nullptr, $1); }
  | absolute_trait_method_reference
  ;

absolute_trait_method_reference:
    name T_DOUBLE_COLON identifier { $$ = node(VORN_AST_TRAIT_METHOD_REFERENCE, $1, $3); }
  ;

method_body:
    ';' { $$ = nullptr; }
  | '{' inner_statement_list '}' { $$ = $2; }
  ;

variable_modifiers:
    non_empty_member_modifiers
  | T_VAR { $$ = VORN_FN_PUBLIC; }
  ;

method_modifiers:
    %empty { $$ = VORN_FN_PUBLIC; }
  | non_empty_member_modifiers { $$ = $1 & VORN_FN_VISIBILITY ? $1 : $1 | VORN_FN_PUBLIC; }
  ;

non_empty_member_modifiers:
    member_modifier
  | non_empty_member_modifiers member_modifier {
        $$ = vorn_add_member_modifier($1, $2);
        if (!$$) YYABORT;
    }
  ;

member_modifier:
    T_PUBLIC { $$ = VORN_FN_PUBLIC; }
  | T_PROTECTED { $$ = VORN_FN_PROTECTED; }
  | T_PRIVATE { $$ = VORN_FN_PRIVATE; }
  | T_STATIC { $$ = VORN_FN_STATIC; }
  | T_ABSTRACT { $$ = VORN_FN_ABSTRACT; }
  | T_FINAL { $$ = VORN_FN_FINAL; }
  ;

property_list:
    property_list ',' property { $$ = add($1, $3); }
  | property { $$ = list(VORN_AST_PROPERTY_LIST, $1); }
  ;

property:
    T_VARIABLE backup_doc_comment { $$ = node(VORN_AST_PROPERTY_ELEMENT, $1, nullptr, comment_leaf($2)); }
  | T_VARIABLE '=' expr backup_doc_comment { $$ = node(VORN_AST_PROPERTY_ELEMENT, $1, $3, comment_leaf($4)); }
  ;

class_const_list:
    class_const_list ',' class_const_decl { $$ = add($1, $3); }
  | class_const_decl { $$ = list(VORN_AST_CLASS_CONST_LIST, $1); }
  ;

class_const_decl:
    identifier '=' expr backup_doc_comment { $$ = node(VORN_AST_CONST_ELEMENT, $1, $3, comment_leaf($4)); }
  ;

const_decl:
    T_STRING '=' expr backup_doc_comment { $$ = node(VORN_AST_CONST_ELEMENT, $1, $3, comment_leaf($4)); }
  ;

echo_expr_list:
    echo_expr_list ',' echo_expr { $$ = add($1, $3); }
  | echo_expr { $$ = list(VORN_AST_STATEMENT_LIST, $1); }
  ;

echo_expr: expr { $$ = node(VORN_AST_ECHO, $1); };

for_exprs:
    %empty { $$ = nullptr; }
  | non_empty_for_exprs
  ;

non_empty_for_exprs:
    non_empty_for_exprs ',' expr { $$ = add($1, $3); }
  | expr { $$ = list(VORN_AST_EXPR_LIST, $1); }
  ;

anonymous_class:
    T_CLASS <num>{ $$ = compiler_globals.vorn_lineno; }
    ctor_arguments extends_from implements_list backup_doc_comment '{' class_statement_list '}' {
        $$ = node(VORN_AST_NEW, class_like(VORN_CLASS_ANONYMOUS, $2, $6, nullptr, $4, $5, $8), $3);
    }
  ;

new_expr:
    T_NEW class_name_reference ctor_arguments { $$ = node(VORN_AST_NEW, $2, $3); }
  | T_NEW anonymous_class { $$ = $2; }
  ;

expr:
    variable
  | T_LIST '(' array_pair_list ')' '=' expr { $$ = node(VORN_AST_ASSIGN, marked($3, AST_ARRAY_LIST), $6); }
  | '[' array_pair_list ']' '=' expr { $$ = node(VORN_AST_ASSIGN, marked($2, AST_ARRAY_SHORT), $5); }
  | variable '=' expr { $$ = node(VORN_AST_ASSIGN, $1, $3); }
  | variable '=' '&' variable { $$ = node(VORN_AST_ASSIGN_REF, $1, $4); }
  | T_CLONE expr { $$ = node(VORN_AST_CLONE, $2); }
  | variable T_PLUS_EQUAL expr { $$ = compound(VORN_ASSIGN_ADD, $1, $3); }
  | variable T_MINUS_EQUAL expr { $$ = compound(VORN_ASSIGN_SUB, $1, $3); }
  | variable T_MUL_EQUAL expr { $$ = compound(VORN_ASSIGN_MUL, $1, $3); }
  | variable T_POW_EQUAL expr { $$ = compound(VORN_ASSIGN_POW, $1, $3); }
  | variable T_DIV_EQUAL expr { $$ = compound(VORN_ASSIGN_DIV, $1, $3); }
  | variable T_CONCAT_EQUAL expr { $$ = compound(VORN_ASSIGN_CONCAT, $1, $3); }
  | variable T_MOD_EQUAL expr { $$ = compound(VORN_ASSIGN_MOD, $1, $3); }
  | variable T_AND_EQUAL expr { $$ = compound(VORN_ASSIGN_BW_AND, $1, $3); }
  | variable T_OR_EQUAL expr { $$ = compound(VORN_ASSIGN_BW_OR, $1, $3); }
  | variable T_XOR_EQUAL expr { $$ = compound(VORN_ASSIGN_BW_XOR, $1, $3); }
  | variable T_SL_EQUAL expr { $$ = compound(VORN_ASSIGN_SL, $1, $3); }
  | variable T_SR_EQUAL expr { $$ = compound(VORN_ASSIGN_SR, $1, $3); }
  | variable T_INC { $$ = node(VORN_AST_POST_INC, $1); }
  | T_INC variable { $$ = node(VORN_AST_PRE_INC, $2); }
  | variable T_DEC { $$ = node(VORN_AST_POST_DEC, $1); }
  | T_DEC variable { $$ = node(VORN_AST_PRE_DEC, $2); }
  | expr T_BOOLEAN_OR expr { $$ = node(VORN_AST_BOOLEAN_OR, $1, $3); }
  | expr T_BOOLEAN_AND expr { $$ = node(VORN_AST_BOOLEAN_AND, $1, $3); }
  | expr T_LOGICAL_OR expr { $$ = node(VORN_AST_BOOLEAN_OR, $1, $3); }
  | expr T_LOGICAL_AND expr { $$ = node(VORN_AST_BOOLEAN_AND, $1, $3); }
  | expr T_LOGICAL_XOR expr { $$ = binary(VORN_BOOL_XOR, $1, $3); }
  | expr '|' expr { $$ = binary(VORN_BW_OR, $1, $3); }
  | expr '&' expr { $$ = binary(VORN_BW_AND, $1, $3); }
  | expr '^' expr { $$ = binary(VORN_BW_XOR, $1, $3); }
  | expr '.' expr { $$ = binary(VORN_CONCAT, $1, $3); }
  | expr '+' expr { $$ = binary(VORN_ADD, $1, $3); }
  | expr '-' expr { $$ = binary(VORN_SUB, $1, $3); }
  | expr '*' expr { $$ = binary(VORN_MUL, $1, $3); }
  | expr T_POW expr { $$ = binary(VORN_POW, $1, $3); }
  | expr '/' expr { $$ = binary(VORN_DIV, $1, $3); }
  | expr '%' expr { $$ = binary(VORN_MOD, $1, $3); }
  | expr T_SL expr { $$ = binary(VORN_SL, $1, $3); }
  | expr T_SR expr { $$ = binary(VORN_SR, $1, $3); }
  | '+' expr %prec '~' { $$ = node(VORN_AST_UNARY_PLUS, $2); }
  | '-' expr %prec '~' { $$ = node(VORN_AST_UNARY_MINUS, $2); }
  | '!' expr { $$ = marked(node(VORN_AST_UNARY_OP, $2), VORN_BOOL_NOT); }
  | '~' expr { $$ = marked(node(VORN_AST_UNARY_OP, $2), VORN_BW_NOT); }
  | expr T_IS_IDENTICAL expr { $$ = binary(VORN_IS_IDENTICAL, $1, $3); }
  | expr T_IS_NOT_IDENTICAL expr { $$ = binary(VORN_IS_NOT_IDENTICAL, $1, $3); }
  | expr T_IS_EQUAL expr { $$ = binary(VORN_IS_EQUAL, $1, $3); }
  | expr T_IS_NOT_EQUAL expr { $$ = binary(VORN_IS_NOT_EQUAL, $1, $3); }
  | expr '<' expr { $$ = binary(VORN_IS_SMALLER, $1, $3); }
  | expr T_IS_SMALLER_OR_EQUAL expr { $$ = binary(VORN_IS_SMALLER_OR_EQUAL, $1, $3); }
  | expr '>' expr { $$ = node(VORN_AST_GREATER, $1, $3); }
  | expr T_IS_GREATER_OR_EQUAL expr { $$ = node(VORN_AST_GREATER_EQUAL, $1, $3); }
  | expr T_SPACESHIP expr { $$ = binary(VORN_SPACESHIP, $1, $3); }
  | expr T_INSTANCEOF class_name_reference { $$ = node(VORN_AST_INSTANCEOF, $1, $3); }
  | '(' expr ')' { $$ = $2; }
  | new_expr
  | expr '?' expr ':' expr { $$ = node(VORN_AST_CONDITIONAL, $1, $3, $5); }
  | expr '?' ':' expr { $$ = node(VORN_AST_CONDITIONAL, $1, nullptr, $4); }
  | expr T_COALESCE expr { $$ = node(VORN_AST_COALESCE, $1, $3); }
  | internal_functions_in_yacc
  | T_INT_CAST expr { $$ = cast(VVAL_LONG, $2); }
  | T_DOUBLE_CAST expr { $$ = cast(VVAL_DOUBLE, $2); }
  | T_STRING_CAST expr { $$ = cast(VVAL_STRING, $2); }
  | T_ARRAY_CAST expr { $$ = cast(VVAL_ARRAY, $2); }
  | T_OBJECT_CAST expr { $$ = cast(VVAL_OBJECT, $2); }
  | T_BOOL_CAST expr { $$ = cast(VVAL_BOOL, $2); }
  | T_UNSET_CAST expr { $$ = cast(VVAL_NULL, $2); }
  | T_EXIT exit_expr { $$ = node(VORN_AST_EXIT, $2); }
  | '@' expr { $$ = node(VORN_AST_SILENCE, $2); }
  | scalar
  | '`' backticks_expr '`' { $$ = node(VORN_AST_BACKTICKS, $2); }
  | T_PRINT expr { $$ = node(VORN_AST_PRINT, $2); }
  | T_YIELD { $$ = generator(node(VORN_AST_YIELD, nullptr, nullptr)); }
  | T_YIELD expr { $$ = generator(node(VORN_AST_YIELD, $2, nullptr)); }
  | T_YIELD expr T_DOUBLE_ARROW expr { $$ = generator(node(VORN_AST_YIELD, $4, $2)); }
  | T_YIELD_FROM expr { $$ = generator(node(VORN_AST_YIELD_FROM, $2)); }
  | function returns_ref backup_doc_comment '(' parameter_list ')' lexical_vars return_type
    backup_fn_flags '{' inner_statement_list '}' backup_fn_flags {
        $$ = closure($2 | $13, $1, $3, $5, $7, $11, $8, $9);
    }
  | T_STATIC function returns_ref backup_doc_comment '(' parameter_list ')' lexical_vars return_type
    backup_fn_flags '{' inner_statement_list '}' backup_fn_flags {
        $$ = closure($3 | $14 | VORN_FN_STATIC, $2, $4, $6, $8, $12, $9, $10);
    }
  ;

backup_doc_comment: %empty { $$ = std::exchange(compiler_globals.doc_comment, nullptr); };

backup_fn_flags: %empty { $$ = std::exchange(compiler_globals.extra_fn_flags, 0); };

returns_ref:
    %empty { $$ = 0; }
  | '&' { $$ = VORN_FN_RETURN_REFERENCE; }
  ;

lexical_vars:
    %empty { $$ = nullptr; }
  | T_USE '(' lexical_var_list ')' { $$ = $3; }
  ;

lexical_var_list:
    lexical_var_list ',' lexical_var { $$ = add($1, $3); }
  | lexical_var { $$ = list(VORN_AST_LEXICAL_VAR_LIST, $1); }
  ;

lexical_var:
    T_VARIABLE
  | '&' T_VARIABLE { $$ = marked($2, AST_BY_REFERENCE); }
  ;

function_call:
    name argument_list { $$ = node(VORN_AST_CALL, $1, $2); }
  | class_name T_DOUBLE_COLON member_name argument_list { $$ = node(VORN_AST_STATIC_CALL, $1, $3, $4); }
  | variable_class_name T_DOUBLE_COLON member_name argument_list { $$ = node(VORN_AST_STATIC_CALL, $1, $3, $4); }
  | callable_expr argument_list { $$ = node(VORN_AST_CALL, $1, $2); }
  ;

class_name:
    T_STATIC {
        vval word;
        word.set_interned(vorn_known(VORN_STR_STATIC));
        $$ = vorn_ast_create_vval_ex(&word, NAME_PLAIN);
    }
  | name
  ;

class_name_reference:
    class_name
  | new_variable
  ;

exit_expr:
    %empty { $$ = nullptr; }
  | '(' optional_expr ')' { $$ = $2; }
  ;

backticks_expr:
    %empty { $$ = empty_string(); }
  | T_ENCAPSED_AND_WHITESPACE
  | encaps_list
  ;

ctor_arguments:
    %empty { $$ = list(VORN_AST_ARGUMENT_LIST); }
  | argument_list
  ;

dereferencable_scalar:
    T_ARRAY '(' array_pair_list ')' { $$ = marked($3, AST_ARRAY_LONG); }
  | '[' array_pair_list ']' { $$ = marked($2, AST_ARRAY_SHORT); }
  | T_CONSTANT_ENCAPSED_STRING
  ;

scalar:
    T_LNUMBER
  | T_DNUMBER
  | T_LINE { $$ = magic(T_LINE); }
  | T_FILE { $$ = magic(T_FILE); }
  | T_DIR { $$ = magic(T_DIR); }
  | T_TRAIT_C { $$ = magic(T_TRAIT_C); }
  | T_METHOD_C { $$ = magic(T_METHOD_C); }
  | T_FUNC_C { $$ = magic(T_FUNC_C); }
  | T_NS_C { $$ = magic(T_NS_C); }
  | T_CLASS_C { $$ = magic(T_CLASS_C); }
  | T_START_HEREDOC T_ENCAPSED_AND_WHITESPACE T_END_HEREDOC { $$ = $2; }
  | T_START_HEREDOC T_END_HEREDOC { $$ = empty_string(); }
  | '"' encaps_list '"' { $$ = $2; }
  | T_START_HEREDOC encaps_list T_END_HEREDOC { $$ = $2; }
  | dereferencable_scalar
  | constant
  ;

constant:
    name { $$ = node(VORN_AST_CONSTANT, $1); }
  | class_name T_DOUBLE_COLON identifier { $$ = node(VORN_AST_CLASS_CONST, $1, $3); }
  | variable_class_name T_DOUBLE_COLON identifier { $$ = node(VORN_AST_CLASS_CONST, $1, $3); }
  ;

optional_expr:
    %empty { $$ = nullptr; }
  | expr
  ;

variable_class_name: dereferencable;

dereferencable:
    variable
  | '(' expr ')' { $$ = $2; }
  | dereferencable_scalar
  ;

callable_expr:
    callable_variable
  | '(' expr ')' { $$ = $2; }
  | dereferencable_scalar
  ;

callable_variable:
    simple_variable { $$ = node(VORN_AST_VARIABLE, $1); }
  | dereferencable '[' optional_expr ']' { $$ = node(VORN_AST_DIM, $1, $3); }
  | constant '[' optional_expr ']' { $$ = node(VORN_AST_DIM, $1, $3); }
  | dereferencable '{' expr '}' { $$ = node(VORN_AST_DIM, $1, $3); }
  | dereferencable T_OBJECT_OPERATOR property_name argument_list { $$ = node(VORN_AST_METHOD_CALL, $1, $3, $4); }
  | function_call
  ;

variable:
    callable_variable
  | static_member
  | dereferencable T_OBJECT_OPERATOR property_name { $$ = node(VORN_AST_OBJ_PROP, $1, $3); }
  ;

simple_variable:
    T_VARIABLE
  | '$' '{' expr '}' { $$ = $3; }
  | '$' simple_variable { $$ = node(VORN_AST_VARIABLE, $2); }
  ;

static_member:
    class_name T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
  | variable_class_name T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
  ;

new_variable:
    simple_variable { $$ = node(VORN_AST_VARIABLE, $1); }
  | new_variable '[' optional_expr ']' { $$ = node(VORN_AST_DIM, $1, $3); }
  | new_variable '{' expr '}' { $$ = node(VORN_AST_DIM, $1, $3); }
  | new_variable T_OBJECT_OPERATOR property_name { $$ = node(VORN_AST_OBJ_PROP, $1, $3); }
  | class_name T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
  | new_variable T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
  ;

member_name:
    identifier
  | '{' expr '}' { $$ = $2; }
  | simple_variable { $$ = node(VORN_AST_VARIABLE, $1); }
  ;

property_name:
    T_STRING
  | '{' expr '}' { $$ = $2; }
  | simple_variable { $$ = node(VORN_AST_VARIABLE, $1); }
  ;

array_pair_list: non_empty_array_pair_list { $$ = without_trailing_comma($1); };

possible_array_pair:
    %empty { $$ = nullptr; }
  | array_pair
  ;

non_empty_array_pair_list:
    non_empty_array_pair_list ',' possible_array_pair { $$ = add($1, $3); }
  | possible_array_pair { $$ = list(VORN_AST_ARRAY, $1); }
  ;

array_pair:
    expr T_DOUBLE_ARROW expr { $$ = node(VORN_AST_ARRAY_PAIR, $3, $1); }
  | expr { $$ = node(VORN_AST_ARRAY_PAIR, $1, nullptr); }
  | expr T_DOUBLE_ARROW '&' variable { $$ = marked(node(VORN_AST_ARRAY_PAIR, $4, $1), AST_BY_REFERENCE); }
  | '&' variable { $$ = marked(node(VORN_AST_ARRAY_PAIR, $2, nullptr), AST_BY_REFERENCE); }
  | expr T_DOUBLE_ARROW T_LIST '(' array_pair_list ')' {
        $$ = node(VORN_AST_ARRAY_PAIR, marked($5, AST_ARRAY_LIST), $1);
    }
  | T_LIST '(' array_pair_list ')' { $$ = node(VORN_AST_ARRAY_PAIR, marked($3, AST_ARRAY_LIST), nullptr); }
  ;

encaps_list:
    encaps_list encaps_var { $$ = add($1, $2); }
  | encaps_list T_ENCAPSED_AND_WHITESPACE { $$ = add($1, $2); }
  | encaps_var { $$ = list(VORN_AST_ENCAPS_LIST, $1); }
  | T_ENCAPSED_AND_WHITESPACE encaps_var { $$ = vorn_ast_create_list_2(VORN_AST_ENCAPS_LIST, $1, $2); }
  ;

encaps_var:
    T_VARIABLE { $$ = node(VORN_AST_VARIABLE, $1); }
  | T_VARIABLE '[' encaps_var_offset ']' { $$ = node(VORN_AST_DIM, node(VORN_AST_VARIABLE, $1), $3); }
  | T_VARIABLE T_OBJECT_OPERATOR T_STRING { $$ = node(VORN_AST_OBJ_PROP, node(VORN_AST_VARIABLE, $1), $3); }
  | T_DOLLAR_OPEN_CURLY_BRACES expr '}' { $$ = node(VORN_AST_VARIABLE, $2); }
  | T_DOLLAR_OPEN_CURLY_BRACES T_STRING_VARNAME '}' { $$ = node(VORN_AST_VARIABLE, $2); }
  | T_DOLLAR_OPEN_CURLY_BRACES T_STRING_VARNAME '[' expr ']' '}' {
        $$ = node(VORN_AST_DIM, node(VORN_AST_VARIABLE, $2), $4);
    }
  | T_CURLY_OPEN variable '}' { $$ = $2; }
  ;

encaps_var_offset:
    T_STRING
  | T_NUM_STRING
  | '-' T_NUM_STRING {
        vorn_negate_numeric_index(vorn_ast_get_vval($2));
        $$ = $2;
    }
  | T_VARIABLE { $$ = node(VORN_AST_VARIABLE, $1); }
  ;

internal_functions_in_yacc:
    T_ISSET '(' isset_variables possible_comma ')' { $$ = $3; }
  | T_EMPTY '(' expr ')' { $$ = node(VORN_AST_EMPTY, $3); }
  | T_INCLUDE expr { $$ = include(INCLUDE_INCLUDE, $2); }
  | T_INCLUDE_ONCE expr { $$ = include(INCLUDE_INCLUDE_ONCE, $2); }
  | T_EVAL '(' expr ')' { $$ = include(INCLUDE_EVAL, $3); }
  | T_REQUIRE expr { $$ = include(INCLUDE_REQUIRE, $2); }
  | T_REQUIRE_ONCE expr { $$ = include(INCLUDE_REQUIRE_ONCE, $2); }
  ;

isset_variables:
    isset_variable
  | isset_variables ',' isset_variable { $$ = node(VORN_AST_BOOLEAN_AND, $1, $3); }
  ;

isset_variable: expr { $$ = node(VORN_AST_ISSET, $1); };

%%

#define SAME_NUMBER(name, text) static_assert(int{VORN_##name} == int{name});
VORN_TOKENS(SAME_NUMBER)

// An error of the scanner that led here stays the reported one.
static void vorn_parser_error(const char* message) {
    if (!executor_globals.exception) vorn_throw_exception(vorn_ce_parse_error, message, 0);
}
static void vornerror(const char* message) { vorn_parser_error(message); }

static const char* token_text(std::string_view name) {
    static constexpr struct {
        std::string_view name;
        const char* text;
    } tokens[] = {
#define TOKEN_TEXT(name, text) {#name, text},
        VORN_TOKENS(TOKEN_TEXT)
    };
    for (auto& token : tokens)
        if (token.name == name) return token.text;
    return nullptr;
}

// identifier (T_STRING); the unexpected token with its source instead: 'foo' (T_STRING)
static void vorn_parser_token_name(smart_str* message, yysymbol_kind_t token, bool unexpected) {
    std::string_view name = yysymbol_name(token);
    const char* text = token_text(name);
    if (token == YYSYMBOL_YYEOF || (!text && !unexpected)) return smart_str_append(message, name);
    if (unexpected) {
        std::string_view source{reinterpret_cast<char*>(language_scanner_globals.yy_text),
                                language_scanner_globals.yy_leng};
        source = source.substr(0, 30);
        smart_str_append(message, '\'');
        smart_str_append(message, source.substr(0, source.find('\n')));
        smart_str_append(message, '\'');
    } else {
        smart_str_append(message, std::string_view{text});
    }
    if (!text) return;
    smart_str_append(message, " (");
    smart_str_append(message, name);
    smart_str_append(message, ')');
}

static vorn_string* vorn_parser_syntax_error(const yypcontext_t* context) {
    smart_str message{};
    smart_str_append(&message, "syntax error");
    yysymbol_kind_t unexpected = yypcontext_token(context), expected[4];
    if (unexpected == YYSYMBOL_YYEMPTY) return smart_str_extract(&message);
    smart_str_append(&message, ", unexpected ");
    vorn_parser_token_name(&message, unexpected, true);
    int count = yypcontext_expected_tokens(context, expected, 4); // 0 when there are more
    for (int i = 0; i < count; ++i) {
        smart_str_append(&message, i ? " or " : ", expecting ");
        vorn_parser_token_name(&message, expected[i], false);
    }
    return smart_str_extract(&message);
}

static int yyreport_syntax_error(const yypcontext_t* context) {
    vorn_string* message = vorn_parser_syntax_error(context);
    vorn_parser_error(message->bytes);
    vorn_string_release(message);
    return 0;
}
