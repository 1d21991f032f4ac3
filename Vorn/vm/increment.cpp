// ++ and -- on variables.
#include "follow.h"

#include <functional>

namespace {

struct Up {
    static constexpr auto function = increment_function;
    static bool overflow(int64_t n, int64_t* r) { return __builtin_add_overflow(n, 1, r); }
    static constexpr double beyond = 9223372036854775808.0, step = 1.0;
};
struct Down {
    static constexpr auto function = decrement_function;
    static bool overflow(int64_t n, int64_t* r) { return __builtin_sub_overflow(n, 1, r); }
    static constexpr double beyond = -9223372036854775808.0, step = -1.0;
};

template <class D> VORN_INLINE void change_long(vval* cell) {
    int64_t n;
    if (VORN_LIKELY(!D::overflow(cell->num, &n))) cell->num = n;
    else cell->set_double(D::beyond);
}

constexpr bool variable(Kind k) { return k == Kind::Cv || k == Kind::Tmp; }

// The variable that an operand names, and for anything but an integer the change itself.
template <Kind A> VORN_INLINE vval* cell_of(Frame* f, Next op) {
    if constexpr (A == Kind::Cv) return f->slot(op->op1);
    else return vval_follow(f->slot(op->op1));
}
// False: a failed fetch, nothing to change.
template <class D, Kind A> VORN_INLINE bool change(Frame* f, Next op, vval* cell, vval* before) {
    if (cell->is_error()) return false;
    if (A == Kind::Cv && cell->is_undef()) {
        report_undefined_variable(f, op->op1);
        if (cell->is_undef()) cell->set_null();
    }
    // Operators of objects may run script code: the reference stays.
    vorn_reference* ref = cell->is_reference() ? cell->ref : nullptr;
    if (ref) ++ref->gc.refcount;
    vval* value = ref ? &ref->val : cell;
    if (before) vval_copy(before, value);
    D::function(value);
    if (ref) vorn_release(&ref->gc);
    return true;
}
template <Kind A> VORN_INLINE void free_variable(vval* operand) {
    if constexpr (A != Kind::Cv)
        if (!operand->is_indirect()) vval_release_nogc(operand);
}

// The end of a turn of a counting loop: nobody wants the step's result, and a comparison of the counter with a limit
// decides how to go on.
template <int Length, vorn_opcode Comparison, class Holds, Kind Limit> struct ThenLoop {
    static bool fits(Next op) {
        if (Length == 1 ? result_used(op) : !ThenFree::fits(op)) return false;
        Next test = op + Length;
        bool counts = op->op1_type == OPERAND_CV && test->op1_type == OPERAND_CV && test->op1 == op->op1;
        uint8_t limit = Limit == Kind::Const ? OPERAND_CONST : OPERAND_CV;
        return counts && test->opcode == Comparison && test->op2_type == limit && ThenDecide::fits(test);
    }
    static VORN_INLINE Next take(Frame* f, Next op, int64_t counter) {
        Next test = op + Length;
        const vval* limit = operand2<Limit>(f, test);
        return VORN_LIKELY(limit->is_long()) ? ThenDecide::take(f, test, Holds{}(counter, limit->num)) : test;
    }
};
template <vorn_opcode Opcode, class Op, int Length, class... Other> constexpr vm_entry counting() {
    return instruction<Opcode, Op, ThenLoop<Length, VORN_IS_SMALLER, std::less<>, Kind::Cv>,
                       ThenLoop<Length, VORN_IS_SMALLER, std::less<>, Kind::Const>,
                       ThenLoop<Length, VORN_IS_SMALLER_OR_EQUAL, std::less_equal<>, Kind::Cv>,
                       ThenLoop<Length, VORN_IS_SMALLER_OR_EQUAL, std::less_equal<>, Kind::Const>, Other...>();
}

// Followers of both forms are told the new value.
template <class D> struct Pre {
    template <Kind A, int Used, class Then = Alone>
    requires(variable(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* cell = cell_of<A>(f, op);
        int64_t n;
        if (VORN_UNLIKELY(!cell->is_long() || D::overflow(cell->num, &n))) return detour<general<A, Used>>(f, op);
        cell->num = n;
        return Used || !is_alone<Then> ? Then::take(f, op, n) : op + 1;
    }
    template <Kind A, int Used> static VORN_COLD Next general(Frame* f, Next op) {
        vval* cell = cell_of<A>(f, op);
        if (!change<D, A>(f, op, cell, nullptr)) {
            if constexpr (Used) result(f, op)->set_null();
            return op + 1;
        }
        if constexpr (Used) vval_copy_deref(result(f, op), cell_of<A>(f, op));
        free_variable<A>(f->slot(op->op1));
        return resume_after(f);
    }
};

template <class D> struct Post {
    template <Kind A, class Then = Alone>
    requires(variable(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* cell = cell_of<A>(f, op);
        int64_t before = cell->num, n;
        if (VORN_UNLIKELY(!cell->is_long() || D::overflow(before, &n))) return detour<general<A>>(f, op);
        cell->num = n;
        return Then::take(f, op, is_alone<Then> ? before : n);
    }
    template <Kind A> static VORN_COLD Next general(Frame* f, Next op) {
        if (!change<D, A>(f, op, cell_of<A>(f, op), result(f, op))) {
            result(f, op)->set_null();
            return op + 1;
        }
        free_variable<A>(f->slot(op->op1));
        return resume_after(f);
    }
};

// Variants for variables of known type.
enum class Known { LongNoOverflow, Long, Number };

template <class D, Known T> VORN_INLINE void change_known(vval* cell) {
    if constexpr (T == Known::LongNoOverflow) D::overflow(cell->num, &cell->num);
    else if (T == Known::Long || cell->is_long()) change_long<D>(cell);
    else cell->dbl += D::step;
}
template <class D, Known T> struct TypedPre {
    template <int Used> static VORN_INLINE Next run(Frame* f, Next op) {
        vval* cell = f->slot(op->op1);
        change_known<D, T>(cell);
        if constexpr (Used) vval_move(result(f, op), cell);
        return op + 1;
    }
};
template <class D, Known T> struct TypedPost {
    static VORN_INLINE Next run(Frame* f, Next op) {
        vval* cell = f->slot(op->op1);
        vval_move(result(f, op), cell);
        change_known<D, T>(cell);
        return op + 1;
    }
};

} // namespace

const vm_entry vm_increment[] = {
    counting<VORN_PRE_INC, Pre<Up>, 1>(),
    instruction<VORN_PRE_DEC, Pre<Down>>(),
    counting<VORN_POST_INC, Post<Up>, 2, ThenFree>(),
    instruction<VORN_POST_DEC, Post<Down>, ThenFree>(),
    variant<PRE_INC_LONG_NO_OVERFLOW, TypedPre<Up, Known::LongNoOverflow>>(),
    variant<PRE_INC_LONG, TypedPre<Up, Known::Long>>(),
    variant<PRE_INC_NUMBER, TypedPre<Up, Known::Number>>(),
    variant<PRE_DEC_LONG_NO_OVERFLOW, TypedPre<Down, Known::LongNoOverflow>>(),
    variant<PRE_DEC_LONG, TypedPre<Down, Known::Long>>(),
    variant<PRE_DEC_NUMBER, TypedPre<Down, Known::Number>>(),
    variant<POST_INC_LONG_NO_OVERFLOW, TypedPost<Up, Known::LongNoOverflow>>(),
    variant<POST_INC_LONG, TypedPost<Up, Known::Long>>(),
    variant<POST_INC_NUMBER, TypedPost<Up, Known::Number>>(),
    variant<POST_DEC_LONG_NO_OVERFLOW, TypedPost<Down, Known::LongNoOverflow>>(),
    variant<POST_DEC_LONG, TypedPost<Down, Known::Long>>(),
    variant<POST_DEC_NUMBER, TypedPost<Down, Known::Number>>(),
    {},
};
