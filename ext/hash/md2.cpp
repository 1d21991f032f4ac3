/*
 * Computes MD2 by mixing 16-byte blocks into a 48-byte state while a checksum runs alongside.
 * Update feeds whole blocks and buffers the rest; Final adds the padding and then the checksum as
 * one more block.
 */
#include "md2.h"

#include "derived_tables.h"
#include "kiv_hash_blocks.h"

namespace {

void run(kiv_md2_context* context, const unsigned char* data, size_t blocks) {
    for (; blocks; blocks--, data += 16) kiv_md2_block(context, data);
}

} // namespace

void KIV_MD2Init(kiv_md2_context* context) { *context = {}; }

void kiv_md2_block(kiv_md2_context* context, const unsigned char* block) {
    const uint8_t* substitution = kiv_md2_substitution;
    unsigned char* x = context->state;
    for (int j = 0; j < 16; j++) {
        x[16 + j] = block[j];
        x[32 + j] = block[j] ^ x[j];
    }
    // t runs on through all 18 rounds, so each byte depends on the one changed before it; the
    // addition of k wraps modulo 256.
    unsigned char t = 0;
    for (int k = 0; k < 18; k++) {
        for (int j = 0; j < 48; j++) t = x[j] ^= substitution[t];
        t += k;
    }
    unsigned char last = context->checksum[15];
    for (int j = 0; j < 16; j++) last = context->checksum[j] ^= substitution[block[j] ^ last];
}

void KIV_MD2Update(kiv_md2_context* context, const unsigned char* bytes, uint32_t count) {
    kiv_hash_absorb(context->buffer, context->buffered, bytes, count,
                    [&](const unsigned char* data, size_t blocks) { run(context, data, blocks); });
    // Must follow the absorb, which needs the old fill. With 10 bytes waiting and 39 new ones, (10
    // + 7) % 16 leaves 1.
    context->buffered = (context->buffered + count % 16) % 16;
}

void KIV_MD2Final(unsigned char* digest, kiv_md2_context* context) {
    // Padding is always added: 13 waiting bytes get three bytes of value 3, and an empty buffer
    // gets sixteen of value 16.
    int missing = 16 - context->buffered;
    memset(context->buffer + context->buffered, missing, missing);
    kiv_md2_block(context, context->buffer);
    // kiv_md2_block changes the context's checksum while it reads its block, so it is given a
    // copy.
    unsigned char checksum[16];
    memcpy(checksum, context->checksum, sizeof checksum);
    kiv_md2_block(context, checksum);
    memcpy(digest, context->state, 16);
    explicit_bzero(context, sizeof *context);
}
