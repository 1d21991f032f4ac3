// The script functions that make, load, describe and export keys.
#include "bio.h"
#include "key_numbers.h"
#include "openssl_functions.h"
#include "script_values.h"
#include "settings.h"

namespace kiv_openssl {
namespace {

// Without a cipher the key is written in the clear.
bool write_private_key(BIO* bio, EVP_PKEY* key, const EVP_CIPHER* cipher, std::string_view passphrase) {
    // The narrowing cast relies on the fits_int() check that export_key() makes before it calls
    // this.
    int length = static_cast<int>(passphrase.size());
    // EC keys go through their own writer, which gives the traditional "EC PRIVATE KEY" block. The
    // general writer would give them the PKCS#8 form.
    if (EVP_PKEY_base_id(key) != EVP_PKEY_EC)
        return PEM_write_bio_PrivateKey(bio, key, cipher, bytes_of(passphrase), length, nullptr, nullptr);
    const EC_KEY* ec = EVP_PKEY_get0_EC_KEY(key);
    return ec && PEM_write_bio_ECPrivateKey(bio, ec, cipher, bytes_of(passphrase), length, nullptr, nullptr);
}

// Serves both export functions; ToFile only decides what kind of target the second argument is and
// where the text goes.
template <bool ToFile> void export_key(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    export_target<ToFile> target;
    std::string_view passphrase;
    vorn_array* options = nullptr;
    if (!read_args(frame, value, target.parameter(), OPTIONAL, or_null(passphrase), or_null(options))) return;
    // Set before the checks, so that each early return below reports failure to the script.
    return_value->set_false();
    if (!fits_int(passphrase, "passphrase")) return;

    // A passphrase without data counts as not given, and the loader then gets nullopt instead of a
    // text.
    EVP_PKEY* key =
        kiv_openssl_key_from_value(value, false, passphrase.data() ? std::optional(passphrase) : std::nullopt);
    if (!key) return kiv_warn("cannot get key from parameter 1");
    kiv_openssl_req req;
    if (!target.is_allowed() || !kiv_openssl_req_parse(&req, options)) return;
    // The cipher stays null, and the key unencrypted, unless there is a passphrase and the options
    // leave encrypt_key on. Triple DES is used when the options name no cipher.
    const EVP_CIPHER* cipher = nullptr;
    if (passphrase.data() && req.encrypt_key) cipher = req.key_cipher ? req.key_cipher : EVP_des_ede3_cbc();
    // The library writes with a longer one, too, but can't read with it.
    if (cipher && passphrase.size() > PEM_BUFSIZE) return kiv_warn("passphrase is too long");
    // Opened only once the key, the options and the passphrase have passed, so a refused export
    // never gets as far as the target.
    if (!target.open(OWNER_ONLY)) return;
    return_value->set_bool(write_private_key(target.bio, key, cipher, passphrase) && target.finish());
}

// If the lookup reports a resource, the script gets that same one back with one more reference to
// it. Otherwise the key is new and gets a resource of its own.
void return_key(vval* return_value, const vval* value, bool want_public, std::optional<std::string_view> passphrase) {
    vorn_resource* resource = nullptr;
    EVP_PKEY* key = kiv_openssl_key_from_value(value, want_public, passphrase, &resource);
    if (!key) return return_value->set_false();
    if (!resource) return set_resource(return_value, key);
    return_value->set_resource(resource);
    vval_hold(return_value);
}

} // namespace

void fn_pkey_new(vorn_execute_data* frame, vval* return_value) {
    vorn_array* options = nullptr;
    if (!read_args(frame, OPTIONAL, or_null(options))) return;
    EVP_PKEY* key = nullptr;
    // A filled optional means that the options described a key by its numbers, even if the pointer
    // in it is null. Such a failure ends in false and does not fall through to generating a random
    // key.
    if (auto described = key_from_numbers(options)) key = *described;
    else if (kiv_openssl_req req; kiv_openssl_req_parse(&req, options)) key = kiv_openssl_generate_key(&req);
    if (!key) return return_value->set_false();
    set_resource(return_value, key);
}

void fn_pkey_export(vorn_execute_data* frame, vval* return_value) { export_key<false>(frame, return_value); }
void fn_pkey_export_to_file(vorn_execute_data* frame, vval* return_value) { export_key<true>(frame, return_value); }

void fn_pkey_get_private(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    std::string_view passphrase = "";
    if (!read_args(frame, value, OPTIONAL, passphrase)) return;
    if (!fits_int(passphrase, "passphrase")) return return_value->set_false();
    return_key(return_value, value, false, passphrase);
}

void fn_pkey_get_public(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, value)) return;
    return_key(return_value, value, true, std::nullopt);
}

void fn_pkey_get_details(vorn_execute_data* frame, vval* return_value) {
    EVP_PKEY* key;
    if (!read_args(frame, of_resource(key, kiv_openssl_key_resource_type, KIV_OPENSSL_KEY_NAME, return_value))) return;
    // Made before the array, so that a failure gives false and not a half-filled array.
    auto public_part = as_pem(PEM_write_bio_PUBKEY, key);
    if (!public_part) return return_value->set_false();
    array_init(return_value);
    add_assoc_long(return_value, "bits", EVP_PKEY_bits(key));
    add_assoc_string(return_value, "key", *public_part);
    // The call runs first, as an argument, so whatever it adds to the array comes before "type".
    add_assoc_long(return_value, "type", add_key_numbers(return_value, key));
}

void fn_pkey_free(vorn_execute_data* frame, vval* return_value) {
    free_resource(frame, return_value, KIV_OPENSSL_KEY_NAME, kiv_openssl_key_resource_type);
}

} // namespace kiv_openssl
