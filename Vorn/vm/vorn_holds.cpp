#include "vorn_holds.h"

#include <algorithm>
#include <span>

#include "Vorn/base/vorn_alloc.h"
#include "vorn_globals.h"

namespace {

struct hold {
    const vorn_execute_data* call;
    vorn_refcounted* record;
};

// Calls nest, so this is a stack. It lies in process memory, so that taking a hold can't end the request.
hold* holds;
size_t hold_count, hold_room;

} // namespace

bool vorn_hold_for_call(vorn_refcounted* record) {
    vorn_execute_data* call = executor_globals.current_execute_data;
    if (!call || !call->func || call->func->is_user_code()) return false;
    if (hold_count == hold_room) {
        hold_room = hold_room ? 2 * hold_room : 16;
        holds = static_cast<hold*>(perealloc(holds, hold_room * sizeof(hold), true));
    }
    holds[hold_count++] = {call, record};
    ++record->refcount;
    call->add(FRAME_HOLDS);
    return true;
}

bool vorn_is_held_by_outer_call(const vorn_refcounted* record) {
    return std::ranges::any_of(std::span(holds, hold_count), [=](const hold& held) {
        return held.record == record && held.call != executor_globals.current_execute_data;
    });
}

void vorn_release_holds(vorn_execute_data* call) {
    while (hold_count && holds[hold_count - 1].call == call) vorn_release(holds[--hold_count].record);
}

void vorn_forget_holds() { hold_count = 0; }
