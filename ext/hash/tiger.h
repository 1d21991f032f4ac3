// The Tiger digests. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final
// writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_tiger_context {
    uint64_t state[3];
    uint64_t passed;          // message bits of the blocks compressed so far
    unsigned char buffer[64]; // input waiting for a whole block, then zeros
    uint32_t passes : 1;      // 0: three passes, 1: four
    uint32_t length : 7;      // bytes in the buffer
};
static_assert(sizeof(kiv_tiger_context) == 104);

void KIV_3TIGERInit(kiv_tiger_context* context);
void KIV_4TIGERInit(kiv_tiger_context* context);
void KIV_TIGERUpdate(kiv_tiger_context* context, const unsigned char* bytes, uint32_t count);
// Each writes the bits that it is named for, the first ones of the same digest, and wipes the context.
void KIV_TIGER128Final(unsigned char* digest, kiv_tiger_context* context);
void KIV_TIGER160Final(unsigned char* digest, kiv_tiger_context* context);
void KIV_TIGER192Final(unsigned char* digest, kiv_tiger_context* context);
}
