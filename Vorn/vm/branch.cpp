// Jumps: on the truth of a value, on null, through the table of a switch.
#include "dispatch.h"

namespace {

struct Jmp {
    static VM_INLINE Next run(Frame* f, Next op) { return jump(f, op, op->op1); }
};
struct JmpForward {
    static VM_INLINE Next run(Frame*, Next op) { return jump_target(op, op->op1); }
};

// Where a conditional jump goes.
enum class On { False, True, Both, FalseEx, TrueEx };

template <On O> VM_INLINE Next follow(Frame* f, Next op, bool truth) {
    if constexpr (O == On::FalseEx || O == On::TrueEx) result(f, op)->set_bool(truth);
    if constexpr (O == On::Both) return jump(f, op, truth ? op->extended_value : op->op2);
    constexpr bool jumps_when = O == On::True || O == On::TrueEx;
    return truth == jumps_when ? jump(f, op, op->op2) : op + 1;
}

template <On O> struct Conditional {
    template <Kind A>
    requires(A != Kind::None) static VM_INLINE Next run(Frame* f, Next op) {
        vval* value = operand1<A>(f, op);
        if (value->tag_word == VVAL_TRUE) return follow<O>(f, op, true);
        if (VORN_LIKELY(value->tag_word < VVAL_TRUE) && (A != Kind::Cv || VORN_LIKELY(!value->is_undef())))
            return follow<O>(f, op, false);
        if (VORN_LIKELY(value->tag_word == VVAL_LONG)) return follow<O>(f, op, value->num != 0);
        return general<A>(f, op);
    }
    template <Kind A> static VM_SLOW Next general(Frame* f, Next op) {
        f->opline = op;
        vval* value = operand1<A>(f, op);
        bool truth = vorn_is_true(defined<A>(f, value, op->op1));
        free_operand<A>(value);
        if (has_exception()) {
            if (O == On::FalseEx || O == On::TrueEx) result(f, op)->set_bool(truth);
            return resume_at(f);
        }
        return follow<O>(f, op, truth);
    }
};

// Hands a tested operand on as the result; a variable's reference is unwrapped.
template <Kind A> VM_INLINE void keep(Frame* f, Next op, vval* operand) {
    vval* to = result(f, op);
    if constexpr (is_tmpvar(A)) {
        if (VORN_LIKELY(!operand->is_reference())) {
            vval_move(to, operand);
        } else {
            vorn_reference* ref = operand->ref;
            vval_move(to, &ref->val);
            if (--ref->gc.refcount == 0) _efree_24(ref);
            else vval_hold(to);
        }
    } else {
        vval_copy_deref(to, operand);
    }
}

struct JmpSet {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        bool truth = vorn_is_true(defined<A>(f, operand, op->op1));
        if (has_exception()) {
            free_operand<A>(operand);
            result(f, op)->set_undef();
            return resume_at(f);
        }
        if (truth) {
            keep<A>(f, op, operand);
            return jump(f, op, op->op2);
        }
        free_operand<A>(operand);
        return resume_after(f);
    }
};

struct Coalesce {
    template <Kind A>
    requires(A != Kind::None) static VM_INLINE Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        if (value->tag > VVAL_NULL) {
            keep<A>(f, op, operand);
            return jump(f, op, op->op2);
        }
        if (is_tmpvar(A) && operand->is_counted()) return drop(f, op);
        return op + 1;
    }
    static VM_COLD Next drop(Frame* f, Next op) {
        f->opline = op;
        vval_release_nogc(f->slot(op->op1));
        return resume_after(f);
    }
};

template <vorn_tag Tag> struct Switch {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        vval* value = vval_deref(operand1<A>(f, op));
        if (value->tag != Tag) return op + 1; // the comparisons that follow decide
        vorn_array* table = operand2<Kind::Const>(f, op)->arr;
        vval* found;
        if constexpr (Tag == VVAL_LONG) found = vorn_hash_index_find(table, value->num);
        else found = vorn_hash_find(table, value->str);
        return jump(f, op, found ? static_cast<uint32_t>(found->num) : op->extended_value);
    }
};

} // namespace

const vm_entry vm_branch[] = {
    instruction<VORN_JMP, Jmp>(),
    instruction<VORN_JMPZ, Conditional<On::False>>(),
    instruction<VORN_JMPNZ, Conditional<On::True>>(),
    instruction<VORN_JMPZNZ, Conditional<On::Both>>(),
    instruction<VORN_JMPZ_EX, Conditional<On::FalseEx>>(),
    instruction<VORN_JMPNZ_EX, Conditional<On::TrueEx>>(),
    instruction<VORN_JMP_SET, JmpSet>(),
    instruction<VORN_COALESCE, Coalesce>(),
    instruction<VORN_SWITCH_LONG, Switch<VVAL_LONG>>(),
    instruction<VORN_SWITCH_STRING, Switch<VVAL_STRING>>(),
    variant<JMP_FORWARD, JmpForward>(),
    {},
};
