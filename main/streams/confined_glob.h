// Searching by pattern within open_basedir.
#pragma once

#include <glob.h>

// As the C library's glob(), in a file system that has only what open_basedir allows and the folders above that, so no
// answer depends on what else there is. Each match is still to be checked: it may be such a folder, or a link. The
// caller frees `found`, also after a fatal error.
int kiv_glob(const char* pattern, int flags, glob_t* found);
