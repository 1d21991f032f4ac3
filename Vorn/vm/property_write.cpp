// Changing properties: assignment, increment and decrement, unset; isset and empty of them.
#include "property.h"

#include "Vorn/base/vorn_errors.h"
#include "follow.h"

vval* vm_property_cell(vm_member& property, int mode) {
    auto* get_cell = property.handlers()->get_property_ptr_ptr;
    property.cache_only_if(get_cell == vorn_std_get_property_ptr_ptr);
    if (vval* cell = vm_cached_cell(property)) return cell;
    return get_cell ? get_cell(&property.object, &property.name, mode, property.cache) : nullptr;
}

void vm_unwrap_value(vval* value) {
    if (!value->is_object() || VORN_LIKELY(!value->obj->handlers->get_value)) return;
    vval object = *value, own{};
    vval_copy_deref(value, object.obj->handlers->get_value(&object, &own));
    vval_release(&object);
}

bool vm_read_for_change(vm_member& property, vval* value) {
    vval own;
    own.set_undef();
    vval* found = property.handlers()->read_property(&property.object, &property.name, FETCH_R, property.cache, &own);
    vval_copy_deref(value, found);
    if (found == &own) vval_release(&own);
    if (!has_exception()) {
        vm_unwrap_value(value);
        return true;
    }
    vval_release(value);
    return false;
}

// Added to the table at once, where nothing else has a say in it.
static bool add_dynamic_property(vm_member& property, vval* value) {
    void** cache = property.own_cache();
    vorn_object* object = property.object.obj;
    if (!cache || reinterpret_cast<intptr_t>(cache[1]) > 0 || object->ce->magic_set) return false;
    if (property.handlers()->write_property != vorn_std_write_property) return false;
    if (!object->properties) rebuild_object_properties(object);
    vorn_hash_update(vorn_own_properties(object), property.name.str, value);
    return true;
}

void vm_store_property(vm_member& property, vval* value, vval* to) {
    if (vval* cell = vm_cached_cell(property)) {
        bool may_change = to && vm_may_destroy(cell);
        vm_store(cell, value, to);
        if (may_change) vm_read_back(to, vm_cached_cell(property));
        return;
    }
    if (add_dynamic_property(property, value)) {
        if (to) vval_copy(to, value);
        return;
    }
    if (auto* write_property = property.handlers()->write_property) {
        write_property(&property.object, &property.name, value, property.cache);
        if (to) vval_copy(to, value);
        const bool is_plain = write_property == vorn_std_write_property && !property.object.obj->ce->magic_set;
        if (vval* cell = to && is_plain ? vm_cached_cell(property) : nullptr) vm_read_back(to, cell);
    } else {
        if (to) to->set_null();
        vm_report_property(&property.name, [](const char* name) {
            vorn_error(E_WARNING, "Attempt to assign property '%s' of non-object", name);
        });
    }
    vval_release(value);
}

namespace {

constexpr bool writable(Kind k) { return k == Kind::Cv || k == Kind::None || is_tmpvar(k); }

VORN_NOINLINE Next assign(Frame* f, Next op) {
    if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
    vm_place place(f, op);
    vm_member property;
    vval value, *to = vm_wanted_result(f, op);
    vm_take_name(&place, &property, op->extended_value);
    place.take_data(&value);
    if (vm_take_object(&place, &property) || vorn_make_object_on_assign(&place, &property)) {
        vm_store_property(property, &value, to);
        property.release_object();
    } else {
        if (to) to->set_null();
        vval_release(&value);
    }
    property.release_name();
    place.finish();
    return f->opline + 2;
}

// The old value has to be released, or something else is unusual.
template <Kind A> VORN_NOINLINE Next assign_by_name(Frame* f, Next op) {
    vorn_object* object = vm_object_to_write<A>(f, op);
    vval* cell = object ? vm_peek_own_property(object, op, cache_at(f, op->extended_value)) : nullptr;
    bool plain = cell && vm_is_replaceable(op, cell) && !vm_data(f, op)->is_undef();
    return plain ? vm_replace_by_data(f, op, cell) : assign(f, op);
}

struct Assign {
    template <Kind A, Kind B, int Data>
    requires(writable(A) && B != Kind::None && Data != int(Kind::None)) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (B != Kind::Const) return detour<assign>(f, op);
        constexpr Kind D = static_cast<Kind>(Data);
        vorn_object* object = vm_object_to_write<A>(f, op);
        vval* value = operand<D>(f, op + 1, op[1].op1);
        if (VORN_UNLIKELY(!object || !is_plain<D>(value))) return detour<assign_by_name<A>>(f, op);
        vval* cell = vm_peek_own_property(object, op, cache_at(f, op->extended_value));
        if (VORN_UNLIKELY(!cell || !vm_make_way(cell))) return detour<assign_by_name<A>>(f, op);
        vm_put(cell, vm_cell_value<is_tmpvar(D)>{value});
        if (VORN_UNLIKELY(result_used(op))) vval_copy(result(f, op), cell);
        return op + 2;
    }
};

template <int Step> void step(vval* value) { (Step > 0 ? increment_function : decrement_function)(value); }

template <int Step, bool Post> void step_by_handlers(vm_member& property, vval* to) {
    vval value;
    if (!property.handlers()->read_property || !property.handlers()->write_property) {
        if (to) to->set_null();
        vorn_error(E_WARNING, "Attempt to increment/decrement property of non-object");
    } else if (!vm_read_for_change(property, &value)) {
        if (to) to->set_null();
    } else {
        if (to && Post) vval_copy(to, &value);
        step<Step>(&value);
        if (to && !Post) vval_copy(to, &value);
        property.handlers()->write_property(&property.object, &property.name, &value, property.cache);
        vval_release(&value);
    }
}

template <int Step, bool Post> void step_property(vm_member& property, vval* to) {
    vval* cell = vm_property_cell(property, FETCH_RW);
    if (cell) cell = vval_deref(cell);
    if (!cell || cell->is_object()) return step_by_handlers<Step, Post>(property, to); // operators of objects call out
    if (cell->is_error()) {
        if (to) to->set_null();
        return;
    }
    if (to && Post) vval_copy(to, cell);
    step<Step>(cell);
    if (to && !Post) vval_copy(to, cell);
}

template <int Direction, bool Post> struct Change {
    template <Kind A, Kind B, class Then = Alone>
    requires(writable(A) && B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (B == Kind::Const) {
            vorn_object* object = vm_object_to_write<A>(f, op);
            if (VORN_UNLIKELY(!object)) return detour<general>(f, op);
            vval* cell = vm_peek_own_property(object, op, cache_at(f, op->extended_value));
            int64_t before, after;
            if (VORN_UNLIKELY(!cell || cell->tag_word != VVAL_LONG)) return detour<general>(f, op);
            before = cell->num;
            if (VORN_UNLIKELY(__builtin_add_overflow(before, Direction, &after))) return detour<general>(f, op);
            cell->num = after;
            return Post || result_used(op) ? Then::take(f, op, Post ? before : after) : op + 1;
        }
        return detour<general>(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
        vm_place place(f, op);
        vm_member property;
        vval* to = Post ? result(f, op) : vm_wanted_result(f, op);
        place.report_undefined();
        vm_take_name(&place, &property, op->extended_value);
        if (vm_take_object(&place, &property) || vorn_make_object_on_assign(&place, &property)) {
            step_property<Direction, Post>(property, to);
            property.release_object();
        } else if (to) {
            to->set_null();
        }
        property.release_name();
        place.finish();
        return resume_after(f);
    }
};

struct Unset {
    template <Kind A, Kind B>
    requires(writable(A) && B != Kind::None) static Next run(Frame* f, Next op) { return detour<general>(f, op); }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
        vm_place place(f, op);
        vm_member property;
        place.report_undefined();
        vm_take_name(&place, &property, op->extended_value);
        if (vm_take_object(&place, &property)) {
            if (auto* unset_property = property.handlers()->unset_property)
                unset_property(&property.object, &property.name, property.cache);
            else
                vm_report_property(&property.name, [](const char* name) {
                    vorn_error(E_NOTICE, "Trying to unset property '%s' of non-object", name);
                });
            property.release_object();
        }
        property.release_name();
        place.finish();
        return resume_after(f);
    }
};

struct Isset {
    static constexpr uint32_t EMPTY_TEST = 1; // in the extended value, beside the cache's offset

    template <Kind A, Kind B>
    requires(B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (B == Kind::Const && (A == Kind::Cv || A == Kind::None)) {
            vorn_object* object = vm_object_to_read<A>(f, op);
            if (VORN_UNLIKELY(!object)) return detour<general>(f, op);
            void** cache = cache_at(f, op->extended_value & ~EMPTY_TEST);
            vval* cell = vm_peek_property(object, op, cache);
            if (VORN_UNLIKELY(!cell || cell->tag >= VVAL_REFERENCE)) return detour<general>(f, op);
            if (!(op->extended_value & EMPTY_TEST)) return branch_on(f, op, cell->tag > VVAL_NULL);
            if (cell->tag <= VVAL_TRUE) return branch_on(f, op, cell->tag != VVAL_TRUE);
        }
        return detour<general>(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
        vm_place place(f, op);
        vm_member property;
        bool empty = op->extended_value & EMPTY_TEST, has = false;
        vm_take_name(&place, &property, op->extended_value & ~EMPTY_TEST);
        if (vm_take_object(&place, &property)) {
            property.cache_only_if(property.handlers()->has_property == vorn_std_has_property);
            if (auto* has_property = property.handlers()->has_property)
                has = has_property(&property.object, &property.name, empty, property.cache);
            else
                vm_report_property(&property.name, [](const char* name) {
                    vorn_error(E_NOTICE, "Trying to check property '%s' of non-object", name);
                });
            property.release_object();
        }
        property.release_name();
        place.finish();
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        return branch_on(f, op, has != empty);
    }
};

} // namespace

const vm_entry vm_property_write[] = {
    instruction<VORN_ASSIGN_OBJ, Assign>(),
    instruction<VORN_PRE_INC_OBJ, Change<1, false>>(),
    instruction<VORN_PRE_DEC_OBJ, Change<-1, false>>(),
    instruction<VORN_POST_INC_OBJ, Change<1, true>, ThenFree>(),
    instruction<VORN_POST_DEC_OBJ, Change<-1, true>, ThenFree>(),
    instruction<VORN_UNSET_OBJ, Unset>(),
    instruction<VORN_ISSET_ISEMPTY_PROP_OBJ, Isset>(),
    {},
};
