// Objects from creation to their end, and the store that knows them all by handle.
#include "vorn_objects.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_exceptions.h"
#include "vorn_gc.h"
#include "vorn_generators.h"

namespace {

// A dead entry has bit 0 set: the object that is being freed, later the next free handle.
constexpr uintptr_t DEAD = 1;

bool is_dead(const vorn_object* entry) { return reinterpret_cast<uintptr_t>(entry) & DEAD; }
vorn_object* mark_dead(vorn_object* object) {
    return reinterpret_cast<vorn_object*>(reinterpret_cast<uintptr_t>(object) | DEAD);
}
vorn_object* free_entry(int32_t next) {
    return reinterpret_cast<vorn_object*>((static_cast<uintptr_t>(static_cast<intptr_t>(next)) << 1) | DEAD);
}
int32_t next_free(const vorn_object* entry) { return static_cast<int32_t>(reinterpret_cast<intptr_t>(entry) >> 1); }

VORN_COLD void grow(vorn_objects_store* store) {
    store->object_buckets = erealloc_array(store->object_buckets, size_t{store->size} * 2);
    store->size *= 2;
}

VORN_INLINE void release_properties(vorn_object* object) {
    // A table that the cycle collector is destroying has no tag: releasing it does nothing.
    if (vorn_array* table = object->properties; table && !table->is_immutable() && --table->gc.refcount == 0)
        rc_dtor_func(&table->gc);
    vval* slot = object->slots();
    for (vval* end = slot + object->ce->default_properties_count; slot != end; ++slot) vval_release(slot);
    if (VORN_UNLIKELY(object->ce->has(VORN_CLASS_USES_GUARDS))) {
        if (slot->is_string()) {
            vorn_string_release(slot->str);
        } else if (slot->is_array()) {
            vorn_hash_destroy(slot->arr);
            _efree(slot->arr);
        }
    }
}

// Contents go, memory stays.
VORN_INLINE void free_contents(vorn_object* object) {
    object->gc.type_word |= OBJECT_FREE_CALLED;
    auto free_object = object->handlers->free_object;
    if (!free_object) return;
    ++object->gc.refcount;
    if (VORN_LIKELY(free_object == vorn_object_std_dtor)) release_properties(object);
    else free_object(object);
    --object->gc.refcount;
}

VORN_NOINLINE void call_destructor(vorn_object* object) {
    object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
    bool open = vorn_destruction_suspend(); // what the script releases goes at once
    ++object->gc.refcount;
    object->handlers->destroy_object(object);
    --object->gc.refcount;
    vorn_destruction_resume(open);
}

VORN_INLINE void destruct(vorn_object* object) {
    auto destroy = object->handlers->destroy_object;
    bool has_destructor = destroy && (object->ce->destructor || destroy != vorn_objects_destroy_object);
    if (VORN_UNLIKELY(has_destructor) && !object->gc.has(OBJECT_DESTRUCTOR_CALLED)) call_destructor(object);
}

void mark_destructed(vorn_objects_store* store, const vorn_class_entry* spared) {
    if (!store->object_buckets) return;
    for (uint32_t handle = 1; handle < store->top; ++handle)
        if (vorn_object* object = store->object_buckets[handle]; !is_dead(object) && object->ce != spared)
            object->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
}

} // namespace

extern "C" {

void vorn_objects_store_init(vorn_objects_store* store, uint32_t size) {
    store->object_buckets = emalloc_array<vorn_object*>(size);
    store->object_buckets[0] = nullptr;
    store->top = 1; // handle 0 is nobody's
    store->size = size;
    store->free_list_head = -1;
}

void vorn_objects_store_destroy(vorn_objects_store* store) {
    _efree(store->object_buckets);
    store->object_buckets = nullptr;
}

VORN_HOT void vorn_objects_store_put(vorn_object* object) {
    vorn_objects_store* store = &executor_globals.objects_store;
    uint32_t handle;
    if (store->free_list_head != -1 && VORN_LIKELY(!(executor_globals.flags & EXECUTOR_OBJECT_STORE_NO_REUSE))) {
        handle = static_cast<uint32_t>(store->free_list_head);
        store->free_list_head = next_free(store->object_buckets[handle]);
    } else {
        if (VORN_UNLIKELY(store->top == store->size)) grow(store);
        handle = store->top++;
    }
    object->handle = handle;
    store->object_buckets[handle] = object;
}

VORN_HOT void vorn_objects_store_del(vorn_object* object) {
    if (VORN_UNLIKELY(object->gc.tag() == VVAL_NULL)) return; // the cycle collector has released it

    destruct(object);
    if (VORN_UNLIKELY(object->gc.refcount > 0)) return gc_check_possible_root(&object->gc); // the destructor kept it

    uint32_t handle = object->handle;
    executor_globals.objects_store.object_buckets[handle] = mark_dead(object);
    if (VORN_LIKELY(!object->gc.has(OBJECT_FREE_CALLED))) free_contents(object);
    gc_forget(&object->gc);
    _efree(reinterpret_cast<char*>(object) - object->handlers->offset);

    vorn_objects_store* store = &executor_globals.objects_store;
    store->object_buckets[handle] = free_entry(store->free_list_head);
    store->free_list_head = static_cast<int32_t>(handle);
}

void vorn_objects_store_call_destructors(vorn_objects_store* store) {
    executor_globals.flags |= EXECUTOR_OBJECT_STORE_NO_REUSE; // an object made meanwhile gets its turn as well
    for (uint32_t handle = 1; handle < store->top; ++handle) {
        vorn_object* object = store->object_buckets[handle];
        if (!is_dead(object)) destruct(object);
    }
}

void vorn_objects_store_mark_destructed(vorn_objects_store* store) { mark_destructed(store, nullptr); }
void vorn_objects_store_drop_destructors(vorn_objects_store* store) { mark_destructed(store, vorn_ce_generator); }

void vorn_objects_store_free_object_storage(vorn_objects_store* store, bool fast_shutdown) {
    vorn_objects_store_mark_destructed(store); // no script runs among objects that are half gone
    for (uint32_t handle = store->top; handle-- > 1;) {
        vorn_object* object = store->object_buckets[handle];
        if (is_dead(object) || object->gc.has(OBJECT_FREE_CALLED)) continue;
        // The request heap is about to go as a whole.
        if (fast_shutdown && object->handlers->free_object == vorn_object_std_dtor)
            object->gc.type_word |= OBJECT_FREE_CALLED;
        else free_contents(object);
    }
}

VORN_HOT void vorn_object_std_init(vorn_object* object, vorn_class_entry* ce) {
    object->gc = {1, VVAL_OBJECT | uint32_t{GC_FLAG_COLLECTABLE}};
    object->ce = ce;
    object->properties = nullptr;
    vorn_objects_store_put(object);
    if (VORN_UNLIKELY(ce->has(VORN_CLASS_USES_GUARDS))) object->slots()[ce->default_properties_count].set_undef();
}

VORN_HOT vorn_object* vorn_objects_new(vorn_class_entry* ce) {
    auto* object = static_cast<vorn_object*>(_emalloc(sizeof(vorn_object) + vorn_object_slots_size(ce)));
    vorn_object_std_init(object, ce);
    object->handlers = &std_object_handlers;
    return object;
}

VORN_HOT __attribute__((flatten)) vorn_object* vorn_objects_make(vorn_class_entry* ce) {
    vorn_object* object = vorn_objects_new(ce);
    vorn_copy_default_properties(object, ce);
    return object;
}

VORN_HOT void vorn_object_std_dtor(vorn_object* object) { release_properties(object); }
}

namespace {

// May the destructor run from here? Reports if not.
bool may_destruct(const vorn_object* object, const vorn_function* destructor) {
    if (destructor->has(VORN_FN_PUBLIC) || !destructor->has(VORN_FN_VISIBILITY)) return true;
    const char *visibility = vorn_visibility_name(destructor->common.fn_flags), *name = object->ce->name->bytes;
    if (!executor_globals.current_execute_data) {
        vorn_error(E_WARNING, "Call to %s %s::__destruct() from context '' during shutdown ignored", visibility, name);
        return false;
    }
    vorn_class_entry* scope = vorn_get_executed_scope();
    if (destructor->has(VORN_FN_PRIVATE) ? object->ce == scope
                                         : vorn_check_protected(vorn_function_root_class(destructor), scope))
        return true;
    vorn_throw_error(nullptr, "Call to %s %s::__destruct() from context '%s'", visibility, name,
                     scope ? scope->name->bytes : "");
    return false;
}

} // namespace

extern "C" {

void vorn_objects_destroy_object(vorn_object* object) {
    vorn_function* destructor = object->ce->destructor;
    if (!destructor || !may_destruct(object, destructor)) return;

    // An exception on its way waits while the destructor runs, and follows one that the destructor throws.
    vorn_object* pending = executor_globals.exception;
    if (pending == object) vorn_error_noreturn(E_CORE_ERROR, "Attempt to destruct pending exception");
    executor_globals.exception = nullptr;

    vval result;
    vorn_call_known_method(destructor, object, &result);
    vval_release(&result);
    vorn_exception_resume(pending);
}

vorn_object* vorn_objects_clone_obj(vval* object) {
    vorn_object *from = object->obj, *to = vorn_objects_new(from->ce);
    for (int32_t i = 0; i < from->ce->default_properties_count; ++i) to->slots()[i].set_undef();
    vorn_objects_clone_members(to, from);
    return to;
}
}

namespace {

// Adds the elements of one object's table to another's. Those that stand for a declared property do so there as well.
void copy_properties(vorn_array* table, vorn_object* to, const vorn_array* source, vorn_object* from) {
    bool was_empty = table->count == 0;
    table->flags |= source->flags & HASH_FLAG_HAS_EMPTY_IND;
    for (const vorn_hash_bucket& bucket : vorn_each(source)) {
        vval value;
        vval_move(&value, &bucket.val);
        if (value.is_indirect()) value.indirect = to->slots() + (value.indirect - from->slots());
        else vval_add_ref(&value);
        if (!bucket.key) vorn_hash_index_update(table, bucket.h, &value);
        else if (was_empty) vorn_hash_add_new(table, bucket.key, &value);
        else vorn_hash_update(table, bucket.key, &value);
    }
}

} // namespace

extern "C" {

void vorn_objects_clone_members(vorn_object* to, vorn_object* from) {
    vorn_class_entry* ce = from->ce;
    if (ce->default_properties_count) {
        for (int32_t i = 0; i < ce->default_properties_count; ++i) {
            vval copy;
            vval_move(&copy, &from->slots()[i]);
            vval_add_ref(&copy);
            vval_replace(&to->slots()[i], &copy);
        }
    } else if (from->properties && !ce->clone && from->handlers == &std_object_handlers) {
        if (!from->properties->is_immutable()) ++from->properties->gc.refcount;
        to->properties = from->properties; // until one of them writes
        return;
    }

    if (from->properties && from->properties->count) {
        if (to->properties) vorn_own_properties(to);
        else to->properties = vorn_new_array(from->properties->count);
        copy_properties(to->properties, to, from->properties, from);
    }

    if (ce->clone) {
        vval result;
        vorn_call_known_method(ce->clone, to, &result);
        vval_release(&result);
    }
}

void vorn_separate_properties(vorn_object* object) {
    vorn_array* shared = object->properties;
    vorn_array* own = object->ce->default_properties_count ? vorn_array_dup_indirect(shared) : vorn_array_dup(shared);
    if (!shared->is_immutable()) --shared->gc.refcount;
    object->properties = own;
}

const char* vorn_visibility_name(uint32_t flags) {
    if (flags & (VORN_FN_PRIVATE | VORN_FN_SHADOW)) return "private";
    if (flags & VORN_FN_PROTECTED) return "protected";
    return flags & VORN_FN_PUBLIC ? "public" : "";
}
}
