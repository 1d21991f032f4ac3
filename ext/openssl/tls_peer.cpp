// Whether the peer of a TLS stream is acceptable: its chain, its fingerprint and its name.
#include <openssl/x509v3.h>

#include "script_values.h"
#include "tls.h"

using namespace kiv_openssl;
using std::string_view;

namespace {

// Used when the script gives no "verify_depth". The peer's own certificate has depth 0, so with 9
// one at depth 9 still passes and one at depth 10 does not.
constexpr int64_t DEFAULT_VERIFY_DEPTH = 9;

// Forgives a single error: that the peer's own certificate is self-signed. One further up the
// chain gives another code and stays an error. kiv_tls_chain_check and kiv_tls_check_peer both ask
// here, and must agree.
bool is_forgiven(const kiv_tls_state* tls, long error) {
    return error == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT && tls->allows_self_signed;
}

bool kiv_tls_fingerprint_differs(const X509* cert, const char* digest_name, const vorn_string* expected) {
    vorn_string* fingerprint = kiv_openssl_cert_fingerprint(cert, digest_name, false);
    // No fingerprint, as when it could not be computed, counts as different, so a failure never
    // passes for a match. Case is ignored, since hexadecimal digits may be written either way.
    const bool differs = !fingerprint || !vorn_equals_ci(vorn_view(fingerprint), vorn_view(expected));
    vorn_string_release_maybe(fingerprint);
    return differs;
}

bool has_fingerprints(const X509* cert, const vorn_array* expected) {
    constexpr char INVALID[] = "Invalid peer_fingerprint array; [algo => fingerprint] form required";
    // Without this check the loop below would have nothing to compare, and an empty array would
    // accept any certificate.
    if (!vorn_hash_num_elements(expected)) return fail("%s", INVALID);
    for (vorn_hash_bucket& element : vorn_each(expected)) {
        const vval text = hold(&element.val);
        if (!element.key || !text.is_string()) return fail("%s", INVALID);
        // Every entry has to match; the first that differs decides against the certificate.
        if (kiv_tls_fingerprint_differs(cert, element.key->bytes, text.str)) return false;
    }
    return true;
}

bool has_fingerprint(const X509* cert, const vorn_string* expected) {
    // A bare string doesn't name its digest, so the length tells: 32 hexadecimal digits are the 16
    // bytes of MD5, 40 are the 20 of SHA-1. Any other length is a mismatch. Other digests need the
    // array form, with the name as the key.
    const char* digest_name = expected->len == 32 ? "md5" : expected->len == 40 ? "sha1" : nullptr;
    return digest_name && !kiv_tls_fingerprint_differs(cert, digest_name, expected);
}

bool check_pin(const X509* cert, const vval& pin) {
    if (!pin.is_string() && !pin.is_array()) return fail("Expected peer fingerprint must be a string or an array");
    // A malformed array is reported twice, first for its form and then as a failed match.
    return (pin.is_string() ? has_fingerprint(cert, pin.str) : has_fingerprints(cert, hold_elements(pin.arr))) ||
           fail("peer_fingerprint match failure");
}

bool alt_name_matches(const GENERAL_NAME* entry, string_view name) {
    if (entry->type == GEN_DNS) {
        string_view pattern = text_of(entry->d.dNSName);
        // A NUL could make the entry look shorter elsewhere than it is, and host names in
        // certificates are plain ASCII, so entries with either kind of byte never match.
        if (std::ranges::any_of(pattern, [](unsigned char c) { return c == 0 || c > 127; })) return false;
        // A final dot only marks the name as complete: "example.org." is compared as
        // "example.org".
        if (pattern.ends_with('.')) pattern.remove_suffix(1);
        return kiv_tls_host_match(name, pattern);
    }
    // Four bytes are an IPv4 address. Entries of other lengths, such as the 16 bytes of IPv6,
    // never match.
    if (entry->type != GEN_IPADD || ASN1_STRING_length(entry->d.iPAddress) != 4) return false;
    const unsigned char* bytes = ASN1_STRING_get0_data(entry->d.iPAddress);
    char address[16];
    snprintf(address, sizeof address, "%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
    return name == address;
}

bool kiv_tls_check_alt_names(const X509* cert, string_view name) {
    // Null when the certificate has no such extension. The count is then -1, the loop is skipped,
    // and the result is false.
    GENERAL_NAMES* entries = own<GENERAL_NAMES_free>(
        static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(cert, NID_subject_alt_name, nullptr, nullptr)));
    for (int i = 0; i < sk_GENERAL_NAME_num(entries); ++i)
        if (alt_name_matches(sk_GENERAL_NAME_value(entries, i), name)) return true;
    return false;
}

bool kiv_tls_check_common_name(const X509* cert, string_view name) {
    const X509_NAME* subject = X509_get_subject_name(cert);
    // Starting at -1 finds the first common name of the subject; further ones are not looked at.
    const int position = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
    if (position < 0) return fail("Unable to locate peer certificate CN");
    const auto text = kiv_openssl_utf8(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, position)));
    const string_view shown = text.value_or("");
    const int length = static_cast<int>(shown.size());
    if (!text || has_nul(*text)) return fail("Peer certificate CN=`%.*s' is malformed", length, shown.data());
    // The expected name is printed with "%s", so it needs a NUL behind it. Both sources in
    // kiv_tls_peer_name see to that.
    return kiv_tls_host_match(name, *text) ||
           fail("Peer certificate CN=`%.*s' did not match expected CN=`%s'", length, shown.data(), name.data());
}

} // namespace

std::optional<string_view> kiv_tls_peer_name(kiv_stream* stream) {
    // The option takes precedence over the stream's host. A server has no host to fall back on, so
    // without the option it expects no name.
    if (auto given = kiv_tls_text_option(stream, "peer_name")) return given;
    const kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (data->tls->is_client && data->url_name) return data->url_name;
    return std::nullopt;
}

// Has to run before the handshake, because kiv_tls_chain_check looks only at the state and not at
// the options.
void kiv_tls_read_chain_options(kiv_stream* stream) {
    kiv_tls_state* tls = kiv_tls_data_of(stream)->tls;
    tls->allows_self_signed = kiv_tls_options_of(stream).is_on("allow_self_signed");
    // The field is unsigned, so -1 becomes 18446744073709551615 and no chain is too long.
    tls->verify_depth = kiv_tls_options_of(stream).integer("verify_depth").value_or(DEFAULT_VERIFY_DEPTH);
}

int kiv_tls_chain_check(int is_verified, X509_STORE_CTX* store) {
    auto* handle = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx()));
    const kiv_tls_state* tls = kiv_tls_data_of(kiv_openssl_stream_of_handle(handle))->tls;
    if (static_cast<uint64_t>(X509_STORE_CTX_get_error_depth(store)) > tls->verify_depth) {
        // The library keeps this code as the result of the verification, where kiv_tls_check_peer
        // finds it and puts it into the warning.
        X509_STORE_CTX_set_error(store, X509_V_ERR_CERT_CHAIN_TOO_LONG);
        return 0;
    }
    // Letting an error pass here doesn't clear it: SSL_get_verify_result still gives its code
    // afterwards. kiv_tls_check_peer therefore has to forgive it once more.
    return is_verified || is_forgiven(tls, X509_STORE_CTX_get_error(store));
}

bool kiv_tls_check_peer(kiv_stream* stream, X509* cert) {
    const kiv_tls_state* tls = kiv_tls_data_of(stream)->tls;
    const kiv_context_options options = kiv_tls_options_of(stream);
    // Both checks are on by default for a client and off for a server, which asks for them through
    // the options.
    const bool checks_chain = options.is_on("verify_peer", tls->is_client);
    const bool checks_name = options.is_on("verify_peer_name", tls->is_client);
    const vval* pin = options.find("peer_fingerprint");
    // A missing certificate is acceptable only if neither check nor a fingerprint is asked for.
    if (!cert) return !(checks_chain || checks_name || pin) || fail("Could not get peer certificate");

    const long error = SSL_get_verify_result(tls->handle);
    if (checks_chain && error != X509_V_OK && !is_forgiven(tls, error))
        return fail("Could not verify peer: code:%ld %s", error, X509_verify_cert_error_string(error));
    // The fingerprint is compared even when the chain isn't checked, and a match doesn't replace
    // the check of the name.
    if (pin && !check_pin(cert, hold(pin))) return false;
    if (!checks_name) return true;
    const auto name = kiv_tls_peer_name(stream);
    // The common name is tried once no alternative name has matched. If no name is expected, the
    // peer is refused without a warning from here.
    return name && (kiv_tls_check_alt_names(cert, *name) || kiv_tls_check_common_name(cert, *name));
}

void kiv_tls_store_option(kiv_stream* stream, const char* name, vval* value) {
    kiv_stream_context_set_option(kiv_stream_get_context(stream), "ssl", name, value);
    vval_release(value);
}

void kiv_tls_capture_peer(kiv_stream* stream, X509* cert) {
    vval captured;
    if (kiv_tls_options_of(stream).is_on("capture_peer_cert")) {
        // The certificate belongs to the caller, and `own` will release one reference at the end
        // of the scope, so one is added for it.
        X509_up_ref(cert);
        set_resource(&captured, own<X509_free>(cert));
        kiv_tls_store_option(stream, "peer_certificate", &captured);
    }
    if (!kiv_tls_options_of(stream).is_on("capture_peer_cert_chain")) return;
    const STACK_OF(X509)* chain = SSL_get_peer_cert_chain(kiv_tls_data_of(stream)->tls->handle);
    // The chain may be null, which counts as -1. The script then finds null, not an empty array.
    if (sk_X509_num(chain) > 0) array_init(&captured);
    else captured.set_null();
    for (int i = 0; i < sk_X509_num(chain); ++i) {
        // The chain belongs to the connection, so the script gets copies. A certificate that can't
        // be copied is left out, and the others still go in.
        X509* copy = own<X509_free>(X509_dup(sk_X509_value(chain, i)));
        if (!copy) continue;
        vval element;
        set_resource(&element, copy);
        vorn_hash_next_index_insert(captured.arr, &element);
    }
    kiv_tls_store_option(stream, "peer_certificate_chain", &captured);
}

bool kiv_tls_host_match(string_view name, string_view pattern) {
    if (vorn_equals_ci(name, pattern)) return true;
    const size_t star = pattern.find('*');
    if (star == pattern.npos || pattern.find('.') < star) return false;
    const string_view prefix = pattern.substr(0, star), suffix = pattern.substr(star + 1);
    // Keeps the two ends from overlapping, and the subtraction below from wrapping round. "ab*ba"
    // needs 4 characters, so "aba" can't match it.
    if (prefix.size() + suffix.size() > name.size()) return false;
    const string_view middle = name.substr(prefix.size(), name.size() - prefix.size() - suffix.size());
    return vorn_equals_ci(name.substr(0, prefix.size()), prefix) &&
           vorn_equals_ci(name.substr(name.size() - suffix.size()), suffix) && middle.find('.') == middle.npos;
}

void kiv_tls_warn_of_weak_certificate(const char* whose) {
    kiv_warn("The key or the signature of the %s certificate is too weak; see the security_level context option",
             whose);
}
