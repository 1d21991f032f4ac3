// One-way hashes of passwords, in the formats of crypt(3).
#pragma once

#include <cstddef>

#include "Vorn/base/vorn_string.h"

extern "C" {
// Hashes as the salt says, which may be a whole hash. Only what stands before a NUL counts, in both texts; the lengths
// are not used. Null when the salt won't do. Unless `quiet`, a salt of no known format draws a message.
// The string is the caller's.
vorn_string* kiv_crypt(const char* password, size_t password_length, const char* salt, size_t salt_length, bool quiet);
}

inline constexpr char crypt_salt_alphabet[] = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
inline constexpr size_t CRYPT_SALT_LENGTH = 123; // the longest; no hash is longer

// Writes the hash with its NUL, at most CRYPT_SALT_LENGTH bytes. False when the setting won't do.
using crypt_format = bool(const char* password, const char* setting, char* output);
crypt_format crypt_des_hash, crypt_md5_hash, crypt_sha256_hash, crypt_sha512_hash, crypt_blowfish_hash;

// Writes a number in characters of 6 bits each, the lowest first; returns the place behind them.
inline char* crypt_write_bits(char* to, uint32_t bits, int characters) {
    for (; characters; --characters, bits >>= 6) *to++ = crypt_salt_alphabet[bits & 63];
    return to;
}
