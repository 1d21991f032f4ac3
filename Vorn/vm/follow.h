// One handler for an instruction and those that take its value.
//
// Most values go straight into a variable, an argument, a condition or a return. A fast path that has made one hands it
// to its follower, a last template parameter, which does that without the temporary and without another dispatch:
//
//     template <Kind A, Kind B, class Then = Alone> static VORN_INLINE Next run(Frame* f, Next op) {
//         …
//         return Then::take(f, op, sum);
//     }
//     … instruction<VORN_ADD, Add, ThenAssign, ThenSend>() …
//
// A follower's `fits` looks at the finished code. The instructions stay as they are and keep handlers of their own:
// jumps may lead to them, slow parts go on with them, and so does a follower that meets anything but its common case.
#pragma once

#include "assign.h"
#include "call.h"

// What is handed over: a number, a truth value, a string, or the value in a cell, which is no reference.

template <bool Owned> struct vm_cell_value { // owned: its holder moves along
    const vval* cell;
};
using Borrowed = vm_cell_value<false>;
struct Interned {
    vorn_string* text;
};

VORN_INLINE void vm_put(vval* to, int64_t number) { to->set_long(number); }
VORN_INLINE void vm_put(vval* to, double number) { to->set_double(number); }
VORN_INLINE void vm_put(vval* to, bool truth) { to->set_bool(truth); }
VORN_INLINE void vm_put(vval* to, Borrowed value) { vval_copy(to, value.cell); }
VORN_INLINE void vm_put(vval* to, Interned value) { to->set_interned(value.text); }
VORN_INLINE void vm_put(vval* to, vm_cell_value<true> value) { vval_move(to, value.cell); }

// The truth of a value, where a look tells it. Undefined variables and references take more.
VORN_INLINE bool vm_see_truth(const vval* value, bool* truth) {
    if (value->tag == VVAL_TRUE) *truth = true;
    else if (VORN_LIKELY(value->tag == VVAL_FALSE || value->tag == VVAL_NULL)) *truth = false;
    else if (value->is_long()) *truth = value->num != 0;
    else if (value->is_string() && value->str->len > 1) *truth = true;
    else if (value->is_object() && value->obj->handlers == &std_object_handlers) *truth = true;
    else return false;
    return true;
}

// A condition with `!`, `&&` and `||` is a chain of instructions that test a truth value and pass it on. The extended
// value of each says where the chain ends for a true and for a false operand, or is 0 when somebody wants the value.

struct vm_decision {
    static constexpr ptrdiff_t unit = 8; // of the distances, in bytes: what an address computation can scale by
    int16_t on_false, on_true;
};
VORN_INLINE Next vm_end_of_decision(Next op, bool truth) {
    const auto* decision = reinterpret_cast<const vm_decision*>(&op->extended_value);
    ptrdiff_t distance = truth ? decision->on_true : decision->on_false;
    return reinterpret_cast<Next>(reinterpret_cast<const char*>(op) + distance * vm_decision::unit);
}

// Works it out from those of the instructions behind it. One that tests no truth value is left alone.
void vm_note_decision(vorn_op* op);
inline bool vm_has_decision(Next op) { return vorn_tests_truth(op->opcode) && op->extended_value; }

VORN_INLINE Next vm_decide(Frame* f, Next op, bool truth) {
    if (!truth) return poll(f, vm_end_of_decision(op, false));
    asm volatile(""); // a branch, which the processor runs ahead of, not a conditional move, which it waits for
    return poll(f, vm_end_of_decision(op, true));
}

// Is the first operand of `taker` what `maker` made?
inline bool vm_takes_result(Next taker, Next maker) {
    return maker->result_type & OPERAND_TMPVAR && taker->op1_type & OPERAND_TMPVAR && taker->op1 == maker->result;
}

// None: the value goes into the result.
struct Alone {
    template <class Value> static VORN_INLINE Next take(Frame* f, Next op, Value value) {
        vm_put(result(f, op), value);
        return op + 1;
    }
    static VORN_INLINE Next take(Frame* f, Next op, bool truth) { return branch_on(f, op, truth); }
};

template <class Then> constexpr bool is_alone = std::is_same_v<Then, Alone>;

// Nobody wants the value.
struct ThenFree {
    static bool fits(Next op) { return op[1].opcode == VORN_FREE && vm_takes_result(op + 1, op); }
    static VORN_INLINE Next take(Frame*, Next op, int64_t) { return op + 2; }
};

// `$variable = …;`
struct ThenAssign {
    static bool fits(Next op);
    template <class Value> static VORN_INLINE Next take(Frame* f, Next op, Value value) {
        vval* variable = f->slot(op[1].op1);
        // A variable that is given a number has had one, as a rule.
        bool is_free = std::is_arithmetic_v<Value> ? !variable->is_counted() : vm_make_way(variable);
        if (VORN_UNLIKELY(!is_free)) return Alone::take(f, op, value);
        vm_put(variable, value);
        return op + 2;
    }
};

// An argument of a function that takes none by reference.
struct ThenSend {
    static bool fits(Next op);
    template <class Value> static VORN_INLINE Next take(Frame* f, Next op, Value value) {
        Frame* call = f->call;
        if (VORN_UNLIKELY(vorn_has_quick_reference_arg(call->func))) return Alone::take(f, op, value);
        vm_put(call->slot(op[1].result), value);
        return op + 2;
    }
};

// `return …;`, also from a branch of `?:`.
struct ThenReturn {
    static bool fits(Next op);
    template <class Value> static VORN_INLINE Next take(Frame* f, Next op, Value value) {
        if (VORN_UNLIKELY(!f->return_value)) return Alone::take(f, op, value);
        vm_put(f->return_value, value);
        return detour<vm_end_call>(f, op);
    }
};

// A condition. Most go on behind their jump when they hold, and then nothing has to wait for a distance to be read.
template <bool GoesOn> struct ThenTest {
    static bool fits(Next op) {
        if (!vm_has_decision(op + 1) || !vm_takes_result(op + 1, op)) return false;
        return !GoesOn || vm_end_of_decision(op + 1, true) == op + 2;
    }
    static VORN_INLINE Next take(Frame* f, Next op, bool truth) {
        return GoesOn && truth ? op + 2 : vm_decide(f, op + 1, truth);
    }
    static VORN_INLINE Next take(Frame* f, Next op, int64_t number) { return take(f, op, number != 0); }
    static VORN_INLINE Next take(Frame* f, Next op, Interned value) { return Alone::take(f, op, value); }
    static VORN_INLINE Next take(Frame* f, Next op, Borrowed value) {
        bool truth;
        return VORN_LIKELY(vm_see_truth(value.cell, &truth)) ? take(f, op, truth) : Alone::take(f, op, value);
    }
};
using ThenGoOn = ThenTest<true>;
using ThenDecide = ThenTest<false>;
