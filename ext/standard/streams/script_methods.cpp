#include "script_methods.h"

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"

bool kiv_method_result::take_truth() {
    return !value.is_undef() && take([](vval* result) -> bool { return vval_is_true(result); });
}

int64_t kiv_method_result::take_integer() {
    return value.is_undef() ? 0 : take([](vval* result) { return vval_get_long(result); });
}

bool kiv_object_is_alive(const vval* object) {
    return executor_globals.active && !object->obj->gc.has(OBJECT_FREE_CALLED);
}

kiv_method_result kiv_call_script_method(vval* object, std::string_view name, std::span<vval> arguments) {
    kiv_method_result result{};
    if (kiv_object_is_alive(object) && !executor_globals.exception) {
        vval method = vorn_text_value(name), returned;
        int called = _call_user_function_ex(object, &method, &returned, static_cast<uint32_t>(arguments.size()),
                                            arguments.data(), false);
        result.is_missing = called != SUCCESS && !executor_globals.exception;
        vval_copy_deref(&result.value, &returned);
        vval_release(&returned);
        vval_release(&method);
    }
    for (vval& argument : arguments) vval_release(&argument);
    return result;
}
