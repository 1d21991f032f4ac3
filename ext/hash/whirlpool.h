// The Whirlpool digest. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final
// writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_whirlpool_context {
    uint64_t state[8];
    unsigned char length[32]; // message length in bits, most significant byte first
    int32_t position;         // bytes in the buffer
    int32_t bits;             // the same in bits
    unsigned char buffer[64]; // input waiting for a whole block
};
static_assert(sizeof(kiv_whirlpool_context) == 168);

void KIV_WHIRLPOOLInit(kiv_whirlpool_context* context);
void KIV_WHIRLPOOLUpdate(kiv_whirlpool_context* context, const unsigned char* bytes, uint32_t count);
// Writes 64 bytes and wipes the context.
void KIV_WHIRLPOOLFinal(unsigned char* digest, kiv_whirlpool_context* context);
}
