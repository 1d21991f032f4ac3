// Mail, handed to the program that the directive sendmail_path names.
#pragma once

#include "Vorn/base/vorn_types.h"

extern "C" {

// Returns 1 when the program has read the whole message and accepted it, else 0. Control characters in the recipients
// and the subject become blanks. The headers and extra_cmd may be null; the caller has escaped extra_cmd for the shell.
int kiv_mail(const char* to, const char* subject, const char* message, const char* headers, const char* extra_cmd);

// The header lines for an array of names and values; what can't be sent is left out with a warning. The caller holds
// the array and releases the result, which is null when no line is left.
vorn_string* kiv_mail_build_headers(vorn_array* headers);

// Prints the row of the information page that names the mail program.
void kiv_mail_module_info();
}
