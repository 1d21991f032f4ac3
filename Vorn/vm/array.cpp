// Array literals, and queries that have instructions of their own: count() and in_array() over constants.
#include "element.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/objects/vorn_interfaces.h"

namespace {

// The extended value of a literal's instructions.
enum : uint32_t { BY_REFERENCE = 1, NOT_PACKED = 2, SIZE_SHIFT = 2 };

// Makes the variable itself a reference and gives *value a further hold on it, so that element and
// variable share later writes. The caller owns *value.
void take_reference(Frame* f, Next op, vval* value) {
    vval* operand = f->slot(op->op1);
    vval_copy(value, vm_as_reference(vval_follow(operand)));
    // The slot is released after the copy, as its hold on the reference may be the only other one.
    if (op->op1_type == OPERAND_VAR) vval_release_nogc(operand);
}

// The array is out of every script's reach until it is complete.
void add(Frame* f, Next op, vorn_array* array) {
    // The value belongs to this function until it is stored, so each way out without storing it
    // has to release it.
    vval value;
    if (op->extended_value & BY_REFERENCE) {
        take_reference(f, op, &value);
    } else {
        vval* operand = operand_at(f, op, op->op1_type, op->op1);
        vm_take_at(&value, op->op1_type, defined_at(f, op->op1_type, operand, op->op1));
    }
    if (op->op2_type == OPERAND_UNUSED) {
        // Insertion fails if no next index is left. Both returns here may skip the freeing at the
        // end, because without a key there is no second operand.
        if (vorn_hash_next_index_insert(array, &value)) return;
        vorn_report_append_occupied();
        return vval_release(&value);
    }
    vm_key key;
    // The key is examined after the value was taken, so a refused key has to release the value.
    // The second operand is freed in either case.
    if (!vm_operand_key(f, op, &key, vm_key_use::Literal)) {
        vval_release(&value);
    } else {
        // An element with an equal key is overwritten: ['a' => 1, 'a' => 2] keeps the 2.
        if (key.name) vorn_hash_update(array, key.name, &value);
        else vorn_hash_index_update(array, static_cast<uint64_t>(key.index), &value);
        key.release();
    }
    free_operand_at(f, op->op2_type, op->op2);
}

// Stores what needs no look, no report and no further holder but the element's. False: a case for add().
VORN_INLINE bool add_plainly(Next op, vorn_array* array, const vval* value, bool owned, const vval* name) {
    bool plain = !(op->extended_value & BY_REFERENCE) && !value->is_reference() && !value->is_undef();
    if (VORN_UNLIKELY(!plain)) return false;
    vval* cell = name ? vm_next_by_name(array, name->str) : vorn_hash_next_of_list(array);
    // Nothing has been moved or counted when false is returned, so the caller can pass the same
    // operands on to add().
    if (VORN_UNLIKELY(!cell)) return false;
    vval_move(cell, value);
    // A temporary hands over its own count with the move. A variable or constant keeps its value,
    // so the element needs a count of its own.
    if (!owned) vval_hold(cell);
    return true;
}

struct Init {
    template <Kind A, Kind B>
    requires(A != Kind::None) static Next run(Frame* f, Next op) { return detour<general>(f, op); }
    // This is no template: it reads the operand kinds from op, so the handlers of all kinds share
    // it.
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        // The two lowest bits are flags and the rest is the size to reserve: 14 means room for 3
        // elements, not packed, first one by value.
        vorn_array* array = vorn_new_array(op->extended_value >> SIZE_SHIFT);
        result(f, op)->set_new_array(array);
        const vval *key = operand_at(f, op, op->op2_type, op->op2), *name = nullptr;
        if (op->op2_type == OPERAND_CONST && key->is_string()) name = key;
        if (op->extended_value & NOT_PACKED) vorn_hash_real_init_mixed(array);
        else if (op->op2_type == OPERAND_UNUSED) vorn_hash_real_init_packed(array);
        const vval* value = operand_at(f, op, op->op1_type, op->op1);
        bool simple = name || op->op2_type == OPERAND_UNUSED;
        if (!simple || !add_plainly(op, array, value, op->op1_type & OPERAND_TMPVAR, name)) add(f, op, array);
        return resume_after(f);
    }
};

struct Add {
    template <Kind A, Kind B>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (B == Kind::None || B == Kind::Const) {
            const vval* name = nullptr;
            if constexpr (B == Kind::Const) name = operand2<B>(f, op);
            // name is null when there is no key, so the kind has to be tested before the string.
            bool simple = B == Kind::None || name->is_string();
            // The array is found through the result cell, where Init left it for the instructions
            // that follow.
            if (VORN_LIKELY(simple && add_plainly(op, result(f, op)->arr, operand1<A>(f, op), is_tmpvar(A), name)))
                return op + 1;
        }
        return detour<general>(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        add(f, op, result(f, op)->arr);
        return resume_after(f);
    }
};

// The values searched are the keys of the table, so a string or integer needle costs one look-up.
// With `integers` set, a needle of any other type is not found, not even the double 1.0 for the
// key 1. Otherwise the keys are compared one by one until one is equal.
bool is_among(vorn_array* keys, vval* needle, bool integers) {
    if (needle->is_string()) return vorn_hash_find(keys, needle->str);
    if (integers) return needle->is_long() && vorn_hash_index_find(keys, static_cast<uint64_t>(needle->num));
    // Types up to false are answered by looking for the empty string, without a comparison for
    // each key.
    if (needle->tag <= VVAL_FALSE) return vorn_hash_find(keys, vorn_empty_string);
    vval held; // comparing may run script code
    vval_copy(&held, needle);
    bool found = false;
    for (const vorn_hash_bucket& bucket : vorn_each(keys)) {
        vval key, order;
        key.set_string(bucket.key);
        compare_function(&order, &held, &key);
        if ((found = order.num == 0)) break;
    }
    vval_release(&held);
    return found;
}

struct InArray {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        // The comparison and the freeing below can run script code, so the frame has to know the
        // current instruction first.
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        bool found = is_among(operand2<Kind::Const>(f, op)->arr, vval_deref(operand), op->extended_value);
        free_operand<A>(operand);
        // This waits until the operand is freed, as a destructor may throw as well. The result is
        // then set to undefined and no branch is taken.
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        return branch_on(f, op, found);
    }
};

struct Count {
    template <Kind A>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        // Only tables with indirect elements have more buckets than elements that count.
        bool plain = value->is_array() && !(value->arr->flags & HASH_FLAG_HAS_EMPTY_IND) &&
                     value->arr != &executor_globals.symbol_table;
        // The temporary is dropped last, when nothing else can lead to general(), which reads the
        // operand again. A successful drop must leave the array alive, since its count is read
        // afterwards.
        if (VORN_UNLIKELY(!plain || (is_tmpvar(A) && !vm_drop_temporary(operand)))) return detour<general>(f, op);
        result(f, op)->set_long(value->arr->count);
        return op + 1;
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* operand = operand_at(f, op, op->op1_type, op->op1);
        vval held; // the object's method may change the variable
        vval_copy_deref(&held, defined_at(f, op->op1_type, operand, op->op1));
        result(f, op)->set_long(vorn_count_value(&held, "count"));
        vval_release(&held);
        free_operand_at(f, op->op1_type, op->op1);
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_array[] = {
    instruction<VORN_INIT_ARRAY, Init>(),
    instruction<VORN_ADD_ARRAY_ELEMENT, Add>(),
    instruction<VORN_IN_ARRAY, InArray>(),
    instruction<VORN_COUNT, Count>(),
    {},
};
