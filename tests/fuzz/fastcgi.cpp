/*
 * Plays the web server on one end of a socket pair and lets the FastCGI code serve whatever
 * requests the bytes contain, echoing up to 100 bytes of each body.
 */
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>

#include "cgi/fastcgi.h"

// Whatever a web server sends, its requests are served or refused, and the connection ends with it.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    static fcgi_request* request = fcgi_request_new(-1);
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
    // Nobody reads yet, so a blocking send could wait forever.
    if (send(ends[1], data, size, MSG_DONTWAIT) < 0 && size) std::abort();
    // The reader meets the end of the data after the last byte instead of waiting for more.
    shutdown(ends[1], SHUT_WR);
    request->connection = ends[0];
    while (fcgi_wait_request(request) >= 0) {
        fcgi_param_each(
            &request->params,
            [](std::string_view name, char* value, void*) {
                if (name.data()[name.size()] || fcgi_param_find(&request->params, name) != value) std::abort();
            },
            nullptr);
        char body[100];
        const int length = fcgi_read_input(request, body, sizeof body);
        fcgi_put_output(request, FCGI_STDOUT, body, length);
        fcgi_complete_request(request);
    }
    // The loop's end must have given up ends[0], so only the other end is closed here.
    if (request->connection != -1) std::abort();
    close(ends[1]);
    return 0;
}
