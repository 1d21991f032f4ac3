/* bare SOCKET PROCESSES: the page that a FastCGI program can answer with when it does nothing else. */
#include <fcgiapp.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

int main(int argc, char** argv) {
    if (argc != 3 || FCGX_Init() != 0) return 2;
    int listener = FCGX_OpenSocket(argv[1], 1024);
    if (listener < 0) return 1;
    for (int left = atoi(argv[2]); left > 1 && fork() != 0;) --left;
    FCGX_Request request;
    FCGX_InitRequest(&request, listener, 0);
    while (FCGX_Accept_r(&request) == 0) {
        FCGX_PutS("Content-Type: text/html; charset=UTF-8\r\n\r\n<h1>Hello, world</h1>\n", request.out);
        FCGX_Finish_r(&request);
    }
    return 0;
}
