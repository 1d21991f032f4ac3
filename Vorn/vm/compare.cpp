// Comparisons. Where nothing had to be called, the conditional jump that follows is done at once.
#include "dispatch.h"

namespace {

constexpr bool taken(Kind k) { return k != Kind::None; }
constexpr int rank(Kind k) { return k == Kind::Const ? 0 : k == Kind::Tmp ? 1 : k == Kind::Var ? 2 : 3; }

struct Smaller {
    template <class T> static bool holds(T a, T b) { return a < b; }
    static bool from(int64_t order) { return order < 0; }
};
struct SmallerOrEqual {
    template <class T> static bool holds(T a, T b) { return a <= b; }
    static bool from(int64_t order) { return order <= 0; }
};
struct Equal {
    template <class T> static bool holds(T a, T b) { return a == b; }
    static bool from(int64_t order) { return order == 0; }
};
struct NotEqual {
    template <class T> static bool holds(T a, T b) { return a != b; }
    static bool from(int64_t order) { return order != 0; }
};

// The first operand of a case belongs to the switch around it.
template <class C, Kind A, Kind B, bool KeepFirst = false> VM_SLOW Next general(Frame* f, Next op) {
    f->opline = op;
    vval *a = operand1<A>(f, op), *b = operand2<B>(f, op), *r = result(f, op);
    compare_function(r, defined<A>(f, a, op->op1), defined<B>(f, b, op->op2));
    r->set_bool(C::from(r->num));
    if constexpr (!KeepFirst) free_operand<A>(a);
    free_operand<B>(b);
    return resume_after(f);
}

// Integers and doubles in any mix; true when that settled it.
template <class C> VM_INLINE bool compare_numbers(const vval* a, const vval* b, bool* truth) {
    if (VORN_LIKELY(a->tag_word == VVAL_LONG)) {
        if (VORN_LIKELY(b->tag_word == VVAL_LONG)) *truth = C::holds(a->num, b->num);
        else if (b->tag_word == VVAL_DOUBLE) *truth = C::holds(static_cast<double>(a->num), b->dbl);
        else return false;
        return true;
    }
    if (a->tag_word != VVAL_DOUBLE) return false;
    if (VORN_LIKELY(b->tag_word == VVAL_DOUBLE)) *truth = C::holds(a->dbl, b->dbl);
    else if (b->tag_word == VVAL_LONG) *truth = C::holds(a->dbl, static_cast<double>(b->num));
    else return false;
    return true;
}

template <class C> struct Order {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B)) static VM_INLINE Next run(Frame* f, Next op) {
        bool truth;
        if (VORN_LIKELY(compare_numbers<C>(operand1<A>(f, op), operand2<B>(f, op), &truth)))
            return branch_on(f, op, truth);
        return general<C, A, B>(f, op);
    }
};

// Strings that can't both be numbers are equal when their bytes are.
VM_INLINE bool equal_strings(vorn_string* a, vorn_string* b) {
    if (a == b) return true;
    if (static_cast<signed char>(*a->bytes) > '9' || static_cast<signed char>(*b->bytes) > '9')
        return vorn_string_equal_content(a, b);
    return vorni_smart_streq(a, b);
}

template <class C, Kind A, Kind B, bool KeepFirst> VM_INLINE Next equality(Frame* f, Next op) {
    vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
    bool truth;
    if (VORN_LIKELY(compare_numbers<C>(a, b, &truth))) return branch_on(f, op, truth);
    if (a->is_string() && b->is_string()) {
        truth = C::from(!equal_strings(a->str, b->str));
        if constexpr (!KeepFirst) free_operand<A>(a); // strings have no destructors
        free_operand<B>(b);
        return branch_on(f, op, truth);
    }
    return general<C, A, B, KeepFirst>(f, op);
}

template <class C> struct Equality {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && rank(A) >= rank(B)) static VM_INLINE Next run(Frame* f, Next op) {
        return equality<C, A, B, false>(f, op);
    }
};
struct Case {
    template <Kind B>
    requires(taken(B)) static VM_INLINE Next run(Frame* f, Next op) {
        return equality<Equal, Kind::Tmp, B, true>(f, op);
    }
};

struct Spaceship {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B)) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        compare_function(result(f, op), defined<A>(f, a, op->op1), defined<B>(f, b, op->op2));
        free_operand<A>(a);
        free_operand<B>(b);
        return resume_after(f);
    }
};

template <bool Negate> struct Identity {
    static constexpr bool distinct = true;

    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && rank(A) >= rank(B)) static VM_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_LIKELY(!a->is_counted() && !b->is_counted() && !a->is_undef() && !b->is_undef())) {
            bool same = a->tag == b->tag;
            if (same && a->tag > VVAL_TRUE) {
                if (a->is_long()) same = a->num == b->num;
                else return general<A, B>(f, op);
            }
            return branch_on(f, op, same != Negate);
        }
        return general<A, B>(f, op);
    }
    template <Kind A, Kind B> static VM_SLOW Next general(Frame* f, Next op) {
        f->opline = op;
        vval* a = vval_deref(defined<A>(f, operand1<A>(f, op), op->op1));
        vval* b = vval_deref(defined<B>(f, operand2<B>(f, op), op->op2));
        bool same = a->tag == b->tag && (a->tag <= VVAL_TRUE || vorn_is_identical(a, b));
        free_operand<A>(operand1<A>(f, op));
        free_operand<B>(operand2<B>(f, op));
        if (has_exception()) {
            result(f, op)->set_undef();
            return resume_at(f);
        }
        return branch_on(f, op, same != Negate);
    }
};

// Variants for operands of known type, with the branch known as well.
template <class C, class T, T vval::*Value> struct Typed {
    template <Kind A, Kind B, int Branch>
    requires(taken(A) && taken(B) && (A != Kind::Const || B != Kind::Const)) static VM_INLINE Next
        run(Frame* f, Next op) {
        bool truth = C::holds(operand1<A>(f, op)->*Value, operand2<B>(f, op)->*Value);
        Next next = op + 1;
        if constexpr (Branch == 1) return truth ? op + 2 : jump(f, next, next->op2);
        if constexpr (Branch == 2) return truth ? jump(f, next, next->op2) : op + 2;
        result(f, op)->set_bool(truth);
        return next;
    }
};
template <class C> using OnLongs = Typed<C, int64_t, &vval::num>;
template <class C> using OnDoubles = Typed<C, double, &vval::dbl>;

} // namespace

const vm_entry vm_compare[] = {
    instruction<VORN_IS_IDENTICAL, Identity<false>>(),
    instruction<VORN_IS_NOT_IDENTICAL, Identity<true>>(),
    instruction<VORN_IS_EQUAL, Equality<Equal>>(),
    instruction<VORN_IS_NOT_EQUAL, Equality<NotEqual>>(),
    instruction<VORN_IS_SMALLER, Order<Smaller>>(),
    instruction<VORN_IS_SMALLER_OR_EQUAL, Order<SmallerOrEqual>>(),
    instruction<VORN_SPACESHIP, Spaceship>(),
    instruction<VORN_CASE, Case>(),
    variant<IS_EQUAL_LONG, OnLongs<Equal>>(),
    variant<IS_EQUAL_DOUBLE, OnDoubles<Equal>>(),
    variant<IS_NOT_EQUAL_LONG, OnLongs<NotEqual>>(),
    variant<IS_NOT_EQUAL_DOUBLE, OnDoubles<NotEqual>>(),
    variant<IS_SMALLER_LONG, OnLongs<Smaller>>(),
    variant<IS_SMALLER_DOUBLE, OnDoubles<Smaller>>(),
    variant<IS_SMALLER_OR_EQUAL_LONG, OnLongs<SmallerOrEqual>>(),
    variant<IS_SMALLER_OR_EQUAL_DOUBLE, OnDoubles<SmallerOrEqual>>(),
    {},
};
