#include "vorn_types.h"

#include <cstdlib>
#include <utility>

#include "Vorn/compiler/vorn_ast.h"
#include "Vorn/objects/vorn_gc.h"
#include "Vorn/objects/vorn_objects.h"
#include "Vorn/runtime/vorn_list.h"
#include "vorn_alloc.h"
#include "vorn_errors.h"
#include "vorn_hash.h"
#include "vorn_platform.h"
#include "vorn_string.h"

static void vorn_reference_destroy(vorn_reference* reference) {
    vval_release(&reference->val);
    efree_sized<sizeof(vorn_reference)>(reference);
}

VORN_INLINE static void destroy(vorn_refcounted* record) {
    switch (record->tag()) {
    case VVAL_STRING: pefree(record, record->has(GC_FLAG_PERSISTENT)); break;
    case VVAL_ARRAY: vorn_array_destroy(reinterpret_cast<vorn_array*>(record)); break;
    case VVAL_OBJECT: vorn_objects_store_del(reinterpret_cast<vorn_object*>(record)); break;
    case VVAL_RESOURCE: vorn_list_free(reinterpret_cast<vorn_resource*>(record)); break;
    case VVAL_REFERENCE: vorn_reference_destroy(reinterpret_cast<vorn_reference*>(record)); break;
    case VVAL_CONSTANT_AST: vorn_ast_ref_destroy(reinterpret_cast<vorn_ast_ref*>(record)); break;
    default: break; // an array that is being destroyed already, met through a cycle
    }
}

// Destroying a value destroys what it holds, one level of the stack for each level of nesting. Once half the stack is
// used up, containers go through a queue instead. The order stays the same: a container's contents before its
// neighbours.

namespace {

struct {
    vorn_refcounted** records;
    size_t count;
    size_t capacity;
    bool open; // an outer call works the queue
} queue;

VORN_COLD void destroy_deep(vorn_refcounted* record) {
    gc_forget(record); // a record without holders must not meet the cycle collector
    if (queue.count == queue.capacity) {
        queue.capacity = queue.capacity ? queue.capacity * 2 : 1024;
        queue.records =
            static_cast<vorn_refcounted**>(_safe_realloc(queue.records, queue.capacity, sizeof(vorn_refcounted*), 0));
    }
    queue.records[queue.count++] = record;
    if (queue.open) return;

    queue.open = true;
    for (size_t bottom = queue.count - 1; queue.count > bottom;) {
        size_t top = --queue.count;
        destroy(queue.records[top]);
        if (queue.count > top + 1) // its contents, the first one on top
            for (size_t last = queue.count - 1; top < last; ++top, --last)
                std::swap(queue.records[top], queue.records[last]);
    }
    queue.open = false;
    if (queue.count == 0 && queue.capacity > 4096) {
        std::free(queue.records);
        queue.records = nullptr;
        queue.capacity = 0;
    }
}

} // namespace

uint32_t vorn_interruptions;

bool vorn_destruction_suspend() {
    ++vorn_interruptions;
    bool open = queue.open;
    queue.open = false;
    return open;
}

void vorn_destruction_resume(bool open) {
    queue.open = open;
    --vorn_interruptions;
}

void vorn_destruction_reset() {
    ++vorn_interruptions; // nothing that runs from now on belongs to what the jump has cut short
    queue.open = false;
    queue.count = 0;
}

VORN_HOT void rc_dtor_func(vorn_refcounted* record) {
    if (VORN_LIKELY(record->type_word == VVAL_STRING)) return _efree(record);
    bool container = record->tag() == VVAL_ARRAY || record->tag() == VVAL_OBJECT || record->tag() == VVAL_REFERENCE;
    if (VORN_UNLIKELY(vorn_stack_pointer() < vorn_machine_stack.half) && container) destroy_deep(record);
    else destroy(record);
}

void vval_ptr_dtor(vval* value) { vval_release(value); }

void vval_internal_ptr_dtor(vval* value) {
    if (!value->is_counted() || --value->counted->refcount) return;
    if (!value->is_string())
        vorn_error_noreturn(E_CORE_ERROR, "Internal vval's can't be arrays, objects, resources or reference");
    __builtin_free(value->str);
}

void vval_add_ref(vval* value) {
    if (value->is_reference() && value->counted->refcount == 1) vval_copy(value, &value->ref->val);
    else vval_hold(value);
}

void vval_copy_ctor_func(vval* value) {
    if (value->is_array()) value->set_new_array(vorn_array_dup(value->arr));
    else if (value->is_string()) value->set_new_string(vorn_string_init(vorn_view(value->str)));
}
