// For wrappers whose URLs hold another URL, which they open in turn.
#pragma once

#include "Vorn/base/vorn_operators.h"

// Whether the mark that starts an inner URL occurs too often, whatever other wrappers stand in between. Each level
// costs stack, and time for the whole rest of the path.
inline bool kiv_url_is_nested_too_deeply(const char* path, const char* mark) {
    constexpr int deepest = 100;
    for (int depth = 0; (path = vorn_find_ci(path, mark)); ++path)
        if (++depth > deepest) return true;
    return false;
}
