// Making, taking apart, converting, exchanging and deriving keys.
#include "sodium_module.h"

namespace {

// Makes random keys and key pairs, splits and joins pairs, and turns keys into other keys for
// scripts. A random key is a new string of the given length, filled in place by randombytes_buf. A
// pair travels as one string with the secret key first, and making, splitting, joining and session
// keys all depend on that order. Constant objects passed as template arguments hold the sizes and
// library calls, so one body serves boxes, signatures and key exchange. Input sizes are checked
// before any bytes are copied or given to the library, which takes keys without their lengths.
template <size_t length> void kiv_sodium_keygen(vorn_execute_data* frame, vval* return_value) {
    if (sodium_args(frame)) randombytes_buf(sodium_new_bytes(return_value, length), length);
}

// A key pair is one string: the secret key, then the public key.
struct key_pair {
    // Both library calls take the public key's place first and the secret key's second, the
    // reverse of the order in the string.
    decltype(crypto_box_keypair)* make;
    decltype(crypto_box_seed_keypair)* make_from_seed;
    // The pair's size must be the sum of the two key sizes, since the secret key's size is also
    // the offset of the public key. fn_join writes both keys into a string of the pair's size and
    // would overrun it if the sum were larger.
    sodium_size seed, pair, secret_key, public_key;
};

constexpr key_pair box_pair = {
    crypto_box_keypair,
    crypto_box_seed_keypair,
    {32, "seed should be SODIUM_CRYPTO_BOX_SEEDBYTES bytes"},
    {64, "keypair should be SODIUM_CRYPTO_BOX_KEYPAIRBYTES bytes"},
    {32, "secretkey should be SODIUM_CRYPTO_BOX_SECRETKEYBYTES bytes"},
    {32, "publickey should be SODIUM_CRYPTO_BOX_PUBLICKEYBYTES bytes"},
};
// A signing secret key is 64 bytes because libsodium keeps the public key in its second half. The
// pair is therefore 64 + 32 = 96 bytes, and its own public key starts at byte 64.
constexpr key_pair sign_pair = {
    crypto_sign_keypair,
    crypto_sign_seed_keypair,
    {32, "seed should be SODIUM_CRYPTO_SIGN_SEEDBYTES bytes"},
    {96, "keypair should be SODIUM_CRYPTO_SIGN_KEYPAIRBYTES bytes"},
    {64, "secretkey should be SODIUM_CRYPTO_SIGN_SECRETKEYBYTES bytes"},
    {32, "publickey should be SODIUM_CRYPTO_SIGN_PUBLICKEYBYTES bytes"},
};
// The secret key's size has no message because nothing checks an argument against it; it only
// gives offsets and lengths. Using this kind with fn_join would need one.
constexpr key_pair kx_pair = {
    crypto_kx_keypair,
    crypto_kx_seed_keypair,
    {32, "seed must be SODIUM_CRYPTO_KX_SEEDBYTES bytes"},
    {64, "keypair should be SODIUM_CRYPTO_KX_KEYPAIRBYTES bytes"},
    {32},
    {32, "public keys must be SODIUM_CRYPTO_KX_PUBLICKEYBYTES bytes"},
};

template <const key_pair& kind> void fn_keypair(vorn_execute_data* frame, vval* return_value) {
    if (!sodium_args(frame)) return;
    // The public key goes behind the secret key: at byte 32 for a box pair and at byte 64 for a
    // signing pair. The library fills both parts of the one string, so no key passes through a
    // temporary buffer.
    sodium_return(return_value, kind.pair.bytes,
                  [](auto pair) { return kind.make(pair + kind.secret_key.bytes, pair); });
}

// The same seed gives the same pair each time, so the seed is as secret as the secret key made
// from it.
template <const key_pair& kind> void fn_seed_keypair(vorn_execute_data* frame, vval* return_value) {
    vorn_string* seed;
    if (!sodium_args(frame, seed) || !kind.seed.fits(seed)) return;
    sodium_return(return_value, kind.pair.bytes,
                  [=](auto pair) { return kind.make_from_seed(pair + kind.secret_key.bytes, pair, bytes_of(seed)); });
}

template <const key_pair& kind> void fn_join(vorn_execute_data* frame, vval* return_value) {
    vorn_string *secret_key, *public_key;
    if (!sodium_args(frame, secret_key, public_key)) return;
    // Both sizes must be right before the string is made, because the copies below use the keys'
    // own lengths. For signing keys they write bytes 0 to 63 and then 64 to 95, which fills the 96
    // exactly.
    if (!kind.secret_key.fits(secret_key) || !kind.public_key.fits(public_key)) return;
    unsigned char* pair = sodium_new_bytes(return_value, kind.pair.bytes);
    std::memcpy(pair, secret_key->bytes, secret_key->len);
    std::memcpy(pair + secret_key->len, public_key->bytes, public_key->len);
}

// Copies one part out of a pair into a new string. The pair's size is checked first, so start +
// length must not exceed kind.pair.bytes; for a signing public key that is 64 + 32 = 96, the very
// end.
void return_part(vorn_execute_data* frame, vval* return_value, const key_pair& kind, size_t start, size_t length) {
    vorn_string* pair;
    if (sodium_args(frame, pair) && kind.pair.fits(pair))
        std::memcpy(sodium_new_bytes(return_value, length), pair->bytes + start, length);
}
template <const key_pair& kind> void fn_secretkey(vorn_execute_data* frame, vval* return_value) {
    return_part(frame, return_value, kind, 0, kind.secret_key.bytes);
}
template <const key_pair& kind> void fn_publickey(vorn_execute_data* frame, vval* return_value) {
    return_part(frame, return_value, kind, kind.secret_key.bytes, kind.public_key.bytes);
}

// Makes a key of 32 bytes out of another.
struct key_conversion {
    // The conversions share the shape of an output pointer and an input pointer, so the type of
    // crypto_scalarmult_base serves for all four.
    decltype(crypto_scalarmult_base)* convert;
    sodium_size from;
    // Used by the conversions that name no message of their own; those between signing and
    // exchange keys replace it.
    const char* failure = "internal error";
};

// Stands behind two script functions, since finding a box public key is the same step as
// multiplying the base point by the secret key.
constexpr key_conversion box_public_key = {crypto_scalarmult_base,
                                           {32, "key should be SODIUM_CRYPTO_BOX_SECRETKEYBYTES bytes"}};
// Takes its size and message from sign_pair, so both follow a change there. The library only has
// to copy the public half out of the 64-byte key.
constexpr key_conversion sign_public_key = {crypto_sign_ed25519_sk_to_pk, sign_pair.secret_key};
constexpr key_conversion curve_secret_key = {crypto_sign_ed25519_sk_to_curve25519,
                                             {64, "Ed25519 key should be SODIUM_CRYPTO_SIGN_SECRETKEYBYTES bytes"},
                                             "conversion failed"};
constexpr key_conversion curve_public_key = {crypto_sign_ed25519_pk_to_curve25519,
                                             {32, "Ed25519 key should be SODIUM_CRYPTO_SIGN_PUBLICKEYBYTES bytes"},
                                             "conversion failed"};

template <const key_conversion& kind> void fn_convert(vorn_execute_data* frame, vval* return_value) {
    vorn_string* key;
    if (!sodium_args(frame, key) || !kind.from.fits(key)) return;
    // The output is 32 bytes whatever the input's size, so a new conversion with another output
    // length would not fit here. The status of the library call goes back to sodium_return along
    // with the message for a failure.
    sodium_return(
        return_value, 32, [=](auto out) { return kind.convert(out, bytes_of(key)); }, kind.failure);
}

void fn_scalarmult(vorn_execute_data* frame, vval* return_value) {
    // One size and one message serve both arguments, and the scalar is checked first.
    constexpr sodium_size size = {32, "scalar and point must be SODIUM_CRYPTO_SCALARMULT_SCALARBYTES bytes"};
    vorn_string *scalar, *point;
    if (!sodium_args(frame, scalar, point) || !size.fits(scalar) || !size.fits(point)) return;
    // The multiplication can fail for some points even when the sizes are right, so its status is
    // passed on and must not be dropped.
    sodium_return(return_value, 32,
                  [=](auto out) { return crypto_scalarmult(out, bytes_of(scalar), bytes_of(point)); });
}

// The result is the key for receiving, then the key for sending.
template <auto agree> void fn_session_keys(vorn_execute_data* frame, vval* return_value) {
    // Has the same size as kx_pair.pair but a message of its own, so the two cannot simply be
    // merged without changing what scripts see.
    constexpr sodium_size pair_size = {64, "keypair must be SODIUM_CRYPTO_KX_KEYPAIRBYTES bytes"};
    vorn_string *pair, *other;
    if (!sodium_args(frame, pair, other) || !pair_size.fits(pair) || !kx_pair.public_key.fits(other)) return;
    vval receiving{}, sending{};
    // The library wants the caller's public key before its secret key, so the half at byte 32 is
    // passed first and the start of the pair second. The client and server calls differ only in
    // agree, and the key one side receives with is the key the other sends with.
    int result = agree(sodium_new_bytes(&receiving, 32), sodium_new_bytes(&sending, 32), bytes_of(pair) + 32,
                       bytes_of(pair), bytes_of(other));
    // Both strings are handed to return_value before the result is looked at, so a failed
    // agreement does not skip that step. The result is passed on only afterwards.
    sodium_return_pair(return_value, receiving, sending);
    sodium_succeeded(result);
}

// Derives a subkey that depends on the main key, the context and the id, so the same three and the
// same length give the same subkey again. A script can therefore keep one key and number the
// others.
void fn_derive(vorn_execute_data* frame, vval* return_value) {
    constexpr sodium_size context_size = {8, "context should be SODIUM_CRYPTO_KDF_CONTEXTBYTES bytes"};
    constexpr sodium_size key_size = {32, "key should be SODIUM_CRYPTO_KDF_KEYBYTES bytes"};
    int64_t length, id;
    vorn_string *context, *key;
    // Lengths from 16 to 64 are allowed, with a separate message for each end. The id is unsigned
    // in the library, so -1 would become 18446744073709551615 if it were not refused. The context
    // must be exactly 8 bytes, as it is passed on without its length.
    if (!sodium_args(frame, length, id, context, key) ||
        !sodium_require(length >= 16, "subkey cannot be smaller than SODIUM_CRYPTO_KDF_BYTES_MIN") ||
        !sodium_require(length <= 64, "subkey cannot be larger than SODIUM_CRYPTO_KDF_BYTES_MAX") ||
        !sodium_require(id >= 0, "subkey_id cannot be negative") || !context_size.fits(context) || !key_size.fits(key))
        return;
    sodium_return(return_value, length,
                  [=](auto out) { return crypto_kdf_derive_from_key(out, length, id, context->bytes, bytes_of(key)); });
}

} // namespace

// clang-format off
const vorn_function_entry kiv_sodium_keys[] = {
    function<"sodium_crypto_aead_aes256gcm_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_aead_chacha20poly1305_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_aead_chacha20poly1305_ietf_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_aead_xchacha20poly1305_ietf_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_auth_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_generichash_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_kdf_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_secretbox_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_secretstream_xchacha20poly1305_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_stream_keygen()">(kiv_sodium_keygen<32>),
    function<"sodium_crypto_shorthash_keygen()">(kiv_sodium_keygen<16>),
    function<"sodium_crypto_box_keypair()">(fn_keypair<box_pair>),
    function<"sodium_crypto_box_seed_keypair($seed)">(fn_seed_keypair<box_pair>),
    function<"sodium_crypto_box_secretkey($keypair)">(fn_secretkey<box_pair>),
    function<"sodium_crypto_box_publickey($keypair)">(fn_publickey<box_pair>),
    function<"sodium_crypto_box_keypair_from_secretkey_and_publickey($secret_key, $public_key)">(
        fn_join<box_pair>),
    function<"sodium_crypto_box_publickey_from_secretkey($secret_key)">(fn_convert<box_public_key>),
    function<"sodium_crypto_sign_keypair()">(fn_keypair<sign_pair>),
    function<"sodium_crypto_sign_seed_keypair($seed)">(fn_seed_keypair<sign_pair>),
    function<"sodium_crypto_sign_secretkey($keypair)">(fn_secretkey<sign_pair>),
    function<"sodium_crypto_sign_publickey($keypair)">(fn_publickey<sign_pair>),
    function<"sodium_crypto_sign_keypair_from_secretkey_and_publickey($secret_key, $public_key)">(
        fn_join<sign_pair>),
    function<"sodium_crypto_sign_publickey_from_secretkey($secret_key)">(fn_convert<sign_public_key>),
    function<"sodium_crypto_kx_keypair()">(fn_keypair<kx_pair>),
    function<"sodium_crypto_kx_seed_keypair($seed)">(fn_seed_keypair<kx_pair>),
    function<"sodium_crypto_kx_secretkey($keypair)">(fn_secretkey<kx_pair>),
    function<"sodium_crypto_kx_publickey($keypair)">(fn_publickey<kx_pair>),
    function<"sodium_crypto_sign_ed25519_sk_to_curve25519($key)">(fn_convert<curve_secret_key>),
    function<"sodium_crypto_sign_ed25519_pk_to_curve25519($key)">(fn_convert<curve_public_key>),
    function<"sodium_crypto_scalarmult_base($secret_key)">(fn_convert<box_public_key>),
    function<"sodium_crypto_scalarmult($n, $p)">(fn_scalarmult),
    function<"sodium_crypto_kx_client_session_keys($client_keypair, $server_key)">(
        fn_session_keys<crypto_kx_client_session_keys>),
    function<"sodium_crypto_kx_server_session_keys($server_keypair, $client_key)">(
        fn_session_keys<crypto_kx_server_session_keys>),
    function<"sodium_crypto_kdf_derive_from_key($subkey_length, $subkey_id, $context, $key)">(fn_derive),
    function_table_end,
};
// clang-format on
