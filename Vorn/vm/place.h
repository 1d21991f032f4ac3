// Writing to elements and properties where script code may interfere.
//
// A write goes through pointers: to a variable, or to what the fetches before it found in arrays and objects and left
// in their result slots. A notice, a conversion or a destructor runs script code, which may move, share or free all of
// that. So an instruction names its first operand by a place, tells it before each call out, and asks it for the cell
// again afterwards:
//
//     vm_place place(f, op);
//     place.hold();
//     … call out …
//     vorn_array* array = place.array(); // null: no array is there any more, and the write goes to nothing
//
// Objects and references on the way are held. Arrays are not: script code that writes to an array with another holder
// gets a copy. Their keys are remembered instead, and the way is walked again from the variable. The write goes to
// whatever array is there then, and to nothing when none is.
#pragma once

#include "assign.h"

VORN_INLINE vval* operand_at(Frame* f, Next op, uint8_t kind, uint32_t field) {
    return kind == OPERAND_CONST ? operand<Kind::Const>(f, op, field) : f->slot(field);
}
VORN_INLINE vval* defined_at(Frame* f, uint8_t kind, vval* value, uint32_t field) {
    return VORN_UNLIKELY(value->is_undef()) && kind == OPERAND_CV ? report_undefined_variable(f, field) : value;
}
VORN_INLINE void free_operand_at(Frame* f, uint8_t kind, uint32_t field) {
    if (kind & OPERAND_TMPVAR) vval_release_nogc(f->slot(field));
}

// The value of an operand, which is the caller's; a temporary's is moved out. References are unwrapped.
VORN_INLINE void vm_take_at(vval* to, uint8_t kind, vval* value) {
    if (kind & OPERAND_TMPVAR) vm_take<Kind::Var>(to, value);
    else vval_copy_deref(to, value);
}

struct vm_key {
    vorn_string* name; // owned; null: the integer
    int64_t index;

    void release() const {
        if (name) vorn_string_release(name);
    }
};

inline vval* vm_find_key(const vorn_array* array, const vm_key& key) {
    return key.name ? vorn_hash_find(array, key.name) : vorn_hash_index_find(array, static_cast<uint64_t>(key.index));
}

vorn_array* vm_separate(vval* array);

// An array of the cell's own. Not vval_separate(): the table of global variables has an uncounted cell and stays.
VORN_INLINE vorn_array* vm_own_array(vval* array) {
    return VORN_LIKELY(array->arr->gc.refcount == 1) ? array->arr : vm_separate(array);
}

// Drops a holder of what an indirect result may point into; if it was the last one, the result keeps the value itself.
void vm_drop_owner(vorn_refcounted* owner, vval* result);

// A slot that points to the cell of an object or reference names that itself from now on, without a holder: script code
// may move the cell, and a way that is traced back ends there.
inline void vm_point_to(vval* slot, vorn_refcounted* owner, vorn_tag tag) {
    if (!slot->is_indirect()) return;
    slot->counted = owner;
    slot->tag_word = tag;
}

inline vval* vm_wanted_result(Frame* f, Next op) { return result_used(op) ? result(f, op) : nullptr; }
inline vval* vm_data(Frame* f, Next op) { return operand_at(f, op + 1, op[1].op1_type, op[1].op1); }
inline void vm_drop_data(Frame* f, Next op) { free_operand_at(f, op[1].op1_type, op[1].op1); }

// Ends an assignment to a cell whose old value has to be released, which needs no look at the cell afterwards.
Next vm_replace_by_data(Frame* f, Next op, vval* cell);
VORN_INLINE bool vm_is_replaceable(Next op, const vval* cell) {
    return cell->tag < (result_used(op) ? VVAL_ARRAY : VVAL_OBJECT);
}
// The result of an assignment whose old value's destructor may have changed the cell. Null: the cell is gone.
void vm_read_back(vval* result, const vval* cell);

struct vm_step { // from a container to one of its elements
    vm_step* next;
    vval* fetched; // the slot that points to the element
    vm_key key;
};

struct vm_place {
    Frame* f;
    Next op;
    vval* operand;

    vm_place(Frame* frame, Next instruction)
        : f(frame), op(instruction),
          operand(instruction->op1_type == OPERAND_UNUSED
                      ? &frame->This
                      : operand_at(frame, instruction, instruction->op1_type, instruction->op1)) {}

    void hold(); // before a call out; each of them but the first is free

    // Where a variable is read before it is changed.
    void report_undefined() {
        if (op->op1_type != OPERAND_CV || VORN_LIKELY(!operand->is_undef())) return;
        hold();
        report_undefined_variable(f, op->op1);
    }
    // Operand 2, reported when undefined.
    vval* second() {
        vval* value = operand_at(f, op, op->op2_type, op->op2);
        if (VORN_LIKELY(!value->is_undef())) return value;
        hold();
        return defined_at(f, op->op2_type, value, op->op2);
    }

    // What the operand names, or null when it is gone.
    vval* cell() { return VORN_LIKELY(!held) ? vval_follow(operand) : find(); }
    void take_data(vval* value); // the value is the caller's; reported when undefined
    // The array there, ready for a write; made where there is nothing yet. Null when it is gone, or something else.
    vorn_array* array();
    // Stores a value, whose holder moves in, as `=` does. The cell is the one that the place names, or the element with
    // this key of the array there. The result is what it holds afterwards, since the old value's destructor may have
    // changed that; where it is gone, the value that was stored.
    void store(vval* cell, vval* value, vval* result, const vm_key* key = nullptr);

    // Ends the instruction: frees operand 2, and operand 1 when it is no pointer to something else. An indirect result
    // may point into what goes now.
    void finish(vval* result = nullptr);

private:
    bool held = false;
    vorn_refcounted* record; // the object or reference where the way begins; null: in the frame
    vval* root;              // its first cell,
    vorn_array** table;      // or where the table is that has the first key
    vm_step* steps;
    bool had_array; // then no new one is made in the place of one that is gone

    vval* find();
    void let_go(vval* result);
    bool trace_back(Next maker, vval* fetched);
    void add_step(vval* fetched);
};
