// The script functions, for the module's table. Each runs in a scope (ownership.h).
#pragma once

#include "openssl_module.h"

namespace kiv_openssl {

using script_function = void(vorn_execute_data* frame, vval* return_value);

// certificates.cpp
script_function fn_x509_read, fn_x509_free, fn_x509_export, fn_x509_export_to_file, fn_x509_checkpurpose,
    fn_x509_check_private_key, fn_x509_fingerprint;

// certificate_fields.cpp
script_function fn_x509_parse;

// ciphers.cpp
script_function fn_encrypt, fn_decrypt, fn_cipher_iv_length, fn_digest, fn_pbkdf2, fn_random_pseudo_bytes,
    fn_get_md_methods, fn_get_cipher_methods, fn_get_curve_names;

// keys.cpp
script_function fn_pkey_new, fn_pkey_export, fn_pkey_export_to_file, fn_pkey_get_private, fn_pkey_get_public,
    fn_pkey_get_details, fn_pkey_free;

// key_operations.cpp
script_function fn_sign, fn_verify, fn_seal, fn_open, fn_private_encrypt, fn_private_decrypt, fn_public_encrypt,
    fn_public_decrypt, fn_dh_compute_key, fn_pkey_derive;

// signing_requests.cpp
script_function fn_csr_new, fn_csr_sign, fn_csr_export, fn_csr_export_to_file, fn_csr_get_subject,
    fn_csr_get_public_key;

// spki.cpp
script_function fn_spki_new, fn_spki_verify, fn_spki_export, fn_spki_export_challenge;

// pkcs7.cpp
script_function fn_pkcs7_verify, fn_pkcs7_encrypt, fn_pkcs7_sign, fn_pkcs7_decrypt, fn_pkcs7_read;

// pkcs12.cpp
script_function fn_pkcs12_export, fn_pkcs12_export_to_file, fn_pkcs12_read;

} // namespace kiv_openssl
