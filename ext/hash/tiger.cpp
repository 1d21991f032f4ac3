/*
 * Computes Tiger digests of 128, 160 or 192 bits, in three or four passes over each block of 64
 * bytes. Init records the number of passes in the context, and `run` reads it to choose the block
 * function. `compress` alternates `pass`, eight rounds over the block's words, with
 * `schedule_keys`, which changes those words for the next pass. The digests of different length
 * are cuts from the same three state words.
 */
#include "tiger.h"

#include "derived_tables.h"
#include "kiv_hash_blocks.h"

namespace {

// The statements can't be reordered, as nearly every one reads a word that an earlier one has just
// changed.
inline void schedule_keys(uint64_t (&x)[8]) {
    x[0] -= x[7] ^ 0xa5a5a5a5a5a5a5a5;
    x[1] ^= x[0];
    x[2] += x[1];
    x[3] -= x[2] ^ (~x[1] << 19);
    x[4] ^= x[3];
    x[5] += x[4];
    x[6] -= x[5] ^ (~x[4] >> 23);
    x[7] ^= x[6];
    x[0] += x[7];
    x[1] -= x[0] ^ (~x[7] << 19);
    x[2] ^= x[1];
    x[3] += x[2];
    x[4] -= x[3] ^ (~x[2] >> 23);
    x[5] ^= x[4];
    x[6] += x[5];
    x[7] -= x[6] ^ 0x0123456789abcdef;
}

[[gnu::always_inline]] inline void round(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t x, uint64_t multiplier) {
    // The four boxes lie in one array, 256 entries each, so table 2 starts at 512.
    auto box = [&](int table, int byte) { return kiv_tiger_boxes[256 * table + (c >> (8 * byte) & 255)]; };
    c ^= x;
    // The even bytes of `c` go into `a` and the odd ones into `b`, both after the message word has
    // been mixed in.
    a -= box(0, 0) ^ box(1, 2) ^ box(2, 4) ^ box(3, 6);
    b += box(3, 1) ^ box(2, 3) ^ box(1, 5) ^ box(0, 7);
    b *= multiplier;
}

[[gnu::always_inline]] inline void pass(uint64_t& a, uint64_t& b, uint64_t& c, const uint64_t (&x)[8],
                                        uint64_t multiplier) {
    // The three words change roles by the order of the arguments, so none has to be moved between
    // rounds.
    round(a, b, c, x[0], multiplier);
    round(b, c, a, x[1], multiplier);
    round(c, a, b, x[2], multiplier);
    round(a, b, c, x[3], multiplier);
    round(b, c, a, x[4], multiplier);
    round(c, a, b, x[5], multiplier);
    round(a, b, c, x[6], multiplier);
    round(b, c, a, x[7], multiplier);
}

template <bool Four> void compress(uint64_t (&state)[3], const unsigned char* data, size_t blocks) {
    uint64_t a = state[0], b = state[1], c = state[2];
    uint64_t x[8];
    for (; blocks; blocks--, data += 64) {
        for (int i = 0; i < 8; i++) x[i] = kiv_hash_load_le<uint64_t>(data + 8 * i);
        // The values from before the block are needed again below, where each is joined in by a
        // different operation.
        uint64_t a0 = a, b0 = b, c0 = c;
        pass(a, b, c, x, 5);
        schedule_keys(x);
        pass(c, a, b, x, 7);
        schedule_keys(x);
        pass(b, c, a, x, 9);
        if constexpr (Four) {
            schedule_keys(x);
            pass(a, b, c, x, 9);
            // The fourth pass leaves the words one place out of line with the names used below:
            // what is in `c` belongs in `a`, `a` in `b` and `b` in `c`.
            uint64_t last = c;
            c = b, b = a, a = last;
        }
        a ^= a0, b -= b0, c += c0;
    }
    state[0] = a, state[1] = b, state[2] = c;
    explicit_bzero(x, sizeof x);
}

void run(kiv_tiger_context* context, const unsigned char* data, size_t blocks) {
    if (context->passes) compress<true>(context->state, data, blocks);
    else compress<false>(context->state, data, blocks);
    // Counts in bits, 512 a block. Padding blocks pass through here too.
    context->passed += blocks * 512;
}

void start(kiv_tiger_context* context, bool four) {
    *context = {.state = {0x0123456789abcdef, 0xfedcba9876543210, 0xf096a5b4c3b2e187}, .passes = four};
}

void finish(unsigned char* digest, size_t length, kiv_tiger_context* context) {
    unsigned char bits[8];
    // The length has to be stored before the padding, which raises `passed`. After 100 bytes,
    // `passed` is 512 and 36 bytes wait, giving 800 bits.
    kiv_hash_store(bits, context->passed + context->length * 8, std::endian::little);
    // Tiger's padding begins with the byte 0x01, where SHA-1 and SHA-2 use 0x80.
    kiv_hash_pad(context->buffer, context->length, 0x01, bits, sizeof bits,
                 [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
    kiv_hash_write_words(digest, context->state, length, std::endian::little);
    explicit_bzero(context, sizeof *context);
}

} // namespace

void KIV_3TIGERInit(kiv_tiger_context* context) { start(context, false); }
void KIV_4TIGERInit(kiv_tiger_context* context) { start(context, true); }

void KIV_TIGERUpdate(kiv_tiger_context* context, const unsigned char* bytes, uint32_t count) {
    // No length is added up here: `run` counts finished blocks, and `length` covers the bytes that
    // wait.
    context->length =
        kiv_hash_absorb_cleanly(context->buffer, context->length, bytes, count,
                                [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
}

void KIV_TIGER128Final(unsigned char* digest, kiv_tiger_context* context) { finish(digest, 16, context); }
// Twenty bytes are two words and the low half of the third. The number of passes is already in the
// context, so each Final serves both Inits.
void KIV_TIGER160Final(unsigned char* digest, kiv_tiger_context* context) { finish(digest, 20, context); }
void KIV_TIGER192Final(unsigned char* digest, kiv_tiger_context* context) { finish(digest, 24, context); }
