/*
 * Checks the conversion between doubles and decimal text in both directions. Tables pin down
 * single cases, and a repeatable stream of positive random doubles is compared with what the C
 * library prints. Both sides are first brought to one notation, bare digits and the place of the
 * decimal point, so that plain string comparison is enough. Written digits are also read back with
 * the reader tested here, so a fault in reading can show up in the tests of writing.
 */
#include "Vorn/base/vorn_strtod.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>

namespace {

// "12e3" for 0.12 times 10^3.
std::string digits(double value, int mode, int ndigits = 0) {
    int decpt;
    bool sign;
    char* end;
    char* text = vorn_dtoa(value, mode, ndigits, &decpt, &sign, &end);
    EXPECT_EQ(*end, 0);
    std::string all = (sign ? "-" : "") + std::string(text, end) + "e" + std::to_string(decpt);
    vorn_freedtoa(text);
    return all;
}

// The same from what the C library printed.
std::string digits_of(const std::string& printed, int empty_decpt) {
    std::string mantissa = printed.substr(0, printed.find('e'));
    // Without a point the whole mantissa stands before it. "1.235e+02" has the point at 1 and adds
    // 2, which gives "1235e3". "0.00123" has it at 1 and loses three leading zeros, which gives
    // "123e-2".
    int decpt = static_cast<int>(std::min(mantissa.find('.'), mantissa.size()));
    if (mantissa.size() < printed.size()) decpt += std::stoi(printed.substr(mantissa.size() + 1));
    std::erase(mantissa, '.');
    size_t first = mantissa.find_first_not_of('0');
    // The value was rounded away to zero. No digits are left to place the point, so the caller
    // says which position is expected.
    if (first == mantissa.npos) return "e" + std::to_string(empty_decpt);
    return mantissa.substr(first, mantissa.find_last_not_of('0') + 1 - first) + "e" +
           std::to_string(decpt - static_cast<int>(first));
}

std::string print(const char* format, int precision, double value) {
    char text[2000];
    snprintf(text, sizeof text, format, precision, value);
    return text;
}

// Exactly between two positive doubles.
std::string middle(double a, double b) {
    std::string x = print("%.*f", 1100, a), y = print("%.*f", 1100, b);
    // Both have 1100 decimals, so padding the shorter one in front lines up the points. One zero
    // more than needed leaves room for the last carry, as in 9 + 9 = 18.
    x.insert(0, y.size() - x.size() + 1, '0');
    y.insert(0, 1, '0');
    int carry = 0;
    for (size_t i = y.size(); i-- > 0;) {
        if (y[i] == '.') continue;
        int sum = x[i] - '0' + y[i] - '0' + carry;
        y[i] = static_cast<char>('0' + sum % 10);
        carry = sum / 10;
    }
    // Halves the sum by long division; carry is 0 again thanks to the leading zero. For 1 and 2
    // the sum 3 gives 1, remainder 1, and the next digit 10 / 2 = 5. The midpoint needs at most
    // 1075 decimals, so nothing is cut off.
    for (char& c : y) {
        if (c == '.') continue;
        int rest = carry * 10 + c - '0';
        c = static_cast<char>('0' + rest / 2);
        carry = rest % 2;
    }
    return y;
}

// The digits stand for a fraction, so "12e3" is read as ".12e3", which is 120.
double read_back(const std::string& digits) { return vorn_strtod(("." + digits).c_str(), nullptr); }

size_t count(const std::string& digits) { return digits.find('e'); }

// Any bit pattern, or a number like those that people write.
template <class Visit> void random_doubles(int how_many, Visit visit) {
    std::mt19937_64 random(1);
    for (int i = 0; i < how_many; ++i) {
        uint64_t bits = random() >> 1;
        double value;
        std::memcpy(&value, &bits, sizeof value);
        if (i % 4 == 1) value = static_cast<double>(bits % 100'000'000) / 1000;
        // Powers of two from 2^-1074 to 2^1023. Below a normal one the next double is nearer than
        // above it, so rounding is not symmetric there.
        if (i % 4 == 2) value = std::ldexp(1, static_cast<int>(bits % 2098) - 1074);
        if (i % 4 == 3) value = static_cast<double>(bits % 1000) + 0.5; // halfway
        if (std::isfinite(value) && value != 0) visit(value, random);
    }
}

} // namespace

TEST(NumberText, ReadsDecimals) {
    // rest is where reading has to stop. An exponent without digits is left unread, and when there
    // is no number at all, the end is the very start, spaces and sign included.
    struct {
        const char* text;
        double value;
        const char* rest;
    } cases[] = {
        {"  -1.5e3xyz", -1500, "xyz"},
        {"\t\n\v\f\r +7", 7, ""},
        {"1e", 1, "e"},
        {"1e+", 1, "e+"},
        {"1e-x", 1, "e-x"},
        {"1E2", 100, ""},
        {".5", 0.5, ""},
        {"5.", 5, ""},
        {"5.e1", 50, ""},
        {".", 0, "."},
        {"-", 0, "-"},
        {" -.e1", 0, " -.e1"},
        {"", 0, ""},
        {"inf", 0, "inf"},
        {"nan", 0, "nan"},
        {"0x1", 0, "x1"},
        {"1,5", 1, ",5"},
        {"--1", 0, "--1"},
        {"0.1", 0.1, ""},
        {"000000000000000000000000012", 12, ""},
        {"1e400", HUGE_VAL, ""},
        {"-1e400", -HUGE_VAL, ""},
        {"1e99999999999999999999", HUGE_VAL, ""},
        {"1e-99999999999999999999", 0, ""},
        {"0e99999999999999999999", 0, ""},
        {"1e-400", 0, ""},
        {"2.2250738585072011e-308", 0x0.fffffffffffffp-1022, ""},
        {"2.2250738585072012e-308", 0x1p-1022, ""},
        {"2.4703282292062327e-324", 0, ""},
        {"2.4703282292062328e-324", 0x1p-1074, ""},
        {"1.7976931348623157e308", 0x1.fffffffffffffp1023, ""},
        {"1.7976931348623159e308", HUGE_VAL, ""},
        {"9007199254740993", 9007199254740992, ""}, // halfway: to even
        {"9007199254740993.00000000000000000000000000000001", 9007199254740994, ""},
        {"9007199254740995", 9007199254740996, ""},
        {"123456789012345678901234567890", 123456789012345678901234567890.0, ""},
    };
    for (auto& c : cases) {
        const char* end;
        double value = vorn_strtod(c.text, &end);
        EXPECT_EQ(value, c.value) << c.text;
        EXPECT_STREQ(end, c.rest) << c.text;
    }
    // -0 equals 0 in the comparison above, so the sign is checked separately. It has to survive
    // underflow too.
    for (const char* zero : {"-0", "-000", "-0.0e5", "-1e-400"})
        EXPECT_TRUE(std::signbit(vorn_strtod(zero, nullptr))) << zero;
    EXPECT_FALSE(std::signbit(vorn_strtod("-", nullptr)));
    // The zeros and the exponent cancel out, so neither may be taken for overflow or underflow
    // alone.
    for (int zeros = 40; zeros < 500; ++zeros) {
        std::string one = "1" + std::string(zeros, '0') + "e-" + std::to_string(zeros) + "+";
        const char* end;
        EXPECT_EQ(vorn_strtod(one.c_str(), &end), 1) << one;
        EXPECT_STREQ(end, "+");
    }
    EXPECT_EQ(vorn_strtod(("0." + std::string(400, '0') + "1e401").c_str(), nullptr), 1);
    EXPECT_EQ(vorn_strtod(("0." + std::string(400, '0') + "1").c_str(), nullptr), 0);
    EXPECT_EQ(vorn_strtod(("1" + std::string(400, '0')).c_str(), nullptr), HUGE_VAL);
}

// Exactly between two doubles, in several hundred digits: the even one; a digit more or less decides.
TEST(NumberText, ReadsLongHalfwayCases) {
    random_doubles(2'000, [](double value, auto&) {
        double next = std::nextafter(value, HUGE_VAL);
        if (std::isinf(next)) return;
        uint64_t bits;
        std::memcpy(&bits, &value, sizeof bits);
        std::string text = middle(value, next);
        // An odd last bit means that value has the odd mantissa, so the tie goes to next. One more
        // digit puts the text above the middle, and next wins either way.
        EXPECT_EQ(vorn_strtod(text.c_str(), nullptr), bits % 2 ? next : value) << text;
        EXPECT_EQ(vorn_strtod((text + "1").c_str(), nullptr), next) << text;
    });
}

TEST(NumberText, ReadsOtherRadixes) {
    // A prefix without digits after it is not consumed, and the lone "0" counts as such a prefix
    // in octal. 0x1 with 16 zeros is 2^64, more than a 64-bit integer holds.
    struct {
        double (*read)(const char* text, const char** end);
        const char* text;
        double value;
        const char* rest;
    } cases[] = {
        {vorn_hex_strtod, "0x1F", 31, ""},
        {vorn_hex_strtod, "0XfFg", 255, "g"},
        {vorn_hex_strtod, "1f", 31, ""},
        {vorn_hex_strtod, "0xG", 0, "0xG"},
        {vorn_hex_strtod, "0x", 0, "0x"},
        {vorn_hex_strtod, "", 0, ""},
        {vorn_hex_strtod, "0x10000000000000000", 0x1p64, ""},
        {vorn_oct_strtod, "0777", 511, ""},
        {vorn_oct_strtod, "0178", 15, "8"},
        {vorn_oct_strtod, "0", 0, "0"},
        {vorn_oct_strtod, "", 0, ""},
        {vorn_bin_strtod, "0b102", 2, "2"},
        {vorn_bin_strtod, "0B11", 3, ""},
        {vorn_bin_strtod, "0b2", 0, "0b2"},
        {vorn_bin_strtod, "", 0, ""},
    };
    for (auto& c : cases) {
        const char* end;
        EXPECT_EQ(c.read(c.text, &end), c.value) << c.text;
        EXPECT_STREQ(end, c.rest) << c.text;
    }
}

TEST(NumberText, WritesDigits) {
    // Mode 2 counts significant digits, mode 3 places after the point, or before it when negative.
    // Ties go to the even digit: at -2 places 1250 gives 12 hundreds, but 1250.5 gives 13. 50
    // rounds to no hundreds, so the digits are empty and only the position 2 remains.
    struct {
        double value;
        int mode, ndigits;
        const char* digits;
    } cases[] = {
        {0.1, 0, 0, "1e0"},
        {1e23, 0, 0, "1e24"},
        {1e23, 1, 0, "9999999999999999e23"}, // 1e23 is a tie between two doubles
        {5e-324, 0, 0, "5e-323"},
        {5e-324, 2, 3, "494e-323"},
        {123.456, 2, 4, "1235e3"},
        {123.456, 2, 0, "1e3"},
        {0.125, 3, 2, "12e0"},
        {0.5, 3, 0, "e0"},
        {0.51, 3, 0, "1e1"},
        {9.99, 2, 2, "1e2"},
        {0.001, 3, 1, "e-1"},
        {1234.5, 3, -2, "12e4"},
        {1250, 3, -2, "12e4"},
        {1250.5, 3, -2, "13e4"},
        {50, 3, -2, "e2"},
        {50.5, 3, -2, "1e3"},
        {49.9, 3, -2, "e2"},
        {0.9, 3, -2, "e2"},
        {1e22, 3, -22, "1e23"},
        {0.1, 2, 20, "10000000000000000555e0"},
        {0.1, 4, 20, "1e0"},
        {0.1, 5, 20, "1e0"},
        {0.15, 5, 1, "1e0"},
        {0.1, 17, 0, "1e0"},
        {0.1, -1, 0, "1e0"},
        {0.0, 3, 5, "0e1"},
        {-0.0, 0, 0, "-0e1"},
        {HUGE_VAL, 2, 3, "Infinitye9999"},
        {-HUGE_VAL, 2, 3, "-Infinitye9999"},
        {std::nan(""), 0, 0, "NaNe9999"},
    };
    for (auto& c : cases) EXPECT_EQ(digits(c.value, c.mode, c.ndigits), c.digits) << c.value << " in mode " << c.mode;
}

TEST(NumberText, EveryModeIsExact) {
    random_doubles(20'000, [](double value, auto& random) {
        std::string shortest = digits(value, 0), unique = digits(value, 1);
        EXPECT_EQ(read_back(shortest), value) << shortest;
        EXPECT_EQ(read_back(unique), value) << unique;
        EXPECT_LE(count(shortest), count(unique));
        EXPECT_LE(count(unique), 17u);
        if (count(shortest) > 1) {
            // Proves that the shortest form cannot be shorter. %e prints one digit more than its
            // precision, so count - 2 gives one digit fewer, and that must read as another double.
            EXPECT_NE(std::strtod(print("%.*e", static_cast<int>(count(shortest)) - 2, value).c_str(), nullptr), value);
        }

        int n = static_cast<int>(random() % 25);
        std::string by_digits = digits_of(print("%.*e", std::max(n, 1) - 1, value), 0);
        std::string by_places = digits_of(print("%.*f", n, value), -n);
        // Modes 6 to 9 must give the same digits as 2 to 5.
        for (int twin : {0, 4}) {
            EXPECT_EQ(digits(value, 2 + twin, n), by_digits) << value << " " << n;
            EXPECT_EQ(digits(value, 3 + twin, n), by_places) << value << " " << n;
            // The shortest form is taken only if it has fewer digits than the rounded one.
            EXPECT_EQ(digits(value, 4 + twin, n), count(shortest) < count(by_digits) ? shortest : by_digits);
            EXPECT_EQ(digits(value, 5 + twin, n), count(shortest) < count(by_places) ? shortest : by_places);
        }
        EXPECT_EQ(read_back(digits(value, 2, 17)), value);
        EXPECT_EQ(read_back(digits(value, 3, 1100)), value);
    });
}
