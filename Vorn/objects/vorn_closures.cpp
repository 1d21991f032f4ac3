/*
 * Turns functions into Closure objects that scripts can hold, rebind and call. vorn_create_closure
 * copies a function record into a new object; cloning, binding and converting callables go back to
 * it with their own scope and bound object. User code is shared by count while captured variables
 * are duplicated, and the run-time cache is shared only within one scope. Native functions run
 * behind closure_internal_handler, which releases the call's hold on the closure afterwards. Calls
 * through __invoke use a record that serves once. vorn_register_closure_ce has to run first,
 * because it fills the class entry and handlers used here.
 */
#include "vorn_closures.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/call.h"
#include "vorn_exceptions.h"
#include "vorn_interfaces.h"

extern "C" {
vorn_class_entry* vorn_ce_closure;
}

namespace {

vorn_object_handlers closure_object_handlers;

// The cast works because the object is the first member of vorn_closure. It checks nothing: the
// caller must know that the object is a closure.
vorn_closure* as_closure(vorn_object* object) { return reinterpret_cast<vorn_closure*>(object); }

// A method name that __call or __callStatic answers, as a function.
void closure_call_magic(Frame* frame, vval* result) {
    vorn_function* function = frame->func;
    vorn_class_entry* scope = function->common.scope;
    // The magic method takes two values, the name and an array of arguments. If the closure stands
    // for a missing method foo, $f(1, 2) passes "foo" and [1, 2]; without arguments the array is
    // empty.
    vval params[2];
    params[0].set_string(vorn_string_copy(function->common.name));
    if (frame->num_args()) {
        array_init(&params[1], frame->num_args());
        vorn_copy_parameters_array(frame->num_args(), &params[1]);
    } else {
        params[1].set_empty_array();
    }
    vorn_fcall_info call{};
    call.size = sizeof call;
    call.object = frame->this_object();
    call.retval = result;
    call.param_count = 2;
    call.params = params;
    // The static flag was carried over from the resolved callable, and it decides here between
    // __callStatic and __call.
    vorn_fcall_info_cache found{function->has(VORN_FN_STATIC) ? scope->magic_callstatic : scope->magic_call, scope,
                                vorn_get_called_scope(frame), call.object};
    vorn_call_function(&call, &found);
    vval_release(&params[0]);
    vval_release(&params[1]);
}

// Runs the native function that a closure holds. Who called through the closure added a holder for the call.
void closure_internal_handler(Frame* frame, vval* result) {
    vorn_closure* closure = as_closure(closure_of(frame->func));
    closure->orig_internal_handler(frame, result);
    // Cleared before the release below, which may free the closure and with it the record that
    // this pointer leads to.
    frame->func = nullptr;
    frame->drop(FRAME_CLOSURE); // whoever ends the call has no function to find it by
    vorn_release(&closure->std.gc);
}

void copy_user_function(vorn_closure* closure, vorn_function* function, vorn_class_entry* scope) {
    vorn_op_array& code = closure->func.op_array;
    // What the closure will free is its own at every allocation.
    vorn_array* statics = function->op_array.static_variables;
    // Duplicated so that a value bound or changed in one closure doesn't show in another made from
    // the same function.
    if (statics) statics = vorn_array_dup(statics);
    code = function->op_array;
    code.static_variables = statics;
    code.fn_flags |= VORN_FN_CLOSURE;
    // These flags describe the source's memory, not the copy's. Ownership of a cache is set again
    // below if the copy gets one of its own.
    code.fn_flags &= ~(VORN_FN_IMMUTABLE | VORN_FN_OWN_CACHE);
    // The copies share the code itself. Where there is no counter, there is nothing to count.
    if (code.refcount) ++*code.refcount;

    // What a cache remembers depends on the scope, so only closures of the same scope share one.
    if (code.run_time_cache && code.scope == scope && !function->has(VORN_FN_OWN_CACHE)) return;
    size_t size = static_cast<size_t>(code.cache_size);
    // The first closure made from a declaration leaves its cache and scope on the declaration.
    // When the same function expression runs again in a loop, the next closure finds both and
    // returns above, sharing the cache. In the other case the cache is the closure's own and is
    // flagged so that closure_free_object frees it.
    if (!code.run_time_cache && function->has(VORN_FN_CLOSURE) && !function->has(VORN_FN_IMMUTABLE)) {
        function->common.scope = scope;
        code.run_time_cache = static_cast<void**>(vorn_arena_alloc(&compiler_globals.arena, size));
        function->op_array.run_time_cache = code.run_time_cache;
    } else {
        code.run_time_cache = static_cast<void**>(_emalloc(size));
        code.fn_flags |= VORN_FN_OWN_CACHE;
    }
    // Reached with a new cache only: a shared one has returned above and keeps what it has
    // remembered.
    std::memset(code.run_time_cache, 0, size);
}

void copy_native_function(vorn_closure* closure, vorn_function* function) {
    vorn_internal_function& copy = closure->func.internal;
    copy = function->internal;
    copy.fn_flags |= VORN_FN_CLOSURE;
    // The source may be a closure itself, with its handler already replaced. Keeping that handler
    // would make closure_internal_handler call itself without end, so the one behind it is taken.
    closure->orig_internal_handler = copy.handler == closure_internal_handler
                                         ? as_closure(closure_of(function))->orig_internal_handler
                                         : copy.handler;
    copy.handler = closure_internal_handler;
    if (closure->orig_internal_handler == closure_call_magic) vorn_string_copy(copy.name); // no class keeps this name
}

VORN_COLD void refuse_property() { vorn_throw_error(nullptr, "Closure object cannot have properties"); }
VORN_COLD void refuse_instantiation() { vorn_throw_error(nullptr, "Instantiation of 'Closure' is not allowed"); }

// The object has no function yet; vorn_create_closure fills in the record, the scopes and the
// bound object.
vorn_object* closure_create_object(vorn_class_entry* ce) {
    auto* closure = ecalloc<vorn_closure>();
    vorn_object_std_init(&closure->std, ce);
    closure->std.handlers = &closure_object_handlers;
    return &closure->std;
}

void closure_free_object(vorn_object* object) {
    vorn_closure* closure = as_closure(object);
    vorn_object_std_dtor(object);
    if (closure->func.type == VORN_USER_FUNCTION) {
        vorn_op_array& code = closure->func.op_array;
        // The pointer becomes null before destroy_op_array sees the record. A cache without the
        // flag is shared with others and isn't freed here.
        if (code.fn_flags & VORN_FN_OWN_CACHE) vorn_free_run_time_cache(std::exchange(code.run_time_cache, nullptr));
        destroy_op_array(&code);
    } else if (closure->orig_internal_handler == closure_call_magic) {
        // Gives back the count that copy_native_function took under the same condition.
        vorn_string_release(closure->func.common.name);
    }
    vval_release(&closure->this_ptr);
}

// The clone starts with the present values of the captured variables and goes its own way from
// there. The mark of a fake closure comes along with the copied flags.
vorn_object* closure_clone(vval* object) {
    vorn_closure* closure = as_closure(object->obj);
    vval copy;
    vorn_create_closure(&copy, &closure->func, closure->func.common.scope, closure->called_scope, &closure->this_ptr);
    return copy.obj;
}

// __invoke is in no method table; a record for it is made at each lookup. The name is compared
// without regard to case, so $f->__INVOKE() works too.
vorn_function* closure_get_method(vorn_object** object, vorn_string* name, const vval* key) {
    if (vorn_string_equals_ci(name, "__invoke")) return vorn_get_closure_invoke_method(*object);
    return vorn_std_get_method(object, name, key);
}

int closure_get_closure(vval* object, vorn_class_entry** ce, vorn_function** function, vorn_object** bound) {
    // The results are borrowed: no counts are added, so they hold only as long as the closure
    // does.
    vorn_closure* closure = as_closure(object->obj);
    *function = &closure->func;
    *ce = closure->called_scope;
    *bound = closure->this_ptr.is_object() ? closure->this_ptr.obj : nullptr;
    return SUCCESS;
}

// Shows the collector what the closure holds, so that it can find rings such as an object whose
// property is a closure bound to that same object. The bound object goes out through the table,
// the captured variables as the returned array.
vorn_array* closure_get_gc(vval* object, vval** table, int* count) {
    vorn_closure* closure = as_closure(object->obj);
    *table = &closure->this_ptr;
    *count = 1;
    return closure->func.type == VORN_USER_FUNCTION ? closure->func.op_array.static_variables : nullptr;
}

void add_captured(vval* info, vorn_array* variables) {
    // The text for unevaluated expressions is put into a duplicate, as the closure still needs the
    // expressions themselves.
    vorn_array* shown = vorn_array_dup(variables);
    for (vorn_hash_bucket& variable : vorn_each(shown)) {
        if (variable.val.tag != VVAL_CONSTANT_AST) continue;
        vval text;
        text.set_new_string(vorn_string_init(std::string_view("<constant ast>")));
        vval_replace(&variable.val, &text);
    }
    vval value;
    value.set_new_array(shown);
    add_assoc_vval(info, "static", &value);
}

void add_parameters(vval* info, const vorn_function* function) {
    // The variadic parameter isn't part of arg_count: function ($a, ...$rest) has a count of 1 and
    // shows 2 entries.
    uint32_t count = function->common.arg_count + function->has(VORN_FN_VARIADIC);
    if (!function->common.arg_info || !count) return;
    // Decides how a name is read: native argument records hold plain C strings, the others engine
    // strings.
    bool native_names = function->type == VORN_INTERNAL_FUNCTION && !function->has(VORN_FN_USER_ARG_INFO);
    vval parameters;
    array_init(&parameters, count);
    for (uint32_t i = 0; i < count; ++i) {
        const vorn_arg_info& arg = function->common.arg_info[i];
        const char* sign = arg.by_reference ? "&" : "";
        // function (&$a, $b = 1) gives "&$a" as required and "$b" as optional. A first parameter
        // without a name becomes "$param1".
        vorn_string* key = !arg.name
                               ? vorn_strpprintf(0, "%s$param%u", sign, i + 1)
                               : vorn_strpprintf(0, "%s$%s", sign, native_names ? arg.native_name : arg.name->bytes);
        vval value;
        value.set_new_string(
            vorn_string_init(std::string_view(i < function->common.required_arg_count ? "<required>" : "<optional>")));
        vorn_hash_update(parameters.arr, key, &value);
        vorn_string_release(key);
    }
    add_assoc_vval(info, "parameter", &parameters);
}

vorn_array* closure_debug_info(vval* object, int* is_temporary) {
    vorn_closure* closure = as_closure(object->obj);
    vval info;
    array_init(&info);
    if (closure->func.type == VORN_USER_FUNCTION && closure->func.op_array.static_variables)
        add_captured(&info, closure->func.op_array.static_variables);
    if (!closure->this_ptr.is_undef()) {
        // The array will release this value when it goes, so it needs a count of its own.
        vval_hold(&closure->this_ptr);
        add_assoc_vval(&info, "this", &closure->this_ptr);
    }
    add_parameters(&info, &closure->func);
    *is_temporary = 1;
    return info.arr;
}

// With a warning where it isn't.
bool closure_binding_is_valid(vorn_closure* closure, vorn_object* bound, vorn_class_entry* scope) {
    const vorn_function& function = closure->func;
    const vorn_class_entry* own_scope = function.common.scope;
    bool is_fake = function.has(VORN_FN_FAKE_CLOSURE);
    // The object is judged first, then the scope. No object means unbinding, which is refused for
    // a native method that isn't static, since it was written to run on one.
    if (bound) {
        if (function.has(VORN_FN_STATIC)) {
            vorn_error(E_WARNING, "Cannot bind an instance to a static closure");
            return false;
        }
        if (is_fake && own_scope && !instanceof_function(bound->ce, own_scope)) {
            vorn_error(E_WARNING, "Cannot bind method %s::%s() to object of class %s", own_scope->name->bytes,
                       function.common.name->bytes, bound->ce->name->bytes);
            return false;
        }
    } else if (function.type == VORN_INTERNAL_FUNCTION && own_scope && !function.has(VORN_FN_STATIC)) {
        vorn_error(E_WARNING, "Cannot unbind $this of internal method");
        return false;
    }
    // Keeping the scope needs no further checks, so even a fake closure can move to another object
    // of a fitting class.
    if (scope == own_scope) return true;
    if (scope && scope->type == VORN_INTERNAL_CLASS) {
        vorn_error(E_WARNING, "Cannot bind closure to scope of internal class %s", scope->name->bytes);
        return false;
    }
    // A closure of A::m() that is called through call() on an object of subclass B passes the
    // instance check but stops here, because its scope would change from A to B.
    if (is_fake) {
        vorn_error(E_WARNING, "Cannot rebind scope of closure created by ReflectionFunctionAbstract::getClosure()");
        return false;
    }
    return true;
}

// The scope that a script names; false when there is no such class.
bool find_scope(vval* named, vorn_class_entry** scope) {
    if (named->is_object()) {
        *scope = named->obj->ce;
        return true;
    }
    if (named->is_null()) {
        *scope = nullptr;
        return true;
    }
    vorn_string* name = vval_get_string(named);
    // Leaves the output unwritten, so the caller must have put the present scope there beforehand,
    // as closure_bind does.
    bool found = vorn_string_equals(name, "static"); // stays as it is
    if (!found) {
        *scope = vorn_lookup_class_ex(name, nullptr, 1);
        found = *scope;
        if (!found) vorn_error(E_WARNING, "Class '%s' not found", name->bytes);
    }
    vorn_string_release(name);
    return found;
}

void closure_bind(Frame* frame, vval* result) { // bindTo as well, where the closure is $this
    vorn_object *object, *self;
    vval* named_scope = nullptr;
    if (!read_method_args(frame, of_class(object, vorn_ce_closure), or_null(self), OPTIONAL, named_scope)) return;
    vorn_closure* closure = as_closure(object);
    vorn_class_entry* scope = closure->func.common.scope;
    if (named_scope && !find_scope(named_scope, &scope)) return;
    if (!closure_binding_is_valid(closure, self, scope)) return;
    vval bound = self ? vorn_object_value(self) : vval{};
    // The called scope follows the object, if there is one. Binding an object of class B with
    // scope A gives the code A's private members, while static:: means B.
    vorn_create_closure(result, &closure->func, scope, self ? self->ce : scope, self ? &bound : nullptr);
}

void closure_call(Frame* frame, vval* result) {
    vorn_object* self;
    std::span<vval> arguments;
    if (!read_args(frame, self, as_passed(arguments))) return;
    vorn_closure* closure = as_closure(frame->This.obj);
    vorn_class_entry* ce = self->ce;
    if (!closure_binding_is_valid(closure, self, ce)) return;

    vval answer;
    vorn_fcall_info call{};
    call.size = sizeof call;
    vval_move(&call.function_name, &frame->This);
    call.object = self;
    call.retval = &answer;
    call.params = arguments.data();
    call.param_count = static_cast<uint32_t>(arguments.size());
    call.no_separation = true;
    vorn_fcall_info_cache found{nullptr, ce, ce, self};

    // A generator outlives this call, so a record on the stack won't do for it. It gets a real
    // closure, which it keeps alive after the count held here is released.
    if (closure->func.has(VORN_FN_GENERATOR)) {
        vval rebound; // the generator holds it afterwards
        vval bound = vorn_object_value(self);
        vorn_create_closure(&rebound, &closure->func, ce, closure->called_scope, &bound);
        found.function_handler = &as_closure(rebound.obj)->func;
        vorn_call_function(&call, &found);
        vval_release(&rebound);
    } else {
        // The closure's own function under another scope: its static variables are the same.
        vorn_function function;
        bool is_user = closure->func.type == VORN_USER_FUNCTION, other_scope = closure->func.common.scope != ce;
        if (is_user) function.op_array = closure->func.op_array;
        else function.internal = closure->func.internal;
        // This copy lies in no closure object, so it must not be flagged as if it did. For the
        // same reason a native function gets its original handler back: closure_internal_handler
        // would look for the closure around the record.
        function.common.fn_flags &= ~VORN_FN_CLOSURE;
        function.common.scope = ce;
        if (!is_user) function.internal.handler = closure->orig_internal_handler;
        else if (other_scope)
            function.op_array.run_time_cache = static_cast<void**>(_ecalloc(1, function.op_array.cache_size));
        found.function_handler = &function;
        vorn_call_function(&call, &found);
        // Under the closure's own scope the cache still belongs to the closure and stays. Under
        // another one it was allocated for this call alone, because cached lookups depend on the
        // scope.
        if (is_user && other_scope) vorn_free_run_time_cache(function.op_array.run_time_cache);
    }
    // Nothing was returned, as after an exception, so the result stays as it was.
    if (answer.is_undef()) return;
    vval_copy_deref(result, &answer);
    vval_release(&answer);
}

void closure_from_callable(Frame* frame, vval* result) {
    vval* callable;
    if (!read_args(frame, as_passed(callable))) return;
    // A closure is returned as the same object with one more count, not wrapped again.
    if (callable->is_object() && callable->obj->ce == vorn_ce_closure) return vval_copy(result, callable);

    vorn_fcall_info_cache found{};
    char* error = nullptr;
    // With the caller's frame current, a private method passes when fromCallable is called from
    // inside its class. The own frame is put back before errors are thrown.
    executor_globals.current_execute_data = frame->prev_execute_data; // what may be called is the caller's matter
    bool is_callable = vorn_is_callable_ex(callable, nullptr, 0, nullptr, &found, &error);
    if (is_callable && !error) vorn_create_closure_from_callable(result, &found);
    executor_globals.current_execute_data = frame;
    // An exception that is already under way is kept, rather than covered by a type error.
    const bool has_thrown = executor_globals.exception; // a class loader
    if (error && !has_thrown) vorn_type_error("Failed to create closure from callable: %s", error);
    else if (!is_callable && !has_thrown) vorn_type_error("Failed to create closure from callable");
    if (error) _efree(error);
}

void closure_invoke_handler(Frame* frame, vval* result) {
    vorn_function* trampoline = frame->func;
    // The frame's object is the closure, which is called here as an ordinary callable with the
    // arguments as they came.
    if (_call_user_function_ex(nullptr, &frame->This, result, frame->num_args(), frame->arg(1), true) != SUCCESS)
        result->set_false();
    // The record was made for this one call. The frame lets go of it first, so that nothing
    // reaches it there once it is freed.
    frame->func = nullptr;
    free_trampoline(trampoline);
}

constexpr vorn_function_entry closure_methods[] = {
    function<"__construct()">([](Frame*, vval*) { refuse_instantiation(); }, VORN_FN_PRIVATE),
    function<"bind($closure, $newthis, $newscope=)">(closure_bind, VORN_FN_STATIC),
    function<"bindTo($newthis, $newscope=)">(closure_bind),
    function<"call($newthis, ...$parameters)">(closure_call),
    function<"fromCallable($callable)">(closure_from_callable, VORN_FN_STATIC),
    function_table_end,
};

} // namespace

extern "C" {

void vorn_register_closure_ce() {
    vorn_class_entry* ce = vorn_ce_closure = vorn_register_class("Closure", closure_methods);
    ce->ce_flags |= VORN_CLASS_FINAL;
    ce->create_object = closure_create_object;
    ce->serialize = vorn_class_serialize_deny;
    ce->unserialize = vorn_class_unserialize_deny;

    vorn_object_handlers& h = closure_object_handlers;
    // The standard handlers come first; copying them later would undo the replacements below.
    h = std_object_handlers;
    h.free_object = closure_free_object;
    h.clone_obj = closure_clone;
    // Returns the shared null after throwing, so that the reader still has a value to look at.
    h.read_property = [](vval*, vval*, int, void**, vval*) {
        refuse_property();
        return &executor_globals.null_value;
    };
    h.write_property = [](vval*, vval*, vval*, void**) { refuse_property(); };
    h.get_property_ptr_ptr = [](vval*, vval*, int, void**) {
        refuse_property();
        return static_cast<vval*>(nullptr);
    };
    // A pure question about existence gets a quiet no; the other checks throw.
    h.has_property = [](vval*, vval*, int check, void**) {
        constexpr int exists = 2;
        if (check != exists) refuse_property();
        return 0;
    };
    h.unset_property = [](vval*, vval*, void**) { refuse_property(); };
    h.get_method = closure_get_method;
    h.get_constructor = [](vorn_object*) {
        refuse_instantiation();
        return static_cast<vorn_function*>(nullptr);
    };
    // Equal means the same object. A closure and its clone differ, and 1 says nothing about their
    // order.
    h.compare_objects = [](vval* a, vval* b) { return a->obj == b->obj ? 0 : 1; };
    h.get_debug_info = closure_debug_info;
    h.get_closure = closure_get_closure;
    h.get_gc = closure_get_gc;
}

void vorn_create_closure(vval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope,
                         vval* this_ptr) {
    object_init_ex(result, vorn_ce_closure);
    vorn_closure* closure = as_closure(result->obj);
    // An object can be bound only where there is a scope, as the function returns early without
    // one. Closure itself stands in when none is given.
    if (!scope && this_ptr && !this_ptr->is_undef()) scope = vorn_ce_closure;
    if (function->type == VORN_USER_FUNCTION) {
        copy_user_function(closure, function, scope);
    } else {
        copy_native_function(closure, function);
        if (!function->common.scope) scope = nullptr; // a plain function has no use for them
    }
    closure->called_scope = called_scope;
    // Set after the copy, because copy_user_function compares the source's scope with the new one
    // to decide whether the cache can be shared.
    closure->func.common.scope = scope;
    if (!scope) return;
    closure->func.common.fn_flags |= VORN_FN_PUBLIC;
    // A static closure drops the object it is given.
    if (this_ptr && this_ptr->is_object() && !closure->func.has(VORN_FN_STATIC))
        vval_copy(&closure->this_ptr, this_ptr);
}

void vorn_create_fake_closure(vval* result, vorn_function* function, vorn_class_entry* scope,
                              vorn_class_entry* called_scope, vval* this_ptr) {
    vorn_create_closure(result, function, scope, called_scope, this_ptr);
    // The mark makes closure_binding_is_valid refuse a later change of scope, and objects that
    // aren't of the method's class.
    as_closure(result->obj)->func.common.fn_flags |= VORN_FN_FAKE_CLOSURE;
}

void vorn_create_closure_from_callable(vval* result, const vorn_fcall_info_cache* callable) {
    vorn_function* function = callable->function_handler;
    vval object;
    object.set_undef();
    // Borrowed from the callable: no count is added here, and the closure takes its own when it
    // copies the value.
    if (callable->object) object.set_object(callable->object);

    if (!function->has(VORN_FN_TRAMPOLINE))
        return vorn_create_fake_closure(result, function, function->common.scope, callable->called_scope, &object);
    // The callable was a closure's own __invoke, so that closure is the answer and gets one more
    // count.
    if (callable->object && callable->object->ce == vorn_ce_closure &&
        vorn_string_equals(function->common.name, "__invoke")) {
        vval_copy(result, &object);
    } else {
        // Lives on the stack, which suffices because the closure copies it whole. The copy also
        // takes a count of the name, so it has to happen before the trampoline is freed below.
        vorn_function magic{};
        magic.type = VORN_INTERNAL_FUNCTION;
        magic.common.fn_flags = function->common.fn_flags & VORN_FN_STATIC;
        magic.common.name = function->common.name;
        magic.common.scope = function->common.scope;
        magic.internal.handler = closure_call_magic;
        vorn_create_fake_closure(result, &magic, magic.common.scope, callable->called_scope, &object);
    }
    free_trampoline(function);
}

vorn_function* vorn_get_closure_invoke_method(vorn_object* object) {
    const vorn_function& function = as_closure(object)->func;
    auto* invoke = emalloc<vorn_function>();
    invoke->internal = {};
    invoke->common = function.common;
    invoke->type = VORN_INTERNAL_FUNCTION;
    constexpr uint32_t kept = VORN_FN_RETURN_REFERENCE | VORN_FN_VARIADIC | VORN_FN_HAS_RETURN_TYPE;
    invoke->common.fn_flags = VORN_FN_PUBLIC | VORN_FN_TRAMPOLINE | (function.common.fn_flags & kept);
    // The record calls itself native, but a user function's parameter names are engine strings.
    // Without this flag they would be read as C strings.
    if (function.type != VORN_INTERNAL_FUNCTION || function.has(VORN_FN_USER_ARG_INFO))
        invoke->common.fn_flags |= VORN_FN_USER_ARG_INFO;
    invoke->internal.handler = closure_invoke_handler;
    invoke->common.scope = vorn_ce_closure;
    invoke->common.name = vorn_known(VORN_STR_INVOKE);
    return invoke;
}

const vorn_function* vorn_get_closure_method_def(vval* closure) { return &as_closure(closure->obj)->func; }
vval* vorn_get_closure_this_ptr(vval* closure) { return &as_closure(closure->obj)->this_ptr; }

// The offset counts bytes from the start of the table's data, not entries. The closure must hold a
// user function, as native records have no captured variables.
void vorn_closure_bind_static_slot(vval* closure, uint32_t offset, vval* value) {
    vorn_array* variables = as_closure(closure->obj)->func.op_array.static_variables;
    vval_replace(reinterpret_cast<vval*>(reinterpret_cast<char*>(variables->data) + offset), value);
}

void vorn_closure_bind_static_by_name(vval* closure, vorn_string* name, vval* value) {
    vorn_hash_update(as_closure(closure->obj)->func.op_array.static_variables, name, value);
}
}
