// For what the request can't own yet: a descriptor that has no record, or a change of the process that lasts one call.
#pragma once

#include "vorn_errors.h"

// Runs the body. If a fatal error leaves it, `undo` runs before the error goes on to the next guard.
template <class Body, class Undo> inline void vorn_undo_if_fatal(Body body, Undo undo) {
    if (vorn_guard(body)) return;
    undo();
    vorn_bailout();
}
