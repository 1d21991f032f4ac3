/*
 * Backs script-level reflection of functions and methods: constructors and factories fill a
 * reflection_record, and the handlers listed in the tables at the end answer from it.
 * reflect_function gives a record its target, the class it was asked through and the closure it
 * has to keep alive. Methods are looked up with find_method, plain functions in the global table,
 * and both kinds of invocation end in call_reflected. Trampolines, function records made for one
 * use, need care along the whole path: one is copied when it is stored and again before a call, so
 * the stored copy survives repeated invocations.
 */
#include "functions.h"

#include "Vorn/objects/vorn_closures.h"
#include "Vorn/vm/call.h"
#include "modules.h"
#include "parameters.h"
#include "string_forms.h"

// An ordinary function comes back as the same pointer, so the result may be freed only if the
// trampoline flag is set.
vorn_function* copy_function_record(vorn_function* function) {
    if (!function->has(VORN_FN_TRAMPOLINE)) return function;
    auto* copy = emalloc<vorn_function>();
    std::memcpy(copy, function, sizeof *copy);
    // The byte copy duplicates only the pointer to the name, so the copy takes a reference of its
    // own; otherwise freeing both records would release the name twice.
    vorn_string_copy(copy->common.name);
    return copy;
}

// A set closure is the mark that find_method had the function made for this lookup. A method from
// a class's function table has none and is left alone.
void found_method::release() {
    if (closure) free_trampoline(function);
}

// The method table is searched without regard to case. A closure's __invoke is asked of the object
// instead, and that needs an instance: the closure class alone leads to the ordinary table search.
found_method find_method(vorn_class_entry* ce, vorn_object* object, std::string_view name) {
    if (ce == vorn_ce_closure && object && vorn_string_equals_ci(vorn_known(VORN_STR_INVOKE), name))
        return {vorn_get_closure_invoke_method(object), object};
    return {find_in_any_case<vorn_function>(&ce->function_table, name), nullptr};
}

// Works on its own copy of the callee, taken by value, so swapping in the trampoline copy doesn't
// touch the caller's record.
bool call_reflected(vorn_fcall_info_cache callee, std::span<vval> arguments, vval* result) {
    bool is_trampoline = callee.function_handler->has(VORN_FN_TRAMPOLINE);
    callee.function_handler = copy_function_record(callee.function_handler); // a call uses a trampoline up
    vval answer;
    vorn_fcall_info call = {
        .size = sizeof call,
        .retval = &answer,
        .params = arguments.data(),
        .object = callee.object,
        .no_separation = true,
        .param_count = static_cast<uint32_t>(arguments.size()),
    };
    if (vorn_call_function(&call, &callee) != SUCCESS) {
        // A call that wasn't entered hasn't used the copy up, so it is freed here. After a
        // successful entry it must not be freed again.
        if (is_trampoline) free_trampoline(callee.function_handler);
        return false;
    }
    // An undefined answer leaves the caller's cell as it was. Otherwise the cell gets the value
    // behind any reference, and the local answer gives up its own hold afterwards.
    if (!answer.is_undef()) vval_copy_deref(result, &answer);
    vval_release(&answer);
    return true;
}

// Spreads the array into a plain vector of arguments and hands that to the span version. The
// outcome is saved first because the vector has to be cleared whether or not the call was entered.
bool call_reflected(vorn_fcall_info_cache callee, vorn_array* arguments, vval* result) {
    vorn_fcall_info vector{};
    vval array = vorn_array_value(arguments);
    vorn_fcall_info_args(&vector, &array);
    bool entered = call_reflected(callee, {vector.params, vector.param_count}, result);
    vorn_fcall_info_args_clear(&vector, true);
    return entered;
}

namespace {

// Ownership is decided by the trampoline flag: with it the record stores and owns a copy, without
// it the record only points at the function. In the second case a function that lives inside a
// closure stays valid only because the closure is held too.
void reflect_function(reflection_record* self, vorn_class_entry* scope, vorn_function* function, vorn_object* closure) {
    self->become({.target = copy_function_record(function),
                  .scope = scope,
                  .target_kind = REFLECTED_FUNCTION,
                  .owns_function = function->has(VORN_FN_TRAMPOLINE)},
                 closure);
}

// The closure whose own function is reflected, or null.
vval* reflected_closure(vorn_execute_data* frame) {
    reflection_record* self = record_of(frame);
    return self->held() && !self->subject.owns_function ? &self->subject.held_value : nullptr;
}

// One body serves all the yes-or-no questions that a single flag answers; isFinal, for instance,
// is this template with VORN_FN_FINAL. The function is set by read_args, so it may be used only
// once that has succeeded.
template <uint32_t Flag> void fn_has_flag(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (read_args(frame, this_target(function))) return_value->set_bool(function->has(Flag));
}

template <vorn_function_type Type> void fn_has_type(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (read_args(frame, this_target(function))) return_value->set_bool(function->type == Type);
}

// The member pointer picks the string, such as doc_comment or filename. The op_array part is read
// only for a script's function; a native one passes null on instead.
template <vorn_string* vorn_op_array::*Field> void fn_get_source_text(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (read_args(frame, this_target(function)))
        set_text_or_false(return_value, function->is_user_code() ? function->op_array.*Field : nullptr);
}

template <uint32_t vorn_op_array::*Field> void fn_get_line(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (!read_args(frame, this_target(function))) return;
    if (function->is_user_code()) return_value->set_long(function->op_array.*Field);
    else return_value->set_false();
}

// Sets a result only for a reflected closure that is bound to an object. For a plain function, or
// a closure without a bound object, the return value is left untouched.
void fn_get_closure_this(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame) || !this_reflection(frame)) return;
    vval* closure = reflected_closure(frame);
    if (closure && vorn_get_closure_this_ptr(closure)->is_object())
        vval_copy(return_value, vorn_get_closure_this_ptr(closure));
}

// Both a reflected closure and a scope are required, so a closure created outside any class yields
// no class object.
void fn_get_closure_scope_class(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (read_args(frame, this_target(function)) && reflected_closure(frame) && function->common.scope)
        vorn_reflection_class_factory(function->common.scope, return_value);
}

void fn_get_extension(vorn_execute_data* frame, vval* return_value) {
    auto* function = fetch_target<vorn_function>(frame);
    if (function && module_of(function)) make_reflection_extension(return_value, module_of(function)->name);
}

void fn_get_extension_name(vorn_execute_data* frame, vval* return_value) {
    if (auto* function = fetch_target<vorn_function>(frame)) set_module_name(return_value, module_of(function));
}

// The variadic parameter counts as one more: two ordinary parameters and a variadic one give 2 + 1
// = 3. The required count below is read straight from the record.
void fn_get_number_of_parameters(vorn_execute_data* frame, vval* return_value) {
    if (auto* function = fetch_target<vorn_function>(frame)) return_value->set_long(parameter_count(function));
}

void fn_get_number_of_required_parameters(vorn_execute_data* frame, vval* return_value) {
    if (auto* function = fetch_target<vorn_function>(frame))
        return_value->set_long(function->common.required_arg_count);
}

void fn_returns_reference(vorn_execute_data* frame, vval* return_value) {
    if (auto* function = fetch_target<vorn_function>(frame))
        return_value->set_bool(function->has(VORN_FN_RETURN_REFERENCE));
}

void fn_get_parameters(vorn_execute_data* frame, vval* return_value) {
    auto* function = fetch_target<vorn_function>(frame);
    if (!function) return;
    uint32_t count = parameter_count(function);
    if (!count) return return_value->set_empty_array();
    array_init(return_value, count);
    // Positions start at 0 and run to the count less one, which is the variadic parameter's place
    // if there is one. Each parameter object is given the held closure as well, since it refers to
    // the same function and may outlive this reflection object.
    for (uint32_t position = 0; position < count; ++position) {
        vval parameter;
        make_reflection_parameter(function, record_of(frame)->held(), position, &parameter);
        vorn_hash_append(return_value->arr, parameter);
    }
}

void fn_get_return_type(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    // The return type is described in the slot just before the first parameter's, hence the index
    // of minus one. That slot may be read only when the flag says a return type exists.
    if (read_args(frame, this_target(function)) && function->has(VORN_FN_HAS_RETURN_TYPE))
        make_reflection_type(function, record_of(frame)->held(), function->common.arg_info - 1, return_value);
}

// The table is shared with the function's other copies until one of them writes to it.
vorn_array* own_static_variables(vorn_op_array& code) {
    vorn_array* table = code.static_variables;
    // A count of 3, say, means two other holders: this function gets a duplicate and the old table
    // drops to 2. The count can't reach zero here, as it was above 1. An immutable table's count
    // is never written.
    if (table->gc.refcount > 1) {
        code.static_variables = vorn_array_dup(table);
        if (!table->is_immutable()) --table->gc.refcount;
    }
    return code.static_variables;
}

// Static variables may still hold unevaluated constant expressions. These are evaluated in place
// first, then the finished table is copied out for the script.
void fn_get_static_variables(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (!read_args(frame, this_target(function))) return;
    // Set before the early exits, so a native function, one without static variables and a failed
    // evaluation all leave an empty array behind.
    return_value->set_empty_array();
    if (!function->is_user_code() || !function->op_array.static_variables) return;
    vorn_op_array& code = function->op_array;
    // Walks by index and reads the table afresh on each round, because evaluation can run other
    // code and the function's table may be replaced by a duplicate meanwhile. A kept pointer or
    // iterator could dangle.
    for (uint32_t at = 0; at < code.static_variables->used; ++at) {
        // An autoloader may call or inherit the function, so the variable is found again after it.
        auto variable = [&] { return &own_static_variables(code)->data[at].val; };
        if (variable()->tag != VVAL_CONSTANT_AST) continue;
        vval value;
        // The evaluation works on a separate value in the scope of the function's class. If it
        // fails, the expression stays in the table as it was.
        if (!copy_evaluated(&value, variable(), code.scope)) return;
        // Code run by the evaluation may have settled this same variable already. The value in the
        // table then wins, and the one computed here is released.
        if (variable()->tag == VVAL_CONSTANT_AST) vval_replace(variable(), &value);
        else vval_release(&value);
    }
    array_init(return_value, code.static_variables->count);
    // The script gets an array of its own with a reference added for each value, so adding or
    // removing entries there doesn't alter the function's table.
    vorn_hash_copy(return_value->arr, code.static_variables, vval_add_ref);
}

void fn_to_string(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (read_args(frame, this_target(function)))
        return_value->set_string(describe_function(function, record_of(frame)->subject.scope));
}

// Accepts a closure or a function name. The closure is tried first with the quiet reader, so that
// a string argument can still go on to the second attempt, which reports errors.
void fn_construct_function(vorn_execute_data* frame, vval*) {
    vorn_object* closure = nullptr;
    vorn_function* function;
    if (read_args_quietly(frame, of_class(closure, vorn_ce_closure))) {
        // This points into the closure object itself, not at a copy, which is why the closure is
        // passed on to reflect_function to be held.
        function = &reinterpret_cast<vorn_closure*>(closure)->func;
    } else {
        std::string_view name;
        if (!read_args_or_throw(frame, name)) return;
        // The starts_with result serves as the offset, 1 or 0: "\foo" is looked up as "foo", and
        // "foo" stays whole. The error message below still shows the name as it was given.
        function =
            find_in_any_case<vorn_function>(executor_globals.function_table, name.substr(name.starts_with('\\')));
        if (!function) return throw_reflection("Function %s() does not exist", name.data());
    }
    record_of(frame)->write_name(function->common.name);
    reflect_function(record_of(frame), nullptr, function, closure);
}

// A disabled native function is recognised by its handler, which is the common one that reports
// disabled functions. A script's function has no such handler and gives false.
void fn_is_disabled(vorn_execute_data* frame, vval* return_value) {
    if (auto* function = fetch_target<vorn_function>(frame))
        return_value->set_bool(!function->is_user_code() &&
                               function->internal.handler == vif_display_disabled_function);
}

// Arguments is std::span<vval> for invoke and vorn_array* for invokeArgs.
template <class Arguments> void fn_invoke_function(vorn_execute_data* frame, vval* return_value) {
    auto* function = fetch_target<vorn_function>(frame);
    Arguments arguments;
    if (!function || !read_args(frame, arguments)) return;
    vorn_fcall_info_cache callee{function};
    // A closure needs more than its function: its handler fills in the called scope and the bound
    // object too, so that the body runs with the right $this. A plain function is called with
    // neither.
    if (vval* closure = reflected_closure(frame))
        closure->obj->handlers->get_closure(closure, &callee.called_scope, &callee.function_handler, &callee.object);
    vorn_string* name = function->common.name;
    if (!call_reflected(callee, arguments, return_value))
        throw_reflection("Invocation of function %s() failed", name->bytes);
}

// For a reflected closure the result is that same closure object, with its binding intact. Any
// other function is wrapped in a new closure with no scope and no object.
void fn_get_function_closure(vorn_execute_data* frame, vval* return_value) {
    vorn_function* function;
    if (!read_args(frame, this_target(function))) return;
    if (vval* closure = reflected_closure(frame)) vval_copy(return_value, closure);
    else vorn_create_fake_closure(return_value, function, nullptr, nullptr, nullptr);
}

// Two classes are recorded here. If B inherits run() from A and B::run is asked for, the class
// written to the object is A, while the record's scope is B, which later serves as the called
// class and in messages.
void construct_method(reflection_record* self, vval* class_argument, std::string_view name) {
    vorn_class_entry* ce = class_of_argument(class_argument);
    if (!ce) return;
    found_method method = find_method(ce, class_argument->is_object() ? class_argument->obj : nullptr, name);
    if (!method.function) return throw_reflection("Method %s::%s() does not exist", ce->name->bytes, name.data());
    self->write_class(method.function->common.scope);
    self->write_name(method.function->common.name);
    reflect_function(self, ce, method.function, method.closure);
    // Has to come after reflect_function, which makes the record's own copy of a trampoline. The
    // names above are also read from this function.
    method.release();
}

// Takes a class or object with a method name, or both names in one string. The two-argument form
// is tried first and quietly, so the single string gets its turn.
void fn_construct_method(vorn_execute_data* frame, vval*) {
    vval* class_argument;
    std::string_view name;
    if (read_args_quietly(frame, class_argument, name)) return construct_method(record_of(frame), class_argument, name);
    if (!read_args_or_throw(frame, name)) return;
    size_t colons = name.find("::");
    if (colons == std::string_view::npos) return throw_reflection("Invalid method name %s", name.data());
    vval class_name = vorn_text_value(name.substr(0, colons));
    // For "Foo::bar" the colons are at 3, so the class is the first 3 characters and the method
    // starts at 5. The temporary class name must outlive this call and is released whether or not
    // the method was found.
    construct_method(record_of(frame), &class_name, name.substr(colons + 2));
    vval_release(&class_name);
}

void fn_is_constructor(vorn_execute_data* frame, vval* return_value) {
    vorn_function* method;
    if (!read_args(frame, this_target(method))) return;
    // An inherited constructor of the old style keeps its flag in a class that has a constructor of its own.
    const vorn_function* constructor = record_of(frame)->subject.scope->constructor;
    // Compares declaring classes. If B has no constructor of its own, its constructor is A's and
    // A's method matches; once B declares one, A's constructor reflected through B gives false. A
    // class without any constructor gives false as well.
    return_value->set_bool(method->has(VORN_FN_CONSTRUCTOR) && constructor &&
                           constructor->common.scope == method->common.scope);
}

// The mask keeps internal flags, such as the one for variadic functions, out of the number the
// script sees.
void fn_get_modifiers(vorn_execute_data* frame, vval* return_value) {
    constexpr uint32_t modifiers =
        VORN_FN_VISIBILITY | VORN_FN_IMPLICIT_PUBLIC | VORN_FN_STATIC | VORN_FN_ABSTRACT | VORN_FN_FINAL;
    vorn_function* method;
    if (read_args(frame, this_target(method))) return_value->set_long(method->common.fn_flags & modifiers);
}

// Answers with the class that declares the method, which for an inherited method differs from the
// class it was reflected through.
void fn_get_declaring_class(vorn_execute_data* frame, vval* return_value) {
    vorn_function* method;
    if (read_args(frame, this_target(method))) vorn_reflection_class_factory(method->common.scope, return_value);
}

void fn_get_prototype(vorn_execute_data* frame, vval* return_value) {
    auto* method = fetch_target<vorn_function>(frame);
    if (!method || !read_args(frame)) return;
    vorn_function* prototype = method->common.prototype;
    if (!prototype)
        return throw_reflection("Method %s::%s does not have a prototype", record_of(frame)->subject.scope->name->bytes,
                                method->common.name->bytes);
    // The prototype is reflected through its own declaring class, not through the class of the
    // current record. It comes from a method record, so there is no closure to hold.
    make_reflection_method(prototype->common.scope, prototype, nullptr, return_value);
}

// False with an exception pending when the method can't run on this object.
bool check_receiver(const vorn_function* method, const vorn_object* object) {
    // An object of a subclass passes too, since it inherits the method.
    if (instanceof_function(object->ce, method->common.scope)) return true;
    throw_reflection("Given object is not an instance of the class this method was declared in");
    return false;
}

void fn_get_method_closure(vorn_execute_data* frame, vval* return_value) {
    auto* method = fetch_target<vorn_function>(frame);
    if (!method) return;
    vorn_class_entry* declaring = method->common.scope;
    // A static method needs no receiver, so this returns before any object is read from the
    // arguments.
    if (method->has(VORN_FN_STATIC))
        return vorn_create_fake_closure(return_value, method, declaring, declaring, nullptr);
    vorn_object* object;
    if (!read_args(frame, object) || !check_receiver(method, object)) return;
    // Only wraps the pointer for the calls below; the object still belongs to the caller's
    // argument, so nothing is released here.
    vval bound = vorn_object_value(object);
    if (method->has(VORN_FN_TRAMPOLINE)) vval_copy(return_value, &bound); // __invoke of a closure is the closure
    else vorn_create_fake_closure(return_value, method, declaring, object->ce, &bound);
}

// Abstract and inaccessible methods are refused before the arguments are even read, so those
// errors come ahead of complaints about arguments. ignore_visibility lifts the second check, but
// not the first.
template <class Arguments> void fn_invoke_method(vorn_execute_data* frame, vval* return_value) {
    reflection_record* self = this_reflection(frame);
    if (!self) return;
    auto* method = self->target<vorn_function>();
    const char *class_name = method->common.scope->name->bytes, *name = method->common.name->bytes;
    if (method->has(VORN_FN_ABSTRACT))
        return throw_reflection("Trying to invoke abstract method %s::%s()", class_name, name);
    if (!method->has(VORN_FN_PUBLIC) && !self->subject.ignore_visibility)
        return throw_reflection("Trying to invoke %s method %s::%s() from scope %s",
                                method->has(VORN_FN_PROTECTED) ? "protected" : "private", class_name, name,
                                self->std.ce->name->bytes);
    vorn_object* object;
    Arguments arguments;
    if (!read_args(frame, or_null(object), arguments)) return;
    // An object given for a static method is dropped without a check. For other methods it is
    // required and must be an instance of the declaring class.
    if (method->has(VORN_FN_STATIC)) object = nullptr;
    else if (!object)
        return throw_reflection("Trying to invoke non static method %s::%s() without an object", class_name, name);
    else if (!check_receiver(method, object)) return;
    // Passes the class the method was reflected through as the called one, so a static method of A
    // reflected through B runs with B as its called class.
    if (!call_reflected({method, nullptr, self->subject.scope, object}, arguments, return_value))
        throw_reflection("Invocation of method %s::%s() failed", class_name, name);
}

} // namespace

void make_reflection_function(vorn_function* function, vorn_object* closure, vval* result) {
    reflection_record* self = new_reflection(result, reflection_function_ptr);
    reflect_function(self, nullptr, function, closure);
    self->write_name(function->common.name);
}

// The name is resolved through the given class instead of being taken from the method's record,
// while the class written to the object is the declaring one.
void make_reflection_method(vorn_class_entry* ce, vorn_function* method, vorn_object* closure, vval* result) {
    reflection_record* self = new_reflection(result, reflection_method_ptr);
    reflect_function(self, ce, method, closure);
    self->write_name(vorn_resolve_method_name(ce, method));
    self->write_class(method->common.scope);
}

// Methods shared by function and method reflection. Entries that differ only in a flag, a type or
// a field are instances of one template, so a new question of that kind needs just a line here.
constexpr vorn_function_entry reflection_function_abstract_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"inNamespace()">(fn_in_namespace),
    function<"isClosure()">(fn_has_flag<VORN_FN_CLOSURE>),
    function<"isDeprecated()">(fn_has_flag<VORN_FN_DEPRECATED>),
    function<"isInternal()">(fn_has_type<VORN_INTERNAL_FUNCTION>),
    function<"isUserDefined()">(fn_has_type<VORN_USER_FUNCTION>),
    function<"isGenerator()">(fn_has_flag<VORN_FN_GENERATOR>),
    function<"isVariadic()">(fn_has_flag<VORN_FN_VARIADIC>),
    function<"getClosureThis()">(fn_get_closure_this),
    function<"getClosureScopeClass()">(fn_get_closure_scope_class),
    function<"getDocComment()">(fn_get_source_text<&vorn_op_array::doc_comment>),
    function<"getEndLine()">(fn_get_line<&vorn_op_array::line_end>),
    function<"getExtension()">(fn_get_extension),
    function<"getExtensionName()">(fn_get_extension_name),
    function<"getFileName()">(fn_get_source_text<&vorn_op_array::filename>),
    function<"getName()">(fn_get_name),
    function<"getNamespaceName()">(fn_get_namespace_name),
    function<"getNumberOfParameters()">(fn_get_number_of_parameters),
    function<"getNumberOfRequiredParameters()">(fn_get_number_of_required_parameters),
    function<"getParameters()">(fn_get_parameters),
    function<"getShortName()">(fn_get_short_name),
    function<"getStartLine()">(fn_get_line<&vorn_op_array::line_start>),
    function<"getStaticVariables()">(fn_get_static_variables),
    function<"returnsReference()">(fn_returns_reference),
    function<"hasReturnType()">(fn_has_flag<VORN_FN_HAS_RETURN_TYPE>),
    function<"getReturnType()">(fn_get_return_type),
    function_table_end,
};

// The number given to fn_export matches the arguments that come before $return: 1 here for the
// name, 2 in the method table for class and name.
constexpr vorn_function_entry reflection_function_methods[] = {
    function<"__construct($name)">(fn_construct_function),
    function<"__toString()">(fn_to_string),
    function<"export($name, $return=)">(fn_export<reflection_function_ptr, 1>, VORN_FN_STATIC),
    function<"isDisabled()">(fn_is_disabled),
    function<"invoke(...$args)">(fn_invoke_function<std::span<vval>>),
    function<"invokeArgs(array $args)">(fn_invoke_function<vorn_array*>),
    function<"getClosure()">(fn_get_function_closure),
    function_table_end,
};

// invoke and invokeArgs share one handler body and differ only in how arguments arrive, as a span
// or as an array. getClosure declares its object optional because a static method needs none.
constexpr vorn_function_entry reflection_method_methods[] = {
    function<"export($class, $name, $return=)">(fn_export<reflection_method_ptr, 2>, VORN_FN_STATIC),
    function<"__construct($class_or_method, $name=)">(fn_construct_method),
    function<"__toString()">(fn_to_string),
    function<"isPublic()">(fn_has_flag<VORN_FN_PUBLIC>),
    function<"isPrivate()">(fn_has_flag<VORN_FN_PRIVATE>),
    function<"isProtected()">(fn_has_flag<VORN_FN_PROTECTED>),
    function<"isAbstract()">(fn_has_flag<VORN_FN_ABSTRACT>),
    function<"isFinal()">(fn_has_flag<VORN_FN_FINAL>),
    function<"isStatic()">(fn_has_flag<VORN_FN_STATIC>),
    function<"isConstructor()">(fn_is_constructor),
    function<"isDestructor()">(fn_has_flag<VORN_FN_DESTRUCTOR>),
    function<"getClosure($object=)">(fn_get_method_closure),
    function<"getModifiers()">(fn_get_modifiers),
    function<"invoke($object, ...$args)">(fn_invoke_method<std::span<vval>>),
    function<"invokeArgs($object, array $args)">(fn_invoke_method<vorn_array*>),
    function<"getDeclaringClass()">(fn_get_declaring_class),
    function<"getPrototype()">(fn_get_prototype),
    function<"setAccessible($value)">(fn_set_accessible),
    function_table_end,
};
