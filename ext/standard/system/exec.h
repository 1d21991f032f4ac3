// Running commands through the shell, and text made safe for it.
#pragma once

#include "Vorn/base/vorn_types.h"

enum kiv_exec_mode : int {
    KIV_EXEC_LAST_LINE = 0,
    KIV_EXEC_SYSTEM = 1,   // the output goes to the page, line by line
    KIV_EXEC_LINES = 2,    // into an array
    KIV_EXEC_PASSTHRU = 3, // to the page, as it comes
};

// Before a script changes a priority, which may be the process's own: that comes back when the request ends. Where it
// can't, the process ends with the request.
void kiv_note_priority();

// Call this when a script has a child process that it may leave behind. The end of this request or of a later one, when
// no script can ask for the child any more, then collects it, or it would stay in the system's table when it has ended.
void kiv_note_child();

extern "C" {

// The exit status, −1 when the command could not be started. The result is the last line, except for PASSTHRU.
int kiv_exec(int mode, const char* command, vval* lines, vval* result);

// The first escapes every character that could start another command, and the second makes one word in single quotes.
// The string is the caller's. A text that is too long for a command line is a fatal error.
vorn_string* kiv_escape_shell_cmd(const char* text);
vorn_string* kiv_escape_shell_arg(const char* text);
}
