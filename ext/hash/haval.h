// The HAVAL digests. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final
// writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

struct kiv_haval_context {
    uint32_t state[8];
    uint32_t count[2];                                              // message length in bits, low word first
    unsigned char buffer[128];                                      // input waiting for a whole block
    uint8_t passes;                                                 // 3, 4 or 5
    uint16_t output;                                                // bits of the digest
    void (*transform)(uint32_t* state, const unsigned char* block); // for that many passes
};
static_assert(sizeof(kiv_haval_context) == 184);

// There is one start for each number of passes (before the name) and of output bits (after it).
void KIV_3HAVAL128Init(kiv_haval_context* context);
void KIV_3HAVAL160Init(kiv_haval_context* context);
void KIV_3HAVAL192Init(kiv_haval_context* context);
void KIV_3HAVAL224Init(kiv_haval_context* context);
void KIV_3HAVAL256Init(kiv_haval_context* context);
void KIV_4HAVAL128Init(kiv_haval_context* context);
void KIV_4HAVAL160Init(kiv_haval_context* context);
void KIV_4HAVAL192Init(kiv_haval_context* context);
void KIV_4HAVAL224Init(kiv_haval_context* context);
void KIV_4HAVAL256Init(kiv_haval_context* context);
void KIV_5HAVAL128Init(kiv_haval_context* context);
void KIV_5HAVAL160Init(kiv_haval_context* context);
void KIV_5HAVAL192Init(kiv_haval_context* context);
void KIV_5HAVAL224Init(kiv_haval_context* context);
void KIV_5HAVAL256Init(kiv_haval_context* context);

void KIV_HAVALUpdate(kiv_haval_context* context, const unsigned char* bytes, uint32_t count);

// Each writes the bits that it is named for and wipes the context.
void KIV_HAVAL128Final(unsigned char* digest, kiv_haval_context* context);
void KIV_HAVAL160Final(unsigned char* digest, kiv_haval_context* context);
void KIV_HAVAL192Final(unsigned char* digest, kiv_haval_context* context);
void KIV_HAVAL224Final(unsigned char* digest, kiv_haval_context* context);
void KIV_HAVAL256Final(unsigned char* digest, kiv_haval_context* context);
}
