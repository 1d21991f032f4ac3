// How instructions are written, and how a written instruction becomes the handlers in its slots.
//
// An instruction is a struct with a static template `run`, one for all operand kinds, that does the work and returns
// the instruction to run next:
//
//     struct Spaceship {
//         template <Kind A, Kind B> requires(A != Kind::None && B != Kind::None)
//         static VORN_INLINE Next run(Frame* f, Next op) { … return op + 1; }
//     };
//
// The template parameters of a body are the digits of its slot: operand kinds first, then an int where the opcode has
// another rule (see vm_rules). What the constraint excludes becomes "no handler". A family lists its instructions in
// one array:
//
//     const vm_entry vm_compare[] = {instruction<VORN_SPACESHIP, Spaceship>(), …, {}};
//
// Fast paths call nothing, so that they need not save a register. Everything slow is a function of its own
// (VORN_NOINLINE, or VORN_COLD if it is rare as well) that they reach by `return detour<slow>(f, op)`. It finds
// f->opline at its instruction, and ends with `return resume_after(f)`, since an exception redirects the frame's
// opline.
//
// Instructions that make a value can do the work of the one that takes it, too: see follow.h.
#pragma once

#include <array>
#include <span>

#include "Vorn/base/vorn_operators.h"
#include "vorn_globals.h"
#include "vorn_opcodes.h"

// Optimised builds jump from handler to handler; the others call one after another from execute_ex.
#ifndef VM_TAIL_CALLS
#ifdef NDEBUG
#define VM_TAIL_CALLS 1
#else
#define VM_TAIL_CALLS 0
#endif
#endif

using Frame = vorn_execute_data;
using Next = const vorn_op*;

// The digits that operand kinds have in slot numbers. Temporaries and variables share a body, as Tmp, unless the
// instruction says `static constexpr bool distinct = true`.
enum class Kind : uint8_t { Const = 0, Tmp = 1, Var = 2, None = 3, Cv = 4 };

inline constexpr bool is_tmpvar(Kind k) { return k == Kind::Tmp || k == Kind::Var; }

template <Kind K> VORN_INLINE vval* operand(Frame* f, Next op, uint32_t field) {
    static_assert(K != Kind::None);
    if constexpr (K == Kind::Const)
        return reinterpret_cast<vval*>(reinterpret_cast<char*>(const_cast<vorn_op*>(op)) + static_cast<int32_t>(field));
    else return f->slot(field);
}
template <Kind K> VORN_INLINE vval* operand1(Frame* f, Next op) { return operand<K>(f, op, op->op1); }
template <Kind K> VORN_INLINE vval* operand2(Frame* f, Next op) { return operand<K>(f, op, op->op2); }
VORN_INLINE vval* result(Frame* f, Next op) { return f->slot(op->result); }
VORN_INLINE bool result_used(Next op) { return op->result_type != OPERAND_UNUSED; }

// Notice "Undefined variable: …"; gives the shared null cell.
VORN_COLD vval* report_undefined_variable(Frame* f, uint32_t offset);

// The instruction's own words in the run-time cache.
VORN_INLINE void** cache_at(Frame* f, uint32_t offset) {
    return reinterpret_cast<void**>(reinterpret_cast<char*>(f->run_time_cache) + offset);
}

// For reading on a slow path: an undefined variable is reported and reads as null.
template <Kind K> VORN_INLINE vval* defined(Frame* f, vval* value, uint32_t field) {
    if constexpr (K == Kind::Cv)
        if (VORN_UNLIKELY(value->is_undef())) return report_undefined_variable(f, field);
    return value;
}

// Both operands so, the first one reported first. The report about the second may take the first one's value away.
template <Kind A, Kind B> VORN_INLINE std::array<vval*, 2> defined_operands(Frame* f, Next op) {
    vval *a = defined<A>(f, operand1<A>(f, op), op->op1), *b = operand2<B>(f, op);
    if (B == Kind::Cv && VORN_UNLIKELY(b->is_undef())) {
        b = report_undefined_variable(f, op->op2);
        if (a->is_undef()) a = b;
    }
    return {a, b};
}

// Is the operand a value as it stands: neither undefined nor a reference?
template <Kind K> VORN_INLINE bool is_plain(const vval* operand) {
    if constexpr (K == Kind::Cv) return static_cast<uint8_t>(operand->tag - 1) < VVAL_REFERENCE - 1;
    else return K != Kind::Var || !operand->is_reference();
}

// Two numbers that aren't both integers, as doubles. False: one is no number.
VORN_INLINE bool vm_see_doubles(const vval* a, const vval* b, double* x, double* y) {
    auto see = [](const vval* value, double* number) {
        if (VORN_LIKELY(value->is_double())) *number = value->dbl;
        else if (value->is_long()) *number = static_cast<double>(value->num);
        else return false;
        return true;
    };
    return see(a, x) && see(b, y);
}

// Temporaries belong to the instruction that reads them.
template <Kind K> VORN_INLINE void free_operand(vval* value) {
    if constexpr (is_tmpvar(K)) vval_release_nogc(value);
}

// The same on a fast path. False, with nothing done, for the last holder.
VORN_INLINE bool vm_drop_temporary(vval* value) {
    if (!value->is_counted()) return true;
    if (VORN_UNLIKELY(value->counted->refcount == 1)) return false;
    --value->counted->refcount;
    return true;
}

// Drops a holder where that takes no call: it isn't the last one, and the cycle collector needn't hear of it.
VORN_INLINE bool vm_drop_quietly(vorn_refcounted* record) {
    if (VORN_UNLIKELY(record->refcount == 1 || gc_new_root(record))) return false;
    --record->refcount;
    return true;
}

// The cell, as a reference. What is undefined, or the mark of a failed fetch, becomes null.
VORN_INLINE vval* vm_as_reference(vval* cell) {
    if (cell->is_reference()) return cell;
    if (cell->is_undef() || cell->is_error()) cell->set_null();
    vval_make_reference(cell);
    return cell;
}

using Step = Next (*)(Frame*, Next);
#if VM_TAIL_CALLS
using Handler = void (*)(Frame*, Next);
#ifdef __clang__
#define VM_TAIL [[clang::musttail]]
#else
#define VM_TAIL
#endif

VORN_INLINE Handler handler_of(Next op) { return reinterpret_cast<Handler>(const_cast<void*>(op->handler)); }

template <auto Body> void thread(Frame* f, Next op) {
    op = Body(f, op);
    VM_TAIL return handler_of(op)(f, op);
}
// For instructions that change frames.
template <auto Body> void thread_switching(Frame* f, Next op) {
    op = Body(f, op);
    f = executor_globals.current_execute_data;
    VM_TAIL return handler_of(op)(f, op);
}
// Runs one instruction for a caller outside of the chain of handlers.
template <auto Body> VORN_COLD Next step(Frame* f, Next op) { return Body(f, op); }
#else
using Handler = Step;
template <auto Body> Next thread(Frame* f, Next op) { return Body(f, op); }
template <auto Body> Next thread_switching(Frame* f, Next op) { return Body(f, op); }
template <auto Body> constexpr Step step = thread<Body>;
#endif

// A body can't jump to its slow part, as the handler around it has to go on afterwards; and one that calls saves
// registers on every run. So it gives one of these as the next instruction, whose handler makes the call.
struct vm_detour {
    Handler handler;
    Step slow;
    uint32_t unused[3];
    uint8_t opcode;
};
static_assert(sizeof(vm_detour) == sizeof(vorn_op) && offsetof(vm_detour, opcode) == offsetof(vorn_op, opcode));
inline constexpr uint8_t VM_DETOUR = 252;

template <Step Slow> VORN_INLINE Next vm_take_detour(Frame* f, Next) { return Slow(f, f->opline); }
template <Step Slow> constexpr vm_detour vm_detour_to = {thread_switching<vm_take_detour<Slow>>, Slow, {}, VM_DETOUR};

// Goes on with Slow(f, op); f is the current frame.
template <Step Slow> VORN_INLINE Next detour(Frame* f, Next op) {
    f->opline = op;
    return reinterpret_cast<Next>(&vm_detour_to<Slow>);
}

VORN_INLINE Next jump_target(Next op, uint32_t offset) {
    return reinterpret_cast<Next>(reinterpret_cast<const char*>(op) + static_cast<int32_t>(offset));
}

// Goes on where the frame says: behind its opline, or at it.
VORN_INLINE Next resume_after(Frame* f) { return f->opline + 1; }
VORN_INLINE Next resume_at(Frame* f) { return f->opline; }

// Ends this run of the executor.
extern vorn_op vm_halt_op;

VORN_COLD Next vm_interrupt(Frame* f, Next next);

// Leaves a frame as a return does: releases its variables and what it holds, makes the caller current (or ends this
// run) and gives the instruction behind the call, or the exception trampoline.
Next vm_leave(Frame* f);
// An exception is pending and f goes on: redirects it to the exception trampoline and gives that.
VORN_COLD Next vm_rethrow(Frame* f);
// An interrupt has thrown between two instructions: unwinds from before the second, and gives where to go on.
VORN_COLD Next vm_throw_before(Frame* f, Next op);

// Every taken jump and every call polls the interrupt flag. No handler loops, so none needs to read it as volatile,
// which would take two instructions more.
VORN_INLINE Next poll(Frame* f, Next next) {
    return VORN_UNLIKELY(const_cast<bool&>(executor_globals.vm_interrupt)) ? detour<vm_interrupt>(f, next) : next;
}
VORN_INLINE Next jump(Frame* f, Next op, uint32_t offset) { return poll(f, jump_target(op, offset)); }

// A comparison that was decided without a call does the conditional jump behind it at once and writes no result.
VORN_INLINE Next branch_on(Frame* f, Next op, bool truth) {
    Next next = op + 1;
    if (next->opcode == VORN_JMPZ) return truth ? op + 2 : jump(f, next, next->op2);
    if (next->opcode == VORN_JMPNZ) return truth ? jump(f, next, next->op2) : op + 2;
    result(f, op)->set_bool(truth);
    return next;
}

// Slot rules: how the slot of an instruction follows from its fields.

enum vm_rule : uint32_t {
    RULE_OP1 = 0x10000,     // ×5: kind of operand 1
    RULE_OP2 = 0x20000,     // ×5: kind of operand 2
    RULE_DATA = 0x40000,    // ×5: kind of the next instruction's operand 1
    RULE_RESULT = 0x80000,  // ×2: the result is used
    RULE_QUICK = 0x100000,  // ×2: argument number up to 12
    RULE_BRANCH = 0x200000, // ×3: followed by JMPZ (1) or JMPNZ (2)
    RULE_FORM = 0x400000,   // ×3: extended value names ASSIGN_DIM (1) or ASSIGN_OBJ (2)
    RULE_COMMUTATIVE = 0x800000,
    RULE_ISSET = 0x1000000, // ×2: bit 0 of the extended value
    RULE_EXTRA = RULE_DATA | RULE_RESULT | RULE_QUICK | RULE_BRANCH | RULE_FORM | RULE_ISSET,
};

inline constexpr uint32_t vm_extra_digits(uint32_t rules) {
    if (rules & RULE_DATA) return 5;
    if (rules & (RULE_BRANCH | RULE_FORM)) return 3;
    return rules & RULE_EXTRA ? 2 : 1;
}
inline constexpr uint32_t vm_slot_count(uint32_t rules) {
    return (rules & RULE_OP1 ? 5 : 1) * (rules & RULE_OP2 ? 5 : 1) * vm_extra_digits(rules);
}

struct vm_rule_table {
    uint32_t rules[VORN_OPCODE_COUNT];

    constexpr void set(uint32_t rule, std::initializer_list<vorn_opcode> opcodes) {
        for (vorn_opcode opcode : opcodes) rules[opcode] |= rule;
    }
};

// clang-format off
inline constexpr vm_rule_table vm_rules = [] {
    vm_rule_table t{}; // opcodes that are not named have one slot
    t.set(RULE_OP1, {VORN_BW_NOT,        VORN_BOOL_NOT,      VORN_CAST,          VORN_QM_ASSIGN,
                     VORN_POST_INC,      VORN_POST_DEC,      VORN_ECHO,          VORN_JMPZ,
                     VORN_JMPNZ,         VORN_JMPZNZ,        VORN_JMPZ_EX,       VORN_JMPNZ_EX,
                     VORN_MAKE_REF,      VORN_BOOL,          VORN_RETURN,        VORN_SEND_VAL,
                     VORN_SEND_REF,      VORN_NEW,           VORN_INCLUDE_OR_EVAL, VORN_UNSET_VAR,
                     VORN_FE_RESET_R,    VORN_EXIT,          VORN_FETCH_R,       VORN_FETCH_W,
                     VORN_FETCH_RW,      VORN_FETCH_IS,      VORN_FETCH_FUNC_ARG, VORN_FETCH_UNSET,
                     VORN_THROW,         VORN_CLONE,         VORN_RETURN_BY_REF, VORN_ISSET_ISEMPTY_VAR,
                     VORN_SEND_VAR,      VORN_SEND_USER,     VORN_STRLEN,        VORN_TYPE_CHECK,
                     VORN_VERIFY_RETURN_TYPE, VORN_FE_RESET_RW, VORN_YIELD_FROM, VORN_JMP_SET,
                     VORN_GENERATOR_RETURN, VORN_COALESCE,   VORN_FETCH_CLASS_CONSTANT, VORN_SWITCH_LONG,
                     VORN_SWITCH_STRING, VORN_IN_ARRAY,      VORN_COUNT,         VORN_GET_CLASS,
                     VORN_GET_TYPE,      VORN_FUNC_GET_ARGS, VORN_PRE_INC,       VORN_PRE_DEC,
                     VORN_SEND_VAR_EX,   VORN_SEND_VAL_EX});
    t.set(RULE_OP2, {VORN_CASE, VORN_ROPE_INIT, VORN_ROPE_ADD, VORN_ROPE_END, VORN_FETCH_CLASS, VORN_INIT_USER_CALL,
                     VORN_INIT_DYNAMIC_CALL, VORN_FETCH_LIST_W});
    t.set(RULE_OP1 | RULE_OP2,
          {VORN_ADD,           VORN_SUB,          VORN_DIV,           VORN_MOD,          VORN_SL,
           VORN_SR,            VORN_CONCAT,       VORN_IS_SMALLER,    VORN_IS_SMALLER_OR_EQUAL, VORN_ASSIGN_REF,
           VORN_FAST_CONCAT,   VORN_INIT_ARRAY,   VORN_ADD_ARRAY_ELEMENT, VORN_UNSET_DIM, VORN_UNSET_OBJ,
           VORN_FETCH_DIM_R,   VORN_FETCH_OBJ_R,  VORN_FETCH_DIM_W,   VORN_FETCH_OBJ_W,  VORN_FETCH_DIM_RW,
           VORN_FETCH_OBJ_RW,  VORN_FETCH_DIM_IS, VORN_FETCH_OBJ_IS,  VORN_FETCH_DIM_FUNC_ARG, VORN_FETCH_OBJ_FUNC_ARG,
           VORN_FETCH_DIM_UNSET, VORN_FETCH_OBJ_UNSET, VORN_FETCH_LIST_R, VORN_INIT_METHOD_CALL,
           VORN_INIT_STATIC_METHOD_CALL, VORN_ISSET_ISEMPTY_DIM_OBJ, VORN_PRE_INC_OBJ, VORN_PRE_DEC_OBJ,
           VORN_POST_INC_OBJ,  VORN_POST_DEC_OBJ, VORN_INSTANCEOF,    VORN_ISSET_ISEMPTY_PROP_OBJ, VORN_YIELD,
           VORN_POW,           VORN_SPACESHIP,    VORN_FETCH_STATIC_PROP_R, VORN_FETCH_STATIC_PROP_W,
           VORN_FETCH_STATIC_PROP_RW, VORN_FETCH_STATIC_PROP_IS, VORN_FETCH_STATIC_PROP_FUNC_ARG,
           VORN_FETCH_STATIC_PROP_UNSET, VORN_UNSET_STATIC_PROP, VORN_ISSET_ISEMPTY_STATIC_PROP,
           VORN_ASSIGN_OBJ,    VORN_ASSIGN_DIM,   VORN_ASSIGN});
    t.set(RULE_OP1 | RULE_OP2 | RULE_COMMUTATIVE, {VORN_MUL, VORN_BW_OR, VORN_BW_AND, VORN_BW_XOR, VORN_BOOL_XOR,
                                                   VORN_IS_IDENTICAL, VORN_IS_NOT_IDENTICAL, VORN_IS_EQUAL,
                                                   VORN_IS_NOT_EQUAL});
    t.set(RULE_OP1 | RULE_OP2 | RULE_FORM,
          {VORN_ASSIGN_ADD, VORN_ASSIGN_SUB, VORN_ASSIGN_MUL, VORN_ASSIGN_DIV, VORN_ASSIGN_MOD, VORN_ASSIGN_SL,
           VORN_ASSIGN_SR, VORN_ASSIGN_CONCAT, VORN_ASSIGN_BW_OR, VORN_ASSIGN_BW_AND, VORN_ASSIGN_BW_XOR,
           VORN_ASSIGN_POW});
    t.set(RULE_DATA, {VORN_ASSIGN_OBJ, VORN_ASSIGN_DIM});
    t.set(RULE_RESULT, {VORN_ASSIGN, VORN_PRE_INC, VORN_PRE_DEC, VORN_DO_FCALL, VORN_DO_ICALL, VORN_DO_UCALL,
                        VORN_DO_FCALL_BY_NAME});
    t.set(RULE_QUICK, {VORN_SEND_VAR_EX, VORN_SEND_VAL_EX, VORN_SEND_VAR_NO_REF_EX, VORN_CHECK_FUNC_ARG});
    t.set(RULE_ISSET, {VORN_ISSET_ISEMPTY_CV});
    return t;
}();
// clang-format on

inline constexpr uint16_t VM_GENERIC_SLOTS = 3027; // of all opcodes together

// Variants for operands whose types are known beforehand; only vorn_vm_set_opcode_handler_ex chooses them.
// Each value is the variant's first slot: they lie behind those of the opcodes.
enum vm_variant : uint16_t {
    JMP_FORWARD = VM_GENERIC_SLOTS + 0,
    ADD_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 1,
    ADD_LONG = VM_GENERIC_SLOTS + 26,
    ADD_DOUBLE = VM_GENERIC_SLOTS + 51,
    SUB_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 76,
    SUB_LONG = VM_GENERIC_SLOTS + 101,
    SUB_DOUBLE = VM_GENERIC_SLOTS + 126,
    MUL_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 151,
    MUL_LONG = VM_GENERIC_SLOTS + 176,
    MUL_DOUBLE = VM_GENERIC_SLOTS + 201,
    IS_EQUAL_LONG = VM_GENERIC_SLOTS + 226,
    IS_EQUAL_DOUBLE = VM_GENERIC_SLOTS + 301,
    IS_NOT_EQUAL_LONG = VM_GENERIC_SLOTS + 376,
    IS_NOT_EQUAL_DOUBLE = VM_GENERIC_SLOTS + 451,
    IS_SMALLER_LONG = VM_GENERIC_SLOTS + 526,
    IS_SMALLER_DOUBLE = VM_GENERIC_SLOTS + 601,
    IS_SMALLER_OR_EQUAL_LONG = VM_GENERIC_SLOTS + 676,
    IS_SMALLER_OR_EQUAL_DOUBLE = VM_GENERIC_SLOTS + 751,
    PRE_INC_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 826,
    PRE_INC_LONG = VM_GENERIC_SLOTS + 828,
    PRE_INC_NUMBER = VM_GENERIC_SLOTS + 830,
    PRE_DEC_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 832,
    PRE_DEC_LONG = VM_GENERIC_SLOTS + 834,
    PRE_DEC_NUMBER = VM_GENERIC_SLOTS + 836,
    POST_INC_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 838,
    POST_INC_LONG = VM_GENERIC_SLOTS + 839,
    POST_INC_NUMBER = VM_GENERIC_SLOTS + 840,
    POST_DEC_LONG_NO_OVERFLOW = VM_GENERIC_SLOTS + 841,
    POST_DEC_LONG = VM_GENERIC_SLOTS + 842,
    POST_DEC_NUMBER = VM_GENERIC_SLOTS + 843,
    QM_ASSIGN_DOUBLE = VM_GENERIC_SLOTS + 844,
    QM_ASSIGN_NOT_COUNTED = VM_GENERIC_SLOTS + 849,
    FETCH_DIM_R_INDEX = VM_GENERIC_SLOTS + 854,
    SEND_VAR_SIMPLE = VM_GENERIC_SLOTS + 879,
    SEND_VAR_EX_SIMPLE = VM_GENERIC_SLOTS + 884,
    SEND_VAL_SIMPLE = VM_GENERIC_SLOTS + 889,
    SEND_VAL_EX_SIMPLE = VM_GENERIC_SLOTS + 890,
    FE_FETCH_R_SIMPLE = VM_GENERIC_SLOTS + 891,
    VM_NO_HANDLER_SLOT = VM_GENERIC_SLOTS + 893,
};

inline constexpr uint32_t vm_variant_rules(uint32_t v) {
    constexpr uint32_t both = RULE_OP1 | RULE_OP2;
    if (v < ADD_LONG_NO_OVERFLOW) return 0;
    if (v < SUB_LONG_NO_OVERFLOW) return both | RULE_COMMUTATIVE;
    if (v < MUL_LONG_NO_OVERFLOW) return both;
    if (v < IS_EQUAL_LONG) return both | RULE_COMMUTATIVE;
    if (v < IS_SMALLER_LONG) return both | RULE_BRANCH | RULE_COMMUTATIVE;
    if (v < PRE_INC_LONG_NO_OVERFLOW) return both | RULE_BRANCH;
    if (v < POST_INC_LONG_NO_OVERFLOW) return RULE_RESULT;
    if (v < QM_ASSIGN_DOUBLE) return 0;
    if (v < FETCH_DIM_R_INDEX) return RULE_OP1;
    if (v < SEND_VAR_SIMPLE) return both;
    if (v < SEND_VAL_SIMPLE) return RULE_OP1;
    return v == FE_FETCH_R_SIMPLE ? uint32_t{RULE_RESULT} : 0;
}

struct vm_slot {
    Handler handler;
    Step step; // null where the handler serves several instructions
};

Next no_handler(Frame* f, Next op); // the body for combinations that the compiler never makes

template <class Op> constexpr Kind vm_kind(uint32_t digit) {
    Kind kind = static_cast<Kind>(digit);
    constexpr bool is_distinct = requires { Op::distinct; };
    return kind == Kind::Var && !is_distinct ? Kind::Tmp : kind;
}

// Then is a follower, or nothing.
template <class Op, auto Body, class... Then> constexpr vm_slot vm_slot_with() {
    vm_slot slot{};
    if constexpr (requires { Op::switches_frame; }) slot.handler = thread_switching<Body>;
    else slot.handler = thread<Body>;
    if constexpr (sizeof...(Then) == 0) slot.step = step<Body>;
    return slot;
}
inline constexpr vm_slot vm_no_slot = {thread<no_handler>, no_handler};

template <class Op, class... Then> struct vm_slot_maker {
    template <auto... Digit> static constexpr vm_slot with() {
        if constexpr (requires(Frame * f, Next op) { Op::template run<Digit..., Then...>(f, op); })
            return vm_slot_with<Op, Op::template run<Digit..., Then...>, Then...>();
        else return sizeof...(Then) ? vm_slot{} : vm_no_slot;
    }
    template <uint32_t Rules, uint32_t N> static constexpr vm_slot make() {
        constexpr int extra = N % vm_extra_digits(Rules);
        constexpr uint32_t kinds = N / vm_extra_digits(Rules);
        constexpr Kind last = vm_kind<Op>(kinds % 5), first = vm_kind<Op>(kinds / 5);
        constexpr uint32_t both = RULE_OP1 | RULE_OP2;
        if constexpr ((Rules & both) == both && (Rules & RULE_EXTRA)) return with<first, last, extra>();
        else if constexpr ((Rules & both) == both) return with<first, last>();
        else if constexpr ((Rules & both) && (Rules & RULE_EXTRA)) return with<last, extra>();
        else if constexpr (Rules & both) return with<last>();
        else if constexpr (Rules & RULE_EXTRA) return with<extra>();
        else if constexpr (sizeof...(Then) > 0) return with<>();
        else return vm_slot_with<Op, static_cast<Step>(Op::run)>();
    }
    template <uint32_t Rules, size_t... N> static constexpr auto make_all(std::index_sequence<N...>) {
        return std::array{make<Rules, N>()...};
    }
};
template <uint32_t Rules, class Op, class... Then>
inline constexpr auto vm_slots_of =
    vm_slot_maker<Op, Then...>::template make_all<Rules>(std::make_index_sequence<vm_slot_count(Rules)>());

// The handlers of an instruction together with one kind of follower; a null handler for operands that have none.
struct vm_follower {
    bool (*fits)(Next op);
    const vm_slot* slots;
};
template <uint32_t Rules, class Op, class... Then>
inline constexpr std::array<vm_follower, sizeof...(Then)> vm_followers_of = {
    vm_follower{Then::fits, vm_slots_of<Rules, Op, Then>.data()}...};

// A row of a family: the opcode, or the first slot of a variant, and its handlers. An empty row ends the family.
struct vm_entry {
    uint16_t code;
    uint16_t count;
    const vm_slot* slots;
    std::span<const vm_follower> followers; // the first that fits is taken
};
template <vorn_opcode Opcode, class Op, class... Then> constexpr vm_entry instruction() {
    constexpr uint32_t rules = vm_rules.rules[Opcode];
    return {Opcode, vm_slot_count(rules), vm_slots_of<rules, Op>.data(), vm_followers_of<rules, Op, Then...>};
}
template <uint16_t Variant, class Op> constexpr vm_entry variant() {
    constexpr uint32_t rules = vm_variant_rules(Variant);
    return {Variant, vm_slot_count(rules), vm_slots_of<rules, Op>.data()};
}

// The families, one for each file of instructions.
// clang-format off
#define VM_FAMILIES(X)                                                                                                 \
    X(arithmetic) X(compare) X(increment) X(branch) X(assign) X(element) X(element_write) X(array) X(compound)         \
    X(property) X(property_write) X(static_property) X(call) X(callee) X(argument) X(types) X(unwind) X(generator)     \
    X(variable) X(rope) X(iterate) X(class_lookup) X(constant) X(declare) X(include) X(cast) X(clone) X(reporting)     \
    X(extension) X(user_opcode)
// clang-format on
#define VM_DECLARE_FAMILY(name) extern const vm_entry vm_##name[];
VM_FAMILIES(VM_DECLARE_FAMILY)
#undef VM_DECLARE_FAMILY
