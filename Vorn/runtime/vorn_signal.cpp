/*
 * Puts one catcher between the system and the handlers asked for, which stand in
 * signal_globals.handlers. A signal reaches vorn_signal_handler_defer, and deliver either runs its
 * action from that table or, during a request, queues it while a critical section or another
 * handler is in progress. The end of the section drains the queue through
 * vorn_signal_handler_unblock. vorn_signal_startup has to come first, as it builds the slot list
 * and the mask; vorn_signal_activate and vorn_signal_deactivate then enclose a request.
 */
#include "vorn_signal.h"

#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Vorn/base/vorn_errors.h"

vorn_signal_globals signal_globals;
volatile uint32_t vorn_script_signals;
volatile uint32_t vorn_script_orders;

namespace {

// Unless they are ignored, these are caught from the start of a request without anybody asking;
// other signals get the catcher only through vorn_sigaction.
constexpr int deferred_signals[] = {SIGPROF, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2};
constexpr int last_signal = VORN_SIGNAL_COUNT - 1;

vorn_signal_entry vorn_signal_orig_handlers[VORN_SIGNAL_COUNT]; // as the process found them
sigset_t vorn_signal_mask;                                      // blocked while a handler runs

// The running catcher, for whoever unwinds out of it.
volatile bool catching;
sigset_t mask_before;

// What earlier requests have left with the system and nobody can have changed since, by signal number.
enum class known_state : unsigned char { nothing, caught_or_ignored, caught_and_unblocked };
known_state known[VORN_SIGNAL_COUNT];
bool has_foreign_code;

void forget_known_states() { std::fill_n(known, VORN_SIGNAL_COUNT, known_state::nothing); }

// Signal numbers begin at 1, so signal 1 has entry 0 and signal 64 has entry 63. `known` is
// indexed by the number itself.
vorn_signal_entry& entry_of(vorn_signal_entry* entries, int signo) { return entries[signo - 1]; }

// The queue: changed only while vorn_signal_mask is blocked.

void free_all_slots() {
    signal_globals.queue_head = signal_globals.queue_tail = nullptr;
    signal_globals.free_slots = nullptr;
    for (vorn_signal_queue_entry& slot : signal_globals.queue_slots) {
        slot.signo = 0;
        slot.next = std::exchange(signal_globals.free_slots, &slot);
    }
}

void enqueue(int signo, const siginfo_t* info) {
    vorn_signal_queue_entry* slot = signal_globals.free_slots;
    // With all 64 slots taken, a further signal is dropped without notice.
    if (!slot) return;
    signal_globals.free_slots = slot->next;
    slot->signo = signo;
    slot->siginfo = info ? *info : siginfo_t{};
    slot->next = nullptr;
    (signal_globals.queue_tail ? signal_globals.queue_tail->next : signal_globals.queue_head) = slot;
    signal_globals.queue_tail = slot;
}

bool dequeue(int* signo, siginfo_t* info) {
    vorn_signal_queue_entry* slot = signal_globals.queue_head;
    if (!slot) return false;
    signal_globals.queue_head = slot->next;
    // Taking the last entry has to clear the tail too, or the next enqueue would hang its slot
    // behind a freed one and leave the head null.
    if (!slot->next) signal_globals.queue_tail = nullptr;
    *signo = std::exchange(slot->signo, 0);
    *info = slot->siginfo;
    slot->next = std::exchange(signal_globals.free_slots, slot);
    return true;
}

// The default has to be in place before the signal is sent again, or the catcher would receive it
// once more. Unblocking lets it take effect at once, even inside a handler that has it blocked.
void produce_default_action(int signo) {
    struct sigaction action;
    if (sigaction(signo, nullptr, &action) != 0) return;
    action.sa_handler = SIG_DFL;
    sigemptyset(&action.sa_mask);
    if (sigaction(signo, &action, nullptr) != 0) return;
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signo);
    sigprocmask(SIG_UNBLOCK, &only, nullptr);
    kill(getpid(), signo);
}

void vorn_signal_handler(int signo, siginfo_t* info, void* context) {
    int saved_errno = errno;
    vorn_signal_entry& recorded = entry_of(signal_globals.handlers, signo);
    vorn_signal_entry entry = recorded;
    if (entry.handler == reinterpret_cast<void*>(SIG_DFL)) {
        produce_default_action(signo);
    } else if (entry.handler != reinterpret_cast<void*>(SIG_IGN)) {
        if (entry.flags & SA_SIGINFO) {
            if (entry.flags & SA_RESETHAND) recorded = {0, reinterpret_cast<void*>(SIG_DFL)};
            reinterpret_cast<void (*)(int, siginfo_t*, void*)>(entry.handler)(signo, info, context);
        } else {
            reinterpret_cast<void (*)(int)>(entry.handler)(signo);
        }
    }
    errno = saved_errno;
}

// Runs the signal's action and whatever was queued, or queues it. `before` is the mask to go back to.
void deliver(int signo, siginfo_t* info, void* context, const sigset_t& before) {
    if (signal_globals.active && (signal_globals.depth > 0 || signal_globals.running)) {
        // `blocked` makes the end of the critical section look into the queue. A signal that comes
        // during a handler needs no flag, as the loop below runs it.
        if (signal_globals.depth > 0) signal_globals.blocked = 1;
        return enqueue(signo, info);
    }
    bool outermost = !catching;
    // A nested delivery must not overwrite mask_before: its own `before` is the mask of the
    // handler it interrupted, with signals still blocked.
    if (outermost) {
        mask_before = before;
        catching = true;
    }
    if (!signal_globals.active) {
        vorn_signal_handler(signo, info, context);
    } else {
        signal_globals.blocked = 0;
        signal_globals.running = 1;
        vorn_signal_handler(signo, info, context);
        // Signals that were queued during the handler run here in order of arrival. The context
        // they interrupted is gone by now, so they get null for it.
        siginfo_t queued;
        while (dequeue(&signo, &queued)) vorn_signal_handler(signo, &queued, nullptr);
        signal_globals.running = 0;
    }
    if (outermost) catching = false;
}

void vorn_signal_handler_defer(int signo, siginfo_t* info, void* context) {
    int saved_errno = errno;
    deliver(signo, info, context, static_cast<ucontext_t*>(context)->uc_sigmask);
    errno = saved_errno;
}

void install_catcher(int signo, int flags) {
    struct sigaction action {};
    action.sa_sigaction = vorn_signal_handler_defer;
    action.sa_flags = SA_SIGINFO | flags;
    action.sa_mask = vorn_signal_mask;
    if (sigaction(signo, &action, nullptr) != 0) vorn_error(E_ERROR, "Error installing signal handler for %d", signo);
}

} // namespace

void vorn_signal_startup() {
    signal_globals = {};
    free_all_slots();
    sigfillset(&vorn_signal_mask);
    for (int signo : {SIGILL, SIGABRT, SIGFPE, SIGKILL, SIGSEGV, SIGCONT, SIGSTOP, SIGTSTP, SIGTTIN, SIGTTOU, SIGBUS,
                      SIGSYS, SIGTRAP})
        sigdelset(&vorn_signal_mask, signo);
    vorn_signal_init();
}

void vorn_signal_init() {
    forget_known_states();
    for (int signo = 1; signo <= last_signal; ++signo) {
        struct sigaction action;
        if (sigaction(signo, nullptr, &action) != 0) continue;
        entry_of(vorn_signal_orig_handlers, signo) = {action.sa_flags, reinterpret_cast<void*>(action.sa_handler)};
    }
}

void vorn_signal_activate() {
    // The table goes back to the original handlers, so what the last request set is gone even
    // where the catcher stays installed.
    std::memcpy(signal_globals.handlers, vorn_signal_orig_handlers, sizeof signal_globals.handlers);
    if (has_foreign_code) forget_known_states();
    for (int signo : deferred_signals) {
        if (known[signo] != known_state::nothing) continue;
        known[signo] = known_state::caught_or_ignored;
        struct sigaction action {};
        sigaction(signo, nullptr, &action);
        // The catcher is still there from earlier: recording it as the handler would make it call
        // itself.
        if ((action.sa_flags & SA_SIGINFO) && action.sa_sigaction == vorn_signal_handler_defer) continue;
        entry_of(signal_globals.handlers, signo) = {action.sa_flags, reinterpret_cast<void*>(action.sa_handler)};
        // What nohup ignores stays ignored: programs that the script starts inherit that, but not a handler.
        if (action.sa_handler != SIG_IGN) install_catcher(signo, action.sa_flags & SA_RESTART);
    }
    signal_globals.depth = 0;
    signal_globals.check = 0;
    signal_globals.active = 1;
}

void vorn_signal_deactivate() {
    signal_globals.active = 0;
    signal_globals.depth = 0;
    signal_globals.blocked = 0;
    signal_globals.running = 0;
    if (signal_globals.queue_head) free_all_slots(); // the catcher leaves the queue alone now
}

int vorn_sigaction(int signo, const struct sigaction* act, struct sigaction* old) {
    vorn_signal_entry& entry = entry_of(signal_globals.handlers, signo);
    // The answer comes from the table, since the system would only name the catcher.
    if (old) {
        old->sa_flags = entry.flags;
        old->sa_handler = reinterpret_cast<void (*)(int)>(entry.handler);
        old->sa_mask = vorn_signal_mask;
    }
    if (!act) return SUCCESS;

    known[signo] = known_state::nothing;
    entry = {act->sa_flags, reinterpret_cast<void*>(act->sa_handler)};
    // An ignored signal is left to the system. SIG_DFL does get the catcher, so that the default
    // action can be put off as well.
    if (act->sa_handler == SIG_IGN) {
        struct sigaction ignore {};
        ignore.sa_handler = SIG_IGN;
        if (sigaction(signo, &ignore, nullptr) != 0)
            vorn_error(E_ERROR, "Error installing signal handler for %d", signo);
    } else {
        // SA_RESETHAND would take the catcher away after one signal, and install_catcher adds
        // SA_SIGINFO itself.
        install_catcher(signo, act->sa_flags & ~(SA_SIGINFO | SA_NODEFER | SA_RESETHAND));
    }
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signo);
    sigprocmask(SIG_UNBLOCK, &only, nullptr);
    return SUCCESS;
}

int vorn_signal(int signo, void (*handler)(int)) {
    struct sigaction action {};
    action.sa_handler = handler;
    action.sa_mask = vorn_signal_mask;
    return vorn_sigaction(signo, &action, nullptr);
}

// The first request installs the catcher and unblocks the signal. The second finds
// caught_and_unblocked and only rewrites the entry, which vorn_signal_activate had set back.
void vorn_signal_renew(int signo, void (*handler)(int)) {
    if (known[signo] == known_state::caught_and_unblocked && !has_foreign_code)
        entry_of(signal_globals.handlers, signo) = {0, reinterpret_cast<void*>(handler)};
    else vorn_signal(signo, handler);
    // This has to follow the call, as vorn_sigaction sets the state back to `nothing`.
    known[signo] = known_state::caught_and_unblocked;
}

void vorn_signal_expect_foreign_code() { has_foreign_code = true; }

void vorn_signal_handler_unblock() {
    if (!signal_globals.active) return;
    sigset_t before;
    sigprocmask(SIG_BLOCK, &vorn_signal_mask, &before);
    int signo;
    siginfo_t info;
    // One signal is taken here, and deliver's loop runs the rest. If a handler is still in
    // progress, deliver queues it again.
    if (dequeue(&signo, &info)) deliver(signo, &info, nullptr, before);
    sigprocmask(SIG_SETMASK, &before, nullptr);
}

void vorn_signal_handler_left() {
    if (!catching) return;
    catching = false;
    signal_globals.running = 0;
    sigprocmask(SIG_SETMASK, &mask_before, nullptr);
    // With depth above 0, deliver would put the signal back and this loop would never end.
    while (signal_globals.active && signal_globals.depth == 0 && signal_globals.queue_head)
        vorn_signal_handler_unblock();
}
