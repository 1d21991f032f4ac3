// The engine runs before the first benchmark.
#include "tests/native/engine.h"

static const bool started = (engine_start(), true);
