#include "mail.h"

#include <sys/syslog.h>
#include <sys/wait.h>
#include <sysexits.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>

#include "Vorn/base/vorn_smart_str.h"
#include "exec.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/path.h"
#include "ext/standard/strings/transform.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/kiv_from_above.h"
#include "main/kiv_info.h"
#include "main/streams/kiv_streams.h"
#include "page.h"

using std::string_view;

namespace {

// Null when the directive is not set.
const char* directive(string_view name) { return vorn_ini_string_ex(name.data(), name.size(), 0, nullptr); }

bool is_blank(char c) { return c == ' ' || c == '\t'; }
bool is_line_break(char c) { return c == '\r' || c == '\n'; }
bool fits_name(char c) { return c > ' ' && c <= '~' && c != ':'; }

// Whether the text starts with a line break behind which the same header goes on.
bool is_folding(string_view text) { return text.size() > 2 && text.starts_with("\r\n") && is_blank(text[2]); }

// A copy in which nothing starts another header. The caller frees it.
char* as_one_header(string_view text) {
    while (!text.empty() && std::isspace(static_cast<unsigned char>(text.back()))) text.remove_suffix(1);
    char* clean = _estrndup(text.data(), text.size());
    for (size_t at = 0; at < text.size(); ++at) {
        if (is_folding(text.substr(at))) at = text.find_first_not_of(" \t", at + 2) - 1;
        else if (std::iscntrl(static_cast<unsigned char>(text[at]))) clean[at] = ' ';
    }
    return clean;
}

// The caller frees the copy.
char* without_nuls(string_view text) {
    char* copy = _estrndup(text.data(), text.size());
    std::replace(copy, copy + text.size(), '\0', ' ');
    return copy;
}

bool is_valid_value(string_view value) {
    for (size_t at = 0; at < value.size(); ++at) {
        if (value[at] == '\0' || (value[at] == '\r' && !is_folding(value.substr(at)))) return false;
        if (value[at] == '\n' && (at + 1 == value.size() || !is_blank(value[at + 1]))) return false;
    }
    return true;
}

void add_line(smart_str* lines, vorn_string* name, vorn_string* value) {
    if (!std::ranges::all_of(vorn_view(name), fits_name))
        return kiv_warn("Header field name (%s) contains invalid chars", name->bytes);
    if (!is_valid_value(vorn_view(value)))
        return kiv_warn("Header field value (%s => %s) contains invalid chars or format", name->bytes, value->bytes);
    if (smart_str_length(lines)) smart_str_append(lines, "\r\n");
    smart_str_append(lines, name);
    smart_str_append(lines, ": ");
    smart_str_append(lines, value);
}

void add_repeated_header(smart_str* lines, vorn_string* name, vorn_array* values) {
    for (const char* single :
         {"cc", "bcc", "from", "sender", "reply-to", "orig-date", "message-id", "references", "in-reply-to"})
        if (vorn_string_equals_ci(name, single))
            return kiv_warn("'%s' header must be at most one header. Array is passed for '%s'", single, single);
    for (vorn_hash_bucket& bucket : vorn_each(values)) {
        vval* value = vval_deref(&bucket.val);
        if (bucket.key) kiv_warn("Multiple header key must be numeric index (%s)", bucket.key->bytes);
        else if (!value->is_string()) kiv_warn("Multiple header values must be string (%s)", name->bytes);
        else add_line(lines, name, value->str);
    }
}

void add_header(smart_str* lines, vorn_string* name, vval* value) {
    if (vorn_string_equals_ci(name, "to")) kiv_warn("Extra header cannot contain 'To' header");
    else if (vorn_string_equals_ci(name, "subject")) kiv_warn("Extra header cannot contain 'Subject' header");
    else if (value->is_string()) add_line(lines, name, value->str);
    else if (value->is_array()) add_repeated_header(lines, name, value->arr);
    else kiv_warn("Extra header element '%s' cannot be other than string or array.", name->bytes);
}

// An empty line would end the head, and so would a line break at either end of this text.
bool has_malformed_newlines(const char* headers) {
    if (!fits_name(*headers)) return true;
    for (const char* at = headers; *at; ++at)
        if (is_line_break(*at) && (!at[1] || at[1] == '\r' || at[1] == *at)) return true;
    return false;
}

void log_call(const char* log, const char* to, const char* subject, const char* headers) {
    bool to_syslog = std::strcmp(log, "syslog") == 0;
    char room[KIV_MAXPATHLEN];
    smart_str line{};
    if (!to_syslog) {
        vorn_string* date = kiv_format_date("[d-M-Y H:i:s e] ", kiv_time(), true);
        smart_str_append(&line, date);
        vorn_string_release(date);
        // Only now, since a warning about the time zone may have run script code.
        if (!kiv_may_open_log(&log, room)) return smart_str_free(&line);
    }
    smart_str_append_printf(&line, "mail() on [%s:%d]: To: %s -- Headers: %s -- Subject: %s",
                            vorn_get_executed_filename(), static_cast<int>(vorn_get_executed_lineno()), to, headers,
                            subject);
    std::replace_if(line.s->bytes, line.s->bytes + line.s->len, is_line_break, ' ');
    if (to_syslog) {
        smart_str_0(&line);
        kiv_syslog(LOG_NOTICE, "%s", line.s->bytes);
    } else if (kiv_stream* stream = _kiv_stream_open_wrapper_ex(
                   log, "a", STREAM_REPORT_ERRORS | STREAM_SKIP_OPEN_BASEDIR, nullptr, nullptr)) {
        smart_str_append(&line, '\n');
        _kiv_stream_write(stream, line.s->bytes, line.s->len);
        kiv_stream_close(stream);
    }
    smart_str_free(&line);
}

// The caller releases the result.
vorn_string* with_origin(const char* headers) {
    smart_str all{};
    if (core_globals.mail_x_header) {
        const char* path = vorn_get_executed_filename();
        vorn_string* name = kiv_basename(path, std::strlen(path), nullptr, 0);
        std::replace_if(name->bytes, name->bytes + name->len, is_line_break, ' ');
        smart_str_append_printf(&all, "X-KIV-Originating-Script: %ld:%s%s", kiv_statpage_uid(), name->bytes,
                                *headers ? "\n" : "");
        vorn_string_release(name);
    }
    smart_str_append(&all, headers);
    return smart_str_extract(&all);
}

bool write_whole(int descriptor, string_view text) {
    while (!text.empty()) {
        ssize_t written = write(descriptor, text.data(), text.size());
        if (written >= 0) text.remove_prefix(static_cast<size_t>(written));
        else if (errno != EINTR) return false;
    }
    return true;
}

// Nothing that could end the request happens while the pipe is open.
bool deliver(std::initializer_list<string_view> message, const char* extra_cmd) {
    const char* program = directive("sendmail_path");
    if (!program || !*program) return false;
    smart_str command{};
    smart_str_append_printf(&command, "%s%s%s", program, extra_cmd ? " " : "", extra_cmd ? extra_cmd : "");
    smart_str_0(&command);
    errno = 0;
    FILE* pipe = popen(command.s->bytes, "we");
    bool is_denied = errno == EACCES;
    smart_str_free(&command);
    if (!pipe) {
        kiv_warn("Could not execute mail delivery program '%s'", program);
        return false;
    }
    bool is_written =
        !is_denied && std::ranges::all_of(message, [=](string_view part) { return write_whole(fileno(pipe), part); });
    int status = pclose(pipe);
    if (is_denied) kiv_warn("Permission denied: unable to execute shell to run mail delivery binary '%s'", program);
    // After a temporary failure the message is queued.
    return is_written && WIFEXITED(status) && (WEXITSTATUS(status) == EX_OK || WEXITSTATUS(status) == EX_TEMPFAIL);
}

// The caller releases the result. Null after a warning.
vorn_string* header_text(vval* argument) {
    if (!argument) return vorn_empty_string;
    if (argument->is_array()) {
        vorn_string* lines = kiv_mail_build_headers(argument->arr);
        return lines ? lines : vorn_empty_string;
    }
    if (argument->is_string()) return kiv_trim(argument->str, nullptr, 0, KIV_TRIM_RIGHT);
    kiv_warn("headers parameter must be string or array");
    return nullptr;
}

void fn_mail(vorn_execute_data* frame, vval* return_value) {
    string_view to, subject, message, parameters;
    vval* additional_headers = nullptr;
    if (!read_args(frame, to, subject, message, OPTIONAL, additional_headers, parameters)) return;
    vorn_string* headers = header_text(additional_headers);
    if (!headers) return return_value->set_false();
    if (const char* forced = directive("mail.force_extra_parameters")) parameters = forced;

    char* texts[] = {without_nuls(to), without_nuls(subject), without_nuls(message), without_nuls(vorn_view(headers)),
                     parameters.data() ? without_nuls(parameters) : nullptr};
    vorn_string* extra_cmd = texts[4] ? kiv_escape_shell_cmd(texts[4]) : nullptr;
    return_value->set_bool(kiv_mail(texts[0], texts[1], texts[2], texts[3], extra_cmd ? extra_cmd->bytes : nullptr));
    vorn_string_release_maybe(extra_cmd);
    vorn_string_release(headers);
    for (char* text : texts) _efree(text);
}

void fn_ezmlm_hash(vorn_execute_data* frame, vval* return_value) {
    string_view address;
    if (!read_args(frame, address)) return;
    uint32_t hash = 5381;
    for (unsigned char c : address) hash = hash * 33 ^ static_cast<unsigned char>(std::tolower(c));
    return_value->set_long(hash % 53);
}

} // namespace

vorn_string* kiv_mail_build_headers(vorn_array* headers) {
    smart_str lines{};
    for (vorn_hash_bucket& bucket : vorn_each(headers)) {
        vval value; // an error handler may assign to it, if it is a reference
        vval_copy_deref(&value, &bucket.val);
        if (bucket.key) add_header(&lines, bucket.key, &value);
        else kiv_warn("Found numeric header (%ld)", static_cast<int64_t>(bucket.h));
        vval_release(&value);
    }
    return lines.s ? smart_str_extract(&lines) : nullptr;
}

int kiv_mail(const char* to, const char* subject, const char* message, const char* headers, const char* extra_cmd) {
    if (!headers) headers = "";
    char *clean_to = as_one_header(to), *clean_subject = as_one_header(subject);
    if (const char* log = core_globals.mail_log; log && *log) log_call(log, clean_to, clean_subject, headers);
    vorn_string* lines = with_origin(headers);
    bool is_sent = false;
    if (lines->len && has_malformed_newlines(lines->bytes))
        kiv_warn("Multiple or malformed newlines found in additional_header");
    else
        is_sent = deliver({"To: ", clean_to, "\nSubject: ", clean_subject, "\n", vorn_view(lines),
                           lines->len ? "\n\n" : "\n", message, "\n"},
                          extra_cmd);
    vorn_string_release(lines);
    _efree(clean_to);
    _efree(clean_subject);
    return is_sent;
}

void kiv_mail_module_info() { kiv_info_print_table_row(2, "Path to sendmail", directive("sendmail_path")); }

extern const kiv_submodule kiv_submodule_mail = {.name = "mail",
                                                 .info = [](vorn_module_entry*) { kiv_mail_module_info(); }};

extern const vorn_function_entry kiv_functions_mail[] = {
    function<"mail($to, $subject, $message, $additional_headers=, $additional_parameters=)">(fn_mail),
    function<"ezmlm_hash($addr)">(fn_ezmlm_hash),
    function_table_end,
};
