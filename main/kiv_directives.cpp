// The core directives: their defaults, who may change them, and what a change does.
#include <strings.h>

#include <cstdlib>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "Vorn/vm/vorn_globals.h"
#include "kiv_basedir.h"
#include "kiv_from_above.h"
#include "kiv_output.h"
#include "zovu.h"

namespace {

template <class Number> struct named_value {
    std::string_view name;
    Number value;
};

// Stores the number that the text names.
template <class Number, size_t N>
int store_named(const named_value<Number> (&names)[N], const vorn_string* value, int64_t* to) {
    if (value)
        for (const auto& known : names)
            if (vorn_string_equals(value, known.name)) {
                *to = known.value;
                return SUCCESS;
            }
    return FAILURE;
}

VORN_INI_HANDLER(OnUpdateDisplayErrorsMode) {
    core_globals.display_errors = kiv_display_errors_mode(value ? value->bytes : nullptr, value ? value->len : 0);
    return SUCCESS;
}

void kiv_display_errors_displayer(vorn_ini_entry* entry, int type) {
    const vorn_string* value = type == VORN_INI_DISPLAY_ORIG && entry->modified ? entry->orig_value : entry->value;
    uint8_t mode = kiv_display_errors_mode(value ? value->bytes : nullptr, value ? value->len : 0);
    std::string_view interface = zovu_module_record.name ? zovu_module_record.name : "";
    bool tells_where = interface == "cli" || interface == "cgi";
    std::string_view shown = mode == KIV_DISPLAY_OFF      ? "Off"
                             : !tells_where               ? "On"
                             : mode == KIV_DISPLAY_STDOUT ? "STDOUT"
                                                          : "STDERR";
    kiv_output_write(shown.data(), shown.size());
}

// How many digits are printed; −1: as many as it takes.
int store_precision(const vorn_string* value, int64_t* to) {
    int64_t digits = value ? vorn_atol(value->bytes, value->len) : 0;
    if (digits < -1) return FAILURE;
    *to = digits;
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdatePrecisionValue) { return store_precision(value, &executor_globals.precision); }
VORN_INI_HANDLER(OnUpdateSerializePrecisionValue) { return store_precision(value, &core_globals.serialize_precision); }

VORN_INI_HANDLER(OnUpdateMemoryLimitValue) {
    core_globals.memory_limit = value ? vorn_atol(value->bytes, value->len) : int64_t{1} << 30;
    return vorn_set_memory_limit(static_cast<size_t>(core_globals.memory_limit));
}

VORN_INI_HANDLER(OnUpdateExecutionTimeLimit) {
    int64_t seconds = value ? vorn_atol(value->bytes, value->len) : 0;
    if (stage == VORN_INI_STAGE_STARTUP) {
        executor_globals.timeout_seconds = seconds;
    } else {
        vorn_unset_timeout();
        vorn_set_timeout(seconds, 0);
    }
    return SUCCESS;
}

template <kiv_log log> VORN_INI_HANDLER(OnUpdateLogPath) {
    const bool is_file = value && !(log == KIV_ERROR_LOG && vorn_string_equals(value, "syslog"));
    if (!kiv_name_log(log, is_file ? value->bytes : nullptr, stage)) return FAILURE;
    return OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage);
}

// The value becomes part of a header's line.
VORN_INI_HANDLER(OnUpdateHeaderText) {
    constexpr std::string_view line_ends{"\r\n\0", 3};
    if (value && vorn_view(value).find_first_of(line_ends) != line_ends.npos) return FAILURE;
    return OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage);
}

// These go to the mail program's command line.
VORN_INI_HANDLER(OnUpdateMailExtraGuard) { return stage == VORN_INI_STAGE_PERDIR_FILE ? FAILURE : SUCCESS; }

VORN_INI_HANDLER(OnChangeBrowscap) { return kiv_browscap_change(value ? value->bytes : "", stage); }

VORN_INI_HANDLER(OnUpdateSyslogFacilityName) {
    static constexpr named_value<int> facilities[] = {
        {"LOG_AUTH", 32},    {"auth", 32},        {"security", 32},    {"LOG_AUTHPRIV", 80}, {"authpriv", 80},
        {"LOG_CRON", 72},    {"cron", 72},        {"LOG_DAEMON", 24},  {"daemon", 24},       {"LOG_FTP", 88},
        {"ftp", 88},         {"LOG_KERN", 0},     {"kern", 0},         {"LOG_LPR", 48},      {"lpr", 48},
        {"LOG_MAIL", 16},    {"mail", 16},        {"LOG_NEWS", 56},    {"news", 56},         {"LOG_SYSLOG", 40},
        {"syslog", 40},      {"LOG_USER", 8},     {"user", 8},         {"LOG_UUCP", 64},     {"uucp", 64},
        {"LOG_LOCAL0", 128}, {"local0", 128},     {"LOG_LOCAL1", 136}, {"local1", 136},      {"LOG_LOCAL2", 144},
        {"local2", 144},     {"LOG_LOCAL3", 152}, {"local3", 152},     {"LOG_LOCAL4", 160},  {"local4", 160},
        {"LOG_LOCAL5", 168}, {"local5", 168},     {"LOG_LOCAL6", 176}, {"local6", 176},      {"LOG_LOCAL7", 184},
        {"local7", 184},
    };
    return store_named(facilities, value, &core_globals.syslog_facility);
}

VORN_INI_HANDLER(OnUpdateSyslogFilterName) {
    static constexpr named_value<int> filters[] = {
        {"all", KIV_SYSLOG_FILTER_ALL},
        {"no-ctrl", KIV_SYSLOG_FILTER_NO_CTRL},
        {"ascii", KIV_SYSLOG_FILTER_ASCII},
        {"raw", KIV_SYSLOG_FILTER_RAW},
    };
    return store_named(filters, value, &core_globals.syslog_filter);
}

} // namespace

extern "C" {

uint8_t kiv_display_errors_mode(const char* text, size_t length) {
    if (!text) return KIV_DISPLAY_STDOUT;
    for (std::string_view word : {"on", "yes", "true", "stdout"})
        if (vorn_equals_ci({text, length}, word)) return KIV_DISPLAY_STDOUT;
    if (vorn_equals_ci({text, length}, "stderr")) return KIV_DISPLAY_STDERR;
    int64_t mode = vorn_atol(text, length);
    return mode >= KIV_DISPLAY_OFF && mode <= KIV_DISPLAY_STDERR ? static_cast<uint8_t>(mode)
                                                                 : uint8_t{KIV_DISPLAY_STDOUT};
}

void kiv_register_core_directives() {
    using core = kiv_core_globals;
    constexpr int PERDIR = INI_PERDIR | INI_SYSTEM, SYSTEM = INI_SYSTEM;
    core* c = &core_globals;
    zovu_module_globals* zovu = &zovu_globals;
    auto color = [](const char* name, const char* value) {
        return ini_entry(name, value, INI_ALL, nullptr, nullptr, nullptr, nullptr, vorn_ini_color_displayer_cb);
    };
    const vorn_ini_entry_def entries[] = {
        color("highlight.comment", "#FF8000"),
        color("highlight.default", "#0000BB"),
        color("highlight.html", "#000000"),
        color("highlight.keyword", "#007700"),
        color("highlight.string", "#DD0000"),
        ini_entry("display_errors", "1", INI_ALL, OnUpdateDisplayErrorsMode, nullptr, nullptr, nullptr,
                  kiv_display_errors_displayer),
        ini_bool("display_startup_errors", "0", INI_ALL, c, &core::display_startup_errors),
        ini_bool("enable_dl", "1", SYSTEM, c, &core::enable_dl),
        ini_bool("expose_kiv", "1", SYSTEM, c, &core::expose_kiv),
        ini_field("docref_root", "", INI_ALL, OnUpdateString, c, &core::docref_root),
        ini_field("docref_ext", "", INI_ALL, OnUpdateString, c, &core::docref_ext),
        ini_bool("html_errors", "1", INI_ALL, c, &core::html_errors),
        ini_bool("xmlrpc_errors", "0", SYSTEM, c, &core::xmlrpc_errors),
        ini_field("xmlrpc_error_number", "0", INI_ALL, OnUpdateLong, c, &core::xmlrpc_error_number),
        ini_field("max_input_time", "-1", PERDIR, OnUpdateLong, c, &core::max_input_time),
        ini_bool("ignore_user_abort", "0", INI_ALL, c, &core::ignore_user_abort),
        ini_bool("implicit_flush", "0", INI_ALL, c, &core::implicit_flush),
        ini_bool("log_errors", "0", INI_ALL, c, &core::log_errors),
        ini_field("log_errors_max_len", "1024", INI_ALL, OnUpdateLong, c, &core::log_errors_max_len),
        ini_bool("ignore_repeated_errors", "0", INI_ALL, c, &core::ignore_repeated_errors),
        ini_bool("ignore_repeated_source", "0", INI_ALL, c, &core::ignore_repeated_source),
        ini_bool("report_memleaks", "1", INI_ALL, c, &core::report_memleaks),
        ini_bool("report_vorn_debug", "1", INI_ALL, c, &core::report_vorn_debug),
        ini_field("output_buffering", "0", PERDIR, OnUpdateLong, c, &core::output_buffering),
        ini_field("output_handler", nullptr, PERDIR, OnUpdateString, c, &core::output_handler),
        ini_bool("register_argc_argv", "1", PERDIR, c, &core::register_argc_argv),
        ini_bool("auto_globals_jit", "1", PERDIR, c, &core::auto_globals_jit),
        ini_bool("short_open_tag", "1", PERDIR, &compiler_globals, &vorn_compiler_globals::short_tags),
        ini_bool("track_errors", "0", INI_ALL, c, &core::track_errors),
        ini_field("unserialize_callback_func", nullptr, INI_ALL, OnUpdateString, c, &core::unserialize_callback_func),
        ini_entry("serialize_precision", "-1", INI_ALL, OnUpdateSerializePrecisionValue),
        ini_field("arg_separator.output", "&", INI_ALL, OnUpdateStringUnempty, c, &core::arg_separator_output),
        ini_field("arg_separator.input", "&", PERDIR, OnUpdateStringUnempty, c, &core::arg_separator_input),
        ini_field("auto_append_file", nullptr, PERDIR, OnUpdateString, c, &core::auto_append_file),
        ini_field("auto_prepend_file", nullptr, PERDIR, OnUpdateString, c, &core::auto_prepend_file),
        ini_field("doc_root", nullptr, SYSTEM, OnUpdateStringUnempty, c, &core::doc_root),
        ini_field("default_charset", "UTF-8", INI_ALL, OnUpdateHeaderText, zovu, &zovu_module_globals::default_charset),
        ini_field("default_mimetype", "text/html", INI_ALL, OnUpdateHeaderText, zovu,
                  &zovu_module_globals::default_mimetype),
        ini_field("internal_encoding", nullptr, INI_ALL, OnUpdateString, c, &core::internal_encoding),
        ini_field("input_encoding", nullptr, INI_ALL, OnUpdateString, c, &core::input_encoding),
        ini_field("output_encoding", nullptr, INI_ALL, OnUpdateString, c, &core::output_encoding),
        ini_field("error_log", nullptr, INI_ALL, OnUpdateLogPath<KIV_ERROR_LOG>, c, &core::error_log),
        ini_field("extension_dir", KIV_EXTENSION_DIR, SYSTEM, OnUpdateStringUnempty, c, &core::extension_dir),
        ini_field("sys_temp_dir", nullptr, SYSTEM, OnUpdateStringUnempty, c, &core::sys_temp_dir),
        ini_field("include_path", KIV_INCLUDE_PATH, INI_ALL, OnUpdateStringUnempty, c, &core::include_path),
        ini_entry("max_execution_time", "30", INI_ALL, OnUpdateExecutionTimeLimit),
        ini_field("open_basedir", nullptr, INI_ALL, OnUpdateBaseDir, c, &core::open_basedir),
        ini_bool("file_uploads", "1", SYSTEM, c, &core::file_uploads),
        ini_field("upload_max_filesize", "2M", PERDIR, OnUpdateLong, c, &core::upload_max_filesize),
        ini_field("post_max_size", "8M", PERDIR, OnUpdateLong, zovu, &zovu_module_globals::post_max_size),
        ini_field("upload_tmp_dir", nullptr, SYSTEM, OnUpdateStringUnempty, c, &core::upload_tmp_dir),
        ini_field("max_input_nesting_level", "64", PERDIR, OnUpdateLongGEZero, c, &core::max_input_nesting_level),
        ini_field("max_input_vars", "1000", PERDIR, OnUpdateLongGEZero, c, &core::max_input_vars),
        ini_field("user_dir", nullptr, SYSTEM, OnUpdateString, c, &core::user_dir),
        ini_field("variables_order", "EGPCS", PERDIR, OnUpdateStringUnempty, c, &core::variables_order),
        ini_field("request_order", nullptr, PERDIR, OnUpdateString, c, &core::request_order),
        ini_field("error_append_string", nullptr, INI_ALL, OnUpdateString, c, &core::error_append_string),
        ini_field("error_prepend_string", nullptr, INI_ALL, OnUpdateString, c, &core::error_prepend_string),
        ini_entry("SMTP", "localhost", INI_ALL),
        ini_entry("smtp_port", "25", INI_ALL),
        ini_bool("mail.add_x_header", "0", PERDIR, c, &core::mail_x_header),
        ini_field("mail.log", nullptr, PERDIR, OnUpdateLogPath<KIV_MAIL_LOG>, c, &core::mail_log),
        ini_entry("browscap", nullptr, SYSTEM, OnChangeBrowscap),
        ini_entry("memory_limit", "128M", INI_ALL, OnUpdateMemoryLimitValue),
        ini_entry("precision", "14", INI_ALL, OnUpdatePrecisionValue),
        ini_entry("sendmail_from", nullptr, INI_ALL),
        ini_entry("sendmail_path", "/usr/sbin/sendmail -t -i", SYSTEM),
        ini_entry("mail.force_extra_parameters", nullptr, PERDIR, OnUpdateMailExtraGuard),
        ini_entry("disable_functions", "", SYSTEM),
        ini_entry("disable_classes", "", SYSTEM),
        ini_entry("max_file_uploads", "20", PERDIR),
        ini_bool("allow_url_fopen", "1", SYSTEM, c, &core::allow_url_fopen),
        ini_bool("allow_url_include", "0", SYSTEM, c, &core::allow_url_include),
        ini_bool("enable_post_data_reading", "1", PERDIR, c, &core::enable_post_data_reading),
        ini_field("realpath_cache_size", "4096K", SYSTEM, OnUpdateLong, &cwd_globals,
                  &vorn_cwd_globals::cache_size_limit),
        ini_field("realpath_cache_ttl", "120", SYSTEM, OnUpdateLong, &cwd_globals, &vorn_cwd_globals::cache_ttl),
        ini_field("user_ini.filename", ".user.ini", SYSTEM, OnUpdateString, c, &core::user_ini_filename),
        ini_field("user_ini.cache_ttl", "300", SYSTEM, OnUpdateLong, c, &core::user_ini_cache_ttl),
        ini_field("hard_timeout", "2", SYSTEM, OnUpdateLong, &executor_globals, &vorn_executor_globals::hard_timeout),
        ini_entry("syslog.facility", "LOG_USER", SYSTEM, OnUpdateSyslogFacilityName),
        ini_field("syslog.ident", "kiv", SYSTEM, OnUpdateString, c, &core::syslog_ident),
        ini_entry("syslog.filter", "no-ctrl", INI_ALL, OnUpdateSyslogFilterName),
        ini_table_end,
    };
    vorn_register_ini_entries(entries, 0);
}
}
