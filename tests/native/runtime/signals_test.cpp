/*
 * Checks that signals are held back in critical sections, queued and then passed to the handlers
 * set through vorn_sigaction and vorn_signal. The handlers append to one shared string, which
 * shows what ran and in what order. The fixture puts each test between activation and
 * deactivation, as a request would be. Signals go to the process itself and are expected to have
 * arrived when the sending call returns.
 */
#include "Vorn/runtime/vorn_signal.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"

namespace {

std::string caught;

void note_value(int, siginfo_t* info, void*) { caught += static_cast<char>(info->si_value.sival_int); }
void note_number(int signo) { caught += std::to_string(signo) + " "; }

// SA_SIGINFO is needed for the handler with three arguments, which reads the value sent along.
void install(int signo, void (*handler)(int, siginfo_t*, void*), int flags = 0) {
    struct sigaction action {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | flags;
    vorn_sigaction(signo, &action, nullptr);
}
void send(int signo, int value) { sigqueue(getpid(), signo, {.sival_int = value}); }

// Signals go back to their defaults when the test is over.
struct Signals : testing::Test {
    void SetUp() override {
        caught.clear();
        vorn_signal_startup();
        vorn_signal_activate();
    }
    void TearDown() override {
        vorn_signal_deactivate();
        for (int signo : {SIGPROF, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2, SIGWINCH})
            std::signal(signo, SIG_DFL);
    }
};

} // namespace

TEST_F(Signals, WaitForTheEndOfACriticalSection) {
    install(SIGUSR1, note_value);
    vorn_signal(SIGUSR2, note_number);
    // Sections nest: the first unblocking delivers nothing, the second delivers the whole queue.
    vorn_block_interruptions();
    vorn_block_interruptions();
    std::string expected;
    for (int i = 0; i <= VORN_SIGNAL_QUEUE_SIZE; ++i) {
        send(SIGUSR1, ' ' + i);
        if (i < VORN_SIGNAL_QUEUE_SIZE) expected += static_cast<char>(' ' + i); // the last one finds no room
    }
    vorn_unblock_interruptions();
    EXPECT_EQ(caught, "");
    vorn_unblock_interruptions();
    EXPECT_EQ(caught, expected);
    raise(SIGUSR2);
    EXPECT_EQ(caught, expected + "12 ");
}

// One that arrives while the catcher is at work waits for its turn.
TEST_F(Signals, NoneIsLostWhileOthersRun) {
    install(SIGUSR1, [](int signo, siginfo_t* info, void* context) {
        if (info->si_value.sival_int == 'a') {
            // An empty set blocks nothing, so b and c arrive while a is still being handled. Run
            // at once, they would give "bca".
            sigset_t all;
            sigemptyset(&all);
            sigprocmask(SIG_SETMASK, &all, nullptr);
            send(SIGUSR1, 'b');
            send(SIGUSR1, 'c');
        }
        note_value(signo, info, context);
    });
    send(SIGUSR1, 'a');
    EXPECT_EQ(caught, "abc");
}

TEST_F(Signals, AFatalErrorInAHandlerLeavesThemWorking) {
    vorn_block_interruptions();
    install(SIGUSR1, [](int signo, siginfo_t* info, void* context) {
        note_value(signo, info, context);
        if (info->si_value.sival_int == 'x') vorn_bailout();
    });
    send(SIGUSR1, 'x');
    send(SIGUSR1, 'y');
    // x bails out of the delivery, yet y is still delivered.
    EXPECT_FALSE(vorn_guard(vorn_unblock_interruptions));
    EXPECT_EQ(caught, "xy");
    sigset_t mask;
    sigprocmask(SIG_SETMASK, nullptr, &mask);
    // Jumping out of a handler skips the usual return, which would restore the mask. A signal left
    // blocked would never arrive again.
    EXPECT_FALSE(sigismember(&mask, SIGUSR1));
    EXPECT_FALSE(vorn_guard([] { send(SIGUSR1, 'x'); }));
    send(SIGUSR1, 'z');
    EXPECT_EQ(caught, "xyxz");
    // The flag is global, so it is cleared for later tests.
    compiler_globals.unclean_shutdown = false;
}

TEST_F(Signals, OneShotHandlersGiveWayToTheDefault) {
    install(SIGUSR1, note_value, SA_RESETHAND);
    send(SIGUSR1, 'a');
    EXPECT_EQ(caught, "a");
    // The default action ends the process, so this runs in a child.
    EXPECT_EXIT(raise(SIGUSR1), testing::KilledBySignal(SIGUSR1), "");
    EXPECT_EXIT(raise(SIGTERM), testing::KilledBySignal(SIGTERM), "");
}

TEST_F(Signals, EachRequestBeginsWithTheProcessHandlers) {
    vorn_signal(SIGUSR1, note_number);
    struct sigaction old {};
    // A null action only asks for the current one.
    vorn_sigaction(SIGUSR1, nullptr, &old);
    EXPECT_EQ(old.sa_handler, note_number);
    vorn_block_interruptions();
    raise(SIGUSR1);
    vorn_signal_deactivate(); // what is queued goes with the request
    vorn_signal_activate();
    vorn_sigaction(SIGUSR1, nullptr, &old);
    EXPECT_EQ(old.sa_handler, SIG_DFL);
    EXPECT_EQ(caught, "");
    vorn_signal(SIGUSR1, SIG_IGN);
    // The default action would end the test program here, so getting past this line shows that the
    // signal is ignored.
    raise(SIGUSR1);
}
