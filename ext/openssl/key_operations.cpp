// What key pairs do to data: signatures, envelopes, raw RSA, and agreeing on a secret.
#include "openssl_functions.h"
#include "script_values.h"

namespace kiv_openssl {
namespace {

// Fits both fn_seal and fn_open, as the IV is the sixth argument of each.
constexpr char NEEDS_IV[] = "Cipher algorithm requires an IV to be supplied as a sixth parameter";

// The most bytes that a signature or an encryption with this key has.
size_t result_size(const EVP_PKEY* key) { return std::max(EVP_PKEY_size(key), 0); }

// The digest of an argument, which may be missing; null after a warning.
const EVP_MD* signature_digest(const vval* method) {
    // A missing argument means SHA-1, a number one of the module's own constants, and a string a
    // name that OpenSSL knows. An argument of any other type ends in the warning below.
    const EVP_MD* digest = !method               ? EVP_sha1()
                           : method->is_long()   ? kiv_openssl_md_from_algo(method->num)
                           : method->is_string() ? EVP_get_digestbyname(method->str->bytes)
                                                 : nullptr;
    if (!digest) fail("Unknown signature algorithm.");
    return digest;
}

// The half that signing and verifying share: the context comes back with all the data hashed,
// ready for EVP_SignFinal or EVP_VerifyFinal.
EVP_MD_CTX* digest_of(std::string_view data, const EVP_MD* digest) {
    EVP_MD_CTX* context = own<EVP_MD_CTX_free>(EVP_MD_CTX_new());
    return context && EVP_DigestInit(context, digest) && EVP_DigestUpdate(context, data.data(), data.size()) ? context
                                                                                                             : nullptr;
}

// Null after a warning.
const EVP_CIPHER* envelope_cipher(std::string_view name) {
    // Only the pointer reaches the library, so the name must end in a zero byte; the length of the
    // view is not used.
    const EVP_CIPHER* cipher = EVP_get_cipherbyname(name.data());
    if (!cipher) fail("Unknown signature algorithm.");
    return cipher;
}

// All the data through a cipher that is set up. The result lasts as long as the scope.
std::optional<std::string_view> run_cipher(EVP_CIPHER_CTX* context, std::string_view data) {
    // Padding can make the output longer than the input. With blocks of 16 bytes, 20 bytes of data
    // give 16 from the update and 16 more from the final call, 32 in all.
    unsigned char* out = scratch(data.size() + CIPHER_OVERHEAD);
    int head, tail;
    if (!EVP_CipherUpdate(context, out, &head, bytes_of(data), static_cast<int>(data.size())) ||
        !EVP_CipherFinal_ex(context, out + head, &tail))
        return std::nullopt;
    // Starting from a size_t keeps the sum from overflowing an int when the data is close to the
    // largest size allowed.
    return text_of(out, size_t{0} + head + tail);
}

// The three lists that EVP_SealInit takes, with an entry for each recipient.
struct recipients {
    int count = 0;
    EVP_PKEY** keys;
    unsigned char** envelopes;
    int* lengths;

    template <class T> static T* list_of(size_t size) { return reinterpret_cast<T*>(scratch(size * sizeof(T))); }

    bool read(const vorn_array* values) {
        size_t size = vorn_hash_num_elements(values);
        keys = list_of<EVP_PKEY*>(size);
        envelopes = list_of<unsigned char*>(size);
        lengths = list_of<int>(size);
        // count grows only after a key has been read, so it is both the next free index and the
        // number of complete entries. The warning adds 1 because it counts members from 1.
        for (vorn_hash_bucket& value : vorn_each(values)) {
            EVP_PKEY* key = public_key_from(&value.val);
            if (!key) return fail("not a public key (%dth member of pubkeys)", count + 1);
            keys[count] = key;
            // The encrypted secret is as long as the RSA modulus, such as 256 bytes for a key of
            // 2048 bits.
            envelopes[count++] = scratch(result_size(key));
        }
        // The library would take SM2 keys too, and write more than their size.
        return std::all_of(keys, keys + count, [](EVP_PKEY* key) { return EVP_PKEY_base_id(key) == EVP_PKEY_RSA; });
    }
};

// What sets the four raw RSA functions apart. Their library calls share one signature, which lets
// run_rsa do the rest for all of them.
struct rsa_operation {
    int (*run)(int length, const unsigned char* from, unsigned char* to, RSA* rsa, int padding);
    EVP_PKEY* (*key_from)(const vval* value);
    const char* bad_key;
    bool encrypts;
};

void run_rsa(vorn_execute_data* frame, vval* return_value, const rsa_operation& operation) {
    std::string_view data;
    vval *variable, *key_value;
    int64_t padding = RSA_PKCS1_PADDING;
    if (!read_args(frame, data, by_ref(variable), key_value, OPTIONAL, padding)) return;
    // Set before anything can fail, so each early return below leaves the script with false. The
    // variable is written only at the end and keeps its old value after a failure.
    return_value->set_false();
    EVP_PKEY* key = operation.key_from(key_value);
    if (!key) return kiv_warn("%s", operation.bad_key);
    if (!fits_int(data, "data")) return;
    if (EVP_PKEY_base_id(key) != EVP_PKEY_RSA) return kiv_warn("key type not supported in this KIV build!");
    RSA* rsa = own<RSA_free>(EVP_PKEY_get1_RSA(key));
    if (!rsa) return;

    // Large enough both ways: a decrypted text is never longer than the modulus.
    unsigned char* out = scratch(RSA_size(rsa));
    int length = operation.run(static_cast<int>(data.size()), bytes_of(data), out, rsa, nearest_int(padding));
    // Encryption always fills the whole modulus, 256 bytes for 2048 bits, so another length is a
    // failure. Decryption may give fewer bytes, and even 0 is a valid result; only a negative
    // length is an error there.
    if (length < 0 || (operation.encrypts && length != RSA_size(rsa))) return;
    assign(variable, text_of(out, length));
    return_value->set_true();
}

} // namespace

void fn_sign(vorn_execute_data* frame, vval* return_value) {
    std::string_view data;
    vval *variable, *key_value, *method = nullptr;
    if (!read_args(frame, data, by_ref(variable), key_value, OPTIONAL, method)) return;
    return_value->set_false();
    EVP_PKEY* key = private_key_from(key_value);
    if (!key) return kiv_warn("supplied key param cannot be coerced into a private key");
    const EVP_MD* digest = signature_digest(method);
    // The && chain in this style keeps the first null going, so one test is enough for both steps.
    EVP_MD_CTX* context = digest ? digest_of(data, digest) : nullptr;
    if (!context) return;
    unsigned char* signature = scratch(result_size(key));
    unsigned length;
    // The buffer has the greatest possible size, while length gets the real one. An ECDSA
    // signature on a 256-bit curve has room for 72 bytes but is often 70 or 71 long.
    if (!EVP_SignFinal(context, signature, &length, key)) return;
    assign(variable, text_of(signature, length));
    return_value->set_true();
}

// There are four outcomes: 1 for a signature that matches, 0 for one that doesn't, -1 for an error
// in the library, and false when the arguments can't be used. A caller must keep these apart.
void fn_verify(vorn_execute_data* frame, vval* return_value) {
    std::string_view data, signature;
    vval *key_value, *method = nullptr;
    if (!read_args(frame, data, signature, key_value, OPTIONAL, method)) return;
    return_value->set_false();
    // The library takes this length as an unsigned int, and the cast further down would cut a
    // longer one short.
    if (signature.size() > UINT_MAX) return kiv_warn("signature is too long");
    const EVP_MD* digest = signature_digest(method);
    if (!digest) return;
    EVP_PKEY* key = public_key_from(key_value);
    if (!key) return kiv_warn("supplied key param cannot be coerced into a public key");
    EVP_MD_CTX* context = digest_of(data, digest);
    int verdict =
        context ? EVP_VerifyFinal(context, bytes_of(signature), static_cast<unsigned>(signature.size()), key) : 0;
    // Every negative verdict is reported as -1, so a -2 becomes -1 while 0 and 1 pass unchanged.
    return_value->set_long(std::max(verdict, -1));
}

void fn_seal(vorn_execute_data* frame, vval* return_value) {
    std::string_view data, method = "rc4";
    vval *sealed_variable, *envelopes_variable, *iv_variable = nullptr;
    vorn_array* key_values;
    if (!read_args(frame, data, by_ref(sealed_variable), by_ref(envelopes_variable), key_values, OPTIONAL, method,
                   by_ref(iv_variable)))
        return;
    return_value->set_false();
    // With no recipient there would be nobody who could open the result.
    if (vorn_hash_num_elements(key_values) == 0)
        return kiv_warn("Fourth argument to openssl_seal() must be a non-empty array");
    const EVP_CIPHER* cipher = fits_int(data, "data") ? envelope_cipher(method) : nullptr;
    if (!cipher) return;
    int iv_length = EVP_CIPHER_iv_length(cipher);
    // EVP_SealInit picks a random IV that the recipients need for opening. Without a variable to
    // hand it back in, it would be lost.
    if (iv_length > 0 && !iv_variable) return kiv_warn(NEEDS_IV);
    if (int mode = EVP_CIPHER_get_mode(cipher);
        mode == EVP_CIPH_GCM_MODE || mode == EVP_CIPH_CCM_MODE || mode == EVP_CIPH_OCB_MODE)
        return kiv_warn("An envelope has no place for the tag of an AEAD mode, and could never be opened");
    recipients to;
    if (!to.read(hold_elements(key_values))) return;

    EVP_CIPHER_CTX* context = own<EVP_CIPHER_CTX_free>(EVP_CIPHER_CTX_new());
    unsigned char iv[EVP_MAX_IV_LENGTH];
    // Makes one random secret for the data and encrypts it once for each key. That is why the data
    // itself goes through the cipher only once, however many recipients there are.
    if (!context || EVP_SealInit(context, cipher, to.envelopes, to.lengths, iv, to.keys, to.count) <= 0) return;
    auto sealed = run_cipher(context, data);
    if (!sealed) return;
    return_value->set_long(static_cast<int64_t>(sealed->size()));
    // Empty data under a stream cipher such as RC4 seals to nothing. The script then gets 0, and
    // none of its variables are changed.
    if (sealed->empty()) return;

    assign(sealed_variable, *sealed);
    vval envelopes;
    array_init(&envelopes);
    // Envelopes are appended in the order in which the keys were read, numbered from 0. Names or
    // gaps among the keys of the script's array don't carry over.
    for (int i = 0; i < to.count; i++)
        add_next_index_str(&envelopes, vorn_string_init(text_of(to.envelopes[i], to.lengths[i])));
    vval_replace(envelopes_variable, &envelopes);
    if (iv_variable) assign(iv_variable, text_of(iv, iv_length));
}

// Undoes fn_seal for one recipient, who needs the envelope made for their own key, the same cipher
// and, if the cipher has one, the IV that was handed back.
void fn_open(vorn_execute_data* frame, vval* return_value) {
    std::string_view data, envelope, method = "rc4", iv;
    vval *variable, *key_value;
    if (!read_args(frame, data, by_ref(variable), envelope, key_value, OPTIONAL, method, iv)) return;
    return_value->set_false();
    EVP_PKEY* key = private_key_from(key_value);
    if (!key) return kiv_warn("unable to coerce parameter 4 into a private key");
    const EVP_CIPHER* cipher = fits_int(envelope, "ekey") && fits_int(data, "data") ? envelope_cipher(method) : nullptr;
    if (!cipher) return;
    size_t iv_length = EVP_CIPHER_iv_length(cipher);
    // A view that was never set has a null pointer, which tells an omitted IV from one of the
    // wrong length; the next line deals with the latter.
    if (iv_length > 0 && !iv.data()) return kiv_warn(NEEDS_IV);
    // The library gets only a pointer to the IV and reads as many bytes as the cipher wants, so a
    // shorter string would be read past its end.
    if (iv_length > 0 && iv.size() != iv_length) return kiv_warn("IV length is invalid");

    EVP_CIPHER_CTX* context = own<EVP_CIPHER_CTX_free>(EVP_CIPHER_CTX_new());
    if (!context || !EVP_OpenInit(context, cipher, bytes_of(envelope), static_cast<int>(envelope.size()),
                                  iv_length > 0 ? bytes_of(iv) : nullptr, key))
        return;
    auto opened = run_cipher(context, data);
    // The final step fails on bad padding, for instance, and the variable then keeps its old
    // value.
    if (!opened) return;
    assign(variable, *opened);
    return_value->set_true();
}

// What the private key encrypts, fn_public_decrypt recovers with the public one. No digest is
// involved: the data goes in as it is and, with the default padding, must be at least 11 bytes
// shorter than the modulus.
void fn_private_encrypt(vorn_execute_data* frame, vval* return_value) {
    run_rsa(frame, return_value, {RSA_private_encrypt, private_key_from, "key param is not a valid private key", true});
}
void fn_private_decrypt(vorn_execute_data* frame, vval* return_value) {
    run_rsa(frame, return_value,
            {RSA_private_decrypt, private_key_from, "key parameter is not a valid private key", false});
}
// The counterpart is fn_private_decrypt. The default padding is random, so the same data encrypts
// differently each time.
void fn_public_encrypt(vorn_execute_data* frame, vval* return_value) {
    run_rsa(frame, return_value,
            {RSA_public_encrypt, public_key_from, "key parameter is not a valid public key", true});
}
void fn_public_decrypt(vorn_execute_data* frame, vval* return_value) {
    run_rsa(frame, return_value,
            {RSA_public_decrypt, public_key_from, "key parameter is not a valid public key", false});
}

void fn_dh_compute_key(vorn_execute_data* frame, vval* return_value) {
    std::string_view peer_bytes;
    EVP_PKEY* key;
    if (!read_args(frame, peer_bytes,
                   of_resource(key, kiv_openssl_key_resource_type, KIV_OPENSSL_KEY_NAME, return_value)))
        return;
    return_value->set_false();
    // Any other type of key leaves dh null and ends in false without a warning. The get1 call adds
    // a reference, which the scope gives back.
    DH* dh = EVP_PKEY_base_id(key) == EVP_PKEY_DH ? own<DH_free>(EVP_PKEY_get1_DH(key)) : nullptr;
    if (!dh || !fits_int(peer_bytes, "pub_key")) return;
    BIGNUM* peer = own<BN_free>(BN_bin2bn(bytes_of(peer_bytes), static_cast<int>(peer_bytes.size()), nullptr));
    unsigned char* secret = scratch(DH_size(dh));
    int length = peer ? DH_compute_key(secret, peer, dh) : -1;
    // DH_compute_key returns -1 on failure. It also drops leading zero bytes, so with a prime of
    // 2048 bits the secret is now and then shorter than 256 bytes.
    if (length > 0) return_value->set_string(vorn_string_init(text_of(secret, length)));
}

void fn_pkey_derive(vorn_execute_data* frame, vval* return_value) {
    vval *peer_value, *key_value;
    int64_t wanted = 0;
    if (!read_args(frame, peer_value, key_value, OPTIONAL, wanted)) return;
    return_value->set_false();
    // Only a warning: the derivation goes on and gives the whole secret, as it does for 0.
    if (wanted < 0) kiv_warn("keylen < 0, assuming NULL");
    EVP_PKEY* key = private_key_from(key_value);
    EVP_PKEY* peer = key ? public_key_from(peer_value) : nullptr;
    EVP_PKEY_CTX* context = peer ? own<EVP_PKEY_CTX_free>(EVP_PKEY_CTX_new(key, nullptr)) : nullptr;
    size_t length;
    if (!context || EVP_PKEY_derive_init(context) <= 0 || EVP_PKEY_derive_set_peer(context, peer) <= 0 ||
        EVP_PKEY_derive(context, nullptr, &length) <= 0)
        return;
    unsigned char* secret = scratch(length);
    if (EVP_PKEY_derive(context, secret, &length) <= 0) return;
    // Can only shorten the secret. Out of 32 bytes, a wanted length of 16 gives the first 16, and
    // 64 still gives 32.
    if (wanted > 0) length = std::min<size_t>(length, wanted);
    return_value->set_string(vorn_string_init(text_of(secret, length)));
}

} // namespace kiv_openssl
