// The executor's state through a request: made at its start, taken down at its end.
#include "vorn_globals.h"

#include "Vorn/base/vorn_alloc_reset.h"
#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/runtime/vorn_modules.h"

vorn_executor_globals executor_globals;

namespace {

void call_extension_activate(void* extension) {
    if (auto hook = static_cast<vorn_extension*>(extension)->activate) hook();
}
void call_extension_deactivate(void* extension) {
    if (auto hook = static_cast<vorn_extension*>(extension)->deactivate) hook();
}

int is_request_constant(vval* value) {
    return static_cast<vorn_constant*>(value->ptr)->flags() & VORN_CONST_PERSISTENT ? VORN_HASH_APPLY_KEEP
                                                                                    : VORN_HASH_APPLY_REMOVE;
}
int is_user_function(vval* value) {
    return value->func->type == VORN_INTERNAL_FUNCTION ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_REMOVE;
}
int is_user_class(vval* value) {
    return value->ce->type == VORN_INTERNAL_CLASS ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_REMOVE;
}
int is_sole_object(vval* value) {
    value = vval_follow(value);
    return value->is_object() && value->counted->refcount == 1 ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_KEEP;
}

// Element destructor of the global variables after a fatal error, when frames were left without ending.
void release_global_unclean(vval* value) {
    if (value->is_indirect()) value = value->indirect;
    vval_ptr_dtor(value);
}

// Removes the request's entries from a table. The process's lie before them, unless a module was loaded meanwhile.
void cut_back(vorn_array* table, vorn_apply_func is_requests, bool whole) {
    if (whole) return vorn_hash_reverse_apply(table, is_requests);
    for (uint32_t i = table->used; i-- > 0;) {
        vorn_hash_bucket* bucket = &table->data[i];
        if (bucket->val.is_undef()) continue;
        if (is_requests(&bucket->val) == VORN_HASH_APPLY_KEEP) break;
        vorn_hash_del_bucket(table, bucket);
    }
}

void clean_handler_stacks() {
    auto release = [](void* cell) { vval_ptr_dtor(static_cast<vval*>(cell)); };
    vorn_stack_clean(&executor_globals.saved_error_handler_masks, nullptr, true);
    vorn_stack_clean(&executor_globals.saved_error_handlers, release, true);
    vorn_stack_clean(&executor_globals.saved_exception_handlers, release, true);
}

void release_handler(vval* handler) {
    vval old = *handler;
    handler->set_undef();
    vval_ptr_dtor(&old);
}

} // namespace

extern "C" {

void vorn_executor_activate() {
    vorn_executor_globals& eg = executor_globals;
    vorn_init_fpu();
    eg.null_value.set_null();
    eg.error_value.set_error();
    eg.symbol_table_cache_top = &eg.symbol_table_cache[0] - 1;
    eg.symbol_table_cache_limit = eg.symbol_table_cache + VORN_SYMTABLE_CACHE_SIZE - 1;
    eg.function_table = compiler_globals.function_table;
    eg.class_table = compiler_globals.class_table;
    eg.no_extensions = false;
    eg.autoload_in_progress = nullptr;
    eg.autoload_function = nullptr;
    eg.error_handling = EH_NORMAL;
    eg.flags = 0;
    vorn_vm_stack_init();
    vorn_forget_findings();
    vorn_hash_init(&eg.symbol_table, 64, vval_ptr_dtor);
    vorn_llist_apply(&vorn_extensions, call_extension_activate);
    vorn_hash_init(&eg.included_files, 8, nullptr);
    eg.tick_count = 0;
    eg.user_error_handler.set_undef();
    eg.user_exception_handler.set_undef();
    eg.current_execute_data = nullptr;
    vorn_stack_init(&eg.saved_error_handler_masks, sizeof(int32_t));
    vorn_stack_init(&eg.saved_error_handlers, sizeof(vval));
    vorn_stack_init(&eg.saved_exception_handlers, sizeof(vval));
    vorn_objects_store_init(&eg.objects_store, 1024);
    eg.vm_interrupt = false;
    eg.timed_out = false;
    std::memset(eg.iterator_slots, 0, sizeof eg.iterator_slots);
    eg.full_table_cleanup = false;
    eg.exception = nullptr;
    eg.previous_exception = nullptr;
    eg.forced_scope = nullptr;
    eg.trampoline.common.name = nullptr; // free, even if a fatal error ended the last request inside its call
    eg.iterator_capacity = 16;
    eg.iterators_used = 0;
    eg.iterators = eg.iterator_slots;
    eg.each_deprecation_shown = false;
    eg.startup_constant_count = eg.constant_table->used;
    eg.startup_function_count = eg.function_table->used;
    eg.startup_class_count = eg.class_table->used;
    eg.active = true;
}

void vorn_call_shutdown_destructors() {
    if (compiler_globals.unclean_shutdown) executor_globals.symbol_table.dtor = release_global_unclean;
    bool finished = vorn_guard([] {
        uint32_t before;
        do {
            before = executor_globals.symbol_table.count;
            vorn_hash_reverse_apply(&executor_globals.symbol_table, is_sole_object);
        } while (executor_globals.symbol_table.count != before);
        vorn_objects_store_call_destructors(&executor_globals.objects_store);
    });
    if (!finished) vorn_objects_store_mark_destructed(&executor_globals.objects_store);
}

void vorn_executor_deactivate() {
    vorn_executor_globals& eg = executor_globals;
    // The request heap is reset as a whole, so most of what lies there needs no freeing.
    bool fast = vorn_mm_reset_frees_all() && !eg.full_table_cleanup;
    vorn_guard([] { vorn_llist_destroy(&compiler_globals.open_files); });
    // Each is marked before it is closed, so after a fatal error the walk goes on with the next one.
    vorn_run_to_end([] { vorn_close_rsrc_list(&executor_globals.resource_list); });
    while (!vorn_guard([fast] { vorn_objects_store_free_object_storage(&executor_globals.objects_store, fast); })) {
    }
    eg.active = false;
    vorn_guard([] { vorn_llist_apply(&vorn_extensions, call_extension_deactivate); });
    if (fast) {
        vorn_hash_discard(eg.constant_table, eg.startup_constant_count);
        vorn_hash_discard(eg.function_table, eg.startup_function_count);
        vorn_hash_discard(eg.class_table, eg.startup_class_count);
        vorn_cleanup_internal_classes();
    } else {
        vorn_hash_graceful_reverse_destroy(&eg.symbol_table);
        release_handler(&eg.user_error_handler);
        release_handler(&eg.user_exception_handler);
        clean_handler_stacks();
        vorn_vm_stack_destroy();
        cut_back(eg.constant_table, is_request_constant, eg.full_table_cleanup);
        cut_back(eg.function_table, is_user_function, eg.full_table_cleanup);
        cut_back(eg.class_table, is_user_class, eg.full_table_cleanup);
        vorn_cleanup_internal_classes();
        while (eg.symbol_table_cache_top >= eg.symbol_table_cache) {
            vorn_hash_destroy(*eg.symbol_table_cache_top);
            _efree(*eg.symbol_table_cache_top--);
        }
        vorn_hash_destroy(&eg.included_files);
        vorn_objects_store_destroy(&eg.objects_store);
        if (eg.autoload_in_progress) {
            vorn_hash_destroy(eg.autoload_in_progress);
            _efree(eg.autoload_in_progress);
        }
        if (eg.iterators != eg.iterator_slots) _efree(eg.iterators);
    }
    eg.iterators_used = 0;
    vorn_shutdown_fpu();
}
}
