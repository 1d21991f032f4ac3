// Comparisons. Where nothing had to be called, the conditional jump that follows is done at once.
#include "follow.h"

namespace {

constexpr bool taken(Kind k) { return k != Kind::None; }
constexpr int rank(Kind k) { return k == Kind::Const ? 0 : k == Kind::Tmp ? 1 : k == Kind::Var ? 2 : 3; }

struct Smaller {
    template <class T> static bool holds(T a, T b) { return a < b; }
    static bool from(int64_t order) { return order < 0; }
    static constexpr bool orders = true;
};
struct SmallerOrEqual {
    template <class T> static bool holds(T a, T b) { return a <= b; }
    static bool from(int64_t order) { return order <= 0; }
    static constexpr bool orders = true;
};
struct Equal {
    template <class T> static bool holds(T a, T b) { return a == b; }
    static bool from(int64_t order) { return order == 0; }
    static constexpr bool orders = false;
};
struct NotEqual {
    template <class T> static bool holds(T a, T b) { return a != b; }
    static bool from(int64_t order) { return order != 0; }
    static constexpr bool orders = false;
};

// Strings that can't both be numbers are equal when their bytes are.
bool equal_strings(vorn_string* a, vorn_string* b) {
    if (a == b) return true;
    if (static_cast<signed char>(*a->bytes) > '9' || static_cast<signed char>(*b->bytes) > '9')
        return vorn_string_equal_content(a, b);
    return vorni_smart_streq(a, b);
}

// The first operand of a case belongs to the switch around it.
template <class C, Kind A, Kind B, bool KeepFirst> VORN_NOINLINE Next general(Frame* f, Next op) {
    vval *a = operand1<A>(f, op), *b = operand2<B>(f, op), *r = result(f, op);
    bool strings = a->is_string() && b->is_string(), truth;
    if (VORN_LIKELY(strings)) {
        truth = C::from(C::orders ? vorni_smart_strcmp(a->str, b->str) : !equal_strings(a->str, b->str));
    } else {
        auto [first, second] = defined_operands<A, B>(f, op);
        compare_function(r, first, second);
        truth = C::from(r->num);
        r->set_bool(truth);
    }
    if constexpr (!KeepFirst) free_operand<A>(a);
    free_operand<B>(b);
    return strings ? branch_on(f, op, truth) : resume_after(f); // strings have no destructors
}

template <class C, Kind A, Kind B, class Then, bool KeepFirst = false> VORN_INLINE Next compare(Frame* f, Next op) {
    vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
    if (VORN_LIKELY(a->is_long() && b->is_long())) return Then::take(f, op, C::holds(a->num, b->num));
    if (double x, y; vm_see_doubles(a, b, &x, &y)) return Then::take(f, op, C::holds(x, y));
    return detour<general<C, A, B, KeepFirst>>(f, op);
}

template <class C> struct Compare {
    template <Kind A, Kind B, class Then = Alone>
    requires(taken(A) && taken(B) && (C::orders || rank(A) >= rank(B))) static VORN_INLINE Next run(Frame* f, Next op) {
        return compare<C, A, B, Then>(f, op);
    }
};
struct Case {
    template <Kind B>
    requires(taken(B)) static VORN_INLINE Next run(Frame* f, Next op) {
        return compare<Equal, Kind::Tmp, B, Alone, true>(f, op);
    }
};

struct Spaceship {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B)) static VORN_INLINE Next run(Frame* f, Next op) {
        const vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (!a->is_long() || !b->is_long()) return detour<general<A, B>>(f, op);
        result(f, op)->set_long((a->num > b->num) - (a->num < b->num));
        return op + 1;
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next general(Frame* f, Next op) {
        auto [a, b] = defined_operands<A, B>(f, op);
        compare_function(result(f, op), a, b);
        free_operand<A>(a);
        free_operand<B>(b);
        return resume_after(f);
    }
};

template <bool Negate> struct Identity {
    static constexpr bool distinct = true;

    template <Kind A, Kind B, class Then = Alone>
    requires(taken(A) && taken(B) && rank(A) >= rank(B)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_UNLIKELY(!is_settled<A>(a) || !is_settled<B>(b))) return detour<general<A, B>>(f, op);
        bool same = a->tag == b->tag;
        if (same && a->tag > VVAL_TRUE) {
            same = a->bits == b->bits;
            bool told = a->is_long() || a->is_object() || (a->is_string() && (same || a->str->len != b->str->len));
            if (!told) return detour<general<A, B>>(f, op);
        }
        return Then::take(f, op, same != Negate);
    }
    // Nothing to report, to look through or to release.
    template <Kind K> static VORN_INLINE bool is_settled(const vval* operand) {
        return is_tmpvar(K) ? !operand->is_counted() : is_plain<K>(operand);
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next general(Frame* f, Next op) {
        auto [first, second] = defined_operands<A, B>(f, op);
        vval *a = vval_deref(first), *b = vval_deref(second);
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
    requires(taken(A) && taken(B) && (A != Kind::Const || B != Kind::Const)) static VORN_INLINE Next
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
    instruction<VORN_IS_IDENTICAL, Identity<false>, ThenGoOn, ThenDecide>(),
    instruction<VORN_IS_NOT_IDENTICAL, Identity<true>, ThenGoOn, ThenDecide>(),
    instruction<VORN_IS_EQUAL, Compare<Equal>, ThenGoOn, ThenDecide>(),
    instruction<VORN_IS_NOT_EQUAL, Compare<NotEqual>, ThenGoOn, ThenDecide>(),
    instruction<VORN_IS_SMALLER, Compare<Smaller>, ThenGoOn, ThenDecide>(),
    instruction<VORN_IS_SMALLER_OR_EQUAL, Compare<SmallerOrEqual>, ThenGoOn, ThenDecide>(),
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
