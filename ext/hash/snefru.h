// The Snefru digest. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final
// writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_snefru_context {
    uint32_t state[16];       // the chaining value, then the words of the block in work, else zeros
    uint32_t count[2];        // message length in bits, high word first
    uint8_t length;           // bytes in the buffer
    unsigned char buffer[32]; // input waiting for a whole block, then zeros
};
static_assert(sizeof(kiv_snefru_context) == 108);

void KIV_SNEFRUInit(kiv_snefru_context* context);
void KIV_SNEFRUUpdate(kiv_snefru_context* context, const unsigned char* bytes, uint32_t count);
// Writes 32 bytes and wipes the context.
void KIV_SNEFRUFinal(unsigned char* digest, kiv_snefru_context* context);
}
