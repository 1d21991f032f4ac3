// The process-control module: its constants, its start and its end.
#include <sys/resource.h>
#include <sys/wait.h>

#include <cerrno>

#include "Vorn/runtime/vorn_constants.h"
#include "main/kiv.h"
#include "main/kiv_info.h"
#include "pcntl.h"

// Ties process control into the engine: the constants that scripts use, a hook on the engine's
// interrupt function, and the steps that wind signal handling down after a request. The module
// entry at the end hands the engine these functions along with the shared state, which starts
// zeroed: no handlers' table and an empty queue. Start-up puts the hook in place, and from then on
// an interrupt leads to pcntl_dispatch_signals. At the end of a request the shutdown step goes
// first and the post-deactivate step later, and both end signal handling.
pcntl_state pcntl_globals;

namespace {

// clang-format off
constexpr vorn_constant_entry constants[] = {
    {"WNOHANG", WNOHANG}, {"WUNTRACED", WUNTRACED}, {"WCONTINUED", WCONTINUED},

    {"SIG_IGN", 1}, {"SIG_DFL", 0}, {"SIG_ERR", -1},

    {"SIGHUP", SIGHUP}, {"SIGINT", SIGINT}, {"SIGQUIT", SIGQUIT}, {"SIGILL", SIGILL}, {"SIGTRAP", SIGTRAP},
    {"SIGABRT", SIGABRT}, {"SIGIOT", SIGIOT}, {"SIGBUS", SIGBUS}, {"SIGFPE", SIGFPE}, {"SIGKILL", SIGKILL},
    {"SIGUSR1", SIGUSR1}, {"SIGSEGV", SIGSEGV}, {"SIGUSR2", SIGUSR2}, {"SIGPIPE", SIGPIPE}, {"SIGALRM", SIGALRM},
    {"SIGTERM", SIGTERM}, {"SIGSTKFLT", SIGSTKFLT}, {"SIGCLD", SIGCLD}, {"SIGCHLD", SIGCHLD}, {"SIGCONT", SIGCONT},
    {"SIGSTOP", SIGSTOP}, {"SIGTSTP", SIGTSTP}, {"SIGTTIN", SIGTTIN}, {"SIGTTOU", SIGTTOU}, {"SIGURG", SIGURG},
    {"SIGXCPU", SIGXCPU}, {"SIGXFSZ", SIGXFSZ}, {"SIGVTALRM", SIGVTALRM}, {"SIGPROF", SIGPROF}, {"SIGWINCH", SIGWINCH},
    {"SIGPOLL", SIGPOLL}, {"SIGIO", SIGIO}, {"SIGPWR", SIGPWR}, {"SIGSYS", SIGSYS}, {"SIGBABY", SIGSYS},

    {"PRIO_PGRP", PRIO_PGRP}, {"PRIO_USER", PRIO_USER}, {"PRIO_PROCESS", PRIO_PROCESS},

    {"SIG_BLOCK", SIG_BLOCK}, {"SIG_UNBLOCK", SIG_UNBLOCK}, {"SIG_SETMASK", SIG_SETMASK},

    {"SI_USER", SI_USER}, {"SI_KERNEL", SI_KERNEL}, {"SI_QUEUE", SI_QUEUE}, {"SI_TIMER", SI_TIMER},
    {"SI_MESGQ", SI_MESGQ}, {"SI_ASYNCIO", SI_ASYNCIO}, {"SI_SIGIO", SI_SIGIO}, {"SI_TKILL", SI_TKILL},
    {"CLD_EXITED", CLD_EXITED}, {"CLD_KILLED", CLD_KILLED}, {"CLD_DUMPED", CLD_DUMPED}, {"CLD_TRAPPED", CLD_TRAPPED},
    {"CLD_STOPPED", CLD_STOPPED}, {"CLD_CONTINUED", CLD_CONTINUED},
    {"TRAP_BRKPT", TRAP_BRKPT}, {"TRAP_TRACE", TRAP_TRACE},
    {"POLL_IN", POLL_IN}, {"POLL_OUT", POLL_OUT}, {"POLL_MSG", POLL_MSG}, {"POLL_ERR", POLL_ERR},
    {"POLL_PRI", POLL_PRI}, {"POLL_HUP", POLL_HUP},
    {"ILL_ILLOPC", ILL_ILLOPC}, {"ILL_ILLOPN", ILL_ILLOPN}, {"ILL_ILLADR", ILL_ILLADR}, {"ILL_ILLTRP", ILL_ILLTRP},
    {"ILL_PRVOPC", ILL_PRVOPC}, {"ILL_PRVREG", ILL_PRVREG}, {"ILL_COPROC", ILL_COPROC}, {"ILL_BADSTK", ILL_BADSTK},
    {"FPE_INTDIV", FPE_INTDIV}, {"FPE_INTOVF", FPE_INTOVF}, {"FPE_FLTDIV", FPE_FLTDIV}, {"FPE_FLTOVF", FPE_FLTOVF},
    {"FPE_FLTUND", FPE_FLTUND}, {"FPE_FLTRES", FPE_FLTRES}, {"FPE_FLTINV", FPE_FLTINV}, {"FPE_FLTSUB", FPE_FLTSUB},
    {"SEGV_MAPERR", SEGV_MAPERR}, {"SEGV_ACCERR", SEGV_ACCERR},
    {"BUS_ADRALN", BUS_ADRALN}, {"BUS_ADRERR", BUS_ADRERR}, {"BUS_OBJERR", BUS_OBJERR},

    {"PCNTL_EINTR", EINTR}, {"PCNTL_ECHILD", ECHILD}, {"PCNTL_EINVAL", EINVAL}, {"PCNTL_EAGAIN", EAGAIN},
    {"PCNTL_ESRCH", ESRCH}, {"PCNTL_EACCES", EACCES}, {"PCNTL_EPERM", EPERM}, {"PCNTL_ENOMEM", ENOMEM},
    {"PCNTL_E2BIG", E2BIG}, {"PCNTL_EFAULT", EFAULT}, {"PCNTL_EIO", EIO}, {"PCNTL_EISDIR", EISDIR},
    {"PCNTL_ELIBBAD", ELIBBAD}, {"PCNTL_ELOOP", ELOOP}, {"PCNTL_EMFILE", EMFILE}, {"PCNTL_ENAMETOOLONG", ENAMETOOLONG},
    {"PCNTL_ENFILE", ENFILE}, {"PCNTL_ENOENT", ENOENT}, {"PCNTL_ENOEXEC", ENOEXEC}, {"PCNTL_ENOTDIR", ENOTDIR},
    {"PCNTL_ETXTBSY", ETXTBSY},
};
// clang-format on

void (*previous_interrupt_function)(vorn_execute_data* frame);

// Stands in for the engine's interrupt function. Script handlers thus run when the engine calls
// this hook, not inside the catcher, which only queues what has arrived.
void pcntl_interrupt_hook(vorn_execute_data* frame) {
    pcntl_dispatch_signals();
    // Whoever held the hook before still gets the same frame, after the script's handlers have
    // run. The pointer is null if nobody did.
    if (previous_interrupt_function) previous_interrupt_function(frame);
}

int pcntl_module_startup(int type, int module_number) {
    // The signal functions have a table of their own, so they are registered by hand; the process
    // functions come in through the module entry.
    vorn_register_functions(nullptr, pcntl_signal_functions, nullptr, type);
    vorn_register_constants(constants, module_number);
    // These two can't join the constexpr table: with glibc they are function calls, whose values
    // are known only at run time, because the library keeps the lowest real-time signals for
    // itself.
    const vorn_constant_entry real_time[] = {{"SIGRTMIN", SIGRTMIN}, {"SIGRTMAX", SIGRTMAX}};
    vorn_register_constants(real_time, module_number);
    // The exchange installs the hook and keeps the old one in a single step. Done twice, it would
    // make the hook its own predecessor, and the first interrupt would recurse without end.
    previous_interrupt_function = std::exchange(vorn_interrupt_function, pcntl_interrupt_hook);
    return SUCCESS;
}

int pcntl_request_shutdown(int, int) {
    // Signal handling ends before the table is released, so the handlers are given up only once
    // nothing more is to be dispatched to them. The table is null if the script never set a
    // handler.
    if (vorn_array* handlers = pcntl_end_signal_handling()) vorn_release(&handlers->gc);
    return SUCCESS;
}

// Script code may run later than that, when its streams are closed. The handlers that it sets go with the memory.
int pcntl_post_deactivate() {
    // Late script code may have set an alarm or started a queue again, so both are ended a second
    // time. The table that comes back is not released here, unlike at request shutdown.
    pcntl_end_signal_handling();
    return SUCCESS;
}

void pcntl_module_info(vorn_module_entry*) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "pcntl support", "enabled");
    kiv_info_print_table_end();
}

} // namespace

extern "C" {

// Members that are not named here are zero or null. The engine learns the address and size of
// pcntl_globals from this entry, so the state must stay one plain static object.
vorn_module_entry pcntl_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "pcntl",
    .functions = pcntl_process_functions,
    .module_startup = pcntl_module_startup,
    .request_shutdown = pcntl_request_shutdown,
    .info = pcntl_module_info,
    .version = KIV_VERSION,
    .globals_size = sizeof pcntl_globals,
    .globals = &pcntl_globals,
    .post_deactivate = pcntl_post_deactivate,
    .build_id = VORN_BUILD_ID,
};
}
