// All that scripts change about the process's signals: dispositions, the mask and the alarm. What was there before is
// noted here, and comes back when the request ends, if the process serves others.
#pragma once

#include <csignal>

using pcntl_handler = void (*)(int signo, siginfo_t* info, void* context);

// Installs a function, SIG_DFL or SIG_IGN, and unblocks the signal. With mask_all no other signal interrupts the
// function. Returns the previous handler, or SIG_ERR with errno set.
void* pcntl_set_handler(int signo, void* handler, bool restart, bool mask_all = false);
void* pcntl_own_handler(int signo); // of the process, without the script

int pcntl_change_mask(int how, const sigset_t* set, sigset_t* before); // as sigprocmask
sigset_t pcntl_block_all_signals();                                    // returns the mask before
unsigned pcntl_set_alarm(unsigned seconds);                            // as alarm
void pcntl_end_alarm();
