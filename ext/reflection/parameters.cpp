/*
 * Describes a single parameter of a function, and the type declared for it. The constructor first
 * resolves its callable argument to a function, then its second argument to a position, and stores
 * both in a parameter_target together with a pointer to the argument info; a type object gets a
 * similar type_target. The methods answer from these targets, while defaults are searched for in
 * the function's opcodes on each request. Helpers that look something up return null or empty once
 * an exception is pending, and their callers then return without throwing again.
 */
#include "parameters.h"

#include "Vorn/compiler/vorn_ast.h"
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_holds.h"
#include "functions.h"
#include "string_forms.h"

namespace {

// Argument info holds a name either as a C string or as a vorn_string, and the function decides
// which. Internal functions use C strings unless VORN_FN_USER_ARG_INFO is set. Reading the wrong
// form would take the bytes of a text for a string object, so this is asked before a name is used.
bool has_native_names(const vorn_function* function) {
    return function->type == VORN_INTERNAL_FUNCTION && !function->has(VORN_FN_USER_ARG_INFO);
}

void reflect_parameter(reflection_record* self, vorn_class_entry* scope, vorn_function* function, vorn_object* closure,
                       uint32_t position) {
    // The position is not checked here; callers have to pass one below the function's parameter
    // count. The info is kept as a pointer into the function's argument table, so that table has
    // to outlive the reflection object.
    const vorn_arg_info* info = &function->common.arg_info[position];
    // A missing name takes the second branch even for a native function, so the C string form of
    // write_name never gets null.
    if (info->name && has_native_names(function)) self->write_name(info->native_name);
    else self->write_name(info->name);
    // Whether the parameter is required follows from its position alone. With required_arg_count
    // 2, positions 0 and 1 are required and position 2 is not.
    auto* target = emalloc<parameter_target>();
    *target = {position, position < function->common.required_arg_count, info, copy_function_record(function)};
    // The closure is passed along as the held object, because the function of a closure lies
    // inside the closure object. Only a trampoline sets owns_function, as it is made for a lookup
    // and belongs to no function table.
    self->become({.target = target,
                  .scope = scope,
                  .target_kind = REFLECTED_PARAMETER,
                  .owns_function = function->has(VORN_FN_TRAMPOLINE)},
                 closure);
}

// The function that a constructor's first argument names, and the class that it was found in.
struct named_function {
    found_method method;
    // The class in which the search began, which may be a subclass of the one that declares the
    // method. It is null for a plain function, and the constructor stores it as the scope of the
    // record.
    vorn_class_entry* ce;
};

named_function find_method_of(vorn_class_entry* ce, vorn_object* object, std::string_view name) {
    found_method method = find_method(ce, object, name);
    // The class is returned even when the method is missing, so callers have to test the function
    // and not the class.
    if (!method.function) throw_reflection("Method %s::%s() does not exist", ce->name->bytes, name.data());
    return {method, ce};
}

named_function find_listed_method(const vorn_array* pair) {
    // Only the indexes 0 and 1 are read. Other elements of the array are ignored.
    vval *owner = vorn_hash_index_find(pair, 0), *method = vorn_hash_index_find(pair, 1);
    if (!owner || !method) {
        throw_reflection("Expected array($object, $method) or array($classname, $method)");
        return {};
    }
    // The elements may be references, which an autoloader or a conversion can give other values.
    vval given[] = {*vval_deref(owner), *vval_deref(method)};
    // Copying a cell does not count what it points to. Each counted value is therefore held until
    // the call is over, or script code run by a class lookup or string conversion could free it
    // while it is still in use.
    for (vval& value : given)
        if (value.is_counted()) vorn_hold_for_call(value.counted);
    // A null object means that the first element names a class. Anything that is not an object is
    // converted to a string and looked up as a class name.
    vorn_object* object = given[0].is_object() ? given[0].obj : nullptr;
    vorn_class_entry* ce = object ? object->ce : nullptr;
    if (!object) {
        vorn_string* class_name = vval_get_string(&given[0]);
        ce = require_class(class_name);
        // The string is released before the result is tested, so the path for a missing class does
        // not leak it.
        vorn_string_release(class_name);
        if (!ce) return {};
    }
    vorn_string* name = vval_get_string(&given[1]);
    named_function found = find_method_of(ce, object, vorn_view(name));
    vorn_string_release(name);
    return found;
}

// The function is null when an exception is pending.
named_function find_function(vval* callable) {
    if (callable->is_string()) {
        // The whole string is looked up as one function name. A text such as "A::b" is not split
        // into class and method.
        auto* function = find_in_any_case<vorn_function>(executor_globals.function_table, vorn_view(callable->str));
        if (!function) throw_reflection("Function %s() does not exist", callable->str->bytes);
        return {{function}};
    }
    if (callable->is_array()) return find_listed_method(callable->arr);
    if (callable->is_object()) {
        vorn_class_entry* ce = callable->obj->ce;
        // The function is a member of the closure object, so this pointer is good only while the
        // closure lives.
        if (ce == vorn_ce_closure) return {{&reinterpret_cast<vorn_closure*>(callable->obj)->func}, ce};
        // An object of another class is callable only through __invoke, so without that method the
        // report names it as missing.
        return find_method_of(ce, nullptr, "__invoke");
    }
    throw_reflection(
        "The parameter class is expected to be either a string, an array(class, method) or a callable object");
    return {};
}

// Empty when an exception is pending.
std::optional<uint32_t> find_position(const vorn_function* function, vval* parameter) {
    uint32_t count = parameter_count(function);
    // Only an integer counts as a position. The string "0" is treated as a name, and would be
    // compared with the names of the parameters.
    if (parameter->is_long()) {
        if (auto position = static_cast<uint32_t>(parameter->num); position < count) return position;
        throw_reflection("The parameter specified by its offset could not be found");
        return {};
    }
    vorn_string* wanted = vval_get_string(parameter);
    std::optional<uint32_t> found;
    // The search ends at the first match, since found is part of the loop condition.
    for (uint32_t position = 0; position < count && !found; ++position) {
        const char* name = parameter_name(function, position);
        // Parameters may lack a name, and strcmp must not get null. The comparison is
        // case-sensitive, unlike the lookup of functions by name.
        if (name && std::strcmp(name, wanted->bytes) == 0) found = position;
    }
    vorn_string_release(wanted);
    if (!found) throw_reflection("The parameter specified by its name could not be found");
    return found;
}

void fn_construct(vorn_execute_data* frame, vval*) {
    vval *callable, *parameter;
    if (!read_args_or_throw(frame, callable, parameter)) return;
    auto [method, ce] = find_function(callable);
    if (!method.function) return;
    // For a closure passed directly, the argument is the object to hold. For a method, the lookup
    // says whether a closure belongs to it.
    vorn_object* closure = method.function->has(VORN_FN_CLOSURE) ? callable->obj : method.closure;
    if (auto position = find_position(method.function, parameter))
        reflect_parameter(record_of(frame), ce, method.function, closure, *position);
    // This runs whether or not the position was found. It comes after reflect_parameter, which
    // still reads the function and takes its own record of it.
    method.release();
}

void fn_to_string(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    if (read_args(frame, this_target(parameter)))
        return_value->set_string(describe_parameter(parameter->function, parameter->position));
}

// A method that answers yes or no about a parameter_target or a type_target.
template <class Target, bool (*Test)(const vorn_arg_info&)> void fn_test(vorn_execute_data* frame, vval* return_value) {
    // Any target works here that has an info pointer, which lets parameters and types share the
    // same tests.
    Target* target;
    if (read_args(frame, this_target(target))) return_value->set_bool(Test(*target->info));
}

bool is_passed_by_reference(const vorn_arg_info& info) { return info.by_reference != SEND_BY_VALUE; }
// This is not the opposite of the test above. A mode that is neither SEND_BY_VALUE nor
// SEND_BY_REFERENCE, where either way of passing will do, answers yes to both.
bool can_be_passed_by_value(const vorn_arg_info& info) { return info.by_reference != SEND_BY_REFERENCE; }
bool is_variadic(const vorn_arg_info& info) { return info.variadic; }
bool has_type(const vorn_arg_info& info) { return info.type.is_set(); }
bool allows_null(const vorn_arg_info& info) { return info.type.allows_null(); }
bool is_builtin(const vorn_arg_info& info) { return info.type.is_code(); }
template <vorn_tag Code> bool has_code(const vorn_arg_info& info) {
    // The type is first asked whether it is a code at all, since a class type carries a name
    // instead.
    return info.type.is_code() && info.type.code() == Code;
}

void fn_get_declaring_function(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    if (!read_args(frame, this_target(parameter))) return;
    vorn_function* function = parameter->function;
    // The closure is handed on to the new object, so that the function stays alive even when this
    // parameter object goes first.
    vorn_object* closure = record_of(frame)->held();
    if (function->common.scope) make_reflection_method(function->common.scope, function, closure, return_value);
    else make_reflection_function(function, closure, return_value);
}

void fn_get_declaring_class(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    // The scope is taken from the function and not from the record, so an inherited method leads
    // to the class that declares it and not to the one it was looked up in.
    if (read_args(frame, this_target(parameter)) && parameter->function->common.scope)
        vorn_reflection_class_factory(parameter->function->common.scope, return_value);
}

void fn_get_class(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    if (!read_args(frame, this_target(parameter)) || !parameter->info->type.is_class()) return;
    vorn_string* name = parameter->info->type.class_name();
    // This starts as the function's scope, which is what "self" means. For "parent" it moves up
    // one class, so in class B extends A the type "parent" gives A. Any other name replaces it
    // with the class found by require_class.
    vorn_class_entry* ce = parameter->function->common.scope;
    if (vorn_string_equals_ci(name, "self")) {
        if (!ce) return throw_reflection("Parameter uses 'self' as type hint but function is not a class member!");
    } else if (vorn_string_equals_ci(name, "parent")) {
        if (!ce) return throw_reflection("Parameter uses 'parent' as type hint but function is not a class member!");
        ce = ce->parent;
        if (!ce) return throw_reflection("Parameter uses 'parent' as type hint although class does not have a parent!");
    } else if (!(ce = require_class(name))) {
        // The lookup has already left an exception pending, so there is nothing more to report.
        return;
    }
    vorn_reflection_class_factory(ce, return_value);
}

void fn_get_type(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    if (read_args(frame, this_target(parameter)) && parameter->info->type.is_set())
        make_reflection_type(parameter->function, record_of(frame)->held(), parameter->info, return_value);
}

void fn_get_position(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    if (read_args(frame, this_target(parameter))) return_value->set_long(parameter->position);
}

void fn_is_optional(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    // A default value does not make a parameter optional by itself. With required_arg_count 2, a
    // parameter at position 0 is required even if it has a default.
    if (read_args(frame, this_target(parameter))) return_value->set_bool(!parameter->required);
}

void fn_is_default_value_available(vorn_execute_data* frame, vval* return_value) {
    parameter_target* parameter;
    // A function without user code simply answers false here, while the other methods about
    // defaults throw for it through require_default.
    if (read_args(frame, this_target(parameter)))
        return_value->set_bool(parameter_default(parameter->function, parameter->position));
}

// The default of the running method's parameter, or null after a report.
const vval* require_default(vorn_execute_data* frame) {
    parameter_target* parameter;
    if (!read_args(frame, this_target(parameter))) return nullptr;
    // For a native function this gives null, so in both failing cases below the returned null goes
    // together with an exception. The native case is tested first because it has its own message.
    const vval* value = parameter_default(parameter->function, parameter->position);
    if (!parameter->function->is_user_code()) throw_reflection("Cannot determine default value for internal functions");
    else if (!value) throw_reflection("Internal error: Failed to retrieve the default value");
    return value;
}

// The tree of a default that is nothing but a constant, or null.
vorn_ast* lone_constant(const vval* value) {
    if (value->tag != VVAL_CONSTANT_AST) return nullptr;
    vorn_ast* tree = value->ast->tree();
    // Only the root of the tree counts. A default such as LIMIT + 1 contains a constant, but its
    // root is an operator, so the answer is null.
    return tree->kind == VORN_AST_RESOLVED_CONSTANT || tree->kind == VORN_AST_SCOPE_CLASS_NAME ? tree : nullptr;
}

void fn_get_default_value(vorn_execute_data* frame, vval* return_value) {
    // The target can be read without another check, since require_default has already fetched it.
    // The expression is evaluated in the scope of the function, which gives names such as self
    // their meaning.
    if (const vval* value = require_default(frame))
        copy_evaluated(return_value, value, record_of(frame)->target<parameter_target>()->function->common.scope);
}

void fn_is_default_value_constant(vorn_execute_data* frame, vval* return_value) {
    if (const vval* value = require_default(frame)) return_value->set_bool(lone_constant(value));
}

void fn_get_default_value_constant_name(vorn_execute_data* frame, vval* return_value) {
    const vval* value = require_default(frame);
    vorn_ast* constant = value ? lone_constant(value) : nullptr;
    if (!constant) return;
    // Only a resolved constant has its name in the tree. The other kind that lone_constant lets
    // through is answered with a fixed text.
    return_value->set_string(constant->kind == VORN_AST_RESOLVED_CONSTANT
                                 ? vorn_string_copy(vorn_ast_get_str(constant))
                                 : vorn_string_init(std::string_view("__CLASS__")));
}

void fn_get_type_name(vorn_execute_data* frame, vval* return_value) {
    type_target* target;
    if (!read_args(frame, this_target(target))) return;
    vorn_type type = target->info->type;
    // For a class the existing string is shared, while a built-in type only has a C string and
    // needs a new one.
    return_value->set_string(type.is_class() ? vorn_string_copy(type.class_name())
                                             : vorn_string_init(std::string_view(type_name(type))));
}

} // namespace

const char* parameter_name(const vorn_function* function, uint32_t position) {
    // The position is trusted to be in range; find_position, for one, stays below the parameter
    // count.
    const vorn_arg_info& info = function->common.arg_info[position];
    if (has_native_names(function)) return info.native_name;
    return info.name ? info.name->bytes : nullptr;
}

const vval* parameter_default(const vorn_function* function, uint32_t position) {
    if (!function->is_user_code()) return nullptr;
    // Defaults are not kept in the argument info but in the instructions that receive the
    // arguments. The loop takes op by reference for a reason: the address of the instruction is
    // needed below, and a copy would have another one.
    for (const vorn_op& op : std::span(function->op_array.opcodes, function->op_array.op_count)) {
        bool receives = op.opcode == VORN_RECV || op.opcode == VORN_RECV_INIT || op.opcode == VORN_RECV_VARIADIC;
        // Receiving instructions number the parameters from 1, so position 0 is the one with op1
        // equal to 1.
        if (!receives || op.op1 != position + 1) continue;
        // The parameter's instruction has been found, so the search can end. A plain or variadic
        // receive carries no default.
        if (op.opcode != VORN_RECV_INIT || op.op2_type == OPERAND_UNUSED) return nullptr;
        // The operand is a signed distance in bytes from the instruction to its literal. With the
        // instruction at address 1000 and op2 at 64, the literal lies at 1064. The result points
        // into the function's own data and must not be freed.
        return reinterpret_cast<const vval*>(reinterpret_cast<const char*>(&op) + static_cast<int32_t>(op.op2));
    }
    return nullptr;
}

const char* type_name(vorn_type type) {
    // The text belongs to the type or to the engine, so callers must not free it, and must copy it
    // if they need it for longer.
    return type.is_class() ? type.class_name()->bytes : vorn_get_type_by_const(type.code());
}

void make_reflection_parameter(vorn_function* function, vorn_object* closure, uint32_t position, vval* result) {
    reflection_record* self = new_reflection(result, reflection_parameter_ptr);
    // The scope is the function's own here, whereas the script constructor passes the class in
    // which it searched.
    reflect_parameter(self, function->common.scope, function, closure, position);
}

void make_reflection_type(vorn_function* function, vorn_object* closure, const vorn_arg_info* info, vval* result) {
    reflection_record* self = new_reflection(result, reflection_named_type_ptr);
    // The type gets a function record of its own, so it does not depend on the target of the
    // parameter object that it came from.
    auto* target = emalloc<type_target>();
    *target = {info, copy_function_record(function)};
    self->become({.target = target,
                  .scope = function->common.scope,
                  .target_kind = REFLECTED_TYPE,
                  .owns_function = function->has(VORN_FN_TRAMPOLINE)},
                 closure);
}

// Tests that need only the argument info are fn_test with a predicate. Methods that need the
// function, the position or the held closure have bodies of their own.
constexpr vorn_function_entry reflection_parameter_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"export($function, $parameter, $return=)">(fn_export<reflection_parameter_ptr, 2>, VORN_FN_STATIC),
    function<"__construct($function, $parameter)">(fn_construct),
    function<"__toString()">(fn_to_string),
    function<"getName()">(fn_get_name),
    function<"isPassedByReference()">(fn_test<parameter_target, is_passed_by_reference>),
    function<"canBePassedByValue()">(fn_test<parameter_target, can_be_passed_by_value>),
    function<"getDeclaringFunction()">(fn_get_declaring_function),
    function<"getDeclaringClass()">(fn_get_declaring_class),
    function<"getClass()">(fn_get_class),
    function<"hasType()">(fn_test<parameter_target, has_type>),
    function<"getType()">(fn_get_type),
    function<"isArray()">(fn_test<parameter_target, has_code<VVAL_ARRAY>>),
    function<"isCallable()">(fn_test<parameter_target, has_code<VVAL_CALLABLE>>),
    function<"allowsNull()">(fn_test<parameter_target, allows_null>),
    function<"getPosition()">(fn_get_position),
    function<"isOptional()">(fn_is_optional),
    function<"isDefaultValueAvailable()">(fn_is_default_value_available),
    function<"getDefaultValue()">(fn_get_default_value),
    function<"isDefaultValueConstant()">(fn_is_default_value_constant),
    function<"getDefaultValueConstantName()">(fn_get_default_value_constant_name),
    function<"isVariadic()">(fn_test<parameter_target, is_variadic>),
    function_table_end,
};

constexpr vorn_function_entry reflection_type_methods[] = {
    function<"__clone()">(fn_refuse_clone, CLONE_METHOD_FLAGS),
    function<"allowsNull()">(fn_test<type_target, allows_null>),
    function<"isBuiltin()">(fn_test<type_target, is_builtin>),
    function<"__toString()">(fn_get_type_name),
    function_table_end,
};

// The body is the same as for __toString in the table above, so both give the same text.
constexpr vorn_function_entry reflection_named_type_methods[] = {
    function<"getName()">(fn_get_type_name),
    function_table_end,
};
