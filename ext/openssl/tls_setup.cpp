// The library's context and handle for a TLS stream, made from the "ssl" options of the stream's context.
#include <openssl/dh.h>

#include <bit>
#include <cerrno>
#include <ctime>
#include <utility>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/runtime/vorn_ini.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "bio.h"
#include "tls.h"

using namespace kiv_openssl;
using std::optional;
using std::string_view;

namespace {

// Builds a stream's TLS state in one pass: kiv_tls_setup lets a tls_builder fill a context, make
// the handle from it and attach a BIO over the stream's socket, and stores the state in the stream
// only when that has succeeded. The callbacks given to the library run later, in handshakes, and
// reach the same state through the handle's stream. What a step acquires belongs to the running
// scope until it is disowned, so a failing step can simply return false. These defaults apply when
// the stream sets no limit or window of its own.
constexpr int64_t DEFAULT_RENEG_LIMIT = 2, DEFAULT_RENEG_WINDOW = 300;

// Leads from a library callback back to the state. The stream holds no state until kiv_tls_setup
// has stored it, so this serves callbacks of the handshake, not the steps of tls_builder.
kiv_tls_state* state_of(const SSL* handle) { return kiv_tls_data_of(kiv_openssl_stream_of_handle(handle))->tls; }

const kiv_tls_socket_data* data_of(BIO* bio) { return kiv_tls_data_of(static_cast<kiv_stream*>(BIO_get_data(bio))); }

int read_socket(BIO* bio, char* buffer, int size) {
    // A retry flag left from an earlier call would make a real error or the end of the data look
    // like a socket that is merely empty.
    BIO_clear_retry_flags(bio);
    // A client that answers quickly could otherwise renegotiate any number of times within one call of the library.
    if (const auto& bucket = data_of(bio)->tls->reneg; bucket && bucket->is_unreported) {
        // Posing as an empty socket makes the library return to kiv_tls_socket_io. There
        // drops_client clears is_unreported, asks the script's callback and either ends the
        // connection or lets reading go on.
        BIO_set_retry_read(bio);
        return -1;
    }
    const ssize_t got = recv(data_of(bio)->plain.socket, buffer, size, MSG_DONTWAIT);
    // The library asks for this flag through control_socket. With SSL_OP_IGNORE_UNEXPECTED_EOF,
    // set in set_flags, it then takes a connection closed without a goodbye as the end of the data
    // instead of an error.
    if (got == 0) BIO_set_flags(bio, BIO_FLAGS_IN_EOF);
    if (got < 0 && (errno == EAGAIN || errno == EINTR)) BIO_set_retry_read(bio);
    return static_cast<int>(got);
}

int write_socket(BIO* bio, const char* bytes, int count) {
    BIO_clear_retry_flags(bio);
    // Without MSG_NOSIGNAL, writing to a connection that the peer has closed would raise SIGPIPE,
    // which by default ends the process. This way it is an ordinary error in errno.
    const ssize_t sent = send(data_of(bio)->plain.socket, bytes, count, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent < 0 && (errno == EAGAIN || errno == EINTR)) BIO_set_retry_write(bio);
    return static_cast<int>(sent);
}

long control_socket(BIO* bio, int command, long, void*) {
    // Nothing is buffered here, so a flush has always succeeded. It must say so, because the
    // library takes 0 for a failed flush and wouldn't get on with its handshake. Commands other
    // than these two give 0.
    return command == BIO_CTRL_FLUSH || (command == BIO_CTRL_EOF && BIO_test_flags(bio, BIO_FLAGS_IN_EOF));
}

// The library's way to the stream's socket. It never blocks, whatever the socket's mode, which thus needn't be changed
// for each call and changed back on every way out.
BIO* new_socket_bio(kiv_stream* stream) {
    // Made at the first use and then shared by all streams. If making it fails it stays null, so
    // the next stream tries again.
    static BIO_METHOD* method;
    if (!method) {
        if (!(method = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "stream socket"))) return nullptr;
        BIO_meth_set_read(method, read_socket);
        BIO_meth_set_write(method, write_socket);
        BIO_meth_set_ctrl(method, control_socket);
    }
    BIO* bio = BIO_new(method);
    // The BIO only borrows the stream. The method has no destroy function, so freeing the BIO
    // together with its handle leaves the socket open for the stream to close.
    if (bio) BIO_set_data(bio, stream);
    return bio;
}

// A pass phrase that doesn't fit counts as none.
int kiv_tls_passphrase(char* buffer, int size, int writing, void* passphrase) {
    // For a buffer of 1024 bytes a phrase of 1022 passes, since 1023 is less than 1024, while one
    // of 1023 is refused.
    if (passphrase && static_cast<string_view*>(passphrase)->size() + 1 >= static_cast<size_t>(size)) return 0;
    return kiv_openssl_passphrase_cb(buffer, size, writing, passphrase);
}

// Only the certificate is exchanged. With the entry's whole context the handle would lose the trusted CAs, the ALPN
// list and the DH parameters.
int kiv_tls_server_sni_select(SSL* handle, int*, void*) {
    const char* name = SSL_get_servername(handle, TLSEXT_NAMETYPE_host_name);
    if (!name) return SSL_TLSEXT_ERR_NOACK;
    // Entries are in the order of the script's array and the first match wins, so a broad pattern
    // placed early hides the narrower ones after it.
    for (const auto& [pattern, context] : state_of(handle)->sni_entries) {
        if (!kiv_tls_host_match(name, pattern)) continue;
        STACK_OF(X509)* chain = nullptr;
        SSL_CTX_get0_chain_certs(context, &chain);
        // The handle starts with the certificates of the main context, one for each key type. If,
        // say, an RSA one stayed beside the entry's ECDSA one, the library could still present the
        // wrong certificate to some clients.
        SSL_certs_clear(handle);
        // The getters lend their objects and the handle takes references of its own, so the
        // entry's context can serve further connections. If the exchange fails, the handshake ends
        // with an alert, as the handle has no usable certificate left.
        return SSL_use_cert_and_key(handle, SSL_CTX_get0_certificate(context), SSL_CTX_get0_privatekey(context), chain,
                                    true) == 1
                   ? SSL_TLSEXT_ERR_OK
                   : SSL_TLSEXT_ERR_ALERT_FATAL;
    }
    return SSL_TLSEXT_ERR_NOACK;
}

int kiv_tls_alpn_select(SSL* handle, const unsigned char** chosen, unsigned char* chosen_length,
                        const unsigned char* offered, unsigned offered_length, void*) {
    const std::string& list = state_of(handle)->alpn_list;
    // The server's list is searched first, so its order decides: with "h2,http/1.1" here and a
    // client that offers http/1.1 before h2, h2 is chosen. The result points into one of the two
    // lists, which is why this one is kept in the state and not in a local.
    const int result = SSL_select_next_proto(const_cast<unsigned char**>(chosen), chosen_length, bytes_of(list),
                                             static_cast<unsigned>(list.size()), offered, offered_length);
    // Without a common protocol the handshake goes on and simply names none.
    return result == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_NOACK;
}

void kiv_tls_handshake_watch(const SSL* handle, int where, int) {
    // The library reports many events here. Only the start of a handshake counts, whether the
    // first or a renegotiation.
    if (!(where & SSL_CB_HANDSHAKE_START)) return;
    kiv_tls_reneg_bucket& bucket = *state_of(handle)->reneg;
    const int64_t now = std::time(nullptr), previous = std::exchange(bucket.previous_handshake, now);
    // The connection's first handshake is no renegotiation, so it only leaves its time.
    if (!previous) return;
    const double limit = static_cast<double>(bucket.limit);
    const double windows =
        static_cast<double>(std::max<int64_t>(now - previous, 0)) / static_cast<double>(bucket.window);
    // A leaky bucket: tokens drain at the rate of limit per window, and each renegotiation adds
    // one. With limit 2 and window 300, a bucket of 2 that is touched after 150 seconds loses 1
    // and gains 1, which is still allowed. Touched at once it would reach 3 and be over the limit.
    // A clock set back drains nothing.
    bucket.tokens = std::max(bucket.tokens - windows * limit, 0.0) + 1;
    // Two flags, because they end separately: drops_client clears is_unreported as soon as it
    // reports, while should_close stays unless the script's callback answers true.
    if (bucket.tokens > limit) bucket.should_close = bucket.is_unreported = true;
}

// The names between the commas, each with its length in front.
bool parse_alpn_list(string_view names, std::string* list) {
    // Each comma gives way to a length byte and the first name gets one more, so the result is one
    // byte longer than the text. 65534 bytes thus become 65535, the most that a 16-bit length can
    // hold.
    if (names.size() >= 65535) return false;
    for (size_t start = 0; start <= names.size();) {
        // For "h2,http/1.1" the first name is "h2" and start moves to 3. No further comma is
        // found, so substr takes the remaining 8 bytes, and start becomes 12, past the text's 11,
        // which ends the loop.
        const string_view name = names.substr(start, names.find(',', start) - start);
        if (name.size() > 255) return false;
        list->append(1, static_cast<char>(name.size())).append(name);
        start += name.size() + 1;
    }
    return true;
}

// What the library would take for the path is no file's name, rather than that of another file.
const char* c_path(string_view path) { return path.find('\0') == path.npos ? path.data() : ""; }

// A file that an option names.
struct named_file {
    // Borrowed from the option's text and kept for warnings, which should show the name as the
    // script wrote it.
    const char* given;
    bool is_allowed; // else there was a warning
    bool exists;
    char path[PATH_MAX];

    // Members are initialised in the order of their declaration, so permission is asked before the
    // file system is touched. The path is filled only if exists is true and must not be read
    // otherwise.
    explicit named_file(string_view name)
        : given(name.data()), is_allowed(may_open(name)), exists(is_allowed && vare_realpath(c_path(name), path)) {}
};

// A null BIO gives null, so callers can pass on a file that couldn't be opened. The certificate is
// freed with the scope.
X509* read_cert(BIO* bio) {
    return own<X509_free>(bio ? PEM_read_bio_X509(bio, nullptr, kiv_openssl_passphrase_cb, nullptr) : nullptr);
}

// How many certificates of the stream's text were added.
int trust_certs_of(kiv_stream* file, X509_STORE* store) {
    auto is_line = [](string_view line, string_view text) {
        if (!vorn_take_prefix(line, text)) return false;
        // Nothing but a line end may follow the marker. The last line of a file may lack even
        // that.
        return line.empty() || line == "\n" || line == "\r\n";
    };
    int count = 0;
    smart_str pem{};
    while (vorn_string* line = kiv_stream_read_line(file, SIZE_MAX)) {
        const string_view text = vorn_view(line);
        // While pem is empty the loop is between certificates, where bundles often carry
        // descriptions, and those lines are skipped.
        if (pem.s || is_line(text, "-----BEGIN CERTIFICATE-----")) smart_str_append(&pem, text);
        if (pem.s && is_line(text, "-----END CERTIFICATE-----")) {
            // A scope for each certificate frees it at once, so a large bundle doesn't pile up in
            // memory. The store keeps its own reference. A block that can't be parsed or added
            // counts 0 and the next one is still tried.
            count += in_scope([&] {
                X509* cert = read_cert(read_bytes(vorn_view(pem.s)));
                return cert && X509_STORE_add_cert(store, cert);
            });
            smart_str_free(&pem);
        }
        vorn_string_release(line);
    }
    // A block that was begun but never ended is dropped.
    smart_str_free(&pem);
    return count;
}

bool trust_stream(const char* path, X509_STORE* store) {
    // This is asked before the file is opened, which for https:// might need the same file again.
    if (const kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(path, nullptr, 0);
        wrapper && wrapper->is_url) {
        vorn_error(E_WARNING, "remote cafile streams are disabled for security purposes");
        return false;
    }
    kiv_stream* file = _kiv_stream_open_wrapper_ex(path, "rb", 0, nullptr, nullptr);
    if (!file) {
        vorn_error(E_WARNING, "failed loading cafile stream: `%s'", path);
        return false;
    }
    const int count = trust_certs_of(file, store);
    kiv_stream_close(file);
    if (!count) vorn_error(E_WARNING, "no valid certs found cafile stream: `%s'", path);
    return count > 0;
}

// Tells clients whose certificates the server takes.
bool name_client_cas(SSL_CTX* context, const char* path) {
    BIO* file = read_file(path);
    bool has_any = false;
    while (X509* cert = read_cert(file)) has_any |= SSL_CTX_add_client_CA(context, cert) == 1;
    // The loop ends when no further certificate can be read, and at the end of the file that
    // leaves an error in the library's queue, which a later step could take for its own.
    ERR_clear_error();
    if (!has_any) vorn_error(E_WARNING, "SSL: failed loading CA names from cafile");
    return has_any;
}

// One set-up. Each step gives false when it has failed.
struct tls_builder {
    kiv_stream* stream;
    kiv_tls_state* tls;
    // Points to a local of build, so it is valid only while that runs. It stays null if the stream
    // has no such option.
    string_view* passphrase = nullptr;

    kiv_context_options options() const { return kiv_tls_options_of(stream); }
    optional<string_view> text(const char* name) const { return kiv_tls_text_option(stream, name); }

    // Runs one of the library's functions that read PEM files, which may need the pass phrase.
    template <class Load> bool loads(SSL_CTX* context, Load load) const {
        // The first error in the queue is examined below, so it must stem from this load.
        ERR_clear_error();
        SSL_CTX_set_default_passwd_cb(context, kiv_tls_passphrase);
        SSL_CTX_set_default_passwd_cb_userdata(context, passphrase);
        const bool is_loaded = load() == 1;
        // The context outlives the pass phrase, so the pointer mustn't stay in it.
        SSL_CTX_set_default_passwd_cb_userdata(context, nullptr);
        const int reason = ERR_GET_LIB(ERR_peek_error()) == ERR_LIB_SSL ? ERR_GET_REASON(ERR_peek_error()) : 0;
        if (reason == SSL_R_EE_KEY_TOO_SMALL || reason == SSL_R_CA_KEY_TOO_SMALL || reason == SSL_R_CA_MD_TOO_WEAK)
            kiv_tls_warn_of_weak_certificate("local");
        return is_loaded;
    }
    bool loads_chain(SSL_CTX* context, const char* path) const {
        return loads(context, [=] { return SSL_CTX_use_certificate_chain_file(context, path); });
    }
    bool loads_key(SSL_CTX* context, const char* path) const {
        return loads(context, [=] { return SSL_CTX_use_PrivateKey_file(context, path, SSL_FILETYPE_PEM); });
    }

    void set_versions(int method) const;
    void set_flags() const;
    const char* ca_location(const char* option, string_view directive) const;
    bool set_verification() const;
    bool set_ciphers() const;
    bool set_alpn() const;
    bool kiv_tls_use_local_cert() const;
    void use_dh_param() const;
    bool create_handle() const;
    SSL_CTX* kiv_tls_sni_context_new(const char* cert_path, const char* key_path) const;
    SSL_CTX* sni_context_for(const vval* value) const;
    bool kiv_tls_server_sni_setup() const;
    void limit_renegotiation() const;
    bool build(int method);
};

void tls_builder::set_versions(int method) const {
    static constexpr std::pair<int, int> versions[] = {
        {TLS_METHOD_1_0, TLS1_VERSION}, {TLS_METHOD_1_1, TLS1_1_VERSION}, {TLS_METHOD_1_2, TLS1_2_VERSION}};
    unsigned bits = method & (TLS_METHOD_1_0 | TLS_METHOD_1_1 | TLS_METHOD_1_2);
    if (!bits) bits = TLS_METHOD_1_2;
    int64_t lowest_bit = options().integer("min_proto_version").value_or(0);
    int64_t highest_bit = options().integer("max_proto_version").value_or(0);
    // The lowest and the highest bit that are set. Bits for 1.0 and 1.2 give a range that includes
    // 1.1 as well, since the library is told only its two ends. An explicit option replaces its
    // end of the range.
    if (!lowest_bit) lowest_bit = bits & -bits;
    if (!highest_bit) highest_bit = std::bit_floor(bits);

    // These stay as they are if no version lies in the range, as when the minimum is above the
    // maximum. Otherwise the table's rising order makes the last match the highest.
    int lowest = TLS1_2_VERSION, highest = TLS1_2_VERSION;
    for (auto [bit, version] : versions) {
        if (bit < lowest_bit || bit > highest_bit) continue;
        lowest = std::min(lowest, version);
        highest = version;
    }
    SSL_CTX_set_min_proto_version(tls->context, lowest);
    SSL_CTX_set_max_proto_version(tls->context, highest);

    // The library speaks the old versions at level 0 only. That is no reason to ask less of the peer's certificates.
    if (highest < TLS1_2_VERSION && !options().find("security_level")) {
        // The level has to be copied before the next line sets it to 0, or the certificate checks
        // would get 0 too.
        X509_VERIFY_PARAM_set_auth_level(SSL_CTX_get0_param(tls->context), SSL_CTX_get_security_level(tls->context));
        SSL_CTX_set_security_level(tls->context, 0);
    }
}

void tls_builder::set_flags() const {
    const kiv_context_options given = options();
    // SSL_OP_ALL would switch off the empty fragments that protect CBC ciphers in TLS 1.0, so that
    // bit is taken out.
    uint64_t flags = (SSL_OP_ALL & ~SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS) | SSL_OP_IGNORE_UNEXPECTED_EOF;
    if (given.is_on("no_ticket")) flags |= SSL_OP_NO_TICKET;
    if (given.is_on("disable_compression", true)) flags |= SSL_OP_NO_COMPRESSION;
    if (!tls->is_client && given.context && given.is_on("honor_cipher_order", true))
        flags |= SSL_OP_CIPHER_SERVER_PREFERENCE;
    // OpenSSL 3 refuses renegotiation by clients unless told otherwise. A script that sets any of
    // these options expects it, and limit_renegotiation then does the counting.
    if (given.find("reneg_limit") || given.find("reneg_window") || given.find("reneg_limit_callback"))
        flags |= SSL_OP_ALLOW_CLIENT_RENEGOTIATION;
    SSL_CTX_set_options(tls->context, flags);
    // Partial writes let SSL_write return after a record instead of after the whole text. Moving
    // buffers let write_record repeat a write from its own copy, at another address than the first
    // attempt.
    SSL_CTX_set_mode(tls->context,
                     SSL_MODE_RELEASE_BUFFERS | SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
}

// Null when neither is set.
const char* tls_builder::ca_location(const char* option, string_view directive) const {
    // The stream's option goes before the ini setting, and an empty setting counts as none.
    if (const auto given = text(option)) return c_path(*given);
    const char* setting = vorn_ini_string(directive);
    return setting && *setting ? setting : nullptr;
}

bool tls_builder::set_verification() const {
    // Nothing is loaded in this case, so the CA options aren't even looked at.
    if (!options().is_on("verify_peer", true)) {
        SSL_CTX_set_verify(tls->context, SSL_VERIFY_NONE, nullptr);
        return true;
    }
    const bool names_cas = !tls->is_client && options().find("cafile");
    const char* file = ca_location("cafile", "openssl.cafile");
    const char* folder = ca_location("capath", "openssl.capath");
    if (names_cas && !name_client_cas(tls->context, file)) return false;
    if (file || folder) {
        if (!SSL_CTX_load_verify_locations(tls->context, file, folder)) {
            ERR_clear_error();
            // The library opens plain files only. What it couldn't load is read once more through
            // the stream layer, which also knows other wrappers.
            if (file && !trust_stream(file, SSL_CTX_get_cert_store(tls->context))) return false;
        }
    } else if (tls->is_client && !SSL_CTX_set_default_verify_paths(tls->context)) {
        return fail("Unable to set default verify locations and no CA settings specified");
    }
    SSL_CTX_set_verify(tls->context, SSL_VERIFY_PEER, kiv_tls_chain_check);
    return true;
}

bool tls_builder::set_ciphers() const {
    if (SSL_CTX_set_cipher_list(tls->context, text("ciphers").value_or(OPENSSL_DEFAULT_STREAM_CIPHERS).data()) != 1)
        return false;
    // This has to come before the local certificate is loaded, because the level decides which
    // keys and digests the library accepts there.
    if (const auto level = options().integer("security_level")) {
        if (*level < 0 || *level > 5) kiv_warn("Security level must be between 0 and 5");
        SSL_CTX_set_security_level(tls->context, nearest_int(*level));
    }
    return true;
}

bool tls_builder::set_alpn() const {
    const auto names = text("alpn_protocols");
    if (!names) return true;
    std::string& list = tls->alpn_list;
    if (!parse_alpn_list(*names, &list)) return fail("Failed parsing comma-separated TLS ALPN protocol string");
    // The client's offer is copied into the context, while the server's callback reads the list
    // from the state at each handshake.
    if (tls->is_client) SSL_CTX_set_alpn_protos(tls->context, bytes_of(list), static_cast<unsigned>(list.size()));
    else SSL_CTX_set_alpn_select_cb(tls->context, kiv_tls_alpn_select, nullptr);
    return true;
}

bool tls_builder::kiv_tls_use_local_cert() const {
    const auto cert_name = text("local_cert");
    if (!cert_name) return true;
    const named_file cert{*cert_name};
    // A refused file fails the set-up. One that is allowed but can't be resolved is passed over,
    // and the set-up goes on without a local certificate.
    if (!cert.exists) return cert.is_allowed;
    if (!loads_chain(tls->context, cert.path))
        return fail("Unable to set local cert chain file `%s'; Check that your cafile/capath settings include details "
                    "of your certificate and its issuer",
                    cert.given);
    // Without local_pk the key is looked for in the certificate's own file, as one PEM file may
    // hold both.
    const named_file key{text("local_pk").value_or(cert.path)};
    if (!key.is_allowed) return false;
    if (key.exists && !loads_key(tls->context, key.path)) return fail("Unable to set private key file `%s'", key.path);
    if (!SSL_CTX_check_private_key(tls->context)) kiv_warn("Private key does not match certificate!");
    return true;
}

// Gives no result, since the server can do without these parameters: whatever goes wrong here at
// most costs a warning.
void tls_builder::use_dh_param() const {
    auto path = text("dh_param");
    if (!path || !may_open(*path)) return;
    BIO* file = read_file(c_path(*path));
    if (!file) return kiv_warn("invalid dh_param");
    DH* parameters = own<DH_free>(PEM_read_bio_DHparams(file, nullptr, kiv_openssl_passphrase_cb, nullptr));
    if (!parameters) return kiv_warn("failed reading DH params");
    if (SSL_CTX_set_tmp_dh(tls->context, parameters) <= 0) kiv_warn("failed assigning DH params");
}

bool tls_builder::create_handle() const {
    // The handle copies most settings from the context as it is now, so versions, ciphers and
    // certificates must be set before this.
    tls->handle = SSL_new(tls->context);
    BIO* socket = tls->handle ? new_socket_bio(stream) : nullptr;
    // The one BIO serves both directions, and the handle now owns it.
    if (socket) SSL_set_bio(tls->handle, socket, socket);
    // The callbacks find their stream through this entry, so no handshake may start without it.
    // After a failure the handle stays in the state, whose destructor frees it.
    return (socket && SSL_set_ex_data(tls->handle, kiv_openssl_stream_index, stream)) ||
           fail("SSL handle creation failure");
}

// The new context belongs to the scope. The result is null after a warning.
SSL_CTX* tls_builder::kiv_tls_sni_context_new(const char* cert_path, const char* key_path) const {
    SSL_CTX* context = own<SSL_CTX_free>(SSL_CTX_new(TLS_server_method()));
    // A new context has the library's default level. With the main context's level, the
    // certificates of all hosts are judged alike.
    if (context) SSL_CTX_set_security_level(context, SSL_CTX_get_security_level(tls->context));
    if (!context || !loads_chain(context, cert_path))
        fail("failed setting local cert chain file `%s'; check that your cafile/capath settings include details of "
             "your certificate and its issuer",
             cert_path);
    else if (!loads_key(context, key_path) || !SSL_CTX_check_private_key(context))
        fail("failed setting private key from file `%s'", key_path);
    else return context;
    return nullptr;
}

// The value names one file with both certificate and key, or is an array that names each.
SSL_CTX* tls_builder::sni_context_for(const vval* value) const {
    const vval held = hold(value);
    const vorn_array* names = held.is_array() ? hold_elements(held.arr) : nullptr;
    auto find_file = [&](const char* key, const char* content) -> optional<named_file> {
        // A plain string stands for every key asked for, while an array must have the key itself.
        const vval* name = names ? vorn_hash_str_find(names, key) : &held;
        if (!name) {
            fail("%s not present in the array", key);
            return std::nullopt;
        }
        const named_file file{vorn_view(hold_string(name))};
        if (file.exists) return file;
        // A file that isn't allowed has had its warning already.
        if (file.is_allowed) fail("failed setting local %s file `%s'; file not found", content, file.given);
        return std::nullopt;
    };
    const auto cert = find_file("local_cert", "cert chain");
    // With a string the certificate's file is also the key's.
    const auto key = cert && names ? find_file("local_pk", "private key") : cert;
    return key ? kiv_tls_sni_context_new(cert->path, key->path) : nullptr;
}

bool tls_builder::kiv_tls_server_sni_setup() const {
    const vval* option = options().is_on("SNI_enabled", true) ? options().find("SNI_server_certs") : nullptr;
    if (!option) return true;
    const vval certs = hold(option);
    if (!certs.is_array()) return fail("SNI_server_certs requires an array mapping host names to cert paths");
    if (!vorn_hash_num_elements(certs.arr)) return fail("SNI_server_certs host cert array must not be empty");
    for (vorn_hash_bucket& element : vorn_each(hold_elements(certs.arr))) {
        if (!element.key) return fail("SNI_server_certs array requires string host name keys");
        SSL_CTX* context = sni_context_for(&element.val);
        if (!context) return false;
        // The context is disowned only once the entry holds it, so it has an owner at every
        // moment. If a later element fails, the entries made so far are freed with the state.
        tls->sni_entries.push_back({std::string{vorn_view(element.key)}, context});
        disown(context);
    }
    SSL_CTX_set_tlsext_servername_callback(tls->context, kiv_tls_server_sni_select);
    return true;
}

void tls_builder::limit_renegotiation() const {
    const int64_t limit = options().integer("reneg_limit").value_or(DEFAULT_RENEG_LIMIT);
    // A negative limit means no counting: without a bucket neither the callback nor drops_client
    // does anything. A limit of 0 makes the first renegotiation one too many.
    if (limit < 0) return;
    const int64_t window = options().integer("reneg_window").value_or(DEFAULT_RENEG_WINDOW);
    // The window is a divisor in kiv_tls_handshake_watch, so it is at least 1. The bucket must
    // exist before the callback is set, as that uses it unchecked.
    tls->reneg = kiv_tls_reneg_bucket{limit, std::max<int64_t>(window, 1)};
    SSL_set_info_callback(tls->handle, kiv_tls_handshake_watch);
}

bool tls_builder::build(int method) {
    ERR_clear_error();
    tls->is_client = method & TLS_METHOD_CLIENT;
    tls->context = SSL_CTX_new(tls->is_client ? TLS_client_method() : TLS_server_method());
    if (!tls->context) return fail("SSL context creation failure");
    set_versions(method);
    set_flags();
    if (!set_verification()) return false;
    // Must live until build returns, since the loading of certificates and keys, also those for
    // SNI, reads it through the pointer.
    optional<string_view> given_passphrase = text("passphrase");
    if (given_passphrase) passphrase = &*given_passphrase;
    if (!set_ciphers() || !set_alpn() || !kiv_tls_use_local_cert()) return false;
    if (tls->is_client) return create_handle();

    if (options().find("rsa_key_size")) kiv_warn("rsa_key_size context option has been removed");
    use_dh_param();
    // The SNI callback may be set after the handle is made, because the library looks it up in the
    // context during the handshake. The renegotiation callback, in contrast, is set on the handle
    // itself.
    if (!create_handle() || !kiv_tls_server_sni_setup()) return false;
    limit_renegotiation();
    return true;
}

void resume_session(SSL* handle, const kiv_stream* session) {
    // The type of a stream's data depends on its operations, so this is checked before the data is
    // read. Failures here only warn, and the connection then makes a full handshake.
    if (session->ops != &kiv_tls_socket_ops) return kiv_warn("supplied session stream must be an SSL enabled stream");
    const kiv_tls_state* earlier = kiv_tls_data_of(session)->tls;
    if (!earlier) return kiv_warn("supplied SSL session stream is not initialized");
    SSL_copy_session_id(handle, earlier->handle);
}

// Lengths go in front, so that no two values have the same text.
bool append_term(std::string* terms, const vval* given, bool may_be_array = true) {
    // The string "ab" becomes its type's letter and then "2:ab".
    auto append = [=](string_view text) { *terms += std::to_string(text.size()) + ':' + std::string{text}; };
    const vval* value = vval_deref(const_cast<vval*>(given));
    // Objects and nested arrays get no text. kiv_tls_terms then gives none at all, and suits won't
    // reuse the connection.
    if (value->is_object() || (value->is_array() && !may_be_array)) return false;
    *terms += static_cast<char>('a' + value->tag);
    if (value->is_string()) append(vorn_view(value->str));
    if (value->is_long() || value->is_double()) append(std::to_string(value->num));
    if (!value->is_array()) return true;
    for (vorn_hash_bucket& element : vorn_each(value->arr)) {
        append(element.key ? vorn_view(element.key) : "");
        if (!append_term(terms, &element.val, false)) return false;
    }
    return true;
}

} // namespace

// Describes what a persistent connection was checked against and which client it speaks for. The
// text is stored at set-up and compared in suits, so an option that newly affects either has to be
// added to this list.
optional<std::string> kiv_tls_terms(kiv_stream_context* context) {
    std::string terms;
    for (const char* name : {"verify_peer", "verify_peer_name", "allow_self_signed", "cafile", "capath", "verify_depth",
                             "peer_name", "peer_fingerprint", "SNI_enabled", "local_cert", "local_pk", "alpn_protocols",
                             "ciphers", "security_level", "crypto_method", "min_proto_version", "max_proto_version"}) {
        const vval* option = kiv_context_options{context, "ssl"}.find(name);
        if (option && !append_term(&terms, option)) return std::nullopt;
        // Written for absent options too, so that each value keeps its place.
        terms += ';';
    }
    for (string_view directive : {"openssl.cafile", "openssl.capath"})
        terms.append(vorn_ini_string(directive.data(), directive.size(), false)).push_back('\0');
    return terms;
}

kiv_tls_state::~kiv_tls_state() {
    // After a set-up that gave up early some of these are null, which the library's free functions
    // ignore.
    SSL_free(handle);
    SSL_CTX_free(context);
    for (const kiv_tls_sni_entry& entry : sni_entries) SSL_CTX_free(entry.context);
}

int kiv_tls_setup(kiv_stream* stream, int method, kiv_stream* session) {
    kiv_tls_socket_data* data = kiv_tls_data_of(stream);
    if (!data->tls) {
        // Belongs to the scope until it is stored, so the caller must have one open. A failed
        // set-up leaves the stream without a state, and a later call can start afresh.
        auto* tls = own_new<kiv_tls_state>();
        // Only persistent streams are ever compared with a later request. The terms are taken
        // before build, which can run script code through its warnings.
        if (stream->is_persistent) tls->terms = kiv_tls_terms(kiv_stream_get_context(stream));
        if (!tls_builder{stream, tls}.build(method)) return -1;
        if (session) resume_session(tls->handle, session);
        (tls->is_client ? SSL_set_connect_state : SSL_set_accept_state)(tls->handle);
        if (!data->tls) { // or script code has set it up meanwhile
            // From here on the stream owns the state, and kiv_tls_socket_close deletes it.
            disown(data->tls = tls);
            return 0;
        }
    }
    // A stream that doesn't block comes here again until its handshake is done.
    if (!data->plain.is_blocked) return 0;
    kiv_warn("SSL/TLS already set-up for this stream");
    return -1;
}
