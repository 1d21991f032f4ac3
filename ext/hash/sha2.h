// The SHA-2 digests. Init starts a context in the caller's memory, Update adds bytes as often as needed, and Final
// writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include <cstdint>

extern "C" {

// SHA-224 and SHA-256
struct kiv_sha256_context {
    uint32_t state[8];
    uint32_t count[2];        // message length in bits, low word first
    unsigned char buffer[64]; // input waiting for a whole block
};
static_assert(sizeof(kiv_sha256_context) == 104);

// SHA-384, SHA-512, SHA-512/224 and SHA-512/256
struct kiv_sha512_context {
    uint64_t state[8];
    uint64_t count[2];         // message length in bits, low word first
    unsigned char buffer[128]; // input waiting for a whole block
};
static_assert(sizeof(kiv_sha512_context) == 208);

void KIV_SHA224Init(kiv_sha256_context* context);
void KIV_SHA256Init(kiv_sha256_context* context);
void KIV_SHA384Init(kiv_sha512_context* context);
void KIV_SHA512Init(kiv_sha512_context* context);
void KIV_SHA512_224Init(kiv_sha512_context* context);
void KIV_SHA512_256Init(kiv_sha512_context* context);

void KIV_SHA224Update(kiv_sha256_context* context, const unsigned char* bytes, uint32_t count);
void KIV_SHA256Update(kiv_sha256_context* context, const unsigned char* bytes, uint32_t count);
void KIV_SHA384Update(kiv_sha512_context* context, const unsigned char* bytes, uint32_t count);
void KIV_SHA512Update(kiv_sha512_context* context, const unsigned char* bytes, uint32_t count);

// Each writes the digest that it is named for and wipes the context.
void KIV_SHA224Final(unsigned char* digest, kiv_sha256_context* context);
void KIV_SHA256Final(unsigned char* digest, kiv_sha256_context* context);
void KIV_SHA384Final(unsigned char* digest, kiv_sha512_context* context);
void KIV_SHA512Final(unsigned char* digest, kiv_sha512_context* context);
void KIV_SHA512_224Final(unsigned char* digest, kiv_sha512_context* context);
void KIV_SHA512_256Final(unsigned char* digest, kiv_sha512_context* context);

// These mix one block of 64 or 128 bytes into the eight words of the state.
void kiv_sha256_block(uint32_t* state, const unsigned char* block);
void kiv_sha512_block(uint64_t* state, const unsigned char* block);
}
