/*
 * Gathers the settings for keys and signing requests from a script's options and an OpenSSL
 * configuration file. kiv_openssl_req_parse picks the file, loads it, registers its object
 * identifiers, and then settles each value, with the script's option ahead of the file's. Under
 * open_basedir a file that the script chose is filtered first and refused if it might draw in
 * others. The results point into held option strings and the loaded configuration, so they are
 * valid only within the scope in which they were parsed.
 */
#include "settings.h"

#include <openssl/x509v3.h>

#include <string>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "bio.h"
#include "main/kiv_basedir.h"
#include "script_values.h"

using namespace kiv_openssl;

namespace {

// The pointer outlives the local `value`, because option() holds the string until the scope ends.
const char* text_option(const vorn_array* options, std::string_view name) {
    auto value = option(options, name, VVAL_STRING);
    return value ? value->str->bytes : nullptr;
}

// Compares resolved paths, so a link or a relative path to the default file counts as that file.
// If either can't be resolved, the answer is no and the file is treated as the script's own.
bool is_default_config(const char* path) {
    char real[PATH_MAX], usual[PATH_MAX];
    return vare_realpath(path, real) && vare_realpath(kiv_openssl_default_conf(), usual) && strcmp(real, usual) == 0;
}

// The library joins lines at a backslash, and drops what follows a NUL.
bool may_include_files(std::string text) {
    // Taking out backslashes and line ends joins what the library would join: ".inc", a backslash,
    // a line end and "lude" become ".include". It works on a copy, and would rather refuse a
    // harmless text than miss a split word.
    std::erase_if(text, [](char c) { return c == '\\' || c == '\r' || c == '\n'; });
    return text.find(".include") != text.npos || text.find('\0') != text.npos;
}

// The library gets only the text that was looked at, which lacks the lines of comment.
BIO* read_confined_config(const char* path) {
    BIO* file = may_open(path) ? read_file(path) : nullptr;
    if (!file) return nullptr;
    smart_str whole{};
    char piece[4096];
    for (int got; (got = BIO_read(file, piece, sizeof piece)) > 0;) smart_str_append(&whole, {piece, size_t(got)});
    // Belongs to the scope, so the text is still there after this function has returned a BIO made
    // from it.
    std::string& kept = *own_new<std::string>();
    for (std::string_view rest = whole.s ? vorn_view(whole.s) : "", line; !rest.empty();
         rest.remove_prefix(line.size())) {
        // A line keeps its line end. For "a\nb" the first is min(1, 3) + 1 = 2 characters; for the
        // rest, "b", find gives npos, and substr cuts the length of 2 down to 1.
        line = rest.substr(0, std::min(rest.find('\n'), rest.size()) + 1);
        // Drops a line whose first character after blanks is '#': in "  # x" both positions are 2.
        // In "a = b # c" they are 6 and 0, so the line stays whole.
        if (line.find('#') != line.find_first_not_of(" \t")) kept += line;
    }
    smart_str_free(&whole);
    if (!may_include_files(kept)) return read_bytes(kept);
    fail("open_basedir restriction in effect. %s may not include other files", path);
    return nullptr;
}

// Needs config_path and is_confined to be set already. The configuration belongs to the scope, so
// `req` must not free it.
CONF* load_config(const kiv_openssl_req* req) {
    BIO* file = req->is_confined ? read_confined_config(req->config_path) : read_file(req->config_path);
    CONF* config = file ? own<NCONF_free>(NCONF_new(nullptr)) : nullptr;
    long bad_line;
    return config && NCONF_load_bio(config, file, &bad_line) > 0 ? config : nullptr;
}

bool add_object_identifiers(CONF* config) {
    const char* path = NCONF_get_string(config, nullptr, "oid_file");
    // The file is optional: one that is missing or not allowed doesn't fail the parse.
    if (BIO* file = path && may_open(path) ? read_file(path) : nullptr) OBJ_create_objects(file);

    const char* section = NCONF_get_string(config, nullptr, "oid_section");
    if (!section) return true;
    STACK_OF(CONF_VALUE)* entries = NCONF_get_section(config, section);
    if (!entries) return fail("problem loading oid section %s", section);
    for (int i = 0; i < sk_CONF_VALUE_num(entries); i++) {
        const CONF_VALUE* entry = sk_CONF_VALUE_value(entries, i);
        // The library's table of objects serves the whole process, so names from an earlier
        // request are still there. Creating them again would fail.
        if (OBJ_sn2nid(entry->name) != NID_undef || OBJ_ln2nid(entry->name) != NID_undef) continue;
        if (OBJ_create(entry->value, entry->name, entry->name) == NID_undef)
            return fail("problem creating object %s=%s", entry->name, entry->value);
    }
    return true;
}

bool choose_key_encryption(kiv_openssl_req* req, const vorn_array* options) {
    // The script's option counts by its truth, whatever its type. In the file, only the exact text
    // "no" turns encryption off; with no entry at all the key is encrypted.
    if (vval* wish = options ? vorn_hash_str_find_ind(options, "encrypt_key") : nullptr) {
        vval value = hold(wish);
        req->encrypt_key = vval_is_true(&value);
    } else {
        const char* configured = req->configured("encrypt_rsa_key");
        if (!configured) configured = req->configured("encrypt_key");
        req->encrypt_key = !configured || strcmp(configured, "no") != 0;
    }
    auto cipher = option(options, "encrypt_key_cipher", VVAL_LONG);
    // key_cipher stays null when no cipher was asked for or none is needed.
    if (!req->encrypt_key || !cipher) return true;
    req->key_cipher = kiv_openssl_cipher_from_algo(cipher->num);
    return req->key_cipher || fail("Unknown cipher algorithm for private key.");
}

// No section means nothing to check.
bool check_extensions(const kiv_openssl_req* req, const char* kind, const char* section) {
    if (!section) return true;
    if (req->is_confined && NCONF_get_string(req->config, section, SN_proxyCertInfo)) // its policy may be any file
        return fail("open_basedir restriction in effect. %s may not use " SN_proxyCertInfo, req->config_path);
    X509V3_CTX context;
    // A test context and a null certificate make the library build each extension without adding
    // it anywhere, so mistakes show up now and not when a request is signed.
    X509V3_set_ctx_test(&context);
    X509V3_set_nconf(&context, req->config);
    return X509V3_EXT_add_nconf(req->config, &context, section, nullptr) ||
           fail("Error loading %s section %s of %s", kind, section, req->config_path);
}

} // namespace

bool kiv_openssl_req_parse(kiv_openssl_req* req, const vorn_array* options) {
    *req = {};
    const char* path = text_option(options, "config");
    const char* section = text_option(options, "config_section_name");
    req->config_path = path ? path : kiv_openssl_default_conf();
    req->section = section ? section : "req";
    // Must be settled before load_config, which chooses its way of reading by it. Without a path
    // from the script the default file is read unfiltered.
    req->is_confined = path && kiv_has_open_basedir() && !is_default_config(path);
    req->config = load_config(req);
    if (!req->config || !add_object_identifiers(req->config)) return false;

    // The script's text wins if it is a string; otherwise the file's entry counts, which may be
    // null.
    auto setting = [&](std::string_view option_name, const char* key) {
        const char* text = text_option(options, option_name);
        return text ? text : req->configured(key);
    };
    const char* digest_name = setting("digest_alg", "default_md");
    req->digest = digest_name ? EVP_get_digestbyname(digest_name) : nullptr;
    // Reached when no digest is named and also when the library doesn't know the name.
    if (!req->digest) req->digest = EVP_sha1();
    req->extensions_section = setting("x509_extensions", "x509_extensions");
    req->request_extensions_section = setting("req_extensions", "req_extensions");

    // Stays 0 if neither the script nor the file gives a length.
    long bits = 0;
    if (auto wish = option(options, "private_key_bits", VVAL_LONG)) bits = wish->num;
    else NCONF_get_number_e(req->config, req->section, "default_bits", &bits);
    req->key_bits = nearest_int(bits);
    auto type = option(options, "private_key_type", VVAL_LONG);
    req->key_type = type ? nearest_int(type->num) : OPENSSL_KEYTYPE_RSA;

    if (!choose_key_encryption(req, options)) return false;
    if (!check_extensions(req, "extensions_section", req->extensions_section)) return false;

    if (const char* curve = text_option(options, "curve_name")) {
        req->curve = OBJ_sn2nid(curve);
        if (req->curve == NID_undef) return fail("Unknown elliptic curve (short) name %s", curve);
    }
    const char* mask = req->configured("string_mask");
    // This sets the mask for the whole process, not just for this request.
    if (mask && !ASN1_STRING_set_default_mask_asc(mask)) return fail("Invalid global string mask setting %s", mask);

    // Looking up entries that the file lacks leaves errors in the library's queue, though a
    // missing entry is normal here.
    kiv_openssl_save_errors();
    return check_extensions(req, "request_extensions_section", req->request_extensions_section);
}
