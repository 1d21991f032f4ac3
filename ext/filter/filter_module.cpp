// The module "filter": the request's variables as they came, the default filter, and the functions of scripts.
#include <cstdlib>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_ini.h"
#include "filters.h"
#include "main/kiv.h"
#include "main/kiv_info.h"
#include "main/zovu.h"

namespace {

enum input_source : int64_t {
    INPUT_POST = PARSE_POST,
    INPUT_GET = PARSE_GET,
    INPUT_COOKIE = PARSE_COOKIE,
    INPUT_ENV = PARSE_ENV,
    INPUT_SERVER = PARSE_SERVER,
    INPUT_SESSION = PARSE_SESSION,
    INPUT_REQUEST = 99,
};

// Raw copies are kept only while there is a default filter. Without one the host's own arrays are raw, and they stay
// so, because a script that writes to $_GET changes a copy.
struct {
    vval raw[TRACK_VARS_FILES]; // numbered as the host's arrays; undefined until a variable of the source arrives
    int64_t default_filter;
    int64_t default_filter_flags;
} filter_globals;

bool has_default_filter() { return filter_globals.default_filter != FILTER_UNSAFE_RAW; }

// Where the host keeps a source's array; −1 when it has none.
int array_index_of(int64_t source) {
    switch (source) {
    case INPUT_POST: return TRACK_VARS_POST;
    case INPUT_GET: return TRACK_VARS_GET;
    case INPUT_COOKIE: return TRACK_VARS_COOKIE;
    case INPUT_ENV: return TRACK_VARS_ENV;
    case INPUT_SERVER: return TRACK_VARS_SERVER;
    default: return -1;
    }
}

vval* raw_array(int index) {
    vval* raw = &filter_globals.raw[index];
    if (raw->is_undef()) array_init(raw);
    return raw;
}

void register_twice(int index, const char* name, std::string_view text, vval* filtered) {
    vval* host = &core_globals.http_globals[index];
    uint32_t before = host->is_array() ? host->arr->count : 0;
    if (!before) vorn_store(&filter_globals.raw[index], {}); // the host may read a source a second time
    kiv_register_variable_ex(name, filtered, host);
    // What the host doesn't take stays out of the raw copy as well: a second cookie of a name, and a client's proxy.
    bool is_path = std::strchr(name + std::strcspn(name, "["), ']');
    if (index == TRACK_VARS_COOKIE && host->is_array() && host->arr->count == before && !is_path) return;
    if (index >= TRACK_VARS_SERVER && std::strcmp(name, "HTTP_PROXY") == 0) return;
    kiv_register_variable_safe(name, text.data(), text.size(), raw_array(index));
}

// The host asks this for each variable. The answer says whether the host is to register the text itself.
uint32_t kiv_filter_request_input(int source, const char* name, char** text, size_t length, size_t* new_length) {
    if (!has_default_filter()) return kiv_default_input_filter(source, name, text, length, new_length);
    vval value = vorn_text_value({*text, length});
    if (length)
        kiv_filter_apply_value(&value, filter_globals.default_filter, filter_globals.default_filter_flags, nullptr);
    if (int index = array_index_of(source); index >= 0) {
        register_twice(index, name, {*text, length}, &value);
        return 0;
    }
    if (source == PARSE_STRING) {
        convert_to_string(&value);
        _efree(std::exchange(*text, _estrndup(value.str->bytes, value.str->len)));
        if (new_length) *new_length = value.str->len;
    }
    vval_release(&value);
    return source == PARSE_STRING;
}

uint32_t kiv_filter_request_input_init() {
    for (vval& raw : filter_globals.raw) raw.set_undef();
    return SUCCESS;
}

// Variables of the process's environment reach the host's arrays without passing the filter, and the server's array
// begins as a copy of the environment's.
void complete_raw_array(int index) {
    const vval &host = core_globals.http_globals[index], &environment = filter_globals.raw[TRACK_VARS_ENV];
    if (!host.is_array()) return;
    vval* raw = raw_array(index);
    vval_separate(raw);
    if (environment.is_array() && &environment != raw) vorn_hash_merge(raw->arr, environment.arr, vval_add_ref, false);
    vorn_hash_merge(raw->arr, host.arr, vval_add_ref, false);
}

// The raw variables of a source, or null when it has none.
vval* kiv_filter_input_source(int64_t source) {
    if (source == INPUT_SESSION) kiv_warn("INPUT_SESSION is not yet implemented");
    if (source == INPUT_REQUEST) kiv_warn("INPUT_REQUEST is not yet implemented");
    int index = array_index_of(source);
    if (index < 0) return nullptr;
    if (source == INPUT_SERVER || source == INPUT_ENV) {
        vorn_is_auto_global(source == INPUT_ENV ? "_ENV" : "_SERVER");
        if (has_default_filter()) complete_raw_array(index);
    }
    vval* variables = has_default_filter() ? &filter_globals.raw[index] : &core_globals.http_globals[index];
    return variables->is_array() && variables->arr->count ? variables : nullptr;
}

vval* find_input(int64_t source, vorn_string* name) {
    vval* variables = kiv_filter_input_source(source);
    return variables ? vorn_symtable_find(variables->arr, name) : nullptr;
}

bool is_known_id(int64_t id) { return (id >= 256 && id <= 277) || (id >= 512 && id <= 523) || id == FILTER_CALLBACK; }

bool is_definition(const vval* definition) {
    return !definition || definition->is_array() || (definition->is_long() && is_known_id(definition->num));
}

// A missing input gives null and a failed one false, or the other way round with FILTER_NULL_ON_FAILURE.
void report_missing(vval* flags, vval* return_value) {
    if (flags && vval_get_long(flags) & FILTER_NULL_ON_FAILURE) return_value->set_false();
    else return_value->set_null();
}

// The result gets a filtered copy of the value.
void filter_copy(vval* result, const vval* value, int64_t id, vval* argument, int64_t flags) {
    vval copy;
    vval_copy_deref(&copy, value);
    kiv_filter_apply_args(&copy, id, argument, flags);
    vval_move(result, &copy);
}

void kiv_filter_apply_definition(vval* input, vval* definition, vval* result, bool add_empty) {
    if (!definition || !definition->is_array())
        return filter_copy(result, input, definition ? definition->num : FILTER_UNSAFE_RAW, nullptr,
                           FILTER_REQUIRE_ARRAY);
    array_init(result);
    for (vorn_hash_bucket& entry : vorn_each(definition->arr)) {
        if (!entry.key || !entry.key->len) {
            vorn_store(result, vorn_bool_value(false));
            return kiv_warn("%s keys are not allowed in the definition array", entry.key ? "Empty" : "Numeric");
        }
        vval filtered = vorn_null_value();
        if (vval* found = vorn_hash_find_ind(input->arr, entry.key)) {
            vval argument;
            vval_copy_deref(&argument, &entry.val);
            filter_copy(&filtered, found, FILTER_ID_IN_ARGUMENT, &argument, FILTER_REQUIRE_SCALAR);
            vval_release(&argument);
        } else if (!add_empty) {
            continue;
        }
        vorn_hash_update(result->arr, entry.key, &filtered);
    }
}

void fn_filter_var(vorn_execute_data* frame, vval* return_value) {
    vval *value, *argument = nullptr;
    int64_t id = FILTER_UNSAFE_RAW;
    if (!read_args(frame, value, OPTIONAL, id, argument)) return;
    if (is_known_id(id)) filter_copy(return_value, value, id, argument, FILTER_REQUIRE_SCALAR);
    else return_value->set_false();
}

void fn_filter_input(vorn_execute_data* frame, vval* return_value) {
    int64_t source, id = FILTER_UNSAFE_RAW;
    vorn_string* name;
    vval* argument = nullptr;
    if (!read_args(frame, source, name, OPTIONAL, id, argument)) return;
    if (!is_known_id(id)) return return_value->set_false();
    if (vval* found = find_input(source, name))
        return filter_copy(return_value, found, id, argument, FILTER_REQUIRE_SCALAR);
    if (vval* substitute = kiv_filter_option(kiv_filter_option(argument, "options"), "default"))
        return vval_copy(return_value, substitute);
    report_missing(argument && argument->is_long() ? argument : kiv_filter_option(argument, "flags"), return_value);
}

void fn_filter_var_array(vorn_execute_data* frame, vval* return_value) {
    vorn_array* data;
    vval* definition = nullptr;
    bool add_empty = true;
    if (!read_args(frame, data, OPTIONAL, definition, add_empty)) return;
    vval input = vorn_array_value(data);
    if (is_definition(definition)) kiv_filter_apply_definition(&input, definition, return_value, add_empty);
    else return_value->set_false();
}

void fn_filter_input_array(vorn_execute_data* frame, vval* return_value) {
    int64_t source;
    vval* definition = nullptr;
    bool add_empty = true;
    if (!read_args(frame, source, OPTIONAL, definition, add_empty)) return;
    if (!is_definition(definition)) return return_value->set_false();
    if (vval* input = kiv_filter_input_source(source))
        kiv_filter_apply_definition(input, definition, return_value, add_empty);
    else report_missing(kiv_filter_option(definition, "flags"), return_value);
}

void fn_filter_has_var(vorn_execute_data* frame, vval* return_value) {
    int64_t source;
    vorn_string* name;
    return_value->set_bool(read_args(frame, source, name) && find_input(source, name));
}

void fn_filter_list(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    for (const filter_table_entry& row : filter_table) add_next_index_string(return_value, row.name);
}

void fn_filter_id(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    if (!read_args(frame, name)) return;
    for (const filter_table_entry& row : filter_table)
        if (name == row.name) return return_value->set_long(row.id);
    return_value->set_false();
}

constexpr vorn_function_entry functions[] = {
    function<"filter_input($type, $variable_name, $filter=, $options=)">(fn_filter_input),
    function<"filter_var($variable, $filter=, $options=)">(fn_filter_var),
    function<"filter_input_array($type, $definition=, $add_empty=)">(fn_filter_input_array),
    function<"filter_var_array($data, $definition=, $add_empty=)">(fn_filter_var_array),
    function<"filter_list()">(fn_filter_list),
    function<"filter_has_var($type, $variable_name)">(fn_filter_has_var),
    function<"filter_id($filtername)">(fn_filter_id),
    function_table_end,
};

constexpr vorn_constant_entry constants[] = {
    {"INPUT_POST", INPUT_POST},
    {"INPUT_GET", INPUT_GET},
    {"INPUT_COOKIE", INPUT_COOKIE},
    {"INPUT_ENV", INPUT_ENV},
    {"INPUT_SERVER", INPUT_SERVER},
    {"INPUT_SESSION", INPUT_SESSION},
    {"INPUT_REQUEST", INPUT_REQUEST},
    {"FILTER_FLAG_NONE", 0},
    {"FILTER_REQUIRE_SCALAR", FILTER_REQUIRE_SCALAR},
    {"FILTER_REQUIRE_ARRAY", FILTER_REQUIRE_ARRAY},
    {"FILTER_FORCE_ARRAY", FILTER_FORCE_ARRAY},
    {"FILTER_NULL_ON_FAILURE", FILTER_NULL_ON_FAILURE},
    {"FILTER_VALIDATE_INT", FILTER_VALIDATE_INT},
    {"FILTER_VALIDATE_BOOLEAN", FILTER_VALIDATE_BOOLEAN},
    {"FILTER_VALIDATE_FLOAT", FILTER_VALIDATE_FLOAT},
    {"FILTER_VALIDATE_REGEXP", FILTER_VALIDATE_REGEXP},
    {"FILTER_VALIDATE_DOMAIN", FILTER_VALIDATE_DOMAIN},
    {"FILTER_VALIDATE_URL", FILTER_VALIDATE_URL},
    {"FILTER_VALIDATE_EMAIL", FILTER_VALIDATE_EMAIL},
    {"FILTER_VALIDATE_IP", FILTER_VALIDATE_IP},
    {"FILTER_VALIDATE_MAC", FILTER_VALIDATE_MAC},
    {"FILTER_DEFAULT", FILTER_UNSAFE_RAW},
    {"FILTER_UNSAFE_RAW", FILTER_UNSAFE_RAW},
    {"FILTER_SANITIZE_STRING", FILTER_SANITIZE_STRING},
    {"FILTER_SANITIZE_STRIPPED", FILTER_SANITIZE_STRING},
    {"FILTER_SANITIZE_ENCODED", FILTER_SANITIZE_ENCODED},
    {"FILTER_SANITIZE_SPECIAL_CHARS", FILTER_SANITIZE_SPECIAL_CHARS},
    {"FILTER_SANITIZE_FULL_SPECIAL_CHARS", FILTER_SANITIZE_FULL_SPECIAL_CHARS},
    {"FILTER_SANITIZE_EMAIL", FILTER_SANITIZE_EMAIL},
    {"FILTER_SANITIZE_URL", FILTER_SANITIZE_URL},
    {"FILTER_SANITIZE_NUMBER_INT", FILTER_SANITIZE_NUMBER_INT},
    {"FILTER_SANITIZE_NUMBER_FLOAT", FILTER_SANITIZE_NUMBER_FLOAT},
    {"FILTER_SANITIZE_MAGIC_QUOTES", FILTER_SANITIZE_MAGIC_QUOTES},
    {"FILTER_SANITIZE_ADD_SLASHES", FILTER_SANITIZE_ADD_SLASHES},
    {"FILTER_CALLBACK", FILTER_CALLBACK},
    {"FILTER_FLAG_ALLOW_OCTAL", FILTER_FLAG_ALLOW_OCTAL},
    {"FILTER_FLAG_ALLOW_HEX", FILTER_FLAG_ALLOW_HEX},
    {"FILTER_FLAG_STRIP_LOW", FILTER_FLAG_STRIP_LOW},
    {"FILTER_FLAG_STRIP_HIGH", FILTER_FLAG_STRIP_HIGH},
    {"FILTER_FLAG_ENCODE_LOW", FILTER_FLAG_ENCODE_LOW},
    {"FILTER_FLAG_ENCODE_HIGH", FILTER_FLAG_ENCODE_HIGH},
    {"FILTER_FLAG_ENCODE_AMP", FILTER_FLAG_ENCODE_AMP},
    {"FILTER_FLAG_NO_ENCODE_QUOTES", FILTER_FLAG_NO_ENCODE_QUOTES},
    {"FILTER_FLAG_EMPTY_STRING_NULL", FILTER_FLAG_EMPTY_STRING_NULL},
    {"FILTER_FLAG_STRIP_BACKTICK", FILTER_FLAG_STRIP_BACKTICK},
    {"FILTER_FLAG_ALLOW_FRACTION", FILTER_FLAG_ALLOW_FRACTION},
    {"FILTER_FLAG_ALLOW_THOUSAND", FILTER_FLAG_ALLOW_THOUSAND},
    {"FILTER_FLAG_ALLOW_SCIENTIFIC", FILTER_FLAG_ALLOW_SCIENTIFIC},
    {"FILTER_FLAG_SCHEME_REQUIRED", FILTER_FLAG_SCHEME_REQUIRED},
    {"FILTER_FLAG_HOST_REQUIRED", FILTER_FLAG_HOST_REQUIRED},
    {"FILTER_FLAG_PATH_REQUIRED", FILTER_FLAG_PATH_REQUIRED},
    {"FILTER_FLAG_QUERY_REQUIRED", FILTER_FLAG_QUERY_REQUIRED},
    {"FILTER_FLAG_IPV4", FILTER_FLAG_IPV4},
    {"FILTER_FLAG_IPV6", FILTER_FLAG_IPV6},
    {"FILTER_FLAG_NO_RES_RANGE", FILTER_FLAG_NO_RES_RANGE},
    {"FILTER_FLAG_NO_PRIV_RANGE", FILTER_FLAG_NO_PRIV_RANGE},
    {"FILTER_FLAG_HOSTNAME", FILTER_FLAG_HOSTNAME},
    {"FILTER_FLAG_EMAIL_UNICODE", FILTER_FLAG_EMAIL_UNICODE},
};

VORN_INI_HANDLER(kiv_filter_update_default) {
    filter_globals.default_filter = FILTER_UNSAFE_RAW;
    for (const filter_table_entry& row : filter_table)
        if (value && vorn_string_equals_ci(value, row.name)) filter_globals.default_filter = row.id;
    return SUCCESS;
}

VORN_INI_HANDLER(kiv_filter_update_default_flags) {
    filter_globals.default_filter_flags =
        value ? static_cast<int32_t>(std::strtol(value->bytes, nullptr, 10)) : int64_t{FILTER_FLAG_NO_ENCODE_QUOTES};
    return SUCCESS;
}

int kiv_filter_module_startup(int, int module_number) {
    static constexpr vorn_ini_entry_def directives[] = {
        ini_entry("filter.default", "unsafe_raw", INI_PERDIR | INI_SYSTEM, kiv_filter_update_default),
        ini_entry("filter.default_flags", nullptr, INI_PERDIR | INI_SYSTEM, kiv_filter_update_default_flags),
        ini_table_end,
    };
    vorn_register_ini_entries(directives, module_number);
    vorn_register_constants(constants, module_number);
    zovu_register_input_filter(kiv_filter_request_input, kiv_filter_request_input_init);
    return SUCCESS;
}

int kiv_filter_module_shutdown(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

int kiv_filter_request_shutdown(int, int) {
    for (vval& raw : filter_globals.raw) vorn_store(&raw, {});
    return SUCCESS;
}

void kiv_filter_module_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "Input Validation and Filtering", "enabled");
    kiv_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

extern "C" {
vorn_module_entry filter_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "filter",
    .functions = functions,
    .module_startup = kiv_filter_module_startup,
    .module_shutdown = kiv_filter_module_shutdown,
    .request_shutdown = kiv_filter_request_shutdown,
    .info = kiv_filter_module_info,
    .version = KIV_VERSION,
    .build_id = VORN_BUILD_ID,
};
}
