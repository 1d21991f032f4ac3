// Receiving arguments: missing ones, defaults, declared types; the declared type of the result; the argument list
// itself.
#include "call.h"

#include "Vorn/compiler/vorn_ast.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"

namespace {

struct mismatch {
    const char* needed;
    const char* kind;
    const char* or_null;
    const char* given;
    const char* given_class;
};

mismatch describe_type_mismatch(vorn_type type, const vorn_class_entry* ce, const vval* value) {
    mismatch m{"", "", "", "none", ""};
    bool is_interface = ce && ce->has(VORN_CLASS_INTERFACE);
    if (type.is_class()) {
        m.needed = is_interface ? "implement interface " : "be an instance of ";
        m.kind = (ce ? ce->name : type.class_name())->bytes;
    } else {
        switch (type.code()) {
        case VVAL_CALLABLE: m.needed = "be callable"; break;
        case VVAL_ITERABLE: m.needed = "be iterable"; break;
        case VVAL_OBJECT: m.needed = "be an ", m.kind = "object"; break;
        default: m.needed = "be of the type ", m.kind = vorn_get_type_by_const(type.code());
        }
    }
    if (type.allows_null()) m.or_null = is_interface ? " or be null" : " or null";
    if (value) {
        value = vval_deref(value);
        if (type.is_class() && value->is_object()) {
            m.given = "instance of ";
            m.given_class = value->obj->ce->name->bytes;
        } else {
            m.given = vorn_vval_type_name(value);
        }
    }
    return m;
}

bool runs_user_code(const Frame* frame) { return frame && frame->func && frame->func->is_user_code(); }

void report_arg_type_error(const vorn_function* function, vorn_type type, uint32_t n, const vorn_class_entry* ce,
                           const vval* value) {
    auto [class_name, separator] = prefix_of(function);
    const char* name = name_of(function);
    mismatch m = describe_type_mismatch(type, ce, value);
    Frame* caller = executor_globals.current_execute_data->prev_execute_data;
    if (function->is_user_code() && runs_user_code(caller))
        vorn_type_error("Argument %d passed to %s%s%s() must %s%s%s, %s%s given, called in %s on line %d",
                        static_cast<int>(n), class_name, separator, name, m.needed, m.kind, m.or_null, m.given,
                        m.given_class, caller->func->op_array.filename->bytes,
                        static_cast<int>(caller->opline->lineno));
    else
        vorn_type_error("Argument %d passed to %s%s%s() must %s%s%s, %s%s given", static_cast<int>(n), class_name,
                        separator, name, m.needed, m.kind, m.or_null, m.given, m.given_class);
}

void report_return_type_error(const vorn_function* function, vorn_type type, const vorn_class_entry* ce,
                              const vval* value) {
    auto [class_name, separator] = prefix_of(function);
    mismatch m = describe_type_mismatch(type, ce, value);
    vorn_type_error("Return value of %s%s%s() must %s%s%s, %s%s returned", class_name, separator, name_of(function),
                    m.needed, m.kind, m.or_null, m.given, m.given_class);
}

// Weak mode converts scalars in place; strict mode takes only an integer for a float.
bool verify_scalar_type(uint8_t code, vval* value, bool strict) {
    if (strict) {
        if (code != VVAL_DOUBLE || !value->is_long()) return false;
        value->set_double(static_cast<double>(value->num));
        return true;
    }
    if (value->is_null()) return false;
    vval converted;
    switch (code) {
    case VVAL_LONG: {
        int64_t number;
        if (!vorn_parse_arg_long_weak(value, &number)) return false;
        converted.set_long(number);
        break;
    }
    case VVAL_DOUBLE: {
        double number;
        if (!vorn_parse_arg_double_weak(value, &number)) return false;
        converted.set_double(number);
        break;
    }
    case VVAL_BOOL: {
        bool truth;
        if (!vorn_parse_arg_bool_weak(value, &truth)) return false;
        converted.set_bool(truth);
        break;
    }
    case VVAL_STRING: {
        vorn_string* text;
        return vorn_parse_arg_str_weak(value, &text); // converts in place
    }
    default: return false;
    }
    vval_replace(value, &converted);
    return true;
}

// The declared class, resolved once for each instruction that has a cache slot.
vorn_class_entry* declared_class(vorn_type type, void** cache_slot) {
    if (cache_slot && *cache_slot) return static_cast<vorn_class_entry*>(*cache_slot);
    vorn_class_entry* ce = vorn_fetch_class(type.class_name(), CLASS_FETCH_AUTO | CLASS_FETCH_NO_AUTOLOAD);
    if (ce && cache_slot) *cache_slot = ce;
    return ce;
}

bool default_is_null_expression(vorn_class_entry* scope, vval* value) {
    if (!value || value->tag != VVAL_CONSTANT_AST) return false;
    vval copy;
    if (vorn_ast_evaluate(&copy, value->ast->tree(), scope) != SUCCESS) return false;
    bool is_null = copy.is_null();
    vval_release(&copy);
    return is_null;
}

struct type_check {
    vorn_class_entry* ce = nullptr; // for the message
    bool passed;
};

type_check check_type(vorn_type type, vval* value, vval* default_value, vorn_class_entry* scope, void** cache_slot,
                      bool strict) {
    if (!type.is_set()) return {nullptr, true};
    value = vval_deref(value);
    if (type.is_class()) {
        vorn_class_entry* ce = declared_class(type, cache_slot);
        if (value->is_object() && ce && instanceof_function(value->obj->ce, ce)) return {ce, true};
        return {ce, value->is_null() && (type.allows_null() || default_is_null_expression(scope, default_value))};
    }
    uint8_t code = type.code();
    if (VORN_LIKELY(value->tag == code)) return {nullptr, true};
    if (value->is_null() && (type.allows_null() || default_is_null_expression(scope, default_value)))
        return {nullptr, true};
    switch (code) {
    case VVAL_CALLABLE: return {nullptr, vorn_is_callable(value, IS_CALLABLE_CHECK_SILENT, nullptr)};
    case VVAL_ITERABLE: return {nullptr, vorn_is_iterable(value)};
    case VVAL_BOOL:
        if (value->is_bool()) return {nullptr, true};
    }
    return {nullptr, verify_scalar_type(code, value, strict)};
}

bool caller_is_strict(const Frame* callee) {
    const Frame* caller = callee->prev_execute_data;
    return caller && caller->func && caller->func->has(VORN_FN_STRICT_TYPES);
}

const vorn_arg_info* parameter(const vorn_function* function, uint32_t n) {
    if (n <= function->common.arg_count) return &function->common.arg_info[n - 1];
    return function->has(VORN_FN_VARIADIC) ? &function->common.arg_info[function->common.arg_count] : nullptr;
}

bool verify_arg(vorn_function* function, uint32_t n, vval* value, vval* default_value, void** cache_slot) {
    const vorn_arg_info* info = parameter(function, n);
    if (!info || !info->type.is_set()) return true;
    type_check check = check_type(info->type, value, default_value, function->common.scope, cache_slot,
                                  caller_is_strict(executor_globals.current_execute_data));
    if (!check.passed) report_arg_type_error(function, info->type, n, check.ce, value);
    return check.passed;
}

} // namespace

extern "C" {

void vorn_missing_arg_error(Frame* frame) {
    const vorn_function* function = frame->func;
    auto [class_name, separator] = prefix_of(function);
    const char* name = name_of(function);
    int passed = static_cast<int>(frame->num_args()), required = static_cast<int>(function->common.required_arg_count);
    const char* word = function->common.required_arg_count == function->common.arg_count ? "exactly" : "at least";
    const Frame* caller = frame->prev_execute_data;
    if (runs_user_code(caller))
        vorn_throw_error(vorn_ce_argument_count_error,
                         "Too few arguments to function %s%s%s(), %d passed in %s on line %d and %s %d expected",
                         class_name, separator, name, passed, caller->func->op_array.filename->bytes,
                         static_cast<int>(caller->opline->lineno), word, required);
    else
        vorn_throw_error(vorn_ce_argument_count_error,
                         "Too few arguments to function %s%s%s(), %d passed and %s %d expected", class_name, separator,
                         name, passed, word, required);
}

int vorn_check_arg_type(vorn_function* function, uint32_t n, vval* arg, vval* default_value, void** cache_slot) {
    return verify_arg(function, n, arg, default_value, cache_slot);
}
int vorn_check_internal_arg_type(vorn_function* function, uint32_t n, vval* arg) {
    return verify_arg(function, n, arg, nullptr, nullptr);
}
}

namespace {

VORN_INLINE bool has_types(Frame* f) { return f->func->has(VORN_FN_HAS_TYPE_HINTS); }

// What nearly every declared type gets: a value of just that type, or an object of just the class that the cache knows.
VORN_INLINE bool surely_fits(vorn_type type, const vval* value, Frame* f, uint32_t cache_offset) {
    if (!type.is_set() || (value->is_null() && type.allows_null())) return true;
    if (type.is_class()) return value->is_object() && value->obj->ce == *cache_at(f, cache_offset);
    return value->tag == type.code() || (type.code() == VVAL_BOOL && value->is_bool());
}
VORN_INLINE bool parameter_surely_fits(Frame* f, Next op, uint32_t cache_offset) {
    return !has_types(f) || surely_fits(f->func->common.arg_info[op->op1 - 1].type, result(f, op), f, cache_offset);
}

struct Recv {
    static VORN_INLINE Next run(Frame* f, Next op) {
        if (VORN_UNLIKELY(f->num_args() < op->op1)) return detour<missing>(f, op);
        return VORN_LIKELY(parameter_surely_fits(f, op, op->op2)) ? op + 1 : detour<check>(f, op);
    }
    static VORN_COLD Next missing(Frame* f, Next) {
        vorn_missing_arg_error(f);
        return resume_at(f);
    }
    static VORN_NOINLINE Next check(Frame* f, Next op) {
        if (!verify_arg(f->func, op->op1, result(f, op), nullptr, cache_at(f, op->op2)) || has_exception())
            return vm_rethrow(f);
        return op + 1;
    }
};

struct RecvInit {
    static VORN_INLINE Next run(Frame* f, Next op) {
        vval *param = result(f, op), *value = operand2<Kind::Const>(f, op);
        if (f->num_args() < op->op1) {
            if (VORN_UNLIKELY(value->tag == VVAL_CONSTANT_AST)) return detour<evaluate>(f, op);
            vval_copy(param, value);
        }
        return VORN_LIKELY(parameter_surely_fits(f, op, op->extended_value)) ? op + 1 : detour<check>(f, op);
    }
    // Plain values of constant expressions are kept in the run-time cache.
    static VORN_NOINLINE Next evaluate(Frame* f, Next op) {
        vval *param = result(f, op), *value = operand2<Kind::Const>(f, op);
        auto* cached = reinterpret_cast<vval*>(cache_at(f, value->aux));
        if (!cached->is_undef()) {
            vval_move(param, cached);
        } else {
            vval evaluated; // an error handler is shown the variables, and must not find a tree there
            if (vorn_ast_evaluate(&evaluated, value->ast->tree(), f->func->common.scope) != SUCCESS)
                return vm_rethrow(f);
            vval_move(param, &evaluated);
            if (!param->is_counted()) vval_move(cached, param);
        }
        return has_types(f) ? detour<check>(f, op) : op + 1;
    }
    static VORN_NOINLINE Next check(Frame* f, Next op) {
        vval *param = result(f, op), *value = operand2<Kind::Const>(f, op);
        if (!verify_arg(f->func, op->op1, param, value, cache_at(f, op->extended_value)) || has_exception())
            return vm_rethrow(f);
        return op + 1;
    }
};

struct RecvVariadic {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        uint32_t first = op->op1, passed = f->num_args();
        vval* params = result(f, op);
        if (first > passed) {
            params->set_empty_array();
            return op + 1;
        }
        vorn_array* array = vorn_new_array(passed - first + 1);
        params->set_new_array(array);
        vorn_hash_real_init_packed(array);
        bool typed = has_types(f);
        if (typed) f->add(FRAME_EXTRA_ARGS); // conversions may make counted values
        for (uint32_t n = first; n <= passed; ++n) {
            vval* arg = vm_extra_arg(f, n - first);
            if (typed) verify_arg(f->func, n, arg, nullptr, cache_at(f, op->op2));
            vval_hold(arg);
            vorn_hash_next_index_insert_new(array, arg);
        }
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
};

struct VerifyReturnType {
    static constexpr bool distinct = true;
    template <Kind A> static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (A == Kind::None) {
            return nothing(f, op);
        } else {
            vval* value = operand1<A>(f, op);
            if constexpr (A == Kind::Const) {
                vval_copy(result(f, op), value);
                value = result(f, op);
            }
            if (VORN_LIKELY(surely_fits(f->func->common.arg_info[-1].type, value, f, op->op2))) return op + 1;
            return detour<check<A>>(f, op);
        }
    }
    template <Kind A> static VORN_NOINLINE Next check(Frame* f, Next op) {
        vval* operand = f->slot(A == Kind::Const ? op->result : op->op1);
        vorn_type type = f->func->common.arg_info[-1].type;
        if (A == Kind::Var && operand->is_error()) operand->set_null();
        // A conversion runs script code, which may move the element that is about to be returned by reference.
        if (A == Kind::Var && operand->is_indirect() && operand->indirect != &executor_globals.null_value)
            vval_copy(operand, vm_as_reference(operand->indirect));
        operand = defined<A>(f, vval_follow(operand), op->op1);
        vval* value = vval_deref(operand);
        uint8_t code = type.code();
        bool converts = type.is_code() && code != VVAL_CALLABLE && code != VVAL_ITERABLE && value->tag != code &&
                        !(code == VVAL_BOOL && value->is_bool());
        if (converts && value != operand && !f->func->has(VORN_FN_RETURN_REFERENCE)) {
            // The referenced variable keeps its value.
            vval own;
            vval_copy(&own, value);
            vval_replace(operand, &own);
            value = operand;
        }
        type_check check =
            check_type(type, value, nullptr, f->func->common.scope, type.is_class() ? cache_at(f, op->op2) : nullptr,
                       f->func->has(VORN_FN_STRICT_TYPES));
        if (!check.passed) report_return_type_error(f->func, type, check.ce, value);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
    static Next nothing(Frame* f, Next op) {
        vorn_type type = f->func->common.arg_info[-1].type;
        if (!type.is_set() || (type.is_code() && type.code() == VVAL_VOID)) return op + 1;
        f->opline = op;
        report_return_type_error(f->func, type, type.is_class() ? declared_class(type, cache_at(f, op->op2)) : nullptr,
                                 nullptr);
        return resume_at(f);
    }
};

struct FuncNumArgs {
    static VORN_INLINE Next run(Frame* f, Next op) {
        result(f, op)->set_long(f->num_args());
        return op + 1;
    }
};

struct FuncGetArgs {
    template <Kind A>
    requires(A == Kind::Const || A == Kind::None) static Next run(Frame* f, Next op) {
        uint32_t skip = 0, passed = f->num_args(), declared = f->func->common.arg_count;
        if constexpr (A == Kind::Const) {
            int64_t wanted = operand1<A>(f, op)->num;
            skip = wanted < passed ? static_cast<uint32_t>(wanted) : passed;
        }
        if (skip >= passed) {
            result(f, op)->set_empty_array();
            return op + 1;
        }
        vorn_array* array = vorn_new_array(passed - skip);
        vorn_hash_real_init_packed(array);
        for (uint32_t i = skip; i < passed; ++i) {
            vval* arg = i < declared ? f->cv(i) : vm_extra_arg(f, i - declared);
            vval value;
            if (arg->is_undef()) value.set_null();
            else vval_copy_deref(&value, arg);
            vorn_hash_next_index_insert_new(array, &value);
        }
        result(f, op)->set_new_array(array);
        return op + 1;
    }
};

} // namespace

const vm_entry vm_types[] = {
    instruction<VORN_RECV, Recv>(),
    instruction<VORN_RECV_INIT, RecvInit>(),
    instruction<VORN_RECV_VARIADIC, RecvVariadic>(),
    instruction<VORN_VERIFY_RETURN_TYPE, VerifyReturnType>(),
    instruction<VORN_FUNC_NUM_ARGS, FuncNumArgs>(),
    instruction<VORN_FUNC_GET_ARGS, FuncGetArgs>(),
    {},
};
