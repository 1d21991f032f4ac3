// Arithmetic, bitwise and boolean operators.
#include "dispatch.h"

#include "vorn_exceptions.h"

namespace {

using BinaryFunction = int (*)(vval* result, vval* op1, vval* op2);

// The slow part of every operator: undefined variables are reported, the operator's function does the rest.
template <BinaryFunction Function, Kind A, Kind B> VM_COLD Next general(Frame* f, Next op) {
    f->opline = op;
    vval* a = defined<A>(f, operand1<A>(f, op), op->op1);
    vval* b = defined<B>(f, operand2<B>(f, op), op->op2);
    Function(result(f, op), a, b);
    free_operand<A>(operand1<A>(f, op));
    free_operand<B>(operand2<B>(f, op));
    return resume_after(f);
}

constexpr bool taken(Kind k) { return k != Kind::None; }
// Commutative opcodes come with their operands in order, the higher kind first.
constexpr bool ordered(Kind a, Kind b) {
    auto rank = [](Kind k) { return k == Kind::Const ? 0 : k == Kind::Cv ? 2 : 1; };
    return rank(a) >= rank(b);
}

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

template <class O> VM_INLINE void on_longs(vval* r, int64_t a, int64_t b) {
    int64_t n; // not the result cell's: it may be an operand
    if (VORN_LIKELY(!O::overflow(a, b, &n))) r->set_long(n);
    else r->set_double(O::on_doubles(static_cast<double>(a), static_cast<double>(b)));
}

// Integers and doubles in any mix; overflow gives the double of the exact operation.
template <class O> struct Arithmetic {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && (!O::commutative || ordered(A, B))) static VM_INLINE Next run(Frame* f, Next op) {
        return compute<A, B>(f, op, result(f, op), op + 1);
    }
    template <Kind A, Kind B> static VM_INLINE Next compute(Frame* f, Next op, vval* r, Next next) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_LIKELY(a->tag_word == VVAL_LONG)) {
            if (VORN_LIKELY(b->tag_word == VVAL_LONG)) {
                on_longs<O>(r, a->num, b->num);
                return next;
            }
            if (b->tag_word == VVAL_DOUBLE) {
                r->set_double(O::on_doubles(static_cast<double>(a->num), b->dbl));
                return next;
            }
        } else if (a->tag_word == VVAL_DOUBLE) {
            if (VORN_LIKELY(b->tag_word == VVAL_DOUBLE)) {
                r->set_double(O::on_doubles(a->dbl, b->dbl));
                return next;
            }
            if (b->tag_word == VVAL_LONG) {
                r->set_double(O::on_doubles(a->dbl, static_cast<double>(b->num)));
                return next;
            }
        }
        return general<O::function, A, B>(f, op);
    }
};

// The same where the result is assigned to a variable: it goes there at once.
template <class O> struct ArithmeticAssign {
    template <Kind A, Kind B>
    requires requires(Frame* f, Next op) { Arithmetic<O>::template run<A, B>(f, op); }
    static VM_INLINE Next run(Frame* f, Next op) {
        vval* variable = f->slot(op[1].op1);
        if (VORN_UNLIKELY(variable->is_counted())) return general<O::function, A, B>(f, op);
        return Arithmetic<O>::template compute<A, B>(f, op, variable, op + 2);
    }
};

// Variants without type tests.
enum class Known { LongNoOverflow, Long, Double };
template <class O, Known T> struct TypedArithmetic {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && A != Kind::Const) static VM_INLINE Next run(Frame* f, Next op) {
        return compute<A, B>(f, op);
    }
    template <Kind A, Kind B>
    requires(A == Kind::Const && taken(B) && B != Kind::Const && std::is_same_v<O, Minus>) static VM_INLINE Next
        run(Frame* f, Next op) {
        return compute<A, B>(f, op);
    }

    template <Kind A, Kind B> static VM_INLINE Next compute(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op), *r = result(f, op);
        if constexpr (T == Known::Double) r->set_double(O::on_doubles(a->dbl, b->dbl));
        else if constexpr (T == Known::Long) on_longs<O>(r, a->num, b->num);
        else {
            int64_t n;
            O::overflow(a->num, b->num, &n);
            r->set_long(n);
        }
        return op + 1;
    }
};

struct Mod {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B)) static VM_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_LIKELY(a->tag_word == VVAL_LONG && b->tag_word == VVAL_LONG)) {
            if (VORN_UNLIKELY(b->num == 0)) return by_zero(f, op);
            result(f, op)->set_long(b->num == -1 ? 0 : a->num % b->num); // the smallest integer by -1 would trap
            return op + 1;
        }
        return general<mod_function, A, B>(f, op);
    }
    static VM_COLD Next by_zero(Frame* f, Next op) {
        f->opline = op;
        vorn_throw_exception_ex(vorn_ce_division_by_zero_error, 0, "Modulo by zero");
        result(f, op)->set_undef();
        return resume_at(f);
    }
};

// Operators on two integers that need no more than a condition.
template <BinaryFunction Function, auto Compute, bool Shift, bool Commutative> struct OnLongs {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && (!Commutative || ordered(A, B))) static VM_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_LIKELY(a->tag_word == VVAL_LONG && b->tag_word == VVAL_LONG) &&
            (!Shift || VORN_LIKELY(static_cast<uint64_t>(b->num) < 64))) {
            result(f, op)->set_long(Compute(a->num, b->num));
            return op + 1;
        }
        return general<Function, A, B>(f, op);
    }
};
constexpr auto shift_left = [](int64_t a, int64_t b) { return static_cast<int64_t>(static_cast<uint64_t>(a) << b); };
constexpr auto shift_right = [](int64_t a, int64_t b) { return a >> b; };
constexpr auto bits_or = [](int64_t a, int64_t b) { return a | b; };
constexpr auto bits_and = [](int64_t a, int64_t b) { return a & b; };
constexpr auto bits_xor = [](int64_t a, int64_t b) { return a ^ b; };

// Operators without a fast path.
template <BinaryFunction Function, bool Commutative = false> struct Called {
    template <Kind A, Kind B>
    requires(taken(A) && taken(B) && (!Commutative || ordered(A, B))) static Next run(Frame* f, Next op) {
        return general<Function, A, B>(f, op);
    }
};

struct BitNot {
    template <Kind A>
    requires(taken(A)) static VM_INLINE Next run(Frame* f, Next op) {
        vval* a = operand1<A>(f, op);
        if (VORN_UNLIKELY(a->tag_word != VVAL_LONG)) return general<A>(f, op);
        result(f, op)->set_long(~a->num);
        return op + 1;
    }
    template <Kind A> static VM_COLD Next general(Frame* f, Next op) {
        f->opline = op;
        vval* a = operand1<A>(f, op);
        bitwise_not_function(result(f, op), defined<A>(f, a, op->op1));
        free_operand<A>(a);
        return resume_after(f);
    }
};

template <bool Negate> struct Bool {
    template <Kind A>
    requires(taken(A)) static VM_INLINE Next run(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *r = result(f, op);
        if (a->tag_word == VVAL_TRUE) {
            r->set_bool(!Negate);
            return op + 1;
        }
        if (VORN_LIKELY(a->tag_word < VVAL_TRUE)) {
            r->set_bool(Negate);
            if constexpr (A == Kind::Cv)
                if (VORN_UNLIKELY(a->is_undef())) return undefined(f, op);
            return op + 1;
        }
        return general<A>(f, op);
    }
    static VM_COLD Next undefined(Frame* f, Next op) {
        f->opline = op;
        report_undefined_variable(f, op->op1);
        return resume_after(f);
    }
    template <Kind A> static VM_SLOW Next general(Frame* f, Next op) {
        f->opline = op;
        vval* a = operand1<A>(f, op);
        bool truth = vorn_is_true(a);
        result(f, op)->set_bool(truth != Negate);
        free_operand<A>(a);
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_arithmetic[] = {
    instruction<VORN_ADD, Arithmetic<Plus>>(),
    instruction<VORN_SUB, Arithmetic<Minus>>(),
    instruction<VORN_MUL, Arithmetic<Times>>(),
    instruction<VORN_DIV, Called<div_function>>(),
    instruction<VORN_MOD, Mod>(),
    instruction<VORN_POW, Called<pow_function>>(),
    instruction<VORN_SL, OnLongs<shift_left_function, shift_left, true, false>>(),
    instruction<VORN_SR, OnLongs<shift_right_function, shift_right, true, false>>(),
    instruction<VORN_BW_OR, OnLongs<bitwise_or_function, bits_or, false, true>>(),
    instruction<VORN_BW_AND, OnLongs<bitwise_and_function, bits_and, false, true>>(),
    instruction<VORN_BW_XOR, OnLongs<bitwise_xor_function, bits_xor, false, true>>(),
    instruction<VORN_BOOL_XOR, Called<boolean_xor_function, true>>(),
    instruction<VORN_BW_NOT, BitNot>(),
    instruction<VORN_BOOL_NOT, Bool<true>>(),
    instruction<VORN_BOOL, Bool<false>>(),
    variant<ADD_LONG_NO_OVERFLOW, TypedArithmetic<Plus, Known::LongNoOverflow>>(),
    variant<ADD_LONG, TypedArithmetic<Plus, Known::Long>>(),
    variant<ADD_DOUBLE, TypedArithmetic<Plus, Known::Double>>(),
    variant<SUB_LONG_NO_OVERFLOW, TypedArithmetic<Minus, Known::LongNoOverflow>>(),
    variant<SUB_LONG, TypedArithmetic<Minus, Known::Long>>(),
    variant<SUB_DOUBLE, TypedArithmetic<Minus, Known::Double>>(),
    variant<MUL_LONG_NO_OVERFLOW, TypedArithmetic<Times, Known::LongNoOverflow>>(),
    variant<MUL_LONG, TypedArithmetic<Times, Known::Long>>(),
    variant<MUL_DOUBLE, TypedArithmetic<Times, Known::Double>>(),
    variant<ADD_ASSIGN, ArithmeticAssign<Plus>>(),
    variant<SUB_ASSIGN, ArithmeticAssign<Minus>>(),
    variant<MUL_ASSIGN, ArithmeticAssign<Times>>(),
    variant<MOD_ASSIGN, vm_pair<Mod, vm_then_assign>>(),
    variant<BW_AND_JMPZ, vm_pair<OnLongs<bitwise_and_function, bits_and, false, true>, vm_then_jump<false>>>(),
    {},
};
