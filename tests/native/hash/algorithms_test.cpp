/*
 * Checks the hash algorithms through their tables of operations: against stored digests, with the
 * message cut into pieces, with a context copied half way, and with an input longer than 32 bits
 * can count. The helpers look up an algorithm, build reproducible input, run init, update and
 * final on a fresh context, and turn the result into text that can be compared with the stored
 * rows. A context is a plain byte buffer whose size the operations tell, so a run has to begin
 * with init. The joaat algorithm is exempt where input is cut, because its result depends on the
 * cuts.
 */
#include "digests.h"
#include "ext/hash/kiv_hash.h"
#include "ext/hash/md5.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <sys/mman.h>
#include <vector>

namespace {

const kiv_hash_ops* find(std::string_view name) {
    for (size_t i = 0; i < kiv_hash_algorithm_count; i++) {
        if (name == kiv_hash_algorithms[i].name) return kiv_hash_algorithms[i].ops;
    }
    return nullptr;
}

std::string hex(std::string_view bytes) {
    // Two digits for each byte and one place for a closing zero, which pop_back removes again.
    std::string text(2 * bytes.size() + 1, '\0');
    make_digest_ex(text.data(), reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    text.pop_back();
    return text;
}

// Hashes the message in pieces of the given size.
std::string digest(const kiv_hash_ops* ops, std::string_view message, size_t piece = SIZE_MAX) {
    // Filled with 0xa5 instead of zeros, so that an init which forgets a field gives a wrong
    // digest and doesn't pass by luck.
    std::vector<unsigned char> context(ops->context_size, 0xa5);
    std::string out(ops->digest_size, '\0');
    ops->init(context.data());
    // The test comes last so that an empty message still gets one update, with a length of 0.
    do {
        // substr stops at the end of the message: SIZE_MAX takes it whole, and 1000 bytes in
        // pieces of 145 end with one of 130.
        std::string_view part = message.substr(0, piece);
        ops->update(context.data(), reinterpret_cast<const unsigned char*>(part.data()), part.size());
        message.remove_prefix(part.size());
    } while (!message.empty());
    ops->final(reinterpret_cast<unsigned char*>(out.data()), context.data());
    return out;
}

// The message of a length: no byte like its neighbours, and no two lengths alike.
std::string message(size_t length) {
    std::string bytes(length, '\0');
    // Neighbours differ by 31 modulo 256, and the first byte is the length itself: message(3)
    // holds 3, 34 and 65.
    for (size_t i = 0; i < length; i++) bytes[i] = static_cast<char>(i * 31 + length);
    return bytes;
}

TEST(HashAlgorithms, PublishedDigests) {
    for (const HashDigests& row : hash_digests) {
        SCOPED_TRACE(row.name);
        const kiv_hash_ops* ops = find(row.name);
        ASSERT_TRUE(ops);
        EXPECT_EQ(hex(digest(ops, "")), row.empty);
        EXPECT_EQ(hex(digest(ops, "abc")), row.abc);
        EXPECT_EQ(hex(digest(ops, std::string(1000000, 'a'))), row.million);
        std::string joined;
        // One stored value covers the lengths 0 to 299, and with them the padding at several block
        // ends; a mismatch doesn't tell which length is wrong.
        for (size_t length = 0; length < 300; length++) joined += digest(ops, message(length));
        EXPECT_EQ(hex(digest(ops, joined)), row.lengths);
    }
}

TEST(HashAlgorithms, PiecesGiveTheDigestOfTheWhole) {
    for (const HashDigests& row : hash_digests) {
        SCOPED_TRACE(row.name);
        const kiv_hash_ops* ops = find(row.name);
        ASSERT_TRUE(ops);
        if (std::string_view(row.name) == "joaat") continue; // mixes once for each piece
        // Lengths around the edges of blocks. In a 64-byte block that ends in an 8-byte length, 55
        // bytes just fit with the padding mark (55 + 1 + 8), while 56 need a second block; 111 and
        // 112 are the same edge for 128-byte blocks with a 16-byte length.
        for (size_t length : {1, 16, 55, 56, 63, 64, 65, 111, 112, 127, 128, 129, 144, 300, 1000}) {
            std::string whole = digest(ops, message(length));
            for (size_t piece : {1, 3, 15, 16, 17, 31, 33, 63, 65, 127, 128, 129, 145}) {
                EXPECT_EQ(digest(ops, message(length), piece), whole) << length << " bytes, " << piece << " at a time";
            }
        }
    }
}

TEST(HashAlgorithms, CopiesGoOnByThemselves) {
    for (size_t i = 0; i < kiv_hash_algorithm_count; i++) {
        SCOPED_TRACE(kiv_hash_algorithms[i].name);
        const kiv_hash_ops* ops = kiv_hash_algorithms[i].ops;
        std::vector<unsigned char> one(ops->context_size), other(ops->context_size);
        std::string digests[2] = {std::string(ops->digest_size, '\0'), std::string(ops->digest_size, '\0')};
        auto update = [&](std::vector<unsigned char>& context, const char* text) {
            ops->update(context.data(), reinterpret_cast<const unsigned char*>(text), strlen(text));
        };
        ops->init(one.data());
        update(one, "the same start");
        ops->init(other.data());
        ASSERT_EQ(ops->copy(ops, one.data(), other.data()), 0);
        update(one, ", one end");
        ops->final(reinterpret_cast<unsigned char*>(digests[0].data()), one.data());
        // The copy goes on only after the first context is finished, so state shared by the two
        // would spoil this digest.
        update(other, ", other end");
        ops->final(reinterpret_cast<unsigned char*>(digests[1].data()), other.data());
        // The text came in two updates here but would come in one from digest, so only the calls
        // are tried for joaat.
        if (std::string_view(kiv_hash_algorithms[i].name) == "joaat") continue;
        EXPECT_EQ(digests[0], digest(ops, "the same start, one end"));
        EXPECT_EQ(digests[1], digest(ops, "the same start, other end"));
    }
}

TEST(HashAlgorithms, LeaveNothingBehind) {
    for (size_t i = 0; i < kiv_hash_algorithm_count; i++) {
        const kiv_hash_ops* ops = kiv_hash_algorithms[i].ops;
        if (!ops->crypto) continue;
        std::vector<unsigned char> context(ops->context_size), digest(ops->digest_size);
        ops->init(context.data());
        ops->update(context.data(), reinterpret_cast<const unsigned char*>("secret"), 6);
        ops->final(digest.data(), context.data());
        // The expected vector is all zeros: final has to wipe the whole context, not just the
        // buffered input.
        EXPECT_EQ(context, std::vector<unsigned char>(ops->context_size)) << kiv_hash_algorithms[i].name;
    }
}

// More than an update's 32-bit count can tell.
TEST(HashAlgorithms, FeedsAnyLength) {
    // Cut to 32 bits, this length would be 3.
    size_t length = (size_t{1} << 32) + 3;
    // Untouched anonymous pages read as zeros, and MAP_NORESERVE keeps the system from setting
    // aside 4 GiB of swap for them.
    void* zeros = mmap(nullptr, length, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(zeros, MAP_FAILED);
    const kiv_hash_ops* ops = find("adler32");
    uint32_t state;
    unsigned char out[4];
    ops->init(&state);
    kiv_hash_feed(ops, &state, static_cast<const unsigned char*>(zeros), length);
    ops->final(out, &state);
    munmap(zeros, length);
    // Adler-32 starts with a low sum of 1, which zero bytes leave alone, and adds it to the high
    // sum once for each byte. The high sum is therefore the length modulo 65521, here 228, where a
    // cut count would give 3.
    uint32_t high = length % 65521;
    EXPECT_EQ(out[0] << 8 | out[1], high);
    EXPECT_EQ(out[2] << 8 | out[3], 1);
}

TEST(HashAlgorithms, FeedsJoaatInOneUpdate) {
    const kiv_hash_ops* ops = find("joaat");
    uint32_t state;
    unsigned char out[4];
    ops->init(&state);
    kiv_hash_feed(ops, &state, reinterpret_cast<const unsigned char*>("ab"), 2);
    ops->final(out, &state);
    EXPECT_EQ(hex({reinterpret_cast<char*>(out), 4}), "45e61e58");
}

} // namespace
