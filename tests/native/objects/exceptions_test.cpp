#include <gtest/gtest.h>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "tests/native/runtime/native_call.h"

namespace {

vorn_object* make_exception(const char* message, vorn_class_entry* ce = vorn_ce_exception) {
    vval exception;
    object_init_ex(&exception, ce);
    throwable_set_string(exception.obj, THROWABLE_MESSAGE, vorn_string_init(std::string_view(message)));
    return exception.obj;
}

std::string chain_of(vorn_object* exception) {
    std::string text;
    for (; exception; exception = throwable_previous(exception))
        text += throwable_value(exception, THROWABLE_MESSAGE)->str->bytes;
    return text;
}

void link(vorn_object* exception, vorn_object* previous) { // raises the count, as a thrower does
    ++previous->gc.refcount;
    vorn_exception_set_previous(exception, previous);
}

// Runs the body as a native function that a script calls.
template <class Body> void in_native_function(Body body) {
    static Body* current;
    current = &body;
    native_call call([](vorn_execute_data*, vval*) { (*current)(); });
    call({});
}

} // namespace

TEST(Exceptions, AChainTakesInWhatItDoesNotHave) {
    vorn_object *a = make_exception("a"), *b = make_exception("b"), *c = make_exception("c"), *d = make_exception("d");
    link(a, b);
    link(c, d);
    link(a, c);
    EXPECT_EQ(chain_of(a), "abcd");
    link(a, a); // itself
    link(d, a); // leads here already
    link(a, c); // is in it
    link(b, d);
    EXPECT_EQ(chain_of(a), "abcd");
    EXPECT_EQ(a->gc.refcount, 1u);
    for (vorn_object* linked : {b, c, d}) {
        EXPECT_EQ(linked->gc.refcount, 2u);
        vorn_release(&linked->gc);
    }
    vorn_release(&a->gc);
}

TEST(Exceptions, OnePutAsideComesBackBehindALaterOne) {
    in_native_function([] {
        vorn_throw_exception(nullptr, "a", 0);
        vorn_exception_save();
        EXPECT_EQ(executor_globals.exception, nullptr);
        vorn_exception_restore();
        EXPECT_EQ(chain_of(executor_globals.exception), "a");
        vorn_exception_save();
        vorn_throw_exception(nullptr, "b", 0);
        vorn_exception_save();
        EXPECT_EQ(executor_globals.exception, nullptr);
        vorn_throw_exception(nullptr, "c", 0);
        vorn_exception_restore();
        EXPECT_EQ(chain_of(executor_globals.exception), "cba");
        vorn_exception_save();
        vorn_clear_exception();
        EXPECT_EQ(executor_globals.previous_exception, nullptr);
        vorn_exception_restore();
        EXPECT_EQ(executor_globals.exception, nullptr);
    });
}

TEST(Exceptions, NativeCodeThrowsWhatItNames) {
    in_native_function([] {
        vorn_object* thrown = vorn_throw_exception_ex(vorn_ce_type_error, 5, "%s %d", "text", 7);
        EXPECT_EQ(thrown, executor_globals.exception);
        EXPECT_EQ(thrown->ce, vorn_ce_type_error);
        EXPECT_EQ(chain_of(thrown), "text 7");
        EXPECT_EQ(throwable_value(thrown, THROWABLE_CODE)->num, 5);
        EXPECT_EQ(throwable_value(thrown, THROWABLE_LINE)->num, 7);
        vorn_clear_exception();

        thrown = vorn_throw_exception(vorn_standard_class_def, "of no such class", 0);
        EXPECT_EQ(thrown->ce, vorn_ce_exception);
        EXPECT_EQ(engine_last_error, "Exceptions must implement Throwable");
        vorn_clear_exception();
    });
}

TEST(Exceptions, WithoutAFrameTheyAreReported) {
    EXPECT_FALSE(vorn_guard([] { vorn_throw_exception(nullptr, "nobody listens", 0); }));
    EXPECT_TRUE(engine_last_error.starts_with("Uncaught Exception: nobody listens in ")) << engine_last_error;
    executor_globals.exception = nullptr;
    compiler_globals.unclean_shutdown = false;

    vorn_object* syntax_error = vorn_throw_exception(vorn_ce_parse_error, "left to the compiler's caller", 0);
    EXPECT_EQ(executor_globals.exception, syntax_error);
    vorn_clear_exception();
}

TEST(MethodCalls, MissingOnesAreFatal) {
    vorn_object* object = make_exception("");
    vval cell;
    cell.set_object(object);
    vorn_function* cache = nullptr;
    EXPECT_FALSE(vorn_guard([&] { vorn_call_method(&cell, nullptr, &cache, "m", 1, nullptr, 0, nullptr, nullptr); }));
    EXPECT_EQ(engine_last_error, "Couldn't find implementation for method Exception::m");
    compiler_globals.unclean_shutdown = false;
    vval text;
    vorn_call_method(&cell, object->ce, nullptr, "getmessage", 10, &text, 0, nullptr, nullptr);
    EXPECT_TRUE(text.is_string());
    vorn_release(&object->gc);
}
