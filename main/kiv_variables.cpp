// Request variables: query strings, cookies and forms become arrays.
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "kiv_encodings.h"
#include "main/streams/kiv_streams.h"
#include "zovu.h"

using std::string_view;

namespace {

constexpr size_t form_block_size = 8192;
constexpr string_view white_space = " \t\n\v\f\r";

// Elements under keys as scripts write them; those of a symbol table lead to variables.

vval* find(vorn_array* table, string_view key) {
    vval* cell = vorn_symtable_str_find(table, key);
    return cell ? vval_follow(cell) : nullptr;
}

void remove(vorn_array* table, string_view key) {
    uint64_t index;
    if (vorn_handle_numeric_str(key.data(), key.size(), &index)) vorn_hash_index_del(table, index);
    else vorn_hash_str_del_ind(table, key.data(), key.size());
}

// An empty key appends. Null: there is no room behind the last element.
vval* store(vorn_array* table, string_view key, vval* value) {
    uint64_t index;
    if (key.empty()) {
        vval* cell = vorn_hash_next_index_insert(table, value);
        if (!cell) vval_release(value);
        return cell;
    }
    if (vorn_handle_numeric_str(key.data(), key.size(), &index)) return vorn_hash_index_update(table, index, value);
    return vorn_hash_str_update_ind(table, key.data(), key.size(), value);
}

// The array under a key, which takes the place of any other value.
vorn_array* array_under(vorn_array* table, string_view key, vval* replaced) {
    vval* cell = key.empty() ? nullptr : find(table, key);
    if (!cell) {
        vval fresh;
        array_init(&fresh);
        cell = store(table, key, &fresh);
        return cell ? cell->arr : nullptr;
    }
    if (!cell->is_array()) {
        *replaced = *cell;
        array_init(cell);
    }
    vval_separate(cell);
    return cell->arr;
}

struct place {
    vorn_array* table; // null: the variable isn't stored
    string_view key;
};

// Where "base[…]…" leads to. The path starts at the first bracket, or at the name's end.
place follow_path(char* name, size_t path, vorn_array* target, vval* replaced) {
    const string_view whole = name, base = whole.substr(0, path);
    const int64_t limit = core_globals.max_input_nesting_level;
    place at{target, base};
    for (int64_t level = 1; path < whole.size() && whole[path] == '['; ++level) {
        if (level > limit) {
            remove(target, base);
            if (!core_globals.display_errors)
                kiv_warn("Input variable nesting level exceeded %ld. To increase the limit change "
                         "max_input_nesting_level in kiv.ini.",
                         limit);
            return {};
        }
        const size_t start = path + 1;
        const size_t blank = start < whole.size() && white_space.find(whole[start]) != string_view::npos;
        const size_t end = whole.find(']', start + blank);
        if (end == whole.npos) {
            name[path] = '_';
            if (level == 1) at.key = whole; // it isn't a path
            break;
        }
        at.table = array_under(at.table, at.key, replaced);
        if (!at.table) return {};
        at.key = whole.substr(start, end - start);
        if (at.key.size() == blank) at.key = {};
        path = end + 1;
    }
    return at;
}

bool is_table_of_running_function(const vorn_array* table) {
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !(frame->func && frame->func->is_user_code())) frame = frame->prev_execute_data;
    return frame && frame->has(FRAME_HAS_SYMBOL_TABLE) && frame->symbol_table == table;
}

bool may_be_stored(string_view base, const vorn_array* target) {
    if (base == "this" && is_table_of_running_function(target)) {
        vorn_throw_error(nullptr, "Cannot re-assign $this");
        return false;
    }
    return !base.empty() && !(base == "GLOBALS" && target == &executor_globals.symbol_table);
}

// The first cookie of a name belongs to the innermost folder.
bool is_cookie_again(const place& at) {
    const vval& cookies = core_globals.http_globals[TRACK_VARS_COOKIE];
    return cookies.is_array() && cookies.arr == at.table && !at.key.empty() && find(at.table, at.key);
}

vval* fresh_request_array(int index) {
    vval fresh, *cell = &core_globals.http_globals[index];
    array_init(&fresh);
    vval_replace(cell, &fresh);
    return cell;
}

// False: that was one too many. A script's arguments are its variables, too, and it may have any number of them.
bool count_variable(uint64_t* count) {
    const int64_t limit = core_globals.max_input_vars;
    const auto arguments = static_cast<uint64_t>(zovu_globals.request_info.argc);
    if (++*count <= std::max(static_cast<uint64_t>(limit), arguments)) return true;
    kiv_warn("Input variables exceeded %ld. To increase the limit change max_input_vars in kiv.ini.", limit);
    return false;
}

// "name=value", which is decoded in place. A NUL may be written behind it.
void register_pair(int source, char* pair, size_t length, vval* target) {
    char* equals = static_cast<char*>(std::memchr(pair, '=', length));
    char *name_end = equals ? equals : pair + length, *value = equals ? equals + 1 : name_end;
    const size_t value_length = kiv_url_decode(value, static_cast<size_t>(pair + length - value));
    *name_end = 0;
    if (source != PARSE_COOKIE) kiv_url_decode(pair, static_cast<size_t>(name_end - pair));
    kiv_register_filtered(source, pair, {value, value_length}, target);
}

// A form's body while it is read: the pair that isn't complete yet.
struct form_text {
    smart_string pending;
    size_t searched; // there is no '&' before this place
    uint64_t count;

    // False: that were too many.
    bool take_pairs(bool is_last, vval* target) {
        char *const begin = pending.c, *const end = begin + pending.len, *start = begin;
        for (char* from = begin + searched; start < end; from = start) {
            char* pair_end = static_cast<char*>(std::memchr(from, '&', static_cast<size_t>(end - from)));
            if (!pair_end && !is_last) break;
            if (!pair_end) pair_end = end;
            register_pair(PARSE_POST, start, static_cast<size_t>(pair_end - start), target);
            if (!count_variable(&count)) return false;
            start = std::min(pair_end + 1, end);
        }
        pending.len = searched = static_cast<size_t>(end - start);
        if (start != begin) std::memmove(begin, start, pending.len);
        return true;
    }
};

void register_all(int source, char* text, vval* target) {
    const char* separators = source == PARSE_COOKIE ? ";" : core_globals.arg_separator_input;
    uint64_t count = 0;
    for (char* end = text + std::strlen(text); text < end;) {
        if (source == PARSE_COOKIE) text += std::strspn(text, white_space.data());
        size_t length = std::strcspn(text, separators);
        if (length && !(source == PARSE_COOKIE && *text == '=')) {
            if (!count_variable(&count)) return;
            register_pair(source, text, length, target);
        }
        text += length + 1;
    }
}

} // namespace

void kiv_register_filtered(int source, const char* name, string_view value, vval* target) {
    char* text = _estrndup(value.data(), value.size()); // the filter may put another in its place
    size_t length = value.size();
    if (zovu_module_record.input_filter(source, name, &text, length, &length))
        kiv_register_variable_safe(name, text, length, target);
    _efree(text);
}

extern "C" {

void kiv_register_variable_ex(const char* name, vval* value, vval* target) {
    if (!target->is_array()) return vval_release(value);
    char* copy = _estrdup(name + std::strspn(name, " "));
    const size_t base_length = std::strcspn(copy, "[");
    for (char& c : std::span(copy, base_length))
        if (c == ' ' || c == '.') c = '_';
    vval replaced{}; // one at most, as all below it is new; its destructor must find the arrays complete
    place at{};
    if (may_be_stored({copy, base_length}, target->arr)) at = follow_path(copy, base_length, target->arr, &replaced);
    if (!at.table || is_cookie_again(at)) vval_release(value);
    else store(at.table, at.key, value);
    vval_release(&replaced);
    _efree(copy);
}

void kiv_register_variable_safe(const char* name, const char* value, size_t length, vval* target) {
    vval text = vorn_text_value({value, length});
    kiv_register_variable_ex(name, &text, target);
}

void kiv_register_variable(const char* name, const char* value, vval* target) {
    kiv_register_variable_safe(name, value, std::strlen(value), target);
}

void kiv_default_treat_data(int source, char* text, vval* target) {
    const zovu_request_info& request = zovu_globals.request_info;
    switch (source) {
    case PARSE_POST: return zovu_handle_post(fresh_request_array(TRACK_VARS_POST));
    case PARSE_GET:
        target = fresh_request_array(TRACK_VARS_GET);
        text = request.query_string ? _estrdup(request.query_string) : nullptr;
        break;
    case PARSE_COOKIE:
        target = fresh_request_array(TRACK_VARS_COOKIE);
        text = request.cookie_data ? _estrdup(request.cookie_data) : nullptr;
        break;
    case PARSE_STRING: break;
    default: return;
    }
    if (text) register_all(source, text, target);
    _efree(text);
}

uint32_t kiv_default_input_filter(int, const char*, char**, size_t length, size_t* new_length) {
    if (new_length) *new_length = length;
    return 1;
}

// Bodies whose type nobody knows can still be read by scripts.
void kiv_default_post_reader() {
    const zovu_request_info& request = zovu_globals.request_info;
    if (request.request_method && std::strcmp(request.request_method, "POST") == 0 && !request.post_entry)
        zovu_read_standard_form_data();
}

void kiv_startup_zovu_content_types() {
    zovu_register_default_post_reader(kiv_default_post_reader);
    zovu_register_treat_data(kiv_default_treat_data);
    zovu_register_input_filter(kiv_default_input_filter, nullptr);
}

void kiv_std_post_handler(char*, void* target) {
    kiv_stream* body = zovu_globals.request_info.request_body;
    if (!body || _kiv_stream_seek(body, 0, SEEK_SET) != 0) return;
    form_text form{};
    size_t got;
    do {
        char* block = smart_string_extend(&form.pending, form_block_size);
        got = _kiv_stream_read(body, block, form_block_size);
        form.pending.len -= form_block_size - got;
    } while (form.take_pairs(got < form_block_size, static_cast<vval*>(target)) && got == form_block_size);
    smart_string_free(&form.pending);
}
}
