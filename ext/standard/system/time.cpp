#include "kiv_time.h"

#include <cstdio>
#include <ctime>

#include <sys/resource.h>
#include <sys/time.h>
#include <unistd.h>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/runtime/vorn_api.h"
#include "ext/date/kiv_date.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

constexpr uint64_t NANOSECONDS = 1000000000;

void set_text(vval* to, const timeval& now) {
    to->set_string(vorn_strpprintf(0, "%.8F %ld", static_cast<double>(now.tv_usec) / 1000000.0, long{now.tv_sec}));
}

// With what the request's time zone says about this second.
void set_fields(vval* to, const timeval& now) {
    datelib_zone_offset* offset = datelib_zone_offset_at(now.tv_sec, get_timezone_info());
    array_init(to);
    add_assoc_long(to, "sec", now.tv_sec);
    add_assoc_long(to, "usec", now.tv_usec);
    add_assoc_long(to, "minuteswest", -offset->utc_offset / 60);
    add_assoc_long(to, "dsttime", offset->is_dst);
    datelib_zone_offset_free(offset);
}

template <void (*set)(vval* to, const timeval& now)> void fn_now(vorn_execute_data* frame, vval* return_value) {
    bool as_float = false;
    if (!read_args(frame, OPTIONAL, as_float)) return;
    timeval now;
    if (gettimeofday(&now, nullptr) != 0) return_value->set_false();
    else if (as_float)
        return_value->set_double(static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_usec) / 1000000.0);
    else set(return_value, now);
}

void fn_hrtime(vorn_execute_data* frame, vval* return_value) {
    uint64_t now = kiv_hrtime_current();
    bool as_number = false;
    if (!read_args(frame, OPTIONAL, as_number)) return;
    if (as_number) return return_value->set_long(static_cast<int64_t>(now));
    array_init(return_value);
    add_next_index_long(return_value, static_cast<int64_t>(now / NANOSECONDS));
    add_next_index_long(return_value, static_cast<int64_t>(now % NANOSECONDS));
}

void fn_getrusage(vorn_execute_data* frame, vval* return_value) {
    int64_t who = 0;
    if (!read_args(frame, OPTIONAL, who)) return;
    rusage usage;
    if (getrusage(who == 1 ? RUSAGE_CHILDREN : RUSAGE_SELF, &usage) != 0) return return_value->set_false();
    array_init(return_value);
    kiv_add_usage(return_value, usage);
}

void fn_uniqid(vorn_execute_data* frame, vval* return_value) {
    static timeval last; // no two calls of a process get the same microsecond
    std::string_view prefix;
    bool more_entropy = false;
    if (!read_args(frame, OPTIONAL, prefix, more_entropy)) return;
    timeval now;
    do gettimeofday(&now, nullptr);
    while (now.tv_sec == last.tv_sec && now.tv_usec == last.tv_usec);
    last = now;
    smart_str id{};
    smart_str_append(&id, prefix);
    smart_str_append_printf(&id, "%08x%05x", static_cast<unsigned>(now.tv_sec), static_cast<unsigned>(now.tv_usec));
    if (more_entropy) smart_str_append_printf(&id, "%.8F", kiv_combined_lcg() * 10);
    return_value->set_string(smart_str_extract(&id));
}

void fn_strptime(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, format;
    if (!read_args(frame, text, format)) return;
    tm time{};
    const char* rest = strptime(text.data(), format.data(), &time);
    if (!rest) return return_value->set_false();
    array_init(return_value);
    add_assoc_long(return_value, "tm_sec", time.tm_sec);
    add_assoc_long(return_value, "tm_min", time.tm_min);
    add_assoc_long(return_value, "tm_hour", time.tm_hour);
    add_assoc_long(return_value, "tm_mday", time.tm_mday);
    add_assoc_long(return_value, "tm_mon", time.tm_mon);
    add_assoc_long(return_value, "tm_year", time.tm_year);
    add_assoc_long(return_value, "tm_wday", time.tm_wday);
    add_assoc_long(return_value, "tm_yday", time.tm_yday);
    add_assoc_string(return_value, "unparsed", rest);
}

} // namespace

void kiv_add_usage(vval* array, const rusage& usage) {
    const std::pair<const char*, int64_t> counters[] = {
        {"ru_oublock", usage.ru_oublock},
        {"ru_inblock", usage.ru_inblock},
        {"ru_msgsnd", usage.ru_msgsnd},
        {"ru_msgrcv", usage.ru_msgrcv},
        {"ru_maxrss", usage.ru_maxrss},
        {"ru_ixrss", usage.ru_ixrss},
        {"ru_idrss", usage.ru_idrss},
        {"ru_minflt", usage.ru_minflt},
        {"ru_majflt", usage.ru_majflt},
        {"ru_nsignals", usage.ru_nsignals},
        {"ru_nvcsw", usage.ru_nvcsw},
        {"ru_nivcsw", usage.ru_nivcsw},
        {"ru_nswap", usage.ru_nswap},
        {"ru_utime.tv_usec", usage.ru_utime.tv_usec},
        {"ru_utime.tv_sec", usage.ru_utime.tv_sec},
        {"ru_stime.tv_usec", usage.ru_stime.tv_usec},
        {"ru_stime.tv_sec", usage.ru_stime.tv_sec},
    };
    for (auto [name, count] : counters) add_assoc_long(array, name, count);
}

extern "C" {

char* kiv_std_date(int64_t epoch) {
    static constexpr char days[][4] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr char months[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    char text[80] = "";
    time_t seconds = epoch;
    tm t;
    if (gmtime_r(&seconds, &t))
        std::snprintf(text, sizeof text, "%s, %02d %s %04d %02d:%02d:%02d GMT", days[t.tm_wday], t.tm_mday,
                      months[t.tm_mon], t.tm_year + 1900, t.tm_hour, t.tm_min, t.tm_sec);
    return _estrdup(text);
}

uint64_t kiv_hrtime_current() {
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC, &now) != 0) return 0;
    return static_cast<uint64_t>(now.tv_sec) * NANOSECONDS + static_cast<uint64_t>(now.tv_nsec);
}

int kiv_hrtime_module_startup(int, int) {
    if (sysconf(_SC_MONOTONIC_CLOCK) > 0) return SUCCESS;
    kiv_warn("Failed to initialize high-resolution timer");
    return FAILURE;
}
}

extern const vorn_function_entry kiv_functions_time[] = {
    function<"microtime($get_as_float=)">(fn_now<set_text>),
    function<"gettimeofday($get_as_float=)">(fn_now<set_fields>),
    function<"getrusage($who=)">(fn_getrusage),
    function<"hrtime($get_as_number=)">(fn_hrtime),
    function<"uniqid($prefix=, $more_entropy=)">(fn_uniqid),
    function<"strptime($timestamp, $format)">(fn_strptime),
    function_table_end,
};
extern const kiv_submodule kiv_submodule_time = {.name = "hrtime", .startup = kiv_hrtime_module_startup};
