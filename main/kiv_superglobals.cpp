// The request's arrays as scripts know them: _GET, _POST, _COOKIE, _SERVER, _ENV, _REQUEST, _FILES.
#include <strings.h>
#include <unistd.h>

#include <cstdlib>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "zovu.h"

using std::string_view;

namespace {

// Letters of variables_order and request_order; case doesn't matter.
bool holds_letter(const char* order, char letter) {
    return order && (std::strchr(order, letter) || std::strchr(order, letter + ('a' - 'A')));
}
bool is_wanted(char letter) { return holds_letter(core_globals.variables_order, letter); }

vval* empty_cell(int index) {
    vval fresh, *cell = &core_globals.http_globals[index];
    array_init(&fresh);
    vval_replace(cell, &fresh);
    return cell;
}

// The callbacks' result: there is nothing left to do when the script names the variable.
bool publish(vorn_string* name, const vval* array) {
    vval shared;
    vval_copy(&shared, array);
    vorn_hash_update(&executor_globals.symbol_table, name, &shared);
    return false;
}

bool create_from_text(vorn_string* name, int source, bool is_wanted) {
    if (is_wanted) zovu_module_record.treat_data(source, nullptr, nullptr);
    else empty_cell(source);
    return publish(name, &core_globals.http_globals[source]);
}

bool create_get(vorn_string* name) { return create_from_text(name, PARSE_GET, is_wanted('G')); }
bool create_cookie(vorn_string* name) { return create_from_text(name, PARSE_COOKIE, is_wanted('C')); }
bool create_post(vorn_string* name) {
    const char* method = zovu_globals.request_info.request_method;
    bool has_form = !zovu_globals.headers_sent && method && vorn_equals_ci(method, "POST");
    return create_from_text(name, PARSE_POST, is_wanted('P') && has_form);
}

bool create_files(vorn_string* name) {
    vval* files = &core_globals.http_globals[TRACK_VARS_FILES];
    return publish(name, files->is_undef() ? empty_cell(TRACK_VARS_FILES) : files);
}

// The header "Proxy" of a request arrives under the name of a setting.
void drop_client_proxy(vval* variables) {
    constexpr string_view name = "HTTP_PROXY";
    if (!vorn_hash_str_exists(variables->arr, name.data(), name.size())) return;
    if (const char* proxy = std::getenv(name.data())) add_assoc_string_ex(variables, name.data(), name.size(), proxy);
    else vorn_hash_str_del(variables->arr, name.data(), name.size());
}

void add_arguments(vval* server) {
    if (!zovu_globals.request_info.argc) return kiv_build_argv(zovu_globals.request_info.query_string, server);
    vorn_string* const names[] = {vorn_known(VORN_STR_ARGV), vorn_known(VORN_STR_ARGC)};
    vval* values[2];
    for (int i = 0; i < 2; ++i)
        if (values[i] = vorn_hash_find_ind(&executor_globals.symbol_table, names[i]); !values[i]) return;
    for (int i = 0; i < 2; ++i) {
        vval value;
        vval_copy_deref(&value, values[i]);
        vorn_hash_update(server->arr, names[i], &value);
    }
}

void add_request(vval* server) {
    const zovu_request_info& request = zovu_globals.request_info;
    const std::pair<string_view, const char*> texts[] = {
        {"KIV_AUTH_USER", request.auth_user},
        {"KIV_AUTH_PW", request.auth_password},
        {"KIV_AUTH_DIGEST", request.auth_digest},
    };
    for (auto [name, text] : texts)
        if (text) add_assoc_string_ex(server, name.data(), name.size(), text);
    const double time = zovu_get_request_time();
    constexpr string_view exact = "REQUEST_TIME_FLOAT", whole = "REQUEST_TIME";
    add_assoc_double_ex(server, exact.data(), exact.size(), time);
    add_assoc_long_ex(server, whole.data(), whole.size(), static_cast<int64_t>(time));
    if (core_globals.register_argc_argv) add_arguments(server);
}

bool create_server(vorn_string* name) {
    vval* server = empty_cell(TRACK_VARS_SERVER);
    if (is_wanted('S')) {
        if (zovu_module_record.register_server_variables) zovu_module_record.register_server_variables(server);
        add_request(server);
    }
    drop_client_proxy(server);
    return publish(name, server);
}

bool create_env(vorn_string* name) {
    vval* env = empty_cell(TRACK_VARS_ENV);
    if (is_wanted('E')) kiv_import_environment_variables(env);
    drop_client_proxy(env);
    return publish(name, env);
}

// Arrays under the same key are merged, too; other elements replace those that are there.
void merge(vorn_array* target, const vorn_array* source) {
    for (vorn_hash_bucket& b : vorn_each(source)) {
        vval* there = b.key ? vorn_hash_find(target, b.key) : vorn_hash_index_find(target, b.h);
        if (there && there->is_array() && b.val.is_array()) {
            vval_separate(there);
            merge(there->arr, b.val.arr);
            continue;
        }
        vval value;
        vval_copy(&value, &b.val);
        if (b.key) vorn_hash_update(target, b.key, &value);
        else vorn_hash_index_update(target, b.h, &value);
    }
}

bool create_request(vorn_string* name) {
    vval request;
    array_init(&request);
    const char* order = core_globals.request_order ? core_globals.request_order : core_globals.variables_order;
    constexpr string_view letters = "PGC"; // as the cells are numbered
    bool is_merged[letters.size()] = {};
    for (char letter : string_view{order ? order : ""}) {
        size_t index = letters.find(letter >= 'a' ? static_cast<char>(letter - ('a' - 'A')) : letter);
        if (index == letters.npos || std::exchange(is_merged[index], true)) continue;
        const vval& source = core_globals.http_globals[index];
        if (source.is_array()) merge(request.arr, source.arr);
    }
    publish(name, &request);
    vval_release(&request);
    return false;
}

void set_argument_variables(vorn_array* table, const vval* arguments, int64_t count) {
    vval list, number;
    vval_copy(&list, arguments);
    number.set_long(count);
    vorn_hash_update(table, vorn_known(VORN_STR_ARGV), &list);
    vorn_hash_update(table, vorn_known(VORN_STR_ARGC), &number);
}

} // namespace

extern "C" {

void (*kiv_import_environment_variables)(vval* target) = kiv_default_import_environment;

void kiv_startup_auto_globals() {
    auto add = [](string_view name, bool jit, bool (*create)(vorn_string*)) {
        vorn_register_auto_global(vorn_intern(name, true), jit, create);
    };
    const bool jit = core_globals.auto_globals_jit;
    add("_GET", false, create_get);
    add("_POST", false, create_post);
    add("_COOKIE", false, create_cookie);
    add("_SERVER", jit, create_server);
    add("_ENV", jit, create_env);
    add("_REQUEST", jit, create_request);
    add("_FILES", false, create_files);
}

int kiv_hash_environment() {
    for (vval& cell : core_globals.http_globals) cell.set_undef();
    vorn_activate_auto_globals();
    if (core_globals.register_argc_argv)
        kiv_build_argv(zovu_globals.request_info.query_string, &core_globals.http_globals[TRACK_VARS_SERVER]);
    return SUCCESS;
}

vorn_array* kiv_server_variables() {
    vval* server = vorn_hash_str_find_ind(&executor_globals.symbol_table, "_SERVER");
    server = server ? vval_deref(server) : nullptr;
    return server && server->is_array() ? server->arr : nullptr;
}

// The program's arguments, or what a query string such as "one+two" has instead.
void kiv_build_argv(const char* text, vval* target) {
    const zovu_request_info& request = zovu_globals.request_info;
    if (!request.argc && !target) return;
    vval list;
    array_init(&list);
    for (int i = 0; i < request.argc; ++i) add_next_index_string(&list, request.argv[i]);
    if (!request.argc && text && *text)
        for (const char* end; text; text = *end ? end + 1 : nullptr) {
            end = text + std::strcspn(text, "+");
            add_next_index_stringl(&list, text, static_cast<size_t>(end - text));
        }
    const int64_t count = list.arr->count;
    if (request.argc) set_argument_variables(&executor_globals.symbol_table, &list, count);
    if (target && target->is_array()) set_argument_variables(target->arr, &list, count);
    vval_release(&list);
}

void kiv_default_import_environment(vval* target) {
    for (char** entry = environ; *entry; ++entry) {
        string_view text = *entry, name = text.substr(0, text.find('='));
        if (name.empty() || name.size() == text.size() || name.find_first_of(" .[") != name.npos) continue;
        vval value = vorn_text_value(text.substr(name.size() + 1));
        vorn_symtable_str_update(target->arr, name, &value);
    }
}
}
