// What the files of the module share.
//
// The library is loaded and initialised by the first call into it (main/kiv_libraries.h), so code that runs for
// requests which may not need it must not call it.
#pragma once

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <algorithm>
#include <climits>
#include <string_view>

#include "Vorn/runtime/vorn_api.h"
#include "main/kiv.h"
#include "ownership.h"

struct kiv_stream;

inline constexpr char KIV_OPENSSL_KEY_NAME[] = "OpenSSL key";
inline constexpr char KIV_OPENSSL_X509_NAME[] = "OpenSSL X.509";
inline constexpr char KIV_OPENSSL_CSR_NAME[] = "OpenSSL X.509 CSR";

extern int kiv_openssl_key_resource_type;  // holds an EVP_PKEY
extern int kiv_openssl_x509_resource_type; // holds an X509
extern int kiv_openssl_csr_resource_type;  // holds an X509_REQ

// The slot of a TLS handle's extra data in which the transport keeps the handle's stream. It is set when the library is
// loaded, and so before there is a handle.
extern int kiv_openssl_stream_index;
kiv_stream* kiv_openssl_stream_of_handle(const SSL* handle);

enum kiv_openssl_algo {
    OPENSSL_ALGO_SHA1 = 1,
    OPENSSL_ALGO_MD5 = 2,
    OPENSSL_ALGO_MD4 = 3,
    OPENSSL_ALGO_SHA224 = 6,
    OPENSSL_ALGO_SHA256 = 7,
    OPENSSL_ALGO_SHA384 = 8,
    OPENSSL_ALGO_SHA512 = 9,
    OPENSSL_ALGO_RMD160 = 10,
};

enum kiv_openssl_cipher {
    OPENSSL_CIPHER_RC2_40,
    OPENSSL_CIPHER_RC2_128,
    OPENSSL_CIPHER_RC2_64,
    OPENSSL_CIPHER_DES,
    OPENSSL_CIPHER_3DES,
    OPENSSL_CIPHER_AES_128_CBC,
    OPENSSL_CIPHER_AES_192_CBC,
    OPENSSL_CIPHER_AES_256_CBC,
};

enum kiv_openssl_key_type { OPENSSL_KEYTYPE_RSA, OPENSSL_KEYTYPE_DSA, OPENSSL_KEYTYPE_DH, OPENSSL_KEYTYPE_EC };

enum kiv_openssl_cipher_option { OPENSSL_RAW_DATA = 1, OPENSSL_ZERO_PADDING = 2, OPENSSL_DONT_ZERO_PAD_KEY = 4 };

inline constexpr char OPENSSL_DEFAULT_STREAM_CIPHERS[] =
    "ECDHE-RSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-RSA-AES256-GCM-SHA384:"
    "ECDHE-ECDSA-AES256-GCM-SHA384:DHE-RSA-AES128-GCM-SHA256:DHE-DSS-AES128-GCM-SHA256:kEDH+AESGCM:"
    "ECDHE-RSA-AES128-SHA256:ECDHE-ECDSA-AES128-SHA256:ECDHE-RSA-AES128-SHA:ECDHE-ECDSA-AES128-SHA:"
    "ECDHE-RSA-AES256-SHA384:ECDHE-ECDSA-AES256-SHA384:ECDHE-RSA-AES256-SHA:ECDHE-ECDSA-AES256-SHA:"
    "DHE-RSA-AES128-SHA256:DHE-RSA-AES128-SHA:DHE-DSS-AES128-SHA256:DHE-RSA-AES256-SHA256:DHE-DSS-AES256-SHA:"
    "DHE-RSA-AES256-SHA:AES128-GCM-SHA256:AES256-GCM-SHA384:AES128:AES256:HIGH:!SSLv2:!aNULL:!eNULL:!EXPORT:!DES:!MD5:"
    "!RC4:!ADH";

// Null for a number that is none of the constants. The results are the library's and are never freed.
const EVP_MD* kiv_openssl_md_from_algo(int64_t algo);
const EVP_CIPHER* kiv_openssl_cipher_from_algo(int64_t algo);

// The path of the configuration file that applies when a script names none.
const char* kiv_openssl_default_conf();

// Moves the codes in the library's error queue to the ring that openssl_error_string() reads. Every script function
// does this when it returns; do it earlier where a stale code would mislead the library or script code may run.
void kiv_openssl_save_errors();

// The certificate's digest as a new string, raw or in hexadecimal; null after a warning.
vorn_string* kiv_openssl_cert_fingerprint(const X509* cert, const char* digest_name, bool raw);

namespace kiv_openssl {

// What a cipher may write beyond the length of its input. Those that wrap keys add more than their block.
inline constexpr size_t CIPHER_OVERHEAD = 2 * EVP_MAX_BLOCK_LENGTH;

// Saves the errors and warns. Gives false, for `return fail(…)`.
bool fail(const char* format, ...) VORN_PRINTF(1, 2);

// The library counts bytes in an int. False after the warning "NAME is too long".
bool fits_int(std::string_view bytes, const char* name);

// A script's integer for the library; one out of range must not turn into another that has a meaning.
inline int nearest_int(int64_t number) { return static_cast<int>(std::clamp<int64_t>(number, INT_MIN, INT_MAX)); }

inline const unsigned char* bytes_of(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
inline std::string_view text_of(const unsigned char* bytes, size_t length) {
    return {reinterpret_cast<const char*>(bytes), length};
}
inline std::string_view text_of(const ASN1_STRING* string) {
    return text_of(ASN1_STRING_get0_data(string), ASN1_STRING_length(string));
}

// Where the library or a reader goes by the first NUL, a text with one in it could pass for a shorter one.
inline bool has_nul(std::string_view text) { return text.find('\0') != text.npos; }

// Fills in the digest, of EVP_MAX_MD_SIZE bytes at most, and its length.
bool make_digest(std::string_view data, const EVP_MD* method, unsigned char* digest, unsigned* length);
// A new string with the digest, raw or in hexadecimal.
vorn_string* digest_string(const unsigned char* digest, size_t length, bool raw);

// Gives a script's variable, which was passed by reference, a copy of the bytes.
void assign(vval* variable, std::string_view bytes);

} // namespace kiv_openssl
