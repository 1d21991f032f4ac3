// data: URLs, whose contents stand in the URL itself.
#include <cstring>

#include "main/kiv_encodings.h"
#include "memory.h"
#include "stream_calls.h"

namespace {

// Reads "type/subtype;name=value;base64" into the array: null, or what is wrong.
const char* read_media(std::string_view media, vval* meta) {
    bool base64 = false;
    size_t semicolon = media.find(';'), slash = media.find('/');
    if (semicolon == media.npos && slash == media.npos && !media.empty()) return "rfc2397: illegal media type";
    if (slash < semicolon) {
        add_assoc_string(meta, "mediatype", media.substr(0, semicolon));
        media = semicolon == media.npos ? std::string_view{} : media.substr(semicolon);
    } else if (!media.empty() && media != ";base64") {
        return "rfc2397: illegal media type";
    }
    while (media.starts_with(';')) {
        media.remove_prefix(1);
        size_t equals = media.find('='), end = std::min(media.find(';'), media.size());
        if (equals > end) { // the last parameter has no value
            if (media != "base64") return "rfc2397: illegal parameter";
            base64 = true;
            media = {};
        } else {
            std::string_view name = media.substr(0, equals);
            if (name != "mediatype") add_assoc_string(meta, name, media.substr(equals + 1, end - equals - 1));
            media.remove_prefix(end);
        }
    }
    if (!media.empty()) return "rfc2397: illegal URL";
    add_assoc_bool(meta, "base64", base64);
    return nullptr;
}

kiv_stream* open_data_url(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string**,
                          kiv_stream_context*) {
    std::string_view url = path;
    if (!vorn_take_prefix(url, "data:")) return nullptr;
    vorn_take_prefix(url, "//");
    path = url.data();
    const char* comma = std::strchr(path, ',');
    if (!comma) {
        kiv_stream_wrapper_log_error(wrapper, options, "rfc2397: no comma in URL");
        return nullptr;
    }
    vval meta;
    array_init(&meta);
    const char* problem = read_media({path, static_cast<size_t>(comma - path)}, &meta);

    vorn_string* text = nullptr;
    if (!problem) {
        size_t length = std::strlen(++comma);
        if (vorn_hash_str_find(meta.arr, "base64")->is_true()) {
            text = kiv_base64_decode_ex(comma, length, true);
            if (!text) problem = "rfc2397: unable to decode";
        } else {
            text = vorn_string_init(comma, length);
            text->len = kiv_url_decode(text->bytes, length);
        }
    }
    if (problem) {
        kiv_stream_wrapper_log_error(wrapper, options, "%s", problem);
        vval_release(&meta);
        return nullptr;
    }

    kiv_stream* stream = _kiv_stream_temp_open(MEMORY_MODE_DEFAULT, UINT32_MAX, text->bytes, text->len);
    vorn_string_release(text);
    stream->ops = &kiv_stream_rfc2397_ops;
    std::memset(stream->mode, 0, sizeof stream->mode);
    std::strncpy(stream->mode, mode, sizeof stream->mode - 1);
    static_cast<kiv_stream_temp_data*>(stream->abstract)->meta = meta;
    return stream;
}

constexpr kiv_stream_wrapper_ops wops = {.stream_opener = open_data_url, .label = "RFC2397"};

} // namespace

kiv_stream_wrapper kiv_stream_rfc2397_wrapper = {&wops, nullptr, 1};
