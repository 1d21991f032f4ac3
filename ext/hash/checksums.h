// Checksums whose whole context is one word in the caller's memory. Init starts it, Update adds bytes as often as
// needed, and Final writes the digest. Nothing is allocated, and nothing fails.
#pragma once

#include "kiv_hash.h"

extern "C" {

void KIV_ADLER32Init(uint32_t* state);
void KIV_ADLER32Update(uint32_t* state, const unsigned char* bytes, uint64_t count);
void KIV_ADLER32Final(unsigned char* digest, uint32_t* state);
int KIV_ADLER32Copy(const kiv_hash_ops* ops, const void* source, void* destination);

// CRC32: most significant bit first, the digest with its lowest byte first. CRC32B: the common one of zlib.
void KIV_CRC32Init(uint32_t* state);
void KIV_CRC32Update(uint32_t* state, const unsigned char* bytes, uint64_t count);
void KIV_CRC32BUpdate(uint32_t* state, const unsigned char* bytes, uint64_t count);
void KIV_CRC32Final(unsigned char* digest, uint32_t* state);
void KIV_CRC32BFinal(unsigned char* digest, uint32_t* state);
int KIV_CRC32Copy(const kiv_hash_ops* ops, const void* source, void* destination);

void KIV_FNV132Init(uint32_t* state);
void KIV_FNV132Update(uint32_t* state, const unsigned char* bytes, uint32_t count);
void KIV_FNV1a32Update(uint32_t* state, const unsigned char* bytes, uint32_t count);
void KIV_FNV132Final(unsigned char* digest, uint32_t* state);
void KIV_FNV164Init(uint64_t* state);
void KIV_FNV164Update(uint64_t* state, const unsigned char* bytes, uint32_t count);
void KIV_FNV1a64Update(uint64_t* state, const unsigned char* bytes, uint32_t count);
void KIV_FNV164Final(unsigned char* digest, uint64_t* state);

// Every update ends with a closing mix, so the digest depends on how the input is cut into updates.
void KIV_JOAATInit(uint32_t* state);
void KIV_JOAATUpdate(uint32_t* state, const unsigned char* bytes, uint32_t count);
void KIV_JOAATFinal(unsigned char* digest, uint32_t* state);
}

// Absorbs bytes of any length at once.
void kiv_joaat_update(uint32_t* state, const unsigned char* bytes, size_t length);
