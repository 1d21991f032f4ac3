// Starting processes, collecting them, and their priorities.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/vm/vorn_globals.h"
#include "dispositions.h"
#include "ext/standard/system/exec.h"
#include "ext/standard/system/kiv_time.h"
#include "ext/standard/system/text_vector.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"
#include "pcntl.h"

namespace {

// Backs the script functions that fork, wait for children, replace the running program and read or
// set priorities. Most of them read their arguments, make one system call and turn its result into
// a script value. On failure the calls leave errno in the module's shared state, where
// pcntl_get_last_error finds it later, so it has to be noted before another call can overwrite it.
// The wait functions share one helper, and the status decoders share one template. The table at
// the end binds script signatures to these functions.
int note_error() { return pcntl_globals.last_error = errno; }

void fn_pcntl_fork(vorn_execute_data*, vval* return_value) {
    // The child inherits this full mask. A signal sent to either process meanwhile stays pending
    // until the old mask is put back.
    const sigset_t mask = pcntl_block_all_signals(); // until the child has given up the server's handlers
    const pid_t child = fork();
    if (child == 0) kiv_leave_request();
    // Only the parent comes here, as fork gives it the child's pid, while the child sees 0 and a
    // failure gives -1.
    if (child > 0) {
        kiv_stream_share_with_child();
        kiv_note_child();
    }
    // Parent, child and a failed fork all pass this line. Leaving early above it would keep every
    // signal blocked that can be blocked.
    pcntl_change_mask(SIG_SETMASK, &mask, nullptr);
    if (child < 0) kiv_warn("Error %d", note_error());
    return_value->set_long(child);
}

// Waits through wait4 and writes the results back to the script's variables. Returns the child's
// pid, 0 if WNOHANG found none ready, or -1 on failure.
pid_t wait_for_child(int64_t pid, vval* status_variable, int64_t options, vval* usage_variable) {
    // The status starts from what the variable holds, since wait4 leaves it alone when it collects
    // nothing. A variable holding 7 still holds 7 after a WNOHANG call that returns 0.
    auto status = static_cast<int>(vval_get_long(status_variable));
    rusage usage{};
    pid_t child = wait4(static_cast<pid_t>(pid), &status, static_cast<int>(options), &usage);
    if (child < 0) note_error();
    if (usage_variable) {
        vval figures;
        array_init(&figures);
        // Without a collected child the figures mean nothing, so the script gets an empty array
        // rather than zeros.
        if (child > 0) kiv_add_usage(&figures, usage);
        vorn_store(usage_variable, figures);
    }
    vorn_store(status_variable, vorn_long_value(status));
    return child;
}

void fn_pcntl_waitpid(vorn_execute_data* frame, vval* return_value) {
    int64_t pid, options = 0;
    vval *status, *usage = nullptr;
    if (read_args(frame, pid, by_ref(status), OPTIONAL, options, by_ref(usage)))
        return_value->set_long(wait_for_child(pid, status, options, usage));
}

void fn_pcntl_wait(vorn_execute_data* frame, vval* return_value) {
    int64_t options = 0;
    vval *status, *usage = nullptr;
    if (read_args(frame, by_ref(status), OPTIONAL, options, by_ref(usage)))
        return_value->set_long(wait_for_child(-1, status, options, usage));
}

// The wait macros can't be template arguments, so each gets a small function. The return type
// matters: bool makes the script see true or false, int a number.
bool has_exited(int status) { return WIFEXITED(status); }
bool is_stopped(int status) { return WIFSTOPPED(status); }
bool was_signaled(int status) { return WIFSIGNALED(status); }
bool is_continued(int status) { return WIFCONTINUED(status); }
// This and the next two only cut bits out and don't check the kind of status. On Linux 256 means
// an exit with 1, as 256 >> 8 is 1, but status 9, a death by signal 9, would also yield an exit
// status of 0. Scripts should ask the matching question first.
int exit_status(int status) { return WEXITSTATUS(status); }
int ending_signal(int status) { return WTERMSIG(status); }
int stopping_signal(int status) { return WSTOPSIG(status); }

// Makes one script function out of each decoder above; the branch on the answer's type is settled
// at compile time.
template <auto decode> void fn_decode_status(vorn_execute_data* frame, vval* return_value) {
    int64_t status;
    if (!read_args(frame, status)) return;
    auto answer = decode(static_cast<int>(status));
    if constexpr (std::same_as<decltype(answer), bool>) return_value->set_bool(answer);
    else return_value->set_long(answer);
}

void fn_pcntl_exec(vorn_execute_data* frame, vval* return_value) {
    std::string_view path;
    // The shared empty array is const, and the cast only makes the types fit: it is read here and
    // must never be written to.
    vorn_array *const none = const_cast<vorn_array*>(&vorn_empty_array), *args = none, *envs = nullptr;
    if (!read_args(frame, as_path(path), OPTIONAL, args, envs)) return;

    // One more than the arguments, because the path goes first as argv[0]: two arguments make
    // three entries.
    kiv_text_vector arguments(args->count + 1), environment(envs ? envs->count : 0);
    arguments.add(path);
    for (vorn_hash_bucket& bucket : vorn_each(args)) {
        vorn_string* text = vval_get_string(&bucket.val);
        arguments.add(vorn_view(text));
        vorn_string_release(text);
    }
    for (vorn_hash_bucket& bucket : vorn_each(envs ? envs : none)) {
        // An integer key has no string, so its number becomes the name: key 5 gives a variable
        // called 5. Both branches yield a string that the loop must release.
        vorn_string* name =
            bucket.key ? vorn_string_copy(bucket.key) : vorn_long_to_str(static_cast<int64_t>(bucket.h));
        vorn_string* value = vval_get_string(&bucket.val);
        environment.add_variable(vorn_view(name), vorn_view(value));
        vorn_string_release(name);
        vorn_string_release(value);
    }
    // An exception from a conversion would never be seen, and the program would get a wrong argument.
    if (!executor_globals.exception) {
        // Switched on at the last moment and off again below, as execve returns only if it has
        // failed.
        kiv_pass_on_open_streams(true);
        // The path is taken as it is, with no search through PATH. Without an envs argument the
        // program inherits the current environment, while an empty array gives it an empty one.
        execve(path.data(), arguments.data(), envs ? environment.data() : environ);
        // Noted before the streams are switched back, which could change errno.
        int error = note_error();
        kiv_pass_on_open_streams(false);
        kiv_warn("Error has occurred: (errno %d) %s", error, std::strerror(error));
    }
    // Reached after a failed execve or an exception in a conversion; a successful execve never
    // comes back to free anything.
    arguments.release();
    environment.release();
    return_value->set_false();
}

void report_priority_error() {
    const int error = note_error();
    const char* text;
    switch (error) {
    case ESRCH: text = "No process was located using the given parameters"; break;
    case EINVAL: text = "Invalid identifier flag"; break;
    case EPERM:
        text = "A process was located, but neither its effective nor real user ID matched the effective user ID of the "
               "caller";
        break;
    case EACCES: text = "Only a super user may attempt to increase the process priority"; break;
    // Returns at once, so text is never read without having been set.
    default: return kiv_warn("Unknown error %d has occurred", error);
    }
    kiv_warn("Error %d: %s", error, text);
}

void fn_pcntl_getpriority(vorn_execute_data* frame, vval* return_value) {
    int64_t pid = getpid(), kind = PRIO_PROCESS;
    if (!read_args(frame, OPTIONAL, pid, kind)) return;
    errno = 0; // −1 is a priority, too
    return_value->set_long(getpriority(static_cast<int>(kind), static_cast<id_t>(pid)));
    // Only errno tells failure from success here. A process at priority -1 gives -1 with errno
    // still 0, and that result stands; otherwise it is replaced by false.
    if (!errno) return;
    report_priority_error();
    return_value->set_false();
}

void fn_pcntl_setpriority(vorn_execute_data* frame, vval* return_value) {
    int64_t priority, pid = getpid(), kind = PRIO_PROCESS;
    if (!read_args(frame, priority, OPTIONAL, pid, kind)) return;
    // Clamped while still 64 bits wide: 4294967296 becomes 20, whereas narrowing it to int first
    // would have made it 0.
    priority = std::clamp<int64_t>(priority, PRIO_MIN, PRIO_MAX);
    // Comes before setpriority, while the old priority still holds.
    kiv_note_priority();
    bool is_set = setpriority(static_cast<int>(kind), static_cast<id_t>(pid), static_cast<int>(priority)) == 0;
    if (!is_set) report_priority_error();
    return_value->set_bool(is_set);
}

void fn_pcntl_get_last_error(vorn_execute_data*, vval* return_value) {
    // Successful calls in this group don't reset the number, so it tells something only after a
    // failure.
    return_value->set_long(pcntl_globals.last_error);
}

void fn_pcntl_strerror(vorn_execute_data* frame, vval* return_value) {
    int64_t error;
    if (!read_args(frame, error)) return return_value->set_false();
    return_value->set_string(vorn_string_init(std::string_view{std::strerror(static_cast<int>(error))}));
}

} // namespace

// Each signature has to agree with the read_args call of its function: & goes with by_ref, and a
// trailing = with what follows OPTIONAL. The table is passed on without a length, so
// function_table_end must stay last.
const vorn_function_entry pcntl_process_functions[] = {
    function<"pcntl_fork()">(fn_pcntl_fork),
    function<"pcntl_waitpid($pid, &$status, $options=, &$rusage=)">(fn_pcntl_waitpid),
    function<"pcntl_wait(&$status, $options=, &$rusage=)">(fn_pcntl_wait),
    function<"pcntl_wifexited($status)">(fn_decode_status<has_exited>),
    function<"pcntl_wifstopped($status)">(fn_decode_status<is_stopped>),
    function<"pcntl_wifsignaled($status)">(fn_decode_status<was_signaled>),
    function<"pcntl_wifcontinued($status)">(fn_decode_status<is_continued>),
    function<"pcntl_wexitstatus($status)">(fn_decode_status<exit_status>),
    function<"pcntl_wtermsig($status)">(fn_decode_status<ending_signal>),
    function<"pcntl_wstopsig($status)">(fn_decode_status<stopping_signal>),
    function<"pcntl_exec($path, $args=, $envs=)">(fn_pcntl_exec),
    function<"pcntl_get_last_error()">(fn_pcntl_get_last_error),
    function<"pcntl_errno()">(fn_pcntl_get_last_error),
    function<"pcntl_strerror($errno)">(fn_pcntl_strerror),
    function<"pcntl_getpriority($pid=, $process_identifier=)">(fn_pcntl_getpriority),
    function<"pcntl_setpriority($priority, $pid=, $process_identifier=)">(fn_pcntl_setpriority),
    function_table_end,
};
