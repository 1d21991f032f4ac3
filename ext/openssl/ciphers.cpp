// Symmetric encryption, digests, derived keys and random bytes, and the names of what the library has.
#include <openssl/ec.h>
#include <openssl/rand.h>

#include <cstring>
#include <vector>

#include "main/kiv_encodings.h"
#include "openssl_functions.h"

using std::string_view;

namespace kiv_openssl {
namespace {

constexpr char UNKNOWN_CIPHER[] = "Unknown cipher algorithm";
constexpr char UNKNOWN_DIGEST[] = "Unknown signature algorithm";

// The library knows the names of some algorithms that none of its providers has. They count as unknown.
template <auto ByName, auto NameOf, auto Fetch, auto Free> auto* algorithm_named(const char* name) {
    // The older lookup by name also resolves aliases. The algorithm's own name then goes to the
    // fetch, which succeeds only if a loaded provider implements it.
    auto* known = ByName(name);
    // A failed fetch leaves entries in the library's error queue. The mark lets them be dropped,
    // so asking for an unavailable name leaves no trace there.
    ERR_set_mark();
    auto* algorithm = own<Free>(known ? Fetch(nullptr, NameOf(known), nullptr) : nullptr);
    ERR_pop_to_mark();
    return algorithm;
}
// Kept as constants so that list_names can take them as template arguments.
constexpr auto cipher_named =
    algorithm_named<EVP_get_cipherbyname, EVP_CIPHER_get0_name, EVP_CIPHER_fetch, EVP_CIPHER_free>;
constexpr auto digest_named = algorithm_named<EVP_get_digestbyname, EVP_MD_get0_name, EVP_MD_fetch, EVP_MD_free>;

// nearest_int changes a number that an int can't hold, so the comparison tells whether it fits. If
// not, fail warns and makes the result false.
bool number_fits_int(int64_t number, const char* name) {
    return number == nearest_int(number) || fail("%s is too long", name);
}

int length_of(string_view bytes) { return nearest_int(static_cast<int64_t>(bytes.size())); }

// A copy that is cut to the size, or filled up with zeros. It lasts as long as the scope.
string_view resized(string_view bytes, size_t size) {
    // Clearing first gives the padding: 12 bytes resized to 16 end in 4 zeros, while 20 bytes keep
    // their first 16.
    unsigned char* copy = scratch(size);
    std::memset(copy, 0, size);
    std::memcpy(copy, bytes.data(), std::min(bytes.size(), size));
    return text_of(copy, size);
}

// These flags decide which calls a cipher needs and in what order. GCM sets only the first, CCM
// the first two, OCB the first and the last, and modes such as CBC none.
struct kiv_openssl_cipher_mode {
    bool is_aead;          // it makes and checks a tag
    bool is_single_run;    // it must know all lengths beforehand, and checks the tag while it takes the data
    bool needs_tag_length; // before the key, in both directions
};

kiv_openssl_cipher_mode kiv_openssl_cipher_mode_load(const EVP_CIPHER* cipher, bool has_tag_argument) {
    // What was stored without a tag stays readable: there this is a bare stream cipher.
    if (EVP_CIPHER_get_nid(cipher) == NID_chacha20_poly1305) return {.is_aead = has_tag_argument};
    // Modes other than these three get no flags, so their tag and additional data are not used.
    const int mode = EVP_CIPHER_get_mode(cipher);
    // Without its tag, what OCB has encrypted could never be decrypted.
    const bool is_ccm = mode == EVP_CIPH_CCM_MODE, is_ocb = mode == EVP_CIPH_OCB_MODE;
    return {mode == EVP_CIPH_GCM_MODE || is_ccm || is_ocb, is_ccm, is_ocb};
}

// One encryption or decryption.
struct cipher_run {
    bool encrypts;
    string_view method, password;
    int64_t options = 0;
    string_view iv = "", aad = "";
    string_view expected_tag; // when decrypting
    int64_t tag_length = 16;  // when encrypting

    // find_cipher sets these three, so it must succeed before any prepare step. The scope owns the
    // cipher and the context.
    const EVP_CIPHER* cipher;
    EVP_CIPHER_CTX* context;
    kiv_openssl_cipher_mode mode;

    // The library takes lengths as int, so this comes before the conversions with length_of, which
    // could otherwise shorten a length unnoticed.
    bool lengths_fit(string_view data) const {
        return fits_int(data, "data") && fits_int(password, "password") && fits_int(aad, "aad") &&
               fits_int(expected_tag, "tag") && number_fits_int(tag_length, "tag_len");
    }
    // The argument matters only for ChaCha20-Poly1305, which runs with or without a tag.
    bool find_cipher(bool has_tag_argument) {
        if (!(cipher = cipher_named(method.data()))) return fail(UNKNOWN_CIPHER);
        mode = kiv_openssl_cipher_mode_load(cipher, has_tag_argument);
        context = own<EVP_CIPHER_CTX_free>(EVP_CIPHER_CTX_new());
        return context || fail("Failed to create cipher context");
    }
    // The cast is needed because one library call both sets and gets: hand_out_tag passes a buffer
    // here that the cipher writes to.
    bool control(int code, int length, const void* bytes = nullptr) const {
        return EVP_CIPHER_CTX_ctrl(context, code, length, const_cast<void*>(bytes)) == 1;
    }
};

// Runs between the two initializations: the context must know its cipher, but the IV must not be
// loaded yet. An AEAD cipher is told the IV's length; for the others the IV is made to fit.
bool prepare_iv(cipher_run* run) {
    const size_t given = run->iv.size(), required = EVP_CIPHER_get_iv_length(run->cipher);
    if (run->mode.is_aead)
        return run->control(EVP_CTRL_AEAD_SET_IVLEN, length_of(run->iv)) ||
               fail("Setting of IV length for AEAD mode failed");
    // An empty IV gets no warning here but still becomes all zeros. A cipher without an IV, as in
    // ECB mode, requires 0 bytes, so whatever was passed is cut away with a warning.
    if (given > required)
        kiv_warn("IV passed is %zd bytes long which is longer than the %zd expected by selected cipher, truncating",
                 given, required);
    else if (given && given < required)
        kiv_warn("IV passed is only %zd bytes long, cipher expects an IV of precisely %zd bytes, padding with \\0",
                 given, required);
    if (given != required) run->iv = resized(run->iv, required);
    return true;
}

bool prepare_tag(const cipher_run& run) {
    // When encrypting, CCM and OCB must know the tag's length before the key, so it goes in
    // without any bytes. GCM needs nothing here and leaves through the next test.
    if (run.encrypts && (run.mode.is_single_run || run.mode.needs_tag_length))
        return run.control(EVP_CTRL_AEAD_SET_TAG, nearest_int(run.tag_length)) ||
               fail("Setting tag length for AEAD cipher failed");
    if (run.expected_tag.empty()) return run.encrypts || !run.mode.is_aead; // some would compare no bytes, and agree
    // OCB takes the tag's bytes only at a length set earlier, so the length goes first and the
    // bytes follow in the next call.
    if (run.mode.needs_tag_length) run.control(EVP_CTRL_AEAD_SET_TAG, length_of(run.expected_tag));
    if (run.mode.is_aead)
        return run.control(EVP_CTRL_AEAD_SET_TAG, length_of(run.expected_tag), run.expected_tag.data()) ||
               fail("Setting tag for AEAD cipher decryption failed");
    // Only decryption gets this far, since expected_tag stays empty when encrypting. The tag is
    // ignored and the data is still decrypted.
    kiv_warn("The tag cannot be used because the cipher method does not support AEAD");
    return true;
}

bool prepare_key(cipher_run* run) {
    const int given = length_of(run->password), required = EVP_CIPHER_get_key_length(run->cipher);
    // A cipher whose key has a fixed length refuses a longer one, and takes its first bytes.
    if (given > required) EVP_CIPHER_CTX_set_key_length(run->context, given);
    // From here on the key is too short. By default it is filled up with zeros: 10 bytes for a
    // 32-byte key get 22. With OPENSSL_DONT_ZERO_PAD_KEY the cipher must accept the shorter
    // length, or the run fails.
    if (given >= required) return true;
    // RC4 would agree to a length of 0, and then read far beyond the key.
    if (run->options & OPENSSL_DONT_ZERO_PAD_KEY && (!given || EVP_CIPHER_CTX_set_key_length(run->context, given) <= 0))
        return fail("Key length cannot be set for the cipher method");
    // If a shorter length was set above, the added zeros do no harm: the cipher reads only that
    // many bytes.
    run->password = resized(run->password, required);
    return true;
}

// Initializes in two steps. The first call picks cipher and direction without a key, so that the
// lengths of IV, tag and key can still be set. The second passes no cipher, which keeps these
// settings, and loads key and IV.
bool kiv_openssl_cipher_init(cipher_run* run) {
    // Only encryption warns, and only for a cipher that uses an IV. AEAD ciphers are left out, as
    // prepare_iv handles their length.
    if (run->encrypts && run->iv.empty() && !run->mode.is_aead && EVP_CIPHER_get_iv_length(run->cipher) > 0)
        kiv_warn("Using an empty Initialization Vector (iv) is potentially insecure and not recommended");
    if (!EVP_CipherInit_ex(run->context, run->cipher, nullptr, nullptr, nullptr, run->encrypts) || !prepare_iv(run) ||
        !prepare_tag(*run) || !prepare_key(run) ||
        !EVP_CipherInit_ex(run->context, nullptr, nullptr, bytes_of(run->password), bytes_of(run->iv), run->encrypts))
        return false;
    // Despite its name the option adds no zeros: it turns padding off. A block mode such as CBC
    // then needs whole blocks, so 20 bytes with blocks of 16 fail at the final step.
    if (run->options & OPENSSL_ZERO_PADDING) EVP_CIPHER_CTX_set_padding(run->context, 0);
    return true;
}

// Sends all the data through the cipher and finishes it. The result is a new string, or null.
vorn_string* kiv_openssl_cipher_update(const cipher_run& run, string_view data) {
    // tail starts at 0 because the final step, which would set it, can be skipped.
    int head, tail = 0;
    // With neither input nor output, the call announces the total length. CCM needs it before the
    // additional data.
    if (run.mode.is_single_run && !EVP_CipherUpdate(run.context, nullptr, &head, nullptr, length_of(data))) {
        fail("Setting of data length failed");
        return nullptr;
    }
    // Without an output buffer the bytes are only authenticated, not encrypted. They must go in
    // before the data.
    if (run.mode.is_aead && !EVP_CipherUpdate(run.context, nullptr, &head, bytes_of(run.aad), length_of(run.aad))) {
        fail("Setting of additional application data failed");
        return nullptr;
    }
    // The extra room is for padding: in CBC with blocks of 16, an input of 16 bytes gives 32.
    vorn_string* result = vorn_string_alloc(data.size() + CIPHER_OVERHEAD);
    auto* out = reinterpret_cast<unsigned char*>(result->bytes);
    // CCM has already checked the tag during the update when decrypting, so it gets no final step.
    const bool needs_final = run.encrypts || !run.mode.is_single_run;
    // When decrypting, a wrong tag also ends here. The output is freed, so plaintext that failed
    // the check doesn't reach the script.
    if (!EVP_CipherUpdate(run.context, out, &head, bytes_of(data), length_of(data)) ||
        (needs_final && !EVP_CipherFinal_ex(run.context, out + head, &tail))) {
        vorn_string_free(result);
        return nullptr;
    }
    // The leading size_t makes the sum wider than int, in which two large lengths could overflow.
    result->len = size_t{0} + head + tail;
    result->bytes[result->len] = 0;
    return result;
}

// The variable is null when the script has passed none. False when the ciphertext would be of no use.
bool hand_out_tag(const cipher_run& run, vval* variable) {
    // Runs after kiv_openssl_cipher_update, since the tag exists only once the cipher has
    // finished. Without AEAD a passed variable becomes null with a warning, and the encryption
    // still counts.
    if (!run.mode.is_aead) {
        if (!variable) return true;
        vval nothing = vorn_null_value();
        vval_replace(variable, &nothing);
        kiv_warn("The authenticated tag cannot be provided for cipher that doesn not support AEAD");
        return true;
    }
    if (!variable) return fail("A tag should be provided when using AEAD mode");
    unsigned char tag[16];
    // The range test comes first, as it keeps the cipher from writing past the 16 bytes of the
    // buffer.
    if (run.tag_length < 1 || run.tag_length > int64_t{sizeof tag} ||
        !run.control(EVP_CTRL_AEAD_GET_TAG, nearest_int(run.tag_length), tag))
        return fail("Retrieving verification tag failed");
    assign(variable, text_of(tag, run.tag_length));
    return true;
}

// The result is a string of this length that the body fills, or false if the body fails.
template <class Fill> bool return_bytes(vval* return_value, int64_t length, Fill fill) {
    // Callers make sure that the length is positive and fits an int. On failure the string is
    // freed and the return value stays as the caller set it.
    vorn_string* bytes = vorn_string_alloc(length);
    bytes->bytes[length] = 0;
    const bool is_filled = fill(reinterpret_cast<unsigned char*>(bytes->bytes), nearest_int(length));
    if (is_filled) return_value->set_string(bytes);
    else vorn_string_free(bytes);
    return is_filled;
}

template <auto Named> void list_names(vorn_execute_data* frame, vval* return_value, int type) {
    bool with_aliases = false;
    if (!read_args(frame, OPTIONAL, with_aliases)) return;
    // The names are gathered first, since a fatal error must not leave through the library.
    using name_list = std::vector<const OBJ_NAME*>;
    // The vector belongs to the scope, so a fatal error while the array is built doesn't leak it.
    auto* names = own_new<name_list>();
    // The library calls back in order of name, so the script's list is sorted too. Names that no
    // provider implements drop out in the loop below.
    OBJ_NAME_do_all_sorted(
        type, [](const OBJ_NAME* name, void* list) { static_cast<name_list*>(list)->push_back(name); }, names);
    array_init(return_value);
    for (const OBJ_NAME* name : *names)
        if ((with_aliases || !name->alias) && Named(name->name)) add_next_index_string(return_value, name->name);
}

} // namespace

void fn_encrypt(vorn_execute_data* frame, vval* return_value) {
    cipher_run run{.encrypts = true};
    string_view data;
    vval* tag = nullptr;
    if (!read_args(frame, data, run.method, run.password, OPTIONAL, run.options, run.iv, by_ref(tag), run.aad,
                   run.tag_length))
        return;
    return_value->set_false();
    // The tag variable's pointer serves as the flag for ChaCha20-Poly1305: passing a variable asks
    // for a tag.
    if (!run.lengths_fit(data) || !run.find_cipher(tag) || !kiv_openssl_cipher_init(&run)) return;
    vorn_string* result = kiv_openssl_cipher_update(run, data);
    if (!result) return;
    // If the tag can't be handed out, the ciphertext is dropped and the script gets false.
    if (hand_out_tag(run, tag))
        return_value->set_string(run.options & OPENSSL_RAW_DATA ? vorn_string_copy(result)
                                                                : kiv_base64_encode(result->bytes, result->len));
    vorn_string_release(result);
}

void fn_decrypt(vorn_execute_data* frame, vval* return_value) {
    cipher_run run{.encrypts = false};
    string_view data;
    if (!read_args(frame, data, run.method, run.password, OPTIONAL, run.options, run.iv, run.expected_tag, run.aad))
        return;
    return_value->set_false();
    if (run.method.empty()) return kiv_warn(UNKNOWN_CIPHER);
    // The pointer, not the length, tells whether a tag was passed. An empty one still counts, and
    // prepare_tag then refuses it for an AEAD cipher.
    if (!run.lengths_fit(data) || !run.find_cipher(run.expected_tag.data())) return;
    vorn_string* decoded = nullptr;
    if (!(run.options & OPENSSL_RAW_DATA)) {
        // The lengths were checked on the encoded text. Decoding only makes it shorter, so the
        // check still holds.
        decoded = kiv_base64_decode_ex(data.data(), data.size(), false);
        if (!decoded) return kiv_warn("Failed to base64 decode the input");
        // data now points into decoded, which therefore has to live until the cipher has run.
        data = vorn_view(decoded);
    }
    if (vorn_string* result = kiv_openssl_cipher_init(&run) ? kiv_openssl_cipher_update(run, data) : nullptr)
        return_value->set_string(result);
    vorn_string_release_maybe(decoded);
}

void fn_cipher_iv_length(vorn_execute_data* frame, vval* return_value) {
    string_view method;
    if (!read_args(frame, method)) return;
    return_value->set_false();
    const EVP_CIPHER* cipher = cipher_named(method.data());
    if (!cipher) return kiv_warn(UNKNOWN_CIPHER);
    // Gives 0 for a cipher without an IV, and the default length for an AEAD cipher, such as 12
    // for GCM.
    return_value->set_long(EVP_CIPHER_get_iv_length(cipher));
}

void fn_digest(vorn_execute_data* frame, vval* return_value) {
    string_view data, method;
    bool raw = false;
    if (!read_args(frame, data, method, OPTIONAL, raw)) return;
    return_value->set_false();
    const EVP_MD* algorithm = digest_named(method.data());
    if (!algorithm) return kiv_warn(UNKNOWN_DIGEST);
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length;
    if (make_digest(data, algorithm, digest, &length)) return_value->set_string(digest_string(digest, length, raw));
}

void fn_pbkdf2(vorn_execute_data* frame, vval* return_value) {
    string_view password, salt, method;
    int64_t key_length, iterations;
    if (!read_args(frame, password, salt, key_length, iterations, OPTIONAL, method)) return;
    return_value->set_false();
    if (key_length <= 0) return;
    const EVP_MD* digest = digest_named(method.empty() ? "sha1" : method.data());
    if (!digest) return kiv_warn(UNKNOWN_DIGEST);
    // The derivation takes all of these as int, so they are checked before any output is
    // allocated.
    if (!number_fits_int(key_length, "key") || !number_fits_int(iterations, "iterations") ||
        !fits_int(password, "password") || !fits_int(salt, "salt"))
        return;
    return_bytes(return_value, key_length, [&](unsigned char* key, int length) {
        return PKCS5_PBKDF2_HMAC(password.data(), length_of(password), bytes_of(salt), length_of(salt),
                                 nearest_int(iterations), digest, length, key) == 1;
    });
}

void fn_random_pseudo_bytes(vorn_execute_data* frame, vval* return_value) {
    int64_t length;
    vval* strong = nullptr;
    if (!read_args(frame, length, OPTIONAL, by_ref(strong))) return;
    return_value->set_false();
    auto fill = [](unsigned char* bytes, int count) { return RAND_bytes(bytes, count) > 0; };
    // The range is tested first, so return_bytes gets only lengths it can handle. The flag is true
    // exactly when bytes were returned.
    vval is_strong = vorn_bool_value(length > 0 && length <= INT_MAX && return_bytes(return_value, length, fill));
    if (strong) vval_replace(strong, &is_strong);
}

void fn_get_md_methods(vorn_execute_data* frame, vval* return_value) {
    list_names<digest_named>(frame, return_value, OBJ_NAME_TYPE_MD_METH);
}

void fn_get_cipher_methods(vorn_execute_data* frame, vval* return_value) {
    list_names<cipher_named>(frame, return_value, OBJ_NAME_TYPE_CIPHER_METH);
}

void fn_get_curve_names(vorn_execute_data*, vval* return_value) {
    auto* curves = own_new<std::vector<EC_builtin_curve>>();
    // The first call, without a buffer, only gives the number of curves. The second fills the
    // vector.
    curves->resize(EC_get_builtin_curves(nullptr, 0));
    if (!EC_get_builtin_curves(curves->data(), curves->size())) return return_value->set_false();
    array_init(return_value);
    for (const EC_builtin_curve& curve : *curves)
        if (const char* name = OBJ_nid2sn(curve.nid)) add_next_index_string(return_value, name);
}

} // namespace kiv_openssl
