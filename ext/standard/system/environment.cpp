// The process environment, and the script's command line.
#include <cstdlib>
#include <ctime>

#include <unistd.h>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_getopt.h"
#include "main/zovu.h"

namespace {

void fn_getenv(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    bool local_only = false;
    return_value->set_false();
    if (!read_args(frame, OPTIONAL, name, local_only)) return;
    if (!frame->num_args()) {
        array_init(return_value);
        return kiv_import_environment_variables(return_value);
    }
    if (char* value = local_only ? nullptr : zovu_getenv(name.data(), name.size())) {
        return_value->set_string(vorn_string_init_fast(std::string_view(value)));
        _efree(value);
    } else if (const char* own = std::getenv(name.data())) {
        return_value->set_string(vorn_string_init_fast(std::string_view(own)));
    }
}

// The environment's own "NAME=value", or null.
char* find_variable(std::string_view name) {
    for (char** variable = environ; variable && *variable; ++variable)
        if (std::strncmp(*variable, name.data(), name.size()) == 0 && (*variable)[name.size()] == '=') return *variable;
    return nullptr;
}

void fn_putenv(vorn_execute_data* frame, vval* return_value) {
    std::string_view setting;
    if (!read_args(frame, setting)) return;
    setting = setting.data(); // C text
    if (setting.empty() || setting[0] == '=') {
        kiv_warn("Invalid parameter syntax");
        return return_value->set_false();
    }
    std::string_view name = setting.substr(0, setting.find('='));
    vorn_array* changes = &basic_globals.putenv_table;
    vorn_hash_str_del(changes, name.data(), name.size()); // as it was before the request
    auto* change = emalloc<kiv_putenv_entry>();
    *change = {_estrndup(setting.data(), setting.size()), find_variable(name), _estrndup(name.data(), name.size()),
               name.size()};
    vval value = vorn_ptr_value(change);
    vorn_hash_str_update(changes, name.data(), name.size(), &value);
    if (name.size() == setting.size()) unsetenv(change->key);
    else if (putenv(change->setting) != 0) return return_value->set_false();
    if (name == "TZ") tzset();
    return_value->set_true();
}

// "name:" and "name::" in a request copy without the colons.
kiv_option long_option(vval* value) {
    vorn_string* text = vval_get_string(value);
    std::string_view name = vorn_view(text);
    int colons = 0;
    while (colons < 2 && name.ends_with(':')) ++colons, name.remove_suffix(1);
    kiv_option option{0, colons, _estrndup(name.data(), name.size())};
    vorn_string_release(text);
    return option;
}

bool is_option_letter(char c) { return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z'); }

// All options, and behind them the end of the table. Request memory.
kiv_option* make_options(std::string_view letters, vorn_array* names) {
    size_t count = 0;
    auto* options = emalloc_array<kiv_option>(letters.size() + (names ? names->count : 0) + 1);
    while (!letters.empty() && is_option_letter(letters[0])) {
        char letter = letters[0];
        letters.remove_prefix(1);
        int colons = 0;
        while (colons < 2 && letters.starts_with(':')) ++colons, letters.remove_prefix(1);
        options[count++] = {letter, colons, nullptr};
    }
    if (names)
        for (vorn_hash_bucket& bucket : vorn_each(names)) options[count++] = long_option(vval_deref(&bucket.val));
    options[count] = {'-', OPTION_WITHOUT, nullptr};
    return options;
}

void free_options(kiv_option* options) {
    for (kiv_option* option = options; option->letter != '-'; ++option) _efree(const_cast<char*>(option->name));
    _efree(options);
}

// $_SERVER['argv'], else $argv; null when there is no such array.
vorn_array* find_arguments() {
    vorn_is_auto_global("_SERVER");
    vorn_array* server = kiv_server_variables();
    vval* found = server ? vorn_hash_str_find_ind(server, "argv") : nullptr;
    if (!found) found = vorn_hash_str_find_ind(&executor_globals.symbol_table, "argv");
    found = found ? vval_deref(found) : nullptr;
    return found && found->is_array() ? vorn_array_for_call(found) : nullptr;
}

// An option that comes again collects its values in a list.
void add_option(vorn_array* result, std::string_view name, const char* argument) {
    vval value;
    if (argument) value.set_string(vorn_string_init_fast(std::string_view(argument)));
    else value.set_false();
    vval* known = vorn_symtable_str_find(result, name);
    if (!known) {
        vorn_symtable_str_update(result, name, &value);
        return;
    }
    if (!known->is_array()) {
        vval first = *known;
        array_init(known);
        vorn_hash_next_index_insert(known->arr, &first);
    }
    vorn_hash_next_index_insert(known->arr, &value);
}

void fn_getopt(vorn_execute_data* frame, vval* return_value) {
    std::string_view letters;
    vorn_array* names = nullptr;
    vval* index_variable = nullptr;
    return_value->set_false();
    if (!read_args(frame, letters, OPTIONAL, names, by_ref(index_variable))) return;
    vval one = vorn_long_value(1);
    if (index_variable) vval_replace(index_variable, &one);
    vorn_array* given = find_arguments();
    if (!given) return;

    // Text that the conversions made must stay until the end.
    int count = 0;
    auto* texts = emalloc_array<vorn_string*>(given->count);
    auto* arguments = emalloc_array<char*>(given->count + 1);
    for (vorn_hash_bucket& bucket : vorn_each(given)) {
        vval* value = vval_deref(&bucket.val);
        texts[count] = vval_get_string(value);
        arguments[count] = texts[count]->bytes;
        ++count;
    }
    arguments[count] = nullptr;

    kiv_option* options = make_options(letters, names);
    array_init(return_value);
    char* argument = nullptr;
    int index = 1, found;
    while ((found = kiv_getopt(count, arguments, options, &argument, &index, 0, 0)) != KIV_OPTIONS_END) {
        if (found != KIV_OPTION_ERROR) {
            const kiv_option& option = options[kiv_optidx];
            add_option(return_value->arr,
                       option.name ? std::string_view(option.name) : std::string_view(&option.letter, 1), argument);
        }
        argument = nullptr;
    }
    vval stopped = vorn_long_value(index);
    if (index_variable) vval_replace(index_variable, &stopped);
    free_options(options);
    for (int i = 0; i < count; ++i) vorn_string_release(texts[i]);
    _efree(texts);
    _efree(arguments);
}

} // namespace

extern const vorn_function_entry kiv_functions_environment[] = {
    function<"getenv($varname=, $local_only=)">(fn_getenv),
    function<"putenv($setting)">(fn_putenv),
    function<"getopt($options, $opts=, &$optind=)">(fn_getopt),
    function_table_end,
};
