#include <gtest/gtest.h>

#include "class_builder.h"

namespace {

void nothing(vorn_execute_data*, vval*) {}

// "Class::method", or the magic method that takes the call, or the error.
std::string describe(vorn_function* function) {
    if (!function) return "none";
    std::string text = std::string(vorn_view(function->common.scope->name)) + "::";
    if (!function->has(VORN_FN_TRAMPOLINE)) return text + function->common.name->bytes;
    text += function->has(VORN_FN_STATIC) ? "__callStatic" : "__call";
    vorn_string_release(function->common.name);
    if (function == &executor_globals.trampoline) function->common.name = nullptr;
    else _efree(function);
    return text;
}

template <class Find> std::string find_as(vorn_class_entry* scope, Find find) {
    inside code(scope);
    compiler_globals.in_compilation = true; // so that what would be thrown is reported
    std::string found, error = error_of([&] { found = describe(find()); });
    compiler_globals.in_compilation = false;
    return error.empty() ? found : error;
}

} // namespace

TEST(Methods, ANameMeansWhatTheCallingClassMayCall) {
    test_class base("Base"), child("Child"), magic("Magic"), stranger("Stranger");
    base.does("open", nothing).does("shared", nothing, VORN_FN_PROTECTED).does("own", nothing, VORN_FN_PRIVATE);
    child.does("own", nothing).does("secret", nothing, VORN_FN_PRIVATE);
    magic.does("__call", nothing).does("__callStatic", nothing, VORN_FN_PUBLIC | VORN_FN_STATIC);
    vorn_do_inheritance(child, base);
    vorn_do_inheritance(magic, base);

    const struct {
        vorn_class_entry *scope, *ce;
        const char *name, *by_object, *by_class;
    } cases[] = {
        {nullptr, child, "OPEN", "Base::open", "Base::open"},
        {nullptr, child, "missing", "none", "none"},
        {nullptr, child, "shared", "Call to protected method Base::shared() from context ''",
         "Call to protected method Base::shared() from context ''"},
        {stranger, child, "shared", "Call to protected method Base::shared() from context 'Stranger'",
         "Call to protected method Base::shared() from context 'Stranger'"},
        {child, child, "shared", "Base::shared", "Base::shared"},
        {nullptr, child, "own", "Child::own", "Child::own"},
        {base, child, "own", "Base::own", "Child::own"}, // objects: the class's own private method wins
        {nullptr, child, "secret", "Call to private method Child::secret() from context ''",
         "Call to private method Child::secret() from context ''"},
        {child, child, "secret", "Child::secret", "Child::secret"},
        {nullptr, magic, "missing", "Magic::__call", "Magic::__callStatic"},
        {nullptr, magic, "own", "Magic::__call", "Magic::__callStatic"},
        {base, magic, "own", "Base::own", "Base::own"},
    };
    for (const auto& t : cases) {
        test_object object(t.ce);
        vorn_string* name = vorn_string_init(std::string_view(t.name));
        EXPECT_EQ(find_as(t.scope, [&] { return vorn_std_get_method(&object.obj, name, nullptr); }), t.by_object);
        EXPECT_EQ(find_as(t.scope, [&] { return vorn_std_get_static_method(t.ce, name, nullptr); }), t.by_class);
        vorn_string_release(name);
    }
}

TEST(Methods, AStaticCallInsideAnObjectGoesToItsCall) {
    test_class base("Base"), child("Child");
    base.does("__callStatic", nothing, VORN_FN_PUBLIC | VORN_FN_STATIC).does("__call", nothing);
    child.does("__call", nothing);
    vorn_do_inheritance(child, base);
    test_object object(child);
    inside code(child);
    code.frame.This = object;
    vorn_string* name = vorn_string_init(std::string_view("missing"));
    EXPECT_EQ(describe(vorn_std_get_static_method(base, name, nullptr)), "Child::__call");
    code.frame.This.set_undef();
    code.frame.This.ptr = nullptr;
    EXPECT_EQ(describe(vorn_std_get_static_method(base, name, nullptr)), "Base::__callStatic");
    vorn_string_release(name);
}

TEST(Methods, TheMagicMethodGetsTheNameUpToANulAndTheArguments) {
    static std::string heard;
    test_class magic("Magic");
    magic.does("__call", [](vorn_execute_data* frame, vval* result) {
        heard = show(frame->arg(1)) + " " + show(frame->arg(2));
        result->set_long(9);
    });
    test_object object(magic);
    vorn_string* name = vorn_string_init(std::string_view("Do\0that", 7));
    vval arguments[] = {test_value(1), test_value(2)}, result;
    vorn_function *first = vorn_std_get_method(&object.obj, name, nullptr),
                  *second = vorn_std_get_method(&object.obj, name, nullptr); // while the first is still under way
    for (vorn_function* method : {second, first}) {
        heard.clear();
        vorn_call_known_method(method, object.obj, &result, 2, arguments);
        EXPECT_EQ(heard, "'Do' [0=>1, 1=>2]");
        EXPECT_EQ(show(&result), "9");
    }
    EXPECT_EQ(executor_globals.trampoline.common.name, nullptr);
    vorn_string_release(name);
}

TEST(Methods, ConstructorsAreForThoseWhoMayCallThem) {
    test_class open("Open"), shared("Shared"), own("Own"), child("Child");
    open.does("__construct", nothing);
    shared.does("__construct", nothing, VORN_FN_PROTECTED);
    own.does("__construct", nothing, VORN_FN_PRIVATE);
    vorn_do_inheritance(child, shared);
    const struct {
        vorn_class_entry *scope, *ce;
        const char* expected;
    } cases[] = {
        {nullptr, open, "Open::__construct"},
        {nullptr, own, "Call to private Own::__construct() from invalid context"},
        {open, own, "Call to private Own::__construct() from context 'Open'"},
        {own, own, "Own::__construct"},
        {nullptr, child, "Call to protected Shared::__construct() from invalid context"},
        {shared, child, "Shared::__construct"},
    };
    for (const auto& t : cases) {
        test_object object(t.ce);
        EXPECT_EQ(find_as(t.scope, [&] { return vorn_std_get_constructor(object.obj); }), t.expected);
    }
}

TEST(StaticMembers, AreSharedUntilRedeclared) {
    test_class base("Base"), child("Child"), own("Own");
    base.has("count", 1, VORN_FN_PUBLIC | VORN_FN_STATIC).has("key", 5, VORN_FN_PRIVATE | VORN_FN_STATIC).has("x", 0);
    own.has("count", 10, VORN_FN_PUBLIC | VORN_FN_STATIC);
    vorn_do_inheritance(child, base);
    vorn_do_inheritance(own, base);
    auto find = [](vorn_class_entry* ce, std::string_view text, bool silent = false) {
        vorn_string* name = vorn_string_init(text);
        vval* cell = vorn_std_get_static_property(ce, name, silent);
        vorn_string_release(name);
        return cell;
    };
    EXPECT_EQ(find(child, "count"), find(base, "count"));
    EXPECT_EQ(show(find(own, "count")), "10");
    EXPECT_EQ(error_of([&] { find(base, "missing"); }), "Access to undeclared static property: Base::$missing");
    EXPECT_EQ(error_of([&] { find(base, "x"); }), "Access to undeclared static property: Base::$x");
    EXPECT_EQ(error_of([&] { find(base, "key"); }), "Cannot access private property Base::$key");
    EXPECT_EQ(find(base, "key", true), nullptr);
}

TEST(StandardHandlers, ObjectsOfAClassAreComparedPropertyByProperty) {
    test_class point("Point"), other("Other");
    point.has("x", 1).has("next", {});
    test_object a(point), b(point), c(other);
    EXPECT_EQ(vorn_std_compare_objects(&a, &b), 0);
    EXPECT_EQ(vorn_std_compare_objects(&a, &c), 1);
    b.obj->slots()[0].num = 2;
    EXPECT_EQ(vorn_std_compare_objects(&a, &b), -1);
    EXPECT_EQ(vorn_std_compare_objects(&b, &a), 1);
    rebuild_object_properties(b.obj);
    EXPECT_EQ(vorn_std_compare_objects(&a, &b), -1);

    b.obj->slots()[0].num = 1;
    vval_copy(&a.obj->slots()[1], &a);
    vval_copy(&b.obj->slots()[1], &b);
    EXPECT_EQ(error_of([&] { vorn_std_compare_objects(&a, &b); }), "Nesting level too deep - recursive dependency?");
    for (vval* object : {static_cast<vval*>(&a), static_cast<vval*>(&b)}) {
        object->obj->gc.type_word &= ~GC_FLAG_PROTECTED;
        vval_release(&object->obj->slots()[1]);
        object->obj->slots()[1].set_null();
    }
}

TEST(StandardHandlers, ConversionToStringAsksTheObject) {
    test_class plain("Plain"), text("Text"), wrong("Wrong");
    text.does("__toString", [](vorn_execute_data*, vval* result) { result->set_string(vorn_string_init("hello", 5)); });
    wrong.does("__toString", [](vorn_execute_data*, vval* result) { result->set_long(5); });
    test_object p(plain), t(text), w(wrong);
    vval result;
    EXPECT_EQ(vorn_std_cast_object_tostring(&p, &result, VVAL_STRING), FAILURE);
    EXPECT_EQ(vorn_std_cast_object_tostring(&t, &result, VVAL_STRING), SUCCESS);
    EXPECT_EQ(show(&result), "'hello'");
    vval_release(&result);
    EXPECT_EQ(error_of([&] { vorn_std_cast_object_tostring(&w, &result, VVAL_STRING); }),
              "Method Wrong::__toString() must return a string value");
    EXPECT_EQ(error_of([&] { vorn_std_cast_object_tostring(&p, &result, VVAL_LONG); }),
              "Object of class Plain could not be converted to int");
}
