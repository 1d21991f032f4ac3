// The filters themselves: what they are called with, their numbers and their flags.
#pragma once

#include <span>

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/strings/transform.h"

enum filter_id : int64_t {
    FILTER_VALIDATE_INT = 257,
    FILTER_VALIDATE_BOOLEAN = 258,
    FILTER_VALIDATE_FLOAT = 259,
    FILTER_VALIDATE_REGEXP = 272,
    FILTER_VALIDATE_URL = 273,
    FILTER_VALIDATE_EMAIL = 274,
    FILTER_VALIDATE_IP = 275,
    FILTER_VALIDATE_MAC = 276,
    FILTER_VALIDATE_DOMAIN = 277,
    FILTER_SANITIZE_STRING = 513,
    FILTER_SANITIZE_ENCODED = 514,
    FILTER_SANITIZE_SPECIAL_CHARS = 515,
    FILTER_UNSAFE_RAW = 516,
    FILTER_SANITIZE_EMAIL = 517,
    FILTER_SANITIZE_URL = 518,
    FILTER_SANITIZE_NUMBER_INT = 519,
    FILTER_SANITIZE_NUMBER_FLOAT = 520,
    FILTER_SANITIZE_MAGIC_QUOTES = 521,
    FILTER_SANITIZE_FULL_SPECIAL_CHARS = 522,
    FILTER_SANITIZE_ADD_SLASHES = 523,
    FILTER_CALLBACK = 1024,
};

// One bit may mean different things to different filters.
enum filter_flags : int64_t {
    FILTER_FLAG_ALLOW_OCTAL = 1,
    FILTER_FLAG_ALLOW_HEX = 2,
    FILTER_FLAG_STRIP_LOW = 4,
    FILTER_FLAG_STRIP_HIGH = 8,
    FILTER_FLAG_ENCODE_LOW = 16,
    FILTER_FLAG_ENCODE_HIGH = 32,
    FILTER_FLAG_ENCODE_AMP = 64,
    FILTER_FLAG_NO_ENCODE_QUOTES = 128,
    FILTER_FLAG_EMPTY_STRING_NULL = 256,
    FILTER_FLAG_STRIP_BACKTICK = 512,
    FILTER_FLAG_ALLOW_FRACTION = 0x1000,
    FILTER_FLAG_ALLOW_THOUSAND = 0x2000,
    FILTER_FLAG_ALLOW_SCIENTIFIC = 0x4000,
    FILTER_FLAG_SCHEME_REQUIRED = 0x10000,
    FILTER_FLAG_HOST_REQUIRED = 0x20000,
    FILTER_FLAG_PATH_REQUIRED = 0x40000,
    FILTER_FLAG_QUERY_REQUIRED = 0x80000,
    FILTER_FLAG_IPV4 = 0x100000,
    FILTER_FLAG_IPV6 = 0x200000,
    FILTER_FLAG_NO_RES_RANGE = 0x400000,
    FILTER_FLAG_NO_PRIV_RANGE = 0x800000,
    FILTER_FLAG_HOSTNAME = 0x100000,
    FILTER_FLAG_EMAIL_UNICODE = 0x100000,
    FILTER_REQUIRE_ARRAY = 0x1000000,
    FILTER_REQUIRE_SCALAR = 0x2000000,
    FILTER_FORCE_ARRAY = 0x4000000,
    FILTER_NULL_ON_FAILURE = 0x8000000,
};

// A filter gets a string in the cell and leaves its result there. It returns false when the text is not valid, and the
// caller then puts the failure value in its place. The options are null or an array, for the callback filter anything;
// the caller holds them.
using filter_function = bool(vval* value, int64_t flags, vval* options);

filter_function kiv_filter_int, kiv_filter_boolean, kiv_filter_float, kiv_filter_validate_regexp,
    kiv_filter_validate_domain, kiv_filter_validate_url, kiv_filter_validate_email, kiv_filter_validate_ip,
    kiv_filter_validate_mac;
filter_function kiv_filter_string, kiv_filter_encoded, kiv_filter_special_chars, kiv_filter_full_special_chars,
    kiv_filter_unsafe_raw, kiv_filter_email, kiv_filter_url, kiv_filter_number_int, kiv_filter_number_float,
    kiv_filter_add_slashes, kiv_filter_callback;

struct filter_table_entry {
    const char* name;
    int64_t id;
    filter_function* function;
};
extern const std::span<const filter_table_entry> filter_table;

// Runs a filter over a value that the cell owns and that is no array. An unknown id means FILTER_UNSAFE_RAW.
void kiv_filter_apply_value(vval* value, int64_t id, int64_t flags, vval* options);

// The same for any value, as a script's argument says: null, a number, or an array with "filter", "flags" and
// "options". The number is the flags, or the id where FILTER_ID_IN_ARGUMENT stands for that.
inline constexpr int64_t FILTER_ID_IN_ARGUMENT = -1;
void kiv_filter_apply_args(vval* value, int64_t id, vval* argument, int64_t flags);

// The element of an array behind any reference; null when there is none, or no array. It is only borrowed.
vval* kiv_filter_option(vval* options, std::string_view key);

constexpr kiv_byte_set letters_digits_and(std::string_view bytes) {
    return kiv_byte_set(bytes).add('a', 'z').add('A', 'Z').add('0', '9');
}
inline constexpr kiv_byte_set url_bytes = letters_digits_and("$-_.+!*'(),{}|\\^~[]`<>#%\";/?:@&=");
