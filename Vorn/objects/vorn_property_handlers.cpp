// Properties as objects have them by default: whom a name means for the calling code, declared cells and dynamic ones,
// and the magic methods that stand in for what is missing or hidden.
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "visibility.h"

namespace {

constexpr intptr_t REFUSED = 0; // beside the places that a cache holds

bool is_illegal(const vorn_string* name) { return name->len > 0 && name->bytes[0] == '\0'; }

VORN_COLD void report_illegal_name() { vorn_throw_error(nullptr, "Cannot access property started with '\\0'"); }

// The calling class's own private property wins over what its descendants made of the name.
vorn_property_info* private_of_scope(const vorn_class_entry* ce, vorn_string* name) {
    vorn_class_entry* scope = vorn_calling_scope();
    if (!scope || scope == ce || !is_proper_ancestor(scope, ce)) return nullptr;
    auto* info = vorn_hash_find_ptr<vorn_property_info>(&scope->properties_info, name);
    return info && info->flags & VORN_FN_PRIVATE ? info : nullptr;
}

// Whether a cell of a property table leads to a declared property of this object.
bool is_own_slot(const vorn_object* object, const vval* cell) {
    const vval *slots = object->slots(), *end = slots + object->ce->default_properties_count;
    return cell->is_indirect() && cell->indirect >= slots && cell->indirect < end;
}

} // namespace

extern "C" {

vorn_class_entry* vorn_calling_scope() {
    return executor_globals.forced_scope ? executor_globals.forced_scope : vorn_get_executed_scope();
}

vorn_property_info* vorn_get_property_info(const vorn_class_entry* ce, vorn_string* name, bool silent) {
    auto* info = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name);
    if (!info) {
        if (VORN_LIKELY(!is_illegal(name))) return nullptr;
        if (!silent) report_illegal_name();
        return VORN_PROPERTY_WRONG;
    }
    bool hidden = info->flags & VORN_FN_SHADOW;
    bool accessible = !hidden && is_accessible(info, ce);
    if (!accessible || (info->flags & (VORN_FN_SHADOWS_PRIVATE | VORN_FN_PRIVATE)) == VORN_FN_SHADOWS_PRIVATE) {
        if (vorn_property_info* own = private_of_scope(ce, name)) return own;
        if (hidden) return nullptr;
        if (accessible) return info;
        if (!silent)
            vorn_throw_error(nullptr, "Cannot access %s property %s::$%s", vorn_visibility_name(info->flags),
                             ce->name->bytes, name->bytes);
        return VORN_PROPERTY_WRONG;
    }
    if (VORN_UNLIKELY(info->flags & VORN_FN_STATIC) && !silent)
        vorn_error(E_NOTICE, "Accessing static property %s::$%s as non static", ce->name->bytes, name->bytes);
    return info;
}

int vorn_check_property_access(const vorn_object* object, vorn_string* key) {
    const char *class_part = nullptr, *text = nullptr;
    vorn_property_info* info;
    bool is_plain = !is_illegal(key);
    if (is_plain && !object->ce->default_properties_count) return SUCCESS;
    if (!is_plain) {
        size_t length;
        if (vorn_unmangle_property_name_ex(key, &class_part, &text, &length) != SUCCESS) return FAILURE;
        vorn_string* name = vorn_string_init(text, length);
        info = vorn_get_property_info(object->ce, name, true);
        vorn_string_release(name);
    } else {
        info = vorn_get_property_info(object->ce, key, true);
    }
    // Of several properties with one name, the code sees the one that it would read. Static ones hide nothing.
    if (info && info != VORN_PROPERTY_WRONG && !(info->flags & VORN_FN_STATIC))
        return vorn_string_equals(info->name, key) ? SUCCESS : FAILURE;
    bool names_class = class_part && *class_part != '*';
    return is_plain || (info != VORN_PROPERTY_WRONG && !names_class) ? SUCCESS : FAILURE;
}

bool vorn_lists_property(const vorn_object* object, const vorn_hash_bucket* element) {
    if (!element->key || (is_illegal(element->key) && !element->val.is_indirect())) return true;
    // An object that reads properties in a way of its own lists elements or what it computes under plain names. No
    // declared property hides those.
    if (object->handlers->read_property != vorn_std_read_property && !is_illegal(element->key) &&
        !is_own_slot(object, &element->val))
        return true;
    return vorn_check_property_access(object, element->key) == SUCCESS;
}
}

namespace {

VORN_NOINLINE intptr_t find_place(vorn_class_entry* ce, vorn_string* name, bool silent, void** cache_slot) {
    const vorn_property_info* info = vorn_get_property_info(ce, name, silent);
    if (info == VORN_PROPERTY_WRONG) return REFUSED;
    if (info && info->flags & VORN_FN_STATIC) return VORN_DYNAMIC_PROPERTY; // not remembered: each access is noticed
    intptr_t place = info ? static_cast<intptr_t>(info->offset) : VORN_DYNAMIC_PROPERTY;
    if (cache_slot) {
        cache_slot[0] = ce;
        cache_slot[1] = reinterpret_cast<void*>(place);
    }
    return place;
}

VORN_INLINE intptr_t place_of(vorn_class_entry* ce, vorn_string* name, bool silent, void** cache_slot) {
    if (cache_slot && cache_slot[0] == ce) return reinterpret_cast<intptr_t>(cache_slot[1]);
    return find_place(ce, name, silent, cache_slot);
}

VORN_INLINE vval* find_dynamic(vorn_object* object, vorn_string* name, void** cache_slot) {
    if (!object->properties) return nullptr;
    if (cache_slot && cache_slot[0] == object->ce)
        return vorn_find_dynamic_property(object->properties, name, cache_slot);
    return vorn_hash_find(object->properties, name);
}

vval* find_dynamic_for_write(vorn_object* object, vorn_string* name) {
    return object->properties ? vorn_hash_find(vorn_own_properties(object), name) : nullptr;
}

vorn_array* make_properties(vorn_object* object) {
    if (!object->properties) rebuild_object_properties(object);
    return object->properties;
}

VORN_COLD void report_undefined(const vorn_class_entry* ce, const vorn_string* name) {
    vorn_error(E_NOTICE, "Undefined property: %s::$%s", ce->name->bytes, name->bytes);
}

// Magic methods being asked about one property. A bit of its guard is set for each one that runs, which keeps them from
// being asked about the same property again. The script may drop the object and the variable that the name came from,
// so both are held.
struct magic_access {
    vorn_object* object;
    vorn_string* name;
    uint32_t* guard; // stays in its place as long as a bit is set
    uint32_t bits;   // ours
    magic_access* outer;
};

magic_access* innermost_access; // for a fatal error, which ends them all

void begin_magic(magic_access& access, vorn_object* object, vorn_string* name, uint32_t* guard) {
    ++object->gc.refcount;
    access = {object, vorn_string_copy(name), guard, 0, innermost_access};
    innermost_access = &access;
}

void end_magic(const magic_access& access) {
    *access.guard &= ~access.bits;
    innermost_access = access.outer;
    vorn_string_release(access.name);
    vorn_release(&access.object->gc);
}

void call_magic(magic_access& access, vorn_property_guard bit, vorn_function* method, vval* value, vval* result) {
    vval args[2];
    args[0].set_string(access.name);
    if (value) vval_move(&args[1], value);
    *access.guard |= bit;
    access.bits |= bit;
    vorn_call_known_method(method, access.object, result, value ? 2 : 1, args);
}

bool ask_magic(magic_access& access, vorn_property_guard bit, vorn_function* method) {
    vval result;
    call_magic(access, bit, method, nullptr, &result);
    bool yes = vval_is_true(&result);
    vval_release(&result);
    return yes;
}

// A name that is no string is converted for the time of the access; such an access has no cache.
template <class Access> VORN_INLINE auto with_name(vval* name, void** cache_slot, Access access) {
    if (VORN_LIKELY(name->is_string())) return access(name->str, cache_slot);
    vorn_string* text = vval_get_string_func(name);
    auto found = access(text, nullptr);
    vorn_string_release(text);
    return found;
}

VORN_NOINLINE vval* read_missing(vorn_object* object, vorn_string* name, int mode, vval* result) {
    vorn_class_entry* ce = object->ce;
    vval* const none = &executor_globals.null_value;
    bool silent = mode == FETCH_IS, asks = silent && ce->magic_isset;
    if (ce->magic_get || asks) {
        uint32_t* guard = vorn_get_property_guard(object, name);
        bool gets = ce->magic_get && !(*guard & IN_GET);
        if (asks && *guard & IN_ISSET) asks = false;
        if (asks || gets) {
            magic_access access;
            begin_magic(access, object, name, guard);
            result->set_undef();
            if (asks) {
                gets = ask_magic(access, IN_ISSET, ce->magic_isset) && gets;
                *guard &= ~uint32_t{IN_ISSET}; // the getter may ask again
            }
            if (gets) call_magic(access, IN_GET, ce->magic_get, nullptr, result);
            bool for_change = mode == FETCH_W || mode == FETCH_RW || mode == FETCH_UNSET;
            if (for_change && !result->is_undef() && !result->is_reference() && !result->is_object())
                vorn_error(E_NOTICE, "Indirect modification of overloaded property %s::$%s has no effect",
                           ce->name->bytes, name->bytes);
            end_magic(access);
            return result->is_undef() ? none : result;
        }
    }
    if (silent) return none;
    if (ce->magic_get && is_illegal(name)) report_illegal_name();
    else report_undefined(ce, name);
    return none;
}

VORN_INLINE vval* read(vorn_object* object, vorn_string* name, int mode, void** cache_slot, vval* result) {
    intptr_t place = place_of(object->ce, name, mode == FETCH_IS || object->ce->magic_get, cache_slot);
    if (VORN_LIKELY(place > 0)) {
        vval* cell = object->slot(static_cast<uint32_t>(place));
        if (VORN_LIKELY(!cell->is_undef())) return cell;
    } else if (place != REFUSED) {
        if (vval* found = find_dynamic(object, name, cache_slot)) return found;
    } else if (executor_globals.exception) {
        return &executor_globals.null_value;
    }
    return read_missing(object, name, mode, result);
}

// As `=` does.
VORN_INLINE void assign(vval* cell, vval* value) {
    vval fresh;
    vval_copy_deref(&fresh, value);
    cell = vval_deref(cell);
    if (VORN_LIKELY(!cell->is_object() || !cell->obj->handlers->set_value)) return vval_replace(cell, &fresh);
    cell->obj->handlers->set_value(cell, &fresh); // copies what it keeps
    vval_release(&fresh);
}

// A property that the object doesn't have yet.
void create(vorn_object* object, vorn_string* name, intptr_t place, vval* value) {
    vval copy;
    vval_copy_deref(&copy, value);
    if (place > 0) vval_move(object->slot(static_cast<uint32_t>(place)), &copy);
    else vorn_hash_update(make_properties(object), name, &copy);
}

// False: the setter is at work on this property.
bool write_by_magic(vorn_object* object, vorn_string* name, vval* value) {
    uint32_t* guard = vorn_get_property_guard(object, name);
    if (*guard & IN_SET) return false;
    magic_access access;
    begin_magic(access, object, name, guard);
    vval ignored;
    call_magic(access, IN_SET, object->ce->magic_set, value, &ignored);
    vval_release(&ignored);
    end_magic(access);
    return true;
}

VORN_INLINE void write(vorn_object* object, vorn_string* name, vval* value, void** cache_slot) {
    vorn_class_entry* ce = object->ce;
    intptr_t place = place_of(ce, name, ce->magic_set, cache_slot);
    if (VORN_LIKELY(place > 0)) {
        vval* cell = object->slot(static_cast<uint32_t>(place));
        if (VORN_LIKELY(!cell->is_undef())) return assign(cell, value);
    } else if (place != REFUSED) {
        if (vval* found = find_dynamic_for_write(object, name)) return assign(found, value);
    } else if (executor_globals.exception) {
        return;
    }
    if (ce->magic_set && write_by_magic(object, name, value)) return;
    if (VORN_UNLIKELY(place == REFUSED)) { // the setter itself writes what it can't reach
        if (is_illegal(name)) report_illegal_name();
        return;
    }
    create(object, name, place, value);
}

vval* cell_for(vorn_object* object, vorn_string* name, int mode, void** cache_slot) {
    vorn_class_entry* ce = object->ce;
    intptr_t place = place_of(ce, name, ce->magic_get, cache_slot);
    if (place == REFUSED) return nullptr;
    vval* cell = place > 0 ? object->slot(static_cast<uint32_t>(place)) : find_dynamic_for_write(object, name);
    if (VORN_LIKELY(cell && !cell->is_undef())) return cell;
    if (ce->magic_get && !(*vorn_get_property_guard(object, name) & IN_GET)) return nullptr; // the getter's turn

    if (place > 0) cell->set_null();
    else cell = vorn_hash_add_empty_element(make_properties(object), name);
    if (mode != FETCH_R && mode != FETCH_RW) return cell;

    // A script that hears of it may move the cell, remove it or drop the object; then the change goes to nothing.
    ++object->gc.refcount;
    vorn_string_copy(name);
    report_undefined(ce, name);
    cell = object->gc.refcount > 1 ? cell_for(object, name, FETCH_W, nullptr) : &executor_globals.error_value;
    vorn_string_release(name);
    vorn_release(&object->gc);
    return cell;
}

int has(vorn_object* object, vorn_string* name, int check, void** cache_slot) {
    enum { IS_SET, NOT_EMPTY, EXISTS };
    vorn_class_entry* ce = object->ce;
    intptr_t place = place_of(ce, name, true, cache_slot);
    vval* value = nullptr;
    if (place > 0) value = object->slot(static_cast<uint32_t>(place));
    else if (place != REFUSED) value = find_dynamic(object, name, cache_slot);
    if (value && !value->is_undef()) {
        if (check == EXISTS) return 1;
        value = vval_deref(value);
        return check == NOT_EMPTY ? vval_is_true(value) : !value->is_null();
    }
    if (check == EXISTS || !ce->magic_isset || executor_globals.exception) return 0;

    uint32_t* guard = vorn_get_property_guard(object, name);
    if (*guard & IN_ISSET) return 0;
    magic_access access;
    begin_magic(access, object, name, guard);
    bool yes = ask_magic(access, IN_ISSET, ce->magic_isset);
    if (yes && check == NOT_EMPTY)
        yes = !executor_globals.exception && ce->magic_get && !(*guard & IN_GET) &&
              ask_magic(access, IN_GET, ce->magic_get);
    end_magic(access);
    return yes;
}

void unset(vorn_object* object, vorn_string* name, void** cache_slot) {
    vorn_class_entry* ce = object->ce;
    intptr_t place = place_of(ce, name, ce->magic_unset, cache_slot);
    if (place > 0) {
        vval* cell = object->slot(static_cast<uint32_t>(place));
        if (!cell->is_undef()) {
            vval old = *cell;
            cell->set_undef();
            if (object->properties) object->properties->flags |= HASH_FLAG_HAS_EMPTY_IND;
            return vval_release(&old);
        }
    } else if (place != REFUSED) {
        if (object->properties && vorn_hash_del(vorn_own_properties(object), name) == SUCCESS) return;
    } else if (executor_globals.exception) {
        return;
    }
    if (!ce->magic_unset) return;
    uint32_t* guard = vorn_get_property_guard(object, name);
    if (!(*guard & IN_UNSET)) {
        magic_access access;
        begin_magic(access, object, name, guard);
        vval ignored;
        call_magic(access, IN_UNSET, ce->magic_unset, nullptr, &ignored);
        vval_release(&ignored);
        end_magic(access);
    } else if (is_illegal(name)) {
        report_illegal_name();
    }
}

// Most objects need a guard for one name at a time. It lies in the spare word of the hidden slot, whose value is the
// name. With more names in use at once the slot holds a table, which points to that word (tagged) and to others.

void free_guard(vval* value) {
    if (!(value->bits & 1)) _efree_8(value->ptr);
}

uint32_t* add_guard(vorn_array* table, vorn_string* name) {
    auto* word = static_cast<uint32_t*>(_emalloc_8());
    *word = 0;
    vorn_hash_add_ptr(table, name, word);
    return word;
}

} // namespace

void vorn_clear_property_guards() {
    for (; innermost_access; innermost_access = innermost_access->outer)
        *innermost_access->guard &= ~innermost_access->bits;
}

extern "C" {

uint32_t* vorn_get_property_guard(vorn_object* object, vorn_string* name) {
    vval* slot = object->slots() + object->ce->default_properties_count;
    if (slot->is_array()) {
        auto word = reinterpret_cast<uintptr_t>(vorn_hash_find_ptr(slot->arr, name));
        return word ? reinterpret_cast<uint32_t*>(word & ~uintptr_t{1}) : add_guard(slot->arr, name);
    }
    if (slot->is_string()) {
        if (vorn_string_equals(slot->str, name)) return &slot->aux;
        if (slot->aux != 0) {
            auto* table = emalloc<vorn_array>();
            vorn_hash_init(table, 8, free_guard);
            vorn_hash_add_ptr(table, slot->str, reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(&slot->aux) | 1));
            vorn_string_release(slot->str);
            slot->set_new_array(table);
            return add_guard(table, name);
        }
        vorn_string_release(slot->str);
    }
    slot->set_string(vorn_string_copy(name));
    slot->aux = 0;
    return &slot->aux;
}

void rebuild_object_properties(vorn_object* object) {
    if (object->properties) return;
    vorn_class_entry* ce = object->ce;
    vorn_array* table = object->properties = vorn_new_array(ce->default_properties_count);
    if (!ce->default_properties_count) return;
    vorn_hash_real_init_mixed(table);
    each_property(ce, [=](const vorn_property_info* info) {
        vval cell;
        cell.set_indirect(object->slot(info->offset));
        if (cell.indirect->is_undef()) table->flags |= HASH_FLAG_HAS_EMPTY_IND;
        vorn_hash_add(table, info->name, &cell);
        return 0;
    });
}

vorn_array* vorn_std_get_properties(vval* object) { return make_properties(object->obj); }

VORN_HOT vval* vorn_std_read_property(vval* object, vval* name, int mode, void** cache_slot, vval* result) {
    return with_name(name, cache_slot,
                     [=](vorn_string* text, void** cache) { return read(object->obj, text, mode, cache, result); });
}

VORN_HOT void vorn_std_write_property(vval* object, vval* name, vval* value, void** cache_slot) {
    with_name(name, cache_slot, [=](vorn_string* text, void** cache) {
        write(object->obj, text, value, cache);
        return 0;
    });
}

vval* vorn_std_get_property_ptr_ptr(vval* object, vval* name, int mode, void** cache_slot) {
    return with_name(name, cache_slot,
                     [=](vorn_string* text, void** cache) { return cell_for(object->obj, text, mode, cache); });
}

int vorn_std_has_property(vval* object, vval* name, int check, void** cache_slot) {
    return with_name(name, cache_slot,
                     [=](vorn_string* text, void** cache) { return has(object->obj, text, check, cache); });
}

void vorn_std_unset_property(vval* object, vval* name, void** cache_slot) {
    with_name(name, cache_slot, [=](vorn_string* text, void** cache) {
        unset(object->obj, text, cache);
        return 0;
    });
}
}
