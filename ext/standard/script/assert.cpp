// Assertions, and what happens when one fails.
#include <cstdlib>

#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

struct assert_state {
    vval callback;       // this request's; null: switched off, undefined: that of callback_text
    char* callback_text; // from the configuration; the C library's memory
    bool active;
    bool bail;
    bool warning;
    bool quiet_eval;
    bool exception;
} kiv_assert_globals;

vorn_class_entry* assertion_error;

enum assert_option : int64_t {
    ASSERT_ACTIVE = 1,
    ASSERT_CALLBACK = 2,
    ASSERT_BAIL = 3,
    ASSERT_WARNING = 4,
    ASSERT_QUIET_EVAL = 5,
    ASSERT_EXCEPTION = 6,
};

void set_callback(vval value) { vval_replace(&kiv_assert_globals.callback, &value); }

int on_change_callback(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int) {
    const bool is_set = value && value->len;
    if (executor_globals.current_execute_data) {
        vval callback;
        if (is_set) callback.set_string(vorn_string_init(vorn_view(value)));
        else callback.set_null();
        set_callback(callback);
    } else {
        char* text = is_set ? vorn_strndup(value->bytes, value->len) : nullptr;
        std::free(std::exchange(kiv_assert_globals.callback_text, text));
    }
    return SUCCESS;
}

void change_directive(std::string_view name, vval* value) {
    vorn_string* directive = vorn_string_init(name);
    vorn_string* text = vval_get_string(value);
    vorn_alter_ini_entry_ex(directive, text, INI_USER, VORN_INI_STAGE_RUNTIME, false);
    vorn_string_release(text);
    vorn_string_release(directive);
}

// The callback in force, or null.
vval* current_callback() {
    assert_state& g = kiv_assert_globals;
    if (g.callback.is_undef() && g.callback_text)
        g.callback.set_string(vorn_string_init(std::string_view(g.callback_text)));
    return g.callback.is_undef() || g.callback.is_null() ? nullptr : &g.callback;
}

// Whether the code's value is true. Without an answer when it doesn't compile, or throws an exception.
std::optional<bool> evaluate(const vorn_string* code, vval* description) {
    const int level = executor_globals.error_reporting;
    if (kiv_assert_globals.quiet_eval) executor_globals.error_reporting = 0;
    char* source = vorn_make_compiled_string_description("assert code");
    vval value;
    const int result = vorn_eval_stringl(code->bytes, code->len, &value, source);
    _efree(source);
    if (kiv_assert_globals.quiet_eval) executor_globals.error_reporting = level;
    if (result == SUCCESS) {
        const bool holds = vorn_is_true(&value);
        vval_release(&value);
        if (executor_globals.exception) return {};
        return holds;
    }
    if (description) {
        vorn_string* text = vval_get_string(description);
        vorn_throw_error(nullptr, "Failure evaluating code: \n%s:\"%s\"", text->bytes, code->bytes);
        vorn_string_release(text);
    } else {
        vorn_throw_error(nullptr, "Failure evaluating code: \n%s", code->bytes);
    }
    if (kiv_assert_globals.bail) vorn_bailout();
    return {};
}

void call_callback(const vval* callback, vorn_string* code, vval* description) {
    vval function, result, arguments[4];
    vval_copy(&function, callback); // it may set another one
    arguments[0].set_string(vorn_string_init(std::string_view(vorn_get_executed_filename())));
    arguments[1].set_long(vorn_get_executed_lineno());
    if (code) arguments[2].set_string(vorn_string_copy(code));
    else arguments[2].set_empty_string();
    if (description) arguments[3].set_string(vval_get_string(description));
    result.set_undef();
    const uint32_t count = description ? 4 : 3;
    ++vorn_interruptions;
    _call_user_function_ex(nullptr, &function, &result, count, arguments, true);
    --vorn_interruptions;
    for (uint32_t i = 0; i < count; ++i) vval_release(&arguments[i]);
    vval_release(&result);
    vval_release(&function);
}

void throw_failure(vval* description) {
    if (!description) {
        vorn_throw_exception(assertion_error, nullptr, E_ERROR);
    } else if (description->is_object() && instanceof_function(description->obj->ce, vorn_ce_throwable)) {
        vval exception;
        vval_copy(&exception, description);
        vorn_throw_exception_object(&exception);
    } else {
        vorn_string* text = vval_get_string(description);
        vorn_throw_exception(assertion_error, text->bytes, E_ERROR);
        vorn_string_release(text);
    }
}

void warn_of_failed_assertion(const vorn_string* code, vval* description) {
    if (!description) {
        if (code) kiv_warn("Assertion \"%s\" failed", code->bytes);
        else kiv_warn("Assertion failed");
        return;
    }
    vorn_string* text = vval_get_string(description);
    if (code) kiv_warn("%s: \"%s\" failed", text->bytes, code->bytes);
    else kiv_warn("%s failed", text->bytes);
    vorn_string_release(text);
}

void fn_assert(vorn_execute_data* frame, vval* return_value) {
    const assert_state& g = kiv_assert_globals;
    if (!g.active) return return_value->set_true();
    vval *assertion, *description = nullptr;
    if (!read_args(frame, assertion, OPTIONAL, description)) return;

    vorn_string* code = assertion->is_string() ? assertion->str : nullptr;
    bool holds;
    if (code) {
        return_value->set_false();
        if (vorn_forbid_dynamic_call("assert() with string argument") != SUCCESS) return;
        kiv_error_docref0(nullptr, E_DEPRECATED, "Calling assert() with a string argument is deprecated");
        std::optional<bool> answer = evaluate(code, description);
        if (!answer) return;
        holds = *answer;
    } else {
        holds = vorn_is_true(assertion);
    }
    return_value->set_bool(holds);
    if (holds) return;

    if (const vval* callback = current_callback()) call_callback(callback, code, description);
    if (g.exception) throw_failure(description);
    else if (g.warning) warn_of_failed_assertion(code, description);
    if (g.bail) vorn_bailout();
}

void fn_assert_options(vorn_execute_data* frame, vval* return_value) {
    int64_t what;
    vval* value = nullptr;
    if (!read_args(frame, what, OPTIONAL, value)) return;
    auto flag = [=](bool is_set, std::string_view directive) {
        return_value->set_long(is_set);
        if (value) change_directive(directive, value);
    };
    const assert_state& g = kiv_assert_globals;
    switch (what) {
    case ASSERT_ACTIVE: return flag(g.active, "assert.active");
    case ASSERT_BAIL: return flag(g.bail, "assert.bail");
    case ASSERT_WARNING: return flag(g.warning, "assert.warning");
    case ASSERT_QUIET_EVAL: return flag(g.quiet_eval, "assert.quiet_eval");
    case ASSERT_EXCEPTION: return flag(g.exception, "assert.exception");
    case ASSERT_CALLBACK:
        if (const vval* callback = current_callback()) vval_copy(return_value, callback);
        else return_value->set_null();
        if (value) {
            vval callback;
            vval_copy(&callback, value);
            set_callback(callback);
        }
        return;
    default: kiv_warn("Unknown value %ld", what); return_value->set_false();
    }
}

int kiv_assert_module_startup(int, int module_number) {
    using state = assert_state;
    state* s = &kiv_assert_globals;
    *s = {};
    s->callback.set_undef();
    const vorn_ini_entry_def directives[] = {
        ini_field("assert.active", "1", INI_ALL, OnUpdateBool, s, &state::active),
        ini_field("assert.bail", "0", INI_ALL, OnUpdateBool, s, &state::bail),
        ini_field("assert.warning", "1", INI_ALL, OnUpdateBool, s, &state::warning),
        ini_entry("assert.callback", nullptr, INI_ALL, on_change_callback),
        ini_field("assert.quiet_eval", "0", INI_ALL, OnUpdateBool, s, &state::quiet_eval),
        ini_field("assert.exception", "0", INI_ALL, OnUpdateBool, s, &state::exception),
        ini_table_end,
    };
    static constexpr vorn_constant_entry constants[] = {
        {"ASSERT_ACTIVE", ASSERT_ACTIVE},
        {"ASSERT_CALLBACK", ASSERT_CALLBACK},
        {"ASSERT_BAIL", ASSERT_BAIL},
        {"ASSERT_WARNING", ASSERT_WARNING},
        {"ASSERT_QUIET_EVAL", ASSERT_QUIET_EVAL},
        {"ASSERT_EXCEPTION", ASSERT_EXCEPTION},
    };
    vorn_register_ini_entries(directives, module_number);
    vorn_register_constants(constants, module_number);
    assertion_error = vorn_register_class("AssertionError", nullptr, vorn_ce_error);
    return SUCCESS;
}

int kiv_assert_request_shutdown(int, int) {
    vval undefined;
    undefined.set_undef();
    set_callback(undefined);
    return SUCCESS;
}

int kiv_assert_module_shutdown(int, int) {
    std::free(std::exchange(kiv_assert_globals.callback_text, nullptr));
    return SUCCESS;
}

} // namespace

extern const kiv_submodule kiv_submodule_assert = {
    .name = "assert",
    .startup = kiv_assert_module_startup,
    .shutdown = kiv_assert_module_shutdown,
    .request_shutdown = kiv_assert_request_shutdown,
    .after_request = [] { kiv_assert_globals.callback.set_undef(); },
};

extern const vorn_function_entry kiv_functions_assert[] = {
    function<"assert($assertion, $description=)">(fn_assert),
    function<"assert_options($what, $value=)">(fn_assert_options),
    function_table_end,
};
