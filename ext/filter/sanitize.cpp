// The filters that make a text out of any text, and the one that leaves the work to a script.
#include <algorithm>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/base/vorn_smart_str.h"
#include "ext/standard/formats/html.h"
#include "ext/standard/strings/escape.h"
#include "ext/standard/strings/strip_tags.h"
#include "filters.h"
#include "main/zovu.h"

namespace {

// Rewrites the string in a cell by dropping, encoding or escaping bytes, or hands it to a script's
// callback. Most of the filters choose a set of bytes and let replace_bytes do the work, with
// leave_out to drop them or a small function to write something in their place. Flags are applied
// in a fixed order, stripping before encoding. The filters here return true whatever the text was,
// so a failure can only show as a null in the cell, which kiv_filter_apply_value judges by its
// flags.
void set_text(vval* value, vorn_string* text) { vorn_store(value, vorn_string_value(text)); }

// Gives each marked byte to `replace`, which appends what stands in its place. A text without any stays as it is.
template <class Marked, class Replace> void replace_bytes(vval* value, const Marked& is_marked, Replace replace) {
    // This view borrows the cell's string, so the new text may be stored only after the loop.
    std::string_view text = vorn_view(value->str);
    if (std::ranges::none_of(text, is_marked)) return;
    smart_str out{};
    for (char byte : text)
        if (is_marked(byte)) replace(&out, static_cast<unsigned char>(byte));
        else smart_str_append(&out, byte);
    set_text(value, smart_str_extract(&out));
}

void leave_out(smart_str*, unsigned char) {}

bool keep_allowed_bytes(vval* value, const kiv_byte_set& allowed) {
    replace_bytes(
        value, [&](char byte) { return !allowed.has(byte); }, leave_out);
    return true;
}

void strip_bytes_by_flags(vval* value, int64_t flags) {
    if (!(flags & (FILTER_FLAG_STRIP_LOW | FILTER_FLAG_STRIP_HIGH | FILTER_FLAG_STRIP_BACKTICK))) return;
    kiv_byte_set stripped(flags & FILTER_FLAG_STRIP_BACKTICK ? "`" : "");
    if (flags & FILTER_FLAG_STRIP_LOW) stripped.add(0, 31);
    // 127 counts as high, so the bytes left by both flags are 32 to 126.
    if (flags & FILTER_FLAG_STRIP_HIGH) stripped.add(127, 255);
    replace_bytes(
        value, [&](char byte) { return stripped.has(byte); }, leave_out);
}

// Strips what the flags say, then writes the given bytes and those of the encoding flags as "&#38;".
void encode_numeric_entities(vval* value, int64_t flags, kiv_byte_set encoded) {
    // A byte that is both stripped and encoded is gone: with FILTER_FLAG_STRIP_LOW and
    // FILTER_FLAG_ENCODE_LOW a newline leaves nothing behind.
    strip_bytes_by_flags(value, flags);
    if (flags & FILTER_FLAG_ENCODE_AMP) encoded.add("&");
    if (flags & FILTER_FLAG_ENCODE_LOW) encoded.add(0, 31);
    if (flags & FILTER_FLAG_ENCODE_HIGH) encoded.add(127, 255);
    // All bytes are encoded in one pass, so the "&" of a written entity is not encoded again: "<"
    // gives "&#60;", not "&#38;#60;".
    replace_bytes(
        value, [&](char byte) { return encoded.has(byte); },
        [](smart_str* out, unsigned char byte) {
            smart_str_append(out, "&#");
            smart_str_append_long(out, byte);
            smart_str_append(out, ';');
        });
}

void null_if_empty(vval* value, int64_t flags) {
    if (value->str->len || !(flags & FILTER_FLAG_EMPTY_STRING_NULL)) return;
    vval_release(value);
    value->set_null();
}

} // namespace

bool kiv_filter_string(vval* value, int64_t flags, vval*) {
    // Quotes are encoded before tags are stripped, so the stripper meets "&#34;" and "&#39;" where
    // quotes stood, unless the flag keeps them.
    encode_numeric_entities(value, flags, kiv_byte_set(flags & FILTER_FLAG_NO_ENCODE_QUOTES ? "" : "\"'"));
    // The stripping works in place, and the cell's string may have other holders, so it gets a
    // string of its own.
    vorn_string* text = vorn_string_init(vorn_view(value->str));
    text->len = kiv_strip_tags_ex(text->bytes, text->len, nullptr, nullptr, 0, true);
    text->bytes[text->len] = 0;
    set_text(value, text);
    null_if_empty(value, flags);
    return true;
}

bool kiv_filter_encoded(vval* value, int64_t flags, vval*) {
    static constexpr kiv_byte_set safe = letters_digits_and("-._");
    strip_bytes_by_flags(value, flags);
    auto escape = [](smart_str* out, unsigned char byte) {
        constexpr char digits[] = "0123456789ABCDEF";
        // The byte is unsigned, so both indexes lie in 0 to 15: "/" is 0x2F and gives "%2F". A "%"
        // is escaped as well, so text that was already escaped is escaped twice.
        const char escaped[] = {'%', digits[byte >> 4], digits[byte & 15]};
        smart_str_append(out, {escaped, sizeof escaped});
    };
    replace_bytes(
        value, [](char byte) { return !safe.has(byte); }, escape);
    return true;
}

bool kiv_filter_special_chars(vval* value, int64_t flags, vval*) {
    // "&" is in the set already, so FILTER_FLAG_ENCODE_AMP changes nothing here.
    encode_numeric_entities(value, flags | FILTER_FLAG_ENCODE_LOW, kiv_byte_set("'\"<>&"));
    return true;
}

bool kiv_filter_full_special_chars(vval* value, int64_t flags, vval*) {
    int quotes = flags & FILTER_FLAG_NO_ENCODE_QUOTES ? ENT_NOQUOTES : ENT_QUOTES;
    set_text(value, kiv_escape_html_entities_ex(value->str->bytes, value->str->len, true, quotes,
                                                zovu_globals.default_charset, false));
    return true;
}

bool kiv_filter_unsafe_raw(vval* value, int64_t flags, vval*) {
    // Only a text that is empty from the start can become null; one that stripping empties stays
    // an empty string, unlike in kiv_filter_string.
    if (value->str->len) encode_numeric_entities(value, flags, {});
    else null_if_empty(value, flags);
    return true;
}

bool kiv_filter_email(vval* value, int64_t, vval*) {
    static constexpr kiv_byte_set allowed = letters_digits_and("!#$%&'*+-=?^_`{|}~@.[]");
    return keep_allowed_bytes(value, allowed);
}

bool kiv_filter_url(vval* value, int64_t, vval*) { return keep_allowed_bytes(value, url_bytes); }

// Passing 0 drops the caller's flags, so a point goes even with FILTER_FLAG_ALLOW_FRACTION: "1.5"
// becomes "15".
bool kiv_filter_number_int(vval* value, int64_t, vval*) { return kiv_filter_number_float(value, 0, nullptr); }

bool kiv_filter_number_float(vval* value, int64_t flags, vval*) {
    // Bytes are judged one by one, so the result need not be a number: "1-2" stays as it is.
    kiv_byte_set allowed("+-0123456789");
    if (flags & FILTER_FLAG_ALLOW_FRACTION) allowed.add(".");
    if (flags & FILTER_FLAG_ALLOW_THOUSAND) allowed.add(",");
    if (flags & FILTER_FLAG_ALLOW_SCIENTIFIC) allowed.add("eE");
    return keep_allowed_bytes(value, allowed);
}

bool kiv_filter_add_slashes(vval* value, int64_t, vval*) {
    set_text(value, kiv_addslashes(value->str));
    return true;
}

bool kiv_filter_callback(vval* value, int64_t, vval* options) {
    vval result{};
    if (options && vorn_is_callable(options, IS_CALLABLE_CHECK_NO_ACCESS, nullptr))
        _call_user_function_ex(nullptr, options, &result, 1, value, true);
    else kiv_warn("First argument is expected to be a valid callback");
    // Without a usable callback, or when the call leaves no result, the cell becomes null.
    if (result.is_undef()) result.set_null();
    vval copy;
    // The copy must come before the release, which may free the reference that holds the value.
    vval_copy_deref(&copy, &result);
    vval_release(&result);
    vval_replace(value, &copy);
    return true;
}
