// The settings for making keys, signing requests and certificates: those of a configuration file, and over them a
// script's options.
#pragma once

#include <openssl/conf.h>

#include "openssl_module.h"

// All that this points to lasts as long as the scope (ownership.h).
struct kiv_openssl_req {
    CONF* config;
    const char* config_path;
    bool is_confined;    // a script under open_basedir has named it, and must not learn from it what other files hold
    const char* section; // of the configuration, "req" unless the options name another
    const EVP_MD* digest;
    const char* extensions_section;         // for certificates; or null
    const char* request_extensions_section; // or null
    int key_bits;
    int key_type; // kiv_openssl_key_type
    int curve;    // NID_undef for none
    bool encrypt_key;
    const EVP_CIPHER* key_cipher; // or null

    // The text of a key in the section, or null.
    const char* configured(const char* key) const { return NCONF_get_string(config, section, key); }
};

// Fills the record; the options may be null. False when the file cannot be read, or after a warning. Object identifiers
// and the string mask that the file sets stay with the library for the life of the process.
bool kiv_openssl_req_parse(kiv_openssl_req* req, const vorn_array* options);

// A new key that belongs to the scope, or null.
EVP_PKEY* kiv_openssl_generate_key(const kiv_openssl_req* req);
