// The SHA-3 digests. Init starts a context and allocates its hasher, Update adds bytes as often as needed, and
// kiv_sha3_final writes the digest and frees the hasher. Nothing fails.
#pragma once

#include "kiv_hash.h"

struct keccak_hasher;

extern "C" {

struct kiv_sha3_context {
    keccak_hasher* hasher; // request memory of its own; null once the digest is made
};

void KIV_SHA3224Init(kiv_sha3_context* context);
void KIV_SHA3256Init(kiv_sha3_context* context);
void KIV_SHA3384Init(kiv_sha3_context* context);
void KIV_SHA3512Init(kiv_sha3_context* context);

void KIV_SHA3224Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count);
void KIV_SHA3256Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count);
void KIV_SHA3384Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count);
void KIV_SHA3512Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count);

// For all four: writes the digest and gives the hasher back.
void kiv_sha3_final(unsigned char* digest, kiv_sha3_context* context);
// `destination` has a hasher from its own init; it takes over the source's state.
int kiv_sha3_copy(const kiv_hash_ops* ops, const void* source, void* destination);
}
