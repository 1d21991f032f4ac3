// New keys, and the file that carries the state of the random generator from one process to the next.
#include "key_numbers.h"
#include "main/kiv_basedir.h"
#include "settings.h"

#include <openssl/rand.h>

using namespace kiv_openssl;

namespace {

// The limit is tested before the type of key is looked at, so a request for an EC key has to pass
// it too, though its real size comes from the curve.
constexpr int MIN_KEY_BITS = 384;

// Whether the state is to be saved afterwards: a file that doesn't exist yet is made then.
bool kiv_openssl_rand_state_load(const char* path) {
    // The -1 passed in asks for the whole file. The -1 that comes back for a file that can't be
    // read passes the test just as a count of bytes does.
    if (path && RAND_load_file(path, -1) != 0) return true;
    if (!RAND_status()) fail("unable to load random state; not enough random data!");
    return false;
}

void kiv_openssl_rand_state_save(const char* path) {
    if (RAND_write_file(path) == 0) fail("unable to write random state");
}

EVP_PKEY* generate_rsa(int bits) {
    BIGNUM* exponent = own<BN_free>(BN_new());
    if (!exponent || BN_set_word(exponent, RSA_F4) != 1) {
        fail("failed setting exponent");
        return nullptr;
    }
    RSA* rsa = own<RSA_free>(RSA_new());
    if (!rsa || !RSA_generate_key_ex(rsa, bits, exponent, nullptr)) return nullptr;
    // The set1 call gives the key a reference of its own, so the key stays whole when the scope
    // releases rsa.
    return key_around(EVP_PKEY_set1_RSA, rsa);
}

EVP_PKEY* generate_dsa(int bits) {
    DSA* dsa = own<DSA_free>(DSA_new());
    if (!dsa || !DSA_generate_parameters_ex(dsa, bits, nullptr, 0, nullptr, nullptr, nullptr)) return nullptr;
    return DSA_generate_key(dsa) ? key_around(EVP_PKEY_set1_DSA, dsa) : nullptr;
}

EVP_PKEY* generate_dh(int bits) {
    DH* dh = own<DH_free>(DH_new());
    if (!dh || !DH_generate_parameters_ex(dh, bits, DH_GENERATOR_2, nullptr)) return nullptr;
    int problems;
    // DH_check returns success when its tests could run, and puts what they found into the bits of
    // problems, so both have to be looked at before a pair is made.
    if (!DH_check(dh, &problems) || problems || !DH_generate_key(dh)) return nullptr;
    return key_around(EVP_PKEY_set1_DH, dh);
}

EVP_PKEY* generate_ec(int curve) {
    if (curve == NID_undef) {
        fail("Missing configuration value: 'curve_name' not set");
        return nullptr;
    }
    EC_KEY* ec = own<EC_KEY_free>(EC_KEY_new_by_curve_name(curve));
    return ec && EC_KEY_generate_key(ec) ? key_around(EVP_PKEY_set1_EC_KEY, ec) : nullptr;
}

EVP_PKEY* generate(const kiv_openssl_req* req) {
    switch (req->key_type) {
    case OPENSSL_KEYTYPE_RSA: return generate_rsa(req->key_bits);
    case OPENSSL_KEYTYPE_DSA: return generate_dsa(req->key_bits);
    case OPENSSL_KEYTYPE_DH: return generate_dh(req->key_bits);
    case OPENSSL_KEYTYPE_EC: return generate_ec(req->curve);
    default: fail("Unsupported private key type"); return nullptr;
    }
}

} // namespace

EVP_PKEY* kiv_openssl_generate_key(const kiv_openssl_req* req) {
    if (req->key_bits < MIN_KEY_BITS) {
        fail("private key length is too short; it needs to be at least %d bits, not %d", MIN_KEY_BITS, req->key_bits);
        return nullptr;
    }
    char default_state_file[4096];
    const char* state_file = req->configured("RANDFILE");
    // The name may be written into default_state_file, which must therefore live until the state
    // is saved at the end.
    if (!state_file) state_file = RAND_file_name(default_state_file, sizeof default_state_file);
    // A script can name any file here, and it would be overwritten. The generator does without one.
    char room[KIV_MAXPATHLEN];
    if (state_file && !kiv_confine(&state_file, room, false)) state_file = nullptr;

    bool seeded = kiv_openssl_rand_state_load(state_file);
    EVP_PKEY* key = generate(req);
    // True only if there was a path, so a null state_file never gets here. The state is saved even
    // when no key could be made.
    if (seeded) kiv_openssl_rand_state_save(state_file);
    return key;
}
