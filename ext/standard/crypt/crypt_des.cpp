// The oldest formats: DES over a block of zeros, again and again, with the password as the key. The salt swaps bits
// inside the cipher, so no library's DES will do.
#include <array>
#include <cstring>
#include <string_view>

#include "crypt.h"

namespace {

// Bits of a value of the given width, counted from 1 at the top.
template <size_t N> constexpr uint64_t permute(uint64_t value, int width, const std::array<uint8_t, N>& from) {
    uint64_t result = 0;
    for (uint8_t bit : from) result = result << 1 | (value >> (width - bit) & 1);
    return result;
}

constexpr std::array<uint8_t, 64> initial_permutation = [] {
    std::array<uint8_t, 64> table{};
    constexpr int last[8] = {2, 4, 6, 8, 1, 3, 5, 7};
    for (int i = 0; i < 64; ++i) table[i] = static_cast<uint8_t>(last[i / 8] + 8 * (7 - i % 8));
    return table;
}();
constexpr std::array<uint8_t, 64> final_permutation = [] {
    std::array<uint8_t, 64> table{};
    for (int i = 0; i < 64; ++i) table[initial_permutation[i] - 1] = static_cast<uint8_t>(i + 1);
    return table;
}();

constexpr std::array<uint8_t, 56> key_choice_1 = {
    57, 49, 41, 33, 25, 17, 9,  1, 58, 50, 42, 34, 26, 18, 10, 2, 59, 51, 43, 35, 27, 19, 11, 3, 60, 52, 44, 36,
    63, 55, 47, 39, 31, 23, 15, 7, 62, 54, 46, 38, 30, 22, 14, 6, 61, 53, 45, 37, 29, 21, 13, 5, 28, 20, 12, 4};
constexpr std::array<uint8_t, 48> key_choice_2 = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                                  26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                                  51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
constexpr uint8_t key_shifts[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

constexpr std::array<uint8_t, 32> box_permutation = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                                     2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
// The eight boxes, four rows each: sixteen values of 4 bits from the top.
constexpr uint64_t boxes[8][4] = {
    {0xe4d12fb83a6c5907, 0x0f74e2d1a6cb9538, 0x41e8d62bfc973a50, 0xfc8249175b3ea06d},
    {0xf18e6b34972dc05a, 0x3d47f28ec01a69b5, 0x0e7ba4d158c6932f, 0xd8a13f42b67c05e9},
    {0xa09e63f51dc7b428, 0xd709346a285ecbf1, 0xd6498f30b12c5ae7, 0x1ad069874fe3b52c},
    {0x7de3069a1285bc4f, 0xd8b56f03472c1ae9, 0xa690cb7df13e5284, 0x3f06a1d8945bc72e},
    {0x2c417ab6853fd0e9, 0xeb2c47d150fa3986, 0x421bad78f9c5630e, 0xb8c71e2d6f09a453},
    {0xc1af92680d34e75b, 0xaf427c9561de0b38, 0x9ef528c3704a1db6, 0x432c95fabe17608d},
    {0x4b2ef08d3c975a61, 0xd0b7491ae35c2f86, 0x14bdc37eaf680592, 0x6bd814a7950fe23c},
    {0xd2846fb1a93e50c7, 0x1fd8a374c56b0e92, 0x7b419ce206adf358, 0x21e74a8dfc90356b},
};

// A box's value where the permutation after it puts the bits.
constexpr auto spread_boxes = [] {
    std::array<std::array<uint32_t, 64>, 8> table{};
    for (int box = 0; box < 8; ++box) {
        for (int bits = 0; bits < 64; ++bits) {
            int row = (bits >> 4 & 2) | (bits & 1), column = bits >> 1 & 15;
            uint64_t value = boxes[box][row] >> (60 - 4 * column) & 15;
            table[box][bits] = static_cast<uint32_t>(permute(value << (28 - 4 * box), 32, box_permutation));
        }
    }
    return table;
}();

struct key_half_pair {
    uint32_t left, right; // 24 bits each
};
struct key_schedule {
    key_half_pair keys[16];

    explicit key_schedule(uint64_t key) {
        constexpr uint32_t half = 0xfffffff;
        uint64_t chosen = permute(key, 64, key_choice_1);
        uint32_t c = chosen >> 28 & half, d = chosen & half;
        for (int i = 0; i < 16; ++i) {
            c = (c << key_shifts[i] | c >> (28 - key_shifts[i])) & half;
            d = (d << key_shifts[i] | d >> (28 - key_shifts[i])) & half;
            uint64_t bits = permute(uint64_t{c} << 28 | d, 56, key_choice_2);
            keys[i] = {static_cast<uint32_t>(bits >> 24), static_cast<uint32_t>(bits & 0xffffff)};
        }
    }
};

uint32_t run_round(uint32_t r, key_half_pair key, uint32_t swaps) {
    // Groups of 6 bits, each with its neighbours' nearest: the first four groups, the last four.
    uint32_t left = (r & 1) << 23 | (r & 0xf8000000) >> 9 | (r & 0x1f800000) >> 11 | (r & 0x01f80000) >> 13 |
                    (r & 0x001f8000) >> 15;
    uint32_t right =
        (r & 0x0001f800) << 7 | (r & 0x00001f80) << 5 | (r & 0x000001f8) << 3 | (r & 0x0000001f) << 1 | r >> 31;
    uint32_t swapped = (left ^ right) & swaps;
    left ^= swapped ^ key.left;
    right ^= swapped ^ key.right;
    auto& box = spread_boxes;
    return box[0][left >> 18] ^ box[1][left >> 12 & 63] ^ box[2][left >> 6 & 63] ^ box[3][left & 63] ^
           box[4][right >> 18] ^ box[5][right >> 12 & 63] ^ box[6][right >> 6 & 63] ^ box[7][right & 63];
}

uint64_t encrypt(uint64_t block, const key_schedule& schedule, uint32_t swaps, uint32_t times) {
    block = permute(block, 64, initial_permutation);
    uint32_t l = static_cast<uint32_t>(block >> 32), r = static_cast<uint32_t>(block);
    for (; times; --times) {
        for (int i = 0; i < 16; i += 2) {
            l ^= run_round(r, schedule.keys[i], swaps);
            r ^= run_round(l, schedule.keys[i + 1], swaps);
        }
        std::swap(l, r); // between two encryptions the final and the initial permutation cancel out
    }
    return permute(uint64_t{l} << 32 | r, 64, final_permutation);
}

// The next eight characters of a password, 7 bits of each.
uint64_t take_key(const char*& password) {
    uint64_t key = 0;
    for (int shift = 56; shift >= 0 && *password; shift -= 8) {
        key |= uint64_t{static_cast<uint8_t>(*password++ << 1)} << shift;
    }
    return key;
}

// Characters outside the alphabet have some value, too.
uint32_t value_of(char character) {
    int c = static_cast<signed char>(character);
    return static_cast<uint32_t>(c >= 'a' ? c - 59 : c >= 'A' ? c - 53 : c - 46) & 63;
}

// Four characters, the lowest bits first. False when one is outside the alphabet.
bool read_number(const char* text, uint32_t* number) {
    *number = 0;
    for (int i = 0; i < 4; ++i) {
        uint32_t value = value_of(text[i]);
        if (crypt_salt_alphabet[value] != text[i]) return false;
        *number |= value << 6 * i;
    }
    return true;
}

} // namespace

// "_", count, salt; or two characters of salt, for passwords of up to eight characters.
bool crypt_des_hash(const char* password, const char* setting, char* output) {
    uint32_t count = 25, salt;
    size_t prefix = 2;
    uint64_t key = take_key(password);
    key_schedule schedule{key};
    if (*setting == '_') {
        if (!read_number(setting + 1, &count) || !count || !read_number(setting + 5, &salt)) return false;
        prefix = 9;
        while (*password) {
            key = encrypt(key, schedule, 0, 1) ^ take_key(password);
            schedule = key_schedule{key};
        }
    } else {
        auto is_allowed = [](char c) { return c && c != '\n' && c != ':'; };
        if (!is_allowed(setting[0]) || !is_allowed(setting[1])) return false;
        salt = value_of(setting[1]) << 6 | value_of(setting[0]);
    }
    uint32_t swaps = 0;
    for (int i = 0; i < 24; ++i) swaps |= (salt >> i & 1) << (23 - i);
    uint64_t block = encrypt(0, schedule, swaps, count);

    output += std::string_view(setting, prefix).copy(output, prefix);
    for (int shift = 58; shift >= 0; shift -= 6) *output++ = crypt_salt_alphabet[block >> shift & 63];
    *output++ = crypt_salt_alphabet[block << 2 & 63];
    *output = '\0';
    explicit_bzero(&schedule, sizeof schedule);
    explicit_bzero(&key, sizeof key);
    return true;
}
