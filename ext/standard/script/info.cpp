#include "info.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <ctime>

#include "Vorn/base/vorn_sort.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "Vorn/runtime/vorn_highlight.h"
#include "Vorn/runtime/vorn_probes.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/formats/html.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/transform.h"
#include "info_logos.h"
#include "main/kiv.h"
#include "main/kiv_output.h"
#include "main/streams/transports.h"
#include "main/zovu.h"

using namespace kiv_info;
using std::string_view;

namespace {

constexpr char developers[] = "The Kiv developers";
constexpr char kiv_address[] = "https://www.kiv.example/";
constexpr char vorn_address[] = "https://www.vorn.example/";
constexpr char hidden[] = "******";

void print_heading(const char* title) {
    if (!is_text()) {
        kiv_printf("<h2>%s</h2>\n", title);
        return;
    }
    kiv_info_print_table_start();
    kiv_info_print_table_header(1, title);
    kiv_info_print_table_end();
}

void print_logo(const char* address, const char* picture, const char* name) {
    if (!is_text())
        kiv_printf("<a href=\"%s\"><img border=\"0\" src=\"data:image/png;base64,%s\" alt=\"%s logo\" /></a>", address,
                   picture, name);
}

bool is_first_of_april() {
    time_t now = time(nullptr);
    tm today{};
    localtime_r(&now, &today);
    return today.tm_mon == 3 && today.tm_mday == 1;
}

// Streams' registries: the names in one row.
void print_registered(const char* label, const vorn_array* table) {
    if (!table) return kiv_info_print_table_row(2, label, "disabled");
    if (!vorn_hash_num_elements(table)) {
        char registered[128];
        std::snprintf(registered, sizeof registered, "Registered %s", label);
        return kiv_info_print_table_row(2, registered, "none registered");
    }
    kiv_printf(is_text() ? "\nRegistered %s => " : "<tr><td class=\"e\">Registered %s</td><td class=\"v\">", label);
    bool is_first = true;
    for (const vorn_hash_bucket& bucket : vorn_each(table)) {
        if (!bucket.key) continue;
        if (!std::exchange(is_first, false)) print(", ");
        print_value(vorn_view(bucket.key));
    }
    print_either("</td></tr>\n", "");
}

void print_general() {
    kiv_info_print_box_start(1);
    if (is_text()) {
        kiv_info_print_table_row(2, "KIV Version", KIV_VERSION);
    } else {
        print_logo(kiv_address, is_first_of_april() ? kiv_april_logo : kiv_logo, "KIV");
        kiv_printf("<h1 class=\"p\">KIV Version %s</h1>\n", KIV_VERSION);
    }
    kiv_info_print_box_end();

    auto row = [](const char* label, const char* value) { kiv_info_print_table_row(2, label, value); };
    auto number_row = [row](const char* label, int number) {
        char text[16];
        std::snprintf(text, sizeof text, "%d", number);
        row(label, text);
    };
    auto path_row = [row](const char* label, const char* path) { row(label, path ? path : "(none)"); };
    vorn_string* system = kiv_get_uname('a');
    const vorn_multibyte_provider* multibyte = vorn_multibyte_get_functions();
    char provider[128];
    if (multibyte) std::snprintf(provider, sizeof provider, "provided by %s", multibyte->name);

    kiv_info_print_table_start();
    row("System", system->bytes);
    row("Build Date", kiv_build_date);
    if (zovu_module_record.pretty_name) row("Server API", zovu_module_record.pretty_name);
    row("Virtual Directory Support", "disabled");
    row("Configuration File (kiv.ini) Path", KIV_CONFIG_FILE_PATH);
    path_row("Loaded Configuration File", kiv_ini_opened_path);
    path_row("Scan this dir for additional .ini files", kiv_ini_scanned_path);
    path_row("Additional .ini files parsed", kiv_ini_scanned_files);
    number_row("KIV API", VORN_MODULE_API_NO);
    number_row("KIV Extension", VORN_MODULE_API_NO);
    number_row("Vorn Extension", VORN_EXTENSION_API_NO);
    row("Vorn Extension Build", VORN_EXTENSION_BUILD_ID);
    row("KIV Extension Build", VORN_BUILD_ID);
    row("Debug Build", "no");
    row("Thread Safety", "disabled");
    row("Vorn Signal Handling", "enabled");
    row("Vorn Memory Manager", is_vorn_mm() ? "enabled" : "disabled");
    row("Vorn Multibyte Support", multibyte ? provider : "disabled");
    row("IPv6 Support", "enabled");
    row("DTrace Support", vorn_dtrace_enabled ? "enabled" : "available, disabled");
    print_registered("KIV Streams", _kiv_stream_get_url_stream_wrappers_hash());
    print_registered("Stream Socket Transports", kiv_stream_xport_get_hash());
    print_registered("Stream Filters", _kiv_get_stream_filters_hash());
    kiv_info_print_table_end();
    vorn_string_release(system);

    kiv_info_print_box_start(0);
    print_logo(vorn_address, vorn_logo, "Vorn");
    print("This program makes use of the Vorn Scripting Language Engine:");
    print_either("<br />", "\n");
    string_view engine = get_vorn_version();
    if (is_text()) print(engine);
    else vorn_html_puts(engine.data(), engine.size());
    kiv_info_print_box_end();
}

void print_modules() {
    vorn_array modules;
    vorn_hash_init(&modules, module_registry.count, nullptr);
    vorn_hash_copy(&modules, &module_registry, nullptr);
    auto entry = [](const vorn_hash_bucket& bucket) { return static_cast<vorn_module_entry*>(bucket.val.ptr); };
    auto by_name = [](const vorn_hash_bucket* a, const vorn_hash_bucket* b) -> int {
        const std::string_view first = static_cast<vorn_module_entry*>(a->val.ptr)->name,
                               second = static_cast<vorn_module_entry*>(b->val.ptr)->name;
        return vorn_binary_strcasecmp(first.data(), first.size(), second.data(), second.size());
    };
    vorn_hash_sort_ex(&modules, vorn_sort, by_name, false);
    auto has_section = [](const vorn_module_entry* module) { return module->info || module->version; };
    for (const vorn_hash_bucket& bucket : vorn_each(&modules))
        if (has_section(entry(bucket))) kiv_info_print_module(entry(bucket));

    print_heading("Additional Modules");
    kiv_info_print_table_start();
    kiv_info_print_table_header(1, "Module Name");
    for (const vorn_hash_bucket& bucket : vorn_each(&modules))
        if (!has_section(entry(bucket))) kiv_info_print_module(entry(bucket));
    kiv_info_print_table_end();
    vorn_hash_destroy(&modules);
}

// The password that a visitor logged in with, as it is or inside the header that brought it.
bool is_password(string_view name) { return name == "KIV_AUTH_PW" || name.ends_with("HTTP_AUTHORIZATION"); }

void print_environment() {
    print_heading("Environment");
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "Variable", "Value");
    for (char** variable = environ; variable && *variable; ++variable) {
        const char* equals = std::strchr(*variable, '=');
        if (!equals) continue;
        vorn_string* name = vorn_string_init(*variable, static_cast<size_t>(equals - *variable));
        kiv_info_print_table_row(2, name->bytes, is_password(vorn_view(name)) ? hidden : equals + 1);
        vorn_string_release(name);
    }
    kiv_info_print_table_end();
}

void print_array(vval* array) {
    if (is_text()) return vorn_print_vval_r(array, 0);
    vorn_string* text = vorn_print_vval_r_to_str(array, 0);
    print("<pre>");
    print_value(vorn_view(text));
    print("</pre>");
    vorn_string_release(text);
}

void print_superglobal(string_view name) {
    vorn_is_auto_global(name); // some are made now
    vval* found = vorn_hash_str_find_ind(&executor_globals.symbol_table, name);
    if (!found || !vval_deref(found)->is_array()) return;
    vval variables;
    vval_copy(&variables, vval_deref(found)); // printing an object may run code that changes the variable
    for (vorn_hash_bucket& bucket : vorn_each(variables.arr)) {
        vval* value = vval_deref(&bucket.val);
        print_either("<tr><td class=\"e\">", "");
        kiv_printf("$%s['", name.data());
        if (bucket.key) print_value(vorn_view(bucket.key));
        else kiv_printf("%ld", static_cast<int64_t>(bucket.h));
        print("']");
        print_either("</td><td class=\"v\">", " => ");
        if (bucket.key && is_password(vorn_view(bucket.key))) {
            print(hidden);
        } else if (value->is_array()) {
            print_array(value);
        } else {
            vorn_string* text = vval_get_string(value);
            if (text->len) print_value(vorn_view(text));
            else print_either("<i>no value</i>", "");
            vorn_string_release(text);
        }
        print_either("</td></tr>\n", "\n");
    }
    vval_release(&variables);
}

void print_variables() {
    print_heading("KIV Variables");
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "Variable", "Value");
    for (const char* name : {"KIV_SELF", "KIV_AUTH_TYPE", "KIV_AUTH_USER", "KIV_AUTH_PW"}) {
        vval* value = vorn_hash_str_find_ind(&executor_globals.symbol_table, string_view(name));
        if (value && vval_deref(value)->is_string())
            kiv_info_print_table_row(2, name, is_password(name) ? hidden : vval_deref(value)->str->bytes);
    }
    for (const char* name : {"_REQUEST", "_GET", "_POST", "_FILES", "_COOKIE", "_SERVER", "_ENV"})
        print_superglobal(name);
    kiv_info_print_table_end();
}

void print_licence() {
    static constexpr const char* paragraphs[] = {
        "You may use, copy, change and pass on this program under the terms of the licence that came with it.\n",
        ("It is given in the hope that it is useful, but as it is: nobody warrants that it does what you need or that "
         "it is free of faults.\n"),
        "If you got it without its licence, ask those who gave it to you, or the Kiv developers.\n",
    };
    if (is_text()) print("\nKIV License\n");
    else print_heading("KIV License"), kiv_info_print_box_start(0);
    bool is_first = true;
    for (const char* paragraph : paragraphs) {
        const bool opens = std::exchange(is_first, false);
        print_either(opens ? "<p>\n" : "<p>", opens ? "" : "\n");
        print(paragraph);
        print_either("</p>\n", "");
    }
    if (!is_text()) kiv_info_print_box_end();
}

struct credits_table {
    uint32_t section;
    const char* title;
    const char* left; // a second header; null: none
    const char* right;
    std::initializer_list<const char*> parts;
};
const credits_table credits[] = {
    {CREDITS_GENERAL,
     "KIV Authors",
     "Contribution",
     "Authors",
     {"Vorn Scripting Language Engine", "Extension Interface", "Server Interface", "Streams", "Standard Library"}},
    {CREDITS_ZOVU, "ZOVU Modules", "Contribution", "Authors", {"CGI / FastCGI"}},
    {CREDITS_MODULES,
     "Module Authors",
     "Module",
     "Authors",
     {"Core", "Date", "Filter", "Hash", "libxml", "OpenSSL", "PCNTL", "PCRE", "Reflection", "Session", "SKL", "Sodium",
      "Standard", "Zlib"}},
    {CREDITS_DOCS, "KIV Documentation", nullptr, nullptr, {"Authors", "Editors"}},
    {CREDITS_QA, "KIV Quality Assurance Team", nullptr, nullptr, {}},
    {CREDITS_WEB, "Websites and Infrastructure team", nullptr, nullptr, {"Website", "Infrastructure"}},
};

void print_team(const char* title) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(1, title);
    kiv_info_print_table_row(1, developers);
    kiv_info_print_table_end();
}

void print_credits_table(const credits_table& table) {
    if (!table.parts.size()) return print_team(table.title);
    kiv_info_print_table_start();
    kiv_info_print_table_colspan_header(2, table.title);
    if (table.left) kiv_info_print_table_header(2, table.left, table.right);
    for (const char* part : table.parts) kiv_info_print_table_row(2, part, developers);
    kiv_info_print_table_end();
}

void fn_kivinfo(vorn_execute_data* frame, vval* return_value) {
    int64_t what = INFO_ALL;
    if (!read_args(frame, OPTIONAL, what)) return;
    kiv_output_start_default();
    kiv_print_info(static_cast<int>(what));
    kiv_output_end();
    return_value->set_true();
}

void fn_kivcredits(vorn_execute_data* frame, vval* return_value) {
    int64_t flag = CREDITS_ALL;
    if (!read_args(frame, OPTIONAL, flag)) return;
    kiv_print_credits(static_cast<int>(flag));
    return_value->set_true();
}

void fn_kivversion(vorn_execute_data* frame, vval* return_value) {
    vorn_string* extension = nullptr;
    if (!read_args(frame, OPTIONAL, extension)) return;
    set_text_or_false(return_value, extension ? vorn_get_module_version(extension->bytes) : KIV_VERSION);
}

void fn_kiv_uname(vorn_execute_data* frame, vval* return_value) {
    string_view mode = "a";
    if (read_args(frame, OPTIONAL, mode)) return_value->set_string(kiv_get_uname(mode.data()[0]));
}

void fn_kiv_zovu_name(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) set_text_or_false(return_value, zovu_module_record.name);
}
void fn_kiv_ini_scanned_files(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) set_text_or_false(return_value, kiv_ini_scanned_files);
}
void fn_kiv_ini_loaded_file(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) set_text_or_false(return_value, kiv_ini_opened_path);
}

} // namespace

extern "C" {

void kiv_info_print_module(vorn_module_entry* module) {
    if (!module->info && !module->version) {
        kiv_printf(is_text() ? "%s\n" : "<tr><td class=\"v\">%s</td></tr>\n", module->name);
        return;
    }
    if (is_text()) {
        print_heading(module->name);
    } else {
        vorn_string* anchor = kiv_url_encode(module->name, std::strlen(module->name));
        kiv_strtolower(anchor->bytes, anchor->len);
        kiv_printf("<h2><a name=\"module_%s\">%s</a></h2>\n", anchor->bytes, module->name);
        vorn_string_release(anchor);
    }
    if (module->info) return module->info(module);
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "Version", module->version);
    kiv_info_print_table_end();
    display_ini_entries(module);
}

void kiv_info_print_css() {
    print("body {background-color: #fff; color: #222; font-family: sans-serif;}\n"
          "pre {margin: 0; font-family: monospace;}\n"
          "a:link {color: #009; text-decoration: none;}\n"
          "a:hover {text-decoration: underline;}\n"
          "table {border-collapse: collapse; border: 0; width: 934px; box-shadow: 1px 2px 3px #ccc;}\n"
          ".center {text-align: center;}\n"
          ".center table {margin: 1em auto; text-align: left;}\n"
          ".center th {text-align: center !important;}\n"
          "td, th {border: 1px solid #666; font-size: 75%; vertical-align: baseline; padding: 4px 5px;}\n"
          "h1 {font-size: 150%;}\n"
          "h2 {font-size: 125%;}\n"
          ".p {text-align: left;}\n"
          ".e {background-color: #ccf; width: 300px; font-weight: bold;}\n"
          ".h {background-color: #99c; font-weight: bold;}\n"
          ".v {background-color: #ddd; max-width: 300px; overflow-x: auto; word-wrap: break-word;}\n"
          ".v i {color: #999;}\n"
          "img {float: right; border: 0;}\n"
          "hr {width: 934px; background-color: #ccc; border: 0; height: 1px;}\n");
}

void kiv_info_print_style() {
    print("<style type=\"text/css\">\n");
    kiv_info_print_css();
    print("</style>\n");
}

void kiv_print_info_htmlhead() {
    print("<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Transitional//EN\" \"DTD/xhtml1-transitional.dtd\">\n"
          "<html xmlns=\"http://www.w3.org/1999/xhtml\"><head>\n");
    kiv_info_print_style();
    kiv_printf("<title>KIV %s - kivinfo()</title>", KIV_VERSION);
    print("<meta name=\"ROBOTS\" content=\"NOINDEX,NOFOLLOW,NOARCHIVE\" /></head>\n"
          "<body><div class=\"center\">\n");
}

vorn_string* kiv_info_html_esc(const char* text) {
    return kiv_escape_html_entities(text, std::strlen(text), 0, ENT_QUOTES, nullptr);
}

void kiv_print_info(int flag) {
    if (is_text()) print("kivinfo()\n");
    else kiv_print_info_htmlhead();
    if (flag & INFO_GENERAL) print_general();
    vorn_ini_sort_entries();
    if (flag & INFO_CONFIGURATION) {
        kiv_info_print_hr();
        if (is_text()) print_heading("Configuration");
        else print("<h1>Configuration</h1>\n");
        if (!(flag & INFO_MODULES)) {
            print_heading("KIV Core");
            display_ini_entries(nullptr);
        }
    }
    if (flag & INFO_MODULES) print_modules();
    if (flag & INFO_ENVIRONMENT) print_environment();
    if (flag & INFO_VARIABLES) print_variables();
    if (flag & INFO_CREDITS && !is_text()) {
        kiv_info_print_hr();
        kiv_print_credits(static_cast<int>(CREDITS_ALL & ~CREDITS_FULLPAGE));
    }
    if (flag & INFO_LICENSE) print_licence();
    print_either("</div></body></html>", "");
}

void kiv_print_credits(int flag) {
    const bool is_page = flag & CREDITS_FULLPAGE && !is_text();
    if (is_page) kiv_print_info_htmlhead();
    print_either("<h1>KIV Credits</h1>\n", "KIV Credits\n");
    if (flag & CREDITS_GROUP) print_team("KIV Group");
    if (flag & CREDITS_GENERAL) print_team(is_text() ? "Language Design & Concept" : "Language Design &amp; Concept");
    for (const credits_table& table : credits)
        if (static_cast<uint32_t>(flag) & table.section) print_credits_table(table);
    if (is_page) print("</div></body></html>\n");
}

vorn_string* kiv_get_uname(char mode) {
    utsname system;
    if (uname(&system) != 0) return vorn_string_init(string_view("Linux"));
    const char* part;
    switch (mode) {
    case 's': part = system.sysname; break;
    case 'n': part = system.nodename; break;
    case 'r': part = system.release; break;
    case 'v': part = system.version; break;
    case 'm': part = system.machine; break;
    default:
        return vorn_strpprintf(255, "%s %s %s %s %s", system.sysname, system.nodename, system.release, system.version,
                               system.machine);
    }
    return vorn_string_init(string_view(part));
}

int kiv_info_module_startup(int, int module_number) {
    static constexpr vorn_constant_entry constants[] = {
        {"INFO_GENERAL", INFO_GENERAL},
        {"INFO_CREDITS", INFO_CREDITS},
        {"INFO_CONFIGURATION", INFO_CONFIGURATION},
        {"INFO_MODULES", INFO_MODULES},
        {"INFO_ENVIRONMENT", INFO_ENVIRONMENT},
        {"INFO_VARIABLES", INFO_VARIABLES},
        {"INFO_LICENSE", INFO_LICENSE},
        {"INFO_ALL", INFO_ALL},
        {"CREDITS_GROUP", CREDITS_GROUP},
        {"CREDITS_GENERAL", CREDITS_GENERAL},
        {"CREDITS_ZOVU", CREDITS_ZOVU},
        {"CREDITS_MODULES", CREDITS_MODULES},
        {"CREDITS_DOCS", CREDITS_DOCS},
        {"CREDITS_FULLPAGE", CREDITS_FULLPAGE},
        {"CREDITS_QA", CREDITS_QA},
        {"CREDITS_ALL", CREDITS_ALL},
    };
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}
}

extern const kiv_submodule kiv_submodule_info = {.name = "info", .startup = kiv_info_module_startup};

extern const vorn_function_entry kiv_functions_info[] = {
    function<"kivinfo($what=)">(fn_kivinfo),
    function<"kivversion($extension=)">(fn_kivversion),
    function<"kivcredits($flag=)">(fn_kivcredits),
    function<"kiv_zovu_name()">(fn_kiv_zovu_name),
    function<"kiv_uname($mode=)">(fn_kiv_uname),
    function<"kiv_ini_scanned_files()">(fn_kiv_ini_scanned_files),
    function<"kiv_ini_loaded_file()">(fn_kiv_ini_loaded_file),
    function_table_end,
};
