// The session's directives, and the script functions that read and change the common ones.
#include <cstdlib>

#include "Vorn/base/vorn_smart_str.h"
#include "main/zovu.h"
#include "session.h"

using std::string_view;

namespace {

// Which reason the warning names when a session is active and the headers are sent as well. It has
// no influence on whether the change is refused.
enum guard_order { SESSION_FIRST, HEADERS_FIRST };

// Refuses a change that would come too late. The value from before the request always comes back.
template <vorn_ini_mh update, guard_order order = SESSION_FIRST> VORN_INI_HANDLER(guarded) {
    // Both states are read once, so the decision and the wording of the warning rest on the same
    // answer.
    const bool is_active = ks_is_active(), is_sent = zovu_globals.headers_sent;
    // At deactivation the wrapped handler runs whatever the state is. Otherwise a value that was
    // set during one request would stay for the next.
    if (stage == VORN_INI_STAGE_DEACTIVATE || (!is_active && !is_sent))
        return update(entry, value, mh_offset, mh_base, mh_extra, stage);
    // With both states true, SESSION_FIRST reports the session and HEADERS_FIRST the headers. With
    // only one of them true, both orders report that one.
    kiv_warn("%s. You cannot change the session module's ini settings at this time",
             is_active && (order == SESSION_FIRST || !is_sent) ? "A session is active" : "Headers already sent");
    return FAILURE;
}

// Takes a path from a script or a per-directory file only when it passes the checks, and notes for
// open_files whether the path must stay within open_basedir.
VORN_INI_HANDLER(update_save_path) {
    const bool is_foreign = stage == VORN_INI_STAGE_RUNTIME || stage == VORN_INI_STAGE_PERDIR_FILE;
    const bool is_confined = is_foreign && core_globals.open_basedir && *core_globals.open_basedir;
    // The functions below read the path as a C string and would see only the part before a NUL
    // byte, so such a path is refused before it is checked.
    if (is_foreign && std::strlen(value->bytes) != value->len) return FAILURE;
    // Depth and mode are skipped, since only the folder itself can be compared with open_basedir.
    const char* directory = ks_directory_of(value->bytes);
    // An empty path names no folder that could be checked here. open_files uses the temporary
    // directory for it.
    if (is_confined && *directory && kiv_check_open_basedir(directory) != 0) return FAILURE;
    // ini_restore brings back the administrator's own path.
    ks_globals.save_path_is_confined = is_confined && value != entry->orig_value;
    // Reached only after all checks, so a refused path leaves the old one in place.
    return OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage);
}

// A numeric name would be an integer key in _COOKIE, where nobody looks for it.
VORN_INI_HANDLER(update_name) {
    // "123" is refused and "s123" is taken. The rest of the work, storing the text, is left to the
    // general handler.
    if (value->len && !is_numeric_string(value->bytes, value->len, nullptr, nullptr))
        return OnUpdateStringUnempty(entry, value, mh_offset, mh_base, mh_extra, stage);
    // The stages are single bits, so one mask can test for several. In these three a bad name
    // gives a warning, and in the remaining ones an error.
    constexpr int warning_stages = VORN_INI_STAGE_STARTUP | VORN_INI_STAGE_ACTIVATE | VORN_INI_STAGE_RUNTIME;
    // At deactivation the value is refused silently.
    if (stage != VORN_INI_STAGE_DEACTIVATE)
        kiv_error_docref0(nullptr, stage & warning_stages ? E_WARNING : E_ERROR,
                          "session.name cannot be a numeric or empty '%s'", value->bytes);
    return FAILURE;
}

// Until the modules are active, the name may be that of one that is still to register; it is looked up again then.
bool may_stay_unknown(const char* kind, const vorn_string* name, int stage) {
    // When this returns true, the callers store a null pointer for the handler or serializer, so
    // code that uses those globals must be ready for null.
    if (!core_globals.modules_activated || stage == VORN_INI_STAGE_DEACTIVATE) return true;
    kiv_error_docref0(nullptr, stage == VORN_INI_STAGE_RUNTIME ? E_WARNING : E_ERROR, "Cannot find %s handler '%s'",
                      kind, name->bytes);
    return false;
}

VORN_INI_HANDLER(update_save_handler) {
    // Null for an unknown name. may_stay_unknown then decides whether that is an error yet.
    const ks_module* found = _kiv_find_ks_module(value->bytes);
    if (!found && !may_stay_unknown("save", value, stage)) return FAILURE;
    // The user handler needs callbacks from the script, so its name alone isn't enough. Code that
    // switches to it has to set handler_switch_allowed around the change.
    if (found == &ks_user_module && !ks_globals.handler_switch_allowed) {
        kiv_error_docref0(nullptr, E_RECOVERABLE_ERROR,
                          "Cannot set 'user' save handler by ini_set() or session_module_name()");
        return FAILURE;
    }
    // Keeps the handler that is about to be replaced, so this must come before the assignment
    // below. At deactivation there is nothing to keep for the next request.
    ks_globals.previous_handler = stage == VORN_INI_STAGE_DEACTIVATE ? nullptr : ks_globals.handler;
    ks_globals.handler = found;
    return SUCCESS;
}

// Works like update_save_handler, but has no special case and remembers no former value.
VORN_INI_HANDLER(update_serializer) {
    const ks_serializer* found = _kiv_find_ks_serializer(value->bytes);
    if (!found && !may_stay_unknown("serialization", value, stage)) return FAILURE;
    ks_globals.serializer = found;
    return SUCCESS;
}

VORN_INI_HANDLER(update_cookie_lifetime) {
    // Looks at the sign first, so that "-5" gets a warning of its own. Text without a leading
    // number counts as 0 here and goes on to the general handler.
    if (std::strtol(value->bytes, nullptr, 10) >= 0)
        return OnUpdateLongGEZero(entry, value, mh_offset, mh_base, mh_extra, stage);
    kiv_warn("CookieLifetime cannot be negative");
    return FAILURE;
}

// The table gives this directive no field, so the global is written here directly.
VORN_INI_HANDLER(update_trans_sid) {
    ks_globals.use_trans_sid =
        vorn_string_equals_ci(value, "on") ? 1 : static_cast<uint8_t>(std::strtol(value->bytes, nullptr, 10));
    return SUCCESS;
}

// Stores a whole number between min and max, both included, in the given field. The limits are
// template arguments, so each directive gets a handler of its own without further data in the
// table.
template <int64_t kiv_session_globals::*field, int min, int max> VORN_INI_HANDLER(update_within) {
    char* end;
    int64_t number = std::strtol(value->bytes, &end, 10);
    // The number must fill the whole text: "32" passes, while for "32x" the end stops at the x. An
    // empty text gives 0, which is below the limits used in the table, and a number too large for
    // strtol comes back as the largest long, which is above them.
    if (end != value->bytes + value->len || number < min || number > max) {
        kiv_warn("session.configuration '%s' must be between %d and %d.", entry->name->bytes, min, max);
        return FAILURE;
    }
    ks_globals.*field = number;
    return SUCCESS;
}

// One field holds two units: a number of bytes is stored as it is, a percentage as its negative.
// So "50" is stored as 50 and "1%" as -1.
VORN_INI_HANDLER(update_frequency) {
    const int number = vorn_atoi(value->bytes, value->len);
    const bool is_percentage = vorn_view(value).ends_with('%');
    // The upper limit is for percentages only; a plain number may be larger than 100.
    if (number >= 0 && !(is_percentage && number > 100)) {
        ks_globals.upload_progress_freq = is_percentage ? -number : number;
        return SUCCESS;
    }
    if (number < 0) kiv_warn("session.upload_progress.freq must be greater than or equal to zero");
    else kiv_warn("session.upload_progress.freq cannot be over 100%%");
    return FAILURE;
}

// Expects a C string, not null. Callers whose text may be missing pass "" instead.
void return_text(vval* return_value, const char* text) { return_value->set_string(vorn_string_init_fast(text)); }

// Gives the old text of a directive, and sets the new one when there is one.
void exchange_text(string_view directive, const char* old, const vorn_string* wanted, vval* return_value) {
    // The return value is made before the change, because setting the directive may replace the
    // very string that old points to.
    return_text(return_value, old);
    // Null means that the script only asked for the current value.
    if (wanted) ks_set_directive(directive, vorn_view(wanted));
}

void fn_session_name(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name = nullptr;
    if (!read_args(frame, OPTIONAL, name)) return;
    // Only a change needs permission. Reading the name works during a session and after the
    // headers, too.
    if (name && !ks_may_change("session name")) return return_value->set_false();
    exchange_text("name", ks_globals.session_name, name, return_value);
}

void fn_session_save_path(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path = nullptr;
    if (!read_args(frame, OPTIONAL, path)) return;
    // Set in advance, so that each refusal below can simply return. exchange_text replaces it with
    // the old path.
    return_value->set_false();
    if (path && !ks_may_change("save path")) return;
    // update_save_path would refuse this as well, but without a message.
    if (path && std::strlen(path->bytes) != path->len) return kiv_warn("The save_path cannot contain NULL characters");
    exchange_text("save_path", ks_globals.save_path, path, return_value);
}

void fn_session_module_name(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name = nullptr;
    if (!read_args(frame, OPTIONAL, name)) return;
    if (name) {
        return_value->set_false();
        if (!ks_may_change("save handler module")) return;
        // The name is looked up before the handler is closed, so that a misspelt one leaves the
        // current handler untouched.
        if (!_kiv_find_ks_module(name->bytes))
            return kiv_warn("Cannot find named KIV session module (%s)", name->bytes);
        // Has to happen while the old handler is still the current one: its open data can only be
        // closed by the module that made it.
        ks_close_handler();
    }
    // No handler is set when its name hasn't been found yet, which gives an empty text.
    exchange_text("save_handler", ks_globals.handler ? ks_globals.handler->name : "", name, return_value);
}

void fn_session_cache_limiter(vorn_execute_data* frame, vval* return_value) {
    vorn_string* limiter = nullptr;
    if (!read_args(frame, OPTIONAL, limiter)) return;
    if (limiter && !ks_may_change("cache limiter")) return return_value->set_false();
    exchange_text("cache_limiter", ks_globals.cache_limiter, limiter, return_value);
}

void fn_session_cache_expire(vorn_execute_data* frame, vval* return_value) {
    // Taken as a plain value, not as a string, and converted below only if it is really going to
    // be set.
    vval* minutes = nullptr;
    if (!read_args(frame, OPTIONAL, minutes)) return;
    // The old number is the result when the change succeeds, and also when it is refused because
    // of an active session.
    return_value->set_long(ks_globals.cache_expire);
    if (!minutes) return;
    // Only sent headers without a session turn the result into false. The warning for both cases
    // comes from ks_may_change below.
    if (!ks_is_active() && zovu_globals.headers_sent) return_value->set_false();
    if (!ks_may_change("cache expire")) return;
    vorn_string* text = vval_get_string(minutes);
    // The directive takes text like any other, so its handler does the parsing and the checks. The
    // converted string is ours and is released after the call.
    ks_set_directive("cache_expire", vorn_view(text));
    vorn_string_release(text);
}

} // namespace

// Ties each directive to its default, to those who may change it, to its handler and, where the
// handler is a general one, to the global it fills. Entries without a field have handlers that
// write the globals themselves. The last element ends the table and must stay last.
void ks_register_directives(int module_number) {
    using G = kiv_session_globals;
    G* g = &ks_globals;
    // Short names for the guarded general handlers. The flags report sent headers before an active
    // session, while texts and numbers do it the other way round.
    constexpr vorn_ini_mh text = guarded<OnUpdateString>, number = guarded<OnUpdateLong>,
                          flag = guarded<OnUpdateBool, HEADERS_FIRST>;
    // clang-format off
    const vorn_ini_entry_def entries[] = {
        ini_field("session.save_path", "/var/lib/kiv/sessions", INI_ALL, guarded<update_save_path>, g, &G::save_path),
        ini_field("session.name", "KIVSESSID", INI_ALL, guarded<update_name>, g, &G::session_name),
        ini_entry("session.save_handler", "files", INI_ALL, guarded<update_save_handler>),
        ini_bool("session.auto_start", "0", INI_PERDIR, g, &G::auto_start),
        ini_field("session.gc_probability", "1", INI_ALL, number, g, &G::gc_probability),
        ini_field("session.gc_divisor", "100", INI_ALL, number, g, &G::gc_divisor),
        ini_field("session.gc_maxlifetime", "1440", INI_ALL, number, g, &G::gc_maxlifetime),
        ini_entry("session.serialize_handler", "kiv", INI_ALL, guarded<update_serializer>),
        ini_field("session.cookie_lifetime", "0", INI_ALL, guarded<update_cookie_lifetime>, g, &G::cookie_lifetime),
        ini_field("session.cookie_path", "/", INI_ALL, text, g, &G::cookie_path),
        ini_field("session.cookie_domain", "", INI_ALL, text, g, &G::cookie_domain),
        ini_field("session.cookie_secure", "0", INI_ALL, flag, g, &G::cookie_secure),
        ini_field("session.cookie_httponly", "0", INI_ALL, flag, g, &G::cookie_httponly),
        ini_field("session.cookie_samesite", "", INI_ALL, OnUpdateString, g, &G::cookie_samesite),
        ini_field("session.use_cookies", "1", INI_ALL, flag, g, &G::use_cookies),
        ini_field("session.use_only_cookies", "1", INI_ALL, flag, g, &G::use_only_cookies),
        ini_field("session.use_strict_mode", "0", INI_ALL, flag, g, &G::use_strict_mode),
        ini_field("session.referer_check", "", INI_ALL, text, g, &G::referer_check),
        ini_field("session.cache_limiter", "nocache", INI_ALL, text, g, &G::cache_limiter),
        ini_field("session.cache_expire", "180", INI_ALL, number, g, &G::cache_expire),
        ini_entry("session.use_trans_sid", "0", INI_ALL, guarded<update_trans_sid>),
        ini_entry("session.sid_length", "32", INI_ALL, guarded<update_within<&G::sid_length, 22, 256>, HEADERS_FIRST>),
        ini_entry("session.sid_bits_per_character", "4", INI_ALL,
                  guarded<update_within<&G::sid_bits_per_character, 4, 6>, HEADERS_FIRST>),
        ini_field("session.lazy_write", "1", INI_ALL, guarded<OnUpdateBool>, g, &G::lazy_write,
                  vorn_ini_boolean_displayer_cb),
        ini_bool("session.upload_progress.enabled", "1", INI_PERDIR, g, &G::upload_progress_enabled),
        ini_bool("session.upload_progress.cleanup", "1", INI_PERDIR, g, &G::upload_progress_cleanup),
        ini_field("session.upload_progress.prefix", "upload_progress_", INI_PERDIR, OnUpdateString, g,
                  &G::upload_progress_prefix),
        ini_field("session.upload_progress.name", "KIV_SESSION_UPLOAD_PROGRESS", INI_PERDIR, OnUpdateString, g,
                  &G::upload_progress_name),
        ini_entry("session.upload_progress.freq", "1%", INI_PERDIR, update_frequency),
        ini_field("session.upload_progress.min_freq", "1", INI_PERDIR, OnUpdateReal, g, &G::upload_progress_min_freq),
        ini_table_end,
    };
    // clang-format on
    vorn_register_ini_entries(entries, module_number);
}

// Takes the name without its prefix: "name" changes "session.name". The change is made as if by a
// script at run time, so the handlers above apply all their checks to it. False when one of them
// refuses.
bool ks_set_directive(string_view name, string_view value) {
    smart_str directive{};
    smart_str_append(&directive, "session.");
    smart_str_append(&directive, name);
    // Ends the name with a NUL byte before its string is used directly.
    smart_str_0(&directive);
    int result = vorn_alter_ini_entry_chars(directive.s, value.data(), value.size(), INI_USER, VORN_INI_STAGE_RUNTIME);
    smart_str_free(&directive);
    return result == SUCCESS;
}

// Tests the same two states as the guard of the directives, but before anything is touched, and
// names the thing the script wanted to change. Call it only when there is a new value, since it
// warns.
bool ks_may_change(const char* what) {
    if (!ks_is_active() && !zovu_globals.headers_sent) return true;
    // An active session is named first when both reasons hold.
    kiv_warn("Cannot change %s when %s", what, ks_is_active() ? "session is active" : "headers already sent");
    return false;
}

// Skips at most two fields: "2;/tmp" and "2;0600;/tmp" both give "/tmp", and a path without a
// semicolon is returned as it is. Semicolons after the second belong to the folder's name. The
// result points into the argument, so it lives only as long as that does.
const char* ks_directory_of(const char* save_path) {
    for (int field = 0; field < 2; ++field)
        if (const char* end = std::strchr(save_path, ';')) save_path = end + 1;
    return save_path;
}

// Constants at namespace scope are local to their file in C++, so extern is needed for the table
// to be seen by others.
extern const vorn_function_entry ks_directive_functions[] = {
    function<"session_name($name=)">(fn_session_name),
    function<"session_module_name($module=)">(fn_session_module_name),
    function<"session_save_path($path=)">(fn_session_save_path),
    function<"session_cache_limiter($cache_limiter=)">(fn_session_cache_limiter),
    function<"session_cache_expire($new_cache_expire=)">(fn_session_cache_expire),
    function_table_end,
};
