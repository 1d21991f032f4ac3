#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// One hash algorithm: four operations over a context block that the caller owns, and the sizes it needs to know.
struct kiv_hash_ops {
    // Puts a context block into the start state.
    void (*init)(void* context);
    // Absorbs bytes; for longer input than the count can tell, see kiv_hash_feed.
    void (*update)(void* context, const unsigned char* bytes, uint32_t count);
    // Writes digest_size bytes. The context is spent then, until init runs again.
    void (*final)(unsigned char* digest, void* context);
    // Makes `destination`, on which init has run, an independent duplicate of `source`; 0 means success.
    int (*copy)(const kiv_hash_ops* ops, const void* source, void* destination);
    int32_t digest_size;
    int32_t block_size; // also the length of the HMAC key block
    int32_t context_size;
    uint32_t crypto : 1; // may be used with HMAC, HKDF and PBKDF2
};
static_assert(sizeof(kiv_hash_ops) == 48);

// The copy operation of every context that holds no pointers.
int kiv_hash_copy(const kiv_hash_ops* ops, const void* source, void* destination);
}

struct kiv_hash_algorithm {
    const char* name;
    const kiv_hash_ops* ops;
};

// The built-in algorithms in the order in which scripts see them.
extern const kiv_hash_algorithm kiv_hash_algorithms[];
extern const size_t kiv_hash_algorithm_count;
extern const kiv_hash_ops kiv_hash_md5, kiv_hash_sha1, kiv_hash_sha256, kiv_hash_sha512; // some of them

// Absorbs input of any length as one piece.
void kiv_hash_feed(const kiv_hash_ops* ops, void* context, const unsigned char* bytes, size_t length);
