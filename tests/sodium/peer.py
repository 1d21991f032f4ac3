# Prints the expressions that peer_test.sh has Kiv evaluate, each with what Python's binding makes of the same input.
import hashlib
import hmac

from nacl import bindings as b, pwhash

key, seed, other_seed, text, data = bytes(range(32)), b"s" * 32, b"o" * 32, b"a message\0 " * 9, b"associated"
box_public, box_secret = b.crypto_box_seed_keypair(seed)
other_public, other_secret = b.crypto_box_seed_keypair(other_seed)
sign_public, sign_secret = b.crypto_sign_seed_keypair(seed)
client_public, client_secret = b.crypto_kx_seed_keypair(seed)
server_public, server_secret = b.crypto_kx_seed_keypair(other_seed)
signed = b.crypto_sign(text, sign_secret)
n24 = b"n" * 24


def written(value):
    if isinstance(value, (list, tuple)):
        return "[" + ", ".join(map(written, value)) + "]"
    return f"hex2bin('{value.hex()}')" if isinstance(value, bytes) else str(value)


def same(name, arguments, result):
    print(f"check('{name}', sodium_crypto_{name}(...{written(arguments)}), {written(result)});")


def opens(name, ciphertext, *rest):
    """The genuine text opens; one with a changed bit and one that is cut short do not."""
    same(name, [ciphertext, *rest], text)
    same(name, [ciphertext[:-1] + bytes([ciphertext[-1] ^ 1]), *rest], False)
    same(name, [ciphertext[:15], *rest], False)


same("box_seed_keypair", [seed], box_secret + box_public)
same("box_publickey", [box_secret + box_public], box_public)
same("box_publickey_from_secretkey", [box_secret], box_public)
same("sign_seed_keypair", [seed], sign_secret + sign_public)
same("sign_secretkey", [sign_secret + sign_public], sign_secret)
same("sign_publickey", [sign_secret + sign_public], sign_public)
same("sign_keypair_from_secretkey_and_publickey", [sign_secret, sign_public], sign_secret + sign_public)
same("sign_publickey_from_secretkey", [sign_secret], sign_public)
same("sign_ed25519_sk_to_curve25519", [sign_secret], b.crypto_sign_ed25519_sk_to_curve25519(sign_secret))
same("sign_ed25519_pk_to_curve25519", [sign_public], b.crypto_sign_ed25519_pk_to_curve25519(sign_public))
same("scalarmult", [box_secret, other_public], b.crypto_scalarmult(box_secret, other_public))
same("kx_seed_keypair", [seed], client_secret + client_public)
session = b.crypto_kx_client_session_keys(client_public, client_secret, server_public)
same("kx_client_session_keys", [client_secret + client_public, server_public], session)
same("kx_server_session_keys", [server_secret + server_public, client_public], session[::-1])
same("kdf_derive_from_key", [20, 7, b"context_", key],
     hashlib.blake2b(digest_size=20, key=key, salt=b"\7", person=b"context_").digest())

boxed = b.crypto_box(text, n24, other_public, box_secret)
same("box", [text, n24, box_secret + other_public], boxed)
opens("box_open", boxed, n24, other_secret + box_public)
opens("box_seal_open", b.crypto_box_seal(text, box_public), box_secret + box_public)
same("secretbox", [text, n24, key], b.crypto_secretbox(text, n24, key))
opens("secretbox_open", b.crypto_secretbox(text, n24, key), n24, key)
for name, nonce in ("chacha20poly1305", n24[:8]), ("chacha20poly1305_ietf", n24[:12]), ("xchacha20poly1305_ietf", n24):
    ciphertext = getattr(b, f"crypto_aead_{name}_encrypt")(text, data, nonce, key)
    same(f"aead_{name}_encrypt", [text, data, nonce, key], ciphertext)
    opens(f"aead_{name}_decrypt", ciphertext, data, nonce, key)
    same(f"aead_{name}_decrypt", [ciphertext, b"other", nonce, key], False)

same("sign", [text, sign_secret], signed)
opens("sign_open", signed, sign_public)
same("sign_detached", [text, sign_secret], signed[:64])
same("sign_verify_detached", [signed[:64], text, sign_public], True)
same("sign_verify_detached", [signed[:64], data, sign_public], False)
tag = hmac.digest(key, text, "sha512")[:32]
same("auth", [text, key], tag)
same("auth_verify", [tag, text, key], True)
same("auth_verify", [tag, data, key], False)
same("shorthash", [text, key[:16]], b.crypto_shorthash_siphash24(text, key[:16]))
same("generichash", [text], hashlib.blake2b(text, digest_size=32).digest())
same("generichash", [text, key, 64], hashlib.blake2b(text, key=key).digest())

same("pwhash", [16, text, key[:16], 1, 8192], pwhash.argon2id.kdf(16, text, key[:16], 1, 8192))
same("pwhash", [16, text, key[:16], 3, 8192, 1], pwhash.argon2i.kdf(16, text, key[:16], 3, 8192))
same("pwhash_scryptsalsa208sha256", [16, text, key, 524288, 1 << 24], pwhash.scrypt.kdf(16, text, key, 524288, 1 << 24))
stored = pwhash.argon2id.str(text, 1, 8192)
same("pwhash_str_verify", [stored, text], True)
same("pwhash_str_verify", [stored, data], False)
same("pwhash_str_needs_rehash", [stored, 1, 8192], False)
same("pwhash_str_needs_rehash", [stored, 2, 8192], True)
same("pwhash_scryptsalsa208sha256_str_verify", [pwhash.scrypt.str(text, 524288, 1 << 24), text], True)

state = b.crypto_secretstream_xchacha20poly1305_state()
header = b.crypto_secretstream_xchacha20poly1305_init_push(state, key)
print(f"$state = sodium_crypto_secretstream_xchacha20poly1305_init_pull(...{written([header, key])});")
for stream_tag in 0, 2, 3:
    pushed = b.crypto_secretstream_xchacha20poly1305_push(state, text, data, stream_tag)
    print(f"check('pull', sodium_crypto_secretstream_xchacha20poly1305_pull($state, ...{written([pushed, data])}),"
          f" {written([text, stream_tag])});")
