// Declarations that run: functions, classes with what they inherit, closures.
#include "dispatch.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/objects/vorn_inheritance.h"

extern "C" void vorn_check_abstract_methods(vorn_class_entry* ce) {
    constexpr uint32_t kinds = VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_EXPLICIT_ABSTRACT | VORN_CLASS_TRAIT;
    if ((ce->ce_flags & kinds) != VORN_CLASS_IMPLICIT_ABSTRACT) return;

    const vorn_function* named[4] = {}; // three are named, a fourth shows that there are more
    int count = 0;
    bool constructor = false;
    for (vorn_hash_bucket& b : vorn_each(&ce->function_table)) {
        const vorn_function* function = b.val.func;
        if (!function->has(VORN_FN_ABSTRACT)) continue;
        if (function->has(VORN_FN_CONSTRUCTOR)) { // may stand there under two names
            if (constructor) continue;
            constructor = true;
        }
        if (count < 3) named[count] = function;
        ++count;
    }
    if (!count) return;
    smart_str names{};
    for (int i = 0; i < 3 && named[i]; ++i) {
        if (i) smart_str_append(&names, ", ");
        if (named[i]->common.scope) {
            smart_str_append(&names, named[i]->common.scope->name->bytes);
            smart_str_append(&names, "::");
        }
        smart_str_append(&names, named[i]->common.name);
    }
    if (count > 3) smart_str_append(&names, ", ...");
    smart_str_0(&names);
    vorn_error_noreturn(E_ERROR,
                        "Class %s contains %d abstract method%s and must therefore be declared abstract or implement "
                        "the remaining methods (%s)",
                        ce->name->bytes, count, count == 1 ? "" : "s", names.s->bytes);
}

namespace {

struct DeclareFunction {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        do_bind_function(&f->func->op_array, op, executor_globals.function_table, false);
        return resume_after(f);
    }
};

struct DeclareClass {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        result(f, op)->ce = do_bind_class(&f->func->op_array, op, executor_globals.class_table, false);
        return resume_after(f);
    }
};

vorn_class_entry* fetch_parent(Frame* f, Next op) {
    vval* name = operand2<Kind::Const>(f, op);
    return vorn_fetch_class_by_name(name->str, name + 1, CLASS_FETCH_EXCEPTION);
}

struct DeclareInheritedClass {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_class_entry* parent = fetch_parent(f, op);
        if (!parent) return vm_rethrow(f);
        vorn_class_entry* ce =
            do_bind_inherited_class(&f->func->op_array, op, executor_globals.class_table, parent, false);
        if (result_used(op)) result(f, op)->ce = ce;
        return resume_after(f);
    }
};

struct DeclareInheritedClassDelayed {
    static Next run(Frame* f, Next op) {
        vval* names = operand1<Kind::Const>(f, op);
        auto* declared = vorn_hash_find_ptr(executor_globals.class_table, names[0].str);
        auto* bound = vorn_hash_find_ptr(executor_globals.class_table, names[1].str);
        if (declared && (!bound || bound == declared)) return op + 1; // early enough
        return DeclareInheritedClass::run(f, op);
    }
};

// The class of an anonymous declaration; the first run links it.
struct DeclareAnonClass {
    static Next run(Frame* f, Next op) {
        vorn_class_entry* ce = find(f, op);
        if (ce->has(VORN_CLASS_ANON_BOUND)) return jump(f, op, op->extended_value);
        f->opline = op;
        if (!ce->has(VORN_CLASS_INTERFACE | VORN_CLASS_IMPLEMENTS_INTERFACES | VORN_CLASS_USES_TRAITS))
            vorn_check_abstract_methods(ce);
        ce->ce_flags |= VORN_CLASS_ANON_BOUND;
        return resume_after(f);
    }
    static vorn_class_entry* find(Frame* f, Next op) {
        return result(f, op)->ce = vorn_hash_find_ptr<vorn_class_entry>(executor_globals.class_table,
                                                                        operand1<Kind::Const>(f, op)->str);
    }
};
struct DeclareAnonInheritedClass {
    static Next run(Frame* f, Next op) {
        vorn_class_entry* ce = DeclareAnonClass::find(f, op);
        if (ce->has(VORN_CLASS_ANON_BOUND)) return jump(f, op, op->extended_value);
        f->opline = op;
        vorn_class_entry* parent = fetch_parent(f, op);
        if (!parent) return vm_rethrow(f);
        if (ce->has(VORN_CLASS_ANON_BOUND)) return jump(f, op, op->extended_value); // the autoloader came by here
        vorn_do_inheritance(ce, parent);
        ce->ce_flags |= VORN_CLASS_ANON_BOUND;
        return resume_after(f);
    }
};

// `implements` and `use`.
template <vorn_class_fetch Fetch> struct AddToClass {
    static Next run(Frame* f, Next op) {
        constexpr bool interface = Fetch == CLASS_FETCH_INTERFACE;
        f->opline = op;
        vorn_class_entry* ce = f->slot(op->op1)->ce;
        vval* name = operand2<Kind::Const>(f, op);
        vorn_class_entry* other = vorn_fetch_class_by_name(name->str, name + 1, Fetch);
        if (!other) return vm_rethrow(f);
        if (!other->has(interface ? VORN_CLASS_INTERFACE : VORN_CLASS_TRAIT))
            vorn_error_noreturn(E_ERROR,
                                interface ? "%s cannot implement %s - it is not an interface"
                                          : "%s cannot use %s - it is not a trait",
                                ce->name->bytes, other->name->bytes);
        if (interface) vorn_do_implement_interface(ce, other);
        else vorn_do_implement_trait(ce, other);
        return resume_after(f);
    }
};

template <void (*Finish)(vorn_class_entry*)> struct FinishClass {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        Finish(f->slot(op->op1)->ce);
        return resume_after(f);
    }
};

struct DeclareLambda {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        auto* function =
            vorn_hash_find_ptr<vorn_function>(executor_globals.function_table, operand1<Kind::Const>(f, op)->str);
        vorn_class_entry* scope = f->func->common.scope;
        if (f->This.is_object()) {
            bool bound = !function->has(VORN_FN_STATIC) && !f->func->has(VORN_FN_STATIC);
            vval self;
            self.set_object(f->This.obj);
            vorn_create_closure(result(f, op), function, scope, f->This.obj->ce, bound ? &self : nullptr);
        } else {
            vorn_create_closure(result(f, op), function, scope, f->This.ce, nullptr);
        }
        return resume_after(f);
    }
};

struct BindLexical {
    static Next run(Frame* f, Next op) {
        constexpr uint32_t by_reference = 1;
        f->opline = op;
        vval *closure = f->slot(op->op1), *variable = f->slot(op->op2), captured;
        if (op->extended_value & by_reference) {
            vval_copy(&captured, vm_as_reference(variable));
        } else {
            vval* value = defined<Kind::Cv>(f, variable, op->op2);
            if (has_exception()) return vm_rethrow(f);
            vval_copy_deref(&captured, value);
        }
        vorn_closure_bind_static_slot(closure, op->extended_value & ~by_reference, &captured);
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_declare[] = {
    instruction<VORN_DECLARE_FUNCTION, DeclareFunction>(),
    instruction<VORN_DECLARE_CLASS, DeclareClass>(),
    instruction<VORN_DECLARE_INHERITED_CLASS, DeclareInheritedClass>(),
    instruction<VORN_DECLARE_INHERITED_CLASS_DELAYED, DeclareInheritedClassDelayed>(),
    instruction<VORN_DECLARE_ANON_CLASS, DeclareAnonClass>(),
    instruction<VORN_DECLARE_ANON_INHERITED_CLASS, DeclareAnonInheritedClass>(),
    instruction<VORN_ADD_INTERFACE, AddToClass<CLASS_FETCH_INTERFACE>>(),
    instruction<VORN_ADD_TRAIT, AddToClass<CLASS_FETCH_TRAIT>>(),
    instruction<VORN_BIND_TRAITS, FinishClass<vorn_do_bind_traits>>(),
    instruction<VORN_VERIFY_ABSTRACT_CLASS, FinishClass<vorn_check_abstract_methods>>(),
    instruction<VORN_DECLARE_LAMBDA_FUNCTION, DeclareLambda>(),
    instruction<VORN_BIND_LEXICAL, BindLexical>(),
    {},
};
