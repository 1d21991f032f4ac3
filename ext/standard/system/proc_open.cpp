// Commands that run beside the script, with the descriptors that it has chosen for them.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/base/vorn_platform.h"
#include "exec.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"
#include "text_vector.h"

namespace {

int le_process;

struct kiv_process_handle {
    pid_t child;
    uint32_t npipes;
    vorn_resource** pipes; // the parent's ends, each with a reference; null for what is no pipe
    vorn_string* command;
    bool is_reaped; // the number may be another process's by now
};

// Both ends are closed on exec, so that a child has only the copies that were put in place for it.
struct kiv_proc_open_descriptor {
    int64_t index; // the number that the child knows it by
    int parent_end = -1;
    int child_end = -1;
    const char* parent_mode = nullptr;
};

int duplicate(int descriptor, int lowest = 0) { return fcntl(descriptor, F_DUPFD_CLOEXEC, lowest); }

void close_end(int* end) {
    if (*end >= 0) close(std::exchange(*end, -1));
}

// What the child will be given. Every open descriptor is noted here before anything can end the request.
struct child_plan {
    std::span<kiv_proc_open_descriptor> descriptors;
    int pty_master = -1;
    int pty_slave = -1;

    bool read_specification(vorn_array* specification);
    [[noreturn]] void become_child(const char* command, const char* folder, char* const* environment);
    void close_all();

private:
    bool read_item(vval* item, kiv_proc_open_descriptor* descriptor);
    bool open_pty(kiv_proc_open_descriptor* descriptor);
};

bool refuse(const char* message) {
    kiv_warn("%s", message);
    return false;
}

// The caller releases the text. Null after the warning.
vorn_string* text_at(vorn_array* item, uint64_t index, const char* warning) {
    if (vval* element = vorn_hash_index_find(item, index)) return vval_get_string(element);
    refuse(warning);
    return nullptr;
}

bool copy_to_child(int source, kiv_proc_open_descriptor* descriptor) {
    descriptor->child_end = duplicate(source);
    if (descriptor->child_end < 0)
        kiv_warn("unable to dup File-Handle for descriptor %lu - %s", descriptor->index, std::strerror(errno));
    return descriptor->child_end >= 0;
}

bool share_stream(kiv_stream* stream, kiv_proc_open_descriptor* descriptor) {
    int source;
    return stream &&
           _kiv_stream_cast(stream, CAST_AS_FD, reinterpret_cast<void**>(&source), STREAM_REPORT_ERRORS) == SUCCESS &&
           copy_to_child(source, descriptor);
}

bool open_pipe(vorn_array* item, kiv_proc_open_descriptor* descriptor) {
    vorn_string* mode = text_at(item, 1, "Missing mode parameter for 'pipe'");
    if (!mode) return false;
    bool child_writes = *mode->bytes == 'w';
    vorn_string_release(mode);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        kiv_warn("unable to create pipe %s", std::strerror(errno));
        return false;
    }
    descriptor->child_end = ends[child_writes];
    descriptor->parent_end = ends[!child_writes];
    descriptor->parent_mode = child_writes ? "r" : "w";
    return true;
}

bool open_file(vorn_array* item, kiv_proc_open_descriptor* descriptor) {
    vorn_string* name = text_at(item, 1, "Missing file name parameter for 'file'");
    vorn_string* mode = name ? text_at(item, 2, "Missing mode parameter for 'file'") : nullptr;
    kiv_stream* stream = nullptr;
    // A NUL would cut the name short, and another file would be opened.
    if (mode && (std::strlen(name->bytes) == name->len || refuse("Invalid path")))
        stream = _kiv_stream_open_wrapper_ex(name->bytes, mode->bytes, STREAM_REPORT_ERRORS | STREAM_WILL_CAST, nullptr,
                                             nullptr);
    vorn_string_release_maybe(name);
    vorn_string_release_maybe(mode);
    if (!stream) return false;
    bool is_shared = share_stream(stream, descriptor);
    kiv_stream_close(stream);
    return is_shared;
}

// All items of this kind share one terminal, which never becomes the parent's own.
bool child_plan::open_pty(kiv_proc_open_descriptor* descriptor) {
    constexpr int flags = O_RDWR | O_NOCTTY | O_CLOEXEC;
    if (pty_master < 0) {
        if ((pty_master = open("/dev/ptmx", flags)) < 0) {
            kiv_warn("failed to open /dev/ptmx, errno %d", errno);
            return false;
        }
        const char* name = grantpt(pty_master) == 0 && unlockpt(pty_master) == 0 ? ptsname(pty_master) : nullptr;
        if (!name || (pty_slave = open(name, flags)) < 0) {
            kiv_warn("failed to open slave pty, errno %d", errno);
            return false;
        }
    }
    descriptor->parent_mode = "r+";
    descriptor->parent_end = duplicate(pty_master);
    return copy_to_child(descriptor->parent_end < 0 ? -1 : pty_slave, descriptor);
}

bool child_plan::read_item(vval* item, kiv_proc_open_descriptor* descriptor) {
    if (item->is_resource()) return share_stream(kiv_given_stream(item->res), descriptor);
    if (!item->is_array()) return refuse("Descriptor item must be either an array or a File-Handle");
    vorn_string* kind = text_at(item->arr, 0, "Missing handle qualifier in array");
    if (!kind) return false;
    bool is_open = false;
    if (vorn_string_equals(kind, "pipe")) is_open = open_pipe(item->arr, descriptor);
    else if (vorn_string_equals(kind, "file")) is_open = open_file(item->arr, descriptor);
    else if (vorn_string_equals(kind, "pty")) is_open = open_pty(descriptor);
    else kiv_warn("%s is not a valid descriptor spec/mode", kind->bytes);
    vorn_string_release(kind);
    return is_open;
}

bool child_plan::read_specification(vorn_array* specification) {
    descriptors = {emalloc_array<kiv_proc_open_descriptor>(specification->count), size_t{0}};
    for (vorn_hash_bucket& bucket : vorn_each(specification)) {
        if (bucket.key) return refuse("descriptor spec must be an integer indexed array");
        descriptors = {descriptors.data(), descriptors.size() + 1};
        descriptors.back() = {static_cast<int64_t>(bucket.h)};
        vval item; // script code may assign to it, if it is a reference
        vval_copy_deref(&item, &bucket.val);
        bool is_open = read_item(&item, &descriptors.back());
        vval_release(&item);
        if (!is_open) return false;
    }
    return true;
}

void child_plan::become_child(const char* command, const char* folder, char* const* environment) {
    if (pty_master >= 0) {
        ioctl(STDIN_FILENO, TIOCNOTTY, nullptr);
        setpgid(0, 0);
        tcsetpgrp(STDIN_FILENO, getpid());
    }
    // An end may have the number that another is to get, so all move out of the way first.
    const long limit = sysconf(_SC_OPEN_MAX);
    int highest = 0;
    for (kiv_proc_open_descriptor& descriptor : descriptors) {
        if (descriptor.index < 0 || descriptor.index >= limit) descriptor.index = -1;
        highest = std::max(highest, static_cast<int>(descriptor.index));
    }
    for (kiv_proc_open_descriptor& descriptor : descriptors)
        if (int moved = duplicate(descriptor.child_end, highest + 1); moved >= 0) descriptor.child_end = moved;
    for (kiv_proc_open_descriptor& descriptor : descriptors)
        if (dup2(descriptor.child_end, static_cast<int>(descriptor.index)) < 0) std::perror("dup2");

    if (folder && chdir(folder) != 0) {
        // The command runs in the script's folder then.
    }
    execle("/bin/sh", "sh", "-c", command, nullptr, environment);
    _exit(127);
}

void child_plan::close_all() {
    for (kiv_proc_open_descriptor& descriptor : descriptors) {
        close_end(&descriptor.child_end);
        close_end(&descriptor.parent_end);
    }
    close_end(&pty_master);
    close_end(&pty_slave);
}

// As fork, but the child catches no signal and blocks none. Else an early proc_terminate would end up in the child's
// copy of a handler, and a command that a script's signal handler starts would never get a signal at all.
pid_t fork_without_handlers() {
    sigset_t all, mask;
    sigfillset(&all);
    sigprocmask(SIG_BLOCK, &all, &mask);
    const pid_t child = fork();
    if (child == 0) {
        struct sigaction action;
        for (int signo = 1; signo < NSIG; ++signo)
            if (sigaction(signo, nullptr, &action) == 0 && action.sa_handler != SIG_IGN) std::signal(signo, SIG_DFL);
        sigemptyset(&mask);
    }
    sigprocmask(SIG_SETMASK, &mask, nullptr);
    return child;
}

// Variables without a value are left out. One without a name must be a whole "name=value".
kiv_text_vector make_environment(vorn_array* variables) {
    kiv_text_vector environment(variables->count);
    for (vorn_hash_bucket& bucket : vorn_each(variables)) {
        vorn_string* value = vval_get_string(&bucket.val);
        if (value->len && bucket.key && bucket.key->len)
            environment.add_variable(vorn_view(bucket.key), vorn_view(value));
        else if (value->len) environment.add(vorn_view(value));
        vorn_string_release(value);
    }
    return environment;
}

// The parent's ends become streams, in the process's record and in the script's array.
void hand_over(child_plan* plan, kiv_process_handle* process, vval* pipes) {
    process->pipes = static_cast<vorn_resource**>(_ecalloc(plan->descriptors.size(), sizeof(vorn_resource*)));
    array_init(pipes);
    for (kiv_proc_open_descriptor& descriptor : plan->descriptors) {
        vorn_resource*& kept = process->pipes[process->npipes++];
        if (descriptor.parent_end < 0) continue;
        kiv_stream* stream = _kiv_stream_fopen_from_fd(descriptor.parent_end, descriptor.parent_mode, nullptr);
        descriptor.parent_end = -1;
        stream->flags |= STREAM_FLAG_NO_SEEK;
        kept = stream->res;
        ++kept->gc.refcount;
        vval value;
        kiv_stream_to_vval(stream, &value);
        add_index_vval(pipes, static_cast<uint64_t>(descriptor.index), &value);
    }
}

void fn_proc_open(vorn_execute_data* frame, vval* return_value) {
    vorn_string* command;
    vorn_array *specification, *variables = nullptr, *unused_options;
    vval* variable;
    std::string_view folder;
    return_value->set_false();
    if (!read_args(frame, command, specification, by_ref(variable), OPTIONAL, or_null(folder), or_null(variables),
                   or_null(unused_options)))
        return;
    if (std::strlen(command->bytes) != command->len) return kiv_warn("NULL byte detected. Possible attack");
    std::optional<kiv_text_vector> environment;
    if (variables) environment = make_environment(variables);

    child_plan plan;
    vval pipes;
    bool survived = vorn_guard([&] {
        if (!plan.read_specification(specification)) return;
        pid_t child = fork_without_handlers();
        if (child == 0) plan.become_child(command->bytes, folder.data(), environment ? environment->data() : environ);
        if (child < 0) return kiv_warn("fork failed - %s", std::strerror(errno));
        auto* process = emalloc<kiv_process_handle>();
        *process = {.child = child, .command = vorn_string_copy(command)};
        hand_over(&plan, process, &pipes);
        return_value->set_resource(vorn_register_resource(process, le_process));
    });
    plan.close_all();
    if (!survived) vorn_bailout();
    _efree(plan.descriptors.data());
    if (environment) environment->release();
    if (return_value->is_resource()) vorn_store(variable, pipes);
}

// As waitpid, for a child that has not been collected yet.
pid_t wait_for(kiv_process_handle* process, int* status, int options) {
    if (process->is_reaped) return -1;
    const auto changed =
        static_cast<pid_t>(vorn_uninterrupted([=] { return waitpid(process->child, status, options); }));
    process->is_reaped = changed > 0 && !WIFSTOPPED(*status);
    return changed;
}

void kiv_proc_open_rsrc_dtor(vorn_resource* resource) {
    auto* process = static_cast<kiv_process_handle*>(resource->ptr);
    // The filters of a pipe may run script code, which must not wait for the other processes that it drops.
    bool waits = std::exchange(file_globals.pclose_wait, 0);
    for (vorn_resource* pipe : std::span(process->pipes, process->npipes)) {
        if (!pipe) continue;
        auto* stream = static_cast<kiv_stream*>(pipe->ptr);
        if (stream && kiv_script_may_close(stream)) vorn_list_close(pipe);
        vorn_list_delete(pipe);
    }
    int status;
    const pid_t ended = wait_for(process, &status, waits ? 0 : WNOHANG);
    if (ended == 0) kiv_note_child();
    if (ended <= 0) file_globals.pclose_ret = -1;
    else file_globals.pclose_ret = WIFEXITED(status) ? WEXITSTATUS(status) : status;
    vorn_string_release(process->command);
    _efree(process->pipes);
    _efree(process);
}

auto as_process(kiv_process_handle*& process, vval* return_value) {
    return_value->set_false();
    return of_resource(process, le_process, "process", return_value);
}

void fn_proc_close(vorn_execute_data* frame, vval* return_value) {
    kiv_process_handle* process;
    if (!read_args(frame, as_process(process, return_value))) return;
    file_globals.pclose_wait = 1;
    vorn_list_close(vval_deref(frame->arg(1))->res);
    return_value->set_long(file_globals.pclose_ret);
}

void fn_proc_terminate(vorn_execute_data* frame, vval* return_value) {
    kiv_process_handle* process;
    int64_t signal = SIGTERM;
    if (!read_args(frame, as_process(process, return_value), OPTIONAL, signal)) return;
    return_value->set_bool(!process->is_reaped && std::in_range<int>(signal) &&
                           kill(process->child, static_cast<int>(signal)) == 0);
}

void fn_proc_get_status(vorn_execute_data* frame, vval* return_value) {
    kiv_process_handle* process;
    if (!read_args(frame, as_process(process, return_value))) return;
    int status = 0;
    pid_t changed = wait_for(process, &status, WNOHANG | WUNTRACED);
    bool exited = changed > 0 && WIFEXITED(status), signaled = WIFSIGNALED(status), stopped = WIFSTOPPED(status);
    array_init(return_value);
    add_assoc_str(return_value, "command", vorn_string_copy(process->command));
    add_assoc_long(return_value, "pid", process->child);
    add_assoc_bool(return_value, "running", changed == 0 || stopped);
    add_assoc_bool(return_value, "signaled", signaled);
    add_assoc_bool(return_value, "stopped", stopped);
    add_assoc_long(return_value, "exitcode", exited ? WEXITSTATUS(status) : -1);
    add_assoc_long(return_value, "termsig", signaled ? WTERMSIG(status) : 0);
    add_assoc_long(return_value, "stopsig", stopped ? WSTOPSIG(status) : 0);
}

int kiv_proc_open_module_startup(int, int module_number) {
    le_process = vorn_register_list_destructors_ex(kiv_proc_open_rsrc_dtor, nullptr, "process", module_number);
    return SUCCESS;
}

} // namespace

extern const kiv_submodule kiv_submodule_proc_open = {.name = "proc_open", .startup = kiv_proc_open_module_startup};

extern const vorn_function_entry kiv_functions_proc_open[] = {
    function<"proc_open($command, $descriptorspec, &$pipes, $cwd=, $env=, $other_options=)">(fn_proc_open),
    function<"proc_close($process)">(fn_proc_close),
    function<"proc_terminate($process, $signal=)">(fn_proc_terminate),
    function<"proc_get_status($process)">(fn_proc_get_status),
    function_table_end,
};
