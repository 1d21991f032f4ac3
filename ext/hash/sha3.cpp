/*
 * Makes the four SHA-3 digests by driving a Keccak hasher that each context owns through a
 * pointer. The digest sizes differ only in how Init sets up the hasher; Update, the final step and
 * the copy are the same for all. The final step frees the hasher, so a context needs a new Init
 * before it takes more bytes.
 */
#include "sha3.h"

#include "Vorn/base/vorn_alloc.h"
#include "keccak.h"

#include <cstring>

namespace {

void start(kiv_sha3_context* context, uint32_t output) {
    context->hasher = static_cast<keccak_hasher*>(_emalloc(sizeof(keccak_hasher)));
    // The two leading sizes share the 1600 bits of the Keccak state: for an output of 256 they are
    // 1088 and 512.
    keccak_hasher_start(context->hasher, 1600 - 2 * output, 2 * output, output, 0x06);
}

} // namespace

void KIV_SHA3224Init(kiv_sha3_context* context) { start(context, 224); }
void KIV_SHA3256Init(kiv_sha3_context* context) { start(context, 256); }
void KIV_SHA3384Init(kiv_sha3_context* context) { start(context, 384); }
void KIV_SHA3512Init(kiv_sha3_context* context) { start(context, 512); }

void KIV_SHA3224Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count) {
    keccak_hasher_update(context->hasher, bytes, count);
}
void KIV_SHA3256Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count) {
    KIV_SHA3224Update(context, bytes, count);
}
void KIV_SHA3384Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count) {
    KIV_SHA3224Update(context, bytes, count);
}
void KIV_SHA3512Update(kiv_sha3_context* context, const unsigned char* bytes, uint32_t count) {
    KIV_SHA3224Update(context, bytes, count);
}

void kiv_sha3_final(unsigned char* digest, kiv_sha3_context* context) {
    keccak_hasher_finish(context->hasher, digest);
    // The state is wiped while the memory is still ours.
    explicit_bzero(context->hasher, sizeof *context->hasher);
    _efree(context->hasher);
    context->hasher = nullptr;
}

int kiv_sha3_copy(const kiv_hash_ops*, const void* source, void* destination) {
    // The contents are copied, not the pointer; sharing one hasher would have both contexts free
    // it.
    memcpy(static_cast<kiv_sha3_context*>(destination)->hasher, static_cast<const kiv_sha3_context*>(source)->hasher,
           sizeof(keccak_hasher));
    return 0;
}
