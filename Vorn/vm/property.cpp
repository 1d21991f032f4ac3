// Fetching properties, for reading and for a write; $this.
#include "property.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/runtime/vorn_api.h"
#include "element.h"
#include "follow.h"

Next vorn_report_missing_this(Frame* f, Next op) {
    f->opline = op;
    vorn_throw_error(nullptr, "Using $this when not in object context");
    free_operand_at(f, op->op2_type, op->op2);
    if (op[1].opcode == VORN_OP_DATA) vm_drop_data(f, op);
    if (op->result_type & OPERAND_TMPVAR) result(f, op)->set_undef();
    return resume_at(f);
}

void vm_take_name(vm_place* place, vm_member* property, uint32_t cache_offset) {
    vval_copy_deref(&property->name, place->second());
    property->cache = place->op->op2_type == OPERAND_CONST ? cache_at(place->f, cache_offset) : nullptr;
}

static bool take_object(vm_member* property, const vval* value) {
    value = vval_deref(value);
    if (!value->is_object()) return false;
    property->object.set_object(value->obj);
    ++value->obj->gc.refcount;
    return true;
}

bool vm_take_object(vm_place* place, vm_member* property) {
    vval* cell = place->cell();
    if (!cell || !take_object(property, cell)) return false;
    vm_point_to(place->operand, property->object.counted, VVAL_OBJECT);
    return true;
}

// An empty value becomes an object.
static bool make_object(vm_member* property, vval* cell) {
    cell = vval_deref(cell);
    if (cell->tag > VVAL_FALSE && !(cell->is_string() && cell->str->len == 0)) return false;
    vval object, empty = *cell;
    object_init(&object);
    vval_move(cell, &object);
    vval_release_nogc(&empty);
    return take_object(property, cell);
}

// A failed fetch has been reported already.
static bool is_reported(const vm_place* place, const vval* cell) {
    return place->op->op1_type == OPERAND_VAR && vval_deref(cell)->is_error();
}

bool vorn_make_object_on_assign(vm_place* place, vm_member* property) {
    vval* cell = place->cell();
    if (!cell) return false;
    if (make_object(property, cell)) {
        vorn_error(E_WARNING, "Creating default object from empty value");
        if (property->object.obj->gc.refcount > 1) return true;
        property->release_object(); // the variable has something else by now
    } else if (!is_reported(place, cell)) {
        bool steps = place->op->opcode >= VORN_PRE_INC_OBJ && place->op->opcode <= VORN_POST_DEC_OBJ;
        vm_report_property(&property->name, [=](const char* name) {
            if (steps) vorn_error(E_WARNING, "Attempt to increment/decrement property '%s' of non-object", name);
            else vorn_error(E_WARNING, "Attempt to assign property '%s' of non-object", name);
        });
    }
    return false;
}

vval* vm_cached_cell(vm_member& property) {
    void** cache = property.own_cache();
    if (!cache) return nullptr;
    vorn_object* object = property.object.obj;
    if (reinterpret_cast<intptr_t>(cache[1]) <= 0 && object->properties) vorn_own_properties(object);
    return vorn_cached_property(object, property.name.str, cache);
}

namespace {

void read_property(vval* to, vm_member& property, int mode) {
    void** cache = property.own_cache();
    vval* found = cache ? vorn_cached_property(property.object.obj, property.name.str, cache) : nullptr;
    if (found) return vval_copy_deref(to, found);
    found = property.handlers()->read_property(&property.object, &property.name, mode, property.cache, to);
    if (found != to) vval_copy_deref(to, found);
    else if (to->is_reference()) vm_take<Kind::Var>(to, to);
}

template <int Mode> VORN_NOINLINE Next read(Frame* f, Next op) {
    if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
    vm_place place(f, op);
    vm_member property;
    vval* to = result(f, op);
    if (Mode == FETCH_R && !vval_deref(place.operand)->is_object()) place.report_undefined();
    vm_take_name(&place, &property, op->extended_value);
    to->set_null();
    bool readable = false;
    if (vm_take_object(&place, &property)) {
        readable = property.handlers()->read_property;
        if (readable) read_property(to, property, Mode);
        property.release_object();
    }
    if (Mode == FETCH_R && !readable)
        vm_report_property(&property.name, [](const char* name) {
            vorn_error(E_NOTICE, "Trying to get property '%s' of non-object", name);
        });
    property.release_name();
    place.finish();
    return resume_after(f);
}

template <int Mode> struct Fetch {
    template <Kind A, Kind B, class Then = Alone>
    requires(B == Kind::Const || (B != Kind::None && is_alone<Then>)) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (A != Kind::Const && B == Kind::Const) {
            vorn_object* object = vm_object_to_read<A>(f, op);
            if (VORN_UNLIKELY(!object || (is_tmpvar(A) && object->gc.refcount == 1))) return detour<read<Mode>>(f, op);
            vval* cell = vm_peek_property(object, op, cache_at(f, op->extended_value));
            if (VORN_UNLIKELY(!cell || cell->tag >= VVAL_REFERENCE)) return detour<read<Mode>>(f, op);
            if constexpr (is_tmpvar(A)) --object->gc.refcount;
            return Then::take(f, op, Borrowed{cell});
        }
        return detour<read<Mode>>(f, op);
    }
};

void fetch_cell(vval* to, vm_member& property, int mode) {
    vval* cell = vm_cached_cell(property);
    auto* get_cell = property.handlers()->get_property_ptr_ptr;
    auto* read_property = property.handlers()->read_property;
    if (!cell && get_cell) cell = get_cell(&property.object, &property.name, mode, property.cache);
    if (!cell && read_property) {
        to->set_null();
        cell = read_property(&property.object, &property.name, mode, property.cache, to);
        if (cell == &executor_globals.null_value) return to->set_null(); // whatever is written there goes to nothing
        if (cell == to) {
            if (to->is_reference() && to->ref->gc.refcount == 1) vm_take<Kind::Var>(to, to);
            return;
        }
    }
    if (cell && !cell->is_error()) return to->set_indirect(cell);
    to->set_error();
    if (cell) return;
    if (get_cell)
        vorn_throw_error(nullptr, "Cannot access undefined property for object with overloaded property access");
    else vorn_error(E_WARNING, "This object doesn't support property references");
}

bool make_object_on_fetch(vm_place* place, vm_member* property) {
    vval* cell = place->cell();
    if (!cell) return false;
    if (make_object(property, cell)) {
        vm_point_to(place->operand, property->object.counted, VVAL_OBJECT);
        return true;
    }
    if (!is_reported(place, cell))
        vm_report_property(&property->name, [](const char* name) {
            vorn_error(E_WARNING, "Attempt to modify property '%s' of non-object", name);
        });
    return false;
}

// What the name was converted from goes before the property is looked for: later, it could take that away.
void name_by_text(vm_place* place, vm_member* property) {
    place->hold();
    vval original = property->name;
    property->name.set_string(vval_get_string_func(&original));
    vval_release(&original);
    free_operand_at(place->f, place->op->op2_type, place->op->op2);
    if (place->op->op2_type & OPERAND_TMPVAR) place->f->slot(place->op->op2)->set_undef();
}

} // namespace

Next vm_fetch_property_for_write(Frame* f, Next op, int mode) {
    if (vm_lacks_this(f, op)) return vorn_report_missing_this(f, op);
    f->opline = op;
    vm_place place(f, op);
    vm_member property;
    vval* to = result(f, op);
    if (mode != FETCH_W) place.report_undefined();
    vm_take_name(&place, &property, op->extended_value);
    if (VORN_UNLIKELY(!property.name.is_string())) name_by_text(&place, &property);
    if (vm_take_object(&place, &property) || (mode != FETCH_UNSET && make_object_on_fetch(&place, &property))) {
        fetch_cell(to, property, mode);
        property.release_object(to);
    } else {
        to->set_error();
    }
    property.release_name();
    place.finish(to);
    return resume_after(f);
}

namespace {

template <int Mode> struct FetchForWrite {
    template <Kind A, Kind B>
    requires(A != Kind::Const && B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (B == Kind::Const) {
            vorn_object* object = vm_object_to_write<A>(f, op);
            if (VORN_UNLIKELY(!object)) return detour<general>(f, op);
            vval* cell = vm_peek_own_property(object, op, cache_at(f, op->extended_value));
            if (VORN_UNLIKELY(!cell)) return detour<general>(f, op);
            result(f, op)->set_indirect(cell);
            return op + 1;
        }
        return detour<general>(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) { return vm_fetch_property_for_write(f, op, Mode); }
};

// For an argument of a function that is only known now.
struct FetchArgument {
    template <Kind A, Kind B, class Then = Alone>
    requires(B == Kind::Const || (B != Kind::None && is_alone<Then>)) static VORN_INLINE Next run(Frame* f, Next op) {
        if (VORN_UNLIKELY(f->call->has(FRAME_SEND_BY_REF))) return detour<for_write>(f, op);
        return Fetch<FETCH_R>::run<A, B, Then>(f, op);
    }
    static VORN_NOINLINE Next for_write(Frame* f, Next op) {
        if (op->op1_type == OPERAND_CONST || op->op1_type == OPERAND_TMP) return vorn_report_temporary_write(f, op);
        return vm_fetch_property_for_write(f, op, FETCH_W);
    }
};

struct FetchThis {
    static VORN_INLINE Next run(Frame* f, Next op) {
        if (VORN_UNLIKELY(!f->This.is_object())) return vorn_report_missing_this(f, op);
        result(f, op)->set_object(f->This.obj);
        ++f->This.obj->gc.refcount;
        return op + 1;
    }
};

struct IssetThis {
    static Next run(Frame* f, Next op) {
        constexpr uint32_t empty_test = 1;
        result(f, op)->set_bool(f->This.is_object() != (op->extended_value & empty_test));
        return op + 1;
    }
};

} // namespace

const vm_entry vm_property[] = {
    instruction<VORN_FETCH_OBJ_R, Fetch<FETCH_R>, ThenAssign, ThenGoOn, ThenDecide, ThenSend, ThenReturn>(),
    instruction<VORN_FETCH_OBJ_IS, Fetch<FETCH_IS>>(),
    instruction<VORN_FETCH_OBJ_W, FetchForWrite<FETCH_W>>(),
    instruction<VORN_FETCH_OBJ_RW, FetchForWrite<FETCH_RW>>(),
    instruction<VORN_FETCH_OBJ_UNSET, FetchForWrite<FETCH_UNSET>>(),
    instruction<VORN_FETCH_OBJ_FUNC_ARG, FetchArgument, ThenSend>(),
    instruction<VORN_FETCH_THIS, FetchThis>(),
    instruction<VORN_ISSET_ISEMPTY_THIS, IssetThis>(),
    {},
};
