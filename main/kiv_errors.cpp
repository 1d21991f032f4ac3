// What becomes of an error: it is remembered, logged and displayed, and a fatal one ends the request.
#include "kiv_errors.h"

#include <fcntl.h>
#include <strings.h>
#include <syslog.h>
#include <unistd.h>

#include <cctype>
#include <cstdlib>
#include <ctime>

#include "Vorn/base/vorn_format.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_opcodes.h"
#include "kiv_basedir.h"
#include "kiv_from_above.h"
#include "kiv_output.h"
#include "zovu.h"

bool kiv_had_fatal_error;

extern "C" {
bool kiv_during_module_startup = true;
bool kiv_during_module_shutdown;
}

namespace {

// With this very format an error's text is HTML already.
constexpr char markup_format[] = "%s";

struct error_kind {
    const char* label;
    int priority;
};
error_kind kind_of(int level) {
    switch (level) {
    case E_ERROR:
    case E_CORE_ERROR:
    case E_COMPILE_ERROR:
    case E_USER_ERROR: return {"Fatal error", LOG_ERR};
    case E_RECOVERABLE_ERROR: return {"Recoverable fatal error", LOG_ERR};
    case E_WARNING:
    case E_CORE_WARNING:
    case E_COMPILE_WARNING:
    case E_USER_WARNING: return {"Warning", LOG_WARNING};
    case E_PARSE: return {"Parse error", LOG_ERR};
    case E_NOTICE:
    case E_USER_NOTICE: return {"Notice", LOG_NOTICE};
    case E_STRICT: return {"Strict Standards", LOG_INFO};
    case E_DEPRECATED:
    case E_USER_DEPRECATED: return {"Deprecated", LOG_INFO};
    default: return {"Unknown error", LOG_NOTICE};
    }
}

constexpr int script_levels = E_USER_ERROR | E_USER_WARNING | E_USER_NOTICE | E_USER_DEPRECATED;

struct error_report {
    int level;
    const char* message;
    bool is_markup;
    const char* file;
    uint32_t line;
};

const char* or_empty(const char* text) { return text ? text : ""; }

vorn_string* escape_html(const char* text) {
    size_t length = std::strlen(text);
    const char* charset = kiv_error_charset_hint();
    vorn_string* escaped = kiv_escape_html_entities(text, length, 0, ENT_COMPAT, charset);
    if (escaped->len || !length) return escaped;
    vorn_string_release(escaped); // there are invalid bytes
    return kiv_escape_html_entities(text, length, 0, ENT_COMPAT | ENT_SUBSTITUTE, charset);
}

bool is_repeated(const error_report& error) {
    if (!core_globals.ignore_repeated_errors || !core_globals.last_error_message) return false;
    if (std::strcmp(core_globals.last_error_message, error.message) != 0) return false;
    return core_globals.ignore_repeated_source || (core_globals.last_error_lineno == static_cast<int32_t>(error.line) &&
                                                   std::strcmp(core_globals.last_error_file, error.file) == 0);
}

void remember(const error_report& error) {
    auto keep = [](char*& kept, const char* text) { std::free(std::exchange(kept, pestrdup(text, true))); };
    core_globals.last_error_type = error.level;
    keep(core_globals.last_error_message, error.message);
    keep(core_globals.last_error_file, error.file);
    core_globals.last_error_lineno = static_cast<int32_t>(error.line);
}

// The directive track_errors: the text of the last error in a variable.
void track(const char* message) {
    if (!core_globals.track_errors || !kiv_get_module_initialized() || !executor_globals.active) return;
    constexpr std::string_view name = "kiv_errormsg";
    vval text = vorn_text_value(message);
    if (!executor_globals.current_execute_data)
        vorn_hash_str_update_ind(&executor_globals.symbol_table, name.data(), name.size(), &text);
    else if (vorn_set_local_var_str(name.data(), name.size(), &text, 0) != SUCCESS) vval_release(&text);
}

void log_error(const error_report& error) {
    error_kind kind = kind_of(error.level);
    char* line;
    vorn_spprintf(&line, 0, "KIV %s:  %s in %s on line %u", kind.label, error.message, error.file, error.line);
    kiv_log_err_with_severity(line, kind.priority);
    _efree(line);
}

bool is_command_line() {
    const char* name = or_empty(zovu_module_record.name);
    return std::strcmp(name, "cli") == 0 || std::strcmp(name, "cgi") == 0;
}

void display(const error_report& error) {
    const char* label = kind_of(error.level).label;
    const char *before = or_empty(core_globals.error_prepend_string),
               *after = or_empty(core_globals.error_append_string);
    bool as_xml = core_globals.xmlrpc_errors;
    if (!as_xml && !core_globals.html_errors) {
        if (core_globals.display_errors == KIV_DISPLAY_STDERR && is_command_line()) {
            std::fprintf(stderr, "%s: %s in %s on line %u\n", label, error.message, error.file, error.line);
            std::fflush(stderr);
        } else {
            kiv_printf("%s\n%s: %s in %s on line %u\n%s", before, label, error.message, error.file, error.line, after);
        }
        return;
    }
    // Scripts may put markup into their own messages; what the engine says can quote a visitor's input.
    bool is_ready = error.is_markup || (!as_xml && (error.level & script_levels));
    vorn_string* escaped = is_ready ? nullptr : escape_html(error.message);
    const char* message = escaped ? escaped->bytes : error.message;
    if (as_xml)
        kiv_printf("<?xml version=\"1.0\"?><methodResponse><fault><value><struct><member><name>faultCode</name><value>"
                   "<int>%ld</int></value></member><member><name>faultString</name><value><string>%s:%s in %s on line "
                   "%u</string></value></member></struct></value></fault></methodResponse>",
                   core_globals.xmlrpc_error_number, label, message, error.file, error.line);
    else
        kiv_printf("%s<br />\n<b>%s</b>:  %s in <b>%s</b> on line <b>%u</b><br />\n%s", before, label, message,
                   error.file, error.line, after);
    vorn_string_release_maybe(escaped);
}

bool may_display() {
    if (!core_globals.display_errors) return false;
    return core_globals.display_startup_errors ||
           (kiv_get_module_initialized() && !core_globals.during_request_startup);
}

void answer_server_error() {
    if (core_globals.display_errors || zovu_globals.headers_sent || zovu_globals.zovu_headers.http_response_code != 200)
        return;
    constexpr std::string_view line = "HTTP/1.0 500 Internal Server Error";
    zovu_header_line header{line.data(), line.size(), 0};
    zovu_header_op(HEADER_OP_REPLACE, &header);
}

bool ends_request_startup(int level) {
    return (level & E_FATAL_ERRORS) && core_globals.during_request_startup && !core_globals.modules_activated;
}

bool becomes_exception(int level) {
    return executor_globals.error_handling == EH_THROW &&
           (level & (E_WARNING | E_CORE_WARNING | E_COMPILE_WARNING | E_USER_WARNING | E_RECOVERABLE_ERROR));
}

struct error_origin {
    const char* class_name;
    const char* separator;
    const char* function; // null: it has none
};

error_origin find_origin() {
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    if (frame && frame->func && frame->func->is_user_code() && frame->opline &&
        frame->opline->opcode == VORN_INCLUDE_OR_EVAL) {
        const char* word = vorn_include_word(static_cast<int>(frame->opline->extended_value));
        return {"", "", word ? word : "Unknown"};
    }
    const char* function = get_active_function_name();
    if (!function || !*function) return {"", "", nullptr};
    const char* separator = "";
    const char* class_name = get_active_class_name(&separator);
    return {class_name, separator, function};
}

// "function.str-repeat", "domnode.append-child"
char* derive_reference(const error_origin& origin) {
    const char* function = origin.function + std::strspn(origin.function, "_");
    char* reference;
    size_t length =
        vorn_spprintf(&reference, 0, "%s.%s", *origin.class_name ? origin.class_name : "function", function);
    for (char* c = reference; *c; ++c)
        if (*c == '_') *c = '-';
    vorn_str_tolower(reference, length);
    return reference;
}

// "origin [<a href='root/function.str-repeat.html#anchor'>function.str-repeat</a>]: text"
char* with_link(const char* origin, const char* given, const char* text) {
    const char *root = core_globals.docref_root, *extension = or_empty(core_globals.docref_ext), *anchor = "";
    char* reference = _estrdup(given);
    if (std::string_view{given}.starts_with("http://")) {
        root = extension = "";
    } else if (char* hash = std::strrchr(reference, '#')) {
        anchor = given + (hash - reference);
        *hash = 0;
    }
    char* message;
    vorn_spprintf(&message, 0, "%s [<a href='%s%s%s%s'>%s%s</a>]: %s", origin, root, reference, extension, anchor,
                  reference, extension, text);
    _efree(reference);
    return message;
}

void report_missing_file(const char* docref, int level, const char* format, const char* name) {
    if (executor_globals.exception) return; // out of the attempt to open it: the script gets that
    char* shown = kiv_strip_url_passwd(_estrdup(name));
    kiv_error_docref0(docref, level, format, shown, or_empty(core_globals.include_path));
    _efree(shown);
}

void log_script_name() {
    time_t now = std::time(nullptr);
    tm local;
    char text[64], line[4096];
    const char* when = localtime_r(&now, &local) ? asctime_r(&local, text) : nullptr;
    const char* script = zovu_globals.request_info.path_translated;
    qz_kiv_snprintf(line, sizeof line, "[%.*s]  Script:  '%s'\n", when ? static_cast<int>(std::strcspn(when, "\n")) : 4,
                    when ? when : "null", script ? script : "-");
    std::fputs(line, stderr);
}

} // namespace

extern "C" {

void kiv_error_callback(int level, const char* filename, uint32_t lineno, const char* format, va_list arguments) {
    char* message;
    vorn_vspprintf(&message, static_cast<size_t>(core_globals.log_errors_max_len), format, arguments);
    error_report error{level, message, format == markup_format, filename ? filename : "Unknown", lineno};
    bool initialized = kiv_get_module_initialized();

    if (becomes_exception(level)) {
        if (!executor_globals.exception)
            vorn_throw_error_exception(executor_globals.error_exception_class, message, 0, level);
        return _efree(message);
    }

    bool is_news = !is_repeated(error);
    if (is_news) {
        remember(error);
        const bool is_unseen = !initialized || ends_request_startup(level); // so the log must tell
        if ((executor_globals.error_reporting & level) || (level & E_CORE) || ends_request_startup(level)) {
            if (core_globals.log_errors || is_unseen) log_error(error);
            if (may_display()) display(error);
        }
    }

    if (level == E_CORE_ERROR && !initialized) std::exit(-2);
    if (level & E_FATAL_ERRORS) {
        executor_globals.exit_status = 255;
        if (initialized) answer_server_error();
        if (initialized && level != E_PARSE) {
            vorn_set_memory_limit(static_cast<size_t>(core_globals.memory_limit));
            _efree(message);
            kiv_had_fatal_error = true;
            vorn_objects_store_drop_destructors(&executor_globals.objects_store);
            vorn_bailout();
        }
    }
    if (is_news) track(message);
    _efree(message);
}

void kiv_verror(const char* docref, const char* params, int level, const char* format, va_list arguments) {
    const bool as_html = core_globals.html_errors && !becomes_exception(level); // an exception's message is plain text
    char* text;
    vorn_vspprintf(&text, 0, format, arguments);
    auto escape = [as_html](char*& plain) {
        if (!as_html) return;
        vorn_string* escaped = escape_html(plain);
        _efree(plain);
        plain = _estrndup(escaped->bytes, escaped->len);
        vorn_string_release(escaped);
    };
    escape(text);

    error_origin from{"", "", nullptr};
    char* origin;
    if (kiv_during_module_startup) origin = _estrdup("KIV Startup");
    else if (kiv_during_module_shutdown) origin = _estrdup("KIV Shutdown");
    else if (from = find_origin(); !from.function) origin = _estrdup("Unknown");
    else vorn_spprintf(&origin, 0, "%s%s%s(%s)", from.class_name, from.separator, from.function, params);
    escape(origin);

    char* message;
    if (from.function && as_html && core_globals.docref_root && *core_globals.docref_root) {
        // A reference that is only an anchor belongs to the function's own page.
        bool is_anchor = docref && *docref == '#';
        char* reference = docref && !is_anchor ? _estrdup(docref) : derive_reference(from);
        if (is_anchor) {
            char* page = reference;
            vorn_spprintf(&reference, 0, "%s%s", page, docref);
            _efree(page);
        }
        message = with_link(origin, reference, text);
        _efree(reference);
    } else {
        vorn_spprintf(&message, 0, "%s: %s", origin, text);
    }
    _efree(origin);

    bool is_for_script =
        !executor_globals.user_error_handler.is_undef() && (executor_globals.user_error_handler_mask & level);
    if (!is_for_script) track(text);
    _efree(text);
    vorn_error(level, as_html ? markup_format : "%s", message);
    _efree(message);
}

void kiv_error_docref0(const char* docref, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    kiv_verror(docref, "", level, format, arguments);
    va_end(arguments);
}

void kiv_warn(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    kiv_verror(nullptr, "", E_WARNING, format, arguments);
    va_end(arguments);
}

void kiv_error_docref1(const char* docref, const char* param1, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    kiv_verror(docref, param1, level, format, arguments);
    va_end(arguments);
}

void kiv_error_docref2(const char* docref, const char* param1, const char* param2, int level, const char* format, ...) {
    char* params;
    vorn_spprintf(&params, 0, "%s,%s", param1, param2);
    va_list arguments;
    va_start(arguments, format);
    kiv_verror(docref, params, level, format, arguments);
    va_end(arguments);
    _efree(params);
}

void kiv_message_handler(int message, const void* data) {
    const char* name = static_cast<const char*>(data);
    switch (message) {
    case VORN_MESSAGE_INCLUDE_FAILED:
        return report_missing_file("function.include", E_WARNING,
                                   "Failed opening '%s' for inclusion (include_path='%s')", name);
    case VORN_MESSAGE_REQUIRE_FAILED:
        return report_missing_file("function.require", E_COMPILE_ERROR,
                                   "Failed opening required '%s' (include_path='%s')", name);
    case VORN_MESSAGE_HIGHLIGHT_FAILED:
        return report_missing_file(nullptr, E_WARNING, "Failed opening '%s' for highlighting", name);
    case VORN_MESSAGE_LOG_SCRIPT_NAME: return log_script_name();
    default: return;
    }
}

void kiv_log_err_with_severity(const char* message, int priority) {
    if (core_globals.in_error_log) return;
    core_globals.in_error_log = true;
    auto write_to_file = [message] {
        vorn_string* date = kiv_format_date("d-M-Y H:i:s e", kiv_time(), true);
        char* line;
        size_t length = vorn_spprintf(&line, 0, "[%s] %s\n", date->bytes, message);
        // A warning about the time zone may have run script code, so the name is read and checked only now.
        const char* path = core_globals.error_log;
        char room[KIV_MAXPATHLEN];
        int fd =
            path && kiv_may_open_log(&path, room) ? open(path, O_CREAT | O_APPEND | O_WRONLY | O_CLOEXEC, 0644) : -1;
        bool is_written = fd >= 0 && write(fd, line, length) == static_cast<ssize_t>(length);
        if (fd >= 0) close(fd);
        _efree(line);
        vorn_string_release(date);
        return is_written;
    };
    const char* target = core_globals.error_log;
    if (target && std::strcmp(target, "syslog") == 0) kiv_syslog(priority, "%s", message);
    else if ((!target || !write_to_file()) && zovu_module_record.log_message)
        zovu_module_record.log_message(message, priority);
    core_globals.in_error_log = false;
}

void kiv_openlog(const char* ident, int option, int facility) {
    openlog(ident, option, facility);
    core_globals.have_called_openlog = true;
}

void kiv_syslog(int priority, const char* format, ...) {
    if (!core_globals.have_called_openlog)
        kiv_openlog(core_globals.syslog_ident, 0, static_cast<int>(core_globals.syslog_facility));
    va_list arguments;
    va_start(arguments, format);
    char* text;
    size_t length = vorn_vspprintf(&text, 0, format, arguments);
    va_end(arguments);

    const int64_t filter = core_globals.syslog_filter;
    if (filter == KIV_SYSLOG_FILTER_RAW) {
        syslog(priority, "%.*s", static_cast<int>(length), text);
        return _efree(text);
    }
    smart_string line{};
    auto send = [&line, priority] {
        syslog(priority, "%.*s", static_cast<int>(line.len), or_empty(line.c));
        line.len = 0;
    };
    for (char c : std::string_view{text, length}) {
        auto byte = static_cast<unsigned char>(c);
        bool is_kept = byte >= 0x80                  ? filter != KIV_SYSLOG_FILTER_ASCII
                       : byte >= 0x20 && byte < 0x7F ? true
                                                     : filter == KIV_SYSLOG_FILTER_ALL;
        if (c == '\n') send();
        else if (is_kept) smart_string_append(&line, c);
        else qz_kiv_snprintf(smart_string_extend(&line, 4), 5, "\\x%02x", byte);
    }
    send();
    smart_string_free(&line);
    _efree(text);
}

void _kiv_emit_fd_setsize_warning(int max_fd) {
    kiv_warn("You MUST recompile KIV with a larger value of FD_SETSIZE.\n"
             "It is set to %d, but you have descriptors numbered at least as high as %d.\n"
             " --enable-fd-setsize=%d is recommended, but you may want to set it\n"
             "to equal the maximum number of open files supported by your system,\n"
             "in order to avoid seeing this error again at a later date.",
             FD_SETSIZE, max_fd, (max_fd + 1024) & ~1023);
}

const char* kiv_error_charset_hint() {
    static constexpr const char* known[] = {
        "ISO-8859-1", "ISO8859-1", "ISO-8859-15", "ISO8859-15", "utf-8",        "cp1252",     "Windows-1252",
        "1252",       "BIG5",      "950",         "GB2312",     "936",          "BIG5-HKSCS", "Shift_JIS",
        "SJIS",       "932",       "SJIS-win",    "CP932",      "EUCJP",        "EUC-JP",     "eucJP-win",
        "KOI8-R",     "koi8-ru",   "koi8r",       "cp1251",     "Windows-1251", "win-1251",   "iso8859-5",
        "iso-8859-5", "cp866",     "866",         "ibm866",     "MacRoman"};
    if (!zovu_globals.default_charset) return nullptr;
    for (const char* charset : known)
        if (vorn_equals_ci(charset, zovu_globals.default_charset)) return charset;
    return nullptr;
}
}
