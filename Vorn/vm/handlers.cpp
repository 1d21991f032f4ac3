// The table of handlers, and which of them an instruction gets.
#include "follow.h"

#include "Vorn/objects/vorn_generators.h"
#include "Vorn/runtime/vorn.h"

namespace {

constexpr auto first_slots = [] { // of each opcode, and behind the last one
    std::array<uint32_t, VORN_OPCODE_COUNT + 1> first{};
    for (int opcode = 0; opcode < VORN_OPCODE_COUNT; ++opcode)
        first[opcode + 1] = first[opcode] + vm_slot_count(vm_rules.rules[opcode]);
    return first;
}();
// Extensions know handlers by their slots' numbers, so these are part of the interface. A new opcode goes behind the
// last one, and VORN_OPCODE_COUNT grows by one. VM_GENERIC_SLOTS grows by its slots, which moves the variants on, and a
// new VORN_EXTENSION_API_NO keeps out the extensions that were built for the old numbers.
static_assert(first_slots.back() == VM_GENERIC_SLOTS,
              "an opcode was added, removed or has other operands: see the comment above");

#define VM_FAMILY(name) vm_##name,
constexpr const vm_entry* families[] = {VM_FAMILIES(VM_FAMILY)};
#undef VM_FAMILY

const vm_entry* entry_of[256]; // by opcode; null: it has no handler

// Opcodes with a handler of an extension's run as VORN_USER_OPCODE.
vorn_user_opcode_handler user_handlers[256];
int user_handler_count;

uint8_t mapped(uint8_t opcode) { return user_handlers[opcode] ? uint8_t{VORN_USER_OPCODE} : opcode; }

template <class Visit> void each_entry(Visit visit) {
    for (const vm_entry* entry : families)
        for (; entry->slots; ++entry) visit(*entry);
}

uint32_t kind_digit(uint8_t type) {
    switch (type) {
    case OPERAND_CONST: return static_cast<uint32_t>(Kind::Const);
    case OPERAND_TMP: return static_cast<uint32_t>(Kind::Tmp);
    case OPERAND_VAR: return static_cast<uint32_t>(Kind::Var);
    case OPERAND_CV: return static_cast<uint32_t>(Kind::Cv);
    default: return static_cast<uint32_t>(Kind::None);
    }
}

// Which of its opcode's or variant's slots an instruction has.
uint32_t slot_index(uint32_t rules, const vorn_op* op) {
    uint32_t n = 0;
    if (rules & RULE_OP1) n = kind_digit(op->op1_type);
    if (rules & RULE_OP2) n = n * 5 + kind_digit(op->op2_type);
    if (rules & RULE_DATA) n = n * 5 + kind_digit(op[1].op1_type);
    else if (rules & RULE_RESULT) n = n * 2 + result_used(op);
    else if (rules & RULE_QUICK) n = n * 2 + (op->op2 <= VORN_QUICK_ARGS);
    else if (rules & RULE_BRANCH) n = n * 3 + (op[1].opcode == VORN_JMPZ ? 1 : op[1].opcode == VORN_JMPNZ ? 2 : 0);
    else if (rules & RULE_FORM)
        n = n * 3 + (op->extended_value == VORN_ASSIGN_DIM ? 1 : op->extended_value == VORN_ASSIGN_OBJ ? 2 : 0);
    else if (rules & RULE_ISSET) n = n * 2 + (op->extended_value & 1);
    return n;
}

const vm_slot& generic_slot(uint8_t opcode, const vorn_op* op) {
    const vm_entry* entry = entry_of[opcode];
    return entry ? entry->slots[slot_index(vm_rules.rules[opcode], op)] : vm_no_slot;
}

// The slot that runs the instruction together with those behind it, or null.
const vm_slot* slot_with_follower(const vorn_op* op) {
    if (!entry_of[op->opcode]) return nullptr;
    for (const vm_follower& follower : entry_of[op->opcode]->followers) {
        if (!follower.fits(op)) continue;
        const vm_slot* slot = follower.slots + slot_index(vm_rules.rules[op->opcode], op);
        if (slot->handler) return slot;
    }
    return nullptr;
}

void set_handler(vorn_op* op, const vm_slot& slot) { op->handler = reinterpret_cast<const void*>(slot.handler); }

void order_operands(vorn_op* op) {
    if (op->op1_type < op->op2_type) {
        std::swap(op->op1, op->op2);
        std::swap(op->op1_type, op->op2_type);
    }
}

// Slots by their numbers: only extensions ask, so the tables are made then.

// Slots with followers lie behind the no-handler slot; nobody outside knows their numbers.
struct numbering {
    vorn_array slots;   // by number
    vorn_array numbers; // by handler: its first slot

    numbering() {
        vorn_hash_init(&slots, 0, nullptr, true);
        vorn_hash_init(&numbers, 0, nullptr, true);
        uint32_t end = VM_NO_HANDLER_SLOT + 1;
        each_entry([&](const vm_entry& entry) {
            add(entry.code < VORN_OPCODE_COUNT ? first_slots[entry.code] : entry.code, entry.slots, entry.count);
            for (const vm_follower& follower : entry.followers)
                add(std::exchange(end, end + entry.count), follower.slots, entry.count);
        });
        for (uint32_t number = 0; number < end; ++number) {
            vval value;
            value.set_long(number);
            vorn_hash_index_add(&numbers, reinterpret_cast<uintptr_t>(slot(number).handler), &value);
        }
    }
    void add(uint32_t first, const vm_slot* row, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) {
            vval value;
            value.set_ptr(const_cast<vm_slot*>(row + i));
            if (row[i].handler) vorn_hash_index_add(&slots, first + i, &value);
        }
    }

    const vm_slot& slot(uintptr_t number) const {
        const vval* found = vorn_hash_index_find(&slots, number);
        return found ? *static_cast<const vm_slot*>(found->ptr) : vm_no_slot;
    }
    uintptr_t number_of(const void* handler) const {
        const vval* found = vorn_hash_index_find(&numbers, reinterpret_cast<uintptr_t>(handler));
        return found ? found->num : int64_t{VM_NO_HANDLER_SLOT};
    }
};

const numbering& numbered() {
    static const numbering tables;
    return tables;
}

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
    case VORN_SEND_VAL_EX: return op->op2 <= VORN_QUICK_ARGS && plain_const ? SEND_VAL_EX_SIMPLE : 0;
    case VORN_SEND_VAR: return !(op1_info & 0x401) ? SEND_VAR_SIMPLE : 0;
    case VORN_SEND_VAR_EX: return op->op2 <= VORN_QUICK_ARGS && !(op1_info & 0x401) ? SEND_VAR_EX_SIMPLE : 0;
    case VORN_FE_FETCH_R:
        return op->op2_type == OPERAND_CV && (op1_info & 0x7ff) == 1 << VVAL_ARRAY ? FE_FETCH_R_SIMPLE : 0;
    case VORN_JMP: return static_cast<int32_t>(op->op1) > 0 ? JMP_FORWARD : 0;
    default: return 0;
    }
}

} // namespace

Next no_handler(Frame* f, Next op) {
    f->opline = op;
    vorn_error_noreturn(E_ERROR, "Invalid opcode %d/%d/%d.", op->opcode, op->op1_type, op->op2_type);
}

// VORN_USER_OPCODE: an extension's handler runs first and says how to go on.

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
        case VORN_USER_OPCODE_DISPATCH: return generic_slot(op->opcode, op).step(f, op);
        default: return generic_slot(static_cast<uint8_t>(action), op).step(f, op);
        }
    }
};
const vm_entry vm_user_opcode[] = {instruction<VORN_USER_OPCODE, UserOpcode>(), {}};

extern "C" {

void vorn_vm_setup() {
    each_entry([](const vm_entry& entry) {
        if (entry.code < VORN_OPCODE_COUNT) entry_of[entry.code] = &entry;
    });
    execute_ex(nullptr);
}

void vorn_vm_teardown() {}
int vorn_vm_kind() { return 4; }

void vorn_vm_set_opcode_handler(vorn_op* op) {
    if (op->opcode < VORN_OPCODE_COUNT && vm_rules.rules[op->opcode] & RULE_COMMUTATIVE) order_operands(op);
    set_handler(op, generic_slot(mapped(op->opcode), op));
}

void vorn_vm_set_opcode_handler_ex(vorn_op* op, uint32_t op1_info, uint32_t op2_info, uint32_t res_info) {
    uint32_t chosen = user_handlers[op->opcode] ? 0 : variant_for(op, op1_info, op2_info, res_info);
    if (!chosen) return vorn_vm_set_opcode_handler(op);
    uint32_t rules = vm_variant_rules(chosen);
    if ((rules | vm_rules.rules[op->opcode]) & RULE_COMMUTATIVE) order_operands(op);
    set_handler(op, numbered().slot(chosen + slot_index(rules, op)));
}

void vorn_vm_set_handlers(vorn_op_array* code) {
    for (vorn_op* op = code->opcodes + code->op_count; op != code->opcodes;) { // followers are looked at first
        vorn_vm_set_opcode_handler(--op);
        if (user_handler_count) continue; // an extension wants to see instructions one by one
        vm_note_decision(op);
        if (const vm_slot* slot = slot_with_follower(op)) set_handler(op, *slot);
    }
}

int vorn_vm_call_opcode_handler(vorn_execute_data* frame) {
    Next next = generic_slot(mapped(frame->opline->opcode), frame->opline).step(frame, frame->opline);
    Frame* now;
    while (now = executor_globals.current_execute_data, next->opcode == VM_DETOUR)
        next = reinterpret_cast<const vm_detour*>(next)->slow(now, now->opline);
    if (next == &vm_halt_op) return -1;
    now->opline = next;
    if (now == frame) return 0;
    return now->prev_execute_data == frame ? 1 : 2;
}

int vorn_set_user_opcode_handler(uint8_t opcode, vorn_user_opcode_handler handler) {
    if (opcode == VORN_USER_OPCODE) return FAILURE;
    user_handler_count += (handler != nullptr) - (user_handlers[opcode] != nullptr);
    user_handlers[opcode] = handler;
    return SUCCESS;
}

vorn_user_opcode_handler vorn_get_user_opcode_handler(uint8_t opcode) { return user_handlers[opcode]; }

void vorn_serialize_opcode_handler(vorn_op* op) {
    op->handler = reinterpret_cast<const void*>(numbered().number_of(op->handler));
}
void vorn_deserialize_opcode_handler(vorn_op* op) {
    set_handler(op, numbered().slot(reinterpret_cast<uintptr_t>(op->handler)));
}
const void* vorn_get_opcode_handler_func(const vorn_op* op) {
    Step step = numbered().slot(numbered().number_of(op->handler)).step;
    return reinterpret_cast<const void*>(step ? step : generic_slot(op->opcode, op).step);
}
const vorn_op* vorn_get_halt_op() { return &vm_halt_op; }

#define VM_NAME(number, name, flags) #name,
static const char* const opcode_names[] = {VORN_OPCODES(VM_NAME)};
#undef VM_NAME
#define VM_FLAGS(number, name, flags) flags,
static const uint32_t opcode_flags[] = {VORN_OPCODES(VM_FLAGS)};
#undef VM_FLAGS
static_assert(std::size(opcode_names) == VORN_OPCODE_COUNT, "VORN_OPCODE_COUNT isn't the number of opcodes");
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
