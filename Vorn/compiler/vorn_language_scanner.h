// The scanner of script source, its state and who else may drive it (highlighting, stripping, tokens).
#pragma once

#include "vorn_compile.h"

enum vorn_scanner_state : int {
    VORN_SCAN_CODE = 0,          // after an open tag
    VORN_SCAN_PROPERTY_NAME = 1, // behind "->"
    VORN_SCAN_BACKQUOTE = 2,     // in a command string
    VORN_SCAN_DOUBLE_QUOTES = 3, // in a string with variables
    VORN_SCAN_HEREDOC = 4,
    VORN_SCAN_VARNAME = 5,     // behind "${" in a string
    VORN_SCAN_VAR_OFFSET = 6,  // in the brackets behind a variable in a string
    VORN_SCAN_INITIAL = 7,     // text outside the tags, where files begin
    VORN_SCAN_END_HEREDOC = 8, // at the closing marker of a heredoc or nowdoc
    VORN_SCAN_NOWDOC = 9,
};

// Tokens of more than one character, in the order of their numbers, with the text that names them in syntax errors. One
// character is its own code, and 0 the end.
// clang-format off
#define VORN_TOKENS(X)                                                                                                 \
    X(T_INCLUDE, "include") X(T_INCLUDE_ONCE, "include_once") X(T_EVAL, "eval") X(T_REQUIRE, "require")                \
    X(T_REQUIRE_ONCE, "require_once") X(T_LOGICAL_OR, "or") X(T_LOGICAL_XOR, "xor") X(T_LOGICAL_AND, "and")            \
    X(T_PRINT, "print") X(T_YIELD, "yield") X(T_DOUBLE_ARROW, "=>") X(T_YIELD_FROM, "yield from")                      \
    X(T_PLUS_EQUAL, "+=") X(T_MINUS_EQUAL, "-=") X(T_MUL_EQUAL, "*=") X(T_DIV_EQUAL, "/=") X(T_CONCAT_EQUAL, ".=")     \
    X(T_MOD_EQUAL, "%=") X(T_AND_EQUAL, "&=") X(T_OR_EQUAL, "|=") X(T_XOR_EQUAL, "^=") X(T_SL_EQUAL, "<<=")            \
    X(T_SR_EQUAL, ">>=") X(T_POW_EQUAL, "**=") X(T_COALESCE, "??") X(T_BOOLEAN_OR, "||") X(T_BOOLEAN_AND, "&&")        \
    X(T_IS_EQUAL, "==") X(T_IS_NOT_EQUAL, "!=") X(T_IS_IDENTICAL, "===") X(T_IS_NOT_IDENTICAL, "!==")                  \
    X(T_SPACESHIP, "<=>") X(T_IS_SMALLER_OR_EQUAL, "<=") X(T_IS_GREATER_OR_EQUAL, ">=") X(T_SL, "<<") X(T_SR, ">>")    \
    X(T_INSTANCEOF, "instanceof") X(T_INC, "++") X(T_DEC, "--") X(T_INT_CAST, "(int)") X(T_DOUBLE_CAST, "(double)")    \
    X(T_STRING_CAST, "(string)") X(T_ARRAY_CAST, "(array)") X(T_OBJECT_CAST, "(object)") X(T_BOOL_CAST, "(bool)")      \
    X(T_UNSET_CAST, "(unset)") X(T_POW, "**") X(T_NEW, "new") X(T_CLONE, "clone") X(T_NOELSE, nullptr)                 \
    X(T_ELSEIF, "elseif") X(T_ELSE, "else") X(T_ENDIF, "endif") X(T_STATIC, "static") X(T_ABSTRACT, "abstract")        \
    X(T_FINAL, "final") X(T_PRIVATE, "private") X(T_PROTECTED, "protected") X(T_PUBLIC, "public")                      \
    X(T_LNUMBER, "integer number") X(T_DNUMBER, "floating-point number") X(T_STRING, "identifier")                     \
    X(T_VARIABLE, "variable") X(T_INLINE_HTML, nullptr) X(T_ENCAPSED_AND_WHITESPACE, "quoted-string and whitespace")   \
    X(T_CONSTANT_ENCAPSED_STRING, "quoted-string") X(T_STRING_VARNAME, "variable name") X(T_NUM_STRING, "number")      \
    X(T_EXIT, "exit") X(T_IF, "if") X(T_ECHO, "echo") X(T_DO, "do") X(T_WHILE, "while") X(T_ENDWHILE, "endwhile")      \
    X(T_FOR, "for") X(T_ENDFOR, "endfor") X(T_FOREACH, "foreach") X(T_ENDFOREACH, "endforeach")                        \
    X(T_DECLARE, "declare") X(T_ENDDECLARE, "enddeclare") X(T_AS, "as") X(T_SWITCH, "switch")                          \
    X(T_ENDSWITCH, "endswitch") X(T_CASE, "case") X(T_DEFAULT, "default") X(T_BREAK, "break")                          \
    X(T_CONTINUE, "continue") X(T_GOTO, "goto") X(T_FUNCTION, "function") X(T_CONST, "const") X(T_RETURN, "return")    \
    X(T_TRY, "try") X(T_CATCH, "catch") X(T_FINALLY, "finally") X(T_THROW, "throw") X(T_USE, "use")                    \
    X(T_INSTEADOF, "insteadof") X(T_GLOBAL, "global") X(T_VAR, "var") X(T_UNSET, "unset") X(T_ISSET, "isset")          \
    X(T_EMPTY, "empty") X(T_HALT_COMPILER, "__halt_compiler") X(T_CLASS, "class") X(T_TRAIT, "trait")                  \
    X(T_INTERFACE, "interface") X(T_EXTENDS, "extends") X(T_IMPLEMENTS, "implements") X(T_OBJECT_OPERATOR, "->")       \
    X(T_LIST, "list") X(T_ARRAY, "array") X(T_CALLABLE, "callable") X(T_LINE, "__LINE__") X(T_FILE, "__FILE__")        \
    X(T_DIR, "__DIR__") X(T_CLASS_C, "__CLASS__") X(T_TRAIT_C, "__TRAIT__") X(T_METHOD_C, "__METHOD__")                \
    X(T_FUNC_C, "__FUNCTION__") X(T_COMMENT, "comment") X(T_DOC_COMMENT, "doc comment") X(T_OPEN_TAG, "open tag")      \
    X(T_OPEN_TAG_WITH_ECHO, "open tag with echo") X(T_CLOSE_TAG, "close tag") X(T_WHITESPACE, "whitespace")            \
    X(T_START_HEREDOC, "heredoc start") X(T_END_HEREDOC, "heredoc end") X(T_DOLLAR_OPEN_CURLY_BRACES, "${")            \
    X(T_CURLY_OPEN, "{$") X(T_DOUBLE_COLON, "::") X(T_NAMESPACE, "namespace") X(T_NS_C, "__NAMESPACE__")               \
    X(T_NS_SEPARATOR, "\\\\") X(T_ELLIPSIS, "...") X(T_ERROR, nullptr)
// clang-format on

enum vorn_token : int {
    T_UNDEFINED = 257,
#define VORN_TOKEN_NAME(name, text) name,
    VORN_TOKENS(VORN_TOKEN_NAME)
#undef VORN_TOKEN_NAME
};

enum vorn_scanner_event : int {
    VORN_SCANNED_TOKEN = 0,
    VORN_SCANNED_NAME = 1, // the reserved word that was just scanned serves as a name
    VORN_SCANNER_STOP = 2, // the rest of the input is data
};

using vorn_encoding_filter = size_t (*)(unsigned char** out, size_t* out_length, const unsigned char* bytes,
                                        size_t length); // SIZE_MAX: failure
using vorn_scanner_event_func = void (*)(int event, int token, int line, void* context);

struct vorn_language_scanner_globals {
    vorn_file_handle* yy_in; // null: a string is scanned
    vorn_file_handle* yy_out;
    size_t yy_leng;
    unsigned char* yy_start; // offsets count from here
    unsigned char* yy_text;  // the token
    unsigned char* yy_cursor;
    unsigned char* yy_marker;
    unsigned char* yy_limit; // 32 zero bytes follow
    int yy_state;
    vorn_stack state_stack;
    vorn_ptr_stack heredoc_label_stack;
    bool heredoc_scan_ahead;    // looking for the closing marker of a heredoc: nothing is reported
    size_t heredoc_indentation; // of the closing marker found last
    bool heredoc_indentation_uses_spaces;
    unsigned char* script_org;
    size_t script_org_size;
    unsigned char* script_filtered;
    size_t script_filtered_size;
    vorn_encoding_filter input_filter;
    vorn_encoding_filter output_filter;
    const vorn_encoding* script_encoding;
    size_t scanned_string_len; // text in front of a string's first variable, when it was measured already
    vorn_scanner_event_func on_event;
    void* on_event_context;
};

struct vorn_heredoc_label {
    char* label;
    size_t length;
    size_t indentation; // of the closing marker, taken from every line
    bool indentation_uses_spaces;
};

// What one scan puts aside for another.
struct vorn_lex_state {
    size_t yy_leng;
    unsigned char* yy_start;
    unsigned char* yy_text;
    unsigned char* yy_cursor;
    unsigned char* yy_marker;
    unsigned char* yy_limit;
    vorn_stack state_stack;
    vorn_ptr_stack heredoc_label_stack;
    vorn_file_handle* in;
    int yy_state;
    bool heredoc_scan_ahead;
    size_t heredoc_indentation;
    bool heredoc_indentation_uses_spaces;
    size_t scanned_string_len;
    uint32_t lineno;
    vorn_string* filename;
    vorn_string* doc_comment;
    unsigned char* script_org;
    size_t script_org_size;
    unsigned char* script_filtered;
    size_t script_filtered_size;
    vorn_encoding_filter input_filter;
    vorn_encoding_filter output_filter;
    const vorn_encoding* script_encoding;
    vorn_scanner_event_func on_event;
    void* on_event_context;
    vorn_ast* ast;
    vorn_arena* ast_arena;
};

extern "C" {
extern vorn_language_scanner_globals language_scanner_globals;

// The engine calls these as each request starts and ends.
void vorn_scanner_activate();
void vorn_scanner_deactivate();

// Reads the file and points the scanner at its start. The compiler's list of open files keeps it until
// vorn_destroy_file_handle or the end of the request. It returns FAILURE when the file cannot be opened or read.
int open_file_for_scanning(vorn_file_handle* file);

// Points the scanner at the string in the cell, which it replaces by a padded copy. The caller releases that after the
// scan. The description serves as the file's name. It always returns SUCCESS.
int vorn_prepare_string_for_scanning(vval* source, const char* description);

// Returns the offset in the file of the next byte to scan, or SIZE_MAX when it is not known.
size_t vorn_get_scanned_file_offset();

// The first moves the running scan into the caller's record and starts afresh. The second frees what the inner scan has
// left and goes on with the saved one.
void vorn_save_lexical_state(vorn_lex_state* state);
void vorn_restore_lexical_state(vorn_lex_state* state);

// Chooses the conversions for a script in this encoding; with null the encoding is detected. It returns FAILURE when
// none can be detected.
int vorn_multibyte_set_filter(const vorn_encoding* encoding);

// Converts the script anew after its encoding has changed, and keeps the scanner's place. Pointers into the old text
// become invalid.
void vorn_multibyte_yyinput_again(vorn_encoding_filter old_filter, const vorn_encoding* old_encoding);

// The next token; its value, if it has one, goes to the caller. With a place for a leaf the value goes there, and
// tags, whitespace and comments are passed over: that is how the grammar reads.
int lex_scan(vval* value, vorn_ast** leaf);
}

// Parses what the scanner points at. It returns 0 with the tree in compiler_globals.ast, or another number with an
// exception pending.
int vornparse();

// Returns the next token for the grammar, with its value as a leaf if it has one.
int vorn_lex_next_token(vorn_ast** leaf);

// Puts the reserved word that was just scanned into the cell, as a name that is the caller's.
void vorn_lex_tstring(vval* value);
