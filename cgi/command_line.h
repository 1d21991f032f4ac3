// What the program's arguments ask for.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

struct zovu_module;

enum cgi_behaviour : int { CGI_RUN = 1, CGI_HIGHLIGHT = 2, CGI_LINT = 4, CGI_STRIP = 5 };

// Options are read three times: some say how the interpreter starts, some are for the process, some for each run.
struct cgi_command_line {
    int argc;
    char** argv;
    int behaviour = CGI_RUN;
    bool is_query = false; // a web server handed a visitor's "?-s" over as if it were options
    bool no_headers = false;
    char* bind_path = nullptr; // the C library's memory

    std::vector<char*> arguments; // of the script, with its name in front
    std::string query_string;     // made of them

    bool is_measured = false;
    int64_t warm_up_runs = 0;
    int64_t runs = 1;

    bool has_options() const {
        return std::any_of(argv, argv + argc, [](const char* argument) { return *argument == '-'; });
    }
    // What may change how the interpreter starts.
    void read_startup_options(zovu_module* module);
    // True: there is something to do. False: the program ends with the status.
    bool read_process_options(int* status);
    // The same for a run that isn't a web server's: which script, with which arguments.
    bool read_run_options(int* status);
};
