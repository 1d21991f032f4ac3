// The last error, and messages that scripts log.
#include "error_log.h"

#include <sys/syslog.h>

#include <cstdlib>

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"
#include "ext/standard/system/mail.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"
#include "main/zovu.h"

namespace {

void fn_error_get_last(vorn_execute_data* frame, vval* return_value) {
    const kiv_core_globals& g = core_globals;
    if (!read_args(frame) || !g.last_error_message) return;
    array_init(return_value);
    add_assoc_long(return_value, "type", g.last_error_type);
    add_assoc_string(return_value, "message", g.last_error_message);
    add_assoc_string(return_value, "file", g.last_error_file ? g.last_error_file : "-");
    add_assoc_long(return_value, "line", g.last_error_lineno);
}

void fn_error_clear_last(vorn_execute_data* frame, vval*) {
    kiv_core_globals& g = core_globals;
    if (!read_args(frame) || !g.last_error_message) return;
    g.last_error_type = 0;
    g.last_error_lineno = 0;
    std::free(std::exchange(g.last_error_message, nullptr));
    std::free(std::exchange(g.last_error_file, nullptr));
}

void fn_error_log(vorn_execute_data* frame, vval* return_value) {
    std::string_view message, destination, headers;
    int64_t target = 0;
    if (!read_args(frame, message, OPTIONAL, target, or_null(as_path(destination)), or_null(headers))) return;
    return_value->set_bool(_kiv_error_log_ex(static_cast<int>(target), message.data(), message.size(),
                                             destination.data(), headers.data()) == SUCCESS);
}

} // namespace

int _kiv_error_log(int target, const char* message, const char* destination, const char* headers) {
    size_t length = target == KIV_ERROR_LOG_FILE ? std::strlen(message) : 0;
    return _kiv_error_log_ex(target, message, length, destination, headers);
}

int _kiv_error_log_ex(int target, const char* message, size_t length, const char* destination, const char* headers) {
    switch (target) {
    case KIV_ERROR_LOG_MAIL:
        return kiv_mail(destination ? destination : "", "KIV error_log message", message, headers, nullptr) ? SUCCESS
                                                                                                            : FAILURE;
    case KIV_ERROR_LOG_TCP: kiv_warn("TCP/IP option not available!"); return FAILURE;
    case KIV_ERROR_LOG_FILE: {
        kiv_stream* stream = _kiv_stream_open_wrapper_ex(destination, "a", STREAM_REPORT_ERRORS, nullptr, nullptr);
        if (!stream) return FAILURE;
        size_t written = _kiv_stream_write(stream, message, length);
        return kiv_stream_close(stream) >= 0 && written == length ? SUCCESS : FAILURE;
    }
    case KIV_ERROR_LOG_SERVER:
        if (!zovu_module_record.log_message) return FAILURE;
        zovu_module_record.log_message(message, -1);
        return SUCCESS;
    default: kiv_log_err_with_severity(message, LOG_NOTICE); return SUCCESS;
    }
}

extern const vorn_function_entry kiv_functions_error_log[] = {
    function<"error_get_last()">(fn_error_get_last),
    function<"error_clear_last()">(fn_error_clear_last),
    function<"error_log($message, $message_type=, $destination=, $extra_headers=)">(fn_error_log),
    function_table_end,
};
