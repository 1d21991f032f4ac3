// Writing the active op array: variables, literals, instructions, live ranges.
#include "Vorn/runtime/vorn_api.h"
#include "vorn_gen.h"

namespace {

constexpr int32_t array_step = 16;        // literals and variable names grow by so many
constexpr int32_t variables_to_scan = 32; // more of them get an index by name

vorn_op_array* active() { return compiler_globals.active_op_array; }

// The line is taken when the instruction is made, so a delayed instruction keeps that line and not
// the one current at the flush.
vorn_op new_instruction() {
    vorn_op op{};
    op.lineno = compiler_globals.vorn_lineno;
    return op;
}

} // namespace

static void index_variable(vorn_array* index, vorn_string* name, int32_t number) {
    vval value;
    value.set_long(number);
    vorn_hash_add(index, name, &value);
}

// Returns the offset of the variable, adding the name when it is new, so repeated lookups give the
// same offset. The op_array has to be the active one, since cv_size and cv_index belong to the
// context of the code being compiled.
uint32_t vorn_lookup_compiled_variable(vorn_op_array* op_array, vorn_string* name) {
    vorn_op_array_context& context = compiler_globals.context;
    uint64_t hash = vorn_string_hash(name);
    if (context.cv_index) {
        if (vval* found = vorn_hash_find(context.cv_index, name)) return vorn_cv_offset(found->num);
    } else {
        for (int32_t i = 0; i < op_array->cv_count; ++i) {
            vorn_string* known = op_array->cv_names[i];
            // The same pointer settles it at once. Otherwise the hashes filter, and the contents
            // still have to be compared because different names can share a hash.
            if (known == name || (known->h == hash && vorn_string_equal_content(known, name))) return vorn_cv_offset(i);
        }
    }

    // Counts rise when the room is there: a function is destroyed even when the memory limit has broken it off.
    int32_t number = op_array->cv_count;
    if (number >= context.cv_size)
        op_array->cv_names = erealloc_array(op_array->cv_names, context.cv_size += array_step);
    op_array->cv_names[op_array->cv_count++] = vorn_string_copy(name);
    if (context.cv_index) {
        index_variable(context.cv_index, name, number);
    } else if (op_array->cv_count == variables_to_scan) {
        // Built when the 32nd name has just been stored, so the loop includes it. Later names are
        // added one by one in the branch above.
        context.cv_index = vorn_new_array(2 * variables_to_scan);
        for (int32_t i = 0; i < op_array->cv_count; ++i) index_variable(context.cv_index, op_array->cv_names[i], i);
    }
    return vorn_cv_offset(number);
}

void vorn_intern_leaf(vval* value) {
    vorn_string_hash(value->str);
    value->set_string(vorn_new_interned_string(value->str));
}

// Takes over value and returns its index. Equal values are not merged, and the functions below
// depend on that: they add spellings of one name in a row and return the first index.
uint32_t vorn_literal_add(vorn_op_array* op_array, vval* value) {
    vorn_op_array_context& context = compiler_globals.context;
    int32_t number = op_array->literal_count;
    if (number >= context.literals_size)
        op_array->literals = erealloc_array(op_array->literals, context.literals_size += array_step);
    if (value->is_string()) vorn_intern_leaf(value);
    vval* literal = op_array->literals + op_array->literal_count++;
    vval_move(literal, value);
    literal->aux = 0;
    return number;
}

uint32_t vorn_literal_add_string(vorn_op_array* op_array, vorn_string* text) {
    vval value;
    value.set_string(text);
    return vorn_literal_add(op_array, &value);
}

void vorn_literal_delete(vorn_op_array* op_array, uint32_t index) {
    vval_release_nogc(&op_array->literals[index]);
    // Only the last entry can go without disturbing others. Of literals 0 to 4, deleting 4 leaves
    // four, while deleting 2 leaves an undefined entry so that 3 and 4 keep their indexes.
    if (static_cast<int32_t>(index) == op_array->literal_count - 1) --op_array->literal_count;
    else op_array->literals[index].set_undef();
}

// The lower-case spelling is found at the returned index plus one, so nothing may be added between
// the two.
uint32_t vorn_literal_add_name_pair(vorn_op_array* op_array, vorn_string* name) {
    uint32_t first = vorn_literal_add_string(op_array, vorn_string_copy(name));
    vorn_literal_add_string(op_array, vorn_string_tolower(name));
    return first;
}

// Without a backslash rfind returns npos, and adding 1 wraps to 0, which yields the whole name.
static std::string_view after_last_backslash(std::string_view name) { return name.substr(name.rfind('\\') + 1); }

static vorn_string* lower_case(std::string_view text) {
    vorn_string* lower = vorn_string_alloc(text.size());
    vorn_str_tolower_copy(lower->bytes, text.data(), text.size());
    return lower;
}

// For A\Foo the literals are A\Foo, a\foo and foo; a plain Foo gives just Foo and foo.
uint32_t vorn_literal_add_ns_function_name(vorn_op_array* op_array, vorn_string* name) {
    uint32_t first = vorn_literal_add_name_pair(op_array, name);
    std::string_view last = after_last_backslash(vorn_view(name));
    if (last.size() < name->len) vorn_literal_add_string(op_array, lower_case(last));
    return first;
}

// Ab\Cd gives Ab\Cd, ab\Cd and ab\cd, and when unqualified also Cd and cd. A name without a
// namespace gives Cd, Cd and cd, whatever the flag says.
uint32_t vorn_literal_add_constant_name(vorn_op_array* op_array, vorn_string* name, bool unqualified) {
    uint32_t first = vorn_literal_add_string(op_array, vorn_string_copy(name));
    std::string_view last = after_last_backslash(vorn_view(name));
    if (last.size() < name->len) {
        vorn_string* lower_namespace = vorn_string_init(vorn_view(name));
        // Lowers the part up to and including the last backslash, three bytes in Ab\Cd, and leaves
        // the constant's own name as it is.
        vorn_str_tolower(lower_namespace->bytes, name->len - last.size());
        vorn_literal_add_string(op_array, lower_namespace);
        vorn_literal_add_string(op_array, vorn_string_tolower(name));
        if (!unqualified) return first;
    }
    vorn_literal_add_string(op_array, vorn_string_init(last));
    vorn_literal_add_string(op_array, lower_case(last));
    return first;
}

void vorn_set_operand(uint32_t* field, uint8_t* type, const vnode* node) {
    *type = node->op_type;
    if (node->op_type == OPERAND_CONST) {
        // The literal table takes over the constant, so the node must not release it afterwards.
        vval constant = node->constant;
        *field = vorn_literal_add(active(), &constant);
    } else {
        *field = node->num;
    }
}

// May move the whole array, which makes pointers to earlier instructions invalid; keep instruction
// numbers across calls. The size grows fourfold, from 64 to 256 for instance, so it has to start
// above zero.
vorn_op* vorn_next_instruction(vorn_op_array* op_array) {
    uint32_t number = op_array->op_count++;
    if (number >= compiler_globals.context.opcodes_size) {
        compiler_globals.context.opcodes_size *= 4;
        op_array->opcodes = erealloc_array(op_array->opcodes, compiler_globals.context.opcodes_size);
    }
    op_array->opcodes[number] = new_instruction();
    return op_array->opcodes + number;
}

void vorn_make_result(vorn_op* op, vnode* result, uint8_t kind) {
    result->op_type = op->result_type = kind;
    result->num = op->result = vorn_new_temporary();
}

// The operands are read before the result is written, so result may be the same node as op1 or
// op2. The live range check needs the instruction in place with its operands set.
static vorn_op* emit(vnode* result, uint8_t kind, uint8_t opcode, const vnode* op1, const vnode* op2) {
    vorn_op* op = vorn_next_instruction(active());
    op->opcode = opcode;
    if (op1) vorn_set_op1(op, op1);
    if (op2) vorn_set_op2(op, op2);
    vorn_live_range_check(op);
    if (result) vorn_make_result(op, result, kind);
    return op;
}

vorn_op* vorn_emit_instruction(vnode* result, uint8_t opcode, const vnode* op1, const vnode* op2) {
    return emit(result, OPERAND_VAR, opcode, op1, op2);
}

vorn_op* vorn_emit_instruction_tmp(vnode* result, uint8_t opcode, const vnode* op1, const vnode* op2) {
    return emit(result, OPERAND_TMP, opcode, op1, op2);
}

// The instruction waits on a stack, yet its result number is assigned now, so that other
// instructions can already refer to it. The live range check is left to the flush, because it
// needs a position in the op array. The returned pointer should not be kept beyond the next push
// or flush.
vorn_op* vorn_delay_instruction(vnode* result, uint8_t opcode, const vnode* op1, const vnode* op2) {
    vorn_op op = new_instruction();
    op.opcode = opcode;
    if (op1) vorn_set_op1(&op, op1);
    if (op2) vorn_set_op2(&op, op2);
    if (result) vorn_make_result(&op, result, OPERAND_VAR);
    vorn_stack_push(&compiler_globals.delayed_oplines_stack, &op);
    return static_cast<vorn_op*>(vorn_stack_top(&compiler_globals.delayed_oplines_stack));
}

// Writes the instructions pushed since mark in the order they were pushed and returns the last, or
// null when there were none. Entries below mark stay on the stack.
vorn_op* vorn_flush_delayed_instructions(uint32_t mark) {
    vorn_stack& delayed = compiler_globals.delayed_oplines_stack;
    vorn_op* op = nullptr;
    for (int i = static_cast<int>(mark); i < vorn_stack_count(&delayed); ++i) {
        op = vorn_next_instruction(active());
        *op = static_cast<const vorn_op*>(vorn_stack_base(&delayed))[i];
        vorn_live_range_check(op);
    }
    delayed.top = static_cast<int>(mark);
    return op;
}

static void emit_bare(uint8_t opcode) { vorn_next_instruction(active())->opcode = opcode; }
void vorn_emit_ext_statement() { emit_bare(VORN_EXT_STMT); }
void vorn_emit_ext_call_begin() { emit_bare(VORN_EXT_FCALL_BEGIN); }
void vorn_emit_ext_call_end() { emit_bare(VORN_EXT_FCALL_END); }

static bool makes(const vorn_op* op, uint8_t type, uint32_t number) {
    if (op->result_type == type && op->result == number) return true;
    // A foreach has the key for its result.
    return (op->opcode == VORN_FE_FETCH_R || op->opcode == VORN_FE_FETCH_RW) && op->op2_type == type &&
           op->op2 == number;
}

// Some instructions carry on the value in their result, such as an array that grows, without defining it.
static bool extends_value(uint8_t opcode) { return opcode == VORN_ADD_ARRAY_ELEMENT || opcode == VORN_ROPE_ADD; }

static bool is_between_others(uint8_t opcode) {
    switch (opcode) {
    case VORN_NOP:
    case VORN_END_SILENCE:
    case VORN_EXT_STMT:
    case VORN_EXT_FCALL_BEGIN:
    case VORN_EXT_FCALL_END:
    case VORN_EXT_NOP:
    case VORN_TICKS: return true;
    default: return false;
    }
}

static void emit_free(const vnode* operand) { vorn_emit_instruction(nullptr, VORN_FREE, operand, nullptr); }

static void free_variable(vnode* operand) {
    vorn_op* const first = active()->opcodes;
    vorn_op* op = first + active()->op_count - 1;
    while (op > first &&
           (op->opcode == VORN_END_SILENCE || op->opcode == VORN_EXT_FCALL_END || op->opcode == VORN_OP_DATA))
        --op;
    // If the maker comes last, it is told to leave no result and no FREE is needed. A FETCH_THIS
    // without a result does nothing, so it becomes a NOP.
    if (makes(op, OPERAND_VAR, operand->num)) {
        op->result_type = OPERAND_UNUSED;
        if (op->opcode == VORN_FETCH_THIS) op->opcode = VORN_NOP;
        return;
    }
    // The maker lies further back. A list fetch that reads the variable calls for a FREE, and so
    // does an object made by NEW. Emitting may move the array, so op must not be used after it.
    for (; op >= first; --op) {
        bool is_list = op->opcode == VORN_FETCH_LIST_R || op->opcode == VORN_FETCH_LIST_W;
        if (is_list && op->op1_type == OPERAND_VAR && op->op1 == operand->num) return emit_free(operand);
        if (makes(op, OPERAND_VAR, operand->num)) {
            if (op->opcode == VORN_NEW) emit_free(operand);
            return;
        }
    }
}

void vorn_free_unused_result(vnode* operand) {
    switch (operand->op_type) {
    case OPERAND_TMP: {
        const vorn_op* op = active()->opcodes + active()->op_count - 1;
        while (op->opcode == VORN_END_SILENCE) --op;
        // These two results are plain booleans that own nothing, so they can be left without a
        // FREE.
        bool is_boolean = op->opcode == VORN_BOOL || op->opcode == VORN_BOOL_NOT;
        if (!is_boolean || !makes(op, OPERAND_TMP, operand->num)) emit_free(operand);
        return;
    }
    case OPERAND_VAR: return free_variable(operand);
    // This presumes that the constant has not been handed to the literal table, which would own
    // it.
    case OPERAND_CONST: return vval_release_nogc(&operand->constant);
    }
}

uint32_t vorn_live_range_open(vorn_op_array* op_array, uint32_t start) {
    uint32_t count = op_array->live_range_count++;
    // No capacity is stored. Counts 0, 1, 2 and 4 trigger growth to 1, 2, 4 and 8, while 3 finds
    // room.
    if (!(count & (count - 1))) // full: it holds a power of two
        op_array->live_ranges = erealloc_array(op_array->live_ranges, count ? size_t{2} * count : 1);
    op_array->live_ranges[count] = {0, start, 0};
    return count;
}

void vorn_live_range_close(vorn_op_array* op_array, uint32_t index, uint32_t end, vorn_live_kind kind,
                           uint32_t temporary) {
    vorn_live_range& range = op_array->live_ranges[index];
    // An empty range can be dropped only from the end of the list; further inside it stays, so
    // that the indexes of later ranges hold.
    if (range.start == end && static_cast<int32_t>(index) == op_array->live_range_count - 1) {
        --op_array->live_range_count;
    } else {
        range.end = end;
        range.var = temporary * sizeof(vval) | kind;
    }
}

static bool is_made_right_before(const vorn_op* reader, uint8_t type, uint32_t number) {
    const vorn_op* const first = active()->opcodes;
    for (const vorn_op* op = reader - 1; op >= first; --op) {
        // An instruction that extends the value gives false even when adjacent, because the value
        // has been alive since an earlier one.
        if (makes(op, type, number)) return !extends_value(op->opcode);
        if (op->opcode == VORN_OP_DATA) return op > first && makes(op - 1, type, number);
        if (!is_between_others(op->opcode)) return false;
    }
    return false;
}

// The call of the constructor that belongs to the NEW, or null when the reader comes first.
static const vorn_op* constructor_call(const vorn_op* made, const vorn_op* reader) {
    // Counts calls opened since the NEW. In NEW, INIT_FCALL, DO_ICALL, DO_FCALL the level goes 0,
    // 1, 0, and the last one is the constructor's. A nested NEW raises it too, and its own
    // DO_FCALL lowers it again.
    int level = 0;
    // The instruction right before the reader is left out: a constructor call there would give an
    // empty range.
    for (const vorn_op* op = made + 1; op + 1 < reader; ++op) {
        switch (op->opcode) {
        case VORN_INIT_FCALL_BY_NAME:
        case VORN_INIT_FCALL:
        case VORN_NEW:
        case VORN_INIT_NS_FCALL_BY_NAME:
        case VORN_INIT_METHOD_CALL:
        case VORN_INIT_STATIC_METHOD_CALL:
        case VORN_INIT_USER_CALL:
        case VORN_INIT_DYNAMIC_CALL: ++level; break;
        case VORN_DO_FCALL:
            if (level == 0) return op;
            [[fallthrough]];
        case VORN_DO_ICALL:
        case VORN_DO_UCALL:
        case VORN_DO_FCALL_BY_NAME: --level; break;
        }
    }
    return nullptr;
}

// Finds the instruction that defined the value and records a range from the one after it to the
// reader: made by 4 and read by 9 gives 5-9. Without a maker nothing is recorded.
static void cover(const vorn_op* reader, uint8_t type, uint32_t number) {
    if (is_made_right_before(reader, type, number)) return;

    const vorn_op* const first = active()->opcodes;
    const vorn_op* made = reader - 1;
    while (made >= first && (!makes(made, type, number) || extends_value(made->opcode))) --made;
    if (made < first) return;
    switch (made->opcode) {
    case VORN_JMPZ_EX: // booleans
    case VORN_JMPNZ_EX:
    case VORN_BOOL:
    case VORN_BOOL_NOT:
    case VORN_DECLARE_CLASS: // classes
    case VORN_DECLARE_INHERITED_CLASS:
    case VORN_DECLARE_INHERITED_CLASS_DELAYED:
    case VORN_DECLARE_ANON_CLASS:
    case VORN_DECLARE_ANON_INHERITED_CLASS:
    case VORN_FAST_CALL: return;
    case VORN_NEW: // until its constructor has run, the call holds the object
        made = constructor_call(made, reader);
        if (!made) return;
        break;
    }
    uint32_t range = vorn_live_range_open(active(), static_cast<uint32_t>(made + 1 - first));
    vorn_live_range_close(active(), range, static_cast<uint32_t>(reader - first), LIVE_TMPVAR, number);
}

// Some instructions look after operand 1 themselves, or have a class there.
static bool takes_care_of_op1(uint8_t opcode) {
    switch (opcode) {
    case VORN_INIT_STATIC_METHOD_CALL:
    case VORN_NEW:
    case VORN_FETCH_CLASS_CONSTANT:
    case VORN_ADD_INTERFACE:
    case VORN_ADD_TRAIT:
    case VORN_BIND_TRAITS:
    case VORN_VERIFY_ABSTRACT_CLASS:
    case VORN_FAST_RET:
    case VORN_CASE:
    case VORN_SWITCH_LONG:
    case VORN_SWITCH_STRING:
    case VORN_FE_FETCH_R:
    case VORN_FE_FETCH_RW:
    case VORN_FE_FREE:
    case VORN_ROPE_ADD:
    case VORN_ROPE_END:
    case VORN_END_SILENCE:
    case VORN_FETCH_LIST_R:
    case VORN_FETCH_LIST_W:
    case VORN_VERIFY_RETURN_TYPE:
    case VORN_BIND_LEXICAL: return true;
    default: return false;
    }
}

static bool has_class_in_op2(uint8_t opcode) {
    // Relies on the static property opcodes having consecutive numbers.
    return (opcode >= VORN_FETCH_STATIC_PROP_R && opcode <= VORN_ISSET_ISEMPTY_STATIC_PROP) ||
           opcode == VORN_INSTANCEOF;
}

void vorn_live_range_check(vorn_op* op) {
    // An OP_DATA belongs to the instruction before it, so the range of its operand ends there.
    const vorn_op* reader = op->opcode == VORN_OP_DATA ? op - 1 : op;
    if (op->op1_type & OPERAND_TMPVAR && !takes_care_of_op1(op->opcode)) cover(reader, op->op1_type, op->op1);
    if (op->op2_type & OPERAND_TMPVAR && !has_class_in_op2(op->opcode)) cover(reader, op->op2_type, op->op2);
}

void vorn_live_range_until_here(const vnode* value) {
    // The reader is the place of the next instruction. It is compared and stepped back from but
    // not read, so it may lie one past the last.
    if (vorn_is_temporary(value)) cover(active()->opcodes + active()->op_count, value->op_type, value->num);
}

bool vorn_is_smart_branch(const vorn_op* op) {
    switch (op->opcode) {
    case VORN_IS_IDENTICAL:
    case VORN_IS_NOT_IDENTICAL:
    case VORN_IS_EQUAL:
    case VORN_IS_NOT_EQUAL:
    case VORN_IS_SMALLER:
    case VORN_IS_SMALLER_OR_EQUAL:
    case VORN_CASE:
    case VORN_ISSET_ISEMPTY_CV:
    case VORN_ISSET_ISEMPTY_VAR:
    case VORN_ISSET_ISEMPTY_DIM_OBJ:
    case VORN_ISSET_ISEMPTY_PROP_OBJ:
    case VORN_ISSET_ISEMPTY_STATIC_PROP:
    case VORN_INSTANCEOF:
    case VORN_TYPE_CHECK:
    case VORN_DEFINED:
    case VORN_IN_ARRAY: return true;
    default: return false;
    }
}

void vorn_adjust_fetch_opcode(vorn_op* op, vnode* result, int mode) {
    // The instruction must still hold the read form of the fetch. Its variants lie three opcodes
    // apart and those of static properties one apart: mode 2 adds 6 or 2.
    op->opcode += op->opcode == VORN_FETCH_STATIC_PROP_R ? mode : 3 * mode;
    if (mode == FETCH_R || mode == FETCH_IS) {
        // The node has to change with the instruction, or makes() would later look for a VAR that
        // does not exist.
        op->result_type = OPERAND_TMP;
        if (result) result->op_type = OPERAND_TMP;
    }
}

// The same result node runs through all parts: part 0 sets it, and each later part reads it as
// operand 1 and has it as its result. No temporary is allocated and no live range checked here.
void vorn_emit_rope_part(vnode* result, uint32_t number, vnode* part) {
    vorn_op* op = vorn_next_instruction(active());
    if (number == 0) {
        op->opcode = VORN_ROPE_INIT;
        result->op_type = OPERAND_TMP;
        result->num = UINT32_MAX; // the rope's temporaries are known once all parts are
    } else {
        op->opcode = VORN_ROPE_ADD;
        vorn_set_op1(op, result);
    }
    vorn_set_op2(op, part);
    op->extended_value = number;
    vorn_set_result(op, result);
}

void vorn_mark_generator() {
    vorn_op_array* code = active();
    if (!code->name)
        vorn_error_noreturn(E_COMPILE_ERROR, "The \"yield\" expression can only be used inside a function");
    if (code->fn_flags & VORN_FN_HAS_RETURN_TYPE) {
        vorn_type type = code->arg_info[-1].type;
        const char* refused = nullptr;
        if (type.is_class()) {
            const vorn_string* name = type.class_name();
            if (!vorn_string_equals_ci(name, "Traversable") && !vorn_string_equals_ci(name, "Iterator") &&
                !vorn_string_equals_ci(name, "Generator"))
                refused = name->bytes;
        } else if (type.code() != VVAL_ITERABLE) {
            refused = vorn_get_type_by_const(type.code());
        }
        if (refused)
            vorn_error_noreturn(E_COMPILE_ERROR,
                                "Generators may only declare a return type of Generator, Iterator, Traversable, or "
                                "iterable, %s is not permitted",
                                refused);
    }
    code->fn_flags |= VORN_FN_GENERATOR;
}

static bool constant_has_type(const vval* value, vorn_type type) {
    if (value->is_null() && type.allows_null()) return true;
    // Tags must match exactly, so the integer 1 does not have type double and is left to the
    // run-time check. Booleans need their own test because true and false have separate tags.
    return type.is_code() && (value->tag == type.code() || (type.code() == VVAL_BOOL && value->is_bool()));
}

void vorn_emit_return_type_check(vnode* value, vorn_arg_info* return_info, bool implicit) {
    vorn_type type = return_info->type;
    if (!type.is_set()) return;
    if (type.is_code() && type.code() == VVAL_VOID) {
        if (!value) return;
        if (value->op_type == OPERAND_CONST && value->constant.is_null())
            vorn_error_noreturn(E_COMPILE_ERROR, "A void function must not return a value (did you mean \"return;\" "
                                                 "instead of \"return null;\"?)");
        vorn_error_noreturn(E_COMPILE_ERROR, "A void function must not return a value");
    }
    // An explicit bare return is refused now, while reaching the end of the function is left to
    // the check at run time.
    if (!value && !implicit) {
        if (type.allows_null())
            vorn_error_noreturn(E_COMPILE_ERROR, "A function with return type must return a value (did you mean "
                                                 "\"return null;\" instead of \"return;\"?)");
        vorn_error_noreturn(E_COMPILE_ERROR, "A function with return type must return a value");
    }
    if (value && value->op_type == OPERAND_CONST && constant_has_type(&value->constant, type)) return;

    vorn_op* op = vorn_emit_instruction(nullptr, VORN_VERIFY_RETURN_TYPE, value, nullptr);
    // The checked constant gets a temporary, and value now names it, so a RETURN that takes value
    // reads the checked result instead of the literal.
    if (value && value->op_type == OPERAND_CONST) vorn_make_result(op, value, OPERAND_TMP);
    op->op2 = type.is_class() ? vorn_new_cache_slot() : UINT32_MAX;
}

void vorn_emit_final_return(bool return_one) {
    vorn_op_array* code = active();
    // A generator's declared type concerns the generator object and not what its body returns.
    if (code->fn_flags & VORN_FN_HAS_RETURN_TYPE && !(code->fn_flags & VORN_FN_GENERATOR))
        vorn_emit_return_type_check(nullptr, code->arg_info - 1, true);
    vval value{};
    if (return_one) value.set_long(1);
    else value.set_null();
    vnode operand = vorn_constant_operand(value);
    uint8_t opcode = code->fn_flags & VORN_FN_RETURN_REFERENCE ? VORN_RETURN_BY_REF : VORN_RETURN;
    vorn_emit_instruction(nullptr, opcode, &operand, nullptr)->extended_value = UINT32_MAX;
}
