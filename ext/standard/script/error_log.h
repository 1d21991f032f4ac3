// The error_log function's work.
#pragma once

#include <cstddef>

enum kiv_error_log_target : int {
    KIV_ERROR_LOG_MAIL = 1, // any other number: the host's error log
    KIV_ERROR_LOG_TCP = 2,
    KIV_ERROR_LOG_FILE = 3,
    KIV_ERROR_LOG_SERVER = 4,
};

extern "C" {
// These send the message to a kiv_error_log_target; the destination is an address or a path, and the headers are for
// mail. They return SUCCESS, or FAILURE when it could not be delivered.
int _kiv_error_log(int target, const char* message, const char* destination, const char* headers);
int _kiv_error_log_ex(int target, const char* message, size_t length, const char* destination, const char* headers);
}
