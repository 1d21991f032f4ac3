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

// Tokens of more than one character, in the order of their numbers. One character is its own code, and 0 the end.
// clang-format off
#define VORN_TOKENS(X)                                                                                                 \
    X(T_INCLUDE) X(T_INCLUDE_ONCE) X(T_EVAL) X(T_REQUIRE) X(T_REQUIRE_ONCE) X(T_LOGICAL_OR) X(T_LOGICAL_XOR)           \
    X(T_LOGICAL_AND) X(T_PRINT) X(T_YIELD) X(T_DOUBLE_ARROW) X(T_YIELD_FROM) X(T_PLUS_EQUAL) X(T_MINUS_EQUAL)          \
    X(T_MUL_EQUAL) X(T_DIV_EQUAL) X(T_CONCAT_EQUAL) X(T_MOD_EQUAL) X(T_AND_EQUAL) X(T_OR_EQUAL) X(T_XOR_EQUAL)         \
    X(T_SL_EQUAL) X(T_SR_EQUAL) X(T_POW_EQUAL) X(T_COALESCE) X(T_BOOLEAN_OR) X(T_BOOLEAN_AND) X(T_IS_EQUAL)            \
    X(T_IS_NOT_EQUAL) X(T_IS_IDENTICAL) X(T_IS_NOT_IDENTICAL) X(T_SPACESHIP) X(T_IS_SMALLER_OR_EQUAL)                  \
    X(T_IS_GREATER_OR_EQUAL) X(T_SL) X(T_SR) X(T_INSTANCEOF) X(T_INC) X(T_DEC) X(T_INT_CAST) X(T_DOUBLE_CAST)          \
    X(T_STRING_CAST) X(T_ARRAY_CAST) X(T_OBJECT_CAST) X(T_BOOL_CAST) X(T_UNSET_CAST) X(T_POW) X(T_NEW) X(T_CLONE)      \
    X(T_NOELSE) X(T_ELSEIF) X(T_ELSE) X(T_ENDIF) X(T_STATIC) X(T_ABSTRACT) X(T_FINAL) X(T_PRIVATE) X(T_PROTECTED)      \
    X(T_PUBLIC) X(T_LNUMBER) X(T_DNUMBER) X(T_STRING) X(T_VARIABLE) X(T_INLINE_HTML) X(T_ENCAPSED_AND_WHITESPACE)      \
    X(T_CONSTANT_ENCAPSED_STRING) X(T_STRING_VARNAME) X(T_NUM_STRING) X(T_EXIT) X(T_IF) X(T_ECHO) X(T_DO) X(T_WHILE)   \
    X(T_ENDWHILE) X(T_FOR) X(T_ENDFOR) X(T_FOREACH) X(T_ENDFOREACH) X(T_DECLARE) X(T_ENDDECLARE) X(T_AS) X(T_SWITCH)   \
    X(T_ENDSWITCH) X(T_CASE) X(T_DEFAULT) X(T_BREAK) X(T_CONTINUE) X(T_GOTO) X(T_FUNCTION) X(T_CONST) X(T_RETURN)      \
    X(T_TRY) X(T_CATCH) X(T_FINALLY) X(T_THROW) X(T_USE) X(T_INSTEADOF) X(T_GLOBAL) X(T_VAR) X(T_UNSET) X(T_ISSET)     \
    X(T_EMPTY) X(T_HALT_COMPILER) X(T_CLASS) X(T_TRAIT) X(T_INTERFACE) X(T_EXTENDS) X(T_IMPLEMENTS)                    \
    X(T_OBJECT_OPERATOR) X(T_LIST) X(T_ARRAY) X(T_CALLABLE) X(T_LINE) X(T_FILE) X(T_DIR) X(T_CLASS_C) X(T_TRAIT_C)     \
    X(T_METHOD_C) X(T_FUNC_C) X(T_COMMENT) X(T_DOC_COMMENT) X(T_OPEN_TAG) X(T_OPEN_TAG_WITH_ECHO) X(T_CLOSE_TAG)       \
    X(T_WHITESPACE) X(T_START_HEREDOC) X(T_END_HEREDOC) X(T_DOLLAR_OPEN_CURLY_BRACES) X(T_CURLY_OPEN)                  \
    X(T_DOUBLE_COLON) X(T_NAMESPACE) X(T_NS_C) X(T_NS_SEPARATOR) X(T_ELLIPSIS) X(T_ERROR)
// clang-format on

enum vorn_token : int {
    T_UNDEFINED = 257,
#define VORN_TOKEN_NAME(name) name,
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
    bool heredoc_scan_ahead;    // looking for the closing marker of a heredoc: nothing is decoded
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

// Colours of highlighted source, told apart by address.
struct vorn_highlight_colors {
    const char* html;
    const char* comment;
    const char* default_text;
    const char* string;
    const char* keyword;
};

extern "C" {
extern vorn_language_scanner_globals language_scanner_globals;

void vorn_scanner_activate();
void vorn_scanner_deactivate();
int open_file_for_scanning(vorn_file_handle* file);
int vorn_prepare_string_for_scanning(vval* source, const char* description);
size_t vorn_get_scanned_file_offset();               // of the next byte to scan, in the file; SIZE_MAX: unknown
void vorn_save_lexical_state(vorn_lex_state* state); // and starts afresh
void vorn_restore_lexical_state(vorn_lex_state* state);

// Scripts in other encodings.
int vorn_multibyte_set_filter(const vorn_encoding* encoding); // null: detected
void vorn_multibyte_yyinput_again(vorn_encoding_filter old_filter, const vorn_encoding* old_encoding);

// The next token; its value, if it has one, goes to the caller. With a place for a leaf the value goes there, and
// tags, whitespace and comments are passed over: that is how the grammar reads.
int lex_scan(vval* value, vorn_ast** leaf);

// Highlighting and stripping write what is left of the input.
void vorn_highlight(vorn_highlight_colors* colors);
void vorn_strip();
void vorn_html_putc(char c);
void vorn_html_puts(const char* text, size_t length);
int highlight_file(const char* filename, vorn_highlight_colors* colors);
int highlight_string(vval* source, vorn_highlight_colors* colors, const char* description);
}

// ---- the grammar ----

int vornparse();                          // 0: the tree hangs in compiler_globals.ast; else an exception is pending
int vorn_lex_next_token(vorn_ast** leaf); // what the grammar reads from
void vorn_lex_tstring(vval* value);       // the reserved word that was just scanned, as a name
