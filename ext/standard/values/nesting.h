// What serialize and unserialize have in common: calls inside one another, and values inside one another.
#pragma once

#include "Vorn/base/vorn_alloc.h"
#include "Vorn/base/vorn_platform.h"
#include "ext/standard/basic_globals.h"

// The innermost state is in `shared`, where calls from a class's own method find and join it. A call that comes in
// between for another reason opens a state of its own, which keeps the outer one until it ends.
template <class Shared> void kiv_enter_state(Shared& shared) {
    const uint32_t interruptions = vorn_interruptions + basic_globals.serialize_lock;
    if (shared.level && shared.data->interruptions == interruptions) {
        ++shared.level;
        return;
    }
    auto* state = ecalloc<std::remove_pointer_t<decltype(shared.data)>>();
    state->outer = shared;
    state->interruptions = interruptions;
    shared = {state, 1};
}

// True when nobody has the state any more.
template <class Shared> bool kiv_leave_state(Shared& shared) {
    if (--shared.level) return false;
    shared = shared.data->outer;
    return true;
}

// Script code may be called for a value, and then needs some room.
inline bool kiv_is_nested_too_deeply() {
    constexpr uintptr_t room = 32 * 1024;
    return vorn_stack_pointer() < vorn_machine_stack.reserve + room;
}
