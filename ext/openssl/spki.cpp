// Signed public keys with a challenge (SPKAC), as the key generators of browsers send them.
#include "Vorn/base/vorn_format.h"
#include "bio.h"
#include "openssl_functions.h"
#include "script_values.h"

namespace kiv_openssl {
namespace {

constexpr char UNDECODABLE[] = "Unable to decode supplied SPKAC";

// Reads the one argument, base64 text that may be broken into lines. Null after a warning.
NETSCAPE_SPKI* read_spki(vorn_execute_data* frame, vval* return_value, const char* undecodable) {
    std::string_view text;
    // Once the arguments are read, the result is set to false. The callers can then simply return
    // on null, and false stands.
    if (!read_args(frame, text)) return nullptr;
    return_value->set_false();
    text = text.data(); // up to the first NUL
    // Taking characters out can only shorten the text, so a buffer of its full size is enough.
    // "ab\r\ncd" has 6 characters and leaves 4.
    auto* cleaned = reinterpret_cast<char*>(scratch(text.size()));
    auto length =
        std::ranges::remove_copy_if(text, cleaned, [](char c) { return c == '\r' || c == '\n'; }).out - cleaned;
    // The decoder takes an int for the length, so longer texts must be stopped before the cast
    // below.
    if (length == 0 || length >= INT_MAX) {
        fail("Invalid SPKAC");
        return nullptr;
    }
    NETSCAPE_SPKI* spki = own<NETSCAPE_SPKI_free>(NETSCAPE_SPKI_b64_decode(cleaned, static_cast<int>(length)));
    if (!spki) fail("%s", undecodable);
    return spki;
}

EVP_PKEY* signed_key_of(NETSCAPE_SPKI* spki) {
    // The key still belongs to the decoded structure and must not be freed by itself.
    EVP_PKEY* key = X509_PUBKEY_get0(spki->spkac->pubkey);
    if (!key) fail("Unable to acquire signed public key");
    return key;
}

} // namespace

void fn_spki_new(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* resource;
    std::string_view challenge;
    vval* algo = nullptr;
    if (!read_args(frame, resource, challenge, OPTIONAL, algo)) return;
    return_value->set_false();
    // The challenge's length is cast to int further down, so it is checked before any work is
    // done.
    if (!fits_int(challenge, "challenge")) return;
    EVP_PKEY* key = private_key_from(frame->arg(1));
    if (!key) return kiv_warn("Unable to use supplied private key");
    // The argument is read as a plain value, so its type has to be checked before `num` is used.
    // Left out, it stands for MD5.
    if (algo && !algo->is_long()) return kiv_warn("Algorithm must be of supported type");
    const EVP_MD* digest = kiv_openssl_md_from_algo(algo ? algo->num : int64_t{OPENSSL_ALGO_MD5});
    if (!digest) return kiv_warn("Unknown signature algorithm");

    NETSCAPE_SPKI* spki = own<NETSCAPE_SPKI_free>(NETSCAPE_SPKI_new());
    if (!spki) return kiv_warn("Unable to create new SPKAC");
    if (!ASN1_STRING_set(spki->spkac->challenge, challenge.data(), static_cast<int>(challenge.size())))
        return kiv_warn("Unable to set challenge data");
    // The signature covers the challenge and the public key, so both must be set before the
    // signing.
    if (!NETSCAPE_SPKI_set_pubkey(spki, key)) return kiv_warn("Unable to embed public key");
    if (NETSCAPE_SPKI_sign(spki, key, digest) <= 0) return kiv_warn("Unable to sign with specified algorithm");
    const char* encoded = own<free_memory>(NETSCAPE_SPKI_b64_encode(spki));
    if (!encoded) return kiv_warn("Unable to encode SPKAC");
    // The prefix is part of the result, and read_spki doesn't take it off. A script has to remove
    // it before passing the text to the other functions here.
    return_value->set_string(vorn_strpprintf(0, "SPKAC=%s", encoded));
}

void fn_spki_verify(vorn_execute_data* frame, vval* return_value) {
    NETSCAPE_SPKI* spki = read_spki(frame, return_value, UNDECODABLE);
    // A null on the way has been reported already and leaves false. An error during the check,
    // which is negative, counts as false too.
    if (EVP_PKEY* key = spki ? signed_key_of(spki) : nullptr)
        return_value->set_bool(NETSCAPE_SPKI_verify(spki, key) > 0);
}

void fn_spki_export(vorn_execute_data* frame, vval* return_value) {
    NETSCAPE_SPKI* spki = read_spki(frame, return_value, UNDECODABLE);
    EVP_PKEY* key = spki ? signed_key_of(spki) : nullptr;
    if (!key) return;
    if (auto pem = as_pem(PEM_write_bio_PUBKEY, key)) return_value->set_string(vorn_string_init(*pem));
}

void fn_spki_export_challenge(vorn_execute_data* frame, vval* return_value) {
    NETSCAPE_SPKI* spki = read_spki(frame, return_value, "Unable to decode SPKAC");
    if (!spki) return;
    std::string_view challenge = text_of(spki->spkac->challenge);
    // Ends the challenge at its first NUL. Without one, find gives npos and the whole text is
    // returned.
    return_value->set_string(vorn_string_init(challenge.substr(0, challenge.find('\0'))));
}

} // namespace kiv_openssl
