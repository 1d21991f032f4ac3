// The formats "$1$", "$5$" and "$6$": thousands of rounds of MD5, SHA-256 or SHA-512 over password and salt.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>

#include "Vorn/base/vorn_format.h"
#include "crypt.h"
#include "ext/hash/kiv_hash.h"

namespace {

// The size of a SHA-512 digest; SHA-256 fills 32 bytes of such a buffer and MD5 16.
constexpr size_t MAX_DIGEST = 64;

// One computation of a digest: the constructor starts it, add() may follow many times, and
// finish() ends it. Each further digest needs a new object.
struct digest_run {
    const kiv_hash_ops& ops;
    // Raw memory for the state of whichever algorithm `ops` names, so it must be large enough and
    // aligned for the largest of them.
    alignas(8) unsigned char context[208];

    explicit digest_run(const kiv_hash_ops& ops) : ops(ops) { ops.init(context); }
    void add(std::string_view text) {
        kiv_hash_feed(&ops, context, reinterpret_cast<const unsigned char*>(text.data()), text.size());
    }
    void finish(unsigned char* digest) { ops.final(digest, context); } // which wipes the context
};

// Takes `length` bytes off a text that repeats for ever.
template <class Take> void repeat(std::string_view text, size_t length, Take take) {
    // With `>` the last piece may be a whole text, and is empty only for a length of 0. A text of
    // 16 bytes and a length of 40 give 16, 16 and 8. The text must not be empty, or the loop would
    // never end.
    for (; length > text.size(); length -= text.size()) take(text);
    take(text.substr(0, length));
}

void run_rounds(const kiv_hash_ops& ops, std::string_view password, std::string_view salt, unsigned char* digest,
                unsigned long rounds) {
    // A view of the caller's buffer, not a copy: each round reads the result of the one before
    // through it, and finish() overwrites it only after all the reading is done.
    const std::string_view last{reinterpret_cast<char*>(digest), static_cast<size_t>(ops.digest_size)};
    for (unsigned long round = 0; round < rounds; ++round) {
        digest_run run{ops};
        // Round 0 takes digest, password; round 1 takes password, salt, password, digest. The
        // pattern starts again after 42 rounds.
        run.add(round % 2 ? password : last);
        if (round % 3) run.add(salt);
        if (round % 7) run.add(password);
        run.add(round % 2 ? last : password);
        run.finish(digest);
    }
}

// The digest's bytes in this order, each three as four characters; then a NUL.
void write_digest(char* to, const unsigned char* digest, std::span<const uint8_t> order) {
    while (!order.empty()) {
        size_t count = std::min(order.size(), size_t{3});
        uint32_t bits = 0;
        for (uint8_t at : order.first(count)) bits = bits << 8 | digest[at];
        // A group of n bytes takes n + 1 characters, so 16 bytes give 5 × 4 + 2 = 22. The group's
        // first byte is in the highest bits, but the lowest are written first, so the text begins
        // with bits of the third byte.
        to = crypt_write_bits(to, bits, static_cast<int>(count) + 1);
        order = order.subspan(count);
    }
    *to = '\0';
}

// H(password, salt, password), from which both kinds go on.
void start(const kiv_hash_ops& ops, std::string_view password, std::string_view salt, unsigned char* digest) {
    digest_run run{ops};
    run.add(password), run.add(salt), run.add(password);
    run.finish(digest);
}

// Stops at the NUL, too. As the rest is ignored, a whole hash can serve as the setting: "abc$..."
// gives "abc".
std::string_view up_to_dollar(const char* text, size_t most) { return {text, std::min(std::strcspn(text, "$"), most)}; }

struct sha2_format {
    const kiv_hash_ops& ops;
    std::string_view prefix;
    std::span<const uint8_t> order;
};

// `digest` first holds the result of start(), then serves as scratch space for stretch();
// `current` is what the rounds work on. The prefix is skipped unchecked, so the caller must have
// matched it.
bool hash_sha2(const sha2_format& format, std::string_view password, const char* setting, char* output) {
    constexpr std::string_view rounds_field = "rounds=";
    const kiv_hash_ops& ops = format.ops;
    setting += format.prefix.size();
    unsigned long rounds = 5000;
    bool has_rounds = false;
    if (std::string_view(setting).starts_with(rounds_field)) {
        char* end;
        unsigned long given = std::strtoul(setting + rounds_field.size(), &end, 10);
        // Without the '$' after the number, the field is read as the salt itself.
        if (*end == '$') {
            setting = end + 1;
            // The output names the clamped count, so "rounds=10$" becomes "rounds=1000$" and
            // hashing again with the result as setting does the same work.
            rounds = std::clamp(given, 1000ul, 999999999ul);
            // Kept apart from the count, as an explicit "rounds=5000$" must show up in the hash
            // while the default doesn't.
            has_rounds = true;
        }
    }
    const std::string_view salt = up_to_dollar(setting, 16);

    output += format.prefix.copy(output, format.prefix.size());
    size_t room = CRYPT_SALT_LENGTH - format.prefix.size();
    if (has_rounds) {
        int length = qz_kiv_slprintf(output, room, "rounds=%lu$", rounds);
        output += length;
        room -= static_cast<size_t>(length);
    }
    // Salt, '$', digest and NUL must fit; 64 bytes of digest take (512 + 5) / 6 = 86 characters.
    // After "$6$" and nine digits of rounds 103 bytes are left, so a salt of 16, which needs 104,
    // is refused. Nothing has been allocated yet that would have to be freed.
    if (room < salt.size() + 1 + (format.order.size() * 8 + 5) / 6 + 1) return false;
    output += salt.copy(output, salt.size());
    *output++ = '$';

    unsigned char digest[MAX_DIGEST];
    const std::string_view last{reinterpret_cast<char*>(digest), static_cast<size_t>(ops.digest_size)};
    start(ops, password, salt, digest);
    digest_run first{ops};
    first.add(password), first.add(salt);
    repeat(last, password.size(), [&](std::string_view piece) { first.add(piece); });
    // Goes through the bits of the length from the lowest: a length of 6, binary 110, adds
    // password, digest, digest.
    for (size_t bits = password.size(); bits; bits >>= 1) first.add(bits & 1 ? last : password);
    unsigned char current[MAX_DIGEST];
    first.finish(current);

    // The rounds take digests of password and salt, repeated to their lengths, in the place of both.
    auto* long_password = static_cast<char*>(_emalloc(password.size() + 1));
    // Enough because up_to_dollar() cut the salt to 16 characters.
    char long_salt[16];
    // Hashes `text` so many times over, then fills `to` with that digest, repeated or cut to the
    // length of `text`. It overwrites `digest`, so `first` must have been finished before.
    auto stretch = [&](std::string_view text, size_t times, char* to) {
        digest_run run{ops};
        for (; times; --times) run.add(text);
        run.finish(digest);
        repeat(last, text.size(), [&](std::string_view piece) { to += piece.copy(to, piece.size()); });
    };
    stretch(password, password.size(), long_password);
    // Between 16 and 271 times, depending on the first digest. This has to come before
    // run_rounds(), which overwrites `current`.
    stretch(salt, size_t{16} + current[0], long_salt);
    run_rounds(ops, {long_password, password.size()}, {long_salt, salt.size()}, current, rounds);
    write_digest(output, current, format.order);

    // These bytes stand in for the password in every round, so they are wiped before the memory
    // goes back.
    explicit_bzero(long_password, password.size());
    _efree(long_password);
    explicit_bzero(long_salt, sizeof long_salt);
    explicit_bzero(digest, sizeof digest);
    explicit_bzero(current, sizeof current);
    return true;
}

} // namespace

bool crypt_md5_hash(const char* password, const char* setting, char* output) {
    constexpr uint8_t order[] = {0, 6, 12, 1, 7, 13, 2, 8, 14, 3, 9, 15, 4, 10, 5, 11};
    constexpr std::string_view prefix = "$1$";
    const kiv_hash_ops& ops = kiv_hash_md5;
    const std::string_view key = password, salt = up_to_dollar(setting + prefix.size(), 8);
    unsigned char digest[MAX_DIGEST];
    start(ops, key, salt, digest);
    digest_run first{ops};
    // Unlike in hash_sha2(), the prefix is part of what is hashed.
    first.add(key), first.add(prefix), first.add(salt);
    repeat({reinterpret_cast<char*>(digest), 16}, key.size(), [&](std::string_view piece) { first.add(piece); });
    // One would expect the digest's first character for a set bit. That it is a NUL is part of the format.
    for (size_t bits = key.size(); bits; bits >>= 1) first.add({bits & 1 ? "" : password, 1});
    first.finish(digest);
    // The count is fixed, and the rounds take password and salt as they are, not stretched. The
    // output needs no check of its room: 3 + 8 + 1 + 22 characters and the NUL make 35 bytes.
    run_rounds(ops, key, salt, digest, 1000);

    output += prefix.copy(output, prefix.size());
    output += salt.copy(output, salt.size());
    *output++ = '$';
    write_digest(output, digest, order);
    explicit_bzero(digest, sizeof digest);
    return true;
}

bool crypt_sha256_hash(const char* password, const char* setting, char* output) {
    // The last two entries form a short group, so the 32 bytes become 10 × 4 + 3 = 43 characters.
    static constexpr uint8_t order[] = {0,  10, 20, 21, 1,  11, 12, 22, 2,  3,  13, 23, 24, 4,  14, 15,
                                        25, 5,  6,  16, 26, 27, 7,  17, 18, 28, 8,  9,  19, 29, 31, 30};
    return hash_sha2({kiv_hash_sha256, "$5$", order}, password, setting, output);
}

bool crypt_sha512_hash(const char* password, const char* setting, char* output) {
    // 21 full groups and byte 63 alone: 21 × 4 + 2 = 86 characters.
    static constexpr uint8_t order[] = {0,  21, 42, 22, 43, 1,  44, 2,  23, 3,  24, 45, 25, 46, 4,  47,
                                        5,  26, 6,  27, 48, 28, 49, 7,  50, 8,  29, 9,  30, 51, 31, 52,
                                        10, 53, 11, 32, 12, 33, 54, 34, 55, 13, 56, 14, 35, 15, 36, 57,
                                        37, 58, 16, 59, 17, 38, 18, 39, 60, 40, 61, 19, 62, 20, 41, 63};
    return hash_sha2({kiv_hash_sha512, "$6$", order}, password, setting, output);
}
