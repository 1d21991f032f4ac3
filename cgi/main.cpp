// For now: runs one script file and prints what it prints. The host that replaces this is being built.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "vorn.h"
#include "vorn_compile.h"
#include "vorn_exceptions.h"
#include "vorn_execute.h"
#include "vorn_format.h"
#include "vorn_globals.h"
#include "vorn_modules.h"
#include "vorn_signal.h"

namespace {

const char* label(int level) {
    switch (level) {
    case E_WARNING:
    case E_CORE_WARNING:
    case E_COMPILE_WARNING:
    case E_USER_WARNING: return "Warning";
    case E_PARSE: return "Parse error";
    case E_NOTICE:
    case E_USER_NOTICE: return "Notice";
    case E_STRICT: return "Strict Standards";
    case E_DEPRECATED:
    case E_USER_DEPRECATED: return "Deprecated";
    case E_RECOVERABLE_ERROR: return "Recoverable fatal error";
    default: return "Fatal error";
    }
}

void report_error(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments) {
    if (executor_globals.error_reporting & level || level & E_CORE) {
        char* message;
        vorn_vspprintf(&message, 0, format, arguments);
        std::printf("\n%s: %s in %s on line %u\n", label(level), message, filename ? filename : "Unknown", lineno);
        _efree(message);
    }
    if (level & (E_ERROR | E_CORE_ERROR | E_COMPILE_ERROR | E_USER_ERROR | E_RECOVERABLE_ERROR)) {
        executor_globals.exit_status = 255;
        vorn_bailout();
    }
    if (level == E_PARSE) executor_globals.exit_status = 255;
}

size_t print_formatted(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text;
    size_t length = vorn_vspprintf(&text, 0, format, arguments);
    va_end(arguments);
    fwrite(text, 1, length, stdout);
    _efree(text);
    return length;
}

size_t write_output(const char* bytes, size_t length) { return fwrite(bytes, 1, length, stdout); }

} // namespace

int main(int argc, char** argv) {
    const char* path = argv[argc - 1];
    if (argc < 2) return std::fprintf(stderr, "usage: kiv-cgi FILE\n"), 2;

    vorn_signal_startup();
    vorn_host_hooks hooks{};
    hooks.report_error = report_error;
    hooks.print_formatted = print_formatted;
    hooks.write_output = write_output;
    hooks.format_to_smart_string = kiv_printf_to_smart_string;
    hooks.format_to_smart_str = kiv_printf_to_smart_str;
    vorn_startup(&hooks);
    vorn_utility_values values{".kiv", 4, false};
    vorn_set_uv(&values);
    vorn_register_standard_ini_entries();
    executor_globals.error_reporting = E_ALL;
    executor_globals.precision = 14;
    vorn_startup_modules();
    vorn_collect_module_handlers();
    vorn_interned_strings_switch_storage(true);

    vorn_interned_strings_activate();
    vorn_activate();
    vorn_activate_auto_globals();
    vorn_activate_modules();
    vorn_file_handle file{};
    file.type = VORN_HANDLE_FILENAME;
    file.filename = path;
    vorn_guard([&] { vorn_execute_scripts(INCLUDE_REQUIRE, nullptr, 1, &file); });
    vorn_guard([] {
        if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR);
    });
    vorn_call_destructors();
    std::fflush(stdout);
    vorn_guard([] { vorn_deactivate_modules(); });
    vorn_deactivate();
    std::fflush(stdout);
    std::_Exit(executor_globals.exit_status);
}
