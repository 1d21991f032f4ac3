// The module's record, the library's start, and the ring of its errors.
#include "openssl_module.h"

#include <openssl/provider.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <cstdarg>

#include "Vorn/base/vorn_format.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_ini.h"
#include "ext/hash/md5.h"
#include "ext/standard/script/info.h"
#include "main/kiv_info.h"
#include "main/kiv_libraries.h"
#include "openssl_functions.h"
#include "tls.h"

using namespace kiv_openssl;

// These are filled in by openssl_module_startup() and stay the same for the rest of the process.
int kiv_openssl_key_resource_type;
int kiv_openssl_x509_resource_type;
int kiv_openssl_csr_resource_type;
int kiv_openssl_stream_index;

namespace {

// The start hook and the check at the end of a request both go by this name, so they must share
// it.
constexpr char LIBRARY[] = "libssl.so.3";

// The newest codes that the script has not read, at most one fewer than there are slots.
struct kiv_openssl_error_ring {
    // One slot stays unused to tell a full ring from an empty one, so 16 slots hold 15 codes.
    static constexpr int SLOTS = 16;
    unsigned long buffer[SLOTS];
    int top;    // the newest code
    int bottom; // the slot before the oldest

    // When the ring is full, the oldest code makes way. From the empty state, with both marks at
    // 0, 15 codes fill slots 1 to 15. The 16th moves top round to 0, where it meets bottom, so
    // bottom goes on to 1. That gives up the code in slot 1, and slot 2 is now the oldest.
    void add(unsigned long code) {
        top = (top + 1) % SLOTS;
        if (top == bottom) bottom = (bottom + 1) % SLOTS;
        buffer[top] = code;
    }
    // Bottom moves on before the read because it marks the slot in front of the oldest code. With
    // bottom at 0 and top at 2, two calls give slots 1 and 2, and the third finds the marks equal
    // and gives 0.
    unsigned long take_oldest() { // 0 when there is none
        if (top == bottom) return 0;
        bottom = (bottom + 1) % SLOTS;
        return buffer[bottom];
    }
} errors;

// The library starts in the middle of some request and then serves all later ones. So it goes by the variables that the
// process started with, not by what that request's script has put into the environment.
struct {
    const char* openssl_conf;
    // Only kiv_openssl_default_conf() falls back on this one; start_library() goes from
    // openssl_conf straight to the system's file.
    const char* ssleay_conf;
    const char* openssl_modules;
} environment;

// Runs once the library has been loaded, before the call that caused the loading can rely on it.
// The order matters: the exit handler is declined in the first initialisation, the module path is
// set before the configuration is read, since that may itself load providers, and the error queue
// is emptied last.
void start_library() {
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); // tidying up at the end of the process only costs time

    const char* modules = environment.openssl_modules;
    // Always set, even to the built-in directory, because the library would otherwise look up
    // OPENSSL_MODULES itself, in the environment as it is now.
    OSSL_PROVIDER_set_default_search_path(nullptr, modules ? modules : OPENSSL_info(OPENSSL_INFO_MODULES_DIR));

    char system_conf[4096];
    snprintf(system_conf, sizeof system_conf, "%s/openssl.cnf", X509_get_default_cert_area());
    OPENSSL_INIT_SETTINGS* settings = OPENSSL_INIT_new();
    // Naming the file explicitly keeps the library from reading OPENSSL_CONF from the current
    // environment.
    OPENSSL_INIT_set_config_filename(settings, environment.openssl_conf ? environment.openssl_conf : system_conf);
    // The configuration is read here, so the settings can be freed straight afterwards.
    OPENSSL_init_ssl(OPENSSL_INIT_LOAD_CONFIG, settings);
    OPENSSL_INIT_free(settings);

    // RC4, RC2, DES and MD4 are in the legacy provider, which gets its random numbers from those loaded by name.
    OSSL_PROVIDER_load(nullptr, "default");
    // Loading a provider by name ends the library's own fallback to the default one, which is why
    // that is loaded by name as well. Where the legacy module is not installed, this load fails
    // and the start goes on without those algorithms.
    OSSL_PROVIDER_load(nullptr, "legacy");
    kiv_openssl_stream_index =
        SSL_get_ex_new_index(0, const_cast<char*>("KIV stream index"), nullptr, nullptr, nullptr);
    // Codes left by the start, such as those for a missing legacy module, would otherwise turn up
    // in openssl_error_string() as if the script had caused them.
    ERR_clear_error();
}

// The two "_env" entries are the names of environment variables, not their values. The "default"
// entries are what the library was built with, while the last two are the current settings of this
// module's directives.
void fn_get_cert_locations(vorn_execute_data*, vval* return_value) {
    array_init(return_value);
    add_assoc_string(return_value, "default_cert_file", X509_get_default_cert_file());
    add_assoc_string(return_value, "default_cert_file_env", X509_get_default_cert_file_env());
    add_assoc_string(return_value, "default_cert_dir", X509_get_default_cert_dir());
    add_assoc_string(return_value, "default_cert_dir_env", X509_get_default_cert_dir_env());
    add_assoc_string(return_value, "default_private_dir", X509_get_default_private_dir());
    add_assoc_string(return_value, "default_default_cert_area", X509_get_default_cert_area());
    add_assoc_string(return_value, "ini_cafile", vorn_ini_string("openssl.cafile"));
    add_assoc_string(return_value, "ini_capath", vorn_ini_string("openssl.capath"));
}

// Gives one code for each call, the oldest first, and false when none is left, so a script can
// call it in a loop to read them all.
void fn_error_string(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    // Codes still in the library's queue are newer than those in the ring. Moving them over first
    // keeps the order and lets a script see them even if the ring was empty.
    kiv_openssl_save_errors();
    unsigned long code = errors.take_oldest();
    if (!code) return return_value->set_false();
    char text[256];
    // This form cuts a long text to the buffer and still ends it with a NUL.
    ERR_error_string_n(code, text, sizeof text);
    return_value->set_string(vorn_string_init(text));
}

// What every row of the table wraps its function in.
template <script_function Function> void scoped(vorn_execute_data* frame, vval* return_value) {
    // The errors are saved after the scope has ended, so codes raised while its objects are
    // released also reach the ring. As Function is a template argument, each instance is a plain
    // function that can stand in the constant table.
    in_scope([=] { Function(frame, return_value); });
    kiv_openssl_save_errors();
}

// clang-format off
constexpr vorn_function_entry functions[] = {
    function<"openssl_get_cert_locations()">(scoped<fn_get_cert_locations>),
    function<"openssl_spki_new($privkey, $challenge, $algo=)">(scoped<fn_spki_new>),
    function<"openssl_spki_verify($spki)">(scoped<fn_spki_verify>),
    function<"openssl_spki_export($spki)">(scoped<fn_spki_export>),
    function<"openssl_spki_export_challenge($spki)">(scoped<fn_spki_export_challenge>),
    function<"openssl_pkey_free($key)">(scoped<fn_pkey_free>),
    function<"openssl_pkey_new($options=)">(scoped<fn_pkey_new>),
    function<"openssl_pkey_export($key, &$out, $passphrase=, $options=)">(scoped<fn_pkey_export>),
    function<"openssl_pkey_export_to_file($key, $path, $passphrase=, $options=)">(scoped<fn_pkey_export_to_file>),
    function<"openssl_pkey_get_private($key, $passphrase=)">(scoped<fn_pkey_get_private>),
    function<"openssl_pkey_get_public($cert)">(scoped<fn_pkey_get_public>),
    function<"openssl_pkey_get_details($key)">(scoped<fn_pkey_get_details>),
    function<"openssl_free_key($key)">(scoped<fn_pkey_free>),
    function<"openssl_get_privatekey($key, $passphrase=)">(scoped<fn_pkey_get_private>),
    function<"openssl_get_publickey($cert)">(scoped<fn_pkey_get_public>),
    function<"openssl_x509_read($cert)">(scoped<fn_x509_read>),
    function<"openssl_x509_free($cert)">(scoped<fn_x509_free>),
    function<"openssl_x509_parse($cert, $short_names=)">(scoped<fn_x509_parse>),
    function<"openssl_x509_checkpurpose($cert, $purpose, $ca_list=, $untrusted_file=)">(scoped<fn_x509_checkpurpose>),
    function<"openssl_x509_check_private_key($cert, $key)">(scoped<fn_x509_check_private_key>),
    function<"openssl_x509_export($cert, &$out, $no_text=)">(scoped<fn_x509_export>),
    function<"openssl_x509_fingerprint($cert, $method=, $raw=)">(scoped<fn_x509_fingerprint>),
    function<"openssl_x509_export_to_file($cert, $path, $no_text=)">(scoped<fn_x509_export_to_file>),
    function<"openssl_pkcs12_export($cert, &$out, $key, $passphrase, $options=)">(scoped<fn_pkcs12_export>),
    function<"openssl_pkcs12_export_to_file($cert, $path, $key, $passphrase, $options=)">(
        scoped<fn_pkcs12_export_to_file>),
    function<"openssl_pkcs12_read($pkcs12, &$certs, $passphrase)">(scoped<fn_pkcs12_read>),
    function<"openssl_csr_new($dn, &$privkey, $options=, $extra_attributes=)">(scoped<fn_csr_new>),
    function<"openssl_csr_export($csr, &$out, $no_text=)">(scoped<fn_csr_export>),
    function<"openssl_csr_export_to_file($csr, $path, $no_text=)">(scoped<fn_csr_export_to_file>),
    function<"openssl_csr_sign($csr, $ca_cert, $key, $days, $options=, $serial=)">(scoped<fn_csr_sign>),
    function<"openssl_csr_get_subject($csr, $short_names=)">(scoped<fn_csr_get_subject>),
    function<"openssl_csr_get_public_key($csr, $short_names=)">(scoped<fn_csr_get_public_key>),
    function<"openssl_digest($data, $method, $raw=)">(scoped<fn_digest>),
    function<"openssl_encrypt($data, $method, $password, $options=, $iv=, &$tag=, $aad=, $tag_length=)">(
        scoped<fn_encrypt>),
    function<"openssl_decrypt($data, $method, $password, $options=, $iv=, $tag=, $aad=)">(scoped<fn_decrypt>),
    function<"openssl_cipher_iv_length($method)">(scoped<fn_cipher_iv_length>),
    function<"openssl_sign($data, &$signature, $key, $method=)">(scoped<fn_sign>),
    function<"openssl_verify($data, $signature, $key, $method=)">(scoped<fn_verify>),
    function<"openssl_seal($data, &$sealed, &$ekeys, $pubkeys, $method=, &$iv=)">(scoped<fn_seal>),
    function<"openssl_open($data, &$opened, $ekey, $key, $method=, $iv=)">(scoped<fn_open>),
    function<"openssl_pbkdf2($password, $salt, $key_length, $iterations, $digest=)">(scoped<fn_pbkdf2>),
    function<"openssl_pkcs7_verify($path, $flags, $signers_file=, $ca_list=, $extra_certs_file=, $content_file=, "
             "$pkcs7_file=)">(scoped<fn_pkcs7_verify>),
    function<"openssl_pkcs7_decrypt($in_file, $out_file, $cert, $key=)">(scoped<fn_pkcs7_decrypt>),
    function<"openssl_pkcs7_sign($in_file, $out_file, $cert, $key, $headers, $flags=, $extra_certs_file=)">(
        scoped<fn_pkcs7_sign>),
    function<"openssl_pkcs7_encrypt($in_file, $out_file, $certs, $headers, $flags=, $cipher=)">(
        scoped<fn_pkcs7_encrypt>),
    function<"openssl_pkcs7_read($p7b, &$certs)">(scoped<fn_pkcs7_read>),
    function<"openssl_private_encrypt($data, &$result, $key, $padding=)">(scoped<fn_private_encrypt>),
    function<"openssl_private_decrypt($data, &$result, $key, $padding=)">(scoped<fn_private_decrypt>),
    function<"openssl_public_encrypt($data, &$result, $key, $padding=)">(scoped<fn_public_encrypt>),
    function<"openssl_public_decrypt($data, &$result, $key, $padding=)">(scoped<fn_public_decrypt>),
    function<"openssl_get_md_methods($aliases=)">(scoped<fn_get_md_methods>),
    function<"openssl_get_cipher_methods($aliases=)">(scoped<fn_get_cipher_methods>),
    function<"openssl_get_curve_names()">(scoped<fn_get_curve_names>),
    function<"openssl_dh_compute_key($pub_key, $dh_key)">(scoped<fn_dh_compute_key>),
    function<"openssl_pkey_derive($peer_key, $key, $keylen=)">(scoped<fn_pkey_derive>),
    function<"openssl_random_pseudo_bytes($length, &$strong=)">(scoped<fn_random_pseudo_bytes>),
    function<"openssl_error_string()">(scoped<fn_error_string>),
    function_table_end,
};
// clang-format on

constexpr vorn_constant_entry constants[] = {
    {"OPENSSL_VERSION_TEXT", OPENSSL_VERSION_TEXT},
    {"OPENSSL_VERSION_NUMBER", OPENSSL_VERSION_NUMBER},
    {"X509_PURPOSE_SSL_CLIENT", X509_PURPOSE_SSL_CLIENT},
    {"X509_PURPOSE_SSL_SERVER", X509_PURPOSE_SSL_SERVER},
    {"X509_PURPOSE_NS_SSL_SERVER", X509_PURPOSE_NS_SSL_SERVER},
    {"X509_PURPOSE_SMIME_SIGN", X509_PURPOSE_SMIME_SIGN},
    {"X509_PURPOSE_SMIME_ENCRYPT", X509_PURPOSE_SMIME_ENCRYPT},
    {"X509_PURPOSE_CRL_SIGN", X509_PURPOSE_CRL_SIGN},
    {"X509_PURPOSE_ANY", X509_PURPOSE_ANY},
    {"OPENSSL_ALGO_SHA1", OPENSSL_ALGO_SHA1},
    {"OPENSSL_ALGO_MD5", OPENSSL_ALGO_MD5},
    {"OPENSSL_ALGO_MD4", OPENSSL_ALGO_MD4},
    {"OPENSSL_ALGO_SHA224", OPENSSL_ALGO_SHA224},
    {"OPENSSL_ALGO_SHA256", OPENSSL_ALGO_SHA256},
    {"OPENSSL_ALGO_SHA384", OPENSSL_ALGO_SHA384},
    {"OPENSSL_ALGO_SHA512", OPENSSL_ALGO_SHA512},
    {"OPENSSL_ALGO_RMD160", OPENSSL_ALGO_RMD160},
    {"PKCS7_DETACHED", PKCS7_DETACHED},
    {"PKCS7_TEXT", PKCS7_TEXT},
    {"PKCS7_NOINTERN", PKCS7_NOINTERN},
    {"PKCS7_NOVERIFY", PKCS7_NOVERIFY},
    {"PKCS7_NOCHAIN", PKCS7_NOCHAIN},
    {"PKCS7_NOCERTS", PKCS7_NOCERTS},
    {"PKCS7_NOATTR", PKCS7_NOATTR},
    {"PKCS7_BINARY", PKCS7_BINARY},
    {"PKCS7_NOSIGS", PKCS7_NOSIGS},
    {"OPENSSL_PKCS1_PADDING", RSA_PKCS1_PADDING},
    {"OPENSSL_SSLV23_PADDING", 2}, // the library refuses it since version 3
    {"OPENSSL_NO_PADDING", RSA_NO_PADDING},
    {"OPENSSL_PKCS1_OAEP_PADDING", RSA_PKCS1_OAEP_PADDING},
    {"OPENSSL_DEFAULT_STREAM_CIPHERS", OPENSSL_DEFAULT_STREAM_CIPHERS},
    {"OPENSSL_CIPHER_RC2_40", OPENSSL_CIPHER_RC2_40},
    {"OPENSSL_CIPHER_RC2_128", OPENSSL_CIPHER_RC2_128},
    {"OPENSSL_CIPHER_RC2_64", OPENSSL_CIPHER_RC2_64},
    {"OPENSSL_CIPHER_DES", OPENSSL_CIPHER_DES},
    {"OPENSSL_CIPHER_3DES", OPENSSL_CIPHER_3DES},
    {"OPENSSL_CIPHER_AES_128_CBC", OPENSSL_CIPHER_AES_128_CBC},
    {"OPENSSL_CIPHER_AES_192_CBC", OPENSSL_CIPHER_AES_192_CBC},
    {"OPENSSL_CIPHER_AES_256_CBC", OPENSSL_CIPHER_AES_256_CBC},
    {"OPENSSL_KEYTYPE_RSA", OPENSSL_KEYTYPE_RSA},
    {"OPENSSL_KEYTYPE_DSA", OPENSSL_KEYTYPE_DSA},
    {"OPENSSL_KEYTYPE_DH", OPENSSL_KEYTYPE_DH},
    {"OPENSSL_KEYTYPE_EC", OPENSSL_KEYTYPE_EC},
    {"OPENSSL_RAW_DATA", OPENSSL_RAW_DATA},
    {"OPENSSL_ZERO_PADDING", OPENSSL_ZERO_PADDING},
    {"OPENSSL_DONT_ZERO_PAD_KEY", OPENSSL_DONT_ZERO_PAD_KEY},
    {"OPENSSL_TLSEXT_SERVER_NAME", 1},
};

// Registers a destructor that hands the resource's pointer to Free. T must be the type that is
// really stored under this resource type, since the cast from void* checks nothing. Free is a
// template argument because the lambda may capture nothing if it is to become a plain function
// pointer.
template <class T, auto Free> int register_resource_type(const char* name, int module_number) {
    auto destroy = [](vorn_resource* resource) { Free(static_cast<T*>(resource->ptr)); };
    return vorn_register_list_destructors_ex(destroy, nullptr, name, module_number);
}

// Runs at the start of the process and only prepares for the library: start_library() is
// registered as a hook here and not called.
int openssl_module_startup(int, int module_number) {
    kiv_openssl_key_resource_type =
        register_resource_type<EVP_PKEY, EVP_PKEY_free>(KIV_OPENSSL_KEY_NAME, module_number);
    kiv_openssl_x509_resource_type = register_resource_type<X509, X509_free>(KIV_OPENSSL_X509_NAME, module_number);
    kiv_openssl_csr_resource_type =
        register_resource_type<X509_REQ, X509_REQ_free>(KIV_OPENSSL_CSR_NAME, module_number);

    // Read before the hook is registered, so the values are in place whenever the library is
    // loaded, and before a script can change the environment.
    environment = {getenv("OPENSSL_CONF"), getenv("SSLEAY_CONF"), getenv("OPENSSL_MODULES")};
    kiv_library_when_loaded(LIBRARY, start_library);
    vorn_register_constants(constants, module_number);
    kiv_tls_register();

    // Both directives have no value by default.
    static constexpr vorn_ini_entry_def directives[] = {
        ini_entry("openssl.cafile", nullptr, INI_PERDIR),
        ini_entry("openssl.capath", nullptr, INI_PERDIR),
        ini_table_end,
    };
    vorn_register_ini_entries(directives, module_number);
    return SUCCESS;
}

// Takes back the TLS transport and the directives. The library itself gets no clean-up here, in
// keeping with the exit handler that start_library() declines.
int openssl_module_shutdown(int, int module_number) {
    kiv_tls_unregister();
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

// This comes after the last script code and the last stream of the request.
int openssl_post_deactivate() {
    // Comes first for two reasons: the list must be emptied even if the library was never loaded,
    // and freeing library objects may leave error codes that are to be cleared below.
    release_abandoned();
    // Clearing the queue is a call into the library and would load it for a request that had no
    // use for it. Without the library the ring has no codes either.
    if (!kiv_library_is_loaded(LIBRARY)) return SUCCESS;
    ERR_clear_error();
    // Puts both marks back to 0, so the next request's script can't read codes from this one.
    errors = {};
    return SUCCESS;
}

// The first version is that of the library loaded at run time, the second that of the headers the
// module was built with, so the two may differ. Asking for the former loads the library.
void openssl_module_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "OpenSSL support", "enabled");
    kiv_info_print_table_row(2, "OpenSSL Library Version", OpenSSL_version(OPENSSL_VERSION));
    kiv_info_print_table_row(2, "OpenSSL Header Version", OPENSSL_VERSION_TEXT);
    kiv_info_print_table_row(2, "Openssl default config", kiv_openssl_default_conf());
    kiv_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

// Null when no stream has been stored in the handle.
kiv_stream* kiv_openssl_stream_of_handle(const SSL* handle) {
    return static_cast<kiv_stream*>(SSL_get_ex_data(handle, kiv_openssl_stream_index));
}

// Getting a method does not mean that it can be used. MD4, for one, needs the legacy provider, and
// without it the failure comes only when a digest is started.
const EVP_MD* kiv_openssl_md_from_algo(int64_t algo) {
    switch (algo) {
    case OPENSSL_ALGO_SHA1: return EVP_sha1();
    case OPENSSL_ALGO_MD5: return EVP_md5();
    case OPENSSL_ALGO_MD4: return EVP_md4();
    case OPENSSL_ALGO_SHA224: return EVP_sha224();
    case OPENSSL_ALGO_SHA256: return EVP_sha256();
    case OPENSSL_ALGO_SHA384: return EVP_sha384();
    case OPENSSL_ALGO_SHA512: return EVP_sha512();
    case OPENSSL_ALGO_RMD160: return EVP_ripemd160();
    default: return nullptr;
    }
}

// The constants begin at 0, so a script's 0 means RC2 with 40 bits and not "no cipher". Plain
// EVP_rc2_cbc() is the 128-bit variant.
const EVP_CIPHER* kiv_openssl_cipher_from_algo(int64_t algo) {
    switch (algo) {
    case OPENSSL_CIPHER_RC2_40: return EVP_rc2_40_cbc();
    case OPENSSL_CIPHER_RC2_128: return EVP_rc2_cbc();
    case OPENSSL_CIPHER_RC2_64: return EVP_rc2_64_cbc();
    case OPENSSL_CIPHER_DES: return EVP_des_cbc();
    case OPENSSL_CIPHER_3DES: return EVP_des_ede3_cbc();
    case OPENSSL_CIPHER_AES_128_CBC: return EVP_aes_128_cbc();
    case OPENSSL_CIPHER_AES_192_CBC: return EVP_aes_192_cbc();
    case OPENSSL_CIPHER_AES_256_CBC: return EVP_aes_256_cbc();
    default: return nullptr;
    }
}

// The result points to a static buffer, which the caller must not free. Each call writes the same
// path again, as the variables are read only at startup. If neither is set, the call goes to the
// library for its directory.
const char* kiv_openssl_default_conf() {
    static char path[4096];
    const char* chosen = environment.openssl_conf ? environment.openssl_conf : environment.ssleay_conf;
    // The path is passed as an argument and not as the format, so a percent sign in it does no
    // harm. One that is longer than 4095 bytes is cut.
    if (chosen) snprintf(path, sizeof path, "%s", chosen);
    else snprintf(path, sizeof path, "%s/openssl.cnf", X509_get_default_cert_area());
    return path;
}

// ERR_get_error() removes the oldest code and gives 0 once the queue is empty, so the codes arrive
// in the ring in the order they were raised. If 20 come at once, only the last 15 remain.
void kiv_openssl_save_errors() {
    while (unsigned long code = ERR_get_error()) errors.add(code);
}

// Hashes the certificate's DER encoding. The string that it returns belongs to the caller.
vorn_string* kiv_openssl_cert_fingerprint(const X509* cert, const char* digest_name, bool raw) {
    const EVP_MD* method = EVP_get_digestbyname(digest_name);
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length;
    // Must start as null: only then does i2d_X509() allocate the buffer itself, which has to be
    // freed with OPENSSL_free().
    unsigned char* bytes = nullptr;
    // An unknown digest name gives size 0, which skips the encoding and the hashing. The library
    // reports its own failure with a negative size, so both cases fail the test for size > 0.
    const int size = method ? i2d_X509(cert, &bytes) : 0;
    const bool made = size > 0 && make_digest(text_of(bytes, size), method, digest, &length);
    // Reached on every path; freeing null does nothing.
    OPENSSL_free(bytes);
    if (!made) {
        // A null method means that the name was unknown; otherwise the encoding or the digest
        // failed.
        fail(method ? "Could not generate signature" : "Unknown signature algorithm");
        return nullptr;
    }
    return digest_string(digest, length, raw);
}

// SHAKE gives as many bytes as one asks for, and newer versions of the library must be asked.
bool kiv_openssl::make_digest(std::string_view data, const EVP_MD* method, unsigned char* digest, unsigned* length) {
    // The method is read at once, so it must not be null. An ordinary digest reports its own
    // length. For one of variable length it is fixed below: 16 bytes for SHAKE128 and 32 for any
    // other, both within EVP_MAX_MD_SIZE.
    if (!(EVP_MD_get_flags(method) & EVP_MD_FLAG_XOF))
        return EVP_Digest(data.data(), data.size(), digest, length, method, nullptr);
    *length = EVP_MD_is_a(method, "SHAKE128") ? 16 : 32;
    EVP_MD_CTX* run = EVP_MD_CTX_new();
    // The chain stops at the first step that fails. EVP_DigestFinalXOF() takes the length as an
    // input, so it has to be set before this.
    const bool made = run && EVP_DigestInit_ex(run, method, nullptr) &&
                      EVP_DigestUpdate(run, data.data(), data.size()) && EVP_DigestFinalXOF(run, digest, *length);
    // Also right after a failed allocation, as the function accepts null.
    EVP_MD_CTX_free(run);
    return made;
}

// The hexadecimal form takes two characters for each byte, so a SHA-1 digest of 20 bytes gives 40
// characters.
vorn_string* kiv_openssl::digest_string(const unsigned char* digest, size_t length, bool raw) {
    if (raw) return vorn_string_init(text_of(digest, length));
    vorn_string* hexadecimal = vorn_string_alloc(2 * length);
    make_digest_ex(hexadecimal->bytes, digest, static_cast<int>(length));
    return hexadecimal;
}

// The codes are moved before the warning is given, so if that runs script code,
// openssl_error_string() already finds them there, and calls into the library start with an empty
// queue.
bool kiv_openssl::fail(const char* format, ...) {
    kiv_openssl_save_errors();
    va_list arguments;
    va_start(arguments, format);
    kiv_verror(nullptr, "", E_WARNING, format, arguments);
    va_end(arguments);
    return false;
}

// A length of exactly INT_MAX still passes. The warning is given only for a longer text, and its
// false becomes the result.
bool kiv_openssl::fits_int(std::string_view bytes, const char* name) {
    return bytes.size() <= INT_MAX || fail("%s is too long", name);
}

// The copy is made before the variable's old value is replaced, so the bytes may even lie in that
// old value.
void kiv_openssl::assign(vval* variable, std::string_view bytes) {
    vval value = vorn_text_value(bytes);
    vval_replace(variable, &value);
}

extern "C" {
// Ties the parts together for the engine: startup and shutdown run once for the process, while
// post_deactivate clears what a request leaves behind. There is no hook for the start of a
// request, so the state must be clean when the previous one ends.
vorn_module_entry openssl_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "openssl",
    .functions = functions,
    .module_startup = openssl_module_startup,
    .module_shutdown = openssl_module_shutdown,
    .info = openssl_module_info,
    .version = KIV_VERSION,
    .post_deactivate = openssl_post_deactivate,
    .build_id = VORN_BUILD_ID,
};
}
