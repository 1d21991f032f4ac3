// The request heap stands before the first benchmark.
#include "vorn_alloc.h"

static const bool started = (start_memory_manager(), true);
