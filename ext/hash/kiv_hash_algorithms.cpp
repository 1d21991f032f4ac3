#include "ext/hash/kiv_hash.h"

#include "ext/hash/sha2.h"
#include "ext/standard/md5.h"
#include "ext/standard/sha1.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

template <class Context> constexpr int32_t context_size(void (*)(Context*)) { return sizeof(Context); }

template <class Context> constexpr auto untyped(void (*)(Context*)) { return static_cast<Context*>(nullptr); }

// The record over three operations that take the algorithm's own context.
template <int DigestSize, int BlockSize, auto Init, auto Update, auto Final, bool Crypto = true,
          auto Copy = kiv_hash_copy>
constexpr kiv_hash_ops ops = {
    .init = [](void* context) { Init(static_cast<decltype(untyped(Init))>(context)); },
    .update = [](void* context, const unsigned char* bytes,
                 uint32_t count) { Update(static_cast<decltype(untyped(Init))>(context), bytes, count); },
    .final = [](unsigned char* digest, void* context) { Final(digest, static_cast<decltype(untyped(Init))>(context)); },
    .copy = Copy,
    .digest_size = DigestSize,
    .block_size = BlockSize,
    .context_size = context_size(Init),
    .crypto = Crypto,
};

} // namespace

constexpr kiv_hash_algorithm kiv_hash_algorithms[] = {
    {"md5", &ops<16, 64, KIV_MD5Init, KIV_MD5Update, KIV_MD5Final>},
    {"sha1", &ops<20, 64, KIV_SHA1Init, KIV_SHA1Update, KIV_SHA1Final>},
    {"sha224", &ops<28, 64, KIV_SHA224Init, KIV_SHA224Update, KIV_SHA224Final>},
    {"sha256", &ops<32, 64, KIV_SHA256Init, KIV_SHA256Update, KIV_SHA256Final>},
    {"sha384", &ops<48, 128, KIV_SHA384Init, KIV_SHA384Update, KIV_SHA384Final>},
    {"sha512/224", &ops<28, 128, KIV_SHA512_224Init, KIV_SHA512Update, KIV_SHA512_224Final>},
    {"sha512/256", &ops<32, 128, KIV_SHA512_256Init, KIV_SHA512Update, KIV_SHA512_256Final>},
    {"sha512", &ops<64, 128, KIV_SHA512Init, KIV_SHA512Update, KIV_SHA512Final>},
};
const size_t kiv_hash_algorithm_count = std::size(kiv_hash_algorithms);

int kiv_hash_copy(const kiv_hash_ops* ops, const void* source, void* destination) {
    memcpy(destination, source, ops->context_size);
    return 0;
}

void kiv_hash_feed(const kiv_hash_ops* ops, void* context, const unsigned char* bytes, size_t length) {
    // A multiple of every block size, so that no piece after the first passes through a buffer.
    constexpr size_t most = size_t{1} << 31;
    do {
        size_t piece = std::min(length, most);
        ops->update(context, bytes, static_cast<uint32_t>(piece));
        bytes += piece;
        length -= piece;
    } while (length);
}
