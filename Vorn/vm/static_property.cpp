// Static properties. Operand 1 is the name, operand 2 the class: a name, a class that was fetched before, or none for
// self, parent and static, whose kind is in the operand's word.
#include "place.h"

namespace {

constexpr bool names_class(Kind k) { return k == Kind::Const || k == Kind::None || is_tmpvar(k); }

vorn_class_entry* fetch_class(Frame* f, Next op) {
    if (op->op2_type == OPERAND_UNUSED) return vorn_fetch_class(nullptr, op->op2);
    if (op->op2_type != OPERAND_CONST) return f->slot(op->op2)->ce;
    vval* name = operand2<Kind::Const>(f, op);
    return vorn_fetch_class_by_name(name->str, name + 1, CLASS_FETCH_EXCEPTION);
}

// Returns the name, which is the caller's, and frees the operand.
vorn_string* take_name(Frame* f, Next op) {
    vval* operand = operand_at(f, op, op->op1_type, op->op1);
    vorn_string* name = vval_get_string(vval_deref(defined_at(f, op->op1_type, operand, op->op1)));
    free_operand_at(f, op->op1_type, op->op1);
    return name;
}

// The property's cell, or null: not there, or an exception is pending.
//
// The cache has the class, and behind it the cell when the name is a literal, too. A class that is named always is the
// same one; others must be compared.
vval* find(Frame* f, Next op, uint32_t cache_offset, bool silent) {
    bool literal = op->op1_type == OPERAND_CONST, same_class = op->op2_type == OPERAND_CONST;
    void** cache = literal || same_class ? cache_at(f, cache_offset) : nullptr;
    auto* ce = static_cast<vorn_class_entry*>(same_class ? *cache : nullptr);
    if (!ce) ce = fetch_class(f, op);
    if (!ce) {
        free_operand_at(f, op->op1_type, op->op1);
        return nullptr;
    }
    if (literal && *cache == ce) return static_cast<vval*>(cache[1]);
    if (!literal && same_class) *cache = ce;

    vorn_string* name = take_name(f, op);
    vval* cell = vorn_std_get_static_property(ce, name, silent);
    vorn_string_release(name);
    if (cell && literal && !ce->has(VORN_CLASS_LACKS_TRAITS)) { // theirs will move it
        cache[0] = ce;
        cache[1] = cell;
    }
    return cell;
}

template <int Mode> struct Fetch {
    template <Kind A, Kind B>
    requires(A != Kind::None && names_class(B)) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (A == Kind::Const && B == Kind::Const) {
            void** cache = cache_at(f, op->extended_value);
            if (VORN_LIKELY(*cache)) {
                deliver(f, op, static_cast<vval*>(cache[1]));
                return op + 1;
            }
        }
        return detour<general>(f, op);
    }
    static VORN_INLINE void deliver(Frame* f, Next op, vval* cell) {
        bool reads = Mode == FETCH_R || Mode == FETCH_IS;
        if constexpr (Mode == FETCH_FUNC_ARG) reads = !f->call->has(FRAME_SEND_BY_REF);
        if (reads) vval_copy_deref(result(f, op), cell);
        else result(f, op)->set_indirect(cell);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* cell = find(f, op, op->extended_value, Mode == FETCH_IS);
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        if (cell) deliver(f, op, cell);
        else result(f, op)->set_null();
        return op + 1;
    }
};

struct Isset {
    static constexpr uint32_t EMPTY_TEST = 1; // in the extended value, beside the cache's offset

    template <Kind A, Kind B>
    requires(A != Kind::None && names_class(B)) static Next run(Frame* f, Next op) { return detour<general>(f, op); }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* cell = find(f, op, op->extended_value & ~EMPTY_TEST, true);
        bool empty = op->extended_value & EMPTY_TEST;
        bool has = cell && (empty ? vorn_is_true(cell) : vval_deref(cell)->tag > VVAL_NULL);
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        return branch_on(f, op, has != empty);
    }
};

struct Unset { // always refused
    template <Kind A, Kind B>
    requires(A != Kind::None && names_class(B)) static Next run(Frame* f, Next op) { return detour<general>(f, op); }
    static VORN_COLD Next general(Frame* f, Next op) {
        f->opline = op;
        vorn_class_entry* ce = fetch_class(f, op);
        vorn_string* name = take_name(f, op);
        if (ce) vorn_std_unset_static_property(ce, name);
        vorn_string_release(name);
        return vm_rethrow(f);
    }
};

} // namespace

const vm_entry vm_static_property[] = {
    instruction<VORN_FETCH_STATIC_PROP_R, Fetch<FETCH_R>>(),
    instruction<VORN_FETCH_STATIC_PROP_W, Fetch<FETCH_W>>(),
    instruction<VORN_FETCH_STATIC_PROP_RW, Fetch<FETCH_RW>>(),
    instruction<VORN_FETCH_STATIC_PROP_IS, Fetch<FETCH_IS>>(),
    instruction<VORN_FETCH_STATIC_PROP_FUNC_ARG, Fetch<FETCH_FUNC_ARG>>(),
    instruction<VORN_FETCH_STATIC_PROP_UNSET, Fetch<FETCH_UNSET>>(),
    instruction<VORN_ISSET_ISEMPTY_STATIC_PROP, Isset>(),
    instruction<VORN_UNSET_STATIC_PROP, Unset>(),
    {},
};
