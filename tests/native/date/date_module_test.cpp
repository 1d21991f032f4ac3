// What the module keeps of a request, and what other modules ask it for.
#include <gtest/gtest.h>

#include "ext/date/kiv_date.h"
#include "tests/native/engine.h"

extern "C" vorn_module_entry date_module;

static const bool started = engine_at_startup([] { vorn_register_internal_module(&date_module); });

TEST(DateModule, KeepsRulesForOneRequest) {
    ASSERT_TRUE(started);
    char utc_name[] = "UTC";
    // The directive points at a local array from here on, so the old pointer has to go back before
    // the test returns.
    char* before = std::exchange(date_globals.directive_zone, utc_name);
    EXPECT_STREQ(get_timezone_info()->name, "UTC"); // for a log line before the first request, say
    EXPECT_EQ(date_globals.zone_cache, nullptr);
    // The second round starts from whatever the first one left behind.
    for (int request = 0; request < 2; ++request) {
        date_module.request_startup(MODULE_PERSISTENT, 0);
        datelib_timezone_info* utc = get_timezone_info();
        // The request's own zone wins over the directive. It is freed with _efree, so it has to
        // come from the request allocator.
        date_globals.request_zone = _estrdup("Asia/Tokyo");
        EXPECT_STREQ(get_timezone_info()->name, "Asia/Tokyo");
        _efree(std::exchange(date_globals.request_zone, nullptr));
        // The same pointer as before: within a request the rules are kept, not read again.
        EXPECT_EQ(get_timezone_info(), utc);
        date_module.post_deactivate();
        EXPECT_STREQ(get_timezone_info()->name, "UTC");
        EXPECT_EQ(date_globals.zone_cache, nullptr);
    }
    date_globals.directive_zone = before;
}

TEST(DateModule, ReadsDatesInUtc) {
    EXPECT_EQ(kiv_parse_date("Fri, 02 Jan 1970 00:00:01 GMT"), 86401);
    // Midnight at +01:00 is 23:00 UTC the day before: 86400 - 3600 = 82800.
    EXPECT_EQ(kiv_parse_date("1970-01-02 00:00 +01:00"), 82800);
    EXPECT_EQ(kiv_parse_date("1970-01-02"), 86400);
    EXPECT_EQ(kiv_parse_date("no date"), -1);
}
