// Where web servers connect: the socket that the process was started with, or one that it opens; who may connect; and
// the signals that end the waiting.
#pragma once

// A server that starts FastCGI programs hands them a listening socket as standard input. It is taken from there, so
// that programs which scripts start don't answer requests. -1: there is none.
int fcgi_take_listener();
// At "HOST:PORT", "PORT" or a path. -1 after a message on standard error.
int fcgi_open_listener(const char* address, int backlog);
// SIGTERM and SIGUSR1 end the waiting for a request, and none begins after them.
void fcgi_install_signals();

bool fcgi_stop_requested();
void fcgi_request_stop(); // after the request in hand
// In a child that a script has forked: it never accepts a connection, and the signals above end it at once.
void fcgi_leave_listener();

// The addresses from which TCP clients may connect, separated by commas. Without a list everybody may.
void fcgi_allow_from_text(const char* addresses);
// A connection of somebody who may connect, or -1: the process is to stop, or nobody can connect.
int fcgi_accept(int listener);
// For a connection that was kept. False: the process is to stop.
bool fcgi_wait_for_input(int connection);
