/* Calls that the launcher makes, failing on demand: FAULT=setresuid:1 fails the first setresuid, FAULT=setresuid:1:0
 * lets it report success without doing anything. The variable is read before main empties the environment. */
#include <errno.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/types.h>

static char name[32];
/* The result stays -1 when FAULT gives no third field, as sscanf leaves it alone then. */
static int countdown, result = -1;

__attribute__((constructor)) static void read_fault(void) {
    const char* fault = getenv("FAULT");
    /* At most 31 letters, to leave room for the closing zero. */
    if (fault) sscanf(fault, "%31[a-z]:%d:%d", name, &countdown, &result);
}

/* Only calls of the chosen name count down. With setresuid:2 the first passes, the second fails,
   and later ones pass as the count goes below zero. */
static bool fails(const char* call) {
    if (strcmp(call, name) != 0 || --countdown != 0) return false;
    errno = EPERM;
    return true;
}

/* The linker's wrap option sends calls of malloc to __wrap_malloc and gives the library's own
   function this name; likewise for the others. */
void* __real_malloc(size_t size);
char* __real_strdup(const char* text);
char* __real_getcwd(char* path, size_t size);
int __real_setresgid(gid_t real, gid_t effective, gid_t saved);
int __real_setresuid(uid_t real, uid_t effective, uid_t saved);
int __real_initgroups(const char* user, gid_t group);
int __real_fcntl(int descriptor, int command, long argument);

/* Functions that return a pointer fail with NULL and ignore the result field. */
void* __wrap_malloc(size_t size) { return fails("malloc") ? NULL : __real_malloc(size); }
char* __wrap_strdup(const char* text) { return fails("strdup") ? NULL : __real_strdup(text); }
char* __wrap_getcwd(char* path, size_t size) { return fails("getcwd") ? NULL : __real_getcwd(path, size); }
int __wrap_setresgid(gid_t real, gid_t effective, gid_t saved) {
    return fails("setresgid") ? result : __real_setresgid(real, effective, saved);
}
/* With a result of 0 the caller sees success while its ids are unchanged. */
int __wrap_setresuid(uid_t real, uid_t effective, uid_t saved) {
    return fails("setresuid") ? result : __real_setresuid(real, effective, saved);
}
int __wrap_initgroups(const char* user, gid_t group) {
    return fails("initgroups") ? result : __real_initgroups(user, group);
}
int __wrap_fcntl(int descriptor, int command, long argument) {
    return fails("fcntl") ? result : __real_fcntl(descriptor, command, argument);
}
