/*
 * Binds the hash algorithms' own typed functions to the common kiv_hash_ops interface and lists
 * the results by name. The ops template builds a descriptor at compile time from a set of
 * functions and sizes, so a caller picks a table entry and then works on untyped context memory of
 * context_size bytes. The order of calls is init, update as often as needed, then final; copy
 * duplicates a context in between. kiv_hash_feed stands in front of update and takes lengths that
 * a 32-bit count cannot hold.
 */
#include "kiv_hash.h"

#include "checksums.h"
#include "gost.h"
#include "haval.h"
#include "md2.h"
#include "md4.h"
#include "md5.h"
#include "ripemd.h"
#include "sha1.h"
#include "sha2.h"
#include "sha3.h"
#include "snefru.h"
#include "tiger.h"
#include "whirlpool.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// The context as the algorithm's own operations take it.
template <class Context> Context* own(void (*)(Context*), void* context) { return static_cast<Context*>(context); }

// The context type is deduced by own from the parameter of Init, so Update and Final must accept
// the same pointer type. The lambdas capture nothing and therefore convert to plain function
// pointers; they also absorb small differences in signature, such as the const void* and 64-bit
// size of KIV_MD5Update. The operand of sizeof is not evaluated, so the null pointer there is not
// followed. Copy comes after Crypto, so an entry with its own copy function has to spell out
// Crypto as well.
template <int DigestSize, int BlockSize, auto Init, auto Update, auto Final, bool Crypto = true,
          auto Copy = kiv_hash_copy>
constexpr kiv_hash_ops ops = {
    .init = [](void* context) { Init(own(Init, context)); },
    .update = [](void* context, const unsigned char* bytes,
                 uint32_t count) { Update(own(Init, context), bytes, count); },
    .final = [](unsigned char* digest, void* context) { Final(digest, own(Init, context)); },
    .copy = Copy,
    .digest_size = DigestSize,
    .block_size = BlockSize,
    .context_size = sizeof *own(Init, nullptr),
    .crypto = Crypto,
};

// A reference to the one instance, not a second object. The table and kiv_hash_feed both take its
// address, and the comparison in kiv_hash_feed holds only as long as both mean this instance.
constexpr const kiv_hash_ops& joaat = ops<4, 4, KIV_JOAATInit, KIV_JOAATUpdate, KIV_JOAATFinal, false>;

} // namespace

// The extern declarations in the header give these four objects external linkage; constexpr alone
// would make them local to this file.
constexpr kiv_hash_ops kiv_hash_md5 = ops<16, 64, KIV_MD5Init, KIV_MD5Update, KIV_MD5Final>;
constexpr kiv_hash_ops kiv_hash_sha1 = ops<20, 64, KIV_SHA1Init, KIV_SHA1Update, KIV_SHA1Final>;
constexpr kiv_hash_ops kiv_hash_sha256 = ops<32, 64, KIV_SHA256Init, KIV_SHA256Update, KIV_SHA256Final>;
constexpr kiv_hash_ops kiv_hash_sha512 = ops<64, 128, KIV_SHA512Init, KIV_SHA512Update, KIV_SHA512Final>;

// Variants often share functions: for Tiger and HAVAL the number of passes is chosen by Init alone
// and the digest length by Final. The sizes are written by hand and have to match what Final
// writes and the block that Update works on. For SHA-3 the block is 200 bytes less twice the
// digest, so sha3-256 has 200 - 2 * 32 = 136. The entries from adler32 to joaat pass false, which
// marks them as unfit for HMAC.
constexpr kiv_hash_algorithm kiv_hash_algorithms[] = {
    {"md2", &ops<16, 16, KIV_MD2Init, KIV_MD2Update, KIV_MD2Final>},
    {"md4", &ops<16, 64, KIV_MD4Init, KIV_MD4Update, KIV_MD4Final>},
    {"md5", &kiv_hash_md5},
    {"sha1", &kiv_hash_sha1},
    {"sha224", &ops<28, 64, KIV_SHA224Init, KIV_SHA224Update, KIV_SHA224Final>},
    {"sha256", &kiv_hash_sha256},
    {"sha384", &ops<48, 128, KIV_SHA384Init, KIV_SHA384Update, KIV_SHA384Final>},
    {"sha512/224", &ops<28, 128, KIV_SHA512_224Init, KIV_SHA512Update, KIV_SHA512_224Final>},
    {"sha512/256", &ops<32, 128, KIV_SHA512_256Init, KIV_SHA512Update, KIV_SHA512_256Final>},
    {"sha512", &kiv_hash_sha512},
    {"sha3-224", &ops<28, 144, KIV_SHA3224Init, KIV_SHA3224Update, kiv_sha3_final, true, kiv_sha3_copy>},
    {"sha3-256", &ops<32, 136, KIV_SHA3256Init, KIV_SHA3256Update, kiv_sha3_final, true, kiv_sha3_copy>},
    {"sha3-384", &ops<48, 104, KIV_SHA3384Init, KIV_SHA3384Update, kiv_sha3_final, true, kiv_sha3_copy>},
    {"sha3-512", &ops<64, 72, KIV_SHA3512Init, KIV_SHA3512Update, kiv_sha3_final, true, kiv_sha3_copy>},
    {"ripemd128", &ops<16, 64, KIV_RIPEMD128Init, KIV_RIPEMD128Update, KIV_RIPEMD128Final>},
    {"ripemd160", &ops<20, 64, KIV_RIPEMD160Init, KIV_RIPEMD160Update, KIV_RIPEMD160Final>},
    {"ripemd256", &ops<32, 64, KIV_RIPEMD256Init, KIV_RIPEMD256Update, KIV_RIPEMD256Final>},
    {"ripemd320", &ops<40, 64, KIV_RIPEMD320Init, KIV_RIPEMD320Update, KIV_RIPEMD320Final>},
    {"whirlpool", &ops<64, 64, KIV_WHIRLPOOLInit, KIV_WHIRLPOOLUpdate, KIV_WHIRLPOOLFinal>},
    {"tiger128,3", &ops<16, 64, KIV_3TIGERInit, KIV_TIGERUpdate, KIV_TIGER128Final>},
    {"tiger160,3", &ops<20, 64, KIV_3TIGERInit, KIV_TIGERUpdate, KIV_TIGER160Final>},
    {"tiger192,3", &ops<24, 64, KIV_3TIGERInit, KIV_TIGERUpdate, KIV_TIGER192Final>},
    {"tiger128,4", &ops<16, 64, KIV_4TIGERInit, KIV_TIGERUpdate, KIV_TIGER128Final>},
    {"tiger160,4", &ops<20, 64, KIV_4TIGERInit, KIV_TIGERUpdate, KIV_TIGER160Final>},
    {"tiger192,4", &ops<24, 64, KIV_4TIGERInit, KIV_TIGERUpdate, KIV_TIGER192Final>},
    {"snefru", &ops<32, 32, KIV_SNEFRUInit, KIV_SNEFRUUpdate, KIV_SNEFRUFinal>},
    {"snefru256", &ops<32, 32, KIV_SNEFRUInit, KIV_SNEFRUUpdate, KIV_SNEFRUFinal>},
    {"gost", &ops<32, 32, KIV_GOSTInit, KIV_GOSTUpdate, KIV_GOSTFinal>},
    {"gost-crypto", &ops<32, 32, KIV_GOSTInitCrypto, KIV_GOSTUpdate, KIV_GOSTFinal>},
    {"adler32", &ops<4, 4, KIV_ADLER32Init, KIV_ADLER32Update, KIV_ADLER32Final, false, KIV_ADLER32Copy>},
    {"crc32", &ops<4, 4, KIV_CRC32Init, KIV_CRC32Update, KIV_CRC32Final, false, KIV_CRC32Copy>},
    {"crc32b", &ops<4, 4, KIV_CRC32Init, KIV_CRC32BUpdate, KIV_CRC32BFinal, false, KIV_CRC32Copy>},
    {"fnv132", &ops<4, 4, KIV_FNV132Init, KIV_FNV132Update, KIV_FNV132Final, false>},
    {"fnv1a32", &ops<4, 4, KIV_FNV132Init, KIV_FNV1a32Update, KIV_FNV132Final, false>},
    {"fnv164", &ops<8, 8, KIV_FNV164Init, KIV_FNV164Update, KIV_FNV164Final, false>},
    {"fnv1a64", &ops<8, 8, KIV_FNV164Init, KIV_FNV1a64Update, KIV_FNV164Final, false>},
    {"joaat", &joaat},
    {"haval128,3", &ops<16, 128, KIV_3HAVAL128Init, KIV_HAVALUpdate, KIV_HAVAL128Final>},
    {"haval160,3", &ops<20, 128, KIV_3HAVAL160Init, KIV_HAVALUpdate, KIV_HAVAL160Final>},
    {"haval192,3", &ops<24, 128, KIV_3HAVAL192Init, KIV_HAVALUpdate, KIV_HAVAL192Final>},
    {"haval224,3", &ops<28, 128, KIV_3HAVAL224Init, KIV_HAVALUpdate, KIV_HAVAL224Final>},
    {"haval256,3", &ops<32, 128, KIV_3HAVAL256Init, KIV_HAVALUpdate, KIV_HAVAL256Final>},
    {"haval128,4", &ops<16, 128, KIV_4HAVAL128Init, KIV_HAVALUpdate, KIV_HAVAL128Final>},
    {"haval160,4", &ops<20, 128, KIV_4HAVAL160Init, KIV_HAVALUpdate, KIV_HAVAL160Final>},
    {"haval192,4", &ops<24, 128, KIV_4HAVAL192Init, KIV_HAVALUpdate, KIV_HAVAL192Final>},
    {"haval224,4", &ops<28, 128, KIV_4HAVAL224Init, KIV_HAVALUpdate, KIV_HAVAL224Final>},
    {"haval256,4", &ops<32, 128, KIV_4HAVAL256Init, KIV_HAVALUpdate, KIV_HAVAL256Final>},
    {"haval128,5", &ops<16, 128, KIV_5HAVAL128Init, KIV_HAVALUpdate, KIV_HAVAL128Final>},
    {"haval160,5", &ops<20, 128, KIV_5HAVAL160Init, KIV_HAVALUpdate, KIV_HAVAL160Final>},
    {"haval192,5", &ops<24, 128, KIV_5HAVAL192Init, KIV_HAVALUpdate, KIV_HAVAL192Final>},
    {"haval224,5", &ops<28, 128, KIV_5HAVAL224Init, KIV_HAVALUpdate, KIV_HAVAL224Final>},
    {"haval256,5", &ops<32, 128, KIV_5HAVAL256Init, KIV_HAVALUpdate, KIV_HAVAL256Final>},
};
// A compile-time constant, so initializers of static objects elsewhere can rely on it whatever
// their order.
const size_t kiv_hash_algorithm_count = std::size(kiv_hash_algorithms);

// Both contexts must belong to the algorithm of ops, whose context_size sets the length, and they
// must not overlap. Whatever init left in the destination is overwritten.
int kiv_hash_copy(const kiv_hash_ops* ops, const void* source, void* destination) {
    memcpy(destination, source, ops->context_size);
    return 0;
}

void kiv_hash_feed(const kiv_hash_ops* ops, void* context, const unsigned char* bytes, size_t length) {
    // joaat gets its whole input in a single call that takes a size_t, so it is never cut into
    // pieces below.
    if (ops == &joaat) {
        kiv_joaat_update(static_cast<uint32_t*>(context), bytes, length);
        return;
    }
    // 2^31 fits the 32-bit count and is a multiple of 64 and 128, so a full piece leaves the fill
    // of such a block buffer unchanged. An input of 5 GiB goes in as two pieces of 2^31 bytes and
    // one of 2^30.
    constexpr size_t most = size_t{1} << 31;
    // The test comes last, so an empty input still makes one update call, with a count of 0.
    do {
        size_t piece = std::min(length, most);
        ops->update(context, bytes, static_cast<uint32_t>(piece));
        bytes += piece;
        length -= piece;
    } while (length);
}
