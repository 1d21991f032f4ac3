// The standard module: what its files have in common, and their start and end.
#include <array>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <numbers>

#include <sys/stat.h>

#include "Vorn/runtime/vorn_constants.h"
#include "basic_globals.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/numbers/kiv_math.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/script/info.h"
#include "ext/standard/streams/network_wrappers.h"
#include "ext/standard/values/incomplete_class.h"
#include "main/kiv.h"
#include "main/streams/glob_stream.h"
#include "standard.h"

extern "C" {
kiv_basic_globals basic_globals;
vorn_array kiv_standard_submodules;
}

#define KIV_FUNCTIONS(name) extern const vorn_function_entry kiv_functions_##name[];
#define KIV_SUBMODULE(name) extern const kiv_submodule kiv_submodule_##name;
#include "contents.inc"
#undef KIV_FUNCTIONS
#undef KIV_SUBMODULE

namespace {

constexpr const vorn_function_entry* function_tables[] = {
#define KIV_FUNCTIONS(name) kiv_functions_##name,
#define KIV_SUBMODULE(name)
#include "contents.inc"
#undef KIV_FUNCTIONS
#undef KIV_SUBMODULE
};

constexpr const kiv_submodule* submodules[] = {
#define KIV_FUNCTIONS(name)
#define KIV_SUBMODULE(name) &kiv_submodule_##name,
#include "contents.inc"
#undef KIV_FUNCTIONS
#undef KIV_SUBMODULE
};

bool is_started(const kiv_submodule* submodule) {
    return vorn_hash_str_exists(&kiv_standard_submodules, submodule->name, std::strlen(submodule->name));
}

void start_submodules(int type, int module_number) {
    for (const kiv_submodule* submodule : submodules)
        if (!submodule->startup || submodule->startup(type, module_number) == SUCCESS)
            vorn_hash_str_add_empty_element(&kiv_standard_submodules, submodule->name, std::strlen(submodule->name));
}

void run_hooks(kiv_module_hook kiv_submodule::*hook, int type, int module_number) {
    for (const kiv_submodule* submodule : submodules)
        if (submodule->*hook && is_started(submodule)) (submodule->*hook)(type, module_number);
}

struct url_wrapper {
    const char* protocol;
    kiv_stream_wrapper* wrapper;
    bool stays; // when the module ends
};
constexpr url_wrapper url_wrappers[] = {
    {"kiv", &kiv_stream_kiv_wrapper, false},   {"file", &kiv_plain_files_wrapper, true},
    {"glob", &kiv_glob_stream_wrapper, true},  {"data", &kiv_stream_rfc2397_wrapper, true},
    {"http", &kiv_stream_http_wrapper, false}, {"ftp", &kiv_stream_ftp_wrapper, false},
};

void register_constants(int module_number) {
    using namespace std::numbers;
    static constexpr vorn_constant_entry numbers[] = {
        {"CONNECTION_ABORTED", KIV_CONNECTION_ABORTED},
        {"CONNECTION_NORMAL", KIV_CONNECTION_NORMAL},
        {"CONNECTION_TIMEOUT", KIV_CONNECTION_TIMEOUT},
        {"INI_USER", INI_USER},
        {"INI_PERDIR", INI_PERDIR},
        {"INI_SYSTEM", INI_SYSTEM},
        {"INI_ALL", INI_ALL},
        {"INI_SCANNER_NORMAL", INI_SCANNER_NORMAL},
        {"INI_SCANNER_RAW", INI_SCANNER_RAW},
        {"INI_SCANNER_TYPED", INI_SCANNER_TYPED},
        {"KIV_URL_SCHEME", KIV_URL_SCHEME},
        {"KIV_URL_HOST", KIV_URL_HOST},
        {"KIV_URL_PORT", KIV_URL_PORT},
        {"KIV_URL_USER", KIV_URL_USER},
        {"KIV_URL_PASS", KIV_URL_PASS},
        {"KIV_URL_PATH", KIV_URL_PATH},
        {"KIV_URL_QUERY", KIV_URL_QUERY},
        {"KIV_URL_FRAGMENT", KIV_URL_FRAGMENT},
        {"KIV_QUERY_RFC1738", KIV_QUERY_RFC1738},
        {"KIV_QUERY_RFC3986", KIV_QUERY_RFC3986},
        {"KIV_ROUND_HALF_UP", KIV_ROUND_HALF_UP},
        {"KIV_ROUND_HALF_DOWN", KIV_ROUND_HALF_DOWN},
        {"KIV_ROUND_HALF_EVEN", KIV_ROUND_HALF_EVEN},
        {"KIV_ROUND_HALF_ODD", KIV_ROUND_HALF_ODD},
        {"M_E", e},
        {"M_LOG2E", log2e},
        {"M_LOG10E", log10e},
        {"M_LN2", ln2},
        {"M_LN10", ln10},
        {"M_PI", pi},
        {"M_PI_2", pi / 2},
        {"M_PI_4", pi / 4},
        {"M_1_PI", inv_pi},
        {"M_2_PI", 2 * inv_pi},
        {"M_SQRTPI", 1.772453850905516},
        {"M_2_SQRTPI", 2 * inv_sqrtpi},
        {"M_LNPI", 1.1447298858494002},
        {"M_EULER", egamma},
        {"M_SQRT2", sqrt2},
        {"M_SQRT1_2", sqrt2 / 2},
        {"M_SQRT3", sqrt3},
        {"INF", HUGE_VAL},
        {"NAN", std::numeric_limits<double>::quiet_NaN()},
    };
    vorn_register_constants(numbers, module_number);
}

// This is done between requests and not when one starts, since forms and sessions are read before the module's turn.
void reset_request_state() {
    kiv_basic_globals& g = basic_globals;
    vorn_hash_init(&g.putenv_table, 1, kiv_putenv_destructor);
    g.saved_umask = -1;
    g.locale_changed = false;
    g.locale_name = nullptr;
    g.mt_seeded = false;
    g.mt_mode = MT_RAND_MT19937;
    std::memset(g.strtok_table, 0, sizeof g.strtok_table);
    g.strtok_value.set_undef();
    g.strtok_start = g.strtok_next = nullptr;
    g.serialize = {};
    g.unserialize = {};
    g.serialize_lock = 0;
    g.array_walk_fci = g.user_compare_fci = {};
    g.array_walk_fci_cache = g.user_compare_fci_cache = {};
    g.page_uid = g.page_gid = g.page_inode = g.page_mtime = -1;
    g.shutdown_functions = nullptr;
    g.tick_functions = g.ended_tick_functions = nullptr;
    file_globals.default_context = nullptr;
}

int kiv_standard_module_startup(int type, int module_number) {
    kiv_basic_globals& g = basic_globals;
    g = {};
    g.mt_left = -1;
    reset_request_state();
    vorn_hash_init(&kiv_standard_submodules, 64, nullptr, true);

    for (const vorn_function_entry* functions : function_tables)
        vorn_register_functions(nullptr, functions, nullptr, type);
    g.incomplete_class = kiv_create_incomplete_class();
    register_constants(module_number);
    start_submodules(type, module_number);
    for (const url_wrapper& w : url_wrappers) kiv_register_url_stream_wrapper(w.protocol, w.wrapper);
    return SUCCESS;
}

int kiv_standard_module_shutdown(int type, int module_number) {
    for (const url_wrapper& w : url_wrappers)
        if (!w.stays) kiv_unregister_url_stream_wrapper(w.protocol);
    run_hooks(&kiv_submodule::shutdown, type, module_number);
    vorn_hash_destroy(&kiv_standard_submodules);
    return SUCCESS;
}

int kiv_standard_request_startup(int type, int module_number) {
    run_hooks(&kiv_submodule::request_startup, type, module_number);
    return SUCCESS;
}

// Script code can still follow this: a session's handler, and the wrappers and filters of streams that are open.
int kiv_standard_request_shutdown(int type, int module_number) {
    kiv_basic_globals& g = basic_globals;
    vval_release(&g.strtok_value);
    g.strtok_value.set_undef();
    g.strtok_start = nullptr;
    run_hooks(&kiv_submodule::request_shutdown, type, module_number);
    kiv_deactivate_ticks();
    for (vorn_llist** list : {&g.ended_tick_functions, &g.tick_functions})
        if (vorn_llist* ticks = std::exchange(*list, nullptr)) {
            vorn_llist_destroy(ticks);
            _efree(ticks);
        }
    return SUCCESS;
}

// Most of what a request leaves goes with its memory. What reaches beyond is taken back here, after all script code.
int kiv_standard_after_request() {
    kiv_basic_globals& g = basic_globals;
    vorn_hash_destroy(&g.putenv_table);
    if (g.saved_umask != -1) umask(static_cast<mode_t>(g.saved_umask));
    if (g.locale_changed) {
        std::setlocale(LC_ALL, "C");
        kiv_take_letters_from_environment();
        vorn_string_release_maybe(g.locale_name);
    }
    reset_request_state();
    for (const kiv_submodule* submodule : submodules)
        if (submodule->after_request) submodule->after_request();
    return SUCCESS;
}

void kiv_standard_module_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    for (const kiv_submodule* submodule : submodules)
        if (submodule->info && is_started(submodule)) submodule->info(module);
    kiv_info_print_table_end();
    display_ini_entries(module);
}

constexpr vorn_module_dep dependencies[] = {{"session", nullptr, nullptr, MODULE_DEP_OPTIONAL}, {}};

void fn_set_time_limit(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds;
    if (!read_args(frame, seconds)) return;
    char text[24];
    std::snprintf(text, sizeof text, "%ld", seconds);
    return_value->set_bool(vorn_ini_set("max_execution_time", text));
}

} // namespace

// Puts the variable back as it was before the request.
void kiv_putenv_destructor(vval* value) {
    auto* change = static_cast<kiv_putenv_entry*>(value->ptr);
    if (change->previous) putenv(change->previous);
    else unsetenv(change->key);
    if (std::strcmp(change->key, "TZ") == 0) tzset();
    _efree(change->setting);
    _efree(change->key);
    _efree(change);
}

static const vorn_function_entry kiv_functions_basic[] = {
    function<"set_time_limit($seconds)">(fn_set_time_limit),
    function_table_end,
};

vorn_module_entry standard_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .dependencies = dependencies,
    .name = "standard",
    .functions = kiv_functions_basic,
    .module_startup = kiv_standard_module_startup,
    .module_shutdown = kiv_standard_module_shutdown,
    .request_startup = kiv_standard_request_startup,
    .request_shutdown = kiv_standard_request_shutdown,
    .info = kiv_standard_module_info,
    .version = KIV_VERSION,
    .post_deactivate = kiv_standard_after_request,
    .build_id = VORN_BUILD_ID,
};
