// Faster ways to sort lists that hold nothing but numbers or texts, with the same result as the engine's sort.
#pragma once

#include "Vorn/base/vorn_hash.h"

// Are all values, or all keys, texts of which at most one is a number? Then comparing them is comparing their bytes.
bool kiv_compare_by_bytes(const vorn_array* list, bool keys);

// Sorts by value within the list's own room, and numbers the elements anew. False: it is no such list, or not for these
// flags, and stays as it was.
bool kiv_sort_plain(vorn_array* list, int64_t flags, bool descending);
