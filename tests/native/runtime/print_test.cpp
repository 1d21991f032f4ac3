// Values as text, and text made from formats.
#include <gtest/gtest.h>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

using namespace std::literals;

namespace {

// Checks how values are printed as text, both over several lines and flat on one, and how
// formatted strings are cut and allocated. nested gets its text as a string to release, while flat
// collects what the engine writes to engine_output. put and number build the arrays to print.
// Several tests also watch the holder counts, since printing must leave a value as it found it.
std::string nested(vval* value, int indent = 0) {
    vorn_string* text = vorn_print_vval_r_to_str(value, indent);
    std::string result(vorn_view(text));
    vorn_string_release(text);
    return result;
}
std::string flat(vval* value) {
    engine_output.clear();
    vorn_print_flat_vval_r(value);
    return engine_output;
}
// The holder of value moves into the array. A negative key survives the cast bit for bit, so -1 is
// printed as [-1] again.
void put(vval* array, int64_t key, vval value) {
    vorn_hash_index_update(array->arr, static_cast<uint64_t>(key), &value);
}
vval number(int64_t n) {
    vval value;
    value.set_long(n);
    return value;
}

} // namespace

TEST(Printing, Arrays) {
    vval inner, outer;
    array_init(&inner);
    put(&inner, 0, number(2));
    array_init(&outer);
    put(&outer, -1, number(1));
    put(&outer, 5, inner);
    EXPECT_EQ(nested(&outer), "Array\n"
                              "(\n"
                              "    [-1] => 1\n"
                              "    [5] => Array\n"
                              "        (\n"
                              "            [0] => 2\n"
                              "        )\n"
                              "\n"
                              ")\n");
    EXPECT_EQ(flat(&outer), "Array ([-1] => 1,[5] => Array ([0] => 2))");
    // inner was moved into outer, so this one release frees both arrays.
    vval_release(&outer);
    outer.set_empty_array();
    EXPECT_EQ(nested(&outer, 2), "Array\n  (\n  )\n");
    EXPECT_EQ(flat(&outer), "Array ()");
}

TEST(Printing, AnArrayInsideItself) {
    vval cell;
    array_init(&cell);
    auto* reference = emalloc<vorn_reference>();
    // Two holders: the variable itself and the element that is about to be put into the array.
    reference->gc = {2, VVAL_REFERENCE};
    vval_move(&reference->val, &cell);
    vval itself;
    itself.set_reference(reference);
    put(&cell, 0, itself);
    for (int again = 0; again < 2; ++again) { // the marks are gone afterwards
        EXPECT_EQ(nested(&itself), "Array\n(\n    [0] => Array\n *RECURSION*\n)\n");
        EXPECT_EQ(flat(&itself), "Array ([0] => Array ( *RECURSION*)");
    }
    // The array holds the reference that holds the array, so the counts would never reach 0 on
    // their own. Emptying it removes the inner holder, and the release then frees the rest.
    vorn_hash_clean(cell.arr);
    vval_release(&itself);
}

// No depth is too much.
TEST(Printing, DeeplyNestedArrays) {
    vval value;
    value.set_long(1);
    constexpr int depth = 200000;
    for (int i = 0; i < depth; ++i) {
        vval outer;
        array_init(&outer);
        put(&outer, 0, value);
        // outer has taken over the old value, so this plain assignment only passes the holder on.
        value = outer;
    }
    // Each level adds the 15 characters of "Array ([0] => )", and the innermost 1 adds one more:
    // 3000001 in all.
    EXPECT_EQ(flat(&value).size(), depth * std::string("Array ([0] => )").size() + 1);
    vval_release(&value);
}

TEST(Printing, Objects) {
    // Static for the captureless handlers, and null until the table is made below; the first two
    // checks print an object without properties.
    static vorn_array* table;
    static vorn_object_handlers handlers{};
    handlers.get_class_name = [](const vorn_object*) { return vorn_string_init(std::string_view("Thing")); };
    handlers.get_properties = [](vval*) { return table; };
    // This object lives on the stack, so its count must not drop to 0; the check after printing
    // makes sure of that.
    vorn_object object{{1, VVAL_OBJECT}, 0, nullptr, &handlers, nullptr};
    vval value;
    value.set_object(&object);
    EXPECT_EQ(nested(&value), "Thing Object\n");
    EXPECT_EQ(flat(&value), "Thing Object ()");

    table = vorn_new_array();
    vval one = number(1);
    // The zero bytes in a key carry its visibility: a star between them means protected, a class
    // name means private. Nested output spells this out, flat output prints the key as it is. The
    // sv suffix keeps the bytes after the first zero.
    for (std::string_view key : {"a"sv, "\0*\0b"sv, "\0Thing\0c"sv}) vorn_hash_str_update(table, key, &one);
    EXPECT_EQ(nested(&value), "Thing Object\n"
                              "(\n"
                              "    [a] => 1\n"
                              "    [b:protected] => 1\n"
                              "    [c:Thing:private] => 1\n"
                              ")\n");
    EXPECT_EQ(flat(&value), "Thing Object ([a] => 1,[\0*\0b] => 1,[\0Thing\0c] => 1)"s);
    EXPECT_EQ(table->gc.refcount, 1u);
    EXPECT_EQ(object.gc.refcount, 1u);
    vorn_release(&table->gc);
}

TEST(Printing, Scalars) {
    vval value, copy;
    value.set_double(0.5);
    engine_output.clear();
    EXPECT_EQ(vorn_print_vval(&value, 0), 3u);
    EXPECT_EQ(engine_output, "0.5");
    // True means that a text was made in copy and has to be released. A value that is already a
    // string needs none, so the swapped call returns false.
    ASSERT_TRUE(vorn_make_printable_vval(&value, &copy));
    EXPECT_FALSE(vorn_make_printable_vval(&copy, &value));
    vval_release(&copy);
}

TEST(FormattedText, IsCutToItsMaximum) {
    char* text;
    EXPECT_EQ(vorn_spprintf(&text, 5, "%s", "0123456789"), 5u);
    EXPECT_STREQ(text, "01234");
    // The text belongs to the caller, even when it is empty as in the next case.
    _efree(text);
    EXPECT_EQ(vorn_spprintf(&text, 0, "%s", ""), 0u);
    EXPECT_STREQ(text, "");
    _efree(text);
    EXPECT_EQ(vorn_spprintf(nullptr, 0, "%s", "x"), 0u);
    vorn_string* string = vorn_strpprintf(3, "%d", 12345);
    EXPECT_EQ(vorn_view(string), "123");
    EXPECT_EQ(string->bytes[3], 0);
    vorn_string_release(string);
    // An empty result is the shared empty string and no new allocation, so the pointers can be
    // compared and nothing is released.
    EXPECT_EQ(vorn_strpprintf(0, "%s", ""), vorn_empty_string);
}

TEST(FormattedText, DescriptionOutsideOfAnyCode) {
    char* text = vorn_make_compiled_string_description("eval()'d code");
    EXPECT_STREQ(text, "Unknown(0) : eval()'d code");
    _efree(text);
}
