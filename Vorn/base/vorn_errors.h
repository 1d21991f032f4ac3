// Reporting errors, throwing from native code, and the guards that fatal errors unwind to.
#pragma once

#include <csetjmp>
#include <cstdarg>
#include <utility>

#include "vorn_types.h"

enum vorn_error_level : int {
    E_ERROR = 1,
    E_WARNING = 2,
    E_PARSE = 4,
    E_NOTICE = 8,
    E_CORE_ERROR = 16,
    E_CORE_WARNING = 32,
    E_COMPILE_ERROR = 64,
    E_COMPILE_WARNING = 128,
    E_USER_ERROR = 256,
    E_USER_WARNING = 512,
    E_USER_NOTICE = 1024,
    E_STRICT = 2048,
    E_RECOVERABLE_ERROR = 4096,
    E_DEPRECATED = 8192,
    E_USER_DEPRECATED = 16384,
    E_ALL = 32767,

    E_CORE = E_CORE_ERROR | E_CORE_WARNING,
    E_FATAL_ERRORS = E_ERROR | E_PARSE | E_CORE_ERROR | E_COMPILE_ERROR | E_USER_ERROR | E_RECOVERABLE_ERROR,
};

enum vorn_error_mode : int { EH_NORMAL = 0, EH_THROW = 1 };

struct vorn_error_handling {
    int mode;
    vorn_class_entry* exception_class;
    vval handler; // always left undefined
};

extern "C" {

// Reports an error, formatted as vorn_format.h says. The script's error handler may run, and throw. Fatal levels don't
// return when the host's callback unwinds.
void vorn_error(int level, const char* format, ...) VORN_PRINTF(2, 3);
[[noreturn]] void vorn_error_noreturn(int level, const char* format, ...) VORN_PRINTF(2, 3);
[[noreturn]] void _vorn_bailout(const char* file, uint32_t line); // unwinds to the innermost guard

// These return with an exception pending, or after a warning where their comment says so.
void vorn_throw_error(vorn_class_entry* exception_class, const char* format, ...) VORN_PRINTF(2, 3); // null: Error
void vorn_type_error(const char* format, ...) VORN_PRINTF(1, 2);
void vorn_internal_type_error(bool throw_exception, const char* format, ...) VORN_PRINTF(2, 3); // else a warning
void vorn_internal_argument_count_error(bool throw_exception, const char* format, ...) VORN_PRINTF(2, 3); // the same

// Does nothing on this platform, which has no debugger's console.
void vorn_output_debug_string(bool trigger_break, const char* format, ...) VORN_PRINTF(2, 3);

// With EH_THROW, warnings become exceptions of the given class. The caller keeps the saved state and must restore it
// before it returns; vorn_with_warnings_thrown does both.
void vorn_save_error_handling(vorn_error_handling* current);
void vorn_replace_error_handling(int mode, vorn_class_entry* exception_class, vorn_error_handling* current);
void vorn_restore_error_handling(const vorn_error_handling* saved);

// The guard behind vorn_guard: runs body(data); false when a fatal error unwound out of it.
bool vorn_run_guarded(void (*body)(void* data), void* data);
}

struct vorn_location {
    const char* file;
    uint32_t line;
};

// Returns the place that is being compiled or run, else "Unknown" and 0. The file's name is borrowed.
vorn_location vorn_current_location();

// Jumps to the innermost guard as a fatal error does, but reports nothing.
[[noreturn]] inline void vorn_bailout() { _vorn_bailout(__builtin_FILE(), __builtin_LINE()); }

// Runs the body under a guard of its own: true when it came to its end, false when a fatal error left it by a long
// jump. What the body changes and the caller reads afterwards must be captured by reference; no destructor runs on the
// way out, so the body owns nothing.
template <class Body> inline bool vorn_guard(Body body) {
    return vorn_run_guarded([](void* data) { (*static_cast<Body*>(data))(); }, &body);
}
