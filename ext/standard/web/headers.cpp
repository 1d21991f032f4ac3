/*
 * Builds Set-Cookie lines and lets scripts add, remove, list and query response headers. Both
 * cookie functions go through set_cookie, which folds the positional arguments or an options array
 * into one cookie_options and passes its fields to kiv_setcookie. That function checks the texts,
 * assembles the line and hands it to zovu_header_op, as header() and header_remove() do with
 * theirs. The query functions read zovu_globals directly, where headers_sent decides whether an
 * output position can be reported and how a new response code is stored.
 */
#include "headers.h"

#include "Vorn/vm/vorn_globals.h"
#include "ext/date/kiv_date.h"
#include "ext/standard/formats/url.h"
#include "ext/standard/standard.h"
#include "main/kiv_output.h"
#include "main/zovu.h"

namespace {

// A macro and not a constant, so that the check of names can put "=" in front by joining literals.
// The two octal escapes are vertical tab and form feed.
#define COOKIE_SEPARATORS ",; \t\r\n\013\014"

// A null text passes, as optional parts may be absent. The forbidden set holds real control
// characters, so "listed" carries a printable spelling of it for the warning.
bool is_clean(const vorn_string* text, const char* forbidden, const char* what, const char* listed) {
    if (!text || !std::strpbrk(text->bytes, forbidden)) return true;
    vorn_error(E_WARNING, "Cookie %s cannot contain any of the following '%s'", what, listed);
    return false;
}

void append_attribute(smart_str* line, std::string_view name, const vorn_string* value) {
    if (!value || !value->len) return;
    smart_str_append(line, name);
    smart_str_append(line, value);
}

// False when the year has more than four digits.
bool append_date(smart_str* line, int64_t time) {
    vorn_string* date = kiv_format_date("D, d-M-Y H:i:s T", time, false);
    // The last dash stands before the year, and a space must follow four digits later. In "Thu,
    // 01-Jan-1970 00:00:01" the dash is at 11 and the space at 16; with the year 10000 a digit is
    // at 16 and the result is false. The date is appended even then, so the caller has to drop the
    // line.
    size_t dash = vorn_view(date).rfind('-');
    bool has_four_digits = dash != std::string_view::npos && dash + 5 < date->len && date->bytes[dash + 5] == ' ';
    smart_str_append(line, "; expires=");
    smart_str_append(line, date);
    vorn_string_release(date);
    return has_four_digits;
}

// The third argument of setcookie, where it is an array.
struct cookie_options {
    // Unix time in seconds. With 0 or less, a cookie that has a value gets neither expires nor
    // Max-Age.
    int64_t expires = 0;
    // The three texts are borrowed from the arguments when these are positional, but are owned
    // references when read_option fills them in.
    vorn_string* path = nullptr;
    vorn_string* domain = nullptr;
    vorn_string* samesite = nullptr;
    bool secure = false;
    bool httponly = false;
};

bool read_option(cookie_options* options, vorn_string* name, vval* value) {
    auto set_text = [value](vorn_string*& text) {
        // An earlier text can be here already: "path" and "Path" are two keys of the array but one
        // option. The last one wins and the former reference is given back.
        vorn_string* old = std::exchange(text, vval_get_string(value));
        vorn_string_release_maybe(old);
    };
    if (vorn_string_equals_ci(name, "expires")) options->expires = vval_get_long(value);
    else if (vorn_string_equals_ci(name, "path")) set_text(options->path);
    else if (vorn_string_equals_ci(name, "domain")) set_text(options->domain);
    else if (vorn_string_equals_ci(name, "secure")) options->secure = vval_is_true(value);
    else if (vorn_string_equals_ci(name, "httponly")) options->httponly = vval_is_true(value);
    else if (vorn_string_equals_ci(name, "samesite")) set_text(options->samesite);
    else return false;
    return true;
}

// Bad keys only cause warnings and the rest still counts. An array without one usable key gets a
// further warning at the end, an empty array none.
void read_options(cookie_options* options, vorn_array* given) {
    bool found = false;
    for (vorn_hash_bucket& option : vorn_each(given)) {
        if (!option.key) kiv_warn("Numeric key found in the options array");
        else if (read_option(options, option.key, vval_deref(&option.val))) found = true;
        else kiv_warn("Unrecognized key '%s' found in the options array", option.key->bytes);
    }
    if (!found && given->count) kiv_warn("No valid options were found in the given array");
}

// Serves setcookie with 1 and setrawcookie with 0; the number only decides whether kiv_setcookie
// encodes the value.
template <int url_encode> void set_cookie(vorn_execute_data* frame, vval* return_value) {
    vorn_string *name, *value = nullptr, *path = nullptr, *domain = nullptr;
    vval* expires_or_options = nullptr;
    bool secure = false, httponly = false;
    // The result for the early return after an options array with further arguments, and for a
    // pending exception. Arguments that cannot be read give null instead.
    return_value->set_false();
    if (!read_args(frame, name, OPTIONAL, value, expires_or_options, path, domain, secure, httponly))
        return return_value->set_null();

    cookie_options options{0, path, domain, nullptr, secure, httponly};
    vval* third = expires_or_options ? vval_deref(expires_or_options) : nullptr;
    bool has_options = third && third->is_array();
    if (has_options) {
        // This also keeps ownership simple: with at most three arguments, path and domain start as
        // null, so each text released at the end came from read_options.
        if (frame->num_args() > 3) return kiv_warn("Cannot pass arguments after the options array");
        read_options(&options, third->arr);
    } else if (third) {
        options.expires = vval_get_long(third);
    }
    // Converting the options can throw. No cookie is sent then, but the texts converted so far
    // must still be released below.
    if (!executor_globals.exception)
        return_value->set_bool(kiv_setcookie(name, value, options.expires, options.path, options.domain, options.secure,
                                             options.httponly, options.samesite, url_encode) == SUCCESS);
    if (has_options)
        for (vorn_string* text : {options.path, options.domain, options.samesite}) vorn_string_release_maybe(text);
}

void fn_header(vorn_execute_data* frame, vval*) {
    std::string_view line;
    bool replace = true;
    int64_t response_code = 0;
    if (!read_args(frame, line, OPTIONAL, replace, response_code)) return;
    zovu_header_line header{line.data(), line.size(), response_code};
    zovu_header_op(replace ? HEADER_OP_REPLACE : HEADER_OP_ADD, &header);
}

void fn_header_remove(vorn_execute_data* frame, vval*) {
    std::string_view name;
    if (!read_args(frame, OPTIONAL, name)) return;
    zovu_header_line header{name.data(), name.size(), 0};
    // What counts is whether a name was passed, not whether it is empty: header_remove("") deletes
    // by an empty name, and only header_remove() clears the whole list.
    zovu_header_op(frame->num_args() ? HEADER_OP_DELETE : HEADER_OP_DELETE_ALL, &header);
}

void fn_headers_sent(vorn_execute_data* frame, vval* return_value) {
    vval *file = nullptr, *line = nullptr;
    if (!read_args(frame, OPTIONAL, by_ref(file), by_ref(line))) return;
    // Before the headers are sent there is no position to report, so the references receive "" and
    // 0.
    const char* start_file = zovu_globals.headers_sent ? kiv_output_get_start_filename() : nullptr;
    int start_line = zovu_globals.headers_sent ? kiv_output_get_start_lineno() : 0;
    return_value->set_bool(zovu_globals.headers_sent);
    if (line) {
        vval value = vorn_long_value(start_line);
        vval_replace(line, &value);
    }
    if (file) {
        vval value = vorn_text_value(start_file ? start_file : "");
        vval_replace(file, &value);
    }
}

void fn_headers_list(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    vorn_llist_position at;
    vorn_llist* headers = &zovu_globals.zovu_headers.headers;
    for (void* h = vorn_llist_get_first_ex(headers, &at); h; h = vorn_llist_get_next_ex(headers, &at)) {
        const auto* header = static_cast<zovu_header*>(h);
        add_next_index_stringl(return_value, header->header, header->header_len);
    }
}

void fn_http_response_code(vorn_execute_data* frame, vval* return_value) {
    int64_t code = 0;
    if (!read_args(frame, OPTIONAL, code)) return;
    int& current = zovu_globals.zovu_headers.http_response_code;
    // A copy, because "current" is a reference and the calls below may change what it refers to.
    int before = current;
    // A status line that was set with header() must not outlive its code.
    if (code && !zovu_globals.headers_sent) zovu_header_op(HEADER_OP_SET_STATUS, reinterpret_cast<void*>(code));
    else if (code) current = static_cast<int>(code);
    // Going from 200 to 404 returns 200. Where no code was recorded, setting one returns true and
    // merely asking returns false.
    if (before) return_value->set_long(before);
    else return_value->set_bool(code != 0);
}

void fn_header_register_callback(vorn_execute_data* frame, vval* return_value) {
    vval* callback;
    if (!read_args(frame, callback)) return;
    if (!vorn_is_callable(callback, 0, nullptr)) return return_value->set_false();
    vval kept;
    vval_copy_deref(&kept, callback);
    // The cached call data belongs to the previous callback and must not be used for the new one.
    zovu_globals.fci_cache = {};
    vval_replace(&zovu_globals.callback_func, &kept);
    return_value->set_true();
}

} // namespace

extern "C" {

int kiv_setcookie(vorn_string* name, vorn_string* value, int64_t expires, vorn_string* path, vorn_string* domain,
                  int secure, int httponly, vorn_string* samesite, int url_encode) {
    constexpr const char* listed = ",; \\t\\r\\n\\013\\014";
    if (!name->len) {
        vorn_error(E_WARNING, "Cookie names must not be empty");
        return FAILURE;
    }
    // All checks come before the line is begun, so these failures have nothing to free. A value is
    // checked only when it goes out raw, since URL encoding replaces the separators.
    if (!is_clean(name, "=" COOKIE_SEPARATORS, "names", "=,; \\t\\r\\n\\013\\014") ||
        (!url_encode && !is_clean(value, COOKIE_SEPARATORS, "values", listed)) ||
        !is_clean(path, COOKIE_SEPARATORS, "paths", listed) || !is_clean(domain, COOKIE_SEPARATORS, "domains", listed))
        return FAILURE;

    smart_str line{};
    smart_str_append(&line, "Set-Cookie: ");
    smart_str_append(&line, name);
    // Deleting ignores the given expiry and uses one second after the epoch, whose year always
    // fits, so the result of append_date is not needed. Path and domain are still added below,
    // because browsers identify a cookie by them too.
    if (!value || !value->len) {
        smart_str_append(&line, "=deleted");
        append_date(&line, 1);
        smart_str_append(&line, "; Max-Age=0");
    } else {
        smart_str_append(&line, '=');
        // Both branches yield a reference of our own, so the single release below suits either.
        vorn_string* text = url_encode ? kiv_url_encode(value->bytes, value->len) : vorn_string_copy(value);
        smart_str_append(&line, text);
        vorn_string_release(text);
        if (expires > 0) {
            if (!append_date(&line, expires)) {
                smart_str_free(&line);
                vorn_error(E_WARNING, "Expiry date cannot have a year greater than 9999");
                return FAILURE;
            }
            smart_str_append(&line, "; Max-Age=");
            // Seconds left from now: an expiry an hour ahead gives 3600, one already past gives 0
            // and not a negative number.
            smart_str_append_long(&line, std::max<int64_t>(expires - kiv_time(), 0));
        }
    }
    append_attribute(&line, "; path=", path);
    append_attribute(&line, "; domain=", domain);
    if (secure) smart_str_append(&line, "; secure");
    if (httponly) smart_str_append(&line, "; HttpOnly");
    append_attribute(&line, "; SameSite=", samesite);

    // The header only points into the line, which therefore has to live until zovu_header_op
    // returns. Adding instead of replacing lets several cookies stand side by side.
    zovu_header_line header{line.s->bytes, line.s->len, 0};
    int result = zovu_header_op(HEADER_OP_ADD, &header);
    smart_str_free(&line);
    return result;
}
}

// A parameter marked with = can be left out and corresponds to one after OPTIONAL in read_args, so
// signature and function must change together.
extern const vorn_function_entry kiv_functions_head[] = {
    function<"header($header, $replace=, $http_response_code=)">(fn_header),
    function<"header_remove($name=)">(fn_header_remove),
    function<"headers_sent(&$file=, &$line=)">(fn_headers_sent),
    function<"headers_list()">(fn_headers_list),
    function<"http_response_code($response_code=)">(fn_http_response_code),
    function<"header_register_callback($callback)">(fn_header_register_callback),
    function<"setcookie($name, $value=, $expires_or_options=, $path=, $domain=, $secure=, $httponly=)">(set_cookie<1>),
    function<"setrawcookie($name, $value=, $expires_or_options=, $path=, $domain=, $secure=, $httponly=)">(
        set_cookie<0>),
    function_table_end,
};
