#include "url.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/transform.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"

using std::string_view;

namespace {

constexpr kiv_byte_set scheme_characters("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+-.");

// The number of digits that the text starts with, when they look like a port: 1 to 5, then a "/" or the end. Else 0.
size_t port_length(string_view text) {
    size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
    return count <= 5 && (count == text.size() || text[count] == '/') ? count : 0;
}

struct url_reader { // its functions are false when the text is no URL
    kiv_url* url;
    bool has_port;

    static vorn_string* component(string_view text) {
        vorn_string* made = vorn_string_init(text);
        kiv_replace_controlchars_ex(made->bytes, made->len);
        return made;
    }

    bool read(string_view text) {
        bool has_slashes = text.starts_with("//");
        string_view authority = text.substr(has_slashes ? 2 : 0);
        size_t colon = text.find(':');
        if (colon != text.npos) {
            string_view before = text.substr(0, colon), after = text.substr(colon + 1);
            if (before.empty() && after.empty()) return false;
            // Digits after a colon are no port in a path, query or fragment.
            size_t port = colon < text.find_first_of("/?#", has_slashes ? 2 : 0) ? port_length(after) : 0;
            if (port) return read_port(after.substr(0, port)) && read_authority(authority);
            auto fits = [](char c) { return scheme_characters.has(c); };
            if (!before.empty() && std::all_of(before.begin(), before.end(), fits))
                return read_after_scheme(before, after);
        }
        return has_slashes ? read_authority(authority) : read_path(text);
    }

    bool read_after_scheme(string_view scheme, string_view text) {
        url->scheme = component(scheme);
        if (text.empty()) return true;
        if (!text.starts_with("//")) return read_path(text);
        text.remove_prefix(2);
        if (!text.starts_with('/') || !vorn_string_equals_ci(url->scheme, "file")) return read_authority(text);
        return read_path(text.substr(text.size() > 2 && text[2] == ':' ? 1 : 0)); // "file:///c:/x" has the path "c:/x"
    }

    bool read_port(string_view text) {
        char digits_only[6]{};
        if (text.size() >= sizeof digits_only) return false;
        text.copy(digits_only, text.size());
        char* end;
        long port = std::strtol(digits_only, &end, 10);
        if (end == digits_only || port < 0 || port > UINT16_MAX) return false;
        url->port = static_cast<uint16_t>(port);
        return has_port = true;
    }

    bool read_authority(string_view text) {
        size_t end = std::min(text.find_first_of("/?#"), text.size());
        string_view host = text.substr(0, end);
        if (size_t at = host.rfind('@'); at != host.npos) {
            string_view user = host.substr(0, at);
            size_t colon = user.find(':');
            url->user = component(user.substr(0, colon));
            if (colon != user.npos) url->pass = component(user.substr(colon + 1));
            host.remove_prefix(at + 1);
        }
        size_t colon = host.rfind(':');
        if (colon != host.npos && !(host.starts_with('[') && host.ends_with(']'))) {
            string_view port = host.substr(colon + 1);
            if (!has_port && !port.empty() && !read_port(port)) return false;
            host = host.substr(0, colon);
        }
        if (host.empty()) return false;
        url->host = component(host);
        return end == text.size() || read_path(text.substr(end));
    }

    bool read_path(string_view text) {
        auto cut = [](string_view* from, char mark) -> vorn_string* { // what follows the mark, unless it is empty
            size_t at = from->find(mark);
            if (at == from->npos) return nullptr;
            string_view rest = from->substr(at + 1);
            *from = from->substr(0, at);
            return rest.empty() ? nullptr : component(rest);
        };
        string_view path = text;
        url->fragment = cut(&path, '#');
        url->query = cut(&path, '?');
        if (!path.empty() || text.empty()) url->path = component(path);
        return true;
    }
};

// In the order of kiv_url_component, and of their names among the known strings.
constexpr vorn_string* kiv_url::*texts[] = {&kiv_url::scheme, &kiv_url::host, nullptr,         &kiv_url::user,
                                            &kiv_url::pass,   &kiv_url::path, &kiv_url::query, &kiv_url::fragment};

void fn_parse_url(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    int64_t wanted = -1;
    if (!read_args(frame, text, OPTIONAL, wanted)) return;
    return_value->set_false();
    bool has_port;
    kiv_url* url = kiv_url_parse_ex2(text.data(), text.size(), &has_port);
    if (!url) return;

    auto get = [&](size_t component, vval* to) {
        to->set_null();
        if (component == KIV_URL_PORT) {
            if (has_port) to->set_long(url->port);
        } else if (vorn_string* found = url->*texts[component]) {
            to->set_string(vorn_string_copy(found));
        }
        return !to->is_null();
    };
    if (wanted < 0) {
        array_init(return_value);
        for (size_t i = 0; i < std::size(texts); ++i) {
            vval value;
            if (get(i, &value))
                vorn_hash_add_new(return_value->arr, vorn_known(vorn_known_string(VORN_STR_SCHEME + i)), &value);
        }
    } else if (wanted < static_cast<int64_t>(std::size(texts))) {
        get(static_cast<size_t>(wanted), return_value);
    } else {
        kiv_warn("Invalid URL component identifier %ld", wanted);
    }
    kiv_url_free(url);
}

constexpr kiv_byte_set kept_bytes("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._");

struct url_encoder {
    bool is_raw;

    bool keeps(char c) const { return kept_bytes.has(c) || (c == '~' && is_raw); }
    size_t length(string_view text) const {
        size_t length = text.size();
        for (char c : text) length += keeps(c) || (c == ' ' && !is_raw) ? 0 : 2;
        return length;
    }
    void write(string_view text, char* to) const {
        for (char c : text)
            if (keeps(c)) {
                *to++ = c;
            } else if (c == ' ' && !is_raw) {
                *to++ = '+';
            } else {
                *to++ = '%';
                *to++ = "0123456789ABCDEF"[static_cast<unsigned char>(c) >> 4];
                *to++ = "0123456789ABCDEF"[c & 15];
            }
    }

    vorn_string* encode(string_view text) const {
        vorn_string* encoded = vorn_string_alloc(length(text));
        write(text, encoded->bytes);
        return encoded;
    }
    void append(smart_str* out, string_view text) const {
        if (!text.empty()) write(text, smart_str_extend(out, length(text)));
    }
};

template <bool is_raw> void fn_encode(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    if (read_args(frame, text)) return_value->set_string(url_encoder{is_raw}.encode(text));
}

template <bool is_raw> void fn_decode(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    if (!read_args(frame, text)) return;
    vorn_string* decoded = vorn_string_init(text);
    decoded->len = (is_raw ? kiv_raw_url_decode : kiv_url_decode)(decoded->bytes, decoded->len);
    return_value->set_string(decoded);
}

struct query_writer {
    smart_str* out;
    string_view separator;
    url_encoder encoder;
    smart_str name; // of the element being written, from the outermost key on

    void write_table(vorn_array* table, const vorn_object* object, string_view number_prefix, string_view suffix) {
        if (vorn_is_marked(&table->gc)) return; // it holds itself
        if (vorn_stack_is_short()) vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?");
        vorn_set_mark(&table->gc);
        if (!table->is_immutable()) ++table->gc.refcount; // an object may replace its table when it is met again
        for (vorn_hash_bucket& element : vorn_each(table)) {
            vval* value = vval_deref(vval_follow(&element.val));
            if (value->is_undef() || value->is_null() || value->is_resource()) continue;
            size_t outer = smart_str_length(&name);
            if (!append_key(element, object, number_prefix)) continue;
            smart_str_append(&name, suffix);
            write_value(value);
            name.s->len = outer;
        }
        vorn_remove_mark(&table->gc);
        if (!table->is_immutable()) vorn_release(&table->gc);
    }

    // False for a property that is out of reach.
    bool append_key(const vorn_hash_bucket& element, const vorn_object* object, string_view number_prefix) {
        if (!element.key) {
            smart_str_append(&name, number_prefix);
            smart_str_append_long(&name, static_cast<int64_t>(element.h));
            return true;
        }
        string_view key = vorn_view(element.key);
        bool is_mangled = object && key.starts_with('\0');
        if (is_mangled ? vorn_check_property_access(object, element.key) != SUCCESS
                       : object && !vorn_lists_property(object, &element))
            return false;
        if (is_mangled) {
            const char *class_part, *plain;
            size_t length;
            vorn_unmangle_property_name_ex(element.key, &class_part, &plain, &length);
            key = {plain, length};
        }
        encoder.append(&name, key);
        return true;
    }

    void write_value(vval* value) {
        if (value->is_array() || value->is_object()) {
            vorn_object* object = value->is_object() ? value->obj : nullptr;
            vorn_array* table = value->arr;
            if (object) table = object->handlers->get_properties ? object->handlers->get_properties(value) : nullptr;
            smart_str_append(&name, "%5B");
            if (table) write_table(table, object, {}, "%5D");
            return;
        }
        if (smart_str_length(out)) smart_str_append(out, separator);
        smart_str_append(out, name.s);
        smart_str_append(out, '=');
        if (value->is_string()) return encoder.append(out, vorn_view(value->str));
        if (value->is_bool()) return smart_str_append(out, value->is_true() ? '1' : '0');
        vorn_string* text = vval_get_string(value);
        encoder.append(out, vorn_view(text));
        vorn_string_release(text);
    }
};

void fn_http_build_query(vorn_execute_data* frame, vval* return_value) {
    vval* data;
    string_view prefix, separator;
    int64_t encoding = KIV_QUERY_RFC1738;
    if (!read_args(frame, data, OPTIONAL, prefix, separator, encoding)) return;
    data = vval_deref(data);
    if (!data->is_array() && !data->is_object()) {
        kiv_warn("Parameter 1 expected to be Array or Object.  Incorrect value given");
        return return_value->set_false();
    }
    vval* object = data->is_object() ? data : nullptr;
    vorn_array* table = data->arr;
    if (object) table = object->obj->handlers->get_properties ? object->obj->handlers->get_properties(object) : nullptr;
    smart_str query{};
    kiv_url_encode_hash_ex(table, &query, prefix.data(), prefix.size(), nullptr, 0, nullptr, 0, object,
                           separator.data(), encoding == KIV_QUERY_RFC3986 ? KIV_QUERY_RFC3986 : KIV_QUERY_RFC1738);
    return_value->set_string(smart_str_extract(&query));
}

// The lines that the stream's wrapper left; null when there are none.
vorn_array* header_lines(kiv_stream* stream) {
    vval* data = vval_deref(&stream->wrapperdata);
    if (!data->is_array()) return nullptr;
    auto find_lines = [data] {
        vval* found = vorn_hash_str_find(data->arr, "headers");
        return found && vval_deref(found)->is_array() ? vval_deref(found)->arr : nullptr;
    };
    vorn_array* lines = find_lines();
    if (lines && !lines->count) {
        _kiv_stream_getc(stream); // it fills them in when it is read
        lines = find_lines();
    }
    return lines ? lines : data->arr;
}

// "Name: value" under its name; what comes more than once becomes a list.
void add_named_header(vval* headers, string_view line) {
    size_t colon = line.find(':');
    if (colon == line.npos) {
        add_next_index_stringl(headers, line.data(), line.size());
        return;
    }
    string_view name = line.substr(0, colon), text = line.substr(colon + 1);
    while (!text.empty() && std::isspace(static_cast<unsigned char>(text[0]))) text.remove_prefix(1);
    vval* before = vorn_symtable_str_find(headers->arr, name);
    if (!before) {
        add_assoc_string(headers, name, text);
        return;
    }
    if (!before->is_array()) {
        vval first = *before;
        array_init(before);
        vorn_hash_next_index_insert_new(before->arr, &first);
    }
    add_next_index_stringl(before, text.data(), text.size());
}

void fn_get_headers(vorn_execute_data* frame, vval* return_value) {
    string_view url;
    int64_t format = 0;
    vorn_resource* context = nullptr;
    if (!read_args(frame, as_path(url), OPTIONAL, format, or_null(context))) return;
    return_value->set_false();
    kiv_stream* stream =
        _kiv_stream_open_wrapper_ex(url.data(), "r", STREAM_REPORT_ERRORS | STREAM_URLS_ONLY | STREAM_ONLY_GET_HEADERS,
                                    nullptr, kiv_context_of(context));
    if (!stream) return;
    if (vorn_array* lines = header_lines(stream)) {
        array_init(return_value);
        for (vorn_hash_bucket& element : vorn_each(lines)) {
            const vval* line = vval_deref(&element.val);
            if (!line->is_string()) continue;
            if (format) add_named_header(return_value, vorn_view(line->str));
            else add_next_index_str(return_value, vorn_string_copy(line->str));
        }
    }
    kiv_stream_close(stream);
}

} // namespace

extern "C" {

kiv_url* kiv_url_parse_ex2(const char* bytes, size_t length, bool* has_port) {
    url_reader reader{emalloc<kiv_url>(), false};
    *reader.url = {};
    bool is_url = reader.read({bytes, length});
    *has_port = reader.has_port;
    if (is_url) return reader.url;
    kiv_url_free(reader.url);
    return nullptr;
}

kiv_url* kiv_url_parse_ex(const char* bytes, size_t length) {
    bool has_port;
    return kiv_url_parse_ex2(bytes, length, &has_port);
}

kiv_url* kiv_url_parse(const char* text) { return kiv_url_parse_ex(text, std::strlen(text)); }

void kiv_url_free(kiv_url* url) {
    for (auto text : texts)
        if (text) vorn_string_release_maybe(url->*text);
    _efree(url);
}

char* kiv_replace_controlchars_ex(char* bytes, size_t length) {
    if (bytes)
        std::replace_if(
            bytes, bytes + length, [](unsigned char c) { return std::iscntrl(c) != 0; }, '_');
    return bytes;
}

char* kiv_replace_controlchars(char* text) { return kiv_replace_controlchars_ex(text, text ? std::strlen(text) : 0); }

vorn_string* kiv_url_encode(const char* bytes, size_t length) { return url_encoder{false}.encode({bytes, length}); }
vorn_string* kiv_raw_url_encode(const char* bytes, size_t length) { return url_encoder{true}.encode({bytes, length}); }
int kiv_url_encode_hash_ex(vorn_array* table, smart_str* out, const char* number_prefix, size_t number_prefix_length,
                           const char* key_prefix, size_t key_prefix_length, const char* key_suffix,
                           size_t key_suffix_length, vval* object, const char* separator, int encoding) {
    if (!table) return FAILURE;
    if (!separator) {
        separator = core_globals.arg_separator_output;
        if (!separator || !*separator) separator = "&";
    }
    query_writer writer{out, separator, {encoding == KIV_QUERY_RFC3986}, {}};
    smart_str_extend(&writer.name, 0); // there is always a name, if only an empty one
    smart_str_append(&writer.name, {key_prefix, key_prefix_length});
    writer.write_table(table, object ? object->obj : nullptr, {number_prefix, number_prefix_length},
                       {key_suffix, key_suffix_length});
    smart_str_free(&writer.name);
    return SUCCESS;
}
}

extern const vorn_function_entry kiv_functions_url[] = {
    function<"parse_url($url, $component=)">(fn_parse_url),
    function<"urlencode($str)">(fn_encode<false>),
    function<"urldecode($str)">(fn_decode<false>),
    function<"rawurlencode($str)">(fn_encode<true>),
    function<"rawurldecode($str)">(fn_decode<true>),
    function<"get_headers($url, $format=, $context=)">(fn_get_headers),
    function<"http_build_query($formdata, $prefix=, $arg_separator=, $enc_type=)">(fn_http_build_query),
    function_table_end,
};
