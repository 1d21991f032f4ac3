// The C library's locales for scripts, and Latin-1 to UTF-8 and back.
#include <utility>

#include <langinfo.h>
#include <monetary.h>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/formats/html.h"
#include "ext/standard/standard.h"
#include "kiv_locale.h"
#include "main/kiv.h"

// The record is copied, so a later call of localeconv can't overwrite its numbers.
lconv* localeconv_r(lconv* to) {
    *to = *std::localeconv();
    return to;
}

namespace {

// DONE ends the search through the candidates, with success or without; NEXT means that the C
// library refused this name and another may be tried.
enum class attempt { DONE, NEXT };

// Sets the locale that the text names, or asks for the current one ("0").
attempt try_locale(int category, vorn_string* name, vval* return_value) {
    bool asks = vorn_view(name) == "0";
    // An overlong name ends the whole search, even if good candidates follow it, and the script
    // gets false.
    if (!asks && name->len >= 255) {
        kiv_warn("Specified locale name is too long");
        return attempt::DONE;
    }
    // A null name makes setlocale report the current locale without changing it.
    const char* answer = std::setlocale(category, asks ? nullptr : name->bytes);
    if (!answer) return attempt::NEXT;
    // Set only when a locale was really changed, not when one was asked for.
    if (!asks) basic_globals.locale_changed = true;
    // The C library may answer with another name than the one given. The given string is shared
    // when both match, and the answer is copied otherwise, since it lies in memory that a later
    // setlocale may overwrite.
    vorn_string* now = vorn_view(name) == answer ? vorn_string_copy(name) : vorn_string_init(std::string_view{answer});
    // Remembers the name only for the categories that decide the character set. The stored string
    // has a count of its own, apart from the one that goes to the script.
    if (!asks && (category == LC_CTYPE || category == LC_ALL))
        vorn_string_release_maybe(std::exchange(basic_globals.locale_name, vorn_string_copy(now)));
    return_value->set_string(now);
    return attempt::DONE;
}

// A candidate may be any value, so it is made a text for the length of the attempt.
attempt try_locale(int category, vval* candidate, vval* return_value) {
    vorn_string* name = vval_get_string(vval_deref(candidate));
    attempt result = try_locale(category, name, return_value);
    vorn_string_release(name);
    return result;
}

void fn_setlocale(vorn_execute_data* frame, vval* return_value) {
    int64_t category;
    std::span<vval> locales;
    if (!read_args(frame, category, at_least_one(locales))) return;
    // The answer if no candidate is accepted; a successful attempt replaces it.
    return_value->set_false();
    // A category beyond int must not wrap into a valid one: 4294967296 would become 0. It turns
    // into -1 instead.
    int number = category == static_cast<int>(category) ? static_cast<int>(category) : -1;
    vval* first = vval_deref(&locales[0]);
    // With an array first, its elements are the candidates and the remaining arguments are
    // ignored.
    if (first->is_array()) {
        for (vorn_hash_bucket& b : vorn_each(first->arr))
            if (try_locale(number, vval_follow(&b.val), return_value) == attempt::DONE) return;
        return;
    }
    for (vval& locale : locales)
        if (try_locale(number, &locale, return_value) == attempt::DONE) return;
}

void fn_localeconv(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    lconv now;
    localeconv_r(&now);
    array_init(return_value);
    // The tables pair each key of the result with the member it is read from, so a new field needs
    // just a new row here.
    static constexpr std::pair<const char*, char * lconv::*> texts[] = {
        {"decimal_point", &lconv::decimal_point},         {"thousands_sep", &lconv::thousands_sep},
        {"int_curr_symbol", &lconv::int_curr_symbol},     {"currency_symbol", &lconv::currency_symbol},
        {"mon_decimal_point", &lconv::mon_decimal_point}, {"mon_thousands_sep", &lconv::mon_thousands_sep},
        {"positive_sign", &lconv::positive_sign},         {"negative_sign", &lconv::negative_sign},
    };
    static constexpr std::pair<const char*, char lconv::*> numbers[] = {
        {"int_frac_digits", &lconv::int_frac_digits}, {"frac_digits", &lconv::frac_digits},
        {"p_cs_precedes", &lconv::p_cs_precedes},     {"p_sep_by_space", &lconv::p_sep_by_space},
        {"n_cs_precedes", &lconv::n_cs_precedes},     {"n_sep_by_space", &lconv::n_sep_by_space},
        {"p_sign_posn", &lconv::p_sign_posn},         {"n_sign_posn", &lconv::n_sign_posn},
    };
    static constexpr std::pair<const char*, char * lconv::*> groupings[] = {
        {"grouping", &lconv::grouping},
        {"mon_grouping", &lconv::mon_grouping},
    };
    for (auto [key, field] : texts) add_assoc_string(return_value, key, now.*field);
    // Plain char is signed on some platforms and unsigned on others; the cast gives scripts the
    // same number on both, so a byte of 255 is -1 everywhere.
    for (auto [key, field] : numbers) add_assoc_long(return_value, key, static_cast<signed char>(now.*field));
    for (auto [key, field] : groupings) {
        vval sizes;
        array_init(&sizes);
        // A grouping is a row of small numbers in a C string, not text. The bytes 3, 3, 0 give an
        // array of 3 and 3, as the zero ends it.
        for (const char* size = now.*field; *size; ++size) add_next_index_long(&sizes, static_cast<signed char>(*size));
        add_assoc_vval(return_value, key, &sizes);
    }
}

// ABDAY_1 and the like count up from one another.
constexpr vorn_constant_entry langinfo_items[] = {
#define ITEM(name)                                                                                                     \
    { #name, name }
    ITEM(ABDAY_1),    ITEM(ABDAY_2),    ITEM(ABDAY_3),   ITEM(ABDAY_4),     ITEM(ABDAY_5),   ITEM(ABDAY_6),
    ITEM(ABDAY_7),    ITEM(DAY_1),      ITEM(DAY_2),     ITEM(DAY_3),       ITEM(DAY_4),     ITEM(DAY_5),
    ITEM(DAY_6),      ITEM(DAY_7),      ITEM(ABMON_1),   ITEM(ABMON_2),     ITEM(ABMON_3),   ITEM(ABMON_4),
    ITEM(ABMON_5),    ITEM(ABMON_6),    ITEM(ABMON_7),   ITEM(ABMON_8),     ITEM(ABMON_9),   ITEM(ABMON_10),
    ITEM(ABMON_11),   ITEM(ABMON_12),   ITEM(MON_1),     ITEM(MON_2),       ITEM(MON_3),     ITEM(MON_4),
    ITEM(MON_5),      ITEM(MON_6),      ITEM(MON_7),     ITEM(MON_8),       ITEM(MON_9),     ITEM(MON_10),
    ITEM(MON_11),     ITEM(MON_12),     ITEM(AM_STR),    ITEM(PM_STR),      ITEM(D_T_FMT),   ITEM(D_FMT),
    ITEM(T_FMT),      ITEM(T_FMT_AMPM), ITEM(ERA),       ITEM(ERA_D_T_FMT), ITEM(ERA_D_FMT), ITEM(ERA_T_FMT),
    ITEM(ALT_DIGITS), ITEM(CRNCYSTR),   ITEM(RADIXCHAR), ITEM(THOUSEP),     ITEM(YESEXPR),   ITEM(NOEXPR),
    ITEM(CODESET),
#undef ITEM
};

void fn_nl_langinfo(vorn_execute_data* frame, vval* return_value) {
    int64_t item;
    if (!read_args(frame, item)) return;
    return_value->set_false();
    bool known = false;
    // The number is compared in its full 64 bits with the items that scripts get as constants, so
    // the narrowing cast below sees only values from the table.
    for (const vorn_constant_entry& c : langinfo_items) known |= c.value.integer == item;
    if (!known) return kiv_warn("Item '%ld' is not valid", item);
    if (const char* answer = nl_langinfo(static_cast<nl_item>(item)))
        return_value->set_string(vorn_string_init_fast(answer));
}

void fn_strcoll(vorn_execute_data* frame, vval* return_value) {
    vorn_string *a, *b;
    if (!read_args(frame, a, b)) return;
    // Compares by the rules of the current LC_COLLATE. strcoll takes C strings, so bytes behind a
    // NUL don't count, and only the sign of the result has a meaning.
    return_value->set_long(std::strcoll(a->bytes, b->bytes));
}

// Whether the conversion of strfmon that follows a "%" has the modifier L behind its flags, width and precisions.
bool wants_long_double(const char* at) {
    while (*at && std::strchr("=^+(!-#.0123456789", *at)) at += *at == '=' && at[1] ? 2 : 1; // any byte can fill
    // For "=*#10.2Ln" the loop skips = together with its fill byte *, then #10.2, and stops at the
    // L. The test for the end in the loop is needed because strchr also finds the closing NUL.
    return *at == 'L';
}

void fn_money_format(vorn_execute_data* frame, vval* return_value) {
    std::string_view format;
    double value;
    if (!read_args(frame, format, value)) return;
    return_value->set_false();
    bool found = false, is_long = false;
    // Counts the tokens before the C library sees the format, because exactly one value is passed
    // along.
    for (size_t at = 0; (at = format.find('%', at)) != format.npos; ++at) {
        if (at + 1 < format.size() && format[at + 1] == '%') {
            // Steps over the second % of a pair, so that it isn't taken for the start of a token.
            ++at;
        } else if (std::exchange(found, true)) {
            // The C library would read values that nobody gave it.
            return kiv_warn("Only a single %%i or %%n token can be used");
        } else {
            // Remembers whether the one token reads a long double. The argument must have that
            // very type, as strfmon is variadic and can't convert it.
            is_long = wants_long_double(format.data() + at + 1);
        }
    }
    // The room is a guess: the format and 1024 bytes for the amount. If that is too little,
    // strfmon fails rather than writing past it, and the script gets false.
    vorn_string* text = vorn_string_alloc(format.size() + 1024);
    ssize_t written = is_long ? strfmon(text->bytes, text->len, format.data(), static_cast<long double>(value))
                              : strfmon(text->bytes, text->len, format.data(), value);
    if (written < 0) return vorn_string_free(text);
    return_value->set_string(vorn_string_resize(text, static_cast<size_t>(written)));
}

void fn_utf8_encode(vorn_execute_data* frame, vval* return_value) {
    std::string_view data;
    if (!read_args(frame, data)) return;
    size_t more = 0;
    // The top bit is 1 for just those bytes that take two in UTF-8, so the sum is the exact growth
    // and no resize is needed afterwards.
    for (char c : data) more += static_cast<unsigned char>(c) >> 7;
    vorn_string* encoded = vorn_string_alloc(data.size() + more);
    char* to = encoded->bytes;
    for (unsigned char c : data) {
        // Latin-1 bytes are the code points themselves. 0xE9 splits into 3 and 0x29 and becomes
        // 0xC3 0xA9.
        if (c < 0x80) {
            *to++ = static_cast<char>(c);
        } else {
            *to++ = static_cast<char>(0xC0 | c >> 6);
            *to++ = static_cast<char>(0x80 | (c & 0x3F));
        }
    }
    return_value->set_string(encoded);
}

void fn_utf8_decode(vorn_execute_data* frame, vval* return_value) {
    std::string_view data;
    if (!read_args(frame, data)) return;
    auto bytes = reinterpret_cast<const unsigned char*>(data.data());
    // A character gives one byte and takes at least one, so the input's size is enough.
    vorn_string* decoded = vorn_string_alloc(data.size());
    char* to = decoded->bytes;
    for (size_t at = 0; at < data.size();) {
        if (bytes[at] < 0x80) {
            *to++ = data[at++];
            continue;
        }
        int status;
        // Moves the position past what it read; both the end of the loop and the size of the
        // buffer rely on that. Broken sequences and characters above 0xFF become a question mark,
        // while 0xC3 0xA9 becomes 0xE9 again.
        uint32_t code = kiv_next_utf8_char(bytes, data.size(), &at, &status);
        *to++ = status == SUCCESS && code < 0x100 ? static_cast<char>(code) : '?';
    }
    return_value->set_string(vorn_string_resize(decoded, static_cast<size_t>(to - decoded->bytes)));
}

int kiv_nl_langinfo_module_startup(int, int module_number) {
    // The same table serves as the script constants and as the list of items that nl_langinfo
    // accepts, so the two can't drift apart.
    vorn_register_constants(langinfo_items, module_number);
    return SUCCESS;
}

} // namespace

extern const vorn_function_entry kiv_functions_locale[] = {
    function<"setlocale($category, ...$locales+)">(fn_setlocale),
    function<"localeconv()">(fn_localeconv),
    function<"nl_langinfo($item)">(fn_nl_langinfo),
    function<"strcoll($str1, $str2)">(fn_strcoll),
    function<"money_format($format, $value)">(fn_money_format),
    function<"utf8_encode($data)">(fn_utf8_encode),
    function<"utf8_decode($data)">(fn_utf8_decode),
    function_table_end,
};

// Hooks the registration of the constants into the start of the module.
extern const kiv_submodule kiv_submodule_locale = {.name = "nl_langinfo", .startup = kiv_nl_langinfo_module_startup};
