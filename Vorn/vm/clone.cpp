// Copies of objects.
#include "dispatch.h"

#include "Vorn/runtime/vorn_api.h"

namespace {

struct Clone {
    template <Kind A> static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = &f->This;
        if constexpr (A != Kind::None) operand = operand1<A>(f, op);
        vval* value = vval_deref(operand);
        result(f, op)->set_undef();
        if (!value->is_object()) {
            if constexpr (A != Kind::None) defined<A>(f, value, op->op1);
            if (!executor_globals.exception)
                vorn_throw_error(nullptr, A == Kind::None ? "Using $this when not in object context"
                                                          : "__clone method called on non-object");
        } else if (may_clone(f, value->obj)) {
            vval self; // This carries the frame's flags
            self.set_object(value->obj);
            vval_hold(&self);
            result(f, op)->set_object(self.obj->handlers->clone_obj(&self));
            vval_release_nogc(&self);
        }
        if constexpr (A != Kind::None) free_operand<A>(operand);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
    static bool may_clone(Frame* f, vorn_object* object) {
        vorn_class_entry *ce = object->ce, *scope = f->func->common.scope;
        if (!object->handlers->clone_obj) {
            vorn_throw_error(nullptr, "Trying to clone an uncloneable object of class %s", ce->name->bytes);
            return false;
        }
        const vorn_function* clone = ce->clone;
        if (!clone || !clone->has(VORN_FN_PRIVATE | VORN_FN_PROTECTED)) return true;
        const vorn_function* origin = clone->common.prototype ? clone->common.prototype : clone;
        bool is_private = clone->has(VORN_FN_PRIVATE);
        if (is_private ? clone->common.scope == scope : vorn_check_protected(origin->common.scope, scope)) return true;
        vorn_throw_error(nullptr, "Call to %s %s::__clone() from context '%s'", is_private ? "private" : "protected",
                         clone->common.scope->name->bytes, scope ? scope->name->bytes : "");
        return false;
    }
};

} // namespace

const vm_entry vm_clone[] = {
    instruction<VORN_CLONE, Clone>(),
    {},
};
