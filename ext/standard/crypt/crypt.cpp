/*
 * Turns a password and a salt into a crypt(3) hash, for C++ callers through kiv_crypt and for
 * scripts through fn_crypt. The beginning of the salt picks one of five functions with a common
 * signature, which write into a buffer of the caller's. kiv_crypt reports a refusal as null.
 * fn_crypt turns that null into a short failure text, and makes up a salt when it has none.
 */
#include "crypt.h"

#include <cstring>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

// strchr also finds the NUL that ends the alphabet, so without the first test an empty salt would
// pass.
static bool is_salt_character(char c) { return c && std::strchr(crypt_salt_alphabet, c); }

static crypt_format* find_format(const char* salt, bool quiet) {
    if (salt[0] == '$' && salt[1] == '1' && salt[2] == '$') return crypt_md5_hash;
    if (salt[0] == '$' && salt[1] == '5' && salt[2] == '$') return crypt_sha256_hash;
    if (salt[0] == '$' && salt[1] == '6' && salt[2] == '$') return crypt_sha512_hash;
    // Testing salt[2] keeps a salt of just "$2" from being read past its NUL. Which letters are
    // allowed is up to crypt_blowfish_hash.
    if (salt[0] == '$' && salt[1] == '2' && salt[2] && salt[3] == '$') return crypt_blowfish_hash;
    if (salt[0] == '*' && (salt[1] == '0' || salt[1] == '1')) return nullptr; // a failure that was stored
    if (salt[0] != '_' && !(is_salt_character(salt[0]) && is_salt_character(salt[1])) && !quiet) {
        kiv_error_docref0(nullptr, E_DEPRECATED,
                          "Supplied salt is not valid for DES. Possible bug in provided salt format.");
    }
    // The message stops nothing: "$9$abc" goes on as DES, with "$9" as its two characters of salt.
    return crypt_des_hash;
}

// The formats with rounds of digests take the password in each round, once for every byte of it before that. So their
// work grows with the square of its length, which a visitor chooses.
static bool is_too_long(const char* password, crypt_format* format) {
    constexpr size_t longest = 4096;
    // bcrypt needs no limit, as its key is 18 words of 4 bytes, so it reads 72 bytes at most.
    const bool has_rounds = format == crypt_md5_hash || format == crypt_sha256_hash || format == crypt_sha512_hash;
    return has_rounds && std::strlen(password) > longest;
}

vorn_string* kiv_crypt(const char* password, size_t, const char* salt, size_t, bool quiet) {
    crypt_format* format = find_format(salt, quiet);
    if (is_too_long(password, format)) return nullptr;
    char hash[CRYPT_SALT_LENGTH];
    vorn_string* result = format && format(password, salt, hash) ? vorn_string_init(hash, false) : nullptr;
    // A plain memset could be dropped by the compiler, as nothing reads the buffer afterwards.
    explicit_bzero(hash, sizeof hash);
    return result;
}

namespace {

void fn_crypt(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, given;
    if (!read_args(frame, text, OPTIONAL, given)) return;
    if (frame->num_args() < 2) {
        kiv_error_docref0(nullptr, E_NOTICE,
                          "No salt parameter was specified. You must use a randomly generated salt and a strong hash "
                          "function to produce a secure hash.");
    }
    // copy() writes no NUL. The zeros and the extra byte end the text even when a longer salt is
    // cut to 123 characters.
    char salt[CRYPT_SALT_LENGTH + 1]{};
    given.copy(salt, CRYPT_SALT_LENGTH);
    if (!*salt) {
        unsigned char bytes[8];
        if (kiv_random_bytes(bytes, sizeof bytes, true) != SUCCESS) return;
        char* to = stpcpy(salt, "$1$");
        // One character per byte, from its lower 6 bits: 0xc1 & 63 is 1, which gives '/'. Eight is
        // the most that crypt_md5_hash reads as salt.
        for (unsigned char byte : bytes) to = crypt_write_bits(to, byte, 1);
        *to = '$';
    }
    if (vorn_string* hash = kiv_crypt(text.data(), text.size(), salt, std::strlen(salt), false))
        return return_value->set_new_string(hash);
    // If a stored "*0" comes back as the salt, the answer is "*1", so comparing the two fails for
    // every password.
    const char* failure = std::string_view{salt}.starts_with("*0") ? "*1" : "*0"; // never equal to what was given
    return_value->set_new_string(vorn_string_init(failure, false));
}

int kiv_crypt_module_startup(int, int module_number) {
    static constexpr vorn_constant_entry constants[] = {
        {"CRYPT_SALT_LENGTH", CRYPT_SALT_LENGTH},
        {"CRYPT_STD_DES", 1},
        {"CRYPT_EXT_DES", 1},
        {"CRYPT_MD5", 1},
        {"CRYPT_BLOWFISH", 1},
        {"CRYPT_SHA256", 1},
        {"CRYPT_SHA512", 1},
    };
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

} // namespace

extern const vorn_function_entry kiv_functions_crypt[] = {
    function<"crypt($str, $salt=)">(fn_crypt),
    function_table_end,
};
extern const kiv_submodule kiv_submodule_crypt = {.name = "crypt", .startup = kiv_crypt_module_startup};
