// The system log, for the host and for scripts.
#pragma once

extern "C" void kiv_openlog(const char* ident, int option, int facility); // ident must last while the log is open
