#include <sys/auxv.h>
#include <sys/resource.h>

#include <algorithm>

#include "vorn_platform.h"

static vorn_stack_marks find_marks() {
    rlimit limit;
    size_t size = getrlimit(RLIMIT_STACK, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY ? limit.rlim_cur : 8 << 20;
    // The stack begins with the program's name; arguments and environment count against its size, too.
    uintptr_t name = getauxval(AT_EXECFN);
    uintptr_t top = name > vorn_stack_pointer() ? name : vorn_stack_pointer();
    uintptr_t lowest = top - std::min(size, top);
    size_t reserve = std::min(size / 4, size_t{512 * 1024});
    return {.half = lowest + size / 2, .reserve = lowest + reserve, .last = lowest + reserve / 2};
}

const vorn_stack_marks vorn_machine_stack = find_marks();
