// Methods, constructors and static members: what a name means for the calling code, and who may use it.
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "visibility.h"

namespace {

vorn_function* find_method(const vorn_class_entry* ce, vorn_string* lower_name) {
    return vorn_hash_find_ptr<vorn_function>(&ce->function_table, lower_name);
}

// The scope's own private method of that name, when the class descends from the scope.
vorn_function* private_of_scope(const vorn_class_entry* scope, const vorn_class_entry* ce, vorn_string* lower_name) {
    if (!scope || !ce || !is_proper_ancestor(scope, ce)) return nullptr;
    vorn_function* own = find_method(scope, lower_name);
    return own && own->has(VORN_FN_PRIVATE) && own->common.scope == scope ? own : nullptr;
}

VORN_COLD void report_inaccessible(const vorn_function* function, const vorn_string* name,
                                   const vorn_class_entry* scope) {
    vorn_throw_error(nullptr, "Call to %s method %s::%s() from context '%s'",
                     vorn_visibility_name(function->common.fn_flags), function->common.scope->name->bytes, name->bytes,
                     scope ? scope->name->bytes : "");
}

vorn_function* find_instance_method(vorn_class_entry* ce, vorn_string* name, vorn_string* lower_name) {
    vorn_function* function = find_method(ce, lower_name);
    if (!function) return ce->magic_call ? vorn_get_call_trampoline_func(ce, name, false) : nullptr;
    if (!function->has(VORN_FN_PRIVATE | VORN_FN_PROTECTED | VORN_FN_SHADOWS_PRIVATE)) return function;

    vorn_class_entry* scope = vorn_get_executed_scope();
    bool callable;
    if (function->has(VORN_FN_PRIVATE)) {
        if (vorn_function* own = private_of_scope(scope, ce, lower_name)) return own;
        callable = scope == function->common.scope && scope == ce;
    } else {
        if (function->has(VORN_FN_SHADOWS_PRIVATE))
            if (vorn_function* own = private_of_scope(scope, function->common.scope, lower_name)) return own;
        callable = function->has(VORN_FN_PUBLIC) || vorn_check_protected(vorn_function_root_class(function), scope);
    }
    if (callable) return function;
    if (ce->magic_call) return vorn_get_call_trampoline_func(ce, name, false);
    report_inaccessible(function, name, scope);
    return nullptr;
}

// A call by the class's name reaches a constructor of the old style.
vorn_function* old_style_constructor(const vorn_class_entry* ce, const vorn_string* lower_name) {
    vorn_function* constructor = ce->constructor;
    if (!constructor || !vorn_string_equals_ci(ce->name, vorn_view(lower_name))) return nullptr;
    return vorn_view(constructor->common.name).starts_with("__") ? nullptr : constructor;
}

// What answers for a static method that isn't there: inside an object of the class that is its __call.
vorn_function* stand_in_for_static(vorn_class_entry* ce, vorn_string* name) {
    if (ce->magic_call) {
        vorn_object* object = vorn_get_this_object(executor_globals.current_execute_data);
        if (object && instanceof_function(object->ce, ce)) {
            vorn_class_entry* nearest = object->ce;
            while (!nearest->magic_call) nearest = nearest->parent;
            return vorn_get_call_trampoline_func(nearest, name, false);
        }
    }
    return ce->magic_callstatic ? vorn_get_call_trampoline_func(ce, name, true) : nullptr;
}

vorn_function* find_static_method(vorn_class_entry* ce, vorn_string* name, vorn_string* lower_name) {
    vorn_function* function = find_method(ce, lower_name);
    if (!function) function = old_style_constructor(ce, lower_name);
    if (!function) return stand_in_for_static(ce, name);
    if (!function->has(VORN_FN_PRIVATE | VORN_FN_PROTECTED)) return function;

    vorn_class_entry* scope = vorn_get_executed_scope();
    if (function->has(VORN_FN_PRIVATE) ? scope == function->common.scope
                                       : vorn_check_protected(vorn_function_root_class(function), scope))
        return function;
    if (ce->magic_callstatic) return vorn_get_call_trampoline_func(ce, name, true);
    report_inaccessible(function, name, scope);
    return nullptr;
}

// The compiler has prepared the lower-case form of literal names.
template <class Find> VORN_INLINE vorn_function* with_lower_name(vorn_string* name, const vval* key, Find find) {
    if (VORN_LIKELY(key)) return find(key->str);
    vorn_string* lower_name = vorn_string_tolower(name);
    vorn_function* function = find(lower_name);
    vorn_string_release(lower_name);
    return function;
}

} // namespace

extern "C" {

int vorn_check_protected(const vorn_class_entry* ce, const vorn_class_entry* scope) {
    return scope && (ce == scope || is_proper_ancestor(scope, ce) || is_proper_ancestor(ce, scope));
}

int vorn_check_private(const vorn_function* function, const vorn_class_entry* ce, vorn_string* lower_name) {
    if (!ce) return 0;
    vorn_class_entry* scope = vorn_get_executed_scope();
    return (scope == ce && scope == function->common.scope) || private_of_scope(scope, ce, lower_name);
}

void vorn_call_known_method(vorn_function* method, vorn_object* object, vval* result, uint32_t arg_count, vval* args) {
    vorn_fcall_info call{};
    call.size = sizeof call;
    call.retval = result;
    call.params = args;
    call.param_count = arg_count;
    call.object = object;
    call.no_separation = true;
    vorn_fcall_info_cache target{method, nullptr, object->ce, object};
    vorn_class_entry* scope = executor_globals.forced_scope;
    executor_globals.forced_scope = nullptr; // the method has its own
    ++object->gc.refcount;                   // whatever the method does to the variable that held it
    vorn_call_function(&call, &target);
    vorn_release(&object->gc);
    executor_globals.forced_scope = scope;
}

// The frame is prepared like any other; its only instruction passes name and arguments on to the magic method.
vorn_function* vorn_get_call_trampoline_func(vorn_class_entry* ce, vorn_string* method, bool is_static) {
    vorn_function* magic = is_static ? ce->magic_callstatic : ce->magic_call;
    vorn_function* trampoline = &executor_globals.trampoline;
    if (VORN_UNLIKELY(trampoline->common.name)) trampoline = ecalloc<vorn_function>(); // in use
    vorn_op_array& code = trampoline->op_array;
    code.type = VORN_USER_FUNCTION;
    code.fn_flags = VORN_FN_TRAMPOLINE | VORN_FN_PUBLIC | (is_static ? uint32_t{VORN_FN_STATIC} : 0u);
    code.scope = magic->common.scope;
    code.opcodes = &executor_globals.trampoline_instruction;
    code.run_time_cache = reinterpret_cast<void**>(~uintptr_t{0}); // never used, nor to be made
    code.temp_count = 2;                                           // room for the arguments of the magic method
    code.filename = vorn_empty_string;
    code.line_start = code.line_end = 0;
    if (magic->type == VORN_USER_FUNCTION) {
        const vorn_op_array& target = magic->op_array;
        if (target.cv_count + target.temp_count > 2) code.temp_count = target.cv_count + target.temp_count;
        code.filename = target.filename;
        code.line_start = target.line_start;
        code.line_end = target.line_end;
    }
    size_t length = std::strlen(method->bytes);
    code.name = length == method->len ? vorn_string_copy(method) : vorn_string_init(method->bytes, length);
    return trampoline;
}

VORN_HOT vorn_function* vorn_std_get_method(vorn_object** object, vorn_string* name, const vval* key) {
    vorn_class_entry* ce = (*object)->ce;
    return with_lower_name(name, key,
                           [=](vorn_string* lower_name) { return find_instance_method(ce, name, lower_name); });
}

vorn_function* vorn_std_get_static_method(vorn_class_entry* ce, vorn_string* name, const vval* key) {
    return with_lower_name(name, key,
                           [=](vorn_string* lower_name) { return find_static_method(ce, name, lower_name); });
}

vorn_function* vorn_std_get_constructor(vorn_object* object) {
    vorn_function* constructor = object->ce->constructor;
    if (!constructor || VORN_LIKELY(constructor->has(VORN_FN_PUBLIC))) return constructor;
    vorn_class_entry *scope = vorn_calling_scope(), *owner = constructor->common.scope;
    if (constructor->has(VORN_FN_PRIVATE) ? scope == owner
                                          : vorn_check_protected(vorn_function_root_class(constructor), scope))
        return constructor;
    const char *visibility = vorn_visibility_name(constructor->common.fn_flags),
               *name = constructor->common.name->bytes;
    if (scope)
        vorn_throw_error(nullptr, "Call to %s %s::%s() from context '%s'", visibility, owner->name->bytes, name,
                         scope->name->bytes);
    else vorn_throw_error(nullptr, "Call to %s %s::%s() from invalid context", visibility, owner->name->bytes, name);
    return nullptr;
}

void vorn_class_init_statics(vorn_class_entry* ce) {
    if (ce->static_members_table || !ce->default_static_members_count) return;
    if (ce->parent) vorn_class_init_statics(ce->parent);
    vval* table = ce->static_members_table = emalloc_array<vval>(ce->default_static_members_count);
    for (int32_t i = 0; i < ce->default_static_members_count; ++i) {
        vval* initial = &ce->default_static_members_table[i];
        if (initial->is_indirect() && ce->parent) // a disabled class has lost it
            table[i].set_indirect(vval_follow(&ce->parent->static_members_table[i]));
        else vval_copy_to_request(&table[i], vval_follow(initial));
    }
}

vval* vorn_std_get_static_property(vorn_class_entry* ce, vorn_string* name, bool silent) {
    auto* info = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name);
    if (VORN_LIKELY(info) && !is_accessible(info, ce)) {
        if (!silent)
            vorn_throw_error(nullptr, "Cannot access %s property %s::$%s", vorn_visibility_name(info->flags),
                             ce->name->bytes, name->bytes);
        return nullptr;
    }
    if (VORN_LIKELY(info && info->flags & VORN_FN_STATIC)) {
        if (VORN_UNLIKELY(!ce->has(VORN_CLASS_CONSTANTS_UPDATED)) && vorn_update_class_constants(ce) != SUCCESS)
            return nullptr;
        if (VORN_UNLIKELY(!ce->static_members_table) && ce->type == VORN_INTERNAL_CLASS) vorn_class_init_statics(ce);
        if (VORN_LIKELY(ce->static_members_table)) return vval_follow(&ce->static_members_table[info->offset]);
    }
    if (!silent)
        vorn_throw_error(nullptr, "Access to undeclared static property: %s::$%s", ce->name->bytes, name->bytes);
    return nullptr;
}

bool vorn_std_unset_static_property(vorn_class_entry* ce, vorn_string* name) {
    vorn_throw_error(nullptr, "Attempt to unset static property %s::$%s", ce->name->bytes, name->bytes);
    return false;
}
}
