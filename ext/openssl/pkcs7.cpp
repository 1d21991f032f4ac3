// S/MIME messages from file to file, and the certificates in a PKCS#7 structure.
#include "bio.h"
#include "openssl_functions.h"
#include "script_values.h"

namespace kiv_openssl {
namespace {

// The input and the output of a function that makes one file from another.
struct file_pair {
    // Both paths are passed on as C strings through data(), so they must be views of text that
    // ends in a NUL.
    std::string_view in_path, out_path;
    BIO *in = nullptr, *out = nullptr;

    // Must be called before open(), which doesn't ask for permission itself.
    bool is_allowed() { return may_open(in_path) && may_open(out_path); }
    // The input comes first, so an input that can't be read leaves the output path untouched.
    // After a failure a null `in` tells the caller which of the two it was.
    bool open() { return (in = read_file(in_path.data())) && (out = write_file(out_path.data())); }
};

// A message in two parts gives its content, too.
PKCS7* read_message(BIO* in, BIO** content) {
    // The library sets *content to null for a message in one part, and own() ignores null, so the
    // caller can go by the pointer.
    PKCS7* message = own<PKCS7_free>(SMIME_read_PKCS7(in, content));
    if (message) own<BIO_free>(*content);
    return message;
}

// Writes the script's own headers, then the MIME headers and body that the library makes. The
// caller must have opened both files.
bool write_message(const file_pair& files, const vorn_array* headers, PKCS7* message, int flags) {
    for (vorn_hash_bucket& header : vorn_each(hold_elements(headers))) {
        // An element with a string key gives "Subject: Hello"; one with a numeric key is written
        // as a whole line by itself.
        if (header.key) BIO_printf(files.out, "%s: ", header.key->bytes);
        BIO_printf(files.out, "%s\n", hold_string(&header.val)->bytes);
    }
    // Signing or encrypting may have read the input to its end, and a detached signature needs it
    // once more as the readable part. The result is dropped because file BIOs return 0 for
    // success, unlike other kinds.
    static_cast<void>(BIO_reset(files.in));
    // Closing counts towards the result, since buffered output may fail as late as that.
    return SMIME_write_PKCS7(files.out, message, files.in, flags) && close_file(files.out);
}

// A path without data is none, which is no failure.
bool read_extra_certs(std::string_view path, STACK_OF(X509)** certs) {
    // `certs` keeps the null that the caller gave it when there is no path, and the library
    // accepts null for no extra certificates.
    return !path.data() || (*certs = kiv_openssl_read_cert_file(path.data()));
}
bool open_output(std::string_view path, BIO** file) {
    return !path.data() || (may_open(path) && (*file = write_file(path.data())));
}

// PKCS7_get0_signers makes a new list of certificates that still belong to the message or to
// extra_certs. With free_certs they would be freed twice.
void free_list_only(STACK_OF(X509)* certs) { sk_X509_free(certs); }

// Meant for a message that has been verified, as the warning below tells the script that the
// signature is OK.
bool write_signers(const char* path, PKCS7* message, STACK_OF(X509)* extra_certs, int flags) {
    if (!may_open(path)) return false;
    BIO* file = write_file(path);
    if (!file) return fail("signature OK, but cannot open %s for writing", path);
    STACK_OF(X509)* signers = own<free_list_only>(PKCS7_get0_signers(message, extra_certs, flags));
    if (!signers) return false;
    bool all_written = true;
    // A failure is noted and the loop goes on, so the other signers still reach the file.
    for (int i = 0; i < sk_X509_num(signers); i++) {
        if (!PEM_write_bio_X509(file, sk_X509_value(signers, i)) || BIO_flush(file) <= 0)
            all_written = fail("failed to write signer %d", i);
    }
    // close_file stands first so that the file is closed even when a signer could not be written.
    return close_file(file) && all_written;
}

// The revocation lists follow the certificates in the same array. A null stack counts as -1
// elements, so its loop doesn't run.
void add_as_pem(vval* list, const STACK_OF(X509)* certs, const STACK_OF(X509_CRL)* revocations) {
    add_certs_as_pem(list, certs);
    for (int i = 0; i < sk_X509_CRL_num(revocations); i++) {
        if (auto pem = as_pem(PEM_write_bio_X509_CRL, sk_X509_CRL_value(revocations, i)))
            add_next_index_str(list, vorn_string_init(*pem));
    }
}

} // namespace

// The result has three values: true for a good signature with all files written, false when
// verification fails, and -1 for every other failure, such as an unreadable message or an output
// that can't be written.
void fn_pkcs7_verify(vorn_execute_data* frame, vval* return_value) {
    std::string_view path, signers_path, extra_certs_path, content_path, pkcs7_path;
    int64_t given_flags;
    vorn_array* ca_list = nullptr;
    return_value->set_long(-1);
    if (!read_args(frame, as_path(path), given_flags, OPTIONAL, or_null(as_path(signers_path)), ca_list,
                   or_null(as_path(extra_certs_path)), or_null(as_path(content_path)), or_null(as_path(pkcs7_path))))
        return;
    // Whether the content stands apart from the signature is settled by the message that was read,
    // not by the script.
    int flags = static_cast<int>(given_flags) & ~PKCS7_DETACHED;

    STACK_OF(X509)* extra_certs = nullptr;
    if (!read_extra_certs(extra_certs_path, &extra_certs)) return;
    X509_STORE* store = kiv_openssl_trust_store(ca_list);
    BIO* in = store && may_open(path) ? read_file(path.data()) : nullptr;
    BIO *content = nullptr, *content_file = nullptr, *pkcs7_file = nullptr;
    PKCS7* message = in ? read_message(in, &content) : nullptr;
    // The outputs are opened before verification because PKCS7_verify itself writes the content to
    // content_file. A path that can't be opened thus ends in -1 before the signature is looked at.
    if (!message || !open_output(content_path, &content_file) || !open_output(pkcs7_path, &pkcs7_file)) return;

    if (!PKCS7_verify(message, extra_certs, store, content, content_file, flags)) return return_value->set_false();
    bool all_written = !content_file || close_file(content_file);
    // Unlike &&, the &= runs its right side even after an earlier failure, so one bad output
    // doesn't keep the next from being written.
    if (signers_path.data()) all_written &= write_signers(signers_path.data(), message, extra_certs, flags);
    if (pkcs7_file) all_written &= PEM_write_bio_PKCS7(pkcs7_file, message) && close_file(pkcs7_file);
    if (all_written) return_value->set_true();
}

void fn_pkcs7_encrypt(vorn_execute_data* frame, vval* return_value) {
    file_pair files;
    vval* recipients_value;
    vorn_array* headers;
    int64_t flags = 0, algo = OPENSSL_CIPHER_RC2_40;
    if (!read_args(frame, as_path(files.in_path), as_path(files.out_path), recipients_value, or_null(headers), OPTIONAL,
                   flags, algo))
        return;
    return_value->set_false();
    if (!files.is_allowed() || !files.open()) return;
    bool complete = true;
    // The list itself is not null here, as running out of memory for it is a fatal error. What has
    // to be checked is whether it is complete and whether it is empty.
    STACK_OF(X509)* recipients = kiv_openssl_certs_from_value(recipients_value, &complete);
    // A recipient that can't be read ends the call; otherwise the message would go out in a form
    // that this recipient can't open.
    if (!complete) return;
    if (sk_X509_num(recipients) == 0) return kiv_warn("A message without recipients could never be opened");
    const EVP_CIPHER* cipher = kiv_openssl_cipher_from_algo(algo);
    if (!cipher) return kiv_warn("Failed to get cipher");
    PKCS7* message = own<PKCS7_free>(PKCS7_encrypt(recipients, files.in, cipher, static_cast<int>(flags)));
    return_value->set_bool(message && write_message(files, headers, message, static_cast<int>(flags)));
}

// Key and certificates are loaded before the files are opened, so a mistake in them leaves the
// output file alone.
void fn_pkcs7_sign(vorn_execute_data* frame, vval* return_value) {
    file_pair files;
    vval *cert_value, *key_value;
    vorn_array* headers;
    int64_t flags = PKCS7_DETACHED;
    std::string_view extra_certs_path;
    if (!read_args(frame, as_path(files.in_path), as_path(files.out_path), cert_value, key_value, or_null(headers),
                   OPTIONAL, flags, or_null(as_path(extra_certs_path))))
        return;
    return_value->set_false();
    STACK_OF(X509)* extra_certs = nullptr;
    if (!read_extra_certs(extra_certs_path, &extra_certs)) return;
    EVP_PKEY* key = private_key_from(key_value);
    if (!key) return kiv_warn("error getting private key");
    X509* cert = kiv_openssl_cert_from_value(cert_value);
    if (!cert) return kiv_warn("error getting cert");
    if (!files.is_allowed()) return;
    if (!files.open()) {
        // open() tries the input first, so a null `in` means that the input failed, and otherwise
        // it was the output.
        if (!files.in) return kiv_warn("error opening input file %s!", files.in_path.data());
        return kiv_warn("error opening output file %s!", files.out_path.data());
    }
    PKCS7* message = own<PKCS7_free>(PKCS7_sign(cert, key, extra_certs, files.in, static_cast<int>(flags)));
    if (!message) return kiv_warn("error creating PKCS7 structure!");
    return_value->set_bool(write_message(files, headers, message, static_cast<int>(flags)));
}

void fn_pkcs7_decrypt(vorn_execute_data* frame, vval* return_value) {
    file_pair files;
    vval *cert_value, *key_value = nullptr;
    if (!read_args(frame, as_path(files.in_path), as_path(files.out_path), cert_value, OPTIONAL, key_value)) return;
    return_value->set_false();
    X509* cert = kiv_openssl_cert_from_value(cert_value);
    if (!cert) return kiv_warn("unable to coerce parameter 3 to x509 cert");
    // Without a separate key, the certificate's value is read a second time as a key. That works
    // for PEM text that holds both, but not for a certificate resource, which has no private key
    // to give.
    EVP_PKEY* key = private_key_from(key_value ? key_value : cert_value);
    if (!key) return kiv_warn("unable to get private key");
    if (!files.is_allowed() || !files.open()) return;
    BIO* content = nullptr;
    PKCS7* message = read_message(files.in, &content);
    return_value->set_bool(message && PKCS7_decrypt(message, key, cert, files.out, PKCS7_DETACHED) &&
                           close_file(files.out));
}

void fn_pkcs7_read(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    vval* variable;
    if (!read_args(frame, text, by_ref(variable))) return;
    return_value->set_false();
    BIO* in = fits_int(text, "p7b") ? read_bytes(text) : nullptr;
    PKCS7* message =
        in ? own<PKCS7_free>(PEM_read_bio_PKCS7(in, nullptr, kiv_openssl_passphrase_cb, nullptr)) : nullptr;
    if (!message) return;

    // A message of another type, or one without certificates, still succeeds and gives an empty
    // array.
    vval list;
    array_init(&list);
    // `d` is a union, so the type must be known before one of its members is read.
    if (PKCS7_type_is_signed(message) && message->d.sign) {
        add_as_pem(&list, message->d.sign->cert, message->d.sign->crl);
    } else if (PKCS7_type_is_signedAndEnveloped(message) && message->d.signed_and_enveloped) {
        add_as_pem(&list, message->d.signed_and_enveloped->cert, message->d.signed_and_enveloped->crl);
    }
    vval_replace(variable, &list);
    return_value->set_true();
}

} // namespace kiv_openssl
