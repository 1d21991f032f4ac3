/*
 * Fires the static probes of provider "kiv" and defines the semaphores that tell whether a tracer
 * listens. The request, error and exception functions pass their arguments straight on. The
 * dtrace_ functions wrap compile_file, execute_ex and execute_internal, with probes before and
 * after the real work. They look at the semaphores first and work out file, line and names only
 * when one is raised, so that an untraced run pays for little more than the checks.
 */
#include "vorn_probes.h"

// sys/sdt.h reads this to tie each probe to the variable named after provider and probe, so it
// must come before the include.
#define _SDT_HAS_SEMAPHORES 1
#include <sys/sdt.h>

#include "Vorn/vm/vorn_globals.h"

bool vorn_dtrace_enabled;

extern "C" {
// Volatile, as the tracer changes the counter from outside: the compiler must not take it to be
// still 0.
#define KIV_PROBE_SEMAPHORE(name)                                                                                      \
    volatile unsigned short kiv_##name##_semaphore __attribute__((section(".probes"), used)) = 0;
KIV_PROBES(KIV_PROBE_SEMAPHORE)
#undef KIV_PROBE_SEMAPHORE
}

void vorn_probe_request_startup(const char* path, const char* uri, const char* method) {
    STAP_PROBE3(kiv, request__startup, path, uri, method);
}
void vorn_probe_request_shutdown(const char* path, const char* uri, const char* method) {
    STAP_PROBE3(kiv, request__shutdown, path, uri, method);
}
void vorn_probe_error(const char* message, const char* filename, uint32_t lineno) {
    STAP_PROBE3(kiv, error, message, filename, lineno);
}
void vorn_probe_exception_thrown(const char* class_name) { STAP_PROBE1(kiv, exception__thrown, class_name); }
void vorn_probe_exception_caught(const char* class_name) { STAP_PROBE1(kiv, exception__caught, class_name); }

vorn_op_array* dtrace_compile_file(vorn_file_handle* file, int kind) {
    // Opening the file is the compiler's work: before that, the name stands for the path.
    auto path = [file] { return file->opened_path ? file->opened_path->bytes : file->filename; };
    if (kiv_compile__file__entry_semaphore) STAP_PROBE2(kiv, compile__file__entry, path(), file->filename);
    vorn_op_array* op_array = compile_file(file, kind);
    // path() is asked again, since compiling may have set opened_path meanwhile.
    if (kiv_compile__file__return_semaphore) STAP_PROBE2(kiv, compile__file__return, path(), file->filename);
    return op_array;
}

// The file of the nearest user code frame, so a native function is reported under the script that
// called it.
static const char* executed_filename() {
    for (vorn_execute_data* frame = executor_globals.current_execute_data; frame; frame = frame->prev_execute_data)
        if (frame->func && frame->func->is_user_code()) return frame->func->op_array.filename->bytes;
    return vorn_get_executed_filename();
}

void dtrace_execute_ex(vorn_execute_data* frame) {
    const char *file = nullptr, *function = nullptr, *class_name = nullptr, *separator = nullptr;
    int32_t line = 0;
    bool functions = kiv_function__entry_semaphore || kiv_function__return_semaphore;
    if (functions || kiv_execute__entry_semaphore || kiv_execute__return_semaphore) {
        file = executed_filename();
        line = static_cast<int32_t>(vorn_get_executed_lineno());
    }
    // Worked out before execute_ex and kept, so that the return probe reports the same call as the
    // entry probe.
    if (functions) {
        class_name = get_active_class_name(&separator);
        function = get_active_function_name();
    }
    // A tracer that comes while the code runs finds nothing worked out for it: it hears of the next call.
    if (kiv_execute__entry_semaphore && file) STAP_PROBE2(kiv, execute__entry, file, line);
    if (kiv_function__entry_semaphore && function)
        STAP_PROBE5(kiv, function__entry, function, file, line, class_name, separator);
    execute_ex(frame);
    if (kiv_function__return_semaphore && function)
        STAP_PROBE5(kiv, function__return, function, file, line, class_name, separator);
    // The line is the one from before the call, not where the code ended.
    if (kiv_execute__return_semaphore && file) STAP_PROBE2(kiv, execute__return, file, line);
}

void dtrace_execute_internal(vorn_execute_data* frame, vval* return_value) {
    const char* file = nullptr;
    int32_t line = 0;
    if (kiv_execute__entry_semaphore || kiv_execute__return_semaphore) {
        file = executed_filename();
        line = static_cast<int32_t>(vorn_get_executed_lineno());
    }
    if (kiv_execute__entry_semaphore && file) STAP_PROBE2(kiv, execute__entry, file, line);
    execute_internal(frame, return_value);
    if (kiv_execute__return_semaphore && file) STAP_PROBE2(kiv, execute__return, file, line);
}
