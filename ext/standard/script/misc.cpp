/*
 * Gives scripts a mixed set of functions: constants, network addresses and names, sleeping,
 * connection state, uploads, error records and a few system queries. The handlers take their
 * arguments from the frame with read_args, stop if that fails, and leave their result in
 * return_value. State that outlives a call is kept elsewhere: connection flags and the last error
 * in core_globals, the table of uploaded files in zovu_globals. Error logging is also open to C++
 * callers, and both ways end in _kiv_error_log_ex. The table at the end ties each script name to
 * its handler and its argument description.
 */
#include "misc.h"

#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <ctime>

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/stat.h>
#include <sys/syslog.h>
#include <unistd.h>

#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/files/filesystem.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"
#include "main/zovu.h"

namespace {

// The message is passed as an argument and not as the format, so a percent sign in it, say in a
// strerror text, stays plain text.
void warn(const char* message) { kiv_error_docref0(nullptr, E_WARNING, "%s", message); }

// Null counts as "nothing found", so results of inet_ntop or of a database lookup can be passed in
// unchecked.
void set_text_or_false(vval* to, const char* text) {
    if (text) to->set_string(vorn_string_init_fast(std::string_view(text)));
    else to->set_false();
}

// Looks the name up as code in the running scope would see it. The result is a copy, so evaluating
// it doesn't touch the stored constant.
void fn_constant(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    vorn_class_entry* scope = vorn_get_executed_scope();
    if (const vval* constant = vorn_get_constant_ex(name, scope, CLASS_FETCH_SILENT)) {
        vval_copy_to_request(return_value, constant);
        if (return_value->tag == VVAL_CONSTANT_AST) vval_update_constant_ex(return_value, scope);
    } else if (!executor_globals.exception) {
        // Reached only when the lookup failed without throwing; a pending exception already tells
        // the script what went wrong.
        kiv_error_docref0(nullptr, E_WARNING, "Couldn't find constant %s", name->bytes);
    }
}

// ---- addresses, services, protocols ----

void fn_ip2long(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (!read_args(frame, text)) return;
    in_addr address;
    if (inet_pton(AF_INET, text.data(), &address) == 1) return_value->set_long(ntohl(address.s_addr));
    else return_value->set_false();
}

void fn_long2ip(vorn_execute_data* frame, vval* return_value) {
    int64_t number;
    if (!read_args(frame, number)) return;
    in_addr address{htonl(static_cast<uint32_t>(number))};
    char text[INET_ADDRSTRLEN];
    set_text_or_false(return_value, inet_ntop(AF_INET, &address, text, sizeof text));
}

void fn_inet_ntop(vorn_execute_data* frame, vval* return_value) {
    std::string_view packed;
    // Set first, so that failed arguments and a wrong length both leave false.
    return_value->set_false();
    if (!read_args(frame, packed) || (packed.size() != 4 && packed.size() != 16)) return;
    char text[INET6_ADDRSTRLEN];
    // The length alone decides the family: 4 bytes are IPv4, 16 are IPv6. The check above lets no
    // other length get here.
    int family = packed.size() == 4 ? AF_INET : AF_INET6;
    set_text_or_false(return_value, inet_ntop(family, packed.data(), text, sizeof text));
}

void fn_inet_pton(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    return_value->set_false();
    if (!read_args(frame, text)) return;
    bool version6 = text.find(':') != text.npos;
    char packed[16];
    if (inet_pton(version6 ? AF_INET6 : AF_INET, text.data(), packed) == 1)
        return_value->set_new_string(vorn_string_init(packed, version6 ? 16 : 4));
}

void fn_getservbyname(vorn_execute_data* frame, vval* return_value) {
    std::string_view service, protocol;
    if (!read_args(frame, service, protocol)) return;
    // s_port is an int that holds a 16-bit number in network order, so it is narrowed before the
    // bytes are swapped.
    if (const servent* found = getservbyname(service.data(), protocol.data()))
        return_value->set_long(ntohs(static_cast<uint16_t>(found->s_port)));
    else return_value->set_false();
}

void fn_getservbyport(vorn_execute_data* frame, vval* return_value) {
    int64_t port;
    std::string_view protocol;
    if (!read_args(frame, port, protocol)) return;
    // A port that doesn't fit in 16 bits counts as not found. Without the comparison 65616 would
    // wrap to 80 and name the wrong service.
    const servent* found = port == static_cast<uint16_t>(port)
                               ? getservbyport(htons(static_cast<uint16_t>(port)), protocol.data())
                               : nullptr;
    set_text_or_false(return_value, found ? found->s_name : nullptr);
}

void fn_getprotobyname(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    if (!read_args(frame, name)) return;
    if (const protoent* found = getprotobyname(name.data())) return_value->set_long(found->p_proto);
    else return_value->set_false();
}

void fn_getprotobynumber(vorn_execute_data* frame, vval* return_value) {
    int64_t number;
    if (!read_args(frame, number)) return;
    // The same guard for int: 4294967302 would otherwise be cut down to 6 and be answered as TCP.
    const protoent* found = number == static_cast<int>(number) ? getprotobynumber(static_cast<int>(number)) : nullptr;
    set_text_or_false(return_value, found ? found->p_name : nullptr);
}

// ---- sleeping ----

void fn_sleep(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds;
    return_value->set_false();
    if (!read_args(frame, seconds)) return;
    if (seconds < 0) return warn("Number of seconds must be greater than or equal to 0");
    // sleep() returns the seconds left if a signal woke it, else 0, and the script gets that
    // number. The limit keeps a huge value from wrapping: 4294967296 would become 0 and not sleep
    // at all.
    return_value->set_long(sleep(static_cast<unsigned>(std::min(seconds, int64_t{UINT32_MAX}))));
}

void fn_usleep(vorn_execute_data* frame, vval* return_value) {
    int64_t microseconds;
    if (!read_args(frame, microseconds)) return;
    if (microseconds < 0) {
        warn("Number of microseconds must be greater than or equal to 0");
        return return_value->set_false();
    }
    // nanosleep needs tv_nsec below one thousand million, which the remainder ensures: 2500000
    // microseconds become 2 seconds and 500000000 nanoseconds.
    timespec time{microseconds / 1000000, microseconds % 1000000 * 1000};
    // The time left isn't asked for, so a signal ends the sleep early and the script isn't told.
    nanosleep(&time, nullptr);
}

// Has three outcomes: true after the full time, an array with the time left when a signal
// interrupts, and false for the rest.
void fn_time_nanosleep(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds, nanoseconds;
    if (!read_args(frame, seconds, nanoseconds)) return;
    // The early returns below only warn, so the false must already be in place.
    return_value->set_false();
    if (seconds < 0) return warn("The seconds value must be greater than 0");
    if (nanoseconds < 0) return warn("The nanoseconds value must be greater than 0");
    timespec time{seconds, nanoseconds}, left;
    // The system fills in left only when a signal interrupts, so it is read in the EINTR branch
    // alone.
    if (nanosleep(&time, &left) == 0) {
        return_value->set_true();
    } else if (errno == EINTR) {
        array_init(return_value);
        add_assoc_long(return_value, "seconds", left.tv_sec);
        add_assoc_long(return_value, "nanoseconds", left.tv_nsec);
    } else if (errno == EINVAL) {
        // Negative values were turned away above, so this is for 1000000000 nanoseconds or more.
        warn("nanoseconds was not in the range 0 to 999 999 999 or seconds was negative");
    }
}

void fn_time_sleep_until(vorn_execute_data* frame, vval* return_value) {
    double until;
    if (!read_args(frame, until)) return;
    return_value->set_false();
    timespec now;
    if (clock_gettime(CLOCK_REALTIME, &now) != 0) return;
    double wait = until - static_cast<double>(now.tv_sec) - static_cast<double>(now.tv_nsec) / 1e9;
    // Written as a negation so that NaN, for which every comparison is false, is refused as well.
    // A time equal to now passes.
    if (!(wait >= 0)) return warn("Sleep until to time is less than current time");
    // The limit keeps the conversion to time_t in range, even for an infinite timestamp.
    double seconds = std::floor(std::min(wait, 1e15));
    // A wait of 2.5 gives 2 seconds and 500000000 nanoseconds. When the wait was cut to the limit,
    // the remainder can be enormous, so it is held to the largest value nanosleep accepts.
    timespec time{static_cast<time_t>(seconds), static_cast<long>(std::min((wait - seconds) * 1e9, 999999999.0))};
    // When interrupted, nanosleep writes the time left back into the same variable, so the loop
    // goes on with the rest. Any other error leaves the result false.
    while (nanosleep(&time, &time) != 0)
        if (errno != EINTR) return;
    return_value->set_true();
}

// ---- the connection and uploads ----

void fn_connection_aborted(vorn_execute_data*, vval* return_value) {
    // The result is the masked bit itself, or 0, as a number and not as a boolean.
    return_value->set_long(core_globals.connection_status & KIV_CONNECTION_ABORTED);
}

void fn_connection_status(vorn_execute_data*, vval* return_value) {
    return_value->set_long(core_globals.connection_status);
}

void fn_ignore_user_abort(vorn_execute_data* frame, vval* return_value) {
    bool ignores;
    if (!read_args(frame, OPTIONAL, ignores)) return;
    // Read before the setting is altered, so the script gets the previous value.
    return_value->set_long(core_globals.ignore_user_abort);
    // Without an argument the call is only a query. ignores has no value then, so this return must
    // stay ahead of its use.
    if (!frame->num_args()) return;
    vorn_string* directive = vorn_string_init("ignore_user_abort", false);
    // The change goes through the ini system, as a script's own ini change at run time would. The
    // 1 is the length of the new text.
    vorn_alter_ini_entry_chars(directive, ignores ? "1" : "0", 1, INI_USER, VORN_INI_STAGE_RUNTIME);
    vorn_string_release(directive);
}

void fn_flush(vorn_execute_data* frame, vval*) {
    if (read_args(frame)) zovu_flush();
}

void fn_is_uploaded_file(vorn_execute_data* frame, vval* return_value) {
    vorn_array* uploads = zovu_globals.rfc1867_uploaded_files;
    // No table means no uploads, and the answer is false before the arguments are even read.
    if (!uploads) return return_value->set_false();
    vorn_string* path;
    if (read_args(frame, path)) return_value->set_bool(vorn_hash_exists(uploads, path));
}

// Moves a file only if its path is a key in the table of uploads. A rename is tried first, then a
// copy followed by deleting the source.
void fn_move_uploaded_file(vorn_execute_data* frame, vval* return_value) {
    vorn_array* uploads = zovu_globals.rfc1867_uploaded_files;
    if (!uploads) return return_value->set_false();
    vorn_string *path, *new_path;
    if (!read_args(frame, path, as_path(new_path))) return;
    return_value->set_false();
    // Both conditions come before anything on disk is touched: the source must be a known upload,
    // and the target must lie where open_basedir permits.
    if (!vorn_hash_exists(uploads, path) || kiv_check_open_basedir(new_path->bytes) != 0) return;
    if (std::rename(path->bytes, new_path->bytes) == 0) {
        // The mask can only be read by setting it, so it is changed and put back at once. It
        // belongs to the whole process.
        mode_t mask = umask(077);
        umask(mask);
        // A rename keeps the mode of the temporary file, so the mode of a newly created file is
        // applied: with a mask of 022 that is 0644. If this fails there is only a warning, and the
        // move still counts.
        if (chmod(new_path->bytes, 0666 & ~mask) != 0) warn(std::strerror(errno));
    } else if (kiv_copy_file_ex(path->bytes, new_path->bytes, STREAM_SKIP_OPEN_BASEDIR) == SUCCESS) {
        // rename can't cross file systems, so the copy covers that case. The source goes only
        // after the copy has succeeded.
        unlink(path->bytes);
    } else {
        return kiv_error_docref0(nullptr, E_WARNING, "Unable to move '%s' to '%s'", path->bytes, new_path->bytes);
    }
    // Done only after success, so a failed move can be tried again, while a second move of the
    // same path returns false.
    vorn_hash_del(uploads, path);
    return_value->set_true();
}

// ---- errors ----

void fn_error_get_last(vorn_execute_data* frame, vval* return_value) {
    const kiv_core_globals& g = core_globals;
    // The message pointer tells whether there is an error on record. If it is null, return_value
    // is left as it was.
    if (!read_args(frame) || !g.last_error_message) return;
    array_init(return_value);
    add_assoc_long(return_value, "type", g.last_error_type);
    add_assoc_string(return_value, "message", g.last_error_message);
    add_assoc_string(return_value, "file", g.last_error_file ? g.last_error_file : "-");
    add_assoc_long(return_value, "line", g.last_error_lineno);
}

void fn_error_clear_last(vorn_execute_data* frame, vval*) {
    kiv_core_globals& g = core_globals;
    if (!read_args(frame) || !g.last_error_message) return;
    g.last_error_type = 0;
    g.last_error_lineno = 0;
    // The global is set to null before its old text is freed, so it never points to freed memory,
    // and error_get_last finds nothing to report.
    std::free(std::exchange(g.last_error_message, nullptr));
    std::free(std::exchange(g.last_error_file, nullptr));
}

// An omitted destination or headers stays an empty view whose data() is null. The length goes
// along with the message, so a file target also gets what follows a zero byte.
void fn_error_log(vorn_execute_data* frame, vval* return_value) {
    std::string_view message, destination, headers;
    int64_t target = 0;
    if (!read_args(frame, message, OPTIONAL, target, or_null(as_path(destination)), or_null(headers))) return;
    return_value->set_bool(_kiv_error_log_ex(static_cast<int>(target), message.data(), message.size(),
                                             destination.data(), headers.data()) == SUCCESS);
}

// ---- others ----

void fn_print_r(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    bool wants_text = false;
    // Unlike most handlers here, this one answers false when its arguments can't be read.
    if (!read_args(frame, value, OPTIONAL, wants_text)) return return_value->set_false();
    if (wants_text) return return_value->set_string(vorn_print_vval_r_to_str(value, 0));
    vorn_print_vval_r(value, 0);
    return_value->set_true();
}

void fn_sys_getloadavg(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    double averages[3];
    // getloadavg returns how many values it got, for the last 1, 5 and 15 minutes. Fewer than
    // three count as failure, so the script never sees a partial list.
    if (getloadavg(averages, 3) != 3) return return_value->set_false();
    array_init(return_value);
    for (double average : averages) add_next_index_double(return_value, average);
}

void fn_get_current_user(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) set_text_or_false(return_value, kiv_get_current_user());
}

void fn_false(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_false();
}

// The first number in each description is the count of required arguments; those named beyond it
// are optional. It has to agree with the place of OPTIONAL in the handler's read_args: print_r
// requires one and names two.
constexpr auto args_none = args(0);
constexpr auto args_constant = args(1, arg("const_name"));
constexpr auto args_ip_address = args(1, arg("ip_address"));
constexpr auto args_long2ip = args(1, arg("proper_address"));
constexpr auto args_inet_ntop = args(1, arg("in_addr"));
constexpr auto args_getservbyname = args(2, arg("service"), arg("protocol"));
constexpr auto args_getservbyport = args(2, arg("port"), arg("protocol"));
constexpr auto args_name = args(1, arg("name"));
constexpr auto args_proto = args(1, arg("proto"));
constexpr auto args_seconds = args(1, arg("seconds"));
constexpr auto args_usleep = args(1, arg("micro_seconds"));
constexpr auto args_time_nanosleep = args(2, arg("seconds"), arg("nanoseconds"));
constexpr auto args_timestamp = args(1, arg("timestamp"));
constexpr auto args_ignore_user_abort = args(0, arg("value"));
constexpr auto args_path = args(1, arg("path"));
constexpr auto args_move_uploaded_file = args(2, arg("path"), arg("new_path"));
constexpr auto args_error_log = args(1, arg("message"), arg("message_type"), arg("destination"), arg("extra_headers"));
constexpr auto args_print_r = args(1, arg("var"), arg("return"));

} // namespace

int _kiv_error_log(int target, const char* message, const char* destination, const char* headers) {
    // Only the file target uses the length, so it isn't measured for the others.
    size_t length = target == KIV_ERROR_LOG_FILE ? std::strlen(message) : 0;
    return _kiv_error_log_ex(target, message, length, destination, headers);
}

// Sends one message to the chosen target. Only the file target honours length; the others that log
// take the message as zero-terminated text.
int _kiv_error_log_ex(int target, const char* message, size_t length, const char* destination, const char* headers) {
    switch (target) {
    case KIV_ERROR_LOG_MAIL: return FAILURE;
    case KIV_ERROR_LOG_TCP: warn("TCP/IP option not available!"); return FAILURE;
    case KIV_ERROR_LOG_FILE: {
        // Opened for appending, so earlier entries stay.
        kiv_stream* stream = _kiv_stream_open_wrapper_ex(destination, "a", STREAM_REPORT_ERRORS, nullptr, nullptr);
        if (!stream) return FAILURE;
        size_t written = _kiv_stream_write(stream, message, length);
        kiv_stream_close(stream);
        // A short write is a failure, though part of the message may already be in the file. The
        // stream is closed before this, in either case.
        return written == length ? SUCCESS : FAILURE;
    }
    case KIV_ERROR_LOG_SERVER:
        // The hook is optional in a server module, and without it there is nowhere to send the
        // message.
        if (!zovu_module_record.log_message) return FAILURE;
        zovu_module_record.log_message(message, -1);
        return SUCCESS;
    // Any number without a case of its own ends up here and counts as success.
    default: kiv_log_err_with_severity(message, LOG_NOTICE); return SUCCESS;
    }
}

double kiv_get_nan() { return __builtin_nan(""); }
double kiv_get_inf() { return __builtin_inf(); }

// function_table_end must stay last, as it marks where the table stops. Two names may share a
// handler, as the magic quotes entries do.
extern const vorn_function_entry kiv_functions_misc[] = {
    function("constant", fn_constant, args_constant),
    function("sleep", fn_sleep, args_seconds),
    function("usleep", fn_usleep, args_usleep),
    function("time_nanosleep", fn_time_nanosleep, args_time_nanosleep),
    function("time_sleep_until", fn_time_sleep_until, args_timestamp),
    function("flush", fn_flush, args_none),
    function("ip2long", fn_ip2long, args_ip_address),
    function("long2ip", fn_long2ip, args_long2ip),
    function("inet_ntop", fn_inet_ntop, args_inet_ntop),
    function("inet_pton", fn_inet_pton, args_ip_address),
    function("getservbyname", fn_getservbyname, args_getservbyname),
    function("getservbyport", fn_getservbyport, args_getservbyport),
    function("getprotobyname", fn_getprotobyname, args_name),
    function("getprotobynumber", fn_getprotobynumber, args_proto),
    function("connection_aborted", fn_connection_aborted, args_none),
    function("connection_status", fn_connection_status, args_none),
    function("ignore_user_abort", fn_ignore_user_abort, args_ignore_user_abort),
    function("is_uploaded_file", fn_is_uploaded_file, args_path),
    function("move_uploaded_file", fn_move_uploaded_file, args_move_uploaded_file),
    function("sys_getloadavg", fn_sys_getloadavg, args_none),
    function("error_get_last", fn_error_get_last, args_none),
    function("error_clear_last", fn_error_clear_last, args_none),
    function("error_log", fn_error_log, args_error_log),
    function("print_r", fn_print_r, args_print_r),
    function("get_current_user", fn_get_current_user, args_none),
    function("get_magic_quotes_gpc", fn_false, args_none),
    function("get_magic_quotes_runtime", fn_false, args_none),
    function_table_end,
};
