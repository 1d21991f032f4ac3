// The headers of a page with a session: the cookie with its id, and what caches may do with the page.
#include <strings.h>

#include <algorithm>
#include <ctime>

#include "Vorn/base/vorn_smart_str.h"
#include "ext/date/kiv_date.h"
#include "ext/standard/formats/url.h"
#include "main/kiv_output.h"
#include "main/zovu.h"
#include "session.h"

using std::string_view;

namespace {

void add_header(string_view line, int operation = HEADER_OP_REPLACE) {
    zovu_header_line header{line.data(), line.size(), 0};
    zovu_header_op(operation, &header);
}

void report_too_late(const char* what, const char* by) {
    if (const char* file = kiv_output_get_start_filename())
        kiv_warn("Cannot send session %s - headers already sent %s(output started at %s:%d)", what, by, file,
                 kiv_output_get_start_lineno());
    else kiv_warn("Cannot send session %s - headers already sent", what);
}

void append_and_release(smart_str* line, vorn_string* text) {
    smart_str_append(line, text);
    vorn_string_release(text);
}

void append_attribute(smart_str* line, string_view name, const char* value) {
    if (!*value) return;
    smart_str_append(line, name);
    smart_str_append(line, value);
}

void remove_headers_starting_with(string_view start) {
    auto matches = [](void* element, void* start) -> int {
        const auto* header = static_cast<zovu_header*>(element);
        return string_view{header->header, header->header_len}.starts_with(*static_cast<string_view*>(start));
    };
    vorn_llist* headers = &zovu_globals.zovu_headers.headers;
    for (size_t before = SIZE_MAX; std::exchange(before, headers->count) != headers->count;)
        vorn_llist_del_element(headers, &start, matches);
}

void add_date_header(const char* name, time_t time) {
    smart_str line{};
    smart_str_append_printf(&line, "%s: ", name);
    if (tm parts; gmtime_r(&time, &parts))
        append_and_release(&line, kiv_format_date("D, d M Y H:i:s \\G\\M\\T", time, false));
    add_header(vorn_view(line.s));
    smart_str_free(&line);
}

int64_t max_age() { return ks_globals.cache_expire * 60; }

void allow_caching(const char* by_whom) {
    char line[80];
    std::snprintf(line, sizeof line, "Cache-Control: %s, max-age=%ld", by_whom, max_age());
    add_header(line);
    const char* script = zovu_globals.request_info.path_translated;
    if (struct stat st; script && stat(script, &st) == 0) add_date_header("Last-Modified", st.st_mtime);
}

void limit_to_anybody() {
    add_date_header("Expires", kiv_time() + max_age());
    allow_caching("public");
}

constexpr string_view expired_long_ago = "Expires: Thu, 19 Nov 1981 08:52:00 GMT";

void limit_to_client_without_expiry() { allow_caching("private"); }

void limit_to_client() {
    add_header(expired_long_ago);
    limit_to_client_without_expiry();
}

void limit_to_nobody() {
    add_header(expired_long_ago);
    add_header("Cache-Control: no-store, no-cache, must-revalidate");
    add_header("Pragma: no-cache");
}

constexpr std::pair<const char*, void (*)()> ks_cache_limiters[] = {
    {"public", limit_to_anybody},
    {"private", limit_to_client},
    {"private_no_expire", limit_to_client_without_expiry},
    {"nocache", limit_to_nobody},
};

// New values for the directives "session.cookie_NAME", each null or a string that the record holds.
struct cookie_settings {
    enum setting { LIFETIME, PATH, DOMAIN_NAME, SECURE, HTTPONLY, SAMESITE, COUNT };
    static constexpr string_view prefix = "cookie_";
    static constexpr string_view directives[COUNT] = {"cookie_lifetime", "cookie_path",     "cookie_domain",
                                                      "cookie_secure",   "cookie_httponly", "cookie_samesite"};
    vorn_string* values[COUNT];

    void set(size_t which, vorn_string* value) { vorn_string_release_maybe(std::exchange(values[which], value)); }
    void set_flag(size_t which, bool flag) { set(which, vorn_string_init_fast(flag ? "1" : "0")); }

    // False when no key was understood.
    bool read_options(const vorn_array* options) {
        for (vorn_hash_bucket& option : vorn_each(options)) {
            if (!option.key) {
                kiv_warn("Numeric key found in the options array");
                continue;
            }
            size_t which = 0;
            while (which < COUNT && !vorn_string_equals_ci(option.key, directives[which].substr(prefix.size())))
                ++which;
            vval* value = vval_follow(&option.val);
            if (which == COUNT) kiv_warn("Unrecognized key '%s' found in the options array", option.key->bytes);
            else if (which == SECURE || which == HTTPONLY) set_flag(which, vval_is_true(value));
            else set(which, vval_get_string(value));
        }
        return std::ranges::any_of(values, std::identity{});
    }

    // Stops at the first value that is refused, and releases all.
    bool apply() {
        bool accepted = true;
        for (size_t which = 0; which < COUNT; ++which) {
            if (accepted && values[which]) accepted = ks_set_directive(directives[which], vorn_view(values[which]));
            set(which, nullptr);
        }
        return accepted;
    }
};

void fn_session_set_cookie_params(vorn_execute_data* frame, vval* return_value) {
    vval* first;
    vorn_string *path = nullptr, *domain = nullptr;
    std::optional<bool> secure, httponly;
    if (!ks_globals.use_cookies || !read_args(frame, first, OPTIONAL, path, domain, secure, httponly)) return;
    return_value->set_false();
    if (!ks_may_change("session cookie parameters")) return;
    cookie_settings settings{};
    if (first->is_array()) {
        if (path) return kiv_warn("Cannot pass arguments after the options array");
        if (!settings.read_options(first->arr)) return kiv_warn("No valid keys were found in the options array");
    } else {
        settings.set(settings.LIFETIME, vval_get_string(first));
        if (path) settings.set(settings.PATH, vorn_string_copy(path));
        if (domain) settings.set(settings.DOMAIN_NAME, vorn_string_copy(domain));
        if (secure) settings.set_flag(settings.SECURE, *secure);
        if (httponly) settings.set_flag(settings.HTTPONLY, *httponly);
    }
    return_value->set_bool(settings.apply());
}

void fn_session_get_cookie_params(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    add_assoc_long(return_value, "lifetime", ks_globals.cookie_lifetime);
    add_assoc_string(return_value, "path", ks_globals.cookie_path);
    add_assoc_string(return_value, "domain", ks_globals.cookie_domain);
    add_assoc_bool(return_value, "secure", ks_globals.cookie_secure);
    add_assoc_bool(return_value, "httponly", ks_globals.cookie_httponly);
    add_assoc_string(return_value, "samesite", ks_globals.cookie_samesite);
}

} // namespace

int ks_send_cookie() {
    const kiv_session_globals& g = ks_globals;
    if (zovu_globals.headers_sent) {
        report_too_late("cookie", "by ");
        return FAILURE;
    }
    smart_str line{};
    smart_str_append(&line, "Set-Cookie: ");
    append_and_release(&line, kiv_url_encode(g.session_name, std::strlen(g.session_name)));
    smart_str_append(&line, '=');
    remove_headers_starting_with(vorn_view(line.s));
    append_and_release(&line, kiv_url_encode(g.id->bytes, g.id->len));
    if (int64_t end; g.cookie_lifetime > 0 && !__builtin_add_overflow(kiv_time(), g.cookie_lifetime, &end)) {
        smart_str_append(&line, "; expires=");
        append_and_release(&line, kiv_format_date("D, d-M-Y H:i:s T", end, false));
        smart_str_append_printf(&line, "; Max-Age=%ld", g.cookie_lifetime);
    }
    append_attribute(&line, "; path=", g.cookie_path);
    append_attribute(&line, "; domain=", g.cookie_domain);
    if (g.cookie_secure) smart_str_append(&line, "; secure");
    if (g.cookie_httponly) smart_str_append(&line, "; HttpOnly");
    append_attribute(&line, "; SameSite=", g.cookie_samesite);
    add_header(vorn_view(line.s), HEADER_OP_ADD);
    smart_str_free(&line);
    return SUCCESS;
}

int ks_send_cache_headers() {
    if (!*ks_globals.cache_limiter || !ks_is_active()) return SUCCESS;
    if (zovu_globals.headers_sent) {
        ks_close_without_write();
        report_too_late("cache limiter", "");
        return FAILURE;
    }
    for (auto [name, add_headers] : ks_cache_limiters)
        if (vorn_equals_ci(name, ks_globals.cache_limiter)) add_headers();
    return SUCCESS;
}

extern const vorn_function_entry ks_cookie_functions[] = {
    function<"session_set_cookie_params($lifetime_or_options, $path=, $domain=, $secure=, $httponly=)">(
        fn_session_set_cookie_params),
    function<"session_get_cookie_params()">(fn_session_get_cookie_params),
    function_table_end,
};
