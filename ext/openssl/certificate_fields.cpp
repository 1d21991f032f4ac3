// A certificate as an array: openssl_x509_parse().
#include "bio.h"
#include "openssl_functions.h"
#include "script_values.h"

#include <openssl/x509v3.h>

#include <ctime>

namespace kiv_openssl {
namespace {

// Gives -1 after a warning.
int64_t kiv_openssl_asn1_time_to_epoch(const ASN1_TIME* time) {
    int type = ASN1_STRING_type(time);
    std::string_view text = text_of(time);
    // A UTCTime has 11 bytes as YYMMDDHHMMZ or at least 13 with seconds, so 12 is refused. A
    // GeneralizedTime, YYYYMMDDHHMMSSZ, needs at least 15.
    bool too_short = type == V_ASN1_UTCTIME ? text.size() < 13 && text.size() != 11 : text.size() < 15;
    tm fields{};
    if (type != V_ASN1_UTCTIME && type != V_ASN1_GENERALIZEDTIME) fail("illegal ASN1 data type for timestamp");
    else if (text.find('\0') != text.npos) fail("illegal length in timestamp");
    else if (too_short || !ASN1_TIME_to_tm(time, &fields))
        fail("unable to parse time string %.*s correctly", static_cast<int>(text.size()), text.data());
    else return timegm(&fields);
    return -1;
}

// Unlike the library's own printer this writes names with all their bytes, so that one with a NUL in it cannot pass for
// a shorter one.
bool kiv_openssl_alt_names_text(BIO* out, X509_EXTENSION* extension) {
    // The decoded list is a new object, so it goes to the scope. Null means that the extension's
    // bytes don't parse as a list of names.
    auto* names = own<GENERAL_NAMES_free>(static_cast<GENERAL_NAMES*>(X509V3_EXT_d2i(extension)));
    if (!names) return false;
    for (int i = 0; i < sk_GENERAL_NAME_num(names); i++) {
        if (i > 0) BIO_puts(out, ", ");
        GENERAL_NAME* name = sk_GENERAL_NAME_value(names, i);
        // These three kinds hold their text in d.ia5. The others store different structures there,
        // so they keep a null label and go to the library's printer.
        const char* label = name->type == GEN_EMAIL ? "email:"
                            : name->type == GEN_DNS ? "DNS:"
                            : name->type == GEN_URI ? "URI:"
                                                    : nullptr;
        if (label) {
            BIO_puts(out, label);
            BIO_write(out, ASN1_STRING_get0_data(name->d.ia5), ASN1_STRING_length(name->d.ia5));
        } else {
            GENERAL_NAME_print(out, name);
        }
    }
    return true;
}

// Returns the new array's place inside the parent. Callers fill it at once, before they add
// another key to the parent.
vval* add_array(vval* parent, std::string_view key) {
    vval array;
    array_init(&array);
    return vorn_hash_str_update(parent->arr, key, &array);
}

// Takes over a text that the library has allocated; false when there is none.
bool add_allocated(vval* fields, std::string_view key, char* text) {
    if (text) add_assoc_string(fields, key, own<free_memory>(text));
    return text;
}

// Keys each row by the purpose's id, not by its position in the library's table. A row holds the
// verdict as an end certificate, the verdict as a CA, and the name.
void add_purposes(vval* purposes, X509* cert, bool short_names) {
    for (int i = 0; i < X509_PURPOSE_get_count(); i++) {
        const X509_PURPOSE* purpose = X509_PURPOSE_get0(i);
        int id = X509_PURPOSE_get_id(purpose);
        vval row;
        array_init(&row);
        // The check can also give negative numbers for an error and several positive ones for a
        // CA, so only a result above 0 counts as yes.
        for (bool as_ca : {false, true}) add_next_index_bool(&row, X509_check_purpose(cert, id, as_ca) > 0);
        add_next_index_string(&row, short_names ? X509_PURPOSE_get0_sname(purpose) : X509_PURPOSE_get0_name(purpose));
        add_index_vval(purposes, id, &row);
    }
}

bool add_extensions(vval* extensions, const X509* cert) {
    for (int i = 0; i < X509_get_ext_count(cert); i++) {
        X509_EXTENSION* extension = X509_get_ext(cert, i);
        const ASN1_OBJECT* object = X509_EXTENSION_get_object(extension);
        int nid = OBJ_obj2nid(object);
        // An extension the library has no name for gets its dotted number as key, such as 1.2.3.4.
        char dotted[256] = "";
        if (nid == NID_undef) OBJ_obj2txt(dotted, sizeof dotted, object, true);

        // Each extension gets a fresh buffer, or its text would follow that of the one before.
        BIO* text = write_memory();
        if (!text) return false;
        bool is_alt_names = nid == NID_subject_alt_name;
        bool printed =
            is_alt_names ? kiv_openssl_alt_names_text(text, extension) : X509V3_EXT_print(text, extension, 0, 0) > 0;
        // Alternative names that can't be decoded fail the whole parse. Any other extension that
        // can't be printed falls back to its raw value below.
        if (is_alt_names && !printed) return false;
        add_assoc_string(extensions, nid == NID_undef ? dotted : OBJ_nid2sn(nid),
                         printed ? written(text) : text_of(X509_EXTENSION_get_data(extension)));
    }
    return true;
}

// Fills the array in a fixed order and stops with false when the serial number or an extension
// fails. The caller then throws away what was added so far.
bool add_fields(vval* fields, X509* cert, bool short_names) {
    add_allocated(fields, "name", X509_NAME_oneline(X509_get_subject_name(cert), nullptr, 0));
    kiv_openssl_name_to_array(add_array(fields, "subject"), X509_get_subject_name(cert), short_names);
    char hash[32];
    // Pads the hash to eight hex digits: 0x1a2b becomes 00001a2b.
    snprintf(hash, sizeof hash, "%08lx", X509_subject_name_hash(cert));
    add_assoc_string(fields, "hash", hash);
    kiv_openssl_name_to_array(add_array(fields, "issuer"), X509_get_issuer_name(cert), short_names);
    // The stored number counts from zero, so a version 3 certificate shows 2.
    add_assoc_long(fields, "version", X509_get_version(cert));

    // The serial can be longer than any integer type, so it goes through a BIGNUM into text: 255
    // gives "255" and "FF".
    BIGNUM* serial = own<BN_free>(ASN1_INTEGER_to_BN(X509_get0_serialNumber(cert), nullptr));
    if (!serial || !add_allocated(fields, "serialNumber", BN_bn2dec(serial)) ||
        !add_allocated(fields, "serialNumberHex", BN_bn2hex(serial)))
        return false;

    const ASN1_TIME *from = X509_get0_notBefore(cert), *to = X509_get0_notAfter(cert);
    add_assoc_string(fields, "validFrom", text_of(from));
    add_assoc_string(fields, "validTo", text_of(to));
    // A time that can't be read warns and gives -1 here, but the parse goes on and the text above
    // stays.
    add_assoc_long(fields, "validFrom_time_t", kiv_openssl_asn1_time_to_epoch(from));
    add_assoc_long(fields, "validTo_time_t", kiv_openssl_asn1_time_to_epoch(to));

    int alias_length;
    if (const unsigned char* alias = X509_alias_get0(cert, &alias_length))
        add_assoc_string(fields, "alias", text_of(alias, alias_length));

    int algorithm = X509_get_signature_nid(cert);
    add_assoc_string(fields, "signatureTypeSN", OBJ_nid2sn(algorithm));
    add_assoc_string(fields, "signatureTypeLN", OBJ_nid2ln(algorithm));
    add_assoc_long(fields, "signatureTypeNID", algorithm);

    add_purposes(add_array(fields, "purposes"), cert, short_names);
    return add_extensions(add_array(fields, "extensions"), cert);
}

} // namespace

void fn_x509_parse(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    bool short_names = true;
    if (!read_args(frame, value, OPTIONAL, short_names)) return;
    return_value->set_false();
    X509* cert = kiv_openssl_cert_from_value(value);
    if (!cert) return;
    vval fields;
    // The array is built apart from the return value, so a failure halfway leaves false there and
    // not a partial array.
    array_init(&fields);
    if (add_fields(&fields, cert, short_names)) vval_move(return_value, &fields);
    else vval_release(&fields);
}

} // namespace kiv_openssl
