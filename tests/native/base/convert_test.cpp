// Conversions between types, numbers in text, ASCII lower case.
#include <gtest/gtest.h>

#include <cmath>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/base/vorn_errors.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"
#include "values.h"

namespace {

// Each text is read in three modes. Mode 0 takes a number only if it fills the whole text; 1 and
// -1 also accept a number at the start, and -1 complains about what follows it. Spaces may come
// before a number, but after it they count as trailing text.
TEST(NumericString, WhatIsANumber) {
    struct {
        // A plain literal ends at its first NUL, so "1\0" is the text "1". The row with an
        // explicit length of 2 keeps the NUL, which then counts as trailing text.
        std::string_view text;
        // An empty expectation means that no number is found and the returned type is 0.
        const char *whole, *prefix; // the whole string; anything may follow
        // The direction in which an integer left the 64-bit range, 1 or -1. The number is then
        // given as a double: 9223372036854775808 is one above the maximum and sets 1.
        int overflow = 0;
    } cases[] = {
        {"", "", ""},
        {" 42", "42", "42"},
        {"42 ", "", "42"},
        {"\t\n\r\v\f 7", "7", "7"},
        {"+5", "5", "5"},
        {"-5", "-5", "-5"},
        {"-", "", ""},
        {"+-1", "", ""},
        {". 5", "", ""},
        {"abc", "", ""},
        {"12abc", "", "12"},
        {"0x10", "", "0"},
        {"1\0", "1", "1"},
        {std::string_view("1\0", 2), "", "1"},
        {"1e3", "1000.0", "1000.0"},
        {"1e", "", "1"},
        {"1e+", "", "1"},
        {"1e+2x", "", "100.0"},
        {".5", "0.5", "0.5"},
        {"1.", "1.0", "1.0"},
        {"+.5e-3", "5e-04", "5e-04"},
        {"1.5e3.2", "", "1500.0"},
        {"-0", "0", "0"},
        {"0000000000000000000000123", "123", "123"},
        {"9223372036854775807", "9223372036854775807", "9223372036854775807"},
        {"9223372036854775808", "9223372036854775808.0", "9223372036854775808.0", 1},
        {"-9223372036854775808", "-9223372036854775808", "-9223372036854775808"},
        {"-9223372036854775809", "-9223372036854775808.0", "-9223372036854775808.0", -1},
        {"9223372036854775807 ", "", "9223372036854775807"},
        {"-9223372036854775808x", "", "-9223372036854775808.0", -1},
        {"12345678901234567890", "12345678901234567168.0", "12345678901234567168.0", 1},
        {"123456789012345678901.5", "123456789012345683968.0", "123456789012345683968.0", 1},
        {"0.12345678901234567890123", "0.12345678901234568", "0.12345678901234568"},
    };
    for (auto& c : cases)
        for (int mode : {0, 1, -1}) {
            int64_t integer = 0;
            double number = 0;
            // 7 is no possible answer, so it shows up if an accepted number leaves overflow
            // unwritten.
            int overflow = 7;
            engine_last_error.clear();
            uint8_t type = _is_numeric_string_ex(c.text.data(), c.text.size(), &integer, &number, mode, &overflow);
            vval found = type == VVAL_LONG ? test_value(integer) : test_value(number);
            SCOPED_TRACE(std::string(c.text) + ", mode " + std::to_string(mode));
            EXPECT_EQ(type ? show(&found) : "", mode == 0 ? c.whole : c.prefix);
            // The overflow is compared only when a number was found. A row such as
            // "-9223372036854775808x" has one for its prefix, but in mode 0 the text is rejected
            // and nothing is checked.
            EXPECT_EQ(type ? overflow : c.overflow, c.overflow);
            // A complaint is due only in mode -1, and only if the two expectations differ. "12abc"
            // gives "" and "12", so it complains; "abc" gives "" twice and is rejected silently.
            EXPECT_EQ(engine_last_error.empty(), mode != -1 || std::string_view(c.whole) == c.prefix);
            // The same answer when only the type is asked for.
            EXPECT_EQ(_is_numeric_string_ex(c.text.data(), c.text.size(), nullptr, nullptr, mode, nullptr), type);
        }
}

// Both conversions drop the fraction toward zero and give 0 for NAN and the infinities. They part
// only when a finite value is outside the 64-bit range.
TEST(Convert, DoublesToIntegers) {
    struct {
        double from;
        // modular keeps the value modulo 2^64: 1e19 - 18446744073709551616 = -8446744073709551616,
        // and 2^64 itself becomes 0. capped stops at the nearest bound instead.
        int64_t modular, capped;
    } cases[] = {
        {1.9, 1, 1},
        {-1.9, -1, -1},
        {NAN, 0, 0},
        {INFINITY, 0, 0},
        {-INFINITY, 0, 0},
        {1e19, -8446744073709551616, INT64_MAX},
        {-1e19, 8446744073709551616 - 0, INT64_MIN},
        {0x1p63, INT64_MIN, INT64_MAX},
        {-0x1p63, INT64_MIN, INT64_MIN},
        {0x1p64, 0, INT64_MAX},
        {1e300, 0, INT64_MAX},
    };
    for (auto& c : cases) {
        EXPECT_EQ(vorn_dval_to_lval(c.from), c.modular) << c.from;
        EXPECT_EQ(vorn_dval_to_lval_cap(c.from), c.capped) << c.from;
    }
}

// The 7 is the number that conversions show, as the integer 7 and in 'Resource id #7'.
vorn_resource resource{{1, VVAL_RESOURCE}, 7, 1, nullptr};

// Each value goes through the in-place conversions and then through the getters that leave their
// operand alone; both have to agree with the same row.
TEST(Convert, EveryTypeToEveryOther) {
    vval seven{};
    seven.set_resource(&resource);
    struct {
        test_value from;
        // Expected results in the notation of show, where quotes and ".0" tell '0', 0 and 0.0
        // apart. Strings and doubles outside the integer range differ: "1e19" is capped to
        // 9223372036854775807, while the double 1e25 wraps around. 0.1 + 0.2 becomes '0.3' as
        // text, but its double keeps all its digits.
        const char *integer, *number, *boolean, *string, *array;
    } cases[] = {
        {test_value(), "0", "0.0", "false", "''", "[]"},
        {false, "0", "0.0", "false", "''", "[0=>false]"},
        {true, "1", "1.0", "true", "'1'", "[0=>true]"},
        {0, "0", "0.0", "false", "'0'", "[0=>0]"},
        {-17, "-17", "-17.0", "true", "'-17'", "[0=>-17]"},
        {INT64_MIN, "-9223372036854775808", "-9223372036854775808.0", "true", "'-9223372036854775808'",
         "[0=>-9223372036854775808]"},
        {0.1 + 0.2, "0", "0.30000000000000004", "true", "'0.3'", "[0=>0.30000000000000004]"},
        {-0.0, "0", "-0.0", "false", "'-0'", "[0=>-0.0]"},
        {1e25, "1590897979265384448", "1e+25", "true", "'1.0E+25'", "[0=>1e+25]"},
        {-INFINITY, "0", "-inf", "true", "'-INF'", "[0=>-inf]"},
        {double{NAN}, "0", "NAN", "true", "'NAN'", "[0=>NAN]"},
        {"", "0", "0.0", "false", "''", "[0=>'']"},
        {"0", "0", "0.0", "false", "'0'", "[0=>'0']"},
        {"0.0", "0", "0.0", "true", "'0.0'", "[0=>'0.0']"},
        {" 0", "0", "0.0", "true", "' 0'", "[0=>' 0']"},
        {"12abc", "12", "12.0", "true", "'12abc'", "[0=>'12abc']"},
        {"1e19", "9223372036854775807", "1e+19", "true", "'1e19'", "[0=>'1e19']"},
        {"1e1000", "0", "inf", "true", "'1e1000'", "[0=>'1e1000']"},
        {"abc", "0", "0.0", "true", "'abc'", "[0=>'abc']"},
        {test_list({}), "0", "0.0", "false", "'Array'", "[]"},
        {test_list({5}), "1", "1.0", "true", "'Array'", "[0=>5]"},
        {seven, "7", "7.0", "true", "'Resource id #7'", "[0=>?]"},
    };
    for (auto& c : cases) {
        // Converts two copies of the row's value and returns the text of the result, so c.from
        // stays usable for the next target type.
        auto in_place = [&](vorn_convert_func convert) {
            // Once as it is, once through a shared reference.
            auto* shared = emalloc<vorn_reference>();
            // The count of 2 stands for wrapped and one other holder. Converting wrapped has to
            // detach it from the reference, which leaves a count of 1, and mustn't change the
            // value that the other holder sees.
            shared->gc = {2, VVAL_REFERENCE};
            // Each copy has its own hold on a string or array, so a conversion can release what it
            // replaces without harming the row.
            vval_copy(&shared->val, &c.from);
            vval plain, wrapped;
            vval_copy(&plain, &c.from);
            wrapped.set_reference(shared);
            convert(&plain);
            convert(&wrapped);
            std::string result = show(&plain);
            EXPECT_EQ(show(&wrapped), result);
            EXPECT_FALSE(wrapped.is_reference());
            EXPECT_EQ(shared->gc.refcount, 1u);
            vval_ptr_dtor(&plain);
            vval_ptr_dtor(&wrapped);
            return result;
        };
        EXPECT_EQ(in_place(convert_to_long), c.integer);
        EXPECT_EQ(in_place(convert_to_double), c.number);
        EXPECT_EQ(in_place(convert_to_boolean), c.boolean);
        EXPECT_EQ(in_place(convert_to_string), c.string);
        EXPECT_EQ(in_place(convert_to_array), c.array);
        EXPECT_EQ(in_place(convert_to_null), "null");
        // The getters return the number instead of changing their operand, so they can read the
        // row directly.
        vval integer = test_value(vval_get_long(&c.from)), number = test_value(vval_get_double(&c.from));
        EXPECT_EQ(show(&integer), c.integer);
        EXPECT_EQ(show(&number), c.number);
        // The returned string carries a reference for the caller, which is given back once the
        // text has been shown.
        vval text = vorn_string_value(vval_get_string(&c.from));
        EXPECT_EQ(show(&text), c.string);
        vval_ptr_dtor(&text);
        EXPECT_EQ(vval_is_true(&c.from), std::string_view(c.boolean) == "true");
        // The row's own hold is released last, after every conversion has read from it.
        vval_ptr_dtor(&c.from);
    }
}

// The silent and the noisy getter must find the same number; they differ only in the message. An
// array passes through unchanged, without a complaint.
TEST(Convert, ToANumber) {
    struct {
        test_value from;
        const char* number;
        // What the noisy getter reports. Text that starts with a number gets a milder message than
        // text without one: "15 apples" still yields 15, "apples" yields 0.
        const char* complaint;
    } cases[] = {
        {test_value(), "0", ""},
        {true, "1", ""},
        {"15", "15", ""},
        {"1.5", "1.5", ""},
        {"15 apples", "15", "A non well formed numeric value encountered"},
        {"apples", "0", "A non-numeric value encountered"},
        {"", "0", "A non-numeric value encountered"},
        {test_list({5}), "[0=>5]", ""},
    };
    for (auto& c : cases) {
        // holder is room for a number that has to be made. The returned pointer may lead into it,
        // so it has to live until show has read the result.
        vval holder, copy;
        // Clearing once is enough because the silent getter runs first and has to leave the
        // message empty; whatever is there afterwards comes from the noisy one.
        engine_last_error.clear();
        EXPECT_EQ(show(vorn_get_number_silent(&c.from, &holder)), c.number);
        EXPECT_EQ(engine_last_error, "");
        EXPECT_EQ(show(vorn_get_number_noisy(&c.from, &holder)), c.number);
        EXPECT_EQ(engine_last_error, c.complaint);
        // This conversion overwrites its operand, so it works on a copy with a hold of its own.
        vval_copy(&copy, &c.from);
        convert_scalar_to_number(&copy);
        EXPECT_EQ(show(&copy), c.number);
        vval_ptr_dtor(&copy);
        vval_ptr_dtor(&c.from);
    }
}

// An object is converted through its handlers: cast_object answers for a requested type, and
// get_value supplies another value that is converted in its place.
TEST(Convert, ObjectsAreAsked) {
    fake_object plain, refuses, answers, proxy;
    refuses.handlers.cast_object = [](vval*, vval*, int) { return FAILURE; };
    // A different answer for each type reveals which one was asked for. A request for any number
    // matches none of the named types and gets 12, like a request for an integer.
    answers.handlers.cast_object = [](vval*, vval* result, int type) {
        *result = type == VVAL_STRING   ? test_value("text")
                  : type == VVAL_DOUBLE ? test_value(2.5)
                  : type == VVAL_BOOL   ? test_value(false)
                                        : test_value(12);
        return SUCCESS;
    };
    proxy.handlers.get_value = [](vval*, vval* holder) {
        *holder = test_value("34");
        return holder;
    };
    struct {
        fake_object& object;
        // The row for refuses leaves these null, which check takes to mean that the refusal
        // message is expected.
        const char *integer, *number, *boolean, *string, *any_number;
    } cases[] = {
        {refuses}, // a fatal error, unless a handler takes it
        {answers, "12", "2.5", "false", "'text'", "12"},
        {proxy, "34", "34.0", "true", "'34'", "34"},
    };
    const std::string refusal = "Object of class Fake could not be converted to ";
    for (auto& c : cases) {
        // Compares either the converted value or, after a fatal error, the message. For refuses
        // and convert_to_long the guard returns false, expected is null, and the message has to
        // end in "int".
        auto check = [&](vorn_convert_func convert, const char* expected, const char* type) {
            vval value;
            // The conversion overwrites a copy, which is released even after a fatal error, so the
            // object's count can be checked afterwards.
            vval_copy(&value, &c.object.value);
            engine_last_error.clear();
            bool done = vorn_guard([&] { convert(&value); });
            EXPECT_EQ(done ? show(&value) : engine_last_error, expected ? expected : refusal + type);
            vval_ptr_dtor(&value);
        };
        check(convert_to_long, c.integer, "int");
        check(convert_to_double, c.number, "float");
        check(convert_to_boolean, c.boolean, "bool");
        check(convert_to_string, c.string, "string");
        check(convert_scalar_to_number, c.any_number, "number");
        // Five copies were converted and released. Any other count would mean that a conversion,
        // or the fatal error that ended it, lost or kept a reference.
        EXPECT_EQ(c.object.object.gc.refcount, 100u);
    }
    // Without handlers of its own from this test, an object still counts as 1 and as true.
    EXPECT_EQ(vval_get_long(&plain.value), 1);
    EXPECT_TRUE(vval_is_true(&plain.value));
    EXPECT_FALSE(vorn_guard([&] { vval_get_string(&refuses.value); }));
    EXPECT_EQ(engine_last_error, refusal + "string");
}

// The prefix 0x means hexadecimal and a leading 0 octal; k, M and G multiply by 2^10, 2^20 and
// 2^30. Text without a number gives 0.
TEST(Convert, SizesInSettings) {
    struct {
        const char* text;
        int64_t wide;
        // The same size cut to 32 bits: 2G is 2147483648, one more than an int holds, and comes
        // out as -2147483648.
        int narrow;
    } cases[] = {
        {"0x10", 16, 16}, {"010", 8, 8}, {"1k", 1024, 1024}, {"8M", 8 << 20, 8 << 20}, {"2G", 2147483648, -2147483648},
        {"-1", -1, -1},   {"", 0, 0},    {"abc", 0, 0},
    };
    for (auto& c : cases) {
        EXPECT_EQ(vorn_atol(c.text, std::strlen(c.text)), c.wide) << c.text;
        // A length of 0 doesn't mean empty text here: the whole string is still read, so "1k"
        // gives 1024.
        EXPECT_EQ(vorn_atoi(c.text, 0), c.narrow) << c.text;
    }
}

TEST(LowerCase, OnlyAsciiCapitals) {
    std::string all;
    // The counter is an int because an 8-bit one would never reach 256 and the loop wouldn't end.
    for (int c = 0; c < 256; ++c) all += static_cast<char>(c);
    // Cutting bytes off the front also changes the length, from 256 down to 248, so the end of the
    // text falls at different places too.
    for (size_t from = 0; from < 9; ++from) { // at every place within a word
        std::string text = all.substr(from), expected = text;
        for (char& c : expected)
            if (c >= 'A' && c <= 'Z') c += 32;
        vorn_str_tolower(text.data(), text.size());
        EXPECT_EQ(text, expected);
    }
    // The last two bytes of plain are a capital letter in UTF-8. They are outside ASCII, so the
    // text counts as lower case already.
    vorn_string *plain = vorn_string_init("some_name_\xC3\x84"), *mixed = vorn_string_init("some_nAme");
    // With nothing to change, the same string comes back with one more reference instead of a
    // copy, hence the count of 2 below.
    EXPECT_EQ(vorn_string_tolower(plain), plain);
    EXPECT_EQ(plain->gc.refcount, 2u);
    EXPECT_EQ(vorn_view(vorn_string_tolower(mixed)), "some_name");
    // Here null means that there was nothing to change, so the caller goes on using its own text;
    // a copy is made only if a capital is found.
    EXPECT_EQ(vorn_str_tolower_dup_ex("abc", 3), nullptr);
    EXPECT_STREQ(vorn_str_tolower_dup_ex("Ab", 2), "ab");
}

} // namespace
