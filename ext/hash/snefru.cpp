/*
 * Computes a 32-byte Snefru digest, with the chaining value in the first eight state words and the
 * current block in the last eight. Update counts the bits and passes whole blocks to `run`, which
 * loads each one and calls `mix`. Final mixes what is left in the buffer, then a closing block
 * that carries the length.
 */
#include "snefru.h"

#include "kiv_hash_blocks.h"
#include "snefru_boxes.h"

namespace {

// Mixes the eight words behind the chaining value into it.
[[gnu::flatten]] void mix(uint32_t (&state)[16]) {
    constexpr uint8_t rotations[4] = {16, 8, 16, 24};
    uint32_t b[16];
    kiv_hash_unroll<16>([&]<int I> { b[I] = state[I]; });
    for (int pass = 0; pass < 8; pass++) {
        // Each pass has its own two boxes, pass 3 taking 6 and 7. Words 0 and 1 look in the first,
        // 2 and 3 in the second, and so on in pairs.
        const uint32_t(*boxes)[256] = kiv_snefru_boxes + 2 * pass;
        for (int rotation : rotations) {
            // Each word turns as soon as both its neighbours are done, not all in a loop of their own: the look-ups
            // wait for each other, and this fills their time.
            auto turn = [&](int i) { b[i] = std::rotr(b[i], rotation); };
            kiv_hash_unroll<16>([&]<int I> {
                uint32_t entry = boxes[I / 2 % 2][b[I] & 255];
                b[(I + 1) % 16] ^= entry;
                b[(I + 15) % 16] ^= entry;
                if constexpr (I >= 2) turn(I - 1);
            });
            // Words 15 and 0 are neighbours across the end, and step 15 still changes word 0, so
            // they turn last.
            turn(15);
            turn(0);
        }
    }
    kiv_hash_unroll<8>([&]<int I> { state[I] ^= b[15 - I]; });
}

void run(kiv_snefru_context* context, const unsigned char* data, size_t blocks) {
    for (; blocks; blocks--, data += 32) {
        for (int i = 0; i < 8; i++) context->state[8 + i] = kiv_hash_load_be<uint32_t>(data + 4 * i);
        mix(context->state);
    }
    // Besides removing the message, this leaves the zeros that Final needs around the length.
    explicit_bzero(context->state + 8, 32);
}

} // namespace

void KIV_SNEFRUInit(kiv_snefru_context* context) { *context = {}; }

void KIV_SNEFRUUpdate(kiv_snefru_context* context, const unsigned char* bytes, uint32_t count) {
    // Adding in 64 bits carries into the high word: a low word of 0xfffffff8 and one more byte
    // give zero and a carry.
    uint64_t bits = (uint64_t{context->count[0]} << 32 | context->count[1]) + uint64_t{count} * 8;
    context->count[0] = bits >> 32;
    context->count[1] = static_cast<uint32_t>(bits);
    context->length =
        kiv_hash_absorb_cleanly(context->buffer, context->length, bytes, count,
                                [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
}

void KIV_SNEFRUFinal(unsigned char* digest, kiv_snefru_context* context) {
    // An empty buffer adds no block, and a partial one counts as filled up with zeros.
    if (context->length) run(context, context->buffer, 1);
    context->state[14] = context->count[0];
    context->state[15] = context->count[1];
    mix(context->state);
    kiv_hash_write_words(digest, context->state, 32, std::endian::big);
    explicit_bzero(context, sizeof *context);
}
