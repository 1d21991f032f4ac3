#include "stand_ins.h"

#include <cctype>
#include <cstdlib>

#include "vorn_smart_str.h"

#define STAND_IN extern "C" __attribute__((weak))

STAND_IN vorn_string* kiv_url_encode(const char* text, size_t length) {
    smart_str encoded{};
    for (char c : std::string_view{text, length})
        if (c == ' ') smart_str_append(&encoded, '+');
        else if (std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_' || c == '.')
            smart_str_append(&encoded, c);
        else smart_str_append_printf(&encoded, "%%%02X", static_cast<unsigned char>(c));
    return smart_str_extract(&encoded);
}

STAND_IN vorn_string* kiv_base64_decode_ex(const char* bytes, size_t length, bool) {
    static constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    smart_str decoded{};
    uint32_t bits = 0, count = 0;
    while (length && bytes[length - 1] == '=') --length;
    for (char c : std::string_view{bytes, length}) {
        size_t value = alphabet.find(c);
        if (value == alphabet.npos) return smart_str_free(&decoded), nullptr;
        bits = bits << 6 | static_cast<uint32_t>(value);
        if ((count += 6) < 8) continue;
        count -= 8;
        smart_str_append(&decoded, static_cast<char>(bits >> count));
    }
    return smart_str_extract(&decoded);
}

STAND_IN size_t kiv_url_decode(char* text, size_t length) {
    char* to = text;
    for (size_t i = 0; i < length; ++i) {
        char* end;
        char digits[3] = {};
        if (text[i] == '%' && i + 2 < length) std::memcpy(digits, text + i + 1, 2);
        char code = static_cast<char>(std::strtol(digits, &end, 16));
        if (end == digits + 2) *to++ = code, i += 2;
        else *to++ = text[i] == '+' ? ' ' : text[i];
    }
    *to = 0;
    return static_cast<size_t>(to - text);
}
