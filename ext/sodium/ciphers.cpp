// Encryption: boxes, key streams, messages with associated data, and streams of messages.
#include "sodium_module.h"

namespace {

// Script functions read their arguments, check the fixed sizes and let libsodium write straight
// into a new result string. Ciphers of like shape are constants of type cipher or aead, which the
// templates for encrypting and decrypting take as arguments. Opening a ciphertext goes through
// return_opened(), so a text that is too short or doesn't verify gives false. For a stream of
// messages, init_push or init_pull makes a state that the script keeps; push and pull then change
// it in place, so messages must be pulled in the order in which they were pushed.
constexpr size_t tag_bytes = 16;

// The result is the message that open(bytes) finds in a ciphertext which is longer by `added`; false if it is forged.
template <class Open> bool return_opened(vval* return_value, const vorn_string* ciphertext, size_t added, Open open) {
    // False is set first, so it is the answer on each path that finds no message. The length is
    // tested before the subtraction because sizes are unsigned: 10 bytes less 16 would wrap to a
    // huge number. Exactly 16 leave an empty message.
    return_value->set_false();
    return ciphertext->len >= added && sodium_return_verified(return_value, ciphertext->len - added, open);
}

// A cipher that takes a nonce and a key.
struct cipher {
    // Both pointers have the type of crypto_secretbox_easy, so a routine with another order of
    // arguments needs an adapter such as with_pair().
    decltype(crypto_secretbox_easy)*lock, *unlock;
    size_t added_bytes;
    sodium_size nonce, key;
};

// A box's key is a pair: one's own secret key, then the other side's public key.
template <auto routine>
int with_pair(unsigned char* out, const unsigned char* in, unsigned long long length, const unsigned char* nonce,
              const unsigned char* pair) {
    // The library wants the public key before the secret one, while the pair has the secret key in
    // bytes 0 to 31 and the public key in bytes 32 to 63.
    return routine(out, in, length, nonce, pair + crypto_box_SECRETKEYBYTES, pair);
}

constexpr cipher box = {with_pair<crypto_box_easy>,
                        with_pair<crypto_box_open_easy>,
                        tag_bytes,
                        {24, "nonce size should be SODIUM_CRYPTO_BOX_NONCEBYTES bytes"},
                        {64, "keypair size should be SODIUM_CRYPTO_BOX_KEYPAIRBYTES bytes"}};
constexpr cipher secretbox = {crypto_secretbox_easy,
                              crypto_secretbox_open_easy,
                              tag_bytes,
                              {24, "nonce size should be SODIUM_CRYPTO_SECRETBOX_NONCEBYTES bytes"},
                              {32, "key size should be SODIUM_CRYPTO_SECRETBOX_KEYBYTES bytes"}};
// Applying the same key stream twice gives the text back, so one routine serves both ways. As no
// tag is added, a changed ciphertext isn't noticed.
constexpr cipher stream = {crypto_stream_xor,
                           crypto_stream_xor,
                           0,
                           {24, "nonce should be SODIUM_CRYPTO_STREAM_NONCEBYTES bytes"},
                           {32, "key should be SODIUM_CRYPTO_STREAM_KEYBYTES bytes"}};

// The sizes are checked first because the library reads a fixed number of bytes from nonce and
// key, whatever their strings hold. A message of 5 bytes gives 21 with box or secretbox and 5 with
// stream.
template <const cipher& kind> void fn_lock(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *nonce, *key;
    if (!sodium_args(frame, text, nonce, key) || !kind.nonce.fits(nonce) || !kind.key.fits(key)) return;
    sodium_return(return_value, text->len + kind.added_bytes,
                  [=](auto out) { return kind.lock(out, bytes_of(text), text->len, bytes_of(nonce), bytes_of(key)); });
}

template <const cipher& kind> void fn_unlock(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *nonce, *key;
    if (!sodium_args(frame, text, nonce, key) || !kind.nonce.fits(nonce) || !kind.key.fits(key)) return;
    return_opened(return_value, text, kind.added_bytes, [=](auto out) {
        return kind.unlock(out, bytes_of(text), text->len, bytes_of(nonce), bytes_of(key));
    });
}

void fn_stream(vorn_execute_data* frame, vval* return_value) {
    int64_t length;
    vorn_string *nonce, *key;
    // The length is tested while it is still signed, since a negative one would turn into a huge
    // size when the result is allocated.
    if (!sodium_args(frame, length, nonce, key) ||
        !sodium_require(length > 0, "ciphertext length must be greater than 0") || !stream.nonce.fits(nonce) ||
        !stream.key.fits(key))
        return;
    sodium_return(return_value, length,
                  [=](auto out) { return crypto_stream(out, length, bytes_of(nonce), bytes_of(key)); });
}

// Asks for no nonce and no key of the sender: the library makes a key pair for this one message
// and derives the nonce from the two public keys. The new public key travels in front, so 5 bytes
// become 5 + 32 + 16 = 53.
void fn_seal(vorn_execute_data* frame, vval* return_value) {
    constexpr sodium_size key_size = {32, "public key size should be SODIUM_CRYPTO_BOX_PUBLICKEYBYTES bytes"};
    vorn_string *text, *key;
    if (!sodium_args(frame, text, key) || !key_size.fits(key)) return;
    sodium_return(return_value, text->len + crypto_box_SEALBYTES,
                  [=](auto out) { return crypto_box_seal(out, bytes_of(text), text->len, bytes_of(key)); });
}

void fn_seal_open(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *pair;
    if (!sodium_args(frame, text, pair) || !box.key.fits(pair)) return;
    return_opened(return_value, text, crypto_box_SEALBYTES, [=](auto out) {
        // Here both halves belong to the receiver, unlike in with_pair(), where the public half is
        // the other side's. The layout of the pair is the same.
        return crypto_box_seal_open(out, bytes_of(text), text->len, bytes_of(pair) + crypto_box_SECRETKEYBYTES,
                                    bytes_of(pair));
    });
}

// A cipher that also vouches for data which isn't encrypted.
struct aead {
    decltype(crypto_aead_aes256gcm_encrypt)* encrypt;
    decltype(crypto_aead_aes256gcm_decrypt)* decrypt;
    sodium_size nonce, key;
    // SIZE_MAX lets any length pass, so a cipher that names no limit has none here. The two
    // directions are kept apart because their limits can differ.
    size_t longest_to_encrypt = SIZE_MAX; // lengths of the message
    size_t longest_to_decrypt = SIZE_MAX;
    const char* too_long = "message too long for a single key";
    int (*is_available)(); // null: on every processor. Where it isn't, calling the cipher ends the process.
};

constexpr aead aes256gcm = {
    .encrypt = crypto_aead_aes256gcm_encrypt,
    .decrypt = crypto_aead_aes256gcm_decrypt,
    .nonce = {12, "public nonce size should be SODIUM_CRYPTO_AEAD_AES256GCM_NPUBBYTES bytes"},
    .key = {32, "secret key size should be SODIUM_CRYPTO_AEAD_AES256GCM_KEYBYTES bytes"},
    .longest_to_encrypt = 68719476688,
    .longest_to_decrypt = 68719476704,
    .is_available = crypto_aead_aes256gcm_is_available,
};
// For a script the three ChaCha20 ciphers differ in the size of the nonce: 8 bytes here, then 12
// and 24.
constexpr aead chacha20poly1305 = {
    .encrypt = crypto_aead_chacha20poly1305_encrypt,
    .decrypt = crypto_aead_chacha20poly1305_decrypt,
    .nonce = {8, "public nonce size should be SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_NPUBBYTES bytes"},
    .key = {32, "secret key size should be SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_KEYBYTES bytes"},
};
constexpr aead chacha20poly1305_ietf = {
    .encrypt = crypto_aead_chacha20poly1305_ietf_encrypt,
    .decrypt = crypto_aead_chacha20poly1305_ietf_decrypt,
    .nonce = {12, "public nonce size should be SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_IETF_NPUBBYTES bytes"},
    .key = {32, "secret key size should be SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_IETF_KEYBYTES bytes"},
    .longest_to_encrypt = 274877906880,
    .longest_to_decrypt = 274877906880,
};
// Has a limit for decrypting but leaves the one for encrypting at SIZE_MAX, and reports a text
// that is too long in words of its own.
constexpr aead xchacha20poly1305_ietf = {
    .encrypt = crypto_aead_xchacha20poly1305_ietf_encrypt,
    .decrypt = crypto_aead_xchacha20poly1305_ietf_decrypt,
    .nonce = {24, "public nonce size should be SODIUM_CRYPTO_AEAD_XCHACHA20POLY1305_IETF_NPUBBYTES bytes"},
    .key = {32, "secret key size should be SODIUM_CRYPTO_AEAD_XCHACHA20POLY1305_IETF_KEYBYTES bytes"},
    .longest_to_decrypt = 274877906880,
    .too_long = "arithmetic overflow",
};

struct aead_arguments {
    vorn_string *text, *data, *nonce, *key;

    bool read(vorn_execute_data* frame, const aead& kind) {
        // The order of the strings is that of the script's parameters. The processor is tested
        // last, yet before a caller can reach the cipher; the null test must come first, as most
        // ciphers here have no such function.
        return sodium_args(frame, text, data, nonce, key) && kind.nonce.fits(nonce) && kind.key.fits(key) &&
               sodium_require(!kind.is_available || kind.is_available(), "internal error");
    }
};

template <const aead& kind> void fn_encrypt(vorn_execute_data* frame, vval* return_value) {
    aead_arguments in;
    if (!in.read(frame, kind) || !sodium_require(in.text->len <= kind.longest_to_encrypt, kind.too_long)) return;
    sodium_return(return_value, in.text->len + tag_bytes, [&](auto out) {
        // The first null declines the length of the result, which is known to be the message plus
        // 16; the second is a secret nonce that these ciphers don't use. The associated data isn't
        // part of the result, so the reader must supply the same bytes again.
        return kind.encrypt(out, nullptr, bytes_of(in.text), in.text->len, bytes_of(in.data), in.data->len, nullptr,
                            bytes_of(in.nonce), bytes_of(in.key));
    });
}

template <const aead& kind> void fn_decrypt(vorn_execute_data* frame, vval* return_value) {
    aead_arguments in;
    if (!in.read(frame, kind)) return;
    size_t length = in.text->len;
    // A text shorter than the tag passes this test on purpose, so that the subtraction can't wrap,
    // and return_opened() then gives false. With 20 bytes, 4 are compared with the limit.
    if (!sodium_require(length < tag_bytes || length - tag_bytes <= kind.longest_to_decrypt, kind.too_long)) return;
    return_opened(return_value, in.text, tag_bytes, [&](auto out) {
        return kind.decrypt(out, nullptr, nullptr, bytes_of(in.text), length, bytes_of(in.data), in.data->len,
                            bytes_of(in.nonce), bytes_of(in.key));
    });
}

void fn_has_aes(vorn_execute_data* frame, vval* return_value) {
    if (sodium_args(frame)) return_value->set_bool(crypto_aead_aes256gcm_is_available());
}

// The script keeps the state of a stream of messages in a string. It is bytes only, and any bytes are a valid state.
using stream_state = crypto_secretstream_xchacha20poly1305_state;
// This is 17 bytes, one for the encrypted message tag and 16 for the authentication, so it can't
// be replaced by tag_bytes.
constexpr size_t stream_added_bytes = crypto_secretstream_xchacha20poly1305_ABYTES;
constexpr sodium_size stream_key = {32,
                                    "key size should be SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_KEYBYTES bytes"};
constexpr sodium_size stream_header = {
    24, "header size should be SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_HEADERBYTES bytes"};

stream_state* as_state(unsigned char* bytes) { return reinterpret_cast<stream_state*>(bytes); }
// The pointer leads into the script's own string, so what the library changes there is kept for
// the next call. Callers must test for null before they use it.
stream_state* state_in(vval* variable) { return as_state(sodium_state_in(variable, sizeof(stream_state))); }

void fn_init_push(vorn_execute_data* frame, vval* return_value) {
    vorn_string* key;
    if (!sodium_args(frame, key) || !stream_key.fits(key)) return;
    vval state{}, header{};
    int result =
        crypto_secretstream_xchacha20poly1305_init_push(as_state(sodium_new_bytes(&state, sizeof(stream_state))),
                                                        sodium_new_bytes(&header, stream_header.bytes), bytes_of(key));
    // Both strings are handed to the result before the outcome is tested, so they have an owner
    // even if the call failed. The script sends the header on, as init_pull needs it.
    sodium_return_pair(return_value, state, header);
    sodium_succeeded(result);
}

void fn_push(vorn_execute_data* frame, vval* return_value) {
    vval* variable;
    vorn_string *text, *data = vorn_empty_string;
    // The tag travels as one byte. The range is tested below because the cast would quietly turn
    // 256 into 0.
    int64_t tag = 0;
    if (!sodium_args(frame, by_ref(variable), text, OPTIONAL, data, tag)) return;
    stream_state* state = state_in(variable);
    if (!state ||
        !sodium_require(
            text->len <= crypto_secretstream_xchacha20poly1305_MESSAGEBYTES_MAX,
            "message cannot be larger than SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_MESSAGEBYTES_MAX bytes") ||
        !sodium_require(tag >= 0 && tag <= 255, "unsupported value for the tag"))
        return;
    sodium_return(return_value, text->len + stream_added_bytes, [=](auto out) {
        return crypto_secretstream_xchacha20poly1305_push(state, out, nullptr, bytes_of(text), text->len,
                                                          bytes_of(data), data->len, static_cast<unsigned char>(tag));
    });
}

void fn_init_pull(vorn_execute_data* frame, vval* return_value) {
    vorn_string *header, *key;
    if (!sodium_args(frame, header, key) || !stream_header.fits(header) || !stream_key.fits(key)) return;
    // The new state is itself the result string. Nothing is verified at this point, so a wrong key
    // or header shows only when the first message is pulled.
    sodium_return(return_value, sizeof(stream_state), [=](auto state) {
        return crypto_secretstream_xchacha20poly1305_init_pull(as_state(state), bytes_of(header), bytes_of(key));
    });
}

void fn_pull(vorn_execute_data* frame, vval* return_value) {
    vval* variable;
    vorn_string *text, *data = vorn_empty_string;
    if (!sodium_args(frame, by_ref(variable), text, OPTIONAL, data)) return;
    stream_state* state = state_in(variable);
    // Set by the library when a message opens, and read only after return_opened() has given true.
    // The lambda captures by reference so that the tag gets out.
    unsigned char tag;
    auto pull = [&](auto out) {
        return crypto_secretstream_xchacha20poly1305_pull(state, out, nullptr, &tag, bytes_of(text), text->len,
                                                          bytes_of(data), data->len);
    };
    if (state && return_opened(return_value, text, stream_added_bytes, pull))
        sodium_return_pair(return_value, *return_value, vorn_long_value(tag));
}

// Both sides have to do this at the same point of the stream, or the next message won't open.
void fn_rekey(vorn_execute_data* frame, vval*) {
    vval* variable;
    if (!sodium_args(frame, by_ref(variable))) return;
    if (stream_state* state = state_in(variable)) crypto_secretstream_xchacha20poly1305_rekey(state);
}

} // namespace

// An & in a signature goes with by_ref() in the handler: the state must change in the script's
// variable, not in a copy.
const vorn_function_entry kiv_sodium_ciphers[] = {
    function<"sodium_crypto_box($message, $nonce, $keypair)">(fn_lock<box>),
    function<"sodium_crypto_box_open($ciphertext, $nonce, $keypair)">(fn_unlock<box>),
    function<"sodium_crypto_box_seal($message, $public_key)">(fn_seal),
    function<"sodium_crypto_box_seal_open($ciphertext, $keypair)">(fn_seal_open),
    function<"sodium_crypto_secretbox($message, $nonce, $key)">(fn_lock<secretbox>),
    function<"sodium_crypto_secretbox_open($ciphertext, $nonce, $key)">(fn_unlock<secretbox>),
    function<"sodium_crypto_stream($length, $nonce, $key)">(fn_stream),
    function<"sodium_crypto_stream_xor($message, $nonce, $key)">(fn_lock<stream>),
    function<"sodium_crypto_aead_aes256gcm_is_available()">(fn_has_aes),
    function<"sodium_crypto_aead_aes256gcm_encrypt($message, $ad, $nonce, $key)">(fn_encrypt<aes256gcm>),
    function<"sodium_crypto_aead_aes256gcm_decrypt($ciphertext, $ad, $nonce, $key)">(fn_decrypt<aes256gcm>),
    function<"sodium_crypto_aead_chacha20poly1305_encrypt($message, $ad, $nonce, $key)">(fn_encrypt<chacha20poly1305>),
    function<"sodium_crypto_aead_chacha20poly1305_decrypt($ciphertext, $ad, $nonce, $key)">(
        fn_decrypt<chacha20poly1305>),
    function<"sodium_crypto_aead_chacha20poly1305_ietf_encrypt($message, $ad, $nonce, $key)">(
        fn_encrypt<chacha20poly1305_ietf>),
    function<"sodium_crypto_aead_chacha20poly1305_ietf_decrypt($ciphertext, $ad, $nonce, $key)">(
        fn_decrypt<chacha20poly1305_ietf>),
    function<"sodium_crypto_aead_xchacha20poly1305_ietf_encrypt($message, $ad, $nonce, $key)">(
        fn_encrypt<xchacha20poly1305_ietf>),
    function<"sodium_crypto_aead_xchacha20poly1305_ietf_decrypt($ciphertext, $ad, $nonce, $key)">(
        fn_decrypt<xchacha20poly1305_ietf>),
    function<"sodium_crypto_secretstream_xchacha20poly1305_init_push($key)">(fn_init_push),
    function<"sodium_crypto_secretstream_xchacha20poly1305_push(&$state, $message, $ad=, $tag=)">(fn_push),
    function<"sodium_crypto_secretstream_xchacha20poly1305_init_pull($header, $key)">(fn_init_pull),
    function<"sodium_crypto_secretstream_xchacha20poly1305_pull(&$state, $ciphertext, $ad=)">(fn_pull),
    function<"sodium_crypto_secretstream_xchacha20poly1305_rekey(&$state)">(fn_rekey),
    function_table_end,
};
