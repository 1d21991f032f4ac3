// Keys as the numbers that they consist of, which scripts see as big-endian binary strings.
#pragma once

#include <optional>

#include "openssl_module.h"

namespace kiv_openssl {

// The key that the element "rsa", "dsa", "dh" or "ec" of the options describes, which belongs to the scope; null when
// the numbers make no key; nothing when there is no such element.
std::optional<EVP_PKEY*> key_from_numbers(const vorn_array* options);

// Adds that element to the array. Gives the kiv_openssl_key_type, or -1 for a key of another type.
int add_key_numbers(vval* details, EVP_PKEY* key);

// A key around one of the library's records RSA, DSA, DH or EC_KEY, which belongs to the scope; or null.
template <class Record> EVP_PKEY* key_around(int (*set)(EVP_PKEY*, Record*), Record* record) {
    EVP_PKEY* key = own<EVP_PKEY_free>(EVP_PKEY_new());
    return key && set(key, record) ? key : nullptr;
}

} // namespace kiv_openssl
