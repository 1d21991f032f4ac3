// Handlers of extensions that run before an instruction or in its place.
#include <gtest/gtest.h>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_execute.h"
#include "tests/native/engine.h"

namespace {

int answer, calls;

std::string run_with_handler(uint8_t opcode, int action, const char* code) {
    engine_output.clear();
    answer = action;
    calls = 0;
    vorn_set_user_opcode_handler(opcode, [](vorn_execute_data* frame) {
        ++calls;
        if (answer == VORN_USER_OPCODE_CONTINUE) ++frame->opline;
        return answer;
    });
    vorn_guard([&] { vorn_eval_string(code, nullptr, "test"); });
    vorn_set_user_opcode_handler(opcode, nullptr);
    return engine_output;
}

TEST(UserOpcode, AnswersSayHowToGoOn) {
    const char* code = "echo 'a'; function told() { echo 'b'; return 'c'; } $x = told(); echo 'd';";
    EXPECT_EQ(run_with_handler(VORN_ECHO, VORN_USER_OPCODE_DISPATCH, code), "abd");
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(run_with_handler(VORN_ECHO, VORN_USER_OPCODE_CONTINUE, "echo 'a'; print 'b';"), "");
    EXPECT_EQ(run_with_handler(VORN_ECHO, VORN_USER_OPCODE_DISPATCH_TO + int{VORN_FREE}, "$a = 'x'; echo $a . 'y';"),
              "");
    EXPECT_EQ(engine_take_errors(), "");
}

TEST(UserOpcode, UnknownOpcodesAreRefused) {
    EXPECT_EQ(run_with_handler(VORN_ECHO, VORN_USER_OPCODE_DISPATCH_TO + 230, "echo 'a';"), "");
    EXPECT_EQ(engine_take_errors().substr(0, 15), "Invalid opcode ");
    compiler_globals.unclean_shutdown = false;
}

} // namespace
