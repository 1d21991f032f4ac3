// Words by how they sound, how far they are apart, and how people sort them.
#pragma once

#include <cstddef>

extern "C" {
// Numbers inside the texts count as numbers: "img2" comes before "img10". −1, 0 or 1.
int strnatcmp_ex(const char* a, size_t a_length, const char* b, size_t b_length, int fold_case);
}
