// Functions and classes that native code registers.
#include "Vorn/runtime/vorn_api.h"

#include <gtest/gtest.h>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

// Stands in as the body in these tables. The tests read what registration records about a function
// and never call it.
void fn_nothing(vorn_execute_data*, vval*) {}

// Keys in the function table are in lower case, so Test_Typed has to be asked for as test_typed.
// The result is null when there is no such entry, which the tests use to see that a function is
// gone.
vorn_function* find_function(std::string_view name) {
    return vorn_hash_str_find_ptr<vorn_function>(compiler_globals.function_table, name);
}

// Classes made by a test go with it.
struct Registration : testing::Test {
    // The template lives only for this call. Tests go on with the pointer that the registration
    // function returns, which is the one found in the class table.
    vorn_class_entry* make(const vorn_function_entry* methods, const char* name = "Space\\Thing",
                           vorn_class_entry* (*registration)(vorn_class_entry*) = vorn_register_internal_class) {
        vorn_class_entry ce = vorn_class_template(name, methods);
        return registration(&ce);
    }
    // Taking the errors also empties them, so a test compares only the messages it caused itself.
    void SetUp() override { engine_take_errors(); }
    // The key is the class name in lower case, 11 bytes long. Tests that register no class come
    // through here as well, so the entry may be absent.
    void TearDown() override { vorn_hash_str_del(compiler_globals.class_table, "space\\thing", 11); }
};

} // namespace

// The signature is written as text, and registration has to yield flags, counts and argument
// records that agree with it: "=" makes an argument optional, "&" passes it by reference, "..."
// takes the rest and the part after the colon is the return type.
TEST_F(Registration, DescribesAFunction) {
    const vorn_function_entry table[] = {
        function<"Test_Typed(?Traversable $it, Some\\Name $name=, &...$rest): ?array">(fn_nothing),
        function<"test_plain($a, $b)">(fn_nothing), function_table_end};
    // With null for both pointers the functions land in the compiler's global table, where the
    // lookups below find them.
    ASSERT_EQ(vorn_register_functions(nullptr, table, nullptr, MODULE_PERSISTENT), SUCCESS);
    vorn_function* typed = find_function("test_typed");
    ASSERT_TRUE(typed);
    // Only the key is in lower case; the name keeps the spelling of the declaration.
    EXPECT_STREQ(typed->common.name->bytes, "Test_Typed");
    EXPECT_EQ(typed->common.fn_flags,
              VORN_FN_PUBLIC | VORN_FN_VARIADIC | VORN_FN_HAS_TYPE_HINTS | VORN_FN_HAS_RETURN_TYPE);
    // $it and $name count, the variadic $rest does not. Of these two $name has a "=", which leaves
    // one required argument.
    EXPECT_EQ(typed->common.arg_count, 2u);
    EXPECT_EQ(typed->common.required_arg_count, 1u);
    EXPECT_EQ(vorn_arg_mode(typed, 1), SEND_BY_VALUE);
    // Arguments are numbered from 1, so 3 is $rest. Number 30 is far behind the last declared one
    // and still takes its mode from $rest.
    EXPECT_EQ(vorn_arg_mode(typed, 3), SEND_BY_REFERENCE);
    EXPECT_EQ(vorn_arg_mode(typed, 30), SEND_BY_REFERENCE);
    const vorn_arg_info* info = typed->common.arg_info;
    // The record just before the first argument describes the return value, so arg_info points one
    // element into its array and index -1 is valid.
    EXPECT_EQ(info[-1].type.code(), VVAL_ARRAY);
    EXPECT_STREQ(info[0].type.class_name()->bytes, "Traversable");
    EXPECT_TRUE(info[0].type.allows_null());
    EXPECT_STREQ(info[1].type.class_name()->bytes, "Some\\Name");
    EXPECT_FALSE(info[1].type.allows_null());
    // Nothing is copied for a signature without types: the function points into the table itself,
    // past the return record. The table must therefore live until the functions are unregistered.
    EXPECT_EQ(find_function("test_plain")->common.arg_info, &table[1].arg_info[1]); // the module's own table

    // -1 stands for no count; the table is then followed up to function_table_end, and both
    // functions go.
    vorn_unregister_functions(table, -1, nullptr);
    EXPECT_FALSE(find_function("test_typed"));
    EXPECT_FALSE(find_function("test_plain"));
    EXPECT_EQ(engine_take_errors(), "");
}

// A duplicate does not end the run at once: both clashes are reported, then the call fails and
// takes back what it had added.
TEST_F(Registration, DuplicatesLeaveNothingBehind) {
    const vorn_function_entry first[] = {function<"taken()">(fn_nothing), function_table_end};
    // Case does not matter for a clash. Taken collides with the function from the first table,
    // FRESH with fresh from this same table.
    const vorn_function_entry second[] = {
        function<"fresh()">(fn_nothing),
        function<"Taken(?Traversable $it, Some\\Name $name=, &...$rest): ?array">(fn_nothing),
        function<"other()">(fn_nothing), function<"FRESH()">(fn_nothing), function_table_end};
    ASSERT_EQ(vorn_register_functions(nullptr, first, nullptr, MODULE_PERSISTENT), SUCCESS);
    EXPECT_EQ(vorn_register_functions(nullptr, second, nullptr, MODULE_PERSISTENT), FAILURE);
    EXPECT_EQ(engine_take_errors(), "Function registration failed - duplicate name - Taken\n"
                                    "Function registration failed - duplicate name - FRESH\n");
    // This one had been entered before the first clash, so its absence shows the removal.
    EXPECT_FALSE(find_function("fresh"));
    // The failing table names this function too, but the entry belongs to the first table and has
    // to survive the removal.
    EXPECT_TRUE(find_function("taken"));
    vorn_unregister_functions(first, -1, nullptr);
}

TEST_F(Registration, ReturnTypesThatNeedAClass) {
    // The first record of such an array is about the function as a whole: it holds the number of
    // required arguments and the return type.
    constexpr vorn_arg_info returns_self[] = {{{.required_count = 0}, {.native_class = "?Self"}, 0, 0}};
    const vorn_function_entry table[] = {{"f", fn_nothing, returns_self, 0, 0}, function_table_end};
    // The error is fatal and leaves registration by a bailout. The guard catches it and returns
    // false, so that the test can go on to read the message.
    EXPECT_FALSE(vorn_guard([&] { vorn_register_functions(nullptr, table, nullptr, MODULE_PERSISTENT); }));
    EXPECT_EQ(engine_take_errors(), "Cannot declare a return type of ?Self outside of a class scope\n");
}

TEST_F(Registration, FindsMagicMethods) {
    // thing() matches the last part of Space\Thing without regard to case and so serves as
    // constructor. __toString has VORN_FN_DEPRECATED as its only flag and passes without an access
    // level, whereas a lone VORN_FN_FINAL is refused in ReportsWhatIsWrongWithMethods.
    const vorn_function_entry methods[] = {
        function<"thing()">(fn_nothing),
        function<"__get($a)">(fn_nothing),
        function<"__callStatic($a, $b)">(fn_nothing, VORN_FN_PUBLIC | VORN_FN_STATIC),
        {"__toString", fn_nothing, nullptr, 0, VORN_FN_DEPRECATED},
        function_table_end};
    vorn_class_entry* ce = make(methods);
    EXPECT_EQ(engine_take_errors(), "");
    ASSERT_TRUE(ce->constructor);
    EXPECT_STREQ(ce->constructor->common.name->bytes, "thing");
    // The table does not ask for this flag; registration adds it to the method it picked.
    EXPECT_TRUE(ce->constructor->has(VORN_FN_CONSTRUCTOR));
    EXPECT_TRUE(ce->magic_get && ce->magic_callstatic && ce->magic_tostring);
    EXPECT_FALSE(ce->magic_set || ce->clone);
    EXPECT_TRUE(ce->has(VORN_CLASS_USES_GUARDS));
    EXPECT_EQ(vorn_hash_str_find_ptr(compiler_globals.class_table, "space\\thing"), ce);
    EXPECT_STREQ(vorn_get_object_type(ce), "class");
}

// __construct wins although Thing() comes first in the table, so the choice does not depend on the
// order.
TEST_F(Registration, ConstructorByNameGivesWay) {
    const vorn_function_entry methods[] = {function<"Thing()">(fn_nothing), function<"__construct()">(fn_nothing),
                                           function_table_end};
    EXPECT_STREQ(make(methods)->constructor->common.name->bytes, "__construct");
}

TEST_F(Registration, ReportsWhatIsWrongWithMethods) {
    constexpr uint32_t is_static = VORN_FN_PUBLIC | VORN_FN_STATIC;
    // Each case holds one method and the complete text it must cause. A method can give two
    // messages: __callstatic($a) has the wrong number of arguments and is not static either. Some
    // messages use a fixed spelling of the name, as __isset for the declared __isSet.
    struct {
        vorn_function_entry method;
        const char* errors;
    } cases[] = {
        {{"f", fn_nothing, nullptr, 0, VORN_FN_FINAL},
         "Invalid access level for Space\\Thing::f() - access must be exactly one of public, protected or private\n"},
        {function<"f()">(nullptr), "Method Space\\Thing::f() cannot be a NULL function\n"},
        {function<"f()">(nullptr, VORN_FN_PUBLIC | VORN_FN_STATIC | VORN_FN_ABSTRACT),
         "Static function Space\\Thing::f() cannot be abstract\n"},
        {function<"__construct()">(fn_nothing, is_static),
         "Constructor Space\\Thing::__construct() cannot be static\n"},
        {function<"__destruct($a)">(fn_nothing), "Destructor Space\\Thing::__destruct() cannot take arguments\n"
                                                 "Destructor Space\\Thing::__destruct() cannot take arguments\n"},
        {function<"__clone($a)">(fn_nothing), "Method Space\\Thing::__clone() cannot accept any arguments\n"},
        {function<"__clone()">(fn_nothing, is_static), "Space\\Thing::__clone() cannot be static\n"},
        {function<"__isSet($a, $b)">(fn_nothing), "Method Space\\Thing::__isset() must take exactly 1 argument\n"},
        {function<"__get(&$a)">(fn_nothing), "Method Space\\Thing::__get() cannot take arguments by reference\n"},
        {function<"__call($a)">(fn_nothing), "Method Space\\Thing::__call() must take exactly 2 arguments\n"},
        {function<"__callstatic($a)">(fn_nothing), "Method Space\\Thing::__callStatic() must take exactly 2 arguments\n"
                                                   "Method Space\\Thing::__callstatic() must be static\n"},
        {function<"__debugInfo($a)">(fn_nothing), "Method Space\\Thing::__debuginfo() cannot take arguments\n"},
        {function<"__unset($a)">(fn_nothing, is_static), "Method Space\\Thing::__unset() cannot be static\n"},
    };
    // The class name is the same in each round, and taking the errors every time keeps the cases
    // apart. The method's name is printed if a comparison fails.
    for (const auto& c : cases) {
        const vorn_function_entry methods[] = {c.method, function_table_end};
        make(methods);
        EXPECT_EQ(engine_take_errors(), c.errors) << c.method.name;
    }
}

// f() has no body and is not abstract, so the table fails at its second entry. The class itself is
// registered all the same.
TEST_F(Registration, AFailedTableLeavesTheClassWithoutMethods) {
    const vorn_function_entry methods[] = {function<"__construct()">(fn_nothing), function<"f()">(nullptr),
                                           function_table_end};
    vorn_class_entry* ce = make(methods);
    // __construct had already been entered when f() failed, and it is taken out again.
    EXPECT_EQ(ce->function_table.count, 0u);
    // A constructor left set here would point to a function that is no longer in the table.
    EXPECT_FALSE(ce->constructor);
}

TEST_F(Registration, InterfacesHaveNoBodies) {
    // A static abstract method is allowed here, while the same flags are an error in a class. The
    // fault is b(), which brings a body.
    const vorn_function_entry methods[] = {function<"a()">(nullptr, VORN_FN_PUBLIC | VORN_FN_ABSTRACT | VORN_FN_STATIC),
                                           function<"b()">(fn_nothing), function_table_end};
    vorn_class_entry* ce = make(methods, "Space\\Thing", vorn_register_internal_interface);
    EXPECT_EQ(engine_take_errors(), "Interface Space\\Thing cannot contain non abstract method b()\n");
    EXPECT_TRUE(ce->has(VORN_CLASS_INTERFACE) && ce->has(VORN_CLASS_IMPLICIT_ABSTRACT));
    EXPECT_FALSE(ce->has(VORN_CLASS_EXPLICIT_ABSTRACT));
    // One method is still there, so this error does not empty the table as the missing body does
    // in the test before.
    EXPECT_EQ(ce->function_table.count, 1u);
    EXPECT_STREQ(vorn_get_object_type(ce), "interface");
}

TEST_F(Registration, Aliases) {
    vorn_class_entry* ce = make(nullptr);
    // The leading backslash is dropped and the rest put in lower case, so the 11 bytes given here
    // become the 10-byte key other\name. The next call therefore meets a name already in use.
    EXPECT_EQ(vorn_register_class_alias_ex("\\Other\\Name", 11, ce, true), SUCCESS);
    EXPECT_EQ(vorn_register_class_alias_ex("other\\name", 10, ce, true), FAILURE);
    // One reference for the class's own name and one for the alias; the refused second attempt has
    // added none.
    EXPECT_EQ(ce->refcount, 2);
    EXPECT_EQ(vorn_hash_str_find_ptr(compiler_globals.class_table, "other\\name"), ce);
    // TearDown removes only the class's own name, so the alias has to go here.
    vorn_hash_str_del(compiler_globals.class_table, "other\\name", 10);
}

TEST_F(Registration, DisabledFunctionsAndClasses) {
    const vorn_function_entry table[] = {
        function<"dangerous(?Traversable $it, Some\\Name $name=, &...$rest): ?array">(fn_nothing), function_table_end};
    vorn_register_functions(nullptr, table, nullptr, MODULE_PERSISTENT);
    // The name must be given exactly as the key, in lower case. Class names are more lenient:
    // Space\THING is accepted further down.
    EXPECT_EQ(vorn_disable_function("Dangerous", 9), FAILURE);
    ASSERT_EQ(vorn_disable_function("dangerous", 9), SUCCESS);
    vorn_function* function = find_function("dangerous");
    // The entry stays in the table with another handler, and the counts and flags of the old
    // signature are cleared with it.
    EXPECT_EQ(function->internal.handler, vif_display_disabled_function);
    EXPECT_EQ(function->common.arg_count, 0u);
    EXPECT_FALSE(function->has(VORN_FN_VARIADIC | VORN_FN_HAS_TYPE_HINTS | VORN_FN_HAS_RETURN_TYPE));
    vorn_unregister_functions(table, -1, nullptr);

    // The same table now supplies a method, which disabling the class has to remove.
    vorn_class_entry* ce = make(table);
    EXPECT_EQ(vorn_disable_class("No\\Thing", 8), FAILURE);
    ASSERT_EQ(vorn_disable_class("Space\\THING", 11), SUCCESS);
    EXPECT_EQ(ce->function_table.count, 0u);
    EXPECT_TRUE(ce->create_object);
    EXPECT_EQ(engine_take_errors(), "");
}

TEST_F(Registration, OneValueInSeveralTables) {
    vorn_array *a = vorn_new_array(), *b = vorn_new_array();
    vval symbol;
    symbol.set_long(7);
    // Zero tables is refused. In the next call the 2 is the number of table pointers that follow,
    // and it must match them.
    EXPECT_EQ(vorn_set_hash_symbol(&symbol, "x", 1, true, 0), FAILURE);
    EXPECT_EQ(vorn_set_hash_symbol(&symbol, "x", 1, true, 2, a, b), SUCCESS);
    ASSERT_TRUE(symbol.is_reference());
    // One share each for symbol, a and b, all pointing to the same reference, so a change through
    // one is seen through the others.
    EXPECT_EQ(symbol.ref->gc.refcount, 3u);
    EXPECT_EQ(vorn_hash_str_find(a, "x")->ref, symbol.ref);
    EXPECT_EQ(vorn_hash_str_find(b, "x")->ref->val.num, 7);
    vval_release(&symbol);
    vorn_release(&a->gc);
    vorn_release(&b->gc);
}
