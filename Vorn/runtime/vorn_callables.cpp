// What a value names that can be called, as seen by the running code, and records for calling it.
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/call.h"
#include "vorn.h"
#include "vorn_api.h"

namespace {

vorn_execute_data* current_frame() { return executor_globals.current_execute_data; }

void release_function(vorn_function* function) { // when it was made for this callable only
    if (!function) return;
    bool overloaded = function->type == VORN_OVERLOADED_FUNCTION;
    if (overloaded) _efree(function);
    else if (function->has(VORN_FN_TRAMPOLINE) || function->type == VORN_OVERLOADED_FUNCTION_TEMPORARY)
        free_trampoline(function);
}

vorn_execute_data* running_user_code() {
    vorn_execute_data* frame = current_frame();
    while (frame && !(frame->func && frame->func->is_user_code())) frame = frame->prev_execute_data;
    return frame;
}

vorn_class_entry* scope_of_running_user_code() {
    vorn_execute_data* frame = running_user_code();
    return frame ? frame->func->common.scope : nullptr;
}

// A native method may be given what the script that calls it may call, such as a private method of the script's class.
// The method's own class doesn't count.
bool is_callable_for_script(vval* callable, uint32_t flags, vorn_string** name, vorn_fcall_info_cache* cache,
                            char** error) {
    vorn_execute_data *frame = current_frame(), *caller = running_user_code();
    if (!caller || vorn_get_executed_scope() == caller->func->common.scope)
        return vorn_is_callable_ex(callable, nullptr, flags, name, cache, error);
    // An exception of an autoloader sends the caller to unwind once the method is through, as always.
    const vorn_op *opline = caller->opline, *before_exception = executor_globals.instruction_before_exception;
    executor_globals.current_execute_data = caller;
    bool result = vorn_is_callable_ex(callable, nullptr, flags, name, cache, error);
    executor_globals.current_execute_data = frame;
    executor_globals.instruction_before_exception = before_exception;
    caller->opline = opline;
    return result;
}

// One resolution. The text says why it failed, if somebody asked.
struct resolution {
    vorn_fcall_info_cache* found;
    uint32_t flags;
    char** error;
    bool by_class_name = false; // only that class's own method will do

    bool refuse(const char* format, ...) VORN_PRINTF(2, 3); // false
    bool may_say_missing() const { return !(flags & IS_CALLABLE_CHECK_SILENT); }

    bool resolve(vval* callable, vorn_object* object);
    bool resolve_array(vorn_array* callable);
    bool resolve_object(vval* callable);
    bool resolve_name(vorn_string* name);

    bool find_class(vorn_string* name, vorn_class_entry* scope, bool within = false);
    bool find_function(vorn_string* name);
    bool find_method(vorn_string* name, vorn_class_entry* entry_class);
    vorn_function* declared_method(vorn_string* lower_name);
    vorn_function* substitute_method(vorn_string* name, vorn_class_entry* entry_class);
    bool is_hidden(const vorn_function* function, vorn_string* lower_name);
    bool check_instance(const vorn_function* function);
    bool check_method(vorn_string* lower_name);
};

// Within a class that is known already, "self" and "parent" are its own and say nothing of who is called.
bool resolution::find_class(vorn_string* name, vorn_class_entry* scope, bool within) {
    int kind = vorn_class_name_fetch_kind(name);
    vorn_class_entry* called = vorn_get_called_scope(current_frame());
    switch (kind) {
    case CLASS_FETCH_SELF:
        if (!scope) return refuse("cannot access self:: when no class scope is active");
        found->calling_scope = scope;
        break;
    case CLASS_FETCH_PARENT:
        if (!scope) return refuse("cannot access parent:: when no class scope is active");
        if (!scope->parent) return refuse("cannot access parent:: when current class scope has no parent");
        found->calling_scope = scope->parent;
        break;
    case CLASS_FETCH_STATIC:
        if (!called) return refuse("cannot access static:: when no class scope is active");
        found->calling_scope = called;
        break;
    default: {
        vorn_class_entry* ce = vorn_lookup_class(name);
        if (!ce) return refuse("class '%.*s' not found", static_cast<int>(name->len), name->bytes);
        found->calling_scope = ce;
        found->called_scope = found->object ? found->object->ce : ce;
        by_class_name = true;
        // Inside an object of that class its methods go on with the object.
        vorn_class_entry* caller = scope_of_running_user_code();
        vorn_object* object = caller && !found->object ? vorn_get_this_object(current_frame()) : nullptr;
        if (object && instanceof_function(object->ce, caller) && instanceof_function(caller, ce)) {
            found->object = object;
            found->called_scope = object->ce;
        }
        return true;
    }
    }
    if (!within) {
        found->called_scope = called;
        if (!found->object) found->object = vorn_get_this_object(current_frame());
    }
    if (kind != CLASS_FETCH_SELF) by_class_name = true;
    return true;
}

bool resolution::find_function(vorn_string* name) {
    bool qualified = name->len && name->bytes[0] == '\\';
    if (!qualified) found->function_handler = vorn_fetch_function(name);
    if (!found->function_handler) {
        vorn_string* lower_name = vorn_string_init(vorn_view(name).substr(qualified));
        vorn_str_tolower(lower_name->bytes, lower_name->len);
        found->function_handler = vorn_fetch_function(lower_name);
        vorn_string_release(lower_name);
    }
    return found->function_handler;
}

// Would an overloading method answer in the place of this one, as the caller may not call it?
bool resolution::is_hidden(const vorn_function* function, vorn_string* lower_name) {
    const vorn_class_entry* ce = found->calling_scope;
    if (flags & IS_CALLABLE_CHECK_NO_ACCESS || !(found->object ? ce->magic_call : ce->magic_callstatic)) return false;
    vorn_class_entry* scope = vorn_get_executed_scope();
    if (function->has(VORN_FN_PRIVATE))
        return !vorn_check_private(function, found->object ? found->object->ce : scope, lower_name);
    return function->has(VORN_FN_PROTECTED) && !vorn_check_protected(vorn_function_root_class(function), scope);
}

vorn_function* resolution::declared_method(vorn_string* lower_name) {
    if (by_class_name && vorn_string_equals(lower_name, "__construct")) return found->calling_scope->constructor;
    auto* function = vorn_hash_find_ptr<vorn_function>(&found->calling_scope->function_table, lower_name);
    if (!function) return nullptr;
    if (function->has(VORN_FN_SHADOWS_PRIVATE | VORN_FN_PRIVATE) && !by_class_name) { // the scope's own goes first
        vorn_class_entry* scope = vorn_get_executed_scope();
        if (scope && instanceof_function(function->common.scope, scope)) {
            auto* own = vorn_hash_find_ptr<vorn_function>(&scope->function_table, lower_name);
            if (own && own->has(VORN_FN_PRIVATE) && own->common.scope == scope) function = own;
        }
    }
    return is_hidden(function, lower_name) ? nullptr : function;
}

// What the object or the class offers for a method that isn't declared.
vorn_function* resolution::substitute_method(vorn_string* name, vorn_class_entry* entry_class) {
    vorn_class_entry* ce = found->calling_scope;
    if (found->object && ce == entry_class) {
        if (by_class_name && ce->magic_call) return vorn_get_call_trampoline_func(ce, name, false);
        if (!found->object->handlers->get_method) return nullptr;
        vorn_function* function = found->object->handlers->get_method(&found->object, name, nullptr);
        if (!function || !by_class_name) return function;
        if (function->common.scope && instanceof_function(entry_class, function->common.scope)) return function;
        release_function(function);
        return nullptr;
    }
    vorn_function* function =
        ce->get_static_method ? ce->get_static_method(ce, name) : vorn_std_get_static_method(ce, name, nullptr);
    if (function && function->has(VORN_FN_TRAMPOLINE) && !found->object) {
        vorn_object* object = vorn_get_this_object(current_frame());
        if (object && instanceof_function(object->ce, ce)) found->object = object;
    }
    return function;
}

// An instance method without an object.
bool resolution::check_instance(const vorn_function* function) {
    const char *class_name = found->calling_scope->name->bytes, *name = function->common.name->bytes;
    bool allowed = function->has(VORN_FN_ALLOW_STATIC);
    const char* verb = allowed ? "should not" : "cannot";
    if (error) refuse("non-static method %s::%s() %s be called statically", class_name, name, verb);
    else if (flags & IS_CALLABLE_CHECK_IS_STATIC) return false;
    else if (allowed)
        vorn_error(E_DEPRECATED, "Non-static method %s::%s() %s be called statically", class_name, name, verb);
    else vorn_throw_error(nullptr, "Non-static method %s::%s() %s be called statically", class_name, name, verb);
    return allowed && !(flags & IS_CALLABLE_CHECK_IS_STATIC);
}

// May the running code call this method so?
bool resolution::check_method(vorn_string* lower_name) {
    const vorn_function* function = found->function_handler;
    const char *class_name = found->calling_scope->name->bytes, *name = function->common.name->bytes;
    if (function->has(VORN_FN_ABSTRACT)) {
        if (error) return refuse("cannot call abstract method %s::%s()", class_name, name);
        vorn_throw_error(nullptr, "Cannot call abstract method %s::%s()", class_name, name);
        return false;
    }
    if (!found->object && !function->has(VORN_FN_STATIC) && !check_instance(function)) return false;
    if (flags & IS_CALLABLE_CHECK_NO_ACCESS || function->has(VORN_FN_PUBLIC)) return true;
    vorn_class_entry* scope = vorn_get_executed_scope();
    bool callable = function->has(VORN_FN_PRIVATE)
                        ? vorn_check_private(function, found->object ? found->object->ce : scope, lower_name)
                        : vorn_check_protected(vorn_function_root_class(function), scope);
    return callable || refuse("cannot access %s method %s::%s()", vorn_visibility_name(function->common.fn_flags),
                              class_name, name);
}

bool resolution::find_method(vorn_string* name, vorn_class_entry* entry_class) {
    vorn_string* lower_name = vorn_string_tolower(name);
    vorn_function* function = declared_method(lower_name);
    bool declared = function;
    if (!declared) function = substitute_method(name, entry_class);
    found->function_handler = function;
    bool callable;
    if (!function)
        callable = may_say_missing() &&
                   refuse("class '%s' does not have a method '%s'", found->calling_scope->name->bytes, name->bytes);
    else callable = (!declared && function->has(VORN_FN_TRAMPOLINE)) || check_method(lower_name);
    vorn_string_release(lower_name);
    if (found->object) found->called_scope = found->object->ce;
    return callable;
}

// A function, "Class::method", or, once a class is known, its method or "parent::method".
bool resolution::resolve_name(vorn_string* name) {
    vorn_class_entry* entry_class = std::exchange(found->calling_scope, nullptr);
    if (!entry_class && find_function(name)) return true;

    size_t separator = vorn_view(name).rfind("::");
    if (separator == 0) return refuse("invalid function name");
    if (separator == std::string_view::npos) {
        if (!entry_class)
            return may_say_missing() && refuse("function '%s' not found or invalid function name", name->bytes);
        found->calling_scope = entry_class;
        return find_method(name, entry_class);
    }
    vorn_string* class_name = vorn_string_init(name->bytes, separator);
    bool known = find_class(class_name, entry_class ? entry_class : vorn_get_executed_scope(), entry_class);
    vorn_string_release(class_name);
    if (!known) return false;
    if (entry_class && !instanceof_function(entry_class, found->calling_scope))
        return refuse("class '%s' is not a subclass of '%s'", entry_class->name->bytes,
                      found->calling_scope->name->bytes);
    vorn_string* method = vorn_string_init(vorn_view(name).substr(separator + 2));
    bool callable = find_method(method, entry_class);
    vorn_string_release(method);
    return callable;
}

bool resolution::resolve_array(vorn_array* callable) {
    if (callable->count != 2) return refuse("array must have exactly two members");
    vval *owner = vorn_hash_through_indirect(vorn_hash_index_find(callable, 0)),
         *method = vorn_hash_through_indirect(vorn_hash_index_find(callable, 1));
    if (owner) owner = vval_deref(owner);
    if (method) method = vval_deref(method);
    if (!owner || !(owner->is_string() || owner->is_object()))
        return refuse("first array member is not a valid class name or object");
    if (!method || !method->is_string()) return refuse("second array member is not a valid method");

    bool syntax_only = flags & IS_CALLABLE_CHECK_SYNTAX_ONLY;
    if (owner->is_object()) {
        found->object = owner->obj;
        found->calling_scope = owner->obj->ce;
        if (syntax_only) found->called_scope = found->calling_scope;
    } else if (!syntax_only && !find_class(owner->str, vorn_get_executed_scope())) {
        return false;
    }
    return syntax_only || resolve_name(method->str);
}

bool resolution::resolve_object(vval* callable) {
    const vorn_object_handlers* handlers = callable->obj->handlers;
    if (!handlers->get_closure ||
        handlers->get_closure(callable, &found->calling_scope, &found->function_handler, &found->object) != SUCCESS)
        return refuse("no array or string given");
    found->called_scope = found->calling_scope;
    return true;
}

bool resolution::resolve(vval* callable, vorn_object* object) {
    callable = vval_deref(callable);
    switch (callable->tag) {
    case VVAL_STRING:
        if (object) {
            found->object = object;
            found->calling_scope = object->ce;
        }
        if (!(flags & IS_CALLABLE_CHECK_SYNTAX_ONLY)) return resolve_name(callable->str);
        found->called_scope = found->calling_scope;
        return true;
    case VVAL_ARRAY: return resolve_array(callable->arr);
    case VVAL_OBJECT: return resolve_object(callable);
    default: return refuse("no array or string given");
    }
}

bool resolution::refuse(const char* format, ...) {
    if (!error) return false;
    if (*error) _efree(*error);
    va_list arguments;
    va_start(arguments, format);
    vorn_vspprintf(error, 0, format, arguments);
    va_end(arguments);
    return false;
}

vorn_string* joined_name(vorn_string* class_name, std::string_view method) {
    return vorn_string_concat(vorn_view(class_name), "::", method);
}

// Makes room for so many arguments, in place of the old ones.
vval* replace_arguments(vorn_fcall_info* call, uint32_t count) {
    vorn_fcall_info_args_clear(call, count == 0);
    if (!count) return nullptr;
    call->params = static_cast<vval*>(_erealloc(call->params, count * sizeof(vval)));
    call->param_count = count;
    return call->params;
}

} // namespace

extern "C" {

bool vorn_is_callable_ex(vval* callable, vorn_object* object, uint32_t flags, vorn_string** name,
                         vorn_fcall_info_cache* cache, char** error) {
    vorn_fcall_info_cache own;
    if (error) *error = nullptr;
    vorn_fcall_info_cache* found = cache ? cache : &own;
    *found = {};
    vval held; // an autoloader may empty the variable
    vorn_hold_callable(&held, callable);
    resolution attempt{found, flags, error};
    bool result = attempt.resolve(&held, object);
    if (name) *name = vorn_get_callable_name_ex(&held, object);
    // The answer holds nothing, so it must not name an object that goes with the copy.
    vorn_object* bound = found->object;
    if (bound) ++bound->gc.refcount;
    vval_release_nogc(&held);
    if (bound && VORN_UNLIKELY(--bound->gc.refcount == 0)) {
        release_function(found->function_handler);
        *found = {};
        result = attempt.refuse("first array member is not a valid class name or object");
        rc_dtor_func(&bound->gc);
    }
    if (!cache) release_function(own.function_handler);
    return result;
}

void vorn_hold_callable(vval* to, const vval* callable) {
    vval_copy_deref(to, callable);
    if (!to->is_array() || !to->is_counted() || to->arr->count != 2) return;
    const vval *owner = vorn_hash_index_find(to->arr, 0), *method = vorn_hash_index_find(to->arr, 1);
    if (!owner || !method || (!owner->is_reference() && !method->is_reference())) return;
    vorn_array* given = to->arr;
    array_init(to, 2);
    --given->gc.refcount;
    for (const vval* member : {owner, method}) {
        vval value;
        vval_copy_deref(&value, member);
        vorn_hash_next_index_insert_new(to->arr, &value);
    }
}

bool vorn_is_callable(vval* callable, uint32_t flags, vorn_string** name) {
    return vorn_is_callable_ex(callable, nullptr, flags, name, nullptr, nullptr);
}

bool vorn_make_callable(vval* callable, vorn_string** name) {
    vorn_fcall_info_cache cache;
    if (!vorn_is_callable_ex(callable, nullptr, IS_CALLABLE_CHECK_IS_STATIC, name, &cache, nullptr)) {
        release_function(cache.function_handler);
        return false;
    }
    if (callable->is_string() && cache.calling_scope) {
        vval pair;
        array_init(&pair, 2);
        add_next_index_str(&pair, vorn_string_copy(cache.calling_scope->name));
        add_next_index_str(&pair, vorn_string_copy(cache.function_handler->common.name));
        vval_replace(callable, &pair);
    }
    release_function(cache.function_handler);
    return true;
}

vorn_string* vorn_get_callable_name(vval* callable) { return vorn_get_callable_name_ex(callable, nullptr); }

vorn_string* vorn_get_callable_name_ex(vval* callable, vorn_object* object) {
    callable = vval_deref(callable);
    switch (callable->tag) {
    case VVAL_STRING:
        return object ? joined_name(object->ce->name, vorn_view(callable->str)) : vorn_string_copy(callable->str);
    case VVAL_ARRAY: {
        vval *owner = vorn_hash_index_find(callable->arr, 0), *method = vorn_hash_index_find(callable->arr, 1);
        if (callable->arr->count == 2 && owner && method) {
            owner = vval_deref(owner);
            method = vval_deref(method);
            if (method->is_string() && (owner->is_string() || owner->is_object()))
                return joined_name(owner->is_string() ? owner->str : owner->obj->ce->name, vorn_view(method->str));
        }
        return vorn_string_init("Array");
    }
    case VVAL_OBJECT: {
        vorn_class_entry* ce;
        vorn_function* function;
        vorn_object* bound;
        auto get_closure = callable->obj->handlers->get_closure;
        bool is_callable = get_closure && get_closure(callable, &ce, &function, &bound) == SUCCESS;
        if (is_callable || !callable->obj->ce->magic_tostring) // a question for the name is no reason to fail
            return joined_name(callable->obj->ce->name, "__invoke");
        break;
    }
    default: break;
    }
    return vval_get_string(callable);
}

int vorn_fcall_info_init(vval* callable, uint32_t flags, vorn_fcall_info* call, vorn_fcall_info_cache* cache,
                         vorn_string** name, char** error) {
    if (!is_callable_for_script(callable, flags, name, cache, error)) return FAILURE;
    *call = {};
    call->size = sizeof *call;
    vval_move(&call->function_name, callable);
    call->object = cache ? cache->object : nullptr;
    call->no_separation = true;
    return SUCCESS;
}

void vorn_fcall_info_args_clear(vorn_fcall_info* call, bool free_memory) {
    if (!call->params) return;
    for (uint32_t i = 0; i < call->param_count; ++i) vval_release(&call->params[i]);
    if (free_memory) {
        _efree(call->params);
        call->params = nullptr;
    }
    call->param_count = 0;
}

void vorn_fcall_info_args_save(vorn_fcall_info* call, uint32_t* count, vval** params) {
    *count = std::exchange(call->param_count, 0);
    *params = std::exchange(call->params, nullptr);
}

void vorn_fcall_info_args_restore(vorn_fcall_info* call, uint32_t count, vval* params) {
    vorn_fcall_info_args_clear(call, true);
    call->param_count = count;
    call->params = params;
}

int vorn_fcall_info_args_ex(vorn_fcall_info* call, vorn_function* function, vval* array) {
    if (array && !array->is_array()) return FAILURE;
    vval* param = replace_arguments(call, array ? vorn_hash_num_elements(array->arr) : 0);
    if (!param) return SUCCESS;
    uint32_t n = 0;
    for (vorn_hash_bucket& element : vorn_each(array->arr)) {
        vval* value = vval_follow(&element.val);
        if (value->is_undef()) continue;
        vval_copy(param, value);
        ++n;
        if (function && !value->is_reference() && vorn_arg_mode(function, n) != SEND_BY_VALUE)
            vval_make_reference(param);
        ++param;
    }
    call->param_count = n;
    return SUCCESS;
}

int vorn_fcall_info_args(vorn_fcall_info* call, vval* array) { return vorn_fcall_info_args_ex(call, nullptr, array); }

int vorn_fcall_info_argp(vorn_fcall_info* call, uint32_t count, vval* cells) {
    vval* param = replace_arguments(call, count);
    for (uint32_t i = 0; i < count; ++i) vval_copy(&param[i], &cells[i]);
    return SUCCESS;
}

int vorn_fcall_info_argv(vorn_fcall_info* call, uint32_t count, va_list* cells) {
    vval* param = replace_arguments(call, count);
    for (uint32_t i = 0; i < count; ++i) vval_copy(&param[i], va_arg(*cells, vval*));
    return SUCCESS;
}

int vorn_fcall_info_argn(vorn_fcall_info* call, uint32_t count, ...) {
    va_list cells;
    va_start(cells, count);
    int result = vorn_fcall_info_argv(call, count, &cells);
    va_end(cells);
    return result;
}

int vorn_fcall_info_call(vorn_fcall_info* call, vorn_fcall_info_cache* cache, vval* retval, vval* array) {
    vval own;
    own.set_undef();
    call->retval = retval ? retval : &own;
    uint32_t count = 0;
    vval* params = nullptr;
    if (array) {
        vorn_fcall_info_args_save(call, &count, &params);
        vorn_fcall_info_args(call, array);
    }
    int result = vorn_call_function(call, cache);
    if (array) vorn_fcall_info_args_restore(call, count, params);
    if (!retval) vval_release(&own);
    return result;
}
}
