// Lets a script meet a fatal error at the allocation of its choice. It needs USE_VORN_ALLOC=0.
#include <cstdlib>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_modules.h"

namespace {

int64_t allocations_left = -1; // −1: no end

void count_allocation() {
    if (allocations_left >= 0 && allocations_left-- == 0) vorn_error_noreturn(E_ERROR, "No memory is left");
}

// void allow_allocations(int $count): so many succeed, and the next one ends the script; −1 takes that back
void fn_allow_allocations(vorn_execute_data* frame, vval*) {
    if (!read_args(frame, allocations_left)) return;
    vorn_mm_set_custom_handlers(
        vorn_mm_get_heap(),
        [](size_t size) {
            count_allocation();
            return std::malloc(size);
        },
        std::free,
        [](void* block, size_t size) {
            count_allocation();
            return std::realloc(block, size);
        });
}

constexpr vorn_function_entry functions[] = {
    function<"allow_allocations($count)">(fn_allow_allocations),
    function_table_end,
};

vorn_module_entry scarce_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "scarce",
    .functions = functions,
    .build_id = VORN_BUILD_ID,
};

} // namespace

extern "C" vorn_module_entry* get_module() { return &scarce_module; }
