// The scanner of script source, its state and who else may drive it (highlighting, stripping, tokens).
#pragma once

#include "vorn_compile.h"

using vorn_encoding_filter = size_t (*)(unsigned char** out, size_t* out_length, const unsigned char* bytes,
                                        size_t length); // SIZE_MAX: failure
using vorn_scanner_event_func = void (*)(int event, int token, int line, void* context);

struct vorn_language_scanner_globals {
    vorn_file_handle* yy_in; // null: a string is scanned
    vorn_file_handle* yy_out;
    uint32_t yy_leng;
    unsigned char* yy_start; // offsets count from here
    unsigned char* yy_text;  // the token
    unsigned char* yy_cursor;
    unsigned char* yy_marker;
    unsigned char* yy_limit; // 32 zero bytes follow
    int yy_state;
    vorn_stack state_stack;
    vorn_ptr_stack heredoc_label_stack;
    bool heredoc_scan_ahead;
    int heredoc_indentation;
    bool heredoc_indentation_uses_spaces;
    unsigned char* script_org;
    size_t script_org_size;
    unsigned char* script_filtered;
    size_t script_filtered_size;
    vorn_encoding_filter input_filter;
    vorn_encoding_filter output_filter;
    const vorn_encoding* script_encoding;
    int scanned_string_len;
    vorn_scanner_event_func on_event;
    void* on_event_context;
};

struct vorn_heredoc_label {
    char* label;
    int length;
    int indentation;
    bool indentation_uses_spaces;
};

// What one scan puts aside for another.
struct vorn_lex_state {
    uint32_t yy_leng;
    unsigned char* yy_start;
    unsigned char* yy_text;
    unsigned char* yy_cursor;
    unsigned char* yy_marker;
    unsigned char* yy_limit;
    vorn_stack state_stack;
    vorn_ptr_stack heredoc_label_stack;
    vorn_file_handle* in;
    int yy_state;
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

extern "C" {
extern vorn_language_scanner_globals language_scanner_globals;

void vorn_scanner_activate();
void vorn_scanner_deactivate();
int open_file_for_scanning(vorn_file_handle* file);
int vorn_prepare_string_for_scanning(vval* source, const char* description);
size_t vorn_get_scanned_file_offset();
int vorn_multibyte_set_filter(const vorn_encoding* encoding);
void vorn_save_lexical_state(vorn_lex_state* state);
void vorn_restore_lexical_state(vorn_lex_state* state);
}
