#include "confined_glob.h"

#include <dirent.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "main/kiv.h"
#include "main/kiv_basedir.h"

namespace {

bool met_fatal_error; // it goes on once the C library has cleaned up

// Where a path turns back with "..", it must not have left what can be seen. The path without links is in `full`.
bool is_visible(std::string path, char (&full)[KIV_MAXPATHLEN], bool keeps_name = false) {
    bool visible = false;
    met_fatal_error = met_fatal_error || !vorn_guard([&] {
                          visible = kiv_leads_to_open_basedir(path.c_str(), full, keeps_name);
                          for (size_t turn; visible && (turn = path.rfind("/..")) != path.npos && turn > 0;) {
                              path.resize(turn);
                              char unused[KIV_MAXPATHLEN];
                              visible = kiv_leads_to_open_basedir(path.c_str(), unused);
                          }
                      });
    errno = ENOENT;
    return visible && !met_fatal_error;
}

// These ask about the path that was looked at, since the given one may lead elsewhere by now.
int visible_stat(const char* path, struct stat* st) {
    char full[KIV_MAXPATHLEN];
    return is_visible(path, full) ? stat(full, st) : -1;
}
int visible_lstat(const char* path, struct stat* st) { // a link to nowhere is there, too
    char full[KIV_MAXPATHLEN];
    if (!is_visible(path, full)) return -1;
    return lstat(full, st) == 0 || (is_visible(path, full, true) && lstat(full, st) == 0) ? 0 : -1;
}

struct listing {
    DIR* folder;
    std::string path; // with a slash at its end
};

void* open_listing(const char* path) {
    char full[KIV_MAXPATHLEN]; // the path itself may lead elsewhere by now
    DIR* folder = is_visible(path, full) ? opendir(full) : nullptr;
    return folder ? new listing{folder, std::string{full} + '/'} : nullptr;
}

dirent* read_listing(void* opened) {
    auto* list = static_cast<listing*>(opened);
    char unused[KIV_MAXPATHLEN];
    dirent* entry;
    do entry = readdir(list->folder);
    while (entry && !is_visible(list->path + entry->d_name, unused));
    return entry;
}

void close_listing(void* opened) {
    auto* list = static_cast<listing*>(opened);
    closedir(list->folder);
    delete list;
}

} // namespace

int kiv_glob(const char* pattern, int flags, glob_t* found) {
    // The C library calls itself for each slash at the end of a pattern.
    if (std::strstr(pattern, "////////////////////////////////////////////////////////////////")) return GLOB_NOSPACE;
    if (!kiv_has_open_basedir()) return glob(pattern, flags, nullptr, found);
    found->gl_opendir = open_listing;
    found->gl_readdir = read_listing;
    found->gl_closedir = close_listing;
    found->gl_stat = visible_stat;
    found->gl_lstat = visible_lstat;
    const int result = glob(pattern, flags | GLOB_ALTDIRFUNC, nullptr, found);
    if (std::exchange(met_fatal_error, false)) vorn_bailout();
    return result;
}
