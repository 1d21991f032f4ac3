#include "ftp_control.h"

#include <cstdlib>
#include <utility>

#include "Vorn/runtime/vorn.h"
#include "ext/standard/basic_globals.h"
#include "main/streams/transports.h"

using std::string_view;

namespace {

constexpr uint16_t FTP_PORT = 21;
constexpr char DIGITS[] = "0123456789";

bool fail(const kiv_ftp_control* control, const char* reason) {
    kiv_stream_wrapper_log_error(control->wrapper, control->options, "%s", reason);
    return false;
}

kiv_stream* connect_to(const kiv_ftp_control* control, string_view host, uint16_t port, vorn_string** error) {
    vorn_string* address = vorn_strpprintf(0, "tcp://%.*s:%d", static_cast<int>(host.size()), host.data(), port);
    kiv_stream* stream =
        _kiv_stream_xport_create(address->bytes, address->len, STREAM_REPORT_ERRORS, XPORT_FLAG_CONNECT, nullptr,
                                 nullptr, control->context, error, nullptr);
    vorn_string_release(address);
    return stream;
}

bool secure(kiv_ftp_control* control) {
    const bool is_old = control->ask("AUTH", "TLS") != 234;
    if (is_old && control->ask("AUTH", "SSL") != 334) return fail(control, "Server doesn't support FTPS.");
    if (!kiv_start_tls(control->stream, vorn_view(control->url->host)))
        return fail(control, "Unable to activate SSL mode");
    control->ask("PBSZ", "0");
    control->data_uses_tls = control->does("PROT", "P") || is_old;
    return true;
}

// The URL's user or password, decoded, or a copy of what stands in for it.
vorn_string* credential(const vorn_string* part, const char* otherwise) {
    return part ? kiv_decoded_part(part, kiv_raw_url_decode) : vorn_string_init(string_view{otherwise});
}

bool send_password(kiv_ftp_control* control) {
    kiv_notify(control->context, STREAM_NOTIFY_AUTH_REQUIRED, control->reply);
    vorn_string* password =
        credential(control->url->pass, file_globals.from_address ? file_globals.from_address : "anonymous");
    const bool is_valid = !kiv_has_control_character(vorn_view(password));
    if (is_valid) control->ask("PASS", password->bytes);
    vorn_string_release(password);
    if (!is_valid) return fail(control, "Invalid password ..."); // as in URLs, it is kept out of logs
    kiv_notify(control->context, STREAM_NOTIFY_AUTH_RESULT, control->reply, control->code,
               control->is_done() ? STREAM_NOTIFY_SEVERITY_INFO : STREAM_NOTIFY_SEVERITY_ERR);
    return control->is_done();
}

bool log_in(kiv_ftp_control* control) {
    vorn_string* user = credential(control->url->user, "anonymous");
    const bool is_valid = !kiv_has_control_character(vorn_view(user));
    if (is_valid) control->ask("USER", user->bytes);
    else kiv_stream_wrapper_log_error(control->wrapper, control->options, "Invalid login %s", user->bytes);
    vorn_string_release(user);
    return is_valid && (control->wants_more() ? send_password(control) : control->is_done());
}

bool start_session(kiv_ftp_control* control) {
    const kiv_url* url = control->url;
    if (!url || !url->scheme || !url->host || !url->path) return false;
    control->stream = connect_to(control, vorn_view(url->host), url->port ? url->port : FTP_PORT, nullptr);
    if (!control->stream) return false;
    kiv_notify(control->context, STREAM_NOTIFY_CONNECT);
    control->read_reply();
    if (!control->is_done()) {
        kiv_notify(control->context, STREAM_NOTIFY_FAILURE, control->reply, control->code, STREAM_NOTIFY_SEVERITY_ERR);
        return false;
    }
    const bool uses_tls = url->scheme->len > 3 && (url->scheme->bytes[3] | 0x20) == 's';
    return (!uses_tls || secure(control)) && log_in(control);
}

// From "(|||6446|)".
uint16_t extended_port(const char* text) {
    for (int bars = 0; bars < 3; ++bars, ++text)
        if (!(text = std::strchr(text, '|'))) return 0;
    return static_cast<uint16_t>(std::strtoul(text, nullptr, 10));
}

// From "(127,0,0,1,25,46)". The address is passed over: a server could send its client to any host with it.
uint16_t passive_port(const char* text) {
    text += std::strcspn(text, DIGITS);
    for (int numbers = 0; numbers < 4; ++numbers) {
        text += std::strspn(text, DIGITS);
        if (*text++ != ',') return 0;
    }
    char* end;
    const uint64_t high = std::strtoul(text, &end, 10);
    return *end == ',' ? static_cast<uint16_t>(high * 256 + std::strtoul(end + 1, nullptr, 10)) : 0;
}

} // namespace

int kiv_ftp_control::read_reply() {
    *reply = 0;
    size_t length, total = 0;
    while (_kiv_stream_get_line(stream, reply, sizeof reply, &length)) {
        if (std::strspn(reply, DIGITS) == 3 && reply[3] == ' ') break;
        if ((total += length) > MAX_ANSWER_HEAD) {
            *reply = 0;
            break;
        }
    }
    return code = static_cast<int>(std::strtol(reply, nullptr, 10));
}

void kiv_ftp_control::send(const char* verb, const char* argument) const {
    _kiv_stream_printf(stream, "%s%s%s\r\n", verb, argument ? " " : "", argument ? argument : "");
}

void kiv_ftp_control::close() {
    if (stream) kiv_stream_close(std::exchange(stream, nullptr));
    if (url) kiv_url_free(std::exchange(url, nullptr));
}

kiv_url* kiv_ftp_url_parse(const char* text) {
    kiv_url* url = kiv_url_parse(text);
    if (!url || !url->scheme || !url->host || !url->path) return url;
    const string_view whole{text};
    vorn_string* path = vorn_string_init(whole.substr(whole.find('/', whole.find("//") + 2)));
    kiv_replace_controlchars_ex(path->bytes, path->len);
    vorn_string_release(std::exchange(url->path, path));
    return url;
}

bool kiv_ftp_connect(kiv_ftp_control* control, const char* url) {
    control->url = kiv_ftp_url_parse(url);
    if (start_session(control)) return true;
    control->close();
    return false;
}

uint16_t kiv_ftp_passive(kiv_ftp_control* control) {
    if (control->ask("EPSV") == 229) return extended_port(control->reply + 3);
    return control->ask("PASV") == 227 ? passive_port(control->reply + 3) : 0;
}

kiv_stream* kiv_ftp_connect_data(kiv_ftp_control* control, uint16_t port) {
    vorn_string *peer = nullptr, *error = nullptr;
    kiv_stream* data = nullptr;
    if (kiv_stream_xport_get_name(control->stream, true, &peer, nullptr, nullptr) == 0 && peer)
        data = connect_to(control, vorn_view(peer).substr(0, vorn_view(peer).rfind(':')), port, &error);
    if (!data) *control->reply = 0;
    if (error)
        kiv_stream_wrapper_log_error(control->wrapper, control->options, "Failed to set up data channel: %s",
                                     error->bytes);
    vorn_string_release_maybe(peer);
    vorn_string_release_maybe(error);
    return data;
}

bool kiv_ftp_begin_transfer(kiv_ftp_control* control, kiv_stream* data) {
    if (control->read_reply() != 150 && control->code != 125) return false;
    // Many servers take data only from who resumes the session of the commands.
    if (!control->data_uses_tls || kiv_start_tls(data, vorn_view(control->url->host), control->stream)) return true;
    *control->reply = 0;
    return fail(control, "Unable to activate SSL mode");
}
