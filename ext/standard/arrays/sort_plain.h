// Faster ways to sort lists that hold nothing but numbers or texts, with the same result as the engine's sort.
#pragma once

#include "Vorn/base/vorn_hash.h"

// These do nothing and return false where the list holds something else, or has another order with these flags. The
// first sorts by value, within the list's own room, and numbers the elements anew. The others keep the keys.
bool kiv_sort_plain(vorn_array* list, int64_t flags, bool descending);
bool kiv_sort_by_text_value(vorn_array* list, int64_t flags, bool descending);
bool kiv_sort_by_text_key(vorn_array* list, int64_t flags, bool descending);
