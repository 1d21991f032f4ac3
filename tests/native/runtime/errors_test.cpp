/*
 * Checks what happens to an error after it is raised: unwinding to the nearest guard, the throwing
 * mode, a handler written as script code, and the host's callback as the last receiver. The
 * handler tests share a fixture that installs a native function as the user's handler and logs its
 * arguments, while the host's log shows what reached the host. Two further tests cover the tracing
 * probes, first their notes in the program file and then that listening to them changes no result.
 * Tests that replace global hooks or cause fatal errors put that state back themselves.
 */
#include "Vorn/base/vorn_errors.h"

#include <gmock/gmock.h>

#include <cstdio>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_probes.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

TEST(Errors, GuardsNestAndCatchFatalErrors) {
    // Remembered to check that the guards put back the jump target they found; otherwise a later
    // fatal error would jump into a frame that is gone.
    jmp_buf* outer = executor_globals.bailout;
    int reached = 0;
    bool finished = vorn_guard([&] {
        EXPECT_FALSE(vorn_guard([&] {
            reached = 1;
            vorn_error(E_ERROR, "inner %d", 1);
            // Must not be reached: the fatal error leaves the inner guard, so reached stays 1. The
            // outer guard goes on after it and finishes normally.
            reached = 2;
        }));
        EXPECT_EQ(engine_last_error, "inner 1");
        EXPECT_EQ(reached, 1);
        reached = 3;
    });
    EXPECT_TRUE(finished);
    EXPECT_EQ(reached, 3);
    EXPECT_EQ(executor_globals.bailout, outer);
    compiler_globals.unclean_shutdown = false;
}

TEST(Errors, NoreturnUnwindsEvenWhereTheHostGoesOn) {
    // This host callback returns even for a fatal error. vorn_error_noreturn then has to unwind by
    // itself, as its callers rely on it not coming back.
    auto host = std::exchange(vorn_error_cb, [](int, const char*, uint32_t, const char*, va_list) {});
    EXPECT_FALSE(vorn_guard([] { vorn_error_noreturn(E_ERROR, "gone"); }));
    vorn_error_cb = host;
    compiler_globals.unclean_shutdown = false;
}

TEST(Errors, BailingOutWithoutAGuardEndsTheProcess) {
    // The statement runs in a child process, so neither the exit nor the cleared jump target
    // affects this one.
    EXPECT_EXIT(
        {
            executor_globals.bailout = nullptr;
            vorn_bailout();
        },
        testing::ExitedWithCode(255), "");
}

TEST(Errors, ThrowingModeIsSavedAndRestored) {
    // Only the address matters here: it is stored and compared, and not used as a class.
    auto* some_class = reinterpret_cast<vorn_class_entry*>(&executor_globals);
    vorn_error_handling saved;
    vorn_replace_error_handling(EH_THROW, some_class, &saved);
    EXPECT_EQ(executor_globals.error_handling, EH_THROW);
    EXPECT_EQ(executor_globals.error_exception_class, some_class);
    vorn_restore_error_handling(&saved);
    EXPECT_EQ(executor_globals.error_handling, EH_NORMAL);
    EXPECT_EQ(executor_globals.error_exception_class, nullptr);
}

TEST(Errors, WarningsInsteadOfExceptions) {
    vorn_internal_type_error(false, "%s() wants %d", "f", 2);
    EXPECT_EQ(engine_last_error, "f() wants 2");
    // The message is formatted once. A percent sign that comes from an argument must survive and
    // not be read as a format.
    vorn_internal_argument_count_error(false, "%s", "100%d");
    EXPECT_EQ(engine_last_error, "100%d");
}

namespace {

std::string heard;
// What the handler returns. Only false has a meaning to the engine: it passes the error on to the
// host.
vval answer;

void fn_handler(vorn_execute_data* frame, vval* return_value) {
    heard += std::to_string(frame->arg(1)->num) + " " + frame->arg(2)->str->bytes + " " + frame->arg(3)->str->bytes +
             " " + std::to_string(frame->arg(4)->num) + " " + std::to_string(frame->num_args()) + "\n";
    vorn_error(E_WARNING, "inside the handler"); // goes to the host: handlers don't call themselves
    vval_copy(return_value, &answer);
}

struct ErrorHandler : testing::Test {
    const vorn_function_entry functions[2] = {function<"test_handler()">(fn_handler), function_table_end};

    void SetUp() override {
        // The handler is installed by name, so the function must be registered under that name
        // before an error occurs.
        vorn_register_functions(nullptr, functions, nullptr, MODULE_PERSISTENT);
        executor_globals.user_error_handler.set_string(vorn_string_init(std::string_view("test_handler")));
        // Notices are left out so that a test can show that the mask is respected.
        executor_globals.user_error_handler_mask = E_ALL & ~E_NOTICE;
        answer.set_null();
        heard.clear();
        engine_take_errors();
    }
    void TearDown() override {
        vval_release(&executor_globals.user_error_handler);
        // Made undefined before the function is unregistered, so that no error can look for a
        // handler that no longer exists.
        executor_globals.user_error_handler.set_undef();
        vorn_unregister_functions(functions, -1, nullptr);
        compiler_globals.unclean_shutdown = false;
    }
};

} // namespace

TEST_F(ErrorHandler, HearsWhatItAskedFor) {
    vorn_error(E_WARNING, "%s %d", "warning", 1);
    EXPECT_EQ(heard, "2 warning 1 Unknown 0 5\n");
    EXPECT_EQ(engine_take_errors(), "inside the handler\n");
    vorn_error(E_DEPRECATED, "old");
    EXPECT_EQ(heard, "2 warning 1 Unknown 0 5\n8192 old Unknown 0 5\n");
    engine_take_errors();

    heard.clear();
    vorn_error(E_NOTICE, "notice");
    vorn_error(E_CORE_WARNING, "core");
    vorn_error(E_COMPILE_WARNING, "compile");
    EXPECT_FALSE(vorn_guard([] { vorn_error(E_ERROR, "fatal"); }));
    // The handler stays silent here for different reasons: the notice is masked out, core, compile
    // and fatal errors don't go to script code, and the throwing mode bypasses the handler as
    // well. All five messages still reach the host.
    executor_globals.error_handling = EH_THROW;
    vorn_error(E_WARNING, "thrown");
    executor_globals.error_handling = EH_NORMAL;
    EXPECT_EQ(heard, "");
    EXPECT_EQ(engine_take_errors(), "notice\ncore\ncompile\nfatal\nthrown\n");
}

TEST_F(ErrorHandler, AnsweringFalsePassesTheErrorOn) {
    answer.set_false();
    vorn_error(E_WARNING, "%s %d", "warning", 1);
    EXPECT_EQ(engine_take_errors(), "inside the handler\nwarning 1\n");
    // The handler is taken out while it runs, which is why its own warning goes to the host.
    // Afterwards it has to be back in place.
    EXPECT_TRUE(executor_globals.user_error_handler.is_string());
}

// Script code in the middle of a compile must not see its state, nor leave anything in it.
TEST_F(ErrorHandler, RunsOutsideOfTheCompileThatItInterrupts) {
    vorn_class_entry ce{};
    uint32_t loop[3] = {1, 2, 3};
    compiler_globals.in_compilation = true;
    compiler_globals.active_class_entry = &ce;
    vorn_stack_push(&compiler_globals.loop_var_stack, loop);
    // Static, because the callback is a plain function pointer and can't capture a local.
    static bool apart;
    // The host is called for the warning that the handler raises itself, so this looks at the
    // compiler's state while the handler is running.
    auto host = std::exchange(vorn_error_cb, [](int, const char*, uint32_t, const char*, va_list) {
        apart = !compiler_globals.in_compilation && !compiler_globals.active_class_entry &&
                vorn_stack_is_empty(&compiler_globals.loop_var_stack);
    });
    vorn_error(E_WARNING, "while compiling");
    vorn_error_cb = host;
    EXPECT_TRUE(apart);
    EXPECT_TRUE(compiler_globals.in_compilation);
    EXPECT_EQ(compiler_globals.active_class_entry, &ce);
    ASSERT_FALSE(vorn_stack_is_empty(&compiler_globals.loop_var_stack));
    // The third number shows that the pushed element came back whole, not just that the stack has
    // something on it.
    EXPECT_EQ(static_cast<uint32_t*>(vorn_stack_top(&compiler_globals.loop_var_stack))[2], 3u);
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
    // ce is a local, so the pointer must not outlive the test.
    compiler_globals.active_class_entry = nullptr;
    compiler_globals.in_compilation = false;
}

// Tracers read the probes' notes in the program.
TEST(Probes, AreListedInTheProgram) {
    // The shell started by popen expands $PPID to the process that started it, so readelf examines
    // this very program. The test needs readelf to be installed.
    FILE* notes = popen("readelf -n /proc/$PPID/exe", "r");
    ASSERT_TRUE(notes);
    std::string text;
    for (int c; (c = std::fgetc(notes)) != EOF;) text += static_cast<char>(c);
    ASSERT_EQ(pclose(notes), 0);
    EXPECT_THAT(text, testing::HasSubstr("Provider: kiv"));
    for (const char* probe :
         {"request__startup", "request__shutdown", "compile__file__entry", "compile__file__return", "execute__entry",
          "execute__return", "function__entry", "function__return", "error", "exception__thrown", "exception__caught"})
        EXPECT_THAT(text, testing::HasSubstr(std::string("Name: ") + probe + "\n"));
}

// With a tracer at every probe, the code runs as before.
TEST(Probes, LeaveTheCodeAlone) {
#define KIV_PROBE_LISTEN(name) kiv_##name##_semaphore = on;
// KIV_PROBES applies the macro above to its list of probes, setting their semaphores to the given
// value. A non-zero semaphore tells a probe that somebody is listening.
#define KIV_LISTEN(value) [](unsigned short on) { KIV_PROBES(KIV_PROBE_LISTEN) }(value)
    // The tracing versions of both execute functions replace the usual ones, which are kept to be
    // put back at the end.
    auto execute = std::exchange(vorn_execute_ex, dtrace_execute_ex);
    auto execute_native = std::exchange(vorn_execute_internal, dtrace_execute_internal);
    KIV_LISTEN(1);
    engine_take_errors();
    engine_output.clear();
    // Passes through many probes in one run: compiling, nested calls, an error, and an exception
    // that skips the first catch and lands in the second. traced('abc') returns the length 3
    // followed by x, hence the output 3x.
    vorn_eval_string("function traced($n) { trigger_error('traced'); return strlen($n) . 'x'; }"
                     "class Traced { static function f() { return call_traced('traced'); } }"
                     "function call_traced($f) { return $f('abc'); }"
                     "try { echo Traced::f(); throw new Exception; } catch (Error $e) { } catch (Exception $e) { }",
                     nullptr, "test");
    KIV_LISTEN(0);
    vorn_execute_ex = execute;
    vorn_execute_internal = execute_native;
    EXPECT_EQ(engine_output, "3x");
    EXPECT_EQ(engine_take_errors(), "traced\n");
}
