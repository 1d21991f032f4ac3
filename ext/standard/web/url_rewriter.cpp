// The URL rewriter's variables, directives and output handler. url_scanner.cpp reads the HTML.
#include "url_rewriter.h"

#include <cstdlib>

#include "ext/standard/basic_globals.h"
#include "ext/standard/formats/html.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/standard.h"
#include "main/kiv_output.h"
#include "main/zovu.h"

using std::string_view;

namespace {

// Both are references into basic_globals, so the member pointers given to
// url_rewriter_output_handler reach the same states.
url_rewriter_state& session_state = basic_globals.url_rewriter_session;
url_rewriter_state& user_state = basic_globals.url_rewriter_output;

// Adding and removing both build their text from these, so that a key for removal matches the
// stored input byte for byte.
constexpr string_view before_name = "<input type=\"hidden\" name=\"", before_value = "\" value=\"";

// Calls the step for each piece between commas that isn't empty.
template <class Step> void for_each_piece(const vorn_string* list, Step step) {
    // "a=href,,form=" gives "a=href" and "form=". The last piece has no comma after it, so
    // std::min keeps remove_prefix from taking more than is left.
    for (string_view rest = list->bytes; !rest.empty();) {
        const string_view piece = rest.substr(0, rest.find(','));
        if (!piece.empty()) step(piece);
        rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
    }
}

// False when the persistent table has the name already.
bool add_in_lower_case(vorn_array* table, string_view name, vval value) {
    // read_tag_name and is_listed lower a name before they look it up, so a key stored as "FORM"
    // would not be found.
    vorn_string* key = vorn_string_init(name, true);
    vorn_str_tolower(key->bytes, key->len);
    const bool is_new = vorn_hash_add(table, key, &value);
    vorn_string_release(key);
    return is_new;
}

// The destructor of the tag tables' values, which are the plain C strings that
// url_rewriter_update_tags allocates.
void url_rewriter_free_tag_value(vval* attribute) { std::free(attribute->ptr); }

// Builds the tag table anew from pieces such as "a=href". A piece without "=" is skipped, and of
// two pieces for one tag the first stays. "form=" stores an empty attribute, which matters:
// read_tag_name passes over tags that aren't in the table, and forms need their hidden inputs even
// when no attribute is rewritten.
VORN_INI_HANDLER(url_rewriter_update_tags) {
    vorn_array* table = static_cast<url_rewriter_state*>(mh_base)->tag_table;
    vorn_hash_clean(table);
    for_each_piece(value, [table](string_view piece) {
        const size_t sign = piece.find('=');
        if (sign == piece.npos) return;
        const string_view attribute = piece.substr(sign + 1);
        // The extra zeroed byte ends the string: "href" takes five bytes.
        auto* copy = static_cast<char*>(__vorn_calloc(attribute.size() + 1, 1));
        attribute.copy(copy, attribute.size());
        // The table takes the copy only when the name is new; otherwise it must be freed here.
        if (!add_in_lower_case(table, piece.substr(0, sign), vorn_ptr_value(copy))) std::free(copy);
    });
    return SUCCESS;
}

// The table is used as a set, so the values are null. An empty set has a meaning of its own:
// is_trusted then lets forms that lead to the request's own host have the variables.
VORN_INI_HANDLER(url_rewriter_update_hosts) {
    auto* table = static_cast<vorn_array*>(mh_base);
    vorn_hash_clean(table);
    for_each_piece(value, [table](string_view host) { add_in_lower_case(table, host, vorn_null_value()); });
    return SUCCESS;
}

// A null result lets the input pass as it is.
template <url_rewriter_state kiv_basic_globals::*which>
void url_rewriter_output_handler(char* input, size_t length, char** handled, size_t* handled_length, int mode) {
    // The handler's signature has no room for a state, so the template argument names it and each
    // state gets a function of its own.
    url_rewriter_state& state = basic_globals.*which;
    if (mode & KIV_OUTPUT_HANDLER_CLEAN) return; // The input is being thrown away, and none of it may wait for more.
    const bool has_variables = smart_str_length(&state.query_vars);
    // Without variables or waiting bytes there is nothing to change, and the result stays null.
    if (!has_variables && !state.pending_input.s) return;
    if (has_variables) {
        const bool flush = mode & (KIV_OUTPUT_HANDLER_FLUSH | KIV_OUTPUT_HANDLER_FINAL);
        *handled = url_rewriter_scan({input, length}, handled_length, flush, &state);
        return;
    }
    // Bytes wait only after a scan, so the variables have been removed since then. If a piece
    // ended in "hr" and the next begins with "ef=", "href=" goes out unchanged, and nothing waits
    // any longer.
    smart_str_append(&state.pending_input, string_view{input, length});
    *handled_length = state.pending_input.s->len;
    *handled = _estrndup(state.pending_input.s->bytes, *handled_length);
    smart_str_free(&state.pending_input);
}

void append_for_url(smart_str* out, string_view text, bool encode) {
    if (!encode) return smart_str_append(out, text);
    vorn_string* encoded = kiv_raw_url_encode(text.data(), text.size());
    smart_str_append(out, encoded);
    vorn_string_release(encoded);
}

// Escaping may warn about the character set, which runs script code: the builder must not be one of a state.
void append_for_form(smart_str* out, string_view text, bool encode) {
    if (!encode) return smart_str_append(out, text);
    vorn_string* escaped = kiv_escape_html_entities_ex(text.data(), text.size(), false, ENT_QUOTES | ENT_SUBSTITUTE,
                                                       zovu_globals.default_charset, false);
    smart_str_append(out, escaped);
    vorn_string_release(escaped);
}

// How a variable begins in a query and in a form. The caller frees both.
struct variable_texts {
    smart_str query, input;

    variable_texts(string_view name, bool encode) : query{}, input{} {
        append_for_url(&query, name, encode);
        smart_str_append(&query, '=');
        smart_str_append(&input, before_name);
        append_for_form(&input, name, encode);
        smart_str_append(&input, before_value);
    }
    void free() {
        smart_str_free(&query);
        smart_str_free(&input);
    }
};

// The same variable goes into two lists, one for URLs and one for forms, in the same order.
// url_rewriter_remove_var relies on that when it cuts the first match from each.
int url_rewriter_add_var(string_view name, string_view value, bool encode, url_rewriter_state& state) {
    // The flag stays set when the variables are removed, so one handler serves the whole request.
    if (!std::exchange(state.active, true)) {
        constexpr string_view handler_name = "URL-Rewriter";
        kiv_output_start_internal(handler_name.data(), handler_name.size(),
                                  state.is_session
                                      ? url_rewriter_output_handler<&kiv_basic_globals::url_rewriter_session>
                                      : url_rewriter_output_handler<&kiv_basic_globals::url_rewriter_output>,
                                  0, KIV_OUTPUT_HANDLER_STDFLAGS);
    }
    // Both texts are finished before either list changes, so script code that a warning runs finds
    // the lists in step.
    variable_texts texts(name, encode);
    append_for_url(&texts.query, value, encode);
    append_for_form(&texts.input, value, encode);
    smart_str_append(&texts.input, "\" />");
    // The separator goes only between variables: "a=1" and then "b=2" give "a=1&b=2" when it is
    // "&".
    if (smart_str_length(&state.query_vars)) smart_str_append(&state.query_vars, core_globals.arg_separator_output);
    smart_str_append(&state.query_vars, texts.query.s);
    smart_str_append(&state.form_inputs, texts.input.s);
    texts.free();
    return SUCCESS;
}

// The handler keeps running and lets the page pass until a variable is added again.
int remove_all_vars(url_rewriter_state& state) {
    smart_str_free(&state.query_vars);
    smart_str_free(&state.form_inputs);
    return SUCCESS;
}

// Removes the bytes from start up to, but not including, end, in place. An end of npos means the
// rest of the text; start must not lie beyond its length.
void cut(vorn_string* text, size_t start, size_t end) {
    end = std::min(end, text->len);
    std::memmove(text->bytes + start, text->bytes + end, text->len - end);
    text->len -= end - start;
}

// The key counts only at the start of a variable: "b=" is not found in "ab=1".
bool cut_from_query(vorn_string* query, string_view key) {
    const string_view text = vorn_view(query), separator = core_globals.arg_separator_output;
    size_t start = text.find(key);
    // In "ab=1&b=2" the key "b=" is first found at 1, after "a", and is passed over; the match at
    // 5 follows a separator and counts. A match at 0 needs none.
    while (start && start != text.npos && !text.substr(0, start).ends_with(separator))
        start = text.find(key, start + 1);
    if (start == text.npos) return false;
    // One separator goes with the variable. From "a=1&b=2", removing "a" cuts 0 to 4 and leaves
    // "b=2"; removing "b" has no separator behind it, so the one in front goes and "a=1" is left.
    const size_t end = text.find(separator, start + key.size());
    if (end != text.npos) cut(query, start, end + separator.size());
    else cut(query, start ? start - separator.size() : 0, end);
    return true;
}

bool cut_from_inputs(vorn_string* inputs, string_view key) {
    const string_view text = vorn_view(inputs);
    const size_t start = text.find(key);
    if (start == text.npos) return false;
    // The search starts behind the key, in the value. Escaping has turned a ">" there into a
    // reference, so for encoded values the first one found closes the input.
    const size_t bracket = text.find('>', start + key.size());
    cut(inputs, start, bracket == text.npos ? bracket : bracket + 1);
    return true;
}

// The name must come with the same encode as when it was added, since the keys are compared with
// the stored text.
int url_rewriter_remove_var(const vorn_string* name, bool encode, url_rewriter_state& state) {
    if (!smart_str_length(&state.query_vars)) return SUCCESS;
    variable_texts keys(vorn_view(name), encode);
    // Building the keys may have run script code that removed the variables, so the pointer is
    // tested again after the length check above.
    bool found = state.query_vars.s && cut_from_query(state.query_vars.s, vorn_view(keys.query.s));
    // The last variable is gone, so the form list is dropped whole without a search.
    if (found && !state.query_vars.s->len) {
        remove_all_vars(state);
    } else if (found && !cut_from_inputs(state.form_inputs.s, vorn_view(keys.input.s))) {
        // The query had the variable but the forms didn't. The lists no longer agree, so both are
        // emptied and the call fails.
        remove_all_vars(state);
        found = false;
    }
    keys.free();
    return found ? SUCCESS : FAILURE;
}

void url_rewriter_release_buffers(url_rewriter_state& state) {
    for (smart_str* text : {&state.tag_name, &state.attr_name, &state.pending_input, &state.output_text,
                            &state.form_inputs, &state.query_vars, &state.tag_attribute, &state.form_action})
        smart_str_free(text);
}

int kiv_url_scanner_module_startup(int, int module_number) {
    vorn_array *session_hosts = &basic_globals.url_rewriter_session_hosts,
               *user_hosts = &basic_globals.url_rewriter_output_hosts;
    // The flag chooses the handler in url_rewriter_add_var and the host table in the scanner, so
    // it has to be set before the first variable comes.
    session_state.is_session = true;
    for (vorn_array* hosts : {session_hosts, user_hosts}) vorn_hash_init(hosts, 0, nullptr, true);
    for (url_rewriter_state* state : {&session_state, &user_state}) {
        // Tag tables are persistent because they outlive requests:
        // kiv_url_scanner_request_shutdown carries the pointer over.
        state->tag_table = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
        vorn_hash_init(state->tag_table, 0, url_rewriter_free_tag_value, true);
    }
    // The tables are set up first because the update handlers empty and fill them. The last
    // argument reaches a handler as mh_base and is cast unchecked: tag directives must pass a
    // state, host directives a table.
    const vorn_ini_entry_def entries[] = {
        ini_entry("session.trans_sid_tags", "a=href,area=href,frame=src,form=", INI_ALL, url_rewriter_update_tags,
                  nullptr, &session_state),
        ini_entry("session.trans_sid_hosts", "", INI_ALL, url_rewriter_update_hosts, nullptr, session_hosts),
        ini_entry("url_rewriter.tags", "form=", INI_ALL, url_rewriter_update_tags, nullptr, &user_state),
        ini_entry("url_rewriter.hosts", "", INI_ALL, url_rewriter_update_hosts, nullptr, user_hosts),
        ini_table_end,
    };
    return vorn_register_ini_entries(entries, module_number);
}

int kiv_url_scanner_module_shutdown(int, int module_number) {
    for (url_rewriter_state* state : {&session_state, &user_state}) {
        // Destroying the table frees the attribute strings, but its own block was allocated apart
        // and is freed next. The host tables are members of basic_globals and need only the first
        // step.
        vorn_hash_destroy(state->tag_table);
        std::free(std::exchange(state->tag_table, nullptr));
    }
    vorn_hash_destroy(&basic_globals.url_rewriter_session_hosts);
    vorn_hash_destroy(&basic_globals.url_rewriter_output_hosts);
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

// The states are cleared after the last script code, and not when a request starts: a session that starts by itself
// adds its id before the standard module's turn has come.
void kiv_url_scanner_request_shutdown() {
    for (url_rewriter_state* state : {&session_state, &user_state}) {
        if (!state->active) continue;
        // The buffers must go before the assignment, which overwrites their pointers. Only the
        // flag and the tag table are kept, so the next request's first variable starts a handler
        // again.
        url_rewriter_release_buffers(*state);
        *state = {.is_session = state->is_session, .tag_table = state->tag_table};
    }
}

void fn_output_add_rewrite_var(vorn_execute_data* frame, vval* return_value) {
    string_view name, value;
    if (!read_args(frame, name, value)) return;
    return_value->set_bool(url_rewriter_add_var(name, value, true, user_state) == SUCCESS);
}

// Only the variables of scripts are removed; the session's stay.
void fn_output_reset_rewrite_vars(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_bool(kiv_url_scanner_reset_vars() == SUCCESS);
}

} // namespace

int kiv_url_scanner_add_var(const char* name, size_t name_length, const char* value, size_t value_length, int encode) {
    return url_rewriter_add_var({name, name_length}, {value, value_length}, encode, user_state);
}
int kiv_url_scanner_add_session_var(const char* name, size_t name_length, const char* value, size_t value_length,
                                    int encode) {
    return url_rewriter_add_var({name, name_length}, {value, value_length}, encode, session_state);
}

int kiv_url_scanner_reset_vars() { return remove_all_vars(user_state); }
int kiv_url_scanner_reset_session_vars() { return remove_all_vars(session_state); }

int kiv_url_scanner_reset_var(vorn_string* name, int encode) {
    return url_rewriter_remove_var(name, encode, user_state);
}
int kiv_url_scanner_reset_session_var(vorn_string* name, int encode) {
    return url_rewriter_remove_var(name, encode, session_state);
}

char* kiv_url_scanner_adapt_single_url(const char* url, size_t url_length, const char* name, const char* value,
                                       size_t* new_length, int encode) {
    smart_str query{}, adapted{};
    append_for_url(&query, name, encode);
    smart_str_append(&query, '=');
    append_for_url(&query, value, encode);
    // The session's state serves only to find its host table here. Its variables and buffers
    // aren't used, so this works whether or not its handler runs. With "&" as separator,
    // "x.php?a=1#f" and "s=2" give "x.php?a=1&s=2#f".
    url_rewriter_rewrite_url({url, url_length}, &adapted, vorn_view(query.s), &session_state);
    smart_str_free(&query);
    vorn_string* text = smart_str_extract(&adapted);
    // The caller expects a plain block of characters, not a counted string, so the text is copied
    // and the string released.
    char* result = _estrndup(text->bytes, text->len);
    if (new_length) *new_length = text->len;
    vorn_string_release(text);
    return result;
}

extern const vorn_function_entry kiv_functions_url_rewriter[] = {
    function<"output_add_rewrite_var($name, $value)">(fn_output_add_rewrite_var),
    function<"output_reset_rewrite_vars()">(fn_output_reset_rewrite_vars),
    function_table_end,
};

extern const kiv_submodule kiv_submodule_url_rewriter = {
    .name = "url_scanner_ex",
    .startup = kiv_url_scanner_module_startup,
    .shutdown = kiv_url_scanner_module_shutdown,
    .after_request = kiv_url_scanner_request_shutdown,
};
