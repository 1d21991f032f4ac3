// The request's own working directory, path resolution and its cache.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>
#include <utime.h>

#include <cstdint>
#include <cstdio>
#include <ctime>

#include <dirent.h>

inline constexpr size_t VCWD_PATH_MAX = 4096;
inline constexpr int VCWD_LINK_MAX = 32;

enum vcwd_mode : int { VCWD_EXPAND = 0, VCWD_FILEPATH = 1, VCWD_REALPATH = 2 };

struct vorn_cwd_state {
    char* cwd;
    size_t cwd_length;
};

struct realpath_cache_bucket {
    uint64_t key;
    char* path;
    char* realpath; // path itself where the two are equal
    realpath_cache_bucket* next;
    time_t expires;
    uint16_t path_len;
    uint16_t realpath_len;
    bool is_dir;
};

struct vorn_cwd_globals {
    vorn_cwd_state cwd;
    int64_t cache_size;
    int64_t cache_size_limit; // 0: no cache
    int64_t cache_ttl;
    realpath_cache_bucket* buckets[1024];
    // Set when a path that is resolved leads through a link below /proc, such as /proc/PID/cwd. Where that leads may be
    // another place as soon as the process goes on. Who wants to know clears it first.
    bool met_process_link;
};

using vcwd_check = int (*)(const vorn_cwd_state* state); // non-zero refuses the path

extern "C" {
extern vorn_cwd_globals cwd_globals;

// The engine calls these as the process and each request start and end.
void virtual_cwd_startup();
void virtual_cwd_activate();
void virtual_cwd_deactivate();
void virtual_cwd_shutdown();

// These return the directory in request memory that is the caller's, or in the buffer if there is one. They return null
// when it is unknown or does not fit.
char* virtual_getcwd_ex(size_t* length);
char* virtual_getcwd(char* buffer, size_t size);

// Resolves the path from the state's directory and puts the result in its place. It returns 0, or 1 with the state
// unchanged when the path cannot be resolved (errno says why) or the check refuses it.
int virtual_file_ex(vorn_cwd_state* state, const char* path, vcwd_check check, int mode);

// These change to a directory, or to that of a file. They return 0, or another value on failure.
int virtual_chdir(const char* path);
int virtual_chdir_file(const char* path, int (*change)(const char* path));

// These resolve a path and return what virtual_file_ex does. *out is request memory and the caller's in either case.
// The first refuses everything but a regular file that exists.
int virtual_filepath(const char* path, char** out);
int virtual_filepath_ex(const char* path, char** out, vcwd_check check);

// These return the real path, or null. It lies in the buffer, of VCWD_PATH_MAX bytes, or without one in request memory
// that is the caller's. The second starts from the process's working directory instead of the request's.
char* virtual_realpath(const char* path, char* buffer);
char* vare_realpath(const char* path, char* buffer);

// The cache owns its buckets, which are valid until the next path is resolved. A lookup returns null when there is no
// fresh one.
realpath_cache_bucket* realpath_cache_lookup(const char* path, size_t length, time_t now);
void realpath_cache_del(const char* path, size_t length);
void realpath_cache_clean();
int64_t realpath_cache_size();
int64_t realpath_cache_max_buckets();
realpath_cache_bucket** realpath_cache_get_buckets();

// These resolve the path from the request's directory, and then return, fail and set errno like the system's functions
// of the same names.
FILE* virtual_fopen(const char* path, const char* mode);
int virtual_access(const char* path, int mode);
int virtual_utime(const char* path, const utimbuf* times);
int virtual_chmod(const char* path, mode_t mode);
int virtual_chown(const char* path, uid_t owner, gid_t group, int link);
int virtual_open(const char* path, int flags, ...);
int virtual_creat(const char* path, mode_t mode);
int virtual_rename(const char* from, const char* to);
int virtual_stat(const char* path, struct stat* buffer);
int virtual_lstat(const char* path, struct stat* buffer);
int virtual_unlink(const char* path);
int virtual_mkdir(const char* path, mode_t mode);
int virtual_rmdir(const char* path);
DIR* virtual_opendir(const char* path);
FILE* virtual_popen(const char* command, const char* mode);
}
