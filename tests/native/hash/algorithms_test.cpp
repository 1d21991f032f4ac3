#include "ext/hash/kiv_hash.h"
#include "ext/standard/md5.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

const kiv_hash_ops* find(std::string_view name) {
    for (size_t i = 0; i < kiv_hash_algorithm_count; i++) {
        if (name == kiv_hash_algorithms[i].name) return kiv_hash_algorithms[i].ops;
    }
    return nullptr;
}

std::string hex(std::string_view bytes) {
    std::string text(2 * bytes.size() + 1, '\0');
    make_digest_ex(text.data(), reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    text.pop_back();
    return text;
}

// Hashes the message in pieces of the given size.
std::string digest(const kiv_hash_ops* ops, std::string_view message, size_t piece = SIZE_MAX) {
    std::vector<unsigned char> context(ops->context_size, 0xa5);
    std::string out(ops->digest_size, '\0');
    ops->init(context.data());
    do {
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
    for (size_t i = 0; i < length; i++) bytes[i] = static_cast<char>(i * 31 + length);
    return bytes;
}

struct Vector {
    const char* name;
    const char* empty;
    const char* abc;
    const char* million; // a million times "a"
    const char* lengths; // of the joined digests of message(0) to message(299)
};

const Vector vectors[] = {
    {"md5", "d41d8cd98f00b204e9800998ecf8427e", "900150983cd24fb0d6963f7d28e17f72", "7707d6ae4e027c70eea2a935c2296f21",
     "b55d5b6e07844061657cced61e9ea7b9"},
    {"sha1", "da39a3ee5e6b4b0d3255bfef95601890afd80709", "a9993e364706816aba3e25717850c26c9cd0d89d",
     "34aa973cd4c4daa4f61eeb2bdbad27316534016f", "b9d956d3a9b44baa2d20ff7053a790ca0c1c0797"},
    {"sha224", "d14a028c2a3a2bc9476102bb288234c415a2b01f828ea62ac5b3e42f",
     "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7",
     "20794655980c91d8bbb4c1ea97618a4bf03f42581948b2ee4ee7ad67",
     "de342ba35f573888d178f2815ddce62b373c5d64a7d426b3925d3ebb"},
    {"sha256", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
     "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
     "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0",
     "148b894486945a24e834868db010090f61da189d018f0bf543b188081480175d"},
    {"sha384", "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f14898b95b",
     "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed8086072ba1e7cc2358baeca134c825a7",
     "9d0e1809716474cb086e834e310a4a1ced149e9c00f248527972cec5704c2a5b07b8b3dc38ecc4ebae97ddd87f3d8985",
     "b7b4e88a8072335c083ffb0019f252d79aa8be223475c4ab7fa1ec024eddf4d224e1a2e680ec3b1c91aa7bb9567e8333"},
    {"sha512/224", "6ed0dd02806fa89e25de060c19d3ac86cabb87d6a0ddd05c333b84f4",
     "4634270f707b6a54daae7530460842e20e37ed265ceee9a43e8924aa",
     "37ab331d76f0d36de422bd0edeb22a28accd487b7a8453ae965dd287",
     "ead83b89c167015b7ce9672cac4d2f9bac64fb74f5c90ffef11e8c41"},
    {"sha512/256", "c672b8d1ef56ed28ab87c3622c5114069bdd3ad7b8f9737498d0c01ecef0967a",
     "53048e2681941ef99b2e29b76b4c7dabe4c2d0c634fc6d46e0e2f13107e7af23",
     "9a59a052930187a97038cae692f30708aa6491923ef5194394dc68d56c74fb21",
     "5f8161bc2ff180f6e5fbd0e5149c1e256c1ca60364971e2db1e356aabb4e1aff"},
    {"sha512",
     "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a"
     "538327af927da3e",
     "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2"
     "a9ac94fa54ca49f",
     "e718483d0ce769644e2e42c7bc15b4638e1f98b13b2044285632a803afa973ebde0ff244877ea60a4cb0432ce577c31beb009c5c2c49aa2e4"
     "eadb217ad8cc09b",
     "ad822927061178037f606349701a35f5094cda5a23cfe758f80ff191c380041581924348bc3c444be7a3e86ba0225a1f770f93f93256d0da1"
     "133d487d14c059e"},
};

TEST(HashAlgorithms, PublishedDigests) {
    for (const Vector& vector : vectors) {
        SCOPED_TRACE(vector.name);
        const kiv_hash_ops* ops = find(vector.name);
        ASSERT_TRUE(ops);
        EXPECT_EQ(hex(digest(ops, "")), vector.empty);
        EXPECT_EQ(hex(digest(ops, "abc")), vector.abc);
        EXPECT_EQ(hex(digest(ops, std::string(1000000, 'a'))), vector.million);
        std::string joined;
        for (size_t length = 0; length < 300; length++) joined += digest(ops, message(length));
        EXPECT_EQ(hex(digest(ops, joined)), vector.lengths);
    }
}

TEST(HashAlgorithms, PiecesGiveTheDigestOfTheWhole) {
    for (const Vector& vector : vectors) {
        SCOPED_TRACE(vector.name);
        const kiv_hash_ops* ops = find(vector.name);
        ASSERT_TRUE(ops);
        for (size_t length : {1, 16, 55, 56, 63, 64, 65, 111, 112, 127, 128, 129, 144, 300, 1000}) {
            std::string whole = digest(ops, message(length));
            for (size_t piece : {1, 3, 15, 16, 17, 31, 33, 63, 65, 127, 128, 129, 145}) {
                EXPECT_EQ(digest(ops, message(length), piece), whole) << length << " bytes, " << piece << " at a time";
            }
        }
    }
}

} // namespace
