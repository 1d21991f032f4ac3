// The server's side of the interpreter: a web server that starts programs, or a shell.
#pragma once

#include "zovu.h"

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

extern "C" {
extern cgi_front_state cgi_front_globals;
extern zovu_module cgi_front_module; // the record that the program hands over
}

void cgi_set_up_request(); // from the server's variables
