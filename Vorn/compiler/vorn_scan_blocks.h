// Looking through a script's text sixteen bytes at a time.
#pragma once

#include <emmintrin.h>

#include <cstdint>

inline constexpr int VORN_SCAN_BLOCK = 16;

// A bit for each byte of the block at p that is one of these.
template <char... Wanted> inline uint32_t vorn_block_matches(const unsigned char* p) {
    __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return _mm_movemask_epi8((_mm_cmpeq_epi8(block, _mm_set1_epi8(Wanted)) | ...));
}

// The first of these bytes from p on, or the limit. Nothing behind the limit is read.
template <char... Wanted> inline unsigned char* vorn_find_any(unsigned char* p, unsigned char* limit) {
    for (; limit - p >= VORN_SCAN_BLOCK; p += VORN_SCAN_BLOCK)
        if (uint32_t found = vorn_block_matches<Wanted...>(p)) return p + __builtin_ctz(found);
    while (p < limit && ((*p != Wanted) && ...)) ++p;
    return p;
}
