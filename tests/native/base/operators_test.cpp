// Every operator's corner values.
#include "Vorn/base/vorn_operators.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/vm/vorn_opcodes.h"
#include "tests/native/engine.h"
#include "values.h"

namespace {

using binary_func = int (*)(vval* result, vval* op1, vval* op2);

// The text in result also pins the type: "10" is an integer, "10.0" a double, "'10'" a string. A
// row that leaves complaint empty demands that the operator says nothing at all.
struct binary_case {
    test_value a, b;
    const char* result; // "!text": refused with this message
    const char* complaint = "";
};

// Into another cell and, as a compound assignment does, into the first operand's.
void check(binary_func function, std::vector<binary_case> cases) {
    // The second pass makes the result the same cell as the first operand, so an operator that
    // writes its result before it has finished reading a would give a wrong value here.
    for (auto& c : cases)
        for (bool in_place : {false, true}) {
            SCOPED_TRACE(show(&c.a) + (in_place ? " with= " : " with ") + show(&c.b));
            // Taken before the call, because afterwards they are the only record of what the
            // operands held.
            std::string before = show(&c.a), second = show(&c.b);
            // The operands are copies that may share strings and arrays with the case. other
            // starts zeroed because it is destroyed below even in the in-place pass, where nothing
            // writes to it.
            vval a, b, other{};
            vval_copy(&a, &c.a);
            vval_copy(&b, &c.b);
            vval* result = in_place ? &a : &other;
            // Without this, a message from the row before would be taken for one of this row.
            engine_last_error.clear();
            // A refused operation doesn't return normally; the guard catches that and answers
            // false.
            bool done = vorn_guard([&] { function(result, &a, &b); });
            if (*c.result == '!') {
                EXPECT_FALSE(done);
                EXPECT_EQ(engine_last_error, c.result + 1);
                continue;
            }
            EXPECT_EQ(show(result), c.result);
            EXPECT_EQ(engine_last_error, c.complaint);
            // The second operand must never change, not even by being converted to a number in
            // place. The first may change only where it is the destination.
            EXPECT_EQ(show(&b), second);
            EXPECT_EQ(show(&a), in_place ? c.result : before);
            vval_ptr_dtor(&a);
            vval_ptr_dtor(&b);
            vval_ptr_dtor(&other);
        }
}

constexpr int64_t max = INT64_MAX, min = INT64_MIN;
const char* const malformed = "A non well formed numeric value encountered";
const char* const non_numeric = "A non-numeric value encountered";

TEST(Operators, Addition) {
    // Integer sums that leave the 64-bit range go on as doubles: max + 1 gives 2^63. A string
    // counts by its leading number, so "12abc" is 12 and "abc" is 0, each with its own complaint.
    // Arrays unite by key and the left one wins: [1, 2] + [5, 6, 7] takes over only key 2.
    check(add_function, {{1, 2, "3"},
                         {1, 2.5, "3.5"},
                         {max, 1, "9223372036854775808.0"},
                         {min, -1, "-9223372036854775808.0"},
                         {"5", "5", "10"},
                         {"1.5", 1, "2.5"},
                         {true, test_value(), "1"},
                         {"abc", 1, "1", non_numeric},
                         {"12abc", 1, "13", malformed},
                         {test_list({1, 2}), test_list({5, 6, 7}), "[0=>1, 1=>2, 2=>7]"},
                         {test_array({{"a", 1}}), test_array({{"a", 2}, {"b", 3}}), "['a'=>1, 'b'=>3]"},
                         {test_list({}), test_list({1}), "[0=>1]"},
                         {test_list({}), 1, "!Unsupported operand types"},
                         {1, test_list({}), "!Unsupported operand types"}});
    // One cell as both operands and result: the union with itself must neither release the array
    // before reading it nor add anything.
    vval list = test_list({1}), empty{};
    empty.set_empty_array();
    EXPECT_EQ(add_function(&list, &list, &list), SUCCESS);
    EXPECT_EQ(show(&list), "[0=>1]");
    // The empty array is one block that all empty arrays share, so the union has to go into a new
    // array. The count checked below would show a write into the shared one.
    EXPECT_EQ(add_function(&empty, &empty, &list), SUCCESS);
    EXPECT_EQ(show(&empty), "[0=>1]");
    EXPECT_EQ(vorn_empty_array.count, 0u);
}

TEST(Operators, SubtractionAndMultiplication) {
    check(sub_function, {{min, 1, "-9223372036854775808.0"},
                         {5, "7", "-2"},
                         {0.5, 1, "-0.5"},
                         {test_list({1}), test_list({1}), "!Unsupported operand types"}});
    // 2^62 * 2 is 2^63, one more than max, and so is min * -1; both become doubles. "1e2" reads as
    // a double, which makes the product one too.
    check(mul_function, {{int64_t{1} << 62, 2, "9223372036854775808.0"},
                         {3, -2, "-6"},
                         {min, -1, "9223372036854775808.0"},
                         {"1e2", 2, "200.0"}});
}

TEST(Operators, DivisionAndRemainder) {
    // The quotient stays an integer only if both operands are integers and nothing remains: 6 / 3
    // is 2, 7 / 2 is 3.5. min / -1 doesn't fit an integer and would trap in the processor's
    // division. A zero divisor complains but still yields a value.
    check(div_function, {{7, 2, "3.5"},
                         {6, 3, "2"},
                         {6.0, 3, "2.0"},
                         {min, -1, "9223372036854775808.0"},
                         {1, 0, "inf", "Division by zero"},
                         {-1, 0.0, "-inf", "Division by zero"},
                         {0, 0, "NAN", "Division by zero"},
                         {test_list({}), 1, "!Unsupported operand types"}});
    // The sign follows the left operand: -7 % 3 is -1, 7 % -3 is 1. Doubles lose their fraction
    // first, so 5.7 % 2.9 is 5 % 2. min % -1 must be answered without the machine's division,
    // which overflows there. Unlike in division, a zero on the right is refused, also one that
    // comes from "x".
    check(mod_function, {{-7, 3, "-1"},
                         {7, -3, "1"},
                         {min, -1, "0"},
                         {5.7, 2.9, "1"},
                         {"17", test_list({1}), "0"},
                         {"17x", 5, "2", malformed},
                         {5, 0, "!Modulo by zero"},
                         {5, "x", "!Modulo by zero"}});
}

TEST(Operators, Power) {
    // The result is an integer as long as it fits: (-2)^63 is exactly min, while 2^63 has to be a
    // double. 3^40 shows the rounding, as its exact value ends in 801. With max as the exponent,
    // multiplying one factor at a time would never end. Arrays are not refused here; an empty one
    // counts as 0.
    check(pow_function, {{2, 62, "4611686018427387904"},
                         {2, 63, "9223372036854775808.0"},
                         {-2, 63, "-9223372036854775808"},
                         {3, 40, "12157665459056928768.0"},
                         {2, -1, "0.5"},
                         {0, 0, "1"},
                         {0, max, "0"},
                         {-1, max, "-1"},
                         {0, -1, "inf"},
                         {"2", 3.0, "8.0"},
                         {test_list({}), 2, "0"},
                         {2, test_list({}), "1"}});
}

TEST(Operators, Shifts) {
    // A shift by 64 or more is undefined in C++, and x86 uses only the low six bits of the count,
    // so 1 << 64 would come out as 1 without a case of its own.
    check(shift_left_function,
          {{1, 63, "-9223372036854775808"}, {1, 64, "0"}, {"3", "2", "12"}, {1, -1, "!Bit shift by negative number"}});
    // The sign is shifted in from the left: -1 stays -1 at any distance, and a positive number
    // ends at 0.
    check(shift_right_function,
          {{-8, 1, "-4"}, {-1, 64, "-1"}, {1, max, "0"}, {1, -1, "!Bit shift by negative number"}});
}

TEST(Operators, Bitwise) {
    // Two strings combine byte by byte, even if both are numeric: "1" | "2" is 0x31 | 0x32, the
    // character 3. The tail of the longer one is kept, hence the c in 'egc'. As soon as one side
    // is a number, both are: "12" | 1 is 13.
    check(bitwise_or_function, {{12, 3, "15"},
                                {"abc", "de", "'egc'"},
                                {"1", "2", "'3'"},
                                {"12", 1, "13"},
                                {"0123456789", "          ", "'0123456789'"},
                                {"x", 1, "1", non_numeric}});
    // Here the shorter string sets the length. 'a' & 'd' and 'b' & 'e' are both 0x60, the
    // backtick.
    check(bitwise_and_function, {{12, 6, "4"}, {"abc", "de", "'``'"}, {"", "abc", "''"}, {1.9, -1, "1"}});
    // Cut to the shorter length as well. Upper and lower case differ by 0x20, so ten letters
    // against their capitals give ten spaces.
    check(bitwise_xor_function,
          {{12, 6, "10"}, {"abc", "de", "'\x05\x07'"}, {"abcdefghij", "ABCDEFGHIJ", "'          '"}});

    // Numbers lose their fraction before the inversion, and NAN counts as 0, hence -1. Strings are
    // inverted byte by byte: 0x61 becomes 0x9e.
    struct {
        test_value from;
        const char* result;
    } inverted[] = {{5, "-6"}, {5.7, "-6"}, {NAN, "-1"}, {"a", "'\x9e'"}, {"ab", "'\x9e\x9d'"}, {"", "''"}};
    for (auto& c : inverted) {
        vval result{};
        EXPECT_EQ(bitwise_not_function(&result, &c.from), SUCCESS);
        EXPECT_EQ(show(&result), c.result);
    }
    vval result{}, list = test_list({});
    EXPECT_FALSE(vorn_guard([&] { bitwise_not_function(&result, &list); }));
    EXPECT_EQ(engine_last_error, "Unsupported operand types");
}

TEST(Operators, Booleans) {
    // "" and "0" are both false, and so is an empty array, whereas "a" is true.
    check(boolean_xor_function, {{true, 1, "false"}, {"", "0", "false"}, {"a", test_list({}), "true"}});
    vval result{}, zero = test_value("0");
    boolean_not_function(&result, &zero);
    EXPECT_TRUE(result.is_true());
}

TEST(Operators, Concatenation) {
    // null and false-like empties add nothing, true adds "1". An array still yields text, the word
    // Array, together with a complaint.
    check(concat_function, {{"ab", "cd", "'abcd'"},
                            {"", "cd", "'cd'"},
                            {"ab", "", "'ab'"},
                            {1, 2, "'12'"},
                            {1, "", "'1'"},
                            {1.5, true, "'1.51'"},
                            {test_value(), "x", "'x'"},
                            {"x", test_list({}), "'xArray'", "Array to string conversion"}});

    // Result and both operands are one cell, so extending the string may move the very bytes still
    // to be appended. Each round doubles the length: 2, 4, 8, 16.
    vval text = test_value("ab");
    for (int i = 0; i < 3; ++i) concat_function(&text, &text, &text);
    EXPECT_EQ(show(&text), "'abababababababab'");
    // Only looked at, not held: it is the block that text and shared have in common. Appending to
    // text must leave it alone and give up text's share, which leaves a count of 1.
    vorn_string* block = text.str;
    vval shared, tail = test_value("!"), number = test_value(7);
    vval_copy(&shared, &text);
    concat_function(&text, &text, &tail);
    EXPECT_EQ(show(&shared), "'abababababababab'");
    EXPECT_EQ(show(&text), "'abababababababab!'");
    EXPECT_EQ(block->gc.refcount, 1u);
    concat_function(&text, &text, &number);
    EXPECT_EQ(show(&text), "'abababababababab!7'");
    // The number has to be turned into text for both sides before the result overwrites it.
    concat_function(&number, &number, &number);
    EXPECT_EQ(show(&number), "'77'");
}

TEST(Operators, IncrementAndDecrement) {
    // Strings that aren't numeric count up like an odometer: z wraps to a and carries, so "Az"
    // becomes "Ba", and a carry past the front adds a place, "Zz" to "AAa". The carry stops at any
    // other character, so "a-z" becomes "a-a", and "5 " doesn't move at all. Counting down leaves
    // such strings alone. null goes up to 1 but not down.
    struct {
        test_value from;
        const char *up, *down;
    } cases[] = {
        {test_value(), "1", "null"},
        {false, "false", "false"},
        {true, "true", "true"},
        {5, "6", "4"},
        {max, "9223372036854775808.0", "9223372036854775806"},
        {min, "-9223372036854775807", "-9223372036854775808.0"},
        {1.5, "2.5", "0.5"},
        {"", "'1'", "-1"},
        {"9", "10", "8"},
        {"1.5", "2.5", "0.5"},
        {"9223372036854775807", "9223372036854775808.0", "9223372036854775806"},
        {"a", "'b'", "'a'"},
        {"z", "'aa'", "'z'"},
        {"Az", "'Ba'", "'Az'"},
        {"a9", "'b0'", "'a9'"},
        {"Zz", "'AAa'", "'Zz'"},
        {"9z", "'10a'", "'9z'"},
        {"a-z", "'a-a'", "'a-z'"},
        {"-", "'-'", "'-'"},
        {"5 ", "'5 '", "'5 '"},
        {test_list({1}), "[0=>1]", "[0=>1]"},
    };
    for (auto& c : cases) {
        vval up, down; // sharing the string with the case
        vval_copy(&up, &c.from);
        vval_copy(&down, &c.from);
        std::string before = show(&c.from);
        increment_function(&up);
        decrement_function(&down);
        EXPECT_EQ(show(&up), c.up) << before;
        EXPECT_EQ(show(&down), c.down) << before;
        // The increment changes letters in the string itself, so it must first part from a string
        // that others hold.
        EXPECT_EQ(show(&c.from), before);
        vval_ptr_dtor(&up);
        vval_ptr_dtor(&down);
    }
}

// An object that computes by itself, and one that stands for a number.
int64_t stored;
TEST(Operators, ObjectsTakePart) {
    fake_object computes, proxy;
    // Returning FAILURE declines the operator, and the ordinary computation follows with the value
    // from cast_object: 50 - 5 is 45. The other results show the opcode times 100 plus the integer
    // on the right.
    computes.handlers.apply_operator = [](uint8_t opcode, vval* result, vval*, vval* op2) {
        if (opcode == VORN_SUB) return FAILURE;
        result->set_long(opcode * 100 + (op2 && op2->is_long() ? op2->num : 0));
        return SUCCESS;
    };
    computes.handlers.cast_object = [](vval*, vval* result, int) {
        result->set_long(50);
        return SUCCESS;
    };
    vval result{}, five = test_value(5);
    for (auto [function, expected] :
         std::initializer_list<std::pair<binary_func, int64_t>>{{add_function, 105},
                                                                {mod_function, 505},
                                                                {concat_function, 805},
                                                                {bitwise_or_function, 905},
                                                                {boolean_xor_function, 1405},
                                                                {sub_function, 45}}) {
        EXPECT_EQ(function(&result, &computes.value, &five), SUCCESS);
        EXPECT_EQ(result.num, expected);
    }
    // With the object on the right, its handler is asked too; op2 is then no integer, so only the
    // opcode counts.
    add_function(&result, &five, &computes.value);
    EXPECT_EQ(result.num, 100);

    proxy.handlers.get_value = [](vval*, vval* holder) {
        holder->set_long(stored);
        return holder;
    };
    // The number lives outside the object, so a result must come back through here instead of
    // replacing the variable: 40 + 5, then one more, is 46, and the variable is still the object.
    proxy.handlers.set_value = [](vval*, vval* value) { stored = value->num; };
    stored = 40;
    vval variable;
    vval_copy(&variable, &proxy.value);
    add_function(&variable, &variable, &five);
    increment_function(&variable);
    EXPECT_EQ(stored, 46);
    EXPECT_TRUE(variable.is_object());
}

TEST(Operators, FindingBytes) {
    // Offsets from the start, -1 for not found. An empty needle is never found, unlike with
    // std::string. Matches may overlap: "aa" in "aaaa" is last at 2.
    struct {
        std::string_view haystack, needle;
        int first, last;
    } cases[] = {
        {"xxabcabc", "abc", 2, 5}, {"xxabcabc", "", -1, -1},   {"ab", "abc", -1, -1}, {"abc", "abc", 0, 0},
        {"aaaa", "aa", 0, 2},      {"abcabd", "abd", 3, 3},    {"", "a", -1, -1},     {"banana", "n", 2, 4},
        {"banana", "x", -1, -1},   {"abababac", "abac", 4, 4},
    };
    for (auto& c : cases) {
        const char *begin = c.haystack.data(), *end = begin + c.haystack.size();
        auto* first = vorn_memnstr_ex(begin, c.needle.data(), c.needle.size(), end);
        auto* last = vorn_memnrstr_ex(begin, c.needle.data(), c.needle.size(), end);
        EXPECT_EQ(first ? first - begin : -1, c.first) << c.haystack << " " << c.needle;
        EXPECT_EQ(last ? last - begin : -1, c.last) << c.haystack << " " << c.needle;
    }

    // Nearly every place begins like the needle.
    std::minstd_rand random(1);
    for (int i = 0; i < 3000; ++i) {
        std::string text(random() % 2000 + 100, 'a');
        for (char& letter : text)
            if (random() % 60 == 0) letter = 'b';
        // Taken from the text, so it occurs there, and it is never empty because the start lies
        // inside the text.
        std::string needle = text.substr(random() % text.size(), random() % 100 + 1);
        // Turns a into b or b into a in about half the rounds, so that many candidates fail only
        // at the last byte.
        if (random() % 2) needle.back() ^= 'a' ^ 'b';
        const char *begin = text.data(), *end = begin + text.size();
        auto* last = vorn_memnrstr_ex(begin, needle.data(), needle.size(), end);
        // The standard library's backward search gives the expected answer; a null result is
        // mapped to npos to match it.
        EXPECT_EQ(last ? last - begin : std::string::npos, text.rfind(needle)) << text << " " << needle;
    }
}

} // namespace
