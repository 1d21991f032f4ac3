// Finding classes, with autoloading; class names and instanceof.
#include "call.h"

#include "Vorn/base/vorn_undo.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"

namespace {

bool is_class_name(const vorn_string* name) {
    for (unsigned char c : vorn_view(name))
        if (c < 0x80 &&
            !((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == '\\'))
            return false;
    return true;
}

vorn_string* without_backslash(vorn_string* name) {
    return *name->bytes == '\\' ? vorn_string_init(name->bytes + 1, name->len - 1) : vorn_string_copy(name);
}

bool has_autoloader() {
    if (executor_globals.autoload_function) return true;
    executor_globals.autoload_function = vorn_fetch_function(vorn_known(VORN_STR_AUTOLOAD));
    return executor_globals.autoload_function;
}

// Asks the script's autoloader, once at a time for each name.
vorn_class_entry* autoload(vorn_string* name, vorn_string* lower_name) {
    if (!executor_globals.autoload_in_progress) executor_globals.autoload_in_progress = vorn_new_array();
    if (!vorn_hash_add_empty_element(executor_globals.autoload_in_progress, lower_name)) return nullptr;

    vval argument, ignored;
    argument.set_string(without_backslash(name));
    vorn_fcall_info call{};
    call.size = sizeof call;
    call.function_name.set_string(executor_globals.autoload_function->common.name);
    call.retval = &ignored;
    call.params = &argument;
    call.param_count = 1;
    call.no_separation = true;
    vorn_fcall_info_cache cache{};
    cache.function_handler = executor_globals.autoload_function;

    vorn_class_entry* scope = executor_globals.forced_scope;
    executor_globals.forced_scope = nullptr;
    vorn_exception_save();
    ++vorn_interruptions;
    bool called = false;
    vorn_undo_if_fatal([&] { called = vorn_call_function(&call, &cache) == SUCCESS && !executor_globals.exception; },
                       [=] { vorn_hash_del(executor_globals.autoload_in_progress, lower_name); });
    --vorn_interruptions;
    vorn_exception_restore();
    executor_globals.forced_scope = scope;

    vval_release(&argument);
    vval_release(&ignored);
    vorn_hash_del(executor_globals.autoload_in_progress, lower_name);
    return called ? vorn_hash_find_ptr<vorn_class_entry>(executor_globals.class_table, lower_name) : nullptr;
}

template <class... Arg> void report_class_fetch_error(uint32_t flags, const char* format, Arg... arguments) {
    char* message;
    vorn_spprintf_unchecked(&message, 0, format, arguments...);
    if (flags & CLASS_FETCH_EXCEPTION) vorn_throw_error(nullptr, "%s", message);
    else vorn_error(E_ERROR, "%s", message);
    _efree(message);
}

} // namespace

extern "C" {

vorn_class_entry* vorn_lookup_class_ex(vorn_string* name, const vval* key, int use_autoload) {
    vorn_string* lower_name;
    if (key) {
        lower_name = vorn_string_copy(key->str);
    } else {
        if (!name || !name->len) return nullptr;
        vorn_string* plain = without_backslash(name);
        lower_name = vorn_string_tolower(plain);
        vorn_string_release(plain);
    }
    auto* ce = vorn_hash_find_ptr<vorn_class_entry>(executor_globals.class_table, lower_name);
    if (!ce && use_autoload && !vorn_is_compiling() && has_autoloader() && (key || is_class_name(name)))
        ce = autoload(name, lower_name);
    vorn_string_release(lower_name);
    // Until its declaration has run, an anonymous class lacks what it inherits.
    if (ce && ce->has(VORN_CLASS_ANONYMOUS) && !ce->has(VORN_CLASS_ANON_BOUND)) return nullptr;
    return ce;
}

vorn_class_entry* vorn_lookup_class(vorn_string* name) { return vorn_lookup_class_ex(name, nullptr, 1); }

vorn_class_entry* vorn_fetch_class_by_name(vorn_string* name, const vval* key, uint32_t flags) {
    if (flags & CLASS_FETCH_NO_AUTOLOAD) return vorn_lookup_class_ex(name, key, 0);
    vorn_string_copy(name); // the autoloader may empty the variable that has it
    vorn_class_entry* ce = vorn_lookup_class_ex(name, key, 1);
    if (!ce && !(flags & CLASS_FETCH_SILENT) && !executor_globals.exception) {
        uint32_t kind = flags & CLASS_FETCH_MASK;
        const char* what = kind == CLASS_FETCH_INTERFACE ? "Interface" : kind == CLASS_FETCH_TRAIT ? "Trait" : "Class";
        report_class_fetch_error(flags, "%s '%s' not found", what, name->bytes);
    }
    vorn_string_release(name);
    return ce;
}

vorn_class_entry* vorn_fetch_class(vorn_string* name, uint32_t flags) {
    uint32_t kind = flags & CLASS_FETCH_MASK;
    if (kind == CLASS_FETCH_AUTO) kind = static_cast<uint32_t>(vorn_class_name_fetch_kind(name));
    if (kind == CLASS_FETCH_SELF || kind == CLASS_FETCH_PARENT) {
        vorn_class_entry* scope = vorn_get_executed_scope();
        bool parent = kind == CLASS_FETCH_PARENT;
        if (!scope)
            report_class_fetch_error(flags, "Cannot access %s:: when no class scope is active",
                                     parent ? "parent" : "self");
        else if (parent && !scope->parent)
            report_class_fetch_error(flags, "Cannot access parent:: when current class scope has no parent");
        return scope && parent ? scope->parent : scope;
    }
    if (kind == CLASS_FETCH_STATIC) {
        vorn_class_entry* ce = vorn_get_called_scope(executor_globals.current_execute_data);
        if (!ce) report_class_fetch_error(flags, "Cannot access static:: when no class scope is active");
        return ce;
    }
    return vorn_fetch_class_by_name(name, nullptr, flags);
}
}

namespace {

struct FetchClass {
    template <Kind B> static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* to = result(f, op);
        if constexpr (B == Kind::None) {
            to->ce = vorn_fetch_class(nullptr, op->op1);
        } else if constexpr (B == Kind::Const) {
            void** cache = cache_at(f, op->extended_value);
            vval* name = operand2<B>(f, op);
            if (!*cache) *cache = vorn_fetch_class_by_name(name->str, name + 1, op->op1);
            to->ce = static_cast<vorn_class_entry*>(*cache);
        } else {
            vval *operand = operand2<B>(f, op), *value = vval_deref(operand);
            if (value->is_object()) to->ce = value->obj->ce;
            else if (value->is_string()) to->ce = vorn_fetch_class(value->str, op->op1);
            else {
                defined<B>(f, value, op->op2);
                if (!executor_globals.exception)
                    vorn_throw_error(nullptr, "Class name must be a valid object or a string");
            }
            free_operand<B>(operand);
        }
        return resume_after(f);
    }
};

struct FetchClassName {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        uint32_t kind = op->op1;
        const char* word = kind == CLASS_FETCH_SELF ? "self" : kind == CLASS_FETCH_PARENT ? "parent" : "static";
        vorn_class_entry* ce = f->func->common.scope;
        result(f, op)->set_undef();
        if (!ce) {
            vorn_throw_error(nullptr, "Cannot use \"%s\" when no class scope is active", word);
            return resume_at(f);
        }
        if (kind == CLASS_FETCH_PARENT && !(ce = ce->parent)) {
            vorn_throw_error(nullptr, "Cannot use \"parent\" when current class scope has no parent");
            return resume_at(f);
        }
        if (kind != CLASS_FETCH_SELF && kind != CLASS_FETCH_PARENT)
            ce = f->This.is_object() ? f->This.obj->ce : f->This.ce;
        result(f, op)->set_string(vorn_string_copy(ce->name));
        return op + 1;
    }
};

struct Instanceof {
    template <Kind A, Kind B>
    requires(A != Kind::None && (B == Kind::Const || is_tmpvar(B) || B == Kind::None)) static Next
        run(Frame* f, Next op) {
        f->opline = op;
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        bool truth = false;
        if (value->is_object()) {
            vorn_class_entry* ce = class_of<B>(f, op);
            if (B == Kind::None && !ce) {
                free_operand<A>(operand);
                result(f, op)->set_undef();
                return vm_rethrow(f);
            }
            truth = ce && instanceof_function(value->obj->ce, ce);
        } else {
            defined<A>(f, value, op->op1);
        }
        free_operand<A>(operand);
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        return branch_on(f, op, truth);
    }
    template <Kind B> static vorn_class_entry* class_of(Frame* f, Next op) {
        if constexpr (B == Kind::None) {
            return vorn_fetch_class(nullptr, op->op2);
        } else if constexpr (B == Kind::Const) {
            void** cache = cache_at(f, op->extended_value);
            vval* name = operand2<B>(f, op);
            if (!*cache) *cache = vorn_fetch_class_by_name(name->str, name + 1, CLASS_FETCH_NO_AUTOLOAD);
            return static_cast<vorn_class_entry*>(*cache);
        } else {
            return f->slot(op->op2)->ce;
        }
    }
};

struct GetClass {
    template <Kind A> static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* to = result(f, op);
        if constexpr (A == Kind::None) {
            if (vorn_class_entry* scope = f->func->common.scope) {
                to->set_string(vorn_string_copy(scope->name));
                return op + 1;
            }
            vorn_error(E_WARNING, "get_class() called without object from outside a class");
            to->set_false();
        } else {
            vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
            if (value->is_object()) {
                to->set_string(vorn_string_copy(value->obj->ce->name));
            } else {
                value = defined<A>(f, value, op->op1);
                vorn_error(E_WARNING, "get_class() expects parameter 1 to be object, %s given",
                           vorn_get_type_by_const(value->tag));
                to->set_false();
            }
            free_operand<A>(operand);
        }
        return resume_after(f);
    }
};

struct GetCalledClass {
    static Next run(Frame* f, Next op) {
        vorn_class_entry* ce = f->This.is_object() ? f->This.obj->ce : f->This.ce;
        if (ce) {
            result(f, op)->set_string(vorn_string_copy(ce->name));
            return op + 1;
        }
        f->opline = op;
        result(f, op)->set_false();
        if (!f->func->common.scope) vorn_error(E_WARNING, "get_called_class() called from outside a class");
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_class_lookup[] = {
    instruction<VORN_FETCH_CLASS, FetchClass>(),          instruction<VORN_FETCH_CLASS_NAME, FetchClassName>(),
    instruction<VORN_INSTANCEOF, Instanceof>(),           instruction<VORN_GET_CLASS, GetClass>(),
    instruction<VORN_GET_CALLED_CLASS, GetCalledClass>(), {},
};
