/*
 * Implements the Keccak permutation of 1600 bits and a sponge on top of it. Six of the 25 lanes
 * are stored as complements from reset to reading, which saves inversions in every round; Plan
 * works out at compile time what that means for each step. A sponge is started, absorbs input in
 * pieces of any size, is padded once and then gives output in pieces of any size. `byte_index` is
 * the place in the current block, and `squeezing` bars the way back to absorbing. The hasher adds
 * a suffix and a fixed output length. The functions that can refuse return 1.
 */
#include "keccak.h"

#include "kiv_hash_blocks.h"

#include <algorithm>

namespace {

// Reset, reading and the permutation must all agree on this set. Code that looks at one of these
// lanes directly sees the inverted value.
constexpr bool is_complement(int lane) {
    return lane == 1 || lane == 2 || lane == 8 || lane == 12 || lane == 17 || lane == 20;
}

// What a round does with each lane, by the standard's rules. Lane (x, y) is number x + 5y.
struct Plan {
    int source[25] = {};      // where the lane comes from when the lanes change places
    int rotation[25] = {};    // and by how much it was turned before
    bool complement[25] = {}; // whether it then is a complement
    uint64_t constants[24] = {};

    constexpr Plan() {
        int rotations[25] = {};
        for (int t = 0, x = 1, y = 0; t < 24; t++) {
            // The walk from (1, 0) meets every lane except lane 0, which keeps rotation 0. Lane 1
            // gets 1, lane 10 gets 3, lane 7 gets 6, and the last of the 24 gets 300 % 64 = 44.
            rotations[x + 5 * y] = (t + 1) * (t + 2) / 2 % 64;
            int next = (2 * x + 3 * y) % 5;
            x = y, y = next;
        }
        bool odd[5] = {}; // columns with an odd number of complements, whose sum is one too
        // Columns 0, 1 and 3 hold one complement, column 2 holds three and column 4 none, so
        // column 4 alone comes out even.
        for (int lane = 0; lane < 25; lane++) odd[lane % 5] ^= is_complement(lane);
        for (int lane = 0; lane < 25; lane++) {
            int x = lane % 5, y = lane / 5, place = y + 5 * ((2 * x + 3 * y) % 5);
            source[place] = lane;
            rotation[place] = rotations[lane];
            // A lane is XORed with the sums of the columns on both sides, and each inverted
            // operand flips the result. Lane 0 is stored plain, but column 1 is odd and column 4
            // is not, so it arrives at place 0 as a complement.
            complement[place] = is_complement(lane) ^ odd[(x + 4) % 5] ^ odd[(x + 1) % 5];
        }
        // A shift register of 8 bits that runs on from round to round and must not restart. Its
        // output can set the bits 0, 1, 3, 7, 15, 31 and 63. In the first round it sets bit 0
        // alone, so that constant is 1.
        unsigned bits = 1;
        for (uint64_t& constant : constants) {
            for (int j = 0; j < 7; j++) {
                bits = (bits << 1 ^ (bits >> 7) * 0x71) & 255;
                if (bits & 2) constant ^= uint64_t{1} << ((1 << j) - 1);
            }
        }
    }
};
constexpr Plan plan;

// a ^ (~b & c), where each operand may be given as its complement and the result be wanted as one.
template <bool A, bool B, bool C, bool Result> inline uint64_t chi(uint64_t a, uint64_t b, uint64_t c) {
    // True when the result would come out inverted if `a` were used as it is given.
    constexpr bool turn = A ^ Result;
    // If b is a complement and c is not, b & c already is the wanted ~b & c. In the opposite case
    // ~b & ~c equals ~(b | c), and that inversion is moved to `a`. Where both are of one kind, an
    // inversion remains on b or c.
    if constexpr (B && !C) return (turn ? ~a : a) ^ (b & c);
    else if constexpr (!B && C) return (turn ? a : ~a) ^ (b | c);
    else if constexpr (!B) return a ^ (turn ? b | ~c : ~b & c);
    else return a ^ (turn ? ~b | c : b & ~c);
}

inline void permute(uint64_t (&a)[25]) {
    // A loop, since 24 rounds in a row are more code than the processor keeps decoded, and take twice the time.
    for (uint64_t constant : plan.constants) {
        uint64_t sum[5], near[5], b[25];
        kiv_hash_unroll<5>([&]<int X> { sum[X] = a[X] ^ a[X + 5] ^ a[X + 10] ^ a[X + 15] ^ a[X + 20]; });
        // A sum with an odd number of complements is inverted itself. It is used like that, since
        // plan.complement has allowed for it.
        kiv_hash_unroll<5>([&]<int X> { near[X] = sum[(X + 4) % 5] ^ std::rotl(sum[(X + 1) % 5], 1); });
        kiv_hash_unroll<25>([&]<int I> {
            constexpr int source = plan.source[I];
            b[I] = std::rotl(a[source] ^ near[source % 5], plan.rotation[I]);
        });
        // The rows are mixed from b, which stays unchanged while `a` is overwritten. Neighbours
        // wrap within the row: lane 23 takes 24 and 20.
        kiv_hash_unroll<25>([&]<int I> {
            constexpr int row = I / 5 * 5, next = row + (I + 1) % 5, after = row + (I + 2) % 5;
            a[I] = chi<plan.complement[I], plan.complement[next], plan.complement[after], is_complement(I)>(
                b[I], b[next], b[after]);
        });
        a[0] ^= constant;
    }
}

} // namespace

void keccak_lanes_reset(keccak_lanes* lanes) {
    // Stands for a state of zeros; the six complements of zero are all ones.
    for (int i = 0; i < 25; i++) lanes->lane[i] = is_complement(i) ? ~uint64_t{0} : 0;
}

void keccak_lanes_xor_bytes(keccak_lanes* lanes, const unsigned char* data, uint32_t offset, uint32_t length) {
    // Needs no case for complements, as ~s ^ d equals ~(s ^ d). Byte 9 goes to lane 1, shifted by
    // 8.
    for (; length; length--, offset++) lanes->lane[offset / 8] ^= uint64_t{*data++} << offset % 8 * 8;
}

void keccak_lanes_read_bytes(const keccak_lanes* lanes, unsigned char* out, uint32_t offset, uint32_t length) {
    for (; length; length--, offset++) {
        uint64_t lane = lanes->lane[offset / 8];
        *out++ = static_cast<unsigned char>((is_complement(offset / 8) ? ~lane : lane) >> offset % 8 * 8);
    }
}

[[gnu::flatten]] void keccak_permute_24(keccak_lanes* lanes) {
    uint64_t a[25];
    memcpy(a, lanes->lane, sizeof a);
    permute(a);
    memcpy(lanes->lane, a, sizeof a);
}

[[gnu::flatten]] size_t keccak_absorb_blocks(keccak_lanes* lanes, uint32_t lane_count, const unsigned char* data,
                                             size_t length) {
    // A block is 8 * lane_count bytes, so lane_count must be from 1 to 25. With 17 lanes and 300
    // bytes, two blocks of 136 are taken; 272 is returned and 28 bytes are left to the caller.
    size_t block = size_t{8} * lane_count, rest = length;
    uint64_t a[25];
    memcpy(a, lanes->lane, sizeof a);
    for (; rest >= block; rest -= block, data += block) {
        // A constant index in every turn keeps the lanes out of an array.
        kiv_hash_unroll<25>([&]<int I> {
            if (I < lane_count) a[I] ^= kiv_hash_load_le<uint64_t>(data + 8 * I);
        });
        permute(a);
    }
    memcpy(lanes->lane, a, sizeof a);
    return length - rest;
}

int keccak_sponge_start(keccak_sponge* sponge, uint32_t rate, uint32_t capacity) {
    // Both are in bits. The rate must be whole bytes and the two must add up to 1600. The upper
    // bound is checked first, so the subtraction can't wrap.
    if (rate < 1 || rate > 1600 || rate % 8 != 0 || capacity != 1600 - rate) return 1;
    keccak_lanes_reset(&sponge->lanes);
    sponge->rate = rate;
    sponge->byte_index = 0;
    sponge->squeezing = 0;
    return 0;
}

int keccak_sponge_absorb(keccak_sponge* sponge, const unsigned char* data, size_t length) {
    if (sponge->squeezing) return 1;
    uint32_t block = sponge->rate / 8;
    while (length) {
        // Whole blocks go in by lanes if the sponge is at a block's start and the rate is a whole
        // number of lanes. At least one block is then taken, so the loop moves on.
        if (sponge->byte_index == 0 && length >= block && block % 8 == 0) {
            size_t taken = keccak_absorb_blocks(&sponge->lanes, block / 8, data, length);
            data += taken;
            length -= taken;
            continue;
        }
        uint32_t part = std::min<size_t>(block - sponge->byte_index, length);
        keccak_lanes_xor_bytes(&sponge->lanes, data, sponge->byte_index, part);
        data += part;
        length -= part;
        sponge->byte_index += part;
        // A full block is permuted at once. Between calls byte_index is therefore below the
        // block's size, and padding always has a byte for its suffix.
        if (sponge->byte_index == block) {
            keccak_permute_24(&sponge->lanes);
            sponge->byte_index = 0;
        }
    }
    return 0;
}

int keccak_sponge_pad(keccak_sponge* sponge, uint8_t suffix) {
    // The suffix carries the first bit of the padding, so 0 can't be right. SHA-3 uses 0x06, the
    // original Keccak 0x01.
    if (suffix == 0 || sponge->squeezing) return 1;
    uint32_t last = sponge->rate / 8 - 1;
    const unsigned char end = 0x80;
    keccak_lanes_xor_bytes(&sponge->lanes, &suffix, sponge->byte_index, 1);
    // The suffix has taken the last bit of the block, so the one that ends the padding needs another block.
    if (suffix & 0x80 && sponge->byte_index == last) keccak_permute_24(&sponge->lanes);
    // If one byte is free, suffix and end bit share it: 0x06 and 0x80 give 0x86.
    keccak_lanes_xor_bytes(&sponge->lanes, &end, last, 1);
    keccak_permute_24(&sponge->lanes);
    sponge->byte_index = 0;
    sponge->squeezing = 1;
    return 0;
}

int keccak_sponge_squeeze(keccak_sponge* sponge, unsigned char* out, size_t length) {
    // Output wanted from a sponge that nobody padded gets the plain Keccak padding.
    if (!sponge->squeezing) keccak_sponge_pad(sponge, 0x01);
    uint32_t block = sponge->rate / 8;
    while (length) {
        // Permutes when more output is wanted, not when a block runs out. Reading 10 bytes and
        // then 22 gives the same as 32 at once.
        if (sponge->byte_index == block) {
            keccak_permute_24(&sponge->lanes);
            sponge->byte_index = 0;
        }
        uint32_t part = std::min<size_t>(block - sponge->byte_index, length);
        keccak_lanes_read_bytes(&sponge->lanes, out, sponge->byte_index, part);
        out += part;
        length -= part;
        sponge->byte_index += part;
    }
    return 0;
}

int keccak_hasher_start(keccak_hasher* hasher, uint32_t rate, uint32_t capacity, uint32_t output, uint8_t suffix) {
    // A refused start changes nothing in the hasher, since both checks come before the first
    // write.
    if (suffix == 0 || keccak_sponge_start(&hasher->sponge, rate, capacity)) return 1;
    hasher->output = output;
    hasher->suffix = suffix;
    return 0;
}

int keccak_hasher_update(keccak_hasher* hasher, const unsigned char* data, size_t length) {
    return keccak_sponge_absorb(&hasher->sponge, data, length);
}

int keccak_hasher_finish(keccak_hasher* hasher, unsigned char* digest) {
    // A second finish is refused here and leaves the digest's memory untouched, because the sponge
    // is already squeezing.
    if (keccak_sponge_pad(&hasher->sponge, hasher->suffix)) return 1;
    return keccak_sponge_squeeze(&hasher->sponge, digest, hasher->output / 8);
}
