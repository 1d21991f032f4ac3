// Records that a native function holds until it returns, without having to give them back on each of its ways out.
#pragma once

#include "vorn_execute.h"

extern "C" {

// Raises the record's reference count until the running native function returns. False, and nothing is done, when the
// running code is not a native function.
bool vorn_hold_for_call(vorn_refcounted* record);

// True when the record is held by a call that waits for the running code to return.
bool vorn_is_held_by_outer_call(const vorn_refcounted* record);

// For whoever runs native functions: releases what the call, which has returned, was holding.
void vorn_release_holds(vorn_execute_data* call);

// A fatal error has ended every call. What they held stays allocated until the request ends.
void vorn_forget_holds();
}
