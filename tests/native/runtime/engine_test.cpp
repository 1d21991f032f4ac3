// The engine's own directives and the steps of its life.
#include <gtest/gtest.h>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_ini.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

// Acts with a script's permission, INI_USER. The name is only needed during the call and is
// released before returning.
int set(std::string_view name, std::string_view value, int stage = VORN_INI_STAGE_RUNTIME) {
    vorn_string* key = vorn_string_init(name);
    int result = vorn_alter_ini_entry_chars(key, value.data(), value.size(), INI_USER, stage);
    vorn_string_release(key);
    return result;
}
void restore(std::string_view name) {
    vorn_string* key = vorn_string_init(name);
    vorn_restore_ini_entry(key, VORN_INI_STAGE_RUNTIME);
    vorn_string_release(key);
}

} // namespace

TEST(EngineDirectives, ErrorReporting) {
    EXPECT_EQ(executor_globals.error_reporting, 22519); // without a value
    EXPECT_EQ(set("error_reporting", "8"), SUCCESS);
    EXPECT_EQ(executor_globals.error_reporting, 8);
    restore("error_reporting");
    EXPECT_EQ(executor_globals.error_reporting, 22519);
}

TEST(EngineDirectives, AssertionsAreCompiledInForGood) {
    engine_take_errors();
    // With assertions compiled in, a script may switch between 0 and 1. The value −1 would change
    // what gets compiled, so it is refused at runtime and the current 0 stays in force.
    EXPECT_EQ(set("vorn.assertions", "0"), SUCCESS);
    EXPECT_EQ(executor_globals.assertions, 0);
    EXPECT_EQ(set("vorn.assertions", "-1"), FAILURE);
    EXPECT_EQ(executor_globals.assertions, 0);
    EXPECT_EQ(engine_take_errors(), "vorn.assertions may be completely enabled or disabled only in kiv.ini\n");
    restore("vorn.assertions");
    EXPECT_EQ(executor_globals.assertions, 1);
}

TEST(EngineStart, LastStepRunsOnce) {
    // The callback's result is not SUCCESS, so the first call fails. The second one succeeds
    // because the callback is dropped once it has been used.
    vorn_post_startup_cb = [] { return 1; };
    EXPECT_EQ(vorn_post_startup(), FAILURE);
    EXPECT_EQ(vorn_post_startup(), SUCCESS);
}
