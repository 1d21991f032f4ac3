// Keys from passwords and from other keys.
#include <algorithm>

#include "hash_module.h"
#include "main/kiv.h"
#include "md5.h"

namespace {

const unsigned char* bytes_of(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
// Refers to the bytes without copying them, so a view made once shows whatever the memory holds
// when it is read. Both derivations below rely on this.
std::string_view view_of(const void* bytes, size_t length) { return {static_cast<const char*>(bytes), length}; }

// Lets 0 through, which the callers take as a request for the default length.
bool is_valid_length(int64_t length) {
    if (length >= 0) return true;
    kiv_warn("Length must be greater than or equal to 0: %ld", length);
    return false;
}

// HMAC of the pieces, one after the other.
void hmac(const kiv_hash_ops* ops, std::string_view key, std::initializer_list<std::string_view> pieces,
          unsigned char* digest) {
    void* context = kiv_hash_open(ops);
    unsigned char* hmac_key = kiv_hash_hmac_start(ops, context, key);
    for (std::string_view piece : pieces) kiv_hash_feed(ops, context, bytes_of(piece), piece.size());
    // The digest is written after all pieces have been fed, so a piece may lie in the very memory
    // that receives the digest. fn_hash_hkdf does this with its previous block. Finishing also
    // frees hmac_key and the context.
    kiv_hash_finish(ops, context, hmac_key, digest);
}

} // namespace

void fn_hash_pbkdf2(vorn_execute_data* frame, vval* return_value) {
    // The block number adds four bytes to the salt, and the sum has to stay within INT32_MAX.
    constexpr size_t longest_salt = INT32_MAX - 4;
    std::string_view algorithm, password, salt;
    int64_t iterations, length = 0;
    bool binary = false;
    if (!read_args(frame, algorithm, password, salt, iterations, OPTIONAL, length, binary)) return;
    return_value->set_false();
    const kiv_hash_ops* ops = kiv_hash_named_for_hmac(algorithm);
    if (!ops) return;
    if (iterations < 1) return kiv_warn("Iterations must be a positive integer: %ld", iterations);
    if (!is_valid_length(length)) return;
    if (salt.size() > longest_salt) {
        return kiv_warn("Supplied salt is too long, max of INT_MAX - 4 bytes: %zd supplied", salt.size());
    }

    auto size = static_cast<size_t>(ops->digest_size), context_size = static_cast<size_t>(ops->context_size);
    // How many characters of the result one block yields. A digest of 32 bytes gives 32 in binary
    // and 64 in hexadecimal.
    size_t part = binary ? size : 2 * size;
    // The length counts characters of the result, not bytes of the key: 40 in hexadecimal stands
    // for 20 bytes. A length of 0 asks for one whole block.
    size_t wanted = length ? static_cast<size_t>(length) : part;
    vorn_string* result = vorn_string_alloc(wanted);

    // Every HMAC begins with one of two blocks made of the password. What they leave in a context is kept and copied,
    // which halves the work.
    void *inner = kiv_hash_open(ops), *outer = kiv_hash_open(ops);
    unsigned char* key = kiv_hash_hmac_start(ops, inner, password);
    // Turns the key block from the inner pad to the outer one in place, so it must come after the
    // inner start.
    kiv_hash_hmac_start_outer(ops, outer, key);

    // Digest, sum and text share one allocation, which one call wipes. For 32 bytes they take 32,
    // 32 and 64, and one byte is spare after the text: 129.
    size_t scratch_size = 4 * size + 1;
    void* work = _emalloc(context_size);
    auto* digest = static_cast<unsigned char*>(_emalloc(scratch_size));
    unsigned char* sum = digest + size;
    auto* text = reinterpret_cast<char*>(sum + size);
    bool copied = true; // an extension's algorithm may refuse
    auto hash = [&](const void* start, std::initializer_list<std::string_view> pieces) {
        ops->init(work);
        // After a refusal the loops run on with worthless values. The flag stays false from then
        // on, and the result is dropped at the end.
        copied &= ops->copy(ops, start, work) == 0;
        for (std::string_view piece : pieces) kiv_hash_feed(ops, work, bytes_of(piece), piece.size());
        ops->final(digest, work);
    };

    // Always the latest digest. It can be input and output of the same hash, since the input is
    // consumed before final writes.
    const std::string_view last = view_of(digest, size);
    uint32_t index = 0;
    for (size_t at = 0; at < wanted; at += part) {
        // Blocks count from 1, and the number is hashed with its high byte first: block 1 is 00 00
        // 00 01. The swap produces that order on a little-endian processor.
        uint32_t number = __builtin_bswap32(++index);
        hash(inner, {salt, view_of(&number, sizeof number)});
        hash(outer, {last});
        std::memcpy(sum, digest, size);
        // Starts at 1 because the HMAC over the salt was the first iteration. With one iteration
        // the loop doesn't run, and the sum is that HMAC.
        for (int64_t i = 1; i < iterations; ++i) {
            hash(inner, {last});
            hash(outer, {last});
            for (size_t j = 0; j < size; ++j) sum[j] ^= digest[j];
        }
        if (!binary) make_digest_ex(text, sum, ops->digest_size);
        // The last block may be cut: for 40 binary characters from 32-byte digests, the turns copy
        // 32 and 8.
        std::memcpy(result->bytes + at, binary ? reinterpret_cast<char*>(sum) : text, std::min(part, wanted - at));
    }

    kiv_hash_finish(ops, inner, nullptr, digest);
    // These digests are thrown away; finishing is what frees the contexts. The key is passed once,
    // so it is freed once. Both calls write to digest, which must therefore be freed later.
    kiv_hash_finish(ops, outer, key, digest);
    kiv_hash_wipe_and_free(work, context_size);
    kiv_hash_wipe_and_free(digest, scratch_size);
    if (copied) return return_value->set_new_string(result);
    vorn_string_release(result);
}

void fn_hash_hkdf(vorn_execute_data* frame, vval* return_value) {
    constexpr int most_blocks = 255;
    std::string_view algorithm, material, info, salt;
    int64_t length = 0;
    if (!read_args(frame, algorithm, material, OPTIONAL, length, info, salt)) return;
    return_value->set_false();
    const kiv_hash_ops* ops = kiv_hash_named_for_hmac(algorithm);
    if (!ops) return;
    if (material.empty()) return kiv_warn("Input keying material cannot be empty");
    if (!is_valid_length(length)) return;
    // The block number is a single byte that starts at 1, hence at most 255 blocks. With a digest
    // of 32 bytes the limit is 8160.
    if (length > most_blocks * ops->digest_size) {
        return kiv_warn("Length must be less than or equal to %d: %ld", most_blocks * ops->digest_size, length);
    }

    auto size = static_cast<size_t>(ops->digest_size), wanted = length ? static_cast<size_t>(length) : size;
    auto* key = static_cast<unsigned char*>(_emalloc(2 * size));
    unsigned char* block = key + size;
    // The salt is the HMAC's key and the material its message, not the other way round. The result
    // is the key for all blocks below.
    hmac(ops, salt, {material}, key);
    vorn_string* result = vorn_string_alloc(wanted);
    std::string_view previous;
    unsigned char index = 0;
    for (size_t at = 0; at < wanted; at += size) {
        ++index;
        // Each block depends on the one before; in the first turn `previous` is empty. For 80
        // bytes from 32-byte digests there are three turns, and the last gives 16 bytes.
        hmac(ops, view_of(key, size), {previous, info, view_of(&index, 1)}, block);
        previous = view_of(block, size);
        std::memcpy(result->bytes + at, block, std::min(size, wanted - at));
    }
    kiv_hash_wipe_and_free(key, 2 * size);
    return_value->set_new_string(result);
}
