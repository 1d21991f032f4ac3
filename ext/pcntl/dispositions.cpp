#include "dispositions.h"

#include <unistd.h>

#include <utility>

#include "Vorn/base/vorn_types.h"
#include "Vorn/runtime/vorn_signal.h"
#include "main/kiv.h"
#include "main/kiv_from_above.h"

namespace {

// A disposition has two layers: what the system calls, and what the engine's catcher passes the signal on to.
struct saved_disposition {
    bool is_saved;
    struct sigaction system;
    vorn_signal_entry engine;
};

bool has_changes; // the rest is valid only with this
bool has_alarm;
sigset_t first_mask;
saved_disposition saved[VORN_SIGNAL_COUNT];

vorn_signal_entry& engine_entry(int signo) { return signal_globals.handlers[signo - 1]; }

// Every change passes here before it is made.
void note_change() {
    if (!std::exchange(has_changes, true)) sigprocmask(SIG_BLOCK, nullptr, &first_mask);
}

void drop_pending(int signo) {
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signo);
    for (timespec at_once{}; sigtimedwait(&only, nullptr, &at_once) > 0;) {
    }
}

} // namespace

void* pcntl_set_handler(int signo, void* handler, bool restart, bool mask_all) {
    note_change();
    if (saved_disposition& first = saved[signo]; !first.is_saved) {
        // To the engine a signal that can't be caught is a fatal error, so the system is asked first.
        if (sigaction(signo, nullptr, &first.system) != 0 || sigaction(signo, &first.system, nullptr) != 0)
            return reinterpret_cast<void*>(SIG_ERR);
        first.is_saved = true;
        first.engine = engine_entry(signo);
    }
    struct sigaction action {
    }, before;
    action.sa_sigaction = reinterpret_cast<pcntl_handler>(handler);
    action.sa_flags = SA_SIGINFO | (restart && signo != SIGALRM ? SA_RESTART : SA_INTERRUPT);
    mask_all ? sigfillset(&action.sa_mask) : sigemptyset(&action.sa_mask);
    return reinterpret_cast<void*>(vorn_sigaction(signo, &action, &before) == SUCCESS ? before.sa_handler : SIG_ERR);
}

void* pcntl_own_handler(int signo) {
    return (saved[signo].is_saved ? saved[signo].engine : engine_entry(signo)).handler;
}

int pcntl_change_mask(int how, const sigset_t* set, sigset_t* before) {
    note_change();
    return sigprocmask(how, set, before);
}

sigset_t pcntl_block_all_signals() {
    sigset_t all, before;
    sigfillset(&all);
    pcntl_change_mask(SIG_BLOCK, &all, &before);
    return before;
}

unsigned pcntl_set_alarm(unsigned seconds) {
    note_change();
    has_alarm = true;
    return alarm(seconds);
}

void pcntl_end_alarm() {
    if (has_alarm) alarm(0);
}

// A process that ends with its request keeps them: a signal that the script has caught or ignored must not kill it at
// last.
void kiv_restore_signals() {
    if (!has_changes || kiv_ends_with_request) return;
    const sigset_t script_mask = pcntl_block_all_signals();
    for (int signo = 1; signo < VORN_SIGNAL_COUNT; ++signo) {
        bool was_changed = std::exchange(saved[signo].is_saved, false);
        if (was_changed) {
            sigaction(signo, &saved[signo].system, nullptr);
            engine_entry(signo) = saved[signo].engine;
        }
        // What the script has asked for or held back must not kill the process before its answer is sent. A signal
        // for which the server has a handler goes to that.
        bool was_blocked = sigismember(&script_mask, signo) == 1 && sigismember(&first_mask, signo) != 1;
        if ((was_changed || was_blocked || (has_alarm && signo == SIGALRM)) &&
            engine_entry(signo).handler == reinterpret_cast<void*>(SIG_DFL))
            drop_pending(signo);
    }
    has_changes = has_alarm = false;
    sigprocmask(SIG_SETMASK, &first_mask, nullptr);
}
