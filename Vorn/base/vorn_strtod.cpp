#include "vorn_strtod.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <iterator>

#include "vorn_string.h"

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// The end of the number that starts here.
const char* end_of_number(const char* p) {
    const char* digits = "0123456789";
    p += std::strspn(p, digits);
    if (*p == '.') p += 1 + std::strspn(p + 1, digits);
    if ((*p | 0x20) == 'e') {
        const char* exponent = p + 1 + (p[1] == '+' || p[1] == '-');
        if (is_digit(*exponent)) p = exponent + std::strspn(exponent, digits);
    }
    return p;
}

// No double comes near the number: because it is too large, or too small?
double out_of_range(const char* p, const char* end) {
    int64_t magnitude = 0; // how many digits stand before the point, or zeros behind it
    bool significant = false, behind = false;
    for (; is_digit(*p) || *p == '.'; ++p) {
        significant |= *p > '0';
        if (*p == '.') behind = true;
        else if (significant != behind) magnitude += behind ? -1 : 1;
    }
    if (p < end) {
        int64_t exponent = p[1] == '-' ? INT_MIN : INT_MAX; // stays when there are too many digits
        std::from_chars(p + 1 + (p[1] == '+'), end, exponent);
        magnitude += exponent;
    }
    return magnitude > 0 ? HUGE_VAL : 0.0;
}

// Digits of 2^bits as a radix, added up in double arithmetic. No digit: no number, and the end is the whole text.
double read_bits(const char* text, const char* digits, int bits, const char** end) {
    const char* p = digits;
    double value = 0;
    for (;; ++p) {
        int digit = vorn_hex_digit(*p);
        if (digit < 0 || digit >> bits) break;
        value = value * (1 << bits) + digit;
    }
    if (end) *end = p == digits ? text : p;
    return value;
}

const char* skip_prefix(const char* text, char letter) {
    return text[0] == '0' && (text[1] | 0x20) == letter ? text + 2 : text;
}

} // namespace

double vorn_strtod(const char* text, const char** end) {
    const char* p = text;
    while (*p == ' ' || (*p >= '\t' && *p <= '\r')) ++p;
    bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    if (!is_digit(*p) && !(*p == '.' && is_digit(p[1]))) {
        if (end) *end = text;
        return 0;
    }

    // The library wants to know where the text ends, which may be far away. A number that stops short of the window's
    // last bytes is whole ("1e+" might go on behind it).
    constexpr size_t window = 64;
    size_t length = strnlen(p, window);
    double value = 0;
    auto [stop, error] = std::from_chars(p, p + length, value);
    if (length == window && stop > p + window - 3) {
        stop = end_of_number(p);
        error = std::from_chars(p, stop, value).ec;
    }
    if (error != std::errc{}) value = out_of_range(p, stop);
    if (end) *end = stop;
    return negative ? -value : value;
}

double vorn_hex_strtod(const char* text, const char** end) { return read_bits(text, skip_prefix(text, 'x'), 4, end); }

double vorn_oct_strtod(const char* text, const char** end) {
    return read_bits(text, text + (*text != 0), 3, end); // the literal's leading zero is no digit
}

double vorn_bin_strtod(const char* text, const char** end) { return read_bits(text, skip_prefix(text, 'b'), 1, end); }

namespace {

constexpr int max_digits = 767, max_places = 1074; // more digits and places no double has
char result[309 + 1 + max_places + 1];

// The value is 0.digits times 10^decpt.
struct digit_text {
    char* digits;
    size_t length;
    int decpt;
};

digit_text without_outer_zeros(char* first, char* last, int decpt) {
    for (; first < last && *first == '0'; ++first) --decpt;
    while (last > first && last[-1] == '0') --last;
    return {first, static_cast<size_t>(last - first), decpt};
}

// From "1.234e-05".
digit_text read_scientific(char* last) {
    char *first = result, *letter = last;
    do --letter;
    while (*letter != 'e');
    int exponent = 0;
    std::from_chars(letter + 1 + (letter[1] == '+'), last, exponent);
    if (letter - first > 1) {
        first[1] = first[0]; // over the point
        ++first;
    }
    return without_outer_zeros(first, letter, exponent + 1);
}

digit_text shortest(double value) {
    return read_scientific(std::to_chars(result, std::end(result), value, std::chars_format::scientific).ptr);
}

digit_text round_to_digits(double value, int count) {
    int places = std::clamp(count, 1, max_digits) - 1;
    return read_scientific(std::to_chars(result, std::end(result), value, std::chars_format::scientific, places).ptr);
}

// From 0 places on.
digit_text write_fixed(double value, int places) {
    places = std::min(places, max_places);
    char* last = std::to_chars(result, std::end(result), value, std::chars_format::fixed, places).ptr;
    char* first = result;
    int whole_digits = static_cast<int>(last - first) - (places ? places + 1 : 0);
    if (places) std::memmove(++first, result, whole_digits); // over the point
    return without_outer_zeros(first, last, whole_digits);
}

digit_text round_to_places(double value, int places) {
    if (places >= 0) {
        digit_text rounded = write_fixed(value, places);
        if (rounded.length == 0) rounded.decpt = -places;
        return rounded;
    }
    double whole = std::trunc(value);
    digit_text exact = write_fixed(whole, 0);
    int kept = exact.decpt + places;
    if (kept > 0) return round_to_digits(value, kept);
    bool carry = kept == 0 && exact.length > 0 &&
                 (exact.digits[0] > '5' || (exact.digits[0] == '5' && (exact.length > 1 || whole < value)));
    exact.digits[0] = '1';
    return {exact.digits, carry, carry - places};
}

// Do the digits read back as the value however a tie is rounded? Then so do their neighbours, a hair below and above.
bool identifies(const digit_text& text, double value) {
    constexpr int hair = 40;
    char near[max_digits + hair + 16];
    for (bool below : {true, false}) {
        std::memcpy(near, text.digits, text.length);
        char* p = near + text.length;
        std::memset(p, below ? '9' : '0', hair);
        if (below) --p[-1];
        else p[hair - 1] = '1';
        p += hair;
        *p++ = 'e';
        p = std::to_chars(p, std::end(near), text.decpt - static_cast<int>(text.length) - hair).ptr;
        double back = 0;
        std::from_chars(near, p, back);
        if (back != value) return false;
    }
    return true;
}

digit_text shortest_identifying(double value) {
    digit_text text = shortest(value);
    for (int count = static_cast<int>(text.length) + 1; !identifies(text, value); ++count)
        text = round_to_digits(value, count);
    return text;
}

digit_text convert(double value, int mode, int ndigits) {
    if (mode == 1) return shortest_identifying(value);
    if (mode < 2 || mode > 9) return shortest(value);
    auto* round = mode % 2 ? round_to_places : round_to_digits;
    if (mode % 4 >= 2) return round(value, ndigits); // 2, 3 and their twins 6, 7
    size_t enough = shortest(value).length;
    digit_text rounded = round(value, ndigits);
    return enough < rounded.length ? shortest(value) : rounded;
}

} // namespace

char* vorn_dtoa(double value, int mode, int ndigits, int* decpt, bool* sign, char** end) {
    digit_text text;
    *sign = std::signbit(value);
    if (std::isfinite(value) && value != 0) {
        text = convert(std::fabs(value), mode, ndigits);
    } else {
        const char* name = std::isnan(value) ? "NaN" : value != 0 ? "Infinity" : "0";
        text = {result, std::strlen(name), value != 0 ? 9999 : 1};
        std::memcpy(result, name, text.length);
    }
    text.digits[text.length] = 0;
    *decpt = text.decpt;
    if (end) *end = text.digits + text.length;
    return text.digits;
}

// The digits lie in static memory: there is nothing to give back, to prepare or to tear down.
void vorn_freedtoa(char*) {}
int vorn_startup_strtod() { return 1; }
int vorn_shutdown_strtod() { return 1; }
