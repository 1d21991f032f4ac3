// Sorting a list that holds nothing but integers. Equal ones can't be told apart, so the engine's order of equal
// elements doesn't bind it.
#pragma once

#include "Vorn/base/vorn_hash.h"

// Sorts by value within the list's own room. False: it is no such list, or too short to gain, and stays as it was.
bool kiv_sort_integers(vorn_array* list, bool descending);
