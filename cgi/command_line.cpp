#include "command_line.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "Vorn/base/vorn_sort.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "cgi_front.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/script/info.h"
#include "main/kiv_getopt.h"
#include "main/kiv_output.h"
#include "main/zovu.h"

using std::string_view;

namespace {

constexpr kiv_option cgi_option_table[] = {
    {'a', 0, "interactive"},
    {'b', 1, "bindpath"},
    {'C', 0, "no-chdir"},
    {'c', 1, "kiv-ini"},
    {'d', 1, "define"},
    {'e', 0, "profile-info"},
    {'f', 1, "file"},
    {'h', 0, "help"},
    {'i', 0, "info"},
    {'l', 0, "syntax-check"},
    {'m', 0, "modules"},
    {'n', 0, "no-kiv-ini"},
    {'q', 0, "no-header"},
    {'s', 0, "syntax-highlight"},
    {'s', 0, "syntax-highlighting"},
    {'w', 0, "strip"},
    {'?', 0, "usage"},
    {'v', 0, "version"},
    {'z', 1, "vorn-extension"},
    {'T', 1, "timing"},
    {'-', 0, nullptr},
};

// One pass over the options.
struct option_scan {
    const cgi_command_line& line;
    bool show_errors = false;
    char* argument = nullptr;
    int index = 1;

    int next() { return kiv_getopt(line.argc, line.argv, cgi_option_table, &argument, &index, show_errors, 0); }
};

char* copy_text(string_view text) { return strndup(text.data(), text.size()); }

// "foo" → foo=1, "foo=;x" → foo=";x"
std::string definition(string_view text) {
    size_t equals = text.find('=');
    if (equals == text.npos) return std::string{text} + "=1\n";
    string_view name = text.substr(0, equals + 1), value = text.substr(equals + 1);
    bool is_plain = value.empty() || value[0] == '"' || value[0] == '\'' ||
                    (static_cast<signed char>(value[0]) > 0 && std::isalnum(value[0]));
    return is_plain ? std::string{text} + "\n" : std::string{name} + '"' + std::string{value} + "\"\n";
}

void print_usage(const char* program) {
    const char* slash = std::strrchr(program, '/');
    const char* name = slash ? slash + 1 : "kiv";
    kiv_printf("Usage: %s [-q] [-h] [-s] [-v] [-i] [-f <file>]\n"
               "       %s <file> [args...]\n"
               "  -a               Run interactively\n"
               "  -b <address:port>|<port> Bind Path for external FASTCGI Server mode\n"
               "  -C               Do not chdir to the script's directory\n"
               "  -c <path>|<file> Look for kiv.ini file in this directory\n"
               "  -n               No kiv.ini file will be used\n"
               "  -d foo[=bar]     Define INI entry foo with value 'bar'\n"
               "  -e               Generate extended information for debugger/profiler\n"
               "  -f <file>        Parse <file>.  Implies `-q'\n"
               "  -h               This help\n"
               "  -i               KIV information\n"
               "  -l               Syntax check only (lint)\n"
               "  -m               Show compiled in modules\n"
               "  -q               Quiet-mode.  Suppress HTTP Header output.\n"
               "  -s               Display colour syntax highlighted source.\n"
               "  -v               Version number\n"
               "  -w               Display source with stripped comments and whitespace.\n"
               "  -z <file>        Load Vorn extension <file>.\n"
               "  -T <count>       Measure execution time of script repeated <count> times.\n",
               name, name);
}

// A query without "=" reaches CGI programs as arguments.
bool query_looks_like_options() {
    const char* query = std::getenv("QUERY_STRING");
    if (!query || std::strchr(query, '=')) return false;
    std::string decoded = query;
    decoded.resize(kiv_url_decode(decoded.data(), decoded.size()));
    size_t start = 0;
    while (start < decoded.size() && decoded[start] > 0 && decoded[start] <= ' ') ++start;
    return start < decoded.size() && decoded[start] == '-';
}

void hide_headers() { zovu_globals.headers_sent = zovu_globals.request_info.no_headers = true; }

void print_modules() {
    vorn_array sorted;
    vorn_hash_init(&sorted, module_registry.count, nullptr);
    vorn_hash_copy(&sorted, &module_registry, nullptr);
    auto by_name = [](const vorn_hash_bucket* a, const vorn_hash_bucket* b) -> int {
        const std::string_view first = static_cast<vorn_module_entry*>(a->val.ptr)->name,
                               second = static_cast<vorn_module_entry*>(b->val.ptr)->name;
        return vorn_binary_strcasecmp(first.data(), first.size(), second.data(), second.size());
    };
    vorn_hash_sort_ex(&sorted, vorn_sort, by_name, false);
    kiv_printf("[KIV Modules]\n");
    for (vorn_hash_bucket& module : vorn_each(&sorted))
        kiv_printf("%s\n", static_cast<vorn_module_entry*>(module.val.ptr)->name);
    vorn_hash_destroy(&sorted);

    vorn_llist extensions;
    vorn_llist_copy(&extensions, &vorn_extensions);
    extensions.dtor = nullptr; // a copy owns nothing
    vorn_llist_sort(&extensions, [](const vorn_llist_element** a, const vorn_llist_element** b) {
        auto name = [](const vorn_llist_element* e) { return reinterpret_cast<const vorn_extension*>(e->data)->name; };
        return std::strcmp(name(*a), name(*b));
    });
    kiv_printf("\n[Vorn Modules]\n");
    vorn_llist_for_each<vorn_extension>(&extensions, [](vorn_extension* e) { kiv_printf("%s\n", e->name); });
    vorn_llist_destroy(&extensions);
    kiv_printf("\n");
}

void print_version() {
    kiv_printf("KIV %s (%s) (built: %s)\nBy the Kiv developers\n%s", KIV_VERSION, zovu_module_record.name,
               kiv_build_date, get_vorn_version());
}

void print_information() { kiv_print_info(-1); }

// The exit status.
int print_in_request(void (*print)(), bool with_headers) {
    if (kiv_request_startup() != SUCCESS) return -1;
    if (!with_headers) hide_headers();
    vorn_guard(print);
    kiv_request_shutdown(nullptr);
    return 0;
}

} // namespace

void cgi_command_line::read_startup_options(zovu_module* module) {
    is_query = query_looks_like_options();
    if (is_query) return;
    std::string definitions;
    option_scan options{*this};
    for (int letter; (letter = options.next()) != KIV_OPTIONS_END;) switch (letter) {
        case 'b':
            std::free(bind_path);
            bind_path = copy_text(options.argument);
            break;
        case 'c':
            std::free(module->kiv_ini_path_override);
            module->kiv_ini_path_override = copy_text(options.argument);
            break;
        case 'd': definitions += definition(options.argument); break;
        case 'n': module->kiv_ini_ignore = 1; break;
        case 's': behaviour = CGI_HIGHLIGHT; break;
        }
    if (!definitions.empty()) module->ini_entries = copy_text(definitions);
}

bool cgi_command_line::read_process_options(int* status) {
    if (is_query) return true;
    option_scan options{*this, true};
    for (int letter; (letter = options.next()) != KIV_OPTIONS_END;) switch (letter) {
        case 'T': {
            const char* comma = std::strchr(options.argument, ',');
            warm_up_runs = comma ? std::atoll(options.argument) : 0;
            runs = std::atoll(comma ? comma + 1 : options.argument);
            is_measured = true;
            break;
        }
        case 'h':
        case '?':
        case KIV_OPTION_ERROR:
            *status = print_in_request([] { print_usage(cgi_front_module.executable_location); }, false);
            if (letter == KIV_OPTION_ERROR) *status = 1;
            return false;
        }
    return true;
}

bool cgi_command_line::read_run_options(int* status) {
    zovu_request_info& request = zovu_globals.request_info;
    char* file = nullptr;
    option_scan options{*this};
    for (int letter; (letter = options.next()) != KIV_OPTIONS_END;) switch (letter) {
        case 'C': zovu_globals.options |= ZOVU_OPTION_NO_CHDIR; break;
        case 'a':
            std::puts("Interactive mode enabled\n");
            std::fflush(stdout); // the script's output takes another way
            break;
        case 'e': compiler_globals.compiler_options |= VORN_COMPILE_EXTENDED_INFO; break;
        case 'f':
            file = options.argument;
            no_headers = true;
            break;
        case 'i': *status = print_in_request(print_information, !no_headers); return false;
        case 'l':
            no_headers = true;
            behaviour = CGI_LINT;
            break;
        case 'm': *status = print_in_request(print_modules, false); return false;
        case 'q': no_headers = true; break;
        case 'v': *status = print_in_request(print_version, false); return false;
        case 'w': behaviour = CGI_STRIP; break;
        case 'z': vorn_load_extension(options.argument); break;
        }

    // The script sees its own name as the first argument.
    arguments = {argv + options.index, argv + argc};
    if (file) arguments.insert(arguments.begin(), file);
    if (!arguments.empty()) {
        _efree(request.path_translated);
        request.path_translated = _estrdup(arguments[0]);
        request.argc = static_cast<int>(arguments.size());
        request.argv = arguments.data();
    }
    if (no_headers) hide_headers();
    if (!request.query_string && arguments.size() > 1) {
        query_string = arguments[1];
        for (size_t i = 2; i < arguments.size(); ++i)
            (query_string += core_globals.arg_separator_input) += arguments[i];
        request.query_string = query_string.data();
    }
    return true;
}
