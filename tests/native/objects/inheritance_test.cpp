#include <gtest/gtest.h>

#include "class_builder.h"

namespace {

constexpr uint32_t STATIC = VORN_FN_STATIC, PUBLIC = VORN_FN_PUBLIC, PROTECTED = VORN_FN_PROTECTED,
                   PRIVATE = VORN_FN_PRIVATE, ABSTRACT = VORN_FN_ABSTRACT, FINAL = VORN_FN_FINAL;
const vorn_type INT = vorn_type::of(VVAL_LONG), NULLABLE_INT = vorn_type::of(VVAL_LONG, true),
                ARRAY = vorn_type::of(VVAL_ARRAY), ITERABLE = vorn_type::of(VVAL_ITERABLE);

// What linking `class Child extends Base` reports when both have a method m.
std::string link(const test_signature& child_signature, const test_signature& base_signature,
                 uint32_t child_flags = PUBLIC, uint32_t base_flags = PUBLIC) {
    test_class base("Base"), child("Child");
    base.declares("m", base_signature, base_flags);
    child.declares("m", child_signature, child_flags);
    return error_of([&] { vorn_do_inheritance(child, base); });
}

template <class... Step> std::string link_interfaces(vorn_class_entry* ce, Step... interfaces) {
    return error_of([&] { (vorn_do_implement_interface(ce, interfaces), ...); });
}

} // namespace

TEST(Inheritance, SignaturesOfAMethodMustFit) {
    vorn_type traversable = test_class_type("traversable"), self = test_class_type("self"),
              child = test_class_type("Child", true);
    const struct {
        test_signature child, base;
        const char* expected;
    } cases[] = {
        {{{{"a"}}, 1}, {{{"a"}}, 1}, ""},
        {{{{"a"}, {"more"}}, 1}, {{{"a"}}, 1}, ""},
        {{{{"a"}, {"b"}}, 2}, {{{"a"}}, 1}, "Declaration of Child::m($a, $b) should be compatible with Base::m($a)"},
        {{}, {{{"a"}}, 1}, "Declaration of Child::m() should be compatible with Base::m($a)"},
        // What takes any number of arguments doesn't stand for named ones.
        {{{{"rest", {0}, 0, true}}},
         {{{"a"}}, 1},
         "Declaration of Child::m(...$rest) should be compatible with Base::m($a)"},
        {{{{"a"}, {"rest", {0}, 0, true}}, 1},
         {{{"rest", {0}, 0, true}}},
         "Declaration of Child::m($a, ...$rest) should be compatible with Base::m(...$rest)"},
        {{{{"a"}, {"rest", {0}, 0, true}}}, {{{"rest", {0}, 0, true}}}, ""},
        {{{{"rest", {0}, 0, true}}},
         {{{"rest", {0}, 1, true}}},
         "Declaration of Child::m(...$rest) should be compatible with Base::m(&...$rest)"},
        {{{{"a", {0}, 1}}, 1}, {{{"a"}}, 1}, "Declaration of Child::m(&$a) should be compatible with Base::m($a)"},
        {{{{"a"}}, 1}, {{{"a", NULLABLE_INT}}, 1}, ""},
        {{{{"a", INT}}, 1}, {{{"a"}}, 1}, "Declaration of Child::m(int $a) should be compatible with Base::m($a)"},
        {{{{"a", INT}}, 1},
         {{{"a", NULLABLE_INT}}, 1},
         "Declaration of Child::m(int $a) should be compatible with Base::m(?int $a)"},
        {{{{"a", NULLABLE_INT}}, 1}, {{{"a", INT}}, 1}, ""},
        {{{{"a", ITERABLE}}, 1}, {{{"a", ARRAY}}, 1}, ""},
        {{{{"a", ITERABLE}}, 1}, {{{"a", traversable}}, 1}, ""},
        {{{{"a", ARRAY}}, 1},
         {{{"a", ITERABLE}}, 1},
         "Declaration of Child::m(array $a) should be compatible with Base::m(iterable $a)"},
        {{{{"a", child}}, 1},
         {{{"a", self}}, 1},
         "Declaration of Child::m(?Child $a) should be compatible with Base::m(Base $a)"},
        {{{}, 0, INT}, {}, ""},
        {{}, {{}, 0, INT}, "Declaration of Child::m() must be compatible with Base::m(): int"},
        {{{}, 0, NULLABLE_INT}, {{}, 0, INT}, "Declaration of Child::m(): ?int must be compatible with Base::m(): int"},
        {{{}, 0, ARRAY}, {{}, 0, ITERABLE}, ""},
        {{{}, 0, child}, {{}, 0, child}, ""},
    };
    for (const auto& t : cases) EXPECT_EQ(link(t.child, t.base), t.expected);
}

TEST(Inheritance, MethodsAreOverriddenByTheRules) {
    test_signature none, one{{{"a"}}, 1};
    const struct {
        uint32_t child, base;
        const test_signature& child_signature;
        const char* expected;
    } cases[] = {
        {PUBLIC, PUBLIC | FINAL, none, "Cannot override final method Base::m()"},
        {PUBLIC | STATIC, PUBLIC, none, "Cannot make non static method Base::m() static in class Child"},
        {PUBLIC, PUBLIC | STATIC, none, "Cannot make static method Base::m() non static in class Child"},
        {PUBLIC | ABSTRACT, PUBLIC, none, "Cannot make non abstract method Base::m() abstract in class Child"},
        {PROTECTED, PUBLIC, none, "Access level to Child::m() must be public (as in class Base)"},
        {PRIVATE, PROTECTED, none, "Access level to Child::m() must be protected (as in class Base) or weaker"},
        {PUBLIC, PROTECTED, none, ""},
        {PRIVATE, PRIVATE, one, ""},
        {PUBLIC, PUBLIC | ABSTRACT, one, "Declaration of Child::m($a) must be compatible with Base::m()"},
    };
    for (const auto& t : cases) EXPECT_EQ(link(t.child_signature, none, t.child, t.base), t.expected);
}

TEST(Inheritance, SomeClassesCanBeNobodysParent) {
    test_class plain("Plain"), interface("Face", VORN_CLASS_INTERFACE), trait("Feature", VORN_CLASS_TRAIT),
        last("Last", VORN_CLASS_FINAL), other("Other", VORN_CLASS_INTERFACE);
    auto extend = [](vorn_class_entry* ce, vorn_class_entry* parent) {
        return error_of([&] { vorn_do_inheritance(ce, parent); });
    };
    EXPECT_EQ(extend(plain, interface), "Class Plain cannot extend from interface Face");
    EXPECT_EQ(extend(plain, trait), "Class Plain cannot extend from trait Feature");
    EXPECT_EQ(extend(plain, last), "Class Plain may not inherit from final class (Last)");
    EXPECT_EQ(extend(other, plain), "Interface Other may not inherit from class (Plain)");
}

TEST(Inheritance, PropertiesAreRedeclaredByTheRules) {
    const struct {
        uint32_t child, base;
        const char* expected;
    } cases[] = {
        {PUBLIC, PROTECTED, ""},
        {PROTECTED, PUBLIC, "Access level to Child::$x must be public (as in class Base)"},
        {PRIVATE, PROTECTED, "Access level to Child::$x must be protected (as in class Base) or weaker"},
        {PUBLIC | STATIC, PUBLIC, "Cannot redeclare non static Base::$x as static Child::$x"},
        {PUBLIC, PUBLIC | STATIC, "Cannot redeclare static Base::$x as non static Child::$x"},
        {PUBLIC | STATIC, PRIVATE, ""},
    };
    for (const auto& t : cases) {
        test_class base("Base"), child("Child");
        base.has("x", 1, t.base);
        child.has("x", 2, t.child);
        EXPECT_EQ(error_of([&] { vorn_do_inheritance(child, base); }), t.expected);
    }
}

TEST(Inheritance, ARedeclaredPropertyTakesTheParentsCell) {
    test_class base("Base"), child("Child");
    base.has("a", "old").has("hidden", "base's", PRIVATE).has("b", 2);
    child.has("own", 4).has("a", "new").has("hidden", "child's", PRIVATE);
    vorn_do_inheritance(child, base);
    EXPECT_EQ(child.ce->default_properties_count, 6);
    std::string cells;
    for (int i = 0; i < 6; ++i) cells += show(&child.ce->default_properties_table[i]) + " ";
    EXPECT_EQ(cells, "'new' 'base's' 2 4 undefined 'child's' ");
}

TEST(Inheritance, ConstantsComeFromParentAndInterfaces) {
    test_class base("Base"), child("Child"), narrow("Narrow"), face("Face", VORN_CLASS_INTERFACE),
        second("Second", VORN_CLASS_INTERFACE);
    base.constant("A", 1).constant("B", 2, PRIVATE);
    face.constant("C", 3);
    second.constant("A", 4);
    narrow.constant("A", 1, PROTECTED);
    vorn_do_inheritance(child, base);
    EXPECT_EQ(link_interfaces(child, face), "");
    std::string names;
    for (const vorn_hash_bucket& bucket : vorn_each(&child.ce->constants_table)) names += bucket.key->bytes;
    EXPECT_EQ(names, "AC");
    EXPECT_EQ(link_interfaces(child, second),
              "Cannot inherit previously-inherited or override constant A from interface Second");
    EXPECT_EQ(error_of([&] { vorn_do_inheritance(narrow, base); }),
              "Access level to Narrow::A must be public (as in class Base)");
}

TEST(Inheritance, AnInterfaceIsImplementedOnce) {
    test_class base("Base"), child("Child"), grown("Grown", VORN_CLASS_INTERFACE), face("Face", VORN_CLASS_INTERFACE);
    face.declares("m", {}, PUBLIC | ABSTRACT);
    EXPECT_EQ(link_interfaces(grown, face), "");
    base.declares("m");
    EXPECT_EQ(link_interfaces(base, grown), "");
    ASSERT_EQ(base.ce->num_interfaces, 2u);
    EXPECT_EQ(base.ce->interfaces[1], face);
    vorn_do_inheritance(child, base);
    EXPECT_EQ(link_interfaces(child, face), ""); // the parent's: silently
    EXPECT_EQ(child.ce->num_interfaces, 2u);
    EXPECT_EQ(link_interfaces(base, face), "Class Base cannot implement previously implemented interface Face");
    EXPECT_EQ(link_interfaces(face, face), "Interface Face cannot implement itself");
}
