// The script functions that make certificate signing requests, look into them, and sign them into certificates.
#include "bio.h"
#include "openssl_functions.h"
#include "script_values.h"
#include "settings.h"

#include <openssl/x509v3.h>

namespace kiv_openssl {
namespace {

using config_section = STACK_OF(CONF_VALUE);

constexpr std::string_view DEFAULT_SUFFIX = "_default";
constexpr size_t MAX_FIELD_NAME = 200;
constexpr char MASK_HINT[] =
    "check error queue and value of string_mask OpenSSL option if illegal characters are reported";

// The identifier of a field's name, or NID_undef after a warning.
int field_named(const vorn_string* name) {
    int nid = OBJ_txt2nid(name->bytes);
    if (nid == NID_undef) fail("dn: %s is not a recognized name", name->bytes);
    return nid;
}

// Whoever signs the request judges by the whole value, so none is cut at a NUL.
bool add_field(X509_REQ* request, int nid, const vorn_string* value) {
    // The length -1 makes the library measure the value up to its NUL, which is why a value with a
    // NUL inside is refused first. The two last arguments append the entry at the end of the
    // subject as a part of its own, even if the field is there already. Nothing is reported here;
    // the callers warn when this gives false.
    return !has_nul(vorn_view(value)) && X509_NAME_add_entry_by_NID(X509_REQ_get_subject_name(request), nid,
                                                                    MBSTRING_UTF8, bytes_of(value->bytes), -1, -1, 0);
}
// Has the same parameters as add_field, so that add_given_attributes can choose between the two in
// one expression.
bool add_attribute(X509_REQ* request, int nid, const vorn_string* value) {
    return !has_nul(vorn_view(value)) &&
           X509_REQ_add1_attr_by_NID(request, nid, MBSTRING_UTF8, bytes_of(value->bytes), -1);
}

// What a warning says of an attribute's value.
const char* shown(int nid, const char* value) { return nid == NID_pkcs9_challengePassword ? "***" : value; }

// An unknown name costs a warning and only that field, while a value that the library refuses ends
// the whole request.
bool add_given_fields(X509_REQ* request, const vorn_array* fields) {
    for (vorn_hash_bucket& field : vorn_each(hold_elements(fields))) {
        // Elements with a numeric index have no key. They are passed over without a word here,
        // whereas add_given_attributes warns of them.
        if (!field.key) continue;
        const vorn_string* value = hold_string(&field.val);
        int nid = field_named(field.key);
        if (nid != NID_undef && !add_field(request, nid, value))
            return fail("dn: add_entry_by_NID %d -> %s (failed; %s)", nid, value->bytes, MASK_HINT);
    }
    return true;
}

// The field that an entry such as "0.organizationName_default" gives the default of; null for other entries.
const char* field_of_default(std::string_view entry) {
    // With "<=" a bare "_default" is no entry either, since no name would be left of it.
    if (entry.size() <= DEFAULT_SUFFIX.size() || !entry.ends_with(DEFAULT_SUFFIX)) return nullptr;
    // For "0.organizationName_default", 26 characters less the 8 of the suffix leave
    // "0.organizationName". The limit applies to this text, before the prefix goes.
    std::string_view field = entry.substr(0, std::min(entry.size() - DEFAULT_SUFFIX.size(), MAX_FIELD_NAME));
    // The prefix lets a configuration name the same field more than once. In "0.organizationName"
    // the separator is at 1, so two characters go and "organizationName" is left. Only the first
    // separator counts, and one at the very end is kept, because cutting there would leave an
    // empty name.
    size_t separator = field.find_first_of(":,.");
    if (separator != field.npos && separator + 1 < field.size()) field.remove_prefix(separator + 1);
    // The library wants a text with a NUL at its end, which a view into the middle of the entry's
    // name can't give, hence the copy.
    return own<free_memory>(OPENSSL_strndup(field.data(), field.size()));
}

// Must run after add_given_fields: a default is used only where the subject doesn't have the field
// yet, so what the script gave takes precedence.
bool add_default_fields(X509_REQ* request, const config_section* defaults) {
    X509_NAME* subject = X509_REQ_get_subject_name(request);
    for (int i = 0; i < sk_CONF_VALUE_num(defaults); i++) {
        const CONF_VALUE* entry = sk_CONF_VALUE_value(defaults, i);
        const char* field = field_of_default(entry->name);
        // The search covers the defaults added so far as well. Of "0.organizationName_default" and
        // "1.organizationName_default" only the first gets in. A name that the library doesn't
        // know is not found in the subject, so it goes on to the call below, which fails and ends
        // the request with a warning.
        if (!field || X509_NAME_get_index_by_NID(subject, OBJ_txt2nid(field), -1) >= 0) continue;
        if (!X509_NAME_add_entry_by_txt(subject, field, MBSTRING_UTF8, bytes_of(entry->value), -1, -1, 0))
            return fail("add_entry_by_txt %s -> %s (failed)", field, entry->value);
    }
    return true;
}

// The attributes go into the subject, but for a challenge password: every certificate made from the request would show
// it there.
bool add_given_attributes(X509_REQ* request, const vorn_array* attributes) {
    for (vorn_hash_bucket& attribute : vorn_each(hold_elements(attributes))) {
        if (!attribute.key) {
            kiv_warn("dn: numeric fild names are not supported");
            continue;
        }
        const vorn_string* value = hold_string(&attribute.val);
        // An unknown name is reported by field_named and then skipped, as with the fields; only a
        // value that is refused ends the request.
        int nid = field_named(attribute.key);
        if (nid == NID_undef) continue;
        // This runs after the default fields are in, and add_field doesn't look for an earlier
        // entry. A field that is in the subject already therefore gets a second one.
        if (!(nid == NID_pkcs9_challengePassword ? add_attribute : add_field)(request, nid, value))
            return fail("attribs: add_entry_by_NID %d -> %s (failed)", nid, shown(nid, value->bytes));
    }
    return true;
}

// The system's configuration has the questions that the openssl program asks a person, with limits and default answers.
bool holds_questions(const config_section* section) {
    // A null section is allowed: its count is -1, so the loop doesn't run and the answer is false.
    // add_default_attributes relies on this when the configuration names no attributes.
    for (int i = 0; i < sk_CONF_VALUE_num(section); i++) {
        std::string_view name = sk_CONF_VALUE_value(section, i)->name;
        // One such entry decides for the whole section. "challengePassword_min" is enough for each
        // plain entry beside it to be taken as a question, not as a value.
        if (name.ends_with("_min") || name.ends_with("_max") || name.ends_with(DEFAULT_SUFFIX)) return true;
    }
    return false;
}

// Reads a section in one of two ways. In one with questions, "challengePassword" is the prompt and
// is skipped, and "challengePassword_default" has the value. In one without, "unstructuredName =
// x" is itself the attribute and its value, and no prefix is taken off the name.
bool add_default_attributes(X509_REQ* request, const config_section* defaults) {
    bool answers_only = holds_questions(defaults);
    for (int i = 0; i < sk_CONF_VALUE_num(defaults); i++) {
        const CONF_VALUE* entry = sk_CONF_VALUE_value(defaults, i);
        const char* name = answers_only ? field_of_default(entry->name) : entry->name;
        const int nid = name ? OBJ_txt2nid(name) : int{NID_undef};
        // A null name is a prompt or a limit. The search looks among the attributes alone, which
        // is where a given challenge password lies, so that one is kept in place of the configured
        // one.
        if (!name || X509_REQ_get_attr_by_NID(request, nid, -1) >= 0) continue;
        if (!X509_REQ_add1_attr_by_txt(request, name, MBSTRING_UTF8, bytes_of(entry->value), -1))
            return fail("add1_attr_by_txt %s -> %s (failed; %s)", name, shown(nid, entry->value), MASK_HINT);
    }
    return true;
}

// A request or a certificate keeps the very key that it is given, and would hand its private part to whoever asks for
// the public one.
EVP_PKEY* public_part_of(const EVP_PKEY* key) {
    // Encodes the public half and decodes it into a new key, which so never had the private part.
    // With a null pointer i2d_PUBKEY allocates the buffer itself.
    unsigned char* encoded = nullptr;
    int length = i2d_PUBKEY(key, &encoded);
    // d2i_PUBKEY moves the pointer that it is given past what it has read. It gets this second
    // one, while the scope frees the buffer by its true start.
    const unsigned char* start = own<free_memory>(encoded);
    return length > 0 ? own<EVP_PKEY_free>(d2i_PUBKEY(nullptr, &start, length)) : nullptr;
}

bool fill_request(X509_REQ* request, const kiv_openssl_req& req, const vorn_array* fields,
                  const vorn_array* attributes) {
    // Both sections are looked up before the request is touched. The one for the subject is
    // required, even when the script gives every field itself; without it the result is false,
    // with no warning from here.
    const char* fields_name = req.configured("distinguished_name");
    const config_section* default_fields = fields_name ? NCONF_get_section(req.config, fields_name) : nullptr;
    if (!default_fields) return false;
    const char* attributes_name = req.configured("attributes");
    const config_section* default_attributes =
        attributes_name ? NCONF_get_section(req.config, attributes_name) : nullptr;
    // Naming no section of attributes is fine, but one that is named must exist.
    if (attributes_name && !default_attributes) return false;

    if (!X509_REQ_set_version(request, X509_REQ_VERSION_1)) return false;
    // The given fields go first, because add_default_fields fills only the gaps that they leave.
    if (!add_given_fields(request, fields) || !add_default_fields(request, default_fields)) return false;
    // Without attributes from the script the configured ones are left out as well. They come in
    // only beside given ones, for which an empty array will do.
    return !attributes ||
           (add_given_attributes(request, attributes) && add_default_attributes(request, default_attributes));
}

// The order matters: the signature covers the public key and the extensions, so both must be in
// place before X509_REQ_sign. Anything changed afterwards would make the signature invalid.
bool sign_request(X509_REQ* request, const kiv_openssl_req& req, EVP_PKEY* key) {
    EVP_PKEY* public_key = public_part_of(key);
    if (!public_key || !X509_REQ_set_pubkey(request, public_key)) return fail("Error signing request");
    if (const char* section = req.request_extensions_section) {
        X509V3_CTX context;
        // There is no certificate yet, neither of an issuer nor of a subject, so the extensions
        // can draw on the request alone. An extension that is made from the key, such as a subject
        // key identifier, needs the key to be set already.
        X509V3_set_ctx(&context, nullptr, nullptr, request, nullptr, 0);
        // Lets the value of an extension refer to other sections of the same configuration, as
        // "@alt_names" does.
        X509V3_set_nconf(&context, req.config);
        if (!X509V3_EXT_REQ_add_nconf(req.config, &context, section, request))
            return fail("Error loading extension section %s", section);
    }
    // The whole key signs, though the request holds only its public part. The call gives the size
    // of the signature, or 0 when it fails.
    return X509_REQ_sign(request, key, req.digest) > 0 || fail("Error signing request");
}

bool is_signed_by_its_key(X509_REQ* request) {
    // The key still belongs to the request, so it is not handed to the scope to be freed.
    EVP_PKEY* key = X509_REQ_get0_pubkey(request);
    if (!key) return fail("error unpacking public key");
    // The verdict is 1 for a match, 0 for a mismatch and negative when the check itself could not
    // be made; each of the last two has its own warning. A match shows that whoever made the
    // request holds the private key.
    int verdict = X509_REQ_verify(request, key);
    if (verdict < 0) return fail("Signature verification problems");
    return verdict > 0 || fail("Signature did not match the certificate request");
}

// The issuer of a self-signed certificate is that certificate.
bool fill_cert(X509* cert, X509_REQ* request, X509* issuer, const kiv_openssl_req& req, int64_t days, int64_t serial) {
    time_t now = time(nullptr);
    constexpr int MAX_DAYS = 10'000 * 366; // beyond the last year that a certificate can name
    // The range is checked first, so the cast to int below sees at most 3,660,000 either way.
    // Negative days pass, and give an end before the start. The subject must be set before the
    // issuer: for a self-signed certificate `issuer` is `cert`, and its subject is read back as
    // the issuer's name. The public key must be in before the extensions, which may be derived
    // from it.
    bool filled = days >= -MAX_DAYS && days <= MAX_DAYS && X509_set_version(cert, X509_VERSION_3) &&
                  ASN1_INTEGER_set_int64(X509_get_serialNumber(cert), serial) &&
                  X509_set_subject_name(cert, X509_REQ_get_subject_name(request)) &&
                  X509_set_issuer_name(cert, X509_get_subject_name(issuer)) &&
                  X509_time_adj_ex(X509_getm_notBefore(cert), 0, 0, &now) &&
                  X509_time_adj_ex(X509_getm_notAfter(cert), static_cast<int>(days), 0, &now) &&
                  X509_set_pubkey(cert, X509_REQ_get0_pubkey(request));
    // Leaves with false if a step failed, without a warning of its own, and with true if there are
    // no extensions to add.
    if (!filled || !req.extensions_section) return filled;
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, cert, request, nullptr, 0);
    X509V3_set_nconf(&context, req.config);
    return X509V3_EXT_add_nconf(req.config, &context, req.extensions_section, cert);
}

template <bool ToFile> void export_request(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* resource;
    export_target<ToFile> target;
    bool no_text = true;
    // Reading the first argument as a resource only checks its type; the request itself is fetched
    // from the frame below. If the arguments are wrong, the return value is left alone.
    if (!read_args(frame, resource, target.parameter(), OPTIONAL, no_text)) return;
    return_value->set_false();
    X509_REQ* request = kiv_openssl_csr_from_value(frame->arg(1));
    if (!request) return kiv_warn("cannot get CSR from parameter 1");
    if (!target.is_allowed() || !target.open_or_warn()) return;
    // The readable form goes ahead of the PEM block, and only if the script passes false for the
    // third argument.
    if (!no_text) X509_REQ_print(target.bio, request);
    // True is returned only once the target is finished as well, not as soon as the PEM text is
    // written. A failure here gets a warning for a file alone.
    if (PEM_write_bio_X509_REQ(target.bio, request) && target.finish()) return_value->set_true();
    else if (ToFile) fail("error writing PEM to file %s", target.path.data());
}

} // namespace

void fn_csr_new(vorn_execute_data* frame, vval* return_value) {
    vorn_array *fields, *options = nullptr, *attributes = nullptr;
    vval* key_variable;
    if (!read_args(frame, fields, by_ref(key_variable), OPTIONAL, or_null(options), or_null(attributes))) return;
    return_value->set_false();
    kiv_openssl_req req;
    if (!kiv_openssl_req_parse(&req, options)) return;

    // Null in the script's variable asks for a new key; any other value is taken as the key to
    // use. The settings are parsed before this, since they say what kind of key to make.
    bool makes_key = key_variable->is_null();
    EVP_PKEY* key =
        makes_key ? kiv_openssl_generate_key(&req) : kiv_openssl_key_from_value(key_variable, false, std::nullopt);
    if (!key)
        return kiv_warn(makes_key ? "Unable to generate a private key" : "cannot get private key from parameter 2");

    X509_REQ* request = own<X509_REQ_free>(X509_REQ_new());
    if (!request || !fill_request(request, req, fields, attributes) || !sign_request(request, req, key)) return;
    set_resource(return_value, request);
    // The new key reaches the script's variable only now that the request is complete. After an
    // earlier failure the variable is still null.
    if (makes_key) {
        vval resource;
        set_resource(&resource, key);
        vval_replace(key_variable, &resource);
    }
}

void fn_csr_sign(vorn_execute_data* frame, vval* return_value) {
    vval *request_value, *ca_value, *key_value;
    int64_t days, serial = 0;
    vorn_array* options = nullptr;
    if (!read_args(frame, request_value, or_null(ca_value), key_value, days, OPTIONAL, or_null(options), serial))
        return;
    return_value->set_false();

    X509_REQ* request = kiv_openssl_csr_from_value(request_value);
    if (!request) return kiv_warn("cannot get CSR from parameter 1");
    // Null for the second argument means a self-signed certificate. It is told apart from a value
    // that could not be read, which ends the call.
    X509* ca = ca_value ? kiv_openssl_cert_from_value(ca_value) : nullptr;
    if (ca_value && !ca) return kiv_warn("cannot get cert from parameter 2");
    EVP_PKEY* key = private_key_from(key_value);
    if (!key) return kiv_warn("cannot get private key from parameter 3");
    // A certificate signed with a key other than the issuer's could not be verified against that
    // issuer.
    if (ca && !X509_check_private_key(ca, key)) return kiv_warn("private key does not correspond to signing cert");
    kiv_openssl_req req;
    if (!kiv_openssl_req_parse(&req, options) || !is_signed_by_its_key(request)) return;

    X509* cert = own<X509_free>(X509_new());
    if (!cert) return kiv_warn("No memory");
    // Without an issuer the new certificate is passed in both roles, on which the order of steps
    // in fill_cert depends.
    if (!fill_cert(cert, request, ca ? ca : cert, req, days, serial)) return;
    // The signature comes last, since it covers everything that fill_cert has set.
    if (X509_sign(cert, key, req.digest) <= 0) return kiv_warn("failed to sign it");
    set_resource(return_value, cert);
}

void fn_csr_export(vorn_execute_data* frame, vval* return_value) { export_request<false>(frame, return_value); }
void fn_csr_export_to_file(vorn_execute_data* frame, vval* return_value) { export_request<true>(frame, return_value); }

void fn_csr_get_subject(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    bool short_names = true;
    if (!read_args(frame, value, OPTIONAL, short_names)) return;
    X509_REQ* request = kiv_openssl_csr_from_value(value);
    if (!request) return return_value->set_false();
    array_init(return_value);
    kiv_openssl_name_to_array(return_value, X509_REQ_get_subject_name(request), short_names);
}

void fn_csr_get_public_key(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    bool unused;
    // The second argument is accepted but has no effect on the result.
    if (!read_args(frame, value, OPTIONAL, unused)) return;
    X509_REQ* request = kiv_openssl_csr_from_value(value);
    // Unlike X509_REQ_get0_pubkey, this call gives a reference of its own, which the scope has to
    // release.
    EVP_PKEY* key = request ? own<EVP_PKEY_free>(X509_REQ_get_pubkey(request)) : nullptr;
    if (!key) return return_value->set_false();
    set_resource(return_value, key);
}

} // namespace kiv_openssl
