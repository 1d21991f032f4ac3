// The heap for tests/tools/memory_sweep; it needs USE_VORN_ALLOC=0. Every block is the C library's, so that the
// sanitizers see it, and yet all blocks end with their request, so that they see a pointer that outlives it too. The
// request's variables say what happens:
//   SWEEP_AT        the number of the allocation that meets the memory limit, from 1
//   SWEEP_CHAIN     the hash of a chain of callers, which is even: its first allocation meets the limit, if that is
//                   sooner; one more stands for its second
//   SWEEP_AGAIN     from then on, every so many allocations meet it too
//   SWEEP_THOROUGH  1: the engine frees its tables entry by entry, as after dl(), and doesn't leave them to the reset
//   SWEEP_AFTERMATH code that runs as the first shutdown function, if memory has run out by then
//   SWEEP_FAILURE   a file that gets the number of the first allocation that failed, as soon as it has
//   SWEEP_PLACES    a file for the first two allocations of each chain: the number, and two hashes of the chain
//   SWEEP_TRACE     1: the callers of the allocations that fail go to standard error
#include <link.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Vorn/base/vorn_alloc_reset.h"
#include "Vorn/base/vorn_memory_limit.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_modules.h"
#include "Vorn/vm/vorn_execute.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/script/callbacks.h"
#include "main/zovu.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#else
#define __sanitizer_print_stack_trace()
#define __lsan_do_recoverable_leak_check() 0
#endif

extern "C" void* __libc_stack_end;

namespace {

constexpr int near_callers = 4, far_callers = 9; // the first is the heap's own
constexpr int most_traces = 3;
constexpr uint64_t aftermath_allocations = 10000;

struct place {
    uint64_t allocation, near, far;
};

bool counting, has_failed;
std::unordered_set<void*> blocks;
uint64_t allocations, fails_at, failing_chain, fails_again;
int traces_left;
char *places_file, *failure_file;
std::vector<place> places;
std::unordered_map<uint64_t, uint64_t> times_seen; // by chain
uintptr_t code_start, code_size;                   // of the program, without its libraries
zovu_module front_end;                             // its own hooks

int find_code(dl_phdr_info* program, size_t, void*) {
    for (int i = 0; i < program->dlpi_phnum; ++i) {
        const auto& segment = program->dlpi_phdr[i];
        if (segment.p_type != PT_LOAD || !(segment.p_flags & PF_X)) continue;
        code_start = program->dlpi_addr + segment.p_vaddr;
        code_size = segment.p_memsz;
    }
    return 1; // the program comes first
}

// The hashes are the same in every run of a program: they are made of offsets into its code. The walk ends where a
// library has called it, since libraries keep no frame pointers.
__attribute__((noinline, no_sanitize("address", "undefined"))) place find_place() {
    struct frame {
        frame* caller;
        uintptr_t return_address;
    };
    auto* at = static_cast<frame*>(__builtin_frame_address(0));
    while (at->return_address - code_start >= code_size) at = at->caller; // this file's own frames
    place here{allocations};
    for (int depth = 0; depth < far_callers && at->return_address - code_start < code_size; ++depth, at = at->caller) {
        here.far = (here.far ^ (at->return_address - code_start)) * 0x9E3779B97F4A7C15;
        if (depth < near_callers) here.near = here.far;
        if (at->caller <= at || at->caller + 1 > __libc_stack_end) break;
    }
    here.far &= ~uint64_t{1};
    return here;
}

// Writes the file, and forgets its name.
void write_places(char** path, const std::vector<place>& lines) {
    if (FILE* file = std::fopen(*path, "w")) {
        for (const place& each : lines) std::fprintf(file, "%lu %lu %lu\n", each.allocation, each.near, each.far);
        std::fclose(file);
    }
    std::free(std::exchange(*path, nullptr));
}

// As the heap does it: the limit rests while the error is reported.
[[noreturn]] void meet_limit() {
    has_failed = true;
    fails_at = fails_again ? allocations + fails_again : 0;
    if (failure_file) write_places(&failure_file, {{allocations}});
    if (traces_left > 0 && traces_left--) {
        std::fprintf(stderr, "Allocation %lu fails:\n", allocations);
        __sanitizer_print_stack_trace();
    }
    counting = false;
    vorn_guard([] { vorn_error_noreturn(E_ERROR, "Allowed memory size exhausted"); });
    counting = true;
    vorn_bailout();
}

void count_allocation() {
    ++allocations;
    if (!has_failed && (places_file || failing_chain)) {
        place here = find_place();
        if (const uint64_t before = times_seen[here.far]++; before < 2) {
            here.far += before;
            if (places_file) places.push_back(here);
            if (here.far == failing_chain) meet_limit();
        }
    }
    if (allocations == fails_at) meet_limit();
}

void* reallocate(void* block, size_t size) {
    if (counting && vorn_memory_limit() != SIZE_MAX) count_allocation();
    const int error = errno;
    blocks.erase(block);
    block = __vorn_realloc(block, size ? size : 1);
    blocks.insert(block);
    errno = error;
    return block;
}

void release(void* block) {
    blocks.erase(block);
    std::free(block);
}

void release_all() {
    for (void* block : std::exchange(blocks, {})) std::free(block);
}

const char* variable(const char* name) { return front_end.getenv(name, std::strlen(name)); }

uint64_t number(const char* name) {
    const char* text = variable(name);
    return text ? std::strtoull(text, nullptr, 10) : 0;
}

void take_path(const char* name, char** path) {
    std::free(*path);
    const char* text = variable(name);
    *path = text && *text ? strdup(text) : nullptr;
}

int begin_request() {
    allocations = 0;
    has_failed = false;
    fails_at = number("SWEEP_AT");
    failing_chain = number("SWEEP_CHAIN");
    fails_again = number("SWEEP_AGAIN");
    executor_globals.full_table_cleanup = number("SWEEP_THOROUGH");
    traces_left = number("SWEEP_TRACE") ? most_traces : 0;
    take_path("SWEEP_FAILURE", &failure_file);
    take_path("SWEEP_PLACES", &places_file);
    int result = front_end.activate();
    counting = true;
    return result;
}

int end_request() {
    places.push_back({allocations}); // the last line has the number of all allocations
    if (places_file) write_places(&places_file, places);
    places.clear();
    times_seen.clear();
    counting = false;
    return front_end.deactivate();
}

// bool memory_is_lost(): whether the C library has blocks that nothing points to; they are listed on standard error
void fn_memory_is_lost(vorn_execute_data*, vval* return_value) {
    return_value->set_bool(__lsan_do_recoverable_leak_check() != 0);
}

// void sweep_aftermath()
void fn_sweep_aftermath(vorn_execute_data*, vval*) {
    if (!has_failed) return;
    if (!fails_at) fails_at = allocations + aftermath_allocations;
    vorn_eval_string(variable("SWEEP_AFTERMATH"), nullptr, "aftermath");
}

int register_aftermath(int, int) {
    if (!variable("SWEEP_AFTERMATH")) return SUCCESS;
    kiv_shutdown_function_entry entry{emalloc<vval>(), 1};
    entry.arguments->set_new_string(vorn_string_init(std::string_view{"sweep_aftermath"}));
    append_user_shutdown_function(&entry);
    return SUCCESS;
}

int start_module(int, int) {
    front_end = zovu_module_record;
    zovu_module_record.activate = begin_request;
    zovu_module_record.deactivate = end_request;
    vorn_mm_set_custom_handlers(
        vorn_mm_get_heap(), [](size_t size) { return reallocate(nullptr, size); }, release, reallocate);
    vorn_mm_set_custom_reset(vorn_mm_get_heap(), release_all);
    dl_iterate_phdr(find_code, nullptr);
    return SUCCESS;
}

int stop_module(int, int) {
    vorn_mm_set_custom_handlers(vorn_mm_get_heap(), __vorn_malloc, std::free, __vorn_realloc);
    return SUCCESS;
}

constexpr vorn_function_entry functions[] = {
    function<"memory_is_lost()">(fn_memory_is_lost),
    function<"sweep_aftermath()">(fn_sweep_aftermath),
    function_table_end,
};

vorn_module_entry sweep_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "sweep",
    .functions = functions,
    .module_startup = start_module,
    .module_shutdown = stop_module,
    .request_startup = register_aftermath,
    .build_id = VORN_BUILD_ID,
};

} // namespace

extern "C" vorn_module_entry* get_module() { return &sweep_module; }
