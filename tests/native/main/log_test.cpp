// Where log lines go. The C library's functions for the system log are replaced here.
#include <syslog.h>

#include <cstdarg>
#include <filesystem>
#include <fstream>
#include <vector>

#include <gmock/gmock.h>

#include "host.h"

// Filled by the replacements below and, in the last test, by the front end's log function. It
// outlives each test, so tests clear it before they log.
static std::vector<std::string> logged;

// Keeps an entry as priority and formatted text: LOG_NOTICE is 5, which gives "5 next". Text
// beyond 255 bytes is cut.
static void note(int priority, const char* format, va_list arguments) {
    char text[256];
    std::vsnprintf(text, sizeof text, format, arguments);
    logged.push_back(std::to_string(priority) + " " + text);
}

extern "C" {
// Defined in the program itself, these are linked ahead of the C library's functions, so nothing
// reaches the real system log.
void openlog(const char* ident, int, int facility) {
    logged.push_back(std::string("open ") + ident + " " + std::to_string(facility));
}
void syslog(int priority, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    note(priority, format, arguments);
    va_end(arguments);
}
// The same, as a build with checked calls names it.
void __syslog_chk(int priority, int, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    note(priority, format, arguments);
    va_end(arguments);
}
}

namespace {

struct log_test : host_test {};

TEST_F(log_test, filters_of_the_system_log) {
    char ident[] = "kiv", target[] = "syslog";
    core_globals.syslog_ident = ident;
    core_globals.syslog_facility = LOG_USER;
    core_globals.error_log = target;
    auto log = [](int64_t filter) {
        core_globals.syslog_filter = filter;
        logged.clear();
        // The %s shows that a message is never used as a format. The tab, the two-byte ü, the
        // delete character and the line break each meet a different rule of the filters.
        kiv_log_err_with_severity("100%s\tü\x7f\nnext", LOG_NOTICE);
        return logged;
    };
    using lines = std::vector<std::string>;
    // The log is opened with the first message only, so this line has to stay first: LOG_USER is
    // 8, hence "open kiv 8".
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_NO_CTRL), (lines{"open kiv 8", "5 100%s\\x09ü\\x7f", "5 next"}));
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_ALL), (lines{"5 100%s\tü\x7f", "5 next"}));
    // In UTF-8 ü is the bytes c3 and bc, and each is escaped by itself.
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_ASCII), (lines{"5 100%s\\x09\\xc3\\xbc\\x7f", "5 next"}));
    // Raw text isn't split at line breaks, so there is one entry instead of two.
    EXPECT_EQ(log(KIV_SYSLOG_FILTER_RAW), (lines{"5 100%s\tü\x7f\nnext"}));
    EXPECT_FALSE(core_globals.in_error_log);
}

TEST_F(log_test, a_file_or_else_the_server) {
    zovu_module_record.log_message = [](const char* message, int) { logged.push_back(message); };
    std::string folder = testing::TempDir() + "kiv-log.XXXXXX";
    // Replaces the six X in place, so folder holds the real name afterwards.
    mkdtemp(folder.data());
    std::string file = folder + "/errors";
    core_globals.error_log = file.data();
    logged.clear();
    kiv_log_err_with_severity("first", LOG_ERR);
    kiv_log_err_with_severity("second", LOG_ERR);
    // While the file can be written, the server's log gets nothing.
    EXPECT_TRUE(logged.empty());
    std::ifstream lines(file);
    for (const char* message : {"first", "second"}) {
        std::string line;
        std::getline(lines, line);
        EXPECT_THAT(line, testing::ContainsRegex("^\\[[0-9]{2}-[A-Z][a-z]{2}-[0-9]{4} [0-9:]{8} [^ ]+\\] " +
                                                 std::string(message) + "$"));
    }
    std::filesystem::remove_all(folder);
    kiv_log_err_with_severity("third", LOG_ERR); // the folder is gone
    // The server gets the bare message; the time in brackets is only added for the file.
    EXPECT_EQ(logged, std::vector<std::string>{"third"});
}

} // namespace
