// Starts the engine as far as it stands, for native tests and benchmarks alike.
#include <csetjmp>
#include <cstdio>

#include "tests/native/engine.h"
#include "vorn.h"
#include "vorn_compile.h"
#include "vorn_format.h"
#include "vorn_globals.h"

std::string engine_last_error;

void engine_start() {
    start_memory_manager();
    if (!executor_globals.iterators) {
        executor_globals.iterators = executor_globals.iterator_slots;
        executor_globals.iterator_capacity = 16;
    }
    executor_globals.precision = 14;
    vorn_interned_strings_init();
    vorn_interned_strings_switch_storage(true);
    vorn_interned_strings_activate();
}

void engine_stop() {
    vorn_interned_strings_deactivate();
    vorn_interned_strings_switch_storage(false);
    shutdown_memory_manager(true, true);
    vorn_interned_strings_dtor();
}

namespace {

jmp_buf* guard;

void report(const char* format, va_list arguments) {
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    engine_last_error = text;
}

} // namespace

// Stand-ins until the runtime brings its own, which then take their place: errors are kept for the test to read, fatal
// ones unwind.
extern "C" {

__attribute__((weak)) vorn_executor_globals executor_globals;
__attribute__((weak)) vorn_compiler_globals compiler_globals;
__attribute__((weak)) void (*vorn_format_to_smart_str_hook)(smart_str*, const char*, va_list) =
    [](smart_str* builder, const char* format, va_list arguments) {
        kiv_printf_to_smart_str(builder, format, arguments);
    };

__attribute__((weak)) const char* vorn_ini_string_ex(const char*, size_t, int, bool*) { return nullptr; }
__attribute__((weak)) void gc_possible_root(vorn_refcounted*) {}
__attribute__((weak)) void gc_remove_from_buffer(vorn_refcounted*) {}

__attribute__((weak)) void vorn_error(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    report(format, arguments);
    va_end(arguments);
    if (level & E_FATAL_ERRORS) _vorn_bailout(__FILE__, __LINE__);
}

__attribute__((weak)) void vorn_error_noreturn(int, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    report(format, arguments);
    va_end(arguments);
    _vorn_bailout(__FILE__, __LINE__);
}

__attribute__((weak)) void vorn_throw_error(vorn_class_entry*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    report(format, arguments);
    va_end(arguments);
    _vorn_bailout(__FILE__, __LINE__);
}

__attribute__((weak)) void _vorn_bailout(const char*, uint32_t) {
    vorn_destruction_reset();
    if (guard) longjmp(*guard, 1);
    std::fprintf(stderr, "%s\n", engine_last_error.c_str());
    std::abort();
}

__attribute__((weak)) bool vorn_run_guarded(void (*body)(void*), void* data) {
    jmp_buf here;
    jmp_buf* outer = guard;
    guard = &here;
    bool jumped = setjmp(here) != 0;
    if (!jumped) body(data);
    guard = outer;
    return !jumped;
}
}
