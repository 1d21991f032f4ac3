// The filters that say whether a text is a number, a truth value, a name or an address.
#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/base/vorn_smart_str.h"
#include "ext/pcre/kiv_pcre.h"
#include "ext/standard/formats/url.h"
#include "filters.h"
#include "main/kiv.h"

using std::string_view;

namespace {

// Checks text against the form of a number, truth value, domain, URL, email, IP or MAC address.
// The numeric and boolean filters trim the text first and replace the cell with a typed value,
// while the others judge the whole string and leave it untouched. Small helpers take pieces off
// the front of a string_view, which borrows the cell's string and must not be used once a result
// is stored. A false return may leave any content in the cell, since kiv_filter_apply_value then
// overwrites it. Domain and address checks are shared: the URL filter uses both for its host.
constexpr kiv_byte_set hex_digits("0123456789abcdefABCDEF");

string_view trimmed(const vval* value) {
    constexpr string_view blanks = " \t\n\r\v";
    string_view text = vorn_view(value->str);
    // For a text of blanks only, the search gives npos and min cuts that to the size. In the next
    // line npos + 1 is 0, so the result is empty there too.
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// Takes the first byte off the text if it is one of these.
bool take_one_of(string_view& text, string_view bytes) {
    // An empty set of bytes takes nothing, which is how copy_float refuses separators when none
    // are allowed.
    bool found = !text.empty() && bytes.find(text[0]) != string_view::npos;
    text.remove_prefix(found);
    return found;
}

// Takes a sign off the text, and says whether it was a minus.
bool take_sign(string_view& text) { return !take_one_of(text, "+") && take_one_of(text, "-"); }

// May return an empty view; without any other byte the search gives npos and the whole rest is
// taken.
string_view take_digits(string_view& text) {
    string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
    text.remove_prefix(digits.size());
    return digits;
}

// An option that is no string counts as missing. The string still belongs to the options.
vorn_string* text_option(vval* options, string_view key) {
    vval* found = kiv_filter_option(options, key);
    return found && found->is_string() ? found->str : nullptr;
}

// All of the text must be digits of the base; none count as 0.
bool parse_digits(string_view text, int base, uint64_t* number) {
    *number = 0;
    // For an unsigned number from_chars takes no sign, and it reports overflow as an error. It
    // stops at the first foreign byte, so "12a" is caught by comparing the ends.
    auto [end, error] = std::from_chars(text.begin(), text.end(), *number, base);
    return text.empty() || (error == std::errc{} && end == text.end());
}

// Hexadecimal and octal numbers may use the sign's bit, too.
bool parse_integer(string_view text, int64_t flags, uint64_t* bits) {
    // After the zero is taken, "0" leaves an empty text, which reads as 0. "017" needs
    // FILTER_FLAG_ALLOW_OCTAL and gives 15.
    if (take_one_of(text, "0")) {
        if (flags & FILTER_FLAG_ALLOW_HEX && take_one_of(text, "xX")) return parse_digits(text, 16, bits);
        return (text.empty() || flags & FILTER_FLAG_ALLOW_OCTAL) && parse_digits(text, 8, bits);
    }
    bool negative = take_sign(text);
    // Refuses a lone sign and leading zeros. "-0" passes, but "-0x1" and "-017" do not, as the
    // prefixes are looked for only before a sign.
    if (text.empty() || (text[0] == '0' && text.size() > 1)) return false;
    // The bool adds one for negative numbers: 9223372036854775808 passes only with a minus.
    if (!parse_digits(text, 10, bits) || *bits > uint64_t{INT64_MAX} + negative) return false;
    // Negating the unsigned value wraps, so the smallest integer needs no special case.
    if (negative) *bits = -*bits;
    return true;
}

// Appends the number as the language writes it. False when the text is none, or its digits are grouped wrongly.
bool copy_float(string_view text, char point, string_view thousand_separators, smart_str* out) {
    if (take_sign(text)) smart_str_append(out, '-');
    for (bool is_first = true;; is_first = false) {
        // The first group may have any length if no separator follows, else one to three digits;
        // each later group needs exactly three. So "1,234,567" passes, while "12,34" and
        // "1234,567" fail.
        string_view group = take_digits(text);
        smart_str_append(out, group);
        if (!is_first && group.size() != 3) return false;
        // The point is tested before the separators, so a byte that is both ends the whole part:
        // by default "1.234" is a fraction, not 1234.
        if (text.empty() || text[0] == 'e' || text[0] == 'E' || text[0] == point) break;
        if (group.empty() || group.size() > 3 || !take_one_of(text, thousand_separators)) return false;
    }
    if (take_one_of(text, {&point, 1})) {
        // Whatever byte served as the point, the copy gets "." for read_float to understand.
        smart_str_append(out, '.');
        smart_str_append(out, take_digits(text));
    }
    if (take_one_of(text, "eE")) {
        smart_str_append(out, 'e');
        if (take_sign(text)) smart_str_append(out, '-');
        smart_str_append(out, take_digits(text));
    }
    return text.empty();
}

// False also for a number that is too large or too small for a float.
bool read_float(const vorn_string* text, double* number) {
    int64_t integer;
    uint8_t type = _is_numeric_string_ex(text->bytes, text->len, &integer, number, 0, nullptr);
    // An integer is returned apart from the double, which has to be filled here.
    if (type == VVAL_LONG) *number = static_cast<double>(integer);
    // copy_float writes the exponent with a small "e", so searching for that is enough.
    string_view mantissa = vorn_view(text).substr(0, vorn_view(text).find('e'));
    // Zero is accepted only if the digits are all zero: "0e5" passes, but "1e-999" shrinks to 0
    // and is refused, as is "1e999", which is infinite. The type goes first because without one
    // the number may not be set.
    return type && std::isfinite(*number) && (*number != 0 || mantissa.find_first_of("123456789") == mantissa.npos);
}

// The caller's holder of the pattern is taken over, since a warning about it may take the pattern from the options.
// What letters are is a matter of the script's locale only in the script's own patterns.
bool matches(vorn_string* pattern, const vorn_string* subject, bool is_of_script) {
    pcre_cache_entry* entry = pcre_get_compiled_regex_cache_ex(pattern, is_of_script);
    vorn_string_release(pattern);
    // A pattern that does not compile leaves code and data null, and counts as no match.
    pcre2_code* code = entry ? kiv_pcre_pce_re(entry) : nullptr;
    pcre2_match_data* data = code ? kiv_pcre_create_match_data(0, code) : nullptr;
    if (!data) return false;
    auto bytes = reinterpret_cast<PCRE2_SPTR>(subject->bytes);
    int result = pcre2_match(code, bytes, subject->len, 0, 0, data, kiv_pcre_mctx());
    kiv_pcre_free_match_data(data);
    // PCRE2 returns negative numbers for no match and for errors alike, so both mean false.
    return result >= 0;
}

bool check_domain_labels(string_view text, int64_t flags) {
    bool is_host = flags & FILTER_FLAG_HOSTNAME;
    // An empty text passes unless a host name is asked for.
    if (text.empty()) return !is_host;
    // One closing dot is allowed. A lone "." becomes empty here and fails in the loop as an empty
    // label.
    if (text.ends_with('.')) text.remove_suffix(1);
    if (text.size() > 253) return false;
    for (bool is_last = false; !is_last;) {
        string_view label = text.substr(0, text.find('.'));
        is_last = label.size() == text.size();
        // Takes the label and, unless it was the last, its dot: "a.b" loses two bytes, then one.
        // Two dots in a row leave an empty label, which is refused.
        text.remove_prefix(label.size() + !is_last);
        if (label.empty() || label.size() > 63) return false;
        // Without FILTER_FLAG_HOSTNAME only the lengths matter, so labels may hold any bytes.
        if (!is_host) continue;
        static constexpr kiv_byte_set allowed = letters_digits_and("-");
        if (!allowed.has_all(label)) return false;
        if (label.front() == '-' || (label.back() == '-' && !is_last)) return false;
    }
    return true;
}

// The C library is as strict as we want to be: it takes no leading zeros, no short forms of IPv4 and no zones.
bool parse_address(string_view text, int family, uint8_t* address) {
    char copy[INET6_ADDRSTRLEN] = {};
    if (text.size() >= sizeof copy || text.find('\0') != text.npos) return false;
    text.copy(copy, text.size());
    // Writes 4 bytes for IPv4 and 16 for IPv6, so the caller's buffer must fit the family.
    return inet_pton(family, copy, address) == 1;
}

// A block of addresses that share their first bits, together with the flag that turns it down.
// Addresses are in network byte order, and bytes not given in the table are zero.
struct address_range {
    int64_t refused_by;
    int prefix_bits;
    uint8_t start[16];

    bool holds(const uint8_t* address) const {
        // Compares from the highest bit of each byte. For 172.16 with 12 bits, 172.31 matches
        // because 16 and 31 both begin with 0001, while 32 begins with 0010.
        for (int bit = 0; bit < prefix_bits; ++bit)
            if ((address[bit / 8] ^ start[bit / 8]) & 0x80 >> bit % 8) return false;
        return true;
    }
};

constexpr address_range ipv4_ranges[] = {
    {FILTER_FLAG_NO_PRIV_RANGE, 8, {10}},        {FILTER_FLAG_NO_PRIV_RANGE, 12, {172, 16}},
    {FILTER_FLAG_NO_PRIV_RANGE, 16, {192, 168}}, {FILTER_FLAG_NO_RES_RANGE, 8, {0}},
    {FILTER_FLAG_NO_RES_RANGE, 8, {127}},        {FILTER_FLAG_NO_RES_RANGE, 16, {169, 254}},
    {FILTER_FLAG_NO_RES_RANGE, 4, {240}},
};
constexpr address_range ipv6_ranges[] = {
    {FILTER_FLAG_NO_PRIV_RANGE, 7, {0xfc}},
    {FILTER_FLAG_NO_RES_RANGE, 127, {}}, // "::" and "::1"
    {FILTER_FLAG_NO_RES_RANGE, 8, {0x5f}},
    {FILTER_FLAG_NO_RES_RANGE, 16, {0x3f, 0xf3}},
    {FILTER_FLAG_NO_RES_RANGE, 10, {0xfe, 0x80}},
    {FILTER_FLAG_NO_RES_RANGE, 28, {0x20, 0x01, 0x00, 0x10}},
    {FILTER_FLAG_NO_RES_RANGE, 32, {0x20, 0x01, 0x0d, 0xb8}},
};
// Used only to recognise IPv4 addresses written as IPv6, so it needs no flag.
constexpr address_range mapped_ipv4 = {0, 96, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff}};

bool is_outside(std::span<const address_range> ranges, const uint8_t* address, int64_t flags) {
    // A range counts only if its flag is given, so without range flags every address passes.
    return std::ranges::none_of(ranges, [=](auto& range) { return flags & range.refused_by && range.holds(address); });
}

bool is_web_host(string_view host) {
    uint8_t address[16];
    // Both brackets need at least two bytes, so the subtraction cannot wrap. The parsed address is
    // not used; only its form matters.
    if (host.starts_with('[') && host.ends_with(']'))
        return parse_address(host.substr(1, host.size() - 2), AF_INET6, address);
    return check_domain_labels(host, FILTER_FLAG_HOSTNAME);
}

bool is_user_part(string_view user) {
    static constexpr kiv_byte_set allowed = letters_digits_and("-._~!$&'()*+,;=:");
    for (size_t i = 0; i < user.size(); ++i) {
        bool is_escape =
            user[i] == '%' && i + 2 < user.size() && hex_digits.has(user[i + 1]) && hex_digits.has(user[i + 2]);
        // "%" is not among the allowed bytes, so it passes only before two hex digits. Those are
        // allowed by themselves, so the loop need not skip them: "a%20" passes, "a%2" fails.
        if (!is_escape && !allowed.has(user[i])) return false;
    }
    return true;
}

bool is_whole_url(const kiv_url& url, int64_t flags) {
    if (!url.scheme) return false;
    string_view scheme = vorn_view(url.scheme);
    // Only for these two schemes is the host's form checked. Other schemes just need a host, save
    // for the three named below, which may lack one.
    if (vorn_string_equals_ci(url.scheme, "http") || vorn_string_equals_ci(url.scheme, "https")) {
        if (!url.host || !is_web_host(vorn_view(url.host))) return false;
    } else if (!url.host && scheme != "mailto" && scheme != "news" && scheme != "file") {
        return false;
    }
    if (flags & FILTER_FLAG_PATH_REQUIRED && !url.path) return false;
    if (flags & FILTER_FLAG_QUERY_REQUIRED && !url.query) return false;
    return !url.user || is_user_part(vorn_view(url.user));
}

// Each "%s" in the four classes of the local part takes the letters and digits of all scripts, or nothing.
constexpr char email_pattern[] =
    // At most 254 characters, and 64 before the "@".
    R"re(/^(?!(?:(?:\x22?\x5C[\x00-\x7E]\x22?)|(?:\x22?[^\x5C\x22]\x22?)){255,}))re"
    R"re((?!(?:(?:\x22?\x5C[\x00-\x7E]\x22?)|(?:\x22?[^\x5C\x22]\x22?)){65,}@))re"
    // Words or quoted texts, with dots between them.
    R"re((?:(?:[\x21\x23-\x27\x2A\x2B\x2D\x2F-\x39\x3D\x3F\x5E-\x7E%s]+)|)re"
    R"re((?:\x22(?:[\x01-\x08\x0B\x0C\x0E-\x1F\x21\x23-\x5B\x5D-\x7F%s]|(?:\x5C[\x00-\x7F]))*\x22)))re"
    R"re((?:\.(?:(?:[\x21\x23-\x27\x2A\x2B\x2D\x2F-\x39\x3D\x3F\x5E-\x7E%s]+)|)re"
    R"re((?:\x22(?:[\x01-\x08\x0B\x0C\x0E-\x1F\x21\x23-\x5B\x5D-\x7F%s]|(?:\x5C[\x00-\x7F]))*\x22)))*@)re"
    // A domain of at least two labels,
    R"re((?:(?:(?!.*[^.]{64,})(?:(?:(?:xn--)?[a-z0-9]+(?:-+[a-z0-9]+)*\.){1,126}){1,})re"
    R"re((?:(?:[a-z][a-z0-9]*)|(?:(?:xn--)[a-z0-9]+))(?:-+[a-z0-9]+)*)|)re"
    // or, in brackets, an IPv6 address,
    R"re((?:\[(?:(?:IPv6:(?:(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){7})|(?:(?!(?:.*[a-f0-9][:\]]){7,}))re"
    R"re((?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,5})?::(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,5})?)))|)re"
    // or an IPv4 address, which may be the end of an IPv6 address.
    R"re((?:(?:IPv6:(?:(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){5}:)|(?:(?!(?:.*[a-f0-9]:){5,}))re"
    R"re((?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,3})?::(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,3}:)?)))?)re"
    R"re((?:(?:25[0-5])|(?:2[0-4][0-9])|(?:1[0-9]{2})|(?:[1-9]?[0-9])))re"
    R"re((?:\.(?:(?:25[0-5])|(?:2[0-4][0-9])|(?:1[0-9]{2})|(?:[1-9]?[0-9]))){3}))\]))$/iD%s)re";

} // namespace

bool kiv_filter_int(vval* value, int64_t flags, vval* options) {
    auto limit = [=](string_view key, int64_t none) {
        vval* given = kiv_filter_option(options, key);
        return given ? vval_get_long(given) : none;
    };
    // Without options the limits are the ends of the type, so every number is in range.
    int64_t min = limit("min_range", INT64_MIN), max = limit("max_range", INT64_MAX);
    uint64_t bits;
    if (!parse_integer(trimmed(value), flags, &bits)) return false;
    // Keeps the bits as they are: with FILTER_FLAG_ALLOW_HEX, "0xFFFFFFFFFFFFFFFF" becomes -1, and
    // the limits are compared with that.
    auto number = static_cast<int64_t>(bits);
    vorn_store(value, vorn_long_value(number));
    return number >= min && number <= max;
}

bool kiv_filter_boolean(vval* value, int64_t, vval*) {
    // The empty text is a valid false, so an empty or blank value is not a failure here.
    constexpr std::pair<string_view, bool> words[] = {
        {"1", true},  {"on", true},   {"yes", true}, {"true", true},   {"", false},
        {"0", false}, {"off", false}, {"no", false}, {"false", false},
    };
    string_view text = trimmed(value);
    for (auto [word, truth] : words)
        if (vorn_equals_ci(text, word)) {
            vorn_store(value, vorn_bool_value(truth));
            return true;
        }
    return false;
}

bool kiv_filter_float(vval* value, int64_t flags, vval* options) {
    string_view text = trimmed(value);
    if (text.empty()) return false;
    const vorn_string *point = text_option(options, "decimal"), *thousand = text_option(options, "thousand");
    if (point && point->len != 1) {
        kiv_warn("decimal separator must be one char");
        return false;
    }
    if (thousand && !thousand->len) {
        kiv_warn("thousand separator must be at least one char");
        return false;
    }
    // Each byte of the option is a separator of its own. With "," as the point and the default
    // separators, "1.234,5" is read as 1234.5.
    string_view separators = !(flags & FILTER_FLAG_ALLOW_THOUSAND) ? "" : thousand ? vorn_view(thousand) : "',.";
    smart_str copy{};
    bool valid = copy_float(text, point ? point->bytes[0] : '.', separators, &copy);
    // Taken out even when copy_float gave up halfway, so that the partial text is released below.
    vorn_string* written = smart_str_extract(&copy);
    double number;
    valid = valid && read_float(written, &number);
    vorn_string_release(written);
    if (valid) vorn_store(value, vorn_double_value(number));
    return valid;
}

bool kiv_filter_validate_regexp(vval* value, int64_t, vval* options) {
    vorn_string* pattern = text_option(options, "regexp");
    if (!pattern) kiv_warn("'regexp' option missing");
    // matches releases the pattern it gets, so it needs a holder of its own here.
    return pattern && matches(vorn_string_copy(pattern), value->str, true);
}

bool kiv_filter_validate_domain(vval* value, int64_t flags, vval*) {
    return check_domain_labels(vorn_view(value->str), flags);
}

bool kiv_filter_validate_url(vval* value, int64_t flags, vval*) {
    // These flags bring only the notice, as is_whole_url does not look at them and has its own
    // rules for scheme and host.
    if (flags & (FILTER_FLAG_SCHEME_REQUIRED | FILTER_FLAG_HOST_REQUIRED))
        kiv_error_docref0(nullptr, E_DEPRECATED,
                          "explicit use of FILTER_FLAG_SCHEME_REQUIRED and FILTER_FLAG_HOST_REQUIRED is deprecated");
    string_view text = vorn_view(value->str);
    // Blanks, control bytes and bytes above 127 are refused before the text is parsed.
    if (!url_bytes.has_all(text)) return false;
    kiv_url* url = kiv_url_parse_ex(text.data(), text.size());
    if (!url) return false;
    bool valid = is_whole_url(*url, flags);
    kiv_url_free(url);
    return valid;
}

bool kiv_filter_validate_email(vval* value, int64_t flags, vval*) {
    if (value->str->len > 320) return false;
    // Goes into all four "%s" classes of the pattern. The "u" modifier comes only with it, so
    // otherwise the text is matched byte by byte.
    const char* more = flags & FILTER_FLAG_EMAIL_UNICODE ? R"(\pL\pN)" : "";
    // The new pattern string is handed over to matches, which releases it.
    return matches(vorn_strpprintf(0, email_pattern, more, more, more, more, *more ? "u" : ""), value->str, false);
}

bool kiv_filter_validate_ip(vval* value, int64_t flags, vval*) {
    string_view text = vorn_view(value->str);
    bool is_ipv6 = text.find(':') != text.npos;
    int64_t forms = flags & (FILTER_FLAG_IPV4 | FILTER_FLAG_IPV6);
    // Refuses only when the other form alone is asked for; with both flags or neither, either form
    // will do.
    if (forms == (is_ipv6 ? FILTER_FLAG_IPV4 : FILTER_FLAG_IPV6)) return false;
    uint8_t address[16];
    if (!parse_address(text, is_ipv6 ? AF_INET6 : AF_INET, address)) return false;
    if (!is_ipv6) return is_outside(ipv4_ranges, address, flags);
    if (mapped_ipv4.holds(address)) return is_outside(ipv4_ranges, address + 12, flags);
    return is_outside(ipv6_ranges, address, flags);
}

bool kiv_filter_validate_mac(vval* value, int64_t, vval* options) {
    const vorn_string* wanted = text_option(options, "separator");
    if (wanted && wanted->len != 1) {
        kiv_warn("Separator must be exactly one character long");
        return false;
    }
    string_view text = vorn_view(value->str);
    // Six pairs and five separators make 17 bytes; three groups of four and two dots make 14. The
    // first separator found sets the one that the rest must repeat.
    bool has_pairs = text.size() == 17 && (text[2] == '-' || text[2] == ':');
    if (!has_pairs && text.size() != 14) return false;
    char separator = has_pairs ? text[2] : '.';
    size_t digits = has_pairs ? 2 : 4;
    // A separator ends each group: at 2, 5, 8 and so on for pairs, and at 4 and 9 for groups of
    // four.
    for (size_t i = 0; i < text.size(); ++i)
        if (i % (digits + 1) == digits ? text[i] != separator : !hex_digits.has(text[i])) return false;
    return !wanted || wanted->bytes[0] == separator;
}
