#include <gtest/gtest.h>

#include "code.h"
#include "source.h"

namespace {

struct declaration {
    const char* name; // as its key: lower case, with the namespace
    uint32_t kind;
};

// Compiles the use statements of the source in the namespace, then asks; an error's text if there is one.
template <class Ask>
std::string in_file(const char* current_namespace, std::string_view source, Ask ask, declaration declared = {}) {
    code_under_test code;
    vorn_file_context outer;
    vorn_enter_file_context(&outer);
    if (*current_namespace)
        compiler_globals.file_context.current_namespace = vorn_string_init(current_namespace, false);
    if (declared.name) {
        vorn_string* name = vorn_string_init(declared.name, false);
        vorn_register_seen_symbol(name, declared.kind);
        vorn_string_release(name);
    }
    auto compile = [](vorn_ast* tree, void*) {
        vorn_ast_list* statements = vorn_ast_as_list(tree);
        for (uint32_t i = 0; i < statements->children; ++i)
            (statements->child[i]->kind == VORN_AST_GROUP_USE ? vorn_gen_group_use
                                                              : vorn_gen_use)(statements->child[i]);
    };
    std::string answer;
    std::string error = fatal_error([&] {
        with_tree(source, VORN_SCAN_CODE, compile, nullptr);
        answer = ask();
    });
    vorn_leave_file_context(&outer);
    return error == "none" ? answer : error;
}

std::string take(vorn_string* name) {
    std::string text(vorn_view(name));
    vorn_string_release(name);
    return text;
}

std::string class_name(const char* current_namespace, const char* source, const char* name,
                       uint16_t form = NAME_PLAIN) {
    return in_file(current_namespace, source, [&] {
        vorn_string* text = vorn_string_init(name, false);
        std::string full = take(vorn_qualify_class_name(text, form));
        vorn_string_release(text);
        return full;
    });
}

// With "!" in front when nothing is looked up in the global namespace.
std::string symbol(bool is_function, const char* current_namespace, const char* source, const char* name) {
    return in_file(current_namespace, source, [&] {
        vorn_string* text = vorn_string_init(name, false);
        bool fully_qualified;
        vorn_string* full =
            (is_function ? vorn_qualify_function_name : vorn_qualify_constant_name)(text, NAME_PLAIN, &fully_qualified);
        vorn_string_release(text);
        return (fully_qualified ? "!" : "") + take(full);
    });
}

std::string use(const char* current_namespace, const char* source, declaration declared = {}) {
    return in_file(
        current_namespace, source, [] { return std::string("fine"); }, declared);
}

} // namespace

TEST(Names, OfClasses) {
    EXPECT_EQ(class_name("", "", "Foo"), "Foo");
    EXPECT_EQ(class_name("A", "", "Foo"), "A\\Foo");
    EXPECT_EQ(class_name("A", "use B\\C;", "c"), "B\\C");
    EXPECT_EQ(class_name("A", "use B\\C;", "C\\D"), "B\\C\\D");
    EXPECT_EQ(class_name("A", "use B\\C as D;", "D\\E\\F"), "B\\C\\E\\F");
    EXPECT_EQ(class_name("A", "use B\\C;", "C", NAME_RELATIVE), "A\\C");
    EXPECT_EQ(class_name("A", "use B\\C;", "C", NAME_FULLY_QUALIFIED), "C");
    EXPECT_EQ(class_name("A", "use B\\{C, D\\E};", "E"), "B\\D\\E");
    EXPECT_EQ(class_name("A", "", "self", NAME_FULLY_QUALIFIED), "'\\self' is an invalid class name");
}

TEST(Names, OfFunctionsAndConstants) {
    EXPECT_EQ(symbol(true, "", "", "foo"), "foo");
    EXPECT_EQ(symbol(true, "N", "", "foo"), "N\\foo");
    EXPECT_EQ(symbol(true, "N", "", "a\\foo"), "!N\\a\\foo");
    EXPECT_EQ(symbol(true, "N", "use function A\\foo;", "FOO"), "!A\\foo");
    EXPECT_EQ(symbol(true, "N", "use A\\B;", "b\\foo"), "!A\\B\\foo");
    EXPECT_EQ(symbol(false, "N", "use const A\\X;", "X"), "!A\\X");
    EXPECT_EQ(symbol(false, "N", "use const A\\X;", "x"), "N\\x");
    EXPECT_EQ(symbol(false, "N", "use A\\{function foo, const X};", "X"), "!A\\X");
    EXPECT_EQ(symbol(false, "N", "", "\\X"), "!X");
}

TEST(Names, ImportsMustNotClash) {
    EXPECT_EQ(use("", "use A\\B; use function A\\B; use const A\\B;"), "fine");
    EXPECT_EQ(use("", "use A\\B; use C\\b;"), "Cannot use C\\b as b because the name is already in use");
    EXPECT_EQ(use("", "use function A\\f, B\\F;"), "Cannot use function B\\F as F because the name is already in use");
    EXPECT_EQ(use("", "use const A\\X, B\\x;"), "fine");
    EXPECT_EQ(use("", "use Foo\\Int;"), "Cannot use Foo\\Int as Int because 'Int' is a special class name");
    EXPECT_EQ(use("", "use strict;"), "You seem to be trying to use a different language...");
    EXPECT_EQ(use("N", "use strict;"), "fine");
    EXPECT_EQ(use("N", "use M\\X;", {"n\\x", SYMBOL_CLASS}), "Cannot use M\\X as X because the name is already in use");
    EXPECT_EQ(use("N", "use N\\X;", {"n\\x", SYMBOL_CLASS}), "fine");
    EXPECT_EQ(use("N", "use M\\X;", {"n\\x", SYMBOL_FUNCTION}), "fine");
    engine_last_error.clear();
    in_file("", "use Single;", [] {
        EXPECT_EQ(engine_last_error, "The use statement with non-compound name 'Single' has no effect");
        return std::string();
    });
}

TEST(Names, SomeClassNamesAreTaken) {
    auto is_reserved = [](const char* name) {
        vorn_string* text = vorn_string_init(name, false);
        bool reserved = vorn_class_name_is_reserved(text);
        vorn_string_release(text);
        return reserved;
    };
    for (const char* name : {"string", "MyNs\\String", "SELF", "a\\b\\object"}) EXPECT_TRUE(is_reserved(name)) << name;
    for (const char* name : {"Strings", "String\\Foo", "array", "", "a\\"}) EXPECT_FALSE(is_reserved(name)) << name;
}

TEST(Names, OfTheClassAroundNeedOne) {
    code_under_test t;
    EXPECT_EQ(fatal_error([] { vorn_check_class_fetch_in_scope(CLASS_FETCH_SELF); }), "none"); // found at run time
    t.code.name = vorn_string_init("f", false);
    EXPECT_EQ(fatal_error([] { vorn_check_class_fetch_in_scope(CLASS_FETCH_SELF); }),
              "Cannot use \"self\" when no class scope is active");
    t.code.fn_flags = VORN_FN_CLOSURE;
    EXPECT_EQ(fatal_error([] { vorn_check_class_fetch_in_scope(CLASS_FETCH_STATIC); }), "none");
}
