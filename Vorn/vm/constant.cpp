// Constants, of the whole program and of classes.
#include "dispatch.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_constants.h"

namespace {

std::string_view last_part(const vorn_string* name) {
    std::string_view text = vorn_view(name);
    size_t backslash = text.rfind('\\');
    return backslash == text.npos ? text : text.substr(backslash + 1);
}

// A constant's value, which is the caller's; what lives as long as the process is copied.
void copy_constant(vval* to, vval* value) {
    vval_move(to, value);
    if (!to->is_counted()) return;
    if (to->counted->has(GC_FLAG_PERSISTENT)) vval_copy_ctor_func(to);
    else ++to->counted->refcount;
}

// A bare word that is no constant stands for itself; the warning may throw.
bool assume_text(const vorn_string* name, vval* to) {
    std::string_view word = last_part(name);
    vorn_string* text = vorn_string_init_fast(word);
    vorn_error(E_WARNING,
               "Use of undefined constant %s - assumed '%s' (this will throw an Error in a future version of KIV)",
               text->bytes, text->bytes);
    to->set_string(text);
    return !executor_globals.exception;
}

} // namespace

extern "C" {

int vorn_use_undefined_constant(vorn_string* name, uint32_t flags, vval* result) {
    if (executor_globals.exception) return FAILURE;
    if (std::memchr(name->bytes, ':', name->len)) {
        vorn_throw_error(nullptr, "Undefined class constant '%s'", name->bytes);
        return FAILURE;
    }
    if (!(flags & CONSTANT_UNQUALIFIED)) {
        vorn_throw_error(nullptr, "Undefined constant '%s'", name->bytes);
        return FAILURE;
    }
    vval text;
    if (!assume_text(name, &text)) {
        vval_release(&text);
        return FAILURE;
    }
    vval_replace(result, &text);
    return SUCCESS;
}

int vval_update_constant_ex(vval* value, vorn_class_entry* scope) {
    if (value->tag != VVAL_CONSTANT_AST) return SUCCESS;
    // An autoloader or an error handler may ask for the same value, which frees the tree, and then change it.
    vval tree, evaluated;
    vval_copy(&tree, value);
    int status = vorn_ast_evaluate(&evaluated, tree.ast->tree(), scope);
    if (status == SUCCESS) {
        if (value->tag == VVAL_CONSTANT_AST && value->ast == tree.ast) vval_replace(value, &evaluated);
        else vval_release(&evaluated);
    }
    vval_release_nogc(&tree);
    return status;
}

int vval_update_constant(vval* value) {
    return vval_update_constant_ex(value, executor_globals.current_execute_data ? vorn_get_executed_scope()
                                                                                : compiler_globals.active_class_entry);
}
}

namespace {

struct FetchConstant {
    static VORN_INLINE Next run(Frame* f, Next op) {
        auto* cached = static_cast<vorn_constant*>(*cache_at(f, op->extended_value));
        if (VORN_UNLIKELY(!cached || reinterpret_cast<uintptr_t>(cached) & 1 || cached->value.is_counted()))
            return detour<general>(f, op);
        vval_move(result(f, op), &cached->value);
        return op + 1;
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        void** cache = cache_at(f, op->extended_value);
        auto* constant = static_cast<vorn_constant*>(*cache);
        if (!constant || reinterpret_cast<uintptr_t>(constant) & 1) {
            vval* names = operand2<Kind::Const>(f, op);
            uint32_t flags = op->op1;
            bool global = false; // found by the short name from inside a namespace
            constant = find(names + 1, names + 2);
            if (!constant && flags == (CONSTANT_UNQUALIFIED | CONSTANT_IN_NAMESPACE)) {
                constant = find(names + 3, names + 4);
                global = true;
            }
            if (!constant) return missing(f, op, names->str, flags);
            copy_constant(result(f, op), &constant->value);
            if (constant->flags() & (VORN_CONST_CASE_SENSITIVE | VORN_CONST_COMPILE_TIME) ||
                spelt_right(constant->name, global ? names[3].str : names->str)) {
                *cache = constant;
                return op + 1;
            }
            vorn_error(E_DEPRECATED,
                       "Case-insensitive constants are deprecated. The correct casing for this constant is \"%s\"",
                       constant->name->bytes);
            return resume_after(f);
        }
        copy_constant(result(f, op), &constant->value);
        return op + 1;
    }
    // Exactly, or in any case where the constant allows it.
    static vorn_constant* find(vval* key, vval* any_case) {
        vorn_array* table = executor_globals.constant_table;
        if (auto* constant = vorn_hash_find_ptr<vorn_constant>(table, key->str)) return constant;
        auto* constant = vorn_hash_find_ptr<vorn_constant>(table, any_case->str);
        return constant && !(constant->flags() & VORN_CONST_CASE_SENSITIVE) ? constant : nullptr;
    }
    static bool spelt_right(const vorn_string* registered, const vorn_string* written) {
        return last_part(registered) == last_part(written);
    }
    static VORN_COLD Next missing(Frame* f, Next op, vorn_string* name, uint32_t flags) {
        vval* to = result(f, op);
        if (flags & CONSTANT_UNQUALIFIED) {
            assume_text(name, to);
            return resume_after(f);
        }
        to->set_undef();
        vorn_throw_error(nullptr, "Undefined constant '%s'", name->bytes);
        return resume_at(f);
    }
};

struct Defined {
    static Next run(Frame* f, Next op) {
        void** cache = cache_at(f, op->extended_value);
        // A miss is remembered with the number of constants there were.
        auto missed = reinterpret_cast<void*>((uintptr_t{executor_globals.constant_table->count} << 1) | 1);
        if (*cache && !(reinterpret_cast<uintptr_t>(*cache) & 1)) return branch_on(f, op, true);
        if (*cache == missed) return branch_on(f, op, false);
        vval* names = operand1<Kind::Const>(f, op);
        vorn_constant* constant = FetchConstant::find(names, names + 1);
        *cache = constant ? constant : missed;
        return branch_on(f, op, constant);
    }
};

struct FetchClassConstant {
    template <Kind A>
    requires(A != Kind::Cv) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (A == Kind::Const) {
            auto* cached = static_cast<vorn_class_constant*>(cache_at(f, op->extended_value)[1]);
            if (VORN_LIKELY(cached && !cached->value.is_counted())) {
                vval_move(result(f, op), &cached->value);
                return op + 1;
            }
        }
        return detour<general<A>>(f, op);
    }
    template <Kind A> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* to = result(f, op);
        to->set_undef();
        void** cache = cache_at(f, op->extended_value);
        vorn_class_entry* ce;
        if constexpr (A == Kind::Const) {
            vval* name = operand1<A>(f, op);
            ce = static_cast<vorn_class_entry*>(cache[0]);
            if (!ce) ce = vorn_fetch_class_by_name(name->str, name + 1, CLASS_FETCH_EXCEPTION);
        } else if constexpr (A == Kind::None) {
            ce = vorn_fetch_class(nullptr, op->op1);
        } else {
            ce = f->slot(op->op1)->ce;
        }
        if (!ce) return vm_rethrow(f);
        auto* constant = cache[0] == ce ? static_cast<vorn_class_constant*>(cache[1]) : nullptr;
        if (!constant) {
            constant = find(f, ce, operand2<Kind::Const>(f, op)->str);
            if (!constant) return vm_rethrow(f);
            cache[0] = ce;
            cache[1] = constant;
        }
        copy_constant(to, &constant->value);
        return op + 1;
    }
    static vorn_class_constant* find(Frame* f, vorn_class_entry* ce, vorn_string* name) {
        auto* constant = vorn_hash_find_ptr<vorn_class_constant>(&ce->constants_table, name);
        if (!constant) {
            vorn_throw_error(nullptr, "Undefined class constant '%s'", name->bytes);
            return nullptr;
        }
        if (!vorn_verify_const_access(constant, f->func->common.scope)) {
            vorn_throw_error(nullptr, "Cannot access %s const %s::%s", vorn_visibility_name(constant->flags()),
                             ce->name->bytes, name->bytes);
            return nullptr;
        }
        vval_update_constant_ex(&constant->value, constant->ce);
        return has_exception() ? nullptr : constant;
    }
};

struct DeclareConst {
    static Next run(Frame* f, Next op) {
        constexpr int script_constants = 0x7FFFFF; // their module number
        f->opline = op;
        vorn_constant constant;
        vval_copy(&constant.value, operand2<Kind::Const>(f, op));
        if (vval_update_constant_ex(&constant.value, f->func->common.scope) != SUCCESS) {
            vval_release(&constant.value);
            return vm_rethrow(f);
        }
        constant.set_flags(VORN_CONST_CASE_SENSITIVE, script_constants);
        constant.name = vorn_string_copy(operand1<Kind::Const>(f, op)->str);
        vorn_register_constant(&constant);
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_constant[] = {
    instruction<VORN_FETCH_CONSTANT, FetchConstant>(),
    instruction<VORN_DEFINED, Defined>(),
    instruction<VORN_FETCH_CLASS_CONSTANT, FetchClassConstant>(),
    instruction<VORN_DECLARE_CONST, DeclareConst>(),
    {},
};
