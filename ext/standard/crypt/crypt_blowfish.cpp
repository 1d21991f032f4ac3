// bcrypt, the format "$2y$" and its relatives: Blowfish with a key schedule that takes as long as one wants.
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "crypt.h"
#include "ext/hash/derived_tables.h"

namespace {

constexpr std::string_view bcrypt_salt_alphabet = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

constexpr size_t SALT_SIZE = 16, SALT_TEXT = 22, PREFIX = 7; // "$2y$10$"

using subkeys = std::array<uint32_t, 18>;
using salt_words = std::array<uint32_t, SALT_SIZE / 4>;

struct blowfish {
    subkeys p;
    std::array<uint32_t, 4 * 256> s;

    [[gnu::always_inline]] void encrypt(uint32_t& left, uint32_t& right) const {
        auto mix = [this](uint32_t x) {
            return ((s[x >> 24] + s[256 + (x >> 16 & 255)]) ^ s[512 + (x >> 8 & 255)]) + s[768 + (x & 255)];
        };
        uint32_t l = left ^ p[0], r = right;
        for (int i = 1; i < 17; i += 2) {
            r ^= mix(l) ^ p[i];
            l ^= mix(r) ^ p[i + 1];
        }
        left = r ^ p[17];
        right = l;
    }

    // Replaces subkeys and boxes by what they encrypt, with the salt mixed in on the way.
    void expand(const salt_words& salt = {}) {
        uint32_t l = 0, r = 0;
        int at = 0;
        auto fill = [&](auto& words) {
            for (size_t i = 0; i < words.size(); i += 2, at ^= 2) {
                l ^= salt[at], r ^= salt[at + 1];
                encrypt(l, r);
                words[i] = l, words[i + 1] = r;
            }
        };
        fill(p);
        fill(s);
    }
};

// The letter in the prefix tells how bytes above 127 count. An early implementation took them as negative numbers,
// which erased what stood before them. Hashes from then are "x". With "a" nobody knows, so passwords that give the same
// key either way, and could be found by the old slip, get another one.
enum class variant : char { CORRECT = 'y', ALSO_CORRECT = 'b', SIGNED = 'x', GUARDED = 'a' };
constexpr uint32_t GUARD = 0x10000;

struct expanded_key {
    subkeys words;   // the password with its NUL, over and over
    subkeys initial; // what Blowfish starts from

    expanded_key(const char* password, variant kind) {
        uint32_t high_bits = 0, differences = 0;
        const char* next = password;
        for (size_t i = 0; i < words.size(); ++i) {
            uint32_t correct = 0, with_sign = 0;
            for (int j = 0; j < 4; ++j) {
                correct = correct << 8 | static_cast<uint8_t>(*next);
                with_sign = with_sign << 8 | static_cast<uint32_t>(static_cast<signed char>(*next));
                if (j) high_bits |= correct & 0x80;
                next = *next ? next + 1 : password;
            }
            differences |= correct ^ with_sign;
            words[i] = kind == variant::SIGNED ? with_sign : correct;
            initial[i] = kiv_pi_fraction[i] ^ words[i];
        }
        if (kind == variant::GUARDED && high_bits && !differences) initial[0] ^= GUARD;
    }
    ~expanded_key() { explicit_bzero(this, sizeof *this); }
};

bool read_salt(const char* text, uint8_t (&salt)[SALT_SIZE]) {
    uint32_t bits = 0;
    int count = 0;
    for (size_t done = 0; done < SALT_SIZE; ++text) {
        if (*text == '$') return done; // the rest is zeros
        size_t value = bcrypt_salt_alphabet.find(*text);
        if (value == bcrypt_salt_alphabet.npos) return false;
        bits = bits << 6 | static_cast<uint32_t>(value);
        count += 6;
        if (count >= 8) salt[done++] = static_cast<uint8_t>(bits >> (count -= 8));
    }
    return true;
}

char* write_bytes(char* to, const uint8_t* bytes, size_t length) {
    uint32_t bits = 0;
    int count = 0;
    for (const uint8_t* end = bytes + length; bytes < end; ++bytes) {
        bits = bits << 8 | *bytes;
        for (count += 8; count >= 6;) *to++ = bcrypt_salt_alphabet[bits >> (count -= 6) & 63];
    }
    if (count) *to++ = bcrypt_salt_alphabet[bits << (6 - count) & 63];
    return to;
}

template <size_t N> std::array<uint32_t, N / 4> words_of(const uint8_t (&bytes)[N]) {
    std::array<uint32_t, N / 4> words{};
    for (size_t i = 0; i < N; ++i) words[i / 4] = words[i / 4] << 8 | bytes[i];
    return words;
}

bool is_between(char c, char low, char high) { return c >= low && c <= high; }

bool crypt_blowfish_raw(const char* password, const char* setting, char* output, int least_cost) {
    if (!std::string_view(setting).starts_with("$2") || !setting[2] || !std::strchr("abxy", setting[2]) ||
        setting[3] != '$' || !is_between(setting[4], '0', '3') ||
        !is_between(setting[5], '0', setting[4] == '3' ? '1' : '9') || setting[6] != '$')
        return false;
    int cost = (setting[4] - '0') * 10 + setting[5] - '0';
    uint8_t salt_bytes[SALT_SIZE]{};
    if (cost < least_cost || !read_salt(setting + PREFIX, salt_bytes)) return false;
    const salt_words salt = words_of(salt_bytes);

    const expanded_key key{password, static_cast<variant>(setting[2])};
    blowfish state;
    state.p = key.initial;
    std::copy_n(kiv_pi_fraction + state.p.size(), state.s.size(), state.s.begin());
    state.expand(salt);
    for (uint32_t left = 1u << cost; left; --left) {
        for (size_t i = 0; i < state.p.size(); ++i) state.p[i] ^= key.words[i];
        state.expand();
        for (size_t i = 0; i < state.p.size(); ++i) state.p[i] ^= salt[i % salt.size()];
        state.expand();
    }

    uint8_t text[25] = "OrpheanBeholderScryDoubt";
    for (size_t at = 0; at < 24; at += 8) {
        uint32_t words[2]{};
        for (int i = 0; i < 8; ++i) words[i / 4] = words[i / 4] << 8 | text[at + i];
        for (int i = 0; i < 64; ++i) state.encrypt(words[0], words[1]);
        for (int i = 0; i < 8; ++i) text[at + i] = static_cast<uint8_t>(words[i / 4] >> (24 - 8 * (i % 4)));
    }
    explicit_bzero(&state, sizeof state);

    output = write_bytes(std::copy_n(setting, PREFIX, output), salt_bytes, SALT_SIZE);
    *write_bytes(output, text, 23) = '\0'; // the last byte was forgotten once, for ever
    return true;
}

// A hash that a faulty build got wrong could never be verified elsewhere, so every call makes sure.
bool works(char letter) {
    char setting[] = "$2a$00$abcdefghijklmnopqrstuu", hash[CRYPT_SALT_LENGTH];
    setting[2] = letter;
    std::string_view expected = letter == 'x' ? "VUrPmXD6q/nVSSp7pNDhCR9071IfIRe" : "i1D709vfamulimlGcq0qq3UvuUasvEa";
    if (!crypt_blowfish_raw("8b \xd0\xc1\xd2\xcf\xcc\xd8", setting, hash, 0) || hash + PREFIX + SALT_TEXT != expected)
        return false;
    constexpr char password[] = "\xff\xa3\x33\x34\xff\xff\xff\xa3\x33\x34\x35"; // the guard concerns it
    expanded_key plain{password, variant::CORRECT}, guarded{password, variant::GUARDED};
    guarded.initial[0] ^= GUARD;
    return plain.initial[0] == (kiv_pi_fraction[0] ^ 0xffa33334) && plain.words[17] == 0x33343500 &&
           plain.words == guarded.words && plain.initial == guarded.initial;
}

} // namespace

bool crypt_blowfish_hash(const char* password, const char* setting, char* output) {
    return crypt_blowfish_raw(password, setting, output, 4) && works(setting[2]);
}
