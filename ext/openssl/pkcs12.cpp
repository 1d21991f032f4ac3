// PKCS#12 bundles of a certificate, its private key and further certificates.
#include "bio.h"
#include "openssl_functions.h"
#include "script_values.h"

#include <openssl/pkcs12.h>

namespace kiv_openssl {
namespace {

// Both export functions run this body. The script's values are checked before the target is
// opened, so a key that doesn't fit or a passphrase with a NUL opens no file. The result is false
// from the first check on, and turns true after the last byte is written and the target is
// finished.
template <bool ToFile> void export_bundle(vorn_execute_data* frame, vval* return_value) {
    vval *cert_value, *key_value;
    export_target<ToFile> target;
    std::string_view passphrase;
    vorn_array* options = nullptr;
    if (!read_args(frame, cert_value, target.parameter(), key_value, passphrase, OPTIONAL, options)) return;
    return_value->set_false();
    X509* cert = kiv_openssl_cert_from_value(cert_value);
    if (!cert) return kiv_warn("cannot get cert from parameter 1");
    EVP_PKEY* key = private_key_from(key_value);
    if (!key) return kiv_warn("cannot get private key from parameter 3");
    if (!X509_check_private_key(cert, key)) return kiv_warn("private key does not correspond to cert");
    if (has_nul(passphrase))
        return kiv_warn("passphrase must not contain a NUL byte"); // the library would cut it there
    if (!target.is_allowed()) return;

    auto name = option(options, "friendly_name", VVAL_STRING);
    // No `complete` is passed, so a value that is no certificate ends the list without failing the
    // export: of {good, bad, good} the first goes in.
    vval* extra_value = options ? vorn_hash_str_find_ind(options, "extracerts") : nullptr;
    STACK_OF(X509)* extra_certs = extra_value ? kiv_openssl_certs_from_value(extra_value) : nullptr;
    // The zeros leave ciphers, iteration counts and key usage to the library's defaults.
    PKCS12* bundle = own<PKCS12_free>(
        PKCS12_create(passphrase.data(), name ? name->str->bytes : nullptr, key, cert, extra_certs, 0, 0, 0, 0, 0));
    // The order of the operands is the order of work. OWNER_ONLY is asked for because the bundle
    // carries the private key.
    return_value->set_bool(bundle && target.open_or_warn(OWNER_ONLY) && i2d_PKCS12_bio(target.bio, bundle) &&
                           target.finish());
}

// Fits PEM_write_bio_PrivateKey to the two parameters that as_pem passes. The null cipher makes it
// write the key unencrypted.
int write_plain_key(BIO* out, const EVP_PKEY* key) {
    return PEM_write_bio_PrivateKey(out, key, nullptr, nullptr, 0, nullptr, nullptr);
}

} // namespace

void fn_pkcs12_export(vorn_execute_data* frame, vval* return_value) { export_bundle<false>(frame, return_value); }
void fn_pkcs12_export_to_file(vorn_execute_data* frame, vval* return_value) {
    export_bundle<true>(frame, return_value);
}

void fn_pkcs12_read(vorn_execute_data* frame, vval* return_value) {
    std::string_view bytes, passphrase;
    vval* variable;
    if (!read_args(frame, bytes, by_ref(variable), passphrase)) return;
    return_value->set_false();
    BIO* in = fits_int(bytes, "pkcs12") ? read_bytes(bytes) : nullptr;
    PKCS12* bundle = in ? own<PKCS12_free>(d2i_PKCS12_bio(in, nullptr)) : nullptr;
    if (!bundle) return;
    EVP_PKEY* key = nullptr;
    X509* cert = nullptr;
    STACK_OF(X509)* extra_certs = nullptr;
    // The library hands out new objects here, so each needs its own() below. After a failure it
    // has already freed key and certificate.
    bool parsed = PKCS12_parse(bundle, passphrase.data(), &key, &cert, &extra_certs);
    own<free_certs>(extra_certs); // a failure may leave some
    if (!parsed) return;
    own<EVP_PKEY_free>(key);
    own<X509_free>(cert);

    vval contents;
    array_init(&contents);
    // A part that the bundle lacks gets no element, so a bundle without a key gives an array
    // without "pkey".
    if (auto pem = cert ? as_pem(PEM_write_bio_X509, cert) : std::nullopt) add_assoc_string(&contents, "cert", *pem);
    if (auto pem = key ? as_pem(write_plain_key, key) : std::nullopt) add_assoc_string(&contents, "pkey", *pem);
    if (sk_X509_num(extra_certs) > 0) {
        vval list;
        array_init(&list);
        add_certs_as_pem(&list, extra_certs);
        add_assoc_vval(&contents, "extracerts", &list);
    }
    // The script's variable is replaced last, once the whole array is built.
    vval_replace(variable, &contents);
    return_value->set_true();
}

} // namespace kiv_openssl
