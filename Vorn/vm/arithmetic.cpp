// Arithmetic and bitwise operators, and `xor`.
#include "follow.h"

#include <functional>

namespace {

using BinaryFunction = int (*)(vval* result, vval* op1, vval* op2);

// The slow part of every operator: undefined variables are reported, the operator's function does the rest.
template <BinaryFunction Function, Kind A, Kind B> VORN_COLD Next general(Frame* f, Next op) {
    auto [a, b] = defined_operands<A, B>(f, op);
    Function(result(f, op), a, b);
    // Freeing goes by the operand cells, fetched anew, and not by a and b, which were chosen for
    // the calculation and need not be those cells. It comes after Function(), which still reads
    // both values.
    free_operand<A>(operand1<A>(f, op));
    free_operand<B>(operand2<B>(f, op));
    return resume_after(f);
}

constexpr bool taken(Kind k) { return k != Kind::None; }
// Commutative opcodes come with their operands in order, the higher kind first.
constexpr bool ordered(Kind a, Kind b) {
    // Const and Cv have ranks of their own and all other kinds share rank 1, so two temporaries
    // pass in either order. (Cv, Const) compares 2 >= 0 and is accepted, (Const, Cv) compares 0 >=
    // 2 and gets no handler.
    auto rank = [](Kind k) { return k == Kind::Const ? 0 : k == Kind::Cv ? 2 : 1; };
    return rank(a) >= rank(b);
}

// In the operator structs overflow() returns true if the exact result does not fit 64 bits, and
// still writes the wrapped one to *r. Only Times is declared commutative, so Plus and Minus also
// get handlers with the lower kind first.
struct Plus {
    static constexpr BinaryFunction function = add_function;
    static bool overflow(int64_t a, int64_t b, int64_t* r) { return __builtin_add_overflow(a, b, r); }
    static double on_doubles(double a, double b) { return a + b; }
    static constexpr bool commutative = false;
};
struct Minus {
    static constexpr BinaryFunction function = sub_function;
    static bool overflow(int64_t a, int64_t b, int64_t* r) { return __builtin_sub_overflow(a, b, r); }
    static double on_doubles(double a, double b) { return a - b; }
    static constexpr bool commutative = false;
};
struct Times {
    static constexpr BinaryFunction function = mul_function;
    static bool overflow(int64_t a, int64_t b, int64_t* r) { return __builtin_mul_overflow(a, b, r); }
    static double on_doubles(double a, double b) { return a * b; }
    static constexpr bool commutative = true;
};

// Integers and doubles in any mix.
template <class O> struct Arithmetic {
    // Two integers are tried first, then a pair with at least one double, and the rest goes to
    // general(). The fast paths free nothing, as plain numbers own no memory. Then::take() gets
    // the bare result and settles what becomes of it.
    template <Kind A, Kind B, class Then = Alone>
    requires(taken(A) && taken(B) && (!O::commutative || ordered(A, B))) static VORN_INLINE Next
        run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_LIKELY(a->is_long() && b->is_long())) {
            int64_t n;
            // On overflow n is ignored and control falls through to general(), which starts again
            // from the untouched operands: 9223372036854775807 + 1 ends up in add_function().
            if (VORN_LIKELY(!O::overflow(a->num, b->num, &n))) return Then::take(f, op, n);
        } else if (double x, y; VORN_LIKELY(vm_see_doubles(a, b, &x, &y))) {
            return Then::take(f, op, O::on_doubles(x, y));
        }
        return detour<general<O::function, A, B>>(f, op);
    }
};

// Two integers give an integer only if no remainder is left: 6 / 2 gives 3, while 7 / 2 goes on as
// 7.0 / 2.0 and gives 3.5.
struct Divide {
    template <Kind A, Kind B, class Then = Alone>
    requires(taken(A) && taken(B)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        double x, y;
        if (a->is_long() && b->is_long()) {
            // One test keeps out zero and also -1, with which the lowest integer has a quotient of
            // 2^63 that does not fit. Other negative divisors are merely slower, as div_function()
            // handles them too.
            if (VORN_UNLIKELY(b->num <= 0)) return detour<general<div_function, A, B>>(f, op);
            if (a->num % b->num == 0) return Then::take(f, op, a->num / b->num);
            x = static_cast<double>(a->num), y = static_cast<double>(b->num);
        } else if (VORN_UNLIKELY(!vm_see_doubles(a, b, &x, &y) || y == 0)) {
            // y == 0 also holds for -0.0, so either zero is left to div_function(). y may be
            // looked at only after vm_see_doubles() has succeeded.
            return detour<general<div_function, A, B>>(f, op);
        }
        return Then::take(f, op, x / y);
    }
};

// Variants without type tests.
enum class Known { LongNoOverflow, Long, Double };
// The variant promises the types of both operands, so nothing is tested or freed and no path leads
// to general(). An operand of another type would be read through the wrong member of its cell.
// LongNoOverflow promises besides that the integer result fits.
template <class O, Known T> struct TypedArithmetic {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && A != Kind::Const) static VORN_INLINE Next run(Frame* f, Next op) {
        return compute<A, B>(f, op);
    }
    // Subtraction alone takes a constant on the left, since its operands cannot be swapped. Two
    // constants match neither overload.
    template <Kind A, Kind B>
    requires(A == Kind::Const && taken(B) && B != Kind::Const && std::is_same_v<O, Minus>) static VORN_INLINE Next
        run(Frame* f, Next op) {
        return compute<A, B>(f, op);
    }

    template <Kind A, Kind B> static VORN_INLINE Next compute(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op), *r = result(f, op);
        int64_t n; // not the result cell's: it may be an operand
        // In the integer branch overflow() must stand left of the || because the call fills n,
        // even for LongNoOverflow, which disregards its answer. With Known::Long an overflow is
        // calculated again in doubles: 9223372036854775807 + 1 gives 9223372036854775808.0.
        if (T == Known::Double) r->set_double(O::on_doubles(a->dbl, b->dbl));
        else if (!O::overflow(a->num, b->num, &n) || T == Known::LongNoOverflow) r->set_long(n);
        else r->set_double(O::on_doubles(static_cast<double>(a->num), static_cast<double>(b->num)));
        return op + 1;
    }
};

// Operators on two integers that need no more than a condition on the second one.
struct Remainder {
    static constexpr BinaryFunction function = mod_function;
    // Keeps out zero and -1, since C++ defines neither a remainder by zero nor that of the lowest
    // integer by -1. For accepted divisors the sign follows the dividend: -7 % 3 gives -1.
    static bool takes(int64_t b) { return b > 0; }
    static int64_t of(int64_t a, int64_t b) { return a % b; }
};
struct ShiftLeft {
    static constexpr BinaryFunction function = shift_left_function;
    // Seen as unsigned, a negative count is huge, so one comparison limits b to 0..63: -1 becomes
    // 18446744073709551615 and is refused. C++ leaves shifts by other counts undefined.
    static bool takes(int64_t b) { return static_cast<uint64_t>(b) < 64; }
    // The shift is done unsigned because bits may move into the sign or out at the top: 1 << 63
    // gives the lowest integer.
    static int64_t of(int64_t a, int64_t b) { return static_cast<int64_t>(static_cast<uint64_t>(a) << b); }
};
struct ShiftRight {
    static constexpr BinaryFunction function = shift_right_function;
    static bool takes(int64_t b) { return static_cast<uint64_t>(b) < 64; }
    // The sign bit is copied in from the left, so -8 >> 1 gives -4 and -1 stays -1.
    static int64_t of(int64_t a, int64_t b) { return a >> b; }
};
template <BinaryFunction Function, class Operator> struct Bitwise {
    static constexpr BinaryFunction function = Function;
    static bool takes(int64_t) { return true; }
    static int64_t of(int64_t a, int64_t b) { return Operator{}(a, b); }
};

template <class O, bool Commutative = false> struct OnLongs {
    template <Kind A, Kind B, class Then = Alone>
    requires(taken(A) && taken(B) && (!Commutative || ordered(A, B))) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        // takes() comes last, because b->num is a number only once b is known to be an integer.
        // of() relies on the range it checked.
        if (VORN_LIKELY(a->is_long() && b->is_long() && O::takes(b->num)))
            return Then::take(f, op, O::of(a->num, b->num));
        return detour<general<O::function, A, B>>(f, op);
    }
};
using BitOr = OnLongs<Bitwise<bitwise_or_function, std::bit_or<>>, true>;
using BitAnd = OnLongs<Bitwise<bitwise_and_function, std::bit_and<>>, true>;
using BitXor = OnLongs<Bitwise<bitwise_xor_function, std::bit_xor<>>, true>;

// Operators without a fast path.
template <BinaryFunction Function, bool Commutative = false> struct Called {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && (!Commutative || ordered(A, B))) static Next run(Frame* f, Next op) {
        return detour<general<Function, A, B>>(f, op);
    }
};

struct BitNot {
    template <Kind A>
    requires(taken(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* a = operand1<A>(f, op);
        // Anything but an integer, be it a double, a reference or an undefined variable, is left
        // to general(). The fast path turns 5 into -6.
        if (VORN_UNLIKELY(a->tag_word != VVAL_LONG)) return detour<general<A>>(f, op);
        result(f, op)->set_long(~a->num);
        return op + 1;
    }
    template <Kind A> static VORN_COLD Next general(Frame* f, Next op) {
        vval* a = operand1<A>(f, op);
        bitwise_not_function(result(f, op), defined<A>(f, a, op->op1));
        free_operand<A>(a);
        return resume_after(f);
    }
};

} // namespace

// The classes behind an operator are further choices for the Then parameter of its run(), so they
// can be listed only where run() has one. New rows belong above the empty last entry.
const vm_entry vm_arithmetic[] = {
    instruction<VORN_ADD, Arithmetic<Plus>, ThenAssign, ThenSend, ThenReturn>(),
    instruction<VORN_SUB, Arithmetic<Minus>, ThenAssign, ThenSend, ThenReturn>(),
    instruction<VORN_MUL, Arithmetic<Times>, ThenAssign>(),
    instruction<VORN_DIV, Divide, ThenAssign>(),
    instruction<VORN_MOD, OnLongs<Remainder>, ThenAssign, ThenGoOn, ThenDecide>(),
    instruction<VORN_POW, Called<pow_function>>(),
    instruction<VORN_SL, OnLongs<ShiftLeft>>(),
    instruction<VORN_SR, OnLongs<ShiftRight>>(),
    instruction<VORN_BW_OR, BitOr>(),
    instruction<VORN_BW_AND, BitAnd, ThenAssign, ThenGoOn, ThenDecide>(),
    instruction<VORN_BW_XOR, BitXor>(),
    instruction<VORN_BOOL_XOR, Called<boolean_xor_function, true>>(),
    instruction<VORN_BW_NOT, BitNot>(),
    variant<ADD_LONG_NO_OVERFLOW, TypedArithmetic<Plus, Known::LongNoOverflow>>(),
    variant<ADD_LONG, TypedArithmetic<Plus, Known::Long>>(),
    variant<ADD_DOUBLE, TypedArithmetic<Plus, Known::Double>>(),
    variant<SUB_LONG_NO_OVERFLOW, TypedArithmetic<Minus, Known::LongNoOverflow>>(),
    variant<SUB_LONG, TypedArithmetic<Minus, Known::Long>>(),
    variant<SUB_DOUBLE, TypedArithmetic<Minus, Known::Double>>(),
    variant<MUL_LONG_NO_OVERFLOW, TypedArithmetic<Times, Known::LongNoOverflow>>(),
    variant<MUL_LONG, TypedArithmetic<Times, Known::Long>>(),
    variant<MUL_DOUBLE, TypedArithmetic<Times, Known::Double>>(),
    {},
};
