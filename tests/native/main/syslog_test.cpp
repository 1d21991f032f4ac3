// What reaches the system log. The C library's functions are replaced here.
#include <syslog.h>

#include <cstdarg>
#include <vector>

#include "tests/native/main/host.h"

static std::vector<std::string> logged;

extern "C" {
void openlog(const char* ident, int, int facility) {
    logged.push_back(std::string("open ") + ident + " " + std::to_string(facility));
}
void syslog(int priority, const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    logged.push_back(std::to_string(priority) + " " + text);
}
}

namespace {

struct syslog_test : host_test {};

TEST_F(syslog_test, filters) {
    char ident[] = "kiv", target[] = "syslog";
    core_globals.syslog_ident = ident;
    core_globals.syslog_facility = LOG_USER;
    core_globals.error_log = target;
    auto log = [](int64_t filter) {
        core_globals.syslog_filter = filter;
        logged.clear();
        kiv_log_err_with_severity("100%s\tü\x7f\nnext", LOG_NOTICE);
        return logged;
    };
    using lines = std::vector<std::string>;
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_NO_CTRL), (lines{"open kiv 8", "5 100%s\\x09ü\\x7f", "5 next"}));
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_ALL), (lines{"5 100%s\tü\x7f", "5 next"}));
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_ASCII), (lines{"5 100%s\\x09\\xc3\\xbc\\x7f", "5 next"}));
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_RAW), (lines{"5 100%s\tü\x7f\nnext"}));
    EXPECT_FALSE(core_globals.in_error_log);
}

} // namespace
