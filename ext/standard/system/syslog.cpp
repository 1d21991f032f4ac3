#include <syslog.h>

#include <cstdlib>

#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_parameters.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// The C library points to the name that the log was opened with, so it goes last.
void close_log() {
    closelog();
    core_globals.have_called_openlog = false;
    std::free(std::exchange(basic_globals.syslog_ident, nullptr));
}

void fn_openlog(vorn_execute_data* frame, vval* return_value) {
    vorn_string* ident;
    int64_t option, facility;
    if (!read_args(frame, ident, option, facility)) return;
    char* copy = vorn_strndup(ident->bytes, ident->len);
    if (!copy) return return_value->set_false();
    kiv_openlog(copy, static_cast<int>(option), static_cast<int>(facility));
    std::free(std::exchange(basic_globals.syslog_ident, copy));
    return_value->set_true();
}

void fn_syslog(vorn_execute_data* frame, vval* return_value) {
    int64_t priority;
    vorn_string* message;
    if (!read_args(frame, priority, message)) return;
    kiv_syslog(static_cast<int>(priority), "%s", message->bytes);
    return_value->set_true();
}

void fn_closelog(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    close_log();
    return_value->set_true();
}

int kiv_syslog_module_startup(int, int module_number) {
    static constexpr vorn_constant_entry constants[] = {
        {"LOG_EMERG", LOG_EMERG},       {"LOG_ALERT", LOG_ALERT},     {"LOG_CRIT", LOG_CRIT},
        {"LOG_ERR", LOG_ERR},           {"LOG_WARNING", LOG_WARNING}, {"LOG_NOTICE", LOG_NOTICE},
        {"LOG_INFO", LOG_INFO},         {"LOG_DEBUG", LOG_DEBUG},     {"LOG_KERN", LOG_KERN},
        {"LOG_USER", LOG_USER},         {"LOG_MAIL", LOG_MAIL},       {"LOG_DAEMON", LOG_DAEMON},
        {"LOG_AUTH", LOG_AUTH},         {"LOG_SYSLOG", LOG_SYSLOG},   {"LOG_LPR", LOG_LPR},
        {"LOG_NEWS", LOG_NEWS},         {"LOG_UUCP", LOG_UUCP},       {"LOG_CRON", LOG_CRON},
        {"LOG_AUTHPRIV", LOG_AUTHPRIV}, {"LOG_LOCAL0", LOG_LOCAL0},   {"LOG_LOCAL1", LOG_LOCAL1},
        {"LOG_LOCAL2", LOG_LOCAL2},     {"LOG_LOCAL3", LOG_LOCAL3},   {"LOG_LOCAL4", LOG_LOCAL4},
        {"LOG_LOCAL5", LOG_LOCAL5},     {"LOG_LOCAL6", LOG_LOCAL6},   {"LOG_LOCAL7", LOG_LOCAL7},
        {"LOG_PID", LOG_PID},           {"LOG_CONS", LOG_CONS},       {"LOG_ODELAY", LOG_ODELAY},
        {"LOG_NDELAY", LOG_NDELAY},     {"LOG_NOWAIT", LOG_NOWAIT},   {"LOG_PERROR", LOG_PERROR},
    };
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

// What one page has opened names no messages of others. The host's next one opens the log anew.
void kiv_syslog_after_request() {
    if (basic_globals.syslog_ident) close_log();
}

} // namespace

extern const kiv_submodule kiv_submodule_syslog = {
    .name = "syslog",
    .startup = kiv_syslog_module_startup,
    .after_request = kiv_syslog_after_request,
};

extern const vorn_function_entry kiv_functions_syslog[] = {
    function<"openlog($ident, $option, $facility)">(fn_openlog),
    function<"syslog($priority, $message)">(fn_syslog),
    function<"closelog()">(fn_closelog),
    function_table_end,
};
