// The stack of frames, and frames of user code as they start.
#include "frame.h"

#include "Vorn/compiler/vorn_compile.h"

void vm_alloc_run_time_cache(vorn_op_array* op_array) {
    size_t size = (static_cast<size_t>(op_array->cache_size) + 7) & ~size_t{7};
    op_array->run_time_cache = static_cast<void**>(vorn_arena_alloc(&compiler_globals.arena, size));
    std::memset(op_array->run_time_cache, 0, size);
}

void vm_enter_with_extra_args(vorn_execute_data* frame, const vorn_op_array* code, vval* return_value) {
    if (code->fn_flags & VORN_FN_TRAMPOLINE) { // it collects them where they are
        vm_enter_with(frame->num_args(), frame, code, return_value);
        frame->opline = code->opcodes;
        return;
    }
    uint32_t distance = code->cv_count + code->temp_count - code->arg_count;
    bool counted = false;
    for (uint32_t i = frame->num_args(); i-- > code->arg_count;) { // last one first: the places may overlap
        vval* arg = frame->cv(i);
        counted |= arg->is_counted();
        vval_move(arg + distance, arg);
    }
    if (counted) frame->add(FRAME_EXTRA_ARGS);
    vm_enter_with(code->arg_count, frame, code, return_value);
}

static vorn_vm_stack new_page(size_t size, vorn_vm_stack prev) {
    auto* page = static_cast<vorn_vm_stack>(_emalloc(size));
    page->top = reinterpret_cast<vval*>(page + 1);
    page->end = reinterpret_cast<vval*>(reinterpret_cast<char*>(page) + size);
    page->prev = prev;
    return page;
}

static void start_stack(size_t page_size, size_t spare_cells) {
    executor_globals.vm_stack_page_size = page_size;
    vorn_vm_stack page = executor_globals.vm_stack = new_page(page_size, nullptr);
    executor_globals.vm_stack_top = page->top + spare_cells;
    executor_globals.vm_stack_end = page->end;
}

extern "C" {

void vorn_vm_stack_init() { start_stack(256 * 1024, 1); }
void vorn_vm_stack_init_ex(size_t page_size) { start_stack(page_size, 0); }

void vorn_vm_stack_destroy() {
    for (vorn_vm_stack page = executor_globals.vm_stack; page;) {
        vorn_vm_stack prev = page->prev;
        _efree(page);
        page = prev;
    }
    executor_globals.vm_stack = nullptr;
}

void* vorn_vm_stack_extend(size_t size) {
    vorn_vm_stack full = executor_globals.vm_stack;
    full->top = executor_globals.vm_stack_top;
    size_t page_size = executor_globals.vm_stack_page_size, needed = size + sizeof(vorn_vm_stack_page);
    if (needed >= page_size) needed = (needed + page_size - 1) / page_size * page_size;
    else needed = page_size;
    vorn_vm_stack page = executor_globals.vm_stack = new_page(needed, full);
    executor_globals.vm_stack_top = reinterpret_cast<vval*>(reinterpret_cast<char*>(page->top) + size);
    executor_globals.vm_stack_end = page->end;
    return page->top;
}

void vorn_init_func_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, vval* return_value) {
    frame->prev_execute_data = executor_globals.current_execute_data;
    if (!op_array->run_time_cache) vm_alloc_run_time_cache(op_array);
    vm_enter_function(frame, op_array, return_value);
}

void vorn_init_code_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, vval* return_value) {
    frame->prev_execute_data = executor_globals.current_execute_data;
    frame->opline = op_array->opcodes;
    frame->call = nullptr;
    frame->return_value = return_value;
    vorn_attach_symbol_table(frame);
    if (!op_array->run_time_cache) {
        op_array->run_time_cache = static_cast<void**>(_ecalloc(1, op_array->cache_size));
        op_array->fn_flags |= VORN_FN_OWN_CACHE;
    }
    frame->run_time_cache = op_array->run_time_cache;
    executor_globals.current_execute_data = frame;
}

void vorn_init_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, vval* return_value) {
    if (frame->has(FRAME_HAS_SYMBOL_TABLE)) vorn_init_code_execute_data(frame, op_array, return_value);
    else vorn_init_func_execute_data(frame, op_array, return_value);
}

void vorn_free_compiled_variables(vorn_execute_data* frame) { vm_release_variables(frame); }
}
