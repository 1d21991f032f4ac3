#include "kiv_encodings.h"

#include <array>

using std::string_view;

namespace {

constexpr size_t byte_of(char c) { return static_cast<unsigned char>(c); }

constexpr string_view base64_letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr int8_t BLANK = -1, INVALID = -2;
constexpr auto base64_values = [] {
    std::array<int8_t, 256> values;
    values.fill(INVALID);
    for (char c : string_view("\t\n\r ")) values[byte_of(c)] = BLANK;
    for (size_t i = 0; i < base64_letters.size(); ++i) values[byte_of(base64_letters[i])] = static_cast<int8_t>(i);
    return values;
}();

size_t decode(char* bytes, size_t length, bool is_raw) {
    char *to = bytes, *end = bytes + length;
    for (const char* at = bytes; at < end; ++at, ++to) {
        *to = *at == '+' && !is_raw ? ' ' : *at;
        if (*at != '%' || end - at < 3) continue;
        int high = vorn_hex_digit(at[1]), low = vorn_hex_digit(at[2]);
        if (high < 0 || low < 0) continue;
        *to = static_cast<char>(high << 4 | low);
        at += 2;
    }
    *to = 0;
    return static_cast<size_t>(to - bytes);
}

} // namespace

size_t kiv_url_decode(char* bytes, size_t length) { return decode(bytes, length, false); }
size_t kiv_raw_url_decode(char* bytes, size_t length) { return decode(bytes, length, true); }

vorn_string* kiv_base64_encode(const char* bytes, size_t length) {
    vorn_string* encoded = vorn_string_safe_alloc(length / 3 + (length % 3 != 0), 4, 0);
    char* to = encoded->bytes;
    auto put = [&to](uint32_t group, int count) {
        for (int i = 0; i < 4; ++i) *to++ = i < count ? base64_letters[group >> (18 - 6 * i) & 63] : '=';
    };
    const char* end = bytes + length;
    for (; end - bytes >= 3; bytes += 3)
        put(static_cast<uint32_t>(byte_of(bytes[0]) << 16 | byte_of(bytes[1]) << 8 | byte_of(bytes[2])), 4);
    if (end - bytes == 2) put(static_cast<uint32_t>(byte_of(bytes[0]) << 16 | byte_of(bytes[1]) << 8), 3);
    if (end - bytes == 1) put(static_cast<uint32_t>(byte_of(bytes[0]) << 16), 2);
    return encoded;
}

vorn_string* kiv_base64_decode_ex(const char* text, size_t length, bool strict) {
    vorn_string* decoded = vorn_string_alloc(length / 4 * 3 + 3);
    char* to = decoded->bytes;
    uint32_t bits = 0; // of the letters so far, the last in the low ones
    size_t letters = 0, padding = 0;
    bool is_valid = true;
    for (const char *at = text, *end = text + length; at < end;) {
        if (letters % 4 == 0 && !padding && end - at >= 4) { // most come in whole groups
            int a = base64_values[byte_of(at[0])], b = base64_values[byte_of(at[1])];
            int c = base64_values[byte_of(at[2])], d = base64_values[byte_of(at[3])];
            if ((a | b | c | d) >= 0) {
                *to++ = static_cast<char>(a << 2 | b >> 4);
                *to++ = static_cast<char>(b << 4 | c >> 2);
                *to++ = static_cast<char>(c << 6 | d);
                at += 4;
                continue;
            }
        }
        char c = *at++;
        int value = base64_values[byte_of(c)];
        if (c == '=') {
            ++padding;
        } else if (value >= 0) {
            is_valid &= !padding;
            bits = bits << 6 | static_cast<uint32_t>(value);
            if (size_t place = ++letters % 4; place != 1) *to++ = static_cast<char>(bits >> (4 - place) * 2 % 8);
        } else if (value == INVALID) {
            is_valid = false;
        }
    }
    if (letters % 4 == 1 || (padding && (padding > 2 || (letters + padding) % 4))) is_valid = false;
    if (is_valid || !strict) return vorn_string_resize(decoded, static_cast<size_t>(to - decoded->bytes));
    vorn_string_free(decoded);
    return nullptr;
}
