// Static probe points of provider "kiv" (`readelf -n` lists them), where tracers attach to a running process.
//
// A tracer that listens to a probe raises its semaphore: look at it before arguments are worked out.
#pragma once

#include "Vorn/compiler/vorn_compile.h"

// clang-format off
#define KIV_PROBES(X) \
    X(request__startup) X(request__shutdown) X(compile__file__entry) X(compile__file__return) X(execute__entry) \
    X(execute__return) X(function__entry) X(function__return) X(error) X(exception__thrown) X(exception__caught)
// clang-format on

extern "C" {

#define KIV_PROBE_SEMAPHORE(name) extern volatile unsigned short kiv_##name##_semaphore;
KIV_PROBES(KIV_PROBE_SEMAPHORE)
#undef KIV_PROBE_SEMAPHORE

// These fire the probe of the same name. The texts stay the caller's.
void vorn_probe_request_startup(const char* path, const char* uri, const char* method);
void vorn_probe_request_shutdown(const char* path, const char* uri, const char* method);
void vorn_probe_error(const char* message, const char* filename, uint32_t lineno);
void vorn_probe_exception_thrown(const char* class_name);
void vorn_probe_exception_caught(const char* class_name);

// Put in place of the compiler's and the executor's own at engine start when USE_VORN_DTRACE asks for it.
extern bool vorn_dtrace_enabled;
vorn_op_array* dtrace_compile_file(vorn_file_handle* file, int kind);
void dtrace_execute_ex(vorn_execute_data* frame);
void dtrace_execute_internal(vorn_execute_data* frame, vval* return_value);
}
