// Running an algorithm of the registry over texts and streams, with or without a key.
#include <algorithm>

#include "hash_module.h"
#include "main/streams/kiv_streams.h"
#include "md5.h"

// HMAC's standard bytes for telling the key of the inner hash from that of the outer one.
static constexpr unsigned char INNER_PAD = 0x36, OUTER_PAD = 0x5c;

void kiv_hash_wipe_and_free(void* block, size_t size) {
    // A plain memset right before the free could be dropped by the compiler as a dead store.
    explicit_bzero(block, size);
    _efree(block);
}

void* kiv_hash_open(const kiv_hash_ops* ops) {
    void* context = _emalloc(static_cast<size_t>(ops->context_size));
    ops->init(context);
    return context;
}

unsigned char* kiv_hash_hmac_start(const kiv_hash_ops* ops, void* context, std::string_view key) {
    auto size = static_cast<size_t>(ops->block_size);
    auto* block = static_cast<unsigned char*>(_ecalloc(1, size));
    // A key longer than a block is replaced by its digest. With blocks of 64 bytes that starts at
    // 65; a key of 64 is taken as it is. The context serves for this hash too, so it must be
    // started afresh before the padded key goes in.
    if (key.size() > size) {
        kiv_hash_feed(ops, context, reinterpret_cast<const unsigned char*>(key.data()), key.size());
        ops->final(block, context);
        ops->init(context);
    } else {
        // Shorter keys are filled up with the zeros that _ecalloc left.
        key.copy(reinterpret_cast<char*>(block), size);
    }
    for (size_t i = 0; i < size; ++i) block[i] ^= INNER_PAD;
    kiv_hash_feed(ops, context, block, size);
    return block;
}

size_t kiv_hash_feed_stream(const kiv_hash_ops* ops, void* const* context, kiv_stream* stream, size_t limit) {
    char piece[1024]; // the size shows in joaat's results
    size_t total = 0;
    while (total < limit) {
        size_t got = _kiv_stream_read(stream, piece, std::min(sizeof piece, limit - total));
        // The context is looked at after the read, which may have run script code. If it is gone,
        // the bytes just read are neither hashed nor counted. A read of 0 may be the end or a
        // failure; callers that care ask kiv_stream_is_read_whole.
        if (!got || !*context) break;
        ops->update(*context, reinterpret_cast<unsigned char*>(piece), static_cast<uint32_t>(got));
        total += got;
    }
    return total;
}

void kiv_hash_hmac_start_outer(const kiv_hash_ops* ops, void* context, unsigned char* key) {
    auto size = static_cast<size_t>(ops->block_size);
    // Expects the block as kiv_hash_hmac_start left it. XOR with 0x36 ^ 0x5c = 0x6a removes the
    // one pad and applies the other, so the plain key isn't needed again. A second call would turn
    // it back.
    for (size_t i = 0; i < size; ++i) key[i] ^= INNER_PAD ^ OUTER_PAD;
    kiv_hash_feed(ops, context, key, size);
}

void kiv_hash_finish(const kiv_hash_ops* ops, void* context, unsigned char* key, unsigned char* digest) {
    ops->final(digest, context);
    if (key) {
        // The inner digest now lies in `digest`, so the same context can run the outer hash, which
        // reads that digest and then writes over it.
        ops->init(context);
        kiv_hash_hmac_start_outer(ops, context, key);
        kiv_hash_feed(ops, context, digest, static_cast<size_t>(ops->digest_size));
        ops->final(digest, context);
        kiv_hash_wipe_and_free(key, static_cast<size_t>(ops->block_size));
    }
    kiv_hash_wipe_and_free(context, static_cast<size_t>(ops->context_size));
}

vorn_string* kiv_hash_finish_as_string(const kiv_hash_ops* ops, void* context, unsigned char* key, bool binary) {
    auto size = static_cast<size_t>(ops->digest_size);
    vorn_string* result = vorn_string_alloc(binary ? size : 2 * size);
    // The text grows over the digest in the second half, which is always ahead of it.
    auto* digest = reinterpret_cast<unsigned char*>(result->bytes) + (binary ? 0 : size);
    kiv_hash_finish(ops, context, key, digest);
    // For 16 bytes, byte i is read at 16 + i and its digits go to 2i and 2i + 1. The last byte, at
    // 31, is read before its digits fill 30 and 31.
    if (!binary) make_digest_ex(result->bytes, digest, ops->digest_size);
    return result;
}

void kiv_hash_text(vval* result, const kiv_hash_ops* ops, std::string_view text, const vorn_string* key, bool binary) {
    void* context = kiv_hash_open(ops);
    // What counts is whether a key was passed: one of length 0 still makes an HMAC.
    unsigned char* hmac_key = key ? kiv_hash_hmac_start(ops, context, vorn_view(key)) : nullptr;
    kiv_hash_feed(ops, context, reinterpret_cast<const unsigned char*>(text.data()), text.size());
    result->set_new_string(kiv_hash_finish_as_string(ops, context, hmac_key, binary));
}

void kiv_hash_file(vval* result, const kiv_hash_ops* ops, const char* path, kiv_stream_context* stream_context,
                   const vorn_string* key, bool binary) {
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(path, "rb", STREAM_REPORT_ERRORS, nullptr, stream_context);
    // Opened before the context exists, so a failure here leaves nothing to free.
    if (!stream) return result->set_false();
    void* context = kiv_hash_open(ops);
    unsigned char* hmac_key = key ? kiv_hash_hmac_start(ops, context, vorn_view(key)) : nullptr;
    kiv_hash_feed_stream(ops, &context, stream, SIZE_MAX);
    bool complete = kiv_stream_is_read_whole(stream);
    kiv_stream_close(stream);
    // Finished even after an incomplete read, because this is what frees the context and the key.
    vorn_string* digest = kiv_hash_finish_as_string(ops, context, hmac_key, binary);
    if (complete) return result->set_new_string(digest);
    vorn_string_release(digest);
    result->set_false();
}
