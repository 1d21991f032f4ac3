// What every native test may count on: the request heap, interned strings and a request under way.
#include "tests/native/engine.h"

#include <gtest/gtest.h>

#include <csetjmp>
#include <cstdio>

#include "vorn_errors.h"
#include "vorn_globals.h"
#include "vorn_string.h"

std::string engine_last_error;

namespace {

struct engine_environment : testing::Environment {
    void SetUp() override {
        start_memory_manager();
        if (!executor_globals.iterators) {
            executor_globals.iterators = executor_globals.iterator_slots;
            executor_globals.iterator_capacity = 16;
        }
    }
    void TearDown() override { shutdown_memory_manager(true, true); }
};

const auto* const environment = testing::AddGlobalTestEnvironment(new engine_environment);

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

__attribute__((weak)) void _vorn_bailout(const char*, uint32_t) {
    if (guard) longjmp(*guard, 1);
    std::fprintf(stderr, "%s\n", engine_last_error.c_str());
    std::abort();
}

__attribute__((weak)) bool vorn_run_guarded(void (*body)(void*), void* data) {
    jmp_buf here;
    jmp_buf* outer = guard;
    guard = &here;
    bool done = false;
    if (setjmp(here) == 0) {
        body(data);
        guard = outer;
        return true;
    }
    guard = outer;
    return done;
}
}
