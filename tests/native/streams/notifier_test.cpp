/*
 * Sends notifications to a script function that replaces itself as the notifier while it runs.
 */
#include "Vorn/vm/vorn_execute.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "streams.h"

extern const vorn_function_entry kiv_functions_streams[];

namespace {

const bool registered =
    engine_at_startup([] { vorn_register_functions(nullptr, kiv_functions_streams, nullptr, MODULE_PERSISTENT); });

TEST_F(stream_test, NotifierThatReplacesItself) {
    ASSERT_TRUE(registered);
    engine_output.clear();
    vorn_eval_string("stream_context_set_params(stream_context_get_default(), ['notification' => function (...$told) {"
                     "    stream_context_set_params(stream_context_get_default(), ['notification' => 'missing']);"
                     "    foreach ($told as $value) echo $value ?? 'null', ' ';"
                     "}]);",
                     nullptr, "test");
    auto notify = [] {
        kiv_stream_notification_notify(kiv_default_context(), STREAM_NOTIFY_FILE_SIZE_IS, STREAM_NOTIFY_SEVERITY_WARN,
                                       nullptr, 3, 4, 5, nullptr);
    };
    // The closure gives up its place in the context before it reads `$told`, so it must be kept
    // alive until it returns.
    notify();
    EXPECT_EQ(engine_output, "5 1 null 3 4 5 ");
    EXPECT_EQ(warnings(), "");
    // The notifier is now 'missing', a function that doesn't exist, so the call fails with a
    // warning.
    notify();
    EXPECT_EQ(warnings(), "failed to call user notifier\n");
}

} // namespace
