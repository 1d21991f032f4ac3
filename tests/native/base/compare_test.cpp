// Loose and strict comparison, truth, byte strings.
#include <gtest/gtest.h>

#include <climits>
#include <cmath>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_operators.h"
#include "tests/native/engine.h"
#include "values.h"

namespace {

// Subtracting two truth values leaves just the direction: -7 gives 0 - 1 = -1. It serves checks
// where the size of a difference doesn't matter.
int sign(int n) { return (n > 0) - (n < 0); }

// A failed comparison comes back as 99, a number no table expects, so it can't be mistaken for an
// order.
int order(vval* a, vval* b) {
    vval result{};
    return compare_function(&result, a, b) == SUCCESS ? static_cast<int>(result.num) : 99;
}

// Every pair is compared in both directions, because the second answer doesn't follow from the
// first for pairs that have no order.
TEST(Compare, LooseOrder) {
    struct {
        test_value a, b;
        // The order of a against b, then of b against a. They differ in sign for ordinary pairs,
        // but pairs without an order give 1 both ways: NAN with 1, or [1, 2] with an array of the
        // same count whose keys are 2 and 3, since key 0 isn't found there.
        int order, reversed;
    } cases[] = {
        {test_value(), "", 0, 0},
        {test_value(), "0", -1, 1},
        {test_value(), 0, 0, 0},
        {test_value(), test_list({}), 0, 0},
        {test_value(), test_list({1}), -1, 1},
        {test_value(), test_value(), 0, 0},
        {false, true, -1, 1},
        {false, test_value(), 0, 0},
        {true, "a", 0, 0},
        {true, 5, 0, 0},
        {true, test_list({}), 1, -1},
        {false, "0", 0, 0},
        {1, 2, -1, 1},
        {INT64_MIN, INT64_MAX, -1, 1},
        {1, 1.0, 0, 0},
        {1, 1.5, -1, 1},
        {NAN, 1, 1, 1},
        {NAN, NAN, 1, 1},
        {double{INFINITY}, double{INFINITY}, 0, 0},
        {"1e3", "1000", 0, 0},
        {"10", "1e1", 0, 0},
        {"1", "01", 0, 0},
        {"10", "9", 1, -1},
        {"10", "9a", -1, 1},
        {"abc", "abd", -1, 1},
        {"abc", "abcd", -1, 1},
        {"abc", 0, 0, 0},
        {"abc", 1, -1, 1},
        {"5 apples", 5, 0, 0},
        {"1.5", 1.5, 0, 0},
        {"9223372036854775808", "9223372036854775809", -1, 1},
        {"9223372036854775807", "9223372036854775807.0", 0, 0},
        {"9223372036854775807", "9223372036854775808", -1, 1},
        {"-9223372036854775809", "-9223372036854775808", -1, 1},
        {"1e1000", "1e1001", -1, 1},
        {test_list({1, 2}), test_list({1, 3}), -1, 1},
        {test_list({1, 2}), test_list({9}), 1, -1},
        {test_list({1, 2}), test_array({{2, 1}, {3, 2}}), 1, 1},
        {test_list({1, "2"}), test_array({{1, 2}, {0, 1.0}}), 0, 0},
        {test_list({"10", 5}), test_list({"1e1", 5.5}), -1, 1},
        {test_list({1, NAN}), test_list({1, 2}), 1, 1},
        {test_list({1, "x", 3}), test_list({1, 0, 2}), 1, -1},
        {test_list({}), 5, 1, -1},
        {test_list({}), "x", 1, -1},
        {test_list({1, test_list({1})}), test_list({1, test_list({2})}), -1, 1},
    };
    for (auto& c : cases) {
        EXPECT_EQ(order(&c.a, &c.b), c.order) << show(&c.a) << " / " << show(&c.b);
        EXPECT_EQ(order(&c.b, &c.a), c.reversed) << show(&c.b) << " / " << show(&c.a);
        // The equality shortcut for two strings has to agree with the full comparison: "1e3" and
        // "1000" are equal as numbers, while "10" and "9a" are compared as text.
        if (c.a.is_string() && c.b.is_string()) {
            EXPECT_EQ(vorni_smart_streq(c.a.str, c.b.str), c.order == 0) << show(&c.a) << " / " << show(&c.b);
        }
        vval result{};
        // A pair without an order isn't "smaller or equal" either: NAN with 1 has order 1, so the
        // result is false.
        is_smaller_or_equal_function(&result, &c.a, &c.b);
        EXPECT_EQ(result.is_true(), c.order <= 0);
    }
    // A zero-initialised vval isn't null: comparing it reports FAILURE, and the number in the
    // result is 0.
    vval undefined{}, five = test_value(5), result{};
    EXPECT_EQ(compare_function(&result, &undefined, &five), FAILURE);
    EXPECT_EQ(result.num, 0);
}

// Identity converts nothing, so 1 and 1.0 differ, as do "1e3" and "1000". Arrays need the same
// keys in the same order with identical values. Doubles still compare as numbers: 0.0 is identical
// to -0.0, and NAN isn't identical to itself.
TEST(Compare, Identity) {
    struct {
        test_value a, b;
        bool identical;
    } cases[] = {
        {1, 1, true},
        {1, 1.0, false},
        {0.0, -0.0, true},
        {NAN, NAN, false},
        {"1e3", "1000", false},
        {"abc", "abc", true},
        {test_value(), test_value(), true},
        {test_value(), false, false},
        {test_array({{"a", 1}, {"b", 2}}), test_array({{"a", 1}, {"b", 2}}), true},
        {test_array({{"a", 1}, {"b", 2}}), test_array({{"b", 2}, {"a", 1}}), false},
        {test_array({{"a", 1}}), test_array({{"a", "1"}}), false},
    };
    for (auto& c : cases) EXPECT_EQ(vorn_is_identical(&c.a, &c.b), c.identical) << show(&c.a) << " / " << show(&c.b);
}

TEST(Compare, Objects) {
    fake_object refuses, casts, other, orders;
    // When the cast is refused, the object counts as the greater side, here against both 5 and
    // null.
    refuses.handlers.cast_object = [](vval*, vval*, int) { return FAILURE; };
    // The cast depends on the requested type, so one object equals both 12 and "text". Against "u"
    // it is asked for a string, and "text" sorts first.
    casts.handlers.cast_object = [](vval*, vval* result, int type) {
        *result = type == VVAL_STRING ? test_value("text") : test_value(12);
        return SUCCESS;
    };
    // The handler ignores its operands, so the answer is the same whichever side the object is on.
    // Its -2.5 has to end up as -1; plain truncation would leave -2.
    orders.handlers.compare_values = [](vval* result, vval*, vval*) {
        *result = test_value(-2.5);
        return SUCCESS;
    };
    struct {
        // b is a vval of its own that may still name the object behind a. The same object on both
        // sides gives 0 without regard to casts, while two different objects give 1 in both
        // directions.
        vval *a, b;
        int order, reversed;
    } cases[] = {
        {&refuses.value, test_value(5), 1, -1}, {&refuses.value, test_value(), 1, -1},
        {&casts.value, test_value(12), 0, 0},   {&casts.value, test_value("text"), 0, 0},
        {&casts.value, test_value("u"), -1, 1}, {&casts.value, casts.value, 0, 0},
        {&casts.value, other.value, 1, 1},      {&orders.value, test_value(5), -1, -1},
    };
    for (auto& c : cases) {
        EXPECT_EQ(order(c.a, &c.b), c.order) << show(&c.b);
        EXPECT_EQ(order(&c.b, c.a), c.reversed) << show(&c.b);
    }
}

// Casting an element runs script code, which here lets go of the array that is being compared.
vval victim;
// Casting element 0 drops the array's reference held by victim while "tail" is still to be
// compared. The comparison has to keep the array alive itself to reach that element and answer 0.
TEST(Compare, ArraysOutliveTheirVariables) {
    fake_object object;
    object.handlers.cast_object = [](vval*, vval* result, int) {
        // Setting victim to null after the release keeps a further cast from releasing the same
        // array twice.
        vval_ptr_dtor(&victim);
        victim.set_null();
        *result = test_value("x");
        return SUCCESS;
    };
    // The object lives on the stack, so it gets an extra reference before it goes into an array
    // that is destroyed during the test.
    vval_hold(&object.value);
    victim = test_list({object.value, "tail"});
    vval mine = victim, other = test_list({"x", "tail"});
    EXPECT_EQ(order(&mine, &other), 0);
}

TEST(Compare, ByteStrings) {
    const char text[] = "abc";
    EXPECT_LT(vorn_binary_strcmp("ab", 2, "abc", 3), 0);
    // Both sides are the same pointer, so a shortcut for equal addresses would be wrong here: the
    // lengths still decide.
    EXPECT_LT(vorn_binary_strcmp(text, 2, text, 3), 0);
    EXPECT_GT(vorn_binary_strcasecmp(text, 3, text, 2), 0);
    // The lengths differ by 5 * 2^32, whose low 32 bits are 0. Cut to an int, that would read as
    // "equal", so the difference is capped instead. Length 0 on the left means no byte is read.
    EXPECT_EQ(vorn_binary_strcmp(text, 0, text, size_t{5} << 32), -INT_MAX);
    // Bytes compare as unsigned: 0xff is 255 and greater than 'a' (97). As a signed char it would
    // be -1 and sort first.
    EXPECT_GT(vorn_binary_strcmp("\xff", 1, "a", 1), 0);
    EXPECT_EQ(vorn_binary_strncmp("abX", 3, "abY", 3, 2), 0);
    EXPECT_EQ(vorn_binary_strcasecmp("Hello, WORLD 123", 16, "hELLO, world 123", 16), 0);
    // The texts part at the last letter, and the result is the difference of the lower-case bytes:
    // 'e' - 'd' = 1.
    EXPECT_EQ(vorn_binary_strcasecmp("Hello, WORLE", 12, "hELLO, world", 12), 1);
    // These two bytes lie 32 apart, just like a capital and its small letter, but they aren't
    // letters and must not be folded together.
    EXPECT_EQ(vorn_binary_strcasecmp("[", 1, "{", 1), '[' - '{');
    EXPECT_EQ(vorn_binary_strncasecmp("ABx", 3, "aby", 3, 2), 0);
    EXPECT_EQ(vorn_binary_strcasecmp_l("ABx", 3, "abX", 3), 0);
    // The integer is compared by its text: "7" sorts before "b".
    test_value a("b"), b(7);
    EXPECT_EQ(sign(string_compare_function(&a, &b)), 1);
    EXPECT_EQ(sign(string_case_compare_function(&b, &a)), -1);
    // Numeric order turns text into numbers, so 10 > 9; as text, "10" would sort before "9".
    test_value ten("10"), nine(9);
    EXPECT_EQ(numeric_compare_function(&ten, &nine), 1);
}

TEST(Compare, ClassesAndInterfaces) {
    vorn_class_entry top{}, wide{}, base{}, derived{}, other{};
    top.ce_flags = wide.ce_flags = VORN_CLASS_INTERFACE;
    // Each list is flat: base names top as well as wide, although top is already an interface of
    // wide. derived shares the list of its parent.
    vorn_class_entry *of_wide[] = {&top}, *of_base[] = {&wide, &top};
    wide.interfaces = of_wide, wide.num_interfaces = 1;
    base.interfaces = derived.interfaces = of_base, base.num_interfaces = derived.num_interfaces = 2;
    derived.parent = &base;
    // A class counts as an instance of itself, so derived is in the list along with its parent and
    // both interfaces.
    for (auto* ancestor : {&top, &wide, &base, &derived}) EXPECT_TRUE(instanceof_function(&derived, ancestor));
    EXPECT_FALSE(instanceof_function(&base, &derived));
    EXPECT_FALSE(instanceof_function(&derived, &other));
    // The last argument restricts the search to interfaces: the parent class base is no longer
    // found, while top still is.
    EXPECT_FALSE(instanceof_function_ex(&derived, &base, true));
    EXPECT_TRUE(instanceof_function_ex(&derived, &top, true));
}

} // namespace
