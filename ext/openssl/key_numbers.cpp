/*
 * Turns arrays of big-endian strings into OpenSSL keys, and keys back into such arrays. On the way
 * in, the first known element of the options selects a builder, which reads the strings into
 * numbers, hands these to an RSA, DSA, DH or EC record and wraps the record in a key. Numbers and
 * records belong to the scope until a record or key has taken them over, so a builder can give up
 * at any step by returning null. On the way out, the numbers are only borrowed from the key while
 * they are copied into strings.
 */
#include "key_numbers.h"

#include "script_values.h"

namespace kiv_openssl {
namespace {

// BN_clear_free wipes the memory before it is released, which matters as such a number can come
// from a private key.
BIGNUM* new_number() { return own<BN_clear_free>(BN_new()); }

// Null when the element is missing or no string.
BIGNUM* number(const vorn_array* numbers, std::string_view name) {
    auto value = option(numbers, name, VVAL_STRING);
    // BN_bin2bn takes its length as an int, so a longer string is refused before the cast. The
    // bytes 01 00 01 give 65537.
    if (!value || value->str->len > INT_MAX) return nullptr;
    return own<BN_clear_free>(BN_bin2bn(bytes_of(vorn_view(value->str)), static_cast<int>(value->str->len), nullptr));
}

// Calls one of the library's set0 functions, which take the numbers over if they succeed.
template <class Set, class Record, class... Number> bool hand_over(Set set, Record* record, Number*... numbers) {
    if (!set(record, numbers...)) return false;
    // Each number has one owner at a time. After a success the record frees it, so the scope must
    // let go; after a failure the scope still has it.
    disown(numbers...);
    return true;
}

// Computes g^private_part mod p in constant time, so that the timing tells nothing about the
// exponent. With g = 5, a private part of 6 and p = 23 it is 15625 mod 23 = 8. The Montgomery
// method needs an odd p; an even one gives null.
BIGNUM* public_from_private(const BIGNUM* g, const BIGNUM* private_part, const BIGNUM* p) {
    BIGNUM* power = new_number();
    BN_CTX* context = own<BN_CTX_free>(BN_CTX_new());
    return power && context && BN_mod_exp_mont_consttime(power, g, private_part, p, context, nullptr) ? power : nullptr;
}

// The pair of a DSA or DH key: as it is given, completed from the private part, or new.
template <class Record>
bool set_pair(Record* record, const vorn_array* numbers, const BIGNUM* p, const BIGNUM* g,
              int (*set)(Record*, BIGNUM*, BIGNUM*), int (*generate)(Record*)) {
    BIGNUM* public_part = number(numbers, "pub_key");
    BIGNUM* private_part = number(numbers, "priv_key");
    // Without either part a fresh pair is made from the parameters that the record already has, so
    // these must be set before the call.
    if (!public_part && !private_part) return generate(record);
    if (!public_part) public_part = public_from_private(g, private_part, p);
    // The private part may still be null here. The result is then a key with a public part only.
    return public_part && hand_over(set, record, public_part, private_part);
}

EVP_PKEY* rsa_from(const vorn_array* numbers) {
    RSA* rsa = own<RSA_free>(RSA_new());
    BIGNUM *n = number(numbers, "n"), *e = number(numbers, "e"), *d = number(numbers, "d");
    // A missing d is refused, so no public key can be made this way. There is no test for e,
    // because RSA_set0_key itself refuses a new record without one.
    if (!rsa || !n || !d || !hand_over(RSA_set0_key, rsa, n, e, d)) return nullptr;
    BIGNUM *p = number(numbers, "p"), *q = number(numbers, "q");
    // The factors may be left out together. With just one of them the library's call fails on this
    // new record, and so does the whole key; the three CRT numbers below follow the same rule.
    if ((p || q) && !hand_over(RSA_set0_factors, rsa, p, q)) return nullptr;
    BIGNUM *dmp1 = number(numbers, "dmp1"), *dmq1 = number(numbers, "dmq1"), *iqmp = number(numbers, "iqmp");
    if ((dmp1 || dmq1 || iqmp) && !hand_over(RSA_set0_crt_params, rsa, dmp1, dmq1, iqmp)) return nullptr;
    return key_around(EVP_PKEY_set1_RSA, rsa);
}

EVP_PKEY* dsa_from(const vorn_array* numbers) {
    DSA* dsa = own<DSA_free>(DSA_new());
    BIGNUM *p = number(numbers, "p"), *q = number(numbers, "q"), *g = number(numbers, "g");
    if (!dsa || !p || !q || !g || !hand_over(DSA_set0_pqg, dsa, p, q, g)) return nullptr;
    // By now p and g belong to dsa, but the pointers stay good as long as that record does.
    if (!set_pair(dsa, numbers, p, g, DSA_set0_key, DSA_generate_key)) return nullptr;
    // Looks at a public part that was worked out here, not at one that was given. It comes out as
    // zero when g is a multiple of p, for instance.
    if (!option(numbers, "pub_key", VVAL_STRING) && BN_is_zero(DSA_get0_pub_key(dsa))) return nullptr;
    return key_around(EVP_PKEY_set1_DSA, dsa);
}

EVP_PKEY* dh_from(const vorn_array* numbers) {
    DH* dh = own<DH_free>(DH_new());
    BIGNUM *p = number(numbers, "p"), *q = number(numbers, "q"), *g = number(numbers, "g");
    // Unlike for DSA, q may be missing: p and g are enough for the exchange.
    if (!dh || !p || !g || !hand_over(DH_set0_pqg, dh, p, q, g)) return nullptr;
    if (!set_pair(dh, numbers, p, g, DH_set0_key, DH_generate_key)) return nullptr;
    // EVP_PKEY_set1_DH would make one with a q of its own an X9.42 key, which no other function here takes for DH.
    EVP_PKEY* key = own<EVP_PKEY_free>(EVP_PKEY_new());
    if (!key || !EVP_PKEY_assign_DH(key, dh)) return nullptr;
    // The assign call takes over the reference itself, where set1 would add one. Without this line
    // both the key and the scope would free dh.
    disown(dh);
    return key;
}

// A private number d takes precedence: the public point is then computed from it, and x and y are
// ignored. With x and y alone the key has just its public half. Anything less, such as x without
// y, counts as no numbers and a new pair is generated.
bool set_ec_pair(EC_KEY* ec, const vorn_array* numbers) {
    BIGNUM *d = number(numbers, "d"), *x = number(numbers, "x"), *y = number(numbers, "y");
    if (!d && !(x && y)) return EC_KEY_generate_key(ec);
    const EC_GROUP* group = EC_KEY_get0_group(ec);
    EC_POINT* point = own<EC_POINT_free>(EC_POINT_new(group));
    if (!point) return false;
    // Multiplies the curve's generator by d. The other branch fails for coordinates that are not
    // on the curve.
    bool has_point = d ? EC_KEY_set_private_key(ec, d) && EC_POINT_mul(group, point, d, nullptr, nullptr, nullptr)
                       : EC_POINT_set_affine_coordinates(group, point, x, y, nullptr);
    return has_point && EC_KEY_set_public_key(ec, point);
}

EVP_PKEY* ec_from(const vorn_array* numbers) {
    auto name = option(numbers, "curve_name", VVAL_STRING);
    // Takes OpenSSL's short names, such as prime256v1.
    int curve = name ? OBJ_sn2nid(name->str->bytes) : NID_undef;
    if (curve == NID_undef) {
        fail("Unknown curve_name");
        return nullptr;
    }
    EC_KEY* ec = own<EC_KEY_free>(EC_KEY_new_by_curve_name(curve));
    // The check covers the finished key, whichever way its pair came about: the point must lie on
    // the curve and, if there is a private number, belong to it.
    if (!ec || !set_ec_pair(ec, numbers) || !EC_KEY_check_key(ec)) return nullptr;
    return key_around(EVP_PKEY_set1_EC_KEY, ec);
}

// The value is borrowed and must outlive the call that it is passed to.
struct named_number {
    const char* name;
    const BIGNUM* value; // null is left out
};

void add_numbers(vval* array, std::initializer_list<named_number> numbers) {
    for (auto [name, value] : numbers) {
        if (!value) continue;
        // The string is as long as the number needs, without leading zero bytes: 65537 takes 3
        // bytes. A coordinate on a 256-bit curve can thus come out shorter than 32 bytes, and
        // whoever needs a fixed width has to pad it.
        vorn_string* bytes = vorn_string_alloc(BN_num_bytes(value));
        BN_bn2bin(value, reinterpret_cast<unsigned char*>(bytes->bytes));
        add_assoc_str(array, name, bytes);
    }
}

void add_kind(vval* details, const char* kind, std::initializer_list<named_number> numbers) {
    vval array;
    array_init(&array);
    add_numbers(&array, numbers);
    add_assoc_vval(details, kind, &array);
}

void add_ec(vval* details, const EC_KEY* ec) {
    const EC_GROUP* group = EC_KEY_get0_group(ec);
    int curve = EC_GROUP_get_curve_name(group);
    // A curve without a registered name adds no "ec" element at all.
    if (curve == NID_undef) return;
    vval array;
    array_init(&array);
    if (const char* name = OBJ_nid2sn(curve)) add_assoc_string(&array, "curve_name", name);
    char identifier[80];
    // The last argument asks for the dotted digits instead of a name, so prime256v1 gives
    // 1.2.840.10045.3.1.7.
    if (OBJ_obj2txt(identifier, sizeof identifier, OBJ_nid2obj(curve), true) > 0)
        add_assoc_string(&array, "curve_oid", identifier);
    const EC_POINT* point = EC_KEY_get0_public_key(ec);
    BIGNUM *x = new_number(), *y = new_number();
    if (point && x && y && EC_POINT_get_affine_coordinates(group, point, x, y, nullptr))
        add_numbers(&array, {{"x", x}, {"y", y}});
    // For a public key this is null, and add_numbers leaves "d" out.
    add_numbers(&array, {{"d", EC_KEY_get0_private_key(ec)}});
    add_assoc_vval(details, "ec", &array);
}

} // namespace

std::optional<EVP_PKEY*> key_from_numbers(const vorn_array* options) {
    // The order decides when the options hold several of these elements: "rsa" wins over "dsa",
    // then come "dh" and "ec". Once an element is found its result is final, and a null from it
    // doesn't lead on to the next.
    if (auto numbers = option(options, "rsa", VVAL_ARRAY)) return rsa_from(numbers->arr);
    if (auto numbers = option(options, "dsa", VVAL_ARRAY)) return dsa_from(numbers->arr);
    if (auto numbers = option(options, "dh", VVAL_ARRAY)) return dh_from(numbers->arr);
    if (auto numbers = option(options, "ec", VVAL_ARRAY)) return ec_from(numbers->arr);
    return std::nullopt;
}

// The type is reported even if the record can't be had from the key; the details then simply lack
// the element.
int add_key_numbers(vval* details, EVP_PKEY* key) {
    // clang-format off
    switch (EVP_PKEY_base_id(key)) {
    case EVP_PKEY_RSA:
        if (const RSA* rsa = EVP_PKEY_get0_RSA(key)) {
            add_kind(details, "rsa", {{"n", RSA_get0_n(rsa)}, {"e", RSA_get0_e(rsa)}, {"d", RSA_get0_d(rsa)},
                                      {"p", RSA_get0_p(rsa)}, {"q", RSA_get0_q(rsa)}, {"dmp1", RSA_get0_dmp1(rsa)},
                                      {"dmq1", RSA_get0_dmq1(rsa)}, {"iqmp", RSA_get0_iqmp(rsa)}});
        }
        return OPENSSL_KEYTYPE_RSA;
    case EVP_PKEY_DSA:
        if (const DSA* dsa = EVP_PKEY_get0_DSA(key)) {
            add_kind(details, "dsa", {{"p", DSA_get0_p(dsa)}, {"q", DSA_get0_q(dsa)}, {"g", DSA_get0_g(dsa)},
                                      {"priv_key", DSA_get0_priv_key(dsa)}, {"pub_key", DSA_get0_pub_key(dsa)}});
        }
        return OPENSSL_KEYTYPE_DSA;
    case EVP_PKEY_DH:
        if (const DH* dh = EVP_PKEY_get0_DH(key)) {
            add_kind(details, "dh", {{"p", DH_get0_p(dh)}, {"g", DH_get0_g(dh)},
                                     {"priv_key", DH_get0_priv_key(dh)}, {"pub_key", DH_get0_pub_key(dh)}});
        }
        return OPENSSL_KEYTYPE_DH;
    case EVP_PKEY_EC:
        if (const EC_KEY* ec = EVP_PKEY_get0_EC_KEY(key)) add_ec(details, ec);
        return OPENSSL_KEYTYPE_EC;
    default:
        return -1;
    }
    // clang-format on
}

} // namespace kiv_openssl
