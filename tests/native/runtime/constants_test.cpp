/*
 * Checks registration and lookup of constants, both global ones and those of classes. Global
 * constants are registered under one module number, by which the fixture removes them after a
 * test. Lookups go through a helper that reduces the result to a number. The tables pair that
 * number with the exact error text, which is drained after a case so that the next one starts with
 * none. Lookups that may end in a fatal error run inside a guard.
 */
#include "Vorn/runtime/vorn_constants.h"

#include <gtest/gtest.h>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

// Reads the integer field without looking at the type, so it suits integer constants only. Since
// −1 stands for absence, no constant in these tests may have that value.
int64_t look_up(std::string_view name, uint32_t flags = 0, vorn_class_entry* scope = nullptr) { // −1: absent
    vorn_string* text = vorn_string_init(name);
    vval* found = vorn_get_constant_ex(text, scope, flags);
    vorn_string_release(text);
    return found ? found->num : -1;
}

// The number 77 marks the constants as belonging to a module of their own; TearDown passes the
// same number to remove them.
void define(std::string_view name, int64_t value, uint32_t flags = VORN_CONST_CASE_SENSITIVE) {
    vorn_register_long_constant(name.data(), name.size(), value, flags, 77);
}

struct Constants : testing::Test {
    // Discards errors left by earlier tests, which would otherwise show up in the first
    // comparison.
    void SetUp() override { engine_take_errors(); }
    void TearDown() override { vorn_clean_module_constants(77); }
};

} // namespace

TEST_F(Constants, CaseOfNames) {
    auto notice = [](std::string name) {
        return "Case-insensitive constants are deprecated. The correct casing for this constant is \"" + name + "\"\n";
    };
    define("CASED", 1);
    define("Any", 2, 0);
    define("My\\Ns\\VALUE", 3);
    define("My\\Ns\\Loose", 4, 0);
    // An exceptionally long name must be registered and found like a short one. The lookup uses
    // the registered spelling, so no notice is due.
    std::string long_name(40000, 'N');
    define(long_name, 5, 0);
    // The namespace part matches in any casing, while the last part follows the constant's own
    // flag: my\ns\VALUE is found, My\Ns\value is not. The notice also depends on the last part
    // alone, so MY\ns\Loose gives none. Other\CASED falls back to the global CASED only when the
    // name is marked as unqualified.
    struct {
        std::string name;
        int64_t value;
        std::string errors;
        uint32_t flags = 0;
    } cases[] = {
        {"CASED", 1, ""},
        {"cased", -1, ""},
        {"\\CASED", 1, ""},
        {"Any", 2, ""},
        {"ANY", 2, notice("Any")},
        {"any", 2, notice("Any")},
        {"any", 2, "", VORN_GET_CONSTANT_NO_DEPRECATION_CHECK},
        {"my\\ns\\VALUE", 3, ""},
        {"MY\\NS\\VALUE", 3, ""},
        {"My\\Ns\\value", -1, ""},
        {"my\\ns\\loose", 4, notice("My\\Ns\\Loose")},
        {"MY\\ns\\Loose", 4, ""},
        {"Other\\CASED", -1, ""},
        {"Other\\CASED", 1, "", VORN_GET_CONSTANT_UNQUALIFIED},
        {"Other\\Any", 2, "", VORN_GET_CONSTANT_UNQUALIFIED},
        {"Other\\ANY", 2, notice("Any"), VORN_GET_CONSTANT_UNQUALIFIED},
        {"", -1, ""},
        {"\\", -1, ""},
        {long_name, 5, ""},
        {"__COMPILER_HALT_OFFSET__", -1, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(look_up(c.name, c.flags), c.value) << c.name;
        EXPECT_EQ(engine_take_errors(), c.errors) << c.name;
    }
    vorn_string* literal = vorn_string_init("tRue");
    // true is found in any casing and without a notice. It isn't an integer, so look_up can't be
    // used for it.
    EXPECT_TRUE(vorn_get_constant_ex(literal, nullptr, 0)->is_true());
    vorn_string_release(literal);
    EXPECT_EQ(engine_take_errors(), "");
}

TEST_F(Constants, DefinedOnlyOnce) {
    define("Foo", 1, 0);
    struct {
        const char* name;
        uint32_t flags;
        const char* error;
    } cases[] = {
        {"FOO", 0, "Constant foo already defined\n"},
        {"__COMPILER_HALT_OFFSET__", 1, "Constant __COMPILER_HALT_OFFSET__ already defined\n"},
        {"TRUE", 1, "Constant TRUE already defined\n"},
        {"null", 1, "Constant null already defined\n"},
        {"False", 0, "Constant false already defined\n"},
        {"FOO", 1, ""},
    };
    for (const auto& c : cases) {
        define(c.name, 2, c.flags);
        EXPECT_EQ(engine_take_errors(), c.error) << c.name;
    }
    // The exact spelling is tried first and finds the newer constant. Foo has no exact match and
    // ends at the case-insensitive one.
    EXPECT_EQ(look_up("FOO"), 2);
    EXPECT_EQ(look_up("Foo"), 1);
}

TEST_F(Constants, OfClassesNeedAScope) {
    // The error is fatal and unwinds out of look_up, so the guard returns false. The three
    // messages pile up and are compared together.
    EXPECT_FALSE(vorn_guard([] { look_up("self::X"); }));
    EXPECT_FALSE(vorn_guard([] { look_up("Parent::X"); }));
    EXPECT_FALSE(vorn_guard([] { look_up("static::X"); }));
    EXPECT_EQ(engine_take_errors(), "Cannot access self:: when no class scope is active\n"
                                    "Cannot access parent:: when no class scope is active\n"
                                    "Cannot access static:: when no class scope is active\n");
}

TEST_F(Constants, OfClasses) {
    // LOOP and BACK refer to each other, so evaluating either can't finish. COPY uses self::OWN,
    // which stays bound to the declaring class: read through Constants_B it gives 1, not the 4
    // that Constants_B declares.
    ASSERT_EQ(vorn_eval_string("class Constants_A { const OWN = 1, COPY = self::OWN, LOOP = self::BACK, "
                               "BACK = self::LOOP; private const HIDDEN = 2; protected const KEPT = 3; }"
                               "class Constants_B extends Constants_A { const OWN = 4; }",
                               nullptr, "test"),
              SUCCESS);
    auto class_named = [](std::string_view name) {
        // The class table is keyed by lower-case names, so the lookups below use them.
        return vorn_hash_str_find_ptr<vorn_class_entry>(executor_globals.class_table, name);
    };
    vorn_class_entry *a = class_named("constants_a"), *b = class_named("constants_b");
    struct {
        const char* name;
        vorn_class_entry* scope;
        int64_t value;
        const char* error;
        uint32_t flags = 0;
    } cases[] = {
        {"Constants_A::OWN", nullptr, 1, ""},
        {"\\constants_a::COPY", nullptr, 1, ""},
        {"Constants_B::COPY", nullptr, 1, ""},
        {"Self::OWN", b, 4, ""},
        {"PARENT::OWN", b, 1, ""},
        {"parent::OWN", a, -1, "Cannot access parent:: when current class scope has no parent\n"},
        {"Constants_A::own", nullptr, -1, "Undefined class constant 'Constants_A::own'\n"},
        {"Constants_A::own", nullptr, -1, "", CLASS_FETCH_SILENT},
        {"Constants_A::HIDDEN", b, -1, "Cannot access private const Constants_A::HIDDEN\n"},
        {"Constants_A::HIDDEN", b, -1, "", CLASS_FETCH_SILENT},
        {"Constants_A::HIDDEN", a, 2, ""},
        {"Constants_A::KEPT", b, 3, ""},
        {"Constants_A::KEPT", nullptr, -1, "Cannot access protected const Constants_A::KEPT\n"},
        {"Constants_A::LOOP", nullptr, -1, "Cannot declare self-referencing constant 'self::LOOP'\n"},
    };
    for (const auto& c : cases) {
        // Keeps −1 if a fatal error unwinds before the assignment, which makes it look like an
        // absent constant.
        int64_t value = -1;
        vorn_guard([&] { value = look_up(c.name, c.flags, c.scope); });
        EXPECT_EQ(value, c.value) << c.name;
        EXPECT_EQ(engine_take_errors(), c.error) << c.name;
    }
    // The fatal errors caught above mark the shutdown as unclean; the mark must not carry over
    // into later tests.
    compiler_globals.unclean_shutdown = false;
}
