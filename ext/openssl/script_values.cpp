/*
 * Turns script values into the library's objects and puts such objects back into resources and
 * arrays. A value is held first, since a string conversion may run script code; then a resource
 * gives its object, while text goes through source_of and is read as PEM. New objects, and extra
 * references to those in certificate and key resources, go to own(), so callers free nothing. A
 * signing request from a resource is the exception: it is only borrowed. Most failures give null,
 * and the caller words the warning.
 */
#include "script_values.h"

#include <sys/stat.h>

#include "bio.h"

using namespace kiv_openssl;

namespace {

constexpr std::string_view FILE_PREFIX = "file://";

// PEM text, or the path of a file with it that the script may read.
struct pem_source {
    // If `path` is set, the object is read from that file and `text` stays empty.
    std::string_view text;
    const char* path = nullptr;

    BIO* open() const { return path ? read_file(path) : read_bytes(text); }

    // Each call opens the source anew, so one source can be tried as several kinds of object in
    // turn. The errors are saved after each attempt, whether it succeeded or not.
    template <auto Read, auto Free> auto* read(std::string_view* passphrase = nullptr) const {
        BIO* bio = open();
        auto* object = own<Free>(bio ? Read(bio, nullptr, kiv_openssl_passphrase_cb, passphrase) : nullptr);
        kiv_openssl_save_errors();
        return object;
    }
};

// Takes strings and objects; an array, a number or null gives nothing. Held text lasts until the
// scope ends, so the views and the path in the result stay valid.
std::optional<pem_source> source_of(const vval& value) {
    if (!value.is_string() && !value.is_object()) return std::nullopt;
    std::string_view text = vorn_view(hold_string(&value));
    if (text.size() <= FILE_PREFIX.size() || !text.starts_with(FILE_PREFIX)) return pem_source{text};
    const char* path = text.data() + FILE_PREFIX.size();
    // The NUL check comes first, because the path is used as a C string and would end early there.
    if (has_nul(text) || !may_open(path)) return std::nullopt;
    return pem_source{.path = path};
}

// X509_get_pubkey returns a reference of the caller's own, so the key may outlive the certificate.
EVP_PKEY* public_key_of(X509* cert) { return own<EVP_PKEY_free>(X509_get_pubkey(cert)); }

// Accepts both kinds of resource. A certificate can give its public key, but asking it for a
// private key gives null.
EVP_PKEY* key_from_resource(vorn_resource* resource, bool want_public) {
    void* object = vorn_fetch_resource2(resource, "OpenSSL X.509/key", kiv_openssl_x509_resource_type,
                                        kiv_openssl_key_resource_type);
    if (!object) return nullptr;
    if (resource->type == kiv_openssl_x509_resource_type)
        return want_public ? public_key_of(static_cast<X509*>(object)) : nullptr;

    auto* key = static_cast<EVP_PKEY*>(object);
    // The scope gets a reference beside the resource's own. Without it, the release at the end of
    // the scope would take the key from the resource.
    EVP_PKEY_up_ref(key);
    own<EVP_PKEY_free>(key);
    // The key is returned when it is of the wanted kind: private (true) and want_public false
    // differ, and so do false and true. Two equal values mean the wrong kind, and want_public then
    // picks the warning.
    if (kiv_openssl_key_is_private(key) != want_public) return key;
    fail(want_public ? "Don't know how to get public key from this private key" : "supplied key param is a public key");
    return nullptr;
}

// Does not return null, so callers use the list unchecked.
STACK_OF(X509)* new_certs() {
    STACK_OF(X509)* certs = own<free_certs>(sk_X509_new_null());
    if (!certs) vorn_error_noreturn(E_ERROR, "memory allocation failure");
    return certs;
}

// Frees the entries with the list, including the certificates in them, unless someone else holds a
// reference.
void free_infos(STACK_OF(X509_INFO)* infos) { sk_X509_INFO_pop_free(infos, X509_INFO_free); }

// A null path stands for the library's default.
bool trust_file(X509_STORE* store, const char* path) {
    // The lookup belongs to the store and is freed with it, so it gets no own().
    X509_LOOKUP* lookup = X509_STORE_add_lookup(store, X509_LOOKUP_file());
    return lookup && X509_LOOKUP_load_file(lookup, path, path ? X509_FILETYPE_PEM : X509_FILETYPE_DEFAULT);
}
bool trust_directory(X509_STORE* store, const char* path) {
    X509_LOOKUP* lookup = X509_STORE_add_lookup(store, X509_LOOKUP_hash_dir());
    return lookup && X509_LOOKUP_add_dir(lookup, path, path ? X509_FILETYPE_PEM : X509_FILETYPE_DEFAULT);
}

// The resource is made first: a fatal error there leaves the object to its scope.
void move_to_resource(vval* cell, void* object, int type) {
    cell->set_resource(vorn_register_resource(object, type));
    disown(object);
}

} // namespace

// Holding the value keeps a resource alive while the reference is taken.
X509* kiv_openssl_cert_from_value(const vval* given) {
    vval value = hold(given);
    if (value.is_resource()) {
        auto* cert =
            static_cast<X509*>(vorn_fetch_resource(value.res, KIV_OPENSSL_X509_NAME, kiv_openssl_x509_resource_type));
        // A resource of another type gives null, which must not reach X509_up_ref; own() lets it
        // pass.
        if (cert) X509_up_ref(cert);
        return own<X509_free>(cert);
    }
    auto source = source_of(value);
    return source ? source->read<PEM_read_bio_X509, X509_free>() : nullptr;
}

// The object of a resource gets no reference of its own here, so the caller must neither free nor
// disown it. Of the other values, strings alone are accepted.
X509_REQ* kiv_openssl_csr_from_value(const vval* argument) {
    vval value = hold(argument);
    if (value.is_resource())
        return static_cast<X509_REQ*>(
            vorn_fetch_resource(value.res, KIV_OPENSSL_CSR_NAME, kiv_openssl_csr_resource_type));
    auto source = value.is_string() ? source_of(value) : std::nullopt;
    return source ? source->read<PEM_read_bio_X509_REQ, X509_REQ_free>() : nullptr;
}

// `resource` is set as soon as the value proves to be a key resource, even if the key is then
// refused, so callers should go by the returned key first.
EVP_PKEY* kiv_openssl_key_from_value(const vval* given, bool want_public, std::optional<std::string_view> passphrase,
                                     vorn_resource** resource) {
    vval value = hold(given);
    if (value.is_array()) {
        vval* key = vorn_hash_index_find(value.arr, 0);
        vval* phrase = vorn_hash_index_find(value.arr, 1);
        if (!key || !phrase) {
            fail("key array must be of the form array(0 => key, 1 => phrase)");
            return nullptr;
        }
        // The key is held before the phrase is converted, which may run script code. The phrase
        // from the array takes the place of the caller's. A nested array is not unpacked again:
        // source_of turns it down.
        value = hold(key);
        passphrase = vorn_view(hold_string(phrase));
    }
    if (value.is_resource()) {
        if (resource && value.res->type == kiv_openssl_key_resource_type) *resource = value.res;
        return key_from_resource(value.res, want_public);
    }

    auto source = source_of(value);
    if (!source) return nullptr;
    // The address passed on is that of this function's own parameter, which lives until the read
    // is over.
    if (!want_public) return source->read<PEM_read_bio_PrivateKey, EVP_PKEY_free>(passphrase ? &*passphrase : nullptr);
    // A certificate is tried first, then a bare public key. The second read starts again at the
    // beginning of the text or file.
    X509* cert = source->read<PEM_read_bio_X509, X509_free>();
    return cert ? public_key_of(cert) : source->read<PEM_read_bio_PUBKEY, EVP_PKEY_free>();
}

// Looks for the secret number of each type of key: d for RSA, the private value for the others. A
// key whose inner structure can't be had counts as private, so key_from_resource won't give it out
// as public.
bool kiv_openssl_key_is_private(EVP_PKEY* key) {
    switch (EVP_PKEY_base_id(key)) {
    case EVP_PKEY_RSA: {
        const RSA* rsa = EVP_PKEY_get0_RSA(key);
        return !rsa || RSA_get0_d(rsa);
    }
    case EVP_PKEY_DSA: {
        const DSA* dsa = EVP_PKEY_get0_DSA(key);
        return !dsa || (DSA_get0_p(dsa) && DSA_get0_q(dsa) && DSA_get0_priv_key(dsa));
    }
    case EVP_PKEY_DH: {
        const DH* dh = EVP_PKEY_get0_DH(key);
        return !dh || (DH_get0_p(dh) && DH_get0_priv_key(dh));
    }
    case EVP_PKEY_EC: {
        const EC_KEY* ec = EVP_PKEY_get0_EC_KEY(key);
        return !ec || EC_KEY_get0_private_key(ec);
    }
    default: kiv_warn("key type not supported in this KIV build!"); return true;
    }
}

// `complete` is cleared but not set to true, so the caller must do that first. Certificates found
// before a bad value stay in the list, and a single bad value gives an empty list.
STACK_OF(X509)* kiv_openssl_certs_from_value(const vval* given, bool* complete) {
    STACK_OF(X509)* certs = new_certs();
    auto add = [&](const vval* value) {
        X509* cert = kiv_openssl_cert_from_value(value);
        // With UP_REF the list has references of its own, which free_certs releases. The scope
        // still releases the one from kiv_openssl_cert_from_value.
        if (cert && X509_add_cert(certs, cert, X509_ADD_FLAG_UP_REF)) return true;
        if (complete) *complete = false;
        return false;
    };
    vval value = hold(given);
    if (!value.is_array()) {
        add(&value);
        return certs;
    }
    // Reading an element may run script code that changes the array, so the loop walks a held
    // copy.
    for (vorn_hash_bucket& element : vorn_each(hold_elements(value.arr))) {
        if (!add(&element.val)) break;
    }
    return certs;
}

STACK_OF(X509)* kiv_openssl_read_cert_file(const char* path) {
    if (!may_open(path)) return nullptr;
    BIO* file = read_file(path);
    auto* infos =
        file ? own<free_infos>(PEM_X509_INFO_read_bio(file, nullptr, kiv_openssl_passphrase_cb, nullptr)) : nullptr;
    if (!infos) {
        fail(file ? "error reading the file, %s" : "error opening the file, %s", path);
        return nullptr;
    }
    STACK_OF(X509)* certs = new_certs();
    for (int i = 0; i < sk_X509_INFO_num(infos); i++) {
        // An entry may hold a key or a revocation list and no certificate. The entries are freed
        // with `infos`, so the list needs its own reference.
        if (X509* cert = sk_X509_INFO_value(infos, i)->x509) X509_add_cert(certs, cert, X509_ADD_FLAG_UP_REF);
    }
    if (sk_X509_num(certs) > 0) return certs;
    fail("no certificates in file, %s", path);
    return nullptr;
}

// Null means that the store itself could not be made. A path that can't be used gets a warning and
// is passed over.
X509_STORE* kiv_openssl_trust_store(const vorn_array* paths) {
    X509_STORE* store = own<X509_STORE_free>(X509_STORE_new());
    if (!store) return nullptr;
    bool has_file = false, has_directory = false;
    for (vorn_hash_bucket& element : vorn_each(hold_elements(paths))) {
        std::string_view text = vorn_view(hold_string(&element.val));
        const char* path = text.data();
        struct stat status;
        if (has_nul(text) || stat(path, &status) != 0) fail("unable to stat %s", path);
        else if (S_ISREG(status.st_mode)) has_file |= trust_file(store, path) || fail("error loading file %s", path);
        else has_directory |= trust_directory(store, path) || fail("error loading directory %s", path);
    }
    // The results are ignored, as a system without the default file or directory is no failure.
    // The errors that this may leave are saved below.
    if (!has_file) trust_file(store, nullptr);
    if (!has_directory) trust_directory(store, nullptr);
    kiv_openssl_save_errors();
    return store;
}

std::optional<std::string_view> kiv_openssl_utf8(const ASN1_STRING* stored) {
    // No conversion is needed, so the view points into the stored string and depends on its
    // certificate.
    if (ASN1_STRING_type(stored) == V_ASN1_UTF8STRING) return text_of(stored);
    unsigned char* converted;
    const int length = ASN1_STRING_to_UTF8(&converted, stored);
    if (length < 0) return std::nullopt;
    // The library allocated this buffer, and the scope now frees it.
    return text_of(own<free_memory>(converted), length);
}

void kiv_openssl_name_to_array(vval* array, const X509_NAME* name, bool short_names) {
    for (int i = 0; i < X509_NAME_entry_count(name); i++) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        const auto text = kiv_openssl_utf8(X509_NAME_ENTRY_get_data(entry));
        // A value that can't be converted is left out, and the other fields still follow.
        if (!text) continue;

        int nid = OBJ_obj2nid(X509_NAME_ENTRY_get_object(entry));
        // The short name is such as "CN", the long one "commonName". Types unknown to the library
        // share one name and so end up in one list.
        const char* field = short_names ? OBJ_nid2sn(nid) : OBJ_nid2ln(nid);
        vval* earlier = vorn_symtable_str_find(array->arr, field);
        if (!earlier) {
            add_assoc_string(array, field, *text);
            continue;
        }
        // Second value of a field: with "OU" => "a" and now "b", the string becomes the first
        // element of a new list in the same cell, and "b" is added below, giving ["a", "b"]. A
        // third value finds the list and is just added.
        if (earlier->is_string()) {
            vval list;
            array_init(&list);
            add_next_index_str(&list, earlier->str);
            vval_move(earlier, &list);
        }
        add_next_index_str(earlier, vorn_string_init(*text));
    }
}

namespace kiv_openssl {

void set_resource(vval* cell, EVP_PKEY* key) { move_to_resource(cell, key, kiv_openssl_key_resource_type); }
void set_resource(vval* cell, X509* cert) { move_to_resource(cell, cert, kiv_openssl_x509_resource_type); }
void set_resource(vval* cell, X509_REQ* request) { move_to_resource(cell, request, kiv_openssl_csr_resource_type); }

std::optional<vval> option(const vorn_array* options, std::string_view name, vorn_tag type) {
    // The type must match exactly, with no conversion: "2048" as a string is no VVAL_LONG, so the
    // caller falls back as if the option were absent.
    vval* value = options ? vorn_hash_str_find_ind(options, name) : nullptr;
    if (!value || vval_deref(value)->tag != type) return std::nullopt;
    return hold(value);
}

void add_certs_as_pem(vval* list, const STACK_OF(X509)* certs) {
    for (int i = 0; i < sk_X509_num(certs); i++) {
        // The position is that in the stack, so a certificate that can't be written leaves a gap.
        // A null stack counts as -1 elements.
        if (auto pem = as_pem(PEM_write_bio_X509, sk_X509_value(certs, i)))
            add_index_str(list, i, vorn_string_init(*pem));
    }
}

void free_certs(STACK_OF(X509)* certs) { sk_X509_pop_free(certs, X509_free); }

void free_resource(vorn_execute_data* frame, vval* return_value, const char* type_name, int type) {
    vorn_resource* resource;
    if (!read_args(frame, resource)) return;
    // The fetch serves as a check of the type. On success the return value is not set here.
    if (!vorn_fetch_resource(resource, type_name, type)) return return_value->set_false();
    vorn_list_close(resource);
}

} // namespace kiv_openssl
