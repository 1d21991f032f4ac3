// The server's side of the interpreter: a web server that starts programs, one that keeps them, or a shell.
#pragma once

#include <string_view>

#include "main/zovu.h"

struct cgi_front_state {
    char* redirect_status_env; // one more variable that tells of the server's redirect
    bool rfc2616_headers;
    bool nph;
    bool check_shebang_line;
    bool fix_pathinfo;
    bool force_redirect;
    bool discard_path;
    bool fastcgi_logging;
};

// How requests come in and answers go out. The front end knows no other difference between the ways it is started.
struct cgi_channel {
    // The request's variables. Names end with a NUL. What is found lives until the request ends.
    char* (*find)(std::string_view name);                   // null: there is none
    char* (*put)(std::string_view name, const char* value); // the copy that was stored; null removes the variable
    void (*each)(void (*visit)(std::string_view name, char* value, void* argument), void* argument);

    // Like read and write: less than asked for will do, 0 or less is the end. Signals don't interrupt them.
    ssize_t (*read_body)(char* buffer, size_t count); // never past the request's content length
    ssize_t (*write)(const char* bytes, size_t length);
    bool (*flush)();                  // false: the client is gone
    bool (*log)(const char* message); // to the web server's log; false: this channel has none
    bool (*finish)();                 // the answer is complete; false: the client is gone
    void (*stop)();                   // no request after this one
    void (*leave)();                  // in a child of this process: nothing of the server's is kept
};

extern "C" {
extern cgi_front_state cgi_front_globals;
extern zovu_module cgi_front_module; // the record that the program hands over
}

extern const cgi_channel cgi_process_channel; // a process for each request: environment, standard input and output
extern const cgi_channel* cgi_channel_in_use; // that one, until the program chooses another
inline bool cgi_serves_many_requests() { return cgi_channel_in_use != &cgi_process_channel; }

extern bool cgi_was_started_by_server; // with a client at standard input and output
extern int cgi_output_error;           // errno of the first write that failed; 0: none has, or the reader had gone away
void cgi_set_up_request();             // from the server's variables

// Settings of the script's host and folder, and those that users keep in files there.
void cgi_start_user_ini_cache();
void cgi_stop_user_ini_cache();
void cgi_activate_settings(const char* script); // null: none is known yet
// Adds the settings for the file that was opened as the script: the path may have come to mean another one since, or
// doc_root and user_dir have chosen it. False: the settings for the path don't allow that file.
bool cgi_confirm_settings(const vorn_string* opened_path);

int cgi_front_send_headers(zovu_response_headers* response);
extern const vorn_function_entry cgi_functions[]; // of the module
