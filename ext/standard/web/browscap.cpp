// What a browser can do, looked up by its user agent in an ini file whose section names are patterns with * and ?.
#include <algorithm>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_from_above.h"
#include "main/zovu.h"

using std::string_view;

namespace {

// All strings of these records belong to browscap_data::texts.
struct browscap_property {
    vorn_string* key;
    vorn_string* value;
};

struct browscap_section {
    vorn_string* pattern;
    vorn_string* lower_pattern;
    vorn_string* parent; // null: none
    uint32_t first;      // its properties in the shared array
    uint32_t end;
    uint32_t literals; // how many bytes of the pattern are no wildcards
};

// A loaded file.
struct browscap_data {
    bool is_loaded;
    bool is_persistent;
    vorn_array sections; // by their names, as they are written
    vorn_array texts;    // each text once, as key and as value
    browscap_property* properties;
    uint32_t used;
    uint32_t capacity;
};

browscap_data process_data;
browscap_data request_data;
char request_filename[KIV_MAXPATHLEN]; // empty: the request has no file of its own

struct browscap_loader {
    browscap_data* data;
    const char* filename;
    browscap_section* current; // null: entries are dropped

    vorn_string* shared(string_view text);
    vorn_string* shared_lower(vorn_string* text);
    void start_section(vorn_string* name);
    void add_entry(vorn_string* key, vorn_string* value);
};

vorn_string* browscap_loader::shared(string_view text) {
    if (auto* known = vorn_hash_str_find_ptr<vorn_string>(&data->texts, text)) return known;
    vorn_string* copy = vorn_string_init(text, data->is_persistent);
    vorn_hash_add_ptr(&data->texts, copy, copy);
    vorn_string_release(copy); // it lives on as the key
    return copy;
}

vorn_string* browscap_loader::shared_lower(vorn_string* text) {
    vorn_string* lower = vorn_string_tolower(text);
    vorn_string* kept = shared(vorn_view(lower));
    vorn_string_release(lower);
    return kept;
}

bool is_wildcard(char c) { return c == '*' || c == '?'; }

void browscap_loader::start_section(vorn_string* name) {
    current = nullptr;
    if (name->len > UINT16_MAX)
        return vorn_error(E_WARNING, "Skipping excessively long pattern of length %zd", name->len);
    auto* section = vorn_hash_find_ptr<browscap_section>(&data->sections, name);
    if (!section) section = static_cast<browscap_section*>(pemalloc(sizeof *section, data->is_persistent));
    auto literals = static_cast<uint32_t>(name->len - std::ranges::count_if(vorn_view(name), is_wildcard));
    *section = {shared(vorn_view(name)), shared_lower(name), nullptr, data->used, data->used, literals};
    vorn_hash_add_ptr(&data->sections, section->pattern, section);
    current = section;
}

string_view normalised(vorn_string* value) {
    for (const char* word : {"on", "yes", "true"})
        if (vorn_string_equals_ci(value, word)) return "1";
    for (const char* word : {"no", "off", "none", "false"})
        if (vorn_string_equals_ci(value, word)) return "";
    return vorn_view(value);
}

void browscap_loader::add_entry(vorn_string* key, vorn_string* value) {
    value = shared(normalised(value));
    if (!vorn_string_equals_ci(key, "parent")) {
        if (data->used == data->capacity) {
            uint32_t capacity = std::max(2 * data->capacity, 16384u);
            data->properties = static_cast<browscap_property*>(
                perealloc(data->properties, capacity * sizeof(browscap_property), data->is_persistent));
            data->capacity = capacity;
        }
        data->properties[data->used] = {shared_lower(key), value};
        current->end = ++data->used;
    } else if (vorn_string_equals_ci(value, current->pattern)) {
        vorn_error(E_CORE_WARNING,
                   "Invalid browscap ini file: 'Parent' value cannot be same as the section name: %s (in file %s)",
                   current->pattern->bytes, filename);
    } else {
        current->parent = value;
    }
}

void take_statement(vval* first, vval* second, vval*, int kind, void* argument) {
    auto* loader = static_cast<browscap_loader*>(argument);
    if (kind == VORN_INI_PARSER_SECTION) loader->start_section(first->str);
    else if (kind == VORN_INI_PARSER_ENTRY && second && loader->current) loader->add_entry(first->str, second->str);
}

// A file that can be opened counts as loaded, whatever is wrong in it.
bool load(const char* filename, browscap_data* data, bool persistent) {
    vorn_file_handle file{.filename = filename, .type = VORN_HANDLE_FP};
    if (!(file.handle.fp = std::fopen(filename, "re"))) {
        vorn_error(E_CORE_WARNING, "Cannot open '%s' for reading", filename);
        return false;
    }
    *data = {.is_loaded = true, .is_persistent = persistent};
    vorn_hash_init(&data->sections, 0, nullptr, persistent);
    vorn_hash_init(&data->texts, 0, nullptr, persistent);
    browscap_loader loader{data, filename};
    if (vorn_guard([&] { vorn_parse_ini_file(&file, true, INI_SCANNER_RAW, take_statement, &loader); })) return true;
    vorn_file_handle_dtor(&file);
    vorn_bailout();
}

void unload(browscap_data* data) {
    if (!std::exchange(data->is_loaded, false)) return;
    for (vorn_hash_bucket& bucket : vorn_each(&data->sections)) pefree(bucket.val.ptr, data->is_persistent);
    vorn_hash_destroy(&data->sections);
    vorn_hash_destroy(&data->texts);
    pefree(data->properties, data->is_persistent);
}

// Whether the text starts with this piece of a pattern, which has no *.
bool starts_with_piece(string_view text, string_view piece) {
    return piece.size() <= text.size() &&
           std::equal(piece.begin(), piece.end(), text.begin(), [](char p, char t) { return p == t || p == '?'; });
}

size_t find_piece(string_view text, string_view piece) {
    string_view literal = piece.substr(0, piece.find('?'));
    size_t at = text.find(literal);
    while (at != text.npos && !starts_with_piece(text.substr(at), piece)) at = text.find(literal, at + 1);
    return at;
}

// Each piece between two stars is taken where it first fits, so nothing has to be tried twice. A file has many
// thousands of patterns: as regular expressions they would drive those of the scripts out of the cache.
bool matches(string_view pattern, string_view agent) {
    size_t star = pattern.find('*');
    if (!starts_with_piece(agent, pattern.substr(0, star))) return false;
    if (star == pattern.npos) return agent.size() == pattern.size();
    agent.remove_prefix(star);
    for (pattern.remove_prefix(star + 1); (star = pattern.find('*')) != pattern.npos; pattern.remove_prefix(star + 1)) {
        size_t at = find_piece(agent, pattern.substr(0, star));
        if (at == agent.npos) return false;
        agent.remove_prefix(at + star);
    }
    return agent.size() >= pattern.size() && starts_with_piece(agent.substr(agent.size() - pattern.size()), pattern);
}

const browscap_section* find_section(const browscap_data& data, string_view name) {
    return vorn_hash_str_find_ptr<browscap_section>(&data.sections, name);
}

// The pattern with the most literal bytes wins, and of these the first. The agent is in lower case.
const browscap_section* find_browser(const browscap_data& data, string_view agent) {
    const browscap_section* best = find_section(data, agent);
    if (best) return best;
    for (vorn_hash_bucket& bucket : vorn_each(&data.sections)) {
        auto* section = static_cast<const browscap_section*>(bucket.val.ptr);
        if (section->literals > agent.size()) continue;
        if (vorn_string_equals(section->lower_pattern, agent)) return section;
        if ((!best || section->literals > best->literals) && matches(vorn_view(section->lower_pattern), agent))
            best = section;
    }
    return best ? best : find_section(data, "Default Browser Capability Settings");
}

// The regular expression that means the same as the pattern.
vorn_string* as_regex(string_view pattern) {
    smart_str regex{};
    smart_str_append(&regex, "~^");
    for (char c : pattern) {
        if (is_wildcard(c)) smart_str_append(&regex, '.');
        else if (string_view{".\\()~+[]{}|^$"}.find(c) != string_view::npos) smart_str_append(&regex, '\\');
        if (c != '?') smart_str_append(&regex, c);
    }
    smart_str_append(&regex, "$~");
    return smart_str_extract(&regex);
}

// The texts are copied, since those of the process must not be counted by a request.
void describe(const browscap_data& data, const browscap_section* section, vval* result) {
    array_init(result);
    add_assoc_str(result, "browser_name_regex", as_regex(vorn_view(section->lower_pattern)));
    add_assoc_string(result, "browser_name_pattern", vorn_view(section->pattern));
    if (section->parent) add_assoc_string(result, "parent", vorn_view(section->parent));

    vorn_array seen;
    vorn_hash_init(&seen, 0, nullptr);
    while (section && vorn_hash_index_add_empty_element(&seen, reinterpret_cast<uintptr_t>(section))) {
        for (auto [key, value] : std::span(data.properties + section->first, data.properties + section->end))
            if (!vorn_symtable_find(result->arr, key)) add_assoc_string(result, vorn_view(key), vorn_view(value));
        section = section->parent ? find_section(data, vorn_view(section->parent)) : nullptr;
    }
    vorn_hash_destroy(&seen);
}

// Null after a warning.
const browscap_data* data_for_request() {
    if (*request_filename)
        return request_data.is_loaded || load(request_filename, &request_data, false) ? &request_data : nullptr;
    if (process_data.is_loaded) return &process_data;
    kiv_warn("browscap ini directive not set");
    return nullptr;
}

vorn_string* agent_of_request() {
    vorn_is_auto_global("_SERVER");
    vorn_array* server = kiv_server_variables();
    vval* agent = server ? vorn_hash_str_find(server, "HTTP_USER_AGENT") : nullptr;
    return agent && vval_deref(agent)->is_string() ? vval_deref(agent)->str : nullptr;
}

void fn_get_browser(vorn_execute_data* frame, vval* return_value) {
    const browscap_data* data = data_for_request();
    if (!data) return return_value->set_false();
    vorn_string* agent = nullptr;
    bool as_array = false;
    if (!read_args(frame, OPTIONAL, or_null(agent), as_array)) return;
    return_value->set_false();
    if (!agent && !(agent = agent_of_request()))
        return kiv_warn("HTTP_USER_AGENT variable is not set, cannot determine user agent name");
    vorn_string* lower = vorn_string_tolower(agent);
    const browscap_section* section = find_browser(*data, vorn_view(lower));
    vorn_string_release(lower);
    if (!section) return;
    describe(*data, section, return_value);
    if (!as_array) convert_to_object(return_value);
}

int kiv_browscap_module_startup(int, int) {
    const char* filename = vorn_ini_string("browscap");
    // The hooks of a request are needed even if this fails: the request may have a file of its own.
    if (filename && *filename) load(filename, &process_data, true);
    return SUCCESS;
}

int kiv_browscap_module_shutdown(int, int) {
    unload(&process_data);
    return SUCCESS;
}

int kiv_browscap_request_shutdown(int, int) {
    unload(&request_data);
    *request_filename = 0;
    return SUCCESS;
}

} // namespace

int kiv_browscap_change(const char* filename, int stage) {
    if (stage == VORN_INI_STAGE_STARTUP) return SUCCESS;
    if (stage != VORN_INI_STAGE_ACTIVATE && stage != VORN_INI_STAGE_DEACTIVATE) return FAILURE;
    char resolved[KIV_MAXPATHLEN] = "";
    if (stage == VORN_INI_STAGE_ACTIVATE && !vare_realpath(filename, resolved)) return FAILURE;
    unload(&request_data);
    std::strcpy(request_filename, resolved);
    return SUCCESS;
}

extern const kiv_submodule kiv_submodule_browscap = {
    .name = "browscap",
    .startup = kiv_browscap_module_startup,
    .shutdown = kiv_browscap_module_shutdown,
    .request_shutdown = kiv_browscap_request_shutdown,
};

extern const vorn_function_entry kiv_functions_browscap[] = {
    function<"get_browser($browser_name=, $return_array=)">(fn_get_browser),
    function_table_end,
};
