/*
 * Finds out how a script is encoded and sets up the conversions the scanner needs to read it.
 * vorn_multibyte_set_filter takes a given encoding or detects one, then chooses an input filter
 * for the whole script and an output filter for the strings taken from it. vorn_convert_script
 * applies the input filter, and vorn_multibyte_yyinput_again does so in the middle of a scan and
 * moves the scanner's pointers to the new buffer. The way back, from a position in converted text
 * to one in the file, is found by converting prefixes of the original. All of this works on the
 * shared scanner globals, so the filters must be set before the script is converted.
 */
#include "vorn_script_encoding.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_operators.h"
#include "vorn_language_scanner.h"

static vorn_language_scanner_globals& scanner = language_scanner_globals;

// Does the text hold "__halt_compiler();"?
static bool has_halt_statement(std::string_view text) {
    static constexpr std::string_view word = "__HALT_COMPILER";
    auto skip = [&](char wanted) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\n\r"), text.size()));
        if (text.empty() || text[0] != wanted) return false;
        text.remove_prefix(1);
        return true;
    };
    // The word has 15 characters and "();" three more, so with 17 or fewer left there can be no
    // match.
    for (size_t at; (at = text.find('_')) != text.npos && text.size() - at > 17;) {
        text.remove_prefix(at);
        if (vorn_binary_strcasecmp(text.data(), word.size(), word.data(), word.size()) != 0) {
            // Moving on by a single byte finds the word behind extra underscores too.
            text.remove_prefix(1);
            continue;
        }
        text.remove_prefix(word.size());
        // Blanks and line ends may stand before each of the three characters, but a comment there
        // prevents the match.
        if (skip('(') && skip(')') && skip(';')) return true;
    }
    return false;
}

// Text with zero bytes in it, unless they are data behind the script.
static const vorn_encoding* detect_wide(const unsigned char* bytes, size_t length) {
    auto* end = bytes + length;
    auto* zero = static_cast<const unsigned char*>(std::memchr(bytes, 0, length));
    if (!zero || has_halt_statement({reinterpret_cast<const char*>(bytes), size_t(zero - bytes)})) return nullptr;
    size_t unit = 2;
    while (zero && end - zero > 2) {
        // Three zero bytes in a row are taken as a sign of four-byte units: "<" in UTF-32LE is 3C
        // 00 00 00, while "<?" in UTF-16LE is 3C 00 3F 00.
        if (!zero[1] && !zero[2]) {
            unit = 4;
            break;
        }
        zero += std::min<size_t>(4, end - zero);
        zero = static_cast<const unsigned char*>(std::memchr(zero, 0, end - zero));
    }
    // The first unit with a zero at just one of its ends decides the byte order. 3C 00 is
    // little-endian, 00 3C big-endian; units with zeros at both ends or neither are passed over.
    // If none decides, big-endian is assumed.
    for (; size_t(end - bytes) >= unit; bytes += unit) {
        bool first = bytes[0], last = bytes[unit - 1];
        if (first && !last) return unit == 2 ? vorn_multibyte_encoding_utf16le : vorn_multibyte_encoding_utf32le;
        if (!first && last) break;
    }
    return unit == 2 ? vorn_multibyte_encoding_utf16be : vorn_multibyte_encoding_utf32be;
}

static const vorn_encoding* detect_unicode() {
    using namespace std::string_view_literals;
    // The order matters: the mark of UTF-32LE begins with that of UTF-16LE and must be tried
    // first. The views carry their lengths because two of the marks contain zero bytes.
    const struct {
        std::string_view mark;
        const vorn_encoding* encoding;
    } marks[] = {
        {"\0\0\xFE\xFF"sv, vorn_multibyte_encoding_utf32be}, {"\xFF\xFE\0\0"sv, vorn_multibyte_encoding_utf32le},
        {"\xFE\xFF"sv, vorn_multibyte_encoding_utf16be},     {"\xFF\xFE"sv, vorn_multibyte_encoding_utf16le},
        {"\xEF\xBB\xBF"sv, vorn_multibyte_encoding_utf8},
    };
    std::string_view text{reinterpret_cast<char*>(scanner.script_org), scanner.script_org_size};
    if (!compiler_globals.detect_unicode || text.size() <= 3) return nullptr;
    for (auto& [mark, encoding] : marks) {
        // An encoding that is null isn't available, and its mark is then not recognised.
        if (!encoding || !text.starts_with(mark)) continue;
        // The mark isn't part of the script, so both start and size move past it before anything
        // is converted.
        scanner.script_org += mark.size();
        scanner.script_org_size -= mark.size();
        return encoding;
    }
    return detect_wide(scanner.script_org, scanner.script_org_size);
}

static const vorn_encoding* detect_script_encoding() {
    if (const vorn_encoding* encoding = detect_unicode()) return encoding;
    const vorn_encoding** list = compiler_globals.script_encoding_list;
    size_t size = compiler_globals.script_encoding_list_size;
    if (!list || !size) return nullptr;
    // A single configured encoding is taken without looking at the text; only a choice between
    // several needs the detector.
    return size == 1 ? list[0]
                     : vorn_multibyte_encoding_detector(scanner.script_org, scanner.script_org_size, list, size);
}

enum filter_encoding { SCRIPT, INTERNAL, UTF8 };

// Looked up at each call, so a filter follows later changes of the script's or the internal
// encoding.
template <filter_encoding Encoding> static const vorn_encoding* encoding() {
    if constexpr (Encoding == SCRIPT) return scanner.script_encoding;
    else if constexpr (Encoding == INTERNAL) return vorn_multibyte_get_internal_encoding();
    else return vorn_multibyte_encoding_utf8;
}

// A filter's signature has no room for encodings, so each pair gets a function of its own. The
// converter wants the target before the source.
template <filter_encoding From, filter_encoding To>
static size_t convert(unsigned char** out, size_t* out_length, const unsigned char* bytes, size_t length) {
    return vorn_multibyte_encoding_converter(out, out_length, bytes, length, encoding<To>(), encoding<From>());
}

static constexpr vorn_encoding_filter vorn_filter_script_to_utf8 = convert<SCRIPT, UTF8>;
static constexpr vorn_encoding_filter vorn_filter_utf8_to_script = convert<UTF8, SCRIPT>;
static constexpr vorn_encoding_filter vorn_filter_script_to_internal = convert<SCRIPT, INTERNAL>;
static constexpr vorn_encoding_filter vorn_filter_utf8_to_internal = convert<UTF8, INTERNAL>;

int vorn_multibyte_set_filter(const vorn_encoding* script) {
    if (!script) script = detect_script_encoding();
    // Without an encoding the filters chosen earlier stay in place.
    if (!script) return FAILURE;
    scanner.script_encoding = script;
    scanner.input_filter = nullptr;
    scanner.output_filter = nullptr;
    const vorn_encoding* internal = vorn_multibyte_get_internal_encoding();
    bool readable = vorn_multibyte_check_lexer_compatibility(script);
    if (!internal || internal == script) {
        if (readable) return SUCCESS;
        // The scanner can't read this encoding, so it reads UTF-8, and strings are turned back
        // into what the script had.
        scanner.input_filter = vorn_filter_script_to_utf8;
        scanner.output_filter = vorn_filter_utf8_to_script;
    } else if (vorn_multibyte_check_lexer_compatibility(internal)) {
        // Strings then already come out in the internal encoding and need no output filter.
        scanner.input_filter = vorn_filter_script_to_internal;
    } else if (readable) {
        // The scanner can read the script but not the internal encoding, so only the strings are
        // converted.
        scanner.output_filter = vorn_filter_script_to_internal;
    } else {
        // Neither encoding can be scanned, so UTF-8 stands between them.
        scanner.input_filter = vorn_filter_script_to_utf8;
        scanner.output_filter = vorn_filter_utf8_to_internal;
    }
    return SUCCESS;
}

void vorn_convert_script(unsigned char** bytes, size_t* length) {
    *bytes = scanner.script_org;
    *length = scanner.script_org_size;
    // Without a filter the caller gets the original bytes themselves, not a copy, and
    // script_filtered isn't touched.
    if (!scanner.input_filter) return;
    if (scanner.input_filter(bytes, length, scanner.script_org, scanner.script_org_size) == SIZE_MAX)
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Could not convert the script from the detected encoding \"%s\" to a compatible encoding",
                            vorn_multibyte_get_encoding_name(scanner.script_encoding));
    *bytes = static_cast<unsigned char*>(_safe_erealloc(*bytes, *length, 1, VORN_MMAP_AHEAD));
    // The zeros behind the text give the scanner room to read ahead and aren't counted in the
    // length.
    std::memset(*bytes + *length, 0, VORN_MMAP_AHEAD);
    scanner.script_filtered = *bytes;
    scanner.script_filtered_size = *length;
}

void vorn_multibyte_yyinput_again(vorn_encoding_filter, const vorn_encoding*) {
    // Taken out first because vorn_convert_script overwrites script_filtered without freeing it.
    // The old buffer is freed last, once the pointers have moved.
    unsigned char* old = std::exchange(scanner.script_filtered, nullptr);
    unsigned char* start = old ? old : scanner.script_org;
    unsigned char* bytes;
    size_t length;
    vorn_convert_script(&bytes, &length);
    // Each pointer keeps its distance in bytes from the start of the text, cut down to the new
    // length if the text got shorter.
    for (unsigned char** place : {&scanner.yy_cursor, &scanner.yy_marker, &scanner.yy_text})
        *place = bytes + std::min<size_t>(*place - start, length);
    // yy_start may differ from the start of the text; the distance between the two is kept, and
    // vorn_get_scanned_file_offset relies on it.
    scanner.yy_start = bytes - (start - scanner.yy_start);
    scanner.yy_limit = bytes + length;
    _efree(old);
}

// How much of the script becomes `target` bytes. Converted text grows with the script, so the shortest one that reaches
// the target is soon found; where its last character is incomplete, it takes some bytes more until the text is the
// same.
static size_t unconverted_length(size_t target) {
    auto reaches = [target](size_t length, bool exactly) {
        unsigned char* out = nullptr;
        size_t out_length = 0;
        if (scanner.input_filter(&out, &out_length, scanner.script_org, length) == SIZE_MAX) return false;
        bool answer = exactly ? out_length == target && std::memcmp(out, scanner.script_filtered, target) == 0
                              : out_length >= target;
        _efree(out);
        return answer;
    };
    // Finds the smallest length whose conversion has at least `target` bytes. Each probe converts
    // a whole prefix, so the halving keeps their number small: about 20 for a script of a million
    // bytes.
    size_t low = 0, high = scanner.script_org_size;
    while (low < high) {
        size_t middle = low + (high - low) / 2;
        if (reaches(middle, false)) high = middle;
        else low = middle + 1;
    }
    // Reaching the target isn't enough, since the bytes must also equal those the scanner has
    // read. If neither this length nor the next four give the same text, there is no answer.
    for (size_t length = low; length <= std::min(low + 4, scanner.script_org_size); ++length)
        if (reaches(length, true)) return length;
    return SIZE_MAX;
}

size_t vorn_get_scanned_file_offset() {
    if (!scanner.input_filter) return scanner.yy_cursor - scanner.yy_start;
    size_t length = unconverted_length(scanner.yy_cursor - scanner.script_filtered);
    // SIZE_MAX is passed on as it is, since adding the distance to it would wrap around to a
    // plausible offset.
    return length == SIZE_MAX ? SIZE_MAX : length + (scanner.script_filtered - scanner.yy_start);
}
