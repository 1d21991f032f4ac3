// From a source to an op array: files and strings for the scanner, what a compile within a compile puts aside, and the
// compile itself.
#include <algorithm>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_highlight.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_gen.h"
#include "vorn_language_scanner.h"
#include "vorn_scan_strings.h"
#include "vorn_script_encoding.h"

vorn_language_scanner_globals language_scanner_globals;

vorn_op_array* (*vorn_compile_file)(vorn_file_handle* file, int kind) = compile_file;
vorn_op_array* (*vorn_compile_string)(vval* source, const char* description) = compile_string;

static vorn_language_scanner_globals& scanner = language_scanner_globals;

static void release_doc_comment() {
    if (compiler_globals.doc_comment) vorn_string_release(std::exchange(compiler_globals.doc_comment, nullptr));
}

static void start_stacks() {
    vorn_stack_init(&scanner.state_stack, sizeof(int));
    vorn_ptr_stack_init(&scanner.heredoc_label_stack);
}

static void destroy_stacks() {
    vorn_stack_destroy(&scanner.state_stack);
    vorn_ptr_stack_clean(&scanner.heredoc_label_stack, vorn_heredoc_label_free, true);
    vorn_ptr_stack_destroy(&scanner.heredoc_label_stack);
}

void vorn_scanner_activate() {
    compiler_globals.doc_comment = nullptr;
    compiler_globals.extra_fn_flags = 0;
    scanner.heredoc_scan_ahead = false;
    scanner.scanned_string_len = 0;
    scanner.script_filtered = nullptr;
    start_stacks();
}

void vorn_scanner_deactivate() {
    release_doc_comment();
    destroy_stacks();
    scanner.heredoc_scan_ahead = false;
    scanner.on_event = nullptr;
}

void vorn_save_lexical_state(vorn_lex_state* state) {
    state->yy_leng = scanner.yy_leng;
    state->yy_start = scanner.yy_start;
    state->yy_text = scanner.yy_text;
    state->yy_cursor = scanner.yy_cursor;
    state->yy_marker = scanner.yy_marker;
    state->yy_limit = scanner.yy_limit;
    state->state_stack = scanner.state_stack;
    state->heredoc_label_stack = scanner.heredoc_label_stack;
    state->in = scanner.yy_in;
    state->yy_state = scanner.yy_state;
    state->heredoc_scan_ahead = scanner.heredoc_scan_ahead;
    state->heredoc_indentation = scanner.heredoc_indentation;
    state->heredoc_indentation_uses_spaces = scanner.heredoc_indentation_uses_spaces;
    state->scanned_string_len = scanner.scanned_string_len;
    state->lineno = compiler_globals.vorn_lineno;
    state->filename = compiler_globals.compiled_filename;
    state->doc_comment = std::exchange(compiler_globals.doc_comment, nullptr);
    state->script_org = scanner.script_org;
    state->script_org_size = scanner.script_org_size;
    state->script_filtered = scanner.script_filtered;
    state->script_filtered_size = scanner.script_filtered_size;
    state->input_filter = scanner.input_filter;
    state->output_filter = scanner.output_filter;
    state->script_encoding = scanner.script_encoding;
    state->on_event = scanner.on_event;
    state->on_event_context = scanner.on_event_context;
    state->ast = compiler_globals.ast;
    state->ast_arena = compiler_globals.ast_arena;

    scanner.heredoc_scan_ahead = false;
    scanner.scanned_string_len = 0;
    scanner.script_filtered = nullptr; // belongs to the saved state
    start_stacks();
}

void vorn_restore_lexical_state(vorn_lex_state* state) {
    destroy_stacks();
    _efree(scanner.script_filtered);
    scanner.yy_leng = state->yy_leng;
    scanner.yy_start = state->yy_start;
    scanner.yy_text = state->yy_text;
    scanner.yy_cursor = state->yy_cursor;
    scanner.yy_marker = state->yy_marker;
    scanner.yy_limit = state->yy_limit;
    scanner.state_stack = state->state_stack;
    scanner.heredoc_label_stack = state->heredoc_label_stack;
    scanner.yy_in = state->in;
    scanner.yy_state = state->yy_state;
    scanner.heredoc_scan_ahead = state->heredoc_scan_ahead;
    scanner.heredoc_indentation = state->heredoc_indentation;
    scanner.heredoc_indentation_uses_spaces = state->heredoc_indentation_uses_spaces;
    scanner.scanned_string_len = state->scanned_string_len;
    compiler_globals.vorn_lineno = state->lineno;
    vorn_restore_compiled_filename(state->filename);
    release_doc_comment();
    compiler_globals.doc_comment = state->doc_comment;
    scanner.script_org = state->script_org;
    scanner.script_org_size = state->script_org_size;
    scanner.script_filtered = state->script_filtered;
    scanner.script_filtered_size = state->script_filtered_size;
    scanner.input_filter = state->input_filter;
    scanner.output_filter = state->output_filter;
    scanner.script_encoding = state->script_encoding;
    scanner.on_event = state->on_event;
    scanner.on_event_context = state->on_event_context;
    compiler_globals.ast = state->ast;
    compiler_globals.ast_arena = state->ast_arena;
}

// skipped: bytes of the file before these, when the host has read a first line.
static void set_input(unsigned char* bytes, size_t length, size_t skipped, const vorn_encoding* encoding) {
    scanner.input_filter = nullptr;
    scanner.output_filter = nullptr;
    scanner.script_org = bytes;
    scanner.script_org_size = length;
    if (compiler_globals.multibyte) {
        vorn_multibyte_set_filter(encoding);
        skipped += scanner.script_org - bytes;
        vorn_convert_script(&bytes, &length);
    }
    scanner.yy_text = scanner.yy_cursor = scanner.yy_marker = bytes;
    scanner.yy_limit = bytes + length;
    scanner.yy_start = bytes - skipped;
    release_doc_comment();
}

static void set_filename(vorn_string* name) { // takes over the holder
    vorn_set_compiled_filename(name);
    vorn_string_release(name);
}

// The handle's contents are handled by a pointer to the handle itself: a copy must point into the copy.
static void add_open_file(vorn_file_handle* file) {
    vorn_llist_add_element(&compiler_globals.open_files, file);
    auto* copy = reinterpret_cast<vorn_file_handle*>(compiler_globals.open_files.tail->data);
    auto* self = reinterpret_cast<char*>(file);
    auto* handle = static_cast<char*>(file->handle.stream.stream_handle);
    if (handle >= self && handle < self + sizeof *file)
        file->handle.stream.stream_handle = copy->handle.stream.stream_handle =
            reinterpret_cast<char*>(copy) + (handle - self);
}

int open_file_for_scanning(vorn_file_handle* file) {
    // The host may have read a first line. A C file tells its length; a stream is longer by that than what is left.
    size_t skipped = 0, size = 0;
    if (compiler_globals.start_lineno == 2) {
        const vorn_stream& stream = file->handle.stream;
        if (file->type == VORN_HANDLE_FP && file->handle.fp) skipped = std::max(std::ftell(file->handle.fp), 0L);
        else if (file->type == VORN_HANDLE_STREAM && stream.fsizer) size = stream.fsizer(stream.stream_handle);
    }
    char* bytes;
    size_t length;
    if (vorn_stream_fixup(file, &bytes, &length) != SUCCESS) return FAILURE;
    add_open_file(file);
    scanner.yy_in = file;
    if (length == SIZE_MAX) vorn_error_noreturn(E_COMPILE_ERROR, "vorn_stream_mmap() failed");
    if (size > length) skipped = size - length;
    set_input(reinterpret_cast<unsigned char*>(bytes), length, skipped, nullptr);
    scanner.yy_state = VORN_SCAN_INITIAL;
    set_filename(file->opened_path ? vorn_string_copy(file->opened_path)
                                   : vorn_string_init(std::string_view{file->filename}));
    compiler_globals.vorn_lineno = std::max(std::exchange(compiler_globals.start_lineno, 0), 1u);
    return SUCCESS;
}

// The text gets the zero bytes that the scanner needs behind it; its length stays.
int vorn_prepare_string_for_scanning(vval* source, const char* description) {
    vorn_string* old = source->str;
    size_t length = old->len;
    vorn_string* text = vorn_string_alloc(length + VORN_MMAP_AHEAD);
    std::memcpy(text->bytes, old->bytes, length);
    std::memset(text->bytes + length, 0, VORN_MMAP_AHEAD + 1);
    text->len = length;
    source->set_new_string(text);
    vorn_string_release(old);

    scanner.yy_in = nullptr;
    set_input(reinterpret_cast<unsigned char*>(text->bytes), length, 0, vorn_multibyte_get_internal_encoding());
    set_filename(vorn_string_init(std::string_view{description}));
    compiler_globals.vorn_lineno = 1;
    return SUCCESS;
}

void vorn_destroy_file_handle(vorn_file_handle* file) {
    vorn_llist_del_element(&compiler_globals.open_files, file, [](void* open, void* closed) {
        return vorn_compare_file_handles(static_cast<vorn_file_handle*>(open), static_cast<vorn_file_handle*>(closed));
    });
    // What the handle owned went with the list's copy.
    file->opened_path = nullptr;
    if (file->free_filename) file->filename = nullptr;
}

static constexpr size_t arena_size = 32768;

static vorn_op_array* compile_tree(uint8_t type) {
    uint32_t last_line = compiler_globals.vorn_lineno;
    vorn_op_array* outer = compiler_globals.active_op_array;
    auto* op_array = emalloc<vorn_op_array>();
    init_op_array(op_array, type, 64);
    compiler_globals.active_op_array = op_array;
    if (vorn_ast_process) vorn_ast_process(compiler_globals.ast);

    vorn_file_context file_context;
    vorn_op_array_context context;
    vorn_enter_file_context(&file_context);
    vorn_enter_op_array_context(&context);
    vorn_begin_code(); // a compile that ended in a fatal error has left its loops on the stack
    vorn_gen_top_statement(compiler_globals.ast);
    compiler_globals.vorn_lineno = last_line;
    vorn_emit_final_return(type == VORN_USER_FUNCTION);
    op_array->line_start = 1;
    op_array->line_end = last_line;
    pass_two(op_array);
    vorn_end_code();
    vorn_leave_op_array_context(&context);
    vorn_leave_file_context(&file_context);
    compiler_globals.active_op_array = outer;
    return op_array;
}

// What was prepared for scanning; null with an exception pending when it isn't a script.
static vorn_op_array* vorn_compile(uint8_t type) {
    bool was_compiling = std::exchange(compiler_globals.in_compilation, true);
    compiler_globals.ast = nullptr;
    compiler_globals.ast_arena = vorn_arena_create(arena_size);
    vorn_op_array* op_array = vornparse() == 0 ? compile_tree(type) : nullptr;
    vorn_ast_destroy(compiler_globals.ast);
    vorn_arena_destroy(compiler_globals.ast_arena);
    compiler_globals.in_compilation = was_compiling;
    return op_array;
}

vorn_op_array* compile_file(vorn_file_handle* file, int kind) {
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    bool opened = open_file_for_scanning(file) == SUCCESS;
    vorn_op_array* op_array = opened ? vorn_compile(VORN_USER_FUNCTION) : nullptr;
    vorn_restore_lexical_state(&outer);
    if (opened) return op_array;
    bool required = kind == INCLUDE_REQUIRE;
    vorn_message_dispatcher(required ? VORN_MESSAGE_REQUIRE_FAILED : VORN_MESSAGE_INCLUDE_FAILED, file->filename);
    if (required && !executor_globals.exception) vorn_bailout();
    return nullptr;
}

static vorn_file_handle file_by_name(const char* name) {
    vorn_file_handle file{};
    file.filename = name;
    file.type = VORN_HANDLE_FILENAME;
    return file;
}

vorn_op_array* compile_filename(int kind, vval* filename) {
    vorn_string* name = vval_get_string(filename);
    vorn_file_handle file = file_by_name(name->bytes);
    vorn_op_array* op_array = vorn_compile_file(&file, kind);
    if (op_array && file.handle.stream.stream_handle)
        vorn_hash_add_empty_element(&executor_globals.included_files, file.opened_path ? file.opened_path : name);
    vorn_destroy_file_handle(&file);
    vorn_string_release(name);
    return op_array;
}

vorn_op_array* compile_string(vval* source, const char* description) {
    vval text;
    text.set_string(vval_get_string(source));
    if (!text.str->len) {
        vorn_string_release(text.str);
        return nullptr;
    }
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    vorn_op_array* op_array = nullptr;
    if (vorn_prepare_string_for_scanning(&text, description) == SUCCESS) {
        scanner.yy_state = VORN_SCAN_CODE;
        op_array = vorn_compile(VORN_EVAL_CODE);
    }
    vorn_restore_lexical_state(&outer);
    vorn_string_release(text.str);
    return op_array;
}

int highlight_file(const char* filename, vorn_highlight_colors* colors) {
    vorn_file_handle file = file_by_name(filename);
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    bool opened = open_file_for_scanning(&file) == SUCCESS;
    if (opened) vorn_highlight(colors);
    vorn_restore_lexical_state(&outer);
    if (!opened) {
        vorn_message_dispatcher(VORN_MESSAGE_HIGHLIGHT_FAILED, filename);
        return FAILURE;
    }
    vorn_destroy_file_handle(&file);
    return SUCCESS;
}

int highlight_string(vval* source, vorn_highlight_colors* colors, const char* description) {
    vval text;
    text.set_string(vval_get_string(source));
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    int result = vorn_prepare_string_for_scanning(&text, description);
    if (result == SUCCESS) {
        scanner.yy_state = VORN_SCAN_INITIAL;
        vorn_highlight(colors);
    }
    vorn_restore_lexical_state(&outer);
    vorn_string_release(text.str);
    return result;
}
