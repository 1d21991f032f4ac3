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
bool is_visible(std::string path, char (&full)[KIV_MAXPATHLEN]) {
    bool visible = false;
    met_fatal_error = met_fatal_error || !vorn_guard([&] {
                          visible = kiv_leads_to_open_basedir(path.c_str(), full);
                          for (size_t turn; visible && (turn = path.rfind("/..")) != path.npos && turn > 0;) {
                              path.resize(turn);
                              char unused[KIV_MAXPATHLEN];
                              visible = kiv_leads_to_open_basedir(path.c_str(), unused);
                          }
                      });
    errno = ENOENT;
    return visible && !met_fatal_error;
}

bool is_visible(const char* path) {
    char unused[KIV_MAXPATHLEN];
    return is_visible(path, unused);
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
    dirent* entry;
    do entry = readdir(list->folder);
    while (entry && !is_visible((list->path + entry->d_name).c_str()));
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
    found->gl_stat = [](const char* path, struct stat* st) { return is_visible(path) ? stat(path, st) : -1; };
    found->gl_lstat = [](const char* path, struct stat* st) { return is_visible(path) ? lstat(path, st) : -1; };
    const int result = glob(pattern, flags | GLOB_ALTDIRFUNC, nullptr, found);
    if (std::exchange(met_fatal_error, false)) vorn_bailout();
    return result;
}
