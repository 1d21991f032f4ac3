// Starts the engine as far as it stands, for native tests and benchmarks alike.
#include <cstdio>
#include <vector>

#include "Vorn/base/vorn_format.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_gc.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/runtime/vorn_modules.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "Vorn/vm/vorn_globals.h"
#include "engine.h"

std::string engine_last_error;
std::string engine_output;
static std::string all_errors;

// Empties the collection as it hands it over; engine_last_error keeps its text.
std::string engine_take_errors() { return std::exchange(all_errors, {}); }

// Errors are kept for the test to read, fatal ones unwind.
static void report_error(int level, const char*, uint32_t, const char* format, va_list arguments) {
    // Longer messages are cut to 1023 characters.
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    engine_last_error = text;
    all_errors += engine_last_error + "\n";
    if (!(level & E_FATAL_ERRORS)) return;
    // With no place to unwind to, no test will get to read the text, so it goes to stderr first.
    if (!executor_globals.bailout) std::fprintf(stderr, "%s\n", text);
    vorn_bailout();
}

static size_t write_output(const char* bytes, size_t length) {
    engine_output.append(bytes, length);
    return length;
}

static size_t print_formatted(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vorn_string* text = vorn_vstrpprintf(0, format, arguments);
    va_end(arguments);
    size_t length = write_output(text->bytes, text->len);
    vorn_string_release(text);
    return length;
}

static std::vector<void (*)()>& startup_steps() {
    // Created at the first call, because initialisers in other source files may register steps
    // before this file's own globals are set up.
    static std::vector<void (*)()> steps;
    return steps;
}

bool engine_at_startup(void (*step)()) {
    startup_steps().push_back(step);
    // The result lets a call initialise a global variable. Steps added after engine_start are not
    // run.
    return true;
}

void engine_start() {
    // Static, so that the address handed to vorn_startup stays valid after this function returns.
    static const vorn_host_hooks hooks = {
        .report_error = report_error,
        .print_formatted = print_formatted,
        .write_output = write_output,
        .format_to_smart_string = kiv_printf_to_smart_string,
        .format_to_smart_str = kiv_printf_to_smart_str,
    };
    vorn_startup(&hooks);
    vorn_register_standard_ini_entries();
    executor_globals.precision = 14; // the host's directive
    // Steps run after the basic startup but before the modules start, so what they register is
    // there in time.
    for (auto step : startup_steps()) step();
    vorn_startup_modules();
    vorn_collect_module_handlers();
    vorn_interned_strings_switch_storage(true);
    vorn_interned_strings_activate();
    vorn_activate();
}

void engine_stop() {
    vorn_deactivate();
    virtual_cwd_deactivate();
    vorn_interned_strings_deactivate();
    vorn_interned_strings_switch_storage(false);
    // The memory manager is shut down in two stages: once for the request, then fully, after
    // vorn_shutdown has finished. The interned strings go last.
    shutdown_memory_manager(true, false);
    vorn_shutdown();
    shutdown_memory_manager(true, true);
    vorn_interned_strings_dtor();
}
