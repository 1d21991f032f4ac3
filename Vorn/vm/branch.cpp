// Truth values and jumps: on the truth of a value, on null, through the table of a switch.
#include "follow.h"

namespace {

// Decides which instruction runs next from the truth, nullness or table entry of an operand. Test
// reads a truth value without a call where it can and passes it to follow, which stores a result,
// jumps, or goes on. What is slower or may throw takes a detour to general, which starts again
// from the operand. JmpSet and Coalesce hand the operand itself on as the result, and Switch looks
// it up in a constant table.
struct Jmp {
    static VORN_INLINE Next run(Frame* f, Next op) { return jump(f, op, op->op1); }
};
struct JmpForward {
    static VORN_INLINE Next run(Frame*, Next op) { return jump_target(op, op->op1); }
};

// What becomes of a truth value: a jump, a result, or both.
enum class On { False, True, Both, FalseEx, TrueEx, Bool, Not };

// Relies on the order of On: the values from FalseEx on have a result. Only Not stores the
// opposite, so a true operand gives false there.
template <On O> VORN_INLINE void keep_truth(Frame* f, Next op, bool truth) {
    if constexpr (O >= On::FalseEx) result(f, op)->set_bool(truth != (O == On::Not));
}
template <On O> VORN_INLINE Next follow(Frame* f, Next op, bool truth) {
    keep_truth<O>(f, op, truth);
    if constexpr (O >= On::Bool) return op + 1;
    if constexpr (O == On::Both) return jump(f, op, truth ? op->extended_value : op->op2);
    // For On::False this is false: a false value jumps to op2, and a true one goes on at op + 1.
    constexpr bool jumps_when = O == On::True || O == On::TrueEx;
    return truth == jumps_when ? jump(f, op, op->op2) : op + 1;
}

// In a follower's place: the instruction is the first of a decision.
struct Decides {
    static bool fits(Next op) { return vm_has_decision(op); }
};

// general reads the operand again, so the quick path may only leave for it while the operand is
// still whole.
template <On O> struct Test {
    template <Kind A, class Then = Alone>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* value = operand1<A>(f, op);
        bool truth;
        if (VORN_UNLIKELY(!vm_see_truth(value, &truth))) return detour<general<A>>(f, op);
        if (is_tmpvar(A) && !vm_drop_temporary(value)) return detour<general<A>>(f, op);
        return is_alone<Then> ? follow<O>(f, op, truth) : vm_decide(f, op, truth);
    }
    template <Kind A> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* value = operand1<A>(f, op);
        bool truth = vorn_is_true(defined<A>(f, value, op->op1));
        free_operand<A>(value);
        if (!has_exception()) return follow<O>(f, op, truth);
        // The result gets its bool even with an exception pending, but no jump is taken.
        keep_truth<O>(f, op, truth);
        return resume_at(f);
    }
};

// Hands a tested operand on as the result; a variable's reference is unwrapped.
template <Kind A> VORN_INLINE void keep(Frame* f, Next op, vval* operand) {
    if constexpr (is_tmpvar(A)) vm_take<Kind::Var>(result(f, op), operand);
    else vval_copy_deref(result(f, op), operand);
}

struct JmpSet {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        bool truth = vorn_is_true(defined<A>(f, operand, op->op1));
        if (has_exception()) {
            free_operand<A>(operand);
            // No value was handed on, so the result is marked as holding nothing.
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
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        if (value->tag > VVAL_NULL) {
            keep<A>(f, op, operand);
            return jump(f, op, op->op2);
        }
        // The value is null, so a counted operand can only be a reference to null, which still has
        // to be released.
        if (is_tmpvar(A) && operand->is_counted()) return detour<drop>(f, op);
        return op + 1;
    }
    static VORN_COLD Next drop(Frame* f, Next op) {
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
        // The table's numbers are jump operands of the same kind as extended_value, which serves
        // values without an entry.
        return jump(f, op, found ? static_cast<uint32_t>(found->num) : op->extended_value);
    }
};

} // namespace

const vm_entry vm_branch[] = {
    instruction<VORN_JMP, Jmp>(),
    instruction<VORN_JMPZ, Test<On::False>, Decides>(),
    instruction<VORN_JMPNZ, Test<On::True>, Decides>(),
    instruction<VORN_JMPZNZ, Test<On::Both>>(),
    instruction<VORN_JMPZ_EX, Test<On::FalseEx>, Decides>(),
    instruction<VORN_JMPNZ_EX, Test<On::TrueEx>, Decides>(),
    instruction<VORN_BOOL, Test<On::Bool>, Decides>(),
    instruction<VORN_BOOL_NOT, Test<On::Not>, Decides>(),
    instruction<VORN_JMP_SET, JmpSet>(),
    instruction<VORN_COALESCE, Coalesce>(),
    instruction<VORN_SWITCH_LONG, Switch<VVAL_LONG>>(),
    instruction<VORN_SWITCH_STRING, Switch<VVAL_STRING>>(),
    variant<JMP_FORWARD, JmpForward>(),
    {},
};
