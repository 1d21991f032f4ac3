// The execution time limit: processor time, noticed where the virtual machine polls. Whoever never polls is ended hard.
#include <csignal>
#include <sys/time.h>
#include <unistd.h>

#include "Vorn/base/vorn_format.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_signal.h"
#include "vorn_globals.h"

namespace {

volatile bool timer_may_run = true; // it outlives an exec
uint32_t times_exceeded;            // in all requests

void set_timer(int64_t seconds) {
    if (!seconds && !timer_may_run) return;
    timer_may_run = seconds != 0; // before the call, since a signal that comes with it may start the timer again
    itimerval timer{};
    timer.it_value.tv_sec = seconds;
    setitimer(ITIMER_PROF, &timer, nullptr);
}

// Runs inside the signal handler: no allocation, one write.
[[noreturn]] void hard_timeout_exit() {
    const char* file = "Unknown";
    uint32_t line = 0;
    if (vorn_is_compiling()) {
        if (vorn_string* name = vorn_get_compiled_filename()) file = name->bytes;
        line = vorn_get_compiled_lineno();
    } else if (vorn_is_executing() && *vorn_get_executed_filename() != '[') {
        file = vorn_get_executed_filename();
        line = vorn_get_executed_lineno();
    }
    char text[2048];
    int length = qz_kiv_slprintf(
        text, sizeof text,
        "\nFatal error: Maximum execution time of %ld+%ld seconds exceeded (terminated) in %s on line %d\n",
        executor_globals.timeout_seconds, executor_globals.hard_timeout, file, static_cast<int>(line));
    if (length > 0 && write(STDERR_FILENO, text, length) < 0) _exit(124);
    _exit(124);
}

// What remains is to free and to send what the script has left. That comes to its end, and the answer with it.
bool is_cleaning_up() { return executor_globals.flags & EXECUTOR_IN_SHUTDOWN && !vorn_is_executing(); }

void timeout_signal_handler(int) {
    if (executor_globals.timed_out && !is_cleaning_up()) hard_timeout_exit();
    if (vorn_on_timeout) {
        signal_globals.running = 0;
        vorn_on_timeout(static_cast<int>(executor_globals.timeout_seconds));
    }
    executor_globals.timed_out = true;
    executor_globals.vm_interrupt = true;
    if (executor_globals.hard_timeout <= 0) return;
    set_timer(executor_globals.hard_timeout);
    vorn_signal(SIGPROF, timeout_signal_handler);
}

} // namespace

extern "C" {

void vorn_set_timeout(int64_t seconds, int install) {
    executor_globals.timeout_seconds = seconds;
    set_timer(seconds); // without a limit, too: a running timer must not end the script
    if (install) vorn_signal_renew(SIGPROF, timeout_signal_handler);
    executor_globals.timed_out = false;
}

void vorn_unset_timeout() {
    if (executor_globals.timeout_seconds) set_timer(0);
    executor_globals.timed_out = false;
}

void vorn_timeout(int) {
    executor_globals.timed_out = false;
    vorn_signal(SIGPROF, timeout_signal_handler);
    int64_t seconds = executor_globals.timeout_seconds;
    ++times_exceeded;
    if (executor_globals.hard_timeout <= 0) set_timer(seconds); // for the script code at the request's end
    vorn_error_noreturn(E_ERROR, "Maximum execution time of %ld second%s exceeded", seconds, seconds == 1 ? "" : "s");
}

bool vorn_run_to_end(void (*body)()) {
    const bool was_active = executor_globals.active;
    const uint32_t before = times_exceeded;
    bool is_undisturbed = true;
    while (!vorn_guard(body)) {
        is_undisturbed = false;
        if (times_exceeded != before) executor_globals.active = false;
    }
    executor_globals.active = was_active;
    return is_undisturbed;
}
}
