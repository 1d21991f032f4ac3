#include "http_request.h"

#include "Vorn/base/vorn_format.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/formats/codecs.h"
#include "ext/standard/strings/transform.h"
#include "main/kiv.h"
#include "network_wrappers.h"

using std::string_view;

namespace {

template <class... Piece> void append(smart_str* text, const Piece&... pieces) {
    (smart_str_append(text, pieces), ...);
}

// Takes the text up to and with the first separator, or all of it.
string_view take_through(string_view* text, char separator) {
    const string_view taken = text->substr(0, std::min(text->find(separator), text->size() - 1) + 1);
    text->remove_prefix(taken.size());
    return taken;
}

string_view without_indent(string_view line) {
    return line.substr(std::min(line.find_first_not_of(" \t"), line.size()));
}

// The option "header" as one text without white space at its ends.
vorn_string* given_headers(const kiv_context_options& options) {
    smart_str text{};
    const vval* option = options.find("header");
    if (option && option->is_string()) append(&text, option->str);
    if (option && option->is_array())
        for (vorn_hash_bucket& bucket : vorn_each(option->arr))
            if (const vval* line = vval_deref(&bucket.val); line->is_string()) append(&text, line->str, "\r\n");
    vorn_string* whole = smart_str_extract(&text);
    vorn_string* trimmed = kiv_trim(whole, nullptr, 0, KIV_TRIM_BOTH);
    vorn_string_release(whole);
    return trimmed;
}

bool is_withheld(const kiv_http_request& request, string_view line) {
    auto is = [line = without_indent(line)](string_view name) { return vorn_starts_with_ci(line, name); };
    return (request.became_get && (is("content-") || is("transfer-encoding:"))) ||
           (request.left_origin && (is("host:") || is("authorization:") || is("cookie:"))) ||
           (request.is_tunnelled && is("proxy-authorization:"));
}

// The script's own header lines that go with this request. Each has its line end, whatever the script has put there,
// and an empty one, which would end the head, is left out.
vorn_string* own_headers(const kiv_http_request& request) {
    vorn_string* given = given_headers(request.options);
    smart_str kept{};
    bool withheld = false;
    for (string_view rest = vorn_view(given); !rest.empty();) {
        string_view line = take_through(&rest, '\n');
        line = line.substr(0, line.find_last_not_of(" \t\r\n") + 1);
        if (line.empty()) continue;
        const bool continues = line[0] == ' ' || line[0] == '\t';
        withheld = (withheld && continues) || is_withheld(request, line);
        if (!withheld) append(&kept, line, "\r\n");
    }
    vorn_string_release(given);
    return smart_str_extract(&kept);
}

bool kiv_http_header_present(const vorn_string* headers, string_view name) {
    for (string_view rest = vorn_view(headers); !rest.empty();)
        if (vorn_starts_with_ci(take_through(&rest, '\n'), name)) return true;
    return false;
}

void append_host(smart_str* text, const kiv_http_request& request) {
    const kiv_url* url = request.url;
    append(text, url->host);
    if (url->port && url->port != (request.uses_tls ? 443 : 80)) smart_str_append_printf(text, ":%d", url->port);
}

string_view path_of(const kiv_url* url) { return url->path && url->path->len ? vorn_view(url->path) : "/"; }

void append_request_line(smart_str* text, const kiv_http_request& request) {
    append(text, request.method(), ' ');

    // Parsing has put "_" in the place of control characters, and the whole URL gets the same.
    if (request.needs_full_url || request.options.is_on("request_fulluri")) {
        const string_view whole = vorn_view(request.url_text), sent = whole.substr(0, whole.find('#'));
        char* place = smart_str_extend(text, sent.size());
        kiv_replace_controlchars_ex(place, sent.copy(place, sent.size()));
    } else {
        append(text, path_of(request.url));
        if (request.url->query) append(text, '?', request.url->query);
    }
    smart_str_append_printf(text, " HTTP/%.1F\r\n", request.options.number("protocol_version").value_or(1.0));
}

void append_login(smart_str* text, const kiv_url* url) {
    smart_str login{};
    append(&login, url->user, ':');
    if (url->pass) append(&login, url->pass);
    vorn_string* plain = smart_str_extract(&login);
    vorn_string* encoded = kiv_base64_encode(plain->bytes, kiv_url_decode(plain->bytes, plain->len));
    append(text, "Authorization: Basic ", encoded, "\r\n");
    vorn_string_release(encoded);
    vorn_string_release(plain);
}

void append_user_agent(smart_str* text, const kiv_context_options& options) {
    const vval* option = options.find("user_agent");
    const char* agent = option && option->is_string() ? option->str->bytes : file_globals.user_agent;
    if (agent && *agent) append(text, "User-Agent: ", agent, "\r\n");
}

// Appends an absolute path with its "." and ".." carried out.
void append_normalized(smart_str* text, string_view path) {
    const size_t root = smart_str_length(text);
    append(text, take_through(&path, '/'));
    while (!path.empty()) {
        const string_view segment = take_through(&path, '/');
        if (segment == ".." || segment == "../") {
            const string_view so_far = vorn_view(text->s).substr(root);
            if (so_far.size() > 1) text->s->len = root + so_far.rfind('/', so_far.size() - 2) + 1;
        } else if (segment != "." && segment != "./") {
            append(text, segment);
        }
    }
}

} // namespace

vorn_string* kiv_http_request_text(const kiv_http_request& request) {
    smart_str text{};
    append_request_line(&text, request);
    vorn_string* own = own_headers(request);
    auto lacks = [own](string_view name) { return !kiv_http_header_present(own, name); };

    if (request.url->user && lacks("authorization:")) {
        append_login(&text, request.url);
        kiv_notify(request.options.context, STREAM_NOTIFY_AUTH_REQUIRED);
    }
    if (file_globals.from_address && lacks("from:")) append(&text, "From: ", file_globals.from_address, "\r\n");
    if (lacks("host:")) {
        append(&text, "Host: ");
        append_host(&text, request);
        append(&text, "\r\n");
    }
    if (lacks("connection:")) append(&text, "Connection: close\r\n");
    if (lacks("user-agent:")) append_user_agent(&text, request.options);

    const vorn_string* content = request.became_get ? nullptr : request.options.text("content");
    // Servers such as nginx refuse these methods when no length tells them that there is no content. A
    // Transfer-Encoding of the script's own doesn't replace the length, since servers pass over it in HTTP/1.0.
    const bool tells_length = content || request.has_method("POST") || request.has_method("PUT");
    if (tells_length && lacks("content-length:"))
        smart_str_append_printf(&text, "Content-Length: %zu\r\n", content ? content->len : 0);
    append(&text, own);
    const bool assumes_type = content && lacks("content-type:");
    if (assumes_type) append(&text, "Content-Type: application/x-www-form-urlencoded\r\n");
    append(&text, "\r\n");
    if (content) append(&text, content);
    vorn_string_release(own);
    if (assumes_type && !request.is_redirected)
        kiv_error_docref0(nullptr, E_NOTICE, "Content-type not specified assuming application/x-www-form-urlencoded");
    return smart_str_extract(&text);
}

vorn_string* kiv_http_tunnel_request_text(const kiv_http_request& request) {
    smart_str text{};
    smart_str_append_printf(&text, "CONNECT %s:%d HTTP/1.0\r\n", request.url->host->bytes, request.url->port);
    vorn_string* given = given_headers(request.options);
    for (string_view rest = vorn_view(given); !rest.empty();) {
        const string_view line = without_indent(take_through(&rest, '\n'));
        if (!vorn_starts_with_ci(line, "proxy-authorization:")) continue;
        append(&text, line.substr(0, line.find_first_of("\r\n")), "\r\n");
        break;
    }
    vorn_string_release(given);
    append(&text, "\r\n");
    return smart_str_extract(&text);
}

vorn_string* kiv_http_redirection_target(const kiv_http_request& request, string_view location) {
    // A location with any other scheme counts as a path, so no server can send its client to a local file.
    for (string_view scheme : {"http://", "https://", "ftp://", "ftps://"})
        if (location.size() >= 8 && vorn_starts_with_ci(location, scheme)) return vorn_string_init(location);

    const kiv_url* base = request.url;
    smart_str target{};
    append(&target, base->scheme, ':');
    if (location.starts_with("//")) {
        append(&target, location);
        return smart_str_extract(&target);
    }
    append(&target, "//");
    append_host(&target, request);

    const string_view path = location.substr(0, location.find_first_of("?#")), base_path = path_of(base);
    smart_str merged{};
    if (!path.starts_with('/')) {
        if (!base_path.starts_with('/')) append(&merged, '/');
        append(&merged, path.empty() ? base_path : base_path.substr(0, base_path.rfind('/') + 1));
    }
    append(&merged, path);
    append_normalized(&target, vorn_view(merged.s));
    smart_str_free(&merged);
    if (location.starts_with('#') && base->query) append(&target, '?', base->query);
    append(&target, location.substr(path.size()));
    return smart_str_extract(&target);
}
