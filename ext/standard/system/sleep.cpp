// Waiting for some time, or until a time.
#include <unistd.h>

#include <cerrno>
#include <cmath>
#include <ctime>

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

void fn_sleep(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds;
    return_value->set_false();
    if (!read_args(frame, seconds)) return;
    if (seconds < 0) return kiv_warn("Number of seconds must be greater than or equal to 0");
    return_value->set_long(sleep(static_cast<unsigned>(std::min(seconds, int64_t{UINT32_MAX}))));
}

void fn_usleep(vorn_execute_data* frame, vval* return_value) {
    int64_t microseconds;
    if (!read_args(frame, microseconds)) return;
    if (microseconds < 0) {
        kiv_warn("Number of microseconds must be greater than or equal to 0");
        return return_value->set_false();
    }
    timespec time{microseconds / 1000000, microseconds % 1000000 * 1000};
    nanosleep(&time, nullptr);
}

void fn_time_nanosleep(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds, nanoseconds;
    if (!read_args(frame, seconds, nanoseconds)) return;
    return_value->set_false();
    if (seconds < 0) return kiv_warn("The seconds value must be greater than 0");
    if (nanoseconds < 0) return kiv_warn("The nanoseconds value must be greater than 0");
    timespec time{seconds, nanoseconds}, left;
    if (nanosleep(&time, &left) == 0) {
        return_value->set_true();
    } else if (errno == EINTR) {
        array_init(return_value);
        add_assoc_long(return_value, "seconds", left.tv_sec);
        add_assoc_long(return_value, "nanoseconds", left.tv_nsec);
    } else if (errno == EINVAL) {
        kiv_warn("nanoseconds was not in the range 0 to 999 999 999 or seconds was negative");
    }
}

void fn_time_sleep_until(vorn_execute_data* frame, vval* return_value) {
    double until;
    if (!read_args(frame, until)) return;
    return_value->set_false();
    timespec now;
    if (clock_gettime(CLOCK_REALTIME, &now) != 0) return;
    double wait = until - static_cast<double>(now.tv_sec) - static_cast<double>(now.tv_nsec) / 1e9;
    if (!(wait >= 0)) return kiv_warn("Sleep until to time is less than current time");
    double seconds = std::floor(std::min(wait, 1e15));
    timespec time{static_cast<time_t>(seconds), static_cast<long>(std::min((wait - seconds) * 1e9, 999999999.0))};
    while (nanosleep(&time, &time) != 0)
        if (errno != EINTR) return;
    return_value->set_true();
}

} // namespace

extern const vorn_function_entry kiv_functions_sleep[] = {
    function<"sleep($seconds)">(fn_sleep),
    function<"usleep($micro_seconds)">(fn_usleep),
    function<"time_nanosleep($seconds, $nanoseconds)">(fn_time_nanosleep),
    function<"time_sleep_until($timestamp)">(fn_time_sleep_until),
    function_table_end,
};
