// The program as a FastCGI server: the environment's settings for it, and the processes that share the work.
#pragma once

#include <cstdint>

struct fcgi_request;

struct fcgi_server {
    int listener = -1;
    int64_t max_requests = 500; // after which a process ends; 0: never
    fcgi_request* request = nullptr;

    // Opens the listener, unless there is one, and starts the child processes. True: this process serves requests.
    // False: it ends with the status.
    bool start(const char* bind_path, int* status);
};
