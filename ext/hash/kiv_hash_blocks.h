#pragma once

// What the block-wise digests share: words in a fixed byte order, the bit count, and the buffer for a partial block.

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

// Calls body<0>() to body<N - 1>(): a loop whose index is a constant in every turn. For speed the function around it
// wants [[gnu::flatten]], or the compiler keeps the turns apart and the words in memory.
template <int N, class Body> [[gnu::always_inline]] inline void kiv_hash_unroll(Body body) {
    [&]<int... I>(std::integer_sequence<int, I...>) __attribute__((always_inline)) {
        (body.template operator()<I>(), ...);
    }
    (std::make_integer_sequence<int, N>());
}

// Reverses the bytes of a word of 32 or 64 bits.
template <class Word> constexpr Word kiv_hash_swap_bytes(Word word) {
    if constexpr (sizeof(Word) == 8) return __builtin_bswap64(word);
    else return __builtin_bswap32(word);
}

// These read and write a word in the given byte order, at an address that need not be aligned.
template <class Word> inline Word kiv_hash_load(const unsigned char* bytes, std::endian order) {
    Word word;
    memcpy(&word, bytes, sizeof word);
    return order == std::endian::native ? word : kiv_hash_swap_bytes(word);
}
template <class Word> inline void kiv_hash_store(unsigned char* bytes, Word word, std::endian order) {
    if (order != std::endian::native) word = kiv_hash_swap_bytes(word);
    memcpy(bytes, &word, sizeof word);
}
template <class Word> inline Word kiv_hash_load_le(const unsigned char* b) {
    return kiv_hash_load<Word>(b, std::endian::little);
}
template <class Word> inline Word kiv_hash_load_be(const unsigned char* b) {
    return kiv_hash_load<Word>(b, std::endian::big);
}

// Writes `length` bytes of the state words, each in the given order; a cut through a word keeps its first bytes.
template <class Word>
inline void kiv_hash_write_words(unsigned char* digest, const Word* state, size_t length, std::endian order) {
    for (; length >= sizeof(Word); length -= sizeof(Word), digest += sizeof(Word)) {
        kiv_hash_store(digest, *state++, order);
    }
    if (length) {
        unsigned char last[sizeof(Word)];
        kiv_hash_store(last, *state, order);
        memcpy(digest, last, length);
    }
}

// Counts `bytes` more bytes in a bit count of two words, low word first; returns how many bytes of the current block
// were there before.
template <size_t BlockSize, class Word> inline size_t kiv_hash_count_bits(Word (&count)[2], uint64_t bytes) {
    constexpr int width = sizeof(Word) * 8;
    size_t waiting = count[0] / 8 % BlockSize;
    Word bits = static_cast<Word>(bytes << 3);
    count[0] += bits;
    count[1] += static_cast<Word>(bytes >> (width - 3)) + (count[0] < bits);
    return waiting;
}

// Feeds bytes to `run(blocks, number of blocks)`: whole blocks straight from the input, a partial one through the
// buffer, which holds `waiting` bytes at the start and the rest of the input at the end.
template <size_t BlockSize, class Run>
inline void kiv_hash_absorb(unsigned char (&buffer)[BlockSize], size_t waiting, const unsigned char* bytes,
                            size_t length, Run run) {
    if (length == 0) return;
    if (waiting) {
        size_t room = BlockSize - waiting;
        if (length < room) {
            memcpy(buffer + waiting, bytes, length);
            return;
        }
        memcpy(buffer + waiting, bytes, room);
        run(buffer, size_t{1});
        bytes += room;
        length -= room;
    }
    if (size_t blocks = length / BlockSize) run(bytes, blocks);
    size_t rest = length % BlockSize;
    if (rest) memcpy(buffer, bytes + (length - rest), rest);
}

// The same for contexts that keep zeros behind what waits in the buffer; returns how many bytes wait there now.
template <size_t BlockSize, class Run>
inline size_t kiv_hash_absorb_cleanly(unsigned char (&buffer)[BlockSize], size_t waiting, const unsigned char* bytes,
                                      size_t length, Run run) {
    kiv_hash_absorb(buffer, waiting, bytes, length, run);
    size_t rest = (waiting + length) % BlockSize;
    if (waiting + length >= BlockSize) explicit_bzero(buffer + rest, BlockSize - rest);
    return rest;
}

// Closes a message: `first` (0x80 or 0x01), zeros, and the trailer at the very end of a block.
template <size_t BlockSize, class Run>
inline void kiv_hash_pad(unsigned char (&buffer)[BlockSize], size_t waiting, unsigned char first,
                         const unsigned char* trailer, size_t trailer_length, Run run) {
    buffer[waiting++] = first;
    size_t end = BlockSize - trailer_length;
    if (waiting > end) {
        memset(buffer + waiting, 0, BlockSize - waiting);
        run(buffer, size_t{1});
        waiting = 0;
    }
    memset(buffer + waiting, 0, end - waiting);
    memcpy(buffer + end, trailer, trailer_length);
    run(buffer, size_t{1});
}

// Update and final of the contexts that have a state, a bit count in two words, low word first, and a buffer.
// `compress(state, blocks, number of blocks)` is the algorithm.
template <class Context, class Compress>
inline void kiv_hash_update_words(Context* context, const unsigned char* bytes, uint64_t length, Compress compress) {
    size_t waiting = kiv_hash_count_bits<sizeof context->buffer>(context->count, length);
    kiv_hash_absorb(context->buffer, waiting, bytes, length,
                    [&](const unsigned char* data, size_t blocks) { compress(context->state, data, blocks); });
}

// Writes `length` bytes of the state and wipes the context. Count and digest have the given byte order.
template <class Context, class Compress>
inline void kiv_hash_finish_words(unsigned char* digest, size_t length, Context* context, std::endian order,
                                  Compress compress) {
    constexpr size_t word = sizeof context->count[0];
    unsigned char bits[2 * word];
    bool little = order == std::endian::little;
    kiv_hash_store(bits, context->count[little ? 0 : 1], order);
    kiv_hash_store(bits + word, context->count[little ? 1 : 0], order);
    kiv_hash_pad(context->buffer, context->count[0] / 8 % sizeof context->buffer, 0x80, bits, sizeof bits,
                 [&](const unsigned char* data, size_t blocks) { compress(context->state, data, blocks); });
    kiv_hash_write_words(digest, context->state, length, order);
    explicit_bzero(context, sizeof *context);
}
