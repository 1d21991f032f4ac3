// Include, eval and exit; code that native callers evaluate.
#include "call.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn.h"

namespace {

vorn_op_array* const already_included = reinterpret_cast<vorn_op_array*>(~uintptr_t{0});

bool names_file(const vorn_string* name) { return std::strlen(name->bytes) == name->len; }

vorn_op_array* failed(int kind, const vorn_string* name) {
    bool required = kind == INCLUDE_REQUIRE || kind == INCLUDE_REQUIRE_ONCE;
    vorn_message_dispatcher(required ? VORN_MESSAGE_REQUIRE_FAILED : VORN_MESSAGE_INCLUDE_FAILED, name->bytes);
    return nullptr;
}

// The files that include_once and require_once are reading. A wrapper in script may include one of them to read it:
// that does nothing, or it would never end.
struct file_being_read {
    vorn_string* path;
    file_being_read* outer;
};
file_being_read* innermost_read;

bool is_being_read(const vorn_string* path) {
    file_being_read* each = innermost_read;
    while (each && !vorn_string_equals(each->path, path)) each = each->outer;
    return each;
}

// Reads the whole file, or closes it and gives false.
bool load(vorn_file_handle* file) {
    file_being_read own{vorn_string_copy(file->opened_path), innermost_read}; // a failure releases the file's own path
    innermost_read = &own;
    auto leave = [outer = own.outer] { innermost_read = outer; };
    char* text;
    size_t length;
    bool is_loaded = false;
    vorn_undo_if_fatal([&] { is_loaded = vorn_stream_fixup(file, &text, &length) == SUCCESS; }, leave);
    leave();
    vorn_string_release(own.path);
    if (!is_loaded || !has_exception()) return is_loaded;
    vorn_file_handle_dtor(file); // the exception may have ended the text early
    return false;
}

// The resolved path or the name; the holder is the caller's.
vorn_op_array* compile_once(int kind, vorn_string* name) {
    vorn_string* path = vorn_resolve_path ? vorn_resolve_path(name->bytes, name->len) : nullptr;
    if (path && vorn_hash_exists(&executor_globals.included_files, path)) {
        vorn_string_release(path);
        return already_included;
    }
    if (!path) {
        if (!names_file(name)) return failed(kind, name);
        path = vorn_string_copy(name);
    }
    vorn_file_handle file{};
    vorn_op_array* code = nullptr;
    if (vorn_stream_open(path->bytes, &file) != SUCCESS) {
        failed(kind, name);
    } else {
        if (!file.opened_path) file.opened_path = vorn_string_copy(path);
        const bool is_known =
            vorn_hash_exists(&executor_globals.included_files, file.opened_path) || is_being_read(file.opened_path);
        // A file that can't be read isn't included, and may be tried again.
        if (!is_known && !load(&file)) {
            failed(kind, name);
        } else if (!is_known && vorn_hash_add_empty_element(&executor_globals.included_files, file.opened_path)) {
            code = vorn_compile_file(&file, kind == INCLUDE_INCLUDE_ONCE ? INCLUDE_INCLUDE : INCLUDE_REQUIRE);
            vorn_destroy_file_handle(&file);
        } else { // the same file under another name, or what its reading has included
            vorn_file_handle_dtor(&file);
            code = already_included;
        }
    }
    vorn_string_release(path);
    return code;
}

// Null: nothing to run, an error was reported.
vorn_op_array* compile_include_operand(vval* value, int kind) {
    vorn_string* name = vval_get_string(value);
    vorn_op_array* code;
    vval text;
    text.set_string(name);
    switch (kind) {
    case INCLUDE_EVAL: {
        char* description = vorn_make_compiled_string_description("eval()'d code");
        code = vorn_compile_string(&text, description);
        _efree(description);
        break;
    }
    case INCLUDE_INCLUDE_ONCE:
    case INCLUDE_REQUIRE_ONCE: code = compile_once(kind, name); break;
    default: code = names_file(name) ? compile_filename(kind, &text) : failed(kind, name);
    }
    vorn_string_release(name);
    return code;
}

void discard(vorn_op_array* code) {
    destroy_op_array(code);
    _efree(code);
}

struct IncludeOrEval {
    static constexpr bool switches_frame = true;
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        vorn_op_array* code =
            compile_include_operand(vval_deref(defined<A>(f, operand, op->op1)), static_cast<int>(op->extended_value));
        free_operand<A>(operand);
        return enter(f, op, code);
    }
    static Next enter(Frame* f, Next op, vorn_op_array* code) {
        vval* ret = result_used(op) ? result(f, op) : nullptr;
        bool runs = code && code != already_included;
        if (has_exception()) {
            if (runs) discard(code);
            if (ret) ret->set_undef();
            return vm_rethrow(f);
        }
        if (!runs) {
            if (ret) ret->set_bool(code);
            return op + 1;
        }
        if (ret) ret->set_null();
        code->scope = f->func->common.scope;
        uint32_t info = FRAME_CODE | FRAME_HAS_SYMBOL_TABLE | (f->This.is_object() ? uint32_t{FRAME_WITH_OBJECT} : 0);
        Frame* frame = vm_push_frame(info, reinterpret_cast<vorn_function*>(code), 0, f->This.ptr);
        frame->symbol_table = f->has(FRAME_HAS_SYMBOL_TABLE) ? f->symbol_table : vorn_rebuild_symbol_table();
        vorn_init_code_execute_data(frame, code, ret);
        if (vorn_execute_ex == execute_ex) return poll(frame, frame->opline);
        frame->add(FRAME_TOP);
        vorn_execute_ex(frame);
        vm_pop_frame(frame);
        discard(code);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
};

struct Exit {
    template <Kind A> static Next run(Frame* f, Next op) {
        f->opline = op;
        if constexpr (A != Kind::None) {
            vval *operand = operand1<A>(f, op), *value = vval_deref(defined<A>(f, operand, op->op1));
            if (value->is_long()) executor_globals.exit_status = static_cast<int32_t>(value->num);
            else if (!has_exception()) vorn_print_vval(value, 0);
            free_operand<A>(operand);
        }
        vorn_bailout();
    }
};

} // namespace

extern "C" {

int vorn_eval_stringl(const char* code, size_t length, vval* result, const char* description) {
    vval source;
    if (result) {
        smart_str text{};
        smart_str_append(&text, "return ");
        smart_str_append(&text, std::string_view{code, length});
        smart_str_append(&text, ';');
        source.set_new_string(smart_str_extract(&text));
    } else {
        source.set_new_string(vorn_string_init(code, length));
    }
    uint32_t options = compiler_globals.compiler_options;
    compiler_globals.compiler_options = 0;
    vorn_op_array* op_array = vorn_compile_string(&source, description);
    compiler_globals.compiler_options = options;
    if (!op_array) {
        vval_release(&source);
        return FAILURE;
    }

    bool no_extensions = executor_globals.no_extensions;
    executor_globals.no_extensions = true;
    op_array->scope = vorn_get_executed_scope();
    vval value;
    value.set_undef();
    bool finished = vorn_guard([&] { vorn_execute(op_array, &value); });
    executor_globals.no_extensions = no_extensions;
    discard(op_array);
    if (!finished) vorn_bailout();
    if (!result) vval_release(&value);
    else if (value.is_undef()) result->set_null();
    else vval_move(result, &value);
    vval_release(&source);
    return SUCCESS;
}

int vorn_eval_string(const char* code, vval* result, const char* description) {
    return vorn_eval_stringl(code, std::strlen(code), result, description);
}

int vorn_eval_stringl_ex(const char* code, size_t length, vval* result, const char* description,
                         int handle_exceptions) {
    int done = vorn_eval_stringl(code, length, result, description);
    if (!handle_exceptions || !executor_globals.exception) return done;
    vorn_exception_error(executor_globals.exception, E_ERROR);
    return FAILURE;
}

int vorn_eval_string_ex(const char* code, vval* result, const char* description, int handle_exceptions) {
    return vorn_eval_stringl_ex(code, std::strlen(code), result, description, handle_exceptions);
}
}

const vm_entry vm_include[] = {
    instruction<VORN_INCLUDE_OR_EVAL, IncludeOrEval>(),
    instruction<VORN_EXIT, Exit>(),
    {},
};
