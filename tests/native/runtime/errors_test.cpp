#include "vorn_errors.h"

#include <gmock/gmock.h>

#include <cstdio>

#include "tests/native/engine.h"
#include "vorn.h"
#include "vorn_compile.h"
#include "vorn_globals.h"

TEST(Errors, GuardsNestAndCatchFatalErrors) {
    jmp_buf* outer = executor_globals.bailout;
    int reached = 0;
    bool finished = vorn_guard([&] {
        EXPECT_FALSE(vorn_guard([&] {
            reached = 1;
            vorn_error(E_ERROR, "inner %d", 1);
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
    auto host = std::exchange(vorn_error_cb, [](int, const char*, uint32_t, const char*, va_list) {});
    EXPECT_FALSE(vorn_guard([] { vorn_error_noreturn(E_ERROR, "gone"); }));
    vorn_error_cb = host;
    compiler_globals.unclean_shutdown = false;
}

TEST(Errors, BailingOutWithoutAGuardEndsTheProcess) {
    EXPECT_EXIT(
        {
            executor_globals.bailout = nullptr;
            vorn_bailout();
        },
        testing::ExitedWithCode(255), "");
}

TEST(Errors, ThrowingModeIsSavedAndRestored) {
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
    vorn_internal_argument_count_error(false, "%s", "100%d");
    EXPECT_EQ(engine_last_error, "100%d");
}

// Tracers read the probes' notes in the program.
TEST(Probes, AreListedInTheProgram) {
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
