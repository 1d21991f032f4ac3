// The script functions that load, export and check certificates.
#include "bio.h"
#include "openssl_functions.h"
#include "script_values.h"

namespace kiv_openssl {
namespace {

// Both export functions run this; only the target differs. The certificate is loaded before the
// target opens, because opening a file empties it, and a bad argument shouldn't cost the script
// its old contents.
template <bool ToFile> void export_cert(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    export_target<ToFile> target;
    bool no_text = true;
    if (!read_args(frame, value, target.parameter(), OPTIONAL, no_text)) return;
    return_value->set_false();
    X509* cert = kiv_openssl_cert_from_value(value);
    if (!cert) return kiv_warn("cannot get cert from parameter 1");
    // The order matters: is_allowed may replace the path, and open_or_warn then uses the
    // replacement.
    if (!target.is_allowed() || !target.open_or_warn()) return;
    if (!no_text) X509_print(target.bio, cert);
    // finish runs only after the PEM was written, so a variable is assigned only on success. For a
    // file, the result also depends on the close.
    return_value->set_bool(PEM_write_bio_X509(target.bio, cert) && target.finish());
}

// 1 when the chain is good for the purpose, 0 when it isn't, negative when that cannot be told.
int verify_chain(X509_STORE* store, X509* cert, STACK_OF(X509)* untrusted, int64_t purpose) {
    X509_STORE_CTX* context = own<X509_STORE_CTX_free>(X509_STORE_CTX_new());
    if (!context) vorn_error_noreturn(E_ERROR, "memory allocation failure");
    if (!X509_STORE_CTX_init(context, store, cert, untrusted)) return fail("cert store initialization failed");
    // A negative purpose skips this step, so the chain is checked without regard to any purpose.
    if (purpose >= 0 && !X509_STORE_CTX_set_purpose(context, nearest_int(purpose))) return -1;
    return X509_verify_cert(context);
}

} // namespace

void fn_x509_read(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, value)) return;
    return_value->set_false();
    X509* cert = kiv_openssl_cert_from_value(value);
    if (!cert) return kiv_warn("supplied parameter cannot be coerced into an X509 certificate!");
    // A resource comes back as the same resource. A certificate read from another kind of value
    // gets a new one.
    if (value->is_resource()) vval_copy(return_value, value);
    else set_resource(return_value, cert);
}

void fn_x509_free(vorn_execute_data* frame, vval* return_value) {
    free_resource(frame, return_value, KIV_OPENSSL_X509_NAME, kiv_openssl_x509_resource_type);
}

void fn_x509_export(vorn_execute_data* frame, vval* return_value) { export_cert<false>(frame, return_value); }
void fn_x509_export_to_file(vorn_execute_data* frame, vval* return_value) { export_cert<true>(frame, return_value); }

void fn_x509_checkpurpose(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    int64_t purpose;
    vorn_array* ca_list = nullptr;
    std::string_view untrusted_path;
    if (!read_args(frame, value, purpose, OPTIONAL, or_null(ca_list), or_null(as_path(untrusted_path)))) return;
    // The answer for every early return below: an unreadable file, no store or no certificate.
    return_value->set_long(-1);

    STACK_OF(X509)* untrusted = nullptr;
    // The view has a null pointer when the script passed no path, and then the chain is built
    // without extra certificates.
    if (untrusted_path.data() && !(untrusted = kiv_openssl_read_cert_file(untrusted_path.data()))) return;
    X509_STORE* store = kiv_openssl_trust_store(ca_list);
    X509* cert = store ? kiv_openssl_cert_from_value(value) : nullptr;
    if (!cert) return;
    int result = verify_chain(store, cert, untrusted, purpose);
    // Only 1 and 0 become true and false. Other results stay numbers, so a script that compares
    // strictly can tell an error from a refusal.
    if (result == 0 || result == 1) return_value->set_bool(result);
    else return_value->set_long(result);
}

void fn_x509_check_private_key(vorn_execute_data* frame, vval* return_value) {
    vval *cert_value, *key_value;
    if (!read_args(frame, cert_value, key_value)) return;
    X509* cert = kiv_openssl_cert_from_value(cert_value);
    EVP_PKEY* key = cert ? private_key_from(key_value) : nullptr;
    // False covers a missing certificate, a missing key and a pair that doesn't match.
    return_value->set_bool(key && X509_check_private_key(cert, key));
}

void fn_x509_fingerprint(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    std::string_view method = "sha1";
    bool raw = false;
    if (!read_args(frame, value, OPTIONAL, method, raw)) return;
    return_value->set_false();
    X509* cert = kiv_openssl_cert_from_value(value);
    if (!cert) return kiv_warn("cannot get cert from parameter 1");
    if (vorn_string* fingerprint = kiv_openssl_cert_fingerprint(cert, method.data(), raw))
        return_value->set_string(fingerprint);
}

} // namespace kiv_openssl
