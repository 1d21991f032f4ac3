// Signatures, hashes with and without a key, and hashes of passwords.
#include "sodium_module.h"

namespace {

// Gives scripts libsodium's signatures, keyed and plain hashes, and password hashes through the
// function table at the end. A function reads its arguments from the frame, checks sizes and
// limits, and then passes sodium_return the result's size and a lambda that has the library write
// into it. Sizes must be checked before the library call, because the library takes keys, tags and
// signatures as bare pointers and reads a fixed number of bytes. A hash built in pieces keeps its
// state in the script's variable from init through update to final. The two password schemes share
// templates that read their limits from constant objects.
constexpr sodium_size signing_key = {64, "secret key size should be SODIUM_CRYPTO_SIGN_SECRETKEYBYTES bytes"};
constexpr sodium_size verifying_key = {32, "public key size should be SODIUM_CRYPTO_SIGN_PUBLICKEYBYTES bytes"};
constexpr sodium_size signature_size = {64, "signature size should be SODIUM_CRYPTO_SIGN_BYTES bytes"};

// One body serves both forms, as crypto_sign and crypto_sign_detached take the same arguments.
// With the message, the result is the signature followed by the text, so 5 bytes of text give 64 +
// 5 = 69 bytes; detached, it is 64 bytes whatever the text. The null pointer declines the
// library's report of a length that is already known here.
template <bool with_message> void fn_sign(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *key;
    if (!sodium_args(frame, text, key) || !signing_key.fits(key)) return;
    auto sign = [=](auto out) {
        return (with_message ? crypto_sign : crypto_sign_detached)(out, nullptr, bytes_of(text), text->len,
                                                                   bytes_of(key));
    };
    if (with_message) sodium_return(return_value, signature_size.bytes + text->len, sign);
    else sodium_return(return_value, signature_size.bytes, sign, "signature creation failed");
}

void fn_sign_open(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *key;
    if (!sodium_args(frame, text, key) || !verifying_key.fits(key)) return;
    // This must come before the subtraction below, which is unsigned and would wrap to a huge
    // size. A text of 63 bytes returns false here; one of 64 goes on with room for an empty
    // message.
    if (text->len < signature_size.bytes) return return_value->set_false();
    sodium_return_verified(return_value, text->len - signature_size.bytes, [=](auto out) {
        return crypto_sign_open(out, nullptr, bytes_of(text), text->len, bytes_of(key));
    });
}

void fn_verify_signature(vorn_execute_data* frame, vval* return_value) {
    vorn_string *signature, *text, *key;
    // The result is set only when all three checks pass. The library returns 0 for a valid
    // signature, hence the comparison.
    if (sodium_args(frame, signature, text, key) && signature_size.fits(signature) && verifying_key.fits(key))
        return_value->set_bool(
            crypto_sign_verify_detached(bytes_of(signature), bytes_of(text), text->len, bytes_of(key)) == 0);
}

// Pairs a library function with the sizes it expects. The pointer takes its type from crypto_auth,
// and crypto_shorthash fits it because it has the same parameters.
struct keyed_hash {
    decltype(crypto_auth)* run;
    sodium_size result, key;
};
constexpr keyed_hash auth = {crypto_auth,
                             {32, "authentication tag must be SODIUM_CRYPTO_AUTH_BYTES bytes"},
                             {32, "key must be SODIUM_CRYPTO_AUTH_KEYBYTES bytes"}};
// The result size carries no message because it is only used to size the output. The one for auth
// has a message, since fn_auth_verify also checks a tag from the script against it.
constexpr keyed_hash short_hash = {
    crypto_shorthash, {8}, {16, "key size should be SODIUM_CRYPTO_SHORTHASH_KEYBYTES bytes"}};

// The kind is a template argument, so the lambda can use it without capturing it, and each kind
// gets its own function for the table.
template <const keyed_hash& kind> void fn_keyed_hash(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *key;
    if (!sodium_args(frame, text, key) || !kind.key.fits(key)) return;
    sodium_return(return_value, kind.result.bytes,
                  [=](auto out) { return kind.run(out, bytes_of(text), text->len, bytes_of(key)); });
}

void fn_auth_verify(vorn_execute_data* frame, vval* return_value) {
    vorn_string *tag, *text, *key;
    // The key is checked before the tag, so a call with both sizes wrong fails on the key.
    if (sodium_args(frame, tag, text, key) && auth.key.fits(key) && auth.result.fits(tag))
        return_value->set_bool(crypto_auth_verify(bytes_of(tag), bytes_of(text), text->len, bytes_of(key)) == 0);
}

// Both ends are allowed: 16 and 64 pass, 15 and 65 do not. The check is made on the signed number,
// so a negative length is refused before it can turn into a large unsigned size.
bool is_hash_length(int64_t length) {
    return sodium_require(length >= 16 && length <= 64, "unsupported output length");
}
// An empty key is accepted and means a hash without a key. Otherwise the length must be from 16 to
// 64 bytes, so a key of 1 to 15 bytes is refused and not taken as absent.
bool is_hash_key(const vorn_string* key) {
    return sodium_require(!key->len || (key->len >= 16 && key->len <= 64), "unsupported key length");
}

void fn_hash(vorn_execute_data* frame, vval* return_value) {
    // The key and the length start with defaults because they follow OPTIONAL and a script may
    // leave them out.
    vorn_string *text, *key = vorn_empty_string;
    int64_t length = crypto_generichash_BYTES;
    if (!sodium_args(frame, text, OPTIONAL, key, length) || !is_hash_length(length) || !is_hash_key(key)) return;
    sodium_return(return_value, length, [=](auto out) {
        return crypto_generichash(out, length, bytes_of(text), text->len, bytes_of(key), key->len);
    });
}

// The script keeps a hash's state in a string, but the library wants it aligned. So the step works on a copy.
template <class Step> int with_hash_state(unsigned char* stored, Step step) {
    // The changed copy goes back only if the step returns 0, so a failed step leaves the script's
    // state as it was. The local copy holds hash state that may depend on a key, so it is wiped on
    // success and failure alike.
    crypto_generichash_state state;
    std::memcpy(&state, stored, sizeof state);
    int result = step(&state);
    if (result == 0) std::memcpy(stored, &state, sizeof state);
    sodium_memzero(&state, sizeof state);
    return result;
}

// The library trusts a state's count of buffered bytes, which a script can make up.
unsigned char* hash_state_in(vval* variable) {
    // These numbers follow the library's internal layout of the state and must change with it. The
    // count is copied out with memcpy because its place in the string need not be aligned for a
    // size_t. A count of 256 passes and 257 gives null, on which the callers stop before the
    // library sees the state.
    constexpr size_t count_offset = 352, buffer_size = 256;
    unsigned char* stored = sodium_state_in(variable, sizeof(crypto_generichash_state));
    if (!stored) return nullptr;
    size_t buffered;
    std::memcpy(&buffered, stored + count_offset, sizeof buffered);
    return sodium_require(buffered <= buffer_size, "incorrect state length") ? stored : nullptr;
}

void fn_hash_init(vorn_execute_data* frame, vval* return_value) {
    vorn_string* key = vorn_empty_string;
    int64_t length = crypto_generichash_BYTES;
    if (!sodium_args(frame, OPTIONAL, key, length) || !is_hash_length(length) || !is_hash_key(key)) return;
    sodium_return(return_value, sizeof(crypto_generichash_state), [=](unsigned char* stored) {
        // with_hash_state copies the stored bytes before it runs the step, so they are given a
        // value first. The init step then fills the copy, which is written back into the new
        // string.
        std::memset(stored, 0, sizeof(crypto_generichash_state));
        return with_hash_state(
            stored, [=](auto state) { return crypto_generichash_init(state, bytes_of(key), key->len, length); });
    });
}

void fn_hash_update(vorn_execute_data* frame, vval* return_value) {
    vval* variable;
    vorn_string* text;
    // The variable is taken by reference because the state is changed in place and the next call
    // must find it there.
    if (!sodium_args(frame, by_ref(variable), text)) return;
    unsigned char* stored = hash_state_in(variable);
    auto update = [=](auto state) { return crypto_generichash_update(state, bytes_of(text), text->len); };
    // A null state ends the test before with_hash_state could read through it. True is returned
    // only after the library has taken the text and the new state has been stored.
    if (stored && sodium_succeeded(with_hash_state(stored, update))) return_value->set_true();
}

void fn_hash_final(vorn_execute_data* frame, vval* return_value) {
    vval* variable;
    int64_t length = crypto_generichash_BYTES;
    if (!sodium_args(frame, by_ref(variable), OPTIONAL, length)) return;
    unsigned char* stored = hash_state_in(variable);
    // The state is checked before the length, so a bad state is what fails when both are wrong.
    if (!stored || !is_hash_length(length)) return;
    sodium_return(return_value, length, [=](auto out) {
        return with_hash_state(stored, [=](auto state) { return crypto_generichash_final(state, out, length); });
    });
    // A string as the return value is the sign that the hash was made. If it was not, the variable
    // keeps its state.
    if (!return_value->is_string()) return;
    // The finished state was copied back into the string, so it is wiped here. This has to come
    // before convert_to_null, after which the pointer may no longer be valid.
    sodium_memzero(stored, sizeof(crypto_generichash_state));
    convert_to_null(variable);
}

// How much work and memory a password's hash is to cost.
struct cost {
    // Both are signed, so a negative number from a script can be seen and refused by is_positive
    // before the library takes it as unsigned.
    int64_t operations, memory;

    bool is_positive() const {
        return sodium_require(operations > 0, "ops limit must be greater than 0") &&
               sodium_require(memory > 0, "memory limit must be greater than 0");
    }
};

// Holds what differs between the password hashes, so that making and checking a text can be
// written once. The function pointers have the shape shared by the library's argon and scrypt
// calls.
struct password_scheme {
    int (*make_text)(char* text, const char* password, unsigned long long length, unsigned long long operations,
                     size_t memory);
    int (*verify)(const char* text, const char* password, unsigned long long length);
    // The length of the longest text without its closing zero. The library writes that zero too,
    // so the buffer given to make_text needs one byte beyond this length.
    size_t text_room;
    // True if a text has exactly text_room characters, which lets fn_verify_password refuse other
    // lengths at once. Argon leaves it out, so it is false there.
    bool text_fills_room;
    size_t longest_password;
    sodium_size salt;
    cost least;
    const char* too_little_memory;

    bool takes(const vorn_string* password) const {
        return sodium_require(password->len <= longest_password, "unsupported password length");
    }
    // Call is_positive first. Argon's least number of operations is 1, so after that check only
    // scrypt can fail the first test, which is why its message can name scrypt. The memory message
    // comes from the scheme.
    bool takes(cost given) const {
        return sodium_require(given.operations >= least.operations,
                              "number of operations for the scrypt function is too low") &&
               sodium_require(given.memory >= least.memory, too_little_memory);
    }
};

// Memory is counted in bytes: 8192 is accepted and 8191 is not. The password limit is one below
// the largest 32-bit number.
constexpr password_scheme argon = {
    .make_text = crypto_pwhash_str,
    .verify = crypto_pwhash_str_verify,
    .text_room = crypto_pwhash_STRBYTES - 1,
    .longest_password = UINT32_MAX - 1,
    .salt = {16, "salt should be SODIUM_CRYPTO_PWHASH_SALTBYTES bytes"},
    .least = {1, 8192},
    .too_little_memory = "maximum memory for the password hashing function is too low",
};
// With SIZE_MAX as the limit no password is too long, so fn_scrypt can leave out that check. The
// least memory is 16777216 bytes, or 16 MiB.
constexpr password_scheme scrypt = {
    .make_text = crypto_pwhash_scryptsalsa208sha256_str,
    .verify = crypto_pwhash_scryptsalsa208sha256_str_verify,
    .text_room = crypto_pwhash_scryptsalsa208sha256_STRBYTES - 1,
    .text_fills_room = true,
    .longest_password = SIZE_MAX,
    .salt = {32, "salt should be SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_SALTBYTES bytes"},
    .least = {524288, 16777216},
    .too_little_memory = "maximum memory for the scrypt function is too low",
};

bool is_key_length(int64_t length, int64_t longest) {
    return sodium_require(length > 0 && length <= longest, "hash length must be greater than 0");
}

// Only warns; the callers carry on and hash or check the empty password.
void warn_if_empty(const vorn_string* password) {
    if (!password->len) vorn_error(E_WARNING, "empty password");
}

void fn_argon(vorn_execute_data* frame, vval* return_value) {
    int64_t length, algorithm = crypto_pwhash_ALG_ARGON2ID13;
    vorn_string *password, *salt;
    cost limits;
    if (!sodium_args(frame, length, password, salt, limits.operations, limits.memory, OPTIONAL, algorithm) ||
        !is_key_length(length, UINT32_MAX - 1) || !argon.takes(password) || !limits.is_positive() ||
        !sodium_require(algorithm == crypto_pwhash_ALG_ARGON2I13 || algorithm == crypto_pwhash_ALG_ARGON2ID13,
                        "unsupported password hashing algorithm"))
        return;
    // The order of the checks decides what a script sees: an empty password is warned about after
    // the length and cost have passed as positive, but before the salt's size and the scheme's
    // lower limits are checked.
    warn_if_empty(password);
    if (!argon.salt.fits(salt) || !argon.takes(limits)) return;
    sodium_return(return_value, length, [=](auto out) {
        // The cast to int loses nothing, since the algorithm was checked above to be one of two
        // library constants.
        return crypto_pwhash(out, length, password->bytes, password->len, bytes_of(salt), limits.operations,
                             limits.memory, static_cast<int>(algorithm));
    });
}

void fn_scrypt(vorn_execute_data* frame, vval* return_value) {
    int64_t length;
    vorn_string *password, *salt;
    cost limits;
    if (!sodium_args(frame, length, password, salt, limits.operations, limits.memory) ||
        !is_key_length(length, crypto_pwhash_scryptsalsa208sha256_BYTES_MAX) || !limits.is_positive())
        return;
    warn_if_empty(password);
    if (!scrypt.salt.fits(salt) || !scrypt.takes(limits)) return;
    sodium_return(return_value, length, [=](auto out) {
        return crypto_pwhash_scryptsalsa208sha256(out, length, password->bytes, password->len, bytes_of(salt),
                                                  limits.operations, limits.memory);
    });
}

// Takes no salt, because the library picks a random one and writes it into the text together with
// the costs. That is why fn_verify_password needs only the text and the password.
template <const password_scheme& scheme> void fn_password_text(vorn_execute_data* frame, vval* return_value) {
    vorn_string* password;
    cost limits;
    if (!sodium_args(frame, password, limits.operations, limits.memory) || !limits.is_positive() ||
        !scheme.takes(password))
        return;
    warn_if_empty(password);
    if (!scheme.takes(limits)) return;
    sodium_return(return_value, scheme.text_room, [=](auto out) {
        return scheme.make_text(reinterpret_cast<char*>(out), password->bytes, password->len, limits.operations,
                                limits.memory);
    });
    // The result was made with room for the longest text, so the unused end is cut off at the
    // first zero. An argon text of 97 characters, for instance, must not keep the rest of its
    // room. After a failure there is no string to measure.
    if (return_value->is_string()) sodium_cut(return_value, std::strlen(return_value->str->bytes));
}

template <const password_scheme& scheme> void fn_verify_password(vorn_execute_data* frame, vval* return_value) {
    vorn_string *hash, *password;
    if (!sodium_args(frame, hash, password) || !scheme.takes(password)) return;
    warn_if_empty(password);
    // False is set first so that the early return for a wrong size gives false along with its
    // warning.
    return_value->set_false();
    if (scheme.text_fills_room && hash->len != scheme.text_room)
        return vorn_error(E_WARNING, "wrong size for the hashed password");
    return_value->set_bool(scheme.verify(hash->bytes, password->bytes, password->len) == 0);
}

void fn_needs_rehash(vorn_execute_data* frame, vval* return_value) {
    vorn_string* hash;
    cost limits;
    // Failed argument reading also goes through sodium_require, which adds the message about the
    // string. The library returns 0 if the text matches the costs, 1 if it does not and -1 if it
    // cannot read the text, so an unreadable text also answers true.
    if (sodium_require(sodium_args(frame, hash, limits.operations, limits.memory), "a KIV string is required"))
        return_value->set_bool(crypto_pwhash_str_needs_rehash(hash->bytes, limits.operations, limits.memory) != 0);
}

} // namespace

// The signatures must agree with the sodium_args calls: the same order, an equals sign for what
// follows OPTIONAL, and an ampersand where by_ref is used.
const vorn_function_entry kiv_sodium_hashes[] = {
    function<"sodium_crypto_sign($message, $secret_key)">(fn_sign<true>),
    function<"sodium_crypto_sign_open($signed_message, $public_key)">(fn_sign_open),
    function<"sodium_crypto_sign_detached($message, $secret_key)">(fn_sign<false>),
    function<"sodium_crypto_sign_verify_detached($signature, $message, $public_key)">(fn_verify_signature),
    function<"sodium_crypto_auth($message, $key)">(fn_keyed_hash<auth>),
    function<"sodium_crypto_auth_verify($tag, $message, $key)">(fn_auth_verify),
    function<"sodium_crypto_shorthash($message, $key)">(fn_keyed_hash<short_hash>),
    function<"sodium_crypto_generichash($message, $key=, $length=)">(fn_hash),
    function<"sodium_crypto_generichash_init($key=, $length=)">(fn_hash_init),
    function<"sodium_crypto_generichash_update(&$state, $message)">(fn_hash_update),
    function<"sodium_crypto_generichash_final(&$state, $length=)">(fn_hash_final),
    function<"sodium_crypto_pwhash($length, $password, $salt, $opslimit, $memlimit, $algorithm=)">(fn_argon),
    function<"sodium_crypto_pwhash_str($password, $opslimit, $memlimit)">(fn_password_text<argon>),
    function<"sodium_crypto_pwhash_str_verify($hash, $password)">(fn_verify_password<argon>),
    function<"sodium_crypto_pwhash_str_needs_rehash($hash, $opslimit, $memlimit)">(fn_needs_rehash),
    function<"sodium_crypto_pwhash_scryptsalsa208sha256($length, $password, $salt, $opslimit, $memlimit)">(fn_scrypt),
    function<"sodium_crypto_pwhash_scryptsalsa208sha256_str($password, $opslimit, $memlimit)">(
        fn_password_text<scrypt>),
    function<"sodium_crypto_pwhash_scryptsalsa208sha256_str_verify($hash, $password)">(fn_verify_password<scrypt>),
    function_table_end,
};
