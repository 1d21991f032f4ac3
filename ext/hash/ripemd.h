// The RIPEMD digests. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final
// writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

// In each: the message length in bits, low word first, and the input that waits for a whole block.

struct kiv_ripemd128_context {
    uint32_t state[4];
    uint32_t count[2];
    unsigned char buffer[64];
};
struct kiv_ripemd160_context {
    uint32_t state[5];
    uint32_t count[2];
    unsigned char buffer[64];
};
// The two wide ones keep one half of the state for each line of the function.
struct kiv_ripemd256_context {
    uint32_t state[8];
    uint32_t count[2];
    unsigned char buffer[64];
};
struct kiv_ripemd320_context {
    uint32_t state[10];
    uint32_t count[2];
    unsigned char buffer[64];
};
static_assert(sizeof(kiv_ripemd128_context) == 88 && sizeof(kiv_ripemd160_context) == 92 &&
              sizeof(kiv_ripemd256_context) == 104 && sizeof(kiv_ripemd320_context) == 112);

void KIV_RIPEMD128Init(kiv_ripemd128_context* context);
void KIV_RIPEMD160Init(kiv_ripemd160_context* context);
void KIV_RIPEMD256Init(kiv_ripemd256_context* context);
void KIV_RIPEMD320Init(kiv_ripemd320_context* context);

void KIV_RIPEMD128Update(kiv_ripemd128_context* context, const unsigned char* bytes, uint32_t count);
void KIV_RIPEMD160Update(kiv_ripemd160_context* context, const unsigned char* bytes, uint32_t count);
void KIV_RIPEMD256Update(kiv_ripemd256_context* context, const unsigned char* bytes, uint32_t count);
void KIV_RIPEMD320Update(kiv_ripemd320_context* context, const unsigned char* bytes, uint32_t count);

// Each writes the digest and wipes the context.
void KIV_RIPEMD128Final(unsigned char* digest, kiv_ripemd128_context* context);
void KIV_RIPEMD160Final(unsigned char* digest, kiv_ripemd160_context* context);
void KIV_RIPEMD256Final(unsigned char* digest, kiv_ripemd256_context* context);
void KIV_RIPEMD320Final(unsigned char* digest, kiv_ripemd320_context* context);
}
