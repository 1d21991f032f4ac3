// The table of handlers, and which of them an instruction gets.
#include "dispatch.h"

#include "vorn.h"
#include "vorn_generators.h"

namespace {

struct first_slots {
    uint32_t first[VORN_OPCODE_COUNT];
    uint32_t total;
};
constexpr first_slots layout = [] {
    first_slots l{};
    for (int opcode = 0; opcode < VORN_OPCODE_COUNT; ++opcode) {
        l.first[opcode] = l.total;
        l.total += vm_slot_count(vm_rules.rules[opcode]);
    }
    return l;
}();
static_assert(layout.total == VM_GENERIC_SLOTS);

vm_slot slots[VM_SLOTS];

// Opcodes with a handler of an extension's run as VORN_USER_OPCODE.
uint8_t mapped_opcode[256];
vorn_user_opcode_handler user_handlers[256];

vorn_array slot_of_address; // built when somebody first asks

uint32_t kind_digit(uint8_t type) {
    switch (type) {
    case OPERAND_CONST: return static_cast<uint32_t>(Kind::Const);
    case OPERAND_TMP: return static_cast<uint32_t>(Kind::Tmp);
    case OPERAND_VAR: return static_cast<uint32_t>(Kind::Var);
    case OPERAND_CV: return static_cast<uint32_t>(Kind::Cv);
    default: return static_cast<uint32_t>(Kind::None);
    }
}

uint32_t slot_number(uint32_t first, uint32_t rules, const vorn_op* op) {
    uint32_t n = 0;
    if (rules & RULE_OP1) n = kind_digit(op->op1_type);
    if (rules & RULE_OP2) n = n * 5 + kind_digit(op->op2_type);
    if (rules & RULE_DATA) n = n * 5 + kind_digit(op[1].op1_type);
    else if (rules & RULE_RESULT) n = n * 2 + result_used(op);
    else if (rules & RULE_QUICK) n = n * 2 + (op->op2 <= 12);
    else if (rules & RULE_BRANCH) n = n * 3 + (op[1].opcode == VORN_JMPZ ? 1 : op[1].opcode == VORN_JMPNZ ? 2 : 0);
    else if (rules & RULE_FORM)
        n = n * 3 + (op->extended_value == VORN_ASSIGN_DIM ? 1 : op->extended_value == VORN_ASSIGN_OBJ ? 2 : 0);
    else if (rules & RULE_ISSET) n = n * 2 + (op->extended_value & 1);
    return first + n;
}

uint32_t generic_slot(uint8_t opcode, const vorn_op* op) {
    if (opcode >= VORN_OPCODE_COUNT) return VM_NO_HANDLER_SLOT;
    return slot_number(layout.first[opcode], vm_rules.rules[opcode], op);
}

// The first slot of the pair that these two instructions make, or 0.
uint32_t pair_with_next(const vorn_op* op) {
    struct pair {
        uint8_t first, second;
        uint16_t slot;
    };
    static constexpr pair pairs[] = {
        {VORN_ADD, VORN_ASSIGN, ADD_ASSIGN},
        {VORN_SUB, VORN_ASSIGN, SUB_ASSIGN},
        {VORN_MUL, VORN_ASSIGN, MUL_ASSIGN},
        {VORN_MOD, VORN_ASSIGN, MOD_ASSIGN},
        {VORN_FETCH_DIM_R, VORN_ASSIGN, FETCH_DIM_R_ASSIGN},
        {VORN_FETCH_OBJ_R, VORN_ASSIGN, FETCH_OBJ_R_ASSIGN},
        {VORN_FETCH_DIM_R, VORN_JMPZ, FETCH_DIM_R_JMPZ},
        {VORN_FETCH_DIM_R, VORN_JMPNZ, FETCH_DIM_R_JMPNZ},
        {VORN_FETCH_DIM_R, VORN_JMPZ_EX, FETCH_DIM_R_JMPZ_EX},
        {VORN_FETCH_DIM_R, VORN_JMPNZ_EX, FETCH_DIM_R_JMPNZ_EX},
        {VORN_BW_AND, VORN_JMPZ, BW_AND_JMPZ},
        {VORN_POST_INC, VORN_FREE, POST_INC_FREE},
        {VORN_POST_DEC, VORN_FREE, POST_DEC_FREE},
    };
    const vorn_op* next = op + 1;
    for (const pair& p : pairs) {
        if (p.first != op->opcode || p.second != next->opcode) continue;
        bool assigns = next->opcode == VORN_ASSIGN, takes_result;
        if (assigns) takes_result = next->op2_type == op->result_type && next->op2 == op->result;
        else takes_result = next->op1_type == op->result_type && next->op1 == op->result;
        if (!takes_result || mapped_opcode[next->opcode] != next->opcode) return 0; // an extension's handler runs alone
        if (assigns && (next->op1_type != OPERAND_CV || result_used(next))) return 0;
        return p.slot;
    }
    return 0;
}

void order_operands(vorn_op* op) {
    if (op->op1_type < op->op2_type) {
        std::swap(op->op1, op->op2);
        std::swap(op->op1_type, op->op2_type);
    }
}

uint32_t slot_of_handler(const void* handler) {
    if (!slot_of_address.data) {
        vorn_hash_init(&slot_of_address, VM_SLOTS, nullptr, true);
        for (uint32_t i = 0; i < VM_SLOTS; ++i) {
            vval number;
            number.set_long(i);
            vorn_hash_index_add(&slot_of_address, reinterpret_cast<uintptr_t>(slots[i].handler), &number);
        }
    }
    vval* found = vorn_hash_index_find(&slot_of_address, reinterpret_cast<uintptr_t>(handler));
    return found ? static_cast<uint32_t>(found->num) : uint32_t{VM_NO_HANDLER_SLOT};
}

const void* address(uint32_t slot) { return reinterpret_cast<const void*>(slots[slot].handler); }

// The variant for operands of known types, or 0. Information words: bit t is set when the value may have tag t.
uint32_t variant_for(const vorn_op* op, uint32_t op1_info, uint32_t op2_info, uint32_t res_info) {
    constexpr uint32_t only_long = 1 << VVAL_LONG, only_double = 1 << VVAL_DOUBLE;
    bool both_const = op->op1_type == OPERAND_CONST && op->op2_type == OPERAND_CONST;
    bool longs = !both_const && op1_info == only_long && op2_info == only_long;
    bool doubles = !both_const && op1_info == only_double && op2_info == only_double;
    bool plain_const = op->op1_type == OPERAND_CONST && !operand<Kind::Const>(nullptr, op, op->op1)->is_counted();
    auto arithmetic = [&](uint32_t no_overflow) -> uint32_t { // the three variants lie 25 slots apart
        if (longs) return res_info == only_long ? no_overflow : no_overflow + 25;
        return doubles ? no_overflow + 50 : 0;
    };
    auto comparison = [&](uint32_t on_longs) -> uint32_t { return longs ? on_longs : doubles ? on_longs + 75 : 0; };
    auto increment = [&](uint32_t no_overflow, uint32_t apart) -> uint32_t {
        if (op1_info == only_long) return res_info == only_long ? no_overflow : no_overflow + apart;
        return op1_info == (only_long | only_double) ? no_overflow + 2 * apart : 0;
    };
    switch (op->opcode) {
    case VORN_ADD: return arithmetic(ADD_LONG_NO_OVERFLOW);
    case VORN_SUB: return arithmetic(SUB_LONG_NO_OVERFLOW);
    case VORN_MUL: return arithmetic(MUL_LONG_NO_OVERFLOW);
    case VORN_IS_EQUAL: return comparison(IS_EQUAL_LONG);
    case VORN_IS_NOT_EQUAL: return comparison(IS_NOT_EQUAL_LONG);
    case VORN_IS_SMALLER: return comparison(IS_SMALLER_LONG);
    case VORN_IS_SMALLER_OR_EQUAL: return comparison(IS_SMALLER_OR_EQUAL_LONG);
    case VORN_PRE_INC: return increment(PRE_INC_LONG_NO_OVERFLOW, 2);
    case VORN_PRE_DEC: return increment(PRE_DEC_LONG_NO_OVERFLOW, 2);
    case VORN_POST_INC: return increment(POST_INC_LONG_NO_OVERFLOW, 1);
    case VORN_POST_DEC: return increment(POST_DEC_LONG_NO_OVERFLOW, 1);
    case VORN_QM_ASSIGN:
        if (op1_info == only_double) return QM_ASSIGN_DOUBLE;
        return (op->op1_type == OPERAND_CONST ? plain_const : !(op1_info & 0x3c1)) ? QM_ASSIGN_NOT_COUNTED : 0;
    case VORN_FETCH_DIM_R: return !(op2_info & 0x7c3) && !both_const ? FETCH_DIM_R_INDEX : 0;
    case VORN_SEND_VAL: return plain_const ? SEND_VAL_SIMPLE : 0;
    case VORN_SEND_VAL_EX: return op->op2 <= 12 && plain_const ? SEND_VAL_EX_SIMPLE : 0;
    case VORN_SEND_VAR: return !(op1_info & 0x401) ? SEND_VAR_SIMPLE : 0;
    case VORN_SEND_VAR_EX: return op->op2 <= 12 && !(op1_info & 0x401) ? SEND_VAR_EX_SIMPLE : 0;
    case VORN_FE_FETCH_R:
        return op->op2_type == OPERAND_CV && (op1_info & 0x7ff) == 1 << VVAL_ARRAY ? FE_FETCH_R_SIMPLE : 0;
    case VORN_JMP: return static_cast<int32_t>(op->op1) > 0 ? JMP_FORWARD : 0;
    default: return 0;
    }
}

void install(const vm_entry* family) {
    if (!family) return;
    for (; family->slots; ++family) {
        uint32_t first = family->code < VORN_OPCODE_COUNT ? layout.first[family->code] : family->code;
        std::memcpy(&slots[first], family->slots, family->count * sizeof(vm_slot));
    }
}

} // namespace

Next no_handler(Frame* f, Next op) {
    f->opline = op;
    vorn_error_noreturn(E_ERROR, "Invalid opcode %d/%d/%d.", op->opcode, op->op1_type, op->op2_type);
}

// ---- VORN_USER_OPCODE: an extension's handler runs first and says how to go on ----

struct UserOpcode {
    static constexpr bool switches_frame = true;
    static Next run(Frame* f, Next op) {
        f->opline = op;
        int action = user_handlers[op->opcode](f);
        op = f->opline;
        switch (action) {
        case VORN_USER_OPCODE_CONTINUE:
        case VORN_USER_OPCODE_LEAVE: return op;
        case VORN_USER_OPCODE_RETURN:
            if (f->has(FRAME_GENERATOR)) {
                vorn_generator_close(reinterpret_cast<vorn_generator*>(f->return_value), true);
                return &vm_halt_op;
            }
            return vm_leave(f);
        case VORN_USER_OPCODE_ENTER: {
            Frame* entered = executor_globals.current_execute_data;
            return poll(entered, entered->opline);
        }
        case VORN_USER_OPCODE_DISPATCH: return slots[generic_slot(op->opcode, op)].step(f, op);
        default: return slots[generic_slot(static_cast<uint8_t>(action), op)].step(f, op);
        }
    }
};
const vm_entry vm_user_opcode[] = {instruction<VORN_USER_OPCODE, UserOpcode>(), {}};

extern "C" {

void vorn_vm_setup() {
    constexpr vm_slot none = make_slot<no_handler, false>();
    for (vm_slot& slot : slots) slot = none;
#define VM_INSTALL(name) install(vm_##name);
    VM_FAMILIES(VM_INSTALL)
#undef VM_INSTALL
    install(vm_user_opcode);
    for (int i = 0; i < 256; ++i) mapped_opcode[i] = static_cast<uint8_t>(i);
    execute_ex(nullptr);
}

void vorn_vm_teardown() {}
int vorn_vm_kind() { return 4; }

void vorn_vm_set_opcode_handler(vorn_op* op) {
    uint8_t opcode = mapped_opcode[op->opcode];
    if (op->opcode < VORN_OPCODE_COUNT && vm_rules.rules[op->opcode] & RULE_COMMUTATIVE) order_operands(op);
    uint32_t pair = opcode == op->opcode ? pair_with_next(op) : 0;
    op->handler = address(pair ? slot_number(pair, vm_variant_rules(pair), op) : generic_slot(opcode, op));
}

void vorn_vm_set_opcode_handler_ex(vorn_op* op, uint32_t op1_info, uint32_t op2_info, uint32_t res_info) {
    uint32_t chosen = mapped_opcode[op->opcode] == op->opcode ? variant_for(op, op1_info, op2_info, res_info) : 0;
    if (!chosen) return vorn_vm_set_opcode_handler(op);
    uint32_t rules = vm_variant_rules(chosen);
    if ((rules | vm_rules.rules[op->opcode]) & RULE_COMMUTATIVE) order_operands(op);
    op->handler = address(slot_number(chosen, rules, op));
}

int vorn_vm_call_opcode_handler(vorn_execute_data* frame) {
    Next next = slots[generic_slot(mapped_opcode[frame->opline->opcode], frame->opline)].step(frame, frame->opline);
    if (next == &vm_halt_op) return -1;
    Frame* now = executor_globals.current_execute_data;
    if (next != &vm_switch_op) now->opline = next;
    if (now == frame) return 0;
    return now->prev_execute_data == frame ? 1 : 2;
}

int vorn_set_user_opcode_handler(uint8_t opcode, vorn_user_opcode_handler handler) {
    if (opcode == VORN_USER_OPCODE) return FAILURE;
    mapped_opcode[opcode] = handler ? uint8_t{VORN_USER_OPCODE} : opcode;
    user_handlers[opcode] = handler;
    return SUCCESS;
}

vorn_user_opcode_handler vorn_get_user_opcode_handler(uint8_t opcode) { return user_handlers[opcode]; }

void vorn_serialize_opcode_handler(vorn_op* op) {
    op->handler = reinterpret_cast<const void*>(static_cast<uintptr_t>(slot_of_handler(op->handler)));
}
void vorn_deserialize_opcode_handler(vorn_op* op) { op->handler = address(reinterpret_cast<uintptr_t>(op->handler)); }
const void* vorn_get_opcode_handler_func(const vorn_op* op) {
    uint32_t slot = slot_of_handler(op->handler);
    if (slot >= VM_FIRST_PAIR) slot = generic_slot(op->opcode, op); // one instruction
    return reinterpret_cast<const void*>(slots[slot].step);
}
const vorn_op* vorn_get_halt_op() { return &vm_halt_op; }

#define VM_NAME(number, name, flags) #name,
static const char* const opcode_names[] = {VORN_OPCODES(VM_NAME)};
#undef VM_NAME
#define VM_FLAGS(number, name, flags) flags,
static const uint32_t opcode_flags[] = {VORN_OPCODES(VM_FLAGS)};
#undef VM_FLAGS
const char* vorn_get_opcode_name(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT ? opcode_names[opcode] : nullptr; }
uint32_t vorn_get_opcode_flags(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT ? opcode_flags[opcode] : 0; }

vval* vorn_get_vval_ptr(const vorn_op* op, int kind, uint32_t field, vorn_execute_data* frame, vval** release) {
    *release = nullptr;
    switch (kind) {
    case OPERAND_CONST: return operand<Kind::Const>(frame, op, field);
    case OPERAND_TMP:
    case OPERAND_VAR: return *release = frame->slot(field);
    case OPERAND_CV: return frame->slot(field);
    default: return nullptr;
    }
}
vval* vorn_get_compiled_variable_value(vorn_execute_data* frame, uint32_t offset) { return frame->slot(offset); }
}
