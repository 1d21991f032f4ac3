// The heap for tests/tools/memory_sweep; it needs USE_VORN_ALLOC=0. Every block is the C library's, so that the
// sanitizers see it, and yet all blocks end with their request, so that they see a pointer that outlives it too. The
// request's variables say what happens:
//   SWEEP_AT      the number of the allocation that meets the memory limit, from 1
//   SWEEP_AGAIN   from then on, every so many allocations meet it too
//   SWEEP_PLACES  a file for the first allocation of each chain of callers: its number, and two hashes of the chain
//   SWEEP_TRACE   if set, the callers of the allocations that fail go to standard error
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Vorn/base/vorn_memory_limit.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_modules.h"
#include "main/zovu.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#else
#define __sanitizer_print_stack_trace()
#define __lsan_do_recoverable_leak_check() 0
#endif

extern "C" void* __libc_stack_end;

namespace {

constexpr int near_callers = 6, far_callers = 10; // the first three are the heap's own
constexpr int most_traces = 3;

struct place {
    uint64_t allocation, near, far;
};

enum class phase { before_request, counting, reporting, ended };

phase now = phase::before_request;
bool serves_requests; // the process's own start is over
std::unordered_set<void*> blocks;
uint64_t allocations, fails_at, fails_again;
int traces_left;
char* places_file;
std::vector<place> places;
std::unordered_set<uint64_t> chains_seen;
zovu_module front_end; // its own hooks

// Only the offsets within pages count, which are the same wherever a library is loaded. Libraries keep no frame
// pointers, so the walk ends at the first that makes no sense.
__attribute__((noinline, no_sanitize("address", "undefined"))) void note_place() {
    struct frame {
        frame* caller;
        uintptr_t return_address;
    };
    auto* at = static_cast<frame*>(__builtin_frame_address(0))->caller;
    place here{allocations};
    for (int depth = 0; depth < far_callers; ++depth) {
        here.far = (here.far ^ (at->return_address & 0xFFF)) * 0x100000001B3 + 1;
        if (depth < near_callers) here.near = here.far;
        if (at->caller <= at || at->caller + 1 > __libc_stack_end) break;
        at = at->caller;
    }
    if (chains_seen.insert(here.far).second) places.push_back(here);
}

// As the heap does it: the limit rests while the error is reported.
[[noreturn]] void meet_limit() {
    fails_at = fails_again ? allocations + fails_again : 0;
    if (traces_left > 0 && traces_left--) {
        std::fprintf(stderr, "Allocation %lu fails:\n", allocations);
        __sanitizer_print_stack_trace();
    }
    now = phase::reporting;
    vorn_guard([] { vorn_error_noreturn(E_ERROR, "Allowed memory size exhausted"); });
    now = phase::counting;
    vorn_bailout();
}

// The heap's reset doesn't call custom handlers; the first allocation for the next request makes up for it.
void end_blocks() {
    for (void* block : std::exchange(blocks, {})) std::free(block);
    now = phase::before_request;
}

void* reallocate(void* block, size_t size) {
    if (now == phase::ended) end_blocks();
    if (now == phase::counting && vorn_memory_limit() != SIZE_MAX) {
        ++allocations;
        if (places_file) note_place();
        if (allocations == fails_at) meet_limit();
    }
    const int error = errno;
    blocks.erase(block);
    block = __vorn_realloc(block, size ? size : 1);
    if (serves_requests) blocks.insert(block);
    errno = error;
    return block;
}

void release(void* block) {
    blocks.erase(block);
    std::free(block);
}

const char* variable(const char* name) { return front_end.getenv(name, std::strlen(name)); }

uint64_t number(const char* name) {
    const char* text = variable(name);
    return text ? std::strtoull(text, nullptr, 10) : 0;
}

int begin_request() {
    allocations = 0;
    fails_at = number("SWEEP_AT");
    fails_again = number("SWEEP_AGAIN");
    traces_left = variable("SWEEP_TRACE") ? most_traces : 0;
    if (const char* path = variable("SWEEP_PLACES")) places_file = strdup(path);
    int result = front_end.activate();
    now = phase::counting;
    return result;
}

// The last line has the number of all allocations.
void write_places() {
    places.push_back({allocations});
    if (FILE* file = std::fopen(places_file, "w")) {
        for (const place& each : places) std::fprintf(file, "%lu %lu %lu\n", each.allocation, each.near, each.far);
        std::fclose(file);
    }
    places.clear();
    chains_seen.clear();
    std::free(std::exchange(places_file, nullptr));
}

int end_request() {
    if (places_file) write_places();
    int result = front_end.deactivate();
    now = phase::ended;
    serves_requests = true;
    return result;
}

// bool memory_is_lost(): whether the C library has blocks that nothing points to; they are listed on standard error
void fn_memory_is_lost(vorn_execute_data*, vval* return_value) {
    return_value->set_bool(__lsan_do_recoverable_leak_check() != 0);
}

int start_module(int, int) {
    front_end = zovu_module_record;
    zovu_module_record.activate = begin_request;
    zovu_module_record.deactivate = end_request;
    vorn_mm_set_custom_handlers(
        vorn_mm_get_heap(), [](size_t size) { return reallocate(nullptr, size); }, release, reallocate);
    return SUCCESS;
}

int stop_module(int, int) {
    vorn_mm_set_custom_handlers(vorn_mm_get_heap(), __vorn_malloc, std::free, __vorn_realloc);
    return SUCCESS;
}

constexpr vorn_function_entry functions[] = {
    function<"memory_is_lost()">(fn_memory_is_lost),
    function_table_end,
};

vorn_module_entry sweep_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "sweep",
    .functions = functions,
    .module_startup = start_module,
    .module_shutdown = stop_module,
    .build_id = VORN_BUILD_ID,
};

} // namespace

extern "C" vorn_module_entry* get_module() { return &sweep_module; }
