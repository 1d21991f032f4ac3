// Signals for scripts. The catcher only queues them; handlers run at a tick, at an interrupt or when the script asks.
#include <atomic>
#include <cerrno>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/runtime/vorn_signal.h"
#include "Vorn/vm/vorn_globals.h"
#include "dispositions.h"
#include "main/kiv.h"
#include "main/zovu.h"
#include "pcntl.h"

namespace {

// Lets scripts handle Unix signals. The catcher only moves a record from a list of spares to the
// end of a queue; pcntl_dispatch_signals later takes the records off and calls the handlers, found
// in a table by signal number. Catcher and normal code share state, so normal code links and
// unlinks records only with all signals blocked. The first valid pcntl_signal call makes the
// records, the table and the tick function, and pcntl_end_signal_handling takes them away. The
// mask and wait functions talk to the system directly and bypass the queue.
pcntl_state& state = pcntl_globals;

// Runs inside the catcher. The queue never holds more than VORN_SIGNAL_COUNT records, so the walk
// stays short.
bool is_waiting(int signo) {
    const pcntl_pending_signal* record = state.head;
    while (record && record->signo != signo) record = record->next;
    return record;
}

// A server that is asked to end does so after this request, whatever the script makes of the signal.
void tell_server(int signo, siginfo_t*, void*) {
    // wait_for_signal calls this with a null info and perhaps with -1, so only the number may be
    // read here.
    if (signo == SIGTERM) zovu_terminate_process();
}

// May break in between any two steps of the script, so it allocates nothing and runs no script
// code. Outside a run, repeats are queued one by one: three SIGUSR1 caught before a tick give
// three calls. During a run only signals above SIGSYS, the real-time ones on Linux, are queued
// without a look for an equal one.
void pcntl_signal_catcher(int signo, siginfo_t* info, void* context) {
    tell_server(signo, info, context);
    // Both counts rise even for a signal that is dropped further down; SIGCHLD raises only the
    // first.
    vorn_script_signals = vorn_script_signals + 1;
    if (signo != SIGCHLD) vorn_script_orders = vorn_script_orders + 1;
    pcntl_pending_signal* record = state.spares;
    // All records are waiting in the queue, or the handling has ended. The script does not get
    // this signal.
    if (!record) return;
    // A handler may take its time. One signal of a kind waits for its end then, or many would leave no room for others.
    if (state.processing && signo <= SIGSYS && is_waiting(signo)) return;
    // After the queue has run empty, tail still points to a spent record. It counts only while
    // head is set, so the first record of an empty queue goes into head.
    state.spares = record->next;
    *record = {nullptr, signo, *info};
    (state.head ? state.tail->next : state.head) = record;
    state.tail = record;
    state.pending = true;
    // Without async signals the record just waits for a tick or for pcntl_signal_dispatch().
    if (state.async_signals) executor_globals.vm_interrupt = true;
}

// The target holds nothing yet.
void pcntl_siginfo_array(int signo, const siginfo_t& info, vval* target) {
    array_init(target);
    add_assoc_long(target, "signo", info.si_signo);
    add_assoc_long(target, "errno", info.si_errno);
    add_assoc_long(target, "code", info.si_code);
    if (signo == SIGCHLD) {
        add_assoc_long(target, "status", info.si_status);
        // Both times are in clock ticks, not in seconds.
        add_assoc_double(target, "utime", static_cast<double>(info.si_utime));
        add_assoc_double(target, "stime", static_cast<double>(info.si_stime));
    }
    // SIGRTMIN and SIGRTMAX are calls in glibc and not constants, so this cannot be a switch.
    // SIGCHLD passes here as well and gets pid and uid besides its status and times.
    if (signo == SIGCHLD || signo == SIGUSR1 || signo == SIGUSR2 || (signo >= SIGRTMIN && signo <= SIGRTMAX)) {
        add_assoc_long(target, "pid", info.si_pid);
        add_assoc_long(target, "uid", info.si_uid);
    } else if (signo == SIGILL || signo == SIGFPE || signo == SIGSEGV || signo == SIGBUS) {
        add_assoc_double(target, "addr", static_cast<double>(reinterpret_cast<intptr_t>(info.si_addr)));
    } else if (signo == SIGPOLL) {
        add_assoc_long(target, "band", info.si_band);
        add_assoc_long(target, "fd", info.si_fd);
    }
}

// Null before the first handler is set and for a signal without an entry. What is found may be the
// number 0 or 1 instead of a callable.
vval* handler_of(int64_t signo) {
    return state.signal_table ? vorn_hash_index_find(state.signal_table, static_cast<uint64_t>(signo)) : nullptr;
}

void call_handler(const pcntl_pending_signal& signal) {
    vval* stored = handler_of(signal.signo);
    // The script may have gone back to 0 or 1 while the signal was waiting; the signal is then
    // dropped.
    if (!stored || stored->is_long()) return;
    vval handler, arguments[2], result;
    vval_copy(&handler, stored); // it may set another in its place
    arguments[0].set_long(signal.signo);
    pcntl_siginfo_array(static_cast<int>(signal.signo), signal.siginfo, &arguments[1]);
    ++vorn_interruptions;
    _call_user_function_ex(nullptr, &handler, &result, 2, arguments, true);
    --vorn_interruptions;
    for (vval* value : {&result, &arguments[1], &handler}) vval_release(value);
}

// The handlers run under the script's own mask: the time limit holds in them, and what they start can be ended.
// The run ends with the last signal that was there at its start, so that a flood leaves the script some time.
void run_queue(const sigset_t& script_mask) {
    // Say A and B wait, and C arrives while A's handler runs. The loop calls A and B, stops
    // because B was the tail at the start, and leaves C queued. B's record cannot be reused before
    // that, since it joins the spares only when its own turn comes.
    const pcntl_pending_signal* last = state.tail;
    // An exception ends the run too, and the signals behind it stay in the queue.
    for (bool is_last = false; !is_last && state.head && !executor_globals.exception;) {
        pcntl_pending_signal* record = state.head;
        // A copy, because the record returns to the spares before the handler runs, and the
        // catcher may fill it again meanwhile.
        const pcntl_pending_signal signal = *record;
        is_last = record == last;
        state.head = record->next;
        record->next = std::exchange(state.spares, record);
        pcntl_change_mask(SIG_SETMASK, &script_mask, nullptr);
        call_handler(signal);
        // The catcher must be held off again before the loop looks at the lists.
        pcntl_block_all_signals();
    }
}

void on_tick(int, void*) { pcntl_dispatch_signals(); }

// Works once, with the table as the mark that it is done. It must run before the catcher is
// installed, or the first signals would find no spare record.
void prepare_for_handlers() {
    if (state.signal_table) return;
    state.records = emalloc_array<pcntl_pending_signal>(VORN_SIGNAL_COUNT);
    // A catcher that is still installed could otherwise take a record out of the half-built list.
    const sigset_t mask = pcntl_block_all_signals();
    for (pcntl_pending_signal& record : std::span(state.records, VORN_SIGNAL_COUNT))
        record.next = std::exchange(state.spares, &record);
    pcntl_change_mask(SIG_SETMASK, &mask, nullptr);
    state.signal_table = vorn_new_array(16);
    kiv_add_tick_function(on_tick, nullptr);
}

// Accepts 0, 1 or a callable. A wrong number only warns, while something not callable also sets
// last_error.
bool is_usable_handler(vval* handler) {
    if (handler->is_long()) {
        bool is_known = handler->num == 0 || handler->num == 1; // SIG_DFL and SIG_IGN
        if (!is_known) kiv_warn("Invalid value for handle argument specified");
        return is_known;
    }
    char* reason = nullptr;
    bool is_callable = vorn_is_callable_ex(handler, nullptr, 0, nullptr, nullptr, &reason);
    if (!is_callable) {
        state.last_error = EINVAL;
        vorn_string* name = vorn_get_callable_name(handler);
        kiv_warn("Specified handler \"%s\" is not callable (%s)", name->bytes, reason ? reason : "");
        vorn_string_release(name);
    }
    _efree(reason);
    return is_callable;
}

void fn_pcntl_signal(vorn_execute_data* frame, vval* return_value) {
    int64_t signo;
    vval* handler;
    bool restart = true;
    if (!read_args(frame, signo, handler, OPTIONAL, restart)) return;
    return_value->set_false();
    if (signo < 1 || signo >= VORN_SIGNAL_COUNT) return kiv_warn("Invalid signal");
    if (!is_usable_handler(handler)) return;
    prepare_for_handlers();

    const bool is_plain = handler->is_long();
    void* disposition = is_plain ? reinterpret_cast<void*>(handler->num ? SIG_IGN : SIG_DFL)
                                 : reinterpret_cast<void*>(pcntl_signal_catcher);
    // Where the process outlives the request, 0 brings back what pcntl_own_handler gives and not
    // the system's default, which ends the process for many signals. Ignoring SIGTERM becomes
    // tell_server, so the server still learns that it should end.
    if (is_plain && !kiv_ends_with_request) { // other pages need the process
        if (!handler->num) disposition = pcntl_own_handler(static_cast<int>(signo));
        else if (signo == SIGTERM) disposition = reinterpret_cast<void*>(tell_server);
    }
    const bool is_set = pcntl_set_handler(static_cast<int>(signo), disposition, restart, !is_plain) != SIG_ERR;
    // Read at once, before another call can change errno.
    if (!is_set) state.last_error = errno;
    return_value->set_bool(is_set);

    // The old handler goes last, since a destructor may set yet another.
    vval old{}, copy;
    if (vval* stored = handler_of(signo)) vval_copy(&old, stored);
    // A callable is stored even if the system refused it; a plain number then leaves the old entry
    // alone. Handlers are looked up at dispatch, so a signal caught just before this step already
    // gets the new one.
    if (is_set || !is_plain) {
        vval_copy(&copy, handler);
        vorn_hash_index_update(state.signal_table, static_cast<uint64_t>(signo), &copy);
    }
    if (!is_set) kiv_warn("Error assigning signal");
    vval_release(&old);
}

// The answer 0 also stands for a signal that has no entry.
void fn_pcntl_signal_get_handler(vorn_execute_data* frame, vval* return_value) {
    int64_t signo;
    if (!read_args(frame, signo)) return;
    return_value->set_false();
    if (signo < 1 || signo > 32) kiv_warn("Invalid signal");
    else if (vval* handler = handler_of(signo)) vval_copy_deref(return_value, handler);
    else return_value->set_long(0);
}

// True does not tell whether a handler ran: the queue may have been empty, or a run was already
// under way.
void fn_pcntl_signal_dispatch(vorn_execute_data*, vval* return_value) {
    pcntl_dispatch_signals();
    return_value->set_true();
}

void fn_pcntl_async_signals(vorn_execute_data* frame, vval* return_value) {
    // Starts with the present setting, so a call without an argument reads it and changes nothing.
    bool on = state.async_signals;
    if (!read_args(frame, OPTIONAL, on)) return;
    return_value->set_bool(state.async_signals);
    state.async_signals = on;
}

void fn_pcntl_alarm(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds;
    if (read_args(frame, seconds)) return_value->set_long(pcntl_set_alarm(static_cast<unsigned>(seconds)));
}

void report_error(int error) {
    state.last_error = error;
    kiv_warn("%s", std::strerror(error));
}

// False after a warning.
bool make_set(vorn_array* signals, sigset_t* set) {
    sigemptyset(set);
    for (vorn_hash_bucket& bucket : vorn_each(signals)) {
        int64_t signo = vval_get_long(&bucket.val);
        // The range is tested before the cast: 4294967297 would otherwise shrink to 1 and pass as
        // a valid signal. sigaddset then refuses numbers such as 0 or -1.
        if (std::in_range<int>(signo) && sigaddset(set, static_cast<int>(signo)) == 0) continue;
        report_error(EINVAL);
        return false;
    }
    return true;
}

void fn_pcntl_sigprocmask(vorn_execute_data* frame, vval* return_value) {
    int64_t how;
    vorn_array* signals;
    vval* oldset = nullptr;
    if (!read_args(frame, how, signals, OPTIONAL, by_ref(oldset))) return;
    return_value->set_false();
    sigset_t set, before;
    if (!make_set(signals, &set)) return;
    if (pcntl_change_mask(static_cast<int>(how), &set, &before) != 0) return report_error(errno);
    return_value->set_true();
    if (!oldset) return;
    vval blocked;
    array_init(&blocked);
    // Lists the mask from before the change. sigismember can also answer -1 for a number it does
    // not accept, hence the comparison with 1.
    for (int signo = 1; signo < VORN_SIGNAL_COUNT; ++signo)
        if (sigismember(&before, signo) == 1) add_next_index_long(&blocked, signo);
    vorn_store(oldset, blocked);
}

// Without a limit it waits for ever.
void wait_for_signal(vorn_array* signals, vval* variable, const timespec* limit, vval* return_value) {
    sigset_t set;
    if (!make_set(signals, &set)) return return_value->set_false();
    siginfo_t info;
    // The script should have blocked these signals before, or they may go to their handlers
    // instead.
    int signo = sigtimedwait(&set, &info, limit);
    return_value->set_long(signo);
    // EAGAIN means that the time ran out: the script gets -1 without a warning.
    if (signo < 0 && errno != EAGAIN) report_error(errno);
    // A SIGTERM taken here never reaches the catcher, so the server has to be told now.
    tell_server(signo, nullptr, nullptr);
    if (signo < 0 || !variable) return;
    vval description;
    pcntl_siginfo_array(signo, info, &description);
    vorn_store(variable, description);
}

void fn_pcntl_sigwaitinfo(vorn_execute_data* frame, vval* return_value) {
    vorn_array* signals;
    vval* info = nullptr;
    if (read_args(frame, signals, OPTIONAL, by_ref(info))) wait_for_signal(signals, info, nullptr, return_value);
}

void fn_pcntl_sigtimedwait(vorn_execute_data* frame, vval* return_value) {
    vorn_array* signals;
    vval* info = nullptr;
    // Zero means a poll: without $seconds the call gives -1 at once when no signal is waiting.
    timespec limit{};
    if (read_args(frame, signals, OPTIONAL, by_ref(info), limit.tv_sec, limit.tv_nsec))
        wait_for_signal(signals, info, &limit, return_value);
}

} // namespace

void pcntl_dispatch_signals() {
    // A tick or dispatch inside a handler ends here, so handlers do not nest; the outer run takes
    // the next signal.
    if (!state.pending || state.processing) return;
    const sigset_t mask = pcntl_block_all_signals();
    state.processing = true;
    // A handler may well call exit, and the shutdown functions then need their signals.
    bool survived = vorn_guard([&] { run_queue(mask); });
    // The handler was cut off under the script's own mask, so the catcher must be held off again
    // before the state changes.
    if (!survived) pcntl_block_all_signals();
    state.processing = false;
    // Read from the queue while signals are blocked, or one arriving between the look and the
    // store would lose its flag. With async signals the rest gets a new interrupt.
    state.pending = state.head != nullptr;
    if (state.pending && state.async_signals) executor_globals.vm_interrupt = true;
    pcntl_change_mask(SIG_SETMASK, &mask, nullptr);
    if (!survived) vorn_bailout();
}

// The table is handed to the caller unreleased, or null if no handler was ever prepared.
vorn_array* pcntl_end_signal_handling() {
    pcntl_end_alarm();
    state.spares = nullptr; // the catcher, which may still be there, does nothing from now on
    // Keeps the compiler from moving the freeing below ahead of the store above, which would let
    // the catcher write into freed memory.
    std::atomic_signal_fence(std::memory_order_seq_cst);
    vorn_array* handlers = state.signal_table;
    if (handlers) kiv_remove_tick_function(on_tick, nullptr);
    if (state.records) _efree(state.records);
    state = {};
    return handlers;
}

// A "=" marks what the functions read after OPTIONAL, and "&" what they read through by_ref. Keep
// both in step.
const vorn_function_entry pcntl_signal_functions[] = {
    function<"pcntl_signal($signo, $handler, $restart_syscalls=)">(fn_pcntl_signal),
    function<"pcntl_signal_get_handler($signo)">(fn_pcntl_signal_get_handler),
    function<"pcntl_signal_dispatch()">(fn_pcntl_signal_dispatch),
    function<"pcntl_alarm($seconds)">(fn_pcntl_alarm),
    function<"pcntl_sigprocmask($how, $set, &$oldset=)">(fn_pcntl_sigprocmask),
    function<"pcntl_sigwaitinfo($set, &$info=)">(fn_pcntl_sigwaitinfo),
    function<"pcntl_sigtimedwait($set, &$info=, $seconds=, $nanoseconds=)">(fn_pcntl_sigtimedwait),
    function<"pcntl_async_signals($on=)">(fn_pcntl_async_signals),
    function_table_end,
};
