// URLs taken apart, percent encoding, and queries made of arrays.
#pragma once

#include "Vorn/base/vorn_smart_str.h"
#include "main/kiv_encodings.h"

struct kiv_url { // null: the URL has none
    vorn_string* scheme;
    vorn_string* user;
    vorn_string* pass;
    vorn_string* host; // an IPv6 address with its brackets
    uint16_t port;     // 0: none
    vorn_string* path;
    vorn_string* query;    // without "?"
    vorn_string* fragment; // without "#"
};

enum kiv_url_component : int { // as parse_url is asked for them
    KIV_URL_SCHEME,
    KIV_URL_HOST,
    KIV_URL_PORT,
    KIV_URL_USER,
    KIV_URL_PASS,
    KIV_URL_PATH,
    KIV_URL_QUERY,
    KIV_URL_FRAGMENT,
};

enum kiv_query_encoding : int {
    KIV_QUERY_RFC1738 = 1, // as forms are sent: a space is "+"
    KIV_QUERY_RFC3986 = 2, // a space is "%20", and "~" stays
};

extern "C" {

// These return a record that the caller frees with kiv_url_free, or null, without a report, when the text is no URL.
// Control characters become "_". *has_port tells a port of 0 from none.
kiv_url* kiv_url_parse_ex2(const char* bytes, size_t length, bool* has_port);
kiv_url* kiv_url_parse_ex(const char* bytes, size_t length);
kiv_url* kiv_url_parse(const char* text);
void kiv_url_free(kiv_url* url);

// These replace control characters by "_" in place and return the buffer, which may be null.
char* kiv_replace_controlchars_ex(char* bytes, size_t length);
char* kiv_replace_controlchars(char* text);

// These return a new string that is the caller's, encoded as KIV_QUERY_RFC1738 and as KIV_QUERY_RFC3986.
vorn_string* kiv_url_encode(const char* bytes, size_t length);
vorn_string* kiv_raw_url_encode(const char* bytes, size_t length);

// Appends "key=value" for each element and those of arrays and objects in them, as "outer%5Binner%5D=value". Integer
// keys get number_prefix in front, which may be null; every key stands between key_prefix and key_suffix. object, or
// null, is whose properties the table has: those that the running code can't reach are left out. Without a separator
// the directive arg_separator.output has it. −1: there is no table.
int kiv_url_encode_hash_ex(vorn_array* table, smart_str* out, const char* number_prefix, size_t number_prefix_length,
                           const char* key_prefix, size_t key_prefix_length, const char* key_suffix,
                           size_t key_suffix_length, vval* object, const char* separator, int encoding);
}
