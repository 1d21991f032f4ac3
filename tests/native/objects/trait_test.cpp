/*
 * Builds classes and traits by hand, composes them and compares the message that comes out, where
 * an empty one means success. The order is that of a class declaration: inherit from the parent if
 * there is one, add each trait with vorn_do_implement_trait, then let vorn_do_bind_traits apply
 * the rules and merge methods and properties. Rules name their traits as text, so tests with rules
 * also enter the traits in the global class table through `declared`. Most tests are tables of
 * cases that run against new classes.
 */
#include <gtest/gtest.h>

#include "class_builder.h"

namespace {

constexpr uint32_t PUBLIC = VORN_FN_PUBLIC, PROTECTED = VORN_FN_PROTECTED, PRIVATE = VORN_FN_PRIVATE,
                   ABSTRACT = VORN_FN_ABSTRACT, STATIC = VORN_FN_STATIC;

// Traits are found by name, as long as this lives.
struct declared {
    vorn_string* key;
    // The key is the lower-case name, whatever the spelling in the rules. Declare this after the
    // class itself: locals go in reverse order, so the entry leaves the table before the class it
    // points to.
    explicit declared(vorn_class_entry* ce) : key(vorn_string_tolower(ce->name)) {
        vorn_hash_update_ptr(executor_globals.class_table, key, ce);
    }
    ~declared() {
        vorn_hash_del(executor_globals.class_table, key);
        vorn_string_release(key);
    }
};

// Null stays null, because a rule without a trait or an alias means something else than one with
// an empty name.
vorn_string* text(const char* bytes) { return bytes ? vorn_string_init(std::string_view(bytes)) : nullptr; }

// [trait::]method as [modifiers] [alias]
struct alias_rule {
    // Without a trait the rule looks for the method in the traits the class uses. Without an alias
    // it changes the method itself, and modifiers of 0 leave the visibility as it was.
    const char *trait, *method;
    uint32_t modifiers;
    const char* alias;
};
// trait::method insteadof excluded ...
struct precedence_rule {
    const char *trait, *method;
    std::vector<const char*> excluded;
};

// Puts the rules where vorn_do_bind_traits looks for them, so it has to run before that call. The
// strings and blocks made here are handed to the class.
void add_rules(vorn_class_entry* ce, const std::vector<alias_rule>& aliases,
               const std::vector<precedence_rule>& precedences) {
    if (!aliases.empty()) {
        // One entry more than there are rules: the zeroed last one is the null that ends the list.
        // The precedence list is built the same way.
        ce->trait_aliases = static_cast<vorn_trait_alias**>(_ecalloc(aliases.size() + 1, sizeof(void*)));
        for (size_t i = 0; i < aliases.size(); ++i) {
            const alias_rule& a = aliases[i];
            ce->trait_aliases[i] = emalloc<vorn_trait_alias>();
            *ce->trait_aliases[i] = {{text(a.method), text(a.trait)}, text(a.alias), a.modifiers};
        }
    }
    if (precedences.empty()) return;
    ce->trait_precedences = static_cast<vorn_trait_precedence**>(_ecalloc(precedences.size() + 1, sizeof(void*)));
    for (size_t i = 0; i < precedences.size(); ++i) {
        const precedence_rule& p = precedences[i];
        // The excluded names lie at the end of the struct in the same block, one pointer for each,
        // so two names need room for two pointers more.
        size_t size = sizeof(vorn_trait_precedence) + p.excluded.size() * sizeof(vorn_string*);
        auto* rule = ce->trait_precedences[i] = static_cast<vorn_trait_precedence*>(_emalloc(size));
        rule->trait_method = {text(p.method), text(p.trait)};
        rule->num_excludes = p.excluded.size();
        for (size_t k = 0; k < p.excluded.size(); ++k) rule->exclude_class_names[k] = text(p.excluded[k]);
    }
}

// The function table is keyed by lower-case names, so a method declared as "M" has to be asked for
// as "m".
std::string visibility(vorn_class_entry* ce, const char* method) {
    auto* function = vorn_hash_str_find_ptr<vorn_function>(&ce->function_table, method);
    return function ? vorn_visibility_name(function->common.fn_flags) : "none";
}

} // namespace

TEST(Traits, RulesThatDontFitTheirTraits) {
    test_class first("First", VORN_CLASS_TRAIT), second("Second", VORN_CLASS_TRAIT), other("Other", VORN_CLASS_TRAIT),
        plain("Plain");
    // Both traits have m, so composing them without any rule is already a collision. "only" is in
    // one of them and can be renamed without trouble.
    first.declares("m").declares("only");
    second.declares("m");
    // All four can be found by name, but User gets only First and Second. That tells three
    // failures apart: Missing isn't found, Other is found but not used, and Plain is no trait at
    // all.
    declared a(first), b(second), c(other), d(plain);
    // The alias cases that name no trait also settle m in favour of First, which takes the
    // collision out of the way of the message they are after. "M" in a rule finds m, and the
    // message repeats it as the rule spells it.
    const struct {
        std::vector<alias_rule> aliases;
        std::vector<precedence_rule> precedences;
        const char* expected;
    } cases[] = {
        {{}, {}, "Trait method m has not been applied, because there are collisions with other trait methods on User"},
        {{}, {{"First", "m", {"Second"}}}, ""},
        {{}, {{"Missing", "m", {"Second"}}}, "Could not find trait Missing"},
        {{}, {{"Other", "m", {"Second"}}}, "Required Trait Other wasn't added to User"},
        {{},
         {{"First", "m", {"Plain"}}},
         "Class Plain is not a trait, Only traits may be used in 'as' and 'insteadof' statements"},
        {{}, {{"First", "x", {"Second"}}}, "A precedence rule was defined for First::x but this method does not exist"},
        {{},
         {{"First", "M", {"Second", "Second"}}},
         "Failed to evaluate a trait precedence (M). Method of trait Second was defined to be excluded multiple times"},
        {{},
         {{"First", "m", {"First"}}},
         "Inconsistent insteadof definition. The method m is to be used from First, but First is also on the exclude "
         "list"},
        {{{"First", "x", 0, "y"}}, {}, "An alias was defined for First::x but this method does not exist"},
        {{{nullptr, "x", 0, "y"}},
         {{"First", "m", {"Second"}}},
         "An alias (y) was defined for method x(), but this method does not exist"},
        {{{nullptr, "x", PROTECTED, nullptr}},
         {{"First", "m", {"Second"}}},
         "The modifiers of the trait method x() are changed, but this method does not exist. Error"},
        {{{nullptr, "only", 0, "renamed"}, {nullptr, "renamed", PRIVATE, nullptr}},
         {{"First", "m", {"Second"}}},
         "The modifiers for the trait alias renamed() need to be changed in the same statement in which the alias is "
         "defined. Error"},
    };
    for (const auto& t : cases) {
        // New for each case, since rules and bound methods stay with the class. The traits serve
        // all cases, because binding works on copies of their methods.
        test_class user("User");
        add_rules(user, t.aliases, t.precedences);
        vorn_do_implement_trait(user, first);
        vorn_do_implement_trait(user, second);
        EXPECT_EQ(error_of([&] { vorn_do_bind_traits(user); }), t.expected);
    }
}

TEST(Traits, AnAliasIsOneMoreMethodAndAModifierChangesTheMethodItself) {
    test_class trait("Feature", VORN_CLASS_TRAIT), user("User");
    trait.declares("M").declares("n").declares("__get");
    declared here(trait);
    // The first rule adds a protected copy and leaves m public. The second has no alias, so User's
    // own n becomes private while the trait's stays public. Both spell the method in another case
    // than its declaration.
    add_rules(user, {{"Feature", "m", PROTECTED, "Copy"}, {nullptr, "N", PRIVATE, nullptr}}, {});
    vorn_do_implement_trait(user, trait);
    EXPECT_EQ(error_of([&] { vorn_do_bind_traits(user); }), "");
    EXPECT_EQ(visibility(user, "m"), "public");
    EXPECT_EQ(visibility(user, "copy"), "protected");
    EXPECT_EQ(visibility(user, "n"), "private");
    EXPECT_EQ(visibility(trait, "n"), "public");
    EXPECT_EQ(vorn_hash_str_find_ptr<vorn_function>(&user.ce->function_table, "copy")->common.scope, user);
    // The second rule came without a trait; binding has filled in the one where it found the
    // method.
    EXPECT_EQ(std::string(user.ce->trait_aliases[1]->trait_method.class_name->bytes), "Feature");
    // A getter that comes from a trait must be registered like one of the class's own, together
    // with the guards that keep it from being asked about what it reads itself.
    EXPECT_TRUE(user.ce->magic_get && user.ce->has(VORN_CLASS_USES_GUARDS));
}

// Who wins under one name: the class, then its traits, then its parent. Abstract methods only ask for something.
TEST(Traits, MethodsMeetUnderOneName) {
    // A method that requires $a can't stand in for one without parameters, since callers of the
    // latter pass nothing. The other way round is fine.
    test_signature none, one{{{"a"}}, 1};
    struct side {
        const char* from; // null: doesn't have the method
        // Only a reference, so the signatures have to outlive the table of cases.
        const test_signature& signature;
        uint32_t flags;
    };
    const side absent{nullptr, none, 0};
    // An abstract method binds whoever provides the body, so a mismatch there "must" be mended,
    // while overriding an ordinary method of the parent merely "should" fit. User's own m hides
    // those of its traits, yet in the third case the abstract one of Second is still held against
    // First's.
    const struct {
        side parent, own, first, second;
        const char* expected;
    } cases[] = {
        {absent, {"own", none, PUBLIC}, {"a", one, PUBLIC}, absent, ""},
        {absent, {"own", none, PUBLIC}, {"a", one, PUBLIC}, {"b", none, PUBLIC}, ""},
        {absent,
         {"own", none, PUBLIC},
         {"a", one, PUBLIC},
         {"b", none, PUBLIC | ABSTRACT},
         "Declaration of First::m($a) must be compatible with Second::m()"},
        {absent, absent, {"a", none, PUBLIC | ABSTRACT}, {"b", none, PUBLIC}, ""},
        {absent,
         absent,
         {"a", none, PUBLIC | ABSTRACT},
         {"b", one, PUBLIC},
         "Declaration of Second::m($a) must be compatible with First::m()"},
        {absent,
         absent,
         {"a", one, PUBLIC},
         {"b", none, PUBLIC | ABSTRACT},
         "Declaration of First::m($a) must be compatible with Second::m()"},
        {{"p", none, PUBLIC}, absent, {"a", none, PUBLIC}, absent, ""},
        {{"p", none, PUBLIC},
         absent,
         {"a", one, PUBLIC},
         absent,
         "Declaration of First::m($a) should be compatible with Base::m()"},
        {{"p", none, PUBLIC | STATIC},
         absent,
         {"a", none, PUBLIC},
         absent,
         "Cannot make static method Base::m() non static in class First"},
        {{"p", one, PUBLIC},
         absent,
         {"a", none, PUBLIC | ABSTRACT},
         absent,
         "Declaration of Base::m($a) must be compatible with First::m()"},
        {absent,
         absent,
         {"a", none, PUBLIC | ABSTRACT},
         absent,
         "Class User contains 1 abstract method and must therefore be declared abstract or implement the remaining "
         "methods (User::m)"},
    };
    for (const auto& t : cases) {
        test_class base("Base"), user("User"), first("First", VORN_CLASS_TRAIT), second("Second", VORN_CLASS_TRAIT);
        // `from` is just tested for null; the letters in the table are labels and never become
        // names.
        auto give = [](test_class& ce, const side& side) {
            if (side.from) ce.declares("m", side.signature, side.flags);
        };
        give(base, t.parent);
        give(user, t.own);
        give(first, t.first);
        give(second, t.second);
        // Marks the class before the parent is taken over, so the inheritance step already finds
        // it as one that uses traits.
        user.ce->ce_flags |= VORN_CLASS_USES_TRAITS;
        std::string error = error_of([&] {
            vorn_do_inheritance(user, base);
            vorn_do_implement_trait(user, first);
            vorn_do_implement_trait(user, second);
            vorn_do_bind_traits(user);
        });
        EXPECT_EQ(error, t.expected);
    }
}

TEST(Traits, PropertiesMustAgree) {
    // Values are compared with their type, so the number 1 and the string "1" differ. Visibility
    // has to be the same, and either both are static or neither is.
    const struct {
        test_value own, trait;
        uint32_t own_flags, trait_flags;
        bool fits;
    } cases[] = {
        {1, 1, PUBLIC, PUBLIC, true},
        {1, 2, PUBLIC, PUBLIC, false},
        {1, "1", PUBLIC, PUBLIC, false},
        {1, 1, PUBLIC, PROTECTED, false},
        {1, 1, PUBLIC | STATIC, PUBLIC | STATIC, true},
        {1, 1, PUBLIC | STATIC, PUBLIC, false},
    };
    for (const auto& t : cases) {
        test_class user("User"), trait("Feature", VORN_CLASS_TRAIT);
        user.has("x", t.own, t.own_flags);
        trait.has("x", t.trait, t.trait_flags);
        vorn_do_implement_trait(user, trait);
        EXPECT_EQ(error_of([&] { vorn_do_bind_traits(user); }),
                  t.fits ? ""
                         : "User and Feature define the same property ($x) in the composition of User. However, the "
                           "definition differs and is considered incompatible. Class was composed");
    }
}

TEST(Traits, APropertyComesWithItsDefaultEvenBesideAHiddenOne) {
    test_class base("Base"), user("User"), trait("Feature", VORN_CLASS_TRAIT);
    base.has("x", 1, PRIVATE);
    trait.has("x", "mine", PROTECTED);
    user.ce->ce_flags |= VORN_CLASS_USES_TRAITS;
    vorn_do_inheritance(user, base);
    vorn_do_implement_trait(user, trait);
    EXPECT_EQ(error_of([&] { vorn_do_bind_traits(user); }), "");
    // Base's private x keeps slot 0 and its 1, as Base's methods still use it. The trait's
    // property can't take over that cell and gets slot 1.
    EXPECT_EQ(show(&user.ce->default_properties_table[0]), "1");
    EXPECT_EQ(show(&user.ce->default_properties_table[1]), "'mine'");
    auto* info = vorn_hash_str_find_ptr<vorn_property_info>(&user.ce->properties_info, "x");
    // The extra flag records that an ancestor has a private property of this name, so a lookup
    // from Base's code has to go to the other cell.
    EXPECT_EQ(info->flags, PROTECTED | VORN_FN_SHADOWS_PRIVATE);
}
