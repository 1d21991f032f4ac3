// The GOST digest. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final writes
// the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_gost_context {
    uint32_t state[16];            // the running hash and the sum of all blocks, each with its lowest word first
    uint32_t count[2];             // message length in bits, low word first
    uint8_t length;                // bytes in the buffer
    unsigned char buffer[32];      // input waiting for a whole block, then zeros
    const uint32_t (*tables)[256]; // the cipher's substitution boxes, one table for each byte of a word
};
static_assert(sizeof(kiv_gost_context) == 120);

void KIV_GOSTInit(kiv_gost_context* context);       // with the boxes of the standard's own example
void KIV_GOSTInitCrypto(kiv_gost_context* context); // with the CryptoPro boxes
void KIV_GOSTUpdate(kiv_gost_context* context, const unsigned char* bytes, uint32_t count);
// Writes 32 bytes and wipes the context.
void KIV_GOSTFinal(unsigned char* digest, kiv_gost_context* context);
}
