// What the files of the process-control module share.
#pragma once

#include <csignal>

#include "Vorn/runtime/vorn_api.h"

// A signal that has arrived and waits for the script's handler.
struct pcntl_pending_signal {
    pcntl_pending_signal* next;
    int64_t signo;
    siginfo_t siginfo;
};

// The catcher changes the queue and the spares, so everybody else touches them only while all signals are blocked.
struct pcntl_state {
    vorn_array* signal_table; // the script's handlers by signal; null until the request sets its first
    bool processing;          // the queue is being dispatched
    pcntl_pending_signal* head;
    pcntl_pending_signal* tail;
    pcntl_pending_signal* spares;
    pcntl_pending_signal* records; // the block that all of them lie in
    int last_error;
    volatile bool pending;
    volatile bool async_signals;
};

extern pcntl_state pcntl_globals;

extern const vorn_function_entry pcntl_process_functions[];
extern const vorn_function_entry pcntl_signal_functions[];

// Runs the script's handlers for the signals that have arrived. Those behind one that throws wait for the next time.
void pcntl_dispatch_signals();

// Ends the alarm, and frees the queue of signals. What the process does with them is put back later, by
// kiv_restore_signals. The caller gets the handlers' table, which may be null.
vorn_array* pcntl_end_signal_handling();
