// What a path leads to: its status through the stat cache, its owner, rights and times.
#pragma once

#include "Vorn/base/vorn_types.h"
#include "main/streams/kiv_files.h"

// What scripts ask about a path.
enum kiv_stat_query : int {
    KIV_STAT_PERMS = 0,
    KIV_STAT_INODE = 1,
    KIV_STAT_SIZE = 2,
    KIV_STAT_OWNER = 3,
    KIV_STAT_GROUP = 4,
    KIV_STAT_ATIME = 5,
    KIV_STAT_MTIME = 6,
    KIV_STAT_CTIME = 7,
    KIV_STAT_TYPE = 8,
    KIV_STAT_IS_WRITABLE = 9,
    KIV_STAT_IS_READABLE = 10,
    KIV_STAT_IS_EXECUTABLE = 11,
    KIV_STAT_IS_FILE = 12,
    KIV_STAT_IS_DIR = 13,
    KIV_STAT_IS_LINK = 14,
    KIV_STAT_EXISTS = 15,
    KIV_STAT_LSTAT = 16,
    KIV_STAT_STAT = 17,
};

extern "C" {

// Puts the answer to a kiv_stat_query into the result, which is the caller's. It is false when the path cannot be
// examined, with a warning unless the query only asks yes or no.
void kiv_stat(const char* filename, size_t length, int query, vval* result);
}
