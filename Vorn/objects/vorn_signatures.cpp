// May one method stand in for another? And how a declaration reads in messages.
#include <algorithm>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_ast.h"
#include "Vorn/runtime/vorn_api.h"
#include "vorn_inheritance.h"

namespace {

bool names(const vorn_string* name, std::string_view keyword) { return vorn_string_equals_ci(name, keyword); }

// The name behind "self" and "parent", as written in a method of that class.
vorn_string* resolve(vorn_string* name, const vorn_class_entry* scope) {
    if (scope && names(name, "self")) return scope->name;
    if (scope && scope->parent && names(name, "parent")) return scope->parent->name;
    return name;
}

// `iterable` takes in what arrays and Traversable objects are.
bool is_iterable_kind(vorn_type type) {
    return type.is_class() ? names(type.class_name(), "Traversable") : type.code() == VVAL_ARRAY;
}

// The two types of a parameter or a return value. One way a wider `iterable` is fine.
bool accepts(const vorn_function* child, vorn_type child_type, const vorn_function* prototype, vorn_type type,
             bool is_return) {
    if (vorn_class_type_compatible(child, child_type, prototype, type)) return true;
    vorn_type wide = is_return ? type : child_type, narrow = is_return ? child_type : type;
    return wide.is_code() && wide.code() == VVAL_ITERABLE && is_iterable_kind(narrow);
}

bool parameter_compatible(const vorn_function* child, const vorn_arg_info& own, const vorn_function* prototype,
                          const vorn_arg_info& expected) {
    if (own.by_reference != expected.by_reference) return false;
    if (!own.type.is_set()) return true;
    return expected.type.is_set() && accepts(child, own.type, prototype, expected.type, false) &&
           (own.type.allows_null() || !expected.type.allows_null());
}

// The instruction that receives a parameter, counted from 1.
const vorn_op* receiver(const vorn_op_array& code, uint32_t number) {
    for (const vorn_op *op = code.opcodes, *end = op + code.op_count; op != end; ++op)
        if ((op->opcode == VORN_RECV || op->opcode == VORN_RECV_INIT) && op->op1 == number) return op;
    return nullptr;
}

void describe_default(smart_str* out, const vorn_function* function, uint32_t number) {
    if (!function->is_user_code()) return smart_str_append(out, "NULL");
    const vorn_op* op = receiver(function->op_array, number);
    if (!op || op->opcode != VORN_RECV_INIT) return;
    auto* value =
        reinterpret_cast<vval*>(reinterpret_cast<char*>(const_cast<vorn_op*>(op)) + static_cast<int32_t>(op->op2));
    switch (value->tag) {
    case VVAL_NULL: return smart_str_append(out, "NULL");
    case VVAL_FALSE: return smart_str_append(out, "false");
    case VVAL_TRUE: return smart_str_append(out, "true");
    case VVAL_ARRAY: return smart_str_append(out, "Array");
    case VVAL_STRING: {
        std::string_view text = vorn_view(value->str);
        smart_str_append(out, '\'');
        smart_str_append(out, text.substr(0, 10));
        if (text.size() > 10) smart_str_append(out, "...");
        return smart_str_append(out, '\'');
    }
    case VVAL_CONSTANT_AST: {
        vorn_ast* tree = value->ast->tree();
        if (tree->kind == VORN_AST_RESOLVED_CONSTANT) smart_str_append(out, vorn_ast_get_str(tree));
        else smart_str_append(out, "<expression>");
        return;
    }
    default: {
        vorn_string* text = vval_get_string(value);
        smart_str_append(out, text);
        vorn_string_release(text);
    }
    }
}

void describe_parameter(smart_str* out, const vorn_function* function, uint32_t index) {
    const vorn_arg_info& info = function->common.arg_info[index];
    vorn_describe_type(out, function, info.type, false);
    if (info.by_reference) smart_str_append(out, '&');
    if (info.variadic) smart_str_append(out, "...");
    smart_str_append(out, '$');
    if (!info.name) smart_str_append_printf(out, "param%u", index);
    else if (function->is_user_code() || function->has(VORN_FN_USER_ARG_INFO)) smart_str_append(out, info.name);
    else smart_str_append(out, std::string_view{info.native_name});
    if (index < function->common.required_arg_count || info.variadic) return;
    smart_str_append(out, " = ");
    describe_default(out, function, index + 1);
}

} // namespace

extern "C" {

bool vorn_class_type_compatible(const vorn_function* child, vorn_type child_type, const vorn_function* prototype,
                                vorn_type prototype_type) {
    if (!child_type.is_class() || !prototype_type.is_class())
        return child_type.is_class() == prototype_type.is_class() && child_type.code() == prototype_type.code();
    vorn_string* own = resolve(child_type.class_name(), child->common.scope);
    vorn_string* expected = resolve(prototype_type.class_name(), prototype->common.scope);
    if (vorn_string_equals_ci(own, expected)) return true;
    if (!child->is_user_code()) return false;
    // Two names of one class?
    vorn_class_entry* ce = vorn_lookup_class(own);
    return ce && ce->type == VORN_USER_CLASS && ce == vorn_lookup_class(expected);
}

bool vorn_signature_compatible(const vorn_function* child, const vorn_function* prototype) {
    const vorn_function_head &own = child->common, &expected = prototype->common;
    bool binds_constructors =
        prototype->has(VORN_FN_ABSTRACT) || (expected.scope && expected.scope->has(VORN_CLASS_INTERFACE));
    if (child->has(VORN_FN_CONSTRUCTOR) && !binds_constructors) return true;
    if (prototype->has(VORN_FN_PRIVATE)) return true;

    if (expected.required_arg_count < own.required_arg_count || expected.arg_count > own.arg_count) return false;
    if (prototype->has(VORN_FN_RETURN_REFERENCE) && !child->has(VORN_FN_RETURN_REFERENCE)) return false;
    uint32_t count = expected.arg_count;
    if (prototype->has(VORN_FN_VARIADIC)) {
        if (!child->has(VORN_FN_VARIADIC)) return false;
        count = own.arg_count + 1;
    }
    for (uint32_t i = 0; i < count; ++i) // beyond the declared ones lies the variadic one
        if (!parameter_compatible(child, own.arg_info[i], prototype,
                                  expected.arg_info[std::min(i, expected.arg_count)]))
            return false;

    if (!prototype->has(VORN_FN_HAS_RETURN_TYPE)) return true;
    if (!child->has(VORN_FN_HAS_RETURN_TYPE)) return false;
    vorn_type result = own.arg_info[-1].type, expected_result = expected.arg_info[-1].type;
    return accepts(child, result, prototype, expected_result, true) &&
           (expected_result.allows_null() || !result.allows_null());
}

void vorn_describe_type(smart_str* out, const vorn_function* scope, vorn_type type, bool is_return) {
    if (!type.is_set()) return;
    if (type.allows_null()) smart_str_append(out, '?');
    if (type.is_class()) smart_str_append(out, resolve(type.class_name(), scope->common.scope));
    else smart_str_append(out, std::string_view{vorn_get_type_by_const(type.code())});
    if (!is_return) smart_str_append(out, ' ');
}

vorn_string* vorn_describe_function(const vorn_function* function) {
    const vorn_function_head& head = function->common;
    smart_str out{};
    if (function->has(VORN_FN_RETURN_REFERENCE)) smart_str_append(&out, "& ");
    if (head.scope) {
        smart_str_append(&out, head.scope->name->bytes); // what follows a NUL says where an anonymous class lies
        smart_str_append(&out, "::");
    }
    smart_str_append(&out, head.name);
    smart_str_append(&out, '(');
    if (head.arg_info)
        for (uint32_t i = 0, count = head.arg_count + function->has(VORN_FN_VARIADIC); i < count; ++i) {
            if (i) smart_str_append(&out, ", ");
            describe_parameter(&out, function, i);
        }
    smart_str_append(&out, ')');
    if (function->has(VORN_FN_HAS_RETURN_TYPE)) {
        smart_str_append(&out, ": ");
        vorn_describe_type(&out, function, head.arg_info[-1].type, true);
    }
    return smart_str_extract(&out);
}
}
