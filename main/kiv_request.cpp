// Requests: their start, the scripts they run, and their end, whose steps come in a fixed order and don't depend on
// each other's success.
#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_probes.h"
#include "Vorn/runtime/vorn_signal.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "Vorn/vm/vorn_globals.h"
#include "kiv_basedir.h"
#include "kiv_encodings.h"
#include "kiv_errors.h"
#include "kiv_from_above.h"
#include "kiv_output.h"
#include "main/streams/kiv_streams.h"
#include "zovu.h"

using std::string_view;

extern "C" {
bool kiv_has_request = true;
bool kiv_ends_with_request;
}

namespace {

int64_t max_execution_time() { return vorn_ini_long("max_execution_time"); }

void announce_version() {
    if (!core_globals.expose_kiv) return;
    char line[64];
    int length = std::snprintf(line, sizeof line, "X-Powered-By: KIV/%s", KIV_VERSION);
    zovu_add_header_ex(line, static_cast<size_t>(length), true, true);
}

void start_output_buffering() {
    if (core_globals.output_handler && *core_globals.output_handler) {
        vval handler = vorn_text_value(core_globals.output_handler);
        kiv_output_start_user(&handler, 0, KIV_OUTPUT_HANDLER_STDFLAGS);
        vval_release(&handler);
    } else if (int64_t size = core_globals.output_buffering) {
        kiv_output_start_user(nullptr, size > 1 ? static_cast<size_t>(size) : 0, KIV_OUTPUT_HANDLER_STDFLAGS);
    } else if (core_globals.implicit_flush) {
        kiv_output_set_implicit_flush(1);
    }
}

void fire(void (*probe)(const char* path, const char* uri, const char* method)) {
    auto text = [](const char* given) { return given ? given : "-"; };
    const auto& request = zovu_globals.request_info;
    probe(text(request.path_translated), text(request.request_uri), text(request.request_method));
}

void start_request() {
    core_globals.in_error_log = false;
    core_globals.during_request_startup = true;
    kiv_output_activate();
    core_globals.modules_activated = false;
    core_globals.connection_status = KIV_CONNECTION_NORMAL;
    core_globals.header_is_being_sent = 0;
    core_globals.in_user_include = false;
    vorn_activate();
    zovu_activate();
    vorn_signal_activate();
    vorn_set_timeout(core_globals.max_input_time == -1 ? max_execution_time() : core_globals.max_input_time, 1);
    if (core_globals.open_basedir && *core_globals.open_basedir) cwd_globals.cache_size_limit = 0;
    announce_version();
    start_output_buffering();
    kiv_hash_environment();
    vorn_activate_modules();
    core_globals.modules_activated = true;
}

// The process's working directory between requests, noted when one first leaves it. The handle still finds it under
// another name.
char home_folder[KIV_MAXPATHLEN];
int home_handle = -1;
bool is_away_from_home;

bool enter_renamed_home() {
    struct stat st;
    return fstat(home_handle, &st) == 0 && st.st_nlink > 0 && fchdir(home_handle) == 0;
}

// Where the folder has been removed, the process stays where it is.
void return_to_home_folder() {
    if (is_away_from_home && (chdir(home_folder) == 0 || enter_renamed_home())) is_away_from_home = false;
}

// Scripts run in their own folder.
void enter_folder_of(const char* script) {
    if (!(zovu_globals.options & ZOVU_OPTION_NO_CHDIR)) virtual_chdir_file(script, kiv_change_folder);
}

// Shutdown functions and destructors run in the home folder, unless open_basedir would then mean other places.
void leave_folder_of(const vorn_file_handle* script) {
    if (zovu_globals.options & ZOVU_OPTION_NO_CHDIR || !script->filename) return;
    if (!kiv_open_basedir_is_relative()) return_to_home_folder();
}

// So that the script's including itself once more does nothing.
void note_as_included(vorn_file_handle* script) {
    if (script->opened_path || script->type == VORN_HANDLE_FILENAME ||
        std::strcmp(script->filename, KIV_STANDARD_INPUT) == 0)
        return;
    char path[KIV_MAXPATHLEN];
    if (!expand_filepath(script->filename, path)) return;
    script->opened_path = vorn_string_init(string_view{path});
    vorn_hash_add_empty_element(&executor_globals.included_files, script->opened_path);
}

vorn_file_handle* file_to_add(const char* path, vorn_file_handle* handle) {
    if (!path || !*path) return nullptr;
    *handle = {};
    handle->filename = path;
    handle->type = VORN_HANDLE_FILENAME;
    return handle;
}

bool run_with_added_files(vorn_file_handle* script) {
    vorn_file_handle before, after;
    vorn_file_handle* prepend = file_to_add(core_globals.auto_prepend_file, &before);
    vorn_file_handle* append = file_to_add(core_globals.auto_append_file, &after);
    if (core_globals.max_input_time != -1) vorn_set_timeout(max_execution_time(), 0);

    // The script may start at its second line, the file before it doesn't.
    uint32_t start_line = prepend ? std::exchange(compiler_globals.start_lineno, 0) : 0;
    if (start_line) {
        if (vorn_execute_scripts(INCLUDE_REQUIRE, nullptr, 1, prepend) != SUCCESS) return false;
        compiler_globals.start_lineno = start_line;
        prepend = nullptr;
    }
    return vorn_execute_scripts(INCLUDE_REQUIRE, nullptr, 3, prepend, script, append) == SUCCESS;
}

void report_pending_exception() {
    if (!executor_globals.exception) return;
    vorn_guard([] { vorn_exception_error(executor_globals.exception, E_ERROR); });
}

bool ran_out_of_memory() {
    return compiler_globals.unclean_shutdown && core_globals.last_error_type == E_ERROR &&
           static_cast<size_t>(core_globals.memory_limit) < vorn_memory_usage(true);
}

void end_output() {
    if (zovu_globals.request_info.headers_only || ran_out_of_memory()) kiv_output_discard_all();
    else kiv_output_end_all();
}

void send_pending_headers() {
    if (!zovu_globals.headers_sent && !kiv_header()) kiv_output_set_status(KIV_OUT_MUTED);
}

// The script's header callback runs here at the latest, while all modules are at its service. Whatever becomes of it,
// and however full the heap is, the client gets the headers.
void end_headers() {
    if (!kiv_has_request) zovu_globals.headers_sent = true; // a forked child that has printed nothing sends none
    if (core_globals.modules_activated && vorn_guard(send_pending_headers)) return;
    zovu_globals.callback_func.set_undef();
    vorn_set_memory_limit(SIZE_MAX);
    vorn_guard([] {
        if (!core_globals.modules_activated && !zovu_globals.headers_sent)
            zovu_header_op(HEADER_OP_SET_STATUS, reinterpret_cast<void*>(500));
        send_pending_headers();
    });
    vorn_set_memory_limit(static_cast<size_t>(core_globals.memory_limit));
}

void release_superglobals() {
    for (vval& cell : core_globals.http_globals) {
        vval before = std::exchange(cell, vval{});
        vval_release(&before);
    }
}

// Session handlers, wrappers and filters run script code until the engine is down, so this comes after that.
void forget_request() {
    kiv_deactivate_ticks();
    for (vval& cell : core_globals.http_globals) cell.set_undef();
    kiv_had_fatal_error = false;
    core_globals.last_error_type = 0;
    std::free(std::exchange(core_globals.last_error_message, nullptr));
    std::free(std::exchange(core_globals.last_error_file, nullptr));
    _efree(std::exchange(core_globals.kiv_sys_temp_dir, nullptr));
}

// The size that a plain file had when it was opened. 0: it is something else, or doesn't tell.
size_t size_at_opening(const kiv_stream* stream) {
    if (stream->wrapper != &kiv_plain_files_wrapper || stream->ops != &kiv_stream_stdio_ops || stream->readfilters.head)
        return 0;
    const auto* file = static_cast<kiv_stdio_stream_data*>(stream->abstract);
    return file->cached_fstat ? static_cast<size_t>(file->sb.st_size) : 0;
}

size_t kiv_script_size(void* stream) {
    if (size_t size = size_at_opening(static_cast<kiv_stream*>(stream))) return size;
    kiv_stream_statbuf st;
    return _kiv_stream_stat(static_cast<kiv_stream*>(stream), &st) == 0 && st.st_size > 0
               ? static_cast<size_t>(st.st_size)
               : 0;
}

// A file of known size takes one read, straight into the scanner's buffer, and none to find its end.
size_t read_script(void* handle, char* buffer, size_t count) {
    auto* stream = static_cast<kiv_stream*>(handle);
    // The look for a first line such as "#!/usr/bin/kiv-cgi" has failed, so that line might be shown.
    if (!stream->position && stream->flags & STREAM_FLAG_READ_FAILED) return SIZE_MAX;
    if (size_t size = size_at_opening(stream)) {
        count = std::min(count, size - std::min(size, static_cast<size_t>(stream->position)));
        if (!count) return 0; // all has come, even if a read had to be repeated
        stream->flags |= STREAM_FLAG_NO_BUFFER;
    }
    if (const size_t got = _kiv_stream_read(stream, buffer, count)) return got;
    const bool is_cut =
        kiv_stream_has_stalled(stream) || stream->flags & (STREAM_FLAG_READ_FAILED | STREAM_FLAG_CORRUPT);
    return is_cut ? SIZE_MAX : 0;
}

void kiv_script_close(void* stream) { kiv_stream_close(static_cast<kiv_stream*>(stream)); }

} // namespace

extern "C" {

int kiv_request_startup() {
    vorn_interned_strings_activate();
    fire(vorn_probe_request_startup);
    bool started = vorn_guard(start_request);
    zovu_globals.zovu_started = true;
    return started ? SUCCESS : FAILURE;
}

int kiv_execute_script(vorn_file_handle* primary) {
    executor_globals.exit_status = 0;
    bool succeeded = false;
    vorn_guard([&] {
        core_globals.during_request_startup = false;
        if (primary->filename) {
            enter_folder_of(primary->filename);
            note_as_included(primary);
        }
        succeeded = run_with_added_files(primary);
    });
    report_pending_exception();
    leave_folder_of(primary);
    return succeeded;
}

int kiv_execute_simple_script(vorn_file_handle* primary, vval* result) {
    executor_globals.exit_status = 0;
    vorn_guard([&] {
        core_globals.during_request_startup = false;
        if (primary->filename) enter_folder_of(primary->filename);
        vorn_execute_scripts(INCLUDE_REQUIRE, result, 1, primary);
    });
    leave_folder_of(primary);
    return executor_globals.exit_status;
}

int kiv_lint_script(vorn_file_handle* file) {
    int result = FAILURE;
    vorn_guard([&] {
        vorn_op_array* op_array = vorn_compile_file(file, INCLUDE_INCLUDE);
        vorn_destroy_file_handle(file);
        if (!op_array) return;
        destroy_op_array(op_array);
        _efree(op_array);
        result = SUCCESS;
    });
    report_pending_exception();
    return result;
}

void kiv_request_shutdown(void*) {
    const bool report_leaks = core_globals.report_memleaks;
    executor_globals.flags |= EXECUTOR_IN_SHUTDOWN;
    core_globals.in_error_log = false; // an exit may have ended the page in the middle of a report
    executor_globals.current_execute_data = nullptr;
    kiv_deactivate_ticks();
    // After an endless recursion the heap has no room for another page of the usual size, but shutdown functions still
    // run.
    if (compiler_globals.unclean_shutdown) executor_globals.vm_stack_page_size = 16 * 1024;
    const bool with_modules = core_globals.modules_activated;
    if (with_modules) vorn_guard(kiv_call_shutdown_functions);
    vorn_call_destructors();
    if (with_modules) vorn_guard(end_output);
    end_headers();
    if (with_modules) vorn_deactivate_modules();
    vorn_guard(kiv_output_deactivate);
    if (with_modules) kiv_free_shutdown_functions();
    vorn_guard(release_superglobals);
    vorn_deactivate();
    vorn_unset_timeout(); // until here, sessions, wrappers and filters run script code
    vorn_guard(vorn_post_deactivate_modules);
    fire(vorn_probe_request_shutdown); // while the request's texts are still there
    vorn_guard(zovu_deactivate);
    kiv_restore_signals();
    return_to_home_folder();
    virtual_cwd_deactivate();
    vorn_guard(kiv_stream_free_request_tables);
    forget_request();
    vorn_interned_strings_deactivate();
    vorn_guard([=] { shutdown_memory_manager(compiler_globals.unclean_shutdown || !report_leaks, false); });
    vorn_signal_deactivate();
}

int kiv_change_folder(const char* path) {
    if (!is_away_from_home && home_handle < 0) {
        home_handle = open(".", O_PATH | O_DIRECTORY | O_CLOEXEC);
        if (!getcwd(home_folder, sizeof home_folder)) *home_folder = 0;
    }
    is_away_from_home = true;
    return chdir(path);
}

int kiv_change_root(const char* path) {
    if (chroot(path) != 0) return -1;
    if (home_handle >= 0) close(std::exchange(home_handle, -1)); // it would lead out again
    is_away_from_home = false;
    return chdir("/");
}

void kiv_leave_request() {
    kiv_has_request = false;
    kiv_ends_with_request = true;
    kiv_leave_client();
    kiv_leave_session();
    kiv_stream_leave_to_parent();
    kiv_output_leave_to_parent();
}

void kiv_request_shutdown_for_exec() {
    vorn_interned_strings_deactivate();
    shutdown_memory_manager(true, true);
}

int kiv_stream_open_for_vorn_ex(const char* filename, vorn_file_handle* handle, int options) {
    vorn_string* opened_path = nullptr;
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(filename, "rb", options, &opened_path, nullptr);
    if (!stream) return FAILURE;
    *handle = {};
    handle->type = VORN_HANDLE_STREAM;
    handle->filename = filename;
    handle->opened_path = opened_path;
    vorn_stream& source = handle->handle.stream;
    source.stream_handle = stream;
    source.reader = read_script;
    source.fsizer = kiv_script_size;
    source.closer = kiv_script_close;
    stream->auto_clean = true; // the engine closes it
    return SUCCESS;
}

const char* kiv_get_current_user() {
    zovu_request_info& request = zovu_globals.request_info;
    if (request.current_user) return request.current_user;
    const struct stat* script = zovu_get_stat();
    const passwd* owner = script ? getpwuid(script->st_uid) : nullptr;
    if (!owner) return "";
    request.current_user_length = static_cast<int>(std::strlen(owner->pw_name));
    return request.current_user = _estrdup(owner->pw_name);
}

void kiv_handle_aborted_connection() {
    core_globals.connection_status = KIV_CONNECTION_ABORTED;
    kiv_output_set_status(KIV_OUT_MUTED);
    if (!core_globals.ignore_user_abort) vorn_bailout();
}

int kiv_handle_auth_data(const char* authorization) {
    zovu_request_info& request = zovu_globals.request_info;
    request.auth_user = request.auth_password = request.auth_digest = nullptr;
    string_view given = authorization ? authorization : "";
    constexpr string_view basic = "Basic ", digest = "Digest ";
    if (given.starts_with(basic)) {
        given.remove_prefix(basic.size());
        vorn_string* decoded = kiv_base64_decode_ex(given.data(), given.size(), false);
        string_view text = decoded ? vorn_view(decoded) : string_view{};
        size_t colon = text.find(':');
        if (colon != text.npos) {
            request.auth_user = _estrndup(text.data(), colon);
            request.auth_password = _estrdup(text.data() + colon + 1);
        }
        vorn_string_release_maybe(decoded);
        return request.auth_user ? SUCCESS : FAILURE;
    }
    if (!given.starts_with(digest)) return FAILURE;
    request.auth_digest = _estrdup(given.data() + digest.size());
    return SUCCESS;
}
}
