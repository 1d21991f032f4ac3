// The compiler's state: for a request, for a source file, for an op array. And what the grammar's actions call.
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_list.h"
#include "vorn_gen.h"
#include "vorn_language_scanner.h"

static constexpr size_t first_arena_page = 65536;

extern "C" {

vorn_compiler_globals compiler_globals;

void vorn_compiler_activate() {
    compiler_globals.arena = vorn_arena_create(first_arena_page);
    compiler_globals.context = {};
    compiler_globals.active_op_array = nullptr;
    vorn_compiler_reset_stacks();
    vorn_init_rsrc_list();
    vorn_hash_init(&compiler_globals.filenames_table, 8, vval_ptr_dtor);
    vorn_llist_init(
        &compiler_globals.open_files, sizeof(vorn_file_handle),
        [](void* handle) { vorn_file_handle_dtor(static_cast<vorn_file_handle*>(handle)); }, false);
    compiler_globals.unclean_shutdown = false;
}

void vorn_compiler_reset_stacks() {
    vorn_stack_init(&compiler_globals.loop_var_stack, sizeof(vorn_loop_var));
    vorn_stack_init(&compiler_globals.delayed_oplines_stack, sizeof(vorn_op));
    compiler_globals.active_class_entry = nullptr;
    compiler_globals.in_compilation = false;
    compiler_globals.start_lineno = 0;
    compiler_globals.encoding_declared = false;
}

void vorn_compiler_deactivate() {
    vorn_stack_destroy(&compiler_globals.loop_var_stack);
    vorn_stack_destroy(&compiler_globals.delayed_oplines_stack);
    compiler_globals.compiled_filename = nullptr; // a fatal error of the compiler has left it set
    vorn_hash_destroy(&compiler_globals.filenames_table);
    vorn_arena_destroy(compiler_globals.arena);
    compiler_globals.arena = nullptr;
}

vorn_string* vorn_set_compiled_filename(vorn_string* name) {
    if (vval* known = vorn_hash_find(&compiler_globals.filenames_table, name))
        return compiler_globals.compiled_filename = known->str;
    name = vorn_new_interned_string(vorn_string_copy(name));
    vval value;
    value.set_string(name);
    vorn_hash_add_new(&compiler_globals.filenames_table, name, &value);
    return compiler_globals.compiled_filename = name;
}

void vorn_restore_compiled_filename(vorn_string* name) { compiler_globals.compiled_filename = name; }
vorn_string* vorn_get_compiled_filename() { return compiler_globals.compiled_filename; }
uint32_t vorn_get_compiled_lineno() { return compiler_globals.vorn_lineno; }
bool vorn_is_compiling() { return compiler_globals.in_compilation; }
}

static void free_table(vorn_array* table) {
    if (!table) return;
    vorn_hash_destroy(table);
    _efree(table);
}

void vorn_enter_op_array_context(vorn_op_array_context* saved) {
    *saved = compiler_globals.context;
    compiler_globals.context = {
        .opcodes_size = 64, .fast_call_var = UINT32_MAX, .try_catch_offset = UINT32_MAX, .current_loop = -1};
}

void vorn_leave_op_array_context(const vorn_op_array_context* saved) {
    _efree(compiler_globals.context.loops);
    free_table(compiler_globals.context.labels);
    free_table(compiler_globals.context.cv_index);
    compiler_globals.context = *saved;
}

void vorn_enter_file_context(vorn_file_context* saved) {
    *saved = compiler_globals.file_context;
    compiler_globals.file_context = {};
    vorn_hash_init(&compiler_globals.file_context.seen_symbols, 8, nullptr);
}

void vorn_leave_file_context(const vorn_file_context* saved) {
    vorn_end_namespace();
    vorn_hash_destroy(&compiler_globals.file_context.seen_symbols);
    compiler_globals.file_context = *saved;
}

void vorn_register_seen_symbol(vorn_string* name, uint32_t kind) {
    if (vval* seen = vorn_hash_find(&compiler_globals.file_context.seen_symbols, name)) {
        seen->num |= kind;
    } else {
        vval value;
        value.set_long(kind);
        vorn_hash_add_new(&compiler_globals.file_context.seen_symbols, name, &value);
    }
}

void vorn_stop_lexing() {
    vorn_language_scanner_globals& scanner = language_scanner_globals;
    if (scanner.on_event) scanner.on_event(VORN_SCANNER_STOP, 0, 0, scanner.on_event_context);
    scanner.yy_cursor = scanner.yy_limit;
}

static void declare_encoding(vval* name) {
    compiler_globals.encoding_declared = true;
    vorn_string* text = vval_get_string(name);
    const vorn_encoding* encoding = vorn_multibyte_fetch_encoding(text->bytes);
    if (!encoding) vorn_error(E_COMPILE_WARNING, "Unsupported encoding [%s]", text->bytes);
    vorn_string_release(text);
    if (!encoding) return;
    vorn_encoding_filter old_filter = language_scanner_globals.input_filter;
    const vorn_encoding* old_encoding = language_scanner_globals.script_encoding;
    vorn_multibyte_set_filter(encoding);
    if (language_scanner_globals.input_filter != old_filter || (old_filter && encoding != old_encoding))
        vorn_multibyte_yyinput_again(old_filter, old_encoding);
}

bool vorn_handle_encoding_declaration(vorn_ast* directives) {
    vorn_ast_list* list = vorn_ast_as_list(directives);
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast *name = list->child[i]->child[0], *value = list->child[i]->child[1];
        if (!vorn_string_equals_ci(vorn_ast_get_str(name), "encoding")) continue;
        if (value->kind != VORN_AST_VVAL) {
            vorn_throw_exception(vorn_ce_compile_error, "Encoding must be a literal", 0);
            return false;
        }
        if (compiler_globals.multibyte) declare_encoding(vorn_ast_get_vval(value));
        else
            vorn_error(E_COMPILE_WARNING,
                       "declare(encoding=...) ignored because Vorn multibyte feature is turned off by settings");
    }
    return true;
}

void vorn_negate_numeric_index(vval* index) {
    if (index->is_long()) {
        if (index->num) index->num = -index->num;
        else index->set_new_string(vorn_string_init("-0")); // not the integer 0
        return;
    }
    vorn_string* text = index->str;
    index->set_new_string(vorn_string_concat("-", vorn_view(text)));
    vorn_string_release(text);
}
