// The Core module: its table, and script functions about functions, constants, modules, resources and memory.
#include "vorn_builtin_functions.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_gc.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/vm/vorn_globals.h"
#include "core.h"
#include "vorn.h"
#include "vorn_api.h"
#include "vorn_constants.h"
#include "vorn_extensions.h"
#include "vorn_ini.h"
#include "vorn_list.h"

vorn_class_entry* vorn_standard_class_def;

namespace {

// The frame of the function that called; null with a warning, or when it was called in a way that hides its caller.
vorn_execute_data* calling_function(vorn_execute_data* frame, const char* name) {
    vorn_execute_data* caller = frame->prev_execute_data;
    if (caller->has(FRAME_CODE)) {
        vorn_error(E_WARNING, "%s:  Called from the global scope - no function context", name);
        return nullptr;
    }
    return vorn_forbid_dynamic_call(name) == SUCCESS ? caller : nullptr;
}

void copy_argument(vval* to, vorn_execute_data* function, uint32_t n) {
    vval* argument = vorn_passed_argument(function, n);
    if (argument && !argument->is_undef()) vval_copy_deref(to, argument);
    else to->set_null();
}

void fn_func_num_args(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vorn_execute_data* function = calling_function(frame, "func_num_args()");
    return_value->set_long(function ? int64_t{function->num_args()} : -1);
}

void fn_func_get_arg(vorn_execute_data* frame, vval* return_value) {
    int64_t n;
    if (!read_args(frame, n)) return;
    return_value->set_false();
    if (n < 0) return vorn_error(E_WARNING, "func_get_arg():  The argument number should be >= 0");
    vorn_execute_data* function = calling_function(frame, "func_get_arg()");
    if (!function) return;
    if (n >= function->num_args())
        return vorn_error(E_WARNING, "func_get_arg():  Argument %ld not passed to function", n);
    copy_argument(return_value, function, static_cast<uint32_t>(n));
}

void fn_func_get_args(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vorn_execute_data* function = calling_function(frame, "func_get_args()");
    if (!function) return return_value->set_false();
    uint32_t count = function->num_args();
    if (!count) return return_value->set_empty_array();
    array_init(return_value, count);
    vorn_hash_real_init_packed(return_value->arr);
    for (uint32_t n = 0; n < count; ++n) {
        vval argument;
        copy_argument(&argument, function, n);
        vorn_hash_next_index_insert_new(return_value->arr, &argument);
    }
}

// The new function's name starts with a NUL byte, which no script can write.
void fn_create_function(vorn_execute_data* frame, vval* return_value) {
    std::string_view args, code;
    if (!read_args(frame, args, code)) return;
    constexpr std::string_view name = "__lambda_func";
    vorn_array* functions = executor_globals.function_table;

    smart_str source{};
    smart_str_append(&source, "function __lambda_func(");
    smart_str_append(&source, args);
    smart_str_append(&source, "){");
    smart_str_append(&source, code);
    smart_str_append(&source, "}");
    vorn_string* text = smart_str_extract(&source);
    char* description = vorn_make_compiled_string_description("runtime-created function");
    int compiled = vorn_eval_stringl(text->bytes, text->len, nullptr, description);
    _efree(description);
    vorn_string_release(text);
    if (compiled != SUCCESS) {
        vorn_hash_str_del(functions, name.data(), name.size());
        return return_value->set_false();
    }

    auto* function = vorn_hash_str_find_ptr<vorn_function>(functions, name);
    if (!function) vorn_error_noreturn(E_CORE_ERROR, "Unexpected inconsistency in create_function()");
    // The record, which lies in an arena, moves to its new name with all that it holds.
    if (function->op_array.refcount) ++*function->op_array.refcount;
    vorn_array* statics = std::exchange(function->op_array.static_variables, nullptr);
    vorn_hash_str_del(functions, name.data(), name.size());
    function->op_array.static_variables = statics;
    for (;;) {
        vorn_string* new_name = vorn_strpprintf(0, "%clambda_%d", 0, ++executor_globals.lambda_count);
        if (vorn_hash_add_ptr(functions, new_name, function)) return return_value->set_new_string(new_name);
        vorn_string_release(new_name);
    }
}

void fn_strlen(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (read_args(frame, text)) return_value->set_long(static_cast<int64_t>(text.size()));
}

template <auto compare> void compare_strings(vorn_execute_data* frame, vval* return_value) {
    std::string_view a, b;
    if (read_args(frame, a, b)) return_value->set_long(compare(a.data(), a.size(), b.data(), b.size()));
}

template <auto compare> void compare_string_starts(vorn_execute_data* frame, vval* return_value) {
    std::string_view a, b;
    int64_t length;
    if (!read_args(frame, a, b, length)) return;
    if (length < 0) {
        vorn_error(E_WARNING, "Length must be greater than or equal to 0");
        return return_value->set_false();
    }
    return_value->set_long(compare(a.data(), a.size(), b.data(), b.size(), static_cast<size_t>(length)));
}

// The result is the element at the internal position, which then moves on.
void fn_each(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, by_ref(value))) return;
    if (!std::exchange(executor_globals.each_deprecation_shown, true))
        vorn_error(E_DEPRECATED, "The each() function is deprecated. This message will be suppressed on further calls");
    vorn_array* table = nullptr;
    if (value->is_array()) {
        if (value->arr != &executor_globals.symbol_table) vval_separate(value);
        table = value->arr;
    } else if (value->is_object() && value->obj->handlers->get_properties) {
        if (value->obj->properties) vorn_own_properties(value->obj);
        table = value->obj->handlers->get_properties(value);
    }
    if (!table) return vorn_error(E_WARNING, "Variable passed to each() is not an array or object");

    vorn_hash_position* position = &table->internal_pointer;
    vval* element;
    while ((element = vorn_hash_get_current_data_ex(table, position)) && vval_follow(element)->is_undef())
        vorn_hash_move_forward_ex(table, position);
    if (!element) return return_value->set_false();

    vval copy, key;
    vval_copy_deref(&copy, vval_follow(element));
    vval_hold(&copy);
    vorn_hash_get_current_key_vval_ex(table, &key, position);
    vval_hold(&key);
    array_init(return_value);
    vorn_hash_index_add_new(return_value->arr, 1, &copy);
    vorn_hash_add_new(return_value->arr, vorn_known(VORN_STR_VALUE), &copy);
    vorn_hash_index_add_new(return_value->arr, 0, &key);
    vorn_hash_add_new(return_value->arr, vorn_known(VORN_STR_KEY), &key);
    vorn_hash_move_forward_ex(table, position);
}

constexpr int USER_MODULE = 0x7fffff; // module number of constants that scripts define

constexpr const char not_constant[] = "Constants may only evaluate to scalar values, arrays or resources";
constexpr const char too_deep[] = "Constants cannot be nested that deep";

// Why an array can't be a constant, or null.
const char* why_not_constant(vorn_array* array) {
    if (array->is_immutable()) return nullptr;
    if (vorn_is_marked(&array->gc)) return "Constants cannot be recursive arrays";
    if (vorn_stack_is_short()) return too_deep;
    vorn_set_mark(&array->gc);
    const char* reason = nullptr;
    for (vorn_hash_bucket& element : vorn_each(array)) {
        vval* value = vval_deref(vval_follow(&element.val));
        if (value->is_array()) reason = why_not_constant(value->arr);
        else if (value->is_object()) reason = not_constant;
        if (reason) break;
    }
    vorn_remove_mark(&array->gc);
    return reason;
}

// A copy that shares no array and no reference with the original. False, and no copy, when the stack is too short.
bool copy_constant(vval* to, vval* from) {
    from = vval_deref(vval_follow(from));
    if (!from->is_array() || from->arr->is_immutable()) {
        vval_copy(to, from);
        return true;
    }
    if (vorn_stack_is_short()) return false;
    vorn_array* copy = vorn_new_array(vorn_hash_num_elements(from->arr));
    for (vorn_hash_bucket& element : vorn_each(from->arr)) {
        if (vval_follow(&element.val)->is_undef()) continue;
        vval value;
        if (!copy_constant(&value, &element.val)) {
            vorn_array_destroy(copy);
            return false;
        }
        if (element.key) vorn_hash_add_new(copy, element.key, &value);
        else vorn_hash_index_add_new(copy, element.h, &value);
    }
    to->set_new_array(copy);
    return true;
}

// The value that a constant gets; false with a warning when it can't be one.
bool constant_value(vval* value, vval* result) {
    const char* reason = not_constant;
    if (value->is_object()) {
        const vorn_object_handlers* handlers = value->obj->handlers;
        vval holder{}, answer{};
        if (handlers->get_value) vval_move(&answer, handlers->get_value(value, &holder));
        else if (handlers->cast_object && handlers->cast_object(value, &answer, VVAL_STRING) != SUCCESS)
            answer.set_undef();
        if (!answer.is_undef() && !answer.is_object()) {
            bool done = constant_value(&answer, result);
            vval_release(&answer);
            return done;
        }
        vval_release(&answer);
    } else if (value->tag >= VVAL_NULL && value->tag <= VVAL_RESOURCE) {
        reason = value->is_array() ? why_not_constant(value->arr) : nullptr;
        if (!reason && !copy_constant(result, value)) reason = too_deep;
    }
    if (reason && !executor_globals.exception) vorn_error(E_WARNING, "%s", reason);
    return !reason;
}

void fn_define(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    vval* value;
    bool case_insensitive = false;
    if (!read_args(frame, name, value, OPTIONAL, case_insensitive)) return;
    return_value->set_false();
    if (vorn_view(name).find("::") != std::string_view::npos)
        return vorn_error(E_WARNING, "Class constants cannot be defined or redefined");
    vorn_constant constant;
    if (!constant_value(vval_deref(value), &constant.value)) return;
    if (case_insensitive) vorn_error(E_DEPRECATED, "define(): Declaration of case-insensitive constants is deprecated");
    constant.name = vorn_string_copy(name);
    constant.set_flags(case_insensitive ? 0 : uint32_t{VORN_CONST_CASE_SENSITIVE}, USER_MODULE);
    return_value->set_bool(vorn_register_constant(&constant) == SUCCESS);
}

void fn_defined(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    return_value->set_bool(vorn_get_constant_ex(name, vorn_get_executed_scope(),
                                                CLASS_FETCH_SILENT | VORN_GET_CONSTANT_NO_DEPRECATION_CHECK));
}

const char* module_name(int number) {
    for (vorn_hash_bucket& element : vorn_each(&module_registry)) {
        auto* module = static_cast<vorn_module_entry*>(element.val.ptr);
        if (module->module_number == number) return module->name;
    }
    return nullptr;
}

void fn_get_defined_constants(vorn_execute_data* frame, vval* return_value) {
    bool categorize = false;
    if (!read_args(frame, OPTIONAL, categorize)) return;
    array_init(return_value);
    // The categories that are there already, by module number.
    vorn_array* categories = categorize ? vorn_new_array() : nullptr;
    for (vorn_hash_bucket& element : vorn_each(executor_globals.constant_table)) {
        auto* constant = static_cast<vorn_constant*>(element.val.ptr);
        if (!constant->name) continue;
        vorn_array* target = return_value->arr;
        if (categorize) {
            auto number = static_cast<uint64_t>(constant->module_number());
            target = vorn_hash_index_find_ptr<vorn_array>(categories, number);
            if (!target) {
                const char* name = number == USER_MODULE ? "user" : module_name(constant->module_number());
                if (!name) continue;
                target = vorn_new_array();
                vval category = vorn_array_value(target), entry = vorn_ptr_value(target);
                vorn_hash_str_update(return_value->arr, name, &category);
                vorn_hash_index_add_new(categories, number, &entry);
            }
        }
        vval copy;
        vval_copy_to_request(&copy, &constant->value);
        vorn_hash_update(target, constant->name, &copy);
    }
    if (categories) vorn_array_destroy(categories);
}

bool is_disabled(const vorn_function* function) {
    return function->type == VORN_INTERNAL_FUNCTION && function->internal.handler == vif_display_disabled_function;
}

void fn_function_exists(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    if (!read_args(frame, name)) return;
    if (name.starts_with('\\')) name.remove_prefix(1);
    auto* function = static_cast<vorn_function*>(
        vorn_hash_find_ptr_lowercase(executor_globals.function_table, name.data(), name.size()));
    return_value->set_bool(function && !is_disabled(function));
}

void fn_get_defined_functions(vorn_execute_data* frame, vval* return_value) {
    bool exclude_disabled = false;
    if (!read_args(frame, OPTIONAL, exclude_disabled)) return;
    vval internal, user;
    array_init(&internal);
    array_init(&user);
    for (vorn_hash_bucket& element : vorn_each(executor_globals.function_table)) {
        const vorn_function* function = element.val.func;
        if (!element.key || !element.key->bytes[0]) continue;
        if (function->type == VORN_USER_FUNCTION) add_next_index_str(&user, vorn_string_copy(element.key));
        else if (function->type == VORN_INTERNAL_FUNCTION && !(exclude_disabled && is_disabled(function)))
            add_next_index_str(&internal, vorn_string_copy(element.key));
    }
    array_init(return_value);
    add_assoc_vval(return_value, "internal", &internal);
    add_assoc_vval(return_value, "user", &user);
}

void fn_get_defined_vars(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame) || vorn_forbid_dynamic_call("get_defined_vars()") != SUCCESS) return;
    if (vorn_array* variables = vorn_rebuild_symbol_table()) return_value->set_array(vorn_array_dup(variables));
}

void fn_get_included_files(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    for (vorn_hash_bucket& element : vorn_each(&executor_globals.included_files))
        if (element.key) add_next_index_str(return_value, vorn_string_copy(element.key));
}

void fn_get_resource_type(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* resource;
    if (!read_args(frame, resource)) return;
    const char* type = vorn_rsrc_list_get_rsrc_type(resource);
    return_value->set_new_string(vorn_string_init(std::string_view(type ? type : "Unknown")));
}

void fn_get_resources(vorn_execute_data* frame, vval* return_value) {
    vorn_string* type = nullptr;
    if (!read_args(frame, OPTIONAL, type)) return;
    bool closed = type && vorn_string_equals(type, "Unknown");
    int wanted = type && !closed ? vorn_fetch_list_dtor_id(type->bytes) : 0;
    if (type && !closed && wanted <= 0) {
        vorn_error(E_WARNING, "get_resources():  Unknown resource type '%s'", type->bytes);
        return return_value->set_false();
    }
    array_init(return_value);
    for (vorn_hash_bucket& element : vorn_each(&executor_globals.resource_list)) {
        if (element.key || (closed && element.val.res->type > 0) || (wanted && element.val.res->type != wanted))
            continue;
        vval copy;
        vval_copy(&copy, &element.val);
        vorn_hash_index_add_new(return_value->arr, element.h, &copy);
    }
}

void fn_get_loaded_extensions(vorn_execute_data* frame, vval* return_value) {
    bool of_engine = false;
    if (!read_args(frame, OPTIONAL, of_engine)) return;
    array_init(return_value);
    if (of_engine) {
        vorn_llist_position position;
        for (void* entry = vorn_llist_get_first_ex(&vorn_extensions, &position); entry;
             entry = vorn_llist_get_next_ex(&vorn_extensions, &position))
            add_next_index_string(return_value, static_cast<vorn_extension*>(entry)->name);
    } else {
        for (vorn_hash_bucket& element : vorn_each(&module_registry))
            add_next_index_string(return_value, static_cast<vorn_module_entry*>(element.val.ptr)->name);
    }
}

vorn_module_entry* find_module(std::string_view name) {
    return static_cast<vorn_module_entry*>(vorn_hash_find_ptr_lowercase(&module_registry, name.data(), name.size()));
}

void fn_extension_loaded(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    if (read_args(frame, name)) return_value->set_bool(find_module(name));
}

void fn_get_extension_funcs(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    const vorn_module_entry* module = find_module(vorn_string_equals_ci(name, "vorn") ? "core" : vorn_view(name));
    return_value->set_false();
    if (!module) return;
    if (module->functions) array_init(return_value);
    for (vorn_hash_bucket& element : vorn_each(executor_globals.function_table)) {
        const vorn_function* function = element.val.func;
        if (function->type != VORN_INTERNAL_FUNCTION || function->internal.module != module) continue;
        if (!return_value->is_array()) array_init(return_value);
        add_next_index_str(return_value, vorn_string_copy(element.key));
    }
}

void fn_vorn_version(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_new_string(vorn_string_init(std::string_view(VORN_VERSION)));
}

void fn_gc_collect_cycles(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(gc_collect_cycles());
}
void fn_gc_enabled(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_bool(gc_enabled());
}
void switch_gc(vorn_execute_data* frame, const char* value) {
    if (!read_args(frame)) return;
    vorn_ini_set("vorn.enable_gc", value);
}
void fn_gc_enable(vorn_execute_data* frame, vval*) { switch_gc(frame, "1"); }
void fn_gc_disable(vorn_execute_data* frame, vval*) { switch_gc(frame, "0"); }
void fn_gc_mem_caches(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(static_cast<int64_t>(vorn_mm_gc(vorn_mm_get_heap())));
}
void fn_gc_status(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vorn_gc_status status;
    vorn_gc_get_status(&status);
    array_init(return_value);
    add_assoc_long(return_value, "runs", status.runs);
    add_assoc_long(return_value, "collected", status.collected);
    add_assoc_long(return_value, "threshold", status.threshold);
    add_assoc_long(return_value, "roots", status.roots);
}

const vorn_function_entry functions[] = {
    function<"func_num_args()">(fn_func_num_args), // also compiled in place: vorn_gen_builtin.cpp
    function<"func_get_arg($arg_num)">(fn_func_get_arg),
    function<"func_get_args()">(fn_func_get_args), // also compiled in place: vorn_gen_builtin.cpp
    function<"create_function($args, $code)">(fn_create_function, VORN_FN_DEPRECATED),
    function<"strlen($str)">(fn_strlen), // also compiled in place: vorn_gen_builtin.cpp
    function<"strcmp($str1, $str2)">(compare_strings<vorn_binary_strcmp>),
    function<"strncmp($str1, $str2, $len)">(compare_string_starts<vorn_binary_strncmp>),
    function<"strcasecmp($str1, $str2)">(compare_strings<vorn_binary_strcasecmp>),
    function<"strncasecmp($str1, $str2, $len)">(compare_string_starts<vorn_binary_strncasecmp>),
    function<"each(&$arr)">(fn_each),
    function<"error_reporting($new_error_level=)">(fn_error_reporting),
    function<"trigger_error($message, $error_type=)">(fn_trigger_error),
    function<"user_error($message, $error_type=)">(fn_trigger_error),
    function<"set_error_handler($error_handler, $error_types=)">(fn_set_error_handler),
    function<"restore_error_handler()">(fn_restore_error_handler),
    function<"set_exception_handler($exception_handler)">(fn_set_exception_handler),
    function<"restore_exception_handler()">(fn_restore_exception_handler),
    function<"define($constant_name, $value, $case_insensitive=)">(fn_define),
    function<"defined($constant_name)">(fn_defined), // also compiled in place: vorn_gen_builtin.cpp
    function<"get_defined_constants($categorize=)">(fn_get_defined_constants),
    function<"get_class($object=)">(fn_get_class),
    function<"get_called_class()">(fn_get_called_class),
    function<"get_parent_class($object=)">(fn_get_parent_class),
    function<"method_exists($object, $method)">(fn_method_exists),
    function<"property_exists($object_or_class, $property_name)">(fn_property_exists),
    function<"class_exists($classname, $autoload=)">(fn_class_exists),
    function<"interface_exists($classname, $autoload=)">(fn_interface_exists),
    function<"trait_exists($traitname, $autoload=)">(fn_trait_exists),
    function<"class_alias($user_class_name, $alias_name, $autoload=)">(fn_class_alias),
    function<"is_a($object, $class_name, $allow_string=)">(fn_is_a),
    function<"is_subclass_of($object, $class_name, $allow_string=)">(fn_is_subclass_of),
    function<"get_class_vars($class_name)">(fn_get_class_vars),
    function<"get_object_vars($obj)">(fn_get_object_vars),
    function<"get_class_methods($class)">(fn_get_class_methods),
    function<"get_declared_classes()">(fn_get_declared_classes),
    function<"get_declared_traits()">(fn_get_declared_traits),
    function<"get_declared_interfaces()">(fn_get_declared_interfaces),
    function<"function_exists($function_name)">(fn_function_exists),
    function<"get_defined_functions($exclude_disabled=)">(fn_get_defined_functions),
    function<"get_defined_vars()">(fn_get_defined_vars),
    function<"get_included_files()">(fn_get_included_files),
    function<"get_required_files()">(fn_get_included_files),
    function<"get_resource_type($res)">(fn_get_resource_type),
    function<"get_resources($type=)">(fn_get_resources),
    function<"get_loaded_extensions($vorn_extensions=)">(fn_get_loaded_extensions),
    function<"extension_loaded($extension_name)">(fn_extension_loaded),
    function<"get_extension_funcs($extension_name)">(fn_get_extension_funcs),
    function<"vorn_version()">(fn_vorn_version),
    function<"debug_backtrace($options=, $limit=)">(fn_debug_backtrace),
    function<"debug_print_backtrace($options=, $limit=)">(fn_debug_print_backtrace),
    function<"gc_collect_cycles()">(fn_gc_collect_cycles),
    function<"gc_enabled()">(fn_gc_enabled),
    function<"gc_enable()">(fn_gc_enable),
    function<"gc_disable()">(fn_gc_disable),
    function<"gc_mem_caches()">(fn_gc_mem_caches),
    function<"gc_status()">(fn_gc_status),
    function_table_end,
};

int start(int, int) {
    vorn_standard_class_def = vorn_register_class("stdClass", nullptr);
    vorn_register_default_classes();
    return SUCCESS;
}

} // namespace

vorn_module_entry vorn_builtin_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "Core",
    .functions = functions,
    .module_startup = start,
    .version = VORN_VERSION,
    .type = MODULE_PERSISTENT,
    .build_id = VORN_BUILD_ID,
};

// Before all other modules: they belong to the number behind it.
int vorn_startup_builtin_functions() {
    executor_globals.current_module = vorn_register_module_ex(&vorn_builtin_module);
    return executor_globals.current_module ? SUCCESS : FAILURE;
}
