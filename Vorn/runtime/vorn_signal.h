// Deferred signals: what arrives inside a critical section runs behind it.
#pragma once

#include <csignal>
#include <cstdint>

inline constexpr int VORN_SIGNAL_QUEUE_SIZE = 64;
inline constexpr int VORN_SIGNAL_COUNT = 65;

struct vorn_signal_entry {
    int flags;
    void* handler; // SIG_DFL, SIG_IGN or a function
};

struct vorn_signal_queue_entry {
    int signo; // 0: free
    siginfo_t siginfo;
    vorn_signal_queue_entry* next;
};

struct vorn_signal_globals {
    volatile int depth;
    volatile int blocked;
    volatile int running;
    volatile int active;
    unsigned char check;
    unsigned char reset;
    vorn_signal_entry handlers[VORN_SIGNAL_COUNT];
    vorn_signal_queue_entry queue_slots[VORN_SIGNAL_QUEUE_SIZE];
    vorn_signal_queue_entry* queue_head;
    vorn_signal_queue_entry* queue_tail;
    vorn_signal_queue_entry* free_slots;
};

extern "C" {
extern vorn_signal_globals signal_globals;
extern volatile uint32_t vorn_script_signals; // how many signals have come that scripts handle
extern volatile uint32_t vorn_script_orders;  // the same without SIGCHLD

// The host calls these as the process and each request start and end.
void vorn_signal_startup();
void vorn_signal_init();
void vorn_signal_activate();
void vorn_signal_deactivate();

// These work like sigaction and signal, but the handler is put off while the engine must not be interrupted. A signal
// that the system refuses is a fatal error.
int vorn_sigaction(int signo, const struct sigaction* act, struct sigaction* old);
int vorn_signal(int signo, void (*handler)(int));

// These are for the engine itself.
void vorn_signal_handler_unblock(); // runs the first queued signal
void vorn_signal_handler_left();    // a fatal error may unwind out of a handler: the signals work again
}

// vorn_signal for the start of each request: the system isn't told again what it was told for the last one.
void vorn_signal_renew(int signo, void (*handler)(int));
// A shared object is being loaded, whose code may change signals at any time: from now on each request asks the system.
void vorn_signal_expect_foreign_code();

// These enclose a critical section, and may nest. The handler of a signal that came meanwhile runs when the outermost
// ends.
inline void vorn_block_interruptions() { signal_globals.depth = signal_globals.depth + 1; }
inline void vorn_unblock_interruptions() {
    signal_globals.depth = signal_globals.depth - 1;
    if (signal_globals.depth == 0 && signal_globals.blocked) vorn_signal_handler_unblock();
}
