#include "plugin.h"

#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

void take_installed_identity(void) {
    /* setgid and setuid would leave the real ids alone unless the owner is root. */
    gid_t gid = getegid();
    if (setresgid(gid, gid, gid) != 0) {
        perror("setgid");
        exit(1);
    }
    uid_t uid = geteuid();
    if (setresuid(uid, uid, uid) != 0) {
        perror("setuid");
        exit(1);
    }
}

void run_plugin(char* const arguments[]) {
    char* environment[] = {"PATH=/usr/sbin:/usr/bin:/sbin:/bin", NULL};
    execve(arguments[0], arguments, environment);
}
