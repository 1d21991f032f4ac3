// The URL rewriter's reader of HTML. It knows just enough of tags and attributes to find links and forms, and takes up
// where the last piece of the page ended.
#include <algorithm>
#include <charconv>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/strings/transform.h"
#include "main/kiv.h"
#include "url_rewriter.h"

using std::string_view;

namespace {

constexpr kiv_byte_set letters("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz");
constexpr kiv_byte_set blanks("\t\n\v\r ");
constexpr kiv_byte_set ends_of_bare_value("\t\n\r \"'>");

string_view view(const smart_str& text) { return text.s ? vorn_view(text.s) : string_view{}; }

void assign(smart_str* to, string_view text) {
    if (to->s) to->s->len = 0;
    smart_str_append(to, text);
}

bool is_web_address(const kiv_url* url) {
    return !url->scheme || vorn_string_equals_ci(url->scheme, "http") || vorn_string_equals_ci(url->scheme, "https");
}

const vorn_array* host_table(const url_rewriter_state* state) {
    return state->is_session ? &basic_globals.url_rewriter_session_hosts : &basic_globals.url_rewriter_output_hosts;
}

bool is_listed(vorn_string* host, const url_rewriter_state* state) {
    vorn_string* lower = vorn_string_tolower(host);
    const bool found = vorn_hash_exists(host_table(state), lower);
    vorn_string_release(lower);
    return found;
}

// Whether the request was sent to this host. _SERVER is filled now if the script hasn't named it.
bool is_own_host(const vorn_string* host) {
    constexpr string_view name = "_SERVER";
    vorn_is_auto_global(name);
    const vval* server = vorn_hash_str_find_ind(&executor_globals.symbol_table, name);
    if (!server || !vval_deref(server)->is_array()) return false;
    const vval* header = vorn_hash_str_find_ind(vval_deref(server)->arr, "HTTP_HOST");
    if (!header || !vval_deref(header)->is_string()) return false;
    const string_view own = vorn_view(vval_deref(header)->str);
    const size_t port = own.find(':', own.starts_with('[') ? own.find(']') : 0);
    return vorn_string_equals_ci(host, own.substr(0, port));
}

// With a scheme and no host, as in "http:name", it depends on the page whether a browser reads a path or a host.
bool is_trusted(const kiv_url* url, const url_rewriter_state* state, bool of_form) {
    if (!url || !is_web_address(url)) return false;
    if (!url->host) return !url->scheme;
    return of_form && !host_table(state)->count ? is_own_host(url->host) : is_listed(url->host, state);
}

bool is_trusted(string_view text, const url_rewriter_state* state, bool of_form) {
    if (text.empty()) return true;
    kiv_url* url = kiv_url_parse_ex(text.data(), text.size());
    const bool trusted = is_trusted(url, state, of_form);
    if (url) kiv_url_free(url);
    return trusted;
}

// Takes a byte or a character reference off the front of an attribute's value, and gives what it stands for. Only
// characters that give a URL its shape are told apart; other numbers read as "_", and other names stay as they are.
char take_character(string_view* text) {
    static constexpr std::pair<string_view, char> names[] = {
        {"&Tab;", '\t'},   {"&NewLine;", '\n'}, {"&colon;", ':'}, {"&sol;", '/'},    {"&bsol;", '\\'},
        {"&commat;", '@'}, {"&quest;", '?'},    {"&num;", '#'},   {"&period;", '.'}, {"&plus;", '+'},
    };
    char read = text->front();
    size_t length = 1;
    if (text->starts_with("&#")) {
        const bool is_hex = text->starts_with("&#x") || text->starts_with("&#X");
        uint8_t code = 0;
        auto [end, error] = std::from_chars(text->begin() + 2 + is_hex, text->end(), code, is_hex ? 16 : 10);
        if (error != std::errc::invalid_argument) {
            read = code ? static_cast<char>(code) : '_';
            length = end - text->begin() + (end != text->end() && *end == ';');
        }
    } else if (read == '&') {
        for (auto [name, character] : names)
            if (text->starts_with(name)) {
                read = character;
                length = name.size();
            }
    }
    text->remove_prefix(length);
    return read;
}

// Browsers resolve character references, drop blanks in front and tabs and line breaks anywhere, and take a backslash
// for a slash. So they may find a foreign host in what looks like a path, or like a user's name.
bool misleads_browsers(string_view text, const url_rewriter_state* state, bool of_form) {
    text = text.substr(0, text.find('?'));
    if (std::ranges::none_of(text, [](unsigned char c) { return c <= ' ' || c == '\\' || c == '&'; })) return false;
    smart_str as_read{};
    while (!text.empty()) {
        const char c = take_character(&text);
        const bool is_dropped = as_read.s ? c == '\t' || c == '\n' || c == '\r' : static_cast<unsigned char>(c) <= ' ';
        if (!is_dropped) smart_str_append(&as_read, c == '\\' ? '/' : c);
    }
    smart_str_0(&as_read);
    const bool trusted = is_trusted(view(as_read), state, of_form);
    smart_str_free(&as_read);
    return !trusted;
}

bool url_rewriter_form_target_allowed(const url_rewriter_state* state) {
    const string_view action = view(state->form_action);
    return is_trusted(action, state, true) && !misleads_browsers(action, state, true);
}

// The query goes before the fragment, which doesn't begin at the "#" of a character reference.
void append_with_query(smart_str* out, const kiv_url* url, string_view text, string_view query) {
    string_view fragment = text;
    for (string_view rest = text; !rest.empty() && take_character(&rest) != '#';) fragment = rest;
    text.remove_suffix(fragment.size());
    string_view joint = url->host && !url->path && fragment.empty() ? "/?" : "?";
    if (const size_t mark = text.find('?'); mark != text.npos)
        joint = mark + 1 < text.size() ? core_globals.arg_separator_output : "";
    for (string_view part : {text, joint, query, fragment}) smart_str_append(out, part);
}

// Each step reads one token, and is false when it needs more bytes than there are. Bytes that pass unchanged are copied
// in one block when something is to be inserted.
struct scanner {
    url_rewriter_state& state;
    string_view text;
    size_t at = 0;     // the start of the next token
    size_t copied = 0; // the bytes before this place are in the output

    size_t left() const { return text.size() - at; }

    // The place of the first byte from there on that doesn't fit, or the end of the text.
    size_t run_end(size_t from, auto fits) const {
        while (from < text.size() && fits(text[from])) ++from;
        return from;
    }

    void copy_up_to(size_t end) {
        smart_str_append(&state.output_text, text.substr(copied, end - copied));
        copied = end;
    }

    bool go_on(size_t next_token, url_rewriter_scan_state next_state) {
        at = next_token;
        state.scan_state = next_state;
        return true;
    }

    bool step() {
        switch (state.scan_state) {
        case URL_SCAN_TEXT: return read_text();
        case URL_SCAN_TAG_NAME: return read_tag_name();
        case URL_SCAN_ATTR_GAP: return read_gap();
        case URL_SCAN_ATTR_NAME: return read_attribute_name();
        case URL_SCAN_BEFORE_VALUE: return read_equals_sign();
        case URL_SCAN_VALUE: return read_value();
        }
        return false;
    }

    bool read_text() {
        const size_t bracket = text.find('<', at);
        return bracket != text.npos && go_on(bracket + 1, URL_SCAN_TAG_NAME);
    }

    bool read_tag_name() {
        const size_t end = run_end(at, [](char c) { return letters.has(c) || c == ':'; });
        if (end == text.size()) return false;
        if (end == at) return go_on(at + 1, URL_SCAN_TEXT);
        assign(&state.tag_name, text.substr(at, end - at));
        vorn_str_tolower(state.tag_name.s->bytes, state.tag_name.s->len);
        const char* attribute = vorn_hash_str_find_ptr<char>(state.tag_table, view(state.tag_name));
        if (!attribute) return go_on(end, URL_SCAN_TEXT);
        assign(&state.tag_attribute, attribute);
        assign(&state.form_action, {});
        state.in_form_tag = view(state.tag_name) == "form";
        return go_on(end, URL_SCAN_ATTR_GAP);
    }

    bool read_gap() {
        const size_t end = run_end(at, [](char c) { return blanks.has(c); });
        if (end == text.size()) return false;
        at = end;
        if (left() < 2) return false;
        if (letters.has(text[at])) return go_on(at, URL_SCAN_ATTR_NAME);
        if (text.substr(at, 2) == "/>") ++at;
        if (text[at] == '>' && state.in_form_tag && url_rewriter_form_target_allowed(&state)) {
            copy_up_to(at + 1);
            smart_str_append(&state.output_text, view(state.form_inputs));
        }
        return go_on(at + 1, URL_SCAN_TEXT);
    }

    bool read_attribute_name() {
        if (!left()) return false;
        if (!letters.has(text[at])) return go_on(at + 1, URL_SCAN_ATTR_GAP);
        const size_t end = run_end(at, [](char c) { return letters.has(c) || c == '-'; });
        if (end == text.size()) return false;
        assign(&state.attr_name, text.substr(at, end - at));
        state.at_action_attr = state.in_form_tag && vorn_equals_ci(view(state.attr_name), "action");
        return go_on(end, URL_SCAN_BEFORE_VALUE);
    }

    bool read_equals_sign() {
        const size_t sign = text.find_first_not_of(' ', at);
        if (left() < 2 || sign == text.npos) return false;
        if (text[sign] != '=') return go_on(at, URL_SCAN_ATTR_GAP);
        const size_t value = text.find_first_not_of(' ', sign + 1);
        return value != text.npos && go_on(value, URL_SCAN_VALUE);
    }

    bool read_value() {
        if (left() < 2) return false;
        const char quote = text[at];
        const bool is_quoted = quote == '"' || quote == '\'';
        const size_t start = at + is_quoted;
        const size_t end = is_quoted ? run_end(start, [quote](char c) { return c != quote && c != '>'; })
                                     : run_end(start, [](char c) { return !ends_of_bare_value.has(c); });
        if (end == text.size()) return false;
        if (is_quoted ? text[end] != quote : end == start) return go_on(at + 1, URL_SCAN_ATTR_GAP);
        const string_view value = text.substr(start, end - start);
        // Of several actions, browsers take the first.
        if (state.at_action_attr && view(state.form_action).empty()) assign(&state.form_action, value);
        if (vorn_equals_ci(view(state.attr_name), view(state.tag_attribute))) {
            copy_up_to(start);
            url_rewriter_rewrite_url(value, &state.output_text, view(state.query_vars), &state);
            copied = end;
        }
        return go_on(end + is_quoted, URL_SCAN_ATTR_GAP);
    }
};

} // namespace

void url_rewriter_rewrite_url(string_view text, smart_str* out, string_view query, const url_rewriter_state* state) {
    kiv_url* url = text.starts_with('#') ? nullptr : kiv_url_parse_ex(text.data(), text.size());
    if (is_trusted(url, state, false) && !misleads_browsers(text, state, false))
        append_with_query(out, url, text, query);
    else smart_str_append(out, text);
    if (url) kiv_url_free(url);
}

char* url_rewriter_scan(string_view chunk, size_t* new_length, bool flush, url_rewriter_state* state) {
    smart_str waiting = std::exchange(state->pending_input, {});
    if (waiting.s) smart_str_append(&waiting, chunk);
    scanner reader{*state, waiting.s ? view(waiting) : chunk};
    while (reader.step()) {
    }
    reader.copy_up_to(flush ? reader.text.size() : reader.at);
    smart_str_append(&state->pending_input, reader.text.substr(reader.copied));
    smart_str_free(&waiting);

    const string_view output = view(state->output_text);
    char* result = _estrndup(output.empty() ? "" : output.data(), output.size());
    *new_length = output.size();
    smart_str_free(&state->output_text);
    return result;
}
