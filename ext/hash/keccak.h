// The Keccak sponge beneath SHA-3. All records lie in the caller's memory, and nothing is allocated.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// 25 lanes of 64 bits: byte k of the state is byte k % 8, least significant first, of lane k / 8. Lanes 1, 2, 8, 12, 17
// and 20 are kept as their complement, which saves the permutation most of its NOTs; only the functions here may touch
// them.
struct keccak_lanes {
    uint64_t lane[25];
};

struct keccak_sponge {
    keccak_lanes lanes;
    uint32_t rate;       // in bits
    uint32_t byte_index; // bytes of the current block already taken in, or already read out
    uint32_t squeezing;
};

struct keccak_hasher {
    keccak_sponge sponge;
    uint32_t output; // bits of the digest
    uint8_t suffix;  // the bits that follow the message, lowest first, and the 1 that begins the padding
};
static_assert(sizeof(keccak_lanes) == 200 && offsetof(keccak_sponge, squeezing) == 208 && sizeof(keccak_hasher) == 224);

// These clear the state, mix bytes into it, read bytes out of it and permute it. The caller keeps offsets and lengths
// within its 200 bytes.
void keccak_lanes_reset(keccak_lanes* lanes);
void keccak_lanes_xor_bytes(keccak_lanes* lanes, const unsigned char* data, uint32_t offset, uint32_t length);
void keccak_lanes_read_bytes(const keccak_lanes* lanes, unsigned char* out, uint32_t offset, uint32_t length);
void keccak_permute_24(keccak_lanes* lanes);
// Takes in as many whole blocks of `lane_count` lanes as the data holds; returns their length in bytes.
size_t keccak_absorb_blocks(keccak_lanes* lanes, uint32_t lane_count, const unsigned char* data, size_t length);

// These return 0, or 1 for a wrong parameter or a call out of turn, which changes nothing.
int keccak_sponge_start(keccak_sponge* sponge, uint32_t rate, uint32_t capacity);
int keccak_sponge_absorb(keccak_sponge* sponge, const unsigned char* data, size_t length);
int keccak_sponge_pad(keccak_sponge* sponge, uint8_t suffix);
int keccak_sponge_squeeze(keccak_sponge* sponge, unsigned char* out, size_t length);

// These compute a digest of `output` bits with a sponge, and return 0 or 1 in the same way.
int keccak_hasher_start(keccak_hasher* hasher, uint32_t rate, uint32_t capacity, uint32_t output, uint8_t suffix);
int keccak_hasher_update(keccak_hasher* hasher, const unsigned char* data, size_t length);
int keccak_hasher_finish(keccak_hasher* hasher, unsigned char* digest);
}
