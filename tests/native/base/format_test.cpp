/*
 * Checks formatted output against expected text, mostly through expect, which sends each format
 * both to the fixed-buffer printer and to the one that appends to a string builder. Where the two
 * differ, or only one is of interest, tests call the helpers directly. For random and extreme
 * doubles the C library's snprintf supplies the expected digits. Further tests cover buffer
 * limits, allocated results and formats that end in a fatal error. The locale test changes the
 * decimal point for the whole process and sets it back, because the other tests expect a dot.
 */
#include "Vorn/base/vorn_format.h"

#include <gtest/gtest.h>

#include <climits>
#include <clocale>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_smart_str.h"
#include "tests/native/engine.h"

namespace {

// Without the compiler's check, which doesn't know all conversions.
std::string into_buffer(const char* format, ...) {
    // Enough for the longest outputs here, which stay below 700 characters, so nothing is cut and
    // the returned length has to equal the length of the text.
    char text[2000];
    va_list arguments;
    va_start(arguments, format);
    int length = qz_kiv_vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    EXPECT_EQ(std::strlen(text), static_cast<size_t>(length)) << format;
    return text;
}

std::string into_builder(const char* format, ...) {
    char text[2000];
    // The builder starts empty on the local array, with one byte less than the array as its
    // capacity. The result is taken by its length, so no terminating NUL is needed.
    smart_string builder{text, 0, sizeof text - 1};
    va_list arguments;
    va_start(arguments, format);
    kiv_printf_to_smart_string(&builder, format, arguments);
    va_end(arguments);
    return {text, builder.len};
}

// The format runs twice with the same arguments, so a %n counter is written twice with the same
// count.
template <class... Arguments> void expect(const char* expected, const char* format, Arguments... arguments) {
    EXPECT_EQ(into_buffer(format, arguments...), expected) << format;
    EXPECT_EQ(into_builder(format, arguments...), expected) << format;
}

constexpr double infinity = HUGE_VAL;
const double no_number = std::nan("");

} // namespace

// Conflicting flags have a fixed winner: '-' beats '0', and '+' beats a space. A precision sets
// the least number of digits, which the width then pads with spaces: 7 under "%5.3d" is "007"
// after two spaces.
TEST(Format, Integers) {
    expect("   42", "%5d", 42);
    expect("42   |", "%-5d|", 42);
    expect("-0042", "%05d", -42);
    expect("42   ", "%-05d", 42);
    expect("42   ", "%0-5d", 42);
    expect("+5", "%+d", 5);
    expect("+5", "%+ d", 5);
    expect(" 5", "% d", 5);
    expect("-5", "% i", -5);
    expect("007", "%.3d", 7);
    expect("  007", "%5.3d", 7);
    expect("0", "%.0d", 0);
    // A negative width taken from the arguments means left alignment: -5 acts like "-" with width
    // 5.
    expect("   42|42   ", "%*d|%*d", 5, 42, -5, 42);
    expect("4294967295", "%u", -1);
    expect("18446744073709551615", "%lu", int64_t{-1});
    expect("-9223372036854775808", "%ld", INT64_MIN);
    expect("0xff 0 0XFF", "%#x %#x %#X", 255, 0, 255);
    expect("010 0 010", "%#o %#o %#.3o", 8, 0, 8);
    // Zero padding goes in front of the prefix: 31 is "0x1f", filled up to six characters as
    // "000x1f".
    expect("000x1f", "%#06x", 31);
    expect("1777777777777777777777", "%lo", int64_t{-1});
    // Each of these length modifiers reads 64 bits. With only 32, the number would come out as
    // 705032704.
    for (const char* format : {"%ld", "%lld", "%jd", "%zd", "%td", "%I64d", "%I32d", "%Id", "%pd"})
        expect("5000000000", format, int64_t{5'000'000'000});
    // Short modifiers don't narrow the value: 70000 stays whole, where 16 bits would leave 4464.
    expect("70000 70000", "%hd %hhd", 70000, 70000);
    // The precision is limited to 500 digits, so 42 gets 498 zeros. The next line shows that a
    // precision too large for an int ends at the same limit.
    expect((std::string(498, '0') + "42").c_str(), "%.999d", 42);
    expect((std::string(498, '0') + "42").c_str(), "%.99999999999999999999d", 42);
}

// Text and characters are padded with spaces even under the '0' flag. An unknown conversion is
// printed as it stands, while one cut off by the end of the format disappears.
TEST(Format, Text) {
    expect("(null)", "%s", static_cast<const char*>(nullptr));
    expect("ab", "%.2s", "abcdef");
    expect("   ab|ab   ", "%05.2s|%-5v", "abcdef", "ab");
    expect("x", "%c", 'x');
    expect("  x", "%03c", 'x');
    expect("0x1f", "%p", reinterpret_cast<void*>(31));
    expect("0", "%p", static_cast<void*>(nullptr));
    expect("100%", "%d%%", 100);
    expect("    %", "%5%");
    expect("%q", "%q");
    expect("%65", "%I65");
    expect("ab", "ab%");
    expect("ab", "ab%-5");
    expect("", "");
    int count = 0;
    // %n prints nothing and stores how many characters came before it, 3 for "abc".
    expect("abcd", "abc%nd", &count);
    EXPECT_EQ(count, 3);
    // There is no NUL to find, so the precision has to limit how far the text is read, not only
    // how much is printed.
    const char unterminated[] = {'a', 'b', 'c'};
    expect("abc", "%.3s", unterminated);
}

// Exponents are written without a leading zero, as in e+3. General notation switches to an
// exponent below 0.0001 or when the precision has too few digits: one million needs seven and the
// default is six.
TEST(Format, Doubles) {
    expect("1.500000", "%f", 1.5);
    // Exact halves go to the even neighbour, so 0.5 gives 0 and both 1.5 and 2.5 give 2.
    expect("0 2 2", "%.0f %.0f %.0f", 0.5, 1.5, 2.5);
    expect("3.", "%#.0f", 3.0);
    expect("0.", "%#.0f", 0.0);
    expect("0.00 0.000000", "%.2f %f", 0.001, 0.0);
    expect("-0001.50", "%08.2f", -1.5);
    expect("+1.5", "%+.1F", 1.5);
    expect("1.500000e+3", "%e", 1500.0);
    expect("0e+0", "%.0e", 0.0);
    expect("2.0e-7", "%.1e", 2e-7);
    expect("2.E+300", "%#.0E", 2e300);
    expect("1.0E+20", "%G", 1e20);
    expect("0.0001 1.0e-5", "%g %g", 0.0001, 0.00001);
    expect("0.1", "%.14G", 0.1);
    // A precision of 0 counts as one digit here: 15.1 rounds to 2 tens, which one digit can't show
    // without an exponent, while 2.0 fits.
    expect("2.0e+1 2", "%.0g %.0g", 15.1, 2.0);
    expect("100000 1.0e+6 1.23457e+6", "%g %g %g", 1e5, 1e6, 1234567.0);
    expect("100. 1.0E+25 1.5", "%#g %#H %#k", 100.0, 1e25, 1.5);
    expect("-0 +0", "%g %+g", -0.0, 0.0);
    expect("-01.5 +01.5", "%05g %+05g", -1.5, 1.5);
    expect("NAN INF -INF", "%G %g %H", no_number, infinity, -infinity);
    expect("I= INF", "I=%04.1g", infinity);
    expect("2.5", "%.1Lf", 2.5L);
    expect("1.0e+5 1.2e-5", "%.1k %.2k", 100000.0, 0.000012);

    // The two printers spell these values differently under %f and %e, so expect, which wants one
    // text from both, can't be used.
    EXPECT_EQ(into_buffer("%f %e %F", -infinity, infinity, no_number), "INF INF NAN");
    EXPECT_EQ(into_builder("%f %e %F", -infinity, infinity, no_number), "inf inf nan");
    // A negative precision asks for the shortest digits that read back as the same double; -7
    // works like -1.
    EXPECT_EQ(into_builder("%.*H %.*H %.*H", -1, 0.1, -1, 1e17, -7, 1 / 3.0), "0.1 1.0E+17 0.3333333333333333");

    // The largest double and the negative one closest to zero: one has the most digits before the
    // point, the other only zeros for hundreds of places after it.
    for (double value : {1.7976931348623157e308, -4.9406564584124654e-324}) {
        std::string text(400, 0);
        text.resize(snprintf(text.data(), text.size(), "%.*f", 50, value));
        expect(text.c_str(), "%.50f", value);
        // 999 places are cut to 318, which with the point makes 319. In front stand 309 digits for
        // the large value, or the two characters "-0" for the small one.
        EXPECT_EQ(into_buffer("%.999f", value).size(), (value > 0 ? 309 : 2) + 319u);
        // However many digits are kept, they have to be enough to read back exactly the same
        // double.
        EXPECT_EQ(std::strtod(into_buffer("%.999g", value).c_str(), nullptr), value);
    }
}

// The C library prints the same places.
TEST(Format, FixedNotationIsExact) {
    // The fixed seed repeats the same sequence on each run, so a failure can be reproduced.
    std::mt19937_64 random(1);
    for (int i = 0; i < 20'000; ++i) {
        // The scale runs from 2^-150 to 2^49, which covers tiny fractions as well as values near
        // 2^113, whose 35 digits fit the buffer easily.
        double value = std::ldexp(static_cast<double>(random()), static_cast<int>(random() % 200) - 150);
        int precision = static_cast<int>(random() % 30);
        char text[400];
        snprintf(text, sizeof text, "%.*f", precision, value);
        EXPECT_EQ(into_buffer("%.*f", precision, value), text);
    }
}

TEST(Format, ValuesAreWrittenAsStrings) {
    vval number, text;
    number.set_long(-12);
    text.set_new_string(vorn_string_init("abc"));
    // %Z takes a pointer to a value and treats its text like a string, so the precision cuts
    // characters: "-12" becomes "-1" and is then padded to five.
    expect("-12|   -1|ab", "%Z|%5.2Z|%.2Z", &number, &number, &text);
    // After both printers have used the string, its count is back at 1, so neither kept a
    // reference.
    EXPECT_EQ(text.str->gc.refcount, 1u);
    vval_release(&text);
}

TEST(Format, BuffersAreNeverOverrun) {
    char text[8] = "1234567";
    // The return value is the full length of 6, although only three characters and the NUL fit
    // into the four bytes.
    EXPECT_EQ(qz_kiv_snprintf(text, 4, "%s", "abcdef"), 6);
    // The bytes after the given size keep their old content. The literal is split because "\0567"
    // would be read as an octal escape followed by a 7.
    EXPECT_EQ(std::string(text, 7), std::string("abc\0"
                                                "567",
                                                7));
    // This variant returns what was really stored, 3 rather than 6.
    EXPECT_EQ(qz_kiv_slprintf(text, 4, "%s", "xyzdef"), 3);
    EXPECT_STREQ(text, "xyz");
    EXPECT_EQ(qz_kiv_slprintf(text, 8, "%s", "ab"), 2);
    // With size 0 not even a NUL may be written. The target is the second byte of "ab", so a stray
    // write would show in the last check.
    EXPECT_EQ(qz_kiv_snprintf(text + 1, 0, "%5d", 1), 5);
    EXPECT_EQ(qz_kiv_slprintf(text + 1, 0, "%5d", 1), 0);
    EXPECT_STREQ(text, "ab");
}

// Turns variable arguments into the va_list the function wants. The text it stores in out belongs
// to the caller, who releases it with free.
static int allocate(char** out, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = qz_kiv_vasprintf(out, format, arguments);
    va_end(arguments);
    return length;
}

TEST(Format, AllocatedText) {
    char* text;
    EXPECT_EQ(allocate(&text, "%s-%.2f", "ab", 1.0), 7);
    EXPECT_STREQ(text, "ab-1.00");
    free(text);
    // Two fields of INT_MAX characters make a length that an int can't hold. The call has to give
    // up with -1 and a null pointer, leaving nothing to free.
    EXPECT_EQ(allocate(&text, "%*d%*d", INT_MAX, 1, INT_MAX, 1), -1);
    EXPECT_EQ(text, nullptr);
}

// The message names the conversion letter, which is the third character of each format: 'f', 'G'
// and 'd'. The error is fatal, so into_buffer never returns and the guard reports false.
TEST(Format, WrongSizesEndTheRequest) {
    const char* formats[] = {"%lf", "%zG", "%Ld"};
    for (const char* format : formats) {
        EXPECT_FALSE(vorn_guard([&] { into_buffer(format, 1.0); }));
        EXPECT_EQ(engine_last_error,
                  std::string("Illegal length modifier specified '") + format[2] + "' in s[np]printf call");
    }
}

// A locale with a decimal comma is built on the spot, so the test doesn't depend on those
// installed. %f and %g follow the locale, while %F, %e, %H and %k keep the dot.
TEST(Format, DecimalPointOfTheLocale) {
    namespace fs = std::filesystem;
    // The process id keeps test runs at the same time out of each other's folder.
    fs::path folder = fs::temp_directory_path() / ("kiv-locale-" + std::to_string(getpid()));
    fs::create_directories(folder);
    // The temporary stream closes at the end of the statement, so the file is complete before
    // localedef reads it.
    std::ofstream(folder / "source")
        << "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n";
    std::string command = "cd " + folder.string() + " && localedef -c -i source ./comma 2>&1";
    FILE* output = popen(command.c_str(), "r");
    // Reads the command's output to its end, so the command can't stall or die on the pipe; pclose
    // then waits for it to finish.
    while (fgetc(output) != EOF) {
    }
    pclose(output);
    // LOCPATH tells the C library where to look for locales, so it has to be set before setlocale
    // is called.
    setenv("LOCPATH", folder.c_str(), 1);
    const char* locale = setlocale(LC_NUMERIC, "comma");
    if (locale) {
        expect("1,5 1,5 1,5e+20", "%.1f %g %g", 1.5, 1.5, 1.5e20);
        expect("1.5 1.5e+0 1.5 1.5", "%.1F %.1e %H %k", 1.5, 1.5, 1.5, 1.5);
        expect("1,5 3,", "%#g %#g", 1.5, 3.0);
        setlocale(LC_NUMERIC, "C");
    }
    // Cleaning up comes before the skip, because GTEST_SKIP leaves the function at once.
    unsetenv("LOCPATH");
    fs::remove_all(folder);
    if (!locale) GTEST_SKIP() << "localedef has no character maps (package locales)";
}

// Precision -1 asks for the shortest exact digits and switches to an exponent above 17 digits or
// below 0.0001: 1e16 is written out, 1e17 isn't. Precision 0 still yields one digit.
TEST(Format, GeneralTextAtAnyPrecision) {
    struct {
        double value;
        int precision;
        const char* text;
    } cases[] = {
        {0.1, -1, "0.1"},
        {1e17, -1, "1.0E+17"},
        {1e16, -1, "10000000000000000"},
        {0.00012, -1, "0.00012"},
        {0.000012, -1, "1.2E-5"},
        {-123.5, 17, "-123.5"},
        {-0.0, -1, "-0"},
        {0, 0, "0"},
        {5, 0, "5"},
        {infinity, 0, "INF"},
        {-infinity, 1, "-INF"},
        {no_number, 2, "NAN"},
        {-2.2250738585072014e-308, 17, "-2.2250738585072014E-308"},
    };
    char text[KIV_GCVT_SIZE];
    for (auto& c : cases) EXPECT_STREQ(kiv_gcvt(c.value, c.precision, '.', 'E', text), c.text);
    // The longest of all.
    double value = -0x1.fffffffffffffp-1022;
    // An unlimited precision must fill the buffer exactly, with the last byte left for the NUL.
    // The check below reads the text that this call wrote.
    EXPECT_EQ(std::strlen(kiv_gcvt(value, INT_MAX, '.', 'E', text)), KIV_GCVT_SIZE - 1);
    EXPECT_EQ(std::strtod(text, nullptr), value);
}

// Everyday amounts take a way of their own: halves, its bounds and carries must come out as in the C library.
TEST(Format, FixedPlacesAreExact) {
    // Some of these aren't the halves they seem: 1.005 is stored slightly too low and gives 1.00
    // at two places. 99.9999999 carries through all its digits to 100 when fewer than seven places
    // are asked for.
    std::vector<double> numbers = {0.5, 1.5, 2.5, 0.125, 0.375, 1.005, 9.995, 99.9999999, 0x1p-10, 0x1p40};
    // The doubles just below 2^-10 and 2^40 join the bounds themselves, so both sides of each are
    // tried.
    numbers.insert(numbers.end(), {std::nextafter(0x1p-10, 0), std::nextafter(0x1p40, 0)});
    std::mt19937_64 random{1};
    // The shift leaves between 53 and 4 bits, which a double holds exactly. Few bits over a power
    // of two often give exact halves, the hard case for rounding.
    for (int i = 0; i < 5000; ++i)
        numbers.push_back(std::ldexp(static_cast<double>(random() >> (11 + i % 50)), -static_cast<int>(random() % 64)));
    for (double number : numbers)
        for (int places = 0; places <= 7; ++places) {
            char expected[64];
            std::snprintf(expected, sizeof expected, "%.*f", places, number);
            // ASSERT ends the test at the first mismatch, which keeps a mistake from filling the
            // log with up to 40096 failures.
            ASSERT_EQ(into_buffer("%.*F", places, number), expected);
        }
}
