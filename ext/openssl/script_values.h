// Certificates, keys and signing requests as scripts pass and get them.
//
// A script passes a resource, PEM text, or "file://" and a path; a key also as array(key, pass phrase). What these
// functions give belongs to the scope (ownership.h) even if it came from a resource, so script code that closes the
// resource meanwhile does no harm. They give null when the value is of no use, mostly without a word: the caller says
// which parameter it was.
#pragma once

#include <optional>

#include "openssl_module.h"

X509* kiv_openssl_cert_from_value(const vval* value);
X509_REQ* kiv_openssl_csr_from_value(const vval* argument); // lives as long as the argument, if that is a resource

// A certificate will do for a public key. When the key is that of a key resource, `resource` is set to it.
EVP_PKEY* kiv_openssl_key_from_value(const vval* value, bool want_public, std::optional<std::string_view> passphrase,
                                     vorn_resource** resource = nullptr);

// Warns about a type of key that it doesn't know, which counts as private.
bool kiv_openssl_key_is_private(EVP_PKEY* key);

// The certificates of an array, or a single one. It stops at the first value that is none, and then clears `complete`.
STACK_OF(X509)* kiv_openssl_certs_from_value(const vval* value, bool* complete = nullptr);

// The certificates of a PEM file; null after a warning.
STACK_OF(X509)* kiv_openssl_read_cert_file(const char* path);

// A store that trusts the files and hashed directories of the list, which may be null. The library's default file
// stands in when the list has no file, and its default directory likewise.
X509_STORE* kiv_openssl_trust_store(const vorn_array* paths);

// A text of a certificate in UTF-8, whatever letters it is stored in. It lasts as long as the scope.
std::optional<std::string_view> kiv_openssl_utf8(const ASN1_STRING* stored);

// Adds the fields of a distinguished name to the array; the values of a field that repeats become a list.
void kiv_openssl_name_to_array(vval* array, const X509_NAME* name, bool short_names);

namespace kiv_openssl {

inline EVP_PKEY* public_key_from(const vval* value) { return kiv_openssl_key_from_value(value, true, std::nullopt); }
inline EVP_PKEY* private_key_from(const vval* value) { return kiv_openssl_key_from_value(value, false, ""); }

// Moves an object from its scope into a new resource, which the cell gets. The cell's old value is not released.
void set_resource(vval* cell, EVP_PKEY* key);
void set_resource(vval* cell, X509* cert);
void set_resource(vval* cell, X509_REQ* request);

// An element of a script's array, which may be null, if it has this type; held until the scope ends.
std::optional<vval> option(const vorn_array* options, std::string_view name, vorn_tag type);

// Puts each certificate, as PEM text, at its position in the script's array. The stack may be null.
void add_certs_as_pem(vval* list, const STACK_OF(X509)* certs);

void free_certs(STACK_OF(X509)* certs); // for own<>

// The body of a script function that closes the resource which it is given.
void free_resource(vorn_execute_data* frame, vval* return_value, const char* type_name, int type);

} // namespace kiv_openssl
