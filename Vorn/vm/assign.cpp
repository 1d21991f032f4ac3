// Assignment to variables, by value and by reference.
#include "follow.h"
#include "place.h"

#include "Vorn/base/vorn_errors.h"

void vm_store_in_object(vval* cell, vval* value, vval* result) {
    vval object;
    // The extra hold keeps the object alive through its own handler, even if that overwrites the
    // cell. The assignment's result is the object, not the value, which is used up here.
    vval_copy(&object, cell);
    object.obj->handlers->set_value(&object, value); // copies what it keeps
    if (result) vval_copy(result, &object);
    vval_release(value);
    vval_release(&object);
}

// Binds the target to the value's variable; both hold one reference then.
static void bind_reference(vval* target, vval* value, vval* result) {
    vval_make_reference(value);
    // The result is copied before the target is replaced, because afterwards neither cell can be
    // relied on.
    if (result) vval_copy(result, value);
    // Both sides may lead to one cell, as in $a = &$a, which has become a reference and needs no
    // replacing.
    if (target == value) return;
    vval bound;
    // The target's count is taken before its old content goes, so the reference survives a
    // destructor that unsets the value's variable.
    vval_copy(&bound, value);
    vval_replace(target, &bound); // may run a destructor, which moves or frees the target
}

namespace {

struct Assign {
    static constexpr bool distinct = true;
    template <Kind A, Kind B, int Used>
    requires((A == Kind::Cv || A == Kind::Var) && B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (A == Kind::Cv) {
            vval *target = f->slot(op->op1), *value = operand2<B>(f, op);
            // The value is tested first, so that one which needs general() leaves the target as it
            // was.
            if (VORN_LIKELY(is_plain<B>(value) && vm_make_way(target))) {
                vm_put(target, vm_cell_value<is_tmpvar(B)>{value});
                // The result is copied from the target, which owns the value by now; a temporary
                // operand has given it away.
                if constexpr (Used) vval_copy(result(f, op), target);
                return op + 1;
            }
        }
        return detour<general<A, B, Used>>(f, op);
    }
    template <Kind A, Kind B, int Used> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *value = operand2<B>(f, op), *to = Used ? result(f, op) : nullptr, fresh;
        if constexpr (B == Kind::Cv) {
            if (VORN_UNLIKELY(value->is_undef())) return undefined(f, op, to);
            value = vval_deref(value);
        }
        // A hold of its own keeps the value alive while the target's old content is destroyed,
        // even in $a = $a.
        vm_take<B>(&fresh, value);
        vval *operand = f->slot(op->op1), *target = A == Kind::Var ? vval_follow(operand) : operand;
        // An error cell stands for a target that could not be had: the value is dropped and the
        // expression gives null.
        if (A == Kind::Var && VORN_UNLIKELY(target->is_error())) {
            vval_release_nogc(&fresh);
            if (to) to->set_null();
            return resume_after(f);
        }
        // A destructor of the old value may change or free the target while the result is still to
        // be copied, so this case goes through vm_place. Without a used result vm_store() is
        // enough.
        if (Used && vm_may_destroy(target)) return destroy(f, op, target, &fresh);
        vm_store(target, &fresh, to);
        // An indirect slot merely points at the target. Any other slot holds something itself and
        // is released after the store, since the target may lie inside it.
        if constexpr (A == Kind::Var)
            if (!operand->is_indirect()) vval_release_nogc(operand);
        return resume_after(f);
    }
    static VORN_COLD Next destroy(Frame* f, Next op, vval* target, vval* fresh) {
        if (op->op2_type & OPERAND_TMPVAR) f->slot(op->op2)->set_undef(); // it was moved
        vm_place place(f, op);
        place.store(target, fresh, result(f, op));
        place.finish();
        return resume_after(f);
    }
    // The notice may run script code that moves or frees the target.
    static VORN_COLD Next undefined(Frame* f, Next op, vval* to) {
        vm_place place(f, op);
        place.second();
        vval *target = place.cell(), null;
        null.set_null();
        // The cell is fetched only after the operand's notice and can be null by then. The
        // expression gives null all the same.
        if (target && !target->is_error()) place.store(target, &null, to);
        else if (to) to->set_null();
        place.finish(to);
        return resume_after(f);
    }
};

constexpr bool variable(Kind k) { return k == Kind::Cv || k == Kind::Tmp; }

struct AssignRef {
    template <Kind A, Kind B>
    requires(variable(A) && variable(B)) static Next run(Frame* f, Next op) {
        // resume_after() and vm_rethrow() are given only the frame, so the current instruction
        // must be stored there before either is called.
        f->opline = op;
        vval *target_operand = f->slot(op->op1), *value_operand = f->slot(op->op2);
        vval *target = vval_follow(target_operand), *value = vval_follow(value_operand);
        bool owns_value = B != Kind::Cv && !value_operand->is_indirect();
        bool failed = target->is_error();
        // A slot that is not indirect holds a value and leads to no variable that could be bound.
        // The slot is released here and an owned value in fail().
        if (!failed && A != Kind::Cv && !target_operand->is_indirect()) {
            vorn_throw_error(nullptr, "Cannot assign by reference to overloaded object");
            vval_release_nogc(target_operand);
            return fail(f, op, owns_value ? value_operand : nullptr);
        }
        failed = failed || value->is_error();
        constexpr uint32_t from_call = 1;
        // A Cv never holds a call's temporary result, so the flag matters for the other kinds
        // only. A call that did return a reference is bound like a variable.
        if (!failed && B != Kind::Cv && op->extended_value == from_call && !value->is_reference()) {
            return by_value(f, op, value);
        }
        vval* to = vm_wanted_result(f, op);
        if (!failed) {
            // Binding brings an undefined variable into being as null, without a notice.
            if (value->is_undef()) value->set_null();
            bind_reference(target, value, to);
        } else if (to) {
            to->set_null();
        }
        // The target has its own count by now. With the result unused, variable and slot make 2,
        // binding makes 3 and this release leaves 2.
        if (owns_value) vval_release_nogc(value_operand);
        return resume_after(f);
    }
    // A function gave a value, no reference. The notice may run script code that moves or frees the target.
    static VORN_COLD Next by_value(Frame* f, Next op, vval* value) {
        vval fresh, *to = vm_wanted_result(f, op);
        vm_take<Kind::Var>(&fresh, value);
        // The value moves to fresh and its slot is emptied before the notice can run script code,
        // so it has one owner throughout.
        value->set_undef();
        vm_place place(f, op);
        place.hold();
        vorn_error(E_NOTICE, "Only variables should be assigned by reference");
        // If the notice ended in an exception, the target stays as it is and the value is dropped
        // below.
        vval* target = has_exception() ? nullptr : place.cell();
        if (target) {
            place.store(target, &fresh, to);
        } else {
            vval_release(&fresh);
            if (to) to->set_null();
        }
        place.finish(to);
        return resume_after(f);
    }
    static VORN_COLD Next fail(Frame* f, Next op, vval* owned) {
        if (owned) vval_release_nogc(owned);
        // Nothing has been written to the result yet, so it is marked undefined and no stale value
        // is left in it.
        if (op->result_type & OPERAND_TMPVAR) result(f, op)->set_undef();
        return vm_rethrow(f);
    }
};

struct QmAssign {
    static constexpr bool distinct = true;
    template <Kind A, class Then = Alone>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* value = operand1<A>(f, op);
        if (VORN_UNLIKELY(!is_plain<A>(value))) return detour<general>(f, op);
        return Then::take(f, op, vm_cell_value<is_tmpvar(A)>{value});
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        // op1 is read as a slot of the frame, so is_plain<>() has to accept constants; they must
        // not come here.
        vm_take_at(result(f, op), op->op1_type, defined_at(f, op->op1_type, f->slot(op->op1), op->op1));
        return resume_after(f);
    }
};
struct QmAssignPlain { // surely not counted
    template <Kind A>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        // The bits are copied without raising a count, so a variable may keep its value and still
        // nothing is released twice.
        vval_move(result(f, op), operand1<A>(f, op));
        return op + 1;
    }
};

struct MakeRef {
    template <Kind A>
    requires(variable(A)) static Next run(Frame* f, Next op) {
        vval *operand = f->slot(op->op1), *variable = vval_follow(operand);
        if (A != Kind::Cv && !operand->is_indirect()) {
            // The slot holds a value of its own, with no variable behind it. It passes to the
            // result as it is and is not made a reference.
            vval_move(result(f, op), operand);
            return op + 1;
        }
        // The variable itself becomes the reference and the result is a further holder of it.
        vval_copy(result(f, op), vm_as_reference(variable));
        return op + 1;
    }
};

struct Separate {
    static Next run(Frame* f, Next op) {
        vval* operand = f->slot(op->op1);
        // A reference with one holder is shared with nobody and can become a plain value again.
        // With a count of 2 another holder still depends on it, so it stays.
        if (operand->is_reference() && operand->ref->gc.refcount == 1) {
            vorn_reference* ref = operand->ref;
            // The move overwrites operand->ref, hence the copy of the pointer. It must precede the
            // freeing, as the value lies inside the reference.
            vval_move(operand, &ref->val);
            _efree_24(ref);
        }
        return op + 1;
    }
};

} // namespace

// Both variants of QM_ASSIGN use one struct, since a double and any other uncounted value are
// copied alike.
const vm_entry vm_assign[] = {
    instruction<VORN_ASSIGN, Assign>(),
    instruction<VORN_ASSIGN_REF, AssignRef>(),
    instruction<VORN_QM_ASSIGN, QmAssign, ThenReturn>(),
    instruction<VORN_MAKE_REF, MakeRef>(),
    instruction<VORN_SEPARATE, Separate>(),
    variant<QM_ASSIGN_DOUBLE, QmAssignPlain>(),
    variant<QM_ASSIGN_NOT_COUNTED, QmAssignPlain>(),
    {},
};
