#pragma once

#include <cstdint>

extern "C" {

struct kiv_md2_context {
    unsigned char state[48]; // the running digest, the current block, their XOR
    unsigned char checksum[16];
    unsigned char buffer[16]; // input waiting for a whole block
    int8_t buffered;
};
static_assert(sizeof(kiv_md2_context) == 81);

void KIV_MD2Init(kiv_md2_context* context);
void KIV_MD2Update(kiv_md2_context* context, const unsigned char* bytes, uint32_t count);
// Writes 16 bytes and wipes the context.
void KIV_MD2Final(unsigned char* digest, kiv_md2_context* context);
void kiv_md2_block(kiv_md2_context* context, const unsigned char* block);
}
